#include "execsys/ProxyCaller.h"

#include <algorithm>
#include <cstdio>
#include <mutex>
#include <new>
#include <optional>
#include <utility>

#include "execsys/Above.h"
#include "execsys/CleanupProcs.h"
#include "execsys/ClonePool.h"
#include "execsys/Clumps.h"
#include "execsys/DataSpace.h"
#include "execsys/ExecObservers.h"
#include "execsys/ExecSystem.h"
#include "execsys/ExtraSystems.h"
#include "execsys/NestedRuns.h"
#include "execsys/PanelTransfer.h"
#include "execsys/PostedProcedures.h"
#include "execsys/Reservations.h"
#include "execsys/Resets.h"
#include "execsys/SelectiveDeallocation.h"
#include "execsys/UIThreadCall.h"
#include "mgcore/Lasting.h"
#include "mgcore/QXExcept.h"
#include "mgcore/Settings.h"
#include "mgcore/ThMutex.h"
#include "qxrt/Errors.h"
#include "tdcore/QualifiedName.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/Slices.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDBlock.h"
#include "tdcore/TDDataType.h"
#include "tdcore/TDFunction.h"
#include "typedesc/DSTM.h"
#include "vi/Clones.h"
#include "vi/VIKinds.h"
#include "vi/VISettings.h"
#include "windows/MainLoop.h"

namespace {

constexpr uint32_t kForCallee = 1, kGiven = 2, kValues = 3;  // items of the data space; the slices follow the values
// Marks an entry whose value is that of the callee's control.
constexpr uint32_t kIsCallees = 0x40000000;
constexpr uint32_t kAllOptions = 0xFFFF;
constexpr int64_t kRunsCode = 1, kComesBack = 2;

uint32_t DimensionsOf(const TDImpPtr& type) {
    return type.IsArray() ? type.NumDims() : 1;
}

int64_t RunProxy(DSHeader* proxy, QE* element, int64_t) {
    return NormalVIRunProc(proxy, element);
}

// The terminal in whose memory a callee leaves a terminal's value: what it passes through it mostly leaves in that of
// the input. A damaged pane may name one that doesn't exist.
uint32_t PlaceOfValue(const TDImpPtr& pane, uint32_t terminal) {
    for (uint32_t steps = 0; steps < pane.NumElts() && FunctionEltHas(pane, terminal, kPtabInPlace); steps++)
        terminal = FunctionEltInPlaceIndex(pane, terminal);
    return terminal;
}

}  // namespace

// How callees treat the memory of their terminals. Methods that take each other's place may differ in it.
struct ProxyCaller::TerminalUse {
    explicit TerminalUse(size_t terminals) : places(terminals), areWrittenTo(terminals) {}
    void LookAt(const TDImpPtr& pane) {
        if (known && known.Get() == pane.Get()) return;
        known = pane;
        const auto count = static_cast<uint32_t>(places.size());
        for (uint32_t i = 0; i < count; i++) areWrittenTo[i] = FunctionEltHas(pane, i, kPtabOverwritten);
        for (uint32_t i = 0; i < count; i++) {
            const uint32_t place = places[i] = PlaceOfValue(pane, i);
            if (place != i && place < count) areWrittenTo[place] = true;
        }
    }
    TDImpPtr known;                // the pane that was looked at last
    std::vector<uint32_t> places;  // the terminal in whose memory each value is left
    std::vector<bool> areWrittenTo;
};

ProxyCaller::ProxyCaller() = default;
ProxyCaller::~ProxyCaller() {
    if (m_vi) CallCleanupProcsOfVI(m_vi.get());  // closes what the program has left open
    if (m_space && m_space->Header()->calleeOfProxy) ReserveUnreserveDS(m_space.get(), false);
    const std::vector<VirtualInstrument*> methods =  // other reserved methods have left memory
        m_reserved.empty() ? std::vector<VirtualInstrument*>() : ListDispatchTargets(*m_method);
    for (VirtualInstrument* const method : m_reserved) {
        if (std::find(methods.begin(), methods.end(), method) == methods.end()) continue;
        ReserveUnreserveDS(method->Execution().DataBlock(), false);
        ReserveUnreserveVI(method, false);
    }
    if (!m_space || !IsKeptByPostedProc(*m_vi)) return;
    struct Parts {  // members are in the order of their making
        std::unique_ptr<VirtualInstrument> vi;
        std::unique_ptr<DSTM> types;
        CProcsPtr code;
        std::unique_ptr<ProgramClone> clone;
        std::unique_ptr<DataSpace> space;
    };
    const VirtualInstrument& vi = *m_vi;
    m_space->Header()->calleeOfProxy = nullptr;  // no code looks for a caller there any more
    TryMgErr([&] {
        const auto parts = std::make_shared<Parts>();
        *parts = {std::move(m_vi), std::move(m_types), std::move(m_code), std::move(m_clone), std::move(m_space)};
        KeepForPostedProc(vi, parts);
    });
}

