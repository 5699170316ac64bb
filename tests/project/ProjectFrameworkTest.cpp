// Projects with all that an installed engine has: its modules, contexts and settings.
#include <gtest/gtest.h>

#include <sys/stat.h>

#include <atomic>
#include <filesystem>
#include <fstream>
#include <future>
#include <set>
#include <thread>

#include "InstalledProject.h"
#include "context/CompNode.h"
#include "context/ContextParts.h"
#include "context/Contexts.h"
#include "context/QXTarget.h"
#include "editor/OpenInstrument.h"
#include "events/EventRecords.h"
#include "heapobjs/PropCall.h"
#include "libraries/ItemTypeNames.h"
#include "libraries/LibraryLoading.h"
#include "libraries/ProjectData.h"
#include "libraries/QXLibrary.h"
#include "linker/CloseOperation.h"
#include "linker/LinkIdentity.h"
#include "mgcore/StringUtils.h"
#include "mgcore/ThThread.h"
#include "project/ComObject.h"
#include "project/DiskFolders.h"
#include "project/FileMonitor.h"
#include "project/IconOverlays.h"
#include "project/ItemIdentifiers.h"
#include "project/Project.h"
#include "project/ProjectCfgAccess.h"
#include "project/ProjectContext.h"
#include "project/ProjectDataFace.h"
#include "project/ProjectItemProperties.h"
#include "project/ProjectItemPropertyBag.h"
#include "project/ProjectItemUI.h"
#include "project/ProjectItemUtils.h"
#include "project/ProjectModel.h"
#include "project/ProjectRefs.h"
#include "project/ProjectServerSite.h"
#include "project/ProjectTexts.h"
#include "project/ProjectUtils.h"
#include "qxrt/References.h"
#include "saveload/SavedVI.h"
#include "server/MethodCalls.h"
#include "server/ProjectRefs.h"
#include "tdcore/QXData.h"
#include "tdcore/QXDataPtr.h"
#include "tdcore/QxVariant.h"
#include "tdcore/SharedTDs.h"
#include "windows/EventQueue.h"
#include "windows/MainLoop.h"
#include "wuq_shared/String.h"

using zd::pemso::WideString;

namespace {

using ProjectFrameworkThreadTest = InstalledProjectTest;

// Shared tree for the tests below. URLs are counted from the project file as if it were a folder,
// so "../Main.vi" in Lab.qxproj leads to Main.vi beside it. Listing an item does not create its
// file; tests that need one on disk write it themselves.
constexpr char kItems[] = R"(<Item Name="My Computer" Type="My Computer">
    <Item Name="Parts" Type="Folder"><Item Name="Read.vi" Type="VI" URL="../Parts/Read.vi"/></Item>
    <Item Name="Main.vi" Type="VI" URL="../Main.vi"/>
    <Item Name="Dependencies" Type="Dependencies"/><Item Name="Build Specifications" Type="Build"/></Item>)";

// An item as modules see it.
template <class Face>
InterfaceRef<Face> FaceOf(CProjectItem* item, const InterfaceId& id) {
    // The wrapper is held just for the query and released on return, while the face that comes
    // back carries a reference of its own. A failed wrapper is reported here but does not stop the
    // caller, so callers can still check the face before using it.
    InterfaceRef<IqxProjectItem> wrapper;
    EXPECT_EQ(CProjectItem::GetWrapper(item, wrapper.Var()), 0);
    return InterfaceRef<Face>(QueryFor<Face>(wrapper.Get(), id));
}

// Checks what one VI item learns from its place in the tree: its type, its target, its path and
// the context it runs in. The target is found through the parent, as the VI itself names none.
TEST_F(ProjectFrameworkThreadTest, OpensAProjectFileWithTheEngineAlone) {
    CProject* const project = Open(kItems);
    ASSERT_TRUE(project);
    CProjectItem* const main = project->FindDescendantByName("Main.vi");
    ASSERT_TRUE(main);
    EXPECT_EQ(main->GetTypeName(), "VI");
    // The lookup ignores case: "vi" has to give the same type GUID as the "VI" in the file.
    EXPECT_TRUE(QXGuidEqual(GetItemTypeFromName("vi"), main->GetTypeGUID())) << "as others may write it";
    ASSERT_TRUE(main->GetTarget());
    EXPECT_EQ(main->GetTarget()->GetName(), "My Computer");
    EXPECT_EQ(main->GetResolvedPath().ToString(), folder / "Main.vi");
    ASSERT_TRUE(main->GetItemAppContext());
    EXPECT_TRUE(project->GetContext());
    // Hands the project over to its own lifetime. Nothing here closes it by hand; once posted work
    // is delivered after this call, it may close by itself, so its pointers must not be used past
    // that point.
    project->StartNormalLifetimeManagement();
}

// What a module's threads tell, and when the site itself goes on one of them.
struct Heard final : IqxProjectCallback {
    // Offers no other interface, so the site has to work with the callback pointer exactly as it
    // was given.
    HResult QueryInterface(const InterfaceId&, void**) override { return kHResultNoInterface; }
    // Counts from zero and deletes nothing, because the object lives on the test's stack. The
    // count is therefore just what the site still holds, and it must be back at zero at the end.
    uint32_t AddRef() override { return ++references; }
    uint32_t Release() override { return --references; }
    HResult Call(uint64_t value) override {
        // The string has no lock. That works because calls arrive while the test's own thread
        // delivers posted work, not on the thread that queued them.
        values += std::to_string(value) + " ";
        // The value 6 makes the callback give up the site in the middle of a delivery, so the site
        // must cope with going while it is still working through its queue.
        if (value == 6) site->Release();
        return kHResultOK;
    }
    // Stays null during the first half of the test, which is why 6 may be queued only after this
    // is set.
    CProjectServerSite* site = nullptr;
    // Atomic because a reference can be taken on the queueing thread and given back on the
    // delivering one.
    std::atomic<uint32_t> references = 0;
    std::string values;
};

// Queued values are kept until the main thread delivers them, in the order they came. Whatever is
// still waiting when the site goes is dropped, yet its reference to the callback must be given
// back.
TEST_F(ProjectFrameworkThreadTest, DeliversWhatOtherThreadsTell) {
    Heard heard;
    CProjectServerSite* const site = CProjectServerSite::New();
    // Runs the work on a second thread but waits for its end, so each step is complete before the
    // next one starts and the expected strings do not depend on timing.
    const auto elsewhere = [](auto work) { std::thread(work).join(); };
    elsewhere([&] {
        for (const uint64_t value : {1, 2, 3}) EXPECT_EQ(site->QueueNotification(&heard, value, 0), 0);
        // A third argument of 2 is refused, so 4 must not turn up in the values heard later. A
        // null item is refused as well, with another code.
        EXPECT_EQ(site->QueueNotification(&heard, 4, 2), kHResultBadArg);
        EXPECT_EQ(site->ItemChanged(nullptr), kHResultFail);
    });
    EXPECT_EQ(heard.values, "");
    DeliverWhatIsPosted();
    EXPECT_EQ(heard.values, "1 2 3 ");
    // Queued from the main thread this time, and still not called at once. The site is then
    // released before anything is delivered, so 5 is lost and the values stay "1 2 3 ".
    EXPECT_EQ(site->QueueNotification(&heard, 5, 0), 0);
    elsewhere([&] { site->Release(); });
    DeliverWhatIsPosted();
    EXPECT_EQ(heard.values, "1 2 3 ") << "the site has gone";
    heard.site = CProjectServerSite::New();
    // Both values wait in the queue when delivery starts. 6 is heard and releases the site from
    // inside the call, so 7 must be dropped and the text ends with "6 ".
    for (const uint64_t value : {6, 7}) EXPECT_EQ(heard.site->QueueNotification(&heard, value, 0), 0);
    DeliverWhatIsPosted();
    EXPECT_EQ(heard.values, "1 2 3 6 ");
    // Covers the dropped values 5 and 7 too: references taken for them have to be returned
    // although the callback was not called.
    EXPECT_EQ(heard.references, 0u);
}

