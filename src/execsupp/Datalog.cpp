// Data logs as programs use them: opened, checked, converted, written and read record by record.
#include "execsupp/Datalog.h"

#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <ctime>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <utility>
#include <vector>

#include "QXManager/Alerts.h"
#include "execsupp/DatalogPriv.h"
#include "execsupp/FileElements.h"
#include "execsupp/WriteBuffer.h"
#include "execsys/DSHeader.h"
#include "execsys/UIThreadCall.h"
#include "mgcore/DebugStream.h"
#include "mgcore/FileManager.h"
#include "mgcore/FileReplacement.h"
#include "mgcore/LazyConfigValue.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/PathRef.h"
#include "mgcore/QXExcept.h"
#include "mgcore/ResourceManager.h"
#include "qxrt/Threads.h"
#include "qxrt/Time.h"
#include "saveload/SaveVersions.h"
#include "tdcore/TD80ReadWrite.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDDataType.h"
#include "typedesc/DSTM.h"

namespace {

constexpr uint32_t kCompareStored = kCmpTypedefAloneIsFine | kCmpTerminalsOnly | kCmpTerminalLengthsMayDiffer |
                                    kCmpIgnoreThralls | kCmpIgnoreHeldTypes;  // options for types that come from a file
// That don't matter between a value and the records.
constexpr uint32_t kRecordDifferences = kTDTypedefsDiffer | kTDServes | kTDConverts | kTDLoses;
constexpr MgErr kErrRefused = 43;
constexpr uint32_t kRecordsInBlock = 128;
constexpr int32_t kConversionTexts = 701, kConversionPrompt = 8, kConversionButton = 12;

LazyConfigValue_Bool32 gSilentConversion("silentDatalogConvert", 0, 0);

MgErr TypeSurvives(const TDImpPtr& type, uint32_t version, bool* survives) {
    PersistTDData persist(version);
    AutoDSHandle<> saved;
    TDImpPtr back;
    if (const MgErr err = FlattenOneType(persist, type, saved.Var())) return err;
    if (const MgErr err = UnFlattenOneType(persist, saved.Get(), &back)) return err;
    // Records are written in the running version, and have to look the same to who reads them in the log's.
    *survives = !back.CmpTD(type, kCompareStored) &&
                FlatDataSizeFor(type, nullptr, version) == FlatDataSizeFor(type, nullptr, GetRunningVersion());
    return kErrNone;
}

FlatForm FormOf(uint32_t format, uint64_t context = 0) {
    return {DatalogDataVersion(format), GetSwappingEndianizer(), context};
}

MgErr SeekRecord(const OpenFile& file, const DatalogType& log, uint32_t record) {
    if (record >= log.header.count) return FMSeek64(file.Get(), 0, kFromEnd);
    const size_t size = SavedElementSize(log.record, FormOf(log.header.format));
    uint64_t offset = log.dataStart + record * uint64_t{size};
    if (!size)
        if (const MgErr err = FindIndexedRecord(file.Get(), log.header, record, &offset)) return err;
    if (offset < log.dataStart) return kErrEOF;  // its place in the index never got to the disk
    return FMSeek64(file.Get(), static_cast<int64_t>(offset), kFromStart);
}

// Lets a reader ask for all that a value should have. What can't be read for other reasons is not cut short: its kind
// may be unknown here, or take more memory than there is.
class RecordInput final : public InputBuf {
public:
    explicit RecordInput(File file) : m_in(file) {}
    uint64_t Size() const override { return INT64_MAX; }
    uint64_t Position() const override { return m_in.Position(); }
    const uint8_t* GetBytes(size_t count, MgErr* error, size_t* got, bool peek) override {
        const uint8_t* const bytes = m_in.GetBytes(count, error, got, peek);
        m_hasRunOut |= count && !bytes && !peek && (!*error || *error == kErrEOF);
        return bytes;
    }
    bool HasRunOut() const { return m_hasRunOut; }

private:
    FileInputBuf m_in;
    bool m_hasRunOut = false;
};

// Of the first size bytes of the file, which may be left as zeros.
uint64_t WrittenOf(const OpenFile& file, uint64_t size) {
    const int fd = FDescriptor(file.Get());
    const auto end = static_cast<int64_t>(size);
    char last = 0;
    const bool mayBeLeft = size && pread(fd, &last, 1, end - 1) == 1 && !last;
    return mayBeLeft ? static_cast<uint64_t>(WrittenSize(fd, end)) : size;
}

bool IsLost(const OpenFile& file, const DatalogType& log, uint32_t record, uint64_t written, uint64_t context) {
    uint64_t start;
    if (const MgErr err = SeekRecord(file, log, record)) return err == kErrEOF;
    if (FMTell64(file.Get(), &start)) return false;
    const FlatForm form = FormOf(log.header.format, context);
    RecordInput in(file.Get());
    QXDataReader reader(&in, form.version, form.context, form.order, QXDataReader::kFromFile);
    MgErr err = kErrNone;
    log.record.ReadData(reader, nullptr, 1, &err);  // takes no memory, whatever a damaged count says
    return ((err || reader.Status()) && in.HasRunOut()) || start + in.Position() > written;
}

// After a power failure the header may tell of records that never got to the disk. They are none: others come at their
// place, since behind a gap they would be read with wrong values.
MgErr FindLostRecords(const OpenFile& file, const DatalogType& log, uint64_t context) {
    const uint32_t count = log.header.count;
    file->logClaims = file->logHas = count;
    if (!count) return kErrNone;
    file->logState = FileState::Of(FDescriptor(file.Get()));
    const auto fileSize = static_cast<uint64_t>(file->logState.size);
    if (const size_t size = SavedElementSize(log.record, FormOf(log.header.format))) {
        const uint64_t room = fileSize - std::min(fileSize, log.dataStart);
        const uint64_t end = log.dataStart + std::min<uint64_t>(count, room / size) * size;
        const uint64_t written = WrittenOf(file, end);
        file->logHas = static_cast<uint32_t>((written - std::min(written, log.dataStart)) / size);
    } else if (const uint64_t written = WrittenOf(file, fileSize); IsLost(file, log, count - 1, written, context)) {
        // From the end: an older gap takes none of the records behind it away.
        uint32_t whole = 0, lost = count - 1;
        for (uint32_t step = 1; step <= lost && !whole; step *= 2) {
            if (IsLost(file, log, lost - step, written, context))
                lost -= step;
            else
                whole = lost - step + 1;
        }
        while (whole < lost) {
            const uint32_t middle = whole + (lost - whole) / 2;
            if (IsLost(file, log, middle, written, context))
                lost = middle;
            else
                whole = middle + 1;
        }
        if (whole || count <= kRecordsInBlock) file->logHas = whole;  // else it is other damage, and stays
    }
    if (file->logHas < count)
        DbgMsg(kDWarn) << *file->path << " has lost its last " << count - file->logHas
                       << " records, as by a power failure";
    return kErrNone;
}

MgErr ShrinkIndex(const OpenFile& file, DatalogType* log, uint32_t count) {
    // Records of one size have no index, but cutting them once left a wrong root.
    if (SavedElementSize(log->record, FormOf(log->header.format))) log->header.root = 0;
    return ShrinkDatalogIndex(file.Get(), &log->header, count);
}

// The header as it is now, and the type, which is read only once.
MgErr LoadLog(const OpenFile& file, DatalogType* log, uint64_t context = 0) {
    if (!file->logType) {
        if (const MgErr err = ReadDatalogHeaderAndType(file.Get(), context, log)) return err;
        if (const MgErr err = FindLostRecords(file, *log, context)) return err;
        file->logType = log->record;
        file->logStart = log->dataStart;
    } else {
        log->record = file->logType;
        log->dataStart = file->logStart;
        if (const MgErr err = ReadDatalogHeader(file.Get(), &log->header)) return err;
    }
    if (file->logHas == file->logClaims || log->header.count != file->logClaims) return kErrNone;
    if (FileState::Of(FDescriptor(file.Get())).IsOtherThan(file->logState)) return kErrNone;  // others have come since
    return ShrinkIndex(file, log, file->logHas);
}

class LogRecords final : public RecordSource {
public:
    LogRecords(const OpenFile& file, const DatalogType& log) : m_file(file), m_log(log) {}
    MgErr SeekNext() override { return SeekRecord(m_file, m_log, m_file->record); }
    size_t Left() const override { return m_log.header.count - std::min(m_file->record, m_log.header.count); }
    size_t InARow() const override {
        const bool oneSize = SavedElementSize(m_log.record, FormOf(m_log.header.format)) != 0;
        return oneSize ? Left() : std::min<size_t>(Left(), kRecordsInBlock - m_file->record % kRecordsInBlock);
    }
    void Advance(size_t records) override { m_file->record += static_cast<uint32_t>(records); }

private:
    const OpenFile& m_file;
    const DatalogType& m_log;
};

// Records of an array, or a single one, in their saved form.
MgErr WriteElements(const OpenFile& file, DatalogType* log, const TDImpPtr& type, const uint8_t* first,
                    uint32_t count) {
    const FlatForm form;
    const bool oneSize = SavedElementSize(type, form) != 0;
    const size_t step = type.DataSize();
    std::vector<uint32_t> sizes;
    size_t total = 0;
    for (uint32_t i = 0; i < count; i++) {
        const size_t size = oneSize && i ? total / i : FlatDataSizeFor(type, first + i * step, form.version);
        if (size > UINT32_MAX) return kErrDatalogFull;
        if (!oneSize) sizes.push_back(static_cast<uint32_t>(size));
        total += size;
    }
    WriteBuffer buffer;
    uint8_t* const bytes = buffer.Reserve(total);
    if (!bytes) return kErrNoMemory;
    StaticOutputBuf out(bytes, total);
    QXDataWriter writer(&out, form.version, form.order);
    MgErr err = kErrNone;
    type.WriteData(writer, first, count, &err);
    if (!err) err = writer.Status();
    if (err) return err;
    return oneSize ? AppendFixedRecords(file.Get(), &log->header, log->dataStart, bytes, total, count)
                   : AppendDatalogRecords(file.Get(), &log->header, bytes, count, sizes);
}

// ---- Writing anew

// Copies the records of a log into a new one, from the given one on and but for those with a mark that is not 0.
struct RecordMarks {
    const uint8_t* marks = nullptr;
    size_t count = 0;
    bool Has(uint32_t record) const { return record < count && marks[record]; }
};
MgErr CopyRecords(MagicCookie from, MagicCookie to, const DatalogType& log, uint32_t first, const RecordMarks& removed,
                  const void* dataSpace) {
    const AutoDSPtr<> value(DSNewPClr(log.record.DataSize() + 1));
    if (!value) return kErrNoMemory;
    MgErr err = log.record.InflateDefData(value.Get(), false, true);
    for (uint32_t i = first; i < log.header.count && !err; i++) {
        err = ReadDatalogRecords(from, log.record, nullptr, value.Get(), log.record,
                                 DatalogDataVersion(log.header.format), dataSpace);
        if (!err && !removed.Has(i)) err = WriteDatalogRecords(to, log.record, value.Get(), log.record);
    }
    log.record.DeflateDataEx(value.Get(), true);
    return err;
}

// The bytes of the last record, or the first of them. They change when others cut the log, and add records there.
std::string LastRecordBytes(const OpenFile& file, const DatalogType& log) {
    constexpr uint64_t kMost = 65536;
    uint64_t start, end;
    if (!log.header.count || SeekRecord(file, log, log.header.count - 1) || FMTell64(file.Get(), &start)) return {};
    const size_t size = SavedElementSize(log.record, FormOf(log.header.format));
    if (size || FGetEOF64(file.Get(), &end)) end = start + size;
    std::string bytes(std::min(end - start, kMost), 0);
    const ssize_t got = pread(FDescriptor(file.Get()), bytes.data(), bytes.size(), static_cast<off_t>(start));
    return bytes.substr(0, static_cast<size_t>(std::max<ssize_t>(got, 0)));
}

}  // namespace

