/* For the code around the functions of a shared library that was built from programs. Its client has kind 1
 * (kLibraryClient) and these arguments. Each call takes a record with the values of the program's terminals, which
 * stays the caller's until it is released; any number of threads may call at the same time.
 *
 *     static const char* const strings[] = {"Twice.vi", "/opt/pump/libtwice.so"};
 *     QXLibraryArguments arguments = {2, strings, 0};
 *     QXClientRef client;
 *     QXCallRecord record;
 *     if (InitQXClient(&client, kLibraryClient, &arguments)) return;
 *     if (!WaitQXDLLReady(client, NULL, 0) && !ReserveEPDS(0, client, &record)) {
 *         *(int32_t*)record.parameters[0].value = 21;
 *         if (!CallVIFromDll(0, client, &record)) printf("%d\n", *(int32_t*)record.parameters[1].value);
 *         ReleaseEPDS(0, client, &record);
 *     }
 *     UninitQXClient(client);
 *
 * 1018 stands for a client that is none, an entry that there is not, and a record without a program or
 * one that has been released. */
#ifndef QXRT_BUILTLIBRARIES_H
#define QXRT_BUILTLIBRARIES_H

#include "qxrt/Client.h"
#include "qxrt/Types.h"

typedef struct {
    uint32_t count; /* the number of strings */
    const char* const*
        strings; /* the programs that are entries, by their paths in the library, and the library's own */
    uint32_t waitsWithoutUI;
} QXLibraryArguments;

typedef struct {
    void* value; /* the address of the terminal's value; null when it has none */
    uint64_t reserved;
} QXParameter;
typedef struct {
    const void* const* types;
    QXParameter* parameters;
    void* program;
} QXCallRecord;

/* Waits until the client can be used, and answers its status. text gets a description of the error; it may be null. */
QX_EXPORT MgErr WaitQXDLLReady(QXClientRef client, char* text, int32_t size);
QX_EXPORT MgErr ReserveEPDS(uint32_t entry, QXClientRef client, QXCallRecord* record);
QX_EXPORT MgErr ReleaseEPDS(uint32_t entry, QXClientRef client, const QXCallRecord* record);
QX_EXPORT MgErr CallVIFromDll(uint32_t entry, QXClientRef client, const QXCallRecord* record);
/* Gives the terminal the value of its control. */
QX_EXPORT MgErr CopyDefForQXDLL(const QXCallRecord* record, int32_t terminal);
QX_EXPORT MgErr CreateEntryPointECForDLL(QXClientRef client);
QX_EXPORT void ReleaseEntryPointECForDLL(void);
QX_EXPORT void ReleaseThreadEC(void);

/* The last error of the calling thread, as the text of an error cluster with at most 4095 bytes. */
QX_EXPORT void QXGetLastErrorMsg(char* text, int32_t size);
QX_EXPORT void QXClearLastErrorMsg(void);
QX_EXPORT void QXSetLastErrorMsg(const TDImpPtr* type, const void* errorCluster);
QX_EXPORT int32_t GetErrCodeFromErrClst(const TDImpPtr* type, const void* errorCluster);

/* Memory functions, under names that can't clash with those of other libraries. */
QX_EXPORT UHandle DSNewHClrForDLL(size_t size);
QX_EXPORT MgErr DSSetHandleSizeForDLL(void* handle, size_t size);
QX_EXPORT void MoveBlockForDLL(const void* from, void* to, size_t size);
QX_EXPORT int32_t StrLenForDLL(const char* text);
/* The path of the loaded library that contains the address; text must have room for 4096 bytes. 0 when there is
 * none. */
QX_EXPORT int32_t GetSharedLibPathForDLL(char* text, const void* address);

/* Resize and release arrays by their types. 1: the type is no array; 42: the element doesn't exist. A flat type
 * consists of a version number in big-endian order, and of the type as that version writes it. */
QX_EXPORT MgErr ResizeArrayFromTDR(UHandle* array, uint32_t dimensions, uint32_t count, const TDImpPtr* type);
QX_EXPORT MgErr ResizeArrayHandleInContainer(const TDImpPtr* type, const uint32_t* elements, int32_t depth,
                                             uint32_t count, UHandle* array, uint32_t dimensions);
QX_EXPORT MgErr DLLResizeArray(UHandle* array, uint32_t dimensions, uint32_t count, const void* flatType,
                               int32_t length);
QX_EXPORT MgErr DLLDeflateArray(UHandle* array, const void* flatType, int32_t length);

#endif
