#include "panel/PanelLog.h"

#include <algorithm>
#include <atomic>
#include <cmath>
#include <deque>
#include <memory>
#include <mutex>
#include <set>
#include <vector>

#include "QXManager/Alerts.h"
#include "context/Above.h"
#include "context/UserProcTimer.h"
#include "debugger/ErrorTools.h"
#include "execsupp/Datalog.h"
#include "execsupp/ErrorClusters.h"
#include "execsys/DataSpace.h"
#include "execsys/EContext.h"
#include "execsys/PanelTransfer.h"
#include "heapobjs/Cluster.h"
#include "heapobjs/FPDCO.h"
#include "heapobjs/OHExtension.h"
#include "mgcore/DebugStream.h"
#include "mgcore/DiskAnswers.h"
#include "mgcore/FileManager.h"
#include "mgcore/FileReplacement.h"
#include "mgcore/QXExcept.h"
#include "mgcore/ResourceManager.h"
#include "mgcore/SystemWait.h"
#include "panel/Above.h"
#include "panel/UpdateQueue.h"
#include "panel/VIPrinting.h"
#include "qxrt/Files.h"
#include "qxrt/PanelData.h"
#include "qxrt/Resources.h"
#include "qxrt/Threads.h"
#include "qxrt/Time.h"
#include "saveload/Above.h"
#include "tdcore/QXData.h"
#include "tdcore/QXDataPtr.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDContainer.h"
#include "tdcore/TDDataType.h"
#include "vi/FPDCODataInterface.h"
#include "vi/Notifications.h"
#include "vi/VI.h"
#include "vi/VISet.h"
#include "vi/VISettings.h"
#include "windows/Windows.h"

constexpr MgErr kErrCancelled = 43;
namespace {

enum class LogUse {
    kReads,  // also files that can't be written
    kChanges,
    kAdds,  // makes a missing file
};

struct PanelLog {
    std::mutex mutex;  // guards all of it; held while the file is read or written
    PathRef path;
    MagicCookie refnum = 0;  // 0: the file is not open
    bool isReadOnly = false;
    TDImpPtr type;                                      // of its records
    int32_t controls = 0;                               // whose types have been compared with that
    std::deque<std::unique_ptr<QXLocalValue>> waiting;  // records for a disk that didn't answer, in their order
    size_t waitingBytes = 0;
    bool hasToldError = false;  // about those
    // Without the mutex: the user wants no file, and further runs don't ask him.
    std::atomic<bool> isRefused{false};

