/* Runs the engine as an application of its own. The whole program of one:
 *
 *     int main(int count, char** words) { return QXRTMain(words[0], count, words); }
 */
#ifndef QXRT_MAIN_H
#define QXRT_MAIN_H

#include "qxrt/Windows.h"

/* Starts the engine on this thread, opens the documents that the words name, and returns when the application has
 * ended: 0, or the error that kept it from starting, which no exit status turns into 0. program: its file, or null
 * inside a host. The words before "--" are the engine's: documents, and the options -pref FILE, -lang LANGUAGE,
 * -display NAME and -unattended; programs get those behind. */
QX_EXPORT int32_t QXRTMain(const char* program, int32_t count, char** words);

/* Any thread may call these. */
QX_EXPORT void WQuit(void);                /* ends the main loop; nobody is asked */
QX_EXPORT void QXShutDown(void* reserved); /* ends the application on behalf of the program that calls it */
QX_EXPORT MgErr WPostEvent(const WEvent* event, uint32_t coalesce, uint32_t loop);
/* An event -1000 with a number, and eight words that mean what its window wants. nesting: 1 to wait until the loops
 * that have begun since have ended, 0 for all loops, -1 for none. */
QX_EXPORT MgErr PostUserEvent(WindHandle window, uint32_t number, uint64_t word1, uint64_t word2, uint64_t word3,
                              uint64_t word4, uint64_t word5, uint32_t coalesce, uint32_t loop, int32_t nesting,
                              uint64_t word6, uint64_t word7, uint64_t word8);

/* Whoever installs an occurrence gets it in place of the application's end, until he takes it back (add 0; 42 when it
 * wasn't there). refused (or null): the occurrence that fires when a program refuses the end. */
QX_EXPORT MgErr InstallQuitNotification(uint32_t occurrence, uint32_t add, uint32_t* refused);

#endif
