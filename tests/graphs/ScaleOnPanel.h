// A scale beside a control on a panel, with the parts that it has in programs.
#pragma once
#include "graphs/Scale.h"
#include "heapobjs/Cosmetic.h"
#include "heapobjs/PanelImages.h"
#include "panel/TextOnPanel.h"

// Base fixture for tests of a scale beside a control. AddScale builds the scale together with the
// label and the two tick images that belong to it, and leaves the values of the map to the caller.
// Labels and Values read the outcome back by walking the markers, so that a test can compare one
// string or one list.
class ScaleOnPanelTest : public TextOnPanelTest {
protected:
    static constexpr int32_t kBarGlyph = 346;

    // Texts and ticks beside a run of pixels, with values from 0 to 10 upwards or to the right.
    static Scale* AddScale(Grouper* control, Rect place, uint32_t flags, int16_t partID = kScalePart) {
        auto* const scale = AddPart<Scale>(control, kScaleClass, partID, place);
        scale->objFlags |= flags;
        scale->activeMarker = Scale::kNoMarker;
        scale->typeCode = kNumDouble;
        const bool across = flags & Scale::kHorizontal;
        // Screen coordinates grow downwards, so an upright scale starts at the larger one: a place
        // from 10 to 220 gives pixel 210 for the start and 20 for the end.
        scale->map.pixelStart = across ? place.left + 10 : place.bottom - 10;
        scale->map.pixelEnd = across ? place.right - 10 : place.top + 10;
        Rect label = place, major = place, minor = place;
        if (across) {
            major.bottom = int16_t(place.top + 6);
            major.right = int16_t(place.left + 1);
            // The minor tick copies the major one once it is one pixel wide, and then differs in
            // its length alone.
            minor = major;
            minor.bottom = int16_t(place.top + 3);
            label = {int16_t(place.top + 8), place.left, int16_t(place.top + 24), int16_t(place.left + 30)};
        } else {
            major.left = int16_t(place.right - 6);
            major.bottom = int16_t(place.top + 1);
            minor = major;
            minor.left = int16_t(place.right - 3);
            label = {place.top, int16_t(place.right - 40), int16_t(place.top + 16), int16_t(place.right - 8)};
        }
        Label* const text = AddText(scale, kScaleLabelPart, label, kWrapWords | kAlignRight);
        if (across) TSetFlags(text->textRec, kWrapWords | kAlignCenter, false);
        text->objFlags |= kFitsWidth;
        for (const auto& [id, tick] : {std::pair{kMajorTicksPart, major}, std::pair{kMinorTicksPart, minor}})
            AddPart<Cosmetic>(scale, kCosmeticClass, int16_t(id), tick)->image = GetPanelImage(kBarGlyph);
        return scale;
    }
    static std::string Labels(Scale* scale) {  // that show, in the order of the walk
        std::string all;
        ForEachMarker(scale, 0, [&](const ScaleMarkerRecord& marker) {
            // The walk also visits markers whose label is not shown, so the flag has to be asked
            // before the text counts.
            if (marker.flags & ScaleMarkerRecord::kShowsLabel) all += StrOf(marker.label->GetText()) + " ";
            return true;
        });
        return all;
    }
    static std::vector<double> Values(Scale* scale, uint32_t options = kOnlyValues) {
        std::vector<double> all;
        ForEachMarker(scale, options, [&](const ScaleMarkerRecord& marker) {
            all.push_back(marker.value);
            return true;
        });
        return all;
    }
};
