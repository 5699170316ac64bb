// Panels of programs that run on other machines, in windows and subpanels here. The other machine sends the VI, which
// is loaded without its code, and then what changes on its panel; who has control of it sends back what he does there.
// On the UI thread.
#pragma once
#include <string>

#include "protocols/PanelNotices.h"
#include "qxrt/BrowserPlugin.h"

class AsyncRef;
class FPClientConnection;
class RemoteFPObserver;
class StdSubPanel;
class VirtualInstrument;

// Through the web server of that machine. 55: it goes on, and the requester, who may be null, hears how it ends. 1347:
// it is that of this application. Without a subpanel it gets a window, which may lie in one of a browser.
MgErr FPOpenRemotePanel(const std::string& viName, const std::string& server, uint16_t port, bool takesControl,
                        AsyncRef* requester, StdSubPanel* subPanel = nullptr, PluginInstance* plugin = nullptr);
struct PanelElsewhere {  // as programs name it
    bool IsValid() const { return !vi.empty() && !server.empty() && port > 0 && port <= UINT16_MAX; }
    static constexpr int32_t kUsualPort = 8000;
    std::string vi, server;
    int32_t port;
};
// For them: pending takes the request when it goes on. It may be null; nobody hears of the end then, and this answers
// 0.
MgErr FPRequestRemotePanel(const PanelElsewhere& panel, bool takesControl, AsyncRef** pending,
                           StdSubPanel* subPanel = nullptr);
MgErr FPCloseRemotePanel(const std::string& viName, const std::string& server, uint16_t port);  // 1356: there is none
void ClosePanelElsewhere(const PluginInstance& plugin);  // also one that is still on its way to it
// 1: there is none. One that is still on its way gets control, or not, when it is here.
MgErr VSFPClientControlRightAction(const std::string& viName, const std::string& server, uint16_t port, bool takes);

// A VI of this machine whose program runs on the real-time target at the other end: it shows what happens there, and
// the user operates it. Nothing happens when it does so already.
MgErr ShowOwnPanel(FPClientConnection& target, VirtualInstrument& vi);
void FPClientReleasePanelControl(RemoteFPObserver& viewer, VirtualInstrument& vi);

// Panels close here, or their programs end, and the user hasn't asked for it.
void FPPutUpClientAlert(const FPClientConnection& connection, PanelText text, const std::string& vis);

void SendButtonsOfPanels(const FPClientConnection& server);  // such as "Run", of those that it will show

void FPShowConnectionDialog();  // asks for a panel, and opens it

void ForgetViewedPanel(VirtualInstrument& vi);  // which leaves memory: the other machine is told
