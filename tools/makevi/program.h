/* What the diagram of a VI that is written in C can use. It is compiled on its own: there is no C library. */
#ifndef PROGRAM_H
#define PROGRAM_H

#include "qxrt/Execution.h"

#ifdef __cplusplus
extern "C" {
#endif

/* Written by the VI: a turn of its loop, every kTurnMs milliseconds. 0 ends the program. */
extern const int32_t kTurnMs;
int32_t Turn(DSHeader* program);

void* Value(DSHeader* program, int32_t terminal);     /* where the diagram has it */
void ShowValue(DSHeader* program, int32_t terminal);  /* gives it to the panel */
void TakeValue(DSHeader* program, int32_t terminal);  /* gets it, if the user has changed it */
void TakeButton(DSHeader* program, int32_t terminal); /* a button that comes up again */
void AddToChart(DSHeader* program, double value);

#ifdef __cplusplus
}
#endif

#endif