    ~PanelLog() {
        if (!waiting.empty()) DbgMsg(kDWarn) << waiting.size() << " records are lost: they don't get into " << path;
        if (refnum) CloseInTime([file = refnum] { CloseFileRefNum(file); });
    }
    void Close() {
        if (refnum) CloseFileRefNum(refnum);
        refnum = 0;
        isReadOnly = false;
    }
    MgErr Open(LogUse use, const TDImpPtr& created);  // null: no file is made
    // Somebody may have taken the file away meanwhile, or given it another name, and put a new one there: what goes
    // into the old one is lost. Who only reads stays with it as long as it has a name.
    void CloseIfGone() {
        if (!refnum) return;
        const int fd = FDescriptor(OpenFile(refnum).Get());
        const bool isThere =
            isReadOnly ? FileState::Of(fd).hasName : IsFileCalled(fd, path.ToString(PathRefFormatUnix()));
        if (!isThere) Close();
    }
};

std::mutex gMaking;  // guards which VIs have one: programs on any thread ask for it; and the next two. Locked last

// Logs on disks that didn't answer: records wait for them, or a file is to be closed. They may have no VI any more.
std::vector<std::shared_ptr<PanelLog>>& Late() {
    static auto& late = *new std::vector<std::shared_ptr<PanelLog>>;
    return late;
}
bool gLooksForLate;

void FinishLate(uint64_t, uint64_t, uint64_t, uint64_t);
void FinishLater(const std::shared_ptr<PanelLog>& log) {
    constexpr uint32_t kPauseMs = 500;
    const std::lock_guard lock(gMaking);
    if (std::ranges::find(Late(), log) == Late().end()) Late().push_back(log);
    if (!gLooksForLate) gLooksForLate = !PostUserProcAfterDelay(kPauseMs, FinishLate, 0);
}

// Runs that follow each other add to an open file. When the last has ended others may write to it, in other processes,
// too.
class EndOfRuns final : public INotificationEventHandler {
    void HandleEvent(const NotificationEvent& event) override {
        if (!event.vi || event.vi->GetExecState() > kVIIsIdle) return;
        std::unique_lock making(gMaking);
        const auto log = std::static_pointer_cast<PanelLog>(event.vi->Settings().panelLog);
        making.unlock();
        if (!log) return;
        const std::lock_guard lock(log->mutex);
        if (log->refnum) DiskAnswers(log->path) ? log->Close() : FinishLater(log);
    }
};

std::shared_ptr<PanelLog> SharedLogOf(VirtualInstrument& vi) {
    static constexpr NotificationKind kEnds[] = {kVIExecStateSetVIIdle, kVIExecStateClearReserved};
    [[maybe_unused]] static const MagicCookie notifier = CreateNotifier(std::make_shared<EndOfRuns>(), kEnds);
    const std::lock_guard lock(gMaking);
    std::shared_ptr<void>& log = vi.Settings().panelLog;
    if (!log) log = std::make_shared<PanelLog>();
    return std::static_pointer_cast<PanelLog>(log);
}
PanelLog& LogOf(VirtualInstrument& vi) {
    return *SharedLogOf(vi);  // the VI keeps it
}

// With the type that its records have. Other processes may log and read there, too: data logs take care of that.
MgErr PanelLog::Open(LogUse use, const TDImpPtr& created) {
    const AutoPath where(path);
    if (!FIsAPath(where)) return kErrNotFound;
    File file = nullptr;
    MgErr err = FMOpen(&file, where, kOpenReadOnly, kDenyNeither);
    if (!err && created && IsLeftEmpty(file)) {
        FMClose(file);
        if ((err = FMOpen(&file, where, kOpenReadWrite, kDenyNeither))) return err;
        err = BeginLeftDatalog(file, created);
        FMClose(file);
        return err ? err : Open(use, {});
    }
    if (err == kErrNotFound && created) {
        err = CreateFileForRefnum(where, {false, kOpenReadWrite, kDenyNeither}, created, &refnum);
        Close();
        return err && err != kErrDuplicatePath ? err : Open(use, {});
    }
    if (err) return err;
    DatalogType log;
    err = ReadDatalogHeaderAndType(file, 0, &log);
    FMClose(file);
    if (err) return kErrNotADatalog;
    type = log.record;
    isReadOnly = use == LogUse::kReads;
    return OpenDatalogWithConversion(where, isReadOnly ? kOpenReadOnly : kOpenReadWrite, kDenyNeither, type, &refnum,
                                     nullptr);
}

// The values of a program that has run are in its buffers; those of a panel without a program are its own.
class PanelValues {
public:
    explicit PanelValues(VirtualInstrument& vi) : m_vi(vi) {
        DataSpace* const space = vi.Execution().DataBlock();
        m_program = space ? space->Header() : nullptr;
        m_count = m_program && GetFPDCOInfo(m_program, 0) ? m_program->nDCOs : 0;
        if (!m_count) m_program = nullptr;
        if (!m_count) m_count = vi.FPData().GetCount();
    }
    int32_t Count() const { return m_count; }
    TDImpPtr Type(int32_t i) const {
        if (m_program) return DCOValueType(m_program, *GetFPDCOInfo(m_program, i));
        const FPDCOData* const own = m_vi.FPData().GetDCORecord(i);
        return own ? own->Type() : TDImpPtr();
    }
    MgErr Get(int32_t i, const QXDataPtr& to) const {
        if (!m_program) return to.type ? QXDataPtr(to).CopyFrom(m_vi.FPData().GetDCORecord(i)->operate) : kErrGeneric;
        const FPDCOInfo& control = *GetFPDCOInfo(m_program, i);
        MgErr err = kErrNone;
        const QXLocalValue value(DCOValueType(m_program, control), &err);
        if (!err) err = TakeDCOValue(m_program, control, value.data);
        return err ? err : QXDataPtr(to).CopyFrom(value);
    }

private:
    VirtualInstrument& m_vi;
    DSHeader* m_program;
    int32_t m_count;
};

// Those of a record that is already made.
struct RecordValues {
    const TDImpPtr all;
    int32_t Count() const { return int32_t(all.NumElts()); }
    TDImpPtr Type(int32_t i) const { return GetEltTDR(all, uint32_t(i)); }
};

template <class Values>
TDImpPtr RecordTypeOf(const Values& values) {
    const TDImpPtr all = MakeClusterTD();
    for (int32_t i = 0; i < values.Count(); i++)
        if (all.AppendEltTD(values.Type(i))) return {};
    const TDImpPtr time = (MakeClusterTD() << GetUInt32TDR() << GetUInt16TDR()).Canonical();
    return (MakeClusterTD() << time << all.Canonical()).Canonical();
}

// Names may differ; kinds of values may not.
template <class Values>
bool Fits(const TDImpPtr& record, const Values& values) {
    if (!record.IsCluster() || record.NumElts() != 2) return false;
    const TDImpPtr time = GetEltTDR(record, 0), all = GetEltTDR(record, 1);
    if (!time.IsCluster() || time.NumElts() != 2 || !all.IsCluster() || int32_t(all.NumElts()) != values.Count())
        return false;
    for (int32_t i = 0; i < values.Count(); i++)
        if (GetEltTDR(all, uint32_t(i)).CmpTD(values.Type(i)) & ~(kTDTypedefsDiffer | kTDServes)) return false;
    return true;
}

// Only with records as the panel has them.
template <class Values>
MgErr OpenFor(LogUse use, PanelLog& log, const Values& values) {
    log.CloseIfGone();
    if (log.isReadOnly && use != LogUse::kReads) log.Close();
    const bool isOpen = log.refnum;
    const TDImpPtr created = !isOpen && use == LogUse::kAdds ? RecordTypeOf(values) : TDImpPtr();
    if (const MgErr err = isOpen ? kErrNone : log.Open(use, created)) return err;
    if (isOpen ? log.controls != values.Count() : !Fits(log.type, values)) {
        log.Close();
        return kErrGeneric;
    }
    log.controls = values.Count();
    return kErrNone;
}

// After an update of its VI the panel may have other controls than the records of its log, and after months that may be
// full. Where nobody can choose another file they go on in "name 2.log" beside it. False: none fits.
template <class Values>
bool FindFittingLog(LogUse use, PanelLog& log, const Values& values) {
    constexpr int32_t kMost = 100;
    const PathRef first = log.path;
    const std::string name = first.IsAPath() ? first.ElementName() : std::string();
    const size_t end = std::min(name.rfind('.'), name.size());
    for (int32_t i = 2;; i++) {
        MgErr err = OpenFor(use, log, values);
        if (!err && use == LogUse::kAdds && IsDatalogFull(log.refnum)) err = kErrDatalogFull;
        log.Close();
        if (!err) return true;
        if (i > kMost || (err != kErrGeneric && err != kErrNotADatalog && err != kErrDatalogFull)) break;
        log.path = first.Parent().Append(name.substr(0, end) + ' ' + std::to_string(i) + name.substr(end));
    }
    log.path = first;
    return false;
}

const BasicObject* ControlOf(const VirtualInstrument& vi, int32_t index) {  // null without one
    const ObjectHeap* const heap = vi.GetFPHeap();
    const OHExtension* const extension = heap ? HeapExtension(heap) : nullptr;
    if (!extension || !ObjIsKindOf(extension->root, kFrontPanelClass)) return nullptr;
    const ObjList* const all = static_cast<const StdCluster*>(extension->root)->ddoList;
    const BasicObject* const controller = all && index < all->count ? all->At(index) : nullptr;
    return ObjIsKindOf(controller, kFPDCOClass) ? static_cast<const FPDCO*>(controller)->ddo : nullptr;
}

// Anyone may read the file: it gets no passwords.
MgErr FillRecord(const QXDataPtr& record, const PanelValues& values, const VirtualInstrument& vi) {
    double now = 0, seconds = 0;
    GetFloat64Time(&now);
    double milliseconds = std::round(std::modf(now, &seconds) * 1000);
    if (milliseconds >= 1000) {
        seconds++;
        milliseconds -= 1000;
    }
    const QXDataPtr time = record.Element(0), all = record.Element(1);
    time.Element(0).SetInt32(int32_t(uint32_t(int64_t(seconds))));  // the low bits: logs go on after 2040
    time.Element(1).SetInt32(int32_t(milliseconds));
    for (int32_t i = 0; i < values.Count(); i++) {
        if (const MgErr err = values.Get(i, all.Element(i))) return err;
        if (const BasicObject* const control = ControlOf(vi, i)) RemovePasswords(control, all.Element(i));
    }
    return kErrNone;
}

constexpr int32_t kLogTexts = 701;
enum LogText : int32_t {
    kHasNoValues = 1,
    kCannotLog = 5,
    kChooseFile = 6,
    kIsOtherFile = 7,
    kHasNoFile = 2,
    kFolderIsMissing = 9,
    kNeverHadOne = 10,
    kAskOtherFile = 11,
};

constexpr MgErr kStillLate = 55;

// What waits for the file comes before whatever is done there next. Nobody chooses another file for it any more.
MgErr AddWaiting(PanelLog& log, uint32_t mostMs = UINT32_MAX) {
    if (!DiskAnswers(log.path)) return kStillLate;  // nobody holds the log meanwhile: panels ask for it, too
    for (const uint32_t start = MilliSecs(); !log.waiting.empty();) {
        if (MilliSecs() - start > mostMs) return kStillLate;
        const QXLocalValue& record = *log.waiting.front();
        const RecordValues values{GetEltTDR(record.type, 1)};
        const auto add = [&] {
            const MgErr err = OpenFor(LogUse::kAdds, log, values);
            return err ? err : WriteDatalogRecords(log.refnum, log.type, record.data, log.type);
        };
        MgErr err = add();
        if (err && FindFittingLog(LogUse::kAdds, log, values)) err = add();
        if (err) {
            log.Close();
            return err;
        }
        log.waiting.pop_front();
    }
    log.waitingBytes = 0;
    log.hasToldError = false;
    return kErrNone;
}
MgErr Finish(PanelLog& log, uint32_t mostMs, MgErr* untold) {
    const std::unique_lock lock(log.mutex, std::try_to_lock);
    if (!lock) return kStillLate;
    const MgErr err = AddWaiting(log, mostMs);
    if (!err) log.Close();
    if (err && err != kStillLate && !std::exchange(log.hasToldError, true)) *untold = err;
    return err;
}
std::vector<std::shared_ptr<PanelLog>> TakeLate() {
    const std::lock_guard lock(gMaking);
    gLooksForLate = false;
    return std::exchange(Late(), {});
}
// A full disk, or one that comes back without the folder, may be put right while the records wait on.
void FinishLate(uint64_t, uint64_t, uint64_t, uint64_t) {
    constexpr uint32_t kMostMs = 100;  // for each: panels have their turn
    MgErr untold = kErrNone;
    for (const std::shared_ptr<PanelLog>& log : TakeLate())
        if (Finish(*log, kMostMs, &untold)) FinishLater(log);
    if (untold) ErrDialogStd(untold, GetAppIndString(kLogTexts, kCannotLog));
}

// A network disk may be away for a while, or take its time to start. Panels don't wait for it, and the record comes
// into the log afterwards.
bool KeepForDisk(VirtualInstrument& vi) {
    constexpr size_t kMostBytes = size_t{1} << 30;  // the program must go on, too
    const std::shared_ptr<PanelLog> log = SharedLogOf(vi);
    const std::lock_guard lock(log->mutex);
    if (!log->path.IsAPath() || (log->waiting.empty() && DiskAnswers(log->path))) return false;
    const PanelValues values(vi);
    MgErr err = kErrNone;
    auto record = std::make_unique<QXLocalValue>(RecordTypeOf(values), &err);
    if (!err) err = FillRecord(*record, values, vi);
    const size_t size = err ? 0 : sizeof *record + FlatDataSizeFor(record->type, record->data, GetRunningVersion());
    if (!err && log->waitingBytes + size > kMostBytes) err = kErrNoMemory;
    if (err) DbgMsg(kDWarn) << GetVIDisplayName(&vi).c_str() << " can't keep what its panel shows: " << err;
    if (err) return true;
    if (log->waiting.empty()) DbgMsg(kDWarn) << "Nothing answers at " << log->path << ": what is logged there waits";
    log->waiting.push_back(std::move(record));
    log->waitingBytes += size;
    FinishLater(log);
    return true;
}

// Below 0 they count from the end. use gets the time and the values.
template <class Use>
MgErr ReadRecord(PanelLog& log, const PanelValues& panel, int32_t number, const Use& use) {
    if (AddWaiting(log) == kStillLate) return kStillLate;
    if (const MgErr err = OpenFor(LogUse::kReads, log, panel)) return err;
    int64_t count = 0;
    if (const MgErr err = SeekDatalogRecord(log.refnum, 1, 0, &count)) return err;
    if (number < -count || number >= count) return kErrEOF;
    if (const MgErr err = SeekDatalogRecord(log.refnum, 0, number < 0 ? number + count : number, nullptr)) return err;
    const uint32_t version = OpenFile(log.refnum)->dataVersion;
    MgErr err = kErrNone;
    const QXLocalValue record(log.type, &err);
    if (!err) err = ReadDatalogRecords(log.refnum, log.type, nullptr, record.data, log.type, version, nullptr);
    return err ? err : use(record.Element(0), record.Element(1));
}

}  // namespace

