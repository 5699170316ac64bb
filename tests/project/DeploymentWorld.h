// An installed engine with small libraries in the place of the closed ones that deploy: what they are told to copy is
// written down, and conflicts are those that a test sets.
//
//     DeploymentWorld world(folder);
//     world.onItem = [&](IqxProjectItem& item) { ... };
#pragma once
#include <dlfcn.h>
#include <gtest/gtest.h>

#include <filesystem>
#include <functional>

#include "TempFolder.h"

#include "mgcore/MGAppInterface.h"
#include "project/CopyModel.h"
#include "project/DependencyManager.h"
#include "project/DeploymentModel.h"
#include "project/ItemIdentifiers.h"
#include "project/ProjectItemWrapper.h"
#include "project/ProjectTexts.h"
#include "wuq_shared/InterfaceRef.h"

// The constructor builds the engine folder and points the hooks of a library at functions of this
// class. From then on the code under test drives the nested classes: Provider gives items and
// dependencies, Manager makes a Copier, and that makes Operations and ConflictLists. They read the
// public fields and write what happened back, all through s_world, so one world may exist at a
// time. Set the fields before the step that reads them.
class DeploymentWorld {
public:
    explicit DeploymentWorld(const TempFolder& folder) {
        namespace fs = std::filesystem;
        // The test binary's own folder serves as the build folder, so the working directory
        // doesn't matter.
        const fs::path build = fs::read_symlink("/proc/self/exe").parent_path(), engine(folder / "engine");
        const std::string hooks = build / "tests/deployhooks.so";
        // These exist before anything is linked, so that link skips "Framework" and "Providers"
        // instead of linking them whole. Otherwise the links made below would land in the build
        // folder itself.
        fs::create_directories(engine / "Framework/Providers");
        // Links one level and leaves names that exist alone, which is why it is called once per
        // folder.
        const auto link = [](const fs::path& from, const fs::path& to) {
            for (const auto& one : fs::directory_iterator(from))
                if (!fs::exists(to / one.path().filename())) fs::create_symlink(one.path(), to / one.path().filename());
        };
        link(build / "standins", engine);
        link(build / "standins/Framework", engine / "Framework");
        link(build / "standins/Framework/Providers", engine / "Framework/Providers");
        // One library stands under three names. create_symlink throws if a name is taken, so the
        // linked folders must not contain these.
        for (const char* name : {"Framework/libqxpc.so", "Framework/Providers/deploys.pzx", "libzddp_host_end.so"})
            fs::create_symlink(hooks, engine / name);
        MGSetAppPath((engine / "qxrt").c_str());
        // The loader recognises a library by its file, not its path, so this handle and a load
        // through one of the links share the same hook variables.
        m_hooks = dlopen(hooks.c_str(), RTLD_NOW);
        EXPECT_TRUE(m_hooks) << dlerror();
        // Set before the hooks, since their functions capture nothing and reach the world through
        // this pointer.
        s_world = this;
        // The plus turns the lambda into a function pointer, from which Hook can deduce its
        // template argument; a bare lambda would not match.
        Hook(
            "provideProvider", +[](void** out) -> HResult { return s_world->ProvideProvider(out); });
        // The cast to the interface comes before the conversion to void*, as the receiver will
        // read the address as that interface.
        Hook(
            "createExpertManager", +[](IUnknown* const*, uint32_t, void** out) -> HResult {
                *out = static_cast<IpcExpertManager*>(NewComObject<Manager>());
                return kHResultOK;
            });
        Hook(
            "createEndPoint", +[](const wchar_t* address, void** out) -> HResult {
                *out = static_cast<IqxAssemblyHostEndPoint*>(NewComObject<EndPoint>());
                s_world->log += "connect " + Utf8FromWide(address) + "; ";
                return kHResultOK;
            });
    }
    // Clears the hooks before the world goes. dlclose gives up just this handle, and if the
    // library is still loaded through another, its pointers would otherwise lead back to a world
    // that is gone.
    ~DeploymentWorld() {
        // The empty lambda merely satisfies the template; the flag makes Hook write null.
        for (const char* name : {"provideProvider", "createExpertManager", "createEndPoint"})
            Hook(
                name, +[] {}, true);
        dlclose(m_hooks);
        s_world = nullptr;
    }
    // A copy would close the same handle twice, and s_world could point to just one of the two.
    DeploymentWorld(const DeploymentWorld&) = delete;
    DeploymentWorld& operator=(const DeploymentWorld&) = delete;

