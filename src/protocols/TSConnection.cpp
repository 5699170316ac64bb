#include "protocols/TSConnection.h"

#include <cstdio>
#include <new>

#include "context/QXContext.h"
#include "mgcore/DebugStream.h"
#include "protocols/TSListener.h"
#include "protocols/TSRequests.h"
#include "windows/PostWork.h"

// What both ends do.

static std::unique_ptr<ConnWriteQueElm> Wrap(TCPServerPacket& packet) {
    AutoDSHandle<> bytes = packet.ReleasePacket();
    if (!bytes) return nullptr;
    return std::unique_ptr<ConnWriteQueElm>(new (std::nothrow) TSConnWriteQueElm(packet.Message(), std::move(bytes)));
}
MgErr ConnInfo::SendPacket(TCPServerPacket& packet) {
    const MgErr err = Send(Wrap(packet));
    return packet.Status() ? packet.Status() : err;
}
MgErr ConnInfo::SendHeader(uint32_t message, uint32_t uID) {
    uint8_t bytes[TSHeader::kSize];
    TSHeader{kErrNone, message, uID, 0}.Write(bytes);
    return SendBytes(bytes, sizeof bytes);
}
MgErr ConnInfo::SendError(uint32_t message, uint32_t uID, MgErr err, const std::string& text) {
    if (message == kTSNone) return kErrNone;
    TCPServerPacket packet(message, uID, m_peerVersion, err);
    if (!text.empty()) packet.PutErrorText(text);
    return SendPacket(packet);
}
MgErr ConnInfo::SendLastHeader(uint32_t message, uint32_t uID, MgErr err) {
    TCPServerPacket packet(message, uID, m_peerVersion, err);
    return SendLast(Wrap(packet));
}

void ConnInfo::LogHeader(const char* caption, bool isImportant) const {
    TSTraceLine(LogLevel(isImportant), caption,
                "hdr={err=%2d; uID=0x%08x; len=%3u; msg=\"%s\"(%u)}\n\t\tconn @%p; cookie=0x%08x; \"%s\"", m_header.err,
                m_header.uID, m_header.size, TSMessageName(m_header.message), m_header.message,
                static_cast<const void*>(this), Cookie(), peerName.c_str());
}

void ConnInfo::Dump(const char* caption) const {
    char text[800];
    std::snprintf(text, sizeof text,
                  "======= %s: @0x%016lx (ConnInfo)\n\t\tconn=0x%08x; ipAddr=0x%08x; \"%s\";\n\t\tport=%u; state=%d\n"
                  "\t\tgreetingDone=%d;\n\t\thdr={err=%2d; uID=0x%08x; len=%3u; msg=\"%s\"}",
                  caption, reinterpret_cast<uint64_t>(this), Cookie(), peer.ip, peerName.c_str(), peer.port,
                  static_cast<int>(GetState()), IsGreeted(), m_header.err, m_header.uID, m_header.size,
                  TSMessageName(m_header.message));
    DbgMsg(kDPrintf) << text;
}

bool ConnInfo::TakeHeader(const uint8_t* header, uint32_t* bodySize) {
    m_header = TSHeader::Read(header);
    switch (CheckMessageValidity(m_header.message)) {
        case MessageValidity::kFine:
            break;
        case MessageValidity::kGreetingExpected:
            LogHeader("Should have been greeting", true);
            Close(kErrBadArg);
            return false;
        case MessageValidity::kOutOfRange:
            LogHeader("Message out of range", true);
            break;
        case MessageValidity::kWrongDirection:
            LogHeader("Message in wrong direction", true);
            break;
    }
    *bodySize = m_header.size;
    return true;
}
TCPPacketInflateHelper ConnInfo::Reader(const AutoDSHandle<>& body, uint64_t context) const {
    const auto size = static_cast<size_t>(DSGetHandleSize(body.Get()));
    return {body ? *body : nullptr, size, m_peerVersion, context};
}
Connection::Handled ConnInfo::HandleMessage(AutoDSHandle<> body, MgErr err) {
    LogHeader("Receiving message", true);
    if (!err && !m_header.err) return HandleCompletedMessage(std::move(body));
    if (err)
        HandleReadWithError(err, "reading data");
    else
        HandleReadWithError(m_header.err, body ? Reader(body, 0).ReadErrorText() : std::string());
    return Handled::kYes;
}

// The server's end.

static constexpr size_t kMostWaiting = 0x1000000;  // bytes; a client that sends more to a busy server isn't read

