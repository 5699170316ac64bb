/*
 * Turns type descriptors into saved records and back. Writing goes through TDImpPtr::FlattenTD to
 * TDImp::FlattenTD, which writes the frame of a record and leaves its middle to the virtual
 * WriteTDBody; a type gets its index once its record is out. Reading keeps that order:
 * ConstructEltTD appends every type to the reader's list, so that a later body can name it by
 * index. It may take a known type from the cache instead, under a key in which MakeKey has
 * replaced indices by identities. The list functions add either the list's own records or a run in
 * a shared table.
 */
#include "tdcore/TD80ReadWrite.h"

#include <algorithm>
#include <cstring>

#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "qxrt/Resources.h"
#include "tdcore/TDAttributes.h"
#include "tdcore/TDContainer.h"
#include "tdcore/TDNumeric.h"
#include "tdcore/TDTypeFactory.h"
#include "tdcore/TDUtility.h"
#include "tdcore/TypeManager.h"

namespace {

// Flags in the high byte of a record's type word.
constexpr uint16_t kHasName = 0x4000, kFlag3 = 0x8000, kBoolean = 0x0100, kEphemeral = 0x0200, kGeneric = 0x0400,
                   kFlag14 = 0x0800;

// The versions here are inclusive: a writer at exactly this version still gets the old form.
constexpr uint32_t kLastWithoutFixedPoint = 0x08208002;
constexpr uint32_t kLastOldTypedefSize = 0x08608001;
constexpr uint32_t kLastWithoutGeneric = 0x09001FFF;

// The top bit of a 2-byte size field marks the 4-byte form, which leaves 15 bits for the short
// one.
constexpr size_t kMostInShortField = 32767;
constexpr size_t kMostKeyedBytes = 65536;  // larger records are never cached

// A name attribute without text counts as no name. The type word and the writing of the name both
// depend on this one answer, so they can't disagree.
bool HasLabel(const TDImp& type) { return type.NameAttr() && type.NameAttr()->Text(); }

uint16_t TypeWord(const TDImp& type, TDDataWriter& writer) {
    uint16_t word = type.TypeCode();
    // The code is replaced before any flag is added, because the flags share the word with it. The
    // callback learns that the saved type isn't the one in memory.
    if (word == kTCFixedPoint && writer.GetVersion() <= kLastWithoutFixedPoint) {
        if (IPersistTDCallback* callback = writer.GetTypeMap()->Callback()) callback->TypeConverted(1);
        word = kTCFloat64;
    }
    const uint32_t flags = type.Flags();
    if (HasLabel(type)) word |= kHasName;
    if ((flags & kTDEphemeral) && word != kTCFunction) word |= kEphemeral;
    if (flags & kTDFlag3) word |= kFlag3;
    // The same bit is ignored by FlagsOf for codes other than Boolean, so it is set just for a
    // type that is one.
    if ((flags & kTDBooleanFlag) && type.IsBoolean()) word |= kBoolean;
    if ((flags & kTDGeneric) && writer.GetVersion() > kLastWithoutGeneric) word |= kGeneric;
    if (flags & kTDFlag14) word |= kFlag14;
    return word;
}

// The inverse of TypeWord for the flags: 0x8200 in the high byte gives kTDFlag3 and kTDEphemeral.
// kHasName isn't among them, since it describes the record and not the type.
uint32_t FlagsOf(uint16_t word) {
    uint32_t flags = 0;
    if (word & kEphemeral) flags |= kTDEphemeral;
    if (word & kFlag3) flags |= kTDFlag3;
    if ((word & kBoolean) && (word & 255) == kTCBoolean) flags |= kTDBooleanFlag;
    if (word & kGeneric) flags |= kTDGeneric;
    if (word & kFlag14) flags |= kTDFlag14;
    return flags;
}

// The size of the typedef's part of a record, in the form for versions up to kLastOldTypedefSize.
size_t OldTypedefSize(const TDTypedefImp& typedefAttr) {
    // Only the last part of the qualified name counts here. Its length plus one is rounded up to
    // an even number, and 8 is added: 4 and 5 characters both give 6 + 8 = 14.
    if (!typedefAttr.Name().Size()) return 10;
    return ((typedefAttr.Name().Last().size() + 2) & ~size_t{1}) + 8;
}

// Turns the exceptions of the vector into an error code, as the callers report failures by MgErr.
MgErr Resize(std::vector<int32_t>& numbers, size_t count) {
    try {
        numbers.resize(count);
    } catch (const std::exception&) {
        return kErrNoMemory;
    }
    return kErrNone;
}

}  // namespace

