/* Runs the engine as an application of its own. The whole program of one:
 *
 *     int main(int count, char** words) { return QXRTMain(words[0], count, words); }
 */
#ifndef QXRT_MAIN_H
#define QXRT_MAIN_H

#include "qxrt/Windows.h"

/* Starts the engine on this thread, opens the documents in words, and returns when the application has ended: 0, or
 * the error that prevented the start, which no exit status turns into 0. program: the program's file, or null inside
 * a host. Words before "--" are for the engine: documents, and the options -pref FILE, -lang LANGUAGE, -display NAME
 * and -unattended. Words after it are for programs. */
QX_EXPORT int32_t QXRTMain(const char* program, int32_t count, char** words);

/* For any thread. */
QX_EXPORT void WQuit(void);                /* ends the main loop without asking anybody */
QX_EXPORT void QXShutDown(void* reserved); /* ends the application on behalf of the program that calls it */
QX_EXPORT MgErr WPostEvent(const WEvent* event, uint32_t coalesce, uint32_t loop);
/* Posts an event -1000 with a number and words whose meaning depends on the window. nesting: 1 waits until the loops
 * that have begun since have ended, 0 is for all loops, -1 for none. */
QX_EXPORT MgErr PostUserEvent(WindHandle window, uint32_t number, uint64_t word1, uint64_t word2, uint64_t word3,
                              uint64_t word4, uint64_t word5, uint32_t coalesce, uint32_t loop, int32_t nesting,
                              uint64_t word6, uint64_t word7, uint64_t word8);

/* Once an occurrence is installed, it is raised instead of ending the application, until it is removed with add 0;
 * 42 when it wasn't installed. refused: an occurrence that is raised when a program refuses the end; may be null. */
QX_EXPORT MgErr InstallQuitNotification(uint32_t occurrence, uint32_t add, uint32_t* refused);

#endif
