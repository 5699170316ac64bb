/*
 * Implements the panel as a cluster with two structures: ddoList holds the controllers of its
 * values, and paneHierarchy the objects that are shown. Adopt can enter an object in either or
 * both. Mouse records in a path step whether the pane or the panel itself is meant, and Doit later
 * follows such a step. Size stores the bounds in the heap's extension, where GetRect finds them.
 * Calls into the panes and controls can end with the panel deleted, so an ObjWatcher is asked
 * before members are used again.
 */
#include "heapobjs/SuperCluster.h"

#include "heapobjs/Above.h"
#include "heapobjs/Actions.h"
#include "heapobjs/Adoption.h"
#include "heapobjs/ConnectorPane.h"
#include "heapobjs/CoordSystems.h"
#include "heapobjs/DocMods.h"
#include "heapobjs/DoitPaths.h"
#include "heapobjs/EventContexts.h"
#include "heapobjs/FPDCO.h"
#include "heapobjs/HeapObjSaveTable.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjTrees.h"
#include "heapobjs/ObjWatcher.h"
#include "heapobjs/ObjectQueries.h"
#include "heapobjs/OwnerReplies.h"
#include "heapobjs/PropCall.h"
#include "heapobjs/ResizeParts.h"
#include "mgcore/Settings.h"
#include "panes/PaneHierarchy.h"
#include "panes/PaneObjects.h"
#include "qxrt/Errors.h"
#include "vi/FPDCODataInterface.h"
#include "vi/VI.h"
#include "windows/EventQueue.h"
#include "windows/Input.h"

static HeapClassRegistration<SuperCluster> gFrontPanelClass(kFrontPanelClass, "Front Panel", kClusterClass, "FPSC");

static const SaveField kFrontPanelFields[] = {
    Saved<&SuperCluster::conPane>("conPane", kSaveReference),
    Saved<&SuperCluster::keyMappingList>("keyMappingList", kSaveOwnObject),
};
const HeapObjSaveTable& SuperCluster::SaveTable() const {
    static const HeapObjSaveTable table(kFrontPanelFields, &StdCluster::Table());
    return table;
}

BasicObject* SuperCluster::Create() {
    constexpr int32_t kKeyMapListClass = 257;
    ddoList = NewObjList(heap, 0);
    keyMappingList = NewObject(heap, 0, kKeyMapListClass);
    paneHierarchy = NewObject(heap, 0, kPaneClass);
    if (!ddoList || !keyMappingList || !paneHierarchy) return nullptr;
    // Other methods treat the panes and the key list as the panel's own only if their owner is the
    // panel. Without this, messages, clicks and actions wouldn't reach the pane.
    keyMappingList->owner = paneHierarchy->owner = this;
    auto* const pane = static_cast<Pane*>(paneHierarchy);
    pane->paneFlags = Pane::kKeepsTop | Pane::kKeepsLeft;
    if (InitPane(pane)) return nullptr;
    SetPaneColor(pane, uint32_t(GetSetting(kNewPaneColor)));
    objFlags |= kMark10000;
    return this;
}

