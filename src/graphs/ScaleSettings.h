// The settings of scales as programs have them: one cluster, or an element of it alone. Numbers are converted to and
// from whatever types the program's value has. Writing does what the user's change would. For the UI thread.
#pragma once
#include <string_view>

#include "heapobjs/BasicObject.h"
#include "tdcore/QXDataPtr.h"

class Scale;
class StdGraph;

enum class ScaleAttr : int32_t {
    All = 0,        // { style, { format, precision }, { minimum, maximum, increment }, inverted, mapping, bit 0 clear }
    Style = 1,      // from 0 on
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
// Reply bits; kReplyFailed when it ended within. With a first element, All is that part of a larger cluster: one
// element there, or each of its elements.
uint32_t SetScaleAttr(Scale* scale, ScaleAttr which, const QXDataPtr& value, MgErr* err, bool deferDrawing,
                      int32_t firstElement = 0);

// Whether all of them can be written; where they lie is said as there.
bool AreScaleSettingsSound(const QXDataPtr& value, int32_t firstElement);

enum class ColorScaleAttr : int32_t {
    All = 0,  // { interpolates, low colour, high colour, markers, and the settings of the scale }
    Interpolates = 1,
    LowColor = 2,
    HighColor = 3,
    Markers = 4,  // { value, colour }
    FirstOfScale = 5,
};
uint32_t GetColorScaleAttr(const Scale* scale, int32_t which, const QXDataPtr& out);
uint32_t SetColorScaleAttr(Scale* scale, int32_t which, const QXDataPtr& value, bool deferDrawing, MgErr* err);

bool SetColorTableFromAttr(StdGraph* graph, const QXDataPtr& colors);  // an array of them; whether it is another one

// Values, or clusters of a value and a colour.
MgErr GetScaleMarkerList(const Scale* scale, QXDataPtr out);
uint32_t SetScaleMarkerList(Scale* scale, const QXDataPtr& value, MgErr* err);

// What both this and the properties of scales are made of.
struct ShownRange {
    double lower, upper, increment;
};
ShownRange RangeAsShown(const Scale* scale);
bool ScaleIsInverted(const Scale* scale);  // values grow downwards, to the left or against the clock
uint32_t SetShownRange(Scale* scale, double lower, double upper);
uint32_t SetShownIncrement(Scale* scale, double increment);
uint32_t UseScaleFormat(Scale* scale, std::string_view format, bool deferDrawing);
void RelayoutScale(Scale* scale);  // and has it drawn, where it was and where it is
// The scale shows values of the control's type. keepFormat: its format stays when it suits them.
MgErr SetScaleTCToMatchSlideTC(BasicObject* slide, Scale* scale, bool keepFormat);
