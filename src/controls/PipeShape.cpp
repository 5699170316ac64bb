// How pipes take shape. A segment moves across its direction: those beside it become longer or shorter, and one whose
// far end it has passed lies on the other side then. A flange moves along the last segment.
#include <algorithm>
#include <utility>
#include <vector>

#include "controls/Pipe.h"
#include "heapobjs/Actions.h"
#include "heapobjs/DocMods.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/GrowRecord.h"
#include "heapobjs/ObjTrees.h"
#include "heapobjs/ObjWatcher.h"
#include "heapobjs/ObjectDrawing.h"
#include "heapobjs/PanelState.h"
#include "heapobjs/ResizeParts.h"
#include "heapobjs/Selection.h"
#include "qxrt/Errors.h"
#include "qxrt/Windows.h"
#include "tdcore/SharedTDs.h"
#include "windows/Input.h"

namespace {

// In pixels. The flange limits hold for its reach at one side and its depth, the width limits for
// half of the pipe's breadth.
constexpr int32_t kLargestFlange = 500, kDeepestFlange = 50, kLeastWidth = 5, kLargestWidth = 1000;
constexpr int32_t kShortest = 3;               // the length of an end segment
constexpr uint16_t kIsUpright = kStretchLeft;  // a flag of upright segments

// Templates of pieces.
constexpr int16_t kUprightSegment = 7000, kLevelSegment = 7001;

// One bit for a side, so that an elbow's two sides fit into one number. Opposite sides are
// neighbouring bits, which Opposite() relies on.
enum Side : uint32_t { kAtLeft = 0x1, kAtRight = 0x2, kAbove = 0x4, kBelow = 0x8 };
// Behind means where coordinates grow: to the right and below. It has nothing to do with the
// numbering along the pipe.
constexpr uint32_t kLevelSides = kAtLeft | kAtRight, kSidesBehind = kAtRight | kBelow;

// The sides are seen from the elbow. A segment to the left and one above give 0x1 | 0x4, thus
// 7002. A straight pair such as left and right, or a single side, gives 0.
int16_t ElbowJoining(uint32_t sides) {  // 0: no elbow joins these sides
    switch (sides) {
        case kAtLeft | kAbove:
            return 7002;
        case kAtRight | kAbove:
            return 7003;
        case kAtLeft | kBelow:
            return 7004;
        case kAtRight | kBelow:
            return 7005;
        default:
            return 0;
    }
}
int16_t FlangePointing(Side side) {
    return side == kAbove ? 7006 : side == kAtLeft ? 7007 : side == kBelow ? 7008 : 7009;
}
// Takes exactly one side. A side behind is shifted down, so kBelow 0x8 becomes kAbove 0x4; the
// others are shifted up.
Side Opposite(Side side) {
    return Side(side & kSidesBehind ? side >> 1 : side << 1);
}

// The direction in which a segment lies, or the one across it.
struct Axis {
    bool isUpright;

    // A template, so that it gives a writable reference into a Rect and a read-only one into a
    // const Rect. Much of the code below assigns through it.
    template <class R>
    auto& Start(R& r) const {
        return isUpright ? r.top : r.left;
    }
    template <class R>
    auto& End(R& r) const {
        return isUpright ? r.bottom : r.right;
    }
    // Below 0 for a segment whose neighbours have come too close.
    int32_t Length(const Rect& r) const { return End(r) - Start(r); }
    // The shift rounds down below zero too, where a division would round towards zero. So a
    // rectangle moved by n has its middle moved by exactly n, which MoveSegment needs to find the
    // old middle.
    int32_t Middle(const Rect& r) const { return (Start(r) + End(r)) >> 1; }
    int32_t Of(Point p) const { return isUpright ? p.v : p.h; }
    // Point has v first, so an upright way fills the first member. Ways beyond 16 bits are pinned.
    Point By(int32_t way) const { return isUpright ? Point{Pinned(way), 0} : Point{0, Pinned(way)}; }
    Axis Across() const { return {!isUpright}; }
    // A way of 0 counts as down or to the right.
    Side Towards(int32_t way) const {  // below 0: up, or to the left
        return isUpright ? (way < 0 ? kAbove : kBelow) : (way < 0 ? kAtLeft : kAtRight);
    }
};
// The direction comes from a flag and not from the bounds, so it holds for a segment that is
// shorter than broad or has less than no length.
Axis DirectionOf(const Part& segment) {
    return {bool(segment.howGrow & kIsUpright)};
}
Axis DirectionOf(Side side) {
    return {!(side & kLevelSides)};
}

// The vertical distance decides, and the horizontal one counts only if both middles are at the
// same height. A flange beside a level segment must therefore stay centred on it: one pixel off,
// and it would count as above or below.
Side SideOf(const Part& piece, const Part& neighbour) {  // the side on which the neighbour lies, by its middle
    constexpr Axis kUpright = {true}, kLevel = {false};
    const int32_t v = kUpright.Middle(neighbour.bounds) - kUpright.Middle(piece.bounds),
                  h = kLevel.Middle(neighbour.bounds) - kLevel.Middle(piece.bounds);
    return v ? kUpright.Towards(v) : kLevel.Towards(h);
}
// With r from 0 to 17 across, kAtRight and a length of 90 give 17 to 107; kAtLeft gives -90 to 0.
// The extent in the other direction is kept.
Rect Beyond(const Rect& r, Side side, int32_t length) {  // the place that touches r at this side, and is as broad
    const Axis axis = DirectionOf(side);
    Rect out = r;
    if (side & kSidesBehind) {
        axis.Start(out) = axis.End(r);
        axis.End(out) = PinnedAdd16(axis.End(r), length);
    } else {
        axis.End(out) = axis.Start(r);
        axis.Start(out) = PinnedAdd16(axis.Start(r), -length);
    }
    return out;
}
// A negative value makes it slimmer. Both edges move by the same amount, so the middle stays, as
// SideOf needs it.
Rect Broader(Rect r, Axis axis, int32_t by) {  // by so much on both sides
    axis.Start(r) = PinnedAdd16(axis.Start(r), -by);
    axis.End(r) = PinnedAdd16(axis.End(r), by);
    return r;
}

// Puts a piece there with both of its looks. A piece between neighbours that have come too close has less than no
// length, and doesn't show.
bool Place(BigMultiCosmetic* piece, const Rect& r) {
    // Size answers 0 when it has worked. The entries have bounds of their own, so they must be set
    // along with those of the piece.
    const bool isPlaced = !piece->Size(&r, 0);
    for (int32_t i = 0; i < piece->count; i++) piece->entries[i].bounds = r;
    return isPlaced;
}
void Offset(Part* piece, Point by) {
    // Null is allowed, so callers can pass on what PieceOf finds beyond the ends of the pipe.
    if (piece) piece->OffsetBy(by);
}

// An end segment without a length gets a little, and its flange makes room.
void KeepOpen(BigMultiCosmetic* segment, Part* flange, Side side) {
    // The side is where the flange lies, seen from the segment. That edge moves and the one at the
    // joint stays. A level segment from 100 to 98 with its flange at the right becomes 100 to 103,
    // and the flange goes 5 to the right.
    Rect r = segment->bounds;
    if (!DEmptyRect(&r)) return;
    const Axis axis = DirectionOf(side);
    const bool isBehind = side & kSidesBehind;
    int16_t& edge = isBehind ? axis.End(r) : axis.Start(r);
    const int16_t old = edge;
    edge = isBehind ? PinnedAdd16(axis.Start(r), kShortest) : PinnedAdd16(axis.End(r), -kShortest);
    flange->OffsetBy(axis.By(edge - old));
    Place(segment, r);
}

}  // namespace

