/*
 * Opens, places and closes the windows of front panels. OpenFrontPanel loads the panel, redirects
 * a panel in a subpanel to the outermost one, and has OpenPanelWindow make the window at the place
 * that PlanWindow works out. PanelPlaces keeps an entry for each open window; KeepPanelPosition
 * follows movements with it, and PanelWindowIsGone decides with it which place to save. What
 * opening takes, a count in gOpenPanels and a clone's hold on its master, PanelWindowIsGone gives
 * back, so both must change together. Much that is called here can run programs that unload the
 * panel, hence the repeated checks.
 */
#include "panel/PanelOpening.h"

#include <algorithm>
#include <cstdlib>
#include <map>

#include "events/EventRecords.h"
#include "heapobjs/Above.h"
#include "heapobjs/Blinking.h"
#include "heapobjs/CoordSystems.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjWatcher.h"
#include "heapobjs/Selection.h"
#include "menus/Menus.h"
#include "panel/Above.h"
#include "panel/KeyFocus.h"
#include "panel/PanelLoading.h"
#include "panel/PanelWindow.h"
#include "panel/UpdateQueue.h"
#include "panel/VIWindows.h"
#include "panel/WindowAreas.h"
#include "panel/WindowState.h"
#include "panes/PaneSizing.h"
#include "qxrt/PanelData.h"
#include "qxrt/Strings.h"
#include "saveload/Above.h"
#include "vi/Above.h"
#include "vi/InUseMarks.h"
#include "vi/VI.h"
#include "vi/VIDisposal.h"
#include "vi/VISet.h"
#include "windows/EventQueue.h"
#include "windows/Windows.h"

