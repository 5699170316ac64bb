// Makes VIs that come out of no file, with an empty panel. UI thread only.
#pragma once
#include "linker/LinkIdentity.h"

class VirtualInstrument;

// A new VI of a kind, idle, with all that its kind has: a panel, memory to run in, its place in the linker and among
// the VIs of its context. Null when it fails; then nothing stays of it.
VirtualInstrument* NewVICore(uint16_t kind, const LinkIdentity& identity);
MgErr MakeNewDataSpace(VirtualInstrument& vi);  // without values

bool IsTemplateCopy(const VirtualInstrument& vi);
bool IsNewFromTemplate(const VirtualInstrument& vi);  // which has not got a name of its own yet
