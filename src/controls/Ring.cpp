/*
 * Implements the numeric control whose value picks one of several items, shown as text, as a
 * picture or as both. The texts and pictures live in parts; itemFlags holds a count and a word of
 * flags for each item, and itemValues the items' own numbers when these aren't simply 0, 1, 2.
 * Other methods take the number of items from itemFlags, so whatever adds or removes items has to
 * call SyncRingItemCount. RingValueIndex leads from a value to the item that shows, and
 * RingSelectItem from an item to the value. Clicks and keys reach the latter through OpenMenu and
 * steps through StepItem, while EditOtherValue lets the user type a number that no item has.
 */
#include "controls/Ring.h"

#include <algorithm>
#include <climits>
#include <cmath>
#include <cstring>
#include <string>
#include <vector>

#include "QXManager/Colors.h"
#include "QXManager/TextRecord.h"
#include "controls/DataRanges.h"
#include "controls/IncDec.h"
#include "controls/NumberEditing.h"
#include "controls/RingMenus.h"
#include "execsupp/TextResults.h"
#include "heapobjs/DisplayText.h"
#include "heapobjs/DoitPaths.h"
#include "heapobjs/EventContexts.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/HeapLoad.h"
#include "heapobjs/HeapObjSaveTable.h"
#include "heapobjs/LabelEditing.h"
#include "heapobjs/MultiCosmetic.h"
#include "heapobjs/MultiLabel.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjWatcher.h"
#include "heapobjs/ObjectDrawing.h"
#include "heapobjs/ObjectQueries.h"
#include "heapobjs/ObjectState.h"
#include "heapobjs/PanelImages.h"
#include "heapobjs/PanelState.h"
#include "heapobjs/ResizeParts.h"
#include "heapobjs/TrackedObject.h"
#include "heapobjs/TypedValues.h"
#include "mgcore/MemoryManager.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDArray.h"
#include "undo/Backups.h"
#include "vi/VI.h"
#include "windows/EventQueue.h"
#include "windows/Input.h"
#include "windows/Windows.h"

static HeapClassRegistration<StdRing> gClass(kRingClass, "Ring", kNumericClass, "DDO ");

// The last two names are compared with the tags in LoadObjectData, so their spelling must stay the
// same in both places.
static const SaveField kFields[] = {Saved<&StdRing::cols>("cols", kSaveInt16), SavedByClass("ringSparseValues"),
                                    SavedByClass("ringDisabledIndicies")};
const HeapObjSaveTable& StdRing::SaveTable() const {
    static const HeapObjSaveTable table(kFields, &StdNumeric::Table());
    return table;
}

// The items.

static int32_t CountOf(UHandle array) {
    return array ? *reinterpret_cast<const int32_t*>(*array) : 0;
}
// Steps over the count. The handle must not be null, and the pointer holds only until the handle
// is resized.
static uint32_t* FlagsOf(UHandle flags) {
    return reinterpret_cast<uint32_t*>(*flags) + 1;
}

