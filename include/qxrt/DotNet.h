/* .NET nodes of programs, for compiled code. This platform has no .NET: such programs run, and their nodes say so.
 *
 *     const MgErr err = DotNetInvokeMethod(); // 53
 */
#ifndef QXRT_DOTNET_H
#define QXRT_DOTNET_H

#include "qxrt/ErrorClusters.h"

/* These functions ignore their arguments, and answer 53. */
QX_EXPORT MgErr DotNetInvokeConstructor(void);
QX_EXPORT MgErr DotNetPropSetGet(void);
QX_EXPORT MgErr DotNetInvokeInitProc(void);
QX_EXPORT MgErr DotNetPropNodeInitProc(void);
QX_EXPORT MgErr DotNetInvokeMethod(void);
QX_EXPORT MgErr DotNetDownCast(void);
QX_EXPORT MgErr DotNetReleaseInstance(void);
QX_EXPORT MgErr DNReleaseCookie(void);
QX_EXPORT MgErr InitQxVarToDNTypeAndGetContents(void);
QX_EXPORT MgErr DNGetClassInstanceFromCookie(void);
QX_EXPORT MgErr EventCallbackVICall(void);
QX_EXPORT MgErr DNAllocCookieForObject(void);

/* These functions do nothing, since there is nothing to log or to release. */
QX_EXPORT void LogUnhandledDotNetExceptionException(void);
QX_EXPORT void ReleaseEntryPointForCallback(void);

/* Puts the name of the node in front of the source that the cluster already has. */
QX_EXPORT MgErr DotNetSetErrorIOClust(ErrorCluster* cluster, uint32_t status, int32_t code, int32_t nameList,
                                      DSHeader* dataSpace, uint32_t trace);

#endif
