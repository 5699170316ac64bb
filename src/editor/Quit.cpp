#include "editor/Quit.h"

#include <algorithm>
#include <atomic>
#include <mutex>
#include <utility>
#include <vector>

#include "context/AppState.h"
#include "context/ContextConfig.h"
#include "context/ContextService.h"
#include "context/ExecBehaviors.h"
#include "context/UserProcTimer.h"
#include "editor/Above.h"
#include "editor/CloseNews.h"
#include "editor/OpenInstrument.h"
#include "editor/PlugIns.h"
#include "events/EventRecords.h"
#include "execsys/CleanupProcs.h"
#include "heapobjs/Above.h"
#include "heapobjs/OHExtension.h"
#include "mgcore/DebugStream.h"
#include "mgcore/QXExcept.h"
#include "panel/Above.h"
#include "panel/PanelEvents.h"
#include "panel/VIWindows.h"
#include "qxrt/Main.h"
#include "qxrt/Occurrences.h"
#include "vi/VI.h"
#include "vi/VISet.h"
#include "windows/LaunchDocuments.h"
#include "windows/MainLoop.h"
#include "windows/TrackingLoop.h"
#include "windows/Windows.h"

namespace {

struct {
    std::mutex mutex;  // guards the two members below
    std::vector<MagicCookie> told;
    MagicCookie refused = 0;
} gNotifications;

std::atomic<bool> gWasAsked{false};  // programs have been asked already: the next request doesn't ask them again

std::vector<MagicCookie> ToldInstead() {
    const std::lock_guard hold(gNotifications.mutex);
    return gNotifications.told;
}
void FireRefused() {
    MagicCookie refused;
    {
        const std::lock_guard hold(gNotifications.mutex);
        refused = gNotifications.refused;
    }
    if (refused) Occur(refused);
}

const EventSource kApplication;
AppCloseD CloseRecord(uint32_t type, bool keep) {
    AppCloseD record(MakeEventD(kApplication, type), uint8_t{gWasAsked});
    record.options |= kAlsoOfMainApplication | kOfAnyApplication;
    record.force = keep;
    return record;
}

class CloseQuestion final : public FilterEventData {
    void CarryOut(EventD&) override { QuitApplication(true, false); }
    void Refuse(EventD&) override {
        gWasAsked = false;
        FireRefused();
    }
};
bool AskPrograms() {
    if (!IsEventRegistered(kApplication, kAppInstanceCloseQuestion)) return false;
    const EventPtr event = std::make_shared<EventOf<AppCloseD>>(CloseRecord(kAppInstanceCloseQuestion, false));
    event->action = std::make_unique<CloseQuestion>();
    return OccurEvent(event);
}

// Tells the programs of the end, which goes on afterwards. Only the latest call of this function counts.
bool TellPrograms(bool keep) {
    static uint32_t last = 0;
    WithdrawEngine();  // programs may take their time
    return TellProgramsOfClose(CloseRecord(kAppInstanceCloseEvent, keep), [keep, number = ++last] {
        if (number == last) QuitApplication(false, true, keep);
    });
}

// The program of a panel that is only viewed here belongs to another machine, and goes on. Real-time targets work for
// this one.
bool EndsWithUs(const VirtualInstrument& vi) {
    const TargetExecBehavior& machine = ExecBehaviorOf(vi);
    return machine.RunsLocally() || machine.IsRTHostSide();
}
void StopPrograms() {
    SetAppQuitState(1);
    gWasAsked = false;
    for (const QXContext* const context : std::vector<QXContext*>(QXContext::All()))
        for (TopDownTestSetIterator all(context->GetNumber()); VirtualInstrument* const vi = all.Next();)
            if (vi->Execution().IsRunning() && EndsWithUs(*vi)) vi->Execution().Abort();
}

}  // namespace

void PostQuitRequest() {
    WEvent event = {};
    event.what = weQuitApp;
    event.window = kApplicationWindow;
    PostEventToQueue(event, true, LoopKind::kRootNotTracking);
}

// A request that can't be served yet waits in the queue. It has to be posted again only when somebody calls this
// directly.
void HandleQuitRequest() {
    FinishKeyFocusEdit(HeapFromWindow(WGetFocusWindow()));  // programs may keep what the user has typed
    if (!gWasAsked && AskPrograms()) return;
    if (!WIsAtRootLevel() || WIsTracking() || IsInNestedRootLoop()) return PostQuitRequest();
    QuitApplication(true, false);
}

