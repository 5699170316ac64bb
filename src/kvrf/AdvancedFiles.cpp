// Files for fast streaming: blocks of raw data at given positions.
#include <algorithm>
#include <cmath>

#include "kvrf/Files.h"
#include "kvrf/KvsNames.h"
#include "kvrf/KvsTypes.h"
#include "kvrf/Nodes.h"
#include "tdcore/TDArray.h"
#include "typedesc/DSTM.h"

namespace {

// Implements the nodes that stream raw data to and from files: opening and closing, describing
// channels, choosing the next position, and synchronous reads and writes. Those that work on a
// file run inside RunKvsNode, get the file from the lock, and leave by ThrowKvsError when a
// condition fails. On a file that is already open, CheckAdvanced comes before the work proper.
// Reads and writes pass no position of their own; SetNextFilePos is the call that gives one to the
// library, and it needs a channel that the file already has.
enum Access { kAnyAccess, kSynchronous, kAsynchronous };
// Throws unless the file is an advanced one that suits the access. kAnyAccess asks no more than
// that, and kSynchronous refuses asynchronous files. kAsynchronous demands one, and also that its
// asynchronous transfers are not configured yet.
void CheckAdvanced(uint64_t file, Access access) {
    uint8_t advanced = false, asynchronous = false, configured = false;
    KvsIsFileAdv(&advanced, file);
    if (!advanced) ThrowKvsError(kErrKvsNotAdvanced);
    if (access == kAnyAccess) return;
    KvsAdvIsFileAsync(&asynchronous, file);
    if (access == kSynchronous && asynchronous) ThrowKvsError(kErrKvsAsync);
    if (access == kSynchronous) return;
    if (!asynchronous) ThrowKvsError(kErrKvsNotAsync);
    KvsAdvIsEDVRAsyncIOConfigured(1, &configured, file);
    if (configured) ThrowKvsError(kErrKvsAsyncConfigured);
}

// One call moves less than 4 GB. Unbuffered files want whole sectors, but for the last piece.
template <class Move>
void InPieces(uint64_t file, uint64_t bytes, Move move) {
    uint8_t unbuffered = false;
    KvsAdvIsFileUnbufed(&unbuffered, file);
    // 0xFFFFF000 is a multiple of 4096, so every piece but the last is too. An unbuffered transfer
    // of 5368709120 bytes is split into 4294963200 and 1073745920. Up to 0xFFFFFFFF bytes go in
    // one piece, and for 0 bytes move isn't called.
    const uint64_t most = unbuffered && bytes > 0xFFFFFFFF ? 0xFFFFF000 : 0xFFFFFFFF;
    for (uint64_t done = 0; done < bytes;) {
        const uint64_t piece = std::min(most, bytes - done);
        move(done, static_cast<uint32_t>(piece));
        done += piece;
    }
}

// The element type of an array, if its values may lie in a file as they are in memory: they must own nothing.
const TDImpPtr& RawElement(const TDImpPtr& array) {
    if (array.IsSubArray()) ThrowKvsError(kErrNotSupported);
    const TDImpPtr& element = GetEltTDRFromContainer(array);
    if (!array.IsArray() || !IsKvsFlat(element)) ThrowKvsError(kErrKvsNoDataType);
    return element;
}

MgErr SetNextFilePos(uint32_t refnum, const int64_t* position, int16_t mode, LStrHandle channel, LStrHandle group,
                     uint8_t flag) {
    return RunKvsNode(kClearKvsBuffer, [&](qxKvsFileLock& lock) {
        const uint64_t file = lock.LockRefnum(refnum);
        CheckAdvanced(file, kAnyAccess);
        // Iterator and filter belong to the file's buffer, so both are set anew before the search
        // for this one path.
        KvsFileBufIteratorSetA(0, nullptr, file);
        KvsFileBufFilterClear(file);
        KvsFileBufFilterAddA(MakeKVRFChannelPath(TextOf(group), TextOf(channel)).c_str(), 0, file);
        uint32_t status = 0;
        uint64_t count = 0;
        KvsFileBufReadEx(10, &status, file);
        KvsFileBufGetObjCnt(&count, file);
        // No match and several matches end in the same error, so the object used below is the only
        // one found.
        if (count != 1) ThrowKvsError(kErrKvsNotFound);
        // Without a position 0 is passed. Mode 1 goes to the library as 2, other modes as they
        // are.
        KvsAdvSetNextFilePos(position ? *position : 0, mode == 1 ? 2 : mode, flag, file, FirstKvsObject(file));
    });
}

// Serves both the close node and the cleanup. The node stops at the first error and reports it;
// with atEnd set, errors don't stop the steps that follow, so that the file is still released.
MgErr CloseAdvanced(uint32_t refnum, uint32_t timeoutMs, uint8_t option, bool atEnd) {
    return RunKvsNode(kLeaveKvsBuffer, [&](qxKvsFileLock& lock) -> MgErr {
        KVRFRefnumToFileId(refnum);
        if (!IsKVRFLibraryLoaded()) return kErrNone;
        const uint64_t file = lock.LockRefnum(refnum);
        // TryKvs gives the failure back as a code instead of letting it leave the lambda;
        // otherwise the cleanup could not go on to close the file.
        const MgErr result = TryKvs([&] {
            CheckAdvanced(file, kAnyAccess);
            MgErr error = kErrNone;
            KvsFileBufErrorGet(&error, file);
            // Metadata is written only if the buffer holds no error. The buffer and its error are
            // cleared in either case.
            if (!error && KvsFileBufIsTransactionPending.Ask(file)) KvsAdvFlushBufedMetaData(1, file);
            KvsFileBufClear(file);
            KvsFileBufErrorSet(kErrNone, file);
        });
        // Returns before closing is tried, so the refnum stays in use after a failed flush.
        if (result && !atEnd) return result;
        const MgErr err =
            CloseKVRFRefnum(refnum, file, atEnd, [&] { return KvsAdvFileClose.Status(option != 0, timeoutMs, file); });
        if (err && !atEnd) return err;
        // No cleanup function is named at the end, because it is the cleanup itself that is
        // running.
        ReleaseKVRFFile(lock, refnum, atEnd ? nullptr : CloseAdvancedKVRFFileAtEnd);
        // If both parts failed, the earlier error is the one reported.
        return result ? result : err;
    });
}

// Null means 10 seconds and 2.5 gives 2500. Long times stop at 4294967294, one below the value for
// waiting without limit.
uint32_t MillisecondsOf(const double* seconds) {
    if (!seconds) return 10000;
    if (*seconds < 0) return 0xFFFFFFFF;  // a negative time stands for "for ever"
    // A NaN gets past the test for negative times and must be caught before the cast, which is
    // undefined for it.
    return std::isnan(*seconds) ? 0 : static_cast<uint32_t>(std::min(*seconds * 1000, 4294967294.0));
}

}  // namespace

