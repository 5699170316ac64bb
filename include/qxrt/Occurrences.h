/* Occurrences: signals named by cookies, and handlers that are told when one is raised.
 *
 *     void Wake(void* awake) { *(int32_t*)awake = 1; }
 *     int32_t awake = 0;
 *     const MagicCookie ready = AllocOccur(), handler = AllocOccurHdlr(ready, Wake, &awake);
 *     OnOccurrence(handler, 1);
 *     Occur(ready);
 *     OccServiceCurrentThread(); // calls Wake
 *     DeallocOccurHdlr(handler);
 *     DeallocOccur(ready);
 *
 * A handler is bound to an occurrence and then armed. Raising the occurrence fires each armed handler once; it is idle
 * then until it is armed again. Callbacks never run inside Occur, but when a thread of the handler's group services its
 * group, or at once in the call that arms it, when the occurrence has been raised since the handler last looked.
 *
 * Results: 0; 1 for a cookie that does not exist; and those below. 0 as a cookie means failure. */
#ifndef QXRT_OCCURRENCES_H
#define QXRT_OCCURRENCES_H

#include "qxrt/CookieManager.h"

typedef void (*OccurProc)(void* arg);

QX_EXPORT MagicCookie AllocOccur(void);
QX_EXPORT MgErr DeallocOccur(MagicCookie occ); /* fires its handlers as timed out */
QX_EXPORT int32_t OccurIsValid(MagicCookie occ);
QX_EXPORT MgErr Occur(MagicCookie occ);
QX_EXPORT MgErr OccurIfValid(MagicCookie occ); /* 0 also for one that is gone */
/* Takes no lock and no memory: for signal handlers. The raise comes when the next thread services its group. */
QX_EXPORT MgErr InterruptSafeOccur(MagicCookie occ);
/* At a MilliSecs() time. An occurrence has one such time at most; another call moves it. */
QX_EXPORT MgErr OccurAtTime(MagicCookie occ, uint32_t dueMs);
QX_EXPORT MgErr CancelOccurAtTime(MagicCookie occ);

QX_EXPORT MagicCookie AllocOccurHdlr(MagicCookie occ, OccurProc callback, void* arg);       /* occ may be 0 */
QX_EXPORT MagicCookie AllocOccurHdlrStrict(MagicCookie occ, OccurProc callback, void* arg); /* sees every raise */
QX_EXPORT MgErr BindOccurHdlr(MagicCookie hdlr, MagicCookie occ, OccurProc callback, void* arg);
QX_EXPORT MgErr DeallocOccurHdlr(MagicCookie hdlr);
/* Arms the handler for the calling thread's group. ignorePast: raises up to now do not count. */
QX_EXPORT MgErr OnOccurrence(MagicCookie hdlr, int32_t ignorePast);
QX_EXPORT MgErr OnOccurrenceWithTimeout(MagicCookie hdlr, int32_t ignorePast, int32_t timeoutMs); /* below 0: none */
QX_EXPORT MgErr CancelOnOccur(MagicCookie hdlr);
QX_EXPORT MgErr FireOccurHdlr(MagicCookie hdlr);      /* now, as timed out */
QX_EXPORT int32_t HandlerTimedOut(MagicCookie hdlr);  /* whether its last firing was no raise */

/* Runs the callbacks of a group's fired handlers. Every thread begins with a group of its own. */
QX_EXPORT MgErr OccServiceGroup(uint32_t group);
QX_EXPORT MgErr OccServiceCurrentThread(void);
QX_EXPORT int32_t OccGroupHasWork(uint32_t group);

/* Groups for several threads. Allocating gives UINT32_MAX when there are no more. The wake procedure is told when a
 * handler of the group has fired; it must not call any function of this header. A null one frees the group. */
typedef void (*OccWakeProc)(void* param, uint32_t group);
QX_EXPORT uint32_t OccAllocThreadGroup(void);
QX_EXPORT MgErr OccSetThreadGroup(uint32_t threadIndex, uint32_t group);
QX_EXPORT MgErr OccSetThreadGroupWakeProc(uint32_t group, OccWakeProc proc, void* param);
QX_EXPORT void OccSetUIThreadGroup(uint32_t group);
QX_EXPORT uint32_t OccGetUIThreadGroup(void);

#endif
