/*
 * Moves points, rectangles, regions and action records between the nested coordinates of panels,
 * and sets the drawing port to one of these systems. A system only shifts its content, so most
 * conversions send (0, 0) through the systems and add the result to what is moved. The walk
 * follows the owners, and from the top of a panel goes on with its host. The port functions share
 * the current system and a stack of earlier states: each setting pushes an entry, even when
 * nothing can be drawn, and so needs its own restore, the last one first.
 */
#include "heapobjs/CoordSystems.h"

#include <utility>
#include <vector>

#include "QXManager/Port.h"
#include "QXManager/PostScript.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjectQueries.h"
#include "heapobjs/PanelState.h"
#include "panes/Pane.h"
#include "panes/PaneHierarchy.h"
#include "windows/Windows.h"

bool IsCoordSystemObj(const BasicObject* object) {
    return ObjClassId(object) == kPaneClass || object->IsKindOf(kSubPanelClass);
}

static BasicObject* RootOf(const ObjectHeap* heap) {
    const OHExtension* extension = HeapExtension(heap);
    return extension ? extension->root : nullptr;
}

// Whether an object is a pane's own part, such as a scroll bar: these lie beside the content, and have a part id.
static bool IsBeside(const BasicObject* system, const BasicObject* object) {
    return object->IsKindOf(kPartClass) && static_cast<const Part*>(object)->partID && IsDirectPart(system, object);
}
// Calls the function for each pane and subpanel around the object, from the inside out. A panel in a subpanel goes on
// with the subpanel.
template <class Function>
static void ForEachCoordSystem(const BasicObject* object, const Function& function) {
    const BasicObject* inner = object;
    BasicObject* outer = object->owner;
    for (const ObjectHeap* heap = object->heap;;) {
        for (; outer; outer = outer->owner) {
            // inner is the child through which the walk reached outer. For a scroll bar of a pane,
            // that pane is left out, but the systems around it still count. After a step to a
            // host, inner is null, so the host itself counts. The object where the walk starts is
            // not visited, even if it is a pane.
            if (IsCoordSystemObj(outer) && !(inner && IsBeside(outer, inner))) function(outer);
            inner = outer;
        }
        outer = HeapGetHost(heap);
        if (!outer) return;
        heap = outer->heap;
        inner = nullptr;
    }
}
void BasicObject::LocalToGlobal(Point* point) {
    ForEachCoordSystem(this, [&](BasicObject* system) { system->PointToParentCoords(point); });
}
// Coordinate systems only move points, without scaling or turning them.
void BasicObject::GlobalToLocal(Point* point) {
    Point origin = {};
    // One walk outwards serves for the way back: when the object's (0, 0) lies at v 30, h 40 of
    // the window, the point v 35, h 60 becomes v 5, h 20.
    LocalToGlobal(&origin);
    *point = {int16_t(point->v - origin.v), int16_t(point->h - origin.h)};
}

// Returns the nearest system from start outwards, start included. A list or a null start leads to
// the panel's root. If that panel has a host, the search goes on from there, so the returned heap
// can differ from the one passed in.
static CoordSystem OwnerOfCoords(ObjectHeap* heap, BasicObject* start) {
    for (;;) {
        BasicObject* const root = RootOf(heap);
        BasicObject* found = start;
        while (found && !IsCoordSystemObj(found)) found = found->IsKindOf(kListClass) ? nullptr : found->owner;
        if (!found) found = root;
        BasicObject* const host = found == root ? HeapGetHost(heap) : nullptr;
        if (!host) return {heap, found};
        start = host;
        heap = host->heap;
    }
}
CoordSystem FindOwningCoordSystem(ObjectHeap* heap, BasicObject* object) {
    if (!heap || !object) {
        DbgMsg(heap ? kDWarnInternal : kDWarn) << "FindOwningCoordSystem requires a non-null object";
        return {heap, heap ? RootOf(heap) : nullptr};
    }
    BasicObject* const owner = object->IsKindOf(kListClass) ? nullptr : object->owner;
    const CoordSystem found = OwnerOfCoords(heap, owner);
    // An own part of the system that was found lies beside its content, so the search starts again
    // one level further out. Parts of the root are exempt.
    const bool isBeside =
        found.heap == heap && found.object == owner && owner && owner != RootOf(heap) && IsDirectPart(owner, object);
    return isBeside ? OwnerOfCoords(heap, owner->owner) : found;
}

// Conversions. Each of them moves points by the place that it gives to (0, 0).

