/*
 * Runs one debug server for each application context and tells a connected debugger what programs
 * do. Starting a server puts its globals in a map by context, opens a listener and registers a
 * service name; each accepted socket passes the access check and then becomes a connection on the
 * thread that runs posted work. Those steps may finish after the server has stopped or been
 * replaced, so they look the server up again and compare listeners. When a debugger leaves, the
 * user is asked whether halted VIs go on. The later functions report panels, file dialogs, clones
 * and newly opened VIs to the debugger that has them.
 */
#include "protocols/RemoteDebugging.h"

#include <algorithm>
#include <map>

#include "context/Above.h"
#include "context/ContextConfig.h"
#include "context/ContextParts.h"
#include "context/ExecBehaviors.h"
#include "debugger/VIDebugger.h"
#include "dialogs/Above.h"
#include "dialogs/Alerts.h"
#include "dialogs/Dialogs.h"
#include "execsys/DSHeader.h"
#include "execsys/QueueElement.h"
#include "heapobjs/OHExtension.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MGAppInterface.h"
#include "mgcore/ProcessLocations.h"
#include "mgcore/ResourceManager.h"
#include "mgcore/StringUtils.h"
#include "mgcore/VersionText.h"
#include "network/connect.h"
#include "network/svcloc_interface.h"
#include "panel/Above.h"
#include "protocols/DebuggedVIs.h"
#include "protocols/FPObserver.h"
#include "protocols/PanelService.h"
#include "protocols/ServedVIs.h"
#include "qxrt/Files.h"
#include "qxrt/References.h"
#include "server/Above.h"
#include "server/AccessLists.h"
#include "tdcore/QXData.h"
#include "vi/VISet.h"
#include "windows/PostWork.h"
#include "windows/Windows.h"

