// The panel of a dialog, and where it came from. For the UI thread.
#pragma once
#include "mgcore/MgTypes.h"
#include "qxrt/Dialogs.h"

class BasicObject;
class ObjectHeap;
class VirtualInstrument;
struct DialogText;

constexpr int32_t kUserItemClass = 97;

MgErr MakeDialogPanel(VirtualInstrument& vi, const DialogText& dialog);  // the VI has it then, and it has its values
int32_t DialogResourceId(const ObjectHeap* dialog);  // 0 for panels that are no dialogs of the engine
// Gives the event of a control to the dialog's procedure, which may change it, and dispose of the control. False: no
// dialog has it.
bool AskDialogOfItem(int32_t what, const BasicObject* control, DialogItemEvent* event);
