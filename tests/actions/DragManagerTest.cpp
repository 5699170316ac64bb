/*
 * Sends mouse events to a real window and checks what source, target and program hold after a
 * drag: text between strings, rows between lists, and data that a program drags by itself. A plain
 * drag is a press, a short move, a release and a Pump that handles them. Where something must
 * change in the middle, a posted procedure waits until DragRuns() holds, makes the change and then
 * sends the release. Tests with event structures answer the drag's questions on a second thread or
 * inside PumpUntil, while the main thread keeps pumping. Points are {v, h}, but SendMouse takes x
 * before y.
 */
#include "actions/DragManager.h"

#include <atomic>
#include <chrono>
#include <optional>
#include <thread>

#include "Texts.h"
#include "actions/DragMouse.h"
#include "controls/Array.h"
#include "controls/String.h"
#include "events/Above.h"
#include "events/ProgramEvents.h"
#include "heapobjs/Annex.h"
#include "heapobjs/PropCallHelper.h"
#include "mgcore/StringUtils.h"
#include "panel/EventPanel.h"
#include "panel/PanelEvents.h"
#include "panel/TextOnPanel.h"
#include "panes/SplitPanel.h"
#include "protocols/FPObserver.h"
#include "qxrt/DragData.h"
#include "tables/Listbox.h"
#include "tables/TableOnPanel.h"
#include "tdcore/QXDataPtr.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDArray.h"
#include "typedesc/DSTM.h"
#include "typedesc/Table.h"
#include "undo/Transactions.h"
#include "vi/VIDisposal.h"
#include "vicontrols/SubPanel.h"
#include "windows/TrackingLoop.h"