// A program that runs once and quits mustn't lose its record to a disk that takes ten seconds to start.
void FinishPanelLogs() {
    constexpr uint32_t kMostMs = 30000;
    std::vector<std::shared_ptr<PanelLog>> late = TakeLate();
    for (const uint32_t start = MilliSecs();; ThSleep(100)) {
        std::erase_if(late, [](const std::shared_ptr<PanelLog>& log) {
            MgErr untold = kErrNone;  // each record that is lost is told of
            return Finish(*log, UINT32_MAX, &untold) != kStillLate || log->waiting.empty();
        });
        if (late.empty() || MilliSecs() - start > kMostMs) return;
    }
}

namespace {

// A log can only be made in a folder that is there.
bool HasFolder(const PathRef& log) {
    return log.IsAPath() && log.Parent().IsFolder();
}

}  // namespace

// A relative one begins where the VI lies. Nothing can be logged into an archive: then it is where that lies.
void BindToSavedLog(VirtualInstrument& vi, const PathRef& log) {
    if (log.IsOfRootKind(PathRef::kAbsolute)) return void(SetLogPath(vi, AutoPath(log)));
    PathRef folder = PathRef(vi.Identity().GetPath()).Parent();
    for (PathRef outer = folder; outer.Depth(); outer = outer.Parent())
        if (outer.IsFile()) folder = outer.Parent();
    SetLogPath(vi, AutoPath(folder.Append(log)));
}
MgErr GetLogPath(VirtualInstrument& vi, Path* path) {
    PanelLog& log = LogOf(vi);
    const std::lock_guard lock(log.mutex);
    return log.path.CopyToPath(path);
}
MgErr SetLogPath(VirtualInstrument& vi, Path path) {
    PanelLog& log = LogOf(vi);
    const PathRef next(path);
    const std::lock_guard lock(log.mutex);
    log.isRefused = false;
    const bool isLate = !log.waiting.empty() || (log.refnum && !DiskAnswers(log.path));
    if (isLate && log.path.Compare(next, PathRef::kExact)) return kErrNone;
    if (isLate) {  // what belongs to the former file still gets there
        const auto former = std::make_shared<PanelLog>();
        former->path = log.path;
        former->refnum = std::exchange(log.refnum, 0);
        former->isReadOnly = log.isReadOnly;
        former->type = log.type;
        former->controls = log.controls;
        former->waiting.swap(log.waiting);
        former->waitingBytes = std::exchange(log.waitingBytes, 0);
        {
            const std::lock_guard late(gMaking);
            std::erase_if(Late(), [&log](const auto& one) { return one.get() == &log; });
        }
        FinishLater(former);  // before what is logged from now on
    }
    log.Close();
    log.path = next;
    return kErrNone;
}