// The frame of records, which is written and read here for all kinds.

MgErr TDImp::FlatTDSize(size_t* size, TDDataWriter& writer, int32_t* index) const {
    *index = writer.IndexOf(*this);
    // Containers add the size of their body before they come here, so a type that is already
    // written sets the size back to 0: it needs no further record.
    if (*index >= 0) {
        *size = 0;
        return kErrNone;
    }
    *size += 4;  // the size and the type word
    if (m_name) m_name->FlatAttrSize(size, writer.GetVersion());
    if (m_typedef) m_typedef->FlatAttrSize(size, writer.GetVersion());
    // A record that outgrows the short form needs 2 more bytes for its size field, and with a
    // typedef 2 more for the inner size. 32768 bytes become 32770, or 32772 with a typedef.
    if (*size > kMostInShortField) *size += m_typedef ? 4 : 2;
    return kErrNone;
}

// Answers the index of an equal type that is already written, or writes the record and leaves the
// index at -1. The caller, TDImpPtr::FlattenTD, then adds the type to the writer's list. The size
// must be known beforehand because it is the first field.
MgErr TDImp::FlattenTD(TDDataWriter& writer, int32_t* index) const {
    *index = writer.IndexOf(*this);
    if (*index >= 0) return kErrNone;
    const size_t start = writer.BytesWritten();
    size_t size = 0;
    if (const MgErr err = FlatTDSize(&size, writer, index)) return err;
    if (size > INT32_MAX) return kErrGeneric;
    writer.WriteVariableSizeField(static_cast<int32_t>(size));
    if (m_typedef) {
        writer.WriteUInt16(kTCTypedefPrefix);
        const size_t before = writer.BytesWritten();
        if (const MgErr err = m_typedef->WriteAttr(writer)) return err;
        // The bytes that the inner size leaves out. Newer versions count what WriteAttr has really
        // written, older ones expect the number from the formula.
        const size_t own = writer.GetVersion() > kLastOldTypedefSize ? writer.BytesWritten() - before
                                                                     : OldTypedefSize(*m_typedef);
        // This size field has the same width as the first one, whatever its value: both widths are part of that size.
        const uint32_t inner = static_cast<uint32_t>(size > own ? size - own : 0);
        // WriteVariableSizeField would choose the width by the inner size itself. With a size of
        // 32800 and 100 bytes of typedef, the inner 32700 would go into 2 bytes although 4 were
        // counted; here it becomes 0x80007FBC.
        if (size > kMostInShortField)
            writer.WriteUInt32(inner | 0x80000000u);
        else
            writer.WriteUInt16(static_cast<uint16_t>(inner));
    }
    const uint16_t word = TypeWord(*this, writer);
    writer.WriteUInt16(word);
    if (const MgErr err = WriteTDBody(writer)) return err;
    // The bit comes from HasLabel, so m_name can't be null here.
    if (word & kHasName)
        if (const MgErr err = m_name->WriteAttr(writer)) return err;
    // A difference is logged and doesn't fail the save: the bytes are already out, and
    // ConstructEltTD doesn't use the size to decide how far it reads.
    if (!writer.Status() && writer.BytesWritten() - start != size && word != kTCFunction)
        DbgMsg(kDWarn) << "We calculated the wrong size.";
    return writer.Status();
}

