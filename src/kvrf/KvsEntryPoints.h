// What the library for measurement files must export, each name with "_NT" behind it. All functions answer a status, 0
// for success. Those with parameters are called here: X(name, parameters); of the others, Y(name), only the presence
// counts.
//
// Texts at a char** are made by the library and given back with KvsMemFree. Ids of files and objects have all bits set
// for none; look-ups that find nothing leave them so.
#pragma once
#include <cstdint>

// Each row hands a name and its parameter types to the macro given as X. The types contain commas,
// so X has to be variadic. The parameters must match the library's own functions exactly: they are
// found by name, so a wrong type or order here shows up as damaged arguments, not as a build
// error. Mind the order, as file comes last in many rows but first in others, such as
// KvsFileInMemReadBytes. To call a function listed in KVS_PRESENT, move its row here and add its
// parameters. Every row but the last needs its backslash.
#define KVS_CALLED(X)                                                                                                  \
    X(KvsSetAPIFlags, uint32_t flags)                                                                                  \
    X(KvsOpenFilesGetCnt, uint64_t* count)                                                                             \
    X(KvsFileVersionGetById, uint32_t* version, uint64_t file)                                                         \
    X(KvsFileOpenExA, const char* path, int32_t operation, uint32_t flags, uint32_t version, uint64_t* file)           \
    X(KvsGetFilePathA, char** path, uint64_t file)                                                                     \
    X(KvsFileDefragmentA, const char* path, const char* workFile)                                                      \
    X(KvsFileClose, uint64_t file)                                                                                     \
    X(KvsFileGetObjCnt, uint64_t* count, uint64_t file)                                                                \
    X(KvsFileGetObjPathA, char** path, uint64_t file, uint64_t index)                                                  \
    X(KvsFileGetObjIdFromPathA, const char* path, uint64_t file, uint64_t* object)                                     \
    X(KvsFileDiskPropSet, uint32_t property, uint32_t value, uint64_t file)                                            \
    X(KvsFileDiskPropGet, uint32_t property, void* value, uint64_t file)                                               \
    X(KvsFileDataDeleteA, const char* path, const char* workFile, const char* group, const char* const* channels,      \
      uint32_t channelCount, uint8_t mode, int64_t value, uint8_t option, uint64_t, uint64_t, uint64_t, uint64_t)      \
    X(KvsSgmtRawSet, uint32_t type, int64_t bytes, const void* data, uint64_t file, uint8_t copied)                    \
    X(KvsCreateObjPathEx, char* path, const char* group, int64_t groupLength, const char* channel,                     \
      int64_t channelLength)                                                                                           \
    X(KvsGroupNameFromObjPathA, char** name, const char* path)                                                         \
    X(KvsChannelNameFromObjPathA, char** name, const char* path)                                                       \
    X(KvsMemFree, void** block)                                                                                        \
    X(KvsConvertToFullType, uint32_t type, uint32_t* fullType, uint8_t* known)                                         \
    X(KvsFileIsSubObjSkippedA, const char* path, uint8_t* skipped, uint64_t file)                                      \
    X(KvsFileOpenInMemA, const char* name, uint8_t fromPath, const void* source, uint64_t size, uint64_t* file)        \
    X(KvsFileInMemDumpToDiskA, uint64_t file, const char* path, uint8_t option)                                        \
    X(KvsFileInMemReadBytes, uint64_t file, void* buffer, uint64_t offset, int64_t count, uint64_t* size)              \
    X(KvsIsFileInMem, uint64_t file, uint8_t* inMemory)                                                                \
    X(KvsFileInMemBlockSizeSet, uint64_t file, uint64_t size)                                                          \
    X(KvsFileInMemBlockSizeGet, uint64_t file, uint64_t* size)                                                         \
    X(KvsFileBufGetObjIdFromPathA, const char* path, uint64_t file, uint64_t* object)                                  \
    X(KvsFileBufIsTransactionPending, uint64_t file)                                                                   \
    X(KvsFileBufFilterAddA, const char* path, uint32_t mode, uint64_t file)                                            \
    X(KvsFileBufPropFilterAddA, const char* path, const char* property, uint32_t mode, uint64_t file)                  \
    X(KvsFileBufFilterClear, uint64_t file)                                                                            \
    X(KvsFileBufIteratorSetA, uint32_t mode, const char* group, uint64_t file)                                         \
    X(KvsFileBufIteratorGroupPathGetA, char** path, uint64_t file)                                                     \
    X(KvsFileBufIteratorGroupSetActiveStatus, uint8_t active, uint64_t file)                                           \
    X(KvsFileBufReadEx, uint32_t selector, uint32_t* status, uint64_t file)                                            \
    X(KvsFileBufReadMulti, void** buffers, uint64_t, uint64_t offset, int64_t count, uint64_t file)                    \
    X(KvsFileBufClear, uint64_t file)                                                                                  \
    X(KvsFileBufFlush, uint32_t mode, uint64_t file)                                                                   \
    X(KvsFileBufGetObjCnt, uint64_t* count, uint64_t file)                                                             \
    X(KvsFileBufGetFirstObjId, uint64_t* object, uint64_t file)                                                        \
    X(KvsFileBufGetNextObjId, uint64_t* next, uint64_t file, uint64_t object)                                          \
    X(KvsFileBufGetObjPathA, char** path, uint64_t file, uint64_t object)                                              \
    X(KvsFileBufHasPathUpdate, uint64_t file)                                                                          \
    X(KvsFileBufErrorSet, int32_t code, uint64_t file)                                                                 \
    X(KvsFileBufErrorGet, int32_t* code, uint64_t file)                                                                \
    X(KvsObjCreateExA, const char* path, uint32_t level, uint64_t file, uint64_t* object)                              \
    X(KvsObjCreateOrGetA, const char* path, uint64_t file, uint64_t* object)                                           \
    X(KvsObjCreateOrGetExA, const char* path, uint32_t level, uint64_t file, uint64_t* object)                         \
    X(KvsObjGetType, uint32_t* level, uint64_t file, uint64_t object)                                                  \
    X(KvsObjGetPropCnt, uint64_t* count, uint64_t file, uint64_t object)                                               \
    X(KvsObjGetIdxCntIM, uint64_t* count, uint64_t file, uint64_t object)                                              \
    X(KvsObjSetIdx, uint32_t type, int64_t, uint64_t, uint64_t values, uint64_t rowBytes, uint64_t file,               \
      uint64_t object)                                                                                                 \
    X(KvsObjRawSet, uint32_t type, int64_t count, const void* values, uint64_t file, uint64_t object)                  \
    X(KvsObjRawGetCntIM, uint64_t* count, uint64_t offset, uint32_t, uint64_t file, uint64_t object, uint8_t)          \
    X(KvsObjRawMinBufSizeSet, uint64_t size, uint64_t file, uint64_t object)                                           \
    X(KvsObjRawMinBufSizeGet, uint64_t* size, uint64_t file, uint64_t object)                                          \
    X(KvsObjRawGetType, uint32_t* type, uint64_t file, uint64_t object)                                                \
    X(KvsObjRawSetStringA, uint32_t type, int64_t count, const char* const* texts, const uint32_t* lengths,            \
      uint64_t file, uint64_t object)                                                                                  \
    X(KvsObjRawGetString64A, char*** texts, uint32_t** lengths, uint64_t offset, uint64_t* count, uint64_t file,       \
      uint64_t object, uint32_t)                                                                                       \
    X(KvsObjRawGetCntAll, uint64_t* count, uint64_t file, uint64_t object)                                             \
    X(KvsPropGetIdByNameA, const char* name, uint64_t* index, uint64_t file, uint64_t object)                          \
    X(KvsFilePropGetIdByNameA, const char* name, uint64_t* index, uint64_t file, uint64_t object)                      \
    X(KvsPropGetInfoA, char** name, uint32_t* type, uint64_t file, uint64_t object, uint64_t index)                    \
    X(KvsPropGetA, void* value, uint64_t file, uint64_t object, uint64_t index)                                        \
    X(KvsPropSetA, const char* name, uint32_t type, const void* value, uint64_t file, uint64_t object)                 \
    X(KvsScaleCreateLinear, uint64_t, uint64_t file, uint64_t object, uint64_t, double, double)                        \
    X(KvsScaleCreatePolynomial, uint64_t, uint32_t, uint64_t, uint64_t file, uint64_t object, uint64_t)                \
    X(KvsScaleCreateThermocouple, uint32_t, uint32_t, uint64_t, uint64_t file, uint64_t object, uint64_t)              \
    X(KvsScaleCreateRTD, uint32_t, uint64_t, uint64_t file, uint64_t object, uint64_t, double, double, double, double, \
      double, double)                                                                                                  \
    X(KvsScaleCreateTable, uint64_t, uint32_t, uint64_t, uint32_t, uint64_t, uint64_t file, uint64_t object, uint64_t) \
    X(KvsScaleCreateStrain, uint32_t, uint64_t, uint64_t file, uint64_t object, uint64_t, double, double, double,      \
      double, double, double, double)                                                                                  \
    X(KvsScaleCreateThermistor, uint32_t, uint32_t, uint64_t, uint64_t file, uint64_t object, uint64_t, double,        \
      double, double, double, double, double, double)                                                                  \
    X(KvsScaleCreateReciprocal, uint64_t, uint64_t file, uint64_t object, uint64_t)                                    \
    X(KvsAdvIsFileAsync, uint8_t* asynchronous, uint64_t file)                                                         \
    X(KvsAdvIsFileUnbufed, uint8_t* unbuffered, uint64_t file)                                                         \
    X(KvsIsFileAdv, uint8_t* advanced, uint64_t file)                                                                  \
    X(KvsAdvGetReadBufSize, uint64_t* bytes, uint64_t file)                                                            \
    X(KvsAdvSetNextFilePos, int64_t position, int32_t mode, uint8_t flag, uint64_t file, uint64_t object)              \
    X(KvsAdvWriteRawData, const void* data, uint32_t bytes, uint64_t, uint64_t file)                                   \
    X(KvsAdvReadRawData, void** data, uint32_t bytes, uint64_t, uint64_t file)                                         \
    X(KvsAdvFileClose, uint32_t option, uint32_t timeoutMs, uint64_t file)                                             \
    X(KvsAdvFlushBufedMetaData, uint32_t mode, uint64_t file)                                                          \
    X(KvsAdvIsEDVRAsyncIOConfigured, uint8_t selector, uint8_t* configured, uint64_t file)

