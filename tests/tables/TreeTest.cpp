/*
 * Works a Tree on a panel by mouse, keys, methods and properties, and reads back its rows, its
 * value and the levels of its items. AddTree fills the same six items each time, and many numbers
 * below are positions in that list. Some calls count items and others count the rows shown, which
 * differ as soon as an item is closed, so several tests close one on purpose. TreeThreadTest sets
 * up its tree before Open, which leaves room for changes before the panel shows. The event tests
 * at the end also play the program that answers the tree's questions, and pump the window before
 * they look at the outcome.
 */
#include "controls/DefinedControl.h"
#include "heapobjs/Above.h"
#include "tables/Tree.h"

#include "actions/DragMouse.h"
#include "context/UserProcTimer.h"
#include "heapobjs/ObjRecipe.h"
#include "heapobjs/PropCallHelper.h"
#include "mgcore/StringUtils.h"
#include "panel/DragData.h"
#include "panel/EventPanel.h"
#include "panel/KeyFocus.h"
#include "panel/PanelEvents.h"
#include "panel/WindowPicture.h"
#include "panes/Above.h"
#include "tables/ListStyles.h"
#include "tables/TableOnPanel.h"
#include "typedesc/Table.h"
#include "undo/Transactions.h"

namespace {

// The positions are fruit 0, pear 1, apple 2, red 3, corn 4 and ear 5, with red in apple, and pear
// and apple in fruit. The tags are passed empty and come from the texts, so Find("red") works at
// once.
Tree* AddTree(SuperCluster* panel, Rect outer, const TDImpPtr& type) {
    auto* const tree = AddControl<Tree>(panel, kTreeClass, type, outer);
    AddTableParts(tree, outer, false);
    tree->tableFlags = BaseTable::kNoRowLines | BaseTable::kNoColumnLines;
    tree->treeFlags = Tree::kLines | Tree::kParentsSelectable | 1;
    tree->listboxFlags = BaseListbox::kShowsSymbols | BaseListbox::kDragsItems | BaseListbox::kTakesDrops;
    tree->selectionColor = 0x3060C0;
    tree->focusRow = tree->lastSelRow = -1;
    for (const auto& [text, level] :
         {std::pair{"fruit", 0}, {"pear", 1}, {"apple", 1}, {"red", 2}, {"corn", 0}, {"ear", 1}})
        tree->InsertItem(tree->Items().Count(), {{text}, "", level, 0, false});
    return tree;
}
// Goes through the items and not the rows, so what lies in closed ones is listed too. The level
// follows the tag directly: "red2" is red at level 2.
std::string TagsAndLevels(const Tree* tree) {
    std::string out;
    for (int32_t i = 0; i < tree->Items().Count(); i++)
        out += tree->Items().At(i).tag + std::to_string(tree->Items().At(i).level) + " ";
    return out;
}

class TreeThreadTest : public TextOnPanelTest {
protected:
    void SetUp() override {
        ASSERT_NO_FATAL_FAILURE(TextOnPanelTest::SetUp());
        tree = AddTree(panel, {10, 10, 95, 150}, GetStringTDR());
    }
    // Here the loop runs over rows, so the content of closed items is left out.
    std::string Shown() const {
        std::string out;
        for (int32_t row = 0; row < tree->ItemCount(); row++) out += tree->CellText({row, 0}) + " ";
        return out;
    }
    std::string Value() const { return TextIn(tree); }
    // Rows are 16 high and start at 10, so row 2 is clicked at 10 + 32 + 6 = 48. The usual x is
    // well to the right of the expanders; 20 hits that of an item at level 0.
    void ClickRow(int row, int x = 100) { ClickAt(x, 10 + row * 16 + 6); }

