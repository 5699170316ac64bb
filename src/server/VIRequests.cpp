/*
 * Answers requests to VIs by looking up their number in one of two constant tables, whose rows
 * pair it with flags and a handler. Callers can ask for the flags first; DoVIMethod and
 * AccessVIProperty then call the handler. Method handlers take parameters by position, and those
 * that read something put the answer into parameter 0. A run that is waited for outlives its
 * request: RunVI leaves a VIRun in request.pending, and cleanup procedures of the VI finish it
 * later. Handlers for control values find the control by name and pass the value through a
 * temporary of its type.
 */
#include "server/VIRequests.h"

#include <algorithm>
#include <cstring>
#include <iterator>

#include "editor/osupport.h"
#include "execsys/CleanupProcs.h"
#include "execsys/DataSpace.h"
#include "execsys/PanelTransfer.h"
#include "execsys/Resets.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/PropCall.h"
#include "mgcore/PathRef.h"
#include "panel/PanelOpening.h"
#include "qxrt/References.h"
#include "server/CallRequest.h"
#include "server/ServerTexts.h"
#include "tdcore/QxVariant.h"
#include "tdcore/SharedTDs.h"
#include "vi/VI.h"
#include "vi/VISettings.h"
#include "windows/EventQueue.h"

namespace {

constexpr MgErr kErrBroken = 1003;

// Values.

bool TakeBool(const MethodRequest& request, int32_t parameter, bool usual) {
    const void* const data = parameter < request.count ? request.parameters[parameter].data : nullptr;
    return data ? *static_cast<const uint8_t*>(data) != 0 : usual;
}
// A missing parameter gives the same empty text as an empty string, so callers can't tell them
// apart.
std::string TakeText(const MethodRequest& request, int32_t parameter) {
    const void* const data = parameter < request.count ? request.parameters[parameter].data : nullptr;
    std::string text;
    if (data) QXDataPtr{GetStringTDR(), const_cast<void*>(data)}.GetString(&text);
    return text;
}
// Null means that the parameter was left out; for an answer, that nobody wants it.
void* DataOf(const MethodRequest& request, int32_t parameter) {
    return parameter < request.count ? request.parameters[parameter].data : nullptr;
}

// A run that somebody waits for, or with which the reference ends.
class VIRun final : public AsyncRef {
public:
    VIRun(const VIRef& ref, bool closesRef) : AsyncRef(ref.owner.get()), refnum(ref.refnum), m_closesRef(closesRef) {}
    const char* GetClassName() const override { return "ThisAppVIMethAsyncRef"; }

