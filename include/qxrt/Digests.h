/* MD5 digests of texts, for those who know the key.
 *
 *     MgErr Sign(LStrHandle text, LStrHandle key) { return GetMD5Digest(text, key); } // key is the digest then
 */
#ifndef QXRT_DIGESTS_H
#define QXRT_DIGESTS_H

#include "qxrt/Strings.h"

/* The key is replaced by the digest, 16 bytes. With another key the text is replaced, too, by 16 random bytes, and the
 * digest is that of these. 1 for a null handle or without memory. */
QX_EXPORT MgErr GetMD5Digest(LStrHandle text, LStrHandle key);

#endif
