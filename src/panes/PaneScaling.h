// Objects that follow the size of their pane: one of them, or all. For the UI thread.
#pragma once
#include "heapobjs/GrowRecord.h"

class Pane;

struct ScaleFactors {
    double vertical, horizontal;
};
bool CanScaleObj(const BasicObject* object);
// After the content has got another size, whatever that pane is to do with its objects then.
void PaneHasGrown(Pane* pane, const Rect& old, const Rect& now);
void ForgetExactPlaces(const Pane* pane);  // it goes
// Moves an object beside one that has grown, so that it keeps its place relative to the edges of that one. The record
// tells by how much each edge has moved; grown is where it was, in the coordinates of both.
void FollowGrownObj(BasicObject* object, const Rect& grown, const GrowRecord& record);
void SetPaneGrowObject(Pane* pane, BasicObject* object);  // the one that follows its size; null: none
MgErr FitObjToPane(BasicObject* object);                  // it fills its pane from now on, whatever size that has
