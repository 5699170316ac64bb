// Secures connections. The new socket takes over the descriptor of the old one; the handshake is treated as a connect.
#include <algorithm>
#include <cerrno>
#include <cstring>
#include <mutex>
#include <utility>

#include "mgcore/CookieManager.h"
#include "mgcore/QXExcept.h"
#include "network/ConnectPriv.h"
#include "network/QXSSLAPI.h"
#include "network/connectTLS.h"
#include "network/notify.h"
#include "qxrt/Errors.h"

namespace {

// Presents a TLS session as a QXSocket, so that other code can read and write it like a plain one.
// The session exists from the constructor until Close; after that Recv and Send fail instead of
// falling back to the clear.
class QXSSLSocket final : public QXSocket {
public:
    // After an exception the plain socket still has its descriptor.
    QXSSLSocket(QXSocket& plain, const TLSConf* conf, const LStrHandle* host, bool verify, LStrArrayHandle* chain,
                bool isServer)
        : QXSocket(-1), m_chain(chain), m_isServer(isServer) {
        if (plain.IsSecure()) ThrowMgErr(kErrBadArg, "socket is already secure");
        if (const MgErr err = TLSConn_Create(&m_conn, conf, plain.Descriptor(), verify, host))
            ThrowMgErr(err, "Unable to create TLS connection");
        // Taken last, because everything above can throw. TLSConn_Create already got the same
        // number, so the session goes on using it.
        m_descriptor = plain.TakeDescriptor();
    }
    ~QXSSLSocket() override { Close(); }

    int Close() override {  // does not close the descriptor
        if (!m_conn) return 0;
        // The peer is told of the end if no record is half sent and the last call succeeded or
        // merely had to wait. Within a begun record the notice would land where the peer expects
        // the rest of that record.
        if (m_begun.empty() && (!m_lastError || m_lastError == EAGAIN)) TLSConn_TellEnd(m_conn);
        // m_conn becomes null here, so a second Close, such as the destructor's, returns 0 at
        // once.
        return TLSConn_Destroy(std::exchange(m_conn, nullptr));
    }
    MgErr Handshake(MgErr) override {
        const MgErr err = m_isServer ? TLSConn_Accept(m_conn) : TLSConn_Connect(m_conn);
        if (err == kErrInProgress) return err;
        // Reached when the handshake has ended, well or badly; while it is in progress, m_chain is
        // kept for the next call. Giving it up here ensures that the caller's handle isn't written
        // to later. The handshake's own error goes before one from reading the chain.
        const MgErr chainErr = TLSConn_GetPeerCertChain(m_conn, std::exchange(m_chain, nullptr));
        return err ? err : chainErr;
    }
    ssize_t Recv(void* buffer, size_t length) override {
        return Result(m_conn ? TLSConn_Read(m_conn, buffer, length) : -1);
    }
    ssize_t Send(const void* buffer, size_t length) override;
    int LastError() const override { return m_lastError; }
    bool WaitsForReadable() const override { return !WaitsForWritable(); }
    // TLS may have to write during a Recv or read during a Send, so the direction to wait for
    // comes from the session, not from the call.
    bool WaitsForWritable() const override { return m_conn && m_conn->wantsWrite; }
    // Stays true after Close, so a connection whose handshake failed can't be secured a second
    // time.
    bool IsSecure() const override { return true; }

private:
    // Turns the result of a TLS call into a positive count, or -1 with the reason in m_lastError.
    // A result of 0 becomes -1 too.
    ssize_t Result(int result) {
        m_lastError = !m_conn ? ENOTCONN : result > 0 ? 0 : MgToSockErr(TLSConn_GetError(m_conn, result));
        return result > 0 ? result : -1;
    }

