/*
 * Carries a value from one memory place to another while its type, unit, size or number of
 * dimensions changes. InterpretRecipe hands the recipe to its instructions one by one, and they
 * share its two pointers: some instructions move the pointers, others read and write where they
 * point. The order of instructions therefore matters, and a recipe leaves its pointers where the
 * last instruction put them. A called recipe gets copies of the caller's pointers. An error stops
 * the run but undoes nothing that earlier instructions have written.
 */
#include "heapobjs/DataRecipes.h"

#include <algorithm>
#include <cstring>

#include "execsupp/TextResults.h"
#include "heapobjs/DDO.h"
#include "heapobjs/DisplayText.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/MultiLabel.h"
#include "heapobjs/ObjectData.h"
#include "heapobjs/ObjectQueries.h"
#include "heapobjs/UnitLabels.h"
#include "qxrt/Numerics.h"
#include "tdcore/QXDataPtr.h"
#include "tdcore/TDContainer.h"
#include "tdcore/TDDataType.h"
#include "tdcore/TDNumeric.h"

static MgErr Refuse(const char* why) {
    DbgMsg(kDWarn) << why;
    return kErrBadArg;
}
// Tests only the recipe's two pointers. A handle stored at either place may still be null, so the
// array instructions test that on their own.
static bool HasBoth(const DataManagerRecipe& recipe) {
    return recipe.source && recipe.destination;
}

void DataManagerRecipe::AddInstruction(std::unique_ptr<DataManagerRecipeInstruction> instruction) {
    m_instructions.push_back(std::move(instruction));
}
// Takes ownership of the raw pointer here. Null adds no instruction at all.
void DataManagerRecipe::Call(DataManagerRecipe* recipe) {
    if (recipe) Add<CallSubRecipe_DMInstruction>(std::unique_ptr<DataManagerRecipe>(recipe));
}
MgErr DataManagerRecipe::InterpretRecipe() {
    for (const auto& instruction : m_instructions) {
        if (const MgErr err = instruction->Interpret(*this)) return err;
    }
    return kErrNone;
}

// True when one instruction converts the elements: arrays of numbers are then converted as a whole.
bool LoopOfSourceNumElts_DMRecipe::ConvertsOnly(const TDImpPtr& from, const TDImpPtr& to) const {
    // The instructions must be exactly a conversion and then a bump, both fitting the element
    // types. For 8-byte to 4-byte floats the bump has to be (8, 4): the run conversion gets no
    // strides, so a loop that skips bytes must go element by element.
    if (m_instructions.size() != 2 || !from.BasicNumericCode() || !to.BasicNumericCode()) return false;
    const auto* const convert = dynamic_cast<const CopyConvertNum_DMInstruction*>(m_instructions[0].get());
    const auto* const bump = dynamic_cast<const BumpSourceDestPtrs_DMInstruction*>(m_instructions[1].get());
    return convert && bump && convert->sourceType.BasicNumericCode() == from.BasicNumericCode() &&
           convert->destinationType.BasicNumericCode() == to.BasicNumericCode() &&
           bump->sourceBytes == int32_t(from.DataSize()) && bump->destinationBytes == int32_t(to.DataSize());
}
MgErr LoopOfSourceNumElts_DMRecipe::InterpretRecipe() {
    if (!HasBoth(*this)) return Refuse("a loop over no array");
    if (m_sourceArray.NumDims() != m_destinationArray.NumDims())
        return Refuse("a loop cannot handle dimensionality changes");
    const QXDataPtr from{m_sourceArray, const_cast<uint8_t*>(source)}, to{m_destinationArray, destination};
    // The destination isn't resized here. With 5 source elements and room for 3, three are
    // converted, so an instruction that sets the size has to come before the loop.
    const int64_t count = std::min(from.ArrayElementCount(), to.ArrayElementCount());
    if (count <= 0) return kErrNone;
    const QXArrayDataPtr first = from.ArrayElementPtr(), firstTo = to.ArrayElementPtr();
    if (!first.data || !firstTo.data) return kErrNone;
    // The recipe's own pointers don't move on this path.
    if (ConvertsOnly(first.type, firstTo.type)) {
        ConvertNumericRunByTDR(first.type, first.data, firstTo.type, firstTo.data, size_t(count));
        return kErrNone;
    }
    // From here on, the pointers refer to elements and no longer to the arrays. They must be set
    // again before another run, as CallSubRecipe_DMInstruction does at each call.
    source = static_cast<const uint8_t*>(first.data);
    destination = static_cast<uint8_t*>(firstTo.data);
    for (int64_t i = 0; i < count; i++) {
        // The base class runs the instruction list once, for one element.
        if (const MgErr err = DataManagerRecipe::InterpretRecipe()) return err;
    }
    return kErrNone;
}

