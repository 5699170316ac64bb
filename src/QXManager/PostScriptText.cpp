// Texts on pages. They are laid out as on the screen, and each piece is stretched to the width that it has there. The
// printer's fonts have the characters of Latin 1 and Windows. A piece with others is drawn as an image, in letters that
// are larger than on the screen.
#include <algorithm>
#include <cctype>
#include <cstring>
#include <iterator>

#include "QXManager/Colors.h"
#include "QXManager/DrawProcs.h"
#include "QXManager/FontsPriv.h"
#include "QXManager/ImagePort.h"
#include "QXManager/ImagesPriv.h"
#include "QXManager/Pens.h"
#include "QXManager/PostScriptPriv.h"
#include "QXManager/TextRecord.h"
#include "QXManager/support.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/StringUtils.h"
#include "windows/Windows.h"

namespace {

struct FontFamily {
    const char* name;
    const char* suffixes[4];  // for plain, bold, italic and both
    bool ownCharacters = false;
};
constexpr FontFamily kFamilies[] = {
    {"Helvetica", {"", "-Bold", "-Oblique", "-BoldOblique"}},
    {"Times", {"-Roman", "-Bold", "-Italic", "-BoldItalic"}},
    {"Courier", {"", "-Bold", "-Oblique", "-BoldOblique"}},
    {"AvantGarde", {"-Book", "-Demi", "-BookOblique", "-DemiOblique"}},
    {"Helvetica-Narrow", {"", "-Bold", "-Oblique", "-BoldOblique"}},
    {"NewCenturySchlbk", {"-Roman", "-Bold", "-Italic", "-BoldItalic"}},
    {"Bookman", {"-Light", "-Demi", "-LightItalic", "-DemiItalic"}},
    {"Palatino", {"-Roman", "-Bold", "-Italic", "-BoldItalic"}},
    {"Symbol", {"", "", "", ""}, true},
    {"ZapfChancery", {"-MediumItalic", "-MediumItalic", "-MediumItalic", "-MediumItalic"}},
    {"ZapfDingbats", {"", "", "", ""}, true},
    {"Helvetica-Bold", {"", "", "Oblique", "Oblique"}},
    {"Times-Bold", {"", "", "Italic", "Italic"}},
};
enum FamilyIndex : uint8_t {
    kHelvetica,
    kTimes,
    kCourier,
    kAvantGarde,
    kNarrow,
    kSchoolbook,
    kBookman,
    kPalatino,
    kSymbol,
    kChancery,
    kDingbats,
    kHelveticaBold,
    kTimesBold,
};
constexpr struct {
    const char* key;
    FamilyIndex family;
} kFontKeys[] = {
    {"helvetica", kHelvetica},
    {"times", kTimes},
    {"courier", kCourier},
    {"nhelveticanarrow", kNarrow},
    {"avantgarde", kAvantGarde},
    {"newcenturyschlbk", kSchoolbook},
    {"newcenturyschoolbook", kSchoolbook},
    {"bookman", kBookman},
    {"palatino", kPalatino},
    {"symbol", kSymbol},
    {"zapfchancery", kChancery},
    {"zapfdingbats", kDingbats},
    {"geneva", kHelvetica},
    {"chicago", kHelveticaBold},
    {"monaco", kCourier},
    {"centschbka", kSchoolbook},
    {"newyork", kSchoolbook},
    {"matrix", kCourier},
    {"8x13", kHelvetica},
    {"vt8x13", kHelvetica},
    {"arial", kHelvetica},
    {"arial-super", kHelvetica},
    {"couriernew", kCourier},
    {"fixedsys", kHelveticaBold},
    {"mssansserif", kHelvetica},
    {"msserif", kTimesBold},
    {"modern", kNarrow},
    {"roman", kTimes},
    {"smallfonts", kHelveticaBold},
    {"system", kHelveticaBold},
    {"timesnewroman", kTimes},
    {"lucidabright", kTimes},
    {"lucidasans", kHelvetica},
    {"lucida", kHelvetica},
    {"lucidasanstypriter", kCourier},
    {"lucidatypewriter", kCourier},
};

const FontFamily& FamilyOf(std::string name) {
    if (const size_t dash = name.find('-'); dash != std::string::npos) name.erase(0, dash + 1);
    std::erase(name, ' ');
    for (char& c : name) c = char(std::tolower(uint8_t(c)));
    for (const auto& known : kFontKeys)
        if (name == known.key) return kFamilies[known.family];
    // The fonts of later machines: text in columns needs letters of one width.
    const auto has = [&](const char* word) { return name.find(word) != name.npos; };
    return kFamilies[has("mono") ? kCourier : !has("sans") && (has("roman") || has("serif")) ? kTimes : kHelvetica];
}

// The characters for the bytes 0x80 to 0x9F of the printer's encoding.
constexpr uint16_t kWindowsCharacters[32] = {
    0x20AC, 0,      0x201A, 0x0192, 0x201E, 0x2026, 0x2020, 0x2021, 0x02C6, 0x2030, 0x0160,
    0x2039, 0x0152, 0,      0,      0,      0,      0x2018, 0x2019, 0x201C, 0x201D, 0x2022,
    0x2013, 0x2014, 0x02DC, 0x2122, 0x0161, 0x203A, 0x0153, 0,      0,      0x0178,
};
constexpr uint32_t kEuro = 0x20AC;  // the printer's fonts have no name for this character

// Answers the text's next character, and moves behind it. 0: it is not UTF-8.
uint32_t NextCharacter(std::string_view& text) {
    const auto first = uint8_t(text[0]);
    const size_t length = first < 0x80 ? 1 : first >> 5 == 6 ? 2 : first >> 4 == 14 ? 3 : first >> 3 == 30 ? 4 : 0;
    if (!length || length > text.size()) return 0;
    uint32_t character = length == 1 ? first : first & (0xFF >> (length + 1));
    for (size_t i = 1; i < length; i++) {
        if ((uint8_t(text[i]) & 0xC0) != 0x80) return 0;
        character = character << 6 | (uint8_t(text[i]) & 0x3F);
    }
    text.remove_prefix(length);
    return character;
}

// Converts text to the printer's encoding. False when the printer lacks a character. Text that isn't in the locale's
// encoding is taken to be converted already.
bool ToPrinterText(std::string text, std::string* out) {
    if (!IsLocaleUTF8()) {
        std::wstring characters;
        SystemToWString(text, &characters);
        text = WStringToUTF8(characters);
    }
    std::string converted;
    for (std::string_view left = text; !left.empty();) {
        const uint32_t character = NextCharacter(left);
        if (!character) return *out = text, true;
        const auto* const found = std::find(kWindowsCharacters, std::end(kWindowsCharacters), character);
        if (character < 0x80 || (character >= 0xA0 && character <= 0xFF)) {
            converted += char(character);
        } else if (found != std::end(kWindowsCharacters) && character != kEuro) {
            converted += char(0x80 + (found - kWindowsCharacters));
        } else {
            return false;
        }
    }
    return *out = converted, true;
}

// Turns what was drawn into a bitmap of two colours. It is drawn on a pixmap of the display's kind first: others have
// no smooth fonts, and the letters would be those of whatever font the display has. 0 when there is no memory.
int32_t ToBitmap(int32_t drawn, const Rect& bounds) {
    int32_t depth = 1, bitmap = 0;
    Rect r = bounds;
    uint32_t rowBytes = 0, size = 0;
    if (IGetHostBits(drawn, 0, &depth, &r, &rowBytes, &size, nullptr, nullptr)) return 0;
    const AutoDSPtr<uint8_t> bits(DSNewPClr(size));
    if (!bits || IGetHostBits(drawn, 0, &depth, &r, &rowBytes, &size, bits.Get(), nullptr)) return 0;
    if (ICreatePixmap(gCurWind, &bounds, 1, &bitmap, 0)) return 0;
    if (!IPutHostBits(bitmap, 0, 1, &bounds, rowBytes, bits.Get())) return bitmap;
    IRelease(bitmap);
    return 0;
}
// Draws the text in larger letters into a bitmap, and the bitmap on the page.
void DrawAsImage(const Point32& start, const uint8_t* bytes, int32_t length, int32_t font, Point32 size, uint32_t color,
                 TextTurn turn) {
    constexpr int32_t kFinest = 4, kLongest = 8000, kLargest = 30000;
    int16_t points = 0, ascent = 0;
    TGetFontInfo(font, nullptr, &points, nullptr, nullptr);
    TGetFontMetrics(font, &ascent, nullptr, nullptr);
    const int32_t marks = TFontMarks(font);  // they need room above
    ascent = int16_t(ascent + marks);
    size.v += marks;
    size = {std::min(size.v, kLargest), std::min(size.h, kLargest)};
    const int32_t finer = std::clamp(kLongest / std::max({size.h, size.v, 1}), 1, kFinest);
    const bool isLevel = turn == TextTurn::kNone;
    const int32_t width = isLevel ? size.h : size.v, height = isLevel ? size.v : size.h;
    const int32_t large = TModifyFont(font, nullptr, int16_t(points * finer), 0, 0, kChangeSize);
    // The letters aren't exactly finer times as wide: all of them are drawn, and fill the width that the text has.
    Point32 needed = {};
    TMeasureText(bytes, length, large, &needed);
    const auto along = int16_t(std::clamp(needed.h, 1, kLargest));
    const Rect fine = isLevel ? Rect{0, 0, int16_t(height * finer), along} : Rect{0, 0, along, int16_t(width * finer)};
    int32_t drawn = 0;
    if (ICreatePixmap(nullptr, &fine, 0, &drawn, 0)) return TDisposeFont(large);
    {
        const ImagePort port(drawn);
        DSelectNormPen(0xFFFFFF, 0xFFFFFF);
        DPaintRect(&fine);
        const uint32_t flags = isLevel                        ? 0
                               : turn == TextTurn::kDownwards ? uint32_t{kRotatedText1}
                                                              : uint32_t{kRotatedText2};
        DDrawTextInRect(&fine, flags, bytes, length, large, kBlackOnWhite);
    }
    TDisposeFont(large);
    const int32_t image = ToBitmap(drawn, fine);
    IRelease(drawn);
    if (!image) return;
    Rect to = {0, 0, int16_t(height), int16_t(width)};
    switch (turn) {
        case TextTurn::kNone:
            DOffsetRect(&to, start.h, start.v - ascent);
            break;
        case TextTurn::kDownwards:
            DOffsetRect(&to, start.h - (size.v - ascent), start.v);
            break;
        case TextTurn::kUpwards:
            DOffsetRect(&to, start.h - ascent, start.v - size.h);
            break;
    }
    IDraw(image, nullptr, &to, color | uint64_t{kNoColor} << 32, uint64_t{kNoColor} << 32);
    IRelease(image);
}

}  // namespace

