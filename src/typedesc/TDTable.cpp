/*
 * Reads a file of flattened types into memory, checks its header and offsets at once, and
 * unflattens each type when it is first asked for. InitTDRTableLoader must succeed before
 * LazyInitTDRTableEntry can give a type; until then requests are reported and get the empty type.
 * Types that are already loaded are returned without a lock: the flag that Load sets under the
 * mutex tells other threads that the type is complete. UninitTDRTableLoader frees the entries, and
 * with them the references that were given out.
 */
#include "typedesc/TDTable.h"

#include <cstring>
#include <memory>
#include <new>

#include "mgcore/DebugStream.h"
#include "mgcore/Endianizer.h"
#include "mgcore/FileManager.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/PathRef.h"
#include "mgcore/QXExcept.h"
#include "mgcore/ThMutex.h"
#include "mgcore/VersionText.h"
#include "tdcore/StaticTDR.h"
#include "tdcore/TD80ReadWrite.h"

namespace {

// LoadEntry loads types in kReady only; in the other states it refuses.
enum State : int32_t { kNever = 0, kStarting = 1, kReady = 2, kStopping = 3, kStopped = 4 };

// The upper limit is 67108864 bytes, so a size that passes the check fits the int32_t that FMRead
// gets.
constexpr uint64_t kHeaderSize = 16, kMostBytes = 64 << 20;

// The last entry has no type: its offset only marks the end of the one before.
struct Entry {
    TDImpPtr type;
    int32_t offset = 0;
    bool loaded = false;  // written with release order, after the type
};

struct TDRTableLoader {
    State state = kNever;
    int32_t count = 0;  // the number of offsets, one more than that of the entries
    std::unique_ptr<Entry[]> entries;
    std::unique_ptr<PersistTDData> persist;
    std::unique_ptr<uint8_t[]> bytes;  // the content of the file, a few KB
    ThMutex mutex = nullptr;           // guards the loading of types

