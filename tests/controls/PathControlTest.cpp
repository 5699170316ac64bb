#include "controls/PathControl.h"

#include <gtest/gtest.h>

#include "dialogs/FileModes.h"
#include "heapobjs/PropCallHelper.h"
#include "panel/TextOnPanel.h"
#include "typedesc/Table.h"

namespace {

class PathControlThreadTest : public TextOnPanelTest {
protected:
    void SetUp() override {
        ASSERT_NO_FATAL_FAILURE(TextOnPanelTest::SetUp());
        constexpr Rect kPlace = {5, 10, 25, 110};
        path = AddControl<StdPath>(panel, kPathClass, GetPathTDR(), kPlace);
        path->objFlags |= StdPath::kAbbreviates;
        text = AddText(path, kTextPart, kPlace, kUnwrapped | kEditable);
        Open();
    }
    PathRef Value() const { return PathRef(*static_cast<Path*>(path->owner->DataPtr(path, 0))); }
    std::string Shown() const { return StrOf(text->GetText()); }

    StdPath* path = nullptr;
    Label* text = nullptr;
};

TEST_F(PathControlThreadTest, ShowsALongPathInShortUntilItIsEdited) {
    const std::string full = "/home/somebody/measurements/today.txt";
    ClickAt(20, 15);
    Key(XK_Home);
    Key(XK_Delete);
    Type(full);
    Key(XK_Return);
    EXPECT_EQ(full, Value().ToString());
    EXPECT_EQ(".../today.txt", Shown());
    ClickAt(20, 15);
    EXPECT_EQ(full, Shown());
    Key(XK_KP_Enter);
    EXPECT_EQ(full, Value().ToString());
    EXPECT_EQ(".../today.txt", Shown());
}

TEST_F(PathControlThreadTest, ModesOfTheDialogAreCounted) {
    for (int32_t i = 0; i < 21; i++) EXPECT_EQ(i, FileDialogModeIndex(FileDialogModeCode(i)));
    EXPECT_EQ(FileDialogModeCode(2), FileDialogModeCode(21));
}

TEST(PathControlTest, ProgramsSayHowTheDialogIs) {
    const OpenTable table;
    ASSERT_EQ(0, NewTypeManager());
    {
        const std::unique_ptr<VirtualInstrument> vi(CreateVI(kStandardVI, {}, nullptr));
        auto* const path = AddControl<StdPath>(MakeFullPanel(*vi), kPathClass, GetPathTDR(), {5, 10, 25, 110});
        PropRequest prompt(GetStringTDR()), again(GetStringTDR());
        prompt.value.SetString("Which one?");
        prompt.Write(path, {0x6336807});
        again.Read(path, {0x6336807});
        std::string found;
        again.value.GetString(&found);
        EXPECT_EQ("Which one?", found);
    }
    DisposeTypeManager();
}

}  // namespace
