// Converts between values and pixels. This runs for every point of a plot each time the plot is drawn: so the
// logarithms of the range and the factor are computed once for many values, and each type has a loop of its own.
#include "graphs/ScaleMap.h"

#include <cmath>
#include <cstring>
#include <numbers>

#include "mgcore/ATime128.h"
#include "mgcore/DebugStream.h"
#include "mgcore/Numerics.h"
#include "mgcore/PinnedInteger.h"

// Types 468 to 470 of the engine's table have the same offsets.
static_assert(offsetof(ScaleMap, arcCentre) == 72 && offsetof(ScaleMap, pixelStart) == 80);
// The 9 doubles fill the first 72 bytes; the mode at 88 is followed by both colours at 92 and 96,
// and the pointer is aligned to 104. A new or reordered field shifts these offsets and stops the
// build here.
static_assert(offsetof(ScaleMap, mappingMode) == 88 && offsetof(ScaleMap, markers) == 104);
// The count takes 4 bytes, and 4 more of padding align the first double. Each marker ends with 4
// bytes of padding after its colour.
static_assert(offsetof(ScaleMarkerArray, markers) == 8 && sizeof(ScaleMarker) == 16);

namespace {

constexpr double kTwoPi = 2 * std::numbers::pi;

// Being plain bytes, it has a size of exactly 10 and no alignment, so packed arrays of extended
// numbers can be walked with sizeof(Extended) as the stride.
struct Extended {
    uint8_t bytes[10];
};

double Load(const Extended* x) {
    double value = 0;
    ConvertNum(kNumExtended, x, kNumDouble, &value);
    return value;
}
double Load(const ATime128* x) {
    ATime128 time;
    std::memcpy(&time, x, sizeof time);
    return static_cast<double>(Fixed128ToExtended(time));
}
// Serves the plain numeric types. For Extended and ATime128 the overloads above are chosen, as an
// ordinary function wins over a template that matches equally well.
template <class T>
double Load(const T* x) {  // elements of flat records may be unaligned
    T value;
    std::memcpy(&value, x, sizeof value);
    return static_cast<double>(value);
}

void Store(double value, Extended* out) { ConvertNum(kNumDouble, &value, kNumExtended, out); }
void Store(double value, ATime128* out) {
    ATime128 time;
    Fixed128FromDouble(&time, value);
    std::memcpy(out, &time, sizeof time);
}
template <class T>
void Store(double value, T* out) {
    T stored;
    // Casting a double that lies outside the range of T would be undefined, so integers go through
    // PinnedInteger instead of a plain cast.
    if constexpr (std::is_integral_v<T>) stored = PinnedInteger<T>(value);
    else stored = static_cast<T>(value);
    std::memcpy(out, &stored, sizeof stored);
}

// Calls function with a null pointer of the elements' type.
template <class Function>
void WithElementType(int32_t code, const Function& function) {
    // Clearing bit 0x10 turns 19 into 3, for example. The check for 1 to 30 matters:
    // kTimeStampCode is 84, or 0x54, which has that bit too and would otherwise become 68 and miss
    // its case.
    const int32_t low = code & 0xff;
    if (low >= 1 && low <= 30) code &= ~0x10;  // enumerations, and numbers with units, count as plain numbers
    // The pointer only carries the type, from which the generic lambda deduces T; it must not be
    // read. For an unknown code function isn't called at all, so the caller's output keeps its old
    // contents.
    switch (code) {
        case kNumI8: return function(static_cast<int8_t*>(nullptr));
        case kNumI16: return function(static_cast<int16_t*>(nullptr));
        case kNumI32: return function(static_cast<int32_t*>(nullptr));
        case kNumI64: return function(static_cast<int64_t*>(nullptr));
        case kNumU8: return function(static_cast<uint8_t*>(nullptr));
        case kNumU16: return function(static_cast<uint16_t*>(nullptr));
        case kNumU32: return function(static_cast<uint32_t*>(nullptr));
        case kNumU64: return function(static_cast<uint64_t*>(nullptr));
        case kNumSingle: return function(static_cast<float*>(nullptr));
        case kNumDouble: return function(static_cast<double*>(nullptr));
        case kNumExtended: return function(static_cast<Extended*>(nullptr));
        case kTimeStampCode: return function(static_cast<ATime128*>(nullptr));
        default: DbgMsg(kDWarn) << "This representation can't be mapped yet";
    }
}

// Strides count bytes, so the step is made on a char pointer. With a stride of 0 the same element
// is used again, and negative strides walk backwards.
template <class T>
T* Advance(T* element, ptrdiff_t stride) {
    using Byte = std::conditional_t<std::is_const_v<T>, const char, char>;
    return reinterpret_cast<T*>(reinterpret_cast<Byte*>(element) + stride);
}

// Rounds to the nearest pixel, and halves away from 0.
int32_t PixelAt(double position) {
    // NaN fails both comparisons and passes through unchanged until the return statement replaces
    // it.
    const double pinned = position > kPixelLimit ? kPixelLimit : position < -kPixelLimit ? -kPixelLimit : position;
    // The cast below cuts off the fraction, so half a pixel is added away from 0 first: 2.5
    // becomes 3 and -2.5 becomes -3. At the limit 15000.5 is cut to 15000, so no number reaches
    // gapMarker.
    const double rounded = pinned + std::copysign(0.5, pinned);
    return position == position ? static_cast<int32_t>(rounded) : gapMarker;
}

// NaN has to stay NaN here, as PixelAt makes a gap of it. The infinite value for 0 and below is
// pinned to the pixel limit on the side of the minimum instead.
double Log10(double value) {  // 0 and below become a value below the whole scale
    return value > 0 ? std::log10(value) : std::isnan(value) ? value : -HUGE_VAL;
}

// A linear function from values to pixels. On a logarithmic scale minimum and factor refer to
// logarithms, so callers must pass Log10(value) to PositionOf. With 0 to 10 on pixels 200 to 100
// the factor is -10, and 2.5 lands at 0 + 2.5 * -10 + 200 = 175.
struct Range {
    double minimum, factor, pixelStart;

