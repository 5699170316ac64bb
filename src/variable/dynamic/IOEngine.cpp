/*
 * Makes I/O variables, their containers and the I/O engine available as objects, by passing calls
 * on to the industrial runtime, the scan engine and the control engine. ResolveIOBrowseAttributes
 * finds out which class and path belong to a URL, and asks the web service first when the URL is
 * of another machine. OpenIOObject and OpenIOEngine then make the object. Variables and containers
 * share a base that owns the runtime's variable and must be opened before data is moved. Whether
 * the runtime can be used here is found out once, in the constructors, and later calls choose
 * their way or their error by it.
 */
#include "variable/dynamic/IOEngine.h"

#include <chrono>
#include <thread>

#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/StringUtils.h"
#include "qxrt/Errors.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDCluster.h"
#include "tdcore/TDMeasureData.h"
#include "variable/EngineLibraries.h"
#include "variable/IndustrialRuntime.h"
#include "variable/NetworkConnection.h"
#include "variable/Status.h"
#include "variable/URL.h"
#include "variable/dynamic/ClassNames.h"
#include "variable/dynamic/IOProxy.h"
#include "wuq_shared/TrevanoURL.h"

namespace zd::variable::dynamic {

namespace {

constexpr const char kContainer[] = "IOVariableContainer", kVariable[] = "IOVariable", kEngine[] = "IOVariableEngine";
constexpr int32_t kBadScanMode = static_cast<int32_t>(0x80DF0011);

// Declared ahead because the base class makes its parent with it, while the classes that it makes
// derive from that base.
IObject::Ptr NewObject(URL::Ptr url, const std::string& className);

// A URL without a path has no last segment to take a name from, so the top has a fixed one.
std::string NameOf(const URL& url) {
    return url.GetPathKind() == URL::kNoPath ? "IO Variable Engine" : NarrowString(url.GetLastSegment()).CStr();
}

// Holds what variables and containers have in common: the URL, the check for the runtime, opening
// and closing, and the merging of errors. Derived classes say in ReadFrom and WriteTo how a value
// passes through the runtime.
class IOVariableObject : public IObject {
public:
    // The base is initialized first, so it can still clone and read the URL before m_path takes it
    // over. The runtime is asked for only when the URL is of this machine.
    IOVariableObject(URL::Ptr url, const std::string& className)
        : IObject(url->Clone(), NameOf(*url), className),
          m_path(std::move(url)),
          m_isHere(m_path->IsLocal() && !EnsureIndustrialRuntime()) {}
    // Lets go of the variable when the object is dropped without a call of Close.
    ~IOVariableObject() override { m_variable.close(); }

    // Whatever the object is, its parent is opened as a container. Where the URL has no parent the
    // result is null, and no error is set here.
    Ptr GetParent(Status* status) const override {
        URL::Ptr parent = status->IsError() ? nullptr : GetURL().GetParent();
        return parent ? NewObject(std::move(parent), kContainer) : nullptr;
    }
    uint32_t GetAccessCapabilities(Status* status) const override {
        bool canRead = false, canWrite = false;
        if (!IsHere(kErrNotByController, status)) return 0;
        Fail(status, CheckIOVariableAccess(Text(), &canRead, &canWrite), __LINE__);
        return status->IsError() ? 0 : (canRead ? kRead : 0u) | (canWrite ? kWrite : 0u);
    }
    // The result is never null by a failure: the void type stands for a type that couldn't be
    // found out.
    TDImpPtr GetDataType(Status* status) const override {
        TDImpPtr type;
        if (IsHere(kErrNotByController, status)) Fail(status, GetIOVariableDataType(Text(), &type), __LINE__);
        return type ? type : GetVoidTDR();
    }
    void Open(uint32_t access, const TDImpPtr& type, bool readsTime, Status* status) override {
        if (!IsHere(kErrOnlyOnItsMachine, status)) return;
        uint32_t failed = 0;
        MgErr err = m_variable.setURL(Path().ToTrevanoString(true).CStr(), &failed);
        if (!err) err = m_variable.open(type, &failed);
        MergeStatusError(status, err, failed, QX_SOURCE_NAME, __LINE__);
        SetOpened(access, type, readsTime, status);
        // The status is looked at after SetOpened, which takes it too, so an error from any of the
        // steps closes the variable again.
        if (status->IsError()) m_variable.close();
    }
    void OpenForNode(uint32_t, const TDImpPtr&, bool, Status*) override {}  // there is nothing to wait for
    void Close(Status* status) override {
        m_variable.close();
        ResetOpenState(status);
    }

