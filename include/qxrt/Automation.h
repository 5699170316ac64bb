/* Automation of other programs, for compiled code. This platform has none, so that nothing can be opened.
 *
 *     const MgErr err = AutoInvoke(); // 3001: there is no object that it could call
 */
#ifndef QXRT_AUTOMATION_H
#define QXRT_AUTOMATION_H

#include "qxrt/Arrays.h"
#include "qxrt/ErrorClusters.h"

/* Always fails: 3001 for a refnum that could be opened, 1 for anything else, 0 for a refnum of another class. types
 * and type describe the refnum. */
QX_EXPORT MgErr AutoOpen(const DSTM* types, uint32_t type, void* refnum, uint32_t classWord, uint32_t flag);
/* Closes a refnum or a one-dimensional array of them. 1045 for a refnum that was never open, otherwise 3001; 1043
 * for a refnum of another class, and 0 for anything else. */
QX_EXPORT MgErr AutoClose(const DSTM* types, uint32_t type, const void* refnum);

/* These functions ignore their arguments. */
QX_EXPORT MgErr AutoInvoke(void); /* answers 3001, like the next two */
QX_EXPORT MgErr AutoPropGet(void);
QX_EXPORT MgErr AutoPropSet(void);
QX_EXPORT MgErr ConvertToOLEVariant(void); /* answers 1 */
QX_EXPORT MgErr OleVariantCreateForAutoCall(void);
/* Like SetErrorIOClust; the source is always a C string. */
QX_EXPORT MgErr SetOLEVariantErrorIOClust(ErrorCluster* cluster, uint32_t status, int32_t code, int32_t sourceKind,
                                          const void* source, DSHeader* dataSpace, uint32_t trace);
QX_EXPORT MgErr ConvertToQXDataDSTM(void); /* answers 53, like all that follow */
QX_EXPORT MgErr ConvertToQXData(void);
QX_EXPORT MgErr DBConvertVarToData(void);
QX_EXPORT MgErr PushDualArgFunc(void);
QX_EXPORT MgErr PopDualArgFunc(void);
QX_EXPORT MgErr FreeAllocDualArgFunc(void);
QX_EXPORT MgErr ClearVariantCookie(void);
QX_EXPORT MgErr ClearVariantBlock(void);
QX_EXPORT MgErr OleGetDispatchPtrFromAutoRefNum(void);
QX_EXPORT MgErr OleGetAutoRefNumFromDispatchPtr(void);
QX_EXPORT MgErr OleQueryInterface(void);
QX_EXPORT MgErr PropAutoPushArgFunc(void);
QX_EXPORT MgErr InvokePushArgFunc(void);
QX_EXPORT MgErr InvokeFreeAllocArgFunc(void);
QX_EXPORT MgErr InvokePopArgFunc(void);
QX_EXPORT MgErr OleFreeInterfacePtr(void);
QX_EXPORT MgErr OleGetInterfacePtrFromTypeDescriptor(void);

QX_EXPORT int32_t IsQxVariantOfOleVariantType(void);
QX_EXPORT int32_t DoesQxVariantContainOleVariantType(void);

/* These belong to the code around a call: 0, since no call can have failed. */
QX_EXPORT int32_t TryCatchCOMWrapperFunction(void);
QX_EXPORT int32_t OleCheckHresultStatus(void);

#endif
