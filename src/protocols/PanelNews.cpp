/*
 * Turns what happens to a VI into messages for the machines that show its panel, and what a user
 * does on a shown panel into messages for the machine that runs it. PanelListener gets the VI's
 * notifications, moves them to the UI thread and picks a send function; charts, bindings and menus
 * have entry points of their own. Nearly everything then passes through SendToViewers, which posts
 * to every active observer that a condition selects, or SendFromViewer, which posts to a single
 * observer. TakeBindingStatus and TakeMenuChange are the receiving side and must unpack fields
 * exactly as the senders here pack them.
 */
#include "protocols/PanelNews.h"

#include <string>

#include "bindings/Above.h"
#include "bindings/DataBinding.h"
#include "graphs/Above.h"
#include "graphs/Graph.h"
#include "heapobjs/Above.h"
#include "heapobjs/OHExtension.h"
#include "kelvast/KelvastBaseClass.h"
#include "mgcore/DebugStream.h"
#include "panel/Above.h"
#include "panelmenus/Above.h"
#include "panelmenus/MenuPrimitives.h"
#include "protocols/FPObserver.h"
#include "protocols/PanelCharts.h"
#include "protocols/PanelConnection.h"
#include "vi/Above.h"
#include "vi/BadVI.h"
#include "vi/Notifications.h"
#include "vi/VISet.h"
#include "windows/Above.h"
#include "windows/PostWork.h"

namespace {

// The connection that FPSendUserUpdateDCODisplay leaves out when it passes on a new value. Only
// the address is compared, and while it is null nobody is left out.
const FPConnection* gChanging;

// The reference and key come from the observer, so a message must be built anew for each one. The
// content is shared between these messages, which is why it is const.
FPMsgInfo MessageTo(const RemoteFPObserver& viewer, uint32_t opCode, std::shared_ptr<const FPMsgContent> content = {}) {
    FPMsgInfo message;
    message.opCode = opCode;
    message.viRef = viewer.viRef;
    message.viKey = viewer.viKey;
    message.content = std::move(content);
    return message;
}

// Posts one message to each active observer for which wants returns true. Observers are cast
// without a check, so the active ones of a VI must be RemoteFPObservers.
template <class Wants>
MgErr SendToViewers(const VirtualInstrument& vi, uint32_t opCode, const std::shared_ptr<const FPMsgContent>& content,
                    uint32_t control, Wants wants) {
    // The first error, from a connection that ends; the other viewers get the message all the same.
    MgErr first = kErrNone;
    for (const auto& one : ObserversOf(vi)) {
        if (!one->IsActive() || !wants(static_cast<const RemoteFPObserver&>(*one))) continue;
        const auto& viewer = static_cast<const RemoteFPObserver&>(*one);
        FPMsgInfo message = MessageTo(viewer, opCode, content);
        message.control = control;
        const MgErr err = viewer.connection.PostMessage(std::move(message));
        if (!first) first = err;
    }
    return first;
}
// Without a condition of its own, a message goes to all connections on which this machine is the
// serving end. Observers that lead to the machine a panel came from are passed over.
MgErr SendToViewers(const VirtualInstrument& vi, uint32_t opCode,
                    const std::shared_ptr<const FPMsgContent>& content = {}, uint32_t control = 0) {
    return SendToViewers(vi, opCode, content, control,
                         [](const RemoteFPObserver& viewer) { return viewer.connection.IsServingEnd(); });
}

// No observer, or an inactive one, counts as success. Callers can therefore pass the result of
// FindViewerHere as it is, but kErrNone doesn't prove that a message was posted.
MgErr SendFromViewer(const FPObserver* observer, uint32_t opCode, std::shared_ptr<const FPMsgContent> content = {}) {
    if (!observer || !observer->IsActive()) return kErrNone;
    const auto& viewer = static_cast<const RemoteFPObserver&>(*observer);
    return viewer.connection.PostMessage(MessageTo(viewer, opCode, std::move(content)));
}

// Sends at most one drawing message, then the state in any case. A bad VI comes first, whatever
// the news is: if a broken VI becomes idle, viewers get the bad message and not the idle one. A
// change that leaves a good VI neither running nor reserved sends the state alone.
void TellState(const VINotificationEvent& news) {
    const VirtualInstrument& vi = *news.vi;
    if (IsVIBad(vi, kAnyBadReason))
        FPSendDrawSetVIBad(vi);
    else if (news.kind == kVIExecStateSetVIIdle)
        FPSendDrawSetVIIdle(vi, news.numbers[0]);
    else if (news.kind == kVIExecStateReserved || news.kind == kVIExecStateClearReserved)
        FPSendDrawSetVIReserved(vi, news.kind == kVIExecStateReserved);
    else if (vi.Execution().IsRunning())
        FPSendDrawSetVIActive(vi);
    FPSendSetVIState(vi);
}

void TellDebuggers(const VirtualInstrument& vi, uint32_t opCode) {  // call it on the UI thread, where debuggers work
    SendToViewers(vi, opCode, nullptr, 0, [](const RemoteFPObserver& viewer) {
        return viewer.connection.IsServingEnd() && viewer.connection.isDebugging;
    });
}

class PanelListener final : public INotificationEventHandler {
public:
    void HandleEvent(const NotificationEvent& event) override {
        // Pausing is handled before the cast and the thread check, so this notification has to
        // arrive on the UI thread already. Only its VI is used.
        if (event.kind == kVIPaused) return TellDebuggers(*event.vi, kFPServerDrawSetVIPaused);
        const auto& news = static_cast<const VINotificationEvent&>(event);
        if (!IsUIThreadContext()) {
            // The work gets a copy of the news, as the reference may not outlive this call. The
            // copy still holds a plain pointer to the VI, which can be gone by the time the work
            // runs, hence the test. The listener has no state, so a temporary one serves as well.
            PostWork([news] {
                if (IsValidVI(news.vi)) PanelListener().HandleEvent(news);
            });
            return;
        }
        if (!VIHasRemoteClients(news.vi)) return;
        // For both kinds of value change the first number is the control's index. Other kinds go
        // to TellState, which uses that number only when the VI becomes idle.
        if (news.kind == kDCOExecValueChanged)
            FPSendScheduleUpdateDCODisplay(*news.vi, static_cast<int32_t>(news.numbers[0]));
        else if (news.kind == kDCOOperateValueChanged)
            FPSendUserUpdateDCODisplay(*news.vi, static_cast<int32_t>(news.numbers[0]));
        else
            TellState(news);
    }
};

}  // namespace

