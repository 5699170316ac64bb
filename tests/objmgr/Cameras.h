// The object manager and a kind of sessions that a library of the tests serves.
#pragma once
#include <filesystem>

#include "AppTexts.h"
#include "DebugCapture.h"
#include "Texts.h"
#include "data/TDComponentService.h"
#include "extcode/ExternalCode.h"
#include "mgcore/ServiceRegistry.h"
#include "objmgr/Sessions.h"
#include "qxrt/Execution.h"
#include "qxrt/Sessions.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDRefnumImp.h"
#include "tdcore/Values.h"
#include "typedesc/Table.h"

// Takes the services a test needs in the constructor and releases them in reverse. The library is
// unloaded after the object manager has gone, so its functions are still there for sessions that
// end with the manager.
class Cameras : public testing::Test {
protected:
    Cameras() {
        MGSetAppPath((BuiltFolder() + "qxrt").c_str());
        EXPECT_EQ(0, GetTDComponentService()->Acquire());
        EXPECT_EQ(0, GetRefObjListService()->Acquire());
        EXPECT_EQ(0, GetObjMgrService()->Acquire());
        // Taken from the running executable, so the tests do not depend on the current directory.
        m_folder = std::filesystem::read_symlink("/proc/self/exe").parent_path() / "tests";
        EXPECT_EQ(0, LoadExternalLib(Library().c_str(), &m_library, nullptr));
        // Drops what earlier tests left in the library's log and sets its count, so that the next
        // session opened is 101.
        Calls(100);
    }
    ~Cameras() override {
        EXPECT_EQ(0, GetObjMgrService()->Release());
        EXPECT_EQ(0, GetRefObjListService()->Release());
        UnloadExternalLib(m_library);
        EXPECT_EQ(0, GetTDComponentService()->Release());
        MGSetAppPath(nullptr);
    }

    std::string Library() const { return m_folder + "/cameras.so"; }
    // Returns the library's log and empties it. A value other than 0 for last also sets the number
    // from which sessions are counted on.
    std::string Calls(uint64_t last = 0) {  // since the last time
        ExtProc take = nullptr;
        char calls[4096] = "";
        EXPECT_EQ(0, LoadExternalFunc("CamCalls", m_library, &take));
        if (take) reinterpret_cast<void (*)(char*, uint64_t)>(take)(calls, last);
        return calls;
    }

    // Defines the class "Camera" with this tag name. The functions are given by name and belong to
    // the library at Library(), the same file that m_library holds, which is why Calls() sees what
    // they do.
    void Define(const char* tagName, uint16_t kind = kRefnumUserDefinedTag, uint32_t cleanup = kCleanOnExit) {
        SesnKindInfo info;
        info.cleanupMode = cleanup;
        info.SetLibrary(Library());
        info.procs[kProcOpen] = "CamOpen";
        info.procs[kProcClose] = "CamClose";
        info.procs[kProcEventFree] = "CamForget";
        info.procs[kProcDuplicate] = "CamDuplicate";
        info.procs[kProcFlatten] = "CamFlatten";
        info.procs[kProcUnflatten] = "CamUnflatten";
        EXPECT_EQ(0, GMDefineKindClass(MakeSesnKindId(kind, "Camera", tagName), info));
    }
    static TDImpPtr Type(const char* tagName, uint16_t kind = kRefnumUserDefinedTag) {
        return MakeCanonicalRefnumTD(MakeSesnKindId(kind, "Camera", tagName));
    }
    // Gives the refnum of that name, the existing one if there is one.
    static RefObject* Named(const char* name, const TDImpPtr& type) {
        RefObject* object = nullptr;
        EXPECT_EQ(0, FindOrAddRefObjEx(*LongText(name), &object, type, true, nullptr, 0, kCaseOfClass));
        return object;
    }
    static uint64_t SessionOf(RefObject* refnum) {
        uint64_t session;
        EXPECT_EQ(0, GMCookieToSesn(refnum, &session, nullptr));
        return session;
    }
    // The refnum goes in and out: an existing one gets the session, a null one is replaced by a
    // new refnum. Without useName no session is opened yet.
    static MgErr Open(const TDImpPtr& type, RefObject** refnum, bool useName = true) {
        return GMOpenSesnCore({nullptr, type, GetOMIdPtr(type), useName, nullptr}, refnum);
    }

    AppTexts m_texts;
    DebugCapture m_messages;

private:
    std::string m_folder;
    ExtLib_t* m_library = nullptr;
};
