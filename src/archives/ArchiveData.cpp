/*
 * Reads the bytes of an archived file, whichever of three forms they are stored in.
 * OpenArchiveData finds the form by trying the resource types in turn and wraps the resource in
 * the matching class, whose Extract writes the plain bytes to an output buffer.
 * ExtractEntryToHandle does all of this under the archive lock and collects the result in a new
 * handle.
 */
#include "archives/ArchiveData.h"

#include <algorithm>
#include <cstring>

#include "archives/OpenArchives.h"
#include "mgcore/DataBuffers.h"
#include "mgcore/Endianizer.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/ZUncompress.h"
#include "qxrt/Errors.h"
#include "qxrt/Resources.h"

namespace {

constexpr uint32_t kResourceChanged = 2;
// Output is reserved in pieces of at most 1 MiB, so a damaged size doesn't ask for gigabytes in
// one go.
constexpr size_t kPiece = 1 << 20;

class UncompData final : public ArchiveData {
public:
    using ArchiveData::ArchiveData;
    uint32_t Size() const override { return static_cast<uint32_t>(StoredSize()); }
    MgErr Extract(OutputBuf* out) const override {
        if (!out) return kErrBadArg;
        for (size_t done = 0, size = StoredSize(); done < size;) {
            const size_t count = std::min(kPiece, size - done);
            MgErr err = kErrNone;
            uint8_t* const room = out->Reserve(count, &err);
            if (err) return err;
            // Null room without an error is no failure: the piece is skipped and the loop goes on.
            if (room) std::memcpy(room, Bytes() + done, count);
            done += count;
        }
        return kErrNone;
    }
};

// Without its zeros: the size, one bit for each byte that tells whether it is there, the bytes that are.
class CompData final : public ArchiveData {
public:
    using ArchiveData::ArchiveData;
    uint32_t Size() const override { return SizeInFront(); }
    MgErr Extract(OutputBuf* out) const override {
        // For a size of 10 the bits take (10 + 7) / 8 = 2 bytes, so the stored bytes start at 4 +
        // 2 = 6. Size 0, which also stands for a missing size, counts as damaged.
        const size_t size = Size(), flags = 4, stored = flags + (size + 7) / 8;
        if (!size || stored > StoredSize()) return kErrWrongFileType;
        const uint8_t* next = Bytes() + stored;
        const uint8_t* const end = Bytes() + StoredSize();
        for (size_t done = 0; done < size;) {
            const size_t count = std::min(kPiece, size - done);
            MgErr err = kErrNone;
            uint8_t* const room = out->Reserve(count, &err);
            if (err) return err;
            for (size_t i = 0; i < count; i++, done++) {
                uint8_t byte = 0;
                // The lowest bit comes first: byte 9 has bit 1 of the second flag byte.
                if (Bytes()[flags + done / 8] >> (done % 8) & 1) {
                    // Damaged bits may promise more bytes than are stored.
                    if (next == end) return kErrWrongFileType;
                    byte = *next++;
                }
                if (room) room[i] = byte;
            }
        }
        return kErrNone;
    }
};

class ZCompData final : public ArchiveData {
public:
    using ArchiveData::ArchiveData;
    uint32_t Size() const override { return SizeInFront(); }
    MgErr Extract(OutputBuf* out) const override {
        // An empty resource and a bad argument from the decompressor both mean damaged data to the
        // caller; other errors, such as those of the output, pass unchanged.
        const MgErr err = StoredSize() ? ZDecompressToOutputBuf(Resource(), *out) : MgErr{kErrBadArg};
        return err == kErrBadArg ? MgErr{kErrWrongFileType} : err;
    }
};

}  // namespace

ArchiveData::~ArchiveData() {
    // A changed resource is not released, because its handle holds the changes.
    uint32_t attributes = 0;
    if (!RGetAttrs(m_resource, &attributes) && !(attributes & kResourceChanged)) RRelease(m_resource);
}

size_t ArchiveData::StoredSize() const {
    return static_cast<size_t>(DSGetHandleSize(m_resource));
}
uint32_t ArchiveData::SizeInFront() const {
    return StoredSize() < 4 ? 0 : GetSwappingEndianizer()->Get32(Bytes());
}

// Any error from the first two types leads on to the next one; only the error of the last is
// returned. If an id has several forms, the uncompressed one wins.
MgErr OpenArchiveData(uint32_t archive, int32_t id, std::unique_ptr<ArchiveData>* data) {
    UHandle resource = nullptr;
    if (!RGet(archive, FourCC("UCRF"), id, &resource)) {
        *data = std::make_unique<UncompData>(resource);
    } else if (!RGet(archive, FourCC("CPRF"), id, &resource)) {
        *data = std::make_unique<CompData>(resource);
    } else {
        if (const MgErr err = RGet(archive, FourCC("ZCRF"), id, &resource)) return err;
        *data = std::make_unique<ZCompData>(resource);
    }
    return kErrNone;
}

MgErr ExtractEntryToHandle(uint32_t archive, int32_t id, UHandle* bytes) {
    // Declared first, so it is destroyed last: data releases its resource while the lock is still
    // held.
    const ArchiveLock lock;
    *bytes = nullptr;
    std::unique_ptr<ArchiveData> data;
    if (const MgErr err = OpenArchiveData(archive, id, &data)) return err;
    constexpr size_t kMostAtOnce = 1 << 24;  // the size may be a damaged one
    // The size is only a starting room, capped at 16 MiB; how much is written depends on Extract.
    HandleOutputBuf out(std::min<size_t>(data->Size(), kMostAtOnce));
    if (const MgErr err = data->Extract(&out)) return err;
    *bytes = out.ReleaseHandle(true);
    return *bytes ? kErrNone : kErrNoMemory;
}