// With a wrong file the values of the next run would be lost.
static bool MayBecomeLog(const PathRef& file) {
    if (!file.Exists()) return true;
    File open = nullptr;
    DatalogHeader header;
    const bool isLog = !FIsNotRegularFile(AutoPath(file)) &&
                       !FMOpen(&open, AutoPath(file), kOpenReadOnly, kDenyNeither) && !ReadDatalogHeader(open, &header);
    if (open) FMClose(open);
    return isLog ||
           TwoButtonAlertStd(FillText(GetAppIndString(kLogTexts, kAskOtherFile), {file.ToString()}), {}, {}, 0, {});
}
MgErr ChooseLogFile(VirtualInstrument& vi) {
    if (!WStartUserInterface()) return kErrNotFound;
    const std::string prompt = FillText(GetAppIndString(kLogTexts, kChooseFile), {GetVIDisplayName(&vi)});
    AutoPath bound;
    if (const MgErr err = GetLogPath(vi, bound.Var())) return err;
    const PathRef old(bound);
    const std::string name = old.IsAPath() ? old.ElementName() : GetVIDisplayName(&vi) + ".log";
    const PathRef folder = DiskAnswers(old) && HasFolder(old) ? old.Parent() : PathRef();
    PathRef chosen;
    const AskedVI asked(vi);
    MgErr err = ChooseFileForLog(prompt, name, folder, &chosen);
    while (!err && asked && !MayBecomeLog(chosen)) err = ChooseFileForLog(prompt, name, folder, &chosen);
    if (!asked) return kErrCancelled;
    return err ? err : SetLogPath(vi, AutoPath(chosen));
}

