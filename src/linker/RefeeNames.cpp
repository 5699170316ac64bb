/*
 * Walks the held references of one type depth first and writes a name only after everything below
 * it: if A needs B and B needs C, the list for A is C, B.
 */
#include "linker/RefeeNames.h"

#include <unordered_set>

#include "linker/LinkRef.h"
#include "mgcore/QXExcept.h"
#include "tdcore/QualifiedName.h"

static void Collect(const LinkIdentity& item, uint32_t holderType, uint32_t refType,
                    std::unordered_set<std::string>* seen, std::vector<std::string>* names) {
    const LinkObj* const holder = LookupLinkObj(item, holderType);
    if (!holder) ThrowMgErr(kErrBadArg, "an item that is not in memory");
    for (const LinkRef* const ref : holder->GetHeldLinkRefs()) {
        const std::string& name = ref->GetIdentity().GetDisplayString();
        // The type is tested first, so a reference of another type doesn't use up the name.
        // Marking a name before the descent ends cycles. The start isn't marked: when A and B
        // refer to each other, asking for A gives A, B.
        if (ref->GetType() != refType || !seen->insert(name).second) continue;
        Collect(ref->GetIdentity(), kAnyLinkKind, refType, seen, names);
        names->push_back(name);
    }
}

MgErr CollectRefeeNames(const std::string& name, uint64_t context, uint32_t holderType, uint32_t refType,
                        std::vector<std::string>* names) {
    QualifiedName qualified;
    if (const MgErr err = qualified.SetFromString(name)) return err;
    std::unordered_set<std::string> seen;
    const MgErr err = TryMgErr(
        [&] { Collect(LinkIdentity::Intern(qualified, context, nullptr), holderType, refType, &seen, names); });
    if (err) names->clear();
    return err;
}
