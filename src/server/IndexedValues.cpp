// Reads and writes the values of many controls at once, by the controls' numbers, on the threads of programs.
#include <algorithm>
#include <cstring>

#include "IO/NameProvider.h"
#include "execsupp/qxerrors.h"
#include "execsys/DataSpace.h"
#include "execsys/UIThreadCall.h"
#include "mgcore/QXExcept.h"
#include "mgcore/StringUtils.h"
#include "qxrt/References.h"
#include "qxrt/Types.h"
#include "server/ControlValues.h"
#include "server/ReferencesPriv.h"
#include "server/VisitRefnums.h"
#include "tdcore/QXData.h"
#include "tdcore/QxVariant.h"
#include "typedesc/DSTM.h"

namespace {

// The program with the controls, which stays as long as this object.
class IndexedControls {
public:
    // With kOwnControls the caller's own program is used and nothing is held. Otherwise BeginUse
    // must succeed before m_program is set, so a set m_program tells the destructor that there is
    // a use to end.
    IndexedControls(DSHeader* caller, uint32_t refnum, const ElementRange& indexes, LStrHandle* errorText)
        : m_indexes(indexes), m_refnum(refnum), m_errorText(errorText) {
        if (refnum == kOwnControls) {
            m_program = caller;
            return;
        }
        DataSpace* target = nullptr;
        error = VIRefs::BeginUse(refnum, &target);
        if (error) return;
        m_program = target->Header();
        m_isElsewhere = caller && ContextOfVI(caller->vi) != ContextOfVI(m_program->vi);
    }
    ~IndexedControls() {
        if (m_refnum != kOwnControls && m_program) VIRefs::EndCall(m_refnum);
    }
    IndexedControls(const IndexedControls&) = delete;
    IndexedControls& operator=(const IndexedControls&) = delete;

    // Calls the action for each control, also after errors. Keeps the first error, with a text that names the element.
    template <class Action>
    MgErr ForEach(int32_t count, Action action) {
        // Without a program there is either the error of BeginUse or, for kOwnControls, a null
        // caller, which gives kErrBadArg.
        if (!m_program) return error ? error : MgErr{kErrBadArg};
        const auto all = [&] { return ForEachHere(count, action); };
        // The whole loop goes to the UI thread in one call, rather than one call per control.
        return PanelHasValues(*m_program->vi) ? CallOnUIThread(all) : all();
    }
    static void* ElementOf(const ElementRange& range, int32_t i) {
        // Multiplied in 64 bits: element 70000 at a stride of 40000 bytes lies 2800000000 bytes
        // in, more than an int32_t holds.
        return static_cast<uint8_t*>(range.first) + int64_t{i} * range.strideBytes;
    }

    MgErr error = kErrNone;

private:
    template <class Action>
    MgErr ForEachHere(int32_t count, const Action& action) {
        for (int32_t i = 0; i < count; i++) {
            int32_t index;
            // Copied bytewise, as the stride may put the number at an address that isn't aligned
            // for an int32_t.
            std::memcpy(&index, ElementOf(m_indexes, i), sizeof index);
            NamedControl control;
            MgErr err = control.Find(m_program, index);
            // References are only valid in their own application, and a variant can contain some.
            if (!err && m_isElsewhere && (control.Type().IsVariant() || TypeHoldsObjRefs(control.Type())))
                err = kErrOfAnotherApplication;
            if (!err) err = action(control, i);
            // Later failures are dropped, so the text and the error speak of the same element.
            if (err && !error) NoteFailure(err, i);
        }
        return error;
    }
    void NoteFailure(MgErr err, int32_t element) {
        error = err;
        if (!m_errorText) return;
        uint8_t known[256];
        std::string text;
        // The text starts with its length in one byte, so 256 bytes hold the longest, of 255
        // characters.
        if (GetErrorText(err, known, nullptr)) text.assign(reinterpret_cast<const char*>(known) + 1, known[0]);
        if (text.empty()) text = "failure loading error string!";
        // The place in the list, counted from 0, not the control's number: a failure at the third
        // element puts 2 in place of the first %d.
        if (const size_t place = text.find("%d"); place != std::string::npos)
            text.replace(place, 2, std::to_string(element));
        LStrFromPtr(m_errorText, int32_t(text.size()), reinterpret_cast<const uint8_t*>(text.data()));
    }

    const ElementRange m_indexes;
    const uint32_t m_refnum;
    LStrHandle* const m_errorText;
    DSHeader* m_program = nullptr;
    bool m_isElsewhere = false;
};

// Builds a complete value of the control's type before it writes, so a failed conversion leaves
// the control as it was. A variant for a variant control needs no such value and is passed on
// whole.
MgErr WriteConverted(const NamedControl& control, const QXDataPtr& from) {
    const QxVariant none;
    const QxVariant* variant = nullptr;
    if (from.type.IsVariant()) {
        variant = *static_cast<QxVariant* const*>(from.data);
        // A null holder counts as an empty variant.
        if (!variant) variant = &none;
        if (control.Type().IsVariant()) return control.WriteVariant(*variant);
    } else {  // what a variant would refuse: the value could become another item, or get another unit
        TDImpPtr real;
        uint32_t difference = control.Type().CmpTD(from.type, kCmpTellLosses | kCmpOfValues);
        // The types alone don't settle it here, so the value is looked at, and the refined result
        // replaces the first one.
        if (difference & kTDValueDecides)
            difference = from.type.RefineCmpResult(difference, from.data, control.Type(), &real);
        if (difference & kTDUnconvertible) return kErrCannotConvert;
    }
    MgErr err = kErrNone;
    QXLocalValue value(control.Type(), &err);
    if (!err) err = value.InitDefault();
    if (!err && (variant ? variant->GetContents(value.data, value.type) : value.CopyFrom(from)))
        err = kErrCannotConvert;
    return err ? err : control.Write(value.data);
}

}  // namespace

MgErr SetControlValuesByIndex(DSHeader* program, uint32_t vi, const ElementRange* indexes, const DSTM* types,
                              uint32_t valueIndex, const ElementRange* values, LStrHandle* errorText) {
    if (!indexes || !values || !types) return kErrBadArg;
    const TDImpPtr& type = types->Get(valueIndex).type;
    if (!type) return kErrBadArg;
    return TryMgErr([&] {
        IndexedControls controls(program, vi, *indexes, errorText);
        // The shorter list decides: 5 numbers with 3 values write the first 3 controls. The one
        // type holds for all the values.
        return controls.ForEach(std::min(indexes->count, values->count), [&](const NamedControl& control, int32_t i) {
            return WriteConverted(control, {type, IndexedControls::ElementOf(*values, i)});
        });
    });
}
MgErr GetControlValuesByIndex(DSHeader* program, uint32_t vi, const ElementRange* indexes, UHandle* variants,
                              LStrHandle* errorText) {
    if (!indexes || !variants) return kErrBadArg;
    return TryMgErr([&] {
        IndexedControls controls(program, vi, *indexes, errorText);
        // Checked before the array is resized, so a reference that can't be used leaves the
        // caller's array as it is.
        if (controls.error) return controls.error;
        auto* const to = reinterpret_cast<VariantArrayHandle*>(variants);
        const int32_t count = std::max(0, indexes->count);
        if (const MgErr err = VariantArraySetSize(to, count)) return err;
        // The handle is followed anew for each element, so no pointer into the array is kept from
        // one control to the next.
        return controls.ForEach(
            count, [&](const NamedControl& control, int32_t i) { return control.ReadVariant(&(**to)->elt[i]); });
    });
}
