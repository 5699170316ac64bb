// Measurement files that lie in the library's memory until they are written to a file when they are closed.
#include <atomic>

#include <unistd.h>

#include "kvrf/Files.h"
#include "kvrf/KvsNames.h"
#include "kvrf/KvsTypes.h"
#include "kvrf/LoadBuffers.h"
#include "kvrf/Nodes.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDContainer.h"
#include "typedesc/DSTM.h"

// Opens a file in memory from one of three sources: with kind set, source is a path whose file the
// library reads; with kind 0 it is an array whose bytes are the file's contents; a null source
// gives an empty file.
static MgErr OpenInMemory(const void* source, int32_t kind, const TDImpPtr& type, uint32_t* refnum) {
    static std::atomic<uint32_t> made;
    if (refnum) *refnum = 0;
    return RunKvsNode(kClearKvsBuffer, [&](qxKvsFileLock& lock) {
        char name[64];
        // Serves as the file's name and as the key of its lock. The process id and the counter
        // keep it distinct within and between running processes: the first file of process 4711 is
        // InMemoryFile_qxt4711_0001.kvrf.
        std::snprintf(name, sizeof name, "InMemoryFile_qxt%d_%04u.kvrf", getpid(), ++made);
        BindKVRFLibrary();
        lock.LockByPath(name);
        // Borrows its memory from path, packed or the caller's array. The first two are declared
        // out here so that they live until the library call below.
        const void* bytes = nullptr;
        uint64_t size = 0;
        std::string path;
        KvsArray array;
        std::vector<uint8_t> packed;
        if (source && kind) {
            path = KVRFPathToString(static_cast<Path>(const_cast<void*>(source)));
            bytes = path.c_str();
            size = path.size();
        } else if (source) {
            // The elements are taken as raw bytes, so a type that holds handles would put
            // addresses into the file instead of data.
            if (!IsKvsFlat(GetEltTDRFromContainer(type))) ThrowKvsError(kErrKvsNoDataType);
            const uint32_t element = GetEltTDRFromContainer(type).DataSize();
            array = DescribeArrayData(type, source);
            size = array.Count() * element;
            // The library wants one contiguous block. Elements that lie apart are gathered: three
            // of 2 bytes at a distance of 8 become 6 bytes in a row.
            if (!array.IsPacked(element)) {
                packed.reserve(size);
                for (uint64_t i = 0; i < array.Count(); i++)
                    packed.insert(packed.end(), array.At(i), array.At(i) + element);
            }
            // packed is empty when the array was contiguous already, and then its own memory is
            // used without a copy.
            bytes = packed.empty() ? array.data : packed.data();
        }
        uint64_t file = kKvsNone;
        // With nothing to read, null is passed instead of a pointer that may lead nowhere.
        KvsFileOpenInMemA(name, source && kind, size ? bytes : nullptr, size, &file);
        AdoptKVRFFile(lock, file, refnum, CloseKVRFFileInMemoryAtEnd, true);
    });
}

// Without a type descriptor an array source is taken as bytes.
MgErr KVSFileOpenInMem(const void* source, int32_t kind, uint32_t* refnum) {
    return OpenInMemory(source, kind, GetUInt8ArrayTDR(), refnum);
}
// Here the descriptor gives the element type, so arrays of wider numbers can be the source as
// well. Null types fall back to bytes.
MgErr KVSFileOpenInMemTyped(const void* source, int32_t kind, const DSTM* types, int32_t sourceType, uint32_t* refnum) {
    return OpenInMemory(
        source, kind, types ? DSTMGetTD(*types, static_cast<uint32_t>(sourceType))->type : GetUInt8ArrayTDR(), refnum);
}

// With a null dumpPath the file is closed and its contents are lost. If the dump fails outright
// the file stays open and can be closed again with another path; after an incomplete dump it is
// closed.
MgErr KVSFileCloseInMem(uint32_t refnum, Path dumpPath, uint8_t dumpOption) {
    return KVSFileCloseWorker(refnum, true, {dumpPath, dumpOption != 0}, false);
}
// Names no dump, so what a program leaves in memory is discarded when it ends.
void CloseKVRFFileInMemoryAtEnd(void* refnum) {
    KVSFileCloseWorker(RefnumOfCleanup(refnum), true, {}, true);
}

// Copies a part of the file's image into bytes, cut to what is there. The range is checked and the
// buffer flushed even when bytes is null.
MgErr KVSFileInMemReadBytes(uint32_t refnum, UHandle* bytes, const int64_t* offset, const int64_t* count) {
    return RunKvsNode(kClearKvsBuffer, [&](qxKvsFileLock& lock) {
        const uint64_t file = lock.LockRefnum(refnum);
        CheckKVRFInMemory(file, true);
        const KvsRange range(offset, count);
        uint64_t size = 0;
        // The flush must come before the size is asked for, since data still in the buffer would
        // be missing from both the size and the bytes.
        KvsFileBufFlush(3, file);
        KvsFileInMemReadBytes(file, nullptr, 0, -1, &size);
        if (!bytes) return;
        // The comparison keeps the unsigned subtraction from wrapping. With size 100, offset 90
        // and count 50, 10 bytes are read; offset 120 leaves 0, and a negative count takes
        // everything from the offset on.
        const uint64_t left = size > range.offset ? size - range.offset : 0;
        const uint64_t wanted = range.count < 0 ? left : std::min(left, static_cast<uint64_t>(range.count));
        // Sized even when nothing is wanted, so the caller gets an empty array and not its old
        // contents.
        uint8_t* const buffer = SizeArrayHandle1D(bytes, GetUInt8ArrayTDR(), wanted);
        if (wanted) KvsFileInMemReadBytes(file, buffer, range.offset, static_cast<int64_t>(wanted), nullptr);
    });
}
