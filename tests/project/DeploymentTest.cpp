#include "project/Deployment.h"

#include <gtest/gtest.h>

#include "BIMG/BIMGLoaderManager.h"
#include "BIMG/SavedImage.h"
#include "XServer.h"
#include "appcore/EngineCore.h"
#include "heapobjs/PropCall.h"
#include "libraries/BytesProperty.h"
#include "libraries/ProjectData.h"
#include "project/AssemblyUndeploy.h"
#include "project/DependencyManager.h"
#include "project/DeployDialog.h"
#include "project/DeploymentWorld.h"
#include "project/PocoManager.h"
#include "project/Project.h"
#include "project/ProjectRefs.h"
#include "project/ProjectServerSite.h"
#include "project/RTProjectManager.h"
#include "qxrt/References.h"
#include "server/Application.h"
#include "tdcore/QXDataPtr.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDArray.h"
#include "variable/VariableManager.h"

namespace {

class DeploymentThreadTest : public testing::Test {
protected:
    void SetUp() override {
        ASSERT_TRUE(StartXServer());
        ASSERT_EQ(0, StartEngineCore(0, nullptr, nullptr));
        m_world = std::make_unique<DeploymentWorld>(folder);
    }
    void TearDown() override {
        m_world.reset();
        StopEngineCore();
    }
    DeploymentWorld& World() { return *m_world; }
    PathRef Write(const std::string& name, const std::string& members, const char* version = "22308000") {
        folder.Write(name, "<?xml version='1.0' encoding='UTF-8'?>\n<Library QXVersion=\"" + std::string(version) +
                               "\">" + members + "</Library>");
        return PathRef(folder / name, PathRefFormatUnix());
    }
    TempFolder folder;

private:
    std::unique_ptr<DeploymentWorld> m_world;
};

// As they stand in the files of libraries.
std::string Variable(const std::string& name) {
    zd::variable::Variable variable = zd::variable::VariableManager::Instance().NewVariable();
    variable.AddFeaturePack("Description");
    variable.SetAttribute("Description:Description", "of " + name);
    const std::shared_ptr<CProjectData> document = NewProjectDocument();
    const CProjectDataItem::Ref item = document->CreateItem("Variable", name);
    zd::variable::VariableToPropertyBag(variable, item.get());
    document->GetRootItem()->AppendChild(item);
    TempFolder folder;
    EXPECT_EQ(document->SetURL(folder / "x.qxproj"), 0);
    EXPECT_EQ(document->Save(), 0);
    const std::string text = folder.Read("x.qxproj");
    const size_t begin = text.find("<Item"), end = text.rfind("</Item>");
    return text.substr(begin, end + 7 - begin);
}

TEST_F(DeploymentThreadTest, BuiltApplicationsDeployTheVariablesOfLibraries) {
    std::string depth = Variable("Depth");  // with a handle that another run has left in the file
    depth.insert(depth.rfind("</Item>"), R"(<Property Name="varHandle" Type="Int">1</Property>)");
    Write("engine/Inner.qxlib", depth);
    const PathRef library = Write("Tank.qxlib", Variable("Level") + R"(<Item Name="Main.vi" Type="VI" URL="../Main.vi"/>
            <Item Name="More" Type="Folder"><Item Name="Inner.qxlib" Type="Library"
            URL="/&lt;resource&gt;/Inner.qxlib"/></Item>)");
    std::string found;
    uint32_t handle = 0;
    World().onItem = [&](IqxProjectItem& item) {
        InterfaceRef<IqxProjectPropertyBag> bag;
        ItemIdentifier identity;
        EXPECT_EQ(item.GetIM(&identity), 0);
        EXPECT_EQ(item.GetPropertyBag(bag.Var()), 0);
        found += DeploymentWorld::NameOf(&item);
        if (bag->GetUnsignedProperty(L"varHandle", &handle)) return found += " ", kHResultOK;
        const auto variable = zd::variable::VariableManager::Instance().GetVariable(handle);
        found += "(" + variable->GetName() + " " + *variable->FindAttribute("Description:Description") + ") ";
        return kHResultOK;
    };
    EXPECT_EQ(DeployRTProjectFromPaths({library}, "10.0.0.7", RTDeployment::kItems), 0);
    EXPECT_EQ(found, "Tank.qxlib Level(Level of Level) More Inner.qxlib Depth(Depth of Depth) ");
    EXPECT_ANY_THROW(zd::variable::VariableManager::Instance().GetVariable(handle)) << "nothing is left";

    EXPECT_EQ(DeployRTProjectFromPaths({library}, "", RTDeployment::kToDevice), 0);
    EXPECT_EQ(World().deviceItems, (std::vector<std::string>{"Tank.qxlib", "Level", "More", "Inner.qxlib", "Depth"}));
}

TEST_F(DeploymentThreadTest, BuiltApplicationsDeployTheLibrariesInThem) {
    SavedImage image;
    image.hasLibrary = true;
    WriteProgramFile(folder / "lab", image.Bytes());
    const PathRef application(folder / "lab", PathRefFormatUnix());
    const auto loader = GetBIMGLoader(LinkIdentity::InitFromPath(AutoPath(application), 0));  // as while it runs
    std::string found;
    World().onItem = [&](IqxProjectItem& item) { return found += DeploymentWorld::NameOf(&item), kHResultOK; };
    const PathRef library = PathRef(application).Append(SavedImage::libraryName);
    EXPECT_EQ(DeployRTProjectFromPaths({library}, "", RTDeployment::kItems), 0);
    EXPECT_EQ(found, "Tank.qxlib");
}

TEST_F(DeploymentThreadTest, TakesSignedLibrariesWhoseItemsNameEachOther) {
    const PathRef library = Write("Tank.qxlib", R"(<Item Name="A" Type="Folder">
        <Property Name="next" Type="Ref">/B</Property></Item><Item Name="B" Type="Folder"/>)");
    folder.Write("Tank.qxlib", folder.Read("Tank.qxlib") + "<?sig 0123456789abcdef0123456789abcdef>\r\n");
    std::map<std::string, std::string> ids, next;
    World().onItem = [&](IqxProjectItem& item) {
        InterfaceRef<IqxProjectPropertyBag> bag;
        ItemIdentifier identity;
        wchar_t* text = nullptr;
        EXPECT_EQ(item.GetIM(&identity), 0);
        EXPECT_EQ(item.GetPropertyBag(bag.Var()), 0);
        const std::string name = DeploymentWorld::NameOf(&item);
        ids[name] = GuidToBracedText(identity.id);
        if (!bag->GetItemReferenceProperty(L"next", &text)) next[name] = TakeWideStr(text);
        return kHResultOK;
    };
    EXPECT_EQ(DeployRTProjectFromPaths({library}, "", RTDeployment::kItems), 0);
    ASSERT_EQ(ids.size(), 3u);
    EXPECT_EQ(next, (std::map<std::string, std::string>{{"A", ids["B"]}}));
}

TEST_F(DeploymentThreadTest, RefusesWhatIsNoSoundLibrary) {
    const PathRef good = Write("Good.qxlib", "");
    folder.Write("Lab.qxproj", "<Project Type=\"Project\" QXVersion=\"22308000\"></Project>");
    for (int32_t i = 0; i < 95; i++) {  // each ends in the next one
        std::string folders, ends;
        for (int32_t depth = 0; depth < 250; depth++, ends += "</Item>") folders += "<Item Name=\"F\" Type=\"Folder\">";
        const std::string next = "D" + std::to_string(i + 1) + ".qxlib";
        Write("D" + std::to_string(i) + ".qxlib",
              folders + "<Item Name=\"" + next + "\" Type=\"Library\" URL=\"../" + next + "\"/>" + ends);
    }
    const struct {
        const char* what;
        PathRef file;
        MgErr expected;
        std::string address = "";
    } cases[] = {
        {"good", good, 0},
        {"missing", PathRef(folder / "None.qxlib", PathRefFormatUnix()), 7},
        {"a project", PathRef(folder / "Lab.qxproj", PathRefFormatUnix()), 1},
        {"too new", Write("New.qxlib", "", "30008000"), 1125},
        {"too old", Write("Old.qxlib", "", "8008000"), 1452},
        {"lists itself", Write("Self.qxlib", R"(<Item Name="S" Type="Library" URL="../Self.qxlib"/>)"), 1},
        {"endlessly deep", PathRef(folder / "D0.qxlib", PathRefFormatUnix()), 1},
        {"an endless address", good, 1, std::string(256, 'a')},
    };
    for (const auto& [what, file, expected, address] : cases)
        EXPECT_EQ(DeployRTProjectFromPaths({file}, address, RTDeployment::kItems), expected) << what;
    EXPECT_EQ(DeployRTProjectFromPaths({}, "", RTDeployment::kItems), 0);

    MgErr inner = 0;
    World().onItem = [&](IqxProjectItem&) {
        inner = DeployRTProjectFromPaths({good}, "", RTDeployment::kItems);
        return kHResultFail;
    };
    EXPECT_EQ(DeployRTProjectFromPaths({good}, "", RTDeployment::kItems), kHResultFail) << "an item that failed";
    EXPECT_EQ(inner, 1) << "it would wait for itself";
}

// Open projects.

class ProjectDeploymentThreadTest : public DeploymentThreadTest {
protected:
    void SetUp() override {
        ASSERT_NO_FATAL_FAILURE(DeploymentThreadTest::SetUp());
        Write("Tank.qxlib", "");
        folder.Write("Lab.qxproj", R"(<Project Type="Project" QXVersion="22308000">
            <Item Name="My Computer" Type="My Computer"><Item Name="Tank.qxlib" Type="Library" URL="../Tank.qxlib"/>
            <Item Name="Parts" Type="Folder">
            <Item Name="b" Type="Document" URL="../b"/><Item Name="a" Type="Document" URL="../a"/></Item>
            <Item Name="Dependencies" Type="Dependencies"/><Item Name="Build Specifications" Type="Build"/></Item>
            </Project>)");
        MgErr err = kErrNone;
        project = CProject::LoadProjectFromPath(PathRef(folder / "Lab.qxproj", PathRefFormatUnix()), 1, &err);
        ASSERT_TRUE(project);
        ASSERT_EQ(CProjectItem::GetWrapper(project, wrapper.Var()), 0);
    }
    void TearDown() override {
        wrapper.Reset();
        if (project) project->RemoveProject();
        DeploymentThreadTest::TearDown();
    }
    ItemIdentifier IdentityOf(const char* name) const {
        ItemIdentifier identity;
        project->FindDescendantByName(name)->GetIdentity(&identity);
        return identity;
    }
    DeployRequest Request(std::initializer_list<const char*> names, CPCDeployDialog* dialog = nullptr) const {
        DeployRequest request = {wrapper.Get(), project->GetOrvel(), {}};
        for (const char* const name : names) request.items.push_back(IdentityOf(name));
        request.dialog = dialog;
        request.isSilent = !dialog;
        return request;
    }
    CProject* project = nullptr;
    InterfaceRef<IqxProjectItem> wrapper;
};

struct Report : CPCDeployDialog {
    Report() : CPCDeployDialog(false) {}
    void SetStatus(DeployStatus code, uint32_t) override { text += std::to_string(uint32_t(code)) + " "; }
    void AppendMessage(const std::string& line) override { text += "[" + line + "] "; }
    std::string text;
};

TEST_F(ProjectDeploymentThreadTest, RefreshesConflictsAndReportsEachStep) {
    Report report;
    World().conflicts = {{.mayStay = true, .refreshes = 1}};
    EXPECT_EQ(DeployProjectItems(Request({"a", "b"}, &report)), 0);
    EXPECT_EQ(report.text, "4 5 6 42 4 5 6 8 [Deploying a\nyes] [Deploying b\nyes] 20 ");

    World().conflicts = {{.refreshes = 1000}};
    EXPECT_EQ(DeployProjectItems(Request({"a"})), 0) << "it asks again and again, but may stay";
    World().conflicts = {{.mayStay = false, .refreshes = 1000}};
    World().log.clear();
    EXPECT_EQ(DeployProjectItems(Request({"a"}, &report)), kHResultFail);
    EXPECT_EQ(World().log.size(), 10 * std::string("refresh; ").size());

    World().conflicts.clear();
    World().onItem = [](IqxProjectItem& item) {
        return DeploymentWorld::NameOf(&item) == "a" ? kHResultFail : kHResultOK;
    };
    Report failing;
    EXPECT_EQ(DeployProjectItems(Request({"a"}, &failing)), kHResultFail);
    EXPECT_EQ(failing.text, "4 5 6 8 [Deploying a\n<b>no</b>] 19 ");

    Report cancelled;
    World().log.clear();
    World().onItem = [&](IqxProjectItem&) { return cancelled.Cancel(), kHResultOK; };
    EXPECT_EQ(DeployProjectItems(Request({"a", "b"}, &cancelled)), kHResultAborted);
    EXPECT_EQ(cancelled.text, "4 5 6 8 [Deploying a\nyes] 7 ");
    EXPECT_EQ(World().log, "abort; ");
}

TEST_F(ProjectDeploymentThreadTest, MachinesKnowItemsByPathsThatBeginWithThem) {
    const auto pathOf = [&](const char* name) {
        wchar_t* path = nullptr;
        const ItemIdentifier item = IdentityOf(name);
        EXPECT_EQ(GetAssemblyItemPath(project->GetOrvel(), &item, &path), 0);
        return TakeWideStr(path);
    };
    const std::string machine = "{D532FE0C-786E-4EFA-BE34-0CC1692B653A}";
    EXPECT_EQ(pathOf("My Computer"), machine);
    EXPECT_EQ(pathOf("Tank.qxlib"), machine + "/:/Tank.qxlib__" + GuidToBracedText(kItemTypeLibrary));
}

TEST_F(ProjectDeploymentThreadTest, TakesItemsFromTheirMachine) {
    Report report;
    World().hostSteps = 2;
    EXPECT_EQ(UndeployProjectItems(Request({"a", "b"}, &report)), 0);
    EXPECT_EQ(World().log, "connect 127.0.0.1; lock; step; step; unlock; ");
    EXPECT_EQ(report.text, "4 6 [Removing Level] [Removing Level] 29 ");
    Report nothing;
    EXPECT_EQ(UndeployProjectItems(Request({}, &nothing)), 0);
    EXPECT_EQ(nothing.text, "4 6 26 ");
    World().hostStatus = kHResultFail;
    EXPECT_EQ(UndeployProjectItems(Request({"a"})), kHResultFail) << "the machine refused";
    DeployRequest nowhere = Request({});
    ItemIdentifier itself;
    project->GetIdentity(&itself);
    nowhere.items = {itself};
    World().log.clear();
    EXPECT_EQ(UndeployProjectItems(nowhere), kHResultFail);
    EXPECT_EQ(World().log, "") << "nothing happened";

    project->FindDescendantByName("My Computer")->GetDataItem()->SetInt("alias.value", 5, true);
    EXPECT_LT(UndeployProjectItems(Request({"a"})), 0);
    EXPECT_EQ(World().log, "") << "which machine it is can't be read: it isn't this one for that";
}

TEST_F(ProjectDeploymentThreadTest, KnowsWhatDependsOnWhat) {
    InterfaceRef<IqxDependencyManager> manager, same;
    ASSERT_EQ(project->GetServerSite()->GetDependencyManager(manager.Var()), 0);
    ASSERT_EQ(project->GetServerSite()->GetDependencyManager(same.Var()), 0);
    EXPECT_EQ(manager.Get(), same.Get());
    const ItemIdentifier parts = IdentityOf("Parts"), a = IdentityOf("a");
    uint32_t count = 7;
    IqxDependencyItem** list = nullptr;
    EXPECT_EQ(manager->GetDependents(&a, &count, &list), kHResultBadArg) << "nobody has asked yet";
    for (int32_t i = 0; i < 2; i++) {
        ASSERT_EQ(manager->GetDependencies(&parts, &count, &list), 0);
        EXPECT_EQ(TakeInterfaces(list, count).size(), 2u);
    }
    EXPECT_EQ(World().log, "ask; ") << "the second answer was known";
    ASSERT_EQ(manager->GetDependents(&a, &count, &list), 0);
    const InterfaceList<IqxDependencyItem> dependents = TakeInterfaces(list, count);
    ASSERT_EQ(dependents.size(), 1u);
    wchar_t* name = nullptr;
    ASSERT_EQ(dependents[0]->GetName(&name), 0);
    EXPECT_EQ(TakeWideStr(name), "Parts");

    wrapper.Reset();
    std::exchange(project, nullptr)->RemoveProject();
    EXPECT_EQ(dependents[0]->GetName(&name), kHResultNullPointer);
    uint32_t kind = 7;
    EXPECT_EQ(dependents[0]->GetKind(&kind), 0);
    EXPECT_EQ(kind, 0u);
    EXPECT_LT(manager->GetDependencies(&parts, &count, &list), 0);
}

TEST_F(ProjectDeploymentThreadTest, TheTreeOfACopyHasAllItemsAlsoAfterThoseOfItsExperts) {
    std::vector<CopyExpert> experts;
    ASSERT_EQ(CollectDeploymentExperts(project->GetOrvel(), &experts), 0);
    ASSERT_EQ(experts.size(), 1u);
    const auto itsExperts = std::make_shared<std::vector<CopyExpert>>(std::move(experts));
    InterfaceRef<IqxProjectDeployContext> context;
    const ItemIdentifier items[] = {IdentityOf("a"), IdentityOf("b")};
    ASSERT_EQ(NewProjectDeployContext(items, 2, context.Var()), 0);
    context->AddItem(&items[1]);
    const auto make = [&] {
        CopyFramework framework;
        EXPECT_EQ(LoadCopyFramework(project->GetOrvel(), *itsExperts, &framework), 0);
        return std::make_shared<CPocoManager>(std::move(framework), wrapper.Get(), project->GetOrvel(), itsExperts,
                                              context.Get());
    };
    EXPECT_EQ(make()->GetTopItem()->GetName(), "Error") << "it hasn't begun";

    World().topItem = "a";
    World().listedItems = {items[1]};
    const auto copy = make();
    CPocoItem* root = nullptr;
    ASSERT_EQ(copy->Begin(&root), 0);
    std::vector<CPocoExpert*> infos;
    ASSERT_EQ(copy->GetExperts(&infos), 0);
    const CPocoItem* const tree = infos.at(0)->GetTree();
    ASSERT_EQ(tree->GetID().id.data1, project->GetGUID().data1);
    World().listedItems.clear();
    ASSERT_TRUE(copy->FindItem(items[0])) << "conflicts look for their items this way";
    EXPECT_EQ(root->GetChildren().size(), 2u);
    EXPECT_TRUE(tree->GetParent());
    EXPECT_EQ(copy->FindItem(items[0])->GetParent(), tree->GetParent());

    uint32_t steps = 0;
    CPocoItem* const item = copy->FindItem(items[0]);
    EXPECT_EQ(copy->StartCopy({item}, &steps), 0);
    EXPECT_EQ(copy->Finish(false), 0);
    EXPECT_EQ(copy->StartCopy({item}, &steps), kHResultFail) << "it has ended";
}

TEST_F(ProjectDeploymentThreadTest, ModulesChooseHowConflictsAreSolved) {
    World().conflicts = {{.mayStay = false, .choices = {"Replace", "Keep"}}};
    const ItemIdentifier items[] = {IdentityOf("a"), IdentityOf("b")};
    project->FindDescendantByName("b")->SetName("B");
    InterfaceRef<IqxDeploymentFramework> framework;
    ASSERT_EQ(project->GetServerSite()->CreateDeploymentFramework(2, items, 0, wrapper.Get(), project->GetOrvel(),
                                                                  framework.Var()),
              0);
    uint32_t count = 0;
    IqxPocoItemWrapper** tops = nullptr;
    ASSERT_EQ(framework->GetItemWrappers(&count, &tops), 0);
    const InterfaceList<IqxPocoItemWrapper> roots = TakeInterfaces(tops, count);
    ASSERT_EQ(roots.size(), 1u);
    // The folder that the items stand in, in its machine and its project.
    std::string tree;
    const auto list = [&](const auto& self, IqxPocoItemWrapper* item) -> void {
        wchar_t* name = nullptr;
        uint32_t state = 0, children = 0;
        IqxPocoItemWrapper** below = nullptr;
        EXPECT_EQ(item->GetName(&name), 0);
        EXPECT_EQ(item->GetState(&state), 0);
        EXPECT_EQ(item->GetChildren(&children, &below), 0);
        tree += TakeWideStr(name) + (state ? "! " : " ");
        for (const auto& child : TakeInterfaces(below, children)) self(self, child.Get());
    };
    list(list, roots[0].Get());
    EXPECT_EQ(tree.substr(tree.find("My Computer")), "My Computer Parts a! B! ");

    IqxPocoConflictWrapper** found = nullptr;
    ASSERT_EQ(framework->GetConflictWrappers(&count, &found), 0);
    const InterfaceList<IqxPocoConflictWrapper> conflicts = TakeInterfaces(found, count);
    ASSERT_EQ(conflicts.size(), 1u);
    IqxPocoConflictWrapper& conflict = *conflicts[0].Get();
    uint32_t kind = 0;
    EXPECT_EQ(conflict.GetKind(&kind), 0);
    EXPECT_EQ(kind, 1u);
    EXPECT_EQ(conflict.TestState(), 1);
    IqxPocoConflictChoiceWrapper** all = nullptr;
    ASSERT_EQ(conflict.GetChoices(&count, &all), 0);
    const InterfaceList<IqxPocoConflictChoiceWrapper> choices = TakeInterfaces(all, count);
    ASSERT_EQ(choices.size(), 2u);
    EXPECT_EQ(conflict.SelectChoice(choices[1].Get()), 0);
    InterfaceRef<IqxPocoConflictChoiceWrapper> selected;
    wchar_t* name = nullptr;
    ASSERT_EQ(conflict.GetSelectedChoice(selected.Var()), 0);
    ASSERT_EQ(selected->GetName(&name), 0);
    EXPECT_EQ(TakeWideStr(name), "Keep");
    framework.Reset();
    EXPECT_EQ(selected->GetName(&name), kHResultFail) << "the copy has gone";
    EXPECT_EQ(conflict.TestState(), kHResultFail);
}

// A framework that deploys documents as assemblies.
class AssemblyFramework : public IpzOrvel4, public IpzServiceProvider {
public:
    AssemblyFramework(IpzOrvel4* orvel, std::string* log)
        : m_orvel(InterfaceRef<IpzOrvel4>::Share(orvel)), m_log(log) {}
    virtual ~AssemblyFramework() = default;
    static const InterfaceMapEntry* GetInterfaceMap() {
        using Self = AssemblyFramework;
        static const InterfaceMapEntry map[] = {FaceOf<Self, IpzOrvel4>(kIpzOrvel4Id),
                                                FaceOf<Self, IpzServiceProvider>(kIpzServiceProviderId), kNoMoreFaces};
        return map;
    }
    HResult QueryInterface(const InterfaceId& id, void** out) override = 0;
    uint32_t AddRef() override = 0;
    uint32_t Release() override = 0;

