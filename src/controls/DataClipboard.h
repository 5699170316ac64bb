// The value that the user copies from a control, of whatever type it is, to the panel of the clipboard, and from there
// into others. Other programs get an image of the control, and texts. For the UI thread.
#pragma once
#include <cstdint>

class DDO;
class IndexArray;

// Cut, copy or paste the whole value, or what is selected in the control. Reply bits.
uint32_t CutDataOf(DDO* control);
uint32_t CopyDataOf(DDO* control);
uint32_t PasteDataInto(DDO* control);
bool CanCopyDataOf(DDO* control);
bool CanCutDataOf(const DDO* control);
bool CanPasteDataInto(DDO* control);
uint32_t EditDataOf(DDO* control, int32_t command);  // command: kCutCommand and so on
void ForgetCopiedData();                             // called when the engine ends, and the value's memory

bool CanCopyAsText(const IndexArray* array);  // not clusters, for example