void FollowViewedPanels(bool on) {
    static constexpr NotificationKind kKinds[] = {
        kVIExecStateIsChanged, kVIExecStateReserved, kVIExecStateClearReserved, kVIExecStateIsFreeRun,
        kVIExecStateSetVIIdle, kDCOExecValueChanged, kDCOOperateValueChanged,   kVIPaused};
    // Nonzero while the listener is registered, so it also serves as the on/off state: a second
    // call with the same argument does nothing, and there is never more than one listener from
    // here.
    static MagicCookie notifier;
    if (on == (notifier != 0)) return;
    if (on)
        notifier = CreateNotifier(std::make_shared<PanelListener>(), kKinds);
    else
        DestroyNotifier(std::exchange(notifier, MagicCookie{}));
}
// The connection stays set until the next call; null makes later changes go to all viewers again.
void SetChangingViewer(const FPConnection* connection) {
    gChanging = connection;
}

MgErr FPSendDrawSetVIActive(const VirtualInstrument& vi) {
    return SendToViewers(vi, kFPServerDrawSetVIActive);
}
MgErr FPSendDrawSetVIIdle(const VirtualInstrument& vi, uint32_t value) {
    return SendToViewers(vi, kFPServerDrawSetVIIdle, std::make_shared<FPNumber>(value));
}
MgErr FPSendDrawSetVIBad(const VirtualInstrument& vi) {
    return SendToViewers(vi, kFPServerDrawSetVIBad);
}
MgErr FPSendDrawSetVIReserved(const VirtualInstrument& vi, uint32_t value) {
    // FPReserved has the same single field as FPNumber, but a reader asks for the struct by type:
    // As<FPNumber>() on this message would throw.
    return SendToViewers(vi, kFPServerDrawSetVIReserved, std::make_shared<FPReserved>(value));
}
MgErr FPSendSetVIState(const VirtualInstrument& vi) {
    return SendToViewers(vi, kFPServerSetVIState);
}

