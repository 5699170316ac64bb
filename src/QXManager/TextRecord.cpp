// Makes text records, and reads and changes their properties.
#include <algorithm>
#include <cstring>
#include <new>
#include <string>

#include "QXManager/Colors.h"
#include "QXManager/TextRecordPriv.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/Strings.h"

namespace {

constexpr uint32_t kPlainBackground = kNoColor + 0x37;  // another code for no background

// Folds the second code into kNoColor, so a record's background field holds one value for "none".
// TNew and TSetFontAndColor both pass through here.
uint32_t Background(uint32_t color) {
    return color == kPlainBackground ? kNoColor : color;
}
// Clears both bar bits for the layouts without scroll bars, so 0x3003 (kFitToText with both bars)
// is stored as 0x3. TGetScrollBarRoom reads the bits alone and would otherwise reserve room for
// bars.
uint32_t WithoutUselessBars(uint32_t flags) {
    const uint32_t layout = flags & kTextLayout;
    const bool none = layout == kOneLine || layout == kFitToText || layout == kFitToTextLimited;
    return none ? flags & ~uint32_t{kVerticalBar | kHorizontalBar} : flags;
}

// The handle holds a 32-bit count and then the bytes. A length of 0 still gives a valid handle,
// and bytes may then be null. The caller owns the result.
LStrHandle NewText(const uint8_t* bytes, int32_t length) {
    const LStrHandle text = reinterpret_cast<LStrHandle>(DSNewHandle(sizeof(int32_t) + size_t(length)));
    if (!text) return nullptr;
    (*text)->cnt = length;
    if (length) memcpy((*text)->str, bytes, size_t(length));
    return text;
}
// same: the number of bytes at the start that don't change.
MgErr ReplaceBytes(LStrHandle text, const uint8_t* bytes, int32_t length, int32_t same = 0) {
    // On failure the count stays untouched. After success the handle may have moved, so (*text) is
    // read afresh below.
    if (MgErr err = DSSetHandleSize(reinterpret_cast<UHandle>(text), sizeof(int32_t) + size_t(length))) return err;
    (*text)->cnt = length;
    // With same 3, going from "abc" to "abcd" copies one byte. The test also skips the copy when
    // the text only gets shorter or is empty, where bytes may be null.
    if (length > same) memcpy((*text)->str + same, bytes + same, size_t(length - same));
    return kErrNone;
}
// Compares whole blocks first and leaves the block that differs to the byte loop. With length
// 10000 and the first difference at 5000, one block passes and the bytes are compared from 4096
// on.
int32_t CommonStart(const uint8_t* a, const uint8_t* b, int32_t length) {
    constexpr int32_t kBlock = 4096;
    int32_t at = 0;
    while (length - at >= kBlock && !memcmp(a + at, b + at, kBlock)) at += kBlock;
    while (at < length && a[at] == b[at]) at++;
    return at;
}

// Runs a change of style on a range. The selection stays as it was.
template <class Change>
void OnRange(TextRecord& r, int32_t start, int32_t end, Change change) {
    // The style functions work on the selection, so the range is lent to them as the selection for
    // the time of the call.
    const int32_t oldStart = r.selStart, oldEnd = r.selEnd;
    r.selStart = std::clamp(start, 0, r.Length());
    // The lower limit is the new selStart, so a reversed range becomes empty: 8 to 3 in a text of
    // 10 bytes gives 8 to 8.
    r.selEnd = std::clamp(end, r.selStart, r.Length());
    change();
    // Sets the fields directly, as TSetSelection would toggle the highlight on the screen. The
    // current run must then be synchronised with the restored selection.
    r.selStart = oldStart;
    r.selEnd = oldEnd;
    TSyncCurRun(r);
}

void Redraw(TextRecord& r, bool redraw) {
    if (redraw && r.laidOut) DDrawTextRecPlain(&r);
}

// A copied record holds the same font numbers as its source without references of its own. This
// takes one for each, so that both records can be disposed of.
void KeepFonts(TextRecord& r) {
    const auto keep = [](FontRun& run) { run.font = TRetainFont(run.font); };
    int32_t errors = 0;
    const auto check = [&](const FontRun& run) { errors |= TIsValidFont(run.font) ? 0 : kTextBadFont; };
    // All fonts are checked before the first is retained, because keep overwrites run.font with
    // what TRetainFont returns.
    check(r.style);
    for (const FontRun& run : r.runs) check(run);
    keep(r.style);
    for (FontRun& run : r.runs) keep(run);
    gTextErr |= errors;
}

}  // namespace