namespace {

// Serves to measure a window's borders. The window itself is created with the style that
// ComputeWindowLook gives.
constexpr uint32_t kPanelStyle = kDecoratedStyle | kCloseBoxStyle | kResizableStyle | kMinimizableStyle;
constexpr int32_t kSmallest = 64;  // the least size of windows, since files can say any size

// Goes up in OpenFrontPanel and down in PanelWindowIsGone. At 0 the staggering of new windows may
// start over.
int32_t gOpenPanels;

// The places on the screen of each open panel's content.
struct PanelPlace {
    // The corner of the content when it was last looked at. Movements are measured from here.
    Point now;
    // The content's rectangle as planned at opening. If it is unchanged at closing, nobody has
    // moved or resized the window.
    Rect opened;
    // The origin that the panel had before it was opened.
    Point saved;  // may lie on a screen that is missing just now
};
std::map<const ObjectHeap*, PanelPlace>& PanelPlaces() {
    // The map is never destroyed, so that windows which close while the program ends still find
    // it.
    static auto& places = *new std::map<const ObjectHeap*, PanelPlace>;
    return places;
}

// There are at least two places, so that StaggerWindowRect can take a remainder by their number.
struct Staggering {
    Rect area;              // the part of the screen for windows
    int32_t width, height;  // the size of a window
    int32_t places, stepRight, stepDown;
};
// Divides the area into places for windows, so that the last window ends where the area does.
Staggering PlanPlaces() {
    constexpr int32_t kMargin = 2, kBottom = 50, kLeft = 270, kTop = 25, kWidth = 765, kHeight = 350;
    Rect screen = {}, shell;
    WGetScreenInfo(1, &screen, nullptr);
    WGetShellRect(kPanelStyle, &shell);
    const Rect area = {int16_t(screen.top + kMargin + shell.top + kTop),
                       int16_t(screen.left + kMargin + shell.left + kLeft), int16_t(screen.bottom - kMargin - kBottom),
                       int16_t(screen.right - kMargin)};
    Staggering plan = {area, 0, 0, 2, 10, 30};
    // Half the area, but at least 765 wide, and never wider than the area itself. The height
    // follows the same rule with 350.
    plan.width = std::min<int32_t>(std::max(RectWidth(&area) / 2, kWidth), RectWidth(&area));
    plan.height = std::min<int32_t>(std::max(RectHeight(&area) / 2, kHeight), RectHeight(&area));
    const int32_t right = RectWidth(&area) - plan.width, down = RectHeight(&area) - plan.height;
    // The number is rounded down to an even one. For an area of 1600 by 900, windows are 800 by
    // 450, which leaves 800 and 450 to spread over: min(81, 16) gives 16 places.
    const int32_t places = std::min(right / plan.stepRight + 1, down / plan.stepDown + 1) & ~1;
    // The area has hardly more room than one window. The plan keeps its two places, 10 and 30
    // apart, and the divisions by places - 1 below are avoided.
    if (places < 2) return plan;
    plan.places = places;
    // Stretches the steps over the room that is left. In the example they become 800 / 15 = 53 and
    // 450 / 15 = 30, so the last window ends 5 short of the right edge, and exactly at the bottom.
    plan.stepRight = right / (places - 1);
    plan.stepDown = down / (places - 1);
    return plan;
}

// Chooses the part that a panel without saved bounds shows: all of its objects, in a window of good proportions that
// fits the place.
void FitGoldenRatio(const Rect& place, uint16_t frame, Rect* panel) {
    // Only grows the window, first in width, then in height, and by equal parts on both sides so
    // that the objects stay in the middle. In a place of 800 by 600, a window of 200 by 400
    // becomes 647 by 400, and one of 800 by 100 becomes 800 by 494.
    constexpr double kWider = 1.618, kHigher = 0.618;
    constexpr int32_t kWithToolbar = 180;  // room for all buttons, beside the icon
    // What is missing to the wanted size, as far as the place has room. It is 0 for a size that is
    // already larger, so nothing shrinks here.
    const auto grow = [](int32_t wanted, int32_t size, int32_t most) {
        return std::max(0, std::min(wanted - size, most - size));
    };
    // The proportions are those of the whole window content with its bars, so the panel is
    // converted before and back afterwards.
    Rect window = ContentToWindowRect(frame, *panel, true);
    const int32_t width = RectWidth(&window), height = RectHeight(&window);
    const int32_t least = frame & kFrameStatePanel ? kWithToolbar : 0;  // even if that is wider than the place
    const int32_t wider = std::max(least - width, grow(int32_t(kWider * height), width, RectWidth(&place)));
    window.right = int16_t(window.right + wider - wider / 2);
    window.left = int16_t(window.left - wider / 2);
    const int32_t higher = grow(int32_t(kHigher * (width + wider)), height, RectHeight(&place));
    window.bottom = int16_t(window.bottom + higher - higher / 2);
    window.top = int16_t(window.top - higher / 2);
    *panel = WindowToContentRect(frame, window, true);
}

// The content's place where the window was, or was saved. A place that a program has set for its runs is that of the
// frame.
Point SavedCorner(const OHExtension& extension) {
    const Rect& panel = extension.pBounds;
    const Rect whole = ContentToWindowRect(extension.winFlags, panel, true);
    // The origin is that of the panel itself, so what the frame puts left of it and above it is
    // taken off. With 30 of bars above the panel, an origin at 130 gives a window content that
    // begins at 100.
    int32_t left = extension.origin.h - (panel.left - whole.left), top = extension.origin.v - (panel.top - whole.top);
    // The borders are added, since the program's numbers mean the outer corner and this function
    // returns the inner one.
    if (extension.pRuntimeType == kRunAtPlace && extension.pUseStoredPos) {
        Rect shell;
        WGetShellRect(ComputeWindowLook(extension.heap).style, &shell);
        left = extension.pRuntimeLeft + shell.left;
        top = extension.pRuntimeTop + shell.top;
    }
    // The sums are made in 32 bits and limited here. A plain cast could turn a place far to the
    // right into one far to the left.
    return {int16_t(std::clamp(top, INT16_MIN, INT16_MAX)), int16_t(std::clamp(left, INT16_MIN, INT16_MAX))};
}

Rect WholeDisplay() {
    // Screens are numbered from 1. One that can't be queried is left out.
    Rect all = {}, one;
    for (int16_t i = 1; i <= WScreenCount(); i++)
        if (!WGetScreenInfo(i, &one, nullptr)) DUnionRect(&one, &all);
    return all;
}

// Which part of the panel a new window shows, and where on the screen.
struct WindowPlan {
    // The first is in the panel's own coordinates. The second is on the screen, and includes the
    // bars that the frame adds around the panel.
    Rect panel, place;
};
WindowPlan PlanWindow(const OHExtension& extension) {
    constexpr int32_t kMargin = 32;
    WindowPlan plan = {extension.pBounds, {}};
    Rect& panel = plan.panel;
    // Empty bounds mean that no size was ever saved.
    const bool isNew = DEmptyRect(&panel);
    if (isNew) {
        plan.place = StaggerWindowRect(true);
        extension.root->GetBounds(&panel);
        DInsetRect(&panel, -kMargin, -kMargin);
        FitGoldenRatio(plan.place, extension.winFlags, &panel);
    } else {
        const Point corner = SavedCorner(extension);
        // Only the corner counts here. The size is worked out below.
        plan.place = {corner.v, corner.h, corner.v, corner.h};
    }
    Rect shell = {}, screen, &place = plan.place;
    WGetScreenRect({place.top, place.left}, &screen);
    // This must be decided before the place is pinned, as pinning moves a corner that is off the
    // screen back onto it, and the missing screen would no longer be noticed.
    const bool isWhole = isNew || place.left >= screen.right || place.top >= screen.bottom;
    if (ComputeWindowLook(extension.heap).style & kDecoratedStyle) WGetShellRect(kPanelStyle, &shell);
    if (shell.top) PinRectToScreen(kPanelStyle, &place);  // without a title bar it may touch the edge
    const bool mayHaveSize = extension.pRuntimeType == kRunCentered || extension.pRuntimeType == kRunAtPlace;
    // A size for runs counts only with the two ways of placing that can have one, and only when
    // both of its numbers are positive.
    const bool hasSize =
        mayHaveSize && extension.pUseStoredSize && extension.pRuntimeWidth > 0 && extension.pRuntimeHeight > 0;
    const int32_t width = hasSize ? extension.pRuntimeWidth : panel.right - panel.left;
    // The height of the bars above the panel. It is added to either height, because both sizes
    // describe the panel alone.
    const int32_t above = panel.top - ContentToWindowRect(extension.winFlags, panel, true).top;
    const int32_t height = above + (hasSize ? extension.pRuntimeHeight : panel.bottom - panel.top);
    // A new window is put completely on the screen, if possible, and so is one whose own screen is missing. Others keep
    // their size, and only begin there.
    const Rect most = isNew ? screen : WholeDisplay();
    const int32_t firstLeft = screen.left + shell.left, firstTop = screen.top + shell.top;
    // The inner maximum keeps the upper limit from falling below the lower one, which std::clamp
    // doesn't allow.
    const int32_t w = std::clamp(width, kSmallest, std::max(kSmallest, most.right - most.left - shell.left));
    const int32_t h = std::clamp(height, kSmallest, std::max(kSmallest, most.bottom - most.top - shell.top));
    // On a screen from 0 to 1920, a window 800 wide that should begin at 1500 moves to 1120 if it
    // must be whole, and otherwise stays, as at least 64 of it can be seen. The left edge is
    // applied last, so it wins when the window is wider than the screen.
    const int32_t left = std::max(firstLeft, std::min<int32_t>(place.left, screen.right - (isWhole ? w : kSmallest)));
    const int32_t top = std::max(firstTop, std::min<int32_t>(place.top, screen.bottom - (isWhole ? h : kSmallest)));
    place = {int16_t(top), int16_t(left), int16_t(top + h), int16_t(left + w)};
    return plan;
}

WindHandle OpenPanelWindow(const VirtualInstrument& vi, ObjectHeap* heap, const PanelOpenOptions& options) {
    WindHandle window = options.window;
    OHExtension* const extension = HeapExtension(heap);
    const bool isThere = window && WIsWindow(window);
    const HostedWindow host =
        isThere ? HostedWindow() : AttachPanelToHost(heap, options.hostWords[0], options.hostWords[1]);
    // The order matters from here on: the look is computed after the host's wishes are known, and
    // its frame must be stored before PlanWindow, which reads winFlags for the size of the bars.
    SetHiddenByHost(heap, host.hidesMenuBar, host.hidesToolbar);
    const WindowLook look = ComputeWindowLook(heap);
    extension->winFlags = look.frame;
    const WindowPlan plan = PlanWindow(*extension);
    const auto refCon = reinterpret_cast<uint64_t>(heap);
    if (isThere) {
        // A window that was handed in is taken over: its events now go to this panel's procedure,
        // with the heap as their reference.
        WSetRefCon(window, refCon);
        WSetHandler(window, PanelWindowProc);
    } else {
        // A Pascal string: a length byte and up to 255 characters.
        uint8_t title[256];
        CToPStr(BuildVIWindowTitle(vi).c_str(), title);
        // A panel in a window of the host is never modal, and isn't hidden with the application's floating windows.
        constexpr uint32_t kOfFrame = kDecoratedStyle | kCloseBoxStyle | kResizableStyle | kMinimizableStyle;
        const uint32_t style = host.xWindow ? look.style & kOfFrame : look.style;
        window = WCreateEx(style, title, PanelWindowProc, &plan.place, 0, 0, refCon, host.xWindow);
    }
    if (!window) return nullptr;
    const Rect whole = ContentToWindowRect(extension->winFlags, plan.panel, true);
    // Gives the window the panel's coordinates, with the bars lying before the panel's first
    // corner.
    WSetOrigin(window, {whole.top, whole.left});
    const Rect content = WindowToContentRect(extension->winFlags, plan.place, true);
    // The old origin is kept until the window closes. PanelWindowIsGone puts it back if the window
    // was opened elsewhere, say because its screen was missing, and nobody moved it.
    const Point corner = {content.top, content.left}, saved = std::exchange(extension->origin, corner);
    PanelPlaces()[heap] = {corner, content, DEmptyRect(&extension->pBounds) ? corner : saved};
    return window;
}

// A new window that stays hidden until programs that have registered for new windows have agreed.
class HiddenPanel final : public FilterEventData {
public:
    explicit HiddenPanel(ObjectHeap* heap) : m_heap(heap), m_window(HeapGetWindow(heap)) {}
    void CarryOut(EventD&) override {
        if (IsThere()) WBringToFront(m_window);
    }
    // Closing the panel can run programs that dispose of the VI, so it is checked again before it
    // is closed.
    void Refuse(EventD&) override {
        VirtualInstrument* const vi = IsThere() ? HeapGetVI(m_heap) : nullptr;
        if (!vi) return;
        ClosePanel(m_heap);
        if (IsValidVI(vi)) CloseVI(*vi);  // unless somebody else needs it
    }

private:
    // Time passes between the question and its answer. The heap may have gone by then, or have
    // another window.
    bool IsThere() const { return IsValidObjHeap(m_heap) && HeapGetWindow(m_heap) == m_window; }
    ObjectHeap* const m_heap;
    const WindHandle m_window;
};
// True keeps OpenFrontPanel from showing the window; HiddenPanel shows it later, or closes it.
// Modal windows are shown without asking, as are all when no program has registered for the
// question.
bool StaysHiddenForNow(const VirtualInstrument& vi, ObjectHeap* heap) {
    if (!IsEventRegistered(EventSource(), kWindowOpenedQuestion) || ComputeWindowLook(heap).style & kModalStyle)
        return false;
    const std::string name = GetVIDisplayName(&vi);
    return RaiseQuestion<WindowOpenedD>(
        EventSource(), kWindowOpenedQuestion, [heap] { return std::make_unique<HiddenPanel>(heap); },
        EventText(name.data(), name.size()), 0u, 0u);
}

// Null for no VI and for a VI that is no clone, so callers need to test only the result.
VirtualInstrument* HeldMaster(VirtualInstrument* vi) {  // the master that the open panel of a clone keeps in memory
    VirtualInstrument* const master = vi && vi->IsClone() ? vi->GetMasterVI() : vi;
    return master == vi ? nullptr : master;
}

}  // namespace

