// Handles what viewers ask of the machine that runs the programs: see protocols/PanelMessages.h. A message is about a
// VI that is served on its own connection, or about no VI; others are ignored. Only the viewer in control can change
// anything on a panel.
#include <algorithm>

#include "IO/TagTransfer.h"
#include "context/ExecBehaviors.h"
#include "context/UserProcTimer.h"
#include "data/PanelBytes.h"
#include "execsys/DataSpace.h"
#include "execsys/PanelTransfer.h"
#include "heapobjs/OHExtension.h"
#include "menus/MenuItems.h"
#include "menus/Menus.h"
#include "mgcore/DebugStream.h"
#include "mgcore/Strings.h"
#include "panel/Above.h"
#include "panel/PanelLoading.h"
#include "panel/UpdateQueue.h"
#include "panelmenus/RunTimeMenus.h"
#include "panelmenus/WindowMenus.h"
#include "protocols/DebugRequests.h"
#include "protocols/DebuggedVIs.h"
#include "protocols/DynamicPanels.h"
#include "protocols/FPObserver.h"
#include "protocols/HeldButtons.h"
#include "protocols/PanelCharts.h"
#include "protocols/PanelClosing.h"
#include "protocols/PanelControl.h"
#include "protocols/PanelNews.h"
#include "protocols/PanelNotices.h"
#include "protocols/PropertyNews.h"
#include "protocols/RemoteValues.h"
#include "protocols/ServedVIs.h"
#include "protocols/ViewerEvents.h"
#include "qxrt/References.h"
#include "qxrt/Time.h"
#include "vi/VIDisposal.h"

