// What the main loop asks of the execution system, and what that asks of it. Programs can run without a main loop: then
// waits are plain, and the user interface's programs run when their host calls RunElements.
#pragma once
#include "mgcore/MgTypes.h"
#include "qxrt/Threads.h"

bool IsUIThreadContext();
bool RunUIPrograms();            // those that wait for the UI thread; false when there were none
bool ChangeInExec(bool inExec);  // whether the UI thread runs programs; the previous state

// Of the application's window. Running programs have new values for their panels.
constexpr int32_t kPanelUpdateTimer = 16;
void PanelUpdatesAreDue();

class IQXManagerMinimal {
public:
    virtual void WakeMainLoop() = 0;                // from any thread
    virtual MgErr WaitForEvent(ThEvent event) = 0;  // on the UI thread it serves the user interface meanwhile
    virtual bool HasWindowEvent() = 0;
    virtual void ProcessOSEvents() = 0;

protected:
    ~IQXManagerMinimal() = default;
};
void SetExecInterfaces(IQXManagerMinimal* manager);  // before InitExecSystem
