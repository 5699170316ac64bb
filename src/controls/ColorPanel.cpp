/*
 * Lays out, draws and tracks the menu of colors. The state of the pick is in the one ColorPick
 * that GetColorPick returns, so copies of the menu share it; a panel adds only its own two colors
 * and a text height. A mouse position goes through PartAt to SetPart, which works out the colors,
 * stores them in the pick and calls DrawSample. That redraws the sample and passes the change on
 * to ColorMenuNotifyPreview. CalcSize must run before places are asked for, as the lower rows
 * depend on the text height it measures.
 */
#include "controls/ColorPanel.h"

#include <algorithm>
#include <cmath>
#include <cstdio>

#include "QXManager/Colors.h"
#include "QXManager/Fonts.h"
#include "QXManager/Rectangles.h"
#include "QXManager/TextRecord.h"
#include "menus/MenuManager.h"
#include "mgcore/ResourceManager.h"
#include "qxrt/Images.h"
#include "qxrt/Strings.h"
#include "windows/EventQueue.h"
#include "windows/Input.h"
#include "windows/Windows.h"

namespace {

// A list of strings; the values of Text are positions in it, so the two must be changed together.
constexpr int32_t kTexts = 306;
enum Text : int32_t {
    kForegroundLetter = 1,
    kBackgroundLetter = 2,
    kBothLetter = 3,
    kHint = 4,
    kStandardLabel = 5,
    kRecentLabel = 6,
    kUserLabel = 7,
    kColorFormat = 8,  // red, green and blue
    kTransparentName = 9,
    kMoreColorsName = 16,
    kDefaultName = 17,
};
// In SetPart, kKeep stands for a part that offers no color: the present one stays.
constexpr uint32_t kTransparent = kNoColor, kDefaultColor = 0x100003E, kKeep = ColorHistory::kUnused;
constexpr int32_t kWidth = 298, kSwatch = 12, kSwatchStep = 16, kRampWidth = 262, kSpectrumWidth = 282,
                  kSpectrumHeight = 24;
constexpr int32_t kRamps[] = {kGrayRamp, kMutedSpectrum, kFullSpectrum};

Rect R(int32_t top, int32_t left, int32_t bottom, int32_t right) {
    return {int16_t(top), int16_t(left), int16_t(bottom), int16_t(right)};
}
bool Holds(const Rect& r, Point p) {
    return DPtInRect(PackPoint(p), &r);
}

// How much red, green and blue a hue has, from 0 to 1.
struct Weights {
    double red, green, blue;
};
Weights HueAt(double u) {
    Weights w = {};
    if (u <= 0.22 || u >= 0.78)
        w.red = 1;
    else if (u < 0.35)
        w.red = (0.35 - u) / 0.13;
    else if (u > 0.62)
        w.red = (u - 0.62) / 0.16;
    if (u > 0 && u < 0.22)
        w.green = u / 0.22;
    else if (u >= 0.22 && u <= 0.48)
        w.green = 1;
    else if (u > 0.48 && u < 0.62)
        w.green = (0.62 - u) / 0.14;
    if (u > 0.35 && u < 0.48)
        w.blue = (u - 0.35) / 0.13;
    else if (u >= 0.48 && u <= 0.78)
        w.blue = 1;
    else if (u > 0.78 && u < 0.98)
        w.blue = (0.98 - u) / 0.2;
    return w;
}
// Fractions are cut off, not rounded: 0.5 becomes 127.
uint32_t Pack(double red, double green, double blue) {
    const auto byte = [](double x) { return uint32_t(std::clamp(x * 255, 0.0, 255.0)); };
    return byte(red) << 16 | byte(green) << 8 | byte(blue);
}
// From white above over the pure hue to black below.
double Shade(double weight, double w) {
    // Between 0.45 and 0.55 the hue is pure. Above, each weight rises towards 1: a weight of 0 is
    // 0.5 at w = 0.225. Below, it falls to 0. Dividing by kPure there works because it equals 1 -
    // kDark, so the factor starts at exactly 1 and no edge shows. w must stay below 1 or at it,
    // since pow of a negative number would give NaN.
    constexpr double kPure = 0.45, kDark = 0.55;
    if (w <= 0) return 1;
    if (w < kPure) return 1 - w / kPure * (1 - weight);
    return w > kDark ? weight * std::pow((1 - w) / kPure, 0.8) : weight;
}

ColorPair OnFill(uint32_t color) {
    return color | uint64_t{kNoColor} << 32;
}
void DrawText(const Rect& r, uint32_t flags, const std::string& text, int32_t font, uint32_t color) {
    DDrawTextInRect(&r, flags, reinterpret_cast<const uint8_t*>(text.data()), int32_t(text.size()), font,
                    OnFill(color));
}
// A negative labelFont means that none is set.
int32_t LabelFont() {
    return gMenuSettings.labelFont >= 0 ? gMenuSettings.labelFont : gStandardFonts.application;
}
void Frame(const Rect& r, uint32_t color) {
    DSelectNormPen(color, 0);
    DFrameRect(&r);
}
void Fill(const Rect& r, uint32_t color) {
    DSelectNormPen(color, 0);
    DPaintRect(&r);
}
void FillWithColor(const Rect& r, uint32_t color, uint32_t panel, uint32_t pen) {
    Fill(r, color == kTransparent ? panel : color);
    if (color != kTransparent) return;
    DSelectNormPen(pen, 0);
    DrawTransparentMark(&r, true);
}
// Null for parts that aren't rows of swatches; SetPart and SampleName use this as their test for a
// row.
const ColorHistory* ListOf(int32_t part) {
    const ColorPick& pick = GetColorPick();
    return part == kRecentColors     ? &pick.recent
           : part == kStandardColors ? &pick.standard
           : part == kUserColors     ? &pick.user
                                     : nullptr;
}
bool IsRamp(int32_t part) {
    return part >= kGrayRamp && part <= kFullSpectrum;
}
// Gives 0 when the text is empty. The letter is made upper case, as ChooseByLetter does with the
// typed one, so case doesn't count.
uint32_t LetterOf(int32_t text) {
    const std::string letter = GetAppIndString(kTexts, text);
    return letter.empty() ? 0 : uint32_t(ToUpper(uint8_t(letter[0])));
}

}  // namespace

