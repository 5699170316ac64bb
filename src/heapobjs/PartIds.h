// The roles of parts in their owner. Panels are saved with these numbers: never change them.
#pragma once
#include <cstdint>

enum PartId : int32_t {
    kMainPart = 0,  // for searches: the last part that follows no other
    kKnobCenterPart = 1,
    kIncrementPart =
        // For numerics, rings, time stamps and tab arrays; for scroll bars, the arrow at the lower or right end.
        2,
    kDecrementPart = 3,  // for scroll bars, the arrow at the upper or left end
    kSecondIncrementPart = 4,
    kSecondDecrementPart = 5,
    kSlideIncrementPart = 6,  // or the track beyond the thumb
    kSlideDecrementPart = 7,
    kHousingPart = 8,
    kFramePart = 9,
    kNumberTextPart = 10,
    kTextPart = 11,
    kRingTextPart = 12,
    kRingPicturePart = 14,
    kFormatPart = 15,  // the radix of a number, or the display style of a string
    kLabelPart = 16,
    kScalePart = 17,
    kXScalePart = 18,
    kYScalePart = 19,
    kButtonPart = 21,
    kButtonTextPart = 22,
    kThumbPart = 23,
    kBoundingPart = 25,
    kScaleLabelPart = 27,
    kContentPart = 28,
    kIndexAreaPart = 30,  // the area of an array around its index displays
    kThumbFillPart = 31,
    kPalettePart = 33,  // the palette of a graph
    kHorizontalBarPart = 38,
    kVerticalBarPart = 39,
    kMajorTicksPart = 40,
    kColorSwatchPart = 41,
    kPathValidityPart = 43,
    kInnerFramePart = 44,
    kMinorTicksPart = 45,
    kNoToolPart = 46,  // buttons of a pixmap's palette, up to the filled rectangle
    kSelectToolPart = 47,
    kTextToolPart = 48,
    kPencilToolPart = 50,
    kPickColorToolPart = 51,
    kFillToolPart = 52,
    kLineToolPart = 53,
    kRectangleToolPart = 54,
    kFilledRectangleToolPart = 55,
    kTrueLabelPart = 63,
    kFalseLabelPart = 64,
    kUnitLabelPart = 65,
    kAnnexPart = 66,
    kZScalePart = 68,
    kColorRampPart = 69,
    kXUnitLabelPart = 71,
    kYUnitLabelPart = 72,
    kZUnitLabelPart = 73,
    kPanToolPart = 74,  // buttons of a graph's palette
    kZoomToolPart = 75,
    kOperateToolPart = 76,
    kDropDownPart = 79,
    kSecondaryTextPart = 81,
    kCaptionPart = 82,
    kRefnumGlyphPart = 83,
    kRefnumTextPart = 84,
    kButtonGlyphPart = 86,  // shows the same face as the button, as does kButtonOverlayPart
    kButtonGrowPart = 87,
    kButtonOverlayPart = 89,
    kTabStripPart = 90,
    kTabCaptionPart = 92,
    kTabEditPart = 93,
    kTextRingPart = 94,
    kTabImagesPart = 99,
    kGridPart = 100,
    kSplitterBarPart = 102,
    kLegendVerticalBarPart = 103,  // for mixed-signal graphs, as the next two
    kViewportPart = 104,
    kPlotSplitBarPart = 106,
    kLegendAreaPart = 107,
    kLegendHorizontalBarPart = 108,
    kPipePart = 112,  // the pieces of a pipe: straight, bent, ends
    kPipeBendPart = 113,
    kPipeEndPart = 114,
    kLegendFramePart = 115,
    kScenePart = 116,
    kOverflowPart = 117,
    kGlyphCompanionPart = 118,  // belongs to kFormatPart
    kTextCompanionPart = 119,
    kHoverPart = 120,
    kThirdButtonPart = 121,

    // Parts that show a piece of their owner's value.
    kValueDisplayPart = 8001,  // for thumbs, tab controls and graphs
    kIndexDisplayPart = 8002,
    kItemListPart = 8004,
    kSecondTextPart = 8005,
    kWrappedValuePart = 8006,  // for waveforms and variants
    kTreeLegendPart = 8008,
    kTypeDefControlPart = 8010,
    kCursorButtonsPart = 8011,
    kColorAbovePart = 8012,  // for colour ramps
    kColorBelowPart = 8013,
    kScaleLegendPart = 8015,
    kRefnumNamePart = 8017,
    kTabPagePart = 8018,
    kBrowsePart = 8019,
    kCursorLegendPart = 8022,
    kPlotLegendPart = 8023,
    kOtherLabelPart = 8024,  // its lower edge stays in place
    kElementPart = 8025,     // the element of a set or a map
    kSizeLabelPart = 8028,
};
constexpr int32_t kLastPart = 122, kFirstValuePart = 8001, kLastValuePart = 8028;
