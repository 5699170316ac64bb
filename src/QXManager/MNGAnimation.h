// MNG files, and JNG ones, as images that may move. The mng library draws them.
#pragma once
#include <string>

#include "mgcore/MgTypes.h"

class AnimatedImage;
bool IsMNG(const uint8_t* start);                                    // start: the first 4 bytes of a file
MgErr NewMNGAnimation(std::string file, AnimatedImage** animation);  // the caller owns the animation
