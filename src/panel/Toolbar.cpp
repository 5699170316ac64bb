/*
 * Draws the run, abort, pause and text entry buttons of a panel, follows the mouse over them and
 * carries out clicks. LookOf derives a button's appearance from the state of the VI at each call,
 * and drawing, hit testing, clicking and tips all rely on it, so they agree without a stored copy.
 * A click goes first to the retrieval bar and the font button, then through ButtonAt and
 * TrackButton to Press, which hands it to the execution behavior of the VI. What is kept between
 * events is the hovered button. Programs and dialogs can close the panel during a click, so
 * watchers are tested before it is used again.
 */
#include "panel/Toolbar.h"

#include <iterator>
#include <string>

#include "QXManager/Above.h"
#include "QXManager/Fades.h"
#include "QXManager/TextRecord.h"
#include "context/ExecBehaviors.h"
#include "debugger/VIDebugger.h"
#include "execsupp/ErrorClusters.h"
#include "execsys/DataSpace.h"
#include "heapobjs/Above.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjWatcher.h"
#include "linker/ExplainVI.h"
#include "mgcore/ResourceManager.h"
#include "mgcore/Settings.h"
#include "panel/AbortButton.h"
#include "panel/Above.h"
#include "panel/KeyFocus.h"
#include "panel/PanelLog.h"
#include "panel/Retrieval.h"
#include "panel/TextStyleRing.h"
#include "panel/WindowAreas.h"
#include "qxrt/Drawing.h"
#include "qxrt/Images.h"
#include "vi/Above.h"
#include "vi/VI.h"
#include "vi/VISet.h"
#include "windows/EventQueue.h"
#include "windows/TipStrips.h"
#include "windows/Windows.h"

