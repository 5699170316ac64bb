/*
 * Checks which style number and name an object gets from its state rather than from its class
 * alone. A refnum is named by its type, a graph by its graphType, and a knob by the parts it has,
 * so the tests change these on live objects and ask again.
 */
#include "AppTexts.h"
#include "controls/Refnum.h"
#include "controls/Slide.h"
#include "graphs/Graph.h"
#include "heapobjs/Above.h"
#include "heapobjs/ObjNames.h"
#include "panel/TextOnPanel.h"
#include "tdcore/TDContainerRefnum.h"
#include "tdcore/TDOMIdKinds.h"
#include "tdcore/Values.h"
#include "typedesc/ObjectClasses.h"

namespace {

class ObjectStylesThreadTest : public TextOnPanelTest {};

TEST_F(ObjectStylesThreadTest, StylesHaveNamesOfTheirOwn) {
    const AppTexts texts;
    const StartTypes types;
    auto* const refnum =
        AddControl<StdRefNum>(panel, kRefNumClass, MakeQXObjRefnumTDW(kVIRefClass).Canonical(), {0, 0, 40, 60});
    EXPECT_EQ("VI Refnum", GetObjTypeName(refnum));
    Pane* const pane = panel->GetPane();
    auto* const graph = AddToPane<StdGraph>(pane, kGraphClass);
    // Several types can share a style: 0 and 150 are both XY graphs, 6 and 103 both waveform
    // charts.
    const struct {
        int16_t type;
        int32_t style;
        const char* name;
    } cases[] = {{0, 21716, "XY Graph"},
                 {2, 21703, "Waveform Graph"},
                 {4, 21720, "Intensity Graph"},
                 {5, 21718, "Digital Waveform Graph"},
                 {6, 21010, "Waveform Chart"},
                 {103, 21010, "Waveform Chart"},
                 {104, 21719, "Intensity Chart"},
                 {150, 21716, "XY Graph"},
                 {200, 21721, "Mixed Signal Graph"}};
    for (const auto& c : cases) {
        graph->graphType = c.type;
        EXPECT_EQ(c.style, ObjStyleId(graph)) << c.type;
        EXPECT_EQ(c.name, GetObjTypeName(graph));
    }
    graph->graphType = 0;
    auto* const knob = AddToPane<StdKnob>(pane, kKnobClass);
    EXPECT_EQ("Knob", GetObjTypeName(knob));
    // The parts add up, so the order counts: a housing that follows the scale makes the knob a
    // meter, and an inner frame on top of that makes it a gauge.
    AddPart<Cosmetic>(knob, kCosmeticClass, kHousingPart, {})->masterPart = kScalePart;
    EXPECT_EQ("Meter", GetObjTypeName(knob));
    AddPart<Cosmetic>(knob, kCosmeticClass, kInnerFramePart, {});
    EXPECT_EQ("Gauge", GetObjTypeName(knob));
}

}  // namespace
