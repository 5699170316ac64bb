// The value that the user has copied from a control, of whatever type it is. Other programs get texts. For the UI
// thread.
#pragma once
#include "tdcore/TDImpPtr.h"

class BasicObject;
class DDO;
struct QXDataPtr;

MgErr CopyDataOf(const DDO* control);
MgErr CopyDataValue(const QXDataPtr& value);
QXDataPtr CopiedDataValue();  // good until the next one is copied; without data: none, or a text since
void ForgetCopiedData();      // the engine ends, and with it the memory of the value
bool CanPasteDataInto(DDO* control);
uint32_t PasteDataInto(DDO* control);  // reply bits
