/*
 * Checks types and their values: what they contain, how they are shown, converted, compared, saved
 * and loaded, and which problems are found in them. Many types are parsed from text to keep the
 * cases short. Tests differ in what must run first: some need just StartTypes or an open table,
 * while others acquire the component service inside a TestApp and release it at the end.
 */
#include "data/TDComponentService.h"

#include <map>

#include "AppTexts.h"
#include "TestApp.h"
#include "Texts.h"
#include "mgcore/ServiceRegistry.h"
#include "qxrt/TextFunctions.h"
#include "qxrt/Variant.h"
#include "tdcore/QXData.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDAttributes.h"
#include "tdcore/TDAutoOMId.h"
#include "tdcore/TDBlock.h"
#include "tdcore/TDExtData.h"
#include "tdcore/TDFixedPoint.h"
#include "tdcore/TDFunction.h"
#include "tdcore/TDInterfaceToData.h"
#include "tdcore/TDNumeric.h"
#include "tdcore/TDQXObjOMId.h"
#include "tdcore/TDRefnumImp.h"
#include "tdcore/TDUtility.h"
#include "tdutils/tdprint/TDPrint.h"
#include "typedesc/ObjectClasses.h"
#include "typedesc/SanityCheck.h"
#include "typedesc/Table.h"
#include "typedesc/TypeText.h"

TEST(TDComponentService, QuestionsLookInside) {
    StartTypes types;
    const auto type = [](const char* text) { return TypeFromText(text); };
    // The search goes through the cluster into the array, and complex elements count as floats. A
    // queue does not count by its element type.
    EXPECT_TRUE(TDContainsFloat(type("cluster { i32, array cdb }")));
    EXPECT_FALSE(TDContainsFloat(type("cluster { i32, queue dbl }")));
    EXPECT_TRUE(TDContainsStringOrPath(type("cluster { i32, array path }")));
    EXPECT_FALSE(TDContainsStringOrPath(type("array i32")));
}

// Keeps the service acquired for the length of one test. The member m_app is built before the
// constructor's body and destroyed after the destructor's body, so the application exists during
// both Acquire and Release.
class RunningTypes : public testing::Test {
protected:
    RunningTypes() {
        // The path is set before Acquire and cleared after Release, so it stays in place while the
        // service is held.
        MGSetAppPath((BuiltFolder() + "qxrt").c_str());
        // The ASSERT macros return from their function and cannot be used in a constructor, hence
        // EXPECT.
        EXPECT_EQ(0, GetTDComponentService()->Acquire());
    }
    ~RunningTypes() override {
        EXPECT_EQ(0, GetTDComponentService()->Release());
        MGSetAppPath(nullptr);
    }

private:
    TestApp m_app;
};

TEST(TDComponentService, ProbesShowValuesOfAllTypes) {
    const TestApp app;
    const AppTexts texts;
    MGSetAppPath((BuiltFolder() + "qxrt").c_str());
    ASSERT_EQ(0, GetTDComponentService()->Acquire());
    {
        // The braces end the value and the type before the service is released. The first element
        // lies at the start of the cluster's data, so the int32_t stored there is x; the other
        // three show what a fresh Value holds.
        const TDImpPtr type = TypeFromText("cluster { i32 \"x\", bool \"on\", string \"name\", dbl \"level\" }");
        Value value(type);
        *static_cast<int32_t*>(value.Data()) = 7;
        std::string text;
        EXPECT_EQ(0, TDPrint::GetSingletonInstance()->ConvertToString(type, value.Data(), &text, 200));
        EXPECT_EQ("{x => 7, on => False, name => \"\", level => 0.000E+0}", text);
    }
    EXPECT_EQ(0, GetTDComponentService()->Release());
    MGSetAppPath(nullptr);
}

TEST_F(RunningTypes, FixedPointNumbersHaveTheUsualFormat) {
    const TDImpPtr type = MakeFixedPointTD().Canonical();
    // With 32 bits, 16 of them for the integer part, 16 are left for the fraction, so the signed
    // range goes from -32768 to just under 32768.
    EXPECT_EQ(32u, type.NumBits());
    EXPECT_EQ(16, static_cast<const TDFixedPointImp&>(*type).IntegerWordLength());
    EXPECT_TRUE(type.IsSigned());
}