MultiLabel* StdRing::ItemText() const {
    Part* const part = partsList ? FindPart(this, kRingTextPart) : nullptr;
    return ObjIsKindOf(part, kMultiLabelClass) ? static_cast<MultiLabel*>(part) : nullptr;
}
MultiCosmetic* StdRing::ItemPictures() const {
    Part* const part = partsList ? FindPart(this, kRingPicturePart) : nullptr;
    // Parts of both classes are used as a MultiCosmetic, so both have to keep that layout.
    const bool hasSeveral = ObjIsKindOf(part, kMultiCosmeticClass) || ObjIsKindOf(part, kBigMultiCosmeticClass);
    return hasSeveral ? static_cast<MultiCosmetic*>(part) : nullptr;
}
// Counts what the parts hold now, while RingItemCount gives the number of the last
// SyncRingItemCount. Pictures take precedence over texts, and a ring with neither has one item.
int32_t StdRing::CountShownItems() const {
    const MultiCosmetic* const pictures = ItemPictures();
    const MultiLabel* const text = ItemText();
    return pictures ? pictures->count : text ? text->TextCount() : 1;
}
int32_t StdRing::RingItemCount() const {
    return CountOf(itemFlags);
}
// The last item can stand for undefined values and is then held back, unless the VI has still to
// be compiled: of five items four are offered. An empty ring gives 0 and not -1.
int32_t StdRing::SelectableCount() const {
    const VirtualInstrument* const vi = HeapGetVI(heap);
    const bool isHidden = objFlags & kLastIsUndefined && !(vi && vi->flags & viNeedsCompile);
    return std::max(RingItemCount() - isHidden, 0);
}
// Brings itemFlags to the length that the parts ask for. Items that remain keep their flags, new
// ones start as enabled, and surplus ones are cut off at the end. The new count is written last,
// so a failed resize leaves the old one.
MgErr StdRing::SyncRingItemCount() {
    const int32_t wanted = std::max(CountShownItems(), 0), now = RingItemCount();
    if (itemFlags && wanted == now) return kErrNone;
    // One word more than there are items, for the count: three items take 16 bytes.
    const size_t size = sizeof(int32_t) * (size_t(wanted) + 1);
    if (!itemFlags && !(itemFlags = DSNewHClr(size))) return kErrNoMemory;
    if (MgErr err = DSSetHandleSize(itemFlags, size)) return err;
    if (wanted > now) std::memset(FlagsOf(itemFlags) + now, 0, sizeof(int32_t) * size_t(wanted - now));
    *reinterpret_cast<int32_t*>(*itemFlags) = wanted;
    return kErrNone;
}
// An item out of range answers for the nearest one: of five items, -1 reads the first and 7 the
// last. Callers for whom a negative item means none have to test that themselves.
bool StdRing::RingItemDisabled(int32_t item) const {
    const int32_t count = RingItemCount();
    return count && FlagsOf(itemFlags)[std::clamp(item, 0, count - 1)] & 1;
}
// Unlike RingItemDisabled, this refuses items out of range. Only the lowest bit changes.
MgErr StdRing::DisableItem(int32_t item, bool disabled) {
    if (item < 0 || item >= RingItemCount()) return kErrBadArg;
    uint32_t& flags = FlagsOf(itemFlags)[item];
    flags = disabled ? flags | 1 : flags & ~1u;
    return kErrNone;
}

const void* StdRing::RingItemValue(int32_t item) const {
    const TDImpPtr type = itemValues ? SingleNumberType(this) : TDImpPtr();
    if (!type || item < 0 || item >= CountOf(itemValues)) return nullptr;
    // The numbers follow the count at the alignment of their type. For numbers of 8 bytes aligned
    // to 8, item 2 lies at 8 + 2 * 8 = 24, and the handle must have at least 32 bytes. The result
    // points into the handle, so it holds only until that changes.
    const int64_t at = type.AlignOffset(sizeof(int32_t)) + int64_t{item} * type.DataSize();
    return at + type.DataSize() <= DSGetHandleSize(itemValues) ? *itemValues + at : nullptr;
}
int32_t StdRing::RingValueIndex(const void* value) const {
    const TDImpPtr type = SingleNumberType(this);
    const int32_t count = RingItemCount();
    if (!type || !count) return kOtherValue;
    if (itemValues) {  // mostly the value is that of the item that shows, or of one near it
        const MultiLabel* const text = ItemText();
        // The search goes round from the item that shows: with item 2 of four it tries 2, 3, 0, 1.
        // If several items have the same number, the one on show is therefore kept.
        const int32_t from = text && text->index > 0 && text->index < count ? text->index : 0;
        for (int32_t i = 0; i < count; i++) {
            const int32_t item = (from + i) % count;
            const void* const own = RingItemValue(item);
            if (own && !type.CompareValues(own, value)) return item;
        }
        return kOtherValue;
    }
    // Fractions are rounded, so 2.4 belongs to item 2.
    const long double number = std::nearbyint(NumberAt(type, value));
    if (number >= 0 && number < count) return int32_t(number);
    // Rings with pictures and enums have no look for other values and fall back to an end: of four
    // items, 9 gives item 3, and -2 of a signed type gives item 0. Rings with text alone answer
    // kOtherValue.
    const bool showsAnItem = ItemPictures() || type.HasEnum();
    return !showsAnItem ? kOtherValue : number < 0 && type.IsSigned() ? 0 : count - 1;
}

