/*
 * Shows the 3-D scene whose reference is the value of a panel control, and opens its view to
 * programs. The view belongs to the display part, which is looked up through Display() when needed
 * and may be absent. The value travels as a pointer to a reference number: DisplayVal attaches it
 * to the part, and Draw passes it along for drawing. Properties and methods arrive through two
 * tables of ids and mostly end in ScnViewProperty and ScnViewMethod. What changes the look also
 * has to mark the panel, redraw it or allow undo, and that is done here around those calls.
 */
#include "qxscene/SceneGraph.h"

#include <algorithm>

#include "QXManager/ImagePort.h"
#include "QXManager/Port.h"
#include "controls/TextBoxes.h"
#include "execsys/DataSpace.h"
#include "heapobjs/Blinking.h"
#include "heapobjs/DocMods.h"
#include "heapobjs/DoitPaths.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/HeapObjMap.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjTrees.h"
#include "heapobjs/ObjWatcher.h"
#include "heapobjs/ObjectDrawing.h"
#include "heapobjs/ObjectProperties.h"
#include "heapobjs/ObjectQueries.h"
#include "heapobjs/ObjectState.h"
#include "heapobjs/PanelState.h"
#include "heapobjs/PartProperties.h"
#include "heapobjs/ResizeParts.h"
#include "panel/UpdateQueue.h"
#include "qxrt/ImageData.h"
#include "qxscene/SceneAppServer.h"
#include "server/MethodParameters.h"
#include "undo/StateBackup.h"
#include "vi/VI.h"
#include "windows/Windows.h"

static HeapClassRegistration<SceneGraph> gClass(305, "Scene Graph", kDDOClass, "DDO ");

// Null inside a refnum control, where the graph only stands for a type, and also where the part is
// of another class. Callers have to expect it.
SceneGraphDisplayPart* SceneGraph::Display() const {
    Part* const part = owner && owner->IsKindOf(kRefNumClass) ? nullptr : FindPart(this, kScenePart);
    return dynamic_cast<SceneGraphDisplayPart*>(part);
}
// A value counts only if the control's data is exactly four bytes, so that nothing is read past a
// smaller one.
static const uint32_t* RefnumOf(const DDO* control, const void* value) {
    return value && ObjGetTDR(control).DataSize() == sizeof(uint32_t) ? static_cast<const uint32_t*>(value) : nullptr;
}

// A reference whose type it is shows no scene: its area is a plain decoration as long.
uint32_t SceneGraph::Attached() {
    constexpr int32_t kDisplayPartClass = 352;
    constexpr int16_t kArea = 23776;
    const bool isType = ObjIsKindOf(owner, kRefNumClass);
    Part* const old = FindPart(this, kScenePart);
    // Nothing to do when the part already is of the class wanted: a display part for a value,
    // another one for a type.
    if (!old || old->IsKindOf(kDisplayPartClass) != isType) return kErrNone;
    auto* const area = static_cast<Cosmetic*>(NewObject(heap, 0, isType ? int32_t{kCosmeticClass} : kDisplayPartClass));
    if (!area) return kErrNoMemory;
    const Rect place = old->bounds;
    const bool isMade = area->Init({place.top, place.left}, kArea);
    area->owner = this;
    const uint32_t failure = isMade ? area->Size(&place, 0) & kReplyFailed : uint32_t{kErrNoMemory};
    // The new area takes the old one's place only once it is made and sized. The next line
    // disposes of whichever is not in the list then: the new area after a failure, otherwise the
    // old one.
    if (!failure) ObjListReplace(partsList, old, area);
    DisposeObjectTree(failure ? static_cast<BasicObject*>(area) : old);
    return failure;
}

uint32_t SceneGraph::Size(const Rect* r, int32_t changedPart) {
    // When the scene area itself is resized, AdjustMaster works out which part DDO::Size is to be
    // told of.
    return DDO::Size(r, r && changedPart == kScenePart ? AdjustMaster(this, changedPart) : changedPart);
}
uint32_t SceneGraph::Mouse(const ToolRecord& tool, DoitStep at, ActionRecord& record) {
    const uint32_t action = DDO::Mouse(tool, at, record);
    if (!action || record.partID != kScenePart || (tool.kind != kPressTool && tool.kind != kOtherTool)) return action;
    // An enabled control with a scene keeps the action that DDO::Mouse chose. What follows is for
    // a disabled one or one without a display: a press is swallowed, and the other tool is left
    // idle.
    if (Display() && !ObjIsDisabled(this, true)) return action;
    EndAtControl(at, this);
    if (tool.kind == kPressTool) return kSwallowedAction;
    record.cursor = -1;
    return kIdleAction;
}