    // The factor is computed from the member minimum, which is already a logarithm where needed;
    // so minimum must stay declared before factor. One pixel is widened to double first, so that
    // the difference can't overflow.
    Range(double from, double to, bool linear, int32_t startPixel, int32_t endPixel)
        : minimum(linear ? from : Log10(from)),
          factor((static_cast<double>(endPixel) - startPixel) / ((linear ? to : Log10(to)) - minimum)),
          pixelStart(startPixel) {}
    double PositionOf(double value) const { return (value - minimum) * factor + pixelStart; }
};

// Does the work for both pixel sizes. The type, the kind of scale and the strides are settled
// before the loop, so the loop itself has no branches for them.
template <class Pixel>
void MapToPixels(int32_t typeCode, const void* values, ptrdiff_t valueStride, size_t count, Pixel* pixels,
                 ptrdiff_t pixelStride, const Range& givenRange, bool linear) {
    WithElementType(typeCode, [&]<class T>(T*) {
        const Range range = givenRange;
        const auto* value = static_cast<const T*>(values);
        Pixel* pixel = pixels;
        // Moves the shared value and pixel pointers, so it may run just once per call. Each value
        // is loaded before the pointers advance, which lets a stride of 0 or unaligned records
        // work like packed arrays.
        const auto run = [&](const auto& position, ptrdiff_t from, ptrdiff_t to) {
            for (size_t i = 0; i < count; i++) {
                *pixel = static_cast<Pixel>(PixelAt(position(Load(value))));
                value = Advance(value, from);
                pixel = Advance(pixel, to);
            }
        };
        const auto linearPosition = [&](double v) { return range.PositionOf(v); };
        if (!linear) run([&](double v) { return range.PositionOf(Log10(v)); }, valueStride, pixelStride);
        else if (valueStride == sizeof(T) && pixelStride == sizeof(Pixel))
            run(linearPosition, sizeof(T), sizeof(Pixel));  // constant strides make the loop faster
        else run(linearPosition, valueStride, pixelStride);
    });
}

// The inverse of MapToPixels. With a linear range of 0 to 10 on pixels 0 to 200 the factor is
// 0.05, and pixel 50 gives 2.5. Pixels beyond the ends are extrapolated, and gapMarker counts as
// an ordinary pixel: it doesn't turn back into NaN.
template <class Pixel>
void MapToValues(int32_t typeCode, const Pixel* pixel, ptrdiff_t pixelStride, size_t count, void* values,
                 ptrdiff_t valueStride, double minimum, double maximum, bool linear, int32_t pixelStart,
                 int32_t pixelEnd) {
    const double first = linear ? minimum : Log10(minimum), last = linear ? maximum : Log10(maximum);
    const double factor = (last - first) / (static_cast<double>(pixelEnd) - pixelStart);
    WithElementType(typeCode, [&]<class T>(T*) {
        auto* value = static_cast<T*>(values);
        for (size_t i = 0; i < count; i++) {
            double x = (*pixel - static_cast<double>(pixelStart)) * factor + first;
            // This is 10 to the power of x. With 1 to 1000 on pixels 0 to 300 the factor is 0.01,
            // so pixel 100 gives x = 1 and the value 10.
            if (!linear) x = std::exp(x * std::numbers::ln10);
            // This also covers a scale whose ends share one pixel: there the factor isn't finite,
            // but that pixel still gives the minimum, as the start is tested first.
            if (*pixel == pixelStart) x = minimum;  // without rounding errors at the ends
            else if (*pixel == pixelEnd) x = maximum;
            Store(x, value);
            pixel = Advance(pixel, pixelStride);
            value = Advance(value, valueStride);
        }
    });
}

// The bounds are put in order first, because pixelEnd is the smaller one on scales that grow
// upwards or to the left: 200 to 100 must pin to 100 and 200. Both ends have to fit into 16 bits.
int16_t PinToScale(const ScaleMap& map, int32_t pixel) {
    const int32_t low = map.pixelStart < map.pixelEnd ? map.pixelStart : map.pixelEnd;
    const int32_t high = map.pixelStart < map.pixelEnd ? map.pixelEnd : map.pixelStart;
    return static_cast<int16_t>(Pin(pixel, low, high));
}

// Time stamps don't go through ConvertNum but through the same conversion as in the loops above.
double ToDouble(int32_t typeCode, const void* value) {
    double number = 0;
    if (typeCode == kTimeStampCode) return Load(static_cast<const ATime128*>(value));
    ConvertNum(typeCode, value, kNumDouble, &number);
    return number;
}
void FromDouble(double number, int32_t typeCode, void* value) {
    if (typeCode == kTimeStampCode) Store(number, static_cast<ATime128*>(value));
    else ConvertNum(kNumDouble, &number, typeCode, value);
}

// The limits are applied before the cast, which would be undefined for larger numbers. std::fmax
// drops a NaN in favour of its other argument, so NaN ends up as -32768.
int16_t Coordinate(double position) {
    return static_cast<int16_t>(std::fmin(std::fmax(position + 0.5, INT16_MIN), INT16_MAX));
}

}  // namespace

