// A digest over the signatures of a VI and of all VIs that it calls. It tells builds of the code apart. UI thread only.
#pragma once
#include "mgcore/Path.h"

class VirtualInstrument;

// Which of a VI's stored signatures counts.
enum class VISignatureKind : int32_t { kFirst = 0, kSecond = 1 };

// *digest is a string of 16 bytes: null, or one that the caller owns, which is resized. VIs that only emulate an FPGA
// don't count. The settings FPGAEmulationVIs and FPGAMemoryEmulationVIs name those that are left out with all below
// them, and similar ones that count all the same.
MgErr CalcVIHierarchySignatureOfVI(VirtualInstrument* vi, LStrHandle* digest, VISignatureKind kind);
// Error kErrNotSupported: no VI with that path is in memory.
MgErr CalcVIHierarchySignatureOfPath(Path path, uint64_t context, LStrHandle* digest, VISignatureKind kind);
