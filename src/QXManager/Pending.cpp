// What the drawing manager is still to get.
#include "QXManager/RenderControl.h"

bool RMCanRender() {
    return false;
}
int32_t RMRenderControl(RenderRequest* request) {
    if (!(request->flags & kRenderIsTranslucent)) return 0;
    return request->alpha < 255 || request->flags & (kRenderSoftEdge | kRenderOutline);
}