Rect StaggerWindowRect(bool restart) {
    static int32_t opened;
    static Staggering plan;
    if (restart && !gOpenPanels) opened = 0;
    // The screen is measured only for the first window of a series. Later changes of its size
    // count after a restart.
    if (!opened) plan = PlanPlaces();
    // After the last place comes the first one again: with 16 places, the 17th window lies where
    // the first did.
    const int32_t i = opened++ % plan.places;
    const int32_t left = plan.area.left + i * plan.stepRight, top = plan.area.top + i * plan.stepDown;
    return {int16_t(top), int16_t(left), int16_t(top + plan.height), int16_t(left + plan.width)};
}

void PinRectToScreen(uint32_t style, Rect* r) {
    constexpr int32_t kMargin = 4, kVisible = 120;
    Rect screen, shell;
    WGetScreenRect({r->top, r->left}, &screen);
    WGetShellRect(style, &shell);
    // At least 120 remain between the corner and the screen's far edge, and 4 between the borders
    // and the near one. On a screen that ends at 1920, a left edge at 1900 moves to 1800. The far
    // edges of the rectangle move along, so its size stays.
    const int32_t left = std::clamp<int32_t>(r->left, screen.left + shell.left + kMargin,
                                             std::max(screen.left + shell.left + kMargin, screen.right - kVisible));
    const int32_t top = std::clamp<int32_t>(r->top, screen.top + shell.top + kMargin,
                                            std::max(screen.top + shell.top + kMargin, screen.bottom - kVisible));
    *r = {int16_t(top), int16_t(left), int16_t(std::min(r->bottom + top - r->top, INT16_MAX)),
          int16_t(std::min(r->right + left - r->left, INT16_MAX))};
}

