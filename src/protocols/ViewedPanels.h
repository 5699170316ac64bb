// Panels of programs that run on other machines, in windows here. The other machine sends the VI, which is loaded
// without its code, and then what changes on its panel; who has control of it sends back what he does there. On the UI
// thread.
#pragma once
#include <string>

#include "mgcore/MgTypes.h"

class AsyncRef;
class VirtualInstrument;

// Through the web server of that machine. 55: it goes on, and the requester, who may be null, hears how it ends.
MgErr FPOpenRemotePanel(const std::string& viName, const std::string& server, uint16_t port, bool takesControl,
                        AsyncRef* requester);
// These answer 1356 when no such panel is shown here.
MgErr FPCloseRemotePanel(const std::string& viName, const std::string& server, uint16_t port);
MgErr VSFPClientControlRightAction(const std::string& viName, const std::string& server, uint16_t port, bool takes);

void FPShowConnectionDialog();  // asks for a panel, and opens it

void ForgetViewedPanel(VirtualInstrument& vi);  // which leaves memory: the other machine is told
