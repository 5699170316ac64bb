/*
 * Gives controls and indicators their common behaviour over Grouper: loading and saving, the
 * value's type, copying, layout, drawing and accepting new values. The object keeps an index of
 * its type, while the value itself is reached through the owner's DataPtr, so TakeValue writes
 * there and then redraws. Much of the layout hinges on the main part, which GetRect, PrepareGrow
 * and GrowLimits look up by its part ID and do without when it is absent. Copying depends on the
 * scratch field: once an object has been copied, it holds the copy, and later steps find it there.
 */
#include "heapobjs/DDO.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "QXManager/Pens.h"
#include "execsys/DataSpace.h"
#include "heapobjs/Above.h"
#include "heapobjs/DocMods.h"
#include "heapobjs/EventContexts.h"
#include "heapobjs/FPDCO.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/GrowRecord.h"
#include "heapobjs/HeapLoad.h"
#include "heapobjs/HeapObjSaveTable.h"
#include "heapobjs/Label.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjTrees.h"
#include "heapobjs/ObjectDrawing.h"
#include "heapobjs/ObjectQueries.h"
#include "heapobjs/ObjectState.h"
#include "heapobjs/PanelState.h"
#include "heapobjs/PreserveData.h"
#include "heapobjs/PropCall.h"
#include "heapobjs/ResizeParts.h"
#include "heapobjs/Selection.h"
#include "heapobjs/Traversal.h"
#include "qxrt/Errors.h"
#include "typedesc/InstrTypes.h"
#include "undo/Backups.h"
#include "vi/FPDCODataInterface.h"
#include "vi/VI.h"
#include "vi/VISettings.h"

static HeapClassRegistration<DDO> gClass(kDDOClass, "DataDisplayObject", kGrouperClass, "DDO ");

// The last entry is bound to no member, so its value arrives in LoadObjectData, which checks the
// range before storing it.
static const SaveField kFields[] = {
    Saved<&DDO::description>("description", kSaveReference),
    Saved<&DDO::dsw>("dsw", kSaveInt16),
    Saved<&DDO::ddoIndex>("ddoIndex", kSaveInt16),
    Saved<&DDO::typeDesc>("typeDesc", kSaveTypeID),
    SavedByClass("MouseWheelSupport"),
};
// The table is built on the first call, so the table of Grouper, on which it rests, is there in
// time whatever the order of static initialisation.
const HeapObjSaveTable& DDO::Table() {
    static const HeapObjSaveTable table(kFields, &Grouper::Table());
    return table;
}

SaveLoadErr DDO::LoadObjectData(HeapLoad& load, const SLTag& tag, const SaveField& field) {
    if (tag.id != SaveTag("MouseWheelSupport")) return Grouper::LoadObjectData(load, tag, field);
    // Reading into a local keeps the member unchanged when the read fails or the number lies
    // outside 0 to 3.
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
    // The bit describes a change in progress and has no meaning in saved data. It is cleared
    // before Grouper finishes loading, so that step does not see it.
    if (objFlags & kObjTypeChanged) {
        DbgMsg(kDWarnInternal) << "typeChangedMask set in saved VI";
        objFlags &= ~kObjTypeChanged;
    }
    return Grouper::EndLoadData(load);
}

BasicObject* DDO::Init(Point place, int16_t templateId) {
    // Must stay in ascending order, because Init looks classes up by binary search.
    static constexpr int16_t kTakeTheWheel[] = {80, 81, 82, 87, 88, 89, 91, 95, 148, 181, 194, 225, 230, 231};
    if (!Grouper::Init(place, templateId)) return nullptr;
    // Bit 0 is what WheelActionAt tests. A listed class that can scroll gets 3, and 3 & 1 lets it
    // handle the wheel; the others get 2, and 2 & 1 is 0, so the wheel is swallowed.
    if (std::binary_search(std::begin(kTakeTheWheel), std::end(kTakeTheWheel), ObjClassId(this)))
        mouseWheelSupport = CanScroll(this) ? 3 : 2;
    return this;
}

MgErr DDO::UseType(TDImpPtr type) {
    VirtualInstrument* const vi = HeapGetVI(heap);
    if (!vi || !gTypeManager) return kErrBadArg;
    uint8_t name[256];
    // An empty or absent label leaves the type as it came. Otherwise the name is set on a stripped
    // copy, not on the type that was passed in.
    if (ObjGetLabelText(this, name) && name[0]) {
        type = type.StrippedCopy();
        if (MgErr err = type.SetName(static_cast<ConstPStr>(name))) return err;
    }
    // AddType needs the VI's type record, which is made here when this is the first type. The new
    // index goes straight into typeDesc.
    if (!gTypeManager->HasInstrTypeRec(vi->Settings()))
        if (MgErr err = gTypeManager->NewInstrTypeRec(vi->Settings())) return err;
    return gTypeManager->AddType(vi->Settings(), type, &typeDesc);
}

