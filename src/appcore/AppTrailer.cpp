/*
 * Reads flags from the last 16 bytes of a file, and leaves them 0 on any failure.
 */
#include "appcore/AppTrailer.h"

#include <cstring>
#include <fstream>

#include "mgcore/Endianizer.h"
#include "qxrt/Errors.h"

MgErr ReadAppTrailer(const char* file, uint32_t* flags) {
    constexpr uint32_t kVersion = 4;
    char bytes[16];
    *flags = 0;
    std::ifstream stream(file, std::ios::binary);
    if (!stream) return kErrNotFound;
    // Seeking fails in a file shorter than 16 bytes, so that also gives kErrNoTrailer.
    if (!stream.seekg(-static_cast<int>(sizeof bytes), std::ios::end) || !stream.read(bytes, sizeof bytes))
        return kErrNoTrailer;
    if (memcmp(bytes, "APPB", 4) || GetSwappingEndianizer()->Get32(bytes + 4) != kVersion) return kErrNoTrailer;
    *flags = GetSwappingEndianizer()->Get32(bytes + 8);
    return kErrNone;
}
