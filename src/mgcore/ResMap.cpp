/*
 * Converts the map of a resource file between its stored form and one block in memory: a head, the
 * count of types, the types, the entries grouped by type, and the names. Read lets a Checker count
 * and check the lists, copies them into a new map and replaces the old one only when all went
 * well. Lookups depend on the entries of a type being adjacent and sorted by id. Add and Remove
 * shift parts of the block and then call LayOut, which computes the offsets anew; pointers to
 * entries from before such a call are no longer valid.
 */
#include "mgcore/ResMap.h"

#include <algorithm>
#include <cstring>
#include <vector>

#include "mgcore/BinData.h"
#include "qxrt/Errors.h"

namespace {

constexpr uint32_t kMagic = FourCC("RSRC");
constexpr uint32_t kLimit = ResHeader::kLimit;
constexpr uint32_t kTypesStart = 4;      // of the type list: the types begin behind their count

}  // namespace

// Data and map are both empty and begin right behind the header, a state that Check accepts.
ResHeader ResHeader::New(uint32_t fileType, uint32_t creator) {
    return {kMagic, {'\r', '\n'}, 3, fileType, creator, kSize, 0, kSize, 0};
}

void ResHeader::Read(const uint8_t* bytes) {
    MemInputBuf buffer(bytes, kSize);
    BinDataReader in(&buffer, GetSwappingEndianizer());
    magic = in.ReadFourCC();
    in.ReadBytes(lineEnd, 2);
    version = in.ReadUInt16();
    fileType = in.ReadFourCC();
    creator = in.ReadFourCC();
    for (uint32_t* field : {&mapOffset, &mapSize, &dataOffset, &dataSize}) *field = in.ReadUInt32();
}

void ResHeader::Write(uint8_t* bytes) const {
    StaticOutputBuf buffer(bytes, kSize);
    BinDataWriter out(&buffer, GetSwappingEndianizer());
    out.WriteFourCC(magic);
    out.WriteBytes(lineEnd, 2);
    out.WriteUInt16(version);
    out.WriteFourCC(fileType);
    out.WriteFourCC(creator);
    for (uint32_t field : {mapOffset, mapSize, dataOffset, dataSize}) out.WriteUInt32(field);
}

bool ResHeader::IsRecognised() const {
    // From version 3 on the line end must be intact, so a file whose line ends were converted
    // isn't recognised; version 2 is accepted without it.
    return magic == kMagic && (version == 2 || (version >= 3 && lineEnd[0] == '\r' && lineEnd[1] == '\n'));
}

// Answers 0 or the number of the check that failed. The end of the data is computed in 64 bits, so
// that a large offset and size can't wrap around to a small sum.
int32_t ResHeader::Check(uint64_t fileSize) const {
    const uint64_t dataEnd = uint64_t{dataOffset} + dataSize;
    if (!IsRecognised()) return 1;
    if (dataOffset < kSize || dataOffset > fileSize) return 4;
    if (dataSize >= kLimit || dataSize % 4 || dataEnd > fileSize) return 5;
    if (mapOffset >= kLimit || mapOffset > fileSize) return 2;
    // The check before this one keeps the difference from falling below zero.
    if (mapSize >= kLimit || mapSize > fileSize - mapOffset) return 3;
    // Even an empty resource takes 4 bytes for its size, so a map and data exist together or not
    // at all.
    if (!mapSize != !dataSize) return 6;
    if (!mapSize) return 0;
    // The smallest map that isn't empty has one type with one entry.
    if (mapSize < ResMap::kEmptySize + kTypesStart + sizeof(ResType) + sizeof(ResEntry)) return 3;
    return dataEnd == mapOffset ? 0 : 10;
}

// The old map is given up only when the new memory is there.
MgErr ResMap::MakeEmpty(const ResHeader& header) {
    AutoDSHandle<> map(DSNewHClr(kEmptySize));
    if (!map) return kErrNoMemory;
    m_map = std::move(map);
    m_size = kEmptySize;
    m_types = m_entries = 0;
    Header() = header;
    LayOut();
    return kErrNone;
}

