// Changing texts: insertion, deletion, copying and pasting.
#include <algorithm>
#include <cstring>
#include <string>

#include "QXManager/TextRecordPriv.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/StringUtils.h"
#include "qxrt/Windows.h"

namespace {

// Edits change a text's bytes in place, behind their count, and shift the style runs to match.
// Insertion replaces the selection, so it removes the selected text as its middle step, once there
// is room for the result. Runs may then share a start or be empty, so the public calls normalize
// them afterwards. Cutting and pasting also hide the caret before the change and redraw after it.
// Copying and pasting convert between the system's encoding and 16-bit units where the fonts
// differ.
constexpr int64_t kCount = sizeof(int32_t);  // the length in front of a text's bytes

UHandle TextHandle(TextRecord& r) {
    return reinterpret_cast<UHandle>(r.text);
}

// Removes the selected text. The handle keeps its size.
void RemoveSelection(TextRecord& r) {
    const int32_t length = r.Length();
    // The selection may have its ends in either order or beyond the text, so they are sorted and
    // limited first.
    const int32_t start = std::clamp(std::min(r.selStart, r.selEnd), 0, length);
    const int32_t end = std::clamp(std::max(r.selStart, r.selEnd), 0, length), removed = end - start;
    r.selStart = r.selEnd = start;
    if (!removed) return;
    // The tail moves down over the gap; the two areas can overlap, which memcpy doesn't allow.
    memmove((*r.text)->str + start, (*r.text)->str + end, size_t(length - end));
    (*r.text)->cnt = length - removed;
    TNoteChange(r, start, removed, 0);
    // Runs that began inside the gap now begin at its start. If 3 to 8 is removed, a run at 5 goes
    // to 3 and a run at 10 to 5.
    for (FontRun& run : r.runs)
        if (run.start > start) run.start = std::max(start, run.start - removed);
}
// Gives back unused bytes and doesn't enlarge the handle. Records that grow in steps keep their
// spare room for the next insertion.
void Trim(TextRecord& r) {
    const int64_t size = kCount + r.Length();
    if (!r.Is(kGrowsInSteps) && DSGetHandleSize(TextHandle(r)) > size) DSSetHandleSize(TextHandle(r), size_t(size));
}

int32_t HexDigit(uint32_t c) {
    if (c >= '0' && c <= '9') return int32_t(c - '0');
    // Setting this bit turns capital letters into small ones, so 'A' and 'a' both give 10.
    c |= 0x20;
    return c >= 'a' && c <= 'f' ? int32_t(c - 'a' + 10) : -1;
}

// Pastes hexadecimal digits and blanks; beeps when there is anything else. An odd digit becomes a byte that waits for
// its second half.
void PasteHex(TextRecord& from, TextRecord& r) {
    // The bytes are gathered first, so a wrong character leaves the target text and its selection
    // untouched.
    std::string bytes;
    bool half = false;
    for (int32_t i = 0; i < from.Length(); i = NextChar(from, i)) {
        if (TIsBlankChar(from.Bytes() + i, RunAt(from, i).font) || IsLineEndAt(from, i)) continue;
        const int32_t digit = HexDigit(from.Bytes()[i]);
        if (digit < 0) return WBeep();
        if (half) {
            // The first digit waits in the low half and moves up when the second arrives: "4F"
            // makes 0x04, then 0x4F. "4F5" ends with 0x05 and half still set.
            bytes.back() = char(bytes.back() << 4 | digit);
        } else {
            bytes += char(digit);
        }
        half = !half;
    }
    // Blanks alone give no bytes, yet the selection is still removed.
    if (TInsertBytes(r, reinterpret_cast<const uint8_t*>(bytes.data()), int32_t(bytes.size()), false)) return WBeep();
    r.Set(kHalfByte, half);
}

void ReplaceWithShownForm(TextRecord& r) {
    int32_t length = r.Length();
    uint8_t* const shown = length ? TXPassWordStr(kHexText, r.Bytes(), &length, RunAt(r, 0).font) : nullptr;
    if (!shown) return;
    TSetText(&r, shown, length);
    DSDisposePtr(shown);
}

// Converts copied 16-bit text to the system's encoding, which other texts and programs expect. If that lacks a
// character, the text stays in 16-bit units, behind their mark.
void ReplaceUnits(TextRecord& r) {
    std::wstring characters;
    for (int32_t i = 0; i + 1 < r.Length(); i += 2) {
        // The low byte comes first, so 41 00 is unit 0x0041. A single byte left at the end is
        // skipped by the loop's condition.
        const uint32_t unit = uint32_t(r.Bytes()[i] | r.Bytes()[i + 1] << 8);
        // The top six bits mark the halves of a surrogate pair: 0x36 for the first, 0x37 for the
        // second. D83D followed by DE00 becomes 0x1F600. A half without its partner is kept as it
        // is.
        const bool isSecond = unit >> 10 == 0x37 && !characters.empty() && characters.back() >> 10 == 0x36;
        if (isSecond)
            characters.back() = wchar_t(0x10000 + ((uint32_t(characters.back()) & 0x3FF) << 10 | (unit & 0x3FF)));
        else
            characters += wchar_t(unit);
    }
    std::string text;
    if (WStringToStdString(characters, &text)) {
        text.assign("\xFF\xFE").append(reinterpret_cast<const char*>(r.Bytes()), size_t(r.Length()));
    }
    if (TSetText(&r, reinterpret_cast<const uint8_t*>(text.data()), int32_t(text.size()))) return;
    // The bytes are no longer bare units, so the UTF-16 font has to go as well. If setting the
    // text failed, the font stays.
    ReplaceFont(&r.style.font, TGetNonUnicodeFont(r.style.font));
}

// Draws a text that has changed, and shows its caret anew.
void ShowEdited(TextRecord& r, int32_t offset, bool redraw) {
    // Scrolling comes before drawing, so that the text is drawn in its final place.
    if (r.Is(kActiveText)) TScrollToOffset(&r, offset, false);
    if (redraw && r.laidOut) DDrawTextRecPlain(&r);
    if (r.Is(kActiveText)) TUpdateCaret(r, 1000, redraw);
}

}  // namespace

