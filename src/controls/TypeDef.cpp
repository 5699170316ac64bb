/*
 * Keeps a control tied to the VI that defines it, by wrapping the real control as one of its own
 * parts. Values to show go down from the wrapper to the inner control, while requests for data
 * storage go up through the wrapper to its owner. Links to the definition are stored in the
 * panel's link object under the wrapper's uid, and SetReferencedVI later supplies the pointer. The
 * bounds follow from the parts, so changes of place end by measuring them again. Where a call into
 * the inner control may dispose of the wrapper, an ObjWatcher is asked before members are touched
 * again.
 */
#include "controls/TypeDef.h"

#include "heapobjs/Above.h"
#include "heapobjs/Blinking.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/GrowRecord.h"
#include "heapobjs/HeapLoad.h"
#include "heapobjs/HeapObjSaveTable.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjTrees.h"
#include "heapobjs/ObjWatcher.h"
#include "heapobjs/ObjectDrawing.h"
#include "heapobjs/ObjectQueries.h"
#include "heapobjs/ObjectState.h"
#include "heapobjs/OwnerReplies.h"
#include "heapobjs/PanelState.h"
#include "heapobjs/PreserveData.h"
#include "heapobjs/PropCall.h"
#include "heapobjs/ResizeParts.h"
#include "linker/Above.h"
#include "linker/HeapLinkRefs.h"
#include "linker/VILinkObj.h"
#include "panel/Above.h"
#include "panes/PaneMap.h"
#include "tdcore/TDAttributes.h"
#include "vi/VI.h"
#include "vi/VISettings.h"
#include "windows/EventQueue.h"
#include "windows/Input.h"

static HeapClassRegistration<TypeDef> gClass(kTypeDefClass, "Type Definition", kDDOClass, "DDO ");

// Only the stamp is bound to a member here. The second field is read by LoadObjectData, because it
// sets two members at once.
static const SaveField kFields[] = {
    Saved<&TypeDef::stamp>("stamp", kSaveColor),
    SavedByClass("kSLHDefaultValueMatchesCtlVI"),
};
const HeapObjSaveTable& TypeDef::SaveTable() const {
    static const HeapObjSaveTable table(kFields, &DDO::Table());
    return table;
}
// Takes the one tag that the table leaves to the class and hands the others to DDO. Both members
// are set only after a successful read, so a failed one leaves knowsDefault as it was.
SaveLoadErr TypeDef::LoadObjectData(HeapLoad& load, const SLTag& tag, const SaveField& field) {
    if (tag.id != SaveTag("kSLHDefaultValueMatchesCtlVI")) return DDO::LoadObjectData(load, tag, field);
    bool matches;
    if (const SaveLoadErr err = load.reader.ReadBool(&matches)) return err;
    knowsDefault = true;
    defaultMatches = matches;
    return kSLDone;
}
MgErr TypeDef::EndLoadData(HeapLoad& load) {
    // Whatever the saved flags say, GetReferencedVI has to answer null until SetReferencedVI
    // clears this bit, since no definition has been attached yet.
    objFlags |= kHasNoVI;
    // Tab comes to the control inside, of which programs ask whether it is passed over.
    if (DDO* const inner = Inner()) inner->objFlags |= objFlags & kTakesFocusKeys;
    return DDO::EndLoadData(load);
}