TEST_F(RunningTypes, QueuesBecomeText) {
    const uint32_t refnum = 31;
    LongText text("what stood there");
    EXPECT_EQ(0, TypeFromText("queue i32").CopyDataConvert(GetStringTDR(), &refnum, text.Var(), 4));
    // 31 is 0x1f. Just the end of the text is compared; what precedes the number is left open.
    EXPECT_TRUE(text.Str().ends_with(" - 0x1f")) << text.Str();
}

TEST_F(RunningTypes, VariantsAreReadWithoutAnApplicationReference) {
    const int32_t five = 5;
    QxVariant *variant = nullptr, *back = nullptr;
    LongText flat;
    EXPECT_EQ(0, QxVariantSetContents(&variant, &five, &GetInt32TDR()));
    EXPECT_EQ(0, QxVariantFlattenExp(variant, flat.Var(), kRunningVersion));
    // The reference 0 stands for none and must give back an equal variant. The 7 was not obtained
    // from anywhere in this test, and reading with it gives 1025.
    const auto read = [&](uint32_t application) {
        return QxVariantUnFlattenExp(&back, (*flat.Get())->str, (*flat.Get())->cnt, kRunningVersion, application);
    };
    EXPECT_EQ(0, read(0));
    EXPECT_EQ(0, QxVariantCompare(variant, back));
    EXPECT_EQ(1025, read(7));
    // Both variants belong to the test, which has to empty them itself, whatever the second read
    // left in back.
    QxVariantSetToEmpty(&variant);
    QxVariantSetToEmpty(&back);
}

TEST_F(RunningTypes, VariantsShowTimesAsProgramsFormatThem) {
    // 365 days in seconds, 31536000.
    const ATime128 time{3600 * 24 * 365, 0};
    QxVariant* variant = nullptr;
    LongText shown, formatted;
    EXPECT_EQ(0, QxVariantSetContents(&variant, &time, &GetTimestampTDR()));
    EXPECT_EQ(0, QxVariantGetContentsAsText(variant, 1, shown.Var()));
    // The expected text is formatted in the same run instead of being written down, so the time
    // zone and locale of the machine do not matter. The variant's text has one line end more.
    EXPECT_EQ(0, FormatDateTimeString(LongText("%c").Get(), kTCMeasureData, &time, 0, formatted.Var()));
    EXPECT_EQ(formatted.Str() + "\n", shown.Str());
    QxVariantSetToEmpty(&variant);
}

TEST_F(RunningTypes, AControlServesWhereItsGeneralKindIsExpected) {
    constexpr uint32_t kAcceptParents = 0x2000;
    const auto compare = [](const char* a, const char* b) {
        return TypeFromText(a).CmpTD(TypeFromText(b), kAcceptParents);
    };
    // The answer is a set of differences, with 0 for none, and it depends on the direction: 18
    // against 17 gives 0x10, the reverse 0x40. An unrelated class such as 8 answers like the wrong
    // direction, and a name makes no difference.
    EXPECT_EQ(0x10u, compare("object 18", "object 17"));  // a digital one is a number
    EXPECT_EQ(0x40u, compare("object 17", "object 18"));
    EXPECT_EQ(0x40u, compare("object 18", "object 8"));
    EXPECT_EQ(0u, compare("object 18", "object 18 \"x\""));
}

TEST_F(RunningTypes, ObjectsOfAutomationServeForEachOther) {
    // The cast relies on the factory for kRefnumAuto making a TDAutoOMIdImp, the class that has
    // the major version.
    const auto id = [](int32_t version) {
        const TDOMIdImpPtr made = GetOMIdFactory(kRefnumAuto)->NewOMId(kRefnumAuto, 0);
        static_cast<TDAutoOMIdImp&>(*made).SetMajorVersion(version);
        return made;
    };
    // Different major versions still match, but another kind of refnum does not.
    EXPECT_EQ(0u, id(1)->Compare(id(2).Get(), 1));
    EXPECT_NE(0u, id(1)->Compare(MakeCanonicalBasicOMId(kRefnumMenu).Get(), 1));
}

