/*
 * Binds OpenSSL at run time and turns its results into error codes and text for the network code.
 * The first call of TLSApi loads the libraries and fills one table of function pointers for the
 * process, and later calls return that table, or null if the load failed. The error and
 * certificate functions fetch the table anew on each call and have a fallback answer when it is
 * null. TLSUninit unloads everything, after which the next TLSApi starts over. Pointers taken from
 * the table must not be used past that point.
 */
#include "network/QXSSLAPI.h"

#include <atomic>
#include <cstring>
#include <mutex>

#include "mgcore/DebugStream.h"
#include "network/connect.h"
#include "qxrt/Errors.h"
#include "qxrt/ExternalCode.h"

namespace {

struct Binding {
    std::mutex mutex;  // guards the binding; a loaded table may be read without it
    std::atomic<bool> wasTried{false};
    std::atomic<const QXSSLAPI*> loaded{nullptr};
    QXSSLAPI table = {};
    ExtLib_t* preloader = nullptr;
    void* preloaderContext = nullptr;
    ExtLib_t* openSSL = nullptr;
};
Binding& GetBinding() {
    static Binding& binding = *new Binding;  // lives until the process ends
    return binding;
}

template <class F>
MgErr Resolve(const char* name, ExtLib_t* library, F* function) {
    return LoadExternalFunc(name, library, reinterpret_cast<ExtProc*>(function));
}

// Loads a library that prepares OpenSSL for the whole process, if it is installed.
void LoadPreloader(Binding& binding) {
    // A failure here isn't passed on: the caller goes on to load OpenSSL without the preloader.
    void* (*init)() = nullptr;
    if (!LoadExternalLib("libzdsslinit.so.13", &binding.preloader, nullptr) &&
        !Resolve("ZDSSLINIT_Init", binding.preloader, &init))
        binding.preloaderContext = init();
    if (!binding.preloaderContext) DbgMsg(kDPrintf) << "Unable to load the ZDSSLINIT preloader";
}

// Stops at the first required entry that is missing. The table is then partly filled, but TLSApi
// doesn't publish it.
MgErr LoadEntries(Binding& binding) {
    // Entries that newer OpenSSL versions export under another name. The successor is tried first
    // and the old name is the fallback, so one table slot serves both.
    static constexpr struct { const char *name, *successor; } kRenamed[] = {
        {"sk_num", "OPENSSL_sk_num"},
        {"sk_value", "OPENSSL_sk_value"},
        {"SSL_get_peer_certificate", "SSL_get1_peer_certificate"},
    };
    const auto load = [&](const char* name, auto* function) {
        for (const auto& one : kRenamed)
            if (!std::strcmp(one.name, name) && !Resolve(one.successor, binding.openSSL, function))
                return MgErr{kErrNone};
        const MgErr err = Resolve(name, binding.openSSL, function);
        if (err) DbgMsg(kDWarn) << "Error loading OpenSSL function " << name;
        return err;
    };
#define X(result, name, arguments) \
    if (const MgErr err = load(#name, &binding.table.name)) return err;
    QX_OPENSSL_ENTRIES(X)
#undef X
    unsigned long (*version)() = nullptr;
    // The top four bits hold the major version: 0x30000020 >> 28 is 3, 0x1010107F >> 28 is 1. A
    // library without this function counts as older than 3.
    binding.table.isVersion3 = !Resolve("OpenSSL_version_num", binding.openSSL, &version) && version() >> 28 >= 3;
    // These two are optional: their results are ignored, so a library without them still loads.
    Resolve("SSL_CTX_set_options", binding.openSSL, &binding.table.SSL_CTX_set_options);
    Resolve("SSL_shutdown", binding.openSSL, &binding.table.SSL_shutdown);
    return kErrNone;
}

// Maps the reasons first to last, both included, of one OpenSSL library number to one error code.
struct ReasonRow {
    uint32_t library, first, last;
    MgErr err;
};
enum : uint32_t { kLibSystem = 2, kLibEVP = 6, kLibPEM = 9, kLibX509 = 11, kLibSSL = 20, kLibProvider = 57 };
// Marks a reason that DecodeOpenSSLErrors skips, so that it doesn't affect the result.
constexpr MgErr kUnchanged = INT32_MIN;
constexpr ReasonRow kReasons[] = {
    {kLibEVP, 100, 100, -715059},  {kLibPEM, 65, 65, 61},         {kLibPEM, 100, 103, 74},
    {kLibPEM, 104, 104, -715060},  {kLibPEM, 105, 107, 1},        {kLibPEM, 108, 108, -715020},
    {kLibPEM, 109, 109, -715058},  {kLibPEM, 110, 110, 74},       {kLibPEM, 111, 111, -715058},
    {kLibPEM, 112, 112, 74},       {kLibPEM, 113, 114, -715056},  {kLibPEM, 115, 115, -715012},
    {kLibPEM, 116, 117, 74},       {kLibPEM, 119, 120, -715017},  {kLibPEM, 121, 125, 74},
    {kLibPEM, 126, 127, 1},        {kLibX509, 100, 100, 1},       {kLibX509, 101, 101, kUnchanged},
    {kLibX509, 102, 102, 74},      {kLibX509, 105, 105, -715018}, {kLibX509, 107, 108, -715018},
    {kLibX509, 110, 110, -715048}, {kLibX509, 111, 111, -715019}, {kLibX509, 112, 113, 1},
    {kLibX509, 114, 114, -715019}, {kLibX509, 115, 116, -715055}, {kLibX509, 117, 117, -715019},
    {kLibX509, 118, 118, 74},      {kLibX509, 119, 119, 1},       {kLibX509, 120, 121, -715019},
    {kLibX509, 122, 123, 1},       {kLibX509, 124, 124, -715019}, {kLibX509, 125, 125, 74},
    {kLibX509, 126, 126, -715012}, {kLibX509, 127, 127, 1},       {kLibX509, 128, 129, -715048},
    {kLibX509, 131, 131, -715050}, {kLibX509, 132, 132, -715013}, {kLibSSL, 1040, 1040, -715056},
};

// Splits a packed OpenSSL error into library and reason, whose layout depends on the version.
// Reason 108 of library 9 is 0x0906D06C in the old layout (library from bit 24, reason in the low
// 12 bits) and 0x0480006C in version 3 (library from bit 23, reason below it). Both give -715020.
MgErr DecodeOne(unsigned long error, bool isVersion3) {
    constexpr uint32_t kUnexpectedEOF = 294;  // before version 3 this was reported as another error
    auto library = static_cast<uint32_t>(error >> 24 & 0xFF), reason = static_cast<uint32_t>(error & 0xFFF);
    if (isVersion3) {
        // In version 3 bit 31 marks a system error, and the other 31 bits are the errno value
        // without a library number.
        const bool isSystem = error >> 31 & 1;
        library = isSystem ? uint32_t{kLibSystem} : static_cast<uint32_t>(error >> 23 & 0xFF);
        reason = static_cast<uint32_t>(error & (isSystem ? 0x7FFFFFFF : 0x7FFFFF));
        if (library == kLibSSL && reason == kUnexpectedEOF) return kErrConnectionClosed;
        if (library == kLibProvider && reason == 100) library = kLibEVP;  // this pair means a wrong password
    }
    if (library == kLibSystem) return SockToMgErr(static_cast<int>(reason));
    for (const ReasonRow& row : kReasons)
        if (row.library == library && row.first <= reason && reason <= row.last) return row.err;
    return kErrGeneric;
}

}  // namespace

// Only the first caller loads; others wait at the mutex and find wasTried set by the second test.
// A failure is remembered too, and isn't tried again before TLSUninit.
const QXSSLAPI* TLSApi() {
    Binding& binding = GetBinding();
    if (binding.wasTried) return binding.loaded;
    const std::lock_guard lock(binding.mutex);
    if (binding.wasTried) return binding.loaded;
    LoadPreloader(binding);
    MgErr err = kErrNotFound;
    // Newest first; once one loads, err is zero and the rest are skipped. If entries are missing
    // from that one, no older library is tried.
    for (const char* name : {"libssl.so.3", "libssl.so.1.1", "libssl.so.1.0.2"})
        if (err) err = LoadExternalLib(name, &binding.openSSL, nullptr);
    if (!err) err = LoadEntries(binding);
    if (err)
        DbgMsg(kDWarn) << "QXSSLAPI failed to initialize, load error=" << err;
    else
        binding.loaded = &binding.table;
    // Must come after loaded is set: a thread that sees wasTried without the mutex returns loaded
    // at once, and would take null for a failure.
    binding.wasTried = true;
    return binding.loaded;
}

void TLSUninit() {
    Binding& binding = GetBinding();
    const std::lock_guard lock(binding.mutex);
    binding.loaded = nullptr;
    // This function lies in the preloader library, so it has to run before the unloading below.
    void (*uninit)(void*) = nullptr;
    if (binding.preloaderContext && !Resolve("ZDSSLINIT_Uninit", binding.preloader, &uninit))
        uninit(binding.preloaderContext);
    binding.preloaderContext = nullptr;
    for (ExtLib_t** library : {&binding.openSSL, &binding.preloader}) {
        UnloadExternalLib(*library);
        *library = nullptr;
    }
    binding.wasTried = false;
}

// Empties the calling thread's OpenSSL error queue, oldest first, and logs each entry. A later
// code replaces the result until a negative one is found, which then stays: 74, -715059, 1 gives
// -715059. Without errors, or without OpenSSL, the result is kErrNone.
MgErr DecodeOpenSSLErrors() {
    const QXSSLAPI* const api = TLSApi();
    MgErr result = kErrNone;
    while (const unsigned long error = api ? api->ERR_get_error() : 0) {
        char text[1024];
        api->ERR_error_string_n(error, text, sizeof text);
        DbgMsg(kDPrintf) << "[DecodeOpenSSLErrors]" << text;
        const MgErr err = DecodeOne(error, api->isVersion3);
        if (result >= 0 && err != kUnchanged) result = err;
    }
    return result;
}

// Answers 0, OpenSSL's undefined NID, when there is no certificate, no OpenSSL or no algorithm.
// The get0 calls lend pointers into the certificate, so nothing is freed here.
int TLSCertSigNid(const x509_st* certificate) {
    const QXSSLAPI* const api = TLSApi();
    if (!certificate || !api) return 0;
    const asn1_string_st* signature = nullptr;
    const X509_algor_st* algorithm = nullptr;
    const asn1_object_st* object = nullptr;
    api->X509_get0_signature(&signature, &algorithm, certificate);
    if (algorithm) api->X509_ALGOR_get0(&object, nullptr, nullptr, algorithm);
    return object ? api->OBJ_obj2nid(object) : 0;
}
const char* TLSCertSigAlgName(const x509_st* certificate) {
    if (!certificate) return "(null cert)";
    const int algorithm = TLSCertSigNid(certificate);
    // A nonzero number can only come from a loaded table. The other text also appears when OpenSSL
    // is unavailable.
    return algorithm ? TLSApi()->OBJ_nid2ln(algorithm) : "(invalid cert)";
}
// The subject name is written into the fixed buffer of the result and cut to its size. A null
// certificate is reported as such even without OpenSSL.
TLSCertText TLSCertSummary(const x509_st* certificate) {
    TLSCertText out = {"(null cert)"};
    const QXSSLAPI* const api = TLSApi();
    if (certificate &&
        (!api || !api->X509_NAME_oneline(api->X509_get_subject_name(certificate), out.text, sizeof out.text)))
        return {"(error on summarizing cert)"};
    return out;
}
