/*
 * Computes an object's hash on first use and caches it until ClearHash.
 */
#include "tdcore/TDRefCounted.h"

TDRefCountedObj::~TDRefCountedObj() = default;

uint32_t TDRefCountedHashedObj::Hash() const {
    uint32_t hash;
    return HasValidHash(&hash) ? hash : CacheHash(ComputeHash());
}
