// A VI as those get it who show its panel on another machine: the file that it was loaded from, the values that its
// controls have now, and its menu. On the UI thread.
#pragma once
#include "mgcore/MemoryManager.h"

#include "linker/LinkIdentity.h"
#include "protocols/PanelMessages.h"

class VirtualInstrument;

// The values of all controls; null when all are those that the VI was saved with.
//
//     u32 count | for each: u32 its index | u32 size | the value        all numbers are big-endian
MgErr FPMakeOperateData(const VirtualInstrument& vi, AutoDSHandle<>* packet);
// Which calls have which clones; empty for a VI without.
FPBytes FlatCloneNumbers(VirtualInstrument& vi);

// The VI in the first block of an image. flags: those of LoadState. Null, and an error.
VirtualInstrument* LoadVIFromMemImage(const FPBlock& file, const LinkIdentity& identity, uint64_t flags, MgErr* err);
