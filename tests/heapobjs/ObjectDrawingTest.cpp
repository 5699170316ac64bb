/*
 * Draws small panels into real windows and checks the pixels that come out. The fixture builds a
 * panel holding one control with a solid black part. The tests change flags, bounds, links or
 * images, ask for an update and let Pump() bring it to the window. Then they read single pixels
 * back, or look at gDrawn, which BlackPart raises whenever it is drawn. The order matters: a
 * change that was neither announced by an update nor pumped need not be in the window yet when
 * PixelAt() reads it. The last tests check the canvas colour, drawing states and colour lists
 * without opening a window.
 */
#include "heapobjs/ObjectDrawing.h"

#include <cstring>
#include <memory>

#include "DebugCapture.h"
#include "QXManager/Colors.h"
#include "QXManager/Pens.h"
#include "actions/PanelClick.h"
#include "controls/TypeDef.h"
#include "heapobjs/Cosmetic.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/PropCallHelper.h"
#include "linker/Above.h"
#include "linker/VILinkObj.h"
#include "mgcore/MemoryManager.h"
#include "panel/PanelOfVI.h"
#include "panel/PanelOpening.h"
#include "protocols/FPObserver.h"
#include "protocols/PanelNotices.h"
#include "qxrt/Images.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDCluster.h"
#include "vi/VIFactory.h"
#include "vi/VIKinds.h"