MgErr AssignSrcPtr_DMInstruction::Interpret(DataManagerRecipe& recipe) {
    recipe.source = static_cast<const uint8_t*>(pointer);
    return kErrNone;
}
MgErr AssignDestPtr_DMInstruction::Interpret(DataManagerRecipe& recipe) {
    recipe.destination = static_cast<uint8_t*>(pointer);
    return kErrNone;
}
MgErr BumpSourceDestPtrs_DMInstruction::Interpret(DataManagerRecipe& recipe) {
    recipe.source += sourceBytes;
    recipe.destination += destinationBytes;
    return kErrNone;
}
MgErr CallSubRecipe_DMInstruction::Interpret(DataManagerRecipe& caller) {
    if (!recipe) return kErrNone;
    // The caller's pointers stay where they are, however far the called recipe moves its own. The
    // caller needs its own bump to get past this value.
    recipe->source = caller.source;
    recipe->destination = caller.destination;
    return recipe->InterpretRecipe();
}

MgErr CopySourceToDest_DMInstruction::Interpret(DataManagerRecipe& recipe) {
    return type.CopyData(recipe.source, recipe.destination, 0, context);
}
MgErr CopyConvertNum_DMInstruction::Interpret(DataManagerRecipe& recipe) {
    return sourceType.CopyDataConvert(destinationType, recipe.source, recipe.destination);
}
MgErr UnitConvert_DMInstruction::Interpret(DataManagerRecipe& recipe) {
    const int32_t from = PlainNumericCode(sourceType.TypeCode()), to = PlainNumericCode(destinationType.TypeCode());
    if (!HasBoth(recipe) || !from || !to) return Refuse("units of what is no number");
    // The value is converted in the widest type, since the shown number may have a fraction where the value is an
    // integer.
    const bool isComplex = sourceType.IsComplex() || destinationType.IsComplex();
    // Two doubles have room for a complex value; a real one uses only the first.
    const int32_t wide = isComplex ? kNumComplexDouble : kNumDouble;
    double value[2] = {};
    ConvertNum(from, recipe.source, wide, value);
    // The stored value becomes the number shown in the old unit, and that number is then taken as
    // one in the new unit. If metres are stored, 2000 shown as 2 km becomes 2 for a label in m,
    // and 2 is stored.
    ConvertUnitValue(value, false, value, wide, sourceUnit);
    ConvertUnitValue(value, true, value, wide, destinationUnit);
    ConvertNum(wide, value, to, recipe.destination);
    return kErrNone;
}
MgErr AllocDefDst_DMInstruction::Interpret(DataManagerRecipe& recipe) {
    if (!recipe.destination) return Refuse("Missing destination pointer");
    return type.ShapeCode() ? type.ResetToDefaultData(recipe.destination) : MgErr{kErrNone};
}

