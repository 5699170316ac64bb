#include "protocols/TSListener.h"

#include <algorithm>
#include <cstdio>
#include <map>
#include <mutex>

#include "archives/DefaultPaths.h"
#include "context/Above.h"
#include "context/ContextConfig.h"
#include "context/ContextService.h"
#include "mgcore/ConfigManager.h"
#include "mgcore/DebugStream.h"
#include "mgcore/ResourceManager.h"
#include "mgcore/ServiceRegistry.h"
#include "mgcore/StringUtils.h"
#include "network/connect.h"
#include "network/svcloc_interface.h"
#include "protocols/ProxyApp.h"
#include "protocols/RemoteDebugging.h"
#include "protocols/TSConnection.h"
#include "server/AccessLists.h"
#include "server/SerialRequests.h"
#include "windows/MainLoop.h"
#include "windows/PostWork.h"

namespace {

struct Listener {
    uint32_t socket = 0;  // 0: the server doesn't listen
    uint16_t port = 0;
    MgErr lastError = kErrNone;
    TCPAccessList access;
    bool isStrict = true;
};
struct Listeners {
    std::mutex mutex;
    std::map<uint64_t, Listener> all;  // by context
    bool takesClients = false;
};
Listeners& TheListeners() {
    static Listeners& listeners = *new Listeners;
    return listeners;
}
Listener Get(uint64_t context) {
    Listeners& its = TheListeners();
    const std::lock_guard lock(its.mutex);
    const auto found = its.all.find(context);
    return found == its.all.end() ? Listener() : found->second;
}

void Notify(uint64_t context, ContextNews news) {
    PostWork([context, news] { NotifyContext(context, news, nullptr); });
}

// A client that isn't checked yet. Looking up its name goes on without the listener.
struct Newcomer {
    uint64_t context;
    uint32_t listener, socket;
    NCAddr peer;