ColorPick& GetColorPick() {
    // Made at the first call and never deleted, so it stays usable while other static objects are
    // destroyed at exit.
    static auto& pick = *new ColorPick;
    return pick;
}

uint32_t ColorOfRamp(int32_t part, int32_t h, int32_t v) {
    if (part == kGrayRamp) {
        // About 3% at either end is flat, so black and white cover several pixels: h up to 7 gives
        // black, h from 255 on white. In the middle, h = 131 gives 0.5, thus 127 for red, green
        // and blue.
        const double f = std::clamp((double(h) / kRampWidth - 0.03) / 0.94, 0.0, 1.0);
        return Pack(f, f, f);
    }
    const double w = double(v) / kSpectrumHeight;
    const Weights hue = HueAt(double(h) / kSpectrumWidth);
    if (part == kFullSpectrum) return w >= 1 ? 0 : Pack(Shade(hue.red, w), Shade(hue.green, w), Shade(hue.blue, w));
    // Mostly gray, with a 15% tint. At the top left the level is 0.95 * 0.85 = 0.8075 and the hue
    // is red, which makes 0xF4CDCD.
    const double level = (0.95 - w * 0.9) * 0.85;
    return Pack(level + 0.15 * hue.red, level + 0.15 * hue.green, level + 0.15 * hue.blue);
}
uint32_t ReduceToDepth(uint32_t color) {
    constexpr uint32_t kWhite = 0xFFFFFF;
    const int32_t depth = GetColorPick().depth;
    // Values from kNoColor on, such as transparent, aren't mixed from red, green and blue and come
    // back unchanged.
    if (color >= kNoColor) return color;
    if (depth == 1) return DColorToMIndex(color, depth) ? 0 : kWhite;
    uint32_t found = color;
    // Any depth but 1 and 4 counts as 8 here.
    DColorToIndex(color, depth == 4 ? 4 : 8, &found);
    return found;
}

