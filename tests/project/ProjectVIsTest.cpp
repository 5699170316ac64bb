// The programs of a project, with all that an installed engine has.
#include <atomic>
#include <optional>

#include "Texts.h"
#include "archives/ArchiveEditing.h"
#include "archives/OpenArchives.h"
#include "context/Above.h"
#include "context/ContextConfig.h"
#include "context/ContextParts.h"
#include "context/ContextService.h"
#include "context/QXContext.h"
#include "context/UserProcTimer.h"
#include "debugger/ErrorTools.h"
#include "libraries/ProjectDataWriter.h"
#include "libraries/QXLibrary.h"
#include "libraries/VariantProperty.h"
#include "linker/Above.h"
#include "linker/LinkIds.h"
#include "linker/LinkRef.h"
#include "linker/LoadState.h"
#include "linker/VILinkObj.h"
#include "linker/VILoad.h"
#include "mgcore/StringUtils.h"
#include "project/ChildValidation.h"
#include "project/FileBindings.h"
#include "project/FileMonitor.h"
#include "project/InstalledProject.h"
#include "project/ProjectContext.h"
#include "project/ProjectItemFiles.h"
#include "project/ProjectItemLinks.h"
#include "project/ProjectItemProperties.h"
#include "project/ProjectLocalSettings.h"
#include "project/ProjectModel.h"
#include "project/ProjectObjectFactory.h"
#include "project/ProjectServerSite.h"
#include "project/ProjectTexts.h"
#include "project/ProjectVICall.h"
#include "protocols/PumpedSocket.h"
#include "qxrt/Contexts.h"
#include "qxrt/Errors.h"
#include "saveload/SavedVI.h"
#include "tdcore/QualifiedName.h"
#include "tdcore/QxVariant.h"
#include "vi/BadVI.h"
#include "vi/VIDisposal.h"
#include "vi/VISet.h"
#include "windows/Input.h"
#include "windows/Windows.h"
#include "wuq_shared/InterfaceRef.h"