MgErr LogFrontPanelData(VirtualInstrument& vi, bool keepOpen) {
    if (PanelValues(vi).Count() < 1) return kErrBadArg;
    AutoPath bound;
    if (const MgErr err = GetLogPath(vi, bound.Var())) return err;
    const AskedVI asked(vi);
    if (!HasFolder(PathRef(bound)))
        if (const MgErr err = ChooseLogFile(vi)) return err;
    const PanelValues values(vi);  // not those from before the dialog: the program may have been unloaded
    PanelLog& log = LogOf(vi);
    const std::lock_guard lock(log.mutex);
    MgErr err = AddWaiting(log);
    if (!err) err = OpenFor(LogUse::kAdds, log, values);
    if (!err) {
        const QXLocalValue record(log.type, &err);
        if (!err) err = FillRecord(record, values, vi);
        if (!err) err = WriteDatalogRecords(log.refnum, log.type, record.data, log.type);
    }
    if (err || !keepOpen) log.Close();
    return err;
}

static void TellOfLostLog(VirtualInstrument& vi, MgErr err) {
    SetLogPath(vi, nullptr);
    ErrDialogStd(err, GetAppIndString(kLogTexts, err == kErrNotADatalog ? kIsOtherFile : kCannotLog));
}
void LogForUser(VirtualInstrument& vi) {
    if (PanelValues(vi).Count() < 1) return OneButtonAlertStd(GetAppIndString(kLogTexts, kHasNoValues), {}, {});
    if (KeepForDisk(vi)) return;
    const AskedVI asked(vi);
    const MgErr err = LogFrontPanelData(vi, false);
    if (err && err != kErrCancelled && asked) TellOfLostLog(vi, err);
}