// The flag linear is passed twice: Range needs it for its ends, and MapToPixels to choose whether
// each value's logarithm is taken. Both must agree.
void MapValuesToPixels32(int32_t typeCode, const void* values, ptrdiff_t valueStride, size_t count, int32_t* pixels,
                         ptrdiff_t pixelStride, double minimum, double maximum, bool linear, int32_t pixelStart,
                         int32_t pixelEnd) {
    MapToPixels(typeCode, values, valueStride, count, pixels, pixelStride,
                {minimum, maximum, linear, pixelStart, pixelEnd}, linear);
}
// Pixels of at most 15000 on either side of 0, and gapMarker with 15005, fit into 16 bits, so the
// narrower type loses nothing.
void MapValuesToPixels16(int32_t typeCode, const void* values, ptrdiff_t valueStride, size_t count, int16_t* pixels,
                         ptrdiff_t pixelStride, double minimum, double maximum, bool linear, int32_t pixelStart,
                         int32_t pixelEnd) {
    MapToPixels(typeCode, values, valueStride, count, pixels, pixelStride,
                {minimum, maximum, linear, pixelStart, pixelEnd}, linear);
}
void MapPixels32ToValues(int32_t typeCode, const int32_t* pixels, ptrdiff_t pixelStride, size_t count, void* values,
                         ptrdiff_t valueStride, double minimum, double maximum, bool linear, int32_t pixelStart,
                         int32_t pixelEnd) {
    MapToValues(typeCode, pixels, pixelStride, count, values, valueStride, minimum, maximum, linear, pixelStart,
                pixelEnd);
}
void MapPixels16ToValues(int32_t typeCode, const int16_t* pixels, ptrdiff_t pixelStride, size_t count, void* values,
                         ptrdiff_t valueStride, double minimum, double maximum, bool linear, int32_t pixelStart,
                         int32_t pixelEnd) {
    MapToValues(typeCode, pixels, pixelStride, count, values, valueStride, minimum, maximum, linear, pixelStart,
                pixelEnd);
}