// The default for types that the type word describes completely; others override this together
// with ReadTDBody.
MgErr TDImp::WriteTDBody(TDDataWriter&) const { return kErrNone; }

MgErr TDImp::ReadTDBody(TDDataReader&) {
    ClearHash();
    return kErrNone;
}

// Writes nothing and answers false when the element has no record yet, so the element has to be
// flattened before the body of its container.
bool TDImp::WriteEltIndex(const TDImp& element, TDDataWriter& writer) {
    const int32_t index = writer.IndexOf(element);
    if (index < 0) return false;
    writer.WriteVariableSizeField(index);
    return true;
}

// Adds the type to the writer's list although no record is written, so that a second occurrence
// counts as 0 bytes. A writer used for this can't write the same types afterwards: FlattenTD would
// find their indices and write nothing.
MgErr TDImpPtr::FlatTDSize(size_t* size, TDDataWriter& writer) const {
    if (!m_object) return kErrGeneric;
    *size = 0;
    int32_t index = writer.IndexOf(*m_object);
    if (index >= 0) return kErrNone;
    if (const MgErr err = m_object->FlatTDSize(size, writer, &index)) return err;
    return index < 0 ? writer.AddType(*this, &index) : MgErr{kErrNone};
}

MgErr TDImpPtr::FlattenTD(TDDataWriter& writer, int32_t* index) const {
    if (!m_object) return kErrGeneric;
    // Looked up first, since containers go through their elements: a type may contain another one many times.
    *index = writer.IndexOf(*m_object);
    if (*index >= 0) return kErrNone;
    if (const MgErr err = m_object->FlattenTD(writer, index)) return err;
    // Adding the type after its record keeps the indices in the order of the records, which is how
    // the reader numbers them. A type whose record failed gets no index.
    return *index < 0 ? writer.AddType(*this, index) : MgErr{kErrNone};
}

// The search goes by hash and equality, not by address, so a separate but equal descriptor finds
// the record of the first one.
int32_t TDDataWriter::IndexOf(const TDImp& type) const {
    const Saved* saved = m_written.Find(type, type.Hash());
    return saved ? saved->index : -1;
}

MgErr TDDataWriter::AddType(const TDImpPtr& type, int32_t* index) {
    if (!type) return kErrBadArg;
    *index = IndexOf(*type);
    if (*index >= 0) return kErrNone;
    // Indices count from 0 without gaps: with three types saved, the next one gets 3. When memory
    // runs out, the index stays at the -1 from the search above.
    const int32_t next = static_cast<int32_t>(NumTypes());
    try {
        m_written.Add(Saved(type, next), type->Hash());
    } catch (const std::bad_alloc&) {
        return kErrNoMemory;
    }
    *index = next;
    return kErrNone;
}

// A key consists of raw record bytes, and the same bytes could mean another type in another
// version or byte order. TDBodyCursor also reads its numbers as big-endian.
bool TDDataReader::MayUseCache() const {
    return gTDSwitches.flatTypeCacheEnabled && m_swaps && GetVersion() == GetRunningVersion();
}

// Besides finding the element, this adds the element's extent to that of the type being read, so
// bodies have to fetch their elements through it. An element of depth 2 makes its container at
// least 3 deep.
TDImpPtr TDDataReader::ReadEltTD() {
    const int32_t index = ReadVariableSizeField();
    if (Status()) return {};
    if (index < static_cast<int32_t>(m_extents.size())) {
        const TDExtent& inside = m_extents[index];
        m_extent.depth = std::max(m_extent.depth, inside.depth + 1);
        // The sum stops one above the limit, where ReadRecord still sees that it is too large.
        // Without the stop it could wrap around, since the number may double with each record that
        // names the previous one twice.
        m_extent.types = std::min(m_extent.types + inside.types, kMostTypesInside + 1);
        m_extent.hasContext |= inside.hasContext;
    }
    return m_read.GetTD(index);
}

