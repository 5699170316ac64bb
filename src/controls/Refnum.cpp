/*
 * Implements the controls that hold a reference. The base class only settles whether the user may
 * resize one; the final class adds a nested control, held in ddo, that shows the type, and a text
 * part that shows the name. Copying, traversing, searching, moving and drawing run over the
 * control's own parts and also over what TypeDisplay answers, so a new operation on the whole
 * control has to do both. What changes the nested control's size is followed by FitContent, which
 * makes the frame fit through SizeFrame. Properties and methods for programs stand in tables by
 * class, and RefClass derives the class from the data type.
 */
#include "controls/Refnum.h"

#include <algorithm>

#include "QXManager/Colors.h"
#include "QXManager/Fonts.h"
#include "QXManager/TextRecord.h"
#include "abilities/InterfaceLinkObj.h"
#include "controls/IOName.h"
#include "controls/TextBoxes.h"
#include "heapobjs/Cosmetic.h"
#include "heapobjs/DocMods.h"
#include "heapobjs/DoitPaths.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/GrowRecord.h"
#include "heapobjs/HeapObjSaveTable.h"
#include "heapobjs/Label.h"
#include "heapobjs/MultiCosmetic.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjWatcher.h"
#include "heapobjs/ObjectDrawing.h"
#include "heapobjs/ObjectProperties.h"
#include "heapobjs/ObjectQueries.h"
#include "heapobjs/ObjectState.h"
#include "heapobjs/PanelState.h"
#include "heapobjs/ResizeParts.h"
#include "heapobjs/Traversal.h"
#include "linker/HeapLinkRefs.h"
#include "linker/VILinkObj.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/PathExtensions.h"
#include "mgcore/StringUtils.h"
#include "objmgr/ObjectManager.h"
#include "qxrt/Errors.h"
#include "tdcore/Above.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDContainerRefnum.h"
#include "tdcore/TDDataType.h"
#include "tdcore/TDIVIOMId.h"
#include "tdcore/TDOMIdKinds.h"
#include "tdcore/TDOMIdRefnum.h"
#include "tdcore/TDQXObjOMId.h"
#include "tdcore/TDRefnumImp.h"
#include "typedesc/ObjectClasses.h"
#include "undo/Backups.h"
#include "vi/VI.h"
#include "windows/EventQueue.h"
#include "windows/Input.h"

static HeapClassRegistration<BaseRefNum> gBaseClass(kBaseRefNumClass, "Base RefNum", kDDOClass, "DDO ");
static HeapClassRegistration<StdRefNum> gClass(kRefNumClass, "RefNum", kBaseRefNumClass, "DDO ");

static const SaveField kFields[] = {Saved<&StdRefNum::ddo>("ddo", kSaveOwnObject)};
const HeapObjSaveTable& StdRefNum::SaveTable() const {
    // Made on the first call, so it doesn't depend on the order in which the files' static objects
    // are set up.
    static const HeapObjSaveTable table(kFields, &DDO::Table());
    return table;
}

// Always refuses: the warning is logged and the caller gets null.
BasicObject* BaseRefNum::Init(Point, int16_t) {
    DbgMsg(kDWarn) << "References come with their panels";
    return nullptr;
}

// References whose size says nothing keep it.
bool BaseRefNum::CanGrow() const {
    const TDImpPtr type = ObjGetTDR(this);
    return type.IsDataLogRefnum() || type.IsTagRefnum();
}
// A reference of fixed size still passes the grow record on to its owner after its handles are
// blocked, so the owner isn't left out of the operation.
uint32_t BaseRefNum::PrepareGrow(uint32_t options, GrowRecord& grow) {
    if (CanGrow()) return DDO::PrepareGrow(options, grow);
    GrabHandlesPreventGrowing(grow);
    return PassGrowInfoToOwner(this, options, grow, true);
}
// Asks CanGrow just as PrepareGrow does. The two have to agree, or the handles offered wouldn't
// match the limits. Labels are exempt here, and the caller decides about passUp, while PrepareGrow
// sets it to true.
uint32_t BaseRefNum::GrowLimits(uint32_t options, GrowRecord& grow, bool passUp) {
    if (CanGrow()) return DDO::GrowLimits(options, grow, passUp);
    GrabHandlesPreventGrowingExceptLabels(this, grow);
    return PassGrowInfoToOwner(this, options, grow, passUp);
}

