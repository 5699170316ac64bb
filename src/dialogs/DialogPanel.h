// Makes the panel of a dialog. For the UI thread.
#pragma once
#include "mgcore/MgTypes.h"

class VirtualInstrument;
struct DialogText;

MgErr MakeDialogPanel(VirtualInstrument& vi, const DialogText& dialog);  // the VI has it then, and it has its values
