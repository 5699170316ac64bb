#pragma once
class BasicObject;
class ObjList;

// Panels and clusters are saved with their controls in their lists of values, and what shows a control (a pane, a page
// or a group) only refers to it. After loading, each control belongs to what shows it. In damaged files an object could
// contain itself: it stays where it is.
void TakeListedObjects(BasicObject* owner, const ObjList* shown);
