// The panel of a dialog, and where it came from. For the UI thread.
#pragma once
#include "mgcore/MgTypes.h"

class ObjectHeap;
class VirtualInstrument;
struct DialogText;

MgErr MakeDialogPanel(VirtualInstrument& vi, const DialogText& dialog);  // the VI has it then, and it has its values
int32_t DialogResourceId(const ObjectHeap* dialog);  // 0 for panels that are no dialogs of the engine
