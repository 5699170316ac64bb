#include "heapobjs/ObjectDrawing.h"

#include <algorithm>
#include <initializer_list>
#include <iterator>
#include <utility>
#include <vector>

#include "QXManager/Colors.h"
#include "QXManager/Fades.h"
#include "QXManager/ImagePort.h"
#include "QXManager/Images.h"
#include "QXManager/Pens.h"
#include "QXManager/Port.h"
#include "heapobjs/Above.h"
#include "heapobjs/Cluster.h"
#include "heapobjs/CoordSystems.h"
#include "heapobjs/Cosmetic.h"
#include "heapobjs/EventContexts.h"
#include "heapobjs/FPDCO.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/Invalidation.h"
#include "heapobjs/Label.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjWatcher.h"
#include "heapobjs/ObjectQueries.h"
#include "heapobjs/ObjectState.h"
#include "heapobjs/PanelState.h"
#include "mgcore/Settings.h"
#include "panes/Pane.h"
#include "panes/PaneHierarchy.h"
#include "panes/PaneMap.h"
#include "qxrt/Errors.h"
#include "qxrt/Images.h"
#include "undo/Transactions.h"
#include "windows/MemFullNotice.h"
#include "windows/Windows.h"

int32_t CheckDrawState(const ObjectHeap* heap, int32_t state) {
    const bool isKnown = state == kDrawBlinkOn || state == kDrawOther || (state & ~int32_t{kDrawModifier}) == kDrawAll;
    if (heap->kind != kPanelHeap) return state == kDrawOther ? state : int32_t{kDrawAll};
    if (!isKnown) DbgMsg(kDWarn) << "incorrect value of drawState";
    return state;
}

// Whether a part shows its owner's value. That depends on the owner's class.
bool IsBlinkPart(const BasicObject* object, int32_t partID) {
    struct Row {
        std::initializer_list<int32_t> classes, parts;
    };
    static const Row kRows[] = {
        {{79}, {21, 22, 25, 86, 87, 121}},
        {{80, 86, 101}, {10, 41}},
        {{81, 91, 148, 181}, {11}},
        {{82, 83, 210, 239}, {28}},
        {{87}, {10, 14, 12}},
        {{88, 89}, {8001, 23, 31}},
        {{92, 94}, {8001}},
        {{207, 258}, {9}},
        {{223}, {10}},
        {{225, 226, 230, 231}, {100}},
        {{317}, {114, 112, 113}},
        {{332}, {110, 111}},
    };
    const auto has = [](const std::initializer_list<int32_t>& list, int32_t id) {
        return std::find(list.begin(), list.end(), id) != list.end();
    };
    static const std::initializer_list<int32_t> kWithAllParts = {105, 195, 229, 238};
    const int32_t classId = ObjClassId(object);
    return has(kWithAllParts, classId) || std::any_of(std::begin(kRows), std::end(kRows), [&](const Row& row) {
               return has(row.classes, classId) && has(row.parts, partID);
           });
}
void DrawPart(BasicObject* object, void* data, BasicObject* part, int32_t state) {
    const bool showsValue = part->IsKindOf(kPartClass) && IsBlinkPart(object, static_cast<Part*>(part)->partID);
    part->Draw(data, showsValue ? state : int32_t{kDrawAll});
}

bool DrawsEverywhere() {
    return gPanelState.drawEverything || gPanelState.drawWhole || !gPort.image;
}
// Must be fast: each new value on a panel asks this for all its objects.
bool ObjNeedsDraw(BasicObject* object) {
    constexpr int32_t kFrames = 12;  // the widest frame around an object, such as that of the focus
    if (DrawsEverywhere()) return true;
    Rect r;
    object->GetBounds(&r);
    const Rect& clip = gPort.clip;
    const bool isOutside = r.left - kFrames >= clip.right || r.right + kFrames <= clip.left ||
                           r.top - kFrames >= clip.bottom || r.bottom + kFrames <= clip.top;
    if (isOutside)  // a comment may point to an object that isn't outside
        return ObjClassId(object) == kLabelClass && static_cast<const Label*>(object)->attachment;
    DInsetRect(&r, -kFrames, -kFrames);
    return WNeedsDraw(&r);
}

