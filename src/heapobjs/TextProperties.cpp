/*
 * Reads and writes the properties of a label's text: font, colours, alignment and orientation. A
 * font write has two stages: ParseFontValue gathers the wanted values in a FontChange without
 * touching the text, then TextFontProperty applies them run by run through FontChange::AppliedTo.
 * The methods that change a label also mark its heap as modified and answer reply bits that tell
 * the caller what happened. Whether a text may have its own background depends on
 * ObjIsSystemControl.
 */
#include "heapobjs/TextProperties.h"

#include <algorithm>
#include <string>
#include <vector>

#include "QXManager/Colors.h"
#include "QXManager/Fonts.h"
#include "QXManager/TextRecord.h"
#include "heapobjs/DocMods.h"
#include "heapobjs/LabelEditing.h"
#include "heapobjs/SystemControls.h"
#include "qxrt/Errors.h"

static constexpr uint32_t kFontDocMod = 0x80000400, kColorDocMod = 0x80000200;

// Fonts.

MgErr FontToPropValue(int32_t font, uint32_t color, int32_t attribute, QXDataPtr value) {
    if (!value.data) return kErrNone;
    if (attribute == kWholeFont) {
        // The cluster must have exactly seven elements. Attribute i goes to element i - 1, so the
        // name lands in element 0. Elements written before an error stay written.
        if (!value.type.IsCluster() || value.ArrayElementCount() != kFontColor) return kErrBadArg;
        for (int32_t i = kFontName; i <= kFontColor; i++)
            if (MgErr err = FontToPropValue(font, color, i, value.Element(i - 1))) return err;
        return kErrNone;
    }
    uint8_t own[256], name[256];
    int16_t size = 0, weight = 0;  // without a screen there are no fonts
    uint16_t style = 0;
    TGetFontInfo(font, own, &size, &style, &weight);
    switch (attribute) {
        case kFontName:
            TQXFontNameToDiagram(own, name);
            return value.SetString(std::string(reinterpret_cast<const char*>(name + 1), name[0]));
        case kFontSize:
            value.SetInt32(size);
            break;
        case kFontIsBold:
            value.SetInt32(weight > 0);
            break;
        case kFontIsItalic:
            value.SetInt32((style & kItalic) != 0);
            break;
        case kFontIsUnderlined:
            value.SetInt32((style & kUnderline) != 0);
            break;
        case kFontIsStruckOut:
            value.SetInt32((style & kStrikeout) != 0);
            break;
        case kFontColor:
            value.SetInt32(int32_t(color));
            break;
        default:
            return kErrBadArg;
    }
    return kErrNone;
}

MgErr ParseFontValue(const QXDataPtr& value, int32_t attribute, FontChange* out) {
    // A style bit goes into one of two masks, so a style given as false is removed, while one that
    // isn't mentioned keeps its state.
    const auto style = [&](uint16_t bit) {
        (value.GetInt32() ? out->setStyle : out->clearStyle) |= bit;
        out->change |= kChangeStyle;
        return MgErr{kErrNone};
    };
    switch (attribute) {
        case kWholeFont:
            if (!value.type.IsCluster() || value.ArrayElementCount() != kFontColor) return kErrBadArg;
            for (int32_t i = kFontName; i <= kFontColor; i++)
                if (MgErr err = ParseFontValue(value.Element(i - 1), i, out)) return err;
            return kErrNone;
        case kFontName: {
            std::string name;
            if (MgErr err = value.GetString(&name)) return err;
            if (name.empty()) return kErrBadArg;
            uint8_t given[256];
            // The length byte holds at most 255, so a longer name is cut there.
            given[0] = uint8_t(std::min<size_t>(name.size(), 255));
            std::copy_n(name.data(), given[0], given + 1);
            const int32_t standard = TDiagramFontNameToQX(given, out->name);
            // A standard font is stored as a name of one character, its digit: 2 becomes '2' with
            // the length 1.
            if (standard >= 0) out->name[0] = 1, out->name[1] = uint8_t('0' + standard);
            out->change |= kChangeName;
            return kErrNone;
        }
        case kFontSize:
            // 0 and negative sizes become 1, and 100000 becomes 32767, so the cast can't wrap.
            out->size = int16_t(std::clamp(value.GetInt32(), 1, int32_t{INT16_MAX}));
            out->change |= kChangeSize;
            return kErrNone;
        case kFontIsBold:
            out->weight = value.GetInt32() ? kBoldWeight : int16_t{0};
            out->change |= kChangeWeight;
            return kErrNone;
        case kFontIsItalic:
            return style(kItalic);
        case kFontIsUnderlined:
            return style(kUnderline);
        case kFontIsStruckOut:
            return style(kStrikeout);
        case kFontColor:
            out->color = uint32_t(value.GetInt32());
            out->hasColor = true;
            return out->color == kNoColor || !IsPenColor(out->color) ? MgErr{kErrBadValue} : MgErr{kErrNone};
        default:
            return kErrBadArg;
    }
}
// Starts from the styles that the font has: an underlined font with italic switched on and
// underline switched off ends up italic and not underlined. The change bits tell TModifyFont which
// values to take.
int32_t FontChange::AppliedTo(int32_t font) const {
    uint16_t style = 0;
    TGetFontInfo(font, nullptr, nullptr, &style, nullptr);
    style = uint16_t((style | setStyle) & ~clearStyle);
    return TModifyFont(font, name, size, style, weight, change);
}

