// Properties of the panel as a whole.
#include "execsys/DataSpace.h"
#include "heapobjs/Above.h"
#include "heapobjs/FPDCO.h"
#include "heapobjs/Invalidation.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjWatcher.h"
#include "heapobjs/ObjectProperties.h"
#include "heapobjs/ObjectQueries.h"
#include "heapobjs/ObjectRefArrays.h"
#include "heapobjs/SuperCluster.h"
#include "panel/ControlProperties.h"
#include "panel/UpdateQueue.h"
#include "panel/WindowAreas.h"
#include "panel/WindowState.h"
#include "panes/Pane.h"
#include "panes/PaneHierarchy.h"
#include "panes/Splitter.h"
#include "qxrt/Errors.h"

enum Id : uint32_t {
    kPaneColor = 0x6348800,
    kControls,
    kDecorationsOfPanel,
    kObjects,
    kListedObjects,
    kDefersUpdates,
    kPanes,
    kSplitters,
    kKeyFocus,
    kMenuBar,
};
static constexpr int32_t kPanelClassId = 31;
static constexpr PropRow kRows[] = {
    {kPaneColor, kPaneColor, kPropU32, kPropLookFlags},
    {kControls, kListedObjects, kPropAnyType, kPropRefFlags},
    {kDefersUpdates, kDefersUpdates, kPropBool, kPropStateFlags},
    {kPanes, kSplitters, kPropAnyType, kPropRefFlags},
    {kKeyFocus, kKeyFocus, kPropGObjectRef, kPropRefFlags},
    {kMenuBar, kMenuBar, kPropBool, kPropLookFlags},
};
static const PropRows gProperties(kPanelClassId, kRows);

// The first pane has it.
static uint32_t PaneColorProperty(const BasicObject* panel, PropCall& call) {
    constexpr uint32_t kColorOfPane = 0x18166800;
    Pane* const pane = GetTopLeftPane(panel->heap);
    if (!pane) return call.Fail(kErrNoPart);
    call.SetId(kColorOfPane);
    const uint32_t reply = pane->Property(call);
    call.SetId(kPaneColor);
    return reply;
}

static uint32_t DeferProperty(BasicObject* panel, PropCall& call) {
    constexpr uint32_t bit = 0x4000000;  // see PanelDrawingSuspended
    if (call.IsRead()) return call.Give((panel->objFlags & bit) != 0);
    const bool defers = call.TakeBool();
    if (defers == bool(panel->objFlags & bit)) return 0;
    const ObjWatcher lives(panel);
    if (DataSpace* const program = GetPanelDataSpace(panel->heap)) ProcessUpdateQueue(program->Header());
    if (!lives) return 0;
    const WindHandle window = HeapGetWindow(HeapGetTop(panel->heap));
    if (defers && window) WUpdate(window);  // what is new already
    if (!lives) return 0;
    panel->objFlags ^= bit;
    if (!defers) {
        InvalObj(panel->heap, nullptr);
        if (window) WUpdate(window);
    }
    return 0;
}

// Those of the panel itself, in their order, then what shows other panels.
static uint32_t ControlsProperty(const SuperCluster* panel, PropCall& call) {
    std::vector<BasicObject*> found;
    for (int32_t i = 0; panel->ddoList && i < panel->ddoList->count; i++) {
        BasicObject* const controller = panel->ddoList->At(i);
        BasicObject* const control =
            ObjIsKindOf(controller, kFPDCOClass) ? static_cast<FPDCO*>(controller)->ddo : nullptr;
        if (control && GetEnclosingContainer(controller) == panel) found.push_back(control);
    }
    CollectPanelObjects(panel->heap, ListedObjects::kSubPanels, &found);
    return GiveObjRefs(found, call);
}

static uint32_t MenuBarProperty(const BasicObject* panel, PropCall& call) {
    if (call.IsRead()) return call.Give((HeapExtension(panel->heap)->winFlags & kFrameMenuBar) != 0);
    ShowMenuBar(panel->heap, call.TakeBool());
    return 0;
}

uint32_t HandlePanelProperty(BasicObject* object, PropCall& call) {
    const uint32_t id = call.Id();
    if (id < kPaneColor || id > kMenuBar || !ObjIsKindOf(object, kFrontPanelClass))
        return HandleObjectProperty(object, call);
    std::vector<BasicObject*> found;
    switch (id) {
        case kPaneColor:
            return PaneColorProperty(object, call);
        case kControls:
            return ControlsProperty(static_cast<SuperCluster*>(object), call);
        case kDecorationsOfPanel:
            CollectPanelObjects(object->heap, ListedObjects::kDecorations, &found);
            return GiveObjRefs(found, call);
        case kObjects:
            CollectPanelObjects(object->heap, ListedObjects::kAll, &found);
            return GiveObjRefs(found, call);
        case kListedObjects:
            CollectObjects(HeapExtension(object->heap)->selection, ListedObjects::kAll, &found, true);
            return GiveObjRefs(found, call);
        case kDefersUpdates:
            return DeferProperty(object, call);
        case kPanes: {
            PaneHWGetAllPanes panes;
            panes.Walk(object->heap);
            return GiveObjRefs({panes.found.begin(), panes.found.end()}, call);
        }
        case kSplitters: {
            PaneHWGetAllSplitters splitters;
            splitters.Walk(object->heap);
            return GiveObjRefs({splitters.found.begin(), splitters.found.end()}, call);
        }
        case kKeyFocus: {
            BasicObject* const focus = HeapExtension(object->heap)->keyFocus;
            if (focus || !call.IsRead()) return PropertyOfSubObject(focus, 0, call);
            if (uint32_t* const refnum = call.Refnum()) *refnum = 0;
            return 0;
        }
        default:
            return MenuBarProperty(object, call);
    }
}