static bool DrawsItsPane(const StdCluster* cluster) {
    constexpr uint32_t kOwnerDrawsContent = 0x10000000;
    return !(cluster->objFlags & kOwnerDrawsContent);
}
void DrawClusterParts(BasicObject* object, void* data, int32_t state) {
    auto* const cluster = static_cast<StdCluster*>(object);
    Pane* const pane = DrawsItsPane(cluster) ? cluster->GetPane() : nullptr;
    bool isPaneDrawn = !pane;
    cluster->ForEachPartFromBack([&](BasicObject* part) {
        if (part->IsHidden() && !gPanelState.drawEverything) return;
        const int32_t partID = part->IsKindOf(kPartClass) ? static_cast<Part*>(part)->partID : 0;
        const bool hasData = partID >= kFirstValuePart && part->TypeDescIndex() && MayShareValue(cluster, part);
        DrawPart(cluster, hasData ? data : nullptr, part, state);
        if (partID != kContentPart || isPaneDrawn) return;
        pane->Draw(data, state);
        isPaneDrawn = true;
    });
    if (!isPaneDrawn) pane->Draw(data, state);
}

// The canvas: the colours behind objects.

static const Cosmetic* CosmeticPart(const BasicObject* object, int32_t partID) {
    const Part* part = object->IsKindOf(kGrouperClass) ? FindPart(object, partID) : nullptr;
    return part && part->IsKindOf(kCosmeticClass) ? static_cast<const Cosmetic*>(part) : nullptr;
}
static uint32_t ContentColor(const BasicObject* object) {
    const Cosmetic* content = CosmeticPart(object, kContentPart);
    return content ? content->bgColor : uint32_t{kNoColor};
}
// The colour of a tab control's page, from the frame inside the page frame. Damaged tab controls may lack that.
static uint32_t PageColor(const BasicObject* page) {
    const BasicObject* frame = ObjIsKindOf(page->owner, kGrouperClass) ? FindPart(page->owner, kTabPagePart) : nullptr;
    const Cosmetic* inner = frame ? CosmeticPart(frame, kFramePart) : nullptr;
    return inner ? inner->bgColor : uint32_t{kNoColor};
}
static const BasicObject* TransparentHost(const ObjectHeap* heap) {
    constexpr uint32_t kTransparentBackground = 0x2;  // a flag of subpanels
    const BasicObject* host = HeapGetHost(heap);
    return host && SubPanelFlags(host) & kTransparentBackground ? host : nullptr;
}

bool IsPaneSeenThrough(const Pane* pane) {
    return HeapGetHost(pane->heap) && IsPanelPane(pane) && TransparentHost(pane->heap);
}

uint32_t GetObjCanvasColor(const BasicObject* object, uint32_t defaultColor, ObjectHeap** outHeap,
                           const BasicObject** outObject) {
    uint32_t color = kNoColor;
    const BasicObject* at = object;
    for (; at; at = at->owner) {
        switch (ObjClassId(at)) {
            case kPageClass:
                color = PageColor(at);
                break;
            case kPaneClass:
                if (const BasicObject* host = IsPanelPane(at) ? TransparentHost(at->heap) : nullptr)
                    return GetObjCanvasColor(host, defaultColor, outHeap, outObject);
                color = ContentColor(at);
                break;
            case kSplitterClass:
                color = defaultColor;
                break;
            case kSubPanelClass:
                color = ContentColor(at);
                break;
            case kFrontPanelClass: {
                if (const BasicObject* host = TransparentHost(at->heap))
                    return GetObjCanvasColor(host, defaultColor, outHeap, outObject);
                const Pane* pane = static_cast<const StdCluster*>(at)->GetPane();
                color = pane ? ContentColor(pane) : defaultColor;
                break;
            }
            case kArrayClass:
            case kRefNumClass:
            case kObjectRefClass: {
                const bool isOwnPart = at == object || IsDirectPart(at, object);
                if (!isOwnPart) color = ContentColor(at);
                break;
            }
            default:
                break;
        }
        if (color != kNoColor) break;
    }
    if (outHeap) *outHeap = at ? object->heap : nullptr;
    if (outObject) *outObject = at;
    return at ? color : defaultColor;
}
void SelectFramePen(const BasicObject* object) {
    constexpr uint32_t kBlack = 0, kWhite = 0xFFFFFF;
    DSelectNormPen(DMostDistinctColor(kBlack, kWhite, GetObjCanvasColor(object, kWhite)), kWhite);
}

