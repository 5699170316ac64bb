// Updates that running programs ask of their panels. Any thread may ask; the UI thread does the updates, in the order
// of the requests. New values are shown together, every FPUpdateRate milliseconds, unless a program's code waits for
// its panel: then they are shown at once.
//
// The latest value of a control lies in its transfer buffer (execsys/PanelTransfer.h): however often the value changes,
// only one update of it waits.
#pragma once
#include "mgcore/MgTypes.h"
#include "qxrt/Execution.h"

class BasicObject;
class VirtualInstrument;

enum UpdateKind : uint32_t {
    kUQNoop = 0,
    kUQValueChanged = 2,  // a: the control
    kUQSynchronize = 3,   // b: the element that waits until the panel is up to date, see QEFromIdx
    kUQPanelUpdate = 4,
};

// Queues an update. A program whose panel has never been open has no queue, and needs none: then, and after an error, a
// waiting element continues at once.
MgErr QueueUpdate(DSHeader* program, uint32_t a, uint32_t b, UpdateKind kind);
void CancelUpdate(DSHeader* program, uint32_t a, uint32_t b, UpdateKind kind);
void SignalFPActivity(DSHeader* program);  // does nothing; compiled code and other machines call it

// For the UI thread.
void ServePanelsOfPrograms();              // lets programs open their panels from now on
void ShowCallHere(VirtualInstrument& vi);  // shows a call's panel, whose viewer elsewhere has gone
// The panel was opened for a call that is under way, and closes with it: without the panel nobody could end the call.
bool IsPanelAwaited(const VirtualInstrument& vi);
void ProcessUpdateQueue(DSHeader* program);  // shows waiting updates now, before a value is read or written for others
void DiscardUpdateQueue(DSHeader* program);
void ShowNewestValues(
    const VirtualInstrument& vi);  // shows the program's newest values of all controls, on closed panels, too
// Makes the panel show the program's present values, and all that it writes until the panel is closed.
MgErr FollowProgram(VirtualInstrument& vi);
void StopFollowingProgram(VirtualInstrument& vi);
// For a control whose values are published: takes the program's present value, and each later one, also while the panel
// is closed.
MgErr FollowControl(VirtualInstrument& vi, int32_t dcoIndex);
void FPObjUpdateFromExec(DSHeader* program);  // shows all values that the program has written since the last time
// Shows the value of one control. notify: also draws it, and raises its events.
void DCOExecValueChanged(DSHeader* program, int32_t dcoIndex, bool notify);
BasicObject* ControllerAt(const VirtualInstrument& vi, int32_t dcoIndex);  // null for none, and without a panel
void DisplayOperateDataNow(VirtualInstrument& vi, int32_t dcoIndex);       // shows the value that the panel has
bool UserMayChangeControl(const VirtualInstrument& vi, int32_t dcoIndex);  // false for indicators and disabled controls
