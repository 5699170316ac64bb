#include "menus/ColorMenu.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <deque>
#include <memory>
#include <string>

#include "QXManager/Colors.h"
#include "QXManager/Fonts.h"
#include "QXManager/Pens.h"
#include "QXManager/Pixels.h"
#include "QXManager/Rectangles.h"
#include "QXManager/TextRecord.h"
#include "menus/BaseMenu.h"
#include "menus/Menus.h"
#include "mgcore/Formatter.h"
#include "windows/EventQueue.h"
#include "windows/Input.h"
#include "windows/Windows.h"

namespace {

constexpr int16_t kWidth = 298, kHeight = 132;
constexpr Rect kGreys = {8, 8, 20, 270}, kTransparent = {8, 278, 20, 290}, kMuted = {28, 8, 52, 290},
               kFull = {60, 8, 84, 290}, kRecent = {92, 8, 104, 180}, kSample = {112, 8, 126, 50};
constexpr int32_t kSwatchStep = 16, kSwatchSize = 12;
constexpr size_t kMostRecent = 11;
constexpr int32_t kColorMenuID = 110;

std::deque<uint32_t> gRecent;  // the newest first

uint32_t RGBOf(double red, double green, double blue) {
    const auto channel = [](double part) { return uint32_t(std::clamp(part, 0.0, 1.0) * 255); };
    return channel(red) << 16 | channel(green) << 8 | channel(blue);
}
// How much red, green and blue a hue has, from 0 to 1 along a field.
std::array<double, 3> HueAt(double u) {
    const auto ramp = [u](double zero, double one) { return std::clamp((u - zero) / (one - zero), 0.0, 1.0); };
    return {std::max(ramp(0.35, 0.22), ramp(0.62, 0.78)), std::min(ramp(0, 0.22), ramp(0.62, 0.48)),
            std::min(ramp(0.35, 0.48), ramp(0.98, 0.78))};
}
uint32_t GreyAt(int32_t column) {
    const double part = (double(column) / RectWidth(&kGreys) - 0.03) / 0.94;
    return RGBOf(part, part, part);
}
// White at the upper edge, black at the lower one.
uint32_t FullAt(int32_t column, int32_t row) {
    const auto hue = HueAt(double(column) / RectWidth(&kFull));
    const double w = double(row) / RectHeight(&kFull);
    const double dark = w > 0.55 ? std::pow((1 - w) / 0.45, 0.8) : 1, pale = w < 0.45 ? w / 0.45 : 1;
    const auto channel = [&](double part) { return dark * (1 - pale * (1 - part)); };
    return RGBOf(channel(hue[0]), channel(hue[1]), channel(hue[2]));
}
uint32_t MutedAt(int32_t column, int32_t row) {
    const auto hue = HueAt(double(column) / RectWidth(&kMuted));
    const double level = (0.95 - double(row) / RectHeight(&kMuted) * 0.9) * 0.85;
    return RGBOf(level + 0.15 * hue[0], level + 0.15 * hue[1], level + 0.15 * hue[2]);
}

class ColorMenu final : public BaseMenu {
public:
    ColorMenu(bool offersTransparent, uint32_t current)
        : BaseMenu(nullptr, kColorMenuID), m_offersTransparent(offersTransparent), m_start(current), m_color(current) {
        BaseMenuItem* item = nullptr;  // that was chosen: whatever lies under the pointer
        constexpr uint8_t kName[] = {1, 'C'};
        if (!NewListMenuItem(&item, kName)) items.emplace_back(item);
    }
    uint32_t Chosen() const { return m_color; }

    BaseMenu* Clone(int32_t) const override { return nullptr; }
    bool AcceptsItem(const BaseMenuItem&) const override { return false; }
    void CalcSize(const Rect*) override { bounds = {0, 0, kHeight, kWidth}; }
    void GetItemRect(int32_t, Rect* out) override { *out = bounds; }

