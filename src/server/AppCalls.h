// The methods of the application. AppMethods.cpp has their table.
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

// For the web server, and for panels that other machines see: AppWebRequests.cpp.
MgErr GetPanelLoad(const AppCall& call);
MgErr OpenRemotePanel(const AppCall& call);
MgErr CloseRemotePanel(const AppCall& call);
MgErr ControlRemotePanel(const AppCall& call);
MgErr ReconfigureWebServer(const AppCall& call);

// These find the methods in the tables of other files; null for unknown methods.
AppMethod FindContextMethod(uint32_t id);  // for contexts and machines: AppContextMethods.cpp
AppMethod FindFileMethod(uint32_t id);     // for files that stay unloaded: AppFileMethods.cpp
AppMethod FindToolMethod(uint32_t id);     // for tools: AppToolMethods.cpp
AppMethod FindSceneMethod(uint32_t id);    // for 3-D scenes: SceneCalls.cpp
