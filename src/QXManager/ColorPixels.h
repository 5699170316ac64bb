// Colours as pixels of the display.
#pragma once
#include "QXManager/Colors.h"

void DInitColormap();                          // when the display has been opened
unsigned long DColorToXColor(uint32_t color);  // for the depth of the current port, or the display's when there is none

// Start-up hands over the palettes, which stay ours; 1 when one of the first two is missing. The colours of the last
// one, ended by a zero word, are asked for first; it may be null and remains the caller's.
MgErr DSetAppColors(UHandle systemColors, UHandle palette, UHandle priorityColors);