bool GivenText(const TextRecord* text) {
    if (!text) DbgMsg(kDWarnInternal) << "passed null Text";
    return text != nullptr;
}

TextRecord* TNew(const Rect* rect, uint32_t flags, const uint8_t* bytes, int32_t length, int32_t font, uint32_t color,
                 uint32_t background) {
    gTextErr = 0;
    // Kept aside and merged into gTextErr at the end, so that calls in between cannot wipe it out.
    const int32_t errors = TIsValidFont(font) ? 0 : kTextBadFont;
    length = bytes ? std::max(length, 0) : 0;
    // The flag counts for empty text only; text with content needs the mark to be taken as UTF-16.
    bool utf16 = flags & kUTF16Text && !length;
    // FF FE 41 00 becomes 41 00 in a Unicode font. The mark alone, with length 2, is kept as
    // ordinary bytes.
    if (length >= 3 && bytes[0] == 0xFF && bytes[1] == 0xFE) {  // the mark of 16-bit units
        bytes += 2;
        length -= 2;
        utf16 = true;
    }
    TextRecord* const r = new (std::nothrow) TextRecord;
    if (!r) return nullptr;
    r->text = NewText(bytes, length);
    // No font has been retained yet, so this exit has only the record to free.
    if (!r->text) {
        delete r;
        return nullptr;
    }
    r->flags = WithoutUselessBars(flags);
    r->Set(kHighlightDrawn, flags & kShowsSelection);
    r->style = {0, utf16 ? TGetUnicodeFont(font) : TRetainFont(font), color};
    r->background = Background(background);
    TSetRectInternal(*r, rect ? *rect : Rect{});
    gTextErr |= errors;
    return r;
}

void TDispose(TextRecord* text) {
    gTextErr = 0;
    if (!GivenText(text)) return;
    // Mouse tracking and the drop caret may still refer to this record, so they let go of it
    // before anything is torn down.
    ForgetTrackedText(text);
    ForgetDropCaret(text);
    // Deactivation works on a whole record, so it comes before the text, runs and fonts are
    // released.
    if (text->Is(kActiveText)) {
        DbgMsg(kDPrintf) << "### Disposing Active Text!";
        TDeactivate(text, true);
    }
    THideCaret(*text, false);
    // A sharing copy doesn't own the handle; it belongs to the record it was duplicated from.
    if (!text->Is(kSharedText)) DSDisposeHandle(reinterpret_cast<UHandle>(text->text));
    ReleaseRuns(*text);
    TDisposeFont(text->style.font);
    delete text;
}

TextRecord* TDuplicate(TextRecord* text, bool shareText) {
    gTextErr = 0;
    if (!GivenText(text)) return nullptr;
    TextRecord* copy;
    try {
        // Copies the members as they are, so for now both records have the same text handle and
        // font numbers. Until KeepFonts has run, the copy must be freed with delete and not with
        // TDispose, which would give back the source's fonts.
        copy = new TextRecord(*text);
    } catch (const std::bad_alloc&) {
        return nullptr;
    }
    if (!shareText) copy->text = NewText(text->text ? text->Bytes() : nullptr, text->Length());
    if (!copy->text && !shareText) {
        delete copy;
        return nullptr;
    }
    // Set both ways, since a full copy of a sharing record owns its text and must not inherit the
    // flag. A sharing copy must not outlive the text of its source.
    copy->Set(kSharedText, shareText);
    copy->Set(kBlinkScheduled | kActiveText | kWordDrag, false);
    // The copy is inactive, so its highlight depends on kShowsSelection alone.
    copy->Set(kHighlightDrawn, copy->flags & kShowsSelection);
    KeepFonts(*copy);
    return copy;
}

