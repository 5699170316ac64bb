// The value that the user has copied from a control, of whatever type it is. Other programs get texts. For the UI
// thread.
#pragma once
#include "tdcore/TDImpPtr.h"

class DDO;

MgErr CopyDataOf(const DDO* control);
bool CanPasteDataInto(DDO* control);
uint32_t PasteDataInto(DDO* control);  // reply bits
