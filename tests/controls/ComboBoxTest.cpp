/*
 * Works a combo box with keys, clicks, the wheel, the clipboard, dragging and property writes,
 * then compares the text that shows, the control's value and currentItem. Typed letters are
 * completed from the items at once, while the value follows at Enter unless kUpdatesAtOnce is set.
 * The flag kTakesOtherTexts decides whether a text that is no item may become the value. What is
 * to happen in the open list must be handed over before the click or key that opens it, since the
 * list is closed again before the checks run.
 */
#include "controls/ComboBox.h"

#include <gtest/gtest.h>

#include <array>

#include "AppTexts.h"
#include "actions/DragMouse.h"
#include "controls/DataClipboard.h"
#include "controls/DefinedControl.h"
#include "controls/Ring.h"
#include "heapobjs/Above.h"
#include "heapobjs/Annex.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/LabelEditing.h"
#include "heapobjs/MultiCosmetic.h"
#include "heapobjs/PanelImages.h"
#include "heapobjs/PropCallHelper.h"
#include "menus/BaseMenu.h"
#include "menus/Menus.h"
#include "mgcore/StringUtils.h"
#include "panel/KeyFocus.h"
#include "panel/TextOnPanel.h"
#include "panel/WhileMenuIsOpen.h"
#include "tables/Listbox.h"
#include "tdcore/TDContainer.h"
#include "windows/EventQueue.h"
#include "windows/Input.h"
#include "windows/Selections.h"