bool StdRing::MayBeTyped(const void* value) const {
    if (objFlags & kTakesOtherValues) return true;
    if (itemValues) return RingValueIndex(value) != kOtherValue;
    // RingValueIndex won't do here, as it moves numbers out of range to an item for pictures and
    // enums, and 9 would pass in a ring of four.
    const long double number = std::nearbyint(NumberAt(SingleNumberType(this), value));
    return number >= 0 && number < RingItemCount();
}

// Between this and EndLoadData itemFlags may hold a list of item numbers instead of flags, so
// RingItemCount and RingItemDisabled mean nothing until then. Own values can't be read before the
// type is known.
SaveLoadErr StdRing::LoadObjectData(HeapLoad& load, const SLTag& tag, const SaveField& field) {
    if (tag.id == SaveTag("ringSparseValues")) {
        const TDImpPtr type = SingleNumberType(this);
        return type ? Load1DArray(load.reader, type, &itemValues) : SaveLoadErr{kSLBadArg};
    }
    if (tag.id != SaveTag("ringDisabledIndicies")) return StdNumeric::LoadObjectData(load, tag, field);
    // The numbers of disabled items; EndLoadData makes flags of them.
    return Load1DArray(load.reader, GetInt32TDR(), &itemFlags);
}
MgErr StdRing::EndLoadData(HeapLoad& load) {
    if (partID != kValueDisplayPart) objFlags &= ~0x80000u;
    // The list is taken out of the field, so that SyncRingItemCount starts with fresh flags. It is
    // released on each way out.
    const AutoDSHandle<> disabled(std::exchange(itemFlags, nullptr));
    if (MgErr err = SyncRingItemCount()) return err;
    const int32_t count = RingItemCount();
    // Of four items, the list 1, 3 gives the flags 0, 1, 0, 1. A number beyond the items is only
    // logged.
    for (int32_t i = 0; i < CountOf(disabled.Get()); i++) {
        const auto item = int32_t(FlagsOf(disabled.Get())[i]);
        if (DisableItem(item, true)) DbgMsg(kDWarnInternal) << "A ring's disabled item " << item << " isn't there";
    }
    // Values that don't match the items one to one are dropped altogether, and the items then
    // stand for 0, 1, 2 and so on.
    if (itemValues && CountOf(itemValues) != count) {
        DbgMsg(kDWarnInternal) << "A ring's parse values array size " << CountOf(itemValues)
                               << " doesn't agree with the number of items in the ring";
        DSDisposeHandle(std::exchange(itemValues, nullptr));
    }
    return StdNumeric::EndLoadData(load);
}
MgErr StdRing::InspectState() {
    if (MgErr err = SyncRingItemCount()) return err;
    return StdNumeric::InspectState();
}
BasicObject* StdRing::Init(Point place, int16_t templateId) {
    if (!StdNumeric::Init(place, templateId) || SyncRingItemCount()) return nullptr;
    cols = 0;
    const Part* const content = FindPart(this, kContentPart);
    MultiCosmetic* const pictures = ItemPictures();
    if (pictures && content) CentrePart(pictures, content->bounds);
    if (MultiLabel* text = ItemText(); text && IsMainTextPart(text)) SetTextOverflowGradient(text, true);
    return this;
}
// The fields are cleared along with the handles, so that StdNumeric::Dispose or a second call
// finds null and not a released handle.
MgErr StdRing::Dispose(int32_t mode) {
    for (UHandle* const handle : {&itemFlags, &itemValues})
        if (*handle) DSDisposeHandle(std::exchange(*handle, nullptr));
    return StdNumeric::Dispose(mode);
}
MgErr StdRing::CompleteCopy(BasicObject* source, int32_t mode) {
    // Cleared before anything can fail: a handle of the source left here would be released twice,
    // once by each ring.
    itemFlags = itemValues = nullptr;
    if (MgErr err = StdNumeric::CompleteCopy(source, mode)) return err;
    const auto* const from = static_cast<const StdRing*>(source);
    const auto copy = [](UHandle handle, UHandle* to) {
        return handle ? DSSetHandleFromBytes(to, *handle, size_t(DSGetHandleSize(handle))) : MgErr{kErrNone};
    };
    if (MgErr err = copy(from->itemFlags, &itemFlags)) return err;
    return copy(from->itemValues, &itemValues);
}