struct LogWriters {
    const bool isOnNetworkDisk;
    std::recursive_mutex mutex = {};
    std::atomic<bool> isReplaced = false;  // the log was written anew, and its path leads to another file
    bool isFresh = false;                  // it will take the place of the one that its path leads to
};

namespace {

// Keeps other threads and processes from changing a log meanwhile, also through refnums of their own: each would take
// the same place for its records. Readers need nothing of the kind, because the header tells only of what is complete.
class LogChange {
public:
    explicit LogChange(const OpenFile& file) : m_file(file) {
        for (;;) {
            if (!file->logWriters) file->logWriters = WritersOf(file.Get());
            m_writers = file->logWriters;
            m_writers->mutex.lock();
            m_error = LockForChange(file.Get(), m_writers->isOnNetworkDisk);
            if (!m_error && (m_writers->isReplaced || (!m_writers->isFresh && OthersReplaced(file))))
                m_error = OpenNewOne(file);
            // Who looked without the lock may have met a log that was just being written over.
            if (file->logHas != file->logClaims) file->logType = nullptr;
            if (m_error || m_writers == file->logWriters) return;
            m_writers->mutex.unlock();
            m_writers = nullptr;  // the next file may get the old one's number
        }
    }
    ~LogChange() {
        if (const File open = m_file.Get()) UnlockAfterChange(open, m_writers->isOnNetworkDisk);
        m_writers->mutex.unlock();
    }
    LogChange(const LogChange&) = delete;
    LogChange& operator=(const LogChange&) = delete;
    MgErr Error() const { return m_error; }

