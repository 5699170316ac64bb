/*
 * Shows the front panel of another VI inside the content part of a control, and passes drawing,
 * mouse and other actions on to it. An insertion opens a reference to the VI, opens its panel
 * without a window and ties the panel's heap to this control; removal cuts the tie, restores the
 * panel and releases the reference. The other panel counts as present only while the reference and
 * the tie agree. The shortcut menu, the methods and the end of a program's run lead to the same
 * insertion and removal. Many of these steps can run other code that disposes of the control, so
 * watchers are tested before it is used again.
 */
#include "vicontrols/SubPanel.h"

#include "QXManager/Above.h"
#include "QXManager/Colors.h"
#include "QXManager/ScrollBars.h"
#include "actions/Requests.h"
#include "actions/Tracking.h"
#include "dialogs/FileDialog.h"
#include "heapobjs/Above.h"
#include "heapobjs/Blinking.h"
#include "heapobjs/CoordSystems.h"
#include "heapobjs/DocMods.h"
#include "heapobjs/DragRecord.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/HeapObjSaveTable.h"
#include "heapobjs/KeptObjects.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjWatcher.h"
#include "heapobjs/ObjectProperties.h"
#include "heapobjs/ObjectQueries.h"
#include "heapobjs/ObjectState.h"
#include "heapobjs/PanelState.h"
#include "heapobjs/PartProperties.h"
#include "heapobjs/ResizeParts.h"
#include "heapobjs/Selection.h"
#include "heapobjs/TrackedObject.h"
#include "mgcore/ResourceManager.h"
#include "panel/Above.h"
#include "panel/KeyFocus.h"
#include "panel/ObjectTips.h"
#include "panel/PanelOpening.h"
#include "panel/UpdateQueue.h"
#include "panel/WindowAreas.h"
#include "panelmenus/AppMenus.h"
#include "panelmenus/ShortcutMenus.h"
#include "panes/Pane.h"
#include "panes/PaneHierarchy.h"
#include "panes/PaneSizing.h"
#include "protocols/PanelsByName.h"
#include "protocols/ServedVIs.h"
#include "protocols/ViewedPanels.h"
#include "qxrt/References.h"
#include "server/Above.h"
#include "server/CallVI.h"
#include "server/MethodParameters.h"
#include "server/References.h"
#include "vi/Above.h"
#include "vi/Notifications.h"
#include "vi/VI.h"
#include "vi/VIDisposal.h"
#include "vicontrols/DIdereda.h"
#include "windows/EventQueue.h"
#include "windows/Input.h"

// A VI that is only reserved counts as running here. Insert asks for kVIRuns alone, which is a
// narrower question.
static bool Runs(const VirtualInstrument& vi) {
    return vi.GetExecState() & (kVIRuns | kVIIsReserved | kVIDataSpaceRuns);
}

static HeapClassRegistration<StdSubPanel> gClass(kSubPanelClass, "SubPanelControl", kDDOClass, "DDO ");

static const SaveField kFields[] = {Saved<&StdSubPanel::subPanelFlags>("subPanelFlags", kSaveInt32)};
// Of this class's own fields only the flags are in the table; the reference to the other VI is not
// saved. The fields of DDO follow through its own table.
const HeapObjSaveTable& StdSubPanel::SaveTable() const {
    static const HeapObjSaveTable table(kFields, &DDO::Table());
    return table;
}
MgErr StdSubPanel::EndLoadData(HeapLoad& load) {
    // The flags are saved as one word, so this bit may come back from the file although it tells
    // only of a panel held at that time. Insert and CompleteCopy clear it too.
    subPanelFlags &= ~uint32_t{kHoldsUnseen};
    return DDO::EndLoadData(load);
}
// On a panel, the subpanel lies in a group, which is the answer of this function. A subpanel has no value, and so no
// controller that could lie there.
BasicObject* StdSubPanel::Init(Point place, int16_t templateId) {
    if (!DDO::Init(place, templateId)) return nullptr;
    HideBars();
    constexpr uint32_t kStoredWithSubPanels = 0xC0000;
    auto* const group = static_cast<Grouper*>(NewObject(heap, 0, kGrouperClass));
    if (!group) return nullptr;
    group->objFlags |= kObjNoPopUp | kStoredWithSubPanels;
    group->partsList = NewObjList(heap, 0);
    if (!group->partsList || ObjListInsert(&group->partsList, this, 0)) {
        // Here the control is not in the group's list and its owner is still unchanged, so the
        // group goes alone and the control stays with the caller.
        group->DisposeAll();
        return nullptr;
    }
    owner = group;
    group->Size(nullptr, 0);
    return group;
}

