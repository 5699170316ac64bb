/*
 * Ends the viewing of panels: a viewer gives one up, a program or user closes one here, or a whole
 * connection goes. FPServerReleaseVIRef is the common path for a single reference: it deletes the
 * record, completes waiting requests, takes the viewer off the VI, drops queued messages and posts
 * the release of the reference last. Closing messages are posted before or after that release
 * according to what RemoveMessages spares. ForgetObserversOf does similar work for a VI that is
 * going, for its viewers together. The functions at the end decide whether the user is asked
 * first.
 */
#include "protocols/PanelClosing.h"

#include "IO/TagList.h"
#include "debugger/ErrorTools.h"
#include "dialogs/Alerts.h"
#include "execsupp/ErrorClusters.h"
#include "linker/CloseOperation.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MGAppInterface.h"
#include "mgcore/ResourceManager.h"
#include "mgcore/Strings.h"
#include "network/connect.h"
#include "panel/Above.h"
#include "panel/PanelOpening.h"
#include "panel/UpdateQueue.h"
#include "panel/VIDescription.h"
#include "protocols/DebugRequests.h"
#include "protocols/DynamicPanels.h"
#include "protocols/FPObserver.h"
#include "protocols/HeldButtons.h"
#include "protocols/PanelConnection.h"
#include "protocols/PanelControl.h"
#include "protocols/PanelNotices.h"
#include "protocols/PluginPanels.h"
#include "protocols/PropertyNews.h"
#include "protocols/RemoteChannel.h"
#include "protocols/RemoteDebugging.h"
#include "protocols/RemoteVI.h"
#include "protocols/ServedVIs.h"
#include "protocols/ViewedPanels.h"
#include "qxrt/References.h"
#include "server/References.h"
#include "vi/Above.h"
#include "vi/VISet.h"
#include "vi/VISettings.h"

// Does nothing when the connection doesn't view the VI, so a second call is harmless. What needs
// the viewer, such as the question whether he has control, comes before RemoveObserver.
void FPRemoveRemoteObserver(VirtualInstrument& vi, const FPConnection& connection) {
    RemoteFPObserver* const viewer = FindRemoteFPObserver(vi, connection);
    if (!viewer) return;
    // The panel around a subpanel lists the VI with its own viewer at the same connection. That
    // entry is a plain pointer and has to go before the VI does.
    if (VirtualInstrument* const owner = viewer->subPanelOwner)
        if (RemoteFPObserver* const its = FindRemoteFPObserver(*owner, connection)) std::erase(its->subPanelVIs, &vi);
    LetGoForViewer(*viewer, vi);
    MirrorDebugger(const_cast<FPConnection&>(connection), vi, false);
    if (viewer->HasControl() && !(vi.flags7 & vi7ShowsRemoteVI) && !(vi.flags3 & vi3IsDebuggedElsewhere))
        FPServerTakeBackControl(vi, false, false);
    RemoveObserver(vi, viewer);
    if (!CountViewers(vi) && FindOwnObserver(vi)) SetAlertString(vi, {});  // no viewer is left to show a text about
    if (IsPanelOpen(vi)) return;
    StopFollowingProgram(vi);
    if (ObjectHeap* const panel = vi.GetFPHeap()) TellObjectsOfClosing(panel);
}

// Gives kErrNoVIRef for a reference that has no record. If the record is there but its VI can't be
// found, the record, requests and messages are still cleared away and just the part about the VI
// is left out.
MgErr FPServerReleaseVIRef(FPServerConnection& connection, uint32_t viRef) {
    const ServedVI served = FindServedVI(connection, viRef);
    if (!served.record) return kErrNoVIRef;
    FPServerDeleteVIRef(connection, viRef);
    connection.requests.CompleteAll(viRef);
    if (served) {
        const bool wasShown = FindRemoteFPObserver(*served.vi, connection) != nullptr;
        if (served.record->flags & kShownForCall) PanelHasLostItsViewer(*served.vi, connection, wasShown);
        FPRemoveRemoteObserver(*served.vi, connection);
        RedrawAfterRemoteChange(*served.vi);
        FPScheduleWebServerCloneRelease(*served.vi);
    }
    connection.RemoveMessages(viRef);
    return PostVIRefRelease(viRef);  // the VI may be freed with the reference, while somebody still works on it
}

