// Colours for the engine itself; what external code may call stands in the public header.
#pragma once
#include "qxrt/Colors.h"

constexpr uint32_t kNoColor = 0x01000000;  // a system colour is this plus its index

// What colours need to know of the display. Opening the display fills it in; until then it describes one of 24 bits.
struct DisplayColors {
    int32_t depth = 24;  // bits per pixel of the main display
    bool mono = false;   // black and white: 7 bits per pixel or less
    bool largePalette = true;
};
extern DisplayColors gDisplayColors;

// The palette, in 32-bit words: first a 1, then for each index its colour in the small palette and in the large one.
// Null until start-up installs it; kept for good.
extern UHandle gAppPalette;

// The colour menus for displays of 4 bits and for deeper ones. Null until start-up installs them; kept for good.
struct MenuColorTables {
    UHandle colors;          // a 32-bit colour for each menu index
    UHandle menuIndexes;     // a byte for each index of the palette
    UHandle paletteIndexes;  // a byte for each menu index
};
extern MenuColorTables gMenuColors4, gMenuColors8;

int32_t GetPaletteSize(int32_t depth);

// Sets the system colours that the configuration decides: the first one for marks and tracks (8, 19, 63), the second
// for 9 and 64.
void InitSystemColors(uint32_t first, uint32_t second);
