// The VIs whose panels the other end of a connection sees. It knows each by the number of the reference that has been
// opened for it: numbers of other references mean nothing here. On the UI thread.
#pragma once
#include "protocols/PanelConnection.h"

enum ServedVIFlags : uint32_t {
    kClosesWithViewer = 1,  // it was opened for him
    kShownForCall = 2,      // as long as a program calls it
    kShownByProgram = 4,    // until it closes the panel
};

struct ServedVI {
    std::shared_ptr<FPServerVIRecord> record;
    Held<VIRef> ref;
    VirtualInstrument* vi = nullptr;
    explicit operator bool() const { return vi; }
};
ServedVI FindServedVI(const FPServerConnection& connection,
                      uint32_t viKey);  // nothing for others, and once it has gone
FPServerVIRecord* FPFindServerVIRecord(const FPServerConnection& connection, uint32_t viRef);
uint32_t FPServerVIRefOfVI(const FPServerConnection& connection, const VirtualInstrument* vi);  // 0: it isn't served

MgErr FPServerAddVIRecord(FPServerConnection& connection, uint32_t viRef, const std::string& name, uint32_t flags);
bool FPServerDeleteVIRef(FPServerConnection& connection, uint32_t viRef);  // which stays open
MgErr FPServerOpenRef(FPServerConnection& connection, VirtualInstrument& vi, uint32_t flags, ServedVI* served);
// The same, and makes a clone first for a VI whose calls run at the same time: each viewer has his own.
MgErr FPServerOpenVIForClient(FPServerConnection& connection, VirtualInstrument& vi, uint32_t flags, ServedVI* served);
// The viewer needs it no more. Only of those that are served here; 1026 for others.
MgErr FPServerReleaseVIRef(FPServerConnection& connection, uint32_t viRef);
void FPScheduleWebServerCloneRelease(VirtualInstrument& vi);  // if it was made for viewers, and none is left

VirtualInstrument* FPFindVIByRemoteName(uint64_t context,
                                        const std::string& name);  // as viewers write it; null for none

// A viewer asks for a VI by its name, or once more by its key. What goes wrong he is told; the answer is for the log.
MgErr FPServerProcessVIRequest(FPServerConnection& connection, const std::string& name, uint32_t viKey,
                               uint32_t requestNumber);
MgErr FPServerSendVIToClient(FPServerConnection& connection, VirtualInstrument& vi, const std::string& name,
                             uint32_t viKey, uint32_t requestNumber);
MgErr FPSendVI(FPServerConnection& connection, const VirtualInstrument& vi, uint32_t requestNumber,
               const std::string& name);

// A VI that shows in a subpanel of another one: the control's UID. Nothing happens when the viewer sees it already.
MgErr FPServerSendSubPanelVI(FPServerConnection& connection, VirtualInstrument& vi, const VirtualInstrument& owner,
                             uint32_t control);
MgErr FPServerSendSubPanelVIs(FPServerConnection& connection, VirtualInstrument& owner);
void FPServerUpdateSubPanels(VirtualInstrument& owner);  // for all who see it, after another VI has come or gone
