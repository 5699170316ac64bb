// Finds the point that is nearest to a pixel, or to an exact place. Mapping millions of points to pixels would be slow:
// they are first compared at their exact places. Rounding to pixels moves them by less than a pixel, so only the few
// that may be nearer than the best so far are mapped.
#include "graphs/NearestPoint.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "qxrt/Numerics.h"

double PointDistance(int32_t metric, double dx, double dy) {
    if (metric == kVerticalDistance) return std::fabs(dy);
    if (metric == kHorizontalDistance) return std::fabs(dx);
    return dx * dx + dy * dy;
}

namespace {

constexpr int32_t kRun = 512;

struct Axis {  // converts a value to its distance in pixels from the wanted place
    double factor, offset;

    Axis(const ScaleMap& scale, int32_t pixel)
        : factor((double(scale.pixelEnd) - scale.pixelStart) / (scale.maximum - scale.minimum)),
          offset(scale.pixelStart - scale.minimum * factor - pixel) {}
    bool IsSound() const { return std::isfinite(factor) && std::isfinite(offset); }
};

// The first point, beginning with `from`, whose squared distance isn't larger than the limit; count when there is none.
// NaN is never near.
int32_t SkipFarPoints(const ValueRun& x, const ValueRun& y, int32_t from, int32_t count, const Axis& h, const Axis& v,
                      double squared) {
    const uint8_t *atX = x.At(from), *atY = y.At(from);
    for (; from < count; from++, atX += x.stride, atY += y.stride) {
        double dx, dy;
        std::memcpy(&dx, atX, sizeof dx);
        std::memcpy(&dy, atY, sizeof dy);
        dx = dx * h.factor + h.offset;
        dy = dy * v.factor + v.offset;
        if (dx * dx + dy * dy <= squared) break;
    }
    return from;
}

}  // namespace

NearestPixel FindNearestPixel(const ScaleMap& xScale, const ScaleMap& yScale, const ValueRun& x, const ValueRun& y,
                              int32_t count, const Point32& point, int32_t metric, double nearEnough) {
    const Axis h(xScale, point.h), v(yScale, point.v);
    const bool isPlain = metric != kVerticalDistance && metric != kHorizontalDistance && h.IsSound() && v.IsSound() &&
                         !xScale.mappingMode && !yScale.mappingMode && x.typeCode == kNumDouble &&
                         y.typeCode == kNumDouble;
    // Pixels end at kPixelLimit. A point beyond it may be nearer than its pixel, but not nearer than the limit itself.
    const double toLimit = kPixelLimit - std::max(std::abs(double(point.h)), std::abs(double(point.v)));
    NearestPixel best;
    int32_t pixelsX[kRun], pixelsY[kRun];
    for (int32_t begin = 0, size; begin < count; begin += size) {
        size = std::min(kRun, count - begin);
        if (isPlain && best.index >= 0 && toLimit > 0 && best.distance <= toLimit * toLimit) {
            const double reach = std::sqrt(best.distance) + 0.75;
            begin = SkipFarPoints(x, y, begin, count, h, v, reach * reach);
            if (begin == count) break;
            size = 1;
        }
        ScaleMapValuesToPixels32(xScale, x.typeCode, x.At(begin), x.stride, size_t(size), pixelsX, sizeof *pixelsX);
        ScaleMapValuesToPixels32(yScale, y.typeCode, y.At(begin), y.stride, size_t(size), pixelsY, sizeof *pixelsY);
        for (int32_t i = 0; i < size; i++) {
            if (pixelsX[i] == gapMarker || pixelsY[i] == gapMarker) continue;
            const double distance = PointDistance(metric, double(pixelsX[i]) - point.h, double(pixelsY[i]) - point.v);
            if (best.index >= 0 && distance >= best.distance) continue;
            best = {begin + i, distance};
            if (distance <= nearEnough) return best;
        }
    }
    return best;
}

ExactScale::ExactScale(const ScaleMap& map)
    : m_isLog(map.mappingMode),
      m_start(map.pixelStart),
      m_minimum(Counted(map.minimum)),
      m_factor((double(map.pixelEnd) - map.pixelStart) / (Counted(map.maximum) - m_minimum)) {}
double ExactScale::Counted(double value) const {
    constexpr double kLeast = 1e-300;  // what a logarithmic scale can't show lies far below it
    return m_isLog ? std::log10(std::max(value, kLeast)) : value;
}
double ExactScale::PlaceOf(double value) const {
    constexpr double kFarthest = 1e12;  // also of infinity
    const double place = (Counted(value) - m_minimum) * m_factor + m_start;
    return std::isnan(place) ? gapMarker : std::clamp(place, -kFarthest, kFarthest);
}

NearestPixel FindNearestPlace(const ScaleMap& xScale, const ScaleMap& yScale, const ValueRun& x, const ValueRun& y,
                              int32_t count, double h, double v, int32_t metric) {
    const ExactScale exactX(xScale), exactY(yScale);
    NearestPixel best;
    double xs[kRun], ys[kRun];
    for (int32_t begin = 0; begin < count; begin += kRun) {
        const int32_t size = std::min(kRun, count - begin);
        x.Read(begin, size, xs);
        y.Read(begin, size, ys);
        for (int32_t i = 0; i < size; i++) {
            if (std::isnan(xs[i]) || std::isnan(ys[i])) continue;
            const double distance = PointDistance(metric, exactX.PlaceOf(xs[i]) - h, exactY.PlaceOf(ys[i]) - v);
            if (best.index < 0 || distance < best.distance) best = {begin + i, distance};
        }
    }
    return best;
}