namespace {

int gDrawn;  // how many of these
// Fills its whole bounds with colour 0, so a pixel that reads as 0 was painted at full strength,
// and a paler or missing one shows what greying did.
struct BlackPart final : Part {
    void Draw(void*, int32_t) override {
        gDrawn++;
        const PenScope pen;
        DSelectNormPen(0, 0);
        DPaintRect(&bounds);
    }
};
constexpr int32_t kBlackClass = 396;
// The registration ties the class id to BlackPart as a descendant of kPartClass. As a
// namespace-scope object it is made before the tests run, so AddPart() can create the class by id.
HeapClassRegistration<BlackPart> gBlackClass(kBlackClass, "Black", kPartClass, "COSM");

// Answers a new value by asking for an update of itself and reporting that it was redrawn. The
// drawing proper is left to its parts, which is what lets a test count it through gDrawn.
struct ValueControl final : DDO {
    uint32_t DisplayVal(const void*, const void*, int32_t) override {
        oUpdate(this, 2);
        return kReplyRedrawn;
    }
};
constexpr int32_t kValueClass = 401;
HeapClassRegistration<ValueControl> gValueClass(kValueClass, "Value", kDDOClass, "DDO ");

// The members build on each other and are initialised in the order of their declaration: the panel
// needs vi, the control needs the panel's pane, and the part needs the control. Rectangles are
// top, left, bottom, right, so control and part both cover rows and columns 10 to 19.
struct PanelDrawingTest : WindowsFixture {
    std::unique_ptr<VirtualInstrument> vi{CreateVI(kStandardVI, {}, nullptr)};
    SuperCluster* panel = MakeFullPanel(*vi);
    DDO* control = AddToPane<DDO>(panel->GetPane(), kDDOClass, {10, 10, 20, 20});
    Part* part = AddPart<BlackPart>(control, kBlackClass, kFramePart, {10, 10, 20, 20});
};

// It fades, or loses every other pixel where fading takes too long.
TEST_F(PanelDrawingTest, AGreyedControlIsPaler) {
    ASSERT_TRUE(OpenFrontPanel(vi.get(), true));
    const WindHandle window = HeapGetWindow(vi->GetFPHeap());
    // Pumps first, so that drawing still waiting is in the window before the count. A pixel counts
    // when it is exactly 0, which makes 100 the most for the 10 by 10 square.
    const auto blackPixels = [&] {
        Pump();
        int black = 0;
        for (int y = 10; y < 20; y++)
            for (int x = 10; x < 20; x++) black += !PixelAt(window, x, y);
        return black;
    };
    EXPECT_EQ(100, blackPixels());
    control->objFlags |= kObjGreyed;
    oUpdate(control, 2);
    // An upper limit suits both ways of greying: a fade leaves no pixel at 0, and dropping every
    // other pixel leaves 50 of the 100.
    EXPECT_GE(50, blackPixels());
}
TEST_F(PanelDrawingTest, WhatLiesInSeveralPartsIsGreyedOnce) {
    AddPart<BlackPart>(control, kBlackClass, kLabelPart, {14, 14, 22, 18});  // and reaches beyond the frame
    // The label reaches down to row 21, two rows below the frame, so the control has to grow to
    // enclose it.
    control->bounds.bottom = 22;
    control->objFlags |= kObjGreyed;
    ASSERT_TRUE(OpenFrontPanel(vi.get(), true));
    const WindHandle window = HeapGetWindow(vi->GetFPHeap());
    Pump();
    const uint32_t inFrame = PixelAt(window, 10, 10);
    // With every other pixel dropped, one of two neighbours may still be black, so the sum is what
    // must differ from 0. It is 0 only if both were drawn at full strength.
    EXPECT_NE(0u, inFrame + PixelAt(window, 11, 10));
    // The points compared all have an even x + y (20, 32 and 36), so a pattern of alternating
    // pixels treats them alike. Where frame and label overlap, greying each part separately would
    // fade the pixel twice and make it differ from inFrame.
    EXPECT_EQ(inFrame, PixelAt(window, 16, 16)) << "in both";
    EXPECT_EQ(inFrame, PixelAt(window, 16, 20)) << "in the label alone";
}

TEST_F(PanelDrawingTest, AControlWhoseTypeDefinitionIsBrokenLooksGreyedAndSoDoTheTextsOfADisabledOne) {
    constexpr Rect kPlace = {40, 10, 50, 20};
    auto* const defined = AddToPane<TypeDef>(panel->GetPane(), kTypeDefClass, kPlace);
    AddPart<BlackPart>(defined, kBlackClass, kLabelPart, kPlace);
    // The inner control lies in rows 60 to 69, away from the rows 40 to 49 that are counted. What
    // changes there is the label of the outer control alone.
    DDO* const inner = AddPart<DDO>(defined, kDDOClass, kTypeDefControlPart, {60, 10, 70, 20});
    VirtualInstrument definition(kControlVI, LinkIdentity());
    MgErr err;
    CreateVILinkObj(&err, definition, kControlLink, {}, nullptr);
    ASSERT_EQ(0, err);
    SetTypeDefinition(*defined, &definition);
    ASSERT_TRUE(OpenFrontPanel(vi.get(), true));
    const WindHandle window = HeapGetWindow(vi->GetFPHeap());
    const auto blackPixels = [&] {
        Pump();
        int black = 0;
        for (int y = 40; y < 50; y++)
            for (int x = 10; x < 20; x++) black += !PixelAt(window, x, y);
        return black;
    };
    EXPECT_EQ(100, blackPixels());
    // The flag is set on the inner control, yet it is the outer one's label that must turn pale.
    inner->objFlags |= kObjGreyed;
    oUpdate(defined, 0);
    EXPECT_GE(50, blackPixels());
    // The count has to return to 100 first; otherwise the last check could pass on greying left
    // over from the flag instead of on the broken definition.
    inner->objFlags &= ~kObjGreyed;
    oUpdate(defined, 0);
    EXPECT_EQ(100, blackPixels());
    // No flag of either control changes this time. The definition gets its error flag first, and
    // its link object tests for it afterwards, before the update is drawn.
    definition.flags |= viHasErrors;
    definition.linkObj->TestBroken();
    oUpdate(defined, 0);
    EXPECT_GE(50, blackPixels());
    // The definition is a local and is destroyed before the fixture's vi, whose control still
    // refers to it, so its links are removed while both exist.
    RemoveLinkObjsOf(definition);
}

TEST_F(PanelDrawingTest, PanelsThatFollowTheScreenAreDrawnAfterwards) {
    constexpr uint16_t kFollowsScreen = 0x400;
    vi->windowFlags |= kFollowsScreen;
    Rect screen;
    WGetScreenRect({0, 0}, &screen);
    OHExtension& extension = *HeapExtension(vi->GetFPHeap());
    extension.origin = {60, 60};
    // The recorded screen is in turn smaller than the present one, one pixel off either way, equal
    // and larger. After each opening, the pixel at 15, 15 in the middle of the control must be
    // black.
    for (const int16_t more : {-300, -1, 0, 1, 300}) {
        extension.screenRes = {int16_t(screen.bottom + more), int16_t(screen.right + more)};
        ASSERT_TRUE(OpenFrontPanel(vi.get(), true));
        Pump();
        const WindHandle window = HeapGetWindow(vi->GetFPHeap());
        EXPECT_EQ(0u, PixelAt(window, 15, 15)) << more;
        ClosePanel(vi->GetFPHeap());
        // Lets the closing be dealt with before the next round opens the same panel again.
        Pump();
    }
}

TEST_F(PanelDrawingTest, OnlyWhatLiesInTheUpdateIsDrawn) {
    for (int16_t i = 2; i < 6; i++) {
        // Four more controls at left edges 60, 90, 120 and 150, clear of the fixture's own at 10.
        // A redraw of the whole panel would therefore draw five parts.
        const Rect place = {10, int16_t(i * 30), 20, int16_t(i * 30 + 10)};
        AddPart<BlackPart>(AddToPane<DDO>(panel->GetPane(), kDDOClass, place), kBlackClass, kFramePart, place);
    }
    ASSERT_TRUE(OpenFrontPanel(vi.get(), true));
    Pump();
    // The opening has drawn the parts already, so the count starts again here.
    gDrawn = 0;
    oUpdate(control, 2);
    Pump();
    EXPECT_EQ(1, gDrawn);
}

TEST_F(PanelDrawingTest, ANewValueIsDrawnAtOnceWithWhatLiesThere) {
    constexpr Rect kPlace = {40, 10, 50, 20};
    auto* const shown = AddToPane<ValueControl>(panel->GetPane(), kValueClass, kPlace);
    AddPart<BlackPart>(shown, kBlackClass, kFramePart, kPlace);
    ASSERT_TRUE(OpenFrontPanel(vi.get(), true));
    const WindHandle window = HeapGetWindow(vi->GetFPHeap());
    const int32_t value = 0;
    // Counts the parts drawn by oDisplayVal() itself. Pump() first gets rid of older updates, and
    // the false from WUpdateAll() shows that the drawing wasn't merely put off until later.
    const auto drawnAtOnce = [&] {
        Pump();
        gDrawn = 0;
        oDisplayVal(shown, nullptr, &value, 0);
        EXPECT_FALSE(WUpdateAll()) << "nothing is left to draw";
        return gDrawn;
    };
    EXPECT_EQ(1, drawnAtOnce());
    WSetMinimized(window, true);
    EXPECT_EQ(1, drawnAtOnce()) << "no window manager has hidden it";
    // Points are vertical first, so this moves the control down to rows 35 to 44. It now overlaps
    // rows 40 to 44 of the shown one, and a new value there has to draw both parts.
    control->OffsetBy({25, 0});
    oUpdate(control, 2);
    EXPECT_EQ(2, drawnAtOnce());
    // Row 37 belongs to the moved control alone, above the place of the shown one.
    EXPECT_EQ(0u, PixelAt(window, 15, 37)) << "where it has moved to";

    ASSERT_TRUE(EnsureOwnObserver(*vi));
    SetAlertString(*vi, "lies over it");
    Pump();
    oDisplayVal(shown, nullptr, &value, 0);
    // True means that something was still waiting: with a notice over the panel the value isn't
    // drawn on its own at once but left to the next update.
    EXPECT_TRUE(WUpdateAll()) << "with the notice";
    RemoveObservers(*vi);
}

TEST_F(PanelDrawingTest, ANumberLooksAsAfterAnUpdateOfThePanel) {
    ASSERT_TRUE(WStartUserInterface());
    ASSERT_EQ(0, NewTypeManager());
    {
        StandardVI numbers{LinkIdentity()};
        SetPanelTypes(numbers, {GetInt32TDR()});
        ObjectHeap* const heap = LoadPanelOf(numbers, 1);
        ASSERT_TRUE(OpenFrontPanel(&numbers, true));
        Pump();
        const WindHandle window = HeapGetWindow(heap);
        // Turns the top left 110 by 32 pixels into a string of 3520 characters, so two looks can
        // be compared as a whole. The threshold is numeric over the whole pixel value, so the
        // highest colour byte decides first.
        const auto look = [&] {
            std::string dark;
            for (int y = 0; y < 32; y++)
                for (int x = 0; x < 110; x++) dark += PixelAt(window, x, y) < 0x808080 ? '#' : '.';
            return dark;
        };
        BasicObject* const controller = HeapUIDToObj(heap, 10);
        auto* const value = static_cast<int32_t*>(controller->DataPtr(nullptr, 0));
        // The order of the numbers matters: eight wide digits come first, then a single one.
        // Remains of the 8s would still be in the look taken right after oDisplayVal(), but not in
        // the one after the panel is redrawn.
        for (const int32_t number : {88888888, 7}) {  // the old text goes
            *value = number;
            oDisplayVal(controller, nullptr, value, 0);
            EXPECT_FALSE(WUpdateAll());
            // Taken before the window is invalidated, so it shows what drawing the value by itself
            // has left there.
            const std::string alone = look();
            EXPECT_NE(std::string::npos, alone.find('#'));
            WInvalRect(window, nullptr);
            Pump();
            EXPECT_EQ(look(), alone) << number;
        }
    }
    DisposeTypeManager();
}

// The left half of the pane is blue, the right one red.
TEST_F(PanelDrawingTest, APaneShowsItsImageBehindAllItsObjects) {
    constexpr uint32_t kBlue = 0x0000FF, kRed = 0xFF0000;
    Pane* const pane = panel->GetPane();
    AddPart<Cosmetic>(pane, kCosmeticClass, kContentPart, {0, 0, 100, 200});
    ASSERT_TRUE(OpenFrontPanel(vi.get(), true));
    const WindHandle window = HeapGetWindow(vi->GetFPHeap());
    {
        const WSetupScope setup(window);
        // The image is 20 wide and 10 high while the content is 200 by 100, so it is stretched
        // tenfold and its colour border at column 10 appears at column 100 of the window.
        const Rect all = {0, 0, 10, 20}, right = {0, 10, 10, 20};
        ASSERT_EQ(0, ICreatePixmap(window, &all, 0, &pane->image, 0));
        IPortSave port;
        IOpen(pane->image, &port);
        const PenScope pen;
        // Blue goes over everything and red then over the right half; the other way round blue
        // would cover both.
        for (const auto& [place, color] : {std::pair{all, kBlue}, {right, kRed}}) {
            DSelectNormPen(color, 0);
            DPaintRect(&place);
        }
        IClose(pane->image, &port);
    }
    // The image was put straight into the pane's field, which draws nothing, so the window has to
    // be told.
    WInvalRect(window, nullptr);
    Pump();
    EXPECT_EQ(kBlue, PixelAt(window, 50, 50));
    EXPECT_EQ(kRed, PixelAt(window, 150, 50));

    // Behind a control that lets it through, and between the pixels of one that is disabled.
    control->objFlags |= kObjGreyed;
    // The move puts the control at rows 50 to 59 and columns 95 to 104, across the colour border,
    // with five columns on either side.
    control->OffsetBy({40, 85});
    oUpdate(control, 2);
    Pump();
    int blue = 0, red = 0, black = 0;
    for (int y = 50; y < 60; y++) {
        for (int x = 95; x < 105; x++) {
            const uint32_t pixel = PixelAt(window, x, y);
            // The comparisons are exact, so a blended colour would fall into none of the three
            // counts. Of the 100 pixels, 50 stay black, and the other 50 let the image through,
            // half on each side of the border.
            blue += pixel == kBlue;
            red += pixel == kRed;
            black += !pixel;
        }
    }
    EXPECT_EQ(25, blue);
    EXPECT_EQ(25, red);
    EXPECT_EQ(50, black);

    // Files may say anything of how large something is.
    constexpr uint32_t kTiles = 2 << 15;
    pane->paneFlags |= kTiles;
    // These bounds are 65535 wide and high, more than an int16_t can hold, so a size worked out in
    // 16 bits would overflow.
    pane->bounds = part->bounds = {-32768, -32768, 32767, 32767};
    oUpdate(control, 2);
    WInvalRect(window, nullptr);
    Pump();
    // Black is 0, so the two pixels combined give pure blue if one is black and the other blue.
    // The next check rules out that both are blue.
    EXPECT_EQ(kBlue, PixelAt(window, 5, 5) | PixelAt(window, 6, 5)) << "one of them is black";
    EXPECT_NE(PixelAt(window, 5, 5), PixelAt(window, 6, 5));

    const TDImpPtr bytes = MakeArrayTD(1, GetUInt8TDR()), colors = MakeArrayTD(1, GetUInt32TDR()),
                   place = (MakeClusterTD() << GetInt16TDR() << GetInt16TDR() << GetInt16TDR() << GetInt16TDR())
                               .Canonical();
    PropRequest picture(
        (MakeClusterTD() << GetInt32TDR() << GetInt32TDR() << bytes << bytes << colors << place).Canonical());
    picture.Read(pane, {0x1816680B});
    // The pane is left without an image, so the one found after Write() was made from the picture
    // that was read. The exchange also keeps the pane from holding an id that has been released.
    IRelease(std::exchange(pane->image, 0));
    picture.Write(pane, {0x1816680B});
    const int32_t first = pane->image;
    EXPECT_TRUE(IIsImageInUse(first));
    picture.Write(pane, {0x1816680B});
    // Writing again replaces the pane's image, and the one it had before must be given up.
    EXPECT_FALSE(IIsImageInUse(first));

    constexpr uint8_t kPixels[] = {0xFF, 0, 0, 0xFF, 0xFF, 0xFF}, kMask[] = {0x80, 0};
    // Two pixels of three bytes each, one above the other, with one mask byte for each row.
    picture.value.Element(1).SetInt32(24);
    ASSERT_EQ(0, picture.value.Element(2).SetNumericArray(kTCUInt8, kPixels, 6));
    ASSERT_EQ(0, picture.value.Element(3).SetNumericArray(kTCUInt8, kMask, 2));
    for (const int32_t corner : {0, 1, 2, 3})
        picture.value.Element(5).Element(corner).SetInt32(corner / 2 * (4 - corner));
    picture.Write(pane, {0x1816680B});
    // Empties the mask in the request, so the two bytes found afterwards can only come from
    // reading the pane.
    ASSERT_EQ(0, picture.value.Element(3).SetNumericArray(kTCUInt8, kMask, 0));
    picture.Read(pane, {0x1816680B});
    ASSERT_EQ(2, picture.value.Element(3).ArrayElementCount()) << "what is transparent stays so";
    EXPECT_EQ(0x80, picture.value.Element(3).Element(0).GetInt32());
    SetPaneImage(pane, 0);
}

TEST_F(PanelDrawingTest, TheCanvasIsTheFirstOpaqueColorBehindAnObject) {
    Pane* const pane = panel->GetPane();
    auto* const content = AddPart<Cosmetic>(pane, kCosmeticClass, kContentPart, {0, 0, 100, 200});
    content->bgColor = 0x112233;
    ObjectHeap* heap = nullptr;
    const BasicObject* found = nullptr;
    // The pane is reported as the object found, although the colour is set on its content part.
    EXPECT_EQ(0x112233u, GetObjCanvasColor(part, 0xFFFFFF, &heap, &found));
    EXPECT_EQ(pane, found);
    EXPECT_EQ(0x112233u, PanelBackgroundColor(pane->heap));
    content->bgColor = kNoColor;
    // With no opaque colour behind the part, the colour passed in comes back. The pointer found
    // still holds the pane from the call before, so the null shows that it is reset.
    EXPECT_EQ(0xFFFFFFu, GetObjCanvasColor(part, 0xFFFFFF, &heap, &found));
    EXPECT_EQ(nullptr, found);
    EXPECT_EQ(nullptr, heap);
}

TEST(DrawStateTest, OnlySomeStatesAreKnown) {
    ObjectHeap* const heap = NewObjHeap(kPanelHeap, kExtensionClass, 0);
    for (const int32_t state : {1, 2, 4, 68, 8}) EXPECT_EQ(state, CheckDrawState(heap, state));
    DebugCapture messages;
    // An unknown state is returned unchanged as well; the warning is what sets it apart.
    EXPECT_EQ(3, CheckDrawState(heap, 3));
    EXPECT_TRUE(messages.Has(kDWarn, "incorrect value of drawState"));
    DisposeHeapWithData(heap);
}

TEST(ColorListTest, EveryColorMustBeOneToDrawWith) {
    EXPECT_EQ(0, ValidateColorList(nullptr));
    for (const auto& [color, expected] : {std::pair{0u, 0}, {0xFF8000u, 0}, {0x1000000u, 1077}, {0x7000000u, 1077}}) {
        uint8_t bytes[8 + 16] = {1};  // the count, and the one record
        // The colour goes eight bytes into the record, which itself starts after an eight-byte
        // head. Values above 0xFFFFFF are refused with 1077.
        std::memcpy(bytes + 16, &color, 4);
        UHandle list = nullptr;
        ASSERT_EQ(0, DSSetHandleFromBytes(&list, bytes, sizeof bytes));
        EXPECT_EQ(expected, ValidateColorList(list)) << color;
        DSDisposeHandle(list);
    }
}

}  // namespace
