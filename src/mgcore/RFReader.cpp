// Readers and writers of open resource files, and the texts and paths that they read.
#include <algorithm>
#include <cstring>
#include <string>

#include "mgcore/BinData.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MGAppInterface.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/ResFile.h"
#include "mgcore/ResFileFactory.h"
#include "mgcore/ResList.h"
#include "mgcore/ResourceManager.h"
#include "mgcore/ResourceManagerPriv.h"
#include "qxrt/Errors.h"

// The file belongs to somebody else, so a reader made from a number must not close it: Close
// leaves it alone while m_owns is false.
RFReader::RFReader(uint32_t refNum) : m_file(FindResChain(refNum)) {}

RFReader::~RFReader() {
    if (m_file) Close();
}

// The constructor does not keep the number it was given, so the first call registers the file
// under a further one, and later calls repeat that one until Close.
uint32_t RFReader::GetRefNum() {
    if (!m_refNum && m_file) m_refNum = gResFileMap.NewCookie({ResClassStorage::kChain, m_file});
    return m_refNum;
}

// An error from closing the previous file is dropped. When opening fails, file is null, so the
// reader ends up without a file and without ownership.
MgErr RFReader::Open(Path path, uint32_t permission, uint32_t* type, uint32_t* creator) {
    if (m_file) Close();
    ResFile* file = nullptr;
    const MgErr err = ResFileFactory::ROpenFile(path, permission, &file, type, creator);
    m_file = file;
    m_owns = !err;
    return err;
}

MgErr RFReader::Close() {
    if (!m_file) return kErrNotFound;
    // The number goes first, so that nobody can use it to look up a file that is already closed or
    // deleted.
    if (m_refNum) gResFileMap.DisposeCookie(m_refNum);
    const MgErr err = m_owns ? m_file->Close() : kErrNone;
    // A shared file has one object for all its users. With two users, the first Close gets
    // kResFileStaysOpen and the object must live on; the second one deletes it. After another
    // error it is deleted as well, since the reader lets go of it anyway.
    if (m_owns && err != kResFileStaysOpen) delete m_file;
    m_owns = false;
    m_file = nullptr;
    m_refNum = 0;
    return err == kResFileStaysOpen ? MgErr{kErrNone} : err;
}

// The bytes stay the resource's, so the address holds only as long as the resource keeps its data.
// On an error resource may be null and is not touched.
static MgErr PlaceOf(MgErr err, Resource* resource, const uint8_t** bytes, uint32_t* size) {
    *bytes = err ? nullptr : resource->DataPtr();
    *size = err ? 0 : resource->DataSize();
    return err;
}

static MgErr TakeHandle(MgErr err, Resource* resource, UHandle* data) {
    *data = nullptr;
    if (err) return err;
    UHandle handle = resource->GetHandle();
    if (!handle) return kErrNoMemory;
    // The order matters: the destructor frees the data, so the object may be deleted only after
    // Detach has given the handle up. If Detach fails, the resource keeps its handle and the
    // caller gets null.
    if (const MgErr detached = resource->Detach()) return detached;
    delete resource;
    *data = handle;
    return kErrNone;
}

// Takes no lock, because one that ended with this call would not protect the address it hands out.
// The functions below that copy texts or build paths hold gResourceUseMutex around both the call
// and the use of the bytes.
MgErr RFReader::GetPtr(uint32_t type, int32_t id, const uint8_t** bytes, uint32_t* size) {
    Resource* resource = nullptr;
    const MgErr err = m_file ? m_file->Get(type, id, &resource) : MgErr{kErrNotInFile};
    return PlaceOf(err, resource, bytes, size);
}
MgErr RFReader::GetNamedPtr(uint32_t type, ConstPStr name, const uint8_t** bytes, uint32_t* size) {
    Resource* resource = nullptr;
    const MgErr err = m_file ? m_file->GetNamed(type, name, &resource) : MgErr{kErrNotInFile};
    return PlaceOf(err, resource, bytes, size);
}
MgErr RFReader::GetHandle(uint32_t type, int32_t id, UHandle* data) {
    QuietLock lock(gResourceUseMutex);
    Resource* resource = nullptr;
    const MgErr err = m_file ? m_file->Get(type, id, &resource) : MgErr{kErrNotInFile};
    return TakeHandle(err, resource, data);
}
MgErr RFReader::GetNamedHandle(uint32_t type, ConstPStr name, UHandle* data) {
    QuietLock lock(gResourceUseMutex);
    Resource* resource = nullptr;
    const MgErr err = m_file ? m_file->GetNamed(type, name, &resource) : MgErr{kErrNotInFile};
    return TakeHandle(err, resource, data);
}

