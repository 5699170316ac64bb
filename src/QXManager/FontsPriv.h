// What the sources of the font manager share: the entries of its table, and the fonts of the X display behind them.
#pragma once
#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "QXManager/Fonts.h"

struct _XGC;
struct _XRegion;

// The way in which all text is drawn as long as the display is open.
enum class FontMode {
    kNone,     // there is no display; letters have sizes all the same, so that panels can be laid out
    kCore,     // fonts of the X server, one byte for each character
    kFontSet,  // several fonts of the X server, for the characters of the locale
    kSmooth,   // fonts of this machine, which the Xft library draws
};
extern FontMode gFontMode;
struct DisplayResolution {
    int32_t h, v;  // dots per inch
};
extern DisplayResolution gFontResolution;
extern bool gUsePixelFontSize;
void ChooseFontMode();

struct XFont;  // an X font, font set or Xft font, by the mode
XFont* OpenXFont(const std::string& name, int32_t size, bool italic, int32_t weight);  // null: there is no such font
void CloseXFont(XFont* font);
// marks: how far marks on capitals reach above the ascent that the font gives.
void GetXFontMetrics(XFont* font, int32_t size, int32_t* ascent, int32_t* descent, int32_t* marks);
std::string GetXFontFamily(XFont* font);

enum FontFlags : uint16_t {
    kMultiByteFont = 0x0001,
    kUTF16Text16 = 0x0002,
    kHasWidths = 0x0004,
};
enum HiddenStyles : uint16_t {  // further style bits of entries
    kStashedUTF16 = 0x0100,     // in stashed fonts only
    kCyrillicText = 0x0200,
    kCharsetStyles = 0x0600,
    kScaledFont = 0x1000,
    kSubstitutedFont = 0x4000,
    kNotKept = 0x8000,  // the font is closed once nobody uses it
};

struct FontEntry {
    std::string name;      // as it was asked for; empty: the entry is free
    int32_t refCount = 0;  // 0: the entry is only kept in case that somebody asks for it again
    XFont* xFont = nullptr;
    uint16_t size = 0;
    uint16_t style = 0;
    int16_t weight = 0;
    int16_t ascent = 0, descent = 0;
    int16_t marks = 0;        // how far marks on capitals reach above the ascent
    uint16_t fixedWidth = 0;  // the width of every byte; 0: they differ
    uint16_t flags = 0;
    // 256 widths, or 128 when longer characters begin with the other bytes; then as many for the end of a text, where
    // letters may lean out of their places.
    std::unique_ptr<uint8_t[]> widths;
};
int32_t StandardRole(const std::string& name);  // 0 to 2: an entry of that name is a standard font; -1: it has a family
// The entry of a font; for a bad number the application font's, and gTextErr tells. Null before there are any fonts.
// Valid until a font is made.
const FontEntry* FindFont(int32_t font);
void ComputeWidthCache(FontEntry& entry);

// Turns text into what the X library measures and draws: control characters become blanks, and 16-bit units characters
// of the locale.
std::string TextForX(const FontEntry& entry, const uint8_t* text, int32_t length);
int32_t XTextRunWidth(const FontEntry& entry, const std::string& text);
// How a text is turned. TXDrawTextRun draws it from a point on the base line, in X coordinates, with the colour and the
// clip of the current pen.
enum class TextTurn { kNone, kDownwards, kUpwards };
// Finds the start of a piece that lies `along` pixels behind the start of a long text. False: the piece can't be seen.
bool StartOfPiece(int32_t x, int32_t y, int64_t along, int32_t width, int32_t height, TextTurn turn, Point32* at);
void TXDrawTextRun(const FontEntry& entry, int32_t x, int32_t y, const std::string& text, TextTurn turn);

std::vector<std::string> ListXFonts();  // the full names of all fonts that the display has
void TDisposeFontMapTable();            // drops the fonts of the file from which texts were last loaded
void BuildFontCatalogue();
void DisposeFontCatalogue();
bool FamilyHasFontLike(ConstPStr family, int32_t font);  // has a font as large, as bold and as slanted
std::string FindCatalogueFont(const std::string& name, int32_t size, uint16_t style, int32_t weight);  // empty: none
// What an X name says of its font: whether it is bold and italic, and its size; 0: any.
struct FontNameAttributes {
    bool bold = false, italic = false, exact = false;
    int32_t size = -1;
};
FontNameAttributes ParseXFontName(const std::string& name);
