// The settings of scales, as programs read and write them: a cluster with all settings, or a single one. Numbers are
// converted to and from the types in the program's value. Writing has the same effects as a change by the user. For the
// UI thread.
#pragma once
#include <string_view>

#include "heapobjs/BasicObject.h"
#include "tdcore/QXDataPtr.h"

class Scale;
class StdGraph;

enum class ScaleAttr : int32_t {
    All = 0,    // { style, { format, precision }, { minimum, maximum, increment }, inverted, mapping, bit 0 clear }
    Style = 1,  // counts from 0
    FormatPair = 2,
    Format = 3,     // a FormatCode
    Precision = 4,
    Range = 5,
    Minimum = 6,
    Maximum = 7,
    Increment = 8,
    Inverted = 9,
    Mapping = 10,
    Operable = 11,
};
void GetScaleAttr(const Scale* scale, ScaleAttr which, const QXDataPtr& out);
// Answers reply bits: kReplyFailed when it had to stop half-way. firstElement: All is a part of a larger cluster,
// either this single element or the elements from here on.
uint32_t SetScaleAttr(Scale* scale, ScaleAttr which, const QXDataPtr& value, MgErr* err, bool deferDrawing,
                      int32_t firstElement = 0);

// True when all settings can be stored. firstElement: as for SetScaleAttr.
bool AreScaleSettingsSound(const QXDataPtr& value, int32_t firstElement);

enum class ColorScaleAttr : int32_t {
    All = 0,  // { interpolates, low colour, high colour, markers, the settings of the scale }
    Interpolates = 1,
    LowColor = 2,
    HighColor = 3,
    Markers = 4,  // a list of { value, colour }
    FirstOfScale = 5,
};
uint32_t GetColorScaleAttr(const Scale* scale, int32_t which, const QXDataPtr& out);
uint32_t SetColorScaleAttr(Scale* scale, int32_t which, const QXDataPtr& value, bool deferDrawing, MgErr* err);

// colors: an array. True when the table has changed.
bool SetColorTableFromAttr(StdGraph* graph, const QXDataPtr& colors);

// The list of markers: values, or clusters of a value and a colour.
MgErr GetScaleMarkerList(const Scale* scale, QXDataPtr out);
uint32_t SetScaleMarkerList(Scale* scale, const QXDataPtr& value, MgErr* err);

// Helpers that these settings share with the properties of scales.
struct ShownRange {
    double lower, upper, increment;
};
ShownRange RangeAsShown(const Scale* scale);
bool ScaleIsInverted(const Scale* scale);  // true when values grow downwards, to the left or counter-clockwise
uint32_t SetShownRange(Scale* scale, double lower, double upper);
uint32_t SetShownIncrement(Scale* scale, double increment);
uint32_t UseScaleFormat(Scale* scale, std::string_view format, bool deferDrawing);
void RelayoutScale(Scale* scale);  // also draws it at its old and its new place
// Has the scale show values of the control's type. keepFormat: keeps the scale's format if it suits the type.
MgErr SetScaleTCToMatchSlideTC(BasicObject* slide, Scale* scale, bool keepFormat);
