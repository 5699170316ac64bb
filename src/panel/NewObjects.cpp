/*
 * Makes new objects on panels, from a class name or as a copy of the control in a file, moves them
 * to their place and arranges their labels and number formats. To drop an object into a pane,
 * Place puts a Placement into gPlacement and sends kPlaceAction along the path to the pane;
 * PlaceNewObject takes the Placement from there, makes the object and has the pane adopt it.
 * AdoptFocusPath then extends the path to the object, and for a label to be edited its reply makes
 * Place send a second action. So gPlacement must be set, and the path built, before the action is
 * sent.
 */
#include "panel/NewObjects.h"

#include "QXManager/DisplayFormat.h"
#include "QXManager/TextRecord.h"
#include "actions/Requests.h"
#include "context/ContextService.h"
#include "execsupp/TextResults.h"
#include "heapobjs/Above.h"
#include "heapobjs/Adoption.h"
#include "heapobjs/DocMods.h"
#include "heapobjs/DoitPaths.h"
#include "heapobjs/EventContexts.h"
#include "heapobjs/FPDCO.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/LabelEditing.h"
#include "heapobjs/MultiLabel.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjTrees.h"
#include "heapobjs/ObjWatcher.h"
#include "heapobjs/PanelState.h"
#include "heapobjs/Selection.h"
#include "linker/LinkIdentity.h"
#include "linker/LoadState.h"
#include "linker/VILoad.h"
#include "mgcore/ConfigManager.h"
#include "mgcore/PathRef.h"
#include "mgcore/Settings.h"
#include "mgcore/StringUtils.h"
#include "panel/Above.h"
#include "panel/PanelLoading.h"
#include "panes/Above.h"
#include "panes/Pane.h"
#include "panes/PaneHierarchy.h"
#include "panes/PaneObjects.h"
#include "qxrt/Windows.h"
#include "tdcore/QualifiedName.h"
#include "tdcore/TDImpPtr.h"
#include "typedesc/InstrTypes.h"
#include "vi/VI.h"
#include "vi/VIDisposal.h"
#include "vi/VISettings.h"
#include "windows/EventQueue.h"
#include "windows/MemFullNotice.h"

// Answers how far the label must move from its present bounds, vertical part first. The margin
// within counts only where the label lines up with an edge of the owner, not for centring or for
// the side it lies on. For an owner from 100 to 200, a label from 0 to 40 and a margin of 1, left
// is 101, toMiddle 130 and right 159.
static Point WayTo(LabelPlace place, const Rect& owner, const Rect& label, int32_t within) {
    const int32_t toMiddle = RectWidth(&owner) / 2 - RectWidth(&label) / 2 + owner.left - label.left;
    const int32_t toCentre = RectHeight(&owner) / 2 - RectHeight(&label) / 2 + owner.top - label.top;
    const int32_t left = owner.left - label.left + within, right = owner.right - label.right - within;
    const int32_t top = owner.top - label.top + within, bottom = owner.bottom - label.bottom - within;
    const int32_t above = owner.top - label.bottom, below = owner.bottom - label.top;
    const int32_t before = owner.left - label.right, behind = owner.right - label.left;
    // Indexed by LabelPlace, so the rows must keep the order of its values: first a label that
    // stays, then clockwise from above left to left top. An index beyond 12 would read past the
    // table.
    const int32_t ways[13][2] = {
        {0, 0},           {above, left},  {above, toMiddle}, {above, right}, {top, behind},    {toCentre, behind},
        {bottom, behind}, {below, right}, {below, toMiddle}, {below, left},  {bottom, before}, {toCentre, before},
        {top, before}};
    return {int16_t(ways[place][0]), int16_t(ways[place][1])};
}
// Other places get neither bit. PlaceLabel uses the result only for labels above or below their
// owner.
static uint32_t AlignmentAt(LabelPlace place) {
    switch (place) {
        case kLabelAbove:
        case kLabelBelow:
            return kAlignCenter;
        case kLabelAboveRight:
        case kLabelBelowRight:
            return kAlignRight;
        default:
            return 0;
    }
}

