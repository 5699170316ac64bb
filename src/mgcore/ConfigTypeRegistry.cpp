/*
 * Looks up a pair of procedures by type number and runs them to turn a setting's text into a value
 * and back. CfgTypeRegistryInit creates the registry that the other functions share; before it and
 * after CfgTypeRegistryDispose they have none to work with. One mutex covers both the lookup and
 * the procedure's run, so a type can't be unregistered while its procedure is at work.
 */
#include "mgcore/ConfigTypeRegistry.h"

#include <map>
#include <new>
#include <string>

#include "mgcore/QXExcept.h"
#include "mgcore/ThMutex.h"
#include "qxrt/Configuration.h"
#include "qxrt/Errors.h"

namespace {

struct _ConfigTypeFuncs {
    ConfigParseProc parse;
    ConfigFormatProc format;
};

struct ConfigTypeRegistry {
    ThMutex mutex = nullptr;  // guards the types; held while their procedures run
    std::map<uint32_t, _ConfigTypeFuncs> types;

    // The pointer leads into the map, so it is good only while the mutex is held.
    const _ConfigTypeFuncs* FindLocked(uint32_t type) const {
        const auto found = types.find(type);
        return found == types.end() ? nullptr : &found->second;
    }
};
ConfigTypeRegistry* gRegistry;  // set and cleared while one thread starts and stops the engine

}  // namespace

MgErr CfgTypeRegistryInit() {
    if (gRegistry) return kErrNone;
    auto* registry = new (std::nothrow) ConfigTypeRegistry;
    if (!registry) return kErrNoMemory;
    if (MgErr err = ThMutexCreate(&registry->mutex, "ConfigTypeRegistryMutex")) {
        delete registry;
        return err;
    }
    // Set last, so that gRegistry never leads to a registry without a mutex.
    gRegistry = registry;
    return kErrNone;
}

MgErr CfgTypeRegistryDispose() {
    if (gRegistry) ThMutexDestroy(gRegistry->mutex);
    delete gRegistry;
    gRegistry = nullptr;
    return kErrNone;
}

MgErr CfgRegisterType(uint32_t type, ConfigParseProc parse, ConfigFormatProc format) {
    if (!gRegistry) return kErrGeneric;
    ThMutexScope hold(gRegistry->mutex);
    return TryMgErr([&] { return gRegistry->types.insert({type, {parse, format}}).second ? kErrNone : kErrGeneric; });
}

MgErr CfgUnregisterType(uint32_t type) {
    if (!gRegistry) return kErrGeneric;
    ThMutexScope hold(gRegistry->mutex);
    // Removing a type that isn't registered is success as well.
    gRegistry->types.erase(type);
    return kErrNone;
}

MgErr CfgParseValue(uint32_t type, const std::string& text, void* value) {
    if (!gRegistry) return kErrGeneric;
    ThMutexScope hold(gRegistry->mutex);
    const _ConfigTypeFuncs* found = gRegistry->FindLocked(type);
    if (!found) return kErrUnknownSettingType;
    const MgErr err = TryMgErr([&] { return found->parse(text, value); });
    // Running out of memory while parsing is reported as kErrNotTaken; CfgFormatValue passes
    // kErrNoMemory on unchanged.
    return err == kErrNoMemory ? MgErr{kErrNotTaken} : err;
}

MgErr CfgFormatValue(uint32_t type, const void* value, std::string* text) {
    if (!gRegistry) return kErrGeneric;
    ThMutexScope hold(gRegistry->mutex);
    const _ConfigTypeFuncs* found = gRegistry->FindLocked(type);
    return found ? TryMgErr([&] { return found->format(value, text); }) : MgErr{kErrUnknownSettingType};
}
