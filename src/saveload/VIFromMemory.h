// VIs that come as the bytes of their file: the private data of classes, and what other programs send.
//
//     image: u32 count (of this machine), and so many bytes of a VI file
#pragma once
#include "mgcore/MgTypes.h"

class LinkIdentity;
class VirtualInstrument;

// A file over a copy of the bytes, to be read. kErrBadArg: there are none, or fewer than the count says.
MgErr OpenResFileFromHandleCopy(UHandle image, uint32_t* file);
// The VI of that name that is in memory already, or the one in the image, with its panel. flags: those of LoadState.
VirtualInstrument* ExtractAndLoadVIFromHandle(MgErr* err, const LinkIdentity& identity, UHandle image, uint64_t flags);