    using Writers = std::shared_ptr<LogWriters>;
    static Writers WritersOf(File file) {
        static std::mutex guard;
        static auto& logs = *new std::map<std::pair<dev_t, ino_t>, std::weak_ptr<LogWriters>>;  // for ending processes
        struct stat status;
        if (fstat(FDescriptor(file), &status)) ThrowMgErr(ErrnoToMgErr(-1), "data log");
        const std::lock_guard<std::mutex> lock(guard);
        std::erase_if(logs, [](const auto& log) { return log.second.expired(); });
        auto& known = logs[{status.st_dev, status.st_ino}];
        Writers writers = known.lock();
        const bool isOfFormerFile = writers && writers->isReplaced && status.st_nlink;  // which had the same number
        if (!writers || isOfFormerFile)
            known = writers = std::make_shared<LogWriters>(IsOnNetworkDisk(FDescriptor(file)));
        return writers;
    }

private:
    // By another process, with a log of the same type: another file at that place is not the program's.
    static bool OthersReplaced(const OpenFile& file) {
        File now;
        if (FileState::Of(FDescriptor(file.Get())).hasName || FMOpen(&now, file->path, kOpenReadOnly, kDenyNeither))
            return false;
        DatalogType old, fresh;
        const bool isSame = !LoadLog(file, &old) && !ReadDatalogHeaderAndType(now, 0, &fresh) &&
                            !fresh.record.CmpTD(old.record, kCompareStored);
        FMClose(now);
        return isSame;
    }
    // What went into the old file would be lost. So a lock of somebody else is no reason not to go on.
    static MgErr OpenNewOne(const OpenFile& file) {
        File again;
        DatalogHeader header;
        const bool isLocked = FIsLocked(file.Get());
        if (!isLocked || FMOpen(&again, file->path, file->access, kDenyWriteOnly))
            if (const MgErr err = FMOpen(&again, file->path, file->access, kDenyNeither)) return err;
        if (const MgErr err = ReadDatalogHeader(again, &header)) {
            FMClose(again);
            return err;
        }
        UnlockWhole(FDescriptor(file.Get()));
        FMClose(file.Exchange(again));
        file->logWriters = nullptr;
        file->logType = nullptr;
        file->dataVersion = DatalogDataVersion(header.format);
        return kErrNone;
    }
    const OpenFile& m_file;
    Writers m_writers;
    MgErr m_error = kErrNone;
};

// An empty log in the file that will take the place of another one.
MgErr NewLogIn(const FileReplacement& replacement, Path path, const TDImpPtr& record, MagicCookie* refnum) {
    AutoDescriptor copy(dup(replacement.Descriptor()));
    File file;
    uint32_t format = 0;
    if (!copy) return ErrnoToMgErr(-1);
    if (const MgErr err = FOpenDescriptor(copy, kOpenReadWrite, &file)) return err;
    copy.Release();
    MgErr err = WriteNewDatalog(file, record, &format);
    if (!err) err = NewFileRefNum(path, file, refnum, kOpenReadWrite, format);
    if (err) {
        FMClose(file);
        return err;
    }
    const OpenFile made(*refnum);
    made->logWriters = LogChange::WritersOf(file);
    made->logWriters->isFresh = true;
    return kErrNone;
}

MgErr MayConvert(Path path) {
    DatalogConversion asked;
    bool answer = false;
    if (!GetDatalogConversionQuestion(PathRef(path), &asked, &answer)) return answer ? MgErr{kErrNone} : kErrRefused;
    const MgErr refused = CallOnUIThread([&] {
        return TwoButtonAlertStd(asked.question, asked.button, {}, 1, {}) ? MgErr{kErrNone} : MgErr{kErrRefused};
    });
    return refused ? kErrRefused : kErrNone;
}

}  // namespace

