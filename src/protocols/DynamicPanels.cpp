#include "protocols/DynamicPanels.h"

#include <algorithm>
#include <set>

#include "dialogs/DialogService.h"
#include "events/Above.h"
#include "execsys/DataSpace.h"
#include "heapobjs/OHExtension.h"
#include "panel/Above.h"
#include "panel/UpdateQueue.h"
#include "protocols/FPObserver.h"
#include "protocols/PanelClosing.h"
#include "protocols/PanelControl.h"
#include "protocols/RTLines.h"
#include "protocols/ServedVIs.h"
#include "server/Above.h"
#include "vi/Above.h"
#include "vi/FPDCODataInterface.h"
#include "vi/VI.h"
#include "vi/VISet.h"
#include "windows/Display.h"
#include "windows/PostWork.h"

static bool HasFile(const VirtualInstrument& vi) {  // otherwise it can't be sent
    return !(vi.flags2 & vi2IsInstance);
}

MgErr FPServerSendDCOValue(FPServerConnection& connection, const VirtualInstrument& vi, uint32_t viKey,
                           uint32_t control) {
    if (control >= uint32_t(vi.FPData().GetCount())) return kErrBadArg;
    FPMsgInfo message;
    message.opCode = kFPServerScheduleUpdateDCODisplay;
    message.viRef = message.viKey = viKey;
    message.control = control;
    return connection.PostMessage(std::move(message));
}
MgErr FPServerSendAllDCOValues(FPServerConnection& connection, const VirtualInstrument& vi, uint32_t viKey) {
    MgErr err = kErrNone;
    connection.ExpectMessages(size_t(std::max(vi.FPData().GetCount(), 0)));
    for (int32_t i = 0; i < vi.FPData().GetCount() && !err; i++)
        err = FPServerSendDCOValue(connection, vi, viKey, static_cast<uint32_t>(i));
    return err;
}

static MgErr Send(FPServerConnection& connection, VirtualInstrument& vi, uint32_t opCode, uint32_t flags,
                  std::shared_ptr<const FPMsgContent> content) {
    ServedVI served;
    if (const MgErr err = FPServerOpenRef(connection, vi, flags, &served)) return err;
    FPMsgInfo message;
    message.opCode = opCode;
    message.viRef = message.viKey = served.record->viRef;
    message.content = std::move(content);
    const MgErr err = connection.PostMessage(std::move(message));
    if (err) FPServerReleaseVIRef(connection, served.record->viRef);
    return err;
}

// Shows a panel that the viewer follows already. Only hosts need that: they also follow their VIs while the panels are
// closed. flag: tells who closes the panel again, as in ServedVIFlags.
static void OpenFollowedPanel(FPServerConnection& connection, uint32_t viKey, uint32_t flag) {
    FPServerVIRecord* const record = connection.isOfHost ? FPFindServerVIRecord(connection, viKey) : nullptr;
    if (!record) return;
    record->flags |= flag;
    connection.PostMessage(kFPServerBringToFront, viKey);
}

MgErr FPServerSendDynamicVI(FPServerConnection& connection, VirtualInstrument& vi, bool toFront) {
    if (const uint32_t viKey = FPServerVIRefOfVI(connection, &vi)) {
        const bool isViewer =
            !connection.isOfHost && !connection.isDebugging;  // others hear of opened panels otherwise
        if (toFront && isViewer) connection.PostMessage(kFPServerBringToFront, viKey);
        OpenFollowedPanel(connection, viKey, kShownByProgram);
        return kErrNone;
    }
    if (!vi.GetExecState() || !HasFile(vi)) return kErrNone;
    if (connection.isDebugging && vi.IsClone()) return kErrNone;  // debuggers get all clones by FPServerAttachClones
    return Send(connection, vi, kFPServerSendDynamicVI, kShownByProgram,
                std::make_shared<FPName>(GetVIDisplayName(&vi)));
}