void ResMap::Dispose() {
    m_map.Reset();
    m_size = m_types = m_entries = 0;
}

// Places within the block are kept as offsets, so a copy of the bytes is a working map. The
// resource fields of the entries are copied with it.
MgErr ResMap::CopyFrom(const ResMap& other) {
    if (const MgErr err = DSCopyHandle(m_map.Var(), other.m_map.Get())) return err;
    m_size = other.m_size;
    m_types = other.m_types;
    m_entries = other.m_entries;
    return kErrNone;
}

// Checks and reads a stored map, whose lists may have another order than in memory. Each check that fails answers its
// number.
class ResMap::Checker {
public:
    Checker(const ResHeader& header, const uint8_t* bytes, size_t size, Validation validation)
        : m_header(header), m_bytes(bytes), m_size(size), m_strict(validation == kStrict) {}
    int32_t CheckLists();  // counts the types, the entries and the bytes of names
    int32_t CopyLists(ResMap* to);

    uint32_t types = 0;
    uint32_t entries = 0;
    uint32_t NamesSize() const { return static_cast<uint32_t>(m_namesOffset ? m_size - m_namesOffset : 0); }

private:
    int32_t CheckSpace();
    int32_t CopyEntries(const ResType& type, ResEntry* to);
    int32_t CheckEntry(const ResEntry& entry) const;
    size_t TypesSize() const { return kTypesStart + size_t{types} * sizeof(ResType); }

    const ResHeader& m_header;
    const uint8_t* const m_bytes;
    const size_t m_size;
    const bool m_strict;
    Head m_head;
    uint32_t m_typesOffset = 0;
    uint32_t m_namesOffset = 0;
    std::vector<bool> m_claimed;  // the entries that belong to a type; used only by strict checks
};

// Has to succeed before CopyLists, which relies on the offsets and counts found here and in
// CheckSpace.
int32_t ResMap::Checker::CheckLists() {
    // Makes sure that the head and the count of types can be read, and that the subtraction of
    // kTypesStart below stays positive.
    if (m_size < kEmptySize + kTypesStart) return 3;
    MemInputBuf buffer(m_bytes, m_size);
    BinDataReader in(&buffer, GetSwappingEndianizer());
    m_head.header.Read(in.GetBytes(ResHeader::kSize));
    in.ReadBytes(m_head.reserved, sizeof m_head.reserved);
    m_head.attributes = in.ReadUInt32();
    m_typesOffset = in.ReadUInt32();
    m_namesOffset = in.ReadUInt32();

    // In a file within another one both offsets differ by its position.
    const ResHeader &a = m_header, &b = m_head.header;
    if (!b.IsRecognised()) return 1;
    // Compares the fields before mapOffset as bytes, then the two sizes.
    if (std::memcmp(&a, &b, offsetof(ResHeader, mapOffset)) || a.mapSize != b.mapSize || a.dataSize != b.dataSize)
        return kHeadersDiffer;
    if (m_strict && m_head.attributes & ~kResMapAttributes) return 8;
    if (m_typesOffset < kEmptySize || m_typesOffset > m_size - kTypesStart) return kTypesBeyondMap;
    const size_t shortest = m_typesOffset + kTypesStart + sizeof(ResType) + sizeof(ResEntry);
    // An offset of 0 means that there are no names. Strict checks also want room for one type and
    // one entry before the names.
    if (m_namesOffset > m_size || (m_strict && m_namesOffset && (m_namesOffset < shortest || m_namesOffset % 4)))
        return kNamesBeyondMap;

    in.ReadBytes(nullptr, m_typesOffset - kEmptySize);
    // The count is stored less one. A stored 0xFFFFFFFF wraps around to 0 and is refused in the
    // next line.
    types = in.ReadUInt32() + 1;
    if (!types || types >= kLimit || (m_strict && types * (sizeof(ResType) + sizeof(ResEntry)) >= m_size)) return 13;
    return CheckSpace();
}

