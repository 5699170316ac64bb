// What programs can ask of Booleans and change in them.
#include <algorithm>
#include <iterator>
#include <string>
#include <vector>

#include "controls/Boolean.h"
#include "heapobjs/DocMods.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/MultiCosmetic.h"
#include "heapobjs/MultiLabel.h"
#include "heapobjs/ObjectProperties.h"
#include "heapobjs/PartProperties.h"
#include "heapobjs/ResizeParts.h"
#include "heapobjs/SystemControls.h"
#include "heapobjs/TrackedObject.h"
#include "mgcore/Strings.h"
#include "panel/ControlProperties.h"
#include "panel/KeyMap.h"
#include "qxrt/Errors.h"
#include "tdcore/TDArray.h"

static constexpr int32_t kFourTexts = 4;  // for false, true, and both while the button is pressed

// Short strings hold 255 bytes: what is longer ends with a whole character.
static MgErr ReplaceIfNew(CPStrHandle list, int32_t i, const std::string& text, bool* changed) {
    constexpr size_t kLongest = 255;
    const size_t length = MBCutLength(text.data(), text.size(), kLongest);
    // The buffer holds a length byte and up to 255 bytes of text, the form in which the list keeps
    // its entries, so one comparison below covers both.
    uint8_t wanted[kLongest + 1];
    wanted[0] = uint8_t(length);
    std::copy_n(text.data(), length, wanted + 1);
    const uint8_t* const old = CPStrIndex(list, i);
    // An equal entry leaves *changed as it was. The flag is set here but not cleared, so a caller
    // can pass the same one for several entries and learn whether one of them differed.
    if (old[0] == length && std::equal(wanted, wanted + length + 1, old)) return kErrNone;
    *changed = true;
    return CPStrReplace(list, wanted, i);
}

// Brings the label up to date after its list of texts was edited, and names the text part in the
// call as the one that changed. The area is updated before and after, because the new text can
// need a different size than the old one.
uint32_t StdBool::TextsHaveChanged(MultiLabel* text, PropCall& call) {
    oUpdate(text, 0);
    // The list may be shorter now: a shown index of 3 with one text left becomes 0. The inner max
    // keeps the upper bound at 0 for an empty list, since std::clamp needs a lower bound that
    // isn't above the upper one.
    text->ReplaceText(std::clamp(text->index, 0, std::max(text->TextCount() - 1, 0)));
    text->Size(nullptr, 0);
    oUpdate(text, 0);
    call.partID = kButtonTextPart;
    call.partOrder = 0;
    return kReplyRedrawn | kReplyLookChanged | kReplyResized;
}

// Reads or writes the texts as an array of strings. A read gives as many elements as the label has
// texts; a write leaves the number of texts alone and only replaces their contents.
uint32_t StdBool::TextsProperty(PropCall& call) {
    MultiLabel* const text = ButtonText();
    if (!text || !text->TextCount()) return call.Fail(kErrNoText);
    QXDataPtr value = call.Value();
    if (!value.data) return 0;
    if (call.IsRead()) {
        if (MgErr err = value.SetArraySize(text->TextCount())) return call.Fail(err);
        for (int32_t i = 0; i < text->TextCount(); i++) {
            ConstPStr const one = CPStrIndex(text->buf, i);
            const std::string shown(reinterpret_cast<const char*>(one + 1), one[0]);
            if (MgErr err = value.Element(i).SetString(shown)) return call.Fail(err);
        }
        return 0;
    }
    // Programs give one text for all states, one for false and one for true, or one for each state.
    static constexpr int32_t kFrom[][kFourTexts] = {{0, 0, 0, 0}, {0, 1, 0, 1}, {0, 1, 2, -1}, {0, 1, 2, 3}};
    // Elements after the fourth are ignored, and an empty array changes nothing. The result must
    // lie in 1 to 4, because given - 1 picks the row of kFrom.
    const auto given = int32_t(std::min<int64_t>(value.ArrayElementCount(), kFourTexts));
    if (given <= 0) return 0;
    std::vector<std::string> texts(static_cast<size_t>(given));
    for (int32_t i = 0; i < given; i++) {
        // The strings are fetched before the first one is replaced, so an element that can't be
        // read leaves the label untouched.
        if (MgErr err = value.Element(i).GetString(&texts[size_t(i)])) return call.Fail(err);
    }
    bool changed = false;
    for (int32_t i = 0; i < std::min(text->TextCount(), kFourTexts); i++) {
        // With two given texts and four in the label, the row {0, 1, 0, 1} repeats both for the
        // pressed states. With three, the -1 keeps the fourth text as it is. A label with a single
        // text takes the first one given.
        const int32_t from = text->TextCount() == 1 ? 0 : kFrom[given - 1][i];
        if (from < 0) continue;
        if (MgErr err = ReplaceIfNew(text->buf, i, texts[size_t(from)], &changed)) return call.Fail(err);
    }
    if (!changed) return 0;
    SetHeapDocMod(heap, kLooksChanged);
    return TextsHaveChanged(text, call);
}

