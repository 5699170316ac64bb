/*
 * Carries numbered messages between a viewer and the machine that serves its panels, above the
 * bytes that Connection moves. A message that comes in passes TakeHeader, HandleMessage and
 * Handle, which answers the protocol's own messages and leaves the others to CommandAction. One
 * that goes out is queued by PostMessage and gets its number in Prepare, when it leaves the queue.
 * The two directions meet in the acknowledgements: too many unanswered messages throttle the
 * sending until TakeAcknowledgement hears from the peer. Before the greeting, MayReceive admits
 * hardly anything; a message that IsLast picks out ends the connection once it is written.
 */
#include "protocols/PanelConnection.h"

#include <algorithm>
#include <charconv>
#include <cstring>
#include <new>

#include "context/ContextService.h"
#include "context/UserProcTimer.h"
#include "events/EventRecords.h"
#include "execsys/EContext.h"
#include "mgcore/DebugStream.h"
#include "mgcore/QXExcept.h"
#include "mgcore/StringUtils.h"
#include "mgcore/Time.h"
#include "mgcore/VersionText.h"
#include "protocols/ConnectionLog.h"
#include "protocols/PanelService.h"
#include "protocols/RemoteChannel.h"
#include "protocols/RemoteDebugging.h"
#include "tdcore/QXData.h"
#include "windows/MainLoop.h"
#include "windows/PostWork.h"

namespace {

constexpr uint32_t kWindow = 10;  // messages that may go out without an acknowledgement
// A program can change hundreds of properties in the time that an acknowledgement takes. New values wait behind them.
constexpr uint32_t kWindowForProperties = 500;
// Has to stay within the sender's window. If the receiver waited for more messages than may go
// out, both ends would wait for each other.
constexpr uint32_t kAcknowledgeEach = 5;
constexpr uint32_t kGoodbyeMs = 5000;
constexpr uint32_t kPanelProtocol = 20;

// True when a number lies more than the distance behind another one. Numbers of messages start over after the last.
bool IsBeyond(uint32_t number, uint32_t other, uint32_t distance) {
    // The difference is taken unsigned and read as signed, which bridges the start over: 2 lies 4
    // after 0xFFFFFFFE, so it is beyond a distance of 3 but not of 4. A number that lies before
    // the other gives a negative difference and false.
    return static_cast<int32_t>(number - other) > static_cast<int32_t>(distance);
}

}  // namespace

FPConnection::FPConnection(ProtocolGlobals& itsGlobals, const NCAddr& itsPeer, const std::string& itsPeerName,
                           bool isForDebugging, uint32_t itsOptions)
    : Connection(itsPeer, itsPeerName),
      globals(itsGlobals),
      isDebugging(isForDebugging),
      debugOptions(itsOptions),
      lastReceiveMs(MilliSecs()) {}
FPConnection::~FPConnection() = default;
RDRChannel& FPConnection::Channel() {
    if (!m_channel) m_channel = std::make_unique<RDRChannel>(*this);
    return *m_channel;
}

// Receiving.

bool FPConnection::TakeHeader(const uint8_t* header, uint32_t* bodySize) {
    // Kept for HandleMessage, which is given just the body. The op code is checked before the size
    // is handed on, so bodySize isn't set for a message out of place.
    std::memcpy(m_header, header, sizeof m_header);
    const uint32_t opCode = FPOpCodeOf(m_header);
    if (!MayReceive(opCode)) {
        DbgMsg(kDWarnInternal) << "FPConnection: " << FPOpCodeName(opCode) << " (" << opCode << ") from "
                               << peerName.c_str() << " has no place here";
        CloseNow(kErrBadArg);
        return false;
    }
    *bodySize = FPDataSize(m_header);
    return true;
}

