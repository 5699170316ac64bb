// Properties of the panel as a whole.
#include <algorithm>

#include "heapobjs/Above.h"
#include "heapobjs/FPDCO.h"
#include "heapobjs/Invalidation.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjectProperties.h"
#include "heapobjs/ObjectQueries.h"
#include "heapobjs/ObjectRefArrays.h"
#include "heapobjs/SuperCluster.h"
#include "panel/ControlProperties.h"
#include "panel/WindowAreas.h"
#include "panel/WindowDrawing.h"
#include "panel/WindowState.h"
#include "panes/Pane.h"
#include "panes/PaneHierarchy.h"
#include "panes/PaneObjects.h"
#include "panes/Splitter.h"
#include "qxrt/Errors.h"

// The colour of the panel is that of its first pane.
static uint32_t PaneColor(SuperCluster* panel, PropCall& call) {
    constexpr uint32_t kColorOfPane = 0x18166800;
    Pane* const pane = GetTopLeftPane(panel->heap);
    return pane ? PropertyAs(pane, kColorOfPane, 0, call) : call.Fail(kErrNoPart);
}

// Reads the flag on the panel object, but writes through DeferPanelDrawing, which works on the
// heap.
static uint32_t DefersUpdates(SuperCluster* panel, PropCall& call) {
    if (call.IsRead()) return call.Give((panel->objFlags & kPanelDrawingWaits) != 0);
    DeferPanelDrawing(panel->heap, call.TakeBool());
    return 0;
}

// Lists the panel's own controls in their order, then the subpanels.
static uint32_t Controls(SuperCluster* panel, PropCall& call) {
    std::vector<BasicObject*> found;
    // A panel may have no list at all, which counts as an empty one.
    for (int32_t i = 0; panel->ddoList && i < panel->ddoList->count; i++) {
        BasicObject* const controller = panel->ddoList->At(i);
        // The list holds controllers, while references are given to the controls that belong to
        // them. Other kinds of entries are passed over.
        BasicObject* const control =
            ObjIsKindOf(controller, kFPDCOClass) ? static_cast<FPDCO*>(controller)->ddo : nullptr;
        // Controls inside a cluster or another container have that as their enclosing container,
        // and are left out.
        if (control && GetEnclosingContainer(controller) == panel) found.push_back(control);
    }
    CollectPanelObjects(panel->heap, ListedObjects::kSubPanels, &found);
    return GiveObjRefs(found, call);
}

static uint32_t MenuBar(SuperCluster* panel, PropCall& call) {
    // The answer comes from the computed look of the window, not from the value that was last
    // written.
    if (call.IsRead()) return call.Give((ComputeWindowLook(panel->heap).frame & kFrameMenuBar) != 0);
    ShowMenuBar(panel->heap, call.TakeBool());
    return 0;
}

static uint32_t ObjectsOfPanel(SuperCluster* panel, ListedObjects which, PropCall& call) {
    std::vector<BasicObject*> found;
    CollectPanelObjects(panel->heap, which, &found);
    return GiveObjRefs(found, call);
}
static uint32_t SelectedObjects(SuperCluster* panel, PropCall& call) {
    std::vector<BasicObject*> found;
    // Starts from the heap's current selection instead of going through the panel.
    CollectObjects(HeapExtension(panel->heap)->selection, ListedObjects::kAll, &found, true);
    return GiveObjRefs(found, call);
}
// Runs a walk over the panes of the heap and gives references to what it has gathered in its found
// list, in that order. The type of the walk must offer both Walk and found.
template <class Walk>
static uint32_t FoundByWalk(SuperCluster* panel, PropCall& call) {
    Walk walk;
    walk.Walk(panel->heap);
    return GiveObjRefs({walk.found.begin(), walk.found.end()}, call);
}
static uint32_t KeyFocus(SuperCluster* panel, PropCall& call) {
    BasicObject* const focus = HeapExtension(panel->heap)->keyFocus;
    // Without a focus, a read is answered here with the refnum 0, meaning no object. Writes go on
    // with a null object.
    if (focus || !call.IsRead()) return PropertyOfSubObject(focus, 0, call);
    if (uint32_t* const refnum = call.Refnum()) *refnum = 0;
    return 0;
}