// Switches the label between one text for all states and one for each state. Setting what is
// already so changes nothing and leaves the document unmodified.
uint32_t StdBool::SeveralTextsProperty(PropCall& call) {
    MultiLabel* const text = ButtonText();
    if (!text || !text->TextCount()) return call.Fail(kErrNoText);
    const bool hasSeveral = text->TextCount() != 1;
    if (call.IsRead()) return call.Give(hasSeveral);
    if (call.TakeBool() == hasSeveral) return 0;
    if (hasSeveral) {
        while (text->TextCount() > 1) CPStrRemove(text->buf, text->TextCount() - 1);
        SetHeapDocMod(heap, kPartRestyled);
        // The first text remains. If it was the one shown, nothing looks different and no redraw
        // is needed; otherwise TextsHaveChanged brings the index back to 0.
        return text->index ? TextsHaveChanged(text, call) : 0;
    }
    // The text is copied out first because inserting enlarges the very list it lies in, and a
    // pointer into that list need not stay valid.
    uint8_t first[256];
    std::copy_n(CPStrIndex(text->buf, 0), CPStrIndex(text->buf, 0)[0] + 1, first);
    while (text->TextCount() < kFourTexts) {
        if (MgErr err = CPStrInsert(text->buf, first, text->TextCount())) return call.Fail(err);
    }
    SetHeapDocMod(heap, kPartRestyled);
    return 0;
}

// Reads or writes the colours of the button as an array of pairs, foreground first. Reading works
// for each look, but writing is refused unless the Boolean has its own look.
uint32_t StdBool::ColorsProperty(PropCall& call) {
    constexpr uint32_t kBoth = 0x300;
    if (!call.IsRead() && BooleanSystemLook(this) != kOwnLook) return call.Fail(kErrNoColors);
    MultiCosmetic* const button = Button();
    if (!button) return call.Fail(kErrNoPart);
    QXDataPtr value = call.Value();
    if (!value.data) return 0;
    if (GetEltTDRFromContainer(value.type).NumElts() != 2) return call.Fail(kErrBadArg);
    auto* const big = button->IsKindOf(kBigMultiCosmeticClass) ? static_cast<BigMultiCosmetic*>(button) : nullptr;
    // A plain cosmetic has one pair of colours and counts as one face; a big one has a pair in
    // each entry.
    const int32_t faces = big ? big->count : 1;
    const auto colorAt = [&](int32_t i, int32_t which) { return value.Element(i).Element(which); };
    if (call.IsRead()) {
        if (MgErr err = value.SetArraySize(faces)) return call.Fail(err);
        for (int32_t i = 0; i < faces; i++) {
            colorAt(i, 0).SetInt32(int32_t(big ? big->entries[i].fgColor : button->fgColor));
            colorAt(i, 1).SetInt32(int32_t(big ? big->entries[i].bgColor : button->bgColor));
        }
        return 0;
    }
    const auto given = int32_t(std::min<int64_t>(value.ArrayElementCount(), faces));
    for (int32_t i = 0; i < given; i++) {
        // Both colours of each given pair are checked before the first is set, so a bad value in
        // the second pair doesn't leave the first face recoloured.
        if (!IsPenColor(uint32_t(colorAt(i, 0).GetInt32())) || !IsPenColor(uint32_t(colorAt(i, 1).GetInt32())))
            return call.Fail(kErrBadValue);
    }
    // Two pairs for four faces are used as 0, 1, 0, 1 through i % given below. Any other number of
    // pairs colours just that many faces, and an empty array colours none.
    const bool pressedToo = given == 2 && faces == kFourTexts;  // the pressed faces get the same colours
    uint32_t reply = 0;
    for (int32_t i = 0; i < (pressedToo ? faces : given); i++) {
        const auto fore = uint32_t(colorAt(i % given, 0).GetInt32()), back = uint32_t(colorAt(i % given, 1).GetInt32());
        // The replies are merged, so the button is redrawn and the document marked when at least
        // one face reports a change.
        reply |= big ? big->SetEntryColors(i, fore, back, kBoth) : button->SetColors(0, 0, fore, back, kBoth);
    }
    if (!reply) return 0;
    oUpdate(button, 0);
    SetHeapDocMod(heap, kLooksChanged);
    return kReplyRedrawn | kReplyRecolored;
}