namespace {

constexpr uint32_t kLocatorTimeoutMs = 10000;

struct RDProtocolGlobals final : ProtocolGlobals {
    explicit RDProtocolGlobals(uint64_t its) { context = its; }
    // 0 means that nothing listens; StartRemoteDebugServer takes such a server for a failed one
    // and replaces it.
    uint32_t listener = 0;
    uint16_t port = 0;
    uint32_t accepted = 0;
    // Kept because the service must be removed under the same name as it was registered.
    std::string serviceName;
    bool isRegistered = false;
};
using Server = std::shared_ptr<RDProtocolGlobals>;

// Never destroyed, so code that runs while the process exits can still look servers up.
std::map<uint64_t, Server>& All() {  // by context
    static auto& all = *new std::map<uint64_t, Server>;
    return all;
}
// The shared pointer keeps the globals alive for the caller even if StopRemoteDebugServer erases
// the entry meanwhile.
Server Find(uint64_t context) {
    const auto found = All().find(context);
    return found == All().end() ? nullptr : found->second;
}

// New connections.

struct Newcomer {
    uint64_t context;
    // The listener tells this server from one started later for the same context.
    uint32_t listener, socket;
    NCAddr peer;
    std::string name;
};

// Runs as posted work, some time after the socket was accepted. If the server has stopped or has
// another listener by then, the socket belongs to nobody and is closed.
void NewRDServerConnection(const Newcomer& its) {
    const Server server = Find(its.context);
    if (!server || server->listener != its.listener) {
        NCClose(its.socket);
        return;
    }
    const Held<FPServerConnection> made = FPServerConnection::Make(*server, its.peer, its.name, its.socket, true);
    if (!made) {
        DbgMsg(kDWarn) << "NewRDServerConnection: Out of memory";
        return;
    }
    // Make gets the globals by reference only; this share keeps them alive as long as the
    // connection, even after the server has left the map.
    made->keptGlobals = server;
    // Refused and outdated sockets don't get this far, so they aren't counted.
    server->accepted++;
    DbgMsg(kDPrintf) << "Remote debug server: new connection from " << its.name.c_str();
    made->ReadOn();
}
// Takes over the Newcomer that the access check carried as a number, and frees it on return. It
// must therefore run just once for each check, and the posted work gets a copy.
void IsChecked(bool allowed, ConstPStr name, uint64_t refcon) {  // called on any thread
    const std::unique_ptr<Newcomer> its(reinterpret_cast<Newcomer*>(refcon));
    if (name) its->name = PStrToStdString(name);
    // A refused socket is closed without posting anything; an allowed one is closed only if the
    // work can't be posted. Otherwise NewRDServerConnection takes care of it.
    if (!allowed || PostWork([newcomer = *its] { NewRDServerConnection(newcomer); })) NCClose(its->socket);
}

// Declared early because the two functions call each other: TakeDebuggers names HasArrived as its
// callback, and HasArrived goes back to TakeDebuggers for those who wait.
int32_t HasArrived(const NCEvt* event, uint32_t listener);
// Accepts debuggers until none waits any more: then HasArrived continues, and this answers 0.
MgErr TakeDebuggers(uint64_t context, uint32_t listener) {
    // Failures are counted over the whole loop and not reset by a success: the first and second
    // are retried, the third ends the loop with its error.
    for (int32_t failures = 0;;) {
        Newcomer next{context, listener, 0, {}, {}};
        // The context travels as the refcon, from which HasArrived reads it again.
        const MgErr err = NCWaitOnListen(listener, -1, HasArrived, context, &next.socket, &next.peer);
        if (err == kErrInProgress) return kErrNone;
        if (err && ++failures > 2) return err;  // the first failure may report something that happened before
        if (err) continue;
        // Read anew for each debugger, so a change of the access list counts from the next one on.
        const auto config = GetContextConfig(context);
        // The check gets a copy on the heap, since its answer may come when this turn of the loop
        // is over. IsChecked frees it.
        CheckTCPPeer(BuildTCPAccessList(config->debugAccess), next.peer.ip, config->isStrict, IsChecked,
                     reinterpret_cast<uint64_t>(new Newcomer(next)));
    }
}
int32_t HasArrived(const NCEvt* event, uint32_t listener) {
    const uint64_t context = event->refcon;
    const Server server = Find(context);
    if (event->what != kNCAccepted) {
        DbgMsg(kDWarn) << "RDProtocol ListenCallBack: unexpected event " << event->what;
        return 1;
    }
    // An event may still come for a listener that was closed or replaced, so finding a server for
    // the context isn't enough.
    const bool isListening = server && server->listener == listener;
    if (event->err) {  // for example too many open files: others wait until some are free
        if (!isListening || event->err == kErrConnectionClosed) return 0;
        DbgMsg(kDWarn) << "RDProtocol listener has err " << event->err;
        // The listener itself still stands, so waiting is set up again; without this no later
        // debugger would be taken.
        return static_cast<int32_t>(TakeDebuggers(context, listener));
    }
    if (!isListening) {
        NCClose(event->connection);
        return 0;
    }
    const auto config = GetContextConfig(context);
    CheckTCPPeer(BuildTCPAccessList(config->debugAccess), event->peer.ip, config->isStrict, IsChecked,
                 reinterpret_cast<uint64_t>(new Newcomer{context, listener, event->connection, event->peer, {}}));
    // The event brought one socket. Others may wait already, and the loop also arranges for the
    // next callback.
    return static_cast<int32_t>(TakeDebuggers(context, listener));
}

// The listener reports its port in server.port, which must be known before the service is
// registered. A negative answer from the locator isn't an error here: the server listens all the
// same, and isRegistered stays false so that nothing is removed later.
MgErr Listen(RDProtocolGlobals& server) {
    NCAddr local;
    NCMakeAnyAddr(&local, 0);
    if (const MgErr err = NCCreateListener2(&local, &server.listener, 0, &server.port)) return err;
    const int32_t pending = SvcLocUtil_RegisterService(kThisMachine, server.serviceName, server.port, kLocatorTimeoutMs,
                                                       nullptr, 0, nullptr);
    server.isRegistered = pending >= 0;
    return TakeDebuggers(server.context, server.listener);
}
// May be called repeatedly. The listener is set to 0 before it is closed, so an event that comes
// during the closing no longer matches and HasArrived drops it.
void StopListening(RDProtocolGlobals& server) {
    if (server.listener) NCClose(std::exchange(server.listener, 0u));
    server.port = 0;
    if (std::exchange(server.isRegistered, false))
        SvcLocUtil_RemoveService(kThisMachine, server.serviceName, kLocatorTimeoutMs, nullptr, 0, true, nullptr);
}

// The question for the user when the debugger has gone: programs may be left standing still, and nobody here sees
// where.

ObjectHeap* gContinueDialog;

bool AnyStandsStill(uint64_t context) {
    for (TestSetIterator all(context); const VirtualInstrument* const vi = all.Next();)
        if (StandsStill(*vi)) return true;
    return false;
}
int32_t HandleEvent(WEvent* event, ObjectHeap* dialog, void*) {
    enum Item : int32_t { kContinue = 1, kLeave };
    // 0 stands for events that concern no item; it matches neither button.
    const int32_t item = ItemHasChanged(*event) ? ItemEventOf(*event).item : 0;
    if (item == kContinue) DlgQuit(dialog, 1);
    if (item == kLeave || event->what == weDlgCancel) DlgQuit(dialog, 0);
    return 0;
}
void AskToContinue(uint64_t context) {
    constexpr uint32_t kDialog = 7631;
    // Time has passed since the debugger left: another may have come, or the VIs may run again.
    // One dialog at a time serves all contexts.
    if (gContinueDialog || GetDebugConnectionOfContext(context) || !AnyStandsStill(context)) return;
    // Stored before the loop starts, so that DebuggerHasCome can end the dialog from within it. If
    // loading fails this stays null and a later question is possible.
    ObjectHeap* const dialog = gContinueDialog = LoadEngineDialog(kDialog, HandleEvent, nullptr);
    if (!dialog) return;
    const bool goesOn = DlgBoxLoop(dialog) == 1;
    // Cleared before unloading, or DebuggerHasCome could address a dialog that is gone.
    gContinueDialog = nullptr;
    DlgUnload(dialog);
    if (goesOn) ContinuePausedVIs(context);
}

}  // namespace

