// TLS 1.2 over a connected socket. A configuration is made, gets its keys and certificates, and is finalized; from then
// on it serves any number of connections and doesn't change. Keys and certificates are DER in long strings.
#pragma once
#include <string>

#include "mgcore/MgTypes.h"
#include "qxrt/Paths.h"
#include "qxrt/Strings.h"

bool TLSIsDebugging();  // the setting "debugging": report more

struct ssl_ctx_st;
struct ssl_st;
struct x509_st;

struct TLSConf {
    ssl_ctx_st* context = nullptr;
    bool isFinalized = false;
};
MgErr TLSConf_Create(TLSConf** out, bool loadCABundle);
MgErr TLSConf_Destroy(TLSConf** conf);  // connections that use the configuration aren't affected
MgErr TLSConf_Finalize(TLSConf* conf);
bool TLSConf_IsFinalized(const TLSConf* conf);
MgErr TLSConf_AddCACertificate(TLSConf* conf, const LStrHandle* certificate);
// The first certificate is the key's own, the others lead to its authority.
MgErr TLSConf_AddPrivateKeyFromMemory(TLSConf* conf, const LStrHandle* key, const LStrArrayHandle* certificates);

enum TLSFileFormat : int32_t { kTLSFormatPEM = 0, kTLSFormatDER = 1 };
// Outputs and the password may be null. Certificates are PEM only.
MgErr TLSReadPrivateKeyFile(Path path, int32_t format, const LStrHandle* password, LStrHandle* key);
MgErr TLSReadCertificateFile(Path path, int32_t format, LStrArrayHandle* certificates);
MgErr TLSX509ToDER(const x509_st* certificate, LStrHandle* out);

struct TLSConn {
    ssl_st* ssl = nullptr;
    bool verify = false;
    // Valid after an answer of 55: the connection waits until it can write, otherwise until it can read.
    bool wantsWrite = false;
    std::string host;         // the expected name of the peer; empty: any
};
MgErr TLSConn_Create(TLSConn** out, const TLSConf* conf, int descriptor, bool verify, const LStrHandle* host);
MgErr TLSConn_Destroy(TLSConn* conn);
void TLSConn_TellEnd(TLSConn* conn);  // without it the peer thinks that data were lost
int TLSConn_Read(TLSConn* conn, void* buffer, size_t length);
int TLSConn_Write(TLSConn* conn, const void* buffer, size_t length);
MgErr TLSConn_GetError(TLSConn* conn, int result);  // call it directly after the call that gave the result
// Does one step of the handshake; 55 until it is over. 0 means that the peer has been checked, too.
MgErr TLSConn_Connect(TLSConn* conn);
MgErr TLSConn_Accept(TLSConn* conn);
MgErr TLSConn_GetPeerCertChain(const TLSConn* conn, LStrArrayHandle* out);
