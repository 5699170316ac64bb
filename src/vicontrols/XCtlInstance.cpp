#include "vicontrols/XCtlInstance.h"

#include <algorithm>
#include <list>

#include "abilities/AbilityTypes.h"
#include "mgcore/DebugStream.h"
#include "mgcore/QXExcept.h"
#include "mgcore/StringUtils.h"
#include "server/CallVI.h"
#include "tdcore/QualifiedName.h"
#include "tdcore/TDFunction.h"
#include "vi/VIKinds.h"
#include "vi/VISet.h"
#include "vi/VISettings.h"
#include "vicontrols/DIdereda.h"

XCtlInstance::~XCtlInstance() {
    for (const Held<XCtlRequest>& request : requests) request->End(kErrNoObject);
    for (const Held<XCtlRequest>& request : shown) request->End(kErrNone);
    state.Dispose();
}

void XCtlRequest::UserCancel() {
    m_isCancelled = true;
    if (std::exchange(callback, nullptr)) Release();  // releases the reference of the one who waited
}

// The values of a call. They belong to the request, as the program and the control may be gone when the call ends.
struct XCtlRequest::Call {
    VirtualInstrument* vi = nullptr;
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
            data.push_back(value ? value->data : nullptr);
            continue;
        }
        if (!param.type) return false;
        QXLocalValue& place = values->emplace_back(param.type);
        if (param.binding == AbilityParam::kContainer) FillContainerState(control, place);
        if (param.binding == AbilityParam::kState && !param.isOutput && place.CopyFrom(its.state)) return false;
        data.push_back(place.data);
    }
    return role.ConstructCallParams(data, params);
}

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
    own.push_back(answer);
    for (const MethodSignature::Pair& pair : signature.pairs)
        if (!isUsual(pair.input) && !isUsual(pair.output)) own.push_back(pair);
    for (int32_t i = 0; i < m_count; i++) {
        const PropEntry& entry = m_entries[i];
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
    return code ? code : MgErr{kErrBadArg};
}

MgErr XCtlRequest::Run(const KeptObject& kept, bool* isSlow) {
    *isSlow = false;
    DIdereda* control = WithLibrary(kept);
    if (!control) return kErrNoObject;
    if (!IsWanted()) return kErrCallAborted;
    Call call;
    if (const MgErr err = Prepare(*control, &call)) return err;
    const std::shared_ptr<GInterface> interface = control->instance->interface;  // kept while its VI runs
    MgErr err = interface->CallVI(*call.vi, call.params);
    if (!err) err = TakeError(call.error);
    control = WithLibrary(kept);
    if (control && !err && control->instance->state.type.IsSame(call.stateOut.type)) {
        err = control->instance->state.CopyFrom(call.stateOut);
        if (!call.reads) control->TellFacade(DIdereda::kNewLook);
        *isSlow = call.isSlow && control->viRefnum;
    }
    for (const auto& [value, entry] : call.answers)
        if (!err && IsWanted()) err = value.type.CopyData(value.data, m_entries[entry].data);
    return err;
}

// Requests of programs.

bool DIdereda::HasInLibrary(const BasicObject* object, uint32_t id) {
    return id > INT32_MAX && ObjClassId(object) == kDIderedaClass;
}
static bool BelongsTo(const VirtualInstrument* vi, const LinkObj& library) {
    const QualifiedName& whole = library.GetIdentity().GetQualifiedName();
    if (!IsValidVI(vi) || vi->Identity().GetContext() != library.GetIdentity().GetContext()) return false;
    const QualifiedName& names = vi->Identity().GetQualifiedName();
    return names.Size() > whole.Size() && names.StartsWithSameNames(whole, whole.Size());
}
MgErr DIdereda::AskLibrary(const VirtualInstrument* program, uint32_t id, PropEntry* entries, int32_t count,
                           bool isMethod, AsyncRef** pending, std::string* errorText) {
    if (!instance || instance->library.IsBroken()) return kErrNoObjectProperty;
    if (instance->isCalled && BelongsTo(program, instance->library))
        return kErrNotInThisState;  // the program and the control would wait for each other
    const auto request = Held<XCtlRequest>::Adopt(new XCtlRequest(nullptr, id, entries, count, isMethod));
    if (pending) {
        instance->requests.push_back(request);
        if (!Schedule()) {
            instance->requests.pop_back();
            return kErrNoMemory;
        }
        request->AddRef();  // for the one who waits
        *pending = request.get();
        return kErrInProgress;
    }
    if (instance->isCalled) return kErrNotInThisState;
    const KeptObject kept(this);
    bool isSlow = false;
    instance->isCalled = true;
    Initialise();
    const MgErr err = request->Run(kept, &isSlow);
    *errorText = request->errorText;
    if (DIdereda* const control = WithLibrary(kept)) {
        control->instance->isCalled = false;
        control->TellFacade(0);
    }
    return err;
}