void PSSelectFont(int32_t font) {
    uint8_t name[256];
    int16_t size = 0, weight = 0;
    uint16_t style = 0;
    GetRealName(font, name);
    TGetFontInfo(font, nullptr, &size, &style, &weight);
    const FontFamily& family = FamilyOf(std::string(reinterpret_cast<const char*>(name + 1), name[0]));
    const int which = (weight > 0 ? 1 : 0) + (style & kItalic ? 2 : 0);
    std::string selected = std::string("/") + family.name + family.suffixes[which];
    if (!family.ownCharacters) selected += "-ISO";
    selected += style & kOutline ? " (-Outline" + std::to_string(size) + ") " : " () ";
    selected += std::to_string(size) + " AssignFont\n";
    if (selected == gPS.font) return;
    gPS.font = selected;
    gPSText << selected;
}

std::string PSEscapeString(std::string_view text) {
    std::string escaped;
    escaped.reserve(text.size() + text.size() / 4);
    for (const char c : text) {
        const auto byte = uint8_t(c);
        if (c == '\t') {
            escaped += ' ';
        } else if (byte >= 0x80) {
            escaped += {'\\', char('0' + (byte >> 6)), char('0' + (byte >> 3 & 7)), char('0' + (byte & 7))};
        } else {
            if (c == '(' || c == ')' || c == '\\') escaped += '\\';
            escaped += c;
        }
    }
    return escaped;
}

