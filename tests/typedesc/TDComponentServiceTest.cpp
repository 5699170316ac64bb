/*
 * Checks what can be asked of types and what is built from them: whether floats, strings or paths
 * occur inside, the clusters made for panels, how variant and interface types are saved, and which
 * problem bits a type gets. Many types are written as text and parsed by TypeFromText. Each test
 * keeps a StartTypes or OpenTable object alive for its whole length.
 */
#include "typedesc/TDComponentService.h"

#include "tdcore/TDBlock.h"
#include "tdcore/TDExtData.h"
#include "tdcore/TDInterfaceToData.h"
#include "tdcore/TDUtility.h"
#include "typedesc/SanityCheck.h"
#include "typedesc/Table.h"
#include "typedesc/TypeText.h"

TEST(TDComponentService, QuestionsLookInside) {
    StartTypes types;
    const auto type = [](const char* text) { return TypeFromText(text); };
    EXPECT_TRUE(TDContainsFloat(type("cluster { i32, array cdb }")));
    // An element type inside an array counts, but the one inside a queue does not.
    EXPECT_FALSE(TDContainsFloat(type("cluster { i32, queue dbl }")));
    EXPECT_TRUE(TDContainsStringOrPath(type("cluster { i32, array path }")));
    EXPECT_FALSE(TDContainsStringOrPath(type("array i32")));
}

TEST(TDComponentService, PanelTypes) {
    OpenTable open;
    const auto same = [](const TDImpPtr& made, const char* text) { return made.IsSame(TypeFromText(text)); };
    // Neither the enum nor the cluster around it is left in the result, just three plain u8
    // elements.
    EXPECT_TRUE(
        same(MakeMinMaxIncClusterTD(TypeFromText("cluster { enum u8 { \"a\" } \"x\" }")), "cluster { u8, u8, u8 }"));
    EXPECT_FALSE(MakeMinMaxIncClusterTD(GetStringTDR()));
    EXPECT_EQ(4u, MakeArrayAttrClusterTD(GetStringTDR(), 2).NumElts());
    EXPECT_EQ(2u, MakeRingClusterTD(GetInt32TDR()).NumElts());
}

TEST(TDExtData, OnlyVariantsHaveValues) {
    StartTypes types;
    const TDImpPtr variant = MakeExtDataTD(1).Canonical(), dispatch = MakeExtDataTD(2).Canonical();
    EXPECT_TRUE(LoadType(SavedType(variant)).IsSame(variant));
    EXPECT_TRUE(LoadType(SavedType(dispatch)).IsSame(dispatch));
    EXPECT_FALSE(variant.IsSame(dispatch));
    EXPECT_FALSE(MakeExtDataTD(4));
    void* values[3] = {};
    // Three null values take four zero bytes each, 12 in all, but with 0x13002166 as the last
    // argument a single one takes 16.
    EXPECT_EQ(std::string(12, '\0'), Saved(variant, values, 3));
    EXPECT_EQ(std::string(16, '\0'), Saved(variant, values, 1, 0x13002166));
    EXPECT_EQ(0, Load(variant, std::string(12, '\0'), values, 3));
    EXPECT_EQ(kErrNotSupported, Load(variant, "abcd", values));
    EXPECT_EQ(74, Load(dispatch, "abcd", values));
    EXPECT_EQ(0x100u, variant.CmpTD(dispatch));
}

TEST(TDInterfaceToData, TheFlagIsPartOfTheType) {
    StartTypes types;
    const TDImpPtr one(new TDInterfaceToDataImp), zero(new TDInterfaceToDataImp);
    // The flag is cleared before Canonical() is called, because it is part of what tells one
    // canonical type from another.
    static_cast<TDInterfaceToDataImp&>(*zero).SetInterfaceFlag(0);
    const TDImpPtr flagged = one.Canonical(), plain = zero.Canonical();
    EXPECT_FALSE(flagged.IsSame(plain));
    EXPECT_EQ(1u, flagged.CmpTD(plain));
    EXPECT_TRUE(LoadType(SavedType(plain)).IsSame(plain));
    // Saved with 0x10002236, the cleared flag is lost, so plain loads as the flagged type.
    EXPECT_TRUE(LoadType(SavedType(plain, 0x10002236), 0x10002236).IsSame(flagged));
}

TEST(SanityCheck, FindsWhatDoesNotFit) {
    StartTypes types;
    const TDImpPtr bounded = MakeStringTD("s", 10);
    EXPECT_EQ(0u, FindTypeProblems(TypeFromText("cluster { enum u8 { \"a\" }, array queue i32, string }")));
    // This global switch decides whether a bounded string is a problem: it is reported while the
    // switch is off and accepted while it is on.
    gTDHooks.arrayDimCheckEnabled = false;
    EXPECT_EQ(kSanitySize, FindTypeProblems(bounded));
    gTDHooks.arrayDimCheckEnabled = true;
    EXPECT_EQ(0u, FindTypeProblems(bounded));
    gTDHooks.arrayDimCheckEnabled = false;
    const TDWMultiContainer cluster = MakeClusterTD();
    cluster.AppendEltTD(MakeRepeatedBlockTD());  // of nothing, no time
    // Problems are separate bits, so one type can report several at once.
    EXPECT_EQ(kSanitySize | kSanityStructure, FindTypeProblems(cluster.Canonical()));
}