    void Read(void* value, ATime128* time, Status* status) override { Move(IOMode::kDefault, value, time, status); }
    // Without immediate the mode is kScan, not the kDefault of Read, so the three ways of reading
    // stay distinct.
    void ReadScanned(bool immediate, void* value, ATime128* time, Status* status) override {
        Move(immediate ? IOMode::kImmediate : IOMode::kScan, value, time, status);
    }
    void Write(const void* value, Status* status) override { Put(IOMode::kDefault, value, status); }
    void WriteScanned(bool immediate, const void* value, Status* status) override {
        Put(immediate ? IOMode::kImmediate : IOMode::kScan, value, status);
    }

protected:
    // The cast isn't checked at run time, so these objects must be made with URLs that are
    // VBX_URLs.
    const VBX_URL& Path() const { return static_cast<const VBX_URL&>(*m_path); }
    std::wstring Text() const { return Path().ToTrevanoText(true).CStr(); }
    // Also false when the status had an error before, so callers need no check of their own. On
    // this machine a missing runtime gives kErrNoControlEngine; for other machines the caller
    // chooses the code, since some calls could be answered elsewhere and Open could not.
    bool IsHere(int32_t remoteCode, Status* status) const {
        if (!m_isHere) Fail(status, m_path->IsLocal() ? kErrNoControlEngine : remoteCode, __LINE__);
        return !status->IsError();
    }
    virtual MgErr ReadFrom(IOVRuntimeImplementation*, void*, ATime128*, IOMode, uint32_t*) = 0;
    virtual MgErr WriteTo(IOVRuntimeImplementation*, const void*, IOMode, uint32_t*) = 0;

private:
    void Move(IOMode mode, void* value, ATime128* time, Status* status) {
        if (status->IsError()) return;
        // Starts at 1, so that an error returned before the runtime has set the flag counts as a
        // failure. Open starts at 0 instead.
        uint32_t failed = 1;
        const MgErr err = ReadFrom(&m_variable, value, time, mode, &failed);
        MergeStatusError(status, err, failed, QX_SOURCE_NAME, __LINE__);
    }
    void Put(IOMode mode, const void* value, Status* status) {
        if (status->IsError()) return;
        // WriteTo of a container can return kErrBadArg without asking the runtime; the 1 makes
        // that a failure.
        uint32_t failed = 1;
        const MgErr err = WriteTo(&m_variable, value, mode, &failed);
        MergeStatusError(status, err, failed, QX_SOURCE_NAME, __LINE__);
    }