std::unique_ptr<ProxyCaller> ProxyCaller::Make(MgErr* err, VirtualInstrument* callee, bool dispatches,
                                               uint32_t reference) try {
    std::unique_ptr<ProxyCaller> proxy(new ProxyCaller);
    *err = proxy->Init(callee, dispatches, reference);
    return *err ? nullptr : std::move(proxy);
} catch (const std::bad_alloc&) {
    *err = kErrNoMemory;
    return nullptr;
}

// Reserves all methods that may run for a value, so that they are ready like the callee. On the UI thread; called again
// when there may be more of them.
void ProxyCaller::ReserveMethods(VirtualInstrument* callee) {
    if (FunctionFirstDynamicInput(callee->Settings().interfaceType) == 0xFFFF) return;
    m_method = callee;
    for (VirtualInstrument* const method : ListDispatchTargets(*callee)) {
        if (method == callee || !method->Execution().DataBlock() || HasReserved(method)) continue;
        m_reserved.push_back(method);
        ReserveUnreserveVI(method, true);
        ReserveUnreserveDS(method->Execution().DataBlock(), true);
    }
}

bool ProxyCaller::HasReserved(const VirtualInstrument* method) const {
    return std::find(m_reserved.begin(), m_reserved.end(), method) != m_reserved.end();
}

static LinkIdentity IdentityOfCaller(const VirtualInstrument& callee, bool dispatches, uint32_t reference) {
    char kind[40];
    std::snprintf(kind, sizeof kind,
                  reference    ? ".ACBRProxyCaller.%x"
                  : dispatches ? ".DynDispProxyCaller"
                               : ".ProxyCaller",
                  reference);
    QualifiedName name;
    return name.Insert(GetVIDisplayName(&callee) + kind, 0) ? callee.Identity()
                                                            : callee.Identity().WithQualifiedName(name);
}

