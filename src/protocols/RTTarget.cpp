// The real-time target: its listener, and what it does for its host. A host that is let in may run anything here. It
// has one line for commands, and a second one for panels. On the second line it identifies itself by the key that it
// got over the first.
#include <algorithm>
#include <cstring>
#include <new>

#include "context/ContextConfig.h"
#include "context/ExecBehaviors.h"
#include "context/QXContext.h"
#include "context/TargetPlatform.h"
#include "debugger/ErrorTools.h"
#include "debugger/VIDebugger.h"
#include "execsys/DataSpace.h"
#include "linker/Above.h"
#include "linker/CloseOperation.h"
#include "linker/LoadState.h"
#include "mgcore/BinData.h"
#include "mgcore/DebugStream.h"
#include "network/connect.h"
#include "panel/UpdateQueue.h"
#include "protocols/DynamicPanels.h"
#include "protocols/PanelConnection.h"
#include "protocols/PanelService.h"
#include "protocols/RTLines.h"
#include "protocols/RTTargets.h"
#include "protocols/RemoteChannel.h"
#include "protocols/RemoteVI.h"
#include "protocols/RemoteValues.h"
#include "qxrt/References.h"
#include "qxrt/Time.h"
#include "server/AccessLists.h"
#include "server/References.h"
#include "server/StatechartSessions.h"
#include "tdcore/QXData.h"
#include "tracing/VIProfiler.h"
#include "vi/VISet.h"
#include "windows/EventQueue.h"

namespace {

struct Listener {
    uint64_t context = 0;
    uint32_t socket = 0;
};
Listener gListener;

Held<RTEmbConnection> FindHost() {
    for (const Held<Connection>& one : Connection::All()) {
        auto* const its = dynamic_cast<RTEmbConnection*>(one.get());
        if (its && its->GetState() != Connection::kClosing && its->GetState() != Connection::kClosed)
            return Held<RTEmbConnection>(its);
    }
    return {};
}

// A connection whose first message has yet to tell what the line is for.
struct Newcomer {
    uint32_t listener, socket;
    NCAddr peer;
    uint8_t header[RTMessage::kHeaderSize];

    void TakeIn(MgErr err) {
        const std::unique_ptr<Newcomer> own(this);
        const RTMessage greeting = RTMessage::ReadHeader(header);
        const bool isKnown = !err && gListener.socket == listener && !greeting.words[RTMessage::kDataSize];
        if (isKnown && greeting.OpCode() == kOpHello) {
            RTEmbConnection::Make(peer, gListener.context, socket, greeting);
            return;
        }
        const Held<RTEmbConnection> host = FindHost();
        if (!isKnown || greeting.OpCode() != kOpPanelLine || !host || host->panels ||
            !host->HasKey(&greeting.words[10])) {
            DbgMsg(kDWarn) << "RTTarget: a line without a greeting, " << err;
            NCClose(socket);
            return;
        }
        const Held<FPServerConnection> panels =
            FPServerConnection::Make(GetFPProtocolGlobals(), peer, host->peerName, socket);
        if (!panels) return;
        panels->isOfHost = true;
        host->panels = panels;
        panels->ReadOn();
    }
};

void TakeNewcomer(uint32_t listener, uint32_t socket, const NCAddr& peer) {
    const std::shared_ptr<const ContextConfig> config = GetContextConfig(gListener.context);
    auto* const client = new Newcomer{listener, socket, peer, {}};
    const auto isChecked = [](bool allowed, uint64_t refcon) {
        const auto greet = [](uint64_t its, uint64_t mayEnter, uint64_t, uint64_t) {
            constexpr int32_t kGreetingMs = 10000;
            auto* const own = reinterpret_cast<Newcomer*>(its);
            if (!mayEnter) return own->TakeIn(kErrConnectionRefused);
            uint32_t count = RTMessage::kHeaderSize;
            const auto hasRead = [](const NCEvt* event, uint32_t) {
                reinterpret_cast<Newcomer*>(event->refcon)->TakeIn(event->err);
                return 0;
            };
            const MgErr err = NCRead2(own->socket, own->header, &count, kGreetingMs, hasRead, its, kNCReadStandard);
            if (err != kErrInProgress) own->TakeIn(err);
        };
        if (!PostUserProcEvent(greet, refcon, allowed, 0, 0)) return;
        const std::unique_ptr<const Newcomer> own(reinterpret_cast<const Newcomer*>(refcon));
        NCClose(own->socket);
    };
    CheckTCPAccess(BuildTCPAccessList(config->tcpAccess), peer.ip, config->isStrict, isChecked,
                   reinterpret_cast<uint64_t>(client));
}

int32_t HasAccepted(const NCEvt* event, uint32_t listener);
MgErr WaitForHosts(uint32_t listener) {
    for (int32_t failures = 0;;) {
        uint32_t socket = 0;
        NCAddr peer;
        const MgErr err = NCWaitOnListen(listener, -1, HasAccepted, 0, &socket, &peer);
        if (err == kErrInProgress) return kErrNone;
        if (err && ++failures > 2) return err;  // the first failure may report something that happened before
        if (!err) TakeNewcomer(listener, socket, peer);
    }
}
int32_t HasAccepted(const NCEvt* event, uint32_t listener) {
    if (event->err == kErrConnectionClosed || gListener.socket != listener) return 0;
    if (event->err)
        DbgMsg(kDWarn) << "RTTarget: the listener has err " << event->err;
    else
        TakeNewcomer(listener, event->connection, event->peer);
    if (const MgErr err = WaitForHosts(listener)) DbgMsg(kDWarn) << "RTTarget: nobody is let in any more: " << err;
    return 0;
}

}  // namespace

