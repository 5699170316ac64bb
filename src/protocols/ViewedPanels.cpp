/*
 * Shows panels whose VIs run on another machine and keeps them in step with it.
 * FPClientConnection::CommandAction takes the messages in: the image of a VI goes to TakeVI or
 * TakeSubPanelVI, which show it through Show, and messages about a panel that is shown go to
 * Follow unless they are outdated. A panel has a record in the connection's list; one that is
 * asked for passes from kNew through kRequested to kOpen. Remove takes the record out, closes the
 * panel or puts it back, and tells those who wait. That destroys the record, so callers must copy
 * what they still need.
 */
#include "protocols/ViewedPanels.h"

#include <algorithm>
#include <cstring>

#include "context/ExecBehaviors.h"
#include "context/QXContext.h"
#include "dialogs/Alerts.h"
#include "execsupp/Above.h"
#include "heapobjs/Above.h"
#include "heapobjs/OHExtension.h"
#include "linker/LoadState.h"
#include "mgcore/DebugStream.h"
#include "mgcore/QXExcept.h"
#include "mgcore/Settings.h"
#include "mgcore/StringUtils.h"
#include "panel/Above.h"
#include "panel/PanelLoading.h"
#include "panel/PanelOpening.h"
#include "panel/PanelUnloading.h"
#include "panel/VIDescription.h"
#include "panel/VIWindows.h"
#include "panelmenus/RunTimeMenus.h"
#include "protocols/FPObserver.h"
#include "protocols/PanelCharts.h"
#include "protocols/PanelConnection.h"
#include "protocols/PanelControl.h"
#include "protocols/PanelNews.h"
#include "protocols/PanelNotices.h"
#include "protocols/PanelService.h"
#include "protocols/PluginPanels.h"
#include "protocols/PropertyNews.h"
#include "protocols/RTLines.h"
#include "protocols/RTTargets.h"
#include "protocols/RemoteChannel.h"
#include "protocols/RemoteVI.h"
#include "protocols/RemoteValues.h"
#include "protocols/ServedVIs.h"
#include "protocols/VIImage.h"
#include "protocols/ViewedEvents.h"
#include "tdcore/QualifiedName.h"
#include "vi/Above.h"
#include "vi/VIDisposal.h"
#include "vi/VISet.h"
#include "vicontrols/SubPanel.h"
#include "windows/Background.h"
#include "windows/PostWork.h"
#include "windows/Windows.h"

namespace {

// The buttons of viewed panels send their clicks to the other machine.
class ViewersBehavior final : public DefaultExecBehavior {
    MgErr CheckRunCommand(VirtualInstrument&) override { return kErrNone; }
    MgErr RunVI(VirtualInstrument& vi, bool) override {
        // Without control the click is dropped with kErrNone, so a user who just watches gets no
        // error. AbortVI and RunVIContinuously do the same.
        const RemoteFPObserver* const own = Own(vi);
        return own ? FPSendRunButtonClick(*own) : MgErr{kErrNone};
    }
    MgErr RunVIContinuously(VirtualInstrument& vi) override {
        return Own(vi) ? FPSendFreeRunButtonClick(vi) : MgErr{kErrNone};
    }
    MgErr AbortVI(VirtualInstrument& vi, bool) override {
        const RemoteFPObserver* const own = Own(vi);
        return own ? FPSendResetButtonClick(*own) : MgErr{kErrNone};
    }
    MgErr PauseVI(VirtualInstrument&) override { return kErrNotSupported; }
    MgErr ContinueVI(VirtualInstrument&) override { return kErrNotSupported; }
    MgErr Start(VirtualInstrument& vi) override { return RunVI(vi, false); }
    bool RunsLocally() const override { return false; }

    static const RemoteFPObserver* Own(const VirtualInstrument& vi) {  // null when the viewer has no control
        const RemoteFPObserver* const viewer = FindViewerHere(vi);
        return viewer && viewer->HasControl() ? viewer : nullptr;
    }
};

// The list is emptied before the first Finish, so a call that leads back here can't finish a
// reference twice.
void Tell(FPClientVIRec& record, MgErr err) {
    for (const Held<AsyncRef>& one : std::exchange(record.waiting, {})) one->Finish(err, {});
}
FPClientVIRec* FindByKey(const FPClientConnection& connection, uint32_t viKey) {
    for (const auto& one : connection.shown)
        if (one->viKey == viKey && one->vi) return one.get();
    return nullptr;
}

// A panel shows in one place only. Answers whether it was in a window. Who works there goes along to the next place:
// otherwise his keys would go to any other window.
bool TakeFromItsPlace(VirtualInstrument& vi, const BasicObject* subPanel = nullptr) {
    const VIHold hold(vi);
    ObjectHeap* const panel = vi.GetFPHeap();
    BasicObject* const host = panel ? HeapGetHost(panel) : nullptr;
    const bool hasWindow = !host && IsPanelOpen(vi);
    if (host) static_cast<StdSubPanel*>(host)->Remove();
    // Has to come before ClosePanel, which takes away the window whose activity is asked for.
    if (hasWindow && subPanel && WIsActive(HeapGetWindow(panel))) WBringToFront(HeapGetWindow(subPanel->heap));
    if (hasWindow) ClosePanel(panel);
    return hasWindow;
}
// True for a window that its user would miss: he types there, or doesn't see the subpanel, whose window is closed.
bool StaysInWindow(const VirtualInstrument& vi, const StdSubPanel& subPanel) {
    if (!IsPanelOpen(vi) || HeapGetHost(vi.GetFPHeap())) return false;
    // An open subpanel wins unless the user is typing in this VI's own window. The key focus alone
    // isn't enough for that: the window must be the active one, too.
    return !HeapGetWindow(subPanel.heap) || (VIPanelHasKeyFocus(&vi) && WIsActive(HeapGetWindow(vi.GetFPHeap())));
}
void ReturnToWindow(VirtualInstrument& vi) {
    TakeFromItsPlace(vi);
    PanelOpenOptions options;
    // Opened hidden and then shown behind the others, so that it doesn't take the user's keys from
    // the window where he works.
    options.show = false;
    if (OpenFrontPanel(&vi, options)) WShowBehind(HeapGetWindow(vi.GetFPHeap()));
}

// A program's question to its user here. The program no longer waits when the panel has gone, or somebody else operates
// it: it may have asked others.
struct Question {
    Question(FPClientConnection& its, const FPMsgInfo& alert) : connection(&its), message(alert) {
        all.push_back(this);
    }
    ~Question() { std::erase(all, this); }
    Question(const Question&) = delete;
    Question& operator=(const Question&) = delete;
    static inline std::vector<Question*> all;