namespace {

constexpr uint32_t kFace = 0xE0E0E0, kEdge = 0x666666, kDark = 0x202020, kFaded = 0xA0A0A0, kRed = 0xC00000,
                   kGreen = 0x2E8B2E, kPressed = 0xB8B8B8, kHovered = 0xF4F4F4;
constexpr uint32_t kTipDelayMs = 800, kTipTimeMs = 10000;

// The values index kPlaces and the tip texts, so all three must keep the same order, with kButtons
// last as their count. kNone must never be used as an index.
enum Button : int32_t { kNone = -1, kRun, kFreeRun, kAbort, kPause, kEnterText, kButtons };
// Top, left, bottom, right, relative to the corner of the band. The last entry, for text entry,
// lies leftmost.
constexpr Rect kPlaces[kButtons] = {
    {2, 52, 21, 72}, {2, 73, 21, 93}, {2, 99, 21, 119}, {2, 120, 21, 140}, {2, 5, 21, 25}};  // the places in the band

// A missing button can't be hit, and a grey one swallows the click. A broken one, which only the
// run button can be, explains itself instead of running. One that is on still takes clicks, except
// for the run button.
enum class Look : uint8_t { kMissing, kReady, kOn, kGrey, kBroken };

// True when the VI has been compiled for debugging.
bool CanPause(const VirtualInstrument& vi) {
    const DataSpace* const space = vi.Execution().DataBlock();
    // Needs all three: the debugging flag, a data block, and more than one table entry. The block
    // is tested before its header is read.
    return vi.GetInstrState() & viDebugCapable && space && space->Header()->nHiliteTableEntries > 1;
}

bool HidesFreeRun() {
    return GetSetting("ButtonBar.SuppressContinuousRunButton");
}

bool IsOutOfRange(const VirtualInstrument& vi) {
    // The controls are searched only while the VI is idle, so a value that goes out of range
    // during a run doesn't make the arrow look broken.
    return vi.GetExecState() & kVIIsIdle && !FindControlOutOfRange(vi.GetFPHeap()).empty();
}

// The order of the tests decides where several conditions hold. State 0 means that the VI can't
// run.
Look LookOf(const VirtualInstrument& vi, Button button) {
    const uint32_t state = vi.GetExecState();
    // Compares the whole state, not a bit. The flags below exclude this case, so that a suspended
    // VI counts neither as called nor as running.
    const bool isSuspended = state == kVIRunsTopLevel;  // called by a program; the user can run it by hand
    // A reserved VI that is idle is not called in this sense unless it is a clone, because
    // MayStartForUser accepts it.
    const bool isCalled = state & kVIIsReserved && !isSuspended && !MayStartForUser(vi);
    const bool runs = state & (kVIRuns | kVIDataSpaceRuns) && !isSuspended;
    const bool runsBesideCalls = state == (kVIRuns | kVIIsReserved) && !vi.IsClone();  // those run in clones
    const bool isControlledElsewhere = IsControlledElsewhere(&vi);
    const auto isHidden = [&](uint16_t bit) { return vi.hiddenButtons & bit; };
    switch (button) {
        case kRun:
            // The option to hide the button yields when the VI is broken or suspended: the user
            // can then still ask for the reason, or run it.
            if (isHidden(kNoRunButton) && state && !isSuspended) return Look::kMissing;
            if (!state || IsOutOfRange(vi)) return Look::kBroken;
            // Running goes before grey: a VI that runs as part of a caller shows a lit arrow, not
            // a faded one.
            return runs ? Look::kOn : isCalled || isControlledElsewhere ? Look::kGrey : Look::kReady;
        case kFreeRun:
            if (isSuspended) return Look::kReady;  // without the button the caller would wait for ever
            // A called VI normally loses this button, but keeps it while it runs on its own beside
            // calls.
            if (isHidden(kNoFreeRunButton) || isHidden(kNoRunButton) || !state || (isCalled && !runsBesideCalls) ||
                HidesFreeRun() || IsOutOfRange(vi))
                return Look::kMissing;
            return vi.Execution().GetFreeRun() ? Look::kOn : isControlledElsewhere ? Look::kGrey : Look::kReady;
        case kAbort:
            if (isHidden(kNoAbortButton)) return Look::kMissing;
            // A suspended VI isn't counted in runs, and has to be named here to be abortable.
            return runs || isSuspended ? Look::kReady : Look::kGrey;
        case kPause:
            if (isHidden(kNoPauseButton) || !state || !CanPause(vi)) return Look::kMissing;
            return StandsStill(vi) ? Look::kOn : Look::kReady;
        case kEnterText:
            return HasNewText(vi.GetFPHeap()) ? Look::kReady : Look::kMissing;
        default:
            return Look::kMissing;
    }
}
bool HasToolbar(const VirtualInstrument* vi) {
    return vi && IsStandardLikeVI(vi->GetKind());
}

Rect PlaceOf(const Rect& band, Button button) {
    // With a band at left 10 and top 30, the run button's {2, 52, 21, 72} becomes {32, 62, 51,
    // 82}.
    Rect place = kPlaces[button];
    DOffsetRect(&place, band.left, band.top);
    return place;
}
Button ButtonAt(ObjectHeap* heap, Point where) {
    Rect toolbar, band;
    const VirtualInstrument* const vi = HeapGetVI(heap);
    // A result other than kNone implies that the heap has a VI, which callers rely on when they
    // dereference it. While records are shown the band belongs to the retrieval bar.
    if (!HasToolbar(vi) || IsRetrieving(*vi) || !GetStatePanelRect(heap, &toolbar, &band)) return kNone;
    for (int32_t i = 0; i < kButtons; i++) {
        const Rect place = PlaceOf(band, Button(i));
        if (DPtInRect(PackPoint(where), &place)) return LookOf(*vi, Button(i)) == Look::kMissing ? kNone : Button(i);
    }
    return kNone;
}

// One for all panels, as the mouse is on one button at a time. The heap is null whenever no button
// is hovered.
struct {
    const ObjectHeap* heap = nullptr;  // never followed: the panel may have gone
    Button button = kNone;
} gHovered;

// Pictures, drawn around the middle of the button.
void PaintShape(Point middle, std::initializer_list<Point> shape, uint32_t color) {
    // Points have the vertical offset first. The array holds eleven corners at most, because the
    // first is repeated behind the last; the octagon's eight fill nine places.
    Point points[12];
    int32_t last = 0;
    for (const Point& p : shape) points[last++] = {int16_t(middle.v + p.v), int16_t(middle.h + p.h)};
    points[last] = points[0];
    DSelectNormPen(color, 0);
    DPaintPoly(points, last, 1);
}
void DrawArrow(Point middle, uint32_t color) {
    PaintShape(middle, {{-2, -7}, {-2, 0}, {-6, 0}, {0, 7}, {6, 0}, {2, 0}, {2, -7}}, color);
}
void DrawArrowBack(Point middle, uint32_t color) {
    PaintShape(middle, {{-2, 7}, {-2, 0}, {-6, 0}, {0, -7}, {6, 0}, {2, 0}, {2, 7}}, color);
}
void DrawTurningArrows(Point middle, uint32_t color) {
    DSelectNormPen(color, 0);
    // Two arcs of 140 degrees that start 180 degrees apart leave two gaps of 40, where the
    // arrowheads go.
    const Rect ring = {int16_t(middle.v - 6), int16_t(middle.h - 6), int16_t(middle.v + 6), int16_t(middle.h + 6)};
    DFrameArc(&ring, 110, 140);
    DFrameArc(&ring, 290, 140);
    PaintShape(middle, {{-1, 2}, {-1, 9}, {4, 5}}, color);
    PaintShape(middle, {{0, -9}, {0, -2}, {-5, -6}}, color);
}
void DrawOctagon(Point middle, uint32_t color) {
    PaintShape(middle, {{-6, -3}, {-6, 3}, {-3, 6}, {3, 6}, {6, 3}, {6, -3}, {3, -6}, {-3, -6}}, color);
}
void DrawBars(Point middle, uint32_t color) {
    PaintShape(middle, {{-6, -5}, {-6, -1}, {6, -1}, {6, -5}}, color);
    PaintShape(middle, {{-6, 2}, {-6, 6}, {6, 6}, {6, 2}}, color);
}
void DrawTick(Point middle, uint32_t color) {
    PaintShape(middle, {{0, -6}, {-2, -4}, {1, -1}, {-6, 5}, {-4, 7}, {5, -1}}, color);
}
void DrawCrack(Point middle) {  // for the arrow of a VI that cannot run
    // Drawn over the finished arrow in the colour of the face, twice and one pixel apart, so that
    // the arrow seems split.
    DSelectNormPen(kFace, 0xFFFFFF);
    for (const int16_t shift : {int16_t{-1}, int16_t{0}}) {
        const Point crack[] = {{int16_t(middle.v - 7), int16_t(middle.h + 1 + shift)},
                               {int16_t(middle.v - 2), int16_t(middle.h - 2 + shift)},
                               {int16_t(middle.v + 1), int16_t(middle.h + 2 + shift)},
                               {int16_t(middle.v + 7), int16_t(middle.h - 1 + shift)}};
        DPolyLine(crack, 3);
    }
}

void DrawButton(ObjectHeap* heap, const Rect& band, Button button, bool isPressed) {
    const Look look = LookOf(*HeapGetVI(heap), button);
    const Rect place = PlaceOf(band, button);
    const bool isHovered = gHovered.heap == heap && gHovered.button == button;
    // A missing button is still painted with the colour of the ground, which erases the picture it
    // had before. Pressed goes before hovered, since the mouse is on the button in both cases.
    const uint32_t face = look == Look::kMissing ? kFace : isPressed ? kPressed : isHovered ? kHovered : kFace;
    DSelectNormPen(face, 0xFFFFFF);
    DPaintRect(&place);
    if (look == Look::kMissing) return;
    const Point middle = {int16_t((place.top + place.bottom) / 2), int16_t((place.left + place.right) / 2)};
    const bool isGrey = look == Look::kGrey;
    if (button == kRun) {
        DrawArrow(middle, isGrey ? kFaded : look == Look::kOn ? kGreen : look == Look::kBroken ? kFaded : kDark);
        if (look == Look::kBroken) DrawCrack(middle);
    } else if (button == kFreeRun && HeapGetVI(heap)->GetExecState() == kVIRunsTopLevel) {
        // The user sends a suspended VI back to its caller with this button, hence the reversed
        // arrow.
        DrawArrowBack(middle, kDark);
    } else if (button == kFreeRun) {
        DrawTurningArrows(middle, isGrey ? kFaded : look == Look::kOn ? kGreen : kDark);
    } else if (button == kPause) {
        DrawBars(middle, look == Look::kOn ? kRed : kDark);
    } else if (button == kEnterText) {
        DrawTick(middle, kDark);
    } else if (const int32_t image = AlternateResetImage(*HeapGetVI(heap))) {
        // Only the abort button gets this far, and a number other than 0 replaces its octagon by
        // an image. Greying covers just the place of the button.
        constexpr int16_t kHalf = 16;
        const Rect square = {int16_t(middle.v - kHalf), int16_t(middle.h - kHalf), int16_t(middle.v + kHalf),
                             int16_t(middle.h + kHalf)};
        IDraw(image, nullptr, &square, kBlackOnWhite, kBlackOnWhite);
        if (isGrey) DGrayOutRect(&place, face);
    } else {
        DrawOctagon(middle, isGrey ? kFaded : kRed);
    }
}
void RedrawButton(ObjectHeap* heap, Button button, bool isPressed) {
    Rect toolbar, band;
    if (!GetStatePanelRect(heap, &toolbar, &band)) return;
    // Draws outside the normal painting of the window, so it sets the port itself and flushes, to
    // show a press while TrackButton is still looping.
    const HeapPortScope port(heap);
    DrawButton(heap, band, button, isPressed);
    DFlush();
}

void Hover(ObjectHeap* heap, WindHandle window, Button button) {
    // Within the same panel any other button is a change. For another panel only entering a button
    // counts, so a late kNone from there doesn't clear the hover here.
    if (gHovered.heap == heap ? gHovered.button == button : button == kNone) return;
    // Has to be read before gHovered changes. If a tip was showing, the next button gets its own
    // at once instead of after 800 ms.
    const bool hadTip = gHovered.heap == heap && WTipStripOwner() == window;
    if (hadTip) WMenuBarState();
    gHovered = {heap, button};
    InvalidateToolbar(heap);
    // Otherwise the delay begun for the previous button would run out on this one.
    WKillTimer(window, kToolbarTipTimer);
    if (button == kNone)
        gHovered.heap = nullptr;
    else if (hadTip)
        ShowToolbarTip(heap);
    else
        WStartTimer(window, kTipDelayMs, kToolbarTipTimer);
}

// Follows the mouse after a press. True: it was released on the button.
bool TrackButton(ObjectHeap* heap, Button button) {
    // The loop handles events while the button is held, and the panel may go meanwhile. The heap
    // must not be touched once the watcher is false.
    const ObjWatcher panel(HeapExtension(heap));
    bool isInside = true;
    RedrawButton(heap, button, true);
    WStartTrack(0);
    WEvent event;
    do {
        WGetTrackEvent(&event, UINT32_MAX);
        if (!panel || event.what == weAbortTrack) break;
        if (event.what != weMouseMove && event.what != weMouseUp) continue;
        // Redraws only when the mouse crosses the edge. A button that goes missing during the
        // press also counts as left, because ButtonAt no longer finds it.
        const bool was = std::exchange(isInside, ButtonAt(heap, event.input.where) == button);
        if (was != isInside) RedrawButton(heap, button, isInside);
    } while (event.what != weMouseUp);
    // Ends the tracking on every way out of the loop, also when the panel has gone.
    WEndTrack();
    if (!panel) return false;
    if (!isInside) Hover(heap, HeapGetWindow(heap), kNone);  // no move is reported when a finger leaves the screen
    RedrawButton(heap, button, false);
    return isInside && event.what == weMouseUp;
}

void TellWhyItCannotRun(VirtualInstrument& vi) {
    constexpr int32_t kReasons = 14200, kOutOfRange = 13;
    // A control out of range is the reason only if the VI could otherwise run; with state 0 the
    // explanation below is wanted.
    if (const std::string name = FindControlOutOfRange(vi.GetFPHeap()); vi.GetExecState() && !name.empty())
        return OneButtonAlertStd(FillText(GetAppIndString(kReasons, kOutOfRange), {name}), {}, {});
    if (!ExecBehaviorOf(vi).RunsLocally()) return;  // only the other machine knows the reason
    if (const std::string why = ExplainWhyVINotRunnable(vi); !why.empty()) OneButtonAlertStd(why, {}, {});
}

void Press(VirtualInstrument& vi, ObjectHeap* heap, Button button) {
    // Aborting and pausing leave a text that is being typed alone; only starting a program
    // finishes it.
    if (button == kAbort) return AbortForUser(vi);
    if (button == kPause) {
        ExecBehaviorOf(vi).PauseVI(vi);
        return;
    }
    if (button == kEnterText) {
        CommitHeapKeyFocus(heap);
        return;
    }
    const ObjWatcher panel(HeapExtension(heap));
    FinishKeyFocusEdit(heap);  // the program gets the text that was typed
    // The watcher is tested after each call, since both can end with the panel closed. A result
    // other than 0 from the path check cancels the start.
    if (!panel || CheckHierarchyLogPaths(vi, true) || !panel) return;
    RunForUser(vi, button == kFreeRun);
}

}  // namespace

