/*
 * Lays out a tree of areas divided by bars and passes drawing, messages and mouse input down
 * through it. Size picks the bar's place with ChooseBarEnd, and LayOut then moves the bar's parts
 * and sizes both areas, which repeats the process in a nested splitter. The bar's position is not
 * stored separately: it is the bounds of the main part, read through BarRect. Mouse records the
 * way to the hit object as a chain of steps, and Doit follows that chain later to carry out the
 * action. Replies are bit sets, merged with OR on the way back up.
 */
#include "panes/Splitter.h"

#include <algorithm>
#include <cmath>

#include "heapobjs/Actions.h"
#include "heapobjs/CoordSystems.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/HeapObjSaveTable.h"
#include "heapobjs/ObjWatcher.h"
#include "heapobjs/ObjectQueries.h"
#include "heapobjs/PropCall.h"
#include "heapobjs/ResizeParts.h"
#include "panes/Above.h"
#include "panes/Pane.h"
#include "panes/PaneHierarchy.h"
#include "panes/PaneMap.h"
#include "panes/PaneSizing.h"

static HeapClassRegistration<Splitter> gClass(kSplitterClass, "Splitter Bar", kGrouperClass, "DDO ");

static const SaveField kFields[] = {
    Saved<&Splitter::topOrLeft>("topOrLeft", kSaveOwnObject),
    Saved<&Splitter::botOrRight>("botOrRight", kSaveOwnObject),
    Saved<&Splitter::splitterFlags>("splitterFlags", kSaveInt32),
    Saved<&Splitter::ratio>("ratio", kSaveFloat32),
};
// The table is built on the first call and chained to Grouper's, so the inherited fields are
// handled along with these four.
const HeapObjSaveTable& Splitter::SaveTable() const {
    static const HeapObjSaveTable table(kFields, &Grouper::Table());
    return table;
}

MgErr Splitter::EndLoadData(HeapLoad& load) {
    // Written as a negated range test so that NaN, which fails both comparisons, also becomes 0.5.
    if (!(ratio >= 0 && ratio <= 1)) ratio = 0.5f;
    // Both sizing bits together (0x6) name no mode. Clearing them leaves kFirstKeepsSize.
    if ((splitterFlags & kSizingMask) == kSizingMask) splitterFlags &= ~kSizingMask;
    return Grouper::EndLoadData(load);
}

// An area counts only while it names this splitter as its owner and is a pane or another splitter;
// otherwise it is treated as absent. ForEachChild goes through here too, so its callbacks needn't
// repeat these tests.
BasicObject* Splitter::Child(Side side) const {
    BasicObject* const child = side == kTopOrLeft ? topOrLeft : botOrRight;
    const bool isOne = child && child->owner == this && (IsPane(child) || child->IsKindOf(kSplitterClass));
    return isOne ? child : nullptr;
}
Rect Splitter::BarRect() const {
    const Part* const bar = FindPart(this, kMainPart);
    return bar ? bar->bounds : Rect{};
}

// Selector 2 gives the bar alone and 8 the union of what the areas report for 8, which recurses
// through nested splitters. Other selectors give the whole bounds.
void Splitter::GetRect(Rect* out, int32_t selector) {
    constexpr int32_t kBody = 2, kDocument = 8;
    *out = bounds;
    if (selector == kBody) *out = BarRect();
    if (selector != kDocument) return;
    *out = {};
    ForEachChild([&](BasicObject* child, Side) {
        Rect r = {};
        child->GetRect(&r, kDocument);
        DUnionRect(&r, out);
    });
}

// The walker itself has to go down into the areas. Both visits are made even when an area is
// missing, so the walker must cope with a null Child.
void Splitter::VisitPanes(PaneHierarchyWalker& walker) {
    walker.BeginSplitter(*this);
    walker.VisitTopOrLeft(*this);
    walker.BetweenChildren(*this);
    walker.VisitBotOrRight(*this);
    walker.EndSplitter(*this);
}
BasicObject* Splitter::PaneAtPoint(Point global) {
    Rect bar = BarRect();
    ObjLocalToGlobalRect(this, &bar);
    // The middle of the bar decides, so a point on the bar still belongs to an area. With a bar
    // from 194 to 200, h = 196 goes to the first area and 197 to the second.
    const bool isSecond =
        IsVertical() ? global.h >= (bar.left + bar.right) / 2 : global.v >= (bar.top + bar.bottom) / 2;
    BasicObject* const child = Child(isSecond ? kBotOrRight : kTopOrLeft);
    return child ? child->PaneAtPoint(global) : nullptr;
}