MgErr DDO::ChangeType(const TDImpPtr& type) {
    auto* const controller = ObjIsKindOf(owner, kFPDCOClass) ? static_cast<FPDCO*>(owner) : nullptr;
    VirtualInstrument* const vi = HeapGetVI(heap);
    if (!type || !controller || !vi) return kErrBadArg;
    // A program in existence may have been built with the old type, so the change is refused
    // before anything is touched.
    if (ProgramOf(vi)) return kErrNotWhileRunning;
    // This comes before the controller is altered: if the type can't be added, the old data stays
    // attached.
    if (const MgErr err = UseType(type)) return err;
    // The old data is detached but kept. ShareData then sets up data for the new type, Init fills
    // it from the old operate value, and Release comes last because Init still reads from it.
    FPDCOData* const old = std::exchange(controller->data, nullptr);
    controller->typeDesc = typeDesc;
    vi->FPData().ClearDCO(controller->GetDCOIndex());
    const MgErr err = controller->ShareData();
    if (!err && old && controller->data) controller->data->Init(old->operate);
    if (old) old->Release();
    return err;
}

MgErr DDO::CopyToHeap(ObjectHeap* to, Point offset, uint32_t flags) {
    // A scratch value means this object was already copied in this operation, for example when
    // reached by a second path. Copying again would make a duplicate.
    if (ObjGetScratch(this)) return kErrNone;
    const MgErr err = Grouper::CopyToHeap(to, offset, flags);
    auto* copy = static_cast<DDO*>(ObjGetScratch(this));
    if (!copy) return err;
    // A type index counts within one VI, so it has to be translated for the heap that receives the
    // copy.
    copy->typeDesc = TypeInHeap(typeDesc, heap, to);
    // Cleared before the early returns below, so that a copy without a text, or one whose text
    // failed to copy, does not point at the source's text.
    copy->description = nullptr;
    CLStrObj* text = GetDescription();
    if (err || !text) return err;
    if (MgErr failed = text->CopyToHeap(to, offset, flags)) return failed;
    copy->description = ObjGetScratch(text);
    return kErrNone;
}

uint32_t DDO::Size(const Rect* r, int32_t changedPart) {
    if (!partsList) return Part::Size(r, changedPart);
    // Marked before the parts are laid out. An object without a parts list has nothing to lay out
    // and is sized as a plain part.
    objFlags |= kObjMoved;
    return ResizeDDOParts(this, r, changedPart);
}
uint32_t DDO::SetIndicator(bool indicator) {
    if (indicator == bool(objFlags & kObjIndicator)) return 0;
    // The comparison above has shown that the bit differs, so toggling it sets the wanted state. A
    // repeated call with the same value returns 0 and changes nothing.
    objFlags ^= kObjIndicator;
    return 1;
}
// Grouper's recipe comes first, then a step for what this class keeps beside its value, provided
// the source of the transaction is a DDO too. The caller takes ownership of the recipe.
DataManagerRecipe* DDO::PrivateDataRecipe() {
    auto recipe = std::make_unique<DataManagerRecipe>();
    recipe->Call(Grouper::PrivateDataRecipe());
    BasicObject* const source = GetTransactInfo(this).source;
    if (ObjIsKindOf(source, kDDOClass)) recipe->Add<CopyPrivateData_DMInstruction>(this, static_cast<DDO*>(source));
    return recipe.release();
}
DataManagerRecipe* DDO::OpDefDataRecipe(RecipeKind kind) {
    BasicObject* source = nullptr;
    const DDOCopy how = DDOGetCopyParameters(this, &source);
    if (how == DDOCopy::kNothing) return nullptr;
    auto recipe = std::make_unique<DataManagerRecipe>();
    const TDImpPtr type = ObjGetTDR(this);
    // This second query runs for the default case alone and may replace source. With a source, its
    // value is converted from its own type; without one, a default value is allocated. The
    // remaining kinds copy source to destination, with context 0 unless the value goes to a
    // context.
    if (how == DDOCopy::kDefault && HasSource(GetOpDefCopyParameters(this, &source)))
        recipe->Add<CopyConvertNum_DMInstruction>(ObjGetTDR(source), type);
    else if (how == DDOCopy::kDefault)
        recipe->Add<AllocDefDst_DMInstruction>(type);
    else
        recipe->Add<CopySourceToDest_DMInstruction>(type,
                                                    how == DDOCopy::kValueToContext ? ContextOfVI(HeapGetVI(heap)) : 0);
    // Added last, because the control can show the value only once the steps before have produced
    // it. Default data is not shown, so it gets no such step.
    if (kind == kOperateData) recipe->Add<UpdateDDOFromData_DMInstruction>(this);
    return recipe.release();
}
// Whether the type names an instrument or the like: texts can hold that.
static bool IsNameForText(const TDImpPtr& type, const TDImpPtr& own) {
    return own.IsString() && type.IsTagRefnum();
}
bool DDO::IsTypeCompatible(const TDImpPtr& type) {
    // The complement is 0x00081899, the losses that are tolerated. A comparison result of 0x81
    // lies wholly within it and counts as compatible; 0x83 leaves 0x2 and does not, unless the
    // type is a name for a text.
    constexpr uint32_t kHarmless = ~0xFFF7E766u;
    const TDImpPtr own = ObjGetTDR(this);
    return !(own.CmpTD(type, kCmpTellLosses) & ~kHarmless) || IsNameForText(type, own);
}
bool DDO::QueryFlag40000() const {
    const VirtualInstrument* const vi = HeapGetVI(heap);
    // Inside a control VI that is a type definition the answer is false whatever the flags say.
    if (vi && vi->IsControlVI() && vi->flags & viTypeDef) return false;
    return objFlags & kObjIndicator && objFlags & kMark40000;
}

