// The font, colour and alignment of new texts on panels and diagrams, as the user chose them last. For the UI thread.
#pragma once
#include <cstdint>

struct TextRecord;

enum TextStyleKind : int32_t { kPanelTexts = 1, kDiagramTexts = 2 };  // other values mean panels
struct NewTextStyle {
    int32_t font;  // borrowed
    uint32_t color;
    uint32_t alignment;  // kAlignRight, kAlignCenter or 0
};
NewTextStyle GetDefaultTextStyle(int32_t kind);
void SetDefaultTextStyle(int32_t kind, const NewTextStyle& style);
uint32_t ApplyTextStyle(TextRecord* text, int32_t kind);  // changes the whole text; answers HeapDocMod bits
