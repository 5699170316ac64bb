/*
 * Lays out a help text whose paragraphs are divided by empty lines, once with room for its long
 * lines and once without, and compares the heights.
 */
#include "panel/HelpTexts.h"

#include "QXManager/TextFixture.h"
#include "QXManager/TextRecord.h"

namespace {

using HelpTextsTest = TextFixture;
TEST_F(HelpTextsTest, ParagraphsStandOneBelowTheOther) {
    const std::string line = "One line that is much longer than the window is wide";
    const auto heights = [&](int32_t mostWidth, Rect* all) {
        std::vector<int32_t> found;
        int32_t below = 18;
        for (TextRecord* const record : LayoutHelpParagraphs(line + "\n\n" + line + "\nB\n\nC", 100, mostWidth, all)) {
            Rect r;
            TGetOuterRect(record, &r);
            // Each paragraph has to start exactly where the one above ended.
            EXPECT_EQ(below, r.top);
            below = r.bottom;
            found.push_back(RectHeight(&r));
            // The caller disposes of the records it is given.
            TDispose(record);
        }
        EXPECT_EQ(below, all->bottom);
        return found;
    };
    Rect all = {0, 5, 10, 50}, narrow = all;
    std::vector<int32_t> found = heights(1000, &all);
    ASSERT_EQ(3u, found.size());
    // "C" is one line high and serves as the unit.
    EXPECT_LT(3 * found[2], found[0]);
    EXPECT_EQ(3 * found[2], found[1]) << "the two lines into which the author has broken it, and the empty one";
    EXPECT_LT(200, all.right) << "which show whole";
    found = heights(100, &narrow);
    EXPECT_LT(3 * found[2], found[1]) << "there is no room for them";
    // The left edge of 5 plus the greatest width of 100.
    EXPECT_EQ(105, narrow.right);
}

}  // namespace