    // The state behind a ConflictObject, which looks it up by index at each call. A test may
    // therefore change it midway, and sees here what was selected or refreshed.
    struct Conflict {
        bool mayStay = true;
        // With 2, RequiresRefresh returns 0 until Refresh has been called twice, then 1.
        int32_t refreshes = 0;  // how often it asks for one
        std::vector<std::string> choices = {};
        // Index into choices; Select overwrites it.
        int32_t chosen = 0;
    };
    // Must not shrink while conflict objects are in use, since they hold indexes into it.
    std::vector<Conflict> conflicts;
    // Its result becomes that of Poll; a negative one is also told to the observer as an error.
    std::function<HResult(IqxProjectItem&)> onItem;  // when it is deployed
    // Runs inside the provider's Initialize, when Find already works.
    std::function<void(IUnknown* orvel)> onProvider;
    // Calls in the order they came, each ended by a semicolon and a space, such as "ask; refresh;
    // ".
    std::string log;
    // Used by a Copier whose context is no IqxProjectDeployContext.
    std::vector<ItemIdentifier> assemblyItems;  // what there is to copy of assemblies
    std::vector<std::string> deviceItems;
    // Changes what EnumItems gives, not what can be copied: StartCopy still picks from the
    // copier's own items.
    std::vector<ItemIdentifier> listedItems;  // what the copier lists, in the place of all
    // Compared by name; GetParent then succeeds without writing a parent.
    std::string topItem;                      // its expert knows nothing above it
    uint32_t hostSteps = 1;
    // Handed out as the status of each step, apart from the result of the call itself.
    HResult hostStatus = kHResultOK;

    // Gives an empty string for a null item or if GetName returns anything but 0.
    static std::string NameOf(IqxProjectItem* item) {
        wchar_t* name = nullptr;
        return item && !item->GetName(&name) ? TakeWideStr(name) : std::string();
    }
    // Looks up by the GUID alone and ignores the type. It needs the pointer that Initialize
    // stored, so it works between the provider's Initialize and Terminate. The result is empty if
    // the site or the item isn't found.
    InterfaceRef<IqxProjectItem> Find(const CZDIM& identity) const {
        InterfaceRef<IqxProjectItem> item;
        void* found = nullptr;
        const InterfaceRef services(QueryFor<IpzServiceProvider>(m_orvel, kIpzServiceProviderId));
        if (services && !services->QueryService(kIqxProjectSiteId, kIqxProjectSiteId, &found))
            InterfaceRef(static_cast<IqxProjectSite*>(found))->GetProjectItem(identity.id, item.Var());
        return item;
    }

private:
    // dlsym gives the address of a pointer variable in the library, and the function is written
    // into it. The name must be exported there, as the address is used at once.
    template <class Function>
    void Hook(const char* name, Function* function, bool isRemoved = false) {
        *static_cast<void**>(dlsym(m_hooks, name)) = isRemoved ? nullptr : reinterpret_cast<void*>(function);
    }

