// What references and their requests ask of the floors above.
#pragma once
#include <string>
#include <vector>

#include "qxrt/Strings.h"

class AppRefCore;
class AsyncRef;
class IWebConnection;
class LinkObj;
class QXObjRef;
class VirtualInstrument;
struct AppCall;
struct MethodRequest;
struct PropEntry;

void GetLanguageCode(uint32_t language, PStr code);  // as in "zh-cn"
// While changes on disk are delayed, items of projects stay as they are. These nest.
void DelayMonitorNotifications(bool delay);
bool MonitorNotificationsDelayed();

int32_t FPPHandOverConnection(IWebConnection* connection);  // of a viewer of panels; 0: it is taken. Any thread
void FPReleaseAdoptedConns();                               // all of them, before the web server goes

// Who sees a panel on another machine. For the UI thread.
struct ViewerInfo {
    std::string address, user;
    uint16_t connectionState;
    uint32_t control;        // ControlState of protocols/FPObserver.h
    int64_t since, changed;  // seconds since 1904: when he came, and when he got or lost control
    int64_t ends;            // his control; INT64_MIN: never
    bool hasControl;
};
std::vector<ViewerInfo> ListPanelViewers(const VirtualInstrument& vi);
MgErr DisconnectPanelViewer(VirtualInstrument& vi, const std::string& address, uint16_t port);  // 1: there is none
void TogglePanelControl(VirtualInstrument& vi, bool regain);  // it is kept here, or goes to who waits
// A program has changed an object of its panel.
void TellViewersOfProperties(const QXObjRef& ref, const PropEntry* entries, int32_t count);
void TellViewersOfMethod(const QXObjRef& ref, const MethodRequest& request);
// A program has opened the panel of a VI by a reference, or closed it: whoever operates the program's panel sees it,
// too.
void ShowDynamicPanelToViewer(VirtualInstrument& vi, bool isOpen, const VirtualInstrument* program);

// Debuggers on other machines know the VIs that programs open. 55: who opens it waits until they do, if he can; the
// reference is closed when he no longer wants it.
MgErr TellDebuggerOfOpenedVI(VirtualInstrument& vi, uint32_t refnum, AsyncRef** pending);
void TellDebuggerOfClones(uint64_t context);  // there may be others; on the UI thread

// Projects and libraries: their references, and the methods of the application that are about them.
uint32_t GetCurrentProjectRefnum(AppRefCore& application);  // 0 for none, as the next
uint32_t GetProjectRefnumOfContext(AppRefCore& application, uint64_t context);
uint32_t GetTargetRefnumOfContext(AppRefCore& application, uint64_t context);  // to the item of its machine
MgErr OpenLibraryRefnum(AppRefCore& application, const LinkObj& library, uint32_t* refnum);
// Those that are open, or the libraries that are open without one.
std::vector<uint32_t> ListProjectRefnums(AppRefCore& application, bool libraries);
using AppMethod = MgErr (*)(const AppCall& call);
AppMethod FindProjectMethod(uint32_t id);  // null for others

// Pictures of panels for web pages, as server/WebServerModule.h has them. Any thread.
void* SnapshotAcquire(const char* viName, const uint32_t* format, const uint32_t* depth, const uint32_t* jpegQuality,
                      const uint32_t* pngCompression, const uint32_t* wholePanel, uint32_t reserved);
uint32_t SnapshotGetData(void* snapshot, const void** bytes);
void SnapshotRelease(void* snapshot);
