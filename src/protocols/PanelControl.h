// Decides who may operate a panel: one of its viewers, or the user of this machine. Viewers ask, and wait for each
// other. As soon as one waits, the one in control only keeps it for the time that the list of VIs allows. On the UI
// thread.
//
// What the viewer's machine (protocols/ViewedPanels) and this one say to each other:
//
//     he asks for control               kFPClientRequestControllerPriv ──►
//     he is refused, waits, or has it   ◄── kFPServerReplyControllerPriv, and again when his turn has come
//     he confirms that he has it        kFPClientReceiveControlPrivAck ──►
//     others wait                       ◄── kFPServerSetControlTime
//     his time is up                    ◄── kFPServerChangeClientStatus; it also gives control of a called VI's panel
//     the panel here takes control      ◄── kFPServerTakeBackControl
//     he gives it up                    kFPClientRelinquishControllerPriv ──►
#pragma once
#include "protocols/FPObserver.h"

class BaseMenu;
class FPServerConnection;

// A viewer asks for control. Whether its machine may have it is looked up, perhaps later; the viewer gets an answer in
// any case.
void RequestControl(FPServerConnection& connection, VirtualInstrument& vi);
void GiveClientControl(RemoteFPObserver& viewer, VirtualInstrument& vi);
// The viewer confirms that it has control.
void ClientHasControl(FPServerConnection& connection, VirtualInstrument& vi);
// The next viewer gets control, or the panel here.
void RelinquishControl(RemoteFPObserver& viewer, VirtualInstrument& vi);
MgErr FPServerSendControlTime(const RemoteFPObserver& viewer, uint32_t seconds);

// Takes control from the viewer that has it. keeps: the panel here has it from now on, and viewers wait; otherwise the
// next viewer gets it. tells: the viewer is told, since it is still there.
void FPServerTakeBackControl(VirtualInstrument& vi, bool keeps, bool tells);
void FPServerToggleControl(VirtualInstrument& vi, bool regain);  // as the panel's menu item does
void FPControlTimeSweep();                                       // takes control from viewers whose time is up

// Ends what the user here does with the panel, since somebody else operates it from now on: nothing is taken over of
// what he types, and the panel shows its values.
void EndUsersWork(VirtualInstrument& vi);

BaseMenu* FPServerPanelMenu(ObjectHeap* panel);  // the menu with its present items; null for none
void FPServerPanelPopupSelected(ObjectHeap* panel, int32_t command);
