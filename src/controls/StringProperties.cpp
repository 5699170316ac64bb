// What programs can ask of strings and change in them, and the menu by which users choose how one shows its text.
#include <algorithm>
#include <string>

#include "QXManager/TextRecord.h"
#include "controls/String.h"
#include "controls/TextBoxes.h"
#include "heapobjs/Annex.h"
#include "heapobjs/DocMods.h"
#include "heapobjs/EventContexts.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/LabelEditing.h"
#include "heapobjs/ObjWatcher.h"
#include "heapobjs/ObjectProperties.h"
#include "heapobjs/ObjectQueries.h"
#include "heapobjs/PanelState.h"
#include "heapobjs/PartProperties.h"
#include "heapobjs/PropCall.h"
#include "qxrt/Errors.h"
#include "tdcore/TDString.h"
#include "tdcore/TDStringBaseImp.h"
#include "undo/Backups.h"

static constexpr uint32_t kShownAnew = kReplyRedrawn | kReplyLookChanged;

static constexpr PropRow kRows[] = {
    {0x6345800, 0x6345803, kPropAnyType, kPropLookFlags},
    {0x6345804, 0x6345804, kPropTextRef, kPropRefFlags},
    {0x6345805, 0x6345815, kPropAnyType, kPropLookFlags},
};
static constexpr MethodRow kMethods[] = {{0x6345400, 0x6345403, kPropNoData, kPropLookFlags}};
static const PropRows gProperties(27, kRows), gMethods(27, kMethods, true);

uint32_t StdString::Property(PropCall& call) {
    enum Id : uint32_t {
        kTextSize = 0x6345801,
        kTextWidth,
        kTextHeight,
        kText,
        kDisplay,
        kVerticalScrollbar,
        kReturnEndsEntry,
        kUpdates,
        kUnused,
        kUnicode,
        kLengthClass,
        kUnused2,
        kSize,
        kWidth,
        kHeight,
        kVerticalScrollbar2,
        kHorizontalScrollbar,
        kWraps,
        kDragOut,
        kDropIn,
        kShowsGlyph,
    };
    const uint32_t id = call.Id();
    if (id < kTextSize || id > kShowsGlyph || id == kUnused || id == kUnused2) return DDO::Property(call);
    call.partID = partID;
    call.partOrder = partOrder;
    if (!call.IsRead() && StrictTypeDefBlocksWrite(this, call)) return call.Fail(kErrInStrictTypeDef);
    Label* const text = TextPart();
    const uint32_t flags = text ? TGetFlags(text->textRec) : 0;
    switch (id) {
        case kTextSize:
        case kTextWidth:
        case kTextHeight:
            return PartSizeProperty(this, kTextPart, 0, PropPair(id - kTextSize), call);
        case kText:
            return PropertyOfSubObject(text, 0, call);
        case kDisplay:
            return DisplayProperty(call);
        case kVerticalScrollbar:
        case kVerticalScrollbar2:
            if (call.IsRead()) return call.Give((flags & kVerticalBar) != 0);
            return text ? SetTextVScrollbar(text, call.TakeBool()) : call.Fail(kErrNoPart);
        case kReturnEndsEntry:
            if (!text) return call.Fail(kErrNoPart);
            if (call.IsRead()) return call.Give((text->objFlags & kReturnEnds) != 0);
            if (call.TakeBool() == bool(text->objFlags & kReturnEnds)) return 0;
            text->objFlags ^= kReturnEnds;
            oUpdate(text, 0);
            SetHeapDocMod(heap, kLooksChanged);
            return kReplyLookChanged;
        case kUpdates:
            return UpdatesAtOnceProperty(call);
        case kUnicode:
            if (!text) return call.Fail(kErrNoPart);
            if (call.IsRead()) return call.Give((flags & kUTF16Text) != 0);
            if (call.TakeBool() == bool(flags & kUTF16Text)) return 0;
            TSetFlags(text->textRec, flags ^ kUTF16Text, false);
            oUpdate(text, 0);
            SetHeapDocMod(heap, kLooksChanged);
            return kReplyLookChanged;  // the value has the same bytes
        case kLengthClass: {
            const TDImpPtr type = ObjGetTDR(this);
            return call.IsRead() ? call.Give(type.IsString() ? StringKind(type) : -1) : call.Fail(kErrNotServed);
        }
        case kSize:
        case kWidth:
        case kHeight:
            return PartSizeProperty(this, kMainPart, 0, PropPair(id - kSize), call);
        case kHorizontalScrollbar:
            if (call.IsRead()) return call.Give((flags & kHorizontalBar) != 0);
            if (!text || ObjClassId(this) != kStringClass) return call.Fail(kErrNoPart);
            if (!(flags & kUnwrapped)) return call.Fail(kErrNotInThisLook);  // there is nothing beside it
            return SetTextHScrollbar(text, call.TakeBool());
        case kWraps:
            return WrapProperty(call);
        case kDragOut:
        case kDropIn:
            if (ObjClassId(this) != kStringClass) return call.Fail(kErrBadArg);
            return DragOptionProperty(this, id == kDragOut ? Annex::kDragTextOut : Annex::kDropText, call);
        default:
            return GlyphProperty(call);
    }
}