MgErr KVSAdvFileOpen(Path path, uint32_t* refnum, int16_t operation, uint32_t* zero) {
    // Cleared before anything can fail, so a failed open leaves 0 in both.
    if (refnum) *refnum = 0;
    if (zero) *zero = 0;
    return RunKvsNode(kClearKvsBuffer, [&](qxKvsFileLock& lock) {
        BindKVRFLibrary();
        const std::string text = KVRFPathToString(path);
        // There is no refnum yet, so the lock is taken by path, and before the file is opened.
        lock.LockByPath(text);
        uint64_t file = kKvsNone;
        KvsFileOpenExA(text.c_str(), operation, operation == 4 ? 0x1400 : 0x1600, KVRFFormatVersionCode(2), &file);
        // The cleanup function given here is the one that CloseAdvanced passes to ReleaseKVRFFile;
        // change both together.
        AdoptKVRFFile(lock, file, refnum, CloseAdvancedKVRFFileAtEnd, operation != 4);
    });
}
MgErr KVSAdvFileClose(uint32_t refnum, const double* timeoutSeconds, uint8_t option) {
    return CloseAdvanced(refnum, MillisecondsOf(timeoutSeconds), option, false);
}
// Closes with a timeout of 0 and drops the error, as there is no caller to take it.
void CloseAdvancedKVRFFileAtEnd(void* refnum) {
    CloseAdvanced(RefnumOfCleanup(refnum), 0, false, true);
}

MgErr KVSAdvSetChannelInfo(uint32_t refnum, LStrHandle group, const void* names, int32_t namesType, const DSTM* types,
                           int32_t dataType, uint32_t valuesPerChannel, int16_t layout) {
    return RunKvsNode(kClearKvsBuffer, [&](qxKvsFileLock& lock) {
        const uint64_t file = lock.LockRefnum(refnum);
        CheckAdvanced(file, kAnyAccess);
        GetOrCreateKVRFGroup(TextOf(group), file);
        const TDImpPtr& nameType = DSTMGetTD(*types, static_cast<uint32_t>(namesType))->type;
        const TDImpPtr& element = DSTMGetTD(*types, static_cast<uint32_t>(dataType))->type;
        const uint64_t count = DescribeArrayData(nameType, names).Count();
        // With layout 1 a row holds one value of each channel: three DBL channels make 24 bytes.
        // Other layouts pass 0. The width has to fit 32 bits.
        const uint64_t rowBytes = layout == 1 ? element.DataSize() * count : 0;
        if (rowBytes > 0xFFFFFFFF) ThrowKvsError(kErrBadArg);
        const uint32_t type = KvsTypeOfElement(element);
        for (uint64_t i = 0; i < count; i++) {
            const std::string path = MakeKVRFChannelPathFromArray(TextOf(group), names, nameType, i);
            uint64_t channel = kKvsNone, indices = 0;
            KvsFileBufGetObjIdFromPathA(path.c_str(), file, &channel);
            // channel still holds kKvsNone if the lookup found nothing; only then is the object
            // created.
            if (channel == kKvsNone) KvsObjCreateExA(path.c_str(), kKvsChannelLevel, file, &channel);
            KvsObjGetIdxCntIM(&indices, file, channel);
            // A channel that already has an index is refused. Those before it in the list have
            // been given theirs by then and keep it.
            if (indices) ThrowKvsError(kErrKvsDuplicate);
            KvsObjSetIdx(type, -1, 1, valuesPerChannel, rowBytes, file, channel);
        }
    });
}

