/*
 * Gives objects on a panel their rectangle, and lets a group pass copying, moving, sizing,
 * drawing, messages and walks on to the objects in its list. For moves and sizes the parts go
 * first and the group's own bounds follow. Requests for data run the other way, from owner to
 * owner. Moving a part leaves its former rectangle in gPanelState.lastRect, which the next move
 * overwrites, so the order of calls matters. A listed object counts as a part when its owner
 * points back to the group.
 */
#include "heapobjs/Part.h"

#include "heapobjs/DataRecipes.h"
#include "heapobjs/GrowRecord.h"
#include "heapobjs/HeapLoad.h"
#include "heapobjs/HeapObjSaveTable.h"
#include "heapobjs/ListedObjects.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjWatcher.h"
#include "heapobjs/ObjectDrawing.h"
#include "heapobjs/OwnerReplies.h"
#include "heapobjs/PanelState.h"
#include "heapobjs/ResizeParts.h"
#include "panes/PaneMap.h"
#include "tdcore/TDDataType.h"

static HeapClassRegistration<Part> gPartClass(kPartClass, "Part", kBasicObjectClass, "None");
static HeapClassRegistration<Grouper> gGrouperClass(kGrouperClass, "GrouperObject", kPartClass, "DDO ");

static const SaveField kPartFields[] = {
    Saved<&Part::partID>("partID", kSaveInt16),         Saved<&Part::partOrder>("partOrder", kSaveInt16),
    Saved<&Part::masterPart>("masterPart", kSaveInt16), Saved<&Part::howGrow>("howGrow", kSaveInt16),
    Saved<&Part::bounds>("bounds", kSaveRect),
};
const HeapObjSaveTable& Part::Table() {
    // Built on the first call, so a derived class can link to it whatever the order in which the
    // files set up their statics.
    static const HeapObjSaveTable table(kPartFields, &BasicObject::Table());
    return table;
}
static const SaveField kGrouperFields[] = {Saved<&Grouper::partsList>("partsList", kSaveList)};
const HeapObjSaveTable& Grouper::Table() {
    static const HeapObjSaveTable table(kGrouperFields, &Part::Table());
    return table;
}

// Copies the part. The copy has no owner yet.
MgErr Part::CopyToHeap(ObjectHeap* to, Point offset, uint32_t flags) {
    // An object that has a copy in scratch was reached before on another path; a second copy must
    // not be made.
    if (ObjGetScratch(this)) return kErrNone;
    if (MgErr err = BasicObject::CopyToHeap(to, offset, flags)) return err;
    auto* copy = static_cast<Part*>(ObjGetScratch(this));
    copy->owner = nullptr;
    // Named with its class to avoid the override: Grouper::OffsetBy would walk partsList before
    // the copy has a list of its own.
    copy->Part::OffsetBy(offset);
    return kErrNone;
}

uint32_t Part::OffsetBy(Point offset) {
    gPanelState.lastRect = bounds;
    bounds.top = int16_t(bounds.top + offset.v);
    bounds.bottom = int16_t(bounds.bottom + offset.v);
    bounds.left = int16_t(bounds.left + offset.h);
    bounds.right = int16_t(bounds.right + offset.h);
    objFlags |= kObjMoved;
    PlacesHaveChanged();
    return 0;
}
uint32_t Part::Size(const Rect* r, int32_t) {
    // Null keeps the bounds, but the object still counts as moved and the change is still
    // announced.
    gPanelState.lastRect = bounds;
    if (r) bounds = *r;
    objFlags |= kObjMoved;
    PlacesHaveChanged();
    return 0;
}
void Part::GetRect(Rect* out, int32_t) {
    *out = bounds;
}
void Part::Invalidate(int32_t) {
    objFlags &= ~kObjMoved;
    Rect r;
    GetRect(&r, 3);
    InvalObj(heap, &r);
}

