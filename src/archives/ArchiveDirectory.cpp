/*
 * Reads and edits an archive's directory, one block of data with a header and packed entries of
 * varying length. The constructor loads and checks the block, and the walks with First and Next
 * rely on that check. Append, Remove and Rename move bytes within the block and end in SetCount,
 * which fits its size, stores the count and marks the resource as changed. The functions at the
 * end take the archive lock, build a directory for the one call and look an entry up by name.
 */
#include "archives/ArchiveDirectory.h"

#include <algorithm>
#include <cstring>

#include "archives/OpenArchives.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/Strings.h"
#include "qxrt/Errors.h"

// 4 "adir" | 8 i32 version | 20 i32 count | 24 the entries
// An entry: 0 u32 id | 4 type | 8 u32 version | 12 u32 flags | 24 u32 dates | 32 name, filled up to a multiple of 4
constexpr size_t kTag = 4, kVersionOffset = 8, kCount = 20, kType = 4;
constexpr int32_t kDirectoryVersion = 2;
constexpr uint32_t kOldLibraryType = FourCC("\x97LIB"), kLibraryType = FourCC("CLIB");

uint32_t ArchiveEntry::Type() const {
    uint32_t type;
    std::memcpy(&type, m_record + kType, sizeof type);
    // Old archives use another first character for libraries; callers get to see just the new
    // type, and SetType refuses to write the old one.
    return type == kOldLibraryType ? kLibraryType : type;
}

// The top byte must be 1 to 16 and bits 12 to 15 one of four stages, which a word in the wrong
// byte order seldom meets. 0x00802008 fails with a major of 0, but reversed it is 0x08208000, with
// major 8 and stage 8, so Version() returns that. A word that fails both ways is returned as it
// is.
static bool IsVersion(uint32_t word) {
    const uint32_t major = word >> 24, stage = word >> 12 & 15;
    return major >= 1 && major <= 16 && (stage == 2 || stage == 4 || stage == 6 || stage == 8);
}

uint32_t ArchiveEntry::Version() const {
    const uint32_t word = Get(kVersion);
    return !IsVersion(word) && IsVersion(ReverseBytes(word)) ? ReverseBytes(word) : word;
}

void ArchiveEntry::SetType(uint32_t type) {
    if (type == kOldLibraryType) {
        DbgMsg(kDWarn) << "Why are we trying to set this to a bogus type";
        return;
    }
    std::memcpy(m_record + kType, &type, sizeof type);
}

// The count is 0 because the handle comes cleared. Bytes beyond the header are spare: Check()
// ignores what follows the last entry, and the first SetCount() trims it.
UHandle ArchiveDirectory::NewData() {
    UHandle data = DSNewHClr(kNewSize);
    if (!data) return nullptr;
    std::memcpy(*data + kTag, "adir", 4);
    GetSwappingEndianizer()->Copy32Out(&kDirectoryVersion, *data + kVersionOffset);
    return data;
}

// m_data must stay declared before m_error: RGet fills it while m_error is initialized, and a
// later initializer would set it back to null. After an error m_end is 0, so First() gives no
// entry and each Find() comes back empty.
ArchiveDirectory::ArchiveDirectory(uint32_t archive) : m_error(RGet(archive, FourCC("ADir"), 0, &m_data)) {
    if (!m_error) m_error = Check();
    if (m_error) m_end = 0;
}

MgErr ArchiveDirectory::Check() {
    const size_t size = static_cast<size_t>(DSGetHandleSize(m_data));
    if (!size) return kErrBadArg;
    if (size < kHeaderSize) return kErrGeneric;
    if (static_cast<int32_t>(GetSwappingEndianizer()->Get32(*m_data + kVersionOffset)) > kDirectoryVersion)
        return kErrArchiveTooNew;
    const int32_t count = static_cast<int32_t>(GetSwappingEndianizer()->Get32(*m_data + kCount));
    if (count < 0) return kErrGeneric;
    m_end = kHeaderSize;
    for (; m_count < count; m_count++) {
        // Size() reads the length byte at offset 32, so the smallest entry, 36 bytes, must fit
        // before it is called. The second test covers the name. m_end never passes size, so the
        // subtraction can't wrap.
        if (size - m_end < ArchiveEntry::SizeFor(0)) return kErrGeneric;
        const size_t length = ArchiveEntry(*m_data + m_end).Size();
        if (size - m_end < length) return kErrGeneric;
        m_end += length;
    }
    return kErrNone;
}

// Of entries with the same name, the first one wins. An entry that converts to false means none
// was found.
ArchiveEntry ArchiveDirectory::Find(ConstPStr name) const {
    for (ArchiveEntry entry = First(); entry; entry = Next(entry))
        if (!PStrCmp(entry.Name(), name)) return entry;
    return ArchiveEntry();
}

ArchiveEntry ArchiveDirectory::Find(int32_t id) const {
    for (ArchiveEntry entry = First(); entry; entry = Next(entry))
        if (entry.Id() == id) return entry;
    return ArchiveEntry();
}

// Callers set m_end first, as the new size comes from it. The data may move here, so entries and
// pointers taken before are no longer valid. If resizing fails, the stored count stays as it was.
MgErr ArchiveDirectory::SetCount(int32_t count) {
    if (const MgErr err = DSSetHandleSize(m_data, m_end)) return err;
    m_count = count;
    GetSwappingEndianizer()->Copy32Out(&m_count, *m_data + kCount);
    Changed();
    return kErrNone;
}

