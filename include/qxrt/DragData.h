/* What the user drags over a panel, for the programs that handle the events of it.
 *
 *     void TakeRow(MagicCookie done) { // on which the program waits
 *         static MgErr error;
 *         static int32_t row;
 *         GetDragDataGenCodeCallback(&text, types, 1, &row, done, &error);
 *     }
 */
#ifndef QXRT_DRAGDATA_H
#define QXRT_DRAGDATA_H

#include "qxrt/CookieManager.h"
#include "qxrt/Types.h"

/* The value of that name, which must have exactly this type; 1360 in *error for none. A null value only asks whether
 * there is one. It is there when the occurrence has been raised, also after an error. 2: there is no room for an error,
 * and nothing happens. Any thread. */
QX_EXPORT uint64_t GetDragDataGenCodeCallback(const LStrHandle* name, const DSTM* types, uint32_t typeIndex,
                                              void* value, MagicCookie occurrence, MgErr* error);

#endif