// Replaces the panel's panes, and disposes of the old ones with the objects on them.
static uint32_t TakePanes(SuperCluster* panel, BasicObject* panes) {
    BasicObject* const now = panel->paneHierarchy;
    // Panes that have another owner aren't disposed of here; they are only replaced.
    BasicObject* const old = now && now->owner == panel ? now : nullptr;
    if (panes == old) return kAdopted;
    // The new panes leave their previous owner first. If that fails, the panel is still unchanged.
    if (panes->owner && panes->owner->ReleaseChild(panes, 3) == kAdoptionFailed) return kAdoptionFailed;
    const VirtualInstrument* const vi = HeapGetVI(panel->heap);
    if (old && !(vi && vi->GetKind() == kClipboardVI))
        DbgMsg(kDWarn) << "Why is the supercluster doing a zPlane adopt in this case?";
    if (old) RemoveFPDCOsIn(panel, old);
    // The new panes are in place before the old tree is deleted, so paneHierarchy doesn't point to
    // deleted objects meanwhile.
    panel->paneHierarchy = panes;
    panes->owner = panel;
    if (old) DisposeObjectTree(old);
    return kAdopted;
}
// Gives the controls in an object their data controllers. *shown: the object to put on the panel. 0: the object can't
// be on a panel.
static uint32_t TakeValues(SuperCluster* panel, BasicObject* child, int32_t place, bool takeOut, BasicObject** shown) {
    const HeapClass* const its = child->Class();
    // Objects of this kind are accepted without a controller and are shown as they are.
    if (its && its->kind == FourCC("COSM")) return kAdopted;
    if (ObjClassId(child) == kGrouperClass) return AdoptGrouperToSupC(panel, static_cast<Grouper*>(child));
    if (IsPane(child) || ObjClassId(child) == kSplitterClass) return AdoptPanesToSupC(panel, child);
    if (!child->IsKindOf(kDDOClass)) {
        DbgMsg(kDWarn) << "SuperCluster::Adopt: unknown class -- " << FormatHeapObj(child);
        return 0;
    }
    // Read before EnsureFPDCO, which can give the child another owner. A child that was already in
    // this controller doesn't count as a change of type.
    const BasicObject* const before = child->owner;
    FPDCO* controller = nullptr;
    if (EnsureFPDCO(panel, child, place, &controller, takeOut) != kAdopted) return kAdoptionFailed;
    if (before != controller) controller->objFlags |= kObjTypeChanged;
    *shown = controller;
    return kAdopted;
}
// The two bits of mode are independent: kAmongValues gives the child a controller, kAmongShown
// puts it on the panes. The caller gets the controller in *adopted where there is one, since that
// is the object which stands on the panel.
uint32_t SuperCluster::Adopt(BasicObject* child, int32_t place, int32_t mode, BasicObject** adopted) {
    constexpr uint32_t kOnlyOnClipboard = 0x100;
    const VirtualInstrument* const vi = HeapGetVI(heap);
    // A panel without a VI is treated as a dialog.
    const int32_t kind = vi ? vi->GetKind() : kDialogVI;
    if (!IsOfSameHeap(this, child)) return kAdoptionFailed;
    if (child->objFlags & kOnlyOnClipboard && kind != kClipboardVI) {
        DbgMsg(kDWarn) << "SuperCluster::Adopt: mask not set, or wrong VI type";
        return 3;
    }
    BasicObject* shown = ObjIsKindOf(child->owner, kFPDCOClass) ? child->owner : child;
    uint32_t result = mode & kAmongValues ? TakeValues(this, child, place, mode & kAmongShown, &shown) : kAdopted;
    if (result != kAdopted) return result;
    if (adopted) *adopted = shown;
    if (mode & kAmongShown) {
        const bool isPanes = IsPane(shown) || ObjClassId(shown) == kSplitterClass;
        // There is one place for two orders. When the object also goes among the values, place is
        // its position there, and it goes to depth 0 on the pane. With kAmongShown alone, place is
        // the depth: 2 is then passed on as 2.
        const int32_t depth = mode & kAmongValues ? 0 : place;
        result = isPanes         ? TakePanes(this, shown)
                 : paneHierarchy ? paneHierarchy->Adopt(shown, depth, kAmongShown, nullptr)
                                 : kAdoptionFailed;
    }
    // On a dialog the mask contains only kOnlyOnClipboard, so a hidden object stays hidden there.
    // On other panels it becomes visible.
    child->objFlags &= ~(kOnlyOnClipboard | (kind == kDialogVI ? 0 : uint32_t{kObjHidden}));
    // A former part of another object stands on its own now, so its part number, its link to a
    // master part and its rule for growing no longer apply.
    if (child->IsKindOf(kPartClass)) {
        auto* const part = static_cast<Part*>(child);
        part->partID = part->partOrder = part->masterPart = 0;
        part->howGrow = 0;
    }
    return result;
}

uint32_t SuperCluster::Size(const Rect* r, int32_t changedPart) {
    BasicObject* const panes = GetPaneHierarchy(heap);
    if (!panes) return 0;
    // If the panes refuse the size, the stored bounds stay as they were.
    if (const uint32_t err = panes->Size(r, changedPart)) return err;
    Rect all = {};
    panes->GetRect(&all, 0);
    // Without a rectangle, the bounds become the area that the panes now occupy.
    if (OHExtension* const extension = HeapExtension(heap)) extension->pBounds = r ? *r : all;
    return 0;
}

