#include "qxrt/Client.h"

#include <unistd.h>

#include <atomic>
#include <mutex>
#include <new>

#include "appcore/EngineCore.h"
#include "mgcore/DebugStream.h"

struct CQXClient {
    uint32_t kind;
};

static std::mutex gMutex;  // guards the count, and the engine's start and end
static int32_t gClientCount;
static std::atomic<pid_t> gProcess;  // that runs the engine, or 0

// It has the engine's memory, but none of its threads; whoever held the mutex then never lets go of it here.
static bool IsForkedChild() {
    const pid_t process = gProcess;
    return process && process != getpid();
}

static MgErr AddClient(const char* prefPath) {
    if (IsForkedChild()) return kErrNotSupported;
    std::lock_guard hold(gMutex);
    if (gClientCount == 0) {
        if (MgErr err = StartEngineCore(0, nullptr, prefPath)) return err;
        gProcess = getpid();
    }
    gClientCount++;
    return kErrNone;
}

static void RemoveClient() {
    if (IsForkedChild()) return;
    std::lock_guard hold(gMutex);
    if (gClientCount <= 0 || --gClientCount) return;
    StopEngineCore();
    gProcess = 0;
}

static MgErr MakeClient(QXClientRef* client, uint32_t kindAndOptions) {
    const uint32_t kind = kindAndOptions & 0x00FFFFFF;
    uint32_t options = kindAndOptions & 0xFF000000;
    if (options & kCreateDefaultProjectWhichLoadsProviders) {
        if (kind != kGenericClient) {
            DbgMsg(kDWarnInternal) << "Passing kCreateDefaultProjectWhichLoadsProviders into InitQXClient on "
                                      "non-generic client kind.";
            return kErrBadArg;
        }
        options &= ~kCreateDefaultProjectWhichLoadsProviders;
    }
    if (options) {
        DbgMsg(kDWarnInternal) << "Passing unknown options=" << static_cast<int32_t>(options) << " in InitQXClient.";
        return kErrBadArg;
    }
    if (kind < kLibraryClient || kind > kAssemblyClient) return kErrNoMemory;  // the code that hosts know for it
    if (kind == kLibraryClient || kind == kAssemblyClient) return kErrNotSupported;
    *client = new (std::nothrow) CQXClient{kind};
    return *client ? kErrNone : kErrNoMemory;
}

MgErr InitQXClient2(QXClientRef* client, uint32_t kindAndOptions, void*, const char* prefPath) {
    if (MgErr err = AddClient(prefPath)) return err;
    if (!client) return kErrNone;
    *client = nullptr;
    const MgErr err = MakeClient(client, kindAndOptions);
    if (err) RemoveClient();
    return err;
}

MgErr InitQXClient(QXClientRef* client, uint32_t kindAndOptions, void* arguments) {
    return InitQXClient2(client, kindAndOptions, arguments, nullptr);
}

MgErr UninitQXClient(QXClientRef client) {
    delete client;
    RemoveClient();
    return kErrNone;
}

MgErr UninitQXClientNoDelay(QXClientRef client) {
    return UninitQXClient(client);
}
