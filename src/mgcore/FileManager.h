// Files and folders for the engine's own code; see also the public header.
#pragma once
#include <iosfwd>

#include "mgcore/Path.h"
#include "qxrt/Files.h"

int FDescriptor(File file);  // stays the file's; the file doesn't notice what is done with it
MgErr FOpenDescriptor(int fd, uint32_t openMode, File* file);  // takes the descriptor over if it succeeds
// Reads a line with its end: CR, LF or both. kErrEOF when the file ends first. Reaching the limit is no error; the
// caller decides.
MgErr FReadLine(File file, size_t most, std::string* line);
MgErr FWriteBack(File file);                // hands buffered data to the system, which writes them to the disk later
void FDropWritten(File file);               // drops the data of a failed write, which would be tried again
void FTakeBack(File file, uint64_t start);  // takes back a failed write that began at start
// For any thread. After false, the thread that uses the file gets 1 where it waits for a pipe or a device, or would
// have to.
void FAllowWaiting(File file, bool allow);
bool FCanWait(File file);  // it is a pipe or a device

MgErr ErrnoToMgErr(int32_t error);  // takes an error number of the system; a negative number means errno

class IServiceObject;
IServiceObject* GetFileManagerService();
