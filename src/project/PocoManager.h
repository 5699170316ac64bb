// Copies project items to another place, or deploys them to machines. The closed copy framework does the work, with the
// experts that providers have; see CopyModel.h. The engine adds the tree of the items, below those that receive them,
// and the conflicts with the choices that solve them.
//
//     std::vector<CopyExpert> experts;
//     CopyFramework framework;
//     CollectDeploymentExperts(orvel, &experts);
//     if (LoadCopyFramework(orvel, experts, &framework) < 0) return ...;
//     const auto shared = std::make_shared<std::vector<CopyExpert>>(std::move(experts));
//     const auto copy = std::make_shared<CPocoManager>(std::move(framework), project, orvel, shared, context);
//     CPocoItem* top = nullptr;
//     copy->Begin(&top);
//     copy->StartCopy({top}, &steps);
//     while (copy->TakeReport(&messages) >= 0 && copy->GetCurrentItem(&item) == 0) ...
//
// Items, conflicts and experts belong to the copy. Only one thread at a time may use a copy.
#pragma once
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "project/CopyObserver.h"
#include "project/InterfaceArray.h"
#include "project/ProjectModel.h"

class CPocoConflict;
class CPocoItem;
class CPocoManager;
namespace zd::pemso::osdep {
class SharedLibrary;
}

struct CopyExpert {
    QXGuidType kind, provider;
    InterfaceRef<IUnknown> object;
};
using CopyExperts = std::shared_ptr<const std::vector<CopyExpert>>;

// Collect the experts of all providers. An error ends the search; experts found before it stay in the list.
HResult CollectDeploymentExperts(IpzOrvel4* orvel, std::vector<CopyExpert>* out);
HResult CollectDiscoveryExperts(IpzOrvel4* orvel, IqxProjectDiscoveryContext* context, std::vector<CopyExpert>* out);
HResult CollectUndeploymentRecords(IpzOrvel4* orvel, std::vector<CopyExpert>* out);
HResult CollectAssemblyExperts(IpzOrvel4* orvel, std::vector<CopyExpert>* out);

struct CopyFramework {
    std::shared_ptr<zd::pemso::osdep::SharedLibrary> library;  // released after everything that comes from it
    InterfaceRef<IpcExpertManager> manager;
};
HResult LoadCopyFramework(IpzOrvel4* orvel, const std::vector<CopyExpert>& experts, CopyFramework* out);

// Makes the list of the items that are copied.
HResult NewProjectDeployContext(const CZDIM* items, uint32_t count, IqxProjectDeployContext** out);

class CPocoConflictChoice {
public:
    const int32_t index;
    CPocoItem* const item;  // the item that the choice stands for; may be null
    const std::string name;
    const uint64_t icon;
};

class CPocoConflict {
public:
    enum Kind : uint32_t { kShown = 0, kHasChoices = 1, kHasPath = 2 };

    CPocoConflict(CPocoManager& manager, InterfaceRef<IpcConflict> conflict);
    CPocoManager& GetManager() const { return m_manager; }
    CPocoItem* GetItem() const;  // null when the copy doesn't contain the item
    uint32_t GetCode() const;
    Kind GetKind() const;
    bool TestState() const;  // true: the copy may go on without a solution
    std::string GetText() const;
    uint64_t GetIcon() const;
    bool HasChoices() const;
    const std::vector<std::unique_ptr<CPocoConflictChoice>>& GetChoices();
    const CPocoConflictChoice* GetSelectedChoice();  // null when nothing is selected
    void ApplyChoice(const CPocoConflictChoice& choice);
    std::vector<std::string> GetBrowsePaths() const;
    std::string GetBrowsePath() const;
    void SetBrowsePath(const std::string& path);
    bool RequiresRefresh() const;
    void Refresh();

private:
    CPocoManager& m_manager;
    const InterfaceRef<IpcConflict> m_conflict;
    std::vector<std::unique_ptr<CPocoConflictChoice>> m_choices;
};

// An item of the tree that is shown for a copy.
class CPocoItem {
public:
    explicit CPocoItem(CPocoManager& manager, const CZDIM& identity = ItemIdentifier())
        : m_manager(manager), m_identity(identity) {}
    virtual ~CPocoItem() = default;
    CPocoItem(const CPocoItem&) = delete;
    CPocoItem& operator=(const CPocoItem&) = delete;

