/*
 * Builds set and map controls by hand and checks that the list inside them follows the collection
 * behind them. The data goes from the GSet or GMap in the owner's data to the array of the inner
 * IndexArray, whose one element, a cluster, is used to show each visible row. Tests change the
 * collection directly, through the control's properties and method or through its menu, and then
 * read the cells or the pixels. A collection that is changed directly after the panel has opened
 * needs oDisplayVal before the list can follow.
 */
#include "controls/Collection.h"

#include "UDClass/Above.h"
#include "controls/Array.h"
#include "controls/ArrayView.h"
#include "controls/DefinedControl.h"
#include "controls/String.h"
#include "heapobjs/Cluster.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/ObjectDrawing.h"
#include "heapobjs/OwnerReplies.h"
#include "heapobjs/PropCallHelper.h"
#include "panel/TextOnPanel.h"
#include "panel/WindowPicture.h"
#include "panelmenus/ShortcutMenus.h"
#include "panes/Pane.h"
#include "tdcore/GCollection.h"
#include "tdcore/TDCollection.h"

namespace {

class CollectionThreadTest : public TextOnPanelTest {
protected:
    // Of strings; two of its elements show, each 20 high.
    CollectionDDO* AddSet() { return Add(kSetClass, MakeSetTD(GetStringTDR())); }
    // The objects are nested as control, list, cluster and text. The inner ones come from
    // NewObject, which ties them to nothing here, so their owner, the list's element and the
    // cluster's ddoList are all set by hand.
    CollectionDDO* Add(uint16_t classId, const TDImpPtr& type) {  // shows what is first in each member, a text
        auto* const set = AddControl<CollectionDDO>(panel, classId, type, {0, 0, 60, 100});
        auto* const list = AddPart<IndexArray>(set, kArrayClass, kElementPart, {16, 0, 56, 100});
        AddPart<Cosmetic>(list, kCosmeticClass, kContentPart, {16, 0, 56, 100});
        AddText(set, kSizeLabelPart, {0, 0, 16, 100});
        // Rows 0 and 1 are visible, which fits the 40 pixels from 16 to 56 with elements 20 high.
        list->lastCell = {1, 0};
        auto* const member = static_cast<StdCluster*>(NewObject(panel->heap, 0, kClusterClass));
        member->owner = list;
        member->bounds = {16, 0, 36, 100};
        list->element = member;
        auto* const text = static_cast<StdString*>(NewObject(panel->heap, 0, kStringClass));
        text->owner = member;
        text->bounds = member->bounds;
        AddText(text, kTextPart, member->bounds);
        member->ddoList = NewObjList(panel->heap, 0);
        EXPECT_EQ(0, ObjListInsert(&member->ddoList, text, ObjList::kAtEnd));
        return set;
    }
    static void Insert(CollectionDDO* set, const std::string& text) {
        // A reference to the pointer in the control's data, so that a set made here is the
        // control's own from then on. A control without a value has a null pointer, and the first
        // insertion makes the set.
        GSet*& value = *static_cast<GSet**>(set->owner->DataPtr(set, 0));
        if (!value) value = NewGSet(ClassifyGSetKind(GetStringTDR()), GetStringTDR(), 0);
        ASSERT_NE(nullptr, value);
        LStrHandle element = nullptr;
        ASSERT_EQ(0, LStrFromPtr(&element, int32_t(text.size()), text.data()));
        bool isThere;
        ASSERT_EQ(0, value->Insert(&element, kGCopy, &isThere));
        // The set has copied the handle because of kGCopy, so this one still belongs to the caller
        // and must be freed.
        DSDisposeHandle(reinterpret_cast<UHandle>(element));
    }
};

// The elements go in as f, b, d and must show as b, d, f, of which the two rows have room for b
// and d.
TEST_F(CollectionThreadTest, ASetShowsItsElementsInOrderAndIsSearched) {
    CollectionDDO* const set = AddSet();
    for (const char* text : {"f", "b", "d"}) Insert(set, text);
    Open();
    EXPECT_EQ("3", StrOf(static_cast<Label*>(FindPart(set, kSizeLabelPart))->GetText()));
    IndexArray* const list = set->List();
    // A cell beyond the last element has no data, which reads as "none" here.
    const auto shown = [&](int16_t row) {
        const void* const member = list->ElementInCell(set->DataPtr(list, 0), {row, 0});
        return member ? TextAt(member) : "none";
    };
    EXPECT_EQ("b", shown(0));
    EXPECT_EQ("d", shown(1));

    enum { kBefore, kBehind, kStay };
    // With b, d and f in the set, a search for the missing c goes on to d or back to b, depending
    // on withoutIt. Nothing lies behind z, so the last element f is taken.
    const struct {
        const char* wanted;
        int32_t withoutIt;
        bool isThere;
        const char* first;
    } cases[] = {
        {"d", kBefore, true, "d"}, {"c", kBehind, false, "d"}, {"c", kBefore, false, "b"}, {"z", kBehind, false, "f"}};
    for (const auto& one : cases) {
        QXLocalValue wanted(GetStringTDR()), withoutIt(GetInt32TDR()), isThere(GetBooleanTDR()), first(GetStringTDR());
        wanted.SetString(one.wanted);
        withoutIt.SetInt32(one.withoutIt);
        EXPECT_EQ(0, CallMethod(set, 0x4E878C00, {{}, wanted, withoutIt, isThere, first}));
        EXPECT_EQ(one.isThere, *static_cast<const uint8_t*>(isThere.data) != 0) << one.wanted;
        EXPECT_EQ(one.first, TextAt(first.data)) << one.wanted;
        // The method also scrolls: what it found has to stand in the first row.
        EXPECT_EQ(one.first, shown(0)) << one.wanted;
    }
}

TEST_F(CollectionThreadTest, ElementsShowThroughTheirTypeDefinition) {
    std::vector<uint32_t> pictures[2];
    for (const bool isDefined : {false, true}) {
        // Each round gets a new panel, so the two pictures differ at most by the type definition.
        vi.reset(CreateVI(kStandardVI, {}, nullptr));
        panel = MakeFullPanel(*vi);
        CollectionDDO* const set = AddSet();
        auto* const member = static_cast<StdCluster*>(set->List()->element);
        // The wrapped control takes the place of the bare one in the cluster, and the picture must
        // not show any difference.
        if (isDefined) member->ddoList->SetAt(0, PutIntoTypeDef(member->ElementAt(0)));
        Insert(set, "b");
        Open();
        pictures[isDefined] = PictureOf(window);
    }
    EXPECT_EQ(pictures[false], pictures[true]);
}

// As when a class of its elements gets another form.
TEST_F(CollectionThreadTest, TheListIsReplacedWithAllOtherValues) {
    CollectionDDO* const set = AddSet();
    Insert(set, "b");
    Open();
    // Of all values that are visited only arrays are changed, which leaves the set itself alone.
    // The list is an array of clusters, so the first Element is its first row and the second the
    // text in that row.
    const auto replace = [](const TDImpPtr& type, void* value, void*) {
        if (type.IsArray()) QXDataPtr(type, value).Element(0).Element(0).SetString("new");
    };
    VisitValuesOfControls(*vi, replace, nullptr);
    EXPECT_EQ("new", TextAt(set->List()->ElementInCell(set->DataPtr(set->List(), 0), {0, 0})));
}

TEST_F(CollectionThreadTest, WhatCameWhileNobodySawItShowsAfterwards) {
    CollectionDDO* const set = AddSet();
    Insert(set, "b");
    Open();
    WHide(window);
    // This one sorts before "b", so the first row has to change, though it is told of the new
    // value while the window is hidden.
    Insert(set, "a");
    oDisplayVal(set->owner, nullptr, set->owner->DataPtr(set, 0), 0);
    WShow(window);
    WindowsFixture::Pump();
    EXPECT_EQ("a", TextAt(set->List()->ElementInCell(set->DataPtr(set->List(), 0), {0, 0})));
}

// The keys go in as b with 1 and a with 2. They show in order, so row 0 has a and 2 and row 1 has
// b and 1, which is 2 - row.
TEST_F(CollectionThreadTest, AMapShowsItsKeysWithTheirValues) {
    CollectionDDO* const map = Add(kMapClass, MakeMapTD(GetStringTDR(), GetInt32TDR()));
    GMap*& value = *static_cast<GMap**>(map->owner->DataPtr(map, 0));
    value = NewGMap(ClassifyGMapKind(GetStringTDR(), GetInt32TDR()), GetStringTDR(), GetInt32TDR(), 0);
    int32_t number = 1;
    for (const char* name : {"b", "a"}) {
        LStrHandle key = nullptr;
        bool isThere, isSame;
        ASSERT_EQ(0, LStrFromPtr(&key, 1, name));
        ASSERT_EQ(0, value->Insert(&key, kGCopy, &number, kGCopy, &isThere, &isSame));
        DSDisposeHandle(reinterpret_cast<UHandle>(key));
        number++;
    }
    Open();
    for (int16_t row = 0; row < 2; row++) {
        const void* const member = map->List()->ElementInCell(map->DataPtr(map->List(), 0), {row, 0});
        ASSERT_NE(nullptr, member);
        EXPECT_EQ(row ? "b" : "a", TextAt(member));
        // The number follows the key's handle, which takes up 8 bytes, so it is the third int32_t
        // of the member.
        EXPECT_EQ(2 - row, static_cast<const int32_t*>(member)[2]);
    }
}

TEST_F(CollectionThreadTest, ItsMenuEmptiesIt) {
    constexpr int32_t kEmptySet = 1592;
    CollectionDDO* const set = AddSet();
    AddPart<Cosmetic>(set, kCosmeticClass, kFramePart, {0, 0, 60, 100});
    Insert(set, "a");
    Open();
    const auto choose = [set](int32_t item) {
        ActionRecord record;
        record.popUp.section = -1;
        record.popUp.phase = kItemChosen;
        record.popUp.itemID = item;
        return set->InternalPopUp(record);
    };
    EXPECT_TRUE(choose(kEmptySet) & kReplyValueChanged);
    EXPECT_EQ("0", StrOf(static_cast<Label*>(FindPart(set, kSizeLabelPart))->GetText()));

    // A scroll bar that is hidden may lie over the elements.
    constexpr int32_t kVerticalBar = 165;
    const Rect cells = FindPart(set->List(), kContentPart)->bounds;
    AddPart<Cosmetic>(set->List(), kCosmeticClass, kFramePart, cells);
    Rect inside = cells;
    // The hidden bar covers the last 12 columns of the cells. Once shown it must stand to the
    // right of them, and as the cells end where the outer frame ended, that frame has to grow as
    // well.
    inside.left = int16_t(cells.right - 12);
    Part* const bar = AddPart<Cosmetic>(set->List(), kCosmeticClass, kVerticalBarPart, inside);
    bar->objFlags |= kObjHidden;
    choose(kVerticalBar);
    EXPECT_FALSE(bar->IsHidden());
    EXPECT_LE(cells.right, bar->bounds.left);
    EXPECT_LE(bar->bounds.right, FindPart(set, kFramePart)->bounds.right);
}

TEST_F(CollectionThreadTest, TheFrameStaysAroundTheList) {
    constexpr int32_t kSizeLabel = 1594;
    AddPart<Cosmetic>(panel->GetPane(), kCosmeticClass, kContentPart, {0, 0, 200, 200})->bgColor = 0xC0C0C0;
    panel->GetPane()->bounds = HeapExtension(panel->heap)->pBounds = {0, 0, 200, 200};
    CollectionDDO* const set = AddSet();
    auto* const frame = AddPart<Cosmetic>(set, kCosmeticClass, kFramePart, {-4, -3, 59, 103});
    frame->bgColor = 0xFF;
    const Label* const name = AddText(set, kLabelPart, {-22, 0, -6, 50});
    IndexArray* const list = set->List();
    // Moves everything down by 50: the frame's top from -4 to 46, the name from -22 to 28 and the
    // list from 16 to 66.
    set->OffsetBy({50, 20});
    Open();
    const auto expect = [&](int32_t rows, int32_t listTop) {
        EXPECT_EQ(46, frame->bounds.top);
        EXPECT_EQ(28, name->bounds.top);
        EXPECT_EQ(listTop, list->bounds.top);
        // A row is 20 high and the frame ends 3 below the last one. Four rows under a list that
        // starts at 66 give 66 + 80 + 3 = 149.
        EXPECT_EQ(listTop + 20 * rows + 3, frame->bounds.bottom);
        EXPECT_EQ(0u, PixelsLeftBehind(window));
    };
    const auto showRows = [&](int32_t rows) {
        PropRequest count(GetInt32TDR());
        count.value.SetInt32(rows);
        const uint32_t reply = count.Write(set, {0x4E879001});
        DDOCheckReply(set, count.call.partID, reply);  // as the control does with requests of programs
    };
    for (const int32_t rows : {4, 1, 3}) {
        showRows(rows);
        expect(rows, 66);
    }
    // The same item hides the size label and brings it back. Without the label the list moves up
    // to 49, 3 below the top of the frame, which itself stays where it is.
    for (const int32_t listTop : {49, 66}) {
        ActionRecord record;
        record.popUp.section = -1;
        record.popUp.phase = kItemChosen;
        record.popUp.itemID = kSizeLabel;
        set->InternalPopUp(record);
        expect(3, listTop);
    }
}

TEST_F(CollectionThreadTest, ProgramsFormatItsNumbersBeforeThePanelOpens) {
    CollectionDDO* const set = Add(kSetClass, MakeSetTD(GetInt32TDR()));
    auto* const number = static_cast<DDO*>(NewObject(panel->heap, 0, kNumericClass));
    auto* const member = static_cast<StdCluster*>(set->List()->element);
    number->owner = member;
    AddText(number, kNumberTextPart, member->bounds, kOneLine, kNumericLabelClass);
    // The number takes the text's place as the only member, to fit a set of int32_t.
    member->ddoList->SetAt(0, number);
    PropRequest format(GetStringTDR());
    ASSERT_EQ(0, format.value.SetString("%x"));
    // The panel is never opened in this test, so the request must find the number through the
    // list's element without any window.
    format.Write(set, {0x4E879000, 0x633B00F});
    EXPECT_EQ(0, format.error);
}

TEST_F(CollectionThreadTest, DamagedOnesAreShownAndAsked) {
    CollectionDDO* const set = AddSet();
    AddPart<SuperCluster>(set, kFrontPanelClass, 0, {0, 0, 60, 100});  // a panel within the panel
    Insert(set, "a");
    Open();
    EXPECT_EQ("1", StrOf(static_cast<Label*>(FindPart(set, kSizeLabelPart))->GetText()));
    // A list without an element has nothing to hand out. The request has to end with an error and
    // not follow the null pointer.
    set->List()->element = nullptr;
    PropRequest control(GetInt32TDR());
    control.Read(set, {0x4E879000});
    EXPECT_NE(0, control.error);
}

}  // namespace
