// Data logs as programs use them: opened, checked, converted, written and read record by record.
#include "execsupp/Datalog.h"

#include <unistd.h>

#include <algorithm>
#include <string>
#include <vector>

#include "QXManager/Above.h"
#include "execsupp/DatalogPriv.h"
#include "execsupp/FileElements.h"
#include "execsupp/WriteBuffer.h"
#include "execsys/UIThreadCall.h"
#include "mgcore/FileManager.h"
#include "mgcore/FileReplacement.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/PathRef.h"
#include "mgcore/QXExcept.h"
#include "mgcore/ResourceManager.h"
#include "mgcore/Settings.h"
#include "objmgr/Sessions.h"
#include "qxrt/Errors.h"
#include "saveload/SaveVersions.h"
#include "tdcore/Slices.h"
#include "tdcore/TD80ReadWrite.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDDataType.h"
#include "typedesc/DSTM.h"

namespace {

// Differences between the types of a value and of the records that don't matter.
constexpr uint32_t kRecordDifferences = kTDTypedefsDiffer | kTDServes | kTDConverts | kTDLoses;
// Records of varying size are read no further than to the next multiple of this number in one go,
// and the same number decides when writes go to the disk.
constexpr uint32_t kRecordsInBlock = 128;
constexpr int32_t kConversionTexts = 701, kConversionPrompt = 8, kConversionButton = 12;

// Saves the type for the version, reads it back and compares. The answer is written only when the
// comparison takes place, so the caller must set it to false first.
MgErr TypeSurvives(const TDImpPtr& type, uint32_t version, bool* survives) {
    PersistTDData persist(version);
    AutoDSHandle<> saved;
    TDImpPtr back;
    const MgErr refusal = FlattenOneType(persist, type, saved.Var());
    if (refusal == kErrGeneric) return kErrNone;  // the version doesn't know one of its refnums
    if (refusal) return refusal;
    if (const MgErr err = UnFlattenOneType(persist, saved.Get(), &back)) return err;
    // Records are written in the running version's form, and those who read them in the log's must find the same.
    *survives = !back.CmpTD(type, kCompareStored) &&
                FlatDataSizeFor(type, nullptr, version) == FlatDataSizeFor(type, nullptr, GetRunningVersion());
    return kErrNone;
}

FlatForm FormOf(uint32_t format, uint64_t context = 0) {
    return {DatalogDataVersion(format), GetSwappingEndianizer(), context};
}

MgErr SeekRecord(const OpenFile& file, const DatalogType& log, uint32_t record) {
    // A place behind the last record isn't an error here: the file then stands at its end.
    if (record >= log.header.count) return FMSeek64(file.Get(), 0, kFromEnd);
    const size_t size = SavedElementSize(log.record, FormOf(log.header.format));
    // A size of 0 means that records vary in size and the index must be asked. Otherwise the place
    // is computed: with data from 100 on and records of 8 bytes, record 3 starts at 124.
    uint64_t offset = log.dataStart + record * uint64_t{size};
    if (!size)
        if (const MgErr err = FindIndexedRecord(file.Get(), log.header, record, &offset)) return err;
    if (offset < log.dataStart) return kErrEOF;  // the index is damaged
    return FMSeek64(file.Get(), static_cast<int64_t>(offset), kFromStart);
}

// Reads the header as it is now; the type is read only once.
MgErr LoadLog(const OpenFile& file, DatalogType* log) {
    // The type and its length stay the same while the file is open, so they are kept with the
    // refnum. The header changes whenever somebody adds records and is read on each call.
    if (!file->logType) {
        if (const MgErr err = ReadDatalogHeaderAndType(file.Get(), file->context, log)) return err;
        file->logType = log->record;
        file->logStart = log->dataStart;
        return kErrNone;
    }
    log->record = file->logType;
    log->dataStart = file->logStart;
    return ReadDatalogHeader(file.Get(), &log->header);
}

// Hands the records of a log to ReadArrayOfElements, from the position of the refnum on. It keeps
// references only, so the file and the header must outlive it.
class LogRecords final : public RecordSource {
public:
    LogRecords(const OpenFile& file, const DatalogType& log) : m_file(file), m_log(log) {}
    MgErr SeekNext() override { return SeekRecord(m_file, m_log, m_file->record); }
    // The position may lie behind the count when the log was cut through another refnum. Without
    // the limit the subtraction would wrap around to a huge number.
    size_t Left() const override { return m_log.header.count - std::min(m_file->record, m_log.header.count); }
    size_t InARow() const override {
        const bool oneSize = SavedElementSize(m_log.record, FormOf(m_log.header.format)) != 0;
        // Example: at record 130 at most 128 - 2 = 126 records follow in a row, up to record 255.
        // Then SeekNext has to ask the index again.
        return oneSize ? Left() : std::min<size_t>(Left(), kRecordsInBlock - m_file->record % kRecordsInBlock);
    }
    void Advance(size_t records) override { m_file->record += static_cast<uint32_t>(records); }

private:
    const OpenFile& m_file;
    const DatalogType& m_log;
};

// Writes a single record, or those of an array, in their saved form.
MgErr WriteElements(File file, DatalogType* log, const TDImpPtr& type, const uint8_t* first, uint32_t count) {
    const FlatForm form;
    const OneSaving saving;
    const bool oneSize = SavedElementSize(type, form) != 0;
    const size_t step = type.DataSize();
    std::vector<uint32_t> sizes;
    size_t total = 0;
    for (uint32_t i = 0; i < count; i++) {
        // Records of one size are measured once; later ones divide what has been added up. With 12
        // bytes each, the third gets 24 / 2 = 12.
        const size_t size = oneSize && i ? total / i : FlatDataSizeFor(type, first + i * step, form.version);
        if (size > UINT32_MAX) return kErrDatalogFull;
        if (!oneSize) sizes.push_back(static_cast<uint32_t>(size));
        total += size;
    }
    WriteBuffer buffer;
    // All records are put together in memory before the file is touched, so a value that can't be
    // saved leaves no half record in the log.
    uint8_t* const bytes = buffer.Reserve(total);
    if (!bytes) return kErrNoMemory;
    StaticOutputBuf out(bytes, total);
    QXDataWriter writer(&out, form.version, form.order);
    MgErr err = kErrNone;
    type.WriteData(writer, first, count, &err);
    if (!err) err = writer.Status();
    if (err) return err;
    return oneSize ? AppendFixedRecords(file, &log->header, log->dataStart, bytes, total, count)
                   : AppendDatalogRecords(file, &log->header, bytes, count, sizes);
}

// Keeps other threads and processes from changing a log meanwhile, also through refnums of their own: each would take
// the same place for its records. Readers need nothing of the kind, because the header tells only of what is complete.
class LogChange {
public:
    explicit LogChange(const OpenFile& file)
        : m_file(file), m_isOnNetworkDisk(IsOnNetworkDisk(FDescriptor(file.Get()))) {
        m_error = LockForChange(file.Get(), m_isOnNetworkDisk);
        // When somebody has written the log anew, changes of this former file would be lost.
        const bool isReplaced = !FileState::Of(FDescriptor(file.Get())).hasName && FExists(file->path);
        // A file that was only deleted, with nothing new at its path, can still be changed. An
        // error from locking goes before this one.
        if (!m_error && isReplaced) m_error = kErrNotFound;
    }
    ~LogChange() {
        // Asks for the file again, because RewriteLog takes the former one out of the refnum and
        // may fail to open the new one.
        if (const File open = m_file.Get()) UnlockAfterChange(open, m_isOnNetworkDisk);
    }
    LogChange(const LogChange&) = delete;
    LogChange& operator=(const LogChange&) = delete;
    MgErr Error() const { return m_error; }

private:
    const OpenFile& m_file;
    const bool m_isOnNetworkDisk;
    MgErr m_error;
};

// ---- Writing anew

struct RecordMarks {
    const uint8_t* marks = nullptr;
    size_t count = 0;
    // Records without a mark count as kept, so empty marks remove nothing. ConvertDatalogFile
    // relies on that.
    bool Has(uint32_t record) const { return record < count && marks[record]; }
};
// Makes a log of the empty file, with the records of the other log whose mark is 0.
MgErr CopyRecords(MagicCookie from, File to, const DatalogType& log, const RecordMarks& removed, uint64_t context) {
    DatalogType fresh;
    uint32_t format;
    if (const MgErr err = WriteNewDatalog(to, log.record, &format)) return err;
    // Reading back what was just written fills in where the records of the new log begin, which
    // WriteElements needs.
    if (const MgErr err = ReadDatalogHeaderAndType(to, context, &fresh)) return err;
    // One byte more than the type needs, so that a type without any data still gets a pointer.
    const AutoDSPtr<uint8_t> value(DSNewPClr(log.record.DataSize() + 1));
    if (!value) return kErrNoMemory;
    MgErr err = log.record.InflateDefData(value.Get(), false, true);
    for (uint32_t i = 0; i < log.header.count && !err; i++) {
        // Each call takes the record at the refnum's position and moves on by one. The caller
        // therefore has to set the position to 0 first.
        err = ReadDatalogRecords(from, log.record, nullptr, value.Get(), log.record,
                                 DatalogDataVersion(log.header.format));
        // A removed record is read as well, since reading is what leads to the next one.
        if (!err && !removed.Has(i)) err = WriteElements(to, &fresh, log.record, value.Get(), 1);
    }
    log.record.DeflateDataEx(value.Get(), true);
    return err;
}

MgErr MayConvert(Path path) {
    DatalogConversion asked;
    bool answer = false;
    // False means that there is nothing to ask, and the answer is already known.
    if (!GetDatalogConversionQuestion(PathRef(path), &asked, &answer)) return answer ? MgErr{kErrNone} : kErrCancelled;
    const MgErr refused = CallOnUIThread([&] {
        return TwoButtonAlertStd(asked.question, asked.button, {}, 1, {}) ? MgErr{kErrNone} : MgErr{kErrCancelled};
    });
    // A question that couldn't be shown counts as a no, whatever the error was.
    return refused ? kErrCancelled : MgErr{kErrNone};
}

}  // namespace

