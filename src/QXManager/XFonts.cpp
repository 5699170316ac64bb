// Fonts of the X display: opening, measuring and drawing in each of the modes.
#include <X11/Xatom.h>

#include <algorithm>
#include <clocale>
#include <cstdio>
#include <cstdlib>
#include <vector>

#include "QXManager/FontsPriv.h"
#include "QXManager/Pens.h"
#include "QXManager/SmoothFonts.h"
#include "QXManager/support.h"
#include "mgcore/DebugStream.h"
#include "mgcore/Settings.h"
#include "mgcore/Strings.h"
#include "windows/Display.h"
#include "windows/Windows.h"
#include "windows/X11.h"

// Puts text on an X display by core fonts, font sets or smooth fonts. ChooseFontMode settles which
// of them, and the resolution for font names, so it must run before OpenXFont reads these globals.
// An opened font keeps its own handles, and measuring and drawing branch on those rather than on
// the mode. TextForX turns stored text into bytes for the locale, the form that the width and
// drawing functions expect. Drawing cuts long runs into pieces, skips those outside the clip, and
// sends turned text of server fonts through a bitmap.
FontMode gFontMode = FontMode::kNone;
// Goes into the resolution fields of font names. It stays at 75 when sizes count as pixels or the
// display reports no resolution.
DisplayResolution gFontResolution = {75, 75};
bool gUsePixelFontSize;

// OpenXFont fills exactly one of core, set and smooth, according to the mode, and makes no record
// when that fails. Code that finds two of them null may therefore use the third unchecked.
struct XFont {
    XFontStruct* core = nullptr;
    XFontSet set = nullptr;
    SmoothFont* smooth = nullptr;
    // The smooth font as a font set, for drawing on bitmaps; opened on demand, which takes long.
    XFontSet plain = nullptr;
    std::string name;  // the name by which it was opened, with its size, slant and weight
    // The size after the limit in OpenXFont; the plain set is opened from it later.
    int32_t size = 0;
    bool italic = false;
    int32_t weight = 0;
};