namespace {

// Starts at zero and is not reset between tests. The test that expects exactly one run depends on
// no other test having started one of these programs before it, so a new test that runs one should
// compare with the count from before.
std::atomic<int> gRuns;
// Passed to SaveVI as a template argument, so that it becomes the code of the saved programs.
// States other than kDiagram go on to LoadedVI::Run. The diagram itself adds one to gRuns and ends
// at once, which makes a single run count once.
int64_t Counts(DSHeader* program, QE* element, int64_t state) {
    if (state != kDiagram) return LoadedVI::Run(program, element, state);
    gRuns++;
    return kEndOfDiagram;
}

// The handle that GetContents fills belongs to the caller here, so the text is copied before the
// handle is disposed of. The check is an EXPECT because googletest's ASSERT macros return without
// a value and can't stand in a function that returns a string.
std::string TextOf(const QxVariant& value) {
    LStrHandle text = nullptr;
    EXPECT_EQ(value.GetContents(&text, GetStringTDR()), kErrNone);
    const std::string copy = LStrHandleToStdString(text);
    DSDisposeHandle(reinterpret_cast<UHandle>(text));
    return copy;
}

// Goes one level deep and puts a space after each name, the last one included. A library that
// lists a folder Parts with b.vi in it, and then a.vi, gives "Parts a.vi ", without b.vi. An item
// with nothing below it gives an empty string.
std::string NamesBelow(const CProjectItem* item) {
    std::string names;
    for (ProjectItemIterator all(item); const CProjectItem* const one = all.Next();) names += one->GetName() + " ";
    return names;
}

class ProjectVIsTest : public InstalledProjectTest {
protected:
    // The switch is set after the base class has done its own setup, and TearDown takes it back
    // before the base class cleans up. It is global to the process, so it would otherwise carry
    // over into tests of other fixtures.
    void SetUp() override {
        InstalledProjectTest::SetUp();
        gDebugSwitches.unattended = 1;  // nobody looks for files that are missing
    }
    void TearDown() override {
        gDebugSwitches.unattended = 0;
        InstalledProjectTest::TearDown();
    }
};

// The properties of the machine's item end up in the configuration of the project's context. The
// access list is one string in the file and is split at the colons: "-Secret.vi:+*" becomes the
// two entries "-Secret.vi" and "+*", in that order.
TEST_F(ProjectVIsTest, TheServerFollowsTheSettingsOfTheMachine) {
    CProject* const project = Open(R"(<Item Name="My Computer" Type="My Computer">
        <Property Name="server.tcp.port" Type="Int">4001</Property>
        <Property Name="server.tcp.serviceName" Type="Str">Rig</Property>
        <Property Name="server.vi.access" Type="Str">-Secret.vi:+*</Property></Item>)");
    ASSERT_TRUE(project);
    QXContext* const context = project->GetContext();
    const auto config = GetContextConfig(context->GetNumber());
    EXPECT_EQ(config->tcpPort, 4001);
    EXPECT_EQ(config->serviceName, "Rig");
    EXPECT_EQ(config->viAccess, (std::vector<std::string>{"-Secret.vi", "+*"}));
    // This reference keeps the context alive beyond the project, so that it can still be looked at
    // after the project has gone. What it held of the project's settings must be gone by then. The
    // reference is given back in the last line.
    context->AddRef();
    project->EndCreation();
    Pump();
    EXPECT_TRUE(CProject::All().empty());
    EXPECT_FALSE(context->Parts().settings) << "they were the project's";
    context->ReleaseRef();
}

// Changing the machine's properties does nothing to the server until ApplyServerSettings is
// called. The steps go from no listener to one on a free port, then to a port that is refused, the
// same port again and finally to a server that is switched off.
TEST_F(ProjectVIsTest, TheServerTakesSettingsThatChangeWhenTold) {
    CProject* const project = Open(R"(<Item Name="My Computer" Type="My Computer"/>)");
    ASSERT_TRUE(project);
    const uint64_t context = project->GetContext()->GetNumber();
    const auto machine = project->FindTargetItem()->GetDataItem();
    InterfaceRef<IqxContext> face;
    ASSERT_EQ(NewContextWrapper(*project->GetContext(), face.Var()), kHResultOK);
    EXPECT_EQ(face->ApplyServerSettings(), kHResultOK);
    EXPECT_EQ(GetListenerPort(context), 0) << "nothing asks for it";

    machine->SetInt("server.tcp.port", 0, true);  // any that is free
    machine->SetBool("server.tcp.enabled", true, true);
    machine->SetString("server.tcp.serviceName", "Rig", true);
    machine->SetString("server.vi.access", "-Secret.vi:+*", true);
    EXPECT_EQ(face->ApplyServerSettings(), kHResultOK);
    // The port was set to 0, so the system has chosen the real one. The later steps need that
    // number, and the test can't go on without it.
    const uint16_t port = GetListenerPort(context);
    ASSERT_NE(port, 0);
    EXPECT_EQ(GetContextConfig(context)->serviceName, "Rig");
    EXPECT_EQ(GetContextConfig(context)->viAccess, (std::vector<std::string>{"-Secret.vi", "+*"}));

    // A number that doesn't fit into 16 bits but would turn into the right port if it were cut.
    // With port 50000 this is 115536, and its low 16 bits are 50000 again. The call has to fail
    // instead of seeming to succeed, and the running listener has to stay.
    machine->SetInt("server.tcp.port", 65536 + port, true);
    EXPECT_EQ(face->ApplyServerSettings(), kHResultFail);
    EXPECT_EQ(GetListenerPort(context), port) << "it goes on where it was";
    // Applying the port that the server already listens on must not fail because that port is in
    // use by the server itself. The connection below shows that somebody still answers there.
    machine->SetInt("server.tcp.port", port, true);
    EXPECT_EQ(face->ApplyServerSettings(), kHResultOK);
    EXPECT_EQ(GetListenerPort(context), port);
    EXPECT_TRUE(PumpedSocket(PumpedSocket::ConnectTo(port), {}).IsOpen());

    // The port stays set and only the switch changes, so the refused connection shows that
    // switching off closes the listener.
    machine->SetBool("server.tcp.enabled", false, true);
    EXPECT_EQ(face->ApplyServerSettings(), kHResultOK);
    EXPECT_FALSE(PumpedSocket(PumpedSocket::ConnectTo(port), {}).IsOpen());
    project->EndCreation();
}

// The contents decide the type of a file that exists, on disk as well as inside an archive. "Main
// 2.0" is a program although its name seems to have an extension, and "Notes" is a document
// although it has none.
TEST_F(ProjectVIsTest, AreKnownByWhatIsInTheirFiles) {
    SaveVI<Counts>(folder, "Main 2.0", 1);
    PathRef archived = P(folder / "pack.vpk");
    uint32_t archive = 0;
    ASSERT_EQ(0, CreateArchive(&archived, false));
    ASSERT_EQ(0, OpenArchive(&archived, &archive, kOpenArchiveToWrite));
    for (const char* const name : {"Main", "Main 2.0", "Notes"}) {
        // The two names that begin with M get the bytes of the saved program, and "Notes" gets
        // plain text. The names alone would therefore lead to wrong answers for some of them.
        const std::string bytes = name[0] == 'M' ? folder.Read("Main 2.0") : "some text";
        int32_t id = 0;
        EXPECT_EQ(0, ArchiveAddMemoryFile(archive, HandleOf(bytes), 5, 4, ShortText(name), FourCC("QXIN"), 0x22308000,
                                          &id, 0, 0));
    }
    EXPECT_EQ(0, CloseArchive(archive, 0));
    folder.Write("Notes", "some text");
    // The last two cases have no file, so the name is all there is to go by: "Missing" without an
    // extension counts as a program, and "Missing.1" as a document.
    const std::pair<const char*, QXGuidType> cases[] = {
        {"Main 2.0", kItemTypeVI},       {"pack.vpk/Main 2.0", kItemTypeVI},    {"pack.vpk/Main", kItemTypeVI},
        {"Notes", kItemTypeDocument},    {"pack.vpk/Notes", kItemTypeDocument}, {"Missing", kItemTypeVI},
        {"Missing.1", kItemTypeDocument}};
    for (const auto& [name, type] : cases) EXPECT_TRUE(QXGuidEqual(GetItemTypeForPath(P(folder / name)), type)) << name;
}

// Two VIs of one name are two programs: the item must never run the other one.
TEST_F(ProjectVIsTest, BelongToTheirItemsByTheirFiles) {
    // Both folders get a file called Main.vi. The item points to the one in a, while the one in b
    // is loaded first into the same context.
    for (const std::string place : {"a", "b"}) {
        std::filesystem::create_directory(folder / place);
        SaveVI<Counts>(folder, (place + "/Main.vi").c_str(), 1);
    }
    CProject* const project = Open(
        R"(<Item Name="My Computer" Type="My Computer"><Item Name="Main.vi" Type="VI" URL="../a/Main.vi"/></Item>)");
    ASSERT_TRUE(project);
    CProjectItem* const item = project->FindDescendantByName("Main.vi");
    const AutoPath other(P(folder / "b/Main.vi"));
    MgErr err = kErrNone;
    VirtualInstrument* const opened =
        LoadVIByIdentity(LinkIdentity::InitFromPath(other, project->GetContext()->GetNumber()), kLoadQuietly, &err);
    ASSERT_TRUE(opened);
    EXPECT_EQ(item->GetResolvedPath().ToString(), folder / "a/Main.vi");
    // The name Main.vi is taken in this context by the program from b. Resolve has to report that
    // instead of returning the loaded program, which has the right name but comes from another
    // file.
    EXPECT_FALSE(item->Resolve(&err));
    EXPECT_EQ(err, kErrNameIsTaken);
    // The program from b has to be gone before the item is pointed at that file, so that Resolve
    // below loads it for the item itself.
    CloseVI(*opened);
    Pump();

    item->SetURL(PathRef(other));
    const VirtualInstrument* const its = item->Resolve(&err);
    ASSERT_TRUE(its) << err;
    EXPECT_EQ(PathRef(its->Identity().GetPath()).ToString(), folder / "b/Main.vi");
    project->EndCreation();
}

// Follows one program from its item through a run to the end of its project. Loading the same path
// a second time gives the project that is already open instead of another one.
TEST_F(ProjectVIsTest, RunInItsContextAndCloseWithIt) {
    SaveVI<Counts>(folder, "Main.vi", 1, nullptr, 0, true);
    CProject* const project =
        Open(R"(<Item Name="My Computer" Type="My Computer"><Item Name="Main.vi" Type="VI" URL="../Main.vi"/></Item>)");
    ASSERT_TRUE(project);
    MgErr err = kErrNone;
    EXPECT_EQ(CProject::LoadProjectFromPath(P(folder / "Lab.qxproj"), 0, &err), project);
    EXPECT_EQ(CProject::GetCurrentProject(), project);

    CProjectItem* const item = project->FindDescendantByName("Main.vi");
    VirtualInstrument* const vi = item->Resolve(&err);
    EXPECT_EQ(err, kErrNone);
    ASSERT_TRUE(vi);
    // A copy of the identity and the number of the context are kept because the program and the
    // context are gone at the end. The last checks look both up by these values and don't touch
    // the old pointers.
    const LinkIdentity identity = vi->Identity();
    const uint64_t context = project->GetContext()->GetNumber();
    EXPECT_EQ(identity.GetContext(), context);
    EXPECT_EQ(QXContextGetDefault(), context) << "it is the current project";

    InterfaceRef<IqxVirtualInstrumentCall3> call;
    ASSERT_EQ(NewVICall(*vi, call.Var()), kHResultOK);
    EXPECT_EQ(call->RunDefault(), kHResultOK);
    EXPECT_EQ(gRuns, 1);
    uint32_t number = 0;
    EXPECT_EQ(call->GetU32(1000, &number), kHResultBadArg);

    const uint32_t application = QXContextGetThisAppRefnum(context);
    InterfaceRef<IqxProjectItem> owner, machine, same;
    EXPECT_EQ(TargetProject(application, reinterpret_cast<void**>(owner.Var())), 0);
    EXPECT_EQ(TargetItemFromAppRef(application, reinterpret_cast<void**>(machine.Var())), 0);
    // Both ways to the machine's item must give the same wrapper object, because the test compares
    // the interface pointers themselves. The project has a wrapper of its own, hence the check
    // that this one differs.
    EXPECT_EQ(CProjectItem::GetWrapper(item->GetTarget(), same.Var()), kHResultOK);
    EXPECT_EQ(machine.Get(), same.Get());
    EXPECT_NE(owner.Get(), same.Get());

    InterfaceRef<IqxContext> face;
    InterfaceRef<IqxEnumVirtualInstrument> all;
    ASSERT_EQ(NewContextWrapper(*project->GetContext(), face.Var()), kHResultOK);
    EXPECT_EQ(face->EnumVIs(all.Var()), kHResultOK);
    IqxVirtualInstrument* vis[3] = {};
    uint32_t fetched = 0;
    // Three are asked for and one exists, so Next returns 1, which is COM's S_FALSE for fewer than
    // wanted, and says in fetched how many it stored. The array holds plain pointers, so the one
    // that was fetched is released by hand below.
    EXPECT_EQ(all->Next(3, vis, &fetched), 1);
    ASSERT_EQ(fetched, 1u);
    wchar_t* name = nullptr;
    EXPECT_EQ(vis[0]->GetName(&name), kHResultOK);
    EXPECT_EQ(TakeWideStr(name), "Main.vi");
    vis[0]->Release();
    // The faces are let go before the project closes, since the checks at the end expect that the
    // project, its context and the program have all disappeared.
    all.Reset();
    call.Reset();
    face.Reset();
    owner.Reset();
    machine.Reset();
    same.Reset();

    // The project was loaded twice and outlives this first call: after pumping it is still in the
    // list. It goes once EndCreation has been called as well.
    project->StartNormalLifetimeManagement();
    Pump();
    ASSERT_EQ(CProject::All().size(), 1u);
    project->EndCreation();
    PumpThrice();
    EXPECT_TRUE(CProject::All().empty());
    EXPECT_FALSE(QXContext::Find(context));
    EXPECT_FALSE(FindVIByIdentity(identity));
}

// The programs of the closing project are still ending then.
TEST_F(ProjectVIsTest, AreLoadedAnewWhenTheProjectOpensWhileItCloses) {
    SaveVI<Counts>(folder, "Main.vi", 1);
    // Carries the data into the posted procedure and the new project back out of it. The procedure
    // gets its address as a plain number, so it has to stay in place until the events have been
    // pumped.
    struct {
        PathRef file;
        VirtualInstrument* vi = nullptr;
        CProject* project = nullptr;
    } again{P(folder / "Lab.qxproj")};
    CProject* const project =
        Open(R"(<Item Name="My Computer" Type="My Computer"><Item Name="Main.vi" Type="VI" URL="../Main.vi"/></Item>)");
    ASSERT_TRUE(project);
    MgErr err = kErrNone;
    again.vi = project->FindDescendantByName("Main.vi")->Resolve(&err);
    ASSERT_TRUE(again.vi);
    // The reservation keeps the program from ending with its project. That leaves the old project
    // in the middle of closing when the posted procedure opens the file again.
    again.vi->Execution().IncDecReservedCount(1);
    project->GetLocalSettings()->SetInteger("window", "left", 17);
    const std::string name = project->GetContext()->GetName();
    project->EndCreation();
    // Without captures the lambda converts to the plain function pointer that PostUserProcEvent
    // takes. Naming the struct's variable inside decltype is allowed all the same, because it
    // isn't evaluated there. The reservation is given back first, and then the same file is opened
    // again at once.
    const auto open = [](uint64_t data, uint64_t, uint64_t, uint64_t) {
        auto& its = *reinterpret_cast<decltype(again)*>(data);
        MgErr failed = kErrNone;
        its.vi->Execution().IncDecReservedCount(-1);
        its.project = CProject::LoadProjectFromPath(its.file, 0, &failed);
    };
    EXPECT_EQ(0, PostUserProcEvent(open, reinterpret_cast<uint64_t>(&again), 0, 0, 0));
    PumpThrice();
    // Exactly one project may be left, the new one. Its context has the name that the old one had,
    // which would not be free if the old context were still there.
    ASSERT_EQ(CProject::All(), std::vector<CProject*>{again.project});
    EXPECT_TRUE(again.project->FindDescendantByName("Main.vi")->Resolve(&err));
    EXPECT_TRUE(again.project->IsCurrentProject());
    EXPECT_EQ(again.project->GetContext()->GetName(), name);
    // The value was set in the first project's settings and is read from the second one's. It can
    // only be there if the first project wrote it out before the second one read it.
    int32_t left = 0;
    EXPECT_TRUE(again.project->GetLocalSettings()->GetInteger("window", "left", &left)) << "saved before its end";
    again.project->EndCreation();
    PumpThrice();
    EXPECT_TRUE(CProject::All().empty());
}

// The project's file follows, too.
TEST_F(ProjectVIsTest, AreFollowedWhenTheyGetAnotherName) {
    SaveVI<Counts>(folder, "Main.vi", 1, nullptr, 0, true);
    CProject* const project =
        Open(R"(<Item Name="My Computer" Type="My Computer"><Item Name="Main.vi" Type="VI" URL="../Main.vi"/></Item>)");
    ASSERT_TRUE(project);
    CProjectItem* const item = project->FindDescendantByName("Main.vi");
    MgErr err = kErrNone;
    VirtualInstrument* const vi = item->Resolve(&err);
    ASSERT_TRUE(vi);
    // Keeps the program in memory while it is renamed, as the checks go on using its pointer and
    // its link object.
    const VIHold hold(*vi);
    ASSERT_EQ(GetLinkTarget(*item), vi->linkObj);
    EXPECT_EQ(FindItemsOfLinkObj(*vi->linkObj), std::vector<CProjectItem*>{item});
    // An identity without a context, or without a path, still finds the program by what is left of
    // it. A name that nothing in memory has gives null.
    EXPECT_EQ(FindVIOrLibraryLinkObj(vi->Identity().WithContext(0)), vi->linkObj);
    EXPECT_EQ(FindVIOrLibraryLinkObj(vi->Identity().WithPath(nullptr)), vi->linkObj);
    EXPECT_EQ(FindVIOrLibraryLinkObj(LinkIdentityForName("Other.vi")), nullptr);
    // The control named like its class counts, another control of that class doesn't, and neither
    // does the same name outside a class. For the statechart library an ordinary member is enough.
    const std::pair<const char*, bool> names[] = {
        {"A.qxclass:A.ctl", true}, {"A.qxclass:B.ctl", false}, {"A.ctl", false}, {"S.qxsc:a.vi", true}};
    for (const auto& [text, isIt] : names) {
        QualifiedName name;
        EXPECT_EQ(name.SetFromString(text), kErrNone);
        EXPECT_EQ(IsClassDataOrStatechartMember(LinkIdentity::Intern(name, 0, nullptr)), isIt) << text;
    }
    EXPECT_FALSE(CProject::IsLinkObjProjectClosing(*vi->linkObj));
    // The answer follows this flag of the project directly. It is cleared again at once, because
    // the rest of the test renames programs of a project that must not count as closing.
    project->SetProjectFlags(kProjectWasNotHidden, true);
    EXPECT_TRUE(CProject::IsLinkObjProjectClosing(*vi->linkObj));
    project->SetProjectFlags(kProjectWasNotHidden, false);
    const LinkIdentity other =
        LinkIdentity::InitFromPath(AutoPath(P(folder / "Other.vi")), project->GetContext()->GetNumber());
    // Here the change starts at the program: its link object gets another name and path, and the
    // item takes over both. Further below it goes the other way, when RenameItemLink is told the
    // item's GUID and the program in memory gets the new name.
    EXPECT_EQ(vi->linkObj->UpdateName(other, true), kErrNone);
    EXPECT_EQ(item->GetName(), "Other.vi");
    EXPECT_EQ(item->GetResolvedPath().ToString(PathRefFormatUnix()), folder / "Other.vi");

    // Describes the item by path, type and target, the way a caller would who doesn't know whether
    // the project has it already. After the item is detached from its link object, the same
    // description finds nothing.
    CProject::Wanted wanted;
    wanted.path = P(folder / "Other.vi");
    wanted.type = &kItemTypeVI;
    wanted.parent = item->GetTarget();
    EXPECT_EQ(project->FindExistingProjectItem(wanted), item);
    CZDIM id = {};
    id.id = item->GetGUID();
    CProjectServerSite* const site = CProjectServerSite::New();
    EXPECT_EQ(site->RenameItemLink(&id, L"Third.vi"), kHResultOK);
    site->Release();
    EXPECT_EQ(vi->Identity().GetName(), "Third.vi");
    EXPECT_EQ(vi->linkObj->GetIdentity().GetName(), "Third.vi");
    DetachLinkObj(*item);
    EXPECT_EQ(project->FindExistingProjectItem(wanted), nullptr);
}

// Otherwise the saved project would lead others to a folder that only this machine has.
TEST_F(ProjectVIsTest, KeepTheirPathsWhenProgramsOpenThemByAnotherWay) {
    std::filesystem::create_directory(folder / "real");
    // The target of the link is relative, so it is looked up from the folder that holds the link.
    // Both ways, link/Main.vi and real/Main.vi, lead to one file.
    std::filesystem::create_directory_symlink("real", folder / "link");
    SaveVI<Counts>(folder, "real/Main.vi", 1);
    folder.Write("real/Lab.qxproj", R"(<Project Type="Project" QXVersion="22308000">
        <Item Name="My Computer" Type="My Computer"><Item Name="Main.vi" Type="VI" URL="../Main.vi"/></Item></Project>)");
    MgErr err = kErrNone;
    CProject* const project = CProject::LoadProjectFromPath(P(folder / "link/Lab.qxproj"), 1, &err);
    ASSERT_TRUE(project);
    const AutoPath other(P(folder / "real/Main.vi"));
    VirtualInstrument* const opened =
        LoadVIByIdentity(LinkIdentity::InitFromPath(other, project->GetContext()->GetNumber()), kLoadQuietly, &err);
    ASSERT_TRUE(opened);
    const CProjectItem* const item = project->FindDescendantByName("Main.vi");
    // The program was opened by its real path, yet it is connected to the item that the project
    // knows by the link. The item keeps its own path, HasFile accepts the other one, and adding
    // the file by that path is refused because the target has it already.
    EXPECT_EQ(GetLinkTarget(*item), opened->linkObj);
    EXPECT_EQ(item->GetResolvedPath().ToString(), folder / "link/Main.vi");
    EXPECT_TRUE(HasFile(*item, PathRef(other)));
    CProjectItem* again = nullptr;
    EXPECT_EQ(project->FindTargetItem()->AddItemForPath(PathRef(other), &again), kErrFileIsInTarget);
    project->EndCreation();
    PumpThrice();
}

// In the order of the library, whatever the project's file says. Its own file stays as it is.
TEST_F(ProjectVIsTest, StandBelowTheLibraryThatTheyBelongTo) {
    // The library lists a folder Parts and a.vi, while the project's file has an old.vi below the
    // library. After opening, the library's own list stands there and old.vi is gone. The library
    // without a file doesn't keep the project from opening.
    folder.Write("Tools.qxlib", R"(<?xml version='1.0' encoding='UTF-8'?>
<Library QXVersion="22308000"><Item Name="Parts" Type="Folder"><Item Name="b.vi" Type="VI" URL="../b.vi"/></Item>
<Item Name="a.vi" Type="VI" URL="../a.vi"/></Library>)");
    CProject* const project = Open(R"(<Item Name="My Computer" Type="My Computer">
        <Item Name="Tools.qxlib" Type="Library" URL="../Tools.qxlib"><Item Name="old.vi" Type="VI" URL="../old.vi"/>
        </Item><Item Name="Lost.qxlib" Type="Library" URL="../Lost.qxlib"/></Item>)");
    ASSERT_TRUE(project);
    CProjectItem* const library = project->FindDescendantByName("Tools.qxlib");
    EXPECT_EQ(NamesBelow(library), "Parts a.vi ");
    const CProjectItem* const member = project->FindDescendantByName("b.vi");
    ASSERT_TRUE(member);
    // The folder Parts is not part of the qualified name: b.vi lies in it but is called
    // "Tools.qxlib:b.vi".
    EXPECT_EQ(member->GetLinkIdentity().GetDisplayString(), "Tools.qxlib:b.vi");
    EXPECT_EQ(member->GetResolvedPath().ToString(PathRefFormatUnix()), folder / "b.vi");
    // Replacing the outdated list is no change by the user, so the project must not ask to be
    // saved because of it.
    EXPECT_FALSE(project->GetDocument()->IsModified());
    EXPECT_TRUE(GetLinkTarget(*library));
    {
        InterfaceRef<IqxProjectItem> face, instance;
        InterfaceRef<IqxEnumProjectItem> instances;
        uint32_t count = 0;
        ASSERT_EQ(CProjectItem::GetWrapper(library, face.Var()), kHResultOK);
        ASSERT_EQ(face->EnumLibraryInstances(instances.Var()), kHResultOK);
        EXPECT_EQ(instances->Next(1, instance.Var(), &count), kHResultOK);
        EXPECT_EQ(instance.Get(), face.Get());
    }
    project->EndCreation();
    PumpThrice();
    EXPECT_TRUE(ListLinkObjs(FourCC("LIBR")).empty());
}

// Posts itself again as long as there is no active window, since the question may not be on the
// screen yet when this first runs. Once there is a window it gets one Escape key and the chain
// ends.
void PressEscape(uint64_t, uint64_t, uint64_t, uint64_t) {  // as soon as somebody asks
    WEvent event = {};
    event.what = weKey;
    event.window = WActiveDocWind(0);
    event.input.virtualKey = vkEscape;
    if (event.window)
        WSendEvent(&event);
    else
        PostUserProcAfterDelay(20, PressEscape, 0);
}
TEST_F(ProjectVIsTest, TheUserIsAskedAboutFilesOfOtherLibraries) {
    SaveVI<Counts>(folder, "foreign.vi", 1);
    uint32_t opened = 0;
    ASSERT_EQ(0, ROpenFile(AutoPath(P(folder / "foreign.vi")), 0, &opened, nullptr, nullptr));
    // The length is given because the bytes begin with a null. Without it the string would end
    // there and be empty. The resource makes the saved program one that belongs to another
    // library.
    EXPECT_EQ(0, RAdd(HandleOf(std::string("\0\0\0\1\1M", 6)), opened, FourCC("LIBN"), 0, nullptr));
    EXPECT_EQ(0, RCloseFile(opened));
    folder.Write("Outer.qxlib", R"(<Library QXVersion="22308000"><Item Name="Inner.qxlib" Type="Library"
        URL="../Inner.qxlib"/><Item Name="Lost.qxlib" Type="Library" URL="../Lost.qxlib"/></Library>)");
    folder.Write("Inner.qxlib", R"(<Library QXVersion="22308000"><Property Name="ZD.Lib.ContainingLib" Type="Str"
        >Outer.qxlib</Property><Item Name="F" Type="Folder"/></Library>)");
    CProject* const project = Open(R"(<Item Name="My Computer" Type="My Computer"/>)");
    ASSERT_TRUE(project);
    CProjectItem& machine = *project->FindTargetItem();
    const AddFilesBindingMap bindings(machine);
    CProjectItem* item = nullptr;
    // With this switch off the user is really asked. The key press has to be posted before AddFile
    // is called, because the question comes up inside that call. Escape gives error 43 and leaves
    // item null.
    gDebugSwitches.unattended = 0;
    PostUserProcAfterDelay(20, PressEscape, 0);
    EXPECT_EQ(AddFile(machine, P(folder / "foreign.vi"), bindings, &item), 43);
    EXPECT_EQ(item, nullptr);
    // With nobody there to ask, the same file is added without a question, and item now points to
    // the new item.
    gDebugSwitches.unattended = 1;
    EXPECT_EQ(AddFile(machine, P(folder / "foreign.vi"), bindings, &item), 0);
    EXPECT_EQ(project->FindDescendantByName("foreign.vi"), item);
    EXPECT_EQ(AddFile(machine, P(folder / "Outer.qxlib"), bindings, &item), 0)
        << "nobody can say where the lost one is";
    EXPECT_EQ(NamesBelow(item), "Inner.qxlib Lost.qxlib ");
    EXPECT_EQ(NamesBelow(project->FindDescendantByName("Inner.qxlib")), "F ");
    // The first call put Outer.qxlib into memory and into the project, so a second one for the
    // same file is refused.
    EXPECT_EQ(AddFile(machine, P(folder / "Outer.qxlib"), bindings, &item), 1043) << "it is in memory";
    project->EndCreation();
    PumpThrice();
    EXPECT_TRUE(ListLinkObjs(FourCC("LIBR")).empty());
}

// The project shows the inner library alone, by a name that nothing in memory has.
TEST_F(ProjectVIsTest, LibrariesAreNotAddedBelowThemselves) {
    // The library names Outer.qxlib as the one that contains it, but there is no such file, so the
    // project shows it directly below the machine. Adding its own file below it would make it its
    // own member and is refused with 56002.
    folder.Write("Inner.qxlib", R"(<Library QXVersion="22308000"><Property Name="ZD.Lib.ContainingLib" Type="Str"
        >Outer.qxlib</Property></Library>)");
    CProject* const project = Open(R"(<Item Name="My Computer" Type="My Computer">
        <Item Name="Inner.qxlib" Type="Library" URL="../Inner.qxlib"/></Item>)");
    ASSERT_TRUE(project);
    CProjectItem& inner = *project->FindDescendantByName("Inner.qxlib");
    CProjectItem* item = nullptr;
    EXPECT_EQ(AddFile(inner, P(folder / "Inner.qxlib"), AddFilesBindingMap(inner), &item), 56002);
    project->EndCreation();
}

// And items that the user moves into a library, or out of it, change what that lists.
TEST_F(ProjectVIsTest, FollowTheLibrary) {
    // Changes go both ways here. What is moved in the project reaches the library's list at once,
    // and what is changed in the library reaches the project when ItemsChanged is called. Just
    // c.vi has a real file; a.vi and b.vi are entries without one.
    SaveVI<Counts>(folder, "c.vi", 1, nullptr, 0, true);
    folder.Write("Tools.qxlib", R"(<?xml version='1.0' encoding='UTF-8'?>
<Library QXVersion="22308000"><Item Name="a.vi" Type="VI" URL="../a.vi"/><Item Name="b.vi" Type="VI" URL="../b.vi"/>
</Library>)");
    CProject* const project = Open(R"(<Item Name="My Computer" Type="My Computer">
        <Item Name="c.vi" Type="VI" URL="../c.vi"/><Item Name="b.vi" Type="VI" URL="../b.vi"/></Item>)");
    ASSERT_TRUE(project);
    CProjectItem& machine = *project->FindTargetItem();
    CProjectItem *const plain = project->FindDescendantByName("b.vi"), *library = nullptr;
    ASSERT_EQ(machine.AddItemForPath(P(folder / "Tools.qxlib"), &library), kErrNone);
    EXPECT_EQ(NamesBelow(library), "a.vi b.vi ");
    // The item that stood directly below the machine is moved under the library. It isn't doubled,
    // and pointers to it stay valid.
    EXPECT_EQ(plain->GetParent(), library);  // the project had it elsewhere
    CProjectItem* const moved = project->FindDescendantByName("c.vi");
    // MoveItem returns the moved item itself when it succeeds and null when it fails, so comparing
    // the result with the item is the check for success.
    ASSERT_EQ(moved->MoveItem(InsertAt::kTop, nullptr, library), moved);
    EXPECT_EQ(NamesBelow(library), "c.vi a.vi b.vi ");
    ASSERT_EQ(moved->MoveItem(InsertAt::kTop, nullptr, &machine), moved);

    auto* const its = dynamic_cast<QXLibrary*>(GetLinkTarget(*library));
    ASSERT_TRUE(its);
    LibraryItem *box = nullptr, *text = nullptr;
    // From here the library is changed directly, behind the project's back: it gets a folder with
    // a text file in it and loses a.vi. The project's tree shows that after ItemsChanged.
    ASSERT_EQ(its->AddItem(its->root, kItemTypeFolder, "Box", {}, &box), kErrNone);
    const LinkIdentity file =
        LinkIdentity::InitFromPath(AutoPath(P(folder / "t.txt")), its->GetIdentity().GetContext());
    ASSERT_EQ(its->AddItem(*box, kItemTypeDocument, "t.txt", file, &text), kErrNone);
    its->DeleteItem(*its->root.FindChild(LibraryItemKind::kVI, "a.vi"));
    its->ItemsChanged();
    EXPECT_EQ(NamesBelow(library), "Box b.vi ");
    CProjectItem* const folderItem = project->FindDescendantByName("Box");
    EXPECT_EQ(NamesBelow(folderItem), "t.txt ");
    // Giving the item another file has to change the library's entry too. Otherwise the next
    // ItemsChanged would bring back t.txt from the old list.
    project->FindDescendantByName("t.txt")->SetURL(P(folder / "u.txt"));
    its->ItemsChanged();
    EXPECT_EQ(NamesBelow(folderItem), "u.txt ");
    EXPECT_EQ(PathRef(text->member->GetIdentity().GetPath()).ElementName(), "u.txt") << "the library lists the new one";
    // A second entry called u.txt, but for a file in another folder and at the top of the library.
    // The new URL for the last item must reach this entry and not its namesake in Box, so entries
    // can't be told apart by name alone.
    LibraryItem* namesake = nullptr;
    const LinkIdentity other = text->member->GetIdentity().WithPath(AutoPath(P(folder / "old/u.txt")));
    ASSERT_EQ(its->AddItem(its->root, kItemTypeDocument, "u.txt", other, &namesake), kErrNone);
    its->ItemsChanged();
    library->GetLastChild()->SetURL(P(folder / "new/u.txt"));
    EXPECT_EQ(PathRef(namesake->member->GetIdentity().GetPath()).Parent().ElementName(), "new");
    its->DeleteItem(*namesake);
    its->ItemsChanged();

    // Moving the item into the folder puts its entry below the folder in the library as well. The
    // scope that is set there must still be private after the move back to the top, so a move
    // within one library keeps what belongs to the entry.
    ASSERT_EQ(moved->MoveItem(InsertAt::kEnd, nullptr, folderItem), moved);
    ASSERT_TRUE(moved->GetLibraryMembership());
    EXPECT_EQ(moved->GetLibraryMembership()->GetParent(), box);
    moved->GetLibraryMembership()->SetScope(ItemScope::kPrivate);
    ASSERT_EQ(moved->MoveItem(InsertAt::kTop, nullptr, library), moved);
    EXPECT_EQ(moved->GetLibraryMembership()->GetParent(), &its->root);
    EXPECT_EQ(moved->GetLibraryMembership()->GetScope(), ItemScope::kPrivate);
    // Moving an item out of the library takes its entry off the library's list, not just off the
    // project's tree.
    ASSERT_EQ(plain->MoveItem(InsertAt::kEnd, nullptr, &machine), plain);
    EXPECT_FALSE(plain->GetLibraryMembership());
    EXPECT_FALSE(its->root.FindChild(LibraryItemKind::kVI, "b.vi"));
    EXPECT_EQ(NamesBelow(library), "Box c.vi ");

    // Removes an item through its private interface, the way other components would. The two
    // wrappers are released when the lambda returns, so they hold nothing when the project closes.
    const auto remove = [](CProjectItem* item) {
        InterfaceRef<IqxProjectItem> face;
        InterfaceRef<IqxProjectItemPrivate> inner;
        EXPECT_EQ(CProjectItem::GetWrapper(item, face.Var()), kHResultOK);
        EXPECT_EQ(face->QueryInterface(kIqxProjectItemPrivateId, reinterpret_cast<void**>(inner.Var())), kHResultOK);
        EXPECT_EQ(inner->Destroy(), kHResultOK);
    };
    remove(moved);
    its->ItemsChanged();
    EXPECT_EQ(NamesBelow(library), "Box ") << "what somebody removes doesn't come back";
    // A way to ask whether the library's root still exists, without touching the library itself.
    // The check after the removal reads this pointer before anything is read through the library.
    const std::shared_ptr<LibraryItem*> listed = its->root.GetLife();
    // The library must stay in memory while its last item in the project is removed, or the checks
    // below would read freed memory. It is made purgeable again afterwards, so that none is left
    // at the end.
    its->SetPurgeability(false);
    remove(library);
    ASSERT_TRUE(*listed);
    ASSERT_EQ(its->root.GetChildren().size(), 1u) << "its members stay when only the library is removed";
    EXPECT_EQ(its->root.GetChildren()[0]->GetChildren().size(), 1u);
    its->SetPurgeability(true);
    project->EndCreation();
    PumpThrice();
    EXPECT_TRUE(ListLinkObjs(FourCC("LIBR")).empty());
}

// The old library keeps what the new one can't take, and the project shows it where it was.
TEST_F(ProjectVIsTest, StayInTheirLibraryWhenAnotherOneCantTakeThem) {
    // The only member file that exists at first is good.vi; the others are entries without one.
    // That is why the new library can't take them.
    SaveVI<Counts>(folder, "good.vi", 1, nullptr, 0, true);
    folder.Write("Old.qxlib", R"(<Library QXVersion="22308000"><Item Name="Box" Type="Folder">
<Item Name="lost.vi" Type="VI" URL="../lost.vi"/></Item><Item Name="a.vi" Type="VI" URL="../a.vi"/>
<Item Name="b.vi" Type="VI" URL="../b.vi"/></Library>)");
    folder.Write("New.qxlib", R"(<Library QXVersion="22308000"/>)");
    CProject* const project = Open(R"(<Item Name="My Computer" Type="My Computer">
        <Item Name="Old.qxlib" Type="Library" URL="../Old.qxlib"/>
        <Item Name="New.qxlib" Type="Library" URL="../New.qxlib"/>
        <Item Name="Lost.qxlib" Type="Library" URL="../Lost.qxlib"/><Item Name="c.vi" Type="VI" URL="../c.vi"/>
        <Item Name="good.vi" Type="VI" URL="../good.vi"/></Item>)");
    ASSERT_TRUE(project);
    CProjectItem *const library = project->FindDescendantByName("Old.qxlib"),
                        *const other = project->FindDescendantByName("New.qxlib"),
                        *const closed = project->FindDescendantByName("Lost.qxlib");
    auto* const its = dynamic_cast<QXLibrary*>(GetLinkTarget(*library));
    auto* const others = dynamic_cast<QXLibrary*>(GetLinkTarget(*other));
    ASSERT_TRUE(its && others);
    CProjectItem* const good = project->FindDescendantByName("good.vi");
    MgErr err = kErrNone;
    VirtualInstrument* const vi = good->Resolve(&err);
    ASSERT_TRUE(vi);
    // Kept in an optional so that the hold can be dropped before the project closes, while the
    // test is still running.
    std::optional<VIHold> hold(*vi);
    ASSERT_EQ(good->MoveItem(InsertAt::kEnd, nullptr, project->FindDescendantByName("Box")), good);
    ASSERT_EQ(good->MoveItem(InsertAt::kTop), good);  // the new library gets it before the other one fails
    // Each of these moves has to fail. Box is the hard one: good.vi stands first in it and can go
    // over, then lost.vi has no file, so the new library has to give good.vi back. The fourth goes
    // to a library that has no file itself.
    const std::pair<const char*, CProjectItem*> kMoves[] = {
        {"b.vi", other}, {"a.vi", other}, {"Box", other}, {"good.vi", closed}, {"c.vi", other}};
    for (const auto& [name, place] : kMoves) {
        CProjectItem* const item = project->FindDescendantByName(name);
        ASSERT_TRUE(item) << name;
        const LibraryItem* const member = item->GetLibraryMembership();
        CProjectItem* const parent = item->GetParent();
        // Cleared before each move so that an error left from the one before can't pass for a new
        // one.
        item->GetServerSite()->RecordError(0);
        EXPECT_EQ(item->MoveItem(InsertAt::kEnd, nullptr, place), nullptr) << name;
        uint32_t error = 0;
        EXPECT_EQ(item->GetServerSite()->GetRecordedError(&error), kHResultOK);
        EXPECT_NE(error, 0u) << name;
        // Both libraries are told to bring the project up to date. A half undone move would show
        // now as a missing or doubled item. The same item object, parent and membership must still
        // be there, and the old library keeps its three entries at the top: Box, a.vi and b.vi.
        its->ItemsChanged();
        others->ItemsChanged();
        ASSERT_EQ(project->FindDescendantByName(name), item);
        EXPECT_EQ(item->GetParent(), parent) << name;
        EXPECT_EQ(item->GetLibraryMembership(), member) << name;
        EXPECT_EQ(NamesBelow(library), "Box a.vi b.vi ") << name;
        EXPECT_EQ(NamesBelow(project->FindDescendantByName("Box")), "good.vi lost.vi ") << name;
        EXPECT_EQ(its->root.GetChildren().size(), 3u) << name;
        EXPECT_TRUE(others->root.GetChildren().empty()) << name;
    }
    // The same item does move once the other library can take it, so the refusals above weren't
    // caused by the item. Its membership now belongs to the new library, and Box keeps only
    // lost.vi.
    EXPECT_EQ(good->MoveItem(InsertAt::kEnd, nullptr, other), good);
    EXPECT_EQ(NamesBelow(other), "good.vi ");
    EXPECT_EQ(NamesBelow(project->FindDescendantByName("Box")), "lost.vi ");
    ASSERT_TRUE(good->GetLibraryMembership());
    EXPECT_EQ(&good->GetLibraryMembership()->library, others);
    CProjectItem* added = nullptr;
    // Adding a new file has to pass the same checks as moving one. A missing file is refused, and
    // so is one that says it belongs to another library; neither leaves an item behind.
    EXPECT_EQ(other->AddItemForPath(P(folder / "gone.vi"), &added), kErrNotFound);
    SaveVI<Counts>(folder, "foreign.vi", 1);
    uint32_t opened = 0;
    ASSERT_EQ(0, ROpenFile(AutoPath(P(folder / "foreign.vi")), 0, &opened, nullptr, nullptr));
    EXPECT_EQ(0, RAdd(HandleOf(std::string("\0\0\0\1\1M", 6)), opened, FourCC("LIBN"), 0, nullptr));
    EXPECT_EQ(0, RCloseFile(opened));
    EXPECT_EQ(other->AddItemForPath(P(folder / "foreign.vi"), &added), 43) << "another library has it";
    EXPECT_EQ(added, nullptr);
    EXPECT_EQ(NamesBelow(other), "good.vi ");
    hold.reset();
    project->EndCreation();
    PumpThrice();
    EXPECT_TRUE(ListLinkObjs(FourCC("LIBR")).empty());
}

// All that it lists has the new name in front, whether it was in memory or not.
TEST_F(ProjectVIsTest, FollowALibraryThatIsMovedIntoAnotherOne) {
    folder.Write("Outer.qxlib", R"(<Library QXVersion="22308000"/>)");
    folder.Write("Inner.qxlib", R"(<Library QXVersion="22308000"><Item Name="c.vi" Type="VI" URL="../c.vi"/>
        <Item Name="later.vi" Type="VI" URL="../later.vi"/><Item Name="lost.vi" Type="VI" URL="../lost.vi"/></Library>)");
    // What the two saved programs say about themselves: they are owned by Inner.qxlib and have a
    // link to it. Their files go on saying so after the library has been moved into the other one.
    const SavedMore belongs = {
        .links = 1,
        .addLinks = [&](SavedLinks& out) { out.AddBasic("VILB", "Inner.qxlib", 0, (folder / "Inner.qxlib").c_str()); },
        .owner = "Inner.qxlib"};
    for (const char* name : {"c.vi", "later.vi"}) SaveVI<Counts>(folder, name, 1, nullptr, 0, false, false, belongs);
    CProject* const project = Open(R"(<Item Name="My Computer" Type="My Computer">
        <Item Name="Outer.qxlib" Type="Library" URL="../Outer.qxlib"/>
        <Item Name="Inner.qxlib" Type="Library" URL="../Inner.qxlib"/></Item>)");
    ASSERT_TRUE(project);
    CProjectItem *const outer = project->FindDescendantByName("Outer.qxlib"),
                        *const inner = project->FindDescendantByName("Inner.qxlib"),
                        *const member = project->FindDescendantByName("c.vi");
    MgErr err = kErrNone;
    // Loads c.vi before the move, while later.vi is left alone until after it and lost.vi has no
    // file. These are the three states in which a member can be when its library gets a longer
    // name.
    VirtualInstrument* const vi = member->Resolve(&err);
    ASSERT_TRUE(vi);
    std::optional<VIHold> hold(*vi);
    const auto* const library = dynamic_cast<QXLibrary*>(GetLinkTarget(*inner));
    // Reads the names anew at each call: the library's, that of the program in memory and that of
    // the last entry, which can't be loaded. The result is compared as one string before and after
    // the moves.
    const auto names = [&] {
        return library->GetIdentity().GetDisplayString() + " " + vi->Identity().GetDisplayString() + " " +
               library->root.GetChildren().back()->member->GetIdentity().GetDisplayString();
    };
    ASSERT_EQ(inner->MoveItem(InsertAt::kEnd, nullptr, outer), inner);
    EXPECT_EQ(names(), "Outer.qxlib:Inner.qxlib Outer.qxlib:Inner.qxlib:c.vi Outer.qxlib:Inner.qxlib:lost.vi");
    EXPECT_EQ(library->GetOwner(), GetLinkTarget(*outer));
    // This file still names Inner.qxlib alone as its owner, but it is loaded as a member of the
    // nested library. That must not make it a bad program.
    const VirtualInstrument* const later = project->FindDescendantByName("later.vi")->Resolve(&err);
    ASSERT_TRUE(later);
    EXPECT_FALSE(IsVIBad(*later, kOwnBadReasons));
    EXPECT_EQ(inner->GetLibraryMembership()->member->GetRefee(), library);
    EXPECT_EQ(NamesBelow(inner), "c.vi later.vi lost.vi ");
    // Out of the outer library again, the prefix has to go from all three names and the library
    // has no owner any more.
    ASSERT_EQ(inner->MoveItem(InsertAt::kEnd, nullptr, project->FindTargetItem()), inner);
    EXPECT_EQ(names(), "Inner.qxlib Inner.qxlib:c.vi Inner.qxlib:lost.vi");
    EXPECT_FALSE(library->GetOwner());
    EXPECT_EQ(NamesBelow(inner), "c.vi later.vi lost.vi ");
    hold.reset();
    project->EndCreation();
    PumpThrice();
}

// One within another one is opened with that.
TEST_F(ProjectVIsTest, AreShownByTheProjectOfALibrary) {
    folder.Write("Outer.qxlib", R"(<Library QXVersion="22308000">
        <Item Name="Inner.qxlib" Type="Library" URL="../Inner.qxlib"/></Library>)");
    // Names its container and also the path to it. Opening this file as a project can therefore
    // open the outer library and show this one below it.
    folder.Write("Inner.qxlib", R"(<Library QXVersion="22308000">
        <Property Name="ZD.Lib.ContainingLib" Type="Str">Outer.qxlib</Property>
        <Property Name="ZD.Lib.ContainingLibPath" Type="Str">../Outer.qxlib</Property>
        <Item Name="a.vi" Type="VI" URL="../a.vi"/></Library>)");
    MgErr err = kErrNone;
    CProject* const project = CProject::OpenLibraryAsProject(P(folder / "Inner.qxlib"), 0, &err, nullptr);
    ASSERT_EQ(err, kErrNone);
    const CProjectItem* const outer = project->GetLibraryOnlyItem();
    ASSERT_TRUE(outer);
    EXPECT_EQ(outer->GetName(), "Outer.qxlib");
    EXPECT_EQ(NamesBelow(outer), "Inner.qxlib ");
    EXPECT_EQ(NamesBelow(project->FindDescendantByName("Inner.qxlib")), "a.vi ");
    // Asking for the outer library now finds the project that is already open. It has been opened
    // twice by then, which is why EndCreation is called twice below.
    EXPECT_EQ(CProject::OpenLibraryAsProject(P(folder / "Outer.qxlib"), 0, &err, nullptr), project);
    project->EndCreation();
    project->EndCreation();
    PumpThrice();
    EXPECT_TRUE(CProject::All().empty());
    EXPECT_TRUE(ListLinkObjs(FourCC("LIBR")).empty());
}

TEST_F(ProjectVIsTest, AreNotThoseOfALibraryThatOnlyHasTheName) {
    // Two libraries with one name in two folders, each listing a member named after its folder.
    // While the first is open, the second can't be opened: the result is null with error 1445, and
    // not the project of the other file.
    for (const std::string place : {"a", "b"}) {
        std::filesystem::create_directories(folder / place);
        folder.Write(place + "/L.qxlib", R"(<Library QXVersion="22308000"><Item Name=")" + place +
                                             R"(.vi" Type="VI" URL="../a.vi"/></Library>)");
    }
    MgErr err = kErrNone;
    CProject* const project = CProject::OpenLibraryAsProject(P(folder / "a/L.qxlib"), 0, &err, nullptr);
    ASSERT_TRUE(project);
    EXPECT_FALSE(CProject::OpenLibraryAsProject(P(folder / "b/L.qxlib"), 0, &err, nullptr));
    EXPECT_EQ(err, 1445);
    project->EndCreation();
    PumpThrice();
    EXPECT_TRUE(CProject::All().empty());
}

