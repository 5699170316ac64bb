/*
 * Lets programs and dialogs read and edit the network binding of a control. BoundObject leads from
 * the object to the FPDCO whose uid identifies the binding, BindingOf finds the binding, and
 * Change puts a new saved state in its place with a backup. The property functions answer reads
 * directly and hand writes to Write, which edits a copy of the saved state and calls Change only
 * if it differs. Change replaces the DataBinding object, so a pointer to the old one must not be
 * used afterwards.
 */
#include "bindings/BindingProperties.h"

#include <optional>

#include "heapobjs/DocMods.h"
#include "heapobjs/FPDCO.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjNames.h"
#include "heapobjs/ObjectQueries.h"
#include "mgcore/ResourceManager.h"
#include "mgcore/StringUtils.h"
#include "qxrt/Errors.h"
#include "undo/StateBackup.h"
#include "vi/VI.h"

// The access value sits in the two lowest bits of a mode; the bits above them must survive an edit
// of the access.
static constexpr uint32_t kAccessBits = 3, kBindingsChanged = 0x80000004;
static constexpr BindingKind OtherThan(BindingKind kind) {
    return kind == BindingKind::kKelvast ? BindingKind::kVBX : BindingKind::kKelvast;
}

// The object with the binding of a control. Null for parts of controls, and for what lies in clusters or arrays.
static const FPDCO* BoundObject(const BasicObject* object) {
    // An FPDCO is taken as it is and a top-level DDO leads to the one that owns it; everything
    // else ends as null in the last test.
    const BasicObject* owner = object;
    if (ObjIsKindOf(object, kDDOClass)) owner = IsTopLevelDDO(object, true) ? GetOwningFPDCO(object) : nullptr;
    return ObjIsKindOf(owner, kFPDCOClass) ? static_cast<const FPDCO*>(owner) : nullptr;
}
// Null both for objects that can't be bound and for those that aren't. Callers that need different
// errors ask BoundObject first.
static const DataBinding* BindingOf(const BasicObject* object, BindingKind kind) {
    const FPDCO* const bound = BoundObject(object);
    const VirtualInstrument* const vi = bound ? HeapGetVI(bound->heap) : nullptr;
    return vi ? FindBinding(*vi, kind, bound->uid) : nullptr;
}

// get and set keep the VI, the kind and the uid by value and look the binding up at each call,
// because ReplaceBinding makes a new object every time. An empty optional means no binding, as the
// state to return to and as the one wanted.
static void Change(const FPDCO& bound, BindingKind kind, const std::optional<SavedBinding>& wanted) {
    VirtualInstrument* const vi = HeapGetVI(bound.heap);
    const uint32_t uid = bound.uid;
    const auto get = [vi, kind, uid]() -> std::optional<SavedBinding> {
        const DataBinding* const its = FindBinding(*vi, kind, uid);
        return its ? std::optional(its->Saved()) : std::nullopt;
    };
    const auto set = [vi, kind, uid](const std::optional<SavedBinding>& saved) {
        ReplaceBinding(*vi, kind, uid, saved ? &*saved : nullptr);
    };
    if (ChangeWithBackup(vi, get, set, [&] { set(wanted); })) SetHeapDocMod(bound.heap, kBindingsChanged);
}

MgErr BindControl(BasicObject* object, BindingKind kind, const std::string& url, uint32_t access, bool enabled) {
    if (url.empty()) return kErrMissingParameter;
    const FPDCO* const bound = BoundObject(object);
    if (!bound) return kErrControlKind;
    // An access above 3 becomes 0. Access 2 with enabled gives 2 plus the enabled bit of the kind;
    // other flags of an earlier binding are not carried over.
    const uint32_t mode = (access <= kAccessBits ? access : 0) | (enabled ? BitsOf(kind).enabled : 0);
    // The other kind goes first, so the control doesn't hold two bindings at once.
    if (BindingOf(object, OtherThan(kind))) Change(*bound, OtherThan(kind), std::nullopt);
    Change(*bound, kind, SavedBinding{url, {}, mode, bound->GetDCOIndex(), bound->uid});
    return kErrNone;
}
MgErr UnbindControl(BasicObject* object, BindingKind kind) {
    const FPDCO* const bound = BoundObject(object);
    if (!bound) return kErrControlKind;
    // Tested before Change, which would otherwise go through the backup with nothing to remove.
    if (!BindingOf(object, kind)) return kErrNotBound;
    Change(*bound, kind, std::nullopt);
    return kErrNone;
}

// ---- Properties

template <class Edit>
static uint32_t Write(DDO* control, BindingKind kind, PropCall& call, Edit edit) {
    const FPDCO* const bound = BoundObject(control);
    if (!bound) return call.Fail(kErrControlKind);
    const DataBinding* const binding = BindingOf(control, kind);
    if (!binding) return call.Fail(kErrNotBound);
    // The edit works on a copy, so an error leaves the binding untouched. Writing what is already
    // there doesn't mark the document or interrupt the connection.
    SavedBinding wanted = binding->Saved();
    const MgErr err = edit(wanted);
    if (!err && wanted != binding->Saved()) Change(*bound, kind, wanted);
    return err ? call.Fail(err) : 0;
}

