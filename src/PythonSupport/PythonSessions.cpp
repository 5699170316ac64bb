#include "PythonSupport/PythonSessions.h"

#include <atomic>
#include <cstring>
#include <new>
#include <utility>
#include <vector>

#include "execsupp/TextResults.h"
#include "execsys/CleanupProcs.h"
#include "execsys/EContext.h"
#include "mgcore/ConfigManager.h"
#include "mgcore/DebugStream.h"
#include "mgcore/KeptModes.h"
#include "mgcore/PathRef.h"
#include "mgcore/QXExcept.h"
#include "mgcore/ServiceRegistry.h"
#include "mgcore/Settings.h"
#include "mgcore/StringUtils.h"
#include "objmgr/RefnumPredicates.h"
#include "qxrt/Files.h"
#include "qxrt/Python.h"
#include "tdcore/TDOMIdImp.h"

PythonRefnums<PythonSession> gPythonSessions;
PythonRefnums<PythonObject> gPythonObjects;

namespace {

std::atomic<int32_t> gLivingSessions{0};

MgErr MapPythonErrorCode(int32_t status) {
    static constexpr MgErr kCodes[] = {0, 1661, 1661, 1662, 1761, 1665, 1664, 1667, 1668, 1671, 1672, 1672, 1760, 1741};
    if (status >= 0 && static_cast<size_t>(status) < std::size(kCodes)) return kCodes[status];
    DbgMsg(kDWarn) << "Invalid python error code";
    return kErrPythonCall;
}
bool TellsMore(MgErr err) {
    return err == kErrNoPythonPath || err == 1667 || err == 1668 || err == 1671;
}

// The interpreter's library, if the settings name one; mostly Python's library finds it by itself.
std::string InterpreterLibrary(const std::string& version) {
    std::vector<std::string> parts;
    SplitString(version, ".", &parts, kDropEmptyPieces);
    if (parts.size() < 2) return {};
    const std::string number = parts[0] + parts[1];
    if (number != "27" && number != "36") return {};
    AutoPath file;
    if (CfgGetDefault(FourCC("Pthp"), ("Python" + number + "SharedLibraryName").c_str(), file.Var())) return {};
    std::string name;
    const PathRef path(file);
    if (path.IsAPath() && path.Depth()) SystemStdStringToUTF8(path.ToString(), &name);
    return name;
}

void* RefnumArgument(uint32_t refnum) {
    return reinterpret_cast<void*>(uintptr_t{refnum});
}
uint32_t RefnumOf(void* argument) {
    return static_cast<uint32_t>(reinterpret_cast<uintptr_t>(argument));
}
void CloseWithProgram(CleanupProc close, uint32_t refnum) {
    if (GetCurrentQE()) RTSetCleanupProc(close, RefnumArgument(refnum), kCleanOnIdle);
}
void CloseSession(void* refnum) {
    ClosePythonSession(RefnumOf(refnum), kErrNone, nullptr);
}
void ReleaseObject(void* refnum) {
    ReleasePythonObject(RefnumOf(refnum));
}

class PythonSupport_Service final : public RefcountedServiceObject_T<PythonSupport_Service> {
    const char* GetName() const override { return "PythonSupport"; }
    MgErr Initialize() override {
        const MgErr err = gPythonSessions.Init();
        if (err) return err;
        if (const MgErr other = gPythonObjects.Init()) {
            gPythonSessions.Uninit();
            return other;
        }
        RegisterIsARefnumFunction(kRefnumPythonSession, [](int64_t, int64_t refnum, int64_t) -> int64_t {
            return gPythonSessions.Find(static_cast<uint32_t>(refnum)) != nullptr;
        });
        RegisterIsARefnumFunction(kRefnumPythonObject, [](int64_t, int64_t refnum, int64_t) -> int64_t {
            return gPythonObjects.Find(static_cast<uint32_t>(refnum)) != nullptr;
        });
        return kErrNone;
    }
    MgErr Uninitialize() override {
        gPythonObjects.Uninit();
        gPythonSessions.Uninit();
        if (!gLivingSessions) UnloadPythonInterface();  // otherwise a call is still using the library
        return kErrNone;
    }
};

}  // namespace

IServiceObject* GetPythonSupportService() {
    return PythonSupport_Service::Instance();
}

