// The table of what is in memory and of what refers to it, by the hash of the identity. The sources of LinkObj and
// LinkRef share it.
#pragma once
#include <algorithm>
#include <vector>

#include "linker/LinkIdentity.h"

class LinkObj;
class LinkRef;

constexpr uint32_t kLinkBuckets = 16381;
struct LinkBucket {
    std::vector<LinkObj*> objects;  // in the order of their making
    std::vector<LinkRef*> refs;     // by the identity of what they refer to; each knows its place
};
LinkBucket& LinkBucketOf(uint32_t wideHash);
inline LinkBucket& LinkBucketOf(const LinkIdentity& identity) {
    return LinkBucketOf(identity.GetWideHash());
}

// From the end, where those that go first mostly stand.
template <class T>
void RemoveLast(std::vector<T*>& list, const T* item) {
    const auto found = std::find(list.rbegin(), list.rend(), item);
    if (found != list.rend()) list.erase(std::next(found).base());
}