// The clock may have been set back since, or begin anew with each start of the machine.
bool IsLeftEmpty(File file) {
    constexpr time_t kTimeToMakeLog = 2, kMostAhead = 60;  // of the clocks of other machines
    constexpr uint32_t kPatienceMs = 3000;
    constexpr int64_t kMostOfNewLog = 65536;  // with its header on the disk it isn't left like that
    for (const uint32_t start = MilliSecs();; ThSleep(1)) {
        const int fd = FDescriptor(file);
        const FileState state = FileState::Of(fd);
        const time_t age = time(nullptr) - state.modified.tv_sec;
        if (state.size > kMostOfNewLog) return false;
        std::string bytes(static_cast<size_t>(state.size), 0);
        if (pread(fd, bytes.data(), bytes.size(), 0) != state.size) return false;
        if (bytes.find_first_not_of('\0') != bytes.npos) return false;
        if (age > kTimeToMakeLog || age < -kMostAhead || MilliSecs() - start > kPatienceMs) return true;
    }
}

MgErr BeginLeftDatalog(File file, const TDImpPtr& record) {
    const bool isOnNetworkDisk = IsOnNetworkDisk(FDescriptor(file));
    if (const MgErr err = LockForChange(file, isOnNetworkDisk)) return err;
    MgErr err = kErrNone;
    if (IsLeftEmpty(file)) {  // else another process has begun it meanwhile
        uint32_t format;
        err = FSetEOF64(file, 0);
        if (!err) err = WriteNewDatalog(file, record, &format);
        if (err) {
            FDropWritten(file);
            FSetEOF64(file, 0);
        }
    }
    UnlockAfterChange(file, isOnNetworkDisk);
    return err;
}

