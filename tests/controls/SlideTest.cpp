/*
 * Drives slides and knobs by mouse, keys, menus, properties and resizing, and checks their stored
 * values, the places of their parts and the pixels in the window. The fixture puts a slide or knob
 * on a panel; a test adds parts, writes the data and usually opens the window before it acts. The
 * data lies with the owner of the slide, as a cluster with an element for each thumb if there are
 * several, and activeThumb says which of them a click on the track, a key or an end button
 * changes. Some tests call Doit, DisplayVal or Size directly to look at the state between two
 * events.
 */
#include "controls/Slide.h"

#include <array>
#include <numbers>

#include "QXManager/Images.h"
#include "actions/DragMouse.h"
#include "controls/ArrayOfClusters.h"
#include "controls/DataRanges.h"
#include "controls/DefinedControl.h"
#include "controls/IncDec.h"
#include "controls/NumberEditing.h"
#include "controls/Ring.h"
#include "controls/SlideOnPanel.h"
#include "controls/String.h"
#include "graphs/ColorMarkers.h"
#include "heapobjs/Blinking.h"
#include "heapobjs/EventContexts.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/MultiCosmetic.h"
#include "heapobjs/MultiLabel.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjectDrawing.h"
#include "heapobjs/OwnerReplies.h"
#include "heapobjs/PanelState.h"
#include "heapobjs/PreserveData.h"
#include "heapobjs/PropCallHelper.h"
#include "heapobjs/RectText.h"
#include "heapobjs/ResizeParts.h"
#include "panel/KeyFocus.h"
#include "panel/WindowPicture.h"
#include "panelmenus/ShortcutMenus.h"
#include "tdcore/TDAttributes.h"
#include "tdcore/TDCluster.h"
#include "tdcore/TDContainer.h"
#include "tdcore/TDNumeric.h"
#include "windows/TipStrips.h"