    const Held<FPClientConnection> connection;
    const FPMsgInfo message;
    WindHandle window = nullptr;  // as soon as it shows
    bool isWanted = true;
};
void TakeBackQuestions(const FPConnection& connection, uint32_t viKey) {  // 0: all of the connection
    for (Question* const one : Question::all) {
        if (!one->isWanted || one->connection.get() != &connection || (viKey && one->message.viKey != viKey)) continue;
        // Cleared before the window goes, so that ShowAlert, once its dialog returns, already
        // knows that no answer is wanted. The entry itself stays in the list until the question is
        // destroyed.
        one->isWanted = false;
        if (one->window) WDestroy(one->window);
    }
}

// Removes a VI that is shown here, with its panel. The other machine knows about it, or the caller tells it.
void Remove(FPClientConnection& connection, FPClientVIRec& record, MgErr err) {
    const auto found = std::find_if(connection.shown.begin(), connection.shown.end(),
                                    [&record](const auto& one) { return one.get() == &record; });
    // Out of the list first: should closing the VI below lead to ForgetViewedPanel, that no longer
    // finds the record and doesn't report the closing to the other machine. The reference stays
    // good until this function returns, because the object now belongs to a local pointer.
    const std::unique_ptr<FPClientVIRec> its = std::move(*found);
    connection.shown.erase(found);
    if (its->vi) ForgetViewedEvents(*its);
    // A key of 0 would take back the questions of the whole connection, so a record without a key
    // is left out.
    if (its->viKey) TakeBackQuestions(connection, its->viKey);
    if (VirtualInstrument* const vi = std::exchange(its->vi, nullptr)) {
        RemoteFPObserver* const viewer = FindRemoteFPObserver(*vi, connection);
        if (viewer && its->isOwn) SetAlertString(*vi, {});
        RemoveObserver(*vi, viewer);  // the VI may live longer than the connection
        ForgetViewedInput(*vi);
        // A VI of this machine isn't disposed of but goes back to how the user had it: closed when
        // it was opened just for this, in its window when it had left that for a subpanel. During
        // shutdown no window is opened again.
        if (its->isOwn) {
            vi->flags7 &= ~vi7ShowsRemoteVI;
            RedrawAfterRemoteChange(*vi);
            if (its->wasClosed)
                CloseOpenPanel(*vi, false);
            else if (its->hadWindow && !GetFPProtocolGlobals().isShuttingDown)
                ReturnToWindow(*vi);
            return Tell(*its, err);
        }
        // A copy that was loaded for viewing has no other use and closes, by way of its subpanel,
        // its window, or a posted closing when it is shown nowhere.
        SetShownRun(*vi, {});
        BasicObject* const host = vi->GetFPHeap() ? HeapGetHost(vi->GetFPHeap()) : nullptr;
        if (host)
            static_cast<StdSubPanel*>(host)->Remove();  // the VI closes with it, as it does below
        else if (IsPanelOpen(*vi))
            CloseOpenPanel(*vi, true);
        else
            PostCloseVI(*vi);
    }
    Tell(*its, err);
}

LinkIdentity NewIdentity(uint64_t context) {
    // Sent VIs are loaded under invented names, since a VI with the real name may be in memory
    // here. With qxfpp0.vi and qxfpp1.vi taken in this context, the result is qxfpp2.vi. A name
    // that can't be made gives an empty identity.
    for (int32_t number = 0;; number++) {
        QualifiedName name;
        if (name.Insert(("qxfpp" + std::to_string(number) + ".vi").c_str(), 0)) return {};
        const LinkIdentity identity = LinkIdentity::Intern(name, context, nullptr);
        if (identity.IsNull() || !FindVIByIdentity(identity)) return identity;
    }
}

// Reads a sent menu. It lies behind its format, and behind as many bytes as are skipped.
MgErr ReadMenu(const FPBlock& block, size_t skipped, ProgramMenu* menu) {
    uint32_t format;
    // A block with nothing behind these bytes means that there is no menu: the result stays empty,
    // and that is no error. With 4 bytes skipped, a block of 8 is still too short and one of 9 is
    // read.
    if (block.size <= sizeof format + skipped) return kErrNone;
    std::memcpy(&format, block.bytes, sizeof format);
    const std::string_view all(reinterpret_cast<const char*>(block.bytes), block.size);
    return UnflattenRTMenuData(all.substr(sizeof format + skipped), __builtin_bswap32(format), menu);
}
void ShowMenu(VirtualInstrument& vi, bool isOwn, const FPBlock& present, const FPBlock& ofRuns) {
    // The second one is the menu for the VI's runs, with four more bytes ahead of it that are
    // skipped. It is passed on for a loaded copy, not for a VI of this machine. An error in a menu
    // is logged and doesn't keep the panel from being shown.
    ProgramMenu now, later;
    if (ReadMenu(present, 0, &now) || ReadMenu(ofRuns, sizeof(uint32_t), &later) ||
        SetVIRunTimeMenu(&vi, now, isOwn ? nullptr : &later))
        DbgMsg(kDWarnInternal) << "the menu of a viewed panel can't be shown";
}
MgErr ShowInItsPlace(const FPClientVIRec& record, VirtualInstrument& vi) {
    if (record.plugin) return ShowInPluginWindow(*record.plugin, vi);
    // No object number means that the panel isn't meant for a subpanel. A number whose object
    // can't be got any more means that the subpanel has gone, which gives an error instead of a
    // window that nobody asked for.
    if (!record.subPanel.Uid()) return OpenFrontPanel(&vi, true) ? MgErr{kErrNone} : MgErr{kErrVINotLoaded};
    auto* const subPanel = static_cast<StdSubPanel*>(record.subPanel.Get());
    if (!subPanel) return kErrSubPanelIsEmpty;
    return subPanel->IsOfIdleVI() ? MgErr{kErrSubPanelIsIdle} : subPanel->Insert(vi);
}

VirtualInstrument* LoadSentVI(const FPClientConnection& connection, const FPVIImageInfo& info, const FPBlock& saved,
                              MgErr* err) {
    // Accepted are standard VIs and the kinds from kSubSystemVI up to, but not including,
    // kVITypes. Every other kind is refused before anything is loaded.
    if (info.kind != kStandardVI && (info.kind < kSubSystemVI || info.kind >= kVITypes)) {
        DbgMsg(kDWarnInternal) << "Remote Panels cannot handle non-kStdVIType!";
        *err = kErrVIKind;
        return nullptr;
    }
    VirtualInstrument* const vi = LoadVIFromMemImage(
        saved, NewIdentity(connection.GetAppContext()),
        kLoadWithoutSubVIs | kLoadQuietly | kLoadFailsSilently | kLoadSearchesNot | kLoadRunsNot | kLoadWithoutProgress,
        err);
    if (!vi) {
        DbgMsg(kDWarn) << "LoadVIFromMemImage: \"" << info.name.c_str() << "\" can't be loaded: " << *err;
        *err = kErrVINotLoaded;
        return nullptr;
    }
    // Only the low four bits come from the other machine. With 0x0132 here and 0x0025 sent, the
    // result is 0x0135.
    vi->windowKind = static_cast<uint16_t>((vi->windowKind & ~15u) | (info.windowKind & 15));
    uint8_t title[256];
    // The title carries the name that was sent, because the VI itself is called something like
    // qxfpp0.vi.
    SetVITitle(*vi, StdStringToPStr(info.name, title));
    return vi;
}

// Shows a sent VI. opens: opens the panel even of a VI of this machine, which the user may have closed.
MgErr Show(FPClientConnection& connection, FPClientVIRec& record, uint32_t viKey, const AutoDSHandle<>& image,
           bool opens) {
    std::vector<FPBlock> blocks;
    const auto size = static_cast<size_t>(DSGetHandleSize(image.Get()));
    // The blocks used below: 0 is the file of the VI, 3 the values of its controls, 5 its present
    // menu, and 6 the menu of its runs.
    if (!image || !FPFindImageBlocks(*image, size, false, &blocks)) return kErrVINotLoaded;
    const FPVIImageInfo info = FPVIImageInfo::Read(*image);
    if (!WStartUserInterface()) return kErrBadArg;  // without a display nothing can be shown
    MgErr err = kErrNone;
    const bool isOfHost = connection.showsOwnVIs;
    // A connection that shows the VIs of this machine prefers the one in memory, so that the
    // user's own panel follows the program instead of a copy.
    VirtualInstrument* vi = isOfHost ? FPFindVIByRemoteName(connection.GetAppContext(), info.qualifiedName) : nullptr;
    const bool isOwn = vi;
    // A copy is loaded for a plain viewer, or when the other side opens the panel. If the user
    // asked for his own VI and it is no longer in memory, none is loaded and the next line answers
    // kErrVINotLoaded.
    if (!isOwn && (opens || !isOfHost)) vi = LoadSentVI(connection, info, blocks[0], &err);
    if (!vi) return err ? err : MgErr{kErrVINotLoaded};
    if (isOwn && FindRemoteFPObserver(*vi, connection)) return kErrIsInWindow;
    if (isOwn && (err = LoadPanelHeap(*vi))) return err;
    if ((err = AddRemoteFPObserver(*vi, connection, 0, viKey))) return err;
    // From here on an error needs no undoing in this function: the record knows the VI, and the
    // caller's Remove takes away the viewer and closes the panel or puts it back.
    record.vi = vi;
    record.viKey = viKey;
    record.isOwn = isOwn;
    if (isOwn) record.name = vi->Identity().GetDisplayString();
    const bool isInWindow = !record.subPanel.Uid();
    record.wasClosed = !IsPanelOpen(*vi) && opens && isInWindow;
    if (isOwn) vi->flags7 |= vi7ShowsRemoteVI;
    if (isOfHost && info.dataSpaceWord) MirrorVI(*vi, info.dataSpaceWord, connection.Channel());
    // Values and menu are put in before the panel is shown, so that it doesn't first appear with
    // those that the VI was saved with.
    FPApplyOperateData(*vi, blocks[3].bytes, blocks[3].size);
    ShowMenu(*vi, isOwn, blocks[5], blocks[6]);
    if (isOwn && !isInWindow) record.hadWindow = TakeFromItsPlace(*vi, record.subPanel.Get());
    // The exception is a VI of this machine that was merely asked for and belongs in no subpanel:
    // its window stays as it is, open or closed.
    if ((!isOwn || opens || !isInWindow) && (err = ShowInItsPlace(record, *vi))) return err;
    RedrawAfterRemoteChange(*vi);
    return kErrNone;
}

void TakeVI(FPClientConnection& connection, const FPMsgInfo& message) {
    const auto& sent = message.As<FPSentVI>();
    const bool isAsked = message.opCode == kFPDownloadVI;
    const auto size = static_cast<size_t>(DSGetHandleSize(sent.image.Get()));
    const std::string name =
        size >= FPVIImageInfo::kSize ? FPVIImageInfo::Read(*sent.image).qualifiedName : std::string();
    // A panel that is shown already keeps its VI: a new one with the same name is another VI.
    const auto found = std::find_if(connection.shown.begin(), connection.shown.end(),
                                    [&name](const auto& one) { return one->name == name && !one->vi; });
    FPClientVIRec* record = found == connection.shown.end() ? nullptr : found->get();
    // The request was withdrawn while the image was on its way, for example by closing the panel.
    // The other machine may let go of the VI, unless another record here still shows it under this
    // key.
    if (isAsked && !record) {
        DbgMsg(kDWarnInternal) << "FPClientConnection::CloneServerVI: could not find FPClientVIRec for requested VI.";
        // Nobody waits for the VI any more.
        if (!FindByKey(connection, message.viKey)) connection.PostMessage(kFPClientReleaseServerVIRef, message.viKey);
        return;
    }
    if (FPClientVIRec* const same = isAsked ? FindByKey(connection, message.viKey) : nullptr) {
        if (connection.showsOwnVIs && !same->isOwn) {
            // That is a copy, made while the VI of this machine wasn't in memory.
            Remove(connection, *same, kErrNone);
            connection.PostMessage(kFPClientCloseInstrument, message.viKey);
            // The waiting record is asked for anew, now that the copy is out of its way. Its
            // address is still good after Remove, since the list holds pointers and just the
            // copy's record was destroyed.
            record->state = FPClientVIRec::kNew;
            return connection.RequestVIs();
        }
        // The VI is shown already, and was asked for by another name.
        RemoteFPObserver* const viewer = FindRemoteFPObserver(*same->vi, connection);
        if (record->takesControl && viewer) FPClientRequestControl(*viewer);
        const MgErr err = record->plugin ? MgErr{kErrIsInWindow} : ShowInItsPlace(*record, *same->vi);
        // The record of the second request has no VI, so Remove just takes it off the list and
        // tells those who wait how it went.
        return Remove(connection, *record, err);
    }
    if (!record) record = connection.AddPanel(name);
    record->takesControl |= !isAsked;  // the program there shows it to its user, who is to operate it
    record->isOfProgram = !isAsked;
    const MgErr err = Show(connection, *record, message.viKey, sent.image, !isAsked);
    const uint32_t answer = isAsked ? kFPClientDownloadVIAck : kFPClientExecOpenFPAck;
    const auto cookie = isAsked ? nullptr : std::make_shared<FPCookie>(sent.cookie);
    connection.PostMessage(answer, message.viKey, cookie, message.requestNumber, err);
    if (err) {
        Remove(connection, *record, err);
        if (!connection.NumInstruments()) connection.Close();
        return;
    }
    record->state = FPClientVIRec::kOpen;
    if (record->takesControl) connection.PostMessage(kFPClientRequestControllerPriv, message.viKey);
    Tell(*record, kErrNone);
}

// Shows a VI in a subpanel of a panel that is shown already.
void TakeSubPanelVI(FPClientConnection& connection, const FPMsgInfo& message) {
    const auto& sent = message.As<FPSubPanelVI>();
    const FPClientVIRec* const around = FindByKey(connection, sent.argument);
    ObjectHeap* const panel = around ? around->vi->GetFPHeap() : nullptr;
    BasicObject* const object = panel ? HeapUIDToObj(panel, sent.control) : nullptr;
    VirtualInstrument* const owner = around ? around->vi : nullptr;
    MgErr err = ObjIsKindOf(object, kSubPanelClass) ? MgErr{kErrNone} : MgErr{kErrSubPanelIsEmpty};
    if (FPClientVIRec* const followed = FindByKey(connection, message.viKey)) {
        // It is followed already, and goes on following the program, whether it can show here or not. An answer would
        // make the other machine tell it everything again, even where its program once wanted the user to type.
        auto* const subPanel = err ? nullptr : static_cast<StdSubPanel*>(object);
        if (!subPanel || subPanel->IsOfIdleVI()) return;
        if (StaysInWindow(*followed->vi, *subPanel)) return subPanel->Remove();
        // Or-ed, because on its way from one subpanel to another the VI has no window, and the one
        // that it had before must not be forgotten.
        followed->hadWindow |= TakeFromItsPlace(*followed->vi, subPanel);
        subPanel->Insert(*followed->vi);
        return;
    }
    FPClientVIRec& record = *connection.AddPanel({});
    if (!err) {
        record.subPanel = KeptObject(object);
        err = Show(connection, record, message.viKey, sent.image, true);
    }
    connection.PostMessage(kFPClientSubPanelVIAck, message.viKey, std::make_shared<FPReserved>(sent.argument),
                           message.requestNumber, err);
    if (err) return Remove(connection, record, err);
    record.state = FPClientVIRec::kOpen;
    RemoteFPObserver* const its = FindRemoteFPObserver(*record.vi, connection);
    RemoteFPObserver* const ofOwner = FindRemoteFPObserver(*owner, connection);
    if (!its || !ofOwner) return;
    its->isInSubPanel = true;  // whoever operates the owner also operates this VI
    its->subPanelOwner = owner;
    ofOwner->subPanelVIs.push_back(record.vi);
    its->SetState(ofOwner->GetState());
}

// Control.

// The user operates the program from now on, waits for that, or only watches.
void SetControl(RemoteFPObserver& viewer, VirtualInstrument& vi, ControlState state, const std::string& notice) {
    auto& connection = static_cast<FPClientConnection&>(viewer.connection);
    if (state != kControls) {
        EndUsersWork(vi);
        TakeBackQuestions(connection, viewer.viKey);
    }
    viewer.SetState(state);
    viewer.controlEnds = kNoControlLimit;
    if (state == kControls)
        connection.PostMessage(kFPClientReceiveControlPrivAck, viewer.viKey);
    else if (FPClientVIRec* const record = FindByKey(connection, viewer.viKey))
        ForgetViewedEvents(*record);  // the program tells the next viewer in control which events it wants
    ForgetViewedInput(vi);
    SetAlertString(vi, notice);
    RedrawAfterRemoteChange(vi);
}

void FollowControl(RemoteFPObserver& viewer, FPClientVIRec& record, const FPMsgInfo& message) {
    VirtualInstrument& vi = *record.vi;
    switch (message.opCode) {
        case kFPServerReplyControllerPriv: {
            constexpr uint32_t kQueued = 1, kGranted = 2;
            const uint32_t answer = message.As<FPPair>().first;
            // The user withdrew while his request was on its way, so even a grant is ignored.
            // FPClientRequestControl clears the mark.
            if (viewer.hasGivenUp) break;
            record.isOfProgram = false;
            // Who gets control at once wants to work: a notice would cover the panel.
            const bool hasWaited = viewer.GetState() == kWaits;
            // 2 gives control, 1 a place in the queue, any other number is a refusal. A 1 and
            // later a 2 lead through kWaits to kControls, with a notice that control has come; a 2
            // at once shows none.
            if (answer == kGranted)
                SetControl(viewer, vi, kControls, hasWaited ? PanelNotice(kGotControl) : "");
            else
                SetControl(viewer, vi, answer == kQueued ? kWaits : kViews,
                           PanelNotice(answer == kQueued ? kRequestWaits : kRequestRefused));
            break;
        }
        case kFPServerTakeBackControl:
            SetControl(viewer, vi, kViews, PanelNotice(kLostControl));
            break;
        case kFPServerChangeClientStatus:
            // Nonzero gives control. Zero takes it from a viewer who has it and confirms that to
            // the other machine; for one who has none, nothing changes.
            if (message.As<FPPair>().first) {
                SetControl(viewer, vi, kControls, PanelNotice(kGotControl));
            } else if (viewer.HasControl()) {
                viewer.connection.PostMessage(kFPClientRelinquishControllerPriv, viewer.viKey);
                SetControl(viewer, vi, kViews, PanelNotice(kLostControl));
            }
            break;
        case kFPServerSetControlTime: {
            const uint32_t seconds = message.As<FPNumber>().value;
            if (viewer.GetState() != kControls) break;
            // Kept as a point in time: 30 seconds told at 1000 end at 1030. kNoControlLimit is a
            // mark and no duration, so nothing is added to it.
            viewer.controlEnds = seconds == kNoControlLimit ? seconds : MonotonicSeconds() + seconds;
            ShowControlTimeLeft(vi);
            break;
        }
        default:
            break;
    }
}

// Shows a dialog of a program whose user sits here. Other messages are handled meanwhile.
void ShowAlert(FPClientConnection& connection, const FPMsgInfo& message) {
    // The question joins Question::all now and not when the dialog opens, so it can be taken back
    // while it still waits for its turn. The dialog runs as posted work, outside the handling of
    // this message.
    PostWork([its = std::make_unique<Question>(connection, message)] {
        if (!its->isWanted) return;
        const auto& alert = its->message.As<FPAlert>();
        const bool hasTwo = its->message.opCode == kFPServerTwoButtonAlert;
        const int32_t choice =
            hasTwo ? AskUserIn(&its->window, alert.text, {alert.title, alert.button}, int32_t(alert.defaultButton))
                   : AskUserIn(&its->window, alert.text, {alert.title}, 1);
        // Taken back while the dialog was up: what AskUserIn returned is then no choice of the
        // user and isn't sent.
        if (!its->isWanted) return;
        std::shared_ptr<FPMsgContent> answer = std::make_shared<FPCookie>(alert.cookie);
        if (hasTwo) {
            const auto both = std::make_shared<FPAlertAnswer>();
            both->cookie = alert.cookie;
            both->answer = choice == 1;
            answer = both;
        }
        its->connection->PostMessage(hasTwo ? kFPClientTwoButtonAlertAck : kFPClientOneButtonAlertAck,
                                     its->message.viKey, answer, its->message.number);
    });
}

// The program closes its panel. That of a VI of this machine stays when the user had opened it before, and goes on
// following the program.
void RemoveForProgram(FPClientConnection& connection, FPClientVIRec& record) {
    // Copied before Remove destroys the record. Whether the VI is still there is checked
    // afterwards, as closing the panel may have ended it.
    VirtualInstrument* const own = record.isOwn ? record.vi : nullptr;
    Remove(connection, record, kErrNone);
    if (IsValidVI(own) && IsPanelOpen(*own)) ShowWhatRunsOnTarget(*own);
}

void ClosePanelFromThere(FPClientConnection& connection, FPClientVIRec& record, bool isOfProgram) {
    const RemoteFPObserver* const own = FindRemoteFPObserver(*record.vi, connection);
    // The user who operates the program expects it to close its panels, and needs no message, even when it closes one
    // before the answer about control has come. Nor does a host, whose programs on the target end when he sends new
    // ones.
    const bool isExpected = isOfProgram && own && (own->HasControl() || record.isOfProgram);
    // What needs the record or its VI, namely the error for the plugin and the name in the
    // message, comes before the removal in the last line.
    if (record.plugin) FPSetPluginError(*record.plugin, kErrConnectionClosed);
    if (!isExpected && !connection.showsOwnVIs && !connection.showsOnPages)
        FPPutUpClientAlert(connection, kPeerClosedPanel, NameForUsers(*record.vi));
    isOfProgram ? RemoveForProgram(connection, record) : Remove(connection, record, kErrConnectionClosed);
}

void AnswerPropertyCall(FPClientConnection& connection, const FPMsgInfo& message, MgErr err) {
    // The number of the call goes back with the answer. CommandAction also comes here for a panel
    // that isn't shown any more, so that a program that wants a reply isn't left waiting.
    if (message.As<FPPropertyCall>().wantsReply)
        connection.PostMessage(kFPClientDoDDOAttrCallDone, message.viKey, std::make_shared<FPPropertyReply>(),
                               message.number, err);
}

// Handles a message about a panel that is shown.
void Follow(FPClientConnection& connection, FPClientVIRec& record, const FPMsgInfo& message) {
    // FindByKey has found the record, so its VI isn't null. The cases that close the panel destroy
    // the record, and perhaps the VI, so nothing may use either after the switch.
    VirtualInstrument& vi = *record.vi;
    switch (message.opCode) {
        case kFPServerScheduleUpdateDCODisplay:
            FinishScheduleUpdateDCODisplay(vi, message.As<FPControlDisplay>());
            break;
        case kFPServerSetVIState:
            vi.Execution().SetExecState(message.As<FPVIState>().runState & 15);
            vi.Execution().SetFreeRun(message.As<FPVIState>().runsAgain);
            RedrawAfterRemoteChange(vi);
            break;
        case kFPServerFPDSUpdateStatus:
        case kFPServerVBXStatusUpdate:
            TakeBindingStatus(vi, message);
            break;
        case kFPServerDrawSetVIActive:
        case kFPServerDrawSetVIIdle:
        case kFPServerDrawSetVIBad:
        case kFPServerDrawSetVIReserved:
            RedrawAfterRemoteChange(vi);
            break;
        case kFPServerReplyControllerPriv:
        case kFPServerTakeBackControl:
        case kFPServerChangeClientStatus:
        case kFPServerSetControlTime:
            if (RemoteFPObserver* const viewer = FindRemoteFPObserver(vi, connection))
                FollowControl(*viewer, record, message);
            break;
        case kFPServerBringToFront:
            if (!IsPanelOpen(vi)) {
                // The window is opened for the other side, so Remove is to close it again.
                record.wasClosed = true;
                SetAlertString(vi, {});  // it would cover small dialogs
            }
            OpenFrontPanel(&vi, true);
            break;
        case kFPServerDoDDOAttrCall:
            AnswerPropertyCall(connection, message, RunPropertyCall(vi, message.As<FPPropertyCall>()));
            break;
        case kFPServerRTMInsertMenuItem:
        case kFPServerRTMLockVIMenuBar:
        case kFPServerRTMDeleteMenuItem:
        case kFPServerRTMSetMenuItemInfo:
            FPSendRTMAck(connection, record.viKey, message.number, TakeMenuChange(vi, message));
            break;
        case kFPServerEventRegister:
        case kFPServerEventUnregister:
            WantViewedEvent(connection, record, message.As<FPEventRegistration>(),
                            message.opCode == kFPServerEventRegister);
            break;
        case kFPServerEventUnlock:
            UnlockViewedPanel(vi);
            break;
        case kFPServerEventDoneProcessingFilter:
            TakeEventAnswer(connection, vi, message.As<FPFilteredEvent>());
            break;
        case kFPServerCloseInstrument:
        case kFPServerCloseDynamicVI:
            ClosePanelFromThere(connection, record, message.opCode == kFPServerCloseDynamicVI);
            break;
        case kFPServerInitDisposeProtectedStripChartRec:
        case kFPOpClearChartHistory: {
            const auto& chart = message.As<FPChart>();
            FPClearChartHistoryOfDDO(vi, static_cast<int32_t>(chart.control), chart.chart);
            break;
        }
        case kFPOpCloseSubVI: {
            const auto& cookie = message.As<FPCookie>();
            // The answer comes first, because the record and its key are gone after the removal.
            connection.PostMessage(kFPOpCloseSubVIAck, record.viKey, std::make_shared<FPCookie>(cookie),
                                   message.requestNumber);
            RemoveForProgram(connection, record);
            break;
        }
        default:
            break;
    }
}

}  // namespace

