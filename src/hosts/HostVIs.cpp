#include "hosts/HostVIs.h"

#include <unistd.h>

#include <algorithm>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <utility>
#include <vector>

#include "execsys/CleanupProcs.h"
#include "execsys/DataSpace.h"
#include "execsys/EContext.h"
#include "execsys/Parameters.h"
#include "execsys/ProxyCaller.h"
#include "hosts/HostBridge.h"
#include "hosts/HostRequests.h"
#include "linker/ExplainVI.h"
#include "mgcore/DebugStream.h"
#include "mgcore/PathRef.h"
#include "mgcore/Settings.h"
#include "mgcore/ThThread.h"
#include "mgcore/Time.h"
#include "panel/AbortButton.h"
#include "panel/Above.h"
#include "protocols/ProxyApp.h"
#include "qxrt/References.h"
#include "server/CallVI.h"
#include "tdcore/QualifiedName.h"
#include "tdcore/TDFunction.h"
#include "typedesc/OldTD.h"
#include "vi/VI.h"
#include "vi/VISettings.h"
#include "windows/MainLoop.h"

namespace {

using Parameters = std::vector<QXHostParameter>;
struct HostVIs {
    std::mutex mutex;                                      // guards the following members
    std::map<uint32_t, std::shared_ptr<Parameters>> open;  // the open references; null: not reserved for calls
    std::map<uint32_t, ProxyCaller*> called;               // the callers of references; null: not called yet
};
HostVIs& TheVIs() {
    static HostVIs& vis = *new HostVIs;  // never destroyed, since threads of a host may run while the process ends
    return vis;
}

std::shared_ptr<Parameters> ParametersOf(uint32_t vi) {
    const std::lock_guard lock(TheVIs().mutex);
    const auto found = TheVIs().open.find(vi);
    return found == TheVIs().open.end() ? nullptr : found->second;
}

void Remember(uint32_t vi) {
    const std::lock_guard lock(TheVIs().mutex);
    TheVIs().open[vi];
}

// The kind of a terminal in the table for hosts. The low bits are its size.
enum ParameterKind : uint32_t {
    kIsOutput = 0x20000000,
    kIsInput = 0x40000000,
    kIsInPlace = 0x80000000,  // alone: the VI overwrites the value; with the size: an output shares its memory
};
uint32_t KindOf(const TDImpPtr& pane, uint32_t terminal) {
    if (FunctionEltHas(pane, terminal, kPtabOutput)) return kIsOutput;
    if (FunctionEltHas(pane, terminal, kPtabOverwritten)) return kIsInPlace;
    const uint32_t size = pane.GetEltTDW(terminal).DataSize();
    for (uint32_t i = 0; i < pane.NumElts(); i++)
        if (FunctionEltHas(pane, i, kPtabInPlace) && FunctionEltInPlaceIndex(pane, i) == terminal)
            return kIsInPlace + size;
    return kIsInput + size;
}
TDImpPtr PaneOf(const VIRef& ref) {
    const VirtualInstrument* const vi = ref.VI();
    return vi ? vi->Settings().conPaneType : TDImpPtr();
}

// Fails for a VI that only other VIs of its library may call.
MgErr CheckAccess(const VIRef& ref) {
    if (ref.GetFlags() & VIRef::kIsRefused) return kErrNoAccess;
    return ref.GetFlags() & VIRef::kIsRestricted ? kErrRestricted : MgErr{kErrNone};
}

// Gives the host the parameters of a reference that is reserved for calls. On the UI thread.
MgErr GiveParameters(const VIRef& ref, const HostVIRequest& outputs) {
    const ProxyCaller* const caller = ref.Caller();
    if (!caller) return kErrReservation;
    const TDImpPtr pane = PaneOf(ref);
    auto its = std::make_shared<Parameters>();
    for (int32_t i = 0; i < caller->Terminals(); i++) its->push_back({caller->Value(i), KindOf(pane, uint32_t(i)), 0});
    {  // When a host reserves the reference again, it gets the same table as before.
        const std::lock_guard lock(TheVIs().mutex);
        std::shared_ptr<Parameters>& known = TheVIs().open[ref.refnum];
        const auto value = &QXHostParameter::value;
        if (known && std::ranges::equal(*known, *its, {}, value, value))
            its = known;
        else
            known = its;
    }
    if (outputs.values) *outputs.values = its->data();
    if (outputs.pane) *outputs.pane = TypeForHost(outputs.form, pane);
    return kErrNone;
}

MgErr Open(const HostVIRequest& request, AppRefCore& application, uint32_t options, OpenRequest* open) {
    constexpr uint32_t kOfHosts = 0x801FF;
    open->open = (options & kOfHosts) | kOpenTrusted;
    open->application = request.application;
    if (request.isName) {
        QualifiedName name;
        const MgErr err = name.SetFromString(request.text);
        return err ? err : application.OpenVIRefByName(name, *open);
    }
    AutoPath path;
    if (const MgErr err = FFileSystemCStrToPath(request.text, path.Var())) return err;
    const AutoPath full(application.IsLocal() ? FullPathFor(path, nullptr) : PathRef(path.Get()));
    return application.OpenVIRefByPath(full, *open);
}

// What a host needs to call a VI on another machine: the VI is reserved there, and its terminals are known here.
constexpr uint32_t kReservation = 504, kPaneRecord = 569;
MgErr SetReservationThere(uint32_t vi, uint32_t reservation, char* errorText) {
    return AccessHostProperty(kHostVI, vi, kReservation, &reservation, false, errorText);
}
MgErr AskForPane(uint32_t vi, TDImpPtr* pane, char* errorText) {
    AutoDSHandle<> record;
    if (const MgErr err = AccessHostProperty(kHostVI, vi, kPaneRecord, record.Var(), true, errorText)) return err;
    const MgErr err = OldTDHandleToTDR(record.Get(), pane, 0);
    return AnswerHost(err || pane->IsFunction() ? err : MgErr{kErrNotExecutable}, {}, errorText);
}
bool IsElsewhere(uint32_t vi) {
    const Held<VIRef> ref = ResolveVIRef(vi);
    return ref && ref->owner && !ref->owner->IsLocal();
}

}  // namespace