// Null texts leave the present ones in place, while null values remove the items' own numbers.
MgErr StdRing::SetRingItems(CPStrHandle texts, UHandle values) {
    AutoDSHandle<> own;  // a copy, as the values may be the ring's own
    if (values) {
        if (MgErr err = DSSetHandleFromBytes(own.Var(), *values, size_t(DSGetHandleSize(values)))) return err;
    }
    MultiLabel* const text = ItemText();
    if (text && texts) {
        if (MgErr err = DSSetHandleFromBytes(reinterpret_cast<UHandle*>(&text->buf), *texts, size_t(CPStrSize(*texts))))
            return err;
    }
    // Swapped only after the steps that can fail before it. own now holds the former values and
    // releases them on return.
    std::swap(*own.Var(), itemValues);
    return SyncRingItemCount();
}
// Puts the item in front of the one at before; the number of items, or anything above it, appends.
// The part with the texts and the one with the pictures are kept equally long.
MgErr StdRing::InsertRingItem(ConstPStr text, const MultiCosmetic::Entry* picture, int32_t before, bool disabled) {
    static constexpr uint8_t kEmpty[] = {0};
    MultiLabel* const texts = ItemText();
    MultiCosmetic* const pictures = ItemPictures();
    before = std::clamp(before, 0, RingItemCount());
    if (!texts && !pictures) return kErrBadArg;
    // An empty list of texts is just a count of 0.
    if (texts && !texts->buf && !(texts->buf = reinterpret_cast<CPStrHandle>(DSNewHClr(sizeof(int32_t)))))
        return kErrNoMemory;
    if (const MgErr err = texts ? CPStrInsert(texts->buf, text ? text : kEmpty, before) : kErrNone) return err;
    // If the picture can't be added, the text goes again, or all later texts would stand beside
    // the wrong pictures.
    if (const MgErr err = pictures ? pictures->InsertPicture(before) : kErrNone) {
        if (texts) CPStrRemove(texts->buf, before);
        return err;
    }
    if (pictures && picture) {
        MultiCosmetic::Entry& made = pictures->entries[before];
        made = *picture;
        // The entry was copied with the image of the other one. If no copy of that can be made, it
        // gets none, so that two entries don't hold the same image.
        if (QXCopyImage(&made.image)) made.image = 0;
    }
    if (const Part* const content = pictures ? FindPart(this, kContentPart) : nullptr) {
        const Rect& r = content->bounds;
        pictures->CenterPicture(before, {int16_t((r.top + r.bottom) / 2), int16_t((r.left + r.right) / 2)});
    }
    if (const MgErr err = SyncRingItemCount()) return err;
    // SyncRingItemCount has added a slot at the end, but the new item may be further up. With the
    // flags 1, 0, 1 and before 1, the list is 1, 0, 1, 0; the move makes it 1, 0, 0, 1, and the
    // second is then set for the new item.
    uint32_t *const flags = FlagsOf(itemFlags), *const last = flags + RingItemCount() - 1;
    std::copy_backward(flags + before, last, last + 1);
    flags[before] = disabled;
    return kErrNone;
}
MgErr StdRing::ClearRingItems() {
    MultiLabel* const texts = ItemText();
    if (texts && texts->buf)
        if (const MgErr err = CPStrClear(texts->buf)) return err;
    // Taken from the end, so that no remaining picture changes its place.
    MultiCosmetic* const pictures = ItemPictures();
    while (pictures && pictures->count) pictures->RemovePicture(pictures->count - 1);
    if (itemValues) DSDisposeHandle(std::exchange(itemValues, nullptr));
    return SyncRingItemCount();
}
MgErr StdRing::CopyRingItems(const StdRing& source) {
    const MultiLabel* const texts = source.ItemText();
    const MultiCosmetic* const pictures = source.ItemPictures();
    const int32_t count = pictures ? pictures->count : texts ? texts->TextCount() : 0;
    // This test must come before ClearRingItems, which would empty the source as well.
    if (&source == this) return kErrNone;
    if (const MgErr err = ClearRingItems()) return err;
    // An empty source is answered with an error, but this ring has been emptied by then.
    if (!count) return kErrBadArg;
    for (int32_t i = 0; i < count; i++) {
        // With pictures there may be fewer texts than items; the remaining items get an empty
        // text.
        ConstPStr const text = texts && i < texts->TextCount() ? CPStrIndex(texts->buf, i) : nullptr;
        const MultiCosmetic::Entry* const picture = pictures ? &pictures->entries[i] : nullptr;
        if (const MgErr err = InsertRingItem(text, picture, i, source.RingItemDisabled(i))) return err;
    }
    if (!source.itemValues) return kErrNone;
    UHandle values = source.itemValues;
    // The numbers are converted, as the two rings may have different number types.
    return QXDataPtr(MakeArrayTD(1, SingleNumberType(this)), &itemValues)
        .CopyFrom({MakeArrayTD(1, SingleNumberType(&source)), &values});
}
// For callers that have changed items but not the value.
uint32_t StdRing::RefreshItems() {
    MultiLabel* const text = ItemText();
    if (text) text->index = -1;  // the same item may have another text now
    if (const void* value = ShownNumber(this)) ShowItemText(value);
    oUpdate(this, 0);
    return kReplyRedrawn | kReplyLookChanged;
}

