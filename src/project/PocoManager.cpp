/*
 * Gathers the copy experts that providers offer, loads the copy framework module with them and
 * runs a copy through the copier that the framework makes. Begin must succeed before StartCopy;
 * the caller then drives the copy by calling TakeReport, and Finish or the destructor ends the
 * copier. Beside that, the manager builds trees of the copied items on demand, and all trees share
 * the items in m_items. The manager owns items, conflicts and expert infos and hands them out as
 * plain pointers, so these must not outlive it. Conflicts and experts wrap the framework's objects
 * and lead back to the tree through the manager.
 */
#include "project/PocoManager.h"

#include <algorithm>
#include <cstring>
#include <unordered_set>

#include "mgcore/QXExcept.h"
#include "project/ComObject.h"
#include "project/DeploymentModel.h"
#include "project/ProjectItemWrapper.h"
#include "project/ProjectTexts.h"
#include "project/Providers.h"
#include "qxrt/ImageData.h"
#include "wuq_shared/osdep/SharedLibrary.h"
#include "wuq_shared/osdep/WideStr.h"

using zd::pemso::osdep::SharedLibrary;

// Finding the experts.

template <class Factory, class Ask>
static HResult CollectExperts(IpzOrvel4* orvel, const InterfaceId& id, std::vector<CopyExpert>* out, const Ask& ask) {
    // Asks each provider for the factory face and appends one CopyExpert for each pair that the
    // factory returns. A provider without the face, or whose factory fails, is skipped without an
    // error. A provider that can't be fetched ends the search with its error, and *out keeps what
    // was found until then.
    GuidArray providers;
    HResult result = orvel ? orvel->GetProviderIDs(&providers.guids, &providers.count) : kHResultFail;
    if (result < 0) return result;
    for (const QXGuidType& its : providers) {
        InterfaceRef<IUnknown> provider;
        result = orvel->GetProviderByID(its, provider.Var());
        if (result < 0) return result;
        const InterfaceRef factory(QueryFor<Factory>(provider.Get(), id));
        QXGuidType* kinds = nullptr;
        IUnknown** experts = nullptr;
        uint32_t count = 0;
        if (factory && ask(*factory.Get(), &count, &kinds, &experts) >= 0 && kinds && experts) {
            // TakeInterfaces takes over the array, so the pointer is cleared first; otherwise the
            // ZDFree below would free it a second time. When the condition above fails, the
            // pointer is still set and ZDFree releases the array.
            InterfaceList<IUnknown> list = TakeInterfaces(std::exchange(experts, nullptr), count);
            for (uint32_t i = 0; i < count; i++) out->push_back({kinds[i], its, std::move(list[i])});
        }
        ZDFree(kinds);
        ZDFree(experts);
    }
    return result;
}

// This function and the three after it choose the factory face and the method to call, and
// CollectExperts does the rest. They append to *out and don't clear it.
HResult CollectDeploymentExperts(IpzOrvel4* orvel, std::vector<CopyExpert>* out) {
    return CollectExperts<IqxDeploymentExpertFactory>(orvel, kIqxDeploymentExpertFactoryId, out,
                                                      [](auto& its, uint32_t* count, auto** kinds, auto*** experts) {
                                                          return its.GetExperts(count, kinds, experts);
                                                      });
}
HResult CollectDiscoveryExperts(IpzOrvel4* orvel, IqxProjectDiscoveryContext* context, std::vector<CopyExpert>* out) {
    return CollectExperts<IqxDiscoveryExpertFactory>(orvel, kIqxDiscoveryExpertFactoryId, out,
                                                     [=](auto& its, uint32_t* count, auto** kinds, auto*** experts) {
                                                         return its.GetExperts(context, count, kinds, experts);
                                                     });
}
HResult CollectUndeploymentRecords(IpzOrvel4* orvel, std::vector<CopyExpert>* out) {
    return CollectExperts<IqxAssemblyUndeploymentFactory>(
        orvel, kIqxAssemblyUndeploymentFactoryId, out, [](auto& its, uint32_t* count, auto** kinds, auto*** experts) {
            return its.GetUndeploymentExperts(count, kinds, experts);
        });
}
HResult CollectAssemblyExperts(IpzOrvel4* orvel, std::vector<CopyExpert>* out) {
    return CollectExperts<IqxAssemblyDeployment>(orvel, kIqxAssemblyDeploymentId, out,
                                                 [](auto& its, uint32_t* count, auto** kinds, auto*** experts) {
                                                     return its.GetAssemblyExperts(count, kinds, experts);
                                                 });
}