MgErr KVSAdvSetNextFilePosA(uint32_t refnum, const int64_t* position, int16_t mode, LStrHandle channel,
                            LStrHandle group) {
    return SetNextFilePos(refnum, position, mode, channel, group, 1);
}
MgErr KVSAdvSetNextFilePosB(uint32_t refnum, const int64_t* position, int16_t mode, LStrHandle channel,
                            LStrHandle group) {
    return SetNextFilePos(refnum, position, mode, channel, group, 0);
}

MgErr KVSAdvWrite(uint32_t refnum, const void* array, const DSTM* types, int32_t arrayType) {
    return RunKvsNode(kClearKvsBuffer, [&](qxKvsFileLock& lock) {
        const uint64_t file = lock.LockRefnum(refnum);
        CheckAdvanced(file, kSynchronous);
        // Buffered metadata goes out before the raw data that follows it.
        KvsAdvFlushBufedMetaData(0, file);
        const TDImpPtr& type = DSTMGetTD(*types, static_cast<uint32_t>(arrayType))->type;
        const uint32_t size = RawElement(type).DataSize();
        const UHandle block = *static_cast<const UHandle*>(array);
        // A null handle is an empty array: nothing is written and the node succeeds, though the
        // checks above have been made.
        if (!block) return;
        size_t count = 0;
        const auto& shape = static_cast<const TDArrayBaseImp&>(*type);
        // The block begins with the dimension sizes. CountElts multiplies them and returns false
        // if the product is too large.
        if (!shape.CountElts(reinterpret_cast<const int32_t*>(*block), &count)) ThrowKvsError(kErrKvsTooLong);
        const uint8_t* const data = ArrayElts(type, block);
        InPieces(file, count * size,
                 [&](uint64_t done, uint32_t bytes) { KvsAdvWriteRawData(data + done, bytes, 0, file); });
    });
}

MgErr KVSAdvRead(uint32_t refnum, void* array, const DSTM* types, int32_t arrayType, uint8_t* endOfFile,
                 const int64_t* count) {
    bool atEnd = false;
    const MgErr err = RunKvsNode(kClearKvsBuffer, [&](qxKvsFileLock& lock) {
        const uint64_t file = lock.LockRefnum(refnum);
        CheckAdvanced(file, kSynchronous);
        if (!array) return;
        const TDImpPtr& type = DSTMGetTD(*types, static_cast<uint32_t>(arrayType))->type;
        const uint32_t size = RawElement(type).DataSize();
        // Only one dimension can be sized from a plain count of elements.
        if (type.NumDims() != 1) ThrowKvsError(kErrKvsNoDataType);
        // Null and -1 both ask for all that is available; other negative counts are errors.
        if (count && (*count < -1 || *count > 0x7FFFFFFF)) ThrowKvsError(kErrBadArg);
        uint64_t available = 0;
        KvsAdvGetReadBufSize(&available, file);
        // Only whole elements are read: 20 available bytes give two DBL, and 4 bytes stay behind.
        uint64_t wanted = available / size;
        if (count && *count >= 0) wanted = std::min(wanted, static_cast<uint64_t>(*count));
        if (wanted > 0x7FFFFFFF) ThrowKvsError(kErrKvsTooLong);
        // The array takes its new size before the data arrives, so it keeps that size if a read
        // fails.
        uint8_t* const data = SizeArrayHandle1D(static_cast<UHandle*>(array), type, wanted);
        InPieces(file, wanted * size, [&](uint64_t done, uint32_t bytes) {
            // The library takes the address of a pointer, so it gets a local one for each piece.
            void* place = data + done;
            KvsAdvReadRawData(&place, bytes, 0, file);
        });
        KvsAdvGetReadBufSize(&available, file);
        // The end is reached when less than one element remains, as with the 4 bytes above.
        // Reading no elements, even by a count of 0, reports it too.
        atEnd = available < size || !wanted;
    });
    // An error also reports the end, so a loop that reads until then stops.
    if (endOfFile) *endOfFile = atEnd || err;
    return err;
}

// Makes the checks for asynchronous use and changes nothing itself.
MgErr KVSAdvCheckAsync(uint32_t refnum) {
    return RunKvsNode(kClearKvsBuffer,
                      [&](qxKvsFileLock& lock) { CheckAdvanced(lock.LockRefnum(refnum), kAsynchronous); });
}

MgErr KVSReleaseLibraryIfIdle() {
    return UnloadKVRFLibraryIfIdle();
}
// Has no work of its own but still passes through RunKvsNode and returns what that gives.
MgErr KVSDoNothing() {
    return RunKvsNode(kLeaveKvsBuffer, [](qxKvsFileLock&) {});
}
MgErr KVSNotSupported() {
    return kErrNotSupported;
}