uint32_t StdString::DisplayProperty(PropCall& call) {
    const Label* const text = TextPart();
    if (!text) return call.Fail(kErrNoPart);
    if (call.IsRead()) return call.Give(int32_t(GetStringDisplayStyle()));
    const int32_t wanted = call.TakeInt32();
    if (wanted < 0 || wanted > int32_t(StringDisplay::kHex)) return call.Fail(kErrBadValue);
    if (StringDisplay(wanted) == GetStringDisplayStyle()) return 0;
    if (LabelIsEdited(text)) return call.Fail(kErrIsBeingEdited);
    SetStringDisplayStyle(StringDisplay(wanted));
    return kShownAnew;
}

// Digits and codes are no text while they are being typed.
uint32_t StdString::UpdatesAtOnceProperty(PropCall& call) {
    Label* const text = TextPart();
    if (!text) return call.Fail(kErrNoPart);
    if (call.IsRead()) return call.Give((text->objFlags & kUpdatesAtOnce) != 0);
    if (call.TakeBool() == bool(text->objFlags & kUpdatesAtOnce)) return 0;
    const StringDisplay display = GetStringDisplayStyle();
    if (call.TakeBool() && (display == StringDisplay::kCodes || display == StringDisplay::kHex) &&
        SetStringDisplayStyle(StringDisplay::kNormal) & kReplyFailed)
        return kReplyFailed;
    text->objFlags ^= kUpdatesAtOnce;
    return kReplyLookChanged;
}

uint32_t StdString::WrapProperty(PropCall& call) {
    Label* const text = TextPart();
    const uint32_t flags = text ? TGetFlags(text->textRec) : 0;
    const bool wraps = text && (flags & kTextLayout) != kUnwrapped;
    if (call.IsRead()) return call.Give(wraps);
    if (!text || ObjClassId(this) != kStringClass || GetStringDisplayStyle() != StringDisplay::kNormal)
        return call.Fail(kErrNotInThisLook);
    if (call.TakeBool() == wraps) return 0;
    const uint32_t others = flags & ~uint32_t{kTextLayout | kHorizontalBar};
    TSetFlags(text->textRec, wraps ? others | kUnwrapped : others | kWrapWords, false);
    oUpdate(text, 0);
    SetHeapDocMod(heap, kLooksChanged);
    return kShownAnew;
}

// What shows how the text is to be read, and chooses it.
uint32_t StdString::GlyphProperty(PropCall& call) {
    Part* const glyph = FindPart(this, kFormatPart);
    if (!glyph) return call.Fail(kErrNoPart);
    if (call.IsRead()) return call.Give(!glyph->IsHidden());
    if (call.TakeBool() != glyph->IsHidden()) return 0;
    ShiftTextForRadix(this, glyph, kTextPart);
    for (Part* const part : {glyph, FindPart(this, kGlyphCompanionPart)}) {
        if (!part) continue;
        part->objFlags ^= kObjHidden;
        oUpdate(part, 0);
    }
    SetHeapDocMod(heap, kPartRestyled);
    call.partID = call.partOrder = 0;
    return kReplyLookChanged;
}

uint32_t StdString::OpenMenu(int32_t, Point where) {
    constexpr int32_t kNames = 34181, kCount = 4;
    const ObjWatcher self(this);
    const int32_t chosen = ChooseText(this, where, kNames, kCount, int32_t(GetStringDisplayStyle()) + 1);
    return self && chosen ? SetStringDisplayStyle(StringDisplay(chosen - 1)) : 0;
}

// Methods. Texts and sizes are those of the value, whether or not the panel has shown it yet.

uint32_t StdString::Method(MethodCall& call) {
    enum Id : uint32_t { kFitToText = 0x6345400, kGetLine, kOffsetAtPoint, kAppend };
    if (call.id < kFitToText || call.id > kAppend) return DDO::Method(call);
    Label* const text = TextPart();
    if (!text) return call.Fail(kErrNoPart);
    if (call.id == kAppend) return AppendText(call);
    const PanelStateScope everything(gPanelState.drawEverything, true);
    text->ShowText(NameOfValue(ShownValue(ShownValueOf(this))));
    if (call.id == kFitToText) return FitToText(call);
    if (call.id == kGetLine) return GetLine(call);
    if (call.count < 2 || !call.parameters[1].data) return call.Fail(kErrBadArg);
    const QXDataPtr point{call.parameters[1].type, call.parameters[1].data};
    if (!point.type.IsCluster() || point.ArrayElementCount() != 2) return call.Fail(kErrBadArg);
    const Point where = {int16_t(point.Element(0).GetInt32()), int16_t(point.Element(1).GetInt32())};
    if (call.parameters[0].data)
        QXDataPtr{call.parameters[0].type, call.parameters[0].data}.SetInt32(TPointToOffset(text->textRec, where));
    return 0;
}

