/*
 * Draws the background grids of control-system plots with their texts, working in plot units until
 * the painter turns them into pixels. DrawSpecialGrid checks the scales, clips to the plot area
 * and picks one grid function from a table. That function sends curves or circles to a
 * GridPainter, which holds the area, both scale maps and the colour, and collects its texts in a
 * list. The texts are drawn last and the order of the list sets their priority, because a text
 * that would cover an earlier one is dropped.
 */
#include "graphs/SpecialGrids.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <cmath>
#include <iterator>
#include <numbers>
#include <string>
#include <utility>
#include <vector>

#include "QXManager/Colors.h"
#include "QXManager/DrawProcs.h"
#include "QXManager/Fonts.h"
#include "QXManager/Pens.h"
#include "QXManager/TextRecord.h"
#include "graphs/GraphData.h"
#include "graphs/ScaleMap.h"
#include "windows/ClipScope.h"

namespace {

constexpr double kPi = std::numbers::pi, kHalfTurn = 180;
constexpr int32_t kCurvePoints = 300;

struct Place {
    double x, y;
};
using Curve = std::vector<Place>;

// Where a text lies from its point: to the right or below, at a quarter, to the left or above.
enum class Beside { After, Quarter, Before };
struct GridLabel {
    Beside horizontal = Beside::After, vertical = Beside::After;
    Place at = {};
    std::string text{};
};

// The buffer holds any finite double in fixed form: at most 309 digits before the point, a sign
// and the few decimals used here. to_chars writes no terminating zero, so the string ends at the
// returned pointer.
std::string Format(double value, int digits, std::chars_format format = std::chars_format::fixed) {
    char text[400];  // to_chars writes a point, whatever the host's decimal sign is
    return {text, std::to_chars(text, std::end(text), value, format, digits).ptr};
}

class GridPainter {
public:
    // Keeps references to both scale maps, so they must outlive the painter. The four ends are in
    // plot units, width and height in pixels.
    GridPainter(const Rect& area, const ScaleMap& x, const ScaleMap& y, uint32_t color)
        : left(x.LowerEnd()),
          right(x.UpperEnd()),
          bottom(y.LowerEnd()),
          top(y.UpperEnd()),
          width(RectWidth(&area)),
          height(RectHeight(&area)),
          upsideDown((y.pixelStart < y.pixelEnd) != y.IsInverted()),
          m_area(area),
          m_x(x),
          m_y(y),
          m_color(color) {}

    int16_t PixelX(double x) const { return Pixel(m_x, x); }
    int16_t PixelY(double y) const { return Pixel(m_y, y); }
    bool Shows(const Place& p) const { return p.x >= left && p.x <= right && p.y >= bottom && p.y <= top; }

