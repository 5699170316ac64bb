/*
 * Checks how a ring maps between its number and its items: by value, menu, keys, clipboard,
 * property and saved file. The fixture's Add builds a ring with its item texts and a hidden field
 * for numbers, Set stores a number and shows it, and Value and Shown read back the two sides.
 * Tests of the menu name what should happen while it is open before the click that opens it, since
 * the click then runs the menu to its end. Pictures, disabled items and values of the items' own
 * are put in by hand or by property and compared with the texts.
 */
#include "controls/Ring.h"

#include <array>
#include <cmath>

#include "controls/Array.h"
#include "controls/DataClipboard.h"
#include "controls/DataRanges.h"
#include "controls/DefinedControl.h"
#include "controls/NumberEditing.h"
#include "controls/String.h"
#include "controls/TabPages.h"
#include "heapobjs/Above.h"
#include "heapobjs/FPDCO.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/MultiCosmetic.h"
#include "heapobjs/MultiLabel.h"
#include "heapobjs/PanelImages.h"
#include "heapobjs/PropCallHelper.h"
#include "menus/BaseMenu.h"
#include "menus/MenusFixture.h"
#include "mgcore/StringUtils.h"
#include "panel/KeyFocus.h"
#include "panel/PanelOfVI.h"
#include "panel/TextOnPanel.h"
#include "panel/WhileMenuIsOpen.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDAttributes.h"
#include "tdcore/TDNumeric.h"
#include "windows/Selections.h"