Held<ServerConnection> ServerConnection::Make(uint64_t context, const NCAddr& peer, const std::string& peerName,
                                              uint32_t socket) {
    NCSetOption(socket, kNCOptionNoDelay, 1);
    const auto made = Held<ServerConnection>::Adopt(new (std::nothrow) ServerConnection(context, peer, peerName));
    if (!made || made->Register()) {
        NCClose(socket);
        return {};
    }
    made->Open(socket);
    return made;
}

ConnInfo::MessageValidity ServerConnection::CheckMessageValidity(uint32_t message) const {
    if (!IsGreeted() && message != kTSClientSaysHeaveno) return MessageValidity::kGreetingExpected;
    if (message >= kTSMessages) return MessageValidity::kOutOfRange;
    return TSIsFromClient(message) ? MessageValidity::kFine : MessageValidity::kWrongDirection;
}

// Refuses a greeting; nothing is read afterwards.
Connection::Handled ServerConnection::Refuse(uint32_t reply, MgErr err) {
    if (SendLastHeader(reply, m_header.uID, err)) Close(err);
    return Handled::kLater;
}

Connection::Handled ServerConnection::Greet(const AutoDSHandle<>& body) {
    constexpr uint32_t kKnowsThatError = 0x08602000;
    if (!TakesTSClients() || !QXContext::Find(context)) return Refuse(kTSServerSaysHeaveno, kErrConnectionRefused);
    uint32_t offered = m_header.uID;
    if (body) {
        // Credentials may follow, which aren't read: the access list has decided who comes in.
        TCPPacketInflateHelper greeting = Reader(body, context);
        offered = greeting.ReadLong();
    }
    const uint32_t version = NegotiateTSVersion(m_header.uID, offered);
    if (!version) return Refuse(kTSServerSaysHeaveno, kErrOtherProtocol);
    m_peerVersion = ConvertProtocolVersionToQXVersionIfNeeded(version);
    if (!ContextTakesReferences(context))
        return Refuse(kTSServerSaysHeaveno,
                      m_peerVersion < kKnowsThatError ? MgErr{kErrConnectionRefused} : kErrAppCloses);
    SetGreeted();
    SendHeader(kTSServerSaysHeaveno, version);
    return Handled::kYes;
}

Connection::Handled ServerConnection::HandleCompletedMessage(AutoDSHandle<> body) {
    if (m_header.message != kTSPingSend) {
        const std::lock_guard lock(m_requestMutex);
        if (m_isBusy || !m_waiting.empty()) {
            m_waitingBytes += TSHeader::kSize + m_header.size;
            m_waiting.emplace_back(m_header, std::move(body));
            m_isFull = m_waitingBytes > kMostWaiting;
            return m_isFull ? Handled::kLater : Handled::kYes;
        }
    }
    return Serve(m_header, std::move(body));
}
Connection::Handled ServerConnection::Serve(const TSHeader& header, AutoDSHandle<> body) {
    switch (header.message) {
        case kTSClientSaysHeaveno:
            if (IsGreeted()) break;
            return Greet(body);
        case kTSClientBye:
            Close(kErrBadArg);
            return Handled::kLater;
        case kTSPingSend:
            SendHeader(kTSPingReturn, header.uID);
            return Handled::kYes;
        case kTSReleaseRef:
        case kTSReleaseObjRef:
        case kTSReleaseProjRef:
        case kTSReleaseQXTargetRef:
        case kTSReleaseQXAppRef:
            ReleaseRef(header.uID, header.message == kTSReleaseRef);
            return Handled::kYes;
        case kTSSecCredentialsSend:
            SendHeader(kTSSecCredentialsReturn, header.uID);
            return Handled::kYes;
        case kTSCreateNewVISend:
        case kTSCreateNewVIObjSend:
        case kTSPingReturn:
            return Handled::kYes;
        default:
            break;
    }
    std::unique_ptr<TCPServerRequestHandler> request = MakeTSRequest(*this, header, &body);
    if (!request) {
        DbgMsg(kDWarnInternal) << "ServerConnection::HandleCompletedMessageSelf:  unexpected server message \""
                               << TSMessageName(header.message) << "\"(" << header.message
                               << ") uid=" << DbgFmtHex("0x%08x", header.uID);
        SendError(kTSUnrecognizedMsgReturn, header.uID, kErrUnknownRequest);
        return Handled::kYes;
    }
    if (request->CanRunNow()) {
        TCPServerRequestHandler::Run(std::move(request));
        return Handled::kYes;
    }
    // Runs on the UI thread. Meanwhile the client may ask whether the server is still there.
    {
        const std::lock_guard lock(m_requestMutex);
        m_isBusy = true;
    }
    const MgErr err = PostWork([self = Held(this), its = std::move(request)]() mutable {
        TCPServerRequestHandler::Run(std::move(its));
        self->GoOn();
    });
    if (!err) return Handled::kYes;
    SendError(TSReplyOf(header.message), header.uID, kErrNoMemory);
    const std::lock_guard lock(m_requestMutex);
    m_isBusy = false;
    return Handled::kYes;
}
void ServerConnection::GoOn() {
    std::unique_lock lock(m_requestMutex);
    for (m_isBusy = false; !m_isBusy && !m_waiting.empty(); m_waiting.pop_front()) {
        auto& [header, body] = m_waiting.front();
        lock.unlock();
        const State state = GetState();
        if (state != kClosing && state != kClosed) Serve(header, std::move(body));
        lock.lock();
        m_waitingBytes -= TSHeader::kSize + header.size;
    }
    if (!m_waiting.empty() || !std::exchange(m_isFull, false)) return;
    lock.unlock();
    ReadOn();
}