// Loading the copy framework.

static std::string FindCopyModule(IpzOrvel4* orvel) {
    constexpr uint32_t kResourceFolder = 10;
    const InterfaceRef services(QueryFor<IpzServiceProvider>(orvel, kIpzServiceProviderId));
    void* found = nullptr;
    // Any result but zero counts as not found here, even a positive one that isn't an error. The
    // empty string returned then makes LoadCopyFramework fail.
    if (!services || services->QueryService(kIqxProjectSiteId, kIqxProjectSite10Id, &found) || !found) return {};
    const InterfaceRef site(static_cast<IqxProjectSite10*>(found));
    wchar_t *folder = nullptr, *file = nullptr;
    if (site->GetSymbolicRoot(&folder, kResourceFolder)) return {};
    const std::string module = TakeWideStr(folder) + "/Framework/libqxpc.so";
    WideStrHolder path;
    path.Attach(NewWideStr(module), true);
    // The symbolic root may give a pseudo path, so the site has to turn it into a real file path
    // before the library can be loaded.
    return site->ResolveSitePseudoPath(path.Get(), &file) ? std::string() : TakeWideStr(file);
}

// Loads the module and lets its CreateExpertMgr make the manager from the experts' objects. On
// failure *out stays an empty CopyFramework.
HResult LoadCopyFramework(IpzOrvel4* orvel, const std::vector<CopyExpert>& experts, CopyFramework* out) {
    using CreateManager = HResult (*)(IUnknown* const* experts, uint32_t count, void*, void*, IpcExpertManager** out);
    *out = CopyFramework();
    // Starts as a failure, since the early returns and an exception inside TryMgErr leave without
    // setting it.
    HResult result = kHResultFail;
    TryMgErr([&] {
        const std::string file = FindCopyModule(orvel);
        if (file.empty()) return;
        WideStrHolder path;
        path.Attach(NewWideStr(file), true);
        CopyFramework made;
        // The library is stored in the same structure as the manager, because the manager's code
        // lives in that module and must stay loaded while the manager is used.
        made.library = std::make_shared<SharedLibrary>(path.ToString(), true);
        const auto create = made.library->IsLoaded()
                                ? reinterpret_cast<CreateManager>(made.library->GetSymbol("CreateExpertMgr", true))
                                : nullptr;
        if (!create) return;
        std::vector<IUnknown*> objects;
        // These pointers are borrowed: the references stay with the caller's experts, which must
        // live through the call.
        for (const CopyExpert& expert : experts) objects.push_back(expert.object.Get());
        result = create(objects.data(), static_cast<uint32_t>(objects.size()), nullptr, nullptr, made.manager.Var());
        if (result >= 0) *out = std::move(made);
    });
    // A call that reports success but gives no manager is turned into a failure, so callers can
    // use the manager after any result that isn't negative.
    return result >= 0 && !out->manager ? kHResultFail : result;
}

// The list of the items that are copied.

namespace {

// A positive code, thus not an error. Callers must compare with kHResultOK, as a test for a
// negative result would take "nothing" for "yes".
constexpr HResult kHResultNothing = 1;

// Keeps the records sorted by IsBefore, which lets AddItem and ContainsItem use a binary search.
// Whatever changes m_items must keep that order.
class CProjectDeployContext : public IqxProjectDeployContext {
public:
    CProjectDeployContext(const CZDIM* items, uint32_t count) : m_items(items, items + count) {
        std::sort(m_items.begin(), m_items.end(), IsBefore);
    }
    virtual ~CProjectDeployContext() = default;
    static const InterfaceMapEntry* GetInterfaceMap() {
        static const InterfaceMapEntry map[] = {
            FaceOf<CProjectDeployContext, IqxProjectDeployContext>(kIqxProjectDeployContextId), kNoMoreFaces};
        return map;
    }
    HResult AddItem(const CZDIM* item) override {
        if (!item) return kHResultNullPointer;
        const auto place = Find(*item);
        // Find gives the first record that isn't before the item. If the item isn't before that
        // record either, the two are equal and nothing is added, but the result is still
        // kHResultOK. Inserting at this place keeps the order.
        if (place == m_items.end() || IsBefore(*item, *place)) m_items.emplace(place, *item);
        return kHResultOK;
    }
    // Returns a copy made with malloc, which the caller has to free. An empty list succeeds with a
    // null pointer and a count of zero.
    HResult GetItems(uint32_t* count, CZDIM** out) override {
        if (!count || !out) return kHResultNullPointer;
        *count = 0;
        *out = nullptr;
        if (m_items.empty()) return kHResultOK;
        *out = static_cast<CZDIM*>(std::malloc(m_items.size() * sizeof(CZDIM)));
        if (!*out) return kHResultNoMemory;
        for (const ItemIdentifier& item : m_items) (*out)[(*count)++] = item;
        return kHResultOK;
    }
    HResult ContainsItem(const CZDIM* item) override {
        if (!item) return kHResultNullPointer;
        const auto place = Find(*item);
        return place != m_items.end() && !IsBefore(*item, *place) ? kHResultOK : kHResultNothing;
    }

private:
    // Compares the bytes of two records from the GUID to the type.
    static bool IsBefore(const CZDIM& a, const CZDIM& b) {
        // Fields outside this range don't count, so records that differ just there are the same
        // item. The order is that of raw bytes, good for searching but without meaning for
        // display.
        constexpr size_t kFirst = offsetof(CZDIM, id), kEnd = offsetof(CZDIM, type) + sizeof(QXGuidType);
        return std::memcmp(reinterpret_cast<const char*>(&a) + kFirst, reinterpret_cast<const char*>(&b) + kFirst,
                           kEnd - kFirst) < 0;
    }
    std::vector<ItemIdentifier>::iterator Find(const CZDIM& item) {
        return std::lower_bound(m_items.begin(), m_items.end(), item, IsBefore);
    }
    std::vector<ItemIdentifier> m_items;
};

}  // namespace

