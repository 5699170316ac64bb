// The pages of tab controls. Objects on a page have the coordinates of the tab control.
#include "controls/TabControl.h"
#include "heapobjs/Actions.h"
#include "heapobjs/CLStrObj.h"
#include "heapobjs/DDO.h"
#include "heapobjs/HeapObjSaveTable.h"
#include "heapobjs/ListedObjects.h"
#include "heapobjs/ObjWatcher.h"
#include "heapobjs/ObjectDrawing.h"
#include "heapobjs/ObjectQueries.h"
#include "heapobjs/PanelState.h"
#include "heapobjs/Traversal.h"

static HeapClassRegistration<Page> gClass(kPageClass, "Page", kBasicObjectClass, "GNRC");

static const SaveField kFields[] = {
    Saved<&Page::bounds>("bounds", kSaveRect),
    Saved<&Page::zPlaneList>("zPlaneList", kSaveList),
    Saved<&Page::description>("description", kSaveOwnObject),
};
const HeapObjSaveTable& Page::SaveTable() const {
    static const HeapObjSaveTable table(kFields, &BasicObject::Table());
    return table;
}
CLStrObj* Page::GetDescription() const {
    return ObjIsKindOf(description, kStringListClass) ? static_cast<CLStrObj*>(description) : nullptr;
}
void Page::SetDescription(CLStrObj* text) {
    description = text;
}

MgErr Page::EndLoadData(HeapLoad& load) {
    TakeListedObjects(this, zPlaneList);
    return BasicObject::EndLoadData(load);
}

TabControl* Page::Tabs() const {
    return ObjIsKindOf(owner, kTabControlClass) ? static_cast<TabControl*>(owner) : nullptr;
}
// Besides an index out of range, this gives null for a listed object that has another owner. The
// loops over the list rely on it to leave such objects alone, so each of them has to test for
// null.
BasicObject* Page::ObjectAt(int32_t index) const {
    BasicObject* const object = zPlaneList && index >= 0 && index < zPlaneList->count ? zPlaneList->At(index) : nullptr;
    return object && object->owner == this ? object : nullptr;
}
// A page with an owner answers with the owner's rectangle for selector 2, whichever selector was
// asked for, and never with its own bounds.
void Page::GetRect(Rect* out, int32_t selector) {
    if (owner)
        owner->GetRect(out, 2);
    else
        BasicObject::GetRect(out, selector);
}
// The objects don't have coordinates relative to the page, so each must be moved along with the
// bounds. The first reply other than 0 ends the loop and is passed on.
uint32_t Page::OffsetBy(Point offset) {
    DOffsetRect(&bounds, offset.h, offset.v);
    for (int32_t i = 0; zPlaneList && i < zPlaneList->count; i++) {
        BasicObject* const object = ObjectAt(i);
        if (const uint32_t reply = object ? object->OffsetBy(offset) : 0) return reply;
    }
    return 0;
}
void Page::Draw(void*, int32_t mode) {
    // The list has the frontmost object first, so drawing runs from its end and the front objects
    // cover those behind them.
    for (int32_t i = zPlaneList ? zPlaneList->count : 0; i-- > 0;) {
        BasicObject* const object = ObjectAt(i);
        const bool isSeen = object && (!object->IsHidden() || gPanelState.drawEverything);
        if (isSeen && ObjNeedsDraw(object)) object->Draw(nullptr, mode);
    }
}