    // A provider of one expert, which is asked for devices as well.
    class Provider : public IpzProvider5,
                     public IqxProjectProviderEnvironmentSupport,
                     public IqxDeploymentExpertFactory,
                     public IqxAssemblyUndeploymentFactory,
                     public IqxProjectDeviceDeployment,
                     public IqxDependencyProvider {
    public:
        virtual ~Provider() = default;
        static const InterfaceMapEntry* GetInterfaceMap() {
            using Self = Provider;
            // The two older provider ids are answered with the IpzProvider5 face too. The last
            // entry ends the list.
            static const InterfaceMapEntry map[] = {
                FaceOf<Self, IpzProvider5>(kIpzProviderId),
                FaceOf<Self, IpzProvider5>(kIpzProvider2Id),
                FaceOf<Self, IqxProjectProviderEnvironmentSupport>(kIqxProjectProviderEnvironmentSupportId),
                FaceOf<Self, IqxDeploymentExpertFactory>(kIqxDeploymentExpertFactoryId),
                FaceOf<Self, IqxAssemblyUndeploymentFactory>(kIqxAssemblyUndeploymentFactoryId),
                FaceOf<Self, IqxProjectDeviceDeployment>(kIqxProjectDeviceDeploymentId),
                FaceOf<Self, IqxDependencyProvider>(kIqxDependencyProviderId),
                kNoMoreFaces};
            return map;
        }
        HResult Initialize(IUnknown* orvel, uint64_t, IUnknown*) override {
            s_world->m_orvel = orvel;
            // Comes after m_orvel is stored, so that the callback can call Find.
            if (s_world->onProvider) s_world->onProvider(orvel);
            return kHResultOK;
        }
        HResult Terminate() override {
            // The provider may be terminated after the world is gone, hence the test.
            if (s_world) s_world->m_orvel = nullptr;
            return kHResultOK;
        }
        HResult GetTypeList(QXGuidType** out, uint32_t* count) override {
            *out = static_cast<QXGuidType*>(std::malloc(sizeof(QXGuidType)));
            **out = kItemTypeFolder;
            *count = 1;
            return kHResultOK;
        }
        HResult GetProviderInfo(ProviderInfo* info) override {
            *info = {};
            info->kind = 6;
            info->id = kDeviceProvider;
            return kHResultOK;
        }
        HResult SupportsEnvironment(uint32_t) override { return kHResultOK; }
        // Gives two parallel arrays of one entry, allocated with malloc for the caller. The
        // provider is its own expert; the cast picks one of its six bases, since a direct
        // conversion to IUnknown would be ambiguous.
        HResult GetExperts(uint32_t* count, QXGuidType** kinds, IUnknown*** experts) override {
            *kinds = static_cast<QXGuidType*>(std::malloc(sizeof(QXGuidType)));
            **kinds = kItemTypeVariable;
            *experts = static_cast<IUnknown**>(std::malloc(sizeof(IUnknown*)));
            **experts = static_cast<IpzProvider5*>(this);
            // The pointer in the array counts as a reference of its own.
            AddRef();
            *count = 1;
            return kHResultOK;
        }
        HResult GetUndeploymentExperts(uint32_t* count, QXGuidType** kinds, IUnknown*** experts) override {
            return GetExperts(count, kinds, experts);
        }
        HResult DeployItems(uint32_t count, const CZDIM* items) override {
            // An item that can't be found is recorded as an empty name, so the count still
            // matches.
            for (uint32_t i = 0; i < count; i++) s_world->deviceItems.push_back(NameOf(s_world->Find(items[i]).Get()));
            return kHResultOK;
        }
        // Folders need what is in them.
        HResult GetDependencies(const CZDIM* item, uint32_t* count, IqxDependencyItem*** out) override {
            s_world->log += "ask; ";
            const InterfaceRef folder = s_world->Find(*item);
            InterfaceRef<IqxEnumProjectItem> children;
            // Gives direct children; what lies in a subfolder takes another call for that
            // subfolder.
            folder->EnumChildren(children.Var());
            std::vector<IqxDependencyItem*> found;
            for (InterfaceRef<IqxProjectItem> child; !children->Next(1, child.Var(), nullptr); child.Reset())
                NewDependencyItem(child.Get(), 0, &found.emplace_back());
            *count = static_cast<uint32_t>(found.size());
            *out = static_cast<IqxDependencyItem**>(std::malloc((found.size() + 1) * sizeof(IqxDependencyItem*)));
            // The block has room for one pointer more than there are children, so an empty folder
            // yields a count of 0 with a block that isn't a zero-size allocation.
            std::copy(found.begin(), found.end(), *out);
            return kHResultOK;
        }
        // Each base brings its own set of these three, so a plain AddRef() as in GetExperts would
        // be ambiguous without declaring them here. They stay pure, to be implemented by the class
        // that NewComObject makes.
        HResult QueryInterface(const InterfaceId& id, void** out) override = 0;
        uint32_t AddRef() override = 0;
        uint32_t Release() override = 0;
    };
    HResult ProvideProvider(void** out) {
        *out = static_cast<IpzProvider5*>(NewComObject<Provider>());
        return kHResultOK;
    }