void FPPutUpClientAlert(const FPClientConnection& connection, PanelText text, const std::string& vis) {
    if (GetSetting("FPProtocolSuppressPutUpDialog") || GetFPProtocolGlobals().isShuttingDown || !UserSeesErrors())
        return;
    // The text is made now and not in the posted work, since the connection may be gone by then.
    PostWork([notice = PanelNotice(text, {connection.peerName, vis})] { OneButtonAlertStd(notice, {}, {}); });
}

FPClientVIRec* FPClientConnection::AddPanel(const std::string& name) {
    // The list holds pointers, so the address returned here stays good while other panels are
    // added or removed.
    shown.push_back(std::make_unique<FPClientVIRec>());
    shown.back()->name = name;
    return shown.back().get();
}
FPClientVIRec* FPClientConnection::FindPanel(const std::string& name) const {
    for (const auto& one : shown)
        if (one->name == name) return one.get();
    return nullptr;
}
void FPClientConnection::RequestVIs() {
    for (const auto& one : shown) {
        if (one->state != FPClientVIRec::kNew) continue;
        // Changed before the message is posted, and checked above, so that a second call doesn't
        // ask for the same panel again.
        one->state = FPClientVIRec::kRequested;
        PostMessage(kFPClientRequestVI, one->viKey, std::make_shared<FPName>(one->name));
    }
}