void PlaceLabel(Part* label, BasicObject* owner, LabelPlace place) {
    constexpr uint32_t kLocked = 0x10;
    if (label->objFlags & kLocked || owner->IsKindOf(kPaneClass) || owner->IsKindOf(kSplitterClass)) return;
    // This also guards the table in WayTo, since PlaceLabelByDefault casts a setting to a place
    // without checking it.
    if (place <= kLabelStays || place > kLabelLeftTop) return;
    const bool isOnPanel = owner->heap->kind == kPanelHeap;
    if (isOnPanel && label->partID != kLabelPart) return;
    Rect around;
    owner->GetRect(&around, 2);
    const Point way = WayTo(place, around, label->bounds, isOnPanel);  // on panels a pixel further in
    // A label that is already in place ends here, so its alignment isn't touched either.
    if (!way.v && !way.h) return;
    // Called before the move and again at the end, so that both the old and the new area are
    // updated.
    oUpdate(label, 0);
    label->OffsetBy(way);
    if (ObjIsKindOf(label, kLabelClass)) {
        TextRecord* const text = static_cast<Label*>(label)->textRec;
        // Text beside the owner keeps its alignment. Above or below, both bits are cleared before
        // one is set, so a label that goes from the middle to the left loses kAlignCenter.
        const bool isBeside = (place >= kLabelRightTop && place <= kLabelRightBottom) || place >= kLabelLeftBottom;
        if (text && !isBeside)
            TSetFlags(text, (TGetFlags(text) & ~uint32_t{kAlignRight | kAlignCenter}) | AlignmentAt(place), false);
    }
    if (isOnPanel) owner->Size(nullptr, label->partID);
    oUpdate(label, 0);
}
void PlaceLabelByDefault(Part* label, BasicObject* owner) {
    const bool isControl = owner->IsKindOf(kDDOClass), isIndicator = owner->objFlags & kObjIndicator;
    // The first element is for controls, the second for indicators; isIndicator is the index and
    // must therefore be a bool, not the masked flag.
    static constexpr Setting kOnPanels[] = {kControlLabelPlace, kIndicatorLabelPlace},
                             kElsewhere[] = {kControlLabelPlaceElsewhere, kIndicatorLabelPlaceElsewhere},
                             kOfOthers = kOtherLabelPlaceElsewhere;
    // On a panel the indicator flag alone chooses, even for an owner that is no control. Elsewhere
    // such owners have a setting of their own.
    const Setting setting = owner->heap->kind == kPanelHeap ? kOnPanels[isIndicator]
                            : isControl                     ? kElsewhere[isIndicator]
                                                            : kOfOthers;
    PlaceLabel(label, owner, LabelPlace(GetSetting(setting)));
}

// Moves a new object to its place: the middle of a control comes there.
static void FinishNew(BasicObject* object, Point place) {
    // The new object may be a group around a subpanel. The subpanel is then what gets measured and
    // has the label, but the whole object moves, so the group stays together.
    BasicObject *const subPanel = SubPanelInGroup(object), *const control = subPanel ? subPanel : object;
    const bool isControl = control->IsKindOf(kDDOClass);
    if (isControl) {
        Rect r;
        control->GetRect(&r, 2);
        // A control from 10 to 30 has its middle at 20, so for place.v 100 it moves down by 80.
        // Other objects aren't moved here, as NewPanelObject has already given Init their place.
        object->OffsetBy({int16_t(place.v - (r.top + r.bottom) / 2), int16_t(place.h - (r.left + r.right) / 2)});
        if (Part* const label = FindPart(control, kLabelPart)) PlaceLabelByDefault(label, control);
    }
    constexpr uint32_t kDecorationAdded = 0x80000020;
    SetHeapDocMod(object->heap, isControl ? uint32_t{kHeapChanged} : kDecorationAdded);
}