// A name is free once the item with it has gone, unless somebody still uses that file.
TEST_F(ProjectVIsTest, TakeNamesThatAreFreeAgain) {
    // Three folders with a program and a library of the same names. Each library lists one member
    // that tells where it comes from, such as "of b.vi", so its name shows which file was really
    // read.
    for (const std::string place : {"a", "b", "c"}) {
        std::filesystem::create_directories(folder / place);
        SaveVI<Counts>(folder, (place + "/Main.vi").c_str(), 1, nullptr, 0, true);
        folder.Write(place + "/L.qxlib", R"(<Library QXVersion="22308000"><Item Name="of )" + place +
                                             R"(.vi" Type="VI" URL="../x.vi"/></Library>)");
    }
    CProject* const project = Open(R"(<Item Name="My Computer" Type="My Computer">
        <Item Name="A" Type="Folder"><Item Name="Main.vi" Type="VI" URL="../a/Main.vi"/>
        <Item Name="L.qxlib" Type="Library" URL="../a/L.qxlib"/></Item>
        <Item Name="B" Type="Folder"><Item Name="Main.vi" Type="VI" URL="../b/Main.vi"/>
        <Item Name="L.qxlib" Type="Library" URL="../b/L.qxlib"/></Item></Item>)");
    ASSERT_TRUE(project);
    // Both folders of the project have items with the same names, so a search has to start at the
    // folder. A search from the project couldn't say which one it found.
    const auto find = [&](const char* parent, const char* name) {
        return project->FindDescendantByName(parent)->FindDescendantByName(name);
    };
    MgErr err = kErrNone;
    VirtualInstrument* const first = find("A", "Main.vi")->Resolve(&err);
    ASSERT_TRUE(first);
    // Only one of the two can have the name in this context, and the one from a is loaded. The
    // library in B shows no members for the same reason.
    EXPECT_FALSE(find("B", "Main.vi")->Resolve(&err));
    EXPECT_EQ(err, kErrBadArg);
    EXPECT_EQ(NamesBelow(find("B", "L.qxlib")), "");
    {
        // The hold stands for somebody who uses the program. Its item is deleted, but the name
        // isn't free until the hold ends with this block, so B's program still can't be loaded
        // here.
        const VIHold isUsed(*first);
        project->FindDescendantByName("A")->DeleteItem();
        EXPECT_FALSE(find("B", "Main.vi")->Resolve(&err));
        Pump();
    }
    // With the hold gone, both names are free: B's program loads from its own file, and B's
    // library shows its member without being asked to.
    const VirtualInstrument* const second = find("B", "Main.vi")->Resolve(&err);
    ASSERT_TRUE(second);
    EXPECT_EQ(PathRef(second->Identity().GetPath()).ToString(PathRefFormatUnix()), folder / "b/Main.vi");
    EXPECT_EQ(NamesBelow(find("B", "L.qxlib")), "of b.vi ");

    CProjectItem* lost = nullptr;
    EXPECT_EQ(project->FindTargetItem()->AddItemForPath(P(folder / "lost/Main.vi"), &lost), kErrNone);
    project->FindDescendantByName("B")->DeleteItem();
    // The item added just before stands for this path although there is no file, so adding the
    // path again is refused even after B is gone.
    EXPECT_EQ(project->FindTargetItem()->AddItemForPath(P(folder / "lost/Main.vi"), &lost), kChildFileIsUsed);
    // The first pair is spelled out because the type of the list can't be deduced from bare
    // braces. A library without a file is added as well, only without members. Each one is deleted
    // at the end of its round, so that the next has the name free.
    for (const auto& [file, members] : {std::pair("c/L.qxlib", "of c.vi "), {"lost/L.qxlib", ""}}) {
        CProjectItem* added = nullptr;
        EXPECT_EQ(project->FindTargetItem()->AddItemForPath(P(folder / file), &added), kErrNone);
        ASSERT_TRUE(added);
        EXPECT_EQ(added->GetResolvedPath().ToString(PathRefFormatUnix()), folder / file);
        EXPECT_EQ(NamesBelow(added), members);
        added->DeleteItem();
    }
    project->EndCreation();
    PumpThrice();
    EXPECT_TRUE(ListLinkObjs(FourCC("LIBR")).empty());
}

