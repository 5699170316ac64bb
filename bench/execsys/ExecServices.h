// Starts the services that programs need to run in a benchmark.
#pragma once
#include "TestApp.h"
#include "execsys/ExecSystem.h"
#include "mgcore/OccurrenceManager.h"
#include "mgcore/ServiceRegistry.h"
#include "mgcore/ThThread.h"
#include "sync/SyncObjects.h"

struct ExecServices {
    ExecServices() {
        GetThThreadService()->Acquire();
        ThRegisterStartUpThread();
        GetOccurrenceManagerService()->Acquire();
        GetQueuesAndNotifiersService()->Acquire();
        InitExecSystem();
        StartThreadsFor(1, 1);
    }
    ~ExecServices() {
        // Undoes the constructor in reverse: the execution system must be finished while the
        // services beneath it are still acquired.
        FinishExec();
        GetQueuesAndNotifiersService()->Release();
        GetOccurrenceManagerService()->Release();
        GetThThreadService()->Release();
    }
    // As a member, it is built before the first Acquire and destroyed after the last Release.
    TestApp app;
};
