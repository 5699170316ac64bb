// Panels of programs that run on other machines, in windows and subpanels here. The other machine sends the VI, which
// is loaded without its code, and then all changes of its panel. A viewer in control sends back what the user does. On
// the UI thread.
#pragma once
#include <string>

#include "protocols/PanelNotices.h"
#include "qxrt/BrowserPlugin.h"

class AsyncRef;
class FPClientConnection;
class RemoteFPObserver;
class StdSubPanel;
class VirtualInstrument;
struct FPClientVIRec;

// Opens a panel through the web server of its machine, in a subpanel, in a browser window, or else in a window of its
// own. kErrInProgress: it goes on, and the requester, who may be null, is told how it ends. kErrIsOwnServer: the web
// server is that of this application.
MgErr FPOpenRemotePanel(const std::string& viName, const std::string& server, uint16_t port, bool takesControl,
                        AsyncRef* requester, StdSubPanel* subPanel = nullptr, PluginInstance* plugin = nullptr);
struct PanelElsewhere {  // as programs name a panel on another machine
    bool IsValid() const { return !vi.empty() && !server.empty() && port > 0 && port <= UINT16_MAX; }
    static constexpr int32_t kUsualPort = 8000;
    std::string vi, server;
    int32_t port;
};
// Opens a panel for a program. While that goes on, pending gets the request. When pending is null, nobody is told how
// it ends, and this answers 0.
MgErr FPRequestRemotePanel(const PanelElsewhere& panel, bool takesControl, AsyncRef** pending,
                           StdSubPanel* subPanel = nullptr);
// kErrPanelNotShown: no such panel.
MgErr FPCloseRemotePanel(const std::string& viName, const std::string& server, uint16_t port);
void ClosePanelElsewhere(const PluginInstance& plugin);  // also gives up a panel that is still on its way
// Asks for control of a panel, or gives it up; for a panel that is still on its way, once it has come. kErrBadArg:
// there is no such panel.
MgErr VSFPClientControlRightAction(const std::string& viName, const std::string& server, uint16_t port, bool takes);

// Lets a VI of this machine show its program that runs on a real-time target, where the user operates it through this
// panel. Does nothing when the VI does so already.
MgErr ShowOwnPanel(FPClientConnection& target, VirtualInstrument& vi);
// The user closes a panel, or nobody waits for it any more. What he has typed there is sent before.
MgErr CloseViewedPanel(FPClientConnection& connection, FPClientVIRec& record);
MgErr FPClientRequestControl(RemoteFPObserver& viewer);
void FPClientReleasePanelControl(RemoteFPObserver& viewer, VirtualInstrument& vi);

// Tells the user that panels close, or their programs end, without his doing.
void FPPutUpClientAlert(const FPClientConnection& connection, PanelText text, const std::string& vis);

void SendButtonsOfPanels(const FPClientConnection& server);  // buttons such as "Run" then act on the server

void FPShowConnectionDialog();  // asks for a panel, and opens it

void ForgetViewedPanel(VirtualInstrument& vi);  // the VI leaves memory, and the other machine is told
// A subpanel shows the VI no more. Its panel returns to the window where it was, or else the VI closes unless others
// need it.
void ViewedPanelLeavesSubPanel(VirtualInstrument& vi);
