// The caret, the selection on the screen, and the text that has the keyboard. Selections are shown by inverting them:
// each must be hidden once after it was shown, and the record knows whether it is.
#include "QXManager/Colors.h"
#include "QXManager/TextRecordPriv.h"
#include "mgcore/DebugStream.h"
#include "qxrt/Occurrences.h"
#include "qxrt/Time.h"
#include "qxrt/Windows.h"
#include "windows/EventQueue.h"
#include "windows/Windows.h"

namespace {

MagicCookie gCaretOccurrence, gCaretHandler;
WindHandle gBlinkWindow;  // window of the next blink; only one is ever scheduled
// The text that scheduled last. It is only compared with other records, not followed.
const TextRecord* gBlinkingText;

// The caret that shows where dragged text would land. No text means that no drag is under way. The
// colours are kept from showing until hiding, because only the same inversion brings the old
// pixels back.
struct {
    TextRecord* text;
    uint64_t value;
    int32_t offset;
    bool shown;
    uint64_t colors;
} gDrop;

// Sends an event to the window, whose owner knows which text is active now.
void TCaretBlinkHandler(void*) {
    const WindHandle window = gBlinkWindow;
    // Cleared before the event is sent: if its handling schedules the next blink, that sets the
    // window again and must not be wiped afterwards.
    gBlinkWindow = nullptr;
    if (!window || !WIsWindow(window)) return;
    WEvent event = {};
    event.what = weKey;
    event.window = window;
    event.input.virtualKey = kCaretBlinkEvent;
    WSendEvent(&event);
}

void TScheduleCaretBlink(TextRecord& r, int32_t delayMs) {
    // Both are made at the first use and kept for all texts. If one can't be made, the next call
    // tries again.
    if (!gCaretOccurrence) gCaretOccurrence = AllocOccur();
    if (gCaretOccurrence && !gCaretHandler)
        gCaretHandler = AllocOccurHdlr(gCaretOccurrence, TCaretBlinkHandler, nullptr);
    if (!gCaretHandler) return;  // the caret doesn't blink
    // A later call takes the blink over from whichever text had it, without clearing that text's
    // kBlinkScheduled flag; CancelBlink allows for this.
    gBlinkingText = &r;
    gBlinkWindow = gCurWind;
    OnOccurrence(gCaretHandler, 1);
    OccurAtTime(gCaretOccurrence, MilliSecs() + uint32_t(delayMs));
}
void CancelBlink(TextRecord& r) {
    if (!r.Is(kBlinkScheduled)) return;
    // The record's own flag goes in any case, but the shared occurrence is cancelled only if this
    // text still owns it.
    r.Set(kBlinkScheduled, false);
    if (gBlinkingText != &r) return;  // another text's caret blinks now
    CancelOnOccur(gCaretHandler);
    gBlinkingText = nullptr;
    gBlinkWindow = nullptr;
}

void ShowDropCaret(bool on) {
    // Inverting twice would undo the first time, so a call that asks for the present state must do
    // nothing.
    if (!gDrop.text || gDrop.shown == on) return;
    gDrop.shown = on;
    if (on) gDrop.colors = HighlightColors(*gDrop.text);
    THiliteRange(*gDrop.text, gDrop.offset, true, gDrop.offset, true, gDrop.colors);
}

}  // namespace

void TActivate(TextRecord* text, bool redraw) {
    gTextErr = 0;
    if (!GivenText(text) || text->Is(kActiveText)) return;
    // The flag must be set before TUpdateCaret, which ignores texts that aren't active. The text
    // is drawn before its selection is inverted, as drawing it later would spoil the highlight.
    text->Set(kActiveText, true);
    if (redraw) DDrawTextRecPlain(text);
    TXCalText(*text);
    TUpdateCaret(*text, 1000, redraw);
}
void TDeactivate(TextRecord* text, bool redraw) {
    if (!GivenText(text) || !text->Is(kActiveText)) return;
    TextRecord& r = *text;
    const bool staysShown = r.flags & kShowsSelection;
    // Toggles only if what is on the screen differs from what an inactive text shows. It has to
    // come before line and flag are reset below, since TToggleHilite goes by the flag.
    if (redraw && r.Is(kHighlightDrawn) != staysShown) TToggleHilite(r);
    CancelBlink(r);
    r.Set(kHighlightDrawn, staysShown);
    r.Set(kActiveText, false);
    // The area is redrawn only for a text without a background of its own, or one whose owner
    // paints.
    if (!redraw || r.Is(kTooSmall) || (r.background != kNoColor && !(r.flags & kOwnerPaints))) return;
    Rect outer;
    TGetOuterRect(text, &outer);
    WInvalRect(gCurWind, &outer);
}