    // Must stay ahead of m_isHere, whose initializer reads it: members are initialized in the
    // order of their declaration.
    const URL::Ptr m_path;
    const bool m_isHere;
    IOVRuntimeImplementation m_variable;
};

class IOVariable final : public IOVariableObject, public IIOVariable {
public:
    using IOVariableObject::IOVariableObject;
    bool IsVariable() const override { return true; }
    IIOVariable* AsIOVariable() override { return this; }
    void Force(const QxVariant* value, Status* status) override { SetForced(1, value, status); }
    void Unforce(Status* status) override { SetForced(0, nullptr, status); }

private:
    // Goes to the scan engine with the text of the URL and not through the opened variable, so
    // forcing works without Open. Unforce passes a null value.
    void SetForced(uint32_t isForced, const QxVariant* value, Status* status) {
        const ScanEngineFunctions* engine;
        if (status->IsError()) return;
        const MgErr err = GetScanEngine(&engine);
        // The engine pointer may be used only after GetScanEngine has succeeded, so err is looked
        // at first.
        Fail(status, err ? err : engine->_ForceVariableW(nullptr, Text().c_str(), isForced, value), __LINE__);
    }
    MgErr ReadFrom(IOVRuntimeImplementation* variable, void* value, ATime128* time, IOMode mode,
                   uint32_t* failed) override {
        return variable->readVariable(value, time, mode, failed);
    }
    MgErr WriteTo(IOVRuntimeImplementation* variable, const void* value, IOMode mode, uint32_t* failed) override {
        return variable->writeVariable(value, mode, failed);
    }
};

// Moves its whole content as one value, whose layout is the data type given to Open.
class IOVariableContainer final : public IOVariableObject {
public:
    using IOVariableObject::IOVariableObject;
    bool IsContainer() const override { return true; }
    void GetChildren(std::vector<Ptr>* children, Status* status) const override {
        std::vector<IOVariableChild> found;
        if (!IsHere(kErrNotByController, status)) return;
        Fail(status, GetIOVariableChildren(Text(), &found), __LINE__);
        for (const IOVariableChild& child : found) {
            Status bad;  // ignored: names that can't be in a URL are left out
            URL::Ptr url = IOURLFromTrevanoText(NarrowString(child.url.c_str()), &bad);
            // Children are added behind those that the vector already holds.
            if (url) children->push_back(NewObject(std::move(url), child.className));
        }
    }

private:
    MgErr ReadFrom(IOVRuntimeImplementation* variable, void* value, ATime128* time, IOMode mode,
                   uint32_t* failed) override {
        // The value is the address of a handle. Reading passes that address on, so that the
        // runtime can replace the handle; writing passes the handle itself.
        return variable->readContainer(GetOpenDataType(), static_cast<UHandle*>(value), time, mode, failed);
    }
    MgErr WriteTo(IOVRuntimeImplementation* variable, const void* value, IOMode mode, uint32_t* failed) override {
        // Only with an array type does value point to a handle, so this check has to come before
        // the pointer is followed.
        if (!GetOpenDataType().IsArrayBase()) return kErrBadArg;
        return variable->writeContainer(GetOpenDataType(), *static_cast<const UHandle*>(value), mode, failed);
    }
};

// Whatever isn't a kind of IOVariable becomes a container, an empty class name included. The
// object keeps the name as it was given.
IObject::Ptr NewObject(URL::Ptr url, const std::string& className) {
    if (IsKindOfClass(className, kVariable)) return std::make_shared<IOVariable>(std::move(url), className);
    return std::make_shared<IOVariableContainer>(std::move(url), className);
}

// ---- The engine

TDImpPtr FaultListType() {
    // The control engine writes its faults straight into an array of this type, so the order and
    // the widths of the elements are a memory layout and not just a description. The type is built
    // at the first call and shared afterwards.
    static const TDImpPtr type =
        MakeArrayTD(1,
                    (MakeClusterTD("Scan Engine fault")
                     << MakeNumericTD(kTCInt32, "code") << MakeNumericTD(kTCUInt32, "level")
                     << MakeTimestampTDNamed("first reported time") << MakeNumericTD(kTCUInt32, "number reported"))
                        .Canonical(),
                    "Scan Engine fault list")
            .Canonical();
    return type;
}
TDImpPtr FaultConfigurationsType() {
    // Also a memory layout, filled by the scan engine: five numbers of four bytes, so 20 bytes for
    // an entry and 60 for three.
    static const TDImpPtr type =
        MakeArrayTD(
            1,
            (MakeClusterTD("Scan Engine fault configuration")
             << MakeNumericTD(kTCInt32, "code") << MakeNumericTD(kTCInt32, "level or level before threshold")
             << MakeNumericTD(kTCUInt32, "occurence threshold") << MakeNumericTD(kTCUInt32, "time window in seconds")
             << MakeNumericTD(kTCInt32, "level after threshold"))
                .Canonical(),
            "Scan Engine fault configurations list")
            .Canonical();
    return type;
}

// Makes room for count elements and then writes the count into the first four bytes of the array,
// which readers take as its length. The handle may still be null afterwards, as for a count of 0,
// and then there is nothing to write.
MgErr Resize(const TDImpPtr& type, UHandle* array, uint32_t count) {
    if (const MgErr err = SetArraySizeFromTDPtr(type, array, count)) return err;
    if (*array) *reinterpret_cast<int32_t*>(**array) = static_cast<int32_t>(count);
    return kErrNone;
}

// Reads a network variable by which controllers publish their state.
void ReadTargetStatusVariable(const std::string& host, const char* name, const TDImpPtr& type, void* value,
                              Status* status) {
    using namespace std::chrono_literals;
    if (status->IsError()) return;
    NetworkPublishedRuntimeImplementation connection(0, false);
    connection.connect("\\\\" + host + "\\ZD_SystemState\\ControllerStatus\\" + name, false, false, 0xFFFFFFFF, 1);
    // The value arrives some time after connecting, so it is polled every 10 ms until it is there,
    // a read fails or five seconds are over. The calling thread is blocked for that long.
    const auto end = std::chrono::steady_clock::now() + 5s;
    uint32_t failed = 0, isMissing = 1;  // the tagger clears isMissing
    MgErr err;
    for (;;) {
        // The address of isMissing travels as a plain number and is written to during the read, so
        // the variable must live as long as the connection is read.
        err = connection.read(type, value, nullptr, &failed, reinterpret_cast<uintptr_t>(&isMissing));
        if (!isMissing || failed || std::chrono::steady_clock::now() >= end) break;
        std::this_thread::sleep_for(10ms);
    }
    // An error code without the failed flag is dropped as a warning. If the time is over and no
    // value came, isMissing is still 1 and the answer is kErrVariableNotFound.
    Fail(status, failed && err ? err : isMissing ? kErrVariableNotFound : MgErr{kErrNone}, __LINE__);
}

// Has two ways to do its work. Calls of the scan engine name a host and so reach other machines
// too; calls of the control engine concern this machine alone. Some methods choose between them by
// m_isHere.
class IOVariableEngine final : public IEngine, public IIOVariableEngine {
public:
    explicit IOVariableEngine(URL::Ptr url)
        : m_url(std::move(url)),
          m_isHere(m_url->IsLocal() && !EnsureIndustrialRuntime()),
          m_host(m_url->IsLocal() ? L"localhost" : m_url->GetHost().CStr()) {}
    const char* GetClassName() const override { return kEngine; }
    const URL& GetURL() const override { return *m_url; }
    IIOVariableEngine* AsIOVariableEngine() override { return this; }