// A copy in the panel of another VI refers to the same definition, in that VI's context.
static void LinkCopy(const BasicObject& source, const BasicObject& copy) {
    const VirtualInstrument *const from = HeapGetVI(source.heap), *const to = HeapGetVI(copy.heap);
    // The source's reference is looked up in its master VI, but the new one goes into the link
    // object of the copy's own VI.
    const LinkObj* const theirs = from ? FindHeapLinkObj(*from->GetMasterVI(), kPanelLink) : nullptr;
    LinkObj* const panel = to ? FindHeapLinkObj(*to, kPanelLink) : nullptr;
    const HeapLinkRef* const ref =
        theirs && panel && copy.uid ? FindObjLinkRef(*theirs, FourCC("TDCC"), int32_t(source.uid)) : nullptr;
    // A source without a reference, a copy without a uid or a heap without a VI ends here, and the
    // copy then simply stays unlinked.
    if (!ref) return;
    MgErr err;
    // The identity is that of the source's definition, moved to the context of the receiving VI,
    // and the key is the uid of the copy, not of the source.
    FindOrAddTypeDefRef(&err, ref->GetIdentity().WithContext(to->Identity().GetContext()), *panel, int32_t(copy.uid));
    if (err) DbgMsg(kDWarn) << "a copy has no type definition: " << err;
}
MgErr TypeDef::CompleteCopy(BasicObject* source, int32_t mode) {
    // Two heaps of the same VI do not count as different, so a copy between them keeps its
    // definition pointer.
    const bool isForOtherVI = heap != source->heap && HeapGetVI(heap) != HeapGetVI(source->heap);
    // The pointer is dropped before the base class completes the copy, so nothing called from
    // there can reach a definition through the old VI.
    if (isForOtherVI) {
        definition = nullptr;
        objFlags |= kHasNoVI;
    }
    const MgErr err = DDO::CompleteCopy(source, mode);
    // The reference waits for a successful base copy.
    if (!err && isForOtherVI) LinkCopy(*source, *this);
    return err;
}
// Wraps a control in a new type definition and takes ownership of it: on failure the control is
// disposed of and the answer is null. On success it belongs to the returned wrapper.
BasicObject* FollowTypeDefinition(BasicObject* copy, const VirtualInstrument& definition) {
    ObjectHeap* const heap = copy->heap;
    auto* const made = static_cast<TypeDef*>(NewObject(heap, 0, kTypeDefClass));
    Part* const name = FindPart(copy, kLabelPart);
    BasicObject* const ownName = made && name ? CopyObjectTree(heap, name) : nullptr;
    // When the insertion fails, the control is not in the wrapper's list, so disposing of the
    // wrapper does not reach it and it needs a call of its own.
    if (!made || ObjListInsert(&(made->partsList = NewObjList(heap, 0)), copy, 0)) {
        if (made) DisposeObjectTree(made);
        DisposeObjectTree(copy);
        return nullptr;
    }
    auto* const inner = static_cast<DDO*>(copy);
    inner->owner = made;
    inner->partID = kTypeDefControlPart;
    // Both share one type descriptor, as they stand for the same data. Of the inner flags only the
    // indicator bit is carried over.
    made->typeDesc = inner->typeDesc;
    made->objFlags = TypeDef::kHasNoVI | (inner->objFlags & kObjIndicator);
    // The inner label is hidden only once its copy is in the wrapper, so a failed copy still
    // leaves a name on the panel.
    if (ownName && !ObjListInsert(&made->partsList, ownName, 0)) {
        ownName->owner = made;
        ShowHidePart(inner, kLabelPart, false);
    }
    const TDImpPtr& type = definition.Settings().conPaneType;
    // Only a strict definition whose type carries a typedef gives a stamp. GrowLimits tests it to
    // stop the user from resizing the control.
    if (definition.flags & viStrictTypeDef && type.HasTypedef()) made->stamp = type.GetTypedef()->TimeStamp();
    // With no rectangle and no changed part this moves no text. It places the glyph and takes the
    // bounds from the parts just inserted.
    made->Size(nullptr, 0);
    LinkObj* const panel = FindHeapLinkObj(*HeapGetVI(heap), kPanelLink);
    MgErr err = kErrNone;
    if (panel && made->uid) FindOrAddTypeDefRef(&err, definition.Identity(), *panel, int32_t(made->uid));
    // A failed link is logged only, and the caller still gets a usable control, though without a
    // reference.
    if (err) DbgMsg(kDWarn) << "a new control has no type definition: " << err;
    return made;
}
// Keeps the pointer and kHasNoVI in step, for GetReferencedVI trusts the flag and not the pointer.
// The redraw is needed because Draw greys a control whose definition is broken.
void TypeDef::SetReferencedVI(VirtualInstrument* vi) {
    definition = vi;
    objFlags = vi ? objFlags & ~kHasNoVI : objFlags | kHasNoVI;
    oUpdate(this, 0);
}