uint32_t SubPanelFlags(const BasicObject* object) {
    // The exact class is compared. A control made of VIs derives from StdSubPanel too, but has
    // another class number and so gives 0.
    return ObjClassId(object) == kSubPanelClass ? static_cast<const StdSubPanel*>(object)->subPanelFlags : 0;
}

VirtualInstrument* SubPanelGetVI(const StdSubPanel* subPanel) {
    // This hold ends with the function. What keeps the VI in memory afterwards is the control's
    // own reference, so a caller that lets the panel go needs a hold of its own, as Insert has.
    const Held<VIRef> ref = ResolveVIRef(subPanel->viRefnum);
    return ref ? ref->TargetVI() : nullptr;
}
ObjectHeap* SubPanelGetVIHeap(const StdSubPanel* subPanel) {
    const VirtualInstrument* const vi = SubPanelGetVI(subPanel);
    ObjectHeap* const panel = vi ? vi->GetFPHeap() : nullptr;
    // Both directions must agree: the control refers to the VI, and the VI's panel names this
    // control as its host. While a panel is being tied or taken out only one of them may be true,
    // and then the answer is null.
    return panel && HeapGetHost(panel) == subPanel ? panel : nullptr;
}
VirtualInstrument* StdSubPanel::GetReferencedVI() {
    return SubPanelGetVI(this);
}

// The place of the other panel.

Rect StdSubPanel::ContentRect() const {
    const Part* const content = FindPart(this, kContentPart);
    // A control without a content part uses its whole bounds.
    return content ? content->bounds : bounds;
}
// Insert sets origin to minus the top left corner of the other panel, so that this corner falls on
// that of the content. With a panel that starts at v 10, h 20 and content at v 50, h 60, origin is
// (-10, -20), and the point (10, 20) becomes (50, 60). ParentPointToObjCoords is the exact
// reverse.
void StdSubPanel::PointToParentCoords(Point* point) {
    const Rect content = ContentRect();
    *point = {int16_t(point->v + origin.v + content.top), int16_t(point->h + origin.h + content.left)};
}
void StdSubPanel::ParentPointToObjCoords(Point* point) {
    const Rect content = ContentRect();
    *point = {int16_t(point->v - origin.v - content.top), int16_t(point->h - origin.h - content.left)};
}
void StdSubPanel::CalcCoordSystemClipRect(BasicObject* child, Rect* clip) {
    DDO::CalcCoordSystemClipRect(this, clip);
    // The control's own parts, such as its frame, may lie outside of the content. Only what
    // belongs to the other panel, or a null child, is cut down to the content as well.
    if (child && IsDirectPart(this, child)) return;
    const Rect content = ContentRect();
    DSectRect(clip, &content, clip);
    ObjOffsetRectByPaneOrigin(this, clip);
}
// The other panel has bars of its own.
void StdSubPanel::HideBars() {
    constexpr int16_t kFrameWidth = 3;
    bool showed = false;
    for (const int32_t id : {kHorizontalBarPart, kVerticalBarPart}) {
        Part* const bar = FindPart(this, id);
        if (!bar || bar->IsHidden()) continue;
        // A bar that is hidden already does not count. When neither bar showed, the content keeps
        // its bounds, so calling this again changes nothing.
        bar->objFlags |= kObjHidden;
        showed = true;
    }
    const Part* const frame = showed ? FindPart(this, kFramePart) : nullptr;
    Part* const content = frame ? FindPart(this, kContentPart) : nullptr;
    if (!content) return;
    // The content takes over the room of the bars: with a frame of {0, 0, 100, 200} it becomes {3,
    // 3, 97, 197}.
    content->bounds = frame->bounds;
    DInsetRect(&content->bounds, kFrameWidth, kFrameWidth);
}
// Gives the other panel the size of the content.
void StdSubPanel::FitPanel() {
    ObjectHeap* const panel = SubPanelGetVIHeap(this);
    if (!panel) return;
    Rect place = ContentRect();
    // A control may be too small to have any content. The other panel then keeps the size it had.
    if (DEmptyRect(&place)) return;
    ObjOffsetRectByPaneOrigin(this, &place);
    SetHeapPanelBounds(panel, place);
}
uint32_t StdSubPanel::Size(const Rect* r, int32_t changedPart) {
    const uint32_t reply = DDO::Size(r, changedPart);
    if (!(reply & kReplyFailed)) FitPanel();
    return reply;
}

// Inserting and removing panels.