uint32_t BindingURL(DDO* control, BindingKind kind, PropCall& call) {
    if (call.IsRead()) {
        const DataBinding* const binding = BindingOf(control, kind);
        // A caller without a place for the value gets success and no text.
        return call.prop->data ? call.Fail(call.Value().SetString(binding ? binding->Saved().url : "")) : 0;
    }
    return Write(control, kind, call, [&](SavedBinding& wanted) -> MgErr {
        if (wanted.mode & kIsSharedVariable && kind == BindingKind::kVBX) return kErrURLOfVariable;
        std::string url;
        if (const MgErr err = call.Value().GetString(&url)) return err;
        // An empty URL is ignored without an error; taking a binding away is the task of
        // UnbindControl.
        if (!url.empty()) wanted.url = url;
        return kErrNone;
    });
}
uint32_t BindingAccess(DDO* control, BindingKind kind, PropCall& call) {
    const DataBinding* const binding = BindingOf(control, kind);
    if (call.IsRead()) return call.Give(binding ? int32_t(binding->Saved().mode & kAccessBits) : 0);
    return Write(control, kind, call, [&](SavedBinding& wanted) -> MgErr {
        const int32_t access = call.TakeInt32();
        // 0 is what an unbound control reads as, and it can't be written.
        if (access < 1 || access > int32_t{kAccessBits}) return kErrBadArg;
        // With mode 7 and access 1, clearing the low bits leaves 4, and the new mode is 5.
        wanted.mode = (wanted.mode & ~kAccessBits) | static_cast<uint32_t>(access);
        return kErrNone;
    });
}
uint32_t BindingFlag(DDO* control, BindingKind kind, uint32_t bit, PropCall& call) {
    const DataBinding* const binding = BindingOf(control, kind);
    if (call.IsRead()) return call.Give(binding && binding->Saved().mode & bit);
    return Write(control, kind, call, [&](SavedBinding& wanted) -> MgErr {
        wanted.mode = call.TakeBool() ? wanted.mode | bit : wanted.mode & ~bit;
        return kErrNone;
    });
}
uint32_t BindingStatus(DDO* control, BindingKind kind, PropCall& call) {
    // The edit changes nothing, so a write only reports whether the control can be bound and is.
    if (!call.IsRead()) return Write(control, kind, call, [](const SavedBinding&) { return MgErr{kErrNone}; });
    const QXDataPtr value = call.Value();
    if (!value.data) return 0;
    const DataBinding* const binding = BindingOf(control, kind);
    uint32_t status = 0;
    std::string text;
    if (const MgErr err = binding ? binding->GetStatus(&status, &text) : MgErr{kErrNone}) return call.Fail(err);
    // The elements are filled by position, number first, so the caller's cluster must have exactly
    // two.
    if (!value.type.IsCluster() || value.ArrayElementCount() != 2) return call.Fail(kErrBadArg);
    value.Element(0).SetInt32(static_cast<int32_t>(status));
    return call.Fail(value.Element(1).SetString(text));
}
uint32_t BindingSignShown(DDO* control, BindingKind kind, PropCall& call) {
    const int32_t sign = kind == BindingKind::kKelvast ? kKelvastSignPart : kVBXSignPart;
    if (call.IsRead()) return call.Give(BindingOf(control, kind) && !PartIsHidden(control, sign));
    // The sign isn't part of SavedBinding, so Write finds the copy unchanged and the binding keeps
    // its connection. Going through Write still refuses controls that aren't bound.
    return Write(control, kind, call, [&](const SavedBinding&) -> MgErr {
        ShowHidePart(control, sign, call.TakeBool());
        return kErrNone;
    });
}
uint32_t BindingVariable(DDO* control, PropCall& call) {
    const DataBinding* const binding = BindingOf(control, BindingKind::kVBX);
    // The variable's name counts only while the flag is set; a binding to a URL reads as an empty
    // name.
    const bool isVariable = binding && binding->Saved().mode & kIsSharedVariable;
    return call.prop->data ? call.Fail(call.Value().SetString(isVariable ? binding->Saved().variable : "")) : 0;
}
uint32_t BindingItemKind(DDO* control, PropCall& call) {
    const DataBinding* const binding = BindingOf(control, BindingKind::kVBX);
    return call.Give(!binding ? 0 : binding->Saved().mode & kIsSharedVariable ? 2 : 1);
}

std::string BindingTip(const BasicObject* sign) {
    // Positions in the list kBindingTexts; kNoStatus follows kUnconnected and is 2.
    enum { kUnconnected = 1, kNoStatus, kNoLibrary = 6 };
    const int32_t part = ObjIsKindOf(sign, kPartClass) ? static_cast<const Part*>(sign)->partID : 0;
    if (!IsBindingSign(part)) return {};
    const DataBinding* const binding =
        BindingOf(sign->owner, part == kKelvastSignPart ? BindingKind::kKelvast : BindingKind::kVBX);
    if (!binding) return {};
    uint32_t status;
    std::string text;
    // Without a status, the text depends on whether an instance of the VI runs: kNoLibrary if one
    // does, otherwise kNoStatus.
    if (binding->GetStatus(&status, &text))
        return GetAppIndString(kBindingTexts, binding->VIRuns() ? kNoLibrary : kNoStatus);
    return text;
}
