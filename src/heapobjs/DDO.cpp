#include "heapobjs/DDO.h"

#include <algorithm>
#include <iterator>

#include "editor/DocMods.h"
#include "editor/osupport.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ResizeParts.h"
#include "panel/HeapObjSaveTable.h"
#include "panel/PanelDrawing.h"
#include "panel/loaddata.h"

static HeapClassRegistration<DDO> gClass(kDDOClass, "DataDisplayObject", kGrouperClass, "DDO ");

static const SaveField kFields[] = {
    Saved<&DDO::description>("description", kSaveReference),
    Saved<&DDO::dsw>("dsw", kSaveInt16),
    Saved<&DDO::ddoIndex>("ddoIndex", kSaveInt16),
    Saved<&DDO::typeDesc>("typeDesc", kSaveTypeID),
    SavedByClass("MouseWheelSupport"),
};
const HeapObjSaveTable& DDO::Table() {
    static const HeapObjSaveTable table(kFields, &Grouper::Table());
    return table;
}

SaveLoadErr DDO::LoadObjectData(HeapLoad& load, const SLTag& tag, const SaveField& field) {
    if (tag.id != SaveTag("MouseWheelSupport")) return Grouper::LoadObjectData(load, tag, field);
    int16_t mode;
    if (SaveLoadErr err = load.reader.ReadInt16(&mode)) return err;
    if (mode < 0 || mode > 3) {
        DbgMsg(kDWarn) << "DDO::LoadObjectData - not a valid MouseWheelSupport option";
        return kSLDamaged;
    }
    mouseWheelSupport = mode;
    return kSLDone;
}

MgErr DDO::EndLoadData(HeapLoad& load) {
    if (objFlags & kObjTypeChanged) {
        DbgMsg(kDWarnInternal) << "typeChangedMask set in saved VI";
        objFlags &= ~kObjTypeChanged;
    }
    return Grouper::EndLoadData(load);
}

MgErr DDO::CopyToHeap(ObjectHeap* to, Point offset, uint32_t flags) {
    if (ObjGetScratch(this)) return kErrNone;
    const MgErr err = Grouper::CopyToHeap(to, offset, flags);
    auto* copy = static_cast<DDO*>(ObjGetScratch(this));
    if (!copy) return err;
    copy->description = nullptr;
    CLStrObj* text = GetDescription();
    if (err || !text) return err;
    if (MgErr failed = text->CopyToHeap(to, offset, flags)) return failed;
    copy->description = ObjGetScratch(text);
    return kErrNone;
}

uint32_t DDO::Size(const Rect* r, int32_t changedPart) {
    if (!partsList) return Part::Size(r, changedPart);
    objFlags |= kObjMoved;
    return ResizeDDOParts(this, r, changedPart);
}
uint32_t DDO::SetIndicator(bool indicator) {
    if (indicator == bool(objFlags & kObjIndicator)) return 0;
    objFlags ^= kObjIndicator;
    return 1;
}

// Classes of controls draw themselves; this one has nothing but parts.
void DDO::Draw(void*, int32_t mode) {
    if (IsHidden()) return;
    DrawParts(nullptr, mode);
    GreyOutObj(this);
}

// A number is shown by its text.
uint32_t DDO::DisplayVal(const void* old, const void* value, int32_t form) {
    for (const int32_t id : {kNumberTextPart, kTextPart}) {
        Part* const text = FindPart(this, id);
        if (ObjIsKindOf(text, kNumericLabelClass)) return text->DisplayVal(old, value, form);
    }
    return 0;
}

bool DDO::GetLabelRect(Rect* out) {
    const Part* label = FindPart(this, kLabelPart);
    if (!label || label->IsHidden()) return false;
    *out = label->bounds;
    return true;
}

CLStrObj* DDO::GetDescription() const {
    return ObjIsKindOf(description, kStringListClass) ? static_cast<CLStrObj*>(description) : nullptr;
}
void DDO::RedirectToScratch() {
    description = oGetScratch(description);
    Grouper::RedirectToScratch();
}

uint32_t DDO::Traverse(ObjTraversal& walk) {
    const bool callerDoesAfter = walk.options & ObjTraversal::kCallerDoesAfter;
    walk.options |= ObjTraversal::kCallerDoesAfter;
    uint32_t reply = Grouper::Traverse(walk);
    if (!callerDoesAfter) walk.options &= ~uint32_t{ObjTraversal::kCallerDoesAfter};
    if (!(reply & kReplyEndsWalk)) {
        if (CLStrObj* text = GetDescription()) reply |= oTraverse(text, walk);
    }
    if (callerDoesAfter) return reply;
    if (!(reply & kReplyEndsWalk) && walk.options & ObjTraversal::kAfter)
        reply |= walk.function(this, walk, ObjTraversal::kAfter);
    return reply & ~kReplySkipChildren;
}

// Mode 1 is for a new value: only parts that show it.
void DDO::Invalidate(int32_t mode) {
    static constexpr int16_t kValueParts[] = {8,  10, 11, 12, 13, 14,  21,  22,  23,  26,   28,   31,   38,   39,
                                              41, 86, 87, 89, 93, 100, 110, 111, 121, 8001, 8006, 8010, 8017, 8018};
    if (mode != 1) {
        Grouper::Invalidate(mode);
        if (mode == 0 && !IsHidden()) Part::Invalidate(mode);
        return;
    }
    ForEachPart([&](BasicObject* part) {
        if (part->IsKindOf(kPartClass) &&
            std::binary_search(std::begin(kValueParts), std::end(kValueParts), static_cast<Part*>(part)->partID))
            oUpdate(part, mode);
    });
}

uint32_t DDO::ShowHide(int32_t partID, int32_t mode, ActionRecord& record, int32_t* status) {
    int32_t unused = kShowHideNothing;
    int32_t& changed = status ? *status : unused;
    changed = 0;
    const bool isName = partID == kLabelPart || partID == kCaptionPart;
    const bool isText = partID == kNumberTextPart || partID == kTextPart || partID == kRingTextPart;
    if (!isName && !isText && partID != kSizeLabelPart) return 0;
    Part* const part = FindPart(this, partID);
    if (!part && isName) return 0;
    if (!part) {
        DbgMsg(kDWarn) << "Could not get label";
        return kReplyFailed;
    }
    uint32_t reply = part->ShowHide(partID, mode, record, &changed);
    if (changed != kShowHideShown && changed != kShowHideHidden) return reply;
    SetHeapDocMod(heap, kPartRestyled);
    Rect all = bounds;
    DUnionRect(&part->bounds, &all);
    if (isName || !DEqualRect(&all, &bounds)) reply |= kReplyResized;
    return reply;
}

uint32_t DDO::Message(int32_t code, ObjMessage& message) {
    constexpr int32_t kForWholeControls = 60, kResetSizes = 140;
    if (code == kForWholeControls) return 0;
    const uint32_t reply = code == kResetSizes ? ResetPartSize() : 0;
    return reply & kReplyEndsMessage ? reply : reply | Grouper::Message(code, message);
}
