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

/* What a node keeps from call to call, and where it finds what has become of one. */
typedef struct {
    MagicCookie occurrence; /* while it waits; 0 at first, like the next two */
    MagicCookie handler;
    uint32_t refnum;         /* kept, so that a node with a URL keeps its connection */
    int32_t timeoutMs;       /* 0 doesn't wait; below 0 without end */
    uint32_t waitsForUpdate; /* of reading: the value that is there doesn't do */
    uint32_t access; /* of nodes that name their connection: 3 to read, 69 to write, 7 for both; 8 more with a buffer */
    void* data;      /* the value to write, or the place of the one to read, with its type */
    const DSTM* types;
    int32_t type;
    MgErr result;
    uint8_t* timedOut; /* these and the last three may be null */
    QE* element;       /* to run when the node needn't wait any longer */
    ATime128* time;
    uint64_t* quality;
    uint32_t* status;
} KelvastNodeBlock;

/* How a node names its connection: the address of an LStrHandle with a URL, of a shared variable's refnum, or of the
 * refnum of a connection that is open. */
enum { kKelvastURL = 1, kKelvastVariable = 2, kKelvastRefnum = 3 };
/* Others than these open for reading and writing. */
enum {
    kKelvastRead = 0,
    kKelvastWrite = 1,
    kKelvastReadWrite = 2,
    kKelvastReadBuffered = 3,
    kKelvastReadWriteBuffered = 4
};

/* 55: the node waits, and the block has its result when its element runs again. */
QX_EXPORT MgErr RTVelkasRefOpen(uint32_t* refnum, const void* name, uint32_t kind, uint32_t mode, int32_t timeoutMs,
                                KelvastNodeBlock* block);
QX_EXPORT MgErr RTVelkasRefRead(const void* name, uint32_t kind, int32_t timeoutMs, uint32_t waitsForUpdate,
                                KelvastNodeBlock* block);
QX_EXPORT MgErr RTVelkasRefWrite(const void* name, uint32_t kind, int32_t timeoutMs, KelvastNodeBlock* block);
QX_EXPORT MgErr RTVelkasRefClose(uint32_t refnum, int32_t timeoutMs, KelvastNodeBlock* block);

typedef struct {
    uint32_t status; /* 1 not connected, 2 connected, 3 idle, 4 failed, 5 connecting again; 0 not known */
    MgErr error;
} KelvastStatusRecord;
enum {
    kKelvastStatus = 0,   /* KelvastStatusRecord */
    kKelvastURLText = 1,  /* LStrHandle */
    kKelvastMaxBytes = 2, /* int32_t, and so the next; these two can be set, above 0 */
    kKelvastMaxPackets = 3,
    kKelvastBytesInUse = 4, /* double, of 1, and so the next */
    kKelvastPacketsInUse = 5
};
QX_EXPORT MgErr KelvastGetProperty(uint32_t refnum, uint32_t property, void* value);
QX_EXPORT MgErr KelvastSetProperty(uint32_t refnum, uint32_t property, const int32_t* value);

/* For libraries of data connections: the process's one transport, with a reference more; null when there is none. */
QX_EXPORT void* GetTrevanoSession(void);

#endif
