/*
 * Draws a pane, finds what the mouse is on, and passes actions and messages to the pane's objects.
 * Mouse asks the objects from the front and writes a path of steps. Doit follows such a path,
 * checks that it still fits the list, and hands the action on or carries it out on the pane. Both
 * convert the record to the objects' coordinates on the way in and back on the way out. Objects
 * can dispose of the pane while they answer, so an ObjWatcher is asked before the pane is touched
 * again. Changes of size or place set kDocBoundsAreOld.
 */
#include "panes/Pane.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "QXManager/Images.h"
#include "QXManager/Port.h"
#include "heapobjs/Actions.h"
#include "heapobjs/CoordSystems.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/HeapLoad.h"
#include "heapobjs/HeapObjSaveTable.h"
#include "heapobjs/ListedObjects.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjWatcher.h"
#include "heapobjs/ObjectDrawing.h"
#include "heapobjs/ObjectQueries.h"
#include "heapobjs/PanelImages.h"
#include "heapobjs/PanelState.h"
#include "panes/Above.h"
#include "panes/BarTracking.h"
#include "panes/GuideLines.h"
#include "panes/PaneHierarchy.h"
#include "panes/PaneMap.h"
#include "panes/PaneObjects.h"
#include "panes/PaneScaling.h"
#include "panes/WholePane.h"
#include "qxrt/ScrollBars.h"

static HeapClassRegistration<Pane> gPaneClass(kPaneClass, "Pane", kGrouperClass, "DDO ");

static const SaveField kPaneFields[] = {
    Saved<&Pane::paneFlags>("paneFlags", kSaveInt32),
    Saved<&Pane::minPaneSize>("minPaneSize", kSavePoint),
    Saved<&Pane::origin>("origin", kSavePoint),
    Saved<&Pane::docBounds>("docBounds", kSaveRect),
    Saved<&Pane::zPlaneList>("zPlaneList", kSaveList),
    Saved<&Pane::growObj>("growObj", kSaveReference),
    SavedByClass("image"),
    Saved<&Pane::paneScrollOrigin>("paneScrollOrigin", kSaveBool),
};
const HeapObjSaveTable& Pane::SaveTable() const {
    static const HeapObjSaveTable table(kPaneFields, &Grouper::Table());
    return table;
}
SaveLoadErr Pane::LoadObjectData(HeapLoad& load, const SLTag& tag, const SaveField& field) {
    // The table names the image without a member, so its loading ends up here. Every other field
    // is left to the base class.
    return tag.id == SaveTag("image") ? LoadImageField(load, &image) : Grouper::LoadObjectData(load, tag, field);
}
MgErr Pane::EndLoadData(HeapLoad& load) {
    TakeListedObjects(this, zPlaneList);
    paneFlags |= kDocBoundsAreOld;
    // A state that lasts only while bars change. Loaded from a file, it would keep objects from
    // being scaled.
    paneFlags &= ~uint32_t{kBarsAreChanging};
    // Each side is raised by itself: a saved (0, 40) becomes (1, 40).
    minPaneSize = {std::max(minPaneSize.v, int16_t{1}), std::max(minPaneSize.h, int16_t{1})};
    return Grouper::EndLoadData(load);
}
MgErr Pane::Dispose(int32_t mode) {
    QXDisposeImage(std::exchange(image, 0));
    PaneMap::Forget(this);
    ForgetExactPlaces(this);
    return Grouper::Dispose(mode);
}
MgErr Pane::CompleteCopy(BasicObject* source, int32_t mode) {
    // The copy starts with the source's image number. If it kept that after a failure, both panes
    // would dispose of the same image.
    if (QXCopyImage(&image)) image = 0;
    return Grouper::CompleteCopy(source, mode);
}
void Pane::RedirectToScratch() {
    zPlaneList = static_cast<ObjList*>(oGetScratch(zPlaneList));
    growObj = oGetScratch(growObj);
    Grouper::RedirectToScratch();
}

// A file can put anything into the list. Nothing contains itself.
BasicObject* Pane::ObjectAt(int32_t index) const {
    BasicObject* object = zPlaneList && index >= 0 && index < zPlaneList->count ? zPlaneList->At(index) : nullptr;
    // An object that belongs elsewhere counts as an empty place. The indices of the others stay as
    // they are, so callers go on to the next index when they get null.
    return object && object->owner == this ? object : nullptr;
}

