/* What the nodes of running programs say of their errors. The source of an error is the node's name and the programs
 * that called each other, the innermost first, as in "Open File:  Read.vi->Main.vi"; a text may be appended to it.
 *
 *     ErrorCluster error = {0};
 *     SetErrorIOClust(&error, 1, 7, kSourceIsCStr, "Open Pump", program, 0);
 *
 * Each function replaces what the cluster held. status: bit 0 is the status; the rest, like trace, is for observers.
 * dataSpace: the head of the calling program's, or null. Lists of names are string lists of the engine's resource file.
 */
#ifndef QXRT_ERRORCLUSTERS_H
#define QXRT_ERRORCLUSTERS_H

#include "qxrt/PostedProcedures.h"

typedef struct ErrorCluster {
    uint8_t status; /* 1: an error; 0 with a code: a warning */
    int32_t code;
    LStrHandle source;
} ErrorCluster;

enum { kSourceIsLStr = 48, kSourceIsCStr = 52, kSourceIsPStr = 53 };

/* source: a C string, a short string or an LStrHandle, depending on sourceKind; null for no source. */
QX_EXPORT MgErr SetErrorIOClust(ErrorCluster* cluster, uint32_t status, int32_t code, int32_t sourceKind,
                                const void* source, DSHeader* dataSpace, uint32_t trace);
QX_EXPORT MgErr SetErrorIOClustFromRsrc(ErrorCluster* cluster, uint32_t status, int32_t code, int32_t nameList,
                                        DSHeader* dataSpace, uint32_t trace);
/* argument: the number of the wrong argument, from 1, which is added to the source. */
QX_EXPORT MgErr SetErrorIOClustWithArg(ErrorCluster* cluster, uint32_t status, int32_t code, int32_t nameList,
                                       int32_t argument, DSHeader* dataSpace, uint32_t trace);
/* text is put in front of the name, or behind everything else. It is changed. */
QX_EXPORT MgErr SetErrorIOClustWithArgAndSrc(ErrorCluster* cluster, uint32_t status, int32_t code, int32_t nameList,
                                             int32_t argument, LStrHandle text, DSHeader* dataSpace, int32_t textIsLast,
                                             int32_t hasExtra, ConstPStr extra, uint32_t trace);
/* text describes the error; with addsDetail it is added to the source. It is disposed. */
QX_EXPORT MgErr SetErrorIOClustWithRsrcAndErrString(ErrorCluster* cluster, uint32_t status, int32_t code,
                                                    int32_t nameList, LStrHandle* text, DSHeader* dataSpace,
                                                    uint32_t trace, int32_t addsDetail);

/* The state of a node's call that is executed elsewhere for it. */
typedef struct {
    PostedProcBlock posted;
    void* request; /* null unless the call is being executed */
    int32_t code;
    LStrHandle text; /* more about an error; may be null */
} NodeCallBlock;
typedef struct {
    NodeCallBlock node;
    int32_t failedProperty; /* counts from 1; 0 when no property failed */
} PropNodeCallBlock;
/* Adds the block's text to the source, and disposes it. */
QX_EXPORT MgErr SetErrorIOClustWithRsrcAndParamBlock(ErrorCluster* cluster, uint32_t status, int32_t code,
                                                     int32_t nameList, NodeCallBlock* block, DSHeader* dataSpace,
                                                     uint32_t trace);
QX_EXPORT MgErr SetErrorIOClustForPropNode(ErrorCluster* cluster, uint32_t status, int32_t code, int32_t nameList,
                                           PropNodeCallBlock* block, DSHeader* dataSpace, uint32_t trace);

/* Called when a node has an error and its error output isn't wired. 0: the user is told, and the element waits until
 * EnQRunQ puts it back on its queue; its resume state must be stored before the call. 1: the program goes on.
 * cluster: null, or without an error, if there is only a code. */
QX_EXPORT int32_t ErrorOutOccurred(DSHeader* dataSpace, QE* element, const ErrorCluster* cluster, int32_t code,
                                   int32_t nameList, uint32_t trace, int32_t isTraced);

#endif
