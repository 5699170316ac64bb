// The calls between the main loop and the execution system. Programs can run without a main loop: waiting then serves
// nobody, and programs for the UI thread run when their host calls RunElements.
#pragma once
#include "mgcore/MgTypes.h"
#include "qxrt/Threads.h"

bool IsUIThreadContext();
bool RunUIPrograms();            // runs the programs that wait for the UI thread; false when there are none
bool ChangeInExec(bool inExec);  // sets whether the UI thread runs programs; answers the previous state

// A timer of the application's window, for showing the new values of running programs.
constexpr int32_t kPanelUpdateTimer = 16;
void PanelUpdatesAreDue();

class IQXManagerMinimal {
public:
    virtual void WakeMainLoop() = 0;                // for any thread
    virtual MgErr WaitForEvent(ThEvent event) = 0;  // on the UI thread, serves the user interface while waiting
    virtual bool HasWindowEvent() = 0;
    virtual void ProcessOSEvents() = 0;

protected:
    ~IQXManagerMinimal() = default;
};
void SetExecInterfaces(IQXManagerMinimal* manager);  // call it before InitExecSystem
