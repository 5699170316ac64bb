// The questions of references and their requests to the layers above them.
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

void GetLanguageCode(uint32_t language, PStr code);  // writes the code of a language, such as "zh-cn"
// Delays what changes on disk do to items of projects. Delays nest.
void DelayMonitorNotifications(bool delay);
bool MonitorNotificationsDelayed();

// Takes the connection of a viewer of panels; 0: it is taken. Any thread.
int32_t FPPHandOverConnection(IWebConnection* connection);
void FPReleaseAdoptedConns();  // call it before the web server goes

// A person who sees a panel on another machine. For the UI thread.
struct ViewerInfo {
    std::string address, user;
    uint16_t connectionState;
    uint32_t control;        // ControlState of protocols/FPObserver.h
    int64_t since, changed;  // seconds since 1904: when the viewer came, and last got or lost control
    int64_t ends;            // when the viewer's control ends; INT64_MIN: never
    bool hasControl;
};
std::vector<ViewerInfo> ListPanelViewers(const VirtualInstrument& vi);
// kErrBadArg: there is no such viewer.
MgErr DisconnectPanelViewer(VirtualInstrument& vi, const std::string& address, uint16_t port);
void TogglePanelControl(VirtualInstrument& vi, bool regain);  // keeps the control here, or gives it to the next viewer
// Notes each property that a program has written on a panel, for viewers who come later. Those who are there are told
// of all that a request has written, or of a method.
void NotePropertyForViewers(const QXObjRef& ref, const PropEntry& entry);
void TellViewersOfProperties(const QXObjRef& ref, const PropEntry* entries, int32_t count);
void TellViewersOfMethod(const QXObjRef& ref, const MethodRequest& request);
// Shows the panel of a VI, which a program has opened or closed by a reference, also to the viewer who operates the
// program's panel. toFront: also when he has it already. True: he sees it, or has seen it until now.
bool ShowDynamicPanelToViewer(VirtualInstrument& vi, bool isOpen, const VirtualInstrument* program,
                              bool toFront = false);
bool ViewerSeesDynamicPanel(const VirtualInstrument& vi);  // a viewer sees it because a program has opened it

// Tells debuggers on other machines of a VI that a program has opened. kErrInProgress: the program has to wait until
// they know the VI; when it no longer wants that, the reference is closed.
MgErr TellDebuggerOfOpenedVI(VirtualInstrument& vi, uint32_t refnum, AsyncRef** pending);
void TellDebuggerOfClones(uint64_t context);  // call it when the context may have new clones; on the UI thread

// References to projects and libraries, and the application's methods for them.
uint32_t GetCurrentProjectRefnum(AppRefCore& application);  // 0 for none, as GetProjectRefnumOfContext
uint32_t GetProjectRefnumOfContext(AppRefCore& application, uint64_t context);
// A reference to the item of the context's machine.
uint32_t GetTargetRefnumOfContext(AppRefCore& application, uint64_t context);
MgErr OpenLibraryRefnum(AppRefCore& application, const LinkObj& library, uint32_t* refnum);
// The open projects, or the libraries that are open without a project.
std::vector<uint32_t> ListProjectRefnums(AppRefCore& application, bool libraries);
using AppMethod = MgErr (*)(const AppCall& call);
AppMethod FindProjectMethod(uint32_t id);  // null for other methods

// Pictures of panels for web pages; server/WebServerModule.h describes them. Any thread.
void* SnapshotAcquire(const char* viName, const uint32_t* format, const uint32_t* depth, const uint32_t* jpegQuality,
                      const uint32_t* pngCompression, const uint32_t* wholePanel, uint32_t reserved);
uint32_t SnapshotGetData(void* snapshot, const void** bytes);
void SnapshotRelease(void* snapshot);
