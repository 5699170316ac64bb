/*
 * Keeps the settings of context servers in a map from context number to an unchanging
 * ContextConfig and the port on which the server listens. Readers share a pointer to the current
 * settings. A change copies them, edits the copy and puts it in place of the old one, so what a
 * reader holds stays as it was. SetContextConfig creates the entry, and without one no port is
 * stored. Changes of the service name go through Rename, which also tells the service locator
 * while the server listens.
 */
#include "context/ContextConfig.h"

#include <unistd.h>

#include <cstdio>
#include <map>
#include <mutex>

#include "context/AppState.h"
#include "context/QXContext.h"
#include "mgcore/ConfigManager.h"
#include "mgcore/ResourceManager.h"
#include "mgcore/Settings.h"
#include "mgcore/StringUtils.h"
#include "network/connect.h"
#include "network/svcloc_interface.h"

using ConfigPtr = std::shared_ptr<const ContextConfig>;

namespace {

constexpr uint32_t kBool = FourCC("Bool");
constexpr int32_t kServerTexts = 33454, kPrecisionNames = 11200;

// Only SetContextConfig makes an entry, and it fills config under the same lock, so readers don't
// meet a null config. Port 0 means that no server listens.
struct Known {
    ConfigPtr config;
    uint16_t port = 0;
};
std::mutex gMutex;  // guards All
std::map<uint64_t, Known>& All() {
    // The map is allocated and not destroyed, so threads that still ask while the process ends
    // find it intact.
    static auto& all = *new std::map<uint64_t, Known>;
    return all;
}

ContextConfig Defaults() {
    char host[256] = "";
    // The last byte stays 0, so a name cut off at 255 characters still ends. A host "lab" gives
    // the entry "+lab"; an empty name adds none.
    gethostname(host, sizeof host - 1);
    ContextConfig config;
    if (*host) config.tcpAccess.push_back(std::string("+") + host);
    config.viAccess = config.debugAccess = {"+*"};
    return config;
}

// Reads a setting. A missing one leaves *value unchanged.
void Read(ConfigManager& from, const char* key, bool* value) {
    // The value passes through an int32_t, and any number but 0 becomes true.
    int32_t read = *value;
    if (!from.Read(kBool, std::string(key), &read)) *value = read;
}

// Reads the settings for remote debugging, which the application must allow first.
void ReadDebugSettings(ConfigManager& from, uint32_t flags, ContextConfig* config) {
    // With kDebuggedWithoutRequest the start flag is ignored, but that bit alone lets the settings
    // be read below. Without the start flag and both bits, enabled stays false, even if the file
    // says true.
    const uint32_t wanted = flags & kDebuggedWithoutRequest ? 0 : GetAppStartFlags() & kStartsDebugServer;
    bool enabled = false;
    if (wanted || flags & (kDebuggedWithoutRequest | kDebuggedRemotely)) {
        Read(from, "DebugServerEnabled", &enabled);
        // Read second, so this setting wins where both are present.
        Read(from, GetConfigTokenName(kRemoteDebuggingEnabledSetting).c_str(), &enabled);
    }
    config->debugServerEnabled = enabled;
    ReadAccessList(from, "DebugServerAccess", &config->debugAccess);
    Read(from, "DebugServerWaitOnLaunch", &config->debugServerWaitsOnLaunch);
    Read(from, "DebugServerUnpauseEntryPoints", &config->debugServerUnpausesEntryPoints);
    Read(from, "DebugServerOpenEntryPoints", &config->debugServerOpensEntryPoints);
}

}  // namespace

ConfigPtr GetContextConfig(uint64_t context) {
    static const ConfigPtr defaults = std::make_shared<const ContextConfig>(Defaults());
    const std::lock_guard hold(gMutex);
    const auto found = All().find(context);
    return found == All().end() ? defaults : found->second.config;
}
bool ContextSupportsTracing(uint64_t context) {
    return GetContextFlags(context) & (kDebuggedWithoutRequest | kDebuggedRemotely) ||
           GetAppStartFlags() & kStartsDebugServer || GetContextConfig(context)->debugServerEnabled;
}
void SetContextConfig(uint64_t context, ContextConfig config) {
    if (!QXContext::Find(context)) return;
    ConfigPtr next = std::make_shared<const ContextConfig>(std::move(config));
    // The lock is declared after next and thus released first, so the old settings, which swap
    // leaves in next, are let go outside it. The port of an existing entry is kept.
    const std::lock_guard hold(gMutex);
    All()[context].config.swap(next);
}
void ForgetContextConfig(uint64_t context) {
    const std::lock_guard hold(gMutex);
    All().erase(context);
}

void SetListenerPort(uint64_t context, uint16_t port) {
    const std::lock_guard hold(gMutex);
    // This must not create an entry: its config would be null, and GetContextConfig would hand
    // that out.
    if (const auto found = All().find(context); found != All().end()) found->second.port = port;
}
uint16_t GetListenerPort(uint64_t context) {
    const std::lock_guard hold(gMutex);
    const auto found = All().find(context);
    return found == All().end() ? uint16_t{0} : found->second.port;
}