// Gives kLater when reading must not go on by itself: the connection is ending, or a later
// ReadOn() resumes it, as after the look-up in Greet. A message that can't be decoded ends the
// connection, while one whose handling fails is logged and acknowledged like others.
Connection::Handled FPConnection::HandleMessage(AutoDSHandle<> body, MgErr err) {
    FPMsgInfo message;
    if (!err)
        err = TryMgErr([&]() -> MgErr {
            return FPReadMessage(m_header, std::move(body), isDebugging, &message) ? kErrNone : kErrBadArg;
        });
    if (err) {
        DbgMsg(kDWarnInternal) << "FPConnection: damaged " << FPOpCodeName(FPOpCodeOf(m_header)) << " from "
                               << peerName.c_str() << ": " << err;
        if (!lastReplyError) lastReplyError = kErrNetworkDown;
        CloseNow(err);
        return Handled::kLater;
    }
    const uint32_t size = kFPHeaderSize + FPDataSize(m_header);
    if (LogsFPMessages()) FPMessageLog(*this, IsServingEnd() ? "SRV:rcv:" : "CLI:rcv:", message, size);
    LogNetTraffic(*this, message, size, true);

    Handled handled = Handled::kYes;
    err = TryMgErr([&]() -> MgErr { return handled = Handle(message), kErrNone; });
    if (err) DbgMsg(kDWarnInternal) << "FPConnection: " << FPOpCodeName(message.opCode) << " ended with " << err;
    // The program may have closed more panels of this viewer, who is told so first.
    if (message.opCode == kFPClientCloseInstrument && !NumInstruments()) Close();
    // The serving end sends nothing after this closing once its last panel is gone, so the viewer
    // needn't wait for a goodbye.
    if (message.opCode == kFPServerCloseInstrument && !NumInstruments()) CloseNow(kErrGeneric);
    const State state = GetState();
    if (state == kClosing || state == kClosed) return Handled::kLater;
    Acknowledge(message.number);
    return handled;
}

Connection::Handled FPConnection::Handle(const FPMsgInfo& message) {
    const uint32_t received = MilliSecs();
    lastOpCode = message.opCode;
    lastError = message.error;
    lastNumber = message.number;
    switch (message.opCode) {
        case kFPClientSaysHello:
        case kFPServerSaysHello:
            lastReceiveMs = received;
            return Greet(message);
        case kFPClientBye:
        case kFPServerBye:
            CloseNow(kErrGeneric);
            return Handled::kLater;
        case kFPReceivedMsgSeqNoAck:
            TakeAcknowledgement(message.requestNumber);
            break;
        case kFPServerSaysAreYouThere:
            if (!IsServingEnd()) PostMessage(kFPClientSaysIAmHere, 0, nullptr, message.requestNumber);
            break;
        // Needs no action: its arrival moves lastReceiveMs, which is what KeepAlive measures by.
        case kFPClientSaysIAmHere:
            break;
        case kFPSync:
            PostMessage(kFPSyncAck, 0, nullptr, message.number);
            break;
        case kFPSyncAck:
            // Sync() waits for this count to reach its own. The error is copied even when it is
            // kErrNone, so a good answer clears an earlier one.
            m_answeredSyncs++;
            lastReplyError = message.error;
            if (message.error)
                DbgMsg(kDWarnInternal) << "ReceivedAck errorCode = " << message.error
                                       << " originalMsgSeqNo = " << message.requestNumber
                                       << " ackOpcode = " << message.opCode;
            break;
        case kFPRTransaction:
        case kFPRAsyncMethod:
            if (MayRunMethods()) Channel().Receive(message);
            break;
        default:
            return CommandAction(message);
    }
    lastReceiveMs = received;
    return Handled::kYes;
}

void FPConnection::HasMovedPiece() {
    // A piece of a long message counts as a sign of life too. Otherwise a transfer longer than the
    // keep-alive limit would look like silence.
    lastReceiveMs = MilliSecs();
}

// Flow control.

