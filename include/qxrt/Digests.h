/* MD5 digests of texts, for those who know the key.
 *
 *     MgErr Sign(LStrHandle text, LStrHandle key) { return GetMD5Digest(text, key); } // key is the digest then
 */
#ifndef QXRT_DIGESTS_H
#define QXRT_DIGESTS_H

#include "qxrt/Strings.h"

/* Replaces the key by the digest, 16 bytes. With a key other than the engine's own, the text is also replaced, by 16
 * random bytes, and the digest is that of these. 1 for a null handle, and when memory runs out. */
QX_EXPORT MgErr GetMD5Digest(LStrHandle text, LStrHandle key);

#endif