namespace {

constexpr int32_t kLargestSize = 2000;  // sizes come from files too, and the memory for drawing grows with their square

// Text beyond 1023 bytes is cut off.
std::string Format(const char* format, ...) {
    char text[1024];
    va_list arguments;
    va_start(arguments, format);
    vsnprintf(text, sizeof text, format, arguments);
    va_end(arguments);
    return text;
}

XFontSet CreateFontSet(const std::string& names) {
    char** missing = nullptr;
    int count = 0;
    XFontSet set = XCreateFontSet(gDisplay, names.c_str(), &missing, &count, nullptr);
    // The list of character sets without a font is allocated by Xlib and must be freed here. It
    // doesn't count as failure: a set that lacks some of them is still used.
    if (missing) XFreeStringList(missing);
    return set;
}

// The names go from strict to loose: first the weight is dropped, then the size, then the
// resolution, and at last the character set. The first that opens wins, so their order matters.
XFontSet OpenFixedFontSet(int32_t size, int32_t weight) {
    const auto [h, v] = gFontResolution;
    const std::string names[] = {
        Format("-*-fixed-%s-*-*-*-%d-*-%d-%d-*-*-iso8859-1", weight < 1 ? "medium" : "bold", size, h, v),
        Format("-*-fixed-*-*-*-*-%d-*-%d-%d-*-*-iso8859-1", size, h, v),
        Format("-*-fixed-*-*-*-*-*-*-%d-%d-*-*-iso8859-1", h, v),
        "-*-fixed-*-*-*-*-*-*-*-*-*-*-iso8859-1",
        "fixed",
        "-*-fixed-*-*-*-*-*-*-*-*-*-*-*-*",
    };
    for (const std::string& name : names)
        if (XFontSet set = CreateFontSet(name)) return set;
    return nullptr;
}

// Cuts out the fields from `first` to `last`, counted from 1, each with the dash before it.
std::string Fields(const std::string& name, int first, int last) {
    size_t begin = std::string::npos;
    int field = 0;
    for (size_t i = 0; i < name.size(); i++) {
        if (name[i] != '-') continue;
        field++;
        if (field == first) begin = i;
        // The dash of the field after the last one ends the piece: fields 1 to 2 of "-a-b-c" give
        // "-a-b".
        if (field == last + 1) return begin == std::string::npos ? "" : name.substr(begin, i - begin);
    }
    // The wanted fields reach the end of the name, or the name has too few dashes and the result
    // is empty.
    return begin == std::string::npos ? "" : name.substr(begin);
}

XFontSet OpenFontSet(const std::string& name, int32_t size, int32_t weight) {
    if (name != "fixed") {
        // The second name asks by point size, in tenths, and leaves pixels and resolution open.
        // With size 12 and the pattern for times it is "-*-times-medium-r-*--*-120-*-*-*-*-*-*".
        return CreateFontSet(Fields(name, 1, 14) + ", " + Fields(name, 1, 5) + "--*-" + std::to_string(size * 10) +
                             "-*-*-*-*" + Fields(name, 13, 14));
    }
    if (XFontSet set = OpenFixedFontSet(size, weight)) return set;
    const char* const lang = getenv("LANG");
    fprintf(stderr, "Unable to load fallback font for current locale %s;\nReverting to C locale.\n", lang ? lang : "");
    // The message above must come first, as lang points into the environment. The variable must be
    // gone before setlocale, which reads the environment again for an empty name. Another try
    // makes sense because the locale decides which character sets a font set needs.
    unsetenv("LANG");
    setlocale(LC_CTYPE, "");
    return OpenFixedFontSet(size, weight);
}

// The size lands in the field for pixels: times at 12, upright, weight 0 and 75 dots gives
// "-*-times-medium-r-*-*-12-*-75-75-*-*-*-*". A name that starts with a star brings its own
// foundry field, so none is put before it.
std::string Pattern(const std::string& name, int32_t size, bool italic, int32_t weight, const char* width = "*") {
    return Format("-%s%s-%s-%c-%s-*-%d-*-%d-%d-*-*-*-*", name[0] == '*' ? "" : "*-", name.c_str(),
                  weight < 1 ? "medium" : "bold", italic ? 'i' : 'r', width, size, gFontResolution.h,
                  gFontResolution.v);
}

XFontStruct* OpenCoreFont(const std::string& name, int32_t size, bool italic, int32_t weight) {
    // Other names are complete already, so the server gets them unchanged and size, slant and
    // weight have no effect.
    const bool hasPattern = name != "fixed" && name[0] != '-';
    if (hasPattern)
        for (const char* const width : {"normal", "*"})  // a family may have narrow fonts, which would come first
            if (XFontStruct* font = XLoadQueryFont(gDisplay, Pattern(name, size, italic, weight, width).c_str()))
                return font;
    if (XFontStruct* font = XLoadQueryFont(gDisplay, name.c_str())) return font;
    // Tries up to four smaller sizes, the nearest first: for 12 these are 11, 10, 9 and 8. Sizes
    // below 1 are never asked for.
    for (int32_t smaller = size - 1; hasPattern && smaller >= size - 4 && smaller > 0; smaller--)
        if (XFontStruct* font = XLoadQueryFont(gDisplay, Pattern(name, smaller, italic, weight).c_str())) return font;
    return nullptr;
}

// Replaces bytes that are no character in the locale's encoding. X would end the text there.
std::string ReplaceBadUTF8(std::string text) {
    for (size_t i = 0; i < text.size();) {
        const size_t length = MBCharLength(text.data() + i, text.size() - i);
        // In UTF-8 a character of one byte is below 0x80, so a single byte with the high bit set
        // belongs to no character.
        if (length == 1 && text[i] & 0x80) {
            text.replace(i, 1, "\xEF\xBF\xBD");
            // Steps over the three bytes of U+FFFD just put in, so that they aren't examined
            // again.
            i += 3;
        } else {
            i += length;
        }
    }
    return text;
}

// Outside UTF-8 a character below 0x100 becomes the byte of that value, and others become a
// question mark. In UTF-8, U+00E9 becomes C3 A9. TextForX passes nothing above 0x10FFFF, so four
// bytes are enough.
void AppendCharacter(std::string& text, uint32_t c) {
    if (!IsLocaleUTF8()) {
        text += c < 0x100 ? char(c) : '?';
    } else if (c < 0x80) {
        text += char(c);
    } else if (c < 0x800) {
        text += char(0xC0 | c >> 6);
        text += char(0x80 | (c & 0x3F));
    } else if (c < 0x10000) {
        text += char(0xE0 | c >> 12);
        text += char(0x80 | (c >> 6 & 0x3F));
        text += char(0x80 | (c & 0x3F));
    } else {
        text += char(0xF0 | c >> 18);
        text += char(0x80 | (c >> 12 & 0x3F));
        text += char(0x80 | (c >> 6 & 0x3F));
        text += char(0x80 | (c & 0x3F));
    }
}

// TextForX shows these as spaces; other control characters pass through.
bool IsControl(uint32_t c) {
    return c == 0 || c == 9 || c == 10 || c == 13;
}

// Draws turned text with a font of the server, which can draw level lines only: the text is drawn on a bitmap, whose
// bits are turned and then painted.
template <class Draw>
void DrawTurned(int x, int y, int width, int ascent, int descent, _XGC* gc, TextTurn turn, Draw draw) {
    const int height = ascent + descent;
    // X refuses pixmaps without area, and its coordinates have 16 bits with a sign.
    if (width < 1 || height < 1 || width > INT16_MAX || height > INT16_MAX) return;
    const Pixmap level = XCreatePixmap(gDisplay, gPort.drawable, unsigned(width), unsigned(height), 1);
    _XGC* const bits = XCreateGC(gDisplay, level, 0, nullptr);
    XSetForeground(gDisplay, bits, 0);
    // A new pixmap has undefined contents, so it must be cleared or stray bits would be painted
    // with the text.
    XFillRectangle(gDisplay, level, bits, 0, 0, unsigned(width), unsigned(height));
    XSetForeground(gDisplay, bits, 1);
    draw(level, bits, 0, ascent);
    // The image is a copy in this process, so the pixmap and its context can go before the bits
    // are read.
    XImage* const image = XGetImage(gDisplay, level, 0, 0, unsigned(width), unsigned(height), 1, XYPixmap);
    XFreeGC(gDisplay, bits);
    XFreePixmap(gDisplay, level);
    if (!image) return;

    // Turning swaps the sides: there are `width` rows of `height` bits, each filled up to whole
    // bytes. A height of 13 takes 2 bytes per row.
    const int rowBytes = (height + 7) / 8;
    std::string rows(size_t(rowBytes) * size_t(width), '\0');
    for (int v = 0; v < height; v++) {
        for (int h = 0; h < width; h++) {
            if (!XGetPixel(image, h, v)) continue;
            // In a text of 20 by 10, the top left pixel goes to column 9 of row 0 when turned
            // downwards, and to column 0 of row 19 when turned upwards.
            const int toH = turn == TextTurn::kDownwards ? height - 1 - v : v;
            const int toV = turn == TextTurn::kDownwards ? h : width - 1 - h;
            // XCreateBitmapFromData expects the leftmost pixel in the lowest bit.
            rows[size_t(toV * rowBytes + toH / 8)] |= char(1 << toH % 8);
        }
    }
    XDestroyImage(image);
    const Pixmap turned =
        XCreateBitmapFromData(gDisplay, gPort.drawable, rows.data(), unsigned(height), unsigned(width));
    // Puts the baseline at x. Downwards the descent lies to its left, upwards the ascent does.
    const int left = turn == TextTurn::kDownwards ? x - descent : x - ascent;
    const int top = turn == TextTurn::kDownwards ? y : y - width;
    XGCValues values = {};
    XGetGCValues(gDisplay, gc, GCForeground, &values);
    // Stippled filling paints only where a bit is set and leaves the background alone. The stipple
    // repeats from its origin, which must therefore be the corner of the rectangle.
    values.fill_style = FillStippled;
    values.stipple = turned;
    values.ts_x_origin = left;
    values.ts_y_origin = top;
    values.graphics_exposures = 0;
    _XGC* const painter = XCreateGC(
        gDisplay, gPort.drawable,
        GCForeground | GCFillStyle | GCStipple | GCTileStipXOrigin | GCTileStipYOrigin | GCGraphicsExposures, &values);
    // A new context has no clip, so this one needs it before painting.
    DSetGCClip(painter);
    XFillRectangle(gDisplay, gPort.drawable, painter, left, top, unsigned(height), unsigned(width));
    XFreeGC(gDisplay, painter);
    XFreePixmap(gDisplay, turned);
}

}  // namespace