bool GetDatalogConversionQuestion(const PathRef& log, DatalogConversion* question, bool* answer) {
    *question = {GetAppIndString(kConversionTexts, kConversionPrompt),
                 GetAppIndString(kConversionTexts, kConversionButton)};
    *answer = gSilentConversion.Get();
    if (*answer || question->question.empty() || question->button.empty()) return false;
    const size_t place = question->question.find("%z");
    if (place != std::string::npos) question->question.replace(place, 2, log.ToString());
    return true;
}

// ---- Headers and types

MgErr ReadDatalogHeaderAndType(File file, uint64_t context, DatalogType* log) {
    if (const MgErr err = ReadDatalogHeader(file, &log->header)) return err;
    FileInputBuf in(file);
    QXDataReader reader(&in, DatalogTypeVersion(log->header.format), context, GetSwappingEndianizer());
    log->record = reader.ReadTD().Canonical();
    if (const MgErr err = reader.Status()) return AsFileError(err);
    log->dataStart = kDatalogHeaderSize + in.Position();
    return log->record ? kErrNone : kErrNotADatalog;
}

MgErr OldestDatalogVersionForType(const TDImpPtr& record, uint32_t* format) {
    size_t good = 0, end = std::size(kSaveVersions);
    while (end - good > 1) {
        const size_t middle = (good + end) / 2;
        bool survives = false;
        if (const MgErr err = TypeSurvives(record, kSaveVersions[middle], &survives)) return err;
        (survives ? good : end) = middle;
    }
    *format = kSaveVersions[good];
    return kErrNone;
}

MgErr WriteNewDatalog(File file, const TDImpPtr& record, uint32_t* format) {
    if (const MgErr err = OldestDatalogVersionForType(record, format)) return err;
    if (const MgErr err = WriteDatalogHeader(file, {*format, 0, 0})) return err;
    FileOutputBuf out(file);
    QXDataWriter writer(&out, *format, GetSwappingEndianizer());
    writer.WriteTD(record);
    if (const MgErr err = writer.Status()) return err;
    const MgErr err = out.Flush();
    return err ? err : FFlush(file);
}