Connection::Handled FPClientConnection::CommandAction(const FPMsgInfo& message) {
    lastReceiveMs = MilliSecs();
    switch (message.opCode) {
        case kFPServerSaysHello:
            RequestVIs();
            break;
        case kFPDownloadVI:
        case kFPServerSendDynamicVI:
        case kFPServerExecOpenFP:
            TakeVI(*this, message);
            break;
        case kFPDownloadVIFailed:
            // A failure counts only for a panel that still waits for its VI; when the panel is
            // open or was closed meanwhile, it is ignored.
            if (FPClientVIRec* const record = FindPanel(message.As<FPName>().name);
                record && record->state == FPClientVIRec::kRequested) {
                Remove(*this, *record, message.error ? message.error : MgErr{kErrVINotLoaded});
                if (!NumInstruments()) Close();
            }
            break;
        case kFPServerSendSubPanelVI:
            TakeSubPanelVI(*this, message);
            break;
        case kFPServerOneButtonAlert:
        case kFPServerTwoButtonAlert:
            ShowAlert(*this, message);
            break;
        case kFPServerUpdateRemoteTagListAck:
            TakeTagNames(*this, message.As<FPData>().bytes);
            break;
        case kFPServerNeedToOperateVIOnServer:
            FPPutUpClientAlert(*this, kOnlyOnServer, {});
            break;
        default:
            // Messages for a panel that is no longer shown are dropped, apart from property calls,
            // whose caller gets an error if he wants a reply.
            if (FPClientVIRec* const record = FindByKey(*this, message.viKey)) {
                if (!IsOutdated(*record, message)) Follow(*this, *record, message);
            } else if (message.opCode == kFPServerDoDDOAttrCall) {
                AnswerPropertyCall(*this, message, kErrBadArg);
            }
            break;
    }
    return Handled::kYes;
}
// True for a value that was sent before the other end had the user's own, which it will take or refuse, and for an
// unlocking that was sent before it had his last event.
bool FPClientConnection::IsOutdated(FPClientVIRec& record, const FPMsgInfo& message) const {
    if (!message.requestNumber) return false;  // not all servers tell what they had
    // The signed difference stays right when the numbers wrap around: 0xFFFFFFFE against 3 gives
    // -5, so that message was there. 5 against 3 gives 2, so that one wasn't.
    const auto wasThere = [&message](uint32_t number) {
        return static_cast<int32_t>(number - message.requestNumber) <= 0;
    };
    // Looks through the messages that still wait to be written, which the other machine can't have
    // had.
    const auto waits = [&](uint32_t opCode, const auto& isMeant) {
        return Queue().Has([&](const ConnWriteQueElm& one) {
            const FPMsgInfo& its = static_cast<const FPConnWriteQueElm&>(one).Message();
            return its.opCode == opCode && its.viKey == record.viKey && isMeant(its);
        });
    };
    // An unlocking is dropped as long as the event that locked the panel hadn't arrived there, or
    // another event with a source still waits to be sent. Otherwise the panel would be free before
    // its last event is handled.
    if (message.opCode == kFPServerEventUnlock)
        return !wasThere(record.lockedBy) ||
               waits(kFPClientEventOccur, [](const FPMsgInfo& its) { return its.As<FPEvent>().source != 0; });
    if (message.opCode != kFPServerScheduleUpdateDCODisplay) return false;
    // Values that have arrived there need no protection any more. If control 7 was sent as number
    // 12, a display that answers 10 leaves the entry and is dropped; one that answers 12 removes
    // it and is shown, unless a newer value of that control waits in the queue.
    std::erase_if(record.sentValues, [&](const auto& one) { return wasThere(one.second); });
    const auto& display = message.As<FPControlDisplay>();
    if (display.histories) return false;  // the points of charts come only once
    return record.sentValues.contains(display.control) ||
           waits(kFPClientUserUpdateDCODisplay, [&](const FPMsgInfo& its) { return its.control == display.control; });
}
// Requested panels come one after the other, in the order of the requests.
void FPClientConnection::HasReadPiece(uint32_t opCode, uint32_t done, uint32_t total) {
    constexpr uint32_t kTellEachMs = 1000;
    if (opCode != kFPDownloadVI || MilliSecs() - m_progressToldMs < kTellEachMs) return;
    const auto isAwaited = [](const auto& one) { return one->state == FPClientVIRec::kRequested; };
    const auto found = std::find_if(shown.begin(), shown.end(), isAwaited);
    if (found == shown.end() || !(*found)->plugin) return;
    m_progressToldMs = MilliSecs();
    FPSetPluginProgress(*(*found)->plugin, done, total);
}
void FPClientConnection::CloseSelf(MgErr error) {
    const Held<RTHostConnection> target(showsOwnVIs ? GetRTLink(GetAppContext()) : nullptr);
    if (target && target->HasPanels(*this)) target->CloseNow(kErrConnectionClosed);  // targets need both lines
    const bool hasSaidSo = lastOpCode == kFPServerBye;
    std::string closed;
    for (const auto& one : shown)
        if (one->vi && !one->subPanel.Uid()) closed += (closed.empty() ? "" : ", ") + NameForUsers(*one->vi);
    // Plugins get the reason themselves. After a goodbye it is a notice in words, which lastError
    // makes one about slowness or about closing; without a goodbye it is the error.
    for (const auto& one : shown)
        if (one->vi && one->plugin && hasSaidSo)
            FPSetPluginError(*one->plugin, kErrBadArg,
                             PanelNotice(lastError ? kPeerWasTooSlow : kPeerIsClosed, {peerName}));
        else if (one->vi && one->plugin)
            FPSetPluginError(*one->plugin, error ? error : MgErr{kErrConnectionClosed});
    if (!closed.empty() && !showsOwnVIs && !showsOnPages)  // VIs of this machine stay open
        FPPutUpClientAlert(*this, !hasSaidSo ? kConnectionEnded : lastError ? kPeerEnded : kPeerHasClosed, closed);
    // The loop below looks at the last panel anew each time, because Remove takes entries out of
    // the list and would upset a walk over it.
    TakeBackQuestions(*this, 0);
    while (!shown.empty()) Remove(*this, *shown.back(), error ? error : MgErr{kErrConnectionClosed});
}

