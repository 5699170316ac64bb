// GIF files as images that move.
#pragma once
#include "qxrt/Paths.h"

class AnimatedImage;
MgErr NewGIFAnimation(Path path, AnimatedImage** animation);  // the caller's

// Milliseconds that any frame shows at least: 100, as many files have shorter times and were never shown faster, or
// what the setting "animationMinFrameDelay" says.
int32_t LeastFrameDelay();
