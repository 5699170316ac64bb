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

enum { /* numbers of posted procedures; 10 and 11 answer 1043 */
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
    uint32_t options;  /* only the bits of 0x1001FF have a meaning */
    const void* vi;    /* a Path, which may be relative to the caller's folder; an LStrHandle; or a LinkIdentity */
    const DSTM* types; /* the type of the reference, which may contain the VI's terminals; may be null */
    uint32_t typeIndex;
    uint32_t application; /* 0xFFFFFFFF: the application of the caller */
    uint32_t refnum;      /* the result */
} OpenVINode;

typedef struct {
    NodeCallBlock call;
    LStrHandle machine; /* null or empty: this machine */
    uint32_t port;
    int32_t timeoutMs;
    uint32_t refnum;    /* the result */
    LStrHandle service; /* finds the port by the machine's service locator; null or empty: uses port */
} OpenApplicationNode;

enum { kObjectByName = 0, kObjectByNames = 1, kObjectByOrder = 2 };
typedef struct {
    NodeCallBlock call;
    uint32_t kind;
    uint32_t vi; /* the VI whose panel contains the object; 0: the object is within another one, given below */
    uint32_t object;
    const DSTM* types; /* the type of the reference */
    uint32_t typeIndex;
    LStrHandle name;
    UHandle names;   /* an array: the names of the containers, the outermost first, and its own name */
    uint32_t order;  /* counts from 0, starting at the front */
    uint32_t refnum; /* the result */
} OpenObjectNode;

typedef struct {
    NodeCallBlock call;
    const DSTM* types;
    uint32_t targetIndex, sourceIndex;
    uint32_t refnum; /* the reference to cast */
    uint32_t result; /* the same reference, as one of the other class */
} CastNode;

typedef struct {
    NodeCallBlock call;
    int32_t classId; /* the class of the references */
    uint32_t isArray;
    uint32_t refnum;
    UHandle refnums;
} CloseNode;

#endif
