/*
 * Drives graph cursors through the ways in which they can be placed: mouse and keys, properties,
 * whole lists, the legend and new data. The fixtures put a graph on a panel; a test fills in data,
 * shows the panel, adds cursors, acts on them and then reads the cursor records, the legend or the
 * pixels. New numbers reach a cursor only when the graph is displayed, so a change of data is
 * followed by a display. Cursors that snap are pinned to a plot and a sample index, from which
 * their values follow; free ones keep the values themselves. Later fixtures add stacked plot
 * areas, a UTF-8 locale and so many samples that pixels can't tell them apart.
 */
#include <array>
#include <cmath>
#include <cstdlib>
#include <random>

#include "InUTF8.h"
#include "graphs/Annotations.h"
#include "graphs/CursorLegend.h"
#include "graphs/CursorLists.h"
#include "graphs/GraphBuses.h"
#include "graphs/GraphInMemory.h"
#include "graphs/GraphOnPanel.h"
#include "graphs/GraphRecords.h"
#include "graphs/GraphScaleSettings.h"
#include "graphs/GraphZoom.h"
#include "graphs/MarkTracking.h"
#include "heapobjs/CoordSystems.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/HeapLoad.h"
#include "heapobjs/ObjectData.h"
#include "heapobjs/ObjectDrawing.h"
#include "heapobjs/PropCallHelper.h"
#include "mgcore/ServiceRegistry.h"
#include "mgcore/Settings.h"
#include "panel/PanelEvents.h"
#include "panel/WindowPicture.h"
#include "saveload/HeapStream.h"
#include "saveload/LoadContext.h"
#include "tables/TableOnPanel.h"
#include "tables/Tree.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDContainer.h"
#include "tdcore/TDMeasureData.h"
#include "windows/TrackingLoop.h"

