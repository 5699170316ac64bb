// How clusters handle clicks, keys and messages: they pass on nearly all of them to their elements.
#include "heapobjs/Above.h"
#include "heapobjs/Actions.h"
#include "heapobjs/Cluster.h"
#include "heapobjs/CoordSystems.h"
#include "heapobjs/Cosmetic.h"
#include "heapobjs/DoitPaths.h"
#include "heapobjs/FPDCO.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/GiveToProgram.h"
#include "heapobjs/ObjWatcher.h"
#include "heapobjs/ObjectProperties.h"
#include "heapobjs/ObjectQueries.h"
#include "heapobjs/ObjectRefArrays.h"
#include "heapobjs/ObjectState.h"
#include "heapobjs/PartProperties.h"
#include "panes/Pane.h"
#include "qxrt/Errors.h"
#include "undo/Transactions.h"
#include "windows/EventQueue.h"
#include "windows/Input.h"

// Passes on a click on the content to the pane. The cluster itself takes what no element wants.
uint32_t StdCluster::Mouse(const ToolRecord& tool, DoitStep at, ActionRecord& record) {
    if (!at || IsHidden()) return 0;
    // A cluster that is one object gets no pane here, so content stays null and the click goes to
    // DDO::Mouse instead of the elements.
    Pane* const pane = objFlags & kIsOneObject ? nullptr : GetPane();
    // Both searches below may write into the record, so each later attempt starts from this copy.
    const ActionRecord before = record;
    const Part* const content = pane ? FindPart(this, kContentPart) : nullptr;
    const bool isOver = content && DPtInRect(PackPoint(tool.where), &content->bounds);
    const ObjWatcher self(this);
    // A part of the cluster itself that lies over the content wins: only when Grouper::Mouse finds
    // nothing, or the content part, does the click go on to the pane.
    const bool isInside = isOver && (!Grouper::Mouse(tool, at, record) || record.partID == kContentPart);
    if (!self) return kSwallowedAction;
    record = before;
    if (!isInside) return DDO::Mouse(tool, at, record);
    // The pane writes its path behind this step, and the cluster's own step is filled in only once
    // something in the pane has taken the click. Otherwise DDO::Mouse gets the path and the
    // restored record.
    const uint32_t action = pane->Mouse(tool, at.Next(), record);
    if (!self) return kSwallowedAction;
    if (!action) {
        record = before;
        return DDO::Mouse(tool, at, record);
    }
    *at = {this, kDDOKind, kElementOfList, -1};
    const bool isIdle = tool.kind & 1;
    // In a disabled cluster a click that isn't idle stops at the cluster and counts as swallowed,
    // so it doesn't operate the element under it. When the heap takes all input, the action goes
    // through.
    if (isIdle || HeapTakesAllInput(heap) || !ObjIsDisabled(this, true)) return action;
    EndAtControl(at, this);
    return kSwallowedAction;
}

// Moves the focus on after an element didn't want the key for that: to the next element, or to the cluster itself.
uint32_t StdCluster::MoveFocusOn(uint32_t reply, ActionRecord& record) {
    const ObjWatcher self(this);
    if (reply & kReplyKeyUsed) return TakeFocusFromInside(this, reply);
    // DoitInside replaces its reply with the one from here, so a changed value is reported to the
    // owner now or it would be lost. The report may delete the cluster, hence the check after it.
    if (reply & kReplyValueChanged) {
        if (BasicObject* const controller = FindDCOOwner(this)) DCOCheckReply(controller, reply);
        if (!self) return 0;
    }
    return ChooseNewKbdFocus(this, record);
}

