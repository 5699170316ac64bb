// What lets through what was drawn before. kept: how much of that stays, from 0 to 1.
#pragma once
#include "qxrt/Drawing.h"

void DFadeRect(const Rect* r, uint32_t color, float kept);
void DFadeTowards(const Rect& r, uint32_t color, bool toRight);  // which side has the color
void DFadeImage(const Rect* r, int32_t image, float kept);       // scaled to the rectangle
void RMSetFadeClip(Region region);  // images fade within it alone; a copy of it; null: everywhere

// What is disabled. Fades it, or paints every other pixel, as the setting grayOutMethod says: "fade", "stipple" or
// "auto", the usual one, which fades where that is fast enough. It is read once.
void DGrayOutRect(const Rect* r, uint32_t color);