// contentIndex is only a hint and is checked at each call, so changes of partsList needn't reset
// it. When the hint fails, the search starts again at 0. With five parts and no content among them
// it ends at 5, which makes the next call search again.
Part* Pane::Content() const {
    const auto isContent = [&](int32_t index) {
        const BasicObject* part = partsList->At(index);
        return part && part->owner == this && part->IsKindOf(kPartClass) &&
               static_cast<const Part*>(part)->partID == kContentPart;
    };
    const int32_t count = partsList ? partsList->count : 0;
    if (contentIndex >= count || !isContent(contentIndex)) {
        contentIndex = 0;
        while (contentIndex < count && !isContent(contentIndex)) contentIndex++;
    }
    return contentIndex < count ? static_cast<Part*>(partsList->At(contentIndex)) : nullptr;
}
// A pane without a content part, which no saved one is, shows its objects in its whole area.
Rect Pane::ContentRect() const {
    const Part* content = Content();
    return content ? content->bounds : bounds;
}
Part* Pane::Bar(bool vertical) const {
    return FindPart(this, vertical ? kVerticalBarPart : kHorizontalBarPart);
}
void Pane::GetRect(Rect* out, int32_t selector) {
    constexpr int32_t kContent = 1, kBody = 2, kDocument = 8;
    if (selector == kContent || selector == kBody) {
        *out = ContentRect();
    } else if (selector == kDocument) {
        *out = BoundsOfObjects(this);
        // The bounds come in the objects' coordinates, while the other selectors answer in the
        // owner's.
        ObjRectToParentCoords(this, out);
    } else {
        Grouper::GetRect(out, selector);
    }
}
// With content.top 20 and origin.v -100, an object's v of 150 becomes 150 - 100 + 20 = 70 in the
// owner. ParentPointToObjCoords takes the same amounts away, and 70 gives 150 again. The two must
// stay exact opposites, since mouse places go one way and drawing the other.
void Pane::PointToParentCoords(Point* point) {
    const Rect content = ContentRect();
    *point = {int16_t(point->v + origin.v + content.top), int16_t(point->h + origin.h + content.left)};
}
void Pane::ParentPointToObjCoords(Point* point) {
    const Rect content = ContentRect();
    *point = {int16_t(point->v - origin.v - content.top), int16_t(point->h - origin.h - content.left)};
}

// While this is set, that pane is treated as if all its objects showed: its clip isn't cut to the
// content, and its bars aren't drawn.
const Pane* gWholePane;
static Rect RectWithAllObjects(Pane* pane) {
    Rect all = GetPaneDocBounds(pane);
    ObjRectToParentCoords(pane, &all);
    return all;
}
Rect GetWholePaneRect(const ObjectHeap* heap) {
    Pane* const pane = GetHeapRootPane(heap);
    // A split panel has no single root pane and gives an empty rectangle.
    return pane ? RectWithAllObjects(pane) : Rect{};
}
// Without a child: the clip of everything on the pane.
void Pane::CalcCoordSystemClipRect(BasicObject* child, Rect* clip) {
    if (this == gWholePane)
        ObjGlobalToLocalRect(this, clip);  // a subpanel that shows the panel doesn't cut off anything
    else
        Grouper::CalcCoordSystemClipRect(this, clip);
    // Parts such as the bars use the owner's coordinates and may lie beside the content. Their
    // clip is neither cut to it nor moved by the origin.
    if (child && IsDirectPart(this, child)) return;
    const Rect content = this == gWholePane ? RectWithAllObjects(this) : ContentRect();
    // An empty content leaves the clip uncut.
    if (!DEmptyRect(&content)) DSectRect(clip, &content, clip);
    ObjOffsetRectByPaneOrigin(this, clip);
}

