// Maps values to pixels, or to the angles of an arc, and back.
#pragma once
#include "QXManager/Rectangles.h"
#include "qxrt/Numerics.h"

struct ScaleMarker {  // a marker of a colour scale
    double value;
    uint32_t colour;
};
struct ScaleMarkerArray {  // in ascending order of values
    int32_t count;
    ScaleMarker markers[1];
};
using ScaleMarkerArrayHandle = ScaleMarkerArray**;

enum ScaleMappingMode : uint16_t { kLinearMapping = 0, kLogarithmicMapping = 1 };

// The numbers that define a scale. Panels store them in this layout.
struct ScaleMap {
    double minimum = 0;  // the value at pixelStart; the larger one for an inverted scale
    double maximum = 10;
    double start = 0;           // the first marker between the ends
    double increment = 1;       // the distance between markers; for logarithmic scales the ratio
    double minorIncrement = 1;  // the distance between ticks without texts
    double multiplier = 1;      // the scale shows value * multiplier + offset; never 0
    double offset = 0;
    double arcStart = 0;  // the angle of the minimum: counter-clockwise in radians, from the right
    double arcSpan = 0;   // the angle clockwise from the minimum to the maximum
    Point arcCentre = {0, 0};
    int16_t radius = 0;      // the distance from the centre to the ticks
    int32_t pixelStart = 0;  // a place along the scale, in the coordinates of the panel
    int32_t pixelEnd = 0;    // smaller than pixelStart when values grow upwards or to the left
    uint16_t mappingMode = kLinearMapping;
    uint32_t belowColour = 0;  // for colour scales: the colours below the first marker and above the last
    uint32_t aboveColour = 0;
    ScaleMarkerArrayHandle markers = nullptr;  // null unless it is a colour scale

    double LowerEnd() const { return minimum < maximum ? minimum : maximum; }
    double UpperEnd() const { return minimum < maximum ? maximum : minimum; }
    bool IsInverted() const { return !(maximum > minimum); }
    double Shown(double value) const { return value * multiplier + offset; }
};

constexpr int32_t kPixelLimit = 15000;  // the largest distance of a mapped pixel from 0
constexpr int32_t gapMarker = 15005;    // the pixel of NaN: lines have a gap there
constexpr int32_t kTimeStampCode = 84;  // a type code besides those of real numbers and integers

// Maps many values of any numeric type, or time stamps. Strides are in bytes; with stride 0 all values are the same
// element.
void MapValuesToPixels32(int32_t typeCode, const void* values, ptrdiff_t valueStride, size_t count, int32_t* pixels,
                         ptrdiff_t pixelStride, double minimum, double maximum, bool linear, int32_t pixelStart,
                         int32_t pixelEnd);
void MapValuesToPixels16(int32_t typeCode, const void* values, ptrdiff_t valueStride, size_t count, int16_t* pixels,
                         ptrdiff_t pixelStride, double minimum, double maximum, bool linear, int32_t pixelStart,
                         int32_t pixelEnd);
void MapPixels32ToValues(int32_t typeCode, const int32_t* pixels, ptrdiff_t pixelStride, size_t count, void* values,
                         ptrdiff_t valueStride, double minimum, double maximum, bool linear, int32_t pixelStart,
                         int32_t pixelEnd);
void MapPixels16ToValues(int32_t typeCode, const int16_t* pixels, ptrdiff_t pixelStride, size_t count, void* values,
                         ptrdiff_t valueStride, double minimum, double maximum, bool linear, int32_t pixelStart,
                         int32_t pixelEnd);

// As above, with the range and the pixels of a scale.
void ScaleMapValuesToPixels32(const ScaleMap& map, int32_t typeCode, const void* values, ptrdiff_t valueStride,
                              size_t count, int32_t* pixels, ptrdiff_t pixelStride);
void ScaleMapValuesToPixels16(const ScaleMap& map, int32_t typeCode, const void* values, ptrdiff_t valueStride,
                              size_t count, int16_t* pixels, ptrdiff_t pixelStride);
void ScaleMapPixels32ToValues(const ScaleMap& map, int32_t typeCode, const int32_t* pixels, ptrdiff_t pixelStride,
                              size_t count, void* values, ptrdiff_t valueStride);
void ScaleMapPixels16ToValues(const ScaleMap& map, int32_t typeCode, const int16_t* pixels, ptrdiff_t pixelStride,
                              size_t count, void* values, ptrdiff_t valueStride);
// Maps first, first + step, ...: the x values of a waveform.
void ScaleMapValueRunToPixels(const ScaleMap& map, size_t count, int32_t* pixels, ptrdiff_t pixelStride, double first,
                              double step);

// Maps single values. The result stays between the ends of the scale.
void ScaleMapValueToPinnedPixel(const ScaleMap& map, int32_t typeCode, const void* value, int16_t* pixel);
void ScaleMapPinnedPixelToValue(const ScaleMap& map, int32_t typeCode, int16_t* pixel, void* value);

// Circular scales. Angles count as arcStart does.
void ScaleMapValueToArcPoint(const ScaleMap& map, double radius, int32_t typeCode, const void* value, Point* point);
void ScaleMapAngleToArcPoint(const ScaleMap& map, double radius, Point* point, double angle);
double ScaleMapValueToAngle(const ScaleMap& map, double value);
void ScaleMapPointToAngle(const ScaleMap& map, Point point, double* angle);  // from 0 to 2 pi
void ScaleMapAngleToValue(const ScaleMap& map, int32_t typeCode, void* value, double angle);