// The name by which debuggers list what they find: "Zuldan/Qarnix/Built Application/22.0/RemoteDebug/program - system -
// context". The program is the process's own file, which tells hosts of the engine apart.
std::string GetRemoteDebugServiceName(const QXContext& context) {
    // Keeps the top byte only: 0x22108000 would become 0x22000000.
    constexpr uint32_t kYearsFirst = kRunningVersion & 0xFF000000;
    const AutoPath file{PathRef()};
    // If the path can't be found, the program's part of the name stays empty and the rest is built
    // as usual.
    const std::string program = FAppExePath(file) ? "" : PathRef(file).ElementName();
    std::string name =
        "Zuldan/Qarnix/Built Application/" + VersionToString(kYearsFirst, kVersionMinor) + "/RemoteDebug/" + program;
    const CompNode::Ptr& node = context.Parts().node;
    if (node && node->GetSystem() && !node->GetSystem()->GetName().empty())
        name += " - " + node->GetSystem()->GetName();
    const std::string& its = context.GetName();
    // Takes what follows the last slash: "Project/Target" gives "Target". Without a slash rfind
    // answers npos, and npos + 1 wraps to 0, which takes the whole name.
    if (!its.empty() && its != "Main Application Instance") name += " - " + its.substr(its.rfind('/') + 1);
    return name;
}