// Keeps m_extents parallel to m_read: entry i of both belongs to record i. m_extent must therefore
// describe this very type when the call is made.
MgErr TDDataReader::AppendType(const TDImpPtr& type) {
    try {
        m_extents.push_back(m_extent);
    } catch (const std::bad_alloc&) {
        return kErrNoMemory;
    }
    return m_read.Append(type);
}

// The input must stay at the type word, because ReadRecord starts there when the cache doesn't
// know the key. An answer of 0 isn't an error; the record is then simply read.
size_t TDDataReader::MakeKey(size_t size) {
    if (!m_useCache || size < 2 || size > kMostKeyedBytes || size > BytesLeft()) return 0;
    MgErr err = kErrNone;
    const uint8_t* record = m_in->GetBytes(size, &err, nullptr, true);
    if (!record) return 0;
    // An index takes 2 bytes in the record, and 6 behind it.
    if (m_key.size() < 4 * size) {
        try {
            // A record of 40 bytes holds at most 20 indices, which need 120 bytes behind it, 160
            // together. The minimum of 1024 saves growing the buffer again for a series of short
            // records.
            m_key.resize(std::max(4 * size, size_t{1024}));
        } catch (const std::exception&) {
            return 0;
        }
    }
    std::memcpy(m_key.data(), record, size);
    uint8_t* end = m_key.data() + size;
    TDBodyCursor cursor{m_key.data(), end, end, end + 3 * size, &m_read};
    uint32_t code = cursor.ReadNumber(2) & 255;
    // ReadRecord ignores the inner size, so it is cleared from the key: records that differ in
    // nothing else then share one entry. The clearing covers 2 or 4 bytes, as many as the cursor
    // has passed.
    if (code == kTCTypedefPrefix) {
        TDTypedefImp::SkipFlattened(cursor);
        uint8_t* inner = cursor.position;
        cursor.ReadVariableSizeField();
        std::memset(inner, 0, cursor.position - inner);
        code = cursor.ReadNumber(2) & 255;
    }
    TDTypeFactory* factory = cursor.failed ? nullptr : GetTypeFactory(static_cast<uint16_t>(code));
    const TDImpPtr prototype = factory ? factory->Prototype(static_cast<uint16_t>(code)) : TDImpPtr();
    // Only a type of the same kind knows where the indices stand.
    if (!prototype || PlainNumericCode(prototype.TypeCode()) != PlainNumericCode(static_cast<uint16_t>(code))) return 0;
    // Each resolved index lengthens the key by 6 bytes, so a 20-byte record with two elements has
    // a key of 32.
    size += prototype->ResolveEltIndices(cursor);
    return cursor.failed ? 0 : size;
}

uint32_t TDBodyCursor::ReadNumber(uint32_t bytes) {
    const uint8_t* field = position;
    // Skip checks the end first, so the bytes are touched only when they all belong to the record.
    Skip(bytes);
    uint32_t number = 0;
    for (uint32_t i = 0; i < bytes && !failed; i++) number = number << 8 | field[i];
    return number;
}

// Numbers up to 32767 take 2 bytes. A set top bit joins the next 2 bytes to the remaining 15 bits:
// 0x8001 0x0002 is 65538.
uint32_t TDBodyCursor::ReadVariableSizeField() {
    const uint32_t first = ReadNumber(2);
    return first & 0x8000 ? (first & 0x7FFF) << 16 | ReadNumber(2) : first;
}

void TDBodyCursor::Skip(size_t bytes) {
    // Comparing with what is left, instead of adding first, keeps the position from ever passing
    // the end. After a failure it stays where it was.
    if (bytes > static_cast<size_t>(end - position))
        failed = true;
    else
        position += bytes;
}