    // A line needs two points. Far points arrive pinned to the int16_t range by Pixel, so they
    // stay valid coordinates.
    void Draw(const Curve& curve) const {
        if (curve.size() < 2) return;
        std::vector<Point> points;
        for (const Place& place : curve) points.push_back({PixelY(place.y), PixelX(place.x)});
        const PenScope pen;
        DSelectNormPen(m_color, 0xFFFFFF);
        DPolyLine(points.data(), int32_t(points.size()) - 1);
    }
    void DrawCircle(double x, double y, double radius) const {
        // A scale may run either way in pixels, so minmax sorts the edges. The braced list makes
        // it return values; with two plain arguments it would return references to temporaries
        // that end with this line.
        const auto [l, r] = std::minmax({PixelX(x - radius), PixelX(x + radius)});
        const auto [t, b] = std::minmax({PixelY(y - radius), PixelY(y + radius)});
        const Rect box = {t, l, int16_t(std::min(b + 1, INT16_MAX)), int16_t(std::min(r + 1, INT16_MAX))};
        const PenScope pen;
        DSelectNormPen(m_color, 0xFFFFFF);
        DFrameOval(&box);
    }
    // Draws the texts that don't overlap an earlier one.
    void Draw(const std::vector<GridLabel>& labels) const {
        std::vector<Rect> taken;
        for (const GridLabel& label : labels) {
            const auto* const text = reinterpret_cast<const uint8_t*>(label.text.data());
            const auto length = int32_t(label.text.size());
            Point32 size = {};
            TMeasureText(text, length, gStandardFonts.application, &size);
            const auto begin = [](int32_t anchor, Beside where, int32_t extent) {
                return where == Beside::After     ? anchor
                       : where == Beside::Quarter ? anchor - extent / 4
                                                  : anchor - extent;
            };
            int32_t h = begin(PixelX(label.at.x), label.horizontal, size.h),
                    v = begin(PixelY(label.at.y), label.vertical, size.v);
            // Tested before the text is moved. Otherwise texts whose points lie far outside would
            // be pulled in and pile up at the border.
            const bool meets =
                h < m_area.right && h + size.h > m_area.left && v < m_area.bottom && v + size.v > m_area.top;
            if (!length || !meets) continue;
            // Shifts a text that crosses the border inwards: with an area from 0 to 200 and a text
            // 30 wide, h = 190 becomes 169. The upper limit is applied last, so a text wider than
            // the area keeps its end in view rather than its beginning.
            h = std::min<int32_t>(std::max<int32_t>(h, m_area.left + 1), m_area.right - 1 - size.h);
            v = std::min<int32_t>(std::max<int32_t>(v, m_area.top + 1), m_area.bottom - 1 - size.v);
            const Rect place = {int16_t(v), int16_t(h), int16_t(v + size.v), int16_t(h + size.h)};
            Rect common;
            const auto hides = [&](const Rect& other) { return DSectRect(&place, &other, &common); };
            if (std::any_of(taken.begin(), taken.end(), hides)) continue;
            taken.push_back(place);
            DDrawTextInRect(&place, 0, text, length, gStandardFonts.application, m_color | uint64_t{kNoPlotColor} << 32,
                            0);
        }
    }

