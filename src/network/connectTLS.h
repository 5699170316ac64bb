// Secured connections. Cookies name the configurations, which TLS.h describes.
#pragma once
#include "network/TLS.h"
#include "qxrt/Network.h"

MgErr NCTLSConfCreate(uint32_t* configuration, int32_t loadCABundle);
MgErr NCTLSConfDestroy(const uint32_t* configuration);
MgErr NCTLSConfAddPrivateKey(const uint32_t* configuration, const LStrHandle* key, const LStrArrayHandle* certificates);
MgErr NCTLSConfAddCACert(uint32_t configuration, const LStrHandle* certificate);
MgErr NCTLSConfFinalize(const uint32_t* configuration);

// Secure a connected TCP connection, as its client or its server. They end as a connect does: with kNCConnected. After
// a failure the connection can only be closed. Without verify any authority will do; a host name is always compared.
// chain, which may be null, gets the peer's certificates.
MgErr NCTLSStart(uint32_t connection, uint32_t configuration, int32_t timeoutMs, const LStrHandle* host, bool verify,
                 NCCallback callback, uint64_t refcon, LStrArrayHandle* chain);
MgErr NCTLSAccept(uint32_t connection, uint32_t configuration, int32_t timeoutMs, bool verify, NCCallback callback,
                  uint64_t refcon, LStrArrayHandle* chain);
MgErr NCTLSIsSecure(uint32_t connection, uint8_t* isSecure);
