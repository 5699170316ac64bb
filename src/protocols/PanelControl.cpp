/*
 * Decides who operates a panel: the user here or one of the remote viewers, who may queue for it.
 * A request passes the access check and reaches Decide(), which refuses it, queues the viewer or
 * hands over control through Give(). The states of the observers and controlEnds are the shared
 * record. A time limit starts when somebody else waits, and FPControlTimeSweep() enforces it.
 * Control comes back through RelinquishControl() or FPServerTakeBackControl(); both end the old
 * viewer's control before they look for the next one.
 */
#include "protocols/PanelControl.h"

#include <algorithm>

#include "actions/Tracking.h"
#include "context/UserProcTimer.h"
#include "events/Above.h"
#include "heapobjs/KeptObjects.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjWatcher.h"
#include "menus/MenuItems.h"
#include "menus/Menus.h"
#include "mgcore/DebugStream.h"
#include "mgcore/ResourceManager.h"
#include "mgcore/Strings.h"
#include "panel/KeyFocus.h"
#include "panelmenus/AppMenus.h"
#include "protocols/DynamicPanels.h"
#include "protocols/HeldButtons.h"
#include "protocols/PanelConnection.h"
#include "protocols/PanelNotices.h"
#include "protocols/PanelService.h"
#include "protocols/ServedVIs.h"
#include "protocols/ViewerEvents.h"
#include "server/AccessLists.h"
#include "vi/Above.h"
#include "vi/VIDisposal.h"
#include "vi/VISet.h"
#include "windows/PostWork.h"
#include "windows/Windows.h"