MgErr StartRTTarget(uint64_t context, uint16_t port, uint16_t* inUse) {
    if (gListener.socket) return kErrAddressInUse;
    NCAddr local;
    NCMakeAnyAddr(&local, port);
    uint32_t socket = 0;
    uint16_t its = port;
    if (const MgErr err = NCCreateListenerAgain(&local, &socket, 0, &its)) {
        DbgMsg(kDWarn) << "RTTarget: can't listen on port " << port << ": " << err;
        return err;
    }
    gListener = {context, socket};
    if (inUse) *inUse = its;
    DownloadFolder::RemoveThoseOfTheDead();
    const MgErr err = WaitForHosts(socket);
    if (err) StopRTTarget();
    return err;
}
void StopRTTarget() {
    if (const uint32_t socket = std::exchange(gListener, Listener()).socket) NCClose(socket);
    for (const Held<Connection>& one : Connection::All())
        if (dynamic_cast<const RTConnection*>(one.get())) one->CloseNow(kErrConnectionClosed);
}
bool HasRTHostConnection(uint64_t context) {
    const Held<RTEmbConnection> host = FindHost();
    return host && host->context == context;
}

PathRef FindSentFile(const LinkIdentity& wanted, bool byName) {
    const LoadState* const load = gListener.socket ? LoadState::Outermost() : nullptr;
    const Held<RTEmbConnection> host = load ? FindHost() : Held<RTEmbConnection>();
    if (!host || host->context != wanted.GetContext() || !host->Folder().Holds(load->root)) return {};
    return byName ? host->Folder().FindByName(wanted.GetName()) : host->Folder().FindByPath(wanted);
}
Held<FPServerConnection> FindHostsPanels(uint64_t context) {
    const Held<RTEmbConnection> host = FindHost();
    return host && host->context == context ? host->panels : Held<FPServerConnection>();
}
void ShowPanelToHost(VirtualInstrument& vi) {
    if (const Held<FPServerConnection> panels = FindHostsPanels(ContextOfVI(&vi)))
        FPServerOpenSubVIPanel(*panels, vi, true);
}

// --- The line

