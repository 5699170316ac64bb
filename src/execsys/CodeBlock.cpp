#include "execsys/CodeBlock.h"

#include <cstring>
#include <new>

#include "execsys/CodeMemory.h"
#include "mgcore/Endianizer.h"
#include "qxrt/Errors.h"

// 0 u32 entry point | 4 platform | 8 u32 offset of the patch block | 12 u32 flags | 16 u32 version, big-endian |
// 20 "code" | 32 the owning VI | 40 u32 offset of the names from 32. A name: its u32 length and its text, filled up to
// a multiple of 4.
constexpr size_t kPlatform = 4, kPatchBlock = 8, kVersion = 16, kMagic = 20, kOwner = 32, kNamesOffset = 40,
                 kHeaderSize = 48;

std::unique_ptr<CodeBlock> CodeBlock::Create(std::span<const uint8_t> bytes, MgErr* err) {
    *err = kErrNotTaken;
    if (bytes.size() < kHeaderSize || bytes.size() > INT32_MAX) return nullptr;
    *err = kErrNoMemory;
    uint8_t* const memory = NewCodeMemory(bytes.size());
    if (!memory) return nullptr;
    std::memcpy(memory, bytes.data(), bytes.size());
    std::unique_ptr<CodeBlock> code(new (std::nothrow) CodeBlock(memory, bytes.size()));
    if (!code) {
        FreeCodeMemory(memory, bytes.size());
        return nullptr;
    }
    *err = code->Check() ? kErrNone : MgErr{kErrNotTaken};
    if (*err) code.reset();
    return code;
}

CodeBlock::~CodeBlock() {
    FreeCodeMemory(m_start, m_size);
}

uint32_t CodeBlock::Word(size_t offset) const {
    uint32_t word;
    std::memcpy(&word, m_start + offset, sizeof word);
    return word;
}

bool CodeBlock::Check() {
    if (Word(kPlatform) != FourCC("ux64") || Word(kMagic) != FourCC("code") || Word(0) >= m_size ||
        Word(kPatchBlock) >= m_size)
        return false;
    if (!Word(kNamesOffset)) return true;
    const uint64_t names = kOwner + uint64_t{Word(kNamesOffset)};
    if (names + 4 > m_size) return false;
    uint64_t end = names + 4;
    for (uint32_t i = 0; i < Word(names); i++) {
        if (end + 4 > m_size) return false;
        const uint64_t length = Word(end);
        if (end + 4 + length > m_size) return false;
        end += (length + 7) & ~uint64_t{3};
    }
    m_names = static_cast<uint32_t>(names);
    return true;
}

uint32_t CodeBlock::Version() const {
    return GetSwappingEndianizer()->Get32(m_start + kVersion);
}
void CodeBlock::SetOwner(VirtualInstrument* vi) {
    std::memcpy(m_start + kOwner, &vi, sizeof vi);
}

void CodeBlock::SetTypes(const DSTM* types) {
    std::memcpy(m_start + kOwner, &types, sizeof types);
}

std::span<uint8_t> CodeBlock::PatchBlock() {
    const uint32_t offset = Word(kPatchBlock);
    return offset ? std::span(m_start + offset, m_size - offset) : std::span<uint8_t>();
}

uint64_t CodeBlock::HeaderPointer() const {
    uint64_t pointer = 0;
    const uint64_t offset = uint64_t{Word(kNamesOffset)} + 16;
    if (m_names && offset + sizeof pointer <= m_size) std::memcpy(&pointer, m_start + offset, sizeof pointer);
    return pointer;
}

std::string_view CodeBlock::Name(uint32_t index) const {
    if (index >= CountNames()) return {};
    size_t at = m_names + size_t{4};
    for (; index; index--) at += (size_t{Word(at)} + 7) & ~size_t{3};
    return {reinterpret_cast<const char*>(m_start + at + 4), Word(at)};
}