void SetTypeDefinition(BasicObject& control, VirtualInstrument* definition) {
    control.SetReferencedVI(definition);
}
// Answers whether the control agrees in type with its definition, after bringing a visible control
// up to date.
bool ShowTypeDefinition(BasicObject& control, const VirtualInstrument& definition) {
    constexpr uint32_t kFollowsLater = 0x20000000;
    if (!ObjIsHidden(&control, true)) oUpdate(&control, 0);
    // While the definition is being changed, a control that is to follow later counts as agreeing,
    // without a comparison.
    if (control.objFlags & kFollowsLater && definition.flags & viIsChanging) return true;
    // kShowsGreyed is a mask of three bits, and one of them is enough to treat the control as
    // having no type. It includes kFollowsLater, so this also holds for such a control once the
    // definition is no longer changing.
    const TDImpPtr own = control.objFlags & TypeDef::kShowsGreyed ? TDImpPtr() : ObjGetTDR(&control);
    const TDImpPtr& its = definition.Settings().conPaneType;
    // CmpTD answers zero for equal types. Two missing types agree, while a single missing one does
    // not.
    return own && its ? !own.CmpTD(its, kCmpTypedefAloneIsFine) : !own && !its;
}

// An object of another class gives 0, the same answer as a definition that is not strict.
uint32_t TypeDefStamp(const BasicObject* typeDef) {
    return ObjIsKindOf(typeDef, kTypeDefClass) ? static_cast<const TypeDef*>(typeDef)->stamp : 0;
}
// A part that has the right ID but is not a DDO counts as missing, so callers may use the result
// as a control after one null check.
DDO* TypeDef::Inner() const {
    Part* const inner = FindPart(this, kTypeDefControlPart);
    return ObjIsKindOf(inner, kDDOClass) ? static_cast<DDO*>(inner) : nullptr;
}

