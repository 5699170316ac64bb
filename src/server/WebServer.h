// The web server of the application, which other libraries supply (server/WebServerModule.h). Viewers of panels come in
// through it. There are up to three: that of the application, one for services that are debugged, one for its own
// services. Each starts and stops on a thread of its own, one request after the other.
#pragma once
#include "mgcore/PathRef.h"
#include "server/AccessLists.h"

class AsyncRef;
class IServiceObject;

struct WebServerSettings {
    bool isEnabled = false;
    std::vector<std::string> tcpTexts{"c+*"};  // who may see panels; "c+" also operates them
    std::vector<std::string> viTexts{"+*"};    // which panels
    TCPAccessList tcpAccess;                   // these two SetWebServerSettings makes of them
    VIAccessList viAccess;
    bool makesJpegs = true;  // of panels; otherwise PNGs
    int32_t colorDepth = 0;  // 0: that of the screen
    int32_t jpegQuality = 80, pngCompression = -1, snapshotTimeoutMs = 10000;
    bool showsWholePanels = false;  // otherwise what the window shows
    uint16_t debugPort = 8015;
    PathRef configFile, deployFolder;
};
std::shared_ptr<const WebServerSettings> GetWebServerSettings();  // any thread; never null
void SetWebServerSettings(WebServerSettings settings);            // on the UI thread

enum WebServerKind : uint32_t { kAppWebServer, kDebugWebServer, kWebServices, kWebServerKinds };

IServiceObject* GetWebServerService();  // from its start on those run that the settings want

// The requester, which may be null, learns on the UI thread how it went. It is told 0 when nothing changes.
MgErr WebServerSetStatus(WebServerKind kind, bool on, AsyncRef* requester = nullptr);
MgErr WebServerSetConfigFile(const PathRef* file, AsyncRef* requester);  // null: that of the settings
void WebServerWait(WebServerKind kind);  // until it has done all that it was asked for; on the UI thread

// Of the application's own. Nothing (1 for paths) while it starts, stops or doesn't run. Nobody waits here.
bool WebServerIsEnabled();  // it runs, or is to run soon
bool WebServerIsRunning();
MgErr WebServerGetRootPath(PathRef* path);
MgErr WebServerSetRootPath(const PathRef& path);
uint16_t GetInUseWebServerPort();
MgErr SetInUseWebServerPort(uint16_t port);
MgErr WebServerGetServerLoggingInfo(PathRef* path, bool* logs);  // either may be null
MgErr WebServerSetLoggingPath(const PathRef& path);
MgErr WebServerSetLoggingStatus(bool on);
int32_t WebServerGetNumericSetting();
MgErr WebServerSetNumericSetting(uint32_t value);

PathRef GetWebServerDirectory();
PathRef GetWebServerDefaultsPath();
MgErr StartDebugWebServer(uint16_t* port);  // answers the port of one that runs; 42: it can't. On the UI thread
MgErr UnregisterAllDebugWebServices();      // 42: it doesn't answer
