/* The routines behind the network nodes of programs, which programs in other languages may call too.
 *
 *     static NetworkNode node; // of compiled code
 *     uint32_t listener;
 *     uint16_t port;
 *     if (!TCPCreateListenCover(&node, 0, 0, NULL, NULL, &listener, &port)) printf("port %d\n", port);
 *
 * A node has a record, which it clears first. A routine that answers 55 has not ended: the clump in the record is made
 * ready to run when it has, perhaps before the routine returns, so its resume state must be stored before the call. The
 * result stands in the record then. After opening a connection or waiting for one, TCPFinishWait follows. Outputs are
 * written by then, too. Other answers are final.
 *
 * Connections that are not closed by their program end with it. */
#ifndef QXRT_NETWORKROUTINES_H
#define QXRT_NETWORKROUTINES_H

#include "qxrt/Network.h"

typedef struct {
    uint32_t running;
    uint32_t startMs;
    uint32_t timeoutMs; /* UINT32_MAX for no limit */
} SplitTimer;

typedef struct { /* the beginning of every record except that for UDP reads */
    QE* clump;
    MgErr result;
    uint32_t connection;
    uint32_t address; /* address of the machine that knows the service, or of a datagram's receiver */
    LStrHandle* serviceName;
    uint32_t locatorRequest; /* the connection to the service locator */
    SplitTimer timer;
} NetworkNode;

typedef struct {
    NetworkNode node;
    const uint16_t* localPort;
    uint32_t* connectionOut;
    const LStrHandle* address;
    uint16_t portFound;
} TCPOpenNode;

typedef struct {
    NetworkNode node;
    uint32_t* connectionOut;
    uint16_t* remotePort;
    LStrHandle* remoteAddress;
    uint32_t listener;
    const int32_t* timeoutMs; /* null: no limit */
    uint8_t resolveNames;
} TCPWaitNode;

typedef struct {
    NetworkNode node;
    LStrHandle* data;
} TCPReadNode;

typedef struct {
    NetworkNode node;
    uint32_t* written;
} TCPWriteNode;

typedef struct {
    NetworkNode node;
    NCAddr local; /* the address is given by the node */
} UDPOpenNode;

typedef struct {
    NCAddr local;
    const uint32_t* group; /* null: the connection can't receive */
    const uint16_t* ttl;   /* null: the connection can't send */
} UDPMulticastNode;

typedef struct {
    LStrHandle* data;
    uint32_t* sourceAddress;
    uint16_t* sourcePort;
    MgErr result;
    QE* clump;
} UDPReadNode;

typedef struct {
    NetworkNode node;
    NCAddr destination;
    const LStrHandle* data;
    uint16_t portFound;
} UDPWriteNode;

/* Opens a connection. localPort may be null. Without an address it connects to this machine. */
QX_EXPORT MgErr TCPOpenConCover(TCPOpenNode* record, int32_t timeoutMs, const uint16_t* localPort, uint32_t remotePort,
                                uint32_t* connection, const LStrHandle* address);
/* The same, but gets the port from the service locator of the other machine. */
QX_EXPORT MgErr TCPOpenConCoverWithLookup(TCPOpenNode* record, int32_t timeoutMs, const uint16_t* localPort,
                                          LStrHandle* serviceName, uint32_t* connection, const LStrHandle* address);
/* Waits for connections. The service locator of this machine publishes the service name until the connection is
 * closed. */
QX_EXPORT MgErr TCPCreateListenCover(NetworkNode* record, int32_t timeoutMs, uint16_t port, LStrHandle* serviceName,
                                     const uint32_t* localAddress, uint32_t* connection, uint16_t* portOut);
QX_EXPORT MgErr TCPWaitListenCover(TCPWaitNode* record);
QX_EXPORT MgErr TCPFinishWait(NetworkNode* record);
QX_EXPORT MgErr TCPReadCover(uint32_t connection, int32_t bytes, int32_t timeoutMs, TCPReadNode* record, uint32_t mode);
/* Mode 1 also writes the length in front, in 4 bytes with the byte order of this machine. */
QX_EXPORT MgErr TCPWriteCover(uint32_t connection, const LStrHandle* data, int32_t timeoutMs, TCPWriteNode* record,
                              uint32_t mode);
QX_EXPORT MgErr TCPCloseConCover(uint32_t connection);
/* Ends a pending operation, and closes its connection. If the program is aborted, it still waits for its peer,
 * unless the clump has registered this function with its record by RTSetCleanupProc and kCleanOnClumpAbort before
 * the call. */
QX_EXPORT MgErr TCPUDPAbortCover(NetworkNode* record);

QX_EXPORT MgErr UDPOpenCover(UDPOpenNode* record, int32_t timeoutMs, LStrHandle* serviceName, uint16_t localPort,
                             uint32_t* connection, uint16_t* portOut);
QX_EXPORT MgErr UDPMOpenCover(const UDPMulticastNode* record, uint32_t* connection, uint16_t* portOut);
QX_EXPORT MgErr UDPReadCover(UDPReadNode* record, uint32_t connection, int32_t maximum, int32_t timeoutMs);
QX_EXPORT MgErr UDPWriteCover(UDPWriteNode* record, int32_t timeoutMs, const LStrHandle* data, uint32_t connection,
                              uint32_t address, uint16_t port);
QX_EXPORT MgErr UDPWriteCoverWithLookup(UDPWriteNode* record, int32_t timeoutMs, const LStrHandle* data,
                                        uint32_t connection, uint32_t address, LStrHandle* serviceName);

/* For code that publishes services itself: the engine withdraws those that are left when it ends. 42 for an unknown
 * service. */
QX_EXPORT MgErr ServLocRememberRegisteredServiceName(const char* name);
QX_EXPORT MgErr ServLocForgetRegisteredServiceName(const char* name);

/* Infrared and Bluetooth aren't supported: 58. */
QX_EXPORT MgErr IrdaCreateListener(void);
QX_EXPORT MgErr IrdaDiscover(void);
QX_EXPORT MgErr IrdaOpenConCover(void);
QX_EXPORT MgErr BtCreateListener(void);
QX_EXPORT MgErr BtDiscoverCover(void);
QX_EXPORT MgErr BtOpenConCover(void);
QX_EXPORT MgErr BtSetModeCover(void);
QX_EXPORT MgErr BtGetModeCover(void);
QX_EXPORT MgErr BtRfCommServiceQueryCover(void);

#endif