// The constructor copies the records, so the caller keeps its array. Any exception is reported as
// kHResultNoMemory.
HResult NewProjectDeployContext(const CZDIM* items, uint32_t count, IqxProjectDeployContext** out) {
    *out = nullptr;
    return TryMgErr([&] { *out = NewComObject<CProjectDeployContext>(items, count); }) ? kHResultNoMemory : kHResultOK;
}

// The items of the tree.

// An item that isn't copied itself, but is in the tree because it contains copied items, or a place that has no item.
class CPocoProjectItem final : public CPocoItem {
public:
    CPocoProjectItem(CPocoManager& manager, const CZDIM& identity, std::string name, uint64_t icon)
        : CPocoItem(manager, identity), m_name(std::move(name)), m_icon(icon) {}
    std::string GetName() const override { return m_name; }
    uint64_t GetIcon() const override { return m_icon; }

private:
    const std::string m_name;
    const uint64_t m_icon;
};

// Name, icon and state are asked from the expert at each call, so they may change while the copy
// runs. The expert can be null when the copier returned none; such an item is called "Root" and
// has no icon or state.
class CPocoExpertItem final : public CPocoItem {  // an item that is copied
public:
    CPocoExpertItem(CPocoManager& manager, const CZDIM& identity, InterfaceRef<IpcItemExpert> expert)
        : CPocoItem(manager, identity), m_expert(std::move(expert)) {}
    std::string GetName() const override {
        wchar_t* name = nullptr;
        if (!m_expert) return "Root";
        return m_expert->GetName(&name) < 0 ? std::string() : TakeWideStr(name);
    }
    uint64_t GetIcon() const override {
        uint64_t icon = 0;
        if (m_expert) m_expert->GetIcon(&icon);
        return icon;
    }
    uint32_t GetState() const override {
        uint32_t state = 0;
        return m_expert && m_expert->GetState(&state) >= 0 ? state : 0;
    }
    std::vector<CPocoConflict*> GetConflicts() override {
        HResult result = kHResultOK;
        // The result is dropped: a failure looks like an item without conflicts.
        return m_manager.ReadConflicts(&m_identity, &result);
    }

private:
    const InterfaceRef<IpcItemExpert> m_expert;
};

class CPocoRootItem final : public CPocoItem {  // stands for the whole tree, even before that is built
public:
    using CPocoItem::CPocoItem;
    const ItemIdentifier& GetID() const override { return Top().GetID(); }
    std::string GetName() const override { return Top().GetName(); }
    uint64_t GetIcon() const override { return Top().GetIcon(); }
    uint32_t GetState() const override { return Top().GetState(); }
    std::vector<CPocoConflict*> GetConflicts() override { return Top().GetConflicts(); }
    CPocoItem* GetParent() const override { return Top().GetParent(); }
    const std::vector<CPocoItem*>& GetChildren() const override { return Top().GetChildren(); }

private:
    // The first call builds the tree through GetTopItem, so even a plain getter of the root may
    // call into the experts. The pointer is not null, since GetTopItem makes an "Error" item when
    // it can't build.
    CPocoItem& Top() const { return *m_manager.GetTopItem(); }
};

