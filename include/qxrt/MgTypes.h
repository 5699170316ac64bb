/* Types that every function of the engine's C interface uses. Plain C and C++.
 *
 *     int32_t IsSpeed(LStrHandle text) { return text && (*text)->cnt == 5 && !memcmp((*text)->str, "speed", 5); }
 *     const ConstPStr name = (ConstPStr) "\5speed"; // the same as a short string
 */
#ifndef QXRT_MGTYPES_H
#define QXRT_MGTYPES_H

#include <stddef.h>
#include <stdint.h>

/* Marks what the library exports; everything else in it is hidden. */
#ifdef __cplusplus
#define QX_EXPORT extern "C" __attribute__((visibility("default")))
#else
#define QX_EXPORT extern
#endif

typedef int32_t MgErr;  /* 0 is success */

/* The error codes that many managers share. A manager's own codes stand in its header. */
enum {
    kErrNone = 0,
    kErrBadArg = 1,
    kErrNoMemory = 2,
    kErrBadZone = 3,        /* not a valid handle or pointer */
    kErrEOF = 4,
    kErrFileBusy = 5,
    kErrIO = 6,
    kErrNotFound = 7,
    kErrNoPermission = 8,
    kErrDiskFull = 9,
    kErrDuplicatePath = 10,
    kErrTooManyFiles = 11,
    kErrGeneric = 42,       /* also a service used before it has started, and damaged resource files */
    kErrNotSupported = 53,
    kErrPastEnd = 74,       /* read or written past the end of a buffer */
    kErrBadFlattened = 116, /* flattened data that cannot be right */
    kErrTimeout = 123       /* a timed wait ran out */
};

/* The address of a master pointer, which holds the address of the data. Resizing may move the data, not the handle. */
typedef uint8_t* UPtr;
typedef UPtr* UHandle;

/* Counted string: a signed 32-bit byte count, then the bytes, no terminator. A null handle is the empty string. */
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