MgErr ReportPythonError(int32_t status, const PythonErrorText& error, const char* module, const char* function,
                        LStrHandle* text) {
    const MgErr err = MapPythonErrorCode(status);
    if (!text) return err;
    TryMgErr([&] {
        std::string more(TextOf(*text));
        const size_t before = more.size();
        if (module) more.append("\nModule Path: ").append(module);
        if (function) more.append("\nFunction Name: ").append(function);
        if (TellsMore(err))
            more.append("\nPython returned the following error: ").append(error.text, strnlen(error.text, error.kSize));
        if (more.size() > before) SetText(text, more);
    });
    return err;
}

// Sessions.

PythonSession::PythonSession() {
    gLivingSessions++;
}
PythonSession::~PythonSession() {
    Close(nullptr);
    gLivingSessions--;
}
MgErr PythonSession::Close(LStrHandle* text) {
    PythonSessionHandle* const closing = std::exchange(handle, nullptr);
    if (!closing) return kErrNone;
    PythonErrorText error;
    const KeptModes kept;
    const int32_t status = Python().ClosePythonSession(closing, error.text, error.kSize);
    return status ? ReportPythonError(status, error, nullptr, nullptr, text) : MgErr{kErrNone};
}

MgErr OpenPythonSession(uint32_t* session, LStrHandle version, Path interpreter, LStrHandle* errorText) {
    if (!session) return kErrBadArg;
    if (const MgErr err = LoadPythonInterface()) return err;
    if (!FExists(interpreter)) return kErrNoPythonPath;
    return TryMgErr([&]() -> MgErr {
        const std::string number(TextOf(version)), library = InterpreterLibrary(number);
        const PathRef named(interpreter);  // an empty path leaves the choice to the library, by the version
        const std::string program = named.Depth() ? named.ToString(PathRefFormatCommandLine()) : "";
        PythonSessionOptions* const options = Python().CreateOpenPythonSessionOptions();
        Python().SetShowConsole(options, GetSetting("ShowConsoleForPythonNode") != 0);
        Python().SetPythonDLLName(options, library.c_str());
        Python().SetPythonEXEPath(options, program.c_str());
        const auto opened = std::make_shared<PythonSession>();
        PythonErrorText error;
        const KeptModes kept;
        const int32_t status = Python().OpenPythonSessionWithOptions(&opened->handle, number.c_str(), "", false,
                                                                     error.text, error.kSize, options);
        Python().DestroyOpenPythonSessionOptions(options);
        if (status) {
            opened->handle = nullptr;
            return ReportPythonError(status, error, nullptr, nullptr, errorText);
        }
        const uint32_t refnum = gPythonSessions.Add(opened);
        if (!refnum) return kErrNoMemory;  // disposing of the session closes it
        opened->refnum = refnum;
        *session = refnum;
        CloseWithProgram(CloseSession, refnum);
        return kErrNone;
    });
}

MgErr ClosePythonSession(uint32_t session, MgErr err, LStrHandle* errorText) {
    std::shared_ptr<PythonSession> closed = gPythonSessions.Remove(session);
    if (!closed) return err ? err : kErrNoPythonSession;
    RTSetCleanupProc(CloseSession, RefnumArgument(session), kCleanRemove);
    // The last call that still uses the session closes it when it returns.
    if (closed.use_count() > 1) return err;
    const MgErr failed = closed->Close(errorText);
    return failed ? failed : err;
}

// Objects.

PythonObject::~PythonObject() {
    const std::shared_ptr<PythonSession> open = handle ? gPythonSessions.Find(session) : nullptr;
    PythonErrorText error;
    if (open) Python().MarshallOut(open->handle, handle, nullptr, nullptr, nullptr, false, error.text, error.kSize);
}

MgErr NewPythonObjectRefnum(PythonObjectHandle* object, uint32_t session, uint32_t* refnum) {
    return TryMgErr([&]() -> MgErr {
        const auto made = std::make_shared<PythonObject>();
        made->handle = object;
        made->session = session;
        *refnum = gPythonObjects.Add(made);
        if (!*refnum) return kErrNoMemory;
        CloseWithProgram(ReleaseObject, *refnum);
        return kErrNone;
    });
}
MgErr ReleasePythonObject(uint32_t refnum) {
    if (gPythonObjects.Remove(refnum)) RTSetCleanupProc(ReleaseObject, RefnumArgument(refnum), kCleanRemove);
    return kErrNone;
}
