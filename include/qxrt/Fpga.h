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

/* Opens an FPGA. type: the index of the refnum's type; its controls and FIFOs must be in the bitfile, else -61251;
 * -1 skips this check. run 0: the FPGA isn't started. Results above 32767 are warnings. If there is a reference
 * after an error, it is open and must be closed. */
QX_EXPORT int32_t FPOpenDynamicBitfileReference(LStrHandle device, Path bitfile, uint32_t* reference, const DSTM* types,
                                                int32_t type, int32_t run);

/* Steps of operations on such references for which there is nothing to do. These functions ignore their arguments
 * and answer 0. */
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
