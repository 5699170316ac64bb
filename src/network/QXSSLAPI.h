// Loads OpenSSL on the first use of TLS. Its headers aren't needed; releases from 1.0.2 to 3 work.
#pragma once
#include "mgcore/MgTypes.h"

// Describes OpenSSL as a table of function pointers, so that the TLS code can do without its
// headers. One macro list, QX_OPENSSL_ENTRIES, names the functions and their signatures; QXSSLAPI
// expands it into members, and two functions that some releases lack stand beside it and may be
// null. Callers fetch the table with TLSApi, stop when it is null, and call through it. The
// helpers at the end turn what OpenSSL reports, its error queue and its certificates, into error
// codes and text for logs. The structs stay incomplete: OpenSSL alone makes and frees them.
struct asn1_object_st;
struct asn1_string_st;
struct bio_st;
struct evp_pkey_st;
struct ssl_ctx_st;
struct ssl_method_st;
struct ssl_st;
struct x509_st;
struct x509_store_st;
struct X509_algor_st;
struct X509_name_st;
using PasswordProc = int (*)(char* buffer, int size, int forWriting, void* password);
using VerifyProc = int (*)(int isGood, void* store);

// X(result, name, arguments)
#define QX_OPENSSL_ENTRIES(X)                                                                     \
    X(int, ASN1_STRING_to_UTF8, (uint8_t**, const asn1_string_st*))                               \
    X(bio_st*, BIO_new_file, (const char*, const char*))                                          \
    X(int, BIO_free, (bio_st*))                                                                   \
    X(bio_st*, BIO_new_socket, (int, int))                                                        \
    X(void, CRYPTO_free, (void*, const char*, int))                                               \
    X(void, GENERAL_NAMES_free, (void*))                                                          \
    X(void, ERR_clear_error, ())                                                                  \
    X(void, ERR_error_string_n, (unsigned long, char*, size_t))                                   \
    X(unsigned long, ERR_get_error, ())                                                           \
    X(int, OBJ_find_sigid_algs, (int, int*, int*))                                                \
    X(const char*, OBJ_nid2ln, (int))                                                             \
    X(int, OBJ_obj2nid, (const asn1_object_st*))                                                  \
    X(x509_st*, PEM_read_bio_X509_AUX, (bio_st*, x509_st**, PasswordProc, void*))                 \
    X(evp_pkey_st*, PEM_read_bio_PrivateKey, (bio_st*, evp_pkey_st**, PasswordProc, void*))       \
    X(int, X509_check_host, (x509_st*, const char*, size_t, unsigned, char**))                    \
    X(int, X509_check_ip_asc, (x509_st*, const char*, unsigned))                                  \
    X(int, X509_check_issued, (x509_st*, x509_st*))                                               \
    X(void, X509_free, (x509_st*))                                                                \
    X(void*, X509_get_ext_d2i, (const x509_st*, int, int*, int*))                                 \
    X(X509_name_st*, X509_get_subject_name, (const x509_st*))                                     \
    X(void, X509_get0_signature, (const asn1_string_st**, const X509_algor_st**, const x509_st*)) \
    X(const char*, X509_verify_cert_error_string, (long))                                         \
    X(void, X509_ALGOR_get0, (const asn1_object_st**, int*, const void**, const X509_algor_st*))  \
    X(int, X509_NAME_get_text_by_NID, (X509_name_st*, int, char*, int))                           \
    X(char*, X509_NAME_oneline, (const X509_name_st*, char*, int))                                \
    X(int, X509_STORE_add_cert, (x509_store_st*, x509_st*))                                       \
    X(x509_st*, d2i_X509, (x509_st**, const uint8_t**, long))                                     \
    X(evp_pkey_st*, d2i_AutoPrivateKey, (evp_pkey_st**, const uint8_t**, long))                   \
    X(evp_pkey_st*, d2i_PKCS8PrivateKey_bio, (bio_st*, evp_pkey_st**, PasswordProc, void*))       \
    X(evp_pkey_st*, d2i_PrivateKey_bio, (bio_st*, evp_pkey_st**))                                 \
    X(int, i2d_X509, (const x509_st*, uint8_t**))                                                 \
    X(int, i2d_PrivateKey, (const evp_pkey_st*, uint8_t**))                                       \
    X(void, EVP_PKEY_free, (evp_pkey_st*))                                                        \
    X(int, sk_num, (const void*))                                                                 \
    X(void*, sk_value, (const void*, int))                                                        \
    X(long, SSL_CTX_ctrl, (ssl_ctx_st*, int, long, void*))                                        \
    X(void, SSL_CTX_free, (ssl_ctx_st*))                                                          \
    X(x509_store_st*, SSL_CTX_get_cert_store, (const ssl_ctx_st*))                                \
    X(int, SSL_CTX_load_verify_locations, (ssl_ctx_st*, const char*, const char*))                \
    X(ssl_ctx_st*, SSL_CTX_new, (const ssl_method_st*))                                           \
    X(int, SSL_CTX_set_cipher_list, (ssl_ctx_st*, const char*))                                   \
    X(int, SSL_CTX_use_PrivateKey, (ssl_ctx_st*, evp_pkey_st*))                                   \
    X(int, SSL_CTX_use_certificate_ASN1, (ssl_ctx_st*, int, const uint8_t*))                      \
    X(int, SSL_accept, (ssl_st*))                                                                 \
    X(int, SSL_connect, (ssl_st*))                                                                \
    X(long, SSL_ctrl, (ssl_st*, int, long, void*))                                                \
    X(void, SSL_free, (ssl_st*))                                                                  \
    X(int, SSL_get_error, (const ssl_st*, int))                                                   \
    X(x509_st*, SSL_get_peer_certificate, (const ssl_st*))                                        \
    X(evp_pkey_st*, SSL_get_privatekey, (const ssl_st*))                                          \
    X(long, SSL_get_verify_result, (const ssl_st*))                                               \
    X(void*, SSL_get_peer_cert_chain, (const ssl_st*))                                            \
    X(ssl_st*, SSL_new, (ssl_ctx_st*))                                                            \
    X(int, SSL_read, (ssl_st*, void*, int))                                                       \
    X(void, SSL_set_bio, (ssl_st*, bio_st*, bio_st*))                                             \
    X(void, SSL_set_verify, (ssl_st*, int, VerifyProc))                                           \
    X(int, SSL_write, (ssl_st*, const void*, int))                                                \
    X(const ssl_method_st*, TLSv1_2_method, ())