RTEmbConnection::RTEmbConnection(const NCAddr& itsPeer, uint64_t itsContext, const RTMessage& greeting)
    : RTConnection(itsPeer, "host", itsContext) {
    QXGuidGenerate(&m_key);
    std::memcpy(&m_start, &greeting.words[10], sizeof m_start);
}
// Tells whether a host comes back after a restart. When a host loses its power, its line stays open and its programs go
// on, as they do when the network fails. When the same machine starts anew, though, nobody is left there who could go
// on with them.
bool RTEmbConnection::WasRestarted(const NCAddr& newcomer, const RTMessage& greeting) const {
    constexpr uint32_t kSilentMs = 12000;  // each end sends something every 10 s
    QXGuidType start;
    std::memcpy(&start, &greeting.words[10], sizeof start);
    return newcomer.ip == peer.ip && !QXGuidEqual(start, m_start) && !QXGuidEqual(start, *QXGuidNull()) &&
           SilenceMs() > kSilentMs;  // several machines may share an address, so the old one must also be silent
}
Held<RTEmbConnection> RTEmbConnection::Make(const NCAddr& peer, uint64_t context, uint32_t socket,
                                            const RTMessage& greeting) {
    const bool isOfOtherEngine = greeting.words[RTMessage::kFirst] != kRunningVersion;
    Held<RTEmbConnection> host = FindHost();
    if (host && !isOfOtherEngine && host->WasRestarted(peer, greeting))
        std::exchange(host, {})->CloseNow(kErrConnectionClosed);
    auto made = Held<RTEmbConnection>::Adopt(new (std::nothrow) RTEmbConnection(peer, context, greeting));
    if (!made || made->Register()) {
        NCClose(socket);
        return {};
    }
    NCSetOption(socket, kNCOptionNoDelay, 1);
    made->Open(socket);
    made->SetGreeted();
    RTMessage answer(kOpAnswer, GetOwnPlatform().GetCode());
    std::memcpy(&answer.words[10], &made->m_key, sizeof made->m_key);
    const MgErr verdict = isOfOtherEngine ? kErrOtherEngine : host ? kErrDebuggedAlready : MgErr{kErrNone};
    answer.words[RTMessage::kError] = static_cast<uint32_t>(verdict);
    made->Answer(greeting, std::move(answer));
    if (verdict) {
        made->Close();
        return {};
    }
    DbgMsg(kDPrintf) << "RTTarget: a host has come";
    made->KeepAlive();
    made->ReadOn();
    return made;
}
bool RTEmbConnection::HasKey(const uint32_t* words) const {
    return !std::memcmp(words, &m_key, sizeof m_key);
}

uint32_t RTEmbConnection::MostData(uint32_t opCode) const {
    constexpr uint32_t kSmall = 0x100000;
    return opCode == kOpItem || opCode == kOpOpenVI ? uint32_t{INT32_MAX} : kSmall * 64;
}

// Ends all programs of a host that has gone, and removes its files.
void RTEmbConnection::CloseSelf(MgErr) {
    SetProfilingState(context, false, false);
    DisconnectAllStatechartSessions();
    if (const Held<FPServerConnection> its = std::exchange(panels, Held<FPServerConnection>()))
        its->CloseNow(kErrConnectionClosed);
    UnloadAll();
}
void RTEmbConnection::UnloadAll() {
    for (const auto& [path, refnum] : std::exchange(m_opened, {})) VIRefRelease(refnum);
    std::vector<VirtualInstrument*> all;
    for (TestSetIterator vis(context); VirtualInstrument* const vi = vis.Next();)
        if (m_folder.Holds(vi->GetMasterVI()->Identity())) all.push_back(vi);
    if (!all.empty() && !CloseAnyway(all)) DbgMsg(kDWarn) << "RTTarget: programs of the host don't end";
}
// Ends the programs that use a file which has a newer form. kErrNotInThisState: they don't end.
MgErr RTEmbConnection::UnloadUsersOf(const PathRef& file) {
    std::vector<VirtualInstrument*> users;
    for (TestSetIterator vis(context); VirtualInstrument* const vi = vis.Next();)
        if (UsesFile(*vi, file)) users.push_back(vi);
    const bool haveEnded = users.empty() || CloseAnyway(users);
    std::erase_if(m_opened, [](const auto& one) {
        const Held<VIRef> ref = ResolveVIRef(one.second);
        const bool hasGone = !ref || !ref->VI();
        if (hasGone) VIRefRelease(one.second);
        return hasGone;
    });
    return haveEnded ? MgErr{kErrNone} : kErrNotInThisState;
}