    TLSConn* m_conn = nullptr;
    // Belongs to the caller and may be null. It must stay valid until the handshake ends, which
    // can be after NCTLSStart or NCTLSAccept has returned.
    LStrArrayHandle* m_chain;
    bool m_isServer;
    int m_lastError = 0;
    std::vector<uint8_t> m_begun;  // the part of a record that is still to be sent
};

// A record that was begun must be finished with the same bytes. After a time-out the caller may continue with other
// data: the peer would take the old ones for them.
ssize_t QXSSLSocket::Send(const void* buffer, size_t length) {
    constexpr size_t kLongestRecord = 16384;
    // If a call with 40000 bytes ended with EAGAIN, m_begun holds the first 16384. The next call
    // must offer at least that many, beginning with the same bytes; 100 bytes, or 20000 with
    // another start, fail with ECONNABORTED.
    if (!m_begun.empty() && (length < m_begun.size() || std::memcmp(buffer, m_begun.data(), m_begun.size()))) {
        m_lastError = ECONNABORTED;
        return -1;
    }
    // One call writes at most one record, so no more than 16384 bytes have to be kept for a
    // repeat. A repeat uses the size of the first try even if more is offered now. The caller must
    // send the remainder itself.
    const size_t size = m_begun.empty() ? std::min(length, kLongestRecord) : m_begun.size();
    const ssize_t sent = Result(m_conn ? TLSConn_Write(m_conn, buffer, size) : -1);
    if (sent > 0)
        m_begun.clear();
    else if (m_lastError == EAGAIN && m_begun.empty())
        m_begun.assign(static_cast<const uint8_t*>(buffer), static_cast<const uint8_t*>(buffer) + size);
    return sent;
}

std::mutex gTLSMutex;  // guards the configurations; lock it after the connection mutex
// Created by the first NCTLSConfCreate and disposed of by FinishTLS, so it can be invalid at both
// ends.
CookieJar<TLSConf*> gTLSConfJar;

// The caller must hold gTLSMutex, and keep it while it uses the result, or NCTLSConfDestroy could
// free the configuration meanwhile.
TLSConf* NCTLSConfInfoPtr(uint32_t cookie) {
    TLSConf* conf = nullptr;
    const MgErr err = gTLSConfJar.IsValid() ? gTLSConfJar.GetCookieInfo(cookie, &conf) : MgErr{kErrBadArg};
    if (err) DbgMsg(kDPrintf) << "NCTLSConfInfoPtr: gTLSConfJar.GetCookieInfo returned error " << err << ".";
    return err ? nullptr : conf;
}

// Common part of NCTLSStart and NCTLSAccept. A refusal by the checks leaves the connection as it
// was; a later failure makes it unusable. kErrInProgress means that the handshake goes on in the
// background.
MgErr Secure(const char* who, bool isServer, uint32_t connection, uint32_t configuration, int32_t timeoutMs,
             const LStrHandle* host, bool verify, NCCallback callback, uint64_t refcon, LStrArrayHandle* chain) {
    if (!configuration || timeoutMs < -1) return kErrBadArg;
    if (!TLSIsLoaded()) return kErrNotSupported;
    ConnectionScope scope;
    NConnInfo* const conn = scope.Find(connection);
    if (!conn) return scope.Status() ? scope.Status() : MgErr{kErrBadArg};
    if (conn->kind != kTCP) return kErrBadArg;
    if (!conn->IsOpen()) return kErrConnectionClosed;
    if (conn->socket->IsSecure()) return kErrTLSAlreadySecure;
    if (conn->state || conn->busy) return kErrNetBusy;
    try {
        // Held until the session exists, so that the configuration can't be destroyed between its
        // lookup and its use.
        const std::lock_guard lock(gTLSMutex);
        const TLSConf* const conf = NCTLSConfInfoPtr(configuration);
        if (!conf) return kErrBadArg;
        // The new socket is complete before it replaces the old one. If the constructor throws,
        // conn->socket is still the plain socket, which the handler below shuts down.
        conn->socket = std::make_unique<QXSSLSocket>(*conn->socket, conf, host, verify, chain, isServer);
    } catch (...) {
        QXExcept caught(kErrNone, "", __FILE__, __LINE__);
        const QXExcept& failure = GetExceptionInCatch(caught, __FILE__, __LINE__);
        DbgMsg(kDWarn) << who << " failed: " << failure.GetErrorCode() << ": " << failure.GetDetail();
        shutdown(conn->socket->Descriptor(), SHUT_RDWR);  // nothing may be sent in the clear from now on
        return failure.GetErrorCode();
    }
    conn->pushback = {};  // these bytes came in the clear, and must not count as secured
    conn->events = 0;
    MgErr err = conn->socket->Handshake(kErrNone);
    if (err == kErrInProgress) {
        // The handshake takes the place of a pending connect, and so uses pbWrite. State and
        // time-out are set only once the socket is being watched; otherwise the block is dropped
        // again and the error is returned directly.
        conn->pbWrite = NCNewParamBlock(conn, nullptr, 0, timeoutMs, callback, refcon);
        err = NCWatchPending(conn, conn->pbWrite);
        if (err == kErrInProgress) {
            conn->state = kConnecting;
            NCArmTimeout(conn, &conn->pbWrite);
            return err;
        }
        conn->pbWrite = {};
    }
    if (err) conn->socket->Close();  // a refused peer must not get any data
    return err;
}

// Runs use with the configuration while gTLSMutex is locked, so use must not lock it again. Cookie
// 0 gives kErrBadArg, which is how callers below pass on a null pointer.
template <class Use>
MgErr WithConf(uint32_t cookie, Use use) {
    const std::lock_guard lock(gTLSMutex);
    TLSConf* const conf = cookie ? NCTLSConfInfoPtr(cookie) : nullptr;
    return conf ? use(conf) : MgErr{kErrBadArg};
}

}  // namespace

