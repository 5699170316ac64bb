/* Values of classes that programs define, for compiled code and external functions. A value is a variable that holds
 * the address of an instance; the functions take the address of the variable. Null is no value. On any thread; one
 * thread at a time uses a variable. Results are error codes unless a line says otherwise.
 *
 *     void PrintClass(UDClassInst* const* value) {
 *         LStrHandle name = NULL;
 *         if (!QXClassNameFromInstance(value, &name)) printf("%.*s\n", (*name)->cnt, (*name)->str);
 *     }
 */
#ifndef QXRT_CLASSVALUES_H
#define QXRT_CLASSVALUES_H

#include "qxrt/Execution.h"
#include "qxrt/Paths.h"
#include "qxrt/Strings.h"

#ifdef __cplusplus
class DSTM;
class DataSpace;
struct UDClassInst;
#else
typedef struct DSTM DSTM;
typedef struct DataSpace DataSpace;
typedef struct UDClassInst UDClassInst;
#endif

QX_EXPORT MgErr UDClassInstCopy(UDClassInst* const* source, UDClassInst** destination);
/* All default values of a class share their memory. Call this before writing to a value, to give it memory of its
 * own; the second function does so for every class value within a value of any type. */
QX_EXPORT MgErr UDClassInstSeparateFromDefaultDefault(UDClassInst** value);
QX_EXPORT MgErr DataContainingUDClassInstSeparateFromDefaultDefault(const DSTM* types, uint32_t index, void* data);
/* 0: the value can become one of the target's class; 1448: it can't. */
QX_EXPORT MgErr UDClassInstCompareDowncast(UDClassInst* const* value, UDClassInst* const* target);
/* Releases the value, and sets the default of the type. */
QX_EXPORT MgErr UDClassInstDeflate(const DSTM* types, uint32_t index, UDClassInst** value);
QX_EXPORT MgErr UDClassInstResetForZeroIteration(UDClassInst* const* model, UDClassInst** value);
QX_EXPORT int32_t UDClassInstNotEqualTest(UDClassInst* const* a, UDClassInst* const* b); /* 1: they differ */
QX_EXPORT int32_t UDClassInstCompare(UDClassInst* const* a, UDClassInst* const* b);      /* below 0, 0 or above 0 */
/* The offset of a field in class objects. An instance points to its class object behind its data; the field contains
 * the offset of the class's own data in these. */
QX_EXPORT void GetOfstOfOneLvlDataOfstForOMUDClass(uint32_t* offset);

/* Call the method that the value's own class has. A node asks once for the method's index, -1 if there is none. Then
 * each call asks for the memory of the program to run. 1393: the value's class isn't in memory, and the calling
 * program is stopped; 1394: the method doesn't exist; 1530: it can't run now. source: the number of the node. */
QX_EXPORT void UDClassInstGetDispatchIndex(UDClassInst* const* value, ConstPStr method, int32_t* index, uint32_t* word);
QX_EXPORT void UDClassInstGetDispatchIndexInterfaceOrClass(UDClassInst* const* value, ConstPStr method,
                                                           uint32_t* interfaceId, int32_t* index, uint32_t* word);
QX_EXPORT MgErr UDClassInstGetDispatchReservedDSH(UDClassInst* const* value, int32_t index, DataSpace** program,
                                                  int32_t source, DSHeader* caller);
QX_EXPORT MgErr UDClassInstGetDispatchReservedDSHWithDispatchId(UDClassInst* const* value, uint32_t interfaceId,
                                                                int32_t index, DataSpace** program, int32_t source,
                                                                DSHeader* caller);

/* Find the class of a value, and the default value of a class. 1373: the class isn't in memory. *path must be
 * not-a-path before the call; it is replaced. application is a reference to an application; 1424 for an unknown one. */
QX_EXPORT MgErr QXClassPathFromInstance(UDClassInst* const* value, Path* path);
QX_EXPORT MgErr QXClassNameFromInstance(UDClassInst* const* value, LStrHandle* name);
QX_EXPORT MgErr QXClassDefaultInstanceFromName(LStrHandle name, uint32_t application, UDClassInst** value);
/* Loads the class on the UI thread. 1059: the file doesn't exist, or contains no class. */
QX_EXPORT MgErr QXClassDefaultInstanceFromPath(Path path, uint32_t application, uint32_t options, UDClassInst** value);
/* Gives the types that the class's data had in earlier versions: an array of clusters, the present version last.
 * Setting this history isn't supported: 53. */
QX_EXPORT MgErr QXClassMyMutationHistoryToG(UDClassInst* const* value, UHandle* history);
QX_EXPORT MgErr QXClassMyMutationHistoryFromG(UDClassInst* const* value, UHandle* history);

#endif