// The same index means different types in different lists, so it can't stand in a key. The 8 bytes
// of the type's address replace it, 2 in the field itself and 6 in the spare area, which keeps the
// rest of the record in place.
size_t TDBodyCursor::ResolveIndex() {
    uint8_t* field = position;
    const uint32_t index = ReadVariableSizeField();
    if (failed || index >= static_cast<uint32_t>(types->Count()) || spareEnd - spare < 6) {
        failed = true;
        return 0;
    }
    // The address serves as identity: the container keeps the type alive, so that no other type can get it.
    const uint64_t identity = reinterpret_cast<uint64_t>(types->GetTD(static_cast<int32_t>(index)).Get());
    // Clears the whole field first, since an index in the 4-byte form would otherwise leave its
    // last 2 bytes behind in the key.
    std::memset(field, 0, position - field);
    std::memcpy(field, &identity, 2);
    std::memcpy(spare, reinterpret_cast<const uint8_t*>(&identity) + 2, 6);
    spare += 6;
    return 6;
}

// Reads a record from the type word on, and answers a writable descriptor.
static TDImpPtr ReadRecord(TDDataReader& reader) {
    uint16_t word = reader.ReadUInt16();
    TDTypedefImpPtr typedefAttr;
    if ((word & 255) == kTCTypedefPrefix) {
        typedefAttr = MakeTypedefAttr(QualifiedName::Empty(), 0);
        if (!typedefAttr || typedefAttr->ReadAttr(reader)) return {};
        reader.ReadVariableSizeField();  // skips the size without the typedef, which isn't needed
        word = reader.ReadUInt16();
    }
    if (reader.Status()) return {};

    const uint16_t code = word & 255;
    TDTypeFactory* factory = GetTypeFactory(code);
    if (!factory) {
        DbgMsg(kDWarnInternal) << "ConstructEltTD(): type code " << code << " is invalid.";
        reader.SetStatus(kErrGeneric);
        return {};
    }
    MgErr err = kErrNone;
    // Create gets the reader as well, so the extent is reset before it and not just before
    // ReadTDBody.
    reader.BeginBody();
    const TDImpPtr type = factory->Create(reader, code, &err);
    if (err) reader.SetStatus(err);
    if (!type || err || type->ReadTDBody(reader) || reader.Status()) return {};
    const TDExtent& extent = reader.Extent();
    // Elements are named by index, so a few short records can describe a type of enormous depth or
    // size. Such a type is refused here, before it is made canonical and added to the list.
    if (extent.depth > kMostNestedTypes || extent.types > kMostTypesInside || type.DataSize() > kMostValueSize) {
        reader.SetStatus(kErrGeneric);
        return {};
    }
    // Flags, typedef and name have to be complete before ConstructEltTD asks for the canonical
    // type, which is shared and no longer meant to change.
    type->SetFlags(FlagsOf(word));
    type->SetTypedefAttr(typedefAttr);
    if (word & kHasName) {
        const TDNameImpPtr name(new (std::nothrow) TDNameImp);
        if (!name || name->ReadAttr(reader)) return {};
        if (name->Text()) type->SetNameAttr(name);  // an attribute without text could not be saved again
    }
    return type;
}

