// Answers for what this component does not have yet. Whoever builds the real thing removes its lines here.
#include "panel/PanelImages.h"

// No built-in images can be drawn.
int32_t GetPanelImage(int32_t) {
    return 0;
}