// Sends an action one step further along its path. A step of kElementOfList leads through the
// pane; otherwise the step's index names the element. Either way the next step must be for that
// very object, or the action is dropped with a reply of 0.
uint32_t StdCluster::DoitInside(DoitStep at, uint32_t action, ActionRecord& record) {
    const ObjWatcher self(this);
    const DoitStep next = at.Peek();
    uint32_t reply = 0;
    if (at->part == kElementOfList) {
        Pane* const pane = GetPane();
        if (!pane || !next || next->object != pane) return 0;
        reply = pane->Doit(next, action, record);
    } else {
        DDO* const element = ElementAt(int32_t(at->index));
        if (!element || !next || next->object != element) {
            DbgMsg(kDWarn) << "an action is for element " << at->index << " of a cluster, which it doesn't have";
            return 0;
        }
        // The element works in its own coordinates, so the record's arguments are converted before
        // the call and back after it. Converting back needs the element, which the action may have
        // deleted.
        const ObjWatcher its(element);
        ObjConvertArgsFromAncestor(element, this, record);
        reply = element->Doit(next, action, record);
        if (its) ObjConvertArgsToAncestor(element, this, record);
    }
    if (!self || reply & kReplyFailed) return reply;
    if (action == kEventAction && reply & kReplyNotTaken && IsKey(record.event)) reply = MoveFocusOn(reply, record);
    if (!self || !(reply & kReplyResized)) return reply;
    // The cluster has made room for the element. Its owner hears of that only when the cluster's own size has changed.
    return ClusterAutosize(this, false) ? reply : (reply & ~uint32_t{kReplyResized}) | kReplyLookChanged;
}

uint32_t StdCluster::Doit(DoitStep at, uint32_t action, ActionRecord& record) {
    constexpr uint32_t kGrownBeside = 63;
    if (!at) return 0;
    const ObjWatcher self(this);
    const bool isForItself = at->part == kObjectItself, isSized = action == kGrownBeside || action == kResizeByAction;
    // While the cluster itself is being sized, its fitting and arranging are switched off;
    // ClusterAutosize below would otherwise undo the size just given. They are put back before
    // returning.
    const uint32_t fits = isForItself && isSized ? objFlags & (kFits | kArranges) : 0;
    objFlags &= ~fits;
    // Kept from before DDO::Doit, which gets the record by reference and may change the key.
    const uint32_t key = record.event.input.virtualKey;
    uint32_t reply = action == kResizeByAction && at->part == kElementOfList ? 0 : DDO::Doit(at, action, record);
    if (!self) return reply;
    if (!(reply & kReplyFailed)) {
        const bool isInside = at->part == kElementOfList || at->part == kInnerElement;
        if (isInside && CanOperateForAction(this, action, record)) {
            reply = DoitInside(at, action, record);
        } else if (isForItself && reply & kReplyResized) {
            ClusterAutosize(this, false);
        }
        // The key for going into the cluster becomes a step forward with the cluster as its start,
        // so ChooseNewKbdFocus looks for the new focus from here. An empty cluster leaves the key
        // as it is.
        if (self && isForItself && action == kEventAction && IsKey(record.event) && key == vkFocusInto &&
            ElementCount() && CanOperateForAction(this, action, record)) {
            record.event.input.virtualKey = vkFocusForward;
            reply = ChooseNewKbdFocus(this, record);
        }
    }
    if (self) objFlags |= fits;
    return reply;
}

// Tells the elements to look at their values, which they may change.
void StdCluster::TellElementsOfValues(ObjMessage& message) {
    auto& values = static_cast<ValuesMessage&>(message);
    const ValuesMessage whole = values;
    const TDImpPtr type = ValueType();
    const ObjWatcher self(this);
    // An element may delete the cluster or change the list when told, so the loop looks at both
    // anew each time. The shorter of list and type ends it: with 3 elements and a type of 2, the
    // third isn't told.
    for (int32_t i = 0; self && type.IsCluster() && i < ElementCount() && uint32_t(i) < type.NumElts(); i++) {
        DDO* const element = ElementAt(i);
        if (!element) continue;
        const uint32_t offset = type.EltOffset(uint32_t(i));
        // A missing value stays null; adding the offset would turn it into a pointer that looks
        // valid.
        const auto at = [offset](void* value) { return value ? static_cast<uint8_t*>(value) + offset : nullptr; };
        values.operate = at(whole.operate);
        values.defaultValue = at(whole.defaultValue);
        oMessage(element, kValuesMessage, values);
    }
    values = whole;
}