namespace {

TEST(SelectionLabelsTest, TheItemWithTheLongestBeginningIsFound) {
    // The entry apes is marked true and passed over: the text apes matches only the ap of Apple,
    // item 2 with length 2. mW and MW differ only in case, to show that the exact spelling wins
    // wherever the search starts.
    const std::vector<TextItem> items = {{"Banana"},     {"apricot"}, {"Apple"}, {"-"},
                                         {"apes", true}, {"apron"},   {"mW"},    {"MW"}};
    // The longest shared beginning wins, then the shortest item, then the first one from start on.
    // For ap, Apple and apron both have 5 letters, so start 0 gives item 2 and start 4 gives item
    // 5. With kTakesFirstMatch neither length nor start counts, hence item 1, apricot.
    const struct {
        std::string_view text;
        int32_t start;
        uint32_t options;
        int32_t index, length;
    } cases[] = {
        {"ap", 0, 0, 2, 2},  // the shortest, the first one of these
        {"ap", 4, 0, 5, 2},   {"ap", 4, kTakesFirstMatch, 1, 2},
        {"apr", 0, 0, 5, 3},  {"ap", 0, kMatchesCase, 5, 2},
        {"apes", 0, 0, 2, 2}, {"x", 0, 0, -1, 0},
        {"", 0, 0, -1, 0},    {"MW", 0, 0, 7, 2},
        {"mW", 7, 0, 6, 2},   {"M", 0, kTakesFirstMatch, 7, 1},
    };
    for (const auto& one : cases) {
        const ItemMatch match = FindTextItemByPrefix(items, one.text, one.start, one.options);
        EXPECT_EQ(one.index, match.index) << one.text;
        EXPECT_EQ(one.length, match.length) << one.text;
    }
    EXPECT_EQ(2, FindTextItem(items, "APPLE", 0, 0));
    EXPECT_EQ(-1, FindTextItem(items, "APPLE", 0, kMatchesCase));
    EXPECT_EQ(-1, FindTextItem(items, "Appl", 0, 0));
    EXPECT_EQ(7, FindTextItem(items, "MW", 0, 0));
    EXPECT_EQ(6, FindTextItem(items, "mw", 0, 0));
}

// Rects are top, left, bottom, right, while the click helpers take h before v: 20, 15 hits the
// text and 120, 15 the button.
class ComboBoxThreadTest : public TextOnPanelTest {
protected:
    void SetUp() override {
        // An ASSERT leaves only the function it stands in, so a failure in the base SetUp has to
        // be passed on here before panel is used.
        ASSERT_NO_FATAL_FAILURE(TextOnPanelTest::SetUp());
        constexpr Rect kPlace = {5, 10, 25, 110}, kButton = {5, 112, 25, 128};
        combo = AddControl<StdComboBox>(panel, kComboBoxClass, GetStringTDR(), {5, 10, 25, 128});
        text = AddText(combo, kTextPart, kPlace, kUnwrapped | kEditable, kSelectLabelClass);
        AddPart<Cosmetic>(combo, kCosmeticClass, kDropDownPart, kButton);
        combo->mouseWheelSupport = 3;
        PropRequest items(MakeArrayTD(1, GetStringTDR()));
        items.value.SetArraySize(3);
        // The literal holds three texts, each ended by a zero. The offsets 0, 4 and 10 are their
        // beginnings, and std::string stops at the next zero.
        for (int32_t i = 0; i < 3; i++)
            items.value.Element(i).SetString(std::string{"red\0green\0grey" + std::array{0, 4, 10}[size_t(i)]});
        items.Write(combo, {0x6347003});
        ASSERT_EQ(0, items.error);
        Open();
    }
    StdComboBox* combo = nullptr;
    Label* text = nullptr;
};

TEST_F(ComboBoxThreadTest, TypingCompletesFromTheItems) {
    ClickAt(20, 15);
    // For g, grey wins over green with 4 letters against 5; only gree rules it out.
    Type("g");
    EXPECT_EQ("grey", StrOf(text->GetText()));
    Type("re");
    EXPECT_EQ("grey", StrOf(text->GetText()));
    Type("e");
    EXPECT_EQ("green", StrOf(text->GetText()));
    Key(XK_KP_Enter);
    EXPECT_EQ("green", TextIn(combo));
    EXPECT_EQ(1, combo->currentItem);
    ClickAt(20, 15);
    Key(XK_End);
    Key(XK_Down);
    EXPECT_EQ("grey", TextIn(combo));
    Type("r");
    EXPECT_EQ("red", StrOf(text->GetText())) << "it replaces the chosen item";
    // Down goes from red to green, the first Up back to red, and the second stays there because
    // the keys don't wrap around.
    Key(XK_Down);
    Key(XK_Up);
    Key(XK_Up);
    EXPECT_EQ("red", TextIn(combo));
    Key(XK_KP_Enter);
    constexpr unsigned kWheelUp = 4, kWheelDown = 5, kWheelRight = 7;
    for (const auto& [button, value] :
         {std::pair(kWheelDown, "green"), {kWheelRight, "green"}, {kWheelUp, "red"}, {kWheelUp, "red"}}) {
        Click(window, 40, 15, button);
        WindowsFixture::Pump();
        EXPECT_EQ(value, TextIn(combo)) << button;
    }

    combo->selLabFlags = kTakesOtherTexts;
    ClickAt(20, 15);
    // Shift+Home selects and End drops the selection again, so the x goes behind red instead of
    // replacing it.
    Key(XK_Home, ShiftMask);
    Key(XK_End);
    Type("x");
    Key(XK_KP_Enter);
    EXPECT_EQ("redx", TextIn(combo));
    EXPECT_EQ(-1, combo->currentItem);
}
ALSO_WITH_TYPE_DEFS(ComboBoxThreadTest, TypingCompletesFromTheItems);

TEST_F(ComboBoxThreadTest, TheArrowKeysGoOnFromTheItemThatIsTyped) {
    constexpr KeySym kUp[] = {XK_Up, XK_Return};
    // The value is red, item 0, but g has completed to grey, item 2. Up has to count from what
    // shows and reach green, item 1; from red it could not move.
    for (const bool isInList : {false, true}) {
        combo->TakeValue(GetStringTDR(), AutoDSHandle<LStrHandle>(StdStringToLStrHandle("red")).Var());
        ClickAt(20, 15);
        TSetSelection(text->textRec, 0, 100);
        Type("g");
        ASSERT_EQ("grey", StrOf(text->GetText()));
        isInList ? ChooseInMenu(kUp, 120, 15) : Key(XK_Up);
        EXPECT_EQ("green", TextIn(combo)) << isInList;
    }
}

TEST_F(ComboBoxThreadTest, ReturnInItsListKeepsATextThatIsNoItem) {
    constexpr KeySym kReturn[] = {XK_Return};
    combo->selLabFlags = kTakesOtherTexts;
    // As blue is no item, no entry of the list stands for it. Return must then leave the value
    // alone instead of taking an item.
    combo->TakeValue(GetStringTDR(), AutoDSHandle<LStrHandle>(StdStringToLStrHandle("blue")).Var());
    ChooseInMenu(kReturn, 120, 15);
    EXPECT_EQ("blue", TextIn(combo));
    ClickAt(20, 15);
    TSetSelection(text->textRec, 0, 100);
    Type("black");
    ChooseInMenu(kReturn, 120, 15);
    EXPECT_EQ("black", TextIn(combo));
    combo->TakeValue(GetStringTDR(), AutoDSHandle<LStrHandle>(StdStringToLStrHandle("green")).Var());
    ClickAt(20, 15);
    TSetSelection(text->textRec, 0, 100);
    Key(XK_BackSpace);
    ChooseInMenu(kReturn, 120, 15);
    EXPECT_EQ("green", TextIn(combo)) << "without a text, the item that was there";
}

// Where people correct letters, it sets the caret.
TEST_F(ComboBoxThreadTest, AClickSelectsAllWhereOnlyItemsCanStand) {
    for (const uint32_t options : {0u, uint32_t{kTakesOtherTexts}}) {
        combo->selLabFlags = options;
        combo->TakeValue(GetStringTDR(), AutoDSHandle<LStrHandle>(StdStringToLStrHandle("green")).Var());
        ClickAt(options ? 40 : 20, 15);  // no double click
        int32_t start, end;
        TGetSelection(text->textRec, &start, &end);
        // All 5 letters of green are selected, so that the next letter starts a new choice. With
        // other texts allowed there is only a caret.
        EXPECT_EQ(options ? 0 : 5, end - start);
        Key(XK_Escape);
    }
}

TEST_F(ComboBoxThreadTest, NewItemsHaveEachValueOnce) {
    TestApp app;
    const AppTexts texts;  // with the template of the text that has the value
    auto* const list = AddPart<Listbox>(combo, kListboxControlClass, kItemListPart, {30, 10, 80, 110});
    list->objFlags |= kObjHidden;
    EXPECT_EQ(0, gTypeManager->AddType(vi->Settings(), GetInt32TDR(), &list->typeDesc));
    AutoDSHandle<CPStrHandle> names;
    ASSERT_EQ(0, CPStrSetEmptyCount(names.Var(), 0));
    // Appending at cnt keeps the names in step with the values below: one has 1, two has 2 and uno
    // has 1 again. That value is already taken, so uno is left out and two items remain.
    for (const char* name : {"one", "two", "uno"})
        ASSERT_EQ(0, CPStrInsert(names.Get(), AsPStr(name), (*names.Get())->cnt));
    LStrArrayHandle values = nullptr;
    ASSERT_EQ(0, LStrArraySetSize(&values, 3));
    for (int32_t i = 0; i < 3; i++) ASSERT_EQ(0, LStrFromPtr(&(*values)->elt[i], 1, &"121"[i]));
    EXPECT_EQ(0, PopulateSparseRingDDO(combo, names.Get(), reinterpret_cast<UHandle>(values), kItemsTakeOthers));
    EXPECT_EQ(2u, combo->GetComboItems().size());
    EXPECT_TRUE(combo->selLabFlags & kTakesOtherTexts);
    ClickAt(20, 15);
    Type("two");
    Key(XK_KP_Enter);
    EXPECT_EQ("2", TextIn(combo));
    EXPECT_EQ("two", StrOf(text->GetText()));
    const auto* const second = static_cast<Label*>(FindPart(combo, kSecondTextPart));
    ASSERT_TRUE(second);
    EXPECT_EQ("2", StrOf(second->GetText()));
    // Two values don't pair up with three names, so the call is refused.
    ASSERT_EQ(0, LStrArraySetSize(&values, 2));
    EXPECT_EQ(kErrBadArg, PopulateSparseRingDDO(combo, names.Get(), reinterpret_cast<UHandle>(values), 0));
    EXPECT_EQ(0, LStrArraySetSize(&values, 0));
}

TEST_F(ComboBoxThreadTest, OnlyItemsBecomeItsValue) {
    // The cases build on one another: x leaves the red of the case before it, and in xgrey it
    // doesn't keep the letters behind it from completing to grey. The extra key disturbs the
    // completed text before Enter, which still has to settle on an item.
    const struct {
        const char *typed, *value;
        KeySym then;
    } cases[] = {
        {"green", "green", XK_BackSpace}, {"red", "red", XK_Home}, {"x", "red", XK_End}, {"xgrey", "grey", XK_End}};
    for (const auto& c : cases) {
        ClickAt(20, 15);
        TSetSelection(text->textRec, 0, 100);
        Type(c.typed);
        Key(c.then);
        if (c.then == XK_Home) Type("r");  // "rred"
        Key(XK_KP_Enter);
        EXPECT_EQ(c.value, TextIn(combo));
        EXPECT_EQ(c.value, StrOf(text->GetText()));
    }
}

TEST_F(ComboBoxThreadTest, ATextThatBeginsAsAnItemKeepsItsCapitals) {
    PropRequest items(MakeArrayTD(1, GetStringTDR()));
    items.value.SetArraySize(1);
    items.value.Element(0).SetString("RED");
    items.Write(combo, {0x6347003});
    combo->selLabFlags = kTakesOtherTexts;
    for (const uint32_t flag : {0u, uint32_t{kUpdatesAtOnce}}) {
        text->objFlags |= flag;
        ClickAt(20, 15);
        TSetSelection(text->textRec, 0, 100);
        // RED is only the completion of what was typed. One more letter brings back the user's own
        // red, giving redo and not REDo. After Enter RED is the real text, so an added s gives
        // REDs.
        Type("red");
        EXPECT_EQ("RED", StrOf(text->GetText()));
        Type("o");
        Key(XK_KP_Enter);
        EXPECT_EQ("redo", TextIn(combo));
        ClickAt(20, 15);
        TSetSelection(text->textRec, 0, 100);
        Type("red");
        Key(XK_KP_Enter);
        ClickAt(20, 15);
        TSetSelection(text->textRec, 3, 3);
        Type("s");
        Key(XK_KP_Enter);
        EXPECT_EQ("REDs", TextIn(combo)) << "it went on from the item";
    }
}

TEST_F(ComboBoxThreadTest, OnlyItemsArePastedOverItsValue) {
    // The flag stays set once added, so the second round pastes where nobody can type.
    // CanPasteDataInto is true even for black; the refusal comes with the paste, which leaves
    // green in place. The newline after green doesn't keep it from matching the item.
    for (const uint32_t flags : {0u, uint32_t{kNoTextEdit}}) {
        text->objFlags |= flags;
        for (const auto& [copied, value] : {std::pair{"green\n", "green"}, {"black", "green"}, {"red", "red"}}) {
            CopyTextToClipboard(copied);
            EXPECT_TRUE(CanPasteDataInto(combo));
            PasteDataInto(combo);
            EXPECT_EQ(value, TextIn(combo));
            EXPECT_EQ(value, StrOf(text->GetText()));
        }
    }
}

TEST_F(ComboBoxThreadTest, TheValueItselfCanBeTyped) {
    const Label* const value = AddText(combo, kSecondTextPart, {40, 10, 60, 110}, kUnwrapped | kEditable);
    // The bounds are stretched to take in the added part, which the click at v 50 is meant for.
    combo->bounds.bottom = 60;
    combo->selLabFlags &= ~uint32_t{kTakesOtherTexts};
    for (const auto& [typed, expected] : {std::pair{"green", "green"}, {"blue", "green"}}) {
        ClickAt(20, 50);
        Key(XK_a, ControlMask);
        Type(typed);
        Key(XK_KP_Enter);
        EXPECT_EQ(expected, TextIn(combo));
        EXPECT_EQ(expected, StrOf(value->GetText()));
        EXPECT_EQ(expected, StrOf(text->GetText()));
    }
}

TEST_F(ComboBoxThreadTest, WhileTheUserTypesTheValueIsWhatShows) {
    text->objFlags |= kUpdatesAtOnce;
    for (const uint32_t options : {uint32_t{0}, uint32_t{kTakesOtherTexts}}) {
        combo->selLabFlags = options;
        ClickAt(20, 15);
        TSetSelection(text->textRec, 0, 100);
        // Each letter is checked against the value before Enter. The second round starts with
        // green selected, so its first g brings back grey.
        for (const auto& [key, shown] : {std::pair("g", "grey"), {"r", "grey"}, {"e", "grey"}, {"e", "green"}}) {
            Type(key);
            EXPECT_EQ(shown, StrOf(text->GetText()));
            EXPECT_EQ(shown, TextIn(combo));
        }
        Key(XK_KP_Enter);
        EXPECT_EQ("green", TextIn(combo));
    }
}

TEST_F(ComboBoxThreadTest, LettersOfAllAlphabetsAreCompleted) {
    PropRequest items(MakeArrayTD(1, GetStringTDR()));
    items.value.SetArraySize(1);
    items.value.Element(0).SetString("\u00E4hre");
    items.Write(combo, {0x6347003});
    ClickAt(20, 15);
    TSetSelection(text->textRec, 0, 100);
    WEvent key = {};
    key.what = weKey;
    key.input.virtualKey = vk2ByteChar;
    // Both UTF-8 bytes of the letter, C3 and A4, come in one event, the first one in the low eight
    // bits. The completion has to take them as one letter instead of matching half of it.
    key.input.character = 0xA4C3;
    EXPECT_TRUE(HandlePanelKey(key, panel->heap));
    EXPECT_EQ("\u00E4hre", StrOf(text->GetText()));
}

TEST_F(ComboBoxThreadTest, SpaceOpensTheListWhereNobodyTypes) {
    text->objFlags |= kNoTextEdit;
    Key(XK_Tab);
    ASSERT_EQ(combo, FocusOf(panel->heap));
    const std::function<void()> choose = [&] {
        // There is no value yet, so the first Down reaches red and the second green.
        for (const KeySym key : {XK_Down, XK_Down, XK_Return}) SendKey(key);
    };
    WhileMenuIsOpen(choose);
    Key(XK_space);
    EXPECT_EQ("green", TextIn(combo));
    EXPECT_EQ(combo, FocusOf(panel->heap));
}

TEST_F(ComboBoxThreadTest, ADroppedTextReplacesTheOldOneWhenItMayBeChosen) {
    constexpr Rect kPlace = {40, 10, 60, 110};
    auto* const from = AddControl<StdString>(panel, kStringClass, GetStringTDR(), kPlace);
    AddText(from, kTextPart, kPlace);
    for (StdString* const control : {from, static_cast<StdString*>(combo)})
        AddPart<Annex>(control, kAnnexClass, kAnnexPart, {})->annexDDOFlag = Annex::kDragTextOut | Annex::kDropText;
    const struct {
        const char *dragged, *value;
        uint32_t options;
    } cases[] = {{"green", "green", 0}, {"blue", "green", 0}, {"blue", "blue", kTakesOtherTexts}};
    for (const auto& c : cases) {
        combo->selLabFlags = c.options;
        ClickAt(20, 50);
        TSetSelection(from->TextPart()->textRec, 0, 100);
        Type(c.dragged);
        // Typing leaves nothing selected, so the text is selected again for the drag to have
        // something to carry. These points have v first: from 50 in the string to 15 in the combo
        // box.
        TSetSelection(from->TextPart()->textRec, 0, 100);
        Drag(window, {50, 15}, {15, 15});
        EXPECT_EQ(c.value, TextIn(combo)) << c.dragged;
    }
}

TEST_F(ComboBoxThreadTest, WhatNobodyCouldHaveChosenShowsInBrackets) {
    const auto shown = [this](const char* value) {
        PropRequest request(GetStringTDR());
        request.value.SetString(value);
        combo->DisplayVal(nullptr, request.value.data, 0);
        return StrOf(text->GetText());
    };
    EXPECT_EQ("blue", shown("blue"));
    // Only this flag differs from the call above, and it alone brings the brackets. Items and the
    // empty text still show plainly.
    text->objFlags |= kNoTextEdit;
    EXPECT_EQ("<blue>", shown("blue"));
    EXPECT_EQ("red", shown("red"));
    EXPECT_EQ("", shown(""));
}

TEST_F(ComboBoxThreadTest, ItsListHasTheNamesOfNewItems) {
    auto* const list = AddPart<Listbox>(combo, kListboxControlClass, kItemListPart, {30, 10, 80, 110});
    list->objFlags |= kObjHidden;
    EXPECT_EQ(0, gTypeManager->AddType(vi->Settings(), GetInt32TDR(), &list->typeDesc));
    const auto names = [this] {
        std::string all;
        for (const TextItem& item : combo->GetComboItems()) all += item.name + " ";
        return all;
    };
    PropRequest texts(MakeArrayTD(1, GetStringTDR()));
    // Two names meet three values: rot and gruen stand for red and green, while grey has no name
    // left and shows in brackets. Typing g then completes to gruen, but the value is green.
    texts.value.SetArraySize(2);
    texts.value.Element(0).SetString("rot");
    texts.value.Element(1).SetString("gruen");
    texts.Write(combo, {0x6347003});
    EXPECT_EQ(0, texts.error);
    EXPECT_EQ("rot gruen <grey> ", names());  // the values stay
    ClickAt(20, 15);
    Type("g");
    Key(XK_KP_Enter);
    EXPECT_EQ("green", TextIn(combo));
    EXPECT_EQ("gruen", StrOf(text->GetText()));

    PropRequest pairs(MakeArrayTD(1, (MakeClusterTD() << GetStringTDR() << GetStringTDR()).Canonical()));
    pairs.value.SetArraySize(2);
    // Each pair is a name and a value. Both get the value 1 at first, which is refused as a whole,
    // so the earlier items stay.
    for (int32_t i = 0; i < 2; i++) {
        pairs.value.Element(i).Element(0).SetString(i ? "two" : "one");
        pairs.value.Element(i).Element(1).SetString("1");
    }
    pairs.Write(combo, {0x6347004});
    EXPECT_EQ(1129, pairs.error);
    EXPECT_EQ("rot gruen <grey> ", names());
    pairs.value.Element(1).Element(1).SetString("2");
    pairs.Write(combo, {0x6347004});
    EXPECT_EQ(0, pairs.error);
    EXPECT_EQ("one two ", names());
    ClickAt(20, 15);
    Key(XK_Down);
    Key(XK_Down);
    EXPECT_EQ("2", TextIn(combo));
    // This takes away the item that is chosen. The value 2 isn't changed to fit the new list;
    // currentItem becomes -1 instead.
    pairs.value.SetArraySize(1);
    pairs.Write(combo, {0x6347004});
    EXPECT_EQ(-1, combo->currentItem);  // and not the text, which is the combo box's own value
    EXPECT_EQ("2", TextIn(combo));
}

TEST_F(ComboBoxThreadTest, WhatWasReadInTheListIsChosen) {
    // The list opens as red, green, grey, so its last entry is read as grey. In the new order grey
    // is item 0 and green is last: the choice has to go by the text and not by the position.
    const std::function<void()> reorder = [this] {
        PropRequest items(MakeArrayTD(1, GetStringTDR()));
        items.value.SetArraySize(3);
        for (int32_t i = 0; i < 3; i++) items.value.Element(i).SetString(std::array{"grey", "red", "green"}[size_t(i)]);
        items.Write(combo, {0x6347003});
    };
    WhileMenuIsOpen(reorder);
    ChooseLast(120, 15);
    EXPECT_EQ("grey", TextIn(combo));
    EXPECT_EQ(0, combo->currentItem);
}

TEST_F(ComboBoxThreadTest, TypingGoesOnWhileTheListIsOpen) {
    constexpr KeySym kGreen[] = {XK_g, XK_r, XK_e, XK_e, XK_Return};
    ChooseInMenu(kGreen, 120, 15);
    EXPECT_EQ("green", TextIn(combo));
    constexpr KeySym kOwn[] = {XK_r, XK_e, XK_d, XK_s, XK_Shift_L, XK_Return};
    combo->selLabFlags |= kTakesOtherTexts;
    ChooseInMenu(kOwn, 120, 15);
    EXPECT_EQ("reds", TextIn(combo));
    // Left moves the caret between b and e, so l and u land there and make blue.
    constexpr KeySym kCorrected[] = {XK_b, XK_e, XK_Left, XK_l, XK_u, XK_Return};
    ChooseInMenu(kCorrected, 120, 15);
    EXPECT_EQ("blue", TextIn(combo));
    // The g completes to grey, item 2, and two steps up from there lead to red.
    constexpr KeySym kPrevious[] = {XK_g, XK_Up, XK_Up, XK_Return};
    ChooseInMenu(kPrevious, 120, 15);
    EXPECT_EQ("red", TextIn(combo));
}

TEST_F(ComboBoxThreadTest, NoItemIsHighlightedForATextThatIsNone) {
    combo->selLabFlags |= kTakesOtherTexts;
    std::vector<int32_t> highlighted;
    const std::function<void()> type = [&] {
        // While the list is open the front window is the menu's, and its ref con holds the menu.
        // The events go straight to it, so that lastItem can be read after each key.
        auto* const list = reinterpret_cast<BaseMenu*>(WGetRefCon(WFirstWindow()));
        for (const char letter : {'g', '\b', '\b', 'x'}) {
            WEvent key = {};
            key.what = weMenuKey;
            MenuEventOf(key).item = list->lastItem;
            MenuEventOf(key).virtualKey = vkAscii;
            MenuEventOf(key).character = uint32_t(letter);
            list->HandleWindowEvent(&key);
            highlighted.push_back(list->lastItem);
        }
        SendKey(XK_Return);
    };
    WhileMenuIsOpen(type);
    Click(window, 120, 15);
    WindowsFixture::Pump();
    // The menu counts from 1, so 3 is grey and 2 is green. 0 means none, as after the second
    // backspace and after x, which begins no item.
    EXPECT_EQ((std::vector{3, 2, 0, 0}), highlighted);
}

TEST_F(ComboBoxThreadTest, TheListShowsInTheTextWhereTheKeysAre) {
    // Tab needs another control to go to; only then can the focus show that it left the combo box
    // after choosing.
    auto* const next = AddControl<StdString>(panel, kStringClass, GetStringTDR(), {35, 10, 55, 110});
    AddText(next, kTextPart, next->bounds);
    std::string shown;
    const std::function<void()> look = [&] { shown = StrOf(text->GetText()); };
    const auto press = [&](std::vector<KeySym> keys, KeySym last) {
        const std::function<void()> go = [&] {
            for (const KeySym key : keys) SendKey(key);
            SendKey(last);
        };
        WhileMenuIsOpen(go);
        Click(window, 120, 15);
        WindowsFixture::Pump();
    };
    // Home and Down lead to green in both calls. Escape has to undo that, while Tab takes it as
    // Return would and moves on.
    press({XK_Home, XK_Down}, XK_Escape);
    EXPECT_EQ("", StrOf(text->GetText())) << "as it was";
    EXPECT_FALSE(text->objFlags & kTextHasChanged) << "programs hear of no change";
    press({XK_Home, XK_Down}, XK_Tab);
    EXPECT_FALSE(IsMenuTracked());
    EXPECT_EQ("green", TextIn(combo));
    EXPECT_EQ(next, FocusOf(panel->heap));
}

TEST_F(ComboBoxThreadTest, AClickIntoTheTextBesideItsListSetsTheCaret) {
    const std::function<void()> click = [this] { Click(window, 20, 15); };
    WhileMenuIsOpen(click);
    Click(window, 120, 15);
    WindowsFixture::Pump();
    // No click comes in between: the one that left the list must already have put the caret into
    // the text for the g to arrive there.
    Type("g");
    Key(XK_KP_Enter);
    EXPECT_EQ("grey", TextIn(combo));
}

TEST_F(ComboBoxThreadTest, TheListLeavesTheTextInSight) {
    WMove(window, 40, 100);  // with room above and below
    WindowsFixture::Pump();
    // The first round ends by choosing the last item, so the second opens with grey as the value.
    // The list must still start at the combo box's lower edge, v 25, and not shift to lay the
    // chosen item over the text.
    for (const char* const before : {"", "grey"}) {
        EXPECT_EQ(before, TextIn(combo));
        Rect list = {};
        const std::function<void()> look = [&] {
            WGetContentRect(WFirstWindow(), &list);
            SendKey(XK_End);
            SendKey(XK_Return);
        };
        WhileMenuIsOpen(look);
        Click(window, 120, 15);
        WindowsFixture::Pump();
        Point below = {25, 10};
        WLocalToGlobal(window, &below);
        EXPECT_NEAR(below.v, list.top, 3) << before;
    }
}

TEST_F(ComboBoxThreadTest, ItsArrowLooksPressedWhileTheListIsOpen) {
    // The plain part has to go first, since the new one takes the same part number and FindPart
    // looks for that.
    ASSERT_TRUE(ObjListRemove(combo->partsList, FindPart(combo, kDropDownPart)));
    auto* const arrow = AddPart<MultiCosmetic>(combo, kMultiCosmeticClass, kDropDownPart, {5, 112, 25, 128});
    for (int face = 0; face < 2; face++) {
        ASSERT_EQ(0, arrow->InsertPicture(face));
        arrow->entries[face].image = GetPanelImage(346);
    }
    oUpdate(combo, 0);
    for (const bool types : {true, false}) {
        if (!types) text->objFlags |= kNoTextEdit;
        // No face has the number -1, so the test fails if look never runs.
        int face = -1;
        const std::function<void()> look = [&] {
            WUpdate(window);
            face = arrow->index;
        };
        WhileMenuIsOpen(look);
        ChooseLast(120, 15);
        // The bool doubles as the expected face: 1, pressed, where text can be typed, and 0 with
        // kNoTextEdit.
        EXPECT_EQ(types, face);
        EXPECT_EQ(0, arrow->index);
    }
}

TEST_F(ComboBoxThreadTest, TheButtonOpensTheList) {
    SendButton(window, ButtonPress, 120, 15);
    SendButton(window, ButtonRelease, 120, 15);
    const WindHandle clock = WCreateEx(kEventHandlerStyle, nullptr, WindowsFixture::Handle, nullptr, 0, 0, 'c', 0);
    WindowsFixture::s_onEvent = [&](WEvent* event) {  // the keys come when the menu is open
        if (event->what != weTimer) return 0;
        // As long as the list isn't open the timer is started again, because keys sent too early
        // would miss the list.
        if (!IsMenuTracked()) return WStartTimer(clock, 10, 1) ? 1 : 0;
        for (const KeySym key : {XK_Down, XK_Down, XK_Return}) SendKey(key);
        return 1;
    };
    WStartTimer(clock, 10, 1);
    WindowsFixture::Pump();
    EXPECT_EQ("green", TextIn(combo));
    // The function refers to the local clock, so it has to be taken out before the test ends.
    WindowsFixture::s_onEvent = nullptr;
    WDestroy(clock);
}

}  // namespace