uint32_t PanelBackgroundColor(const ObjectHeap* heap) {
    const Pane* pane = heap->kind == kPanelHeap ? GetTopLeftPane(heap) : nullptr;
    return heap->kind != kPanelHeap ? 0xFFFFFF : pane ? ContentColor(pane) : uint32_t{kNoColor};
}
MgErr ValidateColorList(UHandle colors) {
    struct Entry {
        double value;
        uint32_t color;
    };
    struct List {
        int32_t count;
        alignas(8) Entry entries[1];
    };
    static_assert(sizeof(Entry) == 16);
    if (!colors || !*colors) return kErrNone;
    const List& list = *reinterpret_cast<const List*>(*colors);
    for (int32_t i = 0; i < list.count; i++) {
        uint8_t isValid = 0;
        const uint32_t color = list.entries[i].color;
        if (color != kNoColor) DColorToPenColor(color, &isValid);
        if (!isValid) return kErrBadValue;
    }
    return kErrNone;
}

// Backgrounds.

void PaintRectOrGreyOut(const Rect& r, uint32_t color, bool greyOut) {
    if (greyOut) return DGrayOutRect(&r, color);
    const PenScope pen;
    DSelectNormPen(color, 0xFFFFFF);
    DPaintRect(&r);
}
void PaintBackgroundFromOwner(BasicObject* object, const Rect& r, uint32_t color, bool greyOut) {
    if (object->owner) return object->owner->PaintBackground(r, color, greyOut);
    PaintRectOrGreyOut(r, color == kNoColor ? kCanvasColor : color, greyOut);
}
void PaintContentBackground(BasicObject* object, const Rect& r, uint32_t color, bool greyOut) {
    const uint32_t own = ContentColor(object);
    if (own == kNoColor) return PaintBackgroundFromOwner(object, r, color, greyOut);
    PaintRectOrGreyOut(r, own, greyOut);
}
void PaintBackgroundInContainer(BasicObject* object, const Rect& r, uint32_t color, bool greyOut) {
    BasicObject* behind = object->owner;
    if (behind && IsDirectPart(behind, object)) behind = behind->owner;
    (behind ? behind : object)->PaintBackground(r, color, greyOut);
}

static int32_t NewMaskOfEveryOtherPixel(const Rect& r) {
    int32_t mask = 0;
    if (ICreatePixmap(gCurWind, &r, 1, &mask, 0)) return 0;
    const ImagePort port(mask);
    const PenScope pen;
    DSelectPen(gGrayPen, 0, 0xFFFFFF);
    DPaintRect(&r);
    DSelectNormPen(0, 0xFFFFFF);
    return mask;
}
void DrawImageOrGreyed(int32_t image, const Rect& r, bool greyOut) {
    constexpr uint64_t kPlain = uint64_t{0xFFFFFF} << 32;
    const int32_t mask = greyOut && gCurWind ? NewMaskOfEveryOtherPixel(r) : 0;
    if (greyOut && !mask) return DGrayOutRect(&r, kCanvasColor);
    IDrawMasked(image, nullptr, &r, kPlain, kPlain, mask);
    IReleaseDrawn(mask);
}

int32_t RenderPaneBackgroundImage(Pane* pane, const Rect& r) {
    int32_t pixmap = 0;
    if (!pane->image || !gCurWind || DEmptyRect(&r) || ICreatePixmap(gCurWind, &r, 0, &pixmap, 0)) return 0;
    Rect origin = {};  // the origin of the pane's objects, in the current coordinates
    CoordSystemRectToGlobal({pane->heap, pane}, &origin, &origin);
    GlobalRectToCoordSystem(CurrentCoordSystem(), &origin, &origin);
    const uint32_t color = ContentColor(pane);
    const ImagePort port(pixmap);
    PaintRectOrGreyOut(r, color == kNoColor ? kCanvasColor : color, false);
    pane->DrawImage({origin.top, origin.left});
    return pixmap;
}