TEST_F(ProjectFrameworkThreadTest, OffersServicesToModules) {
    CProject* const project = Open(kItems);
    ASSERT_TRUE(project);
    CProjectServerSite* const site = project->GetServerSite();
    void* found = nullptr;
    // The first id names the service and the second the interface wanted from it. Asking for a
    // service by an id that is only an interface gives 1, neither success nor a failure code.
    EXPECT_EQ(site->QueryService(kIqxProjectSite11Id, kIqxProjectSite11Id, &found), 1);
    ASSERT_EQ(site->QueryService(kIqxProjectSiteId, kIqxProjectSite11Id, &found), 0);
    const InterfaceRef services(static_cast<IqxProjectSite11*>(found));

    const std::wstring main = WideString((folder / "Main.vi").c_str()).CStr();
    // One path that no item has and the same item's path twice. Duplicates are answered
    // separately, so two records come back, for positions 1 and 2. Their sum of 3 checks both
    // without relying on their order.
    const wchar_t* const paths[] = {L"/nowhere", main.c_str(), main.c_str()};
    uint32_t count = 0;
    FoundItemRecord* records = nullptr;
    ASSERT_EQ(services->FindItemsByPath(paths, 3, &count, &records), 0);
    ASSERT_EQ(count, 2u);
    EXPECT_EQ(records[0].position + records[1].position, 3u);
    // Each record carries a reference to its item, and the array is a separate allocation. The
    // caller has to give back both, the references first, since they are read from the array.
    for (uint32_t i = 0; i < count; i++) records[i].item->Release();
    std::free(records);

    InterfaceRef<IqxContext> context;
    EXPECT_EQ(services->GetProjectContext(0, 0, context.Var()), 0);
    InterfaceRef<IqxVirtualInstrument> vi;
    // Main.vi is an item of the project, but no VI of that name has been loaded, so the answer is
    // 1 and not an error.
    EXPECT_EQ(services->GetVirtualInstrument(L"Main.vi", vi.Var()), 1);
    wchar_t* text = nullptr;
    ASSERT_EQ(services->GetResourceDirectory(&text), 0);
    EXPECT_TRUE(TakeWideStr(text).ends_with("standins"));
    CProjectItem* const item = project->FindDescendantByName("Main.vi");
    uint32_t refnum = 0;
    // A refnum leads back to its item until it is released; afterwards the same number leads to
    // null instead of to a stale item.
    EXPECT_EQ(services->GetItemRefnum(item->GetItemUI(), &refnum), 0);
    EXPECT_EQ(GetItemOfRefnum(refnum), item);
    EXPECT_EQ(services->ReleaseRefnum(refnum), 0);
    EXPECT_FALSE(GetItemOfRefnum(refnum));
    InterfaceRef<IqxProjectItem> wrapper;
    InterfaceRef<IqxProjectPropertyBag> bag;
    ASSERT_EQ(CProjectItem::GetWrapper(item, wrapper.Var()), 0);
    // The main thread is blocked in join meanwhile, so getting the property bag must not depend on
    // the main thread doing any work; otherwise the test would hang here.
    std::thread([&] { EXPECT_EQ(wrapper->GetPropertyBag(bag.Var()), 0); }).join();
    ASSERT_TRUE(bag);
    ASSERT_EQ(services->GetPropertyBagRefnum(bag.Get(), &refnum), 0);
    const Held<ProjRef> properties = ResolveProjRef(refnum);
    EXPECT_TRUE(properties && properties->GetObjectClass() == kTagSetRefClass && properties->HasObject());
    EXPECT_EQ(services->ReleaseRefnum(refnum), 0);
    EXPECT_EQ(services->GetPropertyBagRefnum(nullptr, &refnum), kHResultFail);

    char id[kGuidTextSize];
    ASSERT_EQ(QXGuidToString(item->GetGUID(), id), kErrNone);
    const std::string plain = id;
    // The GUID is accepted bare or in a full pair of braces. An opening brace without its partner
    // and a plain name are no GUIDs and lead to null.
    const std::pair<std::string, CProjectItem*> texts[] = {
        {plain, item}, {'{' + plain + '}', item}, {"{" + plain, nullptr}, {"Main.vi", nullptr}};
    for (const auto& [written, expected] : texts) {
        // Starts as a valid pointer on purpose: null afterwards proves that the call cleared it
        // and did not just leave it alone.
        CProjectItem* byText = project;
        ASSERT_EQ(bag->SetStringProperty(L"other", WideString(written.c_str()).CStr(), 0), 0);
        // Text that cannot be read as a GUID still counts as success, with a null item. A property
        // that does not exist is told apart from that by the result 1.
        EXPECT_EQ(CProjectServerSite::FindItemFromTextGuid(bag.Get(), L"other", &byText), 0);
        EXPECT_EQ(byText, expected) << written;
    }
    CProjectItem* none = project;
    EXPECT_EQ(CProjectServerSite::FindItemFromTextGuid(bag.Get(), L"absent", &none), 1);
    EXPECT_FALSE(none);
    project->StartNormalLifetimeManagement();
}

// Follows what a module does through interfaces alone: reads a path, stores a local setting, adds
// a library file as an item and creates a context. The context comes last because it takes its
// settings from the property bag of the folder.
TEST_F(ProjectFrameworkThreadTest, GivesModulesPathsAndContexts) {
    CProject* const project = Open(kItems);
    ASSERT_TRUE(project);
    CProjectItem& machine = *project->FindTargetItem();
    CProjectItem* const vi = project->FindDescendantByName("Main.vi");
    const InterfaceRef face(QueryFor<IpzProjectItemUI>(vi->GetItemUI(), kIpzProjectItemUIId));
    wchar_t* text = nullptr;
    EXPECT_EQ(face->GetPath(&text), kHResultOK);
    EXPECT_EQ(TakeWideStr(text), folder / "Main.vi");

    InterfaceRef<IqxProjectItem> wrapper, parts, added;
    ASSERT_EQ(CProjectItem::GetWrapper(project, wrapper.Var()), 0);
    const InterfaceRef settings(QueryFor<IqxProjectLocalSettings>(wrapper.Get(), kIqxProjectLocalSettingsId));
    const AutoPath stored(PathRef(folder / "here", PathRefFormatUnix()));
    // The setter takes the address of a plain path, so this borrows the one that "stored" owns.
    // "stored" has to outlive the call.
    const Path given = stored;
    AutoPath read;
    EXPECT_EQ(settings->SetPath(L"Module", L"Folder", &given), kHResultOK);
    EXPECT_EQ(settings->GetPath(L"Module", L"Folder", read.Var()), kHResultOK);
    EXPECT_EQ(PathRef(read).ToString(PathRefFormatUnix()), folder / "here");

    // A library of that name in memory would be mistaken for the file.
    ASSERT_EQ(CProjectItem::GetWrapper(project->FindDescendantByName("Parts"), parts.Var()), 0);
    // The two files refer to each other: New.qxlib lists Inner.qxlib as a member, and Inner.qxlib
    // names New.qxlib as the library that contains it.
    folder.Write("New.qxlib", R"(<Library QXVersion="22308000"><Item Name="Inner.qxlib" Type="Library"
        URL="../Inner.qxlib"/></Library>)");
    folder.Write("Inner.qxlib", R"(<Library QXVersion="22308000"><Property Name="ZD.Lib.ContainingLib" Type="Str"
        >New.qxlib</Property></Library>)");
    const PathRef file(folder / "New.qxlib", PathRefFormatUnix());
    // The identity includes the number of the target's context, so the library is loaded in the
    // context the new item would belong to. Loaded elsewhere, it would not test the clash.
    const LinkIdentity identity = LinkIdentity::InitFromPath(AutoPath(file), machine.GetItemAppContext()->GetNumber());
    const std::wstring wide = WideString(file.ToString(PathRefFormatUnix()).c_str()).CStr();
    {
        // The inner block ends the load state before the second attempt, so nothing of this load
        // is left when the file is added for good.
        LoadState load(identity, kLoadQuietly);
        MgErr err = kErrNone;
        QXLibrary* const library = LoadQXLibraryFile(&err, identity, load);
        ASSERT_TRUE(library);
        // The same call with the same arguments as the one after the block. It fails while the
        // library is in memory and succeeds once TryClose has removed it, so the loaded library is
        // the one thing that makes the difference.
        EXPECT_EQ(parts->AddNewItemWithPath(*QXGuidNull(), nullptr, wide.c_str(), 0, added.Var()), kHResultFail);
        TryClose(*library);
    }
    EXPECT_EQ(parts->AddNewItemWithPath(*QXGuidNull(), nullptr, wide.c_str(), 0, added.Var()), kHResultOK);

    void* found = nullptr;
    ASSERT_EQ(project->GetServerSite()->QueryService(kIqxProjectSiteId, kIqxProjectSite11Id, &found), 0);
    const InterfaceRef services(static_cast<IqxProjectSite11*>(found));
    InterfaceRef<IqxProjectPropertyBag> bag;
    ASSERT_EQ(parts->GetPropertyBag(bag.Var()), kHResultOK);
    // Set on the folder's bag, which is then passed to CreateContext. This property is what later
    // keeps VIs from opening in that context.
    EXPECT_EQ(bag->SetBooleanProperty(L"DisableVIs", 1, 0), kHResultOK);
    SaveVI<LoadedVI::Run>(folder, "Far.vi", 1);
    InterfaceRef<IqxContext> context;
    // The machine's GUID ties the new context to that item, so asking the item for its context
    // afterwards gives the new one. No direct pointer to it is returned, just a wrapper.
    ASSERT_EQ(services->CreateContext(L"Far", L"Box", 0, 0, L"box.invalid", kMakeRealTime, nullptr, nullptr, 0,
                                      kSiteContextReads | kSiteContextIsPrivate, 0, bag.Get(), nullptr,
                                      machine.GetGUID(), context.Var()),
              kHResultOK);
    const QXContext* const far = machine.GetItemAppContext();
    // Just the low four bits are compared. They show that the two site flags, reading and private,
    // were translated into the context's own flags and that no other flag of this group was set.
    EXPECT_EQ(far->GetFlags() & 0xF, uint32_t{kApplyChanges_ReaderContext | kPrivateContext});
    // Far.vi was saved as a loadable VI just before, so the error comes from the settings of the
    // context and not from the file.
    EXPECT_EQ(OpenInstrument(far->GetNumber(), PathRef(folder / "Far.vi", PathRefFormatUnix()), nullptr, kLoadQuietly),
              53)
        << "as the given properties say";
    EXPECT_EQ(context->GetTargetAddress(&text), kHResultOK);
    EXPECT_EQ(TakeWideStr(text), "box.invalid");
    context.Reset();
    project->EndCreation();
    PumpThrice();
}

