/* Values of classes that programs define, for hosts, which hold them by cookies of a jar: see qxrt/CookieManager.h. Any
 * thread may call these functions. A value behind a cookie is a variable as qxrt/ClassValues.h has them.
 *
 *     void HoldPump(QXClientRef client) {
 *         MagicCookieJar jar;
 *         MagicCookie pump;
 *         uint64_t context;
 *         if (GetClientCookieJar(client, &jar) || GetClientQXContext(client, &context)) return;
 *         if (AddQXClassInstanceByPathstr(context, "/opt/lab/Pump.qxclass", 0, jar, &pump, NULL)) return;
 *         ReleaseQXClassCookie(pump, jar, 0, 0);
 *     }
 *
 * Results are error codes: 42 for an application context that there is not, and for null; 1532 for one that closes; 1
 * for a jar that has gone, and a cookie that is none. */
#ifndef QXRT_CLASSCOOKIES_H
#define QXRT_CLASSCOOKIES_H

#include "qxrt/ClassValues.h"
#include "qxrt/Client.h"
#include "qxrt/CookieManager.h"

#ifdef __cplusplus
class OMUDClass;
#else
typedef struct OMUDClass OMUDClass;
#endif

/* Clients of kind kAssemblyClient share a jar, and what is left in it goes with the last of them. The others have that
 * of the functions for hosts (HoldClassInstances), which stays until the engine ends. 1018: it is no client. */
QX_EXPORT MgErr GetClientCookieJar(QXClientRef client, MagicCookieJar* jar);
/* Of a client with programs of its own; waits until it is ready, and answers what WaitQXClientReady does. */
QX_EXPORT MgErr GetClientQXContext(QXClientRef client, uint64_t* context);

/* The default value of a class, which the UI thread loads. The name, or null, is the one by which programs know the
 * class, as "Lab.qxlib:Pump.qxclass". 7: there is no such class; 1035: the file isn't that of one; 1531: it is broken;
 * 1486: the contexts differ. */
QX_EXPORT MgErr AddQXClassInstanceByPathstr(uint64_t context, const char* path, uint32_t unused, MagicCookieJar jar,
                                            MagicCookie* cookie, LStrHandle name);
QX_EXPORT MgErr AddQXClassInstanceByPath(uint64_t pathContext, Path path, uint64_t context, MagicCookieJar jar,
                                         MagicCookie* cookie, LStrHandle name);
QX_EXPORT MgErr AddQXClassInstanceByOMUDClass(OMUDClass* udClass, uint64_t context, MagicCookieJar jar,
                                              MagicCookie* cookie);
/* A copy; one from another application context becomes a value of the same class in this one. take: the value itself
 * where it can be, and the variable gets the default of its class. */
QX_EXPORT MgErr AddQXClassInstanceByValue(UDClassInst** value, uint64_t context, MagicCookieJar jar, uint8_t take,
                                          MagicCookie* cookie);

/* The variable behind a cookie, which stays until the cookie is released. The cookie becomes 0. But a value from
 * another application context is copied first, if copies is not 0 (else 1486): then the cookie becomes that of the
 * copy. */
QX_EXPORT MgErr GetQXClassInstanceRefByCookie(uint64_t context, MagicCookieJar jar, MagicCookie* cookie,
                                              UDClassInst*** value, uint8_t copies);
QX_EXPORT MgErr ReleaseQXClassCookie(MagicCookie cookie, MagicCookieJar jar, uint32_t unused1, uint8_t unused2);

#endif
