/* A store of objects that programs share: each holds data, may have a name, and is locked by who changes it. Calls on
 * one store come one at a time; who waits for a lock does so on an occurrence, between calls.
 *
 *     VuviStore* store;
 *     const uint16_t open = kVuviOpen;
 *     MagicCookie object = 0;
 *     uint32_t flags = kVuviFind | kVuviCreate;
 *     if (!VuviSupport_Init(&store)) {
 *         VuviSupport_Run(&store, &open, &object, text, NULL, &flags, NULL, NULL, NULL, NULL); // text: its name
 *         VuviSupport_Dispose(&store);
 *     }
 *
 * Strings are changed in place; a null one gets nothing. The error text is left alone when all goes well. */
#ifndef QXRT_VUVISUPPORT_H
#define QXRT_VUVISUPPORT_H

#include "qxrt/CookieManager.h"
#include "qxrt/Strings.h"

#ifdef __cplusplus
extern "C" {
#endif

enum { /* operations */
       kVuviOpen = 0,
       kVuviGetData = 1,
       kVuviLock = 2, /* locks the object, and gives its data */
       kVuviSetDataAndUnlock = 3,
       kVuviDelete = 4,
       kVuviOpenStatic = 5,
       kVuviList = 6, /* lists the objects, and sets the occurrence that signals new and deleted ones */
       kVuviDeleteAll = 7,
       kVuviInfo = 8,
       kVuviGetName = 9
};
enum {                     /* input flags */
       kVuviCancel = 0x01, /* cancels the operation; together with the next one */
       kVuviStillWaiting = 0x02,
       kVuviStatic = 0x10,
       kVuviOnlyUnlock = 0x20,
       kVuviFind = 0x40,
       kVuviCreate = 0x80,
       kVuviWantName = 0x100
};
enum { /* output flags */
       kVuviNotHeld = 1,
       kVuviQueued = 2,
       kVuviIsLocked = 4,
       kVuviCreated = 8
};

typedef struct VuviStore VuviStore;
typedef struct {
    double created;
    uint32_t serial, gets, sets, waits;
    int32_t size;
    LStrHandle name;
    uint8_t isLocked;
} VuviObjectInfo;

QX_EXPORT MgErr VuviSupport_Init(VuviStore** store);
QX_EXPORT MgErr VuviSupport_Dispose(VuviStore** store);
QX_EXPORT MgErr VuviSupport_Run(VuviStore** store, const uint16_t* operation, MagicCookie* object, LStrHandle name,
                                LStrHandle data, uint32_t* flags, const MagicCookie* occurrence, UHandle* objects,
                                LStrHandle errorText, VuviObjectInfo* info);

#ifdef __cplusplus
}
#endif

#endif