// Each tells its name and its icon, and a file that is missing shows.
TEST_F(ProjectFrameworkThreadTest, HasAFaceForEachItem) {
    CProject* const project = Open(kItems);
    ASSERT_TRUE(project);
    // An empty file is enough, because the validator looks for a file and not for a valid VI.
    // Read.vi is left unwritten, which makes it the missing one.
    folder.Write("Main.vi", "");
    const struct {
        const char* name;
        bool isMissing;
    } items[] = {{"Parts", false}, {"Main.vi", false}, {"Read.vi", true}, {"Build Specifications", false}};
    for (const auto& [name, isMissing] : items) {
        CProjectItem* const item = project->FindDescendantByName(name);
        ASSERT_TRUE(item) << name;
        IpzItemUI3* const face = item->GetItemUI();
        ASSERT_TRUE(face) << name;
        wchar_t* text = nullptr;
        uint64_t icon = 0, withOverlays = 0;
        EXPECT_EQ(face->GetName(&text), 0);
        EXPECT_EQ(TakeWideStr(text), name);
        EXPECT_EQ(face->GetIcon(0, &icon), 0);
        EXPECT_TRUE(icon) << name;
        const InterfaceRef validator(QueryFor<IpzProjectItemValidator>(face, kIpzProjectItemValidatorId));
        const InterfaceRef shown(QueryFor<IpzProjectItemUI>(face, kIpzProjectItemUIId));
        // 9 is none of the expected answers, so a call that succeeds without writing the state
        // would be noticed. A missing file gives 2, anything else here 0.
        uint32_t state = 9;
        EXPECT_EQ(validator->Validate(&state), 0);
        EXPECT_EQ(state, isMissing ? 2u : 0u) << name;
        EXPECT_EQ(shown->GetIconWithOverlays(0, &withOverlays), 0);
        EXPECT_TRUE(withOverlays);
        if (!isMissing) continue;
        // Set on the missing item alone, so that two overlays compete. The expected icon is
        // composed from the plain one with the module's overlay first and the engine's warning
        // last, hence on top.
        const IconOverlayRecord modules = {L"additionalfile.png", 0};
        EXPECT_EQ(shown->SetOverlays(1, &modules), 0);
        EXPECT_EQ(shown->GetIconWithOverlays(0, &withOverlays), 0);
        EXPECT_EQ(static_cast<int32_t>(withOverlays),
                  ComposeOverlayIcon(static_cast<int32_t>(icon), {"additionalfile.png", "WarningOverlay.png"}, true))
            << "the warning covers it";
    }

    // A module's own type may be one of the engine's, too; the face is known by what the module called it.
    ItemIdentifier identity;
    // The provider is looked up while the item still has its face, and the face is dropped
    // afterwards. The order matters: at the end of this part, a provider can no longer be found
    // once the face is gone.
    CProjectItem* const vi = project->FindDescendantByName("Main.vi");
    vi->GetIdentity(&identity);
    CpzProvider* const provider = CpzProvider::FindProvider(&identity);
    ASSERT_TRUE(provider);
    vi->SetItemUI(nullptr);
    CZDIM described = identity;
    // A local copy, because "described" keeps just a pointer to it. It has to live as long as the
    // description is used.
    QXGuidType engines = identity.type;
    // A type nobody knows becomes the main type, and the engine's own type moves to the list of
    // further types. The provider must make a face from the second and still register it under the
    // first.
    described.type = MakeGuid(1, 2, 3, 4);
    described.moreTypes = &engines;
    described.moreTypeCount = 1;
    InterfaceRef<IUnknown> made;
    ASSERT_EQ(provider->CreateItemUIForItem(&described, nullptr, nullptr, made.Var()), kHResultOK);
    EXPECT_TRUE(InterfaceRef(QueryFor<IUnknown>(made.Get(), kIqxScriptConfigurationId)));
    // The registration follows the life of the face: found while "made" holds it, gone as soon as
    // that reference is reset.
    EXPECT_EQ(CpzProvider::FindProvider(&described), provider);
    made.Reset();
    EXPECT_EQ(CpzProvider::FindProvider(&described), nullptr);

    // Taken before the project closes and kept beyond it. A module may hold a face longer than its
    // item exists, so the face must then answer with a failure instead of reaching for the item.
    const InterfaceRef keeps(QueryFor<IpzItemUI>(project->FindDescendantByName("Parts")->GetItemUI(), kIpzItemUIId));
    project->StartNormalLifetimeManagement();
    project->EndCreation();
    PumpThrice();
    wchar_t* text = nullptr;
    EXPECT_EQ(keeps->GetName(&text), kHResultFail) << "the item has gone";
}

TEST_F(ProjectFrameworkThreadTest, MakesManyFacesAtOnce) {
    CProject* const project = Open(kItems);
    ASSERT_TRUE(project);
    CProjectItem* const parts = project->FindDescendantByName("Parts");
    // Asking for the face creates it, so Parts already has one when the batches run. They must
    // keep it, as the last comparison shows.
    IpzItemUI3* const face = parts->GetItemUI();
    // Uses HasItemUI because that asks without creating a face; GetItemUI would bind what the test
    // wants to observe.
    const auto areBound = [&] {
        std::string names;
        for (const char* const name : {"Main.vi", "Read.vi"})
            if (project->FindDescendantByName(name)->HasItemUI()) names += name;
        return names;
    };
    // Without descent, just direct children of the target get faces. Main.vi is one; Read.vi lies
    // below Parts and is left out.
    BindItemUIsInBatch(*parts->GetParent(), false);
    EXPECT_EQ(areBound(), "Main.vi");
    // Takes the face away again so that the second batch has something to restore. That batch goes
    // down the whole tree and reaches Read.vi as well; the two names are joined without a space.
    project->FindDescendantByName("Main.vi")->SetItemUI(nullptr);
    BindItemUIsInBatch(*parts->GetParent(), true);
    EXPECT_EQ(areBound(), "Main.viRead.vi");
    EXPECT_EQ(parts->GetItemUI(), face) << "it had one";
    project->StartNormalLifetimeManagement();
}

TEST_F(ProjectFrameworkThreadTest, TellsWhenTheStateOfAPlaceholdersCommandChanges) {
    // The command whose changes are to be reported. A change that names another command set must
    // be ignored.
    static constexpr CommandIdentity kWhy = {MakeGuid(0xD5775679, 0xC9C6, 0x419C, 0x82873B07DC7D4649), 0};
    static struct : IpzProviderHost {  // the provider keeps it as long as the engine runs
        HResult QueryInterface(const InterfaceId&, void**) override { return kHResultNoInterface; }
        uint32_t AddRef() override { return ++references; }
        uint32_t Release() override { return --references; }
        HResult CommandStateChanged(QXGuidType id, uint32_t state, CommandIdentity command) override {
            item = id;
            // A question mark would show that a foreign command was reported, so the single
            // comparison with "3 " at the end covers both the state and the command.
            states += std::to_string(state) + (QXGuidEqual(command.set, kWhy.set) ? " " : "? ");
            return kHResultOK;
        }
        uint32_t references = 1;
        QXGuidType item = {};
        std::string states;
    } host;
    // No module provides this type, so the item gets a placeholder face. Its provider is therefore
    // found by the item's GUID together with the dummy type, not by the type written here.
    CProject* const project = Open(R"(<Item Name="My Computer" Type="My Computer">
        <Item Name="Odd" Type="{00000001-0002-0003-0004-000000000005}"/></Item>)");
    ASSERT_TRUE(project);
    CProjectItem* const odd = project->FindDescendantByName("Odd");
    ASSERT_TRUE(odd);
    const InterfaceRef commands(QueryFor<IpzCommand>(odd->GetItemUI(), kIpzCommandId));
    ASSERT_TRUE(commands);
    const ItemIdentifier placeholder(odd->GetGUID(), kItemTypeDummy);
    CpzProvider* const provider = CpzProvider::FindProvider(&placeholder);
    ASSERT_TRUE(provider);
    uint32_t old = 0;
    // Works before any host is set; the change is simply told to nobody. The old state handed back
    // is 2, which is thus what a placeholder starts with.
    EXPECT_EQ(commands->SetCommandState(1, &old, kWhy), kHResultOK);
    EXPECT_EQ(old, 2u);
    provider->SetHost(&host);
    // The first change that the host can hear. The old state is 1 from the call before, and the
    // host receives the new one, 3, with the GUID of the item.
    EXPECT_EQ(commands->SetCommandState(3, &old, kWhy), kHResultOK);
    EXPECT_EQ(old, 1u);
    commands->SetCommandState(3, &old, {MakeGuid(1, 2, 3, 4), 0});
    EXPECT_EQ(host.states, "3 ") << "no other command is its own";
    EXPECT_TRUE(QXGuidEqual(host.item, odd->GetGUID()));
    project->StartNormalLifetimeManagement();
    project->EndCreation();
    PumpThrice();
}

TEST_F(ProjectFrameworkThreadTest, TellsModulesWhatBecomesOfItsFile) {
    struct : IqxProjectDataObserver {
        HResult QueryInterface(const InterfaceId&, void**) override { return kHResultNoInterface; }
        // Constant counts, as the observer lives on the stack. It must be unregistered before the
        // test ends, which happens below.
        uint32_t AddRef() override { return 1; }
        uint32_t Release() override { return 1; }
        HResult OnDocumentEvent(Event event, IqxProjectData* document) override {
            uint32_t isModified = 0;
            EXPECT_EQ(document->IsModified(&isModified), kHResultOK);
            // The document must already count as modified when the modified event arrives, and
            // must not for other events. An observer can thus rely on asking the document from
            // inside the event.
            EXPECT_EQ(isModified, event == kModified);
            events += std::to_string(event) + " ";
            return kHResultOK;
        }
        std::string events;
    } observer;
    CProject* const project = Open(kItems);
    ASSERT_TRUE(project);
    CProjectItem* const parts = project->FindDescendantByName("Parts");
    InterfaceRef<IqxProjectItem> wrapper;
    ASSERT_EQ(CProjectItem::GetWrapper(parts, wrapper.Var()), 0);
    EXPECT_EQ(wrapper->RegisterWithProjectData(nullptr), kHResultNullPointer);
    EXPECT_EQ(wrapper->RegisterWithProjectData(&observer), kHResultOK);
    parts->SetName("Others");
    // Just the end is compared, so events that come earlier do not matter.
    EXPECT_TRUE(observer.events.ends_with("3 "));
    EXPECT_EQ(wrapper->UnregisterFromProjectData(&observer), kHResultOK);
    // A second removal is an error and not silently accepted. Clearing the text before the next
    // rename then shows that nothing more is heard.
    EXPECT_EQ(wrapper->UnregisterFromProjectData(&observer), kHResultBadArg);
    observer.events.clear();
    parts->SetName("Parts");
    EXPECT_EQ(observer.events, "");
    project->StartNormalLifetimeManagement();
}

