// Calls of VIs on other machines. Each such VI has a stand-in here: programs call it like any other VI, and its code
// sends the values and waits for the results.
#include <algorithm>
#include <mutex>

#include "execsys/Clumps.h"
#include "execsys/DataSpace.h"
#include "execsys/ExecSystem.h"
#include "execsys/ExtraSystems.h"
#include "execsys/Parameters.h"
#include "execsys/VIProgram.h"
#include "mgcore/DebugStream.h"
#include "mgcore/QXExcept.h"
#include "mgcore/ThMutex.h"
#include "protocols/ProxyApp.h"
#include "server/VisitRefnums.h"
#include "tdcore/QualifiedName.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDBlock.h"
#include "tdcore/TDContainer.h"
#include "tdcore/TDFunction.h"
#include "vi/VIKinds.h"
#include "vi/VISettings.h"

namespace {

constexpr int64_t kIsCalled = 1, kEntry = 3, kAnswered = 4;  // the states of a stand-in

// A call under way. When the results come, this tells whether the program still waits for them.
struct RemoteCall final : Counted {
    explicit RemoteCall(DSHeader* header) : program(header) {}
    std::mutex mutex;
    DSHeader* program;         // null when the program doesn't wait any more
    DSHeader* next = nullptr;  // the program to continue when this aborted call has ended on the other machine
    bool hasEnded = false;
};

struct StandIn {
    ProxyApp* application;
    uint32_t refnum;
    Held<RemoteCall> call;
    Held<RemoteCall> aborted;  // the aborted call before this one, while it may still run on the other machine
    MgErr error;
};
constexpr uint32_t kStandIn = 1;  // the item of the data space that has the address of its StandIn
StandIn& Of(const DSHeader* program) {
    return **reinterpret_cast<StandIn**>(program->dataSpace->Value(kStandIn));
}
const ParamTable* GivenTo(const DSHeader* program) {
    const QE* const caller = program->caller;
    return caller ? reinterpret_cast<const ParamTable*>(caller->callSite) : nullptr;
}
bool IsOutput(const TDImpPtr& pane, int32_t terminal) {
    return FunctionEltHas(pane, static_cast<uint32_t>(terminal), kPtabOutput);
}

class ProxyCalleeAsyncRef final : public RemoteRequest {
public:
    ProxyCalleeAsyncRef(ProxyApp& application, const Held<RemoteCall>& call, const TDImpPtr& pane)
        : RemoteRequest(application), m_call(call), m_pane(pane) {
        for (uint32_t i = 0; i < pane.NumElts(); i++)
            m_hasRefs |= IsOutput(pane, static_cast<int32_t>(i)) && TypeHoldsObjRefs(GetEltTDR(pane, i));
    }
    const char* GetClassName() const override { return "ProxyCalleeAsyncRef"; }
    bool EndsAnywhere() const override { return !m_hasRefs; }  // references in the results are made on the UI thread
    bool IsWanted() const override { return true; }
    bool IsReference() const override { return m_hasRefs; }

