/*
 * Holds the settings shared by panel connections, and the service that starts and ends them with
 * the application. Initialize reads the settings, and on a target also posts the work that starts
 * listening. Uninitialize stops listening before it closes the connections, so that no new ones
 * come in meanwhile.
 */
#include "protocols/PanelService.h"

#include <cstdio>

#include "context/AppState.h"
#include "context/Bindings.h"
#include "context/ContextService.h"
#include "mgcore/ConfigManager.h"
#include "mgcore/ServiceRegistry.h"
#include "mgcore/Settings.h"
#include "network/connect.h"
#include "panel/WindowState.h"
#include "protocols/PanelConnection.h"
#include "protocols/RTTargets.h"
#include "server/WebServer.h"
#include "vi/Notifications.h"
#include "windows/Display.h"
#include "windows/MainLoop.h"
#include "windows/PostWork.h"

bool LogsFPMessages() {
    return GetSetting("FPProtocol.EnableMessageLog");
}
TCPAccessList PanelTCPAccess() {
    return GetWebServerSettings()->tcpAccess;
}
VIAccessList PanelVIAccess() {
    return GetWebServerSettings()->viAccess;
}

// Reads a setting. 0 stands for the default value.
static void ReadNumber(const char* name, uint32_t* value) {
    // A setting that is missing, zero or negative leaves the value as it was: with -5 for
    // panels.loadInterval, the interval stays 1.
    int32_t read = 0;
    if (!CfgGetDefault(FourCC("I32 "), name, &read) && read > 0) *value = static_cast<uint32_t>(read);
}

MgErr ProtocolGlobals::Init() {
    isShuttingDown = false;
    ReadNumber("panels.giveUpTime", &giveUpSeconds);
    ReadNumber("panels.mostMessages", &mostQueued);
    ReadNumber("panels.loadInterval", &loadInterval);
    return kErrNone;
}

// Sets the shared part first. Unlike the numbers, where 0 means the default, a 0 for
// panels.keepAlive does count: it turns keepsAlive off.
MgErr FPProtocolGlobals::Init() {
    ProtocolGlobals::Init();
    keepsAlive = GetSetting("panels.keepAlive") != 0;
    ReadNumber("panels.keepAlivePeriod", &keepAlivePeriodMs);
    ReadNumber("panels.keepAliveLimit", &keepAliveLimitMs);
    return kErrNone;
}

FPProtocolGlobals& GetFPProtocolGlobals() {
    // Made on first use and never deleted, so the reference stays valid even while other static
    // objects are destroyed at exit.
    static FPProtocolGlobals& globals = *new FPProtocolGlobals;
    return globals;
}

namespace {

class FPProtocol_Service final : public RefcountedServiceObject_T<FPProtocol_Service> {
    const char* GetName() const override { return "FPProtocol"; }
    // Initialize posts work, and Uninitialize still closes connections and delivers what is
    // posted, so this service relies on both of these.
    void GetDependencies(IServiceDependencyList& list) override {
        list.Add(GetMainLoopService());
        list.Add(GetConnectionManagerService());
    }
    MgErr Initialize() override {
        // Targets listen as soon as the application has started, so that hosts find them.
        const auto listen = [] {
            // A port that can't be opened is only reported. Initialize has returned by then, and
            // the application runs on without hosts.
            if (const MgErr err = StartRTTarget(GetMainContextNumber(), kRealTimePort))
                std::fprintf(stderr, "No host can reach this target, as it can't listen on port %d (error %d).\n",
                             kRealTimePort, err);
        };
        const MgErr err = GetFPProtocolGlobals().Init();
        if (err || !IsRTTarget()) return err;
        if (IsDisplayNamed()) m_panelsOfRuns = OpenPanelsOfRuns();
        return PostWork(listen);
    }
    MgErr Uninitialize() override {
        // The exchange clears the member, so that a second call doesn't destroy the notifier
        // again.
        if (m_panelsOfRuns) DestroyNotifier(std::exchange(m_panelsOfRuns, MagicCookie{}));
        StopRTTarget();
        CleanUPFPPConnections(GetFPProtocolGlobals());
        for (const Held<FPServerConnection>& one : AllFPServerConnections()) one->CloseNow(kErrConnectionClosed);
        for (const Held<FPClientConnection>& one : AllFPClientConnections()) one->CloseNow(kErrConnectionClosed);
        // The fixed number of rounds lets such a chain run on for a few steps, yet work that keeps
        // posting more can't hold up the end.
        for (int32_t i = 0; i < 3; i++) DeliverWhatIsPosted();  // closing one connection may close another one
        return kErrNone;
    }

    MagicCookie m_panelsOfRuns = 0;  // opens the panels of running VIs, on a target with a screen
};

}  // namespace

IServiceObject* GetFPProtocolService() {
    return FPProtocol_Service::Instance();
}
