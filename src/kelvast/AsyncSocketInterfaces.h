// The interfaces of asynchronous sockets. The order of the virtual functions is given by the library.
#pragma once
#include "qxrt/Threads.h"
#include "wuq_shared/IUnknown.h"

class IZDAsyncSocketClient {  // is told of news, on any thread
public:
    virtual uint32_t AddRef() = 0;
    virtual uint32_t Release() = 0;
    virtual void OnConnected(HResult error) = 0;
    virtual void OnDataAvailable(HResult error) = 0;  // the client then calls Read
    virtual void OnWriteDone(HResult error) = 0;
    virtual void OnClosed(HResult error) = 0;

protected:
    ~IZDAsyncSocketClient() = default;
};

class IZDAsyncSocket : public IUnknown {
public:
    virtual HResult Connect(IZDAsyncSocketClient* client, uint64_t reserved, IZDStr* address, int32_t timeoutMs) = 0;
    virtual HResult Reserved4() = 0;
    virtual HResult Reserved5() = 0;
    virtual HResult GetHostName(IZDStr* name) = 0;
    virtual HResult Reserved7() = 0;
    virtual HResult Close() = 0;
    virtual HResult Read(void* buffer, uint32_t size, uint32_t* got) = 0;  // reads the data that have come
    virtual HResult Write(const void* data, uint32_t size, int32_t timeoutMs) = 0;
    virtual uint32_t GetLastError() = 0;
    virtual ~IZDAsyncSocket() = default;
    virtual void SetLastError(uint32_t error) = 0;
};

class IZDAsyncSocketThreadProvider : public IUnknown {
public:
    using TimerProc = void (*)(void* argument);
    virtual HResult CreateThread(ThThreadProc entry, void* argument) = 0;
    virtual HResult CreateThreadWithTimer(ThThreadProc entry, void* argument, TimerProc timer, void* timerArgument) = 0;
    virtual HResult ProcessPendingThreadEvents() = 0;
    virtual HResult GetThread(ThThread** thread) = 0;
    // Waits until the thread has ended; null: for the provider's own thread.
    virtual HResult StopThread(ThThread thread) = 0;
    virtual ~IZDAsyncSocketThreadProvider() = default;
};
