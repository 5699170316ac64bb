// Files and folders; the functions stand in the public header.
#pragma once
#include <iosfwd>

#include "mgcore/Path.h"
#include "qxrt/Files.h"

int FDescriptor(File file);  // stays the file's, which knows nothing of what is done with it
MgErr FOpenDescriptor(int fd, uint32_t openMode, File* file);  // takes it over on success
// With its end: CR, LF or both. 4 when the file ends before; 2 is for the caller to say when the most is reached.
MgErr FReadLine(File file, size_t most, std::string* line);
MgErr FWriteBack(File file);  // to the system; it reaches the disk later
void FDropWritten(File file);               // what a failed write has left behind, which would be tried again
void FTakeBack(File file, uint64_t start);  // a write that began there and failed: the next one comes in its place
// For another thread than the one that uses the file: whoever waits for a pipe or a device, or would have to from now
// on, gets 1.
void FEndWaiting(File file);

MgErr ErrnoToMgErr(int32_t error);  // a system error; a negative number means errno

class IServiceObject;
IServiceObject* GetFileManagerService();
