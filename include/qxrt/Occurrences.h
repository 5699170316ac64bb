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
QX_EXPORT MgErr DeallocOccur(MagicCookie occ); /* its handlers fire as after a time-out */
QX_EXPORT int32_t OccurIsValid(MagicCookie occ);
QX_EXPORT MgErr Occur(MagicCookie occ);
QX_EXPORT MgErr OccurIfValid(MagicCookie occ); /* 0 even if it no longer exists */
/* For signal handlers: uses no lock and no memory. The occurrence is raised when the next thread services its group. */
QX_EXPORT MgErr InterruptSafeOccur(MagicCookie occ);
/* Raises an occurrence at a time of MilliSecs(). It can have only one such time; another call changes that. */
QX_EXPORT MgErr OccurAtTime(MagicCookie occ, uint32_t dueMs);
QX_EXPORT MgErr CancelOccurAtTime(MagicCookie occ);

QX_EXPORT MagicCookie AllocOccurHdlr(MagicCookie occ, OccurProc callback, void* arg);       /* occ may be 0 */
/* Is told about every raise. */
QX_EXPORT MagicCookie AllocOccurHdlrStrict(MagicCookie occ, OccurProc callback, void* arg);
QX_EXPORT MgErr BindOccurHdlr(MagicCookie hdlr, MagicCookie occ, OccurProc callback, void* arg);
QX_EXPORT MgErr DeallocOccurHdlr(MagicCookie hdlr);
/* Arm the handler for the calling thread's group. ignorePast: raises before this call don't count. */
QX_EXPORT MgErr OnOccurrence(MagicCookie hdlr, int32_t ignorePast);
/* Below 0: no limit. */
QX_EXPORT MgErr OnOccurrenceWithTimeout(MagicCookie hdlr, int32_t ignorePast, int32_t timeoutMs);
QX_EXPORT MgErr CancelOnOccur(MagicCookie hdlr);
QX_EXPORT MgErr FireOccurHdlr(MagicCookie hdlr);     /* fires at once, as after a time-out */
QX_EXPORT int32_t HandlerTimedOut(MagicCookie hdlr); /* whether it fired last because of a time-out */

/* Call the callbacks of a group's fired handlers. Every thread begins with a group of its own. */
QX_EXPORT MgErr OccServiceGroup(uint32_t group);
QX_EXPORT MgErr OccServiceCurrentThread(void);
QX_EXPORT int32_t OccGroupHasWork(uint32_t group);

/* Groups for several threads. OccAllocThreadGroup answers UINT32_MAX when there are no more. The wake procedure is
 * called when a handler of the group has fired; it must not call any function of this header. Setting a null
 * procedure frees the group. */
typedef void (*OccWakeProc)(void* param, uint32_t group);
QX_EXPORT uint32_t OccAllocThreadGroup(void);
QX_EXPORT MgErr OccSetThreadGroup(uint32_t threadIndex, uint32_t group);
QX_EXPORT MgErr OccSetThreadGroupWakeProc(uint32_t group, OccWakeProc proc, void* param);
QX_EXPORT void OccSetUIThreadGroup(uint32_t group);
QX_EXPORT uint32_t OccGetUIThreadGroup(void);

#endif
