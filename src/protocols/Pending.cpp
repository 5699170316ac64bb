// Answers for what this component does not have yet. Whoever builds the real thing removes its lines here.
#include "protocols/PanelConnection.h"

// Nobody looks at panels of other machines.
Connection::Handled FPClientConnection::CommandAction(const FPMsgInfo&) {
    return Handled::kYes;
}
void FPClientConnection::CloseSelf(MgErr) {}