void RTEmbConnection::TakeItem(const RTMessage& message) {
    const uint32_t index = message.words[RTMessage::kFirst];
    // After an error nothing is opened. To wait for a program that doesn't end takes long, so that is done once.
    if (index >= m_offered.size() || m_downloadError) return;
    const DownloadItem item = std::move(m_offered[index]);  // each file comes once
    const PathRef path = m_folder.Locate(item.path);
    MgErr err = path.IsAPath() && path.Exists() ? UnloadUsersOf(path) : MgErr{kErrNone};
    if (!err) err = m_folder.Store(item, message.data);
    if (err) m_downloadError = err;
}

RTMessage RTEmbConnection::OpenVI(const std::vector<uint8_t>& data) {
    const auto end = std::ranges::find(data, 0);
    const std::string name(data.begin(), end);
    RTMessage answer(kOpAnswer);
    MgErr err = std::exchange(m_downloadError, kErrNone);
    const AutoPath path(m_folder.Locate(name));
    const Held<AppRefCore> application = ApplicationOf(context);
    if (!panels) err = kErrNotConnected;
    if (!err && (!path || !application)) err = kErrNotFound;
    OpenRequest request;
    if (!err && !m_opened.count(name)) {
        request.open = kOpenTrusted | kOpenNoDialogsAtAll | kOpenNoProgress | kOpenAnyKind;
        err = application->OpenVIRefByPath(path, request);
        if (!err) m_opened[name] = request.ref->refnum;
    }
    answer.words[RTMessage::kError] = static_cast<uint32_t>(err);
    if (err) {
        m_log.push_back({DownloadLogKind::kError, err, TimeInSecs(), request.errorText});
        return answer;
    }
    const Held<VIRef> opened = ResolveVIRef(m_opened[name]);
    if (end != data.end() && opened && opened->VI() && opened->VI()->GetExecState() == kVIIsIdle)
        FPApplyOperateData(*opened->VI(), std::to_address(end + 1), size_t(data.end() - end) - 1, true);
    ReconnectStatechartSessions(context);
    constexpr size_t kRoom = 1024;
    HandleOutputBuf buffer(kRoom);
    BinDataWriter out(&buffer, GetSwappingEndianizer());
    for (TestSetIterator vis(context); VirtualInstrument* const vi = vis.Next();) {
        if (!m_folder.Holds(vi->GetMasterVI()->Identity()) || vi->IsClone()) continue;
        if (!vi->GetExecState())
            m_log.push_back({DownloadLogKind::kWarning, kErrNone, TimeInSecs(), GetVIDisplayName(vi) + " is broken"});
        out.Write(ShareVI(*vi, panels->Channel()));
        out.Write(vi->GetExecState());
        out.WriteLStrString(vi->Identity().GetDisplayString());
    }
    if (const UHandle bytes = buffer.ReleaseHandle(false))
        answer.data.assign(*bytes, *bytes + buffer.Count());
    else
        answer.words[RTMessage::kError] = kErrNoMemory;
    return answer;
}

MgErr RTEmbConnection::Command(VirtualInstrument* vi, uint32_t command) {
    if (!vi) return kErrVINotInMemory;
    TargetExecBehavior& machine = ExecBehaviorOf(*vi);
    const DataSpace* const space = vi->Execution().DataBlock();
    switch (command) {
        case kRTRun:
            return machine.RunVI(*vi, false);
        case kRTRunContinuously:
            return machine.RunVIContinuously(*vi);
        case kRTAbort:
            return machine.AbortVI(*vi, false);
        case kRTResume:
            return machine.Resume(*vi);
        case kRTRetry:
            return machine.Retry(*vi);
        case kRTSignalActivity:
            if (space) SignalFPActivity(space->Header());
            return kErrNone;
        default:
            return kErrNotSupported;
    }
}