// Ties the number of each property to the function that serves it and to the type of its value.
// One function can serve several rows through its template arguments, as ObjectsOfPanel does for
// decorations and for all objects.
static constexpr PropRow kRows[] = {
    {0x6348800, By<PaneColor>, kPropU32},
    {0x6348801, By<Controls>, kPropAnyType, kPropRefFlags},
    {0x6348802, By<ObjectsOfPanel, ListedObjects::kDecorations>, kPropAnyType, kPropRefFlags},
    {0x6348803, By<ObjectsOfPanel, ListedObjects::kAll>, kPropAnyType, kPropRefFlags},
    {0x6348804, By<SelectedObjects>, kPropAnyType, kPropRefFlags},
    {0x6348805, By<DefersUpdates>, kPropBool, kPropStateFlags},
    {0x6348806, By<FoundByWalk<PaneHWGetAllPanes>>, kPropAnyType, kPropRefFlags},
    {0x6348807, By<FoundByWalk<PaneHWGetAllSplitters>>, kPropAnyType, kPropRefFlags},
    {0x6348808, By<KeyFocus>, kPropGObjectRef, kPropRefFlags},
    {0x6348809, By<MenuBar>, kPropBool},
};
static uint32_t Reorder(SuperCluster* panel, int32_t place, MethodCall&) {
    // The row for Reorder in kMethods spans four numbers, 0x634840B to 0x634840E, as many as there
    // are modes. The two must stay in step, since the index isn't checked here.
    constexpr ReorderMode kModes[] = {kToFront, kToBack, kForward, kBackward};
    return ReorderSelectedObjects(panel->heap, kModes[place]);
}
// Converts a point from the first pane to the last one, or back.
static uint32_t ConvertPoint(SuperCluster* panel, bool back, MethodCall& call) {
    const QXDataPtr in = ParameterOf(call, 1), out = ParameterOf(call, 2);
    // A point is a cluster of exactly two elements, and must have data to read or write.
    const auto isPoint = [](const QXDataPtr& value) {
        return value.data && value.type.IsCluster() && value.ArrayElementCount() == 2;
    };
    PaneHWGetAllPanes panes;
    panes.Walk(panel->heap);
    if (!isPoint(in) || !isPoint(out) || panes.found.empty()) return call.Fail(kErrBadArg);
    // Numbers beyond 16 bits are limited and not cut off: 40000 becomes 32767 instead of turning
    // negative.
    const auto coordinate = [&in](int32_t i) {
        return int16_t(std::clamp(in.Element(i).GetInt32(), -INT16_MAX, INT16_MAX));
    };
    // The cluster has the horizontal coordinate first, but a Point the vertical one, hence the
    // swapped indexes.
    Point p = {coordinate(1), coordinate(0)};
    Pane *const from = back ? panes.found.back() : panes.found.front(), *const to = back ? panes.found.front()
                                                                                         : panes.found.back();
    // Leaves the one pane through global coordinates and enters the other with the opposite steps
    // in reverse order. Each step needs the result of the one before, so they can't be exchanged.
    from->PointToParentCoords(&p);
    from->LocalToGlobal(&p);
    to->GlobalToLocal(&p);
    to->ParentPointToObjCoords(&p);
    out.Element(0).SetInt32(p.h);
    out.Element(1).SetInt32(p.v);
    return 0;
}

// The methods of panels. Those that only editors have answer errors.
static constexpr MethodRow kMethods[] = {
    {0x6348400, 0x6348401, RefuseCall<kErrTypeNotSupported>},
    {0x6348402, 0x634840A, RefuseCall<kErrNotServed>},
    {0x634840B, 0x634840E, By<Reorder>},
    {0x634840F, 0x6348410, By<ConvertPoint>},
    {0x6348411, 0x6348412, RefuseCall<kErrNotSupported>},
    {0x6327400, RefuseCall<kErrNotOfPanels>},
};
// The tables are constexpr, and so are complete before these objects are constructed at the start
// of the program.
static const PropRows gProperties(kPanelRefClass, kRows);
static const MethodRows gMethods(kPanelRefClass, kMethods);
