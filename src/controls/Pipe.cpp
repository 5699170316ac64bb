/*
 * Shows a Boolean on a pipe made of several pieces, which all take the same face, 0 or 1.
 * DisplayVal passes a new value to the pieces through ShowState, while Draw works the face out
 * again from the value it is given or the one shown. A press on a piece goes through Doit to
 * Toggle, which writes the value and displays it; resize and button actions go to Reshape instead.
 * Colours are set on all pieces together, so the first segment can answer for the whole pipe when
 * they are read.
 */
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

// Null unless the part exists and has the class that the cast relies on, so callers must check.
BigMultiCosmetic* MultiSegmentPipe::PieceOf(int32_t id, int32_t order) const {
    Part* const part = FindPart(this, id, order);
    return ObjIsKindOf(part, kBigMultiCosmeticClass) ? static_cast<BigMultiCosmetic*>(part) : nullptr;
}
// End 0 is the first segment and any other number the last one, found by asking for the highest
// order.
BigMultiCosmetic* MultiSegmentPipe::EndSegment(int32_t end) const {
    return PieceOf(kPipeSegmentPart, end ? kHighestOrder : 0);
}

// The value.

static bool Flows(const void* value) {
    // Any byte other than 0 counts as true, and a missing value as false.
    return value && *static_cast<const uint8_t*>(value);
}
void MultiSegmentPipe::ShowState(bool flows) {
    // The pieces read a 16-bit number through the pointer, so the value's single byte can't be
    // passed on directly.
    int16_t face = flows;
    ForEachPiece([&](BigMultiCosmetic* piece) { piece->DisplayVal(nullptr, &face, 0); });
}
void MultiSegmentPipe::Draw(void* data, int32_t mode) {
    if (ObjIsHidden(this, true) && !gPanelState.drawEverything) return;
    // The type is tested first: a value that isn't Boolean is never read and shows face 0.
    int16_t face = ObjGetTDR(this).IsBoolean() && Flows(data ? data : ShownValueOf(this));
    const int32_t state = ObjBlinkDrawState(this, CheckDrawState(heap, mode));
    ForEachPartFromBack([&](BasicObject* part) {
        if (part->IsHidden() && !gPanelState.drawEverything) return;
        // Only the pieces understand the face; other parts get no data.
        DrawPart(this, part->IsKindOf(kBigMultiCosmeticClass) ? &face : nullptr, part, state);
    });
    DrawMarks();
}
uint32_t MultiSegmentPipe::DisplayVal(const void* old, const void* value, int32_t) {
    // Nothing has to be remembered for a hidden pipe, since Draw fetches the shown value itself.
    if (!ObjIsShown(this)) return 0;
    if (!value || !ObjGetTDR(this).IsBoolean()) return kReplyFailed;
    // Compares the truth of the values, not their bytes, so a change from 1 to 255 draws nothing.
    if (old && !gPanelState.displayUnchanged && Flows(old) == Flows(value)) return 0;
    ShowState(Flows(value));
    return kReplyRedrawn;
}
uint32_t MultiSegmentPipe::Toggle() {
    void* const value = owner && ObjGetTDR(this).IsBoolean() ? owner->DataPtr(this, kDataWritten) : nullptr;
    // Backed up before the write, so that undo gets the old value; if that fails, the value stays
    // as it was.
    if (!value || BkUpDSObject(heap, this, 0)) return kReplyFailed;
    *static_cast<uint8_t*>(value) = !Flows(value);
    // No old value is passed, because the byte was changed in place. DisplayVal shows a value
    // without comparing when the old one is null.
    return kReplyValueChanged | DisplayObjNow(this, nullptr, value, 0);
}
uint32_t MultiSegmentPipe::Doit(DoitStep at, uint32_t action, ActionRecord& record) {
    if (action == kResizeAction || action == kResizeByAction || action == kButtonAction)
        return Reshape(at, action, record);
    // DDO::Doit may dispose of the pipe, so the watcher is asked before anything else is done with
    // it.
    const ObjWatcher self(this);
    const uint32_t reply = DDO::Doit(at, action, record);
    if (!self || reply & kReplyFailed || action != kTrackAction || !IsPipePiece(record.partID)) return reply;
    // The value flips on the press alone. Taking out kReplyTrackOn ends the tracking there, so
    // holding or releasing the button doesn't flip it again.
    return (reply & ~uint32_t{kReplyTrackOn}) | (record.event.what == weMouseDown ? Toggle() : 0);
}

