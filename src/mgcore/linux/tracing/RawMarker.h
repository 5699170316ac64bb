// Writes the engine's own events into the kernel's trace, on any thread.
#pragma once
#include "mgcore/MgTypes.h"

namespace LinuxTracing {

constexpr uint32_t kMostMarkerBytes = 4076;

MgErr RawMarkerOpen();  // answers 0 or kErrBadArg
void RawMarkerClose();
// Answers the number of written bytes, or UINT32_MAX.
uint32_t RawMarkerWrite(uint32_t code, uint32_t byteCount, const void* data);

}  // namespace LinuxTracing