MgErr FPSendScheduleUpdateDCODisplay(const VirtualInstrument& vi, int32_t control) {
    // The message has no content here, only the control's index.
    return SendToViewers(vi, kFPServerScheduleUpdateDCODisplay, nullptr, static_cast<uint32_t>(control));
}
// Passes a value on in both directions. With viewers A, B and C and gChanging at A, B and C get
// the update in the first round. The second round goes the other way, to the machine that the
// panel came from. An error in the first round ends the call before the second.
MgErr FPSendUserUpdateDCODisplay(const VirtualInstrument& vi, int32_t control) {
    const auto index = static_cast<uint32_t>(control);
    const MgErr err =
        SendToViewers(vi, kFPServerScheduleUpdateDCODisplay, nullptr, index, [](const RemoteFPObserver& viewer) {
            return viewer.connection.IsServingEnd() && &viewer.connection != gChanging;
        });
    if (err) return err;
    // Who has lost control meanwhile gets the true value back.
    return SendToViewers(vi, kFPClientUserUpdateDCODisplay, nullptr, index,
                         [](const RemoteFPObserver& viewer) { return !viewer.connection.IsServingEnd(); });
}

// Without viewers this succeeds before the chart is even looked up. Otherwise a UID that doesn't
// lead to a chart of a graph gives kErrBadArg, and nothing is sent.
MgErr HQXInitDisposeProtectedStripChartRec(const VirtualInstrument& vi, uint32_t chartUID, uint32_t value) {
    if (!HasViewers(&vi)) return kErrNone;
    auto chart = std::make_shared<FPChart>();
    const BasicObject* const object = vi.GetFPHeap() ? HeapUIDToObj(vi.GetFPHeap(), chartUID) : nullptr;
    int32_t control = 0;
    // The class test has to come first, because the cast to StdGraph is only valid after it.
    if (!ObjIsKindOf(object, kGraphClass) ||
        !FPGetChartOfDDO(static_cast<const StdGraph*>(object), &control, &chart->chart)) {
        DbgMsg(kDPrintf) << "HQXInitDisposeProtectedStripChartRec: bad hbo " << DbgFmtHex("0x%08x", chartUID);
        return kErrBadArg;
    }
    chart->control = static_cast<uint32_t>(control);
    chart->value = value;
    return SendToViewers(vi, kFPServerInitDisposeProtectedStripChartRec, chart);
}

// True means that the panel belongs to another machine and that sending the request there gave no
// error. In all other cases the result is false, also after viewers have been told, since the
// chart on this machine is still to be cleared.
bool ClearChartElsewhere(const StdGraph* chart) {
    const VirtualInstrument* const vi = HeapGetVI(chart->heap);
    const bool isFromElsewhere = vi && ShowsAnother(*vi);
    if (!isFromElsewhere && !HasViewers(vi)) return false;
    auto message = std::make_shared<FPChart>();
    int32_t control = 0;
    if (!FPGetChartOfDDO(chart, &control, &message->chart)) return false;
    message->control = static_cast<uint32_t>(control);
    if (isFromElsewhere) return !SendFromViewer(FindViewerHere(*vi), kFPOpClearChartHistory, message);
    SendToViewers(*vi, kFPOpClearChartHistory, message);
    // Sends the new points later: now the chart still has the old ones.
    PostWork([vi, control] {
        // The work holds only a pointer, and the VI may have been disposed of in the meantime.
        if (IsValidVI(vi)) FPSendScheduleUpdateDCODisplay(*vi, control);
    });
    return false;
}

// Used in both directions: senders find the op code for a kind of binding, and TakeBindingStatus
// finds the kind for an op code.
static constexpr std::pair<BindingKind, uint32_t> kBindingMessages[] = {
    {BindingKind::kKelvast, kFPServerFPDSUpdateStatus}, {BindingKind::kVBX, kFPServerVBXStatusUpdate}};