TextRecord* TScaleText(TextRecord* text, const Rect* from, const Rect* to) {
    TextRecord* const copy = TDuplicate(text, false);
    if (!copy) {
        DbgMsg(kDWarnInternal) << "Failed to TDuplicate text in TScaleText";
        return nullptr;
    }
    // Returned unscaled and without kScaledCopy.
    if (copy->Is(kTooSmall)) return copy;
    const Point bars = BarSizes(*copy);
    // A rectangle as large as the bars is mapped along with the others, to get their scaled sizes.
    Rect barRect = {0, 0, bars.v, bars.h};
    for (Rect* r : {&copy->view, &copy->frame, &barRect}) DMapRect(r, from, to);
    Point32 start = {copy->content.top, copy->content.left}, end = {copy->content.bottom, copy->content.right};
    for (Point32* p : {&start, &end}) DMapPt32(p, from, to);
    copy->content = {start.v, start.h, end.v, std::max(end.h, start.h + 1)};
    // For turned text the frame is derived from the mapped view again, replacing the frame mapped
    // above.
    if (copy->IsRotated()) {
        copy->frame = copy->view;
        DRotateRect(&copy->frame);
    }
    copy->Set(kScaledCopy, true);
    const auto scale = [&](FontRun& run) {
        const int32_t scaled = TScaleFont(run.font, from, to, copy->Bytes(), copy->Length());
        // The scaled font is made while the old one is still held; only then is the copy's
        // reference to the old one given back.
        TDisposeFont(run.font);
        run.font = scaled;
    };
    scale(copy->style);
    for (FontRun& run : copy->runs) scale(run);
    // In a scaled copy the selection fields carry the bar sizes, width in selStart and height in
    // selEnd. Mapping 100 by 100 to 200 by 200 turns bars of 16 into 32 and 32. Don't read them as
    // offsets.
    copy->selStart = RectWidth(&barRect);
    copy->selEnd = RectHeight(&barRect);
    NoteAll(*copy);
    return copy;
}

// Limits a place to the text. Within a letter it moves in front of it: what is typed there would break the letter.
static int32_t PlaceInText(const TextRecord& r, int32_t place) {
    place = std::clamp(place, 0, r.Length());
    if (r.flags & kHexText) return place;  // which shows bytes, not letters
    constexpr int32_t kMostBytes = 4;
    // Steps back at most three bytes, the farthest a place can be from the start of its four-byte
    // letter. If a letter fills bytes 5 to 7 and the place is 6, PrevChar gives 5, NextChar gives
    // 8, which is past 6, and the result is 5.
    for (int32_t i = 1, at = place; i < kMostBytes; i++) {  // PrevChar takes each byte of half a letter for one
        at = PrevChar(r, at);
        if (NextChar(r, at) > place) return at;
    }
    return place;
}

MgErr TSetText(TextRecord* text, const uint8_t* bytes, int32_t length) {
    gTextErr = 0;
    if (!GivenText(text)) return kErrNone;
    TextRecord& r = *text;
    length = bytes ? std::max(length, 0) : 0;
    const int32_t oldLength = r.Length(), shorter = std::min(length, oldLength);
    // Finds the part at the start that stays the same: logs grow at their end, and their old lines need no new layout.
    const int32_t same = r.text && shorter ? CommonStart(bytes, r.Bytes(), shorter) : 0;
    // Identical text leaves everything alone, including the runs, the selection and the layout.
    if (r.text && length == oldLength && same == length) return kErrNone;
    if (MgErr err = ReplaceBytes(r.text, bytes, length, same)) return err;
    const bool isPlain = r.runs.empty();
    if (!isPlain) {
        // Styled text becomes plain in the style of its first run. That font is retained before
        // ReleaseRuns gives back the run's own reference.
        ReplaceFont(&r.style.font, TRetainFont(r.runs[0].font));
        r.style.color = r.runs[0].color;
        ReleaseRuns(r);
    }
    // A selection that reached the end still does after the text grows: 4 to 10 of 10 bytes
    // becomes 4 to 15 of 15. A caret at the end stays where it was.
    if (length > oldLength && r.selStart != r.selEnd && r.selEnd == oldLength) r.selEnd = length;
    // The old offsets may now lie past the end or inside a letter of the new text.
    for (int32_t* const place : {&r.selStart, &r.selEnd, &r.anchorStart, &r.anchorEnd}) *place = PlaceInText(r, *place);
    // Passes the start, the bytes removed and the bytes added: "abcX" to "abcYZ" gives 3, 1 and 2.
    // If there were runs, the style of the unchanged start may differ too, so everything is noted.
    if (isPlain)
        TNoteChange(r, same, oldLength - same, length - same);
    else
        NoteAll(r);
    r.ForgetColumn();
    r.Set(kHalfByte | kWordDrag, false);
    return kErrNone;
}
LStrHandle TGetText(TextRecord* text) {
    if (!text) DbgMsg(kDWarnInternal) << "TGetText:  passed null Text";
    return text ? text->text : nullptr;
}
MgErr TGetVisibleText(TextRecord* text, LStrHandle out) {
    if (!out) return kErrBadArg;
    int32_t length = text ? text->Length() : 0;
    const uint8_t* bytes = length ? text->Bytes() : nullptr;
    // Null means that the bytes are shown as they are. Otherwise it is a new block with its own
    // length, freed below.
    uint8_t* const shown = length ? TXPassWordStr(text->flags, bytes, &length, RunAt(*text, 0).font) : nullptr;
    const MgErr err = ReplaceBytes(out, shown ? shown : bytes, length);
    if (shown) DSDisposePtr(shown);
    return err ? kErrNoMemory : kErrNone;
}

