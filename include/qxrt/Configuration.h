/* The settings of the engine and its programs: names with typed values in a text file that people may edit. A type is
 * four characters, the first in the lowest byte.
 *
 *     int32_t limit = 10; // unless the file says "limit = 12"
 *     uint32_t type;
 *     memcpy(&type, "I32 ", 4);
 *     CfgGetDefault(type, (ConstPStr) "\5limit", &limit);
 */
#ifndef QXRT_CONFIGURATION_H
#define QXRT_CONFIGURATION_H

#include "qxrt/MgTypes.h"
#include "qxrt/Paths.h"

/* Reads a setting into value, which holds the default and keeps it when the result is not 0. What value points to
 * depends on the type:
 *
 *   Bool I32    a 32-bit integer            F32  a float
 *   PStr        (itself) a handle that is resized to the short string
 *   P255        a pointer to a buffer of 256 bytes for a short string
 *   LStr        an LStrHandle; to write, the LStrHandle itself
 *   CPSt ECPS   (itself) the handle of a CPStr; only ECPS can hold strings with ":"
 *   I32L        (itself) a handle of a 32-bit count and so many 32-bit integers
 *   Path        (itself) a Path
 *   Pthp        a Path, which is made when it is null
 *   PLst        (itself) a PathListHandle */
QX_EXPORT MgErr CfgGetDefault(uint32_t type, ConstPStr name, void* value);
QX_EXPORT MgErr CfgGetDefaultFrom(Path file, uint32_t type, ConstPStr name, void* value); /* reads another file */
/* Reads a setting of type PLst. list is the caller's handle; it is unchanged when the result is not 0. */
QX_EXPORT MgErr CfgGetPathList(ConstPStr name, PathListHandle list);

/* These change the file at once. 42 before the engine has started. */
QX_EXPORT MgErr CfgWrite(uint32_t type, ConstPStr name, const void* value);
QX_EXPORT MgErr CfgRemove(uint32_t type, ConstPStr name);

#endif
