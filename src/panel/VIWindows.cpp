/*
 * Maps windows to the panels they show, builds window titles, and carries a click on a close box
 * through to the end of the panel, its run and its VI. Work that must wait goes through the event
 * queue or PostWork, and the posted code asks again whether the VI is still valid, because it may
 * have gone by then. Closing comes in two steps: StopForClosing settles a waiting program with the
 * user, and ClosePanelFromCloseBox then closes the panel and chooses how run and VI end. The
 * remembered menu VI is the only state kept here, behind its own mutex.
 */
#include "panel/VIWindows.h"

#include <mutex>

#include "QXManager/Above.h"
#include "context/AppState.h"
#include "context/ExecBehaviors.h"
#include "context/QXContext.h"
#include "execsys/DataSpace.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjWatcher.h"
#include "linker/VILinkObj.h"
#include "mgcore/MGAppInterface.h"
#include "mgcore/PathRef.h"
#include "mgcore/ProcessLocations.h"
#include "mgcore/ResourceManager.h"
#include "mgcore/Settings.h"
#include "mgcore/Strings.h"
#include "panel/Above.h"
#include "panel/PanelLocks.h"
#include "panel/PanelOpening.h"
#include "panel/PanelUnloading.h"
#include "panel/UpdateQueue.h"
#include "tdcore/QualifiedName.h"
#include "vi/Above.h"
#include "vi/VI.h"
#include "vi/VIDisposal.h"
#include "vi/VISet.h"
#include "windows/EventQueue.h"
#include "windows/PostWork.h"
#include "windows/Windows.h"

ObjectHeap* HeapFromWindow(WindHandle window) {
    // The reference value is a bare address that may outlast its heap, so nothing may be read
    // through it before IsValidObjHeap has accepted it.
    auto* const heap = window ? reinterpret_cast<ObjectHeap*>(WGetRefCon(window)) : nullptr;
    return heap && IsValidObjHeap(heap) ? heap : nullptr;
}

void DeferPanelEvents(VirtualInstrument* vi) {
    if (vi) vi->IncrementPanelUse();
}
uint32_t EndDeferPanelEvents(VirtualInstrument* vi) {
    // An end without a begin stops here, so the count can't fall below zero and no event is posted
    // for it.
    if (!vi || !vi->GetPanelUse()) return 0;
    const uint32_t left = vi->DecrementPanelUse();
    const auto takeAll = [](uint64_t, uint64_t, uint64_t, uint64_t) { TakeHeldInput(); };
    // Only the end that brings the count to zero releases the input: after two begins, the first
    // end answers 1 and posts nothing, the second answers 0 and posts. It is posted, not called,
    // because the caller may be on another thread.
    if (!left) PostUserProcEvent(takeAll, 0, 0, 0, 0, true);
    return left;
}

// Titles.

// The program and the VI's file, for the titles of windows: users may run several engines side by side.
static std::string AboutProgram(const VirtualInstrument& vi) {
    const char* const path = GetProgramFile();
    const PathRef program(path ? path : "/", PathRefFormatUnix());
    const QXContext* const context = QXContext::Find(ContextOfVI(&vi));
    // For a program /opt/tools/engine this gives "tools/engine", then the version, the context's
    // name in brackets and the VI's path. The brackets stay empty when the context isn't found.
    return "  " + program.Parent().ElementName() + "/" + program.ElementName() + "  " + MGApp()->GetVersionString() +
           "  [" + (context ? context->GetName() : "") + "] " +
           PathRef(vi.Identity().GetPath()).ToString(PathRefFormatUnix());
}
std::string BuildVIWindowTitle(const VirtualInstrument& vi) {
    constexpr size_t kLongest = 255;
    constexpr int32_t kVITexts = 301, kOfClone = 22;
    const ConstPStr own = vi.GetTitle();
    // A Pascal string: own[0] is the length and the text starts behind it. Only a null title falls
    // back to the name; a title of length 0 stays empty.
    std::string title = own ? std::string(reinterpret_cast<const char*>(own + 1), own[0]) : GetVIDisplayName(&vi);
    if (vi.IsClone()) {
        const std::string mark = " (" + GetAppIndString(kVITexts, kOfClone) + ")";
        // The mark is added whole or not at all: with a mark of 8 bytes, a title of 247 bytes
        // still gets it and one of 248 doesn't.
        if (title.size() + mark.size() <= kLongest) title += mark;
    }
    constexpr int32_t kOfViewers = 27001, kShowsAnother = 12, kControlsAnother = 13, kControlledElsewhere = 14;
    if (vi.flags7 & vi7ShowsRemoteVI) {
        title += GetAppIndString(kOfViewers, kShowsAnother);
        if (VIHasRemoteFPObserver(&vi)) title += GetAppIndString(kOfViewers, kControlsAnother);
    } else if (IsControlledElsewhere(&vi)) {
        title += GetAppIndString(kOfViewers, kControlledElsewhere);
    }
    if (GetSetting("showExePathInWindowTitle")) title += AboutProgram(vi);
    // The texts added since the clone mark weren't measured, so the limit is enforced here, after
    // the last of them.
    title.resize(MBCutLength(title.data(), title.size(), kLongest));
    return title;
}
void UpdateVIWindowTitle(VirtualInstrument* vi) {
    ObjectHeap* const heap = vi->GetFPHeap();
    // A heap that isn't its own top has no title to set here, so the window it lies in keeps its
    // title.
    const WindHandle window = heap && HeapGetTop(heap) == heap ? HeapGetWindow(heap) : nullptr;
    if (!window) return;
    // One length byte and up to 255 bytes of text, which is the limit that BuildVIWindowTitle
    // keeps.
    uint8_t title[256];
    CToPStr(BuildVIWindowTitle(*vi).c_str(), title);
    WSetTitle(window, title);
}
void RequestVIWindowTitleUpdate(VirtualInstrument* vi) {
    const auto update = [](uint64_t address, uint64_t, uint64_t, uint64_t) {
        auto* const renamed = reinterpret_cast<VirtualInstrument*>(address);
        if (IsValidVI(renamed)) UpdateVIWindowTitle(renamed);
    };
    PostUserProcEvent(update, reinterpret_cast<uint64_t>(vi), 0, 0, 0, true);
}