TDImpPtr ConstructEltTD(TDDataReader& reader) {
    const uint64_t start = reader.m_in->Position();
    const int32_t size = reader.ReadVariableSizeField();
    // The size includes its own field of 2 or 4 bytes, so from 4 on the end can't lie before the
    // body.
    if (reader.Status() || size < 4) return {};
    const uint64_t body = reader.m_in->Position(), end = start + size;
    const size_t keySize = reader.MakeKey(end - body);
    const FlatTypeRecord record(reader.m_key.data(), keySize, reader.GetContext());
    if (keySize) {
        if (const FlatTypeRecordPtr known = GetFlattenedTypeCache().Find(record)) {
            // Passes over the record as if it had been read. The stored extent is restored too,
            // because later records that contain this type add it to their own.
            reader.ReadBytes(nullptr, end - body);
            reader.m_extent = known->Extent();
            return reader.AppendType(known->Type()) ? TDImpPtr() : known->Type();
        }
    }
    const TDImpPtr type = ReadRecord(reader);
    const TDImpPtr shared = type.Canonical();
    reader.m_extent.hasContext |= shared && shared->HasContext();
    if (!shared || reader.AppendType(shared)) return {};
    // Some writers store a slightly wrong size, so it never decides how much is read. Where it is far too large, making
    // keys of so many bytes for short records would take very long.
    const uint64_t read = reader.m_in->Position();
    // The key covers the bytes up to the stated end. If reading stopped elsewhere, the key would
    // describe other bytes than those the type was made from.
    if (keySize && read == end)
        GetFlattenedTypeCache().Add(record, shared, reader.m_extent);
    else if (end > read + 64)
        reader.m_useCache = false;
    return shared;
}

namespace {

// Finds the list as one run in the shared table, and answers its start; -1 when it isn't there.
int32_t FindRun(const TMTypeList& table, const TMTypeList& list) {
    // Compares entry by entry from every start where the list still fits: a table of 5 and a list
    // of 2 give the starts 0 to 3.
    for (int32_t start = 0; start + list.Count() <= table.Count(); start++) {
        int32_t i = 0;
        while (i < list.Count() && table.GetTD(start + i).IsSame(list.GetTD(i))) i++;
        if (i == list.Count()) return start;
    }
    return -1;
}

void CheckBeforeSaving(const TDImpPtr& type) {
    if (!type) DbgMsg(kDWarn) << "Saving an insane type descriptor.";
}

// [entry count, unless one] | start, from 1 | [extras]. Nothing follows a count of 0.
MgErr WriteSharedList(PersistTDData& persist, const TMTypeList& list, const int32_t* extras, TDDataWriter& writer,
                      bool one) {
    // The numbers were queued earlier, so the list itself isn't looked at. They are used up from
    // the front and written as they stand, which means that the calls must come in the order of
    // the queue.
    if (persist.DefersReferences()) {
        std::vector<int32_t>& queued = persist.DeferredReferences();
        if (!one || queued.empty()) {
            DbgMsg(kDWarn) << "invalid call";
            return kErrGeneric;
        }
        writer.WriteVariableSizeField(queued.front());
        queued.erase(queued.begin());
        return writer.Status();
    }
    TMTypeList* table = persist.SharedTable();
    if (!table) return kErrGeneric;
    int32_t start = list.Count() ? FindRun(*table, list) : 0;
    if (start < 0) {
        // A run must be contiguous, so the whole list is appended even if some of its types are in
        // the table. With A B C there, the list B C is found and written as 2, while C B is
        // appended and written as 4.
        start = table->Count();
        for (const TDImpPtr& type : list) {
            CheckBeforeSaving(type);
            if (const MgErr err = table->Append(type)) return err;
        }
    }
    // With one set there is no count, so an empty list writes no bytes at all; the reader takes
    // zero length for no type.
    if (!one) writer.WriteVariableSizeField(list.Count());
    if (!list.Count()) return writer.Status();
    writer.WriteVariableSizeField(start + 1);
    for (int32_t i = 0; extras && i < list.Count(); i++) writer.WriteVariableSizeField(extras[i]);
    return writer.Status();
}

// u32 record count, filled in at the end | the records | entry count | for each entry its record's index [and extra]
MgErr WriteOwnList(const TMTypeList& list, const int32_t* extras, TDDataWriter& writer) {
    std::vector<int32_t> indices;
    if (const MgErr err = Resize(indices, list.Count())) return err;
    // The number of records is known only at the end: elements add records, and equal types share
    // one. FlattenListOfTypes replaces this 0. A list of int32 array, int32, int32 gives 2 records
    // but 3 entries, with the indices 1, 0, 0.
    writer.WriteUInt32(0);
    for (int32_t i = 0; i < list.Count(); i++) {
        CheckBeforeSaving(list.GetTD(i));
        if (const MgErr err = list.GetTD(i).FlattenTD(writer, &indices[i])) return err;
    }
    // The entries follow all records, so the reader can look up every index at once.
    writer.WriteVariableSizeField(list.Count());
    for (int32_t i = 0; i < list.Count(); i++) {
        writer.WriteVariableSizeField(indices[i]);
        if (extras) writer.WriteVariableSizeField(extras[i]);
    }
    const MgErr err = writer.Status();
    if (err) DbgMsg(kDWarnInternal) << "Saving type descriptors encountered an error!";
    return err;
}

}  // namespace

