/* Magic cookies: 32-bit references to records that live in a jar. A cookie whose record is gone is refused, even when
 * its place in the jar holds another one. 0 is never a cookie. All functions may be called from any thread.
 *
 *     const MagicCookieJar jar = MCNewJar();
 *     int64_t record = 42, found = 0;
 *     const MagicCookie cookie = MCNewCookie(jar, &record);
 *     if (!MCGetCookieInfo(jar, cookie, &found)) printf("%d\n", (int)found);
 *     MCDisposeJar(jar);
 */
#ifndef QXRT_COOKIEMANAGER_H
#define QXRT_COOKIEMANAGER_H

#include "qxrt/MgTypes.h"

typedef uint32_t MagicCookie;
typedef struct JarRecord** MagicCookieJar;

typedef struct {
    int32_t cnt;
    MagicCookie cookies[1];
} CountedCookies;
typedef CountedCookies** CountedCookieHandle;

/* Make a jar. It stores a record of fixed size for each cookie: 8 bytes, or infoSize for a big jar. Null when memory
 * runs out. */
QX_EXPORT MagicCookieJar MCNewJar(void);
QX_EXPORT MagicCookieJar MCNewBigJar(uint32_t infoSize);
QX_EXPORT MgErr MCDisposeJar(MagicCookieJar jar); /* also disposes the cookies left in the jar */

QX_EXPORT MagicCookie MCNewCookie(MagicCookieJar jar, const void* info); /* 0 when the jar is full or memory runs out */
/* These functions answer 1 for anything that isn't a cookie of the jar. infoOut gets the record; MCDisposeCookie
 * accepts null. */
QX_EXPORT MgErr MCDisposeCookie(MagicCookieJar jar, MagicCookie cookie, void* infoOut);
QX_EXPORT MgErr MCSetCookieInfo(MagicCookieJar jar, MagicCookie cookie, const void* info);
QX_EXPORT MgErr MCGetCookieInfo(MagicCookieJar jar, MagicCookie cookie, void* infoOut);
QX_EXPORT MgErr MCGetCookieInfoPtr(MagicCookieJar jar, MagicCookie cookie, void** ptrOut); /* valid until disposed */

QX_EXPORT int32_t MCIsACookie(MagicCookieJar jar, MagicCookie cookie);
QX_EXPORT MgErr MCJarSize(MagicCookieJar jar, uint32_t* countOut);
/* Makes or resizes the handle in the variable. */
QX_EXPORT MgErr MCGetCookieList(MagicCookieJar jar, CountedCookieHandle* var);
/* Finds the first record with equal bytes; 0 when there is none. */
QX_EXPORT MagicCookie MCGetCookieForInfo(MagicCookieJar jar, const void* info);

#endif
