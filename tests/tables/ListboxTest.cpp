/*
 * Drives a Listbox on an open panel with X events, key presses, menu commands, properties and
 * methods, and checks which rows are selected, what the items say and how far the list has
 * scrolled. Make builds the list and opens the panel, so it comes before anything that uses the
 * list. The helpers then turn rows in view into places in the window, which fits the place that
 * Make gives the list and its row height. The last tests use EventPanelTest instead, where a
 * program runs while its panel is changed.
 */
#include "tables/Listbox.h"

#include "AppTexts.h"
#include "InUTF8.h"
#include "actions/DragManager.h"
#include "context/UserProcTimer.h"
#include "controls/Boolean.h"
#include "controls/DefinedControl.h"
#include "controls/String.h"
#include "heapobjs/ClusterPane.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/PanelImages.h"
#include "heapobjs/PropCallHelper.h"
#include "panel/DragData.h"
#include "panel/EventPanel.h"
#include "panel/KeyFocus.h"
#include "panel/KeyMap.h"
#include "panel/PanelEvents.h"
#include "panel/UsersPlace.h"
#include "panel/WindowPicture.h"
#include "tables/ListStyles.h"
#include "tables/TableOnPanel.h"
#include "typedesc/Table.h"
#include "undo/Transactions.h"
#include "windows/Input.h"

namespace {

// Rows here are counted from the top of the view, not from the first item: after scrolling, row 2
// of Send is another item. The time of the events goes on only where a helper adds to it, which
// decides whether two clicks are a double click.
class ListboxThreadTest : public TextOnPanelTest {
protected:
    // The list is 80 pixels high, so five rows fit. Many of the expected scroll positions below
    // rest on this.
    static constexpr int kRowHeight = 16;

    // The value is an array of rows if several can be selected, else a single row. In a cluster
    // the list is put into the cluster's pane, gets its type by hand and has to be inserted in the
    // cluster's list of objects.
    void Make(bool several, std::vector<std::string> items, bool inCluster = false) {
        const Rect outer = {10, 10, 90, 130};
        const TDImpPtr type = several ? MakeArrayTD(1, GetInt32TDR()) : GetInt32TDR();
        if (inCluster) {
            const TDImpPtr whole = (MakeClusterTD() << type).Canonical();
            auto* const cluster = AddControl<StdCluster>(panel, kClusterClass, whole, outer);
            listbox = AddToPane<Listbox>(GivePane(cluster, outer), kListboxControlClass, outer);
            listbox->typeDesc = AddTypeToVI(panel->heap, type);
            EXPECT_EQ(0, ObjListInsert(&cluster->ddoList, listbox, ObjList::kAtEnd));
        } else {
            listbox = AddControl<Listbox>(panel, kListboxControlClass, type, outer);
        }
        AddTableParts(listbox, outer, false);
        listbox->tableFlags = BaseTable::kNoRowLines | BaseTable::kNoColumnLines;
        listbox->listboxFlags = several ? uint32_t{BaseListbox::kSeveral} : 0;
        listbox->selectionColor = 0x3060C0;
        listbox->focusRow = listbox->lastSelRow = -1;
        ItemTexts& texts = listbox->Data().texts;
        texts.Resize(int32_t(items.size()), 1);
        for (size_t i = 0; i < items.size(); i++) texts.At(int32_t(i), 0) = std::move(items[i]);
        // -1 means that no item is selected, whereas 0 would be the first one.
        if (!several) *static_cast<int32_t*>(listbox->owner->DataPtr(listbox, 0)) = -1;
        Open();
    }
    void Send(int type, int row, unsigned state) {
        XEvent event = {};
        event.type = type;
        event.xbutton.window = WGetXWindow(window);
        event.xbutton.x = 40;
        // This is the middle of the row: row 2 is at 50. Row 9, at 162, lies below the list, which
        // ends at 90.
        event.xbutton.y = 10 + row * kRowHeight + 8;
        event.xbutton.button = type == MotionNotify ? 0 : 1;
        event.xbutton.time = m_time;
        // X reports the buttons as they were just before the event, so the button is missing from
        // the state of its own press but not from that of its release.
        event.xbutton.state = state | (type == ButtonPress ? 0u : unsigned(Button1Mask));
        XSendEvent(gDisplay, event.xbutton.window, 0, 0, &event);
    }
    // Moves the mouse over each row on the way, and sends no movement if both rows are the same.
    // The whole gesture is sent before Pump handles any of it, so the release is already on its
    // way when the list begins to follow the mouse.
    void Sweep(int from, int to, unsigned state) {
        m_time += 2000;  // no double click
        Send(ButtonPress, from, state);
        for (int row = from; row != to;) Send(MotionNotify, row += from < to ? 1 : -1, state);
        Send(ButtonRelease, to, state);
        WindowsFixture::Pump();
    }
    void ClickRow(int row, unsigned state = 0) { Sweep(row, row, state); }
    // The time is still that of the click before, which makes this the second half of a double
    // click.
    void ClickAgain(int row) {  // at once
        Send(ButtonPress, row, 0);
        Send(ButtonRelease, row, 0);
        WindowsFixture::Pump();
    }
    // The keys in the state are held at the press but no longer at the release.
    void ClickAndLetKeysGo(int row, unsigned state) {
        m_time += 2000;
        Send(ButtonPress, row, state);
        Send(ButtonRelease, row, 0);
        WindowsFixture::Pump();
    }
    // The timer calls a plain function with numbers, so the test comes as an address in the first
    // one. The same goes for the two below.
    static void LetGoBelow(uint64_t test, uint64_t, uint64_t, uint64_t) {
        auto* const self = reinterpret_cast<ListboxThreadTest*>(test);
        self->Send(MotionNotify, 9, 0);
        self->Send(ButtonRelease, 9, 0);
    }
    static void LetGoOfLast(uint64_t test, uint64_t, uint64_t, uint64_t) {
        reinterpret_cast<ListboxThreadTest*>(test)->Send(ButtonRelease, 4, 0);
    }
    static void ScrollAndDrop(uint64_t test, uint64_t, uint64_t, uint64_t) {
        auto* const self = reinterpret_cast<ListboxThreadTest*>(test);
        // The list is scrolled while the mouse stays where it is: row 2 in view is item 6 from now
        // on.
        self->listbox->SetFirstInView(true, 4);
        for (const int type : {MotionNotify, ButtonRelease}) self->Send(type, 2, 0);
    }
    // The point has the vertical coordinate first, as Rect has the top first.
    uint32_t Choose(int32_t item, int row) const {
        return ChooseItem(listbox, item, {int16_t(10 + row * kRowHeight + 8), 40});
    }
    std::string Texts() const {
        std::string out;
        // Each cell is followed by a space, so an empty one shows as a lone space.
        for (int32_t row = 0; row < listbox->ItemCount(); row++)
            for (int32_t col = 0; col < listbox->DataSize(false); col++) out += listbox->CellText({row, col}) + " ";
        return out;
    }
    std::vector<int32_t> Selected() const { return listbox->SelectedRows(); }
    using Rows = std::vector<int32_t>;

