#include "appcore/AppTrailer.h"

#include <elf.h>

#include <cstring>
#include <fstream>

#include "mgcore/Endianizer.h"

MgErr ReadAppTrailer(const char* file, uint32_t* flags) {
    constexpr MgErr kErrNoTrailer = 101;
    constexpr uint32_t kVersion = 4;
    char bytes[16];
    *flags = 0;
    std::ifstream stream(file, std::ios::binary);
    if (!stream) return kErrNotFound;
    if (!stream.seekg(-static_cast<int>(sizeof bytes), std::ios::end) || !stream.read(bytes, sizeof bytes))
        return kErrNoTrailer;
    if (memcmp(bytes, "APPB", 4) || GetSwappingEndianizer()->Get32(bytes + 4) != kVersion) return kErrNoTrailer;
    *flags = GetSwappingEndianizer()->Get32(bytes + 8);
    return kErrNone;
}

// The table of its sections ends the machine code; what the builder has added follows, maybe after zeros.
bool IsAppCutShort(const char* file) {
    constexpr char kProgramsBegin[] = {'R', 'S', 'R', 'C', '\r', '\n'};
    constexpr int kMostZeros = 65536;
    std::ifstream stream(file, std::ios::binary);
    Elf64_Ehdr code;
    if (!stream.read(reinterpret_cast<char*>(&code), sizeof code)) return false;
    if (memcmp(code.e_ident, ELFMAG, SELFMAG)) return false;
    stream.seekg(static_cast<std::streamoff>(code.e_shoff + uint64_t{code.e_shentsize} * code.e_shnum));
    for (int i = 0; i < kMostZeros && stream.peek() == 0; i++) stream.get();
    char begin[sizeof kProgramsBegin];
    return stream.read(begin, sizeof begin) && !memcmp(begin, kProgramsBegin, sizeof begin);
}
