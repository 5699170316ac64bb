/*
 * Builds the OpenSSL contexts from which connections are made, and turns key and certificate files
 * into DER strings. TLSConf_Create sets up ciphers and options, the Add functions fill the context
 * while CheckOpen still allows it, and TLSConf_Finalize closes it to changes. The file readers go
 * through OpenFile and ToDER and need no configuration. A common pattern is to empty OpenSSL's
 * error queue, make the calls, and let Failure turn what was queued into one code. Owned frees
 * OpenSSL's objects on each way out.
 */
#include <climits>
#include <cstddef>
#include <memory>
#include <new>
#include <vector>

#include "mgcore/ConfigManager.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "network/QXSSLAPI.h"
#include "network/TLS.h"

static constexpr char kCABundle[] = "/etc/zuldix/zdssl/ca-bundle.crt";

namespace {

// unique_ptr doesn't call it for null, so an empty Owned needs no OpenSSL. An object that does
// exist came through the table, which is why the table isn't tested here.
struct Freer {
    void operator()(x509_st* certificate) const { TLSApi()->X509_free(certificate); }
    void operator()(evp_pkey_st* key) const { TLSApi()->EVP_PKEY_free(key); }
    void operator()(bio_st* file) const { TLSApi()->BIO_free(file); }
};
template <class T>
using Owned = std::unique_ptr<T, Freer>;

// Answers the code of a failure; general is for failures about which OpenSSL tells nothing.
MgErr Failure(MgErr general = kErrGeneric) {
    const MgErr err = DecodeOpenSSLErrors();
    return !err || err == kErrGeneric ? general : err;
}

bool IsEmpty(const LStrHandle* text) {
    return !text || !*text || (**text)->cnt <= 0;
}

template <class T>
MgErr ToDER(int (*encode)(const T*, uint8_t**), const T* object, LStrHandle* out, MgErr general) {
    // Without a buffer, encode only tells the length, so the handle can be sized before the second
    // call writes.
    const int size = encode(object, nullptr);
    if (size <= 0) return Failure(general);
    if (const MgErr err = DSSetHandleSizeOrNewHandle(reinterpret_cast<UHandle*>(out),
                                                     offsetof(LStr, str) + static_cast<size_t>(size)))
        return err;
    (**out)->cnt = size;
    // encode moves the pointer it gets behind the last byte, so it must be a copy.
    uint8_t* to = (**out)->str;
    return encode(object, &to) == size ? MgErr{kErrNone} : Failure(general);
}

Owned<x509_st> ReadX509(const LStrHandle* text) {
    // Also a copy, as d2i_X509 moves it. Callers have to rule out an empty string with IsEmpty
    // first.
    const uint8_t* bytes = (**text)->str;
    return Owned<x509_st>(TLSApi()->d2i_X509(nullptr, &bytes, (**text)->cnt));
}

MgErr CheckOpen(const TLSConf* conf) {
    if (!conf) return kErrBadArg;
    if (!TLSIsLoaded()) return kErrTLSNotLoaded;
    return conf->isFinalized ? MgErr{kErrTLSFinalized} : MgErr{kErrNone};
}

MgErr LoadOSCA(ssl_ctx_st* context) {
    if (TLSIsDebugging()) DbgMsg(kDPrintf) << "LoadOSCA: Attempting to load ZDSSL CA store from '" << kCABundle << "'";
    if (TLSApi()->SSL_CTX_load_verify_locations(context, kCABundle, nullptr) == 1) return kErrNone;
    DbgMsg(kDPrintf) << "SSL_CTX_load_verify_locations failed -- OpenSSL errors to follow:";
    return Failure(kErrTLSNoCABundle);
}

// An unusable cipher list or CA bundle ends it with an error; a refusal of the signature
// algorithms or the strict flag is only logged.
MgErr SetUp(ssl_ctx_st* context, bool loadCABundle) {
    const QXSSLAPI& api = *TLSApi();
    std::string ciphers =
        "ECDHE-ECDSA-AES128-GCM-SHA256:ECDHE-RSA-AES128-GCM-SHA256:DHE-RSA-AES128-GCM-SHA256:"
        "ECDHE-ECDSA-AES256-GCM-SHA384:ECDHE-RSA-AES256-GCM-SHA384:DHE-RSA-AES256-GCM-SHA384:"
        "ECDHE-ECDSA-AES256-GCM-SHA256:ECDHE-RSA-AES256-GCM-SHA256:DHE-RSA-AES256-GCM-SHA256";
    std::string signatures = "RSA+SHA256:RSA+SHA384:RSA+SHA512:ECDSA+SHA256:ECDSA+SHA384:ECDSA+SHA512";
    CfgGetDefault(FourCC("NStr"), "TLS.DefaultCipherList_OpenSSL", &ciphers);
    CfgGetDefault(FourCC("NStr"), "TLS.DefaultSigAlgsList_OpenSSL", &signatures);
    if (api.SSL_CTX_set_cipher_list(context, ciphers.c_str()) != 1) {
        DbgMsg(kDWarn) << "Unable to set cipherlist " << ciphers.c_str();
        return kErrTLSBadCipherList;
    }
    // In OpenSSL's headers these calls are macros around SSL_CTX_ctrl. Without the headers the
    // command numbers stand here and have to match the library's.
    enum { kOptions = 32, kECDHAuto = 94, kCertFlags = 99, kClientSignatures = 102 };
    constexpr long kServerPreference = 0x400000, kStrict = 1;
    // A server on 1.0.2 offers no ECDHE suites without it. Later releases choose curves by
    // themselves, so the result isn't looked at.
    api.SSL_CTX_ctrl(context, kECDHAuto, 1, nullptr);
    if (api.SSL_CTX_set_options)
        api.SSL_CTX_set_options(context, kServerPreference);
    else
        api.SSL_CTX_ctrl(context, kOptions, kServerPreference, nullptr);
    if (!api.SSL_CTX_ctrl(context, kClientSignatures, 0, signatures.data()))
        DbgMsg(kDWarn) << "TLSConf_Create: Unable to set sigalgs " << signatures.c_str();
    if (!api.SSL_CTX_ctrl(context, kCertFlags, kStrict, nullptr))
        DbgMsg(kDWarn) << "TLSConf_Create: Unable to set strict";
    return loadCABundle ? LoadOSCA(context) : MgErr{kErrNone};
}

// Without a password it fails, since OpenSSL would ask for one at the terminal.
int TLSPasswordCallback(char* buffer, int size, int, void* password) {
    const auto* const text = static_cast<const LStrHandle*>(password);
    if (!text || !*text) return -1;
    const int length = (**text)->cnt < size ? (**text)->cnt : size;
    for (int i = 0; i < length; i++) buffer[i] = static_cast<char>((**text)->str[i]);
    return length;
}

MgErr OpenFile(Path path, Owned<bio_st>* file) {
    if (!TLSIsLoaded()) return kErrTLSNotLoaded;
    if (!FIsAPath(path)) return kErrBadArg;
    char* text = nullptr;
    if (const MgErr err = FPathToCStrPtr(path, &text)) return err;
    const AutoDSPtr<char> name(text);
    if (TLSIsDebugging()) DbgMsg(kDPrintf) << "TLS/OpenSSL: BIO load: path: " << text;
    // Cleared before, so that a failure names the problem of this file, and again at the end, so
    // that the readers find only their own errors afterwards.
    TLSApi()->ERR_clear_error();
    file->reset(TLSApi()->BIO_new_file(text, "rb"));
    const MgErr err = *file ? MgErr{kErrNone} : Failure(kErrNotFound);
    TLSApi()->ERR_clear_error();
    return err;
}

}  // namespace

