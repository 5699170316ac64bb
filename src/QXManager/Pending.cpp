// Answers for what this component does not have yet. Whoever builds the real thing removes its lines here.
#include "QXManager/ScrollBars.h"

// Scroll bars have their room, but nothing is drawn there, and the mouse does nothing.
Point gScrollBarSizes = {16, 16};
void DrawSBar(const ScrollBar&) {}
int32_t TrackSBar(const ScrollBar&, Point) {
    return 0;
}
