// What the drawing manager is still to get.
#include "QXManager/Alert.h"
#include "QXManager/Alerts.h"
#include "QXManager/Printing.h"
#include "QXManager/RenderControl.h"
#include "qxrt/Strings.h"

bool RMCanRender() {
    return false;
}
int32_t RMRenderControl(RenderRequest* request) {
    if (!(request->flags & kRenderIsTranslucent)) return 0;
    return request->alpha < 255 || request->flags & (kRenderSoftEdge | kRenderOutline);
}

// There are no dialogs yet: what would be asked is told, and the answer is that of who closes the question.
static void Tell(uint32_t kind, const void* message) {
    uint8_t text[256] = {};
    if (kind == kMessageIsCText)
        CToPStr(static_cast<const char*>(message), text);
    else if (kind == kMessageIsPStr)
        PStrCpy(text, static_cast<ConstPStr>(message));
    WAlert(text, 0);
}
bool TwoButtonAlert(uint32_t kind, const void* message, ConstPStr, ConstPStr, int32_t, int32_t, int32_t, ConstPStr) {
    Tell(kind, message);
    return false;
}
int32_t ThreeButtonAlert(uint32_t kind, const void* message, ConstPStr, ConstPStr, ConstPStr, int32_t, int32_t, int32_t,
                         ConstPStr) {
    Tell(kind, message);
    return 3;
}

// There is no printing yet, so nothing is drawn on a page.
bool DrawingToPrinter() {
    return false;
}
void PSGetPrinterResolution(int32_t* horizontal, int32_t* vertical) {
    *horizontal = *vertical = 72;
}
int32_t PSSetPrinterResolution(int32_t, int32_t) {
    return 1;
}
