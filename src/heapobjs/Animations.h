// Animated images on panels, which move as long as their panel shows. For the UI thread.
#pragma once
#include "heapobjs/Cosmetic.h"

void ALAddAnimationToList(Cosmetic* part);  // call it while drawing; does nothing for still images

// The time until the part's next frame: INT32_MAX for none, negative for a late one.
int32_t ALGetCosmeticFrameDelay(const Cosmetic* part, uint32_t nowMs);
bool ALCosmeticHasAnimation(const Cosmetic* part);  // false for a hidden part, too