// The VI may be as the user wants it all the same: it may have been running there, or have ended by itself.
static void TellWhyNot(const VirtualInstrument& vi, bool isToRun, MgErr err) {
    // An error is reported only if the VI is not in the wanted state: a failed start stays silent
    // when the VI is running anyway. Validity is tested first, as the VI may have gone during the
    // call.
    if (err && IsValidVI(&vi) && vi.Execution().IsRunning() != isToRun) ErrDialog(err);
}
bool MayStartForUser(const VirtualInstrument& vi) {
    const uint32_t state = vi.GetExecState();
    // Compares whole states, so any further bit refuses the start. Idle alone is enough; idle and
    // reserved is accepted except for a clone.
    return state == kVIIsIdle || (state == (kVIIsIdle | kVIIsReserved) && !vi.IsClone());
}
void RunForUser(VirtualInstrument& vi, bool repeatedly) {
    TargetExecBehavior& machine = ExecBehaviorOf(vi);
    if (!machine.CanExecute()) return void(machine.Start(vi));  // tells that it can't be reached
    const bool isHere = machine.RunsLocally();  // the line may close meanwhile, and the behavior go with it
    const MgErr err = repeatedly ? machine.RunVIContinuously(vi) : machine.RunVI(vi, false);
    // An error from a VI that runs on this machine is not reported here.
    if (!isHere) TellWhyNot(vi, true, err);
}
void AbortForUser(VirtualInstrument& vi) {
    TargetExecBehavior& machine = ExecBehaviorOf(vi);
    // Read before the call for the same reason as in RunForUser.
    const bool isHere = machine.RunsLocally();
    const MgErr err = machine.AbortVI(vi, false);
    if (!isHere) TellWhyNot(vi, false, err);
}