template <class Function>
static void ForEachController(const SuperCluster* panel, const Function& function) {
    const ObjWatcher self(panel);  // programs get events about new values, and may close the panel
    // The watcher is asked before the list, which is gone with the panel. The count is read anew
    // in each round, since a program may have changed the list.
    for (int32_t i = 0; self && panel->ddoList && i < panel->ddoList->count; i++) {
        BasicObject* const one = panel->ddoList->At(i);
        if (ObjIsKindOf(one, kFPDCOClass)) function(static_cast<FPDCO*>(one));
    }
}
MgErr SuperCluster::BuildDataRecipes() {
    MgErr err = kErrNone;
    for (int32_t i = 0; i < ElementCount() && !err; i++)
        if (BasicObject* const controller = ddoList->At(i)) err = controller->BuildDataRecipes();
    return err;
}
// The data passed in isn't used: each controller shows its own written value, and one without a
// value is skipped. The replies are combined.
uint32_t SuperCluster::DisplayVal(const void*, const void*, int32_t form) {
    uint32_t reply = 0;
    ForEachController(this, [&](FPDCO* one) {
        if (void* const value = one->DataPtr(one->ddo, kDataWritten)) reply |= DisplayObjNow(one, nullptr, value, form);
    });
    return reply;
}
uint32_t SuperCluster::ResetValues(bool makeDefault) {
    ForEachController(this, [=](FPDCO* one) {
        if (one->ddo) MakeCurValueDefault(one->ddo, makeDefault);
    });
    // Going back to the defaults changes the values, and the reply says so. Making the current
    // values the defaults leaves them as they are.
    return makeDefault ? 0 : uint32_t{kReplyValueChanged};
}

uint32_t SuperCluster::Message(int32_t code, ObjMessage& message) {
    const ObjWatcher self(this);
    BasicObject* const pane = paneHierarchy && paneHierarchy->owner == this ? paneHierarchy : nullptr;
    const uint32_t reply = pane ? oMessage(pane, code, message) : 0;
    // If the message led to the panel's deletion, paneHierarchy can't be used, and the reply is
    // returned as it came.
    return self ? ClusterCheckReply(this, &paneHierarchy, reply) : reply;
}
uint32_t SuperCluster::Property(PropCall& call) {
    constexpr int32_t kOfConnectorPane = 4;
    // A reference of this kind names the panel but means its connector pane, which answers
    // instead. Without one, the call fails.
    if (SubKindOfRef(call.objRef) == kOfConnectorPane) {
        ConnectorPane* const terminals = FindConnectorPane(heap);
        return terminals ? terminals->Property(call) : call.Fail(kErrNoObject);
    }
    return StdCluster::Property(call);
}

uint32_t SuperCluster::Mouse(const ToolRecord& tool, DoitStep at, ActionRecord& record) {
    if (!at) return 0;
    // The step is first written for the pane, which adds its own steps behind it. If the pane
    // wants no action, the step is overwritten below to name the panel itself, so that Doit ends
    // in DoitItself.
    InitDoitRec(at, this, FourCC("FPSC"), kElementOfList, -1);
    const bool hasPane = paneHierarchy && paneHierarchy->owner == this;
    const uint32_t action = hasPane ? paneHierarchy->Mouse(tool, at.Next(), record) : 0;
    const bool rests = tool.kind == kOtherTool && action <= kSwallowedAction;
    if (rests) record.cursor = 0;  // no object there wants another cursor
    if (!action) InitDoitRec(at, this, FourCC("FPSC"), kObjectItself, 0);
    if (!action && tool.kind == kPopUpTool) return kPopUpAction;  // the menu that programs define for the panel
    return rests ? uint32_t{kIdleAction} : action;
}

static bool IsFocusKey(const WEvent& event) {
    const bool isKey = IsKey(event);
    return isKey && (event.input.virtualKey == vkFocusForward || event.input.virtualKey == vkFocusBackward);
}