// Making pieces.

MgErr MultiSegmentPipe::EndLoadData(HeapLoad& load) {
    // The fields are unsigned but pinned as signed numbers, so a stored 0xFFFFFFFF counts as -1
    // and becomes the least value. Later code casts the fields to int32_t and calculates with
    // them.
    const auto pin = [](uint32_t& field, int32_t least, int32_t most) {
        field = uint32_t(std::clamp(int32_t(field), least, most));
    };
    pin(multiSegPipeFlange1Size, 1, kLargestFlange);
    pin(multiSegPipeFlange2Size, 1, kLargestFlange);
    pin(multiSegPipeFlange1Depth, 1, kDeepestFlange);
    pin(multiSegPipeFlange2Depth, 1, kDeepestFlange);
    pin(multiSegPipeWidth, kLeastWidth, kLargestWidth);
    return DDO::EndLoadData(load);
}

BigMultiCosmetic* MultiSegmentPipe::NewPipePiece(int16_t templateId, int32_t index) {
    constexpr uint32_t kBothColors = 0x300;
    // Null while the pipe has no segment, as when Init makes the first pieces. Such a piece keeps
    // the looks of its template.
    const BigMultiCosmetic* const like = EndSegment(0);
    auto* const piece = static_cast<BigMultiCosmetic*>(NewObject(heap, 0, kBigMultiCosmeticClass));
    if (!piece) return nullptr;
    // Insertion comes last, so a piece that fails here isn't in the list and can be disposed of
    // without RemovePiece.
    if (!piece->Init({}, templateId) || ObjListInsert(&partsList, piece, index)) {
        piece->DisposeAll();
        DisposeObject(piece);
        return nullptr;
    }
    piece->owner = this;
    for (int32_t i = 0; like && i < like->count; i++)
        piece->SetEntryColors(i, like->entries[i].fgColor, like->entries[i].bgColor, kBothColors);
    // The new piece shows the same entry as the first segment, so a piece added while something
    // flows shows that at once.
    if (like) piece->DisplayVal(nullptr, &like->index, 0);
    return piece;
}
// The steps need this order: the piece must leave the selection and the parts list before it is
// disposed of, or both would keep a dead pointer. Afterwards the orders of later pieces of its
// kind are one lower.
void MultiSegmentPipe::RemovePiece(BigMultiCosmetic* piece) {
    oUpdate(piece, 0);
    RemoveFromHeapSelection(heap, piece);
    while (ObjListRemove(partsList, piece)) {  // a damaged panel may list the piece twice
    }
    DisposeObjectTree(piece);
    RenumberPipePieces();
}
// Counts flanges, elbows and segments separately, in the order of the list. This keeps the rule
// the lookups build on: elbow n joins segments n and n + 1. It must run after pieces are added or
// removed, and before PieceOf is asked for neighbours.
void MultiSegmentPipe::RenumberPipePieces() {
    int16_t next[] = {0, 0, 0};
    ForEachPiece([&](BigMultiCosmetic* piece) { piece->partOrder = next[piece->partID - kPipeFlangePart]++; });
}
bool MultiSegmentPipe::AddPieces(int32_t index, std::initializer_list<NewPiece> pieces) {
    std::vector<BigMultiCosmetic*> made;
    for (const auto& [templateId, place] : pieces) {
        // The index grows with the pieces made, so they stand in the list as they were given: from
        // index 3 on they take 3, 4 and 5.
        BigMultiCosmetic* const piece = NewPipePiece(templateId, index + int32_t(made.size()));
        if (!piece) {
            // RemovePiece also renumbers, so after a failure the old pieces have their old orders
            // again.
            for (BigMultiCosmetic* one : made) RemovePiece(one);
            return false;
        }
        made.push_back(piece);
        Place(piece, place);
    }
    RenumberPipePieces();
    return true;
}

