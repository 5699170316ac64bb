// Patch block: 0 u32 magic | 4 u32 symbols | 8 u32 sections | 12 u64 address that it is patched for | 20 offsets of the
// sections | the symbols, then one entry for each section.
// An entry: 0 u32 target | 4 u32 fix-ups | 8 the fix-ups. A fix-up: 0 u16 kind | 2 u16 section | 4 u32 offset | 8 i32
// addend.
#include <cstring>

#include "execsys/CodeBlock.h"
#include "execsys/CodeRegistry.h"
#include "execsys/GencodeCallbacksRegistry.h"

namespace {

constexpr uint32_t kPatchMagic = 0xBADEEBAD, kCodeItself = 0x30008D, kHeaderPointer = 0x30008C, kSharedRoutine = 0x3F;
constexpr size_t kBase = 12, kSections = 20, kFixupSize = 12;

enum Relocation : uint16_t {
    kAbsolute64 = 1,
    kRelative32 = 2,
    kAbsolute32 = 10,
    kAbsolute32Signed = 11,
    kRelative64 = 24
};

class Patcher {
public:
    Patcher(std::span<uint8_t> block, CodeBlock& code, bool patched)
        : m_block(block), m_code(code), m_base(reinterpret_cast<uintptr_t>(code.Start())), m_patched(patched) {}

    MgErr Run() {
        if (m_block.size() < kSections || Read<uint32_t>(0) != kPatchMagic) return kErrBadArg;
        const uint64_t base = Read<uint64_t>(kBase), wanted = m_patched ? m_base : 0;
        if (base == wanted) return kErrNone;
        if (base && base != m_base) return kErrBadArg;  // the block is patched for another address
        m_symbols = Read<uint32_t>(4);
        m_sections = Read<uint32_t>(8);
        if (m_sections > (m_block.size() - kSections) / 4) return kErrBadArg;
        if (!Walk(false)) return kErrBadArg;  // nothing is written unless all fix-ups can be made
        Walk(true);
        std::memcpy(m_block.data() + kBase, &wanted, sizeof wanted);
        return kErrNone;
    }

private:
    template <class T>
    T Read(size_t offset) const {
        T value;
        std::memcpy(&value, m_block.data() + offset, sizeof value);
        return value;
    }
    bool Walk(bool write) {
        size_t at = kSections + size_t{4} * m_sections;
        for (uint64_t i = 0; i < uint64_t{m_symbols} + m_sections; i++) {
            if (m_block.size() - at < 8) return false;
            const uint32_t target = Read<uint32_t>(at), word = Read<uint32_t>(at + 4);
            at += 8;
            uint64_t count = word, address = m_base;
            if (i >= m_symbols) {
                address += target;
            } else if (target == kCodeItself) {
                // Without an addend the word of the count also holds an offset, so 0 may stand for one fix-up. When the
                // section has no fix-up, the next entry lies there.
                const bool hasFixup = m_block.size() - at >= kFixupSize && (word || Read<uint16_t>(at));
                if (hasFixup && !Read<int32_t>(at + 8)) {
                    count = (word & 15) + 1;
                    address += word & ~15u;
                }
            } else if (!FindSymbol(target, &address)) {
                return false;
            }
            if (count > (m_block.size() - at) / kFixupSize) return false;
            for (; count; count--, at += kFixupSize)
                if (!Fix(at, address, write)) return false;
        }
        return true;
    }
    bool FindSymbol(uint32_t symbol, uint64_t* address) const {
        if (symbol == kHeaderPointer) {
            *address = m_code.HeaderPointer();
        } else if (symbol >> 16 == kSharedRoutine) {
            const CodeBlock* const shared = GetCodeRegistry().GetCode(m_code.Name(symbol & 0xFFFF));
            *address = shared ? reinterpret_cast<uintptr_t>(shared->Entry()) : 0;
        } else {
            gencode::Routine routine;
            if (ResolveGencodeCallback(&symbol, &routine)) return false;
            *address = reinterpret_cast<uintptr_t>(routine);
        }
        return *address;
    }
    bool Fix(size_t fixup, uint64_t target, bool write) {
        const uint16_t kind = Read<uint16_t>(fixup), section = Read<uint16_t>(fixup + 2);
        if (section >= m_sections) return false;
        const uint64_t offset = uint64_t{Read<uint32_t>(kSections + size_t{4} * section)} + Read<uint32_t>(fixup + 4);
        const bool isWide = kind == kAbsolute64 || kind == kRelative64;
        if (!isWide && kind != kRelative32 && kind != kAbsolute32 && kind != kAbsolute32Signed) return false;
        if (offset + (isWide ? 8 : 4) > m_code.Size()) return false;
        const uint64_t value = target + static_cast<uint64_t>(int64_t{Read<int32_t>(fixup + 8)}),
                       distance = value - (m_base + offset);
        // Relative addresses of 32 bits reach 2 GB.
        if (kind == kRelative32 && static_cast<int64_t>(distance) != static_cast<int32_t>(distance)) return false;
        if (!write) return true;

        uint8_t* const hole = m_code.Start() + offset;
        uint64_t filled = kind == kRelative64 ? distance : value;
        if (kind == kRelative32) {  // the address is added to the compiler's value
            uint32_t before;
            std::memcpy(&before, hole, sizeof before);
            filled = m_patched ? before + distance : before - distance;
        } else if (!m_patched) {
            filled = 0;
        }
        std::memcpy(hole, &filled, isWide ? 8 : 4);
        return true;
    }

    const std::span<uint8_t> m_block;
    CodeBlock& m_code;
    const uint64_t m_base;
    const bool m_patched;
    uint32_t m_symbols = 0, m_sections = 0;
};

}  // namespace

MgErr PatchCode(std::span<uint8_t> patchBlock, CodeBlock& code, bool patched) {
    return Patcher(patchBlock, code, patched).Run();
}