// False when this machine has no smooth fonts, or no file can be opened.
static bool HasSmoothFonts() {
    if (!LoadSmoothFonts()) return false;
    SmoothFont* const any = OpenSmoothFont("sans", 10, false, 0);
    if (any) CloseSmoothFont(any);
    return any;
}

// Starts from core fonts and moves up only as far as locale and display permit. Without a display
// the mode is kNone, and OpenXFont then opens nothing.
void ChooseFontMode() {
    gFontMode = gDisplay ? FontMode::kCore : FontMode::kNone;
    gFontResolution = {75, 75};
    gUsePixelFontSize = GetSetting("usePixelFontSize") != 0;
    if (!gDisplay) return;
    Point dots = {};
    if (!gUsePixelFontSize) WGetScreenResolution(&dots);
    if (dots.v > 0 && dots.h > 0) gFontResolution = {dots.h, dots.v};  // some displays don't tell their size
    if (!UsesFontSets()) return;
    gFontMode = FontMode::kFontSet;
    // Shallower displays, and those with redLow set, stay with font sets.
    if (gVisualFormat.depth < 24 || gVisualFormat.redLow) return;
    if (!GetSetting("UseXftFonts")) {
        // Looks for the fonts that every display used to have. Without them, smooth fonts are better than boxes.
        XFontSet probe =
            CreateFontSet("-*-Helvetica-medium-r-*-*-9-*-75-75-*-*-*-*, -*-Helvetica-medium-r-*--*-90-*-*-*-*-*-*");
        // The probe only answers whether such fonts exist; it is freed and font sets remain the
        // mode.
        if (probe) return XFreeFontSet(gDisplay, probe);
    }
    if (HasSmoothFonts()) {
        gFontMode = FontMode::kSmooth;
    } else {
        // This changes the locale of the process and the answer of IsLocaleUTF8, on which TextForX
        // depends, so text must be converted after it.
        LeaveUTF8Locale();  // font sets cannot show UTF-8
    }
}

