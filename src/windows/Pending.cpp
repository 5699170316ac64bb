// Answers for what this component does not have yet. Whoever builds the real thing removes its lines here.
#include "windows/TipStrips.h"

MgErr WShowTipStrip(WindHandle, ConstPStr, const Rect*, uint32_t, uint32_t, int16_t) {
    return kErrNotSupported;
}
MgErr WShowHelpTip(WindHandle, ConstPStr, const Rect*, const Rect*, uint32_t) {
    return kErrNotSupported;
}
void WUpdateTipStripText(ConstPStr) {}
void WMeasureTipStripText(Point* size, ConstPStr, uint32_t) {
    *size = {};
}
bool WMenuBarState() {
    return false;
}
bool WGetManagerState() {
    return false;
}
bool WTipStripIsHelp() {
    return false;
}
WindHandle WTipStripOwner() {
    return nullptr;
}
