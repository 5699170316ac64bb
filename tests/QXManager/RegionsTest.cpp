/*
 * Exercises regions and the mapping between port and system coordinates. The fixture owns the
 * regions handed to Keep, directly or through Make, and destroys them after the test. It also
 * resets gPort, the global whose origin the mapping functions use, so that an origin set by one
 * test can't shift the next. Box turns a region's bounds into a vector of top, left, bottom,
 * right, which gtest can compare and print by itself.
 */
#include <gtest/gtest.h>

#include "DebugCapture.h"
#include "QXManager/Port.h"

namespace {

struct RegionsTest : testing::Test {
    ~RegionsTest() override {
        for (Region region : m_regions) DDestroyRgn(region);
        gPort = {};
    }
    Region Make(Rect r) { return Keep(DRectRgn(&r)); }
    // Takes ownership. A region passed here must not be destroyed by the test or kept twice, or
    // the destructor would destroy it again.
    Region Keep(Region region) {
        m_regions.push_back(region);
        return region;
    }
    static std::vector<int> Box(Region region) {
        Rect box;
        DGetRgnBox(region, &box);
        return {box.top, box.left, box.bottom, box.right};
    }
    std::vector<Region> m_regions;
};
using Edges = std::vector<int>;

PackedPoint At(int16_t v, int16_t h) {
    return PackPoint({v, h});
}

TEST_F(RegionsTest, CoverRectangles) {
    EXPECT_TRUE(DEmptyRgn(Keep(DRectRgn(nullptr))));
    EXPECT_TRUE(DEmptyRgn(Make({10, 10, 5, 5})));
    const Rect r = {0, 0, 10, 20};
    Region oval = Keep(DOvalRgn(&r));
    // An oval region covers its whole rectangle: even the corner (0, 0) is inside, and only row 10
    // and column 20 are out.
    EXPECT_TRUE(DPtInRgn(At(0, 0), oval) && DPtInRgn(At(9, 19), oval));
    EXPECT_FALSE(DPtInRgn(At(10, 0), oval) || DPtInRgn(At(0, 20), oval) || DPtInRgn(At(0, 0), nullptr));
    // In turn: an overlap, a rectangle that only touches the bottom edge at row 10, and one inside
    // but of zero height, which hits nothing.
    const Rect partly = {5, 15, 50, 50}, outside = {10, 0, 20, 20}, nothing = {5, 5, 5, 9};
    EXPECT_TRUE(DRectInRgn(&partly, oval));
    EXPECT_FALSE(DRectInRgn(&outside, oval) || DRectInRgn(&nothing, oval));
    // This is 65535 wide, more than an int16_t holds, so the edges must survive without a 16-bit
    // width in between.
    const Rect largest = {-32768, -32768, 32767, 32767};
    DSetRectRgn(oval, &largest);
    EXPECT_EQ((Edges{-32768, -32768, 32767, 32767}), Box(oval));
    DSetEmptyRgn(oval);
    EXPECT_TRUE(DEmptyRgn(oval));
}

TEST_F(RegionsTest, Combine) {
    // a: columns 0 to 9, b: columns 5 to 14; the answers at columns 2, 7 and 12
    const struct {
        int32_t operation;
        bool left, middle, right;
    } cases[] = {
        {0, false, true, false}, {1, true, true, false}, {2, true, false, false},
        {3, true, true, true},   {7, true, false, true},
    };
    for (const auto& c : cases) {
        for (int into = 0; into < 3; into++) {  // the destination: its own, a, b
            // Made afresh each time, since the destination may be a or b and is overwritten.
            Region a = Make({0, 0, 10, 10}), b = Make({0, 5, 10, 15});
            Region result = into == 0 ? Make({50, 50, 60, 60}) : into == 1 ? a : b;
            DCombineRgn(result, a, b, c.operation);
            EXPECT_EQ(c.left, DPtInRgn(At(5, 2), result)) << c.operation << " into " << into;
            EXPECT_EQ(c.middle, DPtInRgn(At(5, 7), result)) << c.operation << " into " << into;
            EXPECT_EQ(c.right, DPtInRgn(At(5, 12), result)) << c.operation << " into " << into;
            // The separate destination starts out holding this point, so its old contents must be
            // replaced, not added to.
            EXPECT_FALSE(DPtInRgn(At(55, 55), result));
        }
    }
}

TEST_F(RegionsTest, MoveAndShrink) {
    Region region = Make({0, 0, 10, 10});
    DOffsetRgn(region, 5, -2);
    EXPECT_EQ((Edges{-2, 5, 8, 15}), Box(region));
    DInsetRgn(region, 1, 2);
    EXPECT_EQ((Edges{0, 6, 6, 14}), Box(region));
    DInsetRgn(region, -1, -2);
    EXPECT_EQ((Edges{-2, 5, 8, 15}), Box(region));
    gPort.originH = 5;
    gPort.originV = 3;
    // Source and result are both kept, so mapping has to return a new region. Going to the system
    // subtracts the origin, coming back adds it.
    EXPECT_EQ((Edges{-3, -5, 7, 5}), Box(Keep(DMapRegionToOS(Make({0, 0, 10, 10})))));
    EXPECT_EQ((Edges{3, 5, 13, 15}), Box(Keep(DMapRegionToQX(Make({0, 0, 10, 10})))));
}

TEST_F(RegionsTest, MissingOnesAreReported) {
    DebugCapture capture;
    DCombineRgn(Make({0, 0, 1, 1}), nullptr, Make({0, 0, 1, 1}), 0);
    EXPECT_TRUE(capture.Has(kDWarn, "bad parameter"));
    DSetRectRgn(nullptr, nullptr);
    EXPECT_TRUE(capture.Has(kDWarn, "DSetRectRgn bad parameter"));
    EXPECT_TRUE(DEmptyRgn(Keep(DMapRegionToOS(nullptr))));
}

TEST_F(RegionsTest, PortsHaveAnOrigin) {
    gPort.originH = 100;
    gPort.originV = 50;
    EXPECT_EQ(At(-50, -100), DMapPtCoordsToOS(0, 0));
    EXPECT_EQ(At(0, 0), DMapPtCoordsToQX(-100, -50));
    const Rect r = {60, 110, 70, 130};
    const Rect mapped = DMapRectToOS(&r), back = DMapRectToQX(&mapped);
    EXPECT_EQ((Edges{10, 10, 20, 30}), (Edges{mapped.top, mapped.left, mapped.bottom, mapped.right}));
    EXPECT_TRUE(DEqualRect(&r, &back));
    // Here h fills the upper 32 bits and v the lower. The cast to uint32_t keeps the sign of -50
    // from spreading into h.
    EXPECT_EQ(uint64_t(70000 - 100) << 32 | uint32_t(-50), DMapPt32CoordsToOS(70000, 0));
    gPort.originH = -30000;
    // 10000 + 30000 = 40000 is limited to 32767.
    EXPECT_EQ(32767, UnpackPoint(DMapPtCoordsToOS(10000, 0)).h);
    gPort.originH = 0;
    // The coordinate itself is cut to 16 bits, so 70000 - 65536 = 4464; only the result of the
    // subtraction is limited.
    EXPECT_EQ(4464, UnpackPoint(DMapPtCoordsToOS(70000, 0)).h);
}

}  // namespace
