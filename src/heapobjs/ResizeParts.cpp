#include "heapobjs/ResizeParts.h"

#include <algorithm>
#include <cstdlib>

#include "QXManager/TextRecord.h"
#include "heapobjs/FPDCO.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/Label.h"
#include "heapobjs/ObjectState.h"
#include "heapobjs/PanelState.h"
#include "panes/PaneMap.h"

static constexpr uint32_t kVerticalEdges = 0xCC0, kHorizontalEdges = 0x330;

// Scales a coordinate to another extent. Halves and three eighths are exact, so that symmetric objects stay symmetric.
int32_t ScaleCoordinate(int32_t from, int32_t to, int32_t value) {
    if (!value) return 0;
    if (value == from) return to;
    if (from == to || !from) return value;
    if (value == from / 2) return to / 2;
    const int32_t threeEighths = (3 * from) >> 3, scaled = (to >> 3) + (to >> 2);
    if (value == threeEighths) return scaled;
    if (value == from - threeEighths) return to - (to >> 2) - (to >> 3);
    const int64_t product = 2 * int64_t{value} * to, half = std::abs(from);
    const int64_t rounded = (std::abs(product) + half) / (2 * half);
    return int32_t((product < 0) != (from < 0) ? -rounded : rounded);
}

namespace {

// A rectangle's extent in one direction: from its top to its bottom, or from its left to its right.
struct Span {
    int16_t start, end;
    int32_t Length() const { return end - start; }
    void Move(int32_t by) {
        start = PinnedAdd16(start, by);
        end = PinnedAdd16(end, by);
    }
};
Span Vertical(const Rect& r) {
    return {r.top, r.bottom};
}
Span Horizontal(const Rect& r) {
    return {r.left, r.right};
}

// Moves a part in one direction, when its reference changes. howGrow has the flags for that direction, at the places of
// the horizontal ones.
Span Follow(const Span& oldRef, const Span& newRef, const Span& part, uint32_t howGrow) {
    const int32_t start = newRef.start - oldRef.start, end = newRef.end - oldRef.end;
    Span out = part;
    if (howGrow & kStretchLeft) out.start = PinnedAdd16(out.start, start);
    if (howGrow & kStretchRight) out.end = PinnedAdd16(out.end, end);
    const uint32_t moves = howGrow & (kMoveWithLeft | kMoveWithRight);
    if (moves == kMoveWithLeft) out.Move(start);
    if (moves == kMoveWithRight) out.Move(end);
    if (moves == (kMoveWithLeft | kMoveWithRight) && start + end) {
        // In a window that grows pixel by pixel, a text a pixel or two beside the middle would be left behind.
        constexpr int32_t kNearMiddle = 2;
        const int32_t length = part.Length(), half = length / 2, centre = part.start - oldRef.start + half;
        const int32_t aside = part.start - CentredStart(oldRef.start, oldRef.end, length);
        out.start = std::abs(aside) <= kNearMiddle
                        ? PinnedAdd16(CentredStart(newRef.start, newRef.end, length), aside)
                        : PinnedAdd16(newRef.start, ScaleCoordinate(oldRef.Length(), newRef.Length(), centre) - half);
        out.end = PinnedAdd16(out.start, length);
    }
    constexpr uint32_t kScaleStart = 0x100, kScaleEnd = 0x200;
    const auto scaled = [&](int32_t edge) {
        return PinnedAdd16(newRef.start, ScaleCoordinate(oldRef.Length(), newRef.Length(), edge - oldRef.start));
    };
    if (howGrow & kScaleStart) out.start = scaled(part.start);
    if (howGrow & kScaleEnd) out.end = scaled(part.end);
    return out;
}

// Scales the other direction, so that the part keeps its proportions.
void KeepAspect(const Span& old, const Span& changed, int32_t otherLength, Span* other, uint32_t otherMoves) {
    const int32_t grown = changed.Length() - old.Length();
    const int32_t by = old.Length() ? int32_t(int64_t{grown} * otherLength / old.Length()) : grown;
    const bool atStart = otherMoves & kMoveWithLeft, atEnd = !atStart && otherMoves & kMoveWithRight;
    const int32_t before = atStart ? by : atEnd ? 0 : by / 2;
    other->start = PinnedAdd16(other->start, -before);
    other->end = PinnedAdd16(other->end, by - before);
}

}  // namespace