// The inner control and the type definition have the same value.
void* TypeDef::DataPtr(BasicObject* object, int32_t mode) {
    // Null, the wrapper itself and parts that are not controls skip the check below and get the
    // wrapper's data.
    const bool isControl = object && object != this && ObjIsKindOf(object, kDDOClass);
    // A damaged panel can have more than one inner control.
    if (isControl && (object != Inner() || !object->TypeDescIndex())) return nullptr;
    // The owner is asked on behalf of the wrapper, because it knows this object and not the
    // control inside. Without an owner there is no data.
    return owner ? owner->DataPtr(this, mode) : nullptr;
}
// Builds the recipe from the inner control when the source of the copy is known. Otherwise, or
// without an inner control, DDO builds it. The caller owns the result, and until release the
// unique_ptr frees it if adding to it throws.
DataManagerRecipe* TypeDef::OpDefDataRecipe(RecipeKind kind) {
    BasicObject* source = nullptr;
    const OpDefCopy how = GetOpDefCopyParameters(this, &source);
    const bool isInner = how != OpDefCopy::kUnknown && how != OpDefCopy::kNoSource;
    if (!isInner || !Inner()) return DDO::OpDefDataRecipe(kind);
    auto recipe = std::make_unique<DataManagerRecipe>();
    AddRecipeOf(recipe.get(), Inner(), kind, HasSource(how));
    return recipe.release();
}
uint32_t TypeDef::DisplayVal(const void* old, const void* value, int32_t form) {
    constexpr uint16_t kIsOutOfRange = 0x2000, kRangeState = 0xC;
    constexpr uint32_t kDrawsAll = 0x4;
    // A control that is not shown is only marked for a later display, and not even that when an
    // unchanged value is merely being shown again.
    if (!ObjIsShown(this)) {
        if (!gPanelState.displayUnchanged) MarkForDisplay(this);
        return 0;
    }
    DDO* const inner = Inner();
    if (!inner) {
        DbgMsg(kDWarn) << "TypeDef::DisplayVal: TypeDefODisplayVal: no ddo";
        return kReplyFailed;
    }
    if (!inner->typeDesc) return 0;
    // The inner control cannot tell from itself that its wrapper is grey, so it learns it from the
    // panel state. The OR keeps a state that an outer caller has already set.
    const PanelStateScope greyed(gPanelState.displayToGreyed,
                                 gPanelState.displayToGreyed || ObjOrOwnerIsGreyed(this, true));
    const ObjWatcher self(this);
    const bool hasRange = dsw & kRangeBits;
    // Lends the wrapper's out-of-range bit to the inner control for this one display: an inner dsw
    // of 0x0008 becomes 0x2008 when the bit is set here.
    if (hasRange) inner->dsw = uint16_t((inner->dsw & ~kIsOutOfRange) | (dsw & kIsOutOfRange));
    uint32_t reply = inner->DisplayVal(old, value, form);
    // Displaying may have disposed of the wrapper, and the inner control with it, so from here
    // only the reply is usable.
    if (!self) return reply;
    if (hasRange) {
        // The lent bit is taken back, and 0x2008 is 0x0008 again. Unless the wrapper has the bit
        // itself, it then adopts the inner state in 0xC: an own 0x4 becomes 0x8 here, but stays
        // 0x4 if 0x2000 is set.
        inner->dsw &= uint16_t(~kIsOutOfRange);
        if (!(dsw & kIsOutOfRange)) dsw = uint16_t((dsw & ~kRangeState) | (inner->dsw & kRangeState));
    }
    // The inner control has just drawn itself without the grey that Draw lays over the whole, so
    // the wrapper needs an update.
    if (objFlags & kShowsGreyed) {
        oUpdate(this, 0);
        if (objFlags & kDrawsAll) reply |= kReplyRedrawn;
    }
    return reply;
}
MgErr TypeDef::InspectState() {
    DDO* const inner = Inner();
    return inner ? inner->InspectState() : kErrNone;
}
// The inner control changes first, as its parts may then take other places, and the wrapper is
// measured again only if something did change.
uint32_t TypeDef::SetIndicator(bool indicator) {
    DDO* const inner = Inner();
    const uint32_t changed = inner ? inner->SetIndicator(indicator) : 0;
    if (changed) Size(nullptr, 0);
    return changed | DDO::SetIndicator(indicator);
}

// Sizes. The type definition's own label and caption lie where those of the inner control do.

static uint32_t AlignTopLeft(const Part* reference, Part* part) {
    if (!reference || !part) return 0;
    // With the reference at top 10, left 20 and the part at 13, 18, the part moves by -3 down and
    // 2 to the right.
    const Point by = {int16_t(reference->bounds.top - part->bounds.top),
                      int16_t(reference->bounds.left - part->bounds.left)};
    return by.v || by.h ? part->OffsetBy(by) : 0;
}
// The flag says which side leads: true moves the wrapper's text to the inner one, false moves the
// inner text to the wrapper's. A text that either side lacks counts as aligned.
uint32_t TypeDef::AlignTexts(bool byInner, int32_t textPart) {
    DDO* const inner = Inner();
    Part *const own = FindPart(this, textPart), *const its = inner ? FindPart(inner, textPart) : nullptr;
    return byInner ? AlignTopLeft(its, own) : AlignTopLeft(own, its);
}
void TypeDef::PlaceGlyph() {
    constexpr int16_t kSize = 8;
    Part* const glyph = FindPart(this, kHoverPart);
    DDO* const inner = Inner();
    if (!glyph || !inner) return;
    Rect place = {};
    inner->GetRect(&place, 2);
    // An array gives the rectangle of its frame part instead of its own.
    if (ObjIsKindOf(inner, kArrayClass)) GetPartRect(inner, kFramePart, &place, 2);
    // A square at the top left corner: a place at top 100, left 40 gives 100, 40, 108, 48. The
    // glyph is resized only when that differs from its bounds.
    const Rect r = {place.top, place.left, PinnedAdd16(place.top, kSize), PinnedAdd16(place.left, kSize)};
    if (!DEqualRect(&r, &glyph->bounds)) glyph->Size(&r, 0);
}
void TypeDef::TakeBoundsOfParts() {
    // The old bounds have to be saved before the union of the parts overwrites them.
    gPanelState.lastRect = bounds;
    bounds = UnionOfPartRects(this);
    objFlags |= kObjMoved;
    PlacesHaveChanged();
}