// Writes each character as programs do, and moves the ends of the selection accordingly.
MgErr TSetTextAsCodes(const uint8_t* bytes, int32_t length, TextRecord* text) {
    if (!GivenText(text)) return kErrBadArg;
    TextRecord& r = *text;
    std::string codes;
    int32_t ends[2] = {r.selStart, r.selEnd};
    // Kept apart from ends, which is overwritten on the way. With a tab before "b", a caret at 1
    // moves to 2, and comparing with ends would match again at 2.
    const int32_t wanted[2] = {r.selStart, r.selEnd};
    const bool utf16 = TIsUTF16Font(r.style.font);
    const int32_t unit = utf16 ? 2 : 1;
    try {
        const auto put = [&](char c) {
            codes += c;
            if (utf16) codes += '\0';
        };
        // Takes whole units only, so an odd last byte of UTF-16 is left out.
        for (int32_t i = 0; i + unit <= length; i += unit) {
            for (int end = 0; end < 2; end++)
                if (wanted[end] == i) ends[end] = int32_t(codes.size());
            const uint32_t c = utf16 ? uint32_t(bytes[i] | bytes[i + 1] << 8) : bytes[i];
            // The two strings pair up by position, so a space becomes \s. Zero is excluded first
            // because strchr would find the terminator; it is written as \00.
            constexpr char plain[] = "\b\t\n\f\r \\", letters[] = "btnfrs\\";
            const char* const known = c && c < 0x80 ? strchr(plain, int(c)) : nullptr;
            if (known) {
                put('\\');
                put(letters[known - plain]);
            } else if (c > 32 && c < 127) {
                put(char(c));
            } else if (c > 0xFF) {
                codes.append(reinterpret_cast<const char*>(bytes + i), 2);  // no code has so many digits
            } else {
                // Here c is at most 0xFF, so two digits are enough: byte 7 becomes \07.
                put('\\');
                put(char(HexChar(int32_t(c >> 4))));
                put(char(HexChar(int32_t(c))));
            }
        }
    } catch (const std::bad_alloc&) {
        return kErrNoMemory;
    }
    const int32_t size = int32_t(std::min<size_t>(codes.size(), INT32_MAX));
    if (r.Length() == size && !std::memcmp(r.Bytes(), codes.data(), size_t(size))) return kErrNone;  // no change
    // The loop never reaches the offset length itself, so ends there or beyond go to the end of
    // the codes.
    for (int end = 0; end < 2; end++)
        if (wanted[end] >= length) ends[end] = size;
    if (MgErr err = TSetText(text, reinterpret_cast<const uint8_t*>(codes.data()), size)) return err;
    // Must follow TSetText, which fits the old selection to the new text in its own way.
    TSetSelection(text, ends[0], ends[1]);
    TInvalLayout(text);
    return kErrNone;
}
bool TIsBlank(TextRecord* text) {
    if (!GivenText(text)) return true;
    // Empty text counts as blank. A zero byte doesn't, though strchr alone would match it with the
    // terminator.
    return std::all_of(text->Bytes(), text->Bytes() + text->Length(),
                       [](uint8_t c) { return c && strchr(" \b\t\n\f\r", c); });
}

