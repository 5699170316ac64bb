// The set of a graph's scales: their records, their ranges from the data, their places along the plot areas.
#pragma once
#include "graphs/GraphData.h"

class GraphTypeObject;
class Scale;  // graphs/Scale.h
class StdGraph;

int32_t SyncScaleTables(StdGraph* graph);  // makes a record for each scale; the number of scales
void DescribeNewScales(StdGraph* graph);   // for a graph that was saved without such records
// *changed becomes true when the range changes, and otherwise keeps its value.
MgErr AutoscaleScale(Scale* scale, int32_t scaleKind, GraphTypeObject& plots, bool* changed);
// Fits several scales at the same time. A scale may have to wait before it shrinks, but not because another scale of
// this set has just got its range.
class ScalesFitTogether {
public:
    explicit ScalesFitTogether(StdGraph* graph);
    ~ScalesFitTogether();
    ScalesFitTogether(const ScalesFitTogether&) = delete;
    ScalesFitTogether& operator=(const ScalesFitTogether&) = delete;
    void Next();  // call it before each scale

private:
    StdGraph* const m_graph;
    const uint32_t m_before;
    uint32_t m_newest;
};
// Applies the scale's margin and loose fit, updates its colours, and raises an event for programs. options:
// ScaleRangeOptions.
MgErr FitScaleToRange(Scale* scale, uint32_t options, double least, double most, bool* changed);
MgErr SetScalePixelSpan(Scale* scale, const Rect& plotArea, bool vertical);
MgErr PlaceGraphScales(StdGraph* graph);
