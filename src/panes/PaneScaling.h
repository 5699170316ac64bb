// Objects that follow the size of their pane: one of them, or all. For the UI thread.
#pragma once
#include "heapobjs/GrowRecord.h"

class Pane;

struct ScaleFactors {
    double vertical, horizontal;
};
GrowRecord GrowInfoOf(BasicObject* object);  // for growing it without the user
bool CanScaleObj(const BasicObject* object);
// Call this after the content has got another size: the objects follow as the pane's flags say.
void PaneHasGrown(Pane* pane, const Rect& old, const Rect& now);
void ForgetExactPlaces(const Pane* pane);  // call this when the pane goes
// Moves an object so that it keeps its place beside the edges of a grown one. grown is where that one was, in the
// coordinates of both; the record tells how far each of its edges has moved.
void FollowGrownObj(BasicObject* object, const Rect& grown, const GrowRecord& record);
void SetPaneGrowObject(Pane* pane, BasicObject* object);  // the object that follows the pane's size; null: none
MgErr FitObjToPane(BasicObject* object);                  // fills the pane, and follows its size from now on
