// Panels that run as dialogs. The public header has the functions for users of dialogs; here are those that panels
// call, and those that the sources of dialogs share. For the UI thread.
#pragma once
#include "heapobjs/Actions.h"
#include "qxrt/Dialogs.h"

class DDO;
class SuperCluster;

// Loads a modal dialog from the engine's own resource file. Null also when there is no display.
ObjectHeap* LoadEngineDialog(uint32_t id, DialogProc procedure, void* data);
DialogItemEvent ItemEventOf(const WEvent& event);
bool ItemHasChanged(const WEvent& event);  // the item's value has changed
constexpr int32_t kAnyDialogPlace = 32767;
constexpr int32_t kItemRefuses = 16;  // answered when an item refuses a value, or the key focus

SuperCluster* DialogRoot(ObjectHeap* dialog);                 // null when the heap isn't a panel
DDO* DialogItem(ObjectHeap* dialog, int32_t item);            // null, and a message, when there is no such item
int32_t ItemOfPath(const ObjectHeap* dialog, DoitStep path);  // 0 when the path leads to no item
std::string DlgGetCtrlValText(ObjectHeap* dialog, int32_t item);
void SetReturnButton(ObjectHeap* dialog, int32_t item);  // the Return key presses this button