    // Both procedures are registered before Go, so that even a very short run finds them. On
    // success the reference added here belongs to HasEnded; on an error this method drops it
    // itself.
    MgErr Start(VirtualInstrument& vi) {
        // Before it starts: it may end at once.
        AddRef();
        MgErr err = SetCleanupProcForVI(&vi, HasEnded, this, kCleanOnIdle);
        if (!err) err = SetCleanupProcForVI(&vi, WasAborted, this, kCleanOnReset);
        if (!err) err = vi.Execution().Go();
        if (!err) return kErrNone;
        // Reached whichever of the three steps failed. HasEnded must not come any more, since the
        // reference it would adopt is released below.
        SetCleanupProcForVI(&vi, HasEnded, this, kCleanRemove);
        SetCleanupProcForVI(&vi, WasAborted, this, kCleanRemove);
        Release();
        return err;
    }
    // A number and not a pointer: the reference may be closed while the VI runs, and HasEnded then
    // finds that it no longer resolves.
    const uint32_t refnum;

private:
    // Only takes a note; HasEnded reads it to choose between success and kErrCallAborted.
    static void WasAborted(void* self) { static_cast<VIRun*>(self)->m_wasAborted = true; }
    static void HasEnded(void* self) {
        // Takes over the reference that Start added, without counting it again, so the run may be
        // deleted when this function returns.
        const auto its = Held<VIRun>::Adopt(static_cast<VIRun*>(self));
        std::string text;
        const Held<VIRef> ref = ResolveVIRef(its->refnum);
        if (ref) ref->ClearFlags(VIRef::kStartedRun);
        if (ref && ref->VI()) {
            SetCleanupProcForVI(ref->VI(), WasAborted, self, kCleanRemove);
            if (its->m_wasAborted) AddServerText(&text, kTextAborted, GetVIDisplayName(ref->VI()));
        }
        its->Finish(its->m_wasAborted ? MgErr{kErrCallAborted} : MgErr{kErrNone}, text);
        // Comes after Finish, so that the result is handed over before the release of the
        // reference is posted.
        if (its->m_closesRef) PostVIRefRelease(its->refnum);
    }
    const bool m_closesRef;
    bool m_wasAborted = false;
};

// Parameter 1 tells whether to wait, parameter 2 whether the reference closes with the run.
// Without parameters it waits and leaves the reference open. With false and true it returns
// kErrNone as soon as the VI has started, and HasEnded closes the reference later.
MgErr RunVI(VIRef& ref, MethodRequest& request) {
    VirtualInstrument& vi = *ref.TargetVI();
    const bool waits = TakeBool(request, 1, true), closesRef = TakeBool(request, 2, false);
    const auto fail = [&](MgErr err) {
        AddServerText(&request.errorText, kTextPathNotOpened, GetVIDisplayName(&vi));
        return err;
    };
    if (!vi.GetExecState()) return fail(kErrBroken);
    // Nothing has to happen at the end of such a run, so it needs no VIRun.
    if (!waits && !closesRef) {
        const MgErr err = vi.Execution().Go();
        return err ? fail(err) : err;
    }
    if (waits && !request.pending) return kErrBadArg;  // nobody would hear of the end
    // This holder's share ends with the function. Start's share lasts until HasEnded, and the one
    // added below goes along with request.pending.
    const auto run = Held<VIRun>::Adopt(new VIRun(ref, closesRef));
    if (const MgErr err = run->Start(vi)) return fail(err);
    if (!waits) return kErrNone;
    ref.SetFlags(VIRef::kStartedRun);
    run->AddRef();  // for who waits
    *request.pending = run.get();
    return kErrInProgress;
}

// When Abort answers zero, nothing is left to do. Otherwise a call made through this reference is
// cancelled instead, and without such a call the answer is kErrVIIsBusy.
MgErr AbortVI(VIRef& ref, MethodRequest&) {
    VirtualInstrument& vi = *ref.VI();
    if (!vi.Execution().Abort()) return kErrNone;
    ProxyCallerAsyncRef* const call = ref.CallOfCaller();
    if (!call) return kErrVIIsBusy;
    call->UserCancel();
    return kErrNone;
}

// The values of controls, by their names.

struct NamedControl {
    // The index in info counts within this program, so the two must be used together.
    DSHeader* program = nullptr;
    const FPDCOInfo* info = nullptr;
    TDImpPtr type;
};
// The name is a Pascal string: its first byte is the length and the text follows. For "Gain" that
// byte is 4, and the four bytes after it are copied.
std::string NameOf(const TDImpPtr& type) {
    const ConstPStr name = type.GetName();
    return {reinterpret_cast<const char*>(name) + 1, name[0]};
}
// Takes the name from parameter 1 and compares it exactly, case included. If several controls
// share a name, the first by index wins. Each failure is kErrBadArg; only the error text tells
// them apart.
MgErr FindControlByName(const VIRef& ref, MethodRequest& request, NamedControl* control) {
    const std::string name = TakeText(request, 1);
    const DataSpace* const target = ref.Target();
    control->program = target ? target->Header() : nullptr;
    if (name.empty() || !control->program) {
        request.errorText = name.empty() ? "no name provided" : "";
        return kErrBadArg;
    }
    // The list has no count here: it ends at the first index for which there is no info.
    for (int32_t i = 0; const FPDCOInfo* const info = GetFPDCOInfo(control->program, i); i++) {
        const TDImpPtr& type = DCOValueType(control->program, *info);
        if (NameOf(type) != name) continue;
        control->info = info;
        control->type = type;
        return kErrNone;
    }
    request.errorText = "\"" + name + "\" not found";
    return kErrBadArg;
}

// The new value is first built in a temporary of the control's type, so one that doesn't fit fails
// before anything is written to the control.
MgErr SetControlValue(VIRef& ref, MethodRequest& request) {
    const auto* const holder = static_cast<QxVariant* const*>(DataOf(request, 2));
    if (!holder || !*holder) return kErrBadArg;
    NamedControl control;
    if (const MgErr err = FindControlByName(ref, request, &control)) return err;
    MgErr err = kErrNone;
    // The constructor reports its failure through err, which is why each step below asks for it
    // first.
    QXLocalValue value(control.type, &err);
    if (!err) err = value.InitDefault();
    if (!err)
        err = control.type.IsVariant() ? QxVariant::CopyInto(*holder, static_cast<QxVariant**>(value.data))
                                       : (*holder)->GetContents(value.data, control.type);
    return err ? err : WriteQXGlobal(control.program, control.info->index, value.data, nullptr, nullptr);
}
MgErr ReadControl(VIRef& ref, MethodRequest& request, bool isDefault) {
    auto* const holder = static_cast<QxVariant**>(DataOf(request, 0));
    // Without a place for the answer this succeeds at once, even if no control has that name.
    if (!holder) return kErrNone;
    NamedControl control;
    if (const MgErr err = FindControlByName(ref, request, &control)) return err;
    MgErr err = kErrNone;
    QXLocalValue value(control.type, &err);
    if (!err) err = value.InitDefault();
    if (!err && isDefault) {
        // A control without stored default data answers with the default of its type, which
        // InitDefault has already set.
        const void* const usual = DCODefaultData(control.program, *control.info);
        if (usual) err = control.type.CopyData(usual, value.data);
    } else if (!err) {
        err = ReadDCOTransferData(control.program, control.info->index, value.data, kReadAlways, nullptr, nullptr);
    }
    if (err) return err;
    // A value that is itself a variant is copied as it is; wrapping it would give a variant within
    // a variant.
    return control.type.IsVariant() ? QxVariant::CopyInto(*static_cast<QxVariant**>(value.data), holder)
                                    : QxVariant::SetTypedValueInHolder(value.data, control.type, holder);
}
MgErr GetControlValue(VIRef& ref, MethodRequest& request) {
    return ReadControl(ref, request, false);
}
MgErr GetDefaultValue(VIRef& ref, MethodRequest& request) {
    return ReadControl(ref, request, true);
}
// The name is looked up even if nobody wants the answer, so an unknown one is an error here,
// unlike in ReadControl.
MgErr GetControlIndex(VIRef& ref, MethodRequest& request) {
    NamedControl control;
    if (const MgErr err = FindControlByName(ref, request, &control)) return err;
    if (void* const answer = DataOf(request, 0)) QXDataPtr{GetInt32TDR(), answer}.SetInt32(control.info->index);
    return kErrNone;
}

struct Method {
    uint32_t id, flags;
    MgErr (*run)(VIRef& ref, MethodRequest& request);
};
// A new method needs only a row here. The numbers must differ, since the search stops at the first
// match; two numbers may share a handler, as 1003 and 1127 do.
constexpr Method kMethods[] = {
    {1003, kRequestNeedsPanel, RunVI}, {1004, 0, AbortVI},
    {1051, 0, SetControlValue},        {1052, 0, GetControlValue},
    {1127, kRequestNeedsPanel, RunVI}, {1130, 0, GetDefaultValue},
    {1191, 0, GetControlIndex},
};
const Method* FindMethod(uint32_t id) {
    const Method* const found =
        std::find_if(std::begin(kMethods), std::end(kMethods), [id](const Method& one) { return one.id == id; });
    return found == std::end(kMethods) ? nullptr : found;
}

// Properties.

constexpr MgErr kErrReadOnly = 1029;

MgErr GiveText(PropEntry& entry, const std::string& text) {
    return QXDataPtr{entry.type ? entry.type : GetStringTDR(), entry.data}.SetString(text);
}
// The cast keeps the bits, so a refnum with its top bit set arrives unchanged in a 32-bit entry.
MgErr GiveNumber(PropEntry& entry, uint32_t number) {
    QXDataPtr{entry.type ? entry.type : GetUInt32TDR(), entry.data}.SetInt32(static_cast<int32_t>(number));
    return kErrNone;
}
// Writes a single byte and doesn't look at entry.type, unlike the two above.
MgErr GiveBool(PropEntry& entry, bool value) {
    *static_cast<uint8_t*>(entry.data) = value;
    return kErrNone;
}
bool IsRead(const PropEntry& entry) {
    return entry.flags & PropEntry::kRead;
}

MgErr NameProperty(VIRef& ref, PropEntry& entry) {
    return IsRead(entry) ? GiveText(entry, GetVIDisplayName(ref.VI())) : kErrReadOnly;
}
MgErr PathProperty(VIRef& ref, PropEntry& entry) {
    if (!IsRead(entry)) return kErrReadOnly;
    const Path own = ref.VI()->Identity().GetPath();
    return PathRef(own).CopyToPath(static_cast<Path*>(entry.data));
}
// When writing, the answer is whatever SetReservation returns.
MgErr ReservationProperty(VIRef& ref, PropEntry& entry) {
    if (IsRead(entry)) return GiveNumber(entry, ref.GetReservation());
    const int32_t wanted = QXDataPtr{entry.type ? entry.type : GetUInt32TDR(), entry.data}.GetInt32();
    return ref.SetReservation(static_cast<VIRef::Reservation>(wanted));
}
MgErr ReentrantProperty(VIRef& ref, PropEntry& entry) {
    return IsRead(entry) ? GiveBool(entry, ref.VI()->IsReentrant()) : kErrReadOnly;
}
MgErr PanelOpenProperty(VIRef& ref, PropEntry& entry) {
    constexpr MgErr kErrNoPanel = 1013;
    VirtualInstrument* const vi = ref.TargetVI();
    ObjectHeap* const heap = vi->GetFPHeap();
    const bool isOpen = heap && HeapGetWindow(heap);
    if (IsRead(entry)) return GiveBool(entry, isOpen);
    const bool opens = *static_cast<const uint8_t*>(entry.data);
    // Asking for the state that the panel already has is no error and changes nothing.
    if (opens == isOpen) return kErrNone;
    if (opens) return OpenFrontPanel(vi, true) ? kErrNone : kErrNoPanel;
    // The heap can't be null here: the panel counts as open only if there is a heap with a window.
    ClosePanel(heap);
    return kErrNone;
}
// Reading gives the display name if the VI has no title of its own.
MgErr TitleProperty(VIRef& ref, PropEntry& entry) {
    VirtualInstrument* const vi = ref.TargetVI();
    if (IsRead(entry)) {
        const ConstPStr own = vi->GetTitle();
        return GiveText(entry,
                        own ? std::string(reinterpret_cast<const char*>(own) + 1, own[0]) : GetVIDisplayName(vi));
    }
    std::string text;
    QXDataPtr{GetStringTDR(), entry.data}.GetString(&text);
    uint8_t title[256];
    // The length has to fit into one byte. Of a text of 300 bytes the first 255 are kept, which
    // fills the array exactly; an empty text gives length 0.
    title[0] = static_cast<uint8_t>(std::min<size_t>(text.size(), 255));
    std::memcpy(title + 1, text.data(), title[0]);
    return SetVITitle(*vi, title);
}
MgErr RefnumProperty(VIRef& ref, PropEntry& entry) {
    return IsRead(entry) ? GiveNumber(entry, ref.refnum) : kErrReadOnly;
}
MgErr ExecStateProperty(VIRef& ref, PropEntry& entry) {
    if (!IsRead(entry)) return kErrReadOnly;
    const uint32_t state = ref.TargetVI()->GetExecState();
    // A reference with kRaisedExecState reports 2 even if the VI itself doesn't run. Otherwise
    // states above kVIIsIdle become 3, and lower ones pass unchanged.
    const bool runs = state & kVIRuns || ref.GetFlags() & VIRef::kRaisedExecState;
    return GiveNumber(entry, runs ? 2 : state > kVIIsIdle ? 3 : state);
}
MgErr KindProperty(VIRef& ref, PropEntry& entry) {
    if (!IsRead(entry)) return kErrReadOnly;
    static constexpr uint8_t kKinds[kVITypes] = {0, 0, 1, 0, 3, 0, 2, 0, 0, 0, 6, 4, 7, 8, 9, 0};
    const uint16_t kind = ref.VI()->GetKind();
    // A kind beyond the table gives 0 and is not looked up.
    return GiveNumber(entry, kind < kVITypes ? kKinds[kind] : 0);
}

struct Property {
    uint32_t id, flags;
    MgErr (*access)(VIRef& ref, PropEntry& entry);
};
// All flags are 0, so no property asks for the panel beforehand; PanelOpenProperty copes with a
// missing heap itself.
constexpr Property kProperties[] = {
    {500, 0, NameProperty},      {501, 0, PathProperty},      {504, 0, ReservationProperty},
    {525, 0, ReentrantProperty}, {534, 0, PanelOpenProperty}, {553, 0, TitleProperty},
    {554, 0, RefnumProperty},    {557, 0, ExecStateProperty}, {562, 0, KindProperty},
};
const Property* FindProperty(uint32_t id) {
    const Property* const found = std::find_if(std::begin(kProperties), std::end(kProperties),
                                               [id](const Property& one) { return one.id == id; });
    return found == std::end(kProperties) ? nullptr : found;
}

}  // namespace

uint32_t VIMethodFlags(uint32_t method) {
    const Method* const found = FindMethod(method);
    return found ? found->flags : UINT32_MAX;
}
uint32_t VIPropertyFlags(uint32_t property) {
    const Property* const found = FindProperty(property);
    return found ? found->flags : UINT32_MAX;
}
// Doesn't look at the flags: what they ask for must be done before the call.
MgErr DoVIMethod(VIRef& ref, MethodRequest& request) {
    const Method* const found = FindMethod(request.id);
    return found ? found->run(ref, request) : MgErr{kErrNotSupported};
}
MgErr AccessVIProperty(VIRef& ref, PropEntry& entry) {
    const Property* const found = FindProperty(entry.id);
    return found ? found->access(ref, entry) : MgErr{kErrNotSupported};
}