bool HasGreyedAncestor(const BasicObject* object) {
    for (const BasicObject* owner = object->owner; owner && ObjClassId(owner) != kFrontPanelClass;
         owner = owner->owner) {
        if (ObjDisabledState(owner, true) == kObjIsGreyed) return true;
        if (ObjClassId(owner) == kFPDCOClass && !(owner->owner && ObjClassId(owner->owner) == kPageClass)) return false;
    }
    return false;
}

bool MustGreyOut(BasicObject* object) {
    if (ObjDisabledState(object, true) != kObjIsGreyed || HasGreyedAncestor(object)) return false;
    BasicObject* const array = object->IsKindOf(kDDOClass) ? FindOwningArray(object) : nullptr;
    return !array || !object->owner ||
           object->owner->DataPtr(object, kDataIfThere);  // elements beyond the array's end are drawn grey anyway
}
// What of a rectangle lies outside of all others, in pieces that don't overlap.
static std::vector<Rect> PiecesOutside(const Rect& r, const std::vector<Rect>& others) {
    std::vector<Rect> pieces = {r};
    for (const Rect& other : others) {
        std::vector<Rect> left;
        for (const Rect& piece : pieces) {
            Rect both;
            if (!DSectRect(&piece, &other, &both)) {
                left.push_back(piece);
                continue;
            }
            const Rect sides[] = {{piece.top, piece.left, both.top, piece.right},
                                  {both.top, piece.left, both.bottom, both.left},
                                  {both.top, both.right, both.bottom, piece.right},
                                  {both.bottom, piece.left, piece.bottom, piece.right}};
            for (const Rect& side : sides)
                if (!DEmptyRect(&side)) left.push_back(side);
        }
        pieces = std::move(left);
    }
    return pieces;
}
// Greys the area of the object's parts, each place once: what lies in several parts, as a text in its frame, would fade
// until nobody can read it.
void GreyOutObj(BasicObject* object) {
    if (!MustGreyOut(object)) return;
    std::vector<Rect> greyed;
    const auto greyOut = [&](BasicObject* part) {
        if (ObjIsHidden(part, true)) return;
        Rect place = {};
        part->GetRect(&place, 0);
        for (const Rect& piece : PiecesOutside(place, greyed))
            PaintBackgroundInContainer(object, piece, kCanvasColor, true);
        greyed.push_back(place);
    };
    if (object->IsKindOf(kDDOClass))
        static_cast<const Grouper*>(object)->ForEachPartFromBack(greyOut);
    else if (object->IsKindOf(kPartClass))
        greyOut(object);
}

// New values.

// Notes that a control has a new value that wasn't shown. old: the previous value, if known, so that a picture isn't
// added twice.
static void MarkForDisplay(BasicObject* control, const void* old) {
    if (!control) return;  // damaged panels may lack it
    // Some controls accumulate values: those made of VIs, whose facade hears of each, and pictures to which programs
    // add. They get each value while the panel is open; with a closed panel, they get only the last one.
    const int32_t id = ObjClassId(control);
    const bool addsUp = id == kDIderedaClass || (id == kPictureClass && !(control->objFlags & kPictureErases));
    void* const value = addsUp && HeapGetWindow(control->heap) ? control->owner->DataPtr(control, kDataShown) : nullptr;
    if (value) {
        const WSetupScope port(HeapGetWindow(control->heap));  // pictures draw into their copy at once
        control->DisplayVal(old, value, 0);
    }
    // Tables may have been scrolled; the others keep data beside their value.
    for (const int32_t keeper : {kGraphClass, kPictureClass, kCollectionClass, kTableControlClass, kDigitalTableClass})
        if (!value && ObjIsKindOf(control, keeper)) control->objFlags |= kDisplayPending;
    if (ObjIsKindOf(control, kTypeDefClass)) MarkForDisplay(FindPart(control, kTypeDefControlPart), old);
    if (!ObjIsKindOf(control, kClusterClass)) return;
    auto* const cluster = static_cast<StdCluster*>(control);
    const auto* const all = static_cast<const uint8_t*>(old ? cluster->DataPtr(cluster, kDataShown) : nullptr);
    for (int32_t i = 0; i < cluster->ElementCount(); i++) {
        DDO* const element = cluster->ElementAt(i);
        const auto* const its =
            static_cast<const uint8_t*>(all && element ? cluster->DataPtr(element, kDataShown) : nullptr);
        MarkForDisplay(element, its ? static_cast<const uint8_t*>(old) + (its - all) : nullptr);
    }
}
void MarkForDisplay(BasicObject* control) {
    MarkForDisplay(control, nullptr);
}
// Whether the frame around a control may be wide: that of the focus, or of a button that Return presses.
static bool HasWideFrame(const BasicObject* control) {
    return control && (control->objFlags & kObjHasFocus || ObjIsKindOf(control, kBooleanClass));
}