bool OpenFrontPanel(VirtualInstrument* vi, const PanelOpenOptions& options) {
    if (!vi) return false;
    const VITypes kind = vi->GetKind();
    if (kind == kPxCallerVI || kind == kPxCalleeVI) {
        DebugStream message(QX_SOURCE_NAME, __LINE__, kDPrintf);
        DbgOutVI(message << "OpenFrontPanel on proxy ", vi) << "; don't do that!";
        return false;
    }
    if (kind == kUnsupportedVI || kind == kStatechartVI) return false;
    TellDebuggerOfPanel(*vi);
    const bool hasDisplay = WStartUserInterface();  // before the panel is loaded: texts need their fonts
    // Without a display a panel can still be loaded, as long as no window is wanted.
    if ((!hasDisplay && options.openWindow) || LoadPanelHeap(*vi)) return false;
    ObjectHeap* const heap = vi->GetFPHeap();
    ObjectHeap* const top = HeapGetTop(heap);
    // A panel shown in a subpanel has no window of its own, so the VI of the outermost panel is
    // opened with the same options.
    if (top != heap) return OpenFrontPanel(HeapGetVI(top), options);
    const OHExtension* extension = HeapExtension(heap);
    if (!extension->root || !extension->volatileFields) return false;
    // A reference into the heap's data: assigning it below is what records the panel as open.
    WindHandle& window = extension->volatileFields->window.mWind;
    const bool isNew = !window && options.openWindow;
    if (isNew) {
        UpdatePanelScrollbars(heap);
        window = OpenPanelWindow(*vi, heap, options);
        if (!window) return false;
        SetHeapPanelBounds(heap, HeapWindowRect(heap));
        UpdatePanelWindowLimits(heap);
        gOpenPanels++;
        AskForNamesAgain(heap);
        PanelMayBlink(heap);
        // The clone's panel holds its master in memory. PanelWindowIsGone ends this.
        if (VirtualInstrument* const master = HeldMaster(vi)) SetPurgeability(*master, false);
    }
    // Notices when the panel is unloaded by something that is called below. The reference to the
    // window dies with the panel, so it may be read at the end only while this holds.
    const ObjWatcher panel(extension->root);
    if (window && options.show && !(isNew && StaysHiddenForNow(*vi, heap))) {
        if (!WIsActive(window)) StopMenuTracking();  // a list of another panel would lie over this one, or below it
        WBringToFront(window);
    }
    // While the VI runs, its program decides which pages are shown.
    if (isNew && panel && !(vi->GetExecState() & kVIRuns)) ShowPagesOfValues(heap);
    if (isNew) FollowProgram(*vi);
    if (isNew && panel) ShowWhatRunsOnTarget(*vi);
    if (isNew && panel) ShowRunState(*vi);
    if (isNew && panel) ShowFacades(heap);
    if (!panel) return false;  // programs that are told of values may unload the panel
    // When no window was wanted, the loaded panel is success enough.
    return window || !options.openWindow;
}