uint32_t StdString::FitToText(MethodCall& call) {
    constexpr int32_t kHighest = 16000;
    Label* const text = TextPart();
    Rect outer, content;
    TGetTextBounds(text->textRec, &outer, &content);
    const int32_t height =
        std::clamp(RectHeight(&text->bounds) + RectHeight(&content) - RectHeight(&outer), 0, kHighest);
    if (height == RectHeight(&text->bounds)) return 0;
    Rect place = text->bounds;
    place.bottom = int16_t(std::min(place.top + height, int32_t{INT16_MAX}));
    oUpdate(this, 0);
    if (text->Size(&place, 0) || Size(nullptr, kTextPart)) return call.Fail(kErrNoMemory);
    oUpdate(this, 0);
    return kReplyResized;
}

// Parameters: the line's number; its text, its start and its end.
uint32_t StdString::GetLine(MethodCall& call) {
    Label* const text = TextPart();
    if (call.count < 5 || !call.parameters[1].data) return call.Fail(kErrBadArg);
    const auto value = [&](int32_t i) { return QXDataPtr{call.parameters[i].type, call.parameters[i].data}; };
    const int32_t line = value(1).GetInt32();
    int32_t start, end;
    if (line < 0 || line >= TGetLineCount(text->textRec) || !TGetLineRange(text->textRec, line, &start, &end))
        return call.Fail(kErrBadMethodArg);
    const LStr& all = **text->GetText();
    const std::string shown(reinterpret_cast<const char*>(all.str) + start, size_t(end - start));
    if (call.parameters[2].data)
        if (MgErr err = value(2).SetString(shown)) return call.Fail(err);
    if (call.parameters[3].data) value(3).SetInt32(start);
    if (call.parameters[4].data) value(4).SetInt32(end);
    return 0;
}

// Of a long text that shows, only what its value has got is added. Whether the rest is the same is looked at when it is
// drawn: once, however much has come until then.
static bool ContinueText(const Label* text, const LStr& value, int32_t before) {
    constexpr int32_t kLong = 4096;
    if (!text || !text->textRec || before < kLong || text->objFlags & (kBackslashCodes | kInAngleBrackets))
        return false;
    TextRecord* const record = text->textRec;
    if (LabelIsEdited(text) || TIsActive(record) || TGetRunCount(record)) return false;
    const bool isPieceOfCharacter = (value.str[before] & 0xC0) == 0x80;
    if ((*TGetText(record))->cnt != before || isPieceOfCharacter) return false;
    int32_t start, end;
    TGetSelection(record, &start, &end);
    TSetSelection(record, before, before);
    TInsert(record, value.str + before, value.cnt - before);
    TSetSelection(record, start, end);
    return (*TGetText(record))->cnt == value.cnt;  // a byte order mark isn't inserted
}

uint32_t StdString::AppendText(MethodCall& call) {
    const PropEntry* const given = call.count > 1 ? &call.parameters[1] : nullptr;
    const LStrHandle more =
        given && given->data && given->type.IsString() ? *static_cast<LStrHandle*>(given->data) : nullptr;
    if (!more || !(*more)->cnt) return 0;
    const TDImpPtr type = ObjGetTDR(this);
    if (!type.IsString() || StringKind(type) != TDStringBaseImp::kVariable || ObjClassId(this) == kComboBoxClass)
        return call.Fail(kErrNotServed);
    auto* const value = HasTextValue() && owner ? static_cast<LStrHandle*>(owner->DataPtr(this, 0)) : nullptr;
    if (!value) return call.Fail(kErrNoMemory);
    if (MgErr err = BkUpDSObject(heap, this, 0)) return call.Fail(err);
    const int32_t before = *value ? (**value)->cnt : 0;
    const MgErr err = *value ? LHStrAppendLStrEfficient(*value, *more) : LStrFromPtr(value, (*more)->cnt, (*more)->str);
    if (err) return call.Fail(err);
    if (ObjIsShown(this) && ContinueText(TextPart(), ***value, before)) {
        oUpdate(TextPart(), 0);
        return kReplyValueChanged | kReplyRedrawn;
    }
    return kReplyValueChanged | DisplayObjNow(this, nullptr, value, 0);
}
