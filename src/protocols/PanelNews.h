// Tells viewers on other machines what happens on a panel, and tells the machine that runs the program what the user
// does on a panel here. For panels that nobody else sees, nothing happens. Each function answers the first error of a
// connection that couldn't take its message. On the UI thread.
#pragma once
#include "protocols/PanelMessages.h"

class FPConnection;
class FPObserver;
class VirtualInstrument;

// Starts sending changes of values and states when the first viewer comes, and stops after the last one.
void FollowViewedPanels(bool on);
// Names the viewer whose message is changing a value, since it needn't be told; null when the change is done.
void SetChangingViewer(const FPConnection* connection);

// Send how panels draw the VI's state. value is, for Idle: the state before; for Reserved: whether it is reserved.
MgErr FPSendDrawSetVIActive(const VirtualInstrument& vi);
MgErr FPSendDrawSetVIIdle(const VirtualInstrument& vi, uint32_t value);
MgErr FPSendDrawSetVIBad(const VirtualInstrument& vi);
MgErr FPSendDrawSetVIReserved(const VirtualInstrument& vi, uint32_t value);
MgErr FPSendSetVIState(const VirtualInstrument& vi);
// Send the new value of a control that the program, or a user, has changed. The viewer who changed it isn't told.
MgErr FPSendScheduleUpdateDCODisplay(const VirtualInstrument& vi, int32_t control);
MgErr FPSendUserUpdateDCODisplay(const VirtualInstrument& vi, int32_t control);
MgErr HQXInitDisposeProtectedStripChartRec(const VirtualInstrument& vi, uint32_t chartUID, uint32_t value);
// Sends the states of all controls' connections to data on the network. TakeBindingStatus shows such a state.
MgErr FPSendBindings(FPConnection& connection, uint32_t viKey, const VirtualInstrument& vi);
void TakeBindingStatus(const VirtualInstrument& vi, const FPMsgInfo& message);

MgErr FPSendRTMLockVIMenuBar(const VirtualInstrument& vi, bool lock);

// Send what the user does on a viewed panel to the machine that runs its program.
MgErr FPSendRunButtonClick(const FPObserver& observer);
MgErr FPSendFreeRunButtonClick(const VirtualInstrument& vi);
MgErr FPSendResetButtonClick(const FPObserver& observer);
MgErr FPPSendSignalFPActivity(const FPObserver& observer);
MgErr FPPCodeSetAllDfltMsg(const VirtualInstrument& vi, uint32_t value);
// Makes a change that the program there asks for. Answers the number of the request that waits for it, to be sent back.
uint32_t TakeMenuChange(VirtualInstrument& vi, const FPMsgInfo& message);
MgErr FPSendRTMHandleMenuSelection(const VirtualInstrument& vi, const std::string& tag);
MgErr FPSendRTMAck(FPConnection& connection, uint32_t viKey, uint32_t requestNumber, uint32_t cookie);