// The folder item is bound to a directory on disk. A directory below it gets another name and then
// its old one again, and the items, the library and the loaded program have to follow both times.
TEST_F(ProjectVIsTest, MoveWithTheirFolderOnDisk) {
    std::filesystem::create_directories(folder / "Parts/Old");
    SaveVI<Counts>(folder, "Parts/Old/Main.vi", 1, nullptr, 0, true);
    folder.Write("Parts/Old/a.vi", "");
    folder.Write("Parts/Old/L.qxlib",
                 R"(<Library QXVersion="22308000"><Item Name="a.vi" Type="VI" URL="../a.vi"/></Library>)");
    CProject* const project = Open(R"(<Item Name="My Computer" Type="My Computer">
        <Item Name="Parts" Type="Folder" URL="../Parts"><Property Name="ZD.DISK" Type="Bool">true</Property></Item>
        </Item>)");
    ASSERT_TRUE(project);
    for (const char* const place : {"New", "Old"}) {
        MgErr err = kErrNone;
        // Loads the program before its directory is renamed, so that a program in memory has to
        // follow and not just an entry in the tree.
        EXPECT_TRUE(project->FindDescendantByName("Main.vi")->Resolve(&err));
        std::filesystem::rename(folder / (place[0] == 'N' ? "Parts/Old" : "Parts/New"),
                                folder / (std::string("Parts/") + place));
        // Handles the changes at once, so that the checks don't depend on when the monitor would
        // notice them.
        ProcessDiskChangesNow(project);
        const std::string path = folder / (std::string("Parts/") + place);
        EXPECT_EQ(NamesBelow(project->FindTargetItem()), "Parts ");
        EXPECT_EQ(NamesBelow(project->FindDescendantByName("Parts")), std::string(place) + " ");
        EXPECT_EQ(project->FindDescendantByName(place)->CountSubtree(), 4u);
        const CProjectItem* const library = project->FindDescendantByName("L.qxlib");
        // The text a.vi lies in the directory next to the library, but it is shown below the
        // library that lists it, after the rename too.
        EXPECT_EQ(NamesBelow(library), "a.vi ");
        EXPECT_EQ(library->GetResolvedPath().ToString(PathRefFormatUnix()), path + "/L.qxlib");
        const VirtualInstrument* const vi = project->FindDescendantByName("Main.vi")->Resolve(&err);
        ASSERT_TRUE(vi);
        EXPECT_EQ(PathRef(vi->Identity().GetPath()).ToString(PathRefFormatUnix()), path + "/Main.vi");
    }
    project->EndCreation();
    PumpThrice();
    EXPECT_TRUE(ListLinkObjs(FourCC("LIBR")).empty());
}

