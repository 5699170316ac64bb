// The questions of panel operation to dialogs, and to the translation of texts. For the UI thread.
#pragma once
#include "heapobjs/Actions.h"

// Offers a click to the dialog that the panel runs as, before the click's own action. True: the dialog has handled it.
bool DlgDispatchMouseEvent(ObjectHeap* heap, DoitStep path, const WEvent& event, uint32_t action);
MgErr ShowVIPropertiesDialog(VirtualInstrument* vi);
// Imports the texts of a VI from a file of translators. log: gets an entry, and may be null. kErrGeneric: some texts
// could not be imported.
MgErr ImportStringsIntoVI(VirtualInstrument* vi, Path strings, uint32_t tells, Path log);