void Pane::DrawImage(Point origin) const {
    constexpr uint64_t kPlain = uint64_t{0xFFFFFF} << 32;
    const Rect content = ContentRect();
    Rect place = bounds;
    // Moves the pane's bounds so that the content's corner falls on origin. With bounds.left 10,
    // content.left 12 and origin.h 0 the image starts at -2, under the border too.
    DOffsetRect(&place, origin.h - content.left, origin.v - content.top);
    const PaneImageMode mode = GetPaneOption(this);
    if (mode == kImageCentred) {
        Rect own = {};
        IGetRect(image, &own);
        // Brings the two centres together: in a place from 0 to 200, an image from 0 to 50 moves
        // by 100 - 25 = 75 and covers 75 to 125.
        DOffsetRect(&own, (place.left + place.right) / 2 - (own.left + own.right) / 2,
                    (place.top + place.bottom) / 2 - (own.top + own.bottom) / 2);
        place = own;
    }
    if (mode == kImageTiled)
        ITileImage(image, &place);
    else
        IDraw(image, nullptr, &place, kPlain, kPlain);
}
void Pane::PaintBackground(const Rect& r, uint32_t color, bool grey) {
    Rect seen = r;  // objects may be far larger than what a pixmap can be
    if (IsPaneSeenThrough(this)) return PaintRectOrGreyOut(r, GetObjCanvasColor(this, kCanvasColor), grey);
    // Only the part within the clip is rendered. Without any overlap there is nothing to paint.
    if (image && gPort.image && !DSectRect(&r, &gPort.clip, &seen)) return;
    const int32_t pixmap = RenderPaneBackgroundImage(this, seen);
    // Without a pixmap the plain background covers all of r, not only what is seen.
    if (!pixmap) return PaintContentBackground(this, r, color, grey);
    DrawImageOrGreyed(pixmap, seen, grey);
    IReleaseDrawn(pixmap);
}
static bool IsBar(const BasicObject* part) {
    const int32_t id = part->IsKindOf(kPartClass) ? static_cast<const Part*>(part)->partID : 0;
    return id == kHorizontalBarPart || id == kVerticalBarPart;
}
void Pane::Draw(void*, int32_t mode) {
    if (IsHidden()) return;
    const bool isSeenThrough = IsPaneSeenThrough(this);
    ForEachPartFromBack([&](BasicObject* part) {
        // Bars are left out here and drawn at the very end, when the objects are already there.
        if (!part->IsHidden() && !IsBar(part) && !isSeenThrough) part->Draw(nullptr, mode);
    });
    {
        // Image, guide lines and objects are drawn in the objects' coordinates. The scope has to
        // end before the bars, which use those of the owner.
        const ObjCoordSystemInsideScope port(this);
        if (image && !isSeenThrough) DrawImage({});
        DrawGuideLines(this);
        const auto draw = [&](int32_t i) {
            BasicObject* object = ObjectAt(i);
            if (!object || object->IsHidden() || !ObjNeedsDraw(object)) return;
            // In damaged panels another object may stand in a control's place, and would take the control's value for
            // something else.
            object->Draw(object->IsKindOf(kDDOClass) ? object->owner->DataPtr(object, kDataIfThere) : nullptr, mode);
        };
        if (DrawsEverywhere()) {
            // The frontmost object is first in the list, so counting down paints it last, over the
            // others.
            for (int32_t i = zPlaneList ? zPlaneList->count : 0; i-- > 0;) draw(i);
        } else {
            std::vector<int32_t> near;
            PaneMap::Of(this).Find(gPort.clip, &near);
            // These are painted in the order in which Find lists them, so its order decides what
            // covers what.
            for (const int32_t i : near) draw(i);
        }
    }
    if (this == gWholePane) return;
    for (const bool vertical : {false, true}) DrawPaneScrollbar(this, vertical);
}

// The wheel scrolls the pane when no object has a use for it, as far as the user may scroll.
static uint32_t ScrollByWheel(const Pane* pane, bool evenWithoutBars, ActionRecord& record) {
    constexpr int32_t kPixelsPerStep = 30;
    const bool isVertical = record.scroll.vertical;
    if (!evenWithoutBars && !PaneScrolls(pane, isVertical)) return kSwallowedAction;
    // Turning the wheel up counts as positive, but scroll actions count downwards: 2 steps up
    // become -60 pixels. Nothing scrolls yet; DoitItself does that when the action comes back.
    record.scroll = {-record.scroll.vertical * kPixelsPerStep, record.scroll.horizontal * kPixelsPerStep};
    return kScrollAction;
}
// Writes two steps: the part's index in the pane, then the part itself. Doit looks at the second
// one to tell the content and the bars apart.
void Pane::LeadToPart(Part* part, DoitStep at, ActionRecord& record) {
    *at = {this, kDDOKind, kPartByIndex, ObjListSearch(partsList, part)};
    InitDoitRec(at.Next(), part, FourCC("COSM"), kObjectItself, 0);
    record.partID = part->partID;
}
uint32_t Pane::TrackPart(Part* part, const ToolRecord& tool, DoitStep at, ActionRecord& record) {
    LeadToPart(part, at, record);
    record.track = {heap, part, tool.where, 0};
    return kTrackAction;
}
uint32_t Pane::MouseOnBar(bool vertical, const ToolRecord& tool, DoitStep at, ActionRecord& record) {
    Part* const bar = Bar(vertical);
    if (tool.kind == kPressTool) return TrackPart(bar, tool, at, record);
    if (tool.kind == kWheelTool) {
        EndAtControl(at, this);
        if (!vertical) TurnWheelSideways(record);
        // On a bar the wheel scrolls without asking PaneScrolls first. The path ends at the pane
        // rather than at the bar, because DoitItself carries out the scrolling.
        return ScrollByWheel(this, true, record);
    }
    LeadToPart(bar, at, record);
    // Mouse returns at once with this answer, so what the bar has no use for doesn't reach an
    // object either.
    if (!(tool.kind & 1)) return kSwallowedAction;
    record.cursor = -1;
    record.rect = bar->bounds;
    return kIdleAction;
}