    MgErr TakeReply(TCPPacketInflateHelper& reply) override {
        const std::lock_guard lock(m_call->mutex);
        const ParamTable* const table = m_call->program ? GivenTo(m_call->program) : nullptr;
        if (!table) return kErrCallAborted;
        for (int32_t i = 0; i < static_cast<int32_t>(m_pane.NumElts()) && !reply.Status(); i++) {
            const uint32_t size = reply.ReadLong();
            if (!size) continue;
            TCPPacketInflateHelper part = reply.ReadPart(size);
            void* const data = i < table->count ? table->Entries()[i].data : nullptr;
            if (!IsOutput(m_pane, i) || !data) continue;
            const TDImpPtr& type = GetEltTDR(m_pane, static_cast<uint32_t>(i));
            const TDImpPtr given = part.ReadTypeDescriptor();
            if (given && given.CmpTD(type, kCmpTypedefAloneIsFine) & ~uint32_t{kTDTypedefsDiffer}) return kErrGeneric;
            part.UnFlattenData(type, data);
            if (part.Status()) return part.Status();
            PropEntry entry;
            entry.type = type;
            entry.data = data;
            if (m_hasRefs) ProxifyRefs(&entry, 1);
        }
        return reply.Status();
    }
    void Finish(MgErr err, const std::string&) override {
        const std::lock_guard lock(m_call->mutex);
        m_call->hasEnded = true;
        if (m_call->program) Of(m_call->program).error = err;
        DSHeader* const program = m_call->program ? m_call->program : std::exchange(m_call->next, nullptr);
        if (!program) return;
        auto waits = static_cast<uint8_t>(kWaits3);
        if (program->entryQE.callState.compare_exchange_strong(waits, kEntryRunning)) EnQRunQ(&program->entryQE);
    }

private:
    const Held<RemoteCall> m_call;
    const TDImpPtr m_pane;
    bool m_hasRefs = false;
};

void Wait(DSHeader* program, int64_t next) {
    const ThMutexScope lock(program->entryMutex);  // an abort comes before this, or finds the program waiting
    program->entryQE.resumeState = next;
    program->entryQE.callState = kWaits3;
}

// Waits until an aborted call has ended on the other machine, since a VI there takes one call at a time. False: the VI
// is free.
bool WaitsForAborted(DSHeader* program) {
    const Held<RemoteCall> aborted = Of(program).aborted;
    if (!aborted) return false;
    const std::lock_guard lock(aborted->mutex);
    if (aborted->hasEnded) return false;
    Wait(program, kEntry);
    aborted->next = program;
    return true;
}

// Sends the call. False: the call has failed, or has ended already.
bool SendCall(DSHeader* program) {
    if (WaitsForAborted(program)) return true;
    StandIn& its = Of(program);
    its.aborted = {};
    const Held<ProxyApp> application(its.application);
    const ParamTable* const table = GivenTo(program);
    const uint32_t there = application->ThereOf(its.refnum);
    its.error = !table || !there ? MgErr{kErrNoVIRef} : application->Check();
    if (its.error) return false;
    const TDImpPtr pane = program->vi->Settings().conPaneType;
    const auto call = Held<RemoteCall>::Adopt(new RemoteCall(program));
    const auto request = Held<RemoteRequest>::Adopt(new ProxyCalleeAsyncRef(*application, call, pane));
    const uint32_t uID = application->Enter(request);
    TCPServerPacket packet(kTSCallSend, uID, application->PeerVersion());
    packet.PutLong(there);
    for (int32_t i = 0; i < static_cast<int32_t>(pane.NumElts()); i++) {
        const ParamTable::Entry entry = i < table->count ? table->Entries()[i] : ParamTable::Entry{};
        const bool isGiven = entry.data && !entry.flags;
        if (IsOutput(pane, i) || !isGiven) {
            packet.PutLong(isGiven);
            continue;
        }
        const TDImpPtr& type = GetEltTDR(pane, static_cast<uint32_t>(i));
        const size_t at = packet.BeginCounted();
        packet.PutTypeDescriptor(type);
        its.error = application->PutValue(packet, type, entry.data);
        if (its.error) {
            application->ForgetRequest(uID);
            return false;
        }
        packet.Align();
        packet.EndCounted(at);
    }
    its.call = call;
    Wait(program, kAnswered);
    AsyncRef* pending = nullptr;
    const MgErr err = application->Send(request, uID, packet, &pending);
    if (err == kErrInProgress) {
        pending->Release();  // only the program waits, not the caller of a request
        return true;
    }
    auto waits = static_cast<uint8_t>(kWaits3);
    if (!program->entryQE.callState.compare_exchange_strong(waits, kEntryRunning)) return true;  // has ended already
    its.call = {};
    its.error = err;
    return false;
}

// Clears the results after an error: those of the call before would look like new ones.
void ResetResults(const DSHeader* program) {
    const ParamTable* const table = GivenTo(program);
    const TDImpPtr pane = program->vi->Settings().conPaneType;
    for (int32_t i = 0; table && i < std::min(table->count, static_cast<int32_t>(pane.NumElts())); i++)
        if (void* const data = table->Entries()[i].data; data && IsOutput(pane, i))
            GetEltTDR(pane, static_cast<uint32_t>(i)).ResetToDefaultData(data);
}

void EndCall(DSHeader* program) {
    StandIn& its = Of(program);
    if (its.aborted) {
        const std::lock_guard lock(its.aborted->mutex);
        its.aborted->next = nullptr;
    }
    if (const Held<RemoteCall> call = std::exchange(its.call, {})) {
        const std::lock_guard lock(call->mutex);
        call->program = nullptr;
        if (!call->hasEnded) its.aborted = call;
    }
    const bool isAborted = program->entryQE.rAction;
    const MgErr err = isAborted ? MgErr{kErrCallAborted} : std::exchange(its.error, kErrNone);
    if (!err) return;
    if (!isAborted) ResetResults(program);
    // Resets the VI there: it may still run, or keep its call open until the error has been seen.
    const Held<ProxyApp> application(its.application);
    application->ReleaseThere(application->ThereOf(its.refnum), kTSResetDownSend);
    if (const Held<VIRef> ref = ResolveVIRef(its.refnum)) ref->SetCallError(err);
}

int64_t RunStandIn(DSHeader* program, QE* element, int64_t state) {
    switch (state) {
        case kIsCalled:
            element->resumeState = element->savedState;
            element->codeOwner = element->owner;
            return EnterDS(program, element) ? kEntry : 0;
        case kEntry:
            if (!program->entryQE.rAction) {
                bool waits = false;
                if (const MgErr err = TryMgErr([&] { waits = SendCall(program); })) Of(program).error = err;
                if (waits) return 0;
            }
            [[fallthrough]];
        default: {
            EndCall(program);
            const int64_t next = ReleaseDS(program);
            if (next == kNextCallRuns) return kEntry;
            return next == kCallerIsQueued ? 0 : reinterpret_cast<const QE*>(next)->resumeState;
        }
    }
}

}  // namespace