namespace {

// The flags sit in an Annex part that is added here, so this is for a control that has none yet.
void SetDragOptions(Grouper* control, uint32_t options) {
    AddPart<Annex>(control, kAnnexClass, 66, {})->annexDDOFlag = options;
}

// Names that begin with QX_ can't be added by hand, not even a made-up one such as QX_other; a
// text gets in through AddText. Has compares the type exactly, while Get converts: the int32 7
// comes out as the double 7.
TEST(DragDataTest, NamesOfTheEngineKeepTheirTypes) {
    ASSERT_EQ(0, NewTypeManager());
    DragData data;
    const int32_t number = 7;
    EXPECT_EQ(kErrDragDataReserved, data.Add("QX_TEXT", GetInt32TDR(), &number));
    EXPECT_EQ(kErrDragDataReserved, data.Add("QX_other", GetInt32TDR(), &number));
    EXPECT_EQ(0, data.Add("own", GetInt32TDR(), &number));
    // A name is taken once, and another type doesn't make it a new one.
    EXPECT_EQ(kErrDragDataTwice, data.Add("own", GetStringTDR(), &number));
    EXPECT_EQ(0, data.AddText("dragged"));
    EXPECT_TRUE(data.Has(kDragText));
    EXPECT_TRUE(data.Has("own", GetInt32TDR()));
    EXPECT_FALSE(data.Has("own", GetFloat64TDR())) << "another type";
    double converted = 0;
    EXPECT_EQ(0, data.Get("own", GetFloat64TDR(), &converted));
    EXPECT_EQ(7, converted);
    EXPECT_EQ(kErrDragDataNotThere, data.Get("none", GetInt32TDR(), &converted));
    std::string text;
    EXPECT_TRUE(data.GetText(&text));
    EXPECT_EQ("dragged", text);
    EXPECT_EQ(0, ValidateDragDataArray(data.Array()));
    EXPECT_EQ(kErrDragDataMissing, ValidateDragDataArray(nullptr));
    DragData copy;
    EXPECT_EQ(0, copy.SetFromArray(data.Array()));
    // These are "own" and the text: the refused calls above have left nothing behind.
    EXPECT_EQ(2, copy.Count());
    // Both are emptied while the type manager still exists, since their values are described by
    // types.
    data.Clear();
    copy.Clear();
    DisposeTypeManager();
}

class TextDragThreadTest : public TextOnPanelTest {
protected:
    StdString* Add(Rect place, const char* text) { return Add(panel, place, text); }
    // Takes the panel as an argument, so that a string can also be put on the panel of another VI,
    // as the subpanel test does.
    static StdString* Add(SuperCluster* panel, Rect place, const char* text) {
        auto* const control = AddControl<StdString>(panel, kStringClass, GetStringTDR(), place);
        AddText(control, kTextPart, place);
        // Each string can be source and target, so a test may drag in either direction.
        SetDragOptions(control, Annex::kDragTextOut | Annex::kDropText);
        LStrFromPtr(static_cast<LStrHandle*>(control->owner->DataPtr(control, 0)), int32_t(strlen(text)),
                    reinterpret_cast<const uint8_t*>(text));
        return control;
    }
};

// A move takes the selected range out of one string and puts it where the button goes up. Here 0
// to 4 is "one " with its blank, which leaves "two", and the release at h 100 lies behind the end
// of "three".
TEST_F(TextDragThreadTest, SelectedTextMovesToAnotherString) {
    StdString* const from = Add({10, 10, 30, 110}, "one two");
    StdString* const to = Add({40, 10, 60, 110}, "three");
    Open();
    ClickAt(20, 20);
    Key(XK_a, ControlMask);  // all of it
    ASSERT_TRUE(LabelIsEdited(from->TextPart()));
    SelectTextRange(from->TextPart(), 0, 4);
    // The press at h 15 is on the selected characters, which is what makes it a drag and not a new
    // selection.
    Drag(window, {20, 15}, {50, 100});
    EXPECT_EQ("two", TextIn(from));
    EXPECT_EQ("threeone ", TextIn(to));
    int32_t start, end;
    EXPECT_FALSE(TGetSelection(from->TextPart()->textRec, &start, &end)) << "what is typed next would replace it";
    EXPECT_EQ(0, UndoRedo(vi.get(), kUndo));
    EXPECT_EQ("one two", TextIn(from)) << "both are one step";
    EXPECT_EQ("three", TextIn(to));
}

// On a touch screen the finger rests, or goes far at once.
TEST_F(TextDragThreadTest, ThePanelScrollsOnlyWhenTheMouseHasLeftThePress) {
    const Pane* const pane = Furnish(panel->GetPane());
    StdString* const text = Add({60, 10, 80, 170}, "near the edge");
    // Lies far below the first string, so that the pane has something to scroll to.
    Add({300, 10, 320, 170}, "below it");
    Open();
    // The release comes later from a posted procedure, because the drag goes on inside Pump until
    // the button is up. The lambda has no captures, so window and x travel as integers.
    const auto letGo = [](uint64_t shown, uint64_t x, uint64_t, uint64_t) {
        SendMouse(reinterpret_cast<WindHandle>(shown), ButtonRelease, int(x), 70);
    };
    // At 20 the mouse stays where it was pressed for the whole delay and nothing may scroll; at
    // 150 it has moved away and the pane scrolls. The order matters: the second case leaves the
    // pane scrolled, and each round must begin with origin 0.
    for (const int x : {20, 150}) {
        ClickAt(60, 70);
        SelectTextRange(text->TextPart(), 0, INT_MAX);
        ASSERT_EQ(0, pane->origin.v);
        ASSERT_EQ(0, PostUserProcAfterDelay(1200, letGo, reinterpret_cast<uint64_t>(window), uint64_t(x)));
        SendMouse(window, ButtonPress, 20, 70);
        if (x != 20) SendMouse(window, MotionNotify, x, 70);
        WindowsFixture::Pump();
        EXPECT_EQ(x != 20, pane->origin.v != 0);
    }
}

TEST_F(TextDragThreadTest, TextWithCodesKeepsItsBytes) {
    StdString* const from = Add({10, 10, 30, 190}, "a\nb\\c");
    StdString* const to = Add({40, 10, 60, 190}, "x\ty");
    for (StdString* const one : {from, to}) one->SetStringDisplayStyle(StringDisplay::kCodes);
    Open();
    ClickAt(20, 20);
    Key(XK_a, ControlMask);
    ASSERT_TRUE(LabelIsEdited(from->TextPart()));
    // The offsets count characters as shown. With codes the newline is shown as a backslash and an
    // n, so 1 to 3 is that one byte. Cutting bytes 1 to 3 instead would also take the "b" and
    // leave only "a", the backslash and "c".
    SelectTextRange(from->TextPart(), 1, 3);
    Drag(window, {20, 20}, {50, 180});
    EXPECT_EQ("ab\\c", TextIn(from));
    EXPECT_EQ("x\ty\n", TextIn(to));
}

// One control stands for all elements of an array, and goes to each that the mouse passes.
TEST_F(TextDragThreadTest, TextLeavesItsOwnElementOfAnArray) {
    constexpr Rect kCells = {10, 10, 70, 110}, kFirst = {10, 10, 30, 110};
    auto* const array = AddControl<IndexArray>(panel, kArrayClass, MakeArrayTD(1, GetStringTDR()), kCells);
    AddPart<Cosmetic>(array, kCosmeticClass, kContentPart, kCells);
    // This single control has the bounds of the first cell; the cells below it are reached by
    // adding 20 to v for each row.
    auto* const element = static_cast<StdString*>(NewObject(panel->heap, 0, kStringClass));
    element->owner = array;
    element->bounds = kFirst;
    element->typeDesc = AddTypeToVI(panel->heap, GetStringTDR());
    AddText(element, kTextPart, kFirst);
    SetDragOptions(element, Annex::kDragTextOut | Annex::kDropText);
    array->element = element;
    // Rows 0 to 2 are shown, one for each of the three elements set below.
    array->lastCell = {2, 0};
    QXDataPtr value = {ObjGetTDR(array), array->owner->DataPtr(array, 0)};
    ASSERT_EQ(0, value.SetArraySize(3));
    // The first and the last are equal, so comparing texts can't tell which of them was dragged.
    const char* const texts[] = {"same", "other", "same"};
    for (int32_t i = 0; i < 3; i++) ASSERT_EQ(0, value.Element(i).SetString(texts[i]));
    StdString* const to = Add({75, 10, 95, 110}, "");
    Open();
    // Sends the events one by one, as Drag has no stop on the way: the mouse must pass another
    // element before the drop. Row 2, for example, is pressed at y 20 + 20 * 2 = 60.
    const auto dragAll = [&](int row, Point over, Point end) {
        const auto y = int16_t(20 + 20 * row);
        ClickAt(15, y);
        SelectTextRange(element->TextPart(), 0, INT_MAX);
        SendMouse(window, ButtonPress, 15, y);
        SendMouse(window, MotionNotify, over.h, over.v);
        SendMouse(window, ButtonRelease, end.h, end.v);
        WindowsFixture::Pump();
        std::string all;
        for (int32_t i = 0; i < 3; i++) all += TextAt(value.Element(i).data) + "|";
        return all;
    };
    // The mouse leaves row 2, crosses row 0 with the same text and ends on the string at v 85.
    // Only row 2 may be emptied, although the element control has meanwhile stood for row 0.
    EXPECT_EQ("same|other||", dragAll(2, {20, 100}, {85, 100}));
    EXPECT_EQ("same", TextIn(to));
    // Row 1 passes the empty row 2 and is dropped on row 0. Source and target are the same control
    // but different elements, so "other" is appended to "same" and row 1 is emptied.
    EXPECT_EQ("sameother|||", dragAll(1, {60, 100}, {20, 100}));
}

// That panel may go while its text is over another one.
TEST_F(TextDragThreadTest, TextLeavesThePanelInASubpanel) {
    std::unique_ptr<VirtualInstrument> other(CreateVI(kStandardVI, {}, nullptr));
    StdString* const from = Add(MakeFullPanel(*other, {0, 0, 60, 80}), {5, 5, 25, 75}, "a b c");
    SetPurgeability(*other, false);  // this test has it
    const Rect place = {10, 10, 90, 100};
    auto* const group = AddToPane<Grouper>(panel->GetPane(), kGrouperClass, place);
    auto* const subPanel = AddPart<StdSubPanel>(group, kSubPanelClass, 0, place);
    AddPart<Cosmetic>(subPanel, kCosmeticClass, kContentPart, {13, 13, 87, 97});
    StdString* const to = Add({10, 110, 30, 190}, "three");
    Open();
    ASSERT_EQ(0, subPanel->Insert(*other));
    WindowsFixture::Pump();
    const auto select = [&] {
        // The content of the subpanel begins at 13, so the string's {5, 5, 25, 75} covers v 18 to
        // 38 and h 18 to 88 in the window. The click and the presses below must lie in there.
        ClickAt(30, 28);
        Key(XK_a, ControlMask);
        ASSERT_TRUE(LabelIsEdited(from->TextPart()));
        SelectTextRange(from->TextPart(), 0, 2);
    };
    select();
    Drag(window, {28, 22}, {20, 150});
    EXPECT_EQ("b c", TextIn(from));
    EXPECT_EQ("threea ", TextIn(to));

    // Starts a drag and leaves the button down, so the change must send the release itself or the
    // drag wouldn't end. The last argument of PostUserProcEvent puts the change off as long as it
    // returns true, here until the drag runs.
    const auto dragWhile = [&](UserProc change, void* its) {
        select();
        SendMouse(window, ButtonPress, 22, 28);
        SendMouse(window, MotionNotify, 30, 28);  // its own caret shows there
        PostUserProcEvent(change, reinterpret_cast<uint64_t>(its), reinterpret_cast<uint64_t>(window), 0, 0, false,
                          [](uint64_t, uint64_t, uint64_t, uint64_t) { return !DragRuns(); });
        WindowsFixture::Pump();
        EXPECT_FALSE(DragRuns());
    };
    // Takes the panel out of the subpanel in the middle of the drag and then lets go over the
    // string outside.
    const auto remove = [](uint64_t its, uint64_t shown, uint64_t, uint64_t) {
        reinterpret_cast<StdSubPanel*>(its)->Remove();
        SendMouse(reinterpret_cast<WindHandle>(shown), ButtonRelease, 185, 20);
    };
    dragWhile(remove, subPanel);
    // The panel is no longer shown but its VI still lives, so the move takes "b " out of the
    // source all the same.
    EXPECT_EQ("c", TextIn(from));
    EXPECT_EQ("threea b ", TextIn(to));
    ASSERT_EQ(0, subPanel->Insert(*other));
    WindowsFixture::Pump();
    const auto close = [](uint64_t its, uint64_t shown, uint64_t, uint64_t) {
        // This destroys the VI together with its panel, so "from" must not be touched from here on
        // and only the target is checked. The last "c" still arrives, which means that the drag
        // can't depend on the source being there at the drop.
        reinterpret_cast<std::unique_ptr<VirtualInstrument>*>(its)->reset();
        SendMouse(reinterpret_cast<WindHandle>(shown), ButtonRelease, 185, 20);
    };
    dragWhile(close, &other);
    EXPECT_EQ("threea b c", TextIn(to));
}

class ListDragThreadTest : public TextOnPanelTest {
protected:
    void SetUp() override {
        TextOnPanelTest::SetUp();
        types.emplace();
    }
    // The types are made after the base has set up and go before it tears down; keep this nesting
    // when adding to the fixture.
    void TearDown() override {
        types.reset();
        TextOnPanelTest::TearDown();
    }
    std::optional<OpenTable> types;
    Listbox* Add(Rect outer, const std::vector<std::string>& items) {
        auto* const listbox = AddControl<Listbox>(panel, kListboxControlClass, GetInt32TDR(), outer);
        AddTableParts(listbox, outer, false);
        // Without lines between them, row n begins n * kRowHeight below the top of the list, which
        // is how the tests find their mouse positions.
        listbox->tableFlags = BaseTable::kNoRowLines | BaseTable::kNoColumnLines;
        listbox->listboxFlags = BaseListbox::kDragsItems | BaseListbox::kTakesDrops;
        listbox->focusRow = listbox->lastSelRow = -1;
        ItemTexts& texts = listbox->Data().texts;
        texts.Resize(int32_t(items.size()), 1);
        for (size_t i = 0; i < items.size(); i++) texts.At(int32_t(i), 0) = items[i];
        *static_cast<int32_t*>(listbox->owner->DataPtr(listbox, 0)) = -1;
        return listbox;
    }
    // Joins the first text of each row without a separator, so the rows b, c, a, d give "bcad".
    // Texts in further columns don't show up here.
    static std::string ItemsOf(const Listbox* listbox) {
        std::string all;
        for (int32_t row = 0; row < listbox->ItemCount(); row++) all += *listbox->ItemText(row);
        return all;
    }
    static constexpr int kRowHeight = 16;
};

TEST_F(ListDragThreadTest, RowsMoveWithinAListAndToAnother) {
    Listbox* const left = Add({10, 10, 90, 60}, {"a", "b", "c", "d"});
    Listbox* const right = Add({10, 70, 90, 120}, {"x"});
    Open();
    // 4 below the top of a row is in its upper half, so a drop there goes in front of that row.
    // For row 3 this is v 10 + 48 + 4 = 62.
    const auto row = [](int which, int x) { return Point{int16_t(10 + which * kRowHeight + 4), int16_t(x)}; };
    Drag(window, row(0, 20), row(3, 20));  // in front of the last one
    EXPECT_EQ("bcad", ItemsOf(left));
    // The selection follows the row: "a" began at 0 and is now at 2.
    EXPECT_EQ(std::vector<int32_t>{2}, left->SelectedRows());
    // As long as the lock is held, the mouse events wait and both lists stay as they are. After
    // the unlock the next Pump carries out the whole drag, and row 1, the "c", goes over.
    const uint64_t lock = LockPanelForEvent(panel->heap);  // a program works, and the user doesn't wait
    Drag(window, row(1, 20), row(0, 80));
    EXPECT_EQ("bcad", ItemsOf(left));
    UnlockPanelOfEvent(lock);
    WindowsFixture::Pump();
    EXPECT_EQ("bad", ItemsOf(left));
    EXPECT_EQ("cx", ItemsOf(right));
}

// Which has room for the first one only.
TEST_F(ListDragThreadTest, ARowWithSeveralTextsStaysWhenAStringTakesIt) {
    Listbox* const list = Add({10, 10, 90, 60}, {"a", "b"});
    ItemTexts& texts = list->Data().texts;
    // The rows become unequal: row 0 has "a" and "more", while row 1 has only "b" and an empty
    // second text.
    texts.Resize(2, 2);
    texts.At(0, 1) = "more";
    constexpr Rect kPlace = {10, 70, 30, 170};
    auto* const text = AddControl<StdString>(panel, kStringClass, GetStringTDR(), kPlace);
    AddText(text, kTextPart, kPlace);
    AddPart<Annex>(text, kAnnexClass, 66, {})->annexDDOFlag = Annex::kDropText;
    Open();
    // The string takes "a" but not "more", which would be lost if the row were removed. So the
    // drop copies, and the list keeps both rows.
    Drag(window, {14, 20}, {20, 80});
    EXPECT_EQ("a", TextIn(text));
    EXPECT_EQ("ab", ItemsOf(list));
    Drag(window, {10 + kRowHeight + 4, 20}, {20, 80});
    EXPECT_EQ("a", ItemsOf(list)) << "this one has no more";
}

// The rule for strings holds between lists too: a row leaves its source only if the target has
// taken all its texts. The right list has one column, so "a" with "more" arrives as "a" and also
// stays, while "b" moves.
TEST_F(ListDragThreadTest, RowsStayWhenAnotherListHasFewerColumns) {
    Listbox* const left = Add({10, 10, 90, 60}, {"a", "b"});
    Listbox* const right = Add({10, 70, 90, 120}, {"x"});
    ItemTexts& texts = left->Data().texts;
    texts.Resize(2, 2);
    texts.At(0, 1) = "more";
    Open();
    // v 12 is just below the top of the first row, so the dropped row goes in front of it.
    Drag(window, {14, 20}, {12, 80});
    EXPECT_EQ("ax", ItemsOf(right));
    EXPECT_EQ("ab", ItemsOf(left));
    Drag(window, {10 + kRowHeight + 4, 20}, {12, 80});
    EXPECT_EQ("bax", ItemsOf(right));
    EXPECT_EQ("a", ItemsOf(left)) << "this one has no more";
}

// In this state a drag may read the list but not change it: a drop within the list reorders
// nothing, and the string gets a copy of "a" where it would otherwise take the row away.
TEST_F(ListDragThreadTest, ViewersLeaveTheRowsInTheirPlaces) {
    Listbox* const list = Add({10, 10, 90, 60}, {"a", "b", "c"});
    constexpr Rect kPlace = {10, 70, 30, 170};
    auto* const text = AddControl<StdString>(panel, kStringClass, GetStringTDR(), kPlace);
    AddText(text, kTextPart, kPlace);
    SetDragOptions(text, Annex::kDropText);
    Open();
    EnsureOwnObserver(*vi);  // its user has control
    vi->flags7 |= vi7ShowsRemoteVI;
    Drag(window, {14, 20}, {60, 20});
    EXPECT_EQ("abc", ItemsOf(list));
    Drag(window, {14, 20}, {20, 80});
    EXPECT_EQ("a", TextIn(text));
    EXPECT_EQ("abc", ItemsOf(list));
}

// Rows may be added while the mouse is held, so the index from the press isn't enough. Row 3 is
// dragged and becomes row 4. Removing index 3 would leave "newbab", and removing the first "b"
// found would leave "newacb"; only "newbac" is right.
TEST_F(ListDragThreadTest, ProgramsAddRowsMeanwhile) {
    Listbox* const left = Add({10, 10, 90, 60}, {"b", "a", "c", "b"});
    Listbox* const right = Add({10, 70, 90, 120}, {"x"});
    Open();
    const auto addRow = [](uint64_t list, uint64_t shown, uint64_t, uint64_t) {
        auto* const changed = reinterpret_cast<Listbox*>(list);
        // Moves the rows down by one to make room at the top, then fills the new row.
        changed->MoveItems(0, 1);
        changed->SetCellText({0, 0}, "new");
        SendMouse(reinterpret_cast<WindHandle>(shown), ButtonRelease, 80, 14);
    };
    SendMouse(window, ButtonPress, 20, 10 + 3 * kRowHeight + 4);
    SendMouse(window, MotionNotify, 26, 10 + 3 * kRowHeight + 4);
    PostUserProcEvent(addRow, reinterpret_cast<uint64_t>(left), reinterpret_cast<uint64_t>(window), 0, 0, false,
                      [](uint64_t, uint64_t, uint64_t, uint64_t) { return !DragRuns(); });
    WindowsFixture::Pump();
    EXPECT_EQ("newbac", ItemsOf(left));
    EXPECT_EQ("bx", ItemsOf(right));
}

// As programs do that refresh a list.
TEST_F(ListDragThreadTest, ProgramsWriteAllRowsAnewMeanwhile) {
    // Row 1, the "b", is dragged out of a, b, c each time. In the first case it is found again at
    // row 2. In the second, row 1 has another text and goes nevertheless. In the third there is no
    // "b" any more, and both rows stay. The table is static so that the lambda below can use it
    // without a capture.
    static const struct {
        std::vector<std::string> rows;
        std::string left;
    } cases[] = {{{"new", "a", "b", "c"}, "newac"}, {{"a", "other", "c"}, "ac"}, {{"a", "c"}, "ac"}};
    Listbox* const left = Add({10, 10, 90, 60}, {});
    Listbox* const right = Add({10, 70, 90, 120}, {});
    Open();
    // Sets all rows in one go through a property, unlike the single insertion in the test before.
    // It also resets both lists between the cases.
    static const auto write = [](Listbox* list, const std::vector<std::string>& rows) {
        constexpr uint32_t kItems = 0x06337409;
        PropRequest items(MakeArrayTD(1, GetStringTDR()));
        ASSERT_EQ(0, TextsToArray(rows, items.value));
        items.Write(list, {kItems});
    };
    for (const auto& one : cases) {
        write(left, {"a", "b", "c"});
        write(right, {});
        const auto refresh = [](uint64_t list, uint64_t shown, uint64_t which, uint64_t) {
            write(reinterpret_cast<Listbox*>(list), cases[which].rows);
            SendMouse(reinterpret_cast<WindHandle>(shown), ButtonRelease, 80, 14);
        };
        SendMouse(window, ButtonPress, 20, 10 + kRowHeight + 4);
        SendMouse(window, MotionNotify, 26, 10 + kRowHeight + 4);
        // The case travels as its index in the table, since the procedure takes only integers.
        PostUserProcEvent(refresh, reinterpret_cast<uint64_t>(left), reinterpret_cast<uint64_t>(window),
                          uint64_t(&one - cases), 0, false,
                          [](uint64_t, uint64_t, uint64_t, uint64_t) { return !DragRuns(); });
        WindowsFixture::Pump();
        EXPECT_EQ(one.left, ItemsOf(left));
        // The target gets what was dragged at the press, whatever the rows of the source are by
        // then.
        EXPECT_EQ("b", ItemsOf(right)) << one.left;
    }
}

class ProgramDragThreadTest : public EventPanelTest {
protected:
    // The press is pumped before StartDrag, so the drag begins with the button down and lasts
    // until the test sends the release.
    void DragText() {  // out of the Boolean; the mouse is held
        DragData data;
        ASSERT_EQ(0, data.AddText("dragged"));
        SendMouse(window, ButtonPress, 150, 60);
        WindowsFixture::Pump();
        ASSERT_EQ(0, StartDrag(Panel(), boolean, data.Array(), DragOperations::kMove));
    }
    // The click gives the text the focus, and Ctrl+A then selects it, so that a press on it can
    // begin a drag by the user.
    StdString* AddEditedText() {  // "one two", all of it selected
        constexpr Rect kPlace = {40, 10, 60, 110};
        auto* const text = AddControl<StdString>(static_cast<SuperCluster*>(HeapExtension(Panel())->root), kStringClass,
                                                 GetStringTDR(), kPlace);
        AddText(text, kTextPart, kPlace);
        SetDragOptions(text, Annex::kDragTextOut | Annex::kDropText);
        LStrFromPtr(static_cast<LStrHandle*>(text->owner->DataPtr(text, 0)), 7,
                    reinterpret_cast<const uint8_t*>("one two"));
        ::Click(window, 20, 50);
        WindowsFixture::Pump();
        SendKey(window, XK_a, ControlMask);
        WindowsFixture::Pump();
        EXPECT_TRUE(LabelIsEdited(text->TextPart()));
        return text;
    }
};

// The program answers on its own thread, while the mouse is held.
TEST_F(ProgramDragThreadTest, ProgramsDecideWhatMayBeDropped) {
    const uint32_t uid = boolean->uid;
    EventStructure events(Header(), {{1, 0, kDragEnterQuestion, kOfControl, uid},
                                     {2, 0, kDragOverQuestion, kOfControl, uid},
                                     {3, 0, kDropQuestion, kOfControl, uid},
                                     {4, 0, kDragEndedEvent, kOfControl, uid}});
    std::vector<int32_t> seen;
    uint16_t effect = 9;
    DSTM types;
    uint32_t numberType;
    ASSERT_EQ(0, types.AddTD(GetInt32TDR(), 0, &numberType));
    const LongText name("number");
    // Gives the error if there is one and otherwise the value, so 7 means success. As err starts
    // at -1, a call that doesn't set it counts as a failure.
    const auto dragged = [&, its = name.Get()] {  // as the program gets it
        int32_t value = 0;
        MgErr err = -1;
        EXPECT_EQ(0u, GetDragDataGenCodeCallback(&its, &types, numberType, &value, 0, &err));
        return err ? err : value;
    };
    std::atomic<bool> knowsOfEnd{false};
    std::thread other([&] {
        // Answers until the drag has ended. Take gives the first number of the matching entry
        // above, or a negative one while nothing waits.
        for (int32_t which = 0; which != 4;) {
            which = events.Take();
            if (which < 0) {
                SignalBGTask();
                continue;
            }
            // The over question may come many times, so a number that repeats is kept once.
            if (seen.empty() || seen.back() != which) seen.push_back(which);
            const bool isThere = dragged() == 7;
            EXPECT_TRUE(isThere) << which;
            // The ended event only reports the outcome; the other three are questions and need an
            // answer before Done.
            if (which == 4)
                effect = events.Event<DragEndedD>().effect;
            else
                events.Event<DropTargetD>().accept = isThere;
            events.Done();
        }
        knowsOfEnd = true;
    });
    DragData data;
    const int32_t number = 7;
    ASSERT_EQ(0, data.Add("number", GetInt32TDR(), &number));
    SendMouse(window, ButtonPress, 150, 60);
    WindowsFixture::Pump();
    ASSERT_EQ(0, StartDrag(Panel(), boolean, data.Array(), DragOperations::kMove));
    // Only one drag runs at a time: the second call is refused, and the first goes on undisturbed.
    EXPECT_EQ(kErrDragRuns, StartDrag(Panel(), boolean, data.Array(), DragOperations::kMove));
    SendMouse(window, MotionNotify, 25, 15);
    SendMouse(window, ButtonRelease, 26, 15);
    // The drag needs the answers of the other thread, and that thread needs this one to pump the
    // events. Joining before the drag is over would leave both waiting.
    EXPECT_TRUE(WindowsFixture::PumpUntil([&] { return knowsOfEnd && !DragRuns(); }));
    // The vector and the effect have no lock, so they may be read here only after the join.
    other.join();
    std::erase(seen, 2);  // there may have been time for some of these
    EXPECT_EQ((std::vector<int32_t>{1, 3, 4}), seen);
    EXPECT_EQ(uint16_t(DragResult::kMoved), effect);
    // The call that gave 7 during the drag finds nothing now, as the data go when the drag ends.
    EXPECT_EQ(kErrDragDataNotThere, dragged());
    EXPECT_TRUE(Runs());
    EndProgram();
}

// It may open a dialog first, which needs the mouse.
TEST_F(ProgramDragThreadTest, TheMouseIsFreeWhileAProgramTakesTheDrop) {
    EventStructure events(
        Header(), {{1, 0, kDropQuestion, kOfControl, boolean->uid}, {2, 0, kDragEndedEvent, kOfControl, boolean->uid}});
    DragText();
    SendMouse(window, MotionNotify, 25, 15);
    SendMouse(window, ButtonRelease, 26, 15);
    int32_t which = 0;
    // Take runs on this thread inside the predicate. The question therefore stays open after the
    // wait, and the state in the middle of the drop can be looked at before Done.
    const auto takes = [&](int32_t wanted) { return (which = events.Take()) == wanted; };
    ASSERT_TRUE(WindowsFixture::PumpUntil([&] { return takes(1); }));
    // The button is up and the drop isn't answered yet: no window may hold the mouse, while the
    // dragged data must still be there.
    EXPECT_FALSE(WTrackingWindow());
    std::string text;
    ASSERT_TRUE(GetDraggedData());
    EXPECT_TRUE(GetDraggedData()->GetText(&text));
    EXPECT_EQ("dragged", text);
    events.Event<DropTargetD>().accept = 1;
    events.Done();
    ASSERT_TRUE(WindowsFixture::PumpUntil([&] { return takes(2); }));
    EXPECT_EQ(uint16_t(DragResult::kMoved), events.Event<DragEndedD>().effect);
    events.Done();
    EXPECT_FALSE(DragRuns());
    EndProgram();
}

// It needn't want to know when the drag comes.
TEST_F(ProgramDragThreadTest, ProgramsHearOfEachMoveAlone) {
    EventStructure events(Header(), {{1, 0, kDragOverQuestion, kOfControl, boolean->uid}});
    DragText();
    SendMouse(window, MotionNotify, 25, 15);
    SendMouse(window, MotionNotify, 26, 15);
    std::atomic<bool> isOver{false};
    std::thread other([&] {
        bool isAsked = false;
        // Goes on until the drag is over and not just until the first question, since a later one
        // left without Done would hold the drag up.
        while (!isOver) {  // also when the mouse rests
            if (events.Take() != 1) {
                SignalBGTask();
                continue;
            }
            events.Done();
            // The release is posted, so it is sent where the events are pumped and not from this
            // thread. The exchange below gives false only the first time, so there is a single
            // release, and it comes only once a question has been asked.
            const auto release = [](uint64_t shown, uint64_t, uint64_t, uint64_t) {
                SendMouse(reinterpret_cast<WindHandle>(shown), ButtonRelease, 150, 60);
            };
            if (!std::exchange(isAsked, true))
                PostUserProcEvent(release, reinterpret_cast<uint64_t>(window), 0, 0, 0, false);
        }
        EXPECT_TRUE(isAsked);
    });
    EXPECT_TRUE(WindowsFixture::PumpUntil([] { return !DragRuns(); }, 15000));
    isOver = true;
    other.join();
    EndProgram();
}

// The program decides, and hears of it when the drag begins after all.
TEST_F(ProgramDragThreadTest, ProgramsAreAskedBeforeTheUserDrags) {
    StdString* const text = AddEditedText();
    EventStructure events(Header(), {{1, 0, kDragStartingQuestion, kOfControl, text->uid},
                                     {2, 0, kDragStartingEvent, kOfControl, text->uid},
                                     {3, 0, kDragEndedEvent, kOfControl, text->uid}});
    // Waits for an event, answers it without refusing and gives its number, so the calls below
    // also check the order.
    const auto next = [&] {
        int32_t which = -43;
        WindowsFixture::PumpUntil([&] { return (which = events.Take()) >= 0; });
        events.Done();
        return which;
    };
    SendMouse(window, ButtonPress, 20, 45);
    SendMouse(window, MotionNotify, 30, 45);
    EXPECT_EQ(1, next());
    // The move has raised only the question. The report of the start comes once that is answered,
    // and the end follows from this release.
    SendMouse(window, ButtonRelease, 150, 80);
    EXPECT_EQ(2, next());
    EXPECT_EQ(3, next());
    EndProgram();
}

// What was selected there isn't what is dragged.
TEST_F(ProgramDragThreadTest, AProgramDragsSomethingElseFromATextOntoIt) {
    StdString* const text = AddEditedText();
    EventStructure events(Header(), {{1, 0, kDragStartingQuestion, kOfControl, text->uid}});
    SendMouse(window, ButtonPress, 20, 45);
    SendMouse(window, MotionNotify, 30, 45);
    ASSERT_TRUE(WindowsFixture::PumpUntil([&] { return events.Take() == 1; }));
    // True turns the question down, so the user's own drag doesn't begin although the button is
    // still held.
    events.Done(true);
    ASSERT_TRUE(WindowsFixture::PumpUntil([] { return !DragRuns(); }));
    DragData data;
    ASSERT_EQ(0, data.AddText("!"));
    // Source and target are the same text, and the operation is a move. Taking out the selection,
    // as a drag by the user does, would lose "one two"; instead the "!" is added behind it at h
    // 100.
    ASSERT_EQ(0, StartDrag(Panel(), text, data.Array(), DragOperations::kMove));
    SendMouse(window, MotionNotify, 100, 45);
    SendMouse(window, ButtonRelease, 100, 45);
    EXPECT_TRUE(WindowsFixture::PumpUntil([] { return !DragRuns(); }));
    EXPECT_EQ("one two!", LStrHandleToStdString(*static_cast<LStrHandle*>(text->owner->DataPtr(text, 0))));
    EndProgram();
}

// A drag must not go on waiting for a structure that has stopped while its question was open.
TEST_F(ProgramDragThreadTest, ProgramsMayEndWithoutAnAnswer) {
    DragData data;
    const int32_t number = 7;
    ASSERT_EQ(0, data.Add("number", GetInt32TDR(), &number));
    {
        EventStructure events(Header(), {{1, 0, kDragEnterQuestion, kOfControl, boolean->uid}});
        SendMouse(window, ButtonPress, 150, 60);
        WindowsFixture::Pump();
        ASSERT_EQ(0, StartDrag(Panel(), boolean, data.Array(), DragOperations::kMove));
        SendMouse(window, MotionNotify, 25, 15);
        // Static, so that the procedure can post itself again without a capture. It looks into the
        // queue and stops the structure only once a question is there; stopping earlier wouldn't
        // leave one unanswered.
        static UserProc endWhenAsked;
        endWhenAsked = [](uint64_t its, uint64_t shown, uint64_t, uint64_t) {
            auto* const structure = reinterpret_cast<EventStructure*>(its);
            if (!FindEventQueue(structure->queue)->Look(false).data) {
                PostUserProcEvent(endWhenAsked, its, shown, 0, 0);
                return;
            }
            structure->Stop();
            SendMouse(reinterpret_cast<WindHandle>(shown), ButtonRelease, 26, 15);
        };
        PostUserProcEvent(endWhenAsked, reinterpret_cast<uint64_t>(&events), reinterpret_cast<uint64_t>(window), 0, 0);
        const uint32_t start = MilliSecs();
        EXPECT_TRUE(WindowsFixture::PumpUntil([] { return !DragRuns(); }));
        // The drag must end within four seconds, so one that sits out a long wait fails here. The
        // unsigned difference stays right when the counter wraps.
        EXPECT_GT(4000u, MilliSecs() - start);
    }
    EndProgram();
}

}  // namespace
