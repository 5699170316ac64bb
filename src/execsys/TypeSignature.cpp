/*
 * Writes a type as a short text, and puts a prefix before it to name a generated routine for
 * elements of that type. TypeSignature starts a Writer, whose Write and Kind call each other for
 * the types inside arrays, clusters and other containers, so the text nests as the type does.
 * RoutineSignature adds the prefix, and for comparisons also tells whether floats occur anywhere
 * in the element. Types with the same text get the same routine name, so a change of any letter
 * here changes those names.
 */
#include "execsys/TypeSignature.h"

#include <charconv>

#include "tdcore/TDArray.h"
#include "tdcore/TDAttributes.h"
#include "tdcore/TDBlock.h"
#include "tdcore/TDCluster.h"
#include "tdcore/TDFixedPoint.h"
#include "tdcore/TDMeasureDataImp.h"
#include "tdcore/TDQXObjOMId.h"
#include "tdcore/TDRefnumImp.h"
#include "tdcore/TDUDClassInst.h"
#include "tdutils/Units.h"
#include "typedesc/ObjectClasses.h"

namespace {

struct NumericName {
    uint16_t code;
    const char* name;
};
// Searched from front to back by type code, so the order is free. A numeric type that is missing
// here is written as a question mark.
constexpr NumericName kNumerics[] = {
    {kTCInt8, "iB"},           {kTCInt16, "iW"},           {kTCInt32, "iL"},           {kTCInt64, "iQ"},
    {kTCUInt8, "uB"},          {kTCUInt16, "uW"},          {kTCUInt32, "uL"},          {kTCUInt64, "uQ"},
    {kTCFloat32, "fS"},        {kTCFloat64, "fD"},         {kTCFloatExt, "fX"},        {kTCComplex64, "cS"},
    {kTCComplex128, "cD"},     {kTCComplexExt, "cX"},      {kTCEnumUInt8, "eB"},       {kTCEnumUInt16, "eW"},
    {kTCEnumUInt32, "eL"},     {kTCUnitFloat32, "pfS"},    {kTCUnitFloat64, "pfD"},    {kTCUnitFloatExt, "pfX"},
    {kTCUnitComplex64, "pcS"}, {kTCUnitComplex128, "pcD"}, {kTCUnitComplexExt, "pcX"},
};

class Writer {
public:
    explicit Writer(bool withClassNames) : m_withClassNames(withClassNames) {}
    // The suffixes follow the kind in a fixed order: first the number of enum items, then the
    // units. An enum of 16 bits with three items gives eW<3>; the item names don't appear, so
    // enums of equal size look alike. A null type gives N.
    std::string Write(const TDImpPtr& type) {
        if (!type) return "N";
        std::string text = Kind(type);
        if (type.HasEnum()) text += "<" + std::to_string(type.GetEnum()->NumItems()) + ">";
        if (type->HasUnits()) text += ":u{" + UnitsToText(type.GetUnits()->Units()) + "}";
        return text;
    }

private:
    // The first test that holds decides. Where a type can pass more than one, the narrower test
    // must stay before the wider one; the numeric codes come last.
    std::string Kind(const TDImpPtr& type) {
        if (type.IsArray() || type.IsSubArray()) return Array(TDRead<TDArrayBaseImp>(type), type.IsSubArray());
        if (type.IsCluster()) return "{" + Elements(type) + "}";
        if (type.IsSetCollection() || type.IsMapCollection()) return "#{" + Elements(type) + "}";
        if (type.IsAlignmentMarker()) return "!" + Write(GetEltTDRFromContainer(type));
        if (type.IsPtrTo()) return "&" + Write(GetEltTDRFromContainer(type));
        if (type.IsSubString()) return "s";
        if (type.IsString() || type.IsPict() || type.IsTag()) return "S";
        if (type.IsPath()) return "P";
        if (type.IsBooleanU16()) return "b";
        if (type.IsBoolean()) return "B";
        if (type.IsVariant()) return "V";
        if (type.IsVoid()) return "v";
        if (type.IsPtr()) return "*";
        if (type.IsTimestamp()) return "MT";
        if (type.IsDigitalTable()) return "MD";
        if (type.IsDigitalWaveform()) return "WD";
        if (type.IsExpressDynamic()) return "ME";
        // A waveform carries the signature of its element type behind the W: one of 64-bit floats
        // gives WfD.
        if (type.IsAnalogWaveform()) return "W" + Write(TDRead<TDMeasureDataImp>(type)->EltTD());
        // Without class names all classes give the same text, a plain C.
        if (type.IsUDClassInst()) return m_withClassNames ? "C<" + ClassName(type) + ">" : "C";
        if (type.IsAlignedBlock())
            return "ABlk" + std::to_string(type.DataSize()) + "-" + std::to_string(type->Alignment(nullptr));
        if (type.IsFixedPoint()) return FixedPoint(*TDRFixedPoint(type).Get());
        if (type.IsRefnum()) return Refnum(type);
        for (const NumericName& numeric : kNumerics)
            if (numeric.code == type.TypeCode()) return numeric.name;
        return "?";
    }
    std::string Elements(const TDImpPtr& container) {
        // A set has a single element type and isn't read as a list of elements. The others are
        // joined by commas: a cluster of a 32-bit integer and a string gives {iL,S}, an empty one
        // {}.
        if (container.IsSetCollection()) return Write(GetEltTDRFromContainer(container));
        std::string text;
        const TDRMultiContainer elements(container);
        for (const TDImpPtr& element : elements->Elts()) text += (text.empty() ? "" : ",") + Write(element);
        return text;
    }
    std::string Array(const TDRead<TDArrayBaseImp>& array, bool isView) {
        std::string sizes;
        bool areVariable = true;
        // The sizes are collected first, because only after the last dimension is it known whether
        // they are needed. If all are variable they are left out, as in [1,fD]. One that is fixed
        // or bounded makes all appear: two dimensions, the first fixed at 4, give [2(f4,v),iL] for
        // 32-bit integers.
        for (const int32_t size : array->Dims()) {
            areVariable &= size == TDArrayBaseImp::kVariable;
            sizes += sizes.empty() ? "" : ",";
            if (size == TDArrayBaseImp::kVariable)
                sizes += "v";
            else
                sizes += (TDArrayBaseImp::IsFixed(size) ? "f" : "b") + std::to_string(TDArrayBaseImp::Limit(size));
        }
        return (isView ? "<" : "[") + std::to_string(array->NumDims()) + (areVariable ? "" : "(" + sizes + ")") + "," +
               Write(array->Elt()) + (isView ? ">" : "]");
    }
    // A signed number of 16 bits with a word length of 8 and no overflow flag, in steps of 1/256,
    // gives fxp<-_,16,8,-128,127.996,0.00390625>. The minus sign stands for signed and the plus
    // sign for unsigned.
    static std::string FixedPoint(const TDFixedPointImp& type) {
        std::string text = type.TypeCode() == kTCComplexFixedPoint ? "cfxp<" : "fxp<";
        text += {type.IsSigned() ? '-' : '+', type.IncludesOverflow() ? 'o' : '_'};
        text += "," + std::to_string(type.NumBits()) + "," + std::to_string(type.IntegerWordLength());
        for (const double limit :
             {type.RangeMin().ToDouble(), type.RangeMax().ToDouble(), type.RangeDelta().ToDouble()}) {
            // Six significant digits with a sign, a point and an exponent need 13 characters at
            // most, so the buffer can't be too short. Limits that differ only beyond the sixth
            // digit give the same text.
            char digits[32];  // written without the host's decimal point
            const char* const end = std::to_chars(digits, std::end(digits), limit, std::chars_format::general, 6).ptr;
            // The digits don't end with a zero byte, so the length has to be passed along.
            text.append(",").append(digits, static_cast<size_t>(end - digits));
        }
        return text + ">";
    }
    static std::string ClassName(const TDImpPtr& type) {
        std::string name;
        const TDRead<TDRefnumImp> refnum(type);
        // If the type can't be read as a refnum, the name stays empty and the class is written as
        // C<>.
        if (refnum) GetTDQualifiedName(refnum->OMId()).ToString(&name);
        return name;
    }
    static std::string Refnum(const TDImpPtr& type) {
        if (type.IsIVIRefnum()) return "rI";
        if (type.IsRCRefnum()) return type.IsUserDefinedTagFlattenRefnum() ? "rRUT" : type.IsTagRefnum() ? "rRT" : "rR";
        if (!type.IsQXObjRefnum()) return "rf";
        // The cast gives null when the refnum has no object class of this kind; it then gets the
        // general rfO.
        const auto* const id = dynamic_cast<const TDQXObjOMIdImp*>(TDRead<TDRefnumImp>(type)->OMId().Get());
        if (!id) return "rfO";
        // These two compare the class itself, while the tests below go through QXObjClassIsA. They
        // come first, so they win if a class would pass both.
        if (id->ClassID() == 1) return "rfA";
        if (id->ClassID() == 2) return "rfV";
        for (const int32_t scene : {84, 104, 111, 128})
            if (QXObjClassIsA(id->ClassID(), scene)) return "rfS";
        return QXObjClassIsA(id->ClassID(), kItemRefClass) ? "rfP" : "rfO";
    }

