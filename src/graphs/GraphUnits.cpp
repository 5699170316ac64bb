/*
 * Keeps the unit text beside a scale and the scale's multiplier and offset in step, from two
 * directions. When the data type changes, SyncGraphUnitLabels classifies it, finds the number type
 * behind each axis and passes it down to SyncUnitLabel, which rewrites a label that no longer
 * fits. When a label is edited, OperateUnitLabel notes the old text, runs the edit, and TakeUnit
 * converts the scale or puts the old text back. Both paths meet in ChangeScaleUnit, which stores
 * the new mapping and redraws. Reply bits are merged on the way up, and kReplyFailed stops the
 * remaining work.
 */
#include "graphs/GraphUnits.h"

#include <string_view>

#include "execsupp/TextResults.h"
#include "graphs/Graph.h"
#include "graphs/GraphDrawing.h"
#include "graphs/GraphMarks.h"
#include "graphs/PlotKinds.h"
#include "graphs/Scale.h"
#include "graphs/ScaleAttributes.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/LabelEditing.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjWatcher.h"
#include "heapobjs/PropCall.h"
#include "heapobjs/UnitLabels.h"
#include "qxrt/Errors.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDAttributes.h"
#include "tdcore/TDContainer.h"
#include "tdcore/TDMeasureData.h"
#include "tdutils/Units.h"

static std::string TextOfLabel(const Part* part) {
    return ObjIsKindOf(part, kLabelClass) ? std::string(TextOf(static_cast<const Label*>(part)->GetText()))
                                          : std::string();
}
// A unit with scale 0 counts as a failure, because TakeUnit multiplies by this scale and would
// make the multiplier 0.
static bool Compile(std::string_view text, CompiledUnit* unit) {
    return !CompileUnitText(&text, unit, false) && unit->scale != 0;
}

// Copies the unit to the digital display of the same chart plot.
static void CopyUnitToDisplay(const StdGraph* graph, int32_t number, const std::string& text) {
    // Graphs that aren't charts leave display null, so they end at the label check below, like a
    // display without a unit label.
    Part* const display = graph->IsChart() ? FindPart(graph, kValueDisplayPart, number) : nullptr;
    Part* const unit = display ? FindPart(display, kUnitLabelPart) : nullptr;
    if (!ObjIsKindOf(unit, kLabelClass)) return;
    InterpretLabel(static_cast<Label*>(unit), text);
    oUpdate(display, 1);
}

// An ID that is neither the X nor the Y label falls through to the Z scale, so callers must pass
// one of the three unit label IDs.
static int32_t ScaleKindOf(int32_t unitLabel) {
    return unitLabel == kXUnitLabelPart ? kXScalePart : unitLabel == kYUnitLabelPart ? kYScalePart : kZScalePart;
}
static uint32_t ChangeScaleUnit(StdGraph* graph, Scale* scale, double offset, double multiplier) {
    constexpr int32_t kScaleData = -1004;
    // The backup precedes the first change, so a failure here leaves the mapping as it was.
    if (oPrivateDataBackup(scale, kScaleData, 0) & kReplyFailed) return kReplyFailed;
    // A copy, because ScaleCalcBounds works on the scale's own bounds and RedrawGraph needs the
    // former place. For the same reason oUpdate runs before and after the change.
    const Rect place = scale->bounds;
    oUpdate(scale, 0);
    // FreeMarksFollowUnit runs when the map already holds the new values, so the old ones have to
    // be kept for it.
    const double oldOffset = scale->map.offset, oldMultiplier = scale->map.multiplier;
    scale->map.multiplier = multiplier;
    scale->map.offset = offset;
    FreeMarksFollowUnit(graph, scale, oldOffset, oldMultiplier);
    CalcScaleMarkers(scale, kNewIncrement);
    ScaleCalcBounds(scale);
    oUpdate(scale, 0);
    GraphRedraw what;
    what.scaleKind = scale->partID;
    what.scaleNumber = scale->partOrder;
    what.oldBounds = &place;
    return RedrawGraph(graph, what) ? uint32_t{kReplyFailed} : uint32_t{kReplyLookChanged};
}

