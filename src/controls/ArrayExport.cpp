// The elements of an array as text for other programs: a line for each row, with a tab behind each element.
#include "QXManager/TextRecord.h"
#include "controls/Array.h"
#include "controls/ArrayView.h"
#include "controls/DataClipboard.h"
#include "controls/NumberEditing.h"
#include "controls/TextBoxes.h"
#include "execsupp/TextResults.h"
#include "graphs/Scale.h"
#include "heapobjs/DisplayText.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/Label.h"
#include "heapobjs/ObjectProperties.h"
#include "heapobjs/ObjectRefArrays.h"
#include "qxrt/Errors.h"
#include "tables/CellTexts.h"
#include "tdcore/TDArray.h"
#include "windows/Selections.h"

IndexArray::Span IndexArray::ShownSpan(int32_t dimension, int32_t size) {
    const ArrayView& its = View();
    if (!(objFlags & kShowsSelection)) return {0, size};
    return {its.selectionStart[size_t(dimension)], its.selectionEnd[size_t(dimension)]};
}

// How the text shows numbers. Slides have the format of their scale; rings and colour boxes have none.
static std::string_view FormatOfNumbers(const DDO* control, const TDImpPtr& type) {
    if (const NumericLabel* const text = NumberTextOf(control)) return NumberFormatOf(text);
    const Part* const scale = FindPart(control, kScalePart);
    if (ObjIsKindOf(scale, kScaleClass)) return static_cast<const Scale*>(scale)->Format();
    return type.IsInteger() ? "%.0f" : "%0.2f";
}

// What shows the elements, also within a type definition. Null in a damaged panel.
static const DDO* ElementControl(const IndexArray* array) {
    const BasicObject* const its = WithoutTypeDef(array->Element());
    return ObjIsKindOf(its, kDDOClass) ? static_cast<const DDO*>(its) : nullptr;
}

bool CanCopyAsText(const IndexArray* array) {
    const TDImpPtr type = ObjGetTDR(array), elementType = GetEltTDRFromContainer(type);
    const DDO* const its = ElementControl(array);
    if (!its || !type.IsArray() || (!elementType.IsNumeric() && !elementType.IsString())) return false;
    const Label* const text = elementType.IsString() ? TextOfBox(its) : nullptr;
    return !text || !(TGetFlags(text->textRec) & kPasswordText);
}

// With more than two dimensions, only the table at the indices that are shown becomes text.
MgErr IndexArray::DataAsText(std::string* out) {
    out->clear();
    if (!CanCopyAsText(this)) return kErrDataHaveNoText;
    const TDImpPtr elementType = GetEltTDRFromContainer(ObjGetTDR(this));
    const DDO* const its = ElementControl(this);
    const void* const value = owner ? owner->DataPtr(this, kDataShown) : nullptr;
    const bool isNumber = elementType.IsNumeric();
    const std::string format(isNumber ? FormatOfNumbers(its, elementType) : "");
    const UHandle array = value ? *static_cast<const UHandle*>(value) : nullptr;
    if (!array) return kErrNone;

    const auto* const sizes = reinterpret_cast<const int32_t*>(*array);
    const int32_t dimensions = Dimensions();
    const Span columns = ShownSpan(dimensions - 1, sizes[dimensions - 1]);
    const Span rows = dimensions > 1 ? ShownSpan(dimensions - 2, sizes[dimensions - 2]) : Span{0, 1};
    // A selection may reach beyond the elements, but there is no text for billions of empty cells.
    constexpr int64_t kMostCells = INT32_MAX / 8;
    const int64_t width = std::max(columns.end - columns.start, 0), height = std::max(rows.end - rows.start, 0);
    if (height * (width + 1) > kMostCells) return kErrNoMemory;
    std::vector<int64_t> indices(View().first.begin(), View().first.end());
    std::string cell;
    for (int64_t row = rows.start; row < rows.end; row++) {
        if (dimensions > 1) indices[size_t(dimensions) - 2] = row;
        for (int64_t column = columns.start; column < columns.end; column++) {
            indices[size_t(dimensions) - 1] = column;
            const void* const element = ElementAt(value, indices);
            cell.clear();
            if (element && isNumber)
                FormatDataForDisplay(format, elementType, element, its, &cell);
            else if (element)
                cell = TextOf(*static_cast<const LStrHandle*>(element));
            AddCellText(cell, out);
            *out += '\t';
        }
        *out += '\n';
    }
    return kErrNone;
}
MgErr IndexArray::CopyDataAsText() {
    std::string text;
    const MgErr err = DataAsText(&text);
    return err ? err : CopyTextToClipboard(text.empty() ? "\n" : text);
}

static uint32_t ToClipboard(IndexArray* array, MethodCall& call) {
    return call.Fail(array->CopyDataAsText());
}
static constexpr MethodRow kMethods[] = {{0x6338800, By<ToClipboard>}, {0x6338801, RefuseCall<kErrNoSpreadsheet>}};
static const MethodRows gMethods(kArrayRefClass, kMethods);
