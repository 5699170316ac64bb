// Nodes that only compiled code calls; the others are declared in the public header.
#pragma once
#include "qxrt/MeasurementFiles.h"

// Opens a file in memory. source: for kind 0 an array with the bytes of a whole file, else the Path of one; null for an
// empty file.
MgErr KVSFileOpenInMem(const void* source, int32_t kind, uint32_t* refnum);
MgErr KVSFileOpenInMemTyped(const void* source, int32_t kind, const DSTM* types, int32_t sourceType, uint32_t* refnum);
MgErr KVSFileCloseInMem(uint32_t refnum, Path dumpPath, uint8_t dumpOption);
MgErr KVSFileInMemReadBytes(uint32_t refnum, UHandle* bytes, const int64_t* offset, const int64_t* count);

// Removes channels, or some of their data. The names are a string or an array of strings.
MgErr KVSFileDeleteData(Path path, const DSTM* types, LStrHandle* group, const void* names, int32_t namesType,
                        int16_t mode, const int64_t* value, uint8_t option);

// Advanced files: blocks of raw data in channels whose layout is declared first.
MgErr KVSAdvFileOpen(Path path, uint32_t* refnum, int16_t operation, uint32_t* zero);
MgErr KVSAdvFileClose(uint32_t refnum, const double* timeoutSeconds, uint8_t option);
MgErr KVSAdvSetChannelInfo(uint32_t refnum, LStrHandle group, const void* names, int32_t namesType, const DSTM* types,
                           int32_t dataType, uint32_t valuesPerChannel, int16_t layout);
MgErr KVSAdvSetNextFilePosA(uint32_t refnum, const int64_t* position, int16_t mode, LStrHandle channel,
                            LStrHandle group);
MgErr KVSAdvSetNextFilePosB(uint32_t refnum, const int64_t* position, int16_t mode, LStrHandle channel,
                            LStrHandle group);
MgErr KVSAdvWrite(uint32_t refnum, const void* array, const DSTM* types, int32_t arrayType);
MgErr KVSAdvRead(uint32_t refnum, void* array, const DSTM* types, int32_t arrayType, uint8_t* endOfFile,
                 const int64_t* count);
MgErr KVSAdvCheckAsync(uint32_t refnum);

MgErr KVSReleaseLibraryIfIdle();
MgErr KVSDoNothing();     // a routine that this platform doesn't need
MgErr KVSNotSupported();  // a routine that this platform doesn't have: kErrNotSupported