// The control that shows the type, and the part with the name.

DDO* StdRefNum::TypeDisplay() const {
    // An object that belongs to another owner counts as none, too, so callers don't act on a
    // control that isn't this one's.
    return ObjIsKindOf(ddo, kDDOClass) && ddo->owner == this ? static_cast<DDO*>(ddo) : nullptr;
}
StdTag* StdRefNum::NamePart() const {
    Part* const part = FindPart(this, kRefnumNamePart);
    return ObjIsKindOf(part, kTagClass) ? static_cast<StdTag*>(part) : nullptr;
}
// The copy of an object is found through its scratch field. One that is set already means that
// this control has been copied, and a second call does nothing. DDO's part comes first because it
// makes the copy that the nested control is then hung on.
MgErr StdRefNum::CopyToHeap(ObjectHeap* to, Point offset, uint32_t flags) {
    if (ObjGetScratch(this)) return kErrNone;
    const MgErr err = DDO::CopyToHeap(to, offset, flags);
    auto* const copy = static_cast<StdRefNum*>(ObjGetScratch(this));
    if (!copy) return err;
    // Cleared before the returns below, so that a copy without a type control of its own holds
    // null and not an object of the source.
    copy->ddo = nullptr;
    DDO* const its = err ? nullptr : TypeDisplay();
    if (!its) return err;
    // The nested control moves by the same offset. If it left a copy behind in spite of an error,
    // that is still attached, and the error is returned. Without the new owner, TypeDisplay of the
    // copy would reject it.
    const MgErr failed = its->CopyToHeap(to, offset, flags);
    copy->ddo = ObjGetScratch(its);
    if (copy->ddo) copy->ddo->owner = copy;
    return failed;
}
void StdRefNum::RedirectToScratch() {
    // ddo is exchanged here because it is a field of this class; DDO then sees to its own.
    ddo = oGetScratch(ddo);
    DDO::RedirectToScratch();
}
uint32_t StdRefNum::Traverse(ObjTraversal& walk) {
    return TraverseWithMore<DDO>(this, walk, [this](auto goOn) { goOn(TypeDisplay()); });
}
// DDO is searched first, and any reply but 0 ends the search. It gets a local flag instead of the
// caller's, so *goesIn stays as it was; when DDO clears the local one, the nested control is
// skipped.
uint32_t StdRefNum::FindMatch(ObjSearch& search, uint32_t flags, bool* goesIn) {
    bool goesOn = *goesIn;
    const uint32_t reply = DDO::FindMatch(search, flags, &goesOn);
    DDO* const its = !reply && goesOn ? TypeDisplay() : nullptr;
    return its ? its->FindMatch(search, flags, &goesOn) : reply;
}

// Sizes.

