// Makes the panels of dialogs, and connects their controls to them. For the UI thread.
#pragma once
#include "mgcore/MgTypes.h"
#include "qxrt/Dialogs.h"

class BasicObject;
class ObjectHeap;
class VirtualInstrument;
struct DialogText;

constexpr int32_t kUserItemClass = 97;

MgErr MakeDialogPanel(VirtualInstrument& vi, const DialogText& dialog);  // the VI owns the panel; values are set
int32_t DialogResourceId(const ObjectHeap* dialog);  // 0 when the panel isn't a dialog of the engine
// Passes an event of a control to the dialog's procedure, which may change the event, and dispose of the control.
// False: the control isn't in a dialog.
bool AskDialogOfItem(int32_t what, const BasicObject* control, DialogItemEvent* event);
