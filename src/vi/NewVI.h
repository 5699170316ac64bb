// Makes VIs that don't come from a file, with an empty panel. UI thread only.
#pragma once
#include <vector>

#include "linker/LinkIdentity.h"

class VirtualInstrument;

// Makes an idle VI with all that its kind has: a panel, memory to run in, a place in the linker and among the VIs of
// its context. Null when that fails; then nothing is left of it.
VirtualInstrument* NewVICore(uint16_t kind, const LinkIdentity& identity);
MgErr MakeNewDataSpace(VirtualInstrument& vi);  // gives the VI memory to run in, without values

// The hidden VI whose panel has the copied objects: see panel/ObjectClipboard.h. The process has one, in the context
// where the objects were copied. The next two functions answer null when they fail.
VirtualInstrument* CreateClipboardVI();                // makes the VI, or finds the present one
VirtualInstrument* MakeClipboardVI(uint64_t context);  // replaces the VI by an empty one
void DisposeClipboardVI();                             // does nothing when there is none
// Lists VIs that are in no set, but still hold values of classes. Context 0: in all contexts.
MgErr ListSpecialVIs(uint64_t context, std::vector<VirtualInstrument*>* list);

bool IsTemplateCopy(const VirtualInstrument& vi);
bool IsNewFromTemplate(const VirtualInstrument& vi);  // the copy has no name of its own yet