MgErr ProxyCaller::Init(VirtualInstrument* callee, bool dispatches, uint32_t reference) {
    DataSpace* target = callee->Execution().DataBlock();
    if (!target || !callee->GetExecState()) return kErrNotExecutable;
    MgErr err = kErrNone;
    if (callee->IsReentrant() && !callee->IsClone()) {
        m_clone = ProgramClone::Make(&err, target, {callee->Identity(), 0, -1});
        if (err) return err;
        target = m_clone->Space();
    }
    m_vi = std::make_unique<PxCallerVI>(IdentityOfCaller(*callee, dispatches, reference));
    VISettingsRecord& settings = m_vi->Settings();
    settings.conPaneType = callee->Settings().conPaneType;
    settings.priority = callee->Settings().priority;
    settings.execSystem = -1;

    m_types = std::make_unique<DSTM>();
    const auto add = [&](const TDImpPtr& type) {
        uint32_t index;
        if (!err) err = m_types->AddTD(type, 0, &index);
    };
    const uint32_t terminals = settings.conPaneType.NumElts();
    m_use = std::make_unique<TerminalUse>(terminals);
    add(GetVoidTDR());
    for (const uint32_t table : {kForCallee, kGiven})
        if (table)
            add(MakeAlignedBlockTD(static_cast<uint32_t>(sizeof(ParamTable) + terminals * sizeof(ParamTable::Entry)),
                                   8));
    for (uint32_t i = 0; i < terminals; i++) add(GetEltTDR(settings.conPaneType, i));
    for (uint32_t i = 0; i < terminals; i++)
        add(MakeAlignedBlockTD(8 + 16 * DimensionsOf(Type(static_cast<int32_t>(i))), 8));
    if (err) return err;

    m_code = NewCProcs(1);
    if (!m_code) return kErrNoMemory;
    m_code->runProcs[0] = RunProxy;
    m_code->operations[kInitCode] = nullptr;  // there is no compiled code that describes the values
    m_code->operations[kLoadCode] = m_code->operations[kDisposeCode] = nullptr;
    m_space = DataSpace::Create(&err, m_vi.get(), m_types.get(), m_code.get());
    if (err) return err;
    DSHeader* const proxy = m_space->Header();
    proxy->viKind = kPxCallerVI;
    proxy->proxyCaller = this;
    err = InitVIEntry(proxy);
    if (err) return err;
    proxy->paramTable = reinterpret_cast<ParamTable*>(m_space->Value(kForCallee));
    for (ParamTable* const table : {proxy->paramTable, GivenValues()}) {
        table->site.vi = m_vi.get();
        table->tag = ParamTable::kTag;
        table->count = static_cast<int32_t>(terminals);
    }
    proxy->paramTable->site.cloneLink = GivenValues();
    for (int32_t i = 0; i < GivenValues()->count; i++) {
        ParamTable::Entry& entry = GivenValues()->Entries()[i];
        entry.data = Value(i);
        if (!FunctionEltHas(settings.conPaneType, static_cast<uint32_t>(i), kPtabOutput)) entry.flags = kIsCallees;
    }
    proxy->priority = proxy->basePriority = static_cast<uint8_t>(settings.priority);
    proxy->execSystem = -1;
    proxy->isInitialised = 1;
    err = StartThreadsFor(target->Header()->priority, target->Header()->execSystem);
    if (err) return err;
    proxy->calleeOfProxy = target;
    ReserveUnreserveDS(m_space.get(), true);
    if (dispatches) ReserveMethods(callee);
    return kErrNone;
}

ParamTable* ProxyCaller::GivenValues() const {
    return reinterpret_cast<ParamTable*>(m_space->Value(kGiven));
}
int32_t ProxyCaller::Terminals() const {
    return GivenValues()->count;
}
const TDImpPtr& ProxyCaller::Type(int32_t terminal) const {
    return m_types->Get(kValues + static_cast<uint32_t>(terminal)).type;
}
void* ProxyCaller::Value(int32_t terminal) const {
    return Type(terminal).DataSize() ? m_space->Value(kValues + static_cast<uint32_t>(terminal)) : nullptr;
}
void ProxyCaller::SetGiven(int32_t terminal, bool isGiven) {
    GivenValues()->Entries()[terminal].flags = isGiven ? 0 : kIsCallees;
}

DSHeader* ProxyCaller::Callee() const {
    const DataSpace* const chosen = m_chosen;
    return (chosen ? chosen : m_space->Header()->calleeOfProxy)->Header();
}

MgErr ProxyCaller::ChooseMethod() {
    m_chosen = nullptr;
    if (!m_method) return kErrNone;
    const int32_t terminal = FunctionFirstDynamicInput(m_method->Settings().interfaceType);
    const ParamTable::Entry& given = GivenValues()->Entries()[terminal];
    DataSpace* target = nullptr;
    const void* const value = given.flags & kIsCallees ? nullptr : given.data;
    if (!value) return kErrNone;
    const DataSpace* const own = m_method->Execution().DataBlock();  // the callee may have a clone of it for this proxy
    MgErr err = FindDispatchTargetDataSpace(*m_method, value, &target);
    // A method of a class that has been loaded since.
    if (target && target != own && !HasReserved(target->Header()->vi)) {
        CallOnUIThread([this] { return TryMgErr([this] { ReserveMethods(m_method); }); });
        err = FindDispatchTargetDataSpace(*m_method, value, &target);
    }
    if (target != own) m_chosen = target;
    return err;
}

static const ProxyCaller* gInnermost;
const ProxyCaller* ProxyCaller::InnermostOfUIThread() {
    return gInnermost;
}

MgErr ProxyCaller::Call() {
    const HostThreadScope thread;
    if (!thread.Context()) return kErrUnspecified;
    m_error = kErrNone;
    DSHeader* const proxy = m_space->Header();
    proxy->paramTable->site.flags |= kAllOptions;
    const bool isUI = IsUIThreadContext();
    if (isUI) m_outer = std::exchange(gInnermost, this);
    const int32_t failed = SynchGo(thread.Context(), proxy, false);
    if (isUI) gInnermost = m_outer;
    return failed ? MgErr{kErrNotExecutable} : m_error.load();
}

