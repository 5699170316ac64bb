// What the execution system asks of the window manager, which hands itself over when it starts. Without one, waits are
// plain, and the user interface's programs run when their host calls RunElements.
#pragma once
#include "mgcore/MgTypes.h"
#include "qxrt/Threads.h"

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
IQXManagerMinimal* GetManagerInterface();            // or null
void WaitForExecEvent(ThEvent event, bool servesUI);
