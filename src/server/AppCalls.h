// The methods of the application: AppMethods.cpp has the table that leads to them.
#pragma once
#include "server/VIMethodsPriv.h"

class ThisApp;

struct AppCall {
    ThisApp& application;
    MethodRequest& request;
    MethodParameters given;
};

// Of files: AppFileMethods.cpp.
MgErr GetFileVersion(const AppCall& call);
MgErr GetFileText(const AppCall& call);
MgErr GetFileHelp(const AppCall& call);
MgErr GetFileRevision(const AppCall& call);
MgErr ImportTextsOfVIs(const AppCall& call);

// Of the web server, and of panels that other machines see: AppWebRequests.cpp.
MgErr GetPanelLoad(const AppCall& call);
MgErr OpenRemotePanel(const AppCall& call);
MgErr CloseRemotePanel(const AppCall& call);
MgErr ControlRemotePanel(const AppCall& call);
MgErr ReconfigureWebServer(const AppCall& call);

// Of contexts and machines: AppContextMethods.cpp. Null for others.
using AppMethod = MgErr (*)(const AppCall& call);
AppMethod FindContextMethod(uint32_t id);
AppMethod FindSceneMethod(uint32_t id);    // of 3-D scenes: SceneCalls.cpp
AppMethod FindProjectMethod(uint32_t id);  // of projects and libraries: whoever knows those has it
