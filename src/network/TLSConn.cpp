/*
 * Runs TLS over a socket that stays the caller's: handshake, reading, writing and the check of the
 * peer. The calls that move data go through Run, which empties the error queue, keeps SIGPIPE away
 * and preserves errno. TLSConn_GetError then reads both the queue and errno, so nothing may come
 * between it and the call that failed. When the handshake is over, AfterStep has DecodeX509Error
 * look at the verification result, the host name and the digests, and only then answers 0.
 */
#include <arpa/inet.h>
#include <sys/socket.h>

#include <algorithm>
#include <cerrno>
#include <climits>
#include <csignal>
#include <memory>
#include <new>

#include "mgcore/DebugStream.h"
#include "mgcore/StringUtils.h"
#include "network/QXSSLAPI.h"
#include "network/TLS.h"
#include "network/connect.h"
#include "qxrt/Errors.h"

namespace {

// OpenSSL's writes raise SIGPIPE when the peer has gone, which must not end the process.
class NoBrokenPipeSignal {
public:
    // Blocks the signal for this thread only, and remembers the mask that was there before. errno
    // starts at 0, so that a value found afterwards belongs to this call.
    NoBrokenPipeSignal() {
        sigemptyset(&m_broken);
        sigaddset(&m_broken, SIGPIPE);
        pthread_sigmask(SIG_BLOCK, &m_broken, &m_before);
        errno = 0;
    }
    ~NoBrokenPipeSignal() {
        const int systemError = errno;
        constexpr timespec kNow = {};
        // A write that failed with EPIPE has left a SIGPIPE pending. It is taken away without
        // waiting, before the old mask comes back; otherwise it would be delivered at that moment.
        // errno is put back last, for TLSConn_GetError.
        if (systemError == EPIPE) sigtimedwait(&m_broken, nullptr, &kNow);
        pthread_sigmask(SIG_SETMASK, &m_before, nullptr);
        errno = systemError;
    }
    NoBrokenPipeSignal(const NoBrokenPipeSignal&) = delete;
    NoBrokenPipeSignal& operator=(const NoBrokenPipeSignal&) = delete;

private:
    sigset_t m_broken, m_before;
};

template <class Call>
int Run(Call call) {
    const QXSSLAPI* const api = TLSApi();
    if (!api) return -1;
    // SSL_get_error looks into the queue, too: an old error there would make a plain wait look
    // like a failure.
    api->ERR_clear_error();
    const NoBrokenPipeSignal scope;
    return call(*api);
}

struct AlternativeName {  // has the layout that OpenSSL uses
    int type;
    // In OpenSSL this is a union. It points to a string for the four types that ReportNames has a
    // label for; for others it may be something else and must not be read as one.
    const asn1_string_st* text;
};

void ReportNames(const QXSSLAPI& api, const x509_st* certificate, const std::string& host) {
    constexpr int kCommonName = 13, kAlternativeNames = 85;
    char name[1024] = "";
    api.X509_NAME_get_text_by_NID(api.X509_get_subject_name(certificate), kCommonName, name, sizeof name);
    DbgMsg(kDWarn) << "DecodeX509Error: expected hostname=" << host.c_str()
                   << " but that does not match either the CN or SAN:";
    DbgMsg(kDWarn) << "\tCN=" << name;
    void* const names = api.X509_get_ext_d2i(certificate, kAlternativeNames, nullptr, nullptr);
    for (int i = 0; names && i < api.sk_num(names); i++) {
        const auto& one = *static_cast<const AlternativeName*>(api.sk_value(names, i));
        const char* const label = one.type == 1   ? "\tSAN email="
                                  : one.type == 2 ? "\tSAN DNS="
                                  : one.type == 6 ? "\tSAN URI="
                                  : one.type == 7 ? "\tSAN IP="
                                                  : nullptr;
        uint8_t* text = nullptr;
        if (!label) {
            DbgMsg(kDWarn) << "\tSAN (unknown type=" << one.type << ")";
        } else if (api.ASN1_STRING_to_UTF8(&text, one.text) >= 0) {
            DbgMsg(kDWarn) << label << reinterpret_cast<const char*>(text);
            api.CRYPTO_free(text, "", 0);
        }
    }
    if (names) api.GENERAL_NAMES_free(names);
}

// Without verify only the group that starts with 18 is forgiven: 18 then gives kErrNone instead of
// kErrTLSUntrusted. 10 stays kErrTLSExpired either way, and a number that isn't listed is refused.
MgErr DecodeVerifyResult(long result, bool verify) {
    switch (result) {
        case 0:
            return kErrNone;
        case 9:
            return kErrTLSNotYetValid;
        case 10:
            return kErrTLSExpired;
        case 18:
        case 19:
        case 20:
        case 21:
        case 23:
        case 24:
        case 66:  // the key of an old device is too short, or that of its authority
        case 67:
        case 79:  // what 24 meant before OpenSSL 3
            return verify ? MgErr{kErrTLSUntrusted} : MgErr{kErrNone};
        case 62:
        case 63:
        case 64:
            return kErrTLSWrongHost;
        case 68:
            return kErrTLSWeakDigest;
        default:
            return kErrTLSUntrusted;
    }
}

// Checks how the certificates were signed. A root certificate is trusted for another reason than its own signature.
MgErr CheckDigests(const QXSSLAPI& api, const ssl_st* ssl) {
    constexpr int kMD5 = 4, kSHA = 41, kSHA1 = 64;
    const void* const chain = api.SSL_get_peer_cert_chain(ssl);
    const bool isDebugging = TLSIsDebugging();
    for (int i = 0; chain && i < api.sk_num(chain); i++) {
        auto* const one = static_cast<x509_st*>(api.sk_value(chain, i));
        if (isDebugging)
            DbgMsg(kDPrintf) << "DecodeX509Error: chain[" << i << "] " << TLSCertSummary(one).text
                             << " alg=" << TLSCertSigAlgName(one);
        int digest = 0;
        // X509_check_issued answers 0 when a certificate has issued itself, so the test passes
        // over roots. An intermediate signed with SHA-1 goes on, gets digest 64 and ends the
        // check.
        if (!api.X509_check_issued(one, one) || !api.OBJ_find_sigid_algs(TLSCertSigNid(one), &digest, nullptr))
            continue;
        if (digest != kMD5 && digest != kSHA && digest != kSHA1) continue;
        DbgMsg(kDWarn) << "DecodeX509Error: Digest algorithm rejected for the following certificate:\nchain[" << i
                       << "] " << TLSCertSummary(one).text << " alg=" << TLSCertSigAlgName(one);
        return kErrTLSWeakDigest;
    }
    return kErrNone;
}

// True for an address: certificates list addresses apart from names.
bool IsAddress(const std::string& host) {
    in6_addr address;
    return inet_pton(AF_INET, host.c_str(), &address) == 1 || inet_pton(AF_INET6, host.c_str(), &address) == 1;
}

// OpenSSL accepts every peer during the handshake; this decides whether it is the right one.
MgErr DecodeX509Error(const TLSConn& conn) {
    const QXSSLAPI& api = *TLSApi();
    const long result = api.SSL_get_verify_result(conn.ssl);
    const MgErr err = DecodeVerifyResult(result, conn.verify);
    if (result)
        DbgMsg(kDPrintf) << "DecodeX509Error: SSL_get_verify_result=" << result << " ("
                         << api.X509_verify_cert_error_string(result) << ") -> " << err;
    if (err) return err;
    struct Free {
        void operator()(x509_st* certificate) const { TLSApi()->X509_free(certificate); }
    };
    const std::unique_ptr<x509_st, Free> peer(api.SSL_get_peer_certificate(conn.ssl));
    // OpenSSL also reports 0 when the peer sent no certificate at all, so that has to be caught
    // here. It passes only if neither verify nor a host was asked for.
    if (!peer) return conn.verify || !conn.host.empty() ? MgErr{kErrTLSUntrusted} : MgErr{kErrNone};
    if (!conn.host.empty()) {
        constexpr unsigned kNoPartialWildcards = 4;
        const int match = IsAddress(conn.host) ? api.X509_check_ip_asc(peer.get(), conn.host.c_str(), 0)
                                               : api.X509_check_host(peer.get(), conn.host.data(), conn.host.size(),
                                                                     kNoPartialWildcards, nullptr);
        if (match <= 0) ReportNames(api, peer.get(), conn.host);
        // 1 is a match, 0 is none, and a negative number means that the comparison itself failed.
        if (match != 1) return match ? MgErr{kErrGeneric} : MgErr{kErrTLSWrongHost};
    }
    return CheckDigests(api, conn.ssl);
}

MgErr AfterStep(TLSConn* conn, int result) {
    // A result of 1 ends the handshake but says nothing yet about the peer. Any other result must
    // not come out as 0, which callers take for success, so a missing code becomes kErrGeneric.
    if (result == 1) return DecodeX509Error(*conn);
    const MgErr err = TLSConn_GetError(conn, result);
    return err ? err : MgErr{kErrGeneric};
}

}  // namespace