uint32_t StdRefNum::OffsetBy(Point offset) {
    const uint32_t reply = DDO::OffsetBy(offset);
    DDO* const its = reply ? nullptr : TypeDisplay();
    return its ? its->OffsetBy(offset) : reply;
}
uint32_t StdRefNum::Size(const Rect* r, int32_t changedPart) {
    // For a change of either text the layout starts from the part that AdjustMaster names, not
    // from the text.
    if (changedPart == kTextPart || changedPart == kRefnumTextPart) changedPart = AdjustMaster(this, changedPart);
    return DDO::Size(r, changedPart);
}
static constexpr uint32_t kFitsType = 0x10000;  // a flag: the control of the type shows, else an icon
// Resizes the frame alone and then lays out the whole control with the frame as the changed part.
// If the frame fails, the rest stays as it was.
uint32_t StdRefNum::SizeFrame(Part* frame, Rect place) {
    // Kept now, as Size replaces the bounds; gPanelState.lastRect has to hold the old ones before
    // the layout of the control runs.
    const Rect before = frame->bounds;
    if (frame->Size(&place, 0) & kReplyFailed) return kReplyFailed;
    gPanelState.lastRect = before;
    const uint32_t reply = Size(nullptr, kFramePart);
    oUpdate(this, 0);
    // Success is reported as kReplyResized alone, whatever other bits the layout answered.
    return reply & kReplyFailed ? reply : uint32_t{kReplyResized};
}
// Makes the frame fit around the control that shows the type.
uint32_t StdRefNum::FitContent() {
    constexpr int16_t kMargin = 5;
    DDO* const its = TypeDisplay();
    Part *const content = FindPart(this, kContentPart), *const frame = FindPart(this, kFramePart);
    // Nothing is to be fitted without a type control or a frame, while the icon shows, or when the
    // type control fills the content exactly. The update is still needed then, as ToggleStyle may
    // have changed the looks but not the size.
    if (!its || !content || !frame || !(objFlags & kFitsType) || DEqualRect(&its->bounds, &content->bounds)) {
        oUpdate(this, 0);
        return 0;
    }
    // This covers the old area; SizeFrame updates again once the new size holds.
    oUpdate(this, 0);
    Rect place = its->bounds;
    // A negative inset enlarges: a type control from 20, 30 to 60, 130 gives a frame from 15, 25
    // to 65, 135.
    DInsetRect(&place, -kMargin, -kMargin);
    return SizeFrame(frame, place);
}
// Flips flags instead of setting them, so a second call brings the first look back. This relies on
// the parts being in step with kFitsType: one that is hidden in the wrong style would stay wrong
// in both.
uint32_t StdRefNum::ToggleStyle(int16_t iconWidth) {
    constexpr int16_t kIconHeight = 48;
    constexpr int32_t kClassIconPart = 97, kIconFramePart = 98;
    constexpr uint32_t kOfMain = 0x20, kOfType = kObjHidden | kObjNotHit | 0x20;
    oUpdate(this, 0);
    objFlags ^= kFitsType;
    if (Part* const main = FindPart(this, kMainPart)) {
        main->objFlags ^= kOfMain;
        if (main->IsKindOf(kMultiCosmeticClass)) {
            // The picture changes between two: index 0 becomes 1, and any other index becomes 0.
            const auto other = int16_t(!static_cast<const MultiCosmetic*>(main)->index);
            main->DisplayVal(nullptr, &other, 0);
        }
    }
    for (const int32_t id :
         std::initializer_list<int32_t>{kContentPart, kRefnumGlyphPart, kClassIconPart, kIconFramePart, kBoundingPart})
        if (Part* const part = FindPart(this, id)) part->objFlags ^= kObjHidden;
    if (DDO* const its = TypeDisplay()) its->objFlags ^= kOfType;
    SetHeapDocMod(heap, kLooksChanged);
    Part* const frame = FindPart(this, kFramePart);
    // kFitsType has been flipped above, so it tells the new style here. Without a frame,
    // FitContent only updates.
    if (objFlags & kFitsType || !frame) return FitContent();
    const Rect& now = frame->bounds;
    // The corner at the top left stays. With top 100, left 50 and iconWidth 64 the frame ends at
    // 148, 114. The rectangle is built before the call, so it doesn't matter that now refers to
    // the bounds which SizeFrame changes.
    return SizeFrame(frame, {now.top, now.left, PinnedAdd16(now.top, kIconHeight), PinnedAdd16(now.left, iconWidth)});
}
// The nested control goes first, and the frame is fitted again if it changed. The name part is
// told only for tag references. The replies are joined, so a change in one of the three is enough
// to report one.
uint32_t StdRefNum::SetIndicator(bool indicator) {
    DDO* const its = TypeDisplay();
    uint32_t changed = its ? its->SetIndicator(indicator) : 0;
    if (changed) FitContent();
    changed |= DDO::SetIndicator(indicator);
    StdTag* const name = ObjGetTDR(this).IsTagRefnum() ? NamePart() : nullptr;
    return name ? changed | name->SetIndicator(indicator) : changed;
}

// Names.

bool StdRefNum::IsTypeCompatible(const TDImpPtr& type) {
    // The comparison answers differences as bits. kHarmless comes to 0x81899, so a result of 0x1
    // still fits, while 0x2 doesn't. A tag type is accepted whatever the comparison says.
    constexpr uint32_t kHarmless = ~0xFFF7E766u, kCompareRefnums = 0x40002000;
    return !(ObjGetTDR(this).CmpTD(type, kCompareRefnums) & ~kHarmless) || type.IsTag();
}