namespace {

bool NeedsControl(uint32_t opCode) {
    switch (opCode) {
        case kFPClientRunButtonClick:
        case kFPClientFreeRunButtonClick:
        case kFPClientResetButtonClick:
        case kFPClientUserUpdateDCODisplay:
        case kFPClientDoDDOAttrCallDone:
        case kFPClientCodeSetAllDfltMsg:
        case kFPClientSignalFPActivity:
        case kFPOpClearChartHistory:
        case kFPClientRTMHandleMenuSelection:
        case kFPClientRTMAck:
        case kFPClientEventOccur:
        case kFPClientSetTrackingObj:
            return true;
        default:
            return false;
    }
}

// The viewer has loaded the VI: from now on it gets the VI's values and states.
MgErr Attach(FPServerConnection& connection, const ServedVI& served, const FPMsgInfo& message) {
    VirtualInstrument& vi = *served.vi;
    const VIHold hold(vi);
    EnsureOwnObserver(vi);
    if (!FindRemoteFPObserver(vi, connection)) {
        // Taken from the record, since the viewer may say anything.
        const uint32_t ofSubPanel = served.record->ownerRef;
        const ServedVI owner = ofSubPanel ? FindServedVI(connection, ofSubPanel) : ServedVI();
        const uint32_t ownerRef = owner ? owner.record->viRef : 0;
        if (const MgErr err = AddRemoteFPObserver(vi, connection, message.viKey, message.viKey, ownerRef)) return err;
        if (RemoteFPObserver* const its = owner ? FindRemoteFPObserver(*owner.vi, connection) : nullptr) {
            its->subPanelVIs.push_back(&vi);
            FindRemoteFPObserver(vi, connection)->SetState(its->GetState());
        }
    }
    if (connection.isDebugging) {
        MirrorDebugger(connection, vi, true);
        if (LocalFPObserver* const own = FindOwnObserver(vi)) own->SetState(kControls);
        // A debugger that comes back gets what was left here; from others the flags of the nodes are requested.
        const uint32_t first = KeepsDebugInfo(connection) ? kFPServerAttach : kFPReqNodeHiliteFlags;
        if (const MgErr err = connection.PostMessage(first, message.viKey)) return err;
    }
    MgErr err = LoadPanelHeap(vi);
    if (err) DbgMsg(kDWarnInternal) << "FPServerConnecion::CommandAction: fpHeap not loaded. err=" << err;
    if (!err) err = FollowProgram(vi);
    // The panel may have no window. Debuggers and hosts have the libraries themselves.
    if (!err && !connection.isDebugging && !connection.isOfHost) ShowFacades(vi.GetFPHeap());
    RedrawAfterRemoteChange(vi);
    if (!err) TellNewViewerOfProperties(connection, vi, message.viKey);
    if (!err) err = FPServerSendAllDCOValues(connection, vi, message.viKey);
    if (!err) TellNewViewerOfParts(connection, vi, message.viKey);
    if (!err) TellNewViewerOfKeyFocus(connection, vi, message.viKey);
    if (!err) err = connection.PostMessage(kFPServerSetVIState, message.viKey);
    if (!err) err = FPSendBindings(connection, message.viKey, vi);
    // The viewer may have control already, when the VI shows in a subpanel.
    if (!err) SendEventRegistrations(connection, vi);
    return err ? err : FPServerSendSubPanelVIs(connection, vi);
}

void ChooseMenuItem(VirtualInstrument& vi, const std::string& tag) {
    uint8_t text[256];
    CToPStr(tag.c_str(), text);
    BaseMenu* owner = nullptr;
    BaseMenu* const bar = GetVIRunTimeMenu(&vi);
    const int32_t position = bar ? MenuFindItemByTag(bar, text, true, &owner) : 0;
    if (!owner) owner = bar;
    const BaseMenuItem* const item = position ? MenuGetItem(owner, position) : nullptr;
    // An empty submenu looks like an item on the viewer's screen.
    const bool isOffered = item && item->IsEnabled() && !item->GetSubMenu();
    const bool mayChoose = isOffered && UsesRunTimeMenu(vi) && !IsVIMenuTrackingBlocked(&vi);
    if (mayChoose) HandleRunTimeMenuSelection(&vi, owner, position, false);
}

void AnswerTagList(FPServerConnection& connection, const FPBytes& request);
void AnswerTagListLater(FPServerConnection& connection, const FPBytes& request) {
    constexpr uint32_t kPauseMs = 250;
    struct Question {
        const Held<FPServerConnection> connection;
        const FPBytes request;
    };
    const auto answer = [](uint64_t question, uint64_t, uint64_t, uint64_t) {
        const std::unique_ptr<Question> its(reinterpret_cast<Question*>(question));
        if (its->connection->GetState() != Connection::kClosed) AnswerTagList(*its->connection, its->request);
    };
    auto question = std::make_unique<Question>(Question{Held(&connection), request});
    if (!PostUserProcAfterDelay(kPauseMs, answer, reinterpret_cast<uint64_t>(question.get()))) (void)question.release();
}

// Answers a viewer that shows instrument names of this machine: whether the list has changed, and the names that match
// the request's filter. While they are searched for, the answer waits, and nobody else.
void AnswerTagList(FPServerConnection& connection, const FPBytes& request) {
    TagListFilter filter;
    if (!ReadTagListFilter(request.data(), request.data() + request.size(), &filter)) return;
    filter.takesLater = true;
    auto answer = std::make_shared<FPData>();
    bool changed = false;
    const TagListLock hold;
    const TagList* const list = TagListForClient(connection.peerName, connection.Cookie(), filter, &changed);
    if (list && list->news) return AnswerTagListLater(connection, request);
    std::string bytes(4, '\0');
    bytes[3] = static_cast<char>(changed);
    bytes += WriteTagListFilter(filter);
    if (list && changed) bytes += FlattenTagList(*list);
    answer->bytes.assign(bytes.begin(), bytes.end());
    connection.PostMessage(kFPServerUpdateRemoteTagListAck, 0, std::move(answer));
}

void EndRequest(FPAsyncRefList& requests, uint32_t cookie, FPAsyncRef::Kind kind, int32_t answer = -1) {
    const std::unique_ptr<FPAsyncRef> request = requests.Take(cookie, kind);
    if (!request) return;
    request->answer = answer;
    request->Complete();
}

// Does what the viewer in control does with buttons and controls.
void Operate(FPServerConnection& connection, VirtualInstrument& vi, const FPMsgInfo& message) {
    TargetExecBehavior& behavior = ExecBehaviorOf(vi);
    switch (message.opCode) {
        case kFPClientRunButtonClick:
            if (vi.GetExecState() == kVIIsIdle && !(vi.GetInstrState() & viShowsOtherValues)) behavior.RunVI(vi, false);
            break;
        case kFPClientFreeRunButtonClick:
            behavior.RunVIContinuously(vi);
            break;
        case kFPClientResetButtonClick:
            if (vi.GetExecState() != kVIIsIdle) behavior.AbortVI(vi, false);
            break;
        case kFPClientUserUpdateDCODisplay: {
            const auto& its = message.As<FPControlValue>();
            if (FinishUserUpdateDCODisplay(vi, its.control, its.value, &connection)) break;
            // The program may have disabled the control just before. The viewer sees what it works with.
            LetGoForViewer(*FindRemoteFPObserver(vi, connection), vi, false);
            FPServerSendDCOValue(connection, vi, message.viKey, its.control);
            break;
        }
        case kFPClientCodeSetAllDfltMsg:
            if (vi.GetFPHeap()) RevertPanelToDefaults(vi.GetFPHeap(), true);
            break;
        case kFPClientSignalFPActivity:
            SignalFPActivity(ProgramOf(&vi));
            break;
        case kFPClientRelinquishControllerPriv:
            RelinquishControl(*FindRemoteFPObserver(vi, connection), vi);
            break;
        case kFPOpClearChartHistory: {
            const auto& chart = message.As<FPChart>();
            FPClearChartHistoryOfDDO(vi, static_cast<int32_t>(chart.control), chart.chart);
            break;
        }
        case kFPClientRTMHandleMenuSelection:
            ChooseMenuItem(vi, message.As<FPName>().name);
            break;
        case kFPClientEventOccur:
            RaiseViewersEvent(connection, vi, message.As<FPEvent>());
            break;
        case kFPClientSetTrackingObj:
            NotePressOfViewer(*FindRemoteFPObserver(vi, connection), vi, message.As<FPNumber>().value);
            break;
        default:
            break;
    }
}

void ReleaseFor(FPServerConnection& connection, const ServedVI& served) {
    const ServedVI around = FindServedVI(connection, served.record->ownerRef);
    FPServerReleaseVIRef(connection, served.record->viRef);
    // A host may have closed a VI that it followed just before a subpanel was to show it.
    if (connection.isOfHost && around) FPServerSendSubPanelVIs(connection, *around.vi);
}

}  // namespace