namespace {

// These numbers go to the viewer as the first half of an FPPair, so both ends must agree on them.
enum Answer : uint32_t { kRefused = 0, kQueued = 1, kGranted = 2 };

MgErr Reply(const RemoteFPObserver& viewer, Answer answer, uint32_t hasAlerts = 0) {
    return viewer.connection.PostMessage(kFPServerReplyControllerPriv, viewer.viKey,
                                         std::make_shared<FPPair>(answer, hasAlerts));
}

// How many seconds a viewer may control the VI while others wait; 0: no limit.
uint32_t TimeLimitOf(const VirtualInstrument& vi) {
    const LinkIdentity& identity = vi.GetMasterVI()->Identity();
    // A negative number counts as no limit: -1 becomes 0, whereas a conversion without max() would
    // give a huge limit.
    return uint32_t(std::max(0, VIAccessNumber(PanelVIAccess(), identity.GetDisplayString(), identity.GetPath())));
}
// Starts the viewer's time limit, since others wait for control. Answers the limit in seconds; 0 for none.
uint32_t LimitControl(RemoteFPObserver& viewer, const VirtualInstrument& vi) {
    // A debugger has no limit, however long others wait.
    const uint32_t limit = viewer.connection.isDebugging ? 0 : TimeLimitOf(vi);
    if (!limit) return 0;
    viewer.controlEnds = MonotonicSeconds() + limit;
    FPServerSendControlTime(viewer, limit);
    GetFPProtocolGlobals().ScheduleControlTimeSweep(limit);
    return limit;
}

// The work of the present user ends first, while the old state still holds; then the viewer gets
// control. The text in before tells how control became free, and is put in front of the notice
// with a space between.
void Give(RemoteFPObserver& viewer, VirtualInstrument& vi, PanelText text, const std::string& before = {}) {
    EndUsersWork(vi);
    GiveClientControl(viewer, vi);
    ShowWaitingPanels(vi);
    SetAlertString(vi, before + (before.empty() ? "" : " ") + PanelNotice(text, {viewer.connection.peerName}));
    RedrawAfterRemoteChange(vi);
}

// Settles a request whose right has been checked; mayControl is the outcome. Control goes over at
// once when nobody has it or the panel here yields it. Otherwise the viewer becomes kWaits, and
// GiveToNext() can find him later.
void Decide(FPServerConnection& connection, VirtualInstrument& vi, bool mayControl) {
    RemoteFPObserver* const viewer = FindRemoteFPObserver(vi, connection);
    if (!viewer) {
        DbgMsg(kDWarnInternal) << "FPServerConnection::SrvrFPClientRequestControllerPriv: no remote fpObserver found";
        return;
    }
    LocalFPObserver* const own = EnsureOwnObserver(vi);
    if (!mayControl) {
        Reply(*viewer, kRefused);
        return SetAlertString(vi, PanelNotice(kPeerMayNotControl, {connection.peerName}));
    }
    FPObserver* const controller = FindController(vi);
    // A repeated request changes nothing: it neither sends a second reply nor gives the controller
    // a new time limit.
    if (viewer == controller || viewer->GetState() == kWaits) return;
    if (!controller) DbgMsg(kDWarnInternal) << "No controlling observer found when client requested control";
    if (!controller || (controller == own && own->GetState() == kYields)) {
        if (own) own->SetState(kViews);
        return Give(*viewer, vi, kPeerTookControl);
    }
    std::string text = PanelNotice(kPeerWaits, {connection.peerName});
    // Only the first viewer to queue starts the clock. If A controls without a limit and B queues
    // at second 100 with a limit of 60, A's control ends at 160; when C queues at 120, controlEnds
    // is set already and stays 160. The cast requires that an active controller is a remote one.
    if (controller->IsActive() && controller->controlEnds == kNoControlLimit) {
        auto& its = static_cast<RemoteFPObserver&>(*controller);
        if (const uint32_t limit = LimitControl(its, vi))
            text += " " + PanelNotice(kPeerKeepsControlFor, {its.connection.peerName, DurationText(limit)});
    }
    SetAlertString(vi, text);
    viewer->SetState(kWaits);
    Reply(*viewer, kQueued);
}

// Gives control to the next viewer in the queue. False: nobody waits, and the panel here gets it.
bool GiveToNext(VirtualInstrument& vi, const std::string& before) {
    RemoteFPObserver* const next = FindNextWaitingViewer(vi);
    if (!next) return false;
    // The panel here must stop being a controller or a yielding one before the viewer gets
    // control, or two observers would claim the panel.
    if (LocalFPObserver* const own = FindOwnObserver(vi)) own->SetState(kViews);
    Give(*next, vi, kPeerHasControl, before);
    return true;
}
// Tells the viewer which events programs want to hear of: all when he gets control, none when he loses it.
void TellOfEvents(const RemoteFPObserver& viewer, const VirtualInstrument& vi) {
    // No flag says whether control was won or lost, so callers set the viewer's state before they
    // come here. The cast needs a connection of the serving end, which EndControl() checks first.
    SendEventRegistrations(static_cast<FPServerConnection&>(viewer.connection), vi);
    // The viewer also operates the subpanels, and needs their events.
    if (!viewer.subPanelVIs.empty()) EventRegistrationsChanged();
}
void LetGoAlsoInSubPanels(RemoteFPObserver& viewer, VirtualInstrument& vi) {
    LetGoForViewer(viewer, vi);
    // Goes through a copy of the list, so that changes to subPanelVIs while the viewer lets go
    // can't upset the loop. The recursion reaches subpanels within subpanels, as far as the same
    // connection observes them.
    for (VirtualInstrument* const one : std::vector(viewer.subPanelVIs))
        if (RemoteFPObserver* const its = FindRemoteFPObserver(*one, viewer.connection))
            LetGoAlsoInSubPanels(*its, *one);
}
// Takes control from the viewer but gives it to nobody: the caller must find the next controller.
// As the viewer is set to kViews and not to kWaits, he isn't in the queue when the caller goes on
// to search it.
void EndControl(RemoteFPObserver& viewer, VirtualInstrument& vi) {
    viewer.SetState(kViews);
    viewer.controlEnds = kNoControlLimit;
    LetGoAlsoInSubPanels(viewer, vi);
    if (!viewer.connection.IsServingEnd()) return;
    TellOfEvents(viewer, vi);
    if (viewer.connection.isDebugging) return;
    auto& connection = static_cast<FPServerConnection&>(viewer.connection);
    connection.requests.CompleteAll(viewer.viKey);  // the viewer can't answer dialogs any more
    // When a dialog has closed, what it has opened stays with who operates its caller.
    const bool hasClosed = !FPFindServerVIRecord(connection, viewer.viKey);
    const RemoteFPObserver* const user = hasClosed ? FindRemoteObserverOfCallers(vi, nullptr) : nullptr;
    // Panels that the program has opened are left alone for the host, and also when the VI has
    // closed and the same connection observes one of its callers.
    if (!connection.isOfHost && !(user && &user->connection == &connection)) TakePanelsOfProgram(connection, vi);
}

}  // namespace