MgErr FlattenListOfTypes(PersistTDData& persist, const TMTypeList& list, const int32_t* extras, UHandle* out, bool one,
                         const Endianizer* order) {
    if (!out) {
        DbgMsg(kDWarn) << "FlattenListOfTypes : Do not pass hdl as NULL in FlattenListOfTypes";
        return kErrGeneric;
    }
    if (!order) order = GetSwappingEndianizer();
    *out = nullptr;
    HandleOutputBuf buffer(16 * (list.Count() + size_t{1}));
    TDDataWriter writer(&persist, &buffer, order);
    const bool shared = persist.UsesSharedTable();
    if (const MgErr err =
            shared ? WriteSharedList(persist, list, extras, writer, one) : WriteOwnList(list, extras, writer))
        return err;
    AutoDSHandle<> flat(buffer.ReleaseHandle(true));
    if (!flat) return kErrNoMemory;
    if (!shared) {
        const uint32_t records = writer.NumTypes();
        // Overwrites the first 4 bytes, in the same byte order as the rest. A shared list has no
        // such field, and its first bytes must stay.
        order->Copy32Out(&records, *flat);
    }
    *out = flat.Release();
    return kErrNone;
}

MgErr FlattenOneType(PersistTDData& persist, const TDImpPtr& type, UHandle* out, const Endianizer* order) {
    TMTypeList list;
    // A null type becomes an empty list, which UnFlattenListOfTypesFromBuffer reads as no entries.
    if (type)
        if (const MgErr err = list.Append(type)) return err;
    return FlattenListOfTypes(persist, list, nullptr, out, true, order);
}

