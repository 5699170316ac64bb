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

/* Runs a command line in the system's shell. wait: null or a value other than 0 waits for its end. output and errors
 * may be null. 0 when the command has been started, whatever its result; 42 when it could not be started. */
QX_EXPORT MgErr SystemExec_Wrapper(LStrHandle command, Path* folder, LStrHandle input, uint32_t leastOutput,
                                   LStrHandle* output, LStrHandle* errors, const uint8_t* wait, void* unused,
                                   int32_t* exitCode, int32_t* process);
QX_EXPORT MgErr SystemExec_Unix(LStrHandle command, LStrHandle input, uint32_t leastOutput, const uint8_t* wait,
                                LStrHandle* output, LStrHandle* errors, int32_t* exitCode, Path* folder,
                                int32_t* process);
QX_EXPORT MgErr SystemExecAbortProc(const int32_t* process); /* ends the command, and everything that it has started */

/* Open pipes to a running command, as descriptors; -1 for a missing one, and after an error. */
enum { kReadFromCommand = 0, kWriteToCommand = 1, kReadAndWrite = 2 };
QX_EXPORT void OpenSysCommandPipe_Unix(LStrHandle command, int32_t mode, uint8_t wantsErrors, int32_t* readEnd,
                                       int32_t* writeEnd, int32_t* errorEnd, int32_t* process, MgErr* error);
/* Opens a named pipe, which is made if it doesn't exist. Not-a-path stands for "/tmp/pipe.w" to write, "/tmp/pipe.r"
 * to read. */
QX_EXPORT void OpenPipe_Unix(Path path, int32_t write, int32_t* end, MgErr* error);
/* Reads the bytes that are there now, but at most "length" bytes. ended: no more will follow. */
QX_EXPORT void ReadFromPipe_Unix(int32_t end, uint32_t length, LStrHandle* data, uint32_t* count, uint8_t* ended,
                                 MgErr* error);
/* Count: the number of bytes written. */
QX_EXPORT void WriteToPipe_Unix(int32_t end, LStrHandle* data, uint32_t* count, MgErr* error);
QX_EXPORT void ClosePipe_Unix(int32_t end, MgErr* error);

/* Registers or removes a procedure for a signal of the system. The procedures of a signal, at most 6, are called
 * inside its handler, the newest first. 1 when there are too many, when the procedure to remove isn't registered, or
 * when the signal can't be handled. SIGALRM is reserved for the engine. */
typedef void (*SignalProc)(int32_t signal);
QX_EXPORT MgErr SetSignalHandler(int32_t signal, SignalProc procedure, int32_t add);

#endif