// Answers null for a name that is neither a control's nor a decoration's class, or when making the
// object fails. The class is checked first, so a bad name leaves the selection as it was.
BasicObject* NewPanelObject(ObjectHeap* heap, Point place, ConstPStr className, int16_t templateId) {
    const HeapClass* const kind = HeapClassByName(className);
    const bool isControl = kind && kind->kind == kDDOKind;
    if (!isControl && !(kind && kind->kind == FourCC("COSM"))) {
        DbgMsg(kDWarn) << "bad class";
        return nullptr;
    }
    EmptyHeapSelection(heap);
    BasicObject* const object = NewObject(heap, 0, kind->id);
    if (!object) return nullptr;
    // Init may answer a different object, so only made is used afterwards. When it answers null,
    // the object from NewObject still has to be disposed of here.
    BasicObject* const made = object->Init(place, templateId);
    if (!made) {
        object->DisposeAll();
        return nullptr;
    }
    FinishNew(made, place);
    return made;
}

// Copies the first control on the definition's panel. Null when the VI is no control, its panel
// doesn't load or has no objects, or the first one isn't an FPDCO.
static BasicObject* CopyControlOf(VirtualInstrument& definition, ObjectHeap* heap) {
    if (definition.GetKind() != kControlVI || LoadPanelHeap(definition)) return nullptr;
    const ObjList* const controls = ControllersOf(definition.GetFPHeap());
    const BasicObject* const first = controls && controls->count ? controls->At(0) : nullptr;
    BasicObject* const control = ObjIsKindOf(first, kFPDCOClass) ? static_cast<const FPDCO*>(first)->ddo : nullptr;
    VISettingsRecord& types = HeapGetVI(heap)->Settings();
    // The receiving VI must have its type record before anything is copied into its panel. A
    // missing one is made here, and if that fails there is no copy.
    if (!control || (!gTypeManager->HasInstrTypeRec(types) && gTypeManager->NewInstrTypeRec(types))) return nullptr;
    BasicObject* const copy = CopyObjectTree(heap, control);
    // A copy from a type definition is passed to FollowTypeDefinition, and the object that it
    // answers counts from then on.
    return copy && definition.flags & viAnyTypeDef ? FollowTypeDefinition(copy, definition) : copy;
}
BasicObject* NewPanelObjectByName(ObjectHeap* heap, Point place, const std::string& name, Path file,
                                  int16_t templateId) {
    const VirtualInstrument* const vi = HeapGetVI(heap);
    QualifiedName qualified;
    if (!vi || qualified.SetFromString(name)) return nullptr;
    // Without an absolute path there is no file to load, and the last part of the name is taken as
    // a class name.
    if (!FIsAbsPath(file)) return NewPanelObject(heap, place, AsPStr(qualified.Last()), templateId);
    EmptyHeapSelection(heap);
    MgErr err = kErrNone;
    bool wasInMemory = false;
    const LinkIdentity identity = LinkIdentity::Intern(qualified, ContextOfVI(vi), file);
    VirtualInstrument* const definition = LoadVIByIdentity(identity, kLoadQuietly, &err, &wasInMemory);
    if (!definition) return nullptr;
    BasicObject* const copy = CopyControlOf(*definition, heap);
    if (copy) FinishNew(copy, place);
    // Only a definition that this call loaded is closed, and only after the copy is finished. One
    // that was in memory before isn't this function's to close.
    if (!wasInMemory) CloseVI(*definition);  // stays in memory if the copy needs it
    return copy;
}

// The setting is free text, so it is parsed first, and an invalid format counts as none.
// SetDefaultFormat takes the empty string as a sign to leave the number's format alone.
static std::string FormatOfUser(bool isIndicator) {
    std::string format;
    CfgGetDefault(FourCC("NStr"), isIndicator ? "defaultIndicatorFormat" : "defaultControlFormat", &format);
    bool isValid = false;
    ParseFormatText(format, &isValid);
    return isValid ? format : std::string();
}
std::string DefaultFormat(const TDImpPtr& type, bool isIndicator) {
    // Integers ignore the user's setting: 7 is shown as 7, whatever number of decimals it asks
    // for.
    return type.IsInteger() ? "%.0f" : FormatOfUser(isIndicator);
}
MgErr SetDefaultFormat(BasicObject* numeric, const TDImpPtr& type) {
    Part* const part = numeric->IsKindOf(kNumericClass) ? FindPart(numeric, kNumberTextPart) : nullptr;
    // The class must match exactly, because the cast below relies on it. Other objects are no
    // error; they simply keep what they have.
    if (!part || ObjClassId(part) != kNumericLabelClass) return kErrNone;
    const std::string format = DefaultFormat(type, numeric->objFlags & kObjIndicator);
    if (format.empty()) return kErrNone;
    return SetText(&static_cast<NumericLabel*>(part)->format, format);
}