namespace {

// Empties the subpanels of programs that end, and tells controls made of VIs of each run.
class RunsOfPrograms final : public INotificationEventHandler {
    static void TellSubPanels(uint64_t its, uint64_t runs, uint64_t isElsewhere, uint64_t) {
        auto* const panel = reinterpret_cast<ObjectHeap*>(its);
        // The heap came as a plain number in a posted event and may be gone by now, so it is
        // tested before anything else. A program elsewhere may have started again since the event
        // was posted; its subpanels are then left alone.
        if (!IsValidObjHeap(panel) || (isElsewhere && Runs(*HeapGetVI(panel)))) return;
        std::vector<KeptObject> filled;  // kept objects, as removing one panel may remove others
        BroadcastCall(panel, [&](BasicObject* object) {
            const int32_t classId = ObjClassId(object);
            // Subpanels hear only of the end of a run, controls made of VIs of both start and end,
            // but not for programs elsewhere.
            const bool hears = classId == kSubPanelClass ? !runs : classId == kDIderedaClass && !isElsewhere;
            if (hears && static_cast<StdSubPanel*>(object)->viRefnum) filled.emplace_back(object);
        });
        for (const KeptObject& kept : filled)
            if (BasicObject* const subPanel = kept.Get()) subPanel->SetRunMode(runs ? 1 : 0);
    }
    // Posted, since the program is only about to end. The next run's own requests come after this one.
    void HandleEvent(const NotificationEvent& event) override {
        ObjectHeap* const panel = event.vi ? event.vi->GetFPHeap() : nullptr;
        // Of programs elsewhere only the state is known.
        const bool isElsewhere = event.kind == kVIExecStateIsChanged;
        // Local VIs are told about through the other three kinds of event, so for them the general
        // change of state is passed over.
        if (!panel || (isElsewhere && !(event.vi->flags7 & vi7ShowsRemoteVI))) return;
        const bool runs = Runs(*event.vi);
        // The event must fit the state. A reservation is passed on if the VI now runs, and the
        // other kinds if it does not: when kVIExecStateClearReserved arrives while the VI still
        // runs, true is compared with false and nothing is posted.
        if (runs == (event.kind == kVIExecStateReserved))
            PostUserProcEvent(TellSubPanels, reinterpret_cast<uintptr_t>(panel), runs, isElsewhere, 0);
    }
};
void FollowRuns() {
    static constexpr NotificationKind kKinds[] = {kVIExecStateSetVIIdle, kVIExecStateClearReserved,
                                                  kVIExecStateReserved, kVIExecStateIsChanged};
    // Static, so that the first insertion makes the one notifier and later calls do nothing.
    [[maybe_unused]] static const MagicCookie notifier = CreateNotifier(std::make_shared<RunsOfPrograms>(), kKinds);
}

}  // namespace

static MgErr CheckInsertion(const StdSubPanel* subPanel, const VirtualInstrument& vi) {
    // Goes from this control outwards through the panels that show it. If a subpanel of A shows B,
    // then a subpanel of B can take neither B nor A, since a panel would end up inside itself.
    for (const BasicObject* host = subPanel; host; host = HeapGetHost(host->heap))
        if (HeapGetVI(host->heap) == &vi) return kErrRecursiveReference;
    if (vi.GetKind() == kPxCalleeVI || vi.GetKind() == kPxCallerVI) return kErrHasNoPanel;
    if (vi.GetKind() == kControlVI) return kErrIsControl;
    ObjectHeap* const panel = vi.GetFPHeap();
    // A panel that is not loaded cannot be shown anywhere, so there is nothing more to check.
    if (!panel) return kErrNone;
    BasicObject* const host = HeapGetHost(panel);
    if (!host) return HeapGetWindow(panel) ? kErrIsInWindow : MgErr{kErrNone};
    // A panel that already has a host is refused when it has a window, when the outermost panel
    // has remote clients, or when the host is not a plain subpanel. Otherwise the old host gives
    // it up, so this check can change other controls and run their code; Insert therefore looks at
    // its watcher again afterwards.
    const bool isSeen = HeapGetWindow(panel) || VIHasRemoteClients(HeapGetVI(HeapGetTop(panel)));
    if (isSeen || ObjClassId(host) != kSubPanelClass) return kErrIsInSubPanel;
    static_cast<StdSubPanel*>(host)->Remove();  // a dialog of an earlier call, which is closed, gives it away
    return kErrNone;
}