// Turns text in the system's encoding into 16-bit units, low byte first and without a mark.
std::string UnitsOfText(std::string_view text) {
    std::wstring characters;
    SystemToWString(text, &characters);
    std::string units;
    const auto add = [&units](uint32_t unit) {
        units += char(unit);
        units += char(unit >> 8);
    };
    for (const wchar_t character : characters) {
        const auto c = uint32_t(character);
        // Characters above 0xFFFF become two units: 0x1F600 less 0x10000 is 0xF600, which gives
        // D83D and DE00.
        if (c > 0xFFFF) add(0xD800 + ((c - 0x10000) >> 10));
        add(c > 0xFFFF ? 0xDC00 + (c & 0x3FF) : c);
    }
    return units;
}

// Leaves the runs as the removal made them; TDelete normalizes them after this call.
void TDeleteSelBytes(TextRecord& r) {
    if (!r.text) {
        DbgMsg(kDWarnInternal) << "no text";
        return;
    }
    RemoveSelection(r);
    Trim(r);
}

// Replaces the selection with the bytes and puts the caret behind them. The bytes must not lie in
// the record's own text, which can move or shift before they are copied. With styled set, the new
// text takes the record's current style. Callers normalize the runs afterwards.
MgErr TInsertBytes(TextRecord& r, const uint8_t* bytes, int32_t length, bool styled) {
    const bool isMarked = length >= 3 && bytes[0] == 0xFF && bytes[1] == 0xFE;
    if (isMarked && !(r.flags & kHexText) && TIsUTF16Font(r.style.font)) {  // other texts take marked units as they are
        bytes += 2;
        length -= 2;
    }
    length = std::max(length, 0);
    // Makes room first: if that fails, the text and its selection stay as they are.
    const int64_t newLength = int64_t{r.Length()} - (r.selEnd - r.selStart) + length;
    // The margin keeps the size within 32 bits even with the count and the extra 4096 bytes added.
    if (newLength > INT32_MAX - 8192) return kErrNoMemory;
    const int64_t needed = kCount + newLength;
    if (DSGetHandleSize(TextHandle(r)) < needed)
        if (MgErr err = DSSetHandleSize(TextHandle(r), size_t(needed + (r.Is(kGrowsInSteps) ? 4096 : 0)))) return err;
    RemoveSelection(r);
    const int32_t oldLength = r.Length(), at = r.selStart;
    // Fetched after the resize, since a handle's block may have moved.
    uint8_t* const text = (*r.text)->str;
    memmove(text + at + length, text + at, size_t(oldLength - at));
    if (length) memcpy(text + at, bytes, size_t(length));
    (*r.text)->cnt = oldLength + length;
    Trim(r);
    TNoteChange(r, at, 0, length);

    // Runs of the selected text may now all begin at one place: the first of them is for the new text.
    bool isBehind = false;
    // A run starting exactly at the insertion stays if it has the current style, and so takes in
    // the new text. Once one run has moved, all later ones move too. Inserting 4 bytes at 5 turns
    // starts 0, 5, 5 into 0, 5, 9 when just the first run at 5 matches.
    for (FontRun& run : r.runs) {
        isBehind = isBehind || run.start > at || (run.start == at && !run.SameStyle(r.style));
        if (isBehind) run.start += length;
    }
    // An insertion at the very beginning may have moved the first run, but the runs must cover the
    // text from offset 0.
    if (!r.runs.empty()) r.runs.front().start = 0;
    if (styled && !r.runs.empty() && length && !RunAt(r, at).SameStyle(r.style)) {
        const FontRun style = r.style;
        // Splitting at both ends confines the change of style to the inserted bytes.
        SplitRuns(r, at);
        SplitRuns(r, at + length);
        for (FontRun& run : r.runs) {
            if (run.start != at) continue;
            ReplaceFont(&run.font, TRetainFont(style.font));
            run.color = style.color;
        }
    }
    r.selStart = r.selEnd = at + length;
    return kErrNone;
}