void DrawTransparentMark(const Rect* r, bool isLetter) {
    Rect in = *r;
    DInsetRect(&in, 3, 3);
    // A rectangle of 6 pixels or less in either direction has no room left for the mark.
    if (in.right <= in.left || in.bottom <= in.top) return;
    if (!isLetter) {
        DMoveTo(in.left, in.top);
        DLineTo(in.right - 1, in.bottom - 1);
        DMoveTo(in.left, in.bottom - 1);
        DLineTo(in.right - 1, in.top);
        return;
    }
    // The right and bottom edges lie outside a rectangle, hence the -1 in the ends of the lines.
    // For the box from 278 to 290, the inset leaves 281 to 287: the bar is 6 long, its center is
    // 284, and it runs from 281 to 286.
    const int32_t length = std::min(RectWidth(&in), RectHeight(&in)), center = (in.left + in.right) / 2;
    DMoveTo(center - length / 2, in.top);
    DLine(length - 1, 0);
    DMoveTo(center, in.top);
    DLineTo(center, in.bottom - 1);
}

ColorPanel::ColorPanel(int32_t id, const uint32_t (&panelColors)[4])
    : BaseMenu(reinterpret_cast<ConstPStr>("\6Colors"), id), m_frame(panelColors[0]), m_fill(panelColors[1]) {
    items.resize(kMoreColors);  // without items the menu would offer no choice
}
ColorPanel::ColorPanel(const ColorPanel& other, int32_t newMenuID)
    : BaseMenu(other, newMenuID), m_frame(other.m_frame), m_fill(other.m_fill), m_textHeight(other.m_textHeight) {}

// Places.

void ColorPanel::CalcSize(const Rect*) {
    m_textHeight = GetMenuFontHeight(LabelFont()) + 1;
    // The hint needs 18 more pixels. With a text height of 14, the sample ends at 170 and the hint
    // fills 174 to 196, the bottom of the menu. These numbers go with those in PartRect and
    // SampleRect.
    const int32_t hint = GetColorPick().flags & kNoColorHint ? 150 : 168;
    bounds = R(0, 0, 2 * m_textHeight + hint, kWidth);
}
Rect ColorPanel::PartRect(int32_t part) const {
    const int32_t t = m_textHeight;
    switch (part) {
        // The sizes of the ramps must match kRampWidth, kSpectrumWidth and kSpectrumHeight, by
        // which ColorOfRamp turns a place into a color.
        case kGrayRamp:
            return R(8, 8, 20, 270);
        case kTransparentBox:
            return R(8, kWidth - 20, 20, kWidth - 8);
        case kMutedSpectrum:
            return R(28, 8, 52, 290);
        case kFullSpectrum:
            return R(60, 8, 84, 290);
        // A row is as wide as its slots, without the gap behind the last: 18 standard colors take
        // 17 * 16 + 12 = 284 pixels, 11 recent ones 172 and 6 of the user 92. Another capacity in
        // ColorPick needs another width here. The text height above each row is left for its
        // label.
        case kStandardColors:
            return R(t + 88, 7, t + 100, 291);
        case kRecentColors:
            return R(2 * t + 104, 7, 2 * t + 116, 179);
        case kUserColors:
            return R(2 * t + 104, kWidth - 99, 2 * t + 116, kWidth - 7);
        case kMoreColors:
            return R(2 * t + 124, kWidth - 48, 2 * t + 142, kWidth - 8);
        default:
            return {};
    }
}
Rect ColorPanel::SampleRect() const {
    return R(2 * m_textHeight + 124, 8, 2 * m_textHeight + 142, 50);
}
void ColorPanel::GetItemRect(int32_t position, Rect* out) {
    *out = PartRect(position);
}
void ColorPanel::PlaceMenu(const Rect& launch, int32_t placement, const Rect& screen, Rect* out, int32_t initialItem,
                           bool below) {
    BaseMenu::PlaceMenu(launch, placement, screen, out, initialItem, below);
    // Corrects the place that the base class has just written to out, so it has to come second.
    FitVertically(screen, out);
}
int32_t ColorPanel::PartAt(Point where) const {
    // Tested apart because kMoreColors is outside the run of numbers that the loop below goes
    // through. When the button is off, its place counts as kPanelItself.
    if (!(GetColorPick().flags & kNoMoreColors) && Holds(PartRect(kMoreColors), where)) return kMoreColors;
    Rect inside = bounds;
    DInsetRect(&inside, 2, 2);
    if (!Holds(inside, where)) return kNoColorPart;
    // Relies on the parts from kGrayRamp to kUserColors being numbered without gaps.
    for (int32_t part = kGrayRamp; part <= kUserColors; part++)
        if (Holds(PartRect(part), where)) return part;
    return kPanelItself;
}

