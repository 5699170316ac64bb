// The settings of a graph's scales, as programs read and write them: whether a scale fits the data, its offset and
// multiplier, and the settings that all scales have. For the UI thread.
#pragma once
#include "QXManager/Rectangles.h"
#include "tdcore/QXDataPtr.h"

class Scale;
class StdGraph;
struct PropCall;
struct ScaleMap;

enum class GraphScaleAttr : int32_t {
    All = 0,  // a cluster: { fit, { offset, multiplier }, the settings of the scale }
    Fit = 1,  // when the scale fits the data: 0 never, 1 once, 2 always
    OffsetAndMultiplier = 2,
    Offset = 3,
    Multiplier = 4,
    FirstOfScale = 5,
};
void GetGraphScaleAttr(const Scale* scale, int32_t which, const QXDataPtr& out);
// Answers reply bits. firstElement: where the elements of All begin in a larger cluster.
uint32_t SetGraphScaleAttr(Scale* scale, int32_t which, const QXDataPtr& value, bool deferDrawing, MgErr* err,
                           int32_t firstElement = 0);
// True when the value can be stored as All.
bool AreGraphScaleSettingsSound(const QXDataPtr& value, int32_t firstElement);

// Call it after a program has changed something that affects the plots. The call decides whether the data, the whole
// graph or nothing is drawn now. remembers: a drawing that is put off happens with the next value. Answers reply bits.
uint32_t RedrawGraphAfterAttr(StdGraph* graph, const PropCall& call, bool remembers);
// Call it after a program has changed the range or the markers of an x or y scale. Answers reply bits: reply, and what
// the graph has done.
uint32_t GraphFollowsScale(Scale* scale, uint32_t reply, const Rect& oldBounds, const ScaleMap& old,
                           const PropCall& call);
