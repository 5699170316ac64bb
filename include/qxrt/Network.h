/* Network connections over TCP and UDP. A connection is named by a cookie; 0 is none. Addresses are IPv4, as numbers in
 * host byte order, and so are ports.
 *
 *     NCAddr server;
 *     uint32_t connection, count = 6;
 *     if (NCStrToAddr((ConstPStr) "\11localhost", &server)) return;
 *     server.port = 3363;
 *     if (!NCConnectSync(NULL, &server, 1000, &connection)) {
 *         NCWriteSync(connection, "hello\n", &count, 1000);
 *         NCClose(connection);
 *     }
 *
 * Nothing here holds up its caller but name look-ups and the ...Sync functions. What cannot be done at once answers 55
 * and goes on by itself; then the callback is called, exactly once. Every other answer is final, and the callback is
 * not called. Buffers must stay until then. Callbacks run without any lock and may use all functions that don't wait.
 * For connections that are made with onMonitorThread they run on the thread that watches the sockets, or on one that
 * calls these functions just then; for others on the user interface's, or on one that uses such a connection.
 *
 * Time-outs are in milliseconds: -1 for no limit; 0 never waits. */
#ifndef QXRT_NETWORK_H
#define QXRT_NETWORK_H

#include "qxrt/Execution.h"

typedef struct {
    uint32_t kind; /* 0; the others are not supported */
    uint32_t ip;
    uint16_t port;
    uint8_t others[38]; /* room for addresses of other kinds */
} NCAddr;

enum { kNCConnected = 1, kNCAccepted = 2, kNCRead = 3, kNCWritten = 4, kNCReceived = 5 };

typedef struct {
    uint32_t what;
    MgErr err;
    uint64_t refcon; /* the value that the caller gave */
    uint32_t requested;
    uint32_t done; /* bytes that were read, written or received, even after an error */
    void* buffer;
    uint32_t connection; /* the accepted connection */
    NCAddr peer;         /* address of the accepted connection, or of the datagram's sender */
} NCEvt;
typedef int32_t (*NCCallback)(const NCEvt* event, uint32_t connection);

/* With a remote address this makes a TCP connection, whose port may be given by "local". With only a local address
 * it makes a UDP connection, and portOut gets its port. reserved must be 0. */
QX_EXPORT MgErr NCConnectLow(const NCAddr* local, const NCAddr* remote, NCCallback callback, uint64_t refcon,
                             int32_t timeoutMs, uint32_t* connection, uint32_t reserved, uint16_t* portOut,
                             int32_t onMonitorThread);
QX_EXPORT MgErr NCConnectSync(const NCAddr* local, const NCAddr* remote, int32_t timeoutMs, uint32_t* connection);
QX_EXPORT MgErr NCClose(uint32_t connection); /* pending operations end with 66 */

/* The amount of data that ends a read. After a time-out, the first and the last mode give the data that have
 * arrived; the others leave them for the next read. */
enum {
    kNCReadStandard = 0, /* all requested bytes */
    kNCReadBuffered = 1, /* all requested bytes, or none */
    kNCReadCRLF = 2,     /* a line up to carriage return and line feed, or all requested bytes */
    kNCReadImmediate = 3 /* any number of bytes */
};
/* *count: first the number of bytes requested, then the number received. */
QX_EXPORT MgErr NCRead2(uint32_t connection, void* buffer, uint32_t* count, int32_t timeoutMs, NCCallback callback,
                        uint64_t refcon, uint32_t mode);
QX_EXPORT MgErr NCReadSync(uint32_t connection, void* buffer, uint32_t* count, int32_t timeoutMs, uint32_t mode);
QX_EXPORT MgErr NCGetReadStatus(uint32_t connection, uint32_t* done, uint32_t* requested); /* of the pending read */
QX_EXPORT MgErr NCWrite2(uint32_t connection, const void* buffer, uint32_t* count, int32_t timeoutMs,
                         NCCallback callback, uint64_t refcon);
QX_EXPORT MgErr NCWriteSync(uint32_t connection, const void* buffer, uint32_t* count, int32_t timeoutMs);