uint32_t TypeDef::OffsetBy(Point offset) {
    DDO* const inner = Inner();
    if (!inner) return Grouper::OffsetBy(offset);
    // Only the inner control moves by the offset. The wrapper's texts then follow by alignment,
    // which also removes an earlier difference. A failure leaves the glyph and the bounds as they
    // were.
    uint32_t failed = inner->OffsetBy(offset);
    if (!failed) failed = AlignTexts(true, kLabelPart);
    if (!failed) failed = AlignTexts(true, kCaptionPart);
    if (failed) return failed;
    PlaceGlyph();
    TakeBoundsOfParts();
    return 0;
}
// A given rectangle is left to DDO. A null one means that the parts have moved and the wrapper has
// to fit them again.
uint32_t TypeDef::Size(const Rect* r, int32_t changedPart) {
    DDO* const inner = Inner();
    if (r || !inner) return DDO::Size(r, changedPart);
    uint32_t failed = 0;
    // When a label or caption was changed, the wrapper's text leads and the inner one follows.
    // After a change of another part it is the other way round, and 0 aligns neither.
    if (changedPart == kLabelPart || changedPart == kCaptionPart) {
        failed = AlignTexts(false, changedPart);
    } else if (changedPart) {
        failed = AlignTexts(true, kLabelPart);
        if (!failed) failed = AlignTexts(true, kCaptionPart);
    }
    PlaceGlyph();
    if (!failed) TakeBoundsOfParts();
    return failed;
}
uint32_t TypeDef::UpdateSystemScrollbarSize() {
    Size(nullptr, 0);
    return 0;
}
void TypeDef::GetRect(Rect* out, int32_t selector) {
    // These two selectors ask for places that belong to the inner control.
    DDO* const inner = selector == 2 || selector == 5 ? Inner() : nullptr;
    if (inner)
        inner->GetRect(out, selector);
    else
        DDO::GetRect(out, selector);
}
// The inner control decides how it grows. Without one, the handles are blocked and the owner is
// still told.
uint32_t TypeDef::PrepareGrow(uint32_t options, GrowRecord& grow) {
    DDO* const inner = Inner();
    if (inner) return inner->PrepareGrow(options, grow);
    GrabHandlesPreventGrowing(grow);
    return PassGrowInfoToOwner(this, options, grow, true);
}
uint32_t TypeDef::GrowLimits(uint32_t options, GrowRecord& grow, bool passUp) {
    constexpr uint32_t kByProgram = 0x1;
    // The user may still grow the labels of a strict instance, and a program, marked by bit 0x1,
    // is not held back here.
    if (stamp && !(options & kByProgram)) GrabHandlesPreventGrowingExceptLabels(this, grow);
    return DDO::GrowLimits(options, grow, passUp);
}

// Drawing.

void TypeDef::Draw(void* data, int32_t mode) {
    if (IsHidden() || !ObjNeedsDraw(this)) return;
    DDO* const inner = Inner();
    // The blink state goes to the inner control alone, and the other parts are drawn in the plain
    // mode. Likewise only the inner control gets the data, and only if it has a type.
    const int32_t state = ObjBlinkDrawState(this, mode);
    ForEachPartFromBack([&](BasicObject* part) {
        if (!part->IsHidden() || gPanelState.drawEverything)
            part->Draw(part == inner && inner->typeDesc ? data : nullptr, part == inner ? state : mode);
    });
    DrawMarks();
    // Greying comes after the parts and the marks because it is painted over them.
    const VirtualInstrument* const vi = GetReferencedVI();
    const bool isBroken = vi && vi->linkObj && vi->linkObj->IsBad();
    if (isBroken || objFlags & kShowsGreyed)
        PaintBackgroundInContainer(this, bounds, GetObjCanvasColor(this, kCanvasColor), true);
    else if (inner && MustGreyOut(inner))  // it was saved grey: its label and caption are parts of this control
        for (const int32_t id : {kLabelPart, kCaptionPart}) {
            const Part* const text = FindPart(this, id);
            if (text && !ObjIsHidden(text, true)) PaintBackgroundInContainer(this, text->bounds, kCanvasColor, true);
        }
}

