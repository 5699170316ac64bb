/*
 * Drives a path control as a user does, by clicks, keys and the file dialog, and as a program
 * does, by properties and by writing its data. The fixture's control abbreviates long paths, so
 * the tests compare two things: the value in the control's data and the text in its label. Typed
 * text becomes the value with Return or Enter. Data written directly shows only after DisplayVal.
 * The last test does without the fixture and sets up the type manager itself.
 */
#include "controls/PathControl.h"

#include <gtest/gtest.h>

#include "AppTexts.h"
#include "TempFolder.h"
#include "controls/Boolean.h"
#include "controls/DefinedControl.h"
#include "dialogs/DialogUser.h"
#include "dialogs/FileModes.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/MultiCosmetic.h"
#include "heapobjs/PanelImages.h"
#include "heapobjs/PropCallHelper.h"
#include "panel/TextOnPanel.h"
#include "typedesc/Table.h"
#include "windows/Selections.h"

namespace {

// Opens a panel with one path control whose text fills it, from 10 to 110 across and 5 to 25 down;
// clicks in the tests rely on these numbers.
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
    // Reads the control's data, which keeps the full path even while the text is abbreviated.
    PathRef Value() const { return PathRef(*static_cast<Path*>(path->owner->DataPtr(path, 0))); }
    std::string Shown() const { return StrOf(text->GetText()); }

    StdPath* path = nullptr;
    Label* text = nullptr;
};

TEST_F(PathControlThreadTest, ShowsALongPathInShortUntilItIsEdited) {
    const std::string full = "/home/somebody/measurements/today.txt";
    ClickAt(20, 15);
    // A new control shows "/", so Home and Delete leave the text empty for typing.
    Key(XK_Home);
    Key(XK_Delete);
    Type(full);
    Key(XK_Return);
    EXPECT_EQ(full, Value().ToString());
    EXPECT_EQ(".../today.txt", Shown());
    ClickAt(90, 15);
    EXPECT_EQ(full, Shown());
    // Had the click selected the text, this key would have replaced it and left one character
    // instead of one more.
    Key('x');
    EXPECT_EQ(full.size() + 1, Shown().size()) << "the click has selected nothing";
    Key(XK_BackSpace);
    Key(XK_KP_Enter);
    EXPECT_EQ(full, Value().ToString());
    EXPECT_EQ(".../today.txt", Shown());
}
ALSO_WITH_TYPE_DEFS(PathControlThreadTest, ShowsALongPathInShortUntilItIsEdited);

TEST_F(PathControlThreadTest, TheEndOfAPastedLineIsNoPartOfTheName) {
    ASSERT_EQ(0, CopyTextToClipboard("/data/\n"));
    ClickAt(20, 15);
    // Reaches beyond the end of the text, so the paste replaces all of it.
    TSetSelection(text->textRec, 0, 100);
    Key(XK_v, ControlMask);
    // Continues right after the pasted slash. A line end kept from the clipboard would now sit
    // within the name.
    Type("today.txt");
    Key(XK_KP_Enter);
    EXPECT_EQ("/data/today.txt", Value().ToString());
}

TEST_F(PathControlThreadTest, ALowBoxShowsOneLine) {
    // The box is 10 high and 98 wide, one pixel within the control at its left, top and right.
    // Whether the layout wraps or not, a short path must show whole and a long one abbreviated.
    const Rect low = {6, 11, 16, 109};
    TSetRect(text->textRec, &low);
    const struct {
        uint32_t layout;
        const char *path, *shown;
    } kCases[] = {{kWrapWords, "/a.txt", "/a.txt"},
                  {kWrapWords, "/home/somebody/measurements/today.txt", ".../today.txt"},
                  {kOneLine, "/a.txt", "/a.txt"},
                  {kOneLine, "/home/somebody/measurements/today.txt", ".../today.txt"}};
    for (const auto& c : kCases) {
        TSetFlags(text->textRec, c.layout | kEditable, false);
        PathRef(c.path, PathRefFormatUnix()).CopyToPath(static_cast<Path*>(path->owner->DataPtr(path, 0)));
        path->DisplayVal(nullptr, path->DataPtr(path, 0), 0);
        EXPECT_EQ(c.shown, Shown()) << c.layout;
    }
}

TEST_F(PathControlThreadTest, WhatIsNoPathMayHaveNoText) {
    // This text is shared by all path controls, so it is put back at the end for the tests that
    // follow.
    const std::string before = GetNotAPathString();
    SetNotAPathString("");
    EXPECT_EQ("/", Shown());
    EXPECT_EQ(0, GetNotAPath()->CopyToPath(static_cast<Path*>(path->DataPtr(path, 0))));
    path->DisplayVal(nullptr, path->DataPtr(path, 0), 0);
    EXPECT_EQ("", Shown());
    SetNotAPathString(before);
}