void ForgetViewedPanel(VirtualInstrument& vi) {
    ForgetViewedInput(vi);
    DropSentPoints(vi);
    for (const Held<Connection>& one : Connection::All()) {  // connections that are closing have panels, too
        const Held<FPClientConnection> connection(dynamic_cast<FPClientConnection*>(one.get()));
        if (!connection) continue;
        const auto found = std::find_if(connection->shown.begin(), connection->shown.end(),
                                        [&vi](const auto& shown) { return shown->vi == &vi; });
        if (found == connection->shown.end()) continue;
        const uint32_t viKey = (*found)->viKey;
        ForgetViewedEvents(**found);
        TakeBackQuestions(*connection, viKey);
        // The record just goes, without Remove: the VI is neither closed nor put back in a window
        // here.
        connection->shown.erase(found);
        connection->PostMessage(kFPClientCloseInstrument, viKey);
    }
}

void ViewedPanelLeavesSubPanel(VirtualInstrument& vi) {
    static constexpr auto find = [](const VirtualInstrument& shown) -> FPClientVIRec* {
        for (const Held<FPClientConnection>& connection : AllFPClientConnections())
            for (const auto& one : connection->shown)
                if (one->vi == &shown && one->hadWindow) return one.get();
        return nullptr;
    };
    if (!find(vi)) return CloseViewedVILater(vi);
    const auto reopen = [its = &vi] {
        if (!IsValidVI(its)) return;
        FPClientVIRec* const record = IsPanelOpen(*its) ? nullptr : find(*its);  // another subpanel may show it now
        // Cleared first, so that the window isn't opened a second time for the same departure.
        if (record) record->hadWindow = false;
        if (record) ReturnToWindow(*its);
        SetPurgeability(*its, true);
    };
    // Kept from being purged while the work waits. The work lifts that at its end, and the next
    // line does so when the work can't be posted.
    SetPurgeability(vi, false);
    if (PostWork(reopen)) SetPurgeability(vi, true);
}