MgErr StdSubPanel::Insert(VirtualInstrument& vi, bool ownClone) {
    if (SubPanelGetVI(this) == &vi && SubPanelGetVIHeap(this)) return kErrNone;
    // Remove releases this control's reference, which may be the last one to this same VI. The
    // hold keeps vi valid until the end.
    const VIHold hold(vi);
    const ObjWatcher self(this);
    // The old panel goes before the new VI is checked, so an insertion that is refused leaves the
    // control empty.
    Remove();
    if (!self) return kErrSubPanelIsEmpty;
    if (const MgErr err = ownClone ? MgErr{kErrNone} : CheckInsertion(this, vi)) return err;
    if (!self) return kErrSubPanelIsEmpty;
    OpenRequest request;
    request.open = kOpenTrusted | kOpenAnyVI | kOpenInternal | (ownClone ? kOpenReserve | kOpenLoadsPanel : 0u);
    if (const MgErr err = OpenVIRefCore(vi, request)) return err;
    // From here on the control owns the reference, and LetGo gives it back after a failure. If the
    // control itself has gone, Dispose has already done so. What follows works with shown, since
    // with ownClone the reference may lead to another VI than vi.
    viRefnum = request.ref->refnum;
    VirtualInstrument& shown = *request.ref->TargetVI();
    FollowRuns();
    PanelOpenOptions options;
    options.show = options.openWindow = false;
    ObjectHeap* const panel = OpenFrontPanel(&shown, options) ? shown.GetFPHeap() : nullptr;
    if (!self) return kErrSubPanelIsEmpty;
    // The tie is made of the heap and the control's uid, so a control with uid 0 can have no
    // guest.
    if (!panel || !uid || HeapSetParentHeapAndObjID(panel, heap, uid)) {
        LetGo();
        return kErrSubPanelIsEmpty;
    }
    // Size, origin and bars are noted before the steps below change them; RestorePanel works from
    // these values.
    savedBounds = HeapExtension(panel)->pBounds;
    origin = {int16_t(-savedBounds.top), int16_t(-savedBounds.left)};
    subPanelFlags &= ~uint32_t{kHoldsUnseen | kHadVerticalBar | kHadHorizontalBar};
    if (const Pane* const pane = GetHeapRootPane(panel)) {
        savedOrigin = pane->origin;
        if (PaneBarThickness(pane, true)) subPanelFlags |= kHadVerticalBar;
        if (PaneBarThickness(pane, false)) subPanelFlags |= kHadHorizontalBar;
    }
    AskForNamesAgain(panel);
    if (!(shown.GetExecState() & kVIRuns)) ShowPagesOfValues(panel);
    // The control hides its own bars first, as this can enlarge the content, whose size FitPanel
    // then gives to the other panel.
    HideBars();
    UpdatePanelScrollbars(panel);
    if (self) FitPanel();
    if (self && SubPanelGetVIHeap(this) == panel) PanelMayBlink(panel);
    if (self) oUpdate(this, 0);
    if (self) FollowProgram(shown);
    // Any step since the tie may have disposed of the control or put another panel in its place,
    // which is why the tests are repeated. The insertion has worked by then, so the answer is
    // kErrNone even so.
    if (self && SubPanelGetVIHeap(this) == panel) ShowFacades(panel);
    return kErrNone;
}