    const double left, right, bottom, top, width, height;
    const bool upsideDown;

private:
    // Linear mapping: with minimum 0, maximum 10, pixelStart 200 and pixelEnd 0 the factor is -20,
    // and 5 lands on pixel 100. Maximum and minimum must differ, which DrawSpecialGrid checks.
    static int16_t Pixel(const ScaleMap& map, double value) {
        const double factor = (double(map.pixelEnd) - map.pixelStart) / (map.maximum - map.minimum);
        const double pixel = (value - map.minimum) * factor + map.pixelStart;
        // Converting NaN to an integer is undefined, and clamp would let it through, so it is
        // caught first. Infinities become the limits.
        return std::isnan(pixel) ? int16_t{0} : int16_t(std::clamp(pixel, -32768.0, 32767.0));
    }
    const Rect m_area;
    const ScaleMap &m_x, &m_y;
    const uint32_t m_color;
};

void DrawNyquistGrid(const GridPainter& grid, bool withLabels) {
    grid.Draw({{grid.left, 0}, {grid.right, 0}});
    // The contour of 0 dB is this straight line, equally far from 0 and -1. The list below leaves
    // out 0 because square - 1 would be zero.
    grid.Draw({{-0.5, grid.bottom}, {-0.5, grid.top}});
    std::vector<GridLabel> labels;
    for (const double decibels : {-20, -10, -6, -4, -2, 2, 4, 6, 10, 20}) {
        const double magnitude = std::pow(10, decibels / 20), square = magnitude * magnitude;
        // For 6 dB the magnitude is about 1.995 and its square 3.981, which gives the centre -1.34
        // and the radius 0.67. Negative decibels put the centre right of the origin.
        const double centre = -square / (square - 1), radius = std::fabs(magnitude / (square - 1));
        grid.DrawCircle(centre, 0, radius);
        const bool isBelow = -grid.bottom > grid.top;
        GridLabel label = {
            Beside::After, Beside::After, {centre, isBelow ? -radius : radius}, Format(decibels, 0) + " dB"};
        if (centre < grid.left || centre > grid.right) {  // moves the text to where the circle leaves the plot area
            const double edge = centre < grid.left ? grid.left : grid.right, away = edge - centre;
            // Height of the circle at the border, by Pythagoras. The max covers a circle that
            // doesn't reach the border.
            const double rise = std::sqrt(std::max(radius * radius - away * away, 0.0));
            label.at = {edge, isBelow ? -rise : rise};
        }
        // Must follow the step above, which can leave the point still too high or too low. The
        // centre lies at height 0, so edge is also the vertical distance from it.
        if (label.at.y > grid.top || label.at.y < grid.bottom) {
            const double edge = label.at.y > grid.top ? grid.top : grid.bottom;
            const double aside = std::sqrt(std::max(radius * radius - edge * edge, 0.0));
            label.at = {centre + (centre + aside <= grid.right ? aside : -aside), edge};
        }
        label.vertical = (label.at.y > 0) != grid.upsideDown ? Beside::Before : Beside::After;
        labels.push_back(label);
    }
    if (withLabels) grid.Draw(labels);
}

struct Response {
    double gain, phase;  // gain in dB, phase in radians
};
// Converts the response of an open loop G to that of the closed loop T = G / (1 + G), or back: G = T / (1 - T).
Response CloseLoop(const Response& open, bool back) {
    // Example: 0 dB with phase 0 is G = 1, so T is 0.5 or -6.02 dB; with back set, -6.02 dB leads
    // to 0 dB again.
    const double magnitude = std::pow(10, open.gain / 20);
    const double real = magnitude * std::cos(open.phase), imaginary = magnitude * std::sin(open.phase);
    const double otherReal = back ? 1 - real : 1 + real, otherImaginary = back ? -imaginary : imaginary;
    // The phase is the difference of two atan2 results and can lie beyond half a turn, so the
    // callers take its size or fold it. A zero denominator gives an infinite gain, which they
    // skip.
    return {20 * std::log10(magnitude / std::hypot(otherReal, otherImaginary)),
            std::atan2(imaginary, real) - std::atan2(otherImaginary, otherReal)};
}

struct NicholsContours {
    std::vector<double> phases;      // phases of the closed loop, in degrees
    std::array<double, 12> gains{};  // gains of the closed loop, in dB
    NicholsContours(double lowerPhase, double upperPhase, double lowerGain, double upperGain) {
        // The start values are the wrong way round: if no sample is finite, mostPhase stays below
        // leastPhase and FindPhases falls back on its fixed list.
        double leastPhase = kHalfTurn, mostPhase = 0, leastGain = HUGE_VAL, mostGain = -HUGE_VAL;
        // Corners, centre and four inner points of the visible gain range, over open-loop phases
        // from 180 down to 0 degrees. The plot's own phase limits don't matter here, as the
        // contours repeat in every half turn.
        constexpr Place kSamples[] = {{0, 0},       {0, 1},       {1, 0},       {1, 1},      {0.5, 0.5},
                                      {0.25, 0.25}, {0.25, 0.75}, {0.75, 0.25}, {0.75, 0.75}};
        for (const Place& at : kSamples) {
            const Response closed = CloseLoop({lowerGain + at.y * (upperGain - lowerGain), kPi * (1 - at.x)}, false);
            const double phase = std::fabs(closed.phase) * kHalfTurn / kPi;
            if (!std::isfinite(closed.gain) || !std::isfinite(phase)) continue;
            leastPhase = std::min(leastPhase, phase);
            mostPhase = std::max(mostPhase, phase);
            leastGain = std::min(leastGain, closed.gain);
            mostGain = std::max(mostGain, closed.gain);
        }
        FindPhases(upperPhase - lowerPhase > kHalfTurn, std::floor(leastPhase),
                   std::min(std::ceil(mostPhase), kHalfTurn));
        FindGains(std::isfinite(leastGain) ? std::floor(leastGain) : -20,
                  std::isfinite(mostGain) ? std::ceil(mostGain) : 20);
    }

private:
    // The step doubles after every second phase, so the lines are densest near the start. From 0
    // to 180 the first step is 2.5 and the phases are 0, 2.5, 5, 10, 15, 25, 35, 55, 75, 115, 155
    // and the closing 180.
    void FindPhases(bool isWide, double from, double to) {
        if (isWide || !(to > from)) {
            phases = {0.05, 1, 5, 7.5, 10, 20, 30, 50, 90, 120, 150, 180};
            return;
        }
        double step = (to - from) / 72;
        for (double phase = from; phase < to;) {
            phases.push_back(phase);
            phase += step;
            if (phases.size() % 2 == 0) step *= 2;
        }
        phases.push_back(to);
    }
    // Fills the gains in order from one end to the other. A range across 0 dB is extended to twice
    // its limits: -20 to 20 gives 40, 20, 10, 5, 0, -0.625, -2, -3, -5, -10, -20 and -40.
    void FindGains(double low, double high) {
        if (low < 0 && high >= 0) {
            gains = {2 * high, high,    high / 2, high / 4, 0,   low / 32,
                     low / 16, low / 8, low / 4,  low / 2,  low, 2 * low};
            for (double& gain : gains) gain = gain > 1 ? std::ceil(gain) : gain <= -1 ? std::floor(gain) : gain;
            return;
        }
        // On one side of 0 dB the gains approach the end nearer to zero by halves: -40 to -8 gives
        // -40, -24, -16, -12 and so on.
        const double first = high < 0 ? low : high, other = high < 0 ? high : low;
        gains[0] = first;
        for (size_t i = 1; i < gains.size(); i++) gains[i] = other + (first - other) / std::exp2(double(i));
    }
};

void DrawNicholsGrid(const GridPainter& grid, bool withLabels) {
    const double firstHalf = std::floor(grid.left / kHalfTurn), lastHalf = std::ceil(grid.right / kHalfTurn);
    // With lines closer than pixels the grid would only be a grey area.
    if (!(lastHalf > firstHalf) || lastHalf - firstHalf > grid.width) return;
    const NicholsContours contours(grid.left, grid.right, grid.bottom, grid.top);
    // A contour lies within half a turn, and is repeated in each further half, mirrored in every other one. shown: its
    // highest visible point.
    const auto drawContour = [&](const Curve& contour, Place* shown) {
        bool found = false;
        // Counting i ends even where half + 1 equals half in a double.
        for (double i = 0; i < lastHalf - firstHalf; i++) {
            const double half = firstHalf + i;
            const bool isOdd = std::fmod(std::fabs(half), 2) == 1;
            // Half -2 starts at -360 and runs forwards, half -1 starts at 0 and runs backwards, so
            // the two copies meet at -180.
            const double turn = (half + (isOdd ? 1 : 0)) * kHalfTurn;
            Curve copy;
            for (const Place& p : contour) {
                // Folds a phase into 0 to 180: -200 becomes 200 and then 160.
                const double phase = std::fmod(std::fabs(p.x), 2 * kHalfTurn);
                const double within = phase > kHalfTurn ? 2 * kHalfTurn - phase : phase;  // from 0 to 180
                copy.push_back({isOdd ? turn - within : turn + within, p.y});
            }
            grid.Draw(copy);
            for (const Place& p : copy) {
                if (!shown || !grid.Shows(p) || (found && p.y <= shown->y)) continue;
                *shown = p;
                found = true;
            }
        }
        return found;
    };
    for (const double phase : contours.phases) {
        Curve contour;
        const double from = contours.gains.back(), to = contours.gains.front();
        for (int32_t i = 0; i < kCurvePoints; i++) {
            const Response open =
                CloseLoop({from + (to - from) * i / (kCurvePoints - 1), phase * kPi / kHalfTurn}, true);
            if (std::isfinite(open.gain)) contour.push_back({open.phase * kHalfTurn / kPi, open.gain});
        }
        drawContour(contour, nullptr);
    }
    std::vector<GridLabel> labels;
    for (const double gain : contours.gains) {
        Curve contour;
        for (int32_t i = 0; i < kCurvePoints; i++) {
            // Starts just above zero because at 0 dB and phase 0 the denominator 1 - T vanishes.
            // At 0.001 radians the open-loop gain there is about 60 dB.
            const Response open = CloseLoop({gain, 0.001 + (3.14 - 0.001) * i / (kCurvePoints - 1)}, true);
            if (std::isfinite(open.gain)) contour.push_back({open.phase * kHalfTurn / kPi, open.gain});
        }
        GridLabel label;
        if (!drawContour(contour, &label.at)) continue;
        label.text = Format(gain, 2) + " dB";
        labels.push_back(label);
    }
    if (withLabels) grid.Draw(labels);
}

// The visible part of the left half plane, with its lower half folded onto the upper one.
struct LeftHalf {
    explicit LeftHalf(const GridPainter& grid) : far(grid.left), near(std::min(grid.right, 0.0)) {
        // Heights from -5 to -1 become 1 to 5, and heights from -3 to 2 become 0 to 3.
        low = grid.bottom >= 0 ? grid.bottom : grid.top < 0 ? -grid.top : 0;
        high = grid.bottom >= 0 ? grid.top : grid.top < 0 ? -grid.bottom : std::max(grid.top, -grid.bottom);
    }
    // A plot wholly right of the imaginary axis has near at or below far. Leaving then also avoids
    // dividing by a zero difference.
    bool IsSeen() const { return far < near && low < high; }
    double far, near, low = 0, high = 0;
};

void DrawSPlaneGrid(const GridPainter& grid, bool withLabels) {
    constexpr int32_t kRays = 10, kArcs = 8, kArcPoints = 50;
    const LeftHalf seen(grid);
    if (!seen.IsSeen()) return;
    // Rays with equal angles between them on the screen. The corners of the visible part determine the first and the
    // last angle.
    const double perX = grid.width / (seen.near - seen.far), perY = grid.height / (seen.high - seen.low);
    const double first = std::atan2(-seen.near * perX, seen.high * perY),
                 last = std::atan2(-seen.far * perX, seen.low * perY);
    const bool isAbove = grid.top >= std::fabs(grid.bottom);
    std::vector<GridLabel> labels;
    double rays[kRays] = {}, longest = 0;  // angles from the imaginary axis, on the side of the arcs' texts
    int32_t longestRay = 0;
    for (int32_t i = 0; i < kRays; i++) {
        const double angle = first + (last - first) * i / (kRays - 1);  // from the imaginary axis, on the screen
        const double slope = std::sin(angle) / perX, rise = std::cos(angle) * (grid.top - grid.bottom) / grid.height;
        // The ray ends at the first edge that it meets.
        for (const double side : {-1.0, 1.0}) {
            const double limit = side > 0 ? grid.top : -grid.bottom;
            if (limit <= 0) continue;
            // A ray that hardly rises never meets the top, and one that hardly leans never meets
            // the left edge. The infinite length lets the other edge decide.
            const double toTop = rise > 1e-12 ? limit / rise : HUGE_VAL,
                         toLeft = slope > 1e-12 ? -seen.far / slope : HUGE_VAL;
            const double length = std::min(toTop, toLeft);
            if (!std::isfinite(length)) continue;
            const Place end = {-slope * length, side * rise * length};
            grid.Draw({{0, 0}, end});
            const double damping = std::fabs(end.x) / std::hypot(end.x, end.y);
            labels.push_back({Beside::After, side > 0 ? Beside::After : Beside::Before, end, Format(damping, 2)});
            if ((side > 0) != isAbove) continue;
            // Measured again in plot units, since angle holds for the screen, where the axes can
            // have different scales.
            rays[i] = std::atan2(std::fabs(end.x), std::fabs(end.y));
            const double reach = std::hypot(end.x, end.y);
            if (reach < longest) continue;
            longest = reach;
            longestRay = i;
        }
    }
    // The arcs' texts go halfway between the longest ray and the next one. If the longest ray is
    // the last, it is paired with itself.
    const double middle = (rays[longestRay] + rays[std::min(longestRay + 1, kRays - 1)]) / 2;
    const double nearest = std::hypot(seen.near, seen.low), farthest = std::hypot(seen.far, seen.high);
    for (int32_t i = 0; i < kArcs; i++) {
        // With near and low at 0, far at -3 and high at 4, the radii go from 0 to 4.375 in steps
        // of 0.625. The farthest corner, at 5, gets no arc.
        const double radius = nearest + i * (farthest - nearest) / kArcs;
        Curve arc;
        for (int32_t k = 0; k < kArcPoints; k++) {
            // Between half a turn and a full one the sine is negative, so the arc passes from the
            // bottom through the left half plane to the top.
            const double angle = kPi + k * kPi / (kArcPoints - 1);
            arc.push_back({radius * std::sin(angle), radius * std::cos(angle)});
        }
        grid.Draw(arc);
        const Place at = {-radius * std::sin(middle), (isAbove ? 1 : -1) * radius * std::cos(middle)};
        constexpr size_t kWidth = 6;
        std::string text = Format(radius, 2, std::chars_format::general);
        // Pads on the left to six characters. The min keeps the unsigned difference from wrapping
        // for a longer text such as 1.2e+06.
        text.insert(0, kWidth - std::min(text.size(), kWidth), ' ');
        labels.push_back({Beside::Quarter, Beside::Quarter, at, std::move(text)});
    }
    if (withLabels) grid.Draw(labels);
}

void DrawZPlaneGrid(const GridPainter& grid, bool withLabels) {
    constexpr int32_t kFrequencies = 10, kPoints = 90;
    constexpr double kStep = 0.314, kLongest = 3.14;
    // This is z = exp(s): the left half plane falls inside the unit circle and the imaginary axis
    // onto it.
    const auto fromSPlane = [](double x, double y) {
        return Place{std::exp(x) * std::cos(y), std::exp(x) * std::sin(y)};
    };
    std::vector<GridLabel> labels;
    std::vector<double> shown;
    for (int32_t i = 1; i <= kFrequencies; i++) {
        const double frequency = i * kStep;
        Curve curve;
        GridLabel label;
        bool found = false;
        for (int32_t k = 0; k < kPoints; k++) {
            const double angle = kPi + k * kPi / (kPoints - 1);
            const Place place = fromSPlane(frequency * std::sin(angle), frequency * std::cos(angle));
            curve.push_back(place);
            if (!grid.Shows(place) || (found && place.y <= label.at.y)) continue;
            label.at = place;
            found = true;
        }
        grid.Draw(curve);
        if (!found) continue;
        label.text = Format(frequency / kPi, 1) + " pi/T";
        labels.push_back(label);
        shown.push_back(frequency);
    }
    // The damping texts lie halfway between the two middle frequency curves in view. With all ten
    // in view pair is 4 and the radius (1.57 + 1.884) / 2 = 1.727. A single curve is paired with
    // itself.
    const size_t pair = shown.empty() ? 0 : (shown.size() - 1) / 2;
    const double radius =
        shown.empty() ? kLongest / 2 : (shown[pair] + shown[std::min(pair + 1, shown.size() - 1)]) / 2;
    const double side = grid.top + grid.bottom > 0 ? 1 : -1;
    for (int32_t i = 0; i <= kFrequencies; i++) {
        // The lines go from the imaginary axis, with damping 0, to the negative real axis, with
        // damping 1, where both halves coincide.
        const double angle = i * kPi / 20;  // the angle from the imaginary axis
        for (const double half : {1.0, -1.0}) {
            Curve curve;
            for (int32_t k = 0; k < kPoints; k++) {
                const double length = k * kLongest / (kPoints - 1);
                curve.push_back(fromSPlane(-length * std::sin(angle), half * length * std::cos(angle)));
            }
            grid.Draw(curve);
        }
        const Place at = fromSPlane(-radius * std::sin(angle), side * radius * std::cos(angle));
        labels.push_back({Beside::Quarter, Beside::Quarter, at, Format(std::sin(angle), 2)});  // the damping
    }
    if (withLabels) grid.Draw(labels);
}

}  // namespace

void DrawSpecialGrid(const Rect& area, const ScaleMap& x, const ScaleMap& y, int32_t graphType, uint32_t color,
                     bool withLabels) {
    // Equal limits would divide by zero in Pixel. The finite differences also rule out limits that
    // are NaN or infinite.
    const bool isGood = x.maximum != x.minimum && y.maximum != y.minimum && std::isfinite(x.maximum - x.minimum) &&
                        std::isfinite(y.maximum - y.minimum);
    if (color == kNoPlotColor || !isGood || DEmptyRect(&area)) return;
    // The order must match the graph types from kFirstSpecialXYGraph on, since the distance from
    // that type is the index.
    constexpr void (*kGrids[])(const GridPainter&, bool) = {DrawNyquistGrid, DrawNicholsGrid, DrawSPlaneGrid,
                                                            DrawZPlaneGrid};
    const int32_t which = graphType - kFirstSpecialXYGraph;
    if (which < 0 || which >= int32_t(std::size(kGrids))) return;
    // Has to live until the grid is drawn, because circles and contours run past the plot area.
    const ClipScope clipped(area);
    kGrids[which](GridPainter(area, x, y, color), withLabels);
}
