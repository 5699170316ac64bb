// The interface between the engine and libvespril.so, the library that keeps the elements of real-time FIFOs. A FIFO
// has slots of one size, and is used through instances.
#pragma once
#include "mgcore/MgTypes.h"

using FIFOHandle = uint64_t;  // 0 for none, here and below
using FIFOInstance = uint64_t;

using CreateCVESPRILProc = FIFOHandle(uint32_t depth, uint32_t slotBytes, uint16_t option1, uint16_t option2);
using CreateCVESPRILWithNameProc = FIFOHandle(uint32_t depth, uint32_t slotBytes, uint16_t option1, uint16_t option2,
                                              const char* name);
using DestroyCVESPRILProc = void(FIFOHandle fifo, LStrHandle name);
using CreateCVESPRILInstanceProc = FIFOInstance(FIFOHandle fifo);
using CVESPRILInstanceProc = void(FIFOInstance instance);
using CVESPRILCallbackProc = void(uint64_t, uint64_t, uint64_t, uint64_t, uint64_t, uint64_t);

// waitMs below 0: no time limit. *noTransfer becomes false only if an element was transferred. *bytes: first the room
// at data, then the number of bytes that were read.
using ReadCVESPRILProc = MgErr(FIFOInstance instance, void* data, uint32_t* bytes, int32_t waitMs, uint8_t* noTransfer,
                               uint64_t a, uint64_t b, uint64_t c);
// *noTransfer: on entry, whether a full FIFO loses its oldest element when the time is over.
using WriteCVESPRILProc = MgErr(FIFOInstance instance, const void* data, uint32_t bytes, int32_t waitMs,
                                uint8_t* noTransfer, uint64_t a, uint64_t b, uint64_t c);
