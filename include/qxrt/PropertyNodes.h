/* What compiled code hands to the engine when a program reads or writes properties, or calls a method. It posts one of
 * the records below with ExecPostedProcRecPost; the answers and the error are there when that is done.
 *
 *     #include "qxrt/Types.h"
 *     uint8_t visible = 0; // types has a Boolean at 1
 *     NodeParameter hide = {0, 0x6332000, NULL, 0, NULL, &visible};
 *     MakeTDRFromDSTM(types, 1, (TDImpPtr*)&hide.type);
 *     static PropertyNode node;
 *     node.classId = 6; // a control
 *     node.refnum = refnum;
 *     node.program = program;
 *     node.count = 1;
 *     node.properties = &hide;
 *     if (!ExecPostedProcRecPost(program, &node.call.node.posted, kPropertyNodeProc, 0)) puts("It is hidden.");
 */
#ifndef QXRT_PROPERTYNODES_H
#define QXRT_PROPERTYNODES_H

#include "qxrt/ErrorClusters.h"

enum { kPropertyNodeProc = 4, kMethodNodeProc = 6 }; /* which posted procedure */
/* This VI, this application, or a control of the VI's own panel. For this VI the node's refnum becomes the VI's own
 * one, which other VIs can use, too. */
#define kImplicitRefnum 0xFFFFFFFFu

enum {
    kNodeReads = 0x1,   /* otherwise it writes */
    kNodeHasPath = 0x2, /* several ids: each but the last one leads to a part of the object */
};
typedef struct {
    uint32_t flags;
    uint32_t id;
    const int32_t* path; /* the number of ids, then the ids */
    uint64_t reserved;   /* 0 */
    void* type;          /* a TDImpPtr from MakeTDRFromDSTM */
    void* data;          /* the value, or room for it; null when it isn't wired */
} NodeParameter;

typedef struct {
    PropNodeCallBlock call;
    int32_t classId; /* the class that the reference belongs to */
    uint32_t refnum;
    DSHeader* program;
    uint32_t uid; /* for kImplicitRefnum: the control's UID */
    int32_t count;
    NodeParameter* properties; /* handled in this order; the first error ends this unless goesOn is set */
    uint32_t goesOn;           /* 1: continues after errors */
} PropertyNode;

typedef struct {
    NodeCallBlock call;
    int32_t classId;
    uint32_t refnum;
    DSHeader* program;
    uint32_t uid;
    uint32_t method;
    int32_t count;
    NodeParameter* parameters; /* the first one is the result */
} MethodNode;

#endif