// Placing.

uint32_t AdoptFocusPath(BasicObject* owner, BasicObject* adopted, DoitStep at, ActionRecord& record) {
    // Rewrites the path from the given step on, so that it leads to the adopted object. A reply of
    // 0 means that nothing is to be edited.
    if (owner->IsKindOf(kClusterClass)) {
        DbgMsg(kDWarn) << "what comes to a cluster comes to its pane: " << FormatHeapObj(owner);
        return 0;
    }
    if (!adopted->IsKindOf(kCosmeticClass) || !at) return 0;
    // The direct element of a tab control is the page that owns the adopted object. The page gets
    // its step first, then the function calls itself with the page as owner for the next step.
    BasicObject* const inner = owner->IsKindOf(kTabControlClass) ? adopted->owner : adopted;  // around it lies a page
    // A pane is searched in its zPlaneList, other owners by IndexOf. If the object isn't found,
    // this step stays unwritten.
    const int32_t index = IsPane(owner) ? PlaceAmongObjects(owner, static_cast<Pane*>(owner)->zPlaneList, adopted)
                                        : owner->IndexOf(inner);
    if (index < 0) return 0;
    *at = {owner, FourCC(ObjClassId(owner) == kPageClass ? "GNRC" : "DDO "), kElementOfList, index};
    if (inner != adopted) return AdoptFocusPath(inner, adopted, at.Next(), record);
    adopted->Size(nullptr, 0);
    oUpdate(adopted, 0);
    if (!(adopted->objFlags & kEditedWhenPlaced) || !adopted->IsKindOf(kLabelClass)) return 0;
    // Place sends this same record again with kEventAction, so it is turned into a mouse press
    // here. The range from 0 to INT32_MAX covers the whole text, whatever its length, and the path
    // now ends at the label itself.
    record.event.what = weMouseDown;
    record.text.start = 0;
    record.text.end = INT32_MAX;
    InitDoitRec(at.Next(), adopted, FourCC("COSM"), kObjectItself, 0);
    return kReplyTrackOn | kReplyResized;
}

static bool IsInFacade(const ObjectHeap* heap) {  // true for the panel of a control that a library makes
    // Climbs from host to host, so a panel nested at any depth inside such a control is found too.
    // A panel without a host ends the search with null.
    const BasicObject* host = HeapGetHost(heap);
    while (host && !host->IsKindOf(kDIderedaClass)) host = HeapGetHost(host->heap);
    return host;
}
static BasicObject* Make(ObjectHeap* heap, Point where, const Placement& what) {
    if (!what.file) return NewPanelObject(heap, where, what.className, what.templateId);
    return NewPanelObjectByName(heap, where, PathRef(what.file).ElementName(), what.file, what.templateId);
}
uint32_t PlaceNewObject(Pane* pane, ActionRecord& record) {
    if (!gPlacement || IsInFacade(pane->heap)) return 0;
    // Cleared first, so that after a failure the placement doesn't name an object from before.
    gPlacement->placed = nullptr;
    Point where = record.where;
    pane->LocalToGlobal(&where);  // the pane moves the object back into its own coordinates
    // Making the object may load a file, and the pane may be gone afterwards. It must not be
    // touched then, so the check comes before the adoption.
    const ObjWatcher lives(pane);
    BasicObject* const object = Make(pane->heap, where, *gPlacement);
    if (!lives) return kReplyFailed;
    const uint32_t adopted = object ? pane->AdoptAndAttach(object, ObjList::kAtEnd) : 0;
    if (adopted != kAdopted) {
        // The pane didn't take the object, so nobody else will dispose of it.
        if (object) DisposeObjectTree(object);
        if (MemFullPending())
            MMShowMemFullInfo(kMemFullAdding);
        else
            WBeep();
        return kReplyFailed;
    }
    gPlacement->placed = object;
    gPlacement->pane = pane;
    if (!gPlacement->isDeferred && !gPlacement->showsLabel) {
        if (object->IsKindOf(kGrouperClass)) ShowHidePart(object, kLabelPart, false);
        object->Size(nullptr, 0);
    }
    if (Part* const label = FindPart(pane, kLabelPart)) oUpdate(label, 0);
    oUpdate(object, 0);
    const std::string_view text = gPlacement->text;
    // Only labels take the text. When it is empty, the label keeps what its template gave it.
    if (!text.empty() && object->IsKindOf(kLabelClass))
        InterpretLabel(static_cast<Label*>(object), reinterpret_cast<const uint8_t*>(text.data()),
                       int32_t(text.size()));
    // The path ends before the first step without a kind. AdoptFocusPath overwrites the last used
    // step, so that it names the pane and the new object's index in it.
    DoitStep last = CurrentDoEventContext();
    while (last.Peek() && last.Peek()->kind) last = last.Peek();
    return kReplyResized | AdoptFocusPath(pane, object, last, record);
}

