// Measures texts, and finds where their characters begin.
#include <algorithm>
#include <cstring>

#include "QXManager/FontsPriv.h"
#include "QXManager/support.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/Strings.h"

namespace {

// The sum is raised to 3 when it is smaller, so an entry with ascent 1 and descent 0 still gets a
// height of 3.
int32_t Height(const FontEntry& entry) {
    return std::max(entry.ascent + entry.descent, 3);
}

// Size of one half of the width table. The first half holds the widths of characters that others
// follow, the second the widths at the end of a text. Multi-byte fonts have entries just for the
// bytes below 0x80, as higher bytes can be parts of characters.
size_t CountOfWidths(const FontEntry& entry) {
    return entry.flags & kMultiByteFont ? 128 : 256;
}
// Whether the entry's table has the widths of all these bytes.
bool KnowsWidths(const FontEntry& entry, const uint8_t* text, int32_t length) {
    if (!(entry.flags & kHasWidths)) return false;
    if (!(entry.flags & kMultiByteFont)) return true;
    // Collects the bits of all bytes, so one byte from 0x80 up shows in the result: 0x41 | 0xC3 is
    // 0xC3, and the table, which ends at 0x7F, must not be used.
    uint8_t all = 0;
    for (int32_t i = 0; i < length; i++) all |= text[i];
    return all < 0x80;
}

// UTF-16 text has its low byte first: 0x00 0x30 gives 0x3000. Two bytes must be readable for such
// fonts.
uint32_t Unit(const uint8_t* text, int32_t font) {
    return TIsUTF16Font(font) ? uint32_t(text[0] | text[1] << 8) : text[0];
}

}  // namespace

// Fills in what TMeasureText needs to work without asking X. Every early return leaves the entry
// with no table and no kHasWidths, so such texts are measured by X each time.
void ComputeWidthCache(FontEntry& entry) {
    entry.flags = gFontMode == FontMode::kFontSet || gFontMode == FontMode::kSmooth ? kMultiByteFont : 0;
    entry.fixedWidth = 0;
    entry.widths.reset();
    if (entry.size < 1 || entry.style & (kScaledFont | kNotKept)) return;
    const size_t count = CountOfWidths(entry);
    auto widths = std::make_unique<uint8_t[]>(2 * count);
    const int32_t blank = XTextRunWidth(entry, " ");
    for (size_t c = 0; c < count; c++) {
        const auto byte = uint8_t(c);
        const std::string letter = TextForX(entry, &byte, 1);
        // A character in the middle of a text is measured with a blank behind it: 14 pixels
        // together less 5 for the blank make 9. At the end it may take another width, so it is
        // measured alone too.
        const int32_t width = XTextRunWidth(entry, letter + ' ') - blank, atEnd = XTextRunWidth(entry, letter);
        // The table holds bytes, so a single width outside 0 to 255 gives up the whole table.
        if (std::min(width, atEnd) < 0 || std::max(width, atEnd) > 255) return;
        widths[c] = uint8_t(width);
        widths[count + c] = uint8_t(atEnd);
    }
    // Adding up single widths works only if pairs do not influence each other. If W is 15 and i is
    // 5, but both together take 19, the table would measure too much.
    if (XTextRunWidth(entry, "Wi") != widths['W'] + widths[count + 'i']) return;  // letters move closer to some others
    widths['\t'] = widths[' '];
    widths[count + '\t'] = widths[count + ' '];
    // A fixed width is multiplied by the number of bytes, so it is not used with the 128 entries
    // of multi-byte fonts, where a character may have several.
    if (std::all_of(widths.get(), widths.get() + count, [&](uint8_t w) { return w == widths[0]; }) && count == 256) {
        entry.fixedWidth = widths[0];
        return;
    }
    // Set together with the table, because KnowsWidths takes this flag as the promise that the
    // table is there.
    entry.flags |= kHasWidths;
    entry.widths = std::move(widths);
}

// An unknown font gives a size of zero; an empty text still gets the height of its font.
void TMeasureText(const uint8_t* text, int32_t length, int32_t font, Point32* size) {
    gTextErr = 0;
    const FontEntry* const entry = FindFont(font);
    *size = {};
    if (!entry) return;
    size->v = Height(*entry);
    if (length < 1) return;
    int64_t width = 0;
    if (entry->flags & kUTF16Text16) {
        width = XTextRunWidth(*entry, TextForX(*entry, text, length));
    } else if (entry->fixedWidth) {
        // Multiplied in 64 bits: 300,000,000 bytes of 10 pixels would not fit into 32. The result
        // is cut to INT32_MAX below.
        width = int64_t{length} * entry->fixedWidth;
    } else if (KnowsWidths(*entry, text, length)) {
        const uint8_t* const widths = entry->widths.get();
        for (int32_t i = 0; i < length - 1; i++) width += widths[text[i]];
        // The last byte takes its width from the second half of the table. A text of one byte uses
        // only this.
        width += widths[CountOfWidths(*entry) + text[length - 1]];
    } else {
        width = XTextRunWidth(*entry, TextForX(*entry, text, length));
    }
    size->h = int32_t(std::min<int64_t>(width, INT32_MAX));
}
void TTextSize(const uint8_t* text, int32_t length, int32_t font, Point* size) {
    Point32 wide;
    TMeasureText(text, length, font, &wide);
    Point32ToPoint(&wide, size);
}
void TFontSampleWidths(int32_t font, int32_t* height, int32_t* width, int32_t* width2) {
    const auto measure = [&](const char* sample) {
        Point32 size;
        TMeasureText(reinterpret_cast<const uint8_t*>(sample), int32_t(strlen(sample)), font, &size);
        return size;
    };
    // The wide letters m and w are left out here and measured in the second sample. Both results
    // are widths of whole samples, not averages.
    const Point32 size = measure("abcdefghijklnopqrstuvxyzIJ0123456789,.;-");
    *height = size.v;
    *width = size.h;
    *width2 = measure("mwABCDEFGHKLMNOPQRSTUVWXYZ+").h;
}
// Rounded down: ascent 12 and descent 3 give 1, and sums below 10 give 0.
int32_t TFontMargin(int32_t font) {
    const FontEntry* const entry = FindFont(font);
    return entry ? (entry->ascent + entry->descent) / 10 : 0;
}