// Walks the document through module interfaces and checks that they work on the same data as the
// items: children added through the one and properties set through the other are visible on both
// sides.
TEST_F(ProjectFrameworkThreadTest, GivesModulesItsDocument) {
    CProject* const project = Open(kItems);
    ASSERT_TRUE(project);
    const auto face = FaceOf<IqxProject>(project, kIqxProjectId);
    ASSERT_TRUE(face);
    InterfaceRef<IqxProjectData> document;
    ASSERT_EQ(face->GetProjectData(document.Var()), kHResultOK);
    InterfaceRef<IqxProjectDataItem> parts, none, added, placed;
    // Paths start with a slash and name every step below the project. A step that does not exist
    // gives a failure and leaves no item to release.
    EXPECT_EQ(document->FindItemByPath(L"/My Computer/None", none.Var()), kHResultFail);
    ASSERT_EQ(document->FindItemByPath(L"/My Computer/Parts", parts.Var()), kHResultOK);
    const auto namesOf = [](IqxProjectDataItem& item) {
        InterfaceRef<IqxProjectDataItemList> list;
        std::string names;
        uint64_t count = 0;
        EXPECT_EQ(item.GetChildren(list.Var()), kHResultOK);
        EXPECT_EQ(list->GetCount(&count), kHResultOK);
        for (uint64_t i = 0; i < count; i++) {
            // PeekItem lends the item, so there is no reference to give back in this loop.
            IqxProjectDataItem* one = nullptr;
            wchar_t* name = nullptr;
            EXPECT_EQ(list->PeekItem(static_cast<int64_t>(i), &one), kHResultOK);
            EXPECT_EQ(one->GetName(&name), kHResultOK);
            names += TakeWideStr(name) + " ";
        }
        // The index is one past the end and the out pointer is null. The null pointer is reported,
        // so it is checked before the index.
        EXPECT_EQ(list->GetItem(static_cast<int64_t>(count), nullptr), kHResultNullPointer);
        return names;
    };
    EXPECT_EQ(namesOf(*parts.Get()), "Read.vi ");
    // A created item belongs to the document but has no place in the tree yet. AppendChild gives
    // it one and returns the placed item, which is the one used further down.
    ASSERT_EQ(document->CreateItem(L"VI", L"Write.vi", added.Var()), kHResultOK);
    EXPECT_EQ(parts->AppendChild(added.Get(), placed.Var()), kHResultOK);
    EXPECT_EQ(namesOf(*parts.Get()), "Read.vi Write.vi ");

    // The properties are those of the item, whose observers hear of changes.
    const InterfaceRef<IqxProjectPropertyBag3> bag(
        QueryFor<IqxProjectPropertyBag3>(parts.Get(), kIqxProjectPropertyBag3Id));
    ASSERT_TRUE(bag);
    EXPECT_EQ(bag->SetIntegerProperty(L"count", 3, 1), kHResultOK);
    int32_t count = 0;
    const CProjectItem* const item = project->FindDescendantByName("Parts");
    // Reads the number from the item's own data, not from the bag, to prove that the bag keeps no
    // copy.
    EXPECT_EQ(item->GetDataItem()->GetInt("count", &count), kHResultOK);
    EXPECT_EQ(count, 3);

    // A reference to an item that has gone is copied, but leads nowhere.
    const wchar_t* const gone = L"{0DBA2221-0000-4000-8000-000000000001}";
    wchar_t* text = nullptr;
    EXPECT_EQ(bag->SetItemReferenceProperty(L"next", gone, 1), kHResultOK);
    // The plain getter resolves the reference and fails when no item has that GUID. The raw getter
    // returns the text as stored, which allows even a dead reference to be carried along.
    EXPECT_EQ(bag->GetItemReferenceProperty(L"next", &text), kHResultFail);
    EXPECT_EQ(bag->GetItemReferencePropertyRaw(L"next", &text), kHResultOK);
    EXPECT_EQ(TakeWideStr(text), "{0DBA2221-0000-4000-8000-000000000001}");
    // The bag of Write.vi, which has no "next" so far. Finding one there afterwards shows that
    // copying does not resolve references first.
    const InterfaceRef<IqxProjectPropertyBag> copy(
        QueryFor<IqxProjectPropertyBag>(placed.Get(), kIqxProjectPropertyBagId));
    EXPECT_EQ(CopyPropertyBag(bag.Get(), copy.Get(), true), kHResultOK);
    EXPECT_EQ(copy->HasProperty(L"next"), kHResultOK);
    project->EndCreation();
    PumpThrice();
}

// One thread resolves a reference over and over while the main thread changes paths and creates
// items. Resolving needs the document's items, so it meets the changes directly instead of reading
// a private value.
TEST_F(ProjectFrameworkThreadTest, LetsThreadsReadPropertiesWhileItChanges) {
    CProject* const project = Open(kItems);
    ASSERT_TRUE(project);
    CProjectItem* const main = project->FindDescendantByName("Main.vi");
    InterfaceRef<IqxProjectItem> wrapper;
    InterfaceRef<IqxProjectPropertyBag> bag;
    ASSERT_EQ(CProjectItem::GetWrapper(main, wrapper.Var()), 0);
    ASSERT_EQ(wrapper->GetPropertyBag(bag.Var()), 0);
    const std::string id = GuidToBracedText(project->FindDescendantByName("Parts")->GetDataItem()->GetID());
    ASSERT_EQ(bag->SetItemReferenceProperty(L"next", WideString(id.c_str()).CStr(), 0), 0);
    std::atomic<int32_t> read{0};
    std::atomic<bool> ends{false};
    std::thread reader([&] {
        // Counts finished rounds, which the main thread uses to see that the reader is really
        // running. It first waits for ten of them, so changes do not start before the reads.
        for (; !ends; read++) {
            wchar_t* text = nullptr;
            EXPECT_EQ(bag->GetItemReferenceProperty(L"next", &text), 0);
            TakeWideStr(text);
        }
    });
    while (read < 10) ThSleep(1);
    // The limit is fixed once, from the count at that moment: at 10 it would be 1010. Changes go
    // on until the reader has done another thousand rounds, so the overlap does not depend on the
    // speed of either thread.
    for (const int32_t enough = read + 1000; read < enough;) {
        // Two different paths in turn, one relative and one absolute, so that each call really
        // changes the item.
        for (const char* const path : {"Other.vi", "/away/Other.vi"}) main->SetURL(PathRef(path, PathRefFormatUnix()));
        // The new item is not placed and its result is not kept, so the document's set of items is
        // worked on while the reader looks things up in it.
        project->GetDocument()->CreateItem("VI", "Gone.vi");
    }
    // Must come before join, as the reader's loop has no other end.
    ends = true;
    reader.join();
    project->EndCreation();
    PumpThrice();
}

// As modules do that guard their own data with a mutex.
TEST_F(ProjectFrameworkThreadTest, ObserversOfItsDocumentMayWaitForWhoReadsProperties) {
    struct : IqxProjectDataObserver {
        HResult QueryInterface(const InterfaceId&, void**) override { return kHResultNoInterface; }
        uint32_t AddRef() override { return 1; }
        uint32_t Release() override { return 1; }
        HResult OnDocumentEvent(Event, IqxProjectData*) override {
            // The event handler starts a read on another thread and waits for it. If the document
            // still held a lock that readers need while it tells its observers, the read could not
            // finish. The ten seconds turn that deadlock into a failed check.
            reads.push_back(std::async(std::launch::async, [this] { return bag->HasProperty(L"any"); }));
            EXPECT_EQ(reads.back().wait_for(std::chrono::seconds(10)), std::future_status::ready);
            return kHResultOK;
        }
        // Declared before the futures because members are destroyed in reverse order. A future
        // from std::async waits for its thread when destroyed, so the bag is still there for any
        // read that is late.
        InterfaceRef<IqxProjectPropertyBag> bag;
        std::vector<std::future<HResult>> reads;
    } observer;
    CProject* const project = Open(kItems);
    ASSERT_TRUE(project);
    CProjectItem* const main = project->FindDescendantByName("Main.vi");
    CProjectItem* const parts = project->FindDescendantByName("Parts");
    // The bag is made before the observer is added, because the first event already uses it.
    ASSERT_EQ(NewItemPropertyBag(*main, observer.bag.Var()), 0);
    ASSERT_EQ(project->GetDocument()->AddObserver(&observer), 0);
    main->SetURL(PathRef("Other.vi", PathRefFormatUnix()));
    // One change of path gives exactly one event. Turning automatic filling on and off must then
    // add at least two more.
    EXPECT_EQ(observer.reads.size(), 1u);
    std::filesystem::create_directories(folder / "Parts");
    SetAutoPopulating(*parts, true, P(folder / "Parts"));
    SetAutoPopulating(*parts, false, PathRef());
    EXPECT_GT(observer.reads.size(), 2u);
    EXPECT_TRUE(project->GetDocument()->IsModified());
    // The observer lives on the stack, so it has to be out before closing the project can cause
    // further events.
    project->GetDocument()->RemoveObserver(&observer);
    project->EndCreation();
    PumpThrice();
}