MgErr NewRemoteVI(const ProxyApp& application, const std::string& name, VirtualInstrument** out) try {
    QualifiedName qualified;
    if (const MgErr err = qualified.Insert(name, 0)) return err;
    *out = new PxCalleeVI(LinkIdentity::Intern(qualified, application.context, nullptr));
    return kErrNone;
} catch (const std::bad_alloc&) {
    return kErrNoMemory;
}

static MgErr MakeCallable(VirtualInstrument& vi, const TDImpPtr& pane, const VIRef& ref) {
    vi.Settings().conPaneType = pane;
    vi.Settings().priority = 1;
    vi.Settings().execSystem = -1;
    vi.SetProgram(new VIProgram);
    VIProgram& program = *vi.Program();
    uint32_t index;
    MgErr err = program.types.AddTD(GetVoidTDR(), 0, &index);
    if (!err) err = program.types.AddTD(MakeAlignedBlockTD(sizeof(StandIn*), 8), 0, &index);
    program.code = NewCProcs(1);
    if (err || !program.code) return err ? err : MgErr{kErrNoMemory};
    program.code->runProcs[0] = RunStandIn;
    program.code->operations[kInitCode] = nullptr;  // no code has been made that describes the values
    program.code->operations[kLoadCode] = program.code->operations[kDisposeCode] = nullptr;
    program.space = DataSpace::Create(&err, &vi, &program.types, program.code.get());
    if (err) return err;
    DSHeader* const header = program.space->Header();
    header->viKind = kPxCalleeVI;
    if ((err = InitVIEntry(header))) return err;
    header->priority = header->basePriority = 1;
    header->execSystem = -1;
    header->isInitialised = 1;
    auto* const application = static_cast<ProxyApp*>(ref.owner.get());
    *reinterpret_cast<StandIn**>(program.space->Value(kStandIn)) =
        new StandIn{application, ref.refnum, {}, {}, kErrNone};
    vi.Execution().SetDataBlock(program.space.get());
    vi.SetExecState(kVIIsIdle);
    return kErrNone;
}
MgErr ReserveRemoteVI(VIRef& ref, const TDImpPtr& pane) try {
    VirtualInstrument* const vi = ref.VI();
    if (!vi) return kErrNoVIRef;
    const MgErr err = vi->Execution().DataBlock() ? MgErr{kErrNone} : MakeCallable(*vi, pane, ref);
    return err ? err : ref.SetReservation(VIRef::kForCalls);
} catch (const std::bad_alloc&) {
    return kErrNoMemory;
}
void DisposeRemoteVI(VirtualInstrument* vi) {
    const std::unique_ptr<VirtualInstrument> its(vi);
    if (const DataSpace* const space = vi ? vi->Execution().DataBlock() : nullptr) delete &Of(space->Header());
}
