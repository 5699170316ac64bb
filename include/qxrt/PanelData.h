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
       kReadForDiagram = 0, /* what the panel wrote, once */
       kReadForPanel = 1,   /* what the program wrote, once */
       kReadAlways = 2
};
enum {                        /* modes of writing */
       kWriteFromDiagram = 0, /* nothing happens in a call that does not show its values */
       kWriteFromPanel = 1,
       kWriteForBoth = 2,
       kWriteFromDiagramAlways = 3
};
QX_EXPORT MgErr ReadDCOTransferData(DSHeader* program, int32_t control, void* destination, int32_t mode,
                                    const void* observer1, const void* observer2);
/* convert: the value has the type that the control has in the diagram, which may differ from that on the panel. */
QX_EXPORT MgErr WriteDCOTransferData(DSHeader* program, int32_t control, const void* source, int32_t mode,
                                     const void* observer1, const void* observer2, int32_t convert);
/* A program changes a control of another one, which only keeps values. */
QX_EXPORT MgErr WriteQXGlobal(DSHeader* program, int32_t control, const void* value, const void* observer1,
                              const void* observer2);

/* Values that own nothing. */
QX_EXPORT MgErr ReadFlatTransferData(DSHeader* program, int32_t control, void* destination, const void* observer1,
                                     const void* observer2);
QX_EXPORT MgErr WriteFlatTransferData(DSHeader* program, int32_t control, const void* source, const void* observer1,
                                      const void* observer2);
/* Strings, and arrays of elements that own nothing. size: 0 or -1 for those of any size, whose handle is made, resized
 * or disposed as needed. Else the block keeps its room, which is the most bytes there may be, or with the top bit
 * exactly so many; 1, and nothing is copied, when there are more. */
QX_EXPORT MgErr ReadFlatHandleTransferData(DSHeader* program, int32_t control, UHandle* destination,
                                           const void* observer1, const void* observer2, int32_t size);
QX_EXPORT MgErr WriteFlatHandleTransferData(DSHeader* program, int32_t control, const UHandle* source,
                                            const void* observer1, const void* observer2, int32_t size);

/* A 3-D scene of a program has changed: its panel shows that a little later. Any thread. */
typedef struct {
    const void* reserved[2];
    VirtualInstrument* vi; /* it may have gone */
} SceneChange;
QX_EXPORT void SceneGraphProcessUpdateQueue(const SceneChange* change);

/* Reads a record of the log that a program keeps of its panel; below 0 they count from the end. The outputs, and the
 * number for record 0, may be null; when it fails they get default values, and *invalid 1. */
QX_EXPORT void ProgRetrieveRun(VirtualInstrument* vi, void* time, const int32_t* number, void* values,
                               uint8_t* invalid);

/* Shows the window of a program's panel in front of the others. 0: there is none. On the UI thread. */
QX_EXPORT int32_t OpenSubWindow(VirtualInstrument* vi);

#endif
