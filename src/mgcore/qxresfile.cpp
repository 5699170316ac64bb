/*
 * Keeps the resources of an open file in a map of types and entries, and loads an entry's data
 * when somebody first asks for it. Methods such as Get and Add run their work through WhenOpen,
 * and the helpers whose names end in Locked rely on the mutex it holds. A loaded entry stores a
 * cookie that leads to its QXResource, which owns the data and points back to its file. Handles
 * given out are entered in gResHandles, so that a bare handle leads back to its resource. Edits
 * set marks in the map, and Close and RUpdateFile then pass them to UpdateLocked.
 */
#include "mgcore/qxresfile.h"

#include <unistd.h>

#include <algorithm>
#include <cstring>
#include <string>

#include "mgcore/DebugStream.h"
#include "mgcore/Endianizer.h"
#include "mgcore/FileManager.h"
#include "mgcore/QXExcept.h"
#include "mgcore/ResFileFactory.h"
#include "mgcore/ResFileIO.h"
#include "mgcore/ResList.h"
#include "qxrt/Errors.h"
#include "qxrt/Files.h"
#include "qxrt/Strings.h"

ThMutex gResFileMutex;
ResHandleTable gResHandles;
bool gUseWeakRsrcFileValidation;

// The open test and the work happen under one lock, so another thread can't close the file between
// them.
template <class Work>
MgErr QXResFile::WhenOpen(Work work) {
    QuietLock lock(gResFileMutex);
    if (!m_isOpen) return kErrWrongFileType;
    return TryMgErr(work);
}

// Finds a read-only file within a larger one, whose last 4 bytes tell its place.
static bool FindEmbedded(const ResFileIO& io, uint64_t fileSize, ResHeader* header) {
    uint8_t bytes[ResHeader::kSize];
    if (!io.IsReadOnly() || io.Read(fileSize - 4, bytes, 4)) return false;
    // The number at the end is the position of the inner header, counted from the start of the
    // outer file.
    const uint32_t base = GetSwappingEndianizer()->Get32(bytes);
    if (io.Read(base, bytes, sizeof bytes)) return false;
    header->Read(bytes);
    // The inner file's offsets count from its own start, so both are moved by base: with base
    // 1000, a mapOffset of 200 becomes 1200. A sum beyond 32 bits becomes UINT32_MAX, because a
    // wrapped one would be a small offset that looks valid.
    for (uint32_t* offset : {&header->mapOffset, &header->dataOffset})
        if (__builtin_add_overflow(*offset, base, offset)) *offset = UINT32_MAX;
    return header->IsRecognised();
}

MgErr QXResFile::ReadRsrcHeader(const ResFileIO& io, ResHeader* header) {
    uint8_t bytes[ResHeader::kSize];
    uint64_t fileSize = 0;
    if (const MgErr err = io.GetSize(&fileSize)) return err;
    if (const MgErr err = io.Read(0, bytes, sizeof bytes)) return err;
    header->Read(bytes);
    // FindEmbedded fills the same header again. Its offsets then count from the start of the outer
    // file, which is why they can be checked against the full fileSize below.
    if (!header->IsRecognised() && !FindEmbedded(io, fileSize, header)) return kErrWrongFileType;
    if (header->version > 3) return kErrTooNew;
    if (gUseWeakRsrcFileValidation) return kErrNone;
    const int32_t failed = header->Check(fileSize);
    if (!failed) return kErrNone;
    DbgMsg(kDWarn) << "QXResFile::ReadRsrcHeader: header validationErr=" << failed;
    return kErrGeneric;
}

// Finds a name for the warning in ReadMap through the link that /proc keeps for an open
// descriptor. readlink writes no final zero, so the string is made from the returned length. A
// failure gives an empty name.
static std::string NameOf(const ResFileIO& io) {
    if (!io.GetFile()) return "memory image";
    char text[4096];
    const std::string link = "/proc/self/fd/" + std::to_string(FDescriptor(io.GetFile()));
    const ssize_t length = readlink(link.c_str(), text, sizeof text);
    return length > 0 ? std::string(text, static_cast<size_t>(length)) : "";
}