MgErr CheckDatalogType(File file, const TDImpPtr& expected, uint64_t context, DatalogCheck* check) {
    *check = {};
    uint64_t position;
    if (const MgErr err = FMTell64(file, &position)) return err;
    DatalogType log;
    const bool isLog = !ReadDatalogHeaderAndType(file, context, &log);
    if (isLog) *check = {log.header.format, log.header.format < kFirstWritableDatalog};
    if (const MgErr err = FMSeek64(file, static_cast<int64_t>(position), kFromStart)) return err;
    const bool fits = expected ? isLog && !log.record.CmpTD(expected, kCompareStored) : !isLog;
    return fits ? kErrNone : kErrNotADatalog;
}

// Also while others write it, and without keeping them from that.
bool IsDatalogOfType(Path path, const DSTM* types, uint32_t index) {
    File file;
    if (FIsNotRegularFile(path) || FMOpen(&file, path, kOpenReadOnly, kDenyNeither)) return false;  // a pipe waits
    DatalogCheck check;
    const MgErr err = CheckDatalogType(file, DSTMGetTD(*types, index)->type, 0, &check);
    FMClose(file);
    return !err && check.format;
}

// Until the new file is complete the old one stays as it is; the refnum goes on with the new one. Others may add
// records all the time: only while the last of them are copied do they wait.
static MgErr RewriteLog(const OpenFile& file, MagicCookie refnum, uint16_t access, uint16_t deny,
                        const RecordMarks& removed, const void* dataSpace) {
    constexpr uint32_t kFewRecords = 100;
    constexpr int kMostTimes = 8;  // somebody may add them faster than they are copied
    AutoPath old;
    FExtInfoRec info;
    DatalogType log;
    std::string last;
    const File former = file.Get();
    // While nobody writes. Others may have done the same as this, or cut the log: what was copied are not its records
    // any more, and the marks are not for them.
    const auto look = [&]() -> MgErr {
        DatalogType now;
        if (const MgErr err = LoadLog(file, &now, DataSpaceContext(dataSpace))) return err;
        const bool isSame = file.Get() == former && now.header.count >= log.header.count &&
                            LastRecordBytes(file, log).starts_with(last);
        log = now;
        last = LastRecordBytes(file, log);
        return isSame ? kErrNone : kErrFileBusy;
    };
    const auto lookOnce = [&] {
        const LogChange nobodyWrites(file);
        return nobodyWrites.Error() ? nobodyWrites.Error() : look();
    };
    if (const MgErr err = lookOnce()) return err;
    if (const MgErr err = FGetCanonicalPath(file->path, old.Var())) return err;  // a link to the log stays one
    if (const MgErr err = FGetExtendedInfo(old, &info, UINT32_MAX)) return err;
    // A damaged index may lead to the same records again and again, for as many as a wrong count says.
    const size_t least = FlatDataSizeFor(log.record, nullptr, DatalogDataVersion(log.header.format));
    if (log.header.count * uint64_t{least} > static_cast<uint64_t>(info.size)) return kErrBadFlattened;

    FileReplacement fresh;
    MagicCookie freshLog;
    if (const MgErr err = fresh.Begin(old.Get()->ToString(PathRefFormatUnix()), info.permissions)) return err;
    if (const MgErr err = NewLogIn(fresh, file->path, log.record, &freshLog)) return err;
    file->record = 0;
    MgErr err = kErrNone;
    uint32_t copied = 0;
    for (int i = 0; !err && i < kMostTimes && (!i || log.header.count - copied > kFewRecords); i++) {
        err = CopyRecords(refnum, freshLog, log, copied, removed, dataSpace);
        if (!err) err = FFlush(OpenFile(freshLog).Get());
        copied = log.header.count;
        if (!err) err = lookOnce();
    }
    const LogChange change(file);
    if (!err) err = change.Error() ? change.Error() : look();
    if (!err) err = CopyRecords(refnum, freshLog, log, copied, removed, dataSpace);
    if (const MgErr closed = CloseFileRefNum(freshLog); !err) err = closed;
    if (!err) err = fresh.Finish(true, true);  // others wait until they can see that the log was replaced
    if (err) return err;
    if (!fresh.KeepsPlace()) file->logWriters->isReplaced = true;
    UnlockWhole(FDescriptor(file.Get()));  // a child of this process may have it open, too
    FMClose(file.Exchange(nullptr));
    File again;
    if ((err = FMOpen(&again, old, access, deny))) {
        CloseFileRefNum(refnum);  // others may wait for it
        return err;
    }
    file.Exchange(again);
    file->logWriters = nullptr;
    file->record = 0;
    file->access = access;
    file->logType = nullptr;
    if ((err = LoadLog(file, &log, DataSpaceContext(dataSpace)))) return err;
    file->dataVersion = DatalogDataVersion(log.header.format);
    return kErrNone;
}

