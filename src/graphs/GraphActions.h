// What the user does to a graph with the mouse. Most parts of a graph take clicks themselves; plot areas don't: there
// the graph has its tools, cursors and annotations. StdGraph::Mouse then ends the path with a step of one of these
// kinds, whose object is the plot area, and StdGraph::Doit finds it there. For the UI thread.
#pragma once
#include "heapobjs/Actions.h"

class Part;
class StdGraph;

enum GraphStep : uint32_t {
    kToolStep = FourCC("GTOL"),    // of the palette: to pan and to zoom
    kCursorStep = FourCC("GCUR"),  // its index says which, as of the next ones
    kCursorLabelStep = FourCC("GCLB"),
    kAnnotationStep = FourCC("GANN"),
    kAnnotationLabelStep = FourCC("GALB"),
    kPlotStep = FourCC("GPLT"),         // in the plot legend
    kCursorRowStep = FourCC("GROW"),    // a row of the cursor legend; -1: beside all
    kLegendEntryStep = FourCC("GENT"),  // of a tree: a plot, or from -2 down a bus
    kLegendEdgeStep = FourCC("GEDG"),   // between the trees and the plot areas of a mixed-signal graph
};
constexpr bool IsMarkStep(uint32_t kind) {
    return kind == kCursorStep || kind == kCursorLabelStep || kind == kAnnotationStep || kind == kAnnotationLabelStep;
}

// Of one press of the mouse.
enum class TrackPhase { Begin, Move, Idle, End, None };
TrackPhase PhaseOf(const ActionRecord& record);
uint32_t RepeatIntervalMs();  // while the button is held

// These follow the mouse. Reply bits: kReplyTrackOn as long as they want to.
uint32_t TrackGraphTool(StdGraph* graph, int32_t plotArea, ActionRecord& record);
uint32_t PressPaletteButton(StdGraph* graph, int32_t button, ActionRecord& record);
uint32_t TrackGraphBar(StdGraph* graph, int32_t bar, ActionRecord& record);
uint32_t TrackLegendEdge(StdGraph* graph, const ActionRecord& record);
uint32_t TrackSplitBar(StdGraph* graph, int32_t bar, const ActionRecord& record);
int32_t CursorOfTool(const StdGraph* graph, uint32_t modifiers);  // the shape of the pointer; 0: the arrow

// The rectangle that the user is drawing lies over the plots: what draws these draws it again. Twice removes it.
void DrawToolFeedback(const StdGraph* graph);
void DrawGraphBar(StdGraph* graph, const Part* bar);  // its horizontal scroll bar