// Uses nothing but its arguments and the validation flag, which lets Open call it before it takes
// the mutex.
MgErr QXResFile::ReadMap(const ResFileIO& io, ResMap* map) {
    ResHeader header;
    uint64_t fileSize = 0;
    if (const MgErr err = ReadRsrcHeader(io, &header)) return err;
    if (const MgErr err = io.GetSize(&fileSize)) return err;
    // A header with a map size of zero stands for a file without resources, not for a damaged one.
    if (!header.mapSize) return map->MakeEmpty(header);
    // The second test subtracts instead of adding, so no 32-bit sum can wrap. In a file of 1000
    // bytes, a map of 200 bytes at offset 900 fails, as 200 is more than the 100 bytes left. Weak
    // validation skips the header's Check, so this test has to stand here as well.
    if (header.mapOffset > fileSize || header.mapSize > fileSize - header.mapOffset) return kErrEOF;

    // A direct view saves a copy. Without one the map is read into a block that goes away with
    // this function, so the finished map must not point into these bytes.
    const uint8_t* bytes = io.View(header.mapOffset, header.mapSize);
    AutoDSPtr<> copy;
    if (!bytes) {
        copy.Reset(DSNewPtr(header.mapSize));
        if (!copy) return kErrNoMemory;
        if (const MgErr err = io.Read(header.mapOffset, copy.Get(), header.mapSize)) return err;
        bytes = copy.Get();
    }
    // Read once, so that the mode given to the map and the choice of error code below agree.
    const bool weak = gUseWeakRsrcFileValidation;
    int32_t failed = 0;
    const MgErr err = map->Read(header, bytes, header.mapSize, weak ? ResMap::kWeak : ResMap::kStrict, &failed);
    // A value of 0 means that no validation rule was broken; err is then passed on as it is, since
    // it can report other trouble.
    if (!failed) return err;
    if (failed == ResMap::kHeadersDiffer) DbgMsg(kDWarn) << "QXResFile::VerifyRsrcHeaderAgreement: no agreement;";
    // Weak mode tells types or names beyond the map from other failures by kErrIO. Strict mode has
    // one code for all of them and logs the number and the file's name instead.
    if (weak) return failed == ResMap::kTypesBeyondMap || failed == ResMap::kNamesBeyondMap ? kErrIO : kErrGeneric;
    DbgMsg(kDWarn) << "QXResFile::Open: map validation failure " << failed << " for \"" << NameOf(io).c_str() << "\"";
    return kErrGeneric;
}

// The caller keeps io until m_io.reset, which comes after the last error return. Since the map is
// read before the lock is taken, two threads can get that far for one object; the second then
// finds m_isOpen set and fails.
MgErr QXResFile::Open(ResFileIO* io) {
    ResMap map;  // read without the lock: reports about a file go to receivers that may use other files
    if (const MgErr err = TryMgErr([&] { return ReadMap(*io, &map); })) return err;
    QuietLock lock(gResFileMutex);
    if (m_isOpen) return kErrGeneric;
    m_map = std::move(map);
    // Replaces the attributes that came with the map, so a newly opened file has no changed mark.
    // CheckWritableLocked relies on the read-only mark set here.
    m_map.Attributes() = io->IsReadOnly() ? kResMapReadOnly : 0;
    // The result isn't needed: where View gives no pointer later, LoadLocked reads the data into a
    // handle.
    if (io->IsReadOnly()) io->Map(m_map.Header().dataOffset, m_map.Header().dataSize);
    m_io.reset(io);
    m_isOpen = true;
    return kErrNone;
}

MgErr QXResFile::OpenNew(uint32_t creator, uint32_t fileType) {
    QuietLock lock(gResFileMutex);
    if (m_isOpen) return kErrGeneric;
    // An exception from either allocation becomes a code. m_isOpen is still false then, so another
    // call can start again and replaces m_io.
    const MgErr err = TryMgErr([&] {
        m_io = std::make_unique<ResFileIO>();
        return m_map.MakeEmpty(ResHeader::New(fileType, creator));
    });
    if (err) {
        DbgMsg(kDWarn) << "Cannot allocate resource map handle";
        return err;
    }
    m_isOpen = true;
    return kErrNone;
}

// Returns a copy, which stays valid after the mutex is released.
ResHeader QXResFile::GetHeader() const {
    QuietLock lock(gResFileMutex);
    return m_map.Header();
}