void FinishTLS() {
    const std::lock_guard lock(gTLSMutex);
    if (!gTLSConfJar.IsValid()) return;
    // The cookies are copied to a list first, since disposing of them changes the jar. The
    // configurations go before TLSUninit.
    CookieList left;
    gTLSConfJar.GetCookieList(&left);
    for (int32_t i = 0; i < CookieListCount(&left); i++) {
        TLSConf* conf = nullptr;
        if (!gTLSConfJar.DisposeCookie(CookieListGetAt(&left, i), &conf)) TLSConf_Destroy(&conf);
    }
    CookieListDispose(&left);
    gTLSConfJar.Dispose();
    TLSUninit();
}

MgErr NCTLSStart(uint32_t connection, uint32_t configuration, int32_t timeoutMs, const LStrHandle* host, bool verify,
                 NCCallback callback, uint64_t refcon, LStrArrayHandle* chain) {
    return Secure("NCTLSStart", false, connection, configuration, timeoutMs, host, verify, callback, refcon, chain);
}
MgErr NCTLSAccept(uint32_t connection, uint32_t configuration, int32_t timeoutMs, bool verify, NCCallback callback,
                  uint64_t refcon, LStrArrayHandle* chain) {
    return Secure("NCTLSAccept", true, connection, configuration, timeoutMs, nullptr, verify, callback, refcon, chain);
}
MgErr NCTLSIsSecure(uint32_t connection, uint8_t* isSecure) {
    *isSecure = 0;
    ConnectionScope scope;
    const NConnInfo* const conn = scope.Find(connection);
    if (!conn) return scope.Status() ? scope.Status() : MgErr{kErrBadArg};
    *isSecure = conn->socket && conn->socket->IsSecure();
    return kErrNone;
}

MgErr NCTLSConfCreate(uint32_t* configuration, int32_t loadCABundle) {
    if (!configuration) return kErrBadArg;
    *configuration = 0;
    {
        // Only the status is needed. The scope ends before gTLSMutex is locked, as no connection
        // is used here.
        const ConnectionScope scope;
        if (scope.Status()) return scope.Status();
    }
    const std::lock_guard lock(gTLSMutex);
    TLSConf* conf;
    if (!gTLSConfJar.IsValid())
        if (const MgErr err = gTLSConfJar.Create()) return err;
    if (const MgErr err = TLSConf_Create(&conf, loadCABundle != 0)) return err;
    *configuration = gTLSConfJar.NewCookie(conf);
    // NewCookie gives 0 on failure, so the configuration has no owner yet and is destroyed here.
    if (*configuration) return kErrNone;
    TLSConf_Destroy(&conf);
    return kErrNoMemory;
}
MgErr NCTLSConfDestroy(const uint32_t* configuration) {
    return WithConf(configuration ? *configuration : 0, [&](TLSConf* conf) {
        // The cookie goes first, under the same lock, so that no lookup can find a configuration
        // that is already destroyed.
        gTLSConfJar.DisposeCookie(*configuration);
        return TLSConf_Destroy(&conf);
    });
}
MgErr NCTLSConfAddPrivateKey(const uint32_t* configuration, const LStrHandle* key,
                             const LStrArrayHandle* certificates) {
    return WithConf(configuration ? *configuration : 0,
                    [&](TLSConf* conf) { return TLSConf_AddPrivateKeyFromMemory(conf, key, certificates); });
}
MgErr NCTLSConfAddCACert(uint32_t configuration, const LStrHandle* certificate) {
    return WithConf(configuration, [&](TLSConf* conf) { return TLSConf_AddCACertificate(conf, certificate); });
}
MgErr NCTLSConfFinalize(const uint32_t* configuration) {
    return WithConf(configuration ? *configuration : 0, TLSConf_Finalize);
}
