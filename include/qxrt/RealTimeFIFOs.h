/* Real-time FIFOs: elements of one size whose memory is there from the start. A refnum is one use of a FIFO; those with
 * a name can be opened again by it. Errors: -2201 there is another FIFO of that name, -2202 and -2203 there is none,
 * -2204 it is of another kind, -2206 no such refnum, -2209 the library that keeps them is missing, -2211 it has other
 * options.
 *
 *     uint32_t fifo;
 *     int32_t value = 7;
 *     RTFIFOSysInit();
 *     if (!RTFIFOCreate(program, 0, 100, 1, 0, NULL, 0, sizeof value, 0, 0, 1, NULL, &fifo, NULL)) {
 *         RTFIFOWrite(&fifo, &value, 0, NULL, 0, 0, 0);
 *         RTFIFODelete(&fifo, 0, 1);
 *     }
 */
#ifndef QXRT_REALTIMEFIFOS_H
#define QXRT_REALTIMEFIFOS_H

#include "qxrt/MgTypes.h"

#ifdef __cplusplus
struct DSHeader;
#else
typedef struct DSHeader DSHeader;
#endif

QX_EXPORT MgErr RTFIFOSysInit(void); /* call it before all others; may be called again */
QX_EXPORT MgErr RTFIFOReset(uint64_t a, uint64_t b, uint64_t c, uint64_t d, uint64_t e, uint64_t f);
QX_EXPORT MgErr RTFIFOUnreserve(uint64_t a, uint64_t b, uint64_t c, uint64_t d, uint64_t e, uint64_t f);

/* An element has elementBytes bytes; for waveforms also samples of bytesPerSample bytes. arrayOffset: where the
 * elements of an array begin, or 0. name, created and options (two numbers) may be null. */
QX_EXPORT MgErr RTFIFOCreate(DSHeader* dataSpace, uint32_t type, int32_t depth, int32_t elementsPerSlot,
                             int32_t samples, const LStrHandle* name, uint32_t kind, int32_t elementBytes,
                             int32_t bytesPerSample, uint32_t arrayOffset, int32_t create, uint8_t* created,
                             uint32_t* refnum, const uint16_t* options);
/* all: deletes all refnums of the FIFO. removeCleanup: must be set for refnums that a program has made. */
QX_EXPORT MgErr RTFIFODelete(const uint32_t* refnum, int32_t all, int32_t removeCleanup);

/* *noTransfer is 0 after an element has been transferred; before a write it tells whether a full FIFO may lose its
 * oldest element. It may be null. a, b and c are passed to the library. Arrays grow as necessary. */
QX_EXPORT MgErr RTFIFORead(const uint32_t* refnum, void* data, uint64_t c, uint8_t* noTransfer, int32_t waitMs,
                           uint64_t a, uint64_t b);
QX_EXPORT MgErr RTFIFOWrite(const uint32_t* refnum, const void* data, uint64_t c, uint8_t* noTransfer, int32_t waitMs,
                            uint64_t a, uint64_t b);
QX_EXPORT MgErr RTFIFOReadArray(const uint32_t* refnum, UHandle* array, uint64_t c, uint8_t* noTransfer, int32_t waitMs,
                                uint64_t a, uint64_t b);
QX_EXPORT MgErr RTFIFOWriteArray(const uint32_t* refnum, UHandle array, uint64_t c, uint8_t* noTransfer, int32_t waitMs,
                                 uint64_t a, uint64_t b);
QX_EXPORT MgErr RTFIFOReadWaveform(const uint32_t* refnum, void* waveform, uint64_t c, uint8_t* noTransfer,
                                   int32_t waitMs, uint64_t a, uint64_t b);
QX_EXPORT MgErr RTFIFOWriteWaveform(const uint32_t* refnum, const void* waveform, uint64_t c, uint8_t* noTransfer,
                                    int32_t waitMs, uint64_t a, uint64_t b);

#endif