// True for the buttons that stop or pause a program: they also work while the program holds its panel.
bool ToolbarWorksWhileHeld(ObjectHeap* heap, Point where) {
    // Hidden buttons and the retrieval bar yield kNone here, and so don't work while the panel is
    // held.
    const Button button = ButtonAt(heap, where);
    return button == kAbort || button == kPause;
}

void DrawToolbarGround(const Rect& area) {
    DSelectNormPen(kFace, 0xFFFFFF);
    DPaintRect(&area);
    DSelectNormPen(kEdge, 0);
    DMoveTo(area.left, area.bottom - 1);
    DLineTo(area.right - 1, area.bottom - 1);
}
void DrawToolbar(ObjectHeap* heap, const Rect& toolbar) {
    WClipSave clip;
    WLimitClip(&toolbar, &clip);
    DrawToolbarGround(toolbar);
    Rect all, band;
    // The retrieval bar replaces both the buttons and the font button. Without a band only the
    // ground is painted.
    if (GetStatePanelRect(heap, &all, &band) && !DrawRetrievalBar(heap, band)) {
        if (HasToolbar(HeapGetVI(heap)))
            for (int32_t i = 0; i < kButtons; i++) DrawButton(heap, band, Button(i), false);
        DrawTextStyleRing(heap, band);
    }
    WRestoreClip(&clip);
}