// Sizes. The code is the same for both kinds of bars: "along" is the direction in which the bar moves.

namespace {

struct Span {
    int32_t first, last;
    int32_t Length() const { return last - first; }
};

}  // namespace

static Span AlongOf(const Rect& r, bool horizontal) {
    return horizontal ? Span{r.left, r.right} : Span{r.top, r.bottom};
}
// Replaces the extent along the bar's movement and keeps the other one. A last before first gives
// an empty rectangle instead of an inverted one: 50 and 40 become 50 to 50.
static Rect WithSpan(Rect r, bool horizontal, int32_t first, int32_t last) {
    const int16_t from = PinnedAdd16(first, 0), to = PinnedAdd16(std::max(first, last), 0);
    if (horizontal) return {r.top, from, r.bottom, to};
    return {from, r.left, to, r.right};
}

// The areas are moved separately from the bar's own parts, which Grouper moves.
uint32_t Splitter::OffsetBy(Point offset) {
    uint32_t reply = 0;
    ForEachChild([&](BasicObject* child, Side) { reply |= child->OffsetBy(offset); });
    return reply | Grouper::OffsetBy(offset);
}

// Where the bar ends in so much room.
static int32_t ChooseBarEnd(const Splitter& splitter, const Span& room, int32_t bar) {
    const auto sizeOf = [&](Splitter::Side side) {
        Rect r = {};
        if (BasicObject* const child = splitter.Child(side)) child->GetRect(&r, 0);
        return AlongOf(r, splitter.IsVertical()).Length();
    };
    // Asks for the limits without kept sizes, so an area that normally keeps its size can still be
    // squeezed down to its real minimum.
    const auto leastOf = [&](Splitter::Side side) -> int32_t {
        BasicObject* const child = splitter.Child(side);
        const Point least = child ? PaneHierCalcSizeRestrictions(child, false).minimum : Point{};
        return splitter.IsVertical() ? least.h : least.v;
    };
    // The far edge of the bar, not its near one: the first area ends at end - bar.
    int32_t end;
    switch (splitter.splitterFlags & Splitter::kSizingMask) {
        // With room 0 to 300, a bar of 6 and a second area of 100, end is 200 and the bar covers
        // 194 to 200. If the second area and the bar don't fit, the bar goes to the very start.
        case Splitter::kSecondKeepsSize: {
            const int32_t second = sizeOf(Splitter::kBotOrRight);
            end = room.Length() <= bar + second ? room.first + bar : room.last - second;
            break;
        }
        // The ratio is a share of the whole length, bar included, just as UpdateSplitterRatio
        // computes it. A length of 400 with ratio 0.25 gives the first area 100.
        case Splitter::kBothScale:
            // The ratio isn't exact: 242 pixels come out as 241.99999. Saved bars are where the fraction was cut off.
            end = room.first + bar + int32_t(float(room.Length()) * splitter.ratio + 0.002f);
            break;
        default: {
            const int32_t first = sizeOf(Splitter::kTopOrLeft);
            end = room.Length() <= bar + first ? room.last : room.first + bar + first;
            break;
        }
    }
    // The order matters: the first area's minimum is applied last and wins when both can't be met.
    // In room 0 to 100 with a bar of 6 and minimums of 60 and 50, end becomes 50, then 66, and the
    // second area is left with 34.
    const int32_t leastFirst = leastOf(Splitter::kTopOrLeft), leastSecond = leastOf(Splitter::kBotOrRight);
    end = std::min(end, room.last - leastSecond);
    end = std::max(end, room.first + leastFirst + bar);
    if (end > room.last - leastSecond) DbgMsg(kDPrintf) << "The size passed into Splitter::Size is illegal";
    return end;
}

// Reads the current bounds and the first area's current size, so call it after both are set. The
// first area counts as at least one pixel, which keeps the ratio above zero, and the test for all
// < 1 avoids a division by zero.
void UpdateSplitterRatio(Splitter* splitter) {
    const int32_t all = AlongOf(splitter->bounds, splitter->IsVertical()).Length();
    Rect first = {};
    if (BasicObject* const child = splitter->Child(Splitter::kTopOrLeft)) child->GetRect(&first, 0);
    if (all < 1) DbgMsg(kDWarn) << "Splitter has non-positive size!";
    splitter->ratio = all < 1 ? 0.5f : float(std::max(AlongOf(first, splitter->IsVertical()).Length(), 1)) / float(all);
}

