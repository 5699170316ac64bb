/*
 * Calls VIs with values that are matched to connector terminals by name or by index.
 * CallVIRefWithParams and StartVIRefCall share one course: the reference's caller is claimed,
 * GiveInputs converts the inputs into its terminals, the call runs, and TakeResults converts the
 * outputs back before the caller is let go. StartVIRefCallWithCallback leaves the results in the
 * caller instead. CallVIAsynchronously doesn't use the caller at all, but sends methods to the
 * reference's owner. Parameter sets that are kept for later calls stand in a registry behind a
 * mutex.
 */
#include "server/CallVI.h"

#include <algorithm>
#include <cstdarg>
#include <mutex>
#include <optional>
#include <set>

#include "UDClass/Above.h"
#include "dialogs/Above.h"
#include "editor/WindowList.h"
#include "heapobjs/PropCall.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/QXExcept.h"
#include "mgcore/StringUtils.h"
#include "panel/PanelLoading.h"
#include "panel/WindowState.h"
#include "qxrt/References.h"
#include "qxrt/Variant.h"
#include "server/ReferencesPriv.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDContainer.h"
#include "tdcore/TDFunction.h"
#include "typedesc/OldTD.h"
#include "vi/VI.h"
#include "vi/VISettings.h"
#include "windows/PostWork.h"
#include "windows/Windows.h"

int32_t FindConnectorParamByName(const TDImpPtr& pane, const std::string& name, TerminalDirection direction) {
    for (uint32_t i = 0; i < pane.NumElts(); i++) {
        const bool isOutput = FunctionEltHas(pane, i, kPtabOutput);
        // With a direction given, an input and an output may share a name, and each is still
        // found. With kAny the first of them wins.
        if (direction != TerminalDirection::kAny && isOutput != (direction == TerminalDirection::kOutput)) continue;
        if (PStrToStdString(GetEltTDR(pane, i).GetName()) == name) return static_cast<int32_t>(i);
    }
    return -1;
}
int32_t FindConnectorParamByLabel(const TDImpPtr& pane, const std::string& label, bool isLoose) {
    for (uint32_t i = 0; i < pane.NumElts(); i++) {
        std::string name = PStrToStdString(GetEltTDR(pane, i).GetName());
        // Only the terminal's name loses its leading blanks, not the label: "  size" is found by
        // "size", since two blanks are erased. A name of nothing but blanks becomes empty, as min
        // limits npos to its length.
        if (name != label && isLoose) name.erase(0, std::min(name.find_first_not_of(' '), name.size()));
        if (name == label) return static_cast<int32_t>(i);
    }
    return -1;
}

// The parameter's terminal; -1 also for a terminal of the other direction.
static int32_t TerminalOf(const VICallParam& param, const TDImpPtr& pane) {
    // A negative index means that the parameter is given by name.
    if (param.index < 0)
        return FindConnectorParamByName(pane, param.name,
                                        param.isOutput ? TerminalDirection::kOutput : TerminalDirection::kInput);
    const auto index = static_cast<uint32_t>(param.index);
    return index < pane.NumElts() && FunctionEltHas(pane, index, kPtabOutput) == param.isOutput ? param.index : -1;
}

// Must run while the caller is claimed, as it writes straight into the caller's values. An error
// can leave some inputs already converted, so the call must not be started then.
static MgErr GiveInputs(const VIRef& ref, ProxyCaller& caller, const VICallParams& params) {
    const VirtualInstrument* const vi = ref.VI();
    if (!vi) return kErrNoVIRef;
    const TDImpPtr pane = vi->Settings().conPaneType;
    // Outputs begin as given and inputs as not given. An input's mark changes below only once its
    // value has been converted, so inputs that are left out stay marked as missing.
    for (int32_t i = 0; i < caller.Terminals(); i++)
        caller.SetGiven(i, FunctionEltHas(pane, static_cast<uint32_t>(i), kPtabOutput));
    for (const VICallParam& param : params.all) {
        const int32_t terminal = TerminalOf(param, pane);
        if (terminal < 0) {
            DbgMsg(kDWarn) << "Call Instrument: Param " << param.name.c_str() << " not found";
            return kErrBadArg;
        }
        void* const value = caller.Value(terminal);
        // The terminal has been looked up before this, so a wrong name or index is refused even
        // for a parameter that carries no data.
        if (param.isOutput || !param.data || !value) continue;
        if (const MgErr err = param.type.CopyDataConvert(caller.Type(terminal), param.data, value)) return err;
        caller.SetGiven(terminal, true);
    }
    return kErrNone;
}