    Tree* tree = nullptr;
};

TEST_F(TreeThreadTest, AnItemIsShownByItsPlaceInAClosedOne) {
    Open();
    tree->SetAllOpen(false);
    // The 3 is the position of red, not a row, as just two rows are left when all is closed. Fruit
    // and apple must open for it, while corn stays closed and ear out of sight.
    const ObjRecipe place = {{3, 0}};
    EXPECT_TRUE(ShowObject(tree, 0, &place));
    EXPECT_EQ("fruit pear apple red corn ", Shown());
}
TEST_F(TreeThreadTest, FrameOfTheFocusComesAndGoesWithIt) {
    // With the value set before the panel opens, the click on apple brings the focus but no new
    // selection.
    EXPECT_EQ(0, QXDataPtr(ObjGetTDR(tree), tree->owner->DataPtr(tree, 0)).SetString("apple"));
    Open();
    ClickRow(2);  // which is selected already
    EXPECT_TRUE(tree->listboxFlags & BaseListbox::kShowsFocus);
    EXPECT_EQ(0u, PixelsLeftBehind(window));
    EXPECT_EQ(0, FinishKeyFocusEdit(tree->heap));
    EXPECT_FALSE(tree->listboxFlags & BaseListbox::kShowsFocus);
    EXPECT_EQ(0u, PixelsLeftBehind(window));
}
TEST_F(TreeThreadTest, ItemsOpenAndClose) {
    Open();
    ClickRow(2);
    EXPECT_EQ("apple", Value());
    ClickRow(0, 20);  // its expander
    EXPECT_EQ("fruit corn ear ", Shown());
    EXPECT_EQ("apple", Value()) << "it stays selected";
    ClickRow(1);
    EXPECT_EQ("corn", Value());
    // Left closes an open item; on ear, which has nothing to close, it goes to the parent instead.
    // Right opens a closed item first and enters it at the second press.
    Key(XK_Left);
    EXPECT_EQ("fruit corn ", Shown());
    Key(XK_Right);
    Key(XK_Right);
    EXPECT_EQ("ear", Value()) << "and on to what is in it";
    Key(XK_Left);
    EXPECT_EQ("corn", Value());
    // Red lies in the closed fruit, so fruit has to open again. Corn has stayed open since the
    // key.
    tree->ShowItem(tree->Items().Find("red"));
    EXPECT_EQ("fruit pear apple red corn ear ", Shown());
}
ALSO_WITH_TYPE_DEFS(TreeThreadTest, ItemsOpenAndClose);

TEST_F(TreeThreadTest, IndicatorsOpenButNothingIsChosenThere) {
    Open();
    ClickRow(2);
    // As an indicator the tree still closes fruit at its expander, but the click on corn, now in
    // row 1, leaves the value alone.
    tree->SetIndicator(true);
    ClickRow(0, 20);
    EXPECT_EQ("fruit corn ear ", Shown());
    ClickRow(1);
    EXPECT_EQ("apple", Value());
}

TEST_F(TreeThreadTest, KeysGoOnWhereAnExpanderWasClicked) {
    Open();
    // Nothing but the expander is clicked, so End can reach the tree only if that click has given
    // it the keys.
    ClickRow(0, 20);
    Key(XK_End);
    EXPECT_EQ("ear", Value());
}

TEST_F(TreeThreadTest, ADoubleClickOpensAnItemAndLeavesItsName) {
    constexpr uint32_t kLongerThanADoubleClickMs = 700;
    Open();
    tree->listboxFlags |= BaseListbox::kEditsItems;
    // Fruit is chosen beforehand, so both clicks meet an item that is selected already and may be
    // edited. The wait at the end gives a late edit the time to show itself.
    tree->StoreTags({"fruit"});
    for (int click = 0; click < 2; click++) ClickRow(0);
    EXPECT_EQ("fruit corn ear ", Shown());
    EXPECT_FALSE(WindowsFixture::PumpUntil([this] { return tree->IsCellEdited(); }, kLongerThanADoubleClickMs));
}

TEST_F(TreeThreadTest, ProgramsLearnWhatWasDoubleClicked) {
    Open();
    ClickRow(4);
    ClickRow(4);
    EXPECT_EQ("fruit pear apple red corn ", Shown());
    // Rice moves corn from position 4 to 5, and closing fruit brings it to row 2. A remembered
    // number would be wrong by now, whether it counted items or rows.
    tree->InsertItem(0, {{"rice"}, "", 0, 0, false});
    tree->SetOpen(1, false);
    const QXLocalValue tag(GetStringTDR());
    EXPECT_EQ(0, CallMethod(tree, 0x756A380A, {tag}));
    EXPECT_EQ("corn", TextAt(tag.data)) << "wherever it is now";
    EXPECT_EQ(0, CallMethod(tree, 0x756A380A, {tag}));
    EXPECT_EQ("", TextAt(tag.data)) << "once";
}

TEST_F(TreeThreadTest, WhatIsTypedStaysWithItsItem) {
    Open();
    const auto type = [this](const char* text) {
        // EditCell takes a row, so the position has to be turned into one. The tag stays "corn"
        // when the text changes, which is why each later call still finds the item.
        tree->EditCell({tree->Items().RowOf(tree->Items().Find("corn")), 0});
        Type(text);
    };
    type("maize");
    // The second index is the end and not a count, so just pear goes. Corn then moves from row 4
    // to 3, and to row 1 when fruit closes, all while its cell is being edited.
    tree->RemoveItems(1, 2);
    tree->SetOpen(0, false);
    Key(XK_KP_Enter);
    EXPECT_EQ("fruit maize ear ", Shown());
    type("wheat");
    tree->InsertItem(0, {{"rice"}, "", 0, 0, false});
    // The cell still holds maize here, which comes before rice. Had wheat counted, the item would
    // have come after it.
    tree->Sort(-1, 0, false, false, false);
    tree->EndCellEdit();
    EXPECT_EQ("fruit wheat ear rice ", Shown()) << "sorted by what stood there before";
    type("rye");
    // The last argument leaves the content in place: apple and red outlive fruit and come into
    // view, as nothing closed is around them now.
    tree->RemoveItems(0, 1, true);  // which was closed
    tree->EndCellEdit();
    EXPECT_EQ("apple red rye ear rice ", Shown());
}

TEST_F(TreeThreadTest, ItemsBecomeSeparatorsAndBack) {
    constexpr uint32_t kSymbol = 0x756A3C12;
    Open();
    ClickRow(2);
    tree->activeCell = {2, 0};
    PropRequest symbol(GetInt32TDR());
    // A symbol of -1 turns the item into a separator, which takes it out of the selection.
    symbol.value.SetInt32(-1);
    symbol.Write(tree, {kSymbol});
    EXPECT_EQ("", Value()) << "which can't be selected";
    symbol.value.SetInt32(5);
    symbol.Write(tree, {kSymbol});
    // As an ordinary item again it may keep the -1 in no column: the first takes the 5, and the
    // second reads 0.
    EXPECT_EQ(5, tree->SymbolOf({2, 0}));
    EXPECT_EQ(0, tree->SymbolOf({2, 1})) << "in all columns";
}

// Nothing else takes the place of the active item, and least of all the headers.
TEST_F(TreeThreadTest, PropertiesOfAnItemThatHasGoneReachNone) {
    constexpr uint32_t kActiveTag = 0x756A3C0D, kBackground = 0x756A3C14, kFocusTag = 0x756A3C4E;
    Open();
    tree->activeCell = {1, 0};
    // Pear goes and apple moves up to position 1, but the active cell must not pass to it just
    // because the number fits again.
    tree->RemoveItems(1, 2);
    PropRequest color(GetUInt32TDR()), tag(GetStringTDR());
    color.value.SetInt32(0xFF0000);
    color.Write(tree, {kBackground});
    EXPECT_EQ(0xFFFFFFu, tree->Cells().looks.At({kHeaderIndex, 0}).backColor);
    for (const uint32_t id : {kActiveTag, kFocusTag}) {
        tag.Read(tree, {id});
        EXPECT_EQ("", TextAt(tag.value.data)) << std::hex << id;
    }
}

TEST_F(TreeThreadTest, RowHeadersBelongToTheirItems) {
    constexpr uint32_t kActiveText = 0x756A3C19;
    Open();
    tree->SetOpen(0, false);
    // The active cell counts items while CellText counts rows, so item 4 and row 1 are the same
    // corn here.
    tree->activeCell = {4, kHeaderIndex};  // corn, in the second row
    PropRequest text(GetStringTDR());
    ASSERT_EQ(0, text.value.SetString("by a program"));
    text.Write(tree, {kActiveText});
    EXPECT_EQ("by a program", tree->CellText({1, kHeaderIndex}));
    EXPECT_EQ("fruit corn ear ", Shown());
    tree->StoreCellText({1, kHeaderIndex}, "by the user");
    EXPECT_EQ("by the user", tree->CellText({1, kHeaderIndex}));
    tree->activeCell.row = 1;  // pear, in the closed fruit
    text.Write(tree, {kActiveText});
    PropRequest read(GetStringTDR());
    std::string its;
    read.Read(tree, {kActiveText});
    read.value.GetString(&its);
    EXPECT_EQ("by a program", its);
    // RowOf answers with the row before for an item that is out of sight, which is that of fruit.
    // Text stored by row would have ended up here instead of with pear.
    EXPECT_EQ("", tree->CellText({0, kHeaderIndex}));
}

TEST_F(TreeThreadTest, ContentGoesWhereItsItemGoes) {
    Open();
    tree->focusRow = 3;  // red
    CellLook look;
    // The look and the focus both belong to red, so its new position can be checked in both after
    // each change: 3, then 4, 1 and 3.
    look.cells = {3, kEveryIndex};
    look.attributes = kCellBackColor;
    look.backColor = 0xFF0000;
    tree->SetCellLook(look);
    tree->Sort(-1, 0, false, true, false);
    EXPECT_EQ("corn ear fruit apple red pear ", Shown());
    EXPECT_EQ(4, tree->focusRow);
    EXPECT_EQ(0xFF0000u, tree->Cells().looks.At({4, 0}).backColor);
    ASSERT_TRUE(tree->MoveItems({3}, 0, 0));  // apple to the top
    EXPECT_EQ("apple red corn ear fruit pear ", Shown());
    EXPECT_EQ(1, tree->focusRow);
    // Place 4 at level 1 lies right behind ear, which is still inside corn, the item to be moved.
    EXPECT_FALSE(tree->MoveItems({2}, 4, 1)) << "not into itself";
    // The place is counted before anything is taken out: 5 is in front of pear. Red is listed as
    // well as its parent, yet it stays in apple and gets level 2, not 1.
    ASSERT_TRUE(tree->MoveItems({0, 1, 3}, 5, 1));  // apple with red, then ear, into fruit
    EXPECT_EQ("corn0 fruit0 apple1 red2 ear1 pear1 ", TagsAndLevels(tree));
    EXPECT_EQ(3, tree->focusRow);
    tree->RemoveItems(2, 4);
    EXPECT_EQ("corn fruit ear pear ", Shown());
    EXPECT_EQ(0xFFFFFFu, tree->Cells().looks.At({1, 0}).backColor);
    EXPECT_EQ(-1, tree->Items().Find("red"));
}

// With what is in them, into the item under the mouse; but not into themselves.
TEST_F(TreeThreadTest, ItemsAreDragged) {
    const OpenTable types;
    Open();
    // A Point names the vertical first, the other way round from ClickAt. Row 2 gives {50, 100}.
    const auto row = [](int which) { return Point{int16_t(10 + which * 16 + 8), 100}; };
    // Apple becomes the first item in corn, in front of ear, and red comes along one level deeper.
    Drag(window, row(2), row(4));
    EXPECT_EQ("fruit pear corn apple red ear ", Shown());
    EXPECT_EQ(2, tree->Items().At(4).level);
    EXPECT_EQ("apple", Value());
    // Row 4 is now red, which lies in the dragged apple, so nothing may change.
    Drag(window, row(3), row(4));
    EXPECT_EQ("fruit pear corn apple red ear ", Shown());
    DragData data;
    EXPECT_EQ(0, tree->MakeDragData(data));
    EXPECT_TRUE(data.Has(kDragTreeTag) && data.Has(kDragTreeItems)) << "programs may look for either";
}

// It can't be dropped on them, but where they reach the edge, the tree scrolls.
TEST_F(TreeThreadTest, AnItemIsDraggedPastItsChildren) {
    constexpr uint32_t kHeldMs = 700;
    const OpenTable types;
    // The plums make ten items, while the 85 pixels of the tree hold little more than five rows,
    // so there is something to scroll to.
    for (int i = 0; i < 4; i++) tree->InsertItem(1, {{"plum"}, "", 1, 0, false});
    Open();
    // The callback gets plain numbers and captures nothing, so the window is handed over as the
    // first of them.
    const auto release = [](uint64_t panel, uint64_t, uint64_t, uint64_t) {
        SendMouse(reinterpret_cast<WindHandle>(panel), ButtonRelease, 100, 88);
    };
    SendMouse(window, ButtonPress, 100, 18);
    SendMouse(window, MotionNotify, 100, 88);
    // The release is arranged before Pump, which handles the press and the move. Until it comes,
    // the mouse rests near the lower edge, over one of fruit's own children.
    PostUserProcAfterDelay(kHeldMs, release, reinterpret_cast<uint64_t>(window));
    WindowsFixture::Pump();
    EXPECT_LT(0, tree->indexPosRow);
}
TEST_F(TreeThreadTest, EachDragWaitsAtTheEdge) {
    constexpr uint32_t kLongerThanItWaitsMs = 500;
    const OpenTable types;
    for (int i = 0; i < 4; i++) tree->InsertItem(1, {{"plum"}, "", 1, 0, false});
    Open();
    Drag(window, {18, 100}, {88, 100});  // onto its own children, where it can't be dropped
    // The condition never holds, so this just lets the time pass. If the wait were still counted
    // from the first drag, the second would scroll as soon as it began.
    WindowsFixture::PumpUntil([] { return false; }, kLongerThanItWaitsMs);
    Drag(window, {88, 100}, {88, 100});
    EXPECT_EQ(0, tree->indexPosRow);
}

TEST_F(TreeThreadTest, WhatIsDraggedIntoAClosedItemLeavesItClosed) {
    const OpenTable types;
    Open();
    tree->SetOpen(0, false);
    WindowsFixture::Pump();
    ASSERT_EQ("fruit corn ear ", Shown());
    const auto row = [](int which) { return Point{int16_t(10 + which * 16 + 8), 100}; };
    // Ear goes into the closed fruit and out of sight, so one row fewer is shown, but the value
    // still names it.
    Drag(window, row(2), row(0));
    EXPECT_EQ("fruit corn ", Shown());
    EXPECT_EQ(0, tree->Items().ParentOf(tree->Items().Find("ear")));
    EXPECT_EQ("ear", Value()) << "it stays chosen";
    tree->SetOpen(0, true);
    // Opened, the tree has six rows. The first item in fruit goes into corn, which has been empty
    // since ear left; there are still six rows if corn opens for it, and five if it stays closed.
    Drag(window, row(1), row(tree->ItemCount() - 1));
    EXPECT_EQ(5, tree->ItemCount() - 1) << "an item without others opens";
}

TEST_F(TreeThreadTest, SeveralItemsGoToAnotherTreeWithWhatIsInThem) {
    const OpenTable types;
    Tree* const other = AddTree(panel, {10, 152, 95, 198}, MakeArrayTD(1, GetStringTDR()));
    other->listboxFlags |= BaseListbox::kSeveral;
    tree->RemoveItems(0, tree->Items().Count());
    Open();
    // A tag unlike its text shows that tags are carried over and not made anew from the texts.
    other->Items().SetTag(1, "another tag than its text", true);
    const std::string all = TagsAndLevels(other);
    // Fruit and corn are the two selected; the other four items must go along because they lie in
    // them.
    other->Select({0, 4});
    Drag(window, {18, 180}, {18, 100});
    EXPECT_EQ(all, TagsAndLevels(tree));
    EXPECT_EQ("", TagsAndLevels(other));
}

TEST_F(TreeThreadTest, WhatIsDraggedFromElsewhereKeepsItsSymbol) {
    constexpr Rect kBeside = {10, 152, 95, 198};
    const OpenTable types;
    tree->RemoveItems(0, tree->Items().Count());
    Tree* const other = AddTree(panel, kBeside, GetStringTDR());
    other->SetSymbol({0, 0}, 3);
    Open();
    Drag(window, {18, 180}, {18, 100});
    EXPECT_EQ(3, tree->SymbolOf({0, 0}));
    // The list takes the same place on the panel, so the other tree has to be out of the way of
    // the mouse.
    other->objFlags |= kObjHidden;
    auto* const list = AddControl<Listbox>(panel, kListboxControlClass, GetInt32TDR(), kBeside);
    AddTableParts(list, kBeside, false);
    list->tableFlags = BaseTable::kNoRowLines | BaseTable::kNoColumnLines;
    list->listboxFlags = BaseListbox::kShowsSymbols | BaseListbox::kDragsItems;
    list->focusRow = list->lastSelRow = -1;
    list->Data().texts.Resize(1, 1);
    list->Data().texts.At(0, 0) = "rice";
    list->SetSymbol({0, 0}, 5);
    // Fruit brought three items along, so the tree has four rows, down to 74. The drop at 80 is
    // below them.
    Drag(window, {18, 180}, {80, 100});
    const int32_t item = tree->Items().Find("rice");
    ASSERT_TRUE(tree->Items().Has(item));
    EXPECT_EQ(5, tree->Cells().looks.At({item, 0}).glyph);
}

TEST_F(TreeThreadTest, KeysOpenAllThatIsSelected) {
    const OpenTable types;
    Tree* const several = AddTree(panel, {10, 152, 95, 198}, MakeArrayTD(1, GetStringTDR()));
    several->listboxFlags |= BaseListbox::kSeveral;
    Open();
    // The style is shared by all lists, so it is put back at the end. The checks in between are
    // EXPECT and not ASSERT, as ASSERT would return early and leave the changed style to later
    // tests.
    const ListStyle before = std::exchange(TheListStyle(), ListStyle::kWithoutFocus);
    // The click gives the keys to this tree; the selection is made afterwards, as the click
    // chooses an item itself.
    ClickAt(185, 18);
    several->Select({0, 4});
    Key(XK_Left);
    EXPECT_EQ(2, several->ItemCount());
    Key(XK_Right);
    EXPECT_EQ(6, several->ItemCount());
    TheListStyle() = before;
}

TEST_F(TreeThreadTest, WhatIsInClosedItemsStaysSelected) {
    const OpenTable types;
    Tree* const several = AddTree(panel, {10, 152, 95, 198}, MakeArrayTD(1, GetStringTDR()));
    several->listboxFlags |= BaseListbox::kSeveral;
    Open();
    several->Select({4});
    several->Toggle(2);
    several->SetOpen(0, false);
    // Row 2 was apple before fruit closed and is ear now, so this adds ear and does not take apple
    // out again.
    several->Toggle(2);
    // This is the order in which they were chosen; by position apple would come before corn.
    EXPECT_EQ((std::vector<std::string>{"corn", "apple", "ear"}), several->SelectedTags()) << "in their order";
    several->Toggle(1);
    EXPECT_EQ((std::vector<std::string>{"apple", "ear"}), several->SelectedTags());
    // A new selection also drops apple, although it is out of sight in the closed fruit.
    several->Select({0});
    EXPECT_EQ((std::vector<std::string>{"fruit"}), several->SelectedTags());
}

TEST_F(TreeThreadTest, ProgramsAddManyItemsAtOnce) {
    const OpenTable types;
    const TDImpPtr texts = MakeArrayTD(1, GetStringTDR());
    const TDImpPtr one =
        (MakeClusterTD() << GetInt32TDR() << texts << GetInt32TDR() << GetBooleanTDR() << GetInt32TDR()).Canonical();
    QXLocalValue items(MakeArrayTD(1, one)), tags(texts);
    const auto add = [&](std::initializer_list<std::tuple<int32_t, std::string, int32_t, int32_t>> records) {
        items.SetArraySize(int32_t(records.size()));
        int32_t i = 0;
        for (const auto& [position, text, level, symbol] : records) {
            // The elements are in order the position, the texts of the columns, the symbol,
            // whether the item is open, and the level.
            const QXDataPtr item = items.Element(i++);
            item.Element(0).SetInt32(position);
            TextsToArray({text, "more"}, item.Element(1));
            // A 7 also marks the record whose item is to be closed: the Boolean is then false, as
            // for rice.
            item.Element(2).SetInt32(symbol);
            *static_cast<uint8_t*>(item.Element(3).data) = symbol != 7;
            item.Element(4).SetInt32(level);
        }
        return CallMethod(tree, 0x756A3817, {tags, items});
    };
    Open();
    // Position -1 adds at the end, while 0 writes over fruit, which keeps its content. The tag ear
    // is taken, so the new one becomes ear_1 and is listed as "ear_11" with its level.
    EXPECT_EQ(0, add({{-1, "rice", 0, 7}, {-1, "ear", 1, 0}, {0, "food", 0, 3}}));
    EXPECT_EQ("food0 pear1 apple1 red2 corn0 ear1 rice0 ear_11 ", TagsAndLevels(tree));
    EXPECT_EQ("food pear apple red corn ear rice ", Shown()) << "rice is closed";
    EXPECT_EQ("more", tree->CellText({0, 1}));
    EXPECT_EQ(3, tree->SymbolOf({0, 0}));
    const std::string before = TagsAndLevels(tree);
    // A level may be at most one deeper than that of the item before, so b can't follow a at level
    // 0. The a alone would do, but nothing is added if one record fails.
    EXPECT_EQ(1088, add({{-1, "a", 0, 0}, {-1, "b", 2, 0}}));
    EXPECT_EQ(1088, add({{20, "a", 0, 0}}));
    // The first item has none before it to lie in, so level 1 is refused.
    EXPECT_EQ(1088, add({{0, "a", 1, 0}}));
    EXPECT_EQ(before, TagsAndLevels(tree));
}

TEST_F(TreeThreadTest, ItemsAreWrittenWhileThePanelIsEdited) {
    enum : int32_t { kInsertRow = 378, kDeleteRow = 380 };
    vi->SetInstrState(vi->GetInstrState() | viPanelIsEdited);
    Open();
    // The focus is set by hand, so the keys act on the given item whatever was clicked last.
    const auto press = [this](int32_t item, KeySym key) {
        tree->focusRow = item;
        Key(key);
        return TagsAndLevels(tree);
    };
    ClickRow(2);
    EXPECT_EQ("fruit0 pear1 apple2 red3 corn0 ear1 ", press(2, XK_period)) << "with what is in it";
    EXPECT_EQ("fruit0 pear1 apple2 red3 corn0 ear1 ", press(2, XK_period)) << "it lies in the one before already";
    EXPECT_EQ("fruit0 pear1 apple1 red2 corn0 ear1 ", press(2, XK_comma));
    // Corn is at level 0 already and can't go further out.
    EXPECT_EQ("fruit0 pear1 apple1 red2 corn0 ear1 ", press(4, XK_comma));

    tree->EditCell({1, 0});
    Type("plum");
    // Return with Shift stores plum and begins a new item below it at the same level, which is
    // typed as fig. The plain Returns after it add no more.
    Key(XK_Return, ShiftMask);
    Type("fig");
    Key(XK_Return);
    Key(XK_Return);
    EXPECT_EQ("fruit0 plum1 fig1 apple1 red2 corn0 ear1 ", TagsAndLevels(tree)) << "named after their texts";
    // There are seven items, 0 to 6, so row 7 is the empty one behind them, and typing there makes
    // a new item at level 0.
    tree->EditCell({7, 0});
    Type("rice");
    Key(XK_Return);
    EXPECT_EQ("fruit0 plum1 fig1 apple1 red2 corn0 ear1 rice0 ", TagsAndLevels(tree));
    while (!UndoRedo(vi.get(), kUndo)) continue;
    // The loop has undone steps until UndoRedo returned something other than 0. The changes of
    // level had cancelled out before, so the tree is the one from the start.
    EXPECT_EQ("fruit0 pear1 apple1 red2 corn0 ear1 ", TagsAndLevels(tree));
    while (!UndoRedo(vi.get(), kRedo)) continue;
    EXPECT_EQ("fruit0 plum1 fig1 apple1 red2 corn0 ear1 rice0 ", TagsAndLevels(tree));
    // The menu is opened at a point, so the first row has to be at the top for 10 + 8 to hit
    // fruit.
    tree->SetFirstInView(true, 0);
    ChooseItem(tree, kDeleteRow, {10 + 8, 100});
    // The items in the deleted fruit are kept and move up a level, red from 2 to 1.
    EXPECT_EQ("plum0 fig0 apple0 red1 corn0 ear1 rice0 ", TagsAndLevels(tree));
    // Row 3 is red, and the new item goes in front of it at the same level, which pushes red to
    // position 4.
    ChooseItem(tree, kInsertRow, {10 + 3 * 16 + 8, 100});
    EXPECT_EQ(1, tree->Items().At(3).level);
    EXPECT_EQ("red", tree->Items().At(4).tag);
}

using TreeEventsThreadTest = EventPanelTest;

// The item goes next to the one it was dropped at, wherever that is by then.
TEST_F(TreeEventsThreadTest, ProgramsChangeTheTreeWhileTheyAreAsked) {
    const OpenTable types;
    Tree* const tree =
        AddTree(static_cast<SuperCluster*>(HeapExtension(Panel())->root), {10, 90, 98, 190}, GetStringTDR());
    // The first number of each entry is what Take returns for that event.
    EventStructure events(Header(), {{1, 0, kTreeDropQuestion, kOfControl, tree->uid}});
    const auto row = [](int which) { return Point{int16_t(10 + which * 16 + 8), 170}; };
    Drag(window, row(4), row(2));  // corn into apple
    EXPECT_EQ(1, events.Take());
    // Corn was dropped in front of red, at position 3. Rice shifts that to 4, so a place kept as a
    // number would put corn before apple instead of into it.
    tree->InsertItem(0, {{"rice"}, "", 0, 0, false});
    events.Done();
    // The drop is carried out after the answer, when the panel gets to run again.
    WindowsFixture::Pump();
    EXPECT_EQ("rice0 fruit0 pear1 apple1 corn2 ear3 red2 ", TagsAndLevels(tree));
    EndProgram();
}

// Also where the panel is scrolled.
TEST_F(TreeEventsThreadTest, DoubleClicksTellTheSamePlaceAsTheirPress) {
    constexpr Rect kAbove = {10, 90, 50, 190}, kBelow = {54, 90, 98, 190};
    const OpenTable types;
    auto* const root = static_cast<SuperCluster*>(HeapExtension(Panel())->root);
    auto* const list = AddControl<Listbox>(root, kListboxControlClass, GetInt32TDR(), kBelow);
    AddTableParts(list, kBelow, false);
    list->Data().texts.Resize(5, 1);
    const std::pair<const BaseListbox*, uint32_t> kinds[] = {
        {AddTree(root, kAbove, GetStringTDR()), kTreeDoubleClickEvent}, {list, kListBoxDoubleClickEvent}};
    // The origin is vertical first, so a click at 150 across is 155 on the panel, and one at 64 in
    // the list, whose top is 54, is 67.
    root->GetPane()->origin = {-3, -5};
    for (const auto& [control, type] : kinds) {
        EventStructure events(
            Header(), {{1, 0, kMouseDownEvent, kOfControl, control->uid}, {2, 0, type, kOfControl, control->uid}});
        for (int click = 0; click < 2; click++) Click(window, 150, control->bounds.top + 10);
        WindowsFixture::Pump();
        // Both presses are told as such, and the double click follows the second of them.
        for (const int32_t which : {1, 1, 2}) {
            ASSERT_EQ(which, events.Take());
            EXPECT_EQ(155, events.Event<MouseEventD>().where.h);
            EXPECT_EQ(control->bounds.top + 13, events.Event<MouseEventD>().where.v);
            events.Done();
        }
    }
    EndProgram();
}

TEST_F(TreeEventsThreadTest, ProgramsCorrectWhatIsTyped) {
    const OpenTable types;
    Tree* const tree =
        AddTree(static_cast<SuperCluster*>(HeapExtension(Panel())->root), {10, 90, 98, 190}, GetStringTDR());
    EventStructure events(
        Header(), {{1, 0, kCellEditQuestion, kOfControl, tree->uid}, {2, 0, kCellEditEvent, kOfControl, tree->uid}});
    // The new text goes to the program as a question first, and the cell keeps corn until the
    // answer is in.
    tree->StoreCellText({4, 0}, "maise");
    EXPECT_EQ("corn", tree->CellText({4, 0})) << "until the program has answered";
    ASSERT_EQ(1, events.Take());
    // The program puts its own text into the event data; this is what gets stored, and the event
    // that follows reports it in place of the one typed.
    events.Event<TreeCellEditD>().text = EventText("maize", 5);
    events.Done();
    WindowsFixture::Pump();
    EXPECT_EQ("maize", tree->CellText({4, 0}));
    ASSERT_EQ(2, events.Take());
    EXPECT_EQ("maize", LStrHandleToStdString(events.Event<TreeCellEditD>().text.Get()));
    events.Done();
    EndProgram();
}

}  // namespace
