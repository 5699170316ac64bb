/*
 * Shows one small tip window at a time and keeps its whole state in gTip. WShowTipStrip takes a
 * finished rectangle, while WShowHelpTip measures the text and looks for a place near the target.
 * Both store text, font, margin and style in gTip before they call Show, which lays out the text
 * and creates the window. HandleTipEvent then draws the tip and passes input on to the windows
 * below. Taking a tip down has two steps, Hide and then Dispose, because a click must still find
 * the owner in between.
 */
#include "windows/TipStrips.h"

#include <algorithm>
#include <string>

#include "QXManager/Fonts.h"
#include "QXManager/Images.h"
#include "QXManager/TextRecord.h"
#include "menus/Menus.h"
#include "mgcore/DebugStream.h"
#include "qxrt/Images.h"
#include "qxrt/Time.h"
#include "windows/Input.h"
#include "windows/ManagerSettings.h"
#include "windows/WindowsPriv.h"

namespace {

constexpr uint32_t kTipBackground = 0x0100002B, kTipTextColor = 0x0100002C;  // colours of the desktop
constexpr int16_t kHelpMargin = 4, kScreenEdge = 3;

// Window, image and record belong to the present tip and go with Dispose. Text and font stay until
// the next tip replaces them or DisposeTip runs.
struct Tip {
    WindHandle window, owner;
    bool isShown, isHelp;
    std::string text;
    int32_t font = -1;  // owned
    uint32_t textStyle;
    int16_t margin;
    TextRecord* record;
    int32_t image;  // for drawing off-screen, to avoid flickering
    // The tick at which WShowTipStrip last went on to show a tip. 0 means not yet, so a tick of 0
    // is stored as 1.
    uint32_t shownAt;
    void (*hidden)();
    void (*expired)();
} gTip;

const uint8_t* Bytes(const std::string& text) {
    return reinterpret_cast<const uint8_t*>(text.data());
}
int32_t Length(const std::string& text) {
    return static_cast<int32_t>(text.size());
}

// Copies the bytes, so the caller's buffer may go afterwards. A negative length counts as 0.
void SetText(const uint8_t* text, int32_t length) {
    if (length <= 0) DbgMsg(kDWarnInternal) << "Showing an empty tip strip is not a good idea.";
    gTip.text.assign(reinterpret_cast<const char*>(text), static_cast<size_t>(std::max(length, 0)));
}
// Retains the new font before it disposes of the previous one. In the other order, setting the
// same font again could free it in between.
void SetFont(int32_t font) {
    const int32_t previous = gTip.font;
    gTip.font = TRetainFont(font);
    if (previous >= 0) TDisposeFont(previous);
}

// Uses just the size of the rectangle, since the record is drawn in the window's own coordinates.
// The margin, text and style in gTip must be set before.
void LayOut(const Rect& global) {
    if (gTip.record) TDispose(gTip.record);
    const Rect inside = {gTip.margin, gTip.margin, static_cast<int16_t>(global.bottom - global.top),
                         static_cast<int16_t>(global.right - global.left)};
    gTip.record = TNew(&inside, gTip.textStyle | kUnwrapped, Bytes(gTip.text), Length(gTip.text), gTip.font,
                       kTipTextColor, kTipBackground);
    if (!gTip.record) return;
    Rect text;
    TGetTextBounds(gTip.record, nullptr, &text);
    // The text was laid out unwrapped to learn its natural width. It gets wrapped only if that is
    // more than the space inside.
    if (RectWidth(&text) > RectWidth(&inside)) TSetFlags(gTip.record, gTip.textStyle | kWrapWords, false);
}

void Draw(WindHandle window) {
    Rect r;
    WGetRect(window, &r);
    const WSetupScope setup(window);
    // The first draw creates the image, and later ones fit it to the window's present size. If
    // that fails, the same drawing calls below go straight to the window, which may flicker but
    // still shows the tip.
    const MgErr err =
        gTip.image ? IResizePixmap(gTip.image, window, &r, 0, 0) : ICreatePixmap(window, &r, 0, &gTip.image, 0);
    IPortSave port;
    if (!err) IOpen(gTip.image, &port);
    DSelectNormPen(kTipBackground, 0xFFFFFF);
    DPaintRect(&r);
    if (gTip.record) DDrawTextRecPlain(gTip.record);
    if (!err) {
        IClose(gTip.image, &port);
        IDraw(gTip.image, nullptr, &r, 0, 0);
    }
}

// Keeps the window, the owner and the record for Dispose. The hook runs first, while
// WTipStripOwner and WTipStripWindow still answer. It must not call WMenuBarState, which would
// come back here and call the hook again. Stopping the timer keeps an old time-out from ending a
// later tip.
void Hide() {
    if (gTip.hidden) gTip.hidden();
    gTip.isShown = gTip.isHelp = false;
    WKillTimer(kApplicationWindow, kTipTimer);
    if (gTip.window) WHide(gTip.window);
}
// Call Hide before, since this leaves isShown as it is. The handles become null, so a second call
// does nothing.
void Dispose() {
    if (gTip.window) WDestroy(gTip.window);
    gTip.window = gTip.owner = nullptr;
    if (gTip.image) IRelease(gTip.image);
    gTip.image = 0;
    if (gTip.record) TDispose(gTip.record);
    gTip.record = nullptr;
}

// Passes on an event over the tip to the window below it.
void Forward(WEvent event) {
    // Without an owner, the window with the focus gets the event. The tip itself is excluded,
    // since its handler would forward the event again without end.
    const WindHandle target = gTip.owner ? gTip.owner : WGetFocusWindow();
    if (!target || target == gTip.window || !WIsWindow(target)) return;
    event.window = event.input.target = target;
    // The local place was relative to the tip, so it is worked out anew for the target from the
    // global one.
    event.input.where = event.input.globalWhere;
    WGlobalToLocal(target, &event.input.where);
    WSendEvent(&event);
}

int32_t HandleTipEvent(WEvent* event, uint64_t, Wind_t*) {
    switch (event->what) {
        case weWindDraw:
            if (gTip.isShown) Draw(event->window);
            break;
        // Forgets the handles, so that a later Hide or Dispose doesn't touch a destroyed window.
        case weWindDestroy:  // all windows are destroyed when the engine ends
            gTip.window = gTip.owner = nullptr;
            break;
        case weMouseDown:
        case wePopupClick:
        case weMouseWheel: {
            // Remembered before the click is passed on, since handling the click may change the
            // owner or the focus.
            const WindHandle target = gTip.owner ? gTip.owner : WGetFocusWindow();
            // Not WMenuBarState, which would also clear the owner that Forward needs.
            Hide();
            Forward(*event);
            // If the click has given the focus to another window, such as a new dialog, that
            // window keeps it.
            if (target && WIsWindow(target) && (!WGetFocusWindow() || WGetFocusWindow() == target))
                WActivate(target, 1);
            if (!gTip.isShown) Dispose();  // else another tip has been shown meanwhile
            break;
        }
        case weMouseUp:
        case weMouseMove:
        case weMouseIdle:
            Forward(*event);
            break;
        // Keys go to the active document window rather than to the owner, with the place converted
        // for that window.
        case weKey: {
            const WindHandle active = WActiveDocWind(0);
            if (!active || active == gTip.window) break;
            WEvent key = *event;
            key.window = active;
            WEventToLocal(&key);
            WSendEvent(&key);
            break;
        }
        case weLeaveWindow:
            WMenuBarState();
            break;
        default:
            break;
    }
    return 0;
}

// The record and isShown are ready before the window exists, because a draw event without isShown
// is ignored and one without a record paints just the background. If there is no window, isShown
// is taken back.
MgErr Show(WindHandle owner, const Rect& r) {
    if (DEmptyRect(&r))
        DbgMsg(kDWarnInternal) << "Tip strip created with bogus window rectangle. Should you be showing this tip "
                                  "strip at all?";
    gTip.isShown = true;
    gTip.owner = owner;
    LayOut(r);
    gTip.window = WCreateEx(kTipStyle, reinterpret_cast<ConstPStr>(""), HandleTipEvent, &r, 0, 1, 0, 0);
    if (!gTip.window) {
        gTip.isShown = false;
        return kErrNoMemory;
    }
    WUpdate(gTip.window);
    return kErrNone;
}

// Moves the top left corner to (h, v) and keeps the size.
Rect Moved(Rect r, int32_t h, int32_t v) {
    DOffsetRect(&r, h - r.left, v - r.top);
    return r;
}

// Places the tip on the side where it is closest to the target, without covering it. Prefers places below and above.
Rect PlaceHelp(Point size, const Rect& target, const Rect* keptClear) {
    Point centre, clearCentre;
    RectCentroid(&target, &centre);
    Rect screen, clear = target;
    WGetScreenRect(centre, &screen);
    DInsetRect(&screen, kScreenEdge, kScreenEdge);
    // Makes the places at the sides one pixel worse, so that below and above win when all are
    // equally near. For a target from 100 to 200 across, a tip at the left ends at 90, which is 11
    // from 101, while a tip below has a gap of 10.
    DInsetRect(&clear, 1, 0);
    if (keptClear) clear = *keptClear;
    RectCentroid(&clear, &clearCentre);
    // Tips at the sides sit a little below the centre: by 20, or less for a very low area. A
    // height of 6 gives 16.
    const int32_t shift = keptClear ? std::min(20, RectHeight(&clear) + 10) : 20;
    const int32_t besideV = clearCentre.v + shift - size.v / 2, centredH = clearCentre.h - size.h / 2;
    const Rect shape = {0, 0, size.v, size.h};
    enum { kLeft, kRight, kBelow, kAbove, kSides };
    Rect places[kSides] = {Moved(shape, target.left - 10 - size.h, besideV), Moved(shape, target.right + 10, besideV),
                           Moved(shape, centredH, target.bottom + 10),
                           Moved(shape, centredH, target.top - 10 - size.v)};
    int32_t gaps[kSides];
    bool isIn[kSides];
    for (int i = 0; i < kSides; i++) {
        // Pinning to the screen can push a place back over the target. Such a place is ruled out
        // here.
        PinRectInRect(&screen, &places[i]);
        isIn[i] = !DSectRect(&places[i], &target, nullptr);
    }
    // The gaps count from the clear area, which may differ from the target that the places were
    // built around.
    gaps[kLeft] = clear.left - places[kLeft].right;
    gaps[kRight] = places[kRight].left - clear.right;
    gaps[kBelow] = places[kBelow].top - clear.bottom;
    gaps[kAbove] = clear.top - places[kAbove].bottom;
    int best = -1;
    // On equal gaps the earlier side wins, so below comes before above.
    for (int i = 0; i < kSides; i++)
        if (isIn[i] && (best < 0 || gaps[i] < gaps[best])) best = i;
    // A side gives way to a free place below or above with a gap of up to 44, even if the side is
    // nearer. With 11 at the left and 30 below, the tip goes below.
    if (best == kLeft || best == kRight) {
        if (isIn[kBelow] && gaps[kBelow] <= 44)
            best = kBelow;
        else if (isIn[kAbove] && gaps[kAbove] < 45)
            best = kAbove;
    }
    if (best >= 0) return places[best];
    // No side is free, for example because the target fills the screen. The tip then covers the
    // target's centre.
    Rect over = Moved(shape, centre.h - size.h / 2, centre.v - size.v / 2);
    PinRectInRect(&screen, &over);
    return over;
}

}  // namespace