void SendButtonsOfPanels(const FPClientConnection& server) {
    if (QXContext* const context = QXContext::Find(server.GetAppContext()))
        SetTargetExecBehavior(*context, std::make_unique<ViewersBehavior>());
}
MgErr ShowOwnPanel(FPClientConnection& target, VirtualInstrument& vi) {
    const std::string& name = vi.Identity().GetDisplayString();
    if (target.FindPanel(name)) return kErrNone;
    return TryMgErr([&] {
        target.AddPanel(name)->takesControl = true;
        // Before the greeting nothing is asked for; CommandAction does it once kFPServerSaysHello
        // comes.
        if (target.IsGreeted()) target.RequestVIs();
    });
}

MgErr CloseViewedPanel(FPClientConnection& connection, FPClientVIRec& record) {
    const uint32_t viKey = record.viKey;
    if (record.vi) {
        FinishKeyFocusEdit(record.vi->GetFPHeap());  // while what the user has typed can still be sent
        // Ending the edit may run code that closes the panel. Then the record is gone and there is
        // nothing left to do.
        if (!FindByKey(connection, viKey)) return kErrNone;
    }
    Remove(connection, record, kErrConnectionClosed);
    // Without a key the other machine hasn't sent the VI yet, so there is nothing to close there.
    // If the image still comes, TakeVI finds no record for it and lets the other machine release
    // the VI.
    if (viKey) return connection.PostMessage(kFPClientCloseInstrument, viKey);
    if (connection.shown.empty()) connection.CloseNow(kErrConnectionClosed);  // no panel needs the connection any more
    return kErrNone;
}
void LetGoOfOwnPanel(VirtualInstrument& vi) {
    for (const Held<FPClientConnection>& connection : AllFPClientConnections()) {
        const auto found = std::ranges::find(connection->shown, &vi, &FPClientVIRec::vi);
        if (found != connection->shown.end() && (*found)->isOwn) CloseViewedPanel(*connection, **found);
    }
}
MgErr FPClientRequestControl(RemoteFPObserver& viewer) {
    // Cleared first, or FollowControl would ignore the answer.
    viewer.hasGivenUp = false;
    return viewer.connection.PostMessage(kFPClientRequestControllerPriv, viewer.viKey);
}
void FPClientReleasePanelControl(RemoteFPObserver& viewer, VirtualInstrument& vi) {
    // Set first, so that the answer to an earlier request, still on its way, doesn't give control
    // back to a user who has just let go of it.
    viewer.hasGivenUp = true;
    SetControl(viewer, vi, kViews, {});  // a notice would cover the panel that he goes on watching
    viewer.connection.PostMessage(kFPClientRelinquishControllerPriv, viewer.viKey);
}
