/*
 * Reads and writes the values of a VI's controls, which are found by index or by name, and carries
 * out the methods that do so through a VI reference. A NamedControl is first bound by Find, which
 * fixes its type and where its value lives; Read, Write and their variant and flat forms rely on
 * that. The value lives either in the panel's own data or in the program's data space, and a null
 * m_info stands for the panel. The methods take their arguments by position from the request, with
 * the answer usually at 0 and the name at 1. A cache of names, shared by all lookups, speeds up
 * repeated ones for the same VI.
 */
#include "server/ControlValues.h"

#include <algorithm>
#include <cstring>
#include <unordered_map>

#include "UDClass/ClassDataVisitor.h"
#include "data/DataManager.h"
#include "execsupp/qxerrors.h"
#include "execsys/DataSpace.h"
#include "heapobjs/FPDCO.h"
#include "heapobjs/OHExtension.h"
#include "server/VIMethodsPriv.h"
#include "tdcore/QxVariant.h"
#include "tdcore/SharedTDs.h"
#include "typedesc/OldTD.h"
#include "vi/FPDCODataInterface.h"
#include "vi/Notifications.h"
#include "vi/VI.h"

namespace {

// The allowed differences between a type and that of a control.
constexpr uint32_t kAsForCalls = 0xA1000028;

// Type names are Pascal strings: the first byte is the length and the text follows it.
std::string NameOf(const TDImpPtr& type) {
    const ConstPStr name = type.GetName();
    return {reinterpret_cast<const char*>(name) + 1, name[0]};
}
// Compares without building a string. The length is a single byte, so a name of more than 255
// characters matches nothing.
bool HasName(const TDImpPtr& type, const std::string& name) {
    const ConstPStr own = type.GetName();
    return own[0] == name.size() && !std::memcmp(own + 1, name.data(), name.size());
}
// The index of each control by its name, for the VI that was last asked for. It may be out of date: so the control at
// that index is checked, and if it has another name, all controls are searched.
struct {
    const VirtualInstrument* vi = nullptr;  // only for comparisons
    std::unordered_map<std::string, int32_t> places;
} gNames;

}  // namespace

bool PanelHasValues(const VirtualInstrument& vi) {
    return vi.GetInstrState() & viValuesOutsideProgram && vi.FPData().IsInitialised();
}

// After an error the object may hold a mixture of the old and the new control, so it must not be
// used until another Find succeeds.
MgErr NamedControl::Find(DSHeader* program, int32_t index) {
    m_program = program;
    m_index = index;
    const FPDCODataInterface& panel = program->vi->FPData();
    if (PanelHasValues(*program->vi)) {
        // Read and Write take the null as the sign to use the panel's data.
        m_info = nullptr;
        if (!panel.GetDCORecord(index)) return kErrNoSuchIndex;
        m_type = panel.GetDCOData(index);
        return kErrNone;
    }
    m_info = GetFPDCOInfo(program, index);
    if (!m_info) return kErrNoSuchIndex;
    m_type = DCOValueType(program, *m_info);
    return kErrNone;
}
MgErr NamedControl::Find(DSHeader* program, const std::string& name, std::string* errorText, const TDImpPtr& expected) {
    if (name.empty()) {
        *errorText = "no name provided";
        return kErrBadArg;
    }
    const int32_t count = PanelHasValues(*program->vi) ? program->vi->FPData().GetCount() : program->nDCOs;
    const auto known = gNames.vi == program->vi ? gNames.places.find(name) : gNames.places.end();
    // A remembered index is only a hint: it must still lead to a control, and that control must
    // still bear the name. This also catches a different VI that has come to lie at the same
    // address.
    bool isFound = known != gNames.places.end() && !Find(program, known->second) && HasName(m_type, name);
    if (!isFound) {
        gNames.vi = program->vi;
        gNames.places.clear();
        int32_t place = -1;
        // Goes on after a match, so that the cache gets the names of all controls that can be
        // found, not just those up to this one.
        for (int32_t i = 0; i < count; i++) {
            if (Find(program, i)) continue;
            gNames.places.emplace(NameOf(m_type), i);  // the first control with a name counts
            if (place < 0 && HasName(m_type, name)) place = i;
        }
        // The loop has left this object at the last control it tried, so it is bound again to the
        // one that matched.
        isFound = place >= 0 && !Find(program, place);
    }
    // CmpTD gives zero when the types agree within the allowed differences. An empty expected type
    // accepts any control.
    if (isFound && (!expected || !m_type.CmpTD(expected, kAsForCalls))) return kErrNone;
    *errorText = "\"" + name + (isFound ? "\" type descriptor does not match" : "\" not found");
    return kErrBadArg;
}