// Works in three steps and releases the mutex between them. EndSharing has to run without it,
// because the share table's mutex must be locked first. If the update fails, the file stays open
// and keeps its changes.
MgErr QXResFile::Close() {
    bool maybeShared = false;
    const MgErr notOpen = WhenOpen([&]() -> MgErr {
        // A writable file or a memory image skips EndSharing.
        maybeShared = m_io->IsReadOnly() && m_io->GetFile();
        return kErrNone;
    });
    if (notOpen) return notOpen;
    if (const MgErr err = maybeShared ? ResFileFactory::EndSharing(this) : MgErr{kErrNone}) return err;
    // WhenOpen tests m_isOpen again, since another thread may have closed the file while the mutex
    // was free.
    return WhenOpen([&]() -> MgErr {
        if (const MgErr err = UpdateLocked()) return err;
        DisposeLocked();
        return kErrNone;
    });
}

QXResFile::~QXResFile() {
    // Called before the lock below, because Close has to enter EndSharing without the mutex. A
    // destructor can't report the error, so it is dropped.
    Close();
    QuietLock lock(gResFileMutex);
    if (m_isOpen) DisposeLocked();  // its changes could not be written
}

// The order matters: unloading needs the entries and the jar, and mapped resources point into
// memory of m_io, so m_io goes last. Resource pointers that callers still hold become invalid,
// except those of detached resources, which no entry leads to any more.
void QXResFile::DisposeLocked() {
    for (ResEntry *entry = m_map.Count() ? m_map.Entries() : nullptr, *end = entry + m_map.Count(); entry != end;
         ++entry)
        UnloadLocked(entry);
    m_resources.Dispose();
    m_map.Dispose();
    m_io.reset();
    m_isOpen = false;
}

// Stored data: u32 size | the bytes | zeros up to a multiple of 4
MgErr QXResFile::StoredSizeLocked(const ResEntry* entry, uint32_t* size) const {
    // Offsets of entries count from the start of the data area. The sums are made in 64 bits and
    // can't wrap. With a dataSize of 100 and an offset of 80, a stored size of 16 ends exactly at
    // 100 and is accepted, while 17 gives kErrEOF.
    const ResHeader& header = m_map.Header();
    const uint64_t offset = entry->dataOffset;
    uint8_t bytes[4];
    if (offset + 4 > header.dataSize) return kErrEOF;
    if (const MgErr err = m_io->Read(header.dataOffset + offset, bytes, 4)) return err;
    *size = GetSwappingEndianizer()->Get32(bytes);
    return offset + 4 + *size > header.dataSize ? kErrEOF : kErrNone;
}

QXResource* QXResFile::LoadedLocked(const ResEntry* entry) const {
    QXResource* resource = nullptr;
    // A cookie of 0 marks an entry whose resource isn't loaded.
    if (entry->resource) m_resources.GetCookieInfo(entry->resource, &resource);
    return resource;
}

// An entry has at most one QXResource at a time: if it is loaded already, the same object is
// returned, so repeated calls of Get share it.
MgErr QXResFile::LoadLocked(ResEntry* entry, QXResource** resource) {
    if ((*resource = LoadedLocked(entry))) return kErrNone;
    uint32_t size = 0;
    if (const MgErr err = StoredSizeLocked(entry, &size)) return err;
    // The 4 skips the stored size. With data at 1000 and an entry at 80, the bytes start at 1084.
    const uint64_t offset = uint64_t{m_map.Header().dataOffset} + entry->dataOffset + 4;
    // Views serve read-only files alone. Data of a writable file must be in a handle of their own,
    // as ReplaceLocked resizes and overwrites them.
    const uint8_t* view = m_io->IsReadOnly() ? m_io->View(offset, size) : nullptr;
    std::unique_ptr<ResourceData> data;
    if (view) {
        data = std::make_unique<MappedResource>(view, size);
    } else {
        AutoDSHandle<> handle(DSNewHandle(size));
        if (!handle) return kErrNoMemory;
        if (const MgErr err = m_io->Read(offset, *handle, size)) return err;
        data = std::make_unique<DSHandleResource>(handle.Get());
        // Given up only after the new object holds it; if make_unique throws, the AutoDSHandle
        // still frees it.
        handle.Release();
    }
    return RegisterLocked(entry, &data, resource);
}

// Takes the data over if it succeeds.
MgErr QXResFile::RegisterLocked(ResEntry* entry, std::unique_ptr<ResourceData>* data, QXResource** resource) {
    // The jar is made when the first resource needs it.
    if (!m_resources.IsValid() && m_resources.Create()) return kErrNoMemory;
    std::unique_ptr<QXResource> made(new (std::nothrow) QXResource(this, m_map.TypeOf(entry)->type, entry->id));
    if (!made) return kErrNoMemory;
    made->m_cookie = m_resources.NewCookie(made.get());
    if (!made->m_cookie) return kErrNoMemory;
    // Nothing can fail from here on. After an earlier return the caller still has its data, and
    // the entry has no cookie.
    made->m_data = std::move(*data);
    entry->resource = made->m_cookie;
    *resource = made.release();
    return kErrNone;
}