// Closing.

bool OnlyPanelAnswers(ObjectHeap* heap) {
    const VirtualInstrument* const vi = HeapGetVI(heap);
    if (!vi || IsCalledByHost(*vi)) return false;
    // An awaited panel is enough by itself. An awaited run counts only if the application doesn't
    // end with this panel.
    if (!IsPanelAwaited(*vi) && (!IsRunAwaited(*vi) || ApplicationEndsWithPanels(heap))) return false;
    // Covers both states in which StopForClosing asks the user, not only the suspended one.
    const bool isSuspended = vi->GetExecState() == kVIRunsTopLevel || vi->GetExecState() == kVIIsSuspended;
    return !isSuspended && !WIsAssimilated(HeapGetWindow(heap));  // a host may have destroyed its window already
}
bool StopForClosing(ObjectHeap* heap) {
    constexpr int32_t kQuestions = 6000, kButtons = 11114;
    // Positions in the list of button texts, not answers: AskUser's answers are compared with the
    // place of a button in the call, counted from 1.
    enum Button : int32_t { kCancel = 10, kRun = 19, kStop = 52, kAbort = 53 };
    VirtualInstrument* const vi = HeapGetVI(heap);
    const uint32_t state = vi ? vi->GetExecState() : 0;
    // Must exist before the question is asked, as it tells afterwards whether the panel is still
    // there. After the question, vi is used only while it says so.
    const ObjWatcher panel(HeapExtension(heap));
    if (state != kVIRunsTopLevel && state != kVIIsSuspended) return true;
    const auto button = [](int32_t index) { return GetAppIndString(kButtons, index); };
    const std::string question = GetAppIndString(kQuestions, state == kVIRunsTopLevel ? 1 : 2);
    bool isStopped = GetAppQuitState();  // then the user was asked about all programs at once
    if (!isStopped && state == kVIIsSuspended) {
        isStopped = AskUser(question, {button(kCancel), button(kStop)}, 1) == 2;
    } else if (!isStopped) {
        const int32_t choice = AskUser(question, {button(kCancel), button(kRun), button(kAbort)}, 1);
        // Letting the program run on leaves isStopped false, so the panel stays open.
        if (panel && choice == 2) ExecBehaviorOf(*vi).RunVI(*vi, false);
        isStopped = choice == 3;
    }
    if (!panel || !isStopped) return false;  // the program may have closed the panel meanwhile
    ExecBehaviorOf(*vi).AbortVI(*vi, false);
    // Aborting may take the panel away too; the answer is then false, and the caller has nothing
    // left to close.
    return bool(panel);
}