// Walks through the children, then calls the function for the part itself, even if children were skipped.
uint32_t Part::TraverseWith(ObjTraversal& walk, uint32_t (Part::*children)(ObjTraversal& walk)) {
    const bool callerDoesAfter = walk.options & ObjTraversal::kCallerDoesAfter;
    uint32_t reply = walk.options & ObjTraversal::kBefore ? walk.function(this, walk, ObjTraversal::kBefore) : 0;
    // A reply with a bit of kReplyEndsWalk ends the work here, without children or an after call.
    // A caller that makes the after call itself gets the reply whole; for others the skip bit is
    // removed, as it concerns this part alone.
    if (reply & kReplyEndsWalk) return callerDoesAfter ? reply : reply & ~kReplySkipChildren;
    if (children) reply |= (this->*children)(walk);
    if (!(reply & kReplyEndsWalk) && !callerDoesAfter && walk.options & ObjTraversal::kAfter)
        reply |= walk.function(this, walk, ObjTraversal::kAfter);
    return reply;
}
uint32_t Part::Traverse(ObjTraversal& walk) {
    return TraverseWith(walk, nullptr);
}

// Answers null for an empty place and for an object that belongs to another owner, so both
// ForEachPart loops and Message pass over them.
BasicObject* Grouper::OwnPart(int32_t index) const {
    BasicObject* part = partsList->At(index);
    return part && part->owner == this ? part : nullptr;
}

MgErr Grouper::EndLoadData(HeapLoad& load) {
    constexpr uint32_t kNoPopUp = 0x800;
    // Compares the exact class, so controls derived from Grouper don't take this step.
    if (ObjClassId(this) == kGrouperClass) {
        objFlags |= kNoPopUp;
        TakeListedObjects(this, partsList);
    }
    return Part::EndLoadData(load);
}

MgErr Grouper::CopyToHeap(ObjectHeap* to, Point offset, uint32_t flags) {
    if (ObjGetScratch(this)) return kErrNone;
    if (MgErr err = Part::CopyToHeap(to, offset, flags)) return err;
    auto* copy = static_cast<Grouper*>(ObjGetScratch(this));
    // Set before the first exit below, so that neither a group without parts nor a failed copy
    // keeps pointing to the list of the original.
    copy->partsList = nullptr;
    if (!partsList) return kErrNone;
    copy->partsList = NewObjList(to, partsList->count, kListClass, true);
    if (!copy->partsList) return kErrNoMemory;
    MgErr err = kErrNone;
    ForEachPart([&](BasicObject* part) {
        if (!err) err = part->CopyToHeap(to, offset, flags);
        BasicObject* copiedPart = err ? nullptr : ObjGetScratch(part);
        if (!copiedPart) return;
        // The owner must be the new group, or OwnPart would pass over the copy. Adding at the end
        // keeps the order from front to back.
        copiedPart->owner = copy;
        err = ObjListInsert(&copy->partsList, copiedPart, ObjList::kAtEnd);
    });
    return err;
}

uint32_t Grouper::OffsetBy(Point offset) {
    uint32_t reply = 0;
    ForEachPart([&](BasicObject* part) {
        // The first reply other than 0 stops the parts that follow, and the group then keeps its
        // own bounds.
        if (!reply) reply = part->OffsetBy(offset);
    });
    // Comes last because moving the parts overwrites lastRect; afterwards it holds the former
    // place of the whole group.
    return reply ? reply : Part::OffsetBy(offset);
}

// Gives the grouper a new size; its parts keep their places in proportion. Then fits it to its visible parts.
uint32_t Grouper::Size(const Rect* r, int32_t) {
    // With null, nothing is scaled and the group is merely fitted to its parts again, as
    // SetIndicator and Message need it.
    if (r) {
        const Rect old = bounds;
        uint32_t reply = 0;
        ForEachPart([&](BasicObject* part) {
            Rect place;
            part->GetRect(&place, 0);
            Point corners[2] = {{place.top, place.left}, {place.bottom, place.right}};
            // Maps both corners from the old rectangle to the new one. If the group grows from
            // 0..100 to 0..200 across, a part at 10..30 goes to 20..60.
            for (Point& corner : corners) DMapPt(&corner, &old, r);
            const Rect scaled = {corners[0].v, corners[0].h, corners[1].v, corners[1].h};
            if (!(reply & kReplyFailed)) reply |= part->Size(&scaled, 0);
        });
        if (reply & kReplyFailed) return kReplyFailed;
    }
    // Takes what the parts really occupy, not *r, since a part may settle on another size than the
    // one it was given.
    bounds = UnionOfPartRects(this);
    objFlags |= kObjMoved;
    PlacesHaveChanged();
    return 0;
}

