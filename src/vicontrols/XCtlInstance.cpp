/*
 * Carries out what programs ask of a control by calling VIs of the control's library. AskLibrary
 * queues a request on the instance and schedules the control; Start then copies the program's
 * values into a Call and runs the VI through StartXCtlCall, which notes it in the instance's
 * running field. When the VI ends, TakeResults stores the new state, copies answers back to the
 * program, and either ends the request or parks it in the instance's shown list. A list shared by
 * all controls records who waits for which control, so that AskLibrary can refuse a request that
 * would wait for itself.
 */
#include "vicontrols/XCtlInstance.h"

#include <algorithm>
#include <list>

#include "abilities/AbilityTypes.h"
#include "execsys/CleanupProcs.h"
#include "execsys/DataSpace.h"
#include "mgcore/DebugStream.h"
#include "mgcore/QXExcept.h"
#include "mgcore/StringUtils.h"
#include "qxrt/References.h"
#include "server/CallVI.h"
#include "tdcore/TDFunction.h"
#include "vi/VIKinds.h"
#include "vi/VISet.h"
#include "vi/VISettings.h"
#include "vicontrols/DIdereda.h"
#include "windows/MainLoop.h"

XCtlInstance::~XCtlInstance() {
    // These requests fail because their control goes away. Those in shown have already had their
    // call succeed and only wait for the new look, so they end without an error.
    for (const Held<XCtlRequest>& request : requests) request->End(kErrNoObject);
    for (const Held<XCtlRequest>& request : shown) request->End(kErrNone);
    state.Dispose();
}

// Runs the VI and marks it as the control's present call. When it ends, the callback gets the
// control, or null if the control is gone or has meanwhile got another running call; it must
// handle both.
MgErr StartXCtlCall(DIdereda& control, uint32_t viRefnum, const VICallParams& params, XCtlCallEnded ended) {
    const Held<VIRef> ref = ResolveVIRef(viRefnum);
    if (!ref) return kErrNoVIRef;
    const auto end = [kept = KeptObject(&control), ref, ended = std::move(ended)](MgErr err) {
        DIdereda* its = WithLibrary(kept);
        if (its && its->instance->running.get() != ref.get()) its = nullptr;
        // The mark is cleared before Schedule and before the callback, so both see a control
        // without a running call.
        if (its) its->instance->running = {};
        if (its) its->Schedule();
        ended(its, err);
    };
    const MgErr err = StartVIRefCall(*ref, params, end);
    if (!err) control.instance->running = ref;
    return err;
}
// Reserves the VI for one call. The reference is released either by the callback when the call
// ends or below when the start fails, so a failed start must not run the callback.
MgErr StartXCtlCall(DIdereda& control, VirtualInstrument& vi, const VICallParams& params, XCtlCallEnded ended) {
    const std::shared_ptr<GInterface> interface = control.instance->interface;  // kept while its VI runs
    uint32_t refnum;
    if (const MgErr err = interface->Reserve(vi, &refnum)) return err;
    const auto end = [interface, refnum, ended = std::move(ended)](DIdereda* its, MgErr err) {
        interface->ReleaseVIRef(refnum);
        ended(its, err);
    };
    const MgErr err = StartXCtlCall(control, refnum, params, end);
    if (err) interface->ReleaseVIRef(refnum);
    return err;
}

namespace {

struct Asking {  // a program that waits for a control
    const XCtlRequest* request;
    const VirtualInstrument* program;  // null for a host
    KeptObject control;
};
std::vector<Asking>& AllAsking() {
    // Allocated and never deleted, so requests that end while static objects are destroyed can
    // still use the list.
    static auto& all = *new std::vector<Asking>;
    return all;
}

}  // namespace

// Called when the program that waits is aborted.
static void CancelRequest(void* request) {
    // The cast must name the same type as the pointer passed to SetCleanupProcForVI, as a void
    // pointer keeps no type.
    KillQXObjAsyncRef(static_cast<AsyncRef*>(request));
}
void XCtlRequest::End(MgErr err) {
    // The cleanup entry and the waiting entry go before Finish, so a later abort can't reach a
    // request that has ended, and WaitsFor no longer counts its program.
    SetCleanupProcForVI(nullptr, CancelRequest, static_cast<AsyncRef*>(this), kCleanRemove);
    std::erase_if(AllAsking(), [this](const Asking& one) { return one.request == this; });
    Finish(err, errorText);
}
void XCtlRequest::UserCancel() {
    // Keeps the request alive to the end of the method, as the Release below may drop another
    // reference to it.
    const Held<XCtlRequest> own(this);
    m_isCancelled = true;
    if (m_running) AbortVIRefCall(*m_running);        // the control is free for others
    // The callback would have released the waiter's reference. Taking it away means this must be
    // done here, and swapping in null makes a second cancel release nothing.
    if (std::exchange(callback, nullptr)) Release();  // releases the reference of the one who waited
}

