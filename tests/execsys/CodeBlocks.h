// Blocks of compiled code for tests.
#pragma once
#include <string>
#include <vector>

template <class T>
std::string Raw(T value) {
    return {reinterpret_cast<const char*>(&value), sizeof value};
}

// A block with its code at byte 64 and its names behind it.
inline std::string Block(const std::string& code, const std::vector<std::string>& names) {
    std::string block = Raw(64u) + "ux64" + Raw(0u) + Raw(3u) + std::string("\x22\x30\x80\0", 4) + "code" +
                        Raw(uint64_t{0}) + Raw(uint64_t{0}) + Raw(static_cast<uint32_t>(32 + code.size())) +
                        std::string(20, '\0') + code;
    block += Raw(static_cast<uint32_t>(names.size()));
    for (const std::string& name : names) {
        block += Raw(static_cast<uint32_t>(name.size())) + name;
        block.resize((block.size() + 3) / 4 * 4);
    }
    return block;
}