// The event goes to the frontmost object that wants it, with the place in that object's coordinates.
uint32_t Pane::Mouse(const ToolRecord& tool, DoitStep at, ActionRecord& record) {
    if (!at || IsHidden()) return 0;
    for (const bool vertical : {false, true}) {
        const Part* const bar = Bar(vertical);
        if (bar && !bar->IsHidden() && DPtInRect(PackPoint(tool.where), &bar->bounds))
            return MouseOnBar(vertical, tool, at, record);
    }
    const Rect content = ContentRect();
    // An empty content shuts nothing out: the objects are asked then, wherever the mouse is.
    if (!DEmptyRect(&content) && !DPtInRect(PackPoint(tool.where), &content)) return Grouper::Mouse(tool, at, record);
    ToolRecord inner = tool;
    ParentPointToObjCoords(&inner.where);
    // The conversion changes the record, and objects may do so even when they decline. The pane's
    // own answers below need it as it came.
    const ActionRecord before = record;
    ConvertArgsFromParent(this, nullptr, tool.kind == kOtherTool ? kIdleAction : kNoAction, record);
    // Objects write their steps behind the pane's own, which is filled in only once one of them
    // has accepted.
    const DoitStep next = at.Next();
    const ObjWatcher self(this);
    for (int32_t i = 0; zPlaneList && i < zPlaneList->count; i++) {
        BasicObject* const object = ObjectAt(i);
        const uint32_t action = object ? object->Mouse(inner, next, record) : 0;
        // The pane is gone, so neither the list nor the path may be used. The event counts as
        // taken, which keeps the owner from asking further.
        if (!self) return kSwallowedAction;
        if (action) {
            *at = {this, kDDOKind, kElementOfList, i};
            ConvertArgsToParent(this, &inner, action, record);
            return action;
        }
    }
    record = before;
    if (tool.kind == kScrollTool) {
        // Dragging needs at least one bar that shows. The path leads to the content part, by which
        // Doit knows to call DragPaneContent.
        const bool scrolls = PaneBarThickness(this, false) || PaneBarThickness(this, true);
        return scrolls && Content() ? TrackPart(Content(), tool, at, record) : uint32_t{kSwallowedAction};
    }
    EndAtControl(at, this);
    if (tool.kind == kPopUpTool && HeapTakesAllInput(heap) && IsPanelPane(this)) return kPopUpAction;
    return tool.kind == kWheelTool ? ScrollByWheel(this, false, record) : 0;
}

uint32_t Pane::DoitItself(uint32_t action, ActionRecord& record) {
    switch (action) {
        case kScrollAction: {
            // Scrolling draws at once, and the pane may not outlive it.
            const ObjWatcher self(this);
            ScrollPane(this, record.scroll.vertical, record.scroll.horizontal);
            if (self) paneFlags |= kDocBoundsAreOld;
            if (self) GetPaneDocBounds(this);  // objects that were scrolled out of sight may not count any more
            return 0;
        }
        case kPlaceAction:
            return PlaceNewObject(this, record);
        case kGrabAction:
            return TakeGrabbedObjects(this);
        case kPopUpAction:
            return oInternalPopUp(this, record);
        case kPropertyAction:
            return record.property ? Property(*record.property) : 0;
        case kMethodAction:
            return record.method ? Method(*record.method) : 0;
        default:
            return 0;
    }
}

