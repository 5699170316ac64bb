// Cursors and annotations as programs see them: a list of clusters, which they read and write as a whole, and single
// cursors with properties. For the UI thread.
#pragma once
#include "graphs/GraphMarks.h"
#include "tdcore/QXDataPtr.h"

// The value: an array of clusters with 15 or 16 elements, or of an older kind with 10, which only cursors have.
// kErrBadArg: it is something else. kErrBadValue: one of its elements says what can't be. Then nothing has changed.
MgErr ReadCursors(const StdGraph* graph, QXDataPtr value, MarkType type);
MgErr WriteCursors(StdGraph* graph, const QXDataPtr& value, MarkType type, bool draw = true);

// An array of their numbers: those that are selected in the legend.
MgErr GetActiveCursors(const StdGraph* graph, QXDataPtr value);
MgErr SetActiveCursors(StdGraph* graph, const QXDataPtr& value);

// One cursor as a cluster of 10, as the older lists have them.
MgErr ReadCursor(const StdGraph* graph, int32_t cursor, QXDataPtr cluster);
MgErr CheckCursor(const StdGraph* graph, const QXDataPtr& cluster, MarkType type);
MgErr WriteCursor(StdGraph* graph, int32_t cursor, const QXDataPtr& cluster);