TEST_F(RunningTypes, OldEventsKeepTheirName) {
    // The items are called e0 to e21, so a conversion by name could find nothing: the number alone
    // must lead to the right event. The loop starts at 1 because e0 is already in the text, and
    // the closing brace is added at the use below.
    std::string list = "enum u16 { \"e0\"";  // of the first form, numbered as events are
    for (int i = 1; i < 22; i++) list += ", \"e" + std::to_string(i) + "\"";
    const TDEnumImpPtr events = GetEventTypeTDR().GetEnum();
    for (const auto& [number, name] :
         std::map<uint16_t, std::string>{{1, "Timeout"}, {2, "Value Change"}, {8, "Mouse Up"}}) {
        // Zeroed beforehand, so that bytes the conversion does not write cannot disturb the
        // number.
        uint32_t converted = 0;
        EXPECT_EQ(0, TypeFromText((list + " }").c_str()).CopyDataConvert(GetEventTypeTDR(), &number, &converted, 0));
        const ConstPStr item = events->ItemName(converted);
        ASSERT_TRUE(item) << converted;
        // Item names are Pascal strings: byte 0 holds the length and the characters start at byte
        // 1.
        EXPECT_EQ(name, std::string(reinterpret_cast<const char*>(item) + 1, item[0]));
    }
}

TEST(TDComponentService, PanelTypes) {
    OpenTable open;
    const auto same = [](const TDImpPtr& made, const char* text) { return made.IsSame(TypeFromText(text)); };
    // The enum inside the cluster gives three plain u8, without its items; a string gives no type
    // at all.
    EXPECT_TRUE(
        same(MakeMinMaxIncClusterTD(TypeFromText("cluster { enum u8 { \"a\" } \"x\" }")), "cluster { u8, u8, u8 }"));
    EXPECT_FALSE(MakeMinMaxIncClusterTD(GetStringTDR()));
    EXPECT_EQ(4u, MakeArrayAttrClusterTD(GetStringTDR(), 2).NumElts());
    EXPECT_EQ(2u, MakeRingClusterTD(GetInt32TDR()).NumElts());
}

TEST(TDExtData, OnlyVariantsHaveValues) {
    StartTypes types;
    // Kinds 1 and 2 can be made and stay different types; 4 gives a null type.
    const TDImpPtr variant = MakeExtDataTD(1).Canonical(), dispatch = MakeExtDataTD(2).Canonical();
    EXPECT_TRUE(LoadType(SavedType(variant)).IsSame(variant));
    EXPECT_TRUE(LoadType(SavedType(dispatch)).IsSame(dispatch));
    EXPECT_FALSE(variant.IsSame(dispatch));
    EXPECT_FALSE(MakeExtDataTD(4));
    void* values[3] = {};
    // Three null variants take 4 zero bytes each, 12 together. In the format of 0x13002166 a
    // single one takes 16.
    EXPECT_EQ(std::string(12, '\0'), Saved(variant, values, 3));
    EXPECT_EQ(std::string(16, '\0'), Saved(variant, values, 1, 0x13002166));
    EXPECT_EQ(0, Load(variant, std::string(12, '\0'), values, 3));
    EXPECT_EQ(74, Load(variant, "abcd", values));
    EXPECT_EQ(74, Load(dispatch, "abcd", values));
    EXPECT_EQ(0x100u, variant.CmpTD(dispatch));
}

TEST(TDInterfaceToData, TheFlagIsPartOfTheType) {
    StartTypes types;
    // The flag is cleared before Canonical, and the two results must still be two types: a lookup
    // that ignored the flag would merge them.
    const TDImpPtr one(new TDInterfaceToDataImp), zero(new TDInterfaceToDataImp);
    static_cast<TDInterfaceToDataImp&>(*zero).SetInterfaceFlag(0);
    const TDImpPtr flagged = one.Canonical(), plain = zero.Canonical();
    EXPECT_FALSE(flagged.IsSame(plain));
    EXPECT_EQ(1u, flagged.CmpTD(plain));
    EXPECT_TRUE(LoadType(SavedType(plain)).IsSame(plain));
    // The format of 0x10002236 does not keep the cleared flag, so the type comes back as a new
    // object has it.
    EXPECT_TRUE(LoadType(SavedType(plain, 0x10002236), 0x10002236).IsSame(flagged));
}

