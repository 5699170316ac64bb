/*
 * Carries out reads and writes of part properties that arrive as a PropCall. A read hands the
 * present values to GivePair and answers 0. A write starts from the present values, lays the given
 * ones over them with TakePair, checks them, and touches the object if something differs. The
 * answer then tells what has changed, and the functions that look up a part for its size or
 * colours also note in the call which part it was.
 */
#include "heapobjs/PartProperties.h"

#include <algorithm>

#include "QXManager/Colors.h"
#include "QXManager/TextRecord.h"
#include "heapobjs/CoordSystems.h"
#include "heapobjs/DocMods.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/Label.h"
#include "heapobjs/ResizeParts.h"
#include "qxrt/Errors.h"

static constexpr uint32_t kNewSize = kReplyRedrawn | kReplyLookChanged | kReplyResized,
                          kNewColors = kReplyRedrawn | kReplyRecolored;

// Finds the number for one half of the pair. For a single half the value itself is the number; for
// a whole pair it must be a cluster of two, where kSecondOfPair (2) leads to element 1. In other
// cases the result is empty, and callers test its data before use.
static QXDataPtr ItemOf(const PropCall& call, PropPair which, PropPair item) {
    const QXDataPtr value = call.Value();
    if (!value.data || (which != kWholePair && which != item)) return {};
    if (which != kWholePair) return value;
    return value.type.IsCluster() && value.ArrayElementCount() == 2 ? value.Element(item - 1) : QXDataPtr();
}
uint32_t GivePair(const PropCall& call, PropPair which, int32_t first, int32_t second) {
    if (QXDataPtr item = ItemOf(call, which, kFirstOfPair); item.data) item.SetInt32(first);
    if (QXDataPtr item = ItemOf(call, which, kSecondOfPair); item.data) item.SetInt32(second);
    // The constant 0 lets callers return a read directly: nothing has changed.
    return 0;
}
bool GiveRect(const QXDataPtr& value, const Rect& r) {
    if (!value.data || !value.type.IsCluster() || value.ArrayElementCount() != 4) return false;
    // The cluster runs left, top, right, bottom, while a Rect begins with top.
    const int16_t edges[] = {r.left, r.top, r.right, r.bottom};
    for (int32_t i = 0; i < 4; i++) value.Element(i).SetInt32(edges[i]);
    return true;
}
void TakePair(const PropCall& call, PropPair which, int32_t* first, int32_t* second) {
    // Callers fill both numbers with the present values first, so a half that is excluded or
    // missing later compares as unchanged.
    if (const QXDataPtr item = ItemOf(call, which, kFirstOfPair); item.data) *first = item.GetInt32();
    if (const QXDataPtr item = ItemOf(call, which, kSecondOfPair); item.data) *second = item.GetInt32();
}
Point PointIn(BasicObject* object, const QXDataPtr& pair) {
    // Programs give the horizontal number first, a Point begins with the vertical one. Adding 0
    // serves to bring the 32-bit numbers into 16 bits.
    Point where = {PinnedAdd16(pair.Element(1).GetInt32(), 0), PinnedAdd16(pair.Element(0).GetInt32(), 0)};
    OutermostPanePointToObj(object, &where);
    return where;
}

static void NameAnswering(const Part* part, PropCall& call) {
    call.partID = part->partID;
    call.partOrder = part->partOrder;
}

