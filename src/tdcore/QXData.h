// Streams of typed values: what saved data, protocols and variants are written and read with. They add to the binary
// reader and writer the version of the data, the types inside them, and values by their type.
#pragma once
#include <vector>

#include "mgcore/BinData.h"
#include "tdcore/TDImpPtr.h"

class TMTypeList;

// Version words: two decimal digits major | minor | fix | stage (8 is a release) | 12 bits build.
constexpr uint32_t kRunningVersion = 0x22308000;

// Told when a fixed-point type is saved as a plain number, because the target version does not know it.
class IPersistTDCallback {
public:
    virtual void TypeConverted(int32_t what) = 0;  // 1: fixed point became a double

protected:
    ~IPersistTDCallback() = default;
};

// How the types of a stream are saved: their version and context, and perhaps a table of types shared with others, to
// which the stream then refers by number.
class PersistTDData {
public:
    explicit PersistTDData(uint32_t version, uint64_t context = 0);  // for writing
    // For reading. Without the shared table types stand in the data. FirstOption: references are not resolved.
    PersistTDData(TMTypeList* sharedTable, uint64_t context, uint32_t version, uint32_t firstOption = 0,
                  uint32_t secondOption = 0);
    virtual uint32_t Kind() const;  // 'PTDD'
    virtual ~PersistTDData();
    PersistTDData(const PersistTDData&) = default;
    PersistTDData& operator=(const PersistTDData&) = default;

    TMTypeList* SharedTable() const { return m_sharedTable; }  // borrowed, or null
    void SetSharedTable(TMTypeList* table);                    // ignored where types cannot be shared
    uint64_t Context() const { return m_context; }
    uint32_t Version() const { return m_version; }
    void SetVersion(uint32_t version) { m_version = version; }
    bool LeavesUnresolved() const { return m_firstOption != 0; }
    bool DefersReferences() const { return m_secondOption != 0; }
    void SetThirdOption(uint32_t option) { m_thirdOption = option; }  // non-zero: types stand in the data all the same
    bool UsesSharedTable() const;
    IPersistTDCallback* Callback() const { return m_callback; }
    void SetCallback(IPersistTDCallback* callback) { m_callback = callback; }
    std::vector<int32_t>& DeferredReferences() {
        return m_deferred;
    }  // numbers read, or to be written, first in first out

private:
    TMTypeList* m_sharedTable = nullptr;
    uint64_t m_context;
    uint32_t m_version;
    uint32_t m_firstOption = 0;
    uint32_t m_secondOption = 0;
    uint32_t m_thirdOption = 0;
    IPersistTDCallback* m_callback = nullptr;
    bool m_sharedTableAllowed;
    std::vector<int32_t> m_deferred;
};

// A number as the type records hold counts, sizes and indices: u16 up to 32767, else u32 with the top bit set.
constexpr size_t VariableSizeFieldSize(uint32_t value) { return value <= 32767 ? 2 : 4; }

// How deep values and types in data may nest; real ones stay far below.
constexpr uint32_t kMostNestedValues = 256;
// The same for types that carry variants, whose types carry variants. Each level doubles the work of saving them.
constexpr uint32_t kMostNestedTypeData = 8;
// How much memory values may take for which the data have no bytes, as addresses, or the room that a bounded text sets
// aside: a few bytes could ask for any amount.
constexpr size_t kMostMemoryForNothing = size_t{1} << 28;

class QXDataReader : public BinDataReader {
public:
    static constexpr uint32_t kFixedSizesVary = 1;       // arrays of fixed and bounded size are read as variable ones
    static constexpr uint32_t kUnflattenFromString = 2;  // serves the unflatten operation of compiled code
    static constexpr uint32_t kFromFile = 4;             // whose last value may be cut short

    QXDataReader(InputBuf* in, uint32_t version, uint64_t context, const Endianizer* order, uint32_t flags = 0);
    QXDataReader(PersistTDData* types, InputBuf* in, const Endianizer* order, uint32_t flags = 0);  // shares the types
    ~QXDataReader() override;

    uint8_t ReadBool() override;
    virtual uint32_t GetKind() const;  // 'QXDR'
    virtual uint32_t GetVersion() const { return m_types->Version(); }
    virtual uint64_t GetContext() const { return m_types->Context(); }
    virtual uint32_t GetFlags() const { return m_flags; }
    virtual TDImpPtr ReadTD();  // null on failure and for no type
    virtual size_t ReadData(const TDImpPtr& type, void* data, size_t count);

