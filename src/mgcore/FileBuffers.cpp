// Files have buffers of their own. So input takes no more than it is asked for, and the file's position is always that
// of the reader. Only bytes that were peeked at are kept here.
#include "mgcore/FileBuffers.h"

#include <fcntl.h>

#include <algorithm>
#include <cstring>
#include <new>

#include "mgcore/FileManagerPriv.h"
#include "mgcore/FileReplacement.h"

namespace {

// Small requests share a buffer of this size, so that not each of them needs a new allocation.
// Both the input and the output buffer grow beyond it only when a single request is larger.
constexpr size_t kLeastBuffer = 4096;
constexpr uint64_t kMostExpected = 1 << 28;  // the limit for sources without a size
constexpr size_t kMostAtOnce = 1 << 30;      // the file manager has 32-bit counts

}  // namespace

MgErr ReadFromFile(File file, void* buffer, size_t count, size_t* got) {
    *got = 0;
    while (*got < count) {
        uint32_t read;
        // Keeps each step within the signed 32-bit count: 3 GiB are read in three steps of 1 GiB.
        const auto step = static_cast<int32_t>(std::min(count - *got, kMostAtOnce));
        // The bytes that arrive before an error are added as well, so *got tells the caller how
        // much of the buffer is filled even when the call fails.
        const MgErr err = FMRead(file, step, &read, static_cast<uint8_t*>(buffer) + *got);
        *got += read;
        if (err) return err;
    }
    return kErrNone;
}

MgErr WriteToFile(File file, const void* bytes, size_t count) {
    for (size_t done = 0; done < count;) {
        uint32_t written;
        const auto step = static_cast<int32_t>(std::min(count - done, kMostAtOnce));
        if (const MgErr err = FMWrite(file, step, &written, static_cast<const uint8_t*>(bytes) + done)) return err;
        // A short write without an error code is still a failure, and is answered as kErrEOF.
        if (written != static_cast<uint32_t>(step)) return kErrEOF;
        done += written;
    }
    return kErrNone;
}

uint64_t BytesLeftInFile(File file) {
    uint64_t position, size;
    // Some of the system's own files report no size although they have contents.
    if (FMTell64(file, &position) || FGetEOF64(file, &size) || !size) return kUnknownFileSize;
    // A position behind the end gives 0 and not a wrapped difference: size 100 leaves 60 bytes at
    // position 40, and none at 120.
    return size > position ? size - position : 0;
}

// ---- Input

FileInputBuf::FileInputBuf(Path path) : m_owns(true) {
    m_error = FMOpen(&m_file, path, kOpenReadOnly, kDenyNeither);
    Start();
}

FileInputBuf::FileInputBuf(File file) : m_file(file), m_owns(false) {
    // With the error set, Start() returns at once and no later call touches the null file.
    if (!file) m_error = kErrBadArg;
    Start();
}

void FileInputBuf::Start() {
    if (m_error) return;
    m_size = BytesLeftInFile(m_file);
    if (m_size == kUnknownFileSize) m_size = kMostExpected;
}

void FileInputBuf::GiveBack() {
    const int64_t unread = m_end - m_next;
    // The position of an owned file matters to nobody else, so only a borrowed one is moved back.
    // An earlier error is kept over one from seeking.
    if (unread && !m_owns)
        if (const MgErr err = FMSeek64(m_file, -unread, kFromCurrent); !m_error) m_error = err;
    // Keeps Position() unchanged: with 20 bytes fetched and 5 unread it is 15 before, and 15 - 0
    // after.
    m_fetched -= static_cast<uint64_t>(unread);
    m_end = m_next;
}

FileInputBuf::~FileInputBuf() {
    GiveBack();
    if (m_owns && m_file)
        if (const MgErr err = FMClose(m_file); !m_error) m_error = err;
    ReportStreamEnd("FileInputBuf", m_error);
}

// Reads count bytes into the buffer, or with partly as many as there are.
void FileInputBuf::Fetch(size_t count, bool partly) {
    const auto ready = static_cast<size_t>(m_end - m_next);
    // Asking for 1,000,000 bytes with 3 ready and 8,000 left in the file makes a buffer of 8,003
    // bytes.
    if (count > m_capacity) {
        // A count from a damaged file must not take more memory than the file is long.
        const size_t room = std::max(kLeastBuffer, static_cast<size_t>(std::min<uint64_t>(count, ready + BytesLeft())));
        AutoDSHandle<> larger(DSNewHandle(room));
        if (!larger) {
            m_error = kErrNoMemory;
            return;
        }
        // m_next still points into the old buffer, so the peeked bytes must be copied before the
        // handle is replaced.
        if (ready) std::memcpy(*larger, m_next, ready);
        m_buffer = std::move(larger);
        m_capacity = room;
    } else if (ready) {
        // The peeked bytes may overlap their new place at the start of the buffer, which memmove
        // permits.
        std::memmove(*m_buffer, m_next, ready);
    }
    size_t got;
    const size_t wanted = std::min(count, m_capacity) - ready;
    MgErr err = ReadFromFile(m_file, *m_buffer + ready, wanted, &got);
    // When the buffer was held smaller than count, the read itself can succeed in full. In the
    // example above 7,997 more bytes are wanted at most 8,000, so the shortage has to be found
    // here.
    if (!err && ready + wanted < count) err = kErrEOF;
    m_fetched += got;
    m_next = *m_buffer;
    m_end = m_next + ready + got;
    // For a caller that accepts fewer bytes the end of the file is no error, and m_error stays
    // clear.
    if (err == kErrEOF && partly) return;
    m_error = err;
    // Nothing was consumed by the failed request, so a borrowed file goes back to the last byte
    // consumed.
    if (err) GiveBack();
}