// 1. Code that has installed a notification is told; then nothing else happens.
// 2. The installation's own program may refuse the end.
// 3. Programs that handle the closing of the application are told of it; the end goes on when they have done so.
// 4. All programs are stopped, and the main loop ends; the engine's end closes what they have left open.
void QuitApplication(bool asks, bool force, bool keep) {
    const uint32_t before = GetAppQuitState();
    if (const std::vector<MagicCookie> told = ToldInstead(); !told.empty()) {
        SetAppQuitState(1);
        for (const MagicCookie occurrence : told) Occur(occurrence);
        SetAppQuitState(before);
        gWasAsked = false;
        return;
    }
    static bool isAsking = false;  // events are handled while the program asks
    if (isAsking && !force) return;
    isAsking = true;
    int32_t goesOn;
    const bool stays = !force && !RunPlugIn(PlugIn::kQuit, &goesOn) && !goesOn;
    isAsking = false;
    if (stays) {
        gWasAsked = false;
        return FireRefused();
    }
    if (asks && !force && TellPrograms(keep)) return;
    if (IsInNestedRootLoop()) {  // a call has to return first
        const UserProc retry = [](uint64_t asked, uint64_t forced, uint64_t kept, uint64_t) {
            QuitApplication(asked, forced, kept);
        };
        DbgMsg(kDPrintf) << "Posted Quit Message";
        constexpr int32_t kOutsideOfCalls = 0;
        const uint64_t function = reinterpret_cast<uintptr_t>(retry);
        PostEventToQueue({weUserProc, 0, kApplicationWindow, kOutsideOfCalls, 1, {{function, asks, force, keep}}}, true,
                         LoopKind::kRoot);
        return;
    }
    StopPrograms();
    WQuit();
}

// The main loop runs until the programs have handled the event. After a while it ends all the same, as a program may
// wait for its user, who is gone.
void EndProgramsWithin(uint32_t mostMs) {
    const auto giveUp = [](uint64_t, uint64_t, uint64_t, uint64_t) { WQuit(); };
    if (TellPrograms(false) && !PostUserProcAfterDelay(mostMs, giveUp, 0)) RunMainLoop();
    StopPrograms();
}

void WQuit() {
    QuitMainLoop(0);
}

void QXShutDown(void*) {
    const auto request = [](void*) {
        gWasAsked = true;
        PostQuitRequest();
    };
    // A program that handles the end has to be idle first.
    if (!IsEventRegistered(kApplication, kAppInstanceCloseEvent) || !RTSetCleanupProc(request, nullptr, kCleanOnIdle))
        request(nullptr);
}

MgErr InstallQuitNotification(uint32_t occurrence, uint32_t add, uint32_t* refused) {
    const std::lock_guard hold(gNotifications.mutex);
    return TryMgErr([&]() -> MgErr {
        if (!gNotifications.refused) gNotifications.refused = AllocOccur();
        if (!gNotifications.refused) return kErrNoMemory;
        if (refused) *refused = gNotifications.refused;
        if (!add) return std::erase(gNotifications.told, occurrence) ? kErrNone : MgErr{kErrGeneric};
        gNotifications.told.push_back(occurrence);
        return kErrNone;
    });
}

void ForgetQuitNotifications() {
    const std::lock_guard hold(gNotifications.mutex);
    gNotifications.told.clear();
    gNotifications.refused = 0;
    gWasAsked = false;
}

// The end of an application that isn't needed any more.