void FPConnection::Acknowledge(uint32_t number) {
    // With 10 acknowledged last, 11 to 14 pass quietly and 15 is answered. Acknowledgements are
    // numbered as well and count among the five, so an exchange of nothing but acknowledgements
    // dies out.
    if (!IsBeyond(number, m_acknowledged, kAcknowledgeEach - 1)) return;
    if (number != m_acknowledged + kAcknowledgeEach && (IsServingEnd() || !isDebugging))
        DbgMsg(kDWarnInternal) << "seqNo greater than window size!? msgSeqNo= " << number
                               << " lastMsgSeqNoAck= " << m_acknowledged;
    m_acknowledged = number;
    FPMsgInfo acknowledgement;
    acknowledgement.opCode = kFPReceivedMsgSeqNoAck;
    acknowledgement.requestNumber = number;
    // Ahead of what is queued, since the peer may be throttled until it arrives.
    PostMessage(std::move(acknowledgement), true);
}
void FPConnection::TakeAcknowledgement(uint32_t number) {
    // m_nextNumber is still to be given: when it is 31, an acknowledgement of 30 counts and one of
    // 31 is ignored.
    const bool canHaveSeenIt = IsBeyond(m_nextNumber, number, 0);
    // A later acknowledgement may have overtaken this one.
    const bool isNews = IsBeyond(number, m_acknowledgedByPeer, 0);
    if (canHaveSeenIt && isNews) m_acknowledgedByPeer = number;
    // Even an old acknowledgement lifts the throttle. Prepare sets it again with the next message
    // that is too far ahead.
    Throttle(false, 0);
    SendQueued();
}
void FPConnection::Throttle(bool on, uint32_t number) {
    if (m_isThrottled == on) return;
    const int64_t now = MonotonicMs();
    if (LogsFPMessages()) {
        std::string text = FPLogLabel(IsServingEnd() ? "******* SRV" : "******* CLI");
        text += on ? " starting throttle" : " removing throttle";
        if (!on) text += "throttled for " + std::to_string(now - m_throttledSince) + " ms";
        text += "; m_lastMsgSeqNoAckFromThem=" + std::to_string(m_acknowledgedByPeer);
        if (on) text += "; seqNumToSend=" + std::to_string(number);
        DbgMsg(kDPrintf) << text.c_str();
    }
    if (on) m_throttledSince = now;
    m_isThrottled = on;
}

bool FPConnection::MaySend(const ConnWriteQueElm& next) const {
    if (m_hasSentLast) return false;
    if (!m_isThrottled) return true;
    // These go out in spite of the throttle. If acknowledgements were held back, two throttled
    // ends would wait for each other for ever.
    switch (next.OpCode()) {
        case kFPClientBye:
        case kFPServerBye:
        case kFPClientCloseInstrument:
        case kFPServerCloseInstrument:
        case kFPReceivedMsgSeqNoAck:
            return true;
        case kFPClientEventOccur:  // the panel and the control hear of one release, and control might end between them
            return static_cast<const FPConnWriteQueElm&>(next).Message().As<FPEvent>().event == kMouseUpEvent;
        case kFPServerDoDDOAttrCall:
            // With 100 acknowledged, a property goes out while m_nextNumber is at most 600; from
            // 601 on it waits like the rest. Flashes wait from the start of the throttle.
            return !static_cast<const FPConnWriteQueElm&>(next).IsFlash() &&
                   !IsBeyond(m_nextNumber, m_acknowledgedByPeer, kWindowForProperties);
        default:
            return false;
    }
}
int32_t FPConnection::TimeoutMs() const {
    return 600000;
}

// Sending.

AutoDSHandle<> FPConnWriteQueElm::PrepareSendBuffer(Connection& connection, std::vector<uint8_t>* batch) {
    return static_cast<FPConnection&>(connection).Prepare(this, &m_message, batch);
}

// Prepare asks when the message leaves the queue, so what counts is whether a panel is left at
// that moment, not when the closing was posted. A hello with an error is a refusal, after which
// nothing more is said.
bool FPConnection::IsLast(const FPMsgInfo& message) const {
    switch (message.opCode) {
        case kFPClientBye:
        case kFPServerBye:
            return true;
        case kFPServerSaysHello:
            return message.error != kErrNone;
        case kFPClientCloseInstrument:
        case kFPServerCloseInstrument:
            return !NumInstruments();
        default:
            return false;
    }
}

