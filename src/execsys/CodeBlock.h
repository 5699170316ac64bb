// The compiled code of a program, or a routine that programs share: a header, machine code, and the names of the shared
// routines that it calls. The code has holes where it refers to the engine or to itself; its patch block describes
// them.
#pragma once
#include <memory>
#include <span>
#include <string_view>

#include "mgcore/MgTypes.h"

class DSTM;
class VirtualInstrument;

class CodeBlock {
public:
    // Makes an executable copy of the bytes. Null with 22 for damaged code and for code of other processors, or with 2.
    static std::unique_ptr<CodeBlock> Create(std::span<const uint8_t> bytes, MgErr* err);
    ~CodeBlock();
    CodeBlock(const CodeBlock&) = delete;
    CodeBlock& operator=(const CodeBlock&) = delete;

    uint8_t* Start() const { return m_start; }
    size_t Size() const { return m_size; }
    uint32_t Flags() const { return Word(12); }
    uint32_t Version() const;  // the version of the compiler
    const void* Entry() const { return m_start + Word(0); }
    void SetOwner(VirtualInstrument* vi);
    void SetTypes(const DSTM* types);  // for a shared routine, which has types in place of an owner
    std::span<uint8_t> PatchBlock();   // empty when the code has no holes
    uint64_t HeaderPointer() const;    // a pointer that the code asks for; 0 for none

    uint32_t CountNames() const { return m_names ? Word(m_names) : 0; }
    std::string_view Name(uint32_t index) const;  // index 0 is the block's own name

private:
    CodeBlock(uint8_t* start, size_t size) : m_start(start), m_size(size) {}
    uint32_t Word(size_t offset) const;
    bool Check();

    uint8_t* const m_start;
    const size_t m_size;
    uint32_t m_names = 0;  // the offset of the names
};

// Fills the holes for code that runs where the block lies, or empties them. Does nothing when that is done already.
// kErrBadArg for a damaged patch block and for an unknown routine; then nothing has changed.
MgErr PatchCode(std::span<uint8_t> patchBlock, CodeBlock& code, bool patched);