uint32_t ObjSizeProperty(BasicObject* owner, BasicObject* object, Point least, PropPair which, PropCall& call) {
    constexpr int32_t kLargest = 16000;
    constexpr uint32_t kSizeChanged = 0x80000040;
    Rect place;
    object->GetRect(&place, 0);
    int32_t width = RectWidth(&place), height = RectHeight(&place);
    if (call.IsRead()) return GivePair(call, which, width, height);
    TakePair(call, which, &width, &height);
    // In damaged panels, the least size can be larger than kLargest.
    width = std::max<int32_t>(std::min(width, kLargest), least.h);
    // The least size is applied last and so wins: with a least of 50, 10 becomes 50 and 20000
    // becomes 16000; with a least of 17000, the result is 17000.
    height = std::max<int32_t>(std::min(height, kLargest), least.v);
    // Compared after the limits, so a request that is cut back to the present size causes no
    // redraw and no change to the document.
    if (width == RectWidth(&place) && height == RectHeight(&place)) return 0;
    // The left and top edges stay. The sum is made in 32 bits and then capped: 20000 + 16000 gives
    // 32767, not a negative edge.
    place.right = int16_t(std::min(place.left + width, int32_t{INT16_MAX}));
    place.bottom = int16_t(std::min(place.top + height, int32_t{INT16_MAX}));
    // Updating before and after the change covers both the old area and the new one.
    oUpdate(owner, 0);
    if (object->Size(&place, 0)) return call.Fail(kErrNoMemory);
    oUpdate(owner, 0);
    SetHeapDocMod(object->heap, kSizeChanged);
    return kNewSize;
}
uint32_t PartSizeProperty(BasicObject* object, int32_t partID, int32_t partOrder, PropPair which, PropCall& call) {
    constexpr int32_t kLowerRightCorner = 3;
    Part* const part = FindPart(object, partID, partOrder);
    if (!part) return call.Fail(kErrNoPart);
    // The cast requires that object is a Grouper; the parts attached to this one set its least
    // size.
    const PackedPoint least =
        MinSizeForAttachedParts(static_cast<Grouper*>(object), part, part->bounds, kLowerRightCorner);
    const uint32_t reply = ObjSizeProperty(object, part, UnpackPoint(least), which, call);
    // Reads and writes without effect answer 0 and leave the part's name out of the call.
    if (reply) NameAnswering(part, call);
    return reply;
}

bool IsPenColor(uint32_t color) {
    uint8_t isValid = 0;
    // Only the validity matters here; the converted colour is dropped.
    DColorToPenColor(color, &isValid);
    return isValid;
}

// Whether the colours that a program sets can be drawn. The other colour of a pair may be any, as it comes from the
// file.
static bool GivesPenColors(PropPair which, uint32_t fore, uint32_t back) {
    return (which == kSecondOfPair || IsPenColor(fore)) && (which == kFirstOfPair || IsPenColor(back));
}

static constexpr uint32_t kForeChanges = 0x100, kBackChanges = 0x200, kAsProperty = 0x50000;

// Reads the new colours from the call. Answers which of them differ from the old ones; 0 for none.
static uint32_t TakeColors(const Cosmetic* cosmetic, PropPair which, PropCall& call, uint32_t* fore, uint32_t* back) {
    // The colours pass through TakePair as signed numbers; the casts back give the same bits.
    auto newFore = int32_t(cosmetic->fgColor), newBack = int32_t(cosmetic->bgColor);
    TakePair(call, which, &newFore, &newBack);
    *fore = uint32_t(newFore);
    *back = uint32_t(newBack);
    if (!GivesPenColors(which, *fore, *back)) return call.Fail(kErrBadValue);
    // If just the foreground differs, the answer is 0x100; if both do, it is 0x300.
    return (*fore != cosmetic->fgColor ? kForeChanges : 0) | (*back != cosmetic->bgColor ? kBackChanges : 0);
}
uint32_t CosmeticColorsProperty(Cosmetic* cosmetic, PropPair which, PropCall& call) {
    if (call.IsRead()) return GivePair(call, which, int32_t(cosmetic->fgColor), int32_t(cosmetic->bgColor));
    uint32_t fore, back;
    const uint32_t changes = TakeColors(cosmetic, which, call, &fore, &back);
    if (!changes) return 0;
    cosmetic->SetColors(0, 0, fore, back, changes | kAsProperty);
    return kNewColors;
}
uint32_t PartColorsProperty(BasicObject* object, int32_t partID, int32_t partOrder, PropPair which, PropCall& call) {
    Part* const part = FindPart(object, partID, partOrder);
    // Must come before the cast below, as an id can belong to a part that is no cosmetic.
    if (!ObjIsKindOf(part, kCosmeticClass)) return call.Fail(kErrNoPart);
    const uint32_t reply = CosmeticColorsProperty(static_cast<Cosmetic*>(part), which, call);
    if (!reply) return 0;
    const auto* const cosmetic = static_cast<const Cosmetic*>(part);
    // The object gets both colours as they are now, even if one was written, so that it can keep
    // its own record of the part in step.
    object->SetColors(partID, partOrder, cosmetic->fgColor, cosmetic->bgColor,
                      kForeChanges | kBackChanges | kAsProperty);
    NameAnswering(part, call);
    return reply;
}