// The handle leaves the table before the data are destroyed. Otherwise gResHandles would lead from
// a freed handle to a deleted object.
void QXResFile::UnloadLocked(ResEntry* entry) {
    QXResource* resource = LoadedLocked(entry);
    if (!resource) return;
    resource->ForgetHandleLocked();
    m_resources.DisposeCookie(entry->resource);
    entry->resource = 0;
    delete resource;
}

// Entries of one type are sorted by id, except in files of other writers.
ResEntry* QXResFile::EntryOfLocked(const QXResource* resource) const {
    if (!m_isOpen) return nullptr;
    ResEntry* entry = m_map.Find(resource->m_type, resource->m_id);
    // The cookie decides, as Find can meet another entry with the same type and id. If it does, or
    // finds nothing because the ids aren't sorted, the loop below looks through the whole map.
    if (entry && entry->resource == resource->m_cookie) return entry;
    entry = m_map.Count() ? m_map.Entries() : nullptr;
    for (const ResEntry* end = entry + m_map.Count(); entry != end; ++entry)
        if (entry->resource == resource->m_cookie) return entry;
    return nullptr;
}

// The result is cleared before the file is tested, so the caller gets null from a closed file too.
MgErr QXResFile::Get(uint32_t type, int32_t id, Resource** resource) {
    *resource = nullptr;
    return WhenOpen([&] { return GetLocked(m_map.Find(type, id), resource); });
}

MgErr QXResFile::GetLocked(ResEntry* entry, Resource** resource) {
    if (!entry) return kErrNotInFile;
    QXResource* loaded = nullptr;
    const MgErr err = LoadLocked(entry, &loaded);
    *resource = loaded;
    return err;
}

// An absent resource is reported twice, by *has being 0 and by kErrNotInFile.
MgErr QXResFile::Has(uint32_t type, int32_t id, int32_t* has) {
    *has = 0;
    return WhenOpen([&]() -> MgErr {
        *has = m_map.Find(type, id) != nullptr;
        if (!*has) return kErrNotInFile;
        return kErrNone;
    });
}

// Compares the names of one type in map order, so the first of several equal names wins. An
// unknown type gives an empty range and ends in kErrNotInFile.
MgErr QXResFile::GetNamed(uint32_t type, ConstPStr name, Resource** resource) {
    *resource = nullptr;
    return WhenOpen([&]() -> MgErr {
        const ResType* found = m_map.FindType(type);
        ResEntry* entry = found ? m_map.Entries(found) : nullptr;
        for (const ResEntry* end = entry + (found ? found->Count() : 0); entry != end; ++entry)
            if (PStrEqual(m_map.Name(entry), name)) return GetLocked(entry, resource);
        return kErrNotInFile;
    });
}

// Looks at the cookie and loads nothing. An entry that isn't loaded gives 0 with kErrNone, a
// missing one 0 with kErrNotInFile.
MgErr QXResFile::IsLoaded(uint32_t type, int32_t id, uint8_t* loaded) {
    *loaded = 0;
    return WhenOpen([&]() -> MgErr {
        const ResEntry* entry = m_map.Find(type, id);
        *loaded = entry && entry->resource;
        if (!entry) return kErrNotInFile;
        return kErrNone;
    });
}

// Loads the list if necessary and returns a pointer into its bytes, not a copy. The pointer is
// good while the resource stays loaded and its data are not changed.
MgErr QXResFile::GetIndPStrPtr(PStr* string, int32_t id, int32_t index, uint32_t listType) {
    *string = nullptr;
    return WhenOpen([&]() -> MgErr {
        Resource* list = nullptr;
        if (const MgErr err = GetLocked(m_map.Find(listType, id), &list)) return err;
        const uint8_t* found = nullptr;
        const MgErr err = FindPStrInList(list->DataPtr(), list->DataSize(), index, &found);
        *string = const_cast<PStr>(found);
        return err;
    });
}

