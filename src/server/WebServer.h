// The web server of the application, which other libraries supply (server/WebServerModule.h). Viewers of panels connect
// through it. There are up to three servers: the application's, one for services that are debugged, and one for the
// application's own services. Each starts and stops on a thread of its own, one request after the other.
#pragma once
#include "mgcore/PathRef.h"
#include "server/AccessLists.h"

class AsyncRef;
class IServiceObject;

struct WebServerSettings {
    bool isEnabled = false;
    std::vector<std::string> tcpTexts{"c+*"};  // the machines that may see panels; "c+" lets them operate panels, too
    std::vector<std::string> viTexts{"+*"};    // the panels that are served
    TCPAccessList tcpAccess;                   // SetWebServerSettings makes both lists from the texts
    VIAccessList viAccess;
    bool makesJpegs = true;  // pictures of panels are JPEGs; otherwise PNGs
    int32_t colorDepth = 0;  // 0: the depth of the screen
    int32_t jpegQuality = 80, pngCompression = -1, snapshotTimeoutMs = 10000;
    bool showsWholePanels = false;  // otherwise pictures show the part that the window shows
    uint16_t debugPort = 8015;
    PathRef configFile, deployFolder;
};
std::shared_ptr<const WebServerSettings> GetWebServerSettings();  // any thread; never null
void SetWebServerSettings(WebServerSettings settings);            // on the UI thread

enum WebServerKind : uint32_t { kAppWebServer, kDebugWebServer, kWebServices, kWebServerKinds };

IServiceObject* GetWebServerService();  // starts the servers that the settings want

// Tells the requester, which may be null, on the UI thread whether it worked. When nothing changes, that is 0.
MgErr WebServerSetStatus(WebServerKind kind, bool on, AsyncRef* requester = nullptr);
MgErr WebServerSetConfigFile(const PathRef* file, AsyncRef* requester);  // null: the file in the settings
void WebServerWait(WebServerKind kind);  // waits until all requests for the server are done; on the UI thread

// Questions and settings for the application's server. They never wait: they answer nothing (1 for paths) while the
// server starts, stops or doesn't run.
bool WebServerIsEnabled();  // true: the server runs, or is to run soon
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
// Answers the port, also when the server runs already; kErrGeneric: it can't start. On the UI thread.
MgErr StartDebugWebServer(uint16_t* port);
MgErr UnregisterAllDebugWebServices();  // kErrGeneric: the server doesn't answer