MgErr StartRemoteDebugServer(uint64_t context, bool force) {
    constexpr int32_t kTexts = 5501;
    const QXContext* const its = QXContext::Find(context);
    if (!its) return kErrNoContext;
    if (!force && !ContextSupportsTracing(context)) return kErrNoSuchProtocol;
    // Starting twice is harmless: a server that still has its listener is kept with its
    // connections.
    if (const Server server = Find(context); server && server->listener) return kErrNone;
    StopRemoteDebugServer(context);  // removes a server whose listener has failed
    const auto server = std::make_shared<RDProtocolGlobals>(context);
    server->serviceName = GetRemoteDebugServiceName(*its);
    // Must come before Listen, because HasArrived and NewRDServerConnection find the server
    // through the map.
    All()[context] = server;
    MgErr err = server->Init();
    if (!err) err = Listen(*server);
    if (!err) return kErrNone;
    StopRemoteDebugServer(context);
    // Switches the setting off in a copy of the configuration, so that StartDebugServerIfEnabled
    // doesn't repeat the failure.
    ContextConfig config = *GetContextConfig(context);
    config.debugServerEnabled = false;
    SetContextConfig(context, std::move(config));
    OneButtonAlertStd(GetAppIndString(kTexts, 1), {}, {});
    return err;
}
// The listener goes first, so no debugger can arrive while the present one is closed. The local
// pointer keeps the globals alive for the last step, after the map has let go of them.
void StopRemoteDebugServer(uint64_t context) {
    const Server server = Find(context);
    if (!server) return;
    StopListening(*server);
    if (const Held<FPServerConnection> connection = GetDebugConnectionOfContext(context)) connection->Close(42);
    All().erase(context);
    CleanUPFPPConnections(*server);
}
uint16_t GetRemoteDebugPort(uint64_t context) {
    const Server server = Find(context);
    return server ? server->port : uint16_t{0};
}
uint32_t CountDebuggers(uint64_t context) {
    const Server server = Find(context);
    return server ? server->accepted : 0;
}
// Only the setting is tested now. The start is posted and not forced, so a context that doesn't
// support tracing is still refused then.
void StartDebugServerIfEnabled(uint64_t context) {
    if (!GetContextConfig(context)->debugServerEnabled) return;
    PostWork([context] { StartRemoteDebugServer(context, false); });
}

// The pointer isn't counted: the viewer's entry holds the connection, so take a Held to keep it
// longer.
FPServerConnection* GetDebugConnectionOfVI(const VirtualInstrument& vi) {
    for (const Viewer& one : ViewersOf(vi))
        if (one.connection->isDebugging) return one.connection.get();
    return nullptr;
}
Held<FPServerConnection> GetDebugConnectionOfContext(uint64_t context) {
    // A debugger counts only once it is greeted; until then the context seems to have none.
    for (const Held<FPServerConnection>& one : AllFPServerConnections())
        if (one->isDebugging && one->IsGreeted() && one->GetAppContext() == context) return one;
    return {};
}

// Ends the question with the answer 0, so halted VIs stay as they are for the debugger to deal
// with.
void DebuggerHasCome(uint64_t) {
    if (gContinueDialog) DlgQuit(gContinueDialog, 0);
}
// The question waits for the user in a loop of its own, so it is posted instead of holding up the
// caller.
void DebuggerHasGone(uint64_t context) {
    PostWork([context] { AskToContinue(context); });
}
void ContinuePausedVIs(uint64_t context) {
    for (TestSetIterator all(context); VirtualInstrument* const vi = all.Next();)
        if (StandsStill(*vi)) ExecBehaviorOf(*vi).ContinueVI(*vi);
}

void PopupSelected(ObjectHeap* panel, int32_t command) {
    constexpr int32_t kEndDebugging = 1192;
    const VirtualInstrument* const vi = HeapGetVI(HeapGetTop(panel));
    FPServerConnection* const connection = vi ? GetDebugConnectionOfVI(*vi) : nullptr;
    if (!connection)
        DbgMsg(kDWarnInternal) << "PopUpSelected: unable to find debug connection for " << DbgStringVI(vi).c_str();
    else if (command == kEndDebugging)
        connection->Close();
    else
        DbgMsg(kDWarnInternal) << "PopupSelected: unrecognized menu item Id = " << command;
}

// What debuggers are told about programs.

