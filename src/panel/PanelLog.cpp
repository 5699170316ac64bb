#include "panel/PanelLog.h"

#include <algorithm>
#include <cmath>
#include <memory>
#include <mutex>
#include <set>
#include <vector>

#include "QXManager/Above.h"
#include "execsupp/Datalog.h"
#include "execsupp/ErrorClusters.h"
#include "execsys/DataSpace.h"
#include "execsys/PanelTransfer.h"
#include "heapobjs/FPDCO.h"
#include "heapobjs/OHExtension.h"
#include "mgcore/DebugStream.h"
#include "mgcore/FileManager.h"
#include "mgcore/FileReplacement.h"
#include "mgcore/QXExcept.h"
#include "mgcore/ResourceManager.h"
#include "panel/Above.h"
#include "panel/PanelLoading.h"
#include "panel/UpdateQueue.h"
#include "panel/VIDescription.h"
#include "panel/VIPrinting.h"
#include "qxrt/Errors.h"
#include "qxrt/Files.h"
#include "qxrt/PanelData.h"
#include "qxrt/Resources.h"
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

namespace {

enum class LogUse {
    kReads,  // also opens files that can't be written
    kChanges,
    kAdds,  // makes the file when it is missing
};

struct PanelLog {
    explicit PanelLog(uint64_t own) : context(own) {}
    const uint64_t context;  // the VI's, with the classes of objects on its panel
    std::mutex mutex;        // guards all members; held while the file is read or written
    PathRef path;
    MagicCookie refnum = 0;  // 0: the file is not open
    bool isReadOnly = false;
    TDImpPtr type;         // the type of its records
    int32_t controls = 0;  // how many controls have been compared with the type

    ~PanelLog() { Close(); }
    void Close() {
        if (refnum) CloseFileRefNum(refnum);
        refnum = 0;
        isReadOnly = false;
    }
    MgErr Open(LogUse use, const TDImpPtr& created);  // created null: makes no file
    // Closes a file that somebody has removed, renamed or replaced meanwhile, since records in it would be lost. A log
    // that is only read stays open as long as its file has a name.
    void CloseIfGone() {
        if (!refnum) return;
        const int fd = FDescriptor(OpenFile(refnum).Get());
        const bool isThere =
            isReadOnly ? FileState::Of(fd).hasName : IsFileCalled(fd, path.ToString(PathRefFormatUnix()));
        if (!isThere) Close();
    }
};

std::mutex gMaking;  // guards the VIs' pointers to their logs, for programs on any thread; locked last

// Closes the log when the last of several runs has ended. Until then runs add to the open file; afterwards other
// processes may write to it, too.
class EndOfRuns final : public INotificationEventHandler {
    void HandleEvent(const NotificationEvent& event) override {
        if (!event.vi || event.vi->GetExecState() > kVIIsIdle) return;
        std::unique_lock making(gMaking);
        const auto log = std::static_pointer_cast<PanelLog>(event.vi->Settings().panelLog);
        making.unlock();
        if (!log) return;
        const std::lock_guard lock(log->mutex);
        log->Close();
    }
};

PanelLog& LogOf(VirtualInstrument& vi) {  // belongs to the VI
    static constexpr NotificationKind kEnds[] = {kVIExecStateSetVIIdle, kVIExecStateClearReserved};
    [[maybe_unused]] static const MagicCookie notifier = CreateNotifier(std::make_shared<EndOfRuns>(), kEnds);
    const std::lock_guard lock(gMaking);
    std::shared_ptr<void>& log = vi.Settings().panelLog;
    if (!log) log = std::make_shared<PanelLog>(ContextOfVI(&vi));
    return *static_cast<PanelLog*>(log.get());
}

// Opens or makes the file. Its records have the type that the file says. Other processes may log and read there, too:
// the data log takes care of that.
MgErr PanelLog::Open(LogUse use, const TDImpPtr& created) {
    const AutoPath where(path);
    if (!FIsAPath(where)) return kErrNotFound;
    File file = nullptr;
    MgErr err = FMOpen(&file, where, kOpenReadOnly, kDenyNeither);
    if (err == kErrNotFound && created) {
        err = CreateFileForRefnum(where, {false, kOpenReadWrite, kDenyNeither}, created, &refnum);
        Close();
        return err && err != kErrDuplicatePath ? err : Open(use, {});
    }
    if (err) return err;
    DatalogType log;
    err = ReadDatalogHeaderAndType(file, context, &log);
    if (err && !FolderLock().Take(path.ToString(PathRefFormatUnix())))  // another program may just have made it
        err = ReadDatalogHeaderAndType(file, context, &log);
    FMClose(file);
    if (err) return kErrNotADatalog;
    type = log.record;
    isReadOnly = use == LogUse::kReads;
    return OpenDatalogWithConversion(where, isReadOnly ? kOpenReadOnly : kOpenReadWrite, kDenyNeither, type, &refnum,
                                     context);
}

// The values to log: those in the buffers of a program that has run, or the panel's own when it has no program.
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
        MgErr err = kErrNone;
        const QXLocalValue value(Type(i), &err);
        if (!err) err = ReadDCOTransferData(m_program, i, value.data, kReadAlways, nullptr, nullptr);
        return err ? err : QXDataPtr(to).CopyFrom(value);
    }