MgErr UnFlattenListOfTypesFromBuffer(PersistTDData& persist, const void* bytes, size_t length, TMTypeList& list,
                                     std::vector<int32_t>* extras, bool one, const Endianizer* order) {
    if (!order) order = GetSwappingEndianizer();
    MemInputBuf buffer(bytes, length);
    TDDataReader reader(&persist, &buffer, order);
    const bool shared = persist.UsesSharedTable() && persist.SharedTable();
    if (!shared) {
        const uint32_t records = reader.ReadUInt32();
        // A record takes at least 4 bytes, so 100 remaining bytes hold at most 25. The check comes
        // before Reserve, which would otherwise get whatever number the input states.
        if (!reader.Status() && records > reader.BytesLeft() / 4) reader.SetStatus(kErrPastEnd);
        if (const MgErr err = reader.Status()) return err;
        if (const MgErr err = reader.Types().Reserve(static_cast<int32_t>(records))) return err;
        for (uint32_t i = 0; i < records; i++) {
            const TDImpPtr type = ConstructEltTD(reader);
            if (!type) return kErrNoMemory;
            if (type.HasFunctionExtra() && type.IsQXObjRefnum())
                if (const MgErr err = RegisterRecursiveType(type)) return err;
        }
    }
    if (shared && one && !length) return kErrNone;  // an empty entry stands for no type
    const int32_t entries = shared && one ? 1 : reader.ReadVariableSizeField();
    if (const MgErr err = reader.Status()) return err;
    // Having no entries is a success, and leaves the list and the extras as they were.
    if (entries < 1) return kErrNone;

    const TMTypeList* table = &reader.Types();
    int32_t start = 0;
    if (shared) {
        table = persist.SharedTable();
        // The saved start counts from 1, so a saved 0 becomes -1 and is refused below.
        start = reader.ReadVariableSizeField() - 1;
        if (const MgErr err = reader.Status()) return err;
        if (start < 0 || start > table->Count() || entries > table->Count() - start) return kErrPastEnd;
    } else if (static_cast<size_t>(entries) > reader.BytesLeft() / 2) {
        // An index takes at least 2 bytes, so 10 remaining bytes can't hold 6 entries. Checked
        // before memory is reserved for them.
        return kErrPastEnd;
    }
    // New types go behind those already in the list, whereas the extras are sized to the new
    // entries alone: extras[0] belongs to the first type added here.
    if (const MgErr err = list.Reserve(list.Count() + entries)) return err;
    if (extras)
        if (const MgErr err = Resize(*extras, entries)) return err;
    for (int32_t i = 0; i < entries; i++) {
        const int32_t index = shared ? start + i : reader.ReadVariableSizeField();
        if (const MgErr err = reader.Status()) return err;
        if (index >= table->Count())
            DbgMsg(kDWarnInternal) << "Invalid type index: " << index << ", " << table->Count();
        if (const MgErr err = list.Append(table->GetTD(index))) return err;
        // The format doesn't say whether extras are there, so they must be asked for exactly when
        // they were written; otherwise an extra is taken for the next index.
        if (extras) (*extras)[i] = reader.ReadVariableSizeField();
    }
    return reader.Status();
}

MgErr UnFlattenListOfTypes(PersistTDData& persist, UHandle handle, TMTypeList& list, std::vector<int32_t>* extras,
                           bool one, const Endianizer* order) {
    if (!handle) return kErrBadArg;
    return UnFlattenListOfTypesFromBuffer(persist, *handle, DSGetHandleSize(handle), list, extras, one, order);
}

MgErr UnFlattenOneType(PersistTDData& persist, UHandle handle, TDImpPtr* type, const Endianizer* order) {
    TMTypeList list;
    // Released first, so that the caller doesn't keep an old type after a failure.
    type->Release();
    if (const MgErr err = UnFlattenListOfTypes(persist, handle, list, nullptr, true, order)) return err;
    if (list.Count() > 1) {
        DbgMsg(kDWarn) << "UnFlattenOneType : We're only supposed to have one type.";
        return kErrGeneric;
    }
    *type = list.GetTD(0);
    return kErrNone;
}

MgErr FlattenListOfTypesToResource(PersistTDData& persist, int32_t id, uint32_t file, uint32_t resourceType,
                                   const TMTypeList& list, const int32_t* extras, bool one) {
    AutoDSHandle<> flat;
    if (const MgErr err = FlattenListOfTypes(persist, list, extras, flat.Var(), one)) return err;
    const MgErr err = RAdd(flat.Get(), file, resourceType, id, nullptr);
    // After other errors the handle still belongs to AutoDSHandle.
    if (!err || err == kErrNoPermission) flat.Release();  // the file has taken the handle over
    return err;
}

MgErr FlattenOneTypeToResource(PersistTDData& persist, int32_t id, uint32_t file, uint32_t resourceType,
                               const TDImpPtr& type) {
    TMTypeList list;
    if (type)
        if (const MgErr err = list.Append(type)) return err;
    return FlattenListOfTypesToResource(persist, id, file, resourceType, list, nullptr, true);
}

MgErr UnFlattenOneTypeFromResource(PersistTDData& persist, int32_t id, uint32_t file, uint32_t resourceType,
                                   TDImpPtr* type) {
    UHandle flat = nullptr;  // the handle stays the file's
    if (const MgErr err = RGet(file, resourceType, id, &flat)) return err;
    return UnFlattenOneType(persist, flat, type);
}
