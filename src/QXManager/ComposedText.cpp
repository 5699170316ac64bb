/*
 * Shows a piece of text in a small strip window at the caret, over the text that is being edited.
 * ShowComposedText finds the caret, lays the text out in a record if the text, its font or its
 * password kind has changed, then places the window and draws it at once. The record, the window
 * and what they were made from live in gStrip, so there is one strip at a time, and
 * HandleStripEvent draws from the same record. Empty text or a failed layout takes the strip away.
 */
#include "QXManager/ComposedText.h"

#include <algorithm>
#include <string>

#include "QXManager/Fonts.h"
#include "QXManager/TextRecordPriv.h"
#include "windows/EventQueue.h"
#include "windows/TipStrips.h"
#include "windows/Windows.h"

static struct {
    WindHandle window;  // null: nothing shows
    TextRecord* record;
    std::string text;
    int32_t font;
    bool isPassword;
    Rect r;  // on the screen
} gStrip;

static int32_t HandleStripEvent(WEvent* event, uint64_t, Wind_t*) {
    if (event->what == weWindCreate) WLetMouseThrough(event->window);  // to the text under it
    // The window may be destroyed by others than Hide, and its handle must not be used after that.
    if (event->what == weWindDestroy) gStrip.window = nullptr;
    if (event->what != weWindDraw || !gStrip.record) return 0;
    Rect r;
    WGetRect(event->window, &r);
    const WSetupScope setup(event->window);
    DSelectNormPen(kTipBackground, 0xFFFFFF);
    DPaintRect(&r);
    DDrawTextRecPlain(gStrip.record);
    return 0;
}

static void Hide() {
    // The window goes before the record, because its draw events read the record.
    if (gStrip.window) WDestroy(gStrip.window);
    if (gStrip.record) TDispose(gStrip.record);
    gStrip = {};
}
static bool LayOut(std::string_view text, int32_t font, bool isPassword) {
    if (gStrip.record) TDispose(gStrip.record);
    const Rect nowhere = {};
    gStrip.record =
        TNew(&nowhere, kUnwrapped | (isPassword ? kPasswordText : 0u), reinterpret_cast<const uint8_t*>(text.data()),
             static_cast<int32_t>(text.size()), font, kTipTextColor, kTipBackground);
    if (!gStrip.record) return false;
    Rect r;
    TGetTextBounds(gStrip.record, nullptr, &r);
    const Rect inside = {0, 0, static_cast<int16_t>(RectHeight(&r)), static_cast<int16_t>(RectWidth(&r) + 2)};
    TSetRect(gStrip.record, &inside);
    gStrip.text = text;
    gStrip.font = font;
    gStrip.isPassword = isPassword;
    return true;
}

void ShowComposedText(WindHandle window, std::string_view text) {
    TextPlace place = {{0, 0}, {}, gStandardFonts.system, false};
    const bool isInText = !text.empty() && TGetCaretPlace(window, &place);
    const bool isSame =
        gStrip.window && text == gStrip.text && place.font == gStrip.font && place.isPassword == gStrip.isPassword;
    if (text.empty() || (!isSame && !LayOut(text, place.font, place.isPassword))) return Hide();
    Rect r, panel, room;
    TGetOuterRect(gStrip.record, &r);
    WGetContentRect(window, &panel);
    TXCalText(*gStrip.record);
    const int32_t ascent = TOffsetToPoint(*gStrip.record, 0, true).v;  // both have the same base line
    // Puts the left edge at the caret and the base line on that of the text around it.
    DOffsetRect(&r, panel.left + place.caret.h - r.left, panel.top + place.caret.v - ascent);
    WGetScreenRect({r.top, r.left}, &room);
    if (isInText) {  // it mustn't cover buttons beside that
        room.left = static_cast<int16_t>(panel.left + place.frame.left);
        room.right = static_cast<int16_t>(panel.left + place.frame.right);
    }
    // Text of 300 pixels in a room of 200 hides 100: the window becomes 200 wide and the record
    // begins at -100 in it, so the last 200 pixels show.
    const int32_t hidden = std::max(RectWidth(&r) - RectWidth(&room), 0);  // its end shows
    PinRectInRect(&room, &r);
    r.right = static_cast<int16_t>(r.right - hidden);
    // The same text at the same place is already on the screen and needs no drawing.
    if (isSame && DEqualRect(&r, &gStrip.r)) return;
    const Rect inside = {0, static_cast<int16_t>(-hidden), static_cast<int16_t>(RectHeight(&r)),
                         static_cast<int16_t>(RectWidth(&r))};
    TSetRect(gStrip.record, &inside);
    gStrip.r = r;
    if (gStrip.window)
        WSize(gStrip.window, &r, 0, 0);
    else
        gStrip.window = WCreateEx(kTipStyle, reinterpret_cast<ConstPStr>(""), HandleStripEvent, &r, 0, 1, 0, 0);
    if (!gStrip.window) return;
    WInvalRect(gStrip.window, nullptr);
    WUpdate(gStrip.window);
}