// Returns null for an empty name, without a mode, or when nothing opens. The caller owns the
// result and gives it to CloseXFont.
XFont* OpenXFont(const std::string& name, int32_t size, bool italic, int32_t weight) {
    if (name.empty() || gFontMode == FontMode::kNone) return nullptr;
    size = std::min(size, kLargestSize);
    XFont font;
    font.name = name;
    font.size = size;
    font.italic = italic;
    font.weight = weight;
    if (gFontMode == FontMode::kSmooth) {
        font.smooth = OpenSmoothFont(name, size, italic, weight);
    } else if (gFontMode == FontMode::kFontSet) {
        const bool asItIs = name == "fixed" || name[0] == '-';
        font.set = OpenFontSet(asItIs ? name : Pattern(name, size, italic, weight), size, weight);
    } else {
        font.core = OpenCoreFont(name, size, italic, weight);
    }
    // The handles pass to the copy on the heap, as XFont has no destructor that would close them
    // here.
    return font.core || font.set || font.smooth ? new XFont(font) : nullptr;
}

void CloseXFont(XFont* font) {
    if (!font) return;
    // Handles of the server can be freed only through a display; the smooth font and the record go
    // in any case.
    if (gDisplay) {
        if (font->core) XFreeFont(gDisplay, font->core);
        for (const XFontSet set : {font->set, font->plain})
            if (set) XFreeFontSet(gDisplay, set);
    }
    if (font->smooth) CloseSmoothFont(font->smooth);
    delete font;
}