// The values of a call. They belong to the request, as the program and the control may be gone when the call ends.
struct XCtlRequest::Call {
    VirtualInstrument* vi = nullptr;
    // A list, because its elements don't move when more are added: parameters and answers hold
    // pointers to the data of earlier ones.
    std::list<QXLocalValue> values;
    std::vector<std::pair<QXDataPtr, int32_t>> answers;  // and the numbers of the entries that they are for
    VICallParams params;
    QXDataPtr stateOut, error;
    bool isSlow = true, reads = false;

    QXDataPtr Add(const TDImpPtr& type) { return values.emplace_back(type); }
};

// Adds the parameters that all VIs of the library have: the control's state and an error.
static bool AddUsual(DIdereda& control, int32_t ability, const QXDataPtr* value, std::list<QXLocalValue>* values,
                     VICallParams* params) {
    const XCtlInstance& its = *control.instance;
    GAbility role(ability);
    role.SetStateType(its.state.type);
    if (value) role.SetDataType(value->type);
    std::vector<void*> data;
    for (const AbilityParam& param : role.GetSignature()) {
        if (param.binding == AbilityParam::kData) {
            // Each parameter adds exactly one pointer, null if there is no value, so that
            // positions in data match the signature.
            data.push_back(value ? value->data : nullptr);
            continue;
        }
        if (!param.type) return false;
        QXLocalValue& place = values->emplace_back(param.type);
        if (param.binding == AbilityParam::kContainer) FillContainerState(control, place);
        // Only the input gets the present state. The output keeps a place of its own, and the
        // control's state stays as it was until TakeResults accepts the new one.
        if (param.binding == AbilityParam::kState && !param.isOutput && place.CopyFrom(its.state)) return false;
        data.push_back(place.data);
    }
    return role.ConstructCallParams(data, params);
}

// Uses entry 0 only. The mask drops the top bit that HasInLibrary demands: id 0x80000003 looks up
// property 3. A value to write is copied now, while a read notes entry 0 as the place for its
// answer.
MgErr XCtlRequest::PrepareProperty(DIdereda& control, Call* call) const {
    XCtlInterfaceLinkObj::Property property;
    PropEntry& entry = m_entries[0];
    const bool reads = entry.flags & PropEntry::kRead;
    if (!control.instance->library.GetProperty(m_id & INT32_MAX, &property)) return kErrNoObjectProperty;
    call->vi = reads ? property.reads : property.writes;
    if (!call->vi) return reads ? kErrNotServed : kErrReadOnly;
    if (!entry.data) return kErrBadArg;
    const QXDataPtr value = call->Add(entry.type ? entry.type : property.type);
    if (reads)
        call->answers.emplace_back(value, 0);
    else if (const MgErr err = value.type.CopyData(entry.data, value.data))
        return err;
    call->reads = reads;
    // Only a write to a property that isn't asynchronous may wait for the new look. Methods keep
    // the default, true.
    call->isSlow = !reads && !property.isAsynchronous;
    return AddUsual(control, reads ? kXCtlPropertyRead : kXCtlPropertyWrite, &value, &call->values, &call->params)
               ? kErrNone
               : MgErr{kErrBadArg};
}

