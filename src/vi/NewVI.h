// Makes VIs that come out of no file, with an empty panel. UI thread only.
#pragma once
#include <vector>

#include "linker/LinkIdentity.h"

class VirtualInstrument;

// A new VI of a kind, idle, with all that its kind has: a panel, memory to run in, its place in the linker and among
// the VIs of its context. Null when it fails; then nothing stays of it.
VirtualInstrument* NewVICore(uint16_t kind, const LinkIdentity& identity);
MgErr MakeNewDataSpace(VirtualInstrument& vi);  // without values

// The hidden VI whose panel has the objects that were copied: see panel/ObjectClipboard.h. One for the process, in the
// context where they were copied.
VirtualInstrument* CreateClipboardVI();                // or the one that there is; null when it fails, as the next one
VirtualInstrument* MakeClipboardVI(uint64_t context);  // an empty one in the place of the one before
void DisposeClipboardVI();                             // harmless without one
// VIs in no set, which hold values of classes all the same; in all contexts without one.
MgErr ListSpecialVIs(uint64_t context, std::vector<VirtualInstrument*>* list);

bool IsTemplateCopy(const VirtualInstrument& vi);
bool IsNewFromTemplate(const VirtualInstrument& vi);  // which has not got a name of its own yet