MgErr NamedControl::Read(void* value, bool isDefault) const {
    // Default values are read from the panel's record even when the current value lives in the
    // data space.
    if (m_info && !isDefault) return ReadDCOTransferData(m_program, m_index, value, kReadAlways, nullptr, nullptr);
    const FPDCOData* const record = m_program->vi->FPData().GetDCORecord(m_index);
    return record ? QXDataPtr{m_type, value}.CopyFrom(isDefault ? record->defaultValue : record->operate)
                  : MgErr{kErrNoSuchIndex};
}
MgErr NamedControl::ReadVariant(QxVariant** holder, bool isDefault) const {
    MgErr err = kErrNone;
    // The value is read into a local copy of the control's type, which must be initialised before
    // Read can copy into it.
    QXLocalValue value(m_type, &err);
    if (!err) err = value.InitDefault();
    if (!err) err = Read(value.data, isDefault);
    if (err) return err;
    // A control that is itself a variant has its content copied; otherwise the answer would be a
    // variant within a variant.
    return m_type.IsVariant() ? QxVariant::CopyInto(*static_cast<QxVariant**>(value.data), holder)
                              : QxVariant::SetTypedValueInHolder(value.data, m_type, holder);
}
// Either part can be left out: with flat null no value is read, and with type null no descriptor
// is made.
MgErr NamedControl::ReadFlat(void* flat, UHandle* type) const {
    if (flat) {
        MgErr err = kErrNone;
        QXLocalValue value(m_type, &err);
        if (!err) err = value.InitDefault();
        if (!err) err = Read(value.data);
        if (!err) err = FlattenToLStrHandle(static_cast<LStrHandle*>(flat), m_type, value.data);
        if (err) return err;
    }
    return type ? TDRToOldTDHandle(m_type, type, false) : MgErr{kErrNone};
}

MgErr NamedControl::Write(const void* value) const {
    VirtualInstrument* const vi = m_program->vi;
    const MgErr err = m_info ? WriteQXGlobal(m_program, m_index, value, nullptr, nullptr)
                             : vi->FPData().SetOperateDataPtr(m_index, {m_type, const_cast<void*>(value)});
    // Sent only after a successful write, so listeners don't hear of a change that didn't happen.
    if (!err) BroadcastNotification(VINotificationEvent(kDCOOperateValueChanged, vi, uint32_t(m_index), true));
    return err;
}
MgErr NamedControl::WriteVariant(const QxVariant& from) const {
    MgErr err = kErrNone;
    QXLocalValue value(m_type, &err);
    if (!err) err = value.InitDefault();
    // The reverse of ReadVariant: a variant control receives the variant itself, any other control
    // the content converted to its type.
    if (!err)
        err = m_type.IsVariant() ? QxVariant::CopyInto(&from, static_cast<QxVariant**>(value.data))
                                 : from.GetContents(value.data, m_type);
    return err ? err : Write(value.data);
}

// Methods for values.

