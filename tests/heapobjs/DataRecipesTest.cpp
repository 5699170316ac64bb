/*
 * Runs small recipes of data instructions and looks at what they leave in the destination. A
 * recipe takes its instructions in the order in which they were added. Pointers to the data come
 * either from the Assign instructions or from its source and destination members, which have to be
 * set before InterpretRecipe. A loop can be run as a part of another recipe or by itself. The
 * tests convert units and carry arrays into others of another length, rank or element type.
 */
#include "heapobjs/DataRecipes.h"

#include <gtest/gtest.h>

#include <cstring>

#include "DebugCapture.h"
#include "tdcore/QXDataPtr.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDArray.h"

namespace {

TEST(DataRecipesTest, NumbersShowTheSameInTheirNewUnit) {
    // Values are in base units, and the number shown in the first unit is kept for the second:
    // 1500 m show as 1.5 km, and 1.5 min are 90 s.
    const struct {
        const char *from, *to;
        double value, expected;
    } cases[] = {{"degF", "m", 373.15, 212}, {"km", "min", 1500, 90}, {"m", "s", 0.1, 0.1}};
    for (const auto& c : cases) {
        CompiledUnit from, to;
        std::string_view text = c.from;
        ASSERT_EQ(0, CompileUnitText(&text, &from, false));
        text = c.to;
        ASSERT_EQ(0, CompileUnitText(&text, &to, false));
        float result = 0;
        DataManagerRecipe recipe;
        recipe.Add<AssignSrcPtr_DMInstruction>(&c.value);
        recipe.Add<AssignDestPtr_DMInstruction>(&result);
        recipe.Add<UnitConvert_DMInstruction>(GetFloat64TDR(), GetFloat32TDR(), from, to);
        EXPECT_EQ(0, recipe.InterpretRecipe());
        EXPECT_NEAR(c.expected, result, 1e-3) << c.from;
    }
}

// The sanitizer counts what is forgotten.
TEST(DataRecipesTest, ArraysGetTheSizeAndTheElementsOfTheirSource) {
    const TDImpPtr texts = MakeArrayTD(1, GetStringTDR());
    QXLocalArray from(texts), to(texts);
    ASSERT_EQ(0, from.SetArraySize(2));
    ASSERT_EQ(0, to.SetArraySize(3));
    ASSERT_EQ(0, from.Element(1).SetString("new"));
    for (const int i : {0, 2}) ASSERT_EQ(0, to.Element(i).SetString("old"));
    auto loop = std::make_unique<LoopOfSourceNumElts_DMRecipe>(texts, texts);
    loop->Add<CopySourceToDest_DMInstruction>(GetStringTDR());
    loop->Add<BumpSourceDestPtrs_DMInstruction>(8, 8);
    DataManagerRecipe recipe;
    // The destination must have its size before the loop runs, as the loop goes by the source's
    // count: 3 elements become 2, and the last old text is dropped.
    recipe.Add<SzDstHFrSrcNElts_DMInstruction>(texts);
    recipe.Add<CallSubRecipe_DMInstruction>(std::move(loop));
    recipe.source = static_cast<uint8_t*>(from.data);
    recipe.destination = static_cast<uint8_t*>(to.data);
    ASSERT_EQ(0, recipe.InterpretRecipe());
    EXPECT_EQ(2, to.ArrayElementCount());
    std::string text;
    EXPECT_EQ(0, to.Element(0).GetString(&text));
    EXPECT_EQ("", text);
    EXPECT_EQ(0, to.Element(1).GetString(&text));
    EXPECT_EQ("new", text);
}

TEST(DataRecipesTest, AnArrayOfOtherDimensionsTakesTheFirstRow) {
    const TDImpPtr table = MakeArrayTD(2, GetInt32TDR()), list = MakeArrayTD(1, GetFloat64TDR());
    QXLocalArray from(table), to(list);
    ASSERT_EQ(0, from.SetArraySize2D(2, 2));
    // Rows lie one after the other, so the first is 1, 2 and the list shrinks from 5 elements to 2
    // doubles.
    const int32_t numbers[] = {1, 2, 3, 4};
    std::memcpy(from.ArrayElementPtr().data, numbers, sizeof numbers);
    ASSERT_EQ(0, to.SetArraySize(5));
    DataManagerRecipe recipe;
    recipe.Add<CallAdjArrDimsSrcToDst_DMInstruction>(table, list);
    recipe.source = static_cast<uint8_t*>(from.data);
    recipe.destination = static_cast<uint8_t*>(to.data);
    ASSERT_EQ(0, recipe.InterpretRecipe());
    ASSERT_EQ(2, to.ArrayElementCount());
    EXPECT_EQ(2, to.Element(1).GetDouble());

    DebugCapture reports;
    // The loop by itself does not adapt ranks, so two dimensions into one end in error 1.
    LoopOfSourceNumElts_DMRecipe loop(table, list);
    loop.source = recipe.source;
    loop.destination = recipe.destination;
    EXPECT_EQ(1, loop.InterpretRecipe());

    const TDImpPtr texts = MakeArrayTD(1, GetStringTDR());
    QXLocalArray none(texts);
    ASSERT_EQ(0, none.SetArraySize(1));
    DataManagerRecipe unfit;
    unfit.Add<CallAdjArrDimsSrcToDst_DMInstruction>(table, texts);
    unfit.source = recipe.source;
    unfit.destination = static_cast<uint8_t*>(none.data);
    EXPECT_EQ(0, unfit.InterpretRecipe());
    EXPECT_EQ(0, none.ArrayElementCount()) << "numbers are no texts";
}

}  // namespace