// What the mouse does.

void ColorPanel::SetPart(int32_t part, Point where, bool force) {
    ColorPick& pick = GetColorPick();
    // Letters change pick.flags but not startFlags, so escape goes by the sides that were set
    // before any letter was typed.
    const uint32_t sides = part == kColorEscape ? pick.startFlags : pick.flags;
    const Rect r = PartRect(part);
    const int32_t h = where.h - r.left, v = where.v - r.top;
    // Parts without a color, such as the space between the others, an empty slot or the outside,
    // thus bring back the initial colors.
    uint32_t fore = pick.initialFore, back = pick.initialBack;
    int32_t swatch = -1;
    if (IsRamp(part)) {
        fore = back = ColorOfRamp(part, h, v);
    } else if (const ColorHistory* const colors = ListOf(part)) {
        // The gap to the right of a swatch belongs to it: h = 45 is 13 pixels into slot 2, which
        // starts at 32.
        const auto i = size_t(h / kSwatchStep);
        if (i < colors->Count()) {
            swatch = int32_t(i);
            fore = back = colors->Get(i).color;
        }
    } else if (part == kTransparentBox) {
        // Where transparent isn't allowed, the box leaves the color as it was last, not as it was
        // at first.
        fore = back = pick.flags & (kOnlyOfDepth | kNotTransparent) ? kKeep : kTransparent;
    }
    if (pick.flags & kOnlyOfDepth && part >= kGrayRamp && part <= kUserColors) {
        fore = ReduceToDepth(fore);
        back = ReduceToDepth(back);
    }
    if (!(sides & kPicksForeground) || fore == kKeep) fore = pick.fore;
    if (!(sides & kPicksBackground) || back == kKeep) back = pick.back;
    const int32_t old = pick.part;
    // The swatch counts too: two slots may hold the same color under different names, and
    // SampleName shows the name of the slot.
    const bool hasChanged = fore != pick.fore || back != pick.back || swatch != pick.swatch;
    pick.fore = fore;
    pick.back = back;
    pick.swatch = swatch;
    pick.part = part;
    // The pick is stored before this call, since DrawSample and SampleName read it from there.
    // Moving within an area of one color does nothing; going onto or off the button redraws it
    // even if the colors stay.
    if (hasChanged || force || (part == kMoreColors) != (old == kMoreColors)) DrawSample(part, old, force);
}

void ColorPanel::ChooseByLetter(uint32_t character) {
    ColorPick& pick = GetColorPick();
    if (!(pick.flags & kPicksByLetters)) return;
    constexpr uint32_t kSides = kPicksForeground | kPicksBackground;
    const uint32_t letter = character < 256 ? uint32_t(ToUpper(int32_t(character))) : character;
    const uint32_t now = pick.flags & kSides;
    // A character that is none of the three letters steps on: from foreground to background, to
    // both, and to foreground again.
    const uint32_t sides = letter == LetterOf(kForegroundLetter)   ? uint32_t{kPicksForeground}
                           : letter == LetterOf(kBackgroundLetter) ? uint32_t{kPicksBackground}
                           : letter == LetterOf(kBothLetter)       ? kSides
                           : now == kPicksForeground               ? uint32_t{kPicksBackground}
                           : now == kPicksBackground               ? kSides
                                                                   : uint32_t{kPicksForeground};
    pick.fore = pick.initialFore;  // the side that isn't picked any more gets its color back
    pick.back = pick.initialBack;
    pick.flags = (pick.flags & ~kSides) | sides;
    // Works out the color under the resting mouse for the new sides. The call is forced because
    // the white frames in the sample must move even when no color changes.
    SetPart(pick.part, pick.where, true);
}

