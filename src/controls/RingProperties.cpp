// What programs can ask of rings and enumerations, and change in them: above all their items.
#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstring>
#include <set>
#include <string>
#include <vector>

#include "controls/ComboBox.h"
#include "controls/DataRanges.h"
#include "controls/NumberEditing.h"
#include "controls/NumberProperties.h"
#include "controls/Ring.h"
#include "execsupp/TextResults.h"
#include "graphs/Scale.h"
#include "heapobjs/Above.h"
#include "heapobjs/DocMods.h"
#include "heapobjs/DoitPaths.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/MultiLabel.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjectProperties.h"
#include "heapobjs/ObjectQueries.h"
#include "heapobjs/TextProperties.h"
#include "mgcore/MemoryManager.h"
#include "panel/UpdateQueue.h"
#include "qxrt/Errors.h"
#include "tdcore/TDArray.h"
#include "vi/VI.h"

// Names the backup that is taken of a ring's items before they or their disabled states change.
static constexpr int32_t kItemsBackup = -1016;

namespace {

// A list of short strings that grows at its end.
class TextList {
public:
    explicit TextList(size_t expected) { m_bytes.reserve(sizeof(int32_t) + 16 * expected); }
    void Append(std::string_view text) {  // as many whole characters as fit
        constexpr size_t kLongest = 255;
        // If the cut falls on a continuation byte (10xxxxxx), the length goes back to the start of
        // that character. With 254 ASCII letters and a two-byte character, 255 is tried first, but
        // text[255] is the character's second half, so 254 bytes are kept.
        size_t length = std::min(text.size(), kLongest);
        while (length < text.size() && length > 0 && (text[length] & 0xC0) == 0x80) length--;
        m_bytes.push_back(char(length));
        m_bytes.append(text.substr(0, length));
        m_count++;
    }
    int32_t Count() const { return m_count; }
    // Puts the count in front of the collected bytes and copies both into a new handle. One empty
    // text gives five bytes: the count 1 and a length of 0. On an error *list stays as it was.
    MgErr Make(AutoDSHandle<CPStrHandle>* list) const {
        const std::string all = std::string(reinterpret_cast<const char*>(&m_count), sizeof m_count) + m_bytes;
        UHandle handle = nullptr;
        if (MgErr err = DSSetHandleFromBytes(&handle, all.data(), all.size())) return err;
        *list = AutoDSHandle<CPStrHandle>(reinterpret_cast<CPStrHandle>(handle));
        return kErrNone;
    }

private:
    int32_t m_count = 0;
    std::string m_bytes;
};

}  // namespace

// Walks the list by its length bytes and hands over a copy of each text with its number from 0. A
// null list has no texts. The function must not resize or move the list, as the loop keeps a
// pointer into it.
template <class Function>
static void ForEachText(CPStrHandle list, const Function& function) {
    if (!list) return;
    const uint8_t* at = (*list)->str;
    for (int32_t i = 0; i < (*list)->cnt; i++, at += at[0] + 1)
        function(i, std::string(reinterpret_cast<const char*>(at + 1), at[0]));
}
template <class Function>
static void ForEachText(const MultiLabel* text, const Function& function) {
    if (text) ForEachText(text->buf, function);
}
// An item without a text shows its value.
static std::string TextOfValue(const TDImpPtr& type, const void* value) {
    // The value 7 gives <7>, and 2.5 in a real type gives <2.500000>.
    const long double number = NumberAt(type, value);
    if (type.IsReal() || type.IsComplex()) {
        char text[400];  // to_chars writes a point, whatever the host's settings say
        const char* const end = std::to_chars(text, std::end(text), double(number), std::chars_format::fixed, 6).ptr;
        return "<" + std::string(text, static_cast<size_t>(end - text)) + ">";
    }
    // Only negative numbers go through int64_t, so unsigned values from 2^63 upwards don't
    // overflow in the cast.
    return "<" + (number < 0 ? std::to_string(int64_t(number)) : std::to_string(uint64_t(number))) + ">";
}
// Goes on where the texts end: with two texts and four values, items 2 and 3 get texts made from
// their values. If there are no fewer texts than values, nothing is added.
static void AppendMissingTexts(const TDImpPtr& type, UHandle values, TextList* texts) {
    const int32_t count = values ? *reinterpret_cast<const int32_t*>(*values) : 0;
    // A value array is an int32 count, then a gap if the type's alignment needs one, then the
    // values one after the other. The functions below that walk such arrays rely on the same
    // layout.
    const uint32_t first = type.AlignOffset(sizeof(int32_t));
    for (int32_t i = texts->Count(); i < count; i++) {
        const int64_t at = first + int64_t{i} * type.DataSize();
        if (at + type.DataSize() > DSGetHandleSize(values)) return;  // the array was made for another type
        texts->Append(TextOfValue(type, *values + at));
    }
}