void TInsert(TextRecord* text, const uint8_t* bytes, int32_t length) {
    gTextErr = 0;
    if (!GivenText(text)) return;
    TInsertBytes(*text, bytes, length, true);
    TNormalizeRuns(*text);
    text->ForgetColumn();
    text->Set(kHalfByte | kWordDrag, false);
}
void TDelete(TextRecord* text) {
    if (!GivenText(text)) return;
    TDeleteSelBytes(*text);
    TNormalizeRuns(*text);
    TSyncCurRun(*text);
}

void TCopy(TextRecord* text, TextRecord* to) {
    gTextErr = 0;
    // Copying a text to itself is refused, because the target is emptied before the source is
    // read.
    if (!GivenText(text) || !to || to == text) return;
    TextRecord &r = *text, &copy = *to;
    const int32_t start = std::clamp(r.selStart, 0, r.Length()), end = std::clamp(r.selEnd, start, r.Length());
    TSetText(to, nullptr, 0);
    ReplaceFont(&copy.style.font, TRetainFont(r.style.font));
    copy.style.color = r.style.color;
    // A password's characters are not copied; the target is left empty, with just the font and
    // colour.
    if (r.flags & kPasswordText || TSetText(to, r.Bytes() + start, end - start)) return;
    // Starts are counted from the selection, and earlier runs collapse to 0. For a selection from
    // 10 to 20, runs at 0, 8, 15 and 30 become 0, 0, 5 and 20; TNormalizeRuns then deals with
    // doubles and runs past the end.
    for (const FontRun& run : r.runs)
        copy.runs.push_back({std::max(run.start - start, 0), TRetainFont(run.font), run.color});
    copy.selStart = copy.selEnd = copy.Length();
    TNormalizeRuns(copy);
    TSyncCurRun(copy);
    // Text displayed in hexadecimal is copied as the digits on the screen, not as its raw bytes.
    if (r.flags & kHexText) ReplaceWithShownForm(copy);
    if (copy.runs.empty() && TIsUTF16Font(copy.style.font)) ReplaceUnits(copy);
}