void RequestControl(FPServerConnection& connection, VirtualInstrument& vi) {
    if (connection.isDebugging) {
        // A debugger doesn't queue. Control is first taken back from whoever has it, then the
        // panel here is set to yield, which is the case in which Decide() gives control at once.
        FPServerTakeBackControl(vi, true, true);
        if (LocalFPObserver* const own = FindOwnObserver(vi)) own->SetState(kYields);
        return Decide(connection, vi, true);
    }
    if (connection.isOfHost) return Decide(connection, vi, true);
    // Forgets an earlier withdrawal. If the viewer gives up while the access check is under way,
    // RelinquishControl() sets the flag again, and the late answer is dropped.
    if (RemoteFPObserver* const viewer = FindRemoteFPObserver(vi, connection)) viewer->hasGivenUp = false;
    struct Asked {
        Held<FPServerConnection> connection;
        VirtualInstrument* vi;
    };
    // The answer may come much later, and is handled as posted work. The unique_ptr takes over the
    // Asked made below, so the check must answer exactly once. The connection is held, but the VI
    // is not: it may have gone, and is tested before it is used.
    const auto answer = [](bool mayControl, uint64_t refcon) {
        PostWork([its = std::unique_ptr<Asked>(reinterpret_cast<Asked*>(refcon)), mayControl] {
            const RemoteFPObserver* const viewer =
                IsValidVI(its->vi) ? FindRemoteFPObserver(*its->vi, *its->connection) : nullptr;
            if (viewer && !viewer->hasGivenUp) Decide(*its->connection, *its->vi, mayControl);
        });
    };
    CheckTCPAccess(PanelTCPAccess(), connection.peer.ip, true, answer,
                   reinterpret_cast<uint64_t>(new Asked{Held<FPServerConnection>(&connection), &vi}), kAccessControls);
}

void EndUsersWork(VirtualInstrument& vi) {
    ObjectHeap* const heap = vi.GetFPHeap();
    const OHExtension* const extension = heap ? HeapExtension(heap) : nullptr;
    if (!extension || !extension->root) return;
    // Ending the tracking can run other code. The hold keeps the VI meanwhile, and the watcher
    // tells whether the panel still exists before its key focus is touched.
    const VIHold hold(vi);
    const ObjWatcher panel(extension);
    const WindHandle window = HeapGetWindow(HeapGetTop(heap));
    if (window && WIsActive(window)) StopMenuTracking();  // what is chosen there would still count
    EndTrackingIn(extension->root);
    if (panel) CancelKeyFocusEdit(heap);
}

// The state is set before the events are told, since they depend on it. The viewer starts without
// a limit even if others wait: his time counts from ClientHasControl().
void GiveClientControl(RemoteFPObserver& viewer, VirtualInstrument& vi) {
    viewer.SetState(kControls);
    viewer.controlEnds = kNoControlLimit;
    if (vi.GetFPHeap())
        TellOfEvents(viewer, vi);
    else
        DbgMsg(kDWarnInternal) << "GiveClientControl: fpHeap shouldn't be NULL";
    Reply(viewer, kGranted, vi.GetPanelUse() != 0);
}