bool FPServerOpenSubVIPanel(FPServerConnection& connection, VirtualInstrument& vi, bool toFront) {
    if (RemoteFPObserver* const viewer = FindRemoteFPObserver(vi, connection)) {
        FPObserver* const controller = FindController(vi);
        if (viewer == controller) return OpenFollowedPanel(connection, viewer->viKey, kShownForCall), true;
        if (controller && !controller->IsOwnPanel()) return true;
        if (connection.PostMessage(kFPServerChangeClientStatus, viewer->viKey, std::make_shared<FPPair>(2, 0)))
            return true;
        EndUsersWork(vi);
        viewer->SetState(kControls);
        EventRegistrationsChanged();  // his machine is told which events the program waits for
        if (controller) controller->SetState(kViews);
        if (toFront) connection.PostMessage(kFPServerBringToFront, viewer->viKey);
        return true;
    }
    if (!HasFile(vi) || vi.IsClone()) {  // another call may get the clone as soon as this one ends
        connection.PostMessage(kFPServerNeedToOperateVIOnServer, 0);
        return false;
    }
    auto content = std::make_shared<FPSentVI>();
    content->toFront = toFront;
    return vi.GetExecState() && !Send(connection, vi, kFPServerExecOpenFP, kShownForCall, std::move(content));
}

// The line to who sees what a program opens: the viewer of its own panel. Without a screen it is the host who has sent
// the program, even when he has closed that panel.
static Held<FPServerConnection> FindLineToViewer(VirtualInstrument& vi, VirtualInstrument* program) {
    const RemoteFPObserver* viewer = FindRemoteObserverOfCallers(vi, nullptr);
    if (!viewer && program) viewer = FindRemoteObserverOfCallers(*program, nullptr);
    if (!viewer) return IsDisplayNamed() ? Held<FPServerConnection>() : FindHostsPanels(ContextOfVI(&vi));
    return Held<FPServerConnection>(dynamic_cast<FPServerConnection*>(&viewer->connection));
}

bool ShowPanelToViewer(VirtualInstrument& vi) {
    const DataSpace* const space = vi.Execution().DataBlock();
    if (!space || AllFPServerConnections().empty()) return false;
    const Held<FPServerConnection> connection = FindLineToViewer(vi, nullptr);
    return connection && !connection->isDebugging && FPServerOpenSubVIPanel(*connection, vi, true);
}

// A panel that a program has opened by a reference. Panels that calls open are known by their programs.
struct OpenedPanel {
    VirtualInstrument* vi;
    VirtualInstrument* program;  // one of several, see OwnersOfPanelsOf
};
static std::vector<OpenedPanel>& OpenedPanels() {
    static auto& all = *new std::vector<OpenedPanel>;
    return all;
}
// Doesn't wait: a viewer that doesn't answer can't hold the program.
void HidePanelFromViewers(VirtualInstrument& vi) {
    for (const Held<FPServerConnection>& connection : AllFPServerConnections()) {
        const uint32_t viKey = FPServerVIRefOfVI(*connection, &vi);
        const FPServerVIRecord* const record = viKey ? FPFindServerVIRecord(*connection, viKey) : nullptr;
        if (!record || !(record->flags & kShownForCall)) continue;
        ForgetOpenedPanels(vi);  // they belong to the callers from now on, and don't come back with the next call
        FPServerCloseCalledPanel(*connection, viKey);
    }
}
void ForgetOpenedPanels(const VirtualInstrument& vi) {
    std::erase_if(OpenedPanels(), [&vi](const OpenedPanel& one) { return one.vi == &vi || one.program == &vi; });
}

void ShowWaitingPanels(VirtualInstrument& vi) {
    PostWork([viewed = &vi] {
        const RemoteFPObserver* const viewer = IsValidVI(viewed) ? GetFirstRemoteFPObserver(viewed) : nullptr;
        if (!viewer || !viewer->connection.IsServingEnd()) return;
        auto& connection = static_cast<FPServerConnection&>(viewer->connection);
        if (connection.isDebugging || connection.isOfHost) return;
        const auto isHis = [&](VirtualInstrument& one) { return FindRemoteObserverOfCallers(one, nullptr) == viewer; };
        TakeBackQuestions(isHis);
        for (const OpenedPanel& one : OpenedPanels())
            if (one.program->Execution().IsRunning() && (IsPanelOpen(*one.vi) || !IsDisplayNamed()) &&
                !GetFirstRemoteFPObserver(one.vi) && isHis(*one.program))
                FPServerSendDynamicVI(connection, *one.vi);
        for (TestSetIterator all(ContextOfVI(viewed)); VirtualInstrument* const one = all.Next();) {
            const DSHeader* const program = ProgramOf(one);
            const bool isShown = program && program->panelWasShown && !FPServerVIRefOfVI(connection, one);
            if (isShown && isHis(*one)) FPServerOpenSubVIPanel(connection, *one, true);
        }
    });
}