// Looks.

void* StdRing::DataPtr(BasicObject* part, int32_t mode) {  // texts and pictures show an item, not the value
    const bool showsItem = part && (part == ItemText() || part == ItemPictures());
    return showsItem ? nullptr : StdNumeric::DataPtr(part, mode);
}
// Pictures may be larger than their frame. What lies outside doesn't show, takes no clicks and needs no room.
static Rect InnerFrame(const Part* content) {
    Rect inner = content->bounds;
    DInsetRect(&inner, 1, 1);
    return inner;
}
void StdRing::CalcCoordSystemClipRect(BasicObject* child, Rect* clip) {
    StdNumeric::CalcCoordSystemClipRect(child, clip);
    const Part* const content = FindPart(this, kContentPart);
    // Only the pictures are limited to the frame; other parts keep the clip of StdNumeric.
    if (!content || !child || child != ItemPictures()) return;
    const Rect inner = InnerFrame(content);
    DSectRect(clip, &inner, clip);
}
uint32_t StdRing::Size(const Rect* r, int32_t changedPart) {
    const uint32_t err = StdNumeric::Size(r, changedPart);
    MultiCosmetic* const pictures = ItemPictures();
    if (err || !pictures || !FindPart(this, kContentPart)) return err;
    // Hidden just while the union is taken, so that large pictures don't enlarge the ring. The
    // saved flags are put back whole, which keeps pictures hidden that were so before.
    const uint32_t flags = std::exchange(pictures->objFlags, pictures->objFlags | kObjHidden);
    bounds = UnionOfPartRects(this);
    pictures->objFlags = flags;
    return 0;
}

// Shows the text of the value's item. True: it is another text than before.
bool StdRing::ShowItemText(const void* value) {
    MultiLabel* const text = ItemText();
    // A text that the user is editing must not be replaced.
    if (!text || !text->textRec || LabelIsEdited(text)) return false;
    const int32_t item = RingValueIndex(value);
    if (item != kOtherValue) {
        // Items are compared by index alone. After a change of the texts the index has to be reset
        // first, as RefreshItems does.
        const bool isNew = text->index != item;
        text->objFlags &= ~uint32_t{kInAngleBrackets};
        if (isNew) text->ReplaceText(item);
        return isNew;
    }
    // A value without an item shows as its number in angle brackets, such as <7> in a ring of four
    // texts. Without a number part there is no format for it, and the text stays empty.
    std::string shown;
    const NumericLabel* const number = NumberTextOf(this);
    if (number) FormatDataForDisplay(NumberFormatOf(number), SingleNumberType(this), value, this, &shown);
    shown = number ? "<" + shown + ">" : std::string();
    // A negative index says that another value shows already, and only then does an equal text
    // mean no change.
    if (text->index < 0 && TextOf(text->GetText()) == shown) return false;
    text->index = -1;
    text->SetText(reinterpret_cast<const uint8_t*>(shown.data()), int32_t(shown.size()));
    return true;
}

