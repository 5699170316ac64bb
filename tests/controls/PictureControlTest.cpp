/*
 * Sends drawing operations to picture controls and reads the pixels of the window to see what has
 * been drawn. The fixture's Send() puts the operations into the control's data, has the owner
 * display them and then pumps the events, since pixels can be read only after the drawing has been
 * done. Rectangles of plain color on a white content make each result visible at a single point.
 * The tests differ in what happens between sending and looking: the picture is hidden, scrolled,
 * zoomed, shown later or shared by array elements.
 */
#include "controls/PictureControl.h"

#include "controls/Array.h"
#include "controls/ArrayView.h"
#include "controls/DefinedControl.h"
#include "controls/PictureOperations.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/ObjectDrawing.h"
#include "heapobjs/PanelImages.h"
#include "heapobjs/PropCallHelper.h"
#include "panel/TextOnPanel.h"
#include "panelmenus/WindowMenus.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDContainer.h"
#include "tdcore/TDString.h"

namespace {

class PictureControlThreadTest : public TextOnPanelTest {
protected:
    static constexpr uint32_t kRed = 0xFF0000, kBlue = 0x0000FF, kWhite = 0xFFFFFF;

    // Foreground and background are both white, so the content is plain white whatever the image's
    // shape.
    static void AddWhiteContent(StdPicture* picture, const Rect& place) {
        auto* const content = AddPart<Cosmetic>(picture, kCosmeticClass, kContentPart, place);
        content->image = GetPanelImage(346);
        content->fgColor = content->bgColor = kWhite;
        content->objFlags |= 0x2;
    }
    // 100 by 60, at the panel's corner, on white.
    StdPicture* AddPicture(uint32_t flags = 0) {
        const Rect place = {0, 0, 60, 100};
        auto* const picture = AddControl<StdPicture>(panel, kPictureClass, GetPictTDR(), place);
        picture->objFlags |= flags;
        AddWhiteContent(picture, place);
        return picture;
    }
    // Passes no old value to oDisplayVal, so the operations count as new even if they equal the
    // last ones.
    void Send(StdPicture* picture, const std::string& operations) {
        auto* const value = static_cast<LStrHandle*>(picture->owner->DataPtr(picture, 0));
        ASSERT_EQ(0, LStrFromPtr(value, int32_t(operations.size()), operations.data()));
        oDisplayVal(picture->owner, nullptr, value, 0);
        WindowsFixture::Pump();
    }
    // Takes x before y, while a Rect begins with top and left: {10, 30, 20, 40} covers x from 30
    // to 40 and is met by At(35, 15).
    uint32_t At(int x, int y) const { return WindowsFixture::PixelAt(window, x, y); }
};

TEST_F(PictureControlThreadTest, ItAddsToWhatItShowsOrErasesItFirst) {
    StdPicture* const picture = AddPicture();
    Open();
    Send(picture, PaintedRect({10, 10, 20, 20}, kRed));
    // Without kPictureErases this is added to the red square, which stays.
    Send(picture, PaintedRect({10, 30, 20, 40}, kBlue));
    EXPECT_EQ(kRed, At(15, 15));
    EXPECT_EQ(kBlue, At(35, 15));
    PropRequest isVisible(GetBooleanTDR());
    // Hides the picture and then shows it again; the order matters, as it must end visible.
    for (const uint8_t on : {0, 1}) {
        *static_cast<uint8_t*>(isVisible.value.data) = on;
        isVisible.Write(picture, {0x6332000});
        WindowsFixture::Pump();
    }
    EXPECT_EQ(kRed, At(15, 15)) << "also when it was hidden meanwhile";

    PropRequest mode(GetInt32TDR());
    constexpr uint32_t kEraseMode = 0x6339802;
    // In mode 2 the next value erases what was there, so the blue square is gone after it. A mode
    // of 3 is refused with an error.
    mode.value.SetInt32(2);
    mode.Write(picture, {kEraseMode});
    Send(picture, PaintedRect({10, 10, 20, 20}, kRed));
    EXPECT_EQ(kRed, At(15, 15));
    EXPECT_EQ(kWhite, At(35, 15));
    mode.value.SetInt32(3);
    mode.Write(picture, {kEraseMode});
    EXPECT_EQ(kErrBadValue, mode.error);
}

TEST_F(PictureControlThreadTest, ItIsScrolledAndZoomedAndKnowsWhereTheMouseIs) {
    StdPicture* const picture = AddPicture(kPictureErases);
    Open();
    // Lies outside the 100 by 60 that the control shows, so it can be seen only after scrolling.
    Send(picture, PaintedRect({100, 100, 110, 110}, kRed));
    EXPECT_EQ(110, picture->totalBounds.right);
    PropRequest number(GetInt32TDR()), zoom(GetFloat64TDR());
    constexpr uint32_t kColumn = 0x6339807, kRow = 0x6339808, kZoom = 0x6339809, kMouse = 0x6339803;
    // Column and row 90 move to the corner and each pixel is doubled, so the square from 100 to
    // 110 appears from (100 - 90) * 2 = 20 to 40. The points at 15 and 45 lie just outside it.
    number.value.SetInt32(90);
    number.Write(picture, {kColumn});
    number.Write(picture, {kRow});
    zoom.value.SetDouble(2);
    zoom.Write(picture, {kZoom});
    WindowsFixture::Pump();
    EXPECT_EQ(kRed, At(25, 25));
    EXPECT_EQ(kWhite, At(15, 15));
    EXPECT_EQ(kWhite, At(45, 25));

    const TDImpPtr point = (MakeClusterTD() << GetInt32TDR() << GetInt32TDR()).Canonical(),
                   keys = (MakeClusterTD() << GetBooleanTDR() << GetBooleanTDR() << GetBooleanTDR() << GetBooleanTDR())
                              .Canonical();
    // The value is a cluster of the position, column first, and four Booleans, the first of which
    // is the button.
    PropRequest mouse((MakeClusterTD() << point << keys).Canonical());
    mouse.Read(picture, {kMouse});
    // Stands for a mouse that has not been over the picture yet.
    EXPECT_EQ(-1, mouse.value.Element(0).Element(0).GetInt32());
    ClickAt(30, 20);
    mouse.Read(picture, {kMouse});
    // The position is in the picture's own coordinates: 30 / 2 + 90 = 105 across and 20 / 2 + 90 =
    // 100 down.
    EXPECT_EQ(105, mouse.value.Element(0).Element(0).GetInt32());
    EXPECT_EQ(100, mouse.value.Element(0).Element(1).GetInt32());
    EXPECT_FALSE(mouse.value.Element(1).Element(0).GetInt32()) << "the button is up, though the mouse hasn't moved";

    // Dividing by so small a zoom gives a number far too large for 32 bits, which must end at the
    // greatest one instead of overflowing.
    zoom.value.SetDouble(1e-30);
    zoom.Write(picture, {kZoom});
    mouse.Read(picture, {kMouse});
    EXPECT_EQ(INT32_MAX, mouse.value.Element(0).Element(0).GetInt32());
    // A zoom that isn't positive becomes 1.
    zoom.value.SetDouble(-1);
    zoom.Write(picture, {kZoom});
    EXPECT_EQ(1, picture->zoom);

    // Set directly, as only the way back is tested: the method, the menu item and the reset of the
    // whole panel must each bring the zoom to 1. It is set to 3 again before each of them.
    picture->zoom = 3;
    picture->srcRect = {5, 5, 9, 9};
    EXPECT_EQ(0, CallMethod(picture, 0x6331C00, {}));
    EXPECT_EQ(1, picture->zoom);
    EXPECT_EQ(0, picture->srcRect.top);
    picture->zoom = 3;
    ActionRecord menu;
    menu.heap = picture->heap;
    menu.popUp.phase = kItemChosen;
    menu.popUp.section = -1;
    menu.popUp.itemID = kReinitializeItem;
    oInternalPopUp(picture, menu);
    EXPECT_EQ(1, picture->zoom) << "in its menu, too";
    picture->zoom = 3;
    RevertPanelToDefaults(picture->heap, true);
    EXPECT_EQ(1, picture->zoom) << "with all others";
}
ALSO_WITH_TYPE_DEFS(PictureControlThreadTest, ItIsScrolledAndZoomedAndKnowsWhereTheMouseIs);

TEST_F(PictureControlThreadTest, WhatCameWhileNobodySawItShowsAfterwards) {
    StdPicture* const picture = AddPicture(kPictureErases);
    Open();
    Send(picture, PaintedRect({10, 10, 20, 20}, kRed));
    EXPECT_EQ(kRed, At(15, 15));
    PropRequest isVisible(GetBooleanTDR());
    constexpr uint32_t kVisible = 0x6332000;
    const auto show = [&](bool on) {
        *static_cast<uint8_t*>(isVisible.value.data) = on;
        isVisible.Write(picture, {kVisible});
        WindowsFixture::Pump();
    };
    show(false);
    // The picture erases first, so of the values before and during the hiding only this one may
    // show.
    Send(picture, PaintedRect({10, 30, 20, 40}, kBlue));
    show(true);
    EXPECT_EQ(kWhite, At(15, 15));
    EXPECT_EQ(kBlue, At(35, 15));

    WHide(window);
    Send(picture, PaintedRect({10, 10, 20, 20}, kRed));
    WShow(window);
    WindowsFixture::Pump();
    EXPECT_EQ(kRed, At(15, 15));
    EXPECT_EQ(kWhite, At(35, 15));

    // From here on values add up, so all that come while the window is hidden must be kept and
    // drawn later, not only the last one.
    picture->objFlags &= ~kPictureErases;
    WHide(window);
    Send(picture, PaintedRect({10, 30, 20, 40}, kBlue));
    Send(picture, PaintedRect({10, 50, 20, 60}, kBlue));
    // Red at the place of the second blue square. The data already holds it when the value is
    // displayed as both old and new, so the blue at column 55 proves that an equal value isn't
    // drawn.
    const std::string same = PaintedRect({10, 50, 20, 60}, kRed);
    auto* const value = static_cast<LStrHandle*>(picture->owner->DataPtr(picture, 0));
    EXPECT_EQ(0, LStrFromPtr(value, int32_t(same.size()), same.data()));
    oDisplayVal(picture->owner, value, value, 0);  // nothing is added for a value that came again
    WShow(window);
    WindowsFixture::Pump();
    for (const auto& [column, color] : {std::pair(15, kRed), {35, kBlue}, {55, kBlue}})
        EXPECT_EQ(color, At(column, 15)) << column;
}

// As in a host's window, or when a program shows its panel later. Nothing else has been drawn yet.
TEST_F(PictureControlThreadTest, ItShowsWhatCameBeforeItsWindowDid) {
    StdPicture* const picture = AddPicture();
    // Opens the panel without showing its window. Open() isn't used, so the window that At() reads
    // has to be set by hand.
    ASSERT_TRUE(OpenFrontPanel(vi.get(), false));
    window = HeapGetWindow(panel->heap);
    Send(picture, PaintedRect({10, 10, 20, 20}, kRed));
    WShow(window);
    WindowsFixture::Pump();
    EXPECT_EQ(kRed, At(15, 15));
    EXPECT_EQ(kWhite, At(35, 15));
}

// One control draws all elements.
TEST_F(PictureControlThreadTest, EachElementOfAnArrayShowsItsOwn) {
    constexpr Rect kCell = {0, 0, 30, 100};
    const TDImpPtr type = MakeArrayTD(1, GetPictTDR());
    auto* const array = AddControl<IndexArray>(panel, kArrayClass, type, {0, 0, 60, 100});
    AddPart<Cosmetic>(array, kCosmeticClass, kContentPart, {0, 0, 60, 100});
    // Built by hand, since it belongs to the array as its element and not to the panel; owner,
    // bounds and type must be set before the panel opens.
    auto* const picture = static_cast<StdPicture*>(NewObject(array->heap, 0, kPictureClass));
    picture->owner = array;
    picture->bounds = kCell;
    picture->typeDesc = AddTypeToVI(array->heap, GetPictTDR());
    AddWhiteContent(picture, kCell);
    array->element = picture;
    // Rows and columns count from 0, so this shows two rows, each 30 high in a box of 60.
    array->lastCell = {1, 0};
    Open();
    QXDataPtr value = {type, array->owner->DataPtr(array, 0)};
    const auto send = [&](const std::vector<uint32_t>& colors) {
        // The size comes first, as the elements must exist before their strings can be written.
        ASSERT_EQ(0, value.SetArraySize(int32_t(colors.size())));
        for (size_t i = 0; i < colors.size(); i++) {
            const std::string operations = PaintedRect({10, 10, 20, 20}, colors[i]);
            EXPECT_EQ(0, LStrFromPtr(static_cast<LStrHandle*>(value.Element(int32_t(i)).data),
                                     int32_t(operations.size()), operations.data()));
        }
        oDisplayVal(array->owner, nullptr, value.data, 0);
        WindowsFixture::Pump();
    };
    send({kRed, kBlue});
    EXPECT_EQ(kRed, At(15, 15));
    // The second cell begins at 30, so its square reaches from 40 to 50.
    EXPECT_EQ(kBlue, At(15, 45));
    // With a single cell the second element is out of sight, yet its value must not be drawn over
    // the first.
    array->lastCell = {0, 0};
    send({kRed, kBlue});
    EXPECT_EQ(kRed, At(15, 15));
    send({kBlue, kRed});
    EXPECT_EQ(kBlue, At(15, 15));
    // Scrolls to the element that was out of sight when its value came. Its red must now replace
    // the blue, drawn from the array's data by the update.
    array->View().first[0] = 1;
    oUpdate(array, 0);
    WindowsFixture::Pump();
    EXPECT_EQ(kRed, At(15, 15));
}

// A program has moved a small picture away from the corner.
TEST_F(PictureControlThreadTest, UsersScrollBackToWhereThePictureBegins) {
    StdPicture* const picture = AddPicture(kPictureErases);
    AddPart<Cosmetic>(picture, kCosmeticClass, kVerticalBarPart, {0, 100, 60, 116});
    // Widened to take in the bar, or clicks on it would miss the control.
    picture->bounds.right = 116;
    Open();
    Send(picture, PaintedRect({0, 0, 10, 10}, kRed));
    PropRequest row(GetInt32TDR());
    constexpr uint32_t kRow = 0x6339808;
    // Puts the view 2 rows above the picture's beginning.
    row.value.SetInt32(-2);
    row.Write(picture, {kRow});
    // Each click near the bar's lower end moves down by one, from -2 to -1 to 0. The third changes
    // nothing, because the picture is only 10 high and fits in the 60 shown.
    for (const int32_t expected : {-1, 0, 0}) {
        ClickAt(108, 55);
        EXPECT_EQ(expected, picture->srcRect.top);
    }
}

}  // namespace
