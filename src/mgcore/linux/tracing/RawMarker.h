// Puts the engine's own events into the kernel's trace. Writing is possible from any thread.
#pragma once
#include "mgcore/MgTypes.h"

namespace LinuxTracing {

constexpr uint32_t kMostMarkerBytes = 4076;

MgErr RawMarkerOpen();  // 0 or 1
void RawMarkerClose();
uint32_t RawMarkerWrite(uint32_t code, uint32_t byteCount, const void* data);  // bytes written, or UINT32_MAX

}  // namespace LinuxTracing
