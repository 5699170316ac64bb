/*
 * Passes callbacks from execution to the profiler, the trace tool and the desktop trace, and
 * decides which of these listeners are active. Both clients share one registration with the
 * dispatcher, made for the first and removed with the last. Bits in each execution context select
 * the profiler and the trace for most callbacks. Changes of the traced contexts or of the tool go
 * through UpdateListeners under gMutex, which attaches the observer, enables the envoy's desktop
 * tracer, or both. While the envoy writes the desktop trace, the observer writes no records, so
 * that none appears twice.
 */
#include "tracing/TraceObserver.h"

#include <mutex>

#include "mgcore/DebugStream.h"
#include "mgcore/Settings.h"
#include "tracing/DesktopTracer.h"
#include "tracing/TraceTool.h"
#include "tracing/TracingEnvoy.h"
#include "tracing/VIProfiler.h"

// Indexed by Client, so the order must be that of the enumeration.
static constexpr const char* kNames[] = {"Profiler", "Tracer"};

// The object is never deleted, so callbacks during the end of the process still find it.
TraceObserver& TraceObserver::Instance() {
    static auto& observer = *new TraceObserver;
    return observer;
}

MgErr TraceObserver::Attach(Client client) {
    const char* const name = kNames[client];
    if (m_isAttached[client]) {
        DbgMsg(kDPrintf) << "TraceObserver::AttachThingToExec: Attaching " << name << " while already attached ";
        return kErrNone;
    }
    MgErr err = kErrNone;
    // With two clients numbered 0 and 1, !client is the other one. Attachments aren't counted:
    // after two calls for the same client, one Detach is enough.
    if (m_isAttached[!client]) {
        DbgMsg(kDPrintf) << "TraceObserver::AttachThingToExec: Attaching " << name << " while other is attached";
    } else {
        err = ExecObserverDispatcher::Instance().AddObserver(this);
        DbgMsg(kDPrintf) << "TraceObserver::AttachThingToExec: Attaching first observer (" << name
                         << ") to exec. err = " << err;
    }
    // The flag stays false if the dispatcher refused, so a later Attach tries again.
    m_isAttached[client] = !err;
    return err;
}

MgErr TraceObserver::Detach(Client client) {
    const char* const name = kNames[client];
    // The exchange lets only one of two simultaneous calls for a client go on to the removal.
    if (!m_isAttached[client].exchange(false)) {
        DbgMsg(kDPrintf) << "TraceObserver::DetachThingFromExec: Detaching " << name << "while already detached";
        return kErrBadArg;
    }
    if (m_isAttached[!client]) {
        DbgMsg(kDPrintf) << "TraceObserver::DetachThingFromExec: Detaching " << name << " while other is attached";
        return kErrNone;
    }
    const MgErr err = ExecObserverDispatcher::Instance().RemoveObserver(this);
    DbgMsg(kDPrintf) << "TraceObserver::DetachThingFromExec: Detaching last observer (" << name
                     << ") from exec. err = " << err;
    return err;
}

static bool IsTraced(const EContext* context) {
    return context && context->observed & kObservedForTrace;
}
// The trace tool is served whenever IsTraced holds; records also need the envoy not to be writing
// them.
static bool IsRecorded(const EContext* context) {
    return IsTraced(context) && !EnvoyWritesDesktopTrace();
}

static bool IsProfiled(const EContext* context) {
    return context && context->observed & kObservedForProfile;
}

