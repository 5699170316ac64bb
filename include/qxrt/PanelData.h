/* Values between running programs and the controls on their panels. Each control has a buffer in the program's data
 * space that either side writes, and the other one reads when it gets to it. A control is given by its index; nothing
 * happens for an index that the program does not have. The observer arguments are for tools that watch programs.
 *
 *     const double level = 1.5;
 *     WriteFlatTransferData(program, 2, &level, NULL, NULL); // the panel shows it in control 2
 */
#ifndef QXRT_PANELDATA_H
#define QXRT_PANELDATA_H

#include "qxrt/Execution.h"

enum {                      /* modes of reading */
       kReadForDiagram = 0, /* gives each value of the panel once */
       kReadForPanel = 1,   /* gives each value of the program once */
       kReadAlways = 2
};
enum {                        /* modes of writing */
       kWriteFromDiagram = 0, /* does nothing in a call that doesn't show its values */
       kWriteFromPanel = 1,
       kWriteForBoth = 2,
       kWriteFromDiagramAlways = 3
};
QX_EXPORT MgErr ReadDCOTransferData(DSHeader* program, int32_t control, void* destination, int32_t mode,
                                    const void* observer1, const void* observer2);
/* convert: the value has the type that the control has in the diagram; on the panel it may have another one. */
QX_EXPORT MgErr WriteDCOTransferData(DSHeader* program, int32_t control, const void* source, int32_t mode,
                                     const void* observer1, const void* observer2, int32_t convert);
/* Writes a control of another program that only keeps values. */
QX_EXPORT MgErr WriteQXGlobal(DSHeader* program, int32_t control, const void* value, const void* observer1,
                              const void* observer2);

/* Read and write values that own nothing. */
QX_EXPORT MgErr ReadFlatTransferData(DSHeader* program, int32_t control, void* destination, const void* observer1,
                                     const void* observer2);
QX_EXPORT MgErr WriteFlatTransferData(DSHeader* program, int32_t control, const void* source, const void* observer1,
                                      const void* observer2);
/* Read and write strings, and arrays of elements that own nothing. size: 0 or -1 for any size; the handle is made,
 * resized or disposed as necessary. Otherwise the block keeps its size, and "size" is the largest number of bytes,
 * or with the top bit set the exact one; 1 when there are more, and nothing is copied. */
QX_EXPORT MgErr ReadFlatHandleTransferData(DSHeader* program, int32_t control, UHandle* destination,
                                           const void* observer1, const void* observer2, int32_t size);
QX_EXPORT MgErr WriteFlatHandleTransferData(DSHeader* program, int32_t control, const UHandle* source,
                                            const void* observer1, const void* observer2, int32_t size);

/* Tells that a 3-D scene of a program has changed; its panel shows that a little later. For any thread. */
typedef struct {
    const void* reserved[2];
    VirtualInstrument* vi; /* may have been deleted */
} SceneChange;
QX_EXPORT void SceneGraphProcessUpdateQueue(const SceneChange* change);

/* Reads a record of the log that a program keeps of its panel; negative numbers count from the end. The outputs may
 * be null, and number, too, for record 0. After an error they have default values, and *invalid is 1. */
QX_EXPORT void ProgRetrieveRun(VirtualInstrument* vi, void* time, const int32_t* number, void* values,
                               uint8_t* invalid);

/* Brings the window of a program's panel to the front. 0 when it has no window. For the UI thread. */
QX_EXPORT int32_t OpenSubWindow(VirtualInstrument* vi);

#endif