// Finishes a change of items: marks the document, tells the call which part it was and refreshes
// the ring. SetRingItems must have succeeded before, because the other displays of a slide are
// given what the ring holds now.
static uint32_t ItemsHaveChanged(StdRing* ring, PropCall& call) {
    constexpr uint32_t kEnumChanged = 0x80000004;
    SetHeapDocMod(ring->heap, SingleNumberType(ring).HasEnum() ? kEnumChanged : uint32_t{kLooksChanged});
    call.partID = ring->partID;
    const uint32_t reply = ring->RefreshItems();
    if (ring->partID != kValueDisplayPart || !ObjIsKindOf(ring->owner, kSlideClass)) return reply;
    // All displays of a slide have the same items, which may stand along the scale.
    auto* const slide = static_cast<DDO*>(ring->owner);
    // The ring itself is left out, as it already has the new items. A display that doesn't accept
    // them is not refreshed, and the call doesn't fail for it.
    slide->ForEachPart([&](BasicObject* part) {
        auto* const other = ObjIsKindOf(part, kRingClass) && part != ring ? static_cast<StdRing*>(part) : nullptr;
        if (!other || other->partID != kValueDisplayPart || !ring->ItemText()) return;
        if (!other->SetRingItems(ring->ItemText()->buf, ring->itemValues)) other->RefreshItems();
    });
    return reply | FitSlideScaleToRingItems(slide);
}

// Replaces the ring's items. Nothing changes when that fails.
static uint32_t UseItems(StdRing* ring, const TextList& texts, UHandle values, PropCall& call) {
    // Null values mean that each item's number is its value. The list is built before the backup,
    // so a lack of memory here leaves neither a backup nor a change.
    AutoDSHandle<CPStrHandle> list;
    if (MgErr err = texts.Make(&list)) return call.Fail(err);
    oPrivateDataBackup(ring, kItemsBackup, 0);
    if (MgErr err = ring->SetRingItems(list.Get(), values)) return call.Fail(err);
    return ItemsHaveChanged(ring, call);
}
// Leaves an empty item, which can be chosen even if the first one was disabled.
static uint32_t ResetRingItems(StdRing* ring, PropCall& call) {
    TextList texts{1};
    texts.Append("");
    const uint32_t reply = UseItems(ring, texts, nullptr, call);
    // After an error item 0 is still an old item, whose state must stay.
    if (!call.error) ring->DisableItem(0, false);
    return reply;
}