void ClientHasControl(FPServerConnection& connection, VirtualInstrument& vi) {
    RemoteFPObserver* const viewer = FindRemoteFPObserver(vi, connection);
    // Also true when the viewer is gone or has lost control in the meantime; then there is nothing
    // to limit or to announce.
    const bool hasBegun = !viewer || viewer->GetState() != kControls || viewer->controlEnds != kNoControlLimit;
    if (hasBegun) return;  // the viewer's time runs already
    std::string text = PanelNotice(kPeerHasControl, {connection.peerName});
    if (FindNextWaitingViewer(vi))
        if (const uint32_t limit = LimitControl(*viewer, vi))
            text += " " + PanelNotice(kForTime, {DurationText(limit)});
    SetAlertString(vi, text);
}

void RelinquishControl(RemoteFPObserver& viewer, VirtualInstrument& vi) {
    // Set even if the viewer doesn't control the panel, so that a request whose access check is
    // still open can't bring him control afterwards.
    viewer.hasGivenUp = true;
    if (!viewer.HasControl()) {  // the viewer has lost control already, or doesn't want to wait for it any more
        if (viewer.GetState() == kWaits) viewer.SetState(kViews);
        return;
    }
    const std::string text = PanelNotice(kServerKeepsControl, {viewer.connection.peerName});
    EndControl(viewer, vi);
    // The text goes along, so that one notice tells both who gave up control and who has it now.
    if (GiveToNext(vi, text)) return;
    if (LocalFPObserver* const own = EnsureOwnObserver(vi))
        own->SetKeepControl(false);
    else
        DbgMsg(kDWarnInternal) << "Remote Panel Server VI doesn't have local observer?";
    SetAlertString(vi, text + " " + PanelNotice(kServerHasControl));
    RedrawAfterRemoteChange(vi);
}

MgErr FPServerSendControlTime(const RemoteFPObserver& viewer, uint32_t seconds) {
    return viewer.connection.PostMessage(kFPServerSetControlTime, viewer.viKey, std::make_shared<FPNumber>(seconds));
}

// With keeps, viewers who wait are passed over and the panel here gets control; without it, the
// next in the queue comes first. tells decides whether the old viewer gets a message about it.
// Nothing happens if the panel here controls already.
void FPServerTakeBackControl(VirtualInstrument& vi, bool keeps, bool tells) {
    LocalFPObserver* const own = EnsureOwnObserver(vi);
    if (own && own->GetState() == kControls) return;
    RemoteFPObserver* const viewer = GetFirstRemoteFPObserver(&vi);
    std::string text;
    if (viewer) {
        text = PanelNotice(kTakenBackFrom, {viewer->connection.peerName});
        if (tells) viewer->connection.PostMessage(kFPServerTakeBackControl, viewer->viKey);
        EndControl(*viewer, vi);
    }
    if (!keeps && GiveToNext(vi, text)) return;
    if (own) own->SetKeepControl(keeps);
    SetAlertString(vi, text.empty() ? PanelNotice(kServerHasControl) : text + " " + PanelNotice(kServerHasControl));
    RedrawAfterRemoteChange(vi);
}

// Time limits.

