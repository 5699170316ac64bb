/* Compressed strings: the size of the text in 4 bytes, the highest first, then a zlib stream.
 *
 *     LStrHandle plain = NULL;
 *     if (!ZUncompressLStr(text, &plain)) printf("%.*s\n", (*plain)->cnt, (*plain)->str);
 */
#ifndef QXRT_COMPRESSION_H
#define QXRT_COMPRESSION_H

#include "qxrt/MgTypes.h"

/* Decompress into *text, which is made when it is null. 74 when the data are damaged. The first function also
 * answers 74 when the text doesn't have the size given in front; the second one accepts a shorter text, and fills it
 * up with zeros. */
QX_EXPORT MgErr ZUncompressLStr(LStrHandle compressed, LStrHandle* text);
QX_EXPORT MgErr ZUncompressLStrNoSizeCheck(LStrHandle compressed, LStrHandle* text);

#endif
