// What isn't built yet.
#include "linker/LinkIdentity.h"
#include "project/ProjectItemLinks.h"
#include "project/ProjectServerSite.h"
#include "project/ProjectUtils.h"

// Items don't follow their files.
void AttachLinkObj(CProjectItem&, const LinkIdentity&) {}
void EnsureLinkObj(CProjectItem&) {}
void DetachLinkObj(CProjectItem&) {}

// The framework for modules: no project can be made.
HResult GetProjectOrvel(IpzOrvel4**, CProjectServerSite**) {
    return kHResultFail;
}
void ReleaseProjectOrvel(IpzOrvel4*, CProjectServerSite*) {}
void CProjectServerSite::AttachProject(CProject*) {}
ProjectBusyScope::ProjectBusyScope() : m_wasBusy(false) {}
ProjectBusyScope::~ProjectBusyScope() {}
HResult LinkIdentityToNameRecord(const LinkIdentity&, QualifiedNameRecord*) {
    return kHResultNotImplemented;
}
LinkIdentity NameRecordToLinkIdentity(const QualifiedNameRecord&, uint64_t) {
    return {};
}