    uint32_t GetIOScanPeriod(Status* status) const override {
        // The scan engine answers four numbers at once, of which the first is the period. It stays
        // 0 after an error.
        uint32_t words[4] = {};
        Scan(status, __LINE__, [&](const ScanEngineFunctions& engine) {
            return engine._GetIOScanPropertiesW(nullptr, Host(), &words[0], &words[1], &words[2], &words[3]);
        });
        return words[0];
    }
    void SetIOScanPeriod(uint32_t period, Status* status) override {
        Scan(status, __LINE__,
             [&](const ScanEngineFunctions& engine) { return engine._SetIOScanPeriodW(nullptr, Host(), period); });
    }
    uint32_t GetEngineState(Status* status) const override {
        uint32_t state = 0;
        uint8_t published = 0;
        // With the runtime the control engine is asked directly. Otherwise the state comes from a
        // published variable of eight bits, which can take five seconds. A URL of this machine
        // without a runtime goes that way too, with "localhost" as the host.
        if (m_isHere) {
            Control(status, __LINE__, [&](const ControlEngineFunctions& engine) {
                return engine.zdQXCtrlGetControllerState(&gControlEngineReservation, &state);
            });
            return state;
        }
        ReadTargetStatusVariable(NarrowString(WideString(Host())).CStr(), "EngineState", GetUInt8TDR(), &published,
                                 status);
        return published;
    }
    void SetIOScanMode(uint32_t mode, Status* status) override {
        // The scan engine takes a yes or no: mode 1 becomes true and mode 2 false. Other numbers
        // are refused here, because they would all turn into false.
        if (mode != 1 && mode != 2) return Fail(status, kBadScanMode, __LINE__);
        Scan(status, __LINE__,
             [&](const ScanEngineFunctions& engine) { return engine._SetIOScanModeW(Host(), mode == 1); });
    }
    bool IsForcingEnabled(Status* status) const override {
        uint8_t isEnabled = 0;
        ReadTargetStatusVariable(NarrowString(WideString(Host())).CStr(), "ForcingEnabled", GetBooleanTDR(), &isEnabled,
                                 status);
        // A failed read counts as not enabled, so the status has to tell the two apart.
        return isEnabled && !status->IsError();
    }
    void EnableForcing(bool enable, Status* status) override {
        Scan(status, __LINE__,
             [&](const ScanEngineFunctions& engine) { return engine._EnableForcingW(nullptr, Host(), enable); });
    }
    void ClearForcing(Status* status) override {
        Scan(status, __LINE__, [&](const ScanEngineFunctions& engine) { return engine._ClearAllForcesW(Host()); });
    }
    void RefreshAutoPublished(Status* status) override {
        Scan(status, __LINE__,
             [&](const ScanEngineFunctions& engine) { return engine._UpdateAutoPublishedVariablesW(Host()); });
    }