// Looks for a ResFile and not for just any ResChain, because the cast in GetFile relies on it.
// Open stores a ResFile, too.
RFReadWrite::RFReadWrite(uint32_t refNum) : RFReader(FindResFile(refNum)) {}

uint32_t RFReadWrite::GetRefNum() {
    if (!m_refNum && m_file) m_refNum = gResFileMap.NewCookie({ResClassStorage::kFile, m_file});
    return m_refNum;
}

ResFile* RFReadWrite::GetFile() {
    if (!m_file) DbgMsg(kDAbort) << "Uninitialized RFReadWrite";
    return static_cast<ResFile*>(m_file);
}

MgErr RFReadWrite::AddFromPtr(const void* bytes, uint32_t size, uint32_t type, int32_t id, ConstPStr name) {
    return GetFile()->AddCopy(bytes, size, type, id, name);
}

// With takeOver the handle is the file's even if Add answers kErrNoPermission, so the caller must
// not free it then. Without takeOver the data are copied and the handle stays the caller's.
MgErr RFReadWrite::AddFromHandle(UHandle data, bool takeOver, uint32_t type, int32_t id, ConstPStr name) {
    if (!data) {
        DbgMsg(kDWarn) << "Do not pass NULL to RFReadWrite::AddFromHandle";
        return kErrGeneric;
    }
    if (takeOver) return GetFile()->Add(data, type, id, name);
    // AddFromPtr takes a size of 32 bits: 4294967296 bytes would be cast to 0 and added as an
    // empty resource.
    if (DSGetHandleSize(data) > UINT32_MAX) return kErrResCannotAdd;
    return AddFromPtr(*data, static_cast<uint32_t>(DSGetHandleSize(data)), type, id, name);
}

MgErr RFReadWrite::Create(Path path, bool replace, uint32_t creator, uint32_t type, uint32_t permissions) {
    return ResFileFactory::RCreateFile(path, replace, creator, type, permissions);
}

namespace {

struct Bytes {  // belongs to the file
    // Not null, so that Store can pass an empty text to memmove and assign without a test.
    const uint8_t* start = reinterpret_cast<const uint8_t*>("");
    uint32_t size = 0;
};

void Store(const Bytes& text, PStr to) {
    // The length has to fit the first byte: of 300 bytes the first 255 are kept, so to needs room
    // for up to 256.
    to[0] = static_cast<uint8_t>(std::min(text.size, 255u));
    std::memmove(to + 1, text.start, to[0]);
}
void Store(const Bytes& text, std::string& to) {
    to.assign(reinterpret_cast<const char*>(text.start), text.size);
}

// The first byte tells the text's length, but the size of the resource limits it.
MgErr FindStr(uint32_t file, int32_t id, Bytes* text) {
    Bytes found;
    const MgErr err = RFReader(file).GetPtr(FourCC("STR "), id, &found.start, &found.size);
    if (!err && found.size) *text = {found.start + 1, std::min(found.size - 1, 255u)};
    return err;
}

MgErr FindIndStr(uint32_t file, int32_t id, int32_t index, Bytes* text) {
    Bytes list;
    const uint8_t* found = nullptr;
    // The temporary reader is gone after this statement, but the bytes remain, because they belong
    // to the file's resource.
    if (const MgErr err = RFReader(file).GetPtr(FourCC("STR#"), id, &list.start, &list.size)) return err;
    if (const MgErr err = FindPStrInList(list.start, list.size, index, &found)) return err;
    *text = {found + 1, found[0]};
    return kErrNone;
}

MgErr FindIndLongString(uint32_t file, int32_t id, int32_t index, uint32_t listType, Bytes* text) {
    Bytes list;
    if (const MgErr err = RFReader(file).GetPtr(listType, id, &list.start, &list.size)) return err;
    return FindLongStringInList(list.start, list.size, index, &text->start, &text->size);
}

MgErr ReadPath(const Bytes& flattened, Path* path) {
    MemInputBuf buffer(flattened.start, flattened.size);
    return UnflattenPathFromBuffer(&buffer, path, GetSwappingEndianizer());
}

}  // namespace