TEST(SanityCheck, FindsWhatDoesNotFit) {
    StartTypes types;
    const TDImpPtr bounded = MakeStringTD("s", 10);
    EXPECT_EQ(0u, FindTypeProblems(TypeFromText("cluster { enum u8 { \"a\" }, array queue i32, string }")));
    // A bounded size is a problem only while this switch is off. The switch is global, so the test
    // turns it off again before it goes on.
    gTDSwitches.arrayDimCheckEnabled = false;
    EXPECT_EQ(kSanitySize, FindTypeProblems(bounded));
    gTDSwitches.arrayDimCheckEnabled = true;
    EXPECT_EQ(0u, FindTypeProblems(bounded));
    gTDSwitches.arrayDimCheckEnabled = false;
    const TDWMultiContainer cluster = MakeClusterTD();
    cluster.AppendEltTD(MakeRepeatedBlockTD());  // of nothing, no time
    // Problems are bits that are joined, and one inside an element is reported for the whole
    // cluster.
    EXPECT_EQ(kSanitySize | kSanityStructure, FindTypeProblems(cluster.Canonical()));
}

TEST(SanityCheck, ObjectsHaveTheTypeOfTheirClass) {
    OpenTable open;
    // The rows fetch types, so they come after the open table, and being destroyed in reverse
    // order they let go of those types before it closes. A null strict type means that none is
    // given: class 6 accepts that as well as i32.
    const struct {
        uint16_t classId;
        TDImpPtr strict;
        uint32_t problems;
    } kCases[] = {
        {6, TDImpPtr(), 0},
        {6, GetInt32TDR(), 0},
        {2, GetEmptyFunctionTDR(), 0},  // a strictly typed VI
        {2, GetInt32TDR(), kSanityKind},
        {62, GetInt32TDR(), kSanityKind},  // a kind of VI
        {1, GetInt32TDR(), kSanityKind},   // applications have no type
        {71, GetVoidTDR(), 0},
        {71, GetStringTDR(), kSanityKind},
        {45, TDImpPtr(), kSanityKind},  // there is no such class
        {16554, TDImpPtr(), kSanityKind | kSanityObjectClass},
    };
    for (const auto& test : kCases) {
        const TDImpPtr type = MakeCanonicalRefnumTD(MakeCanonicalQXObjOMId(test.classId, test.strict));
        EXPECT_EQ(test.problems, FindTypeProblems(type)) << test.classId;
    }
}

TEST(SanityCheck, SizesOfArrays) {
    StartTypes types;
    // The number for a dimension also tells its kind: kVariable has no limit, Fixed(3) means
    // exactly three, and a plain 3 is an upper bound.
    constexpr int32_t kAny = TDArrayBaseImp::kVariable, kFixed = TDArrayBaseImp::Fixed(3), kBounded = 3;
    const auto problems = [](std::initializer_list<int32_t> sizes) {
        const TDImpPtr array = MakeArrayTDWithDims(static_cast<uint32_t>(sizes.size()), GetInt32TDR());
        uint32_t i = 0;
        for (int32_t size : sizes) array.SetDimSize(i++, size);
        return FindTypeProblems(array);
    };
    // The switch matters only for bounded sizes. A fixed dimension may come before a variable one,
    // but not after it, whatever the switch says.
    for (bool enabled : {false, true}) {
        gTDSwitches.arrayDimCheckEnabled = enabled;
        EXPECT_EQ(0u, problems({kAny, kAny}));
        EXPECT_EQ(0u, problems({kFixed, kFixed}));
        EXPECT_EQ(0u, problems({kFixed, kAny}));
        EXPECT_EQ(enabled ? 0u : uint32_t{kSanitySize}, problems({kBounded, kBounded}));
        EXPECT_EQ(kSanitySize, problems({kAny, kFixed}));
    }
    // Later tests share this global switch, so it is left off.
    gTDSwitches.arrayDimCheckEnabled = false;
}
