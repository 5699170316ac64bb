/*
 * Guards the work of nodes on measurement files. A refnum leads to the library's file id, and the
 * id to a reference-counted mutex that is also found by path. A node counts itself as running
 * through qxKvsFileLock, locks its file, works, then unlocks and counts itself out. After that
 * UnloadKVRFLibraryIfIdle may drop the library, provided that no refnum is live, no node runs and
 * the library reports no open file.
 */
#include "kvrf/KvsNode.h"

#include <algorithm>
#include <atomic>
#include <cctype>
#include <unordered_map>

// ---- Refnums: a cookie for each open file, which holds the library's id of the file.

static CookieJar<uint64_t> gRefnums;
static std::atomic<int32_t> gLiveRefnums;  // while there are any, the library has a file open

MgErr InitKVRFRefnums() {
    return gRefnums.Create();
}
void UninitKVRFRefnums() {
    gRefnums.Dispose();
    // Disposing of the whole jar bypasses DisposeKVRFRefnum, so the count is reset by hand.
    gLiveRefnums = 0;
}

MagicCookie NewKVRFRefnum(uint64_t file) {
    const MagicCookie refnum = gRefnums.IsValid() ? gRefnums.NewCookie(file) : 0;
    if (!refnum) ThrowKvsError(kErrIO);
    gLiveRefnums++;
    return refnum;
}
uint64_t KVRFRefnumToFileId(MagicCookie refnum) {
    uint64_t file = kKvsNone;
    // A refnum that holds kKvsNone counts as bad; CloseKVRFRefnum relies on this to block a refnum
    // during the close.
    if (!gRefnums.IsValid() || gRefnums.GetCookieInfo(refnum, &file) || file == kKvsNone)
        ThrowKvsError(kErrKvsBadRefnum);
    return file;
}
void SetKVRFRefnum(MagicCookie refnum, uint64_t file) {
    gRefnums.SetCookieInfo(refnum, file);
}
void DisposeKVRFRefnum(MagicCookie refnum) {
    // Only a successful disposal lowers the count, so disposing of a refnum twice does not count
    // twice.
    if (!gRefnums.DisposeCookie(refnum)) gLiveRefnums--;
}
bool IsKVRFRefnum(MagicCookie refnum) {
    return gRefnums.IsValid() && gRefnums.IsACookie(refnum);
}
void GetKVRFRefnums(CookieList* list) {
    if (gRefnums.IsValid()) gRefnums.GetCookieList(list);
}

// ---- The locks of files

void NormaliseKVRFPath(std::string* path) {
    const size_t dot = path->rfind('.'), separator = path->find_last_of("/\\");
    // A dot before the last separator belongs to a folder: "/data.v1/run" becomes
    // "/data.v1/run.kvrf".
    if (dot == std::string::npos || (separator != std::string::npos && dot < separator)) {
        *path += ".kvrf";
        return;
    }
    // Only this copy is put in lower case. "run.KVRF" stays as it is, "run." becomes "run.kvrf"
    // and "run.txt" becomes "run.txt.kvrf".
    std::string extension = path->substr(dot + 1);
    std::transform(extension.begin(), extension.end(), extension.begin(),
                   [](unsigned char c) { return std::tolower(c); });
    if (extension.empty())
        *path += "kvrf";
    else if (extension != "kvrf" && extension != "kvrf_index")
        *path += ".kvrf";
}

namespace {
// Neither of "Run.kvrf" and "run.KVRF" sorts before the other, so the map treats them as one key.
struct CIStringCompare {
    bool operator()(const std::string& a, const std::string& b) const {
        return std::lexicographical_compare(
            a.begin(), a.end(), b.begin(), b.end(),
            [](unsigned char x, unsigned char y) { return std::tolower(x) < std::tolower(y); });
    }
};
}  // namespace