MgErr QXResFile::FindByHandle(UHandle handle, Resource** resource) {
    *resource = nullptr;
    QuietLock lock(gResFileMutex);
    // Tests the map instead of m_isOpen, so a file without a map gives kErrNotInFile here and not
    // kErrWrongFileType.
    if (!m_map.IsMade()) {
        DbgMsg(kDWarn) << "FindRsrcListFromHandle - Resource map is NULL, m_isOpen = " << m_isOpen
                       << "theResource = " << DbgFmtPtr(handle);
        return kErrNotInFile;
    }
    QXResource* found = gResHandles.Find(handle);
    // The table serves all files, so a resource found in it may belong to another one.
    if (!found || found->m_file != this) return kErrNotInFile;
    *resource = found;
    return kErrNone;
}

Resource* QXResFile::FindInAnyFile(UHandle handle) {
    QXResource* found = nullptr;
    // This first try does without the mutex. If TryFind returns false, the search is repeated
    // under the lock.
    if (gResHandles.TryFind(handle, &found)) return found;
    QuietLock lock(gResFileMutex);
    return gResHandles.Find(handle);
}

MgErr QXResFile::CheckWritableLocked() {
    if (m_map.Attributes() & kResMapReadOnly) return kErrNoPermission;
    return kErrNone;
}

// The mark on the entry says that its data changed, and it makes Release and Detach refuse. Add,
// Remove and SetAttrs mark the map alone.
void QXResFile::MarkChangedLocked(ResEntry* entry) {
    entry->attributes |= kResChanged;
    m_map.Attributes() |= kResMapChanged;
}

MgErr QXResFile::AddCopy(const void* bytes, uint32_t size, uint32_t type, int32_t id, ConstPStr name) {
    AutoDSHandle<> copy(DSNewHandle(size));
    if (!copy) return kErrNoMemory;
    if (size) std::memcpy(*copy, bytes, size);
    const MgErr err = Add(copy.Get(), type, id, name);
    // Add keeps the handle on success and disposes it itself for a read-only file. In both cases
    // it must be let go here, or it would be freed twice. After other errors the AutoDSHandle
    // frees it.
    if (!err || err == kErrNoPermission) copy.Release();
    return err;
}

MgErr QXResFile::Add(UHandle handle, uint32_t type, int32_t id, ConstPStr name) {
    return WhenOpen([&]() -> MgErr {
        if (!handle) return kErrResCannotAdd;
        if (const MgErr err = DSCheckHandle(handle)) {
            DbgMsg(kDWarn) << "RAdd of non-DS Handle";
            return err;
        }
        if (DSGetHandleSize(handle) >= ResHeader::kLimit) return kErrResCannotAdd;
        if (gResHandles.Find(handle)) return kErrResCannotAdd;  // two resources would free the handle
        // This error uses up the handle, while the errors above leave it with the caller. AddCopy
        // depends on the difference.
        if (const MgErr err = CheckWritableLocked()) {
            DSDisposeHandle(handle);
            return err;
        }
        return AddLocked(handle, type, id, name);
    });
}

MgErr QXResFile::AddLocked(UHandle handle, uint32_t type, int32_t id, ConstPStr name) {
    std::unique_ptr<ResourceData> data = std::make_unique<DSHandleResource>(handle);
    ResEntry* entry = nullptr;
    QXResource* resource = nullptr;
    MgErr err = m_map.Add(type, id, name, &entry);
    if (!err) err = RegisterLocked(entry, &data, &resource);
    // Called for its effect: it enters the handle in gResHandles, so that FindByHandle finds it
    // and a second Add of the same handle is refused.
    if (!err && !resource->GetHandleLocked()) err = kErrNoMemory;
    if (!err) {
        m_map.Attributes() |= kResMapChanged;
        return kErrNone;
    }
    // The handle still belongs to the caller.
    if (resource) resource->m_data->Forget();
    // RegisterLocked moves the data only if it succeeds, so the handle is either in the resource
    // or still in data. Its holder must forget it before it is destroyed.
    if (data) data->Forget();
    if (entry) {
        // Needs the cookie in the entry and therefore comes before Remove. It does nothing if no
        // resource was registered.
        UnloadLocked(entry);
        m_map.Remove(entry);
    }
    return err;
}

MgErr QXResFile::ReplaceFromPtr(const void* bytes, uint32_t size, uint32_t type, int32_t id) {
    return WhenOpen([&] { return ReplaceLocked(bytes, size, type, id); });
}

