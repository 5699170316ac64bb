// The access of others to an application context: the settings of its server. Any thread may ask for them, and gets a
// copy that doesn't change.
//
//     if (GetContextConfig(context)->viCallsEnabled) ...
#pragma once
#include <memory>
#include <string>
#include <vector>

#include "mgcore/MgTypes.h"

class ConfigManager;

// Access lists have the form of the settings file: "+" or "-" before a host or a VI. Later entries overrule earlier
// ones.
struct ContextConfig {
    bool tcpEnabled = false;  // whether the server listens
    int32_t tcpPort = 3363;
    bool isStrict = true;  // forbids access when an entry says neither
    std::string serviceName;
    std::string defaultServiceName;  // used while serviceName is empty
    std::vector<std::string> tcpAccess, viAccess;
    bool viCallsEnabled = true, viPropertiesEnabled = true, appPropertiesEnabled = true,
         controlPropertiesEnabled = true;

    bool debugServerEnabled = false;
    std::vector<std::string> debugAccess;
    bool debugServerWaitsOnLaunch = false, debugServerUnpausesEntryPoints = true,
         debugServerOpensEntryPoints = true;

    const std::string& GetServiceName() const { return serviceName.empty() ? defaultServiceName : serviceName; }
};

// Never null: without a context, answers the defaults, which allow only this machine.
std::shared_ptr<const ContextConfig> GetContextConfig(uint64_t context);

bool ContextSupportsTracing(uint64_t context);  // whether its programs can be debugged or traced from elsewhere
// Whether its programs pause at their start until a remote debugger lets them continue.
inline bool WaitsForDebugger(uint64_t context) {
    const auto config = GetContextConfig(context);
    return config->debugServerEnabled && config->debugServerWaitsOnLaunch;
}

// The other functions are for the UI thread.
void SetContextConfig(uint64_t context, ContextConfig config);
// Sets the port on which the server listens; 0: none. Also tells the service locator a new name of the service.
void SetListenerPort(uint64_t context, uint16_t port);
uint16_t GetListenerPort(uint64_t context);
MgErr SetServiceName(uint64_t context, const std::string& name);  // empty: the default name

// A missing setting leaves the list unchanged.
void ReadAccessList(ConfigManager& from, const char* key, std::vector<std::string>* list);

// Called by contexts: when one is opened, renamed and closed. Null settings: the defaults.
void LoadConfigEntries(uint64_t context, ConfigManager* settings);
void NameDefaultService(uint64_t context);
void ForgetContextConfig(uint64_t context);

// The precision of new numbers: 0 single, 1 double, 2 extended.
int32_t GetDefPrecision();