// After a change of file, lookups and the files kept beside the project must follow the new name,
// and the old name must no longer lead to it.
TEST_F(ProjectFrameworkThreadTest, IsKnownByItsNewFile) {
    CProject* const project = Open(kItems);
    ASSERT_TRUE(project);
    const auto face = FaceOf<IqxProject>(project, kIqxProjectId);
    ASSERT_TRUE(face);
    EXPECT_EQ(face->SetFilePath((folder / "Other.qxproj").c_str()), kHResultOK);
    EXPECT_EQ(project->GetProjectName(), "Other.qxproj");
    EXPECT_EQ(CProject::FindByFile(P(folder / "Other.qxproj")), project);
    EXPECT_FALSE(CProject::FindByFile(P(folder / "Lab.qxproj")));
    const auto machines = FaceOf<IqxProjectMachineAliases>(project, kIqxProjectMachineAliasesId);
    ASSERT_TRUE(machines);
    EXPECT_EQ(machines->SetAlias(L"rig", L"alias.value", L"10.0.0.7"), kHResultOK);
    // Setting an alias writes the file at once, named after the project: Other.qxproj gives
    // Other.aliases.
    EXPECT_TRUE(std::filesystem::exists(folder / "Other.aliases"));
    EXPECT_FALSE(std::filesystem::exists(folder / "Lab.aliases"));
    project->EndCreation();
    PumpThrice();
}

// Two copies would save over each other's changes.
TEST_F(ProjectFrameworkThreadTest, IsKnownByLinksToItsFolder) {
    std::filesystem::create_directory(folder / "real");
    std::filesystem::create_directory(folder / "other");
    std::filesystem::create_directory_symlink(folder / "real", folder / "link");
    // The link can be made before its target exists. Here the project file itself is the link,
    // while "link" above stands for the whole folder.
    std::filesystem::create_symlink(folder / "real/Lab.qxproj", folder / "other/Lab.qxproj");
    CProject* const project = Open(kItems);
    ASSERT_TRUE(project);
    project->SetPath(P(folder / "real/Lab.qxproj"));
    // The folder part of the path is resolved before comparing, so link/Lab.qxproj and
    // real/Lab.qxproj are the same project. The name still counts: Other.qxproj in that folder is
    // not found.
    EXPECT_EQ(CProject::FindByFile(P(folder / "link/Lab.qxproj")), project);
    EXPECT_FALSE(CProject::FindByFile(P(folder / "link/Other.qxproj")));
    // A link in place of the file is not followed. Relative URLs would be counted from "other" and
    // not from "real", so it would be a different project with the same text.
    EXPECT_FALSE(CProject::FindByFile(P(folder / "other/Lab.qxproj"))) << "its items lie beside the link";
    project->EndCreation();
    PumpThrice();
}

// The other file may be another project's, until this one has been written there.
TEST_F(ProjectFrameworkThreadTest, TakesItsLocalSettingsToItsNewFile) {
    // Tells whether the document is saved at the new place before or after the project takes that
    // name, or not at all.
    const struct { bool isWrittenBefore, isWrittenAfter; } cases[] = {{false, false}, {true, false}, {false, true}};
    const std::string other = folder / "Other.qxproj", copy = folder / "Copy.qxproj";
    for (const auto& c : cases) {
        // Plays the settings of a project that already lives there, with the value 1. It is
        // written anew in each round, since the round before may have replaced it.
        folder.Write("Other.qxlps", "[a]\nb[Integer] = 1\n");
        CProject* const project = Open(kItems);
        ASSERT_TRUE(project);
        const auto face = FaceOf<IqxProject>(project, kIqxProjectId);
        const auto settings = FaceOf<IqxProjectLocalSettings>(project, kIqxProjectLocalSettingsId);
        InterfaceRef<IqxProjectData> document;
        ASSERT_EQ(face->GetProjectData(document.Var()), kHResultOK);
        EXPECT_EQ(settings->SetInteger(L"a", L"b", 2), kHResultOK);
        // When the case does not ask for a save, the success code is compared with itself and
        // nothing happens.
        EXPECT_EQ(c.isWrittenBefore ? document->Save(WideString(other.c_str()).CStr()) : kHResultOK, kHResultOK);
        EXPECT_EQ(face->SetFilePath(other.c_str()), kHResultOK);
        EXPECT_EQ(c.isWrittenAfter ? document->Save(nullptr) : kHResultOK, kHResultOK);
        // Saving a copy to a third place happens in all three cases. It must not take the settings
        // along, which is why Copy.qxlps must not exist at the end.
        EXPECT_EQ(document->Save(WideString(copy.c_str()).CStr()), kHResultOK);
        project->EndCreation();
        PumpThrice();
        // Judged after the project has closed, so that anything written during the close counts
        // too. Either save makes the file this project's own and gives 2; with neither, the 1 of
        // the other project must survive.
        const bool isThere = c.isWrittenBefore || c.isWrittenAfter;
        EXPECT_EQ(folder.Read("Other.qxlps"), isThere ? "[a]\nb[Integer] = 2\n" : "[a]\nb[Integer] = 1\n");
        EXPECT_FALSE(std::filesystem::exists(folder / "Copy.qxlps"));
    }
}

TEST_F(ProjectFrameworkThreadTest, TellsProgramsThatTheUserHasClosedIt) {
    CProject* const project = Open(kItems);
    ASSERT_TRUE(project);
    project->EndCreation();
    uint32_t queue = 0;
    ASSERT_EQ(AllocEventQueue(0, &queue), kErrNone);
    const EventRegistration closing{queue, InterfaceEvent(EventSource{}, kBookmarkInfoChangedEvent), true};
    ASSERT_EQ(ChangeEventRegistrations({&closing, 1}), kErrNone);
    struct Observer final : CntxtObserver {
        void Notify(const CntxtNotification& news) override { kinds += std::to_string(news.kind) + " "; }
        bool WantsNotification(ContextNews kind) const override {
            return kind == kContextMayClose || kind == kContextGoes;
        }
        std::string kinds;
    } observer;
    // The number is kept instead of the pointer, because the context may be gone after the close.
    // Looking it up again tells whether there is still something to remove the observer from.
    const uint64_t number = project->GetContext()->GetNumber();
    ASSERT_EQ(project->GetContext()->InstallACntxtObserver(&observer), kErrNone);
    CProject::CloseOptions byUser;
    byUser.interactive = byUser.final = true;
    EXPECT_EQ(project->Close(byUser), kErrNone);
    EXPECT_TRUE(CProject::All().empty());
    // The observer hears just the two kinds it wants. Kind 1 must come first and 36 second;
    // anything after these five characters is left open.
    EXPECT_EQ(observer.kinds.substr(0, 5), "1 36 ");
    // If the context outlives the project, the observer has to be taken out here, as it lives on
    // the stack.
    if (QXContext* const context = QXContext::Find(number)) context->RemoveACntxtObserver(&observer, false);
    const auto* const event = static_cast<const BookmarkInfoChangedD*>(FindEventQueue(queue)->Look(false).data);
    ASSERT_TRUE(event);
    // Mirrors how an array lies in memory: the count first, then the elements. Just the first path
    // is declared, so the count has to be checked before more is read.
    struct Paths {
        int32_t count;
        Path first;
    };
    const auto& paths = *reinterpret_cast<const Paths*>(*event->paths.Get());
    ASSERT_EQ(paths.count, 1);
    EXPECT_EQ(paths.first->ToString(PathRefFormatUnix()), folder / "Lab.qxproj");
    DestroyEventQueue(queue);
}

// Not those of other applications.
TEST_F(ProjectFrameworkThreadTest, ClosesOnceItsProgramsHaveHandledThat) {
    CProject* const project = Open(kItems);
    ASSERT_TRUE(project);
    const uint32_t its = QXContextGetThisAppRefnum(project->GetContext()->GetNumber());
    uint32_t queues[2] = {};
    for (uint32_t& queue : queues) {
        ASSERT_EQ(AllocEventQueue(0, &queue), kErrNone);
        // The address comparison is true for the first element alone, so the first queue registers
        // for the project's application and the second for that of context 0.
        const uint32_t application = &queue == queues ? its : QXContextGetThisAppRefnum(0);
        const EventRegistration closing{queue, InterfaceEvent(EventSource{}, kAppInstanceCloseEvent), true,
                                        application};
        ASSERT_EQ(ChangeEventRegistrations({&closing, 1}), kErrNone);
    }
    project->StartNormalLifetimeManagement();
    project->EndCreation();
    PumpThrice();
    EXPECT_FALSE(FindEventQueue(queues[1])->Look(false).data);
    // Takes the event into handling without finishing it. The project must still be listed at this
    // point, and goes once Done is called and posted work has run.
    ASSERT_TRUE(FindEventQueue(queues[0])->Look(true).data);
    EXPECT_EQ(CProject::All().size(), 1u);
    FindEventQueue(queues[0])->Done();
    PumpThrice();
    EXPECT_TRUE(CProject::All().empty());
    for (const uint32_t queue : queues) DestroyEventQueue(queue);
}