namespace {

// Finds the control that parameter 1 of these methods names.
MgErr FindNamed(const VIRef& ref, MethodRequest& request, NamedControl* control, const TDImpPtr& expected = {}) {
    const DataSpace* const target = ref.Target();
    if (!target) return kErrBadArg;
    return control->Find(target->Header(), MethodParameters(request).Text(1), &request.errorText, expected);
}

MgErr GiveVariant(const VIRef& ref, MethodRequest& request, bool isDefault) {
    QxVariant** const answer = MethodParameters(request).VariantHolder(0);
    // Without a place for the answer there is nothing to do, and the method succeeds without even
    // looking up the name.
    if (!answer) return kErrNone;
    NamedControl control;
    const MgErr err = FindNamed(ref, request, &control);
    return err ? err : control.ReadVariant(answer, isDefault);
}

// Gives a name and a value for each control, or for each indicator, in the order of the panel.
template <class Give>
MgErr GiveAll(const VIRef& ref, MethodRequest& request, Give give) {
    const MethodParameters given(request);
    const QXDataPtr answer = given.Value(0);
    if (!answer.data) return kErrNone;
    const DataSpace* const target = ref.Target();
    VirtualInstrument* const vi = ref.TargetVI();
    if (!target) return kErrBadArg;
    // The order and the kind of the controls are taken from the panel's heap, so the panel has to
    // be present first.
    if (MgErr err = EnsurePanel(*vi)) return err;
    const ObjList* const controls = ControllersOf(vi->GetFPHeap());
    std::vector<NamedControl> found;
    for (int32_t i = 0; controls && i < controls->count; i++) {
        const BasicObject* const one = controls->At(i);
        NamedControl control;
        // Parameter 1 true selects controls and false selects indicators: for an indicator the
        // flag is true, and true != true leaves it out. A position whose control can't be bound is
        // passed over.
        if (one && bool(one->objFlags & kObjIndicator) != given.Bool(1) && !control.Find(target->Header(), i))
            found.push_back(control);
    }
    // The controls are collected first so that the array can be sized once and its elements match
    // found one to one. With none found it becomes empty.
    if (MgErr err = QXDataPtr(answer).SetArraySize(int32_t(found.size()))) return err;
    for (size_t i = 0; i < found.size(); i++) {
        const QXDataPtr one = answer.Element(int32_t(i));
        MgErr err = one.Element(0).SetString(NameOf(found[i].Type()));
        // An error ends the method, and the elements before it stay filled.
        if (!err) err = give(found[i], one);
        if (err) return err;
    }
    return kErrNone;
}

// Goes from a value to the part with the name: an element of a cluster, or the first element of an array.
MgErr EnterNamed(const std::string& name, QXDataPtr* value) {
    if (value->type.IsArray()) {
        const QXDataPtr first = value->ArrayElementPtr();
        if (!first.data || value->ArrayElementCount() < 1) return kErrBadArg;
        *value = first;
        return name.empty() || NameOf(value->type) == name ? MgErr{kErrNone} : MgErr{kErrBadArg};
    }
    if (!(value->type.IsCluster() || value->type.IsMeasureData()) || name.empty()) return kErrBadArg;
    for (int32_t i = 0;; i++) {
        const QXDataPtr element = value->Element(i);
        // The end of the cluster shows as an element without data; this is what ends the loop for
        // a name that isn't there.
        if (!element.data) return kErrBadArg;
        if (NameOf(element.type) != name) continue;
        *value = element;
        return kErrNone;
    }
    return kErrBadArg;
}

}  // namespace

MgErr SetFlatValue(VIRef& ref, MethodRequest& request) {
    const MethodParameters given(request);
    const auto* const typeText = given.Numbers(2, sizeof(int16_t));
    const QXDataPtr text = given.Value(3, GetStringTDR());
    if (!typeText || !*typeText || !text.data || !text.type.IsString()) return kErrBadArg;
    TDImpPtr type;
    if (MgErr err = OldTDHandleToTDR(*typeText, &type, ContextOfVI(ref.VI()))) return err;
    NamedControl control;
    // The descriptor that came with the text must fit the control before anything is unpacked. The
    // text is then read with the control's own type, since Write expects a value of that type.
    if (MgErr err = FindNamed(ref, request, &control, type)) return err;
    MgErr err = kErrNone;
    QXLocalValue value(control.Type(), &err);
    if (!err) err = value.InitDefault();
    if (!err) err = UnflattenFromLStrHandleTD(*static_cast<const LStrHandle*>(text.data), control.Type(), value.data);
    return err ? err : control.Write(value.data);
}
MgErr SetControlValue(VIRef& ref, MethodRequest& request) {
    const QxVariant* const value = MethodParameters(request).Variant(2);
    if (!value) return kErrBadArg;
    NamedControl control;
    const MgErr err = FindNamed(ref, request, &control);
    return err ? err : control.WriteVariant(*value);
}