int32_t OpenSubWindow(VirtualInstrument* vi) {
    return OpenFrontPanel(vi, true);
}
void ShowPanelOfLoaded(VirtualInstrument& vi) {
    OpenFrontPanel(&vi, true);
}
bool OpenFrontPanelHeld(VirtualInstrument* vi, bool show) {
    if (!IsValidVI(vi)) return false;
    bool isOpen;
    {
        // The hold keeps the VI during the opening. It ends with this block, so that it doesn't
        // count as a user of the VI when CloseVI is called.
        const VIHold hold(*vi);
        isOpen = OpenFrontPanel(vi, show);
    }
    if (!isOpen) CloseVI(*vi);
    return isOpen;
}

ObjectHeap* GetFPHeap(VirtualInstrument& vi) {
    if (!vi.GetFPHeap()) LoadPanelHeap(vi);
    return vi.GetFPHeap();
}

void TellObjectsOfClosing(ObjectHeap* heap) {
    ObjMessage closing{};
    if (BasicObject* const root = HeapExtension(heap)->root) oMessage(root, kPanelClosesMessage, closing);
}
void ClosePanel(ObjectHeap* heap) {
    OHExtension* const extension = HeapExtension(heap);
    // Without a window there is nothing to do, so a second call does no harm.
    if (!extension || !extension->volatileFields || !extension->volatileFields->window.mWind) return;
    // Text that the user is typing is taken over. Programs that are told of it may unload the panel.
    const ObjWatcher panel(extension);
    FinishKeyFocusEdit(heap);
    if (!panel) return;
    EmptyHeapSelection(heap);
    TellObjectsOfClosing(heap);
    // The objects' answers to the message may have unloaded the panel or closed its window, so
    // both are checked again.
    if (panel && extension->volatileFields->window.mWind) WDestroy(extension->volatileFields->window.mWind);
}

