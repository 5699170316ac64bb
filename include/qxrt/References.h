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

/* Close references. Arrays are those of programs: a 32-bit count and the references. All of them are closed, even
 * after an error; the result is the first error. A VI that is still being called is closed when its calls have
 * ended. */
QX_EXPORT MgErr VIRefRelease(uint32_t vi);
QX_EXPORT MgErr PostVIRefRelease(uint32_t vi); /* a little later, on the UI thread */
QX_EXPORT MgErr VIRefPtrRelease(uint32_t* vi); /* also sets the variable to 0 */
QX_EXPORT MgErr VIRefArrayRelease(UHandle vis);
QX_EXPORT MgErr QXAppRefRelease(uint32_t application); /* 1 for an unknown reference */
QX_EXPORT MgErr QXAppRefArrayRelease(UHandle applications);
/* Also closes references to items of projects; 1055 for an unknown reference. */
QX_EXPORT MgErr ProjRefRelease(uint32_t project);
QX_EXPORT MgErr ProjRefArrayRelease(UHandle projects);
/* Lets the references in a value be closed when its program ends. */
QX_EXPORT int32_t RTSetCleanupProcForVIRefs(const DSTM* types, uint32_t index, const void* value);

/* Whether two references are to the same VI, or to the same application. */
QX_EXPORT int32_t CompareVIRefs(uint32_t a, uint32_t b);
QX_EXPORT int32_t CompareQXAppRefs(uint32_t a, uint32_t b);
QX_EXPORT int32_t CompareProjRefs(uint32_t a, uint32_t b);
QX_EXPORT int32_t CompareSceneRefs(uint32_t a, uint32_t b); /* for objects of 3-D scenes */
/* The references by which a VI knows its application, and itself. */
QX_EXPORT MgErr QXObjGetThisAppRef(VirtualInstrument* vi, uint32_t* application);
QX_EXPORT MgErr QXObjGetThisVIRef(VirtualInstrument* vi, uint32_t* ref);

QX_EXPORT MgErr
/* Cancels a request for which nobody waits any more; 0 also when it has ended already. */
KillQXObjAsyncRef(AsyncRef* request);

/* Calls through a reference that is reserved for calls. Prepare gives the data space that the caller enters; each
 * prepared call must be finished. 1027: the reference isn't reserved. 42: no call was prepared. */
QX_EXPORT MgErr VIRefPrepNativeCall(uint32_t vi, DataSpace** target);
QX_EXPORT MgErr VIRefFinishNativeCall(uint32_t vi);
/* The data space that belongs to a reference to a VI, or to an object on its panel; null when there is none. */
QX_EXPORT DataSpace* GetDSFromVIRef(uint32_t ref, int32_t isVI);

/* Calls that nobody waits for, if the reference was opened for this (1576). values has an entry for each terminal;
 * for null ones the callee's control keeps its value. Starting the call gives its data space away, even after an
 * error. */
QX_EXPORT MgErr VIRefPrepNativeAsyncCall(uint32_t vi, DataSpace** call);
QX_EXPORT MgErr VIRefStartAsyncCall(uint32_t vi, DataSpace* call, const ParamTable* values);
/* Collects the results of a call that has ended, in its data space, which must be given back afterwards. 55: no call
 * has ended; the element must wait for the handler, and ask again. 123: time is over. 1024: the call ended with an
 * error, and has no results. 1577: nobody may collect the calls of this reference. */
typedef struct {
    MagicCookie occurrence, handler; /* belong to the caller, and are bound to each other */
    uint32_t deadlineMs;             /* a time of MilliSecs(); 0xFFFFFFFF: no limit */
    uint32_t vi;                     /* for the engine */
    uint32_t tag;
} JoinWaiter;
QX_EXPORT MgErr ACBRTryJoin(uint32_t vi, DataSpace** call, JoinWaiter* waiter, QE* element);
QX_EXPORT MgErr ACBRReturnJoinedDS(uint32_t vi, DataSpace* call);

/* Reads or writes the values of many controls at once, by their numbers; the VI must be running. Values are
 * converted if necessary. All are tried; the result is the first error, whose text names the element. 1000: the VI
 * isn't running. 1627: unknown control. 1628: a value can't be converted. 1630: references are only valid in their
 * own application. */
#define kOwnControls 0xFFFFFFFFu /* the controls of the program itself */
typedef struct {
    void* first;
    int32_t count;
    int32_t strideBytes; /* distance between two elements */
} ElementRange;
QX_EXPORT MgErr SetControlValuesByIndex(DSHeader* program, uint32_t vi, const ElementRange* indexes, const DSTM* types,
                                        uint32_t valueIndex, const ElementRange* values, LStrHandle* errorText);
QX_EXPORT MgErr GetControlValuesByIndex(DSHeader* program, uint32_t vi, const ElementRange* indexes, UHandle* variants,
                                        LStrHandle* errorText);

/* References that are part of a program. offset: where the program's data space names the VI. Options 0x40000000: a
 * missing VI is no error, and the reference is 0; 0x10000000: the VI must not call the program (1042). For the UI
 * thread. */
QX_EXPORT MgErr GetVIRefForStatVIRef(DSHeader* program, uint32_t offset, uint32_t* vi, uint32_t options);
QX_EXPORT MgErr StatVIRefReserve(DSHeader* program, uint32_t* vi, uint32_t options, int32_t reserve);
QX_EXPORT MgErr StatVIRefRelease(uint32_t vi);

/* Calls a VI by its path. For each input, then each output: the name of the terminal (ConstPStr), the type as a
 * record of old versions (const void*), and the address of the value. Options 1: shows the panel as a dialog; 2: the
 * dialog also takes all input. 1: a terminal is missing; 1039: the call was aborted. For the UI thread. */
QX_EXPORT MgErr CallInstrument(Path path, uint32_t options, int32_t inputs, int32_t outputs, ...);

#endif
