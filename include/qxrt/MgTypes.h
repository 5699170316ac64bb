/* Types that every function of the engine's C interface uses. Plain C and C++.
 *
 *     int32_t IsSpeed(LStrHandle text) { return text && (*text)->cnt == 5 && !memcmp((*text)->str, "speed", 5); }
 *     const ConstPStr name = (ConstPStr) "\5speed"; // the same as a short string
 */
#ifndef QXRT_MGTYPES_H
#define QXRT_MGTYPES_H

#include <stddef.h>
#include <stdint.h>

/* Exports a function from the library; everything else in it is hidden. */
#ifdef __cplusplus
#define QX_EXPORT extern "C" __attribute__((visibility("default")))
#else
#define QX_EXPORT extern
#endif

typedef int32_t MgErr;  /* 0 is success */

/* Error codes that many managers share. The others stand in qxrt/Errors.h. */
enum {
    kErrNone = 0,
    kErrBadArg = 1,
    kErrNoMemory = 2,
    kErrBadZone = 3, /* not a valid handle or pointer */
    kErrEOF = 4,
    kErrFileBusy = 5,
    kErrIO = 6,
    kErrNotFound = 7,
    kErrNoPermission = 8,
    kErrDiskFull = 9,
    kErrDuplicatePath = 10,
    kErrTooManyFiles = 11,
    kErrGeneric = 42, /* also when a service hasn't been started, and for damaged resource files */
    kErrNotSupported = 53,
    kErrPastEnd = 74,       /* an attempt to read or write past the end of a buffer */
    kErrBadFlattened = 116, /* the flattened data are damaged */
    kErrTimeout = 123       /* time was over before the operation ended */
};

/* A handle: the address of a master pointer, which holds the address of the data. Resizing may move the data, but
 * never changes the handle. */
typedef uint8_t* UPtr;
typedef UPtr* UHandle;

/* Long string: a signed 32-bit byte count, then the bytes, without a terminator. A null handle is the empty string. */
typedef struct {
    int32_t cnt;
    uint8_t str[1];
} LStr;
typedef LStr* LStrPtr;
typedef LStr** LStrHandle;

/* Short string: one length byte, then up to 255 bytes. */
typedef uint8_t* PStr;
typedef const uint8_t* ConstPStr;

#endif
