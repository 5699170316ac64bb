// GIF files as images that move.
#pragma once
#include "qxrt/Paths.h"

class AnimatedImage;
MgErr NewGIFAnimation(Path path, AnimatedImage** animation);  // the caller owns the animation