BasicObject* MultiSegmentPipe::Init(Point place, int16_t templateId) {
    constexpr uint32_t kSize = 9, kDepth = 17, kWidth = 30;
    if (!DDO::Init(place, templateId) || UseType(GetBooleanTDR())) return nullptr;
    Part* const frame = FindPart(this, kContentPart);
    if (!frame) return nullptr;
    multiSegPipeFlange1Size = multiSegPipeFlange2Size = kSize;
    multiSegPipeFlange1Depth = multiSegPipeFlange2Depth = kDepth;
    multiSegPipeWidth = kWidth;
    const Axis upright = {true};
    // The corner is a strip without width, 2 * (30 + 9) = 78 high. From it follow a flange 17
    // wide, a segment 90 long and 78 - 2 * 9 = 60 high, and a flange of the full 78 again. All
    // three share one middle line.
    const Rect corner = {place.v, place.h, PinnedAdd16(place.v, 2 * (kWidth + kSize)), place.h},
               first = Beyond(corner, kAtRight, kDepth),
               segment = Broader(Beyond(first, kAtRight, 3 * kWidth), upright, -int32_t{kSize}),
               last = Beyond(Broader(segment, upright, kSize), kAtRight, kDepth);
    if (!AddPieces(partsList->count,
                   {{FlangePointing(kAtLeft), first}, {kLevelSegment, segment}, {FlangePointing(kAtRight), last}}))
        return nullptr;
    // The frame stays as a part because Size() keeps the extent of the pipe in it.
    frame->objFlags |= kObjHidden;
    ObjListSendToBack(partsList, frame);
    Size(nullptr, 0);
    return this;
}

// Moving pieces.

void MultiSegmentPipe::MovePipePiece(int32_t id, int32_t order, Point by, bool rebuildsElbows) {
    // A move by nothing ends here as well, before any elbow is replaced.
    BigMultiCosmetic* const piece = by.h || by.v ? PieceOf(id, order) : nullptr;
    if (!piece || (id != kPipeFlangePart && id != kPipeSegmentPart)) return;
    // The piece has already made the whole move. Both methods first take back what it may not do,
    // then bring the rest of the pipe along.
    id == kPipeFlangePart ? MoveFlange(piece, by) : MoveSegment(piece, by);
    if (!rebuildsElbows) return;
    const int32_t last = EndSegment(1) ? EndSegment(1)->partOrder : 0;
    // Moving a flange can turn round just its end segment, so the one elbow at that segment's
    // other end is enough. In a pipe with a single segment this asks for elbow -1 or a missing
    // elbow 0, which RebuildPipeElbow ignores.
    if (id == kPipeFlangePart) return RebuildPipeElbow(order ? last - 1 : 0);
    // The segments beside this one may have turned round, which concerns the elbows at both of
    // their ends. For segment 2 these are elbows 0 to 3: elbow 0 joins segments 0 and 1, elbow 3
    // joins 3 and 4.
    for (int32_t i = order - 2; i <= order + 1; i++) RebuildPipeElbow(i);
}

void MultiSegmentPipe::MoveSegment(BigMultiCosmetic* segment, Point offset) {
    const Axis along = DirectionOf(*segment), across = along.Across();
    const int32_t by = across.Of(offset), order = segment->partOrder;
    // Takes back the part of the move that goes along the segment.
    segment->OffsetBy(along.By(-along.Of(offset)));
    const Rect own = segment->bounds;
    const int32_t middle = across.Middle(own) - by;  // where the segment was
    const BigMultiCosmetic* const last = EndSegment(1);
    // The neighbours lie in the direction of the move, so their length changes. They are looked up
    // by order, and one is missing at an end of the pipe.
    for (const int32_t other : {order - 1, order + 1}) {
        BigMultiCosmetic* const neighbour = PieceOf(kPipeSegmentPart, other);
        if (!neighbour) continue;
        // A neighbour has a flange if it is the first or the last segment. A pipe's only segment
        // has no neighbour, so the two cases can't coincide.
        BigMultiCosmetic* const flange =
            !other || neighbour == last ? PieceOf(kPipeFlangePart, neighbour == last) : nullptr;
        // Must be found before the neighbour changes, as it depends on where its middle lies.
        Side side = flange ? SideOf(*neighbour, *flange) : kAtRight;
        Rect r = neighbour->bounds;
        // Tells on which side of the segment's old place the neighbour lies; the new place may
        // already be beyond it.
        const int32_t from = across.Middle(r) - middle;
        // Take an upright segment at 0 to 60 with a level neighbour at 60 to 200. Moved by 100 it
        // lies at 100 to 160, and the neighbour shrinks to 160 to 200. Moved by 201 its near edge
        // has passed 200, and the neighbour turns round. Moved by 200 it hasn't passed yet, and
        // the neighbour is left with less than no length.
        const bool isPassed =
            from > 0 ? across.End(r) < across.Start(own) : from < 0 && across.Start(r) > across.End(own);
        if (isPassed) {
            FlipPipeSegment(neighbour, by);
            // The neighbour now lies on the other side of its flange, which itself has stayed.
            side = Opposite(side);
        } else {
            // The edge that touches the moved segment follows it. If the middles coincided, as
            // with the fresh crossing piece of AddPipeJog, the place of the segment after the move
            // decides.
            int16_t& edge = from > 0 || (!from && across.Start(r) >= across.End(own)) ? across.Start(r) : across.End(r);
            edge = PinnedAdd16(edge, by);
            Place(neighbour, r);
        }
        // An inner segment may keep less than no length and hide, but an end segment is opened
        // again at the cost of its flange's place.
        if (flange) KeepOpen(neighbour, flange, side);
    }
    const Point moved = across.By(by);
    // Elbows and flanges follow after the loop, because FlipPipeSegment measures them at their old
    // places.
    Offset(PieceOf(kPipeElbowPart, order - 1), moved);
    Offset(PieceOf(kPipeElbowPart, order), moved);
    // In a pipe with one segment, both this and the next line apply.
    if (!order) Offset(PieceOf(kPipeFlangePart, 0), moved);
    if (segment == last) Offset(PieceOf(kPipeFlangePart, 1), moved);
}

