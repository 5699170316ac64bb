// Answers for what this component does not have yet. Whoever builds the real thing removes its lines here.
#include "mgcore/ConfigCoreTypes.h"
#include "mgcore/ConfigManager.h"
#include "mgcore/FileManager.h"
#include "mgcore/MGPlacementDeletor.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/OccurrenceManager.h"
#include "mgcore/ResourceManager.h"
#include "mgcore/ServiceRegistry.h"
#include "mgcore/TrackedMallocFree.h"

// Services that start and do nothing.
#define PENDING_SERVICE(name)                                             \
    static IServiceObject* Make##name() {                                 \
        class Pending final : public RefcountedServiceObject_T<Pending> { \
            const char* GetName() const override { return #name; }        \
        };                                                                \
        return Pending::Instance();                                       \
    }                                                                     \
    IServiceObject* Get##name##Service() {                                \
        return Make##name();                                              \
    }

PENDING_SERVICE(ConfigCoreTypes)         // value types of the configuration
PENDING_SERVICE(ConfigManager)           // configuration files
PENDING_SERVICE(FileManager)             // open files and access rights
PENDING_SERVICE(OccurrenceManager)       // occurrences and their timer thread
PENDING_SERVICE(ResourceManager)         // open resource files
PENDING_SERVICE(TrackedMallocFree)       // counted allocation

// The memory manager's pools; the part that counts already is the last one of stopping.
namespace {
class MemoryManager_Service final : public RefcountedServiceObject_T<MemoryManager_Service> {
    const char* GetName() const override { return "MemoryManager"; }
    MgErr Uninitialize() override {
        MGPlacementDeletor::DeleteAll();
        return kErrNone;
    }
};
}  // namespace
IServiceObject* GetMemoryManagerService() {
    return MemoryManager_Service::Instance();
}

MgErr CfgGetDefault(uint32_t, ConstPStr, void*) { return kErrGeneric; }  // there is no configuration manager

void ReadMemoryManagerConfig() {}  // limits of the pools
