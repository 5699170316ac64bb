#include "mgcore/linux/tracing/RawMarker.h"

#include <fcntl.h>
#include <unistd.h>

#include <cstring>

#include "mgcore/DebugStream.h"
#include "mgcore/linux/tracing/TraceFiles.h"

namespace LinuxTracing {

static int gMarker = -1;  // atomic

MgErr RawMarkerOpen() {
    RawMarkerClose();
    const int file = open(TracePath("/tracing/trace_zd_vrq_marker").c_str(), O_WRONLY | O_CLOEXEC);
    __atomic_store_n(&gMarker, file, __ATOMIC_RELEASE);
    if (file >= 0) return kErrNone;
    DbgMsg(kDWarn) << "Unable to open raw marker";
    return kErrBadArg;
}

void RawMarkerClose() {
    const int file = __atomic_exchange_n(&gMarker, -1, __ATOMIC_ACQ_REL);
    if (file >= 0) close(file);
}

uint32_t RawMarkerWrite(uint32_t code, uint32_t byteCount, const void* data) {
    const int file = __atomic_load_n(&gMarker, __ATOMIC_ACQUIRE);
    if (file < 0) {
        DbgMsg(kDWarnInternal) << "Tried to write event before tracing started:"
                               << " id=" << code << " bytes=" << byteCount;
        return UINT32_MAX;
    }
    if (byteCount > kMostMarkerBytes) {
        DbgMsg(kDWarn) << "Too much data in a single event (id=" << code << "): we need " << byteCount
                       << " bytes, but the max is " << kMostMarkerBytes;
        return UINT32_MAX;
    }
    uint8_t event[sizeof code + kMostMarkerBytes];  // one write makes one entry in the trace
    std::memcpy(event, &code, sizeof code);
    if (byteCount) std::memcpy(event + sizeof code, data, byteCount);
    const ssize_t size = static_cast<ssize_t>(sizeof code + byteCount), written = write(file, event, size);
    if (written != size)
        DbgMsg(kDWarn) << "expected to write " << size << " bytes but actually wrote " << written << " bytes";
    return static_cast<uint32_t>(written);
}

}  // namespace LinuxTracing
