// The scales of a graph as a set: their tables, their ranges out of the data, their places along the plot areas.
#pragma once
#include "graphs/GraphData.h"

class GraphTypeObject;
class Scale;  // graphs/Scale.h
class StdGraph;

int32_t SyncScaleTables(StdGraph* graph);  // a row for each scale; how many there are
void DescribeNewScales(StdGraph* graph);   // of a graph that was saved without such rows
// *changed stays as it is when the range does.
MgErr AutoscaleScale(Scale* scale, int32_t scaleKind, GraphTypeObject& plots, bool* changed);
// Of scales that are fitted together none waits, before it shrinks, for one that has just got its range.
class ScalesFitTogether {
public:
    explicit ScalesFitTogether(StdGraph* graph);
    ~ScalesFitTogether();
    ScalesFitTogether(const ScalesFitTogether&) = delete;
    ScalesFitTogether& operator=(const ScalesFitTogether&) = delete;
    void Next();  // before each of them

private:
    StdGraph* const m_graph;
    const uint32_t m_before;
    uint32_t m_newest;
};
// With its margin and loose fit, its colours and an event for programs. options: ScaleRangeOptions.
MgErr FitScaleToRange(Scale* scale, uint32_t options, double least, double most, bool* changed);
MgErr SetScalePixelSpan(Scale* scale, const Rect& plotArea, bool vertical);
MgErr PlaceGraphScales(StdGraph* graph);