namespace {

class RingThreadTest : public TextOnPanelTest {
protected:
    // Makes a ring with one text entry for each item. The entry count is set before the entries
    // are filled, and InspectState comes last, when both texts are there to be looked at.
    StdRing* Add(const TDImpPtr& type, Rect place, const std::vector<const char*>& items) {
        auto* const ring = AddControl<StdRing>(panel, kRingClass, type, place);
        auto* const text = static_cast<MultiLabel*>(AddText(ring, kRingTextPart, place, kWrapWords, kMultiLabelClass));
        EXPECT_EQ(0, CPStrSetEmptyCount(&text->buf, int32_t(items.size())));
        for (int32_t i = 0; i < int32_t(items.size()); i++) EXPECT_EQ(0, text->SetEntry(i, items[size_t(i)]));
        // No entry is current yet, so an item appears because a value was shown and not because it
        // was left over from filling.
        text->index = -1;
        Rect hidden = place;
        // The field for typed numbers lies in the same place as the items, hidden until a number
        // is to be typed or shown.
        AddText(ring, kNumberTextPart, hidden, kWrapWords | kEditable, kNumericLabelClass)->objFlags |= kObjHidden;
        EXPECT_EQ(0, ring->InspectState());
        return ring;
    }
    // The number goes straight into the data in the ring's own type. ShowNewNumber has to follow,
    // because storing alone doesn't tell the ring that its text is out of date.
    static void Set(StdRing* ring, double value) {
        StoreNumber(SingleNumberType(ring), value, ring->owner->DataPtr(ring, 0));
        ShowNewNumber(ring);
    }
    // Everything is compared as a double, so rings of whole numbers and of fractions share one
    // helper.
    static double Value(const StdRing* ring) { return double(NumberAt(SingleNumberType(ring), ShownNumber(ring))); }
    static std::string Shown(const StdRing* ring) { return StrOf(ring->ItemText()->GetText()); }
};

TEST_F(RingThreadTest, AValueShowsItsItem) {
    StdRing* const ring = Add(GetInt32TDR(), {10, 10, 30, 110}, {"off", "slow", "fast"});
    Open();
    // Values with and without an item take turns, so each change between text and number is seen.
    // 7 and -1 lie past either end of the three items and appear as numbers in angle brackets; the
    // 0 at the end shows that the items come back.
    const struct {
        int32_t value;
        const char* shown;
    } cases[] = {{0, "off"}, {2, "fast"}, {7, "<7.00>"}, {1, "slow"}, {-1, "<-1.00>"}, {0, "off"}};
    for (const auto& c : cases) {
        Set(ring, c.value);
        EXPECT_EQ(c.shown, Shown(ring)) << c.value;
    }
}

TEST_F(RingThreadTest, ItKeepsItsHeightInOtherFonts) {
    StdRing* const ring = Add(GetInt32TDR(), {10, 10, 50, 110}, {"off", "on"});
    AddPart<Cosmetic>(ring, kCosmeticClass, kFramePart, {10, 10, 50, 110});
    // Both texts hang on the frame and stretch on all sides, so a text that grew or shrank with a
    // new font would show up as a difference to the frame's 50 - 10 = 40.
    for (const int32_t id : {kNumberTextPart, kRingTextPart}) {
        Part* const text = FindPart(ring, id);
        text->masterPart = kFramePart;
        text->howGrow = kStretchLeft | kStretchRight | kStretchTop | kStretchBottom;
    }
    Open();
    ObjMessage message{};
    oMessage(panel, kFontsMessage, message);
    for (const int32_t id : {kFramePart, kNumberTextPart, kRingTextPart})
        EXPECT_EQ(40, RectHeight(&FindPart(ring, id)->bounds)) << id;
}

TEST_F(RingThreadTest, ProgramsChangeItsItemsWithTheirValues) {
    constexpr uint32_t kStringsAndValues = 0x633E004;
    StdRing* const ring = Add(GetInt32TDR(), {10, 10, 30, 110}, {"off", "on"});
    Open();
    // No item has this value yet, as the two items stand for 0 and 1. It is not set again after
    // the write, so "five" appears only if the ring looks for its item anew.
    Set(ring, 5);
    // Each element of the property is a cluster, with the text first and the value second.
    const TDImpPtr item = (MakeClusterTD() << GetStringTDR() << GetInt32TDR()).Canonical();
    PropRequest items(MakeArrayTD(1, item));
    const std::pair<const char*, int32_t> wanted[] = {{"one", 1}, {"five", 5}, {"none", -1}};
    ASSERT_EQ(0, items.value.SetArraySize(3));
    for (int32_t i = 0; i < 3; i++) {
        items.value.Element(i).Element(0).SetString(wanted[i].first);
        items.value.Element(i).Element(1).SetInt32(wanted[i].second);
    }
    items.Write(ring, {kStringsAndValues});
    EXPECT_EQ(0, items.error);
    EXPECT_EQ("five", Shown(ring));
    Set(ring, -1);
    EXPECT_EQ("none", Shown(ring));
    // 0 was the value of the first item until the items got values of their own. Now the first one
    // stands for 1 and nothing stands for 0.
    Set(ring, 0);
    EXPECT_EQ("<0.00>", Shown(ring));

    // A fresh request, so that what is compared comes from the ring and not from what was sent.
    PropRequest read(MakeArrayTD(1, item));
    read.Read(ring, {kStringsAndValues});
    ASSERT_EQ(3, read.value.ArrayElementCount());
    for (int32_t i = 0; i < 3; i++) {
        std::string text;
        EXPECT_EQ(0, read.value.Element(i).Element(0).GetString(&text));
        EXPECT_EQ(wanted[i].first, text);
        EXPECT_EQ(wanted[i].second, read.value.Element(i).Element(1).GetInt32());
    }
    // "none" now has 5, the value "five" already has. The write is refused, since a value must
    // lead to one item.
    items.value.Element(2).Element(1).SetInt32(5);
    items.Write(ring, {kStringsAndValues});
    EXPECT_EQ(1129, items.error) << "two items with one value";
}

TEST_F(RingThreadTest, ItemsComeAndGoWithTheirPictures) {
    constexpr Rect kPlace = {10, 10, 30, 110};
    // One ring starts empty and the other with an item that copying has to replace, not add to.
    StdRing *const ring = Add(GetInt32TDR(), kPlace, {}), *const other = Add(GetInt32TDR(), kPlace, {"old"});
    for (StdRing* const one : {ring, other}) {
        AddPart<BigMultiCosmetic>(one, kBigMultiCosmeticClass, kRingPicturePart, kPlace);
        AddPart<Cosmetic>(one, kCosmeticClass, kContentPart, kPlace);
        // The picture part came after the texts, so its count is brought into line before items
        // are inserted.
        one->SyncRingItemCount();
    }
    const MultiCosmetic::Entry picture = {{0, 0, 10, 20}, 1, 2, GetPanelImage(301)};
    EXPECT_EQ(0, ring->InsertRingItem(AsPStr("off"), nullptr, 0, false));
    // A position past the end means the end, and a negative one the start. "off" goes to 0, "on"
    // with 99 to 1, and the nameless item with -3 to 0. That leaves "", "off", "on", with the
    // picture and the disabled mark moved along with "on" from 1 to 2.
    EXPECT_EQ(0, ring->InsertRingItem(AsPStr("on"), &picture, 99, true));
    EXPECT_EQ(0, ring->InsertRingItem(nullptr, nullptr, -3, false));
    EXPECT_EQ(0, other->CopyRingItems(*ring));
    for (const StdRing* const one : {ring, other}) {
        ASSERT_EQ(3, one->RingItemCount());
        const MultiCosmetic* const pictures = one->ItemPictures();
        ASSERT_EQ(3, pictures->count);
        EXPECT_TRUE(one->RingItemDisabled(2) && !one->RingItemDisabled(1));
        EXPECT_EQ("", PStrToStdString(CPStrIndex(one->ItemText()->buf, 0)));
        EXPECT_EQ("on", PStrToStdString(CPStrIndex(one->ItemText()->buf, 2)));
        EXPECT_EQ(picture.image, pictures->entries[2].image);
        // The picture is 10 high and 20 wide in a place 20 high and 100 wide. Centered, its top is
        // 10 + (20 - 10) / 2 = 15 and its left 10 + (100 - 20) / 2 = 50.
        const Rect middle = {15, 50, 25, 70};
        EXPECT_TRUE(DEqualRect(&middle, &pictures->entries[2].bounds));
    }
    MultiCosmetic* const pictures = ring->ItemPictures();
    // The current picture is the one removed, so the index falls back from 2 to 1. The second call
    // names a place that no longer exists and must change nothing.
    pictures->index = 2;
    pictures->RemovePicture(2);
    pictures->RemovePicture(2);
    EXPECT_EQ(2, pictures->count);
    EXPECT_EQ(1, pictures->index);
    EXPECT_EQ(0, ring->ClearRingItems());
    EXPECT_EQ(0, ring->RingItemCount());
    EXPECT_EQ(1, other->CopyRingItems(*ring)) << "there are none";

    StdRing* const shared = Add(GetInt32TDR(), kPlace, {});
    // Unlike the big kind above, this part shows its pictures in one common place, so inserting a
    // smaller picture must not alter its bounds.
    const auto* const inOnePlace = AddPart<MultiCosmetic>(shared, kMultiCosmeticClass, kRingPicturePart, kPlace);
    AddPart<Cosmetic>(shared, kCosmeticClass, kContentPart, kPlace);
    EXPECT_EQ(0, shared->InsertRingItem(AsPStr("off"), &picture, 0, false));
    EXPECT_TRUE(DEqualRect(&kPlace, &inOnePlace->bounds));
}

TEST_F(RingThreadTest, PicturesStandInASquare) {
    constexpr Rect kPlace = {10, 10, 40, 110};
    StdRing* const ring =
        Add(GetInt32TDR(), kPlace, {"zero", "one", "two", "three", "four", "five", "six", "seven", "eight", "nine"});
    auto* const pictures = AddPart<MultiCosmetic>(ring, kMultiCosmeticClass, kRingPicturePart, kPlace);
    // Count and array are set together, since the count says how far the array may be read. The
    // array is left to the part and not deleted here.
    pictures->count = 10;
    pictures->entries = new MultiCosmetic::Entry[10]();
    for (int i = 0; i < 10; i++) {
        pictures->entries[i].bounds = {10, 10, 34, 34};
        pictures->entries[i].image = GetPanelImage(301 + i);
    }
    HeapExtension(ring->heap)->origin = {46, 101};  // the menu begins left of the mouse, for want of room
    Open();
    // The open menu is the first window, and the window's reference leads to the menu object. Its
    // items keep their names even though pictures are drawn.
    const std::function<void()> readName = [] {
        auto* const menu = reinterpret_cast<BaseMenu*>(WGetRefCon(WFirstWindow()));
        EXPECT_EQ("zero", PStrToStdString(menu->items[0]->GetName()));
    };
    WhileMenuIsOpen(readName);
    // Ten pictures stand in rows of four. End goes to 9, in the second column of the last row;
    // Down goes round to 1 at the top of that column, and Right to 2.
    constexpr KeySym kBelow[] = {XK_End, XK_Down, XK_Right, XK_Return};
    ChooseInMenu(kBelow, 50, 20);
    EXPECT_EQ(2, Value(ring)) << "from the last one the keys go round in its column";
    // "s" fits both "six" and "seven", and the "e" leaves only "seven", item 7. The letters have
    // to be taken together as the start of a name.
    constexpr KeySym kTyped[] = {XK_s, XK_e, XK_Return};
    ChooseInMenu(kTyped, 50, 20);
    EXPECT_EQ(7, Value(ring)) << "its name";
}

TEST_F(RingThreadTest, PicturesThatAreLargerThanTheirFrameTakeNoClicksBesideIt) {
    constexpr Rect kPlace = {10, 10, 30, 60}, kBeside = {10, 70, 30, 110};
    StdRing* const ring = Add(GetInt32TDR(), kPlace, {"off", "on"});
    auto* const beside = AddControl<StdString>(panel, kStringClass, GetStringTDR(), kBeside);
    AddText(beside, kTextPart, kBeside);
    // The texts are hidden so that the pictures are what the ring shows.
    ring->ItemText()->objFlags |= kObjHidden;
    AddPart<Cosmetic>(ring, kCosmeticClass, kContentPart, kPlace);
    auto* const pictures = AddPart<MultiCosmetic>(ring, kMultiCosmeticClass, kRingPicturePart, {10, 10, 90, 190});
    pictures->count = 2;
    pictures->entries = new MultiCosmetic::Entry[2]();
    for (int i = 0; i < 2; i++) pictures->entries[i] = {pictures->bounds, 0, 0, GetPanelImage(301 + i)};
    // The ring's bounds are made as large as the pictures, 180 wide, so they cover the neighbour
    // from 70 to 110. The frame is still 50 wide.
    ring->bounds = pictures->bounds;
    Open();
    // x = 90 lies in the neighbour and also within the ring's swollen bounds. The typed letter
    // tells which of them got the click.
    Click(window, 90, 20);
    for (const KeySym key : {XK_x, XK_KP_Enter}) SendKey(key);
    WindowsFixture::Pump();
    EXPECT_EQ("x", TextIn(beside));
    // Within the frame the ring still opens its menu, and the last of the two items is 1.
    ChooseLast(40, 20);
    EXPECT_EQ(1, Value(ring));
    // Sizing to the content brings the ring back to its frame and drops the excess of the
    // pictures.
    ring->Size(nullptr, kContentPart);
    EXPECT_TRUE(DEqualRect(&kPlace, &ring->bounds));
}

TEST_F(RingThreadTest, InAnArrayTheItemIsForTheElementWhoseMenuOpened) {
    constexpr Rect kCells = {10, 10, 70, 110};
    StdRing* const ring = Add(GetInt32TDR(), {10, 10, 30, 110}, {"off", "slow", "fast"});
    // The ring moves from its own data object into the array. The former owner must let go of it
    // first, or two objects would hold the same ring.
    static_cast<FPDCO*>(ring->owner)->ddo = nullptr;
    auto* const array = AddControl<IndexArray>(panel, kArrayClass, MakeArrayTD(1, GetInt32TDR()), kCells);
    AddPart<Cosmetic>(array, kCosmeticClass, kContentPart, kCells);
    AddPart<Cosmetic>(array, kCosmeticClass, kFramePart, kCells);
    array->element = ring;
    ring->owner = array;
    // Three cells of height 20 fill the 60 from top to bottom. With four elements there is one
    // more than fits, so the array can scroll by one.
    array->lastCell = {2, 0};
    QXDataPtr value = {ObjGetTDR(array), array->owner->DataPtr(array, 0)};
    ASSERT_EQ(0, value.SetArraySize(4));
    Open();
    // The click at y = 40 falls in the second cell, which shows element 1. Scrolling to first
    // index 1 while the menu is open puts element 2 into that cell, but the choice still has to go
    // to element 1.
    const std::function<void()> scroll = [array] { array->SetFirstIndices({1}); };
    WhileMenuIsOpen(scroll);
    ChooseLast(50, 40);
    constexpr int32_t kWanted[] = {0, 2, 0, 0};
    for (int32_t i = 0; i < 4; i++) EXPECT_EQ(kWanted[i], value.Element(i).GetInt32()) << i;
}

TEST_F(RingThreadTest, TheListOfAFramedRingLooksLikeAField) {
    constexpr Rect kPlace = {10, 10, 30, 110};
    constexpr uint32_t kFieldColor = 0x1000011;
    StdRing* const ring = Add(GetInt32TDR(), kPlace, {"off", "slow", "fast"});
    // The frame's image decides the menu's color here, so it is set on the part as well as on its
    // single entry.
    auto* const frame = AddPart<MultiCosmetic>(ring, kMultiCosmeticClass, kContentPart, kPlace);
    frame->count = 1;
    frame->entries = new MultiCosmetic::Entry[1]();
    frame->entries[0].bounds = kPlace;
    frame->image = frame->entries[0].image = GetPanelImage(277);
    Open();
    // Filled in while the menu is open, because its colors can't be asked for once it has closed.
    // The check comes after the choice.
    uint32_t fill = 0;
    const std::function<void()> readColor = [&] {
        fill = reinterpret_cast<BaseMenu*>(WGetRefCon(WFirstWindow()))->GetFillColors(nullptr, false);
    };
    WhileMenuIsOpen(readColor);
    ChooseLast(50, 20);
    EXPECT_EQ(kFieldColor, fill);
    EXPECT_EQ(2, Value(ring));
}

TEST_F(RingThreadTest, TheMenuAndTheKeysChooseAnItem) {
    StdRing* const ring = Add(GetUInt16TDR(), {10, 10, 30, 110}, {"off", "slow", "fast"});
    ASSERT_EQ(0, ring->DisableItem(1, true));
    Open();
    ChooseLast(50, 20);
    EXPECT_EQ(2, Value(ring));
    EXPECT_EQ("fast", Shown(ring));

    // The keys go to the ring itself now, not to an open menu. From 2, Up skips the disabled 1 and
    // lands on 0; Up again goes round to 2, and Down from there round to 0.
    ASSERT_EQ(0, SetKeyFocus(ring->heap, ring, 0, nullptr));
    Key(XK_Up);  // past the one that is disabled
    EXPECT_EQ(0, Value(ring));
    Key(XK_Up);
    EXPECT_EQ(2, Value(ring));
    Key(XK_Down);
    EXPECT_EQ(0, Value(ring));
}
ALSO_WITH_TYPE_DEFS(RingThreadTest, TheMenuAndTheKeysChooseAnItem);

// The menu opens with the first item under the mouse.
TEST_F(RingThreadTest, ASlowClickKeepsAValueWithoutItem) {
    StdRing* const ring = Add(GetInt32TDR(), {10, 10, 30, 110}, {"off", "slow", "fast"});
    Open();
    // 7 has no item, so the menu has no current one to place under the mouse and puts the first
    // one there. Letting go must not be taken for choosing it.
    Set(ring, 7);
    Point where = {20, 50};
    // The event is sent with a place on the screen, while the ring's place is known within the
    // window.
    WLocalToGlobal(window, &where);
    const std::function<void()> release = [&] {
        // The release comes 400 after the press at 1000, late enough not to pass for a quick
        // click. Escape then closes the menu, so the press below can return.
        MenusFixture::Button(ButtonRelease, where, Button1, 1400);
        SendKey(XK_Escape);
    };
    WhileMenuIsOpen(release);
    MenusFixture::Button(ButtonPress, where, Button1, 1000);
    WindowsFixture::Pump();
    EXPECT_EQ(7, Value(ring));
}

// A program that works when the ring changes needs the text.
TEST_F(RingThreadTest, WhatWasTypedElsewhereIsTakenOverBeforeItsMenuOpensAndTypingGoesOnThere) {
    const Rect place = {35, 10, 55, 110};
    auto* const text = AddControl<StdString>(panel, kStringClass, GetStringTDR(), place);
    AddText(text, kTextPart, place);
    Add(GetInt32TDR(), {10, 10, 30, 110}, {"off", "slow", "fast"});
    Open();
    ClickAt(50, 45);
    Type("ab");
    // Leaves the cursor between "a" and "b". The "c" typed later shows by its place that the
    // editing went on with the same cursor, giving "acb" and not "abc".
    Key(XK_Left);
    std::string taken;
    // Reads the text with the menu already open, the moment at which a program could react to the
    // ring.
    const std::function<void()> look = [&] { taken = TextIn(text); };
    WhileMenuIsOpen(look);
    ChooseLast(50, 20);
    EXPECT_EQ("ab", taken);
    Type("c");
    Key(XK_KP_Enter);
    EXPECT_EQ("acb", TextIn(text));
}

// Who is about to choose would do it in a list that isn't his any more, or lies over the new panel.
TEST_F(RingThreadTest, ItsListClosesWhenItsProgramTurnsThePageOrOpensAPanel) {
    constexpr Rect kPages = {0, 0, 90, 190};
    TabControl* const tabs = AddTabPages(panel, GetUInt32TDR(), kPages);
    StdRing* const ring = Add(GetInt32TDR(), {10, 10, 30, 110}, {"off", "slow", "fast"});
    // The ring's data object moves from the pane to the first page. It leaves the old list before
    // its owner changes and joins the new one after that, so it is never in two lists.
    ASSERT_TRUE(ObjListRemove(panel->GetPane()->zPlaneList, ring->owner));
    ring->owner->owner = tabs->PageAt(0);
    ASSERT_EQ(0, ObjListInsert(&tabs->PageAt(0)->zPlaneList, ring->owner, ObjList::kAtEnd));
    const std::unique_ptr<VirtualInstrument> other(CreateVI(kStandardVI, {}, nullptr));
    MakeFullPanel(*other);
    Open();
    const std::function<void()> opensPanel = [&] { OpenFrontPanel(other.get(), true); };
    const std::function<void()> turnsPage = [&] { tabs->SelectPage(1); }, waits = [] {};
    // After a panel opens or the page turns, the list is gone and the rest of the choice has no
    // effect: the value stays 0. The case that just waits comes last, as it changes the value to
    // 2, and shows that choosing still works after the others.
    for (const auto& [act, chosen] : {std::pair(opensPanel, 0), {turnsPage, 0}, {waits, 2}}) {
        // Undoes the former case: the ring's page is in front again and its window is active
        // before the click.
        tabs->SelectPage(0);
        WActivate(window, 1);
        WindowsFixture::Pump();
        WhileMenuIsOpen(act);
        ChooseLast(50, 20);
        EXPECT_EQ(chosen, Value(ring));
    }
}

TEST_F(RingThreadTest, WhatWasReadInTheMenuIsChosen) {
    StdRing* const ring = Add(GetUInt16TDR(), {10, 10, 30, 110}, {"off", "slow", "fast"});
    Set(ring, 1);
    Open();
    const std::function<void()> reorder = [&] {
        // When the menu opened, its last entry read "fast". By the time it is chosen, "fast" has
        // become item 0, so the value is 0 and not the 2 of its old position.
        for (int32_t i = 0; i < 3; i++) ring->ItemText()->SetEntry(i, std::array{"fast", "off", "slow"}[size_t(i)]);
    };
    WhileMenuIsOpen(reorder);
    ChooseLast(50, 20);
    EXPECT_EQ(0, Value(ring));
}

TEST_F(RingThreadTest, TheNamesOfAnEnumStayWhileItsProgramRuns) {
    const TDEnumImpPtr names(new TDEnumImp);
    for (const char* const name : {"off", "on"}) EXPECT_EQ(0, names->AppendCString(name));
    // The names are in the type as well as in the ring's text. Changing them would change the
    // type, which a running program doesn't allow.
    StdRing* const ring = Add(MakeEnumTD(kTCUInt16, names), {10, 10, 30, 110}, {"off", "on"});
    Open();
    Set(ring, 1);
    PropRequest text(GetStringTDR());
    text.value.SetString("up");
    vi->Execution().SetVIRunning();
    // Sent to the item text and not to the ring, so the part has to find out for itself that it
    // shows the names of an enum.
    text.Write(ring->ItemText(), {0x632D800});
    EXPECT_EQ(1073, text.error);
    EXPECT_EQ("on", Shown(ring));
}

TEST_F(RingThreadTest, ItsItemsAreLoaded) {
    std::unique_ptr<VirtualInstrument> saved;
    // Saves a ring with two texts and the given number of values, then loads it. The instrument is
    // kept outside because it owns the heap; every call replaces it, so a ring must be checked
    // before the next call.
    const auto ringWith = [&](int32_t values, int32_t partID = 0) {  // two texts
        saved.reset(CreateVI(kStandardVI, {}, nullptr));
        SetPanelTypes(*saved, {GetInt32TDR()});
        ObjectHeap* const heap = NewObjHeap(kPanelHeap, kExtensionClass, 0);
        EXPECT_EQ(0, saved->SetFPHeap(heap));
        HeapStream out;
        out.Object(kRootObjectTag, kRingClass, 2).Int(SaveTag("typeDesc"), 1).Array(SaveTag("partsList"), 1);
        out.Object(kArrayElementTag, kMultiLabelClass, 3).Int(SaveTag("partID"), kRingTextPart);
        // The texts are stored one after the other, each with its length in front.
        out.Value(SaveTag("buf"), "\3off\2on").Close(kArrayElementTag).Close(SaveTag("partsList"));
        if (partID) out.Int(SaveTag("partID"), partID);
        out.Int(SaveTag("StdNumMin"), 5).Int(SaveTag("StdNumMax"), 9).Array(SaveTag("ringSparseValues"), values);
        // Gives 5, 9, 13 and so on, none of which is the item's own position, so a ring that
        // ignored them would be noticed.
        for (int32_t i = 0; i < values; i++) out.Int(kArrayElementTag, 5 + 4 * i);
        out.Close(SaveTag("ringSparseValues")).Array(SaveTag("ringDisabledIndicies"), 2);
        // Item 7 doesn't exist among two texts and has to be passed over without harm to the mark
        // on item 1.
        out.Int(kArrayElementTag, 1).Int(kArrayElementTag, 7).Close(SaveTag("ringDisabledIndicies"));
        out.Close(kRootObjectTag);
        EXPECT_EQ(0, LoadHeap(heap, kBinary2, out.Bytes().data(), out.Bytes().size(), 0x22308000, nullptr));
        return static_cast<StdRing*>(HeapExtension(heap)->root);
    };
    StdRing* const ring = ringWith(2);
    ASSERT_EQ(2, ring->RingItemCount());
    EXPECT_FALSE(ring->RingItemDisabled(0));
    EXPECT_TRUE(ring->RingItemDisabled(1));
    // The second value is 5 + 4 = 9, read as the ring's own number type.
    EXPECT_EQ(9, *static_cast<const int32_t*>(ring->RingItemValue(1)));
    EXPECT_EQ(5, ring->GetRangeItem(StdNumeric::kMinimum).GetInt32());
    StdRing* const display = ringWith(2, kValueDisplayPart);  // of another control, whose range holds
    EXPECT_EQ(2, display->RingItemCount());
    EXPECT_NE(nullptr, display->itemValues);
    // Three values for two texts can't be matched, so the ring drops them all instead of using the
    // first two.
    EXPECT_EQ(nullptr, ringWith(3)->itemValues) << "there are as many as items, or none";
}

TEST_F(RingThreadTest, AnotherValueIsTyped) {
    StdRing* const ring = Add(GetInt32TDR(), {10, 10, 30, 110}, {"off", "slow"});
    ring->objFlags |= StdRing::kTakesOtherValues;
    Open();
    // With other values allowed, the last entry of the menu is not an item but the one that opens
    // the number field for typing.
    ChooseLast(50, 20);
    EXPECT_TRUE(LabelIsEdited(NumberTextOf(ring)));
    Type("7");
    Key(XK_KP_Enter);
    EXPECT_EQ(7, Value(ring));
    // 7 is the value but has no item, so the ring shows it as a number and hides the field again.
    EXPECT_EQ("<7.00>", Shown(ring));
    EXPECT_TRUE(NumberTextOf(ring)->IsHidden());

    ChooseLast(50, 20);
    EXPECT_FALSE(NumberTextOf(ring)->IsHidden());
    // Escape gives up typing: the field goes away and the 7 from before stays.
    Key(XK_Escape);
    EXPECT_TRUE(NumberTextOf(ring)->IsHidden());
    EXPECT_EQ(7, Value(ring));

    for (const auto& [typed, value] : {std::pair{"8", 7}, {"1", 1}, {"2", 1}}) {
        // The flag is on just long enough for the menu to offer typing, and is off when Enter
        // comes. So the check is made when the number is taken over: 8 is refused and 7 stays, 1
        // is an item and is taken, 2 is refused and 1 stays.
        ring->objFlags |= StdRing::kTakesOtherValues;
        ChooseLast(50, 20);
        ring->objFlags &= ~uint32_t{StdRing::kTakesOtherValues};
        Type(typed);
        Key(XK_KP_Enter);
        EXPECT_EQ(value, Value(ring)) << "items alone may be typed now, not " << typed;
    }
}

TEST_F(RingThreadTest, OnlyNumbersOfItemsArePastedUnlessItTakesOthers) {
    StdRing* const ring = Add(GetInt32TDR(), {10, 10, 30, 110}, {"off", "slow"});
    Open();
    for (const auto& [copied, value] : {std::pair{"1", 1}, {"7", 1}, {"0", 0}}) {
        CopyTextToClipboard(copied);
        // The expected value also tells whether pasting is allowed: "1" and "0" become the value,
        // while "7" leaves the 1. Pasting is tried even then, to show that the refusal holds there
        // too.
        EXPECT_EQ(value == *copied - '0', CanPasteDataInto(ring)) << copied;
        PasteDataInto(ring);
        EXPECT_EQ(value, Value(ring)) << copied;
    }
    ring->objFlags |= StdRing::kTakesOtherValues;
    CopyTextToClipboard("7");
    PasteDataInto(ring);
    EXPECT_EQ(7, Value(ring));
}

TEST_F(RingThreadTest, ProgramsGiveItemsValuesOfTheirOwn) {
    constexpr uint32_t kValues = 0x633E001, kStrings = 0x633C807, kDisabled = 0x633C808, kCount = 0x633C809;
    StdRing* const ring = Add(GetFloat64TDR(), {10, 10, 30, 110}, {"a", "b", "c"});
    PropRequest values(MakeArrayTD(1, GetFloat64TDR()));
    // Sends the numbers through one request that is used again and again, and gives back the error
    // of this write.
    const auto write = [&](std::initializer_list<double> numbers) {
        values.value.SetNumericArray(kTCFloat64, numbers.begin(), int32_t(numbers.size()));
        values.Write(ring, {kValues});
        return values.error;
    };
    EXPECT_EQ(0, write({0, 1, 2}));
    // 0, 1, 2 are the positions of the items anyway, so no list of values is kept.
    EXPECT_EQ(nullptr, ring->itemValues);
    EXPECT_EQ(1129, write({1, 1, 2}));
    // NaN is not equal to itself, but two of them still count as one value given twice. A plain
    // comparison would let this pass.
    EXPECT_EQ(1129, write({NAN, 1, NAN}));
    EXPECT_EQ(0, write({0.1, 0.2, 0.3}));
    Set(ring, 0.2);
    EXPECT_EQ("b", Shown(ring));
    // Takes the position of the item, not its value, and stores the third value, 0.3.
    ring->RingSelectItem(2);
    EXPECT_EQ(0.3, Value(ring));
    // One value more than there are items adds an item. As nothing names it, its text is made from
    // its value, as the strings read below show.
    EXPECT_EQ(0, write({0.1, 0.2, 0.3, 5}));
    EXPECT_EQ(4, ring->RingItemCount());

    PropRequest strings(MakeArrayTD(1, GetStringTDR()));
    strings.Read(ring, {kStrings});
    ASSERT_EQ(4, strings.value.ArrayElementCount());
    std::string last;
    strings.value.Element(3).GetString(&last);
    EXPECT_EQ("<5.000000>", last);

    PropRequest disabled(MakeArrayTD(1, GetInt32TDR()));
    // -1 and 99 are no items and are passed over without an error, so one disabled item is read
    // back.
    const int32_t items[] = {-1, 1, 99};
    disabled.value.SetNumericArray(kTCInt32, items, 3);
    disabled.Write(ring, {kDisabled});
    disabled.Read(ring, {kDisabled});
    EXPECT_EQ(1, disabled.value.ArrayElementCount());
    PropRequest count(GetUInt32TDR());
    count.Write(ring, {kCount});
    EXPECT_EQ(kErrReadOnly, count.error);
}

TEST_F(RingThreadTest, WithoutItsItemsItHasAnEmptyOne) {
    const TDImpPtr number = GetFloat64TDR(), text = GetStringTDR();
    const TDImpPtr both = (MakeClusterTD() << text << number).Canonical();
    const struct {
        uint32_t property;
        TDImpPtr element;
        bool isDisabled;
    } kCases[] = {{0x633E001, number, false}, {0x633E004, both, false}, {0x633C807, text, true}};
    for (const auto& one : kCases) {
        StdRing* const ring = Add(number, {10, 10, 30, 110}, {"choose...", "a"});
        // The mark tells whether the item that remains is a new one or the old one. Writing
        // values, alone or with texts, leaves an enabled item; writing texts alone keeps the mark
        // on the first place.
        ring->DisableItem(0, true);
        PropRequest nothing(MakeArrayTD(1, one.element));
        nothing.Write(ring, {one.property});
        EXPECT_EQ(0, nothing.error);
        EXPECT_EQ(1, ring->RingItemCount());
        EXPECT_EQ(one.isDisabled, ring->RingItemDisabled(0)) << std::hex << one.property;
    }
}

TEST_F(RingThreadTest, NewItemsHaveEachValueOnce) {
    StdRing* const ring = Add(GetInt32TDR(), {10, 10, 30, 110}, {"old"});
    AutoDSHandle<CPStrHandle> names;
    AutoDSHandle<> values;
    // The first number is the count of the four that follow. A to D thus stand for 7, 2, 7, 2, and
    // as a value may occur once, A and B stay and C and D are left out.
    const int32_t numbers[] = {4, 7, 2, 7, 2};
    ASSERT_EQ(0, DSSetHandleFromBytes(values.Var(), numbers, sizeof numbers));
    ASSERT_EQ(0, CPStrSetEmptyCount(names.Var(), 0));
    // Each name goes in at the current count, which is the end, so the names keep the order of the
    // values.
    for (const char* name : {"A", "B", "C", "D"})
        ASSERT_EQ(0, CPStrInsert(names.Get(), AsPStr(name), (*names.Get())->cnt));
    EXPECT_EQ(0, PopulateSparseRingDDO(ring, names.Get(), values.Get(), kItemsTakeOthers | kItemsShowNumber));
    ASSERT_EQ(2, ring->RingItemCount());
    // Add had hidden the number field; asking for it to be shown has to undo that.
    EXPECT_FALSE(FindPart(ring, kNumberTextPart)->IsHidden());
    Open();
    for (const auto& [value, shown] : {std::pair{7, "A"}, {2, "B"}}) {
        Set(ring, value);
        EXPECT_EQ(shown, Shown(ring));
    }
    // Three names are left for four values. The call is refused before it touches the ring, which
    // keeps its two items.
    CPStrRemove(names.Get(), 0);
    EXPECT_EQ(kErrBadArg, PopulateSparseRingDDO(ring, names.Get(), values.Get(), kItemsTakeOthers | kItemsShowNumber));
    EXPECT_EQ(2, ring->RingItemCount());
}

}  // namespace