uint32_t Page::Mouse(const ToolRecord& tool, DoitStep at, ActionRecord& record) {
    if (!at) return 0;
    // The object fills in the steps behind this one first. The page writes its own step only once
    // an object has answered with an action, and the first to do so, the frontmost, gets the
    // click.
    const DoitStep next = at.Next();
    const ObjWatcher self(this);
    for (int32_t i = 0; zPlaneList && i < zPlaneList->count; i++) {
        BasicObject* const object = ObjectAt(i);
        const uint32_t action = object ? object->Mouse(tool, next, record) : 0;
        // The object may have deleted the page, after which neither the list nor the members may
        // be touched.
        if (!self) return kSwallowedAction;
        if (!action) continue;
        *at = {this, FourCC("GNRC"), kElementOfList, i};
        return action;
    }
    return 0;
}
uint32_t Page::Doit(DoitStep at, uint32_t action, ActionRecord& record) {
    if (!at) return 0;
    if (at->part == kObjectItself) {
        if (action == kPropertyAction) return record.property ? Property(*record.property) : 0;
        return action == kMethodAction && record.method ? Method(*record.method) : 0;
    }
    if (at->part != kElementOfList) return 0;
    BasicObject* const object = ObjectAt(int32_t(at->index));
    const DoitStep next = at.Peek();
    // The list may have changed since Mouse recorded the step. The action goes on only when the
    // object at that index is still the one the next step names.
    return object && next && next->object == object ? object->Doit(next, action, record) : 0;
}
// Objects get the message from the back. Some may be deleted meanwhile.
uint32_t Page::Message(int32_t code, ObjMessage& message) {
    const ObjWatcher self(this);
    uint32_t reply = 0;
    // Going down from the end keeps the indexes of the objects still to come valid when the one
    // just handled leaves the list.
    for (int32_t i = zPlaneList ? zPlaneList->count : 0; i-- > 0 && !(reply & kReplyEndsMessage);) {
        if (BasicObject* const object = ObjectAt(i)) reply |= oMessage(object, code, message);
        if (!self) break;
    }
    return reply;
}

MgErr Page::CopyToHeap(ObjectHeap* to, Point offset, uint32_t flags) {
    // The scratch value leads from an object to its copy. When it is already set, the page has
    // been copied and a second call does nothing.
    if (ObjGetScratch(this)) return kErrNone;
    MgErr err = BasicObject::CopyToHeap(to, offset, flags);
    auto* const copy = static_cast<Page*>(ObjGetScratch(this));
    if (!copy) return err ? err : MgErr{kErrNoMemory};
    // The copy gets a list of its own, or null when copying the page itself failed.
    copy->zPlaneList = err ? nullptr : NewObjList(to, zPlaneList ? zPlaneList->count : 0, kListClass, true);
    if (err || !copy->zPlaneList) return err ? err : MgErr{kErrNoMemory};
    DOffsetRect(&copy->bounds, offset.h, offset.v);
    for (int32_t i = 0; zPlaneList && i < zPlaneList->count && !err; i++) {
        BasicObject* const object = ObjectAt(i);
        if (!object || (err = object->CopyToHeap(to, offset, flags))) continue;
        BasicObject* const its = ObjGetScratch(object);
        if (!its) return kErrNoMemory;
        // ObjectAt accepts only objects that the page owns, so the copy must become the owner.
        // Inserting at the end keeps the order from front to back.
        its->owner = copy;
        err = ObjListInsert(&copy->zPlaneList, its, ObjList::kAtEnd);
    }
    return err;
}
void Page::RedirectToScratch() {
    // Each pointer is exchanged for what the scratch value of its target holds, which after
    // copying is the target's copy.
    zPlaneList = static_cast<ObjList*>(oGetScratch(zPlaneList));
    description = oGetScratch(description);
    BasicObject::RedirectToScratch();
}
uint32_t Page::Traverse(ObjTraversal& walk) {
    // The option is read before the function and the nested walks get the same record. The page
    // comes first if kBefore is set, then its objects, then its description, and kReplyEndsWalk
    // skips whatever is left.
    const bool callerDoesAfter = walk.options & ObjTraversal::kCallerDoesAfter;
    uint32_t reply = walk.options & ObjTraversal::kBefore ? walk.function(this, walk, ObjTraversal::kBefore) : 0;
    for (int32_t i = 0; zPlaneList && i < zPlaneList->count && !(reply & kReplyEndsWalk); i++)
        if (BasicObject* const object = ObjectAt(i)) reply |= oTraverse(object, walk);
    CLStrObj* const text = reply & kReplyEndsWalk ? nullptr : GetDescription();
    if (text) reply |= oTraverse(text, walk);
    return EndTraverse(this, walk, reply, callerDoesAfter);
}