void FPProtocolGlobals::ScheduleControlTimeSweep(uint32_t seconds) {
    // The cap also keeps the milliseconds within 32 bits: 1000000 s make 1000000000 ms, but
    // 5000000 s would make 5000000000, more than the 4294967295 that fit.
    constexpr uint32_t kLongest = 1000000;  // seconds; after that the sweep only finds when the next one is due
    PostUserProcAfterDelay(
        std::min(seconds, kLongest) * 1000, [](uint64_t, uint64_t, uint64_t, uint64_t) { FPControlTimeSweep(); }, 0);
}
void FPControlTimeSweep() {
    // Stands for no sweep needed, and must be greater than any real end for min() to work. With
    // now at 100 and ends at 90, 130 and 160, the first viewer loses control, next becomes 130,
    // and the next sweep comes in 30 seconds.
    uint32_t next = kNoControlLimit;
    const uint32_t now = MonotonicSeconds();
    for (const Held<FPServerConnection>& connection : AllFPServerConnections()) {
        std::vector<uint32_t> keys;
        // Giving up control can change servedVIs, so the keys are collected first and each VI is
        // looked up again when its turn comes.
        for (const auto& one : connection->servedVIs) keys.push_back(one->viRef);
        for (const uint32_t key : keys) {
            const ServedVI served = FindServedVI(*connection, key);
            RemoteFPObserver* const viewer = served ? FindRemoteFPObserver(*served.vi, *connection) : nullptr;
            if (!viewer || !viewer->HasControl() || viewer->controlEnds == kNoControlLimit) continue;
            if (viewer->controlEnds > now) {
                next = std::min(next, viewer->controlEnds);
                continue;
            }
            // Takes control away even from a viewer that doesn't answer.
            viewer->connection.PostMessage(kFPServerChangeClientStatus, viewer->viKey, std::make_shared<FPPair>(0, 0));
            RelinquishControl(*viewer, *served.vi);
        }
    }
    if (next != kNoControlLimit) GetFPProtocolGlobals().ScheduleControlTimeSweep(next - now);
}

// The menu of the panel here.

enum ServerCommand : int32_t { kLockOrTake = 1035, kYield = 1036, kShowAlert = 1037 };

void FPServerPanelPopupSelected(ObjectHeap* panel, int32_t command) {
    VirtualInstrument* const vi = HeapGetVI(HeapGetTop(panel));
    LocalFPObserver* const own = vi ? EnsureOwnObserver(*vi) : nullptr;
    if (!own) return;
    switch (command) {
        case kLockOrTake:
            if (own->GetState() == kControls) {
                // GiveToNext() sets the panel here to kViews itself. With nobody in the queue it
                // yields, and the next viewer who may control gets it without waiting.
                if (!GiveToNext(*vi, {})) own->SetState(kYields);
            } else if (own->GetState() == kYields) {
                own->SetState(kControls);
            } else {
                FPServerTakeBackControl(*vi, true, true);
            }
            RedrawAfterRemoteChange(*vi);
            break;
        case kYield:
            FPServerTakeBackControl(*vi, false, true);
            break;
        case kShowAlert:
            ShowPanelAlert(*vi, true);
            break;
        default:
            break;
    }
}
BaseMenu* FPServerPanelMenu(ObjectHeap* panel) {
    constexpr int32_t kServerMenu = 200, kStatusTexts = 27001;
    BaseMenu* const menu = MenuMgrGetMenu(kServerMenu);
    VirtualInstrument* const vi = HeapGetVI(HeapGetTop(panel));
    const LocalFPObserver* const own = vi ? EnsureOwnObserver(*vi) : nullptr;
    if (!menu || !own) return nullptr;
    // One command serves all three states, so its text must follow the state: entry 4 while the
    // panel here yields, 5 while it views, 6 while it controls.
    const int32_t entry = own->GetState() == kYields ? 4 : own->GetState() == kViews ? 5 : 6;
    uint8_t name[256];
    CToPStr(GetAppIndString(kStatusTexts, entry).c_str(), name);
    MenuSetItemInfo(menu, MenuFindItem(menu, kLockOrTake), name, nullptr, 0);
    return menu;
}
void FPServerToggleControl(VirtualInstrument& vi, bool regain) {
    const LocalFPObserver* const own = EnsureOwnObserver(vi);
    // Acts only if the present state differs from the wanted one, because the command toggles.
    // With regain, a panel that yields or views gets control; without it, one that controls hands
    // it on or yields.
    if (own && (own->GetState() == kControls) != regain && vi.GetFPHeap())
        FPServerPanelPopupSelected(vi.GetFPHeap(), kLockOrTake);
}