Connection::Handled FPServerConnection::CommandAction(const FPMsgInfo& message) {
    const ServedVI served = FindServedVI(*this, message.viKey);
    const RemoteFPObserver* const viewer = served ? FindRemoteFPObserver(*served.vi, *this) : nullptr;
    if (NeedsControl(message.opCode) && (!viewer || viewer != FindController(*served.vi))) {
        if (message.opCode == kFPClientEventOccur) PostMessage(kFPServerEventUnlock, message.viKey);
        // A viewer may have changed a control just before he heard that he has no control any more.
        if (viewer && message.opCode == kFPClientUserUpdateDCODisplay)
            FPServerSendDCOValue(*this, *served.vi, message.viKey, message.As<FPControlValue>().control);
        return Handled::kYes;
    }
    lastReceiveMs = MilliSecs();
    switch (message.opCode) {
        case kFPClientRequestVI:
            FPServerProcessVIRequest(*this, message.As<FPName>().name, message.viKey, message.number);
            break;
        case kFPClientDownloadVIAck:
        case kFPClientExecOpenFPAck:
        case kFPClientSubPanelVIAck:
        case kFPClientAttachCloneAck:
            if (served.record && (message.error || !served)) {
                FPServerReleaseVIRef(*this, message.viKey);
                FPServerFinishDbgDownload(*this, message.viKey, false);
                // The VI has gone while the viewer was loading it. He only misses one that he has asked for.
                const bool isMissed = message.opCode == kFPClientDownloadVIAck;
                if (!message.error && !isDebugging)
                    PostMessage(isMissed ? kFPServerCloseInstrument : kFPServerCloseDynamicVI, message.viKey);
            } else if (served) {
                Attach(*this, served, message);
            }
            if (message.opCode == kFPClientExecOpenFPAck)
                EndRequest(requests, message.As<FPCookie>().cookie, FPAsyncRef::kSubVI);
            break;
        case kFPClientRequestControllerPriv:
            if (viewer) RequestControl(*this, *served.vi);
            break;
        case kFPClientReceiveControlPrivAck:
            if (viewer) ClientHasControl(*this, *served.vi);
            FPServerFinishDbgDownload(*this, message.viKey, true);
            break;
        case kFPClientReleaseServerVIRef:
        case kFPClientCloseInstrument:
            if (served && isDebugging && message.opCode == kFPClientCloseInstrument)
                CloseForDebugger(*this, served);
            else if (served.record)
                ReleaseFor(*this, served);
            break;
        case kFPOpCloseSubVIAck:
            EndRequest(requests, message.As<FPCookie>().cookie, FPAsyncRef::kSubVI);
            break;
        case kFPClientOpenFrontPanelAck:
            EndRequest(requests, message.As<FPCookie>().cookie, FPAsyncRef::kSubVI);
            if (served) PostMessage(kFPServerSetVIState, message.viKey);
            break;
        case kFPClientOneButtonAlertAck:
            EndRequest(requests, message.As<FPCookie>().cookie, FPAsyncRef::kDialog);
            break;
        case kFPClientTwoButtonAlertAck: {
            const auto& its = message.As<FPAlertAnswer>();
            EndRequest(requests, its.cookie, FPAsyncRef::kDialog, its.answer != 0);
            break;
        }
        case kFPClientRTMAck:
            EndRequest(requests, message.As<FPCookie>().cookie, FPAsyncRef::kMenu);
            break;
        case kFPClientUpdateRemoteTagList:
            AnswerTagList(*this, message.As<FPData>().bytes);
            break;
        default:
            if (isDebugging && TakeDebugRequest(*this, message)) break;
            if (viewer) Operate(*this, *served.vi, message);
            break;
    }
    return Handled::kYes;
}
