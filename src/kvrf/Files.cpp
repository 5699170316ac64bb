/*
 * Opens, closes, flushes and defragments measurement files, and turns refnums into file ids and
 * paths. The nodes do their work inside RunKvsNode with a lock, taken by path while there is no
 * refnum yet and by refnum afterwards. An opened file goes through AdoptKVRFFile, which ties
 * together its id, its refnum and its cleanup procedure; KVSFileCloseWorker settles the buffer,
 * closes the file and has ReleaseKVRFFile undo those ties. That worker serves both the close nodes
 * and the cleanup at the program's end, and atEnd decides whether an error may leave the file
 * open.
 */
#include "kvrf/Files.h"

#include <stdlib.h>
#include <unistd.h>

#include <filesystem>

#include "kvrf/KvsNames.h"
#include "kvrf/KvsTypes.h"
#include "mgcore/PathRef.h"
#include "qxrt/FileIO.h"
#include "qxrt/MeasurementFiles.h"

// Up to the making of the refnum a failure undoes everything. After that the file belongs to its
// refnum: if creating or flushing the root object fails, the error goes out, but the file stays
// open with a valid refnum and is closed by the cleanup procedure.
void AdoptKVRFFile(qxKvsFileLock& lock, uint64_t file, uint32_t* refnum, CleanupProc close, bool root) {
    lock.RegisterFileId(file);
    MagicCookie made = 0;
    try {
        made = NewKVRFRefnum(file);
    } catch (...) {
        // The status of this close is dropped, so that the caller sees the error that stopped the
        // refnum from being made.
        KvsFileClose.Status(file);
        lock.ReleaseFileIdReference();
        throw;
    }
    lock.SetFile(file);
    if (refnum) *refnum = made;
    // The argument is the refnum's number itself, packed into a pointer. It points at nothing and
    // must be unpacked with RefnumOfCleanup.
    RTSetCleanupProc(close, CleanupArgument(made), kCleanOnIdle);
    if (!root) return;
    // Empty group and channel names give the path of the file's own object. The look-up leaves
    // object at kKvsNone when it is missing.
    const std::string path = MakeKVRFObjectPath({}, {});
    uint64_t object = kKvsNone;
    KvsFileGetObjIdFromPathA(path.c_str(), file, &object);
    if (object != kKvsNone) return;
    KvsObjCreateExA(path.c_str(), kKvsFileLevel, file, &object);
    KvsFileBufFlush(0, file);  // otherwise clearing the buffer would drop the data
}

void ReleaseKVRFFile(qxKvsFileLock& lock, uint32_t refnum, CleanupProc close) {
    lock.ReleaseFileIdReference();
    // The removal has to name the same procedure and argument as the registration in
    // AdoptKVRFFile, so close must be the one the file was opened with.
    if (close) RTSetCleanupProc(close, CleanupArgument(refnum), kCleanRemove);
    DisposeKVRFRefnum(refnum);  // last: its number may be the next file's
}

// Opens or creates a file on the disk and hands out its refnum. The path is locked before the
// library opens it, and AdoptKVRFFile takes over once there is a file id.
MgErr KVSFileOpen(Path path, uint32_t* refnum, int16_t operation, int16_t optionA, int64_t, int16_t version,
                  uint8_t optionB) {
    // Zeroed outside the node, so a failed open leaves no old refnum with the caller.
    if (refnum) *refnum = 0;
    return RunKvsNode(kClearKvsBuffer, [&](qxKvsFileLock& lock) {
        BindKVRFLibrary();
        const std::string text = KVRFPathToString(path);
        lock.LockByPath(text);
        // Both bits are inverted: a zero option sets its flag. With both options zero the flags
        // are 0x1080; with optionA set and optionB zero they are 0x1000.
        const uint32_t flags = (optionA ? 0 : 0x80) | (optionB ? 0 : 0x1000);
        // The parameter counts from 0 and the function from 1, so version 0 asks for the code of
        // 1.
        const uint32_t code = KVRFFormatVersionCode(version + 1);
        uint64_t file = kKvsNone;
        KvsFileOpenExA(text.c_str(), operation, flags, code, &file);
        // Operation 4 leaves out the root object, so such an open writes nothing to the file from
        // here.
        AdoptKVRFFile(lock, file, refnum, CloseKVRFFileAtEnd, operation != 4);
    });
}

// Writes the file's buffer to the disk. After an error everything is as before, so that the program can make room and
// try again.
static MgErr SettleBeforeClose(uint64_t file, bool inMemory, const KvsDump& dump) {
    if (!inMemory) {
        // Files of the wrong kind are turned away before their buffer is touched. CloseOpenFiles
        // in the service depends on the errors kErrKvsAdvanced and kErrKvsInMemory to choose
        // another way of closing.
        RejectAdvancedKVRFFile(file);
        CheckKVRFInMemory(file, false);
        FinishKVRFBufferTransaction(file);
        return kErrNone;
    }
    CheckKVRFInMemory(file, true);
    // Without a path the contents are given up: the close that follows discards them.
    if (!dump.path) return kErrNone;
    const std::string path = KVRFPathToString(dump.path);
    // Data still in the buffer must reach the in-memory file first, or the dump would lack them.
    KvsFileBufFlush(3, file);
    const MgErr err = KvsFileInMemDumpToDiskA.Status(file, path.c_str(), dump.option);
    // An incomplete dump is a result, not a failure: the worker still closes the file and then
    // reports this code. Other errors are thrown and, unless the program has ended, keep the file
    // open.
    if (err != kErrKvsDumpIncomplete) CheckKvs(err);
    return err;
}

