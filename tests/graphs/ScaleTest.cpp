/*
 * Tests how a scale picks, places and names its markers, and how users and programs change its
 * range. Most tests build a scale on a numeric control, set its range with SetScaleRange or write
 * the map directly, and then walk the markers to compare their texts or values. The walk gives the
 * upper end first, then the lower end, then the inner markers in rising order, and the expected
 * strings depend on that. Format, multiplier, offset and mapping mode have to be in place before
 * the range is set, because the increment is chosen from them.
 */
#include "graphs/Scale.h"

#include <cmath>
#include <numbers>

#include "QXManager/Zone.h"
#include "controls/Numeric.h"
#include "graphs/ColorMarkers.h"
#include "graphs/ScaleOnPanel.h"
#include "graphs/ScaleSettings.h"
#include "heapobjs/ObjRecipe.h"
#include "heapobjs/PropCallHelper.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/StringUtils.h"
#include "tdcore/TDContainer.h"
#include "windows/Selections.h"

namespace {

using Doubles = std::vector<double>;
constexpr uint32_t kEnds = Scale::kEndLabels | Scale::kEndTicks, kInner = Scale::kInnerLabels | Scale::kInnerTicks;

// Each test gets a fresh numeric control, and Upright puts a scale on it that has 190 pixels
// between its ends, from 210 up to 20. The number of markers that a test expects depends on that
// length.
class ScaleThreadTest : public ScaleOnPanelTest {
protected:
    void SetUp() override {
        ASSERT_NO_FATAL_FAILURE(ScaleOnPanelTest::SetUp());
        slide = AddControl<StdNumeric>(panel, kNumericClass, GetFloat64TDR(), {10, 10, 300, 300});
    }
    Scale* Upright(uint32_t flags = kEnds | kInner) { return AddScale(slide, {10, 10, 220, 70}, flags); }
    // Writes the map without SetScaleRange, so nothing is corrected or rounded on the way. That
    // lets a test give the walk values that the normal path would replace, such as an increment of
    // zero.
    static void SetMap(Scale* scale, double minimum, double maximum, double start, double increment, double minor,
                       uint16_t mode = kLinearMapping) {
        scale->map.minimum = minimum;
        scale->map.maximum = maximum;
        scale->map.start = start;
        scale->map.increment = increment;
        scale->map.minorIncrement = minor;
        scale->map.mappingMode = mode;
    }

