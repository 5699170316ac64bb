// Colours as pixels of the display.
#pragma once
#include "QXManager/Colors.h"

void DInitColormap();          // call it when the display has been opened
unsigned long DGetColormap();  // the colour map for windows with the display's usual pixels
void* DGetVisual();            // the Visual of the X library that has the form of the display's pixels
// The pixel of a colour on the current port, or on the display when there is no port. In pixmaps of one bit, a set bit
// is a dark pixel.
unsigned long DColorToXColor(uint32_t color);
unsigned long DColorToPixel(uint32_t color, int32_t depth);  // for a window or pixmap of that depth
uint32_t DPixelToColor(unsigned long pixel, int32_t depth);

// Takes the palettes from start-up; the first two stay ours. Answers kErrBadArg when one of these is missing. The
// colours of the last one, ended by a zero word, are allocated first; it may be null and remains the caller's.
MgErr DSetAppColors(UHandle systemColors, UHandle palette, UHandle priorityColors);