// The list of objects may have changed since the path was made: then the action is for nobody.
uint32_t Pane::Doit(DoitStep at, uint32_t action, ActionRecord& record) {
    if (!at) return 0;
    if (at->part == kObjectItself && at->object == this) return DoitItself(action, record);
    if (at->part != kElementOfList) {
        const BasicObject* const part = action == kTrackAction && at.Peek() ? at.Peek()->object : nullptr;
        if (part && part == Content()) return DragPaneContent(this, record);
        // Bar gives null when there is none. Without the test of part, a step without a part would
        // pass for a missing bar.
        const bool isBar = part && (part == Bar(false) || part == Bar(true));
        return isBar ? TrackPaneScrollbar(this, part == Bar(true), record) : Grouper::Doit(at, action, record);
    }
    BasicObject* const object = ObjectAt(int32_t(at->index));
    const DoitStep next = at.Peek();
    // Index and object must both agree: if another object has moved to the index, it doesn't get
    // the action.
    if (!object || !next || next->object != object) return 0;
    const ObjWatcher pane(this);
    Rect guided = {}, now = {};
    // Taken before the object acts, because afterwards the old place of the lines can't be found
    // out any more.
    const bool wasGuided = GetGuidedRect(this, &guided);
    ConvertArgsFromParent(this, nullptr, action, record);
    const uint32_t reply = object->Doit(next, action, record);
    // The record stays in the objects' coordinates here, as the pane that would convert it is
    // gone.
    if (!pane) return reply;
    ConvertArgsToParent(this, nullptr, action, record);
    if (wasGuided && (!GetGuidedRect(this, &now) || !DEqualRect(&guided, &now))) {
        // If the right edge went from 50 to 60, this clears the line at 50 and the next call
        // brings the one at 60. When the object no longer guides anything, the next call does
        // nothing.
        InvalGrowObjLines(this, &guided);
        InvalGrowObjLines(this);
    }
    if (reply & (kReplyResized | kReplyNewPageBounds)) {
        paneFlags |= kDocBoundsAreOld | kMarksBeforeDrawing;
        if (HeapGetWindow(heap)) GetPaneDocBounds(this);  // for the bars: moved objects may be out of sight
    }
    return reply;
}

// The message goes to the pane's parts, and then to its objects, from the back. Each may take others away, or the whole
// panel.
uint32_t Pane::Message(int32_t code, ObjMessage& message) {
    const ObjWatcher self(this);
    // For these two messages the base class is passed over, and only the objects hear of them.
    uint32_t reply = code == kGrownBesideMessage || code == kScaledMessage ? 0 : Grouper::Message(code, message);
    if (!self) return reply;
    struct Place {
        BasicObject* object;
        int32_t index;
    };
    // A copy of the list, since objects may join, leave or change places while others answer.
    // Those that join meanwhile don't get the message.
    std::vector<Place> objects;
    for (int32_t i = zPlaneList ? zPlaneList->count : 0; i-- > 0;) {
        if (BasicObject* const object = ObjectAt(i)) objects.push_back({object, i});
    }
    const auto stillLiesHere = [&](const Place& one) {  // most objects keep their place in the list
        if (!zPlaneList) return false;
        const bool hasStayed = one.index < zPlaneList->count && zPlaneList->At(one.index) == one.object;
        // The owner is read only after the pointer has been found in the list, as an object that
        // has left may no longer exist. If the one at index 3 has slid to 2, the search still
        // finds it.
        return (hasStayed || ObjListSearch(zPlaneList, one.object) >= 0) && one.object->owner == this;
    };
    for (const Place& one : objects) {
        if (reply & kReplyConsumed) break;
        if (!stillLiesHere(one)) continue;
        reply |= oMessage(one.object, code, message);
        if (!self) return reply;
    }
    if (code == kResetSizesMessage) reply |= UpdateSystemScrollbarSize();
    // The bounds are only marked here, whereas Doit also takes them anew at once if there is a
    // window.
    if (reply & (kReplyResized | kReplyNewPageBounds)) paneFlags |= kDocBoundsAreOld | kMarksBeforeDrawing;
    return reply;
}

uint32_t Pane::InternalPopUp(ActionRecord& record) {
    return PanePopUp(this, record);
}

void Pane::VisitPanes(PaneHierarchyWalker& walker) {
    walker.BeginPane(*this);
    walker.VisitPane(*this);
    walker.EndPane(*this);
}

uint32_t Pane::Traverse(ObjTraversal& walk) {
    // TraverseWith takes a function of Part, hence the cast. It is valid only because the call
    // comes back to this same pane.
    return TraverseWith(walk, static_cast<uint32_t (Part::*)(ObjTraversal&)>(&Pane::TraverseContent));
}
uint32_t Pane::TraverseContent(ObjTraversal& walk) {
    uint32_t reply = TraverseParts(walk);
    // Objects are visited from the front, the other way round than in Message. A part that ends
    // the walk keeps the objects from being visited as well.
    for (int32_t i = 0; zPlaneList && i < zPlaneList->count && !(reply & kReplyEndsWalk); i++) {
        if (BasicObject* object = ObjectAt(i)) reply |= oTraverse(object, walk);
    }
    return reply;
}
