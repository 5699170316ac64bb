#include "protocols/PanelsByName.h"

#include <netinet/in.h>

#include <algorithm>
#include <cstring>

#include "debugger/ErrorTools.h"
#include "mgcore/StringUtils.h"
#include "network/connect.h"
#include "panel/PanelOpening.h"
#include "protocols/PanelConnection.h"
#include "protocols/PanelService.h"
#include "protocols/ViewedPanels.h"
#include "server/WebServer.h"
#include "vicontrols/SubPanel.h"
#include "windows/PostWork.h"

namespace {

// Opens a connection through the web server of the other machine: a request asks it for panels, and after its reply the
// same line carries them.
class Opening {
public:
    static void Begin(FPClientConnection& connection) {
        auto* const its = new Opening(connection);
        uint32_t socket = 0;
        const auto connected = [](const NCEvt* event, uint32_t made) {
            auto* const opening = Of(event);
            opening->m_socket = made;
            opening->HasConnected(event->err);
            return 0;
        };
        const MgErr err = NCConnectLow(nullptr, &connection.peer, connected, reinterpret_cast<uint64_t>(its),
                                       kTimeoutMs, &socket, 0, nullptr, 0);
        if (err == kErrInProgress) return;
        its->m_socket = socket;
        its->HasConnected(err);
    }

private:
    explicit Opening(FPClientConnection& connection) : m_connection(&connection) {}
    static Opening* Of(const NCEvt* event) { return reinterpret_cast<Opening*>(event->refcon); }

    void HasConnected(MgErr err) {
        static constexpr char kRequest[] = "GET /Qarnix.FrontPanelProtocol HTTP/1.0\r\nQXFPREQUEST:TRUE\r\n\r\n";
        if (err) return End(err);
        uint32_t count = sizeof kRequest - 1;
        const auto written = [](const NCEvt* event, uint32_t) { return Of(event)->ReadReply(event->err), 0; };
        err = NCWrite2(m_socket, kRequest, &count, kTimeoutMs, written, reinterpret_cast<uint64_t>(this));
        if (err != kErrInProgress) ReadReply(err);
    }
    void ReadReply(MgErr err) {
        if (err) return End(err);
        for (uint32_t count = sizeof m_line;; count = sizeof m_line) {
            const auto read = [](const NCEvt* event, uint32_t) {
                if (Of(event)->TakeLine(event->done, event->err)) Of(event)->ReadReply(kErrNone);
                return 0;
            };
            err = NCRead2(m_socket, m_line, &count, kTimeoutMs, read, reinterpret_cast<uint64_t>(this), kNCReadCRLF);
            if (err == kErrInProgress || !TakeLine(count, err)) return;
        }
    }
    bool TakeLine(uint32_t size, MgErr err) {  // false: this object has been deleted
        if (err || m_connection->GetState() != Connection::kConnecting)
            return End(err ? err : MgErr{kErrConnectionClosed}), false;
        if (std::exchange(m_isFirst, false)) {
            const FPWebReply reply = ParseWebServerReply(m_line, size);
            if (reply == FPWebReply::kAccepts) return true;
            return End(reply == FPWebReply::kForbids ? kErrForbiddenThere : kErrNoPanelsThere), false;
        }
        if (size != 2 || std::memcmp(m_line, "\r\n", 2))
            return ++m_lines < kMostLines || (End(kErrNoPanelsThere), false);
        m_connection->Connected(std::exchange(m_socket, 0u));
        delete this;
        return false;
    }
    void End(MgErr err) {
        if (m_socket) NCClose(m_socket);
        m_connection->CloseNow(err);
        delete this;
    }

