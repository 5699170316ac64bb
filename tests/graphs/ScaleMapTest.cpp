/*
 * Checks the arithmetic between values and pixels in both directions, along a straight scale and
 * along an arc. Pixels runs the 16-bit and the 32-bit conversion over the same values and expects
 * the same of both. Much of it concerns edges: NaN, infinity, values beyond the range, ranges
 * without length and types too narrow for a value.
 */
#include "graphs/ScaleMap.h"

#include <gtest/gtest.h>

#include <cmath>
#include <limits>
#include <numbers>
#include <vector>

#include "qxrt/Numerics.h"
#include "qxrt/Time.h"

constexpr double kNaN = std::numeric_limits<double>::quiet_NaN();

static ScaleMap MakeMap(double minimum, double maximum, int32_t start, int32_t end, uint16_t mode = kLinearMapping) {
    ScaleMap map;
    map.minimum = minimum;
    map.maximum = maximum;
    map.pixelStart = start;
    map.pixelEnd = end;
    map.mappingMode = mode;
    return map;
}

template <class T>
static std::vector<int32_t> Pixels(const ScaleMap& map, int32_t code, const std::vector<T>& values) {
    // Both outputs start as -99, so an entry that the conversion leaves alone can be told from a
    // pixel, as with the complex type below.
    std::vector<int32_t> pixels(values.size(), -99);
    std::vector<int16_t> narrow(values.size(), -99);
    ScaleMapValuesToPixels32(map, code, values.data(), sizeof(T), values.size(), pixels.data(), 4);
    ScaleMapValuesToPixels16(map, code, values.data(), sizeof(T), values.size(), narrow.data(), 2);
    EXPECT_EQ(std::vector<int32_t>(narrow.begin(), narrow.end()), pixels);
    return pixels;
}
using Expected = std::vector<int32_t>;

TEST(ScaleMapTest, MapsValuesToPixels) {
    const ScaleMap upwards = MakeMap(0, 10, 100, 0), ones = MakeMap(0, 1, 0, 1);
    // Far values end at 15000 or -15000. This scale runs from pixel 100 to 0, so the huge positive
    // value gets the negative limit.
    EXPECT_EQ(Pixels<double>(upwards, kNumDouble, {2.5, 10, kNaN, 1e300, -1e300}),
              (Expected{75, 0, gapMarker, -15000, 15000}));
    // Halves are rounded away from zero: -2.5 becomes -3 and 2.5 becomes 3.
    EXPECT_EQ(Pixels<double>(ones, kNumDouble, {-2.5, 2.5, -0.4, HUGE_VAL}), (Expected{-3, 3, 0, 15000}));
    EXPECT_EQ(Pixels<double>(ones, kNumDouble | 16, {7}), Expected{7});  // with a unit
    EXPECT_EQ(Pixels<uint8_t>(upwards, kNumU8, {5, 200}), (Expected{50, -1900}));
    EXPECT_EQ(Pixels<uint64_t>(MakeMap(0, 0x1p64, 0, 100), kNumU64, {uint64_t{1} << 63}), Expected{50});
    // Three quarters as a 64-bit fraction and 12 whole seconds are 12.75, rounded to 13.
    EXPECT_EQ(Pixels<ATime128>(ones, kTimeStampCode, {{uint64_t{3} << 62, 12}}), Expected{13});
    EXPECT_EQ(Pixels<double>(ones, kNumComplexSingle, {1}), Expected{-99});
    // Equal ends, of values and of pixels.
    EXPECT_EQ(Pixels<double>(MakeMap(5, 5, 0, 100), kNumDouble, {5, 6, 4}), (Expected{gapMarker, 15000, -15000}));
    // With equal pixels even 600, far beyond the range, stays at 7.
    EXPECT_EQ(Pixels<double>(MakeMap(0, 5, 7, 7), kNumDouble, {5, 600}), (Expected{7, 7}));

    const ScaleMap decades = MakeMap(1, 1000, 0, 300, kLogarithmicMapping);
    EXPECT_EQ(Pixels<double>(decades, kNumDouble, {100, 0, -5, kNaN}), (Expected{200, -15000, -15000, gapMarker}));
    int32_t run[4];
    // The values are 1, 4, 7 and 10. At 100 pixels a decade, 7 lies at about 84.5 and is rounded
    // to 85.
    ScaleMapValueRunToPixels(decades, 4, run, 4, 1, 3);
    EXPECT_EQ(Expected(run, run + 4), (Expected{0, 60, 85, 100}));
    // The 60 and 100 expected below are left from the run before.
    ScaleMapValueRunToPixels(upwards, 2, run, 8, -1, 0.5);  // into every other element
    EXPECT_EQ(Expected(run, run + 4), (Expected{110, 60, 105, 100}));
}