MgErr WShowTipStrip(WindHandle owner, const uint8_t* text, int32_t length, const Rect* r, int32_t font,
                    uint32_t textStyle, int16_t margin) {
    constexpr uint32_t kLeastMs = 20;  // the least time between tips, since this is called at every move of the mouse
    const uint32_t now = MilliSecs();
    // The unsigned difference stays right when the tick counter wraps: from 0xFFFFFFFA to 4 are 10
    // ms, so this call is skipped. The caller gets kErrNone although nothing was shown.
    if (gTip.shownAt && now - gTip.shownAt < kLeastMs) return kErrNone;
    if (!WStartUserInterface()) return kErrNoMemory;
    if (gTip.isShown) {
        Rect present;
        WGetContentRect(gTip.window, &present);
        // The same tip stays up instead of being rebuilt. Style and margin aren't compared. The
        // lengths must be compared before the bytes, since std::equal reads `length` bytes of both
        // texts.
        if (DEqualRect(&present, r) && font == gTip.font && Length(gTip.text) == length &&
            std::equal(text, text + length, Bytes(gTip.text)))
            return kErrNone;
        WMenuBarState();
    }
    gTip.shownAt = now ? now : 1;
    SetText(text, length);
    SetFont(font);
    gTip.isHelp = false;
    gTip.margin = margin;
    gTip.textStyle = textStyle;
    return Show(owner, *r);
}