// Every mapping mode other than 0 is mapped as logarithmic, here and in the three functions below.
void ScaleMapValuesToPixels32(const ScaleMap& map, int32_t typeCode, const void* values, ptrdiff_t valueStride,
                              size_t count, int32_t* pixels, ptrdiff_t pixelStride) {
    MapValuesToPixels32(typeCode, values, valueStride, count, pixels, pixelStride, map.minimum, map.maximum,
                        !map.mappingMode, map.pixelStart, map.pixelEnd);
}
void ScaleMapValuesToPixels16(const ScaleMap& map, int32_t typeCode, const void* values, ptrdiff_t valueStride,
                              size_t count, int16_t* pixels, ptrdiff_t pixelStride) {
    MapValuesToPixels16(typeCode, values, valueStride, count, pixels, pixelStride, map.minimum, map.maximum,
                        !map.mappingMode, map.pixelStart, map.pixelEnd);
}
void ScaleMapPixels32ToValues(const ScaleMap& map, int32_t typeCode, const int32_t* pixels, ptrdiff_t pixelStride,
                              size_t count, void* values, ptrdiff_t valueStride) {
    MapPixels32ToValues(typeCode, pixels, pixelStride, count, values, valueStride, map.minimum, map.maximum,
                        !map.mappingMode, map.pixelStart, map.pixelEnd);
}
void ScaleMapPixels16ToValues(const ScaleMap& map, int32_t typeCode, const int16_t* pixels, ptrdiff_t pixelStride,
                              size_t count, void* values, ptrdiff_t valueStride) {
    MapPixels16ToValues(typeCode, pixels, pixelStride, count, values, valueStride, map.minimum, map.maximum,
                        !map.mappingMode, map.pixelStart, map.pixelEnd);
}

void ScaleMapValueRunToPixels(const ScaleMap& map, size_t count, int32_t* pixels, ptrdiff_t pixelStride, double first,
                              double step) {
    const bool linear = !map.mappingMode;
    const Range range(map.minimum, map.maximum, linear, map.pixelStart, map.pixelEnd);
    // Both are used for linear scales only, where equal steps in values are equal steps in pixels:
    // with 0 to 10 on pixels 0 to 100, a first value of 2 and a step of 0.5 give 20 and 5, hence
    // 20, 25, 30. On a logarithmic scale each value needs a logarithm of its own.
    const double firstPosition = range.PositionOf(first), stepPixels = step * range.factor;
    for (size_t i = 0; i < count; i++) {
        const auto index = static_cast<double>(i);  // adding up steps would add up rounding errors
        *pixels = PixelAt(linear ? firstPosition + index * stepPixels : range.PositionOf(Log10(first + index * step)));
        pixels = Advance(pixels, pixelStride);
    }
}

void ScaleMapValueToPinnedPixel(const ScaleMap& map, int32_t typeCode, const void* value, int16_t* pixel) {
    int16_t mapped = PinToScale(map, map.pixelStart);  // stays for values that can't be mapped
    // With a count of 1 the strides don't matter. A NaN comes back as gapMarker and is then pinned
    // like other pixels, which puts it at the larger pixel of the two ends.
    ScaleMapValuesToPixels16(map, typeCode, value, 0, 1, &mapped, 0);
    *pixel = PinToScale(map, mapped);
}