// Leaves out items whose value came before: the names A, B, C with the values 1, 1, 2 leave A and
// C with 1 and 2. Without values no name is dropped, even if two are equal. The flags change only
// after the items were accepted, so an error leaves them alone.
static MgErr SetNewItems(StdRing* ring, CPStrHandle names, UHandle values, uint32_t options) {
    const TDImpPtr type = SingleNumberType(ring);
    const int32_t count = names ? (*names)->cnt : 0;
    const uint32_t first = type.AlignOffset(sizeof(int32_t)), size = type.DataSize();
    // The loop below reads count values straight from the handle, so the array's own count must
    // agree with the names, and its bytes must reach to the last value.
    if (values && (*reinterpret_cast<const int32_t*>(*values) != count ||
                   DSGetHandleSize(values) < first + int64_t{count} * size)) {
        DbgMsg(kDWarn) << "number of names != number of sparse values";
        return kErrBadArg;
    }
    TextList texts{size_t(count)};
    AutoDSHandle<> kept;
    if (values) {
        // A copy of the whole array, so the count and the gap are in place already; the loop then
        // moves the values that stay to the front.
        if (MgErr err = DSSetHandleFromBytes(kept.Var(), *values, size_t(DSGetHandleSize(values)))) return err;
    }
    // Puts NaN after all numbers and makes all NaNs equal. With a plain < a NaN would count as
    // equal to every number, and std::set could drop items that differ.
    const auto isBefore = [](long double a, long double b) { return std::isnan(b) ? !std::isnan(a) : a < b; };
    std::set<long double, decltype(isBefore)> seen(isBefore);
    ForEachText(names, [&](int32_t i, const std::string& name) {
        if (values) {
            const uint8_t* const value = *values + first + size_t(i) * size;
            if (!seen.insert(NumberAt(type, value)).second) return;
            // texts.Count() is the number of items kept so far, and so the place of this value.
            // The copy must therefore come before Append, which raises it.
            std::memcpy(*kept.Get() + first + size_t(texts.Count()) * size, value, size);
        }
        texts.Append(name);
    });
    if (values) *reinterpret_cast<int32_t*>(*kept.Get()) = texts.Count();
    // No names leave the items as they are, but the options still take effect.
    if (texts.Count()) {
        AutoDSHandle<CPStrHandle> list;
        if (MgErr err = texts.Make(&list)) return err;
        oPrivateDataBackup(ring, kItemsBackup, 0);
        if (MgErr err = ring->SetRingItems(list.Get(), kept.Get())) return err;
    }
    constexpr uint32_t kOthers = StdRing::kTakesOtherValues;
    ring->objFlags = options & kItemsTakeOthers ? ring->objFlags | kOthers : ring->objFlags & ~kOthers;
    ShowHidePart(ring, kNumberTextPart, options & kItemsShowNumber);
    ring->Size(nullptr, 0);
    ring->RefreshItems();
    return kErrNone;
}
// Here the values are strings, and without them each name is its own value. Items are the same
// when their values are, whatever they show: the names Red, Rot, Blue with the values r, r, b
// leave Red and Blue.
static MgErr SetNewItems(StdComboBox* combo, CPStrHandle names, LStrArrayHandle values, uint32_t options) {
    const int32_t count = names ? (*names)->cnt : 0;
    if (values && (*values)->cnt != count) {
        DbgMsg(kDWarn) << "number of names != number of sparse values";
        return kErrBadArg;
    }
    std::vector<std::string> shown, own;
    std::set<std::string> seen;
    ForEachText(names, [&](int32_t i, const std::string& name) {
        const std::string value = values ? std::string(TextOf((*values)->elt[i])) : name;
        if (!seen.insert(value).second) return;
        shown.push_back(name);
        own.push_back(value);
    });
    return combo->SetNewItems(std::move(shown), own, options);
}
// The control's class decides what values holds: strings for a combo box, numbers of the ring's
// own type for a ring. The caller has to match it, as only counts and sizes are checked.
MgErr PopulateSparseRingDDO(DDO* control, CPStrHandle names, UHandle values, uint32_t options) {
    if (control->IsKindOf(kComboBoxClass)) {
        auto* const combo = static_cast<StdComboBox*>(control);
        return SetNewItems(combo, names, reinterpret_cast<LStrArrayHandle>(values), options);
    }
    auto* const ring = control->IsKindOf(kRingClass) ? static_cast<StdRing*>(control) : nullptr;
    if (ring && ring->ItemText()) return SetNewItems(ring, names, values, options);
    DbgMsg(kDPrintf) << "PopulateSparseRingDDO called on non text ring or non combo box";
    return kErrBadArg;
}

static bool IsProtectedEnum(const StdRing* ring) {
    return SingleNumberType(ring).HasEnum() && FindOwningTypeDef(ring);
}