bool GetDatalogConversionQuestion(const PathRef& log, DatalogConversion* question, bool* answer) {
    *question = {GetAppIndString(kConversionTexts, kConversionPrompt),
                 GetAppIndString(kConversionTexts, kConversionButton)};
    *answer = GetSetting("silentDatalogConvert");
    // True is returned only if somebody has to be asked. With the setting on, the answer is yes;
    // when a text is missing, it is no, because an empty question can't be put.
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
    // The type follows the header directly, so the records begin after as many bytes as the reader
    // has taken for it.
    log->dataStart = kDatalogHeaderSize + in.Position();
    return log->record ? kErrNone : MgErr{kErrNotADatalog};
}

MgErr OldestDatalogVersionForType(const TDImpPtr& record, uint32_t* format) {
    // Halves the list between a version that is good and the first one that isn't, so the good
    // ones must come first in it. The first entry is accepted without a test. Example: of five
    // entries the first three survive; 2 is tried and is good, 3 is not, and the search ends with
    // entry 2.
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
    // The header starts with 0 for both the count and the root of the index; the type comes right
    // behind it.
    if (const MgErr err = WriteDatalogHeader(file, {*format, 0, 0})) return err;
    FileOutputBuf out(file);
    QXDataWriter writer(&out, *format, GetSwappingEndianizer());
    writer.WriteTD(record);
    if (const MgErr err = writer.Status()) return err;
    // The buffer must be emptied into the file before the file itself is flushed, or the end of
    // the type could be left out.
    const MgErr err = out.Flush();
    return err ? err : FFlush(file);
}