static void GreyDisabledRingItem(const StdRing* ring, const Cosmetic* part, int32_t item) {
    // A negative item has to be caught here, as RingItemDisabled would answer for the first one.
    if (item < 0 || !ring->RingItemDisabled(item)) return;
    Rect r = part->bounds;
    DInsetRect(&r, 1, 1);
    if (DEmptyRect(&r)) return;
    const bool isOpaque = part->bgColor != kNoColor;
    PaintRectOrGreyOut(r, isOpaque ? part->bgColor : GetObjCanvasColor(ring, 0xFFFFFF), true);
}

void StdRing::DrawValueParts(const void* value, int32_t state) {
    if (value) ShowItemText(value);
    // Without a value the ring is drawn with its first item.
    const int32_t item = value ? RingValueIndex(value) : 0;
    const Part* const content = FindPart(this, kContentPart);
    MultiCosmetic* const pictures = ItemPictures();
    const MultiLabel* const text = ItemText();
    bool contentIsBehind = false;
    ForEachPartFromBack([&](BasicObject* part) {
        if (part->IsHidden() && !gPanelState.drawEverything) return;
        const int32_t id = part->IsKindOf(kPartClass) ? static_cast<const Part*>(part)->partID : 0;
        const bool isNumber = id == kNumberTextPart && ShowsValueOf(this, part);
        // Parts with several faces get the index of one: the pictures that of the item, others 1
        // while the mouse is tracked on them and 0 otherwise.
        auto face = uint16_t(part == pictures ? std::max(item, 0) : GetTrackedObj() == part);
        const bool hasFaces = part->IsKindOf(kMultiCosmeticClass) || part->IsKindOf(kBigMultiCosmeticClass);
        void* const data = hasFaces ? &face : isNumber ? const_cast<void*>(value) : nullptr;
        contentIsBehind |= part == content;
        WClipSave before;
        // Pictures are clipped only when the content part has been drawn before them and so lies
        // behind.
        const bool isClipped = part == pictures && contentIsBehind;
        if (isClipped) {
            const Rect inner = InnerFrame(content);
            WLimitClipRect(&inner, &before);
        }
        DrawPart(this, data, part, state);
        // Greyed after the part is drawn, to lie on top of it, and before the clip is put back, to
        // stay within the frame.
        if (part == text || part == pictures) GreyDisabledRingItem(this, static_cast<const Cosmetic*>(part), item);
        if (isClipped) WRestoreClip(&before);
    });
}

uint32_t StdRing::DisplayVal(const void* old, const void* value, int32_t form) {
    if (!value) {
        DbgMsg(kDWarn) << "StdRing::DisplayVal: no execute data";
        return kReplyFailed;
    }
    if (!ObjIsShown(this)) return 0;
    const size_t size = ObjGetTDR(this).DataSize();
    // The bytes are compared, not the items, since the number part may show a change that leaves
    // the item the same. displayUnchanged forces the work.
    if (old && !gPanelState.displayUnchanged && !std::memcmp(old, value, size)) return 0;
    uint32_t reply = 0;
    if (ShowItemText(value)) {
        oUpdate(ItemText(), 0);
        reply |= kReplyRedrawn;
    }
    const int32_t item = RingValueIndex(value);
    if (MultiCosmetic* const pictures = ItemPictures()) {
        const auto index = uint16_t(std::max(item, 0));
        reply |= pictures->DisplayVal(nullptr, &index, 0);
    }
    Part* const number = FindPart(this, kNumberTextPart);
    return ShowsValueOf(this, number) ? reply | number->DisplayVal(old, value, form) : reply;
}

// The user chooses.

uint32_t StdRing::RingSelectItem(int32_t item) {
    void* const value = owner ? owner->DataPtr(this, kDataWritten) : nullptr;
    const TDImpPtr type = SingleNumberType(this);
    if (!value || !type || item < 0 || item >= RingItemCount()) return kReplyFailed;
    // The item that shows needn't have its own number in the value: in a picture ring of four, 9
    // shows item 3, and choosing that item must still store 3. Only an exact match is left alone.
    if (RingValueIndex(value) == item && (itemValues || NumberAt(type, value) == item)) return 0;
    if (BkUpDSObject(heap, this, 0)) return kReplyFailed;
    // The backup has been made by now. An item with its own number stores that, and others store
    // their index.
    if (const void* own = RingItemValue(item))
        std::memcpy(value, own, type.DataSize());
    else
        StoreNumber(type, item, value);
    return ShowNewNumber(this);
}