void SceneGraph::Draw(void* data, int32_t mode) {
    if (ObjIsHidden(this, true) && !gPanelState.drawEverything) return;
    const void* value = data ? data : ShownValueOf(this);
    const int32_t state = ObjBlinkDrawState(this, CheckDrawState(heap, mode));
    SceneGraphDisplayPart* const display = Display();
    ForEachPartFromBack([&](BasicObject* part) {
        if (part->IsHidden() && !gPanelState.drawEverything) return;
        // Other parts are drawn in the blinking or disabled state worked out above. The display
        // gets the reference and the caller's mode instead. Without a display, no part equals the
        // null pointer and all take this way.
        if (part != display) return DrawPart(this, nullptr, part, state);
        display->Draw(const_cast<uint32_t*>(RefnumOf(this, value)), mode);
    });
    // After the parts, so that the marks lie on top of them.
    DrawMarks();
}
uint32_t SceneGraph::DisplayVal(const void*, const void* value, int32_t) {
    SceneGraphDisplayPart* const display = Display();
    if (!display) return 0;
    // Attached even while the control is hidden, so that the view follows the value; only the
    // redrawing below depends on being shown.
    display->Attach(RefnumOf(this, value));
    if (!ObjIsShown(this)) return 0;
    oUpdate(display, 0);  // the scene may be another one behind the same reference
    return kReplyRedrawn;
}
void SceneGraph::DropExternalRefs() {
    constexpr uint32_t kNone = 0;
    SceneGraphDisplayPart* const display = Display();
    // Attaching the number 0 makes the part let go of its scene. Without a stage there is nothing
    // to let go of.
    if (display && display->stage) display->Attach(&kNone);
}

// For programs.

static constexpr uint32_t kMouseMode = 0x50F27404, kDrawMode = 0x50F27405;

// With what the user sees; undo puts the two modes back.
uint32_t SceneGraph::ViewProperty(PropCall& call) {
    SceneGraphDisplayPart* const display = Display();
    SceneView* const view = display ? display->View() : nullptr;
    if (!view) return call.Fail(kErrNoPart);
    const uint32_t id = call.Id();
    // Only writing one of the two modes takes the way with undo. Reading, and the other
    // properties, go straight to the view.
    const bool isKept = !call.IsRead() && (id == kMouseMode || id == kDrawMode);
    // A copy, so that the id can be replaced by the one from call.Id() without changing the
    // caller's entry.
    PropEntry entry = *call.prop;
    entry.id = id;
    if (!isKept) return call.Fail(ScnViewProperty(view, entry));

    const uint32_t own = id == kMouseMode ? SceneView::kMouseMode : SceneView::kDrawMode;
    const uint32_t size = id == kMouseMode ? sizeof(uint16_t) : sizeof(uint32_t);
    VirtualInstrument* const vi = HeapGetVI(heap);
    // Undo may run long after this call, when the graph could be gone or made anew. So the
    // closures keep the VI and the control's UID rather than this, and find the view again each
    // time; without one they do nothing.
    const auto viewOf = [vi, control = int32_t(uid)]() -> SceneView* {
        const HeapObjVector* const objects = vi ? ObjHeapObjMap(vi->GetFPHeap()) : nullptr;
        auto* const its = dynamic_cast<SceneGraph*>(objects && control ? objects->GetObjID(control) : nullptr);
        return its && its->Display() ? its->Display()->View() : nullptr;
    };
    MgErr err = kErrNone;
    ChangeWithBackup(
        vi,
        [=] {
            // Get fills only as many bytes as the mode has, two or four, and the rest stay 0. Set
            // later reads the same bytes from the same place.
            uint32_t mode = 0;
            const ScnLock hold;
            if (SceneView* const its = viewOf()) its->Get(own, &mode, size);
            return mode;
        },
        [=](uint32_t mode) {
            const ScnLock hold;
            if (SceneView* const its = viewOf()) its->Set(own, &mode, size);
        },
        [&] { err = ScnViewProperty(view, entry); });
    if (err) return call.Fail(err);
    // Reached only after success, so a refused mode doesn't mark the panel as changed. The mouse
    // mode shows nothing in the picture; the draw mode does and needs an update.
    SetHeapDocMod(heap, kLooksChanged);
    if (id == kMouseMode) return kReplyLookChanged;
    oUpdate(this, 0);
    return kReplyLookChanged | kReplyRedrawn;
}
static uint32_t AreaPlace(SceneGraph* graph, PropPair which, PropCall& call) {
    const Part* const area = FindPart(graph, kScenePart);
    return area ? GivePair(call, which, area->bounds.left, area->bounds.top) : call.Fail(kErrNoPart);
}
static uint32_t RedrawsWhileTurned(SceneGraph* graph, PropCall& call) {
    constexpr uint32_t kStays = SceneGraphDisplayPart::kStaysWhileTurned;
    SceneGraphDisplayPart* const display = graph->Display();
    if (!display) return call.Fail(kErrNoPart);
    // The flag says the opposite of the property: true to the program means that the bit is clear.
    if (call.IsRead()) return call.Give(!(display->objFlags & kStays));
    display->objFlags = call.TakeBool() ? display->objFlags & ~kStays : display->objFlags | kStays;
    return 0;
}