bool ToolbarMouseDown(ObjectHeap* heap, const WEvent& event) {
    VirtualInstrument* const vi = HeapGetVI(heap);
    Rect toolbar, band;
    // These two have their own hit tests and come first, because ButtonAt knows nothing of their
    // places.
    if (GetStatePanelRect(heap, &toolbar, &band) &&
        (RetrievalMouseDown(heap, band, event) || TextStyleRingMouseDown(heap, band, event)))
        return true;
    const Button button = ButtonAt(heap, event.input.where);
    if (button == kNone) return false;
    WKillTimer(event.window, kToolbarTipTimer);  // who clicks knows the button
    // Taken before tracking, so the click does what the button showed when it was pressed, even if
    // the program ends meanwhile.
    const Look look = LookOf(*vi, button);
    // True means that the click was used, also where it has no effect, as here or when the mouse
    // is released elsewhere.
    if (look == Look::kGrey || (look == Look::kOn && button == kRun)) return true;
    if (!TrackButton(heap, button)) return true;
    const ObjWatcher panel(HeapExtension(heap));
    if (look == Look::kBroken)
        TellWhyItCannotRun(*vi);
    else
        Press(*vi, heap, button);
    // The action may remove its own button: once the text is entered, the button for it goes, and
    // its hover must go too. The panel is tested first, since the action may have closed it.
    if (panel && LookOf(*vi, button) == Look::kMissing) Hover(heap, event.window, kNone);
    return true;
}

