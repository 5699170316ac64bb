/*
 * Walks from the given items up to all that use them, then sets the flags in a second pass, when
 * the list is complete. The list of found items is also the queue of the walk.
 */
#include "linker/AppMarks.h"

#include "linker/Above.h"
#include "linker/LinkRef.h"
#include "linker/VILinkObj.h"

uint32_t MarkAppRefers(const std::vector<LinkObj*>& items, uint64_t flags) {
    const uint64_t isSeen = TakeWalkMarks(1);
    std::vector<LinkObj*> found, marked;
    const auto add = [&](LinkObj* item) {
        LinkObj* const whole = item->GetRealLinkObj();
        // A part counts as its whole item. The mark admits each item once, so circles of users
        // end.
        if (whole && std::exchange(whole->walkMark, isSeen) != isSeen) found.push_back(whole);
    };
    for (LinkObj* const item : items) add(item);
    // Counts by index, because add appends to the vector during the loop.
    for (size_t i = 0; i < found.size(); i++) {
        LinkObj& item = *found[i];
        if (item.IsKindOf(kAnyVILink) || item.IsKindOf(FourCC("DOWN"))) marked.push_back(&item);
        const auto addUsersOf = [&](const LinkObj& part) {
            for (const LinkRef* const ref : part.GetReferringLinkRefs())
                if (!ref->IsFriendRef()) add(&ref->GetRefer());
        };
        addUsersOf(item);
        for (const LinkObj* const part : item.GetParts()) addUsersOf(*part);
        for (LinkObj* const caller : ListCallersByClass(item)) add(caller);
    }
    for (LinkObj* const item : marked) item->SetFlags(flags);
    return static_cast<uint32_t>(marked.size());
}