bool MayShareValue(const BasicObject* control, const BasicObject* part) {
    // Agrees for null, for the control itself and for parts without a type. Otherwise both types
    // must have the same layout.
    if (!part || part == control || !part->TypeDescIndex()) return true;
    const TDImpPtr own = ObjGetTDR(control), its = ObjGetTDR(part);
    // Plain groupers pass on the value of the control around them.
    if (!own) return !control->IsKindOf(kDDOClass);
    return its && HasSameLayout(its, own);
}
MgErr Grouper::BuildRecipe(BasicObject* part, ObjRecipe& recipe) {
    // A control puts itself in place of its part, so the owner builds the recipe for the control;
    // a plain group hands on the part it was asked about.
    return owner ? owner->BuildRecipe(IsKindOf(kDDOClass) ? this : part, recipe) : MgErr{kErrBadArg};
}
void* Grouper::DataPtr(BasicObject* object, int32_t mode) {
    // The object stays the same on the way up, and each Grouper on the way checks its type again.
    // Null means no owner, or a layout that doesn't fit.
    return owner && MayShareValue(this, object) ? owner->DataPtr(object, mode) : nullptr;
}

DataManagerRecipe* Grouper::PrivateDataRecipe() {
    objFlags &= ~uint32_t{kObjTypeChanged};
    auto recipe = std::make_unique<DataManagerRecipe>();
    ForEachPart([&](BasicObject* part) {
        if (part->IsKindOf(kDDOClass)) recipe->Call(part->PrivateDataRecipe());
    });
    // From here the caller owns the recipe. It can be empty, when no part is a control.
    return recipe.release();
}
uint32_t Grouper::SetIndicator(bool indicator) {
    uint32_t changed = 0;
    ForEachPart([&](BasicObject* part) { changed |= part->SetIndicator(indicator); });
    // The parts may take up other room now, so the group is fitted to them once, after the last
    // one.
    if (changed) Size(nullptr, 0);
    return changed;
}

// Draws the parts. Cosmetics, groupers and data controllers get the grouper's data; controls get their own from the
// owner.
void Grouper::DrawParts(void* data, int32_t mode) {
    // Starts at the back so that parts further forward are painted over those behind them.
    ForEachPartFromBack([&](BasicObject* part) {
        if (part->IsHidden()) return;
        const bool hasData = part->IsKindOf(kDDOClass);
        if (hasData && !ObjNeedsDraw(part)) return;
        // Stays null when the type of the part doesn't fit; the control is then drawn without data
        // rather than with bytes of another layout.
        void* const own = hasData && owner && MayShareValue(this, part) ? owner->DataPtr(part, kDataIfThere) : nullptr;
        part->Draw(hasData && owner ? own : data, mode);
    });
}
void Grouper::Draw(void* data, int32_t mode) {
    if (!IsHidden()) DrawParts(data, mode);
}

void Grouper::RedirectToScratch() {
    // Swaps the list for its counterpart in scratch. Part has no pointers among its fields, so the
    // base class can follow directly.
    partsList = static_cast<ObjList*>(oGetScratch(partsList));
    BasicObject::RedirectToScratch();
}

