// Starts the services that are needed to load VIs from their files.
#pragma once
#include "archives/OpenArchives.h"
#include "execsys/CleanupProcs.h"
#include "execsys/ExecServices.h"
#include "mgcore/ResourceManager.h"
#include "tdcore/Values.h"
#include "windows/MainLoop.h"

// The two members at the end are constructed before the constructor's body and destroyed after the
// destructor's, so the services acquired here start after them and stop before them.
struct LoadingServices {
    LoadingServices() {
        GetMainLoopService()->Acquire();
        InitCleanupProcManager();
        GetResourceManagerService()->Acquire();
        GetArchiveService()->Acquire();
    }
    ~LoadingServices() {
        // Comes first, while the archives, the resources and the main loop are still in service.
        DeliverWhatIsPosted();
        GetArchiveService()->Release();
        GetResourceManagerService()->Release();
        DisposeCleanupProcManager();
        GetMainLoopService()->Release();
    }
    const StartTypes types;
    const ExecServices execution;
};
