// The memory of a running program: a block with the DSHeader and the instance's own values, and a block with values
// that all instances of the program share. The type map knows the place of each value: its first table describes the
// first block, its second table the other one.
#pragma once
#include <memory>

#include "execsys/DSHeader.h"

class DSTM;
class QXDataReader;
class TDImpPtr;

// Flags of the type map's entries.
enum DSTMEntryFlags : uint32_t {
    kDSNoInflate = 0x4000,
    kDSNoDeflate = 0x8000,
    kDSCopiedWhole = 0x2001,  // copied from the master to a clone; either bit
    kDSAlternatives = 0x74,   // the entry has several default values, of which the target takes some
    kDSKeepsRoom = 0xB07F,    // never shrunk
    kDSPanelValue = 0x80,     // can be shrunk without the others
    kDSInvariant = 0x22001,   // goes to the shared block when it is added at run time; any bit
};

class PanelOfProgram {  // the panel's data for the program that it shows
public:
    virtual ~PanelOfProgram() = default;
};

class DataSpace {
public:
    // Makes the memory, with the default values; all else is 0. code and vi may be null. Null and an error when it
    // fails.
    static std::unique_ptr<DataSpace> Create(MgErr* err, VirtualInstrument* vi, DSTM* types, CProcs* code);
    // Makes another instance, in the master's list; its shared block is the master's or a copy. The master outlives it.
    static std::unique_ptr<DataSpace> Clone(MgErr* err, DataSpace* master, bool shareInvariant,
                                            VirtualInstrument* vi = nullptr);  // null: the master's VI
    // Releases everything that the values own.
    ~DataSpace();
    DataSpace(const DataSpace&) = delete;
    DataSpace& operator=(const DataSpace&) = delete;

    DSHeader* Header() const { return reinterpret_cast<DSHeader*>(m_main.bytes.get()); }
    bool IsClone() const { return Header()->parallelOwner != nullptr; }
    DataSpace* Master() { return IsClone() ? Header()->parallelOwner : this; }
    DataSpace* NextParallel() const { return Header()->nextParallel ? Header()->nextParallel->dataSpace : nullptr; }
    size_t Size() const { return m_main.size; }
    // By the index in the type map; null when the value has no room here.
    uint8_t* Value(uint32_t index) const;
    // Whether the bytes lie behind the header, in this instance's own block.
    bool Holds(uint32_t offset, uint32_t size) const {
        return offset >= sizeof(DSHeader) && offset <= m_main.size && size <= m_main.size - offset;
    }
    // True when the bytes lie in one value that owns nothing and doesn't describe the program: the engine may store
    // addresses there.
    bool HasPlainPlace(uint32_t offset, uint32_t size) const;

    MgErr InflateDefaults(uint32_t first);
    // Reads the default values that the compiler has saved; version is the compiler's.
    MgErr UnflattenDefaults(QXDataReader& reader, uint32_t version);
    int64_t Deflate();                     // answers the number of released bytes
    int64_t Shrink(bool panelValuesOnly);  // frees values that each run makes anew
    // Adds a value at run time. The header may move.
    MgErr AddValue(const TDImpPtr& type, uint32_t flags, uint32_t* index);

    std::atomic<PanelOfProgram*> panel{nullptr};  // owned; null until the panel has been open once

private:
    DataSpace() = default;
    struct Free {
        void operator()(uint8_t* bytes) const;
    };
    struct Block {
        std::unique_ptr<uint8_t, Free> bytes;
        uint32_t size = 0;
        MgErr Grow(uint32_t needed);  // new bytes are 0
    };
    static std::unique_ptr<DataSpace> Make(MgErr* err, VirtualInstrument* vi, DSTM* types, CProcs* code,
                                           DataSpace* shared);
    MgErr CopyInvariants(const DataSpace& master);
    void LeaveParallels();
    template <class Visit>
    void ForEach(uint32_t first, uint32_t without, Visit visit) const;  // visits the values that this instance owns

    // m_invariant is empty when the instance uses the master's, or when the program has no shared values.
    Block m_main, m_invariant;
};

DSHeader* ProgramOf(const VirtualInstrument* vi);  // the program in the VI's own data space; null without one
