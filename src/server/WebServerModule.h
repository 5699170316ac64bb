// The interfaces between the engine and its web server, a library that others supply, and the plug-ins that serve the
// requests. The order of the functions is fixed.
#pragma once
#include <sys/types.h>

#include "mgcore/MgTypes.h"

class IWebServer {
public:
    virtual MgErr Start(const char* folder, const char* configFile, int32_t reserved) = 0;
    virtual MgErr Stop() = 0;
    virtual void Release() = 0;  // destroys the server
    virtual uint8_t IsRunning() = 0;
    virtual MgErr GetRootPath(char* path, int32_t size) = 0;
    virtual MgErr SetRootPath(const char* path) = 0;
    virtual MgErr GetLoggingInfo(char* path, int32_t size, int32_t* status) = 0;
    virtual MgErr SetLoggingStatus(int32_t on) = 0;
    virtual MgErr SetLoggingPath(const char* path) = 0;
    virtual int32_t GetNumericSetting() = 0;
    virtual MgErr SetNumericSetting(uint32_t value) = 0;
    virtual uint16_t GetPort() = 0;
    virtual MgErr SetPort(uint16_t port) = 0;
    virtual MgErr DebugStarted() = 0;

protected:
    ~IWebServer() = default;
};
using GetIWebServerProc = IWebServer* (*)();  // exported as "GetIWebServer"

// A connection that the web server has accepted for the engine. Reading and writing never wait: -1 says that nothing
// can be done now, lower values are negative numbers of errors.
class IWebConnection {
public:
    virtual void Release() = 0;  // closes the connection
    virtual uint16_t GetPort() = 0;
    virtual const char* GetPeerAddress() = 0;
    virtual int32_t GetSocket() = 0;  // the socket to wait for
    virtual ssize_t Read(void* bytes, size_t size) = 0;
    virtual ssize_t Write(const void* bytes, size_t size) = 0;

protected:
    ~IWebConnection() = default;
};

struct WebServerCallbacks {  // for plug-ins; any thread may call them
    uint64_t version;        // is 1
    // Makes a picture of a VI's panel; null when there is none. Null parameters stand for the settings.
    void* (*SnapshotAcquire)(const char* viName, const uint32_t* format, const uint32_t* depth,
                             const uint32_t* jpegQuality, const uint32_t* pngCompression, const uint32_t* wholePanel,
                             uint32_t reserved);
    void (*SnapshotRelease)(void* snapshot);
    uint32_t (*SnapshotGetData)(void* snapshot, const void** bytes);  // answers the size
    int32_t (*HostAllowed)(const char* host);
    int32_t (*AdoptRemotePanelConnection)(IWebConnection* connection);  // 0: the engine has taken the connection
};
using SetCallbackProc =
    // Exported as "SetQXCallback_" and the file's name; answers 0 for too old a version.
    int32_t (*)(const WebServerCallbacks* callbacks);
