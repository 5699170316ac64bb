// The web server is a library that others supply, as are the plug-ins that it serves requests by. These are the faces
// that it shows the engine, and the engine shows it: the order of the functions is fixed.
#pragma once
#include <sys/types.h>

#include "mgcore/MgTypes.h"

class IWebServer {
public:
    virtual MgErr Start(const char* folder, const char* configFile, int32_t reserved) = 0;
    virtual MgErr Stop() = 0;
    virtual void Release() = 0;  // it is gone then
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
using GetIWebServerProc = IWebServer* (*)();  // "GetIWebServer"

// A connection that the web server has taken for the engine. Reading and writing never wait: -1 says that there is
// nothing now, and what is less, the negative number of an error.
class IWebConnection {
public:
    virtual void Release() = 0;  // closes it
    virtual uint16_t GetPort() = 0;
    virtual const char* GetPeerAddress() = 0;
    virtual int32_t GetSocket() = 0;  // for waiting
    virtual ssize_t Read(void* bytes, size_t size) = 0;
    virtual ssize_t Write(const void* bytes, size_t size) = 0;

protected:
    ~IWebConnection() = default;
};

struct WebServerCallbacks {  // for plug-ins; any thread may call them
    uint64_t version;        // 1
    // A picture of a VI's panel; null when there is none. Parameters that are null are those of the settings.
    void* (*SnapshotAcquire)(const char* viName, const uint32_t* format, const uint32_t* depth,
                             const uint32_t* jpegQuality, const uint32_t* pngCompression, const uint32_t* wholePanel,
                             uint32_t reserved);
    void (*SnapshotRelease)(void* snapshot);
    uint32_t (*SnapshotGetData)(void* snapshot, const void** bytes);  // the size
    int32_t (*HostAllowed)(const char* host);
    int32_t (*AdoptRemotePanelConnection)(IWebConnection* connection);  // 0: the engine has it
};
using SetCallbackProc =
    int32_t (*)(const WebServerCallbacks* callbacks);  // "SetQXCallback_" and the file's name; 0: too old