    HResult BindToItem(const CZDIM* item, IUnknown** out) override {
        if (!QXGuidEqual(item->type, kItemTypeDocument)) return m_orvel->BindToItem(item, out);
        return *out = NewComObject<Face>(), kHResultOK;
    }
    HResult QueryService(const InterfaceId& service, const InterfaceId& id, void** out) override {
        if (service == kIqxProjectAssemblyServiceId)
            return *out = static_cast<IqxProjectAssemblyService*>(NewComObject<Service>(m_log)), kHResultOK;
        const InterfaceRef its(QueryFor<IpzServiceProvider>(m_orvel.Get(), kIpzServiceProviderId));
        return its->QueryService(service, id, out);
    }
    HResult GetProviderByID(QXGuidType id, IUnknown** out) override { return m_orvel->GetProviderByID(id, out); }
    HResult AdviseChangeSink(IpzChangeNotify* sink) override { return m_orvel->AdviseChangeSink(sink); }
    HResult UnadviseChangeSink(IpzChangeNotify* sink) override { return m_orvel->UnadviseChangeSink(sink); }
    HResult GetProviderIDs(QXGuidType** out, uint32_t* count) override { return m_orvel->GetProviderIDs(out, count); }
    HResult GetProvidersForCategory(const QXGuidType*, uint32_t, QXGuidType**, uint32_t*) override { return 1; }
    HResult EnumItemRecords(IEnumZDIM** out) override { return m_orvel->EnumItemRecords(out); }
    HResult GetProvidersForItemType(const QXGuidType*, IEnumZDIM**) override { return 1; }
    HResult BulkBindItems(IEnumZDIM*, IUnknown**, uint32_t) override { return 1; }
    HResult GetCleanupObject(IUnknown** out) override { return m_orvel->GetCleanupObject(out); }

private:
    struct Face : OneFace<IqxAssemblyDeploymentSupport, kIqxAssemblyDeploymentSupportId> {
        HResult HasDeployedVariable() override { return kHResultOK; }
        HResult GetAssemblyName(wchar_t** out) override { return GiveWideStr("Doc", out); }
        HResult Assembly5() override { return 1; }
        HResult Assembly6() override { return 1; }
    };
    struct Assembly : OneFace<IqxAssemblyObject, kIUnknownId> {
        explicit Assembly(std::string* itsLog) : log(itsLog) {}
        HResult GetState() override { return kHResultOK; }
        HResult Complete(void*) override { return *log += "complete; ", kHResultOK; }
        HResult CleanUp() override { return *log += "clean up; ", kHResultOK; }
        std::string* const log;
    };
    struct Context : OneFace<IqxAssemblyDeployContext, kIqxAssemblyDeployContextId> {
        explicit Context(std::string* itsLog) : log(itsLog) {}
        HResult GetAssemblies(uint32_t* count, IqxAssemblyObject*** out) override {
            InterfaceList<IqxAssemblyObject> all;
            all.emplace_back(NewComObject<Assembly>(log));
            return GiveInterfaces(std::move(all), count, out);
        }
        HResult End() override { return *log += "end; ", kHResultOK; }
        std::string* const log;
    };
    struct Deployment : OneFace<IqxAssemblyDeploymentWrapper, kIqxAssemblyDeploymentWrapperId> {
        explicit Deployment(std::string* itsLog) : log(itsLog) {}
        HResult Expand(uint32_t count, const CZDIM* items, IUnknown** context, uint32_t* found, CZDIM** out) override {
            *context = NewComObject<Context>(log);
            *out = static_cast<CZDIM*>(std::calloc(count, sizeof(CZDIM)));
            for (*found = 0; *found < count; ++*found) ItemIdentifier::Assign(&(*out)[*found], items[*found]);
            return kHResultOK;
        }
        HResult BeginProcessing(uint32_t* steps) override { return *steps = 2, kHResultOK; }
        HResult DoNextStep(HResult* status, wchar_t** message) override {
            *status = kHResultOK;
            return GiveWideStr("sent", message), ++done == 2;
        }
        HResult EndDeployment(uint32_t isCancelled) override {
            return *log += isCancelled ? "cancelled; " : "", kHResultOK;
        }
        std::string* const log;
        int32_t done = 0;
    };
    struct Service : OneFace<IqxProjectAssemblyService, kIqxProjectAssemblyServiceId> {
        explicit Service(std::string* itsLog) : log(itsLog) {}
        HResult CreateAssemblyDeployment(IqxAssemblyDeploymentWrapper** out) override {
            return *out = NewComObject<Deployment>(log), kHResultOK;
        }
        std::string* const log;
    };
    const InterfaceRef<IpzOrvel4> m_orvel;
    std::string* const m_log;
};

TEST_F(ProjectDeploymentThreadTest, AssembliesComeAfterTheOtherItems) {
    const InterfaceRef framework(NewComObject<AssemblyFramework>(project->GetOrvel(), &World().log));
    Report report;
    DeployRequest request = Request({"a", "Parts", "b"}, &report);
    request.orvel = framework.Get();
    World().assemblyItems = {IdentityOf("a"), IdentityOf("b")};
    EXPECT_EQ(DeployProjectItems(request), 0);
    EXPECT_EQ(report.text, "4 5 6 8 [Deploying Parts\nyes] [sent] [sent] 20 ");
    EXPECT_TRUE(World().log.ends_with("complete; clean up; end; ")) << World().log;

    Report onlyAssemblies;
    request.dialog = &onlyAssemblies;
    request.mode = 1;
    EXPECT_EQ(DeployProjectItems(request), 0);
    EXPECT_EQ(onlyAssemblies.text, "4 5 6 8 [sent] [sent] 20 ");
    World().log.clear();
    World().onItem = [](IqxProjectItem&) { return kHResultFail; };
    EXPECT_EQ(DeployProjectItems(request), kHResultFail) << "they could not be built";
    EXPECT_EQ(World().log.find("sent"), std::string::npos);
}

// As nodes of programs call, with the answer first.
struct Program {
    const Held<AppRefCore> application = ResolveQXAppRef(static_cast<uint32_t>(-1));
    MgErr Do(uint32_t refnum, uint32_t method, const std::vector<QXDataPtr>& parameters) const {
        std::vector<PropEntry> entries = Entries(parameters);
        MethodRequest request;
        request.id = method;
        request.options = kLocalRequest;
        request.parameters = entries.data();
        request.count = static_cast<int32_t>(entries.size());
        return refnum ? application->ProjDoMethod(refnum, request) : application->AppDoMethod(0, request);
    }
    MgErr Read(uint32_t refnum, uint32_t property, const QXDataPtr& out) const {
        std::vector<PropEntry> entries = Entries({out});
        entries[0].id = property;
        entries[0].flags = PropEntry::kRead;
        VectorRequest request;
        request.options = kLocalRequest;
        request.entries = entries.data();
        request.count = 1;
        const MgErr err = application->ProjAttrVector(refnum, request);
        return err ? err : request.error;
    }
    static std::vector<PropEntry> Entries(const std::vector<QXDataPtr>& parameters) {
        std::vector<PropEntry> entries(parameters.size());
        for (size_t i = 0; i < entries.size(); i++) {
            entries[i].type = parameters[i].type;
            entries[i].data = parameters[i].data;
        }
        return entries;
    }
};
struct RefnumArray {
    explicit RefnumArray(const std::vector<uint32_t>& refnums) : value(GetUInt32ArrayTDR()) {
        value.SetArraySize(static_cast<int32_t>(refnums.size()));
        for (size_t i = 0; i < refnums.size(); i++)
            value.Element(static_cast<int32_t>(i)).SetInt32(static_cast<int32_t>(refnums[i]));
    }
    QXLocalValue value;
};

TEST_F(ProjectDeploymentThreadTest, ProgramsCopyItems) {
    constexpr uint32_t kMakeCopy = 0x27109012, kRun = 0x7F2BE003, kFind = 0x7F2BE002, kRoot = 0x7F2BE402,
                       kConflicts = 0x7F2BE400, kName = 0x36D45000, kText = 0x38D80001;
    const Program program;
    World().conflicts = {{}};
    const uint32_t its = NewItemRefnum(*program.application, project, kProjectRefClass),
                   a = NewItemRefnum(*program.application, project->FindDescendantByName("a"));
    RefnumArray items({a});
    uint32_t copy = 0, item = 0, root = 0;
    uint8_t isDone = 0;
    QXLocalValue text(GetStringTDR());
    ASSERT_EQ(program.Do(its, kMakeCopy, {{GetUInt32TDR(), &copy}, items.value}), 0);
    ASSERT_EQ(program.Do(copy, kFind, {{GetUInt32TDR(), &item}, {GetUInt32TDR(), const_cast<uint32_t*>(&a)}}), 0);
    EXPECT_EQ(program.Do(copy, kRun, {{GetBooleanTDR(), &isDone}, {GetUInt32TDR(), &item}, text}), 0);
    std::string answer;
    text.GetString(&answer);
    EXPECT_TRUE(isDone);
    EXPECT_EQ(answer, "<std><std>yes</std></std>");
    EXPECT_EQ(program.Read(item, kName, text), 0);
    text.GetString(&answer);
    EXPECT_EQ(answer, "a");

    constexpr uint32_t kStart = 0x7F2BE004, kCurrent = 0x7F2BE005, kStep = 0x7F2BE006;
    RefnumArray copied({item});
    int32_t steps = 0;
    uint32_t current = 0;
    EXPECT_EQ(program.Do(copy, kStart, {{GetInt32TDR(), &steps}, copied.value}), 0);
    EXPECT_EQ(steps, 1);
    EXPECT_EQ(program.Do(copy, kCurrent, {{GetUInt32TDR(), &current}}), 0);
    EXPECT_TRUE(current);
    ProjRefRelease(current);
    EXPECT_EQ(program.Do(copy, kStep, {text}), 0);
    text.GetString(&answer);
    EXPECT_EQ(answer, "<std>yes</std>");
    EXPECT_EQ(program.Do(copy, kCurrent, {{GetUInt32TDR(), &current}}), 0);
    EXPECT_FALSE(current) << "it is done";

    EXPECT_EQ(program.Read(copy, kRoot, {GetUInt32TDR(), &root}), 0);
    RefnumArray conflicts({});
    ASSERT_EQ(program.Read(copy, kConflicts, conflicts.value), 0);
    ASSERT_EQ(conflicts.value.ArrayElementCount(), 1);
    const auto conflict = static_cast<uint32_t>(conflicts.value.Element(0).GetInt32());
    EXPECT_EQ(program.Read(conflict, kText, text), 0);
    text.GetString(&answer);
    EXPECT_EQ(answer, "It is there already");

    constexpr uint32_t kExperts = 0x7F2BE401, kTree = 0x42B5B802, kFinish = 0x7F2BE001;
    RefnumArray experts({});
    uint32_t tree = 0;
    ASSERT_EQ(program.Read(copy, kExperts, experts.value), 0);
    ASSERT_EQ(experts.value.ArrayElementCount(), 1);
    const auto expert = static_cast<uint32_t>(experts.value.Element(0).GetInt32());
    EXPECT_EQ(program.Read(expert, kTree, {GetUInt32TDR(), &tree}), 0);
    EXPECT_TRUE(tree) << "also after that of the whole copy";
    World().onItem = [&](IqxProjectItem&) {
        EXPECT_EQ(program.Do(copy, kFinish, {{}}), 0);
        return kHResultOK;
    };
    EXPECT_EQ(program.Do(copy, kRun, {{GetBooleanTDR(), &isDone}, {GetUInt32TDR(), &item}, text}), 0);

    EXPECT_EQ(ProjRefRelease(copy), 0);
    for (const uint32_t part : {item, root, conflict, expert, tree}) {
        EXPECT_EQ(program.Read(part, kName, text), kErrNoObject);
        ProjRefRelease(part);
    }
    for (const uint32_t one : {its, a}) ProjRefRelease(one);
}

TEST_F(DeploymentThreadTest, ProgramsDeployLibraries) {
    constexpr uint32_t kDeployOne = 2121;
    const AutoPath library(Write("Tank.qxlib", Variable("Level")));
    int32_t count = 0;
    World().onItem = [&](IqxProjectItem&) { return count++, kHResultOK; };
    Path path = library.Get();
    QXLocalValue address(GetStringTDR());
    EXPECT_EQ(Program().Do(0, kDeployOne, {{}, {GetPathTDR(), &path}, address}), 0);
    EXPECT_EQ(count, 2);
}

}  // namespace