// The bytes are copied, so the handle stays with the caller, unlike in Add.
MgErr QXResFile::ReplaceFromHandle(UHandle handle, uint32_t type, int32_t id) {
    if (DSCheckHandle(handle) || DSGetHandleSize(handle) >= ResHeader::kLimit) return kErrResCannotAdd;
    return ReplaceFromPtr(*handle, static_cast<uint32_t>(DSGetHandleSize(handle)), type, id);
}

MgErr QXResFile::ReplaceLocked(const void* bytes, uint32_t size, uint32_t type, int32_t id) {
    if (const MgErr err = CheckWritableLocked()) return err;
    ResEntry* entry = m_map.Find(type, id);
    QXResource* resource = nullptr;
    if (!entry || LoadLocked(entry, &resource)) return kErrResCannotAdd;
    UHandle handle = resource->GetHandleLocked();
    if (!handle) return kErrResCannotAdd;
    // The bytes may be a part of the resource.
    if (size > resource->DataSize() && DSSetHandleSize(handle, size)) return kErrResCannotAdd;
    if (size) std::memmove(*handle, bytes, size);
    // Growing comes before the copy and shrinking after it. If a resource of 100 bytes is replaced
    // by its own 20 bytes from offset 60, they are moved to the front first; shrinking earlier
    // would have cut them off.
    DSSetHandleSize(handle, size);
    MarkChangedLocked(entry);
    return kErrNone;
}

MgErr QXResFile::Remove(Resource* resource) {
    return WhenOpen([&]() -> MgErr {
        if (const MgErr err = CheckWritableLocked()) return err;
        ResEntry* entry = EntryOfLocked(static_cast<QXResource*>(resource));
        if (!entry) return kErrNotInFile;
        if (entry->attributes & kResProtected) return kErrNoPermission;
        // Deletes the object, so the caller's pointer is dead after a successful Remove.
        UnloadLocked(entry);
        m_map.Remove(entry);
        m_map.Attributes() |= kResMapChanged;
        return kErrNone;
    });
}

MgErr QXResFile::Count(uint32_t type, int32_t* count) {
    *count = 0;
    return WhenOpen([&]() -> MgErr {
        // The field last is the index of the type's last entry, so 2 means three entries. An
        // unknown type counts as 0 and is no error.
        if (const ResType* found = m_map.FindType(type)) *count = found->last + 1;
        return kErrNone;
    });
}

MgErr QXResFile::CountTypes(int32_t* count) {
    *count = 0;
    return WhenOpen([&]() -> MgErr {
        *count = static_cast<int32_t>(m_map.CountTypes());
        return kErrNone;
    });
}

MgErr QXResFile::GetInd(uint32_t type, int32_t index, Resource** resource) {
    *resource = nullptr;
    return WhenOpen([&]() -> MgErr {
        const ResType* found = m_map.FindType(type);
        // Indexes start at 1. With last equal to 2, the indexes 1 to 3 are accepted and 4 is
        // refused.
        if (!found || index < 1 || index - 1 > found->last) return kErrNotInFile;
        return GetLocked(m_map.Entries(found) + index - 1, resource);
    });
}

MgErr QXResFile::GetIndType(uint32_t* type, int32_t index) {
    *type = 0;
    return WhenOpen([&]() -> MgErr {
        // The test for less than 1 comes first, so the cast doesn't turn a negative index into a
        // large one.
        if (index < 1 || static_cast<uint32_t>(index) > m_map.CountTypes()) return kErrNotInFile;
        *type = m_map.Types()[index - 1].type;
        return kErrNone;
    });
}

int32_t QXResFile::UniqueID(uint32_t type) {
    static constexpr int32_t kFirst = 128, kEnd = 134217728;
    static int32_t next = kFirst;  // shared by all files, and guarded by their mutex
    int32_t id = 0;
    const MgErr err = WhenOpen([&]() -> MgErr {
        // An empty map has no id in use, so the first one will do, and the shared counter stays as
        // it is.
        if (!m_map.Count()) {
            id = kFirst;
            return kErrNone;
        }
        // The search starts at the counter, which then moves by one and not to the id found. If
        // next is 128 and the type has 128 and 129, the result is 130 and next becomes 129. The id
        // isn't reserved: until it is added, another call can return it again. A result of 0 means
        // that the search reached kEnd.
        id = next;
        while (id < kEnd && m_map.Find(type, id)) id++;
        if (id == kEnd) id = 0;
        next = next < kFirst || next + 1 >= kEnd ? kFirst : next + 1;
        return kErrNone;
    });
    return err ? err : id;
}