    void Draw() override {
        const PenScope pen;
        EraseBackground(&bounds);
        DrawFrame(bounds, false);
        DrawField(kGreys, [](int32_t h, int32_t) { return GreyAt(h); });
        DrawField(kMuted, MutedAt);
        DrawField(kFull, FullAt);
        for (size_t i = 0; i < gRecent.size(); i++) PaintSwatch(SwatchAt(i), gRecent[i]);
        if (m_offersTransparent) {
            PaintSwatch(kTransparent, 0xFFFFFF);
            DrawLabel(kTransparent, "T", kAlignCenter | kCenterVertically);
        }
        DrawSample();
    }
    int32_t HandleWindowEvent(WEvent* event) override {
        if (event->what == weWindDraw) Draw();
        if (event->what == weMenuTrack) Track(&MenuTrackOf(*event));
        if (event->what == weMenuKey && MenuEventOf(*event).virtualKey == vkEscape)
            MenuEventOf(*event).item = kCancelMenu;
        return 0;
    }

private:
    static Rect SwatchAt(size_t i) {
        const auto left = int16_t(kRecent.left + int32_t(i) * kSwatchStep);
        return {kRecent.top, left, kRecent.bottom, int16_t(left + kSwatchSize)};
    }
    template <class ColorAt>
    static void DrawField(const Rect& r, const ColorAt& colorAt) {
        constexpr int32_t kDepth = 24;
        const int32_t width = RectWidth(&r), height = RectHeight(&r);
        const size_t rowBytes = RowBytes(width, kDepth);
        std::vector<uint8_t> pixels(rowBytes * size_t(height));
        std::vector<uint32_t> row(static_cast<size_t>(width));
        for (int32_t v = 0; v < height; v++) {
            for (int32_t h = 0; h < width; h++) row[size_t(h)] = colorAt(h, v);
            WritePixels(row.data(), width, kDepth, pixels.data() + size_t(v) * rowBytes);
        }
        IDrawPixels({pixels.data(), width, height, kDepth}, nullptr, false, &r, 0, 0xFFFFFF);
        Frame(r);
    }
    static void Frame(Rect r) {
        DInsetRect(&r, -1, -1);
        DSelectNormPen(0, 0);
        DFrameRect(&r);
    }
    static void PaintSwatch(const Rect& r, uint32_t color) {
        DSelectNormPen(color, color);
        DPaintRect(&r);
        Frame(r);
    }
    static void DrawLabel(const Rect& r, const std::string& text, uint32_t flags) {
        DDrawTextInRect(&r, flags, reinterpret_cast<const uint8_t*>(text.data()), int32_t(text.size()),
                        gStandardFonts.application, uint64_t{kNoColor} << 32);
    }
    void DrawSample() {
        const Rect name = {kSample.top, int16_t(kSample.right + 8), kSample.bottom, int16_t(kWidth - 8)};
        EraseBackground(&name);
        PaintSwatch(kSample, m_color == kNoColor ? 0xFFFFFF : m_color);
        std::string digits = "T";
        if (m_color != kNoColor) {
            digits.clear();
            for (int32_t shift = 20; shift >= 0; shift -= 4) digits += "0123456789ABCDEF"[m_color >> shift & 0xF];
        }
        DrawLabel(name, digits, kCenterVertically);
    }

    bool ColorAt(Point where, uint32_t* color) const {
        const auto isIn = [where](const Rect& r) { return DPtInRect(PackPoint(where), &r) != 0; };
        const auto take = [&](uint32_t found) {
            *color = found;
            return true;
        };
        const auto inside = [&](const Rect& r) { return Point{int16_t(where.v - r.top), int16_t(where.h - r.left)}; };
        if (isIn(kGreys)) return take(GreyAt(inside(kGreys).h));
        if (isIn(kMuted)) return take(MutedAt(inside(kMuted).h, inside(kMuted).v));
        if (isIn(kFull)) return take(FullAt(inside(kFull).h, inside(kFull).v));
        if (m_offersTransparent && isIn(kTransparent)) return take(kNoColor);
        for (size_t i = 0; i < gRecent.size(); i++)
            if (isIn(SwatchAt(i))) return take(gRecent[i]);
        return false;
    }
    void Track(MenuTrackEvent* event) {
        uint32_t color = m_start;
        const bool isOn = ColorAt(event->where, &color);
        if (color != m_color) {
            m_color = color;
            const WSetupScope port(window);
            const PenScope pen;
            DrawSample();
        }
        event->item = isOn;
        event->canChoose = isOn;
        event->opensSubMenu = 0;
    }

    const bool m_offersTransparent;
    const uint32_t m_start;
    uint32_t m_color;
};

}  // namespace

bool PopUpColorMenu(const Rect& at, bool offersTransparent, uint32_t* color) {
    const auto menu = std::make_unique<ColorMenu>(offersTransparent, *color);
    if (!MenuPopUpInRect(menu.get(), &at, nullptr, nullptr, kMenuBelow, 0, false)) return false;
    *color = menu->Chosen();
    if (*color == kNoColor) return true;
    gRecent.erase(std::remove(gRecent.begin(), gRecent.end(), *color), gRecent.end());
    gRecent.push_front(*color);
    if (gRecent.size() > kMostRecent) gRecent.pop_back();
    return true;
}
