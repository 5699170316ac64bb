#include "controls/Pipe.h"

#include <algorithm>
#include <utility>

#include "QXManager/Colors.h"
#include "controls/TextBoxes.h"
#include "heapobjs/Blinking.h"
#include "heapobjs/DoitPaths.h"
#include "heapobjs/EventContexts.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/HeapObjSaveTable.h"
#include "heapobjs/MultiCosmetic.h"
#include "heapobjs/ObjWatcher.h"
#include "heapobjs/ObjectDrawing.h"
#include "heapobjs/ObjectProperties.h"
#include "heapobjs/ObjectQueries.h"
#include "heapobjs/ObjectState.h"
#include "heapobjs/PanelState.h"
#include "heapobjs/PartProperties.h"
#include "heapobjs/ResizeParts.h"
#include "qxrt/Errors.h"
#include "tdcore/TDContainer.h"
#include "undo/Backups.h"
#include "windows/EventQueue.h"

static HeapClassRegistration<MultiSegmentPipe> gClass(kPipeClass, "Multi-Segment Pipe", kDDOClass, "DDO ");

static const SaveField kFields[] = {
    Saved<&MultiSegmentPipe::multiSegPipeFlange1Size>("multiSegPipeFlange1Size", kSaveInt32),
    Saved<&MultiSegmentPipe::multiSegPipeFlange2Size>("multiSegPipeFlange2Size", kSaveInt32),
    Saved<&MultiSegmentPipe::multiSegPipeFlange1Depth>("multiSegPipeFlange1Depth", kSaveInt32),
    Saved<&MultiSegmentPipe::multiSegPipeFlange2Depth>("multiSegPipeFlange2Depth", kSaveInt32),
    Saved<&MultiSegmentPipe::multiSegPipeWidth>("multiSegPipeWidth", kSaveInt32),
};
const HeapObjSaveTable& MultiSegmentPipe::SaveTable() const {
    static const HeapObjSaveTable table(kFields, &DDO::Table());
    return table;
}

enum Piece : int32_t { kFlangePiece = 112, kElbowPiece = 113, kSegmentPiece = 114 };
enum Side : uint32_t { kAtLeft = 0x1, kAtRight = 0x2, kAbove = 0x4, kBelow = 0x8 };
constexpr int32_t kLargestFlange = 500, kDeepestFlange = 50, kLeastWidth = 5, kLargestWidth = 1000;

