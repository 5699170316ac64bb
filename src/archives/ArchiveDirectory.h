// The directory of a VI archive. An archive is a resource file; each file that it holds has an entry here, and
// resources under the entry's id.
#pragma once
#include "mgcore/Endianizer.h"
#include "qxrt/Resources.h"

constexpr uint32_t kShownFlag = 0x10;  // of an entry: menus and palettes show it; lists of the archive have it, too

// One entry: a record within the directory's data, valid until those change their size.
class ArchiveEntry {
public:
    enum Field : size_t {
        kId = 0,
        kVersion = 8,
        kFlags = 12,
        kReserved = 16,
        kReserved2 = 20,
        kModDate = 24,
        kCreationDate = 28
    };

    explicit ArchiveEntry(uint8_t* record = nullptr) : m_record(record) {}
    explicit operator bool() const { return m_record; }
    uint32_t Get(Field field) const { return GetSwappingEndianizer()->Get32(m_record + field); }
    void Set(Field field, uint32_t value) { GetSwappingEndianizer()->Copy32Out(&value, m_record + field); }
    int32_t Id() const { return static_cast<int32_t>(Get(kId)); }
    uint32_t Type() const;     // four characters
    uint32_t Version() const;  // old archives have it in the byte order of the machine that wrote them
    void SetType(uint32_t type);
    PStr Name() const { return m_record + kNameOffset; }
    size_t Size() const { return SizeFor(*Name()); }
    uint8_t* Record() const { return m_record; }
    static constexpr size_t SizeFor(size_t nameLength) { return (kNameOffset + 4 + nameLength) & ~size_t{3}; }

    static constexpr size_t kNameOffset = 32;

private:
    uint8_t* m_record;
};

class ArchiveDirectory {
public:
    // Error() is kErrBadArg for a directory without data, kErrArchiveTooNew for one of a later version and kErrGeneric
    // for a damaged one.
    explicit ArchiveDirectory(uint32_t archive);
    MgErr Error() const { return m_error; }
    int32_t Count() const { return m_count; }

    // for (ArchiveEntry entry = directory.First(); entry; entry = directory.Next(entry))
    ArchiveEntry First() const { return At(kHeaderSize); }
    ArchiveEntry Next(ArchiveEntry entry) const { return At(Offset(entry) + entry.Size()); }
    ArchiveEntry Find(ConstPStr name) const;  // exactly so
    ArchiveEntry Find(int32_t id) const;

    MgErr Append(ConstPStr name, ArchiveEntry* entry);  // with an id of its own; the rest is 0
    MgErr Remove(ArchiveEntry entry);
    MgErr Rename(ArchiveEntry entry, ConstPStr name);
    void Changed() { RChanged(m_data); }  // call it after changing entries

    static constexpr size_t kHeaderSize = 24, kNewSize = 60;
    static UHandle NewData();  // of an empty archive; null when memory runs out

private:
    size_t Offset(ArchiveEntry entry) const { return static_cast<size_t>(entry.Record() - *m_data); }
    ArchiveEntry At(size_t offset) const { return ArchiveEntry(offset < m_end ? *m_data + offset : nullptr); }
    MgErr Check();
    MgErr SetCount(int32_t count);

    UHandle m_data = nullptr;
    size_t m_end = 0;  // of the entries
    int32_t m_count = 0;
    MgErr m_error;
};

// What each entry has besides its file; a type that is missing is no error.
MgErr RemoveEntryResources(uint32_t archive, int32_t id, bool fileStays = false);  // fileStays: the bytes as they are

// kErrNotFound when there is no entry of this name. Outputs may be null.
MgErr GetADEntryInfo(uint32_t archive, ConstPStr name, uint32_t* type, int32_t* id, uint32_t* version);
MgErr GetADEntryFlags(uint32_t archive, ConstPStr name, uint32_t* flags);
MgErr SetADEntryFlags(uint32_t archive, ConstPStr name, uint32_t set, uint32_t clear);
struct ArchivedFileInfo {
    uint32_t type, creator, creationDate, modDate;
};
MgErr GetADEntryFileInfo(uint32_t archive, ConstPStr name, ArchivedFileInfo* info);
// 0 in an entry means the archive's own date.
uint32_t ArchiveEntryDate(uint32_t archive, ArchiveEntry entry, ArchiveEntry::Field field);
