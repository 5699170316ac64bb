// When a project closes: nobody makes it any more, no program refers to it, and it isn't the default one.
#include <algorithm>

#include "context/AppState.h"
#include "context/QXContext.h"
#include "linker/CloseOperation.h"
#include "mgcore/DebugStream.h"
#include "project/Project.h"
#include "project/ProjectUtils.h"
#include "vi/VI.h"
#include "vi/VISet.h"
#include "windows/EventQueue.h"

// Who holds it.

void CProject::ChangeVIServerRefCount(int32_t change) {
    if (!change) return;
    m_serverRefCount += change;
    if (m_serverRefCount < 0) {
        DbgMsg(kDWarn) << "Too many calls to RemoveVIServerRef";
        m_serverRefCount = 0;
    }
    if (change < 0 && !m_serverRefCount) CloseIfIdle();
}
void CProject::StartNormalLifetimeManagement() {
    if (m_creationHolds < 1)
        DbgMsg(kDWarnInternal) << "bogus StartNormalLifetimeManagement call";
    else
        m_creationHolds--;
    CloseIfIdle();
}
void CProject::EndCreation() {
    m_recordsChanges = true;
    SetProjectFlags(kProjectIsMade, false);
    StartNormalLifetimeManagement();
}

bool CProject::IsUnheld() const {
    return !m_creationHolds && (!m_isDefault || GetAppQuitState());
}
bool CProject::IsReleasedOrQuitting() const {
    return TestProjectFlags(kProjectContextsClosed) || GetAppQuitState();
}
bool CProject::IsReleasedOrFlagged() const {
    return TestProjectFlags(kProjectWasNotHidden) || IsReleasedOrQuitting();
}
bool CProject::MayClose() const {
    if (TestProjectFlags(kProjectClosesFinally) || IsReleasedOrQuitting()) return true;
    return IsUnheld() && (!m_serverRefCount || TestProjectFlags(kProjectKeepsReferences));
}

void CProject::CloseIfIdle() {
    if (m_isRemoving || !MayClose() || TestProjectFlags(kProjectCloses)) return;
    if (!m_linkObj) return RemoveProject();
    CloseOptions options;
    options.unlink = true;
    Close(options);
}

// Closing.

namespace {

std::vector<QXGuidType>& gPendingCloses = *new std::vector<QXGuidType>;

std::vector<VirtualInstrument*> VIsOf(const QXContext& context) {
    std::vector<VirtualInstrument*> vis;
    for (TestSetIterator all(context.GetNumber()); VirtualInstrument* const vi = all.Next();) vis.push_back(vi);
    return vis;
}

}  // namespace

MgErr CProject::Close(const CloseOptions& options) {
    const ProjectBusyScope busy;
    if (!m_linkObj || options.promptOnly) return kErrNone;
    const bool standsAlone = TestProjectFlags(kProjectStandsAlone);
    if (!options.interactive && !options.keepReferences && options.unlink && standsAlone) {
        gPendingCloses.push_back(m_guid);
        const auto close = [](uint64_t, uint64_t, uint64_t, uint64_t) { ClosePendingProject(); };
        if (!PostUserProcEvent(close, 0, 0, 0, 0)) return kErrNone;
        gPendingCloses.pop_back();  // nobody runs events any more
    }
    DoInternalClose(options);
    return kErrNone;
}

// One at a time: a user may have taken it again meanwhile.
void CProject::ClosePendingProject() {
    if (gPendingCloses.empty()) return;
    const QXGuidType id = gPendingCloses.front();
    gPendingCloses.erase(gPendingCloses.begin());
    CProjectItem* const item = FindProjectItemByGUID(id);
    if (!item || !item->IsProject() || !item->GetProject()->MayClose()) return;
    CloseOptions options;
    options.unlink = true;
    item->GetProject()->DoInternalClose(options);
}

// The programs in its contexts close with it, but for those that others need. What runs goes on unless it is a final
// close; its context stays until it has ended.
void CProject::DoInternalClose(const CloseOptions& options) {
    const std::shared_ptr<CProjectItem*> life = m_life;
    SetProjectFlags(kProjectKeepsReferences, options.keepReferences);
    SetProjectFlags(kProjectCloses, true);
    SetProjectFlags(kProjectClosesFinally, options.final);
    if (TestProjectFlags(kProjectStandsAlone)) {
        SetProjectFlags(kProjectContextsClosed, true);
        SetProjectFlags(kProjectWasNotHidden, !m_isHidden);
        std::vector<QXContext*> contexts;
        GetAllContextsForProject(&contexts);
        std::vector<uint64_t> numbers;
        for (const QXContext* const context : contexts) numbers.push_back(context->GetNumber());
        for (const uint64_t number : numbers) {
            const QXContext* const context = QXContext::Find(number);
            if (!context) continue;
            if (options.final) {
                CloseAnyway(VIsOf(*context));
            } else {
                AutoCloseOperation closing;
                for (VirtualInstrument* const vi : VIsOf(*context)) TryClose(*vi);
                closing.Execute();
            }
        }
    }
    if (*life) RemoveProject();
}

MgErr CProject::QueryCloseAllProjects(bool interactive, bool unlink, bool) {
    CloseOptions options;
    options.interactive = interactive;
    options.unlink = unlink;
    options.promptOnly = options.eventDone = true;
    for (CProject* const project : std::vector<CProject*>(All()))
        if (const MgErr err = project->Close(options)) return err;
    return kErrNone;
}
