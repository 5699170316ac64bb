/* The processors of this machine, as the library that knows them describes them. Results that are not wanted may be
 * null.
 *
 *     uint32_t threads;
 *     QXProcessorHierarchy(&threads, NULL, NULL, NULL);
 */
#ifndef QXRT_PROCESSORS_H
#define QXRT_PROCESSORS_H

#include "qxrt/MgTypes.h"

/* The total number of hardware threads, the number of packages, of cores in a package, and of threads in a core. */
QX_EXPORT void QXProcessorHierarchy(uint32_t* total, uint32_t* packages, uint32_t* cores, uint32_t* threads);
QX_EXPORT uint32_t QXCurrProcessorID(void); /* the processor of the calling thread, below 256 */
/* The data caches. Levels count from 1; the sizes of a missing level are 0. */
QX_EXPORT uint32_t QXNumCacheLevels(void);
QX_EXPORT void QXDataCacheSizesForLevel(uint32_t level, uint32_t* sizeBytes, uint32_t* lineBytes);

#endif