RTMessage RTEmbConnection::ShareDebugger(const RTMessage& question) {
    RTMessage answer(kOpAnswer);
    VirtualInstrument* const vi = FindVIOfRemoteObj(question.words[RTMessage::kVI], context);
    const std::shared_ptr<VIDebugger> debugger = GetVIDebugger(vi);
    if (!debugger || !panels) {
        answer.words[RTMessage::kError] = vi ? uint32_t{kErrNotSupported} : uint32_t{kErrVINotInMemory};
        return answer;
    }
    bool isOther = false;
    if (!question.data.empty()) debugger->state.Unflatten(question.data.data(), question.data.size(), true, &isOther);
    debugger->AddObserver(&panels->Channel());
    answer.words[RTMessage::kFirst] = debugger->Id();
    answer.data = FlatDebuggerState(*debugger);
    return answer;
}

void RTEmbConnection::CommandAction(const RTMessage& message) {
    RTMessage answer(kOpAnswer);
    switch (message.OpCode()) {
        case kOpOfferItems:
            m_offered.clear();
            m_downloadError = kErrNone;
            if (!ReadOffer(message.data, &m_offered)) {
                m_offered.clear();
                answer.words[RTMessage::kError] = kErrBadArg;
            }
            for (const DownloadItem& item : m_offered) answer.data.push_back(!m_folder.Has(item));
            break;
        case kOpItem:
            return TakeItem(message);
        case kOpOpenVI:
            answer = OpenVI(message.data);
            break;
        case kOpCommand:
            answer.words[RTMessage::kError] = static_cast<uint32_t>(
                Command(FindVIOfRemoteObj(message.words[RTMessage::kVI], context), message.words[RTMessage::kFirst]));
            break;
        case kOpDebugger:
            answer = ShareDebugger(message);
            break;
        case kOpResetAll:
            UnloadAll();
            break;
        case kStatechartFire:
        case kStatechartConnect:
        case kStatechartDisconnect:
            if (const VirtualInstrument* const vi = FindVIOfRemoteObj(message.words[RTMessage::kVI], context))
                HandleStatechartRTOp(vi->Identity(), {message.data.begin(), message.data.end()}, message.OpCode());
            else
                answer.words[RTMessage::kError] = kErrVINotInMemory;
            break;
        case kOpTurnProfileOn:
            answer.words[RTMessage::kError] =
                static_cast<uint32_t>(SetProfilingState(context, true, message.words[RTMessage::kFirst]));
            break;
        case kOpTurnProfileOff:
            SetProfilingState(context, false, false);
            break;
        case kOpHQXReqProfileData:
            answer.words[RTMessage::kOpCode] = kOpRQXRetProfileData;
            answer.words[RTMessage::kError] = static_cast<uint32_t>(GatherSnapshotData(context, &answer.data));
            break;
        case kOpRequestLog:
            answer.data = WriteDownloadLog(std::exchange(m_log, {}));
            break;
        case kOpSendDebugPrinting:
            gDebugSwitches.debugging = message.words[RTMessage::kFirst] != 0;
            break;
        case kOpMemoryFigures: {
            uint64_t total = 0, available = 0;
            answer.words[RTMessage::kError] = static_cast<uint32_t>(GetLinuxMemoryInfo(&total, &available));
            answer.words[RTMessage::kFirst] = static_cast<uint32_t>(available / 1024);
            answer.words[RTMessage::kSecond] = static_cast<uint32_t>(total / 1024);
            break;
        }
        default:
            DbgMsg(kDWarnInternal) << "RTTarget: unknown op code " << message.OpCode();
            answer.words[RTMessage::kError] = kErrNotSupported;
            break;
    }
    Answer(message, std::move(answer));
}