    static constexpr int32_t kTimeoutMs = 600000;
    const Held<FPClientConnection> m_connection;
    uint32_t m_socket = 0;
    static constexpr uint32_t kMostLines = 1000;  // in the reply's header
    uint32_t m_lines = 0;
    bool m_isFirst = true;
    char m_line[1024];
};

// Looks first for panels opened by the same server name: asking the resolver would block all windows.
FPClientVIRec* FindShown(const std::string& viName, const std::string& server, uint16_t port,
                         Held<FPClientConnection>* connection, MgErr* err) {
    const auto find = [&](const auto& isMeant) -> FPClientVIRec* {
        for (const Held<FPClientConnection>& one : AllFPClientConnections()) {
            FPClientVIRec* const record = isMeant(*one) ? one->FindPanel(viName) : nullptr;
            if (!record) continue;
            *connection = one;
            return record;
        }
        return nullptr;
    };
    *err = kErrNone;
    const auto hasName = [&](const FPConnection& its) { return its.peerName == server && its.peer.port == port; };
    if (FPClientVIRec* const record = find(hasName)) return record;
    uint8_t text[256];
    NCAddr address = {};
    int32_t patienceMs = 2000;
    *err = StrToNCAddrInTime(StdStringToPStr(server, text), port, &patienceMs, &address);
    if (*err) return nullptr;
    FPClientVIRec* const record = find([&](const FPConnection& its) { return NCAddrEqual(&its.peer, &address); });
    *err = record ? MgErr{kErrNone} : MgErr{kErrPanelNotShown};
    return record;
}

bool IsOwnWebServer(const NCAddr& address) {
    if (!WebServerIsEnabled() || address.port != GetInUseWebServerPort()) return false;
    NCAddressList** own = nullptr;
    bool isOwn = address.ip == INADDR_LOOPBACK;
    if (!isOwn && !NCStrToIPArray(nullptr, nullptr, &own))
        isOwn = std::count((*own)->ip, (*own)->ip + (*own)->cnt, address.ip) != 0;
    DSDisposeHandle(reinterpret_cast<UHandle>(own));
    return isOwn;
}

// A panel that somebody wants to see. Looking up its server's name may take half a minute; meanwhile it belongs to the
// thread that does so, and afterwards to the event that continues.
struct WantedPanel {
    std::string vi, server;
    uint16_t port;
    bool takesControl;
    Held<AsyncRef> requester;  // or null; becomes null when the panel isn't wanted any more
    KeptObject subPanel;
    PluginInstance* plugin;
    NCAddr address = {};  // the results, set by the thread that looks up the name
    MgErr err = kErrNone;

    void LookUp() {
        uint8_t text[256];
        err = StrToNCAddrWithPort(StdStringToPStr(server, text), port, &address);
    }
};
std::vector<WantedPanel*> gLookedUp;  // whose names are being looked up; used on the UI thread

WantedPanel* FindLookedUp(const std::string& viName, const std::string& server, uint16_t port) {
    for (WantedPanel* const one : gLookedUp)
        if (one->requester && one->vi == viName && one->server == server && one->port == port) return one;
    return nullptr;
}
bool NeedsResolver(const std::string& server) {
    return server.find_first_not_of("0123456789.") != std::string::npos && server != "localhost";
}

MgErr Open(const WantedPanel& wanted) {  // kErrInProgress: the requester is told how it ends
    auto* const subPanel = static_cast<StdSubPanel*>(wanted.subPanel.Get());
    if (wanted.subPanel.Uid() && !subPanel) return kErrSubPanelIsEmpty;
    if (wanted.err) return wanted.err;
    if (!gDebugSwitches.debugging && IsOwnWebServer(wanted.address)) return kErrIsOwnServer;
    Held<FPClientConnection> connection;
    // Each browser window has a panel of its own, so a VI that is shown already needs another connection.
    for (const Held<FPClientConnection>& one : AllFPClientConnections())
        if (NCAddrEqual(&one->peer, &wanted.address) && !(wanted.plugin && one->FindPanel(wanted.vi))) connection = one;
    const bool isNew = !connection;
    if (isNew) {
        MgErr err = kErrNone;
        connection = FPClientConnection::Make(GetFPProtocolGlobals(), wanted.address, wanted.server, &err);
        if (err) return err;
        SendButtonsOfPanels(*connection);
    }
    FPClientVIRec* record = connection->FindPanel(wanted.vi);
    if (record && record->state == FPClientVIRec::kOpen) {
        if (subPanel) return subPanel->Insert(*record->vi);
        OpenFrontPanel(record->vi, true);
        return kErrNone;
    }
    if (!record) {
        record = connection->AddPanel(wanted.vi);
        record->subPanel = wanted.subPanel;
        record->plugin = wanted.plugin;
        if (wanted.plugin) connection->showsOnPages = true;
    } else if (subPanel ? !record->subPanel.Is(subPanel) : record->subPanel.Uid() != 0) {
        return record->subPanel.Uid() ? kErrIsInSubPanel : kErrIsInWindow;  // it is on its way to another place
    }
    record->takesControl |= wanted.takesControl;
    if (wanted.requester) record->waiting.push_back(wanted.requester);
    if (isNew) Opening::Begin(*connection);
    if (connection->IsGreeted()) connection->RequestVIs();
    return kErrInProgress;
}

class FPNewClientAsyncRef final : public MethAsyncRef {
public:
    FPNewClientAsyncRef() : MethAsyncRef(nullptr) {}
    const char* GetClassName() const override { return "FPNewClientAsyncRef"; }
};

}  // namespace

