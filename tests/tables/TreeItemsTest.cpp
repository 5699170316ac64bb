/*
 * Checks the flat list of items behind a tree, without any panel. Small trees are built from a
 * list of levels, and questions about rows, ends, parents and tags are put to them. A longer run
 * then changes one list at random and compares what it remembers with a fresh walk over its items.
 * Two numberings meet throughout: the position among all items and the row among those shown.
 */
#include "tables/TreeItems.h"

#include <gtest/gtest.h>

#include <map>
#include <random>

namespace {

// Tags follow the positions, so {0, 1, 2} gives A, B and C, and a tag still tells where an item
// came from after a move.
TreeItems Make(const std::vector<int32_t>& levels) {
    TreeItems items;
    items.Insert(0, int32_t(levels.size()));
    for (size_t i = 0; i < levels.size(); i++) {
        items.SetLevel(int32_t(i), levels[i]);
        items.SetTag(int32_t(i), std::string(1, char('A' + i)));
    }
    return items;
}
std::string Tags(const TreeItems& items) {
    std::string out;
    for (int32_t i = 0; i < items.Count(); i++) out += items.At(i).tag;
    return out;
}

TEST(TreeItems, ClosedAndHiddenOnesTakeTheirContentAlong) {
    TreeItems items = Make({0, 1, 2, 1, 0});
    items.SetFlags(1, TreeItem::kClosed);
    EXPECT_EQ(4, items.RowCount());
    EXPECT_EQ(1, items.RowOf(2)) << "the row before it";
    EXPECT_EQ(4, items.ItemInRow(3));
    // Past the last row the two numberings run on side by side: with five items in four rows, row
    // 6 is item 5 + (6 - 4) = 7, and RowOf(7) leads back to 6.
    EXPECT_EQ(7, items.ItemInRow(6)) << "beyond the end";
    EXPECT_EQ(6, items.RowOf(7));
    EXPECT_FALSE(items.IsShown(2));
    items.SetFlags(3, TreeItem::kHidden);
    EXPECT_EQ(3, items.RowCount());
    EXPECT_EQ(4, items.EndOf(0));
    EXPECT_EQ(0, items.ParentOf(3));
    EXPECT_EQ(-1, items.ParentOf(4));
    EXPECT_TRUE(items.AreSiblings(1, 3));
    EXPECT_FALSE(items.AreSiblings(3, 4));
    EXPECT_FALSE(items.HasShownChild(4));
    // The children of item 0 are 1 and 3. Positions 2 and -1 both mean behind the last of them,
    // which is 4, the end of item 0.
    for (const auto& [position, place] : {std::pair{0, 1}, {1, 3}, {2, 4}, {-1, 4}})
        EXPECT_EQ(place, items.PlaceOfChild(0, position));
}

TEST(TreeItems, TagsStayUnique) {
    TreeItems items;
    items.Insert(0, 8);
    // Each pair is the tag asked for and the one given: blanks around it go, a tag that is taken
    // or empty gets a number, and TREE_X gets an underscore in front while TREE stays.
    const char* const cases[][2] = {{"Alpha", "Alpha"},    {"Alpha", "Alpha_1"}, {"  Beta ", "Beta"},
                                    {"TREE_X", "_TREE_X"}, {"TREE", "TREE"},     {"", "_1"},
                                    {" ", "_2"},           {"Alpha", "Alpha_2"}};
    for (int32_t i = 0; i < 8; i++) {
        items.SetTag(i, cases[i][0]);
        EXPECT_EQ(cases[i][1], items.At(i).tag);
        EXPECT_EQ(i, items.Find(cases[i][1]));
    }
    items.SetTag(1, "Gamma");
    items.SetTag(2, "Alpha");
    EXPECT_EQ("Alpha_1", items.At(2).tag) << "it is free again";
    EXPECT_EQ(-1, items.Find("Beta"));
    items.Remove(0, 1);
    EXPECT_EQ(-1, items.Find("Alpha"));
    EXPECT_EQ(0, items.Find("Gamma"));
}

// What is remembered of them agrees with a walk through all items.
TEST(TreeItems, AreFoundWhileOthersComeAndGo) {
    // The fixed seed makes each run take the same steps, so a failure can be repeated.
    std::mt19937 random(7);
    const auto pick = [&](int32_t count) { return int32_t(random() % unsigned(std::max(count, 1))); };
    const auto letter = [&] { return std::string(1, char('a' + pick(26))); };
    TreeItems items;
    for (int32_t step = 0; step < 1000; step++) {
        const int32_t count = items.Count(), at = pick(count + 1), more = pick(50) ? 1 : 300;
        const bool mayHaveTwins = step > 500;
        if (pick(2)) {
            items.Insert(at, more);
            for (int32_t i = at; i < at + more; i++) items.SetTag(i, letter(), mayHaveTwins);
        } else if (at < count) {
            items.SetTag(at, letter(), mayHaveTwins);
            items.SetFlags(at, uint32_t(pick(16)));
            items.SetLevel(at, pick(4));
            // The count may be 0 or reach past the last item, so Remove has to cope with both.
            items.Remove(pick(count), pick(4));
        }
        std::vector<int32_t> rows;
        std::map<std::string, int32_t> places;
        // While the walk is inside a closed or hidden item, closed holds its level and deeper
        // items are skipped; INT32_MAX means that there is none.
        for (int32_t i = 0, closed = INT32_MAX; i < items.Count(); i++) {
            // Of several items with the same tag the first is kept, as Find has to return that
            // one.
            places.try_emplace(items.At(i).tag, i);
            if (items.At(i).level > closed) continue;
            const uint32_t flags = items.At(i).flags;
            closed = flags & (TreeItem::kClosed | TreeItem::kHidden) ? items.At(i).level : INT32_MAX;
            if (!(flags & TreeItem::kHidden)) rows.push_back(i);
        }
        ASSERT_EQ(int32_t(rows.size()), items.RowCount());
        for (size_t row = 0; row < rows.size(); row += 7) ASSERT_EQ(rows[row], items.ItemInRow(int32_t(row)));
        for (int32_t i = 0; i < 5 && items.Count(); i++) {
            const std::string& tag = items.At(pick(items.Count())).tag;
            ASSERT_EQ(places[tag], items.Find(tag)) << step;
        }
    }
}

TEST(TreeItems, AreReordered) {
    TreeItems items = Make({0, 1, 0, 1, 1});
    // The list names old positions in their new order: old item 2 comes first, and A lands at 3.
    // Levels go along, so C now ends at 3.
    items.Reorder(0, {2, 3, 4, 0, 1});
    EXPECT_EQ("CDEAB", Tags(items));
    EXPECT_EQ(3, items.Find("A"));
    EXPECT_EQ(3, items.EndOf(0));
}

}  // namespace
