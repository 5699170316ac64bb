/* References to applications, VIs and the objects of panels, for programs. 0 is none; 0xFFFFFFFF stands for this
 * application. On any thread unless a line says otherwise. 1026: the VI reference is none, or closed; 1025 for
 * applications; 1055 for objects.
 *
 *     static const int16_t i32[] = {4, 3}; // the type: its size, and its code
 *     int32_t x = 21, twice;
 *     if (!CallInstrument(path, 0, 1, 1, (ConstPStr) "\1x", i32, &x, (ConstPStr) "\5twice", i32, &twice))
 *         printf("%d\n", twice);
 */
#ifndef QXRT_REFERENCES_H
#define QXRT_REFERENCES_H

#include "qxrt/Execution.h"
#include "qxrt/Paths.h"

#ifdef __cplusplus
class AsyncRef;
class DSTM;
class DataSpace;
struct ParamTable;
#else
typedef struct AsyncRef AsyncRef;
typedef struct DSTM DSTM;
typedef struct DataSpace DataSpace;
typedef struct ParamTable ParamTable;
#endif

/* Closing them. Arrays are those of programs: a 32-bit count and the references. All are closed, whatever the answer,
 * which is the first error. A VI that is still being called goes when its calls have ended. */
QX_EXPORT MgErr VIRefRelease(uint32_t vi);
QX_EXPORT MgErr PostVIRefRelease(uint32_t vi); /* a little later, on the UI thread */
QX_EXPORT MgErr VIRefPtrRelease(uint32_t* vi); /* which is 0 then */
QX_EXPORT MgErr VIRefArrayRelease(UHandle vis);
QX_EXPORT MgErr QXAppRefRelease(uint32_t application); /* 1: it is none */
QX_EXPORT MgErr QXAppRefArrayRelease(UHandle applications);
QX_EXPORT MgErr ProjRefRelease(uint32_t project); /* or one of its items; 1055: it is none */
QX_EXPORT MgErr ProjRefArrayRelease(UHandle projects);
/* Closes what the references in a value stand for when the program that has it ends. */
QX_EXPORT int32_t RTSetCleanupProcForVIRefs(const DSTM* types, uint32_t index, const void* value);

/* Whether two are the same VI, or the same application. */
QX_EXPORT int32_t CompareVIRefs(uint32_t a, uint32_t b);
QX_EXPORT int32_t CompareQXAppRefs(uint32_t a, uint32_t b);
QX_EXPORT int32_t CompareProjRefs(uint32_t a, uint32_t b);
QX_EXPORT int32_t CompareSceneRefs(uint32_t a, uint32_t b); /* objects of 3-D scenes */
/* By which a VI knows its application, and itself. */
QX_EXPORT MgErr QXObjGetThisAppRef(VirtualInstrument* vi, uint32_t* application);
QX_EXPORT MgErr QXObjGetThisVIRef(VirtualInstrument* vi, uint32_t* ref);

QX_EXPORT MgErr
KillQXObjAsyncRef(AsyncRef* request); /* whose end nobody waits for any more; 0 also when it has ended */

/* A call through a reference that is reserved for calls: prepare gives the memory that the caller enters, and finish
 * ends each call that was prepared. 1027: it isn't reserved. 42: nothing was prepared. */
QX_EXPORT MgErr VIRefPrepNativeCall(uint32_t vi, DataSpace** target);
QX_EXPORT MgErr VIRefFinishNativeCall(uint32_t vi);
/* The memory that a reference to a VI, or to an object of its panel, is about; null when there is none. */
QX_EXPORT DataSpace* GetDSFromVIRef(uint32_t ref, int32_t isVI);

/* A call that nobody waits for, when the reference was opened for that (1576). The caller gives its values in a table
 * with an entry for each terminal. What a null one stands for is the value of the callee's control. Starting it gives
 * the memory away, also when that fails. */
QX_EXPORT MgErr VIRefPrepNativeAsyncCall(uint32_t vi, DataSpace** call);
QX_EXPORT MgErr VIRefStartAsyncCall(uint32_t vi, DataSpace* call, const ParamTable* values);
/* Collects the results of one that has ended, in its memory, which goes back afterwards. 55: none has; the element is
 * to wait for the handler, and to ask again then. 123: it is too late for that. 1024: the call ended with an error, and
 * has no results. 1577: nobody collects the calls of this reference. */
typedef struct {
    MagicCookie occurrence, handler; /* the caller's, bound to each other */
    uint32_t deadlineMs;             /* of MilliSecs(); 0xFFFFFFFF: none */
    uint32_t vi;                     /* the engine's */
    uint32_t tag;
} JoinWaiter;
QX_EXPORT MgErr ACBRTryJoin(uint32_t vi, DataSpace** call, JoinWaiter* waiter, QE* element);
QX_EXPORT MgErr ACBRReturnJoinedDS(uint32_t vi, DataSpace* call);

/* Values of many controls at once, by the controls' numbers, of a VI that runs. What doesn't fit is converted. All are
 * tried; the answer is the first error, whose text names the element. 1000: the VI doesn't run. 1627: it has no such
 * control. 1628: a value can't be converted. 1630: references are good in their own application only. */
#define kOwnControls 0xFFFFFFFFu /* those of the program itself */
typedef struct {
    void* first;
    int32_t count;
    int32_t strideBytes; /* between two elements */
} ElementRange;
QX_EXPORT MgErr SetControlValuesByIndex(DSHeader* program, uint32_t vi, const ElementRange* indexes, const DSTM* types,
                                        uint32_t valueIndex, const ElementRange* values, LStrHandle* errorText);
QX_EXPORT MgErr GetControlValuesByIndex(DSHeader* program, uint32_t vi, const ElementRange* indexes, UHandle* variants,
                                        LStrHandle* errorText);

/* References that are part of a program: to a VI whose memory the program names in its own, at the offset. Options
 * 0x40000000: a missing one is no error, and the reference is 0; 0x10000000: it must not call the program (1042). On
 * the UI thread. */
QX_EXPORT MgErr GetVIRefForStatVIRef(DSHeader* program, uint32_t offset, uint32_t* vi, uint32_t options);
QX_EXPORT MgErr StatVIRefReserve(DSHeader* program, uint32_t* vi, uint32_t options, int32_t reserve);
QX_EXPORT MgErr StatVIRefRelease(uint32_t vi);

/* Calls a VI by its path, with so many inputs and then outputs: the name of the terminal (ConstPStr), the type in the
 * form of old versions (const void*), and the address of the value. Options 1: it shows its panel as a dialog; 2: and
 * takes all input. On the UI thread. 1: a terminal is missing; 1039: it was aborted. */
QX_EXPORT MgErr CallInstrument(Path path, uint32_t options, int32_t inputs, int32_t outputs, ...);

#endif
