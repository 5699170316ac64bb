// Functions that glyphs need from the panel layer above.
#pragma once
#include <cstdint>

// A built-in image of panels; 0 when there is none. Images that store something for each user, like the ends of a line,
// belong to the caller: release them with QXDisposeImage.
int32_t GetPanelImage(int32_t index);