// Running a copy.

CPocoManager::CPocoManager(CopyFramework framework, IUnknown* project, IpzOrvel4* orvel, CopyExperts experts,
                           IUnknown* context, IUnknown* destination)
    : m_framework(std::move(framework)),
      m_project(QueryFor<IqxProjectItem>(project, kIqxProjectItemId)),
      m_orvel(InterfaceRef<IpzOrvel4>::Share(orvel)),
      m_experts(std::move(experts)),
      m_context(InterfaceRef<IUnknown>::Share(context)),
      m_destination(InterfaceRef<IUnknown>::Share(destination)) {
    // An object that doesn't offer the item face may still offer the project face.
    if (!m_project) m_project.Reset(QueryFor<IqxProject>(project, kIqxProjectId));
}
CPocoManager::~CPocoManager() {
    Finish(false);
}

HResult CPocoManager::Begin(CPocoItem** root) {
    *root = nullptr;
    HResult result = m_framework.manager->CreateCopier(m_context.Get(), 0, 0, 0, m_copier.Var());
    // Success without a copier is treated as a failure. If setting the destination fails below,
    // the copier stays in m_copier and the destructor still ends it.
    if (result < 0 || !m_copier) return result < 0 ? result : kHResultFail;
    result = m_destination ? m_copier->SetDestination(m_destination.Get()) : m_copier->SetDestinationName(L"", 0);
    if (result >= 0) *root = NewItem<CPocoRootItem>();
    return result;
}

HResult CPocoManager::Finish(bool isAborted) {
    // The flag is set before anything else, so a second call, or one made by an observer while End
    // runs, returns at once. It gets kHResultOK whatever the first call returned.
    if (std::exchange(m_isFinished, true)) return kHResultOK;
    m_operation.Reset();
    if (!m_copier) return kHResultOK;
    // Abort doesn't replace End, which is called in both cases.
    if (isAborted) m_copier->Abort();
    return m_copier->End();
}

HResult CPocoManager::ConvertIcon(uint64_t icon, ImageData* out) const {
    const InterfaceRef services(QueryFor<IpzServiceProvider>(m_orvel.Get(), kIpzServiceProviderId));
    void* found = nullptr;
    if (!services || services->QueryService(kIqxIconToImageConverterId, kIqxIconToImageConverterId, &found) || !found)
        return kHResultFail;
    // The converter takes 32 bits, so the upper half of the icon is dropped: 0x100000005 arrives
    // as 5.
    return InterfaceRef(static_cast<IqxIconToImageConverter*>(found))
        ->ConvertIconToImage(static_cast<int32_t>(icon), out);
}

static IEnumZDIM* ListOf(const std::vector<CPocoItem*>& items) {
    std::vector<ItemIdentifier> identities;
    for (const CPocoItem* const item : items) identities.push_back(item->GetID());
    return NewItemEnumerator(std::move(identities));
}
// Replaces a running operation by a new one for these items. It fails before Begin and after
// Finish. The operation gets the address of m_observer, which is a member, so the manager has to
// stay where it is.
HResult CPocoManager::StartCopy(const std::vector<CPocoItem*>& items, uint32_t* steps) {
    if (!m_copier || m_isFinished) return kHResultFail;
    m_operation.Reset();
    // Held in a local variable first: an observer may call Finish during StartCopy, and storing
    // the operation directly would leave one behind after the copy has ended.
    InterfaceRef<IpcCopyOperation> operation;
    const HResult result =
        m_copier->StartCopy(InterfaceRef(ListOf(items)).Get(), 0, &m_observer, QXGuidNull(), operation.Var());
    if (m_isFinished) return kHResultFail;  // finished by an observer during the call
    m_operation = std::move(operation);
    if (result >= 0 && m_operation && steps) m_operation->GetStepCount(steps);
    return result;
}
// Any result but zero from the operation, errors included, becomes kHResultNothing. With
// kHResultOK *out can still be null, when the current item isn't in the tree.
HResult CPocoManager::GetCurrentItem(CPocoItem** out) {
    *out = nullptr;
    if (!m_operation) return kHResultFail;
    InterfaceRef<IUnknown> source, destination;
    ItemIdentifier identity;
    if (m_operation->GetCurrent(source.Var(), &identity, destination.Var())) return kHResultNothing;
    *out = FindItem(identity);
    return kHResultOK;
}
// Polls the operation once and hands over the messages that the observer has collected. They are
// delivered even when the poll fails; the operation is then dropped, so the next call returns
// kHResultFail.
HResult CPocoManager::TakeReport(std::vector<CopyReportEntry>* out) {
    out->clear();
    // Kept, since a step may end the copy.
    const auto operation = InterfaceRef<IpcCopyOperation>::Share(m_operation.Get());
    if (!operation) return kHResultFail;
    InterfaceRef<IUnknown> source, destination;
    ItemIdentifier identity;
    wchar_t* text = nullptr;
    const HResult result = operation->Poll(source.Var(), &identity, destination.Var(), &text);
    WideStrFree(text);
    if (result < 0) m_operation.Reset();
    // As *out was cleared above, the swap also leaves the observer with an empty list, and no
    // message is reported twice.
    out->swap(m_observer.messages);
    return result;
}