AutoDSHandle<> FPConnection::Prepare(FPConnWriteQueElm* element, FPMsgInfo* message, FPBytes* batch) {
    AutoDSHandle<> packet;
    if (message->opCode == kFPRTransaction || message->opCode == kFPRAsyncMethod) Channel().Write(message);
    if (BuildPacket(message, &packet)) return AutoDSHandle<>();  // the message isn't sent: the next one gets its number
    // Given here and not in PostMessage, because queued messages may still be removed or
    // overtaken, and Acknowledge counts on numbers without gaps.
    const uint32_t number = m_nextNumber++;
    size_t size;
    if (packet) {
        size = static_cast<size_t>(DSGetHandleSize(packet.Get()));
        FPWriteHeader(*message, number, isDebugging, *packet, size);
    } else {
        const size_t before = batch->size();
        FPAppendMessage(*message, number, isDebugging, batch);
        size = batch->size() - before;
    }
    if (LogsFPMessages()) {
        message->number = number;
        FPMessageLog(*this, IsServingEnd() ? "SRV:snd:" : "CLI:snd:", *message, size);
    }
    LogNetTraffic(*this, *message, size, false);
    // With 20 acknowledged, numbers up to 30 leave the throttle alone. 31 sets it but still goes
    // out itself, since it has been written already.
    if (IsBeyond(number, m_acknowledgedByPeer, kWindow)) {
        // Properties still go to a viewer who answers nothing, and must not keep him from being given up.
        if (!m_isThrottled || message->opCode != kFPServerDoDDOAttrCall) overWindowSince = MonotonicMs();
        Throttle(true, number);
    }
    if (IsLast(*message)) {
        m_hasSentLast = true;
        // Closes as soon as the message is written; CloseLater is for a peer who doesn't read it.
        element->written = [](Connection& its) { its.CloseNow(kErrNone); };
        CloseLater(kGoodbyeMs);
    }
    return packet;
}

MgErr FPConnection::PostMessage(FPMsgInfo message, bool atFront) {
    const uint32_t opCode = message.opCode;
    // What waits for a panel that closes is of no more use. The removal must come before the
    // queuing, or it would take out this very message.
    if (opCode == kFPClientCloseInstrument || opCode == kFPServerCloseInstrument) RemoveMessages(message.viKey);
    // A waiting update would be shown before the clearing, and make later ones redundant.
    if (opCode == kFPOpClearChartHistory) {
        const uint32_t viKey = message.viKey, control = message.As<FPChart>().control;
        Queue().RemoveIf([viKey, control](const ConnWriteQueElm& one) {
            const FPMsgInfo& its = static_cast<const FPConnWriteQueElm&>(one).Message();
            return its.opCode == kFPServerScheduleUpdateDCODisplay && its.viKey == viKey && its.control == control;
        });
    }
    if (!RefusesMessages()) {
        auto element = std::unique_ptr<FPConnWriteQueElm>(new (std::nothrow) FPConnWriteQueElm(std::move(message)));
        if (const MgErr err = Enqueue(std::move(element), true, atFront)) return err;
    }
    if (IsUIThreadContext()) {
        Flush();
        return kErrNone;
    }
    // Cookie and serial go along instead of a pointer, since the connection may be gone when the
    // event runs. The serial tells it from a later one with the same cookie.
    const auto flush = [](uint64_t cookie, uint64_t serial, uint64_t, uint64_t) {
        if (const Held<Connection> its = Find(static_cast<uint32_t>(cookie), serial))
            static_cast<FPConnection&>(*its).Flush();
    };
    return PostUserProcEvent(flush, Cookie(), Serial(), 0, 0, true);
}
MgErr FPConnection::PostMessage(uint32_t opCode, uint32_t viKey, std::shared_ptr<const FPMsgContent> content,
                                uint32_t requestNumber, MgErr error) {
    FPMsgInfo message;
    message.opCode = opCode;
    message.viKey = message.viRef = viKey;
    message.content = std::move(content);
    message.requestNumber = requestNumber;
    message.error = error;
    return PostMessage(std::move(message));
}
uint32_t FPConnection::RemoveMessages(uint32_t viKey) {
    return Queue().RemoveIf([viKey](const ConnWriteQueElm& one) {
        const FPMsgInfo& its = static_cast<const FPConnWriteQueElm&>(one).Message();
        // Spares the one closing message that may be posted ahead of the removal; the others have
        // to be posted after it.
        return its.viKey == viKey && its.opCode != kFPServerCloseDynamicVI;
    });
}

