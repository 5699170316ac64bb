// The value that the user has copied from a control, of whatever type it is. Other programs get an image of the
// control, and texts. For the UI thread.
#pragma once
#include <memory>

class BasicObject;
class DDO;
class QXLocalValue;

// All of the value, or what is selected there. Reply bits.
uint32_t CutDataOf(DDO* control);
uint32_t CopyDataOf(DDO* control);
uint32_t PasteDataInto(DDO* control);
bool CanCutDataOf(const DDO* control);
bool CanPasteDataInto(DDO* control);
uint32_t EditDataOf(DDO* control, int32_t command);  // one of these: kCutCommand and so on
void KeepCopiedData(std::unique_ptr<QXLocalValue> value);
void ForgetCopiedData();  // the engine ends, and with it the memory of the value