namespace {

constexpr uint32_t kFlags = Scale::kEndLabels | Scale::kEndTicks | Scale::kInnerLabels | Scale::kInnerTicks;

class SlideThreadTest : public SlideOnPanelTest {
protected:
    // Hides the function of the same name in the base class, which therefore has to be named in
    // full.
    StdSlide* AddSlide(const TDImpPtr& type, int16_t left) { return SlideOnPanelTest::AddSlide(panel, type, left); }
    // Three quarters of a turn, from below on the left.
    StdKnob* AddKnob(const TDImpPtr& type) {
        auto* const knob = AddControl<StdKnob>(panel, kKnobClass, type, {0, 0, 100, 100});
        constexpr int32_t kLineGlyph = 232;
        AddPart<Cosmetic>(knob, kCosmeticClass, kThumbPart, {20, 50, 50, 51})->image = GetPanelImage(kLineGlyph);
        AddPart<Cosmetic>(knob, kCosmeticClass, kHousingPart, {10, 10, 90, 90})->image = GetPanelImage(346);
        auto* const scale = AddPart<Scale>(knob, kScaleClass, kScalePart, {0, 0, 100, 100});
        // The angles count from the right and against the clock, while values rise with the clock.
        // With a range from 0 to 10 the needle starts at 225 degrees, below on the left, is
        // straight up at 5 and ends at -45 degrees, below on the right; a unit is 27 degrees.
        scale->objFlags |= Scale::kCircular;
        scale->activeMarker = Scale::kNoMarker;
        scale->map.arcStart = std::numbers::pi * 1.25;
        scale->map.arcSpan = std::numbers::pi * 1.5;
        scale->map.arcCentre = {50, 50};
        scale->map.radius = 35;
        // As long as the line of the thumb, which goes from 20 down to the centre at 50.
        knob->outerR = 30;
        return knob;
    }
    // In place of its plain one.
    static MultiCosmetic* AddThumbWithFaces(StdSlide* slide, int16_t order) {
        // Order 0 is the place of the thumb that AddSlide has made, so that one goes first. With
        // another order the new thumb stands beside it.
        if (!order) ObjListRemove(slide->partsList, Thumb(slide));
        auto* const thumb = AddPart<MultiCosmetic>(slide, kMultiCosmeticClass, kThumbPart, {0, 50, 10, 70});
        thumb->partOrder = order;
        // The tests find face 0 on the active thumb, 1 on one that is not active, and 2 on one
        // that is held.
        for (int face = 0; face < 3; face++) {
            EXPECT_EQ(0, thumb->InsertPicture(face));
            thumb->entries[face].image = GetPanelImage(kBarGlyph);
        }
        // The housing and the fill were added earlier and share its place, so it has to be put
        // before them.
        ObjListBringToFront(slide->partsList, thumb);
        return thumb;
    }
    // The order ties the display to the thumb of the same order. It also sets the row: 10 to 26
    // for order 0, 30 to 46 for order 1. Both reach to 150, so a slide that is to be clicked there
    // must have its right edge moved out.
    static StdNumeric* AddDisplay(StdSlide* slide, int16_t order) {  // beside the slide
        const Rect place = {int16_t(10 + 20 * order), 90, int16_t(26 + 20 * order), 150};
        auto* const display = AddPart<StdNumeric>(slide, kNumericClass, kValueDisplayPart, place);
        display->partOrder = order;
        display->typeDesc = slide->typeDesc;
        AddText(display, kNumberTextPart, place);
        return display;
    }
    // The face that shows while the mouse holds the thumb without moving it.
    int FaceWhileHeld(const MultiCosmetic* thumb) const {
        // Its address goes to the procedure as an integer. A face of -1 is no index of a picture
        // and means that the procedure hasn't run yet.
        struct Hold {
            WindHandle window;
            const MultiCosmetic* thumb;
            int face;
        } hold = {window, thumb, -1};
        const UserProc letGo = [](uint64_t test, uint64_t, uint64_t, uint64_t) {
            auto* const its = reinterpret_cast<Hold*>(test);
            // The face is read before the release is sent, since letting go changes it.
            its->face = its->thumb->index;
            SendButton(its->window, ButtonRelease, 60, Middle(its->thumb));
        };
        EXPECT_EQ(0, PostUserProcAfterDelay(100, letGo, reinterpret_cast<uint64_t>(&hold)));
        SendButton(window, ButtonPress, 60, Middle(thumb));
        // The wait keeps hold on the stack until the procedure has written to it; the second Pump
        // handles the release.
        EXPECT_TRUE(WindowsFixture::PumpUntil([&] { return hold.face >= 0; }));
        WindowsFixture::Pump();
        return hold.face;
    }
    // Takes the data for a single number; for a cluster the tests ask for the element instead.
    static double ValueOf(StdSlide* slide) {
        return QXDataPtr{ObjGetTDR(slide), slide->owner->DataPtr(slide, 0)}.GetDouble();
    }
    static Part* Thumb(StdSlide* slide) { return FindPart(slide, kThumbPart); }
    static int32_t Middle(const Part* part) { return (part->bounds.top + part->bounds.bottom) / 2; }
};

TEST_F(SlideThreadTest, ItsThumbShowsTheValueAndChangesIt) {
    StdSlide* const slide = AddSlide(GetFloat64TDR(), 0);
    double value = 2.5;
    *static_cast<double*>(slide->owner->DataPtr(slide, 0)) = value;
    Open();
    // 90 - 8 * 2.5 = 70. The fill goes from the middle of the thumb to the lower edge of the
    // track.
    EXPECT_EQ(70, Middle(Thumb(slide)));
    EXPECT_EQ(70, FindPart(slide, kThumbFillPart)->bounds.top);
    EXPECT_EQ(91, FindPart(slide, kThumbFillPart)->bounds.bottom);

    value = 7.5;
    // DisplayVal is given a number to show. The test stores the same number in the data itself, so
    // that both agree before the click.
    EXPECT_EQ(kReplyRedrawn, slide->DisplayVal(nullptr, &value, 0));
    EXPECT_EQ(30, Middle(Thumb(slide)));
    *static_cast<double*>(slide->owner->DataPtr(slide, 0)) = value;

    // A click on the track brings the thumb there: (90 - 50) / 8 = 5.
    ClickAt(60, 50);  // on the track
    EXPECT_EQ(5, ValueOf(slide));
    EXPECT_EQ(50, Middle(Thumb(slide)));
}

TEST_F(SlideThreadTest, ItsNumbersFollowItsUnit) {
    const TDImpPtr metres = MakeNumericTD(kTCFloat64);
    const TDUnitsImpPtr units(new TDUnitsImp);
    units->SetUnit(3, 1);
    // The type has to have its unit before the slide is made from it.
    metres.SetUnits(units);
    StdSlide* const slide = AddSlide(metres.Canonical(), 40);
    Label* const unit = AddText(slide, kUnitLabelPart, {70, 125, 90, 165}, kEditable);
    ASSERT_EQ(0, unit->SetText(reinterpret_cast<const uint8_t*>("m"), 1));
    // The unit label reaches to 165, beyond the slide's own width, and would not be hit by the
    // click otherwise.
    slide->bounds.right = 165;
    Open();
    ClickAt(135, 80);
    // The end lies beyond the single letter, so all of the text is selected and what is typed
    // replaces it.
    TSetSelection(unit->textRec, 0, 100);
    Type("mm");
    Key(XK_KP_Enter);
    EXPECT_EQ("mm", StrOf(unit->GetText()));
    // The upper end of the scale comes first in the labels: 10 m are 10000 mm. The wider texts
    // must not leave pixels of the old ones.
    EXPECT_EQ("10000 ", Labels(slide->GetScale()).substr(0, 6));
    EXPECT_EQ(0u, PixelsLeftBehind(window));
}

TEST_F(SlideThreadTest, AGreyedOneShowsItsWholeThumbAtTheEnds) {
    StdSlide* const slide = AddSlide(GetFloat64TDR(), 0);
    slide->objFlags |= kObjGreyed;
    Open();
    auto* const value = static_cast<double*>(slide->owner->DataPtr(slide, 0));
    // At 10 the thumb covers 5 to 15 and at 0 it covers 85 to 95, so at both ends it sticks out of
    // the track, which goes from 10 to 91. Coming from 5 and going from end to end shows whether
    // its old place is cleared too.
    for (const double now : {5, 10, 0}) {
        *value = now;
        oDisplayVal(slide->owner, nullptr, value, 0);
        EXPECT_EQ(0u, PixelsLeftBehind(HeapGetWindow(slide->heap))) << now;
    }
}

// Each thumb has a number of the value. One that is pressed is the active one.
TEST_F(SlideThreadTest, SeveralThumbs) {
    StdSlide* const slide = AddSlide((MakeClusterTD() << GetFloat64TDR() << GetInt32TDR()).Canonical(), 0);
    Part* const second = AddPart<Cosmetic>(slide, kCosmeticClass, kThumbPart, {0, 50, 10, 70});
    second->partOrder = 1;
    ObjListBringToFront(slide->partsList, second);
    Part* const fill = FindPart(slide, kThumbFillPart);
    // The fill now lies between two thumbs: from 90 - 8 * 8 = 26 to 70, with 71 as the exclusive
    // edge.
    fill->objFlags |= StdSlide::kFillsToMaximum | StdSlide::kFillsToNextThumb;
    const QXDataPtr value = {ObjGetTDR(slide), slide->owner->DataPtr(slide, 0)};
    value.Element(0).SetDouble(2.5);
    value.Element(1).SetInt32(8);
    Open();
    EXPECT_EQ(70, Middle(Thumb(slide)));
    EXPECT_EQ(26, Middle(second));
    EXPECT_EQ(26, fill->bounds.top);
    EXPECT_EQ(71, fill->bounds.bottom);
    // The first click only chooses the second thumb. The next one, on the track, then moves that
    // thumb to 5 and leaves the other at 2.5, although the thumb at 70 is nearer than the one at
    // 26 by just a few pixels.
    ClickAt(60, 26);
    EXPECT_EQ(1, slide->activeThumb);
    ClickAt(60, 50);
    EXPECT_EQ(5, value.Element(1).GetInt32());
    EXPECT_EQ(2.5, value.Element(0).GetDouble());

    PropRequest number(GetInt32TDR());
    constexpr uint32_t kActive = 0x633F803, kCount = 0x633F808;
    number.Read(slide, {kCount});
    EXPECT_EQ(2, number.value.GetInt32());
    // The request still holds the 2 that was read as the count. Thumbs are numbered from 0, so 2
    // is one too many.
    number.Write(slide, {kActive});
    EXPECT_EQ(kErrBadValue, number.error);
}

TEST_F(SlideThreadTest, APressOnAThumbOrItsNumberMakesItTheActiveOne) {
    StdSlide* const slide = AddSlide((MakeClusterTD() << GetFloat64TDR() << GetFloat64TDR()).Canonical(), 0);
    slide->bounds.right = 150;
    const MultiCosmetic* thumbs[2];
    for (int16_t i = 0; i < 2; i++) {
        thumbs[i] = AddThumbWithFaces(slide, i);
        AddDisplay(slide, i);
        // The values are 2 and 7, so the thumbs lie at 74 and 34 and don't cover each other.
        QXDataPtr{ObjGetTDR(slide), slide->owner->DataPtr(slide, 0)}.Element(i).SetDouble(2 + 5 * i);
    }
    Open();
    const auto faces = [&] {
        // Pumps first, so that changes still waiting in the queue are seen in the faces.
        WindowsFixture::Pump();
        return std::pair<int, int>(thumbs[0]->index, thumbs[1]->index);
    };
    EXPECT_EQ(std::pair(0, 1), faces());
    EXPECT_EQ(2, FaceWhileHeld(thumbs[1]));
    EXPECT_EQ(std::pair(1, 0), faces());
    // In the row of display 0, which makes its thumb active without a touch on the thumb.
    ClickAt(120, 18);
    EXPECT_EQ(0, slide->activeThumb);
    EXPECT_EQ(std::pair(0, 1), faces());
}

TEST_F(SlideThreadTest, OnlyTheActiveThumbBlinks) {
    StdSlide* const slide = AddSlide((MakeClusterTD() << GetFloat64TDR() << GetFloat64TDR()).Canonical(), 0);
    auto* const second = AddPart<Cosmetic>(slide, kCosmeticClass, kThumbPart, {0, 50, 10, 70});
    second->partOrder = 1;
    second->image = GetPanelImage(kBarGlyph);
    second->fgColor = 0x00FF00;
    ObjListBringToFront(slide->partsList, second);
    QXDataPtr{ObjGetTDR(slide), slide->owner->DataPtr(slide, 0)}.Element(1).SetDouble(5);
    slide->activeThumb = 1;
    Open();
    // Looks at the middle of the thumb where it is now, so it can be used for both thumbs: the
    // active one at 50, the other at 90.
    const auto color = [this](const Part* thumb) { return WindowsFixture::PixelAt(window, 60, Middle(thumb)); };
    EXPECT_EQ(0x00FF00u, color(second));
    SetObjBlink(slide, true);
    // Blinking depends on time, so the test waits for the colour to change rather than for a fixed
    // delay. By then the first thumb must still have its own colour.
    EXPECT_TRUE(WindowsFixture::PumpUntil([&] { return color(second) != 0x00FF00; }));
    EXPECT_EQ(0x0000FFu, color(Thumb(slide)));
}

TEST_F(SlideThreadTest, ItsEndButtonsStepTheActiveThumb) {
    StdSlide* const slide = AddSlide((MakeClusterTD() << GetFloat64TDR() << GetFloat64TDR()).Canonical(), 0);
    AddPart<Cosmetic>(slide, kCosmeticClass, kSlideIncrementPart, {92, 50, 100, 70});
    const QXDataPtr value = {ObjGetTDR(slide), slide->owner->DataPtr(slide, 0)};
    value.Element(0).SetDouble(2.5);
    value.Element(1).SetDouble(5);
    slide->activeThumb = 1;
    Open();
    // The button lies below the track, yet it steps upwards: its part ID decides, not its place.
    ClickAt(60, 96);
    EXPECT_EQ(5.125, value.Element(1).GetDouble());  // by one of 80 pixels
    // At the upper end of the scale a further step changes nothing, and the other thumb keeps its
    // value throughout.
    value.Element(1).SetDouble(10);
    ClickAt(60, 96);
    EXPECT_EQ(10, value.Element(1).GetDouble());
    EXPECT_EQ(2.5, value.Element(0).GetDouble());
}

TEST_F(SlideThreadTest, ItsDisplayStepsByItsIncrement) {
    StdSlide* const slide = AddSlide(GetFloat64TDR(), 0);
    // Creates the range, whose items can be set only after that.
    ASSERT_EQ(0, slide->MakeRange());
    slide->GetRangeItem(StdNumeric::kIncrement).SetDouble(0.5);
    auto* const display = AddPart<StdNumeric>(slide, kNumericClass, kValueDisplayPart, {20, 66, 40, 80});
    display->typeDesc = slide->typeDesc;
    AddText(display, kNumberTextPart, {20, 66, 40, 70});
    AddPart<Cosmetic>(display, kCosmeticClass, kIncrementPart, {20, 71, 30, 80});
    Open();
    // On the small button within the display. It steps by 0.5 from the range, where a step of the
    // slide itself would be a pixel, or 0.125.
    ClickAt(75, 25);
    EXPECT_EQ(0.5, ValueOf(slide));
    // Set before the wheel is turned over the text of the display, which then steps by the same
    // 0.5.
    slide->mouseWheelSupport = 1;
    constexpr unsigned kWheelUp = 4;
    Click(window, 68, 30, kWheelUp);
    WindowsFixture::Pump();
    EXPECT_EQ(1, ValueOf(slide));
}

TEST_F(SlideThreadTest, TabGoesFromThumbToThumb) {
    StdSlide* const slide = AddSlide((MakeClusterTD() << GetFloat64TDR() << GetFloat64TDR()).Canonical(), 0);
    const BasicObject* const displays[] = {AddDisplay(slide, 0), AddDisplay(slide, 1)};
    Part* const second = AddPart<Cosmetic>(slide, kCosmeticClass, kThumbPart, {0, 50, 10, 70});
    second->partOrder = 1;
    Open();
    const auto focus = [this] { return HeapExtension(vi->GetFPHeap())->keyFocus; };
    Key(XK_Tab);
    // The focus goes to the displays in the order of their thumbs, and the thumb of the display
    // that has it becomes the active one.
    EXPECT_EQ(displays[0], focus());
    Key(XK_Tab);
    EXPECT_EQ(displays[1], focus());
    EXPECT_EQ(1, slide->activeThumb);
    Key(XK_Tab, ShiftMask);
    EXPECT_EQ(displays[0], focus());
    // Without displays to be seen, the slide itself takes the focus. The edit is finished first,
    // so that the next Tab starts from the beginning.
    for (const int32_t order : {0, 1}) FindPart(slide, kValueDisplayPart, order)->objFlags |= kObjHidden;
    FinishKeyFocusEdit(vi->GetFPHeap());
    // With nothing else to go to, Tab after the last thumb comes back to the first.
    for (const int32_t thumb : {0, 1, 0}) {  // it is alone
        Key(XK_Tab);
        EXPECT_EQ(slide, focus());
        EXPECT_EQ(thumb, slide->activeThumb);
    }
}

// A pixel at a time, to the ends of the scale. With a display the number is stepped there, in the slide's own range.
TEST_F(SlideThreadTest, KeysStepTheActiveThumb) {
    StdSlide* const slide = AddSlide((MakeClusterTD() << GetFloat64TDR() << GetFloat64TDR()).Canonical(), 0);
    const QXDataPtr value = {ObjGetTDR(slide), slide->owner->DataPtr(slide, 0)};
    // Steps the slide as a key does and returns the number of the second thumb, the active one in
    // this test.
    const auto step = [&](bool up) {
        ActionRecord record;
        record.step.state = up ? kStepUp : kStepDown;
        record.step.mode = kSlideStep;
        IncDecUpdateSNum(slide, record);
        return value.Element(1).GetDouble();
    };
    slide->activeThumb = 1;
    value.Element(0).SetDouble(2);
    value.Element(1).SetDouble(5);
    const ScaleMap& map = slide->GetScale()->map;
    EXPECT_DOUBLE_EQ(5 + 10.0 / std::abs(map.pixelEnd - map.pixelStart), step(true));
    value.Element(1).SetDouble(10);
    EXPECT_EQ(10, step(true));
    // Up means towards the upper end of the scale, not to larger numbers. With the ends exchanged
    // a step from 10 leads to 9.875.
    std::swap(slide->GetScale()->map.minimum, slide->GetScale()->map.maximum);
    EXPECT_LT(step(true), 10) << "that is upwards now";
    EXPECT_EQ(2, value.Element(0).GetDouble());

    auto* const display = AddPart<StdNumeric>(slide, kNumericClass, kValueDisplayPart, {110, 0, 126, 60});
    // Order 1 ties the display to the second thumb. Its type is a plain number, as that of the
    // slide is a cluster.
    display->partOrder = 1;
    display->typeDesc = AddTypeToVI(slide->heap, GetFloat64TDR());
    ASSERT_EQ(0, slide->MakeRange());
    // The increment is set in the range of the slide, not of the display, and still decides the
    // step: 5 becomes 5.5.
    slide->GetRangeItem(StdNumeric::kIncrement).SetDouble(0.5);
    value.Element(1).SetDouble(5);
    ActionRecord record;
    record.step.state = kStepUp;
    IncDecUpdateSNum(display, record);
    EXPECT_EQ(5.5, value.Element(1).GetDouble());

    slide->GetRangeItem(StdNumeric::kMaximum).SetDouble(3);
    // The flag has the range bind the number: ShowNewNumber lowers the 5.5 to the new maximum of
    // 3.
    slide->dsw |= kLowersToMost;
    ShowNewNumber(slide);
    EXPECT_EQ(3, value.Element(1).GetDouble());
}

// They are those of the ring that is its digital display.
TEST_F(SlideThreadTest, ItemsStandAlongTheScale) {
    constexpr uint32_t kItems = 0x633F80A, kValues = 0x633E001;
    StdSlide* const slide = AddSlide(GetFloat64TDR(), 0);
    slide->objFlags |= StdSlide::kShowsItems;
    const Rect place = {110, 0, 126, 60};
    StdRing* displays[2];
    // One display belongs to the only thumb, the other to a thumb of order 1 that the slide
    // doesn't have. Items written to the slide must reach both.
    for (int16_t i = 0; i < 2; i++) {
        displays[i] = AddPart<StdRing>(slide, kRingClass, kValueDisplayPart, place);
        displays[i]->partOrder = i;
        displays[i]->typeDesc = slide->typeDesc;
        AddText(displays[i], kRingTextPart, place, kWrapWords, kMultiLabelClass);
    }
    StdRing* const display = displays[0];
    Open();
    PropRequest items(MakeArrayTD(1, GetStringTDR()));
    ASSERT_EQ(0, items.value.SetArraySize(3));
    for (int32_t i = 0; i < 3; i++) EXPECT_EQ(0, items.value.Element(i).SetString(std::string(1, char('a' + i))));
    // Three items without values of their own count as 0, 1 and 2, which becomes the range of the
    // scale.
    items.Write(slide, {kItems});
    EXPECT_EQ(0, items.error);
    const Scale* const scale = slide->GetScale();
    EXPECT_EQ(0, scale->map.minimum);
    EXPECT_EQ(2, scale->map.maximum);
    // Asks the slide which text stands at a value of the scale.
    const auto textAt = [&](double value) {
        std::string text;
        slide->HasItemScale(scale, 0, &text, &value);
        return text;
    };
    EXPECT_EQ("b", textAt(1));
    EXPECT_EQ(3, displays[1]->RingItemCount()) << "of another thumb";

    PropRequest values(MakeArrayTD(1, GetFloat64TDR()));
    const double own[] = {10, 11, 40};
    ASSERT_EQ(0, values.value.SetNumericArray(kTCFloat64, own, 3));
    // Written to the display this time. The scale takes over the values, so its ends become 10 and
    // 40 and its middle marker 11.
    values.Write(display, {kValues});
    EXPECT_EQ(0, values.error);
    EXPECT_EQ(10, scale->map.minimum);
    EXPECT_EQ(40, scale->map.maximum);
    EXPECT_EQ("b", textAt(11));
    WindowsFixture::Pump();
    ASSERT_TRUE(scale->map.markers);
    EXPECT_EQ(11, (*scale->map.markers)->markers[1].value);
    // 0 belongs to no item, so the first step leads to 10. From there the steps go from item to
    // item, not by pixels, and stay at 40.
    for (const double next : {10, 11, 40, 40}) {
        ActionRecord record;
        record.step.state = kStepUp;
        IncDecUpdateSNum(slide, record);
        EXPECT_EQ(next, ValueOf(slide));
    }
    // Pixel 50 is halfway from 10 to 40, which is 25. That is 14 from 11 and 15 from 40, so the
    // nearer 11 is taken.
    ClickAt(60, 50);  // between two of them
    EXPECT_EQ(11, ValueOf(slide));
    ClickAt(38, 10);  // on a text
    EXPECT_EQ(40, ValueOf(slide));
    // Counts pixels whose lowest eight bits are small in the area of the uppermost text, the one
    // for item 2.
    const auto darkPixels = [&] {  // of that text
        int32_t count = 0;
        for (int32_t x = 10; x < 42; x++)
            for (int32_t y = 2; y < 18; y++) count += (WindowsFixture::PixelAt(window, x, y) & 0xFF) < 0x40;
        return count;
    };
    const int32_t whenEnabled = darkPixels();
    display->DisableItem(2, true);
    oUpdate(slide, 0);
    WindowsFixture::Pump();
    // The text is drawn paler once its item is disabled. The margin of a quarter keeps a small
    // difference in drawing from passing for that.
    EXPECT_LT(darkPixels(), whenEnabled * 3 / 4) << "it can't be chosen";
    display->DisableItem(2, false);

    // At even distances, whatever their values are.
    auto* const changed = slide->GetScale();
    // Without markers of their own the items lie at multiples of the increment from the lower end:
    // 10, 25 and 40. The second now stands at 25, although its value is still 11, so the thumb is
    // shown at pixel 50.
    changed->objFlags &= ~uint32_t{Scale::kHasMarkers};
    changed->map.increment = 15;
    EXPECT_EQ("b", textAt(25));
    ClickAt(60, 48);
    EXPECT_EQ(11, ValueOf(slide));
    EXPECT_EQ(50, Middle(Thumb(slide)));
    // Now the items lie at 10, 11 and 12, and a click at 25 is nearest to the last of them, whose
    // value is 40.
    changed->map.increment = 1;
    ClickAt(60, 50);
    EXPECT_EQ(40, ValueOf(slide)) << "beyond the last one, which lies near the lower end";

    // A scale needs two ends, and a single item is refused with an error.
    ASSERT_EQ(0, items.value.SetArraySize(1));
    items.Write(slide, {kItems});
    EXPECT_EQ(kErrBadValue, items.error);

    PropRequest format(GetStringTDR());  // its scale has one, and each display
    format.Write(slide, {0x633B00F});
    EXPECT_EQ(0, format.error);
}
ALSO_WITH_TYPE_DEFS(SlideThreadTest, ItemsStandAlongTheScale);

TEST_F(SlideThreadTest, ItsScaleHasAMenu) {
    constexpr int32_t kOwnMarkers = 1226, kLogarithmic = 1229;
    StdSlide* const slide = AddSlide(GetFloat64TDR(), 0);
    *static_cast<double*>(slide->owner->DataPtr(slide, 0)) = 5;
    Scale* const scale = slide->GetScale();
    Open();
    EXPECT_EQ(0, SetScaleRange(scale, 0, 1, 100));
    // Acts as if an item of the menu had been chosen at a point, given with the vertical place
    // first. A section of -1 goes with it in both tests that use menus.
    const auto choose = [slide](int32_t item, Point where) {
        ActionRecord record;
        record.popUp.section = -1;
        record.popUp.phase = kItemChosen;
        record.popUp.itemID = item;
        record.where = where;
        slide->InternalPopUp(record);
        WindowsFixture::Pump();
    };
    // The same item does nothing over the track, at 60 across, and changes the scale when the menu
    // was opened over it, at 30 across.
    choose(kLogarithmic, {50, 60});
    EXPECT_EQ(kLinearMapping, scale->map.mappingMode) << "on the track";
    choose(kLogarithmic, {50, 30});
    EXPECT_EQ(kLogarithmicMapping, scale->map.mappingMode);
    // From 1 to 100 are two powers of ten, so 5 lies at log10(5) / 2 = 0.349 of 80 pixels, which
    // is 28 above the lower end.
    EXPECT_EQ(90 - 28, Middle(Thumb(slide)));
    choose(kOwnMarkers, {50, 30});
    EXPECT_TRUE(scale->objFlags & Scale::kHasMarkers);
}

TEST_F(SlideThreadTest, ATipFollowsTheThumbThatIsHeld) {
    StdSlide* const slide = AddSlide(GetFloat64TDR(), 0);
    slide->objFlags |= StdSlide::kShowsTip;
    Open();
    // Hands the event to the slide directly, which allows a look at the tip while the button is
    // still down. Without a tip the rectangle stays empty and the result is 0.
    const auto hold = [&](int32_t event, int16_t where) {
        const int32_t thumb = ObjListSearch(slide->partsList, Thumb(slide));
        NewDoEventContext context;
        InitDoitRec(context.First(), slide, FourCC("DDO "), kPartByIndex, thumb);
        ActionRecord record;
        record.event.what = event;
        record.partID = kThumbPart;
        record.where = {where, 60};
        slide->Doit(context.First(), kTrackAction, record);
        Rect tip = {};
        if (WTipStripWindow()) WGetContentRect(WTipStripWindow(), &tip);
        return (tip.top + tip.bottom) / 2;
    };
    const int32_t low = hold(weMouseDown, 70), high = hold(weMouseMove, 30);
    // Only the difference is compared, because the tip has a window of its own and its coordinates
    // are not those of the panel. The pixel of tolerance allows for halving.
    EXPECT_NEAR(40, low - high, 1);
    hold(weMouseUp, 30);
    EXPECT_EQ(nullptr, WTipStripWindow());
}

TEST_F(SlideThreadTest, AThumbLooksPressedWhileItIsHeld) {
    StdSlide* const slide = AddSlide(GetFloat64TDR(), 0);
    const MultiCosmetic* const thumb = AddThumbWithFaces(slide, 0);
    Open();
    EXPECT_EQ(0, thumb->index);
    // The only thumb is the active one, so it shows face 0 before and after and face 2 just while
    // it is held.
    EXPECT_EQ(2, FaceWhileHeld(thumb));
    EXPECT_EQ(0, thumb->index);
}

TEST_F(SlideThreadTest, ProgramsHearOfItsValueOnlyWhenThatHasChanged) {
    StdSlide* const slide = AddSlide(GetFloat64TDR(), 0);
    ASSERT_EQ(0, slide->MakeRange());
    slide->GetRangeItem(StdNumeric::kIncrement).SetDouble(5);
    slide->dsw |= kStepsToNearest;
    Open();
    // Presses the thumb at a height and tells whether the reply reports a new value, which is what
    // programs hear.
    const auto isHeardAt = [&](int16_t place) {
        NewDoEventContext context;
        InitDoitRec(context.First(), slide, FourCC("DDO "), kPartByIndex,
                    ObjListSearch(slide->partsList, Thumb(slide)));
        ActionRecord record;
        record.event.what = weMouseDown;
        record.partID = kThumbPart;
        record.where = {place, 60};
        return (slide->Doit(context.First(), kTrackAction, record) & kReplyValueChanged) != 0;
    };
    // With steps of 5 the heights 52, 46 and 12 stand for 4.75, 5.5 and 9.75, which become 5, 5
    // and 10. The second press moves the pointer but not the value.
    EXPECT_TRUE(isHeardAt(52));
    EXPECT_FALSE(isHeardAt(46)) << "it is still 5";
    EXPECT_TRUE(isHeardAt(12));
}

TEST_F(SlideThreadTest, AHeldThumbKeepsTheValueOfItsUser) {
    // Once as a knob and once as a slide, since they turn a point into a value in different ways.
    StdSlide* const slides[] = {AddKnob(GetFloat64TDR()), AddSlide(GetFloat64TDR(), 100)};
    Open();
    const auto holdAt = [](StdSlide* slide, int32_t event, Point where) {
        NewDoEventContext context;
        InitDoitRec(context.First(), slide, FourCC("DDO "), kPartByIndex,
                    ObjListSearch(slide->partsList, Thumb(slide)));
        ActionRecord record;
        record.event.what = event;
        record.partID = kThumbPart;
        record.where = record.event.input.globalWhere = where;
        slide->Doit(context.First(), kTrackAction, record);
    };
    for (StdSlide* const slide : slides) {
        // The part is named in the call, so 60 across serves for both, though the second slide
        // lies further to the right.
        const auto hold = [&](int32_t event, int16_t v) { holdAt(slide, event, {v, 60}); };
        SetScaleRange(slide->GetScale(), kForceMarkers, 0, 10);
        auto* const value = static_cast<double*>(slide->owner->DataPtr(slide, 0));
        *value = 5;
        hold(weMouseDown, 50);
        // The slide gets 7.5 from this, (90 - 30) / 8. The knob gets another number, so the test
        // compares with what was given, not with a constant.
        hold(weMouseMove, 30);
        const double given = *value;
        EXPECT_NE(5, given);
        // Neither an idle event nor a move to the same point changes the place of the pointer, yet
        // both must write the user's value again over the 1.
        for (const int32_t event : {weMouseIdle, weMouseMove}) {
            *value = 1;  // as a program does that writes what it has read before
            hold(event, 30);
            EXPECT_EQ(given, *value);
        }
        // If the release were worked out anew from its place, the slide would now get 75 instead
        // of 7.5.
        SetScaleRange(slide->GetScale(), kForceMarkers, 0, 100);
        hold(weMouseUp, 30);
        EXPECT_EQ(given, *value);
    }
    StdSlide* const knob = slides[0];
    knob->objFlags |= StdSlide::kStopsAtEnds;
    SetScaleRange(knob->GetScale(), kForceMarkers, 0, 10);
    auto* const value = static_cast<double*>(knob->owner->DataPtr(knob, 0));
    *value = 9;
    holdAt(knob, weMouseDown, {50, 70});
    // From 9 there is 1 left to the end, or 27 degrees. The first point is 37 degrees further than
    // where the needle was taken and the second 53, so both are beyond the end and the value stays
    // at 10.
    for (const Point where : {Point{62, 66}, Point{66, 62}}) holdAt(knob, weMouseMove, where);
    EXPECT_EQ(10, *value);
    *value = 9.5;
    holdAt(knob, weMouseUp, {66, 62});
    EXPECT_EQ(10, *value) << "turned further than to its end";
}

TEST_F(SlideThreadTest, ANeedleTurnsWithItsValue) {
    StdKnob* const knob = AddKnob(GetFloat64TDR());
    auto* const needle = static_cast<Cosmetic*>(FindPart(knob, kThumbPart));
    needle->fgColor = 0xFF0000;  // on black
    // With this flag the needle goes to the point that is clicked, instead of turning by as much
    // as the mouse moves.
    knob->objFlags |= StdSlide::kFollowsPointer;
    auto* const value = static_cast<double*>(knob->owner->DataPtr(knob, 0));
    *value = 5;
    Open();
    EXPECT_EQ(20, needle->bounds.top);  // straight up
    ClickAt(80, 50);                    // to the right: five sixths of the way
    EXPECT_NEAR(10 * 5 / 6.0, *value, 0.01);
    // The needle is 30 long and level here, so it ends at 50 + 30.
    EXPECT_NEAR(80, needle->bounds.right, 1);
    Drag(window, {47, 25}, {30, 30});
    EXPECT_EQ(0u, PixelsLeftBehind(window));
    Drag(window, {40, 25}, {56, 20});
    EXPECT_EQ(0u, PixelsLeftBehind(window));

    // Without the flag a click has no movement to turn the needle by, so the value stays.
    knob->objFlags &= ~uint32_t{StdSlide::kFollowsPointer};
    *value = 6.5;
    ClickAt(54, 75);  // beside the needle, which the mouse only takes
    EXPECT_EQ(6.5, *value);
}

// Neither what the end of its scale becomes as its value nor a narrower range lets it through the gap.
TEST_F(SlideThreadTest, ColoursLieAlongADial) {
    StdKnob* const knob = AddKnob(GetFloat64TDR());
    Scale* const scale = knob->GetScale();
    // Hidden, so that a press can only hit the needle or the ring of colours.
    FindPart(knob, kHousingPart)->objFlags |= kObjHidden;
    scale->objFlags |= Scale::kColorScale | Scale::kHasMarkers;
    constexpr int32_t kLineGlyph = 232;
    auto* const ramp = AddPart<Cosmetic>(scale, kCosmeticClass, kColorRampPart, {5, 50, 15, 51});
    ramp->image = GetPanelImage(kLineGlyph);
    // Sets the two ends of the line, whose distances from the centre, 25 and 35, become the inner
    // and outer edge of the ring.
    IProcImageSetWords(ramp->image, PackPoint({25, 50}), PackPoint({15, 50}), &ramp->bounds);
    scale->map.minimum = 0;
    scale->map.maximum = 10;
    // The array must have its size before the two markers are written into it.
    ASSERT_EQ(0, ScaleMarkerArrayResize(scale->map, 2));
    (*scale->map.markers)->markers[0] = {0, 0x0000FF};
    (*scale->map.markers)->markers[1] = {10, 0xFF0000};
    Open();
    // Straight up is halfway between the two colours, so both have about half their strength. The
    // points near the lower ends are within a twentieth or so of the range from them and have
    // almost the pure colour.
    EXPECT_NEAR(0x80, int(WindowsFixture::PixelAt(window, 50, 20) & 0xFF), 8);
    EXPECT_NEAR(0x80, int(WindowsFixture::PixelAt(window, 50, 20) >> 16), 8);
    EXPECT_GT(WindowsFixture::PixelAt(window, 24, 66) & 0xFF, 0xE0u);
    EXPECT_GT(WindowsFixture::PixelAt(window, 76, 66) >> 16, 0xE0u);

    // They are a part of what one presses to turn the needle, as long as they show.
    constexpr int32_t kColorRampItem = 172;
    auto* const value = static_cast<double*>(knob->owner->DataPtr(knob, 0));
    knob->objFlags |= StdSlide::kFollowsPointer;
    // 32 to the right of the centre, within the ring but beyond the needle.
    ClickAt(82, 50);
    EXPECT_NEAR(10 * 5 / 6.0, *value, 0.01);
    ActionRecord record;
    record.popUp.section = -1;
    record.popUp.phase = kItemChosen;
    record.popUp.itemID = kColorRampItem;
    record.where = {5, 50};
    EXPECT_NE(0u, knob->InternalPopUp(record));
    EXPECT_TRUE(ramp->IsHidden());
    // The same distance from the centre, straight up, would give 5. With the ring hidden nothing
    // is hit there.
    ClickAt(50, 18);
    EXPECT_NEAR(10 * 5 / 6.0, *value, 0.01);
}

TEST_F(SlideThreadTest, ANeedleStopsAtTheEnds) {
    // A float, because 0.7f and the 0.7 of the scale are different numbers, and a value at the end
    // must still come out unchanged.
    StdKnob* const knob = AddKnob(GetFloat32TDR());
    knob->objFlags |= StdSlide::kStopsAtEnds;
    ASSERT_EQ(0, SetScaleRange(knob->GetScale(), kExactRange, 0, 0.7));
    auto* const value = static_cast<float*>(knob->owner->DataPtr(knob, 0));
    *value = 0.7f;  // below, to the right
    Open();
    // Takes the needle below on the right, at the end of the scale, and lets it go below on the
    // left. The short way there leads through the gap at the bottom, where there are no values.
    const auto turnThroughGap = [&] {
        SendButton(window, ButtonPress, 65, 65, 1);
        SendButton(window, ButtonRelease, 30, 75, 1);
        WindowsFixture::Pump();
    };
    turnThroughGap();
    EXPECT_EQ(0.7f, *value);
    // Now the end of the scale is 1, but the range ends at 0.7, so it is the range that has to
    // hold the needle.
    ASSERT_EQ(0, SetScaleRange(knob->GetScale(), kExactRange, 0, 1));
    ASSERT_EQ(0, knob->MakeRange());
    knob->GetRangeItem(StdNumeric::kMaximum).SetDouble(0.7);
    turnThroughGap();
    EXPECT_EQ(0.7f, *value);
    *value = 1;  // nothing keeps it in the range
    turnThroughGap();
    EXPECT_EQ(1, *value);

    knob->GetRangeItem(StdNumeric::kMaximum).SetDouble(1);
    // Steps of 0.375 lead to 0, 0.375 and 0.75; the next would be 1.125. Both the last step and
    // the maximum that a program may have written have to stay as they are.
    knob->GetRangeItem(StdNumeric::kIncrement).SetDouble(0.375);  // no step leads to 1
    knob->dsw |= kStepsDown;
    for (const float last : {0.75f, 1.0f}) {  // a program may write 1
        *value = last;
        turnThroughGap();
        EXPECT_EQ(last, *value);
    }
}

// Else its pane scrolls to where the thumb was.
TEST_F(SlideThreadTest, ItTakesNoMoreRoomThanItsThumbInItsNewPlace) {
    // Once with a thumb that has no master and once with one that follows the housing when that
    // changes its size.
    for (const int16_t master : {int16_t{0}, int16_t{kHousingPart}}) {
        StdSlide* const slide = AddSlide(GetFloat64TDR(), 0);  // shows 0, at its lower end
        Scale* const scale = slide->GetScale();
        scale->masterPart = kHousingPart;
        scale->howGrow = kStretchTop | kStretchBottom;
        Thumb(slide)->masterPart = master;
        Part* const housing = FindPart(slide, kHousingPart);
        Rect half = housing->bounds;
        half.bottom = 50;
        // Resizing compares the new bounds with this, so the old ones are stored before each Size.
        // The call on the slide then lets its other parts follow the housing.
        gPanelState.lastRect = housing->bounds;
        housing->Size(&half, 0);
        slide->Size(nullptr, kHousingPart);
        const Rect all = slide->bounds;
        // Moves the thumb to where 0 is on the shorter track. The bounds of the slide were taken
        // before that and must already fit.
        slide->DisplayVal(nullptr, slide->owner->DataPtr(slide, 0), 0);
        EXPECT_GT(70, Middle(Thumb(slide))) << master;
        EXPECT_EQ(::Text(UnionOfPartRects(slide)), ::Text(all)) << master;
    }
}

TEST_F(SlideThreadTest, AMovedThumbLeavesNothingBehind) {
    constexpr int32_t kKnob = 42;
    StdSlide* const slide = AddSlide(GetFloat64TDR(), 0);
    auto* const thumb = static_cast<Cosmetic*>(Thumb(slide));
    thumb->image = GetPanelImage(kKnob);
    // Once narrower and once as wide as the thumb that AddSlide makes. The window is opened in the
    // first round only, so the second width is set while the panel shows.
    for (const int16_t width : {int16_t{8}, int16_t{20}}) {
        thumb->bounds.right = int16_t(thumb->bounds.left + width);
        if (!window) Open();
        for (const double value : {3.0, 8.0, 0.0}) {
            *static_cast<double*>(slide->owner->DataPtr(slide, 0)) = value;
            slide->DisplayVal(nullptr, &value, 0);
            WindowsFixture::Pump();
            EXPECT_EQ(0u, PixelsLeftBehind(window)) << width << " " << value;
        }
    }
    // The redrawing is still waiting when the slide is hidden, so it must clear the slide instead
    // of drawing it.
    oUpdate(slide, 0);
    slide->objFlags |= kObjHidden;
    WindowsFixture::Pump();
    EXPECT_EQ(0u, PixelsLeftBehind(window)) << "it is hidden";
}

// Its scale changes its width with its texts, and the slide its size with that.
TEST_F(SlideThreadTest, ItsThumbIsDrawnWhereANewRangeHasIt) {
    StdSlide* const slide = AddSlide(GetFloat64TDR(), 0);
    *static_cast<double*>(slide->owner->DataPtr(slide, 0)) = 5;
    Open();
    // The thumb goes from 50 to 70 across and the track from 56 to 64, so at 52 the thumb is seen
    // alone.
    const auto hasThumb = [&](int32_t y) {  // beside the track
        return (WindowsFixture::PixelAt(window, 52, y) & 0xFFFFFF) == 0x0000FF;
    };
    ASSERT_TRUE(hasThumb(50));

    // Stored before the new range, as that can change the width of the scale.
    gPanelState.lastRect = slide->GetScale()->bounds;
    ASSERT_EQ(0, SetScaleRange(slide->GetScale(), 0, 0, 20));
    ASSERT_EQ(0, slide->Size(nullptr, kScalePart));
    WindowsFixture::Pump();
    // 5 of 20 is a quarter of the way: 90 - 20 = 70, where 5 of 10 was at 50.
    EXPECT_TRUE(hasThumb(70));
    EXPECT_FALSE(hasThumb(50));
}

TEST_F(SlideThreadTest, AllCellsOfAnArrayShowItsDraggedMarker) {
    auto* const array = AddControl<IndexArray>(panel, kArrayClass, MakeArrayTD(1, GetFloat64TDR()), {0, 0, 100, 98});
    auto* const cells = AddPart<Cosmetic>(array, kCosmeticClass, kContentPart, {});
    // Two cells are visible, side by side. One slide serves as the element for both of them, so a
    // change of its scale concerns each cell.
    array->lastCell = {0, 1};
    ASSERT_EQ(0, QXDataPtr(ObjGetTDR(array), array->owner->DataPtr(array, 0)).SetArraySize(2));
    auto* const slide = MakeInside<StdSlide>(array, kSlideClass, GetFloat64TDR(), {});
    array->element = slide;
    Scale* const scale = AddScale(slide, {0, 0, 100, 49}, kFlags);
    ASSERT_EQ(0, SetScaleRange(scale, kForceMarkers, 0, 10));
    slide->bounds = cells->bounds = scale->bounds;  // the cells keep their size
    // The cells lie next to each other, each as wide as the scale, which makes the 98 pixels of
    // the array.
    cells->bounds.right = int16_t(cells->bounds.right + RectWidth(&scale->bounds));
    Open();
    SendMouse(window, ButtonPress, 45, 50);
    // 66 is the place of 3, so a marker dragged there from 5 makes 3 the increment.
    SendMouse(window, MotionNotify, 45, 66);
    SendMouse(window, ButtonRelease, 45, 66);
    WindowsFixture::Pump();
    EXPECT_EQ(3, scale->map.increment);
    EXPECT_EQ(0u, PixelsLeftBehind(window));
}

TEST_F(SlideThreadTest, AThermometersScaleGoesFromItsBulbToItsTop) {
    StdSlide* const slide = AddSlide(GetFloat64TDR(), 0);
    slide->objFlags |= StdSlide::kEndsAreTrack;
    const Part* const bulb = AddPart<Cosmetic>(slide, kCosmeticClass, kSlideDecrementPart, {90, 50, 100, 70});
    Open();
    Part* const housing = FindPart(slide, kHousingPart);
    const ScaleMap& map = slide->GetScale()->map;
    // The upper end lies a third of the width below the top of the housing, in whole pixels: 2 for
    // a width of 8, 3 for 9 to 11, and 4 for 12 and 13.
    for (int16_t width = 8; width < 14; width++) {
        Rect place = housing->bounds;
        place.right = int16_t(place.left + width);
        gPanelState.lastRect = housing->bounds;
        housing->Size(&place, 0);
        slide->Size(nullptr, kHousingPart);
        EXPECT_EQ(bulb->bounds.top, map.pixelStart) << width;
        EXPECT_EQ(housing->bounds.top + width / 3, map.pixelEnd) << width;
    }
    PropRequest color(GetInt32TDR());
    color.value.SetInt32(0x00AA00);
    // A colour that is written to the slide must arrive at the bulb too, here as its background.
    color.Write(slide, {0x6340402});
    EXPECT_EQ(0x00AA00u, static_cast<const Cosmetic*>(bulb)->bgColor);
}

TEST_F(SlideThreadTest, TheEndsOfATankAreFilledWithIt) {
    StdSlide* const slide = AddSlide(GetFloat64TDR(), 0);
    slide->objFlags |= StdSlide::kEndsAreTrack;
    const auto* const top = AddPart<Cosmetic>(slide, kCosmeticClass, kSlideIncrementPart, {0, 50, 10, 70});
    const auto* const bottom = AddPart<Cosmetic>(slide, kCosmeticClass, kSlideDecrementPart, {91, 50, 100, 70});
    Open();
    constexpr uint32_t kFill = 0xFF0000, kHousing = 0xFFFFFF;
    for (const double value : {5.0, 10.0, 0.0}) {
        slide->DisplayVal(nullptr, &value, 0);
        // The upper end has the colour of the fill only when the tank is full. The lower one has
        // it even at 0.
        EXPECT_EQ(value == 10 ? kFill : kHousing, top->fgColor) << value;
        EXPECT_EQ(kFill, bottom->fgColor) << value;
    }
}

TEST_F(SlideThreadTest, WhatBelongsTogetherHasTheSameColors) {
    StdSlide* const slide = AddSlide(GetFloat64TDR(), 0);
    slide->objFlags |= StdSlide::kEndsAreTrack;
    constexpr Rect kPlace = {0, 50, 10, 70};
    constexpr int32_t kFaces = 3;
    auto* const thumb = AddPart<BigMultiCosmetic>(slide, kBigMultiCosmeticClass, kThumbPart, kPlace);
    thumb->partOrder = 1;
    // The parentheses set the new entries to zero, so the colours found later can come only from
    // SetColors.
    thumb->entries = new MultiCosmetic::Entry[kFaces]();
    thumb->count = kFaces;
    const auto add = [&](int32_t part, const Rect& place) {
        return AddPart<Cosmetic>(slide, kCosmeticClass, int16_t(part), place);
    };
    add(kSlideIncrementPart, kPlace);
    const auto *const frame = add(kFramePart, kPlace), *const inner = add(kInnerFramePart, kPlace);
    Open();
    // As used here, 0x100 in the last argument stands for the foreground, 0x200 for the background
    // and 0x300 for both. A thumb passes its colours to all of its pictures.
    slide->SetColors(kThumbPart, 1, 0x112233, 0x445566, 0x300);
    for (int32_t i = 0; i < kFaces; i++) {
        EXPECT_EQ(0x112233u, thumb->entries[i].fgColor) << i;
        EXPECT_EQ(0x445566u, thumb->entries[i].bgColor) << i;
    }
    // The two frames share their colours in both directions, each time just the one that is named
    // in the last argument.
    slide->SetColors(kFramePart, 0, 1, 2, 0x100);
    EXPECT_EQ(1u, inner->fgColor);
    slide->SetColors(kInnerFramePart, 0, 3, 4, 0x200);
    EXPECT_EQ(4u, frame->bgColor);
    slide->SetColors(kSlideIncrementPart, 0, 5, 6, 0x300);
    EXPECT_EQ(5u, static_cast<const Cosmetic*>(FindPart(slide, kHousingPart))->fgColor) << "an empty track's end";
}

TEST_F(SlideThreadTest, AScaleStaysWithinItsDial) {
    StdKnob* const knob = AddKnob(GetFloat64TDR());
    Scale* const scale = knob->GetScale();
    Part* const dial = FindPart(knob, kHousingPart);
    // The scale was added after the housing, which has the same place and would cover it.
    ObjListBringToFront(knob->partsList, scale);
    static_cast<Cosmetic*>(dial)->fgColor = 0x80C0FF;
    dial->bounds = {0, 0, 200, 200};
    scale->map.arcCentre = {100, 100};
    scale->map.radius = 70;
    scale->masterPart = kHousingPart;
    scale->objFlags |= kFlags;
    scale->typeCode = kNumDouble;
    AddText(scale, kScaleLabelPart, {0, 0, 16, 20})->objFlags |= kFitsWidth;
    AddPart<Cosmetic>(scale, kCosmeticClass, kMajorTicksPart, {0, 0, 6, 1})->image = GetPanelImage(kBarGlyph);
    ASSERT_EQ(0, SetScaleRange(scale, kForceMarkers, 0, 1000));
    Open();
    // The sizes are 180, 140 and 100.
    for (int16_t size = 180; size >= 100; size = int16_t(size - 40)) {
        const Rect smaller = {0, 0, size, size};
        gPanelState.lastRect = dial->bounds;
        dial->Size(&smaller, 0);
        ASSERT_EQ(0u, knob->Size(nullptr, kHousingPart));
        Rect all = smaller;
        DUnionRect(&scale->bounds, &all);
        // The union with the scale equals the dial exactly if the scale lies within it. The radius
        // is checked too, as a scale that shrank to almost nothing would also fit.
        EXPECT_TRUE(DEqualRect(&smaller, &all)) << size << ": " << all.top << ' ' << all.left << ' ' << all.bottom;
        EXPECT_LT(size / 6, scale->map.radius);
    }
}

TEST_F(SlideThreadTest, AKnobGrowsWithTheLettersOfItsScale) {
    StdKnob* const knob = AddKnob(GetFloat64TDR());
    Scale* const scale = knob->GetScale();
    scale->objFlags |= kFlags;
    scale->typeCode = kNumDouble;
    AddText(scale, kScaleLabelPart, {0, 0, 16, 20})->objFlags |= kFitsWidth | kFitsHeight;
    ASSERT_EQ(0, SetScaleRange(scale, kForceMarkers, 0, 1000));
    Open();
    constexpr uint32_t kScaleOfKnob = 0x6341000, kTextOfScale = 0x632F015, kFontSize = 0x632D808;
    PropRequest size(GetInt32TDR());
    size.value.SetInt32(30);
    // The IDs lead from the knob to its scale, on to the text of the scale and to the size of its
    // letters.
    const uint32_t reply = size.Write(knob, {kScaleOfKnob, kTextOfScale, kFontSize});
    EXPECT_EQ(0, size.error);
    // The reply has to be handed on, so that the knob can take the new size of its scale into
    // account.
    DDOCheckReply(knob, size.call.partID, reply);
    Rect all = knob->bounds;
    DUnionRect(&scale->bounds, &all);
    EXPECT_EQ(::Text(all), ::Text(knob->bounds));
}

// As with a window whose edge the user drags: first to where there is no room for the texts, and back.
TEST_F(SlideThreadTest, ADialGetsItsPlaceBack) {
    StdKnob* const knob = AddKnob(GetFloat64TDR());
    Scale* const scale = knob->GetScale();
    Part* const dial = FindPart(knob, kHousingPart);
    ObjListBringToFront(knob->partsList, scale);
    dial->bounds = {0, 0, 200, 200};
    scale->map.arcCentre = {100, 100};
    scale->map.radius = 70;
    // Both the scale and the needle follow the housing when it changes its size.
    scale->masterPart = FindPart(knob, kThumbPart)->masterPart = kHousingPart;
    scale->objFlags |= kFlags;
    scale->typeCode = kNumDouble;
    AddText(scale, kScaleLabelPart, {0, 0, 16, 20})->objFlags |= kFitsWidth;
    AddPart<Cosmetic>(scale, kCosmeticClass, kMajorTicksPart, {0, 0, 6, 1})->image = GetPanelImage(kBarGlyph);
    constexpr int32_t kLineGlyph = 232;
    auto* const colors = AddPart<Cosmetic>(scale, kCosmeticClass, kColorRampPart, {30, 100, 38, 101});
    colors->image = GetPanelImage(kLineGlyph);
    IProcImageSetWords(colors->image, PackPoint({38, 100}), PackPoint({30, 100}), &colors->bounds);
    ASSERT_EQ(0, SetScaleRange(scale, kForceMarkers, 0, 10));
    Open();
    // Gives the dial a new size as dragging an edge does: the old bounds are stored, the dial is
    // resized, and the knob lets the rest follow.
    const auto size = [&](int16_t to) {
        const Rect place = {0, 0, to, to};
        gPanelState.lastRect = dial->bounds;
        dial->Size(&place, 0);
        EXPECT_EQ(0u, knob->Size(nullptr, kHousingPart));
    };
    const auto shown = [&] {  // the dial, its ring of colours, and its needle
        const ColorRing ring = ColorRingOf(scale);
        return std::array<int, 6>{scale->map.radius, scale->map.arcCentre.v, scale->map.arcCentre.h,
                                  int(ring.inner),   int(ring.outer),        knob->outerR};
    };
    const std::array before = shown();
    for (int16_t to = 199; to >= 180; to--) size(to);
    // At 180 everything is nine tenths of what it was at 200: the radius 70 becomes 63, the centre
    // 90, the inner edge of the ring 62 * 0.9 = 56 and the needle 27. Twenty steps of a pixel must
    // not add up their rounding.
    EXPECT_EQ((std::array{63, 90, 90, 56, 63, 27}), shown());
    // Down to 20, where the texts have no room, and back to 200 pixel by pixel. The numbers must
    // be those of the start, not merely close to them.
    for (int16_t to = 179; to >= 20; to--) size(to);
    for (int16_t to = 21; to <= 200; to++) size(to);
    EXPECT_EQ(before, shown());

    ASSERT_EQ(0, SetScaleRange(scale, kForceMarkers, 0, 123456789));
    size(201);
    EXPECT_EQ(before[0], scale->map.radius) << "a scale whose new texts lie beside the dial stays as large";
}

// A damaged file can have something else than a number display there.
TEST_F(SlideThreadTest, ADisplayOfAnotherTypeDoesNotGetTheNumber) {
    StdSlide* const slide = AddSlide(GetFloat64TDR(), 0);
    auto* const display = AddPart<StdString>(slide, kStringClass, kValueDisplayPart, {0, 0, 20, 40});
    VISettingsRecord& settings = HeapGetVI(panel->heap)->Settings();
    // Gives the display the type of a string, which doesn't fit the number of the slide.
    EXPECT_EQ(0, gTypeManager->AddType(settings, GetStringTDR(), &display->typeDesc));
    AddText(display, kTextPart, {0, 0, 20, 40});
    const double value = 2.5;
    *static_cast<double*>(slide->owner->DataPtr(slide, 0)) = value;
    Open();
    // Such a display gets no pointer to the data, and the slide must still show its thumb.
    EXPECT_EQ(nullptr, slide->DataPtr(display, 0));
    slide->DisplayVal(nullptr, &value, 0);
    EXPECT_EQ(70, Middle(Thumb(slide)));
}

TEST_F(SlideThreadTest, TheOthersKeepTheirPlaceWhenAThumbGoes) {
    const auto withThumbs = [](int32_t count) {
        TDWMultiContainer type = MakeClusterTD();
        for (int32_t i = 0; i < count; i++) type << GetFloat64TDR();
        return type.Canonical();
    };
    StdSlide *const old = AddSlide(withThumbs(3), 0), *const now = AddSlide(withThumbs(2), 100);
    for (int16_t i = 0; i < 3; i++) {
        auto* const display = AddPart<StdNumeric>(old, kNumericClass, kValueDisplayPart, {0, 0, 10, 10});
        display->partOrder = i;
        // Both slides list the same display objects. The one of order 1 is left out of the new
        // slide, which tells that it is the middle thumb that went.
        if (i != 1) ObjListInsert(&now->partsList, display, ObjList::kAtEnd);
        old->ThumbValue(old->owner->DataPtr(old, 0), i).SetDouble(i + 1);
    }
    // The link from the new slide to the old one and the mark on the owner have to be there before
    // PreserveData carries the values over.
    AddTransactInfo(now, old, kNewType);
    now->owner->objFlags |= kObjTypeChanged;
    EXPECT_EQ(0, PreserveData(vi.get()));
    const void* const value = now->owner->DataPtr(now, 0);
    EXPECT_EQ(1, now->ThumbValue(value, 0).GetDouble());
    // Taken by position alone, the second thumb would get 2, the number of the thumb that is gone.
    EXPECT_EQ(3, now->ThumbValue(value, 1).GetDouble());
}

}  // namespace
