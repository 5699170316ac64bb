#include "linker/NameClash.h"

#include <sys/stat.h>

#include <cerrno>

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

static bool FindFile(PathRef path, struct stat* status) {
    if (!path.IsOfRootKind(PathRef::kAbsolute)) return false;
    for (; path.Depth(); path = path.Parent()) {
        if (!stat(path.ToString(PathRefFormatUnix()).c_str(), status)) return S_ISREG(status->st_mode);
        if (errno != ENOTDIR) return false;
    }
    return false;
}
bool HidesOtherFile(const LinkIdentity& inMemory, const PathRef& wanted) {
    const PathRef its(inMemory.GetPath());
    if (its.Compare(wanted, PathRef::kExact)) return false;  // the file may be replaced between two looks at it
    struct stat own, other;
    if (!FindFile(wanted, &other)) return false;
    if (!its.IsAPath()) return inMemory.GetName() == wanted.ElementName();  // a template's copy, which has no file
    return FindFile(its, &own) && (own.st_dev != other.st_dev || own.st_ino != other.st_ino);
}
