// What the user does to a graph with the mouse. Most parts of a graph handle clicks themselves, but plot areas don't:
// there the graph offers its tools, cursors and annotations. StdGraph::Mouse ends the path with a step of one of these
// kinds, whose object is the plot area, and StdGraph::Doit carries it out. For the UI thread.
#pragma once
#include "heapobjs/Actions.h"

class Part;
class StdGraph;

enum GraphStep : uint32_t {
    kToolStep = FourCC("GTOL"),    // a tool of the palette: panning or zooming
    kCursorStep = FourCC("GCUR"),  // the step's index is the cursor's number; similar for the next steps
    kCursorLabelStep = FourCC("GCLB"),
    kAnnotationStep = FourCC("GANN"),
    kAnnotationLabelStep = FourCC("GALB"),
    kPlotStep = FourCC("GPLT"),         // a plot in the plot legend
    kCursorRowStep = FourCC("GROW"),    // a row of the cursor legend; -1: beside all rows
    kLegendEntryStep = FourCC("GENT"),  // an entry of a legend tree: a plot, or from -2 down a bus
    kLegendEdgeStep = FourCC("GEDG"),   // the edge between the trees and the plot areas of a mixed-signal graph
};
constexpr bool IsMarkStep(uint32_t kind) {
    return kind == kCursorStep || kind == kCursorLabelStep || kind == kAnnotationStep || kind == kAnnotationLabelStep;
}

// The phases of a press of the mouse button.
enum class TrackPhase { Begin, Move, Idle, End, None };
TrackPhase PhaseOf(const ActionRecord& record);
uint32_t RepeatIntervalMs();  // while the button is held

// These functions follow the mouse. They answer reply bits: kReplyTrackOn until they are done.
uint32_t TrackGraphTool(StdGraph* graph, int32_t plotArea, ActionRecord& record);
uint32_t PressPaletteButton(StdGraph* graph, int32_t button, ActionRecord& record);
uint32_t TrackGraphBar(StdGraph* graph, int32_t bar, ActionRecord& record);
uint32_t TrackLegendEdge(StdGraph* graph, const ActionRecord& record);
uint32_t TrackSplitBar(StdGraph* graph, int32_t bar, const ActionRecord& record);
// The pointer's shape for the active tool; 0: the arrow.
int32_t CursorOfTool(const StdGraph* graph, uint32_t modifiers);

// Draws the rectangle that the user draws out over the plots. Drawing it again removes it. Whoever draws the plots
// draws it again, too.
void DrawToolFeedback(const StdGraph* graph);
void DrawGraphBar(StdGraph* graph, const Part* bar);  // draws the graph's horizontal scroll bar
