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

/* Texts and arrays are handles. Null is an empty one: Value gives the address of the handle. */
MgErr SetText(LStrHandle* text, const char* bytes, int32_t count);
/* An array of so many elements, or of rows and columns; columns: 0 for one dimension. All are 0, or empty. The answer
 * is where the first one lies, row by row; null when there are none, or memory has run out. */
void* MakeArray(DSHeader* program, int32_t terminal, int32_t rows, int32_t columns);
/* The first element of an array that the program has got, and the array's size; columns may be null. */
const void* GetArray(DSHeader* program, int32_t terminal, int32_t* rows, int32_t* columns);

/* Calls the VI that terminals.txt names, when this turn has ended; the next turn comes when the call has. There is an
 * address for each of its terminals, of what it gets or gives; null: it has the value of its control. The addresses and
 * what lies there must stay until then. */
void Call(void* const* values, int32_t count);

#ifdef __cplusplus
}
#endif

#endif