// Gives the panel its old size back, so that its window shows as much of it as before.
static void RestorePanel(ObjectHeap* panel, const StdSubPanel& host) {
    Rect place = host.savedBounds;
    Pane* const pane = GetHeapRootPane(panel);
    if (pane) {
        // The difference between the bar's thickness now and then. If bars are 16 thick and the
        // panel had no vertical bar but has one now, the right side moves out by 16 and the
        // visible width stays the same; if it had one and has none now, the side moves in by 16.
        const auto change = [&](bool vertical, uint32_t had) {
            const int32_t usual = vertical ? gScrollBarSizes.h : gScrollBarSizes.v;
            return PaneBarThickness(pane, vertical) - (host.subPanelFlags & had ? usual : 0);
        };
        place.right = PinnedAdd16(place.right, change(true, StdSubPanel::kHadVerticalBar));
        place.bottom = PinnedAdd16(place.bottom, change(false, StdSubPanel::kHadHorizontalBar));
    }
    const ObjWatcher lives(HeapExtension(panel));
    if (!DEmptyRect(&place)) SetHeapPanelBounds(panel, place);
    // Setting the bounds may end the panel or change its panes, so the old origin is given back
    // only to a pane that is still the root.
    if (lives && pane && GetHeapRootPane(panel) == pane) SetPaneOrigin(pane, host.savedOrigin);
}
static void TakeOut(ObjectHeap* panel, VirtualInstrument& vi, const StdSubPanel& host) {
    const ObjWatcher lives(HeapExtension(panel));
    const BasicObject* const tracked = GetTrackedObj();
    // Tracking must not go on with an object of a panel that is about to lose its host.
    if (tracked && tracked->heap == panel) SetTrackedObj(nullptr);
    // The tie is cut before the size is restored. SubPanelGetVIHeap of the host gives null from
    // here on, so a resize or redraw of the host no longer reaches this panel.
    HeapSetParentHeapAndObjID(panel, nullptr, 0);
    EndTextTip();
    EndTipWithoutWindow();
    RestorePanel(panel, host);
    if (!lives) return;
    ClearKeyFocus(panel);
    EmptyHeapSelection(panel);
    StopFollowingProgram(vi);
    if (lives) TellObjectsOfClosing(panel);
}
// Removes the other panel. This control's own panel may be going, so it must not be used here.
void StdSubPanel::LetGo() {
    // VI and panel are both found through viRefnum, so they are looked up before it is cleared. It
    // is cleared before anything else happens, so that a Remove or Dispose that comes in meanwhile
    // finds nothing left to do and the reference is released once.
    VirtualInstrument* const vi = SubPanelGetVI(this);
    ObjectHeap* const panel = SubPanelGetVIHeap(this);
    const uint32_t held = std::exchange(viRefnum, 0);
    if (vi && vi->flags7 & vi7ShowsRemoteVI) ViewedPanelLeavesSubPanel(*vi);
    if (panel) TakeOut(panel, *vi, *this);
    if (const Held<VIRef> ref = ResolveVIRef(held)) AbortVIRefCall(*ref);  // a facade may wait for its user
    StatVIRefRelease(held);  // only this control could release it; the VI leaves memory unless others need it
}
void StdSubPanel::Remove() {
    // An empty control returns here without a redraw.
    if (!viRefnum) return;
    const ObjWatcher self(this);
    EndTrackingIn(this);  // a button that is held goes back
    if (!self) return;
    // What the user has typed there is taken over. Who types elsewhere goes on.
    ObjectHeap* const panel = FocusOf(heap) == this ? SubPanelGetVIHeap(this) : nullptr;
    // This comes before LetGo, while the edited object still belongs to a panel that is tied to
    // the control.
    if (panel) FinishKeyFocusEdit(panel);
    if (!self) return;
    LetGo();
    if (self) oUpdate(this, 0);
}
MgErr StdSubPanel::Dispose(int32_t mode) {
    // Goes straight to LetGo, without the steps in Remove that end tracking and edits and redraw
    // this control, because its own panel may be on its way out.
    if (viRefnum) LetGo();
    return DDO::Dispose(mode);
}
uint32_t StdSubPanel::Message(int32_t code, ObjMessage& message) {
    ObjectHeap* const panel = code == kPanelClosesMessage ? SubPanelGetVIHeap(this) : nullptr;
    // The objects in the other panel are out of sight as soon as the panel around them closes,
    // although their own panel stays open.
    if (panel) TellObjectsOfClosing(panel);
    return DDO::Message(code, message);
}
MgErr StdSubPanel::CompleteCopy(BasicObject* source, int32_t mode) {
    // The copied number belongs to the source. If the copy kept it, both controls would release
    // the same reference.
    viRefnum = 0;
    origin = {};
    subPanelFlags &= ~uint32_t{kHoldsUnseen};
    return DDO::CompleteCopy(source, mode);
}
uint32_t StdSubPanel::SetRunMode(int32_t mode) {
    // Only mode 0, the end of a run, empties a subpanel. The class for controls made of VIs has
    // its own version, which hears of the start as well.
    if (mode || !viRefnum) return 0;
    const ObjWatcher self(this);
    Remove();
    if (VirtualInstrument* const own = self ? HeapGetVI(heap) : nullptr) FPServerUpdateSubPanels(*own);
    return 0;
}

// Drawing.

void StdSubPanel::Draw(void* data, int32_t mode) {
    if (ObjIsHidden(this, true) && !gPanelState.drawEverything) return;
    // The control's own parts are drawn first, so the other panel lies on top of them.
    DDO::Draw(data, mode);
    ObjectHeap* const panel = SubPanelGetVIHeap(this);
    BasicObject* const root = panel ? HeapExtension(panel)->root : nullptr;
    if (!root) return;
    const ObjCoordSystemInsideScope port(this);
    // A transparent control skips the background, and what has been drawn beneath stays visible
    // between the objects of the other panel.
    if (!(subPanelFlags & kTransparent)) {
        Rect place = ContentRect();
        ObjOffsetRectByPaneOrigin(this, &place);
        root->PaintBackground(place, kNoColor, false);
    }
    root->Draw(nullptr, mode);
}
uint32_t StdSubPanel::DisplayVal(const void*, const void*, int32_t) {
    // The values are ignored, as a subpanel has none; the request only leads to a redraw.
    oUpdate(this, 0);
    return kReplyRedrawn;
}

// The mouse and other actions. The path has two steps for this control: one to itself, and one into the other panel.

