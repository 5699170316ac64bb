#include "linker/InstanceVIs.h"

#include "linker/LinkIdentity.h"
#include "tdcore/QualifiedName.h"

bool IsInstanceVIName(const QualifiedName& name) {
    return name.Size() >= 2 && name[name.Size() - 2] == "Instance";
}
bool IsInstanceVIIdentity(const LinkIdentity& identity) {
    return IsInstanceVIName(identity.GetQualifiedName());
}
