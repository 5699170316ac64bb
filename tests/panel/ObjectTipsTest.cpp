/*
 * Follows the tip of a control through one long scenario: it comes after a rest, jumps to the next
 * control, changes with its text, and goes with the mouse or the panel. The steps build on each
 * other, since each starts with the tip as the one before left it. Where a delay is involved, the
 * test pumps until WTipStripOwner() changes; where the effect has to be immediate, it asks without
 * pumping.
 */
#include "panel/ObjectTips.h"

#include "heapobjs/ObjNames.h"
#include "heapobjs/PropCallHelper.h"
#include "panel/EventPanel.h"
#include "panel/WindowAreas.h"
#include "windows/TipStrips.h"

namespace {

using ObjectTipsThreadTest = EventPanelTest;

TEST_F(ObjectTipsThreadTest, ATipShowsWhereTheMouseRests) {
    const Point on = {20, 40}, beside = {60, 40}, onOther = {80, 40};
    // Where the tip comes, the real mouse would leave the panel: other tests move it.
    XWarpPointer(gDisplay, 0, DefaultRootWindow(gDisplay), 0, 0, 0, 0, 0, 0);
    WindowsFixture::Pump();
    MoveTo(on);
    MoveTo(beside);
    EXPECT_EQ(nullptr, WTipStripOwner()) << "it has none";
    // Laid out as an LStr, a count followed by its bytes, so that it can be cast without
    // allocating a string.
    const struct {
        int32_t cnt = 4;
        uint8_t str[4] = {'S', 't', 'o', 'p'};
    } text;
    auto* const root = static_cast<SuperCluster*>(HeapExtension(Panel())->root);
    constexpr Rect kOther = {70, 20, 90, 80};
    auto* const other = AddControl<StdBool>(root, kBooleanClass, GetBooleanTDR(), kOther);
    AddPart<MultiCosmetic>(other, kMultiCosmeticClass, kButtonPart, kOther);
    for (StdBool* const control : {boolean, other})
        ASSERT_EQ(0, SetObjDescriptionString(control, reinterpret_cast<const LStr*>(&text), kTipStripText));
    // Waits for the tip. If none comes, the rectangle stays empty, as there is no window to
    // measure.
    const auto placeOfTip = [&] {
        EXPECT_TRUE(WindowsFixture::PumpUntil([&] { return WTipStripOwner() == window; }));
        Rect place = {};
        if (WTipStripOwner()) WGetContentRect(WTipStripWindow(), &place);
        return place;
    };
    const auto leftOfTip = [&] { return placeOfTip().left; };
    MoveTo(on);
    EXPECT_EQ(nullptr, WTipStripOwner()) << "not at once";
    const Rect first = placeOfTip();
    MoveTo(beside);
    EXPECT_EQ(window, WTipStripOwner()) << "it stays a moment";
    MoveTo(onOther);
    // Only the row differs between the two points, so the tip lies 80 - 20 = 60 lower.
    EXPECT_EQ(first.top + onOther.v - on.v, placeOfTip().top) << "the next one shows at once";
    MoveTo(beside);
    EXPECT_TRUE(WindowsFixture::PumpUntil([] { return !WTipStripOwner(); }));
    MoveTo(on);
    // Moves on before the tip shows, so it has to take its place from the last position, 8 to the
    // right.
    MoveTo({on.v, int16_t(on.h + 8)});
    EXPECT_EQ(first.left + 8, leftOfTip()) << "where the mouse has come to rest";
    PropRequest tip(GetStringTDR());
    // Doesn't pump, unlike placeOfTip(): a written text has to change the visible tip at once.
    const auto width = [&] {
        Rect place = {};
        if (WTipStripOwner()) WGetContentRect(WTipStripWindow(), &place);
        return RectWidth(&place);
    };
    const int32_t before = width();
    tip.value.SetString("A longer text that a program has just written");
    tip.Write(boolean, {0x6332014});
    EXPECT_GT(width(), before + 50);
    tip.value.SetString("");
    tip.Write(boolean, {0x6332014});
    EXPECT_EQ(nullptr, WTipStripOwner());
    // Leaving and entering again starts the wait anew, now with a text to show.
    const auto comeBack = [&] {
        tip.value.SetString("Stop");
        tip.Write(boolean, {0x6332014});
        MoveTo(beside);
        MoveTo(on);
    };
    comeBack();
    tip.value.SetString("");
    tip.Write(boolean, {0x6332014});
    ShowObjectTip(boolean->heap);  // as the timer does
    EXPECT_EQ(nullptr, WTipStripOwner()) << "removed before it shows";
    comeBack();
    // An empty rectangle would give 0 here, so this also says that the tip came.
    EXPECT_GT(leftOfTip(), 0);
    HeapExtension(Panel())->winFlags = kFrameMenuBar;
    Rect bar;
    ASSERT_TRUE(GetMenuBarRect(Panel(), &bar));
    MoveTo({int16_t(bar.top + 2), int16_t(bar.right - 2)});
    EXPECT_EQ(nullptr, WTipStripOwner()) << "the mouse has left the panel, but not its window";
    HeapExtension(Panel())->winFlags = 0;
    MoveTo(on);
    EXPECT_GT(leftOfTip(), 0);
    ClosePanel(Panel());  // with its tip
    WindowsFixture::Pump();
    EXPECT_EQ(nullptr, WTipStripOwner());
    EndProgram();
}

}  // namespace