void ShowPanelOf(VirtualInstrument& vi) {
    OpenFrontPanel(&vi, true);
}
bool IsPanelOpen(const VirtualInstrument& vi) {
    return vi.GetFPHeap() && HeapGetWindow(vi.GetFPHeap());
}
void ClosePanelsOf(VirtualInstrument& vi) {
    for (VirtualInstrument* one = vi.GetMasterVI(); one;) {
        // Closing a panel can dispose of its VI, and even of others. The next one is therefore
        // read before, and checked before it is used.
        VirtualInstrument* const next = one->NextClone();
        if (one->GetFPHeap()) ClosePanel(one->GetFPHeap());
        one = IsValidVI(next) ? next : nullptr;
    }
}

void KeepPanelPosition(ObjectHeap* heap, bool isFirst) {
    OHExtension* const extension = HeapExtension(heap);
    const WindHandle window = extension->volatileFields ? extension->volatileFields->window.mWind : nullptr;
    const auto found = PanelPlaces().find(heap);
    if (!window || found == PanelPlaces().end()) return;
    Rect place;
    WGetNormalRect(window, &place);
    place = WindowToContentRect(extension->winFlags, place, true);
    // The new corner is remembered even when the movement is ignored below, so that a later one is
    // measured from where the window really is.
    const Point before = std::exchange(found->second.now, Point{place.top, place.left});
    const int32_t down = place.top - before.v, right = place.left - before.h;
    constexpr int32_t kFrame = 32;
    // Asked for 200, the desktop may put the window at 205: the origin stays 200. When the user
    // then drags it to 305, the difference of 100 makes it 300.
    if (isFirst && std::abs(down) <= kFrame && std::abs(right) <= kFrame) return;
    extension->origin = {int16_t(std::clamp(extension->origin.v + down, INT16_MIN, INT16_MAX)),
                         int16_t(std::clamp(extension->origin.h + right, INT16_MIN, INT16_MAX))};
}
void PanelWindowIsGone(ObjectHeap* heap) {
    OHExtension* const extension = HeapExtension(heap);
    // Takes in the last movement. It needs the entry in PanelPlaces, which is removed just below.
    KeepPanelPosition(heap);
    const PanelPlace place = PanelPlaces()[heap];
    PanelPlaces().erase(heap);
    // Unless its user has changed it, it goes back when its screen is there again.
    Rect left = extension->pBounds;
    // Puts the panel's present size at its present origin. Only if this equals the rectangle from
    // the opening, in place and size, does the saved origin return.
    DOffsetRect(&left, int16_t(extension->origin.h - left.left), int16_t(extension->origin.v - left.top));
    if (DEqualRect(&left, &place.opened)) extension->origin = place.saved;
    // Clears the window, and stops if there was none, so that the count and the master's hold
    // aren't given back twice.
    if (!std::exchange(extension->volatileFields->window.mWind, nullptr)) return;
    heap->flags &= ~kRunWindowWhileIdle;
    gOpenPanels--;
    NotifyWindowsChanged();
    VirtualInstrument* const vi = extension->vi;
    if (!vi) return;
    TellHostOfWindow(heap, HostedState::kClosed);
    if (IsInUseRootVI(*vi)) PostUpdateVIInUseMarks();
    StopFollowingProgram(*vi);
    if (VirtualInstrument* const master = HeldMaster(vi)) {
        SetPurgeability(*master, true);
        PostCloseVI(*master);  // unless somebody else needs it
    }
}

