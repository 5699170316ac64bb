// What the outside may do in an application context: the settings of its server. Any thread may ask for them, and keeps
// what it got as it was then.
//
//     if (GetContextConfig(context)->viCallsEnabled) ...
#pragma once
#include <memory>
#include <string>
#include <vector>

#include "mgcore/MgTypes.h"

class ConfigManager;

// Entries of access lists stand as in the settings file: "+" or "-" and a host, or a VI. Later ones overrule.
struct ContextConfig {
    bool tcpEnabled = false;  // whether the server listens
    int32_t tcpPort = 3363;
    bool isStrict = true;  // entries that tell nothing forbid
    std::string serviceName;
    std::string defaultServiceName;  // while there is no other
    std::vector<std::string> tcpAccess, viAccess;
    bool viCallsEnabled = true, viPropertiesEnabled = true, appPropertiesEnabled = true,
         controlPropertiesEnabled = true;

    bool debugServerEnabled = false;
    std::vector<std::string> debugAccess;
    bool debugServerWaitsOnLaunch = false, debugServerUnpausesEntryPoints = true,
         debugServerOpensEntryPoints = true;

    const std::string& GetServiceName() const { return serviceName.empty() ? defaultServiceName : serviceName; }
};

// Never null: without a context the defaults, which allow this machine alone.
std::shared_ptr<const ContextConfig> GetContextConfig(uint64_t context);

bool ContextSupportsTracing(uint64_t context);  // whether anybody may debug or trace its programs from elsewhere
// Its programs stand still at first, until who debugs them lets them go on.
inline bool WaitsForDebugger(uint64_t context) {
    const auto config = GetContextConfig(context);
    return config->debugServerEnabled && config->debugServerWaitsOnLaunch;
}

// The rest on the UI thread.
void SetContextConfig(uint64_t context, ContextConfig config);
// The listener says on which port it listens, 0 for none: a new name of the service is then told to the locator.
void SetListenerPort(uint64_t context, uint16_t port);
uint16_t GetListenerPort(uint64_t context);
MgErr SetServiceName(uint64_t context, const std::string& name);  // empty: the default one

// For contexts: when one comes, is renamed, and has gone. Without settings the defaults hold.
void LoadConfigEntries(uint64_t context, ConfigManager* settings);
void NameDefaultService(uint64_t context);
void ForgetContextConfig(uint64_t context);

// Of numbers that are new: 0 single, 1 double, 2 extended.
int32_t GetDefPrecision();