// Moves all parts of the bar with it, and makes them as long as it is. The areas get the room on its sides.
uint32_t Splitter::LayOut(const Rect& whole, const Rect& newBar) {
    // Must be read before the loop, which resizes the main part that BarRect looks at.
    const Rect oldBar = BarRect();
    uint32_t reply = 0;
    ForEachPart([&](BasicObject* object) {
        if (!object->IsKindOf(kPartClass)) return;
        auto* const part = static_cast<Part*>(object);
        const bool isLabel = part->partID == kLabelPart;
        // A label keeps its size and only follows the bar's top left corner. The other parts take
        // the bar's full rectangle.
        if (isLabel)
            reply |= part->OffsetBy({int16_t(newBar.top - oldBar.top), int16_t(newBar.left - oldBar.left)});
        else if (!DEqualRect(&part->bounds, &newBar))
            reply |= part->Size(&newBar, 0);
    });
    const Span room = AlongOf(whole, IsVertical()), bar = AlongOf(newBar, IsVertical());
    ForEachChild([&](BasicObject* child, Side side) {
        const Rect r = side == kTopOrLeft ? WithSpan(whole, IsVertical(), room.first, bar.first)
                                          : WithSpan(whole, IsVertical(), bar.last, room.last);
        // Once a part or an area has failed, the areas after it are not sized.
        if (!(reply & kReplyFailed)) reply |= child->Size(&r, 0);
    });
    bounds = whole;
    objFlags |= kObjMoved;
    PlacesHaveChanged();
    // When both areas scale, the ratio is the input of the layout. Recomputing it from whole
    // pixels at each resize would let it drift. A bar moved in that mode therefore needs its own
    // call of UpdateSplitterRatio, or the next resize puts it back.
    if ((splitterFlags & kSizingMask) != kBothScale) UpdateSplitterRatio(this);
    return reply & kReplyFailed;
}
// With a rectangle, the bar keeps its thickness and its place is chosen anew; an empty or
// unchanged rectangle does nothing. With null, the bar stays where it is and the areas are fitted
// around it.
uint32_t Splitter::Size(const Rect* r, int32_t) {
    const Rect bar = BarRect();
    const int32_t thickness = std::max(AlongOf(bar, IsVertical()).Length(), 0);
    if (r) {
        if (DEmptyRect(r) || DEqualRect(r, &bounds)) return 0;
        const int32_t end = ChooseBarEnd(*this, AlongOf(*r, IsVertical()), thickness);
        return LayOut(*r, WithSpan(*r, IsVertical(), end - thickness, end));
    }
    // the bar is in its new place already
    Rect whole = bar;
    // The whole is rebuilt from the bar and the old areas. If a bar at 194 to 200 was moved to 220
    // to 226 between areas 0 to 194 and 200 to 300, the whole stays 0 to 300 and the areas become
    // 0 to 220 and 226 to 300.
    ForEachChild([&](BasicObject* child, Side) {
        Rect its = {};
        child->GetRect(&its, 0);
        DUnionRect(&its, &whole);
    });
    const Span at = AlongOf(bar, IsVertical());
    return LayOut(whole, WithSpan(whole, IsVertical(), at.first, at.last));
}

// A hidden splitter hides its areas as well. The bar is drawn after them, so it ends up on top.
void Splitter::Draw(void*, int32_t mode) {
    if (IsHidden()) return;
    ForEachChild([&](BasicObject* child, Side) { child->Draw(nullptr, mode); });
    Grouper::Draw(nullptr, mode);
}
void Splitter::Invalidate(int32_t mode) {
    Grouper::Invalidate(mode);
    if (mode == 0) ForEachChild([&](BasicObject* child, Side) { oUpdate(child, mode); });
}
void Splitter::RedirectToScratch() {
    topOrLeft = oGetScratch(topOrLeft);
    botOrRight = oGetScratch(botOrRight);
    Grouper::RedirectToScratch();
}
uint32_t Splitter::Traverse(ObjTraversal& walk) {
    // TraverseWith expects a member of Part, hence the cast. The pointer may only be called on a
    // Splitter.
    return TraverseWith(walk, static_cast<uint32_t (Part::*)(ObjTraversal&)>(&Splitter::TraverseContent));
}
uint32_t Splitter::TraverseContent(ObjTraversal& walk) {
    uint32_t reply = TraverseParts(walk);
    ForEachChild([&](BasicObject* child, Side) {
        // Replies accumulate, so once the ending bit is set, by the bar's parts or by the first
        // area, the rest is skipped.
        if (!(reply & kReplyEndsWalk)) reply |= oTraverse(child, walk);
    });
    return reply;
}