MgErr ConvertDatalogFile(MagicCookie refnum, uint16_t access, uint16_t deny, const void* dataSpace) {
    const OpenFile file(refnum);
    if (!file) return kErrBadArg;
    return TryMgErr([&]() -> MgErr {
        DatalogType log;
        if (const MgErr err = LoadLog(file, &log, DataSpaceContext(dataSpace))) return err;
        if (log.header.format >= GetRunningVersion()) return kErrDatalogTooNew;
        return RewriteLog(file, refnum, access, deny, {}, dataSpace);
    });
}
MgErr RemoveDatalogRecords(MagicCookie refnum, const uint8_t* marks, size_t count) {
    const OpenFile file(refnum);
    if (!file) return kErrBadArg;
    // On disks of other machines the deny mode would keep all who add records from the log.
    const bool isShared = IsOnNetworkDisk(FDescriptor(file.Get())) && !FIsLocked(file.Get());
    const uint16_t deny = isShared ? kDenyNeither : kDenyWriteOnly;
    return TryMgErr([&] { return RewriteLog(file, refnum, kOpenReadWrite, deny, {marks, count}, nullptr); });
}

MgErr OpenDatalogWithConversion(Path path, uint16_t access, uint16_t deny, const TDImpPtr& record, MagicCookie* refnum,
                                const void* dataSpace) {
    if (!refnum) return kErrBadArg;
    *refnum = 0;
    File file;
    if (!FIsAPath(path)) return kErrBadArg;
    if (const MgErr err = FMOpen(&file, path, access, deny)) return err;
    DatalogCheck check{};
    MgErr err = record ? CheckDatalogType(file, record, DataSpaceContext(dataSpace), &check) : MgErr{kErrNone};
    if (!err) err = NewFileRefNum(path, file, refnum, access, DatalogDataVersion(check.format));
    if (err) {
        FMClose(file);
        return err;
    }
    if (!check.isOld || access % 4 == kOpenReadOnly) return kErrNone;
    err = MayConvert(path);
    if (!err) err = ConvertDatalogFile(*refnum, access, deny, dataSpace);
    if (!err) return kErrNone;
    CloseFileRefNum(*refnum);
    *refnum = 0;
    return err;
}

// ---- Records

MgErr WriteDatalogRecords(MagicCookie refnum, const TDImpPtr& record, const void* data, const TDImpPtr& type) {
    const OpenFile file(refnum);
    if (!file || !record || !type || !data) return kErrBadArg;
    const LogChange change(file);
    if (change.Error()) return change.Error();
    DatalogType log;
    if (const MgErr err = LoadLog(file, &log)) return err;
    const DatalogHeader before = log.header;
    MgErr err;
    if (!(type.CmpTD(record) & ~kRecordDifferences)) {
        err = WriteElements(file, &log, type, static_cast<const uint8_t*>(data), 1);
    } else if (type.IsSubArray()) {
        const TDImpPtr whole = MakeArrayTD(type.NumDims(), GetEltTDRFromContainer(type));
        UHandle copy = nullptr;
        err = type.CopyDataConvert(whole, data, &copy);
        if (!err) err = WriteDatalogRecords(refnum, record, &copy, whole);
        whole.DeflateDataEx(&copy, true);
        return err;
    } else {
        if (!type.IsArray()) return kErrBadArg;
        const UHandle array = *static_cast<const UHandle*>(data);
        const int64_t count =
            array ? NArrayElts(static_cast<int32_t>(type.NumDims()), reinterpret_cast<int32_t*>(*array), nullptr) : 0;
        if (count <= 0) return kErrNone;
        if (count > UINT32_MAX) return kErrDatalogFull;
        err = WriteElements(file, &log, GetEltTDRFromContainer(type), ArrayElts(type, array),
                            static_cast<uint32_t>(count));
    }
    if (err) {
        FDropWritten(file.Get());  // others may have written there before it could be tried again
        return err;
    }
    // The process may end at any time, so the system always gets everything; the disk does with each block of records.
    // A log that isn't in its place yet gets there as a whole.
    const bool staysInMemory =
        file->logWriters->isFresh ||
        (before.count && (before.count - 1) / kRecordsInBlock == (log.header.count - 1) / kRecordsInBlock);
    err = staysInMemory ? FWriteBack(file.Get()) : FFlush(file.Get());
    if (!err && staysInMemory) err = file.Written();
    if (!err) {
        file->record = log.header.count;
        return kErrNone;
    }
    // The program writes them once more, and must not have them twice.
    FDropWritten(file.Get());
    if (WriteDatalogHeader(file.Get(), before) || FWriteBack(file.Get())) FDropWritten(file.Get());
    return err;
}

