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
    MagicCookie done;        /* raised at the end if the caller has to wait; otherwise 0 */
    MagicCookie waitHandler; /* makes the caller ready to run again */
    QE* caller;
    PostedProcRecord* record; /* for the engine */
    /* the inputs and outputs of the operation follow here */
} PostedProcBlock;

/* 0: the operation is done. Otherwise the caller pauses until its handler fires; its resume state must be stored
 * before the call. loop: the state of the user interface in which the operation may run; with the highest bit set it
 * never runs at once, even on the UI thread. */
QX_EXPORT uint32_t ExecPostedProcRecPost(DSHeader* program, PostedProcBlock* block, int32_t procedure, int32_t loop);

#endif