// The lock of a file. Each thread that holds it or waits for it has a reference, and so has each id of the open file.
struct kvsFileLockGuard::kvsFileMutex {
    std::mutex mutex;
    uint32_t references = 0;
    // The spelling that created the entry; Release finds the map entry by it.
    std::string path;
};

struct kvsFileLockGuard::kvsFileLockManager {
    using kvsLockMap = std::map<std::string, kvsFileMutex, CIStringCompare>;

    std::mutex mutex;  // guards the maps and all references
    // A std::map never moves its elements, so the pointers in byId and in the guards stay valid
    // while other files come and go.
    kvsLockMap byPath;
    std::unordered_map<uint64_t, kvsFileMutex*> byId;

    kvsFileMutex* GetOrCreateByPath(const std::string& path) {
        const std::lock_guard hold(mutex);
        kvsFileMutex& file = byPath[path];
        if (!file.references++) file.path = path;
        return &file;
    }
    void RegisterFileId(uint64_t id, kvsFileMutex* file) {
        if (id == kKvsNone || !file) ThrowKvsError(kErrKvsGeneral);
        const std::lock_guard hold(mutex);
        byId[id] = file;
        // This reference outlives the guard. On opening, LockByPath makes it 1, registering 2 and
        // Unlock 1 again, which keeps the entry for later lookups by id.
        file->references++;
    }
    kvsFileMutex* GetByFileId(uint64_t id) {
        const std::lock_guard hold(mutex);
        const auto found = byId.find(id);
        if (found == byId.end()) return nullptr;
        // Taken under the manager's mutex, so the entry cannot vanish before the caller has locked
        // it.
        found->second->references++;
        return found->second;
    }
    void Release(kvsFileMutex* file) {
        const std::lock_guard hold(mutex);
        if (--file->references) return;
        // Ids that point at the entry must go before the entry itself is destroyed.
        std::erase_if(byId, [&](const auto& entry) { return entry.second == file; });
        byPath.erase(byPath.find(file->path));
    }
};

kvsFileLockGuard::kvsFileLockManager& kvsFileLockGuard::Manager() {
    static auto* const manager = new kvsFileLockManager;
    return *manager;
}

kvsFileLockGuard::~kvsFileLockGuard() {
    Unlock();
}

void kvsFileLockGuard::LockByPath(const std::string& path) {
    if (m_mutex) ThrowKvsError(kErrKvsGeneral);
    if (path.empty()) return;
    std::string file = path;
    NormaliseKVRFPath(&file);
    m_mutex = Manager().GetOrCreateByPath(file);
    // The manager's mutex is free again by now, so waiting for one file does not hold up work on
    // others.
    m_mutex->mutex.lock();
}
void kvsFileLockGuard::LockByFileId(uint64_t file) {
    if (m_mutex) ThrowKvsError(kErrKvsGeneral);
    m_mutex = Manager().GetByFileId(file);
    if (!m_mutex) ThrowKvsError(kErrKvsBadRefnum);
    m_mutex->mutex.lock();
}
void kvsFileLockGuard::RegisterFileId(uint64_t file) {
    if (m_mutex) Manager().RegisterFileId(file, m_mutex);
}
void kvsFileLockGuard::ReleaseFileIdReference() {
    // Gives back the reference of RegisterFileId while the guard keeps its own. The count goes
    // from 2 to 1 if nobody else waits, and Unlock then removes the entry.
    if (m_mutex) Manager().Release(m_mutex);
}
void kvsFileLockGuard::Unlock() {
    if (!m_mutex) return;
    // Unlocking comes first, because Release may destroy the mutex.
    m_mutex->mutex.unlock();
    Manager().Release(m_mutex);
    m_mutex = nullptr;
}
void kvsFileLockGuard::ForgetAll() {
    kvsFileLockManager& manager = Manager();
    const std::lock_guard hold(manager.mutex);
    manager.byId.clear();
    manager.byPath.clear();
}

// ---- The nodes that run