void InvalidateToolbar(ObjectHeap* heap) {
    Rect toolbar;
    // The toolbar belongs to the topmost heap, so a heap inside it may be passed as well. Without
    // a window nothing happens.
    const WindHandle window = HeapGetWindow(HeapGetTop(heap));
    if (window && GetStatePanelRect(HeapGetTop(heap), &toolbar)) WInvalRect(window, &toolbar);
}

void ToolbarHover(ObjectHeap* heap, const WEvent& event) {
    Hover(heap, event.window, ButtonAt(heap, event.input.where));
}
void ToolbarLeave(ObjectHeap* heap, const WEvent& event) {
    if (gHovered.heap == heap) Hover(heap, event.window, kNone);
}
void ShowToolbarTip(ObjectHeap* heap) {
    constexpr int32_t kButtonTexts = 11114;
    // The first five follow the order of Button; the others replace them in special states.
    static constexpr int32_t kTexts[kButtons] = {1, 7, 41, 16, 43}, kIsBroken = 5, kFreeRunIsOn = 8, kCallerGoesOn = 9,
                             kGoesOn = 17;
    Rect toolbar, band;
    const VirtualInstrument* const vi = HeapGetVI(heap);
    // Checked again because the mouse may have moved on since the delay began.
    if (gHovered.heap != heap || gHovered.button == kNone || !GetSetting(kShowTips)) return;
    if (!GetStatePanelRect(heap, &toolbar, &band)) return;
    const WindHandle window = HeapGetWindow(heap);
    const bool isOn = gHovered.button == kFreeRun && vi->Execution().GetFreeRun();
    const bool isReturn = gHovered.button == kFreeRun && vi->GetExecState() == kVIRunsTopLevel;
    // The first match wins, so a suspended VI gets the text about its caller even if free running
    // is on.
    const int32_t number = gHovered.button == kRun && LookOf(*vi, kRun) == Look::kBroken ? kIsBroken
                           : isReturn                                                    ? kCallerGoesOn
                           : isOn                                                        ? kFreeRunIsOn
                           : gHovered.button == kPause && StandsStill(*vi)               ? kGoesOn
                                                                                         : kTexts[gHovered.button];
    // An abort button that is ready gets its text from the state of the VI; a grey one has the
    // fixed text.
    const bool aborts = gHovered.button == kAbort && LookOf(*vi, kAbort) == Look::kReady;
    const std::string text = aborts ? GetRunStateTitle(*vi) : GetAppIndString(kButtonTexts, number);
    Rect place = PlaceOf(band, gHovered.button);
    // The corners are converted one by one, from window to global coordinates, and then joined
    // again.
    Point first = {place.top, place.left}, last = {place.bottom, place.right};
    WLocalToGlobal(window, &first);
    WLocalToGlobal(window, &last);
    place = {first.v, first.h, last.v, last.h};
    WShowHelpTip(window, reinterpret_cast<const uint8_t*>(text.data()), int32_t(text.size()), &place, nullptr,
                 kTipTimeMs);
}