MgErr FPOpenRemotePanel(const std::string& viName, const std::string& server, uint16_t port, bool takesControl,
                        AsyncRef* requester, StdSubPanel* subPanel, PluginInstance* plugin) {
    if (server.empty()) return kErrBadAddress;
    if (viName.empty() || viName.size() > 255) return kErrBadArg;
    auto wanted = std::make_unique<WantedPanel>(
        WantedPanel{viName, server, port, takesControl, Held(requester), KeptObject(subPanel), plugin});
    if (requester && NeedsResolver(server)) {
        const auto lookUp = [](void* argument) {
            auto* const its = static_cast<WantedPanel*>(argument);
            its->LookUp();
            PostWork([its] {
                const std::unique_ptr<const WantedPanel> panel(its);
                std::erase(gLookedUp, panel.get());
                if (!panel->requester) return;
                const MgErr err = Open(*panel);
                if (err != kErrInProgress) panel->requester->Finish(err, {});
            });
        };
        gLookedUp.push_back(wanted.get());
        if (NCLookUpForProgram(lookUp, wanted.get())) {
            (void)wanted.release();
            return kErrInProgress;
        }
        gLookedUp.pop_back();
    }
    wanted->LookUp();
    return Open(*wanted);
}

MgErr FPRequestRemotePanel(const PanelElsewhere& panel, bool takesControl, AsyncRef** pending, StdSubPanel* subPanel) {
    if (!panel.IsValid()) return kErrBadArg;
    const auto made = Held<FPNewClientAsyncRef>::Adopt(new (std::nothrow) FPNewClientAsyncRef);
    if (!made) return kErrNoMemory;
    const MgErr err = FPOpenRemotePanel(panel.vi, panel.server, static_cast<uint16_t>(panel.port), takesControl,
                                        pending ? made.get() : nullptr, subPanel);
    if (err != kErrInProgress || !pending) return err == kErrInProgress ? MgErr{kErrNone} : err;
    made->AddRef();
    *pending = made.get();
    return err;
}

void ClosePanelElsewhere(const PluginInstance& plugin) {
    for (WantedPanel* const one : gLookedUp)
        if (one->plugin == &plugin) one->requester = {};
    for (const Held<FPClientConnection>& connection : AllFPClientConnections()) {
        const auto found = std::ranges::find(connection->shown, &plugin, &FPClientVIRec::plugin);
        if (found != connection->shown.end()) CloseViewedPanel(*connection, **found);
    }
}
MgErr FPCloseRemotePanel(const std::string& viName, const std::string& server, uint16_t port) {
    if (WantedPanel* const wanted = FindLookedUp(viName, server, port)) {
        std::exchange(wanted->requester, {})->Finish(kErrConnectionClosed, {});
        return kErrNone;
    }
    MgErr err = kErrNone;
    Held<FPClientConnection> connection;
    FPClientVIRec* const record = FindShown(viName, server, port, &connection, &err);
    return record ? CloseViewedPanel(*connection, *record) : err;
}
MgErr VSFPClientControlRightAction(const std::string& viName, const std::string& server, uint16_t port, bool takes) {
    if (WantedPanel* const wanted = FindLookedUp(viName, server, port)) {
        wanted->takesControl = takes;
        return kErrNone;
    }
    MgErr err = kErrNone;
    Held<FPClientConnection> connection;
    FPClientVIRec* const record = FindShown(viName, server, port, &connection, &err);
    if (!record) return err == kErrPanelNotShown ? MgErr{kErrBadArg} : err;
    if (!record->vi) {  // the panel is still on its way, and gets or loses control when it has come
        record->takesControl = takes;
        return kErrNone;
    }
    RemoteFPObserver* const viewer = FindRemoteFPObserver(*record->vi, *connection);
    if (viewer && takes) return FPClientRequestControl(*viewer);
    if (viewer) FPClientReleasePanelControl(*viewer, *record->vi);
    return kErrNone;
}
