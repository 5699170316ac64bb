/*
 * Fills a list with four windows and sorts it by title and by stacking, reading the order back
 * from the letter kept in each window's reference constant.
 */
#include "editor/WindowList.h"

#include "windows/WindowsFixture.h"

class WindowListTest : public WindowsFixture {};

TEST_F(WindowListTest, IsSortedByTitlesOrByWhatLiesInFront) {
    QXWindowList list;
    const auto names = [&] {
        std::string all;
        for (const QXWindowList::Window& one : list.Windows()) all += static_cast<char>(WGetRefCon(one.window));
        return all;
    };
    for (const std::string text : {"aPump", "bAlarm", "calarm 2", "dpump"}) {
        const WindHandle window = Make(text[0], 0);
        std::string title = text;
        // Turns the text into a Pascal string: in "aPump" the first byte becomes the length 4, and
        // the title is "Pump".
        title[0] = static_cast<char>(text.size() - 1);
        WSetTitle(window, reinterpret_cast<ConstPStr>(title.data()));
        list.AddWindow(window, QXWindowList::kPanelWindow);
    }
    EXPECT_TRUE(list.Sort(QXWindowList::kByTitle, QXWindowList::kByVIName));
    EXPECT_EQ("bcad", names());
    // Reverses the titles. "Pump" and "pump" count as equal, so a stays before d.
    EXPECT_TRUE(list.Sort(QXWindowList::kByTitle, QXWindowList::kNoKey, QXWindowList::kNoKey, true));
    EXPECT_EQ("adcb", names());
    // The same key twice is refused, and the order remains.
    EXPECT_FALSE(list.Sort(QXWindowList::kByTitle, QXWindowList::kByTitle));
    EXPECT_EQ("adcb", names());
    EXPECT_TRUE(list.Sort(QXWindowList::kByStacking));
    EXPECT_EQ(Order(), names());
}