private:
    VirtualInstrument& m_vi;
    DSHeader* m_program;
    int32_t m_count;
};

TDImpPtr RecordTypeOf(const PanelValues& values) {
    const TDImpPtr all = MakeClusterTD();
    for (int32_t i = 0; i < values.Count(); i++)
        if (all.AppendEltTD(values.Type(i))) return {};
    const TDImpPtr time = (MakeClusterTD() << GetUInt32TDR() << GetUInt16TDR()).Canonical();
    return (MakeClusterTD() << time << all.Canonical()).Canonical();
}

// True when a record's type fits the panel: names may differ, kinds of values may not.
bool Fits(const TDImpPtr& record, const PanelValues& values) {
    if (!record.IsCluster() || record.NumElts() != 2) return false;
    const TDImpPtr time = GetEltTDR(record, 0), all = GetEltTDR(record, 1);
    if (!time.IsCluster() || time.NumElts() != 2 || !all.IsCluster() || int32_t(all.NumElts()) != values.Count())
        return false;
    for (int32_t i = 0; i < values.Count(); i++)
        if (GetEltTDR(all, uint32_t(i)).CmpTD(values.Type(i), kCompareStored) & ~(kTDTypedefsDiffer | kTDServes))
            return false;
    return true;
}

// Opens the log if its records fit the panel.
MgErr OpenFor(LogUse use, PanelLog& log, const PanelValues& values) {
    log.CloseIfGone();
    if (log.isReadOnly && use != LogUse::kReads) log.Close();
    const bool isOpen = log.refnum;
    const TDImpPtr created = !isOpen && use == LogUse::kAdds ? RecordTypeOf(values) : TDImpPtr();
    if (const MgErr err = isOpen ? kErrNone : log.Open(use, created)) return err;
    if (isOpen ? log.controls != values.Count() : !Fits(log.type, values)) {
        log.Close();
        return kErrNotADatalog;
    }
    log.controls = values.Count();
    return kErrNone;
}

const BasicObject* ControlOf(const VirtualInstrument& vi, int32_t index) {  // null when the panel has no such control
    const ObjList* const all = ControllersOf(vi.GetFPHeap());
    const BasicObject* const controller = all && index < all->count ? all->At(index) : nullptr;
    return ObjIsKindOf(controller, kFPDCOClass) ? static_cast<const FPDCO*>(controller)->ddo : nullptr;
}