static uint32_t Place(ObjectHeap* heap, Point where, Placement& placement, bool undo) {
    const OHExtension* const extension = HeapExtension(heap);
    BasicObject* const root = extension ? extension->root : nullptr;
    BasicObject* const panes = ObjIsKindOf(root, kFrontPanelClass) ? GetPaneHierarchy(heap) : nullptr;
    BasicObject* const pane = panes ? panes->PaneAtPoint(where) : nullptr;
    // Must exist before ObjBuildDoitPath runs, since the path is built in this context and both
    // actions start from its first step.
    NewDoEventContext context;
    if (!ObjIsKindOf(pane, kPaneClass) || !ObjBuildDoitPath(pane)) return kReplyFailed;
    ActionRecord record;
    record.heap = heap;
    record.where = where;
    // The placement lives on the caller's stack, so gPlacement may point to it only while the
    // actions run.
    const PanelStateScope about(gPlacement, &placement);
    const auto send = [&](uint32_t action) {
        return undo ? HeapDoitEx(heap, context.First(), action, record) : root->Doit(context.First(), action, record);
    };
    const uint32_t reply = send(kPlaceAction);
    // Editing follows only if the object was placed, asked for tracking and its panel has a
    // window. The replies are joined, so that kReplyResized from the first action isn't lost.
    const bool edits = reply & kReplyTrackOn && !(reply & kReplyFailed) && HeapGetWindow(heap);
    return edits ? reply | send(kEventAction) : reply;
}
// The reply contains kReplyFailed when there is no pane at the point, as with the label functions
// below.
uint32_t PlaceDecorationAt(ObjectHeap* heap, Point where, bool undo) {
    constexpr int16_t kPastedPicture = 101;
    const AsPStr className("Cosmetic");
    Placement placement = {className, kPastedPicture};
    return Place(heap, where, placement, undo);
}
uint32_t PlaceLabelWithText(ObjectHeap* heap, Point where, std::string_view text, bool undo) {
    constexpr int16_t kLabelOnClipboard = 133, kFreeLabel = 136;
    const VirtualInstrument* const vi = HeapGetVI(heap);
    // Labels on the clipboard's own panel have a separate template. A heap without a VI gets the
    // free label.
    const bool isClipboard = vi && vi->GetKind() == kClipboardVI;
    const AsPStr className("Label");
    Placement placement = {className, isClipboard ? kLabelOnClipboard : kFreeLabel};
    placement.text = text;
    return Place(heap, where, placement, undo);
}
uint32_t PlaceLabelAt(ObjectHeap* heap, std::string_view text, Point where) {
    return PlaceLabelWithText(heap, where, text, true);
}
