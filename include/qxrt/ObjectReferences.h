/* References to the controls of panels and what else stands there, for compiled and external code.
 *
 *     uint32_t uid;
 *     if (!ObjRefToUid(&refnum, &uid)) printf("object %u of its panel\n", uid);
 */
#ifndef QXRT_OBJECTREFERENCES_H
#define QXRT_OBJECTREFERENCES_H

#include "qxrt/Execution.h"

/* Gives the reference by which a program knows a control on its own panel, found by its UID. It is valid until the
 * VI is closed. classId: 0 for any class. index and kind: -1 and 0 for the control itself; otherwise one of its
 * plots (kind 1) or cursors (2). */
QX_EXPORT MgErr QXObjUIDGetImplicitControlRef(VirtualInstrument* vi, uint32_t uid, uint32_t classId, int32_t index,
                                              int32_t kind, uint32_t* refnum);
/* 1055 for an unknown reference. References that belong to the VI stay valid. */
QX_EXPORT MgErr QXObjRefRelease(uint32_t refnum);
QX_EXPORT MgErr QXObjRefArrayRelease(UHandle refnums);
QX_EXPORT int32_t CompareQXObjRefs(uint32_t a, uint32_t b); /* 1 when both refer to the same object */
QX_EXPORT MgErr ObjRefToUid(const uint32_t* refnum, uint32_t* uid);
QX_EXPORT MgErr UidToObjRef(uint32_t uid, uint32_t* refnum); /* always 53: a UID alone isn't sufficient */

#endif
