// A graph on a panel that shows: a frame, a plot area of 200 by 100 pixels, and a scale on two of its sides.
#pragma once
#include "graphs/Graph.h"
#include "graphs/GraphActions.h"
#include "graphs/GraphDrawing.h"
#include "graphs/GraphScales.h"
#include "graphs/ScaleAttributes.h"
#include "graphs/ScaleOnPanel.h"
#include "heapobjs/CoordSystems.h"
#include "heapobjs/TrackedObject.h"
#include "tdcore/QXDataPtr.h"
#include "tdcore/TDArray.h"
#include "typedesc/Table.h"
#include "vi/FPDCODataInterface.h"
#include "windows/EventQueue.h"

// Tests call AddGraph first, change parts, ranges or flags as they need, and then Show; the pixel
// readers and mouse helpers need the open window.
class GraphOnPanelTest : public ScaleOnPanelTest {
protected:
    // In the order top, left, bottom, right.
    static constexpr Rect kPlotArea = {10, 50, 110, 250};
    static constexpr uint32_t kBlack = 0, kWhite = 0xFFFFFF, kGrid = 0x00007F;

    // Without the check a failed base setup would go on here with a vi or panel that isn't there.
    void SetUp() override {
        ASSERT_NO_FATAL_FAILURE(ScaleOnPanelTest::SetUp());
        HeapExtension(vi->GetFPHeap())->pBounds = {0, 0, 160, 280};
        panel->GetPane()->bounds = {0, 0, 160, 280};
    }
    // Builds the graph from front to back and sets graph, x and y for the other helpers. Its data
    // must exist before the scale tables are synchronized, and the tables before their rows can be
    // filled.
    StdGraph* AddGraph(int16_t graphType, const TDImpPtr& type) {
        graph = AddControl<StdGraph>(panel, kGraphClass, type, {0, 0, 150, 270});
        graph->graphType = graphType;
        // The first part is the frontmost one.
        x = AddScale(graph, {110, 40, 140, 260}, kScaleFlags | Scale::kHorizontal, kXScalePart);
        y = AddScale(graph, {0, 5, 120, 49}, kScaleFlags, kYScalePart);
        AddPart<Cosmetic>(graph, kCosmeticClass, kContentPart, kPlotArea)->bgColor = kBlack;
        auto* const frame = AddPart<Cosmetic>(graph, kCosmeticClass, kFramePart, {0, 0, 150, 270});
        frame->bgColor = 0xC0C0C0;
        EXPECT_EQ(0, EnsureGraphData(graph));
        EXPECT_EQ(2, SyncScaleTables(graph));
        // Row 0 belongs to the x scale and row 1 to the y scale; tests reach the rows by these
        // numbers.
        for (int32_t i = 0; i < 2; i++) {
            ScaleAttrEntry* const entry = ItemAt(graph->graphData->scales, i);
            *entry = {
                int16_t(i ? kYScalePart : kXScalePart), 0, ScaleAttrEntry::kFits, kGrid, kNoPlotColor, 0, 0, {}, 0, 0};
        }
        // Both scales are fitted to the data from here on, so a test that sets a range itself
        // clears the flag of that axis first.
        graph->objFlags |= kGraphFitX | kGraphFitY;
        EXPECT_EQ(0, PlaceGraphScales(graph));
        return graph;
    }
    // Points into the owner's data, so writing through it changes the graph's value in place.
    QXDataPtr Value() const { return {ObjGetTDR(graph), graph->owner->DataPtr(graph, 0)}; }
    void Show() {
        graph->objFlags |= kGraphDisplayPending;
        Open();
    }
    // Of the plot area, as the window shows it.
    std::vector<uint32_t> Picture() const {
        // Leaves out a border of one pixel, which makes 198 by 98 pixels, stored row by row.
        constexpr Rect kInner = {11, 51, 109, 249};
        const int32_t width = kInner.right - kInner.left, height = kInner.bottom - kInner.top;
        XImage* const image = XGetImage(gDisplay, WGetXWindow(window), kInner.left, kInner.top, uint32_t(width),
                                        uint32_t(height), AllPlanes, ZPixmap);
        std::vector<uint32_t> pixels;
        for (int32_t v = 0; v < height; v++)
            for (int32_t h = 0; h < width; h++) pixels.push_back(uint32_t(XGetPixel(image, h, v) & 0xFFFFFF));
        XDestroyImage(image);
        return pixels;
    }
    // The image is a single pixel, so the lookup inside it is at 0, 0 whatever the place in the
    // window.
    uint32_t ColorAt(int32_t h, int32_t v) const {  // of the panel
        XImage* const image = XGetImage(gDisplay, WGetXWindow(window), h, v, 1, 1, AllPlanes, ZPixmap);
        const auto color = uint32_t(XGetPixel(image, 0, 0) & 0xFFFFFF);
        XDestroyImage(image);
        return color;
    }

    // Presses at the first point, moves over all of them including the first, and releases at the
    // last, so the way must not be empty. The state adds modifier keys to the motions but not to
    // the button events.
    void Drag(std::initializer_list<Point> way, unsigned state = 0) const {
        const Point first = *way.begin(), last = *(way.end() - 1);
        SendButton(window, ButtonPress, first.h, first.v, 1);
        for (const Point& at : way) SendMotion(at, state);
        SendButton(window, ButtonRelease, last.h, last.v, 1);
        WindowsFixture::Pump();
    }
    // The mouse is held, and nobody waits until it is let go.
    void Hold(int32_t event, Point at) const {
        ActionRecord record;
        record.event.what = event;
        record.where = at;
        {
            // The tool gets its point in the graph's coordinate system; the scope ends before
            // events are pumped.
            const ObjCoordSystemScope port(graph);
            TrackGraphTool(graph, 0, record);
        }
        // No tracking loop runs to its end here, so letting go has to clear the tracked object by
        // hand.
        if (event == weMouseUp) SetTrackedObj(nullptr);
        WindowsFixture::Pump();
    }
    void SendMotion(Point at, unsigned state) const {
        XEvent event = {};
        event.xmotion.type = MotionNotify;
        event.xmotion.display = gDisplay;
        event.xmotion.window = WGetXWindow(window);
        event.xmotion.x = at.h;
        event.xmotion.y = at.v;
        event.xmotion.state = Button1Mask | state;
        event.xmotion.time = 1000;
        // With an empty event mask the server delivers the event to the client that made the
        // window, whatever events it selected.
        XSendEvent(gDisplay, WGetXWindow(window), 0, 0, &event);
    }

    static constexpr uint32_t kScaleFlags =
        Scale::kEndLabels | Scale::kEndTicks | Scale::kInnerLabels | Scale::kInnerTicks | Scale::kFollowsSize;
    // A member, so the type table is open before SetUp runs and stays open through the test body.
    const OpenTable table;
    StdGraph* graph = nullptr;
    Scale *x = nullptr, *y = nullptr;
};