MgErr CheckDatalogType(File file, const TDImpPtr& expected, uint64_t context, DatalogCheck* check) {
    *check = {};
    uint64_t position;
    if (const MgErr err = FMTell64(file, &position)) return err;
    DatalogType log;
    // Any failure to read the header or the type counts as not being a log, and isn't passed on as
    // an error.
    const bool isLog = !ReadDatalogHeaderAndType(file, context, &log);
    if (isLog) *check = {log.header.format, log.header.format < kFirstWritableDatalog};
    // The position is put back in either case, so that the caller can go on with the file as if
    // nobody had looked.
    if (const MgErr err = FMSeek64(file, static_cast<int64_t>(position), kFromStart)) return err;
    // Without an expected type the meaning turns round: the file must then not be a log.
    const bool fits = expected ? isLog && !log.record.CmpTD(expected, kCompareStored) : !isLog;
    return fits ? kErrNone : MgErr{kErrNotADatalog};
}

// Works also while others write the file, and doesn't keep them from it.
bool IsDatalogOfType(Path path, const DSTM* types, uint32_t index, uint64_t context) {
    File file;
    // Opening a pipe would wait.
    if (FIsNotRegularFile(path) || FMOpen(&file, path, kOpenReadOnly, kDenyNeither)) return false;
    DatalogCheck check;
    const MgErr err = CheckDatalogType(file, DSTMGetTD(*types, index)->type, context, &check);
    FMClose(file);
    // If the type asked for is empty, CheckDatalogType accepts a file that is no log. Its format
    // stays 0, which gives false here.
    return !err && check.format;
}

