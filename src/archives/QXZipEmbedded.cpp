// The zip that a resource file carries. Its bytes are put in order once, when the resource is loaded; the places of its
// entries are kept for as long as the file is open.
#include <algorithm>
#include <bit>
#include <cstring>
#include <map>
#include <memory>
#include <mutex>
#include <vector>

#include "archives/QXZipPriv.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/PathExtensions.h"
#include "mgcore/QXExcept.h"
#include "mgcore/StringUtils.h"

namespace {

constexpr uint32_t kSeed = 0x5A1D93C7;  // stored files depend on it

std::mutex gMutex;  // loading, and the directories
std::map<uint32_t, std::shared_ptr<const ZipDirectory>> gDirectories;

// The bytes as a file for the zip library.
struct MemoryStream {
    const uint8_t* data;
    uint64_t position, size;
};

void* OpenMemory(void* stream, const void*, int) {
    return stream;
}
uLong ReadMemory(void*, void* stream, void* buffer, uLong size) {
    auto* const memory = static_cast<MemoryStream*>(stream);
    const uint64_t count = std::min<uint64_t>(size, memory->size - memory->position);
    if (count) std::memcpy(buffer, memory->data + memory->position, count);
    memory->position += count;
    return count;
}
uLong WriteMemory(void*, void*, const void*, uLong) {
    return 0;
}
ZPOS64_T TellMemory(void*, void* stream) {
    return static_cast<MemoryStream*>(stream)->position;
}
long SeekMemory(void*, void* stream, ZPOS64_T offset, int origin) {
    auto* const memory = static_cast<MemoryStream*>(stream);
    if (origin < ZLIB_FILEFUNC_SEEK_SET || origin > ZLIB_FILEFUNC_SEEK_END) return -1;
    const uint64_t from = origin == ZLIB_FILEFUNC_SEEK_SET   ? 0
                          : origin == ZLIB_FILEFUNC_SEEK_CUR ? memory->position
                                                             : memory->size;
    memory->position = std::min<uint64_t>(from + offset, memory->size);
    return 0;
}
int CloseMemory(void*, void*) {
    return 0;
}

// An embedded zip that is open for the length of a scope.
class EmbeddedZip {
public:
    explicit EmbeddedZip(uint32_t file) {
        if (!file) return;
        const std::lock_guard lock(gMutex);
        const bool wasLoaded = RIsLoaded(file, kEmbeddedZipType, 0);
        UHandle data = nullptr;
        if ((m_error = RGet(file, kEmbeddedZipType, 0, &data))) return;
        const auto size = static_cast<size_t>(DSGetHandleSize(data));
        if (!wasLoaded) ZipUnscramble(*data, size);
        m_stream = {*data, 0, size};
        zlib_filefunc64_def functions = {OpenMemory, ReadMemory,  WriteMemory, TellMemory,
                                         SeekMemory, CloseMemory, CloseMemory, &m_stream};
        m_reader = size ? unzOpen2_64("", &functions) : nullptr;
        m_error = m_reader ? kErrNone : kErrBadArg;
        if (!wasLoaded) gDirectories.erase(file);
        if (m_error) return;
        std::shared_ptr<const ZipDirectory>& kept = gDirectories[file];
        if (!kept) kept = MakeDirectory();
        m_directory = kept;
    }
    ~EmbeddedZip() {
        if (m_reader) ZipCloseReader(m_reader);
    }
    EmbeddedZip(const EmbeddedZip&) = delete;
    EmbeddedZip& operator=(const EmbeddedZip&) = delete;
    MgErr Error() const { return m_error; }
    ZipReader Reader() const { return m_reader; }
    const ZipDirectory* Directory() const { return m_directory.get(); }

private:
    std::shared_ptr<const ZipDirectory> MakeDirectory() const {
        auto directory = std::make_shared<ZipDirectory>();
        for (int result = unzGoToFirstFile(m_reader); result == UNZ_OK; result = unzGoToNextFile(m_reader)) {
            ZipEntry entry;
            unz64_file_pos position;
            if (ZipReadEntry(m_reader, &entry) || unzGetFilePos64(m_reader, &position)) continue;
            StdStringToLower(&entry.name);
            directory->positions[entry.name] = position;  // the last of several
        }
        return directory;
    }

    MemoryStream m_stream = {};
    ZipReader m_reader = nullptr;
    std::shared_ptr<const ZipDirectory> m_directory;
    MgErr m_error = kErrBadArg;
};

template <class Work>
MgErr WithEmbeddedZip(uint32_t file, Work work) {
    return TryMgErr([&]() -> MgErr {
        const EmbeddedZip zip(file);
        return zip.Error() ? zip.Error() : work(zip);
    });
}

}  // namespace

