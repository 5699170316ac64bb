/* Arrays in memory of external code that programs work on in place. The code makes a reference while a program calls
 * it, fills in the reference's record and returns the refnum to the program.
 *
 *     uint32_t ShareSamples(void) {
 *         static double samples[1000];
 *         uint32_t refnum;
 *         ExternalDataValueReferenceData* record;
 *         if (EDVR_CreateReference(&refnum, &record)) return 0;
 *         record->rank = 1;
 *         record->data = samples;
 *         record->dims[0].size = 1000;
 *         record->dims[0].stride = sizeof *samples;
 *         return refnum;
 *     }
 */
#ifndef QXRT_DATAVALUEREFERENCES_H
#define QXRT_DATAVALUEREFERENCES_H

#include "qxrt/DataCopy.h"

typedef struct ExternalDataValueReferenceData ExternalDataValueReferenceData;
struct ExternalDataValueReferenceData {
    void* creator; /* for the creator of the record; the engine ignores it */
    uint32_t rank; /* number of dimensions, at most 5 */
    uint32_t unused1;
    void* data; /* the first element; the dimensions give its strides in bytes */
    SubArrayDim dims[5];
    void (*release)(ExternalDataValueReferenceData* record); /* called when the engine no longer needs the memory */
    /* Called after a program has locked the memory for writing. */
    MgErr (*postLock)(ExternalDataValueReferenceData* record);
    MgErr (*preUnlock)(ExternalDataValueReferenceData* record); /* called before the program unlocks it */
    uint8_t noLock;
    uint8_t unused2[7];
};

/* Gives the application context of the program that the calling thread is running. 1 when it runs none. */
QX_EXPORT MgErr EDVR_GetCurrentContext(uint32_t* contextId);

/* Make a reference. If it isn't deleted before, it ends with the top-level program. A reference without a lock may
 * have several users at the same time; make sure that nobody uses it when you delete it. */
QX_EXPORT MgErr EDVR_CreateReference(uint32_t* refnum, ExternalDataValueReferenceData** record);
QX_EXPORT MgErr EDVR_CreateReferenceNoLock(uint32_t* refnum, ExternalDataValueReferenceData** record);

/* Keep the reference until it has been released as often. Functions without a context are for threads that run a
 * program. record may be null. 1 for an unknown reference. */
QX_EXPORT MgErr EDVR_AddRef(uint32_t refnum, ExternalDataValueReferenceData** record);
QX_EXPORT MgErr EDVR_AddRefWithContext(uint32_t refnum, uint32_t contextId, ExternalDataValueReferenceData** record);
QX_EXPORT MgErr EDVR_ReleaseRef(uint32_t refnum);
QX_EXPORT MgErr EDVR_ReleaseRefWithContext(uint32_t refnum, uint32_t contextId);

/* Ends a program's lock for writing. The result is that of the record's preUnlock. */
QX_EXPORT MgErr EDVR_UnlockRefWithContext(uint32_t refnum, uint32_t contextId);

#endif