// How much of the pipe lies before and behind the segment: the length of an elbow or a flange at each side.
static std::pair<int32_t, int32_t> RoomBeside(const Part& segment, std::initializer_list<const Part*> neighbours) {
    const Axis along = DirectionOf(segment);
    std::pair<int32_t, int32_t> room = {0, 0};
    for (const Part* one : neighbours) {
        // A hidden neighbour takes no room.
        if (!one || DEmptyRect(&one->bounds)) continue;
        const int32_t from = along.Middle(one->bounds) - along.Middle(segment.bounds);
        // Before and behind go by coordinates here, not by order. One with the same middle counts
        // for neither side.
        if (from) (from < 0 ? room.first : room.second) = along.Length(one->bounds);
    }
    return room;
}
void MultiSegmentPipe::FlipPipeSegment(BigMultiCosmetic* segment, int32_t by) {
    const int32_t order = segment->partOrder;
    const Part *before = PieceOf(kPipeElbowPart, order - 1), *behind = PieceOf(kPipeElbowPart, order);
    // Without an elbow there, the segment ends at a flange.
    if (!before) before = PieceOf(kPipeFlangePart, 0);
    if (!behind) behind = PieceOf(kPipeFlangePart, 1);
    const auto [roomBefore, roomBehind] = RoomBeside(*segment, {before, behind});
    const Axis along = DirectionOf(*segment);
    const Rect old = segment->bounds;
    Rect r = old;
    // One of the two pieces beside it stays and the other moves by this much; the segment comes to
    // lie between them in their swapped places. With the segment at 60 to 200, elbows of 60 at
    // both ends and the first one moved by 400, it gets 200 + 60 = 260 to 60 + 400 - 60 = 400. The
    // caller must not have moved these pieces yet.
    along.Start(r) = PinnedAdd16(along.End(old), roomBehind + std::min(by, 0));
    along.End(r) = PinnedAdd16(along.Start(old), std::max(by, 0) - roomBefore);
    Place(segment, r);
}

void MultiSegmentPipe::MoveFlange(BigMultiCosmetic* flange, Point offset) {
    const int32_t end = flange->partOrder ? 1 : 0;
    BigMultiCosmetic* const segment = EndSegment(end);
    if (!segment) return;
    const Axis along = DirectionOf(*segment);
    // Takes back the whole move, since the way it may go is found below. The negated values are
    // pinned because -(-32768) doesn't fit into 16 bits.
    flange->OffsetBy({Pinned(-offset.v), Pinned(-offset.h)});
    int32_t by = along.Of(offset);
    Rect r = segment->bounds;
    const Rect own = flange->bounds;
    const BigMultiCosmetic* const elbow = PieceOf(kPipeElbowPart, end ? segment->partOrder - 1 : 0);
    // What holds the segment's other end: an elbow, or the other flange in a pipe with one
    // segment.
    const Part* const joint = elbow ? elbow : PieceOf(kPipeFlangePart, !end);
    const int32_t room = joint ? along.Length(joint->bounds) : 0;
    const bool isBehind = SideOf(*segment, *flange) & kSidesBehind;
    // The flange must clear the joint as well before the segment turns round. With the joint at 0
    // to 60, the segment at 60 to 200 and the flange at 200 to 217, a move by -218 is past it,
    // while -217 is not.
    const bool isPast =
        isBehind ? along.End(own) + by < along.Start(r) - room : along.Start(own) + by > along.End(r) + room;
    if (isPast) {
        FlipPipeSegment(segment, by);
    } else {
        // Between the joint and its far side the flange stops short, leaving the segment kShortest
        // long. In the example above, -217 becomes 60 + 3 - 200 = -137.
        if (isBehind && along.Start(own) + by <= along.Start(r)) by = along.Start(r) + kShortest - along.Start(own);
        if (!isBehind && along.End(own) + by >= along.End(r)) by = along.End(r) - kShortest - along.End(own);
        int16_t& edge = isBehind ? along.End(r) : along.Start(r);
        edge = PinnedAdd16(edge, by);
        Place(segment, r);
    }
    // Comes last, so that FlipPipeSegment still finds the flange at its old place.
    flange->OffsetBy(along.By(by));
}

