// The list of windows, from front to back, and that of the modal ones. The order is the one that the engine asked for;
// a window manager may decide otherwise.
#include "windows/Windows.h"

#include "QXManager/Images.h"
#include "mgcore/DebugStream.h"
#include "qxrt/Errors.h"
#include "windows/Display.h"
#include "windows/MainLoop.h"
#include "windows/TrackingLoop.h"
#include "windows/WindowsPriv.h"
#include "windows/X11.h"

// Keeps the windows in two linked lists inside gWM: all of them through `next`, and the modal ones
// also through `nextModal`. WFrontWindowOfLayer decides from a style where a window belongs, and
// WMoveToFront and PushModal link it there. The lists hold the front-to-back order only and don't
// restack X windows. Most functions for single fields go through WindowRecord, which resolves the
// special handles, and answer a default such as 0 or null when there is no window.
WMgrCore gWM;

// The result can be null even with `complain`, as long as there is no application window.
WindHandle WRealWind(WindHandle window, bool complain) {
    if (window == kCurrentWindow) window = gCurWind;
    if (window == kApplicationWindow) window = gWM.application;
    if (window || !complain) return window;
    DbgMsg(kDWarn) << "WRealWind(): NULL window";
    return gWM.application;
}
Wind_t* WindowRecord(WindHandle window) {
    window = WRealWind(window);
    return window ? *window : nullptr;
}

bool IsDocument(const Wind_t& w) {
    return !(w.style & kFloaterStyle) || w.style & kFloatingDocumentStyle;
}
bool IsFloaterOfGroup(const Wind_t& w) {
    return w.style & kFloaterStyle && !(w.style & kAttachedFloaterStyle);
}
static bool OnlyGetsEvents(const Wind_t& w) {
    return w.style == kEventHandlerStyle;
}

// The list.

static WindHandle LastLeadingFloater() {
    // Stops at the first window that isn't a floater, so floaters further back don't count. Null
    // if the front window is none.
    WindHandle last = nullptr;
    for (WindHandle at = gWM.first; at && (*at)->style & kFloaterStyle; at = (*at)->next) last = at;
    return last;
}
// Finds the window behind which a new window of this style belongs. Null: in front of all.
WindHandle WFrontWindowOfLayer(uint32_t style) {
    // The order of the tests makes the layers. With modal windows A (kFrontModalStyle) and B
    // behind it, another plain modal goes behind A, and a document behind B. With B alone, a plain
    // modal finds no front modal and goes in front of all, floaters included.
    if (style & kFloaterStyle) return nullptr;
    if (!gWM.frontModal) return LastLeadingFloater();
    if (style & kModalStyle && style & kFrontModalStyle) return nullptr;
    WindHandle last = nullptr;
    for (WindHandle at = gWM.frontModal; at; at = (*at)->nextModal)
        if (!(style & kModalStyle) || (*at)->style & kFrontModalStyle) last = at;
    return last;
}
static void LinkBehind(WindHandle window, WindHandle behind) {
    // A reference to the link itself, so the head of the list needs no case of its own. The window
    // must not be in the list yet.
    WindHandle& place = behind ? (*behind)->next : gWM.first;
    (*window)->next = place;
    place = window;
}
void InsertWindow(WindHandle window, WindHandle behind) {
    // Null asks for the front, but a window that isn't a floater still goes behind the leading
    // floaters.
    if (!behind && !((*window)->style & kFloaterStyle)) behind = LastLeadingFloater();
    LinkBehind(window, behind);
}
void RemoveWindow(WindHandle window) {
    // Walks over the links instead of the windows, so the first one is removed like the others.
    // For a window that isn't listed, the list stays as it is.
    WindHandle* place = &gWM.first;
    while (*place && *place != window) place = &(**place)->next;
    if (*place) *place = (*window)->next;
    (*window)->next = nullptr;
}
void WMoveToFront(WindHandle window) {
    if (!window || !WIsWindow(window)) return;
    const WindHandle behind = WFrontWindowOfLayer((*window)->style);
    // Besides saving work, this keeps a window from being linked behind itself, which would make
    // the list endless.
    if (behind == window || (behind && (*behind)->next == window)) return;
    RemoveWindow(window);
    // Not InsertWindow, which would take null as "behind the leading floaters"; here null really
    // means in front of all.
    LinkBehind(window, behind);
}