// On systems that ignore case, projects and libraries go on with names that their files don't have on disk.
TEST_F(ProjectVIsTest, AreFoundWithTheirLibrariesInAnyCase) {
    // The files on disk are tools.qxlib, inner.qxlib and read.vi, while the libraries and the
    // program refer to Tools.qxlib, Inner.qxlib and Read.vi. The links have to lead to one another
    // in spite of that.
    folder.Write("tools.qxlib", R"(<Library QXVersion="22308000"><Item Name="Read.vi" Type="VI" URL="../Read.vi"/>
        <Item Name="Inner.qxlib" Type="Library" URL="../Inner.qxlib"/></Library>)");
    folder.Write("inner.qxlib", R"(<Library QXVersion="22308000">
        <Property Name="ZD.Lib.ContainingLib" Type="Str">Tools.qxlib</Property>
        <Property Name="ZD.Lib.ContainingLibPath" Type="Str">../Tools.qxlib</Property>
        <Item Name="note" Type="LibraryData"/></Library>)");
    const SavedMore belongs = {
        .links = 1,
        .addLinks = [&](SavedLinks& out) { out.AddBasic("VILB", "Tools.qxlib", 0, (folder / "Tools.qxlib").c_str()); },
        .owner = "Tools.qxlib"};
    SaveVI<Counts>(folder, "read.vi", 1, nullptr, 0, false, false, belongs);
    // The project's own name for the library may be an older one.
    CProject* const project = Open(R"(<Item Name="My Computer" Type="My Computer">
        <Item Name="tools.qxlib" Type="Library" URL="../Tools.qxlib"/></Item>)");
    ASSERT_TRUE(project);
    // The project's file calls the item tools.qxlib, but its URL ends in Tools.qxlib, and that is
    // the name the item gets.
    EXPECT_EQ(NamesBelow(project->FindTargetItem()), "Tools.qxlib ");
    EXPECT_EQ(NamesBelow(project->FindDescendantByName("Tools.qxlib")), "Read.vi Inner.qxlib ");
    EXPECT_EQ(NamesBelow(project->FindDescendantByName("Inner.qxlib")), "note ");
    CProjectItem* const item = project->FindDescendantByName("Read.vi");
    MgErr err = kErrNone;
    const VirtualInstrument* const vi = item->Resolve(&err);
    ASSERT_TRUE(vi) << err;
    EXPECT_EQ(vi->Identity().GetDisplayString(), "Tools.qxlib:Read.vi");
    EXPECT_FALSE(vi->linkObj->IsBad());
    // A new name that differs only in its case is followed like any other.
    QualifiedName name;
    EXPECT_EQ(name.SetFromString("Tools.qxlib:READ.vi"), kErrNone);
    const AutoPath file(P(folder / "READ.vi"));
    EXPECT_EQ(vi->linkObj->UpdateName(vi->Identity().WithQualifiedName(name).WithPath(file), true), kErrNone);
    EXPECT_EQ(item->GetName(), "READ.vi");
    EXPECT_EQ(GetLinkTarget(*item), vi->linkObj);
    project->EndCreation();
    PumpThrice();
}