// m_ref is declared before m_caller and so holds the reference first. If the claim fails, m_caller
// stays null and the destructor doesn't end a call that belongs to someone else.
VIRefCall::VIRefCall(VIRef& ref) : m_ref(&ref), m_caller(VIRefs::BeginOwnCall(ref) ? ref.Caller() : nullptr) {}
VIRefCall::~VIRefCall() {
    if (m_caller) VIRefs::EndOwnCall(*m_ref);
}
void AbortVIRefCall(VIRef& ref) {
    if (VIRefs::IsInOwnCall(ref)) ref.Caller()->Abort();
}

// err: that of the call, which has ended.
static MgErr TakeResults(VIRef& ref, const ProxyCaller& caller, const VICallParams& params, MgErr err) {
    // The error kept in the reference is asked for only when the call itself reports none, so the
    // call's own error has precedence.
    if (!err) err = ref.TakeCallError();
    // The VI is looked up again, because it may have gone during the call. Without its pane the
    // outputs can't be matched, and the call counts as aborted.
    const VirtualInstrument* const vi = ref.VI();
    if (err || !vi) return err ? err : MgErr{kErrCallAborted};
    for (const VICallParam& param : params.all) {
        if (!param.isOutput || !param.data) continue;
        const int32_t terminal = TerminalOf(param, vi->Settings().conPaneType);
        const void* const value = terminal < 0 ? nullptr : caller.Value(terminal);
        // Converts in the opposite direction to GiveInputs, from the terminal's type to the
        // parameter's. The first failure ends the loop, and outputs before it keep their new
        // values.
        if (value) err = caller.Type(terminal).CopyDataConvert(param.type, value, param.data);
        if (err) return err;
    }
    return kErrNone;
}

MgErr CallVIRefWithParams(VIRef& ref, const VICallParams& params) {
    if (ref.GetReservation() != VIRef::kForCalls || !ref.Caller()) return kErrBadArg;
    // Lives until the return value has been worked out, so no other call can claim the caller
    // before the results are copied.
    const VIRefCall call(ref);
    ProxyCaller* const caller = call.Caller();
    if (!caller) return kErrNotInThisState;
    const MgErr err = GiveInputs(ref, *caller, params);
    return err ? err : TakeResults(ref, *caller, params, caller->CallAsRoot());
}

namespace {

// What a started call needs until its end. params is a reference, not a copy: the parameters and
// the places their data pointers lead to must outlive the call. call is optional so that the
// caller can be given back before the rest is destroyed.
struct StartedCall {
    StartedCall(VIRef& its, const VICallParams& values, std::function<void(MgErr err)> atEnd)
        : ref(&its), params(values), ended(std::move(atEnd)), call(its) {}
    const Held<VIRef> ref;
    const VICallParams& params;
    const std::function<void(MgErr err)> ended;
    std::optional<VIRefCall> call;
};

// On the thread on which the call ends.
void StartedCallEnds(ProxyCaller* caller, MgErr err, void* call) {
    auto* const its = static_cast<StartedCall*>(call);
    // The results must be copied before the claim is dropped, since the next call may overwrite
    // the caller's values.
    err = TakeResults(*its->ref, *caller, its->params, err);
    its->call.reset();  // whoever is told may start the next one
    // Ownership comes back to a unique_ptr here, so the StartedCall is deleted after ended
    // returns.
    PostWork([its, err] { std::unique_ptr<StartedCall>(its)->ended(err); });
}

}  // namespace

MgErr StartVIRefCall(VIRef& ref, const VICallParams& params, std::function<void(MgErr err)> ended) {
    if (ref.GetReservation() != VIRef::kForCalls || !ref.Caller()) return kErrBadArg;
    auto started = std::make_unique<StartedCall>(ref, params, std::move(ended));
    ProxyCaller* const caller = started->call->Caller();
    if (!caller) return kErrNotInThisState;
    MgErr err = GiveInputs(ref, *caller, params);
    // If this or GiveInputs fails, started still owns the object: its destruction gives the caller
    // back, and ended isn't called.
    if (!err) err = caller->Start(StartedCallEnds, started.get());
    if (!err) static_cast<void>(started.release());  // belongs to its end
    return err;
}

