/* Automation of other programs. This platform has none: the calls of compiled code answer 53, and the questions no. They
 * ignore what they are given. */
#ifndef QXRT_AUTOMATION_H
#define QXRT_AUTOMATION_H

#include "qxrt/MgTypes.h"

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

/* What surrounds a call: 0, as there was none that could fail. */
QX_EXPORT int32_t TryCatchCOMWrapperFunction(void);
QX_EXPORT int32_t OleCheckHresultStatus(void);

#endif
