// Events of the user interface, and the queue through which any thread hands work to the UI thread.
#pragma once
#include <cstddef>

#include "mgcore/MgTypes.h"
#include "qxrt/Windows.h"

// clang-format off
#define QX_WINDOW_EVENTS(EVENT) \
    EVENT(1, weMouseDown) EVENT(2, weMouseUp) EVENT(3, weMouseMove) EVENT(4, weMouseIdle) EVENT(5, weAbortTrack) \
    EVENT(6, weKey) EVENT(7, weKeyRepeat) EVENT(8, weKeyUp) EVENT(9, weWindActivate) EVENT(10, weWindDeactivate) \
    EVENT(11, weWindSize) EVENT(12, weWindMove) EVENT(13, weWindShow) EVENT(14, weWindHide) \
    EVENT(15, weWindMinimize) EVENT(16, weWindRestore) EVENT(17, weWindDraw) EVENT(18, weCloseBox) \
    EVENT(19, weColorMapChange) EVENT(20, weAppSuspend) EVENT(21, weAppResume) EVENT(22, wePopupClick) \
    EVENT(23, weMenuSelect) EVENT(24, weMenuKey) EVENT(25, weMenuTrack) EVENT(26, weCut) EVENT(27, weCopy) \
    EVENT(28, wePaste) EVENT(29, weUndo) EVENT(30, weAbout) EVENT(31, weNewClipData) EVENT(32, weTimer) \
    EVENT(33, weDlgDoit) EVENT(34, weDlgMouse) EVENT(35, weDlgKey) EVENT(36, weDlgUserMouse) \
    EVENT(37, weDlgUserDoit) EVENT(38, weDlgUserDraw) EVENT(39, weDlgCancel) EVENT(40, weDlgQuit) \
    EVENT(42, weKillFocus) EVENT(43, weSetFocus) EVENT(44, weDlgHelp) EVENT(45, weDragEnter) EVENT(46, weDragMove) \
    EVENT(47, weDragLeave) EVENT(48, weDrop) EVENT(49, weEnterWindow) EVENT(50, weLeaveWindow) \
    EVENT(51, weHeapUpdateWindowStyle) EVENT(52, weTerminateProxyRootLoop) EVENT(53, weMouseWheel) \
    EVENT(54, weEnterSizeMove) EVENT(55, weExitSizeMove) EVENT(56, weProcessDeferredEvents) \
    EVENT(57, wePostFilterCloseBox) EVENT(58, wePostFilterControlKey) EVENT(59, wePostFilterControlKeyRepeat) \
    EVENT(60, wePostFilterVIKey) EVENT(61, wePostFilterVIKeyRepeat) EVENT(62, wePostFilterMouseDown) \
    EVENT(63, wePostFilterPopupClick) EVENT(64, wePostFilterMenuSelect) EVENT(65, weDiscardDeferredEvents) \
    EVENT(66, wePostFilterMouseActivateMenu) EVENT(67, wePostFilterKeyActivateMenu) EVENT(68, weDlgDetectHelp) \
    EVENT(69, weDlgTreeItemOpen) EVENT(70, weDlgTreeItemClose) EVENT(71, weDlgTreeDrag) EVENT(72, weDlgTreeDrop) \
    EVENT(73, weDlgTreeDropNotify) EVENT(74, weDlgTree_kDrag) EVENT(75, weDlgTree_kFindSocket) \
    EVENT(76, weDlgTree_sendFindSocket) EVENT(77, weDlgAllowDrop) EVENT(78, weDlgTreeItemOpenCloseNotify) \
    EVENT(79, weDlgTreeItemDblClkNotify) EVENT(80, weDlgTreeEnterText) EVENT(81, weDlgTreePreventEditMode) \
    EVENT(82, weDlgDragDontDrawRedBox) EVENT(83, weDlgDelayedFindData) EVENT(84, weDlgDoesNotWantMenuItem) \
    EVENT(85, weParentChanged) EVENT(86, weParentNotify) EVENT(87, weWindMaximize) \
    EVENT(88, weNonClientMouseEnter) EVENT(89, weNonClientMouseLeave) EVENT(90, weNonClientMouseIdle) \
    EVENT(91, weNonClientMouseDown) EVENT(92, weNonClientMouseMove) EVENT(93, weNonClientMouseUp) \
    EVENT(94, weGetIcon) EVENT(95, weTitleChanged) EVENT(96, weMouseDownRepost) EVENT(1000, weUser) \
    EVENT(-1, weBailOut) EVENT(-2, weEndOfLaunch) EVENT(-3, weWindCreate) EVENT(-4, weWindDestroy) \
    EVENT(-5, weLoMem) EVENT(-6, weAppMsg) EVENT(-16, weAppInactive) EVENT(-17, weAppActivate) \
    EVENT(-18, weOpenDoc) EVENT(-19, weQuitApp) EVENT(-106, weMenuInit) EVENT(-116, weMenuSelecting) \
    EVENT(-118, weMenuHighlightItem) EVENT(-119, weMenuChangeMenu) EVENT(-130, weWMSize) EVENT(-131, weWMActivate) \
    EVENT(-132, weWMDeactivate) EVENT(-133, weWMMove) EVENT(-134, weWMDestroy) EVENT(-140, weMenuBarActivate) \
    EVENT(-141, weMenuBarDeactivate) EVENT(-142, weEstablishEQXConn) EVENT(-143, weInitializeApp) \
    EVENT(-144, weTerminateApp) EVENT(-145, weUserProc) EVENT(-146, weSwitchPalettes) EVENT(-1000, weUserNoPort)