// Prepares the call of a method. The program's entries are the values beside the usual ones: first the answer, then the
// parameters in the order of the signature.
MgErr XCtlRequest::PrepareMethod(DIdereda& control, Call* call) const {
    VirtualInstrument* const vi = control.instance->library.GetMethodVI(m_id & INT32_MAX);
    if (!vi || !vi->IsMethodVI() || !IsSignatureValid(static_cast<const MethodVI&>(*vi))) return kErrNoObjectProperty;
    call->vi = vi;
    if (!AddUsual(control, kXCtlMethod, nullptr, &call->values, &call->params)) return kErrBadArg;
    const MethodSignature& signature = *static_cast<const MethodVI&>(*vi).signature;
    const TDImpPtr pane = vi->Settings().conPaneType;
    const auto isUsual = [&](int16_t terminal) {
        const std::string name = terminal < 0 ? "" : PStrToStdString(GetEltTDR(pane, uint32_t(terminal)).GetName());
        return name == "error in (no error)" ||  // no error comes in
               std::any_of(call->params.all.begin(), call->params.all.end(),
                           [&](const VICallParam& param) { return param.index < 0 && param.name == name; });
    };
    std::vector<MethodSignature::Pair> own;
    MethodSignature::Pair answer;
    if (!isUsual(signature.lone)) answer.output = signature.lone;
    // The answer takes slot 0 even if the lone terminal is a usual one, so entry 1 is the first
    // parameter in either case. With lone terminal 4 and pairs (error in, error out), (2, none),
    // (3, 5), the slots are 4, then 2, then 3 with 5; entry 2 thus feeds terminal 3 and receives
    // from 5.
    own.push_back(answer);
    for (const MethodSignature::Pair& pair : signature.pairs)
        if (!isUsual(pair.input) && !isUsual(pair.output)) own.push_back(pair);
    for (int32_t i = 0; i < m_count; i++) {
        const PropEntry& entry = m_entries[i];
        // An empty entry leaves its terminal without a value but still counts as a position.
        // Surplus entries are therefore an error only if they hold data.
        if (!entry.data || !entry.type || entry.type.IsVoid()) continue;
        if (size_t(i) >= own.size()) return kErrBadArg;
        const MethodSignature::Pair& pair = own[size_t(i)];
        if (pair.input >= 0) {
            const QXDataPtr value = call->Add(entry.type);
            if (const MgErr err = entry.type.CopyData(entry.data, value.data)) return err;
            call->params.all.push_back({"", pair.input, false, entry.type, value.data});
        }
        if (pair.output >= 0) {
            const QXDataPtr value = call->Add(entry.type);
            call->params.all.push_back({"", pair.output, true, entry.type, value.data});
            call->answers.emplace_back(value, i);
        }
    }
    return kErrNone;
}

MgErr XCtlRequest::Prepare(DIdereda& control, Call* call) const {
    if (const MgErr err = m_isMethod ? PrepareMethod(control, call) : PrepareProperty(control, call)) return err;
    for (const VICallParam& param : call->params.all) {
        // Finds the outputs by name. Parameters that PrepareMethod adds by terminal have an empty
        // name, so they can't be mistaken for these.
        if (param.name == "Display State Out") call->stateOut = {param.type, param.data};
        if (param.name == "error out") call->error = {param.type, param.data};
    }
    return kErrNone;
}

// cluster: status, code and source.
MgErr XCtlRequest::TakeError(const QXDataPtr& cluster) {
    const QXDataPtr status = cluster.Element(0);
    if (!status.data || !*static_cast<const uint8_t*>(status.data)) return kErrNone;
    cluster.Element(2).GetString(&errorText);
    const MgErr code = cluster.Element(1).GetInt32();
    // The status decides, not the code: false with code 7 is no error, and true with code 0
    // becomes kErrBadArg so that the failure isn't lost.
    return code ? code : MgErr{kErrBadArg};
}

// The callback shares ownership of the request and the Call, so the values outlive this method and
// last until the VI ends. An error is returned without calling End.
MgErr XCtlRequest::Start(DIdereda& control) {
    if (!IsWanted()) return kErrCallAborted;
    const auto call = std::make_shared<Call>();
    if (const MgErr err = Prepare(control, call.get())) return err;
    const MgErr err = StartXCtlCall(
        control, *call->vi, call->params,
        [self = Held<XCtlRequest>(this), call](DIdereda* its, MgErr result) { self->TakeResults(*call, its, result); });
    if (!err) m_running = control.instance->running;
    return err;
}
void XCtlRequest::TakeResults(const Call& call, DIdereda* control, MgErr err) {
    m_running = {};
    if (!err) err = TakeError(call.error);
    bool isShownLater = false;
    // A state of another type is ignored without an error. The state is taken even if the program
    // no longer wants its answer, as the VI has run.
    if (control && !err && control->instance->state.type.IsSame(call.stateOut.type)) {
        err = control->instance->state.CopyFrom(call.stateOut);
        if (!call.reads) control->TellFacade(DIdereda::kNewLook);
        isShownLater = call.isSlow && m_waitsForLook;
    }
    for (const auto& [value, entry] : call.answers)
        if (!err && IsWanted()) err = value.type.CopyData(value.data, m_entries[entry].data);
    // If the request can't be added to shown, it ends at once; otherwise its program would wait
    // for good.
    if (err || !isShownLater || TryMgErr([&] { control->instance->shown.emplace_back(this); })) End(err);
}

