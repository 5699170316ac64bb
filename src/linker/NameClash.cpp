#include "linker/NameClash.h"

#include <filesystem>

#include "linker/FileLocator.h"
#include "linker/LinkRef.h"
#include "linker/LinkTablePriv.h"
#include "mgcore/PathRef.h"
#include "tdcore/QualifiedName.h"

static bool LiesElsewhere(const LinkIdentity& one, const LinkIdentity& other) {
    const PathRef path = RealPath(one), others = RealPath(other);
    return path.IsAPath() && others.IsAPath() && !path.Compare(others, PathRef::kExact);
}

bool IsNameOfAnother(const LinkIdentity& identity, uint32_t type, bool onlyMembers) {
    if (const LinkObj* const object = LookupLinkObj(identity, type);
        object && !object->GetIdentity().SameRecord(identity))
        return true;
    if (onlyMembers && identity.GetQualifiedName().Size() < 2) return false;
    const std::vector<LinkRef*>& refs = LinkBucketOf(identity).refs;
    return std::any_of(refs.begin(), refs.end(), [&](const LinkRef* ref) {
        return !ref->GetRefee() && ref->GetIdentity().Matches(identity) && LiesElsewhere(ref->GetIdentity(), identity);
    });
}

// The real path of the file that the path leads to, or into; empty when there is none.
static std::filesystem::path FindFile(PathRef path) {
    std::error_code err;
    for (; path.IsOfRootKind(PathRef::kAbsolute) && path.Depth(); path = path.Parent()) {
        const std::filesystem::path file = std::filesystem::canonical(path.ToString(PathRefFormatUnix()), err);
        if (!err) return std::filesystem::is_regular_file(file, err) ? file : std::filesystem::path();
        if (err != std::errc::not_a_directory) break;
    }
    return {};
}
bool HidesOtherFile(const LinkIdentity& inMemory, const PathRef& wanted) {
    const PathRef its(inMemory.GetPath());
    if (its.Compare(wanted, PathRef::kExact)) return false;  // the file may be replaced between two looks at it
    const std::filesystem::path other = FindFile(wanted);
    if (other.empty()) return false;
    if (!its.IsAPath()) return inMemory.GetName() == wanted.ElementName();  // a template's copy, which has no file
    const std::filesystem::path own = FindFile(its);
    // Hard links in another folder, as some backups are made of, are other files: what they need lies beside them.
    std::error_code err;
    return !own.empty() && own != other &&
           !(std::filesystem::equivalent(own, other, err) &&
             std::filesystem::equivalent(own.parent_path(), other.parent_path(), err));
}