// Checks that the entries of every type lie within the map, and adds up their number. Offsets of
// entries count from the count of types, not from the start of the map.
int32_t ResMap::Checker::CheckSpace() {
    const size_t space = (m_strict && m_namesOffset ? m_namesOffset : m_size) - size_t{m_typesOffset};
    if (space <= TypesSize()) return 14;
    if (m_strict && (space - TypesSize()) % sizeof(ResEntry)) return 15;
    // The number of entries that fit. With 2 types the type list takes 4 + 2 * 12 = 28 bytes, so a
    // space of 88 has room for (88 - 28) / 20 = 3.
    const size_t room = (space - TypesSize()) / sizeof(ResEntry);
    if (m_strict) m_claimed.resize(room);

    MemInputBuf buffer(m_bytes + m_typesOffset + kTypesStart, TypesSize() - kTypesStart);
    BinDataReader in(&buffer, GetSwappingEndianizer());
    uint64_t total = 0;
    for (uint32_t i = 0; i < types; ++i) {
        in.ReadFourCC();
        const uint32_t count = in.ReadUInt32() + 1;
        const size_t offset = in.ReadUInt32();
        total += count;
        // Checked after each type, so the total that CopyLists and Read use never exceeds the
        // room.
        if (!count || total > room) return 16;
        // Dividing the space instead of multiplying the count avoids an overflow.
        if (offset > space || count > (space - offset) / sizeof(ResEntry)) return 17;
        // The offset must hit the start of an entry behind the types; CopyEntries computes its
        // index from that.
        if (m_strict && (offset < TypesSize() || (offset - TypesSize()) % sizeof(ResEntry))) return 17;
    }
    entries = static_cast<uint32_t>(total);
    return 0;
}

// The target must already have a block of the right size and its counts, since these determine
// where its lists begin.
int32_t ResMap::Checker::CopyLists(ResMap* to) {
    MemInputBuf buffer(m_bytes + m_typesOffset + kTypesStart, TypesSize() - kTypesStart);
    BinDataReader in(&buffer, GetSwappingEndianizer());
    *to->Start() = m_head;
    // The header of the file replaces the map's own copy, whose offsets may be different.
    to->Header() = m_header;
    ResEntry* entry = to->Entries();
    for (uint32_t i = 0; i < types; ++i) {
        ResType& type = to->Types()[i];
        type.type = in.ReadFourCC();
        type.last = in.ReadInt32();
        type.entriesOffset = in.ReadUInt32();
        // The type still has its stored offset here, which CopyEntries needs to find the source.
        // The target is filled without gaps, in the order of the types, wherever the entries lay
        // before.
        if (const int32_t failed = CopyEntries(type, entry)) return failed;
        entry += type.Count();
    }
    // Check 18 finds entries claimed twice, this one finds entries that no type claims.
    if (m_strict && entries < m_claimed.size()) return 23;
    if (NamesSize()) std::memcpy(to->Names(), m_bytes + m_namesOffset, NamesSize());
    return 0;
}

int32_t ResMap::Checker::CopyEntries(const ResType& type, ResEntry* to) {
    MemInputBuf buffer(m_bytes + m_typesOffset + type.entriesOffset, type.Count() * sizeof(ResEntry));
    BinDataReader in(&buffer, GetSwappingEndianizer());
    // With 2 types an offset of 48 gives (48 - 28) / 20 = 1. Used only by strict checks, for which
    // CheckSpace has ruled out a remainder.
    size_t index = (type.entriesOffset - TypesSize()) / sizeof(ResEntry);
    for (ResEntry* end = to + type.Count(); to != end; ++to) {
        if (m_strict) {
            if (m_claimed[index]) return 18;
            m_claimed[index++] = true;
        }
        to->id = in.Read<int32_t>();
        to->nameOffset = in.Read<int32_t>();
        to->attributes = in.Read<uint32_t>();
        to->dataOffset = in.Read<uint32_t>();
        // The fifth word is skipped: in memory its place tells whether the resource is loaded, and
        // none is yet.
        in.Read<uint32_t>();
        to->resource = 0;
        // Comes before the mask, so that a strict check still sees unknown attributes.
        if (const int32_t failed = CheckEntry(*to)) return failed;
        to->attributes &= kResAttributes & ~kResChanged;  // in a file all data are written
    }
    return 0;
}