int32_t ColorPanel::HandleWindowEvent(WEvent* event) {
    if (event->what == weWindDraw) {
        Draw();
    } else if (event->what == weMenuTrack) {
        MenuTrackEvent& track = MenuTrackOf(*event);
        const int32_t part = PartAt(track.where);
        // Kept for ChooseByLetter, which has no mouse position of its own.
        GetColorPick().where = track.where;
        SetPart(part, track.where, false);
        track.item = part;
        track.canChoose = 1;
        track.opensSubMenu = 0;
    } else if (event->what == weMenuKey) {
        MenuEvent& key = MenuEventOf(*event);
        if (key.virtualKey == vkEscape) {
            // Puts the colors back, and so previews them, before the menu is told to cancel.
            SetPart(kColorEscape, {}, false);
            key.item = kCancelMenu;
        } else {
            if (key.virtualKey == vkAscii) ChooseByLetter(key.character);
            // Other keys don't move the choice: it remains the part under the mouse.
            key.item = GetColorPick().part;
        }
    }
    return 0;
}
int32_t ColorPanel::UnhiliteItem() {
    // Outside the parts the initial colors come back, which redraws the sample; that needs the
    // window set up for drawing.
    if (window) {
        const WSetupScope setup(window);
        SetPart(kNoColorPart, {}, false);
    }
    return BaseMenu::UnhiliteItem();
}

// Drawing.

void ColorPanel::DrawRamp(int32_t part) {
    const Rect r = PartRect(part);
    // The gray ramp is the same in all its rows, so one pass with vertical lines is enough. The
    // spectra change in both directions and are set pixel by pixel.
    const int32_t rows = part == kGrayRamp ? 1 : RectHeight(&r);
    for (int32_t v = 0; v < rows; v++) {
        for (int32_t h = 0; h < RectWidth(&r); h++) {
            DSelectNormPen(ColorOfRamp(part, h, v), 0);
            DMoveTo(r.left + h, r.top + v);
            part == kGrayRamp ? DLine(0, RectHeight(&r) - 1) : DSetPixel(r.left + h, r.top + v);
        }
    }
    Rect around = r;
    DInsetRect(&around, -1, -1);
    Frame(around, m_frame);
}
void ColorPanel::DrawSwatches(int32_t part, const ColorHistory& colors, int32_t text) {
    const Rect row = PartRect(part);
    const Rect label = R(row.top - m_textHeight, row.left, row.top, row.right);
    DrawText(label, 0, GetAppIndString(kTexts, text), LabelFont(), m_frame);
    // With flag 0x40 the user's row is drawn as if it had no colors.
    const bool isGray = part == kUserColors && GetColorPick().flags & 0x40;
    for (size_t i = 0; i < colors.Capacity(); i++) {
        const int32_t left = row.left + int32_t(i) * kSwatchStep;
        const Rect swatch = R(row.top, left, row.top + kSwatch, left + kSwatch);
        // Slots without a color still get a frame, in the darker shade of the panel.
        const bool isEmpty = i >= colors.Count() || isGray;
        if (!isEmpty) FillWithColor(swatch, colors.Get(i).color, m_fill, m_frame);
        uint32_t light = 0, dark = 0;
        DCalcHiliteColor(m_fill, &light, &dark);
        Frame(swatch, isEmpty ? dark : m_frame);
    }
}
void ColorPanel::Draw() {
    const ColorPick& pick = GetColorPick();
    // Has to come first, as it paints over the whole panel.
    Fill(bounds, m_fill);
    Frame(bounds, m_frame);
    for (const int32_t part : kRamps) DrawRamp(part);
    const Rect box = PartRect(kTransparentBox);
    Frame(box, m_frame);
    DrawTransparentMark(&box, !(pick.flags & (kOnlyOfDepth | kNotTransparent)));
    DrawSwatches(kStandardColors, pick.standard, kStandardLabel);
    DrawSwatches(kRecentColors, pick.recent, kRecentLabel);
    DrawSwatches(kUserColors, pick.user, kUserLabel);
    if (!(pick.flags & kNoColorHint)) {
        const int32_t top = SampleRect().bottom + 4;
        DrawText(R(top, 8, top + 22, kWidth - 8), kAlignCenter | kCenterVertically, GetAppIndString(kTexts, kHint),
                 MenuFont(), m_frame);
    }
    // Passes the same part as old and new. As it ends in DrawSample, each drawing of the panel
    // also calls ColorMenuNotifyPreview.
    DrawSample(pick.part, pick.part, false);
}

