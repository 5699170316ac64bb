// The routines of the TLS nodes. They are to their records as the routines in qxrt/NetworkRoutines.h are; an abort is
// TCPUDPAbortCover.
#pragma once
#include "network/connectTLS.h"
#include "qxrt/NetworkRoutines.h"

// Makes a configuration. It is destroyed with its program, unless the program does so before.
MgErr TLSConfCreateCover(uint32_t* configuration, int32_t loadCABundle);
MgErr TLSConfDestroyCover(const uint32_t* configuration);
MgErr TLSStartCover(uint32_t connection, uint32_t configuration, const LStrHandle* host, int32_t timeoutMs,
                    int32_t noVerify, LStrArrayHandle* chain, NetworkNode* record);
MgErr TLSAcceptCover(uint32_t connection, uint32_t configuration, int32_t timeoutMs, LStrArrayHandle* chain,
                     NetworkNode* record);