static bool GoOnInOtherLog(VirtualInstrument& vi) {
    PanelLog& log = LogOf(vi);
    const std::lock_guard lock(log.mutex);
    const PathRef first = log.path;
    if (!FindFittingLog(LogUse::kAdds, log, PanelValues(vi))) return false;
    if (log.path.Compare(first, PathRef::kExact)) return true;  // another process has just made it
    DbgMsg(kDWarn) << first << " is full or has other controls than the panel of " << GetVIDisplayName(&vi).c_str()
                   << ": it logs into " << log.path;
    return true;
}

void LogAtCompletion(VirtualInstrument& vi) {
    if (LogOf(vi).isRefused || PanelValues(vi).Count() < 1 || KeepForDisk(vi)) return;
    const AskedVI asked(vi);
    MgErr err = LogFrontPanelData(vi, true);
    if (!err || !asked || (err == kStillLate && KeepForDisk(vi))) return;
    if (gDebugSwitches.unattended || !WStartUserInterface()) {  // nobody chooses another file
        if (GoOnInOtherLog(vi)) err = LogFrontPanelData(vi, true);
        if (err)  // the next run may find this one
            DbgMsg(kDWarn) << GetVIDisplayName(&vi).c_str() << " can't log what its panel shows: " << err;
        return;
    }
    if (err != kErrCancelled) return TellOfLostLog(vi, err);
    SetLogPath(vi, nullptr);
    LogOf(vi).isRefused = true;
}