MgErr GetFlatValue(VIRef& ref, MethodRequest& request) {
    const MethodParameters given(request);
    if (!given.Has(0) && !given.Has(2)) return kErrNone;
    NamedControl control;
    const MgErr err = FindNamed(ref, request, &control);
    if (err) return err;
    const QXDataPtr flat = given.Value(0, GetStringTDR());
    if (flat.data && !flat.type.IsString()) return kErrBadArg;
    // If only the type was asked for, flat.data is null and ReadFlat skips the value.
    return control.ReadFlat(flat.data, given.Numbers(2, sizeof(int16_t)));
}
MgErr GetControlValue(VIRef& ref, MethodRequest& request) {
    return GiveVariant(ref, request, false);
}
MgErr GetDefaultValue(VIRef& ref, MethodRequest& request) {
    return GiveVariant(ref, request, true);
}
MgErr GetValueType(VIRef& ref, MethodRequest& request) {
    QxVariant** const answer = MethodParameters(request).VariantHolder(0);
    if (!answer) return kErrNone;
    NamedControl control;
    const MgErr err = FindNamed(ref, request, &control);
    // The value isn't read: a null pointer is passed along with the control's type.
    return err ? err : QxVariant::SetTypedValueInHolder(nullptr, control.Type(), answer);
}
MgErr GetControlIndex(VIRef& ref, MethodRequest& request) {
    const MethodParameters given(request);
    if (!given.Has(0)) return kErrNone;
    NamedControl control;
    const MgErr err = FindNamed(ref, request, &control);
    if (!err) given.Give(0, control.Index());
    return err;
}

MgErr GetAllFlatValues(VIRef& ref, MethodRequest& request) {
    return GiveAll(ref, request, [](const NamedControl& control, const QXDataPtr& to) {
        // Each element of the answer is a cluster: GiveAll has filled in the name at 0, and the
        // type and the flattened value follow.
        const QXDataPtr type = to.Element(1), flat = to.Element(2);
        if (!IsArrayOfNumbers(type.type, sizeof(int16_t)) || !flat.type.IsString()) return MgErr{kErrBadArg};
        return control.ReadFlat(flat.data, static_cast<UHandle*>(type.data));
    });
}
MgErr GetAllValues(VIRef& ref, MethodRequest& request) {
    return GiveAll(ref, request, [](const NamedControl& control, const QXDataPtr& to) {
        const QXDataPtr value = to.Element(1);
        return value.type.IsVariant() ? control.ReadVariant(static_cast<QxVariant**>(value.data)) : MgErr{kErrBadArg};
    });
}

MgErr GetValueByPath(VIRef& ref, MethodRequest& request) {
    const MethodParameters given(request);
    QxVariant** const answer = given.VariantHolder(0);
    if (!answer) return kErrNone;
    const QXDataPtr path = given.Value(1);
    const DataSpace* const target = ref.Target();
    // A path that isn't an array counts as having no steps and is refused like an empty one.
    const int64_t steps = path.data && path.type.IsArray() ? path.ArrayElementCount() : 0;
    if (steps < 1 || !target) return kErrBadArg;
    const auto nameAt = [&](int64_t i) {
        std::string name;
        path.Element(int32_t(i)).GetString(&name);
        return name;
    };
    NamedControl control;
    if (MgErr err = control.Find(target->Header(), nameAt(0), &request.errorText)) return err;
    MgErr err = kErrNone;
    QXLocalValue value(control.Type(), &err);
    if (!err) err = value.InitDefault();
    if (!err) err = control.Read(value.data);
    // found points into value's data and doesn't own it, so value has to live until the answer has
    // been copied.
    QXDataPtr found = value;
    // Step 0 was the control itself. For the path "List", "", "x", step 1 enters the first element
    // of the array List, and step 2 its element x.
    for (int64_t i = 1; i < steps && !err; i++) err = EnterNamed(nameAt(i), &found);
    // The result is ignored on purpose: for an empty array EnterNamed fails without moving found,
    // and the empty array itself is the answer.
    if (!err && found.type.IsArray()) EnterNamed({}, &found);  // an array stands for its first element here
    if (err) return err;
    if (ContainsPlaceholderData(found.type, found.data)) return kErrClassOfValueMissing;
    return found.type.IsVariant() ? QxVariant::CopyInto(*static_cast<QxVariant**>(found.data), answer)
                                  : QxVariant::SetTypedValueInHolder(found.data, found.type, answer);
}