void DDO::GetRect(Rect* out, int32_t selector) {
    constexpr uint32_t kBelongsToMain = 0x10;
    *out = bounds;
    // Selectors outside this list keep the full bounds, as do the listed ones when there is no
    // main part.
    if (selector != 2 && selector != 3 && selector != 5 && selector != 7) return;
    const Part* const main = partsList ? FindPart(this, kMainPart) : nullptr;
    if (!main) return;
    *out = main->bounds;
    if (selector != 3) return;
    // A companion counts when it is visible, names the main part as its master and has the flag
    // bit. Hidden ones would otherwise stretch the focus frame over empty space.
    ForEachPart([&](const BasicObject* object) {
        const auto* const part = object->IsKindOf(kPartClass) ? static_cast<const Part*>(object) : nullptr;
        if (part && !part->IsHidden() && part->masterPart == main->partID && part->objFlags & kBelongsToMain)
            DUnionRect(&part->bounds, out);
    });
    // A negative inset enlarges: a rectangle from 10 to 50 becomes 9 to 51, which leaves room for
    // the frame outside the parts.
    DInsetRect(out, -1, -1);
}

// Lets the main part grow. The other parts follow it.
uint32_t DDO::PrepareGrow(uint32_t options, GrowRecord& grow) {
    Part* const main = partsList ? FindPart(this, kMainPart) : nullptr;
    if (!main) return BasicObject::PrepareGrow(options, grow);
    // GrowLimits later recognises the part by this field, as one whose owner is this control.
    grow.growPart = main;
    return main->PrepareGrow(options, grow);
}
uint32_t DDO::GrowLimits(uint32_t options, GrowRecord& grow, bool passUp) {
    constexpr uint32_t kSizedByOwner = 0x20;
    // Limits are worked out here just for a part of this control. For the control itself or a
    // foreign object the request goes to the owner.
    const bool isOwn =
        grow.growPart && grow.growPart != this && grow.growPart->owner == this && grow.growPart->IsKindOf(kPartClass);
    if (!isOwn) return PassGrowInfoToOwner(this, options, grow, passUp);
    auto* const part = static_cast<Part*>(grow.growPart);
    // Such a part can't be grown by itself, so the main part is grown instead. The main part must
    // lack the same bit; otherwise the owner decides.
    if (part->objFlags & kSizedByOwner) {
        Part* const main = FindPart(this, kMainPart);
        if (main && main != part && !(main->objFlags & kSizedByOwner)) return PrepareGrow(options, grow);
    } else {
        const Point least = UnpackPoint(MinSizeForAttachedParts(this, part, grow.handlesArea, grow.handle));
        // Limits can only tighten: a minHeight of 20 and a need of 32 give 32, while a minWidth of
        // 15 and a need of 10 stay at 15.
        grow.minHeight = std::max(grow.minHeight, least.v);
        grow.minWidth = std::max(grow.minWidth, least.h);
    }
    return PassGrowInfoToOwner(this, options, grow, passUp);
}