// Colours of the state that shows.

uint32_t MultiSegmentPipe::SetColors(int32_t id, int32_t order, uint32_t fore, uint32_t back, uint32_t mask) {
    // Colouring one piece colours them all, whatever order was given, but only for the face that
    // each shows now. While the pipe shows face 1, entry 1 changes and entry 0 keeps its colours.
    if (!IsPipePiece(id)) return DDO::SetColors(id, order, fore, back, mask);
    uint32_t reply = 0;
    ForEachPiece([&](BigMultiCosmetic* piece) {
        reply |= piece->SetEntryColors(piece->index, fore, back, mask);
        oUpdate(piece, 0);
    });
    return reply;
}
// Works on an array of pairs, the foreground first and then the background, with element 0 for
// face 0 and element 1 for face 1. A value of another shape is left alone and gives 0.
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
    // Elements past the second are ignored. An array with one element changes face 0 only.
    const auto given = int32_t(std::min<int64_t>(value.ArrayElementCount(), kStates));
    std::pair<uint32_t, uint32_t> colors[kStates];
    for (int32_t i = 0; i < given; i++) {
        colors[i] = {uint32_t(value.Element(i).Element(0).GetInt32()),
                     uint32_t(value.Element(i).Element(1).GetInt32())};
        // All colours are checked before the first one is set, so a bad value leaves the pipe
        // unchanged.
        if (!IsPenColor(colors[i].first) || !IsPenColor(colors[i].second)) return call.Fail(kErrBadValue);
    }
    uint32_t changed = 0;
    ForEachPiece([&](BigMultiCosmetic* piece) {
        // Pieces may have fewer entries than colours were given, hence the smaller of the two
        // counts.
        for (int32_t i = 0; i < std::min(given, piece->count); i++)
            changed |= piece->SetEntryColors(i, colors[i].first, colors[i].second, kBoth);
    });
    if (!changed) return 0;
    oUpdate(this, 0);
    return kReplyRecolored | kReplyRedrawn | kReplyLookChanged;
}

uint32_t MultiSegmentPipe::SizesProperty(int32_t which, PropCall& call) {
    // The order must match that of fields, which is indexed by the same number, and of the five
    // ids in kRows. The choice below relies on it too: for 3, kDepth2, the test against kDepth1
    // holds and SetFlangeDepth is told to change the second flange.
    enum { kSize1, kSize2, kDepth1, kDepth2, kWidth };
    const uint32_t fields[] = {multiSegPipeFlange1Size, multiSegPipeFlange2Size, multiSegPipeFlange1Depth,
                               multiSegPipeFlange2Depth, multiSegPipeWidth};
    if (call.IsRead()) return call.Give(int32_t(fields[which]));
    const int32_t wanted = call.TakeInt32();
    // Called before the change for the area the pipe covers now, and again after Size for the area
    // it covers then. Without the first call, remains of a larger pipe could stay on the panel.
    oUpdate(this, 0);
    const MgErr err = which == kWidth    ? SetPipeWidth(wanted)
                      : which >= kDepth1 ? SetFlangeDepth(which == kDepth2, wanted)
                                         : SetFlangeSize(which == kSize2, wanted);
    if (err) return call.Fail(err);
    // Lays the pipe out again with the new measures, without asking for other bounds.
    Size(nullptr, 0);
    oUpdate(this, 0);
    return kReplyRedrawn | kReplyLookChanged | kReplyResized;
}

static constexpr PropRow kRows[] = {
    {0x311C4C00, 0x311C4C04, By<&MultiSegmentPipe::SizesProperty>},
    {0x311C4C05, By<&MultiSegmentPipe::ColorsProperty>},
};
static const PropRows gProperties(kPipeRefClass, kRows);
// Registered only to be refused: programs that call it on a pipe get an error.
static constexpr MethodRow kMethods[] = {{0x6331C13, RefuseCall<kErrTypeNotSupported>}};
static const MethodRows gMethods(kPipeRefClass, kMethods);
