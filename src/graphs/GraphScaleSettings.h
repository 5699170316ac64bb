// The settings of a graph's scales as programs have them: whether it fits the data, its offset and multiplier, and what
// all scales have. For the UI thread.
#pragma once
#include "tdcore/QXDataPtr.h"

class Scale;
class StdGraph;
struct PropCall;

enum class GraphScaleAttr : int32_t {
    All = 0,  // { fit, { offset, multiplier }, and the settings of the scale }
    Fit = 1,  // 0 off, 1 once, 2 with each value
    OffsetAndMultiplier = 2,
    Offset = 3,
    Multiplier = 4,
    FirstOfScale = 5,
};
void GetGraphScaleAttr(const Scale* scale, int32_t which, const QXDataPtr& out);
// Reply bits. With a first element, All is that part of a larger cluster.
uint32_t SetGraphScaleAttr(Scale* scale, int32_t which, const QXDataPtr& value, bool deferDrawing, MgErr* err,
                           int32_t firstElement = 0);
bool AreGraphScaleSettingsSound(const QXDataPtr& value, int32_t firstElement);  // whether All can be written

// After a program has changed something that its plots show: their data are drawn again, or all of the graph, or
// nothing yet, as the call says. remembers: what isn't drawn now is drawn with the next value. Reply bits.
uint32_t RedrawGraphAfterAttr(StdGraph* graph, const PropCall& call, bool remembers);