// A close that waits for its programs can be called off by opening the same file again. The
// project must stay the same object, and a later close must still work.
TEST_F(ProjectFrameworkThreadTest, StaysWhenItIsOpenedAgainBeforeItsProgramsHaveHandledTheClose) {
    CProject* const project = Open(kItems);
    ASSERT_TRUE(project);
    const PathRef file = project->GetPath();
    uint32_t queue = 0;
    ASSERT_EQ(AllocEventQueue(0, &queue), kErrNone);
    const EventRegistration closing{queue, InterfaceEvent(EventSource{}, kAppInstanceCloseEvent), true,
                                    QXContextGetThisAppRefnum(project->GetContext()->GetNumber())};
    ASSERT_EQ(ChangeEventRegistrations({&closing, 1}), kErrNone);
    CProject::CloseOptions byProgram;
    byProgram.unlink = true;
    // Success means that the close has begun. The project remains until the event that this sends
    // is handled.
    EXPECT_EQ(project->Close(byProgram), kErrNone);
    PumpThrice();
    ASSERT_TRUE(FindEventQueue(queue)->Look(true).data);
    MgErr err = kErrNone;
    // Called while the event is still being handled. It returns the existing project and not a
    // second one, and from then on finishing the event no longer closes it.
    EXPECT_EQ(project, CProject::LoadProjectFromPath(file, 0, &err));
    FindEventQueue(queue)->Done();
    PumpThrice();
    ASSERT_EQ(CProject::All().size(), 1u);

    // The earlier cancellation must not stick: the second close sends a new event, and this time
    // handling it ends the project.
    EXPECT_EQ(project->Close(byProgram), kErrNone) << "once more";
    PumpThrice();
    ASSERT_TRUE(FindEventQueue(queue)->Look(true).data);
    FindEventQueue(queue)->Done();
    PumpThrice();
    EXPECT_TRUE(CProject::All().empty());
    DestroyEventQueue(queue);
}

TEST_F(ProjectFrameworkThreadTest, HasItsNameAlsoWhenItIsOpenedAgainAtOnce) {
    // The second round opens the same file with no posted work delivered in between. Remains of
    // the first context must not make the new one take a different name.
    for (int32_t i = 0; i < 2; i++) {
        CProject* const project = Open(kItems);
        ASSERT_TRUE(project);
        EXPECT_EQ(project->GetContext()->GetName(), "Lab.qxproj");
        project->EndCreation();
        CProject::CloseOptions byUser;
        byUser.interactive = byUser.final = true;
        EXPECT_EQ(project->Close(byUser), kErrNone);
        EXPECT_TRUE(CProject::All().empty());
    }
}

// Its module adds a face of its own to that of the engine.
TEST_F(ProjectFrameworkThreadTest, LearnsOfAMachineFromItsModule) {
    struct Machine : IqxTargetItemUI, IqxProjectCustomItemValidator {
        // Answers for its own two interfaces and passes other requests to the engine's face, so
        // both look like one object from outside. Until "engines" is set, those other requests
        // fail.
        HResult QueryInterface(const InterfaceId& id, void** out) override {
            // With two base interfaces in one object, each cast picks the matching part. Handing
            // out "this" without it would give the wrong table of methods for one of them.
            if (id == kIqxTargetItemUIId)
                *out = static_cast<IqxTargetItemUI*>(this);
            else if (id == kIqxProjectCustomItemValidatorId)
                *out = static_cast<IqxProjectCustomItemValidator*>(this);
            else
                return engines ? engines->QueryInterface(id, out) : kHResultFail;
            return kHResultOK;
        }
        // Constant counts, since the object lives on the stack. The test must detach it from the
        // item before it goes.
        uint32_t AddRef() override { return 1; }
        uint32_t Release() override { return 1; }
        HResult Slot3() override { return kHResultNotImplemented; }
        HResult GetContext(IqxContext** out) override { return NewContextWrapper(*context, out); }
        HResult GetSettings(uint32_t page, IqxProjectPropertyBag** out) override {
            // Page 2 is the one that has settings, and they are those of another item, so the test
            // can tell where values end up.
            return page == 2 ? NewItemPropertyBag(*keepsSettings, out) : kHResultFail;
        }
        CProjectItem* keepsSettings = nullptr;
        HResult HasProblem(uint32_t* out) override { return *out = isOff, kHResultOK; }
        uint32_t isOff = 0;
        // The engine's inner face, filled in by NewItemUI. The reference belongs to this object
        // and is released by hand at the end.
        IUnknown* engines = nullptr;
        QXContext* context = nullptr;
    } machine;
    CProject* const project = Open(kItems);
    ASSERT_TRUE(project);
    CProjectItem* const item = project->FindDescendantByName("Parts");
    IqxTargetItemUI* face = nullptr;
    // Parts is still an ordinary folder, so neither a target face nor a context is found. Both are
    // asked again once the module's face is in place.
    EXPECT_EQ(project->FindTargetItemUI("Parts", &face), nullptr);
    EXPECT_EQ(project->GetTargetContext(*item), nullptr);

    ItemIdentifier identity;
    item->GetIdentity(&identity);
    // Looked up before the item's old face is dropped, as the provider is found through a face
    // that exists.
    CpzProvider* const provider = CpzProvider::FindProvider(&identity);
    ASSERT_TRUE(provider);
    item->SetItemUI(nullptr);
    // Chooses one of the two bases as the identity of the whole object. The same pointer goes to
    // NewItemUI and to the item, and is what the search returns later.
    auto* const own = static_cast<IqxTargetItemUI*>(&machine);
    // Makes the engine's face with the module's object as its outer one and hands the inner part
    // back through "engines". It has to come before SetItemUI, since requests for other interfaces
    // are passed on to it.
    ASSERT_EQ(NewItemUI({identity, nullptr, *provider}, own, &machine.engines), kHResultOK);
    item->SetItemUI(own);
    // Must be set before the project asks for the context of the item, because GetContext
    // dereferences it.
    machine.context = project->GetContext();
    EXPECT_EQ(project->FindTargetItemUI("Parts", &face), item);
    EXPECT_EQ(face, own);
    EXPECT_EQ(project->GetTargetContext(*item), project->GetContext());
    // First with a problem, then without, so the second round shows that the sign is taken away
    // again and not just added.
    for (const uint32_t isOff : {1, 0}) {
        machine.isOff = isOff;
        uint64_t icon = 0;
        const InterfaceRef shown(QueryFor<IpzProjectItemUI>(own, kIpzProjectItemUIId));
        EXPECT_EQ(shown->GetIconWithOverlays(0, &icon), kHResultOK);
        EXPECT_EQ(item->isStatusIconBuilt, isOff != 0) << "a sign that it needs care";
    }

    // What the project says of the machine counts for the programs on it.
    SaveVI<LoadedVI::Run>(folder, "Far.vi", 1);
    item->GetDataItem()->SetUInt("TargetOSID", 19, false);
    item->GetDataItem()->SetBool("DisableVIs", true, false);
    ContextRequest request;
    request.openId = item->GetGUID();
    // Gives the new context live access to the item's data, which is how the two properties set
    // above reach it.
    request.settings = std::make_shared<CProjectCfgAccess>(item->GetDataItem());
    MgErr err = -1;
    QXContext* const far = OpenPxQXContextObj(&err, QXSystem::GetOrCreateSystem({}, true), "Box", kMakeRealTime,
                                              {"box.invalid", request.settings, request.openId}, request);
    ASSERT_EQ(err, kErrNone);
    const PathRef file(folder / "Far.vi", PathRefFormatUnix());
    // 19 is what the item's data says. Nothing was set for the processor, so the 3 on the next
    // line is a default and not derived from the 19.
    EXPECT_EQ(GetPlatformOf(far->GetNumber()).osType, 19u);
    EXPECT_EQ(GetPlatformOf(far->GetNumber()).cpuType, 3u) << "of which it says nothing";
    // The same file is opened in two contexts. It is refused here because of DisableVIs and opens
    // in the project's own context, so the setting works per context.
    EXPECT_EQ(OpenInstrument(far->GetNumber(), file, nullptr, kLoadQuietly), 53) << "it takes no VIs";
    EXPECT_EQ(OpenInstrument(project->GetContext()->GetNumber(), file, nullptr, kLoadQuietly), kErrNone);
    far->ReleaseRef();

    constexpr uint32_t kSetXML = 0x5D1E4402, kGetXML = 0x5D1E4403;
    // Another item than the machine itself, so values found here must have gone through the
    // module's GetSettings.
    machine.keepsSettings = project->FindDescendantByName("Main.vi");
    const Held<AppRefCore> application = ResolveQXAppRef(UINT32_MAX);
    // GetSettings fails for page 1, which gives a refnum of zero, so there is nothing to release
    // for it.
    EXPECT_EQ(NewSettingsRefnum(*application, *item, 1), 0u);
    const uint32_t settings = NewSettingsRefnum(*application, *item, 2);
    QXLocalValue name(GetStringTDR()), text(GetStringTDR());
    EXPECT_EQ(0, name.SetString("layout"));
    EXPECT_EQ(0, text.SetString("<b>1</b>"));
    // The first slot is left empty; name and text follow it. The slots refer to the data of the
    // two values, which must therefore outlive the call.
    CalledMethod set(kSetXML, {{{}, nullptr}, {name.type, name.data}, {text.type, text.data}});
    EXPECT_EQ(0, application->ProjDoMethod(settings, set));
    std::string kept;
    EXPECT_EQ(machine.keepsSettings->GetDataItem()->GetXml("layout", &kept), kHResultOK);
    EXPECT_EQ(kept, "<b>1</b>");
    // Emptied so that the text read back can only come from the call and not from what was sent
    // before.
    EXPECT_EQ(0, text.SetString(""));
    CalledMethod get(kGetXML, {{{}, nullptr}, {name.type, name.data}, {text.type, text.data}});
    EXPECT_EQ(0, application->ProjDoMethod(settings, get));
    EXPECT_EQ(0, text.GetString(&kept));
    EXPECT_EQ(kept, "<b>1</b>");
    const uint32_t properties = NewTagSetRefnum(*application, item);
    // Both refnums were made for the same item, yet they lead to different stores and so must not
    // be equal. The comparison is tried in both directions.
    EXPECT_FALSE(CompareProjRefs(properties, settings)) << "those are kept elsewhere";
    EXPECT_FALSE(CompareProjRefs(settings, properties));
    ProjRefRelease(properties);
    ProjRefRelease(settings);
    // The item lets go of the face first, and the inner face is released after that. The other way
    // round, a last request passed on by the module's object would reach a released face.
    item->SetItemUI(nullptr);
    machine.engines->Release();
    project->EndCreation();
    PumpThrice();
}