void TellDebuggerOfPanel(const VirtualInstrument& vi) {
    FPServerConnection* const connection = GetDebugConnectionOfVI(vi);
    if (connection)
        connection->PostMessage(kFPServerOpenFrontPanel, FPServerVIRefOfVI(*connection, &vi),
                                std::make_shared<FPOpenPanel>());
}
static void TellOfFileDialog(const VirtualInstrument& vi, uint32_t opCode) {
    FPServerConnection* const connection = GetDebugConnectionOfVI(vi);
    if (connection) connection->PostMessage(opCode, FPServerVIRefOfVI(*connection, &vi));
}
// Lives as long as the file dialog: the constructor tells the debugger of its beginning, the
// destructor of its end. The dialog may be shown if no remote viewer watches the callers, or if
// that viewer is a debugger. Without a calling VI it may be shown too, but nobody is told.
FileDialogOfProgram::FileDialogOfProgram(const PostedProcBlock& posted)
    : m_vi(posted.caller ? posted.caller->owner->vi : nullptr) {
    const RemoteFPObserver* const viewer = m_vi ? FindRemoteObserverOfCallers(*m_vi, nullptr) : nullptr;
    m_mayAsk = !viewer || viewer->connection.isDebugging;
    if (m_vi && m_mayAsk) TellOfFileDialog(*m_vi, kFPServerFileDialogBegin);
}
FileDialogOfProgram::~FileDialogOfProgram() {
    // The VI may have gone while the dialog was open, so the pointer is checked before it is used.
    if (m_mayAsk && IsValidVI(m_vi)) TellOfFileDialog(*m_vi, kFPServerFileDialogEnd);
}

namespace {

// What the opener of a VI waits for until the debugger has the VI.
class RDGetVIAsyncRef final : public AsyncRef {
public:
    explicit RDGetVIAsyncRef(uint32_t refnum) : AsyncRef(nullptr), m_refnum(refnum) {}
    const char* GetClassName() const override { return "RDGetVIAsyncRef"; }
    void UserCancel() override {
        // The callback is taken away first, so a second cancel does nothing and the references
        // aren't released twice.
        if (!std::exchange(callback, nullptr)) return;
        VIRefRelease(m_refnum);
        Release();  // for the caller, who no longer waits
    }

private:
    const uint32_t m_refnum;
};
// The connection's side of the wait. It holds the opener's AsyncRef, which thus outlives a cancel,
// and finishes it without an error on completion.
class FPRDGetVIAsyncRef final : public FPAsyncRef {
public:
    explicit FPRDGetVIAsyncRef(Held<AsyncRef> its) : FPAsyncRef(kSubVI, 0), m_waits(std::move(its)) {}
    void Complete() override { m_waits->Finish(kErrNone, {}); }

private:
    const Held<AsyncRef> m_waits;
};

}  // namespace

void TellDebuggerOfClones(uint64_t context) {
    if (All().empty()) return;
    if (const Held<FPServerConnection> connection = GetDebugConnectionOfContext(context))
        FPServerAttachClones(*connection);
}
// kErrNone lets the opener go on at once; this is also the answer without a debugger or when the
// VI can't be sent. kErrInProgress means that *pending is set and will finish later.
MgErr TellDebuggerOfOpenedVI(VirtualInstrument& vi, uint32_t refnum, AsyncRef** pending) {
    const uint64_t context = ContextOfVI(&vi);
    const Held<FPServerConnection> connection = GetDebugConnectionOfContext(context);
    if (!connection) return kErrNone;
    // The debugger has this VI already, so only its clones may be news.
    if (GetDebugConnectionOfVI(vi) || FPServerVIRefOfVI(*connection, &vi)) {
        FPServerAttachClones(*connection);
        return kErrNone;
    }
    // Without pending the caller can't wait; the VI is still sent, but with no request to
    // complete.
    const Held<AsyncRef> waits = pending ? Held<AsyncRef>::Adopt(new RDGetVIAsyncRef(refnum)) : Held<AsyncRef>();
    auto request = waits ? std::make_unique<FPRDGetVIAsyncRef>(waits) : nullptr;
    if (FPServerSendVIForOpenRef(*connection, vi, std::move(request))) return kErrNone;  // the VI runs anyway
    connection->PostMessage(kFPServerDbgSentLastVI, 0);
    if (!waits) return kErrNone;
    // This count belongs to the caller, and UserCancel gives it back. The request has a count of
    // its own.
    waits->AddRef();
    *pending = waits.get();
    return kErrInProgress;
}