    // With resize, the array is first made as long as the number of faults; without it, the
    // caller's array is filled as it is. The count may be null, and then a local number takes its
    // place.
    void GetFaultList(bool resize, UHandle* faults, uint32_t* count, Status* status) const override {
        ControlHere(status, __LINE__, [&](const ControlEngineFunctions& engine) {
            uint32_t own = 0;
            uint32_t* const reported = count ? count : &own;
            if (resize) {
                MgErr err = engine.zdQXCtrlGetFaultCount(&gControlEngineReservation, reported);
                if (!err) err = Resize(FaultListType(), faults, *reported);
                if (err) return err;
            }
            // Nothing can be filled in without an array. If resize is off, the caller's count
            // stays as it was.
            if (!*faults) return MgErr{kErrNone};
            // The size is that of the whole handle, the leading count included, and tells the
            // control engine how much memory there is.
            const auto bytes = static_cast<uint32_t>(DSGetHandleSize(*faults));
            return engine.zdQXCtrlGetFaults(&gControlEngineReservation, *faults, bytes, reported);
        });
    }
    void SetFault(int32_t code, bool flag, Status* status) override {
        ControlHere(status, __LINE__, [&](const ControlEngineFunctions& engine) {
            return engine.zdQXCtrlAddFault(&gControlEngineReservation, code, flag);
        });
    }
    void ClearFault(int32_t code, Status* status) override {
        // Here the control engine clears the fault directly. Other machines, and this one without
        // a runtime, are reached through the scan engine by the name of the host.
        if (m_isHere)
            return Control(status, __LINE__, [&](const ControlEngineFunctions& engine) {
                return engine.zdQXCtrlClearFault(&gControlEngineReservation, code);
            });
        Scan(status, __LINE__, [&](const ScanEngineFunctions& engine) { return engine._ClearFaultW(Host(), code); });
    }
    void ClearAllFaults(Status* status) override {
        if (m_isHere)
            return Control(status, __LINE__, [&](const ControlEngineFunctions& engine) {
                return engine.zdQXCtrlClearAllFaults(&gControlEngineReservation);
            });
        Scan(status, __LINE__, [&](const ScanEngineFunctions& engine) { return engine._ClearAllFaultsW(Host()); });
    }
    void GetFaultConfigurations(UHandle* configurations, Status* status) const override {
        Scan(status, __LINE__, [&](const ScanEngineFunctions& engine) {
            uint32_t count = 0;
            MgErr err = engine._GetConfiguredFaultCountW(nullptr, Host(), &count);
            if (!err) err = Resize(FaultConfigurationsType(), configurations, count);
            // With no configured faults the array may be null. Then err, which is kErrNone, is the
            // answer, and the second call is left out.
            return err || !*configurations ? err : engine._GetAllConfiguredFaultsW(nullptr, Host(), *configurations);
        });
    }
    void AddFaultConfig(const void* configuration, Status* status) override {
        Scan(status, __LINE__, [&](const ScanEngineFunctions& engine) {
            return engine._AddOneConfigurableFaultW(nullptr, Host(), configuration);
        });
    }
    void ClearFaultConfig(int32_t code, Status* status) override {
        Scan(status, __LINE__, [&](const ScanEngineFunctions& engine) {
            return engine._ClearOneConfigurableFaultW(nullptr, Host(), code);
        });
    }
    void SyncToIOScan(uint64_t wait, Status* status) const override {
        // There is no way round through the scan engine, so for other machines this fails with
        // kErrOnlyOnItsMachine.
        ControlHere(status, __LINE__, [&](const ControlEngineFunctions& engine) {
            return engine.zdQXCtrlWaitOnIOScanComplete2(&gControlEngineReservation, wait);
        });
    }

private:
    const wchar_t* Host() const { return m_host.c_str(); }

    // Runs the work with the functions of the scan engine and puts its result into the status. The
    // work is left out when the status has an error already or the library can't be had. The line
    // comes from the calling method, so that errors point there and not at this helper.
    template <class Work>
    void Scan(Status* status, uint32_t line, Work work) const {
        const ScanEngineFunctions* engine;
        if (status->IsError()) return;
        const MgErr err = GetScanEngine(&engine);
        Fail(status, err ? err : work(*engine), line);
    }
    template <class Work>
    void Control(Status* status, uint32_t line, Work work) const {
        const ControlEngineFunctions* engine;
        if (status->IsError()) return;
        const MgErr err = GetControlEngine(&engine);
        Fail(status, err ? err : work(*engine), line);
    }
    // For work that needs the control engine of this machine. The two codes tell a machine without
    // a runtime from a URL of another machine.
    template <class Work>
    void ControlHere(Status* status, uint32_t line, Work work) const {
        if (m_isHere) return Control(status, line, work);
        Fail(status, m_url->IsLocal() ? kErrNoControlEngine : kErrOnlyOnItsMachine, line);
    }