bool IsModalShown(WindHandle window) {
    WindHandle at = gWM.frontModal;
    while (at && at != window) at = (*at)->nextModal;
    return window && at;
}
// Does nothing to the list if the window isn't in it, so PushModal can call it without asking.
void PopModal(WindHandle window) {
    WindHandle* place = &gWM.frontModal;
    while (*place && *place != window) place = &(**place)->nextModal;
    if (*place) *place = (*window)->nextModal;
    (*window)->nextModal = nullptr;
}
WindHandle WindowWithKeys() {
    const WindHandle user = WFindWindowForXWindow(XFocus());
    // The window with X's focus comes first. If none of ours has it, the answer is null when
    // IsElsewhere says so, and otherwise the active document.
    return user || IsElsewhere() ? user : WActiveDocWind(0);  // a new window gets them a little later
}
void PushModal(WindHandle window) {
    // Taken out first, so that the window is never listed twice and doesn't count when its own
    // place is sought.
    PopModal(window);
    const WindHandle behind = WFrontWindowOfLayer((*window)->style);
    // Without other modal windows, `behind` may be a floater, which isn't in this list; the window
    // then becomes its head.
    WindHandle& place = IsModalShown(behind) ? (*behind)->nextModal : gWM.frontModal;
    (*window)->nextModal = place;
    place = window;
}

// Compares the handle without following it, so it can be asked about a window that has left the
// list.
int32_t WIsWindow(WindHandle window) {
    WindHandle at = gWM.first;
    while (at && at != window) at = (*at)->next;
    return window && at;
}
WindHandle WFirstWindow() {
    return gWM.first;
}
WindHandle WNextWindow(WindHandle window) {
    const Wind_t* w = WindowRecord(window);
    return w ? w->next : nullptr;
}
WindHandle WFindWindowForXWindow(unsigned long xWindow) {
    // Windows without an X window have 0 here, so a search for 0 would wrongly find the first of
    // those.
    WindHandle at = xWindow ? gWM.first : nullptr;
    while (at && (*at)->xWindow != xWindow) at = (*at)->next;
    return at;
}
WindHandle WFirstDocWindow() {
    // Pure event handlers have no floater style and would pass as documents, so they are left out
    // separately.
    WindHandle at = gWM.first;
    while (at && (!IsDocument(**at) || OnlyGetsEvents(**at))) at = (*at)->next;
    return at;
}
WindHandle WActiveDocWind(uint64_t) {
    // A modal document in front is the answer even if it isn't marked as active.
    if (gWM.frontModal && IsDocument(**gWM.frontModal)) return gWM.frontModal;
    WindHandle at = gWM.first;
    while (at && !(IsDocument(**at) && (*at)->active)) at = (*at)->next;
    return at;
}
WindHandle WWindowInFront(WindHandle window, bool visibleOnly) {
    window = WRealWind(window);
    WindHandle found = nullptr;
    // Remembers the last match on the way to the window. If the window is null or not in the list,
    // that is the last match of the whole list.
    for (WindHandle at = gWM.first; at && at != window; at = (*at)->next)
        if (!visibleOnly || (*at)->visible) found = at;
    return found;
}
WindHandle WWindowBehind(WindHandle window, bool visibleOnly) {
    WindHandle at = WNextWindow(window);
    while (at && visibleOnly && !(*at)->visible) at = (*at)->next;
    return at;
}
bool WGetFrontModal(WindHandle* out) {
    // Without a modal window, `out` keeps its old value.
    if (out && gWM.frontModal) *out = gWM.frontModal;
    return gWM.frontModal;
}

// The fields of a window's record.

uint32_t WGetStyle(WindHandle window) {
    const Wind_t* w = WindowRecord(window);
    return w ? w->style : 0;
}
uint64_t WGetRefCon(WindHandle window) {
    const Wind_t* w = WindowRecord(window);
    return w ? w->refCon : 0;
}
void WSetRefCon(WindHandle window, uint64_t refCon) {
    if (Wind_t* w = WindowRecord(window)) w->refCon = refCon;
}
WindowProc WGetHandler(WindHandle window) {
    const Wind_t* w = WindowRecord(window);
    return w ? w->handler : nullptr;
}
void WSetHandler(WindHandle window, WindowProc handler) {
    if (Wind_t* w = WindowRecord(window)) w->handler = handler;
}
int32_t WIsVisible(WindHandle window) {
    const Wind_t* w = WindowRecord(window);
    return w && w->visible;
}
int32_t WIsActive(WindHandle window) {
    const Wind_t* w = WindowRecord(window);
    return w && w->active;
}
bool WIsAssimilated(WindHandle window) {
    const Wind_t* w = WindowRecord(window);
    return w && w->assimilated;
}
unsigned long WGetXWindow(WindHandle window) {
    const Wind_t* w = WindowRecord(window);
    return w ? w->xWindow : 0;
}
int32_t WGetDepth(WindHandle window) {
    const Wind_t* w = WindowRecord(window);
    // Without a window the screen's depth counts. A depth of 0 or less is reported and replaced by
    // 8, so callers get a positive number.
    const int32_t depth = w ? w->depth : gVisualFormat.depth;
    if (depth > 0) return depth;
    DbgMsg(kDWarn) << " window's color depth (" << depth << ") is bad";
    return 8;
}
void WGetRect(WindHandle window, Rect* out) {
    const Wind_t* w = WindowRecord(window);
    *out = w ? w->contentRect : Rect{};
}
void WSetEnabled(WindHandle window, bool on) {
    if (Wind_t* w = WindowRecord(window)) w->flags = on ? w->flags & ~kDisabled : w->flags | kDisabled;
}

