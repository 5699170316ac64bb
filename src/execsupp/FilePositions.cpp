// Records, positions and sizes of open files for programs.
#include "execsupp/Datalog.h"
#include "execsupp/DatalogPriv.h"
#include "execsys/DSHeader.h"
#include "mgcore/QXExcept.h"
#include "tdcore/TDContainerRefnum.h"
#include "typedesc/DSTM.h"

namespace {

constexpr uint32_t kVersion4 = 0x04008000;
constexpr uint16_t kMostMode = 2;

// The record type of a data log's refnum type; null for a file of bytes.
TDImpPtr RecordType(const DSTM* types, uint32_t logIndex) {
    return types && logIndex != DSTM::kNoValue ? RefnumEltTD(DSTMGetTD(*types, logIndex)->type) : TDImpPtr();
}

MgErr SeekBytes(File file, uint16_t mode, const int32_t* offset, int64_t* position, bool tellOnly) {
    if (tellOnly) return position ? FMTell64(file, reinterpret_cast<uint64_t*>(position)) : MgErr{kErrNone};
    return FMSeek64(file, position ? *position : offset ? *offset : 0, mode + kFromStart);
}

MgErr SetSize(File file, uint16_t mode, int64_t size) {
    uint64_t base = 0;
    const MgErr err = mode == 1 ? FGetEOF64(file, &base) : mode == 2 ? FMTell64(file, &base) : MgErr{kErrNone};
    int64_t sum;
    if (err) return err;
    return __builtin_add_overflow(static_cast<int64_t>(base), size, &sum) ? MgErr{kErrBadArg} : FSetEOF64(file, sum);
}

}  // namespace

MgErr FPWriteDatalog(MagicCookie refnum, const DSTM* types, uint32_t logIndex, uint32_t index, const void* data,
                     int32_t) {
    return TryMgErr(
        [&] { return WriteDatalogRecords(refnum, RecordType(types, logIndex), data, DSTMGetTD(*types, index)->type); });
}

MgErr FPReadDatalog(MagicCookie refnum, const int32_t* count, void* data, const DSTM* types, uint32_t index,
                    int32_t countIndex, uint32_t logIndex, uint32_t options, const void*) {
    uint32_t version = kVersion4;
    if (!(options & kReadOldLayout)) {
        const OpenFile file(refnum);
        if (!file) return kErrBadArg;
        version = file->dataVersion;
    }
    return TryMgErr([&] {
        return ReadDatalogRecords(refnum, RecordType(types, logIndex), countIndex < 0 ? nullptr : count, data,
                                  DSTMGetTD(*types, index)->type, version);
    });
}

MgErr FPSetNumRecords(MagicCookie refnum, const DSTM* types, uint32_t logIndex, int32_t count) {
    if (!RecordType(types, logIndex).IsValid() || count < 0) return kErrBadArg;
    return TryMgErr([&] { return CutDatalog(refnum, static_cast<uint32_t>(count)); });
}

MgErr FPSeek(MagicCookie refnum, const DSTM* types, uint32_t logIndex, uint16_t mode, const int32_t* offset,
             int64_t* position, int32_t tellOnly) {
    const bool isLog(RecordType(types, logIndex)), isResult = tellOnly || (isLog && offset);
    const int64_t target = position && !isResult ? *position : offset ? *offset : 0;
    if (position && tellOnly) *position = 0;
    const OpenFile file(refnum);
    if (!file || mode > kMostMode) return kErrBadArg;
    if (!isLog)
        return UnbufferedIOError(SeekBytes(file.Get(), mode, offset, position, tellOnly), refnum, target, false);
    if (!tellOnly) return TryMgErr([&] { return SeekDatalogRecord(refnum, mode, target, position); });
    if (position) *position = file->record;
    return kErrNone;
}

MgErr FPEOF(MagicCookie refnum, const DSTM* types, uint32_t logIndex, uint16_t mode, int32_t set, int32_t* size32,
            int64_t* size64) {
    const OpenFile file(refnum);
    MgErr err = file && mode <= kMostMode ? MgErr{kErrNone} : MgErr{kErrBadArg};
    uint64_t size = 0;
    if (RecordType(types, logIndex).IsValid()) {
        if (!err && (size32 || size64)) err = TryMgErr([&] { return CountDatalogRecords(refnum, &size); });
    } else if (set) {
        if (!err) err = size32 || size64 ? SetSize(file.Get(), mode, size32 ? *size32 : *size64) : MgErr{kErrBadArg};
        return err ? err : file.Written();
    } else if (!err) {
        err = FGetEOF64(file.Get(), &size);
    }
    if (size32) *size32 = err ? 0 : static_cast<int32_t>(size);
    if (size64) *size64 = err ? 0 : static_cast<int64_t>(size);
    return err;
}

MgErr FPGetOrSetFileSize(uint64_t file, int32_t isPath, const DSTM* types, uint32_t logIndex, uint16_t mode,
                         int32_t set, int64_t* size, MagicCookie* refnum) {
    const auto measure = [&](FileArgument target) {
        MgErr err = target.Error();
        if (!err) err = FPEOF(target.Refnum(), types, logIndex, mode, set, nullptr, size);
        return target.Finish(UnbufferedIOError(err, target.Refnum(), size ? *size : 0, false));
    };
    FileArgument target(file, isPath, kFileOpen, kOpenReadWrite, refnum);
    const MgErr err = isPath && target.Error() ? measure(FileArgument(file, isPath, kFileOpen, kOpenReadOnly, refnum))
                                               : measure(target);
    if (err && !set && size) *size = 0;
    return err;
}