MgErr FPConnection::Sync() {
    constexpr uint32_t kMostMs = 20000;
    constexpr int32_t kTurnMs = 5;
    // WorkWhileWaiting lets other work run, which might give up the last hold on the connection.
    const Held<FPConnection> held(this);
    if (const MgErr err = PostMessage(kFPSync, 0)) return err;
    // Answers come in the order of the questions, so the third Sync waits until three have been
    // answered, even if an earlier one gave up waiting. The signed difference keeps this true when
    // the counts start over.
    const uint32_t own = ++m_syncs;
    for (const uint32_t start = MilliSecs(); int32_t(m_answeredSyncs - own) < 0;) {
        if (GetState() == kClosing || GetState() == kClosed) return kErrConnectionClosed;
        if (MilliSecs() - start > kMostMs) return kErrNetTimeout;
        WorkWhileWaiting(kTurnMs);
    }
    return kErrNone;
}

MgErr FPConnection::SayGoodbye() {
    CloseLater(kGoodbyeMs);  // in case the peer doesn't even read what waits before the goodbye
    return PostMessage(IsServingEnd() ? kFPServerBye : kFPClientBye, 0);
}

// The end that serves panels.

FPServerConnection::FPServerConnection(ProtocolGlobals& itsGlobals, const NCAddr& itsPeer,
                                       const std::string& itsPeerName, bool isForDebugging, uint32_t itsOptions)
    : FPConnection(itsGlobals, itsPeer, itsPeerName, isForDebugging, itsOptions) {}

// Takes over the socket: when the connection can't be made or registered, it is closed here and
// the result is empty. A failure to set the option is just logged.
Held<FPServerConnection> FPServerConnection::Make(ProtocolGlobals& globals, const NCAddr& peer,
                                                  const std::string& peerName, uint32_t socket, bool isDebugging,
                                                  uint32_t debugOptions) {
    const auto made = Held<FPServerConnection>::Adopt(
        new (std::nothrow) FPServerConnection(globals, peer, peerName, isDebugging, debugOptions));
    if (!made || made->Register()) {
        NCClose(socket);
        return {};
    }
    if (NCSetOption(socket, kNCOptionNoDelay, 1))
        DbgMsg(kDWarnInternal) << "NewFPServerConnection: NCSetOption failed.";
    made->Open(socket);
    return made;
}
uint64_t FPServerConnection::GetAppContext() const {
    return globals.context ? globals.context : GetMainContextNumber();
}

// Before the greeting just three op codes pass. Afterwards a debugging connection has no further
// limit, while from an ordinary viewer the listed op codes and the range from
// kFPClientRequestDbgVIs to kFPServerDbgDownloadFinished, both included, are out of place.
bool FPServerConnection::MayReceive(uint32_t opCode) const {
    if (!IsGreeted()) return opCode == kFPClientSaysHello || opCode == kFPClientBye || opCode == kFPReceivedMsgSeqNoAck;
    if (isDebugging) return true;
    switch (opCode) {
        case kFPDownloadVI:
        case kFPServerGetCallerForStepOutAck:
        case kFPClientAttachCloneAck:
        case kFPServerDbgSentLastVI:
        case kFPClientUnpauseDLLEntryPoints:
        case kFPPrintContextContents:
            return false;
        default:
            return opCode < kFPClientRequestDbgVIs || opCode > kFPServerDbgDownloadFinished;
    }
}