// The list reads downwards, so a step up goes to the item before. Steps go round, and past items that can't be chosen.
uint32_t StdRing::StepItem(ActionRecord& record) {
    const int32_t count = SelectableCount();
    const void* const value = ShownNumber(this);
    if (!count || !value) return kReplyFailed;
    if (!StepIsDue(this, record)) return 0;
    const bool up = StepsUp(record.step.state);
    const int32_t now = RingValueIndex(value);
    // Another value starts just outside the list, so that the first step lands on an end: up on
    // the last item, down on the first.
    int32_t item = now >= 0 && now < count ? now : up ? 0 : -1;
    for (int32_t tried = 0; tried < count; tried++) {
        // Going up adds count - 1, which keeps the number from becoming negative: from item 0 of
        // four, (0 + 3) % 4 is 3.
        item = (item + (up ? count - 1 : 1)) % count;
        // The last of the count tries comes back to the start, so a ring with no other enabled
        // item changes nothing.
        if (!RingItemDisabled(item)) return item == now ? 0 : RingSelectItem(item);
    }
    return 0;
}

static constexpr uint32_t kShownForEdit = 0x80000000;  // a flag of the text for other values
uint32_t StdRing::EditOtherValue() {
    NumericLabel* const text = NumberTextOf(this);
    if (!text) return 0;
    // The flag records that the part was hidden before. HideAfterEdit hides only such a part
    // again, and one that shows anyway stays.
    if (text->IsHidden()) {
        ShowHidePart(this, kNumberTextPart, true);
        text->objFlags |= kShownForEdit;
    }
    if (const void* value = ShownNumber(this)) text->DisplayVal(nullptr, value, 0);
    SelectTextRange(text, 0, INT_MAX);
    return 0;
}
static void HideAfterEdit(StdRing* ring) {
    NumericLabel* const text = NumberTextOf(ring);
    // While the text is still active the edit goes on, and the part stays.
    if (!text || !(text->objFlags & kShownForEdit) || TIsActive(text->textRec)) return;
    text->objFlags &= ~kShownForEdit;
    ShowHidePart(ring, kNumberTextPart, false);
}

// Keys by which items are found again: their own values, else their names.
static std::vector<std::string> KeysOfItems(const StdRing* ring, int32_t count) {
    std::vector<std::string> keys(static_cast<size_t>(count));
    const MultiLabel* const text = ring->ItemText();
    // The names are packed, each behind a byte with its length: after Off, which takes 4 bytes, On
    // begins at offset 4.
    const uint8_t* name = text && text->buf ? (*text->buf)->str : nullptr;
    for (int32_t i = 0; i < count; i++) {
        if (const void* const own = ring->RingItemValue(i))
            keys[size_t(i)].assign(static_cast<const char*>(own), SingleNumberType(ring).DataSize());
        else if (name && i < text->TextCount())
            keys[size_t(i)].assign(reinterpret_cast<const char*>(name + 1), name[0]);
        // Needed for items with their own number, too, or the names after them would be read from
        // the wrong place.
        if (name && i < text->TextCount()) name += name[0] + 1;
    }
    return keys;
}
uint32_t StdRing::OpenMenu(int32_t part) {
    if (!ItemText() && !ItemPictures()) {
        DbgMsg(kDWarnInternal) << " bad ring";
        return 0;
    }
    const void* const value = ShownNumber(this);
    if (!value) return kReplyFailed;
    // The keys are copied before the menu opens, as the choice has to be compared with what was
    // offered then.
    const std::vector<std::string> offered = KeysOfItems(this, SelectableCount());
    const ObjWatcher lives(this);
    const int32_t chosen = RingPopUp(this, int32_t(offered.size()), RingValueIndex(value), part == kSecondaryTextPart);
    // The ring may be gone after the menu, and a negative answer means that nothing was chosen.
    if (!lives || chosen < 0) return 0;
    // An index behind the items offered stands for the entry for other values.
    if (size_t(chosen) >= offered.size()) return objFlags & kTakesOtherValues ? EditOtherValue() : 0;
    // Programs may have changed the items while the menu was open.
    const std::vector<std::string> now = KeysOfItems(this, SelectableCount());
    const std::string& wanted = offered[size_t(chosen)];
    auto item = size_t(chosen);
    // If the key is still in its place the index holds, which also keeps items with equal names
    // apart. If an item was put in front, the choice C at 2 is now found at 3.
    if (item >= now.size() || now[item] != wanted) {
        const auto found = std::find(now.begin(), now.end(), wanted);
        // An item that isn't found by its name has got another one.
        if (found != now.end() || itemValues) item = size_t(found - now.begin());
    }
    // With own values a key that wasn't found gives now.size(), so nothing is chosen. An item
    // disabled in the meantime isn't chosen either.
    return item < now.size() && !RingItemDisabled(int32_t(item)) ? RingSelectItem(int32_t(item)) : 0;
}