// Passes a message to the parts that exist now. The message may add or delete parts, or even close the panel.
uint32_t Grouper::Message(int32_t code, ObjMessage& message) {
    const ObjWatcher self(this);
    uint32_t reply = 0;
    // Remembered to notice when a message replaces the list. The loop compares it with partsList
    // before reading through it.
    ObjList* const parts = partsList;
    for (int32_t i = parts ? parts->count : 0; i-- > 0 && !(reply & (kReplyFailed | kReplyConsumed));) {
        if (partsList != parts) break;
        // The count is read afresh because parts may have been deleted. Going backwards, a
        // deletion at or behind i doesn't shift the parts still to come.
        BasicObject* part = i < parts->count ? OwnPart(i) : nullptr;
        if (!part) continue;
        // Place, id and order are copied now, since the part may no longer exist after its
        // message.
        const Part* const before = part->IsKindOf(kPartClass) ? static_cast<Part*>(part) : nullptr;
        const Rect place = before ? before->bounds : Rect{};
        const int16_t id = before ? before->partID : int16_t{0}, order = before ? before->partOrder : int16_t{0};
        const uint32_t answer = oMessage(part, code, message);
        reply |= answer;
        // Once the group itself is gone, no member may be touched; the local reply is still valid.
        if (!self) break;
        // Only parts with an id can have others around them that must make room.
        if (!id) continue;
        message.partID = id;
        message.partOrder = order;
        // Handling the message may have overwritten lastRect, so the part's former place is put
        // back before DDOCheckReply runs.
        if (answer & kReplyResized) gPanelState.lastRect = place;
        if (!(answer & kReplyFailed)) DDOCheckReply(this, id, answer);
    }
    // Only what lies within a group's bounds is drawn and clicked.
    if (self && ObjClassId(this) == kGrouperClass && reply & kReplyResized) Size(nullptr, 0);
    return reply;
}

uint32_t Grouper::TraverseParts(ObjTraversal& walk) {
    uint32_t reply = partsList ? oTraverse(partsList, walk) : 0;
    ForEachPart([&](BasicObject* part) {
        if (reply & kReplyEndsWalk) return;
        // With kSkipNamedParts, a caption (82) is passed over, while parts with id 0 or
        // kTypeDefControlPart are still walked.
        const bool isNamed = part->IsKindOf(kPartClass) && static_cast<Part*>(part)->partID &&
                             static_cast<Part*>(part)->partID != kTypeDefControlPart;
        if (!(isNamed && walk.options & ObjTraversal::kSkipNamedParts)) reply |= oTraverse(part, walk);
    });
    return reply;
}
uint32_t Grouper::Traverse(ObjTraversal& walk) {
    return TraverseWith(walk, static_cast<uint32_t (Part::*)(ObjTraversal&)>(&Grouper::TraverseParts));
}

void Grouper::Invalidate(int32_t mode) {
    if (IsHidden()) return;
    // Mode 2 marks the whole rectangle. Modes 0 and 1 go to the parts, which leaves the gaps
    // between them alone.
    if (mode == 2) return Part::Invalidate(mode);
    objFlags &= ~kObjMoved;
    if (mode == 0 || mode == 1) ForEachPart([&](BasicObject* part) { oUpdate(part, mode); });
}

static constexpr uint32_t kKeepsItsSize = 0x10000;  // a flag of plain groupers, as the next one
uint32_t Grouper::GrowLimits(uint32_t options, GrowRecord& grow, bool passUp) {
    if (objFlags & kKeepsItsSize) GrabHandlesPreventGrowing(grow);
    return PassGrowInfoToOwner(this, options, grow, passUp);
}
uint32_t Grouper::PrepareGrow(uint32_t options, GrowRecord& grow) {
    constexpr uint32_t kIsLocked = 0x40000;
    constexpr int16_t kSmallest = 5, kLargest = 4096;
    // A group with a fixed size or a lock leaves the answer to its base class; others offer 5 to
    // 4096 in both directions, and the owner is asked afterwards.
    if (objFlags & (kKeepsItsSize | kIsLocked)) return Part::PrepareGrow(options, grow);
    grow.growable = 1;
    grow.handlesArea = bounds;
    grow.minHeight = grow.minWidth = kSmallest;
    grow.maxHeight = grow.maxWidth = kLargest;
    return PassGrowInfoToOwner(this, options, grow, true);
}