// Null means that there was no value, that the type isn't one of the three kinds with names, or
// that no name was copied.
LStrHandle StdRefNum::CopyName(const void* value) const {
    const TDImpPtr type = ObjGetTDR(this);
    LStrHandle name = nullptr;
    if (value && (type.IsTagRefnum() || type.IsUDRefnum() || type.IsTevrinRefnum()))
        CopyRefnumName(*type, value, &name, -1);  // the whole name
    return name;
}
// Finds the place of the value through the owner, so a control without one can't store a name.
// Other types than tag references are refused before the backup is made.
MgErr StdRefNum::StoreName(const uint8_t* name, int32_t length) {
    const TDImpPtr type = ObjGetTDR(this);
    void* const value = owner ? owner->DataPtr(this, kDataWritten) : nullptr;
    if (!value || !type.IsTagRefnum()) return kErrBadArg;
    // The backup must precede the change; if it fails, the value is left alone.
    if (const MgErr err = BkUpDSObject(heap, this, 0)) return err;
    LStrHandle text = nullptr;
    MgErr err = LStrFromPtr(&text, length, name);
    // The name travels as a string value that is converted to the reference's type. The temporary
    // string is released on success and on failure alike.
    if (!err) err = GetStringTDR().CopyDataConvert(type, &text, value);
    DSDisposeHandle(reinterpret_cast<UHandle>(text));
    return err;
}

// The name part gets neither the old nor the new value. A control that doesn't show, or has no
// name part, answers 0.
uint32_t StdRefNum::DisplayVal(const void*, const void*, int32_t form) {
    StdTag* const name = ObjIsShown(this) ? NamePart() : nullptr;
    return name ? name->DisplayVal(nullptr, nullptr, form) : 0;
}

// Drawing.

void DrawKindName(const Part& part, std::string_view name) {
    if (DEmptyRect(&part.bounds)) return;
    DDrawTextInRect(&part.bounds, kWrapWords | kAlignCenter | kCenterVertically,
                    reinterpret_cast<const uint8_t*>(name.data()), int32_t(name.size()), gStandardFonts.application,
                    uint64_t{kNoColor} << 32);
}

// Goes from the heap's VI to its master, since the panel's link object is looked up there, and
// compares the object's uid with those that each reference lists. The kind is tested before the
// cast, because the panel may hold references of other kinds.
const HeapLinkRef* FindXCtlHeapRef(const BasicObject& object, bool isExact) {
    const VirtualInstrument* const vi = HeapGetVI(object.heap);
    const LinkObj* const panel = vi ? FindHeapLinkObj(*vi->GetMasterVI(), kPanelLink) : nullptr;
    if (!panel) return nullptr;
    for (const LinkRef* const ref : panel->GetHeldLinkRefs())
        if (isExact ? ref->GetType() == kPanelToXCtl : ref->IsKindOf(kPanelToXCtl))
            if (static_cast<const HeapLinkRef*>(ref)->HasObject(int32_t(object.uid)))
                return static_cast<const HeapLinkRef*>(ref);
    return nullptr;
}
const HeapLinkRef* FindXCtlRefForRefnum(const BasicObject& refnum, uint32_t libraryKind) {
    return libraryKind == kXCtlLink ? FindXCtlHeapRef(refnum, false) : nullptr;
}

// The name of the library that makes the objects, or of their class; empty for references to other things.
static std::string KindNameOf(const BasicObject& refnum, const TDImpPtr& type) {
    // For a type that doesn't refer to QX objects the id stays empty and so does the name, which
    // tells Draw to write none.
    const TDOMIdRead<TDQXObjOMIdImp> id(type.IsQXObjRefnum() ? GetOMIdPtr(type) : TDOMIdImpPtr());
    if (!id) return {};
    // A library takes precedence over the class. Its name loses the extension, so Dial.abc would
    // show as Dial.
    if (const HeapLinkRef* const library = FindXCtlRefForRefnum(refnum, id->LibraryCode())) {
        std::string name = library->GetIdentity().GetName();
        PathStringStripExtension(&name);
        return name;
    }
    const char* const name = QXObjClassName(id->ClassID());
    // A std::string can't be made from null, so a class without a name gives an empty one.
    return name ? name : "";
}