void TCut(TextRecord* text, TextRecord* to, bool redraw) {
    gTextErr = 0;
    if (!GivenText(text)) return;
    // Without a target this is a plain deletion.
    if (to) TCopy(text, to);
    THideCaret(*text, redraw);
    TDelete(text);
    text->ForgetColumn();
    text->Set(kHalfByte | kWordDrag, false);
    ShowEdited(*text, text->selEnd, redraw);
}

void TPaste(TextRecord* from, TextRecord* text, bool redraw, bool keepStyles, bool firstLineOnly) {
    gTextErr = 0;
    if (!GivenText(text) || !GivenText(from)) return;
    TextRecord& r = *text;
    THideCaret(r, redraw);
    r.ForgetColumn();
    r.Set(kWordDrag, false);
    if (r.flags & kHexText) {
        PasteHex(*from, r);
    } else {
        int32_t length = from->Length();
        // Setting the length to the place of the first line end also stops the loop.
        if (firstLineOnly)
            for (int32_t i = 0; i < length; i = NextChar(*from, i))
                if (IsLineEndAt(*from, i)) length = i;
        const int32_t at = r.selStart;
        const FontRun oldStyle = r.style;
        std::string bytes(reinterpret_cast<const char*>(from->Bytes()), size_t(length));  // both may be the same text
        const bool hasUnits = TIsUTF16Font(from->style.font) || bytes.starts_with("\xFF\xFE");
        // Text without runs in the system's encoding is converted for a UTF-16 target. It then
        // takes the target's style, as its own font is for another encoding.
        if (from->runs.empty() && !hasUnits && TIsUTF16Font(r.style.font)) {
            bytes = UnitsOfText(bytes);
            length = int32_t(bytes.size());
            keepStyles = false;
        }
        if (!TInsertBytes(r, reinterpret_cast<const uint8_t*>(bytes.data()), length, false) && keepStyles && length &&
            !(from->runs.empty() && from->style.SameStyle(oldStyle))) {
            // Gives the inserted text runs of its own, in the styles that it had.
            if (r.runs.empty()) r.runs.push_back({0, TRetainFont(r.style.font), r.style.color});
            // The pasted bytes get boundaries at both ends, so that the runs around them can be
            // kept and the ones between replaced.
            SplitRuns(r, at);
            SplitRuns(r, at + length);
            std::vector<FontRun> merged;
            const auto add = [&](int32_t start, const FontRun& run) {
                merged.push_back({start, TRetainFont(run.font), run.color});
            };
            for (const FontRun& run : r.runs)
                if (run.start < at) add(run.start, run);
            if (from->runs.empty()) add(at, from->style);
            // Source runs shift by the place of insertion: with 6 bytes pasted at 5, runs at 0 and
            // 3 begin at 5 and 8, and the old text goes on at 11. Runs behind the pasted part are
            // left out.
            for (const FontRun& run : from->runs)
                if (run.start < length) add(at + run.start, run);
            for (const FontRun& run : r.runs)
                if (run.start >= at + length) add(run.start, run);
            // The new list has retained its fonts by now, so releasing the old runs can't drop a
            // font that both lists use.
            ReleaseRuns(r);
            r.runs = std::move(merged);
        }
    }
    TNormalizeRuns(r);
    TSyncCurRun(r);
    ShowEdited(r, r.selStart, redraw);
}
