/* Operations that only the UI thread can carry out, for compiled code on any thread: dialogs, menus, opening VIs.
 *
 *     int32_t IsDone(PostedProcBlock* block, int32_t procedure) { // else the program goes on later
 *         return !ExecPostedProcRecPost(program, block, procedure, 0);
 *     }
 */
#ifndef QXRT_POSTEDPROCEDURES_H
#define QXRT_POSTEDPROCEDURES_H

#include "qxrt/Execution.h"

typedef struct PostedProcRecord PostedProcRecord;
typedef struct {
    MagicCookie done;        /* raised at the end, when the caller has to wait for it; 0 for none */
    MagicCookie waitHandler; /* the caller's: makes it ready to run again */
    QE* caller;
    PostedProcRecord* record; /* the engine's */
    /* what the operation takes and gives follows */
} PostedProcBlock;

/* 0: it is done. Otherwise the caller pauses, and goes on when its handler fires, so its resume state must be
 * stored before. loop: in which state of the user interface it may run; with the highest bit not at once, even on the
 * UI thread. */
QX_EXPORT uint32_t ExecPostedProcRecPost(DSHeader* program, PostedProcBlock* block, int32_t procedure, int32_t loop);

#endif