    int32_t ReadVariableSizeField();
    PersistTDData* GetTypeMap() const { return m_types; }
    size_t BytesLeft() const;
    // Of a size that is more than what follows can hold.
    MgErr CutShortError() const { return GetFlags() & kFromFile ? kErrPastEnd : kErrBadFlattened; }

    // Whoever makes room that the data need not fill says so before. Sets 116, and answers false, where all of it
    // together is too much for the data that there are.
    bool ChargeMemory(double bytes);
    // Whether so many values in a row, of so many bytes each in the data, can follow. Sets 74 when not.
    bool CheckCount(size_t count, size_t storedSize) {
        if (!storedSize || count <= BytesLeft() / storedSize) return true;
        SetStatus(kErrPastEnd);
        return false;
    }

    // How deep the values being read are nested; QXNestScope counts.
    uint32_t Depth() const { return m_depth; }

private:
    friend class QXNestScope;
    uint32_t m_flags;
    PersistTDData* m_types;  // m_ownTypes or the caller's
    PersistTDData m_ownTypes;
    uint32_t m_depth = 0;
    uint32_t m_typeDepth = 0;
    double m_charged = 0;  // bytes
};

// Around the reading of a value that may hold values of any type: sets 116 where they nest too deep.
class QXNestScope {
public:
    explicit QXNestScope(QXDataReader& reader) : m_reader(reader) {
        if (++reader.m_depth > kMostNestedValues) reader.SetStatus(kErrBadFlattened);
    }
    ~QXNestScope() { m_reader.m_depth--; }
    QXNestScope(const QXNestScope&) = delete;
    QXNestScope& operator=(const QXNestScope&) = delete;

private:
    QXDataReader& m_reader;
};

class QXDataWriter : public BinDataWriter {
public:
    QXDataWriter(OutputBuf* out, uint32_t version, const Endianizer* order, uint32_t flags = 0);
    QXDataWriter(PersistTDData* types, OutputBuf* out, const Endianizer* order, uint32_t flags = 0);
    ~QXDataWriter() override;

    size_t WriteBool(uint8_t value) override;
    virtual uint32_t GetKind() const;  // 'QXDW'
    virtual uint32_t GetVersion() const { return m_types->Version(); }
    virtual void* GetTransferContext() const { return nullptr; }
    virtual uint32_t GetTransferWord() const { return 0; }
    virtual bool IsTransferWriter() const { return false; }
    virtual size_t WriteTD(const TDImpPtr& type);
    virtual size_t WriteData(const TDImpPtr& type, const void* data, size_t count);

    size_t WriteVariableSizeField(int32_t value);  // a negative one is refused
    PersistTDData* GetTypeMap() const { return m_types; }
    bool IsCountingOnly() const;
    bool HasFlag1() const { return m_flags & 1; }
    size_t BytesWritten() const;

private:
    uint32_t m_flags;
    PersistTDData* m_types;
    PersistTDData m_ownTypes;
};

// Reads in another version until the end of the scope.
class QXDataReaderVersionScope {
public:
    QXDataReaderVersionScope(QXDataReader& reader, uint32_t version)
        : m_types(reader.GetTypeMap()), m_previous(m_types->Version()) {
        m_types->SetVersion(version);
    }
    ~QXDataReaderVersionScope() { m_types->SetVersion(m_previous); }
    QXDataReaderVersionScope(const QXDataReaderVersionScope&) = delete;
    QXDataReaderVersionScope& operator=(const QXDataReaderVersionScope&) = delete;

private:
    PersistTDData* m_types;
    uint32_t m_previous;
};

// Types in data up to version 0x08002183 have an older form, whose reader and writer are installed at start-up.
using OldTDReadProc = TDImpPtr (*)(QXDataReader& reader);
using OldTDWriteProc = size_t (*)(QXDataWriter& writer, const TDImpPtr& type);
void SetOldTDReadCallback(OldTDReadProc proc);
void SetOldTDWriteCallback(OldTDWriteProc proc);

// True when data of version data were written before the change that came with version change, judged from the branch
// of version current: releases were developed side by side, so plain comparison is not enough.
bool VersionShouldMutate(uint32_t data, uint32_t change, uint32_t current);
bool VersionShouldMutateToCurrent(uint32_t data, uint32_t change);
uint32_t GetBranchCompatibleVersion(uint32_t version);  // the equivalent on the running engine's branch
uint32_t GetRunningVersion();                           // as the application says; kRunningVersion without one