MgErr ProxyCaller::CallAsRoot() {
    std::optional<NestedRootLoop> loop;
    if (IsUIThreadContext()) loop.emplace();
    return Call();
}

// The calls for which elements of programs wait, and their mutex, which comes before those of entries.
static std::mutex gWaitedMutex;
static std::vector<ProxyCaller*>& Waited() {
    static Lasting<std::vector<ProxyCaller*>> all;
    return *all;
}

MgErr ProxyCaller::CallForElement() {
    // An element of the UI thread may have opened a dialog, in whose loop the calls of others begin.
    m_waiting = IsUIThreadContext() && LoopNesting() > 1 ? nullptr : GetCurrentQE();
    if (!m_waiting) return CallAsRoot();
    if (const MgErr err = TryMgErr([this] {
            const std::lock_guard hold(gWaitedMutex);
            Waited().push_back(this);
        }))
        return err;
    const MgErr err = CallAsRoot();
    const std::lock_guard hold(gWaitedMutex);
    std::erase(Waited(), this);
    return err;
}
const DSHeader* ProxyCaller::WaitingProgram() const {
    return m_waiting ? m_waiting->owner : nullptr;
}
std::vector<DSHeader*> ProxyCaller::MarkCallsFor(const DSHeader* program) {
    std::vector<DSHeader*> marked;
    const std::lock_guard hold(gWaitedMutex);
    for (const ProxyCaller* const call : Waited()) {
        if (call->m_waiting->owner != program || !call->m_waiting->rAction) continue;
        DSHeader* const proxy = call->m_space->Header();
        const ThMutexScope lock(proxy->entryMutex);
        if (!proxy->topQE.callState) continue;  // it has ended, or will see the mark of its element when it begins
        proxy->topQE.rAction = 1;
        marked.push_back(proxy);
    }
    return marked;
}

// Tells the callee where its terminals find each value. Where it writes to an input that isn't given it gets a copy of
// its control's value, as if that were given.
MgErr ProxyCaller::BindTerminals() {
    DSHeader* const callee = Callee();
    m_use->LookAt(callee->vi->Settings().conPaneType);
    MgErr err = kErrNone;
    ParamTable* const table = m_space->Header()->paramTable;
    for (int32_t i = 0; i < table->count; i++) {
        const ParamTable::Entry& given = GivenValues()->Entries()[i];
        table->Entries()[i] = given;
    }
    for (int32_t i = 0; const FPDCOInfo* const control = GetFPDCOInfo(callee, i); i++) {
        if (control->conNum < 0 || control->conNum >= table->count) continue;
        const auto terminal = static_cast<uint32_t>(control->conNum);
        const TDImpPtr& type = Type(control->conNum);
        ParamTable::Entry& entry = table->Entries()[terminal];
        void* const own = entry.flags & kIsCallees ? CalleesValue(callee, terminal) : nullptr;
        if (own && entry.data && m_use->areWrittenTo[terminal] && HasSameLayout(DCOValueType(callee, *control), type)) {
            if (const MgErr failed = type.CopyData(own, entry.data)) err = failed;
            entry.flags = 0;
        } else if (own) {
            entry.data = own;
        }
        if (!control->storageOffset || !entry.data) continue;
        const uint32_t slices = kValues + static_cast<uint32_t>(table->count);
        auto* const slice = reinterpret_cast<SliceRec*>(m_space->Value(slices + terminal));
        MakeSliceFromHandle(type, slice, *static_cast<UHandle*>(entry.data));
        entry.data = slice;
    }
    return err;
}

