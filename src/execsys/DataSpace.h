// The memory of a running program: a block with the DSHeader and the values that each instance has of its own, and one
// with values that the instances of a program share. The type map says where each value lies: in its first table those
// of the first block, in its second one those of the other.
#pragma once
#include <memory>

#include "execsys/DSHeader.h"

class DSTM;
class QXDataReader;
class TDImpPtr;

// Of entries of the type map.
enum DSTMEntryFlags : uint32_t {
    kDSNoInflate = 0x4000,
    kDSNoDeflate = 0x8000,
    kDSCopiedWhole = 0x2001,  // from the master to a clone; either bit
    kDSAlternatives = 0x74,   // several default values, of which the target takes some
    kDSKeepsRoom = 0xB07F,    // not shrunk
    kDSPanelValue = 0x80,     // may be shrunk on its own
    kDSInvariant = 0x22001,   // what is added at run time goes to the shared block; any bit
};

class PanelOfProgram {  // what a panel keeps with the program that it follows
public:
    virtual ~PanelOfProgram() = default;
};

class DataSpace {
public:
    // Zeros but for the defaults of all values. code may be null, as may vi. Null and an error when it fails.
    static std::unique_ptr<DataSpace> Create(MgErr* err, VirtualInstrument* vi, DSTM* types, CProcs* code);
    // Another instance, in the master's list; its shared block is the master's or a copy. The master outlives it.
    static std::unique_ptr<DataSpace> Clone(MgErr* err, DataSpace* master, bool shareInvariant,
                                            VirtualInstrument* vi = nullptr);  // null: of the same VI
    ~DataSpace();                                                              // releases what the values own
    DataSpace(const DataSpace&) = delete;
    DataSpace& operator=(const DataSpace&) = delete;

    DSHeader* Header() const { return reinterpret_cast<DSHeader*>(m_main.bytes.get()); }
    bool IsClone() const { return Header()->parallelOwner != nullptr; }
    DataSpace* Master() { return IsClone() ? Header()->parallelOwner : this; }
    DataSpace* NextParallel() const { return Header()->nextParallel ? Header()->nextParallel->dataSpace : nullptr; }
    size_t Size() const { return m_main.size; }
    uint8_t* Value(uint32_t index) const;               // by its index in the type map; null when it has no room here
    bool Holds(uint32_t offset, uint32_t size) const {  // behind the header, in the memory of this instance
        return offset >= sizeof(DSHeader) && offset <= m_main.size && size <= m_main.size - offset;
    }
    // Within one value there that owns nothing and says nothing about the program: addresses can be written to it.
    bool HasPlainPlace(uint32_t offset, uint32_t size) const;

    MgErr InflateDefaults(uint32_t first);
    // The default values that the compiler has saved, for the version that it had.
    MgErr UnflattenDefaults(QXDataReader& reader, uint32_t version);
    int64_t Deflate();                     // the bytes released
    int64_t Shrink(bool panelValuesOnly);  // frees what runs make anew
    // A value more while the program runs. The header may move.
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
        MgErr Grow(uint32_t needed);  // what is new is 0
    };
    static std::unique_ptr<DataSpace> Make(MgErr* err, VirtualInstrument* vi, DSTM* types, CProcs* code,
                                           DataSpace* shared);
    MgErr CopyInvariants(const DataSpace& master);
    void LeaveParallels();
    template <class Visit>
    void ForEach(uint32_t first, uint32_t without, Visit visit) const;  // of what this instance owns

    Block m_main, m_invariant;  // the latter is empty when it is the master's, or when there is none
};

DSHeader* ProgramOf(const VirtualInstrument* vi);  // of its own data space; null when it has none