void ZipScramble(uint8_t* bytes, size_t size) {
    uint32_t state = kSeed;
    for (uint8_t* at = bytes; at < bytes + size; at++) {
        const uint8_t plain = *at;
        *at = static_cast<uint8_t>(plain ^ state);
        state = std::rotl(state, 1) ^ plain;
    }
}

void ZipUnscramble(uint8_t* bytes, size_t size) {
    uint32_t state = kSeed;
    for (uint8_t* at = bytes; at < bytes + size; at++) {
        *at = static_cast<uint8_t>(*at ^ state);
        state = std::rotl(state, 1) ^ *at;
    }
}

MgErr ZipEmbeddedFileExists(uint32_t file, const PathRef& inner) {
    return WithEmbeddedZip(
        file, [&](const EmbeddedZip& zip) { return ZipFileExistsInOpenZip(zip.Reader(), inner, zip.Directory()); });
}

MgErr ZipEmbeddedFileInfo(uint32_t file, const PathRef& inner, ArchivedFileInfo* info) {
    return WithEmbeddedZip(
        file, [&](const EmbeddedZip& zip) { return ZipFileInfo(zip.Reader(), inner, info, zip.Directory()); });
}

MgErr ZipExtractEmbeddedFile(uint32_t file, const PathRef& inner, const PathRef& destination, ZipExtracted* out,
                             bool raw) {
    if (out) *out = {};
    return WithEmbeddedZip(file, [&](const EmbeddedZip& zip) {
        return ZipExtractFile(zip.Reader(), inner, destination, out, raw, zip.Directory());
    });
}

MgErr ZipListEmbeddedDir(uint32_t file, UHandle names, UHandle records, int32_t order) {
    if (!names || !records) return kErrBadArg;
    return WithEmbeddedZip(file, [&](const EmbeddedZip& zip) -> MgErr {
        constexpr uint32_t kCommented = 16;
        struct Listed {
            uint32_t flags;
            std::string name;
        };
        std::vector<Listed> entries;
        size_t size = sizeof(int32_t);
        for (int result = unzGoToFirstFile(zip.Reader()); result == UNZ_OK; result = unzGoToNextFile(zip.Reader())) {
            ZipEntry entry;
            if (ZipReadEntry(zip.Reader(), &entry) || entry.name.size() > 255) continue;
            size += 1 + entry.name.size();
            entries.push_back({entry.info.size_file_comment ? kCommented : 0, std::move(entry.name)});
        }
        const auto comesFirst = [order](const Listed& a, const Listed& b) {
            if (a.flags != b.flags && (order == kZipCommentedFirst || order == kZipCommentedLast))
                return (order == kZipCommentedFirst) == (a.flags > b.flags);
            return a.name < b.name;
        };
        if (order != kZipAsStored) std::stable_sort(entries.begin(), entries.end(), comesFirst);
        if (DSSetHandleSize(names, size) || DSSetHandleSize(records, entries.size() * 12)) return kErrNoMemory;
        const int32_t count = static_cast<int32_t>(entries.size());
        std::memcpy(*names, &count, sizeof count);
        uint8_t *name = *names + sizeof count, *record = *records;
        for (const Listed& entry : entries) {
            *name++ = static_cast<uint8_t>(entry.name.size());
            name = std::copy(entry.name.begin(), entry.name.end(), name);
            const uint32_t words[] = {entry.flags, PathStringTypeFromExtension(entry.name), 0};
            std::memcpy(record, words, sizeof words);
            record += sizeof words;
        }
        return kErrNone;
    });
}

MgErr ZipListEmbeddedComments(uint32_t file, std::vector<std::pair<std::string, std::string>>* entries) {
    return WithEmbeddedZip(file, [&](const EmbeddedZip& zip) -> MgErr {
        for (int result = unzGoToFirstFile(zip.Reader()); result == UNZ_OK; result = unzGoToNextFile(zip.Reader())) {
            ZipEntry entry;
            if (ZipReadEntry(zip.Reader(), &entry) || !entry.info.size_file_comment) continue;
            std::string comment = ZipReadComment(zip.Reader(), entry);
            if (!comment.empty()) entries->emplace_back(std::move(comment), std::move(entry.name));
        }
        return kErrNone;
    });
}

void ZipDirCacheForget(uint32_t file) {
    const std::lock_guard lock(gMutex);
    gDirectories.erase(file);
}

void ZipDirCacheClear() {
    const std::lock_guard lock(gMutex);
    gDirectories.clear();
}