Connection::Handled FPServerConnection::Greet(const FPMsgInfo& message) {
    if (IsGreeted()) return Handled::kYes;
    const auto& greeting = message.As<FPGreeting>();
    // The first objection found here stands: a viewer with another protocol isn't told about his
    // engine or another debugger.
    MgErr verdict = kErrNone;
    if (greeting.protocolVersion != kPanelProtocol) {
        DbgMsg(kDWarnInternal) << "Incompatible Remote Panel Protocol version. server version = " << kPanelProtocol
                               << ". client version = " << greeting.protocolVersion;
        verdict = kErrOtherPanelProtocol;
    } else if (greeting.engineVersion != kRunningVersion) {
        DbgMsg(kDWarnInternal) << "Incompatible Qarnix version. server version = "
                               << VersionToString(kRunningVersion, 0).c_str()
                               << ". client version = " << VersionToString(greeting.engineVersion, 0).c_str();
        verdict = kErrOtherEngine;
    }
    user = greeting.user;
    if (isDebugging) {
        // A context takes one debugger. Connections that were refused don't count, since
        // AnswerGreeting doesn't mark them as greeted.
        const std::vector<Held<FPServerConnection>> all = AllFPServerConnections();
        const bool hasOther = std::any_of(all.begin(), all.end(), [this](const auto& one) {
            return one.get() != this && one->isDebugging && one->IsGreeted() && one->GetAppContext() == GetAppContext();
        });
        if (hasOther && !verdict) verdict = kErrDebuggedAlready;
        if (!verdict) DebuggerHasCome(GetAppContext());
    }
    if (isDebugging || isOfHost) {
        AnswerGreeting(verdict);
        return verdict ? Handled::kLater : Handled::kYes;
    }
    // Another thread looks up the names in the access list, and then the viewer's own. Nothing is read meanwhile.
    struct Check {
        Held<FPServerConnection> connection;
        MgErr verdict;
        std::string name;
    };
    const auto isChecked = [](bool allowed, ConstPStr name, uint64_t refcon) {
        std::unique_ptr<Check> check(reinterpret_cast<Check*>(refcon));
        // Replaces an earlier verdict, so a viewer who isn't admitted hears nothing about
        // versions.
        if (!allowed) check->verdict = kErrMayNotView;
        if (name) check->name = PStrToStdString(name);
        PostWork([done = std::move(check)] {
            if (done->connection->isAdopted && !done->name.empty()) done->connection->peerName = done->name;
            done->connection->AnswerGreeting(done->verdict);
            // Greet has answered kLater, so reading rests until this call. A refused viewer isn't
            // read any further.
            if (!done->verdict) done->connection->ReadOn();
        });
    };
    CheckTCPPeer(PanelTCPAccess(), peer.ip, true, isChecked,
                 reinterpret_cast<uint64_t>(new Check{Held<FPServerConnection>(this), verdict, {}}));
    return Handled::kLater;
}
// A refusal goes out as the last message, by IsLast. The connection counts as greeted only when
// the good answer could be posted, and from then on MayReceive admits the other messages.
void FPServerConnection::AnswerGreeting(MgErr verdict) {
    FPMsgInfo answer;
    answer.opCode = kFPServerSaysHello;
    answer.error = verdict;
    if (PostMessage(std::move(answer)) || verdict) return;  // a refusal is the last word
    SetGreeted();
    const FPProtocolGlobals& its = GetFPProtocolGlobals();
    if (its.keepsAlive && !isDebugging) KeepAliveLater();
}