    Listbox* listbox = nullptr;

private:
    Time m_time = 5000;
};

TEST_F(ListboxThreadTest, ChoosesOneItem) {
    Make(false, {"Apple", "Banana", "Blueberry", "Cherry", "Date", "Elderberry", "Fig", "Grape"});
    EXPECT_EQ(Rows{}, Selected());
    ClickRow(1);
    EXPECT_EQ(Rows{1}, Selected());
    ClickRow(1, ControlMask);
    EXPECT_EQ(Rows{}, Selected()) << "it may be empty";
    ClickRow(2);
    Key(XK_Up);
    EXPECT_EQ(Rows{1}, Selected());
    Key(XK_End);
    // Five of the eight items fit, so the last one can't be in view without scrolling.
    EXPECT_EQ(Rows{7}, Selected());
    EXPECT_GT(listbox->indexPosRow, 0) << "it is in view";
    listbox->listboxFlags |= BaseListbox::kAnyCase;
    // The search begins after the selected item and goes round: from Grape, b finds Banana, and
    // the next b finds Blueberry.
    Type("b");  // and again: the next one with it
    EXPECT_EQ(Rows{1}, Selected());
    Type("b");
    EXPECT_EQ(Rows{2}, Selected());
}

TEST_F(ListboxThreadTest, TheSameCaseComesFirstWhereCaseDoesNotCount) {
    Make(false, {"Data.x", "dog", "data.x", "Date"});
    listbox->listboxFlags |= BaseListbox::kAnyCase;
    ClickRow(3);
    // Data.x comes earlier in the list and matches but for its case, yet the exact match is taken.
    // There is none for date, so Date will do.
    Type("data.x");
    EXPECT_EQ(Rows{2}, Selected());
    ClickRow(1);
    Type("date");
    EXPECT_EQ(Rows{3}, Selected());
    // From item 2 the letter goes on to 3, then round the end of the list to 0 and 1.
    ClickRow(2);
    for (const int32_t row : {3, 0, 1}) {  // a letter that is repeated goes on in any case
        Type("d");
        EXPECT_EQ(Rows{row}, Selected());
    }
}

TEST_F(ListboxThreadTest, ChoosesSeveral) {
    Make(true, {"a", "b", "c", "d", "e"});
    // Row 2 is disabled: ranges and Control+A leave it out, and a click on it selects nothing.
    listbox->Data().disabled = {2};
    ClickRow(1);
    ClickRow(4, ShiftMask);
    EXPECT_EQ((Rows{1, 3, 4}), Selected()) << "but not the disabled one";
    ClickRow(3, ControlMask);
    EXPECT_EQ((Rows{1, 4}), Selected());
    ClickRow(2);
    EXPECT_EQ(Rows{}, Selected());
    Key(XK_a, ControlMask);
    EXPECT_EQ((Rows{0, 1, 3, 4}), Selected());
    ClickRow(1);
    // The focus goes from 1 over the disabled row 2 to 3, where Space adds the item. Two steps
    // back, Space takes item 1 out again.
    Key(XK_Down, ControlMask);
    Key(XK_Down, ControlMask);
    Key(XK_space, ControlMask);
    EXPECT_EQ((Rows{1, 3}), Selected()) << "with Control the focus moves alone";
    Key(XK_Up, ControlMask);
    Key(XK_Up, ControlMask);
    Key(XK_space, ControlMask);
    EXPECT_EQ(Rows{3}, Selected());
    // The letter selects item 0. The Space that follows must act on the focus and not count as one
    // more letter of a name.
    Type("a");
    for (const KeySym key : {XK_Down, XK_space}) Key(key, ControlMask);
    EXPECT_EQ((Rows{0, 1}), Selected()) << "also right after a letter";
    listbox->listboxFlags |= BaseListbox::kAtLeastOne;
    ClickRow(0);
    ClickRow(0, ControlMask);
    EXPECT_EQ(Rows{0}, Selected()) << "the last one stays";
}

TEST_F(ListboxThreadTest, ControlMovesTheFocusAloneInAClusterToo) {
    Make(true, {"a", "b", "c"}, true);
    ASSERT_EQ(0, SetKeyFocus(panel->heap, listbox, 0, nullptr));
    // Control+Up goes from 2 to 1 and then to 0, and the list keeps the keys. One more step has
    // nowhere to go, so the focus leaves the list for another object.
    listbox->focusRow = 2;
    Key(XK_Up, ControlMask);
    EXPECT_EQ(listbox, FocusOf(panel->heap));
    Key(XK_space, ControlMask);
    EXPECT_EQ(Rows{1}, Selected());
    Key(XK_Up, ControlMask);
    EXPECT_EQ(listbox, FocusOf(panel->heap));
    Key(XK_Up, ControlMask);
    EXPECT_NE(listbox, FocusOf(panel->heap)) << "there is nothing above the first item";
    ASSERT_EQ(0, SetKeyFocus(panel->heap, listbox, 0, nullptr));
    listbox->focusRow = 1;
    // The style is for all lists, so it is set back at once, before the next expectation.
    TheListStyle() = ListStyle::kPlain;
    Key(XK_Up, ControlMask);
    TheListStyle() = ListStyle::kUsual;
    EXPECT_NE(listbox, FocusOf(panel->heap)) << "there these keys do nothing in the list";
}

// Events tell the place of the mouse in the panel's pane, whatever the list lies in.
TEST_F(ListboxThreadTest, ProgramsFindTheItemUnderTheMouseInAClusterToo) {
    constexpr uint32_t kRowAtPoint = 0x06337000;
    Make(false, {"a", "b", "c"}, true);
    // The cluster's contents are scrolled, so a list that didn't add up the panes around it would
    // find another row.
    static_cast<Pane*>(listbox->owner)->origin = {20, 20};
    const QXLocalValue point((MakeClusterTD() << GetInt16TDR() << GetInt16TDR()).Canonical()), row(GetInt32TDR());
    point.Element(0).SetInt32(70);
    // The point is 16 + 8 pixels below the top of the list, which is the middle of row 1.
    point.Element(1).SetInt32(10 + 20 + listbox->bounds.top + kRowHeight + 8);  // the cluster lies at 10
    EXPECT_EQ(0, CallMethod(listbox, kRowAtPoint, {{}, point, row, {}}));
    EXPECT_EQ(1, row.GetInt32());
}

// What is selected may be what a program has written, and not what was clicked last.
TEST_F(ListboxThreadTest, GoesOnFromWhatProgramsHaveSelected) {
    Make(true, {"a", "b", "c", "d", "e"});
    ClickRow(0);
    // This is the state after a program has written the value: there is a selection but no row
    // with the focus. The Down key then starts from item 2.
    listbox->focusRow = -1;
    listbox->StoreSelection({2});
    Key(XK_Down);
    EXPECT_EQ(Rows{3}, Selected());
    // A program may select a disabled item, which a user can't. A click with Control on another
    // item must not drop it.
    listbox->Data().disabled = {1};
    listbox->StoreSelection({1, 2});
    ClickRow(4, ControlMask);
    EXPECT_EQ((Rows{1, 2, 4}), Selected()) << "only the one that was clicked changes";
    // Shift takes the range from the last click, 4, to 3, and Control keeps what was selected
    // outside it.
    ClickRow(3, ControlMask | ShiftMask);
    EXPECT_EQ((Rows{1, 2, 3, 4}), Selected()) << "also where more are added";
    ClickRow(3);
    // The program changes the selection between the two clicks. The second one still selects item
    // 3 and counts as a double click.
    listbox->StoreSelection({0});
    ClickAgain(3);
    EXPECT_EQ(Rows{3}, Selected());
    EXPECT_EQ(3, listbox->Data().doubleClickedRow);

    // What a click on a selected item changes waits for the end of the click, and is as it was meant at its beginning.
    listbox->listboxFlags |= BaseListbox::kDragsItems;
    listbox->StoreSelection({0, 3});
    ClickRow(0, ControlMask);
    EXPECT_EQ(Rows{3}, Selected());
    listbox->StoreSelection({0, 3});
    // Control is down at the press but up at the release. If the list asked for the keys at the
    // end, item 0 would be selected alone.
    ClickAndLetKeysGo(0, ControlMask);
    EXPECT_EQ(Rows{3}, Selected());
}

TEST_F(ListboxThreadTest, ProgramsGetTheRowsThatAreDragged) {
    const OpenTable types;
    Make(true, {"one", "two", "three"});
    // Gives the number of rows in the data of this kind, 1 for a kind that isn't an array, or -1
    // if the data doesn't have the kind.
    const auto dragged = [this](DragKind kind) {
        DragData data;
        EXPECT_EQ(0, listbox->MakeDragData(data));
        const QXLocalValue value(TypeOfDragKind(kind));
        return data.Get(kind, value.data) ? -1 : value.type.IsArray() ? value.ArrayElementCount() : 1;
    };
    listbox->StoreSelection({1});
    for (const DragKind kind : {kDragText, kDragListRow, kDragListRows}) EXPECT_EQ(1, dragged(kind)) << kind;
    listbox->StoreSelection({0, 2});
    EXPECT_EQ(2, dragged(kDragListRows));
    // Two rows can't be told as a single one, so that kind is missing.
    EXPECT_EQ(-1, dragged(kDragListRow));
    // -1 and 7 aren't rows of this list, and 1 is there twice, so a single row is left.
    listbox->StoreSelection({-1, 1, 1, 7});
    EXPECT_EQ(1, dragged(kDragListRows)) << "others would be removed from the list after the drop";
}

// A click on the selected item opens it a little later, unless something else happens first.
TEST_F(ListboxThreadTest, ItemsAreEditedInPlace) {
    Make(false, {"one", "two", "three"});
    listbox->listboxFlags |= BaseListbox::kEditsItems;
    ClickRow(1);
    // The click comes 2000 ms after the first, so it isn't a double click. The editor opens after
    // a delay, which is why it is closed at first and the test waits for it.
    ClickRow(1);
    EXPECT_FALSE(listbox->IsCellEdited());
    ASSERT_TRUE(WindowsFixture::PumpUntil([this] { return listbox->IsCellEdited(); }));
    // The whole text is selected when the editor opens, so x replaces it.
    Type("x");
    Key(XK_Return);
    EXPECT_EQ("x", listbox->CellText({1, 0}));
    EXPECT_FALSE(listbox->IsCellEdited());
    EXPECT_EQ(listbox, FocusOf(listbox->heap)) << "the next keys are for the list";
    listbox->EditCell({1, 0});
    Key(XK_Escape);
    EXPECT_EQ(listbox, FocusOf(listbox->heap));
    // What was typed is one step for undo, and the cancelled edit in between has added none.
    EXPECT_EQ(0, UndoRedo(vi.get(), kUndo));
    EXPECT_EQ("two", listbox->CellText({1, 0}));
    EXPECT_EQ(0, UndoRedo(vi.get(), kRedo));
    // Programs change the rows while the user types.
    listbox->EditCell({2, 0});
    Type("y");
    // One item is inserted above, so the edited item goes from row 2 to 3, and x from 1 to 2. The
    // text must end up in the item, not in the old row.
    listbox->MoveItems(0, 1);
    listbox->EndCellEdit();
    EXPECT_EQ("y", listbox->CellText({3, 0}));
    EXPECT_EQ("x", listbox->CellText({2, 0}));
    // This would need 2 to the power of 43 cells, so it has to be refused instead of making room
    // for them.
    EXPECT_TRUE(listbox->SetCellText({1 << 23, 1 << 20}, "far away") & kReplyFailed);
    ClickRow(0);
    ClickRow(0);
    // The second click has already started the wait for the editor when its item is removed.
    listbox->ReplaceItems({});
    EXPECT_FALSE(WindowsFixture::PumpUntil([this] { return listbox->IsCellEdited(); }, 700)) << "it has gone";
}

TEST_F(ListboxThreadTest, WhatIsTypedStaysWithItsItemWhenProgramsWriteAllAnew) {
    constexpr uint32_t kItems = 0x06337409;
    Make(false, {"one", "two", "three"});
    PropRequest items(MakeArrayTD(1, GetStringTDR()));
    // Edits the item in this row, writes a whole new list as a program does, and only then ends
    // the edit. The result shows which item has got the x.
    const auto writeWhileTyping = [&](int32_t row, const std::vector<std::string>& wanted) {
        listbox->EditCell({row, 0});
        Type("x");
        EXPECT_EQ(0, TextsToArray(wanted, items.value));
        items.Write(listbox, {kItems});
        listbox->EndCellEdit();
        return Texts();
    };
    // The edited item, two, is in row 2 of the new list, and x goes there. In the next case three
    // isn't in the shorter list, so its x is dropped.
    EXPECT_EQ("new one x three ", writeWhileTyping(1, {"new", "one", "two", "three"}));
    EXPECT_EQ("new one ", writeWhileTyping(3, {"new", "one"})) << "it has gone";

    EXPECT_EQ(0, TextsToArray({"on", "off", "on"}, items.value));
    items.Write(listbox, {kItems});
    // There is no off any more, but there are as many items as before, so x stays in row 1.
    EXPECT_EQ("on x on ", writeWhileTyping(1, {"on", "on", "on"})) << "it has another state, as others have";
    EXPECT_EQ(0, TextsToArray({"on", "off", "on"}, items.value));
    items.Write(listbox, {kItems});
    // An on exists in row 1 of the new list, but the edited item was row 0 and still is.
    EXPECT_EQ("x on off ", writeWhileTyping(0, {"off", "on", "off"})) << "all have another state";
    listbox->EditCell({1, 0});
    Type("y");
    // The list is empty for a moment while y is being typed, and still row 1 gets it once the list
    // is filled again.
    EXPECT_EQ(0, TextsToArray({}, items.value));
    items.Write(listbox, {kItems});
    EXPECT_EQ(0, TextsToArray({"on", "off"}, items.value));
    items.Write(listbox, {kItems});
    listbox->EndCellEdit();
    EXPECT_EQ("on y ", Texts()) << "the list was emptied and filled";
    EXPECT_EQ("", writeWhileTyping(1, {})) << "it stays empty";
}

// Else the next letters would choose another item.
TEST_F(ListboxThreadTest, RenamingGoesOnAfterAKeyThatPressesAButton) {
    auto* const button = AddControl<StdBool>(panel, kBooleanClass, GetBooleanTDR(), {50, 140, 70, 190});
    KeyMap(panel->heap).bind({vkF12, 0, 0}, button, KeyAction::Toggle);
    // The third item begins with b: if F12 ended the edit, the b after it would select row 2.
    Make(false, {"one", "two", "bolt"});
    ClickRow(1);
    listbox->EditCell({1, 0});
    Type("a");
    Key(XK_F12);
    Type("b");
    Key(XK_Return);
    EXPECT_EQ("ab", listbox->CellText({1, 0}));
    EXPECT_EQ(Rows{1}, Selected());

    listbox->EditCell({1, 0});
    // This remembers where the user was typing. The edit ends and a row is inserted above, so
    // Return would open the wrong item if it went by the row alone.
    const UsersPlace user(panel->heap);
    FinishKeyFocusEdit(panel->heap);
    listbox->MoveItems(0, 1);
    user.Return();
    EXPECT_FALSE(listbox->IsCellEdited()) << "another item is there now";
}

TEST_F(ListboxThreadTest, WhoScrollsAListOrOpensAMenuGoesOnTypingElsewhere) {
    constexpr Rect kPlace = {20, 140, 40, 195};
    constexpr KeySym kNothing[] = {XK_Escape};
    const AppTexts texts;
    auto* const text = AddControl<StdString>(panel, kStringClass, GetStringTDR(), kPlace);
    AddText(text, kTextPart, kPlace);
    Make(false, std::vector<std::string>(30, "item"));
    ClickAt(150, 30);
    Type("a");
    // The point is near the right edge of the list, which ends at 130. The string control must
    // keep its unfinished text, so its value is still empty after the click.
    ClickAt(124, 70);  // the scroll bar
    EXPECT_LT(0, listbox->indexPosRow);
    EXPECT_EQ("", TextIn(text)) << "he is still typing";
    Type("b");
    // The menu is opened over the string control with the third button and closed with Escape,
    // after which typing goes on behind the b.
    ChooseInMenu(kNothing, 150, 30, 3);
    Type("c");
    FinishKeyFocusEdit(panel->heap);
    EXPECT_EQ("abc", TextIn(text));
}
ALSO_WITH_TYPE_DEFS(ListboxThreadTest, WhoScrollsAListOrOpensAMenuGoesOnTypingElsewhere);

TEST_F(ListboxThreadTest, NothingScrollsUnderTheMouseWhenAnItemIsEdited) {
    Make(false, std::vector<std::string>(30, "item"));
    listbox->listboxFlags |= BaseListbox::kEditsItems;
    // Five rows of 17 pixels need 85 where there are 80. Bringing the last row wholly into view
    // would move another one under the mouse between the two clicks.
    for (int32_t row = 0; row < 5; row++) listbox->SetRowHeight(row, kRowHeight + 1);  // the last one is cut off
    for (int32_t i = 0; i < 2; i++) ClickRow(4);
    ASSERT_TRUE(WindowsFixture::PumpUntil([this] { return listbox->IsCellEdited(); }));
    EXPECT_EQ((CellIndex{4, 0}), listbox->EditedCell());
    EXPECT_EQ(0, listbox->indexPosRow);
}

TEST_F(ListboxThreadTest, KeysWorkWhateverProgramsDo) {
    Make(false, std::vector<std::string>(30, "item"));
    ClickRow(0);
    Key(XK_Page_Down);
    EXPECT_EQ(Rows{5}, Selected()) << "the first one that couldn't be seen";
    *static_cast<int32_t*>(listbox->owner->DataPtr(listbox, 0)) = INT32_MAX;  // there is no such item
    // With neither a focus nor an item for the value, Down begins at the first item.
    listbox->focusRow = -1;
    TheListStyle() = ListStyle::kPlain;
    Key(XK_Down);
    TheListStyle() = ListStyle::kUsual;
    EXPECT_EQ(Rows{0}, Selected());
}

TEST_F(ListboxThreadTest, LettersOfSeveralBytesFindItems) {
    Make(false, {"eau",
                 "\xC3\xA9"
                 "cole",
                 "\xC3\xA9tude", "fin"});
    ClickRow(0);
    WEvent key = {};
    key.what = weKey;
    key.window = window;
    key.input.virtualKey = vk2ByteChar;
    // These are the bytes C3 and A9, with the first one in the low byte, as the texts above begin
    // with them.
    key.input.character = 0xA9C3;
    // The key finds both items in turn and goes round from 2 to 1, passing over those with other
    // letters.
    for (const int32_t row : {1, 2, 1}) {
        WSendEvent(&key);
        EXPECT_EQ(Rows{row}, Selected());
    }
}

using ListboxUTF8ThreadTest = InUTF8<ListboxThreadTest>;
TEST_F(ListboxUTF8ThreadTest, SmallLettersFindCapitalOnes) {
    Make(false, {"eau", "\u00C9cole"});
    listbox->listboxFlags |= BaseListbox::kAnyCase;
    ClickRow(0);
    WEvent key = {};
    key.what = weKey;
    key.window = window;
    key.input.virtualKey = vk2ByteChar;
    // This is the small letter, C3 A9, while the item begins with the capital one, C3 89.
    key.input.character = 0xA9C3;
    WSendEvent(&key);
    EXPECT_EQ(Rows{1}, Selected());
}

TEST_F(ListboxThreadTest, LettersBelongTogetherThatWereTypedWithinASecond) {
    // The a goes on from ant to avocado. The v comes 900 ms later, so av is looked for and avocado
    // stays. The last v comes 1100 ms after that and begins a new word, which finds vanilla.
    constexpr struct {
        uint32_t letter, typedMs;
        int32_t row;
    } kKeys[] = {{'a', 1000, 1}, {'v', 1900, 1}, {'v', 3000, 2}};
    Make(false, {"ant", "avocado", "vanilla"});
    ClickRow(0);
    for (const auto& one : kKeys) {
        WEvent key = {};
        key.what = weKey;
        // The list takes the time of the key from here, so the test needn't wait.
        key.reserved = one.typedMs;
        key.window = window;
        key.input.virtualKey = vkAscii;
        key.input.character = one.letter;
        WSendEvent(&key);
        EXPECT_EQ(Rows{one.row}, Selected()) << one.typedMs;
    }
}

// The application may be told to let its lists behave in another way.
TEST_F(ListboxThreadTest, OtherWaysToChoose) {
    // Sets the style back when the scope ends, also if an assertion leaves the test early.
    struct StyleScope {
        explicit StyleScope(ListStyle style) : m_before(std::exchange(TheListStyle(), style)) {}
        ~StyleScope() { TheListStyle() = m_before; }
        const ListStyle m_before;
    };
    Make(true, {"ant", "bee", "cat", "dog", "eel"});
    // Each case goes on from the selection of the one before. In the plain style the mouse alone
    // leaves the last row selected, and with Shift each row on the way is switched: 4 and 3 are
    // added, then 2 and 3, already selected, are taken out. In the extending style Shift selects
    // from 1 to 3, and Control switches 2 and 3. Without a focus, a click on a selected item
    // changes nothing.
    const struct {
        ListStyle style;
        int from, to;
        unsigned state;
        Rows selected;  // one after the other
    } kSweeps[] = {
        {ListStyle::kPlain, 0, 2, 0, {2}},
        {ListStyle::kPlain, 4, 3, ShiftMask, {2, 3, 4}},
        {ListStyle::kPlain, 2, 3, ShiftMask, {4}},
        {ListStyle::kExtending, 1, 1, 0, {1}},
        {ListStyle::kExtending, 2, 3, ShiftMask, {1, 2, 3}},
        {ListStyle::kExtending, 2, 3, ControlMask, {1}},
        {ListStyle::kWithoutFocus, 3, 3, ControlMask, {1, 3}},
        {ListStyle::kWithoutFocus, 4, 4, ShiftMask, {1, 2, 3, 4}},
        {ListStyle::kWithoutFocus, 2, 2, 0, {1, 2, 3, 4}},
    };
    for (const auto& one : kSweeps) {
        const StyleScope style(one.style);
        Sweep(one.from, one.to, one.state);
        EXPECT_EQ(one.selected, Selected()) << int(one.style) << ' ' << one.from;
    }
    {
        const StyleScope style(ListStyle::kWithoutFocus);
        // Items 1 to 4 are selected, and Up goes to the one above them.
        Key(XK_Up);
        EXPECT_EQ(Rows{0}, Selected()) << "above the first one";
        Key(XK_Down, ShiftMask);
        EXPECT_EQ((Rows{0, 1}), Selected());
        // The first c finds cat. No item begins with cc, so the one that follows it in the
        // alphabet is chosen, dog.
        Type("cc");  // there is none: what comes next
        EXPECT_EQ(Rows{3}, Selected());
    }
    const StyleScope style(ListStyle::kPlain);
    // Forgets the letters typed above, so that they can't play a part in the keys below.
    gTyped.End();
    // Down moves the focus from 0 to 1 and leaves dog selected. Space then adds item 1.
    listbox->focusRow = 0;
    Key(XK_Down);
    EXPECT_EQ(Rows{3}, Selected()) << "only the focus moves";
    Key(XK_space);
    EXPECT_EQ((Rows{1, 3}), Selected());
}

TEST_F(ListboxThreadTest, ScrollsWhileTheMouseSelects) {
    Make(false, std::vector<std::string>(30, "item"));
    listbox->listboxFlags |= BaseListbox::kAtLeastOne;  // then the selection follows the mouse
    // This is posted before the press, because nothing else lets go of the button. Until it runs,
    // the mouse rests on the last row in view and the list goes on scrolling.
    ASSERT_EQ(0, PostUserProcAfterDelay(700, LetGoBelow, reinterpret_cast<uint64_t>(this)));
    Send(ButtonPress, 2, 0);
    Send(MotionNotify, 4, 0);
    WindowsFixture::Pump();
    EXPECT_GT(listbox->indexPosRow, 2);
    EXPECT_EQ(listbox->indexPosRow + 4, Selected()[0]) << "the last one in view";
}

TEST_F(ListboxThreadTest, TheFrameOfTheFocusFollowsTheMouse) {
    Make(false, {"a", "b", "c"});
    listbox->listboxFlags |= BaseListbox::kAtLeastOne;
    listbox->DisableItems({1});
    ClickRow(0);
    // The press is on a disabled item, which can't be selected, and the mouse then moves to one
    // that can. The selection and the frame must both arrive there, with no pixels of the frame
    // left in row 1.
    Sweep(1, 0, 0);
    EXPECT_EQ(Rows{0}, Selected());
    EXPECT_EQ(0u, PixelsLeftBehind(window));
}

TEST_F(ListboxThreadTest, TheFirstItemStaysWhereNoScrollBarBringsItBack) {
    Make(false, {"a", "b", "c", "d", "e"});
    // The rows need 18 + 4 * 16 = 82 pixels of 80. Scrolling to show the rest of row 4 would hide
    // the first item, and the user would have no bar to get it back.
    listbox->SetRowHeight(0, kRowHeight + 2);  // the last one is cut off a little
    FindPart(listbox, kVerticalBarPart)->objFlags |= kObjHidden;
    Sweep(1, 4, 0);
    EXPECT_EQ(0, listbox->indexPosRow);
}

// It begins a drag, near the edge where drags scroll.
TEST_F(ListboxThreadTest, ALongPressMovesNoRows) {
    const OpenTable types;
    Make(true, {"a", "b", "c", "d", "e", "f", "g", "h"});
    listbox->listboxFlags |= BaseListbox::kDragsItems | BaseListbox::kTakesDrops;
    // One selected row and several are both tried, as pressing on one of several must keep the
    // others.
    for (const Rows& rows : {Rows{4}, Rows{1, 4}}) {
        listbox->StoreSelection(rows);
        // The button is let go after a second in the row where it was pressed, so the drag ends
        // where it began and the order must stay.
        ASSERT_EQ(0, PostUserProcAfterDelay(1000, LetGoOfLast, reinterpret_cast<uint64_t>(this)));
        Send(ButtonPress, 4, 0);
        WindowsFixture::Pump();
        EXPECT_EQ(0, listbox->indexPosRow);
        EXPECT_EQ("a b c d e f g h ", Texts());
        EXPECT_EQ(rows, Selected());
    }
}

TEST_F(ListboxThreadTest, RowsAreDroppedWhereTheyWerePressedOnceTheListHasScrolled) {
    const OpenTable types;
    Make(true, {"a", "b", "c", "d", "e", "f", "g", "h", "i", "j"});
    listbox->listboxFlags |= BaseListbox::kDragsItems | BaseListbox::kTakesDrops;
    // The event waits until the drag runs. If the list scrolled earlier, the press would find
    // another item than c.
    PostUserProcEvent(ScrollAndDrop, reinterpret_cast<uint64_t>(this), 0, 0, 0, false,
                      [](uint64_t, uint64_t, uint64_t, uint64_t) { return !DragRuns(); });
    Send(ButtonPress, 2, 0);
    // This small movement starts the drag. After scrolling by 4, the mouse is over item 6, g, so c
    // is put behind it.
    Send(MotionNotify, 3, 0);
    WindowsFixture::Pump();
    EXPECT_EQ("a b d e f g c h i j ", Texts());
}

TEST_F(ListboxThreadTest, RowsCanBeDroppedNearTheEdgeBeforeTheListScrolls) {
    const OpenTable types;
    Make(true, {"a", "b", "c", "d", "e", "f", "g", "h"});
    listbox->listboxFlags |= BaseListbox::kDragsItems | BaseListbox::kTakesDrops;
    // Row 4 is the last in view and thus near the edge, but the button is released at once, so b
    // is dropped behind e without any scrolling.
    Sweep(1, 4, 0);
    EXPECT_EQ("a c d e b f g h ", Texts());
}

TEST_F(ListboxThreadTest, AClickChoosesItsRowAlthoughAProgramScrolls) {
    Make(false, std::vector<std::string>(30, "item"));
    listbox->listboxFlags |= BaseListbox::kAtLeastOne | BaseListbox::kEditsItems;
    for (int click = 0; click < 2; click++) {
        // The events go straight to the list, so that a program can scroll between each two of
        // them.
        for (const int32_t event : {weMouseDown, weMouseIdle, weMouseMove, weMouseUp}) {
            NewDoEventContext context;
            InitDoitRec(context.First(), listbox, FourCC("DDO "), kObjectItself, 0);
            ActionRecord record;
            record.event.what = event;
            record.where = record.track.where = {10 + 2 * kRowHeight + 8, 40};
            // The mouse moves by one pixel, which must not be taken for a choice of the item that
            // has come under it.
            record.where.h += event == weMouseMove;
            listbox->Doit(context.First(), kTrackAction, record);
            listbox->SetFirstInView(true, 5);
        }
        EXPECT_EQ(Rows{2}, Selected());
        // Back at the top, the second click is on item 2 again.
        listbox->SetFirstInView(true, 0);
    }
    EXPECT_TRUE(WindowsFixture::PumpUntil([this] { return listbox->IsCellEdited(); }));
    EXPECT_EQ(2, listbox->EditedCell().row) << "the second click renames it";
}

TEST_F(ListboxThreadTest, AClickOnTheUpperEdgeChoosesAnItemInView) {
    Make(false, std::vector<std::string>(30, "item"));
    listbox->SetFirstInView(true, 5);
    // The top edge belongs to the first row in view, item 5, and not to item 4, which is hidden
    // above it.
    ClickAt(40, 10);
    EXPECT_EQ(Rows{5}, Selected());
}

TEST_F(ListboxThreadTest, AFilteredListShowsAllHitsThatFit) {
    Make(false, std::vector<std::string>(30, "item"));  // five of them fit
    // Scrolls to a row, replaces the items with a number of empty ones and gives the first row in
    // view after that.
    const auto firstAfter = [&](int32_t first, int32_t items) {
        listbox->SetFirstInView(true, first);
        ItemTexts texts;
        texts.Resize(items, 1);
        listbox->ReplaceItems(std::move(texts));
        return listbox->indexPosRow;
    };
    // Row 20 is gone, so the last five of the nine items are shown, from 4 on. Of three items all
    // are shown if the old first row is gone, but row 2 still exists and stays on top.
    EXPECT_EQ(4, firstAfter(20, 9));
    EXPECT_EQ(0, firstAfter(4, 3));
    EXPECT_EQ(2, firstAfter(2, 3)) << "the place that the program has chosen";
    EXPECT_EQ(2, firstAfter(2, 30));

    // A list without columns keeps its place for the items that come next. With three columns
    // there is no column 3, so the view goes back to 0.
    const struct {
        int32_t wanted, columns, first;
    } kCases[] = {{3, 5, 3}, {3, 0, 3}, {3, 4, 3}, {3, 0, 3}, {3, 3, 0}, {4, 3, 4}};  // the last one: symbols alone
    for (const auto& c : kCases) {
        listbox->SetFirstInView(false, c.wanted);
        ItemTexts texts;
        texts.Resize(c.columns ? 2 : 0, c.columns);
        listbox->ReplaceItems(std::move(texts));
        EXPECT_EQ(c.first, listbox->indexPosCol) << c.columns;
    }
}

// What a property sets for items that come later is theirs.
TEST_F(ListboxThreadTest, ProgramsSetItUpInAnyOrder) {
    constexpr uint32_t kWidth = 0x06337402, kItems = 0x06337409, kSymbols = 0x0633740A, kMovesItems = 0x0633741F;
    Make(false, {"a"});
    listbox->headerImage = GetPanelImage(301);
    listbox->Cells().columnHeaders = {"header"};
    listbox->objFlags |= BaseTable::kShowsColumnHeaders;
    PropRequest symbols(GetInt32ArrayTDR()), items(MakeArrayTD(1, GetStringTDR())), no(GetBooleanTDR());
    constexpr int32_t kWanted[] = {0, 2, 3, 4};
    ASSERT_EQ(0, symbols.value.SetNumericArray(kTCInt32, kWanted, 4));
    // There is one item so far, but symbols for four are written. Those of the later items must
    // still be there when the items come.
    symbols.Write(listbox, {kSymbols});
    ASSERT_EQ(0, TextsToArray({"a", "b", "c", "d"}, items.value));
    items.Write(listbox, {kItems});
    symbols.Read(listbox, {kSymbols});
    ASSERT_EQ(4, symbols.value.ArrayElementCount());
    EXPECT_EQ(4, symbols.value.Element(3).GetInt32());
    BarState bar = listbox->StateOfBar(true);
    EXPECT_EQ(bar.visible, bar.total) << "all of them are in view, with the header";

    PropRequest width(GetInt32TDR());
    width.value.SetInt32(160);
    width.Write(listbox, {kWidth});
    EXPECT_EQ(0u, PixelsLeftBehind(window));
    constexpr int16_t kBeyond = 300;
    // The list's bounds are now far wider than its frame. Making the whole 160 wide would take
    // more from the frame than it has, so the property reports an error.
    listbox->bounds.right += kBeyond;  // its label is longer
    width.Write(listbox, {kWidth});
    EXPECT_NE(0, width.error) << "nothing would be left of the list";
    listbox->bounds.right -= kBeyond;
    width.value.SetInt32(0);
    width.Write(listbox, {kWidth});
    // A width of 0 doesn't make the frame vanish: it keeps 5 pixels.
    EXPECT_EQ(5, RectWidth(&FindPart(listbox, kFramePart)->bounds));

    listbox->listboxFlags |= BaseListbox::kDragsItems;  // one of the two that it switches
    no.Write(listbox, {kMovesItems});
    EXPECT_FALSE(listbox->listboxFlags & BaseListbox::kDragsItems);
}

TEST_F(ListboxThreadTest, ProgramsChooseTheRowOfTheFocusBeforeTheyFillTheList) {
    constexpr uint32_t kItems = 0x06337409, kFocusRow = 0x06337437;
    Make(false, {});
    PropRequest row(GetInt32TDR()), items(MakeArrayTD(1, GetStringTDR()));
    row.value.SetInt32(2);
    // Row 2 doesn't exist yet, but it is kept without an error, so that Down later goes from it to
    // 3.
    row.Write(listbox, {kFocusRow});
    EXPECT_EQ(0, row.error);
    ASSERT_EQ(0, TextsToArray({"a", "b", "c", "d"}, items.value));
    items.Write(listbox, {kItems});
    EXPECT_EQ(0, SetKeyFocus(listbox->heap, listbox, 0, nullptr));
    Key(XK_Down);
    EXPECT_EQ((std::vector<int32_t>{3}), listbox->SelectedRows());
}

TEST_F(ListboxThreadTest, LinesGoWithTheSymbolsOfTheFirstColumn) {
    constexpr uint32_t kSymbols = 0x0633740A;
    Make(false, {"a", "b", "c"});
    listbox->Data().texts.Resize(3, 2);
    listbox->tableFlags |= BaseListbox::kSymbolsInColumns;
    PropRequest symbols(GetInt32ArrayTDR());
    // The property writes the symbols of the active column, so the column is set first.
    const auto write = [&](int32_t column, const std::vector<int32_t>& wanted) {
        listbox->activeCell.col = column;
        ASSERT_EQ(0, symbols.value.SetNumericArray(kTCInt32, wanted.data(), int32_t(wanted.size())));
        symbols.Write(listbox, {kSymbols});
        EXPECT_EQ(0, symbols.error);
    };
    const auto isLine = [this](int32_t column) {
        return static_cast<const ListboxCell*>(listbox->GetCellInfo(1, column))->isSeparator;
    };
    write(1, {5, 6, 7});
    // The symbol -1 in the first column makes row 1 a line. Column 1 still has its own symbols
    // behind it.
    write(0, {0, -1, 3});
    EXPECT_TRUE(isLine(0) && isLine(1));
    // The 8 is written while row 1 is a line. It isn't shown, but it must not be lost, as it is
    // expected after the line is gone.
    write(1, {5, 8, 7});  // such as what the items are doing now
    EXPECT_FALSE(listbox->IsSelectable(1)) << "it is still a line";
    EXPECT_TRUE(isLine(0) && isLine(1)) << "through all columns";
    write(0, {0, -1, 3});
    write(0, {0, 0, 3});
    EXPECT_TRUE(listbox->IsSelectable(1));
    EXPECT_FALSE(isLine(0) || isLine(1));
    EXPECT_EQ(8, listbox->SymbolOf({1, 1})) << "it has stayed behind the line";
    EXPECT_EQ(3, listbox->SymbolOf({2, 0}));
    EXPECT_EQ(7, listbox->SymbolOf({2, 1})) << "that of another column";

    // From now on column 1 shows symbols and column 0 doesn't, so -1 in column 1 makes the line.
    listbox->ShowSymbolsIn(1, true);
    write(1, {0, -1, 0});
    EXPECT_FALSE(listbox->IsSelectable(1));
    write(1, {0, 0, 0});
    EXPECT_TRUE(listbox->IsSelectable(1)) << "the first column that shows symbols decides";
}

TEST_F(ListboxThreadTest, ItemsHaveSymbolsOfTheProgram) {
    constexpr uint32_t kGetSymbol = 0x06337002, kSetSymbol = 0x06337004, kResetSymbol = 0x06337006;
    constexpr uint32_t kRed = 0xFF0000;
    Make(false, {"a", "b"});
    listbox->listboxFlags |= BaseListbox::kShowsSymbols;
    const TDImpPtr bytes = MakeArrayTD(1, GetUInt8TDR()), corner = GetInt16TDR();
    const TDImpPtr bounds = (MakeClusterTD() << corner << corner << corner << corner).Canonical();
    const QXLocalValue image((MakeClusterTD() << GetInt32TDR() << GetInt32TDR() << bytes << bytes
                                              << MakeArrayTD(1, GetUInt32TDR()) << bounds)
                                 .Canonical());
    std::vector<uint8_t> pixels;
    // Three bytes for each pixel, red first, fit the depth of 24 bits that is set below.
    for (int32_t i = 0; i < 16 * 16; i++) pixels.insert(pixels.end(), {0xFF, 0, 0});
    image.Element(1).SetInt32(24);
    ASSERT_EQ(0, image.Element(2).SetNumericArray(kTCUInt8, pixels.data(), int32_t(pixels.size())));
    for (const int32_t side : {2, 3}) image.Element(5).Element(side).SetInt32(16);
    int32_t number = 50;  // no built-in one
    const QXDataPtr symbol = {GetInt32TDR(), &number};
    ASSERT_EQ(0, CallMethod(listbox, kSetSymbol, {{}, symbol, image}));
    listbox->SetSymbol({1, 0}, number);
    oUpdate(listbox, 0);
    WindowsFixture::Pump();
    const auto redPixels = [&] {
        const std::vector<uint32_t> all = PictureOf(window);
        return std::count_if(all.begin(), all.end(), [](uint32_t pixel) { return (pixel & 0xFFFFFF) == kRed; });
    };
    // The symbol has 16 * 16 red pixels. The limit allows for a margin of one pixel on each side
    // that is drawn over.
    EXPECT_GT(redPixels(), 14 * 14);

    const QXLocalValue read(image.type);
    ASSERT_EQ(0, CallMethod(listbox, kGetSymbol, {{}, symbol, read}));
    EXPECT_EQ(16, read.Element(5).Element(3).GetInt32());
    EXPECT_EQ(0xFF, read.Element(2).Element(0).GetInt32());
    ASSERT_EQ(0, CallMethod(listbox, kResetSymbol, {{}, symbol}));
    WindowsFixture::Pump();
    // Nobody asks for an update here: the reset itself has to get the list drawn again.
    EXPECT_EQ(0, redPixels());
    // -1 stands for a line, so a program can't give it an image.
    number = -1;
    EXPECT_EQ(1088, CallMethod(listbox, kSetSymbol, {{}, symbol, image}));
}

TEST_F(ListboxThreadTest, KeysMoveAHighlightedCell) {
    Make(false, {"a", "b"});
    listbox->listboxFlags |= BaseListbox::kHighlightsCell;
    ClickRow(0);
    // There are two items and one column, so the second Down and the Left have nowhere to go, and
    // the cell stays at {1, 0}.
    Key(XK_Down);
    Key(XK_Down);
    Key(XK_Left);
    EXPECT_TRUE((listbox->Data().clickedCell == CellIndex{1, 0}));
}

// While its panel is edited.

TEST_F(ListboxThreadTest, ItsMenuChangesItemsAndColumns) {
    enum : int32_t { kEnable = 19, kDisable, kInsertRow = 378, kInsertColumn, kDeleteRow, kDeleteColumn, kLine = 3042 };
    Make(false, {"a", "b", "c"});
    listbox->Cells().rowHeaders = {"1", "2", "3"};
    ClickRow(1);
    Choose(kDisable, 1);
    // The item that was selected can't stay so once it is disabled.
    EXPECT_EQ(Rows{}, Selected());
    ClickRow(2);
    // An empty item is inserted on top, so everything that goes by row moves down by one: the
    // selection from 2 to 3, the disabled item from 1 to 2, and the row headers.
    Choose(kInsertRow, 0);
    EXPECT_EQ(" a b c ", Texts());
    EXPECT_EQ(Rows{3}, Selected());
    EXPECT_EQ(Rows{2}, listbox->Data().disabled);
    EXPECT_EQ("1", listbox->CellText({1, kHeaderIndex}));
    Choose(kEnable, 2);
    EXPECT_TRUE(listbox->IsSelectable(2));
    Choose(kDeleteRow, 0);
    // Row 7 would be at 130, below the list, so there is no item to delete.
    Choose(kDeleteRow, 7);
    EXPECT_EQ("a b c ", Texts());
    Choose(kLine, 2);
    EXPECT_EQ(Rows{}, Selected()) << "a line can't be";
    Choose(kDeleteColumn, 0);
    EXPECT_EQ("a b c ", Texts()) << "the only one stays";
    Choose(kInsertColumn, 0);
    listbox->SetCellText({1, 0}, "x");
    // The new column comes first, so each item begins with an empty cell, except for the one that
    // got an x.
    EXPECT_EQ(" a x b  c ", Texts());
    Choose(kDeleteColumn, 0);
    EXPECT_EQ("a b c ", Texts());
}

TEST_F(ListboxThreadTest, AClickOpensItsMenuWhileThePanelIsEdited) {
    const AppTexts texts;
    Make(false, {"a", "b"});
    vi->SetInstrState(vi->GetInstrState() | viPanelIsEdited);
    // The click is in the first row, and the last entry of the menu is chosen, which sets this
    // flag.
    ChooseLast(40, 18, 3);
    EXPECT_TRUE(listbox->tableFlags & BaseListbox::kNoRoomWithoutSymbol);
}

TEST_F(ListboxThreadTest, ItsValueBecomesAnArrayForSeveralItems) {
    enum : int32_t { kOneValue = 901, kAtMostOne = 952, kAnyNumber = 954 };
    Make(false, {"a", "b", "c"});
    ClickRow(1);
    // The type of the value changes from a number to an array, and item 1, selected before,
    // becomes its one element.
    Choose(kAnyNumber, 0);
    EXPECT_TRUE(ObjGetTDR(listbox).IsArray());
    EXPECT_EQ(Rows{1}, Selected());
    ClickRow(2, ControlMask);
    EXPECT_EQ((Rows{1, 2}), Selected());
    Choose(kAtMostOne, 0);
    EXPECT_TRUE(ObjGetTDR(listbox).IsArray()) << "until it is to be another one";
    // Going back to a single number keeps the first of the selected rows.
    Choose(kOneValue, 0);
    EXPECT_EQ(1, *static_cast<int32_t*>(listbox->owner->DataPtr(listbox, 0)));
    // Nothing is selected now, so the number is -1. It must become an empty array and not one with
    // -1 in it.
    ClickRow(1, ControlMask);
    EXPECT_EQ(0, listbox->UseSeveral(true));
    EXPECT_EQ(Rows{}, Selected());
}

TEST_F(ListboxThreadTest, TypingGoesOnWithTheNextItem) {
    Make(false, {"a", "b"});
    ClickRow(0);
    listbox->EditCell({0, 0});
    Type("x");
    Key(XK_Return);
    EXPECT_FALSE(listbox->IsCellEdited()) << "the panel isn't edited";
    vi->SetInstrState(vi->GetInstrState() | viPanelIsEdited);
    listbox->EditCell({0, 0});
    // While the panel is edited, Return opens the next item: y goes into row 1, and Shift+Up leads
    // back to row 0.
    Key(XK_Return);
    Type("y");
    Key(XK_Up, ShiftMask);
    EXPECT_EQ((CellIndex{0, 0}), listbox->EditedCell());
    Type("z");
    // Shift+Return inserts an item behind z. Return then goes on to y, and from there, the end of
    // the list, to one more item. No empty item is left after the final Return.
    Key(XK_Return, ShiftMask);
    Type("new");
    Key(XK_Return);
    Key(XK_Return);
    Type("last");
    Key(XK_Return);
    EXPECT_EQ("z new y last ", Texts());
    while (!UndoRedo(vi.get(), kUndo)) continue;
    // Undoing until there is nothing more also takes back the x that was typed before the panel
    // was edited.
    EXPECT_EQ("a b ", Texts());
    while (!UndoRedo(vi.get(), kRedo)) continue;
    EXPECT_EQ("z new y last ", Texts());
    listbox->tableFlags |= BaseTable::kReturnIsText;
    listbox->EditCell({0, 0});
    Key(XK_Return, ShiftMask);
    EXPECT_EQ((CellIndex{0, 0}), listbox->EditedCell()) << "the text has one more line";
    EXPECT_EQ(4, listbox->ItemCount());
}

using ListboxEventsThreadTest = EventPanelTest;

TEST_F(ListboxEventsThreadTest, AProgramsValueStaysWhatItIs) {
    auto* const listbox = AddControl<Listbox>(static_cast<SuperCluster*>(HeapExtension(Panel())->root),
                                              kListboxControlClass, GetInt32TDR(), {10, 90, 98, 190});
    // While the program runs, the type of its value can't change, so the call gives an error and
    // the value stays a number.
    EXPECT_EQ(1073, listbox->UseSeveral(true));
    EXPECT_FALSE(ObjGetTDR(listbox).IsArray());
    EndProgram();
}

TEST_F(ListboxEventsThreadTest, ProgramsAreAskedAboutWhatIsTyped) {
    const OpenTable types;
    auto* const listbox = AddControl<Listbox>(static_cast<SuperCluster*>(HeapExtension(Panel())->root),
                                              kListboxControlClass, GetInt32TDR(), {10, 90, 98, 190});
    AddTableParts(listbox, {10, 90, 98, 190}, false);
    EventStructure events(Header(), {{1, 0, kCellEditQuestion, kOfControl, listbox->uid}});
    listbox->MoveItems(0, 2);
    // The text isn't stored at once: the program is asked first, and the item stays empty until
    // its answer is done and Pump has run.
    listbox->StoreCellText({1, 0}, "x");
    EXPECT_EQ("", listbox->CellText({1, 0}));
    ASSERT_EQ(1, events.Take());
    events.Done();
    WindowsFixture::Pump();
    EXPECT_EQ("x", listbox->CellText({1, 0}));

    listbox->StoreCellText({1, 0}, "y");
    ASSERT_EQ(1, events.Take());
    // The program removes the item during the question. The y then has no item and is dropped, and
    // it must not bring row 1 back.
    listbox->MoveItems(1, -1);
    events.Done();
    WindowsFixture::Pump();
    EXPECT_EQ(1, listbox->ItemCount()) << "its answer was to remove the item";
    EndProgram();
}

}  // namespace