void FPServerConnection::CloseSelf(MgErr) {
    if (isOfHost) ForgetRemoteChannel(Channel());
    AutoCloseOperation closing;
    // Goes on until the list is empty and so relies on each release to take its record out of
    // servedVIs. The copied pointer keeps the record, whose flags are read after the release.
    while (!servedVIs.empty()) {
        const std::shared_ptr<FPServerVIRecord> record = servedVIs.back();
        const ServedVI served = FindServedVI(*this, record->viRef);
        if (!served) DbgMsg(kDWarnInternal) << "FPServerConnection::CloseSelf: could not resolve VI ref";
        FPServerReleaseVIRef(*this, record->viRef);
        if (served && record->flags & kClosesWithViewer && IsValidVI(served.vi)) CloseSentVI(*served.vi);
    }
    requests.CompleteAll();
    ReleaseTagListClient(peerName, Cookie());  // the next connection may get the same number
    closing.Execute();
    // A greeted debugger was announced with DebuggerHasCome; one that was refused must not be
    // reported as gone.
    if (isDebugging && IsGreeted()) DebuggerHasGone(GetAppContext());
}

// Panels that are closed from this machine.

static bool WasSent(const FPServerConnection& connection, uint32_t viRef) {
    const FPServerVIRecord* const record = FPFindServerVIRecord(connection, viRef);
    return record && record->flags & kWasSent;
}
// Posts before it releases: the record tells whether the panel was sent, and RemoveMessages leaves
// kFPServerCloseDynamicVI in the queue. A debugging connection keeps its reference. The result is
// that of the posting, not of the release.
MgErr FPServerSendCloseDynamicVI(FPServerConnection& connection, uint32_t viRef) {
    const MgErr err =
        WasSent(connection, viRef) ? connection.PostMessage(kFPServerCloseDynamicVI, viRef) : MgErr{kErrNone};
    if (!connection.isDebugging) FPServerReleaseVIRef(connection, viRef);
    return err;
}
// The other order than above: the release would take kFPOpCloseSubVI out of the queue again, so
// the message follows it, and the flag is read first because the record is gone afterwards.
void FPServerCloseCalledPanel(FPServerConnection& connection, uint32_t viRef) {
    const bool wasSent = WasSent(connection, viRef);
    FPServerReleaseVIRef(connection, viRef);
    if (wasSent) connection.PostMessage(kFPOpCloseSubVI, viRef, std::make_shared<FPCookie>(0));
}

// The release comes first so that the panel no longer counts when the message is sent. With two
// panels viewed, the first closing leaves one and the connection goes on; after the second
// NumInstruments() is 0, and FPConnection::IsLast makes this the last message.
static void CloseFor(FPServerConnection& connection, uint32_t viKey) {
    FPServerReleaseVIRef(connection, viKey);
    connection.PostMessage(kFPServerCloseInstrument, viKey);
}
MgErr FPServerCloseInstrumentForPeer(VirtualInstrument& vi, const std::string& peer, uint16_t port) {
    const auto closeIf = [&vi](const auto& isMeant) {
        for (const auto& [connection, viKey] : ViewersOf(vi)) {
            if (!isMeant(*connection)) continue;
            CloseFor(*connection, viKey);
            return true;
        }
        return false;
    };
    // First by the name that programs were told, since an address may have names that don't lead back to it.
    if (closeIf([&](const FPConnection& its) { return its.peerName == peer && its.peer.port == port; }))
        return kErrNone;
    uint8_t text[256];
    CToPStr(peer.c_str(), text);
    NCAddr address = {};
    int32_t patienceMs = 2000;  // all windows wait, too
    if (const MgErr err = StrToNCAddrInTime(text, port, &patienceMs, &address)) return err;
    // Address and port must both match, as several viewers may sit at one address. Just the first
    // match is closed.
    const auto isThere = [&](const FPConnection& its) {
        return its.peer.ip == address.ip && its.peer.port == address.port;
    };
    return closeIf(isThere) ? MgErr{kErrNone} : MgErr{kErrBadArg};
}
void FPServerCloseInstrumentForAllClients(VirtualInstrument& vi) {
    for (const auto& [connection, viKey] : ViewersOf(vi)) CloseFor(*connection, viKey);
}
void ForgetObserversOf(const VirtualInstrument* vi) {
    auto& its = const_cast<VirtualInstrument&>(*vi);
    ForgetRemoteVIObj(*vi);
    ForgetOpenedPanels(*vi);
    ForgetPluginPanel(*vi);
    ForgetWrittenProperties(*vi);
    if (vi->flags7 & vi7ShowsRemoteVI) ForgetViewedPanel(its);
    for (const auto& [connection, viKey] : ViewersOf(*vi)) {
        // A dialog that is a clone goes with its program's reference, and whoever operates the program expects that.
        const FPServerVIRecord* const record = vi->IsClone() ? FPFindServerVIRecord(*connection, viKey) : nullptr;
        // Read before the record is deleted. It matters for the message below:
        // kFPServerCloseInstrument ends the connection when no panel is left, while
        // kFPServerCloseDynamicVI leaves it open.
        const bool isOfProgram = record && record->flags & kShownByProgram;
        FPServerDeleteVIRef(*connection, viKey);
        connection->RemoveMessages(viKey);
        connection->PostMessage(isOfProgram ? kFPServerCloseDynamicVI : kFPServerCloseInstrument, viKey);
        PostVIRefRelease(viKey);
    }
    RemoveObservers(its);
}