// Ties the text to the middle of the button or lets it go. Locking also moves the text at once,
// while unlocking leaves it where it is and only changes how it follows a new size.
uint32_t StdBool::LockTextProperty(PropCall& call) {
    constexpr uint32_t kLocked = 0x10;
    constexpr uint16_t kInTheMiddle = 15, kKeepsAway = 4096;
    Part* const text = FindPart(this, kButtonTextPart);
    if (!text) return call.Fail(kErrNoText);
    const bool isLocked = text->objFlags & kLocked;
    if (call.IsRead()) return call.Give(isLocked);
    if (call.TakeBool() == isLocked) return 0;
    SetHeapDocMod(heap, kPartRestyled);
    // The flag can be toggled because the test above has returned when the wanted state equals the
    // present one. From here on isLocked means the state before the change, so the next line picks
    // kKeepsAway when it is true.
    text->objFlags ^= kLocked;
    text->howGrow = isLocked ? kKeepsAway : kInTheMiddle;
    if (isLocked) return 0;
    text->masterPart = kButtonPart;
    oUpdate(text, 0);
    if (const Part* const button = FindPart(this, kButtonPart)) {
        CentrePart(text, button->bounds);
    } else {
        DbgMsg(kDWarn) << "Missing bool button!";
    }
    text->Size(nullptr, 0);
    oUpdate(text, 0);
    call.partID = kButtonTextPart;
    call.partOrder = 0;
    return kReplyResized;
}

// Reading the size works for each button; only writing is refused when the owner sets the size.
static uint32_t ButtonSize(StdBool* control, PropPair which, PropCall& call) {
    constexpr uint32_t kSizedByOwner = 0x20;
    if (!call.IsRead() && control->objFlags & kSizedByOwner) return call.Fail(kErrFixedSizeOfButton);
    return PartSizeProperty(control, kButtonPart, 0, which, call);
}
// Answers without asking whether the call reads or writes, and relies on kPropReadOnlyFlag in its
// row of kRows.
static uint32_t IsPressed(StdBool* control, PropCall& call) {
    return call.Give(IsBoolTracked(control));
}
static uint32_t GlyphStretches(StdBool* control, PropCall& call) {
    // The two values share no bits, so a glyph set to keep its size reads back as false. When
    // reading, one of the four stretch bits is enough for true.
    constexpr uint16_t kStretches = 0xF0, kKeepsItsSize = 0x0F;
    Part* const glyph = FindPart(control, kButtonGrowPart);
    if (!glyph) return call.Fail(kErrNoPart);
    if (call.IsRead()) return call.Give((glyph->howGrow & kStretches) != 0);
    glyph->howGrow = call.TakeBool() ? kStretches : kKeepsItsSize;
    return 0;
}

// Handlers take their fixed arguments from the template: the row with PropertyOfPart is bound to
// the text part, and KeyBindingProperty to the toggle action.
static constexpr PropRow kRows[] = {
    {0x6333801, 0x6333803, By<ButtonSize>},
    {kTextsOfButton, By<&StdBool::TextsProperty>, kPropToldThird},
    {0x6333805, By<&StdBool::ColorsProperty>},
    {0x6333806, By<PropertyOfPart, kButtonTextPart, 0u>, kPropTextRef, kPropRefFlags, kTextsOfButton},
    {0x6333807, By<&StdBool::LockTextProperty>, kPropBool},
    {0x6333808, Refuse<kErrNotServed>, kPropBool},
    {0x6333809, By<IsPressed>, kPropBool, kPropLookFlags | kPropReadOnlyFlag},
    {0x633380A, By<&StdBool::SeveralTextsProperty>, kPropBool, kPropLookFlags | kPropToldSecond},
    {0x633380B, By<KeyBindingProperty, KeyAction::Toggle>, kPropAnyType, kPropStateFlags},
    {0x633380C, By<GlyphStretches>, kPropBool},
};
static const PropRows gProperties(kBooleanRefClass, kRows);