uint32_t TextFontProperty(Label* label, int32_t attribute, PropCall& call) {
    TextRecord* const text = label->textRec;
    if (!text) return call.Fail(kErrNoText);
    if (call.IsRead()) {
        uint32_t color = 0;
        TGetFontAndColor(text, &color, nullptr);
        const MgErr err = FontToPropValue(TGetFont(text), color, attribute, call.Value());
        return err ? call.Fail(err) : 0;
    }
    FontChange change;
    if (!call.prop->data) return 0;
    // An error leaves the text as it was, even when a part of the change is already filled in,
    // since nothing is applied before this.
    if (MgErr err = ParseFontValue(call.Value(), attribute, &change)) return call.Fail(err);

    int32_t start, end;
    const bool isSelected =
        TGetSelection(text, &start, &end) && label->IsKindOf(kLabelClass) && !label->IsKindOf(kMultiLabelClass);
    const int32_t from = isSelected ? start : 0, to = isSelected ? end : INT32_MAX;
    struct Run {
        int32_t font, start, end;
    };
    std::vector<Run> runs;  // a copy, since the changes split and join runs
    const int32_t count = TGetRunCount(text);
    for (int32_t i = 0; i < count; i++) {
        Run run;
        uint32_t color;
        TGetRun(text, i, &run.font, &color, &run.start, &run.end);
        // A selection from 4 to 6 in a run from 0 to 10 gives 4 to 6. The extra reference keeps
        // the font alive while the loop below replaces runs, and is given back after it.
        if (run.start < to && run.end > from)
            runs.push_back({TRetainFont(run.font), std::max(run.start, from), std::min(run.end, to)});
    }
    // When no run overlaps the range, as in a text without runs, the font of the text itself is
    // the one to change.
    if (runs.empty()) runs.push_back({TGetFontRef(text), from, to});
    if (change.change) {
        // Redraws the old area, too, since smaller letters leave a part of it.
        if (!label->IsHidden()) oUpdate(label, 0);
        for (const Run& run : runs) {
            // The change is applied to the run's own font, so making a text bold keeps its
            // different sizes.
            const int32_t font = change.AppliedTo(run.font);
            TSetRangeFont(text, font, run.start, run.end, kChangeAll, false);
            TDisposeFont(font);
        }
    }
    for (const Run& run : runs) TDisposeFont(run.font);
    // The new colour doesn't depend on the old ones, so one call covers the whole range.
    if (change.hasColor) TSetRangeColor(text, &change.color, from, to);

    uint32_t reply = change.hasColor ? uint32_t{kReplyRecolored} : 0;
    if (change.hasColor) SetHeapDocMod(label->heap, kColorDocMod);
    if (change.change) {
        label->Size(nullptr, 0);
        call.partID = label->partID;
        call.partOrder = label->partOrder;
        reply |= kReplyResized;
        SetHeapDocMod(label->heap, kFontDocMod);
    }
    // A hidden label is changed and its heap marked all the same, but it is neither redrawn nor
    // reported as redrawn.
    if (label->IsHidden()) return reply;
    oUpdate(label, 0);
    return reply | kReplyRedrawn;
}