MgErr TLSConn_Create(TLSConn** out, const TLSConf* conf, int descriptor, bool verify, const LStrHandle* host) {
    if (!out || !conf) return kErrBadArg;
    *out = nullptr;
    const QXSSLAPI* const api = TLSApi();
    if (!api) return kErrTLSNotLoaded;
    if (!conf->isFinalized) return kErrTLSNotFinalized;
    api->ERR_clear_error();
    // Deletes the TLSConn on the early ways out, but not ssl, which is a plain pointer: the branch
    // without a stream frees it by hand.
    auto conn = std::make_unique<TLSConn>();
    conn->verify = verify;
    if (host) conn->host = LStrHandleToStdString(*host);
    conn->ssl = api->SSL_new(conf->context);
    if (!conn->ssl) {
        const MgErr err = DecodeOpenSSLErrors();
        return !err || err == kErrGeneric ? MgErr{kErrNoMemory} : err;
    }
    // The 0 leaves the descriptor to the caller: freeing the connection doesn't close the socket.
    bio_st* const stream = api->BIO_new_socket(descriptor, 0);
    if (!stream) {
        api->SSL_free(conn->ssl);
        return kErrNoMemory;
    }
    api->SSL_set_bio(conn->ssl, stream, stream);
    enum { kMode = 33, kSetHostName = 55 };
    constexpr long kPartialWrites = 1, kMovingBuffer = 2;
    // SSL_write may now stop after part of the data, and a repeated write may pass the same bytes
    // at another address.
    api->SSL_ctrl(conn->ssl, kMode, kPartialWrites | kMovingBuffer, nullptr);
    // Tells the server which host is meant; that field takes names, not addresses. The cut affects
    // only this copy, and conn->host keeps the full name for the check.
    std::string name = conn->host.substr(0, 256);
    if (!name.empty() && !IsAddress(name) && api->SSL_ctrl(conn->ssl, kSetHostName, 0, name.data()) != 1)
        DbgMsg(kDWarn) << "TLSConn_Create: SNI on " << name.c_str() << " failed";
    *out = conn.release();
    return kErrNone;
}