// Writing replaces the texts but not the values. All texts are read and compared first, so a text
// that can't be read or an unchanged list leaves the ring alone.
uint32_t StdRing::StringsProperty(PropCall& call) {
    MultiLabel* const text = ItemText();
    QXDataPtr value = call.Value();
    if (!value.data || !text) return 0;
    if (call.IsRead()) {
        MgErr err = value.SetArraySize(text->TextCount());
        if (!err) {
            QXDataCursor at = value.Begin();
            ForEachText(text, [&](int32_t i, const std::string& one) {
                if (i) at.Advance(1);
                if (!err) err = (*at).SetString(one);
            });
        }
        return err ? call.Fail(err) : 0;
    }
    if (IsProtectedEnum(this)) return call.Fail(kErrInStrictTypeDef);
    const auto given = int32_t(value.ArrayElementCount());
    TextList texts{size_t(given)};
    std::vector<std::string> now;
    ForEachText(text, [&](int32_t, const std::string& one) { now.push_back(one); });
    // Where items have values of their own, these fix the number of items. With the values 10, 20,
    // 30, a fourth text is ignored, and a single text A gives A, <20> and <30>.
    const int32_t most = itemValues ? std::min(given, RingItemCount()) : given;
    bool isSame = given == int32_t(now.size());
    QXDataCursor at = value.Begin();
    for (int32_t i = 0; i < most; i++) {
        if (i) at.Advance(1);
        std::string one;
        if (MgErr err = (*at).GetString(&one)) return call.Fail(err);
        isSame = isSame && one == now[size_t(i)];
        texts.Append(one);
    }
    // Stands before the check for a running VI, so writing the same texts again is no error there.
    if (isSame) return 0;
    const VirtualInstrument* const vi = HeapGetVI(heap);
    if (SingleNumberType(this).HasEnum() && vi && vi->GetExecState() > kVIIsIdle) return call.Fail(kErrNotWhileRunning);
    if (itemValues) AppendMissingTexts(SingleNumberType(this), itemValues, &texts);
    // Without own values an empty array would leave no item at all; one empty item stays instead.
    if (!texts.Count()) texts.Append("");
    return UseItems(this, texts, itemValues, call);
}

// Items need no values of their own when these are 0, 1, 2 and so on.
static bool CountsFromZero(const TDImpPtr& type, UHandle values) {
    // The order counts, too: 0, 1, 2 gives true and 0, 2, 1 false. An empty array gives true, but
    // the handle must not be null.
    const int32_t count = *reinterpret_cast<const int32_t*>(*values);
    const uint8_t* at = *values + type.AlignOffset(sizeof(int32_t));
    for (int32_t i = 0; i < count; i++, at += type.DataSize())
        if (NumberAt(type, at) != i) return false;
    return true;
}
// Sorting brings equal values next to each other, so one pass finds them. A single NaN is allowed.
static bool HasOneTwice(const TDImpPtr& type, UHandle values) {
    std::vector<long double> sorted(size_t(*reinterpret_cast<const int32_t*>(*values)));
    const uint8_t* at = *values + type.AlignOffset(sizeof(int32_t));
    for (long double& value : sorted) {
        value = NumberAt(type, at);
        at += type.DataSize();
    }
    // Two NaNs count as the same value: they have no order.
    if (std::erase_if(sorted, [](long double value) { return std::isnan(value); }) > 1) return true;
    std::sort(sorted.begin(), sorted.end());
    return std::adjacent_find(sorted.begin(), sorted.end()) != sorted.end();
}

// Builds a value array in the ring's type. With element -1 the given elements are the numbers
// themselves, otherwise each is a cluster and the number is its field of that index. On an error
// *out may be half filled, and the callers drop it.
static MgErr ReadValues(const TDImpPtr& type, const QXDataPtr& given, int32_t element, AutoDSHandle<>* out) {
    const auto count = int32_t(given.ArrayElementCount());
    const uint32_t first = type.AlignOffset(sizeof(int32_t));
    *out = AutoDSHandle<>(DSNewHClr(first + size_t(count) * type.DataSize()));
    if (!out->Get()) return kErrNoMemory;
    *reinterpret_cast<int32_t*>(*out->Get()) = count;
    QXDataCursor at = given.Begin();
    for (int32_t i = 0; i < count; i++) {
        if (i) at.Advance(1);
        const QXDataPtr one = element < 0 ? *at : (*at).Element(element);
        if (!one.type.IsNumeric()) return kErrBadValue;
        if (MgErr err = one.type.CopyDataConvert(type, one.data, *out->Get() + first + size_t(i) * type.DataSize()))
            return err;
    }
    return kErrNone;
}

