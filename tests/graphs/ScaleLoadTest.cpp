/*
 * Builds a saved scale in a HeapStream, with some numbers that no scale could work with, loads it
 * into a heap and checks which of them are kept and which are replaced. The loaded scale is then
 * copied into a second heap, where it must have a marker list and a format text of its own. Both
 * heaps live until the end, since the copy is compared with its source.
 */
#include <gtest/gtest.h>

#include <bit>
#include <cmath>

#include "graphs/ColorMarkers.h"
#include "graphs/Scale.h"
#include "heapobjs/HeapLoad.h"
#include "heapobjs/HeapObjSaveTable.h"
#include "heapobjs/OHExtension.h"
#include "saveload/HeapStream.h"
#include "saveload/LoadContext.h"

// Writes the 64 bits as two numbers, the upper half first; 2.0, for example, is 0x40000000
// followed by 0.
static std::string Double(double value) {
    const auto bits = std::bit_cast<uint64_t>(value);
    return HeapStream::Number(int32_t(bits >> 32)) + HeapStream::Number(int32_t(bits));
}

// Whatever the numbers in a file are, the scale can work with them. Its copies have markers and texts of their own.
TEST(ScaleLoadTest, TakesWhatFilesSay) {
    HeapStream out;
    out.Object(kRootObjectTag, kScaleClass, 1).Value(SaveTag("format"), "%.1f").Int(SaveTag("activeMarker"), 3);
    // The NaN comes out as a maximum of 10 while the finite -5 stays, so one bad end doesn't
    // discard the other.
    out.Value(SaveTag("scaleDMin"), Double(-5)).Value(SaveTag("scaleDMax"), Double(NAN));
    out.Value(SaveTag("scaleDMultiplier"), Double(0)).Value(SaveTag("scaleDOffset"), Double(2));
    out.Value(SaveTag("scaleRRef"), Double(HUGE_VAL)).Int(SaveTag("scaleFunIdx"), 0);
    out.Int(SaveTag("scaleRMin"), -1).Int(SaveTag("scaleRMax32"), 700);
    out.Array(SaveTag("scaleColorData"), 2);
    for (int i = 0; i < 2; i++) {  // the value and the colour come under either number
        out.Open(kArrayElementTag, {{kClassAttribute, 908}}).Value(i, Double(i * 10));
        out.Value(1 - i, HeapStream::Number(0xFF << 8 * i)).Close(kArrayElementTag);
    }
    out.Close(SaveTag("scaleColorData")).Close(kRootObjectTag);
    ObjectHeap* const heap = NewObjHeap(kPanelHeap, kExtensionClass, 0);
    const std::string bytes = out.Bytes();
    ASSERT_EQ(0, LoadHeap(heap, kBinary2, bytes.data(), bytes.size(), 0x22308000, nullptr));
    auto* const scale = static_cast<Scale*>(HeapExtension(heap)->root);
    EXPECT_EQ("%.1f", scale->Format());
    EXPECT_EQ(Scale::kNoMarker, scale->activeMarker);
    const ScaleMap& map = scale->map;
    EXPECT_EQ(-5, map.minimum);
    EXPECT_EQ(10, map.maximum);
    EXPECT_EQ(1, map.multiplier);
    EXPECT_EQ(2, map.offset);
    EXPECT_EQ(0, map.arcStart);
    EXPECT_EQ(-1, map.pixelStart);
    EXPECT_EQ(700, map.pixelEnd);
    ASSERT_EQ(2, ScaleMarkerCount(scale));
    EXPECT_EQ(10, (*map.markers)->markers[1].value);
    EXPECT_EQ(0xFF00u, (*map.markers)->markers[1].colour);

    ObjectHeap* const other = NewObjHeap(kPanelHeap, kExtensionClass, 0);
    {
        const AutoReserveScratch here(heap, 1), there(other, 1);
        // The flag decides which part of the shift {7, 30} moves the pixels: with it h counts, 700
        // + 30 = 730, whereas v would give 707.
        scale->objFlags |= Scale::kHorizontal;
        ASSERT_EQ(0, scale->CopyToHeap(other, {7, 30}, 0));
        auto* const copy = static_cast<Scale*>(ObjGetScratch(scale));
        EXPECT_EQ(730, copy->map.pixelEnd);
        EXPECT_NE(map.markers, copy->map.markers);
        EXPECT_NE(scale->format, copy->format);
        EXPECT_EQ("%.1f", copy->Format());
    }
    DisposeHeapWithData(other);
    DisposeHeapWithData(heap);
}