void StdRefNum::Draw(void*, int32_t mode) {
    if (ObjIsHidden(this, true) && !gPanelState.drawEverything) return;
    // Worked out once, ahead of the loop, as several parts may show it.
    const std::string kindName = KindNameOf(*this, ObjGetTDR(this));
    const int32_t state = CheckDrawState(heap, mode);
    ForEachPartFromBack([&](BasicObject* object) {
        if (object->IsHidden() && !gPanelState.drawEverything) return;
        auto* const part = object->IsKindOf(kPartClass) ? static_cast<Part*>(object) : nullptr;
        const int32_t id = part ? part->partID : 0;
        DrawPart(this, nullptr, object, state);
        if (!part) return;
        // The type control is drawn right after the content part, so parts nearer the front come
        // out on top of it. It is clipped to the content, and the clip is put back before the next
        // part is drawn.
        DDO* const its = id == kContentPart ? TypeDisplay() : nullptr;
        if (its && !its->IsHidden()) {
            WClipSave clip;
            WLimitClipRect(&part->bounds, &clip);
            its->Draw(nullptr, kDrawAll);
            WRestoreClip(&clip);
        }
        // A cosmetic without an image has room for the name. Labels are left out, since they have
        // text of their own.
        const bool isPlain =
            part->IsKindOf(kCosmeticClass) && !part->IsKindOf(kLabelClass) && !static_cast<Cosmetic*>(part)->image;
        if ((id == kRefnumGlyphPart || isPlain) && !kindName.empty()) DrawKindName(*part, kindName);
    });
    // Marks come after all parts, so that no part covers them.
    DrawMarks();
}

// Actions. Keys that move the focus lead to the name.

DoitStep StdRefNum::GoToNamePart(DoitStep at) {
    // Rewrites the path in place: one step selects the name by its index in the parts list, and
    // the next ends at it. Doit can therefore ignore the result and pass on the same path. Without
    // a name the path isn't touched, and an empty step is returned.
    StdTag* const name = NamePart();
    const int32_t index = name ? ObjListSearch(partsList, name) : -1;
    if (index < 0) return {};
    InitDoitRec(at, this, kDDOKind, kPartByIndex, index);
    const DoitStep next = at.Next();
    EndAtControl(next, name);
    return next;
}
// A click that DDO would track on the content part is swallowed; the control there only shows the
// type. Other actions pass unchanged.
uint32_t StdRefNum::Mouse(const ToolRecord& tool, DoitStep at, ActionRecord& record) {
    const uint32_t action = DDO::Mouse(tool, at, record);
    const bool isOnType = action == kTrackAction && record.partID == kContentPart;
    return isOnType ? uint32_t{kSwallowedAction} : action;
}
uint32_t StdRefNum::Doit(DoitStep at, uint32_t action, ActionRecord& record) {
    if (!at) return 0;
    // Actions can dispose of this control. The watcher turns false then, and no member may be used
    // any more, so it is tested before FitContent.
    const ObjWatcher self(this);
    if (at->part == kElementOfList) {  // for the control that shows the type
        DDO* const its = TypeDisplay();
        // The path must lead to the very object in ddo; a path to another one is answered with 0.
        if (!its || at.Peek()->object != its) return 0;
        const uint32_t reply = its->Doit(at.Peek(), action, record);
        return !self || reply & kReplyFailed || !(reply & kReplyResized) ? reply : reply | FitContent();
    }
    const bool isKey = action == kEventAction && IsKey(record.event);
    const uint16_t key = record.event.input.virtualKey;
    const bool entersIt = key == vkFocusForward || key == vkFocusBackward || key == vkHotKeyFocus || key == vkAttrFocus;
    // Only a focus key aimed at the control itself is redirected, and only if the control can take
    // it now. Otherwise the path stays as it came. The whole name is marked as selected before DDO
    // handles the new path.
    if (at->part == kObjectItself && isKey && entersIt && !TabPassesOver(this, key) && NamePart() &&
        PartIsOperable(this) && !ObjIsHidden(this, true) && !ObjIsDisabled(this, true)) {
        record.text.start = 0;
        record.text.end = INT32_MAX;
        GoToNamePart(at);
    }
    return DDO::Doit(at, action, record);
}

// Properties.

