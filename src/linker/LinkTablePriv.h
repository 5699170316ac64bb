// The table of all items in memory and of all references, by the hashes of their identities. The sources of LinkObj and
// LinkRef share it.
#pragma once
#include <algorithm>
#include <vector>

#include "linker/LinkIdentity.h"

class LinkObj;
class LinkRef;

constexpr uint32_t kLinkBuckets = 16381;
struct LinkBucket {
    std::vector<LinkObj*> objects;  // in the order in which they were made
    std::vector<LinkRef*> refs;     // by the identities of their refees; each reference knows its place
};
LinkBucket& LinkBucketOf(uint32_t wideHash);
inline LinkBucket& LinkBucketOf(const LinkIdentity& identity) {
    return LinkBucketOf(identity.GetWideHash());
}

// Searches from the end, where most items are that go first.
template <class T>
void RemoveLast(std::vector<T*>& list, const T* item) {
    const auto found = std::find(list.rbegin(), list.rend(), item);
    if (found != list.rend()) list.erase(std::next(found).base());
}