// A non-null got means that fewer bytes than count will do. The answered pointer leads into the
// buffer and holds only until a later call fetches, as that moves or replaces the contents.
const uint8_t* FileInputBuf::GetBytes(size_t count, MgErr* error, size_t* got, bool peek) {
    if (got) *got = 0;
    if (!m_error && count > static_cast<size_t>(m_end - m_next)) Fetch(count, got != nullptr);
    *error = m_error;
    const size_t ready = std::min(count, static_cast<size_t>(m_end - m_next));
    // Null without an error means that count was 0 or, with got, that the end was reached.
    if (m_error || !ready) return nullptr;
    if (got) *got = ready;
    const uint8_t* bytes = m_next;
    if (!peek) m_next += ready;
    return bytes;
}

FileInputBuf* NewFileInputBuf(File file) {
    return new (std::nothrow) FileInputBuf(file);
}

// ---- Output

FileOutputBuf::FileOutputBuf(Path path) : m_owns(true), m_replacement(std::make_unique<FileReplacement>()) {
    const FileName name(path, true);
    const uint32_t permissions = FGetDefPerm(0666);
    m_error = name.Error() ? name.Error() : m_replacement->Begin(name.Text(), permissions);
    // Begin() gives this code for a target that can't be replaced by a new file, such as a pipe;
    // it is then opened and written directly.
    if (m_error == kErrIO) {
        m_replacement.reset();
        m_error = FCreateAlways(&m_file, path, permissions, kOpenReadWrite, kDenyNeither, nullptr);
    }
    if (m_error || !m_replacement) return;
    // The stream gets a duplicate, because Close() closes m_file before Finish() and the
    // replacement still needs its own descriptor.
    AutoDescriptor file(fcntl(m_replacement->Descriptor(), F_DUPFD_CLOEXEC, 0));
    m_error = file ? FOpenDescriptor(file, kOpenReadWrite, &m_file) : ErrnoToMgErr(-1);
    // From here on the duplicate belongs to m_file; after a failure AutoDescriptor closes it.
    if (!m_error) file.Release();
}
FileOutputBuf::FileOutputBuf(File file) : m_file(file), m_owns(false) {}

FileOutputBuf::~FileOutputBuf() {
    ReportStreamEnd("FileOutputBuf", m_owns ? Close() : Flush());
}

// Keeps the first error and leaves no room in the buffer, so the next request has to go through
// Reserve() and meets the error there.
void FileOutputBuf::Fail(MgErr error) {
    if (!m_error) m_error = error;
    m_end = m_next;
}

MgErr FileOutputBuf::Flush() {
    const size_t pending = Pending();
    if (!pending) return m_error;
    if (!m_error)
        if (const MgErr err = WriteToFile(m_file, *m_buffer, pending)) Fail(err);
    // Pending bytes count as written even after an error and are dropped, so Count() doesn't jump
    // back.
    m_written += pending;
    m_next = *m_buffer;
    // m_next has just returned to the start, which would open up room again after a failure.
    if (m_error) m_end = m_next;
    return m_error;
}

MgErr FileOutputBuf::Close(MgErr failed) {
    // Set before flushing, so that worthless data are dropped and not written.
    if (failed) Fail(failed);
    Flush();
    if (m_file)
        if (const MgErr err = FMClose(m_file)) Fail(err);
    // Makes a second call harmless: nothing is pending, nothing is closed twice, and the first
    // result is answered again.
    m_file = nullptr;
    // The new file takes the place of the old one only when every step before has succeeded.
    // Otherwise the replacement is destroyed unfinished, and the old file stays.
    if (m_replacement && !m_error)
        if (const MgErr err = m_replacement->Finish()) Fail(err);
    m_replacement.reset();
    return m_error;
}

uint8_t* FileOutputBuf::Reserve(size_t count, MgErr* error) {
    if (!m_file && !m_error) Fail(kErrBadArg);
    // A count of 0 is a request to flush and gets null. Flushing must also come before the buffer
    // below is replaced, since that discards its contents.
    if (!count || count > static_cast<size_t>(m_end - m_next)) Flush();
    if (!m_error && count > static_cast<size_t>(m_end - m_next)) {
        m_buffer.Reset(DSNewHandle(std::max(count, kLeastBuffer)));
        m_next = m_end = m_buffer ? *m_buffer : nullptr;
        if (m_buffer)
            m_end += std::max(count, kLeastBuffer);
        else
            Fail(kErrNoMemory);
    }
    *error = m_error;
    return m_error || !count ? nullptr : ReserveFast(count);
}