static bool IsOfNamesOfAKind(uint32_t property) {
    constexpr uint32_t kFirst[] = {0xB55EAC00, 0xD76C3000, 0xE354B000, 0xE67CB800, 0x2F3FC00, 0x7C86E800, 0x78CA7000};
    return std::find(std::begin(kFirst), std::end(kFirst), property & ~uint32_t{0x1F}) != std::end(kFirst);
}
// The order of the tests decides. Within the UD references the Plivex ones and those named ZDDAQ
// are picked out before the tag and flatten kinds, and ddo counts only when no kind of type has
// matched.
int32_t StdRefNum::RefClass() const {
    constexpr int32_t kSessionWithName = 67, kSessionWithData = 122;
    const TDImpPtr type = ObjGetTDR(this);
    if (type.IsVisaRefnum()) return kVISANameRefClass;
    if (type.IsIVIRefnum()) return kIVINameRefClass;
    if (type.IsUDRefnum()) {
        const char* const name = OMIdTypeName(GetOMIdPtr(type));
        if (type.IsPlivexRefnum() || (name && std::string_view(name) == "ZDDAQ")) return kPlivexNameRefClass;
        return type.IsUDTagRefnum()                   ? kSessionWithName
               : type.IsUserDefinedTagFlattenRefnum() ? kSessionWithData
                                                      : int32_t{kSessionRefnumRefClass};
    }
    if (type.IsQXObjRefnum()) return type.QXObjRefnumQuery3() ? kVIRefnumRefClass : kObjectRefnumRefClass;
    if (type.IsDataValueRefnum()) return kDataValueRefnumRefClass;
    return ddo ? int32_t{kTypedRefnumRefClass} : 0;
}
static uint32_t TypeControl(StdRefNum* refnum, PropCall& call) {
    return PropertyOfSubObject(refnum->TypeDisplay(), 5, call);
}
static uint32_t DataOfType(StdRefNum* refnum, PropCall& call) {
    const TDImpPtr type = ObjGetTDR(refnum);
    return TDRead<TDRCRefnumImp>(type) ? DataOfTypeProperty(type, call) : call.Fail(kErrTypeNotSupported);
}
static uint32_t IsStrictVI(StdRefNum* refnum, PropCall& call) {
    return call.Give(ObjGetTDR(refnum).QXObjRefnumOMIdQuery());
}
static uint32_t ClassName(StdRefNum* refnum, PropCall& call) {
    const TDImpPtr type = ObjGetTDR(refnum);
    if (!type.IsRefnum()) return call.Fail(kErrTypeNotSupported);
    const char* const name = type.IsQXObjRefnum() ? QXObjClassName(type.OMIdKind()) : IOClassName(GetOMIdPtr(type));
    // A caller may leave out the place for the result; that is no error. A class without a name
    // gives an empty string.
    return call.Value().data && call.Value().SetString(name ? name : "") ? call.Fail(kErrNoMemory) : 0;
}
static uint32_t IsExternal(StdRefNum* refnum, PropCall& call) {
    const TDImpPtr type = ObjGetTDR(refnum);
    if (type.IsDataValueRefnum()) return call.Give(type.IsExternalDataValueRefnum());
    DbgMsg(kDWarn) << "Invalid TD in Data Value Refnum control/constant.";
    return call.Fail(kErrNoObject);
}

// Programs know some properties by a second id, too.
static constexpr PropRow kRows[] = {{0x6334400, By<DataOfType>}, {0x4F806401, By<DataOfType>}};
static constexpr PropRow kTypedRows[] = {
    {0x6335000, By<TypeControl>, kPropControlRef, kPropRefFlags},
    {0x3E256401, By<TypeControl>, kPropControlRef, kPropRefFlags},
};
static constexpr PropRow kVIRows[] = {{0x699BE400, By<IsStrictVI>, kPropAnyType, kPropLookFlags | kPropReadOnlyFlag}};
static constexpr PropRow kSessionRows[] = {
    {0x590A2800, By<ClassName>, kPropAnyType, kPropLookFlags | kPropOfEditors},
    {0x67D22C00, By<ClassName>, kPropAnyType, kPropLookFlags | kPropOfEditors},
};
static constexpr PropRow kDataValueRows[] = {
    {0x2CDBD000, By<IsExternal>, kPropAnyType, kPropLookFlags | kPropOfEditors},
    {0x46A34800, By<IsExternal>, kPropAnyType, kPropLookFlags | kPropOfEditors},
};
// A property goes into the table of the class for which RefClass answers, as its getter relies on
// the type having been sorted that way.
static const PropRows gProperties(kRefnumRefClass, kRows), gTypedProperties(kTypedRefnumRefClass, kTypedRows),
    gVIProperties(kVIRefnumRefClass, kVIRows), gSessionProperties(kSessionRefnumRefClass, kSessionRows),
    gDataValueProperties(kDataValueRefnumRefClass, kDataValueRows);

