// Fonts, for the UI thread only. Callers hold numbers of one table, each with a reference that TDisposeFont gives back.
// For a bad number functions use the application font, and set 16 in gTextErr.
#pragma once
#include "QXManager/Rectangles.h"
#include "qxrt/Strings.h"

enum TextErrBits : int32_t {
    kTextLastReference = 1,  // somebody gave back the last reference to a standard font, which stays
    kTextNotLoaded = 2,
    kTextSubstituted = 4,  // another font stands in for the one asked for
    kTextStandardFontsDiffer = 8,
    kTextBadFont = 16,
    kTextSizesDiffer = 32,  // the samples of a stored font have other sizes here
    kTextConverted = 64,
};
extern int32_t gTextErr;  // tells about the last call

enum FontStyle : uint16_t {
    kStrikeout = 0x01,
    kItalic = 0x02,
    kUnderline = 0x04,
    kOutline = 0x08,
    kPublicStyles = 0x2F,
    kUTF16Font = 0x40,  // for text in units of 16 bits
};
constexpr int16_t kBoldWeight = 1000;  // weights from 1 on are bold, those below 0 light

// The fonts of the user interface. Their names are "0", "1" and "2", and outside the font manager "App Font", "Sys
// Font" and "Dlg Font". Who reads these numbers takes no reference.
struct StandardFonts {
    int32_t application = -1, system = -1, dialog = -1;
};
extern StandardFonts gStandardFonts;

int32_t TNewFont(ConstPStr name, int16_t size, uint16_t style, int16_t weight);
int32_t TRetainFont(int32_t font);
void TDisposeFont(int32_t font);
void TAddFontRefs(int32_t font, int32_t n);  // checks nothing, like the next one
void TRemoveFontRefs(int32_t font, int32_t n);
bool TIsValidFont(int32_t font);

enum FontChangeBits : uint16_t {  // what TModifyFont takes from its arguments, and what TCompareFonts looks at
    kChangeName = 0x001,
    kAddStyle = 0x002,
    kChangeSize = 0x004,
    kChangeWeight = 0x008,
    kAddSize = 0x010,
    kToggleStyle = 0x020,  // toggles the styles, together with kAddStyle
    kAddWeight = 0x040,
    kChangeStyle = 0x080,
    kChangeUTF16 = 0x100,
    kSubtractSize = 0x200,
    kChangeAll = 0x18D,
};
int32_t TModifyFont(int32_t font, ConstPStr name, int16_t size, uint16_t style, int16_t weight, uint16_t change);
// Answers the font with what the change takes from the template `source`. It takes over the reference to font.
// keptStyle: bits of the font's own style that stay; 0: none.
int32_t TApplyFontChange(int32_t font, int32_t source, uint16_t change, int32_t keptStyle);
int32_t TCompareFonts(int32_t a, int32_t b, uint16_t mask);  // answers the bits that differ; -1: one is no font

// Outputs may be null; the name has room for 256 bytes.
void TGetFontInfo(int32_t font, PStr name, int16_t* size, uint16_t* style, int16_t* weight);
MgErr TGetFontMetrics(int32_t font, int16_t* ascent, int16_t* descent, int16_t* leading);
int32_t TFontMarks(int32_t font);           // how far marks on capitals reach above the ascent
void GetRealName(int32_t font, PStr name);  // the name of its family, also for standard fonts
bool TIsFontSetFont(int32_t font);          // whether characters may have several bytes
bool TIsUTF16Font(int32_t font);
int32_t TGetUnicodeFont(int32_t font);
int32_t TGetNonUnicodeFont(int32_t font);
int32_t TGetFontVariant(int32_t font, bool utf16);
int32_t TScaleFont(int32_t font, const Rect* from, const Rect* to, const uint8_t* text, int32_t length);

// A font in stored pictures and objects: u8 length of all | u8 3 | big-endian u16 size, u16 style, i16 weight | its
// name
constexpr int32_t kStashedFontSize = 253;  // bytes at most
void TStashFont(int32_t font, uint8_t* record);
int32_t TNewFontFromStash(const uint8_t* record);

int32_t TDiagramFontNameToQX(ConstPStr name, PStr out);  // 0 to 2: a standard font; -1: another, its name is copied
int32_t TDiagramFontNumber(ConstPStr name);
void TQXFontNameToDiagram(ConstPStr name, PStr out);

// Makes the font of a stored number. Resource files list their fonts, and texts in them name a font by its place in the
// list. file: the number of an open file.
int32_t TLoadFontReference(uint32_t file, int32_t number);
// Compares the standard fonts that a file lists, and their sizes, with these: gTextErr tells how they differ.
MgErr TCheckStoredFonts(uint32_t file, const int32_t* fonts, int32_t count);
bool TTextNeedsConversion(uint32_t file);  // whether the file's texts have an encoding of their own

// Lists for menus of what the display offers. The functions answer how many entries there are.
int32_t TGetFontSizes(int32_t font, CPStrHandle list);
int32_t TGetFontFamilies(CPStrHandle list);
int32_t TGetAllFontNames(CPStrHandle list);
MgErr TGetFontWeights(int32_t font, UHandle weights);  // fills in a count, then 0 or 1000 for each weight; 32-bit
uint16_t TGetApplicableStyles(int32_t font);

// Sizes in pixels.
void TMeasureText(const uint8_t* text, int32_t length, int32_t font, Point32* size);
void TTextSize(const uint8_t* text, int32_t length, int32_t font, Point* size);  // pins the size to 16 bits
int32_t TFontMargin(int32_t font);
void TFontSampleWidths(int32_t font, int32_t* height, int32_t* width, int32_t* width2);

// Questions about the character that text points to. The font tells how long it is: one byte, a 16-bit unit, or as many
// bytes as in the locale's encoding.
bool TIsBlankChar(const uint8_t* text, int32_t font);
bool TIsBreakChar(const uint8_t* text, int32_t font);  // whether a long word may be broken after it
bool TIsLineEnd(const uint8_t* text, int32_t font);
bool TIsCR(const uint8_t* text, int32_t font);
bool TIsLF(const uint8_t* text, int32_t font);
int32_t TCharToByteOffset(const uint8_t* text, int32_t length, int32_t offset, int32_t font);  // offset of the next one
int32_t TPrevChar(const uint8_t* text, int32_t offset, int32_t font);

// Answers the text as it is shown with a text record's flags for passwords and hexadecimal digits: a pointer block, the
// caller's. Null when it is shown as it is.
uint8_t* TXPassWordStr(uint32_t textFlags, const uint8_t* text, int32_t* length, int32_t font);

bool InitXFonts();  // call it when the display is open; false: it can show no text
void TXFinishFonts();