uint32_t SuperCluster::DoitItself(uint32_t action, ActionRecord& record) {
    constexpr uint32_t kRevertToDefaults = 42, kMakeDefault = 43, kScrollBarsHaveChanged = 131;
    switch (action) {
        case kEventAction:  // a key, while no object has the focus
            // Other keys are left alone here, since no object has the focus to take them.
            return IsFocusKey(record.event) ? ChooseNewKbdFocus(this, record) : 0;
        case kResizeAction:
            if (Size(&record.rect, 0)) return kReplyFailed;
            oUpdate(this, 0);
            return kReplyResized;
        case kRevertToDefaults:
        case kMakeDefault:
            return ResetValues(action == kMakeDefault);
        case kPropertyAction:
            return record.property ? Property(*record.property) : 0;
        case kMethodAction:
            return record.method ? Method(*record.method) : 0;
        case kScrollBarsHaveChanged: {
            // Visits the panel and the objects below it, each before its parts. The answer 0 lets
            // the walk go on.
            ObjTraversal walk = {ObjTraversal::kBefore, [](BasicObject* object, ObjTraversal&, ObjTraversal::Options) {
                                     object->UpdateSystemScrollbarSize();
                                     return uint32_t{0};
                                 }};
            return oTraverse(this, walk);
        }
        case kFontsMessage:
        case 24:  // a new font, size or style for the selected objects
        case 25:
        case 32:
        case kPanelOpensMessage:
        case 72:
        case 73:
        case kResetSizesMessage:
            // The numbers of these actions are also message codes, so they are passed to the pane
            // unchanged.
            return Message(int32_t(action), record);
        default:
            return 0;
    }
}

// Passes on an action to the pane, or to a control by its index.
uint32_t SuperCluster::Doit(DoitStep at, uint32_t action, ActionRecord& record) {
    // The step must have the panel's kind. Its object may be left out, but if given it must be
    // this panel.
    if (!at || (at->object && at->object != this) || at->kind != FourCC("FPSC")) {
        DbgMsg(kDWarn) << "supC doit: bad id or clan";
        return kReplyFailed;
    }
    const ObjWatcher self(this);
    if (at->part == kObjectItself) return DoitItself(action, record);
    uint32_t reply = 0;
    if (at->part == kElementOfList && paneHierarchy && paneHierarchy->owner == this) {
        reply = paneHierarchy->Doit(at.Peek(), action, record);
    } else if (at->part == kInnerElement && ddoList && at->index >= 0 && at->index < ddoList->count) {
        BasicObject* const control = ddoList->At(int32_t(at->index));
        if (!control) return 0;
        // Here the control is reached directly rather than through its pane, so the coordinates in
        // the record are converted first. The pane gets the record as it is.
        ObjConvertArgsFromAncestor(control, this, record);
        reply = control->Doit(at.Peek(), action, record);
    }
    if (self && !(reply & kReplyFailed)) reply = ClusterCheckReply(this, &paneHierarchy, reply);
    // The focus moves only when the object that got the key has declined it.
    const bool movesFocus = self && action == kEventAction && reply & kReplyNotTaken && IsFocusKey(record.event);
    if (movesFocus && reply & kReplyValueChanged)  // dialogs get the event first
        DlgDispatchEvent(heap, CurrentDoEventContext(), reply, &record, action);
    // Asked again, because the dialog's handling of the event may have closed the panel. The two
    // bits are cleared since the key is now used and the change has been reported.
    if (movesFocus && self)
        reply = (reply & ~uint32_t{kReplyNotTaken | kReplyValueChanged}) | ChooseNewKbdFocus(this, record);
    if (self && reply & kReplyRecolored) SetHeapDocMod(heap, 0x80000200);
    return reply;
}

void SuperCluster::Draw(void*, int32_t mode) {
    if (HeapExtension(heap)->root != this) return;  // a damaged panel may contain another one in its panes
    if (BasicObject* const panes = GetPaneHierarchy(heap)) panes->Draw(nullptr, mode);
}
void SuperCluster::GetRect(Rect* out, int32_t) {
    const OHExtension* extension = HeapExtension(heap);
    *out = extension ? extension->pBounds : Rect{};
}
void SuperCluster::Invalidate(int32_t mode) {
    if (mode == 0) InvalObj(heap, nullptr);
}
uint32_t SuperCluster::Traverse(ObjTraversal& walk) {
    const uint32_t reply = StdCluster::Traverse(walk);
    // The key list is visited last, and only if it is the panel's own and the walk hasn't been
    // ended before.
    const bool hasKeys = keyMappingList && keyMappingList->owner == this;
    return reply & kReplyEndsWalk || !hasKeys ? reply : reply | oTraverse(keyMappingList, walk);
}
void SuperCluster::RedirectToScratch() {
    // A reference that this class adds to StdCluster has to be redirected here; the base class
    // sees to its own.
    conPane = oGetScratch(conPane);
    keyMappingList = oGetScratch(keyMappingList);
    StdCluster::RedirectToScratch();
}
