/* Commands of the operating system, for running programs.
 *
 *     LStrHandle output = NULL; // text: "ls /tmp"
 *     int32_t exitCode;
 *     if (!SystemExec_Unix(text, NULL, 0, NULL, &output, NULL, &exitCode, NULL, NULL) && output)
 *         printf("%.*s", (*output)->cnt, (*output)->str);
 */
#ifndef QXRT_SYSTEMEXEC_H
#define QXRT_SYSTEMEXEC_H

#include "qxrt/Paths.h"

/* Runs a command line in the system's shell. wait: null or not 0 to wait for its end. output and errors may be null. 0
 * when the command was started, whatever became of it; 42 when it was not. unused: nothing. */
QX_EXPORT MgErr SystemExec_Wrapper(LStrHandle command, Path* folder, LStrHandle input, uint32_t leastOutput,
                                   LStrHandle* output, LStrHandle* errors, const uint8_t* wait, void* unused,
                                   int32_t* exitCode, int32_t* process);
QX_EXPORT MgErr SystemExec_Unix(LStrHandle command, LStrHandle input, uint32_t leastOutput, const uint8_t* wait,
                                LStrHandle* output, LStrHandle* errors, int32_t* exitCode, Path* folder,
                                int32_t* process);
QX_EXPORT MgErr SystemExecAbortProc(const int32_t* process); /* ends the command and all that it started */

/* Pipes to a command that runs on, as descriptors; -1 for one that there isn't, or after an error. */
enum { kReadFromCommand = 0, kWriteToCommand = 1, kReadAndWrite = 2 };
QX_EXPORT void OpenSysCommandPipe_Unix(LStrHandle command, int32_t mode, uint8_t wantsErrors, int32_t* readEnd,
                                       int32_t* writeEnd, int32_t* errorEnd, int32_t* process, MgErr* error);
/* A named pipe, which is made when there is none. Not-a-path: "/tmp/pipe.w" to write, "/tmp/pipe.r" to read. */
QX_EXPORT void OpenPipe_Unix(Path path, int32_t write, int32_t* end, MgErr* error);
/* What is there now, and at most length bytes. ended: nothing will follow. */
QX_EXPORT void ReadFromPipe_Unix(int32_t end, uint32_t length, LStrHandle* data, uint32_t* count, uint8_t* ended,
                                 MgErr* error);
QX_EXPORT void WriteToPipe_Unix(int32_t end, LStrHandle* data, uint32_t* count, MgErr* error); /* count: written */
QX_EXPORT void ClosePipe_Unix(int32_t end, MgErr* error);

/* Several procedures, at most 6, for one signal of the system, called inside its handler, the newest first. 1 when
 * there is no room, no such procedure to remove, or the signal can't be had. SIGALRM is the engine's own. */
typedef void (*SignalProc)(int32_t signal);
QX_EXPORT MgErr SetSignalHandler(int32_t signal, SignalProc procedure, int32_t add);

#endif