uint32_t TGetFlags(TextRecord* text) {
    gTextErr = 0;
    return GivenText(text) ? text->flags : 0;
}
void TSetFlags(TextRecord* text, uint32_t flags, bool redraw) {
    gTextErr = 0;
    if (!GivenText(text) || flags == text->flags) return;
    TextRecord& r = *text;
    const uint32_t changed = r.flags ^ flags;
    Rect outer;
    // Taken while the old flags still hold, as the room for the bars depends on them.
    TGetOuterRect(text, &outer);
    // Switching the flag off in active text leaves the highlight drawn, since an active selection
    // is shown anyway.
    if (changed & kShowsSelection && (flags & kShowsSelection || !r.Is(kActiveText)))
        r.Set(kHighlightDrawn, flags & kShowsSelection);
    const uint32_t turned = changed & kRotatedText;
    // A change between upright and turned text flips one of the two bits and swaps the sides. From
    // running down to running up both flip, and the rectangle keeps its shape.
    if (turned && turned != kRotatedText) DRotateRect(&outer);
    if (changed & kExtraMargin) {  // the margin grows around the text, which stays in place
        const int32_t margin = TFontMargin(RunAt(r, 0).font) * (flags & kExtraMargin ? 1 : -1);
        // Negative insets enlarge the rectangle. In turned text the lines run vertically, so the
        // margin lies at top and bottom.
        flags& kRotatedText ? DInsetRect(&outer, 0, -margin) : DInsetRect(&outer, -margin, 0);
    }
    if (changed & flags & kUTF16Text) {
        // Only empty text is switched to a Unicode font; existing bytes are not converted.
        if (!r.Length()) {
            ReplaceFont(&r.style.font, TGetUnicodeFont(r.style.font));
        } else if (!THasUnicodeRun(text)) {
            DbgMsg(kDWarnInternal) << "Conversion to Unicode not supported on this platform";
        }
        TNormalizeRuns(r);
    }
    r.flags = WithoutUselessBars(flags);
    // The new flags must be stored first, because the place of the text inside the outer rectangle
    // is worked out from them.
    if (changed & (0x30F2 | kRotatedText | kExtraMargin)) TSetRectInternal(r, outer);
    NoteAll(r);
    Redraw(r, redraw);
}
bool TIsActive(TextRecord* text) {
    return GivenText(text) && text->Is(kActiveText);
}
bool TIsTooSmall(TextRecord* text) {
    return !GivenText(text) || text->Is(kTooSmall);
}
void TInvalLayout(TextRecord* text) {
    if (GivenText(text)) NoteAll(*text);
}

bool TGetSelection(TextRecord* text, int32_t* start, int32_t* end) {
    const bool given = GivenText(text);
    if (start) *start = given ? text->selStart : 0;
    if (end) *end = given ? text->selEnd : 0;
    return given && text->selStart != text->selEnd;
}
void TSetSelection(TextRecord* text, int32_t start, int32_t end) {
    gTextErr = 0;
    if (!GivenText(text)) return;
    TextRecord& r = *text;
    const bool wasCaret = r.selStart == r.selEnd;
    start = PlaceInText(r, start);
    // A reversed range becomes a caret at start.
    end = std::max(PlaceInText(r, end), start);
    r.ForgetColumn();
    if (start == r.selStart && end == r.selEnd) return;
    // The highlight is toggled, so the first call must see the old range and the second the new
    // one.
    const bool drawn = r.Is(kActiveText) && r.Is(kHighlightDrawn);
    if (drawn) TToggleHilite(r);  // hides the old selection
    r.selStart = start;
    r.selEnd = end;
    r.backwards = false;
    TSyncCurRun(r);
    if (drawn) TToggleHilite(r);
    // Called when a caret becomes a range or the reverse, as from 3-3 to 3-7, but not from 3-7 to
    // 4-9.
    if (r.Is(kActiveText) && wasCaret != (start == end)) TUpdateCaret(r, 1000, true);
}

