#include "appcore/EngineCore.h"

#include <unistd.h>

#include <iterator>
#include <string>

#include "IO/Visa.h"
#include "PythonSupport/PythonSessions.h"
#include "QXManager/ConfigUITypes.h"
#include "QXManager/support.h"
#include "UDClass/OMUDClassMgr.h"
#include "appcore/PathSettings.h"
#include "appcore/QXMGAppInterface.h"
#include "archives/DefaultPaths.h"
#include "archives/OpenArchives.h"
#include "archives/PseudoPaths.h"
#include "archives/SpecialDirs.h"
#include "context/ContextService.h"
#include "controls/DataClipboard.h"
#include "controls/PlugInLibraries.h"
#include "data/TDComponentService.h"
#include "debugger/ErrorTools.h"
#include "debugger/LoadTraceLog.h"
#include "dialogs/DialogService.h"
#include "editor/InitMenus.h"
#include "editor/Quit.h"
#include "editor/RecentFiles.h"
#include "events/UserEvents.h"
#include "execsupp/FileRefNums.h"
#include "execsupp/RefObjList.h"
#include "execsupp/qxerrors.h"
#include "execsys/CodeMemory.h"
#include "execsys/EContext.h"
#include "execsys/ExecSystem.h"
#include "extcode/ExternalCode.h"
#include "heapobjs/StockObjects.h"
#include "hosts/HostBridge.h"
#include "kelvast/KelvastService.h"
#include "kvrf/KVRFService.h"
#include "mgcore/CPUInformation.h"
#include "mgcore/CommandLine.h"
#include "mgcore/ConfigManager.h"
#include "mgcore/CoreServices.h"
#include "mgcore/DebugStream.h"
#include "mgcore/HardWaitBehavior.h"
#include "mgcore/MGAppInterface.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/OccurrenceManager.h"
#include "mgcore/PathExtensions.h"
#include "mgcore/ProcessLocations.h"
#include "mgcore/ServiceRegistry.h"
#include "mgcore/Settings.h"
#include "mgcore/SystemWait.h"
#include "mgcore/ThThread.h"
#include "network/connect.h"
#include "network/svcloc_interface.h"
#include "objmgr/ObjectManager.h"
#include "panel/UpdateQueue.h"
#include "project/ProjectUtils.h"
#include "protocols/PanelService.h"
#include "protocols/TSListener.h"
#include "qxscene/SceneLibrary.h"
#include "saveload/VIObjCache.h"
#include "server/WebServer.h"
#include "sync/DataValueReferences.h"
#include "sync/RTFIFO.h"
#include "sync/SyncObjects.h"
#include "tracing/TraceTool.h"
#include "variable/VariableManager.h"
#include "windows/MainLoop.h"
#include "windows/MemFullNotice.h"
#include "windows/WindowManager.h"

// Finds the folder with the engine's own files and the libraries that it loads. It lies beside the engine's library:
// "qxrt" where that is installed, "standins" in the build tree, where some programs lie one folder deeper. The path
// that is set is that of an application in this folder.
static void RecordLibraryFolder() {
    char library[kProcessPathSize];
    if (GetSharedLibPath(library, reinterpret_cast<const void*>(&StartEngineCore))) {
        std::string own = library;
        own.erase(own.rfind('/') + 1);
        for (const char* folder : {"qxrt/", "standins/", "../standins/"}) {
            if (access((own + folder).c_str(), X_OK) == 0) return MGSetAppPath((own + folder + "qxrt").c_str());
        }
    }
    MGSetAppPath(nullptr);
}

// Services that start after everything else, in this order.
static IServiceObject* (*const kServices[])() = {
    GetDBGService,
    GetDebugStringsService,
    GetMemFullInfoStringsService,
    GetSupportManagerService,
    GetHardWaitBehaviorService,
    GetOccurrenceManagerService,
    GetQXErrorsService,
    GetTDComponentService,
    GetPseudoPathsService,
    GetArchiveService,  // programs use these until they end, and then close what they left open
    GetDataValueReferencesService,
    GetRealTimeFIFOsService,
    GetKVSFileAPIService,
    GetConnectionManagerService,
    GetKelvastService,
    GetPythonSupportService,
    GetServLocInterfaceService,
    GetEventService,
    GetExternalCodeService,
    GetMainLoopService,
    GetConfigUITypesService,
    GetWindowManagerService,
    GetPlugInLibrariesService,
    GetSceneService,
    GetRefObjListService,
    GetUDClassService,
    GetObjMgrService,  // the sessions that programs leave open are closed when their execution ends
    GetLoadTracerService,
    GetDesktopTraceService,
    GetExecutionService,
    GetQueuesAndNotifiersService,
    GetFileIOService,
    GetDialogService,
    GetAppMenusService,
    GetInstrumentsService,
    GetVariableService,
    GetContextService,  // programs end while they have all of the above
    GetProjectsService,
    GetTCPServerService,
    GetFPProtocolService,
    GetWebServerService,
    GetHostService,
};
static size_t gServicesStarted;
static bool gRunning;

static MgErr StartAll(const char* prefPath) {
    if (MgErr err = SetPrefFilePath(prefPath)) return err;
    MGSetApp(GetQXMGAppInterface());
    if (!GetDebugOutputProc()) SetDebugOutputProc(DBDebugSink);  // a host may have set a sink of its own
    RecordLibraryFolder();
    if (MgErr err = LoadCPUInfoLibrary()) return err;
    if (MgErr err = StartCoreServices()) return err;
    if (MgErr err = StartSupportServices()) return err;
    OpenAppResFile();
    SetUpPaths();
    if (MgErr err = InitDefaultPaths()) return err;
    RegisterNamedFolders();
    LoadSettings();
    int32_t memoryChecking = 0;
    if (!CfgGetDefault(FourCC("Bool"), "memoryChecking", &memoryChecking)) SetMemoryChecking(memoryChecking);
    ReadDebugSwitches();
    SetSetting("unattended", gDebugSwitches.unattended);  // the command line may have set it
    ThRegisterStartUpThread();
    for (; gServicesStarted < std::size(kServices); gServicesStarted++) {
        if (MgErr err = StartService(kServices[gServicesStarted]())) return err;
    }
    ServePanelsOfPrograms();
    return kErrNone;
}

MgErr StartEngineCore(int32_t argc, char** argv, const char* prefPath) {
    if (gRunning) return kErrGeneric;
    gRunning = true;
    SetCommandLine(argc, argv);  // a host may have no command line for the engine
    const MgErr err = StartAll(prefPath);
    if (err) StopEngineCore();
    return err;
}

// Every step does nothing when its counterpart has not run, so this also clears up after a failed start.
void StopEngineCore() {
    StopSystemWaits();  // ends waits of programs, whose threads end next
    ForgetCopiedData();
    DisposeStockObjects();
    while (gServicesStarted) kServices[--gServicesStarted]()->Release();
    SetCurrentEContext(nullptr);  // the thread may go on without the engine
    CloseVIObjCache();
    FreeSpareCodeMemory();
    ForgetDefaultPaths();
    ForgetRecentFiles();
    ForgetQuitNotifications();
    DisposeExtensionLists();  // frees their memory, although a host may go on using paths
    CloseAppResFile();
    StopSupportServices();
    StopCoreServices();
    UnloadCPUInfoLibrary();
    if (GetDebugOutputProc() == DBDebugSink) SetDebugOutputProc(nullptr);
    MGSetApp(nullptr);
    SetPrefFilePath(nullptr);
    ClearCommandLine();
    AllowSystemWaits();
    gRunning = false;
}