void ScaleMapPinnedPixelToValue(const ScaleMap& map, int32_t typeCode, int16_t* pixel, void* value) {
    *pixel = PinToScale(map, *pixel);
    // The pixel was pinned first, and written back for the caller, so the value belongs to the
    // place that the caller now holds.
    ScaleMapPixels16ToValues(map, typeCode, pixel, 0, 1, value, 0);
}

double ScaleMapValueToAngle(const ScaleMap& map, double value) {
    if (std::isnan(value)) value = 0;
    // NaN has become 0 by now, and the limits then move it into the range, as they do with other
    // values outside. So the angle stays on the arc.
    value = std::fmin(std::fmax(value, map.LowerEnd()), map.UpperEnd());
    // The fraction runs from 0 at the minimum to 1 at the maximum, also when the scale is
    // inverted, since both differences change sign. On 1 to 100 the value 10 gives 1/2; with an
    // arcStart of 5 pi/4 and an arcSpan of 3 pi/2 the angle is pi/2, the top. Angles may go below
    // 0.
    const double fraction = map.mappingMode ? std::log10(value / map.minimum) / std::log10(map.maximum / map.minimum)
                                             : (value - map.minimum) / (map.maximum - map.minimum);
    // If both ends are equal: the beginning of the arc.
    return map.arcStart - (std::isfinite(fraction) ? fraction : 0) * map.arcSpan;
}

// Vertical coordinates grow downwards while angles count counter-clockwise, so the sine is
// subtracted. Point takes v before h. From a centre at 50, 50 with radius 40, an angle of pi/2
// gives v = 10 and h = 50.
void ScaleMapAngleToArcPoint(const ScaleMap& map, double radius, Point* point, double angle) {
    *point = {Coordinate(map.arcCentre.v - radius * std::sin(angle)),
              Coordinate(map.arcCentre.h + radius * std::cos(angle))};
}

void ScaleMapValueToArcPoint(const ScaleMap& map, double radius, int32_t typeCode, const void* value, Point* point) {
    ScaleMapAngleToArcPoint(map, radius, point, ScaleMapValueToAngle(map, ToDouble(typeCode, value)));
}

void ScaleMapPointToAngle(const ScaleMap& map, Point point, double* angle) {
    *angle = std::atan2(map.arcCentre.v - point.v, point.h - map.arcCentre.h);  // 0 for the centre itself
    // atan2 gives negative angles for points below the centre: straight below it -pi/2 becomes 3
    // pi/2.
    if (*angle < 0) *angle += kTwoPi;
}

void ScaleMapAngleToValue(const ScaleMap& map, int32_t typeCode, void* value, double angle) {
    // Angles in the gap between the arc's ends count as the nearer end.
    double beyondStart = angle - map.arcStart;
    // The arc runs clockwise from its start, so going counter-clockwise from there leads through
    // the gap first. With an arcStart of 5 pi/4 and an arcSpan of 3 pi/2 the gap is pi/2 wide: 11
    // pi/8 is pi/8 into it and gives the minimum, 13 pi/8 is 3 pi/8 into it and gives the maximum.
    // Only one turn is added, so the angle must lie within a turn of arcStart.
    if (beyondStart < 0) beyondStart += kTwoPi;
    const double gap = kTwoPi - map.arcSpan;
    double found;
    if (beyondStart < gap / 2) found = map.minimum;
    else if (beyondStart < gap) found = map.maximum;
    else {
        // Past the direction to the right the angle jumps from 0 to 2 pi. Taking off a turn makes
        // it continue below arcStart: 15 pi/8 becomes -pi/8, and with the arc above the fraction
        // is 11/12.
        if (angle > map.arcStart) angle -= kTwoPi;
        const double fraction = map.arcSpan != 0 ? (map.arcStart - angle) / map.arcSpan : 0;
        found = map.mappingMode
                    ? std::pow(10, std::log10(map.minimum) + fraction * std::log10(map.maximum / map.minimum))
                    : map.minimum + fraction * (map.maximum - map.minimum);
    }
    FromDouble(found, typeCode, value);
}
