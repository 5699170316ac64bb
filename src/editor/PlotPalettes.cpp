// Menus of pictures, from which users choose how plots and cursors look. The pictures are drawn as plots are.
#include <algorithm>
#include <vector>

#include "QXManager/Images.h"
#include "editor/InitMenus.h"
#include "graphs/PlotDrawing.h"
#include "graphs/PlotLines.h"
#include "menus/IconMenu.h"
#include "menus/MenuManager.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/ResourceManager.h"
#include "mgcore/StringUtils.h"
#include "panelmenus/Above.h"
#include "panelmenus/MenuDefinitions.h"

namespace {

constexpr int16_t kSize = 32, kMiddle = kSize / 2;

// Draws a plot with this look through the points.
void DrawSample(const PlotData& look, std::initializer_list<Point32> points) {
    // sizeof looks only at the type, so look.mapped may be null here. The size is that of the
    // list's head plus one MappedPoint for each point.
    const size_t size = sizeof(**look.mapped) + points.size() * sizeof(MappedPoint);
    PlotData sample = look;
    AutoDSHandle<GraphList<MappedPoint>> mapped(reinterpret_cast<GraphList<MappedPoint>>(DSNewHClr(size)));
    // Without memory the picture just stays blank.
    if (!mapped) return;
    (*mapped.Get())->count = int32_t(points.size());
    std::copy(points.begin(), points.end(), (*mapped.Get())->items);
    // The number of points stands both in the list and in the plot data; the two have to agree.
    sample.cnt = int32_t(points.size());
    DrawPlot(&sample, mapped.Get());
}
// A zeroed look with a thin straight line, from which each picture changes only what it has to
// show.
PlotData Look() {
    PlotData look = {};
    look.width = 1;
    look.interp = kStraight;
    return look;
}
constexpr std::initializer_list<Point32> kZigZag = {{24, 3}, {8, 11}, {22, 19}, {6, 28}};

void Bar(int32_t left, int32_t top, int32_t right, int32_t bottom, bool isOutlined) {
    // A Rect begins with its top, while the arguments begin with the left side.
    const Rect r = {int16_t(top), int16_t(left), int16_t(bottom), int16_t(right)};
    isOutlined ? DFrameRect(&r) : DPaintRect(&r);
}
void Line(int32_t fromH, int32_t fromV, int32_t toH, int32_t toV) {
    DMoveTo(fromH, fromV);
    DLineTo(toH, toV);
}

// These functions draw the pictures of items, counted from 0.
void DrawPoint(int32_t item) {
    constexpr int32_t kFirstMarker = 4;
    PlotData look = Look();
    look.pointStyle = int16_t(item);
    look.width = 3;
    // Items 0 to 3 stay blank. From 4 on, a single point in the middle shows the style whose
    // number is the item's.
    if (item >= kFirstMarker) DrawSample(look, {{kMiddle, kMiddle}});
}
void DrawPreset(int32_t item) {
    PlotData look = Look();
    // The preset's code is turned into line, point and fill settings, which decide below what is
    // drawn.
    SetFillCode(&look, item, FillCode::Preset);
    if (look.interp || look.pointStyle) DrawSample(look, kZigZag);
    const uint16_t fill = look.fillStyle;
    // The three bars are 6 wide, with tops at 20, 14 and 8. Any other fill becomes upright lines
    // from 28 up to a wavy edge: at h = 3 the line ends at 10 + 5 = 15, at h = 8 at 10, and at h =
    // 16 at 18.
    if (fill & kVerticalBars)
        for (int32_t i = 0; i < 3; i++) Bar(4 + 9 * i, 20 - 6 * i, 10 + 9 * i, 28, fill & kOutlinedBars);
    else if (fill)
        for (int32_t h = 3; h < 28; h++) Line(h, 28, h, 10 + std::abs(h % 16 - 8));
}
void DrawBars(int32_t item) {
    PlotData look = Look();
    // The first five items look like the presets of the same numbers. The rest skip one bar code:
    // item 5 takes code 6, and item 14 code 15.
    if (item < 5) return DrawPreset(item);
    SetFillCode(&look, item + 1, FillCode::Bars);
    const int32_t kWidths[] = {9, 1, 6, 9}, width = kWidths[look.fillStyle & kBarWidth];
    for (int32_t i = 0; i < 3; i++) {
        // Each bar is 7 longer than the one before: 7, 14 and 21, whether upright (22 to 29 for
        // the first) or level (3 to 10). They start 9 apart, so bars of width 9 touch.
        const int32_t at = 3 + 9 * i, end = 22 - 7 * i;
        if (look.fillStyle & kVerticalBars)
            Bar(at, end, at + width, 29, look.fillStyle & kOutlinedBars);
        else
            Bar(3, at, 32 - end, at + width, look.fillStyle & kOutlinedBars);
    }
}
void DrawInterpolation(int32_t item) {
    PlotData look = Look();
    look.interp = uint8_t(item);
    // With neither interpolation nor a point style there would be nothing to see, so item 0 shows
    // its points.
    if (!item) look.pointStyle = 9;
    DrawSample(look, kZigZag);
}
// The lines of a cursor. Columns of items: both lines, the upright one, the level one; rows: full, half, short.
void DrawHair(int32_t item) {
    // The row is item / 3 and the column item % 3. Item 4 is in row 1 and column 1: an upright
    // line from 16 - 9 = 7 to 25.
    const int32_t reach = item / 3 == 0 ? 15 : item / 3 == 1 ? 9 : 4;
    if (item % 3 != 2) Line(kMiddle, kMiddle - reach, kMiddle, kMiddle + reach);
    if (item % 3 != 1) Line(kMiddle - reach, kMiddle, kMiddle + reach, kMiddle);
}
void DrawZoom(int32_t item) {
    constexpr Rect kFrames[] = {{8, 8, 24, 24}, {4, 10, 28, 22}, {10, 4, 22, 28},
                                {3, 3, 29, 29}, {6, 6, 26, 26},  {10, 10, 22, 22}};
    // The item is used as an index unchecked, so the palette's count must not exceed the number of
    // frames.
    DFrameRect(&kFrames[item]);
    if (item == 4) Line(kMiddle, 10, kMiddle, 22);
    if (item > 3) Line(10, kMiddle, 22, kMiddle);
}
void DrawUpdateMode(int32_t item) {
    DrawSample(Look(), kZigZag);
    if (item == 1) Line(29, 2, 29, 30);
    if (item == 2) Bar(18, 2, 20, 30, false);
}
void DrawBus(int32_t item) {
    // The two levels cross between h = 14 and 18 for item 0, and more gently between 10 and 22 for
    // item 1.
    const int32_t slope = item ? 4 : 0;
    for (const int32_t v : {9, 23}) Line(2, v, 14 - slope, v), Line(18 + slope, v, 30, v);
    Line(14 - slope, 9, 18 + slope, 23);
    Line(14 - slope, 23, 18 + slope, 9);
}
void DrawTransition(int32_t item) {
    // The step from low to high is at 8, 16 or 24.
    const int32_t at = 8 + 8 * item;
    Line(2, 23, at, 23);
    Line(at, 23, at, 9);
    Line(at, 9, 30, 9);
}
void DrawThickLine(int32_t item) {
    DrawTransition(1);
    // The item's bits are independent: bit 0 thickens the low part, bit 1 the high part, so item 3
    // has both.
    if (item & 1) Bar(2, 22, 16, 25, false);
    if (item & 2) Bar(16, 8, 30, 11, false);
}

// An entry's index becomes part of its images' keys, and its count bounds the items handed to
// draw.
constexpr struct Palette {
    int32_t menuID;
    const char* title;
    int32_t names;  // the number of a list of texts
    int32_t count, columns;
    void (*draw)(int32_t item);
} kPalettes[] = {
    {92, "Point Style", 5600, 20, 4, DrawPoint},
    {88, "Graph Type", 3512, 3, 3, DrawUpdateMode},
    {124, "Hair Style", 5640, 9, 3, DrawHair},
    {136, "Zoom Menu", 5660, 6, 3, DrawZoom},
    {139, "Common Plot Styles", 5770, 6, 3, DrawPreset},
    {140, "Bar Plot Styles", 5790, 15, 5, DrawBars},
    {103, "Interpolation", 5850, 6, 3, DrawInterpolation},
    {189, "Bus Style", 5810, 2, 2, DrawBus},
    {190, "Transition Location", 5820, 3, 3, DrawTransition},
    {191, "Thick Line", 5830, 4, 4, DrawThickLine},
};
// The images made for the menus, kept so that ReleasePlotPalettes can give them back.
std::vector<int32_t> gPictures;
constexpr int32_t kPictureTag = FourCC("PlPl");  // marks the images, as their table may end before the menus do

// The image's key has the palette in its upper half, and the item in its lower half.
int32_t DrawPicture(uint32_t request, ProcImageState* state, ProcImageParams* params) {
    if (request == kProcNaturalRect && params->rect) {
        *params->rect = {0, 0, kSize, kSize};
        return kErrNone;
    }
    if (request != kProcDraw || !params->rect) return kErrNotSupported;
    // The background is painted first, as the drawing functions only add lines and bars to it.
    DSelectNormPen(0xFFFFFF, 0);
    DPaintRect(params->rect);
    DSelectNormPen(0, 0);
    Point origin;
    DGetOrigin(&origin);
    // Moves the origin so that the drawing functions can count from 0 in any place. With an origin
    // of 0 and a rectangle whose left is 40, the new origin is -40, and h = 5 lands at 45.
    const Point moved = {int16_t(origin.v - params->rect->top), int16_t(origin.h - params->rect->left)};
    DSetOrigin(PackPoint(moved));
    // A key of 0x00020004 means entry 2, the hair styles, and item 4.
    kPalettes[state->key >> 16].draw(int32_t(state->key & 0xFFFF));
    DSetOrigin(PackPoint(origin));
    return kErrNone;
}
int32_t MakePicture(size_t palette, int32_t item) {  // 0 when there is no display
    int32_t image = 0;
    if (ICreateProcImage(DrawPicture, uint32_t(palette << 16) | uint32_t(item), &image)) return 0;
    ISetImageTag(image, kPictureTag);
    gPictures.push_back(image);
    return image;
}

}  // namespace

void MakePlotPalettes() {
    for (size_t which = 0; which < std::size(kPalettes); which++) {
        const Palette& palette = kPalettes[which];
        BaseMenu* menu = nullptr;
        // A menu that can't be made is left out, and the others are still built.
        if (NewIconMenu(&menu, AsPStr(palette.title), palette.menuID, palette.columns)) continue;
        gMenuManager.StoreMenu(palette.menuID, menu);
        for (int32_t i = 0; i < palette.count; i++) {
            // Entries in the list of texts count from 1, items from 0. An item without a name gets
            // no picture, and an error ends this menu early with the items it has.
            const std::string name = GetAppIndString(palette.names, i + 1);
            BaseMenuItem* item = nullptr;
            if (NewIconMenuItem(&item, AsPStr(name), uint64_t(i) + 1, name.empty() ? 0 : MakePicture(which, i))) break;
            MenuInsertItem(menu, item, kLastMenuItem);
        }
    }
}
void ReleasePlotPalettes() {
    // A number may be free by now or belong to somebody else's image, so both its use and its tag
    // are checked before the release.
    for (const int32_t picture : gPictures)
        if (IIsImageInUse(picture) && IGetImageTag(picture) == kPictureTag) IRelease(picture);
    gPictures.clear();
}
