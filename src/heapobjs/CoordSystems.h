// Where objects lie. Each has its place in the coordinates of the pane or subpanel that shows it; these lie in
// coordinates of an owner themselves, up to the window's, which are called global. An object's own parts, as the scroll
// bars of a pane, are beside it: they have the same coordinates. For the UI thread.
#pragma once
#include "heapobjs/Actions.h"

struct CoordSystem {
    ObjectHeap* heap;
    BasicObject* object;  // a pane, a subpanel, or the root of a panel that nothing shows
};
bool IsCoordSystemObj(const BasicObject* object);
// Whose coordinates the object's place has. It may belong to a panel that shows this one. Null object: the panel's
// root.
CoordSystem FindOwningCoordSystem(ObjectHeap* heap, BasicObject* object);

// Of points use LocalToGlobal, GlobalToLocal, PointToParentCoords and ParentPointToObjCoords of the object.
void ObjLocalToGlobalRect(BasicObject* object, Rect* r);
void ObjGlobalToLocalRect(BasicObject* object, Rect* r);
void ObjRectToParentCoords(BasicObject* object, Rect* r);
void ObjOffsetRectByPaneOrigin(BasicObject* object, Rect* r);  // from its owner's to those of what lies in it
void ObjRgnToParentCoords(BasicObject* object, Region region);
void ObjRgnFromParentCoords(BasicObject* object, Region region);
void CoordSystemRectToGlobal(const CoordSystem& system, const Rect* r, Rect* out);  // of what lies in it
void GlobalRectToCoordSystem(const CoordSystem& system, const Rect* r, Rect* out);
void ObjOffsetByGlobalToLocal(BasicObject* object);  // moves it, so that its new place shows where the old one did
void ObjOffsetByLocalToGlobal(BasicObject* object);

// For many points: the way to the window is walked once.
class ObjPlace {
public:
    explicit ObjPlace(BasicObject* object) { object->LocalToGlobal(&m_origin); }
    Point ToGlobal(Point p) const { return {int16_t(p.v + m_origin.v), int16_t(p.h + m_origin.h)}; }

private:
    Point m_origin = {};
};

// Of a point of the window, into the coordinates of what lies in a pane.
void GlobalPointToOwningPane(BasicObject* object, Point* point);
void GlobalPointToTopLeftPane(const ObjectHeap* heap, Point* point);
// Between an object's coordinates and those of what lies in the outermost pane around it.
void ObjPointToOutermostPane(BasicObject* object, Point* point);
void ObjRectToOutermostPane(BasicObject* object, Rect* r);
void OutermostPanePointToObj(BasicObject* object, Point* point);

// The coordinates that an action carries, from those of what lies in a pane or subpanel to its own, or back. The tool
// is that of a click; null without one.
void ConvertArgsToParent(BasicObject* system, ToolRecord* tool, uint32_t action, ActionRecord& record);
void ConvertArgsFromParent(BasicObject* system, ToolRecord* tool, uint32_t action, ActionRecord& record);
void ObjConvertArgsToAncestor(BasicObject* object, BasicObject* ancestor, ActionRecord& record);
void ObjConvertArgsFromAncestor(BasicObject* object, BasicObject* ancestor, ActionRecord& record);

// What is drawn between these two has the object's coordinates, and is clipped to what can be seen where it lies. They
// nest. The window needs no WSetup.
enum GPortFlags : uint32_t {
    kUseCurrentPort = 0x1,  // whatever is drawn on now, not the panel's window
    kKeepClip = 0x2,
    kClipToOld = 0x4,  // also to the present clip
    kNoPort = 0x8,     // nothing is drawn: only InvalObj has the object's coordinates
};
void ObjCoordSystemSetGPort(ObjectHeap* heap, BasicObject* object, uint32_t flags = 0);
void ObjCoordSystemSetGPortInside(BasicObject* system, uint32_t flags = 0);  // of what lies in a pane or subpanel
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
