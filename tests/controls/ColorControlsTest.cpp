/*
 * Drives the controls that have to do with colour: box, ramp, pipe and pixmap. They are built part
 * by part on a panel and used with mouse events, keys, menus and property requests. Results are
 * read from the control's data, from single screen pixels or from the events a program receives.
 * Presses that start a loop of their own need their next events in the queue, or a callback in
 * place, before they are sent.
 */
#include "AppTexts.h"
#include "actions/DragMouse.h"
#include "controls/ArrayOfClusters.h"
#include "controls/ColorBox.h"
#include "controls/ColorPanel.h"
#include "controls/Pipe.h"
#include "controls/Pixmap.h"
#include "dialogs/DialogUser.h"
#include "dialogs/Dialogs.h"
#include "graphs/ColorMarkers.h"
#include "graphs/ScaleOnPanel.h"
#include "heapobjs/Above.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/MultiCosmetic.h"
#include "heapobjs/ObjectDrawing.h"
#include "heapobjs/PropCallHelper.h"
#include "menus/MenuManager.h"
#include "panel/EventPanel.h"
#include "panel/KeyFocus.h"
#include "panel/Leaver.h"
#include "panel/ObjectClipboard.h"
#include "panel/VIWindows.h"
#include "panel/WhileMenuIsOpen.h"
#include "panelmenus/AppMenus.h"
#include "tdcore/TDArray.h"
#include "undo/Transactions.h"
#include "vi/NewVI.h"
#include "windows/EventQueue.h"
#include "windows/Input.h"

