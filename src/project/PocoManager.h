// A copy of project items to another place, or their deployment to machines. The closed copy framework does the work,
// with the experts that providers have; see CopyModel.h. Here is what the engine adds: which items there are, below
// those that will receive them; which conflicts, and the choices that solve them.
//
//     CopyExperts experts;
//     CopyFramework framework;
//     CollectDeploymentExperts(orvel, &experts);
//     if (LoadCopyFramework(orvel, experts, &framework) < 0) return ...;
//     const auto copy = std::make_shared<CPocoManager>(std::move(framework), project, orvel, experts, context,
//     nullptr); CPocoItem* top = nullptr; copy->Begin(&top); copy->StartCopy({top}, &steps); while
//     (copy->TakeReport(&messages) >= 0 && copy->GetCurrentItem(&item) == 0) ...
//
// All that it hands out belongs to it. One thread at a time uses a copy.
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

// Of all providers. A failure is that of the last one that can't be made; those found before stay.
HResult CollectDeploymentExperts(IpzOrvel4* orvel, std::vector<CopyExpert>* out);
HResult CollectDiscoveryExperts(IpzOrvel4* orvel, IqxProjectDiscoveryContext* context, std::vector<CopyExpert>* out);
HResult CollectUndeploymentRecords(IpzOrvel4* orvel, std::vector<CopyExpert>* out);
HResult CollectAssemblyExperts(IpzOrvel4* orvel, std::vector<CopyExpert>* out);

struct CopyFramework {
    std::shared_ptr<zd::pemso::osdep::SharedLibrary> library;  // goes after all that came from it
    InterfaceRef<IpcExpertManager> manager;
};
HResult LoadCopyFramework(IpzOrvel4* orvel, const std::vector<CopyExpert>& experts, CopyFramework* out);

// The items that a copy is about.
HResult NewProjectDeployContext(const CZDIM* items, uint32_t count, IqxProjectDeployContext** out);

class CPocoConflictChoice {
public:
    const int32_t index;
    CPocoItem* const item;  // that the conflict is about; may be null
    const std::string name;
    const uint64_t icon;
};

class CPocoConflict {
public:
    enum Kind : uint32_t { kShown = 0, kHasChoices = 1, kHasPath = 2 };

    CPocoConflict(CPocoManager& manager, InterfaceRef<IpcConflict> conflict);
    CPocoManager& GetManager() const { return m_manager; }
    CPocoItem* GetItem() const;  // null when it isn't among those of the copy
    uint32_t GetCode() const;
    Kind GetKind() const;
    bool TestState() const;  // the copy may go on without a solution
    std::string GetText() const;
    uint64_t GetIcon() const;
    bool HasChoices() const;
    const std::vector<std::unique_ptr<CPocoConflictChoice>>& GetChoices();
    const CPocoConflictChoice* GetSelectedChoice();  // null for none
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

// An item of the tree that a copy shows.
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
    virtual std::vector<CPocoConflict*> GetConflicts() { return {}; }  // new ones each time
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
    CPocoItem* GetTree();  // the items that it copies; null for none

private:
    CPocoManager& m_manager;
    const QXGuidType m_kind, m_provider;
    const InterfaceRef<IpcExpertInfo> m_info;
    CPocoItem* m_tree = nullptr;
};

class CPocoManager : public std::enable_shared_from_this<CPocoManager> {
public:
    // project: in which items are looked for; context: what is copied; destination: may be null.
    CPocoManager(CopyFramework framework, IUnknown* project, IpzOrvel4* orvel, CopyExperts experts, IUnknown* context,
                 IUnknown* destination = nullptr);
    ~CPocoManager();
    CPocoManager(const CPocoManager&) = delete;
    CPocoManager& operator=(const CPocoManager&) = delete;

    HResult Begin(CPocoItem** root);
    HResult Finish(bool isAborted);
    IpzOrvel4* GetOrvel() const { return m_orvel.Get(); }

    // The tree is made when somebody asks for it.
    CPocoItem* GetTopItem();
    CPocoItem* FindItem(const CZDIM& identity);  // by its GUID; null for none
    HResult GetConflicts(std::vector<CPocoConflict*>* out);
    HResult GetExperts(std::vector<CPocoExpert*>* out);
    HResult ConvertIcon(uint64_t icon, ImageData* out) const;

    HResult CheckItems(const std::vector<CPocoItem*>& items, uint32_t* out);
    HResult StartCopy(const std::vector<CPocoItem*>& items, uint32_t* steps);
    HResult GetCurrentItem(CPocoItem** out);                // 1: there is none any more
    HResult TakeReport(std::vector<CopyReportEntry>* out);  // does one step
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
    std::vector<CPocoConflict*> m_conflicts;  // of the whole copy
    CPocoItem* m_top = nullptr;
    bool m_isSearched = false;
    std::map<ItemIdentifier, CPocoItem*, LessID> m_items;
    std::map<ItemIdentifier, ItemIdentifier, LessItemIdentifier> m_parents;
};

// For modules. Null gives null. They fail once the copy has gone.
IqxPocoItemWrapper* NewPocoItemWrapper(CPocoItem* item);
IqxPocoConflictWrapper* NewPocoConflictWrapper(CPocoConflict* conflict);