MgErr TLSConn_Destroy(TLSConn* conn) {
    if (!conn) return kErrBadArg;
    if (!TLSIsLoaded()) return kErrTLSNotLoaded;
    TLSApi()->ERR_clear_error();
    TLSApi()->SSL_free(conn->ssl);
    delete conn;
    return kErrNone;
}

void TLSConn_TellEnd(TLSConn* conn) {
    Run([&](const QXSSLAPI& api) { return api.SSL_shutdown ? api.SSL_shutdown(conn->ssl) : 0; });
}

int TLSConn_Read(TLSConn* conn, void* buffer, size_t length) {
    // OpenSSL counts in int. Of 3,000,000,000 bytes, 2,147,483,647 are asked for, and the result
    // tells how many were read.
    const int size = static_cast<int>(std::min<size_t>(length, INT_MAX));
    return Run([&](const QXSSLAPI& api) { return api.SSL_read(conn->ssl, buffer, size); });
}
int TLSConn_Write(TLSConn* conn, const void* buffer, size_t length) {
    const int size = static_cast<int>(std::min<size_t>(length, INT_MAX));
    return Run([&](const QXSSLAPI& api) { return api.SSL_write(conn->ssl, buffer, size); });
}

MgErr TLSConn_GetError(TLSConn* conn, int result) {
    const int systemError = errno;
    const QXSSLAPI* const api = TLSApi();
    if (!api) return kErrTLSNotLoaded;
    enum {
        // The order gives the values 0 to 8 that SSL_get_error returns, so nothing may be inserted
        // or moved.
        kNoError,
        kSSLError,
        kWantRead,
        kWantWrite,
        kWantLookUp,
        kSystemCall,
        kZeroReturn,
        kWantConnect,
        kWantAccept
    };
    // Has to come before DecodeOpenSSLErrors, which empties the queue that SSL_get_error looks at.
    const int error = api->SSL_get_error(conn->ssl, result);
    conn->wantsWrite = error == kWantWrite;
    if (systemError && systemError != EINPROGRESS && systemError != EAGAIN)
        DbgMsg(kDPrintf) << "TLSConn_GetError: SSL_get_error=" << error << " osErr=" << systemError
                         << ", OpenSSL error list follows:";
    switch (error) {
        case kNoError:
            return kErrNone;
        case kWantRead:
        case kWantWrite:
            return kErrInProgress;
        case kZeroReturn:
            return kErrConnectionClosed;
        case kWantConnect:
        case kWantAccept:
            return kErrNotConnected;
        case kSystemCall:
            DecodeOpenSSLErrors();
            // With errno 0 the peer closed the socket without ending TLS first. ECONNRESET, for
            // example, goes through SockToMgErr instead.
            return systemError ? SockToMgErr(systemError) : MgErr{kErrConnectionClosed};
        default: {
            const MgErr err = DecodeOpenSSLErrors();
            return err ? err : MgErr{kErrGeneric};
        }
    }
}