// Reading gives the item's number where it has no value of its own. Writing keeps texts by
// position: A, B, C with the values 5, 6 leave A and B, and with 5, 6, 7, 8 the fourth item
// becomes <8>.
uint32_t StdRing::ValuesProperty(PropCall& call) {
    QXDataPtr value = call.Value();
    if (!value.data) return 0;
    const TDImpPtr type = SingleNumberType(this);
    const MultiLabel* const text = ItemText();
    if (call.IsRead()) {
        const int32_t count = itemValues ? RingItemCount() : text ? text->TextCount() : 0;
        if (const MgErr err = value.SetArraySize(count)) return call.Fail(err);
        QXDataCursor at = value.Begin();
        for (int32_t i = 0; i < count; i++) {
            if (i) at.Advance(1);
            const void* const own = RingItemValue(i);
            const QXDataPtr item = *at;
            own ? void(type.CopyDataConvert(item.type, own, item.data)) : StoreNumber(item.type, i, item.data);
        }
        return 0;
    }
    if (!text || !text->TextCount()) return 0;
    if (!value.ArrayElementCount()) return ResetRingItems(this, call);
    TextList texts{size_t(text->TextCount())};
    AutoDSHandle<> values;
    if (MgErr err = ReadValues(type, value, -1, &values)) return call.Fail(err);
    if (HasOneTwice(type, values.Get())) return call.Fail(kErrSameValueTwice);
    const auto count = int32_t(value.ArrayElementCount());
    ForEachText(text, [&](int32_t i, const std::string& one) {
        if (i < count) texts.Append(one);
    });
    // Values that say no more than the item numbers are not stored. For three texts, 0, 1, 2
    // becomes null, which also drops values the ring had before; 0, 1 doesn't, since the number of
    // items changes.
    const bool needsNone = count == text->TextCount() && CountsFromZero(type, values.Get());
    if (needsNone && !itemValues) return 0;
    AppendMissingTexts(type, values.Get(), &texts);
    return UseItems(this, texts, needsNone ? nullptr : values.Get(), call);
}

// Each element is a cluster with the text first and the number second. Both arrive together when
// written, so nothing of the old items is kept.
uint32_t StdRing::StringsAndValuesProperty(PropCall& call) {
    QXDataPtr value = call.Value();
    if (!value.data) return 0;
    const TDImpPtr type = SingleNumberType(this);
    const MultiLabel* const text = ItemText();
    if (call.IsRead()) {
        MgErr err = value.SetArraySize(text ? text->TextCount() : 0);
        QXDataCursor at = value.Begin();
        ForEachText(text, [&](int32_t i, const std::string& one) {
            // Also covers a failed SetArraySize, after which no element may be written.
            if (err) return;
            if (i) at.Advance(1);
            const QXDataPtr item = *at;
            if (!item.type.IsCluster() || item.ArrayElementCount() < 2) {
                err = kErrBadValue;
                return;
            }
            const QXDataPtr number = item.Element(1);
            const void* const own = RingItemValue(i);
            err = item.Element(0).SetString(one);
            own ? void(type.CopyDataConvert(number.type, own, number.data)) : StoreNumber(number.type, i, number.data);
        });
        return err ? call.Fail(err) : 0;
    }
    if (IsProtectedEnum(this)) return call.Fail(kErrInStrictTypeDef);
    if (!value.ArrayElementCount()) return ResetRingItems(this, call);
    TextList texts{size_t(value.ArrayElementCount())};
    // One look is enough, as the elements of an array share one type; an empty array has been
    // dealt with above.
    const QXDataPtr first = *value.Begin();
    if (!first.type.IsCluster() || first.ArrayElementCount() < 2) return call.Fail(kErrBadValue);
    AutoDSHandle<> values;
    if (MgErr err = ReadValues(type, value, 1, &values)) return call.Fail(err);
    if (HasOneTwice(type, values.Get())) return call.Fail(kErrSameValueTwice);
    QXDataCursor at = value.Begin();
    for (int64_t i = 0; i < value.ArrayElementCount(); i++) {
        if (i) at.Advance(1);
        std::string one;
        if (MgErr err = (*at).Element(0).GetString(&one)) return call.Fail(err);
        texts.Append(one);
    }
    return UseItems(this, texts, CountsFromZero(type, values.Get()) ? nullptr : values.Get(), call);
}

// Reading lists the numbers of the disabled items. Writing replaces the whole set: if item 1 was
// disabled and a program writes 2, only item 2 is disabled afterwards.
uint32_t StdRing::DisabledItemsProperty(PropCall& call) {
    QXDataPtr value = call.Value();
    if (!value.data) return 0;
    if (call.IsRead()) {
        std::vector<int32_t> disabled;
        for (int32_t i = 0; i < RingItemCount(); i++)
            if (RingItemDisabled(i)) disabled.push_back(i);
        const MgErr err = value.SetNumericArray(kTCInt32, disabled.data(), int32_t(disabled.size()));
        return err ? call.Fail(err) : 0;
    }
    oPrivateDataBackup(this, kItemsBackup, 0);
    const void* const shown = ShownNumber(this);
    const int32_t now = shown ? RingValueIndex(shown) : kOtherValue;
    const bool before = now >= 0 && RingItemDisabled(now);
    for (int32_t i = 0; i < RingItemCount(); i++) DisableItem(i, false);
    QXDataCursor at = value.Begin();
    for (int64_t i = 0; i < value.ArrayElementCount(); i++) {
        if (i) at.Advance(1);
        DisableItem((*at).GetInt32(), true);  // numbers that are no item's don't matter
    }
    // A shown value that is none of the items, or whose item has the same state as before, needs
    // no redrawing.
    if (now < 0 || RingItemDisabled(now) == before) return 0;
    oUpdate(this, 0);
    return kReplyRedrawn | kReplyLookChanged;
}