    void Trace(const char* what, const std::string& name) const {
        const uint32_t ip = peer.ip;
        TSTraceLine(TSLogLevel::kServerImportant, "New incoming connection", "%s client=\"%s\" (%u.%u.%u.%u)", what,
                    name.c_str(), ip >> 24, ip >> 16 & 0xFF, ip >> 8 & 0xFF, ip & 0xFF);
    }
    void Refuse(MgErr err) const {
        char what[64];
        std::snprintf(what, sizeof what, "CONNECTION FAILED; err=%d;", err);
        Trace(what, "");
        NCClose(socket);
    }
};

void IsChecked(bool allowed, ConstPStr text, uint64_t refcon) {
    const std::unique_ptr<Newcomer> client(reinterpret_cast<Newcomer*>(refcon));
    if (!allowed) {
        client->Refuse(kErrForbidden);
        return Notify(client->context, kServerRefused);
    }
    std::string name = text ? PStrToStdString(text) : std::string();
    for (char& c : name)
        if (static_cast<uint8_t>(c) < ' ' || c == '"') c = '?';  // the name goes into logs
    // The server was restarted meanwhile: the client was checked by settings that no longer hold.
    if (Get(client->context).socket != client->listener) return client->Refuse(kErrConnectionClosed);
    const Held<ServerConnection> connection =
        ServerConnection::Make(client->context, client->peer, name, client->socket);
    if (!connection) {
        DbgMsg(kDWarn) << "TSNewServerConnHelper: Out of memory";
        return client->Trace("CONNECTION FAILED; err=2;", name);
    }
    client->Trace("CONNECTION ACCEPTED;", name);
    connection->ReadOn();
}
void TSNewServerConnHelper(uint64_t context, uint32_t listener, uint32_t socket, const NCAddr& peer) {
    const Listener its = Get(context);
    const auto client = reinterpret_cast<uint64_t>(new Newcomer{context, listener, socket, peer});
    CheckTCPPeer(its.access, peer.ip, its.isStrict, IsChecked, client);
}

int32_t TSListenCallback(const NCEvt* event, uint32_t listener);

// Accepts clients until none waits any more: then TSListenCallback continues, and this answers 0.
MgErr TakeClients(uint64_t context, uint32_t listener) {
    for (int32_t failures = 0;;) {
        uint32_t socket = 0;
        NCAddr peer;
        const MgErr err = NCWaitOnListen(listener, -1, TSListenCallback, context, &socket, &peer);
        if (err == kErrInProgress) return kErrNone;
        // The first failure may report something that happened before: go on waiting for clients.
        if (err && ++failures > 2) return err;
        if (!err) TSNewServerConnHelper(context, listener, socket, peer);
    }
}
int32_t TSListenCallback(const NCEvt* event, uint32_t listener) {
    const uint64_t context = event->refcon;
    if (event->what != kNCAccepted) {
        DbgMsg(kDWarn) << "TSListenCallback: unexpected event " << event->what;
        return 1;
    }
    if (event->err == kErrConnectionClosed) return 0;
    // After an error, such as too many connections, the remaining clients wait for better times.
    if (event->err)
        DbgMsg(kDWarn) << "TCP VI Server listener has err " << event->err << ".";
    else
        TSNewServerConnHelper(context, listener, event->connection, event->peer);
    if (const MgErr err = TakeClients(context, listener); err && Get(context).socket == listener)
        DbgMsg(kDWarn) << "Unexpected error " << err << " from NCWaitOnListen";
    Notify(context, kServerChanged);
    return 0;
}

void SwitchOff(uint64_t context, const Listener& was) {
    TSTraceLine(TSLogLevel::kServerImportant, "Setting server status", "Turning off server. port=%d", was.port);
    {
        Listeners& its = TheListeners();
        const std::lock_guard lock(its.mutex);
        its.all.erase(context);
    }
    NCClose(was.socket);
    TSCloseAllServerConns(context);
    SvcLocUtil_RemoveService(kThisMachine, GetContextConfig(context)->GetServiceName(), SvcLocUtil_GetTimeout(),
                             nullptr, 0, true, nullptr);
    SetListenerPort(context, 0);
}
MgErr SwitchOn(uint64_t context) {
    const std::shared_ptr<const ContextConfig> config = GetContextConfig(context);
    NCAddr local;
    NCMakeAnyAddr(&local, static_cast<uint16_t>(config->tcpPort));
    Listener made;
    made.access = BuildTCPAccessList(config->tcpAccess);
    made.isStrict = config->isStrict;
    made.lastError = NCCreateListenerAgain(&local, &made.socket, 1, &made.port);
    const auto store = [&] {
        Listeners& its = TheListeners();
        const std::lock_guard lock(its.mutex);
        its.all[context] = made;
    };
    store();
    if (!made.lastError) made.lastError = TakeClients(context, made.socket);
    if (made.lastError) {
        DbgMsg(kDWarn) << "TSSetServerStatus: Failed to Created Listener on Port " << config->tcpPort;
        if (made.socket) NCClose(std::exchange(made.socket, 0u));
        made.port = static_cast<uint16_t>(config->tcpPort);
        store();
    } else {
        DbgMsg(kDPrintf) << "TSSetServerStatus: Listener Created on Port " << made.port;
        SvcLocUtil_RegisterService(kThisMachine, config->GetServiceName(), made.port, SvcLocUtil_GetTimeout(), nullptr,
                                   0, nullptr);
        SetListenerPort(context, made.port);
    }
    TSTraceLine(TSLogLevel::kServerImportant, "Setting server status", "Turning on server. err=%d, port=%d",
                made.lastError, made.port);
    return made.lastError;
}

}  // namespace

MgErr TSSetServerStatus(uint64_t context, bool on) {
    if (!QXContext::Find(context)) return kErrBadArg;
    const Listener its = Get(context);
    MgErr err = kErrNone;
    if (its.socket && !on) SwitchOff(context, its);
    if (!its.socket && on) err = SwitchOn(context);
    NotifyContext(context, kServerChanged, nullptr);
    return err;
}
MgErr RestartTCPServer(uint64_t context) {
    if (!context) return kErrBadArg;
    if (!Get(context).socket) return kErrNone;
    const MgErr err = TSSetServerStatus(context, false);
    const MgErr on = TSSetServerStatus(context, true);
    return err ? err : on;
}
void ShutDownTCPServer(uint64_t context) {
    if (context) {
        if (Get(context).socket) TSSetServerStatus(context, false);
    } else {
        for (const QXContext* const one : std::vector<QXContext*>(QXContext::All()))
            ShutDownTCPServer(one->GetNumber());
    }
    TSCloseAllServerConns(context);
}