MgErr CallVIRef(uint32_t viRef, uint32_t options, const VICallParams& params) {
    const Held<VIRef> ref = ResolveVIRef(viRef);
    VirtualInstrument* const vi = ref && ref->IsOpen() ? ref->VI() : nullptr;
    if (!vi) return kErrBadArg;
    const bool isDialog = options & (kCallAsDialog | kCallIsModal);
    if (isDialog)
        if (const MgErr err = LoadPanelHeap(*vi)) return err;
    // The window's style, which is saved with the VI, is put back after the call.
    const uint16_t style = vi->windowKind;
    std::optional<AutoSuspendAllNonModalInput> suspended;
    if (isDialog) {
        // The conditional is worked out before the |=: a modal call adds both styles, a plain
        // dialog only kModalStyle.
        vi->windowKind |= options & kCallIsModal ? kModalStyle | kFrontModalStyle : kModalStyle;
        SetVIWindowState(vi->GetFPHeap(), kRefreshLook);
        if (options & kCallIsModal) suspended.emplace();
    }
    const VIRef::Reservation before = ref->GetReservation();
    MgErr err = ref->SetReservation(VIRef::kForCalls);
    if (!err) {
        err = CallVIRefWithParams(*ref, params);
        // The reservation goes back only if it was changed, so a reference that was already
        // reserved for calls stays so.
        if (before != VIRef::kForCalls) ref->SetReservation(before);
    }
    suspended.reset();
    // The VI may have left memory during the call, so the reference is asked again before vi is
    // touched. The panel's heap is checked separately for the same reason.
    if (isDialog && ref->VI()) {
        vi->windowKind = style;
        if (vi->GetFPHeap()) SetVIWindowState(vi->GetFPHeap(), kRefreshLook);
    }
    return err;
}

MgErr CallVIByPath(Path path, uint32_t options, const VICallParams& params, uint32_t application) {
    const Held<AppRefCore> its = ResolveQXAppRef(application);
    if (!its) return kErrNoAppRef;
    OpenRequest request;
    request.open = kOpenTrusted;
    request.application = application;
    if (const MgErr err = its->OpenVIRefByPath(path, request)) return err;
    const uint32_t refnum = request.ref->refnum;
    const MgErr err = CallVIRef(refnum, options, params);
    // The reference was opened for this one call and is released whether or not the call
    // succeeded.
    VIRefRelease(refnum);
    return err;
}

MgErr StartVIRefCallWithCallback(VIRef& ref, const VICallParams& params, AsyncRef::Callback callback, void* userData) {
    ProxyCallerAsyncRef* const request = ref.CallOfCaller();
    if (ref.GetReservation() != VIRef::kForCalls || !request) return kErrBadArg;
    // Take comes first because a call still under way uses the same terminals, callback and
    // userData. Once it succeeds, each failure has to give the caller back: here for the inputs,
    // and within Start for the start.
    if (const MgErr err = request->Take()) return err;
    if (const MgErr err = GiveInputs(ref, *ref.Caller(), params)) {
        request->GiveBack();
        return err;
    }
    request->callback = callback;
    request->userData = userData;
    return request->Start();
}