static int64_t ElementsOf(const int32_t* sizes, uint32_t dimensions) {  // the number of elements; -1: too many
    int64_t count = 1;
    for (uint32_t i = 0; i < dimensions; i++) {
        // Testing after each factor keeps the product within 64 bits, since both factors are at
        // most INT32_MAX. 65536 x 65536 is 4294967296, which gives -1.
        if (sizes[i] < 0 || (count *= sizes[i]) > INT32_MAX) return -1;
    }
    return count;
}
MgErr SzDstHFrSrcNElts_DMInstruction::Interpret(DataManagerRecipe& recipe) {
    const uint32_t dims = arrayType.NumDims();
    if (!HasBoth(recipe) || !dims || arrayType.IsArrayInterface()) return Refuse("the size of what is no array");
    UHandle from;
    std::memcpy(&from, recipe.source, sizeof from);
    auto* const to = reinterpret_cast<UHandle*>(recipe.destination);
    std::vector<int32_t> sizes(dims);
    // An array's data starts with one int32 size per dimension. A null source handle leaves all
    // sizes 0, which makes the destination empty.
    if (from) std::memcpy(sizes.data(), *from, dims * sizeof(int32_t));
    for (uint32_t i = 0; i < dims; i++) {  // some array types have fixed or bounded dimensions
        const int32_t code = arrayType.DimSize(i);
        // -1 means no bound. Otherwise the low 31 bits are the bound: 10 source elements with a
        // bound of 4 give 4.
        if (code != -1) sizes[i] = std::min(sizes[i], code & INT32_MAX);
    }
    const int64_t count = ElementsOf(sizes.data(), dims);
    if (count < 0) return kErrNoMemory;
    // An empty array may be a null handle, so nothing needs allocating. An existing handle goes
    // on, to have its sizes set to 0.
    if (!count && !*to) return kErrNone;
    if (const MgErr err = SetArraySizeFromTDR(GetEltTDRFromContainer(arrayType), int32_t(dims), to, count, true))
        return err;
    // The resizing got only the total, such as 6, so the sizes 2 and 3 of the single dimensions
    // are written here.
    if (*to) std::memcpy(**to, sizes.data(), dims * sizeof(int32_t));
    return kErrNone;
}
MgErr CallAdjArrDimsSrcToDst_DMInstruction::Interpret(DataManagerRecipe& recipe) {
    const uint32_t dims = sourceType.NumDims(), destinationDims = destinationType.NumDims();
    if (!HasBoth(recipe) || !dims || !destinationDims || sourceType.IsArrayInterface())
        return Refuse("the dimensions of what is no array");
    UHandle from;
    std::memcpy(&from, recipe.source, sizeof from);
    // A null source leaves the destination as it is.
    if (!from) return kErrNone;
    // Describes the source's elements in an array with the destination's number of dimensions,
    // which is what the copy becomes once it is adjusted.
    const TDImpPtr adjusted = sourceType.StrippedCopy();
    if (const MgErr err = adjusted.SetNumDims(destinationDims)) return err;
    UHandle copy = nullptr;
    // The dimensions are changed in a copy, so the source keeps its shape.
    MgErr err = sourceType.CopyData(recipe.source, &copy);
    if (!err) err = AdjustArrayDims(sourceType, &copy, dims, destinationDims);
    if (err) {
        sourceType.DeflateDataEx(&copy, true);
        return err;
    }
    // A failed conversion isn't reported: the destination gets its default, and the recipe goes on
    // unless that fails too.
    if (adjusted.CopyDataConvert(destinationType, &copy, recipe.destination))
        err = destinationType.ResetToDefaultData(recipe.destination);
    // The copy has the new number of dimensions now, so it must be released with the adjusted
    // type, not with sourceType.
    adjusted.DeflateDataEx(&copy, true);
    return err;
}

MgErr TextToNum_DMInstruction::Interpret(DataManagerRecipe& recipe) {
    Part* const part = FindPart(control, kNumberTextPart);
    // A control without a numeric text has nothing to read, which is no error.
    if (!ObjIsKindOf(part, kNumericLabelClass)) return kErrNone;
    if (!recipe.destination || !destinationType.IsNumeric()) return Refuse("a text for what is no number");
    const auto* const text = static_cast<const NumericLabel*>(part);
    const std::string_view format = text->format ? TextOf(text->format) : "%0.2f";
    QXLocalValue old(destinationType), typed(destinationType);
    MgErr err = recipe.source ? sourceType.CopyDataConvert(destinationType, recipe.source, old.data)
                              : destinationType.CopyData(recipe.destination, old.data);
    // The text is read into a temporary value, so unreadable text leaves the destination
    // untouched. It isn't an error either.
    if (!err && !ScanDataFromDisplay(format, TextOf(text->GetText()), destinationType, old.data, typed.data, text))
        err = destinationType.CopyData(typed.data, recipe.destination);
    // Runs after unreadable text too, so the control shows the value that it really has.
    return err ? err : UpdateDDOFromData_DMInstruction(control).Interpret(recipe);
}
MgErr CopyPrivateData_DMInstruction::Interpret(DataManagerRecipe&) {
    // This source is the instruction's own member, a control; the recipe's pointers play no part.
    return control->CopyPrivateData(source);
}
MgErr UpdateDDOFromData_DMInstruction::Interpret(DataManagerRecipe&) {
    // A control inside an array isn't updated here.
    if (!FindOwningArray(control)) oUpdate(control, 0);
    return kErrNone;
}