// Requests of programs.

bool DIdereda::HasInLibrary(const BasicObject* object, uint32_t id) {
    return id > INT32_MAX && ObjClassId(object) == kDIderedaClass;
}
// Whether the program is the VI, or works for it.
static bool RunsFor(const VirtualInstrument* program, const VirtualInstrument* vi) {
    const DataSpace* const its = IsValidVI(program) ? program->Execution().DataBlock() : nullptr;
    // Climbs from the program through its callers: if Main calls Sub and Sub asks, this is true
    // for Main too. A null or invalid program gives false.
    for (const DSHeader* at = its ? its->Header() : nullptr; at; at = CallerDataSpace(at))
        if (at->vi == vi) return true;
    return false;
}
// Whether the control's present call can't end before the program goes on. It may wait for that by way of other
// controls.
static bool WaitsFor(const DIdereda& control, const VirtualInstrument* program) {
    // Grows while the loop below walks it, and holds each VI once, so controls that wait for each
    // other in a circle don't keep it going. Example: A runs P, P waits for B, B runs Q, and Q
    // asks A. P leads to B and so to Q, which is the asking program: true.
    std::vector<const VirtualInstrument*> running;
    const auto add = [&running](const DIdereda* one) {
        const VirtualInstrument* const vi =
            one && one->instance->running ? one->instance->running->TargetVI() : nullptr;
        if (vi && std::find(running.begin(), running.end(), vi) == running.end()) running.push_back(vi);
    };
    add(&control);
    for (size_t i = 0; i < running.size(); i++) {
        if (RunsFor(program, running[i])) return true;
        for (const Asking& one : AllAsking())
            if (RunsFor(one.program, running[i])) add(WithLibrary(one.control));
    }
    return false;
}
MgErr DIdereda::AskLibrary(const VirtualInstrument* program, uint32_t id, PropEntry* entries, int32_t count,
                           bool isMethod, AsyncRef** pending, std::string* errorText) {
    if (!instance || instance->library.IsBroken()) return kErrNoObjectProperty;
    if (WaitsFor(*this, program)) return kErrNotInThisState;
    const auto request = Held<XCtlRequest>::Adopt(new XCtlRequest(id, entries, count, isMethod, pending));
    AllAsking().push_back({request.get(), program, KeptObject(this)});
    instance->requests.push_back(request);
    if (!Schedule()) {
        // Takes back the two entries just added, which relies on Schedule leaving them last when
        // it fails.
        instance->requests.pop_back();
        AllAsking().pop_back();
        return kErrNoMemory;
    }
    request->AddRef();  // for the one who waits
    DSHeader* const caller = IsValidVI(program) ? ProgramOf(program) : nullptr;
    // Registered with the top-level caller's VI, so that resetting it cancels the request even
    // when a subVI asked.
    if (const DataSpace* const top = caller ? TopLevelDataSpace(caller) : nullptr)
        SetCleanupProcForVI(top->Header()->vi, CancelRequest, static_cast<AsyncRef*>(request.get()), kCleanOnReset);
    if (pending) {
        *pending = request.get();
        return kErrInProgress;
    }
    bool hasEnded = false;
    // The flag lives on this stack frame, so the callback must not run after the method returns.
    // UserCancel ensures this by removing the callback if the loop stops early.
    request->userData = &hasEnded;
    request->callback = [](AsyncRef* its, void* ended) {
        *static_cast<bool*>(ended) = true;
        its->Release();
    };
    const NestedRootLoop loop;
    RunLoopUntil(hasEnded);
    if (!hasEnded) request->UserCancel();  // the application ends
    *errorText = request->errorText;
    return hasEnded ? request->error : MgErr{kErrCallAborted};
}