QX_EXPORT MgErr NCCreateListener2(const NCAddr* local, uint32_t* listener, int32_t onMonitorThread, uint16_t* portOut);
/* A listener accepts connections all the time; this function gives the next one. It needs a callback (1 without one),
 * which can signal an event of qxrt/Threads.h to a thread that waits. */
QX_EXPORT MgErr NCWaitOnListen(uint32_t listener, int32_t timeoutMs, NCCallback callback, uint64_t refcon,
                               uint32_t* connection, NCAddr* peer);

enum { kNCOptionNoDelay = 0 }; /* sends small amounts of data at once */
QX_EXPORT MgErr NCSetOption(uint32_t connection, uint32_t option, uint32_t value);
/* Sets a function that is called once, just before the connection is closed. A connection can have only one. */
QX_EXPORT MgErr NCSetConnCleanUpCallBack(uint32_t connection, void (*callback)(uint64_t argument), uint64_t argument);
QX_EXPORT MgErr NCGetLocalIP(uint32_t connection, uint32_t* ip);
/* Gives the descriptor, which still belongs to the connection; -1 when there is none. */
QX_EXPORT MgErr NCGetRawNetObject(uint32_t connection, int32_t* descriptor);

/* Read and write single datagrams. Writing never waits. */
QX_EXPORT MgErr NCReadFrom(uint32_t connection, void* buffer, uint32_t* count, int32_t timeoutMs, NCCallback callback,
                           uint64_t refcon, NCAddr* source);
QX_EXPORT MgErr NCWriteTo(uint32_t connection, const void* buffer, uint32_t length, int32_t timeoutMs,
                          NCCallback callback, uint64_t refcon, const NCAddr* destination);
/* group: lets the connection receive; ttl: lets it send. */
QX_EXPORT MgErr NCMulticastConnect(const NCAddr* local, const uint32_t* group, const uint16_t* ttl,
                                   uint32_t* connection, int32_t onMonitorThread, uint16_t* portOut);

typedef struct {
    int32_t cnt;
    uint32_t ip[1];
} NCAddressList;
/* Find the addresses of a name, or of an address in dotted form; without a name those of this machine. Either output
 * may be null. */
QX_EXPORT MgErr NCStrToIPArray(ConstPStr name, uint32_t* ip, NCAddressList*** list);
QX_EXPORT MgErr NCStrToIPs(ConstPStr name, uint32_t* ip);
QX_EXPORT MgErr NCStrToAddr(ConstPStr name, NCAddr* address);
/* Gives the name, or with numericOnly the address in dotted form. */
QX_EXPORT MgErr NCIPToStr2(uint32_t ip, PStr text, int32_t numericOnly);
QX_EXPORT MgErr NCAddrToStr(const NCAddr* address, PStr text, int32_t numericOnly);
QX_EXPORT int32_t NCAddrEqual(const NCAddr* a, const NCAddr* b);
QX_EXPORT void NCMakeAnyAddr(NCAddr* address, uint16_t port);

/* Gives 15 numbers, counted since the last call: events, readable, writable, 0, events of listeners, events of
 * connecting sockets, exceptions; calls for receiving, bytes received, calls for sending, bytes sent, accepted
 * connections, attempts to connect; look-ups of names and of addresses. The first call starts the counting, and one
 * with stop ends it. *count is always 15. */
QX_EXPORT MgErr NCGetStatistics(double* values, uint32_t capacity, uint32_t* count, int32_t stop);
QX_EXPORT int32_t NCDebugCallbacksEnabled(void);
QX_EXPORT void NCSetDebugCallbacks(int32_t on); /* on: reports every error of a socket */

/* Not supported: these only exist for programs that still refer to them, and answer 53. */
QX_EXPORT MgErr NCConnect(void);
QX_EXPORT MgErr NCConnectTo(void);
QX_EXPORT MgErr NCRead(void);
QX_EXPORT MgErr NCWrite(void);
QX_EXPORT MgErr NCCreateListener(void);
QX_EXPORT MgErr NCAbortListener(void);
QX_EXPORT MgErr NCStrToIP(void);
QX_EXPORT MgErr NCIPToStr(void);
/* These answer 1. */
QX_EXPORT MgErr NCMTU(void);
QX_EXPORT MgErr NCGetWinsockMessageQueueStats(void);
QX_EXPORT MgErr NCModifyWinsockNotifications(void);

#endif