// Writes the log anew. The old file stays as it is until the new one is complete; the refnum goes on with the new one.
static MgErr RewriteLog(const OpenFile& file, MagicCookie refnum, uint16_t access, uint16_t deny,
                        const RecordMarks& removed) {
    AutoPath old;
    FExtInfoRec info;
    DatalogType log;
    // Held until the function returns, so that no record is added to the old file after it has
    // been copied. The header is therefore read only after this line.
    const LogChange change(file);
    if (change.Error()) return change.Error();
    if (const MgErr err = LoadLog(file, &log)) return err;
    if (const MgErr err = FGetCanonicalPath(file->path, old.Var())) return err;  // a link to the log stays a link
    if (const MgErr err = FGetExtendedInfo(old, &info, UINT32_MAX)) return err;
    // A damaged index may lead to the same records again and again, for as many as a wrong count says.
    const size_t least = FlatDataSizeFor(log.record, nullptr, DatalogDataVersion(log.header.format));
    // Example: 1000 records of at least 8 bytes can't lie in a file of 5000 bytes. The product is
    // computed in 64 bits because count times size may exceed 32.
    if (log.header.count * uint64_t{least} > static_cast<uint64_t>(info.size)) return kErrBadFlattened;

    FileReplacement fresh;
    File to;
    if (const MgErr err = fresh.Begin(old.Get()->ToString(PathRefFormatUnix()), info.permissions)) return err;
    // Closing the new file below closes its descriptor too, while the replacement still needs one
    // to finish. Hence the copy.
    AutoDescriptor copy(dup(fresh.Descriptor()));
    if (!copy) return ErrnoToMgErr(-1);
    if (const MgErr err = FOpenDescriptor(copy, kOpenReadWrite, &to)) return err;
    // From here on the opened file owns the descriptor; closing it here as well would hit it
    // twice.
    copy.Release();
    file->record = 0;
    // Exceptions, such as one for lack of memory, become error codes here, so that the new file is
    // still closed on the next line.
    MgErr err = TryMgErr([&] { return CopyRecords(refnum, to, log, removed, file->context); });
    if (const MgErr closed = FMClose(to); !err) err = closed;
    if (!err) err = fresh.Finish(true, true);
    // Until this point an error leaves the refnum with its old file. After it the path leads to
    // the new one.
    if (err) return err;
    UnlockWhole(FDescriptor(file.Get()));  // a child process may still have the file open
    // The refnum is emptied first, so that it never holds a file that is already closed.
    FMClose(file.Exchange(nullptr));
    File again;
    if ((err = FMOpen(&again, old, access, deny))) {
        CloseFileRefNum(refnum);  // other threads may wait for the refnum
        return err;
    }
    file.Exchange(again);
    file->record = 0;
    file->access = access;
    // The new log may be saved in another format, so its type may take another number of bytes.
    // Forgetting it makes LoadLog read the type and the start of the records again.
    file->logType = nullptr;
    if ((err = LoadLog(file, &log))) return err;
    file->dataVersion = DatalogDataVersion(log.header.format);
    return kErrNone;
}

MgErr ConvertDatalogFile(MagicCookie refnum, uint16_t access, uint16_t deny) {
    const OpenFile file(refnum);
    if (!file) return kErrBadArg;
    return TryMgErr([&]() -> MgErr {
        DatalogType log;
        if (const MgErr err = LoadLog(file, &log)) return err;
        // Only a log in a format before the running version is written anew.
        if (log.header.format >= GetRunningVersion()) return kErrNewerFile;
        return RewriteLog(file, refnum, access, deny, {});
    });
}
MgErr RemoveDatalogRecords(MagicCookie refnum, const uint8_t* marks, size_t count) {
    const OpenFile file(refnum);
    if (!file) return kErrBadArg;
    // The log is opened again for reading and writing, with nothing denied to others, however it
    // was open before.
    return TryMgErr([&] { return RewriteLog(file, refnum, kOpenReadWrite, kDenyNeither, {marks, count}); });
}

