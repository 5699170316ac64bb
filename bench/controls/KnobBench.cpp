/*
 * Measures the redrawing of a knob while its value moves through 1000 steps, against copying an
 * image of the housing's size just as often. In each step the value is written straight into the
 * control's data, then displayed, then the window is updated. Both sides end with a wait for the X
 * server, so its drawing counts too.
 */
#include <gtest/gtest.h>

#include <numbers>

#include "../../tests/actions/PanelClick.h"
#include "Bench.h"
#include "PanelApp.h"
#include "controls/Slide.h"
#include "graphs/Scale.h"
#include "heapobjs/CoordSystems.h"
#include "heapobjs/Cosmetic.h"
#include "heapobjs/EventContexts.h"
#include "heapobjs/PanelImages.h"
#include "panel/PanelOpening.h"
#include "qxrt/Images.h"
#include "tdcore/SharedTDs.h"
#include "vi/VIKinds.h"

static StdKnob* AddKnob(SuperCluster* panel, const Rect& housing) {
    constexpr int32_t kLineGlyph = 232, kHousingGlyph = 346;
    auto* const knob = AddControl<StdKnob>(panel, kKnobClass, GetFloat64TDR(), {0, 0, 200, 200});
    AddPart<Cosmetic>(knob, kCosmeticClass, kThumbPart, {30, 100, 100, 101})->image = GetPanelImage(kLineGlyph);
    AddPart<Cosmetic>(knob, kCosmeticClass, kHousingPart, housing)->image = GetPanelImage(kHousingGlyph);
    auto* const scale = AddPart<Scale>(knob, kScaleClass, kScalePart, {0, 0, 200, 200});
    scale->objFlags |= Scale::kCircular;
    scale->activeMarker = Scale::kNoMarker;
    // The arc starts at 1.25 pi (225 degrees) and spans 1.5 pi (270 degrees), which leaves a
    // quarter of the circle open.
    scale->map.arcStart = std::numbers::pi * 1.25;
    scale->map.arcSpan = std::numbers::pi * 1.5;
    scale->map.arcCentre = {100, 100};
    scale->map.radius = 75;
    knob->outerR = 70;
    return knob;
}

BENCH(Knob, "the needle of a knob is dragged 1000 steps") {
    const PanelApp app;
    if (!app) return;
    constexpr Rect kHousing = {20, 20, 180, 180};
    // Declared after app, so the VI is destroyed while the application still exists.
    StandardVI vi{LinkIdentity()};
    SuperCluster* const panel = MakeFullPanel(vi, {0, 0, 200, 200});
    StdKnob* const knob = AddKnob(panel, kHousing);
    OpenFrontPanel(&vi, true);
    while (WEventAvail()) WMainLoop(false);
    const WindHandle window = HeapGetWindow(panel->heap);
    void* const value = knob->owner->DataPtr(knob, 0);
    const auto steps = [](const auto& step) {
        for (int32_t i = 0; i < 1000; i++) step(i);
        // Xlib buffers requests. XSync waits until the server has processed them; without it the
        // time would cover little more than queueing them.
        XSync(gDisplay, 0);
    };
    bench.Ours([=] {
        // The value runs from 0 to 9.99 in steps of 0.01, so it differs from the one before in
        // each step.
        steps([=](int32_t i) {
            *static_cast<double*>(value) = i / 100.0;
            DisplayObjNow(knob, nullptr, value, 0);
            WUpdate(window);
        });
    });
    // In each step ours finds the place of the needle by its angle, and draws everything there: housing, scale and
    // needle.
    int32_t image = 0;
    ICreatePixmap(window, &kHousing, 0, &image, 0);
    bench.Against("copying the housing's image", [=] {
        // Puts 0xFFFFFF into the upper half and zero into the lower. The 64-bit type is needed,
        // since shifting a 32-bit value by 32 is undefined.
        constexpr uint64_t kPlain = uint64_t{0xFFFFFF} << 32;
        const ObjCoordSystemScope port(knob);
        steps([=](int32_t) { IDraw(image, &kHousing, &kHousing, kPlain, kPlain); });
    });
    // The image and the panel are given up only here, because the measured lambdas use them.
    IRelease(image);
    ClosePanel(panel->heap);
}