MgErr OpenHostVI(const HostVIRequest& request, uint32_t* vi, char* errorText) {
    constexpr uint32_t kRunsInOtherLoops = 0x10000, kReservesLater = 0x40000;
    if (vi) *vi = 0;
    if (!vi || !request.text) return AnswerHost(kErrBadArg, {}, errorText);
    uint32_t options = request.options;
    if (options & kOpenRunsInBackground) {
        DbgMsg(kDPrintf) << "OpenVIRefCommon : ACBR is not available in C Interface";
        options &= ~uint32_t{kOpenRunsInBackground};
    }
    const Held<AppRefCore> application = ApplicationForHost(request.application ? request.application : UINT32_MAX);
    if (!application) return AnswerHost(kErrNoAppRef, {}, errorText);
    std::string text;
    const bool isHere = application->IsLocal();
    const bool needsRootLoop = isHere && !request.isName && !(options & kRunsInOtherLoops);
    OpenRequest open;
    const MgErr failed = CallServer(needsRootLoop, &text, [&](HostAnswer& answer) {
        if (!isHere) open.pending = &answer.pending;
        const MgErr its = Open(request, *application, options, &open);
        answer.errorText = open.errorText;
        if (!its) Remember(open.ref->refnum);  // done here, since the engine may end afterwards
        return its;
    });
    if (failed) return AnswerHost(failed, text, errorText);
    *vi = open.ref->refnum;
    if (!isHere) Remember(*vi);
    if (!request.values || !request.pane || options & kReservesLater) return kErrNone;
    const MgErr err = ReserveHostVI(*vi, request, errorText);
    if (err) CloseHostVI(vi);
    return err;
}

MgErr ReserveHostVI(uint32_t vi, const HostVIRequest& outputs, char* errorText) {
    if (!outputs.values || !outputs.pane) return AnswerHost(kErrBadArg, {}, errorText);
    const bool isElsewhere = IsElsewhere(vi);
    TDImpPtr paneThere;
    if (isElsewhere) {
        if (const MgErr err = SetReservationThere(vi, VIRef::kForCalls, errorText)) return err;
        if (const MgErr err = AskForPane(vi, &paneThere, errorText)) {
            SetReservationThere(vi, VIRef::kNotReserved, nullptr);
            return err;
        }
    }
    std::string text;
    const MgErr err = CallServer(false, &text, [&](HostAnswer& answer) -> MgErr {
        const Held<VIRef> ref = ResolveVIRef(vi);
        if (!ref || !ref->IsOpen()) return kErrNoVIRef;
        if (const MgErr refused = CheckAccess(*ref)) return refused;
        const MgErr failed = isElsewhere ? ReserveRemoteVI(*ref, paneThere) : ref->SetReservation(VIRef::kForCalls);
        if (failed == kErrNotExecutable && ref->VI()) answer.errorText = ExplainWhyVINotRunnable(*ref->VI());
        return failed ? failed : GiveParameters(*ref, outputs);
    });
    if (err && isElsewhere) SetReservationThere(vi, VIRef::kNotReserved, nullptr);
    return AnswerHost(err, text, errorText);
}
MgErr UnreserveHostVI(uint32_t vi, char* errorText) {
    if (IsElsewhere(vi))
        if (const MgErr err = SetReservationThere(vi, VIRef::kNotReserved, errorText)) return err;
    const MgErr err = CallServer(false, nullptr, [&](HostAnswer&) -> MgErr {
        const Held<VIRef> ref = ResolveVIRef(vi);
        if (!ref || !ref->IsOpen()) return kErrNoVIRef;
        if (const MgErr failed = ref->SetReservation(VIRef::kNotReserved)) return failed;
        const std::lock_guard lock(TheVIs().mutex);
        if (const auto found = TheVIs().open.find(vi); found != TheVIs().open.end()) found->second = nullptr;
        return kErrNone;
    });
    return AnswerHost(err, {}, errorText);
}