// clang-format off
#define KVS_PRESENT(Y) \
    Y(KvsSetOS) \
    Y(KvsFileVersionGetA) \
    Y(KvsGetDllVersion) \
    Y(KvsFileOpenA) \
    Y(KvsFileOpenExFileInfoA) \
    Y(KvsFileLock) \
    Y(KvsFileDefragmentExA) \
    Y(KvsFileGetDefragmentProgress) \
    Y(KvsFileSetDefragmentProgressSwitch) \
    Y(KvsFileIsFragmented) \
    Y(KvsIsDefragmentNeededA) \
    Y(KvsFileFormatConvertA) \
    Y(KvsCreateObjPathA) \
    Y(KvsMemAlloc) \
    Y(KvsDbgDump) \
    Y(KvsFileInitMultiOverlaps) \
    Y(KvsFileFlushRawData) \
    Y(KvsFileWaitIOCompleted) \
    Y(KvsFileFlushMetaData) \
    Y(KvsGetDiskSectorSize) \
    Y(KvsGetLengthOfType) \
    Y(KvsFileBufIteratorSet) \
    Y(KvsFileBufIteratorGroupPathGet) \
    Y(KvsFileBufRead) \
    Y(KvsFileBufIsOutdated) \
    Y(KvsFileBufSetObjPathA) \
    Y(KvsFileBufListGroupNamesA) \
    Y(KvsFileBufListChannelNamesA) \
    Y(KvsFileBufDump) \
    Y(KvsObjCreateA) \
    Y(KvsObjGetIdxCnt) \
    Y(KvsObjRawGetCnt) \
    Y(KvsObjRawGetIM) \
    Y(KvsObjRawGetIM64) \
    Y(KvsObjRawGetStringA) \
    Y(KvsObjRawGetSize) \
    Y(KvsObjRawGetSizeAll) \
    Y(KvsObjHasPathUpdate) \
    Y(KvsScaleCreateSubtract) \
    Y(KvsScaleCreateAdd) \
    Y(KvsScaleCreatePieceWisePolynomial) \
    Y(KvsScaleCreateSoftwareQuarterBridgeCompletion) \
    Y(KvsScaleCreateResistance) \
    Y(KvsScaleCreateGPSOffset) \
    Y(KvsScaleCreatePositionEncoder) \
    Y(KvsScaleCreateTEDSLinear) \
    Y(KvsScaleCreateTEDSPieceWisePolynomial) \
    Y(KvsScaleCreateSampleClockedPeriod) \
    Y(KvsScaleCreateRosetteStrain) \
    Y(KvsScaleCreateCounterAdding) \
    Y(KvsScaleCreateMasking) \
    Y(KvsScaleCreateCounterStatus) \
    Y(KvsScaleCreateDividing) \
    Y(KvsScaleCreateFormatChanging) \
    Y(KvsScaleSetRawWidthChunkSize) \
    Y(KvsScaleCreateDigitalLine) \
    Y(KvsGetDskSctrSizeFromPathU) \
    Y(KvsObjExistsU) \
    Y(KvsCreateObjPathU) \
    Y(KvsObjCreateOrGetU) \
    Y(KvsPropSetU) \
    Y(KvsFileGetObjIdFromPathU) \
    Y(KvsFileOpenExU) \
    Y(KvsFileGetObjPathU) \
    Y(KvsFileBufGetObjIdFromPathU) \
    Y(KvsFileBufFilterAddU) \
    Y(KvsFileBufPropFilterAddU) \
    Y(KvsFileBufGetObjPathU) \
    Y(KvsObjCreateU) \
    Y(KvsObjRawSetStringU) \
    Y(KvsObjRawGetString64U) \
    Y(KvsPropGetIdByNameU) \
    Y(KvsFilePropGetIdByNameU) \
    Y(KvsPropGetInfoU) \
    Y(KvsPropGetU) \
    Y(KvsGroupNameFromObjPathU) \
    Y(KvsChannelNameFromObjPathU) \
    Y(KvsGetFilePathU) \
    Y(KvsFileDefragmentU) \
    Y(KvsFileDefragmentExU) \
    Y(KvsFileBufIteratorGroupPathGetU) \
    Y(KvsFileBufIteratorSetU) \
    Y(KvsObjCreateOrGetExU) \
    Y(KvsObjCreateExU) \
    Y(KvsFileOpenInMemU) \
    Y(KvsFileInMemDumpToDiskU) \
    Y(KvsFileDataDeleteU) \
    Y(KvsFileVersionGetU) \
    Y(KvsIsDefragmentNeededU) \
    Y(KvsFileFormatConvertU) \
    Y(KvsFileIsSubObjSkippedU) \
    Y(KvsAdvReserveFileSize) \
    Y(KvsAdvConfigAsyncWrite) \
    Y(KvsAdvConfigAsyncRead) \
    Y(KvsAdvGetTotalOverlaps) \
    Y(KvsAdvSetAsyncReadTotalSize) \
    Y(KvsAdvWaitFreeBuffer) \
    Y(KvsAdvRegisteAutoDelFunc) \
    Y(KvsAdvStartAsyncRead) \
    Y(KvsAdvIsAsyncReadInProcess) \
    Y(KvsAdvGetPendingOpsNum) \
    Y(KvsAdvGetFinishedOpsNum) \
    Y(KvsAdvStopAsyncRead) \
    Y(KvsAdvFetchCompletedRead) \
    Y(KvsAdvRecordBuf) \
    Y(KvsAdvGetAsyncDataMode) \
    Y(KvsAdvDecreaseConstBufRefNum) \
    Y(KvsAdvGetConstCopiedBufPtr) \
    Y(KvsAdvClearIdx) \
    Y(KvsEDVRConfigAsyncWrite) \
    Y(KvsEDVRConfigAsyncRead) \
    Y(KvsEDVRGetRawSizeToRead) \
    Y(KvsEDVRWriteRawData) \
    Y(KvsEDVRReadRawData) \
    Y(KvsEDVRRegisterReleaseFunc) \
    Y(KvsEDVRRegisterUnlockFunc) \
    Y(KvsEDVRRegisterDataRefContext) \
    Y(KvsEDVRReleaseDataRefIfNotPending) \
    Y(KvsEDVRGetPendingOpsNum) \
    Y(KvsAdvMTGetCallbackThreadId) \
    Y(KvsAdvMTConfigAsyncWrite) \
    Y(KvsAdvMTConfigAsyncRead) \
    Y(KvsAdvMTGetRawSizeToRead) \
    Y(KvsAdvMTWriteRawData) \
    Y(KvsAdvMTReadRawData) \
    Y(KvsAdvMTGetPendingOpsNum) \
    Y(KvsAdvMTIsAsyncIOConfigured)
// clang-format on
