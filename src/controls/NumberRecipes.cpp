// How numbers come by their value and their range when they take the place of others, or have another type.
#include <algorithm>
#include <bit>
#include <cmath>

#include "controls/DataRanges.h"
#include "controls/Slide.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/PreserveData.h"
#include "heapobjs/UnitLabels.h"
#include "qxrt/Numerics.h"
#include "tdcore/TDContainer.h"

// The units of both numbers. False: nothing is to be converted, as they have the same dimension. Without a unit label a
// value stays as it is.
static bool GetUnitConversionParams(const BasicObject* source, const BasicObject* number, CompiledUnit* from,
                                    CompiledUnit* to) {
    constexpr uint32_t kOtherUnits = 0x800;
    const TDImpPtr sourceType = SingleNumberType(source), type = SingleNumberType(number);
    if (!(type.CmpTD(sourceType, kCmpTellLosses) & kOtherUnits)) return false;
    FindUnitLabel(source, sourceType, from);
    FindUnitLabel(number, type, to);
    return true;
}

// The range.

// Converts a value so that the same number shows in the other unit.
static double InOtherUnit(double value, const CompiledUnit& from, const CompiledUnit& to) {
    ConvertUnitValue(&value, false, &value, kNumDouble, from);
    ConvertUnitValue(&value, true, &value, kNumDouble, to);
    return value;
}
// Copies one item of the range. A limit at the end of its type's range becomes the end of the new type's.
static void CopyNumPrivData(StdNumeric::RangeItem which, const QXDataPtr& from, const QXDataPtr& to,
                            const CompiledUnit& fromUnit, const CompiledUnit& toUnit) {
    if (!from.data || !to.data) return;
    double least, most, leastTo, mostTo;
    NumericTypeRange(from.type, &least, &most);
    NumericTypeRange(to.type, &leastTo, &mostTo);
    const auto old = double(NumberAt(from.type, from.data));
    double value = InOtherUnit(old, fromUnit, toUnit);
    if (to.type.IsInteger() && !from.type.IsInteger()) value = std::ceil(value);
    if (which == StdNumeric::kMinimum && (old == least || to.type.HasEnum())) value = leastTo;
    if (which == StdNumeric::kMaximum && (old == most || to.type.HasEnum())) value = mostTo;
    if (which == StdNumeric::kIncrement && to.type.HasEnum()) value = 0;
    StoreNumber(to.type, std::clamp(value, leastTo, mostTo), to.data);
}
MgErr StdNumeric::CopyPrivateData(DDO* source) {
    if (!source->IsKindOf(kNumericClass) || source->heap->kind != kPanelHeap || heap->kind != kPanelHeap)
        return kErrNone;
    const auto* const from = static_cast<const StdNumeric*>(source);
    const TDImpPtr type = SingleNumberType(this), sourceType = SingleNumberType(from);
    if (!from->minMaxInc || !sourceType.CmpTD(type, kCmpIgnoreTypedefs)) return CopyRange(*from);
    if (const MgErr err = MakeRange()) return err;
    CompiledUnit unit, sourceUnit;
    GetUnitConversionParams(from, this, &sourceUnit, &unit);
    for (const RangeItem item : {kMinimum, kMaximum, kIncrement}) {
        if (item == kIncrement) unit.offset = sourceUnit.offset = 0;
        CopyNumPrivData(item, from->GetRangeItem(item), GetRangeItem(item), sourceUnit, unit);
    }
    return kErrNone;
}

// Recipes for the value of a number. A slide has a number for each thumb.

namespace {

struct SetDstDataFromPt_DMInstruction final : DataManagerRecipeInstruction {  // gives a new thumb its number
    SetDstDataFromPt_DMInstruction(const StdSlide* of, TDImpPtr as, Point at)
        : slide(of), type(std::move(as)), place(at) {}
    MgErr Interpret(DataManagerRecipe& recipe) override {
        if (recipe.destination) StoreNumber(type, slide->ValueAtPoint(place), recipe.destination);
        return kErrNone;
    }
    const StdSlide* const slide;
    const TDImpPtr type;
    const Point place;
};

}  // namespace

static int32_t NumericEltCount(const TDImpPtr& type) {
    return type.IsCluster() ? int32_t(type.NumElts()) : 1;
}
// The place of the thumb that was removed.
static int32_t FindRemovedThumb(const StdNumeric* number, const StdNumeric* source) {
    for (int32_t i = 0; Part* const display = FindPart(source, kValueDisplayPart, i); i++)
        if (!number->partsList || ObjListSearch(number->partsList, display) < 0) return i;
    return NumericEltCount(ObjGetTDR(source)) - 1;
}
DataManagerRecipe* StdNumeric::OpDefDataRecipe(RecipeKind kind) {
    constexpr uint32_t kHasNewText = 0x8000000;  // the text isn't in the value yet
    BasicObject* source = nullptr;
    const OpDefCopy how = GetOpDefCopyParameters(this, &source);
    const TDImpPtr type = ObjGetTDR(this);
    const bool isTyped =
        objFlags & kHasNewText && (HasSource(how) || (how == OpDefCopy::kNoTransact && kind == kOperateData));
    if (!isTyped && (!HasSource(how) || !source->IsKindOf(kNumericClass))) return DDO::OpDefDataRecipe(kind);
    auto recipe = std::make_unique<DataManagerRecipe>();
    if (isTyped) {
        objFlags &= ~kHasNewText;
        if (type.HasEnum()) return nullptr;
        recipe->Add<TextToNum_DMInstruction>(this, source ? ObjGetTDR(source) : type, type);
        return recipe.release();
    }
    const TDImpPtr number = SingleNumberType(this), sourceNumber = SingleNumberType(source), from = ObjGetTDR(source);
    CompiledUnit unit, sourceUnit;
    const bool hasNewUnit = GetUnitConversionParams(source, this, &sourceUnit, &unit);
    const int32_t count = NumericEltCount(type), before = NumericEltCount(from);
    const bool isOther = how == OpDefCopy::kNewType && before > count;
    const int32_t removed = isOther ? FindRemovedThumb(this, static_cast<const StdNumeric*>(source)) : before;
    for (int32_t i = 0; i < count; i++) {
        const int32_t old = i < removed ? i : i + 1;
        const int32_t sourceOffset = old < before ? old * int32_t(sourceNumber.DataSize()) : 0;
        const int32_t offset = i * int32_t(number.DataSize());
        const TransactInfo thumb = GetTransactInfo(FindPart(this, kThumbPart, i));
        recipe->Add<BumpSourceDestPtrs_DMInstruction>(sourceOffset, offset);
        if (old < before && hasNewUnit)
            recipe->Add<UnitConvert_DMInstruction>(sourceNumber, number, sourceUnit, unit);
        else if (old < before)
            recipe->Add<CopyConvertNum_DMInstruction>(sourceNumber, number);
        else if (thumb.extra && IsKindOf(kSlideClass))
            recipe->Add<SetDstDataFromPt_DMInstruction>(static_cast<const StdSlide*>(this), number,
                                                        std::bit_cast<Point>(uint32_t(thumb.extra)));
        recipe->Add<BumpSourceDestPtrs_DMInstruction>(-sourceOffset, -offset);
    }
    if (kind == kOperateData) recipe->Add<UpdateDDOFromData_DMInstruction>(this);
    return recipe.release();
}
