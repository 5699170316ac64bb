// Streams of typed values, for saved data, protocols and variants. They extend the binary reader and writer by the
// version of the data, types within the data, and the reading and writing of values by type.
#pragma once
#include <vector>

#include "mgcore/BinData.h"
#include "tdcore/TDImpPtr.h"

class TMTypeList;

// Version words: two decimal digits major | minor | fix | stage (8 is a release) | 12 bits build.
constexpr uint32_t kRunningVersion = 0x22308000;

// Is told when a fixed-point type is saved as a plain number, because the target version doesn't know it.
class IPersistTDCallback {
public:
    virtual void TypeConverted(int32_t what) = 0;  // what is 1: a fixed-point type became a double

protected:
    ~IPersistTDCallback() = default;
};

// How the types in a stream are saved: their version and context, and perhaps a shared table of types, to which the
// stream then refers by number.
class PersistTDData {
public:
    explicit PersistTDData(uint32_t version, uint64_t context = 0);  // for writing
    // For reading. Without a shared table the types stand in the data. firstOption: references are not resolved.
    PersistTDData(TMTypeList* sharedTable, uint64_t context, uint32_t version, uint32_t firstOption = 0,
                  uint32_t secondOption = 0);
    virtual uint32_t Kind() const;  // 'PTDD'
    virtual ~PersistTDData();
    PersistTDData(const PersistTDData&) = default;
    PersistTDData& operator=(const PersistTDData&) = default;

    TMTypeList* SharedTable() const { return m_sharedTable; }  // stays the caller's; may be null
    void SetSharedTable(TMTypeList* table);                    // has no effect where types can't be shared
    uint64_t Context() const { return m_context; }
    uint32_t Version() const { return m_version; }
    void SetVersion(uint32_t version) { m_version = version; }
    bool LeavesUnresolved() const { return m_firstOption != 0; }
    bool DefersReferences() const { return m_secondOption != 0; }
    // Not 0: types stand in the data in spite of a shared table.
    void SetThirdOption(uint32_t option) { m_thirdOption = option; }
    bool UsesSharedTable() const;
    IPersistTDCallback* Callback() const { return m_callback; }
    void SetCallback(IPersistTDCallback* callback) { m_callback = callback; }
    std::vector<int32_t>& DeferredReferences() {
        return m_deferred;
    }  // numbers that were read, or will be written, first in, first out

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

// The size of a number as type records store counts, sizes and indices: u16 up to 32767, else u32 with the top bit set.
constexpr size_t VariableSizeFieldSize(uint32_t value) { return value <= 32767 ? 2 : 4; }

// The deepest nesting of values and types in data. Real data stay far below it.
constexpr uint32_t kMostNestedValues = 256;
// The same for types that contain variants, whose types contain variants again. Each level doubles the work of saving.
constexpr uint32_t kMostNestedTypeData = 8;
// The most memory for values that take no bytes in the data, such as addresses or the reserve of bounded texts.
// Otherwise a few bytes could ask for any amount.
constexpr size_t kMostMemoryForNothing = size_t{1} << 28;

class QXDataReader : public BinDataReader {
public:
    // Arrays of fixed and bounded size are read as arrays of variable size.
    static constexpr uint32_t kFixedSizesVary = 1;
    static constexpr uint32_t kUnflattenFromString = 2;  // set for the unflatten operation of compiled code
    static constexpr uint32_t kFromFile = 4;             // reading from a file, whose last value may be incomplete

    QXDataReader(InputBuf* in, uint32_t version, uint64_t context, const Endianizer* order, uint32_t flags = 0);
    // The reader shares types with the caller.
    QXDataReader(PersistTDData* types, InputBuf* in, const Endianizer* order, uint32_t flags = 0);
    ~QXDataReader() override;

    uint8_t ReadBool() override;
    virtual uint32_t GetKind() const;  // 'QXDR'
    virtual uint32_t GetVersion() const { return m_types->Version(); }
    virtual uint64_t GetContext() const { return m_types->Context(); }
    virtual uint32_t GetFlags() const { return m_flags; }
    virtual TDImpPtr ReadTD();  // null for "no type", and after a failure
    virtual size_t ReadData(const TDImpPtr& type, void* data, size_t count);

    int32_t ReadVariableSizeField();
    PersistTDData* GetTypeMap() const { return m_types; }
    size_t BytesLeft() const;
    // The error for a size that is larger than the rest of the data.
    MgErr CutShortError() const { return GetFlags() & kFromFile ? kErrPastEnd : kErrBadFlattened; }

    // Call it before taking memory that the data may not fill. Sets 116 and answers false when the total is too much
    // for the amount of data.
    bool ChargeMemory(double bytes);
    // Checks that so many values of storedSize bytes can follow. Otherwise it sets 74.
    bool CheckCount(size_t count, size_t storedSize) {
        if (!storedSize || count <= BytesLeft() / storedSize) return true;
        SetStatus(kErrPastEnd);
        return false;
    }

    // The present depth of nested values, which QXNestScope counts.
    uint32_t Depth() const { return m_depth; }

private:
    friend class QXNestScope;
    uint32_t m_flags;
    PersistTDData* m_types;  // &m_ownTypes, or the caller's
    PersistTDData m_ownTypes;
    uint32_t m_depth = 0;
    uint32_t m_typeDepth = 0;
    double m_charged = 0;  // the bytes charged so far
};

// Surrounds the reading of a value that may contain values of any type. Sets 116 when they are nested too deeply.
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

    size_t WriteVariableSizeField(int32_t value);  // refuses negative values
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

// Data up to version 0x08002183 contain an older form of types. Its reader and writer are installed at start-up.
using OldTDReadProc = TDImpPtr (*)(QXDataReader& reader);
using OldTDWriteProc = size_t (*)(QXDataWriter& writer, const TDImpPtr& type);
void SetOldTDReadCallback(OldTDReadProc proc);
void SetOldTDWriteCallback(OldTDWriteProc proc);

// Whether data of one version were written before a change that came with another version. The comparison depends on
// the branch of the version current: releases were developed side by side, so plain comparison is not enough.
bool VersionShouldMutate(uint32_t data, uint32_t change, uint32_t current);
bool VersionShouldMutateToCurrent(uint32_t data, uint32_t change);
uint32_t GetBranchCompatibleVersion(uint32_t version);  // the corresponding version on the branch of the running engine
// The application's version; kRunningVersion without an application.
uint32_t GetRunningVersion();