MgErr ReadDatalogRecords(MagicCookie refnum, const TDImpPtr& record, const int32_t* count, void* data,
                         const TDImpPtr& type, uint32_t version, const void* dataSpace) {
    const OpenFile file(refnum);
    if (!file || !record || !data || (count && *count < -1)) return kErrBadArg;
    DatalogType log;
    if (const MgErr err = LoadLog(file, &log, DataSpaceContext(dataSpace))) return err;
    const FlatForm form = {version, GetSwappingEndianizer(), DataSpaceContext(dataSpace)};
    LogRecords records(file, log);
    if (count) {
        const MgErr err = ReadArrayOfElements(file.Get(), record, count, 1, type, data, form, &records);
        return err == kErrEOF && *count == -1 ? MgErr{kErrNone} : err;
    }
    if (!records.Left()) return kErrEOF;
    if (const MgErr err = records.SeekNext()) return err;
    ElementReader reader(file.Get(), record, form);
    records.Advance(reader.Read(static_cast<uint8_t*>(data), 1));
    return reader.Error();
}

MgErr SeekDatalogRecord(MagicCookie refnum, uint16_t mode, int64_t offset, int64_t* position) {
    const OpenFile file(refnum);
    if (!file || mode > 2) return kErrBadArg;
    if (position) *position = file->record;
    DatalogType log;
    if (const MgErr err = LoadLog(file, &log)) return err;
    const int64_t count = log.header.count, base = mode == 0 ? 0 : mode == 1 ? count : file->record;
    int64_t target;
    if (__builtin_add_overflow(base, offset, &target)) target = offset < 0 ? -1 : INT64_MAX;
    const int64_t place = std::clamp<int64_t>(target, 0, count);
    file->record = static_cast<uint32_t>(place);
    if (position) *position = place;
    return place == target ? kErrNone : kErrEOF;
}

MgErr CountDatalogRecords(MagicCookie refnum, uint64_t* count) {
    const OpenFile file(refnum);
    DatalogType log;
    if (!file) return kErrBadArg;
    if (LoadLog(file, &log))  // records of a class that isn't loaded are records, too
        if (const MgErr err = ReadDatalogHeader(file.Get(), &log.header)) return err;
    *count = log.header.count;
    return kErrNone;
}

MgErr CutDatalog(MagicCookie refnum, uint32_t count) {
    const OpenFile file(refnum);
    if (!file) return kErrBadArg;
    const LogChange change(file);
    if (change.Error()) return change.Error();
    DatalogType log;
    if (const MgErr err = LoadLog(file, &log)) return err;
    if (count >= log.header.count) return count == log.header.count ? kErrNone : kErrBadArg;
    uint64_t end = log.dataStart;
    MgErr err = count ? SeekRecord(file, log, count) : MgErr{kErrNone};
    if (!err && count) err = FMTell64(file.Get(), &end);
    if (!err) err = ShrinkIndex(file, &log, count);
    // The header first: then a log that was not cut to the end is still a good one.
    if (!err) err = WriteDatalogHeader(file.Get(), log.header);
    if (!err) err = FSetEOF64(file.Get(), static_cast<int64_t>(end));
    if (file->record > count) file->record = count;
    return err ? err : file.Written();
}