// A function that has no member here can't be called, since no OpenSSL header is included. The
// compiler can't compare these signatures with the real ones either: an entry with a wrong
// argument or result type builds without complaint and goes wrong when it is called.
struct QXSSLAPI {
// Turns an entry into a member of the same name: X(int, SSL_read, (ssl_st*, void*, int)) becomes
// int (*SSL_read)(ssl_st*, void*, int). The inner parentheses keep the commas together as one
// macro argument.
#define X(result, name, arguments) result(*name) arguments;
    QX_OPENSSL_ENTRIES(X)
#undef X
    uint64_t (*SSL_CTX_set_options)(ssl_ctx_st*, uint64_t);  // null before 1.1: use SSL_CTX_ctrl instead
    int (*SSL_shutdown)(ssl_st*);                            // null in some releases
    // Older releases keep the library number of an error code in the bits from 24 on, version 3 in
    // those from 23 on, so whoever takes a code apart must look here first.
    bool isVersion3;                                         // error codes have another layout from version 3 on
};

// Null is an ordinary answer that callers have to expect: TLSConf_Create and TLSConn_Create turn
// it into kErrTLSNotLoaded, and Run in TLSConn.cpp into -1.
const QXSSLAPI* TLSApi();  // null without OpenSSL; any thread
inline bool TLSIsLoaded() {
    return TLSApi() != nullptr;
}
// Destroy configurations and connections before, since their destroy functions free OpenSSL's
// objects through the table.
void TLSUninit();  // call it when nobody uses TLS

// OpenSSL keeps a queue of errors for each thread. Callers empty it with ERR_clear_error before
// they start, then ask here on the same thread after a failure; otherwise an old error would be
// taken for the cause.
MgErr DecodeOpenSSLErrors();                    // takes and reports all errors of this thread; 0 when there are none
// Stands for a signature algorithm, which joins a key type and a digest. CheckDigests lets
// OBJ_find_sigid_algs split it: sha1WithRSAEncryption gives SHA-1, which is refused there.
int TLSCertSigNid(const x509_st* certificate);  // 0 when it is unknown
const char* TLSCertSigAlgName(const x509_st* certificate);
// Returned by value, so nobody has to free it. The text of a temporary lives until the end of the
// full expression: long enough for one log statement, but a pointer kept beyond that dangles.
struct TLSCertText {
    char text[200];
};
TLSCertText TLSCertSummary(const x509_st* certificate);