// The variable lies in a folder of a library within the one that is added.
TEST_F(ProjectVIsTest, ComeNotWithLibrariesOfBadVariables) {
    CProject* const project = Open(R"(<Item Name="My Computer" Type="My Computer"/>)");
    ASSERT_TRUE(project);
    const std::string head = "<?xml version='1.0' encoding='UTF-8'?>\n<Library QXVersion=\"22308000\">";
    folder.Write("Outer.qxlib", head + R"(<Item Name="Lost.qxlib" Type="Library" URL="../Lost.qxlib"/>
        <Item Name="Inner.qxlib" Type="Library" URL="../Inner.qxlib"/></Library>)");
    // Writes the inner library anew with another lower limit and asks whether the outer one may be
    // added. The upper limit is 5, so "6" gives a range that is upside down and is refused, while
    // "4" is fine. The missing Lost.qxlib doesn't matter.
    const auto add = [&](const std::string& least) {
        folder.Write("Inner.qxlib", head + R"(<Property Name="ZD.Lib.ContainingLib" Type="Str">Outer.qxlib</Property>
            <Property Name="ZD.Lib.ContainingLibPath" Type="Str">../Outer.qxlib</Property>
            <Item Name="F" Type="Folder"><Item Name="v" Type="Variable">
            <Property Name="featurePacks" Type="Str">Scaling</Property>
            <Property Name="Scaling:Type" Type="Str">Linear</Property>
            <Property Name="Scaling:RawMax" Type="Str">5</Property>
            <Property Name="Scaling:RawMin" Type="Str">)" +
                                        least + "</Property></Item></Item></Library>");
        return ValidateNewChild(*project->FindDescendantByName("My Computer"), kItemTypeLibrary, "Outer.qxlib",
                                P(folder / "Outer.qxlib"));
    };
    EXPECT_EQ(add("6"), kChildVariablesRefused);
    // The check has to read the libraries to find the variable. None of them may stay in memory
    // after a refusal, or the second call would meet the old contents.
    EXPECT_TRUE(ListLinkObjs(FourCC("LIBR")).empty());
    EXPECT_EQ(add("4"), kChildAllowed);
    project->EndCreation();
    PumpThrice();
}

