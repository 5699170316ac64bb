// Answers for what this component does not have yet. Whoever builds the real thing removes its lines here.
#include "protocols/PanelConnection.h"
#include "protocols/PanelService.h"

// Nobody serves panels.
Connection::Handled FPServerConnection::CommandAction(const FPMsgInfo&) {
    return Handled::kYes;
}
void FPServerConnection::CloseSelf(MgErr) {}
MgErr FPServerBuildVIImage(FPServerConnection&, VirtualInstrument*, const std::string&, uint32_t, AutoDSHandle<>*) {
    return kErrNotSupported;
}
void FPProtocolGlobals::ScheduleControlTimeSweep(uint32_t) {}

// Nobody looks at panels of other machines.
Connection::Handled FPClientConnection::CommandAction(const FPMsgInfo&) {
    return Handled::kYes;
}
void FPClientConnection::CloseSelf(MgErr) {}
