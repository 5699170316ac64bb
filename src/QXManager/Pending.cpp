// What the drawing manager is still to get.
#include "QXManager/Printing.h"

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
