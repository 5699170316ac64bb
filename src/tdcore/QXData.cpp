/*
 * Reads and writes streams in which values stand beside the types that describe them, in the form
 * that the stream's version calls for. PersistTDData decides whether a type is stored as records
 * in the data or as a number in a shared table, and ReadTD and WriteTD follow that decision.
 * Values are left to their type, which is handed the stream. Failures collect in the stream's
 * status, and once it is set ReadData and WriteData do nothing. Types in the oldest form go
 * through two callbacks, which must be installed before such data are met.
 */
#include "tdcore/QXData.h"

#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "tdcore/TD80ReadWrite.h"

namespace {

OldTDReadProc gOldTDRead;
OldTDWriteProc gOldTDWrite;
constexpr uint32_t kLastOldTDVersion = 0x08002183;       // data up to this version contain the older form of types
// Data up to this version have Booleans of 16 bits, with the top bit for true.
constexpr uint32_t kLastWordBooleanVersion = 0x04502003;

bool MayShareTypes(uint32_t version) { return !VersionShouldMutateToCurrent(version, 0x08602039); }

}  // namespace

void SetOldTDReadCallback(OldTDReadProc proc) { gOldTDRead = proc; }
void SetOldTDWriteCallback(OldTDWriteProc proc) { gOldTDWrite = proc; }

// Whether types may be shared is settled here from the first version. A later SetVersion does not
// settle it anew.
PersistTDData::PersistTDData(uint32_t version, uint64_t context)
    : m_context(context), m_version(version), m_sharedTableAllowed(MayShareTypes(version)) {
    if (version > GetRunningVersion()) DbgMsg(kDWarn) << "The API version should be passed to QXDataWriter";
}

PersistTDData::PersistTDData(TMTypeList* sharedTable, uint64_t context, uint32_t version, uint32_t firstOption,
                             uint32_t secondOption)
    : PersistTDData(version, context) {
    // The first option must be set before SetSharedTable runs, because that method ignores the
    // table when references are to stay unresolved.
    m_firstOption = firstOption;
    m_secondOption = secondOption;
    SetSharedTable(sharedTable);
}

PersistTDData::~PersistTDData() = default;
uint32_t PersistTDData::Kind() const { return FourCC("PTDD"); }

void PersistTDData::SetSharedTable(TMTypeList* table) {
    if (m_sharedTableAllowed && !m_firstOption) m_sharedTable = table;
}

// Either option is enough without a table: the data then hold numbers that are collected or passed
// over. The third option overrules the rest.
bool PersistTDData::UsesSharedTable() const {
    return m_sharedTableAllowed && (m_sharedTable || m_firstOption || m_secondOption) && !m_thirdOption;
}

QXDataReader::QXDataReader(InputBuf* in, uint32_t version, uint64_t context, const Endianizer* order, uint32_t flags)
    : BinDataReader(in, order), m_flags(flags), m_types(&m_ownTypes), m_ownTypes(nullptr, context, version) {}
// The types must not be null and must outlive the reader. The copy in m_ownTypes is not consulted,
// so a change of version through GetTypeMap reaches the caller's object.
QXDataReader::QXDataReader(PersistTDData* types, InputBuf* in, const Endianizer* order, uint32_t flags)
    : BinDataReader(in, order), m_flags(flags), m_types(types), m_ownTypes(*types) {}
QXDataReader::~QXDataReader() = default;

uint32_t QXDataReader::GetKind() const { return FourCC("QXDR"); }
size_t QXDataReader::BytesLeft() const { return m_in->BytesLeft(); }

// The charges add up over the life of the reader. The first 268,435,456 bytes are free, and beyond
// them each byte of data, read or unread, allows 4 more: 1,000,000 bytes of data allow 272,435,456
// in all. The sum is a double, so huge requests can't wrap around to small ones.
bool QXDataReader::ChargeMemory(double bytes) {
    constexpr double kPerByteOfData = 4;  // well-filled bounded texts and arrays stay below it
    m_charged += bytes;
    if (m_charged <= kMostMemoryForNothing ||
        m_charged - kMostMemoryForNothing <= kPerByteOfData * static_cast<double>(m_in->Position() + m_in->BytesLeft()))
        return true;
    SetStatus(kErrBadFlattened);
    return false;
}

uint8_t QXDataReader::ReadBool() {
    return GetVersion() <= kLastWordBooleanVersion ? ReadUInt16() >> 15 : ReadUInt8();
}

// The top bit of the first word tells that a second word follows with the lower half. The words
// 0x8001 and 0x0005 give 1 << 16 | 5 = 65541. The result can't be negative.
int32_t QXDataReader::ReadVariableSizeField() {
    const uint16_t first = ReadUInt16();
    if (!(first & 0x8000)) return first;
    return (first & 0x7FFF) << 16 | ReadUInt16();
}