// clang-format on

// The codes of events. Negative ones are for the application's window.
enum EventCode : int32_t {
    kNoEvent = 0,  // a key that a menu has taken without choosing an item
#define EVENT(code, name) name = code,
    QX_WINDOW_EVENTS(EVENT)
#undef EVENT
        weWindReplaced = 97,  // the window has got another X window with its new style
};
inline bool IsKey(const WEvent& event) {  // pressed, or held
    return event.what == weKey || event.what == weKeyRepeat;
}
static_assert(sizeof(WEvent) == 96 && offsetof(WEvent, data) == 24 && offsetof(WEvent, input.target) == 40);

// The loops in which an event may be delivered.
enum class LoopKind : uint32_t {
    kAny = 0,
    kRoot = 1,
    kNotTracking = 2,
    kThisDepth = 3,
    kNotBusy1 = 4,  // this engine is never busy in the ways 1 and 2
    kNotTrackingNotBusy1 = 5,
    kNotBusy2 = 6,
    kRootNotTracking = 7,
    kRootForCode = 8,
    kRootNotBusy3 = 9,  // busy: with a request that changes projects or opens something
};

using UserProc = void (*)(uint64_t, uint64_t, uint64_t, uint64_t);
// Answers true while a call must wait. Runs with the queue locked, and must not post events.
using DeferProc = bool (*)(uint64_t, uint64_t, uint64_t, uint64_t);

MgErr InitEventQueue();
void DisposeEventQueue();

// Post an event; kErrNoMemory when there is no queue. coalesce: does nothing when the queue contains an equal event.
MgErr PostEventToQueue(const WEvent& event, bool coalesce, LoopKind loop = LoopKind::kAny);
MgErr PostUserProcEvent(UserProc function, uint64_t a1, uint64_t a2, uint64_t a3, uint64_t a4, bool coalesce = false,
                        DeferProc deferred = nullptr, LoopKind loop = LoopKind::kAny);

bool GetNextQueuedEvent(WEvent* out);  // takes the first event that can be delivered now; for the UI thread
int32_t CountQueuedEvents();           // without those at the front that the filter holds back
bool CanDeliverQueuedEvent();          // whether any event can be delivered now
// Removes the events for which `matches` answers true, and answers their number.
uint32_t FlushQueuedEvents(bool (*matches)(const WEvent& event, uint64_t argument), uint64_t argument);

// Answers true to hold an event back. mask: the deepest nesting of loops in its low 15 bits, conditions in the others.
using EventFilter = bool (*)(const WEvent& event, uint32_t mask);
void SetEventQueueFilter(EventFilter filter);