static bool LogsAtCompletion(const VirtualInstrument& vi) {
    constexpr uint64_t kLogs = 0x20;
    return IsStandardLikeVI(vi.GetKind()) && vi.GetInstrState() & kLogs;
}
static MgErr CheckLogPath(VirtualInstrument& vi, bool mayAsk) {
    AutoPath bound;
    if (const MgErr err = GetLogPath(vi, bound.Var())) return err;
    const PathRef file(bound);
    if (!DiskAnswers(file) || HasFolder(file)) return kErrNone;  // records wait for their disk
    if (mayAsk && !ChooseLogFile(vi)) return kErrNone;
    if (mayAsk) {
        std::string text = FillText(GetAppIndString(kLogTexts, kHasNoFile), {GetVIDisplayName(&vi)});
        text += ' ' + FillText(GetAppIndString(kLogTexts, file.IsAPath() ? kFolderIsMissing : kNeverHadOne),
                               {file.ToString(PathRefFormatUnix())});
        OneButtonAlertStd(text, {}, {});
    }
    return kErrBadArg;
}
MgErr CheckHierarchyLogPaths(VirtualInstrument& vi, bool mayAsk) {
    std::vector<VirtualInstrument*> all = {&vi};
    std::set<const VirtualInstrument*> seen = {&vi};
    MgErr found = kErrNone;
    for (size_t i = 0; i < all.size(); i++) {
        if (!IsValidVI(all[i]) || all[i]->Execution().IsRunning()) continue;  // a dialog may have closed it
        if (LogsAtCompletion(*all[i]) && CheckLogPath(*all[i], mayAsk)) found = kErrBadArg;
        if (!IsValidVI(all[i])) continue;
        for (VirtualInstrument* const callee : all[i]->Settings().callees.All())
            if (seen.insert(callee).second) all.push_back(callee);
    }
    return found;
}

// --- On the panel

