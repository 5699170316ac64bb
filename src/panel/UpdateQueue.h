// What running programs want their panels to do. Any thread may ask; the UI thread does it, in the order in which it
// was asked for. New values are shown together, every FPUpdateRate milliseconds; whoever waits for the panel, every
// program's code itself, doesn't wait for that.
//
// The latest value of a control lies in its transfer buffer (execsys/PanelTransfer.h): however often it changes, one
// record waits for it.
#pragma once
#include "mgcore/MgTypes.h"
#include "qxrt/Execution.h"

class BasicObject;
class VirtualInstrument;

enum UpdateKind : uint32_t {
    kUQNoop = 0,
    kUQValueChanged = 2,  // a: the control
    kUQSynchronize = 3,   // b: the element that waits for the panel, see QEFromIdx
    kUQPanelUpdate = 4,
    kUQReadDone = 5,  // a control's connection to data on the network; a: the control, as the next two
    kUQPublish = 6,
    kUQWriteDone = 7,
};

// Without a queue, as long as the panel has never been open, nothing is to be done: a waiting element goes on at once.
// With an error it does so, too.
MgErr QueueUpdate(DSHeader* program, uint32_t a, uint32_t b, UpdateKind kind);
void CancelUpdate(DSHeader* program, uint32_t a, uint32_t b, UpdateKind kind);
void SignalFPActivity(DSHeader* program);  // the panel has new input for the program; null is none

// For the UI thread.
void ServePanelsOfPrograms();                // from now on programs can open theirs
void ShowCallHere(VirtualInstrument& vi);    // whose panel somebody elsewhere had who has gone: until the call ends
void ProcessUpdateQueue(DSHeader* program);  // now, what waits: before a value is read or written for others
void DiscardUpdateQueue(DSHeader* program);
void ShowNewestValues(
    const VirtualInstrument& vi);  // that the program has written: of all controls, on a closed panel too
// From now on the panel shows what the program of a VI writes, and the values that it has; until it is closed.
MgErr FollowProgram(VirtualInstrument& vi);
void StopFollowingProgram(VirtualInstrument& vi);
void FPObjUpdateFromExec(DSHeader* program);  // all values that the program has written and the panel hasn't shown
// One of them. notify: draws it, and tells who listens.
void DCOExecValueChanged(DSHeader* program, int32_t dcoIndex, bool notify);
void DisplayOperateDataNow(VirtualInstrument& vi, int32_t dcoIndex);       // as the panel has it
bool UserMayChangeControl(const VirtualInstrument& vi, int32_t dcoIndex);  // no indicator, and not disabled