MgErr RGetStrResource(uint32_t file, int32_t id, PStr text) {
    if (!text) return kErrBadArg;
    Bytes found;
    QuietLock lock(gResourceUseMutex);
    const MgErr err = FindStr(file, id, &found);
    // Copied while the lock is held, because found points into the resource's data. After an error
    // found is still empty, so the caller gets an empty text along with the error.
    Store(found, text);
    return err;
}
MgErr RGetStrResourceString(uint32_t file, std::string& text, int32_t id) {
    Bytes found;
    QuietLock lock(gResourceUseMutex);
    const MgErr err = FindStr(file, id, &found);
    Store(found, text);
    return err;
}

MgErr RGetIndString(uint32_t file, PStr text, int32_t id, int32_t index) {
    if (!text) return kErrBadArg;
    Bytes found;
    QuietLock lock(gResourceUseMutex);
    const MgErr err = FindIndStr(file, id, index, &found);
    Store(found, text);
    return err;
}
MgErr RGetIndStringHandle(uint32_t file, std::string& text, int32_t id, int32_t index) {
    Bytes found;
    QuietLock lock(gResourceUseMutex);
    const MgErr err = FindIndStr(file, id, index, &found);
    Store(found, text);
    return err;
}

std::string GetAppIndString(int32_t id, int32_t index) {
    std::string text;
    const uint32_t file = MGApp() ? MGApp()->GetAppResFile() : 0;
    // A caller cannot tell a missing text from an empty one: no application, no file and a failed
    // read all give an empty string.
    if (!file || RGetIndStringHandle(file, text, id, index)) text.clear();
    return text;
}

std::string GetAppStrResource(int32_t id) {
    std::string text;
    const uint32_t file = MGApp() ? MGApp()->GetAppResFile() : 0;
    if (!file || RGetStrResourceString(file, text, id)) text.clear();
    return text;
}

MgErr RGetIndPStrPtr(uint32_t file, PStr* text, int32_t id, int32_t index, uint32_t listType) {
    return text ? FindResChain(file)->GetIndPStrPtr(text, id, index, listType) : MgErr{kErrBadArg};
}

MgErr RGetIndLString(uint32_t file, LStrHandle* text, int32_t id, int32_t index, uint32_t listType) {
    if (!text) return kErrBadArg;
    *text = nullptr;
    Bytes found;
    QuietLock lock(gResourceUseMutex);
    if (const MgErr err = FindIndLongString(file, id, index, listType, &found)) return err;
    // Room for the count and the text: 5 bytes of text need 9. An empty text gives a handle with a
    // count of 0, so null in the output means an error.
    AutoDSHandle<LStrHandle> made(reinterpret_cast<LStrHandle>(DSNewHandle(sizeof(int32_t) + found.size)));
    if (!made) return kErrNoMemory;
    (*made)->cnt = static_cast<int32_t>(found.size);
    if (found.size) std::memcpy((*made)->str, found.start, found.size);
    *text = made.Release();
    return kErrNone;
}
MgErr RGetIndLStringString(uint32_t file, std::string& text, int32_t id, int32_t index, uint32_t listType) {
    Bytes found;
    QuietLock lock(gResourceUseMutex);
    const MgErr err = FindIndLongString(file, id, index, listType, &found);
    Store(found, text);
    return err;
}

MgErr RGetPathResource(uint32_t file, uint32_t type, int32_t id, Path* path) {
    if (!path) return kErrBadArg;
    Bytes found;
    QuietLock lock(gResourceUseMutex);
    const MgErr err = RFReader(file).GetPtr(type, id, &found.start, &found.size);
    return err ? err : ReadPath(found, path);
}

MgErr RGetIndPathResource(uint32_t file, Path* path, int32_t id, int32_t index) {
    if (!path) return kErrBadArg;
    Bytes list, found;
    QuietLock lock(gResourceUseMutex);
    if (const MgErr err = RFReader(file).GetPtr(FourCC("PTH#"), id, &list.start, &list.size)) return err;
    // list covers the whole resource and found the one flattened path within it. Both point to the
    // same data, so the lock stays until ReadPath is done.
    const MgErr err = FindPathInList(list.start, list.size, index, &found.start, &found.size);
    return err ? err : ReadPath(found, path);
}