static std::shared_ptr<FPControlStatus> StatusOf(const DataBinding& binding) {
    auto its = std::make_shared<FPControlStatus>();
    std::string text;
    its->control = static_cast<uint32_t>(binding.Saved().control);
    // If the status can't be had, viewers are told of a failure instead, for either kind of
    // binding. Whatever text was filled in goes along.
    if (binding.GetStatus(&its->status, &text)) its->status = kKelvastFailed;
    // The error is signed but travels as an unsigned word; TakeBindingStatus casts it back, so -1
    // goes out as 0xFFFFFFFF and arrives as -1.
    its->otherStatus = static_cast<uint32_t>(binding.LastError());
    its->bytes.assign(text.begin(), text.end());
    return its;
}
// A control that has bindings of both kinds causes two messages, each with its own op code.
void TellViewersOfBinding(const VirtualInstrument& vi, int32_t control) {
    for (const auto& [kind, opCode] : kBindingMessages)
        if (const DataBinding* const binding = FindBindingAt(vi, kind, control))
            SendToViewers(vi, opCode, StatusOf(*binding));
}
// Sends the status of all the VI's bindings to one connection. Unlike SendToViewers, it posts
// nothing more after the first error, and returns that error.
MgErr FPSendBindings(FPConnection& connection, uint32_t viKey, const VirtualInstrument& vi) {
    MgErr err = kErrNone;
    for (const auto& [kind, opCode] : kBindingMessages)
        for (const BindingPtr& one : BindingsOf(vi, kind))
            if (!err) err = connection.PostMessage(opCode, viKey, StatusOf(*one));
    return err;
}
void TakeBindingStatus(const VirtualInstrument& vi, const FPMsgInfo& message) {
    const auto& its = message.As<FPControlStatus>();
    for (const auto& [kind, opCode] : kBindingMessages)
        if (DataBinding* const binding = FindBindingAt(vi, kind, static_cast<int32_t>(its.control));
            binding && opCode == message.opCode)
            binding->TakeStatus(its.status, static_cast<int32_t>(its.otherStatus),
                                {its.bytes.begin(), its.bytes.end()});
}

void TellViewersOfMenu(const VirtualInstrument& vi, const MenuChange& change) {
    const FPBytes items(change.items.begin(), change.items.end());
    const auto number = [](int32_t its) { return static_cast<uint32_t>(its); };
    // With menu 0 the change goes to all viewers; with another number it goes only to those with
    // control.
    const auto hasIt = [&change](const RemoteFPObserver& viewer) {  // only the viewer in control has the shortcut menu
        return viewer.connection.IsServingEnd() && (!change.menu || viewer.HasControl());
    };
    switch (change.kind) {
        case MenuChange::kTracking:
            FPSendRTMLockVIMenuBar(vi, change.isBlocked);
            break;
        case MenuChange::kInsertion: {
            auto message = std::make_shared<FPMenuInsertion>();
            message->menu = change.menu;
            // The order of the arguments is a contract with TakeMenuChange: position, kind, count.
            // A deletion has no position, so there the kind comes first.
            message->arguments[0] = number(change.position);
            message->arguments[1] = number(change.itemKind);
            message->arguments[2] = number(change.count);
            message->items = items;
            SendToViewers(vi, kFPServerRTMInsertMenuItem, message, 0, hasIt);
            break;
        }
        case MenuChange::kDeletion: {
            auto message = std::make_shared<FPMenuDeletion>();
            message->menu = change.menu;
            message->arguments[0] = number(change.itemKind);
            message->arguments[1] = number(change.count);
            message->items = items;
            SendToViewers(vi, kFPServerRTMDeleteMenuItem, message, 0, hasIt);
            break;
        }
        case MenuChange::kItemInfo: {
            auto message = std::make_shared<FPMenuItemInfo>();
            message->menu = change.menu;
            // The message has four flags, and TakeMenuChange copies all four back. The array in
            // MenuChange must have the same length, as std::copy checks neither side.
            std::copy(std::begin(change.isPresent), std::end(change.isPresent), message->isPresent);
            message->items = items;
            SendToViewers(vi, kFPServerRTMSetMenuItemInfo, message, 0, hasIt);
            break;
        }
    }
}
// Rebuilds the change that TellViewersOfMenu has packed, applies it, and returns the message's
// cookie. The change has been applied by the time the caller can answer with that cookie.
uint32_t TakeMenuChange(VirtualInstrument& vi, const FPMsgInfo& message) {
    MenuChange change{MenuChange::kTracking};
    uint32_t cookie = 0;
    const auto take = [&change](const FPBytes& items, const uint32_t& kind, const uint32_t& count) {
        change.items.assign(items.begin(), items.end());
        change.itemKind = static_cast<int32_t>(kind);
        change.count = static_cast<int32_t>(count);
    };
    if (message.opCode == kFPServerRTMInsertMenuItem) {
        const auto& its = message.As<FPMenuInsertion>();
        change.kind = MenuChange::kInsertion;
        change.position = static_cast<int32_t>(its.arguments[0]);
        take(its.items, its.arguments[1], its.arguments[2]);
        change.menu = its.menu;
        cookie = its.cookie;
    } else if (message.opCode == kFPServerRTMDeleteMenuItem) {
        const auto& its = message.As<FPMenuDeletion>();
        change.kind = MenuChange::kDeletion;
        take(its.items, its.arguments[0], its.arguments[1]);
        change.menu = its.menu;
        cookie = its.cookie;
    } else if (message.opCode == kFPServerRTMSetMenuItemInfo) {
        const auto& its = message.As<FPMenuItemInfo>();
        change.kind = MenuChange::kItemInfo;
        std::copy(std::begin(its.isPresent), std::end(its.isPresent), change.isPresent);
        // This message carries neither kind nor count, so both become 0.
        take(its.items, 0, 0);
        change.menu = its.menu;
        cookie = its.cookie;
    } else {
        // All other op codes end up here, so the message must be a lock with an FPPair; anything
        // else makes As throw. The kind is still kTracking from the initialization.
        change.isBlocked = message.As<FPPair>().first;
        cookie = message.As<FPPair>().second;
    }
    ApplyMenuChange(vi, change);
    return cookie;
}
bool ChooseMenuItemElsewhere(const VirtualInstrument& vi, const std::string& tag) {
    // The & binds tighter than &&, so the flag is tested first and nothing is sent for a VI of
    // this machine. True means that sending gave no error, which includes the case without an
    // active observer.
    return vi.flags7 & vi7ShowsRemoteVI && !FPSendRTMHandleMenuSelection(vi, tag);
}
bool ResetValuesElsewhere(const VirtualInstrument& vi) {
    return vi.flags7 & vi7ShowsRemoteVI && !FPPCodeSetAllDfltMsg(vi, 0);
}

