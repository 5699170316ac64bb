// Panels on other machines, as users and programs name them: by the VI and the web server of its machine. They are
// opened, closed and operated by these names; what becomes of an open panel is in protocols/ViewedPanels.h. On the UI
// thread.
#pragma once
#include <string>

#include "qxrt/BrowserPlugin.h"

class AsyncRef;
class StdSubPanel;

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

void FPShowConnectionDialog();  // asks for a panel, and opens it
