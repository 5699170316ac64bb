/*
 * Builds the bytes of saved graphs with HeapStream, loads them into a new panel heap and checks
 * the records that come out. Load is the common path: it gives the heap to the VI, reads the bytes
 * and returns the root as a graph. One test saves records of many kinds, with some numbers that
 * can't be kept; the other saves scales without their rows and checks that fitting still works.
 */
#include "graphs/GraphRecords.h"

#include "Texts.h"
#include "graphs/GraphInMemory.h"
#include "graphs/ScaleAttributes.h"
#include "heapobjs/HeapLoad.h"
#include "heapobjs/SaveTags.h"
#include "saveload/HeapStream.h"

namespace {

// Class numbers that mark the saved records, written as their class attribute.
constexpr int32_t kPlot = 918, kPoint = 917, kCursor = 919, kBus = 923, kScale = 925;

// Drops the first two bytes of the encoded number for fields that are saved in 16 bits, so the
// value has to fit in them.
void Number16(HeapStream& out, int32_t tag, int32_t value) {
    out.Value(tag, HeapStream::Number(value).substr(2));
}

class GraphRecordsTest : public GraphInMemoryTest {
protected:
    // The stream must have a graph as its root, because the result is cast to one. The heap
    // belongs to the VI from the start, and callers don't dispose of it.
    StdGraph* Load(const std::string& bytes) {
        ObjectHeap* const heap = NewObjHeap(kPanelHeap, kExtensionClass, 0);
        EXPECT_EQ(0, vi->SetFPHeap(heap));
        EXPECT_EQ(0, LoadHeap(heap, kBinary2, bytes.data(), bytes.size(), 0x22308000, nullptr));
        BasicObject* const root = HeapExtension(heap)->root;
        EXPECT_TRUE(ObjIsKindOf(root, kGraphClass));
        return static_cast<StdGraph*>(root);
    }
};

TEST_F(GraphRecordsTest, SavedGraphsHaveTheirRecordsBack) {
    HeapStream out;
    // Whatever is opened here is closed further down with the same tag, the innermost first.
    out.Object(kRootObjectTag, kExtensionClass, 1).Object(SaveTag("root"), kGraphClass, 2);
    Number16(out, SaveTag("graphType"), kStripChart);
    // There is no scale 99, so this number must not survive loading.
    out.Int(SaveTag("activeXScale"), 99).Int(SaveTag("GraphFlags"), kGraphIgnoresX0);
    out.Array(SaveTag("GraphMPlot2013"), 2);
    // The two plots differ in color and name, which lets the checks tell the second from the
    // first.
    for (int i = 0; i < 2; i++) {
        out.Open(kArrayElementTag, {{kClassAttribute, kPlot}});
        out.Value(0, HeapStream::Number(0x123456 + i)).Value(2, "\x03").Value(8, i ? "second" : "first").Int(9, 100);
        // The point saves 7 and then 8, and its h is expected to be 8, so the vertical part comes
        // first.
        out.Array(10, 1).Open(kArrayElementTag, {{kClassAttribute, kPoint}}).Int(0, 7).Int(1, 8);
        out.Close(kArrayElementTag).Close(10);
        // Tag 13 comes before tag 6, so fields are found by their tags and not by their order.
        Number16(out, 13, 5);
        Number16(out, 6, 77);
        // A tag that none of the checks relate to; loading still has to succeed and go on with
        // what follows.
        out.Int(999, 1).Close(kArrayElementTag);
    }
    out.Close(SaveTag("GraphMPlot2013"));
    // An empty cursor under the older tag. The checks expect the cursor named "mark", so the list
    // under the newer tag has to win.
    out.Array(SaveTag("GraphCursors"), 1).Open(kArrayElementTag).Close(kArrayElementTag).Close(SaveTag("GraphCursors"));
    out.Array(SaveTag("GraphCursors2014"), 1).Open(kArrayElementTag, {{kClassAttribute, kCursor}});
    out.Value(6, "mark").Shorts(14, {3, 4}).Array(20, 2).Int(kArrayElementTag, 5).Int(kArrayElementTag, 6).Close(20);
    out.Close(kArrayElementTag).Close(SaveTag("GraphCursors2014"));
    out.Array(SaveTag("GraphBusOrg2013"), 1).Open(kArrayElementTag, {{kClassAttribute, kBus}}).Bool(1, true);
    // A bus holds a whole plot record inside its own, which is how it gets its name.
    out.Open(-6, {{kClassAttribute, kPlot}}).Value(8, "bus").Close(-6);
    out.Close(kArrayElementTag).Close(SaveTag("GraphBusOrg2013"));
    out.Array(SaveTag("GraphScaleData"), 1).Open(kArrayElementTag, {{kClassAttribute, kScale}});
    // Saved as top, left, bottom, right, so the 4 is the right edge.
    out.Shorts(7, {1, 2, 3, 4});
    Number16(out, 8, -3);
    out.Close(kArrayElementTag).Close(SaveTag("GraphScaleData"));
    out.Array(SaveTag("IntensityGraphCT"), 2).Value(kArrayElementTag, HeapStream::Number(0xFF));
    out.Value(kArrayElementTag, HeapStream::Number(0xFF00)).Close(SaveTag("IntensityGraphCT"));
    out.Close(SaveTag("root")).Close(kRootObjectTag);

    const StdGraph* const loaded = Load(out.Bytes());
    EXPECT_EQ(kStripChart, loaded->graphType);
    // The stream holds no object flags; this one follows from the saved graph type.
    EXPECT_TRUE(loaded->objFlags & kGraphIsChart);
    EXPECT_EQ(0, loaded->activeXScale);  // there is none
    const GraphPrivateData& data = *loaded->graphData;
    EXPECT_EQ(uint32_t{kGraphIgnoresX0}, data.flags);
    ASSERT_EQ(2, ItemCount(data.plots));
    const PlotData& plot = *ItemAt(data.plots, 1);
    EXPECT_EQ("second", StrOf(plot.plotName));
    EXPECT_EQ(0x123457u, plot.color);
    EXPECT_EQ(3, plot.interp);
    // No count was written, so it has to come from the length of the points' array.
    EXPECT_EQ(1, plot.cnt);
    EXPECT_EQ(8, ItemAt(plot.mapped, 0)->h);
    // No scale was saved at all, so the plot falls back to scale 0.
    EXPECT_EQ(0, plot.xScale);
    EXPECT_EQ(5, plot.width);
    const CursorData& cursor = *ItemAt(data.cursors, 0);
    EXPECT_EQ("mark", StrOf(cursor.name));
    EXPECT_EQ(4, cursor.txSize.h);
    EXPECT_EQ(6, *ItemAt(cursor.watchPlots, 1));
    EXPECT_EQ("bus", StrOf(ItemAt(data.buses, 0)->pData.plotName));
    EXPECT_EQ(1, ItemAt(data.buses, 0)->isBus);
    EXPECT_EQ(4, ItemAt(data.scales, 0)->scaleRect.right);
    EXPECT_EQ(0, ItemAt(data.scales, 0)->port);
    EXPECT_EQ(0xFF00u, *ItemAt(loaded->intensity->colors, 1));
}

// Without rows for them, scales could not be fitted to the data.
TEST_F(GraphRecordsTest, ScalesThatNothingWasSavedOfCanBeFitted) {
    HeapStream out;
    out.Object(kRootObjectTag, kExtensionClass, 1).Object(SaveTag("root"), kGraphClass, 2);
    // Fitting is on for the y axis alone, and the checks below depend on that.
    out.Int(SaveTag("objFlags"), kGraphFitY).Array(SaveTag("partsList"), 3);
    // The y scales stand on both sides of the x scale, so part and order have to identify a scale,
    // not its place in the list.
    const int parts[][2] = {{kYScalePart, 0}, {kXScalePart, 0}, {kYScalePart, 1}};
    // 1 and 2 are taken by the extension and the graph.
    int uid = 3;
    for (const auto& [partID, partOrder] : parts) {
        out.Object(kArrayElementTag, kScaleClass, uid++);
        Number16(out, SaveTag("partID"), partID);
        Number16(out, SaveTag("partOrder"), partOrder);
        out.Close(kArrayElementTag);
    }
    out.Close(SaveTag("partsList")).Close(SaveTag("root")).Close(kRootObjectTag);

    StdGraph* const loaded = Load(out.Bytes());
    // The stream has no scale rows, so loading has made one for each of the three scales.
    ASSERT_EQ(3, ItemCount(loaded->graphData->scales));
    EXPECT_FALSE(ScaleFitIsOn(loaded, kXScalePart, 0));
    EXPECT_TRUE(ScaleFitIsOn(loaded, kYScalePart, 1));
    EXPECT_FALSE(GraphHasGridOnAxis(loaded, kYScalePart, nullptr));
    SetScaleFit(loaded, kAllXScales, ScaleFit::LockOn);
    // The flag saved for y left this scale unfitted, so the new row must have taken the lock.
    EXPECT_TRUE(ScaleFitIsOn(loaded, kXScalePart, 0));
}

}  // namespace
