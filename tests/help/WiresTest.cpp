/*
 * Checks which pens a wire gets for the type it carries, and what they leave on the screen.
 * Lines() turns the pens of WireLinesOf() into a short text, so that one loop can compare a whole
 * table of types. The second test gives pens to made classes and follows them into the type of an
 * object, an array of it and a route drawn in a window, whose pixels it reads back.
 */
#include "help/Wires.h"

#include "UDClass/MadeClasses.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDCluster.h"
#include "tdcore/TDCollection.h"
#include "tdcore/TDContainerRefnum.h"
#include "tdcore/TDMeasureData.h"
#include "tdutils/TDColor.h"
#include "windows/WindowsFixture.h"

namespace {

std::string Lines(const TDImpPtr& type) {  // the width of each, and the first row of its pattern
    std::string text;
    char one[16];
    for (const PenState& pen : WireLinesOf(type)) {
        // Width 3 with a first row of 0xFF gives "3:FF ", and the blank after the last pen is part
        // of the expected texts.
        snprintf(one, sizeof one, "%d:%02X ", pen.width, pen.pattern[0]);
        text += one;
    }
    return text;
}

class WiresTest : public WindowsFixture {
protected:
    const StartClasses m_start;
};

TEST_F(WiresTest, ShowTheTypeOfWhatTheyCarry) {
    const auto reference = [](const TDImpPtr& value) {
        return MakeContainerRefnumTDW(kRefnumDataValue, value).Canonical();
    };
    const TDImpPtr texts = (MakeClusterTD() << GetStringTDR()).Canonical(),
                   numbers = (MakeClusterTD() << GetInt32TDR()).Canonical();
    const struct {
        TDImpPtr type;
        const char* lines;
    } cases[] = {
        {GetInt32TDR(), "1:FF "},
        {MakeArrayTD(2, GetInt32TDR()), "3:FF 1:FF "},
        {MakeArrayTD(6, GetInt32TDR()), "5:FF 3:FF "},
        {GetBooleanTDR(), "1:AA "},
        {MakeArrayTD(1, GetStringTDR()), "3:FF "},
        {texts, "3:FF 1:CC "},
        {numbers, "3:FF 1:FF "},
        {GetVariantTDR(), "3:FF 1:AA "},
        {MakeSetTD(GetStringTDR()), "3:D7 2:7D 1:44 "},
        {MakeArrayTD(1, MakeMapTD(GetStringTDR(), GetInt32TDR())), "4:D7 2:44 "},
        {GetTimestampTDR(), "3:11 "},
        {MakeMeasureDataTD(3), "3:CC "},
        {reference(GetInt32TDR()), "5:FF 3:FF 1:FF "},
        {reference(GetStringTDR()), "4:FF 2:FF 2:FF "},
        {reference(reference(reference(reference(GetInt32TDR())))), "3:FF 1:FF 1:FF "},
    };
    for (const auto& c : cases) EXPECT_EQ(c.lines, Lines(c.type.Canonical())) << &c - cases;

    // The texts leave out colours, so those of one reference are checked pen by pen; the last has
    // the colour of the string referred to.
    const std::vector<PenState> lines = WireLinesOf(reference(GetStringTDR()));
    ASSERT_EQ(3u, lines.size());
    EXPECT_EQ(0x00A0A0u, lines[0].fore);
    EXPECT_EQ(0xCCCCCCu, lines[1].fore);
    EXPECT_EQ(GetTDColor(GetStringTDR()), lines[2].fore);
}

TEST_F(WiresTest, ClassesHavePensOfTheirOwnOrThoseOfTheirParents) {
    constexpr uint32_t kUsual = 0xC10061;
    MadeClass plain("Plain.qxclass", {});
    MadeClass parent("Parent.qxclass", {}), child("Child.qxclass", {.parents = {&parent}});
    // A row of 0xF0 is four pixels of the edge's colour, then four of white. The edge is 5 wide
    // and the solid core 2.
    parent.parts.pens.edge = {0x123456, 0xFFFFFF, {0xF0, 0xF0, 0xF0, 0xF0, 0xF0, 0xF0, 0xF0, 0xF0}, 5, 0, 0, 0, 0};
    parent.parts.pens.core = {0x00FF00, 0xFFFFFF, {255, 255, 255, 255, 255, 255, 255, 255}, 2, 0, 0, 0, 0};
    child.parts.pens.core.fore = 0xFF0000;  // doesn't count without an edge

    EXPECT_EQ(0x123456u, child->WireColor());
    EXPECT_EQ("5:F0 2:FF ", Lines(child->InstanceTD()));
    // An array makes each pen one wider, 5 to 6 and 2 to 3, and keeps the patterns.
    EXPECT_EQ("6:F0 3:FF ", Lines(MakeArrayTD(1, child->InstanceTD()).Canonical()));
    EXPECT_EQ(kUsual, plain->WireColor());
    const ClassWirePens usual = plain->GetWirePens(), ofRoot = OMUDClassMgr::Get()->Root().GetWirePens();
    EXPECT_EQ(kUsual, usual.edge.fore);
    EXPECT_EQ(kUsual, ofRoot.edge.fore);
    EXPECT_NE(usual.core.pattern[0], ofRoot.core.pattern[0]);
    EXPECT_EQ(kUsual, WireLinesOf(plain->InstanceTD())[1].back) << "shows through the core's stripes";

    // Where it goes up, the pattern is turned.
    const WindHandle window = Make('a', kDecoratedStyle, {50, 40, 110, 140});
    Pump();
    const WSetupScope port(window);
    WireRoute route;
    route.Add(40, false);
    route.Add(40, true);
    const Point end = DrawWireSample({10, 10}, route, child->InstanceTD());
    DFlush();
    EXPECT_TRUE(end.h == 50 && end.v == 50);
    const auto at = [&](int x, int y) { return PixelAt(window, x, y); };
    EXPECT_EQ(0x00FF00u, at(30, 10)) << "the core";
    // Row 8 is outside the core but within the edge of 5 around row 10. The pattern repeats after
    // 8 pixels: column 24 is at its start, 28 in its white half.
    EXPECT_EQ(0x123456u, at(24, 8));
    EXPECT_EQ(0xFFFFFFu, at(28, 8));
    // Along v the stripes now change with v, 24 against 28, and are alike across the wire at 48
    // and 52; unturned, it would be the other way round.
    EXPECT_NE(at(48, 24), at(48, 28));
    EXPECT_EQ(at(48, 24), at(52, 24));
    WDestroy(window);
}

}  // namespace
