// Translucent drawing. kept: the share of what was drawn before that still shows, from 0 to 1.
#pragma once
#include "qxrt/Drawing.h"

void DFadeRect(const Rect* r, uint32_t color, float kept);
void DFadeTowards(const Rect& r, uint32_t color, bool toRight);  // toRight: the color is full at the right side
void DFadeImage(const Rect* r, int32_t image, float kept);       // scales the image to the rectangle
void RMSetFadeClip(Region region);  // images fade within this region alone, which is copied; null: everywhere

// Grays out a disabled control: fades it, or paints every other pixel, as the setting grayOutMethod says: "fade",
// "stipple", or "auto", the usual one, which fades where that is fast enough. The setting is read once.
void DGrayOutRect(const Rect* r, uint32_t color);