MgErr OpenDatalogWithConversion(Path path, uint16_t access, uint16_t deny, const TDImpPtr& record, MagicCookie* refnum,
                                uint64_t context) {
    if (!refnum) return kErrBadArg;
    *refnum = 0;
    File file;
    if (!FIsAPath(path)) return kErrBadArg;
    if (const MgErr err = FMOpen(&file, path, access, deny)) return err;
    DatalogCheck check{};
    // Without a record type nothing is checked, and check stays at 0: such a file never counts as
    // an old log.
    MgErr err = record ? CheckDatalogType(file, record, context, &check) : MgErr{kErrNone};
    if (!err) err = NewFileRefNum(path, file, refnum, access, DatalogDataVersion(check.format));
    // Without a refnum the file still belongs to this function. Later errors close the refnum
    // instead, and the file with it.
    if (err) {
        FMClose(file);
        return err;
    }
    // Must be set before the conversion, which reads the type in the context kept here.
    OpenFile(*refnum)->context = context;
    // An old log can be read as it is, so only opening it for writing asks for a conversion.
    if (!check.isOld || access % 4 == kOpenReadOnly) return kErrNone;
    err = MayConvert(path);
    if (!err) err = ConvertDatalogFile(*refnum, access, deny);
    if (!err) return kErrNone;
    // A refusal also ends here: an old log isn't left open for writing in its old form.
    CloseFileRefNum(*refnum);
    *refnum = 0;
    return err;
}

// ---- Records

MgErr WriteDatalogRecords(MagicCookie refnum, const TDImpPtr& record, const void* data, const TDImpPtr& type) {
    const OpenFile file(refnum);
    if (!file || !record || !type || !data) return kErrBadArg;
    // A slice has no array of its own to save. It is copied into a whole one, which goes through
    // this function once more and is released also after an error.
    if (IsSliceTDR(type)) {
        const TDImpPtr whole = GetNonSliceTDR(type);
        UHandle copy = nullptr;
        MgErr err = type.CopyDataConvert(whole, data, &copy);
        if (!err) err = WriteDatalogRecords(refnum, record, &copy, whole);
        whole.DeflateDataEx(&copy, true);
        return err;
    }
    const LogChange change(file);
    if (change.Error()) return change.Error();
    DatalogType log;
    if (const MgErr err = LoadLog(file, &log)) return err;
    // Kept so that the log can be put back to its former count if the records don't reach the
    // system.
    const DatalogHeader before = log.header;
    MgErr err;
    // A value that matches the record type is one record. This is tested before arrays, because a
    // record may itself be an array.
    if (!(type.CmpTD(record) & ~kRecordDifferences)) {
        err = WriteElements(file.Get(), &log, type, static_cast<const uint8_t*>(data), 1);
    } else {
        if (!type.IsArray()) return kErrBadArg;
        const UHandle array = *static_cast<const UHandle*>(data);
        const int64_t count =
            array ? NArrayElts(static_cast<int32_t>(type.NumDims()), reinterpret_cast<int32_t*>(*array), nullptr) : 0;
        // An empty array, or none, is a success without any change to the log.
        if (count <= 0) return kErrNone;
        if (count > UINT32_MAX) return kErrDatalogFull;
        err = WriteElements(file.Get(), &log, GetEltTDRFromContainer(type), ArrayElts(type, array),
                            static_cast<uint32_t>(count));
    }
    if (err) {
        FDropWritten(file.Get());  // others may have written there before it is tried again
        return err;
    }
    // The process may end at any time, so each write goes to the system at once. It goes to the disk with each full
    // block of records.
    const bool staysInMemory =
        before.count && (before.count - 1) / kRecordsInBlock == (log.header.count - 1) / kRecordsInBlock;
    // Example: going from 130 to 256 records stays in block 1, as 129 / 128 and 255 / 128 are both
    // 1, so writing back is enough. The 257th falls into block 2 and causes a flush. The first
    // records of an empty log are flushed too.
    err = staysInMemory ? FWriteBack(file.Get()) : FFlush(file.Get());
    if (!err && staysInMemory) err = file.Written();
    if (!err) {
        // The position moves behind the new records, so that a following read finds the end of the
        // log.
        file->record = log.header.count;
        return kErrNone;
    }
    // The program will write these records once more, and must not have them twice.
    FDropWritten(file.Get());
    // With the former header the log again ends before the new records, whatever part of them has
    // reached the file.
    if (WriteDatalogHeader(file.Get(), before) || FWriteBack(file.Get())) FDropWritten(file.Get());
    return err;
}

// There are no arrays of arrays: records that are arrays come in a cluster each, which is saved as its element is.
static bool IsInClusters(const TDImpPtr& record, const TDImpPtr& array) {
    const TDImpPtr element = record.IsArray() && array.IsArray() ? GetEltTDRFromContainer(array) : TDImpPtr();
    // Example: if each record is an array of numbers, the program's array must have clusters with
    // exactly one element, such an array of numbers.
    return element.IsCluster() && element.NumElts() == 1 &&
           !(GetEltTDR(element, 0).CmpTD(record) & ~(kTDTypedefsDiffer | kTDServes));
}

