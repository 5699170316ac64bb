#include "mgcore/CoreServices.h"

#include "mgcore/ConfigCoreTypes.h"
#include "mgcore/ConfigManager.h"
#include "mgcore/DebugStream.h"
#include "mgcore/FileManager.h"
#include "mgcore/FloatingPointConstants.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/PathManager.h"
#include "mgcore/ProtectedAtomicOperations.h"
#include "mgcore/ResourceManager.h"
#include "mgcore/ServiceRegistry.h"
#include "mgcore/StringUtilsLocaleCache.h"
#include "mgcore/ThEvent.h"
#include "mgcore/ThMutex.h"
#include "mgcore/ThThread.h"
#include "mgcore/TrackedMallocFree.h"
#include "mgcore/UnixUserUtil.h"

static IServiceRegistry* gCoreRegistry;

MgErr StartCoreServices() {
    if (gCoreRegistry) return kErrGeneric;
    IServiceObject* const services[] = {
        GetDebugStreamService(),
        GetFloatingPointConstantsService(),
        GetThEventService(),
        GetThMutexService(),
        GetStringUtilsLocaleCacheService(),
        GetProtectedAtomicOperationsService(),
        GetUnixUserUtilService(),
        GetMemoryManagerService(),
        GetTrackedMallocFreeService(),
        GetPathManagerService(),
        GetFileManagerService(),
        nullptr,
    };
    gCoreRegistry = CreateServiceRegistry(services);
    return gCoreRegistry ? gCoreRegistry->InitializeAll() : kErrNoMemory;
}

MgErr StopCoreServices() {
    if (!gCoreRegistry) return kErrNone;
    const MgErr err = gCoreRegistry->UninitializeAll();
    gCoreRegistry->Destroy();
    gCoreRegistry = nullptr;
    return err;
}

// The memory manager reads its settings as soon as the configuration runs.
static constexpr struct {
    IServiceObject* (*service)();
    void (*afterwards)();
} kSupportServices[] = {
    {GetConfigManagerService, nullptr},
    {GetConfigCoreTypesService, ReadMemoryManagerConfig},
    {GetThThreadService, nullptr},
    {GetResourceManagerService, nullptr},
};
static int gSupportStarted;  // the number of started services, counted from the front

MgErr StartSupportServices() {
    if (gSupportStarted) return kErrNone;
    for (const auto& row : kSupportServices) {
        if (MgErr err = StartService(row.service())) {
            StopSupportServices();
            return err;
        }
        gSupportStarted++;
        if (row.afterwards) row.afterwards();
    }
    return kErrNone;
}

MgErr StopSupportServices() {
    while (gSupportStarted) kSupportServices[--gSupportStarted].service()->Release();
    return kErrNone;
}
