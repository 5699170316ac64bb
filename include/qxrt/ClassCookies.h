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

/* The jar of a client. All clients of kind kAssemblyClient share a jar, which ends with the last of them. Other
 * clients use the jar of the functions for hosts (HoldClassInstances), which exists until the engine ends. 1018:
 * unknown client. */
QX_EXPORT MgErr GetClientCookieJar(QXClientRef client, MagicCookieJar* jar);
/* The application context of a client that has programs of its own. Waits until the client is ready; results as from
 * WaitQXClientReady. */
QX_EXPORT MgErr GetClientQXContext(QXClientRef client, uint64_t* context);

/* Adds the default value of a class, which is loaded on the UI thread. name is the name by which programs know the
 * class, such as "Lab.qxlib:Pump.qxclass", or null. 7: the class doesn't exist; 1035: the file contains no class;
 * 1531: the class is broken; 1486: the class belongs to another context. */
QX_EXPORT MgErr AddQXClassInstanceByPathstr(uint64_t context, const char* path, uint32_t unused, MagicCookieJar jar,
                                            MagicCookie* cookie, LStrHandle name);
QX_EXPORT MgErr AddQXClassInstanceByPath(uint64_t pathContext, Path path, uint64_t context, MagicCookieJar jar,
                                         MagicCookie* cookie, LStrHandle name);
QX_EXPORT MgErr AddQXClassInstanceByOMUDClass(OMUDClass* udClass, uint64_t context, MagicCookieJar jar,
                                              MagicCookie* cookie);
/* Adds a copy of a value. A value from another application context becomes one of the same class in this context.
 * take: the value itself is moved if possible, and the variable gets the default of its class. */
QX_EXPORT MgErr AddQXClassInstanceByValue(UDClassInst** value, uint64_t context, MagicCookieJar jar, uint8_t take,
                                          MagicCookie* cookie);

/* Gives the variable behind a cookie. It exists until the cookie is released; *cookie becomes 0. A value from
 * another application context is copied first if copies is not 0, and *cookie then becomes that of the copy; without
 * copies the result is 1486. */
QX_EXPORT MgErr GetQXClassInstanceRefByCookie(uint64_t context, MagicCookieJar jar, MagicCookie* cookie,
                                              UDClassInst*** value, uint8_t copies);
QX_EXPORT MgErr ReleaseQXClassCookie(MagicCookie cookie, MagicCookieJar jar, uint32_t unused1, uint8_t unused2);

#endif