// An elbow takes the look that joins its segments where they lie now.
void MultiSegmentPipe::RebuildPipeElbow(int32_t order) {
    BigMultiCosmetic* const elbow = order < 0 ? nullptr : PieceOf(kPipeElbowPart, order);
    if (!elbow) return;
    const BigMultiCosmetic* const segments[] = {PieceOf(kPipeSegmentPart, order), PieceOf(kPipeSegmentPart, order + 1)};
    if (!segments[0] || !segments[1]) {
        DbgMsg(kDWarn) << "Pipe has an elbow without pipe segments on either end. Improperly formed pipe";
        return;
    }
    // Each segment adds the side on which its middle lies, seen from the elbow. A level one to the
    // left and an upright one below give 0x1 | 0x8, thus template 7004.
    uint32_t sides = 0;
    for (const BigMultiCosmetic* segment : segments) {
        const Axis along = DirectionOf(*segment);
        const int32_t from = along.Middle(segment->bounds) - along.Middle(elbow->bounds);
        if (from) sides |= along.Towards(from);
    }
    // If a segment's middle coincides with the elbow's, a side is missing and no template fits.
    // The elbow then keeps its look.
    const int16_t wanted = ElbowJoining(sides);
    // The new elbow is added before the old one goes, so the old one stays if that fails. The
    // elbow is replaced even if its look was right, so pointers to elbows don't outlive this call,
    // but the orders are the same afterwards.
    if (wanted && AddPieces(ObjListSearch(partsList, elbow), {{wanted, elbow->bounds}})) RemovePiece(elbow);
}

// New turns.

MgErr MultiSegmentPipe::AddPipeJog(BigMultiCosmetic* segment) {
    if (!segment) return kErrBadArg;
    const auto width = int32_t(multiSegPipeWidth);
    const int32_t order = segment->partOrder;
    const Axis along = DirectionOf(*segment), across = along.Across();
    const Rect old = segment->bounds;
    // The elbows take 2 * width out of the middle, and something must be left for both halves.
    if (along.Length(old) <= 2 * width) return kErrBadArg;  // there is no room for the elbows
    const int32_t centre = (along.Start(old) + along.End(old)) / 2;
    Rect own = old, middle = old, other = old;
    along.End(own) = along.Start(middle) = Pinned(centre - width);
    along.End(middle) = along.Start(other) = Pinned(centre + width);
    int32_t by = 2 * width;  // the first half goes down, or to the right
    const BigMultiCosmetic* const elbow = PieceOf(kPipeElbowPart, order - 1);
    const Part* const previous = elbow ? elbow : PieceOf(kPipeFlangePart, 0);
    // The pipe may run against the coordinates, from right to left or upwards. Then its first half
    // is the one with the larger coordinates. With the sign changed too, the half with the smaller
    // ones goes down or right in either case.
    if (previous && along.Middle(previous->bounds) > centre) {
        std::swap(own, other);
        by = -by;
    }
    // Both elbows start with some look, as the right one is known only when the halves lie in
    // their places.
    const int16_t same = along.isUpright ? kUprightSegment : kLevelSegment,
                  crossing = along.isUpright ? kLevelSegment : kUprightSegment,
                  anyElbow = ElbowJoining(kAtLeft | kAbove);
    // Nothing of the old segment has changed up to here, so a failure leaves the pipe as it was.
    // Its second half gets order + 2, the crossing piece order + 1.
    const bool isAdded = AddPieces(ObjListSearch(partsList, segment) + 1,
                                   {{anyElbow, middle}, {crossing, middle}, {anyElbow, middle}, {same, other}});
    if (!isAdded) return kErrNoMemory;
    Place(segment, own);
    // The halves part across the segment. With a width of 30 and a level segment at heights 0 to
    // 60, the first half goes to 60 to 120 and the second to -60 to 0. The elbows between them and
    // the pieces at their outer ends follow.
    for (const int32_t half : {order, order + 2}) {
        const Point way = across.By(half == order ? by : -by);
        // MovePipePiece expects a piece that has been moved already.
        Offset(PieceOf(kPipeSegmentPart, half), way);
        MovePipePiece(kPipeSegmentPart, half, way, false);
    }
    // The two moves have stretched the crossing piece to -60 to 120 in the example. It belongs
    // between the elbows, at 0 to 60, which is the middle of the old segment.
    Place(PieceOf(kPipeSegmentPart, order + 1), middle);
    RebuildPipeElbow(order);
    RebuildPipeElbow(order + 1);
    return kErrNone;
}

