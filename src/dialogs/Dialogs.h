// Panels that run as dialogs. What a program of the engine needs of them stands in the public header; here is what the
// panel tells them, and what their sources share. For the UI thread.
#pragma once
#include "heapobjs/Actions.h"
#include "qxrt/Dialogs.h"

class DDO;
class SuperCluster;

// Of the engine's own resource file, modal. Null without a display, too.
ObjectHeap* LoadEngineDialog(uint32_t id, DialogProc procedure, void* data);
DialogItemEvent ItemEventOf(const WEvent& event);
bool ItemHasChanged(const WEvent& event);  // its value
constexpr int32_t kAnyDialogPlace = 32767;
constexpr int32_t kItemRefuses = 16;  // the value, or the keys

SuperCluster* DialogRoot(ObjectHeap* dialog);                 // null for what is no panel
DDO* DialogItem(ObjectHeap* dialog, int32_t item);            // null, and a message, for one that there isn't
int32_t ItemOfPath(const ObjectHeap* dialog, DoitStep path);  // 0 for none
std::string DlgGetCtrlValText(ObjectHeap* dialog, int32_t item);
void SetReturnButton(ObjectHeap* dialog, int32_t item);  // the key presses it