int32_t ResMap::Checker::CheckEntry(const ResEntry& entry) const {
    if (m_strict && entry.attributes & ~kResAttributes) return 19;
    if (entry.nameOffset != -1) {
        // As an unsigned number an offset of -2 becomes 4294967294, so one comparison covers both
        // ends.
        const size_t size = NamesSize(), offset = static_cast<uint32_t>(entry.nameOffset);
        if (offset >= size) return 20;
        const uint8_t length = m_bytes[m_namesOffset + offset];
        // The text must end within the names: with size 10 and offset 6 it may have 3 bytes. An
        // entry without a name has the offset -1, never an empty name.
        if (!length || length > size - offset - 1) return 21;
    }
    // Leaves room for the 4 bytes of the resource's size. The subtraction needs a header that has
    // passed Check, where a map implies that dataSize isn't 0.
    if (m_strict && (entry.dataOffset % 4 || entry.dataOffset > m_header.dataSize - 4)) return 22;
    return 0;
}

// After a failure this map is unchanged. failedCheck is 0 when only memory was lacking.
MgErr ResMap::Read(const ResHeader& header, const uint8_t* bytes, size_t size, Validation validation,
                   int32_t* failedCheck) {
    Checker stored(header, bytes, size, validation);
    if ((*failedCheck = stored.CheckLists())) return kErrGeneric;
    // Computed from the counts, since the stored map may have gaps that aren't copied.
    const size_t newSize = kEmptySize + kTypesStart + stored.types * sizeof(ResType) +
                           stored.entries * sizeof(ResEntry) + stored.NamesSize();
    if (newSize >= kLimit) return kErrNoMemory;
    ResMap made;
    made.m_map.Reset(DSNewHandle(newSize));
    if (!made.m_map) return kErrNoMemory;
    made.m_size = static_cast<uint32_t>(newSize);
    made.m_types = stored.types;
    made.m_entries = stored.entries;
    if ((*failedCheck = stored.CopyLists(&made))) return kErrGeneric;
    // Must follow CopyLists, which needs the stored offsets, and precede SortById, which finds the
    // entries by the new ones.
    made.LayOut();
    made.SortById();
    *this = std::move(made);
    return kErrNone;
}

// Fills exactly m_size bytes. The map begins with a copy of the file's header, so the offsets and
// sizes in it must be final before this call.
void ResMap::Write(uint8_t* bytes) const {
    const Head& head = *Start();
    head.header.Write(bytes);
    StaticOutputBuf buffer(bytes + ResHeader::kSize, m_size - ResHeader::kSize);
    BinDataWriter out(&buffer, GetSwappingEndianizer());
    out.WriteBytes(head.reserved, sizeof head.reserved);
    for (uint32_t field : {head.attributes, head.typesOffset, head.namesOffset}) out.WriteUInt32(field);
    // An empty map ends with its head; even the count of types is missing.
    if (!m_types) return;
    out.WriteUInt32(m_types - 1);
    for (const ResType *type = Types(), *end = type + m_types; type != end; ++type) {
        out.WriteFourCC(type->type);
        out.WriteInt32(type->last);
        out.WriteUInt32(type->entriesOffset);
    }
    for (const ResEntry *entry = Entries(), *end = entry + m_entries; entry != end; ++entry) {
        out.Write(entry->id);
        out.Write(entry->nameOffset);
        out.Write(entry->attributes);
        out.Write(entry->dataOffset);
        // The resource field means something only in memory, so 0 is stored for it.
        out.Write(uint32_t{0});
    }
    out.WriteBytes(Names(), NamesSize());
}

ResType* ResMap::FindType(uint32_t type) const {
    for (ResType *found = m_types ? Types() : nullptr, *end = found + m_types; found != end; ++found)
        if (found->type == type) return found;
    return nullptr;
}