// Colours. A text that fills its control has the control's background.
static bool TextBackgroundAllowed(const Label* label) {
    // Parts with these ids may have a background even in a system control. Outside panels, or
    // under an owner that isn't of kDDOClass, there is no limit.
    static constexpr int16_t kOnTheirOwn[] = {15, 16, 22, 65, 82, 110};
    if (label->heap->kind != kPanelHeap || !ObjIsKindOf(label->owner, kDDOClass)) return true;
    return std::find(std::begin(kOnTheirOwn), std::end(kOnTheirOwn), label->partID) != std::end(kOnTheirOwn) ||
           !ObjIsSystemControl(label->owner);
}
uint32_t TextColorsProperty(Label* label, PropPair which, PropCall& call) {
    if (!label->textRec) return call.Fail(kErrNoText);
    uint32_t fore, back;
    TGetFontAndColor(label->textRec, &fore, &back);
    auto newFore = int32_t(fore), newBack = int32_t(back);
    if (call.IsRead()) return GivePair(call, which, newFore, newBack);
    if (which != kFirstOfPair && !TextBackgroundAllowed(label)) return call.Fail(kErrNoColors);
    // Both values start as the present colours, so the one that isn't given reaches
    // ChangeTextColors unchanged.
    TakePair(call, which, &newFore, &newBack);
    const bool isBadText = uint32_t(newFore) == kNoColor || !IsPenColor(uint32_t(newFore));
    // A colour that isn't given stays the same.
    if (which != kSecondOfPair && isBadText) return call.Fail(kErrBadValue);
    if (which != kFirstOfPair && !IsPenColor(uint32_t(newBack))) return call.Fail(kErrBadValue);
    if (!ChangeTextColors(label, which, uint32_t(newFore), uint32_t(newBack))) return 0;
    SetHeapDocMod(label->heap, kColorDocMod);
    return kReplyRecolored | kReplyRedrawn;
}

// Lines.

int32_t JustifyModeToDiagVal(uint32_t textFlags) {
    switch (textFlags & (kAlignRight | kAlignCenter)) {
        case kAlignRight:
            return 2;
        case kAlignCenter:
            return 1;
        case kAlignRight | kAlignCenter:
            DbgMsg(kDWarnInternal) << "JustifyModeToDiagVal : Bad justify flag!";
            return 0;
        default:
            return 0;
    }
}
int32_t DiagValToJustifyMode(int32_t value) {
    static constexpr int32_t kModes[] = {0, kAlignCenter, kAlignRight};
    // 0 is a proper answer, for left, so a bad value needs the -1.
    return value < 0 || value > 2 ? -1 : kModes[value];
}

uint32_t SetTextOrientationMode(Label* label, int32_t value, bool* changed) {
    static constexpr uint32_t kModes[] = {kWrapWords, kUnwrappedLimited, kWrapWords | kRotatedText1,
                                          kWrapWords | kRotatedText2};
    constexpr uint32_t kMask = kTextLayout | kRotatedText;
    *changed = false;
    if (value < 0 || value > 3 || !label->textRec) return kReplyFailed;
    const uint32_t flags = TGetFlags(label->textRec);
    // Asking for the present mode leaves *changed false and doesn't mark the heap.
    if ((flags & kMask) == kModes[value]) return 0;
    *changed = true;
    SetHeapDocMod(label->heap, kPartRestyled);
    // Covers the old area, so it must come before the bounds change. The update at the end covers
    // the new one.
    oUpdate(label, 0);
    const Rect before = label->bounds;
    TSetFlags(label->textRec, (flags & ~kMask) | kModes[value], false);
    // Compares whether the text is turned at all before and after: from 0 to 2 the label's frame
    // turns, from 2 to 3 it doesn't.
    if (!(flags & kRotatedText) != !(kModes[value] & kRotatedText)) {  // turns the label about its centre
        Rect turned = before;
        DRotateRect(&turned);
        label->Cosmetic::Size(&turned, 0);  // the text has turned its own frame already
    }
    const uint32_t reply = InterpretLabel(label, nullptr, 0);
    const Rect& now = label->bounds;
    // Moves the centre back to where it was. With top and bottom at 10 and 30 before and at 10 and
    // 110 now, the shift is (40 - 120) / 2 = -40, which gives -30 and 70, centred on 20 again.
    label->OffsetBy({int16_t((before.top + before.bottom - now.top - now.bottom) / 2),
                     int16_t((before.left + before.right - now.left - now.right) / 2)});
    oUpdate(label, 0);
    return reply | kReplyLookChanged | kReplyResized;
}
