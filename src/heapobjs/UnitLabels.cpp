/*
 * Links a number to the unit text beside it. FindUnitLabel climbs from an object through its
 * owners to the nearest unit label and accepts it only if its text fits the units of the type.
 * ConvertUnitValue then applies the scale and offset of such a unit.
 */
#include "heapobjs/UnitLabels.h"

#include <cstring>

#include "execsupp/TextResults.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/LabelEditing.h"
#include "qxrt/Numerics.h"
#include "tdcore/TDAttributes.h"
#include "tdcore/TDImpPtr.h"
#include "tdutils/Units.h"

static Part* FindUnitLabelPart(const BasicObject* object) {
    for (; object; object = object->owner) {
        if (!object->IsKindOf(kGrouperClass)) continue;
        int32_t id = kUnitLabelPart;
        const BasicObject* owner = object;
        const auto* part = static_cast<const Part*>(object);
        // The label of a scale belongs to the scale's owner. It is found by the axis and by the
        // scale's partOrder, so that several scales on one axis keep their own labels.
        if (ObjClassId(object) == kScaleClass && object->owner && object->owner->IsKindOf(kGrouperClass)) {
            id = part->partID == kXScalePart   ? kXUnitLabelPart
                 : part->partID == kYScalePart ? kYUnitLabelPart
                                               : kZUnitLabelPart;
            owner = object->owner;
        }
        if (Part* const label = FindPart(owner, id, id == kUnitLabelPart ? 0 : part->partOrder)) return label;
    }
    return nullptr;
}

Label* FindUnitLabel(const BasicObject* object, const TDImpPtr& type, CompiledUnit* unit) {
    constexpr size_t kLongest = 255;
    Part* const part = type.HasUnits() ? FindUnitLabelPart(object) : nullptr;
    if (!ObjIsKindOf(part, kLabelClass)) return nullptr;
    auto* const label = static_cast<Label*>(part);
    std::string text(TextOf(label->GetText()));
    std::erase(text, '?');  // the mark for unknown units
    if (text.size() > kLongest) return nullptr;
    return UnitTextMatches(text, type.GetUnits()->Units(), unit, nullptr) ? label : nullptr;
}

const std::string& RememberUnitLabelText(const Label* label) {
    static struct {
        const Label* label;  // may have been deleted: only for comparing
        std::string text;
    } edited;
    // The stored text is renewed for another label or while the label is unchanged. Once the edit
    // has set kTextHasChanged, the earlier text stays.
    if (edited.label != label || !(label->objFlags & kTextHasChanged))
        edited = {label, std::string(TextOf(label->GetText()))};
    return edited.text;
}

void ConvertUnitValue(const void* value, bool toBase, void* out, int32_t numberType, const CompiledUnit& unit) {
    const bool isComplex = NumTypeClass(numberType) == kNumClassComplex;
    const int32_t wide = isComplex ? kNumComplexDouble : kNumDouble;
    if (unit.scale == 1 && unit.offset == 0) {  // without conversion to double, which would lose some of 64 bits
        // The two may be the same memory, which memcpy doesn't allow.
        std::memmove(out, value, size_t(NumTypeSize(numberType)));
        return;
    }
    double parts[2];
    ConvertNum(numberType, value, wide, parts);
    // Runs once for a real number and twice for a complex one. With scale 1 and offset 273.15, 20
    // becomes 293.15 in base units, and back.
    for (int32_t i = 0; i <= isComplex; i++)
        parts[i] = toBase ? (parts[i] + unit.offset) * unit.scale : parts[i] / unit.scale - unit.offset;
    ConvertNum(wide, parts, numberType, out);
}