// Runs in three steps: settle the buffer, close in the library, release the refnum. Before the
// program's end an error in one of the first two returns at once and leaves the refnum usable for
// another try. At the end the steps all run, and the first error is the one returned.
MgErr KVSFileCloseWorker(uint32_t refnum, bool inMemory, const KvsDump& dump, bool atEnd) {
    return RunKvsNode(kLeaveKvsBuffer, [&](qxKvsFileLock& lock) -> MgErr {
        KVRFRefnumToFileId(refnum);
        // With the library not loaded there can be no open file to close.
        if (!IsKVRFLibraryLoaded()) return kErrNone;
        const uint64_t file = lock.LockRefnum(refnum);
        MgErr result = TryKvs([&] { return SettleBeforeClose(file, inMemory, dump); });
        if (result && result != kErrKvsDumpIncomplete && !atEnd) return result;
        // At the end a failed close doesn't stop the release below, and its code is kept just when
        // settling gave none.
        if (const MgErr err = CloseKVRFRefnum(refnum, file, atEnd, [&] { return KvsFileClose.Status(file); })) {
            if (!atEnd) return err;
            if (!result) result = err;
        }
        // At the end the cleanup procedure is itself the caller, so there is no registration to
        // take back. Otherwise the choice must match the procedure registered at the open.
        ReleaseKVRFFile(lock, refnum, atEnd ? nullptr : inMemory ? CloseKVRFFileInMemoryAtEnd : CloseKVRFFileAtEnd);
        return result;
    });
}

void CloseKVRFFileAtEnd(void* refnum) {
    KVSFileCloseWorker(RefnumOfCleanup(refnum), false, {}, true);
}
MgErr KVSFileClose(uint32_t refnum) {
    return KVSFileCloseWorker(refnum, false, {}, false);
}

MgErr KVSFileFlush(uint32_t refnum) {
    return RunKvsNode(kLeaveKvsBuffer, [&](qxKvsFileLock& lock) { KvsFileBufFlush(3, lock.LockRefnum(refnum)); });
}

// Doesn't report failure: when there is no temporary folder, or none can be made in it, both
// strings stay empty and Text() gives an empty path.
KvsWorkFile::KvsWorkFile(std::atomic<uint32_t>* made) {
    const AutoPath folder(FEmptyPath(nullptr));
    if (folder && !FTmpDir(folder)) TryKvs([&] { m_folder = KVRFPathToString(folder); });
    if (m_folder.empty()) return;
    // mkdtemp replaces the six X in the string's own characters and creates the folder with access
    // for its owner alone.
    m_folder += "/qxtXXXXXX";
    // On failure the name is cleared, so that Remove doesn't act on a folder that was not made
    // here. On success the third file of process 4711 is called 3qxt4711.kvrf.
    if (!mkdtemp(m_folder.data()))
        m_folder.clear();
    else
        m_path = m_folder + '/' + std::to_string(++*made) + "qxt" + std::to_string(getpid()) + ".kvrf";
}
// Removes the folder with everything in it, including what the library may have put beside the
// work file. Errors are dropped, since the work itself has succeeded by then.
void KvsWorkFile::Remove() {
    std::error_code ignored;
    if (!m_folder.empty()) std::filesystem::remove_all(m_folder, ignored);
}

// Takes the file by path, like KVSFileDeleteData, and numbers its work files with a counter of its
// own. An error in the library call skips the removal.
MgErr KVSFileDefragment(Path path) {
    static std::atomic<uint32_t> made;
    return RunKvsNode(kLeaveKvsBuffer, [&](qxKvsFileLock& lock) {
        BindKVRFLibrary();
        const std::string text = KVRFPathToString(path);
        lock.LockByPath(text);
        KvsWorkFile work(&made);
        KvsFileDefragmentA(text.c_str(), work.Text());
        work.Remove();
    });
}

// The ids are kept in locals and written even after an error. When the refnum is good but the
// object can't be loaded, the caller gets the file's id together with kKvsNone for the object.
MgErr KVSFileRefnumToFileID(uint32_t refnum, LStrHandle* group, LStrHandle* channel, uint64_t* file, uint64_t* object) {
    uint64_t foundFile = kKvsNone, foundObject = kKvsNone;
    const MgErr err = RunKvsNode(kLeaveKvsBuffer, [&](qxKvsFileLock& lock) {
        foundFile = lock.LockRefnum(refnum);
        foundObject = LoadKVRFObjectMetadata(TextIn(group), TextIn(channel), foundFile);
    });
    if (file) *file = foundFile;
    if (object) *object = foundObject;
    return err;
}

// Returns kErrNone even when the look-up fails; the caller learns of it from the path, which then
// is not-a-path.
MgErr KVSRefNumToPath(uint32_t refnum, Path* path) {
    if (!path) return kErrNone;
    const MgErr err = RunKvsNode(kLeaveKvsBuffer, [&](qxKvsFileLock& lock) {
        KvsText text;
        KvsGetFilePathA(&text, lock.LockRefnum(refnum));
        CheckKvs(FFileSystemCStrToPath(TextOrEmpty(text), path));
    });
    // A path the caller already has is changed in place; a new one is made just when there is
    // none.
    if (err && *path)
        FNotAPath(*path);
    else if (err)
        *path = FNotAPath(nullptr);
    return kErrNone;
}