void TToggleHilite(TextRecord& r) {
    if (r.Is(kTooSmall)) return;
    if (!r.laidOut) {
        DbgMsg(kDWarnInternal) << "Why do we not have a sysTE?";
        return;
    }
    TXCalText(r);  // the text may have changed
    // The flag is turned first and then passed on, so record and screen change together.
    r.Set(kHighlightDrawn, !r.Is(kHighlightDrawn));
    HiliteSelection(r, r.Is(kHighlightDrawn));
}
void TUpdateCaret(TextRecord& r, int32_t delayMs, bool draw) {
    if (!r.Is(kActiveText)) return;
    if (!draw) {
        // Only the record is changed here; nothing is inverted.
        r.Set(kHighlightDrawn, true);
    } else if (!r.Is(kHighlightDrawn) && !r.Is(kTooSmall)) {
        TXCalText(r);
        TToggleHilite(r);
    }
    // Only an insertion point blinks, not a selected range, and kEditable must be the sole flag
    // set among those of kAnySelection.
    if (r.selStart == r.selEnd && (r.flags & kAnySelection) == kEditable) {
        r.Set(kBlinkScheduled, true);
        TScheduleCaretBlink(r, delayMs);
    } else {
        CancelBlink(r);
    }
}
void THideCaret(TextRecord& r, bool draw) {
    if (draw && r.Is(kHighlightDrawn)) TToggleHilite(r);
    CancelBlink(r);
}
void TCaretBlink(TextRecord* text) {
    // A blink event that was already on its way when the blink was cancelled ends here.
    if (!text || !text->Is(kBlinkScheduled)) return;
    TXCalText(*text);
    TToggleHilite(*text);
    // Each blink schedules the next, so the caret is on for half a second and off for half a
    // second.
    TScheduleCaretBlink(*text, 500);
}

void TDropCaretBegin(TextRecord* text, Point p, uint64_t value) {
    if (!text || text == gDrop.text) return;
    // The old caret must be hidden while gDrop still holds its text, offset and colours.
    TDropCaretEnd();
    TXCalText(*text);
    gDrop = {text, value, TPointToOffsetInternal(*text, p, nullptr), false, 0};
    ShowDropCaret(true);
}
void TDropCaretMove(TextRecord* text, Point p) {
    if (!text || text != gDrop.text) return;
    const int32_t offset = TPointToOffsetInternal(*text, p, nullptr);
    if (offset == gDrop.offset) return;
    // Hidden at the old offset before the new one is stored, or the old caret would stay on the
    // screen.
    ShowDropCaret(false);
    gDrop.offset = offset;
    ShowDropCaret(true);
}
// Text and offset are kept, so a later move to another offset shows the caret again.
void TDropCaretHide() {
    ShowDropCaret(false);
}
void TDropCaretEnd() {
    ShowDropCaret(false);
    gDrop = {};
}
void ForgetDropCaret(const TextRecord* text) {
    // Forgets the text without drawing, so a caret still shown is not inverted back.
    if (gDrop.text == text) gDrop = {};
}
int32_t TGetDropOffset() {
    // Is 0 when no drag is under way, which can't be told from the start of a text.
    return gDrop.offset;
}

bool TMgrInit() {
    return InitXFonts();
}
void TMgrFinish() {
    TXFinishFonts();
    // The handler goes before the occurrence it was made for.
    if (gCaretHandler) DeallocOccurHdlr(gCaretHandler);
    if (gCaretOccurrence) DeallocOccur(gCaretOccurrence);
    gCaretHandler = gCaretOccurrence = 0;
    gBlinkWindow = nullptr;
    gBlinkingText = nullptr;
    gDrop = {};
}