bool TLSIsDebugging() {
    int32_t on = 0;
    CfgGetDefault(FourCC("Bool"), "debugging", &on);
    return on != 0;
}

MgErr TLSConf_Create(TLSConf** out, bool loadCABundle) {
    if (!out) return kErrBadArg;
    *out = nullptr;
    const QXSSLAPI* const api = TLSApi();
    if (!api) return kErrTLSNotLoaded;
    auto* conf = new (std::nothrow) TLSConf;
    if (!conf) return kErrNoMemory;
    api->ERR_clear_error();
    conf->context = api->SSL_CTX_new(api->TLSv1_2_method());
    // err is taken before TLSConf_Destroy empties the queue. A half-built configuration doesn't
    // reach the caller, whose pointer stays null.
    const MgErr err = conf->context ? SetUp(conf->context, loadCABundle) : Failure(kErrNoMemory);
    if (err)
        TLSConf_Destroy(&conf);
    else
        *out = conf;
    return err;
}

MgErr TLSConf_Destroy(TLSConf** conf) {
    if (!conf || !*conf) return kErrBadArg;
    if (!TLSIsLoaded()) return kErrTLSNotLoaded;
    TLSApi()->ERR_clear_error();
    // Contexts are counted: each connection made by SSL_new holds a reference, so the context
    // itself goes away with the last of them.
    TLSApi()->SSL_CTX_free((*conf)->context);
    delete *conf;
    *conf = nullptr;
    return kErrNone;
}

MgErr TLSConf_Finalize(TLSConf* conf) {
    if (!conf) return kErrBadArg;
    conf->isFinalized = true;
    return kErrNone;
}
bool TLSConf_IsFinalized(const TLSConf* conf) { return !conf || conf->isFinalized; }

MgErr TLSConf_AddCACertificate(TLSConf* conf, const LStrHandle* certificate) {
    if (const MgErr err = CheckOpen(conf)) return err;
    if (IsEmpty(certificate)) return kErrBadArg;
    const QXSSLAPI& api = *TLSApi();
    api.ERR_clear_error();
    const Owned<x509_st> read = ReadX509(certificate);
    // The store takes a reference of its own, so read still has to free ours.
    return read && api.X509_STORE_add_cert(api.SSL_CTX_get_cert_store(conf->context), read.get()) == 1
               ? MgErr{kErrNone}
               : Failure();
}