    // Must stay the first member, because the initializers of the other two read it.
    const URL::Ptr m_url;
    const bool m_isHere;
    const std::wstring m_host;
};

}  // namespace

// Engines and variables need this library. For other machines these classes are used only if they have no web service.
static MgErr FindScanEngine() {
    // The functions themselves aren't needed here; the call just finds out whether the library can
    // be had.
    const ScanEngineFunctions* engine;
    return GetScanEngine(&engine);
}
IEngine::Ptr OpenIOEngine(const URL& url, Status* status) {
    if (status->IsError()) return nullptr;
    // A path is reported in the debug log and doesn't stop the engine from being opened.
    if (url.GetPathKind() != URL::kNoPath)
        DbgMsg(kDWarnInternal) << "Why are we opening an Engine with a non-empty path?" << url.ToString(false).CStr();
    const ControlEngineFunctions* control;
    MgErr err = FindScanEngine();
    // The control engine is demanded only where the runtime is present. Without a runtime the
    // engine is still made, and its methods then take the way through the scan engine or answer
    // kErrNoControlEngine.
    if (!err && url.IsLocal() && !EnsureIndustrialRuntime()) err = GetControlEngine(&control);
    Fail(status, err, __LINE__);
    return err ? nullptr : std::make_shared<IOVariableEngine>(url.Clone());
}

IObject::Ptr OpenIOObject(const URL& url, const std::string& className, Status* status) {
    // A container is made without this check, so a missing library shows when it is used. Whether
    // anything exists at the URL isn't checked for either class.
    if (!status->IsError() && IsKindOfClass(className, kVariable)) Fail(status, FindScanEngine(), __LINE__);
    return status->IsError() ? nullptr : NewObject(url.Clone(), className);
}

// Tries the web service first for another machine, and then handles the top, paths of machines
// without the service, and paths of this machine, in that order. Path and class may be filled in
// although the status gets an error, so look at the status first.
void ResolveIOBrowseAttributes(const URL& url, const std::string& requested, const BrowseCall& call, std::string* path,
                               std::string* className, bool* isRemote, Status* status) {
    if (status->IsError()) return;
    const bool isHere = url.IsLocal(), hasPath = url.GetPathKind() != URL::kNoPath;
    const bool isEngine = !requested.empty() && IsKindOfClass(requested, kEngine);
    int32_t remote = kErrNone;
    *isRemote = !isHere;
    if (!isHere) {
        remote = GetRemoteIOAttributes(url, requested, call, path, className);
        // These three results count as a machine without the web service, and the classes of this
        // code take over with isRemote false. Any other result is final, success included.
        const bool speaksOtherwise = remote == 63 || remote == 56 || remote == kErrNotByController;
        if (!speaksOtherwise) return Fail(status, remote, __LINE__);
        *isRemote = false;
    }
    // The top is both the engine and a folder. It is the engine only when that class is requested;
    // an empty request gives the container.
    if (!hasPath) {
        *path = url.ToString(false).CStr();
        *className = isEngine ? kEngine : kContainer;
        // Here it is enough that the runtime is present. Elsewhere the engine has to answer a
        // question about its state, which may take five seconds, and the folder is refused, since
        // its content can't be listed without the web service.
        if (isHere)
            Fail(status, EnsureIndustrialRuntime(), __LINE__);
        else if (isEngine)
            IOVariableEngine(url.Clone()).GetEngineState(status);  // checks that the engine answers
        else
            Fail(status, kErrNotByController, __LINE__);
        return;
    }
    if (!isHere) {
        // Nothing can tell here what the path leads to, so it is taken for a variable. A request
        // for a container therefore fails, with the result that the web service gave before.
        if (!requested.empty() && IsKindOfClass(requested, "VariableContainer")) return Fail(status, remote, __LINE__);
        *path = url.GetText().CStr();
        *className = kVariable;
        return;
    }
    std::string resolved;
    const auto& own = static_cast<const VBX_URL&>(url);
    Fail(status, ResolveIOVariableURL(own.ToTrevanoText(true).CStr(), requested, &resolved, className), __LINE__);
    // The runtime answers in its own notation, so the text is turned back into a URL. If that
    // gives no URL, path is left as it was.
    if (const URL::Ptr made = IOURLFromTrevanoText(NarrowString(resolved.c_str()), status))
        *path = made->ToString(false).CStr();
}

}  // namespace zd::variable::dynamic