// Handing the answer back to this function restores what was shown. Without a program there is no
// busy mark to swap, and it is reported as 0.
ShownRun SetShownRun(VirtualInstrument& vi, const ShownRun& run) {
    DSHeader* const program = ProgramOf(&vi);
    const ShownRun before = {vi.GetExecState(), vi.Execution().GetFreeRun(),
                             program ? program->isBusy.exchange(run.isBusy) : uint8_t{0}};
    vi.SetExecState(run.state);
    vi.Execution().SetFreeRun(run.runsAgain);
    return before;
}
void CloseViewedVILater(VirtualInstrument& vi) {
    PostWork([its = &vi] {
        // By the time this runs, the VI may have left memory or its panel may be open again; both
        // mean that it must not be closed.
        if (!IsValidVI(its) || IsPanelOpen(*its)) return;
        if (ExecBehaviorOf(*its).RunsLocally()) return void(CloseVI(*its));  // the other machine has gone meanwhile
        // The default state is idle, not repeating and not busy. It has to be set before CloseVI,
        // since a VI that shows a run can't leave memory.
        const ShownRun run = SetShownRun(*its, {});
        // The VI stayed, so it shows the run again. Validity is asked after CloseVI, which may
        // have freed it.
        if (!CloseVI(*its) && IsValidVI(its)) SetShownRun(*its, run);
    });
}
void ClosePanelFromCloseBox(ObjectHeap* heap, bool programKnows) {
    VirtualInstrument* const vi = HeapGetVI(heap);
    if (vi && vi->GetKind() == kClipboardVI) {
        if (const WindHandle window = HeapGetWindow(heap)) WHide(window);
    } else if (vi) {
        // This and isNeeded are read before the calls below, which can change the VI or end it.
        const bool isViewed = bool(vi->flags7 & vi7ShowsRemoteVI);
        // Programs that go on may call it again, and have changed the panel for this run.
        const bool isNeeded = vi->Execution().ReservedCount() && !IsCalledByHost(*vi);
        EndCallOfHost(*vi);
        // Set before the closing, after which the heap may no longer be touched.
        if (isNeeded) heap->flags |= kGoesAfterRun;
        isNeeded ? ClosePanel(heap) : CloseOpenPanel(*vi, false);
        // A call may wait for an answer on this panel: then the target shows it again.
        if (IsValidVI(vi) && isViewed && vi->GetExecState() & kVIIsReserved) LetGoOfOwnPanel(*vi);
        if (!IsValidVI(vi)) return;
        if (isViewed) return CloseViewedVILater(*vi);
        // From here on the program runs on this machine or the VI isn't a view. A program that
        // doesn't know of the closing gets past this line only when the application ends with its
        // panels.
        if (!programKnows && !ApplicationEndsWithPanels()) return EndRunForNobodyLater(*vi);
        // A program that knows of the closing ends by itself, and then leaves memory, too. It isn't run once more.
        if (ExecBehaviorOf(*vi).RunsLocally()) vi->Execution().SetFreeRun(false);
        if (vi->Execution().IsRunning()) CloseVIAfterRun(*vi);
        PostCloseVI(*vi);
    }
}

// What other parts of the engine ask.

bool VIPanelHasKeyFocus(const VirtualInstrument* vi) {
    const ObjectHeap* const heap = vi ? vi->GetFPHeap() : nullptr;
    return heap && HeapExtension(heap)->keyFocus;
}
bool CompareVIsByName(const VirtualInstrument* a, const VirtualInstrument* b) {
    const QualifiedName &first = a->Identity().GetQualifiedName(), &second = b->Identity().GetQualifiedName();
    // The last part of the name decides, and the whole qualified name only breaks ties: A in
    // library Z comes before B in library C.
    const int order = first.Last().compare(second.Last());
    return order ? order < 0 : first.Compare(second) < 0;
}

static uint64_t ContextOfPanel(const ObjectHeap* heap) {
    return heap ? ContextOfVI(HeapGetVI(heap)) : 0;
}
static uint64_t FirstWindowContext(bool visibleOnly) {
    for (WindHandle window = WFirstWindow(); window; window = WNextWindow(window)) {
        // Hidden windows, when unwanted, and windows without a panel both yield 0 and are passed
        // over, as are private contexts.
        const uint64_t context = visibleOnly && !WIsVisible(window) ? 0 : ContextOfPanel(HeapFromWindow(window));
        if (context && !(GetContextFlags(context) & kPrivateContext)) return context;
    }
    return 0;
}
uint64_t GetCommandContext(ObjectHeap* heap, WindHandle window) {
    if (!heap && window) heap = HeapFromWindow(window);
    // The active document window is tried only if the caller named a window that shows no panel.
    // With neither heap nor window, the search through all windows starts at once.
    if (!heap && window) heap = HeapFromWindow(WActiveDocWind(0));
    if (const uint64_t context = ContextOfPanel(heap)) return context;
    const uint64_t context = FirstWindowContext(true);
    // Hidden windows count only when no visible one has given a context. A private context can be
    // answered for the panel itself, but not from this search.
    return context ? context : FirstWindowContext(false);
}
uint64_t VILinkObjectContext(const LinkObj* object) {
    return object && object->IsKindOf(kAnyVILink) ? ContextOfVI(object->GetVI()) : 0;
}

namespace {

// Both functions below touch vi only while they hold the mutex, as they may be called from
// different threads.
struct {
    std::mutex mutex;
    MenuLaunchVI vi;
} gMenuLaunch;

}  // namespace

void RememberMenuLaunchVI(const ObjectHeap* heap) {
    const VirtualInstrument* const vi = heap ? HeapGetVI(heap) : nullptr;
    // A heap without a VI leaves the remembered one in place, whereas a null heap replaces it.
    if (heap && !vi) return;
    // Put together before locking, so that the lock covers just the move.
    MenuLaunchVI now = {GetVIDisplayName(vi), ContextOfVI(vi)};
    const std::lock_guard lock(gMenuLaunch.mutex);
    gMenuLaunch.vi = std::move(now);
}
MenuLaunchVI GetMenuLaunchVI() {
    const std::lock_guard lock(gMenuLaunch.mutex);
    // The copy is made while the lock is still held, so a later change can't reach the caller's
    // value.
    return gMenuLaunch.vi;
}