MgErr WSetDeferState(WindHandle window, uint32_t state) {
    Wind_t* w = WindowRecord(window);
    if (!w) return kErrNoWindow;
    w->deferState = state;
    // Any state but 0 also ends a running tracking; going back to 0 leaves tracking alone.
    if (state) WAbortTracking();
    return kErrNone;
}
bool WGetDeferState(WindHandle window) {
    const Wind_t* w = WindowRecord(window);
    return w && w->deferState;
}

unsigned long HostCursor(const Wind_t& w) {
    const int32_t cursor = gWM.cursor ? gWM.cursor : w.cursor;
    return cursor ? IGetNativeCursor(cursor) : 0;  // 0: the cursor of the surrounding window
}
int32_t WSetCursorAll(int32_t cursor) {
    const int32_t previous = gWM.cursor;
    // Stored even without a display, so that HostCursor takes it into account when it is asked
    // later.
    gWM.cursor = cursor;
    if (!gDisplay) return previous;
    for (WindHandle at = gWM.first; at; at = (*at)->next)
        if ((*at)->xWindow) XDefineCursor(gDisplay, (*at)->xWindow, HostCursor(**at));
    // Xlib buffers requests; without this the new cursor might show only when something else sends
    // them.
    XFlush(gDisplay);
    return previous;
}

void WForgetCursor(int32_t cursor) {
    // The common cursor goes first, since HostCursor prefers it to the windows' own. Then the
    // windows that have this one as their own are changed.
    if (gWM.cursor == cursor) WSetCursorAll(0);
    for (WindHandle at = gWM.first; at; at = (*at)->next)
        if ((*at)->cursor == cursor) ISetCursor(-1, at);
}

void WSetParentWindowForDialogs(unsigned long xWindow) {
    gWM.dialogParent = xWindow;
}
void WUnsetParentWindowForDialogs(unsigned long xWindow) {
    if (gWM.dialogParent == xWindow) gWM.dialogParent = 0;
}

int32_t WIsAtRootLevel() {
    // True outside of loops and in the outermost one, at depths 0 and 1.
    return WRootLevelDepth() < 2;
}
void WNativeDialogSetup() {
    // A counter and not a flag, so dialogs can be nested; each call needs its
    // WNativeDialogRestore.
    gWM.nativeDialogs++;
}
void WNativeDialogRestore() {
    gWM.nativeDialogs--;
}

void WBeep() {
    // A percentage of 0 rings at the base volume that is set for the keyboard.
    if (gDisplay) XBell(gDisplay, 0);
}

// Writes for each window, from front to back: active, visible, focus, maximized, floater, disabled; its place and its
// title.
void DumpWindows() {
    for (WindHandle at = gWM.first; at; at = (*at)->next) {
        const Wind_t& w = **at;
        const char marks[] = {w.active ? 'A' : '_',
                              w.visible ? 'V' : '_',
                              at == gWM.focus ? 'F' : '_',
                              w.maximized ? 'Z' : '_',
                              !(w.style & kFloaterStyle) ? '_'
                              : IsDocument(w)            ? 'I'
                                                         : 'L',
                              w.flags & kDisabled ? 'D' : '_',
                              char('0' + w.deferState % 10),
                              0};
        // Room for the longest Pascal string: a length byte and 255 characters.
        uint8_t title[256];
        WGetTitle(at, title);
        DbgMsg(kDPrintf) << marks << " (" << w.globalPosition.h << ", " << w.globalPosition.v << ") "
                         << RectWidth(&w.contentRect) << " x " << RectHeight(&w.contentRect)
                         << " st:" << DbgFmtNum("%x", w.style) << " " << DbgFmtPStr(title);
    }
}
