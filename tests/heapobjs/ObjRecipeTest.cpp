/*
 * Checks recipes, lists of indices that lead from an outer value or control to something inside
 * it. Each array on the way uses one index for each of its dimensions, and a cluster uses one for
 * its element. The first test follows recipes through data and through types alone. The second
 * builds a recipe from the shown element of an array on a panel and finds the controls again.
 */
#include "heapobjs/ObjRecipe.h"

#include "controls/ArrayOnPanel.h"
#include "controls/TypeDef.h"
#include "tdcore/TDCluster.h"

namespace {

TEST(ObjRecipeTest, LeadsThroughClustersAndArrays) {
    const TDImpPtr table = MakeArrayTD(2, GetInt32TDR());
    const TDImpPtr row = (MakeClusterTD() << GetStringTDR() << table).Canonical();
    const TDImpPtr rows = MakeArrayTD(1, row);
    QXLocalArray value(rows);
    ASSERT_EQ(0, value.SetArraySize(3));
    QXDataPtr inner = value.Element(2).Element(1);
    // Only row 2 gets a table with elements; those of rows 0 and 1 stay empty.
    ASSERT_EQ(0, inner.SetArraySize2D(2, 4));
    auto* const numbers = static_cast<int32_t*>(inner.ArrayElementPtr().data);
    const struct {
        std::vector<int64_t> indices;
        const void* data;
        TDImpPtr type;
    } cases[] = {
        {{}, value.data, rows},
        {{2, 1}, inner.data, table},
        {{2, 1, 1, 3}, numbers + 7, GetInt32TDR()},
        {{2, 1, 1, 4}, nullptr, GetInt32TDR()},
        {{3, 1}, nullptr, table},
        {{1, 1, 0, 0}, nullptr, GetInt32TDR()},
        {{2, 2}, nullptr, nullptr},
        {{2, 1, 1}, nullptr, nullptr},
        {{2, 1, 1, 3, 0}, nullptr, nullptr},
    };
    for (const auto& c : cases) {
        const QXDataPtr found = RecipeDataPtr({c.indices}, value);
        EXPECT_EQ(c.data, found.data) << c.indices.size();
        EXPECT_EQ(c.type.TypeCode(), found.type.TypeCode()) << c.indices.size();
        EXPECT_EQ(c.type.TypeCode(), RecipeType({c.indices}, rows).TypeCode());
    }
}

using ObjRecipeThreadTest = TextOnPanelTest;
TEST_F(ObjRecipeThreadTest, ObjectsAreFoundAgain) {
    IndexArray* const array = AddNumberArray(panel, 2, 2, 3);
    const auto* const controller = static_cast<FPDCO*>(array->owner);
    // The recipe takes its indices from the cell that the element shows, so this has to come
    // first.
    array->GoToCell({1, 2});
    ObjRecipe place;
    EXPECT_EQ(0, array->BuildRecipe(array->element, place));
    EXPECT_EQ((std::vector<int64_t>{1, 2}), place.indices);
    EXPECT_EQ(array->element, RecipeDDO(place, controller));
    EXPECT_EQ(array, RecipeDDO({}, controller));
    EXPECT_EQ(nullptr, RecipeDDO({{1}}, controller)) << "it has two dimensions";
    // The indices 1 and 2 already lead to the number, which has nothing inside for a third one.
    EXPECT_EQ(nullptr, RecipeDDO({{1, 2, 0}}, controller));
}

}  // namespace
