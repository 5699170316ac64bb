// Cursors and annotations as programs see them: a list of clusters, which they read and write as a whole, and single
// cursors with properties. For the UI thread.
#pragma once
#include "graphs/GraphMarks.h"
#include "tdcore/QXDataPtr.h"

// value: an array of clusters with 15 or 16 elements, or for cursors also with 10, as in older programs. kErrBadArg: it
// has another type. kErrBadValue: an element has an impossible value. After an error nothing has changed.
MgErr ReadCursors(const StdGraph* graph, QXDataPtr value, MarkType type);
MgErr WriteCursors(StdGraph* graph, const QXDataPtr& value, MarkType type, bool draw = true);

// value: gets an array with the numbers of the cursors that are selected in the legend.
MgErr GetActiveCursors(const StdGraph* graph, QXDataPtr value);
MgErr SetActiveCursors(StdGraph* graph, const QXDataPtr& value);

// Reads or writes one cursor, as a cluster with the 10 elements of older lists.
MgErr ReadCursor(const StdGraph* graph, int32_t cursor, QXDataPtr cluster);
MgErr CheckCursor(const StdGraph* graph, const QXDataPtr& cluster, MarkType type);
MgErr WriteCursor(StdGraph* graph, int32_t cursor, const QXDataPtr& cluster);