static void MovePoint(Point* point, Point by) {
    *point = {int16_t(point->v + by.v), int16_t(point->h + by.h)};
}
using PointMap = void (BasicObject::*)(Point*);
// The place that (0, 0) gets is the whole shift, which serves for a rectangle or region of any
// size.
static Point OriginBy(BasicObject* object, PointMap map) {
    Point origin = {};
    (object->*map)(&origin);
    return origin;
}
static void OffsetRectBy(BasicObject* object, PointMap map, Rect* r) {
    const Point by = OriginBy(object, map);
    // Offsets take h before v, while a Point holds v first.
    DOffsetRect(r, by.h, by.v);
}
void ObjLocalToGlobalRect(BasicObject* object, Rect* r) {
    OffsetRectBy(object, &BasicObject::LocalToGlobal, r);
}
void ObjGlobalToLocalRect(BasicObject* object, Rect* r) {
    OffsetRectBy(object, &BasicObject::GlobalToLocal, r);
}
void ObjRectToParentCoords(BasicObject* object, Rect* r) {
    OffsetRectBy(object, &BasicObject::PointToParentCoords, r);
}
void ObjOffsetRectByPaneOrigin(BasicObject* object, Rect* r) {
    OffsetRectBy(object, &BasicObject::ParentPointToObjCoords, r);
}
void ObjRgnToParentCoords(BasicObject* object, Region region) {
    const Point by = OriginBy(object, &BasicObject::PointToParentCoords);
    DOffsetRgn(region, by.h, by.v);
}
void ObjRgnFromParentCoords(BasicObject* object, Region region) {
    const Point by = OriginBy(object, &BasicObject::ParentPointToObjCoords);
    DOffsetRgn(region, by.h, by.v);
}
void CoordSystemRectToGlobal(const CoordSystem& system, const Rect* r, Rect* out) {
    *out = *r;
    if (!system.heap || !system.object) return;
    // The walk to the window starts at the system's owner, so the system's own shift must be added
    // here. r and out may be the same rectangle, as in GlobalOriginOfPort.
    if (IsCoordSystemObj(system.object)) ObjRectToParentCoords(system.object, out);
    ObjLocalToGlobalRect(system.object, out);
}
void GlobalRectToCoordSystem(const CoordSystem& system, const Rect* r, Rect* out) {
    *out = *r;
    if (!system.heap || !system.object) return;
    ObjGlobalToLocalRect(system.object, out);
    if (IsCoordSystemObj(system.object)) ObjOffsetRectByPaneOrigin(system.object, out);
}
void ObjOffsetByGlobalToLocal(BasicObject* object) {
    const Point by = OriginBy(object, &BasicObject::GlobalToLocal);
    if (by.h || by.v) object->OffsetBy(by);
}
void ObjOffsetByLocalToGlobal(BasicObject* object) {
    object->OffsetBy(OriginBy(object, &BasicObject::LocalToGlobal));
}

static void PointIntoPane(Pane* pane, Point* point) {
    // This leads only to the coordinates around the pane; the second step enters it.
    pane->GlobalToLocal(point);
    pane->ParentPointToObjCoords(point);
}
void GlobalPointToOwningPane(BasicObject* object, Point* point) {
    if (ObjClassId(object) == kSplitterClass) return;
    // Climbs over nested panes to one that belongs directly to the front panel or a splitter. If
    // there is none, the point keeps its window coordinates, after a warning.
    for (Pane* pane = FindOwningPane(object); pane; pane = FindOwningPane(pane->owner)) {
        const int32_t owner = pane->owner ? ObjClassId(pane->owner) : 0;
        if (owner == kFrontPanelClass || owner == kSplitterClass) return PointIntoPane(pane, point);
    }
    DbgMsg(kDWarn) << "We have a front panel object with no owning pane.";
}
void GlobalPointToTopLeftPane(const ObjectHeap* heap, Point* point) {
    if (Pane* pane = GetTopLeftPane(heap)) PointIntoPane(pane, point);
}
static Point OriginInOutermostPane(BasicObject* object) {
    Point origin = OriginBy(object, &BasicObject::LocalToGlobal);
    // With no pane around the object, the result stays in window coordinates.
    if (Pane* pane = FindOutermostPane(object->owner)) PointIntoPane(pane, &origin);
    return origin;
}
void ObjPointToOutermostPane(BasicObject* object, Point* point) {
    MovePoint(point, OriginInOutermostPane(object));
}
void ObjRectToOutermostPane(BasicObject* object, Rect* r) {
    const Point by = OriginInOutermostPane(object);
    DOffsetRect(r, by.h, by.v);
}
void OutermostPanePointToObj(BasicObject* object, Point* point) {
    const Point by = OriginInOutermostPane(object);
    MovePoint(point, {int16_t(-by.v), int16_t(-by.h)});
}