namespace {

using Place = std::array<double, 2>;

// Four points on a plot area of 200 by 100 pixels; the scales go from 0 to 3 and from 0 to 10.
class CursorsThreadTest : public GraphOnPanelTest {
protected:
    // Without the wrapping assertion, a fatal failure in the base SetUp would only leave that
    // method, and AddGraph would go on with a panel that isn't set up.
    void SetUp() override {
        ASSERT_NO_FATAL_FAILURE(GraphOnPanelTest::SetUp());
        AddGraph(kWaveformGraph, MakeArrayTD(1, GetFloat64TDR()));
        SetValue({0, 5, 5, 10});
    }
    // This stores numbers in the graph's value but tells the graph nothing; Display hands them on.
    // A failing ASSERT here leaves only this helper, and the test that called it goes on.
    void SetValue(const std::vector<double>& values) const {
        ASSERT_EQ(0, Value().SetNumericArray(kTCFloat64, values.data(), int32_t(values.size())));
    }
    void Display() const {
        {
            // The scope needs a block of its own, so that the graph's coordinate system is given
            // back before Pump handles events, which may concern other objects.
            const ObjCoordSystemScope port(graph);
            oDisplayVal(graph, nullptr, Value().data, 0);
        }
        WindowsFixture::Pump();
    }
    // Gives the 16 elements of one cursor in a list. The tests use these by number: 0 is the name,
    // 1 the color, 6 tells whether it snaps, 7 is the plot, 8 the point on it and 9 the pair of x
    // and y. A change in the order here shifts those numbers throughout the file.
    static TDImpPtr CursorTD() {  // for programs
        const TDImpPtr number = GetFloat64TDR(), flag = GetBooleanTDR(), text = GetStringTDR();
        const TDImpPtr pair = (MakeClusterTD() << number << number).Canonical(), plots = MakeArrayTD(1, GetInt32TDR());
        return (MakeClusterTD() << text << GetUInt32TDR() << number << number << flag << flag << number << number
                                << number << pair << number << number << plots << flag << number << pair)
            .Canonical();
    }
    // Looks the record up afresh at each call, so a test needn't keep a reference while cursors
    // are added or removed. The list must exist: MarksOf gives null once the last mark is gone.
    CursorData& Cursor(int32_t index = 0) const { return *ItemAt(MarksOf(graph, kCursorMarks), index); }
    Place At(int32_t index = 0) const { return {Cursor(index).x, Cursor(index).y}; }
    // Maps x and y separately, each with its own scale. A Point takes the vertical coordinate
    // first, which is why p[1] comes before p[0] here, and why offsets such as {0, 5} elsewhere
    // mean five pixels to the right.
    Point Pixel(double h, double v) const {
        int32_t p[2];
        ScaleMapValuesToPixels32(x->map, kTCFloat64, &h, 0, 1, p, 4);
        ScaleMapValuesToPixels32(y->map, kTCFloat64, &v, 0, 1, p + 1, 4);
        return {int16_t(p[1]), int16_t(p[0])};
    }
    // Plays a whole gesture: press, a single motion straight to the end, release. No places in
    // between are reported, so what is dragged has to cope with one big step. Pump at the end lets
    // the program handle what is still waiting.
    void Drag(Point from, Point to) const {
        SendButton(window, ButtonPress, from.h, from.v);
        XEvent event = {};
        event.xmotion.type = MotionNotify;
        event.xmotion.display = gDisplay;
        event.xmotion.window = WGetXWindow(window);
        event.xmotion.x = to.h;
        event.xmotion.y = to.v;
        // A motion event tells by its state which buttons are held; without this bit it would look
        // like a pointer that moves with no button down.
        event.xmotion.state = Button1Mask;
        event.xmotion.time = 1000;
        // With an event mask of 0, the X server sends the event to the client that created the
        // window, whatever events that client has selected.
        XSendEvent(gDisplay, WGetXWindow(window), 0, 0, &event);
        SendButton(window, ButtonRelease, to.h, to.v);
        WindowsFixture::Pump();
    }
};

// Follows one cursor through its life on a plot: the sample index decides where it stands, a drag
// changes the index, and new data changes the value at that index.
TEST_F(CursorsThreadTest, ACursorThatSnapsFollowsItsPlot) {
    Show();
    ASSERT_NE(nullptr, AddGraphCursor(graph, NewCursor::OnPlot));
    Cursor().color = 0x00FF00;
    // Only the value is changed, not the index, so the next display puts the cursor back on its
    // point.
    Cursor().x = 1;
    UpdateMarkPixels(graph, &Cursor());
    graph->MarkForRedraw();
    Display();
    EXPECT_EQ((Place{0, 0}), At());  // of point 0

    const Point start = Pixel(0, 0), second = Pixel(2, 5);
    // Lets go 3 pixels to the right of point 2 and 9 below it. Points are 200 / 3, or about 67,
    // pixels apart, so point 2 is still the nearest one and the cursor must end exactly on it.
    Drag(start, {int16_t(second.v + 9), int16_t(second.h + 3)});
    EXPECT_EQ((Place{2, 5}), At());
    EXPECT_EQ(2u, Cursor().index);
    EXPECT_EQ(0x00FF00u, ColorAt(second.h, 20));  // its line
    EXPECT_EQ(kBlack, ColorAt(start.h + 1, 20));  // where it was

    // Point 2 rises from 5 to 7. The index stays 2, so x stays and y follows.
    SetValue({0, 5, 7, 10});
    Display();
    EXPECT_EQ((Place{2, 7}), At());
    // With two points left, index 2 is beyond the end, and the cursor falls back to the last
    // point, index 1 at {1, 5}.
    SetValue({0, 5});  // that point has gone
    Display();
    EXPECT_EQ((Place{1, 5}), At());
    // There is no point to fall back to now, so the cursor keeps the place it had.
    SetValue({});
    Display();
    EXPECT_EQ((Place{1, 5}), At());
}

// Each of two plots has a plot area of its own.
class StackedPlotsThreadTest : public GraphOnPanelTest {};
// Checks that a snapping cursor takes its y scale and its plot area from its plot, even when a
// program asks for the other area.
TEST_F(StackedPlotsThreadTest, ACursorThatSnapsStandsOnTheScaleOfItsPlot) {
    constexpr uint32_t kCursor = 0x393E8C05, kPlot = 0x632C007, kMode = 0x632C010, kPlotArea = 0x632C015;
    const TDImpPtr numbers = MakeArrayTD(1, GetFloat64TDR());
    AddGraph(kMixedSignalGraph, (MakeClusterTD() << numbers << numbers << numbers).Canonical());
    FindPart(graph, kContentPart)->bounds = {10, 50, 60, 250};
    // The two plot areas share a part number, as do the two y scales; partOrder tells the second
    // one from the first.
    AddPart<Cosmetic>(graph, kCosmeticClass, kContentPart, {64, 50, 110, 250})->partOrder = 1;
    AddScale(graph, {54, 5, 120, 49}, kScaleFlags, kYScalePart)->partOrder = 1;
    // One x scale and two y scales. The third entry of the table is filled in next, so it must
    // exist by then.
    ASSERT_EQ(3, SyncScaleTables(graph));
    *ItemAt(graph->graphData->scales, 2) = {kYScalePart, 1, 0, kGrid, kNoPlotColor, 0, 0, {}, 1, 0};
    const double values[] = {4, 5, 6};
    // Only the second plot gets points. The first stays empty, so its plot area offers a snapping
    // cursor nothing to stand on.
    ASSERT_EQ(0, Value().Element(1).SetNumericArray(kTCFloat64, values, 3));
    Show();
    // Ties plot 1 to the second y scale, which is the link that the expected port and scale of 1
    // rest on.
    ItemAt(graph->graphData->plots, 1)->yScale = 1;
    ASSERT_NE(nullptr, AddGraphCursor(graph, NewCursor::Free));
    const CursorData& cursor = *ItemAt(MarksOf(graph, kCursorMarks), 0);
    PropRequest number(GetInt32TDR());
    // The order matters: the plot is named while the cursor is still free, then the mode makes it
    // snap, and last it is sent to area 0, which it must refuse to enter.
    for (const auto& [property, value] : {std::pair{kPlot, 1}, {kMode, 1}, {kPlotArea, 0}}) {
        number.value.SetInt32(value);
        number.Write(graph, {kCursor, property});
        EXPECT_EQ(0, number.error);
        // Naming a plot doesn't yet move a free cursor, so its place is checked only from the next
        // write on, when it stands on the first of the points 4, 5 and 6.
        if (property == kPlot) continue;
        EXPECT_EQ(1, cursor.plot);
        EXPECT_EQ(4, cursor.y);
        EXPECT_EQ(std::pair(1, 1), std::pair(cursor.port, int32_t{cursor.yScale})) << "the other area has no points";
    }
}

// The plot areas of mixed-signal graphs reach beyond what shows of them.
TEST_F(CursorsThreadTest, InAViewportTheyLeaveWhatLiesBelowIt) {
    AddPart<Cosmetic>(graph, kCosmeticClass, kViewportPart, {10, 50, 60, 250});
    graph->graphType = kMixedSignalGraph;
    graph->objFlags |= kGraphOffScreen;
    Show();
    ASSERT_NE(nullptr, AddGraphCursor(graph, NewCursor::Free));
    Cursor().x = 1.5;
    Cursor().y = 8;
    UpdateMarkPixels(graph, &Cursor());
    // Counted before the drag as well, so that a difference found afterwards must come from the
    // move.
    EXPECT_EQ(0u, PixelsLeftBehind(window));
    Drag(Pixel(1.5, 8), Pixel(2, 8));
    // A pixel is 3 / 200 = 0.015 wide on the x scale, so 0.02 allows for the rounding to whole
    // pixels and for little more.
    EXPECT_NEAR(2, Cursor().x, 0.02);
    EXPECT_EQ(0u, PixelsLeftBehind(window));
}

// In this locale, letters have smooth edges.
using CursorsInUTF8ThreadTest = InUTF8<CursorsThreadTest>;
// A moving cursor has its old surroundings repaired. Where letters have smooth edges, drawing a
// name again over itself would darken those edges, so the name of the cursor that stands still has
// to come out pixel for pixel as before.
TEST_F(CursorsInUTF8ThreadTest, TheNamesOfTheOthersStayAsTheyAreWhenOneMoves) {
    graph->objFlags |= kGraphOffScreen;
    Show();
    for (int32_t i = 0; i < 2; i++) {
        ASSERT_NE(nullptr, AddGraphCursor(graph, NewCursor::Free));
        Cursor(i).x = 1.5;
        // Puts the cursors at heights 1 and 5 on the same x, so their upright lines coincide. The
        // drag below starts at (1.5, 5), the point of the second one.
        Cursor(i).y = 4 * i + 1;
        Cursor(i).flags |= CursorData::kShowsName;
        UpdateMarkPixels(graph, &Cursor(i));
    }
    EXPECT_EQ(0u, PixelsLeftBehind(window));
    Drag(Pixel(1.5, 5), Pixel(2, 5));
    EXPECT_EQ(0u, PixelsLeftBehind(window));
}

// Programs read and place the cursors of hidden graphs, too.
TEST_F(CursorsThreadTest, OfAHiddenGraphFollowsItsPlotAllTheSame) {
    constexpr uint32_t kCursor = 0x6343406, kX = 0x632C00A, kY = 0x632C00B;
    ASSERT_NE(nullptr, AddGraphCursor(graph, NewCursor::OnPlot));
    graph->objFlags |= kObjHidden;
    PropRequest number(GetFloat64TDR());
    // Reads y through the property, as a program does, and not from the record, so the value has
    // to be right without anything having been drawn.
    const auto height = [&] {
        number.Read(graph, {kCursor, kY});
        return number.value.GetDouble();
    };
    // Hands over the data directly; the panel is never shown in this test.
    graph->DisplayVal(nullptr, Value().data, 0);
    // The nearest sample to 2.8 is number 3, whose value is 10, so writing x alone must change y
    // too.
    number.value.SetDouble(2.8);
    number.Write(graph, {kCursor, kX});
    EXPECT_EQ(0, number.error);
    EXPECT_EQ(10, height());
    // Only the last sample changes, from 10 to 8. The cursor must pick that up from the data
    // alone, with no further write.
    SetValue({0, 5, 5, 8});
    graph->DisplayVal(nullptr, Value().data, 0);
    EXPECT_EQ(8, height());
    EXPECT_EQ((Place{3, 8}), At());
}

// A cursor grabbed at its point moves both ways; grabbed by a line, it moves only across that
// line.
TEST_F(CursorsThreadTest, AFreeCursorIsDraggedByItsPointAndItsLines) {
    Show();
    ASSERT_NE(nullptr, AddGraphCursor(graph, NewCursor::Free));
    // A pixel is 0.015 on x and 0.1 on y, so this tolerance covers the rounding of a drop to the
    // nearest pixel, but no step of several pixels on y.
    const auto near = [](double a, double b) { return std::fabs(a - b) < 0.1; };
    Drag(Pixel(0, 0), Pixel(1, 5));
    EXPECT_TRUE(near(1, Cursor().x) && near(5, Cursor().y)) << Cursor().x << " " << Cursor().y;
    Drag(Pixel(1, 8), Pixel(2, 2));  // by the upright line
    EXPECT_TRUE(near(2, Cursor().x) && near(5, Cursor().y)) << Cursor().x << " " << Cursor().y;
    // Grabs the level line at height 5, well left of the cursor at x = 2. Only y follows the
    // pointer, to 2, and x stays although the button is let go at 1.
    Drag(Pixel(0.5, 5), Pixel(1, 2));
    EXPECT_TRUE(near(2, Cursor().x) && near(2, Cursor().y)) << Cursor().x << " " << Cursor().y;
    Cursor().flags |= CursorData::kFixed;
    // Starts exactly on the point, where a drag would work if the cursor weren't fixed.
    Drag(Pixel(2, 2), Pixel(1, 1));
    EXPECT_TRUE(near(2, Cursor().x));
    Cursor().flags &= ~uint32_t{CursorData::kFixed};
    const double before = Cursor().y;
    // Nudging acts on the selected cursors, and this field is what marks one as selected.
    Cursor().active = 1;
    NudgeSelectedCursors(graph, {0, 5});
    EXPECT_GT(Cursor().x, 2.0);
    // Compared exactly: a step to the side must not send y through pixels and back, which would
    // round it.
    EXPECT_EQ(before, Cursor().y);
    // At 67 pixels a unit this lies near pixel 6.7e10, beyond what 32 bits hold. A step computed
    // from a pixel held at the 32-bit limit would land near 3.2e7; the step has to be taken from
    // the value instead.
    Cursor().x = 1e9;
    UpdateMarkPixels(graph, &Cursor());
    NudgeSelectedCursors(graph, {0, -1});
    EXPECT_LT(Cursor().x, 1e9);
    EXPECT_GT(Cursor().x, 0.999e9) << "it lies far out of sight, and doesn't jump";
}

// New data may bring new ranges while the button is down.
TEST_F(CursorsThreadTest, AClickDoesNotMoveACursor) {
    // Plays press, idle and release at one place while the scale changes underneath. What counts
    // is whether the pointer has moved on the screen, not whether the value below it has changed.
    Show();
    ASSERT_NE(nullptr, AddGraphCursor(graph, NewCursor::Free));
    Cursor().x = 1;
    Cursor().y = 5;
    UpdateMarkPixels(graph, &Cursor());
    const Point where = Pixel(1, 5);
    ActionRecord record;
    record.where = where;
    for (const int32_t event : {weMouseDown, weMouseIdle, weMouseUp}) {
        record.event.what = event;
        const ObjCoordSystemScope port(graph);
        DoitMark(graph, kCursorStep, 0, kTrackAction, record);
        // From the second event on, the same pixel means another value: a third of the width is 1
        // on a scale up to 3, but 1.33 on one up to 4. A cursor set from the pointer would take on
        // 1.33.
        ASSERT_EQ(0, SetScaleRange(x, kExactRange, 0, 4));
        UpdateMarkPixels(graph, &Cursor());
    }
    // DoitMark was called directly, outside the usual mouse loop, so the test itself lets go of
    // the tracked object.
    SetTrackedObj(nullptr);
    EXPECT_EQ((Place{1, 5}), At());
}

// Which may be far away on the other one.
TEST_F(CursorsThreadTest, ScalesFollowItOnTheAxisOnWhichItMoves) {
    // The setting is shared by the whole program; it is kept here and put back at the end, so that
    // later tests find it unchanged.
    const int32_t scrolls = GetSetting(kCursorsScrollScales);
    SetSetting(kCursorsScrollScales, 1);
    Show();
    ASSERT_NE(nullptr, AddGraphCursor(graph, NewCursor::Free));
    graph->objFlags |= kGraphFreeMarks;
    const auto hold = [&](int32_t event, Point where) {
        ActionRecord record;
        record.event.what = event;
        record.where = where;
        const ObjCoordSystemScope port(graph);
        DoitMark(graph, kCursorStep, 0, kTrackAction, record);
    };
    hold(weMouseDown, Pixel(0, 0));
    // Set by hand after the press at the point, which by itself would let the cursor move both
    // ways.
    Cursor().flags |= CursorData::kKeepsX;  // by its level line
    const double left = x->map.minimum, lower = y->map.minimum;
    // Holds the pointer 40 pixels above the top and far beyond the right edge, so both scales
    // would have cause to scroll. Only y may. The events are repeated until it has, since it
    // needn't happen at the first one.
    EXPECT_TRUE(WindowsFixture::PumpUntil([&] {
        hold(weMouseIdle, {-40, 400});
        return y->map.minimum > lower;
    }));
    EXPECT_EQ(left, x->map.minimum);
    hold(weMouseUp, {-40, 400});
    SetTrackedObj(nullptr);
    SetSetting(kCursorsScrollScales, scrolls);
}

// A program is asked before, which may take longer than the user holds the button. What he does meanwhile comes
// afterwards when the panel is locked, and is lost when it isn't.
TEST_F(CursorsThreadTest, AProgramLetsItBeDragged) {
    Show();
    ASSERT_NE(nullptr, AddGraphCursor(graph, NewCursor::Free));
    vi->SetExecState(kVIRuns);
    // The run without locking must come first: it leaves the cursor at (0, 0), where the drags of
    // the second run expect it. The other way round, the cursor would already stand at (1, 5).
    for (const bool locks : {false, true}) {
        uint32_t id;
        ASSERT_EQ(0, AllocEventQueue(0, &id));
        EventQueue* const queue = FindEventQueue(id);
        std::vector<EventRegistration> changes;
        for (const uint32_t type : {kCursorGrabQuestion, kCursorGrabEvent, kCursorReleaseEvent})
            changes.push_back(
                {id, InterfaceEvent(EventsOfControl(graph), type), true, 0, locks && type == kCursorGrabQuestion});
        ASSERT_EQ(0, ChangeEventRegistrations(changes));
        // Takes the next event off the queue and answers it if it is a question; discard refuses
        // what was asked. The type is read before Done, as the event belongs to the queue. Pump
        // then lets the answer take effect before anyone looks again. An empty queue gives 0.
        const auto next = [&](bool discard = false) {
            const EventD* const event = queue->Look(true).data;
            const uint32_t type = event ? event->type : 0;
            if (event) queue->Done(discard, IsQuestion(*event));
            WindowsFixture::Pump();
            return type;
        };
        for (const bool refuses : {true, false}) {
            // The refused drag starts at height 8 on the upright line, the accepted one at the
            // point itself, so both ways to grab a cursor ask first.
            Drag(Pixel(0, refuses ? 8 : 0), Pixel(1, 5));  // by its upright line, then by its point
            // The whole gesture is over by now, yet nothing may move until the program has
            // answered.
            EXPECT_EQ(0, Cursor().x);
            EXPECT_EQ(kCursorGrabQuestion, next(refuses));
        }
        // Only the drag that was let through brings a grab and a release; after the refused one
        // the queue held nothing but the next question.
        EXPECT_EQ(kCursorGrabEvent, next());
        EXPECT_EQ(kCursorReleaseEvent, next());
        EXPECT_EQ(0u, next());
        // The button came up long before the answer did. Tracking must still end, or the window
        // would go on holding the mouse.
        EXPECT_EQ(nullptr, WTrackingWindow());
        // The flag serves as a number: with locking the cursor has gone to (1, 5), without it the
        // motion was lost and it is still at (0, 0).
        EXPECT_NEAR(locks, Cursor().x, 0.1);
        EXPECT_NEAR(locks * 5, Cursor().y, 0.2);
        DestroyEventQueue(id);
    }
    vi->SetExecState(kVIIsIdle);
}

TEST_F(CursorsThreadTest, ProgramsHearOfScalesAndCursors) {
    Show();
    ASSERT_NE(nullptr, AddGraphCursor(graph, NewCursor::Free));
    vi->SetExecState(kVIRuns);
    uint32_t id;
    ASSERT_EQ(0, AllocEventQueue(0, &id));
    EventQueue* const queue = FindEventQueue(id);
    std::vector<EventRegistration> changes;
    for (const uint32_t type : {kAutoscaleRangeChangeEvent, kScaleRangeChangeEvent, kCursorMoveEvent})
        changes.push_back({id, InterfaceEvent(EventsOfControl(graph), type), true});
    ASSERT_EQ(0, ChangeEventRegistrations(changes));
    // Lets the caller look at the event before Done takes it off the queue; afterwards the pointer
    // must not be used. A type of 0 means that the queue was empty.
    const auto next = [&](const auto& look) {
        const EventD* const event = queue->Look(true).data;
        const uint32_t type = event ? event->type : 0;
        if (event) {
            look(*event);
            queue->Done();
        }
        return type;
    };
    // Checks one change of range. Going by the calls below, kind 1 is the y scale and kind 0 the x
    // scale.
    const auto expectRange = [&](uint32_t type, int16_t kind, Place range) {
        EXPECT_EQ(type, next([&](const EventD& event) {
                      const auto& its = static_cast<const GraphScaleRngChgD&>(event);
                      EXPECT_EQ(kind, its.kind);
                      EXPECT_NEAR(range[0], its.range.minimum, 0.1);
                      EXPECT_NEAR(range[1], its.range.maximum, 0.1);
                      EXPECT_NE(0u, its.scaleRef);
                  }));
    };
    // Only the last value grows, from 10 to 20, so the y scale adapts and the x scale has nothing
    // to report.
    SetValue({0, 5, 5, 20});
    Display();
    expectRange(kAutoscaleRangeChangeEvent, 1, {0, 20});

    graph->graphCursor = kPanTool;
    // Pulls the picture one unit to the right at the same height, so the x range goes from 0 to 3
    // to -1 to 2. The y scale must send no event, as the next one expected is that of the cursor.
    Drag(Pixel(1, 10), Pixel(2, 10));
    expectRange(kScaleRangeChangeEvent, 0, {-1, 2});

    graph->graphCursor = kOperateTool;
    // Read after the pan, since the pixels to grab come from the scales as they are now.
    const Place before = At();
    Drag(Pixel(before[0], before[1]), Pixel(before[0] + 1, before[1]));
    EXPECT_EQ(kCursorMoveEvent, next([&](const EventD& event) {
                  const auto& its = static_cast<const CursorEventD&>(event);
                  EXPECT_EQ(0u, its.cursor);
                  EXPECT_NE(0u, its.cursorRef);
                  EXPECT_NEAR(before[0] + 1, its.x, 0.1);
              }));
    Key(XK_Tab);
    Key(XK_Left);
    EXPECT_EQ(0u, next([](const EventD&) {})) << "keys move it without events";
    DestroyEventQueue(id);
    vi->SetExecState(kVIIsIdle);
}

TEST_F(CursorsThreadTest, ProgramsHearOfEachCursorThatTheButtonsMove) {
    Show();
    for (int i = 0; i < 3; i++) ASSERT_NE(nullptr, AddGraphCursor(graph, NewCursor::Free));
    vi->SetExecState(kVIRuns);
    uint32_t id;
    ASSERT_EQ(0, AllocEventQueue(0, &id));
    const EventRegistration moves{id, InterfaceEvent(EventsOfControl(graph), kCursorMoveEvent), true};
    ASSERT_EQ(0, ChangeEventRegistrations({&moves, 1}));
    // Selects cursors 0 and 2, but not 1.
    for (int i = 0; i < 3; i++) Cursor(i).active = i != 1;
    // The active cursor is not among the selected ones. The button has to go by the selection, so
    // cursor 1 must neither move nor send an event.
    graph->graphData->activeCursor = 1;  // as a program may have set it
    graph->graphData->cursorButtons.right = 1;
    ActionRecord record;
    PressCursorButton(graph, record);
    std::vector<uint32_t> moved;
    EventQueue* const queue = FindEventQueue(id);
    // Ends when the queue has nothing more. Done is what takes an event away; without it the loop
    // would see the same one for ever.
    while (const EventD* const event = queue->Look(true).data) {
        moved.push_back(static_cast<const CursorEventD*>(event)->cursor);
        queue->Done();
    }
    EXPECT_EQ((std::vector<uint32_t>{0, 2}), moved);
    DestroyEventQueue(id);
    vi->SetExecState(kVIIsIdle);
}

// Its place on the screen is what the user has chosen.
TEST_F(CursorsThreadTest, AFreeCursorStaysWhenItsScaleCountsInOtherUnits) {
    Show();
    ASSERT_NE(nullptr, AddGraphCursor(graph, NewCursor::Free));
    Cursor().x = 1;
    UpdateMarkPixels(graph, &Cursor());
    // A copy, because the record's own pixel is worked out again by the display below.
    const Point32 before = Cursor().loc32;
    double multiplier = 2;
    MgErr err = kErrNone;
    SetGraphScaleAttr(x, int32_t(GraphScaleAttr::Multiplier), {GetFloat64TDR(), &multiplier}, false, &err);
    EXPECT_EQ(0, err);
    // The multiplier doubles what each place is called: the pixel that was 1 is 2 now, so the
    // value has to change for the cursor to stay.
    EXPECT_EQ(2, Cursor().x);
    Display();
    // The display works the pixel out from the new value, which shows that value and scale agree
    // again.
    EXPECT_EQ(before.h, Cursor().loc32.h);
}

// The lines of a waveform are in no bus; those of several are a bus each. Trees list them.
TEST_F(CursorsThreadTest, DigitalPlotsAreGroupedAsTheirData) {
    const TDImpPtr waveform = MakeDigitalWaveformTD();
    AddGraph(kDigitalGraph, MakeArrayTD(1, waveform));
    graph->objFlags |= kGraphTreeLegend | kGraphShowsBuses;
    ScaleAttrEntry* scale = nullptr;
    FindPlotAttrEntry(graph, kYScalePart, 0, &scale);
    ASSERT_TRUE(scale);
    scale->flags |= ScaleAttrEntry::kLinesApart;
    auto* const tree = AddPart<Tree>(graph, kTreeClass, kTreeLegendPart, {150, 0, 155, 100});
    // Fills each waveform with states for two lines, so that n waveforms make 2n plots.
    const auto set = [&](int32_t waveforms) {
        ASSERT_EQ(0, Value().SetArraySize(waveforms));
        for (int32_t i = 0; i < waveforms; i++) {
            const QXDataPtr table = GraphInMemoryTest::Element(Value().Element(i), 2);
            GraphInMemoryTest::SetRows<uint8_t>(GraphInMemoryTest::Element(table, 1), 2, {0, 1, 1, 0});
        }
    };
    // Writes each item as its level followed by its tag, so that "1PLOT_0" is a line inside a bus
    // and "0PLOT_0" one that stands by itself.
    const auto tags = [&] {
        std::string all;
        for (int32_t i = 0; i < tree->Items().Count(); i++)
            all += std::to_string(tree->Items().At(i).level) + tree->Items().At(i).tag + " ";
        return all;
    };
    set(2);
    Show();
    // The numbers of the plots run on from bus to bus: the second one holds plots 2 and 3.
    EXPECT_EQ("0BUS_0 1PLOT_0 1PLOT_1 0BUS_1 1PLOT_2 1PLOT_3 ", tags());
    set(1);
    Display();
    EXPECT_EQ("0BUS_0 1PLOT_0 1PLOT_1 ", tags());
    ASSERT_EQ(0, UngroupBus(graph, 0));
    EXPECT_EQ("0PLOT_0 0PLOT_1 ", tags());
    // Displaying the same data again must not bring back the bus that has just been taken apart.
    Display();
    EXPECT_EQ("0PLOT_0 0PLOT_1 ", tags());
}

TEST_F(CursorsThreadTest, ValuesBetweenPointsFollowTheLine) {
    Show();
    SetValue({10, 20});
    Display();
    const AutoPlotTypes plots = GraphTypeObjectForGraph(graph);
    struct Case {
        uint8_t interp;
        double x, y;
        bool between;
    };
    PlotData& plot = *ItemAt(graph->graphData->plots, 0);
    // The points are (0, 10) and (1, 20). Kind 2 draws a straight line, which gives 10 + 0.25 * 10
    // = 12.5. Kind 1 already has the next value at 0.25, and kind 3 still the previous one. Kind 4
    // changes halfway, so 0.25 and 0.75 differ. Exactly at x = 1 the cursor is on a point and not
    // between two; beyond the end the last value holds.
    for (const Case& one : {Case{2, 0.25, 12.5, true},
                            {1, 0.25, 20, true},
                            {3, 0.25, 10, true},
                            {4, 0.25, 10, true},
                            {4, 0.75, 20, true},
                            {5, 0.25, 10, true},
                            {2, 1, 20, false},
                            {2, 5, 20, true}}) {
        plot.interp = one.interp;
        // Not a value of the line, so a call that sets nothing is noticed.
        double value = -1;
        bool between = false;
        PlotValueAt(graph, plots.get(), 0, one.x, &value, &between);
        EXPECT_EQ(one.y, value) << int(one.interp) << " at " << one.x;
        EXPECT_EQ(one.between, between);
    }
}

// As instruments send them: x counts the seconds since 1904, and has few digits left for the samples.
TEST_F(CursorsThreadTest, AWaveformOfTodayHasItsOwnValuesAtItsSamples) {
    AddGraph(kWaveformGraph,
             (MakeClusterTD() << GetFloat64TDR() << GetFloat64TDR() << MakeArrayTD(1, GetFloat64TDR())).Canonical());
    std::vector<double> values(10'000);
    // Each sample has its own number as its value, so a wrong neighbor shows at once.
    for (size_t i = 0; i < values.size(); i++) values[i] = double(i);
    ASSERT_EQ(0, Value().Element(2).SetNumericArray(kTCFloat64, values.data(), int32_t(values.size())));
    Show();
    // Near 3.9e9, doubles are about 4.8e-7 apart, so a step of 1e-4 is only some 210 of them. The
    // time of a sample comes back slightly off, and an exact comparison with a whole index would
    // take it for a place between two.
    constexpr double kToday = 3.9e9, kBeforeTrigger = -0.5;
    for (const auto& [start, step] : {std::pair(kToday, 1e-4), {kToday + 0.37, 1e-3}, {kBeforeTrigger, 1e-4}}) {
        Value().Element(0).SetDouble(start);
        Value().Element(1).SetDouble(step);
        Display();
        const AutoPlotTypes plots = GraphTypeObjectForGraph(graph);
        int32_t others = 0, pretended = 0;
        // Stops before the last sample, so that i + 0.5 always has a neighbor on either side.
        for (int32_t i = 0; i < 9'999; i++) {
            double value = -1;
            bool between = true;
            PlotValueAt(graph, plots.get(), 0, start + i * step, &value, &between);
            others += value != i || between;
            // The tolerance must not go too far either: halfway between two samples, the place has
            // to be reported as between.
            PlotValueAt(graph, plots.get(), 0, start + (i + 0.5) * step, &value, &between);
            pretended += !between;
        }
        // Failures are counted and compared once for each start and step; otherwise a mistake
        // could print thousands of messages.
        EXPECT_EQ(std::pair(0, 0), std::pair(others, pretended)) << start << " " << step;
    }
}

TEST_F(CursorsThreadTest, ProgramsReadAndWriteTheList) {
    Show();
    const TDImpPtr cursor = CursorTD();
    QXLocalArray list(MakeArrayTD(1, cursor));
    ASSERT_EQ(0, list.SetArraySize(2));
    for (int32_t i = 0; i < 2; i++) {
        const QXDataPtr one = list.Element(i);
        one.Element(0).SetString(i ? "b" : "a");
        one.Element(1).SetInt32(0xFF0000);
        one.Element(2).SetInt32(8);
        one.Element(3).SetInt32(16);
        *static_cast<uint8_t*>(one.Element(5).data) = 1;
        one.Element(6).SetInt32(i);  // the second one snaps
        one.Element(7).SetInt32(i ? 0 : -1);
        // Point 3 is (3, 10). The free cursor ignores it and takes the pair in element 9; the
        // snapping one goes by the point and ignores the pair.
        one.Element(8).SetInt32(3);
        one.Element(9).Element(0).SetDouble(1.5);
        one.Element(9).Element(1).SetDouble(4);
    }
    ASSERT_EQ(0, WriteCursors(graph, list, kCursorMarks));
    EXPECT_EQ((Place{1.5, 4}), At(0));
    EXPECT_EQ((Place{3, 10}), At(1));
    EXPECT_EQ(19, Cursor(1).glyph);
    EXPECT_EQ(uint32_t{CursorData::kFullVertical | CursorData::kFullHorizontal}, Cursor(0).flags);

    QXLocalArray read(MakeArrayTD(1, cursor));
    ASSERT_EQ(0, ReadCursors(graph, read, kCursorMarks));
    ASSERT_EQ(2, read.ArrayElementCount());
    std::string name;
    EXPECT_EQ(0, read.Element(1).Element(0).GetString(&name));
    EXPECT_EQ("b", name);
    EXPECT_EQ(8, read.Element(1).Element(2).GetInt32());
    EXPECT_EQ(10, read.Element(1).Element(9).Element(1).GetDouble());

    // What is wrong anywhere changes nothing.
    list.Element(0).Element(9).Element(0).SetDouble(2);
    list.Element(1).Element(2).SetInt32(9);
    // The first cursor is valid and asks for x = 2, the second holds a value that isn't allowed.
    // The first must still be at 1.5 afterwards, so the whole list has to be checked before
    // anything is changed.
    EXPECT_EQ(kErrBadValue, WriteCursors(graph, list, kCursorMarks));
    // The graph's value is an array of plain numbers, not of clusters: a wrong type gives another
    // error than a wrong value.
    EXPECT_EQ(kErrBadArg, WriteCursors(graph, Value(), kCursorMarks));
    EXPECT_EQ((Place{1.5, 4}), At(0));
    ASSERT_EQ(0, list.SetArraySize(0));
    EXPECT_EQ(0, WriteCursors(graph, list, kCursorMarks));
    // An empty list removes the cursors and the list that held them.
    EXPECT_EQ(nullptr, MarksOf(graph, kCursorMarks));
}

// Both plots have the same points.
TEST_F(CursorsThreadTest, OnesThatFollowAnyPlotStayOnTheirsWhenTheListIsWrittenBack) {
    AddGraph(kWaveformGraph, MakeArrayTD(2, GetFloat64TDR()));
    GraphInMemoryTest::SetRows<double>(Value(), 2, {0, 5, 5, 10, 0, 5, 5, 10});
    Show();
    for (const NewCursor kind : {NewCursor::Free, NewCursor::OnPlot}) ASSERT_NE(nullptr, AddGraphCursor(graph, kind));
    // Without this flag the cursor may go to any plot, so the list that is read doesn't tie it to
    // one.
    Cursor(1).flags &= ~uint32_t{CursorData::kLocked};
    QXLocalArray list(MakeArrayTD(1, CursorTD()));
    for (const int32_t plot : {1, 0}) {
        Cursor(1).plot = plot;
        ASSERT_EQ(0, ReadCursors(graph, list, kCursorMarks));
        // Moves the other cursor, so that there is a real change to write while the second one
        // should be left alone.
        list.Element(0).Element(9).Element(0).SetDouble(plot + 1);
        EXPECT_EQ(0, WriteCursors(graph, list, kCursorMarks));
        EXPECT_EQ(plot + 1, Cursor(0).x);
        // The position fits both plots equally well. A search from the start would always find
        // plot 0, and the turn with plot 1 would fail.
        EXPECT_EQ(plot, Cursor(1).plot);
    }
}

// Hundreds of samples share a pixel.
class CursorsAmongManySamplesThreadTest : public CursorsThreadTest {
protected:
    // On 200 pixels this makes 500 samples for each pixel, so an index that was found by way of a
    // pixel can hardly be the right one.
    static constexpr int32_t kCount = 100'000;
    static constexpr uint32_t kWanted = 50'007;
    static constexpr uint32_t kOldMode = 0x632C006, kPosition = 0x632C009, kX = 0x632C00A, kWhole = 0x632C00D,
                              kMode = 0x632C010, kPlotArea = 0x632C015;

    // A sawtooth: the value is the index modulo 1000, so sample 50,007 stands at height 7.
    static std::vector<double> Samples() {
        std::vector<double> samples;
        for (int32_t i = 0; i < kCount; i++) samples.push_back(i % 1000);
        return samples;
    }
    // The number by which properties reach a cursor depends on the type of the graph, so it is
    // looked up at each call; the tests change the type.
    uint32_t CursorRef() const { return graph->graphType == kIntensityGraph ? 0x6344C06 : 0x6343406; }
    static TDImpPtr PairTD() { return (MakeClusterTD() << GetFloat64TDR() << GetFloat64TDR()).Canonical(); }
    void Move(double toX, double toY) const {
        PropRequest place(PairTD());
        place.value.Element(0).SetDouble(toX);
        place.value.Element(1).SetDouble(toY);
        place.Write(graph, {CursorRef(), kPosition});
        EXPECT_EQ(0, place.error);
    }
    void MoveSideways(double to) const {
        PropRequest number(GetFloat64TDR());
        number.value.SetDouble(to);
        number.Write(graph, {CursorRef(), kX});
        EXPECT_EQ(0, number.error);
    }
    // Writes 2 to lock the cursor to its plot and 1 to let it snap to any.
    void Lock(bool on) const {
        PropRequest mode(GetInt32TDR());
        mode.value.SetInt32(1 + on);
        mode.Write(graph, {CursorRef(), kOldMode});
        EXPECT_EQ(0, mode.error);
    }
    // Reads a property and writes the same value back, which has to leave the cursor where it is.
    void WriteBack(uint32_t property, const TDImpPtr& type) const {
        PropRequest value(type);
        value.Read(graph, {CursorRef(), property});
        value.Write(graph, {CursorRef(), property});
        EXPECT_EQ(0, value.error) << std::hex << property;
    }
};

TEST_F(CursorsAmongManySamplesThreadTest, TheyStandOnTheOneThatWasAskedFor) {
    SetValue(Samples());
    Show();
    ASSERT_NE(nullptr, AddGraphCursor(graph, NewCursor::OnPlot));
    // The exact place of the sample, since 50,007 modulo 1000 is 7.
    Move(kWanted, 7);
    EXPECT_EQ(kWanted, Cursor().index);
    for (const uint32_t property : {kOldMode, kMode, kPlotArea}) WriteBack(property, GetInt32TDR());
    WriteBack(kWhole, CursorTD());
    EXPECT_EQ(kWanted, Cursor().index) << "what was read is written back";
    Lock(true);
    EXPECT_EQ(kWanted, Cursor().index);
    Lock(false);
    EXPECT_EQ(kWanted, Cursor().index);

    QXLocalArray list(MakeArrayTD(1, CursorTD()));
    ASSERT_EQ(0, ReadCursors(graph, list, kCursorMarks));
    // The new color proves that the list has been taken in; the index must survive that.
    list.Element(0).Element(1).SetInt32(0x00FF00);
    EXPECT_EQ(0, WriteCursors(graph, list, kCursorMarks));
    EXPECT_EQ(std::pair(kWanted, 0x00FF00u), std::pair(Cursor().index, Cursor().color));
    // Sample 50,300 has the value 300 and lies 293 samples on, which is less than a pixel. A
    // search for the nearest point would jump there, while a cursor that keeps its x has to stay
    // on its sample.
    Cursor().flags |= CursorData::kKeepsX;  // as for a typed y
    Cursor().y = 300;
    PlaceMarkAtValues(graph, GraphTypeObjectForGraph(graph).get(), &Cursor());
    EXPECT_EQ(kWanted, Cursor().index) << "it doesn't move sideways";
}

TEST_F(CursorsAmongManySamplesThreadTest, AlsoOnOtherPlotsThanWaveforms) {
    const TDImpPtr numbers = MakeArrayTD(1, GetFloat64TDR());
    AddGraph(kXYGraph, MakeArrayTD(1, (MakeClusterTD() << numbers << numbers).Canonical()));
    ASSERT_EQ(0, Value().SetArraySize(2));
    std::vector<double> xs, ys(kCount);
    for (int32_t i = 0; i < kCount; i++) xs.push_back(i * 0.001);
    for (int32_t plot = 0; plot < 2; plot++) {
        std::fill(ys.begin(), ys.end(), plot * 3);  // 3 pixels apart
        GraphInMemoryTest::SetNumbers(Value().Element(plot).Element(0), xs);
        GraphInMemoryTest::SetNumbers(Value().Element(plot).Element(1), ys);
    }
    // Otherwise the scale would fit itself to the values 0 and 3, and the plots would be far more
    // than 3 pixels apart.
    graph->objFlags &= ~uint32_t{kGraphFitY};
    ASSERT_EQ(0, SetScaleRange(y, kExactRange, 0, 100));
    Show();
    ASSERT_NE(nullptr, AddGraphCursor(graph, NewCursor::OnPlot));
    // With a step of 0.001, x = 50.007 is sample 50,007. The second plot has a sample there as
    // well, but the cursor is on the first one and stays there.
    MoveSideways(50.007);
    EXPECT_EQ(std::pair(0, kWanted), std::pair(Cursor().plot, Cursor().index));
    // Names a point of the second plot: 50.003 is sample 50,003, or kWanted - 4, at height 3. A
    // pixel holds samples of both x values, so the exact pair has to decide.
    Move(50.003, 3);
    EXPECT_EQ(std::pair(1, kWanted - 4), std::pair(Cursor().plot, Cursor().index));

    AddGraph(kDigitalGraph, MakeDigitalWaveformTD());
    ItemAt(graph->graphData->scales, 1)->flags |= ScaleAttrEntry::kLinesApart;
    const QXDataPtr table = GraphInMemoryTest::Element(Value(), 2);
    GraphInMemoryTest::SetRows<uint8_t>(GraphInMemoryTest::Element(table, 1), 1, std::vector<uint8_t>(kCount));
    graph->MarkForRedraw();
    Display();
    // The graph is a new one, so it needs a cursor of its own.
    ASSERT_NE(nullptr, AddGraphCursor(graph, NewCursor::OnPlot));
    MoveSideways(kWanted);
    EXPECT_EQ(kWanted, Cursor().index);
}

TEST_F(CursorsAmongManySamplesThreadTest, OnesThatAreOlderThanTheDataWaitForTheirPoint) {
    SetValue({});
    Show();
    ASSERT_NE(nullptr, AddGraphCursor(graph, NewCursor::OnPlot));
    QXLocalArray list(MakeArrayTD(1, CursorTD()));
    // Reading gives a valid element to start from; only the plot and the position are changed
    // below.
    ASSERT_EQ(0, ReadCursors(graph, list, kCursorMarks));
    list.Element(0).Element(7).SetInt32(-1);  // on any plot
    // There is no data yet in which to look for this x. It has to be remembered, so that the first
    // display with samples can turn it into an index.
    list.Element(0).Element(9).Element(0).SetDouble(kWanted);
    ASSERT_EQ(0, WriteCursors(graph, list, kCursorMarks));
    SetValue(Samples());
    Display();
    EXPECT_EQ(std::pair(0, kWanted), std::pair(Cursor().plot, Cursor().index));
}

// The scale shows each cell at another value.
TEST_F(CursorsAmongManySamplesThreadTest, TheyStayInTheirCellOfAnImage) {
    constexpr int32_t kSize = 1000;
    AddGraph(kWaveformGraph, MakeArrayTD(2, GetFloat64TDR()));
    graph->graphType = kIntensityGraph;
    ASSERT_EQ(0, Value().SetArraySize2D(kSize, kSize));
    // 0.1 has no exact binary form, so the shown value of a cell may come back a little below the
    // whole number. Cutting off the rest would then give the cell before; ten cells in a row make
    // it likely that such a one is among them.
    x->map.multiplier = 0.1;
    x->map.offset = 0.2;
    Show();
    ASSERT_NE(nullptr, AddGraphCursor(graph, NewCursor::OnPlot));
    for (int32_t cell = 503; cell < 513; cell++) {
        // The turn before has left the cursor locked to its row, and it has to get to the next
        // one.
        Lock(false);
        Move(x->map.Shown(cell), cell + 100);
        // In an image the plot is the row and the index the column, so the two differ by 100 here
        // and can't be mixed up unnoticed.
        EXPECT_EQ(std::pair(cell + 100, uint32_t(cell)), std::pair(Cursor().plot, Cursor().index));
        Lock(true);
        WriteBack(kWhole, CursorTD());
        EXPECT_EQ(std::pair(cell + 100, uint32_t(cell)), std::pair(Cursor().plot, Cursor().index));
    }
}

TEST_F(CursorsAmongManySamplesThreadTest, AFreeOneIsLockedToTheRowWhereItStands) {
    AddGraph(kWaveformGraph, MakeArrayTD(2, GetFloat64TDR()));
    graph->graphType = kIntensityGraph;
    ASSERT_EQ(0, Value().SetArraySize2D(7, 7));
    Show();
    ASSERT_NE(nullptr, AddGraphCursor(graph, NewCursor::Free));
    // The middle of column 2 and row 4. Locking has to choose the cell around the cursor, not
    // round up to the next.
    Move(2.5, 4.5);
    Lock(true);
    EXPECT_EQ(std::pair(4, 2u), std::pair(Cursor().plot, Cursor().index));
}

// The other curve has points between those of the first one.
TEST_F(CursorsAmongManySamplesThreadTest, MovedSidewaysTheyStayOnTheFirstCurveInReach) {
    const TDImpPtr numbers = MakeArrayTD(1, GetFloat64TDR());
    AddGraph(kXYGraph, MakeArrayTD(1, (MakeClusterTD() << numbers << numbers).Canonical()));
    ASSERT_EQ(0, Value().SetArraySize(2));
    for (int32_t plot = 0; plot < 2; plot++) {
        std::vector<double> xs;
        // The first curve has points at 0, 2, 4 and so on, the second at 1, 3, 5 and so on, 9
        // higher.
        for (int32_t i = 0; i < 50; i++) xs.push_back(2 * i + plot);
        GraphInMemoryTest::SetNumbers(Value().Element(plot).Element(0), xs);
        GraphInMemoryTest::SetNumbers(Value().Element(plot).Element(1), std::vector<double>(xs.size(), plot * 9));
    }
    Show();
    ASSERT_NE(nullptr, AddGraphCursor(graph, NewCursor::OnPlot));
    // At an odd x the second curve has a point exactly there, and the first one only a unit away,
    // about 2 pixels. The first must win all the same, or the cursor would hop between the curves
    // as it moves.
    for (int32_t to = 0; to < 99; to++) {
        MoveSideways(to);
        EXPECT_EQ(0, Cursor().plot) << to;
    }
}

// Its value is more exact than a pixel.
TEST_F(CursorsThreadTest, AFreeOneStaysWhenItsScalesAreWritten) {
    constexpr uint32_t kCursor = 0x6343406, kXScale = 0x632C011, kYScale = 0x632C012;
    AddScale(graph, {0, 250, 120, 269}, kScaleFlags, kYScalePart)->partOrder = 1;
    ASSERT_EQ(3, SyncScaleTables(graph));
    Show();
    ASSERT_NE(nullptr, AddGraphCursor(graph, NewCursor::Free));
    // Neither value falls on a whole pixel, so one that went through pixels and back would come
    // out changed.
    Cursor().x = 1.23456;
    Cursor().y = 5.4321;
    PropRequest number(GetInt16TDR());
    for (const uint32_t property : {kXScale, kYScale}) number.Write(graph, {kCursor, property});
    // The cursor uses these scales already, so writing them must not touch its values, not even in
    // the last digit.
    EXPECT_EQ((Place{1.23456, 5.4321}), At());
    number.value.SetInt32(1);
    // Now y goes to a scale with another range and gets a new value, while x isn't concerned.
    number.Write(graph, {kCursor, kYScale});
    EXPECT_EQ(1.23456, Cursor().x);
    EXPECT_NE(5.4321, Cursor().y);
}

TEST_F(CursorsThreadTest, OnImagesTheirPlotIsARow) {
    graph->graphType = kIntensityGraph;
    // There is a single plot record, yet row 3 is a valid plot below: for images the number of
    // records is no limit.
    ASSERT_EQ(0, SetNumPlots(graph, 1, 1));
    ASSERT_EQ(0, ResizeMarks(graph, kCursorMarks, 1));
    Cursor().flags |= CursorData::kSnaps | CursorData::kLocked;
    Cursor().plot = 3;
    QXLocalArray list(MakeArrayTD(1, CursorTD()));
    ASSERT_EQ(0, ReadCursors(graph, list, kCursorMarks));
    EXPECT_EQ(3, list.Element(0).Element(7).GetInt32());
    EXPECT_EQ(0, WriteCursors(graph, list, kCursorMarks));
    EXPECT_EQ(3, Cursor().plot);
    // Images have no plot with this number, so the list is refused.
    list.Element(0).Element(7).SetInt32(-2);
    EXPECT_EQ(kErrBadValue, WriteCursors(graph, list, kCursorMarks));
}

// As a damaged panel may have them.
TEST_F(CursorsThreadTest, DamagedCursorsDoNoHarm) {
    AddPart<Tree>(graph, kTreeClass, kCursorLegendPart, {150, 0, 155, 100});
    Show();
    // The fixed seed gives the same series of damage at each run, so a turn that fails can be
    // repeated; the trace below tells which one it was.
    std::minstd_rand random(3);
    // The common type lets a call mix whole numbers with fractions, infinity and NaN.
    const auto pick = [&](const auto&... values) {
        const std::common_type_t<decltype(values)...> all[] = {values...};
        return all[random() % sizeof...(values)];
    };
    QXLocalArray list(MakeArrayTD(1, CursorTD()));
    for (int32_t turn = 0; turn < 100; turn++) {
        SCOPED_TRACE(turn);
        ASSERT_EQ(0, ResizeMarks(graph, kCursorMarks, 2));
        for (int32_t i = 0; i < 2; i++) {
            CursorData& mark = Cursor(i);
            // Draws again for each coordinate, so the two of a point can be damaged differently.
            const auto pixel = [&] { return pick(60, 100, 15005, INT32_MIN, INT32_MAX); };
            mark.flags = uint32_t(random() & 0x3FFF0);
            mark.plot = pick(-5, -1, 0, 0, INT32_MAX);
            mark.glyph = int16_t(pick(0, 4, 19));
            mark.lineWidth = uint8_t(pick(1, 255));
            for (double* const value : {&mark.x, &mark.y, &mark.txOffsetX, &mark.txOffsetY})
                *value = pick(0.0, 1.0, 2.5, 1e300, -HUGE_VAL, std::nan(""));
            mark.index = uint32_t(pick(0, 3, -1, INT32_MAX));
            mark.loc32 = {pixel(), pixel()};
            mark.txOffset32 = {pixel(), pixel()};
            mark.txSize = {int16_t(pick(10, 32767, -32768)), int16_t(pick(50, 32767, -32768))};
            mark.active = 1;
            mark.port = pick(0, -1, INT32_MAX);
            mark.xScale = mark.yScale = uint16_t(pick(0, 1, 65535));
        }
        // The results of these calls aren't compared with anything. They have to come back at all,
        // whatever the fields hold, and the list has to be accepted at the end.
        PinGraphRecords(graph);
        HitGraphMarks(graph, {60, 100}, true);
        NudgeSelectedCursors(graph, {int16_t(pick(0, 1)), -1});
        graph->MarkForRedraw();
        Display();
        RebuildCursorLegend(graph);
        // The graph has only plot 0. Any other number is turned into -1, which stands for any
        // plot, because a list may not name a plot that doesn't exist.
        for (int32_t i = 0; i < 2; i++)
            if (Cursor(i).plot != 0) Cursor(i).plot = -1;
        ASSERT_EQ(0, ReadCursors(graph, list, kCursorMarks));
        EXPECT_EQ(0, WriteCursors(graph, list, kCursorMarks));
    }
}

TEST_F(CursorsThreadTest, TheLegendListsThem) {
    auto* const legend = AddPart<Tree>(graph, kTreeClass, kCursorLegendPart, {150, 0, 155, 100});
    Show();
    // Writes each row as its tag and its first three columns. A free cursor has one row with its
    // values; one that snaps has an empty row, followed by one for its plot that holds them.
    const auto rows = [&] {
        std::string all;
        for (int32_t i = 0; i < legend->Items().Count(); i++) {
            all += legend->Items().At(i).tag + ":";
            for (int32_t column = 0; column < 3; column++) all += legend->Data().texts.At(i, column) + ",";
            all += " ";
        }
        return all;
    };
    for (const NewCursor kind : {NewCursor::Free, NewCursor::OnPlot}) ASSERT_NE(nullptr, AddGraphCursor(graph, kind));
    EXPECT_EQ("CURSOR_0:Cursor 0,0,0, CURSOR_1:Cursor 1,,, CRSR_1_VAL:Plot 0,0,0, ", rows());
    // Changes the index only. The texts 3 and 10 have to come from the data at the next display.
    Cursor(1).index = 3;
    Display();
    EXPECT_EQ("CURSOR_0:Cursor 0,0,0, CURSOR_1:Cursor 1,,, CRSR_1_VAL:Plot 0,3,10, ", rows());
    PropRequest format(GetStringTDR());
    format.value.SetString("%.1f");
    // Sets the format of the x scale, so just the x column gets a decimal, for both cursors.
    format.Write(x, {0x632F016});
    WindowsFixture::Pump();
    EXPECT_EQ("CURSOR_0:Cursor 0,0.0,0, CURSOR_1:Cursor 1,,, CRSR_1_VAL:Plot 0,3.0,10, ", rows());
    CellLook look;
    look.cells = {1, 0};
    look.attributes = kCellTextColor;
    look.textColor = 0x123456;
    legend->Cells().looks.Set(look);
    // Cursor 1 becomes cursor 0. Its tags are numbered anew, and the color that was set for its
    // row has to move up along with it.
    DeleteGraphCursor(graph, 0);
    EXPECT_EQ("CURSOR_0:Cursor 1,,, CRSR_0_VAL:Plot 0,3.0,10, ", rows());
    EXPECT_EQ(0x123456u, legend->Cells().looks.At({0, 0}).textColor);
}

TEST_F(CursorsThreadTest, TheLegendMarksThePlotThatACursorKeepsTo) {
    auto* const legend = AddPart<Tree>(graph, kTreeClass, kCursorLegendPart, {150, 0, 155, 100});
    Show();
    ASSERT_NE(nullptr, AddGraphCursor(graph, NewCursor::OfSeveralPlots));
    EXPECT_FALSE(legend->tableFlags & BaseTable::kRowsFitText);
    ASSERT_NE(nullptr, AddGraphCursor(graph, NewCursor::Free));
    EXPECT_TRUE(legend->tableFlags & BaseTable::kRowsFitText) << "there are rows of two kinds";
    // Lists the plots below the cursor whether or not it is locked, so the row that is checked
    // exists in each turn.
    Cursor().flags |= CursorData::kWatchesAll;
    for (const bool isLocked : {false, true, false}) {
        Cursor().flags =
            isLocked ? Cursor().flags | CursorData::kLocked : Cursor().flags & ~uint32_t{CursorData::kLocked};
        // The flag was changed directly in the record, so the legend has to be told.
        UpdateCursorLegend(graph, 0);
        ASSERT_EQ("CRSR_0_PLOT_0", legend->Items().At(1).tag);
        // The flag is compared as a number: the row has symbol 1 while the cursor is locked to its
        // plot, and 0 otherwise.
        EXPECT_EQ(isLocked, legend->Cells().looks.At({1, 0}).glyph);
    }
}

TEST_F(CursorsThreadTest, OnABusItShowsTheValue) {
    AddGraph(kDigitalGraph, MakeArrayTD(1, MakeDigitalWaveformTD()));
    graph->objFlags |= kGraphTreeLegend | kGraphShowsBuses;
    ItemAt(graph->graphData->scales, 1)->flags |= ScaleAttrEntry::kLinesApart;
    ASSERT_EQ(0, Value().SetArraySize(2));
    for (int32_t i = 0; i < 2; i++) {
        const QXDataPtr table = GraphInMemoryTest::Element(Value().Element(i), 2);
        GraphInMemoryTest::SetRows<uint8_t>(GraphInMemoryTest::Element(table, 1), 2, {0, 1, 1, 0, 1, 1});
    }
    auto* const legend = AddPart<Tree>(graph, kTreeClass, kCursorLegendPart, {150, 0, 155, 100});
    Show();
    ASSERT_NE(nullptr, AddGraphCursor(graph, NewCursor::OnPlot));
    const AutoPlotTypes plots = GraphTypeObjectForGraph(graph);
    // A negative plot number is a bus, which is drawn in a row of its own; the plot type knows at
    // which height.
    const Point at = Pixel(1, plots->RowOfDigitalPlot(-2));
    EXPECT_TRUE(PlaceMarkAtPixel(graph, plots.get(), &Cursor(), {at.v, at.h}).snapped);
    EXPECT_EQ(std::pair(-2, 1u), std::pair(Cursor().plot, Cursor().index));
    UpdateMarkPixels(graph, &Cursor());
    Cursor().active = 1;
    // One pixel is far less than the distance between two samples. A cursor that snaps must still
    // go on to the next one, or the arrow keys could never move it.
    NudgeSelectedCursors(graph, {0, 1});
    Display();
    EXPECT_EQ(std::pair(-2, 2u), std::pair(Cursor().plot, Cursor().index));
    // Both lines are 1 at sample 2, which makes binary 11, or 3.
    EXPECT_EQ("3", legend->Data().texts.At(1, 2));
}
TEST_F(CursorsThreadTest, EachDigitalPlotIsReadAtTheTimeOfTheCursor) {
    AddGraph(kDigitalGraph, MakeArrayTD(1, MakeDigitalWaveformTD()));
    ItemAt(graph->graphData->scales, 1)->flags |= ScaleAttrEntry::kLinesApart;
    ASSERT_EQ(0, Value().SetArraySize(2));
    for (int32_t i = 0; i < 2; i++) {
        GraphInMemoryTest::Element(Value().Element(i), 1).SetDouble(i + 1);  // its step
        const QXDataPtr table = GraphInMemoryTest::Element(Value().Element(i), 2);
        // The steps are 1 and 2, so time 4 is sample 4 of the first waveform and sample 2 of the
        // second, the only places with a 1. Reading the second one at the cursor's index 4 would
        // give 0.
        const std::vector<uint8_t> states[] = {{0, 0, 0, 0, 1, 0}, {0, 0, 1, 0, 0, 0}};
        GraphInMemoryTest::SetRows<uint8_t>(GraphInMemoryTest::Element(table, 1), 1, states[i]);
    }
    auto* const legend = AddPart<Tree>(graph, kTreeClass, kCursorLegendPart, {150, 0, 155, 100});
    Show();
    ASSERT_NE(nullptr, AddGraphCursor(graph, NewCursor::OfSeveralPlots));
    Cursor().flags |= CursorData::kWatchesAll;
    Cursor().plot = 0;
    Cursor().index = 4;
    Display();
    RebuildCursorLegend(graph);
    // One row for the cursor and one for each of the two plots.
    ASSERT_EQ(3, legend->Items().Count());
    for (int32_t row = 1; row <= 2; row++) {
        EXPECT_EQ("4", legend->Data().texts.At(row, 1));
        EXPECT_EQ("1", legend->Data().texts.At(row, 2)) << row;
    }
}

// Hundreds of points share a pixel, but the user has said which one he means.
TEST_F(CursorsThreadTest, ATypedXFindsItsPoint) {
    auto* const legend = AddPart<Tree>(graph, kTreeClass, kCursorLegendPart, {10, 60, 60, 240});
    // The legend lies over the plot area, so it has to be in front to be seen and to receive the
    // clicks.
    ObjListBringToFront(graph->partsList, legend);
    AddTableParts(legend, legend->bounds, false);
    legend->listboxFlags |= BaseListbox::kEditsItems;
    // The samples all have the same value and 500 of them share a pixel, so nothing but the typed
    // x can tell which one is meant.
    SetValue(std::vector<double>(100'000, 5));
    Show();
    ASSERT_NE(nullptr, AddGraphCursor(graph, NewCursor::OnPlot));
    // Row 1 is that of the plot and column 1 that of x; the row of a snapping cursor itself has no
    // values.
    legend->EditCell({1, 1});
    ASSERT_TRUE(legend->IsCellEdited());
    Type("4321");
    Key(XK_KP_Enter);
    EXPECT_EQ((Place{4321, 5}), At());
    EXPECT_EQ(4321u, Cursor().index);
}
// The arrow keys move those that are selected.
TEST_F(CursorsThreadTest, AClickInTheLegendSelectsItsCursor) {
    constexpr int kRowHeight = 16;
    auto* const legend = AddPart<Tree>(graph, kTreeClass, kCursorLegendPart, {10, 60, 100, 240});
    ObjListBringToFront(graph->partsList, legend);
    legend->typeDesc = AddTypeToVI(legend->heap, GetEltTDR(LazyInitTDRTableEntry(452), 10));
    AddTableParts(legend, legend->bounds, false);
    CellLook look;
    look.attributes = kCellWidth | kCellHeight;
    look.width = 60;
    look.height = kRowHeight;
    legend->Cells().looks.Set(look);
    Show();
    for (const NewCursor kind : {NewCursor::Free, NewCursor::OnPlot}) ASSERT_NE(nullptr, AddGraphCursor(graph, kind));
    WindowsFixture::Pump();
    // Clicks the first column of a row and tells which of the two cursors are selected afterwards.
    // The place comes from the grid at each call, and 8 pixels down is the middle of a row of 16.
    const auto selectedAfterClick = [&](int row) {
        Rect place;  // rows are as high as their texts need
        EXPECT_TRUE(legend->GetGrid()->PlaceOf(legend->ToGrid({row, 0}), &place));
        ClickAt(110, place.top + 8);
        return std::pair(Cursor(0).active != 0, Cursor(1).active != 0);
    };
    EXPECT_EQ(std::pair(false, true), selectedAfterClick(1));
    EXPECT_EQ(std::pair(true, false), selectedAfterClick(0));
    EXPECT_EQ(std::pair(false, true), selectedAfterClick(2)) << "its plot stands below it";
    EXPECT_EQ(1, graph->graphData->activeCursor);
    EXPECT_EQ(std::vector<int32_t>{2}, legend->SelectedRows()) << "the next click opens an editor there";

    vi->SetExecState(kVIRuns);
    uint32_t id;
    ASSERT_EQ(0, AllocEventQueue(0, &id));
    const EventRegistration values{id, InterfaceEvent(EventsOfControl(graph), kValueChangeEvent), true};
    ASSERT_EQ(0, ChangeEventRegistrations({&values, 1}));
    EXPECT_EQ(std::pair(true, false), selectedAfterClick(0));
    // Listening starts only after the clicks above, so this looks at one further click, which does
    // change the selection.
    EXPECT_EQ(nullptr, FindEventQueue(id)->Look(false).data) << "the graph keeps its value";
    DestroyEventQueue(id);
    vi->SetExecState(kVIIsIdle);

    // Without the rows, the legend is as it would be after loading; EndLoadData has to make them
    // again from the cursors, one for the free one and two for the other.
    legend->RemoveItems(0, legend->Items().Count());  // graphs are saved without the rows
    // EndLoadData asks for a load in progress; one over the bytes of an empty stream will do.
    const std::string none = HeapStream().Bytes();
    LoadContext context(none.data(), none.size());
    const std::unique_ptr<LoadFormat> reader(MakeHeapLoader(kBinary2, 0, context));
    HeapLoad load(*reader, panel->heap, kRunningVersion, nullptr);
    EXPECT_EQ(0, graph->EndLoadData(load));
    EXPECT_EQ(3, legend->Items().Count());
}
TEST_F(CursorsThreadTest, AClickOnASymbolLeavesTheOthersSelected) {
    auto* const legend = AddPart<Tree>(graph, kTreeClass, kCursorLegendPart, {10, 60, 100, 240});
    ObjListBringToFront(graph->partsList, legend);
    legend->typeDesc = AddTypeToVI(legend->heap, GetEltTDR(LazyInitTDRTableEntry(452), 10));
    AddTableParts(legend, legend->bounds, false);
    Show();
    for (const NewCursor kind : {NewCursor::Free, NewCursor::OnPlot, NewCursor::Free})
        ASSERT_NE(nullptr, AddGraphCursor(graph, kind));
    WindowsFixture::Pump();
    // Each click on a symbol toggles its cursor and leaves the rest. Cursor 0 is selected at the
    // start, so a click on 1 gives "110". The active cursor is the one selected last; when it is
    // deselected, as 2 is in the fourth click, a cursor that is still selected takes over, and
    // with none left it stays.
    constexpr struct {
        int32_t cursor;
        const char* selected;
        int32_t active;
    } kClicks[] = {{1, "110", 1}, {2, "111", 2}, {1, "101", 2}, {2, "100", 0}, {0, "000", 0}};
    for (const auto& click : kClicks) {
        // Looked up by tag, as the row of a plot below cursor 1 shifts the rows behind it.
        const int32_t item = legend->Items().Find("CURSOR_" + std::to_string(click.cursor));
        const int32_t row = legend->Items().RowOf(item);
        Rect place;
        ASSERT_TRUE(legend->GetGrid()->PlaceOf(legend->ToGrid({row, 0}), &place));
        auto* const cell = static_cast<ListboxCell*>(legend->GetCellInfo(row, 0));
        // The symbol's place is worked out from the cell's bounds, so these have to be set first.
        cell->bounds = place;
        const Rect symbol = cell->SymbolRect();
        ClickAt((symbol.left + symbol.right) / 2, (symbol.top + symbol.bottom) / 2);
        std::string selected;
        for (int32_t i = 0; i < 3; i++) selected += Cursor(i).active ? "1" : "0";
        EXPECT_EQ(click.selected, selected);
        EXPECT_EQ(click.active, graph->graphData->activeCursor);
    }
}
// The column behind the values shows how each cursor is drawn.
TEST_F(CursorsThreadTest, ASampleKeepsToItsCell) {
    constexpr int16_t kWidth = 30;
    constexpr uint32_t kColor = 0xFF00FF;
    constexpr int32_t kDisc = 5;
    auto* const legend = AddPart<Tree>(graph, kTreeClass, kCursorLegendPart, {10, 60, 100, 240});
    ObjListBringToFront(graph->partsList, legend);
    legend->typeDesc = AddTypeToVI(legend->heap, GetEltTDR(LazyInitTDRTableEntry(452), 10));
    legend->listboxFlags |= BaseListbox::kHasColumns;
    AddTableParts(legend, legend->bounds, false);
    CellLook look;
    look.attributes = kCellWidth;
    look.width = kWidth;
    legend->Cells().looks.Set(look);
    Show();
    for (int32_t i = 0; i < 2; i++) {
        ASSERT_NE(nullptr, AddGraphCursor(graph, NewCursor::Free));
        Cursor(i).glyph = kDisc;
        // Hidden cursors draw nothing in the plot area, so pixels of this color can only come from
        // the legend.
        Cursor(i).flags = (Cursor(i).flags & ~15u) | CursorData::kHidden;
    }
    // Draws the graph once before the colors change, so that what is found later comes from the
    // changes alone and not from a first drawing.
    oUpdate(graph, 0);
    WindowsFixture::Pump();
    PropRequest color(GetUInt32TDR());
    color.value.SetInt32(kColor);
    for (int32_t i = 0; i < 2; i++) {
        // The property acts on the active cursor, so each one is made active before its color is
        // written.
        graph->graphData->activeCursor = i;
        color.Write(graph, {0x6343406, 0x632C001});
    }
    WindowsFixture::Pump();
    for (int32_t row = 0; row < 2; row++) {
        Rect cell, drawn = {};
        ASSERT_TRUE(legend->GetGrid()->PlaceOf(legend->ToGrid({row, 3}), &cell));
        // Searches the full width of the legend, not just the cell, at the height of the row; a
        // sample that spills over into a neighboring column is found this way.
        for (int16_t v = cell.top; v < cell.bottom; v++)
            for (int16_t h = 60; h < 240; h++) {
                const Rect pixel = {v, h, int16_t(v + 1), int16_t(h + 1)};
                if (ColorAt(h, v) == kColor) DUnionRect(&pixel, &drawn);
            }
        Rect common;
        DSectRect(&drawn, &cell, &common);
        // What is drawn equals its common part with the cell exactly when none of it lies outside.
        EXPECT_TRUE(DEqualRect(&drawn, &common)) << row;
        // Also catches a sample that wasn't drawn at all, which the check before would let pass.
        EXPECT_EQ(std::pair(5, 5), std::pair(RectWidth(&drawn), RectHeight(&drawn))) << row;
    }
}
TEST_F(CursorsThreadTest, AnnotationsNameAPoint) {
    Show();
    NewAnnotation annotation;
    annotation.name = "peak";
    // One unit below the point (3, 10), or about 10 pixels. The lock lets the annotation snap to
    // the nearest point.
    annotation.where = Pixel(3, 9);
    annotation.lock = NewAnnotation::kToAnyPlot;
    ASSERT_EQ(0, AddAnnotation(graph, annotation));
    WindowsFixture::Pump();
    const CursorData& mark = *ItemAt(MarksOf(graph, kAnnotationMarks), 0);
    EXPECT_EQ((Place{3, 10}), (Place{mark.x, mark.y}));
    EXPECT_EQ(0, AnnotationAt(graph, Pixel(3, 10)));
    // No annotation is near (1, 3), and -1 says so; 0 is the first one in the list.
    EXPECT_EQ(-1, AnnotationAt(graph, Pixel(1, 3)));
    DeleteAnnotation(graph, 0);
    EXPECT_EQ(nullptr, MarksOf(graph, kAnnotationMarks));
}

}  // namespace