MgErr ArchiveDirectory::Append(ConstPStr name, ArchiveEntry* added) {
    int32_t id = 0;
    // The new id is one above the highest in use, and 1 in an empty directory. The id of a removed
    // entry can come back if it was the highest, so its resources should be gone by then.
    for (ArchiveEntry entry = First(); entry; entry = Next(entry)) id = std::max(id, entry.Id());
    if (id == INT32_MAX) return kErrResCannotAdd;
    const size_t size = ArchiveEntry::SizeFor(*name), start = m_end;
    m_end += size;
    if (const MgErr err = SetCount(m_count + 1)) {
        m_end = start;
        return err;
    }
    *added = ArchiveEntry(*m_data + start);
    // Clears the fields and the filling after the name. A name of 5 characters takes 32 + 1 + 5 =
    // 38 bytes, filled up to 40.
    std::memset(added->Record(), 0, size);
    std::memcpy(added->Name(), name, 1 + size_t{*name});
    added->Set(ArchiveEntry::kId, static_cast<uint32_t>(id + 1));
    return kErrNone;
}

MgErr ArchiveDirectory::Remove(ArchiveEntry entry) {
    const size_t start = Offset(entry), size = entry.Size();
    // Closes the gap, so an entry held for a later file now points at the wrong bytes.
    std::memmove(*m_data + start, *m_data + start + size, m_end - start - size);
    m_end -= size;
    return SetCount(m_count - 1);
}

MgErr ArchiveDirectory::Rename(ArchiveEntry entry, ConstPStr name) {
    const size_t start = Offset(entry), before = entry.Size(), size = ArchiveEntry::SizeFor(*name), end = m_end;
    // Growing comes before moving, so that the tail has room, and record is computed afterwards
    // because the data may have moved. From 3 to 5 characters an entry grows from 36 to 40 bytes
    // and all after it move by 4. A shorter name moves them down first, and SetCount() then cuts
    // the end. The fields before the name are kept.
    if (size > before)
        if (const MgErr err = DSSetHandleSize(m_data, end + size - before)) return err;
    uint8_t* const record = *m_data + start;
    std::memmove(record + size, record + before, end - start - before);
    std::memset(record + ArchiveEntry::kNameOffset, 0, size - ArchiveEntry::kNameOffset);
    std::memcpy(record + ArchiveEntry::kNameOffset, name, 1 + size_t{*name});
    m_end = end + size - before;
    return SetCount(m_count);
}

MgErr RemoveEntryResources(uint32_t archive, int32_t id, bool fileStays) {
    static constexpr char kTypes[][5] = {"STR#", "STRG", "ICON", "icl8", "CONP", "CPC2", "CPD2", "CPTM", "CPCT",
                                         "CPDI", "HLPP", "HLPT", "TITL", "ZCRF", "CPRF", "UCRF", "HLPX"};
    for (const auto& type : kTypes) {
        UHandle data = nullptr;
        // Only the uncompressed bytes are spared; compressed forms are removed even when fileStays
        // is set.
        if (fileStays && FourCC(type) == FourCC("UCRF")) continue;
        MgErr err = RGet(archive, FourCC(type), id, &data);
        if (err == kErrNotInFile) continue;
        if (!err) err = RRemove(data, archive);
        if (err) return err;
        // Once removed from the archive, the handle is ours to dispose of. A failure returns at
        // once, and types handled before it stay removed.
        DSDisposeHandle(data);
    }
    return kErrNone;
}

uint8_t* GetADEntryForName(uint32_t archive, ConstPStr name) {
    const ArchiveLock lock;
    // Null when the name is missing or the directory can't be read. The record lies within the
    // directory's data, and the lock ends with this call.
    return ArchiveDirectory(archive).Find(name).Record();
}
MgErr GetADEntryInfo(uint32_t archive, ConstPStr name, uint32_t* type, int32_t* id, uint32_t* version) {
    const ArchiveLock lock;
    if (id) *id = -1;
    const ArchiveEntry entry = ArchiveDirectory(archive).Find(name);
    if (!entry) return kErrNotFound;
    if (type) *type = entry.Type();
    if (id) *id = entry.Id();
    // This is the stored word; only ArchiveEntry::Version() also tries the reversed byte order.
    if (version) *version = entry.Get(ArchiveEntry::kVersion);
    return kErrNone;
}

MgErr GetADEntryFlags(uint32_t archive, ConstPStr name, uint32_t* flags) {
    const ArchiveLock lock;
    const ArchiveEntry entry = ArchiveDirectory(archive).Find(name);
    if (!entry) return kErrNotFound;
    *flags = entry.Get(ArchiveEntry::kFlags);
    return kErrNone;
}

MgErr SetADEntryFlags(uint32_t archive, ConstPStr name, uint32_t set, uint32_t clear) {
    const ArchiveLock lock;
    ArchiveDirectory directory(archive);
    ArchiveEntry entry = directory.Find(name);
    if (!entry) return kErrNotFound;
    // Clearing comes last, so a bit given in both set and clear ends up as 0.
    entry.Set(ArchiveEntry::kFlags, (entry.Get(ArchiveEntry::kFlags) | set) & ~clear);
    directory.Changed();
    return kErrNone;
}

// The flag passed on picks the archive's creation date; for any other field it is false.
uint32_t ArchiveEntryDate(uint32_t archive, ArchiveEntry entry, ArchiveEntry::Field field) {
    const uint32_t date = entry.Get(field);
    return date ? date : DateOfOpenArchive(archive, field == ArchiveEntry::kCreationDate);
}

MgErr GetADEntryFileInfo(uint32_t archive, ConstPStr name, ArchivedFileInfo* info) {
    const ArchiveLock lock;
    const ArchiveEntry entry = ArchiveDirectory(archive).Find(name);
    if (!entry) return kErrNotFound;
    *info = {entry.Type(), kArchiveCreator, ArchiveEntryDate(archive, entry, ArchiveEntry::kCreationDate),
             ArchiveEntryDate(archive, entry, ArchiveEntry::kModDate)};
    return kErrNone;
}
