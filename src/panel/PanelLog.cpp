#include "panel/PanelLog.h"

#include <cmath>
#include <memory>
#include <mutex>

#include "QXManager/Alerts.h"
#include "dialogs/FileDialog.h"
#include "execsupp/Datalog.h"
#include "execsys/DataSpace.h"
#include "execsys/PanelTransfer.h"
#include "mgcore/DebugStream.h"
#include "mgcore/QXExcept.h"
#include "mgcore/ResourceManager.h"
#include "qxrt/Files.h"
#include "qxrt/Resources.h"
#include "qxrt/Time.h"
#include "tdcore/QXDataPtr.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDContainer.h"
#include "vi/FPDCODataInterface.h"
#include "vi/VI.h"
#include "vi/VISettings.h"
#include "windows/Windows.h"

namespace {

constexpr MgErr kErrCancelled = 43;
constexpr uint32_t kDataVersion = 0x22308000;

struct PanelLog {
    std::mutex mutex;  // guards all of it; held while the file is read or written
    PathRef path;
    MagicCookie refnum = 0;  // 0: the file is not open
    TDImpPtr type;           // of its records
    int32_t controls = 0;    // whose types have been compared with that
    bool isLoaded = false;   // the path, from the VI's file

    ~PanelLog() { Close(); }
    void Close() {
        if (refnum) CloseFileRefNum(refnum);
        refnum = 0;
    }
    MgErr Open(const TDImpPtr& created);
};

PanelLog& LogOf(VirtualInstrument& vi) {
    std::shared_ptr<void>& log = vi.Settings().panelLog;
    if (!log) log = std::make_shared<PanelLog>();
    return *static_cast<PanelLog*>(log.get());
}

// With the type that its records have. A missing file is made for those of the given type; null: 7.
MgErr PanelLog::Open(const TDImpPtr& created) {
    if (refnum) return kErrNone;
    const AutoPath where(path);
    if (!FIsAPath(where)) return kErrNotFound;
    File file = nullptr;
    MgErr err = FMOpen(&file, where, kOpenReadOnly, kDenyNeither);
    if (err == kErrNotFound && created) {
        type = created;
        return CreateFileForRefnum(where, {false, kOpenReadWrite, kDenyWriteOnly}, type, &refnum);
    }
    if (err) return err;
    DatalogType log;
    err = ReadDatalogHeaderAndType(file, 0, &log);
    FMClose(file);
    if (err) return kErrNotADatalog;
    type = log.record;
    return OpenDatalogWithConversion(where, kOpenReadWrite, kDenyWriteOnly, type, &refnum, nullptr);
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

TDImpPtr RecordTypeOf(const PanelValues& values) {
    const TDImpPtr all = MakeClusterTD();
    for (int32_t i = 0; i < values.Count(); i++)
        if (all.AppendEltTD(values.Type(i))) return {};
    const TDImpPtr time = (MakeClusterTD() << GetUInt32TDR() << GetUInt16TDR()).Canonical();
    return (MakeClusterTD() << time << all.Canonical()).Canonical();
}

// Names may differ; kinds of values may not.
bool Fits(const TDImpPtr& record, const PanelValues& values) {
    if (!record.IsCluster() || record.NumElts() != 2) return false;
    const TDImpPtr time = GetEltTDR(record, 0), all = GetEltTDR(record, 1);
    if (!time.IsCluster() || time.NumElts() != 2 || !all.IsCluster() || int32_t(all.NumElts()) != values.Count())
        return false;
    for (int32_t i = 0; i < values.Count(); i++)
        if (GetEltTDR(all, uint32_t(i)).CmpTD(values.Type(i)) & ~(kTDTypedefsDiffer | kTDServes)) return false;
    return true;
}

MgErr FillRecord(const QXDataPtr& record, const PanelValues& values) {
    double now = 0, seconds = 0;
    GetFloat64Time(&now);
    double milliseconds = std::round(std::modf(now, &seconds) * 1000);
    if (milliseconds >= 1000) {
        seconds++;
        milliseconds -= 1000;
    }
    const QXDataPtr time = record.Element(0), all = record.Element(1);
    time.Element(0).SetInt32(int32_t(uint32_t(seconds)));
    time.Element(1).SetInt32(int32_t(milliseconds));
    for (int32_t i = 0; i < values.Count(); i++)
        if (const MgErr err = values.Get(i, all.Element(i))) return err;
    return kErrNone;
}

constexpr int32_t kLogTexts = 701;
enum LogText : int32_t { kCannotLog = 5, kChooseFile = 6, kIsOtherFile = 7 };

}  // namespace

void LoadLogPath(VirtualInstrument& vi, RFReader& file) {
    PanelLog& log = LogOf(vi);
    if (log.isLoaded) return;
    log.isLoaded = true;
    AutoPath path;
    if (RGetPathResource(file.GetRefNum(), FourCC("DLLP"), 0, path.Var()) || !FIsAPath(path)) return;
    const std::lock_guard lock(log.mutex);
    log.path = FIsAbsPath(path) ? PathRef(path) : PathRef(vi.Identity().GetPath()).Parent().Append(PathRef(path));
}
MgErr GetLogPath(VirtualInstrument& vi, Path* path) {
    PanelLog& log = LogOf(vi);
    const std::lock_guard lock(log.mutex);
    return log.path.CopyToPath(path);
}
MgErr SetLogPath(VirtualInstrument& vi, Path path) {
    PanelLog& log = LogOf(vi);
    const std::lock_guard lock(log.mutex);
    log.Close();
    log.path = PathRef(path);
    log.isLoaded = true;
    return kErrNone;
}

MgErr ChooseLogFile(VirtualInstrument& vi) {
    if (!WStartUserInterface()) return kErrNotFound;
    FileDialogRequest request;
    request.options = kChoosesFiles | kChangesFolder | kChoosesOne;
    request.prompt = GetAppIndString(kLogTexts, kChooseFile);
    request.name = GetVIDisplayName(&vi) + ".log";
    PathRef chosen;
    const MgErr err = FileDialogSinglePath(request, &chosen);
    return err ? err : SetLogPath(vi, AutoPath(chosen));
}

MgErr LogFrontPanelData(VirtualInstrument& vi, bool keepOpen) {
    const PanelValues values(vi);
    if (values.Count() < 1) return kErrBadArg;
    AutoPath bound;
    if (const MgErr err = GetLogPath(vi, bound.Var())) return err;
    if (!FIsAPath(bound))
        if (const MgErr err = ChooseLogFile(vi)) return err;
    PanelLog& log = LogOf(vi);
    const std::lock_guard lock(log.mutex);
    const bool isOpen = log.refnum;
    MgErr err = isOpen ? kErrNone : log.Open(RecordTypeOf(values));
    if (!err && (isOpen ? log.controls != values.Count() : !Fits(log.type, values))) err = kErrGeneric;
    log.controls = values.Count();
    if (!err) {
        const QXLocalValue record(log.type, &err);
        if (!err) err = FillRecord(record, values);
        if (!err) err = WriteDatalogRecords(log.refnum, log.type, record.data, log.type);
    }
    if (err || !keepOpen) log.Close();
    return err;
}

void LogAtCompletion(VirtualInstrument& vi) {
    const MgErr err = LogFrontPanelData(vi, true);
    if (!err) return;
    SetLogPath(vi, nullptr);
    if (err == kErrCancelled) return;
    ErrDialogStd(err, GetAppIndString(kLogTexts, err == kErrNotADatalog ? kIsOtherFile : kCannotLog));
}

// --- For programs

static MgErr ReadRecord(PanelLog& log, int32_t number, void* time, void* values) {
    if (const MgErr err = log.Open({})) return err;
    int64_t count = 0;
    if (const MgErr err = SeekDatalogRecord(log.refnum, 1, 0, &count)) return err;
    if (number < -count || number >= count) return kErrEOF;
    if (const MgErr err = SeekDatalogRecord(log.refnum, 0, number < 0 ? number + count : number, nullptr)) return err;
    MgErr err = kErrNone;
    const QXLocalValue record(log.type, &err);
    if (!err) err = ReadDatalogRecords(log.refnum, log.type, nullptr, record.data, log.type, kDataVersion, nullptr);
    if (err) return err;
    const QXDataPtr first = record.Element(0), second = record.Element(1);
    if (time) err = first.type.CopyData(first.data, time);
    if (values && !err) err = second.type.CopyData(second.data, values);
    return err;
}

void ProgRetrieveRun(VirtualInstrument* vi, void* time, const int32_t* number, void* values, uint8_t* invalid) {
    if (invalid) *invalid = 0;
    PanelLog& log = LogOf(*vi);
    const std::lock_guard lock(log.mutex);
    const MgErr err = TryMgErr([&] { return ReadRecord(log, number ? *number : 0, time, values); });
    if (!err) return;
    DbgMsg(kDPrintf) << "ProgRetrieveRun failed w/ error " << err << ".";
    if (invalid) *invalid = 1;
    if (log.type && time) GetEltTDR(log.type, 0).ResetToDefaultData(time);
    if (log.type && values) GetEltTDR(log.type, 1).ResetToDefaultData(values);
}
