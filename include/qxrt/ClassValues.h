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
/* The default value of a class is one that all share. Before code writes to a value, that gets memory of its own; the
 * second one does so for all values of classes in a value of any type. */
QX_EXPORT MgErr UDClassInstSeparateFromDefaultDefault(UDClassInst** value);
QX_EXPORT MgErr DataContainingUDClassInstSeparateFromDefaultDefault(const DSTM* types, uint32_t index, void* data);
QX_EXPORT MgErr UDClassInstCompareDowncast(UDClassInst* const* value, UDClassInst* const* target); /* 1448: it can't */
QX_EXPORT MgErr UDClassInstDeflate(const DSTM* types, uint32_t index, UDClassInst** value); /* the type's default */
QX_EXPORT MgErr UDClassInstResetForZeroIteration(UDClassInst* const* model, UDClassInst** value);
QX_EXPORT int32_t UDClassInstNotEqualTest(UDClassInst* const* a, UDClassInst* const* b); /* 1: they differ */
QX_EXPORT int32_t UDClassInstCompare(UDClassInst* const* a, UDClassInst* const* b);      /* below 0, 0, above 0 */
/* Where a class object, to which an instance points behind its data, has the offset of its own data in those. */
QX_EXPORT void GetOfstOfOneLvlDataOfstForOMUDClass(uint32_t* offset);

/* Calls of the method that the value's own class has. The node asks for the method's place once; -1: there is none.
 * Then each call asks for the memory of the program that runs. 1393: the value's class is not in memory, and the
 * program is stopped; 1394: no such method; 1530: it cannot run now. source: the number of the node. */
QX_EXPORT void UDClassInstGetDispatchIndex(UDClassInst* const* value, ConstPStr method, int32_t* index, uint32_t* word);
QX_EXPORT void UDClassInstGetDispatchIndexInterfaceOrClass(UDClassInst* const* value, ConstPStr method,
                                                           uint32_t* interfaceId, int32_t* index, uint32_t* word);
QX_EXPORT MgErr UDClassInstGetDispatchReservedDSH(UDClassInst* const* value, int32_t index, DataSpace** program,
                                                  int32_t source, DSHeader* caller);
QX_EXPORT MgErr UDClassInstGetDispatchReservedDSHWithDispatchId(UDClassInst* const* value, uint32_t interfaceId,
                                                                int32_t index, DataSpace** program, int32_t source,
                                                                DSHeader* caller);

/* From values to classes, and back. 1373: the class is not in memory. The path must be not-a-path; it is replaced. The
 * application is a reference to one: 1424 when it is none. */
QX_EXPORT MgErr QXClassPathFromInstance(UDClassInst* const* value, Path* path);
QX_EXPORT MgErr QXClassNameFromInstance(UDClassInst* const* value, LStrHandle* name);
QX_EXPORT MgErr QXClassDefaultInstanceFromName(LStrHandle name, uint32_t application, UDClassInst** value);
/* Loads the class, which the UI thread does. 1059: there is no such file, or it defines no class. */
QX_EXPORT MgErr QXClassDefaultInstanceFromPath(Path path, uint32_t application, uint32_t options, UDClassInst** value);
/* What the class's data were in earlier versions: an array of clusters, the present version last. The other way is not
 * supported: 53. */
QX_EXPORT MgErr QXClassMyMutationHistoryToG(UDClassInst* const* value, UHandle* history);
QX_EXPORT MgErr QXClassMyMutationHistoryFromG(UDClassInst* const* value, UHandle* history);

#endif