bool AdjustRectForResize(const Rect& oldRef, const Rect& newRef, const Rect& r, Rect* out, uint32_t howGrow) {
    constexpr uint32_t kKeepsAspect = 0x2000;
    *out = r;
    howGrow &= 0xFFFF;
    if (!howGrow || DEqualRect(&oldRef, &newRef)) return false;
    if (RectWidth(&oldRef) == RectWidth(&newRef) && RectHeight(&oldRef) == RectHeight(&newRef)) {
        DOffsetRect(out, newRef.left - oldRef.left, newRef.top - oldRef.top);
        return true;
    }
    // shifted to the places of the horizontal flags
    const uint32_t vertical = howGrow >> 2;
    Span h = Follow(Horizontal(oldRef), Horizontal(newRef), Horizontal(r), howGrow & 0x333);
    Span v = Follow(Vertical(oldRef), Vertical(newRef), Vertical(r), vertical & 0x333);
    const bool stretchesV = howGrow & kVerticalEdges, stretchesH = howGrow & kHorizontalEdges;
    if (howGrow & kKeepsAspect && stretchesV != stretchesH) {
        if (stretchesV)
            KeepAspect(Vertical(r), v, RectWidth(&r), &h, howGrow);
        else
            KeepAspect(Horizontal(r), h, RectHeight(&r), &v, vertical);
    }
    *out = {v.start, h.start, v.end, h.end};
    return !DEqualRect(out, &r);
}

// The edge that a label keeps to is the one that its text's alignment suggests, or else the nearer one.

static constexpr uint32_t kAtStart = kMoveWithLeft, kAtEnd = kMoveWithRight, kAtBoth = kAtStart | kAtEnd;
static constexpr uint32_t kSideMask = 0x30;

static uint32_t NearerEdge(const Span& ref, const Span& other) {
    const int32_t middle = (ref.start + ref.end) >> 1;
    if (other.end <= middle) return kAtStart;
    if (other.start >= middle) return kAtEnd;
    return std::abs(other.end - ref.end) < std::abs(other.start - ref.start) ? kAtEnd : kAtStart;
}
// Chooses the vertical edge, with the flags of the horizontal ones. *style is adjusted for the horizontal direction.
static uint32_t VerticalAnchor(const Rect& ref, const Rect& other, uint32_t* style) {
    const uint32_t side = *style & kSideMask;
    if (!(*style & kRotatedText)) return NearerEdge(Vertical(ref), Vertical(other));
    if (side == 0x30) return 0;
    if (side == 0x20) {
        if (other.top >= ref.bottom) return kAtEnd;
        return other.bottom > ref.top ? kAtBoth : kAtStart;
    }
    const bool isAside = other.left >= ref.right || other.right <= ref.left;
    const bool swaps = *style & kRotatedText2, startsAbove = swaps == (side == 0);
    if (swaps) *style = side ? 0 : 0x10;
    if (startsAbove) return isAside || other.bottom > ref.top ? kAtEnd : kAtStart;
    return !isAside && other.top >= ref.bottom ? kAtEnd : kAtStart;
}
static uint32_t HorizontalAnchor(const Rect& ref, const Rect& other, uint32_t style) {
    if (!style || style & kRotatedText) return NearerEdge(Horizontal(ref), Horizontal(other));
    const bool isRight = other.left >= ref.right, isLeft = other.right <= ref.left;
    const bool isBeside = other.top < ref.bottom && other.bottom > ref.top;
    switch (style & kSideMask) {
        case 0x10:
            return isBeside && isLeft ? kAtStart : kAtEnd;
        case 0x20:
            return isRight ? kAtEnd : isLeft ? kAtStart : kAtBoth;
        case 0x30:
            return 0;
        default:
            return isBeside && isRight ? kAtEnd : kAtStart;
    }
}
static constexpr uint32_t kKeepsAway = 0x1000;
uint32_t KeepAwayFlags(const Part* part, const Rect& ref, const Rect& other) {
    uint32_t flags = part->howGrow;
    if (!(flags & kKeepsAway)) return flags;
    TextRecord* const text = part->IsKindOf(kLabelClass) ? static_cast<const Label*>(part)->textRec : nullptr;
    uint32_t style = text ? TGetFlags(text) : 0;
    if (!(flags & kVerticalEdges)) flags |= VerticalAnchor(ref, other, &style) << 2;
    if (!(flags & kHorizontalEdges)) flags |= HorizontalAnchor(ref, other, style);
    return flags;
}