// Without a font the values are estimated from the size: 12 gives an ascent of 12 and a descent of
// 3. Only smooth fonts report marks.
void GetXFontMetrics(XFont* font, int32_t size, int32_t* ascent, int32_t* descent, int32_t* marks) {
    *ascent = *descent = *marks = 0;
    if (!font) {
        *ascent = size;
        *descent = size / 4;
    } else if (font->smooth) {
        GetSmoothMetrics(*font->smooth, ascent, descent, marks);
    } else if (font->core) {
        *ascent = font->core->ascent;
        *descent = font->core->descent;
    } else {
        XFontStruct** fonts = nullptr;
        char** names = nullptr;
        // Both arrays belong to the font set and must not be freed.
        const int count = XFontsOfFontSet(font->set, &fonts, &names);
        if (count < 0) {
            DbgMsg(kDWarn) << "XFontsOfFontSet returned a negative value! (" << count << " = "
                           << DbgFmtNum("0x%08x", uint32_t(count)) << ")";
        }
        // One line may mix the fonts of a set, so the largest extents count. With no fonts, or a
        // negative count, the values stay 0.
        for (int i = 0; i < count; i++) {
            *ascent = std::max(*ascent, fonts[i]->ascent);
            *descent = std::max(*descent, fonts[i]->descent);
        }
    }
}

std::string GetXFontFamily(XFont* font) {
    if (!font) return {};
    if (font->smooth) return SmoothFontFamily(*font->smooth);
    // Lets one path serve both cases: it points to the core font, or is redirected to the fonts of
    // the set, of which the first is asked.
    XFontStruct** fonts = &font->core;
    char** names;
    if (!font->core && XFontsOfFontSet(font->set, &fonts, &names) < 1) return {};
    unsigned long atom;
    if (!XGetFontProperty(*fonts, XA_FAMILY_NAME, &atom)) return {};
    char* const text = XGetAtomName(gDisplay, atom);
    const std::string name = text ? text : "";
    if (text) XFree(text);
    return name;
}

std::string TextForX(const FontEntry& entry, const uint8_t* text, int32_t length) {
    std::string shown;
    if (length < 1) return shown;
    if (entry.flags & kUTF16Text16) {
        // The length is in bytes, and an odd one at the end is ignored.
        for (int32_t i = 0; i + 1 < length; i += 2) {
            const auto unit = [&](int32_t at) { return uint32_t(text[at] | text[at + 1] << 8); };
            uint32_t c = unit(i);
            // Joins two halves into one character: D83D and DE00 give 0x10000 + 0xF600 = 0x1F600.
            // The second half is checked to lie within the text before it is read.
            if (c >= 0xD800 && c < 0xDC00 && i + 3 < length && unit(i + 2) >> 10 == 0x37) {
                i += 2;
                c = 0x10000 + ((c & 0x3FF) << 10 | (unit(i) & 0x3FF));
            } else if (c >> 11 == 0x1B) {
                c = 0xFFFD;  // one half of a character alone
            }
            AppendCharacter(shown, IsControl(c) ? ' ' : c);
        }
        return shown;
    }
    shown.assign(reinterpret_cast<const char*>(text), size_t(length));
    for (char& c : shown)
        if (IsControl(uint8_t(c))) c = ' ';
    return gFontMode == FontMode::kSmooth && IsLocaleUTF8() ? ReplaceBadUTF8(std::move(shown)) : shown;
}

int32_t XTextRunWidth(const FontEntry& entry, const std::string& text) {
    const XFont* font = entry.xFont;
    const int length = int(text.size());
    // Without a font each byte counts as three fifths of the size, rounded up: 8 for size 12. The
    // product is formed in 64 bits and held at the largest int32_t.
    if (!font) return int32_t(std::min<int64_t>(int64_t{length} * ((entry.size * 3 + 4) / 5), INT32_MAX));
    if (font->core) return XTextWidth(font->core, text.data(), length);
    if (font->set) return XmbTextEscapement(font->set, text.data(), length);
    return SmoothTextWidth(*font->smooth, text);
}

bool StartOfPiece(int32_t x, int32_t y, int64_t along, int32_t width, int32_t height, TextTurn turn, Point32* at) {
    const Rect seen = DMapRectToOS(&gPort.clip);
    const bool isLevel = turn == TextTurn::kNone;
    const int64_t start = turn == TextTurn::kUpwards ? int64_t{y} - along : (isLevel ? x : y) + along;
    // Upwards a piece ends above its start, so its low end is the start less the width: with y
    // 100, along 30 and width 20 it covers 50 to 70.
    const int64_t first = turn == TextTurn::kUpwards ? start - width : start;
    const int32_t low = isLevel ? seen.left : seen.top, high = isLevel ? seen.right : seen.bottom;
    // Letters may lean out of their place.
    if (first > high + int64_t{height} || first + width < low - int64_t{height}) return false;
    *at = isLevel ? Point32{y, int32_t(start)} : Point32{int32_t(start), x};
    return true;
}