MgErr MultiSegmentPipe::ExtendPipeEnd(int32_t end, Point towards) {
    const BigMultiCosmetic* const segment = EndSegment(end);
    BigMultiCosmetic* const flange = PieceOf(kPipeFlangePart, end);
    if (!segment || !flange) return kErrNoMemory;
    const auto width = int32_t(multiSegPipeWidth), size = int32_t(FlangeSize(end)), depth = int32_t(FlangeDepth(end));
    // Where the pipe has pointed so far. The new segment leaves across this direction.
    const Side points = SideOf(*segment, *flange);
    const Axis across = DirectionOf(points).Across();
    const int32_t centre = (across.Start(flange->bounds) + across.End(flange->bounds)) / 2;
    // The half of the panel beyond the flange's centre in which the point lies decides. A point
    // right at the centre turns the pipe down or to the right.
    const Side turn = across.Towards(across.Of(towards) - centre);
    // The corner takes the old flange's place at the end of the segment. With a width of 30 it is
    // 60 by 60, and the new segment 90 long and 60 broad.
    const Rect corner = Beyond(segment->bounds, points, 2 * width), straight = Beyond(corner, turn, 3 * width);
    // Seen from the corner, the old segment lies opposite to where it pointed. A pipe that pointed
    // right and turns up needs an elbow for left and above.
    const NewPiece elbow = {ElbowJoining(Opposite(points) | turn), corner},
                   next = {across.isUpright ? kUprightSegment : kLevelSegment, straight},
                   cap = {FlangePointing(turn), Broader(Beyond(straight, turn, depth), across.Across(), size)};
    const int32_t index = ObjListSearch(partsList, flange);
    // The pieces go in before the old flange. At the last end this is behind the last segment, and
    // at the first end the cap has to lead. The old flange goes once its successor exists.
    if (!(end ? AddPieces(index, {elbow, next, cap}) : AddPieces(index, {cap, next, elbow}))) return kErrNoMemory;
    RemovePiece(flange);
    return kErrNone;
}

// What the user does.

uint32_t MultiSegmentPipe::Mouse(const ToolRecord& tool, DoitStep at, ActionRecord& record) {
    constexpr int32_t kGrabTool = 4;  // the tool that moves objects in edited panels
    const uint32_t action = DDO::Mouse(tool, at, record);
    // Control with this tool asks for a new turn instead of a move, which Reshape recognises by
    // kButtonAction. An action of 0 stays 0.
    return action && tool.kind == kGrabTool && tool.modifiers & kControlModifier ? uint32_t{kButtonAction} : action;
}

uint32_t MultiSegmentPipe::Message(int32_t code, ObjMessage& message) {
    const bool isForSelection = code == kMoveSelectionMessage || code == kCommandMessage;
    // If the pipe is selected as a whole, DDO handles it like other objects. The rest is for
    // selected pieces.
    if (!isForSelection || HeapSelectionContains(heap, this)) return DDO::Message(code, message);
    if (code == kMoveSelectionMessage) return MovePieces(static_cast<MoveSelectionMessage&>(message));
    bool isSelected = false;
    ForEachPiece([&](const BigMultiCosmetic* piece) { isSelected |= HeapSelectionContains(heap, piece); });
    // A command is answered with 0 and not passed on while a piece is selected.
    return isSelected ? 0 : DDO::Message(code, message);
}
// Moves the selected pieces. Elbows follow the pieces beside them.
uint32_t MultiSegmentPipe::MovePieces(MoveSelectionMessage& message) {
    std::vector<Part*> selected;
    uint32_t reply = 0;
    ForEachPart([&](BasicObject* part) {
        const int32_t id = part->IsKindOf(kPartClass) ? static_cast<Part*>(part)->partID : 0;
        if (!IsPipePiece(id))
            reply |= oMessage(part, kMoveSelectionMessage, message);
        else if (id != kPipeElbowPart && HeapSelectionContains(heap, part))
            selected.push_back(static_cast<Part*>(part));
    });
    for (Part* piece : selected) {
        oUpdate(this, 0);
        // If a segment and its flange are both selected, the segment takes the flange along across
        // its direction, and the flange itself then moves along it. So neither part of the move
        // counts twice.
        piece->OffsetBy(message.by);
        MovePipePiece(piece->partID, piece->partOrder, message.by, true);
        Size(nullptr, piece->partID);
        oUpdate(this, 0);
        SetHeapDocMod(heap, kObjMovedMod);
        reply |= kReplyRedrawn | kReplyResized;
    }
    return reply;
}

// Sizing pieces.