uint32_t MoveOrSizePart(Part* part, const Rect& from, const Rect& to, int32_t changedPart) {
    if (RectWidth(&from) != RectWidth(&to) || RectHeight(&from) != RectHeight(&to)) return part->Size(&to, changedPart);
    return part->OffsetBy({int16_t(to.top - from.top), int16_t(to.left - from.left)});
}

uint32_t CentrePart(Part* part, const Rect& on) {
    const Rect& from = part->bounds;
    return part->OffsetBy({int16_t((on.top + on.bottom - from.top - from.bottom) / 2),
                           int16_t((on.left + on.right - from.left - from.right) / 2)});
}

bool AdjustKeepAway(Grouper* grouper, Part* part) {
    Part* const target = part->howGrow & kKeepsAway && part->masterPart ? FindPart(grouper, part->masterPart) : nullptr;
    if (!target) return false;
    const Rect old = gPanelState.lastRect, place = target->bounds;
    uint32_t flags = KeepAwayFlags(part, old, place);
    for (const uint32_t both : {kAtBoth, kAtBoth << 2})  // centred texts grow to both sides, and stay there
        if ((flags & ~part->howGrow & both) == both) flags &= ~both;
    Rect pushed;
    if (!AdjustRectForResize(old, part->bounds, place, &pushed, flags)) return false;
    const uint32_t err = part->OffsetBy({int16_t(place.top - pushed.top), int16_t(place.left - pushed.left)});
    gPanelState.lastRect = old;
    if (err) DbgMsg(kDWarn) << "AdjustKeepAway unable to move object";
    return !err;
}

// The parts whose followers are being placed, from the innermost call outwards.
struct Placing {
    const Part* part;
    const Placing* outer;
};
static const Placing* gPlacing;
static bool IsPlacingFollowersOf(const Part* part) {
    const Placing* one = gPlacing;
    while (one && one->part != part) one = one->outer;
    return one;
}

int32_t AdjustMaster(Grouper* grouper, int32_t partID) {
    constexpr uint32_t kStretches = 0xF0, kMoves = 0x0F;
    Part* const master = FindPart(grouper, 0);
    Part* const part = partID ? FindPart(grouper, partID) : nullptr;
    if (!master || !part || part == master || part->masterPart != master->partID || !(part->howGrow & kStretches) ||
        part->howGrow & kMoves || IsPlacingFollowersOf(master))
        return partID;
    const Rect old = gPanelState.lastRect;
    Rect out;
    if (!AdjustRectForResize(old, part->bounds, master->bounds, &out, KeepAwayFlags(part, old, master->bounds)))
        return partID;
    oUpdate(grouper, 0);
    if (part->Size(&old, 0)) {
        DbgMsg(kDWarn) << "AdjustMaster unable to reset master to old size";
        return 0;
    }
    if (master->Size(&out, 0)) {
        DbgMsg(kDWarn) << "AdjustMaster unable to resize normal master";
        return 0;
    }
    oUpdate(grouper, 0);
    return master->partID;
}