int32_t TGetFont(TextRecord* text) {
    return GivenText(text) ? text->style.font : gStandardFonts.application;
}
// The caller owns this reference and gives it back with TDisposeFont, unlike the font from
// TGetFont.
int32_t TGetFontRef(TextRecord* text) {
    return TRetainFont(TGetFont(text));
}
void TSetFont(TextRecord* text, int32_t font, uint16_t change, bool redraw) {
    gTextErr = 0;
    if (!GivenText(text)) return;
    TextRecord& r = *text;
    const int32_t oldMargin = TTextMargin(r);
    TApplyFont(r, font, change);
    const int32_t margin = TTextMargin(r);
    // Both sides move inwards by the growth of the margin: from 2 to 4, a content of 10 to 50
    // becomes 12 to 48, and it stays at least 1 wide.
    r.content.left += margin - oldMargin;
    r.content.right = std::max(r.content.right - (margin - oldMargin), r.content.left + 1);
    r.ForgetColumn();
    Redraw(r, redraw);
}
void TSetRangeFont(TextRecord* text, int32_t font, int32_t start, int32_t end, uint16_t change, bool redraw) {
    if (!GivenText(text)) return;
    // Drawing waits until OnRange has put the real selection back; otherwise the range would be
    // drawn as selected.
    OnRange(*text, start, end, [&] { TSetFont(text, font, change, false); });
    Redraw(*text, redraw);
}
void TGetFontAndColor(TextRecord* text, uint32_t* color, uint32_t* background) {
    const bool given = GivenText(text);
    if (color) *color = given ? text->style.color : 0;
    if (background) *background = given ? text->background : 0xFFFFFF;
}
void TSetFontAndColor(TextRecord* text, const uint32_t* color, const uint32_t* background, bool redraw) {
    gTextErr = 0;
    if (!GivenText(text) || (!color && !background)) return;
    // The background belongs to the whole record, whereas the colour goes through TApplyColor and
    // follows the selection.
    if (background) text->background = Background(*background);
    if (color) TApplyColor(*text, *color);
    Redraw(*text, redraw);
}
void TSetRangeColor(TextRecord* text, const uint32_t* color, int32_t start, int32_t end) {
    // Doesn't redraw; that is left to the caller. A null colour changes nothing.
    if (GivenText(text)) OnRange(*text, start, end, [&] { TSetFontAndColor(text, color, nullptr, false); });
}

void TSetRect(TextRecord* text, const Rect* r) {
    gTextErr = 0;
    if (GivenText(text)) TSetRectInternal(*text, *r);
}
bool TGetScrollBarRoom(TextRecord* text, Point* room) {
    *room = {};
    if (!GivenText(text)) return false;
    const Point bars = BarSizes(*text);
    // A vertical bar takes up width and a horizontal one height, so each flag adds to one side
    // only.
    if (text->flags & kVerticalBar) room->h = bars.h;
    if (text->flags & kHorizontalBar) room->v = bars.v;
    return text->flags & (kVerticalBar | kHorizontalBar);
}
void TGetOuterRect(TextRecord* text, Rect* out) {
    *out = {};
    Point room;
    // Also reports a null record, which is why the next test is silent.
    TGetScrollBarRoom(text, &room);
    if (!text) return;
    *out = text->view;
    // Added as int and capped: 32760 + 16 gives 32767, where a plain cast would wrap to -32760.
    out->right = int16_t(std::min(out->right + room.h, INT16_MAX));
    out->bottom = int16_t(std::min(out->bottom + room.v, INT16_MAX));
}
void TGetTextBounds(TextRecord* text, Rect* outer, Rect* content) {
    gTextErr = 0;
    if (outer) *outer = {};
    if (content) *content = {};
    if (!GivenText(text)) return;
    // A record that fits its text gets its size from the layout, so even the outer rectangle needs
    // it up to date.
    if (content || text->FitsToText()) TXCalText(*text);
    if (outer) TGetOuterRect(text, outer);
    if (content) Rect32ToRect(&text->content, content);
}
int32_t TGetMaxLineWidth(TextRecord* text) {
    if (!GivenText(text)) return 0;
    TXCalText(*text);
    int32_t widest = 0;
    for (const TextLine& line : text->lines) widest = std::max(widest, line.width);
    return widest;
}
void TOffset(TextRecord* text, Point delta) {
    if (!GivenText(text)) return;
    // All three move together, so the scroll position, the distance from content to frame, stays
    // the same.
    DOffsetRect(&text->view, delta.h, delta.v);
    DOffsetRect(&text->frame, delta.h, delta.v);
    DOffsetRect32(&text->content, delta.h, delta.v);
    text->ForgetColumn();
}
void TGetScroll(TextRecord* text, Point32* out) {
    *out = {};
    if (!GivenText(text)) return;
    TXCalText(*text);
    *out = {text->frame.top - text->content.top, text->frame.left - text->content.left};
}
void TSetScroll(TextRecord* text, Point32 scroll) {
    if (!GivenText(text)) return;
    TXCalText(*text);
    // The reverse of TGetScroll: with frame.left 100 and scroll.h 30, content.left becomes 70. The
    // position isn't limited to the text, and nothing is redrawn here.
    DOffsetRect32(&text->content, text->frame.left - scroll.h - text->content.left,
                  text->frame.top - scroll.v - text->content.top);
}
