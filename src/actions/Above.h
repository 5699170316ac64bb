// What operating a panel asks of dialogs, and of those who know texts in other languages. For the UI thread.
#pragma once
#include "heapobjs/Actions.h"

// Before the action that a click calls for. True: the dialog that the panel runs as took the click.
bool DlgDispatchMouseEvent(ObjectHeap* heap, DoitStep path, const WEvent& event, uint32_t action);
MgErr ShowVIPropertiesDialog(VirtualInstrument* vi);
// Texts of the VI, out of a file that translators write. The log, which may be null, gets an entry. 42: some could not
// be imported.
MgErr ImportStringsIntoVI(VirtualInstrument* vi, Path strings, uint32_t tells, Path log);