// Fills a record with the present time and values. Passwords are left out, since anyone may read the file.
MgErr FillRecord(const QXDataPtr& record, const PanelValues& values, const VirtualInstrument& vi) {
    double now = 0, seconds = 0;
    GetFloat64Time(&now);
    double milliseconds = std::round(std::modf(now, &seconds) * 1000);
    if (milliseconds >= 1000) {
        seconds++;
        milliseconds -= 1000;
    }
    const QXDataPtr time = record.Element(0), all = record.Element(1);
    time.Element(0).SetInt32(int32_t(uint32_t(int64_t(seconds))));  // the low 32 bits: logs go on after 2040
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
    kHasNoFile = 2,
    kFolderIsMissing = 9,
    kNeverHadOne = 10,
    kAskOtherFile = 11,
};

// Reads a record, and gives its time and values to use. Negative numbers count from the end.
template <class Use>
MgErr ReadRecord(PanelLog& log, const PanelValues& panel, int32_t number, const Use& use) {
    if (const MgErr err = OpenFor(LogUse::kReads, log, panel)) return err;
    int64_t count = 0;
    if (const MgErr err = SeekDatalogRecord(log.refnum, 1, 0, &count)) return err;
    if (number < -count || number >= count) return kErrEOF;
    if (const MgErr err = SeekDatalogRecord(log.refnum, 0, number < 0 ? number + count : number, nullptr)) return err;
    const uint32_t version = OpenFile(log.refnum)->dataVersion;
    MgErr err = kErrNone;
    const QXLocalValue record(log.type, &err);
    if (!err) err = ReadDatalogRecords(log.refnum, log.type, nullptr, record.data, log.type, version);
    return err ? err : use(record.Element(0), record.Element(1));
}

// True when the log's folder exists, so that the file can be made.
bool HasFolder(const PathRef& log) {
    return log.IsAPath() && log.Parent().IsFolder();
}

}  // namespace

// Sets the path of a log as a VI was saved with it. A relative path begins at the VI's folder, or at the folder around
// its archive, since nothing can be logged into that.
void BindToSavedLog(VirtualInstrument& vi, const PathRef& log) {
    if (!log.IsOfRootKind(PathRef::kRelative)) return void(SetLogPath(vi, AutoPath(log)));
    PathRef folder = PathRef(vi.Identity().GetPath()).Parent();
    if (!folder.IsAPath()) return;  // the VI runs on another machine, which also has its log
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
    log.Close();
    log.path = next;
    return kErrNone;
}

// True for a data log, or a file that doesn't exist. With any other file the values of the next run would be lost.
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
    const std::string prompt = FillText(GetAppIndString(kLogTexts, kChooseFile), {NameForUsers(vi)});
    AutoPath bound;
    if (const MgErr err = GetLogPath(vi, bound.Var())) return err;
    const PathRef old(bound);
    const std::string name = old.IsAPath() ? old.ElementName() : NameForUsers(vi) + ".log";
    const PathRef folder = HasFolder(old) ? old.Parent() : PathRef();
    PathRef chosen;
    const AskedVI asked(vi);
    MgErr err = ChooseFileForLog(prompt, name, folder, &chosen);
    while (!err && asked && !MayBecomeLog(chosen)) err = ChooseFileForLog(prompt, name, folder, &chosen);
    if (!asked) return kErrCancelled;
    return err ? err : SetLogPath(vi, AutoPath(chosen));
}

static MgErr AddRecord(PanelLog& log, const PanelValues& values, const VirtualInstrument& vi) {
    MgErr err = OpenFor(LogUse::kAdds, log, values);
    if (err) return err;
    const QXLocalValue record(log.type, &err);
    if (!err) err = FillRecord(record, values, vi);
    return err ? err : WriteDatalogRecords(log.refnum, log.type, record.data, log.type);
}
MgErr LogFrontPanelData(VirtualInstrument& vi, bool keepOpen) {
    if (PanelValues(vi).Count() < 1) return kErrBadArg;
    AutoPath bound;
    if (const MgErr err = GetLogPath(vi, bound.Var())) return err;
    const AskedVI asked(vi);
    if (!HasFolder(PathRef(bound)))
        if (const MgErr err = ChooseLogFile(vi)) return err;
    // The panel is needed to tell passwords from other texts.
    if (!vi.GetFPHeap() && !RecordTypeOf(PanelValues(vi)).IsFixedSize()) LoadPanelHeap(vi);
    const PanelValues values(vi);  // made after the dialog, which may have let the program be unloaded
    PanelLog& log = LogOf(vi);
    const std::lock_guard lock(log.mutex);
    MgErr err = AddRecord(log, values, vi);
    // Who deletes records writes the file anew. A record that waited for that belongs into the new one.
    if (err == kErrNotFound && log.refnum) err = AddRecord(log, values, vi);
    if (err || !keepOpen) log.Close();
    return err;
}

