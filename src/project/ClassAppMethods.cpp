// What programs ask the application about the members of a class, which they name by its file.
#include <algorithm>
#include <set>

#include "UDClass/UDClassLibrary.h"
#include "linker/LinkRef.h"
#include "mgcore/PathRef.h"
#include "project/ProjectRefsPriv.h"
#include "server/AppCalls.h"
#include "server/Application.h"

namespace {

constexpr int32_t kPublic = 1, kLastScope = 4;

// Looks among what is in memory and doesn't load the file. *out can be set although an error is
// returned, when the library has no class object, so callers must test the error first.
MgErr FindClass(const AppCall& call, int32_t index, UDClassLibrary** out) {
    const Path path = call.given.GetPath(index);
    if (!path || !PathRef(path).IsAPath() || !PathRef(path).Depth()) return kErrNotAbsolute;
    const LinkIdentity identity = LinkIdentity::InitFromPath(path, call.application.context);
    *out = AsClassLibrary(FindMatchingLinkObj(identity, kClassLink, false));
    return *out && (*out)->GetClassObject() ? kErrNone : MgErr{kErrClassNotLoaded};
}

// The class and all its relatives, each once, the nearest first. isAbove: the class itself and its ancestors.
struct Related {
    const UDClassLibrary* library;
    bool isAbove;
};
// Goes breadth first, upwards and then downwards. The second pass starts again at the first entry
// and so takes in the other children of ancestors. For B with parent A and child D, where A also
// has a child C, the result is B, A, D, C, and only B and A have isAbove.
std::vector<Related> ListRelated(const UDClassLibrary& start) {
    std::vector<Related> all{{&start, true}};
    std::set<const UDClassLibrary*> seen{&start};
    for (const bool above : {true, false})
        for (size_t i = 0; i < all.size(); i++) {
            const UDClassLibrary& one = *all[i].library;
            for (const UDClassLibrary* const next : above ? one.GetParents() : one.GetChildren())
                if (seen.insert(next).second) all.push_back({next, above});
        }
    return all;
}
template <class Visit>
void VisitMemberVIs(const UDClassLibrary& library, const Visit& visit) {
    for (const LinkRef* const ref : library.GetHeldLinkRefs()) {
        // The cast is valid for references of this type only, so the type is tested first.
        const LibraryItem* const item =
            ref->GetType() == kClassToMemberVI ? static_cast<const LibraryToItemRef*>(ref)->GetItem() : nullptr;
        if (item) visit(*ref, static_cast<int32_t>(library.GetScopeOfMember(*item)));
    }
}

MgErr ListMembers(const AppCall& call) {
    constexpr uint32_t kOfAnyone = 2443;
    UDClassLibrary* its = nullptr;
    if (const MgErr err = FindClass(call, 3, &its)) return err;
    const int32_t wanted = call.given.Number(4, kPublic);
    if (wanted < kPublic || wanted > kLastScope) return kErrBadScope;
    // The method 2443 takes in all relatives. The other one is limited to the class and its
    // ancestors unless parameter 5 is false.
    const bool onlyAbove = call.request.id != kOfAnyone && call.given.Bool(5, true);
    std::vector<std::string> names;
    std::vector<Path> paths;  // owned by the references to the members
    std::set<std::string> seen;
    for (const Related& one : ListRelated(*its)) {
        if (onlyAbove && !one.isAbove) continue;
        VisitMemberVIs(*one.library, [&](const LinkRef& ref, int32_t scope) {
            // The scope is tested first, so a name is marked as seen only when a member is listed.
            // Among listed members of one name, the nearest class wins.
            if (scope != wanted || !seen.insert(ref.GetIdentity().GetName()).second) return;
            names.push_back(ref.GetIdentity().GetName());
            paths.push_back(ref.GetIdentity().GetPath());
        });
    }
    const MgErr err = call.given.Has(1) ? GiveTexts(call.given.Value(1), names) : MgErr{kErrNone};
    return err || !call.given.Has(2) ? err : GivePaths(call.given.Value(2), paths);
}

MgErr FindMember(const AppCall& call) {
    constexpr uint32_t kWithScope = 2444;
    UDClassLibrary* its = nullptr;
    if (const MgErr err = FindClass(call, 2, &its)) return err;
    const std::string name = call.given.Text(3);
    if (name.empty()) return kErrNoMemberName;
    const LinkRef* found = nullptr;
    int32_t foundScope = 0;
    bool isElsewhere = false;
    for (const Related& one : ListRelated(*its))
        VisitMemberVIs(*one.library, [&](const LinkRef& ref, int32_t scope) {
            // Ancestors come before the other relatives, so the nearest inherited member is taken
            // and later ones are ignored. A name that exists only in other relatives leaves found
            // null but sets isElsewhere, which selects the error below.
            if (found || ref.GetIdentity().GetName() != name) return;
            if (one.isAbove) found = &ref;
            foundScope = scope;
            isElsewhere = true;
        });
    if (!found) return isElsewhere ? kErrOtherMember : kErrNoMember;
    // Parameter 4 is an input for 2444, the scope the member must have, and an output for 2422.
    if (call.request.id == kWithScope && foundScope != call.given.Number(4, kPublic)) return kErrNoMember;
    if (call.request.id != kWithScope) call.given.Give(4, foundScope);
    return GiveSymbolicPath(call.given, 1, found->GetIdentity().GetPath());
}

}  // namespace

AppMethod FindClassMethod(uint32_t id) {
    switch (id) {
        case 2421:
        case 2443:
            return ListMembers;
        case 2422:
        case 2444:
            return FindMember;
        default:
            return nullptr;
    }
}