// Redraws only the changed area, since panels show new values all the time, and this takes far less time than an update
// of the window. The port is the object's; the rectangle has the window's coordinates.
static void DrawChanged(BasicObject* object, const Rect& changed) {
    auto* const pane = static_cast<Pane*>(object->owner);
    Rect r;
    GlobalRectToCoordSystem(CurrentCoordSystem(), &changed, &r);
    std::vector<int32_t> near;
    PaneMap::Of(pane).Find(r, &near);
    bool staysInside = true;
    std::erase_if(near, [&](int32_t i) {
        BasicObject* const one = pane->zPlaneList->At(i);
        if (!one || one->owner != pane || one->IsHidden()) return true;
        if (ObjClassId(one) == kLabelClass && static_cast<const Label*>(one)->attachment) return staysInside = false;
        Rect place = {}, common;
        one->GetBounds(&place);
        if (one == object) {
            DSectRect(&place, &r, &common);
            staysInside &= DEqualRect(&place, &common);
            return false;
        }
        const int32_t frame = ObjIsKindOf(one, kFPDCOClass) && HasWideFrame(static_cast<FPDCO*>(one)->ddo) ? 12 : 4;
        DInsetRect(&place, -frame, -frame);
        if (!DSectRect(&place, &r, nullptr)) return true;
        return staysInside = false;
    });
    if (!staysInside) WLimitClipRect(&r, nullptr);
    pane->PaintBackground(r, kNoColor, false);
    for (const int32_t i : near) {
        BasicObject* const one = pane->zPlaneList->At(i);
        one->Draw(pane->DataPtr(one, kDataIfThere), kDrawAll);
    }
}
// Finds the objects that may lie over the rectangle, in front of an object that is in a pane's list. The rectangle has
// the pane's coordinates.
static std::vector<BasicObject*> ObjectsInFront(const BasicObject* object, const Rect& r) {
    const auto* const pane = static_cast<const Pane*>(object->owner);
    std::vector<int32_t> near;
    PaneMap::Of(pane).Find(r, &near);
    const int32_t own = ObjListSearch(pane->zPlaneList, object);
    std::vector<BasicObject*> found;
    for (const int32_t i : near) {  // lower indices are in front
        BasicObject* const one = i < own ? pane->zPlaneList->At(i) : nullptr;
        if (one && !one->IsHidden()) found.push_back(one);
    }
    return found;
}
// Calls the function for each object in front of the place, with the common area in the window's coordinates.
template <class Function>
static void ForEachInFront(BasicObject* object, Rect place, const Function& function) {
    ObjLocalToGlobalRect(object, &place);
    for (BasicObject* at = object; at; at = at->owner ? at->owner : HeapGetHost(at->heap)) {
        if (!at->owner || ObjClassId(at->owner) != kPaneClass) continue;
        Rect r = place;
        ObjGlobalToLocalRect(at, &r);
        for (BasicObject* const one : ObjectsInFront(at, r)) {
            Rect its = {};
            one->GetBounds(&its);
            if (!DSectRect(&its, &r, &its)) continue;
            ObjLocalToGlobalRect(at, &its);
            function(its);
        }
    }
}
void RedrawWhatCovers(BasicObject* object) {
    const WindHandle window = HeapGetWindow(HeapGetTop(object->heap));
    Rect place = {};
    object->GetBounds(&place);
    if (window) ForEachInFront(object, place, [&](const Rect& its) { WInvalRect(window, &its); });
}
bool IsCovered(BasicObject* object, const Rect& r) {
    bool isCovered = HasPanelNotice(HeapGetTop(object->heap));
    ForEachInFront(object, r, [&](const Rect&) { isCovered = true; });
    return isCovered;
}
// True when no object lies over the subpanels that show the heap, so that their area belongs to this panel alone.
static bool CoversItsPlace(const ObjectHeap* heap) {
    constexpr uint32_t kTransparentBackground = 0x2;
    constexpr int32_t kFrames = 12;
    for (BasicObject* host = HeapGetHost(heap); host; host = HeapGetHost(host->heap)) {
        BasicObject* outer = host;  // the object in the pane's list
        while (outer->owner && ObjClassId(outer->owner) != kPaneClass) outer = outer->owner;
        if (!outer->owner || !IsPanelPane(outer->owner) || SubPanelFlags(host) & kTransparentBackground ||
            HeapExtension(host->heap)->volatileFields->framesShow)
            return false;
        Rect place = {};
        host->GetBounds(&place);
        for (BasicObject* const one : ObjectsInFront(outer, place)) {
            Rect its = {};
            one->GetBounds(&its);
            DInsetRect(&its, -kFrames, -kFrames);
            if (ObjClassId(one) == kLabelClass || DSectRect(&its, &place, nullptr)) return false;
        }
    }
    return true;
}
static bool CanDrawChanged(const BasicObject* object, WindHandle window) {
    const BasicObject* const pane = object->owner;
    const OHExtension* const extension = HeapExtension(object->heap);
    // A caret or frame would leave traces.
    if (extension->editObject || extension->volatileFields->framesShow) return false;
    const bool isBusy = (*window)->drawingRegion || (*window)->collectsInvalidations || gPanelState.drawEverything ||
                        gPanelState.imagingMode || gPanelState.arrayElement;
    return !isBusy && ObjClassId(pane) == kPaneClass && IsPanelPane(pane) && !PanelDrawingSuspended(object->heap) &&
           CoversItsPlace(object->heap) && !HasPanelNotice(HeapGetTop(object->heap));
}
static uint32_t ShowNewValue(BasicObject* object, WindHandle window, const void* old, const void* value, int32_t form) {
    if (!CanDrawChanged(object, window)) return DisplayObjNow(object, old, value, form);
    ObjectHeap* const heap = object->heap;
    const ObjWatcher lives(object), panel(HeapExtension(heap));
    const ObjOperationScope operation(heap);
    const ObjCoordSystemScope port(object);
    WCollectInvals(window, true);
    uint32_t reply;
    try {
        reply = object->DisplayVal(old, value, form);
    } catch (...) {
        if (panel && HeapGetWindow(heap) == window) WCollectInvals(window, false);
        throw;
    }
    if (!panel || HeapGetWindow(heap) != window) return reply;
    const Rect changed = (*window)->collectedRect;
    if (lives && !DEmptyRect(&changed)) {
        (*window)->collectedRect = {};  // drawing may change more, such as a scale that fits the new value
        DrawChanged(object, changed);
    }
    WCollectInvals(window, false);
    return reply;
}

uint32_t oDisplayVal(BasicObject* object, const void* old, const void* value, int32_t form) {
    constexpr uint32_t kDisplaysAlways = 0x1000000;  // a flag of heaps
    const WindHandle window = HeapGetWindow(object->heap);
    const bool isSeen = window && WIsVisible(window);  // so are minimized ones where no window manager hides them
    if (!isSeen && !(object->heap->flags & kDisplaysAlways)) {
        MarkForDisplay(ObjClassId(object) == kFPDCOClass ? static_cast<FPDCO*>(object)->ddo : object, old);
        return 0;
    }
    const uint32_t reply =
        isSeen ? ShowNewValue(object, window, old, value, form) : DisplayObjNow(object, old, value, form);
    // Usually, the main loop sends the drawing to the display before it waits; sending each value on its own takes ten
    // times as long.
    if (isSeen && GetSetting("flushAfterDisplay")) DFlush();
    if (reply & kReplyFailed) {
        DbgMsg(kDPrintf) << "!!! not enough memory for oDisplayVal to complete";
        ClearMemFullNotice();
    }
    return 0;
}
