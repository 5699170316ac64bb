// The coordinates of panels. Each object has its place in the coordinates of the pane or subpanel that shows it. Panes
// and subpanels have places in the coordinates around them in turn, up to those of the window, which are called global.
// An object's own parts, such as the scroll bars of a pane, lie beside it, in the same coordinates. For the UI thread.
#pragma once
#include "heapobjs/Actions.h"

struct CoordSystem {
    ObjectHeap* heap;
    BasicObject* object;  // a pane, a subpanel, or the root of a panel that no subpanel shows
};
bool IsCoordSystemObj(const BasicObject* object);
// Finds the system whose coordinates the object's place has. It may belong to another panel, which shows this one. Null
// object: the system of the panel's root.
CoordSystem FindOwningCoordSystem(ObjectHeap* heap, BasicObject* object);

// Conversions of rectangles. For points, use the object's LocalToGlobal, GlobalToLocal, PointToParentCoords and
// ParentPointToObjCoords.
void ObjLocalToGlobalRect(BasicObject* object, Rect* r);
void ObjGlobalToLocalRect(BasicObject* object, Rect* r);
void ObjRectToParentCoords(BasicObject* object, Rect* r);
void ObjOffsetRectByPaneOrigin(BasicObject* object, Rect* r);  // from the owner's coordinates to those inside
void ObjRgnToParentCoords(BasicObject* object, Region region);
void ObjRgnFromParentCoords(BasicObject* object, Region region);
// Converts a rectangle from the coordinates inside the system.
void CoordSystemRectToGlobal(const CoordSystem& system, const Rect* r, Rect* out);
void GlobalRectToCoordSystem(const CoordSystem& system, const Rect* r, Rect* out);
void ObjOffsetByGlobalToLocal(BasicObject* object);  // converts its place from the window's coordinates
void ObjOffsetByLocalToGlobal(BasicObject* object);

// Converts many points of one object: the way to the window is walked only once.
class ObjPlace {
public:
    explicit ObjPlace(BasicObject* object) { object->LocalToGlobal(&m_origin); }
    Point ToGlobal(Point p) const { return {int16_t(p.v + m_origin.v), int16_t(p.h + m_origin.h)}; }

private:
    Point m_origin = {};
};

// Converts a point of the window to the coordinates inside a pane.
void GlobalPointToOwningPane(BasicObject* object, Point* point);
void GlobalPointToTopLeftPane(const ObjectHeap* heap, Point* point);
// Conversions between an object's coordinates and those inside the outermost pane around it.
void ObjPointToOutermostPane(BasicObject* object, Point* point);
void ObjRectToOutermostPane(BasicObject* object, Rect* r);
void OutermostPanePointToObj(BasicObject* object, Point* point);

// Convert the places in an action record from the coordinates inside a pane or subpanel to its own, or back. tool: the
// click whose place is converted, too, or null.
void ConvertArgsToParent(BasicObject* system, ToolRecord* tool, uint32_t action, ActionRecord& record);
void ConvertArgsFromParent(BasicObject* system, ToolRecord* tool, uint32_t action, ActionRecord& record);
void ObjConvertArgsToAncestor(BasicObject* object, BasicObject* ancestor, ActionRecord& record);
void ObjConvertArgsFromAncestor(BasicObject* object, BasicObject* ancestor, ActionRecord& record);

// Between ObjCoordSystemSetGPort and ObjCoordSystemRestoreGPort, drawing has the object's coordinates, and is clipped
// to the object's visible area. Such pairs may be nested, and need no WSetup.
enum GPortFlags : uint32_t {
    kUseCurrentPort = 0x1,  // draws on the current port, not on the panel's window
    kKeepClip = 0x2,
    kClipToOld = 0x4,  // also clips to the clip from before
    kNoPort = 0x8,     // for InvalObj alone: nothing is drawn
};
// Null heap: the coordinates of the window.
void ObjCoordSystemSetGPort(ObjectHeap* heap, BasicObject* object, uint32_t flags = 0);
// Sets the port for the objects inside a pane or subpanel.
void ObjCoordSystemSetGPortInside(BasicObject* system, uint32_t flags = 0);
void ObjCoordSystemRestoreGPort();
const CoordSystem& CurrentCoordSystem();

class ObjCoordSystemInsideScope {
public:
    explicit ObjCoordSystemInsideScope(BasicObject* system) { ObjCoordSystemSetGPortInside(system); }
    ~ObjCoordSystemInsideScope() { ObjCoordSystemRestoreGPort(); }
    ObjCoordSystemInsideScope(const ObjCoordSystemInsideScope&) = delete;
    ObjCoordSystemInsideScope& operator=(const ObjCoordSystemInsideScope&) = delete;
};
class ObjCoordSystemScope {
public:
    explicit ObjCoordSystemScope(BasicObject* object, uint32_t flags = 0) {
        ObjCoordSystemSetGPort(object->heap, object, flags);
    }
    ~ObjCoordSystemScope() { ObjCoordSystemRestoreGPort(); }
    ObjCoordSystemScope(const ObjCoordSystemScope&) = delete;
    ObjCoordSystemScope& operator=(const ObjCoordSystemScope&) = delete;
};