bool GetTCPServerStatus(uint64_t context, std::string* text) {
    enum Text : int32_t { kList = 30060, kListens = 1, kFailed, kIsOff };
    const Listener its = Get(context);
    if (text) {
        const bool hasFailed = !its.socket && its.lastError;
        *text = GetAppIndString(kList, its.socket ? kListens : hasFailed ? kFailed : kIsOff);
        const size_t at = text->find("%d");
        if (at != std::string::npos) text->replace(at, 2, std::to_string(its.socket ? its.port : its.lastError));
    }
    return its.socket != 0;
}

void TSCloseAllServerConns(uint64_t context) {
    for (const Held<Connection>& one : Connection::All()) {
        const auto* const server = dynamic_cast<const ServerConnection*>(one.get());
        if (server && (!context || server->context == context)) one->Close();
    }
}
size_t CountTSConnections() {
    const std::vector<Held<Connection>> all = Connection::All();
    return static_cast<size_t>(std::count_if(all.begin(), all.end(),
                                             [](const auto& one) { return dynamic_cast<const ConnInfo*>(one.get()); }));
}

void CloseServerOf(uint64_t context) {
    if (Get(context).socket) ShutDownTCPServer(context);
    StopRemoteDebugServer(context);
}

bool TakesTSClients() {
    Listeners& its = TheListeners();
    const std::lock_guard lock(its.mutex);
    return its.takesClients;
}
void TakeTSClients(bool on) {
    Listeners& its = TheListeners();
    const std::lock_guard lock(its.mutex);
    its.takesClients = on;
}

namespace {

void ReadLogSettings() {
    int32_t diagnoses = 0, logs = 0;
    CfgGetDefault(FourCC("Bool"), "server.tcp.diagnostics", &diagnoses);
    CfgGetDefault(FourCC("Bool"), "server.tcp.log", &logs);
    AutoPath file;
    if (CfgGetDefault(FourCC("Pthp"), "server.tcp.logFile", file.Var()) || !FIsAbsPath(file)) {
        const AutoPath folder(PathRef{PathRef::kAbsolute});
        GetAppFolder(kDefaultDataFolder, folder);
        PathRef(folder).Append("serverlog.txt").CopyToPath(file.Var());
    }
    SetTSDiagnoses(diagnoses);
    SetTSLogPath(PathRef(file), "Starting server");
    if (diagnoses || logs) SwitchTSLogFile(true, "Starting server");
}

void StartListening(uint64_t context) {
    if (const MgErr err = TSSetServerStatus(context, true))
        std::fprintf(stderr, "No other machine can reach this application, as it can't listen on port %d (error %d).\n",
                     GetContextConfig(context)->tcpPort, err);
}

class TCPServer_Service final : public RefcountedServiceObject_T<TCPServer_Service> {
    const char* GetName() const override { return "TCPServer"; }
    void GetDependencies(IServiceDependencyList& list) override {
        list.Add(GetMainLoopService());
        list.Add(GetConnectionManagerService());
    }
    MgErr Initialize() override {
        ReadLogSettings();
        for (const QXContext* const one : std::vector<QXContext*>(QXContext::All()))
            if (GetContextConfig(one->GetNumber())->tcpEnabled) StartListening(one->GetNumber());
        // The server starts when the application has started.
        return PostWork([] {
            DbgMsg(kDPrintf) << "Enable Incoming VI Server TCP Connections";
            TakeTSClients(true);
        });
    }
    MgErr Uninitialize() override {
        TakeTSClients(false);
        ShutDownTCPServer(0);
        for (const Held<Connection>& one : Connection::All())
            if (dynamic_cast<const ConnInfo*>(one.get())) one->Close(kErrConnectionClosed);
        ForgetRemoteApps();
        DeliverWhatIsPosted();
        ReportLeftRequests();
        return SwitchTSLogFile(false, "Stopping server");
    }
};

}  // namespace

IServiceObject* GetTCPServerService() {
    return TCPServer_Service::Instance();
}
