/* What compiled code hands to the engine when a program opens, casts or closes references. It posts one of the records
 * below with ExecPostedProcRecPost; the answers and the error are there when that is done.
 *
 *     static OpenVINode node;
 *     node.kind = kVIByPath;
 *     node.vi = path;
 *     node.application = 0xFFFFFFFF;
 *     if (!ExecPostedProcRecPost(program, &node.call.posted, kOpenVINodeProc, 0)) printf("VI %u\n", node.refnum);
 */
#ifndef QXRT_REFERENCENODES_H
#define QXRT_REFERENCENODES_H

#include "qxrt/ErrorClusters.h"
#include "qxrt/Paths.h"

#ifdef __cplusplus
class DSTM;
#else
typedef struct DSTM DSTM;
#endif

enum { /* which posted procedure; 10 and 11 refuse with 1043 */
       kOpenVINodeProc = 3,
       kCloseNodeProc = 5,
       kOpenApplicationNodeProc = 7,
       kOpenObjectNodeProc = 9,
       kCastNodeProc = 12
};

enum { kVIByPath = 0, kVIByName = 1, kVIByIdentity = 2 };
typedef struct {
    NodeCallBlock call;
    uint32_t kind;
    uint32_t options;  /* only bits of 0x1001FF count */
    const void* vi;    /* a Path, absolute or from the caller's folder; an LStrHandle; a LinkIdentity */
    const DSTM* types; /* the type of the reference, which may say what terminals the VI has; null for none */
    uint32_t typeIndex;
    uint32_t application; /* 0xFFFFFFFF: that of the caller */
    uint32_t refnum;      /* the answer */
} OpenVINode;

typedef struct {
    NodeCallBlock call;
    LStrHandle machine; /* null or empty: this one */
    uint32_t port;
    int32_t timeoutMs;
    uint32_t refnum;    /* the answer */
    LStrHandle service; /* whose port it is, as that machine's service locator knows it; null or empty: port counts */
} OpenApplicationNode;

enum { kObjectByName = 0, kObjectByNames = 1, kObjectByOrder = 2 };
typedef struct {
    NodeCallBlock call;
    uint32_t kind;
    uint32_t vi; /* on whose panel it is; 0: it lies in the object below */
    uint32_t object;
    const DSTM* types; /* the type of the reference */
    uint32_t typeIndex;
    LStrHandle name;
    UHandle names;   /* an array: those of the containers around it, the outermost first, and its own */
    uint32_t order;  /* from 0, the frontmost first */
    uint32_t refnum; /* the answer */
} OpenObjectNode;

typedef struct {
    NodeCallBlock call;
    const DSTM* types;
    uint32_t targetIndex, sourceIndex;
    uint32_t refnum; /* what is cast */
    uint32_t result; /* the same one, known as the other class */
} CastNode;

typedef struct {
    NodeCallBlock call;
    int32_t classId; /* of what they name */
    uint32_t isArray;
    uint32_t refnum;
    UHandle refnums;
} CloseNode;

#endif
