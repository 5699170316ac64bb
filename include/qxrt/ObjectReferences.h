/* References to the controls of panels and what else stands there, for compiled and external code.
 *
 *     uint32_t uid;
 *     if (!ObjRefToUid(&refnum, &uid)) printf("object %u of its panel\n", uid);
 */
#ifndef QXRT_OBJECTREFERENCES_H
#define QXRT_OBJECTREFERENCES_H

#include "qxrt/Execution.h"

/* By which a program knows a control of its own panel, by its UID. It stays until the VI goes. classId: 0 for any.
 * index and kind: -1 and 0 for the control itself; else a plot (1) or a cursor (2) of it. */
QX_EXPORT MgErr QXObjUIDGetImplicitControlRef(VirtualInstrument* vi, uint32_t uid, uint32_t classId, int32_t index,
                                              int32_t kind, uint32_t* refnum);
QX_EXPORT MgErr QXObjRefRelease(uint32_t refnum); /* 1055 for none. References that the VI keeps stay */
QX_EXPORT MgErr QXObjRefArrayRelease(UHandle refnums);
QX_EXPORT int32_t CompareQXObjRefs(uint32_t a, uint32_t b); /* 1: both name the same object */
QX_EXPORT MgErr ObjRefToUid(const uint32_t* refnum, uint32_t* uid);
QX_EXPORT MgErr UidToObjRef(uint32_t uid, uint32_t* refnum); /* 53: a UID alone says nothing */

#endif
