// Images on panels that move by themselves, as long as their panel shows. For the UI thread.
#pragma once
#include "heapobjs/Cosmetic.h"

void ALAddAnimationToList(Cosmetic* part);  // it is being drawn; nothing happens when its images don't move

// Until its next frame, INT32_MAX for none; late ones give negative times.
int32_t ALGetCosmeticFrameDelay(const Cosmetic* part, uint32_t nowMs);
bool ALCosmeticHasAnimation(const Cosmetic* part);  // and isn't hidden