// Changing the alias of a target has to move a context that is already open, not just the contexts
// opened later.
TEST_F(ProjectFrameworkThreadTest, GivesAMachineItsNewAddress) {
    CProject* const project = Open(kItems);
    ASSERT_TRUE(project);
    CProjectItem& item = *project->FindTargetItem();
    MgErr err = -1;
    QXContext* const far = OpenPxQXContextObj(&err, QXSystem::GetOrCreateSystem({}, true), "Box", kMakeRealTime,
                                              {"box.invalid", nullptr, item.GetGUID()}, {});
    ASSERT_EQ(err, kErrNone);
    // Tells the project which context belongs to the item. The link is needed for the change of
    // property further down to reach the context.
    project->RegisterProjectContext(item.GetGUID(), *far);
    item.GetDataItem()->SetString("alias.value", "box.invalid", true);
    QxVariant address;
    // Owns the string handle. SetContents takes the address of the plain handle along with its
    // type, so a borrowed copy is made next.
    const AutoDSHandle<LStrHandle> moved(StdStringToLStrHandle("10.9.9.9:81"));
    const LStrHandle given = moved.Get();
    EXPECT_EQ(address.SetContents(&given, GetStringTDR()), kErrNone);
    EXPECT_EQ(SetItemProperty(item, "alias.value", address, true), kErrNone);
    // The new value replaces the name of the target, and the part after the colon is used as its
    // port, here 81.
    EXPECT_EQ(FindTargetOf(far->GetNumber())->GetName(), "10.9.9.9:81") << "its programs go there from now on";
    EXPECT_EQ(far->Parts().binding->GetPort(), 81u);
    far->ReleaseRef();
    project->EndCreation();
    PumpThrice();
}

// It is told by the one module, judged by the other, and taken out when the framework has let go of it.
TEST_F(ProjectFrameworkThreadTest, AsksModulesBeforeTheTreeChanges) {
    CProject* const project = Open("<Item Name=\"Old\" Type=\"Folder\"/>", 74);
    EXPECT_FALSE(project) << "a folder cannot stand right below the project";
    CProject* const good = Open(kItems);
    ASSERT_TRUE(good);
    CProjectItem *const target = good->FindTargetItem(), *added = nullptr;
    ASSERT_TRUE(target);
    // The target already has a child called Parts, so the name is refused. The reason is not in
    // the result alone but recorded at the server site, from where it is read next.
    EXPECT_NE(target->AddItem(kItemTypeFolder, "Parts", PathRef(), &added), 0);
    uint32_t code = 0;
    EXPECT_EQ(good->GetServerSite()->GetRecordedError(&code), 0);
    EXPECT_EQ(code, 56001u);
    EXPECT_EQ(target->AddItem(kItemTypeFolder, "More", PathRef(), &added), 0);
    ASSERT_TRUE(added);
    // Takes the new item out of the tree again. The pointer must not be used afterwards, so the
    // check looks for it by name.
    added->Destroy();
    EXPECT_FALSE(good->FindDescendantByName("More"));
    good->StartNormalLifetimeManagement();
}

// The library's file does not exist. The project must still open and keep the item, so that the
// entry is not lost.
TEST_F(ProjectFrameworkThreadTest, AsksNobodyForALibraryThatIsMissing) {
    CProject* const project = Open(R"(<Item Name="My Computer" Type="My Computer">
        <Item Name="Lost.qxlib" Type="Library" URL="../Lost.qxlib"/></Item>)");
    ASSERT_TRUE(project);
    EXPECT_TRUE(project->FindDescendantByName("Lost.qxlib"));
    project->StartNormalLifetimeManagement();
}

TEST_F(ProjectFrameworkThreadTest, NamesFilesAndTheirContainers) {
    folder.Write("b.vpk", "");
    uint32_t state = 0;
    // In the first path, b.vpk is an existing file that is used like a folder. The second shares
    // just the beginning of the name, b.vpkg, and must come back unchanged.
    const std::string inside = folder / "b.vpk/c.vi", other = folder / "b.vpkg/c.vi";
    EXPECT_EQ(ReduceToContainerPath(inside, &state), folder / "b.vpk");
    EXPECT_EQ(state, 1u);
    EXPECT_EQ(ReduceToContainerPath(other, nullptr), other);
    CProject* const project = Open(R"(<Item Name="My Computer" Type="My Computer">
        <Item Name="c.vi" Type="VI" URL="../b.vpk/c.vi"/><Item Name="d.vi" Type="VI" URL="../d.vi"/></Item>)");
    ASSERT_TRUE(project);
    EXPECT_EQ(project->FindDescendantByName("c.vi")->GetDisplayURL(), folder / "b.vpk");
    EXPECT_EQ(project->FindDescendantByName("d.vi")->GetDisplayURL(), folder / "d.vi");
    project->StartNormalLifetimeManagement();

    // The name record takes pointers to writable text, so these are arrays and not literals.
    wchar_t library[] = L"L.qxlib", member[] = L"m\u00fc.vi", file[] = L"/t/m\u00fc.vi";
    wchar_t* names[] = {library, member};
    // The record holds two names, outermost first, and the path of the file. The display text
    // joins the names with a colon, and the way back must give the same two names and path.
    const LinkIdentity identity = NameRecordToLinkIdentity({0, 2, names, file}, 0);
    EXPECT_EQ(identity.GetDisplayString(), "L.qxlib:m\u00fc.vi");
    QualifiedNameRecord record;
    ASSERT_EQ(LinkIdentityToNameRecord(identity, &record), 0);
    ASSERT_EQ(record.count, 2u);
    EXPECT_EQ(TakeWideStr(record.names[0]) + TakeWideStr(record.names[1]), "L.qxlibm\u00fc.vi");
    EXPECT_EQ(TakeWideStr(record.path), "/t/m\u00fc.vi");
    // The texts were taken one by one above; the array that held them is an allocation of its own.
    std::free(record.names);
    // The single byte fc is not valid UTF-8. It is then read as one character of its own and gives
    // the same text as above, instead of failing or being dropped.
    EXPECT_EQ(TakeWideStr(NewWideStr("m\xfc.vi")), "m\u00fc.vi") << "no UTF-8";
}

TEST_F(ProjectFrameworkThreadTest, ShowsWhatLiesInAFolderOnDisk) {
    std::filesystem::create_directories(folder / "Parts/Deep");
    std::filesystem::create_directories(folder / "Parts/.svn");
    std::filesystem::create_directories(folder / "Parts/.git/refs");
    folder.Write("Parts/.hidden.vi", "");
    folder.Write("Parts/a.vi", "");
    folder.Write("Parts/Deep/b.vi", "");
    // Neither a file nor a folder. It must be left out like the hidden entries, and opening it for
    // reading could block for want of a writer.
    mkfifo((folder / "Parts/pipe").c_str(), 0600);
    CProject* const project = Open(R"(<Item Name="My Computer" Type="My Computer">
        <Item Name="Parts" Type="Folder" URL="../Parts"><Property Name="ZD.DISK" Type="Bool">true</Property></Item>
        </Item>)");
    ASSERT_TRUE(project);
    const auto list = [&] {
        std::string names;
        // Passes itself along as an argument so that it can recurse. A parent is listed before its
        // children, and siblings in the order of the tree.
        const auto add = [&](const auto& self, CProjectItem& item) -> void {
            for (ProjectItemIterator children(&item); CProjectItem* const child = children.Next();) {
                names += child->GetName() + " ";
                self(self, *child);
            }
        };
        add(add, *project->FindDescendantByName("Parts"));
        return names;
    };
    EXPECT_EQ(list(), "Deep b.vi a.vi ");

    std::filesystem::remove(folder / "Parts/a.vi");
    std::filesystem::rename(folder / "Parts/Deep", folder / "Parts/Deeper");
    folder.Write("Parts/c.vi", "");
    // Reads the disk on the spot, without waiting for the monitor. The removed file goes, the new
    // one appears, and the renamed folder is shown with what it holds.
    ProcessDiskChangesNow(project);
    EXPECT_EQ(list(), "Deeper b.vi c.vi ");

    CProjectItem* const machine = project->FindDescendantByName("My Computer");
    // Moves b.vi out of the folder, while its file stays in Parts/Deeper. The next reading adds
    // the new e.vi but must not bring b.vi back a second time.
    EXPECT_TRUE(project->FindDescendantByName("b.vi")->MoveItem(InsertAt::kTop, nullptr, machine));
    folder.Write("Parts/Deeper/e.vi", "");
    ProcessDiskChangesNow(project);
    EXPECT_EQ(list(), "Deeper e.vi c.vi ") << "b.vi stays where the user wants it";
    // This move stays inside the folder on disk, while the file itself is still in Parts. Unlike
    // the move out of it, it is undone by reading the disk.
    EXPECT_TRUE(project->FindDescendantByName("c.vi")->MoveItem(InsertAt::kTop, nullptr,
                                                                project->FindDescendantByName("Deeper")));
    for (int32_t reading = 0; reading < 2; reading++) ProcessDiskChangesNow(project);
    EXPECT_EQ(list(), "Deeper e.vi c.vi ") << "folders show what they have";

    // On the monitor's own thread, while nobody waits for it; not while it is delayed.
    folder.Write("Parts/d.vi", "");
    DelayMonitorNotifications(true);
    // Asked for while notifications are delayed. The request must not be lost: nothing asks again
    // after the delay ends, and d.vi still has to appear.
    RequestRescan(project);
    // Ten rounds of 20 ms with posted work delivered in each, so a notification that slipped
    // through would have had its chance.
    for (int32_t ms = 0; ms < 200; ms += 20) DeliverWhatIsPosted(), ThSleep(20);
    EXPECT_FALSE(project->FindDescendantByName("d.vi"));
    DelayMonitorNotifications(false);
    for (int32_t ms = 0; ms < 20000 && !project->FindDescendantByName("d.vi"); ms++) DeliverWhatIsPosted(), ThSleep(1);
    EXPECT_TRUE(project->FindDescendantByName("d.vi"));

    // Linux lists a process's threads in this folder, with the name of each in its "comm" file. A
    // thread that ends during the walk just fails to be read and is passed over.
    const auto isWatching = [] {
        std::string name;
        for (const auto& thread : std::filesystem::directory_iterator("/proc/self/task"))
            if (std::ifstream(thread.path() / "comm") >> name && name == "File_Monitor") return true;
        return false;
    };
    EXPECT_TRUE(isWatching());
    project->StartNormalLifetimeManagement();
    // Closing happens while posted work is delivered, and the monitor's thread needs a moment to
    // end, so this polls for up to five seconds or more instead of checking once.
    for (int32_t ms = 0; ms < 5000 && isWatching(); ms++) DeliverWhatIsPosted(), ThSleep(1);
    EXPECT_FALSE(isWatching()) << "the project is closed";
}

