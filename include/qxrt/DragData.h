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

/* Gives the dragged value with this name, if it has exactly this type; otherwise *error is 1360. A null value only
 * asks whether it exists. The result is there when the occurrence is raised, also after an error. 2: there is no
 * place for an error, and nothing happens. For any thread. */
QX_EXPORT uint64_t GetDragDataGenCodeCallback(const LStrHandle* name, const DSTM* types, uint32_t typeIndex,
                                              void* value, MagicCookie occurrence, MgErr* error);

#endif