// Entries lie in the order of their types, so the first type that ends behind the entry is the
// right one. The entry must belong to this map, or the loop runs past the types.
const ResType* ResMap::TypeOf(const ResEntry* entry) const {
    const ResType* type = Types();
    while (entry >= Entries(type) + type->Count()) ++type;
    return type;
}

ResEntry* ResMap::Entries(const ResType* type) const {
    return reinterpret_cast<ResEntry*>(*m_map.Get() + kEmptySize + type->entriesOffset);
}

// The first entry whose id isn't smaller. Among 1, 3 and 5, the id 4 gives the place of 5, which
// is where Add inserts it.
static ResEntry* LowerBound(ResEntry* entries, uint32_t count, int32_t id) {
    return std::lower_bound(entries, entries + count, id,
                            [](const ResEntry& e, int32_t value) { return e.id < value; });
}

ResEntry* ResMap::Find(uint32_t type, int32_t id) const {
    const ResType* found = FindType(type);
    if (!found) return nullptr;
    ResEntry *entries = Entries(found), *entry = LowerBound(entries, found->Count(), id);
    return entry != entries + found->Count() && entry->id == id ? entry : nullptr;
}

ConstPStr ResMap::Name(const ResEntry* entry) const {
    static constexpr uint8_t kNone = 0;
    return entry->nameOffset == -1 ? &kNone : Names() + entry->nameOffset;
}

// Sorts the entries of each type. Only files of other writers need it.
void ResMap::SortById() {
    for (uint32_t i = 0; i < m_types; ++i) {
        ResEntry *begin = Entries(Types() + i), *end = begin + Types()[i].Count();
        const auto byId = [](const ResEntry& a, const ResEntry& b) { return a.id < b.id; };
        // Stable, so that of several entries with the same id Find returns the one that came first
        // in the file.
        if (!std::is_sorted(begin, end, byId)) std::stable_sort(begin, end, byId);
    }
}

uint32_t ResMap::NamesSize() const {
    return m_types ? m_size - OffsetOf(Names()) : 0;
}
uint32_t ResMap::OffsetOf(const void* place) const {
    return static_cast<uint32_t>(static_cast<const uint8_t*>(place) - *m_map.Get());
}

// The handle must already be large enough; Add enlarges it beforehand. The bytes in the gap keep
// their old values until the caller fills them.
void ResMap::OpenGap(uint32_t offset, uint32_t size) {
    uint8_t* place = *m_map.Get() + offset;
    std::memmove(place + size, place, m_size - offset);
    m_size += size;
}
void ResMap::CloseGap(uint32_t offset, uint32_t size) {
    uint8_t* place = *m_map.Get() + offset;
    std::memmove(place, place + size, m_size - offset - size);
    m_size -= size;
}

// Derives the offsets, the count of types and the map's size from m_size, m_types and the number
// of entries in each type, which must be right by now.
void ResMap::LayOut() {
    Head* head = Start();
    if (m_types) reinterpret_cast<uint32_t*>(Types())[-1] = m_types - 1;
    head->typesOffset = kEmptySize;
    head->namesOffset = NamesSize() ? OffsetOf(Names()) : 0;
    // Without types the file has no map, although the head stays in memory.
    head->header.mapSize = m_types ? m_size : 0;
    std::memcpy(head->header.lineEnd, "\r\n", 2);
    head->header.version = 3;  // the version of older files rises
    // Two types with 3 and 2 entries get the offsets 4 + 2 * 12 = 28 and 28 + 3 * 20 = 88.
    uint32_t offset = kTypesStart + m_types * uint32_t{sizeof(ResType)};
    for (uint32_t i = 0; i < m_types; ++i) {
        Types()[i].entriesOffset = offset;
        offset += Types()[i].Count() * uint32_t{sizeof(ResEntry)};
    }
}