// Actions.

uint32_t TypeDef::DoitInner(DoitStep at, uint32_t action, ActionRecord& record) {
    DDO* const inner = Inner();
    if (!inner) return 0;
    const ObjWatcher self(this);
    *at = {this, kDDOKind, kPartByIndex, ObjListSearch(partsList, inner)};
    const DoitStep next = at.Next();
    if (!next) return 0;
    EndAtControl(next, inner);
    const uint32_t reply = inner->Doit(next, action, record);
    return !self || reply & kReplyFailed ? reply : DDOCheckReply(this, kTypeDefControlPart, reply);
}

// These methods concern the wrapper itself, and Doit sends others to the inner control. A null
// call is not an own method.
static bool IsOwnMethod(const MethodCall* call) {
    static constexpr uint32_t kOwn[] = {0x6331C09, 0x6331C0A, 0x634A800, 0x634A801, 0x6331C16, 0x6331C17};
    for (const uint32_t id : kOwn) {
        if (call && call->id == id) return true;
    }
    return false;
}
static bool IsFocusKey(const ActionRecord& record) {
    if (!IsKey(record.event)) return false;
    const uint16_t key = record.event.input.virtualKey;
    return key == vkFocusForward || key == vkFocusBackward || key == vkHotKeyFocus || key == vkAttrFocus;
}
// Resizing, properties and foreign methods aimed at the wrapper go to the inner control before
// CanOperateForAction is asked. The rest needs that permission.
uint32_t TypeDef::Doit(DoitStep at, uint32_t action, ActionRecord& record) {
    if (!at) return 0;
    const bool isForItself = at->part == kObjectItself;
    if (isForItself && (action == kResizeByAction || action == kPropertyAction ||
                        (action == kMethodAction && !IsOwnMethod(record.method))))
        return DoitInner(at, action, record);
    const ObjWatcher self(this);
    const bool wasGreyed = ObjOrOwnerIsGreyed(this, true);
    const bool isAllowed = CanOperateForAction(this, action, record);
    // A refused focus key answers that it was not taken, where other refused actions answer 0.
    if (isForItself && action == kEventAction && IsFocusKey(record))
        return isAllowed ? DoitInner(at, action, record) : uint32_t{kReplyNotTaken};
    const uint32_t reply = isAllowed ? DDO::Doit(at, action, record) : 0;
    if (!self) return reply;
    // The action may have greyed the control or its owner, or ended that, which changes how the
    // whole wrapper is drawn.
    if (wasGreyed != ObjOrOwnerIsGreyed(this, true)) oUpdate(this, 0);
    if (reply & kReplyValueChanged && objFlags & kShowsGreyed) {
        if (DDO* const inner = Inner()) oUpdate(inner, 0);
    }
    return reply;
}

uint32_t TypeDef::Message(int32_t code, ObjMessage& message) {
    if (code != kValuesMessage) return DDO::Message(code, message);
    if (DDO* const inner = Inner()) return oMessage(inner, code, message);
    DbgMsg(kDWarn) << "TypeDef has no ddo";
    return kReplyFailed;
}

// Opens the menu of the inner control.
uint32_t TypeDef::InternalPopUp(ActionRecord& record) {
    DDO* const inner = Inner();
    if (!inner) {
        DbgMsg(kDWarn) << "TypeDef::InternalPopUp: no TD DDO";
        return kReplyFailed;
    }
    const ObjWatcher self(this);
    // The level is raised only for the nested call. The record belongs to the caller, so the level
    // is lowered again even if the wrapper is gone.
    record.popUp.level++;
    const uint32_t reply = oInternalPopUp(inner, record);
    record.popUp.level--;
    return self && reply ? DDOCheckReply(this, kTypeDefControlPart, reply) : reply;
}