void TXDrawTextRun(const FontEntry& entry, int32_t x, int32_t y, const std::string& text, TextTurn turn) {
    XFont* const font = entry.xFont;
    _XGC* const gc = CurrentPenGC();
    if (!font || !gc || text.empty()) return;
    // Ports of another depth, such as bitmaps, go on to the plain font set below.
    if (font->smooth && gPort.depth == gVisualFormat.depth) {
        return DrawSmoothText(*font->smooth, gc, x, y, text, turn);
    }
    if (font->smooth && !font->plain) {  // smooth edges need the display's own colours
        // Asks for the family that the smooth font really has, which may differ from the name it
        // was opened by. The set is kept in the font, so later calls don't open it again.
        font->plain = OpenFontSet(Pattern(GetXFontFamily(font), font->size, font->italic, font->weight), font->size,
                                  font->weight);
        if (!font->plain) font->plain = OpenFixedFontSet(font->size, font->weight);
        if (!font->plain) return;
    }
    const XFontSet set = font->smooth ? font->plain : font->set;
    // Draws pieces that fit in a request and in X's coordinates.
    const int height = std::max(entry.ascent + entry.descent, 1);
    // Taller letters are wider too, so pieces get shorter: 500 bytes at height 16, and never under
    // 4 or over 1000.
    const size_t most = size_t(std::clamp(8000 / height, 4, 1000));
    int64_t along = 0;
    for (size_t start = 0; start < text.size();) {
        size_t end = start;
        // Adds whole characters, so a piece may pass the limit by the rest of its last one but
        // never splits it.
        while (end < text.size() && end - start < most)
            end += font->core ? 1 : MBCharLength(text.data() + end, text.size() - end);
        const char* const bytes = text.data() + start;
        const int length = int(end - start);
        start = end;
        const int width = font->core ? XTextWidth(font->core, bytes, length) : XmbTextEscapement(set, bytes, length);
        Point32 at;
        const bool isSeen = StartOfPiece(x, y, along, width, height, turn, &at);
        // Must come before the skip, or the pieces after a hidden one would move.
        along += width;
        if (!isSeen) continue;
        const auto draw = [&](unsigned long drawable, _XGC* with, int atX, int atY) {
            if (font->core) {
                // XDrawString takes the font from the context, whereas XmbDrawString gets the set
                // as an argument.
                XSetFont(gDisplay, with, font->core->fid);
                XDrawString(gDisplay, drawable, with, atX, atY, bytes, length);
            } else {
                XmbDrawString(gDisplay, drawable, set, with, atX, atY, bytes, length);
            }
        };
        if (turn == TextTurn::kNone) {
            draw(gPort.drawable, gc, at.h, at.v);
        } else {
            DrawTurned(at.h, at.v, width, entry.ascent, entry.descent, gc, turn, draw);
        }
    }
}

// Lists the names of the display's fonts, in the form of the X server's names.
std::vector<std::string> ListXFonts() {
    std::vector<std::string> found;
    if (gFontMode == FontMode::kNone) return found;
    if (gFontMode == FontMode::kSmooth) return ListSmoothFonts();
    // A full list may have been cut short, so the limit grows until fewer names come back than
    // were asked for. Only that last list is kept, which avoids duplicates from the earlier ones.
    for (int most = 5000;; most += 5000) {
        int count = 0;
        char** names = XListFonts(gDisplay, "-*-*-*-*-*-*-*-*-*-*-*-*-*-*", most, &count);
        if (count < most) {
            for (int i = 0; i < count; i++)
                if (names[i][0] != '-' || names[i][1] != '-') found.emplace_back(names[i]);
        }
        if (names) XFreeFontNames(names);
        if (count < most) return found;
    }
}