bool TIsBlankChar(const uint8_t* text, int32_t font) {
    const uint32_t c = Unit(text, font);
    // 0x3000 is the wide blank of East Asian texts; a single byte can't reach it, so it matters
    // for UTF-16 only.
    return c == ' ' || c == '\t' || c == 0x3000;
}
bool TIsBreakChar(const uint8_t* text, int32_t font) {
    const uint32_t c = Unit(text, font);
    // strchr would find the closing zero of the list, and looks at the low byte only: without the
    // tests, 0 and 0x012B, whose low byte is '+', would pass.
    return c && c < 0x80 && strchr("+,-/:\\", int(c));
}
bool TIsCR(const uint8_t* text, int32_t font) {
    return Unit(text, font) == '\r';
}
bool TIsLF(const uint8_t* text, int32_t font) {
    return Unit(text, font) == '\n';
}
bool TIsLineEnd(const uint8_t* text, int32_t font) {
    return TIsCR(text, font) || TIsLF(text, font);
}

// Gives the offset of the next character, at most length.
int32_t TCharToByteOffset(const uint8_t* text, int32_t length, int32_t offset, int32_t font) {
    if (offset >= length) return length;
    // An odd offset goes to the end of its own unit: both 4 and 5 give 6.
    if (TIsUTF16Font(font)) return std::min(offset + 2 - (offset & 1), length);
    if (TIsValidFont(font) && !TIsFontSetFont(font)) return offset + 1;
    const size_t left = size_t(length - offset);
    return offset + int32_t(std::min(MBCharLength(reinterpret_cast<const char*>(text + offset), left), left));
}
int32_t TPrevChar(const uint8_t* text, int32_t offset, int32_t font) {
    if (offset < 0) DbgMsg(kDWarnInternal) << "negative index into string in TPrevChar";
    if (offset <= 0) return 0;
    // Back to the start of a unit: both 5 and 6 give 4.
    if (TIsUTF16Font(font)) return offset & 1 ? offset - 1 : offset - 2;
    if (!TIsFontSetFont(font)) return offset - 1;
    // Starts at a place where a character begins. UTF-8 text is searched from a few bytes before; in other encodings
    // only the start of a line is certain.
    int32_t start = std::max(offset - 7, 0) & ~7;
    if (!IsLocaleUTF8())
        for (start = offset - 1; start > 0 && text[start - 1] != '\n' && text[start - 1] != '\r';) start--;
    for (;;) {
        // Goes forward until the next character would reach the offset. With offset as the length,
        // nothing behind it is read.
        const int32_t next = TCharToByteOffset(text, offset, start, font);
        if (next >= offset) return start;
        start = next;
    }
}

// Makes the text that is shown instead of the real one, in new memory. Null means that no flag
// asks for it, that the length is negative or that there is no memory; *length changes only on
// success. With both flags, kPassword wins.
uint8_t* TXPassWordStr(uint32_t textFlags, const uint8_t* text, int32_t* length, int32_t font) {
    constexpr uint32_t kPassword = 0x20000, kHex = 0x40000;
    if (!(textFlags & (kPassword | kHex))) return nullptr;
    if (*length < 0) {
        DbgMsg(kDAbort) << "negative tLen";
        return nullptr;
    }
    if (!TIsValidFont(font)) {
        DbgMsg(kDWarnInternal) << "Bogus font in TXPassWordStr";
        font = gStandardFonts.application;
    }
    const int32_t count = *length;
    const size_t unit = TIsUTF16Font(font) ? 2 : 1;
    // Stars need no more room than the text. In hex, two bytes become four digits and a blank: 4
    // bytes make 10 characters, with room for 11, and twice that in UTF-16.
    const size_t room = textFlags & kPassword ? size_t(count) + 2 : (size_t(count) * 5 / 2 + 1) * unit;
    uint8_t* const shown = room <= INT32_MAX ? DSNewPClr(room) : nullptr;
    if (!shown) return nullptr;
    size_t done = 0;
    const auto put = [&](uint8_t c) {
        shown[done] = c;  // the high byte is 0 already
        done += unit;
    };
    if (textFlags & kPassword) {
        // Half a unit at the end of UTF-16 text is left out, so nothing is read behind the text.
        for (int32_t i = 0; i + int32_t(unit) <= count;) {
            const uint8_t* const c = text ? text + i : nullptr;
            // Line ends stay, so that the stars fall into the same lines. A character of several
            // bytes gives one star.
            put(c && TIsLineEnd(c, font) ? *c : '*');
            // Goes on by at least one unit, also without a text, so the loop ends and the room
            // suffices.
            i = std::max(c ? TCharToByteOffset(text, count, i, font) : 0, i + int32_t(unit));
        }
    } else {
        for (int32_t i = 0; text && i < count; i++) {
            put(uint8_t(HexChar(text[i] >> 4)));
            put(uint8_t(HexChar(text[i])));
            if (i & 1 && i < count) put(' ');
        }
    }
    *length = int32_t(done);
    return shown;
}