TEST_F(ProjectVIsTest, StandOnceForEachFile) {
    // The same file stands directly below the machine and again in a folder of it. The whole
    // project is refused with the error of a damaged file, 74, and nothing of it stays open.
    const std::string twice = R"(<Item Name="My Computer" Type="My Computer">
        <Item Name="Main.vi" Type="VI" URL="../Main.vi"/><Item Name="F" Type="Folder">
        <Item Name="Main.vi" Type="VI" URL="../Main.vi"/></Item></Item>)";
    folder.Write("Twice.qxproj", "<Project Type=\"Project\" QXVersion=\"22308000\">" + twice + "</Project>");
    MgErr err = kErrNone;
    EXPECT_EQ(CProject::LoadProjectFromPath(P(folder / "Twice.qxproj"), 1, &err), nullptr);
    EXPECT_EQ(err, 74);
    EXPECT_TRUE(CProject::All().empty());
}

// One person adds a file to the project while another one begins to use it: version control puts both lines together.
TEST_F(ProjectVIsTest, TakeThePlaceOfADependency) {
    folder.Write("L.qxlib", R"(<Library QXVersion="22308000"/>)");
    CProject* const project = Open(R"(<Item Name="My Computer" Type="My Computer">
        <Item Name="Main.vi" Type="VI" URL="../Main.vi"/><Item Name="L.qxlib" Type="Library" URL="../L.qxlib"/>
        <Item Name="Dependencies" Type="Dependencies"><Item Name="F" Type="Folder">
        <Item Name="Main.vi" Type="VI" URL="../Main.vi"/></Item><Item Name="L.qxlib" Type="Library" URL="../L.qxlib"/>
        <Item Name="Other.vi" Type="VI" URL="../Other.vi"/></Item><Item Name="Builds" Type="Build"/></Item>)");
    ASSERT_TRUE(project);
    // Main.vi and L.qxlib are listed on the machine and as dependencies. The item on the machine
    // stays and the dependency goes, so the folder F is left empty, while Other.vi stands only
    // there and remains.
    EXPECT_EQ(NamesBelow(project->FindTargetItem()), "Main.vi L.qxlib Dependencies Builds ");
    EXPECT_EQ(NamesBelow(project->FindDescendantByName("Dependencies")), "F Other.vi ");
    EXPECT_EQ(NamesBelow(project->FindDescendantByName("F")), "");
    project->EndCreation();
}

