// Panels that run as dialogs: whoever shows one is told what the user does in it. For the UI thread.
#pragma once
#include "heapobjs/Actions.h"

// What an object that was operated has answered, and to which action. The path may be of no path.
void DlgDispatchEvent(ObjectHeap* heap, DoitStep path, uint32_t reply, ActionRecord* record, uint32_t action);
// Before the action that a click calls for. True: the dialog took the click.
bool DlgDispatchMouseEvent(ObjectHeap* heap, DoitStep path, const WEvent& event, uint32_t action);
bool DlgDispatchKeyEvent(ObjectHeap* heap, const WEvent& key);  // the same of a key
MgErr ShowVIPropertiesDialog(VirtualInstrument* vi);
bool PanelFocusOnClick(const ObjectHeap* heap);  // runs as a dialog, where a click gives the focus to any control
// Before the panel does anything with an event of its window. What isn't 0 is the answer to it.
int32_t DlgFilterVIEvents(WEvent* event, ObjectHeap* heap);
