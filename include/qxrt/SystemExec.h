/* Commands of the operating system, for running programs. */
#ifndef QXRT_SYSTEMEXEC_H
#define QXRT_SYSTEMEXEC_H

#include "qxrt/Paths.h"

/* Runs a command line in the system's shell. wait: null or not 0 to wait for its end. output and errors may be null. 0
 * when the command was started, whatever became of it; 42 when it was not. unused: nothing. */
QX_EXPORT MgErr SystemExec_Wrapper(LStrHandle command, Path* folder, LStrHandle input, uint32_t leastOutput,
                                   LStrHandle* output, LStrHandle* errors, const uint8_t* wait, void* unused,
                                   int32_t* exitCode, int32_t* process);

#endif