static void TellOfLostRecord(VirtualInstrument& vi, MgErr err) {
    constexpr int32_t kRetrievalTexts = 700, kIsOtherFile = 7;
    const std::string text = err == kErrNotADatalog ? GetAppIndString(kRetrievalTexts, kIsOtherFile)
                                                    : GetAppIndString(kLogTexts, kCannotLog);
    const AskedVI asked(vi);
    ErrDialogStd(err, FillText(text, {NameForUsers(vi)}));
    // It may be the log of the panel's former version, which had other controls.
    if (err == kErrNotADatalog && asked && !ChooseLogFile(vi)) LogForUser(vi);
}
void LogForUser(VirtualInstrument& vi) {
    if (PanelValues(vi).Count() < 1) return OneButtonAlertStd(GetAppIndString(kLogTexts, kHasNoValues), {}, {});
    const AskedVI asked(vi);
    const MgErr err = LogFrontPanelData(vi, false);
    if (err && err != kErrCancelled && asked) TellOfLostRecord(vi, err);
}
void LogAtCompletion(VirtualInstrument& vi) {
    if (PanelValues(vi).Count() < 1) return;
    const AskedVI asked(vi);
    const MgErr err = LogFrontPanelData(vi, true);
    if (err && asked) TellOfLostRecord(vi, err);
}

static bool LogsAtCompletion(const VirtualInstrument& vi) {
    const bool runsElsewhere = bool(vi.flags7 & vi7ShowsRemoteVI);  // and is logged there
    return IsStandardLikeVI(vi.GetKind()) && vi.GetInstrState() & viLogsAtCompletion && !runsElsewhere;
}
static MgErr CheckLogPath(VirtualInstrument& vi, bool mayAsk) {
    AutoPath bound;
    if (const MgErr err = GetLogPath(vi, bound.Var())) return err;
    const PathRef file(bound);
    if (HasFolder(file)) return kErrNone;
    if (mayAsk && !ChooseLogFile(vi)) return kErrNone;
    if (mayAsk) {
        std::string text = FillText(GetAppIndString(kLogTexts, kHasNoFile), {NameForUsers(vi)});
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
        if (!IsValidVI(all[i]) || all[i]->Execution().IsRunning()) continue;  // a dialog may have let the VI be closed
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
        if (const MgErr err = TryMgErr([&] { return ReadRecord(log, values, number, take); })) return err;
    }
    // The program gets the record's values, too, since the next run begins with what the panel shows. A program that
    // runs meanwhile, for other callers, keeps its own.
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
    const std::lock_guard lock(log.mutex);
    const PanelValues panel(*vi);
    const auto give = [&](const QXDataPtr& first, const QXDataPtr& second) {
        const MgErr failed = time ? first.type.CopyData(first.data, time) : MgErr{kErrNone};
        return values && !failed ? second.type.CopyData(second.data, values) : failed;
    };
    const MgErr err = TryMgErr([&] { return ReadRecord(log, panel, number ? *number : 0, give); });
    if (!err) return;
    DbgMsg(kDPrintf) << "ProgRetrieveRun failed w/ error " << err << ".";
    if (invalid) *invalid = 1;
    const TDImpPtr type = RecordTypeOf(panel);  // the type of the panel: that of the file may differ
    if (type && time) GetEltTDR(type, 0).ResetToDefaultData(time);
    if (type && values) GetEltTDR(type, 1).ResetToDefaultData(values);
}