    // A made-up id for interfaces that are handed out directly and not asked for by id.
    static constexpr InterfaceId kNone = MakeInterfaceId(1, 2, 3, 4);
    class Expert : public OneFace<IpcItemExpert, kNone> {
    public:
        explicit Expert(const CZDIM& item) : m_item(s_world->Find(item)) {}
        HResult GetState(uint32_t* out) override { return *out = 7, kHResultOK; }
        HResult GetName(wchar_t** out) override { return GiveWideStr(NameOf(m_item.Get()), out); }
        HResult GetIcon(uint64_t* out) override { return *out = 0, kHResultOK; }
        // Succeeds with out untouched if the item is unknown, is the top one or has no parent, so
        // the caller must have set out beforehand.
        HResult GetParent(CZDIM* out) override {
            InterfaceRef<IqxProjectItem> parent;
            if (!m_item || NameOf(m_item.Get()) == s_world->topItem || m_item->GetParent(parent.Var()))
                return kHResultOK;
            const HResult result = parent->GetIM(out);
            if (NameOf(m_item.Get()) == "b") out->type = {};  // the GUID is enough
            return result;
        }

    private:
        const InterfaceRef<IqxProjectItem> m_item;
    };

    // Several objects may stand for one conflict, as each enumeration makes new ones; they share
    // its state through the index.
    class ConflictObject : public IpcConflict, public IpcConflictChoice, public IqxProjectConflictRequiresRefresh {
    public:
        ConflictObject(size_t index, ItemIdentifier item) : m_index(index), m_item(std::move(item)) {}
        virtual ~ConflictObject() = default;
        static const InterfaceMapEntry* GetInterfaceMap() {
            using Self = ConflictObject;
            static const InterfaceMapEntry map[] = {
                FaceOf<Self, IpcConflict>(kNone), FaceOf<Self, IpcConflictChoice>(kIpcConflictChoiceId),
                FaceOf<Self, IqxProjectConflictRequiresRefresh>(kIqxProjectConflictRequiresRefreshId), kNoMoreFaces};
            return map;
        }
        HResult GetItem(CZDIM* out, uint32_t) override { return ItemIdentifier::Assign(out, m_item), kHResultOK; }
        HResult GetCode(uint32_t* out) override { return *out = 42, kHResultOK; }
        // Returns 0 if the conflict may stay and 1 if not; neither is a failure code.
        HResult TestState() override { return !Its().mayStay; }
        HResult GetText(wchar_t** out) override { return GiveWideStr("It is there already", out); }
        HResult GetIcon(uint64_t* out) override { return *out = 0, kHResultOK; }
        HResult GetCount(int32_t* out) override { return *out = int32_t(Its().choices.size()), kHResultOK; }
        HResult GetChoice(int32_t index, CZDIM*, wchar_t** name, uint64_t*, uint32_t*) override {
            return GiveWideStr(Its().choices[index], name);
        }
        HResult GetSelected(int32_t* index, CZDIM*, wchar_t**, uint64_t*, uint32_t*) override {
            return *index = Its().chosen, kHResultOK;
        }
        // Selects by name: with the choices "A" and "B", "B" sets chosen to 1. An unknown name
        // changes nothing, and of equal names the last wins.
        HResult Select(const CZDIM*, const wchar_t* name) override {
            for (size_t i = 0; i < Its().choices.size(); i++)
                if (Its().choices[i] == Utf8FromWide(name)) Its().chosen = int32_t(i);
            return kHResultOK;
        }
        HResult RequiresRefresh() override { return Its().refreshes <= 0; }
        HResult Refresh() override {
            s_world->log += "refresh; ";
            return Its().refreshes--, kHResultOK;
        }
        HResult QueryInterface(const InterfaceId& id, void** out) override = 0;
        uint32_t AddRef() override = 0;
        uint32_t Release() override = 0;