MgErr FPSendRTMLockVIMenuBar(const VirtualInstrument& vi, bool lock) {
    if (!HasViewers(&vi)) return kErrNone;
    // The second word is the cookie, which TakeMenuChange returns on the other side; it is 0 here.
    return SendToViewers(vi, kFPServerRTMLockVIMenuBar, std::make_shared<FPPair>(lock, 0));
}

// What the viewer's end sends.

MgErr FPSendRunButtonClick(const FPObserver& observer) {
    return SendFromViewer(&observer, kFPClientRunButtonClick);
}
MgErr FPSendFreeRunButtonClick(const VirtualInstrument& vi) {
    return SendFromViewer(FindViewerHere(vi), kFPClientFreeRunButtonClick);
}
MgErr FPSendResetButtonClick(const FPObserver& observer) {
    return SendFromViewer(&observer, kFPClientResetButtonClick);
}
MgErr FPPSendSignalFPActivity(const FPObserver& observer) {
    // An inactive observer leads to this warning only: the result is still kErrNone.
    if (!observer.IsActive()) DbgMsg(kDWarnInternal) << "FPPSendSignalFPActivity: could not find FPConnection";
    return SendFromViewer(&observer, kFPClientSignalFPActivity);
}
MgErr FPPCodeSetAllDfltMsg(const VirtualInstrument& vi, uint32_t value) {
    // More than one observer only causes a warning; the message still goes to the one that
    // FindViewerHere returns.
    if (ObserversOf(vi).size() > 1)
        DbgMsg(kDWarnInternal)
            << "FPPCodeSetAllDfltMsg: This function should be called on a remote controller client panel";
    return SendFromViewer(FindViewerHere(vi), kFPClientCodeSetAllDfltMsg, std::make_shared<FPNumber>(value));
}
MgErr FPSendRTMHandleMenuSelection(const VirtualInstrument& vi, const std::string& tag) {
    return SendFromViewer(FindViewerHere(vi), kFPClientRTMHandleMenuSelection, std::make_shared<FPName>(tag));
}
MgErr FPSendSetTrackingObj(const VirtualInstrument& vi, uint32_t uid) {
    if (!(vi.flags7 & vi7ShowsRemoteVI)) return kErrNone;
    return SendFromViewer(FindViewerHere(vi), kFPClientSetTrackingObj, std::make_shared<FPNumber>(uid));
}
// Answers on the given connection directly, without looking for an observer. The request number
// and the cookie are both passed through unchanged, so that the peer can match the answer to its
// request.
MgErr FPSendRTMAck(FPConnection& connection, uint32_t viKey, uint32_t requestNumber, uint32_t cookie) {
    return connection.PostMessage(kFPClientRTMAck, viKey, std::make_shared<FPCookie>(cookie), requestNumber);
}