void FPServerConnection::KeepAliveLater() {
    const uint32_t periodMs = GetFPProtocolGlobals().keepAlivePeriodMs;
    // KeepAlive finds the connection again by cookie and serial, as it may end within the period.
    // The time when the call is due goes along for SilenceSince.
    PostUserProcAfterDelay(periodMs, KeepAlive, Cookie(), Serial(), MilliSecs() + periodMs);
}
void FPServerConnection::KeepAlive(uint64_t cookie, uint64_t serial, uint64_t dueMs, uint64_t) {
    const Held<Connection> found = Find(static_cast<uint32_t>(cookie), serial);
    if (!found) return;
    auto& its = static_cast<FPServerConnection&>(*found);
    const FPProtocolGlobals& settings = GetFPProtocolGlobals();
    const uint32_t silence = SilenceSince(&its.lastReceiveMs, static_cast<uint32_t>(dueMs));
    // Three steps: up to the period nothing is sent, beyond it the viewer is asked, and beyond the
    // limit the connection is closed and no further call is planned. A host is asked however long
    // it is silent.
    if (silence > settings.keepAliveLimitMs && !its.isOfHost) return its.Close();
    if (silence > settings.keepAlivePeriodMs) its.PostMessage(kFPServerSaysAreYouThere, 0);
    its.KeepAliveLater();
}

// A viewer that doesn't keep up must not cost memory for ever. The host of a real-time target isn't dropped here, since
// the target's programs would end: the line between the two decides when the host is lost.
void FPServerConnection::Flush() {
    constexpr size_t kForHost = 100;  // so many times as many messages may wait for a host
    if (!isDebugging) {
        // A moment before latest is too long ago: with giveUpSeconds at 60, whatever has been
        // stuck for more than a minute. A since of 0 stands for no pending write.
        const int64_t since = WritesSince(), latest = MonotonicMs() - int64_t{1000} * globals.giveUpSeconds;
        const bool isLate = (IsThrottled() && overWindowSince < latest) || (since && since < latest);
        if (isLate && !isOfHost) return CloseNow(kErrGeneric);
        if (!RefusesMessages() && CountMessages() >= (globals.mostQueued + m_expected) * (isOfHost ? kForHost : 1)) {
            RefuseMessages();
            FPMsgInfo goodbye;
            goodbye.opCode = kFPServerBye;
            goodbye.error = kErrGeneric;
            // Queued directly, since PostMessage would now drop it and call Flush again. As
            // messages are refused from here on, this happens once.
            Enqueue(std::make_unique<FPConnWriteQueElm>(std::move(goodbye)), true);
        }
    }
    SendQueued();
}

// The viewer's end.

FPClientConnection::FPClientConnection(ProtocolGlobals& itsGlobals, const NCAddr& itsPeer,
                                       const std::string& itsPeerName)
    : FPConnection(itsGlobals, itsPeer, itsPeerName, false, 0) {}
// Gives back the reference that came from QXContext::Open or AddRef; there is none if making the
// connection failed before that.
FPClientConnection::~FPClientConnection() {
    if (m_context) m_context->ReleaseRef();
}

Held<FPClientConnection> FPClientConnection::Make(ProtocolGlobals& globals, const NCAddr& peer,
                                                  const std::string& peerName, MgErr* err) {
    constexpr uint32_t kForPanels = 0x20000000;
    auto made = Held<FPClientConnection>::Adopt(new (std::nothrow) FPClientConnection(globals, peer, peerName));
    *err = made ? made->Register() : MgErr{kErrNoMemory};
    if (*err) return {};
    const uint32_t flags = kApplyChanges_NoParticipation | kForPanels;
    made->BeginConnecting();
    made->m_context = QXContext::Open(err, peerName, flags);
    // The name may belong to the context of another connection to the same peer. The serial sets
    // this one apart: with serial 7, "lab" becomes "lab 7".
    if (*err == kErrNameUsed)
        made->m_context = QXContext::Open(err, peerName + " " + std::to_string(made->Serial()), flags);
    if (*err) {
        made->Unregister();
        return {};
    }
    return made;
}
Held<FPClientConnection> FPClientConnection::MakeForHost(const NCAddr& peer, const std::string& peerName,
                                                         QXContext& context, MgErr* err) {
    auto made =
        Held<FPClientConnection>::Adopt(new (std::nothrow) FPClientConnection(GetFPProtocolGlobals(), peer, peerName));
    *err = made ? made->Register() : MgErr{kErrNoMemory};
    if (*err) return {};
    made->BeginConnecting();
    made->showsOwnVIs = true;
    made->m_context = &context;
    // The context is the caller's, so a reference is added for the destructor to release.
    context.AddRef();
    return made;
}
uint64_t FPClientConnection::GetAppContext() const {
    return m_context->GetNumber();
}