void ServerConnection::HandleReadWithError(MgErr err, const std::string& text) {
    if (m_header.message == kTSClientSaysHeaveno || m_header.message == kTSClientBye)
        Close(err);
    else
        SendError(TSReplyOf(m_header.message), m_header.uID, err, text);
}

MgErr ServerConnection::SayGoodbye() {
    return SendLastHeader(kTSServerBye, 0);
}

// References.

void ServerConnection::GiveRef(uint32_t refnum, bool isOwn) {
    if (!refnum) return;
    {
        const std::lock_guard lock(m_refsMutex);
        if (!m_isGone) {
            Given& its = m_refs[refnum];
            its.count++;
            its.isOwn |= isOwn;
            return;
        }
    }
    if (isOwn) ReleaseServerRef(refnum);  // the client has gone: what it has started ends now
}
bool ServerConnection::HasRef(uint32_t refnum) const {
    const std::lock_guard lock(m_refsMutex);
    return m_refs.contains(refnum);
}
size_t ServerConnection::CountRefs() const {
    const std::lock_guard lock(m_refsMutex);
    return m_refs.size();
}
void ServerConnection::ReleaseRef(uint32_t refnum, bool isVI) {
    bool isOwn = false;
    {
        const std::lock_guard lock(m_refsMutex);
        const auto found = m_refs.find(refnum);
        if (found != m_refs.end()) {
            if (--found->second.count && isVI) return;
            isOwn = found->second.isOwn;
            m_refs.erase(found);
        }
        m_stoppedCalls.erase(refnum);
    }
    if (isOwn) ReleaseServerRef(refnum);
}

void ServerConnection::StopCall(uint32_t viRef, uint32_t uID) {
    const std::lock_guard lock(m_refsMutex);
    if (m_refs.contains(viRef)) m_stoppedCalls[viRef] = uID;  // released numbers may be used again
}
bool ServerConnection::IsStopped(uint32_t viRef) const {
    const std::lock_guard lock(m_refsMutex);
    return m_stoppedCalls.contains(viRef);
}
bool ServerConnection::ResetStoppedCall(uint32_t viRef, uint32_t* uID) {
    const std::lock_guard lock(m_refsMutex);
    const auto found = m_stoppedCalls.find(viRef);
    if (found == m_stoppedCalls.end()) return false;
    *uID = found->second;
    m_stoppedCalls.erase(found);
    return true;
}

void ServerConnection::CloseSelf(MgErr) {
    TSTraceLine(TSLogLevel::kServerImportant, "Closing connection", "SERVER closing ref=0x%08x; \"%s\"", Cookie(),
                peerName.c_str());
    if (TSDiagnoses()) {
        Dump("ServerConnection::CloseSelf: connInfo");
        DbgMsg(kDPrintf) << "\t\t... ServerConnection members:\n\t\tm_refs (" << CountRefs() << " elts);";
    }
    std::unordered_map<uint32_t, Given> left;
    {
        const std::lock_guard lock(m_refsMutex);
        left.swap(m_refs);
        m_isGone = true;
    }
    for (const auto& [refnum, its] : left) {
        if (TSDiagnoses()) DbgMsg(kDPrintf) << "ServerConnection::CloseSelf: releasing leftover server ref " << refnum;
        const Held<VIRef> vi = ResolveVIRef(refnum);
        const bool closesItself = vi && vi->GetFlags() & VIRef::kClosesWithRun;
        if (its.isOwn && !closesItself) ReleaseServerRef(refnum);
    }
}