// Refreshes the context's bits, which the callbacks test instead of the global state. The profile
// bit is set anew each time, the trace bit only for kSyncronizeAll.
void TraceObserver::SyncronizeState(SyncronizeExtent extent, EContext* context) {
    const uint32_t profile = IsProfilerOn() ? uint32_t{kObservedForProfile} : 0;
    context->observed = (context->observed & ~uint32_t{kObservedForProfile}) | profile;
    if (extent != kSyncronizeAll) return;
    context->observed =
        (context->observed & ~uint32_t{kObservedForTrace}) | (gVITracingEnabled ? uint32_t{kObservedForTrace} : 0);
}
void TraceObserver::OnQueueElementStart(EContext* context, QE* element) {
    if (IsProfiled(context)) ProfileStart(element);
    if (IsTraced(context)) TraceToolClumpStart(element);
}
void TraceObserver::OnQueueElementStop(EContext* context, QE* element) {
    // The profiler has no stop call here; it gets a start without an element.
    if (IsProfiled(context)) ProfileStart(nullptr);
    if (IsTraced(context)) TraceToolClumpStop(element);
}
void TraceObserver::OnVIRunBegin(QE* element, DSHeader* program) {
    if (IsRecorded(element->context)) KWT::Trace_DSEvent(program, KWT::kVIRunBegin, 0);
}
void TraceObserver::OnVIRunEnd(QE* element, DSHeader* program) {
    if (IsRecorded(element->context)) KWT::Trace_DSEvent(program, KWT::kVIRunEnd, 0);
}
static void RecordCall(QE* callee, uint32_t node) {
    // The chain must be assigned first, since the record takes its number from the callee's
    // program.
    KWT::AssignCallChainID(callee->owner);
    KWT::Trace_QEEvent(callee, KWT::kSubVICall, node);
}
void TraceObserver::OnSubVICall(EContext* context, QE* caller, QE* callee, uint32_t node) {
    if (IsProfiled(context)) ProfileVICall(callee->owner);
    if (IsTraced(context)) TraceToolClumpStop(caller);
    if (IsRecorded(context)) RecordCall(callee, node);
}
void TraceObserver::OnVIExit(EContext* context, DSHeader* callee, uint32_t node) {
    if (IsProfiled(context)) ProfileVIExit(callee, node);
    if (IsRecorded(context)) KWT::Trace_DSEvent(callee, KWT::kVIExit, node);
}
void TraceObserver::OnSubVIReturn(EContext* context, QE* callee, uint32_t node, QE* starts) {
    if (IsRecorded(context)) RecordCall(callee, node);
    // starts may be null. The profiler is told so, while the tool gets no call.
    if (IsProfiled(context)) ProfileStart(starts);
    if (starts && IsTraced(context)) TraceToolClumpStart(starts);
}
// Programs that are loaded while their context is traced also get into the legend.
void TraceObserver::OnDataSpaceInit(DSHeader* program) {
    InitAllocProfStats(program);
    if (!EnvoyWritesDesktopTrace()) KWT::AddDSToLegend(program);
    AddTracedSpace(program);
}
void TraceObserver::OnDataSpaceDispose(DSHeader* program) {
    RemoveTracedSpace(program);
}
// Needs no test of a context here, because Trace_ErrorIO looks up the program's context and asks
// whether it wants the record.
void TraceObserver::OnErrorIO(uint32_t kind, DSHeader* program, const ErrorCluster* error, uint32_t node) {
    if (!EnvoyWritesDesktopTrace()) KWT::Trace_ErrorIO(kind, program, error, node);
}

// Decides which observers and tracers are enabled.

static std::mutex gMutex;  // guards gContexts, and the decisions
static uint32_t gContexts;
static std::atomic<bool> gByEnvoy{true};  // decided when the first context is traced
static std::atomic<bool> gToolIsOn{false};

bool EnvoyWritesDesktopTrace() {
    return gByEnvoy.load(std::memory_order_relaxed);
}
bool IsTraceToolOn() {
    return gToolIsOn.load(std::memory_order_relaxed);
}

// The caller must hold gMutex. The setting is read only while nothing is traced, so the writer of
// the desktop trace can't change in the middle of a trace.
static void UpdateListeners() {
    if (!gVITracingEnabled) gByEnvoy = GetSetting("UseQXTracingEnvoyToGenerateKWOTEvent") != 0;
    // Counts the traced contexts plus one for the tool: two contexts and the tool make 3. Only the
    // difference goes to gTraceListeners, which leaves the shares of others alone; from 3 to 2 it
    // is -1 modulo 2^32.
    const uint32_t wanted = gContexts + gToolIsOn, before = gVITracingEnabled.exchange(wanted);
    gTraceListeners += wanted - before;
    const bool byEnvoy = gContexts && EnvoyWritesDesktopTrace();
    // With the tool on and a context traced by the envoy, both are active: the observer then
    // serves the tool alone.
    const bool isObserved = gToolIsOn || (gContexts && !byEnvoy);
    static bool wasObserved = false, wasByEnvoy = false;
    if (isObserved != wasObserved) {
        TraceObserver& observer = TraceObserver::Instance();
        if (wasObserved) observer.Detach(TraceObserver::kTracer);
        // Stays false if attaching fails, so the next change tries again.
        wasObserved = isObserved && !observer.Attach(TraceObserver::kTracer);
    }
    if (byEnvoy != wasByEnvoy) {
        QXTracingEnvoy& envoy = QXTracingEnvoy::Instance();
        if (byEnvoy)
            envoy.Enable(&DesktopExecutionEventTracer());
        else
            envoy.Disable(&DesktopExecutionEventTracer());
        wasByEnvoy = byEnvoy;
    }
    QXTracingEnvoy::Instance().UpdateMemoryHook();
}

void ChangeTracedContexts(int32_t change) {
    const std::lock_guard lock(gMutex);
    // The cast lets -1 subtract by wrapping. Calls must balance, as going below zero would leave a
    // huge count that reads as traced.
    gContexts += static_cast<uint32_t>(change);
    UpdateListeners();
}
void SetTraceToolOn(bool on) {
    const std::lock_guard lock(gMutex);
    gToolIsOn = on;
    UpdateListeners();
}