    CPocoManager& GetManager() const { return m_manager; }
    virtual const ItemIdentifier& GetID() const { return m_identity; }
    virtual std::string GetName() const { return "Invalid"; }
    virtual uint64_t GetIcon() const { return 0; }
    virtual uint32_t GetState() const { return 0; }
    virtual std::vector<CPocoConflict*> GetConflicts() { return {}; }  // each call makes new ones
    virtual CPocoItem* GetParent() const { return m_parent; }
    virtual const std::vector<CPocoItem*>& GetChildren() const { return m_children; }

protected:
    friend class CPocoManager;
    CPocoManager& m_manager;
    const ItemIdentifier m_identity;
    std::vector<CPocoItem*> m_children;
    CPocoItem* m_parent = nullptr;
};

class CPocoExpert {
public:
    CPocoExpert(CPocoManager& manager, const CopyExpert& expert, InterfaceRef<IpcExpertInfo> info)
        : m_manager(manager), m_kind(expert.kind), m_provider(expert.provider), m_info(std::move(info)) {}
    CPocoManager& GetManager() const { return m_manager; }
    const QXGuidType& GetProviderID() const { return m_provider; }
    std::string GetName() const;
    uint64_t GetIcon() const;
    CPocoItem* GetTree();  // the items that the expert copies; null when there are none

private:
    CPocoManager& m_manager;
    const QXGuidType m_kind, m_provider;
    const InterfaceRef<IpcExpertInfo> m_info;
    CPocoItem* m_tree = nullptr;
};

class CPocoManager : public std::enable_shared_from_this<CPocoManager> {
public:
    // project: where items are looked up; context: tells which items are copied; destination: may be null.
    CPocoManager(CopyFramework framework, IUnknown* project, IpzOrvel4* orvel, CopyExperts experts, IUnknown* context,
                 IUnknown* destination = nullptr);
    ~CPocoManager();
    CPocoManager(const CPocoManager&) = delete;
    CPocoManager& operator=(const CPocoManager&) = delete;

    HResult Begin(CPocoItem** root);
    HResult Finish(bool isAborted);
    IpzOrvel4* GetOrvel() const { return m_orvel.Get(); }

    // The tree is built on the first call.
    CPocoItem* GetTopItem();
    CPocoItem* FindItem(const CZDIM& identity);  // compares only GUIDs; null when there is no such item
    HResult GetConflicts(std::vector<CPocoConflict*>* out);
    HResult GetExperts(std::vector<CPocoExpert*>* out);
    HResult ConvertIcon(uint64_t icon, ImageData* out) const;

    HResult StartCopy(const std::vector<CPocoItem*>& items, uint32_t* steps);
    HResult GetCurrentItem(CPocoItem** out);                // 1: the copy is done
    HResult TakeReport(std::vector<CopyReportEntry>* out);  // also does the next step
    CPocoManagerObserver& GetObserver() { return m_observer; }

private:
    friend class CPocoConflict;
    friend class CPocoExpert;
    friend class CPocoExpertItem;
    struct LessID {
        bool operator()(const CZDIM& a, const CZDIM& b) const { return CompareGuid(a.id, b.id) < 0; }
    };
    template <class Item, class... Arguments>
    Item* NewItem(Arguments&&... arguments);
    CPocoItem* BuildTreeOf(const std::vector<QXGuidType>& experts);
    CPocoItem* NewReceiver(const CZDIM& identity, CZDIM* next);
    void SortTree(CPocoItem& item);
    std::vector<CPocoConflict*> ReadConflicts(const CZDIM* item, HResult* result);

    CopyFramework m_framework;
    InterfaceRef<IqxProjectItem> m_project;
    InterfaceRef<IpzOrvel4> m_orvel;
    const CopyExperts m_experts;
    InterfaceRef<IUnknown> m_context, m_destination;
    InterfaceRef<IpcCopier> m_copier;
    CPocoManagerObserver m_observer;
    InterfaceRef<IpcCopyOperation> m_operation;
    bool m_isFinished = false;
    std::vector<std::unique_ptr<CPocoItem>> m_allItems;
    std::vector<std::unique_ptr<CPocoConflict>> m_allConflicts;
    std::vector<std::unique_ptr<CPocoExpert>> m_expertInfos;
    std::vector<CPocoConflict*> m_conflicts;  // the conflicts of all items
    CPocoItem* m_top = nullptr;
    bool m_isSearched = false;
    std::map<ItemIdentifier, CPocoItem*, LessID> m_items;
    std::map<ItemIdentifier, ItemIdentifier, LessItemIdentifier> m_parents;
};

// Make objects for modules; null for null. Their functions fail once the copy has ended.
IqxPocoItemWrapper* NewPocoItemWrapper(CPocoItem* item);
IqxPocoConflictWrapper* NewPocoConflictWrapper(CPocoConflict* conflict);