uint32_t StdSubPanel::Mouse(const ToolRecord& tool, DoitStep at, ActionRecord& record) {
    ObjectHeap* const panel = SubPanelGetVIHeap(this);
    BasicObject* const root = panel ? HeapExtension(panel)->root : nullptr;
    const Rect content = ContentRect();
    const bool isIdle = tool.kind & 1;  // what is disabled still has its tips
    // The path needs room for two steps, hence the look at the one after. While the control's
    // panel takes all input, a click is meant for the control itself and does not go inside. The
    // same holds outside the content and for a VI that is controlled from elsewhere.
    const bool isInside = root && at && at.Peek() && !ObjIsHidden(this, true) && !HeapTakesAllInput(heap) &&
                          (isIdle || !ObjIsDisabled(this, true)) && DPtInRect(PackPoint(tool.where), &content) &&
                          !IsControlledElsewhere(HeapGetVI(panel));
    if (!isInside) return DDO::Mouse(tool, at, record);
    EndAtControl(at, this);
    const DoitStep into = at.Next();
    // The step carries the address of the panel as its index. Doit compares it with the panel that
    // is there when the action is carried out.
    InitDoitRec(into, this, FourCC("SUBP"), kInnerElement, reinterpret_cast<int64_t>(panel));
    ToolRecord inner = tool;
    ParentPointToObjCoords(&inner.where);
    // The conversion changes the record for the other panel. The copy lets the control start
    // afresh if it has to deal with the mouse itself.
    const ActionRecord before = record;
    ConvertArgsFromParent(this, nullptr, tool.kind == kOtherTool ? kIdleAction : kNoAction, record);
    const ObjWatcher self(this);
    uint32_t action = root->Mouse(inner, into.Next(), record);
    if (!self) return kSwallowedAction;
    // A click beside the objects still belongs to the other panel.
    if (!action && tool.kind == kPressTool) action = kSwallowedAction;
    // A press beside the objects has become kSwallowedAction above and stays inside. A mere
    // movement there gives 0, so the control answers, for example with its own tip. A click for
    // the menu goes to the control only if kHasOwnMenu is set.
    if (!action || (action == kPopUpAction && subPanelFlags & kHasOwnMenu)) {
        record = before;
        return DDO::Mouse(tool, at, record);
    }
    ConvertArgsToParent(this, &inner, action, record);
    return action;
}

// Sends the action to the other panel as a request of its own, since its VI knows nothing of this one.
uint32_t StdSubPanel::Doit(DoitStep at, uint32_t action, ActionRecord& record) {
    // Only these bits mean something to the caller. Others, such as a changed look, concern
    // objects of the other panel and would be taken for changes to this control.
    constexpr uint32_t kForPanel = kReplyTrackOn | kReplyStartDrag | kReplyFailed | kReplyKeyUsed | kReplyNotTaken;
    const DoitStep into = at ? at.Peek() : at;
    if (!into || at->part != kObjectItself || into->kind != FourCC("SUBP")) return DDO::Doit(at, action, record);
    ObjectHeap* const panel = SubPanelGetVIHeap(this);
    // The panel may have been exchanged since Mouse made the path. The address in the step is only
    // compared and never followed, so an old path ends here without effect.
    if (!panel || into->index != reinterpret_cast<int64_t>(panel)) return 0;
    // Keys may do no more than the mouse. But a program may choose who gets them once the panel shows.
    const bool isChoice = action == kEventAction && record.event.input.virtualKey == vkAttrFocus;
    if (!isChoice && !CanOperateForAction(this, action, record)) return kReplyNotTaken;
    const ObjWatcher self(this);
    ConvertArgsFromParent(this, nullptr, action, record);
    ObjectHeap* const outer = std::exchange(record.heap, panel);
    // When an object of that panel takes the focus, an edit may end in another one: this belongs to the same action.
    const uint32_t reply = HeapDoitWithin(panel, into.Peek(), action, record);
    // The record belongs to the caller, so its heap is put back even if the control has gone.
    // Converting the rest needs the control and depends on the watcher.
    record.heap = outer;
    if (self) ConvertArgsToParent(this, nullptr, action, record);
    return reply & kForPanel;
}

uint32_t StdSubPanel::ToggleFlag(uint32_t flag) {
    // The flag is turned over whatever it was, so a caller that wants a certain state has to
    // compare first, as FlagProperty does.
    subPanelFlags ^= flag;
    SetHeapDocMod(heap, kLooksChanged);
    oUpdate(this, 0);
    return kReplyLookChanged | kReplyRedrawn;
}

// The menu while the control's panel is edited.