    private:
        Conflict& Its() const { return s_world->conflicts[m_index]; }
        const size_t m_index;
        const ItemIdentifier m_item;
    };
    class ConflictList : public OneFace<IpcEnumConflict, kNone> {
    public:
        explicit ConflictList(ItemIdentifier item) : m_item(std::move(item)) {}
        HResult Reset() override { return m_next = 0, kHResultOK; }
        // Hands out one conflict per call whatever count is asked for, and returns 1 at the end.
        HResult Next(uint32_t, IpcConflict** out, uint32_t*) override {
            if (m_next >= s_world->conflicts.size()) return 1;
            *out = NewComObject<ConflictObject>(m_next++, m_item);
            return kHResultOK;
        }

    private:
        const ItemIdentifier m_item;
        size_t m_next = 0;
    };

    class Operation : public OneFace<IpcCopyOperation, kNone> {
    public:
        Operation(std::vector<ItemIdentifier> items, IpcObserver* observer)
            : m_items(std::move(items)), m_observer(observer) {}
        HResult GetStepCount(uint32_t* out) override { return *out = uint32_t(m_items.size()), kHResultOK; }
        // Shows the item that the next Poll will copy, without moving on; 1 means that none is
        // left.
        HResult GetCurrent(IUnknown**, CZDIM* item, IUnknown**) override {
            if (m_next >= m_items.size()) return 1;
            return ItemIdentifier::Assign(item, m_items[m_next]), kHResultOK;
        }
        // Copies one item and moves on. Call it while GetCurrent still succeeds, since the index
        // isn't checked here. An item that can't be found skips onItem and counts as done.
        HResult Poll(IUnknown**, CZDIM*, IUnknown**, wchar_t**) override {
            const InterfaceRef item = s_world->Find(m_items[m_next++]);
            const HResult result = item && s_world->onItem ? s_world->onItem(*item.Get()) : kHResultOK;
            Tell(result < 0 ? "<err>no</err>" : "<std>yes</std>");
            return result;
        }

    private:
        void Tell(const std::string& text) {
            wchar_t* const wide = NewWideStr(text);
            // The string still belongs to this method after the call, so it is disposed of below.
            m_observer->AddMessage(wide);
            TakeWideStr(wide);
        }
        const std::vector<ItemIdentifier> m_items;
        // Held without a reference, so the observer must outlive the operation.
        IpcObserver* const m_observer;
        size_t m_next = 0;
    };