MgErr TLSConf_AddPrivateKeyFromMemory(TLSConf* conf, const LStrHandle* key, const LStrArrayHandle* certificates) {
    if (const MgErr err = CheckOpen(conf)) return err;
    if (IsEmpty(key) || !certificates || !*certificates || (**certificates)->cnt < 1) return kErrBadArg;
    // All elements are tested before the context is touched. A later failure, such as bytes that
    // are no certificate, leaves in the context what was set until then.
    const LStrArray& list = ***certificates;
    for (int32_t i = 0; i < list.cnt; i++)
        if (IsEmpty(&list.elt[i])) return kErrBadArg;
    const QXSSLAPI& api = *TLSApi();
    api.ERR_clear_error();
    // The key's own certificate has to be first, because links are attached to the certificate set
    // last. With three elements, 0 is set here, and 1 and 2 become its chain.
    if (api.SSL_CTX_use_certificate_ASN1(conf->context, (*list.elt[0])->cnt, (*list.elt[0])->str) != 1)
        return Failure();
    for (int32_t i = 1; i < list.cnt; i++) {
        constexpr int kAddToChain = 89;
        Owned<x509_st> link = ReadX509(&list.elt[i]);
        if (!link || !api.SSL_CTX_ctrl(conf->context, kAddToChain, 0, link.get())) return Failure();
        link.release();  // the context owns it now
    }
    // The key follows its certificate so that OpenSSL can compare them: a key of the same type
    // that doesn't belong to the certificate fails here. Set in the other order, it would be
    // dropped without an error.
    const uint8_t* bytes = (**key)->str;
    const Owned<evp_pkey_st> read(api.d2i_AutoPrivateKey(nullptr, &bytes, (**key)->cnt));
    if (!read || api.SSL_CTX_use_PrivateKey(conf->context, read.get()) != 1) return Failure();
    if (TLSIsDebugging())
        DbgMsg(kDPrintf) << "TLSConf_AddPrivateKeyFromMemory: added one cert, one key, and " << list.cnt - 1
                         << " chain certs.";
    return kErrNone;
}

struct KeyPassword {
    const LStrHandle* text;
    bool wasAsked;  // OpenSSL has asked for a password: the key is encrypted
};
static int GiveKeyPassword(char* buffer, int size, int writing, void* password) {
    auto* const key = static_cast<KeyPassword*>(password);
    key->wasAsked = true;
    return TLSPasswordCallback(buffer, size, writing, const_cast<LStrHandle*>(key->text));
}

MgErr TLSReadPrivateKeyFile(Path path, int32_t format, const LStrHandle* password, LStrHandle* out) {
    Owned<bio_st> file;
    if (const MgErr err = OpenFile(path, &file)) return err;
    if (format != kTLSFormatPEM && format != kTLSFormatDER) return kErrBadArg;
    const QXSSLAPI& api = *TLSApi();
    KeyPassword secret = {password, false};
    const bool hasPassword = !IsEmpty(password);
    // A PEM file tells by itself whether its key is encrypted. For DER the password decides: with
    // one, an encrypted PKCS#8 key is expected, without one a plain key.
    const Owned<evp_pkey_st> key(
        format == kTLSFormatPEM ? api.PEM_read_bio_PrivateKey(file.get(), nullptr, GiveKeyPassword, &secret)
        : hasPassword           ? api.d2i_PKCS8PrivateKey_bio(file.get(), nullptr, GiveKeyPassword, &secret)
                                : api.d2i_PrivateKey_bio(file.get(), nullptr));
    if (!key) {
        // Called in either case, because it also empties the queue. A damaged file that isn't
        // encrypted doesn't ask for a password, so it keeps its own code even if one was given.
        const MgErr err = Failure(kErrPastEnd);
        // One wrong password in 256 gives bytes that look valid until they are read.
        return secret.wasAsked && hasPassword ? kErrTLSWrongPassword : err;
    }
    return out ? ToDER(api.i2d_PrivateKey, key.get(), out, kErrPastEnd) : MgErr{kErrNone};
}

MgErr TLSReadCertificateFile(Path path, int32_t format, LStrArrayHandle* out) {
    Owned<bio_st> file;
    if (const MgErr err = OpenFile(path, &file)) return err;
    if (format != kTLSFormatPEM) return kErrBadArg;
    std::vector<Owned<x509_st>> read;
    // The loop ends only through a failed read, so a good file leaves an error behind, too: the
    // search for one more certificate finds nothing. That is accepted below; other errors reject
    // the file before out is touched.
    while (x509_st* const one = TLSApi()->PEM_read_bio_X509_AUX(file.get(), nullptr, TLSPasswordCallback, nullptr))
        read.emplace_back(one);
    MgErr err = DecodeOpenSSLErrors();
    if (err && err != kErrTLSNothingInFile) return err;
    if (!out) return kErrNone;
    err = LStrArraySetSize(out, static_cast<int32_t>(read.size()));
    for (size_t i = 0; i < read.size() && !err; i++) err = TLSX509ToDER(read[i].get(), &(**out)->elt[i]);
    return err;
}

MgErr TLSX509ToDER(const x509_st* certificate, LStrHandle* out) {
    return ToDER(TLSApi()->i2d_X509, certificate, out, kErrNoMemory);
}
