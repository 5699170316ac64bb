// 3-D scenes in pictures that other programs recorded: calls of OpenGL, which are carried out again.
#pragma once
#include "QXManager/Rectangles.h"

// Draws a scene on the current port. At most 512 by 512 pixels are drawn, at the top left.
void RMRenderScene(const uint8_t* data, int32_t length, const Rect& r);
void ForgetPictureScenes();  // each scene takes over what the one before it has set; this ends that
