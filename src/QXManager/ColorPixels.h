// Colours as pixels of the display.
#pragma once
#include "QXManager/Colors.h"

void DInitColormap();          // when the display has been opened
unsigned long DGetColormap();  // of windows with the display's usual pixels
// For the current port, or the display when there is none. In pixmaps of one bit, a set bit is a dark pixel.
unsigned long DColorToXColor(uint32_t color);
unsigned long DColorToPixel(uint32_t color, int32_t depth);  // of a window or pixmap of that depth
uint32_t DPixelToColor(unsigned long pixel, int32_t depth);

// Start-up hands over the palettes, which stay ours; 1 when one of the first two is missing. The colours of the last
// one, ended by a zero word, are asked for first; it may be null and remains the caller's.
MgErr DSetAppColors(UHandle systemColors, UHandle palette, UHandle priorityColors);
