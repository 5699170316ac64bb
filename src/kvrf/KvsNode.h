// What every node on measurement files does around its work: refnums, a lock for each file, one form of errors, and the
// end of the library when nobody needs it.
//
//     MgErr KVSFileFlush(uint32_t refnum) {
//         return RunKvsNode(kLeaveKvsBuffer, [&](qxKvsFileLock& lock) { KvsFileBufFlush(3, lock.LockRefnum(refnum));
//         });
//     }
//
// Order of the locks: that of a file, then those of this module, which are held for moments only.
#pragma once
#include <map>
#include <mutex>
#include <string>

#include "kvrf/KvsLibrary.h"
#include "mgcore/CookieManager.h"
#include "qxrt/Errors.h"

MgErr InitKVRFRefnums();
void UninitKVRFRefnums();
MagicCookie NewKVRFRefnum(uint64_t file);         // throws kErrIO
uint64_t KVRFRefnumToFileId(MagicCookie refnum);  // throws kErrKvsBadRefnum
void DisposeKVRFRefnum(MagicCookie refnum);
void SetKVRFRefnum(MagicCookie refnum, uint64_t file);
bool IsKVRFRefnum(MagicCookie refnum);
void GetKVRFRefnums(CookieList* list);

void NormaliseKVRFPath(std::string* path);  // adds the extension that the library would add

// Holds the lock of at most one file. Paths that differ only in the case of letters share a lock.
class kvsFileLockGuard {
public:
    kvsFileLockGuard() = default;
    virtual ~kvsFileLockGuard();
    kvsFileLockGuard(const kvsFileLockGuard&) = delete;
    kvsFileLockGuard& operator=(const kvsFileLockGuard&) = delete;

    void LockByPath(const std::string& path);  // an empty path locks nothing
    void LockByFileId(uint64_t file);
    void RegisterFileId(uint64_t file);  // call it after the library has opened the file
    void ReleaseFileIdReference();       // call it after the library has closed the file
    void Unlock();
    static void ForgetAll();  // call it when nothing holds a lock

private:
    struct kvsFileMutex;
    struct kvsFileLockManager;
    static kvsFileLockManager& Manager();
    kvsFileMutex* m_mutex = nullptr;
};

// The frame of a node's work: the library stays loaded as long as one exists.
class qxKvsFileLock final : public kvsFileLockGuard {
public:
    qxKvsFileLock();
    ~qxKvsFileLock() override;

    // Binds the library and locks the file. Then the refnum is looked up again, since the file may have been closed,
    // and its id may belong to another file by now.
    uint64_t LockRefnum(MagicCookie refnum);
    void SetFile(uint64_t file) { m_file = file; }  // for nodes that open a file
    uint64_t File() const { return m_file; }        // kKvsNone until a file is locked or set

private:
    uint64_t m_file = kKvsNone;
};

MgErr UnloadKVRFLibraryIfIdle();  // call it last in every node

// For each file the library has a buffer for data that were read, and for data to write.
void FinishKVRFBufferTransaction(uint64_t file);  // writes pending data, unless an error came before
void ClearKVRFBuffer(MgErr code, uint64_t file);  // the code is kept as the buffer's error
void RejectAdvancedKVRFFile(uint64_t file);
void CheckKVRFInMemory(uint64_t file, bool expected);

template <class Work>
MgErr TryKvs(Work work) {
    try {
        if constexpr (requires { MgErr{work()}; })
            return work();
        else
            work();
        return kErrNone;
    } catch (const kvsException& failure) {
        return failure.Code();
    } catch (...) {
        return kErrKvsGeneral;
    }
}

// Closes a file. Meanwhile its refnum leads nowhere, since the library may give the id to another file before the close
// is done. After a failure the refnum gets its file back, unless the file goes in any case.
template <class Close>
MgErr CloseKVRFRefnum(MagicCookie refnum, uint64_t file, bool goesAnyway, Close close) {
    SetKVRFRefnum(refnum, kKvsNone);
    const MgErr err = close();
    if (err && !goesAnyway) SetKVRFRefnum(refnum, file);
    return err;
}

enum KvsBufferAtEnd { kLeaveKvsBuffer, kClearKvsBuffer, kClearKvsBufferAndError };
template <class Work>
MgErr RunKvsNode(KvsBufferAtEnd atEnd, Work work) {
    MgErr code;
    {
        qxKvsFileLock lock;
        code = TryKvs([&] { return work(lock); });
        if (atEnd != kLeaveKvsBuffer) ClearKVRFBuffer(atEnd == kClearKvsBuffer ? code : kErrNone, lock.File());
    }
    const MgErr idle = UnloadKVRFLibraryIfIdle();
    return code ? code : idle;
}