// The infos are read once and kept. The first expert without an info ends the reading, yet the
// result is kHResultOK with those read so far.
HResult CPocoManager::GetExperts(std::vector<CPocoExpert*>* out) {
    if (m_expertInfos.empty())
        for (const CopyExpert& expert : *m_experts) {
            InterfaceRef<IpcExpertInfo> info;
            if (m_framework.manager->GetExpertInfo(expert.kind, info.Var()) < 0) break;
            m_expertInfos.push_back(std::make_unique<CPocoExpert>(*this, expert, std::move(info)));
        }
    out->clear();
    for (const auto& one : m_expertInfos) out->push_back(one.get());
    return kHResultOK;
}

// A null item asks for the conflicts of the whole copy. Each call wraps the conflicts anew and
// keeps the wrappers in m_allConflicts, so pointers from earlier calls stay valid. At the end of
// the list *result may be positive, so callers should test for a negative value.
std::vector<CPocoConflict*> CPocoManager::ReadConflicts(const CZDIM* item, HResult* result) {
    std::vector<CPocoConflict*> found;
    InterfaceRef<IpcEnumConflict> list;
    *result = m_copier ? m_copier->EnumConflicts(item, list.Var()) : kHResultOK;
    if (*result < 0 || !list) return found;
    list->Reset();
    for (;;) {
        InterfaceRef<IpcConflict> conflict;
        uint32_t fetched = 0;
        *result = list->Next(1, conflict.Var(), &fetched);
        if (*result || !conflict) return found;
        m_allConflicts.push_back(std::make_unique<CPocoConflict>(*this, std::move(conflict)));
        found.push_back(m_allConflicts.back().get());
    }
}
HResult CPocoManager::GetConflicts(std::vector<CPocoConflict*>* out) {
    HResult result = kHResultOK;
    // An empty list isn't remembered, so the copier is asked again until there are conflicts;
    // after that the same list is returned.
    if (m_conflicts.empty()) m_conflicts = ReadConflicts(nullptr, &result);
    if (m_copier) *out = m_conflicts;
    return result;
}

// Building the tree.

template <class Item, class... Arguments>
Item* CPocoManager::NewItem(Arguments&&... arguments) {
    auto made = std::make_unique<Item>(*this, std::forward<Arguments>(arguments)...);
    Item* const item = made.get();
    // The vector holds pointers to the items, so the items don't move when it grows. The links
    // between items and the entries of m_items depend on this.
    m_allItems.push_back(std::move(made));
    return item;
}

CPocoItem* CPocoManager::GetTopItem() {
    if (m_top) return m_top;
    std::vector<QXGuidType> kinds;
    for (const CopyExpert& expert : *m_experts) kinds.push_back(expert.kind);
    m_top = BuildTreeOf(kinds);
    if (!m_top) m_top = NewItem<CPocoProjectItem>(ItemIdentifier(), "Error", 0);
    return m_top;
}
CPocoItem* CPocoManager::FindItem(const CZDIM& identity) {
    // The trees of single experts don't contain all items.
    if (!m_top && !std::exchange(m_isSearched, true)) GetTopItem();
    const auto found = m_items.find(ItemIdentifier(identity));
    return found == m_items.end() ? nullptr : found->second;
}

namespace {
// Collects tops in the order they are found. An item can be reported several times, by later
// passes for instance, but is listed once.
struct Tops {
    std::vector<CPocoItem*>& list;
    std::unordered_set<const CPocoItem*> known;
    void Add(CPocoItem* item) {
        if (known.insert(item).second) list.push_back(item);
    }
};
bool IsTopOfTops(const CPocoItem& item) {  // true for an item that only holds several tops together
    return QXGuidEqual(item.GetID().id, *QXGuidNull());
}
// Also true when both are the same item, which catches an item that names itself as its parent.
bool IsWithin(const CPocoItem* item, const CPocoItem* above) {
    while (item && item != above) item = item->GetParent();
    return item;
}
}  // namespace

