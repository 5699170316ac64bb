// The work that graphs do for each point, and for each redraw of a scale.
#include <algorithm>
#include <cmath>
#include <cstdio>
#include <memory>
#include <vector>

#include "Bench.h"
#include "QXManager/Fonts.h"
#include "QXManager/TextRecord.h"
#include "graphs/Scale.h"
#include "heapobjs/Label.h"
#include "heapobjs/OHExtension.h"

BENCH(ValuesToPixels, "a million doubles to pixels") {
    // Both closures hold the arrays through shared pointers, so copying a closure does not copy a
    // million values.
    const auto values = std::make_shared<std::vector<double>>(1000000);
    const auto pixels = std::make_shared<std::vector<int32_t>>(values->size());
    // Reaches 12 on both sides of zero, so some values lie outside the scale from -10 to 10.
    for (size_t i = 0; i < values->size(); i++) (*values)[i] = std::sin(double(i)) * 12;
    ScaleMap map;
    map.minimum = -10;
    map.pixelStart = 500;
    bench.Ours([=] {
        ScaleMapValuesToPixels32(map, kNumDouble, values->data(), sizeof(double), values->size(), pixels->data(), 4);
        Keep(pixels->data());
    });
    bench.Against("multiply, add, clamp, round", [=] {
        for (size_t i = 0; i < values->size(); i++) {
            // The same map as above: -10 lands on pixel 500 and 10 on (10 + 10) * -25 + 500 = 0.
            // Positions here run from -50 to 550, so the clamp changes nothing, but its cost is
            // counted.
            const double position = ((*values)[i] + 10) * -25 + 500;
            (*pixels)[i] = int32_t(std::lround(std::clamp(position, -15000.0, 15000.0)));
        }
        Keep(pixels->data());
    });
}

namespace {

struct ScaleOnHeap {  // a scale with 12 markers
    // The heap comes from its member initializer and thus exists before this body runs. The
    // label's bounds must be set before TNew, which reads them for the text record.
    ScaleOnHeap() {
        TMgrInit();
        scale = static_cast<Scale*>(NewObject(heap, 0, kScaleClass));
        scale->objFlags |= Scale::kAnyLabels;
        scale->activeMarker = Scale::kNoMarker;
        label = static_cast<Label*>(NewObject(heap, 0, kLabelClass));
        label->owner = scale;
        label->partID = kScaleLabelPart;
        label->objFlags |= kFitsWidth;
        label->bounds = {0, 0, 16, 40};
        label->textRec = TNew(&label->bounds, kWrapWords, nullptr, 0, gStandardFonts.application, 0, 0xFFFFFF);
        scale->partsList = NewObjList(heap, 0);
        ObjListInsert(&scale->partsList, label, 0);
        // Markers from 0 to 11 in steps of one are the 12 of this bench.
        scale->map.maximum = 11;
        scale->map.pixelStart = 500;
    }
    ~ScaleOnHeap() {
        // The heap goes first, because its label still has a text record, and TMgrFinish ends the
        // text manager that made it.
        DisposeHeapWithData(heap);
        TMgrFinish();
    }
    ObjectHeap* const heap = NewObjHeap(kPanelHeap, kExtensionClass, 0);
    Scale* scale;
    Label* label;
};

}  // namespace

BENCH(ScaleLayout, "a scale of 12 markers is laid out") {
    const auto on = std::make_shared<ScaleOnHeap>();
    // A thousand layouts of 12 markers match the 12,000 numbers of the loop below.
    bench.Ours([=] {
        for (int i = 0; i < 1000; i++) ScaleCalcBounds(on->scale);
    });
    // Ours also determines the place of each number on the scale, and moves its label there.
    bench.Against("writing and measuring 12 numbers", [=] {
        for (int i = 0; i < 12000; i++) {
            char text[32];
            // Writes the same numbers as the scale shows, 0 to 11, again and again.
            const int length = snprintf(text, sizeof text, "%g", double(i % 12));
            TSetFlags(on->label->textRec, kFitToText, false);
            TSetText(on->label->textRec, reinterpret_cast<const uint8_t*>(text), length);
            Rect r;
            TGetTextBounds(on->label->textRec, &r, nullptr);
            Keep(r);
        }
    });
}