// Answers 0 and leaves the scale alone when the label or scale is missing, when the label still
// fits, or when both data and label have no unit.
uint32_t SyncUnitLabel(StdGraph* graph, const TDImpPtr& number, int32_t partID, int32_t order) {
    Part* const label = FindPart(graph, partID, order);
    Scale* const scale = FindScale(graph, ScaleKindOf(partID), order);
    if (!ObjIsKindOf(label, kLabelClass) || !scale) return 0;
    const std::string before = TextOfLabel(label);
    // Blanks are the text for data without a unit. The next line takes a label of spaces for
    // blank, so a further call doesn't reset the scale again.
    std::string text = "  ";
    if (!number.HasUnits() && before.find_first_not_of(' ') == std::string::npos) return 0;
    if (number.HasUnits()) {
        const UnitExponents& units = number.GetUnits()->Units();
        CompiledUnit unit;
        // The label needs the same dimensions, not the same text: "ms" still fits data in seconds,
        // and the scale keeps its conversion.
        if (UnitTextMatches(before, units, &unit, nullptr) && unit.scale != 0) return 0;
        text = UnitsToText(units);
    }
    InterpretLabel(static_cast<Label*>(label), text);
    if (partID == kYUnitLabelPart) CopyUnitToDisplay(graph, order, text);
    return ChangeScaleUnit(graph, scale, 0, 1) | kReplyResized;  // the data's unit, without a conversion
}
// Counts up from scale 0 and ends at the first number without a scale, so scales must be numbered
// without gaps.
uint32_t SyncUnitLabels(StdGraph* graph, const TDImpPtr& number, int32_t partID) {
    uint32_t reply = 0;
    for (int32_t i = 0; !(reply & kReplyFailed) && FindScale(graph, ScaleKindOf(partID), i); i++)
        reply |= SyncUnitLabel(graph, number, partID, i);
    return reply;
}

namespace {

struct PlottedNumbers {
    TDImpPtr x, y, z;  // null when the data have no such numbers
};
// Unwraps until neither rule applies: an array of one-element clusters that hold arrays of doubles
// ends at the double. A cluster of two or more elements is returned as it is.
TDImpPtr Innermost(TDImpPtr type) {  // the elements of arrays, and the content of clusters that only wrap a value
    for (;;) {
        if (type.IsArrayOrSubArray())
            type = GetEltTDRFromContainer(type);
        else if (type.IsCluster() && type.NumElts() == 1)
            type = GetEltTDR(type, 0);
        else
            return type;
    }
}
// Maps the kind of plot data to the types behind the axes. An axis left empty is skipped by the
// caller, so its labels keep their text.
PlottedNumbers NumbersOf(int32_t kind, const TDImpPtr& data) {
    const TDImpPtr plot = Innermost(data);
    // Valid only for kinds whose innermost type is a cluster with an element i; the cases below
    // choose the index accordingly.
    const auto member = [&](uint32_t i) { return Innermost(GetEltTDR(plot, i)); };
    switch (kind) {
        case kChartValue:
        case kValueArray:
        case kValueArrays:
        case kValueRows:
        case kChartArray:
        case kChartRows:
            return {{}, plot, {}};
        case kXYPoints:
        case kXYPointArrays:
        case kXYArrays:
        case kXYArrayPairs:
        case kMagPhasePoints:
        case kMagPhasePointArrays:
            return {member(0), member(1), {}};
        // The real and imaginary parts share the unit of the complex number, so both axes get the
        // same type.
        case kComplexXYPlot:
        case kMultiComplexXYPlot:
            return {plot, plot, {}};
        // Elements 0 and 2 give the units; element 1 is passed over.
        case kSteppedArray:
        case kSteppedArrays:
        case kSteppedValueArrays:
        case kSteppedRows:
        case kMagPhase:
        case kMagPhases:
            return {member(0), member(2), {}};
        case kIntensityChartRows:
        case kIntensityRows:
            return {{}, {}, plot};
        case kWaveform:
        case kWaveforms:
        case kChartWaveform:
        case kChartWaveforms:
            return {GetTimestampTDR(), WaveformSampleTD(plot), {}};
        default:
            // Digital kinds pass a byte type for x instead of an empty one, so the x labels are
            // still brought up to date.
            return kind >= kPackedDigital && kind <= kDigitalWaveforms ? PlottedNumbers{GetUInt8TDR(), {}, {}}
                                                                       : PlottedNumbers{};
    }
}

}  // namespace