// Sets the values one by one and then runs the VI. If a value fails, those before it stay set and
// the VI isn't run.
MgErr CallVIAsynchronously(VIRef& ref, const VICallParams& params, bool waits, bool closes, AsyncRef** pending) {
    constexpr uint32_t kSetControlValue = 1051, kRun = 1003;
    if (!ref.owner) return kErrNoVIRef;
    const auto invoke = [&](uint32_t id, PropEntry* parameters, int32_t count, AsyncRef** request) {
        MethodRequest method;
        method.id = id;
        method.parameters = parameters;
        method.count = count;
        method.pending = request;
        return ref.owner->VIDoMethod(ref, method);
    };
    for (const VICallParam& param : params.all) {
        if (param.index >= 0) {
            DbgMsg(kDWarnInternal) << "CallVIAsynchronously does not yet support supplying parameters by index; "
                                      "implement it if you need it.";
            return kErrBadArg;
        }
        if (param.isOutput)
            DbgMsg(kDWarn) << "It doesn't make sense to supply output parameters for an asynchronous VI call, but "
                              "whatever...";
        // Only missing data skips a parameter. An output with data is warned about above and then
        // set like an input.
        if (!param.data) continue;
        AutoDSHandle<LStrHandle> name(StdStringToLStrHandle(param.name));
        QxVariant* value = nullptr;
        MgErr err = QxVariantSetContents(&value, param.data, &param.type);
        // The arguments begin at entry 1, and entry 0 is left as it is. SetControlValue in
        // ControlValues.cpp reads them in this order: the name at 1, the value at 2.
        PropEntry entries[3];
        entries[1].type = GetStringTDR();
        entries[1].data = name.Var();
        entries[2].type = GetVariantTDR();
        entries[2].data = &value;
        if (!err) err = invoke(kSetControlValue, entries, 3, nullptr);
        // Empties the variant on failure too, before the error is returned.
        QxVariantSetToEmpty(&value);
        if (err) return err;
    }
    uint8_t options[] = {waits, closes};
    PropEntry entries[3];
    for (int32_t i = 0; i < 2; i++) {
        entries[i + 1].type = GetBooleanTDR();
        entries[i + 1].data = &options[i];
    }
    return invoke(kRun, entries, 3, pending);
}

// Parameters that are kept for later calls.

namespace {

struct Registered {
    std::mutex mutex;  // held while a function changes the values
    std::set<RegisteredVICallParams*> all;
};
Registered& TheRegistered() {
    // The registry is never deleted, so a RegisteredVICallParams that is destroyed while the
    // program exits can still lock it.
    static Registered& registered = *new Registered;
    return registered;
}

}  // namespace

// Keeps the rule that an object is in the set exactly while m_params isn't null, which is why
// ForEachRegisteredParams doesn't check for null. The old parameters are deleted under the lock,
// so no walk can be using them.
void RegisteredVICallParams::Assign(VICallParams* params) {
    Registered& registered = TheRegistered();
    const std::lock_guard lock(registered.mutex);
    delete std::exchange(m_params, params);
    if (params)
        registered.all.insert(this);
    else
        registered.all.erase(this);
}
// The mutex is held during the calls and isn't recursive, so function must not assign or destroy
// registered parameters. An error doesn't stop the walk; the first one is returned.
MgErr ForEachRegisteredParams(MgErr (*function)(TDImpPtr& type, void* data, void* argument), void* argument) {
    Registered& registered = TheRegistered();
    const std::lock_guard lock(registered.mutex);
    MgErr result = kErrNone;
    for (const RegisteredVICallParams* const one : registered.all) {
        if (one->m_params->all.empty()) continue;
        VICallParam& first = one->m_params->all.front();
        const MgErr err = function(first.type, first.data, argument);
        if (!result) result = err;
    }
    return result;
}

// Each parameter takes three variable arguments: a Pascal string for the name, an old type
// descriptor and a pointer to the data. Inputs come first: with inputs 1 and outputs 2, i = 0 is
// the input, and 1 and 2 are the outputs.
MgErr CallInstrument(Path path, uint32_t options, int32_t inputs, int32_t outputs, ...) {
    constexpr uint32_t kOldTypes = 0x22308000;
    if (inputs < 0 || outputs < 0) return kErrBadArg;
    va_list arguments;
    va_start(arguments, outputs);
    MgErr err = TryMgErr([&]() -> MgErr {
        const Held<AppRefCore> application = ResolveQXAppRef(UINT32_MAX);
        if (!application) return kErrNoAppRef;
        VICallParams params;
        for (int32_t i = 0; i < inputs + outputs; i++) {
            // Each va_arg stands in its own statement, or alone in one, because the order of
            // reading must match the order of the arguments.
            const std::string name = PStrToStdString(va_arg(arguments, ConstPStr));
            const TDImpPtr type = ConvertOldTDToTDR(va_arg(arguments, const void*), application->context, kOldTypes);
            params.all.push_back({name, -1, i >= inputs, type, va_arg(arguments, void*)});
        }
        return CallVIByPath(path, options, params);
    });
    va_end(arguments);
    return err;
}