// Builds the tree of the items that the experts copy, each below the parent that its expert names. Parents that aren't
// copied themselves are taken from the project, with everything above them.
CPocoItem* CPocoManager::BuildTreeOf(const std::vector<QXGuidType>& experts) {
    InterfaceRef<IEnumZDIM> items;
    uint32_t value = 0;
    if (!m_copier ||
        m_copier->EnumItems(experts.data(), static_cast<uint32_t>(experts.size()), items.Var(), &value) < 0 || !items)
        return nullptr;
    std::vector<CPocoItem*> found, copied;
    Tops tops{found, {}};
    uint32_t fetched = 0;
    for (ItemIdentifier identity; !items->Next(1, &identity, &fetched);) {
        // Another tree has already made this item. It is used again, with its links, so that one
        // identity has one object in all trees.
        if (const auto known = m_items.find(identity); known != m_items.end()) {
            copied.push_back(known->second);
            if (!m_parents.contains(known->second->m_identity)) tops.Add(known->second);
            continue;
        }
        InterfaceRef<IpcItemExpert> expert;
        // An error ends the reading but not the build: the items read so far still become a tree.
        if (m_copier->GetItemExpert(&identity, expert.Var()) < 0) break;
        // The second reference is needed because the first one moves into the item.
        const auto asked = InterfaceRef<IpcItemExpert>::Share(expert.Get());
        CPocoItem* const item = NewItem<CPocoExpertItem>(identity, std::move(expert));
        m_items.emplace(identity, item);
        copied.push_back(item);
        ItemIdentifier parent;
        const HResult result = asked ? asked->GetParent(&parent) : kHResultOK;
        if (QXGuidEqual(parent.id, *QXGuidNull()))
            tops.Add(item);
        else
            m_parents.insert_or_assign(identity, parent);
        if (result < 0) break;
    }
    // Parents are looked up by GUID: experts may know nothing else of them.
    for (std::map<ItemIdentifier, CPocoItem*, LessID> made;; made.clear()) {
        for (const auto& [identity, item] : m_items) {
            const auto above = m_parents.find(identity);
            if (above == m_parents.end() || item->m_parent) continue;
            const ItemIdentifier wanted = above->second;
            const auto known = m_items.find(wanted);
            CPocoItem* parent = known == m_items.end() ? nullptr : known->second;
            if (const auto fresh = made.find(wanted); !parent && fresh != made.end()) parent = fresh->second;
            if (!parent) {
                ItemIdentifier next;
                parent = made[wanted] = NewReceiver(wanted, &next);
                if (QXGuidEqual(next.id, *QXGuidNull()))
                    tops.Add(parent);
                else
                    m_parents.insert_or_assign(wanted, next);
            }
            // Linking here would close a ring, and walks up or down the tree would not end. If A
            // and B name each other and A was linked below B first, B stays unlinked and becomes a
            // top.
            if (IsWithin(parent, item)) {  // each claims to be the other's parent
                tops.Add(item);
                continue;
            }
            parent->m_children.push_back(item);
            item->m_parent = parent;
        }
        if (made.empty()) break;
        m_items.insert(made.begin(), made.end());
    }
    for (CPocoItem* item : copied) {  // another tree may already have items above this one
        while (item->m_parent && !IsTopOfTops(*item->m_parent)) item = item->m_parent;
        tops.Add(item);
    }
    if (found.empty()) return nullptr;
    CPocoItem* top = found.front();
    // A single top is returned as it is; several need a common item above them.
    if (found.size() > 1) {
        top = NewItem<CPocoProjectItem>(ItemIdentifier(), "Project", 0);
        for (CPocoItem* const item : found) item->m_parent = top;
        top->m_children = std::move(found);
    }
    SortTree(*top);
    return top;
}

// Makes an item for a parent that isn't copied. *next: its own parent; all zero when it has none.
CPocoItem* CPocoManager::NewReceiver(const CZDIM& identity, CZDIM* next) {
    InterfaceRef<IqxProjectItem> object, above;
    if (m_project) m_project->FindItemByGUID(identity.id, object.Var());
    // A parent that the project can't find gets the name of the project itself, and its own parent
    // is the one above the project.
    if (!object) object = InterfaceRef<IqxProjectItem>::Share(m_project.Get());
    InterfaceRef<IUnknown> bound;
    uint64_t icon = 0;
    if (m_orvel && m_orvel->BindToItem(&identity, bound.Var()) >= 0)
        if (const InterfaceRef face(QueryFor<IpzItemUI>(bound.Get(), kIpzItemUIId)); face) face->GetIcon(0, &icon);
    wchar_t* name = nullptr;
    if (object) object->GetName(&name);
    if (object && object->GetParent(above.Var()) >= 0 && above) above->GetIM(next);
    return NewItem<CPocoProjectItem>(identity, TakeWideStr(name), icon);
}