void PSDrawTextPiece(Point32 start, const uint8_t* bytes, int32_t length, int32_t font, Point32 measured,
                     TextTurn turn) {
    const FontEntry* const entry = FindFont(font);
    if (!entry || IsPenHidden() || measured.h < 1) return;
    const int32_t size = gUsePixelFontSize ? entry->size : (entry->size * gFontResolution.v + 36) / 72;  // in pixels
    const int32_t ascent = entry->ascent, height = entry->ascent + entry->descent;
    const uint16_t style = entry->style;
    std::string text;
    if (!ToPrinterText(TextForX(*entry, bytes, length), &text)) {
        const PenScope pen;
        PenState state = {};
        DGetPenState(kCurrentPen, kPenFore, &state);
        return DrawAsImage(start, bytes, length, font, measured, state.fore, turn);
    }
    if (text.empty()) return;
    PSUpdateClip();
    PSSelectFont(font);
    gPSText << '(' << PSEscapeString(text) << ") ";
    const int32_t top = start.v - ascent, rotation = turn == TextTurn::kNone      ? 0
                                                     : turn == TextTurn::kUpwards ? 90
                                                                                  : -90;
    for (const int32_t operand :
         {size * measured.h, size, height, height, ascent, rotation ? start.h : 0, rotation ? start.v : 0, start.h, top,
          start.h + measured.h, top + height, 0, style & kOutline, 0, rotation})
        gPSText << operand << ' ';
    gPSText << "drawText\n";
}