// Makes Answer public, so that tests of another fixture can call it.
struct DialogUser : DialogUserTest {
    using DialogUserTest::Answer;
};

TEST_F(PathControlThreadTest, ItsButtonLetsTheUserChooseAFile) {
    const AppTexts texts;
    const TempFolder folder;
    constexpr Rect kPlace = {5, 115, 25, 135};
    auto* const button = AddPart<StdBool>(path, kBooleanClass, kBrowsePart, kPlace);
    button->typeDesc = AddTypeToVI(panel->heap, GetBooleanTDR());
    AddPart<MultiCosmetic>(button, kMultiCosmeticClass, kButtonPart, kPlace);
    // The button lies to the right of the control's old edge at 110; the bounds must take it in
    // for a click at 125 to reach it.
    path->bounds.right = kPlace.right;
    const auto type = [&](std::initializer_list<KeySym> name) {
        bool isOpen = false;
        // Set up before the click, because the dialog has to be answered while the click is still
        // being handled. The window is compared with the panel's, so that no keys go there if no
        // dialog has opened.
        DialogUser::Answer([&](WindHandle dialog) {
            isOpen = dialog != window;
            for (const KeySym key : name)
                if (isOpen) ::SendKey(dialog, key);
            if (isOpen) ::SendKey(dialog, XK_Return);
        });
        ClickAt(125, 15);
        EXPECT_TRUE(isOpen);
        return Value().ToString();
    };
    // Changes only the data; the button starts from that and not from the text shown.
    const auto set = [this](const PathRef& value) {
        EXPECT_EQ(0, value.CopyToPath(static_cast<Path*>(path->DataPtr(path, 0))));
    };
    set(PathRef(folder.Path(), PathRefFormatUnix()));
    // The button must open the dialog with each of its actions. Bits 0x70000 hold the action and
    // are cleared before the next one is set. From the second round on the value is the file
    // chosen before, and its folder is where the dialog starts.
    for (const uint32_t action : {0u, uint32_t{StdBool::kOnRelease}, uint32_t{StdBool::kBackOnRelease}}) {
        button->objFlags = (button->objFlags & ~0x70000u) | action;
        EXPECT_EQ(folder / "new", type({XK_n, XK_e, XK_w})) << action;
    }
    set(PathRef(PathRef::kAbsolute));  // as in a control that nobody has filled in
    // Depends on the loop above, which has left the dialog in this folder.
    EXPECT_EQ(folder / "a", type({XK_a})) << "where the user was last";
}

TEST_F(PathControlThreadTest, ItsTextStaysInItsFrameWhenTheButtonBesideItIsHidden) {
    constexpr uint32_t kShowsButton = 0x633680B;
    AddPart<Cosmetic>(path, kCosmeticClass, kFramePart, text->bounds)->image = GetPanelImage(301);
    AddPart<StdBool>(path, kBooleanClass, kBrowsePart, {5, 115, 25, 135});
    const Rect before = text->bounds;
    PropRequest shows(GetBooleanTDR());
    // Nothing sets the request's value, so it is written as false and hides the button.
    shows.Write(path, {kShowsButton});
    EXPECT_TRUE(FindPart(path, kBrowsePart)->IsHidden());
    EXPECT_TRUE(DEqualRect(&before, &text->bounds));
}

TEST_F(PathControlThreadTest, ModesOfTheDialogAreCounted) {
    // Index and code must be each other's inverse for 0 to 20. An index beyond these, such as 21,
    // gets the code of mode 2.
    for (int32_t i = 0; i < 21; i++) EXPECT_EQ(i, FileDialogModeIndex(FileDialogModeCode(i)));
    EXPECT_EQ(FileDialogModeCode(2), FileDialogModeCode(21));
}

TEST(PathControlTest, ProgramsSayHowTheDialogIs) {
    const OpenTable table;
    // The VI lives in the inner scope so that it is gone before the type manager is disposed of.
    ASSERT_EQ(0, NewTypeManager());
    {
        const std::unique_ptr<VirtualInstrument> vi(CreateVI(kStandardVI, {}, nullptr));
        auto* const path = AddControl<StdPath>(MakeFullPanel(*vi), kPathClass, GetPathTDR(), {5, 10, 25, 110});
        // Reads with a second request, as the first would still hold the text even if the control
        // had not kept it.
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
