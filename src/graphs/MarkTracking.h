// Cursors and annotations under the mouse. For the UI thread.
#pragma once
#include "graphs/GraphActions.h"
#include "graphs/GraphMarks.h"

struct MarkHit {
    int32_t mark = -1;
    GraphStep step = kCursorStep;  // what of it was hit
    uint32_t flags = 0;            // CursorData::kKeepsX and kKeepsY: it moves in one direction
    explicit operator bool() const { return mark >= 0; }
};
// Names come first, then cursors, then annotations. None that the user can't drag. marks: it is about to be dragged.
MarkHit HitGraphMarks(StdGraph* graph, Point where, bool marks);
int32_t AnnotationAt(StdGraph* graph, Point where);  // -1: none

uint32_t DoitMark(StdGraph* graph, GraphStep step, int32_t index, uint32_t action, ActionRecord& record);
void RaiseCursorMove(StdGraph* graph, int32_t cursor);              // tells programs that the user has moved it
uint32_t PressCursorButton(StdGraph* graph, ActionRecord& record);  // one of four, which move the selected cursors
// By pixels, or along the points of their plots: sideways to the next point, up to the next plot.
bool NudgeSelectedCursors(StdGraph* graph, Point by);  // false: none is selected, or it goes nowhere
