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
    void* creator; /* the engine never looks at it */
    uint32_t rank; /* number of dimensions, at most 5 */
    uint32_t unused1;
    void* data; /* with the dimensions a view of an array; strides are in bytes */
    SubArrayDim dims[5];
    void (*release)(ExternalDataValueReferenceData* record);     /* the engine is done with the memory */
    MgErr (*postLock)(ExternalDataValueReferenceData* record);   /* a program has locked it to write */
    MgErr (*preUnlock)(ExternalDataValueReferenceData* record);  /* and is about to unlock it */
    uint8_t noLock;
    uint8_t unused2[7];
};

/* The application context of the program that the calling thread runs. 1 when it runs none. */
QX_EXPORT MgErr EDVR_GetCurrentContext(uint32_t* contextId);

/* The reference goes with the program that runs at the top, should it not be deleted before. One without a lock may
 * have several users at a time; who deletes it makes sure that nobody uses it still. */
QX_EXPORT MgErr EDVR_CreateReference(uint32_t* refnum, ExternalDataValueReferenceData** record);
QX_EXPORT MgErr EDVR_CreateReferenceNoLock(uint32_t* refnum, ExternalDataValueReferenceData** record);

/* Keeps it until it is released as often. The forms without a context are for threads that run a program. record may be
 * null. 1: there is no such reference. */
QX_EXPORT MgErr EDVR_AddRef(uint32_t refnum, ExternalDataValueReferenceData** record);
QX_EXPORT MgErr EDVR_AddRefWithContext(uint32_t refnum, uint32_t contextId, ExternalDataValueReferenceData** record);
QX_EXPORT MgErr EDVR_ReleaseRef(uint32_t refnum);
QX_EXPORT MgErr EDVR_ReleaseRefWithContext(uint32_t refnum, uint32_t contextId);

/* Ends the lock of the program that has it to write. Answers what the record's preUnlock answers. */
QX_EXPORT MgErr EDVR_UnlockRefWithContext(uint32_t refnum, uint32_t contextId);

#endif
