// The methods of the application: AppMethods.cpp has the table that leads to them.
#pragma once
#include "server/Above.h"
#include "server/VIMethodsPriv.h"

class ThisApp;

struct AppCall {
    ThisApp& application;
    MethodRequest& request;
    MethodParameters given;
};

MgErr ImportTextsOfVIs(const AppCall& call);

// Of the web server, and of panels that other machines see: AppWebRequests.cpp.
MgErr GetPanelLoad(const AppCall& call);
MgErr OpenRemotePanel(const AppCall& call);
MgErr CloseRemotePanel(const AppCall& call);
MgErr ControlRemotePanel(const AppCall& call);
MgErr ReconfigureWebServer(const AppCall& call);

// Null for others.
AppMethod FindContextMethod(uint32_t id);  // of contexts and machines: AppContextMethods.cpp
AppMethod FindFileMethod(uint32_t id);     // of files that stay unloaded: AppFileMethods.cpp
AppMethod FindToolMethod(uint32_t id);     // of tools: AppToolMethods.cpp
AppMethod FindSceneMethod(uint32_t id);    // of 3-D scenes: SceneCalls.cpp