    // Leaves the entries, count and persist alone; UninitTDRTableLoader clears those first. The
    // mutex is set to null, so a second call does no harm.
    void Close() {
        if (mutex) ThMutexDestroy(mutex);
        mutex = nullptr;
        bytes.reset();
    }
};
// Needs no constructor at run time, so it is valid before other static objects are set up.
constinit TDRTableLoader gLoader;

void Check(MgErr err, const char* context) {
    if (err) ThrowMgErr(err, context);
}

std::unique_ptr<uint8_t[]> ReadTableFile(uint64_t* size) {
    PathRef folder;
    Check(FResDir(&folder), "getting resource directory");
    folder.Append("tdtable.tdr");
    File file = nullptr;
    MgErr err = FMOpen(&file, &folder, kOpenReadOnly, kDenyNeither);
    if (err) DbgMsg(kDWarn) << "InitTDRTableLoader: error(" << err << ") opening \"" << folder << "\"";
    Check(err, "opening tdtable file");
    std::unique_ptr<uint8_t[]> bytes;
    err = FGetEOF64(file, size);
    if (!err && (*size < kHeaderSize || *size > kMostBytes)) err = kErrEOF;
    if (!err) {
        bytes.reset(new (std::nothrow) uint8_t[*size]);
        err = bytes ? FMRead(file, static_cast<int32_t>(*size), nullptr, bytes.get()) : kErrNoMemory;
    }
    // The file is closed before the error is checked, as Check throws and would skip it.
    FMClose(file);
    Check(err, "reading file");
    return bytes;
}

// The file may be damaged, or from another version, if an update was interrupted.
void TellOfFailure(MgErr err) {
    PathRef file;
    if (FResDir(&file)) return;
    file.Append("tdtable.tdr");
    const char* const reason = file.Exists() ? "is damaged, or belongs to another version" : "is missing";
    fprintf(stderr, "Qarnix cannot start (error %d): \"%s\" %s.\n", err, file.ToString(PathRefFormatUnix()).c_str(),
            reason);
}

void Open(TDRTableLoader& loader) {
    Check(ThMutexCreate(&loader.mutex, "TDRTableMutex"), "creating mutex");
    uint64_t size = 0;
    loader.bytes = ReadTableFile(&size);
    // The numbers in the file are big-endian, so each passes through the swapping endianizer.
    const Endianizer& order = *GetSwappingEndianizer();
    const uint8_t* const header = loader.bytes.get();
    if (std::memcmp(header, "TDRG", 4)) Check(kErrBadArg, "bad magic");
    if (const uint32_t version = order.Get32(header + 4); version != kTDTableVersion) {
        DbgMsg(kDWarn) << "InitTDRTableLoader : version incompatibility: expected "
                       << VersionToString(kTDTableVersion, kVersionComplete).c_str() << " but found "
                       << VersionToString(version, kVersionComplete).c_str();
        Check(kErrBadArg, "bad tdtable version");
    }
    loader.persist = std::make_unique<PersistTDData>(nullptr, 0, order.Get32(header + 8));

    const auto count = static_cast<int32_t>(order.Get32(header + 12));
    // The sum is made in 64 bits, so a huge count can't wrap around and pass. A count of 3 needs
    // 16 + 12 = 28 bytes. At least one offset is needed, for the end.
    if (count < 1 || kHeaderSize + uint64_t{4} * static_cast<uint32_t>(count) > size)
        Check(kErrBadArg, "offset count out of range");

    auto entries = std::make_unique<Entry[]>(count);
    for (int32_t i = 0; i < count; i++) {
        entries[i].offset = static_cast<int32_t>(order.Get32(header + kHeaderSize + size_t{4} * i));
        // Growing offsets within the file give each entry a size above 0 and keep the copy in Load
        // inside the buffer. Offsets 28, 40 and 52 make two entries of 12 bytes; the last offset
        // may equal the file's size.
        if (i && entries[i].offset <= entries[i - 1].offset) Check(kErrBadArg, "offset not increasing");
        if (entries[i].offset < 0 || static_cast<uint64_t>(entries[i].offset) > size)
            Check(kErrBadArg, "offset out of range");
    }
    // Set only after all checks, so a failed Open leaves the count at 0 and no entries.
    loader.count = count;
    loader.entries = std::move(entries);
}

MgErr Load(TDRTableLoader& loader, int32_t index) {
    Entry& entry = loader.entries[index];
    const ThMutexScope lock(loader.mutex);
    // Another thread may have loaded the entry while this one waited for the mutex.
    if (entry.loaded) return kErrNone;
    // The next entry exists because LoadEntry doesn't let the index of the last one through.
    const int32_t size = loader.entries[index + 1].offset - entry.offset;
    const AutoDSHandle<> bytes(DSNewHandle(static_cast<size_t>(size)));
    if (!bytes) return kErrNoMemory;
    std::memcpy(*bytes, &loader.bytes[entry.offset], static_cast<size_t>(size));
    TDImpPtr type;
    // After an error the flag stays false, so the next request tries again.
    if (const MgErr err = UnFlattenOneType(*loader.persist, bytes.Get(), &type)) return err;
    entry.type = type.Canonical();
    // The type must be stored before the flag: a thread that sees true then also sees the finished
    // type.
    __atomic_store_n(&entry.loaded, true, __ATOMIC_RELEASE);
    return kErrNone;
}

[[gnu::cold]] const TDImpPtr& Refuse(int32_t index) {
    DbgMsg(kDWarn) << "LazyInitTDRTableEntry : TDRTableLoader not properly initialized. state="
                   << static_cast<int32_t>(gLoader.state) << "; tdr index=" << index;
    return GetEmptyTDR();
}

[[gnu::cold, gnu::noinline]] const TDImpPtr& LoadEntry(int32_t index) {
    if (gLoader.state != kReady) return Refuse(index);
    // With 3 offsets, only the indexes 0 and 1 have a type.
    const MgErr err = index >= 0 && index < gLoader.count - 1 ? Load(gLoader, index) : MgErr{kErrGeneric};
    if (!err) return gLoader.entries[index].type;
    DbgMsg(kDWarn) << "LazyInitTDRTableEntry : Unable to load TDR. err=" << err << " index=" << index;
    return GetEmptyTDR();
}

}  // namespace

// Turns any exception from Open into an error code. After a failure the state stays kStarting, so
// later requests are refused.
MgErr InitTDRTableLoader() {
    gLoader.state = kStarting;
    try {
        Open(gLoader);
    } catch (...) {
        QXExcept caught(kErrNone, "", __FILE__, __LINE__);
        GetExceptionInCatch(caught, __FILE__, __LINE__);
        DbgMsg(kDWarn) << "InitTDRTableLoader : err(" << caught.GetErrorCode() << ") \"" << caught.GetDetail() << "\"";
        TryMgErr([&] { TellOfFailure(caught.GetErrorCode()); });
        gLoader.Close();
        return caught.GetErrorCode();
    }
    gLoader.state = kReady;
    return kErrNone;
}

// No other thread may ask for a type, or use a reference to one, from here on: the entries are
// freed without taking the mutex.
void UninitTDRTableLoader() {
    gLoader.state = kStopping;
    gLoader.entries.reset();
    gLoader.count = 0;
    gLoader.persist.reset();
    gLoader.Close();
    gLoader.state = kStopped;
}

const TDImpPtr& LazyInitTDRTableEntry(int32_t index) {
    // The unsigned comparison also sends negative indexes to LoadEntry, as -1 becomes 4294967295.
    // The index of the last offset passes, but its flag is never set, so LoadEntry turns it down.
    if (static_cast<uint32_t>(index) < static_cast<uint32_t>(gLoader.count)) {
        const Entry& entry = gLoader.entries[index];
        if (__atomic_load_n(&entry.loaded, __ATOMIC_ACQUIRE)) return entry.type;
    }
    return LoadEntry(index);
}
