// GIF files as images that move.
#pragma once
#include "qxrt/Paths.h"

class AnimatedImage;
MgErr NewGIFAnimation(Path path, AnimatedImage** animation);  // the caller's

bool AnimationsAreOn();  // by the setting "animateImages"; else their first frame stays
// Milliseconds that any frame shows at least: 100, as many files have shorter times and were never shown faster, or
// what the setting "animationMinFrameDelay" says.
int32_t LeastFrameDelay();
