// What is needed to show panels: an application with its main loop, its windows and its types. Declare it before the
// VIs.
#pragma once
#include "../tests/TestApp.h"
#include "mgcore/ServiceRegistry.h"
#include "tdcore/SharedTDs.h"
#include "windows/MainLoop.h"
#include "windows/WindowManager.h"
#include "windows/Windows.h"

class PanelApp {
public:
    PanelApp() {
        GetMainLoopService()->Acquire();
        GetWindowManagerService()->Acquire();
        NewTypeManager();
        m_hasDisplay = WStartUserInterface();
    }
    ~PanelApp() {
        DisposeTypeManager();
        GetWindowManagerService()->Release();
        GetMainLoopService()->Release();
    }
    explicit operator bool() const { return m_hasDisplay; }  // false without a display: nothing can be measured then

private:
    const TestApp m_app;
    bool m_hasDisplay;
};