TEST_F(ProjectFrameworkThreadTest, KeepsAFolderWhoseDiskIsAway) {
    CProject* const project = Open(R"(<Item Name="My Computer" Type="My Computer">
        <Item Name="Parts" Type="Folder" URL="../disk/Parts"><Property Name="ZD.DISK" Type="Bool">true</Property></Item>
        </Item>)");
    ASSERT_TRUE(project);
    // Saved while the folder does not exist. Both its path and the mark that it follows the disk
    // must be in the file, or the folder would not fill again when the disk returns.
    ASSERT_EQ(project->GetDocument()->Save(), 0);
    const std::string saved = folder.Read("Lab.qxproj");
    EXPECT_NE(saved.find("URL=\"../disk/Parts\""), std::string::npos) << saved;
    EXPECT_NE(saved.find("ZD.DISK"), std::string::npos) << saved;

    std::filesystem::create_directories(folder / "disk/Parts");
    folder.Write("disk/Parts/a.vi", "");
    ProcessDiskChangesNow(project);
    EXPECT_TRUE(project->FindDescendantByName("a.vi")) << "it is back";
    project->StartNormalLifetimeManagement();
    PumpThrice();
}

// Otherwise the user is asked to save a project whose file stays the same, or loses what he has moved.
TEST_F(ProjectFrameworkThreadTest, IsModifiedOnlyByWhatItsFileLists) {
    std::filesystem::create_directories(folder / "Parts/Deep");
    for (const char* const file : {"Parts/a.vi", "Parts/Deep/b.vi"}) folder.Write(file, "");
    CProject* const project = Open(R"(<Item Name="My Computer" Type="My Computer"><Item Name="Own" Type="Folder"/>
        <Item Name="Parts" Type="Folder" URL="../Parts"><Property Name="ZD.DISK" Type="Bool">true</Property></Item>
        </Item>)");
    ASSERT_TRUE(project);
    // One file goes and one folder comes, both below a folder that follows the disk. The tree
    // changes, but the project must not count as modified by it.
    std::filesystem::remove(folder / "Parts/a.vi");
    std::filesystem::create_directories(folder / "Parts/Another");
    ProcessDiskChangesNow(project);
    EXPECT_FALSE(project->FindDescendantByName("a.vi"));
    EXPECT_TRUE(project->FindDescendantByName("Another"));
    EXPECT_FALSE(project->IsProjectDirty());
    CProjectItem* const own = project->FindDescendantByName("Own");
    // Own is an ordinary folder whose children are listed in the file, so taking b.vi in changes
    // what would be saved.
    EXPECT_TRUE(project->FindDescendantByName("b.vi")->MoveItem(InsertAt::kEnd, nullptr, own));
    EXPECT_TRUE(project->IsProjectDirty());
    project->StartNormalLifetimeManagement();
    PumpThrice();
}

// Old releases don't read folders on disk themselves.
TEST_F(ProjectFrameworkThreadTest, GivesOldReleasesTheItemsOfAFolderOnDisk) {
    std::filesystem::create_directories(folder / "Parts/Deep");
    folder.Write("Parts/Deep/a.vi", "");
    CProject* const project = Open(R"(<Item Name="My Computer" Type="My Computer">
        <Item Name="Parts" Type="Folder" URL="../Parts"><Property Name="ZD.DISK" Type="Bool">true</Property></Item>
        </Item>)");
    ASSERT_TRUE(project);
    // The two versions on either side of the boundary: 0x08508000 keeps the folder as it is, and
    // the one just below it counts as old. The same project is used for both, the newer first.
    for (const auto& [version, isOld] : {std::pair{0x08508000u, false}, {0x08507FFFu, true}}) {
        InterfaceRef<IqxProjectItem> wrapper;
        ASSERT_EQ(CProjectItem::GetWrapper(project, wrapper.Var()), 0);
        // Prepares the tree for the version; the ordinary save that follows writes the result, so
        // it has to come first.
        EXPECT_EQ(project->GetServerSite()->SaveForPrevious(version, wrapper.Get()), 0);
        ASSERT_EQ(project->GetDocument()->Save(), 0);
        const std::string saved = folder.Read("Lab.qxproj");
        // Compares two truths: the mark is missing exactly when the version is old. The next line
        // does the same for the listed VI, so an old release gets items in place of the mark.
        EXPECT_EQ(saved.find("ZD.DISK") == std::string::npos, isOld) << saved;
        EXPECT_EQ(saved.find("URL=\"../Parts/Deep/a.vi\"") != std::string::npos, isOld) << saved;
    }
    project->StartNormalLifetimeManagement();
    PumpThrice();
}

// A library beside its members shows them; who reads the disk again changes nothing.
TEST_F(ProjectFrameworkThreadTest, LeavesMembersOfALibraryBelowIt) {
    std::filesystem::create_directories(folder / "Parts");
    folder.Write("Parts/a.vi", "");
    folder.Write("Parts/notes.txt", "");
    folder.Write("Parts/own.vi", "");
    // The library lies in Parts, and its URLs are counted from its own file, so "../a.vi" is the
    // a.vi beside it. The files a.vi and notes.txt could thus be shown in two places; own.vi
    // belongs to no library.
    folder.Write("Parts/Tools.qxlib", R"(<Library QXVersion="22308000"><Item Name="a.vi" Type="VI" URL="../a.vi"/>
        <Item Name="notes.txt" Type="Document" URL="../notes.txt"/></Library>)");
    CProject* const project = Open(R"(<Item Name="My Computer" Type="My Computer">
        <Item Name="Parts" Type="Folder" URL="../Parts"><Property Name="ZD.DISK" Type="Bool">true</Property></Item>
        </Item>)");
    ASSERT_TRUE(project);
    const auto list = [&](const char* parent) {
        // A set, because the order does not matter here. The iterator gives direct children, so
        // members shown below the library do not appear in the list for Parts.
        std::set<std::string> names;
        for (ProjectItemIterator all(project->FindDescendantByName(parent)); CProjectItem* const one = all.Next();)
            names.insert(one->GetName());
        return names;
    };
    // The first round sees the tree as it was opened, the other two as it is after reading the
    // disk again.
    for (int32_t reading = 0; reading < 3; reading++) {
        EXPECT_EQ(list("Parts"), (std::set<std::string>{"Tools.qxlib", "own.vi"})) << reading;
        EXPECT_EQ(list("Tools.qxlib"), (std::set<std::string>{"a.vi", "notes.txt"})) << reading;
        // Clears what earlier steps may have recorded, so the check below sees just the errors of
        // this reading. An attempt to add a member a second time would show there even if the tree
        // looked right.
        project->GetServerSite()->RecordError(0);
        ProcessDiskChangesNow(project);
        uint32_t error = 0;
        EXPECT_EQ(project->GetServerSite()->GetRecordedError(&error), 0);
        EXPECT_EQ(error, 0u);
    }
    project->StartNormalLifetimeManagement();
    PumpThrice();
}

class LateModulesTest : public InstalledProjectTest {
protected:
    // Points the engine's search path for modules at a folder that does not exist yet. This is
    // done in the constructor because it runs before the fixture's SetUp and the test body.
    LateModulesTest() {
        const std::string modules = "projectProviderSearchPaths=\"" + (folder / "modules") + "\"\n";
        settingsFile = folder.Write("my.conf", "[QXRT]\n" + modules);
    }
};
TEST_F(LateModulesTest, ProjectsOpenAsSoonAsTheyAreThere) {
    // Fails twice, to show that the failure repeats and to see that neither attempt keeps a later
    // one from succeeding.
    for (int32_t i = 0; i < 2; i++) EXPECT_FALSE(Open(kItems, 1328));
    // The path of the running program, so the modules are found wherever the test is started from.
    const auto built = std::filesystem::read_symlink("/proc/self/exe").parent_path();
    // The link makes the modules appear under the configured path while the engine is running. The
    // next attempt must search again and not rely on what it found before.
    std::filesystem::create_directory_symlink(built / "standins/Framework/Providers", folder / "modules");
    EXPECT_TRUE(Open(kItems));
    PumpThrice();
}

}  // namespace