MgErr WShowHelpTip(WindHandle owner, const uint8_t* text, int32_t length, const Rect* target, const Rect* clear,
                   uint32_t timeoutMs) {
    constexpr uint32_t kNoTimeout = 0xFFFFFFFF;
    // Answers kErrNone when tips are switched off or a menu is open, so success doesn't mean that
    // a tip shows.
    if (!gManagerSettings.showsTips || IsMenuTracked()) return kErrNone;
    // The tip would stay, since a window behind a modal one gets no mouse events.
    if (gWM.frontModal && gWM.frontModal != owner && !(WGetStyle(owner) & (kFloaterStyle | kOnTopStyle)))
        return kErrNone;
    if (!WStartUserInterface()) return kErrNoMemory;
    WMenuBarState();
    SetText(text, length);
    SetFont(gStandardFonts.system);
    gTip.isHelp = true;
    gTip.margin = kHelpMargin;
    gTip.textStyle = kAlignCenter;
    if (timeoutMs != kNoTimeout) {
        // WStartTimer leaves a timer alone that already runs with the same number, so the old one
        // must go for the new time-out to count.
        WKillTimer(kApplicationWindow, kTipTimer);
        WStartTimer(kApplicationWindow, timeoutMs, kTipTimer);
    }
    Point size;
    WMeasureTipStripText(&size, text, length, gTip.font);
    return Show(owner, PlaceHelp(size, *target, clear));
}

