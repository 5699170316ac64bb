// Cursors and annotations under the mouse. For the UI thread.
#pragma once
#include "graphs/GraphActions.h"
#include "graphs/GraphMarks.h"

struct MarkHit {
    int32_t mark = -1;
    GraphStep step = kCursorStep;  // the mark itself or its name
    uint32_t flags = 0;            // CursorData::kKeepsX or kKeepsY, when it moves in one direction only
    explicit operator bool() const { return mark >= 0; }
};
// Finds the mark at a point: names first, then cursors, then annotations. Marks that the user can't drag are left out.
// marks: notes in the found mark which of its lines was hit, for dragging it.
MarkHit HitGraphMarks(StdGraph* graph, Point where, bool marks);
int32_t AnnotationAt(StdGraph* graph, Point where);  // -1: none

uint32_t DoitMark(StdGraph* graph, GraphStep step, int32_t index, uint32_t action, ActionRecord& record);
void RaiseCursorMove(StdGraph* graph, int32_t cursor);  // tells programs that the user has moved the cursor
// One of the four buttons that move the selected cursors.
uint32_t PressCursorButton(StdGraph* graph, ActionRecord& record);
// Moves them by pixels, or along the points of their plots: sideways to the next point, up to the next plot.
bool NudgeSelectedCursors(StdGraph* graph, Point by);  // false: none is selected, or none can move
