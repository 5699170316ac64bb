// Colours for the engine itself; what external code may call stands in the public header.
#pragma once
#include "qxrt/Colors.h"

constexpr uint32_t kNoColor = 0x01000000;  // a system colour is this plus its index

// What colours need to know of the display. Its opening fills it in; until then it is one of 24 bits.
struct DisplayColors {
    int32_t depth = 24;  // of the main display
    bool mono = false;   // 7 bits per pixel or less
    bool largePalette = true;
};
extern DisplayColors gDisplayColors;

// Of 32-bit words: one, then for each index the colour of the small palette and that of the large one. Null until
// start-up installs it; kept for good.
extern UHandle gAppPalette;

// The colour menu on displays of 4 bits and on deeper ones. Null until start-up installs them; kept for good.
struct MenuColorTables {
    UHandle colors;          // a 32-bit colour for each menu index
    UHandle menuIndexes;     // a byte for each index of the palette
    UHandle paletteIndexes;  // a byte for each menu index
};
extern MenuColorTables gMenuColors4, gMenuColors8;

int32_t GetPaletteSize(int32_t depth);

// The system colours that the configuration decides: of marks and tracks (8, 19, 63), and of 9 and 64.
void InitSystemColors(uint32_t first, uint32_t second);
