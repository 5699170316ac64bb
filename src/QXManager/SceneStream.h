// 3-D scenes in recorded pictures.
#pragma once
#include "QXManager/Rectangles.h"

// Draws one on the current port, at most 512 pixels wide and high. What a scene sets - matrices, lights, lists - holds
// for the next ones. For the UI thread.
void RMRenderScene(const uint8_t* data, int32_t length, Rect r);
void RMForgetScenes();  // before the display is closed