void SetWholeTextColors(TextRecord* text, const uint32_t* fore, const uint32_t* back) {
    int32_t start, end;
    // Font and colour apply to the selection, so the whole text is selected for a moment and the
    // user's selection is put back.
    TGetSelection(text, &start, &end);
    TSetSelection(text, 0, INT32_MAX);
    TSetFontAndColor(text, fore, back, false);
    TSetSelection(text, start, end);
}
bool ChangeTextColors(Label* label, PropPair which, uint32_t fore, uint32_t back) {
    TextRecord* const text = label->textRec;
    uint32_t oldFore, oldBack;
    TGetFontAndColor(text, &oldFore, &oldBack);
    bool recolors = which != kSecondOfPair && fore != oldFore;
    // Looks at the runs when the text colour is written alone. With one red word in a black text,
    // writing black still counts as a change.
    for (int32_t i = 0; which == kFirstOfPair && i < TGetRunCount(text); i++) {
        int32_t font, start, end;
        uint32_t color;
        TGetRun(text, i, &font, &color, &start, &end);
        recolors |= fore != color;
    }
    if (!recolors && back == oldBack) return false;
    // Null when just the background is written, so words keep their different colours.
    SetWholeTextColors(text, which == kSecondOfPair ? nullptr : &fore, &back);
    label->bgColor = back;
    oUpdate(label, 0);
    return true;
}
uint32_t PartTextColorsProperty(BasicObject* object, int32_t partID, int32_t partOrder, PropPair which,
                                PropCall& call) {
    Part* const part = FindPart(object, partID, partOrder);
    if (!ObjIsKindOf(part, kLabelClass)) return call.Fail(kErrNoPart);
    auto* const label = static_cast<Label*>(part);
    // What a label without a text record answers when read.
    uint32_t fore = 0, back = 0xFFFFFF;
    if (label->textRec) TGetFontAndColor(label->textRec, &fore, &back);
    auto newFore = int32_t(fore), newBack = int32_t(back);
    if (call.IsRead()) return GivePair(call, which, newFore, newBack);
    TakePair(call, which, &newFore, &newBack);
    // A background may be kNoColor if it passes as a pen colour, but text may not, since it would
    // disappear.
    const bool hidesText = which != kSecondOfPair && uint32_t(newFore) == kNoColor;
    if (hidesText || !GivesPenColors(which, uint32_t(newFore), uint32_t(newBack))) return call.Fail(kErrBadValue);
    // Without a text record there is nothing to colour; the write answers 0 and doesn't fail.
    if (!label->textRec || !ChangeTextColors(label, which, uint32_t(newFore), uint32_t(newBack))) return 0;
    NameAnswering(part, call);
    return kNewColors;
}

uint32_t SetPartVisibleProperty(BasicObject* object, int32_t partID, bool visible) {
    // When hidden and visible differ, the part is already as wanted. A hidden part that is to be
    // shown has both true and goes on to ShowHidePart.
    return PartIsHidden(object, partID) != visible || !ShowHidePart(object, partID, visible) ? 0 : kNewSize;
}