uint32_t StdRing::OtherValuesProperty(PropCall& call) {
    const bool takes = objFlags & kTakesOtherValues;
    if (call.IsRead()) return call.Give(takes);
    if (call.TakeBool() == takes) return 0;
    if (!ShowNewestValue(this)) return 0;  // the newest value may be none of the items
    objFlags ^= kTakesOtherValues;
    SetHeapDocMod(heap, kPartRestyled);
    const void* const value = ShownNumber(this);
    // takes still holds the old setting, so this is the case where other values were allowed until
    // now and the shown one matches no item.
    if (takes && value && RingValueIndex(value) == kOtherValue) MakeCurValueDefault(this, false);
    return 0;
}

static uint32_t ItemCount(StdRing* ring, PropCall& call) {
    return call.Give(ring->RingItemCount());
}
static uint32_t Font(StdRing* ring, int32_t attribute, PropCall& call) {
    MultiLabel* const text = ring->ItemText();
    return text ? TextFontProperty(text, attribute, call) : call.Fail(kErrNoPart);
}
static uint32_t TextOfItems(StdRing* ring, PropCall& call) {
    return PropertyOfSubObject(ring->ItemText(), kTextRefClass, call);
}
// Serves several settings: the rows below say which bit of objFlags is meant.
static uint32_t Flag(StdRing* ring, uint32_t bit, PropCall& call) {
    if (call.IsRead()) return call.Give((ring->objFlags & bit) != 0);
    ring->objFlags = call.TakeBool() ? ring->objFlags | bit : ring->objFlags & ~bit;
    return kReplyLookChanged;
}
static uint32_t Form(StdRing* ring, PropCall& call) {
    return call.Give(int32_t{ring->GetRingForm()});
}

// A row that starts with two numbers covers the properties from the first to the second with one
// handler.
static constexpr PropRow kNamedRows[] = {
    {0x633C800, 0x633C802, By<PartSizeProperty, kMainPart, 0>},
    {0x633C803, 0x633C805, By<PartTextColorsProperty, kRingTextPart, 0>},
    {0x633C806, By<PropertyOfPart, kNumberTextPart, 5u>},
    {kNamesOfItems, By<&StdRing::StringsProperty>, kPropToldThird},
    {0x633C808, By<&StdRing::DisabledItemsProperty>},
    {0x633C809, By<ItemCount>, kPropAnyType, kPropLookFlags | kPropReadOnlyFlag},
    {0x633C80A, 0x633C811, By<Font>},
    {0x633C812, By<TextOfItems>, kPropTextRef, kPropRefFlags, kNamesOfItems},
    {0x633C813, By<IncDecVisibleProperty>, kPropBool},
    {0x633C814, By<Flag, StdRing::kLastIsUndefined>, kPropBool},
};
static constexpr PropRow kRingRows[] = {
    {0x633E000, By<&StdRing::OtherValuesProperty>},
    {0x633E001, By<&StdRing::ValuesProperty>, kPropToldSecond},
    {0x633E003, By<&StdRing::ValuesProperty>, kPropToldSecond},
    {0x633E004, 0x633E005, By<&StdRing::StringsAndValuesProperty>, kPropAnyType, kPropLookFlags | kPropToldSecond},
    {0x633E006, By<Form>, kPropAnyType, kPropLookFlags | kPropNotWritten},
    {0x633E007, By<Flag, StdRing::kEqualPictures>},
    {0x633E008, By<Flag, StdRing::kLastIsUndefined>},
};
// The rows are constant data and thus ready when the constructors of these static objects run.
static const PropRows gNamedProperties(kNamedNumericRefClass, kNamedRows), gRingProperties(kRingRefClass, kRingRows);
