// One digest over the signatures of a VI and of all that it calls, by which builds of its code are told apart. UI
// thread only.
#pragma once
#include "mgcore/Path.h"

class VirtualInstrument;

// Which of its stored signatures each VI gives.
enum class VISignatureKind : int32_t { kFirst = 0, kSecond = 1 };

// *digest is a string of 16 bytes: null, or an own one, which is resized. What only emulates an FPGA doesn't count: the
// settings FPGAEmulationVIs and FPGAMemoryEmulationVIs name the VIs that are left out with all below them, and those
// that count in spite of being alike.
MgErr CalcVIHierarchySignatureOfVI(VirtualInstrument* vi, LStrHandle* digest, VISignatureKind kind);
// 53: no VI of that path is in memory.
MgErr CalcVIHierarchySignatureOfPath(Path path, uint64_t context, LStrHandle* digest, VISignatureKind kind);