std::string ColorPanel::SampleName(int32_t part) const {
    const ColorPick& pick = GetColorPick();
    if (part == kMoreColors) return GetAppIndString(kTexts, kMoreColorsName);
    const ColorHistory* const list = ListOf(part);
    // The name of the slot wins over the search by color below, which would find the first slot
    // with that color.
    if (list && pick.swatch >= 0 && size_t(pick.swatch) < list->Count() && !list->Get(size_t(pick.swatch)).name.empty())
        return list->Get(size_t(pick.swatch)).name;
    uint32_t color = pick.flags & kPicksForeground ? pick.fore : pick.back;
    if (color == kTransparent) return GetAppIndString(kTexts, kTransparentName);
    if (color == kDefaultColor) return GetAppIndString(kTexts, kDefaultName);
    for (const ColorHistory* const named : {&pick.standard, &pick.user})
        for (size_t i = 0; i < named->Count(); i++)
            if (named->Get(i).color == color) return named->Get(i).name;
    // Must come before the split into bytes, which needs plain red, green and blue.
    DResolveColor(&color);
    std::string text = GetAppIndString(kTexts, kColorFormat);
    // Each round replaces the first "%d" that is left, so 0xFF8000 fills in 255, 128 and 0 in
    // turn. A text with fewer places just shows fewer numbers.
    for (const int32_t shift : {16, 8, 0}) {
        const size_t at = text.find("%d");
        if (at != text.npos) text.replace(at, 2, std::to_string(color >> shift & 0xFF));
    }
    return text;
}
void ColorPanel::DrawSample(int32_t part, int32_t oldPart, bool force) {
    const ColorPick& pick = GetColorPick();
    if (window && !(pick.flags & kNoColorSample && pick.flags & kNoMoreColors)) {
        const Rect sample = SampleRect(), button = PartRect(kMoreColors);
        Rect left = sample, right = sample;
        left.right = right.left = int16_t(sample.right - 21);
        // Without the hint the sample shows one color over its whole width. Otherwise the left 21
        // pixels are the foreground and the right 21 the background, with a white frame round what
        // is being picked.
        if (pick.flags & kNoColorHint) {
            FillWithColor(sample, pick.flags & kPicksForeground ? pick.fore : pick.back, m_fill, m_frame);
        } else {
            FillWithColor(left, pick.fore, m_fill, m_frame);
            FillWithColor(right, pick.back, m_fill, m_frame);
            constexpr uint32_t kWhite = 0xFFFFFF;
            if (pick.flags & kPicksForeground) Frame(left, kWhite);
            if (pick.flags & kPicksBackground) Frame(right, kWhite);
        }
        Rect around = sample;
        DInsetRect(&around, -1, -1);
        Frame(around, m_frame);
        const Rect name = R(sample.top, sample.right + 6, sample.bottom, button.left - 4);
        // Wipes out the former name, which may have been longer.
        Fill(name, m_fill);
        DrawText(name, kCenterVertically, SampleName(part), MenuFont(), m_frame);
        uint32_t light = 0, dark = 0;
        DCalcHiliteColor(m_fill, &light, &dark);
        Fill(button, part == kMoreColors ? dark : light);
        Frame(button, m_frame);
        DrawText(button, kAlignCenter | kCenterVertically, "...", MenuFont(),
                 pick.flags & kNoMoreColors ? dark : m_frame);
    }
    // Outside the condition above: the preview is reported even when there is no window or no
    // sample to draw.
    ColorMenuNotifyPreview(part, oldPart, force);
}