void DDO::DrawFocusFrame(Point offset) {
    Rect frame;
    GetRect(&frame, 3);
    DOffsetRect(&frame, offset.h, offset.v);
    DFrameRect(&frame);
}
void DDO::DrawOutline(Point offset, uint32_t mode) {
    constexpr uint32_t kOfFocus = 0x10;
    if (mode & kOfFocus) DrawFocusFrame(offset);
}
void DDO::DrawMarks() {
    constexpr uint32_t kOfFocus = 0x10;
    const OHExtension* const extension = HeapExtension(heap);
    if (!gPanelState.noFocusFrames && extension && extension->keyFocus == this &&
        (objFlags & kObjHasFocus || PanelFocusOnClick(heap))) {
        const PenScope pen;
        // DrawFocusFrame uses the current pen, so it has to be chosen before the outline is drawn.
        SelectFramePen(this);
        DrawOutline({}, kOfFocus);
    }
    // Comes last, so that greying also covers what has been drawn before it, the focus frame
    // included.
    GreyOutObj(this);
}

// Draws the parts. Classes with a value to draw override this.
void DDO::Draw(void*, int32_t mode) {
    if (IsHidden()) return;
    DrawParts(nullptr, mode);
    DrawMarks();
}

uint32_t DDO::Adopt(BasicObject*, int32_t, int32_t, BasicObject**) {
    DbgMsg(kDWarn) << "DDOOAdopt in runtime";
    return 3;
}

bool DDO::GetLabelRect(Rect* out) {
    // The output is written only when the answer is true; a hidden label counts as none.
    const Part* label = FindPart(this, kLabelPart);
    if (!label || label->IsHidden()) return false;
    *out = label->bounds;
    return true;
}

CLStrObj* DDO::GetDescription() const {
    return ObjIsKindOf(description, kStringListClass) ? static_cast<CLStrObj*>(description) : nullptr;
}
void DDO::RedirectToScratch() {
    // Grouper does not know this pointer, so it is redirected here, beside those that Grouper
    // handles.
    description = oGetScratch(description);
    Grouper::RedirectToScratch();
}

uint32_t DDO::Traverse(ObjTraversal& walk) {
    return TraverseWithMore<Grouper>(this, walk, [this](auto goOn) { goOn(GetDescription()); });
}

// Mode 1 is for a new value: it invalidates only the parts that show it.
void DDO::Invalidate(int32_t mode) {
    // Must stay sorted for the binary search below.
    static constexpr int16_t kValueParts[] = {8,  10, 11, 12, 13, 14,  21,  22,  23,  26,   28,   31,   38,   39,
                                              41, 86, 87, 89, 93, 100, 110, 111, 121, 8001, 8006, 8010, 8017, 8018};
    if (mode != 1) {
        Grouper::Invalidate(mode);
        // Mode 0 adds the control's own area to what Grouper invalidates, unless the control is
        // hidden.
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
    // Callers may pass no status. The local stands in for it, so the code below can read the
    // outcome either way.
    int32_t unused = kShowHideNothing;
    int32_t& changed = status ? *status : unused;
    changed = 0;
    const bool isName = partID == kLabelPart || partID == kCaptionPart;
    const bool isText = partID == kNumberTextPart || partID == kTextPart || partID == kRingTextPart;
    if (!isName && !isText && partID != kSizeLabelPart) return 0;
    Part* const part = FindPart(this, partID);
    // A control may well have no label or caption, so that is answered quietly. A missing text
    // part of the other kinds is reported as a failure.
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
    // The part may stick out: with bounds ending at 100 and a part ending at 120, the union
    // differs and the owner has to learn of a new size. For names this is reported without
    // comparing.
    if (isName || !DEqualRect(&all, &bounds)) reply |= kReplyResized;
    return reply;
}

uint32_t DDO::TakeValue(const TDImpPtr& type, const void* value) {
    const TDImpPtr own = ObjGetTDR(this);
    if (!value || !own || own.CmpTD(type, kCmpTellLosses) & kTDUnconvertible) {
        WBeep();
        return 0;
    }
    void* const data = owner ? owner->DataPtr(this, kDataWritten) : nullptr;
    // The order matters: the backup must be taken before the conversion overwrites the old value,
    // and a failed backup stops the write.
    if (!data || BkUpDSObject(heap, this, 0) || type.CopyDataConvert(own, value, data)) return kReplyFailed;
    if (ValueCanHaveLimits(this)) return ShowEnteredNumber(this);
    return kReplyValueChanged | DisplayObjNow(this, nullptr, data, 0);
}

uint32_t DDO::Message(int32_t code, ObjMessage& message) {
    if (code == kValuesMessage) return 0;
    if (code == kNewValueMessage && HeapSelectionContains(heap, this)) {
        const auto& given = static_cast<const NewValueMessage&>(message);
        return TakeValue(given.type, given.data);
    }
    // Sizes are reset before Grouper sees the message. A reply that ends the message keeps it from
    // Grouper; otherwise both replies are combined.
    const uint32_t reply = code == kResetSizesMessage ? ResetPartSize() : 0;
    return reply & kReplyEndsMessage ? reply : reply | Grouper::Message(code, message);
}
