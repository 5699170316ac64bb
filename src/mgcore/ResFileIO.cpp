/*
 * Reads and writes resource bytes by offset, either in an open file or in a memory handle. Map
 * readies one range of the file, as a copy or a mapping; View gives addresses inside that range or
 * the image, and Read tries View before it turns to the file. Call Unmap before a second Map,
 * because Map overwrites the fields of the first. The destructor closes the file, but frees an
 * image only if m_ownsImage is set.
 */
#include "mgcore/ResFileIO.h"

#include <fcntl.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>
#include <new>

#include "mgcore/DebugStream.h"
#include "mgcore/FileManager.h"
#include "mgcore/MemoryManager.h"

// up to this size reading costs hardly more than a mapping, and nobody who copies over the file ends the process
constexpr uint64_t kMostToRead = 1 << 20;

ResFileIO::ResFileIO(File file, bool readOnly) : m_file(file), m_readOnly(readOnly) {
    NoteState();
}
ResFileIO::ResFileIO(UHandle image, bool readOnly) : m_image(image), m_readOnly(readOnly) {}

ResFileIO::~ResFileIO() {
    Unmap();
    if (m_file) FMClose(m_file);
    if (m_ownsImage) DSDisposeHandle(m_image);
}

void ResFileIO::NoteState() {
    if (m_file) m_state = FileState::Of(FDescriptor(m_file));
}

MgErr ResFileIO::GetSize(uint64_t* size) const {
    *size = 0;
    if (m_image) *size = static_cast<uint64_t>(DSGetHandleSize(m_image));
    if (!m_file) return kErrNone;
    struct stat info;
    if (fstat(FDescriptor(m_file), &info)) return ErrnoToMgErr(-1);
    *size = static_cast<uint64_t>(info.st_size);
    return kErrNone;
}

MgErr ResFileIO::Read(uint64_t offset, void* bytes, size_t size) const {
    if (const uint8_t* view = View(offset, size)) {
        std::memcpy(bytes, view, size);
        return kErrNone;
    }
    // Without a file the image is all there is, so a range that View has refused reaches beyond
    // its end.
    if (!m_file) return kErrEOF;
    for (auto* to = static_cast<uint8_t*>(bytes); size;) {
        const ssize_t got = pread(FDescriptor(m_file), to, size, static_cast<off_t>(offset));
        if (got < 0 && errno == EINTR) continue;
        // pread may deliver less than asked, so the loop goes on. 0 means that the file ended too
        // early; the start of the buffer may have been filled by then.
        if (got <= 0) return got ? ErrnoToMgErr(-1) : kErrEOF;
        to += got;
        offset += static_cast<uint64_t>(got);
        size -= static_cast<size_t>(got);
    }
    return kErrNone;
}

MgErr ResFileIO::Write(uint64_t offset, const void* bytes, size_t size) {
    if (m_readOnly || !HasBytes()) return kErrNoPermission;
    if (m_image) {
        // The image grows as needed: 20 bytes at offset 100 lengthen an image of 110 bytes to 120.
        if (offset + size > static_cast<uint64_t>(DSGetHandleSize(m_image)))
            if (const MgErr err = DSSetHandleSize(m_image, offset + size)) return err;
        std::memcpy(*m_image + offset, bytes, size);
        return kErrNone;
    }
    for (auto* from = static_cast<const uint8_t*>(bytes); size;) {
        const ssize_t put = pwrite(FDescriptor(m_file), from, size, static_cast<off_t>(offset));
        if (put < 0 && errno == EINTR) continue;
        if (put < 0) return ErrnoToMgErr(-1);
        from += put;
        offset += static_cast<uint64_t>(put);
        size -= static_cast<size_t>(put);
    }
    return kErrNone;
}

MgErr ResFileIO::SetSize(uint64_t size) {
    if (m_readOnly || !HasBytes()) return kErrNoPermission;
    if (m_image) return DSSetHandleSize(m_image, size);
    return ftruncate(FDescriptor(m_file), static_cast<off_t>(size)) ? ErrnoToMgErr(-1) : kErrNone;
}

MgErr ResFileIO::Flush() {
    return m_file ? FFlush(m_file) : kErrNone;
}

MgErr ResFileIO::Reserve(uint64_t size) {
    if (m_readOnly || !HasBytes()) return kErrNoPermission;
    uint64_t old = 0;
    if (const MgErr err = GetSize(&old)) return err;
    if (m_image) return size > old ? DSSetHSzClr(m_image, size) : kErrNone;
    const int failed = ReserveSpace(FDescriptor(m_file), static_cast<int64_t>(size));
    // A failed attempt may have lengthened the file already, so the old size is restored. failed
    // keeps the cause meanwhile.
    if (failed && size > old) SetSize(old);
    return failed ? ErrnoToMgErr(failed) : kErrNone;
}

// Failure is not reported: without a mapping View answers null and Read takes the bytes from the
// file itself.
void ResFileIO::Map(uint64_t offset, uint64_t size) {
    uint64_t fileSize = 0;
    if (!m_file || !size || GetSize(&fileSize)) return;
    // Touching a mapping behind the end of the file would end the process.
    if (offset > fileSize || size > fileSize - offset) return;
    if (size <= kMostToRead) {
        auto* const copy = new (std::nothrow) uint8_t[size];
        if (!copy) return;
        if (Read(offset, copy, size)) {
            delete[] copy;
            return;
        }
        m_mapping = copy;
        m_mappingOffset = offset;
        m_mappingSize = size;
        m_isCopy = true;
        return;
    }
    // mmap accepts only offsets at page boundaries. With pages of 4096 bytes, offset 5000 gives
    // start 4096 and a length 904 bytes above size.
    const uint64_t start = offset - offset % static_cast<uint64_t>(sysconf(_SC_PAGESIZE));
    const uint64_t length = offset + size - start;
    void* mapping = mmap(nullptr, length, PROT_READ, MAP_SHARED, FDescriptor(m_file), static_cast<off_t>(start));
    if (mapping == MAP_FAILED) {
        DbgMsg(kDWarn) << "****err from mmap is " << DbgFmtHex("0x%08x", errno);
        return;
    }
    m_mapping = static_cast<uint8_t*>(mapping);
    m_mappingOffset = start;
    m_mappingSize = length;
}

const uint8_t* ResFileIO::View(uint64_t offset, size_t size) const {
    const uint8_t* bytes = m_image ? *m_image : m_mapping;
    const uint64_t start = m_image ? 0 : m_mappingOffset;
    const uint64_t length = m_image ? static_cast<uint64_t>(DSGetHandleSize(m_image)) : m_mappingSize;
    // Compared by subtraction, since offset + size could wrap. With start 4096 and length 8192,
    // offset 12000 leaves 288 bytes, so a request for 500 gets null.
    if (!bytes || offset < start || offset - start > length || size > length - (offset - start)) return nullptr;
    // Another process may have cut the file: touching the lost part of a mapping would end this process.
    uint64_t fileSize = 0;
    if (!m_image && !m_isCopy && (GetSize(&fileSize) || offset + size > fileSize)) return nullptr;
    return bytes + (offset - start);
}

// Addresses that View gave into the range are invalid from here on. A copy came from new[] and a
// mapping from mmap, so each needs its own way back. The fields are reset so that a second call
// does nothing.
void ResFileIO::Unmap() {
    if (m_isCopy)
        delete[] m_mapping;
    else if (m_mapping)
        munmap(m_mapping, m_mappingSize);
    m_isCopy = false;
    m_mapping = nullptr;
    m_mappingSize = 0;
}