static bool IsCalledBy(VirtualInstrument* called, const VirtualInstrument& caller) {
    for (int32_t i = 0; called && i < kMostCallers; i++) {
        if (called == &caller) return true;
        called = CallerOf(*called);
    }
    return false;
}
// Finds the programs to which a panel belongs that a VI opens: its callers, too, since it may only be called to open
// the panel, and end at once. For a page in a subpanel, and what it calls, it is the program around it, whose user
// keeps the new panel when he goes to another page.
static std::set<VirtualInstrument*> OwnersOfPanelsOf(VirtualInstrument* vi) {
    std::set<VirtualInstrument*> owners;
    for (int32_t i = 0; vi && i < kMostCallers; i++) {
        VirtualInstrument* const around = vi->GetFPHeap() ? HeapGetVI(HeapGetTop(vi->GetFPHeap())) : vi;
        if (around != vi) owners.clear();
        owners.insert(around);
        vi = CallerOf(*vi);
    }
    return owners;
}

void TakePanelsOfProgram(FPServerConnection& connection, const VirtualInstrument& program) {
    std::vector<uint32_t> keys;
    for (const auto& one : connection.servedVIs) keys.push_back(one->viRef);
    for (const uint32_t viKey : keys) {
        const ServedVI served = FindServedVI(connection, viKey);  // VIs in subpanels have gone with their owner
        if (!served || served.vi == &program) continue;
        const auto isOpenedByIt = [&](const OpenedPanel& one) {
            return one.vi == served.vi && IsCalledBy(one.program, program);
        };
        if (served.record->flags & kShownForCall && IsCalledBy(served.vi, program)) {
            FPServerCloseCalledPanel(connection, viKey);
        } else if (served.record->flags & kShownByProgram && std::ranges::any_of(OpenedPanels(), isOpenedByIt)) {
            FPServerSendCloseDynamicVI(connection, viKey);
        }
    }
}
void PanelHasLostItsViewer(VirtualInstrument& vi, const FPServerConnection& viewer, bool wasShown) {
    PostWork([its = &vi, wasShown, cookie = viewer.Cookie()] {
        if (!IsValidVI(its)) return;
        for (const Held<FPServerConnection>& connection : AllFPServerConnections())
            if (FPServerVIRefOfVI(*connection, its)) return;
        // He may have closed it without an answer, and the panel that he operates waits for that. Without a screen here
        // nobody else can give one. Who couldn't show it would only refuse it again.
        const RemoteFPObserver* const user = FindRemoteObserverOfCallers(*its, nullptr);
        const bool isForHim = !IsDisplayNamed() || (user && user->connection.Cookie() == cookie);
        if (wasShown && isForHim && IsPanelAwaited(*its) && ShowPanelToViewer(*its)) return;
        ShowCallHere(*its);
    });
}

// The key by which the viewer knows a panel that a program has opened for him; 0 when he doesn't see it.
static uint32_t KeyOfDynamicPanel(const FPServerConnection& connection, const VirtualInstrument& vi) {
    const uint32_t viKey = FPServerVIRefOfVI(connection, &vi);
    const FPServerVIRecord* const record = viKey ? FPFindServerVIRecord(connection, viKey) : nullptr;
    return record && record->flags & kShownByProgram ? viKey : 0;
}
bool ViewerSeesDynamicPanel(const VirtualInstrument& vi) {
    return std::ranges::any_of(AllFPServerConnections(),
                               [&vi](const auto& connection) { return KeyOfDynamicPanel(*connection, vi) != 0; });
}
bool ShowDynamicPanelToViewer(VirtualInstrument& vi, bool isOpen, const VirtualInstrument* program, bool toFront) {
    std::erase_if(OpenedPanels(), [&vi](const OpenedPanel& one) { return one.vi == &vi; });
    if (!isOpen) {
        bool wasSeen = false;
        for (const Held<FPServerConnection>& connection : AllFPServerConnections()) {
            const uint32_t viKey = KeyOfDynamicPanel(*connection, vi);
            if (viKey) FPServerSendCloseDynamicVI(*connection, viKey);
            wasSeen |= viKey != 0;
        }
        return wasSeen;
    }
    auto* const its = IsValidVI(program) ? const_cast<VirtualInstrument*>(program) : nullptr;
    for (VirtualInstrument* const owner : OwnersOfPanelsOf(its)) OpenedPanels().push_back({&vi, owner});
    const Held<FPServerConnection> connection = FindLineToViewer(vi, its);
    if (!connection) return false;
    FPServerSendDynamicVI(*connection, vi, toFront);
    return FPServerVIRefOfVI(*connection, &vi) != 0;
}
