// What glyphs need from the panel above them.
#pragma once
#include <cstdint>

// A built-in image of panels; 0 when there is none. Those that keep something for each user, like the ends of a line,
// are the caller's own: QXDisposeImage.
int32_t GetPanelImage(int32_t index);