// Another machine has files of its own, even where its module isn't installed.
TEST_F(ProjectVIsTest, StandOnceMoreForAnUnknownMachine) {
    SaveVI<Counts>(folder, "Main.vi", 1);
    CProject* const project = Open(R"(<Item Name="RT" Type="Acme RT"><Item Name="Main.vi" Type="VI" URL="../Main.vi"/>
        </Item><Item Name="My Computer" Type="My Computer"><Item Name="Main.vi" Type="VI" URL="../Main.vi"/></Item>)");
    ASSERT_TRUE(project);
    MgErr err = kErrNone;
    // The search starts at the machine, since another item with this name stands before it in the
    // project. That the file is also listed on the unknown machine must not keep it from loading
    // here.
    EXPECT_TRUE(project->FindTargetItem()->FindDescendantByName("Main.vi")->Resolve(&err)) << err;
    project->EndCreation();
}

// Its window has the buttons that stop it.
TEST_F(ProjectVIsTest, LeaveTheProgressOfAnotherLoadAlone) {
    CProject* project = nullptr;
    {
        // Stands for a load that is already under way when the project is opened. It has to be the
        // current one again after Open, and its next step must be told that nothing stops it.
        const LoadStateScope other(LinkId("Main.vi"), kLoadQuietly);
        project = Open("");
        EXPECT_EQ(PostLoadProgress(kLoadsItem, LinkId("Main.vi"), PathRef()), kNothingStops);
    }
    ASSERT_TRUE(project);
    project->EndCreation();
}

TEST_F(ProjectVIsTest, ReadAndWritePropertiesOfItems) {
    CProject* const project = Open("");
    ASSERT_TRUE(project);
    {
        CProjectItem& item = *project;
        // Writes a value as the property "p", checks in which kind it is stored, and reads it back
        // as an equal variant. All calls use the same property, so each also shows that a new kind
        // replaces the old one. The variant that is read belongs to the caller and is deleted
        // here.
        const auto roundTrip = [&](const auto& value, const TDImpPtr& type, qxProjectPropType kind) {
            QxVariant given;
            EXPECT_EQ(given.SetContents(&value, type), kErrNone);
            EXPECT_EQ(SetItemProperty(item, "p", given, true), kErrNone);
            EXPECT_EQ(item.GetDataItem()->GetPropertyType("p"), kind);
            QxVariant* read = nullptr;
            bool found = false;
            EXPECT_EQ(GetPropertyAsVariant(*item.GetDataItem(), "p", &read, &found), kErrNone);
            EXPECT_TRUE(found && QxVariant::IsEqual(read, &given));
            delete read;
        };
        roundTrip(int32_t{-5}, GetInt32TDR(), kIntProp);
        // More than a signed 32-bit number can hold, whose limit is 2147483647, so it shows that
        // unsigned values are kept as such.
        roundTrip(uint32_t{4000000000}, GetUInt32TDR(), kUIntProp);
        // There is no room for this in 32 bits, so it is stored in binary form and still comes
        // back as the same 64-bit number.
        roundTrip(int64_t{1} << 40, GetInt64TDR(), kBinProp);
        roundTrip(0.5, GetFloat64TDR(), kDblProp);
        roundTrip(uint8_t{1}, GetBooleanTDR(), kBoolProp);

        // XML has no room for some bytes.
        const std::pair<std::string, qxProjectPropType> texts[] = {{"m\xC3\xBC <&>\r\n\t", kStrProp},
                                                                   {"", kStrProp},
                                                                   {std::string("a\0\1", 3), kBinProp},
                                                                   {"m\xFC", kBinProp}};
        for (const auto& [text, kind] : texts) {
            const AutoDSHandle<LStrHandle> handle(StdStringToLStrHandle(text));
            roundTrip(handle.Get(), GetStringTDR(), kind);
            std::string file, its;
            // Writes the document and loads it again from the written text, because reading from
            // the data in memory wouldn't show what XML does to the characters.
            EXPECT_EQ(WriteDocument(*project->GetDocument(), 0x22308000, &file), kHResultOK);
            std::shared_ptr<CProjectData> saved;
            ASSERT_EQ(LoadDomFromBuffer(P(folder / "Lab.qxproj"), file.substr(3), &saved), kErrNone);
            EXPECT_EQ(saved->GetRootItem()->GetString("p", &its), kHResultOK);
            EXPECT_EQ(its, text);
        }

        item.GetDataItem()->SetString("text", "abc", true);
        QxVariant* read = nullptr;
        bool found = true;
        // The property was stored as a plain string, not from a variant, and can be read as one
        // all the same. A caller who doesn't care whether it exists may pass null for the last
        // argument.
        EXPECT_EQ(GetPropertyAsVariant(*item.GetDataItem(), "text", &read, nullptr), kErrNone);
        EXPECT_EQ(TextOf(*read), "abc");
        // A property that doesn't exist is no error: the call succeeds, sets found to false and
        // clears the pointer. Both had other values before, so the check shows that they are
        // really written.
        EXPECT_EQ(GetPropertyAsVariant(*item.GetDataItem(), "none", &read, &found), kErrNone);
        EXPECT_FALSE(found || read);
        // Binary data that isn't a stored variant gives an error and a null pointer, so there is
        // nothing to delete.
        item.GetDataItem()->SetBin("bad", "no variant", true);
        EXPECT_NE(GetPropertyAsVariant(*item.GetDataItem(), "bad", &read, nullptr), kErrNone);
        EXPECT_EQ(read, nullptr);
    }
}

// What a file says is not to be trusted.
TEST_F(ProjectVIsTest, StayClosedWhenTheFileIsDamaged) {
    // The text ends in the middle of a tag. That gives 74, while a file that doesn't exist gives
    // 7, so callers can tell the two apart.
    folder.Write("Bad.qxproj", "<Project Type=\"Project\"><Item");
    MgErr err = kErrNone;
    EXPECT_EQ(CProject::LoadProjectFromPath(P(folder / "Bad.qxproj"), 1, &err), nullptr);
    EXPECT_EQ(err, 74);
    EXPECT_EQ(CProject::LoadProjectFromPath(P(folder / "None.qxproj"), 1, &err), nullptr);
    EXPECT_EQ(err, 7);
    // An unknown type and a URL that makes no sense spoil only their own item, and the project
    // still opens. The program without a URL is in the tree, but resolving it gives null and an
    // error.
    CProject* const project = Open(R"(<Item Name="x" Type="No Such Type" URL="::::"/>
        <Item Name="My Computer" Type="My Computer"><Item Name="Lost.vi" Type="VI"/></Item>)");
    ASSERT_TRUE(project);
    EXPECT_EQ(project->FindDescendantByName("Lost.vi")->Resolve(&err), nullptr);
    EXPECT_NE(err, kErrNone);
    project->EndCreation();
}

}  // namespace
