// What happens on a panel, told to those who see it on other machines; and what the user does there, told to the
// machine whose program runs. Nothing happens for panels that nobody else sees. Errors are those of the first
// connection that could not take the message. On the UI thread.
#pragma once
#include "protocols/PanelMessages.h"

class FPConnection;
class FPObserver;
class VirtualInstrument;

// From the first viewer to the last one, values and states are told as they change.
void FollowViewedPanels(bool on);
// The viewer whose message changes a value now knows it already; null at the end.
void SetChangingViewer(const FPConnection* connection);

// The states that panels draw. Idle: the state before.
MgErr FPSendDrawSetVIActive(const VirtualInstrument& vi);
MgErr FPSendDrawSetVIIdle(const VirtualInstrument& vi, uint32_t value);
MgErr FPSendDrawSetVIBad(const VirtualInstrument& vi);
MgErr FPSendDrawSetVIReserved(const VirtualInstrument& vi, uint32_t value);
MgErr FPSendSetVIState(const VirtualInstrument& vi);
// The value of a control has changed: by its program, by a user. Who has changed it himself isn't told.
MgErr FPSendScheduleUpdateDCODisplay(const VirtualInstrument& vi, int32_t control);
MgErr FPSendUserUpdateDCODisplay(const VirtualInstrument& vi, int32_t control);
MgErr HQXInitDisposeProtectedStripChartRec(const VirtualInstrument& vi, uint32_t chartUID, uint32_t value);
// What a connection to data on the network says of a control.
MgErr FPSendFPDSUpdateStatus(FPConnection& connection, uint32_t viKey, const FPControlStatus& status);

MgErr FPSendRTMLockVIMenuBar(const VirtualInstrument& vi, bool lock);

// From the viewer's end, about the panel that an observer stands for.
MgErr FPSendRunButtonClick(const FPObserver& observer);
MgErr FPSendFreeRunButtonClick(const VirtualInstrument& vi);
MgErr FPSendResetButtonClick(const FPObserver& observer);
MgErr FPPSendSignalFPActivity(const FPObserver& observer);
MgErr FPPCodeSetAllDfltMsg(const VirtualInstrument& vi, uint32_t value);
// From the program there. What it waits for: the number goes back.
uint32_t TakeMenuChange(VirtualInstrument& vi, const FPMsgInfo& message);
MgErr FPSendRTMHandleMenuSelection(const VirtualInstrument& vi, const std::string& tag);
MgErr FPSendRTMAck(FPConnection& connection, uint32_t viKey, uint32_t requestNumber, uint32_t cookie);