// The number of running nodes, or far below 0 while the library is being unloaded.
static std::atomic<int32_t> gRunning;
// So far below 0 that nodes which briefly add 1 while they try to start cannot lift the count to
// 0.
static constexpr int32_t kUnloading = -(1 << 30);
static std::mutex gUnloadMutex;  // held while the library is unloaded

qxKvsFileLock::qxKvsFileLock() {
    // A previous value below 0 means that unloading is under way: take the 1 back, wait until
    // gUnloadMutex is free, and try again.
    while (gRunning.fetch_add(1) < 0) {
        gRunning.fetch_sub(1);
        const std::lock_guard wait(gUnloadMutex);
    }
}
qxKvsFileLock::~qxKvsFileLock() {
    // Must come before the count falls; at 0 an unload may run ForgetAll and destroy the mutex
    // still held.
    Unlock();
    gRunning.fetch_sub(1);
}

uint64_t qxKvsFileLock::LockRefnum(MagicCookie refnum) {
    // Looked up before binding, so a bad refnum does not cause the library to be loaded.
    const uint64_t file = KVRFRefnumToFileId(refnum);
    BindKVRFLibrary();
    LockByFileId(file);
    if (KVRFRefnumToFileId(refnum) != file) ThrowKvsError(kErrKvsBadRefnum);
    return m_file = file;
}

MgErr UnloadKVRFLibraryIfIdle() {
    if (gLiveRefnums.load() > 0 || !IsKVRFLibraryLoaded()) return kErrNone;
    const std::lock_guard hold(gUnloadMutex);
    int32_t none = 0;
    // Succeeds only from exactly 0. From here until the count is restored, no node can start.
    if (!gRunning.compare_exchange_strong(none, kUnloading)) return kErrNone;
    MgErr result = kErrNone;
    try {
        // Not 0, so nothing is unloaded if another thread has already done it since the first
        // check.
        uint64_t open = kKvsNone;
        if (IsKVRFLibraryLoaded()) KvsOpenFilesGetCnt(&open);
        if (!open) {
            UnloadKVRFLibrary();
            kvsFileLockGuard::ForgetAll();
        }
    } catch (const kvsException& failure) {
        result = failure.Code();
    } catch (...) {
        result = kErrKvsNotUnloaded;
    }
    // Subtracts instead of storing 0, since a starting node may have added its 1: kUnloading + 1
    // becomes 1, and that node's own fetch_sub makes it 0.
    gRunning.fetch_sub(kUnloading);
    return result;
}

// ---- The buffer of a file

void FinishKVRFBufferTransaction(uint64_t file) {
    MgErr error = kErrNone;
    KvsFileBufErrorGet(&error, file);
    // kErrKvsStandardLayout does not stop the write; after any other error the pending data are
    // dropped by the clear below.
    if ((!error || error == kErrKvsStandardLayout) && KvsFileBufIsTransactionPending.Ask(file))
        KvsFileBufFlush(1, file);
    KvsFileBufClear(file);
    KvsFileBufErrorSet(kErrNone, file);
}

void ClearKVRFBuffer(MgErr code, uint64_t file) {
    if (file == kKvsNone || !IsKVRFLibraryLoaded()) return;
    // Status ignores failures, since RunKvsNode calls this outside TryKvs and an exception would
    // leave the node.
    KvsFileBufClear.Status(file);
    KvsFileBufErrorSet.Status(code, file);
}

void RejectAdvancedKVRFFile(uint64_t file) {
    // Preset to true, so an answer that is never written rejects the file.
    uint8_t advanced = true;
    KvsIsFileAdv(&advanced, file);
    if (advanced) ThrowKvsError(kErrKvsAdvanced);
}
void CheckKVRFInMemory(uint64_t file, bool expected) {
    uint8_t inMemory = true;
    KvsIsFileInMem(file, &inMemory);
    if (inMemory && !expected) ThrowKvsError(kErrKvsInMemory);
    if (!inMemory && expected) ThrowKvsError(kErrKvsNotInMemory);
}