uint32_t StdSubPanel::ChooseVI() {
    constexpr int32_t kTexts = 19011, kPrompt = 1;
    const ObjWatcher self(this);
    FileDialogRequest dialog;
    dialog.prompt = GetAppIndString(kTexts, kPrompt);
    dialog.filters = kNewVIFilters;
    PathRef chosen;
    const Held<AppRefCore> application = ResolveQXAppRef(QXContextGetThisAppRefnum(ContextOfVI(HeapGetVI(heap))));
    // Other things can happen while the dialog is open, so the control is tested after it. A
    // cancelled dialog ends here too, without a message.
    if (!application || FileDialogSinglePath(dialog, &chosen) || !self) return 0;
    OpenRequest request;
    request.open = kOpenTrusted | kOpenShowDialogs;
    MgErr err = application->OpenVIRefByPath(AutoPath(chosen), request);
    if (!err && self) err = Insert(*request.ref->TargetVI());
    // Insert has opened a reference of its own, so this one is released whether the insertion
    // worked or not.
    if (request.ref) VIRefRelease(request.ref->refnum);
    if (err) ErrDialog(err, &chosen);
    return err ? 0 : uint32_t{kReplyLookChanged};
}
uint32_t StdSubPanel::InternalPopUp(ActionRecord& record) {
    constexpr int32_t kInsertItem = 539, kRemoveItem = 540, kVIItem = 541, kFrameItem = 542, kTransparentItem = 543,
                      kOwnMenuItem = 581, kVisibleItemsItem = 191;
    record.popUp.section++;
    if (!HeapTakesAllInput(heap)) return 0;
    // The function is called both to build the menu and to carry out the choice; the item numbers
    // connect the two.
    if (BuildsShortcutMenu(record)) {
        AddShortcutSeparator(record);
        {
            // The submenu is open for as long as this object lives, so the braces decide which
            // items go into it.
            const ShortcutSubmenu parts(record, kVisibleItemsItem, kVisibleItemsMenu);
            AddShortcutItem(record, kFrameItem, true, !PartIsHidden(this, kFramePart));
        }
        {
            const ShortcutSubmenu its(record, kVIItem, kObjectMenu);
            AddShortcutItem(record, kInsertItem);
            AddShortcutItem(record, kRemoveItem, viRefnum);
        }
        AddShortcutItem(record, kTransparentItem, true, subPanelFlags & kTransparent);
        AddShortcutItem(record, kOwnMenuItem, true, subPanelFlags & kHasOwnMenu);
        return 0;
    }
    switch (ChosenShortcutItem(record)) {
        case kInsertItem:
            return ChooseVI();
        case kRemoveItem:
            Remove();
            return kReplyRedrawn;
        case kFrameItem:
            // The present state is handed over as the wanted one: a hidden frame is to be shown, a
            // visible one hidden.
            if (ShowHidePart(this, kFramePart, PartIsHidden(this, kFramePart))) SetHeapDocMod(heap, kPartRestyled);
            return kReplyLookChanged;
        case kTransparentItem:
            return ToggleFlag(kTransparent);
        case kOwnMenuItem:
            return ToggleFlag(kHasOwnMenu);
        default:
            return 0;
    }
}

// Properties and methods.

uint32_t StdSubPanel::FlagProperty(uint32_t flag, PropCall& call) {
    if (call.IsRead()) return call.Give((subPanelFlags & flag) != 0);
    // Writing the value that is already there answers 0, without a redraw or a mark that the panel
    // has changed.
    return call.TakeBool() == ((subPanelFlags & flag) != 0) ? 0 : ToggleFlag(flag);
}
static uint32_t No(StdSubPanel*, PropCall& call) {  // writing is ignored
    return call.IsRead() ? call.Give(false) : 0;
}
static uint32_t Nothing(StdSubPanel*, PropCall&) {
    return 0;
}
static uint32_t BarShows(StdSubPanel* control, int32_t bar, PropCall& call) {
    // Writing is ignored. Init and Insert hide both bars, so the answer after them is false.
    return call.IsRead() ? call.Give(!PartIsHidden(control, bar)) : 0;
}
static uint32_t Reference(StdSubPanel* control, PropCall& call) {
    // An empty control gives 0.
    return call.Give(int32_t(control->viRefnum));
}

