// Connections to values that have a URL, on any machine. The first connection loads a closed library, which does all
// the work. Without the library every function answers an error.
#pragma once
#include <atomic>

#include "tdcore/IFlexData.h"

class IKelvastCallback;

// The order of the virtual functions of both interfaces is given by the library.
class IKelvastConnection : public IUnknown {
public:
    virtual HResult SetCallback(uint64_t reserved, IKelvastCallback* callback) = 0;  // null ends the calls
    virtual HResult Connect(IZDStr* url, uint32_t access, uint32_t reserved) = 0;
    virtual HResult Disconnect() = 0;
    virtual HResult ConnectWithFlags(uint32_t access) = 0;
    virtual HResult Reserved7() = 0;
    virtual HResult Reserved8() = 0;
    virtual HResult SetFlexData(IFlexData* value) = 0;
    virtual HResult Reserved10() = 0;
    virtual HResult GetStatus(uint64_t reserved, uint32_t* status, HResult* error, IZDStr* message) = 0;
#define KELVAST_RESERVED(X) \
    X(12) X(13) X(14) X(15) X(16) X(17) X(18) X(19) X(20) X(21) X(22) X(23) X(24) X(25) X(26) X(27) X(28) X(29) X(30)
#define X(slot) virtual HResult Reserved##slot() = 0;
    KELVAST_RESERVED(X)
#undef X
    virtual HResult SetBufferLimits(int32_t maxBytes, int32_t maxPackets) = 0;  // needs version 420 of the library

protected:
    ~IKelvastConnection() = default;
};

// Is called on threads of the library.
class IKelvastCallback : public IUnknown {
public:
    virtual HResult OnDataUpdated(void* context, IFlexData* value) = 0;
    virtual HResult OnStatusUpdated(void* context, uint32_t status, HResult error, IZDStr* message) = 0;
    virtual HResult GetTrevanoSession(void*, void*, IUnknown** session) = 0;
    virtual ~IKelvastCallback() = default;
};

enum KelvastStatus : uint32_t {
    kKelvastNotConnected = 1,  // with an error: an attempt to connect has failed
    kKelvastConnected = 2,
    kKelvastIdle = 3,
    kKelvastFailed = 4,
    kKelvastReconnecting = 5,
};

constexpr HResult kKelvastNoConnection = static_cast<HResult>(0x800401F8);

// Puts an error of the engine into the library's form.
HResult MakeKelvastHResult(MgErr err);
MgErr KelvastHResultToMgErr(HResult result);

// One connection, with the functions that are called for its news.
class KelvastBaseClass : public IKelvastCallback {
public:
    KelvastBaseClass();
    KelvastBaseClass(const KelvastBaseClass&) = delete;
    KelvastBaseClass& operator=(const KelvastBaseClass&) = delete;

    HResult QueryInterface(const InterfaceId& id, void** object) override;  // adds no reference
    uint32_t AddRef() override { return ++m_refCount; }
    uint32_t Release() override;  // the last release waits until no callback is under way
    HResult OnDataUpdated(void* context, IFlexData* value) override;
    HResult OnStatusUpdated(void*, uint32_t, HResult, IZDStr*) override { return kHResultOK; }
    HResult GetTrevanoSession(void*, void*, IUnknown** session) override;

    HResult Connect(IZDStr* url, uint32_t access);
    HResult Disconnect();
    HResult ConnectWithFlags(uint32_t access);
    HResult SetFlexData(IFlexData* value);
    HResult SetBufferLimits(int32_t maxBytes, int32_t maxPackets);
    // The last three may be null.
    HResult GetStatus(uint32_t* status, HResult* error, IZDStr* message);
    // Reports a status of the engine's own in place of the connection's.
    void UseLocalStatus() { m_hasLocalStatus = true; }
    void SetLocalStatus(uint32_t status, HResult error, const char* text, int32_t length);

    IKelvastConnection* GetConnection() const { return m_connection; }
    MgErr LoadError() const { return m_loadError; }  // the error of loading the library

protected:
    ~KelvastBaseClass() override;
    class CallbackScope {  // must surround each callback
    public:
        explicit CallbackScope(KelvastBaseClass& object) : m_object(object) { m_object.m_callbacks++; }
        ~CallbackScope() { m_object.m_callbacks--; }
        CallbackScope(const CallbackScope&) = delete;
        CallbackScope& operator=(const CallbackScope&) = delete;

    private:
        KelvastBaseClass& m_object;
    };

private:
    IKelvastConnection* m_connection = nullptr;
    std::atomic<uint32_t> m_refCount{1};
    std::atomic<uint32_t> m_callbacks{0};
    bool m_hasLocalStatus = false;
    uint32_t m_localStatus = kKelvastNotConnected;
    HResult m_localError = kHResultOK;
    LStrHandle m_localMessage = nullptr;
    MgErr m_loadError = kErrNone;
    bool m_takesLimits = false;
};

// Call it with the end of the last connection; the next connection loads the library again.
void ReleaseKelvastLibrary();

// The session transport, of which the process has one.
class ITrevanoSession : public IUnknown {  // the order is given by the library
public:
    virtual HResult Reserved3() = 0;
    virtual HResult Reserved4() = 0;
    virtual HResult Start() = 0;

protected:
    ~ITrevanoSession() = default;
};
void InitTrevano();
void UninitTrevano();