TDImpPtr QXDataReader::ReadTD() {
    if (GetVersion() <= kLastOldTDVersion) {
        if (!gOldTDRead) DbgMsg(kDAbort) << "No callback to read old TD";
        return gOldTDRead(*this);
    }
    if (m_types->UsesSharedTable()) {
        const int32_t number = ReadVariableSizeField();
        if (Status()) return {};
        // The numbers are kept in the order of reading, so that the caller can match them to types
        // later. Until then the caller gets null.
        if (m_types->DefersReferences()) {
            try {
                m_types->DeferredReferences().push_back(number);
            } catch (const std::bad_alloc&) {
                SetStatus(kErrNoMemory);
            }
            return {};
        }
        if (m_types->LeavesUnresolved() || !number || !m_types->SharedTable()) return {};
        // Numbers count from 1, since 0 means "no type": number 3 is entry 2 of the table.
        return m_types->SharedTable()->GetTD(number - 1);
    }
    // Eight levels of types within variants pass, and the ninth is refused.
    if (m_typeDepth == kMostNestedTypeData) {
        SetStatus(kErrBadFlattened);
        return {};
    }
    // This reader works on the same input, so what it consumes also moves the present stream on.
    // It takes over both depths, as a fresh count at each level would defeat the limits.
    TDDataReader records(m_types, m_in, m_order, m_flags);
    records.m_depth = m_depth;
    records.m_typeDepth = m_typeDepth + 1;
    MgErr err = kErrNone;
    for (uint32_t left = records.ReadUInt32(); left && !err; left--)
        if (!ConstructEltTD(records)) err = records.Status() ? records.Status() : MgErr{kErrNoMemory};
    // Also catches a failure that the loop did not see, such as that of reading the number of
    // records.
    if (!err) err = records.Status();
    SetStatus(err);
    if (err) return {};
    // A list of top-level types follows the records. None means "no type", and one gives an index
    // that is used as it stands, unlike the numbers of a shared table.
    const int32_t entries = ReadVariableSizeField();
    if (entries > 1) SetStatus(kErrPastEnd);
    return entries == 1 ? records.Types().GetTD(ReadVariableSizeField()) : TDImpPtr();
}

size_t QXDataReader::ReadData(const TDImpPtr& type, void* data, size_t count) {
    if (!type || Status()) return 0;
    MgErr status = kErrNone;
    const size_t consumed = type->ReadData(*this, data, count, &status);
    SetStatus(status);
    return consumed;
}

QXDataWriter::QXDataWriter(OutputBuf* out, uint32_t version, const Endianizer* order, uint32_t flags)
    : BinDataWriter(out, order), m_flags(flags), m_types(&m_ownTypes), m_ownTypes(version) {}
QXDataWriter::QXDataWriter(PersistTDData* types, OutputBuf* out, const Endianizer* order, uint32_t flags)
    : BinDataWriter(out, order), m_flags(flags), m_types(types), m_ownTypes(*types) {}
QXDataWriter::~QXDataWriter() {
    if (m_error) DbgMsg(kDPrintf) << "QXDataWriter finished with " << m_error << " error";
}

uint32_t QXDataWriter::GetKind() const { return FourCC("QXDW"); }
bool QXDataWriter::IsCountingOnly() const { return m_out && m_out->IsPreflight(); }
size_t QXDataWriter::BytesWritten() const { return m_out ? m_out->Count() : 0; }

size_t QXDataWriter::WriteBool(uint8_t value) {
    return GetVersion() <= kLastWordBooleanVersion ? WriteUInt16(value ? 0x8000 : 0) : WriteUInt8(value);
}

// Up to 32767 a number takes two bytes. 40000, which is 0x9C40, is written as 0x80009C40. Without
// the first test, -1 would count as small and be written as 0xFFFF, which a reader takes for the
// first half of a longer number.
size_t QXDataWriter::WriteVariableSizeField(int32_t value) {
    if (value < 0) {  // otherwise a reader would lose its place
        DbgMsg(kDWarn) << "Exceeded limits of TDDataWriter::WriteVariableSizeField";
        SetStatus(kErrBadFlattened);
        return 0;
    }
    return value <= 32767 ? WriteUInt16(static_cast<uint16_t>(value)) : WriteUInt32(value | 0x80000000u);
}

size_t QXDataWriter::WriteTD(const TDImpPtr& type) {
    if (GetVersion() <= kLastOldTDVersion) {
        if (!gOldTDWrite) DbgMsg(kDAbort) << "No callback to write old TD";
        return gOldTDWrite(*this, type);
    }
    if (Status()) return 0;
    // ReadTD answers null for this 0, so "no type" survives the round trip without an entry in the
    // table.
    if (!type && m_types->UsesSharedTable()) return WriteVariableSizeField(0);
    AutoDSHandle<> flat;
    const MgErr err = FlattenOneType(*m_types, type, flat.Var(), m_order);
    SetStatus(err);
    // The type was flattened in the stream's byte order already, so its bytes are written
    // unchanged.
    return err ? 0 : WriteBytes(*flat, DSGetHandleSize(flat.Get()));
}

size_t QXDataWriter::WriteData(const TDImpPtr& type, const void* data, size_t count) {
    if (!type || Status()) return 0;
    MgErr status = kErrNone;
    const size_t written = type->WriteData(*this, data, count, &status);
    SetStatus(status);
    return written;
}