static bool IsTopLevelPanel(const VirtualInstrument& vi) {
    return IsPanelOpen(vi) && vi.Settings().callers.All().empty();
}
// True for the last open panel of a built application, which ends when the panel closes.
static bool IsLastPanelOfApplication(const VirtualInstrument& vi) {
    if (!MGApp() || !MGApp()->IsBoundApp() || !IsTopLevelPanel(vi)) return false;
    for (TestSetIterator all(ContextOfVI(&vi)); const VirtualInstrument* const other = all.Next();)
        if (other != &vi && IsTopLevelPanel(*other)) return false;
    return true;
}
static bool AskToClose(const VirtualInstrument& vi, int32_t text) {
    constexpr int32_t kButtons = 11114, kCancel = 10, kClose = 2;
    return TwoButtonAlertStd(FillText(GetAppStrResource(text), {NameForUsers(vi)}), GetAppIndString(kButtons, kClose),
                             GetAppIndString(kButtons, kCancel), 2, {});
}
// True lets the closing go ahead, either unasked or with the user's consent. The first case that
// applies decides: nobody to ask, a panel viewed here, a debugged VI, and last a VI that others
// view.
bool MayClosePanelForViewers(VirtualInstrument& vi) {
    constexpr int32_t kGivesUpControl = 3002, kEndsDebugging = 3006, kCloseForAll = 44;
    // In a plug-in window the page that showed the panel has gone already.
    if (gDebugSwitches.unattended || FPIsVIInPluginWindow(vi)) return true;
    if (vi.flags7 & vi7ShowsRemoteVI) {
        const RemoteFPObserver* const viewer = FindViewerHere(vi);
        if (!viewer || !viewer->HasControl()) return true;
        const bool isOfTarget = static_cast<const FPClientConnection&>(viewer->connection).showsOwnVIs;
        return isOfTarget || AskToClose(vi, kGivesUpControl);  // a target has no other user
    }
    if (GetVIRemoteStatus(vi).isDebugged) return !IsLastPanelOfApplication(vi) || AskToClose(vi, kEndsDebugging);
    // A clone closes alone, while its master stands for all that viewers see.
    const bool isViewed = vi.IsClone() ? HasViewers(&vi) : VIHasRemoteClients(&vi);
    // References beyond those of the viewers mean that somebody else keeps the VI. Without
    // callers, 3 references and 2 viewers make it in use, and the panel closes without a question;
    // with 2 and 2 the user is asked.
    const bool isInUse = !vi.Settings().callers.All().empty() || CountVIReferences(vi) > CountViewers(vi);
    return !isViewed || isInUse || FPConfirmCloseRemotePanels(vi, kCloseForAll);
}
MgErr FPCloseRemoteInstrumentsOfVI(VirtualInstrument& vi) {
    if (!VIHasRemoteClients(&vi)) return kErrNone;
    for (VirtualInstrument* clone = vi.HasClones() ? vi.NextClone() : nullptr; clone; clone = clone->NextClone())
        FPServerCloseInstrumentForAllClients(*clone);
    FPServerCloseInstrumentForAllClients(vi);
    return kErrNone;
}
bool FPConfirmCloseRemotePanels(VirtualInstrument& vi, int32_t text) {
    constexpr int32_t kNotices = 27000, kButtons = 11114, kCancel = 10, kClose = 2;
    const std::string cancel = GetAppIndString(kButtons, kCancel), close = GetAppIndString(kButtons, kClose);
    // Other work can run while the alert is up, and the VI may be gone by the time it's answered.
    // True therefore means that the user agreed and the VI still exists.
    if (!TwoButtonAlertStd(GetAppIndString(kNotices, text), close, cancel, 2, {}) || !IsValidVI(&vi)) return false;
    FPCloseRemoteInstrumentsOfVI(vi);
    if (LocalFPObserver* const own = FindOwnObserver(vi)) own->SetState(kControls);
    return true;
}
