// Properties of the text in a label: fonts, colours, and the alignment and direction of lines. For the UI thread.
#pragma once
#include "heapobjs/Label.h"
#include "heapobjs/ObjNames.h"
#include "heapobjs/PartProperties.h"

constexpr uint32_t kFontOfText = 0x632D801, kColorOfText = 0x632D80D;  // properties
constexpr uint32_t kSelection = 0x632D802, kSelectionStart = 0x632D803, kSelectionEnd = 0x632D804;

// The attributes of a font, by the numbers that programs use. kWholeFont is a cluster of the others in this order.
enum FontAttribute : int32_t {
    kWholeFont = 0,
    kFontName = 1,
    kFontSize = 2,
    kFontIsBold = 3,
    kFontIsItalic = 4,
    kFontIsUnderlined = 5,
    kFontIsStruckOut = 6,
    kFontColor = 7,
};
MgErr FontToPropValue(int32_t font, uint32_t color, int32_t attribute, QXDataPtr value);

// New values for some of a font's attributes.
struct FontChange {
    uint16_t change = 0;  // FontChangeBits
    uint8_t name[256] = {};
    int16_t size = 0, weight = 0;
    uint16_t setStyle = 0, clearStyle = 0;
    bool hasColor = false;
    uint32_t color = 0;
    int32_t AppliedTo(int32_t font) const;  // makes a new font; the caller disposes of it
};
MgErr ParseFontValue(const QXDataPtr& value, int32_t attribute, FontChange* out);

// The fonts of the selected text, or else of all of the text.
uint32_t TextFontProperty(Label* label, int32_t attribute, PropCall& call);
uint32_t TextColorsProperty(Label* label, PropPair which, PropCall& call);

int32_t JustifyModeToDiagVal(uint32_t textFlags);                             // 0 left, 1 centred, 2 right
int32_t DiagValToJustifyMode(int32_t value);                                  // answers TextFlags; -1 for other values
uint32_t SetTextOrientationMode(Label* label, int32_t value, bool* changed);  // 0 horizontal, 1 stacked, 2 and 3 turned