// The hidden frame is as large as all pieces together, and the other parts follow its size.
uint32_t MultiSegmentPipe::Size(const Rect* r, int32_t changedPart) {
    Part* const frame = FindPart(this, kContentPart);
    // A changedPart of 0 stands for the pipe as a whole.
    const bool isPiece = !changedPart || IsPipePiece(changedPart);
    if (r || !frame || !isPiece) return DDO::Size(r, changedPart);
    Rect all = {};
    ForEachPiece([&](const BigMultiCosmetic* piece) {
        // Pieces without a length don't show and mustn't widen the frame.
        if (!DEmptyRect(&piece->bounds)) DUnionRect(&piece->bounds, &all);
    });
    // Must be stored before the frame takes its new size.
    gPanelState.lastRect = frame->bounds;
    if (!DEmptyRect(&all)) frame->Size(&all, 0);
    return DDO::Size(nullptr, kContentPart);
}
static MgErr Refused() {
    WBeep();
    return kErrBadValue;
}
MgErr MultiSegmentPipe::SetFlangeSize(int32_t end, int32_t size) {
    uint32_t& field = FlangeSize(end);
    const BigMultiCosmetic* const segment = EndSegment(end);
    BigMultiCosmetic* const flange = PieceOf(kPipeFlangePart, end);
    if (size < 1 || size > kLargestFlange) return Refused();
    if (!segment || !flange) return kErrNoMemory;
    const Axis across = DirectionOf(SideOf(*segment, *flange)).Across();
    // Works with the difference to the stored size, so field and bounds have to agree. Going from
    // 9 to 12 adds 3 on both sides, and a flange 78 broad becomes 84.
    const Rect place = Broader(flange->bounds, across, size - int32_t(field));
    field = uint32_t(size);
    return Place(flange, place) ? kErrNone : kErrNoMemory;
}
MgErr MultiSegmentPipe::SetFlangeDepth(int32_t end, int32_t depth) {
    uint32_t& field = FlangeDepth(end);
    const BigMultiCosmetic* const segment = EndSegment(end);
    BigMultiCosmetic* const flange = PieceOf(kPipeFlangePart, end);
    if (depth < 1 || depth > kDeepestFlange) return Refused();
    if (!segment || !flange) return kErrNoMemory;
    const Side side = SideOf(*segment, *flange);
    const Axis along = DirectionOf(side);
    Rect place = flange->bounds;
    // The outer edge moves, while the one at the segment stays.
    int16_t& edge = side & kSidesBehind ? along.End(place) : along.Start(place);
    const int32_t by = depth - int32_t(field);
    edge = PinnedAdd16(edge, side & kSidesBehind ? by : -by);
    field = uint32_t(depth);
    return Place(flange, place) ? kErrNone : kErrNoMemory;
}
// Segments become broader, and shorter where they end at an elbow, as elbows grow on all sides. Flanges stay as they
// are.
MgErr MultiSegmentPipe::SetPipeWidth(int32_t width, int32_t broadSegment) {
    const auto old = int32_t(multiSegPipeWidth),
               room = int32_t(std::min(multiSegPipeFlange1Size, multiSegPipeFlange2Size));
    // The flanges keep their outer edges, so what the pipe gains they lose, and at least 1 must
    // remain. With a width of 30 and flanges of 9, the pipe can grow to 38.
    if (width < kLeastWidth || width > room + old - 1) return kErrBadValue;
    const int32_t by = width - old;
    multiSegPipeFlange1Size = uint32_t(int32_t(multiSegPipeFlange1Size) - by);
    multiSegPipeFlange2Size = uint32_t(int32_t(multiSegPipeFlange2Size) - by);
    multiSegPipeWidth = uint32_t(width);
    ForEachPiece([&](BigMultiCosmetic* piece) {
        if (piece->partID == kPipeFlangePart) return;
        if (piece->partID == kPipeElbowPart) {
            Place(piece, Broader(Broader(piece->bounds, {true}, by), {false}, by));
            return;
        }
        const Axis along = DirectionOf(*piece);
        // Collects the sides with a flange, where the segment keeps its length. A pipe's only
        // segment has both.
        uint32_t flangeSides = 0;
        for (const int32_t end : {0, 1}) {
            const Part* const flange = EndSegment(end) == piece ? PieceOf(kPipeFlangePart, end) : nullptr;
            if (flange) flangeSides |= SideOf(*piece, *flange);
        }
        // The segment the user has dragged already has its new breadth and would otherwise grow
        // twice. The default of -1 matches no segment.
        Rect place = piece->partOrder == broadSegment ? piece->bounds : Broader(piece->bounds, along.Across(), by);
        // An elbow has grown into the segment by this much, so the segment gives way. From width
        // 30 to 34, an end at an elbow recedes by 4.
        if (!(flangeSides & along.Towards(-1))) along.Start(place) = PinnedAdd16(along.Start(place), by);
        if (!(flangeSides & along.Towards(1))) along.End(place) = PinnedAdd16(along.End(place), -by);
        Place(piece, place);
    });
    return kErrNone;
}

// The user has resized a piece: its size becomes the pipe's width, or that of the flange.
uint32_t MultiSegmentPipe::UseSizeOf(const Part& piece) {
    const Axis along = DirectionOf(piece);
    if (piece.partID == kPipeSegmentPart)
        return SetPipeWidth(along.Across().Length(piece.bounds) / 2, piece.partOrder) ? uint32_t{kReplyFailed} : 0;
    const int32_t end = piece.partOrder ? 1 : 0;
    const BigMultiCosmetic* const segment = EndSegment(end);
    if (!segment) return kReplyFailed;
    const Axis axis = DirectionOf(SideOf(*segment, piece));
    // Half of the breadth, less half of the pipe: 78 / 2 - 30 = 9.
    const int32_t size = axis.Across().Length(piece.bounds) / 2 - int32_t(multiSegPipeWidth);
    FlangeSize(end) = uint32_t(std::clamp(size, 1, kLargestFlange));
    FlangeDepth(end) = uint32_t(std::clamp(axis.Length(piece.bounds), 1, kDeepestFlange));
    return 0;
}
// Reshapes the pipe after a piece was moved or sized, or is to get a turn.
uint32_t MultiSegmentPipe::Reshape(DoitStep at, uint32_t action, ActionRecord& record) {
    const int32_t id = record.partID, order = record.partOrder;
    const bool isSized = id == kPipeFlangePart || id == kPipeSegmentPart;
    const Part* const piece = FindPart(this, id, order);
    if (!piece) return kReplyFailed;
    if (action == kResizeByAction && id == kPipeElbowPart) return 0;
    // DDO::Doit may dispose of the pipe. The watcher tells, and then no member may be touched.
    const ObjWatcher self(this);
    const Rect old = piece->bounds;
    uint32_t reply = DDO::Doit(at, action, record);
    if (!self || reply & kReplyFailed) return reply;
    oUpdate(this, 0);
    if (action == kResizeByAction && isSized && !DEqualRect(&old, &piece->bounds)) {
        const Rect now = piece->bounds;
        const auto moved = [&](Axis axis) { return Pinned(axis.Middle(now) - axis.Middle(old)); };
        // DDO::Doit has already given the piece its new bounds, as MovePipePiece expects. The
        // piece stays valid, since moving replaces elbows and this is a flange or a segment.
        MovePipePiece(id, order, {moved({true}), moved({false})}, true);
        // Compares with the bounds from before the pipe followed, so a mere move doesn't set the
        // width or the flange's size.
        const bool isLarger = RectWidth(&old) != RectWidth(&now) || RectHeight(&old) != RectHeight(&now);
        reply |= kReplyResized | (isLarger ? UseSizeOf(*piece) : 0);
    } else if (action == kResizeAction && id == kPipeElbowPart) {
        return kReplyFailed;
    } else if (action == kResizeAction && isSized) {
        reply |= kReplyRedrawn | kReplyResized | UseSizeOf(*piece);
    } else if (action == kButtonAction && isSized && record.event.input.modifiers & kControlModifier) {
        // ExtendPipeEnd disposes of the old flange, so piece must not be used after this.
        const MgErr err =
            id == kPipeFlangePart ? ExtendPipeEnd(order ? 1 : 0, record.where) : AddPipeJog(PieceOf(id, order));
        if (err) WBeep();
        reply |= err ? uint32_t{kReplyFailed} : kReplyRedrawn | kReplyResized;
    }
    if (reply & kReplyResized) Size(nullptr, 0);
    oUpdate(this, 0);
    return reply;
}

