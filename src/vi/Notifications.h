// News about running programs. A handler is called on the thread that has the news, perhaps on several threads at once,
// and may end its own notifier.
#pragma once
#include <atomic>
#include <memory>
#include <span>

#include "qxrt/CookieManager.h"

class VirtualInstrument;

enum NotificationKind : int32_t {
    kVIPaused = 1,
    kVIUnpaused = 2,
    kShowBreakObj = 4,
    kLastPendingNodeFired = 5,
    kHiliteOff = 6,
    kStartHiliting = 7,
    kRemoveHiliteVI = 8,
    kSubVICall = 10,
    kSingleNodeExecComplete = 11,
    kVIExecStateIsChanged = 16,
    kVIExecStateReserved = 17,
    kVIExecStateClearReserved = 18,
    kVIExecStateIsFreeRun = 19,
    kVIExecStateSetVIIdle = 20,
    kVIExecDSRunStateChanged = 21,
    kVIExecAddedToTestSet = 22,
    kVIExecRemovedFromTestSet = 23,
    kDCOExecValueChanged = 25,
    kDCOOperateValueChanged = 26,
    kNotificationKinds = 41,
};

struct NotificationEvent {
    const NotificationKind kind;
    VirtualInstrument* const vi = nullptr;  // the VI that the news is about
};
// An event of the kinds from 16 on. Its numbers are, for states: the old and the new state; for reservations: the old
// state, and whether the VI is being entered; for free runs: whether they are on; for values: the control's index, and
// whether its listeners are told.
struct VINotificationEvent : NotificationEvent {
    const uint32_t numbers[2];
    VINotificationEvent(NotificationKind news, VirtualInstrument* of, uint32_t first = 0, uint32_t second = 0)
        : NotificationEvent{news, of}, numbers{first, second} {}
};

class INotificationEventHandler {
public:
    virtual ~INotificationEventHandler() = default;
    virtual void HandleEvent(const NotificationEvent& event) = 0;
};

MagicCookie CreateNotifier(std::shared_ptr<INotificationEventHandler> handler,
                           std::span<const NotificationKind> kinds);  // 0 on failure
MgErr DestroyNotifier(MagicCookie notifier);  // kErrBadArg: there is no such notifier. Calls under way go on.
extern std::atomic<uint64_t> gWantedNews;     // a bit for each kind that has a notifier: most have none
void TellNotifiers(const NotificationEvent& event, uint64_t kind, MagicCookie except);
inline void BroadcastNotification(const NotificationEvent& event, MagicCookie except = 0) {
    const uint64_t kind = event.kind >= 0 && event.kind < kNotificationKinds ? uint64_t{1} << event.kind : 0;
    if (gWantedNews.load(std::memory_order_relaxed) & kind) TellNotifiers(event, kind, except);
}
void StopNewsOf(const VirtualInstrument& vi);  // the VI goes: handlers that haven't been told yet are left out