MgErr TLSConn_Connect(TLSConn* conn) {
    if (!TLSIsLoaded()) return kErrTLSNotLoaded;
    return AfterStep(conn, Run([&](const QXSSLAPI& api) { return api.SSL_connect(conn->ssl); }));
}

MgErr TLSConn_Accept(TLSConn* conn) {
    const QXSSLAPI* const api = TLSApi();
    if (!api) return kErrTLSNotLoaded;
    if (!api->SSL_get_privatekey(conn->ssl)) return kErrTLSNoPrivateKey;
    // a client shows its certificate only when the server asks for it
    constexpr int kAskForCertificate = 1;
    // The callback lets each certificate pass, so that the handshake ends and DecodeX509Error can
    // give a precise code. A client may also send none, which is then refused there because verify
    // is set.
    if (conn->verify) api->SSL_set_verify(conn->ssl, kAskForCertificate, [](int, void*) { return 1; });
    return AfterStep(conn, Run([&](const QXSSLAPI&) { return api->SSL_accept(conn->ssl); }));
}

MgErr TLSConn_GetPeerCertChain(const TLSConn* conn, LStrArrayHandle* out) {
    if (!out) return kErrNone;
    const QXSSLAPI* const api = TLSApi();
    if (!api) return kErrTLSNotLoaded;
    const void* const chain = api->SSL_get_peer_cert_chain(conn->ssl);
    // The chain belongs to ssl and isn't freed here. A missing one counts as 0 certificates and
    // gives an empty array.
    const int count = chain ? api->sk_num(chain) : 0;
    MgErr err = LStrArraySetSize(out, count);
    for (int i = 0; i < count && !err; i++)
        err = TLSX509ToDER(static_cast<const x509_st*>(api->sk_value(chain, i)), &(**out)->elt[i]);
    return err;
}