    StdNumeric* slide = nullptr;
};

TEST_F(ScaleThreadTest, WalksItsMarkers) {
    Scale* const scale = Upright();
    // Inner markers that fall on an end are not repeated in the linear cases: 0 to 10 by 2 gives
    // 10 and 0 as ends and then 2, 4, 6, 8. An inverted map gives the same list. A start of 2 with
    // an increment of 5 still yields the minor marker 1 below the start. In the logarithmic case
    // 1, 10 and 100 do come twice.
    const struct {
        int32_t style;
        Doubles map;  // minimum, maximum, start, increment, smaller increment
        uint16_t mode;
        Doubles values;
    } cases[] = {
        {2, {0, 10, 0, 2, 1}, 0, {10, 0}},
        {1, {0, 10, 0, 2, 1}, 0, {10, 0, 2, 4, 6, 8}},
        {1, {10, 0, 0, 2, 1}, 0, {10, 0, 2, 4, 6, 8}},
        {7, {0, 10, 0, 5, 1}, 0, {10, 0, 1, 2, 3, 4, 5, 6, 7, 8, 9}},
        {7, {0, 10, 2, 5, 1}, 0, {10, 0, 1, 2, 3, 4, 5, 6, 7, 8, 9}},
        {7, {1, 1000, 1, 10, 1}, 1, {1000, 1, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 10, 20, 30, 40, 50, 60, 70, 80, 90, 100,
                                     100, 200, 300, 400, 500, 600, 700, 800, 900}},
    };
    for (const auto& c : cases) {
        ASSERT_TRUE(SetScaleStyle(scale, c.style));
        EXPECT_EQ(c.style, GetScaleStyle(scale));
        SetMap(scale, c.map[0], c.map[1], c.map[2], c.map[3], c.map[4], c.mode);
        EXPECT_EQ(c.values, Values(scale)) << c.style;
    }
    SetScaleStyle(scale, 1);
    SetMap(scale, -1, 1, -1, 0.1, 0.1);
    // Index 0 is the upper end and index 1 the lower, so index 11 is ten steps of 0.1 above -1.
    // Adding 0.1 ten times in floating point would leave a small remainder there, which a label
    // would show instead of 0.
    EXPECT_EQ(0, Values(scale)[11]);  // exactly
    SetMap(scale, 0, 1e6, 0, 1, 0.1);  // whatever a file says, the walk ends
    // Steps of 0.1 up to a million would be ten million markers, so the walk has to stop by a
    // limit of its own.
    EXPECT_GE(1603, Values(scale).size());
    // An increment of zero would never advance; the walk then gives the two ends and nothing
    // between them.
    SetMap(scale, 0, 10, 0, 0, 0);
    EXPECT_EQ((Doubles{10, 0}), Values(scale));
    // A logarithmic scale cannot begin at 0. The walk itself changes the mode in the map back to
    // linear, so walking a scale may alter it.
    SetMap(scale, 0, 100, 0, 10, 1, kLogarithmicMapping);
    Values(scale);
    EXPECT_EQ(kLinearMapping, scale->map.mappingMode);
}

// "54" and "60" side by side would read as one number.
TEST_F(ScaleThreadTest, ALabelThatWouldTouchAnotherDoesNotShow) {
    Scale* const scale = AddScale(slide, {10, 10, 50, 350}, kEnds | kInner | Scale::kHorizontal);
    // The scale has 320 pixels for 100 units. The marker at 60 lies 6 units, about 19 pixels, from
    // the end at 54 and gives way to it, while 140 is 14 units, about 45 pixels, from the other
    // end and shows.
    SetMap(scale, 54, 154, 60, 20, 5);
    EXPECT_EQ("154 54 80 100 120 140 ", Labels(scale));
    // Now the narrow gap is at the upper end: 140 is 6 units from 146 and loses its label, and 60
    // shows again. The ends win over inner markers on both sides.
    SetMap(scale, 46, 146, 60, 20, 5);
    EXPECT_EQ("146 46 60 80 100 120 ", Labels(scale));
}

// At 1e7 the text changes to an exponent and gets much shorter than the one before it. The room
// between markers must therefore be measured by the long texts such as 7500000, not by the text of
// the end. With the minus sign fewer labels fit.
TEST_F(ScaleThreadTest, NumbersItsMarkersEvenlyBeforeAPower) {
    Scale* const scale = AddScale(slide, {10, 10, 50, 300}, kEnds | kInner | Scale::kHorizontal);
    ASSERT_EQ(0, SetScaleRange(scale, 0, 0, 1e7));
    EXPECT_EQ("1E+7 0 2500000 5000000 7500000 ", Labels(scale));
    ASSERT_EQ(0, SetScaleRange(scale, 0, -1e7, 0));
    EXPECT_EQ("0 -1E+7 -5000000 ", Labels(scale));
}

TEST_F(ScaleThreadTest, FindsItsMarkersAndTexts) {
    Scale* const scale = Upright();
    // Ends in falling order give the same texts. Equal ends are spread by a tenth of their value,
    // so 5 becomes 4.5 to 5.5, and 0, of which a tenth is nothing, becomes -1 to 1. The last case
    // runs on the same scale and gets 1 as its upper end, which is also what the case before it
    // has left, so moving it may change the result.
    const struct {
        double lower, upper;
        const char* labels;
    } cases[] = {
        {-5, 20, "20 -5 0 5 10 15 "},
        {20, -5, "20 -5 0 5 10 15 "},
        {0, 1, "1 0 0.2 0.4 0.6 0.8 "},
        {5, 5, "5.5 4.5 4.6 4.8 5 5.2 5.4 "},
        {0, 0, "1 -1 -0.75 -0.5 -0.25 0 0.25 0.5 0.75 "},
        {-5, NAN, "1 -5 -4 -3 -2 -1 0 "},
    };
    for (const auto& c : cases) {
        bool changed = false;
        ASSERT_EQ(0, SetScaleRange(scale, kForceMarkers, c.lower, c.upper, &changed));
        EXPECT_EQ(c.labels, Labels(scale)) << c.lower << " to " << c.upper;
    }
    // The distance between these ends is 2e308, more than a double can hold. An increment computed
    // from the plain difference would be infinite.
    ASSERT_EQ(0, SetScaleRange(scale, 0, -1e308, 1e308));
    EXPECT_TRUE(std::isfinite(scale->map.increment) && scale->map.increment > 0);

    // One end, or the increment.
    ASSERT_EQ(0, SetScaleRange(scale, 0, 0, 10));
    EXPECT_EQ(kReplyNewRange, CalcScaleMarkers(scale, kLowerMarker, 4));
    EXPECT_EQ(4, scale->map.minimum);
    EXPECT_EQ(10, scale->map.maximum);
    // The range is 4 to 10 here. Giving the lower marker the value of the upper end turns the
    // scale round, to a minimum of 10 and a maximum of 4, and does not leave an empty range.
    EXPECT_EQ(kReplyNewRange, CalcScaleMarkers(scale, kLowerMarker, 10));  // then it is the larger one
    EXPECT_EQ(10, scale->map.minimum);
    EXPECT_EQ(4, scale->map.maximum);
    ASSERT_EQ(0, SetScaleRange(scale, 0, 0, 10));
    // Marker 2 is the first inner one. Moving it to 4 on a scale that starts at 0 sets the
    // increment to the distance between them, which is 4.
    EXPECT_EQ(kReplyNewIncrement, CalcScaleMarkers(scale, 2, 4));
    EXPECT_EQ(4, scale->map.increment);
    // An increment of 0.001 would put ten thousand markers between 0 and 10. The reply is 0 and
    // the old increment stays.
    EXPECT_EQ(0, CalcScaleMarkers(scale, 2, 0.001));  // too many
    EXPECT_EQ(4, scale->map.increment);

    scale->map.mappingMode = kLogarithmicMapping;
    ASSERT_EQ(0, SetScaleRange(scale, kForceMarkers, 1, 1000));
    // On a logarithmic scale the increment is a factor, so 10 means one marker for each power of
    // ten.
    EXPECT_EQ(10, scale->map.increment);
    // A negative number has no logarithm, so this end is refused and the range stays as it was.
    EXPECT_EQ(0, CalcScaleMarkers(scale, kLowerMarker, -5));
    EXPECT_EQ(1, scale->map.LowerEnd());
    // The lower end is one rounding step above 10. It still has to count as a power of ten, so
    // that 100 and 1000 follow it.
    ASSERT_EQ(0, SetScaleRange(scale, kForceMarkers, 10.000000000000002, 10000));  // as from a sum
    EXPECT_EQ("10000 10 100 1000 ", Labels(scale));
}

// Texts are the value times the multiplier plus the offset, so 0 reads as 1 and 10 reads as -19.
// The increment is round in the texts and not in the values: 2.5 in the text is 1.25 in the value.
// Texts of 0 and -17.5 would stand about 9 and 14 pixels from the ends, too near for a label 16
// pixels high.
TEST_F(ScaleThreadTest, NegativeMultipliersTurnTheTexts) {
    Scale* const scale = Upright();
    scale->map.multiplier = -2;
    scale->map.offset = 1;
    ASSERT_EQ(0, SetScaleRange(scale, kForceMarkers, 0, 10));
    EXPECT_EQ("-19 1 -2.5 -5 -7.5 -10 -12.5 -15 ", Labels(scale));
}

// The round numbers have to appear in what is read, after multiplier, offset and format. From -40
// to 60 Celsius the texts run from -40 to 140 in steps of 25 Fahrenheit. Hexadecimal texts step by
// 20, which is 32, and relative times step by whole seconds, minutes or hours.
TEST_F(ScaleThreadTest, ItsTextsAreTheValuesAtTheirPlaces) {
    const struct {
        const char* format;
        double lower, upper, multiplier, offset;
        bool log;
        const char* labels;
    } cases[] = {
        {"%#g", -40, 60, 1.8, 32, false, "140 -40 -25 0 25 50 75 100 125 "},  // Celsius as Fahrenheit
        {"%.1f", 0, 24, 6.25, -25, false, "125.0 -25.0 0.0 25.0 50.0 75.0 100.0 "},
        {"%#p", -1e-13, 1e-13, 1, 0, false, "100f -100f -75f -50f -25f 0 25f 50f 75f "},
        {"%#e", -1e300, 1e300, 1, 0, false,
         "1E+300 -1E+300 -7.5E+299 -5E+299 -2.5E+299 0E+0 2.5E+299 5E+299 7.5E+299 "},
        {"%x", 0, 255, 1, 0, false, "FF 0 20 40 60 80 A0 C0 E0 "},
        {"%.1p", 1e-9, 1, 1, 0, true, "1.0 1.0n 1.0u 1.0m "},
        {"%<%M:%S>t", 0, 2, 1, 0, false, "00:02 00:00 00:01 "},
        {"%<%M:%S>t", 0, 300, 1, 0, false, "05:00 00:00 01:00 02:00 03:00 04:00 "},
        {"%<%H:%M>t", 0, 480, 60, -7200, false, "06:00 -02:00 -01:00 00:00 01:00 02:00 03:00 04:00 05:00 "},
    };
    for (const auto& c : cases) {
        // A new scale for each case keeps the format, multiplier and mode of one case out of the
        // next.
        Scale* const scale = Upright();
        UseScaleFormat(scale, c.format, false);
        scale->map.multiplier = c.multiplier;
        scale->map.offset = c.offset;
        // These are set before the range, since SetScaleRange chooses the increment in the units
        // of the text.
        scale->map.mappingMode = c.log;
        ASSERT_EQ(0, SetScaleRange(scale, kForceMarkers, c.lower, c.upper));
        EXPECT_EQ(c.labels, Labels(scale)) << c.format;
    }
}

// Midnight has to be that of the local zone, five hours from that of universal time. The range is
// 960 values of ten minutes, 6 days and 16 hours, from 7:00 on the 25th to 23:00 on the 1st. Inner
// markers stand at midnight although neither end does.
TEST_F(ScaleThreadTest, DaysBeginAtLocalMidnight) {
    const Zone zone("EST5");
    Scale* const scale = Upright();
    UseScaleFormat(scale, "%<%d/%H>T", false);
    scale->map.multiplier = 600;  // a value every ten minutes, from 7 o'clock
    scale->map.offset = 3859963200;
    ASSERT_EQ(0, SetScaleRange(scale, kForceMarkers, 0, 960));
    EXPECT_EQ("01/23 25/07 26/00 27/00 28/00 29/00 30/00 01/00 ", Labels(scale));
    // With a loose fit the ends move outwards to whole days: 7:00 on the 25th goes back to 0:00,
    // and 23:00 on the 1st goes on to 0:00 on the 2nd.
    scale->objFlags |= Scale::kLooseFit;
    ASSERT_EQ(0, SetScaleRange(scale, kForceMarkers, 0, 960));
    EXPECT_EQ("02/00 25/00 26/00 27/00 28/00 29/00 30/00 01/00 ", Labels(scale));
}

TEST_F(ScaleThreadTest, EachDayHasOneMarkerAlsoWhenSummerTimeEnds) {
    const Zone zone("CET-1CEST,M3.5.0,M10.5.0/3");
    constexpr double kDay = 86400, kThursday = 3875464800;  // 2026-10-22, 0:00
    Scale* const scale = Upright(kInner);
    UseScaleFormat(scale, "%<%a>T", false);
    // Clocks go back on Sunday the 25th, so that day has 25 hours. Steps of 86400 seconds from its
    // midnight would reach 23:00 of the same Sunday and name it twice.
    ASSERT_EQ(0, SetScaleRange(scale, kForceMarkers, kThursday, kThursday + 7.5 * kDay));
    EXPECT_EQ("Thu Fri Sat Sun Mon Tue Wed Thu ", Labels(scale));
    UseScaleFormat(scale, "%<%m-%d %H>T", false);  // from summer to summer
    ASSERT_EQ(0, SetScaleRange(scale, kForceMarkers, kThursday - 90 * kDay, kThursday + 200 * kDay));
    // These markers are 60 days apart in equal seconds. They fall on midnight in winter, so the
    // one in September, while summer time holds, reads 1 o'clock.
    EXPECT_EQ("09-17 01 11-16 00 01-15 00 03-16 00 ", Labels(scale));
    scale->objFlags |= Scale::kLooseFit;
    for (const int week : {10, -2}) {  // in winter, and then in summer
        // Four days after a Thursday is a Monday. In winter its midnight comes an hour later than
        // whole days of 86400 seconds from a midnight in summer, hence the 3600.
        const double monday = kThursday + (week * 7 + 4) * kDay + (week > 0 ? 3600 : 0);
        ASSERT_EQ(0, SetScaleRange(scale, 0, monday, monday + 7 * kDay));
        // Both ends are local midnights already, so the loose fit must leave them alone. Days
        // counted in another offset would add a day at one side.
        EXPECT_EQ(monday, scale->map.minimum) << "there is no empty day beside it";
        EXPECT_EQ(monday + 7 * kDay, scale->map.maximum);
    }
}

// The lower end goes down and the upper end goes up to a multiple of the increment; on a
// logarithmic scale, to a power of it, so 3 to 300 becomes 1 to 1000. The result tells whether
// anything moved, and is false for 0 to 10 by 2.
TEST_F(ScaleThreadTest, SnapsToIncrements) {
    const struct {
        double lower, upper, increment;
        bool log;
        double low, high;
    } cases[] = {{0.5, 9.5, 2, false, 0, 10}, {0, 10, 2, false, 0, 10}, {3, 300, 10, true, 1, 1000}};
    for (const auto& c : cases) {
        double lower = c.lower, upper = c.upper;
        const bool moved = ScaleSnapRangeToIncrement(&lower, &upper, c.increment, c.log, 0);
        EXPECT_EQ(moved, c.lower != c.low);
        EXPECT_DOUBLE_EQ(c.low, lower);
        EXPECT_DOUBLE_EQ(c.high, upper);
    }
}

// Few tenths are exact as numbers.
TEST_F(ScaleThreadTest, ARangeThatBeginsAtAnIncrementKeepsItsBeginning) {
    for (int32_t tenths = -300; tenths <= 300; tenths++) {
        for (const double increment : {0.1, 0.05, 0.2}) {
            // An odd number of tenths is no multiple of 0.2, so its beginning would rightly move.
            if (increment == 0.2 && tenths % 2) continue;
            const double begin = tenths / 10.0;
            double lower = begin, upper = begin + 1;
            // 0.3 / 0.1 is slightly less than 3 in doubles. Rounding that down without a tolerance
            // would move the beginning to 0.2.
            ScaleSnapRangeToIncrement(&lower, &upper, increment, false, 0);
            EXPECT_NEAR(begin, lower, 1e-12) << increment;
        }
    }
    constexpr double kToday = 3.9e9, kStep = 1e-3;
    // Doubles near 3.9e9 are about 5e-7 apart, so a tolerance has to allow for the size of the
    // values. It must not grow so wide that nine tenths of a step pass for a marker: the lower end
    // still goes down to the marker below it.
    double lower = kToday + 0.9 * kStep, upper = kToday + 1;
    ScaleSnapRangeToIncrement(&lower, &upper, kStep, false, 0);
    EXPECT_NEAR(kToday, lower, 0.01 * kStep) << "not between two markers";
}

TEST_F(ScaleThreadTest, TheUserTypesAnEnd) {
    Scale* const scale = AddScale(slide, {0, 10, 98, 70}, kEnds | kInner);
    ASSERT_EQ(0, SetScaleRange(scale, kForceMarkers, 0, 10));
    Open();
    // Finds where the text of a marker is now. It has to be asked again before each click, because
    // a new range moves the texts. Returning false ends the walk at the marker that was sought.
    const auto place = [&](int32_t marker) {
        Rect found = {};
        ForEachMarker(scale, 0, [&](const ScaleMarkerRecord& record) {
            if (record.index == marker) found = record.label->bounds;
            return record.index != marker;
        });
        return found;
    };
    const auto begin = [&](int32_t marker, const char* text) {
        const Rect r = place(marker);
        ClickAt((r.left + r.right) / 2, (r.top + r.bottom) / 2);
        EXPECT_EQ(marker, scale->activeMarker);
        // The text being edited belongs to the first part of the scale, whichever marker was
        // clicked. Selecting up to 100 takes in the whole text, so that typing replaces it.
        TSetSelection(static_cast<Label*>(scale->partsList->At(0))->textRec, 0, 100);
        Type(text);
    };
    const auto type = [&](int32_t marker, const char* text, KeySym end) {
        begin(marker, text);
        Key(end);
        EXPECT_EQ(Scale::kNoMarker, scale->activeMarker);
    };
    type(kUpperMarker, "2x5", XK_KP_Enter);  // which no number has
    EXPECT_EQ("25 0 ", Labels(scale));
    type(kLowerMarker, "5", XK_Return);
    EXPECT_EQ(5, scale->map.minimum);
    // Without its letter nothing is left that could be a number, so the edit ends and the range
    // stays.
    type(kFirstInnerMarker, "x", XK_Return);
    EXPECT_EQ(25, scale->map.maximum);
    for (const auto& [pasted, end] : {std::pair{"2x5", 25}, {"35\r\n", 35}}) {
        const Rect r = place(kUpperMarker);
        ClickAt((r.left + r.right) / 2, (r.top + r.bottom) / 2);
        TSetSelection(static_cast<Label*>(scale->partsList->At(0))->textRec, 0, 100);
        // Pasting brings the text in as one piece and not key by key, so letters and line ends
        // have to be dropped there as well.
        AutoDSHandle<LStrHandle> copied;
        ASSERT_EQ(0, StdStringToLStrHandleSafe(pasted, copied.Var()));
        ASSERT_EQ(0, TSetClipboard(copied.Get()));
        Key(XK_v, ControlMask);
        Key(XK_KP_Enter);
        EXPECT_EQ(end, scale->map.maximum) << pasted;
    }
    type(kUpperMarker, "40", XK_Tab);
    EXPECT_EQ(40, scale->map.maximum);
    // This edit is left open. The click on the other end's text has to finish it first, so that
    // both 50 and 6 arrive.
    begin(kUpperMarker, "50");
    type(kLowerMarker, "6", XK_Return);
    EXPECT_EQ(50, scale->map.maximum);
    EXPECT_EQ(6, scale->map.minimum);

    const Rect r = place(kUpperMarker);
    ClickAt(r.left, (r.top + r.bottom) / 2);  // on the edge of its text, where no edit begins
    type(kLowerMarker, "7", XK_Return);
    EXPECT_EQ(7, scale->map.minimum);
    ClickAt(r.left, (r.top + r.bottom) / 2);
    ObjRecipe lowerEnd = {{kLowerMarker}};
    EXPECT_EQ(2u, scale->LocateObject(lowerEnd)) << "its text is edited";
}

TEST_F(ScaleThreadTest, ColoursLieBetweenMarkers) {
    Scale* const scale = Upright(kEnds | kInner | Scale::kColorScale | Scale::kHasMarkers);
    scale->map.belowColour = 1;
    scale->map.aboveColour = 2;
    ASSERT_EQ(0, ScaleMarkerArrayResize(scale->map, 3));
    // Colours are stored with their values in rising order. Marker numbers above the two ends are
    // the index plus 2, so with three entries number 3 is the middle one and number 5 is past the
    // end.
    ScaleMarker* all = (*scale->map.markers)->markers;
    all[0] = {0, 0};
    all[1] = {50, 0x640000};
    all[2] = {100, 0xFF00FF};
    EXPECT_EQ(100, *ScaleMarkerValuePtr(scale, kUpperMarker));
    EXPECT_EQ(50, *ScaleMarkerValuePtr(scale, 3));
    EXPECT_EQ(nullptr, ScaleMarkerValuePtr(scale, 5));
    const struct {
        double value;
        uint32_t colour;
    } cases[] = {{-1, 1}, {0, 0}, {25, 0x320000}, {75, 0xB1007F}, {100, 0xFF00FF}, {101, 2}, {NAN, 1}};
    for (const auto& c : cases) EXPECT_EQ(c.colour, ColorRampColorAt(scale, c.value)) << c.value;

    // The new marker takes the colour that the ramp already had at 25, so adding it does not
    // change the look.
    EXPECT_EQ(kReplyNewRange, ScaleMarkerAdd(scale, 25));
    EXPECT_EQ(25, *ScaleMarkerValuePtr(scale, 3));
    EXPECT_EQ(0x320000u, *ScaleMarkerColorPtr(scale, 3));
    *ScaleMarkerValuePtr(scale, 2) = 75;
    // The entry at index 0 became 75, so the order is broken until the sort. From 75, 25, 50, 100
    // it moves to index 2, and the result is its new number, 4.
    EXPECT_EQ(4, ScaleMarkerResort(scale->map, 2));
    EXPECT_EQ(0u, ScaleMarkerDelete(scale, 9));
    EXPECT_EQ(kReplyNewRange, ScaleMarkerDelete(scale, 4));
    EXPECT_EQ(3, ScaleMarkerCount(scale));
    // The map is inverted, from 20 to 10, but the colour markers stay in rising order with 10 as
    // the lower one.
    SetMap(scale, 20, 10, 10, 1, 1);
    FitColorMarkersToRange(scale);
    EXPECT_EQ(10, *ScaleMarkerValuePtr(scale, kLowerMarker));
    EXPECT_EQ(20, *ScaleMarkerValuePtr(scale, kUpperMarker));
    FitColorMarkersToRange(scale);
    // Equal values have no distance to stretch. Dividing by it must be avoided, and the outer
    // markers still have to reach the ends.
    for (int32_t i = 0; i < 3; i++) (*scale->map.markers)->markers[i].value = 7;
    FitColorMarkersToRange(scale);
    EXPECT_EQ(10, *ScaleMarkerValuePtr(scale, kLowerMarker));
    EXPECT_EQ(20, *ScaleMarkerValuePtr(scale, kUpperMarker));
    SetMap(scale, 0.2, 0.9, 0.2, 0.1, 0.1);  // the sum of 0.2 and the distance is less than 0.9
    FitColorMarkersToRange(scale);
    EXPECT_EQ(0.9, *ScaleMarkerValuePtr(scale, kUpperMarker)) << "which has its color";
}

TEST_F(ScaleThreadTest, ProgramsSetItsRange) {
    Scale* const scale = Upright();
    // Identifiers of the properties as programs send them. The tests go through PropRequest, so
    // conversion of types and error codes are covered too.
    constexpr uint32_t kRange = 0x632F004, kMinimum = 0x632F005, kMaximum = 0x632F006, kIncrement = 0x632F007,
                       kMinor = 0x632F008, kStart = 0x632F009, kInverted = 0x632F00A, kMapping = 0x632F00B,
                       kFormat = 0x632F016, kStyle = 0x632F000;
    PropRequest number(GetFloat64TDR()), truth(GetBooleanTDR()), text(GetStringTDR());
    const auto write = [&](uint32_t id, double value) {
        number.value.SetDouble(value);
        number.Write(scale, {id});
        return number.error;
    };
    const auto read = [&](uint32_t id) {
        number.Read(scale, {id});
        return number.value.GetDouble();
    };
    const struct {
        double lower, upper;
        uint32_t end;
        double value, newLower, newUpper;
    } cases[] = {{0, 3, kMinimum, 5, 5, 5.5}, {-2, -1, kMinimum, 0, 0, 1}, {1, 2, kMaximum, 0, -1, 0}};
    for (const auto& c : cases) {
        ASSERT_EQ(0, SetScaleRange(scale, 0, c.lower, c.upper));
        EXPECT_EQ(0, write(c.end, c.value));
        EXPECT_EQ(c.newLower, read(kMinimum));
        EXPECT_EQ(c.newUpper, read(kMaximum));
    }
    EXPECT_EQ(kErrBadValue, write(kMinimum, NAN));
    EXPECT_EQ(0, read(kMaximum));
    // Degrees Celsius that it shows in kelvins don't come back exactly.
    scale->map.offset = 273.15;
    ASSERT_EQ(0, SetScaleRange(scale, 0, 0.1, 10));
    // An increment that would not be chosen by itself shows whether the range was set anew.
    // Reading gives about 273.25, and writing that back gives 0.1 with a small remainder; this
    // must count as no change and leave 0.7 alone.
    scale->map.increment = 0.7;
    EXPECT_EQ(0, write(kMinimum, read(kMinimum)));
    EXPECT_EQ(0.7, read(kIncrement));
    scale->map.offset = 0;
    ASSERT_EQ(0, SetScaleRange(scale, 0, 0, 10));
    EXPECT_EQ(kErrBadValue, write(kMinor, 0));
    scale->map.increment = 2;
    EXPECT_EQ(0, write(kStart, 7.5));
    // The start is brought back to the first marker of the range: 7.5 less three increments of 2
    // is 1.5.
    EXPECT_EQ(1.5, scale->map.start);
    EXPECT_EQ(0, write(kMapping, 1));
    EXPECT_EQ(kLogarithmicMapping, scale->map.mappingMode);
    EXPECT_EQ(kErrBadValue, write(kMapping, 7));
    EXPECT_EQ(0, write(kMapping, 0));
    EXPECT_EQ(kErrBadValue, write(kStyle, 9));

    truth.Read(scale, {kInverted});
    EXPECT_EQ(0, *static_cast<uint8_t*>(truth.value.data));
    *static_cast<uint8_t*>(truth.value.data) = 1;
    truth.Write(scale, {kInverted});
    EXPECT_LT(scale->map.maximum, scale->map.minimum);

    text.value.SetString("%.2f V");
    EXPECT_EQ(kReplyRedrawn | kReplyLookChanged | kReplyResized, text.Write(scale, {kFormat}));
    // Writing the same format again changes nothing and asks for no redrawing.
    EXPECT_EQ(0u, text.Write(scale, {kFormat}));
    EXPECT_EQ("10.00 V", Labels(scale).substr(0, 7));
    text.value.SetString("%");
    text.Write(scale, {kFormat});
    EXPECT_EQ(kErrBadValue, text.error);

    // All of it, to another type of cluster.
    const TDImpPtr& i32 = GetInt32TDR();
    // The property is read into a cluster of integers, so its elements have to be converted one by
    // one.
    PropRequest all((MakeClusterTD() << i32 << i32 << i32 << i32 << i32).Canonical());
    ASSERT_EQ(0, SetScaleRange(scale, 0, 100, 200));
    all.Read(scale, {kRange});
    EXPECT_EQ(100, all.value.Element(0).GetInt32());
    EXPECT_EQ(200, all.value.Element(1).GetInt32());
}

// The arc begins at 225 degrees and spans 270 around the point 130, 130 with a radius of 70. The
// value 50 is half of the span and stands at the top, which makes its place easy to compute.
TEST_F(ScaleThreadTest, StandsAroundAGauge) {
    constexpr double kDegree = std::numbers::pi / 180;
    auto* const scale = AddPart<Scale>(slide, kScaleClass, kScalePart, {20, 20, 240, 240});
    scale->activeMarker = Scale::kNoMarker;
    scale->objFlags |= kEnds | kInner | Scale::kMinorTicks | Scale::kCircular;
    scale->map.arcStart = 225 * kDegree;
    scale->map.arcSpan = 270 * kDegree;
    scale->map.arcCentre = {130, 130};
    scale->map.radius = 70;
    AddText(scale, kScaleLabelPart, {0, 0, 16, 40})->objFlags |= kFitsWidth;
    constexpr int32_t kLineGlyph = 232;
    for (const int id : {kMajorTicksPart, kMinorTicksPart})
        AddPart<Cosmetic>(scale, kCosmeticClass, int16_t(id), {0, 0, 1, 5})->image = GetPanelImage(kLineGlyph);
    ASSERT_EQ(0, SetScaleRange(scale, kForceMarkers, 0, 100));
    EXPECT_EQ("100 0 10 20 30 40 50 60 70 80 90 ", Labels(scale));
    ForEachMarker(scale, 0, [&](const ScaleMarkerRecord& marker) {
        // A minor tick may have the value 50 too, so the test waits for the major one.
        if (marker.value != 50 || marker.flags & ScaleMarkerRecord::kMinorTick) return true;
        EXPECT_NEAR(130, (marker.label->bounds.left + marker.label->bounds.right) / 2, 1);
        // The tick starts on the arc, at 130 - 70 = 60, and reaches outwards by its length of 5,
        // so its label has to end at 55 or above.
        EXPECT_EQ(60, marker.majorTick->bounds.bottom - 1);
        EXPECT_GE(55, marker.label->bounds.bottom);
        return false;
    });
    // The arc itself reaches from 60 at the top to 200 at the right; the bounds of the scale must
    // include ticks and labels outside it.
    EXPECT_GT(60, scale->bounds.top);
    EXPECT_LT(200, scale->bounds.right);
}

// The type of the control decides both the type code and the format, so a scale of whole numbers
// shows no decimals.
TEST_F(ScaleThreadTest, AScaleShowsValuesOfItsControl) {
    auto* const control = AddControl<DDO>(panel, kNumericClass, GetInt32TDR(), {});
    auto* const scale = AddPart<Scale>(control, kScaleClass, kScalePart, {});
    EXPECT_EQ(0, SetScaleTCToMatchSlideTC(control, scale, false));
    EXPECT_EQ(kTCInt32, scale->typeCode);
    EXPECT_EQ("%.0f", scale->Format());
}

}  // namespace
