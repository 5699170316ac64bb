/*
 * Receives the events of the application's window and turns them into calls, and posts such events
 * for others. InstallAppEvents sets HandleAppEvent as the window's handler and HoldsBack as the
 * filter of the queue. WPostEvent and PostUserEvent stamp an event with a nest level before it is
 * queued, and HoldsBack compares that level with the nesting of root loops when the event is due.
 * A user event has its number in data[0] and its words behind it, which is the layout that
 * HandleUserEvent unpacks.
 */
#include "editor/AppEvents.h"

#include "context/QXContext.h"
#include "dialogs/Alerts.h"
#include "editor/Above.h"
#include "editor/Documents.h"
#include "editor/Quit.h"
#include "editor/StartWindow.h"
#include "events/EventRecords.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/Strings.h"
#include "panel/PanelOpening.h"
#include "panel/VIWindows.h"
#include "protocols/PluginPanels.h"
#include "qxrt/Main.h"
#include "vi/VI.h"
#include "vi/VIDisposal.h"
#include "vi/VISet.h"
#include "windows/Above.h"
#include "windows/EventQueue.h"
#include "windows/MainLoop.h"
#include "windows/TrackingLoop.h"
#include "windows/Windows.h"

namespace {

// The VI that an event names; null when it has gone since the event was posted.
VirtualInstrument* VIOf(uint64_t word) {
    // The word is a raw address, so IsValidVI must accept it before anything reads through it.
    auto* const vi = reinterpret_cast<VirtualInstrument*>(word);
    return vi && IsValidVI(vi) ? vi : nullptr;
}

// Takes over the handles in the first three words. The first isn't shown, but it is wrapped as
// well so that it is freed with the others when the alert has been answered.
void ShowPostedAlert(const uint64_t* words) {
    AutoDSHandle<> unused(reinterpret_cast<UHandle>(words[0]));
    AutoDSHandle<LStrHandle> message(reinterpret_cast<LStrHandle>(words[1])),
        title(reinterpret_cast<LStrHandle>(words[2]));
    // A Pascal string: one byte for the length and up to 255 characters.
    uint8_t shortTitle[256] = {};
    if (title.Get()) LToPStr(*title.Get(), shortTitle);
    OneButtonAlert(kMessageIsHandle, message.Var(), nullptr, static_cast<int32_t>(words[3]),
                   static_cast<int32_t>(words[4]), title.Get() ? shortTitle : nullptr);
}

// Events of external code, which knows these numbers. The engine's own parts post calls instead.
void HandleUserEvent(const WEvent& event) {
    enum : uint32_t {
        kUpdateTitle = 13,
        kAbortVI = 17,
        kCloseVI = 22,
        kResetContext = 29,
        kCreatePanelInBrowser = kCreatePluginPanel,
        kClosePanelInBrowser = kClosePluginPanel,
        kShowAlert = 50,
        kRedrawPanel = 51,
        kShowAlert2 = 57,
    };
    // PostUserEvent puts its word1 into data[1], so words[0] is word1.
    const uint64_t* const words = event.data + 1;
    // The first word of an alert is a handle and not a VI, so it isn't looked up.
    VirtualInstrument* const vi =
        event.data[0] == kShowAlert || event.data[0] == kShowAlert2 ? nullptr : VIOf(words[0]);
    switch (event.data[0]) {
        case kUpdateTitle:
            if (vi) UpdateVIWindowTitle(vi);
            return;
        case kAbortVI:
            if (vi) vi->Execution().Abort();
            return;
        case kCloseVI:
            if (vi) CloseVI(*vi);
            // Called even when the VI has already gone.
            return NotifyHiddenProgramEnded();
        case kResetContext:
            // The first word goes to the iterator as it is, not through the lookup of VIs above.
            for (TopDownTestSetIterator all(words[0]); VirtualInstrument* const one = all.Next();)
                if (one->Execution().IsRunning()) one->Execution().Abort();
            return;
        case kCreatePanelInBrowser:
            FPCreateNewPluginClient(reinterpret_cast<PluginInstance*>(words[0]));
            return;
        case kClosePanelInBrowser:
            return FPCloseClientInstance(reinterpret_cast<PluginInstance*>(words[0]));
        case kShowAlert:
        case kShowAlert2:
            return ShowPostedAlert(words);
        case kRedrawPanel:
            // A VI may have no panel heap, and then there is nothing to redraw.
            if (vi && vi->GetFPHeap()) InvalidateHeap(vi->GetFPHeap());
            return;
        default:
            return;
    }
}

constexpr uint32_t kTellsPrograms = 15;  // external code posts it with weAppMsg: programs that wait for it go on

int32_t HandleAppEvent(WEvent* event, uint64_t, Wind_t*) {
    switch (event->what) {
        case weQuitApp:
            HandleQuitRequest();
            break;
        case weOpenDoc:
            OpenDocumentEvent(event);
            break;
        case weAbout:
            ShowAboutBox();
            break;
        case weAppMsg:
            // The upper bits don't count: 0x1000F matches 15 just as 0xF does.
            if ((event->data[0] & 0xFFFF) == kTellsPrograms)
                RaiseEvent<PlainEventD>(EventSource(), kApplicationNotification);
            break;
        case weTimer:
            // Posts the request instead of calling HandleQuitRequest from within the timer's
            // event.
            if (event->timer == kQuitTimer) PostQuitRequest();
            break;
        case weUser:
        case weUserNoPort:
            HandleUserEvent(*event);
            break;
        default:
            break;
    }
    // The answer is 0 for every event, whether a case handled it or not.
    return 0;
}

// Whether an event must still wait. Bits of the mask: the deepest nesting of loops that is allowed, and activities that
// must not be under way.
bool HoldsBack(const WEvent& event, uint32_t mask) {
    // The low 15 bits are a number and the others are flags. With the mask 0x8001 an event passes
    // at loop nesting 1, waits at nesting 2, and waits at either while something is tracked.
    constexpr uint32_t kDepth = 0x7FFF, kTracking = 0x8000, kBusy3 = 0x40000;
    if ((mask & kDepth) < LoopNesting()) return true;
    if (mask & kTracking && WIsTracking()) return true;
    if (mask & kBusy3 && IsRequestUnderWay()) return true;
    // An event posted at level 0 waits while a nested root loop runs, as 0 < 1, and passes when
    // that loop has ended. A negative level sets no such condition.
    return event.nestLevel >= 0 && event.nestLevel < NestedRootLoops();
}

}  // namespace