MgErr ResMap::Add(uint32_t type, int32_t id, ConstPStr name, ResEntry** entry) {
    const ResType* found = FindType(type);
    // A new type goes behind the other types, and its entry behind all entries.
    uint32_t typeIndex = m_types, index = m_entries;
    if (found) {
        ResEntry *entries = Entries(found), *place = LowerBound(entries, found->Count(), id);
        if (place != entries + found->Count() && place->id == id) return kErrResCannotAdd;
        typeIndex = static_cast<uint32_t>(found - Types());
        index = static_cast<uint32_t>(place - Entries());
    }
    // With its length byte, so "abc" takes 4 bytes. An empty name is treated like none.
    const uint32_t nameSize = name && *name ? *name + 1u : 0;
    const uint64_t newSize =
        uint64_t{m_size} + (m_types ? 0 : kTypesStart) + (found ? 0 : sizeof(ResType)) + sizeof(ResEntry) + nameSize;
    if (newSize >= kLimit) return kErrNoMemory;
    // The last step that can fail; nothing has changed before it. The block may move, so found
    // serves only as a flag from here on.
    if (const MgErr err = DSSetHandleSize(m_map.Get(), newSize)) return err;

    // From the back, so that the remaining entries keep their places.
    ResEntry made = {id, -1, kResChanged, 0, 0};
    if (nameSize) {
        // The new name follows the present ones. It is copied to its final place at once, and the
        // gaps opened below push the older names right up to it.
        made.nameOffset = static_cast<int32_t>(NamesSize());
        std::memcpy(*m_map.Get() + newSize - nameSize, name, nameSize);
    }
    if (!m_types) OpenGap(kEmptySize, kTypesStart);
    OpenGap(OffsetOf(Entries() + index), sizeof(ResEntry));
    Entries()[index] = made;
    m_entries++;
    if (!found) {
        OpenGap(OffsetOf(Entries()), sizeof(ResType));
        // Starts at -1, for no entries; the increment below makes it 0, which stands for one
        // entry.
        Types()[typeIndex] = {type, -1, 0};
        m_types++;
    }
    Types()[typeIndex].last++;
    m_size += nameSize;
    LayOut();
    *entry = Entries() + index;
    return kErrNone;
}

void ResMap::Remove(const ResEntry* entry) {
    // Must come first, while the entry can still be read. The names lie behind all entries, so the
    // entry doesn't move.
    RemoveName(entry);
    const uint32_t typeIndex = static_cast<uint32_t>(TypeOf(entry) - Types());
    CloseGap(OffsetOf(entry), sizeof(ResEntry));
    m_entries--;
    // The last entry of its type is gone, so the type goes, too.
    if (--Types()[typeIndex].last < 0) {
        CloseGap(OffsetOf(Types() + typeIndex), sizeof(ResType));
        m_types--;
    }
    if (!m_types) {
        // Drops the count of types as well, so that Add can open the space for it again.
        m_size = kEmptySize;
        Header().mapOffset = Header().dataOffset = ResHeader::kSize;
        Header().dataSize = 0;
    }
    LayOut();
    DSSetHandleSize(m_map.Get(), m_size);  // if this fails, the handle just stays larger
}

// Keeps a name that another entry uses, too, also in part.
void ResMap::RemoveName(const ResEntry* entry) {
    if (entry->nameOffset == -1) return;
    const int32_t begin = entry->nameOffset, size = *Name(entry) + 1;
    ResEntry *all = Entries(), *end = all + m_entries;
    for (const ResEntry* other = all; other != end; ++other) {
        if (other == entry || other->nameOffset == -1) continue;
        // A name at 10 with length 3 covers the bytes 10 to 13. Another one at 12, or at 8 with
        // length 2, shares some of them; one at 14, or at 6 with length 3, doesn't.
        if (other->nameOffset < begin + size && other->nameOffset + *Name(other) >= begin) return;
    }
    // Names behind the removed one move up by its size. Entries without a name keep their -1,
    // which is never greater than begin.
    for (ResEntry* other = all; other != end; ++other)
        if (other->nameOffset > begin) other->nameOffset -= size;
    CloseGap(OffsetOf(Names() + begin), static_cast<uint32_t>(size));
}
