// Answers for what this component does not have yet. Whoever builds the real thing removes its lines here.
#include "mgcore/DebugStream.h"
#include "windows/Input.h"
#include "windows/Selections.h"
#include "windows/TipStrips.h"
#include "windows/TrackingLoop.h"
#include "windows/Windows.h"

bool WStartUserInterface() {
    return false;
}
WindHandle WCreateEx(uint32_t, ConstPStr, WindowProc, const Rect*, uint64_t, uint32_t, uint64_t, unsigned long) {
    DbgMsg(kDWarn) << "WCreateEx: windows are not supported";
    return nullptr;
}
WindHandle WCreate(uint32_t, ConstPStr, WindowProc, const Rect*, uint64_t, uint32_t, uint64_t) {
    return nullptr;
}
// There are no windows, so nothing happens to them, and questions about them have only one answer.
void WDestroy(WindHandle) {}
void WShow(WindHandle) {}
void WShowEx(WindHandle, uint32_t) {}
void WHide(WindHandle) {}
void WBringToFront(WindHandle) {}
void WActivate(WindHandle, uint32_t) {}
int32_t WIsVisible(WindHandle) {
    return 0;
}
int32_t WIsActive(WindHandle) {
    return 0;
}
int32_t WIsWindow(WindHandle) {
    return 0;
}
MgErr WSetStyle(WindHandle, uint32_t, int64_t, uint32_t) {
    return kErrNotSupported;
}
void WSetTitle(WindHandle, ConstPStr) {}
void WGetTitle(WindHandle, PStr title) {
    title[0] = 0;
}
uint64_t WGetRefCon(WindHandle) {
    return 0;
}
void WSetRefCon(WindHandle, uint64_t) {}
WindowProc WGetHandler(WindHandle) {
    return nullptr;
}
void WSetHandler(WindHandle, WindowProc) {}
WindHandle WFirstWindow() {
    return nullptr;
}
WindHandle WNextWindow(WindHandle) {
    return nullptr;
}
WindHandle WActiveDocWind(uint64_t) {
    return nullptr;
}
void WSetup(WindHandle, WSetupSave* save) {
    *save = {};
}
void WRestore(const WSetupSave*) {}
void WSetClipRectQX(const Rect*, WClipSave* save) {
    if (save) *save = {};
}
void WLimitClipRect(const Rect*, WClipSave* save) {
    if (save) *save = {};
}
void WInvalRect(WindHandle, const Rect*) {}
void WUpdate(WindHandle) {}
int32_t WNeedsDraw(const Rect*) {
    return 0;
}
void WGetRect(WindHandle, Rect* out) {
    *out = {};
}
void WGlobalToLocal(WindHandle, Point*) {}
void WLocalToGlobal(WindHandle, Point*) {}
void WSize(WindHandle, const Rect*, uint32_t, uint32_t) {}
void WMove(WindHandle, int16_t, int16_t) {}
MgErr WSetMinMaxSize(WindHandle, const Point*, const Point*) {
    return kErrNotSupported;
}
int32_t WGetWindowState(WindHandle) {
    return kHiddenWindow;
}
void WSetWindowState(WindHandle, int32_t, uint32_t) {}
void WGetScreenRect(Point, Rect* out) {
    *out = {};
}
MgErr WGetScreenInfo(int16_t, Rect*, int32_t*) {
    return kErrBadArg;
}
int32_t WScreenCount() {
    return 0;
}
void WGetShellRect(uint32_t, Rect* out) {
    *out = {};
}
int32_t WSendEvent(WEvent*) {
    return 0;
}
int32_t WEventAvail() {
    return 0;
}
int32_t WIsAtRootLevel() {
    return 1;
}
uint32_t WStartTimer(WindHandle, uint32_t, int32_t) {
    DbgMsg(kDWarn) << "WStartTimer: timers are not supported";
    return 1;
}
uint32_t WKillTimer(WindHandle, int32_t) {
    return 0;
}
void WBeep() {}

WindHandle WRealWind(WindHandle, bool) {
    return nullptr;
}
bool WIsAssimilated(WindHandle) {
    return false;
}
void WSetEnabled(WindHandle, bool) {}
WindHandle WFindWindowForXWindow(unsigned long) {
    return nullptr;
}
WindHandle WFirstDocWindow() {
    return nullptr;
}
WindHandle WWindowInFront(WindHandle, bool) {
    return nullptr;
}
WindHandle WWindowBehind(WindHandle, bool) {
    return nullptr;
}
bool WGetFrontModal(WindHandle*) {
    return false;
}
uint32_t WSetCursorAll(uint32_t) {
    return 0;
}
MgErr WSetDeferState(WindHandle, uint32_t) {
    return kErrNotSupported;
}
bool WGetDeferState(WindHandle) {
    return false;
}
WindHandle WGetFocusWindow() {
    return nullptr;
}
void WSetFocus(WindHandle) {}
void WSendCloseBox(WindHandle) {}
void WCollectInvals(WindHandle, bool) {}
void WStyleUpdate(WindHandle, bool) {}
bool WUpdateAll() {
    return false;
}
void WFlashRect(WindHandle, const Rect*, uint32_t, int32_t) {}
void WSetIdleRgn(WindHandle, Region, uint32_t) {}
void WGetNormalRect(WindHandle, Rect* out) {
    *out = {};
}
void WSetNormalRect(WindHandle, const Rect*) {}
bool WIsMaximized(WindHandle) {
    return false;
}
bool WIsMinimized(WindHandle) {
    return false;
}
void WSetMaximized(WindHandle, bool) {}
void WSetMinimized(WindHandle, bool) {}
void WNativeDialogSetup() {}
void WNativeDialogRestore() {}
void WSetWindowHost(WindowHost*) {}

void WGetLastMousePoint(Point* out) {
    *out = {};
}
bool WIsMappedVKey(uint16_t) {
    return false;
}
void WEventToLocal(WEvent*) {}

void WStartTrack(uint32_t) {}
void WGetTrackEvent(WEvent* event, uint32_t) {
    *event = {};
    event->what = 5;  // weAbortTrack: nothing can be tracked
}
void WAbortIfTracking(WindHandle) {}
void WEndTrack() {}
void WStartTracking(WindHandle, bool) {}
void WAbortTracking() {}
bool WIsTracking() {
    return false;
}
WindHandle WTrackingWindow() {
    return nullptr;
}

MgErr TSetClipboard(LStrHandle) {
    return kErrGeneric;
}
MgErr TGetClipboard(LStrHandle) {
    return kErrGeneric;
}
MgErr WSetPrimarySelection(const char*, int32_t) {
    return kErrGeneric;
}
MgErr WGetPrimarySelection(LStrHandle) {
    return kErrGeneric;
}
void WCheckClipboardChange() {}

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