MgErr QXResFile::GetFileAttrs(uint32_t* attributes) {
    *attributes = 0;
    return WhenOpen([&]() -> MgErr {
        *attributes = m_map.Attributes();
        return kErrNone;
    });
}

MgErr QXResFile::RSetFileAttrs(uint32_t attributes) {
    return WhenOpen([&]() -> MgErr {
        if (attributes & ~kResMapAttributes) return kErrBadArg;  // a file with other attributes could not be opened
        if (const MgErr err = CheckWritableLocked()) {
            DbgMsg(kDWarn) << "Tried to call RSetFileAttrs on a readonly file";
            return err;
        }
        // Replaces the whole word, so attributes without kResMapChanged clear that mark.
        // QXResource::SetAttrs, in contrast, keeps the mark of its entry.
        m_map.Attributes() = attributes;
        return kErrNone;
    });
}

MgErr QXResFile::RPreAllocFile(uint32_t size) {
    return WhenOpen([&]() -> MgErr {
        if (const MgErr err = CheckWritableLocked()) {
            DbgMsg(kDWarn) << "Tried to call RPreAllocFile on a readonly file";
            return err;
        }
        uint64_t old = 0;
        if (const MgErr err = m_io->GetSize(&old)) return err;
        if (const MgErr err = m_io->Reserve(old + size)) return err;
        // If flushing fails, the file goes back to its former length. NoteState follows in both
        // cases, as the file has been touched.
        const MgErr err = m_io->Flush();
        if (err) m_io->SetSize(old);
        m_io->NoteState();
        return err;
    });
}

// Hands the image over once; a second call finds it no longer owned and gives kErrGeneric. Pending
// changes aren't written into it first, as RGetMemFileHandle does.
MgErr QXResFile::TakeMemImage(UHandle* image) {
    *image = nullptr;
    return WhenOpen([&]() -> MgErr {
        if (!m_io->OwnsImage()) return kErrGeneric;
        m_io->SetOwnsImage(false);
        *image = m_io->GetImage();
        return kErrNone;
    });
}

MgErr QXResFile::RGetModDate(Path path, uint32_t* date, int32_t* readOnly) {
    if (!date) {
        DbgMsg(kDWarn) << "QXResFile::RGetModDate modDate is NULL";
        return kErrBadArg;
    }
    return WhenOpen([&]() -> MgErr {
        // A memory image has no date in a file system and reports 0. The caller may pass null for
        // readOnly.
        if (m_io->GetFile()) return FGetFileModDate(path, m_io->GetFile(), date, readOnly);
        *date = 0;
        if (readOnly) *readOnly = m_io->IsReadOnly();
        return kErrNone;
    });
}

MgErr QXResFile::RUpdateFile() {
    return WhenOpen([&] { return UpdateLocked(); });
}

MgErr QXResFile::RGetMemFileHandle(UHandle* image) {
    if (!image) {
        DbgMsg(kDWarn) << "Cannot pass NULL hp to QXResFile::RGetMemFileHandle";
        return kErrGeneric;
    }
    *image = nullptr;
    return WhenOpen([&]() -> MgErr {
        if (!m_io->OwnsImage()) return BuildImageLocked(image);
        // The update comes before the image changes hands, so after a failure the file still owns
        // it.
        if (const MgErr err = UpdateLocked()) return err;
        m_io->SetOwnsImage(false);
        *image = m_io->GetImage();
        return kErrNone;
    });
}

// A handle that was forgotten counts as empty, and a size beyond 32 bits is cut to UINT32_MAX.
uint32_t DSHandleResource::Size() const {
    return static_cast<uint32_t>(std::min<int64_t>(m_handle ? DSGetHandleSize(m_handle.Get()) : 0, UINT32_MAX));
}

// Release lets the copy go without freeing it, so a handle given out earlier lives on. Afterwards
// the size is 0, and Handle makes no new copy because m_bytes is null.
void MappedResource::Forget() {
    m_bytes = nullptr;
    m_size = 0;
    m_copy.Release();
}

// The first call makes the copy and later calls return the same one. DataPtr goes on pointing to
// the original bytes, so writing to the copy doesn't show there. After a failed allocation the
// next call tries again.
UHandle MappedResource::Handle() {
    if (m_bytes && !m_copy) {
        m_copy.Reset(DSNewHandle(m_size));
        if (m_copy && m_size) std::memcpy(*m_copy, m_bytes, m_size);
    }
    return m_copy.Get();
}

