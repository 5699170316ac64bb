/* FPGAs that programs open by a bitfile whose name they learn only when they run. The library "libZdFpgaQx.so" works
 * with the devices; without it nothing can be opened.
 *
 *     uint32_t fpga = 0; // text: the name of the device
 *     if (FPOpenDynamicBitfileReference(text, path, &fpga, NULL, -1, 1) > 32767) puts("It is open, with a warning.");
 */
#ifndef QXRT_FPGA_H
#define QXRT_FPGA_H

#include "qxrt/Paths.h"
#include "qxrt/Strings.h"

#ifdef __cplusplus
class DSTM;
#else
typedef struct DSTM DSTM;
#endif

/* type: the index of the refnum's type, whose controls and FIFOs must be in the bitfile, else -61251; -1 doesn't
 * compare. run 0: the FPGA doesn't start. Results above 32767 are warnings. A reference that an error leaves is open
 * still. */
QX_EXPORT int32_t FPOpenDynamicBitfileReference(LStrHandle device, Path bitfile, uint32_t* reference, const DSTM* types,
                                                int32_t type, int32_t run);

/* Steps of operations on such references that need none here. They look at no argument, and answer 0. */
QX_EXPORT int32_t FpgaSdkDynamicBeginRead(void);
QX_EXPORT int32_t FpgaSdkDynamicBeginWrite(void);
QX_EXPORT int32_t FpgaSdkDynamicBeginClose(void);
QX_EXPORT int32_t FpgaSdkDynamicBeginWaitOnIrqs(void);
QX_EXPORT int32_t FpgaSdkDynamicBeginAcknowledgeIrqs(void);
QX_EXPORT int32_t FpgaSdkDynamicBeginRun(void);
QX_EXPORT int32_t FpgaSdkDynamicBeginReadFifo(void);
QX_EXPORT int32_t FpgaSdkDynamicBeginWriteFifo(void);
QX_EXPORT int32_t FpgaSdkDynamicBeginConfigureFifo(void);
QX_EXPORT int32_t FpgaSdkDynamicBeginStartFifo(void);
QX_EXPORT int32_t FpgaSdkDynamicBeginStopFifo(void);

#endif