static void Rename(uint64_t context, ContextConfig config, const std::string& old) {
    const std::string name = config.GetServiceName();
    SetContextConfig(context, std::move(config));
    const uint16_t port = GetListenerPort(context);
    // The locator needs no news while the server doesn't listen, or when a default name changes
    // behind a chosen one.
    if (!port || name == old) return;
    SvcLocUtil_RemoveService(kThisMachine, old, SvcLocUtil_GetTimeout(), nullptr, 0, true, nullptr);
    SvcLocUtil_RegisterService(kThisMachine, name, port, SvcLocUtil_GetTimeout(), nullptr, 0, nullptr);
}
MgErr SetServiceName(uint64_t context, const std::string& name) {
    if (!QXContext::Find(context)) return kErrNoContext;
    ContextConfig config = *GetContextConfig(context);
    // A copy, since GetServiceName refers to a string inside config, which is changed and moved
    // from below.
    const std::string old = config.GetServiceName();
    // A name equal to the present default isn't stored, so the service goes on following the
    // default when the context is renamed.
    if (name == old || (name.empty() && config.serviceName.empty())) return kErrNone;
    config.serviceName = name;
    Rename(context, std::move(config), old);
    return kErrNone;
}
void NameDefaultService(uint64_t context) {
    const QXContext* const found = QXContext::Find(context);
    if (!found) return;
    std::string server = GetAppIndString(kServerTexts, 1);
    if (server.empty()) server = "VI Server";
    ContextConfig config = *GetContextConfig(context);
    const std::string old = config.GetServiceName();
    // A context "Main" and the text "VI Server" give "Main/VI Server". It is stored even while a
    // chosen name hides it, ready for when that one is cleared.
    config.defaultServiceName = found->GetName() + "/" + server;
    Rename(context, std::move(config), old);
}

void ReadAccessList(ConfigManager& from, const char* key, std::vector<std::string>* list) {
    // A list read as {""} ends as {}, and {"", "+lab"} as {"+lab"}.
    from.Read(FourCC("NStV"), std::string(key), list);
    // An empty list is saved as an empty text, which is read as one empty entry. In front of others it says nothing.
    if (!list->empty() && list->front().empty()) list->erase(list->begin());
}
void LoadConfigEntries(uint64_t context, ConfigManager* settings) {
    // Starts from the defaults, not from what the context had, so a setting that is gone from the
    // file falls back too.
    ContextConfig config = *GetContextConfig(0);
    if (settings) {
        ConfigManager& from = *settings;
        Read(from, "server.tcp.enabled", &config.tcpEnabled);
        const MgErr err = from.Read(FourCC("I32 "), std::string("server.tcp.port"), &config.tcpPort);
        // 0 to 65535 pass. 65536 or an unreadable text gives way to the default 3363, which is set
        // first so that the message shows it.
        if (err == kErrBadSettingText || config.tcpPort < 0 || config.tcpPort > UINT16_MAX) {
            config.tcpPort = ContextConfig().tcpPort;
            std::fprintf(stderr, "server.tcp.port in the settings is no port: %d takes its place.\n", config.tcpPort);
        }
        Read(from, "server.tcp.paranoid", &config.isStrict);
        from.Read(FourCC("NStr"), std::string("server.tcp.serviceName"), &config.serviceName);
        ReadAccessList(from, "server.tcp.access", &config.tcpAccess);
        ReadAccessList(from, "server.vi.access", &config.viAccess);
        Read(from, "server.vi.callsEnabled", &config.viCallsEnabled);
        Read(from, "server.vi.propertiesEnabled", &config.viPropertiesEnabled);
        Read(from, "server.app.propertiesEnabled", &config.appPropertiesEnabled);
        Read(from, "server.control.propertiesEnabled", &config.controlPropertiesEnabled);
        ReadDebugSettings(from, GetContextFlags(context), &config);
    }
    // Stored first, because NameDefaultService reads the stored settings back and adds the default
    // name to them.
    SetContextConfig(context, std::move(config));
    NameDefaultService(context);
}

int32_t GetDefPrecision() {
    constexpr int32_t kDouble = 1;
    // A Pascal string: one byte for the length and up to 255 characters.
    uint8_t buffer[256] = "";
    PStr name = buffer;
    if (CfgGetDefault(FourCC("P255"), "defPrecision", &name)) return kDouble;
    // The texts count from 1 and the results from 0: a match with the second text returns 1. An
    // unknown name ends as double.
    for (int32_t i = 0; i < 3; i++)
        if (StdStringCaseEqual(PStrToStdString(name), GetAppIndString(kPrecisionNames, i + 1))) return i;
    return kDouble;
}
