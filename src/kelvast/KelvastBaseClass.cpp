#include "kelvast/KelvastBaseClass.h"

#include <cstring>
#include <mutex>
#include <thread>

#include "InterfaceToData/QXDataInterface.h"
#include "execsupp/TextResults.h"
#include "extcode/ExternalCode.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "qxrt/ClassInstances.h"
#include "qxrt/Connections.h"
#include "qxrt/Windows.h"

namespace {

constexpr uint32_t kFirstError = 18000;  // the library's numbers for errors of the engine begin here
constexpr uint32_t kEngineErrors = 0x800A0000;

// Keeps the library loaded while there is a connection, and until the service ends.
class ClientLibrary {
public:
    MgErr NewConnection(IKelvastConnection** connection, bool* takesLimits) {
        const std::lock_guard lock(m_mutex);
        m_isWanted = true;
        if (const MgErr err = Load()) return err;
        constexpr uint32_t kVersion = 2, kFirstWithLimits = 420;
        constexpr uint64_t kConnection = 1;
        m_setClassCreator(reinterpret_cast<void*>(CreateQXClassInstance));
        m_createInstance(0, kConnection, connection, 0);
        uint32_t version = 0;
        if (m_getModuleInfo) m_getModuleInfo(kVersion, &version);
        *takesLimits = version >= kFirstWithLimits;
        m_connections += *connection != nullptr;
        return kErrNone;
    }
    void ConnectionEnded() {
        const std::lock_guard lock(m_mutex);
        m_connections--;
        UnloadIfIdle();
    }
    void ServiceEnded() {
        const std::lock_guard lock(m_mutex);
        m_isWanted = false;
        UnloadIfIdle();
    }

private:
    template <class Function>
    MgErr Find(const char* name, Function** function) {
        return LoadExternalFunc(name, m_library, reinterpret_cast<ExtProc*>(function));
    }
    MgErr Load() {
        if (m_library) return kErrNone;
        MgErr err = LoadLibFromResDir("libzdvelkas.so", &m_library);
        if (!err) err = Find("ZDSetQXClassCreator", &m_setClassCreator);
        if (!err) err = Find("ZDVelkasCreateInstance", &m_createInstance);
        if (!err) err = Find("ZDVelkasTerminateApp", &m_terminateApp);
        if (err) {
            Unload();
            return err;
        }
        if (Find("ZDGetModuleInfo", &m_getModuleInfo)) m_getModuleInfo = nullptr;
        return kErrNone;
    }
    void UnloadIfIdle() {
        if (m_isWanted || m_connections || !m_library) return;
        m_terminateApp();
        Unload();
    }
    void Unload() {
        if (m_library) UnloadExternalLib(m_library);
        m_library = nullptr;
    }

    std::mutex m_mutex;  // guards all other fields
    ExtLib_t* m_library = nullptr;
    uint32_t m_connections = 0;
    bool m_isWanted = false;
    void (*m_setClassCreator)(void* creator) = nullptr;
    HResult (*m_createInstance)(uint64_t, uint64_t kind, IKelvastConnection** connection, uint64_t) = nullptr;
    void (*m_terminateApp)() = nullptr;
    HResult (*m_getModuleInfo)(uint32_t what, uint32_t* value) = nullptr;
};
ClientLibrary gClient;

bool WantsNoConnections() {
    uint32_t value = 0;
    return !GetManagerLong(&value, 12) && value;
}

}  // namespace

void ReleaseKelvastLibrary() {
    gClient.ServiceEnded();
}

HResult MakeKelvastHResult(MgErr err) {
    return err ? static_cast<HResult>(kEngineErrors | (kFirstError + static_cast<uint32_t>(err))) : kHResultOK;
}
MgErr KelvastHResultToMgErr(HResult result) {
    const uint32_t code = static_cast<uint32_t>(result) & 0xFFFF;
    const bool isOfEngine = (static_cast<uint32_t>(result) & 0xFFFF0000) == kEngineErrors;
    return isOfEngine && code > kFirstError && code < kFirstError + 2000 ? static_cast<MgErr>(code - kFirstError)
                                                                         : HResultToMgErr(result);
}

KelvastBaseClass::KelvastBaseClass() {
    if (!WantsNoConnections()) m_loadError = gClient.NewConnection(&m_connection, &m_takesLimits);
}
KelvastBaseClass::~KelvastBaseClass() {
    if (m_connection) {
        m_connection->Release();
        gClient.ConnectionEnded();
    }
    DSDisposeHandleVar(reinterpret_cast<UHandle*>(&m_localMessage));
}

HResult KelvastBaseClass::QueryInterface(const InterfaceId& id, void** object) {
    InterfaceId other = kIUnknownId;  // an identifier that some callers use instead
    other.words[2] = 0xC000;
    if (id != kIUnknownId && id != other) return kHResultFail;
    *object = static_cast<IKelvastCallback*>(this);
    return kHResultOK;
}
uint32_t KelvastBaseClass::Release() {
    const uint32_t left = --m_refCount;
    if (left) return left;
    if (m_connection) m_connection->SetCallback(0, nullptr);  // an attempt to connect may have succeeded after the end
    while (m_callbacks) std::this_thread::yield();
    delete this;
    return 0;
}