MgErr ReadDatalogRecords(MagicCookie refnum, const TDImpPtr& record, const int32_t* count, void* data,
                         const TDImpPtr& type, uint32_t version) {
    const OpenFile file(refnum);
    // A missing count asks for a single record and -1 for all that are left; lower numbers mean
    // nothing.
    if (!file || !record || !data || (count && *count < -1)) return kErrBadArg;
    DatalogType log;
    if (const MgErr err = LoadLog(file, &log)) return err;
    const FlatForm form = {version, GetSwappingEndianizer(), file->context};
    LogRecords records(file, log);
    if (count) {
        const TDImpPtr element = IsInClusters(record, type) ? GetEltTDRFromContainer(type) : record;
        const MgErr err = ReadArrayOfElements(file.Get(), element, count, 1, type, data, form, &records);
        // Asking for all that are left always ends at the end of the log, so that is no error.
        // With a given number it is one.
        return err == kErrEOF && *count == -1 ? MgErr{kErrNone} : err;
    }
    if (!records.Left()) return kErrEOF;
    if (const MgErr err = records.SeekNext()) return err;
    ElementReader reader(file.Get(), record, form);
    // Moves on only by what was really read, so after a failure the position still points at the
    // same record.
    records.Advance(reader.Read(static_cast<uint8_t*>(data), 1));
    return reader.Error();
}

MgErr SeekDatalogRecord(MagicCookie refnum, uint16_t mode, int64_t offset, int64_t* position) {
    const OpenFile file(refnum);
    if (!file || mode > 2) return kErrBadArg;
    if (position) *position = file->record;
    DatalogType log;
    if (const MgErr err = LoadLog(file, &log)) return err;
    // Mode 0 counts from the start, 1 from the end and 2 from the present position.
    const int64_t count = log.header.count, base = mode == 0 ? 0 : mode == 1 ? count : file->record;
    int64_t target;
    // A sum beyond 64 bits becomes a target outside the log on the proper side, which the next
    // lines handle like any other.
    if (__builtin_add_overflow(base, offset, &target)) target = offset < 0 ? -1 : INT64_MAX;
    // Example: at record 4 of 10, mode 2 with offset 9 aims at 13. The position becomes 10, and
    // kErrEOF tells that the target wasn't reached.
    const int64_t place = std::clamp<int64_t>(target, 0, count);
    file->record = static_cast<uint32_t>(place);
    if (position) *position = place;
    return place == target ? kErrNone : kErrEOF;
}

MgErr CountDatalogRecords(MagicCookie refnum, uint64_t* count) {
    const OpenFile file(refnum);
    DatalogHeader header;
    if (!file) return kErrBadArg;
    // Only the header is needed, and it is read anew so that records added through other refnums
    // count as well.
    if (const MgErr err = ReadDatalogHeader(file.Get(), &header)) return err;
    *count = header.count;
    return kErrNone;
}

MgErr CutDatalog(MagicCookie refnum, uint32_t count) {
    const OpenFile file(refnum);
    if (!file) return kErrBadArg;
    const LogChange change(file);
    if (change.Error()) return change.Error();
    DatalogType log;
    if (const MgErr err = LoadLog(file, &log)) return err;
    // A log can only get shorter here. Its present count needs no work, and a larger one is
    // refused.
    if (count >= log.header.count) return count == log.header.count ? kErrNone : kErrBadArg;
    uint64_t end = log.dataStart;
    // The first record to go starts where the file will end. If none is to stay, the end is the
    // start of the data, and the index needn't be asked.
    MgErr err = count ? SeekRecord(file, log, count) : MgErr{kErrNone};
    if (!err && count) err = FMTell64(file.Get(), &end);
    // Records of one size have no index, but cutting them once left a wrong root.
    if (SavedElementSize(log.record, FormOf(log.header.format))) log.header.root = 0;
    if (!err) err = ShrinkDatalogIndex(file.Get(), &log.header, count);
    // The header first: then a log that was not cut to the end is still a good one.
    if (!err) err = WriteDatalogHeader(file.Get(), log.header);
    if (!err) err = FSetEOF64(file.Get(), static_cast<int64_t>(end));
    // Otherwise the refnum would point behind the last record, and a record added there later
    // would be skipped.
    if (file->record > count) file->record = count;
    return err ? err : file.Written();
}