    class Info : public OneFace<IpcExpertInfo, kNone> {  // without an expert: by their names
    public:
        HResult GetExpertKind(QXGuidType*) override { return kHResultFail; }
        HResult GetName(wchar_t** out, void*) override { return GiveWideStr("Files", out); }
        HResult GetIcon(uint64_t*, void*) override { return kHResultFail; }
    };
    class Copier : public OneFace<IpcCopier, kNone> {
    public:
        // The kind of context decides the items: a deploy context brings its own, and keeps them
        // even if there are none, while any other gets assemblyItems.
        explicit Copier(IUnknown* context) {
            const InterfaceRef its(QueryFor<IqxProjectDeployContext>(context, kIqxProjectDeployContextId));
            uint32_t count = 0;
            CZDIM* items = nullptr;
            if (its) its->GetItems(&count, &items);
            for (uint32_t i = 0; i < count; i++) m_items.emplace_back(items[i]);
            // The identifiers were built from the array before this; it is still null if GetItems
            // gave nothing.
            std::free(items);
            if (!its) m_items = s_world->assemblyItems;
        }
        HResult GetItemInfo(const CZDIM*, IpcExpertInfo** out) override {
            return *out = NewComObject<Info>(), kHResultOK;
        }
        HResult EnumItems(const QXGuidType*, uint32_t, IEnumZDIM** out, uint32_t*) override {
            *out = NewItemEnumerator(s_world->listedItems.empty() ? m_items : s_world->listedItems);
            return kHResultOK;
        }
        HResult GetItemExpert(const CZDIM* item, IpcItemExpert** out) override {
            return *out = NewComObject<Expert>(*item), kHResultOK;
        }
        HResult SetDestinationName(const wchar_t*, uint32_t) override { return kHResultOK; }
        HResult SetDestination(IUnknown*) override { return kHResultOK; }
        // The world's conflicts are listed whichever item is asked about, and are attached to the
        // copier's first item, or to an empty one.
        HResult EnumConflicts(const CZDIM*, IpcEnumConflict** out) override {
            return *out = NewComObject<ConflictList>(m_items.empty() ? ItemIdentifier() : m_items[0]), kHResultOK;
        }
        HResult CheckItems(IEnumZDIM*, uint32_t, uint32_t* out, const QXGuidType*) override {
            return *out = uint32_t(m_items.size()), kHResultOK;
        }
        // Takes the enumerator's order and matches by GUID. If the copier has a and b and is given
        // b and x, b alone is copied; an item given twice is copied twice.
        HResult StartCopy(IEnumZDIM* items, uint32_t, IpcObserver* observer, const QXGuidType*,
                          IpcCopyOperation** out) override {
            std::vector<ItemIdentifier> chosen;
            for (ItemIdentifier item; !items->Next(1, &item, nullptr);)
                for (const ItemIdentifier& one : m_items)
                    if (QXGuidEqual(one.id, item.id)) chosen.push_back(one);
            return *out = NewComObject<Operation>(std::move(chosen), observer), kHResultOK;
        }
        HResult Abort() override {
            s_world->log += "abort; ";
            return kHResultOK;
        }
        HResult End() override { return kHResultOK; }

    private:
        std::vector<ItemIdentifier> m_items;
    };
    class Manager : public OneFace<IpcExpertManager, kNone> {
    public:
        HResult GetExpertInfo(QXGuidType, IpcExpertInfo** out) override {
            return *out = NewComObject<Info>(), kHResultOK;
        }
        // The numbers are ignored; the context alone shapes the copier.
        HResult CreateCopier(IUnknown* context, uint64_t, uint64_t, uint64_t, IpcCopier** out) override {
            return *out = NewComObject<Copier>(context), kHResultOK;
        }
    };

    // Lock, step and unlock go to the shared log, so a test can check that the steps lie between
    // the locks.
    class EndPoint : public OneFace<IqxAssemblyHostEndPoint, kNone> {
    public:
        HResult Lock() override { return s_world->log += "lock; ", kHResultOK; }
        HResult Unlock() override { return s_world->log += "unlock; ", kHResultOK; }
        HResult GetStepCount(uint32_t* out) override { return *out = s_world->hostSteps, kHResultOK; }
        // Doesn't count the steps, so the caller has to stop by GetStepCount. A failing step shows
        // in status, while the returned result is about the message.
        HResult DoNextStep(HResult* status, wchar_t** message) override {
            s_world->log += "step; ";
            *status = s_world->hostStatus;
            return GiveWideStr("Level", message);
        }
    };

    // Inline, so that the header needs no source file to define it; null while no world exists.
    static inline DeploymentWorld* s_world = nullptr;
    void* m_hooks = nullptr;
    // Borrowed from Initialize without a reference and cleared by Terminate.
    IUnknown* m_orvel = nullptr;
};