uint32_t StdCluster::Message(int32_t code, ObjMessage& message) {
    if (code == kValuesMessage) {
        TellElementsOfValues(message);
        return 0;
    }
    if ((code == kExportStringsMessage || code == kImportStringsMessage) && ObjIsKindOf(owner, kGraphClass)) return 0;
    const ObjWatcher self(this);
    uint32_t reply = DDO::Message(code, message);
    Pane* const pane = self && !(reply & kReplyEndsMessage) ? GetPane() : nullptr;
    if (!pane) return reply;
    const uint32_t inside = oMessage(pane, code, message);
    if (!self) return reply | inside;
    message.partID = partID;
    message.partOrder = partOrder;
    reply |= inside & ~uint32_t{kReplyResized};
    // A resize inside counts as the cluster's only if ClusterAutosize moves something. A change of
    // fonts forces this, so that a cluster in a locked type definition is fitted too.
    const bool isResized = inside & kReplyResized && ClusterAutosize(this, code == kFontsMessage);
    return isResized ? reply | kReplyResized : reply;
}

// Properties.

static uint32_t Color(StdCluster* cluster, PropCall& call) {
    Pane* const pane = cluster->GetPane();
    if (!pane) return call.Fail(kErrNoPart);
    if (call.IsRead()) return call.Give(int32_t(GetPaneColor(pane)));
    const auto color = uint32_t(call.TakeInt32());
    if (!IsPenColor(color)) return call.Fail(kErrBadValue);
    if (color == GetPaneColor(pane)) return 0;
    SetPaneColor(pane, color);
    oUpdate(cluster, 0);
    return kReplyLookChanged | kReplyRedrawn | kReplyRecolored;
}
static uint32_t Elements(StdCluster* cluster, PropCall& call) {
    return ListedObjectsProperty(cluster->ddoList, ListedObjects::kAll, call);
}
static uint32_t ObjectsInIt(StdCluster* cluster, ListedObjects which, PropCall& call) {
    const Pane* const pane = cluster->GetPane();
    return ListedObjectsProperty(pane ? pane->zPlaneList : nullptr, which, call);
}
// Arranging is looked at first because such a cluster may also fit its width: flags 0x1200000 read
// as 2, not 1. kFitsHeight alone reads as 0.
static uint32_t Sizing(StdCluster* cluster, PropCall& call) {
    const uint32_t flags = cluster->objFlags;
    return call.Give(flags & StdCluster::kArrangesAside   ? 2
                     : flags & StdCluster::kArrangesBelow ? 3
                     : flags & StdCluster::kFitsWidth     ? 1
                                                          : 0);
}
static uint32_t BarShows(StdCluster* cluster, bool isVertical, PropCall& call) {
    Pane* const pane = cluster->GetPane();
    Part* const bar = pane ? pane->Bar(isVertical) : nullptr;
    if (!bar) return call.Fail(kErrNoPart);
    if (call.IsRead()) return call.Give(!bar->IsHidden());
    // Setting a bar, to shown or not, ends arranging and fitting the width, so Sizing reads 0
    // afterwards.
    cluster->objFlags &= ~(StdCluster::kArranges | StdCluster::kFitsWidth);
    SetPaneScrollbarMode(pane, call.TakeBool() ? kBarAlways : kBarNever, isVertical);
    return kReplyRedrawn;
}

static constexpr PropRow kRows[] = {
    {0x6347C01, By<Color>, kPropU32},
    {0x6347C02, By<Elements>, kPropAnyType, kPropRefFlags},
    {0x6347C03, By<ObjectsInIt, ListedObjects::kDecorations>, kPropAnyType, kPropRefFlags},
    {0x6347C04, By<ObjectsInIt, ListedObjects::kAll>, kPropAnyType, kPropRefFlags},
    {0x6347C05, 0x6347C07, By<PartSizeProperty, kFramePart, 0>},
    {0x6347C08, By<Sizing>, kPropI32, kPropLookFlags | kPropOfEditors},
    {0x6347C09, By<BarShows, true>, kPropBool},
    {0x6347C0A, By<BarShows, false>, kPropBool},
};
static constexpr MethodRow kMethods[] = {{0x6347800, RefuseCall<kErrNotWhileRunning>}};
static const PropRows gProperties(kClusterRefClass, kRows);
static const MethodRows gMethods(kClusterRefClass, kMethods);