// A row has one id, or the first and last of a run. ViewProperty thus gets 0x50F27400 to
// 0x50F27401 and 0x50F27403 to 0x50F27405.
static constexpr PropRow kRows[] = {
    {0x50F27400, 0x50F27401, By<&SceneGraph::ViewProperty>, kPropAnyType, kPropStateFlags},
    {0x50F27403, kDrawMode, By<&SceneGraph::ViewProperty>, kPropAnyType, kPropStateFlags},
    {0x50F27406, 0x50F27408, By<PartSizeProperty, kScenePart, 0>, kPropAnyType, kPropStateFlags},
    {0x50F27409, 0x50F2740B, By<AreaPlace>, kPropAnyType, kPropStateFlags | kPropReadOnlyFlag},
    {0x50F2740C, By<RedrawsWhileTurned>, kPropAnyType, kPropStateFlags},
};
static const PropRows gProperties(kSceneDisplayRefClass, kRows);

// As the view has drawn it; or else it is drawn anew.
MgErr SceneGraph::GetImage(MethodCall& call) {
    SceneGraphDisplayPart* const display = Display();
    const PropEntry* const answer = call.count && call.parameters[0].data ? call.parameters : nullptr;
    if (!display || !display->View()) return kErrNoPart;
    // No image is wanted. A missing view has been reported before this, even so.
    if (!answer) return kErrNone;
    if (!IsImageDataType(answer->type)) return kErrBadArg;
    auto* const data = static_cast<ImageData*>(answer->data);
    bool hasOne = false;
    // A picture that the view already has is enough. Only without one, and without an error, is
    // the scene rendered into a pixmap.
    if (const MgErr err = display->GetOwnImage(data, &hasOne); err || hasOne) return err;
    const WSetupScope anyWindow(CurDrawWindow());
    int32_t image = 0;
    if (const MgErr err = ICreatePixmap(gCurWind, &display->bounds, 0, &image, 0)) return err;
    {
        // The port must be closed before the pixmap is read below, hence the inner block.
        const ImagePort port(image);
        display->Render(nullptr);
    }
    const MgErr err = IImageToImageData(image, 24, data);
    // Released whether or not the conversion succeeded; the data holds its own result.
    IRelease(image);
    return err;
}
static uint32_t Redraw(SceneGraph* graph, MethodCall&) {
    // Attaches the present value again, which also updates the display if the control is shown.
    // Without a window there is nothing to redraw.
    if (HeapGetWindow(graph->heap)) graph->DisplayVal(nullptr, ShownValueOf(graph), 0);
    return 0;
}
uint32_t SceneGraph::ViewMethod(MethodCall& call) {
    constexpr uint32_t kGetImage = 0x50F27004, kRender = 0x50F27009;
    const ObjWatcher self(this);
    const bool showsNow = call.id == kGetImage || call.id == kRender;
    if (showsNow) {  // what the program has written last
        VirtualInstrument* const vi = HeapGetVI(heap);
        // Values still waiting in the queue are shown first. This can run code that deletes the
        // control, so the watcher is asked before a member is touched again.
        if (vi && vi->Execution().DataBlock()) ProcessUpdateQueue(vi->Execution().DataBlock()->Header());
        if (!self) return call.Fail(kErrNoObject);
        // Needed when the panel has no window, since the part may then have no scene attached.
        if (SceneGraphDisplayPart* const display = Display()) display->Attach(RefnumOf(this, ShownValueOf(this)));
    }
    MgErr err;
    if (call.id == kGetImage) {
        err = GetImage(call);
    } else {
        SceneGraphDisplayPart* const display = Display();
        MethodRequest request;
        request.id = call.id;
        request.parameters = call.parameters;
        request.count = call.count;
        // The application that owns the reference called upon, or else the one that the general
        // number resolves to. It is held for as long as the method runs.
        const Held<AppRefCore> application = call.objRef ? call.objRef->owner : ResolveQXAppRef(UINT32_MAX);
        err = application ? ScnViewMethod(display ? display->View() : nullptr, *application, request)
                          : MgErr{kErrNoAppRef};
    }
    // The counterpart of attaching above: without a window, the scene isn't kept from one call to
    // the next. The error is already known by then.
    if (showsNow && !HeapGetWindow(heap)) DropExternalRefs();  // nobody sees it
    return call.Fail(err);
}

// Runs of ids as in the table of properties. 0x50F27001 is refused outright, and 0x50F27007
// redraws through the control, not the view.
static constexpr MethodRow kMethods[] = {
    {0x50F27000, By<&SceneGraph::ViewMethod>, kPropAnyType, kPropStateFlags},
    {0x50F27001, RefuseCall<kErrNotSupported>, kPropAnyType, kPropStateFlags},
    {0x50F27002, 0x50F27006, By<&SceneGraph::ViewMethod>, kPropAnyType, kPropStateFlags},
    {0x50F27007, By<Redraw>, kPropAnyType, kPropStateFlags},
    {0x50F27008, 0x50F2700A, By<&SceneGraph::ViewMethod>, kPropAnyType, kPropStateFlags},
};
static const MethodRows gMethods(kSceneDisplayRefClass, kMethods);