void InstallAppEvents() {
    WSetHandler(kApplicationWindow, HandleAppEvent);
    SetEventQueueFilter(HoldsBack);
}
// Undoes the steps of InstallAppEvents in reverse, so the handler is still there when the filter
// goes.
void RemoveAppEvents() {
    SetEventQueueFilter(nullptr);
    WSetHandler(kApplicationWindow, nullptr);
}

// Other threads get -1, which HoldsBack takes as no tie to a nested loop.
static int32_t PresentNestLevel() {
    return IsUIThreadContext() ? NestedRootLoops() : -1;
}
static MgErr Post(const WEvent& event, uint32_t coalesce, uint32_t loop) {
    // The number is checked before the cast, with kRootNotBusy3 as the greatest kind. A kind added
    // behind it would be refused here.
    if (loop > static_cast<uint32_t>(LoopKind::kRootNotBusy3)) return kErrBadArg;
    return PostEventToQueue(event, coalesce != 0, static_cast<LoopKind>(loop));
}
MgErr WPostEvent(const WEvent* event, uint32_t coalesce, uint32_t loop) {
    if (!event) return kErrBadArg;
    WEvent copy = *event;
    // Set in a copy, so the caller's event stays as it was. Loop 0 gives level -1, whatever the
    // caller had put there.
    copy.nestLevel = loop ? PresentNestLevel() : -1;
    return Post(copy, coalesce, loop);
}
MgErr PostUserEvent(WindHandle window, uint32_t number, uint64_t word1, uint64_t word2, uint64_t word3, uint64_t word4,
                    uint64_t word5, uint32_t coalesce, uint32_t loop, int32_t nesting, uint64_t word6, uint64_t word7,
                    uint64_t word8) {
    if (nesting < -1 || nesting > 1)
        DbgMsg(kDWarnInternal) << "Event posted with invalid call instrument nesting level";
    // Here 0 and -1 are levels themselves, while 1 stands for the present one. Another value, such
    // as 5, is reported above and then treated like 1.
    const int32_t level = nesting == 0 || nesting == -1 ? nesting : PresentNestLevel();
    const WEvent event = {.what = weUserNoPort,
                          .reserved = 0,
                          .window = window,
                          .nestLevel = level,
                          .type = 0,
                          .data = {number, word1, word2, word3, word4, word5, word6, word7, word8}};
    return Post(event, coalesce, loop);
}