uint32_t Splitter::Message(int32_t code, ObjMessage& message) {
    // Handling a message can delete this splitter. The watcher is tested before each use of Child,
    // which reads members, and the area is looked up afresh in each turn because a handler may
    // have replaced it.
    const ObjWatcher self(this);
    uint32_t reply = Grouper::Message(code, message);
    for (const Side side : {kTopOrLeft, kBotOrRight}) {
        BasicObject* const child = self && !(reply & kReplyConsumed) ? Child(side) : nullptr;
        if (child) reply |= oMessage(child, code, message);
    }
    return reply;
}

// An area is asked with the next step of the chain, and this splitter's own step is filled in only
// after the area has returned an action. The side goes into the step as its index, which Doit uses
// to find the area again.
uint32_t Splitter::Mouse(const ToolRecord& tool, DoitStep at, ActionRecord& record) {
    if (!at || IsHidden() || !DPtInRect(PackPoint(tool.where), &bounds)) return 0;
    const Rect bar = BarRect();
    if (DPtInRect(PackPoint(tool.where), &bar)) return MouseOnBar(tool, at, record);
    const ObjWatcher self(this);
    for (const Side side : {kTopOrLeft, kBotOrRight}) {
        BasicObject* const child = Child(side);
        const uint32_t action = child ? child->Mouse(tool, at.Next(), record) : 0;
        // Comes before anything that uses this object, since the area's handler may have deleted
        // it.
        if (!self) return kSwallowedAction;
        if (action) {
            *at = {this, kDDOKind, kElementOfList, side};
            return action;
        }
    }
    EndAtControl(at, this);
    return 0;
}
uint32_t Splitter::MouseOnBar(const ToolRecord& tool, DoitStep at, ActionRecord& record) {
    constexpr int32_t kMovesAside = 46, kMovesUpAndDown = 47;
    const bool isLocked = splitterFlags & kLocked;
    EndAtControl(at, this);
    // Tools with this bit set only get a cursor here and start nothing. A locked bar reports
    // cursor 0.
    if (tool.kind & 1) {
        record.cursor = isLocked ? 0 : IsVertical() ? kMovesAside : kMovesUpAndDown;
        return kIdleAction;
    }
    // Tested before the lock, so a locked bar still offers its menu.
    if (tool.kind == kPopUpTool && HeapTakesAllInput(heap)) return kPopUpAction;
    if (tool.kind != kPressTool || isLocked) return kSwallowedAction;
    // The starting point of the drag, kept for DragSplitter, which gets the same kind of record
    // through DoitItself.
    record.track = {heap, this, tool.where, 0};
    return kTrackAction;
}

uint32_t Splitter::DoitItself(uint32_t action, ActionRecord& record) {
    switch (action) {
        case kTrackAction:
            return DragSplitter(this, record);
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
uint32_t Splitter::InternalPopUp(ActionRecord& record) {
    return SplitterPopUp(this, record);
}
// Checks each step against the present state before following it. A null object in the step is
// accepted as this splitter.
uint32_t Splitter::Doit(DoitStep at, uint32_t action, ActionRecord& record) {
    if (!at || (at->object && at->object != this) || at->kind != kDDOKind) {
        DbgMsg(kDWarn) << "splitter doit: bad id or clan";
        return kReplyFailed;
    }
    if (at->part == kObjectItself) return DoitItself(action, record);
    if (at->part != kElementOfList) return Grouper::Doit(at, action, record);
    BasicObject* const child = at->index == kTopOrLeft || at->index == kBotOrRight ? Child(Side(at->index)) : nullptr;
    // The next step must name the object that is the area now. If the area was replaced since the
    // chain was made, nothing is done and the reply is 0.
    return child && at.Peek() && at.Peek()->object == child ? child->Doit(at.Peek(), action, record) : 0;
}