void FPClientConnection::Connected(uint32_t socket, const FPBytes& before) {
    if (const MgErr err = NCSetOption(socket, kNCOptionNoDelay, 1))
        DbgMsg(kDWarnInternal) << "FinishOpen: couldn't set nodelay option; err=" << err;
    Open(socket);
    // Goes out as plain bytes ahead of the numbered messages, so the hello must not be posted
    // sooner.
    if (!before.empty()) SendBytes(before.data(), before.size());
    const auto greeting = std::make_shared<FPGreeting>();
    greeting->engineVersion = greeting->engineVersionAgain = kRunningVersion;
    greeting->protocolVersion = kPanelProtocol;
    greeting->user = FPUserName();
    PostMessage(kFPClientSaysHello, 0, greeting);
    ReadOn();
}
Connection::Handled FPClientConnection::Greet(const FPMsgInfo& message) {
    if (message.error) {
        CloseNow(message.error);
        return Handled::kLater;
    }
    SetGreeted();
    return CommandAction(message);
}
bool FPClientConnection::MayReceive(uint32_t opCode) const {
    return IsGreeted() || opCode == kFPServerSaysHello || opCode == kFPServerBye || opCode == kFPReceivedMsgSeqNoAck;
}

std::string FPUserName() {
    const char* user = std::getenv("USER");
    if (!user) user = std::getenv("LOGNAME");
    return user ? user : "";
}
// Finds the status between the first two blanks: "HTTP/1.1 200 OK" gives 200 and kAccepts. Without
// the second blank the result is kOther, even if the number is complete.
FPWebReply ParseWebServerReply(const char* reply, size_t size) {
    const char* const end = reply + size;
    const char* const version = std::find(reply, end, ' ');
    if (version == end) {
        DbgMsg(kDWarnInternal) << "ParseWebServerReply: no HTTP-version.";
        return FPWebReply::kOther;
    }
    const char* const code = version + 1;
    const char* const codeEnd = std::find(code, end, ' ');
    if (codeEnd == end) {
        DbgMsg(kDWarnInternal) << "ParseWebServerReply: no status code.";
        return FPWebReply::kOther;
    }
    uint32_t status = 0;
    std::from_chars(code, codeEnd, status);
    return status == 200 ? FPWebReply::kAccepts : status == 403 ? FPWebReply::kForbids : FPWebReply::kOther;
}

// Lists of connections.

template <class T>
static std::vector<Held<T>> AllOfKind() {
    // A list of holds, so callers may close connections while they go through it. Those that are
    // closing already are left out.
    std::vector<Held<T>> all;
    for (const Held<Connection>& one : Connection::All()) {
        const Connection::State state = one->GetState();
        if (auto* const its = dynamic_cast<T*>(one.get());
            its && state != Connection::kClosing && state != Connection::kClosed)
            all.emplace_back(its);
    }
    return all;
}
std::vector<Held<FPServerConnection>> AllFPServerConnections() {
    return AllOfKind<FPServerConnection>();
}
std::vector<Held<FPClientConnection>> AllFPClientConnections() {
    return AllOfKind<FPClientConnection>();
}
Held<FPConnection> FindFPConnection(uint32_t cookie) {
    // Finds by cookie alone, so after a connection has ended a later one may turn up under the
    // same number. Empty when there is none or it is of another kind.
    return Held<FPConnection>(dynamic_cast<FPConnection*>(Connection::Find(cookie).get()));
}
void CleanUPFPPConnections(ProtocolGlobals& globals) {
    globals.isShuttingDown = true;
    for (const Held<FPConnection>& one : AllOfKind<FPConnection>())
        if (&one->globals == &globals) one->Close();
}
