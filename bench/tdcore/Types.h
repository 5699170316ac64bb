// Starts the type manager within an application, for benchmarks of types and values.
#pragma once
#include "TestApp.h"
#include "mgcore/ServiceRegistry.h"
#include "tdcore/TDUtility.h"
#include "tdcore/TypeManager.h"

struct Types {
    Types() {
        static TestApp app;
        MGSetApp(&app);
        GetTypeManagerService()->Acquire();
        gTDSwitches.flatTypeCacheEnabled = true;
    }
    ~Types() { GetTypeManagerService()->Release(); }
};