// Looks the entry up again at each call, as the resource doesn't store a pointer to it. Unlike
// WhenOpen, it doesn't turn exceptions into codes.
template <class Work>
MgErr QXResource::WithEntry(Work work) {
    QuietLock lock(gResFileMutex);
    ResEntry* entry = m_file ? m_file->EntryOfLocked(this) : nullptr;
    if (!entry) return kErrNotInFile;
    return work(entry);
}

MgErr QXResource::Release() {
    const MgErr err = WithEntry([&](ResEntry* entry) -> MgErr {
        if (entry->attributes & kResChanged) {
            DbgMsg(kDWarn) << "!!! Tried to release a changed resource";
            return kErrBadArg;
        }
        m_file->UnloadLocked(entry);  // destroys this object
        return kErrNone;
    });
    // The object may be gone by now, so nothing but err may be used here.
    if (err == kErrNotInFile) DbgMsg(kDWarnInternal) << "Releasing a non-resource";
    return err;
}

MgErr QXResource::Detach() {
    return WithEntry([&](ResEntry* entry) -> MgErr {
        if (entry->attributes & kResChanged) {
            DbgMsg(kDWarn) << "!!! Tried to detach a changed resource";
            return kErrNotInFile;
        }
        // Must come before Forget, after which the handle can no longer be looked up. Forget then
        // leaves the handle to whoever got it, and the null m_file makes later calls give
        // kErrNotInFile.
        ForgetHandleLocked();
        m_file->m_resources.DisposeCookie(m_cookie);
        entry->resource = 0;
        m_data->Forget();
        m_file = nullptr;
        return kErrNone;
    });
}

MgErr QXResource::Changed() {
    return WithEntry([&](ResEntry* entry) -> MgErr {
        const MgErr err = m_file->CheckWritableLocked();
        if (!err) m_file->MarkChangedLocked(entry);
        return err;
    });
}

MgErr QXResource::SetAttrs(uint32_t attributes) {
    return WithEntry([&](ResEntry* entry) -> MgErr {
        if (attributes & ~kResAttributes) return kErrBadArg;  // a file with other attributes could not be opened
        if (const MgErr err = m_file->CheckWritableLocked()) return err;
        // This attribute is cleared only when the data are written.
        entry->attributes = attributes | (entry->attributes & kResChanged);
        // The data are the same as before, so the map is marked and the entry isn't.
        m_file->m_map.Attributes() |= kResMapChanged;
        return kErrNone;
    });
}

MgErr QXResource::GetAttrs(uint32_t* attributes) {
    return WithEntry([&](const ResEntry* entry) -> MgErr {
        *attributes = entry->attributes;
        return kErrNone;
    });
}

// A detached resource leaves UINT32_MAX in *size, since 0 would look like an empty resource.
MgErr QXResource::Size(uint32_t* size) {
    *size = UINT32_MAX;
    if (!m_file) return kErrNotInFile;
    *size = DataSize();
    return kErrNone;
}

MgErr QXResource::GetInfo(int32_t* id, uint32_t* type, PStr name) {
    return WithEntry([&](const ResEntry* entry) -> MgErr {
        if (id) *id = m_id;
        if (type) *type = m_type;
        ConstPStr stored = m_file->m_map.Name(entry);
        // The first byte of the name is its length, so a name of 3 characters takes 4 bytes. The
        // buffer must have room for up to 256.
        if (name) std::memcpy(name, stored, size_t{*stored} + 1);
        return kErrNone;
    });
}

UHandle QXResource::GetHandle() {
    QuietLock lock(gResFileMutex);
    return m_file ? GetHandleLocked() : nullptr;
}

// Gives a handle out only if the table knows it. If entering it fails, the result is null and the
// next call tries again.
UHandle QXResource::GetHandleLocked() {
    UHandle handle = m_data->Handle();
    if (handle && !m_inTable) m_inTable = gResHandles.Add(handle, this);
    return m_inTable ? handle : nullptr;
}

void QXResource::ForgetHandleLocked() {
    // Handle is called only for a handle in the table; otherwise a mapped resource would make a
    // copy just to forget it.
    if (m_inTable) gResHandles.Remove(m_data->Handle());
    m_inTable = false;
}

// The resource stays loaded and keeps its cookie, but from now on it has a null pointer and a size
// of 0.
void QXResource::DropData() {
    QuietLock lock(gResFileMutex);
    ForgetHandleLocked();
    m_data->Forget();
}
