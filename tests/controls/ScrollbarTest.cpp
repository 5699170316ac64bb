/*
 * Builds a level scrollbar on a panel, sends it clicks, drags and wheel turns, and compares its
 * stored value and the place of its thumb with numbers worked out from the layout. A test queues
 * its events and lets Pump work through them. Where something has to happen while the button is
 * down, a posted user procedure watches the thumb and sends the release itself. Such a procedure
 * gets only four integers, so its state lies in gHeldThumb, gHeldPage or static variables, which
 * must be filled before Pump runs.
 */
#include "controls/Scrollbar.h"

#include "controls/DataRanges.h"
#include "editor/AppEvents.h"
#include "events/Above.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/PanelImages.h"
#include "heapobjs/PropCallHelper.h"
#include "heapobjs/TrackedObject.h"
#include "panel/TextOnPanel.h"
#include "qxrt/Time.h"
#include "windows/EventQueue.h"
#include "windows/TrackingLoop.h"

namespace {

class ScrollbarThreadTest : public TextOnPanelTest {
protected:
    // Level, 180 pixels long, for values from 0 to 100, of which 10 are seen.
    StdScroll* AddScrollbar(const TDImpPtr& type) {
        const Rect place = {0, 0, 20, 180};
        auto* const bar = AddControl<StdScroll>(panel, kScrollbarClass, type, place);
        bar->objFlags |= StdScroll::kIsHorizontal;
        bar->scrollbarMax = 100;
        bar->scrollbarInc = 1;
        bar->scrollbarVis = 10;
        for (const int16_t id : {kDecrementPart, kIncrementPart, kThumbPart, kHousingPart})
            AddPart<Cosmetic>(bar, kCosmeticClass, id, place)->image = GetPanelImage(346);
        // Until here each part has the whole place of the bar. This lays them out along it, so it
        // comes after the direction, the numbers and the parts are set.
        bar->ResetPartSize();
        return bar;
    }
    // Reads the data in the owner, not what is drawn, and takes it for an int32, so the bar must
    // have been made with GetInt32TDR().
    static int32_t ValueOf(BasicObject* bar) {
        return QXDataPtr{ObjGetTDR(bar), bar->owner->DataPtr(bar, 0)}.GetInt32();
    }
    static Rect Thumb(const StdScroll* bar) { return FindPart(bar, kThumbPart)->bounds; }
};

TEST_F(ScrollbarThreadTest, ItsThumbShowsTheValueAndItsPartsStepIt) {
    StdScroll* const bar = AddScrollbar(GetInt32TDR());
    QXDataPtr{ObjGetTDR(bar), bar->owner->DataPtr(bar, 0)}.SetInt32(45);
    Open();
    // The arrows take 20 pixels at each end, which leaves 140 between them. The thumb is 140 * 10
    // / 100 = 14 long, so it has 126 pixels for the values 0 to 90; 45 puts its left edge at 20 +
    // 63 = 83.
    EXPECT_EQ(20, FindPart(bar, kDecrementPart)->bounds.right);
    EXPECT_EQ(160, FindPart(bar, kIncrementPart)->bounds.left);
    EXPECT_EQ(20 + 126 * 45 / 90, Thumb(bar).left);
    EXPECT_EQ(14, Thumb(bar).right - Thumb(bar).left);

    ClickAt(170, 10);
    EXPECT_EQ(46, ValueOf(bar));
    ClickAt(10, 10);
    EXPECT_EQ(45, ValueOf(bar));
    // A click between the thumb and an arrow turns a page of scrollbarVis = 10 values. At 55 the
    // thumb starts at 20 + 126 * 55 / 90 = 97.
    ClickAt(150, 10);
    EXPECT_EQ(55, ValueOf(bar));
    EXPECT_EQ(97, Thumb(bar).left);

    SendButton(window, ButtonPress, 100, 10);  // the thumb, which is dragged to the end and beyond
    SendButton(window, MotionNotify, 190, 10);
    SendButton(window, ButtonRelease, 190, 10);
    WindowsFixture::Pump();
    // The last page starts at 100 - 10, however far the pointer goes.
    EXPECT_EQ(90, ValueOf(bar));
}

TEST_F(ScrollbarThreadTest, TheWheelStepsItOverTheBarAndNotOverItsName) {
    StdScroll* const bar = AddScrollbar(GetInt32TDR());
    AddText(bar, kLabelPart, {20, 0, 36, 60});
    bar->bounds.bottom = 36;
    Open();
    constexpr unsigned kWheelDown = 5;
    // 28 is on the name, which lies below the bar, and 10 on the bar itself, so one turn of the
    // three counts.
    for (const int y : {28, 10, 28}) {
        Click(window, 30, y, kWheelDown);
        WindowsFixture::Pump();
    }
    EXPECT_EQ(1, ValueOf(bar));
}

// Assigning {bar, window, bounds} sets looks back to 0 as well.
struct {
    StdScroll* bar;
    WindHandle window;
    Rect bounds;
    int looks = 0;
} gHeldThumb;
void ReleaseOnceMoved(uint64_t, uint64_t, uint64_t, uint64_t) {
    constexpr int kMost = 500;
    const Rect now = FindPart(gHeldThumb.bar, kThumbPart)->bounds;
    // While the thumb is where it was, the procedure sleeps 2 ms and posts itself again, which
    // lets the queue handle the motion in between. After 500 looks it goes on all the same, so the
    // release is sent and Pump can come to an end.
    if (now.left == gHeldThumb.bounds.left && gHeldThumb.looks++ < kMost) {
        ThSleep(2);
        PostUserProcEvent(ReleaseOnceMoved, 0, 0, 0, 0);
        return;
    }
    gHeldThumb.bounds = now;
    SendButton(gHeldThumb.window, ButtonRelease, 90, 10);
}

TEST_F(ScrollbarThreadTest, AQuickClickIsOneStepHoweverLongItsProgramWorks) {
    // Static, so that the lambdas can use them without capturing anything.
    static uint64_t lock;
    static uint32_t startMs;
    const UserProc letGo = [](uint64_t itsPanel, uint64_t, uint64_t, uint64_t) {
        auto* const heap = reinterpret_cast<ObjectHeap*>(itsPanel);
        lock = LockPanelForEvent(heap);
        // The release is sent while the panel is locked, and the lock stays for 150 ms: the last
        // argument of PostUserProcEvent keeps a procedure back as long as it returns true.
        startMs = MilliSecs();
        for (const int type : {MotionNotify, ButtonRelease}) SendButton(HeapGetWindow(heap), type, 171, 10);
        PostUserProcEvent([](uint64_t, uint64_t, uint64_t, uint64_t) { UnlockPanelOfEvent(lock); }, 0, 0, 0, 0, false,
                          [](uint64_t, uint64_t, uint64_t, uint64_t) { return MilliSecs() - startMs < 150; });
    };
    StdScroll* const bar = AddScrollbar(GetInt32TDR());
    Open();
    InstallAppEvents();  // what waits does so until nothing is tracked
    SendButton(window, ButtonPress, 170, 10);
    // Kept back until the press is being tracked, so that the lock falls into the middle of the
    // click.
    PostUserProcEvent(letGo, reinterpret_cast<uint64_t>(panel->heap), 0, 0, 0, false,
                      [](uint64_t, uint64_t, uint64_t, uint64_t) { return !WIsTracking(); });
    WindowsFixture::Pump();
    RemoveAppEvents();
    EXPECT_EQ(1, ValueOf(bar));
}

TEST_F(ScrollbarThreadTest, PagesStopAtTheLastPlaceAndArrowsWhereTheRangeBinds) {
    StdScroll* const bar = AddScrollbar(GetInt32TDR());
    QXDataPtr value = {ObjGetTDR(bar), bar->owner->DataPtr(bar, 0)};
    value.SetInt32(85);
    Open();
    // At 85 the thumb covers 139 to 153, so 155 is on the page behind it. A full page would lead
    // to 95, but paging ends at 90, while the arrow goes on to 91.
    ClickAt(155, 10);
    EXPECT_EQ(90, ValueOf(bar));
    ClickAt(170, 10);
    EXPECT_EQ(91, ValueOf(bar));

    value.SetInt32(180);  // the thumb follows the pointer all the same
    bar->DisplayVal(nullptr, value.data, 0);
    SendButton(window, ButtonPress, 155, 10);
    SendButton(window, MotionNotify, 90, 10);
    gHeldThumb = {bar, window, Thumb(bar)};
    PostUserProcEvent(ReleaseOnceMoved, 0, 0, 0, 0);
    WindowsFixture::Pump();
    EXPECT_TRUE(gHeldThumb.bounds.left <= 90 && gHeldThumb.bounds.right > 90) << gHeldThumb.bounds.left;

    // With this flag the range binds the value: neither the arrow nor a pasted 500 gets beyond 90.
    bar->dsw |= kLowersToMost;
    value.SetInt32(90);
    ClickAt(170, 10);
    EXPECT_EQ(90, ValueOf(bar));
    const double pasted = 500;
    bar->TakeValue(GetFloat64TDR(), &pasted);
    EXPECT_EQ(90, ValueOf(bar));

    PropRequest number(GetFloat64TDR());
    constexpr uint32_t kMaximum = 0x66F4C001, kVisible = 0x66F4C003;
    number.value.SetDouble(-5);
    number.Write(bar, {kVisible});
    EXPECT_EQ(1, bar->scrollbarVis);
    number.value.SetDouble(2.5);
    number.Write(bar, {kVisible});
    EXPECT_EQ(2, bar->scrollbarVis) << "as its value";
    number.value.SetDouble(0);
    number.Write(bar, {kVisible});
    EXPECT_EQ(1, bar->scrollbarVis);
    // One value is seen by now, so a maximum of 50 leaves 49 as the last place, and the 90 from
    // before has to come down.
    number.value.SetDouble(50);
    EXPECT_TRUE(number.Write(bar, {kMaximum}) & kReplyValueChanged);
    EXPECT_EQ(49, ValueOf(bar));
}

struct {
    const StdScroll* bar;
    WindHandle window;
    uint32_t deadline;
    std::string colors;  // of pixels on both sides of the thumb
} gHeldPage;
// True keeps LookAndRelease waiting. With pages of 9 from 40 on, the thumb starts at 76, 88, 101
// and then 114, so 110 is passed by the third step. The deadline ends the wait if it does not get
// there.
bool HasNotPagedFar(uint64_t, uint64_t, uint64_t, uint64_t) {
    constexpr int kAfterThreeSteps = 110;
    return FindPart(gHeldPage.bar, kThumbPart)->bounds.left < kAfterThreeSteps &&
           MillisecCmp(MilliSecs(), gHeldPage.deadline) < 0;
}
void LookAndRelease(uint64_t, uint64_t, uint64_t, uint64_t) {
    const Rect thumb = FindPart(gHeldPage.bar, kThumbPart)->bounds;
    for (int x = 70; x < 150; x++)
        if (x < thumb.left || x >= thumb.right) {  // on slow displays every other pixel is dark
            const WindHandle window = gHeldPage.window;
            // Joined with &, two pixels one above the other give white only if both are white, so
            // a pattern of alternating dark pixels counts as dark.
            const uint32_t both = WindowsFixture::PixelAt(window, x, 5) & WindowsFixture::PixelAt(window, x, 6);
            gHeldPage.colors += both == 0xFFFFFF ? '.' : '#';
        }
    SendButton(gHeldPage.window, ButtonRelease, 120, 10);
}
TEST_F(ScrollbarThreadTest, ThePageThatIsPressedIsDarkerUpToTheThumb) {
    StdScroll* const bar = AddScrollbar(GetInt32TDR());
    bar->scrollbarVis = 9;  // between its places the thumb leaves a pixel free
    auto* const housing = static_cast<Cosmetic*>(FindPart(bar, kHousingPart));
    housing->fgColor = housing->bgColor = 0xFFFFFF;
    QXDataPtr{ObjGetTDR(bar), bar->owner->DataPtr(bar, 0)}.SetInt32(40);
    Open();
    SendButton(window, ButtonPress, 120, 10);  // which is where the thumb stops
    gHeldPage = {bar, window, MilliSecs() + 10000, {}};
    PostUserProcEvent(LookAndRelease, 0, 0, 0, 0, false, HasNotPagedFar);
    WindowsFixture::Pump();
    // The thumb is 12 pixels long and covers 114 to 125: from 70 on there are 44 columns before
    // it, and up to 149 there are 24 behind it.
    EXPECT_EQ(std::string(44, '.') + std::string(24, '#'), gHeldPage.colors);
    EXPECT_EQ(0xFFFFFFu, WindowsFixture::PixelAt(window, 150, 5)) << "until it is let go";
}

}  // namespace