// Conversions for the places in action records.

static void ConvertArgs(Point by, ToolRecord* tool, uint32_t action, bool always, ActionRecord& record) {
    MovePoint(&record.where, by);
    if (tool) MovePoint(&tool->where, by);
    switch (action) {
        case kIdleAction:
            // On the way in, always is true, and the idle rectangle and region move with the
            // point. On the way out they move only for these two kinds of tool, and not without a
            // tool.
            if (always || (tool && (tool->kind == kOtherTool || tool->kind == 5))) {
                DOffsetRect(&record.rect, by.h, by.v);
                if (record.region) DOffsetRgn(record.region, by.h, by.v);
            }
            break;
        case kGrowAction:
        case kResizeAction:
        case kGrabAction:
            DOffsetRect(&record.rect, by.h, by.v);
            break;
        case kTrackAction:
        case kEventAction:
            MovePoint(&record.track.where, by);
            break;
        default:
            break;
    }
}
void ConvertArgsToParent(BasicObject* system, ToolRecord* tool, uint32_t action, ActionRecord& record) {
    ConvertArgs(OriginBy(system, &BasicObject::PointToParentCoords), tool, action, false, record);
}
void ConvertArgsFromParent(BasicObject* system, ToolRecord* tool, uint32_t action, ActionRecord& record) {
    ConvertArgs(OriginBy(system, &BasicObject::ParentPointToObjCoords), tool, action, true, record);
}

// Converts an action record between the coordinates of an object and those of an ancestor, through all systems up to
// and including the ancestor.
static void ConvertBetween(BasicObject* object, const BasicObject* ancestor, bool toAncestor, ActionRecord& record) {
    if (!object || !ancestor) {
        DbgMsg(kDWarn) << "NULL object passed into ObjConvertArgs" << (toAncestor ? "ToAncestor" : "FromAncestor");
        return;
    }
    Point by = {};
    // The step outwards comes before the shift, so the object's own shift is left out and the
    // ancestor's included. When the chain ends without the ancestor, the shift gathered so far is
    // still applied.
    for (BasicObject* at = object; at != ancestor;) {
        at = at->owner ? at->owner : HeapGetHost(at->heap);
        if (!at) {
            DbgMsg(kDWarn) << "Specified ancestor not found in object's ownership chain";
            break;
        }
        if (IsCoordSystemObj(at)) at->PointToParentCoords(&by);
    }
    if (!toAncestor) by = {int16_t(-by.v), int16_t(-by.h)};
    // Without a tool and with no action, only record.where is moved.
    ConvertArgs(by, nullptr, kNoAction, false, record);
}
void ObjConvertArgsToAncestor(BasicObject* object, BasicObject* ancestor, ActionRecord& record) {
    ConvertBetween(object, ancestor, true, record);
}
void ObjConvertArgsFromAncestor(BasicObject* object, BasicObject* ancestor, ActionRecord& record) {
    ConvertBetween(object, ancestor, false, record);
}

// The port. A window's own origin is the origin of global coordinates; an image has a base origin.

namespace {

// One entry of the stack. setup counts only with hasSetup, and origin and clip only with hasPort;
// when both are false, restoring changes nothing but the current system.
struct SavedPort {
    CoordSystem system;
    bool hasSetup = false, hasPort = false;
    WSetupSave setup;
    Point origin;
    WClipSave clip;
};
CoordSystem gCurrent;
std::vector<SavedPort>& SavedPorts() {
    // Allocated once and never deleted, so the stack still exists while static objects are
    // destroyed at exit.
    static auto& ports = *new std::vector<SavedPort>;
    return ports;
}

// The global place of the port's first pixel. An image was opened in the coordinates that were current at that time.
Point GlobalOriginOfPort(const CoordSystem& previous) {
    Point origin;
    if (gPort.kind == kWindowImage) {
        WGetOrigin(gCurWind, &origin);
        return origin;
    }
    // This origin has the coordinates of the system before, so the caller must pass the saved
    // system and not gCurrent, which has already changed.
    DGetOrigin(&origin);
    Rect place = {origin.v, origin.h, origin.v, origin.h};
    CoordSystemRectToGlobal(previous, &place, &place);
    return {place.top, place.left};
}
// The earlier clip in the coordinates of the port's new origin. The clip of a window itself has the window's
// coordinates.
WClipSave ClipFromBefore(const SavedPort& saved, Point origin) {
    WClipSave clip = saved.clip;
    // Keeps the clip over the same pixels: when the origin's h goes from 10 to 25, a clip edge at
    // h 12, two pixels in, becomes h 27.
    if (gPort.kind != kWindowImage) DOffsetRect(&clip.clip, origin.h - saved.origin.h, origin.v - saved.origin.v);
    return clip;
}

}  // namespace

