// The VIs whose panels are viewed over a connection. The viewer knows each by the number of the reference that was
// opened for it; numbers of other references mean nothing here. On the UI thread.
#pragma once
#include "protocols/PanelConnection.h"

enum ServedVIFlags : uint32_t {
    kClosesWithViewer = 1,  // the VI was opened for the viewer
    kShownForCall = 2,      // the panel shows as long as a program calls the VI
    kShownByProgram = 4,    // the panel shows until a program closes it
    kWasSent = 8,           // the viewer has the panel, or it is on its way
};

struct ServedVI {
    std::shared_ptr<FPServerVIRecord> record;
    Held<VIRef> ref;
    VirtualInstrument* vi = nullptr;
    explicit operator bool() const { return vi; }
};
ServedVI FindServedVI(const FPServerConnection& connection,
                      uint32_t viKey);  // empty for a key that isn't the viewer's, or whose VI has gone
FPServerVIRecord* FPFindServerVIRecord(const FPServerConnection& connection, uint32_t viRef);
uint32_t FPServerVIRefOfVI(const FPServerConnection& connection, const VirtualInstrument* vi);  // 0: it isn't served

MgErr FPServerAddVIRecord(FPServerConnection& connection, uint32_t viRef, const std::string& name, uint32_t flags);
bool FPServerDeleteVIRef(FPServerConnection& connection, uint32_t viRef);  // the reference itself stays open
MgErr FPServerOpenRef(FPServerConnection& connection, VirtualInstrument& vi, uint32_t flags, ServedVI* served);
// As FPServerOpenRef, but VIs whose calls run at the same time are cloned first: each viewer has a clone of his own.
MgErr FPServerOpenVIForClient(FPServerConnection& connection, VirtualInstrument& vi, uint32_t flags, ServedVI* served);
// Releases a VI that the viewer no longer needs. kErrNoVIRef: the VI isn't served here.
MgErr FPServerReleaseVIRef(FPServerConnection& connection, uint32_t viRef);
// Frees a clone that was made for viewers, once it has none.
void FPScheduleWebServerCloneRelease(VirtualInstrument& vi);

VirtualInstrument* FPFindVIByRemoteName(uint64_t context,
                                        const std::string& name);  // name: as viewers write it; null for none

// A viewer asks for a VI by its name, or once more by its key. The viewer is told about errors; the answer is for the
// log.
MgErr FPServerProcessVIRequest(FPServerConnection& connection, const std::string& name, uint32_t viKey,
                               uint32_t requestNumber);
MgErr FPServerSendVIToClient(FPServerConnection& connection, VirtualInstrument& vi, const std::string& name,
                             uint32_t viKey, uint32_t requestNumber);
MgErr FPSendVI(FPServerConnection& connection, const VirtualInstrument& vi, uint32_t requestNumber,
               const std::string& name);

// Sends a VI that shows in a subpanel of another one; control is the UID of the subpanel. Does nothing when the viewer
// sees the VI already.
MgErr FPServerSendSubPanelVI(FPServerConnection& connection, VirtualInstrument& vi, const VirtualInstrument& owner,
                             uint32_t control);
MgErr FPServerSendSubPanelVIs(FPServerConnection& connection, VirtualInstrument& owner);
void FPServerUpdateSubPanels(VirtualInstrument& owner);  // tells all viewers after a subpanel has got another VI