    const bool m_withClassNames;
};

// Looks through containers at any depth and stops at the first float, complex numbers included: a
// cluster with an array of 64-bit floats answers true. The ranges rely on the order of the type
// codes, so a new code placed between their ends would count as a float.
bool HasFloats(const TDImpPtr& type) {
    const uint16_t code = type.TypeCode();
    if ((code >= kTCFloat32 && code <= kTCComplexExt) || (code >= kTCUnitFloat32 && code <= kTCUnitComplexExt))
        return true;
    if (type.IsSingleContainer()) return HasFloats(GetEltTDRFromContainer(type));
    // The read gives null for types that aren't containers of several elements, and these have no
    // floats.
    const TDRMultiContainer elements(type);
    if (elements)
        for (const TDImpPtr& element : elements->Elts())
            if (HasFloats(element)) return true;
    return false;
}

}  // namespace

std::string TypeSignature(const TDImpPtr& type, bool withClassNames) {
    return Writer(withClassNames).Write(type);
}

std::string RoutineSignature(GeneratedRoutine routine, const TDImpPtr& element) {
    // Indexed by the routine's value, so the order must follow the enumeration. The check below
    // keeps the index in range and answers an empty text for other values.
    static constexpr const char* kPrefixes[] = {"alif.", "rstd.", "dadf.", "cpcv.", "cmp00", "cmp05!", "cmp05"};
    if (routine < kNewElement || routine > kElementIsLess) return "";
    std::string text = kPrefixes[routine];
    // The comparison prefixes have no dot of their own. Elements with floats get .N. instead, so
    // that cmp00.N.fD stands beside cmp00.iL.
    if (routine >= kEqualElements) text += HasFloats(element) ? ".N." : ".";
    // Only the routine that resets an element has class names in its signature; the others are
    // shared by all classes.
    return text + TypeSignature(element, routine == kResetElement);
}