MgErr PrepareHostParameters(uint32_t vi) {
    const Held<VIRef> ref = ResolveVIRef(vi);
    if (!ref || !ref->IsOpen()) return kErrNoVIRef;
    const std::shared_ptr<Parameters> values = ParametersOf(vi);
    const TDImpPtr pane = PaneOf(*ref);
    if (!values || !pane.IsFunction()) return kErrBadArg;
    for (uint32_t i = 0; i < values->size(); i++)
        if (uint32_t& kind = (*values)[i].kind) kind = KindOf(pane, i);
    return kErrNone;
}

// Converts the options for the panel during a call into the flags that a calling node would have.
static uint32_t SiteFlagsOf(uint32_t options, const VirtualInstrument& vi) {
    constexpr uint32_t kIsOpenedWith = 1 << 19, kCloses = 1 << 22, kClosesIfClosed = 1 << 23, kIsModal = 1 << 24,
                       kSuspends = 1 << 28, kKeepsFocus = 1 << 29, kShowsPanel = 1u << 31;
    static const uint32_t simulated = [] {
        const int32_t flags = GetSetting("CIntSimulatedFlags");
        if (flags) DbgMsg(kDPrintf) << "gSimulatedCIntFlags: " << DbgFmtHex("0x%08x", uint32_t(flags) & 0xFFF);
        return uint32_t(flags) & 0xFFF;
    }();
    options |= simulated;
    if (options & kQXCallSuspendsOrShows) {
        options &= ~uint32_t{kQXCallSuspendsOrShows | kQXCallShowsClosedPanel | kQXCallSuspends};
        options |= vi.Settings().execSystem ? uint32_t{kQXCallSuspends} : uint32_t{kQXCallShowsClosedPanel};
    }
    const auto bit = [options](uint32_t option, uint32_t flag) { return options & option ? flag : 0; };
    uint32_t flags = bit(kQXCallKeepsFocus, kKeepsFocus) | bit(kQXCallShowsPanel, kShowsPanel);
    if (options & kQXCallShowsPanel) flags |= bit(kQXCallClosesPanel, kCloses);
    flags |= bit(kQXCallSuspends, kSuspends);
    if (options & kQXCallShowsClosedPanel)
        flags |= kClosesIfClosed | bit(kQXCallIsOpenedWith, kIsOpenedWith) | bit(kQXCallIsModal, kIsModal);
    return flags | bit(kQXCallSuspends | kQXCallShowsClosedPanel, kShowsPanel | kKeepsFocus | kCloses);
}

namespace {

// Registers a call while it runs. When the engine ends, it aborts the call and waits for its end.
class CallScope {
public:
    explicit CallScope(uint32_t vi) : m_vi(vi) {
        HostVIs& vis = TheVIs();
        const std::lock_guard lock(vis.mutex);
        const auto found = vis.open.find(vi);
        if (found == vis.open.end() || !found->second) return;
        if (vis.called.emplace(vi, nullptr).second) m_values = found->second;
        m_err = m_values ? kErrNone : MgErr{kErrNotInThisState};
    }
    ~CallScope() {
        if (!m_values) return;
        const std::lock_guard lock(TheVIs().mutex);
        TheVIs().called.erase(m_vi);
    }
    CallScope(const CallScope&) = delete;
    CallScope& operator=(const CallScope&) = delete;
    void SetCaller(ProxyCaller* caller) {
        const std::lock_guard lock(TheVIs().mutex);
        TheVIs().called[m_vi] = caller;
    }
    MgErr Error() const { return m_err; }
    const Parameters& Values() const { return *m_values; }

private:
    const uint32_t m_vi;
    MgErr m_err = kErrReservation;
    std::shared_ptr<Parameters> m_values;
};

}  // namespace

