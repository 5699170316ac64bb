/*
 * Checks functions that derive one type descriptor from another or measure it: taking off bounds,
 * type definitions and decorations, counting bits, limiting floats to a target and finding
 * equivalents of measurement data. Most tests run a table of types through one function and
 * compare canonical forms, so that separately built types can be found the same. The two helpers
 * at the top build the inputs that several tests share, an array of fixed size and a type with a
 * type definition.
 */
#include "data/datatype.h"

#include "DebugCapture.h"
#include "context/ExecutionTarget.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDAttributes.h"
#include "tdcore/TDContainerRefnum.h"
#include "tdcore/TDFixedPoint.h"
#include "tdcore/TDFunction.h"
#include "tdcore/TDMeasureData.h"
#include "tdcore/TargetPlatformAlignment.h"
#include "typedesc/Table.h"
#include "typedesc/TypeText.h"

namespace {

TDImpPtr FixedArray(const TDImpPtr& element, int32_t size) {
    const TDImpPtr array = MakeArrayTDWithDims(1, element);
    array.SetDimSize(0, TDArrayBaseImp::Fixed(size));
    return array;
}
// Works on a stripped copy, so the type passed in stays without a definition and can serve as the
// expected result. Definitions made here share one name and differ in their time only.
TDImpPtr OfDefinition(const TDImpPtr& type, uint32_t time = 5) {  // of a type definition "D"
    QualifiedName name;
    name.Insert(std::string("D"), 0);
    const TDImpPtr copy = type.StrippedCopy();
    copy.SetTypedefAttr(MakeTypedefAttr(name, time));
    return copy;
}

TEST(DataTypes, BoundsAreTakenOffEverywhere) {
    const TDImpPtr plainArray = MakeArrayTD(1, GetUInt8TDR()).Canonical();
    // An empty expected type means that there is nothing to take off. The function then returns
    // false and leaves the result empty, as for an array of variable size or a cluster of plain
    // numbers.
    const struct { TDImpPtr type, expected;
    } cases[] = {
        {MakeClusterTD() << MakeStringTD() << FixedArray(GetUInt8TDR(), 4), MakeClusterTD()
                                                                                << GetStringTDR() << plainArray},
        {FixedArray(MakeClusterTD() << MakeStringTD("s", 10), 2),
         MakeArrayTDWithDims(1, MakeClusterTD() << MakeStringTD("s"))},
        {plainArray, {}},
        {MakeClusterTD() << GetInt32TDR(), {}},
    };
    for (const auto& c : cases) {
        TDImpPtr result;
        // The result pointer may be null when only the answer is wanted, and the answer must be
        // the same either way.
        EXPECT_EQ(bool{c.expected}, GetUnboundedTDR(c.type.Canonical(), nullptr));
        EXPECT_EQ(bool{c.expected}, GetUnboundedTDR(c.type.Canonical(), &result));
        EXPECT_TRUE(result.IsSame(c.expected.Canonical())) << int{c.type.TypeCode()};
    }
}

TEST(DataTypes, TypeDefinitionsGoAlsoInsideRefnums) {
    const StartTypes types;
    const TDImpPtr number = MakeNumericTD(kTCInt32, "n"), defined = OfDefinition(number);
    // Wraps an element in five kinds of types. The last two tests below pick entries by position,
    // 0 for the cluster and 4 for the reference to an object, so the order matters.
    const auto in = [](const TDImpPtr& element) { return std::vector<TDImpPtr>{
        MakeClusterTD("c") << element << element,
        MakeArrayTDWithDims(2, element),
        MakeContainerRefnumTDW(kRefnumQueue, element),
        MakeDataLogRefnumTDW(element),
        MakeQXObjRefnumTDWithType(1, element, "o"),
    }; };
    const std::vector<TDImpPtr> withDefinitions = in(defined), without = in(number);
    for (size_t i = 0; i < without.size(); i++) {
        TDImpPtr result;
        EXPECT_TRUE(DisconnectTypeFromTypeDefs(withDefinitions[i].Canonical(), &result, false, false)) << i;
        EXPECT_TRUE(result.IsSame(without[i].Canonical())) << i;
        // When no definition is found the function returns false but still fills the result, here
        // with an equal type. GetUnboundedTDR leaves its result empty in that case.
        EXPECT_FALSE(DisconnectTypeFromTypeDefs(without[i].Canonical(), &result, false, false)) << i;
        EXPECT_TRUE(result.IsSame(without[i].Canonical())) << i;
    }
    TDImpPtr result;
    // With the third argument true the names go as well: neither the "c" of the cluster nor the
    // "n" of its elements is left.
    EXPECT_TRUE(DisconnectTypeFromTypeDefs(withDefinitions[0].Canonical(), &result, true, false));
    EXPECT_TRUE(result.IsSame((MakeClusterTD() << GetInt32TDR() << GetInt32TDR()).Canonical()));
    // A reference to a strictly typed object loses the type of its object, one in a queue keeps it.
    EXPECT_FALSE(DisconnectTypeFromTypeDefs(without[4].Canonical(), &result, false, true));
    EXPECT_TRUE(RefnumEltTD(result).IsVoid());
    EXPECT_FALSE(
        DisconnectTypeFromTypeDefs(MakeContainerRefnumTDW(kRefnumQueue, without[4]).Canonical(), &result, false, true));
    // The outer call gives the object reference held by the queue, the inner one the type of its
    // object, which is still the number.
    EXPECT_TRUE(RefnumEltTD(RefnumEltTD(result)).IsNumeric());
}

TEST(DataTypes, DecorationsAreCleared) {
    // Clearing changes the type in place. It removes blanks and tabs at the front of names but
    // keeps those at the end, and it sets the time of a definition from 5 to 0 without removing
    // the definition.
    const TDImpPtr type = MakeClusterTD("  a b ") << OfDefinition(MakeNumericTD(kTCInt32, "\t x"));
    ClearTypeDecorations(type);
    const TDImpPtr expected = MakeClusterTD("a b ") << OfDefinition(MakeNumericTD(kTCInt32, "x"), 0);
    EXPECT_TRUE(type.Canonical().IsSame(expected.Canonical()));

    const TDImpPtr function = MakeEmptyFunctionTD();
    function.AppendEltTD(GetInt32TDR());
    AppendFunctionPtabEntry(function, 0xFFFF);
    // Of the three flags set only the recursive one survives the clearing, since it is the one
    // expected back.
    SetFunctionFlags(function, kFunctionIsRecursive | kFunctionHasTimestamp | kFunctionFlagBit9);
    ClearTypeDecorations(function);
    EXPECT_EQ(kFunctionIsRecursive, FunctionFlags(function));
    EXPECT_EQ(0x9100u, FunctionPtabEntry(function, 0));
}

TEST(DataTypes, SizesInBits) {
    const TDWFixedPoint fixed = MakeFixedPointTD();
    fixed->SetEncoding(true, 12, 4);
    fixed->SetEncodingFlags(fixed->EncodingFlags() | TDFixedPointImp::kIncludeOverflow);
    // The size is about 2^93 elements of 64 bits, roughly 2^99 bits. That does not fit into 64
    // bits, so the result has to stop at UINT64_MAX and not wrap around.
    const TDImpPtr huge =
        FixedArray(FixedArray(FixedArray(GetInt64TDR(), INT32_MAX - 1), INT32_MAX - 1), INT32_MAX - 1);
    // Bits are added without padding: 1 for the boolean, 16 for the integer and 4 * 8 for the
    // array make 49. Strings and arrays of variable size count as 0, and the fixed-point number
    // has 12 bits plus 1 for its overflow flag.
    const struct { TDImpPtr type; uint64_t bits; } cases[] = {
        {MakeClusterTD() << GetBooleanTDR() << GetInt16TDR() << FixedArray(GetUInt8TDR(), 4), 49},
        {MakeArrayTD(1, GetInt32TDR()), 0},
        {GetStringTDR(), 0},
        {GetTimestampTDR(), 128},
        {GetComplex64TDR(), 64},
        {fixed, 13},
        {huge, UINT64_MAX},
    };
    for (const auto& c : cases) EXPECT_EQ(c.bits, BitAccurateDataSize(c.type)) << int{c.type.TypeCode()};
    DebugCapture capture;
    // A function type has no data size. It gives 0 along with a debug message, unlike the strings
    // above, whose 0 is an ordinary answer.
    EXPECT_EQ(0u, BitAccurateDataSize(GetEmptyFunctionTDR()));
    EXPECT_TRUE(capture.Has(2, "Ignore this if called from PrintTD"));
}

TEST(DataTypes, FloatsAreLimitedToTheTarget) {
    struct Target final : ExecutionTarget {
        explicit Target(FloatLevel most) : level(most) {}
        FloatLevel MostPreciseFloat() const override { return level; }
        bool PreallocatesData() const override { return false; }
        const FloatLevel level;
    } const single(ExecutionTarget::kFloatSingle), twice(ExecutionTarget::kFloatDouble);
    // A type is only ever narrowed: extended floats drop to the target's level, while a double
    // complex stays as it is on a target with doubles. Complex types and types with units keep
    // their family, and codes that are not floats come back unchanged.
    const struct { uint16_t code, onSingle, onDouble; } cases[] = {
        {kTCFloatExt, kTCFloat32, kTCFloat64},
        {kTCComplex128, kTCComplex64, kTCComplex128},
        {kTCUnitFloatExt, kTCUnitFloat32, kTCUnitFloat64},
        {kTCUnitComplexExt, kTCUnitComplex64, kTCUnitComplex128},
        {kTCInt32, kTCInt32, kTCInt32},
        {kTCEnumUInt32, kTCEnumUInt32, kTCEnumUInt32},
        {kTCString, kTCString, kTCString},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(c.onSingle, LimitFloatTypeToTarget(c.code, &single));
        EXPECT_EQ(c.onDouble, LimitFloatTypeToTarget(c.code, &twice));
        // Without a target there is no limit, and even an extended float keeps its code.
        EXPECT_EQ(c.code, LimitFloatTypeToTarget(c.code, nullptr));
    }
}

TEST(DataTypes, MeasurementDataHaveEquivalents) {
    const OpenTable table;
    EXPECT_TRUE(GetMeasureDataEquivTDR(MakeFloat64WaveformTD()).IsSame(MakeFloat64WaveformTD()));
    EXPECT_TRUE(GetMeasureDataEquivTDR(MakeExpressDynamicTD()).IsFloat64WaveformArray());
    EXPECT_TRUE(GetClusterForClustUDClassOrMeasData(GetTimestampTDR()).IsCluster());
    // The error type is already a cluster, so it is returned as it is, whereas a timestamp has to
    // be turned into one.
    EXPECT_TRUE(GetClusterForClustUDClassOrMeasData(GetErrorIOTDR()).IsSame(GetErrorIOTDR()));
    // Waveforms of different element types may be mixed, but a single element of another kind
    // spoils the cluster. An empty cluster does not qualify either.
    EXPECT_TRUE(IsClusterOfAnalogWaveforms(MakeClusterTD() << MakeFloat64WaveformTD() << MakeInt8WaveformTD()));
    EXPECT_FALSE(IsClusterOfAnalogWaveforms(MakeClusterTD() << MakeFloat64WaveformTD() << GetInt8TDR()));
    EXPECT_FALSE(IsClusterOfAnalogWaveforms(GetEmptyClusterTDR()));
}

// The layout that is asked for by name is the one that types use without any.
TEST(DataTypes, TheDesktopIsThisProcess) {
    const ITargetPlatformAlignment& desktop = GetDesktopTargetPlatformAlignment();
    // Small and large elements alternate, so a difference in alignment between the two layouts
    // would change the padding and with it the size.
    const TDImpPtr type = MakeClusterTD()
                          << GetInt8TDR() << GetFloatExtTDR() << GetStringTDR() << GetInt16TDR() << GetComplex128TDR();
    for (const TDImpPtr& one : {type, GetErrorIOTDR(), GetTimestampTDR(), GetPathTDR()})
        EXPECT_EQ(one.DataSize(), one.DataSize(&desktop));
    EXPECT_EQ(1u, desktop.GetNumericAlignment(kTCEnumUInt8));
    // For a code without a numeric alignment the answer is 0, not 1, so callers have to expect it
    // before they round an offset.
    EXPECT_EQ(0u, desktop.GetNumericAlignment(15));
}

}  // namespace
