#include "panel/HelpTexts.h"

#include "QXManager/TextFixture.h"
#include "QXManager/TextRecord.h"

namespace {

using HelpTextsTest = TextFixture;
TEST_F(HelpTextsTest, ParagraphsStandOneBelowTheOther) {
    Rect all = {0, 5, 10, 50};
    const std::string text = "One line that is much longer than the window is wide, and so is wrapped.\n\nA\nB\n\nC";
    const std::vector<TextRecord*> records = LayoutHelpParagraphs(text, 100, &all);
    ASSERT_EQ(3u, records.size());
    int32_t below = 18;
    const uint32_t layouts[] = {kWrapWords, kUnwrapped, kWrapWords};
    for (size_t i = 0; i < 3; i++) {
        Rect r;
        TGetOuterRect(records[i], &r);
        EXPECT_EQ(below, r.top);
        EXPECT_LT(r.top, r.bottom);
        EXPECT_EQ(layouts[i], TGetFlags(records[i]) & kTextLayout);
        below = r.bottom;
        TDispose(records[i]);
    }
    EXPECT_EQ(below, all.bottom);
    EXPECT_EQ(105, all.right);
}

}  // namespace