MgErr SetVITitle(VirtualInstrument& vi, ConstPStr title, bool* changed) {
    const ConstPStr now = vi.GetTitle();
    if (now == title || (now && title && PStrEqual(now, title))) return kErrNone;
    if (const MgErr err = vi.SetTitle(title)) return err;
    // Set only when the title really changes and never reset, so the caller must begin with false.
    if (changed) *changed = true;
    UpdateVIWindowTitle(&vi);
    return kErrNone;
}

// The outermost panel fills the window's content without the bars. An inner one has the rectangle
// of the object that shows it in its parent, converted to the window's coordinates. Without a
// window or such an object the result is empty, and if only the object can't be found, it is the
// whole content.
Rect HeapWindowRect(ObjectHeap* heap) {
    Rect place = {};
    ObjectHeap* const top = HeapGetTop(heap);
    if (const WindHandle window = HeapGetWindow(top)) {
        WGetRect(window, &place);
        place = WindowToContentRect(HeapExtension(top)->winFlags, place, top->kind == kPanelHeap);
    }
    const ParentRec* const parent = top == heap ? nullptr : HeapGetParentRec(heap);
    BasicObject* const shows = parent ? HeapUIDToObj(parent->mParentHeap, parent->mParentObj) : nullptr;
    if (shows) {
        shows->GetRect(&place, 0);
        ObjLocalToGlobalRect(shows, &place);
    }
    return place;
}
void InvalidateHeap(ObjectHeap* heap) {
    const Rect place = HeapWindowRect(heap);
    if (const WindHandle window = HeapGetWindow(heap)) WInvalRect(window, &place);
}
void ClipToHeap(ObjectHeap* heap, WClipSave* clip) {
    const Rect place = HeapWindowRect(heap);
    WSetClipRect(&place, clip);
}
bool PointInHeap(ObjectHeap* heap, Point point) {
    const Rect place = HeapWindowRect(heap);
    return DPtInRect(PackPoint(point), &place);
}