static MgErr CallReserved(VIRef& ref, uint32_t options, const QXHostContext* thread) {
    CallScope scope(ref.refnum);
    if (scope.Error()) return scope.Error();
    const VirtualInstrument* const vi = ref.VI();
    if (ref.GetReservation() != VIRef::kForCalls || !vi) return kErrReservation;
    const VIRefCall call(ref);
    ProxyCaller* const caller = call.Caller();
    if (!caller) return kErrNotInThisState;
    scope.SetCaller(caller);

    const TDImpPtr pane = PaneOf(ref);
    const Parameters& values = scope.Values();
    for (int32_t i = 0; i < caller->Terminals() && size_t(i) < values.size(); i++)
        caller->SetGiven(i, !values[size_t(i)].kind || FunctionEltHas(pane, uint32_t(i), kPtabOutput));
    DSHeader* const proxy = caller->Space()->Header();
    proxy->paramTable->site.flags = SiteFlagsOf(options, *vi);
    const HostStep step(options & kQXCallIsStep ? proxy : nullptr);
    const uint8_t priority = proxy->priority;
    if (thread && thread->priority >= 0) proxy->priority = proxy->basePriority = uint8_t(thread->priority);
    MgErr err = caller->Call();
    if (!err) err = ref.TakeCallError();
    proxy->paramTable->site.flags = 0;
    proxy->priority = proxy->basePriority = priority;
    if (options & kQXCallReportsLeaks)
        CallServer(false, nullptr, [&](HostAnswer&) {
            CallCleanupProcs(caller->Space());
            return kErrNone;
        });
    return err;
}

MgErr CallHostVI(uint32_t vi, uint32_t options, const QXHostContext* thread, char* errorText) {
    const Held<VIRef> ref = ResolveVIRef(vi);
    if (!ref || !ref->IsOpen()) return AnswerHost(kErrNoVIRef, {}, errorText);
    EContext* const context = IsUIThreadContext() ? GetCurrentEContext() : nullptr;
    std::optional<NestedRootLoop> root;
    if (context && options & kQXCallIsRoot) root.emplace();
    const uint32_t served = context ? context->handlesOS : 0;
    if (context && options & kQXCallLeavesUIAlone) context->handlesOS = 0;
    const MgErr err = CallReserved(*ref, options, thread);
    if (context) context->handlesOS = served;
    return AnswerHost(err, {}, errorText);
}

MgErr CloseHostVI(uint32_t* vi) {
    if (!vi || !*vi) return kErrBadArg;
    const uint32_t refnum = std::exchange(*vi, 0u);
    bool isReleased = false;
    const MgErr err = CallServer(false, nullptr, [&](HostAnswer&) {
        isReleased = true;
        return VIRefRelease(refnum);
    });
    const std::lock_guard lock(TheVIs().mutex);
    if (isReleased) TheVIs().open.erase(refnum);  // otherwise it is released when the engine ends
    return err;
}

void CloseHostVIs() {
    constexpr int64_t kLongestMs = 10000;
    HostVIs& vis = TheVIs();
    std::map<uint32_t, std::shared_ptr<Parameters>> left;
    {  // from now on no call can begin
        const std::lock_guard lock(vis.mutex);
        left.swap(vis.open);
    }
    const auto abortAll = [&] {
        const std::lock_guard lock(vis.mutex);
        for (const auto& one : vis.called)
            if (one.second) one.second->Abort();
        return !vis.called.empty();
    };
    for (const int64_t start = MonotonicMs(); abortAll() && MonotonicMs() - start < kLongestMs; ThSleep(1))
        WMainLoop(0, 0);  // calls may run on this thread
    for (const auto& one : left) VIRefRelease(one.first);
}

static bool IsCallOf(const VirtualInstrument& vi, const ProxyCaller* caller) {
    return caller && caller->Callee()->vi == &vi;
}
bool IsCalledByHost(const VirtualInstrument& vi) {
    const std::lock_guard lock(TheVIs().mutex);
    return std::ranges::any_of(TheVIs().called, [&vi](const auto& one) { return IsCallOf(vi, one.second); });
}
void EndCallOfHost(const VirtualInstrument& vi) {
    const std::lock_guard lock(TheVIs().mutex);
    for (const auto& [refnum, caller] : TheVIs().called)
        if (IsCallOf(vi, caller)) caller->Abort();
}

// Threads need no preparation for calling programs: the context only identifies the thread.
QXHostContext* HostContextOfThread() {
    static thread_local QXHostContext context = {-1, 0, 0};
    if (!context.thread) context.thread = pthread_self(), context.id = static_cast<uint64_t>(gettid());
    return &context;
}