static bool OpensMenu(int32_t partID) {
    constexpr int32_t kParts[] = {kRingTextPart, kRingPicturePart, kContentPart, 47, kDropDownPart, kSecondaryTextPart};
    return std::find(std::begin(kParts), std::end(kParts), partID) != std::end(kParts);
}
uint32_t StdRing::Mouse(const ToolRecord& tool, DoitStep at, ActionRecord& record) {
    const ObjWatcher lives(this);
    MultiCosmetic* const pictures = ItemPictures();
    const Part* const content = FindPart(this, kContentPart);
    const Rect inner = content ? InnerFrame(content) : bounds;
    // Only pictures that show count here, so clearing the hidden flag afterwards restores their
    // former state.
    const bool isOutside = pictures && !pictures->IsHidden() && !DPtInRect(PackPoint(tool.where), &inner);
    // Hidden during the search for the part that was hit, so that the click goes to what is seen
    // there.
    if (isOutside) pictures->objFlags |= kObjHidden;
    const uint32_t action = StdNumeric::Mouse(tool, at, record);
    if (lives && isOutside) pictures->objFlags &= ~uint32_t{kObjHidden};
    if (!lives || action != kTrackAction || !OpensMenu(record.partID)) return action;
    // Doit reads the part from here to choose the menu, and the path is ended at the ring so that
    // Doit takes the click as its own.
    record.popUp.itemID = record.partID;
    EndAtControl(at, this);
    return kPopUpClickAction;
}
uint32_t StdRing::Doit(DoitStep at, uint32_t action, ActionRecord& record) {
    const bool isForItself = IsForItself(at);
    const ObjWatcher lives(this);
    if (isForItself && action == kPopUpClickAction && OpensMenu(record.popUp.itemID)) {
        // A ring that can't be operated opens no menu but takes the focus all the same. The
        // members are off limits once the watcher is false.
        const uint32_t reply = PartIsOperable(this) ? OpenMenu(record.popUp.itemID) : 0;
        if (lives && !(reply & kReplyFailed)) TakeFocusAfterClick();
        return reply;
    }
    const bool isKey = action == kEventAction && IsKey(record.event);
    const uint16_t key = isKey ? record.event.input.virtualKey : uint16_t{noVirtualKey};
    const bool opens = key == vkFocusInto || (key == vkAscii && record.event.input.character == ' ');
    const NumericLabel* const number = NumberTextOf(this);
    // The number part and StdNumeric get the key first. The menu opens only if the ring itself has
    // the focus afterwards and no number is being edited, since a space is then part of the
    // typing.
    const uint32_t reply = StdNumeric::Doit(at, action, record);
    if (lives && isKey) HideAfterEdit(this);  // also after Escape, which answers that the edit has failed
    if (!lives || reply & kReplyFailed) return reply;
    const bool hasFocus = isForItself && HeapExtension(heap) && HeapExtension(heap)->keyFocus == this;
    if (!opens || !hasFocus || !PartIsOperable(this) || (number && LabelIsEdited(number))) return reply;
    return reply | OpenMenu(kRingTextPart);
}

int32_t StdRing::RefClass() const {
    constexpr int32_t kEnum = 35;
    return ObjGetTDR(this).HasEnum() ? kEnum : 0;
}