HResult KelvastBaseClass::OnDataUpdated(void* context, IFlexData* value) {
    DbgMsg(kDPrintf) << "OnDataUpdated[" << context << "] TopType[" << DbgFmtNum("0x%08x", value->GetFlexTypeCode())
                     << "]";
    return kHResultOK;
}
HResult KelvastBaseClass::GetTrevanoSession(void*, void*, IUnknown** session) {
    *session = static_cast<IUnknown*>(::GetTrevanoSession());
    return kHResultOK;
}

HResult KelvastBaseClass::Connect(IZDStr* url, uint32_t access) {
    if (!m_connection) return kKelvastNoConnection;
    m_connection->SetCallback(0, this);
    return m_connection->Connect(url, access, 0);
}
HResult KelvastBaseClass::Disconnect() {
    if (!m_connection) return kKelvastNoConnection;
    const HResult result = m_connection->Disconnect();
    m_connection->SetCallback(0, nullptr);
    return result;
}
HResult KelvastBaseClass::ConnectWithFlags(uint32_t access) {
    return m_connection ? m_connection->ConnectWithFlags(access) : kKelvastNoConnection;
}
HResult KelvastBaseClass::SetFlexData(IFlexData* value) {
    return m_connection ? m_connection->SetFlexData(value) : kKelvastNoConnection;
}
HResult KelvastBaseClass::SetBufferLimits(int32_t maxBytes, int32_t maxPackets) {
    if (!m_connection || !m_takesLimits) return kKelvastNoConnection;
    m_connection->SetBufferLimits(maxBytes, maxPackets);
    return kHResultOK;
}

HResult KelvastBaseClass::GetStatus(uint32_t* status, HResult* error, IZDStr* message) {
    if (!m_hasLocalStatus)
        return m_connection ? m_connection->GetStatus(0, status, error, message) : kKelvastNoConnection;
    if (status) *status = m_localStatus;
    if (error) *error = m_localError;
    const std::string_view text = TextOf(m_localMessage);
    if (message && message->SetLength(static_cast<int32_t>(text.size())) >= 0 && !text.empty())
        std::memcpy(message->GetWritableData(), text.data(), text.size());
    return kHResultOK;
}
void KelvastBaseClass::SetLocalStatus(uint32_t status, HResult error, const char* text, int32_t length) {
    if (!m_hasLocalStatus) return;
    m_localStatus = status;
    m_localError = error;
    SetText(&m_localMessage, {text, static_cast<size_t>(length)});
}

// The transport.

namespace {

struct Transport {
    std::mutex mutex;  // guards the other fields
    ExtLib_t* library = nullptr;
    HResult (*newSession)(ITrevanoSession** session) = nullptr;
    void (*startSockets)() = nullptr;
    void (*endSockets)() = nullptr;
    bool isLoaded = false, isMade = false;  // isMade: making the transport has been tried
    ITrevanoSession* session = nullptr;
} gTransport;

}  // namespace

void InitTrevano() {
    const std::lock_guard lock(gTransport.mutex);
    MgErr err = kErrNone;
    const auto find = [&err](const char* name, auto** function) {
        if (!err) err = LoadExternalFunc(name, gTransport.library, reinterpret_cast<ExtProc*>(function));
    };
    if (!gTransport.library) {
        err = LoadExternalLib("libtolvane.so", &gTransport.library, nullptr);
        find("NewTrevanoSession", &gTransport.newSession);
        find("TrevanoSocketStartup", &gTransport.startSockets);
        find("TrevanoSocketCleanup", &gTransport.endSockets);
    }
    gTransport.isLoaded = !err;
    if (!err) return;
    DbgMsg(kDPrintf) << "Could not load trevano DLL.  Error " << err;
    if (gTransport.library) UnloadExternalLib(gTransport.library);
    gTransport.library = nullptr;
}

void* GetTrevanoSession() {
    const std::lock_guard lock(gTransport.mutex);
    if (!gTransport.isLoaded) return nullptr;
    if (!gTransport.isMade) {
        gTransport.startSockets();
        gTransport.newSession(&gTransport.session);
        if (gTransport.session) gTransport.session->Start();
        gTransport.isMade = true;
    }
    if (gTransport.session) gTransport.session->AddRef();
    return static_cast<IUnknown*>(gTransport.session);
}

void UninitTrevano() {
    const std::lock_guard lock(gTransport.mutex);
    if (gTransport.isMade) {
        if (gTransport.session) gTransport.session->Release();
        gTransport.endSockets();
    }
    gTransport.session = nullptr;
    gTransport.isMade = gTransport.isLoaded = false;
}
