#include "project/ProjectChanges.h"

#include <atomic>
#include <map>
#include <set>
#include <utility>

#include "context/QXContext.h"
#include "linker/LinkIdentity.h"
#include "project/ComObject.h"
#include "project/ProjectItemUtils.h"
#include "project/Providers.h"
#include "windows/EventQueue.h"
#include "wuq_shared/InterfaceRef.h"

namespace {

using GuidSet = std::set<QXGuidType, LessGuid>;
struct Deferred {
    GuidSet items, libraries;
    std::set<LinkIdentity> files;
};
std::map<int32_t, Deferred>& gDeferred = *new std::map<int32_t, Deferred>;
uint32_t gBatches;
std::atomic<uint32_t> gCalls;

// Serves items that no other provider serves.
constexpr QXGuidType kUsualProvider = MakeGuid(0xEA1240DB, 0xBE71, 0x4C1B, 0xBAFCC537691A9CB6);

// Keeps a project open until all receivers have been told, even if one of them releases it.
class ProjectHold {
public:
    explicit ProjectHold(CProject& project) : m_life(project.GetLife()) { project.AddCreationHold(); }
    ~ProjectHold() {
        if (*m_life) (*m_life)->GetProject()->StartNormalLifetimeManagement();
    }
    ProjectHold(const ProjectHold&) = delete;
    ProjectHold& operator=(const ProjectHold&) = delete;
    bool IsOpen() const { return *m_life; }

private:
    const std::shared_ptr<CProjectItem*> m_life;
};

void TellItem(CProjectItem& item, int32_t kind) {
    const ProjectHold hold(*item.GetProject());
    const InterfaceRef<IpzProjectItemUI> face(QueryFor<IpzProjectItemUI>(item.GetItemUI(), kIpzProjectItemUIId));
    if (face) face->SetState(static_cast<uint32_t>(kind));
}

void TellProviders(CProject& project, const std::vector<CProjectItem*>& items, int32_t kind) {
    const ProjectHold hold(project);
    IpzOrvel4* const framework = project.GetOrvel();
    if (!framework) return;
    std::map<QXGuidType, std::vector<ItemIdentifier>, LessGuid> byProvider;
    std::vector<ItemIdentifier> unbound;
    for (const CProjectItem* const item : items) {
        if (!item->HasItemUI()) unbound.emplace_back(item->GetGUID(), item->GetTypeGUID());
        GuidArray ids;
        if (framework->GetProvidersForCategory(&item->GetTypeGUID(), 1, &ids.guids, &ids.count) < 0) continue;
        for (const QXGuidType& id : ids) byProvider[id].emplace_back(item->GetGUID(), item->GetTypeGUID());
        if (!ids.count) byProvider[kUsualProvider].emplace_back(item->GetGUID(), item->GetTypeGUID());
    }
    BindItemUIs(project, unbound);
    for (const auto& [id, identities] : byProvider) {
        InterfaceRef<IUnknown> provider;
        if (!hold.IsOpen() || framework->GetProviderByID(id, provider.Var()) < 0) continue;
        const InterfaceRef<IqxProjectProvider> face(
            QueryFor<IqxProjectProvider>(provider.Get(), kIqxProjectProviderId));
        const InterfaceRef<IEnumZDIM> list(NewItemEnumerator(identities));
        if (face) face->SetItemStates(list.Get(), static_cast<uint32_t>(kind));
    }
}

}  // namespace

ProjectCallScope::ProjectCallScope() {
    gCalls++;
}
ProjectCallScope::~ProjectCallScope() {
    gCalls--;
}
ProjectCallPause::ProjectCallPause() : m_calls(gCalls.exchange(0)) {}
ProjectCallPause::~ProjectCallPause() {
    gCalls += m_calls;
}
uint32_t CountProjectCalls() {
    return gCalls;
}

void DeferChanges(CProjectItem& item, int32_t kind, bool recursive, bool forced) {
    if (gCalls) return;
    const QXContext* const context = item.GetItemAppContext();
    if (!item.IsProject() && context && context->IsClosing()) return;
    Deferred& deferred = gDeferred[kind];
    bool isNew = forced;
    if (!forced && !item.GetProject()->TestProjectFlags(kProjectIsMade)) {
        if (const CProjectItem* const library = item.GetLibraryItem(LibraryOf::kAny))
            isNew = deferred.libraries.insert(library->GetGUID()).second;
        else
            isNew = item.HasEmptyURL() || deferred.files.insert(item.GetLinkIdentity()).second;
    }
    if (isNew && item.GetTarget()) deferred.items.insert(item.GetGUID());
    if (!recursive) return;
    for (ProjectItemIterator children(&item); CProjectItem* const child = children.Next();)
        DeferChanges(*child, kind, true, forced);
}

// Changes that receivers make meanwhile are told the next time.
void TellDeferredChanges() {
    for (const auto& [kind, deferred] : std::exchange(gDeferred, {})) {
        const bool isAlone = deferred.items.size() == 1;
        std::map<CProject*, GuidSet> byProject;
        for (const QXGuidType& id : deferred.items) {
            CProjectItem* const item = FindProjectItemByGUID(id);
            if (item && isAlone) TellItem(*item, kind);
            if (item && !isAlone) byProject[item->GetProject()].insert(id);
        }
        for (const auto& [project, ids] : byProject) {
            std::vector<CProjectItem*> items;
            for (const QXGuidType& id : ids)
                if (CProjectItem* const item = FindProjectItemByGUID(id); item && item->GetProject() == project)
                    items.push_back(item);
            if (!items.empty()) TellProviders(*items[0]->GetProject(), items, kind);
        }
    }
}

ProjectChangeBatch::ProjectChangeBatch() {
    gBatches++;
}
ProjectChangeBatch::~ProjectChangeBatch() {
    const auto tell = [](uint64_t, uint64_t, uint64_t, uint64_t) { TellDeferredChanges(); };
    if (!--gBatches && !gDeferred.empty()) PostUserProcEvent(tell, 0, 0, 0, 0, true);
}