TEST(ScaleMapTest, MapsPixelsToValues) {
    const ScaleMap third = MakeMap(0.1, 10.1, 100, 0);
    const int32_t pixels[] = {100, 0, 50};
    double values[3];
    ScaleMapPixels32ToValues(third, kNumDouble, pixels, 4, 3, values, 8);
    EXPECT_EQ(values[0], 0.1);
    EXPECT_EQ(values[1], 10.1);
    EXPECT_DOUBLE_EQ(values[2], 5.1);

    int16_t pixel = 150;
    ScaleMapPixels16ToValues(MakeMap(1, 1000, 0, 300, kLogarithmicMapping), kNumDouble, &pixel, 2, 1, values, 8);
    EXPECT_NEAR(values[0], std::pow(10, 1.5), 1e-12);
    const int32_t ends[] = {0, 300};
    ScaleMapPixels32ToValues(MakeMap(10, 1000, 0, 300, kLogarithmicMapping), kNumDouble, ends, 4, 2, values, 8);
    EXPECT_EQ(values[0], 10);  // exactly
    EXPECT_EQ(values[1], 1000);

    int8_t i8;
    uint8_t u8;
    const ScaleMap wide = MakeMap(0, 300.7, 0, 2);
    pixel = 2;
    // 300.7 fits neither type and ends at the largest value, 127 or 255, instead of wrapping.
    ScaleMapPixels16ToValues(wide, kNumI8, &pixel, 2, 1, &i8, 1);
    ScaleMapPixels16ToValues(wide, kNumU8, &pixel, 2, 1, &u8, 1);
    EXPECT_EQ(i8, 127);
    EXPECT_EQ(u8, 255);
    pixel = 1;
    ScaleMapPixels16ToValues(MakeMap(0, 5, 0, 2), kNumI8, &pixel, 2, 1, &i8, 1);
    EXPECT_EQ(i8, 2);

    pixel = -20;  // past the upper end
    // The pixel is written back as well: -20 becomes 0, and the value is the one at that end.
    ScaleMapPinnedPixelToValue(third, kNumDouble, &pixel, values);
    EXPECT_EQ(pixel, 0);
    EXPECT_EQ(values[0], 10.1);
    ScaleMapValueToPinnedPixel(third, kNumDouble, &kNaN, &pixel);
    EXPECT_EQ(pixel, 100);
}

TEST(ScaleMapTest, MapsAlongAnArc) {
    constexpr double kDegree = std::numbers::pi / 180;
    ScaleMap map = MakeMap(0, 10, 0, 0);
    // The arc starts at the lower left and runs clockwise, so angles shrink as values grow: 90
    // degrees gives (225 - 90) / 270 * 10 = 5. The gap lies between 225 and 315 degrees, where an
    // angle takes the nearer end; 270, halfway, takes the upper one.
    map.arcStart = 225 * kDegree;
    map.arcSpan = 270 * kDegree;
    map.arcCentre = {100, 200};
    const struct {
        double degrees, value;
    } kAngles[] = {{225, 0}, {260, 0}, {270, 10}, {300, 10}, {315, 10}, {90, 5}, {180, 10.0 / 6}, {0, 50.0 / 6}};
    for (const auto& [degrees, expected] : kAngles) {
        double value = -1;
        ScaleMapAngleToValue(map, kNumDouble, &value, degrees * kDegree);
        EXPECT_NEAR(value, expected, 1e-9) << degrees;
    }
    const struct {
        double value;
        Point point;
    } kPoints[] = {{5, {50, 200}}, {0, {135, 165}}, {-3, {135, 165}}, {99, {135, 235}}, {kNaN, {135, 165}}};
    for (const auto& [value, expected] : kPoints) {
        Point point;
        ScaleMapValueToArcPoint(map, 50, kNumDouble, &value, &point);
        EXPECT_EQ(PackPoint(point), PackPoint(expected)) << value;
    }
    double angle = -1;
    ScaleMapPointToAngle(map, {50, 200}, &angle);
    EXPECT_DOUBLE_EQ(angle, std::numbers::pi / 2);
    // Straight below the centre the angle is 1.5 pi and not -0.5 pi.
    ScaleMapPointToAngle(map, {150, 200}, &angle);
    EXPECT_DOUBLE_EQ(angle, std::numbers::pi * 1.5);
    ScaleMapPointToAngle(map, map.arcCentre, &angle);
    EXPECT_EQ(angle, 0);

    map.maximum = map.minimum = 3;
    EXPECT_EQ(ScaleMapValueToAngle(map, 3), map.arcStart);
}