const CoordSystem& CurrentCoordSystem() {
    return gCurrent;
}

// Sets the port to the current system. seen: the object whose visible part alone is to be drawn, or null.
static void EnterSystem(SavedPort& saved, uint32_t flags, BasicObject* seen) {
    if (flags & kNoPort) return;
    const WindHandle window = flags & kUseCurrentPort ? nullptr : HeapGetWindow(gCurrent.heap);
    if (window && !WIsVisible(window) && !gPanelState.imagingMode) return;
    // A window that is only left over from earlier loses its port when another one is shown or hidden.
    const bool isSetUp = window && window == gCurWind && (*window)->setupDepth;
    // A window that is current and already set up, as in nested pairs, gets no second WSetup; the
    // saved origin and clip are enough to put its port back.
    if (window && !isSetUp && !gPanelState.imagingMode) {
        WSetup(window, &saved.setup);
        saved.hasSetup = true;
    }
    if (!gCurWind && !gPort.image) return;
    saved.hasPort = true;
    // Taken after WSetup, so that the restore can undo the two in reverse order.
    DGetOrigin(&saved.origin);
    WGetClipRect(&saved.clip);
    const Point global = GlobalOriginOfPort(saved.system);
    Rect place = {global.v, global.h, global.v, global.h};
    // Names the port's first pixel in the new coordinates. If the inside of a pane begins at v 20,
    // h 30 of a window whose origin is (0, 0), the new origin is v -20, h -30, and drawing at (0,
    // 0) lands on the pane's corner.
    GlobalRectToCoordSystem(gCurrent, &place, &place);
    DSetOrigin(PackPoint({place.top, place.left}));
    const WClipSave before = ClipFromBefore(saved, {place.top, place.left});
    if (flags & kKeepClip) return WRestoreClip(&before);
    Rect visible = gPort.bounds;
    if (gPort.kind == kWindowImage) WGetRect(gCurWind, &visible);
    DOffsetRect(&visible, global.h - visible.left, global.v - visible.top);
    PSGetScaledPage(global, &visible);
    if (!seen)
        GlobalRectToCoordSystem(gCurrent, &visible, &visible);
    else if (seen != gCurrent.object && IsCoordSystemObj(seen))
        seen->BasicObject::CalcCoordSystemClipRect(nullptr, &visible);  // as an object, not as a system
    else
        seen->CalcCoordSystemClipRect(nullptr, &visible);
    if (!(flags & kClipToOld) || !before.hasClip) return WSetClipRectQX(&visible, nullptr);
    // The old clip must be in force first, since the next call only narrows what is there.
    WRestoreClip(&before);
    WLimitClipRect(&visible, nullptr);
}
// Saves the port's state. Changes nothing when memory runs out.
static SavedPort MakeRoomForPort() {
    // Memory is claimed before gCurrent or the port changes, so the push_back at the end needs no
    // new block and cannot fail halfway.
    SavedPorts().reserve(SavedPorts().size() + 1);
    return {};
}
void ObjCoordSystemSetGPort(ObjectHeap* heap, BasicObject* object, uint32_t flags) {
    SavedPort saved = MakeRoomForPort();
    saved.system = std::exchange(gCurrent, heap ? FindOwningCoordSystem(heap, object) : CoordSystem{});
    EnterSystem(saved, flags, object);
    SavedPorts().push_back(saved);
}
void ObjCoordSystemSetGPortInside(BasicObject* system, uint32_t flags) {
    SavedPort saved = MakeRoomForPort();
    saved.system = std::exchange(gCurrent, {system->heap, system});
    // Here the system itself is current, without a search, and its content is also held to the
    // earlier clip.
    EnterSystem(saved, flags | kClipToOld, system);
    SavedPorts().push_back(saved);
}
void ObjCoordSystemRestoreGPort() {
    if (SavedPorts().empty()) {
        DbgMsg(kDWarn) << "ObjCoordSystemRestoreGPort called when no states exist to restore";
        return;
    }
    const SavedPort saved = SavedPorts().back();
    SavedPorts().pop_back();
    gCurrent = saved.system;
    if (saved.hasPort) {
        DSetOrigin(PackPoint(saved.origin));
        WRestoreClip(&saved.clip);
    }
    if (saved.hasSetup) WRestore(&saved.setup);
}