static constexpr uint32_t kReadLook = kPropLookFlags | kPropReadOnlyFlag;
// Each row binds a property number to what answers it. A template argument selects the flag, part
// or colour, so one function can serve several rows, while Refuse answers with a fixed error.
static constexpr PropRow kRows[] = {
    {0x72584000, By<No>, kPropBool},
    {0x72584002, By<&StdSubPanel::FlagProperty, StdSubPanel::kTransparent>, kPropBool},
    {0x72584003, By<PartColorsProperty, kContentPart, 0, kWholePair>},
    {0x72584004, By<PartColorsProperty, kContentPart, 0, kFirstOfPair>, kPropU32},
    {0x72584005, By<PartColorsProperty, kContentPart, 0, kSecondOfPair>, kPropU32},
    {0x72584006, By<BarShows, kHorizontalBarPart>, kPropBool},
    {0x72584007, By<BarShows, kVerticalBarPart>, kPropBool},
    {0x72584008, By<&StdSubPanel::FlagProperty, StdSubPanel::kHasOwnMenu>, kPropBool},
    {0x72584009, By<Nothing>, kPropAnyType, kReadLook},
    {0x7258400B, By<&StdSubPanel::FlagProperty, StdSubPanel::kEditsInPlace>, kPropBool},
    {0x7258400E, By<&StdSubPanel::FlagProperty, StdSubPanel::kOption80>, kPropBool},
    {0x7258400F, By<Reference>, kPropU32, kReadLook},
    // Properties of values, which other controls have.
    {0x6332007, By<No>, kPropBool},
    {0x6332008, Refuse<kErrControlKind>, kPropBool},
    {0x633200A, Refuse<kErrControlKind>},
    {0x633200D, By<No>, kPropVariant, kPropRefFlags | kPropReadOnlyFlag},
    {0x6332012, By<Nothing>, kPropAnyType, kPropRefFlags | kPropReadOnlyFlag},
    {0x6332013, Refuse<kErrControlKind>, kPropAnyType, kPropRefFlags},
    {0x6332020, Refuse<kErrControlKind>, kPropBool, kPropStateFlags},
    {0x6332023, Refuse<kErrNoObjectProperty>, kPropVariant, kPropRefFlags | kPropReadOnlyFlag},
    {0x6332024, Refuse<kErrNoObjectProperty>, kPropAnyType, kPropRefFlags | kPropReadOnlyFlag},
    {0x6332041, Refuse<kErrNoObjectProperty>, kPropVariant, kPropRefFlags | kPropReadOnlyFlag},
};
static const PropRows gProperties(kSubPanelRefClass, kRows);

bool StdSubPanel::IsOfIdleVI() const {
    const VirtualInstrument* const own = HeapGetVI(heap);
    // A heap without a VI does not count as idle. Both insertion methods ask this first; the
    // insertion from the shortcut menu does not, since it takes place while the panel is edited.
    return own && !Runs(*own);
}
// The request may go on after this has returned.
uint32_t StdSubPanel::InsertFromElsewhereMethod(MethodCall& call) {
    if (IsOfIdleVI()) return call.Fail(kErrSubPanelIsIdle);
    if (!call.request) return call.Fail(kErrNotSupported);
    const MethodParameters given(*call.request);
    // The parameters are not read in their order: 1 and 3 are texts, and 2 is the port, for which
    // there is a usual value.
    const PanelElsewhere panel{given.Text(1), given.Text(3), given.Number(2, PanelElsewhere::kUsualPort)};
    return call.Fail(FPRequestRemotePanel(panel, true, call.request->pending, this));
}
uint32_t StdSubPanel::InsertMethod(MethodCall& call) {
    if (IsOfIdleVI()) return call.Fail(kErrSubPanelIsIdle);
    // The count includes entry 0, which is not read here. A count of 2 thus means that only the VI
    // reference was given.
    if (call.count < 2 || call.count > 4 || !call.parameters[1].data) return call.Fail(kErrBadArg);
    const Held<VIRef> ref = ResolveVIRef(*static_cast<const uint32_t*>(call.parameters[1].data));
    VirtualInstrument* const vi = ref && ref->IsOpen() ? ref->TargetVI() : nullptr;
    if (!vi) return call.Fail(kErrNoVIRef);
    const ObjWatcher self(this);
    const MgErr err = Insert(*vi);
    if (!err) return kReplyRedrawn;
    // The viewers are told of a removal instead, with entry 0 as its only parameter.
    MethodRequest removal;  // the panel that was here has gone all the same
    removal.id = kRemove;
    removal.parameters = call.parameters;
    removal.count = 1;
    if (self && call.objRef) TellViewersOfMethod(*call.objRef, removal);
    return call.Fail(err);
}
uint32_t StdSubPanel::RemoveMethod(MethodCall&) {
    Remove();
    return kReplyRedrawn;
}

// Of these methods only the removal is also marked for viewers, which is what InsertMethod relies
// on when an insertion fails.
static constexpr uint32_t kMethodFlags = kPropLookFlags | kMethodWithoutUndo;
static constexpr MethodRow kMethods[] = {
    {StdSubPanel::kInsert, By<&StdSubPanel::InsertMethod>, kPropNoData, kMethodFlags},
    {StdSubPanel::kRemove, By<&StdSubPanel::RemoveMethod>, kPropNoData, kMethodFlags | kMethodForViewers},
    {0x72583C02, RefuseCall<kErrNotByPrograms>, kPropNoData, kMethodFlags},
    {0x72583C03, By<&StdSubPanel::InsertFromElsewhereMethod>, kPropNoData, kMethodFlags},
    {0x6331C00, RefuseCall<kErrControlKind>},
    {0x6331C02, RefuseCall<kErrControlKind>},
};
static const MethodRows gMethods(kSubPanelRefClass, kMethods);