// Sorts the children of each item, from the top down. Where the copier gives no info for an item,
// its children keep the order in which they were linked.
void CPocoManager::SortTree(CPocoItem& item) {
    InterfaceRef<IpcExpertInfo> info;
    if (item.m_children.size() > 1 && m_copier->GetItemInfo(&item.m_identity, info.Var()) == kHResultOK && info) {
        QXGuidType kind = {};
        InterfaceRef<IqxProjectCompareName> comparer;
        // The expert that copies the parent decides the order of the children, if it can compare
        // names. The first expert of that kind with the face is used.
        if (info->GetExpertKind(&kind) >= 0)
            for (const CopyExpert& expert : *m_experts)
                if (!comparer && QXGuidEqual(expert.kind, kind))
                    comparer.Reset(QueryFor<IqxProjectCompareName>(expert.object.Get(), kIqxProjectCompareNameId));
        // Names are read once before the sort, since GetName may ask an expert each time and a
        // sort compares a name many times.
        std::vector<std::pair<zd::pemso::WideString, CPocoItem*>> named;
        for (CPocoItem* const child : item.m_children) {
            WideStrHolder name;
            name.Attach(NewWideStr(child->GetName()), true);
            named.emplace_back(name.ToString(), child);
        }
        // A stable sort ends even when an expert's comparisons contradict each other.
        std::stable_sort(named.begin(), named.end(), [&](const auto& a, const auto& b) {
            int32_t order = 0;
            if (!comparer) return a.first < b.first;  // the case of letters doesn't matter
            // A failed comparison counts as "not before", which leaves the two in their present
            // order.
            return comparer->CompareNames(a.first.CStr(), b.first.CStr(), &order) >= 0 && order < 0;
        });
        std::ranges::transform(named, item.m_children.begin(), [](const auto& one) { return one.second; });
    }
    for (CPocoItem* const child : item.m_children) SortTree(*child);
}

// Conflicts.

CPocoConflict::CPocoConflict(CPocoManager& manager, InterfaceRef<IpcConflict> conflict)
    : m_manager(manager), m_conflict(std::move(conflict)) {}

// This function and the two after it return an empty reference when the conflict lacks the face.
// Callers test for that to learn what the conflict can do.
static InterfaceRef<IpcConflictChoice> ChoicesOf(IpcConflict* conflict) {
    return InterfaceRef(QueryFor<IpcConflictChoice>(conflict, kIpcConflictChoiceId));
}
static InterfaceRef<IqxConflictBrowseFileSystem> PathOf(IpcConflict* conflict) {
    return InterfaceRef(QueryFor<IqxConflictBrowseFileSystem>(conflict, kIqxConflictBrowseFileSystemId));
}
static InterfaceRef<IqxProjectConflictRequiresRefresh> RefreshOf(IpcConflict* conflict) {
    return InterfaceRef(QueryFor<IqxProjectConflictRequiresRefresh>(conflict, kIqxProjectConflictRequiresRefreshId));
}