namespace {

// The using lines make the two helpers public, so that a test with another fixture can call them
// as User::AnswerNext and User::Press.
struct User : DialogUserTest {
    using DialogUserTest::AnswerNext;
    using DialogUserTest::Press;
};
class ColorControlsThreadTest : public ScaleOnPanelTest {
protected:
    static uint32_t ValueOf(BasicObject* control) {
        return uint32_t(QXDataPtr{ObjGetTDR(control), control->owner->DataPtr(control, 0)}.GetInt32());
    }
    uint32_t At(int x, int y) const { return WindowsFixture::PixelAt(window, x, y); }
    Cosmetic* AddSwatch(Grouper* control, int16_t id, Rect place) {
        auto* const part = AddPart<Cosmetic>(control, kCosmeticClass, id, place);
        part->image = GetPanelImage(kBarGlyph);
        return part;
    }
};

TEST_F(ColorControlsThreadTest, ABoxShowsItsColourAndWhatIsTransparent) {
    auto* const box = AddControl<StdColor>(panel, kColorBoxClass, GetUInt32TDR(), {0, 0, 20, 40});
    AddSwatch(box, kColorSwatchPart, {0, 0, 20, 40});
    QXDataPtr{ObjGetTDR(box), box->owner->DataPtr(box, 0)}.SetInt32(0x00FF00);
    box->objFlags |= StdColor::kAllowsTransparent;
    Open();
    EXPECT_EQ(0x00FF00u, At(20, 10));
    // One bit above the 24 bits of a colour stands for transparent. The box then shows white with
    // a black mark in it, which the two pixels below check.
    const uint32_t transparent = 0x1000000;
    void* const value = box->owner->DataPtr(box, 0);
    std::memcpy(value, &transparent, sizeof transparent);
    // The value was written straight into memory, so the control must be told to show it.
    oDisplayVal(box->owner, nullptr, value, 0);
    WindowsFixture::Pump();
    EXPECT_EQ(0xFFFFFFu, At(5, 10));
    EXPECT_EQ(0u, At(20, 10));

    PropRequest allows(GetBooleanTDR());
    constexpr uint32_t kAllows = 0x6332C04;
    // Writes false, the value that the request starts with. From then on the box may not be
    // transparent, and the value it holds at that moment becomes 0.
    allows.Write(box, {kAllows});
    EXPECT_EQ(0u, ValueOf(box));
    EXPECT_EQ(0u, box->TakeValue(GetUInt32TDR(), &transparent));  // pasted
    EXPECT_EQ(0u, ValueOf(box));
}

TEST_F(ColorControlsThreadTest, ABoxGetsTheVeryColourThatWasPicked) {
    auto* const box = AddControl<StdColor>(panel, kColorBoxClass, GetUInt32TDR(), {0, 0, 20, 40});
    AddSwatch(box, kColorSwatchPart, {0, 0, 20, 40});
    Open();
    gMenuSettings.hotMenus = false;  // the button stays down until the pointer is over the color
    // Runs once the colour menu is open, and lets the button go over a fixed place in it.
    const std::function<void()> pick = [] {
        SendButton(MenuGetWindow(MenuMgrGetMenu(kColorMenu)), ButtonRelease, 149, 72);
    };
    // The pointer ends at the same place both times. Only the depth of the box makes it a light
    // blue or white.
    for (const auto& [depth, color] : {std::pair{0, 0x00DAFFu}, {1, 0xFFFFFFu}}) {
        box->depth = depth;
        WhileMenuIsOpen(pick);
        SendButton(window, ButtonPress, 20, 10);
        WindowsFixture::Pump();
        EXPECT_EQ(color, ValueOf(box)) << depth;
    }
    // The settings are global and would otherwise stay changed for the tests that follow.
    gMenuSettings = {};
}

TEST_F(ColorControlsThreadTest, ANewElementOfAnArrayMayBeBlack) {
    constexpr Rect kCell = {0, 0, 20, 40};
    const TDImpPtr type = MakeArrayTD(1, GetUInt32TDR()).Canonical();
    auto* const array = AddControl<IndexArray>(panel, kArrayClass, type, kCell);
    AddPart<Cosmetic>(array, kCosmeticClass, kContentPart, kCell);
    auto* const box = MakeInside<StdColor>(array, kColorBoxClass, GetUInt32TDR(), kCell);
    array->element = box;
    AddSwatch(box, kColorSwatchPart, kCell);
    Open();
    gMenuSettings.hotMenus = false;  // the button stays down until the pointer is over the color
    const std::function<void()> pick = [] {
        // Lets go over black. That is also the value an element has by default, so a check for a
        // changed number would miss that something was picked.
        SendButton(MenuGetWindow(MenuMgrGetMenu(kColorMenu)), ButtonRelease, 10, 12);
    };
    WhileMenuIsOpen(pick);
    SendButton(window, ButtonPress, 20, 10);
    WindowsFixture::Pump();
    const UHandle value = *static_cast<const UHandle*>(array->owner->DataPtr(array, 0));
    ASSERT_NE(nullptr, value);
    // An array's data starts with its count, and the pick must have made the first element.
    EXPECT_EQ(1, **reinterpret_cast<const int32_t* const*>(value));
    gMenuSettings = {};
}

TEST_F(ColorControlsThreadTest, ARampHasAColourForEachNumber) {
    auto* const ramp = AddControl<StdRamp>(panel, kColorRampClass, GetFloat64TDR(), {0, 0, 100, 90});
    const Cosmetic* const swatch = AddSwatch(ramp, kColorSwatchPart, {0, 60, 20, 80});
    constexpr uint32_t kFlags = Scale::kColorScale | Scale::kHasMarkers | Scale::kAnyLabels | Scale::kAnyTicks;
    Scale* const scale = AddScale(ramp, {0, 0, 100, 50}, kFlags);
    // The markers get their room before the pointers into them are taken. Marker 0 is the upper
    // one, blue at 10, and marker 1 is red at 0.
    ASSERT_EQ(0, ScaleMarkerArrayResize(scale->map, 2));
    *ScaleMarkerValuePtr(scale, 1) = 0;
    *ScaleMarkerColorPtr(scale, 1) = 0xFF0000;
    *ScaleMarkerValuePtr(scale, 0) = 10;
    *ScaleMarkerColorPtr(scale, 0) = 0x0000FF;
    *static_cast<double*>(ramp->owner->DataPtr(ramp, 0)) = 5;
    Open();
    PropRequest color(GetUInt32TDR());
    constexpr uint32_t kValueColor = 0x633EC07;
    color.Read(ramp, {kValueColor});
    // The value 5 lies halfway between red and blue, which gives about half of each: 0x80 of red
    // and 0x7F of blue.
    EXPECT_EQ(0x80007Fu, uint32_t(color.value.GetInt32()));
    EXPECT_EQ(0x80007Fu, swatch->bgColor);

    // What is dragged from where it was can be taken back, too.
    const auto value = [&] { return *static_cast<const double*>(ramp->owner->DataPtr(ramp, 0)); };
    // A click on the swatch, which lies at (60, 0) to (80, 20), picks another number.
    ClickAt(70, 10);
    const double before = value();
    EXPECT_NE(5, before);
    SendMouse(window, ButtonPress, 70, 10);
    SendMouse(window, MotionNotify, 70, 18);
    SendMouse(window, ButtonRelease, 70, 18);
    WindowsFixture::Pump();
    EXPECT_NE(before, value());
    // Undo takes back the drag only. The value returns to what the click had set and not to the 5
    // from before it.
    EXPECT_EQ(0, UndoRedo(vi.get(), kUndo));
    EXPECT_EQ(before, value());

    // The drag of the upper marker makes another one, with a longer number.
    SendMouse(window, ButtonPress, 47, 10);
    SendMouse(window, MotionNotify, 47, 37);
    SendMouse(window, ButtonRelease, 47, 37);
    WindowsFixture::Pump();
    EXPECT_EQ(3, ScaleMarkerCount(scale));
    // The longer number makes the scale wider to its left. The ramp's bounds must follow, as a
    // click outside of them would not reach the marker.
    EXPECT_EQ(scale->bounds.left, ramp->bounds.left) << "it can be clicked";

    // The strip beside the numbers, which run from 90 up to 10.
    AddSwatch(scale, kColorRampPart, {10, 42, 90, 50});
    ClickAt(45, 50);
    // The strip runs over 80 rows for the numbers 0 to 10, so y = 50 is the middle and gives 5.
    EXPECT_EQ(5, value());
    SendMouse(window, ButtonPress, 45, 50);
    // This is 5 below the end of the strip. The value stops at the lowest number, 0, and does not
    // go below it.
    SendMouse(window, MotionNotify, 45, 95);
    SendMouse(window, ButtonRelease, 45, 95);
    WindowsFixture::Pump();
    EXPECT_EQ(0, value());

    constexpr int32_t kAddMarker = 263;
    ActionRecord record;
    record.popUp.section = -1;
    record.popUp.phase = kItemChosen;
    record.popUp.itemID = kAddMarker;
    record.where = {50, 45};
    ramp->InternalPopUp(record);
    EXPECT_EQ(4, ScaleMarkerCount(scale)) << "its menu offers markers";

    // The same click gave 5 above. The value stays 0 now because an indicator takes no clicks.
    ramp->objFlags |= kObjIndicator;
    ClickAt(45, 50);
    EXPECT_EQ(0, value()) << "an indicator shows what the program says";
}

// A click turns the flow on and off. Width and flanges depend on each other.
TEST_F(ColorControlsThreadTest, APipeShowsWhetherSomethingFlows) {
    // The piece in the middle is 60 high for a width of 30, so a unit of width takes two pixels.
    // With 9 for a flange above and below that makes the full 78.
    auto* const pipe = AddControl<MultiSegmentPipe>(panel, kPipeClass, GetBooleanTDR(), {0, 0, 78, 124});
    pipe->multiSegPipeFlange1Size = pipe->multiSegPipeFlange2Size = 9;
    pipe->multiSegPipeFlange1Depth = pipe->multiSegPipeFlange2Depth = 17;
    pipe->multiSegPipeWidth = 30;
    const struct {
        int16_t id;
        Rect place;
    } kPieces[] = {{112, {0, 0, 78, 17}}, {114, {9, 17, 69, 107}}, {112, {0, 107, 78, 124}}};
    int16_t flanges = 0;
    for (const auto& [id, place] : kPieces) {
        auto* const piece = AddPart<BigMultiCosmetic>(pipe, kBigMultiCosmeticClass, id, place);
        // Both flanges have the id 112 and are told apart by their order, 0 and 1.
        piece->partOrder = id == 112 ? flanges++ : int16_t{0};
        piece->howGrow = kStretchTop;
        piece->count = 2;
        piece->entries = new MultiCosmetic::Entry[2]();
        // Entry 0 is drawn for false, in grey, and entry 1 for true, in blue. There have to be as
        // many entries as count says.
        for (int i = 0; i < 2; i++) {
            const uint32_t color = i ? 0x0000FF : 0x808080;
            piece->entries[i] = {place, color, color, GetPanelImage(kBarGlyph)};
        }
        piece->image = piece->entries[0].image;
    }
    AddPart<Cosmetic>(pipe, kCosmeticClass, kContentPart, {0, 0, 78, 124})->objFlags |= kObjHidden;
    Open();
    EXPECT_EQ(0x808080u, At(60, 40));
    ClickAt(60, 40);
    EXPECT_EQ(0x0000FFu, At(60, 40));
    EXPECT_EQ(1, *static_cast<const uint8_t*>(pipe->owner->DataPtr(pipe, 0)));

    PropRequest number(GetUInt32TDR());
    constexpr uint32_t kSize1 = 0x311C4C00, kDepth2 = 0x311C4C03, kWidth = 0x311C4C04;
    // The pipe is 78 high. A width of 39 would fill it and leave nothing for the flanges, while 38
    // takes 76 and leaves one pixel on each side. A depth of 50 is the largest that is taken.
    const struct {
        uint32_t id;
        int32_t value;
        MgErr error;
    } kCases[] = {{kWidth, 4, kErrBadValue},   {kWidth, 39, kErrBadValue},  {kWidth, 38, kErrNone},
                  {kSize1, 501, kErrBadValue}, {kDepth2, 51, kErrBadValue}, {kDepth2, 50, kErrNone}};
    for (const auto& one : kCases) {
        number.value.SetInt32(one.value);
        number.Write(pipe, {one.id});
        EXPECT_EQ(one.error, number.error) << one.value;
    }
    // The flanges had a size of 9 and shrank to make room for the width of 38. The segment
    // therefore lies between 1 and 77, while its left edge stays at 17, the unchanged depth of the
    // first flange.
    EXPECT_EQ(1u, pipe->multiSegPipeFlange1Size);
    const Rect segment = FindPart(pipe, 114)->bounds, flange = FindPart(pipe, 112)->bounds;
    EXPECT_EQ(1, segment.top);
    EXPECT_EQ(77, segment.bottom);
    EXPECT_EQ(17, segment.left);
    EXPECT_EQ(78, flange.bottom);
}

TEST_F(ColorControlsThreadTest, APixmapIsPainted) {
    auto* const pixmap =
        AddControl<StdPixMap>(panel, kPixmapClass, MakeArrayTD(2, GetUInt8TDR()).Canonical(), {0, 0, 64, 90});
    // Each pixel of the image covers two by two on the screen, so the content of 64 by 64 shows 32
    // by 32 of them.
    pixmap->zoom = 2;
    pixmap->type = StdPixMap::kMonochrome;
    AddSwatch(pixmap, kPencilToolPart, {0, 70, 10, 80});
    AddSwatch(pixmap, kFillToolPart, {12, 70, 22, 80});
    AddSwatch(pixmap, kFilledRectangleToolPart, {24, 70, 34, 80});
    constexpr int16_t kWithoutTool = 49;
    AddSwatch(pixmap, kWithoutTool, {36, 70, 46, 80});
    AddSwatch(pixmap, kContentPart, {0, 0, 64, 64});
    Open();
    EXPECT_EQ(0xFFFFFFu, At(11, 11));
    ClickAt(10, 10);  // without a tool
    EXPECT_EQ(0xFFFFFFu, At(11, 11));
    ClickAt(75, 5);
    ClickAt(75, 41);  // beside the tools
    ClickAt(10, 10);
    EXPECT_EQ(0u, At(11, 11));
    EXPECT_EQ(0xFFFFFFu, At(13, 11));
    const UHandle value = *static_cast<const UHandle*>(pixmap->owner->DataPtr(pixmap, 0));
    // Two int32_t sizes come first, then 32 rows of 4 bytes with one bit for each pixel.
    EXPECT_EQ(8 + 32 * 4, DSGetHandleSize(value));
    // The click at (10, 10) is in row 5 and column 5, so it is the bit 0x80 >> 5 = 0x04 of the
    // first byte of that row.
    EXPECT_EQ(0x04, (*value)[8 + 5 * 4]);  // the sixth pixel of the sixth row
    pixmap->bgColor = 0xFFFFFF;
    ClickAt(10, 10);  // on its own colour the pencil wipes
    EXPECT_EQ(0, (*value)[8 + 5 * 4]);
    ClickAt(75, 17);
    ClickAt(40, 40);
    // Nothing was black when the fill began, so it runs over the whole image.
    EXPECT_EQ(0xFF, (*value)[8]);

    const auto press = [&](Point at, uint32_t modifiers) {
        WEvent down = {};
        down.what = weMouseDown;
        down.window = window;
        down.input.where = at;
        down.input.character = 1;
        down.input.modifiers = modifiers;
        WEvent up = down;
        up.what = weMouseUp;
        // The release is put into the queue before the press is sent. The press may start a loop
        // that waits for it and returns only then.
        PostEventToQueue(up, false);
        WSendEvent(&down);
        WindowsFixture::Pump();
    };
    // A double click on the tool draws a rectangle around the whole image: the first row is all
    // black, while the second has just its left edge, 0x80.
    press({29, 75}, kDoubleClick);  // the tool is used on all of it
    EXPECT_EQ(0xFF, (*value)[8]);
    EXPECT_EQ(0x80, (*value)[8 + 4]);
    // With this modifier a click takes up the colour under it and paints nothing. The foreground
    // becomes white and the image stays.
    press({10, 10}, kMenuModifier);  // inside, where it is white
    EXPECT_EQ(0xFFFFFFu, pixmap->fgColor);
    EXPECT_EQ(0x80, (*value)[8 + 4]);

    pixmap->fgColor = 0;
    ClickAt(75, 17);
    // The press is in the white inside, at pixel 29 of row 5, and the release on the black frame
    // at pixel 31. The fill goes by the press, so the inside becomes black.
    Drag(window, {10, 58}, {10, 62});  // onto the frame
    EXPECT_EQ(0xFF, (*value)[8 + 4]) << "what was pressed is filled";
}

TEST_F(ColorControlsThreadTest, PaintingKeepsAnImageOfAnotherShape) {
    auto* const pixmap =
        AddControl<StdPixMap>(panel, kPixmapClass, MakeArrayTD(2, GetUInt8TDR()).Canonical(), {0, 0, 64, 90});
    pixmap->zoom = 2;
    pixmap->type = StdPixMap::kMonochrome;
    AddSwatch(pixmap, kPencilToolPart, {0, 70, 10, 80});
    AddSwatch(pixmap, kContentPart, {0, 0, 64, 64});
    // An image of one row with five bytes: 0x0F, three of 0 and a last one of 0x80, set below. The
    // three numbers fill 12 bytes, so 0x0F becomes the first byte of the row.
    const int32_t sizes[] = {1, 5, 0x0F};
    constexpr size_t kSize = 8 + 5;
    UHandle& value = *static_cast<UHandle*>(pixmap->owner->DataPtr(pixmap, 0));
    value = DSNewHClr(kSize);
    std::memcpy(*value, sizes, sizeof sizes);
    (*value)[kSize - 1] = 0x80;
    Open();
    EXPECT_EQ(0u, At(11, 1));
    // A row on the screen holds 4 bytes, so the fifth byte goes on at the start of the second row.
    // Its 0x80 is the black pixel there.
    EXPECT_EQ(0u, At(1, 3));
    EXPECT_EQ(0xFFFFFFu, At(3, 3));
    ClickAt(75, 5);
    ClickAt(10, 10);
    // The first stroke brings the image into the shape of the area, 32 rows of 4 bytes. What was
    // seen before has to stay in its place: 0x0F in the first row, 0x80 in the second.
    EXPECT_EQ(8 + 32 * 4, DSGetHandleSize(value));
    EXPECT_EQ(0x0F, (*value)[8]);
    EXPECT_EQ(0x80, (*value)[8 + 4]);
}

TEST_F(ColorControlsThreadTest, PaintingLeavesOtherPixelsAsTheyAre) {
    auto* const pixmap =
        AddControl<StdPixMap>(panel, kPixmapClass, MakeArrayTD(2, GetUInt8TDR()).Canonical(), {0, 0, 64, 90});
    pixmap->zoom = 2;
    pixmap->type = StdPixMap::k256Colors;
    AddSwatch(pixmap, kPencilToolPart, {0, 70, 10, 80});
    AddSwatch(pixmap, kContentPart, {0, 0, 64, 64});
    // The two sizes of 32 as little-endian int32_t, followed by one byte for each pixel.
    std::string bytes = {32, 0, 0, 0, 32, 0, 0, 0};
    for (int i = 0; i < 32 * 32; i++) bytes += char(i);  // each colour
    UHandle& value = *static_cast<UHandle*>(pixmap->owner->DataPtr(pixmap, 0));
    value = DSNewHClr(bytes.size());
    std::memcpy(*value, bytes.data(), bytes.size());
    Open();
    ClickAt(75, 5);
    ClickAt(10, 10);
    // Row 5, column 5 behind the 8 bytes of the sizes, which is byte 173.
    constexpr size_t kPainted = 8 + 5 * 32 + 5;
    EXPECT_NE(bytes[kPainted], char((*value)[kPainted]));
    // Takes over the one painted byte, so that the comparison of everything fails if any other
    // byte has changed.
    bytes[kPainted] = char((*value)[kPainted]);
    EXPECT_EQ(bytes, std::string(reinterpret_cast<const char*>(*value), size_t(DSGetHandleSize(value))));
}

TEST_F(ColorControlsThreadTest, AnAreaOfAPixmapMovesWithTheMouseAndByKeys) {
    auto* const pixmap =
        AddControl<StdPixMap>(panel, kPixmapClass, MakeArrayTD(2, GetUInt8TDR()).Canonical(), {0, 0, 64, 90});
    pixmap->zoom = 2;
    pixmap->type = StdPixMap::kMonochrome;
    pixmap->bgColor = 0xFFFFFF;
    AddSwatch(pixmap, kPencilToolPart, {0, 70, 10, 80});
    AddSwatch(pixmap, kSelectToolPart, {12, 70, 22, 80});
    AddSwatch(pixmap, kTextToolPart, {24, 70, 34, 80});
    AddSwatch(pixmap, kContentPart, {0, 0, 64, 64});
    Open();
    const auto row = [&](int32_t at) {  // its first eight pixels
        return (*static_cast<const UHandle*>(pixmap->owner->DataPtr(pixmap, 0)))[0][8 + at * 4];
    };
    // Move and release wait in the queue before the press is sent, as the loop that the press
    // starts takes them from there.
    const auto drag = [&](Point from, Point to, uint32_t modifiers = 0) {
        WEvent up = {};
        up.what = weMouseUp;
        up.input.modifiers = modifiers;
        up.window = window;
        up.input.where = to;
        WEvent move = up;
        move.what = weMouseMove;
        PostEventToQueue(move, false);
        PostEventToQueue(up, false);
        WEvent down = up;
        down.what = weMouseDown;
        down.input.where = from;
        down.input.character = 1;
        WSendEvent(&down);
        WindowsFixture::Pump();
    };
    ClickAt(75, 5);
    ClickAt(2, 2);  // the second pixel of the second row
    ASSERT_EQ(0x40, row(1));
    ClickAt(75, 17);
    // Selects the corner that holds the black pixel. The next drag starts inside of it and
    // therefore moves it.
    drag({0, 0}, {5, 5});
    EXPECT_EQ(0x40, row(1)) << "nothing moves yet";
    // Four pixels on the screen are two of the image each way: the black one goes from row 1,
    // column 1 to row 3, column 3, and 0x40 becomes 0x10.
    drag({2, 2}, {6, 6});
    EXPECT_EQ(0, row(1));
    EXPECT_EQ(0x10, row(3));
    const auto press = [&](uint16_t key) {
        WEvent event = {};
        event.what = weKey;
        event.window = window;
        event.input.virtualKey = key;
        HandlePanelKey(event, pixmap->heap);
    };
    press(vkRight);
    EXPECT_EQ(0x08, row(3));
    // The way is one pixel down and two to the right. Shift keeps the longer direction only, so
    // 0x08 becomes 0x02 and the row stays the same.
    drag({6, 8}, {8, 12}, kShiftModifier);
    EXPECT_EQ(0x02, row(3)) << "along one axis";
    press(vkDelete);
    EXPECT_EQ(0, row(3));
    drag({0, 0}, {6, 20}, kShiftModifier);
    // Shift also keeps a new selection square. It is as wide as the 6 rows of the drag, so its
    // frame must not reach the columns from 12 on.
    for (int x = 12; x < 20; x++) EXPECT_EQ(0xFFFFFFu, At(x, 0)) << "it is a square";

    // Two rows of three black pixels, which arrive as 0xE0 in the first two rows of the image when
    // pasted.
    auto* const black = AddToPane<Cosmetic>(panel->GetPane(), kCosmeticClass, {70, 0, 72, 3});
    black->image = GetPanelImage(kBarGlyph);
    HeapExtension(panel->heap)->selection = NewObjList(panel->heap, 0);
    ASSERT_EQ(0, ObjListInsert(&HeapExtension(panel->heap)->selection, black, 0));
    CopySelectionToClipboard(panel->heap, kCopyCommand);
    press(vkPaste);
    EXPECT_EQ(0xE0, row(0)) << "it is in the corner, and selected";
    EXPECT_EQ(0xE0, row(1));
    EXPECT_EQ(0, row(2));
    press(vkDown);
    EXPECT_EQ(0, row(0));
    // One step down moves rows 0 and 1 to rows 1 and 2, which empties the first.
    EXPECT_EQ(0xE0, row(2));
    press(vkDelete);
    // The clipboard does not belong to the panel, so the test empties it itself.
    SetClipboardKind(kNothingCopied);
    DisposeClipboardVI();

    ClickAt(75, 29);
    ClickAt(2, 31);
    // Looks for something that is not white in one column of the screen, within the rows where the
    // caret can stand.
    const auto caretAt = [&](int x) {
        for (int y = 2; y < 32; y++)
            if (At(x, y) != 0xFFFFFF) return true;
        return false;
    };
    EXPECT_TRUE(caretAt(2));
    WEvent letter = {};
    letter.what = weKey;
    letter.window = window;
    letter.input.virtualKey = vkAscii;
    for (const auto& [code, character] : {std::pair(vkAscii, int{'H'}), {vk2ByteChar, 0xA4C3}}) {  // an a with two dots
        letter.input.virtualKey = uint16_t(code);
        letter.input.character = uint32_t(character);
        HandlePanelKey(letter, pixmap->heap);
        // Collects the first byte of the rows. It stays 0 only when nothing was drawn in the first
        // eight columns.
        uint32_t ink = 0;
        for (int32_t i = 0; i < 32; i++) ink |= row(i);
        EXPECT_NE(0u, ink) << "the letter is drawn into the image";
        press(vkDelete);
        // Deleting takes the letter out again without a trace, so each character starts on an
        // empty image.
        for (int32_t i = 0; i < 32; i++) EXPECT_EQ(0, row(i)) << i;
    }
    letter.input.modifiers = kMenuModifier;
    HandlePanelKey(letter, pixmap->heap);
    for (int32_t i = 0; i < 32; i++) EXPECT_EQ(0, row(i)) << "a shortcut writes no letter: " << i;
    const auto firstInk = [&] {
        for (int32_t i = 0; i < 32; i++)
            if (row(i)) return i;
        return 32;
    };
    Key(XK_H);
    const int32_t first = firstInk();
    EXPECT_NE(0, row(14)) << "it stands on the pressed row";
    // The click at y = 31 was in row 15 of the image. A letter without a descender has ink above
    // that row and none from 16 on.
    for (int32_t i = 16; i < 32; i++) EXPECT_EQ(0, row(i)) << i;
    press(vkDelete);
    Key(XK_Return);
    Key(XK_H);
    EXPECT_LT(first, firstInk()) << "Return begins a line";

    ClickAt(75, 17);
    drag({40, 40}, {50, 50});
    const uint32_t dash = At(44, 40);
    // The dashes of the selection change their places with time, so the colour at one point of the
    // frame must change if only one waits.
    EXPECT_TRUE(WindowsFixture::PumpUntil([&] { return At(44, 40) != dash; })) << "the frame moves along";
    drag({44, 44}, {46, 46});
    ClickAt(75, 5);
    // Paints row 30, pixel 1 with the pencil while the selection of before would still be there.
    // The drag after it starts where that selection was, and the new pixel has to outlive it.
    ClickAt(2, 60);
    ClickAt(75, 17);
    drag({46, 46}, {48, 48});
    EXPECT_TRUE(row(30) & 0x40) << "another tool has ended the selection";
}

using PixmapEventsThreadTest = EventPanelTest;

TEST_F(PixmapEventsThreadTest, ProgramsHearOfTheWholeStroke) {
    auto* const panel = static_cast<SuperCluster*>(HeapExtension(Panel())->root);
    auto* const pixmap =
        AddControl<StdPixMap>(panel, kPixmapClass, MakeArrayTD(2, GetUInt8TDR()).Canonical(), {0, 100, 64, 190});
    pixmap->zoom = 2;
    pixmap->type = StdPixMap::kMonochrome;
    pixmap->bgColor = 0xFFFFFF;
    const struct {
        int16_t id;
        Rect place;
    } kParts[] = {
        {kPencilToolPart, {0, 170, 10, 180}}, {kSelectToolPart, {12, 170, 22, 180}}, {kContentPart, {0, 100, 64, 164}}};
    for (const auto& [id, place] : kParts) AddPart<Cosmetic>(pixmap, kCosmeticClass, id, place);
    // The program is told when the value of this pixmap changes, and each event brings the value
    // from before and the one after.
    EventStructure events(Header(), {{1, 0, kValueChangeEvent, kOfControl, pixmap->uid}});
    const auto row = [&](const void* value) {  // the first eight pixels of the first row
        const UHandle image = *static_cast<const UHandle*>(value);
        return image ? (*image)[8] : 0;
    };
    const auto drag = [&](int from, int to) {
        SendMouse(window, ButtonPress, from, 1);
        SendMouse(window, MotionNotify, to, 1);
        SendMouse(window, ButtonRelease, to, 1);
        WindowsFixture::Pump();
    };
    const auto expect = [&](int before, int now) {
        ASSERT_EQ(1, events.Take());
        EXPECT_EQ(before, row(events.Event<ValueChangedD>().oldValue));
        EXPECT_EQ(now, row(events.Event<ValueChangedD>().newValue));
        events.Done();
    };
    ::Click(window, 175, 5);
    // The content starts at column 100, so the press is on pixel 0 and the move ends on pixel 3.
    // The press paints 0x80, the move fills up to 0xF0, and each is an event of its own.
    drag(101, 107);
    expect(0, 0x80);
    expect(0x80, 0xF0);
    EXPECT_EQ(-43, events.Take());

    // A stroke whose control goes has no end. The next one is told nevertheless.
    NewDoEventContext context;
    ActionRecord record;
    panel->Mouse({kPressTool, {1, 109}, 0}, context.First(), record);
    // Press and move go to the panel by hand and the release is left out, as when the control
    // disappears in the middle of a stroke. The press paints pixel 4, which makes 0xF8, and the
    // move paints pixel 5.
    for (const int32_t event : {weMouseDown, weMouseMove}) {
        record.event.what = event;
        record.where = {1, int16_t(event == weMouseDown ? 109 : 111)};
        panel->Doit(context.First(), kTrackAction, record);
    }
    expect(0xF0, 0xF8);
    drag(113, 115);
    // The old value has pixel 5 in it, though no event told of that pixel. The new stroke thus
    // starts from the image as it is.
    expect(0xFC, 0xFE);
    expect(0xFE, 0xFF);

    ::Click(window, 175, 17);
    Drag(window, {1, 101}, {3, 117});  // selects the row
    Drag(window, {1, 103}, {5, 103});  // moves it to the right, and then below
    // Selecting changes no value and is not told. The move to the right turns 0xFF into 0x1F, and
    // the one below takes the rest out of the first row.
    expect(0xFF, 0x1F);
    expect(0x1F, 0);
    EXPECT_EQ(-43, events.Take());
    EndProgram();
}

TEST_F(ColorControlsThreadTest, ThePanelMayGoWhenAPixmapGetsTheKeys) {
    auto* const pixmap =
        AddControl<StdPixMap>(panel, kPixmapClass, MakeArrayTD(2, GetUInt8TDR()).Canonical(), {0, 0, 64, 90});
    pixmap->zoom = 2;
    AddSwatch(pixmap, kSelectToolPart, {12, 70, 22, 80});
    AddSwatch(pixmap, kContentPart, {0, 0, 64, 64});
    auto* const leaver = AddControl<Leaver>(panel, kLeaverClass, GetStringTDR(), {70, 10, 80, 20});
    Open();
    ClickAt(75, 17);
    EXPECT_EQ(0, SetKeyFocus(panel->heap, leaver, 0, nullptr));
    // Set only after the other control has the focus. When the pixmap then takes the keys, the
    // focus leaves that control and the panel is destroyed in the middle of the click.
    gOnLeave = [this] { vi.reset(); };
    SendButton(window, ButtonPress, 2, 2);
    SendButton(window, ButtonRelease, 20, 20);
    WindowsFixture::Pump();
    EXPECT_EQ(nullptr, vi);
}

TEST_F(ColorControlsThreadTest, ANewPixmapIsWhite) {
    auto* const pixmap = AddControl<StdPixMap>(panel, kPixmapClass, GetBooleanTDR(), {});
    // The control was made for a Boolean. Init has to give it the type it needs, an array of two
    // dimensions, and returns the object itself when that worked.
    ASSERT_EQ(pixmap, pixmap->Init({}, 0));
    EXPECT_EQ(1, pixmap->zoom);
    EXPECT_EQ(uint32_t{StdPixMap::kMonochrome}, pixmap->type);
    EXPECT_EQ(2u, ObjGetTDR(pixmap).NumDims());
}

TEST_F(ColorControlsThreadTest, WhoEditsAPanelChoosesWhatPixmapsLookLike) {
    const AppTexts texts;
    auto* const pixmap =
        AddControl<StdPixMap>(panel, kPixmapClass, MakeArrayTD(2, GetUInt8TDR()).Canonical(), {0, 0, 34, 60});
    pixmap->zoom = 1;
    pixmap->type = StdPixMap::k256Colors;
    AddSwatch(pixmap, kFillToolPart, {0, 40, 10, 50});
    AddSwatch(pixmap, kSelectToolPart, {12, 40, 22, 50});
    AddSwatch(pixmap, kTextToolPart, {24, 40, 34, 50});
    Cosmetic* const area = AddSwatch(pixmap, kContentPart, {1, 1, 33, 33});
    // Ties the area to the right and lower edge of the frame, so that both grow together when the
    // zoom changes.
    area->masterPart = kFramePart;
    area->howGrow = kStretchRight | kStretchBottom;
    const Cosmetic* const frame = AddSwatch(pixmap, kFramePart, {0, 0, 34, 34});
    Open();
    ClickAt(45, 5);
    ClickAt(10, 10);  // all of it is black now
    const auto size = [&] { return DSGetHandleSize(*static_cast<const UHandle*>(pixmap->owner->DataPtr(pixmap, 0))); };
    // With 256 colours a pixel takes a whole byte, which makes 1032 bytes with the sizes.
    EXPECT_EQ(8 + 32 * 32, size());

    // Moves the pointer over the image without a press and reads the cursor that the control asks
    // for. It depends on the chosen tool and on the modifier that takes up a colour.
    const auto pointer = [&](uint32_t modifiers) {
        NewDoEventContext context;
        ActionRecord record;
        panel->Mouse({kOtherTool, {10, 10}, modifiers}, context.First(), record);
        return record.cursor;
    };
    EXPECT_EQ(10, pointer(0));
    EXPECT_EQ(8, pointer(kMenuModifier));
    ClickAt(45, 17);
    EXPECT_EQ(20, pointer(0));

    const auto choose = [&](int32_t item) {
        ActionRecord record;
        record.popUp.phase = kItemChosen;
        record.popUp.section = -2;
        record.popUp.itemID = item;
        NewDoEventContext context;
        // The way from the panel to the pixmap must be known before Doit can follow it there.
        EXPECT_TRUE(ObjBuildDoitPath(pixmap));
        return panel->Doit(context.First(), kPopUpAction, record);
    };
    constexpr int32_t kActualSize = 111, kEnlarged = 112, kBlackAndWhite = 136;
    choose(kEnlarged);
    EXPECT_EQ(6, pixmap->zoom);
    // At a zoom of 6 each of the 32 pixels takes 5 more than before, so area and frame grow by
    // 160.
    EXPECT_EQ(34 + 160, frame->bounds.right);
    EXPECT_EQ(33 + 160, area->bounds.bottom);
    choose(kActualSize);
    EXPECT_EQ(34, frame->bounds.bottom);
    choose(kBlackAndWhite);
    // The image is converted to one bit for each pixel, 4 bytes in a row, and what was black stays
    // black.
    EXPECT_EQ(8 + 32 * 4, size());
    EXPECT_EQ(0u, At(20, 20)) << "the picture stays";

    // Has to be in place before the double click on the text tool below, which opens the dialog
    // that it answers.
    User::AnswerNext(window, [](WindHandle dialog) {
        WindowsFixture::PumpUntil([dialog] { return WIsActive(dialog); });
        constexpr int32_t kUnderlined = 11;
        Rect r;
        DlgGetItemRect(HeapFromWindow(dialog), kUnderlined, &r, 0);
        // Clicks near the left end of the item, halfway down, and Return then accepts the dialog.
        Click(dialog, r.left + 8, (r.top + r.bottom) / 2);
        WindowsFixture::Pump();
        User::Press(dialog, vkReturn);
    });
    WEvent press = {};
    press.what = weMouseDown;
    press.window = window;
    press.input.where = {29, 45};
    press.input.character = 1;
    press.input.modifiers = kDoubleClick;
    WSendEvent(&press);
    WindowsFixture::Pump();
    ASSERT_NE(nullptr, pixmap->textRec);
    uint16_t style = 0;
    TGetFontInfo(TGetFont(pixmap->textRec), nullptr, nullptr, &style, nullptr);
    EXPECT_TRUE(style & kUnderline);

    BaseMenu* menu = nullptr;
    constexpr int32_t kAnyMenu = 109;
    ASSERT_EQ(0, NewListMenu(&menu, nullptr, kAnyMenu));
    ActionRecord record;
    record.popUp.menus[0] = menu;
    pixmap->InternalPopUp(record);
    ASSERT_EQ(4, MenuCountItems(menu));
    EXPECT_TRUE(MenuGetItem(MenuGetItem(menu, 2)->GetSubMenu(), 1)->IsChecked());
    // The menu is used a second time, so it is emptied first. The next count then covers only what
    // the control offers while a program runs.
    MenuDeleteAllItems(menu);
    record.popUp.phase = kBuildMenuForRunning;
    record.partID = kTextToolPart;
    pixmap->InternalPopUp(record);
    EXPECT_EQ(2, MenuCountItems(menu)) << "the font is the user's choice, too";
    DisposeMenu(menu);
}

}  // namespace