void SwapTextRecords(Part* a, Part* b) {
    if (!ObjIsKindOf(a, kLabelClass) || !ObjIsKindOf(b, kLabelClass)) return;
    auto *first = static_cast<Label*>(a), *second = static_cast<Label*>(b);
    if (!first->textRec || !second->textRec) return;
    Rect firstView, secondView;
    TGetOuterRect(first->textRec, &firstView);
    TGetOuterRect(second->textRec, &secondView);
    std::swap(first->textRec, second->textRec);
    TSetRect(first->textRec, &firstView);
    TSetRect(second->textRec, &secondView);
}

Rect UnionOfPartRects(const Grouper* grouper) {
    Rect all = {};
    if (!grouper->partsList)
        DbgMsg(kDWarn) << "Incorrect to resize if nothing on parts list. Is this " << FormatHeapObj(grouper)
                       << " an oDisposed object?";
    grouper->ForEachPart([&](BasicObject* part) {
        const BasicObject* shown = ObjClassId(part) == kFPDCOClass ? static_cast<FPDCO*>(part)->ddo : part;
        Rect one = {};
        part->GetRect(&one, 0);
        if (shown && !ObjIsHidden(shown, true) && !DEmptyRect(&one)) DUnionRect(&one, &all);
    });
    return all;
}

// Places the parts that follow the changed one, and those that follow them. Damaged files can contain circles: each
// part is placed once.

namespace {

class TypeDefTexts {  // a type definition's name and caption appear in place of those of its control
public:
    explicit TypeDefTexts(Grouper* grouper)
        : m_grouper(ObjIsKindOf(grouper->owner, kTypeDefClass) ? grouper : nullptr) {
        Swap();
    }
    ~TypeDefTexts() { Swap(); }
    TypeDefTexts(const TypeDefTexts&) = delete;
    TypeDefTexts& operator=(const TypeDefTexts&) = delete;

private:
    void Swap() const {
        if (!m_grouper) return;
        for (const int32_t id : {kLabelPart, kCaptionPart})
            SwapTextRecords(FindPart(m_grouper, id), FindPart(m_grouper->owner, id));
    }
    Grouper* const m_grouper;
};

}  // namespace

static uint32_t ResizeAttachedParts(Grouper* grouper, const Part* changed) {
    if (IsPlacingFollowersOf(changed)) return 0;
    const Placing placing = {changed, gPlacing};
    const PanelStateScope<const Placing*> done(gPlacing, &placing);
    const TypeDefTexts texts(grouper);

    const Rect old = gPanelState.lastRect, now = changed->bounds;
    uint32_t err = 0;
    grouper->ForEachPart([&](BasicObject* object) {
        if (err || object == changed || !object->IsKindOf(kPartClass)) return;
        auto* const part = static_cast<Part*>(object);
        if (part->masterPart != changed->partID) return;
        const Rect place = part->bounds;
        Rect out;
        if (!AdjustRectForResize(old, now, place, &out, KeepAwayFlags(part, old, place))) return;
        err = MoveOrSizePart(part, place, out, changed->partID);
        if (err || part->partOrder || !HasAttachedPart(grouper, part->partID)) return;
        gPanelState.lastRect = place;
        err = grouper->Size(nullptr, part->partID);
    });
    return err;
}

uint32_t ResizeDDOParts(Grouper* grouper, const Rect* r, int32_t partID) {
    constexpr uint32_t kAllEdges = 0xF0;
    const Rect old = grouper->bounds;
    if (r) {
        Part* const master = FindPart(grouper, 0);
        if (!master) {
            DbgMsg(kDWarn) << "DDO has no masterPart";
            return 1;
        }
        const Rect place = master->bounds;
        Rect out;
        if (!AdjustRectForResize(old, *r, place, &out, kAllEdges)) return 0;
        if (const uint32_t err = MoveOrSizePart(master, place, out, 0)) return err;
        gPanelState.lastRect = place;
        return grouper->Size(nullptr, master->partID);
    }
    if (const Part* changed = partID ? FindPart(grouper, partID) : nullptr) {
        if (const uint32_t err = ResizeAttachedParts(grouper, changed)) return err;
    }
    grouper->bounds = UnionOfPartRects(grouper);
    PlacesHaveChanged();
    gPanelState.lastRect = old;
    return 0;
}