CPocoItem* CPocoConflict::GetItem() const {
    ItemIdentifier identity;
    return m_conflict->GetItem(&identity, 0) < 0 ? nullptr : m_manager.FindItem(identity);
}
uint32_t CPocoConflict::GetCode() const {
    uint32_t code = 0;
    m_conflict->GetCode(&code);
    return code;
}
CPocoConflict::Kind CPocoConflict::GetKind() const {
    // The path is tested first, so a conflict with both faces is kHasPath.
    return PathOf(m_conflict.Get()) ? kHasPath : ChoicesOf(m_conflict.Get()) ? kHasChoices : kShown;
}
bool CPocoConflict::TestState() const {
    // Zero is the code for "yes", hence the negation. Errors and positive codes both give false.
    return !m_conflict->TestState();
}
std::string CPocoConflict::GetText() const {
    wchar_t* text = nullptr;
    m_conflict->GetText(&text);
    return TakeWideStr(text);
}
uint64_t CPocoConflict::GetIcon() const {
    uint64_t icon = 0;
    m_conflict->GetIcon(&icon);
    return icon;
}
bool CPocoConflict::HasChoices() const {
    int32_t count = 0;
    const InterfaceRef face = ChoicesOf(m_conflict.Get());
    return face && face->GetCount(&count) >= 0 && count > 0;
}
// Filled at the first call that finds choices, then kept, so pointers from GetSelectedChoice stay
// valid.
const std::vector<std::unique_ptr<CPocoConflictChoice>>& CPocoConflict::GetChoices() {
    int32_t count = 0;
    const InterfaceRef face = ChoicesOf(m_conflict.Get());
    if (!face || !m_choices.empty() || face->GetCount(&count) < 0) return m_choices;
    for (int32_t i = 0; i < count; i++) {
        ItemIdentifier ignored;
        wchar_t* name = nullptr;
        uint64_t icon = 0;
        uint32_t value = 0;
        // A choice that can't be read is still added, with an empty name. Position and index must
        // agree, because GetSelectedChoice uses the index to look into m_choices.
        if (face->GetChoice(i, &ignored, &name, &icon, &value) < 0) name = nullptr;
        m_choices.emplace_back(new CPocoConflictChoice{i, GetItem(), TakeWideStr(name), icon});
    }
    return m_choices;
}
const CPocoConflictChoice* CPocoConflict::GetSelectedChoice() {
    const InterfaceRef face = ChoicesOf(m_conflict.Get());
    // GetChoices is called for its effect too: it fills m_choices, which is read below.
    if (!face || GetChoices().empty()) return nullptr;
    ItemIdentifier ignored;
    wchar_t* name = nullptr;
    uint64_t icon = 0;
    uint32_t value = 0;
    int32_t index = -1;
    const HResult result = face->GetSelected(&index, &ignored, &name, &icon, &value);
    WideStrFree(name);
    // The index starts at -1 and comes from the conflict's object, so it is checked against the
    // list before use.
    const bool isOne = result >= 0 && index >= 0 && static_cast<size_t>(index) < m_choices.size();
    return isOne ? m_choices[index].get() : nullptr;
}
void CPocoConflict::ApplyChoice(const CPocoConflictChoice& choice) {
    const InterfaceRef face = ChoicesOf(m_conflict.Get());
    // Select is given the item and the name, not the index, so a choice whose item isn't in the
    // tree can't be applied and nothing happens.
    if (!face || !choice.item) return;
    WideStrHolder name;
    name.Attach(NewWideStr(choice.name), true);
    const ItemIdentifier item = choice.item->GetID();
    face->Select(&item, name.Get());
}
std::vector<std::string> CPocoConflict::GetBrowsePaths() const {
    uint32_t count = 0;
    wchar_t** paths = nullptr;
    const InterfaceRef face = PathOf(m_conflict.Get());
    if (!face || face->GetPaths(&count, &paths) < 0) return {};
    return TakeTexts(paths, count);
}
std::string CPocoConflict::GetBrowsePath() const {
    wchar_t* path = nullptr;
    const InterfaceRef face = PathOf(m_conflict.Get());
    if (face) face->GetPath(&path);
    return TakeWideStr(path);
}
void CPocoConflict::SetBrowsePath(const std::string& path) {
    WideStrHolder text;
    text.Attach(NewWideStr(path), true);
    if (const InterfaceRef face = PathOf(m_conflict.Get()); face) face->SetPath(text.Get());
}
bool CPocoConflict::RequiresRefresh() const {
    const InterfaceRef face = RefreshOf(m_conflict.Get());
    // As in TestState, zero means "yes". A conflict without the face needs no refresh.
    return face && !face->RequiresRefresh();
}
void CPocoConflict::Refresh() {
    const InterfaceRef face = RefreshOf(m_conflict.Get());
    if (face && !face->RequiresRefresh()) face->Refresh();
}

std::string CPocoExpert::GetName() const {
    wchar_t* name = nullptr;
    return !m_info || m_info->GetName(&name, nullptr) < 0 ? std::string() : TakeWideStr(name);
}
uint64_t CPocoExpert::GetIcon() const {
    uint64_t icon = 0;
    if (m_info) m_info->GetIcon(&icon, nullptr);
    return icon;
}
CPocoItem* CPocoExpert::GetTree() {
    // Builds a tree of this expert's items alone, using items that other trees already have. A
    // null result isn't kept, so the next call tries again, for example once Begin has made the
    // copier.
    if (!m_tree) m_tree = m_manager.BuildTreeOf({m_kind});
    return m_tree;
}
