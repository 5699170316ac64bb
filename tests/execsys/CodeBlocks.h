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

// What fills the holes in it.
struct Fixup {
    uint16_t kind;
    uint32_t offset;
    int32_t addend;
};
inline std::string Entry(uint32_t target, const std::vector<Fixup>& fixups, uint32_t word = 0) {
    std::string entry = Raw(target) + Raw(word ? word : static_cast<uint32_t>(fixups.size()));
    for (const Fixup& fixup : fixups)
        entry += Raw(fixup.kind) + Raw(uint16_t{0}) + Raw(fixup.offset) + Raw(fixup.addend);
    return entry;
}
// Symbols, and a section that begins with the code.
inline std::string Patches(const std::vector<std::string>& symbols, const std::string& local) {
    std::string block =
        Raw(0xBADEEBADu) + Raw(static_cast<uint32_t>(symbols.size())) + Raw(1u) + Raw(uint64_t{0}) + Raw(64u);
    for (const std::string& symbol : symbols) block += symbol;
    return block + local;
}
inline std::string WithPatches(std::string block, const std::string& patches) {
    return block.replace(8, 4, Raw(static_cast<uint32_t>(block.size()))) + patches;
}