namespace {

enum class End {
    kByOrder,  // only when somebody asks for it
    kWithLastPanel,
    kWithLastProgram,  // no panel shows any more; whether a program runs is checked again in a moment
};
std::atomic<End> gEnd{End::kByOrder};
std::atomic<bool> gHasHelpers{false};  // there are panels that close when no others are left

enum class Panel { kShows, kIsHidden };
template <class Is>
VirtualInstrument* FindVI(Panel panel, Is isIt) {  // null for none
    for (const QXContext* const context : QXContext::All()) {
        for (TestSetIterator all(context->GetNumber()); VirtualInstrument* const vi = all.Next();) {
            ObjectHeap* const heap = vi->GetFPHeap();
            const WindHandle window = heap ? HeapGetWindow(HeapGetTop(heap)) : nullptr;
            // A hidden floater may only wait for its user.
            const bool isHidden = window && WGetWindowState(window) == kHiddenWindow && !(*window)->showPending;
            const Panel its = isHidden ? Panel::kIsHidden : Panel::kShows;
            if (window && its == panel && isIt(*vi)) return vi;
        }
    }
    return nullptr;
}
bool IsAny(const VirtualInstrument&) {
    return true;
}
bool IsHelper(const VirtualInstrument& vi) {
    return vi.flags3 & vi3GoesWithOthers && !HeapGetHost(vi.GetFPHeap());
}
bool StaysByItself(const VirtualInstrument& vi) {
    return !(vi.flags3 & vi3GoesWithOthers) && !(vi.GetMasterVI()->flags2 & vi2PartOfApplication);
}
bool RunsByItself(const VirtualInstrument& vi) {
    return StaysByItself(vi) && vi.Execution().IsRunning();
}

bool IsNeeded(const QXContext* context) {
    if (IsOpenToOtherMachines(context->GetNumber())) return true;
    for (TestSetIterator all(context->GetNumber()); const VirtualInstrument* const vi = all.Next();)
        if (vi->Execution().IsRunning()) return true;
    return false;
}

}  // namespace

bool ApplicationEndsWithPanels(const ObjectHeap* closing) {
    const auto stays = [closing](const VirtualInstrument& vi) { return HeapGetTop(vi.GetFPHeap()) != closing; };
    return gEnd != End::kByOrder && !FindVI(Panel::kShows, stays) && !RunsWithoutPanel() &&
           !FindVI(Panel::kIsHidden, RunsByItself);
}

namespace {

// An application that isn't a host's library ends by itself. This is decided when a panel has closed, and when a
// program without a panel has ended:
//
//     some panel shows                                   the application stays
//     a panel was closed, and no program runs that has
//     hidden its own, or was started without one         it ends; programs that still run are told
//     a program runs, or other machines may call one     it stays, and asks again in a moment
//     else                                               it ends
void EndIfUnneeded(uint64_t panelHasClosed, uint64_t, uint64_t, uint64_t) {
    constexpr uint32_t kTurnMs = 200;
    const auto askAgain = [](uint64_t, uint64_t, uint64_t, uint64_t) {
        if (gEnd == End::kWithLastProgram) gEnd = End::kWithLastPanel;
        EndIfUnneeded(false, 0, 0, 0);
    };
    if (gEnd == End::kByOrder || GetAppQuitState() || FindVI(Panel::kShows, IsAny)) return;
    if (panelHasClosed && ApplicationEndsWithPanels()) return PostQuitRequest();
    if (gEnd == End::kWithLastProgram) return;  // it will be checked again anyway
    if (std::ranges::none_of(QXContext::All(), IsNeeded)) return PostQuitRequest();
    if (!PostUserProcAfterDelay(kTurnMs, askAgain, 0)) gEnd = End::kWithLastProgram;
}

void CloseHelpersLeftAlone(uint64_t, uint64_t, uint64_t, uint64_t) {
    if (GetAppQuitState() || FindVI(Panel::kShows, StaysByItself)) return;
    while (VirtualInstrument* const vi = FindVI(Panel::kShows, IsHelper)) {
        vi->flags3 &= ~vi3GoesWithOthers;  // its program may refuse to be closed
        ObjectHeap* const heap = vi->GetFPHeap();
        if (FPHeapHasEventHandling(heap)) RaiseEvent<PlainEventD>(EventsOfPanel(heap), kVIWillBePurgedEvent);
        WSendCloseBox(HeapGetWindow(heap));
    }
}

void Post(UserProc function, bool panelHasClosed) {
    PostUserProcEvent(function, panelHasClosed, 0, 0, 0, true, nullptr, LoopKind::kRoot);
}

}  // namespace

void SetEndsWithLastPanel(bool on) {
    gEnd = on ? End::kWithLastPanel : End::kByOrder;
}
void NotifyWindowsChanged() {
    if (gHasHelpers) Post(CloseHelpersLeftAlone, false);
    if (gEnd != End::kByOrder) Post(EndIfUnneeded, true);
}
// While the application still starts, the end of that start is in the queue already, and comes before this event.
void NotifyHiddenProgramEnded() {
    Post(EndIfUnneeded, false);
}
void LetPanelGoWithOthers(VirtualInstrument& vi) {
    vi.flags3 |= vi3GoesWithOthers;
    gHasHelpers = true;
    Post(CloseHelpersLeftAlone, false);
}
bool IsOpenToOtherMachines(uint64_t context) {
    return ServesOtherMachines() || GetListenerPort(context);
}