MgErr MultiSegmentPipe::EndLoadData(HeapLoad& load) {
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
BasicObject* MultiSegmentPipe::Init(Point, int16_t) {
    DbgMsg(kDWarn) << "Pipes come with their panels";
    return nullptr;
}

// Its pieces.

template <class Function>
void MultiSegmentPipe::ForEachPiece(const Function& function) const {
    ForEachPart([&](BasicObject* part) {
        if (!part->IsKindOf(kBigMultiCosmeticClass)) return;
        auto* const piece = static_cast<BigMultiCosmetic*>(part);
        if (piece->partID >= kFlangePiece && piece->partID <= kSegmentPiece) function(piece);
    });
}
BigMultiCosmetic* MultiSegmentPipe::EndSegment(int32_t end) const {
    BigMultiCosmetic* found = nullptr;
    ForEachPiece([&](BigMultiCosmetic* piece) {
        if (piece->partID == kSegmentPiece && (!found || (piece->partOrder > found->partOrder) == bool(end)))
            found = piece;
    });
    return found;
}
static BigMultiCosmetic* FlangeOf(const MultiSegmentPipe* pipe, int32_t end) {
    Part* const part = FindPart(pipe, kFlangePiece, end);
    return ObjIsKindOf(part, kBigMultiCosmeticClass) ? static_cast<BigMultiCosmetic*>(part) : nullptr;
}
static Side SideOf(const Part& piece, const Part& neighbour) {  // on which the neighbour lies
    const auto middle = [](const Rect& r) {
        return Point{int16_t((r.top + r.bottom) >> 1), int16_t((r.left + r.right) >> 1)};
    };
    const Point own = middle(piece.bounds), other = middle(neighbour.bounds);
    if (other.v != own.v) return other.v < own.v ? kAbove : kBelow;
    return other.h < own.h ? kAtLeft : kAtRight;
}
static Rect Moved(const Rect& r, int32_t top, int32_t left, int32_t bottom, int32_t right) {
    return {PinnedAdd16(r.top, top), PinnedAdd16(r.left, left), PinnedAdd16(r.bottom, bottom),
            PinnedAdd16(r.right, right)};
}

// The hidden frame is as large as all pieces, and sizes the rest.
uint32_t MultiSegmentPipe::Size(const Rect* r, int32_t changedPart) {
    Part* const frame = FindPart(this, kContentPart);
    const bool isPiece = !changedPart || (changedPart >= kFlangePiece && changedPart <= kSegmentPiece);
    if (r || !frame || !isPiece) return DDO::Size(r, changedPart);
    Rect all = {};
    ForEachPiece([&](const BigMultiCosmetic* piece) { DUnionRect(&piece->bounds, &all); });
    gPanelState.lastRect = frame->bounds;
    if (!DEmptyRect(&all)) frame->Size(&all, 0);
    return DDO::Size(nullptr, kContentPart);
}

MgErr MultiSegmentPipe::SetFlangeSize(int32_t end, int32_t size) {
    uint32_t& field = end ? multiSegPipeFlange2Size : multiSegPipeFlange1Size;
    const BigMultiCosmetic* const segment = EndSegment(end);
    BigMultiCosmetic* const flange = FlangeOf(this, end);
    if (size < 1 || size > kLargestFlange) return kErrBadValue;
    if (!segment || !flange) return kErrNoMemory;
    const int32_t by = size - int32_t(field);
    const bool isLevel = SideOf(*segment, *flange) & (kAtLeft | kAtRight);
    const Rect place = isLevel ? Moved(flange->bounds, -by, 0, by, 0) : Moved(flange->bounds, 0, -by, 0, by);
    field = uint32_t(size);
    return flange->Size(&place, 0) ? kErrNoMemory : kErrNone;
}
MgErr MultiSegmentPipe::SetFlangeDepth(int32_t end, int32_t depth) {
    uint32_t& field = end ? multiSegPipeFlange2Depth : multiSegPipeFlange1Depth;
    const BigMultiCosmetic* const segment = EndSegment(end);
    BigMultiCosmetic* const flange = FlangeOf(this, end);
    if (depth < 1 || depth > kDeepestFlange) return kErrBadValue;
    if (!segment || !flange) return kErrNoMemory;
    const int32_t by = depth - int32_t(field);
    const Side side = SideOf(*segment, *flange);
    const Rect place = Moved(flange->bounds, side == kAbove ? -by : 0, side == kAtLeft ? -by : 0,
                             side == kBelow ? by : 0, side == kAtRight ? by : 0);
    field = uint32_t(depth);
    return flange->Size(&place, 0) ? kErrNoMemory : kErrNone;
}
// Flanges stay as they are. Segments become broader, and shorter where they end at a bend, which grows on all sides.
MgErr MultiSegmentPipe::SetPipeWidth(int32_t width) {
    constexpr uint16_t kIsUpright = kStretchLeft;
    const auto old = int32_t(multiSegPipeWidth),
               room = int32_t(std::min(multiSegPipeFlange1Size, multiSegPipeFlange2Size));
    if (width < kLeastWidth || width > room + old - 1) return kErrBadValue;
    const int32_t by = width - old;
    multiSegPipeFlange1Size = uint32_t(int32_t(multiSegPipeFlange1Size) - by);
    multiSegPipeFlange2Size = uint32_t(int32_t(multiSegPipeFlange2Size) - by);
    multiSegPipeWidth = uint32_t(width);
    ForEachPiece([&](BigMultiCosmetic* piece) {
        if (piece->partID == kFlangePiece) return;
        Rect place = Moved(piece->bounds, -by, -by, by, by);
        if (piece->partID == kSegmentPiece) {
            uint32_t flangeSides = 0;
            for (const int32_t end : {0, 1}) {
                const BigMultiCosmetic* const flange = EndSegment(end) == piece ? FlangeOf(this, end) : nullptr;
                if (flange) flangeSides |= SideOf(*piece, *flange);
            }
            const auto shortened = [&](Side side) { return flangeSides & side ? 0 : by; };
            place = piece->howGrow & kIsUpright
                        ? Moved(piece->bounds, shortened(kAbove), -by, -shortened(kBelow), by)
                        : Moved(piece->bounds, -by, shortened(kAtLeft), by, -shortened(kAtRight));
        }
        piece->Size(&place, 0);
    });
    return kErrNone;
}

// The value.

static bool Flows(const void* value) {
    return value && *static_cast<const uint8_t*>(value);
}
void MultiSegmentPipe::ShowState(bool flows) {
    int16_t face = flows;
    ForEachPiece([&](BigMultiCosmetic* piece) { piece->DisplayVal(nullptr, &face, 0); });
}
void MultiSegmentPipe::Draw(void* data, int32_t mode) {
    if (ObjIsHidden(this, true) && !gPanelState.drawEverything) return;
    int16_t face = ObjGetTDR(this).IsBoolean() && Flows(data ? data : ShownValueOf(this));
    const int32_t state = ObjBlinkDrawState(this, CheckDrawState(heap, mode));
    ForEachPartFromBack([&](BasicObject* part) {
        if (part->IsHidden() && !gPanelState.drawEverything) return;
        DrawPart(this, part->IsKindOf(kBigMultiCosmeticClass) ? &face : nullptr, part, state);
    });
    DrawMarks();
}
uint32_t MultiSegmentPipe::DisplayVal(const void* old, const void* value, int32_t) {
    if (!ObjIsShown(this)) return 0;
    if (!value || !ObjGetTDR(this).IsBoolean()) return kReplyFailed;
    if (old && !gPanelState.displayUnchanged && Flows(old) == Flows(value)) return 0;
    ShowState(Flows(value));
    return kReplyRedrawn;
}
uint32_t MultiSegmentPipe::Toggle() {
    void* const value = owner && ObjGetTDR(this).IsBoolean() ? owner->DataPtr(this, kDataWritten) : nullptr;
    if (!value || BkUpDSObject(heap, this, 0)) return kReplyFailed;
    *static_cast<uint8_t*>(value) = !Flows(value);
    return kReplyValueChanged | DisplayObjNow(this, nullptr, value, 0);
}
uint32_t MultiSegmentPipe::Doit(DoitStep at, uint32_t action, ActionRecord& record) {
    const ObjWatcher self(this);
    const uint32_t reply = DDO::Doit(at, action, record);
    const bool isPiece = record.partID >= kFlangePiece && record.partID <= kSegmentPiece;
    if (!self || reply & kReplyFailed || action != kTrackAction || !isPiece) return reply;
    return (reply & ~uint32_t{kReplyTrackOn}) | (record.event.what == weMouseDown ? Toggle() : 0);
}

// How it looks, for the state that shows.

uint32_t MultiSegmentPipe::SetColors(int32_t id, int32_t order, uint32_t fore, uint32_t back, uint32_t mask) {
    if (id < kFlangePiece || id > kSegmentPiece) return DDO::SetColors(id, order, fore, back, mask);
    uint32_t reply = 0;
    ForEachPiece([&](BigMultiCosmetic* piece) {
        reply |= piece->SetEntryColors(piece->index, fore, back, mask);
        oUpdate(piece, 0);
    });
    return reply;
}
uint32_t MultiSegmentPipe::ColorsProperty(PropCall& call) {
    constexpr int32_t kStates = 2;
    constexpr uint32_t kBoth = 0x300;
    const BigMultiCosmetic* const first = EndSegment(0);
    QXDataPtr value = call.Value();
    if (!first || !first->count) return call.Fail(kErrNoPart);
    if (!value.data || !value.type.IsArray() || GetEltTDRFromContainer(value.type).NumElts() != 2) return 0;
    if (call.IsRead()) {
        const int32_t count = std::min(first->count, kStates);
        if (const MgErr err = value.SetArraySize(count)) return call.Fail(err);
        for (int32_t i = 0; i < count; i++) {
            value.Element(i).Element(0).SetInt32(int32_t(first->entries[i].fgColor));
            value.Element(i).Element(1).SetInt32(int32_t(first->entries[i].bgColor));
        }
        return 0;
    }
    const auto given = int32_t(std::min<int64_t>(value.ArrayElementCount(), kStates));
    std::pair<uint32_t, uint32_t> colors[kStates];
    for (int32_t i = 0; i < given; i++) {
        colors[i] = {uint32_t(value.Element(i).Element(0).GetInt32()),
                     uint32_t(value.Element(i).Element(1).GetInt32())};
        if (!IsPenColor(colors[i].first) || !IsPenColor(colors[i].second)) return call.Fail(kErrBadValue);
    }
    uint32_t changed = 0;
    ForEachPiece([&](BigMultiCosmetic* piece) {
        for (int32_t i = 0; i < std::min(given, piece->count); i++)
            changed |= piece->SetEntryColors(i, colors[i].first, colors[i].second, kBoth);
    });
    if (!changed) return 0;
    oUpdate(this, 0);
    return kReplyRecolored | kReplyRedrawn | kReplyLookChanged;
}

uint32_t MultiSegmentPipe::SizesProperty(int32_t which, PropCall& call) {
    enum { kSize1, kSize2, kDepth1, kDepth2, kWidth };
    const uint32_t fields[] = {multiSegPipeFlange1Size, multiSegPipeFlange2Size, multiSegPipeFlange1Depth,
                               multiSegPipeFlange2Depth, multiSegPipeWidth};
    if (call.IsRead()) return call.Give(int32_t(fields[which]));
    const int32_t wanted = call.TakeInt32();
    oUpdate(this, 0);
    const MgErr err = which == kWidth    ? SetPipeWidth(wanted)
                      : which >= kDepth1 ? SetFlangeDepth(which == kDepth2, wanted)
                                         : SetFlangeSize(which == kSize2, wanted);
    if (err) return call.Fail(err);
    Size(nullptr, 0);
    oUpdate(this, 0);
    return kReplyRedrawn | kReplyLookChanged | kReplyResized;
}

static constexpr PropRow kRows[] = {
    {0x311C4C00, 0x311C4C04, By<&MultiSegmentPipe::SizesProperty>},
    {0x311C4C05, By<&MultiSegmentPipe::ColorsProperty>},
};
static const PropRows gProperties(kPipeRefClass, kRows);
