#include "server/AppWebRequests.h"

#include "mgcore/ConfigManager.h"
#include "protocols/PanelReports.h"
#include "protocols/PanelsByName.h"
#include "qxrt/Time.h"
#include "server/AccessListProperties.h"
#include "server/AppCalls.h"
#include "server/MethodParameters.h"
#include "server/PropertyAccess.h"
#include "server/WebServer.h"

static MgErr GiveWebProperty(const PropertyAccess& at) {
    PathRef path;
    bool logs = false;
    switch (at.entry.id) {
        case 46:
        case 69:
            return at.Give(WebServerIsEnabled());
        case 47:
            WebServerGetRootPath(&path);
            return at.GivePath(AutoPath(path));
        case 48:
            return at.Give(uint32_t{GetInUseWebServerPort()});
        case 49:
            return at.Give(static_cast<uint32_t>(WebServerGetNumericSetting()));
        case 50:
            WebServerGetServerLoggingInfo(nullptr, &logs);
            return at.Give(logs);
        case 51:
            WebServerGetServerLoggingInfo(&path, nullptr);
            return at.GivePath(AutoPath(path));
        case 52:
            return GiveTexts(at.Value(), GetWebServerSettings()->tcpTexts);
        case 53:
            return GiveTexts(at.Value(), GetWebServerSettings()->viTexts);
        case 65:
        case 66:
            return FPGetConnectionStatus(at.Value(), at.entry.id == 65);
        case 181:
            return at.GivePath(AutoPath(GetWebServerSettings()->configFile));
        case 182:
            return at.GivePath(AutoPath(GetWebServerDefaultsPath()));
        default:
            return kErrNotSupported;
    }
}

MgErr AccessWebProperty(const PropertyAccess& at) {
    if (at.IsRead()) return GiveWebProperty(at);
    const auto path = [&at] { return PathRef(*static_cast<const Path*>(at.entry.data)); };
    switch (at.entry.id) {
        case 46:
            return WebServerSetStatus(kAppWebServer, at.TakeBool());
        case 47:
            return at.HasPath() ? WebServerSetRootPath(path()) : MgErr{kErrBadArg};
        case 48: {
            const int32_t port = at.TakeNumber();
            return port < 0 || port > UINT16_MAX ? MgErr{kErrBadArg}
                                                 : SetInUseWebServerPort(static_cast<uint16_t>(port));
        }
        case 49:
            return WebServerSetNumericSetting(static_cast<uint32_t>(at.TakeNumber()));
        case 50:
            return WebServerSetLoggingStatus(at.TakeBool());
        case 51:
            return at.HasPath() ? WebServerSetLoggingPath(path()) : MgErr{kErrBadArg};
        default: {
            const bool areMachines = at.entry.id == 52;
            const auto member = areMachines ? &WebServerSettings::tcpTexts : &WebServerSettings::viTexts;
            WebServerSettings settings = *GetWebServerSettings();
            const AccessListKind kind = areMachines ? AccessListKind::kMachines : AccessListKind::kVIs;
            if (const MgErr err = TakeAccessList(at, kind, &(settings.*member))) return err;
            SaveAccessList(CfgGetConfigManager(), areMachines ? "server.web.access" : "server.web.viAccess",
                           settings.*member, WebServerSettings().*member);
            SetWebServerSettings(std::move(settings));
            return kErrNone;
        }
    }
}

// Takes the time from which on the caller wants to know the load; gives the present time and the load since then.
MgErr GetPanelLoad(const AppCall& call) {
    enum : int32_t { kSince = 1, kNow, kLoad };
    constexpr uint32_t kOfServer = 2030;
    ATime128 since = {};
    if (call.given.Has(kSince)) call.given.Value(kSince).GetTimestamp(&since);
    if (call.given.Has(kLoad)) {
        const auto from = static_cast<uint32_t>(ATime128GetSeconds(&since));
        const MgErr err = FPGetNetLoadData(call.given.Value(kLoad), from, call.request.id == kOfServer);
        if (err) return err;
    }
    if (call.given.Has(kNow)) {
        ATime128 now;
        GetCurrentATime128(&now);
        call.given.Value(kNow).SetTimestamp(now);
    }
    return kErrNone;
}

namespace {

class WebServerConfAsyncRef final : public MethAsyncRef {
public:
    explicit WebServerConfAsyncRef(AppRefCore* itsOwner) : MethAsyncRef(itsOwner) {}
    const char* GetClassName() const override { return "WebServerConfAsyncRef"; }
};

}  // namespace

static PanelElsewhere PanelOf(const AppCall& call) {
    return {call.given.Text(1), call.given.Text(2), call.given.Number(3, PanelElsewhere::kUsualPort)};
}
MgErr OpenRemotePanel(const AppCall& call) {
    return FPRequestRemotePanel(PanelOf(call), call.given.Bool(4, true), call.request.pending);
}
MgErr CloseRemotePanel(const AppCall& call) {
    const PanelElsewhere panel = PanelOf(call);
    return panel.IsValid() ? FPCloseRemotePanel(panel.vi, panel.server, static_cast<uint16_t>(panel.port))
                           : MgErr{kErrBadArg};
}
MgErr ControlRemotePanel(const AppCall& call) {
    constexpr uint32_t kTakes = 2051;
    const PanelElsewhere panel = PanelOf(call);
    if (!panel.IsValid()) return kErrBadArg;
    return VSFPClientControlRightAction(panel.vi, panel.server, static_cast<uint16_t>(panel.port),
                                        call.request.id == kTakes);
}

MgErr ReconfigureWebServer(const AppCall& call) {
    if (!call.request.pending) return kErrBadArg;
    const auto made = Held<WebServerConfAsyncRef>::Adopt(new (std::nothrow) WebServerConfAsyncRef(nullptr));
    if (!made) return kErrNoMemory;
    const Path given = call.given.GetPath(1);
    const PathRef file = given ? PathRef(given) : GetWebServerSettings()->configFile;
    if (const MgErr err = WebServerSetConfigFile(&file, made.get())) return err;
    made->AddRef();
    *call.request.pending = made.get();
    return kErrInProgress;
}