// Lays out the text in a temporary record and adds the help margin on all sides: a text of 92 by
// 14 gives 100 by 22. The size stays 0 for an empty text or when there is no memory for the
// record.
void WMeasureTipStripText(Point* size, const uint8_t* text, int32_t length, int32_t font) {
    *size = {};
    if (length <= 0) return;
    const Rect nowhere = {};
    TextRecord* const record = TNew(&nowhere, kUnwrapped, text, length, font, kTipTextColor, kTipBackground);
    if (!record) return;
    Rect bounds, screen;
    TGetTextBounds(record, nullptr, &bounds);
    WGetScreenRect({0, 0}, &screen);
    // Leaves room for edge and margin on both sides. On a screen 1920 wide, text wraps at 1906,
    // and the tip gets at most 1914, which fits between the edges that PlaceHelp keeps.
    DInsetRect(&screen, kScreenEdge + kHelpMargin, 0);
    if (RectWidth(&bounds) > RectWidth(&screen)) {
        TSetFlags(record, kWrapWords, false);
        TSetRect(record, &screen);
        TGetTextBounds(record, nullptr, &bounds);
    }
    TDispose(record);
    *size = {static_cast<int16_t>(RectHeight(&bounds) + 2 * kHelpMargin),
             static_cast<int16_t>(RectWidth(&bounds) + 2 * kHelpMargin)};
}

// Changes the text in the existing window, without the hooks and without touching the time-out.
void WUpdateTipStripText(const uint8_t* text, int32_t length) {
    if (!gTip.isShown || (Length(gTip.text) == length && std::equal(text, text + length, Bytes(gTip.text)))) return;
    SetText(text, length);
    Point size, centre;
    WMeasureTipStripText(&size, text, length, gStandardFonts.system);
    // The width grows in steps, so that it doesn't change with each character.
    size.h = static_cast<int16_t>(((size.h + 9) / 10 + 1) * 10);
    Rect r;
    WGetContentRect(gTip.window, &r);
    RectCentroid(&r, &centre);
    // The tip grows or shrinks around its present centre.
    if (size.h != RectWidth(&r) || size.v != RectHeight(&r)) {
        DSetRectCtr(&r, centre.h, centre.v, size.h, size.v);
        WSize(gTip.window, &r, 0, 0);
    }
    // Needed even at the same size, since the record still has the old text.
    LayOut(r);
    WInvalRect(gTip.window, nullptr);
    WUpdate(gTip.window);
}

// Without a tip it returns before Hide, so the hook isn't called for nothing.
bool WMenuBarState() {
    if (!gTip.isShown) return false;
    Hide();
    Dispose();
    return true;
}
bool WGetManagerState() {
    return gTip.isShown;
}
bool WTipStripIsHelp() {
    return gTip.isHelp;
}
// Tests isShown because gTip.owner outlives Hide until Dispose.
WindHandle WTipStripOwner() {
    return gTip.isShown ? gTip.owner : nullptr;
}
WindHandle WTipStripWindow() {
    return gTip.isShown ? gTip.window : nullptr;
}
void WSetTipStripHooks(void (*hidden)(), void (*expired)()) {
    gTip.hidden = hidden;
    gTip.expired = expired;
}
// The expired hook runs first, while the tip still shows, and the hidden hook follows from Hide.
// WCheckTimers has released its lock by then, which Hide needs for WKillTimer.
void TipTimerFired() {
    if (gTip.expired) gTip.expired();
    WMenuBarState();
}
// Hides the tip first, since the reset forgets its handles. The reset also drops both hooks and
// sets the font to -1, so a second call does nothing.
void DisposeTip() {
    WMenuBarState();
    if (gTip.font >= 0) TDisposeFont(gTip.font);
    gTip = {};
}
