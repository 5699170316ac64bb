// The image of a VI for viewers on other machines: the file that the VI was loaded from, the present values of its
// controls, and its menu. On the UI thread.
#pragma once
#include "mgcore/MemoryManager.h"

#include "linker/LinkIdentity.h"
#include "protocols/PanelMessages.h"

class VirtualInstrument;

// The values of all controls; null when all are those that the VI was saved with, unless these are wanted, too.
//
//     u32 count | for each: u32 its index | u32 size | the value        all numbers are big-endian
MgErr FPMakeOperateData(const VirtualInstrument& vi, AutoDSHandle<>* packet, bool alsoSaved = false);
// Tells which calls have which clones; empty when the VI has none.
FPBytes FlatCloneNumbers(VirtualInstrument& vi);

// Loads the VI in the first block of an image. flags: those of LoadState. Null, and an error, when that fails.
VirtualInstrument* LoadVIFromMemImage(const FPBlock& file, const LinkIdentity& identity, uint64_t flags, MgErr* err);