// Two sorts of ids belong to the name: the block from 0x6346400 to 0x634641F and those that
// IsOfNamesOfAKind knows. The name part answers them, and without one the call fails instead of
// falling back to the base class.
uint32_t StdRefNum::Property(PropCall& call) {
    constexpr uint32_t kFirstIOName = 0x6346400, kLastIOName = 0x634641F;
    const uint32_t id = call.Id();
    if ((id < kFirstIOName || id > kLastIOName) && !IsOfNamesOfAKind(id)) return BaseRefNum::Property(call);
    return NamePart() ? NamePart()->Property(call) : call.Fail(kErrNoPart);
}

// Methods.

// Sets the class of the instruments that the control names. Values are alike for all classes, so the control keeps its
// own.
uint32_t StdRefNum::SetClass(uint16_t kind, MethodCall& call) {
    // kind is fixed by the row of the method table, so a method for one kind is refused by a
    // control of another.
    if (RefnumKindOf(ObjGetTDR(this)) != kind) return call.Fail(kErrNotSupported);
    constexpr int32_t kLongestName = 253;  // the longest that types can be saved with
    const PropEntry* const given = call.count > 1 ? &call.parameters[1] : nullptr;
    const LStrHandle name =
        given && given->data && given->type.IsString() ? *static_cast<LStrHandle*>(given->data) : nullptr;
    // A call without the second parameter, or without data for it, changes nothing and succeeds. A
    // parameter that isn't a string counts as an empty name.
    if (!given || !given->data) return 0;
    const std::string text = LStrHandleToStdString(name);
    // A name of 253 bytes passes and one of 254 doesn't. The ids are made from C strings, so a
    // zero byte would cut the name short unnoticed.
    if (text.size() > kLongestName || text.find('\0') != std::string::npos) return call.Fail(kErrBadArg);
    const VirtualInstrument* const vi = HeapGetVI(heap);
    if (!vi || vi->Execution().IsRunning()) return call.Fail(kErrNotWhileRunning);
    const TDOMIdImpPtr id =
        kind == kRefnumIVI ? MakeCanonicalIVIOMId(text.c_str()) : MakeCanonicalIOOMId(kind, text.c_str());
    const TDImpPtr type = id ? MakeCanonicalRefnumTD(id) : TDImpPtr();
    if (!type) return call.Fail(kErrNoMemory);
    OMFindClass(id);
    if (const MgErr err = UseType(type)) return call.Fail(err);
    // This has to follow UseType, since the name part takes its attributes from the type that the
    // control has now.
    if (StdTag* const part = NamePart()) part->TakeAttributesFromType(ObjGetTDR(this));
    oUpdate(this, 0);
    return 0;
}

static constexpr MethodRow kVISAMethods[] = {
    {0x6354B000, By<&StdRefNum::SetClass, kRefnumVisa>, kMethodForViewers},
    {0x43106C00, By<&StdRefNum::SetClass, kRefnumVisa>, kMethodForViewers},
};
static constexpr MethodRow kIVIMethods[] = {
    {0x667CB800, By<&StdRefNum::SetClass, kRefnumIVI>, kMethodForViewers},
    {0x10CC2800, By<&StdRefNum::SetClass, kRefnumIVI>, kMethodForViewers},
};
// These ids are listed so that callers get kErrNotServed for them.
static constexpr MethodRow kVIMethods[] = {{0x699BE000, 0x699BE003, RefuseCall<kErrNotServed>}};
static constexpr MethodRow kObjectMethods[] = {{0x5E48E400, RefuseCall<kErrNotServed>}};
static const MethodRows gVISAMethods(kVISANameRefClass, kVISAMethods), gIVIMethods(kIVINameRefClass, kIVIMethods),
    gVIMethods(kVIRefnumRefClass, kVIMethods), gObjectMethods(kObjectRefnumRefClass, kObjectMethods);