MgErr CountLogRecords(VirtualInstrument& vi, int32_t* count) {
    *count = 0;
    PanelLog& log = LogOf(vi);
    const std::lock_guard lock(log.mutex);
    return TryMgErr([&]() -> MgErr {
        int64_t records = 0;
        if (AddWaiting(log) == kStillLate) return kErrIO;
        if (const MgErr err = OpenFor(LogUse::kReads, log, PanelValues(vi))) return err;
        const MgErr err = SeekDatalogRecord(log.refnum, 1, 0, &records);
        *count = int32_t(std::min<int64_t>(records, INT32_MAX));
        return err;
    });
}
MgErr ShowLogRecord(VirtualInstrument& vi, int32_t number, LogTime* time) {
    PanelLog& log = LogOf(vi);
    int32_t count = 0;
    const auto take = [&](const QXDataPtr& stamp, const QXDataPtr& all) {
        *time = {uint32_t(stamp.Element(0).GetInt32()), uint16_t(stamp.Element(1).GetInt32())};
        count = std::min(vi.FPData().GetCount(), int32_t(all.type.NumElts()));
        MgErr err = kErrNone;
        for (int32_t i = 0; i < count && !err; i++)
            if (FPDCOData* const control = vi.FPData().GetDCORecord(i)) err = control->operate.CopyFrom(all.Element(i));
        return err;
    };
    {
        const std::lock_guard lock(log.mutex);
        const PanelValues values(vi);
        const MgErr err = TryMgErr([&] { return ReadRecord(log, values, number, take); });
        if (err) return err == kStillLate ? kErrIO : err;
    }
    // The next run begins with what the panel shows; one of others, meanwhile, has its own values.
    const DataSpace* const program = vi.Execution().IsRunning() ? nullptr : vi.Execution().DataBlock();
    for (int32_t i = 0; i < count; i++) {
        const FPDCOData* const control = vi.FPData().GetDCORecord(i);
        if (!control) continue;
        if (program) WriteDCOTransferData(program->Header(), i, control->operate.data, kWriteFromPanel, 0, 0, false);
        DisplayOperateDataNow(vi, i);
    }
    return kErrNone;
}
MgErr PurgeLog(VirtualInstrument& vi, const std::vector<uint8_t>& marks) {
    PanelLog& log = LogOf(vi);
    const std::lock_guard lock(log.mutex);
    if (AddWaiting(log) == kStillLate) return kErrIO;
    const MgErr err = OpenFor(LogUse::kChanges, log, PanelValues(vi));
    return err ? err : RemoveDatalogRecords(log.refnum, marks.data(), marks.size());
}
void CloseLog(VirtualInstrument& vi) {
    PanelLog& log = LogOf(vi);
    const std::lock_guard lock(log.mutex);
    log.Close();
}

// --- For programs

void ProgRetrieveRun(VirtualInstrument* vi, void* time, const int32_t* number, void* values, uint8_t* invalid) {
    if (invalid) *invalid = 0;
    PanelLog& log = LogOf(*vi);
    std::unique_lock lock(log.mutex);
    const PanelValues panel(*vi);
    const auto give = [&](const QXDataPtr& first, const QXDataPtr& second) {
        const MgErr failed = time ? first.type.CopyData(first.data, time) : MgErr{kErrNone};
        return values && !failed ? second.type.CopyData(second.data, values) : failed;
    };
    const auto read = [&] { return ReadRecord(log, panel, number ? *number : 0, give); };
    MgErr err = TryMgErr(read);
    constexpr uint32_t kMostMs = 30000;
    for (const uint32_t start = MilliSecs();
         err == kStillLate && !IsUIThreadContext() && MilliSecs() - start < kMostMs;) {
        lock.unlock();
        ThSleep(100);
        lock.lock();
        err = TryMgErr(read);
    }
    if (err == kErrGeneric) {
        const PathRef first = log.path;
        err = TryMgErr([&] { return FindFittingLog(LogUse::kReads, log, panel) ? read() : MgErr{kErrGeneric}; });
        log.Close();
        log.path = first;  // whoever logs next may have a user, who chooses
    }
    if (!err) return;
    DbgMsg(kDPrintf) << "ProgRetrieveRun failed w/ error " << err << ".";
    if (invalid) *invalid = 1;
    const TDImpPtr type = RecordTypeOf(panel);  // the file's may be another
    if (type && time) GetEltTDR(type, 0).ResetToDefaultData(time);
    if (type && values) GetEltTDR(type, 1).ResetToDefaultData(values);
}