uint32_t SyncGraphUnitLabels(StdGraph* graph) {
    TDImpPtr type = ObjGetTDR(graph);
    if (!type) return 0;
    if (type.IsExpressDynamic()) type = GetEltTDR(MeasureElementTD(type), 0);
    TDImpPtr plotted = type;
    // ClassifyPlotData gets a copy to write to, since the code below needs the unaltered type.
    const int32_t kind = ClassifyPlotData(graph->graphType, &plotted);
    if (kind == kChartValues || kind == kChartClusters) {  // a cluster has a number for each plot
        const TDImpPtr values = kind == kChartClusters ? GetEltTDRFromContainer(type) : type;
        // A stacked chart of three values syncs Y labels 0, 1 and 2 with elements 0, 1 and 2.
        // Unstacked plots share one scale, and the first element decides its unit.
        const uint32_t count = graph->objFlags & kGraphStacked ? uint32_t(values.NumElts()) : 1;
        uint32_t reply = 0;
        for (uint32_t i = 0; i < count && !(reply & kReplyFailed); i++)
            reply |= SyncUnitLabel(graph, GetEltTDR(values, i), kYUnitLabelPart, int32_t(i));
        return reply;
    }
    const PlottedNumbers numbers = NumbersOf(kind, type);
    uint32_t reply = numbers.x ? SyncUnitLabels(graph, numbers.x, kXUnitLabelPart) : 0;
    if (numbers.y && !(reply & kReplyFailed)) reply |= SyncUnitLabels(graph, numbers.y, kYUnitLabelPart);
    if (numbers.z && !(reply & kReplyFailed)) reply |= SyncUnitLabels(graph, numbers.z, kZUnitLabelPart);
    return reply;
}

// Compares the new text with the old unit, not with the data type. A refused text is replaced by
// the old one, and the scale's mapping stays untouched.
static uint32_t TakeUnit(StdGraph* graph, int32_t partID, int32_t number, const std::string& old, PropCall* program) {
    Part* const part = FindPart(graph, partID, number);
    const std::string now = TextOfLabel(part);
    Scale* const scale = FindScale(graph, ScaleKindOf(partID), number);
    if (!scale || !part || now == old) return 0;
    CompiledUnit before, unit;
    if (!Compile(old, &before) || !UnitTextMatches(now, before.exponents, &unit, nullptr) || unit.scale == 0) {
        // The cast holds because a part that isn't a label gives empty text before and after the
        // edit, and has returned above.
        InterpretLabel(static_cast<Label*>(part), old);
        if (program) program->Fail(kErrNoUnit);
        return kReplyResized;
    }
    // Replaces the old unit's share of the mapping by the new one's. From s (scale 1) to ms (scale
    // 0.001), multiplier 1 becomes 1 * 1 / 0.001 = 1000; back again it is 1000 * 0.001 / 1 = 1.
    const uint32_t reply = ChangeScaleUnit(graph, scale, scale->map.offset + before.offset - unit.offset,
                                           scale->map.multiplier * before.scale / unit.scale);
    if (partID == kYUnitLabelPart && !(reply & kReplyFailed)) CopyUnitToDisplay(graph, number, now);
    return reply;
}
uint32_t OperateUnitLabel(StdGraph* graph, const Part* label, const std::function<uint32_t()>& operate,
                          PropCall* program) {
    const ObjWatcher lives(graph);
    // Copied before operate runs, since the edit may do away with the label. TakeUnit looks the
    // part up again by these numbers.
    const int32_t partID = label->partID, number = label->partOrder;
    const std::string old =
        ObjIsKindOf(label, kLabelClass) ? RememberUnitLabelText(static_cast<const Label*>(label)) : "";
    const uint32_t reply = operate();
    // The graph itself may be gone after operate, so lives is tested before graph is used again.
    if (!lives || reply & kReplyFailed || !(reply & kReplyTextEdited)) return reply;
    // kReplyTextEdited is used up here; the caller sees the outcome of the unit change in its
    // place.
    return (reply & ~uint32_t{kReplyTextEdited}) | TakeUnit(graph, partID, number, old, program);
}
