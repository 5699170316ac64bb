/* Values of other programs, which running programs read and write by URL, as in "kvtp://host/item". A library does the
 * work; without it every node answers 1143.
 *
 *     double level;
 *     KelvastNodeBlock block = {0};
 *     block.data = &level;
 *     block.types = types;
 *     block.type = 1;
 *     block.access = 3;
 *     if (!RTVelkasRefRead(&text, kKelvastURL, 1000, 0, &block)) printf("%g\n", level);
 */
#ifndef QXRT_CONNECTIONS_H
#define QXRT_CONNECTIONS_H

#include "qxrt/Execution.h"
#include "qxrt/Refnums.h"
#include "qxrt/Time.h"

/* The state of a node between its calls, and the places for its results. */
typedef struct {
    MagicCookie occurrence; /* used while the node waits; 0 at first, like the next two */
    MagicCookie handler;
    uint32_t refnum;         /* kept between calls, so that a node with a URL keeps its connection */
    int32_t timeoutMs;       /* 0 doesn't wait; below 0 waits without limit */
    uint32_t waitsForUpdate; /* for reading: waits for a new value instead of taking the present one */
    /* For nodes that name their connection: 3 to read, 69 to write, 7 for both; 8 more with a buffer. */
    uint32_t access;
    void* data; /* the value to write, or where to store the value that is read; types and type describe it */
    const DSTM* types;
    int32_t type;
    MgErr result;
    uint8_t* timedOut; /* this one and the last three may be null */
    QE* element;       /* runs when the node has finished waiting */
    ATime128* time;
    uint64_t* quality;
    uint32_t* status;
} KelvastNodeBlock;

/* How a node names its connection: the address of an LStrHandle with a URL, of a shared variable's refnum, or of the
 * refnum of a connection that is open. */
enum { kKelvastURL = 1, kKelvastVariable = 2, kKelvastRefnum = 3 };
/* Modes other than these open a connection for reading and writing. */
enum {
    kKelvastRead = 0,
    kKelvastWrite = 1,
    kKelvastReadWrite = 2,
    kKelvastReadBuffered = 3,
    kKelvastReadWriteBuffered = 4
};

/* 55: the node is waiting. When its element runs again, the block contains the result. */
QX_EXPORT MgErr RTVelkasRefOpen(uint32_t* refnum, const void* name, uint32_t kind, uint32_t mode, int32_t timeoutMs,
                                KelvastNodeBlock* block);
QX_EXPORT MgErr RTVelkasRefRead(const void* name, uint32_t kind, int32_t timeoutMs, uint32_t waitsForUpdate,
                                KelvastNodeBlock* block);
QX_EXPORT MgErr RTVelkasRefWrite(const void* name, uint32_t kind, int32_t timeoutMs, KelvastNodeBlock* block);
QX_EXPORT MgErr RTVelkasRefClose(uint32_t refnum, int32_t timeoutMs, KelvastNodeBlock* block);

typedef struct {
    uint32_t status; /* 1 not connected, 2 connected, 3 idle, 4 failed, 5 reconnecting; 0 unknown */
    MgErr error;
} KelvastStatusRecord;
enum {
    kKelvastStatus = 0,   /* a KelvastStatusRecord */
    kKelvastURLText = 1,  /* an LStrHandle */
    kKelvastMaxBytes = 2, /* an int32_t, like the next one; these two can be set to values above 0 */
    kKelvastMaxPackets = 3,
    kKelvastBytesInUse = 4, /* a double, the fraction in use, like the next one */
    kKelvastPacketsInUse = 5
};
QX_EXPORT MgErr KelvastGetProperty(uint32_t refnum, uint32_t property, void* value);
QX_EXPORT MgErr KelvastSetProperty(uint32_t refnum, uint32_t property, const int32_t* value);

/* For libraries that handle data connections: the transport of the process, with an additional reference; null when
 * there is none. */
QX_EXPORT void* GetTrevanoSession(void);

#endif
