// Labels that stand for several texts: the items of a ring, the markers of a scale, the captions of tabs.
#include "controls/Ring.h"
#include "controls/TabControl.h"
#include "graphs/ScaleOnPanel.h"
#include "heapobjs/Above.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/MultiLabel.h"
#include "heapobjs/ObjRecipe.h"
#include "mgcore/StringUtils.h"
#include "panes/Above.h"

namespace {

// Puts a ring with two items, a numeric with a scale from 0 to 10 and a tab control with two pages
// on one panel. Tests show one text of a label with TextAt, type over it, and compare the state of
// all three controls in one string, so that a change in the wrong control is noticed too.
class ShowObjectThreadTest : public ScaleOnPanelTest {
protected:
    void SetUp() override {
        ASSERT_NO_FATAL_FAILURE(ScaleOnPanelTest::SetUp());
        constexpr Rect kRing = {5, 80, 25, 190}, kRow = {35, 80, 55, 190}, kPages = {55, 80, 95, 190};
        auto* const ring = AddControl<StdRing>(panel, kRingClass, GetInt32TDR(), kRing);
        item = static_cast<MultiLabel*>(AddText(ring, kRingTextPart, kRing, kWrapWords, kMultiLabelClass));
        ASSERT_EQ(0, CPStrSetEmptyCount(&item->buf, 2));
        ASSERT_EQ(0, item->SetEntry(0, "one"));
        ASSERT_EQ(0, item->SetEntry(1, "two"));
        item->index = -1;
        ASSERT_EQ(0, ring->InspectState());

        auto* const slide = AddControl<StdNumeric>(panel, kNumericClass, GetFloat64TDR(), {0, 0, 98, 75});
        scale = AddScale(slide, {0, 10, 98, 70}, Scale::kEndLabels | Scale::kEndTicks);
        ASSERT_EQ(0, SetScaleRange(scale, kForceMarkers, 0, 10));
        marker = static_cast<Label*>(FindPart(scale, kScaleLabelPart));

        tabs = AddControl<TabControl>(panel, kTabControlClass, GetUInt32TDR(), {35, 80, 95, 190});
        row = AddPart<TabArray>(tabs, kTabArrayClass, kTabPagePart, kRow);
        row->frontRow = kRow;
        row->objFlags |= TabArray::kOnTop;
        caption = AddText(row, kTabCaptionPart, kRow, kOneLine);
        AddPart<Cosmetic>(tabs, kCosmeticClass, kContentPart, kPages);
        tabs->pageList = NewObjList(tabs->heap, 0);
        for (const char* const name : {"left", "right"}) {
            BasicObject* const page = NewObject(tabs->heap, 0, kPageClass);
            page->owner = tabs;
            ASSERT_EQ(0, ObjListInsert(&tabs->pageList, page, ObjList::kAtEnd));
            // Pages().back() is the entry of the page just inserted, so the insertion must come
            // first.
            tabs->Pages().back().caption = name;
        }
        Open();
    }
    // The recipe holds nothing but the index of the text. ShowObject must return true even for an
    // index that has no text, as with 99 below.
    std::string TextAt(Label* label, int64_t index) {
        const ObjRecipe place = {{index}};
        EXPECT_TRUE(ShowObject(label, 0, &place));
        WindowsFixture::Pump();
        return StrOf(label->GetText());
    }
    // Gives the ring's items, the scale's labels and the current page. "one x 7 2 1" means the
    // items "one" and "x", the markers 7 and 2, and page 1.
    std::string AfterTyping(const char* text) {
        Type(text);
        FinishKeyFocusEdit(panel->heap);
        WindowsFixture::Pump();
        std::string all;
        for (int32_t i = 0; i < item->TextCount(); i++) all += PStrToStdString(CPStrIndex(item->buf, i)) + ' ';
        return all + Labels(scale) + std::to_string(tabs->CurrentPage());
    }

    MultiLabel* item = nullptr;
    Scale* scale = nullptr;
    Label *marker = nullptr, *caption = nullptr;
    TabControl* tabs = nullptr;
    TabArray* row = nullptr;
};

TEST_F(ShowObjectThreadTest, OneOfSeveralTextsIsShownByItsPlace) {
    EXPECT_EQ("one", TextAt(item, 1)) << "it is operated, and shows its value";
    // From here on the panel is edited, and index 1 gives "two", where it gave the value's "one"
    // before.
    vi->SetInstrState(vi->GetInstrState() | viPanelIsEdited);
    const struct {
        Label* label;
        int64_t index;
        const char *shown, *typed, *afterTyping;
    } cases[] = {{item, 1, "two", "x", "one x 10 0 0"},
                 {marker, kUpperMarker, "10", "7", "one x 7 0 0"},
                 {marker, kLowerMarker, "0", "2", "one x 7 2 0"},
                 {caption, 1, "right", "x", "one x 7 2 1"}};
    // The cases build on one another: each expected string carries the changes of those before it,
    // so their order matters. What is typed replaces the whole text, as "x" does with "two".
    for (const auto& c : cases) {
        EXPECT_EQ(c.shown, TextAt(c.label, c.index));
        EXPECT_EQ(c.afterTyping, AfterTyping(c.typed));
    }
    // The caption label has moved to the second tab, so its middle must hit tab 1.
    const Rect& tab = caption->bounds;
    EXPECT_EQ(1, row->TabAt({int16_t((tab.top + tab.bottom) / 2), int16_t((tab.left + tab.right) / 2)}));
    EXPECT_EQ("one", StrOf(item->GetText())) << "its value again";
    for (Label* const label : {static_cast<Label*>(item), marker, caption}) TextAt(label, 99);  // there is none
    // With nothing shown for typing, the key must change none of the texts, and the string is that
    // of the last case.
    EXPECT_EQ("one x 7 2 1", AfterTyping("8"));
}

// Where panels are edited, Shift and Return go on to a new one.
TEST_F(ShowObjectThreadTest, ARingGetsMoreItemsByTheKeys) {
    vi->SetInstrState(vi->GetInstrState() | viPanelIsEdited);
    TextAt(item, 0);
    Type("a");
    // The new item goes in behind the one being edited: "one" has become "a", "b" goes into the
    // new item, and "two" moves from index 1 to 2.
    Key(XK_Return, ShiftMask);
    EXPECT_EQ("a b two 10 0 0", AfterTyping("b"));
}

}  // namespace