// Tells how far the handles at a piece may be dragged. Those of a segment change the width of the whole pipe.
void MultiSegmentPipe::LimitPiece(const Part& piece, GrowRecord& grow) const {
    // The edges that a handle drags, by its number: first the four corners, then the four edges.
    static constexpr uint32_t kEdgesOfHandles[] = {
        kAbove | kAtLeft, kBelow | kAtLeft, kAbove | kAtRight, kBelow | kAtRight, kAbove, kAtLeft, kAtRight, kBelow};
    constexpr int32_t kFirstEdge = 4, kHandles = 8;
    constexpr uint16_t kAroundMiddle = 0x4;
    // The flange has to reach at least 1 beyond the pipe on both sides.
    const auto width = int32_t(multiSegPipeWidth), slimmest = 2 * (width + 1);
    // Frees one direction and blocks the other, so a drag changes either the breadth or the depth.
    const auto limit = [&grow](Axis axis, int32_t least, int32_t most, uint16_t how) {
        grow.modifiers = how | (axis.isUpright ? GrowRecord::kDiscreteVertical | GrowRecord::kNoHorizontal
                                               : GrowRecord::kDiscreteHorizontal | GrowRecord::kNoVertical);
        (axis.isUpright ? grow.verticalStep : grow.horizontalStep) = 1;
        (axis.isUpright ? grow.minHeight : grow.minWidth) = Pinned(least);
        (axis.isUpright ? grow.maxHeight : grow.maxWidth) = Pinned(most);
    };
    switch (piece.partID) {
        case kPipeElbowPart:
            grow.growable = 0;
            return;
        case kPipeSegmentPart: {
            const auto room = int32_t(std::min(multiSegPipeFlange1Size, multiSegPipeFlange2Size));
            grow.growable = 1;
            // Twice the widths SetPipeWidth accepts. With a width of 30 and flanges of 9 that is
            // 10 to 76, as 38 is the largest width.
            return limit(DirectionOf(piece).Across(), 2 * kLeastWidth, 2 * (room + width) - 2, kAroundMiddle);
        }
        case kPipeFlangePart: {
            const BigMultiCosmetic* const segment = EndSegment(piece.partOrder ? 1 : 0);
            if (!segment || grow.handle < 0) return;
            const Side side = SideOf(*segment, piece);
            const Axis along = DirectionOf(side);
            // Handles beyond the table must be dealt with before it is read, as negative ones are
            // above.
            if (grow.handle >= kHandles) return limit(along.Across(), slimmest, 200, kAroundMiddle);
            const uint32_t edges = kEdgesOfHandles[grow.handle];
            // A handle at the outer side changes the depth, corners included.
            if (edges & side) {
                grow.growable = 1;
                return limit(along, 4, kDeepestFlange, 0);
            }
            // Of the edge handles, the two across the pipe are left, and they change the breadth.
            // The edge at the segment and the corners beside it set no limits here.
            if (grow.handle >= kFirstEdge && edges != Opposite(side))
                limit(along.Across(), slimmest, 1000, kAroundMiddle);
            return;
        }
        default:
            return;
    }
}
uint32_t MultiSegmentPipe::GrowLimits(uint32_t options, GrowRecord& grow, bool passUp) {
    const bool isOwn = grow.growPart && grow.growPart->owner == this && grow.growPart->IsKindOf(kPartClass);
    // Doesn't pass up yet, as the owner is asked below, once the limits of the piece are in the
    // record.
    const uint32_t own = isOwn ? DDO::GrowLimits(options, grow, false) : 0;
    if (isOwn) LimitPiece(*static_cast<Part*>(grow.growPart), grow);
    const uint32_t above = PassGrowInfoToOwner(this, options, grow, passUp);
    return own ? 1 : above;
}