// Copies results back: a callee may have used less of an array than there is, and left results in the memory of other
// terminals. The stand-in of a VI on another machine, which has no controls, fills each output itself.
MgErr ProxyCaller::CopyBack() {
    DSHeader* const callee = Callee();
    const ParamTable* const table = m_space->Header()->paramTable;
    for (int32_t i = 0; const FPDCOInfo* const control = GetFPDCOInfo(callee, i); i++) {
        if (!control->storageOffset || control->rank > 1 || control->conNum < 0 || control->conNum >= table->count)
            continue;
        void* const value = Value(control->conNum);
        const ParamTable::Entry& used = table->Entries()[control->conNum];
        const auto* const slice = static_cast<const SliceRec*>(used.data);
        const UHandle array = value && !(used.flags & kIsCallees) ? *static_cast<UHandle*>(value) : nullptr;
        if (array && slice) *reinterpret_cast<int32_t*>(*array) = static_cast<int32_t>(slice->dims[0].size);
    }
    MgErr err = kErrNone;
    for (int32_t i = 0; const FPDCOInfo* const control = GetFPDCOInfo(callee, i); i++) {
        if (control->conNum < 0 || control->conNum >= table->count) continue;
        const auto place = static_cast<int32_t>(m_use->places[static_cast<size_t>(control->conNum)]);
        if (place == control->conNum || place >= table->count) continue;
        const TDImpPtr& type = Type(control->conNum);
        void* const value = Value(control->conNum);
        if (!value || !HasSameLayout(Type(place), type)) continue;
        if (const MgErr failed = type.CopyData(Value(place), value)) err = failed;
    }
    return err;
}

MgErr ProxyCaller::Start(Ended ended, void* argument) {
    DSHeader* const proxy = m_space->Header();
    if (const MgErr err = StartThreadsFor(proxy->priority, proxy->execSystem)) return err;
    m_error = kErrNone;
    m_ended = ended;
    m_argument = argument;
    // Asynchronous calls come in large numbers, and each clone would keep its large values.
    if (GetSetting("UseSelectiveDeallocationForAsynchronousCallByRef")) proxy->recovery = kFreesLargeValues;
    proxy->paramTable->site.flags |= kAllOptions;
    return static_cast<MgErr>(StartTopLevelElement(proxy, proxy->priority, true));
}

static int64_t StartProxyCall(DSHeader* proxy, QE* element, MgErr err) {
    const ThMutexScope lock(proxy->entryMutex);
    proxy->caller = element;  // the element stands for the caller
    proxy->callCount++;
    element->stage = kEndOfProxyCall;
    if (element->rAction || err) return kStops;
    element->callState = kEntryRunning;
    element->returnContext = element->context;
    element->savedState = kComesBack;
    element->codeOwner = proxy->proxyCaller->Callee();
    return kRunsCode;
}

int64_t ProxyStep(DSHeader* proxy, QE* element) {
    ProxyCaller* const caller = proxy->proxyCaller;
    if (element->stage == kStartOfProxyCall) {
        const MgErr missing = caller->ChooseMethod(), unbound = caller->BindTerminals();
        const bool isAborted = caller->m_waiting && caller->m_waiting->rAction;
        const MgErr err = isAborted ? MgErr{kErrCallAborted} : missing ? missing : unbound;
        if (err) caller->m_error = err;
        if (const int64_t state = StartProxyCall(proxy, element, err)) {
            TellObservers<&ExecutionObserver::OnVIRunBegin>(element, proxy);
            return state;
        }
    } else {
        TellObservers<&ExecutionObserver::OnVIRunEnd>(element, proxy);
    }
    if (const MgErr err = caller->CopyBack(); err && !caller->m_error) caller->m_error = err;
    const ProxyCaller::Ended ended = std::exchange(caller->m_ended, nullptr);
    if (element->rAction && !caller->m_error) caller->m_error = kErrCallAborted;
    const MgErr err = caller->m_error;
    void* const argument = caller->m_argument;
    if (element->rAction || err) CallResetCleanupProcs(caller->m_space.get());
    {
        const ThMutexScope lock(proxy->entryMutex);
        proxy->caller = nullptr;
        proxy->callCount++;
        proxy->entryQE.rAction = 0;
        proxy->entryQE.callState = kNotCalling;
        element->rAction = 0;
        element->callState = kNotCalling;  // the thread that waits for the call may go on
    }
    if (ended) ended(caller, err, argument);
    return kStops;
}

void EndProxyCall(DSHeader* proxy, MgErr err) {
    proxy->proxyCaller->m_error = err;
    AbortRun(proxy);
}
// Only marks the call. An error that is set here could end the next one, too, which may begin meanwhile.
void ProxyCaller::Abort() {
    AbortRun(m_space->Header());
}
