// What programs ask of projects, their items and libraries, as nodes do it.
#include <deque>

#include "FuzzTexts.h"
#include "InstalledProject.h"
#include "UDClass/SavedClasses.h"
#include "context/Above.h"
#include "context/ContextConfig.h"
#include "context/QXContext.h"
#include "debugger/ErrorTools.h"
#include "heapobjs/ObjectProperties.h"
#include "libraries/ProjectDataProperty.h"
#include "mgcore/DataBuffers.h"
#include "mgcore/Endianizer.h"
#include "mgcore/MemoryManager.h"
#include "project/DeferAddSpecialDependencies.h"
#include "project/FileBindings.h"
#include "project/IProject.h"
#include "project/IconOverlays.h"
#include "project/ItemIdentifiers.h"
#include "project/PluginPrograms.h"
#include "project/ProjectItemUI.h"
#include "project/ProjectRefs.h"
#include "project/ProjectUtils.h"
#include "qxrt/ImageData.h"
#include "qxrt/References.h"
#include "server/MethodCalls.h"
#include "server/ProjectRefs.h"
#include "server/RequestTypes.h"
#include "server/SerialRequests.h"
#include "tdcore/QXData.h"
#include "tdcore/QXDataPtr.h"
#include "tdcore/QxVariant.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDArray.h"
#include "typedesc/ObjectClasses.h"
#include "typedesc/TDTable.h"
#include "variable/VariableManager.h"
#include "vi/VI.h"
#include "windows/Windows.h"

namespace {

// Asks for properties and methods by number, as nodes do. The helpers that return a new reference
// put it into `refnums`, unless their comment says otherwise, so that a failed check in the middle
// of a test doesn't leave a project held.
class ProjectCallsTest : public InstalledProjectTest {
protected:
    void SetUp() override {
        InstalledProjectTest::SetUp();
        application = ResolveQXAppRef(UINT32_MAX);
        ASSERT_TRUE(application);
    }
    void TearDown() override {
        // A reference keeps its project open, so these go before the application and before the
        // base class takes the rest down. The pumping afterwards lets the events run in which
        // projects close.
        for (const uint32_t refnum : refnums) ReleaseServerRef(refnum);
        application = {};
        PumpThrice();
        InstalledProjectTest::TearDown();
    }

    // Sends a request for a single property, read or written in place through `data`. Two errors
    // can come back, one from the call itself and one in the request. The call's own is preferred,
    // so 0 means that both were fine.
    MgErr Access(uint32_t refnum, uint32_t property, const TDImpPtr& type, void* data, bool reads = true) const {
        PropEntry entry;
        entry.flags = reads ? uint32_t{PropEntry::kRead} : 0;
        entry.id = property;
        entry.type = type;
        entry.data = data;
        VectorRequest request;
        request.options = options;
        request.entries = &entry;
        request.count = 1;
        const MgErr err = application->ProjAttrVector(refnum, request);
        return err ? err : request.error;
    }
    // A failed read is reported with the property's number but doesn't end the test; the caller
    // then compares whatever text is in the local value.
    std::string Text(uint32_t refnum, uint32_t property) const {
        QXLocalValue text(GetStringTDR());
        EXPECT_EQ(0, Access(refnum, property, text.type, text.data)) << std::hex << property;
        std::string result;
        text.GetString(&result);
        return result;
    }
    // Gives the plain number, also where the property is a reference, and records nothing for
    // release. Tests use it directly where they expect an error or 0; for a reference that is
    // really handed out Ref is the one to call.
    uint32_t Number(uint32_t refnum, uint32_t property, MgErr expected = kErrNone) const {
        uint32_t number = 0;
        EXPECT_EQ(expected, Access(refnum, property, GetUInt32TDR(), &number)) << std::hex << property;
        return number;
    }
    // A 0 stands for "there is none" and isn't recorded. The same item asked for twice is recorded
    // twice, as each answer is released on its own.
    uint32_t Ref(uint32_t refnum, uint32_t property) {  // which the test releases
        const uint32_t found = Number(refnum, property);
        if (found) refnums.push_back(found);
        return found;
    }
    // The third value keeps a refused request apart from a plain "no": a check for 0 fails if the
    // property couldn't be read.
    int32_t Bool(uint32_t refnum, uint32_t property) const {  // -1 for an error
        uint8_t on = 0;
        return Access(refnum, property, GetBooleanTDR(), &on) ? -1 : on;
    }
    // Records what the array holds before the caller sees it, so the numbers may be used until
    // teardown without being released by hand.
    std::vector<uint32_t> Refs(uint32_t refnum, uint32_t property) {
        QXLocalArray all(kTCUInt32);
        EXPECT_EQ(0, Access(refnum, property, all.type, all.data)) << std::hex << property;
        std::vector<uint32_t> found;
        // The elements are read as signed numbers; the cast brings back the same 32 bits, also for
        // a refnum with its highest bit set.
        for (int32_t i = 0; i < all.ArrayElementCount(); i++)
            found.push_back(static_cast<uint32_t>(all.Element(i).GetInt32()));
        refnums.insert(refnums.end(), found.begin(), found.end());
        return found;
    }
    // The place in `given` decides what a parameter means. In the calls here the first is the
    // method's result, and an empty entry keeps the place of one that is left out, so that those
    // after it don't move forward.
    MgErr Do(uint32_t refnum, uint32_t method, const std::vector<MethodParameter>& given) const {
        CalledMethod call(method, given);
        call.options = options;
        return application->ProjDoMethod(refnum, call);
    }
    // Asks the application, not the project, so it goes through AppAttrVector with the
    // application's own refnum. An application without such an item is expected to leave `item` at
    // 0 and set the error 1; the helper then returns 0 and records nothing.
    uint32_t MachineOf(uint32_t applicationRefnum) {  // its item in the project that it belongs to
        uint32_t item = 0;
        PropEntry entry;
        entry.flags = PropEntry::kRead;
        entry.id = 134;
        entry.type = GetUInt32TDR();
        entry.data = &item;
        VectorRequest request;
        request.options = options;
        request.entries = &entry;
        request.count = 1;
        // If the refnum doesn't resolve, the 1 below makes the check fail instead of calling
        // through an empty reference.
        const Held<AppRefCore> its = ResolveQXAppRef(applicationRefnum);
        EXPECT_EQ(0, its ? its->AppAttrVector(applicationRefnum, request) : 1);
        EXPECT_EQ(item ? 0 : 1, request.error);
        return item ? refnums.emplace_back(item) : 0;
    }
    // The file is given relative to the test's folder. Parameter 0 takes the new refnum and
    // parameter 1 is the path. With an expected error the refnum normally stays 0, which callers
    // check as well, since a reference handed out along with an error would be lost.
    uint32_t OpenByApplication(uint32_t method, const std::string& file, MgErr expected = kErrNone) {
        uint32_t refnum = 0;
        QXLocalValue path(GetPathTDR());
        EXPECT_EQ(0, P(folder / file).CopyToPath(static_cast<Path*>(path.data)));
        CalledMethod call(method, {{GetUInt32TDR(), &refnum}, {path.type, path.data}});
        EXPECT_EQ(expected, application->AppDoMethod(application->selfRefnum, call));
        if (refnum) refnums.push_back(refnum);
        return refnum;
    }
    // Makes another reference at each call, also for an item that already has one. With equal
    // names in the project the caller depends on which one the search finds first.
    uint32_t Item(CProject& project, const char* name) {
        return refnums.emplace_back(NewItemRefnum(*application, project.FindDescendantByName(name)));
    }

    Held<AppRefCore> application;
    std::vector<uint32_t> refnums;
    // Goes into each request that Access, Do and MachineOf send. Tests set it to 0 to ask as
    // another machine would, and have to set it back before they go on with local requests.
    uint32_t options = kLocalRequest;
};

constexpr uint32_t kName = 0x35B53C01, kType = 0x35B53C11, kItsVI = 0x35B53C1D;

// Goes down from the project to its items and a VI, then back up by parent and project to where it
// started. After that it asks for contexts, checks what is refused to other machines, and closes
// the project while references to its items are still held.
TEST_F(ProjectCallsTest, ProgramsWalkThroughAProjectAndOpenItsVIs) {
    constexpr uint32_t kOpenProject = 2067, kAllItems = 0x27109420, kProjectName = 0x27109401, kParent = 0x35B53C09,
                       kItsProject = 0x35B53C05, kTargets = 0x35B53C1A;
    // Main.vi alone gets a file, as its VI is opened below. Read.vi is just listed, and for that
    // its name and type in the project's text are enough.
    SaveVI<EndsAtOnce>(folder, "Main.vi", 0);
    CProject* const project = Open(R"(<Item Name="My Computer" Type="My Computer">
        <Item Name="Parts" Type="Folder"><Item Name="Read.vi" Type="VI" URL="../Read.vi"/></Item>
        <Item Name="Main.vi" Type="VI" URL="../Main.vi"/></Item>)");
    ASSERT_TRUE(project);
    const uint32_t refnum = OpenByApplication(kOpenProject, "Lab.qxproj");
    // Comes after the reference has been opened, so that something holds the project when its
    // ordinary lifetime begins.
    project->StartNormalLifetimeManagement();
    EXPECT_EQ(Text(refnum, kProjectName), "Lab.qxproj");
    std::string items;
    uint32_t main = 0;
    for (const uint32_t item : Refs(refnum, kAllItems)) {
        const std::string name = Text(item, kName);
        items += name + " (" + Text(item, kType) + ") ";
        if (name == "Main.vi") main = item;
    }
    // An item comes before what it contains, and siblings keep the order of the project's text:
    // Parts is followed by its own Read.vi, and then comes Main.vi, which lies beside Parts.
    EXPECT_EQ(items, "My Computer (My Computer) Parts (Folder) Read.vi (VI) Main.vi (VI) ");
    EXPECT_EQ(Refs(refnum, kTargets).size(), 1u);
    const Held<VIRef> vi = ResolveVIRef(Ref(main, kItsVI));
    ASSERT_TRUE(vi && vi->IsOpen());
    EXPECT_EQ(vi->VI()->Identity().GetName(), "Main.vi");
    // The way up from Main.vi ends at a refnum of its own, so the numbers themselves can't be
    // compared. CompareProjRefs tells whether both stand for the same thing.
    EXPECT_EQ(1, CompareProjRefs(refnum, Ref(Ref(main, kParent), kItsProject)));

    constexpr uint32_t kTarget = 0x27109421, kContext = 0x2710900D, kContextWithoutChanges = 0x27109048;
    const uint32_t target = Ref(refnum, kTarget);
    // Both methods give a reference to an application for the target. They differ in the flag of
    // its context, which is expected for kContextWithoutChanges and must be missing for the other.
    for (const uint32_t method : {kContext, kContextWithoutChanges}) {
        uint32_t its = 0;
        EXPECT_EQ(0, Do(refnum, method, {{GetUInt32TDR(), &its}, {GetUInt32TDR(), const_cast<uint32_t*>(&target)}}));
        const uint32_t flags = GetContextFlags(ContextOfAppRefnum(its));
        EXPECT_EQ(method == kContextWithoutChanges, bool(flags & kApplyChanges_NoParticipation));
        EXPECT_EQ(1, CompareProjRefs(target, MachineOf(its)));
        // Released in each turn and not at teardown, so neither application is still held by the
        // test when the project is closed further down.
        ReleaseServerRef(its);
    }
    constexpr uint32_t kRefreshDependencies = 0x6851E401;
    EXPECT_EQ(0, Do(target, kRefreshDependencies, {}));

    constexpr uint32_t kRemoveSection = 0x27109034;
    uint8_t isGone = 0;
    QXLocalValue section(GetStringTDR());
    section.SetString("Never written");
    // Removing a section that was never there counts as done: the call has no error and the answer
    // is true.
    EXPECT_EQ(0, Do(refnum, kRemoveSection, {{GetBooleanTDR(), &isGone}, {section.type, section.data}}));
    EXPECT_EQ(1, isGone);

    // Other machines run nothing by a path of their own, nor open what no list allows.
    constexpr uint32_t kCallbackPath = 0x2710940A;
    QXLocalValue path(GetPathTDR());
    // The expected error chooses who asks: kErrForbidden goes with options 0, kErrNone with
    // kLocalRequest. As the local turn is the last one, `options` is right again for what follows.
    for (const MgErr err : {MgErr{kErrForbidden}, MgErr{kErrNone}}) {
        options = err ? 0 : uint32_t{kLocalRequest};
        EXPECT_EQ(err, Access(refnum, kCallbackPath, path.type, path.data, false));
    }
    ContextConfig config = *GetContextConfig(application->context);
    // A later rule overrides an earlier one: "+*" allows each VI and "-Main.vi" takes this one out
    // again. It has already been opened locally above, which must not help the other machine. The
    // rest of the configuration is a copy of what the context had.
    config.viAccess = {"+*", "-Main.vi"};
    SetContextConfig(application->context, config);
    options = 0;
    EXPECT_EQ(0u, Number(main, kItsVI, kErrForbidden));
    options = kLocalRequest;

    constexpr uint32_t kClose = 0x27109002;
    EXPECT_EQ(0, Do(refnum, kClose, {}));
    // The item is gone after the pumping although `main` hasn't been released. The number then
    // leads to kErrNoObject and not to some other item.
    PumpThrice();
    EXPECT_EQ(0u, Number(main, kParent, kErrNoObject)) << "the item has gone";
    ReleaseServerRef(refnum);
    // A number that has been released is unknown from then on, so a second release is answered
    // with an error.
    EXPECT_EQ(kErrNoObject, ProjRefRelease(refnum));
}

// A request may run a program, whose own requests would otherwise wait for the end of that one.
TEST_F(ProjectCallsTest, WhatARequestRunsDoesNotWaitForIt) {
    constexpr uint32_t kParent = 0x35B53C09;
    CProject* const project = Open(R"(<Item Name="My Computer" Type="My Computer"/>)");
    ASSERT_TRUE(project);
    const uint32_t usual = Item(*project, "My Computer");
    uint32_t forCallee = 0, parent = 0;
    {
        // Refnums made while this object lives are the ones meant for a called program. The block
        // ends it before anything is asked, so what counts is how the refnum was made and not when
        // it is used. Both refnums stand for the same item.
        const RefsForCallee made;
        forCallee = Item(*project, "My Computer");
    }
    // Not done by Access, as the request needs a place for `pending`. One that has to wait answers
    // kErrInProgress and leaves an AsyncRef there. It is killed at once, because the entry and the
    // request that it belongs to end with this call.
    const auto ask = [&](uint32_t refnum) {
        AsyncRef* pending = nullptr;
        PropEntry entry;
        entry.flags = PropEntry::kRead;
        entry.id = kParent;
        entry.type = GetUInt32TDR();
        entry.data = &parent;
        VectorRequest request;
        request.entries = &entry;
        request.count = 1;
        request.pending = &pending;
        const MgErr err = application->ProjAttrVector(refnum, request);
        if (pending) KillQXObjAsyncRef(pending);
        return err ? err : request.error;
    };
    MethodRequest outer;
    // While the inner function runs, the outer request holds its turn with the application. An
    // ordinary reference therefore has to wait, and if the program waited in earnest neither of
    // the two could end. The reference for the callee is answered within that turn.
    EXPECT_EQ(0, RunInTurn(*application, true, outer, [&](MethodRequest&) {
                  EXPECT_EQ(ask(usual), kErrInProgress);
                  EXPECT_EQ(ask(forCallee), 0);
                  // Recorded before the next question, which writes its own answer over `parent`.
                  // The refnum itself is passed by value, so asking with it is fine.
                  refnums.push_back(parent);
                  EXPECT_EQ(ask(parent), 0) << "what the program gets of it is like it";
                  return kErrNone;
              }));
    project->EndCreation();
}

// Programs that end with their application keep nothing open.
TEST_F(ProjectCallsTest, ReferencesGoWithTheirApplication) {
    CProject* const project = Open(R"(<Item Name="My Computer" Type="My Computer"/>)");
    ASSERT_TRUE(project);
    MgErr err = kErrNone;
    // A second context beside the one of the test, with an application of its own. The refnum is
    // made for that application, so it isn't in `refnums`: closing the context has to release it.
    QXContext* const context = QXContext::Open(&err, MakeUniqueContextName());
    ASSERT_TRUE(context);
    const uint32_t refnum = NewItemRefnum(*ApplicationOf(context->GetNumber()), project, kProjectRefClass);
    project->EndCreation();
    PumpThrice();
    // Creation has ended and the events have run, so the refnum is what keeps the project here.
    // Without this check the last one could succeed because the project had closed too early.
    EXPECT_EQ(CProject::All().size(), 1u);
    context->CloseNow();
    // The refnum is invalid as soon as the context has closed, while the project itself goes with
    // the events that are pumped next.
    EXPECT_EQ(GetItemOfRefnum(refnum), nullptr);
    PumpThrice();
    EXPECT_TRUE(CProject::All().empty());
}

// Opens a library by its path alone and reads it through the same calls as the items of a project:
// its names, version and members with their scope, then what can be written and what can't.
TEST_F(ProjectCallsTest, LibrariesOpenWithoutAProject) {
    constexpr uint32_t kOpenLibrary = 2085, kDisplayName = 0x4D10E800, kVersion = 0x4D10E801, kMembers = 0x35B53C08,
                       kScope = 0x4D10E401, kLock = 0x4D10E403, kQualifiedName = 0x4D10E81D, kIsPacked = 0x4D10E823,
                       kAddress = 0x35B53C1C;
    // Neither a.vi nor b.vi is written as a file, since this test asks just for what the library
    // says of its members. "Hidden" has a scope of its own, the other direct members have none, so
    // both cases are seen below.
    folder.Write("Tools.qxlib", R"(<?xml version='1.0' encoding='UTF-8'?>
<Library QXVersion="22308000"><Property Name="ZD.Lib.Version" Type="Str">3.1.0.7</Property>
<Property Name="ZD.Lib.LocalName" Type="Str">Tools for all</Property>
<Item Name="Hidden" Type="Folder"><Property Name="ZD.LibItem.Scope" Type="Int">2</Property>
<Item Name="b.vi" Type="VI" URL="../b.vi"/></Item>
<Item Name="a.vi" Type="VI" URL="../a.vi"/>
<Item Name="web" Type="Hyperlink"><Property Name="ZD.Address" Type="Str">http://lab/</Property></Item>
<Item Name="odd" Type="Hyperlink"><Property Name="ZD.Address" Type="Bin"
    >)D#!!!!!!!%!#!!Q`````Q!"!!!!!!!+;(2U=$IP,W%"9A!!!!!</Property></Item></Library>)");
    EXPECT_EQ(OpenByApplication(kOpenLibrary, "Lost.qxlib", kErrNotFound), 0u);
    const uint32_t library = OpenByApplication(kOpenLibrary, "Tools.qxlib");
    ASSERT_TRUE(library);
    PumpThrice();  // the reference keeps it
    EXPECT_EQ(Text(library, kDisplayName), "Tools for all");
    EXPECT_EQ(Text(library, kQualifiedName), "Tools.qxlib");
    EXPECT_EQ(Bool(library, kIsPacked), 0);
    QXLocalArray version(kTCUInt16);
    EXPECT_EQ(0, Access(library, kVersion, version.type, version.data));
    ASSERT_EQ(version.ArrayElementCount(), 4);
    EXPECT_EQ(version.Element(3).GetInt32(), 7);
    // The same property can also be asked for with the type that the class declares for it. Here
    // the first element, 3, is enough to see that the data fit that type.
    const QXLocalValue forHosts(QXObjClassPropertyTD(kLibraryRefClass, kVersion));
    EXPECT_EQ(0, Access(library, kVersion, forHosts.type, forHosts.data));
    EXPECT_EQ(forHosts.Element(0).GetInt32(), 3);
    std::string scopes;
    // Just the direct members are listed, so b.vi inside of Hidden is missing. Hidden answers the
    // 2 from its property; the other three say nothing about their scope and get 1.
    for (const uint32_t member : Refs(library, kMembers)) {
        uint32_t scope = 0;
        uint8_t isInherited = 0;
        EXPECT_EQ(0, Do(library, kScope,
                        {{GetUInt32TDR(), &scope},
                         {GetUInt32TDR(), const_cast<uint32_t*>(&member)},
                         {GetBooleanTDR(), &isInherited}}));
        scopes += Text(member, kName) + " " + std::to_string(scope) + " ";
    }
    EXPECT_EQ(scopes, "Hidden 2 a.vi 1 web 1 odd 1 ");
    // Asked for anew, which gives further references. The order is that of the file, so index 2 is
    // "web" and index 3 is "odd".
    const std::vector<uint32_t> members = Refs(library, kMembers);
    EXPECT_EQ(Text(members[2], kAddress), "http://lab/");
    EXPECT_EQ(Text(members[3], kAddress), "http://a\1b") << "XML has no room for it";
    uint32_t lock = 0;
    EXPECT_EQ(0, Do(library, kLock, {{GetUInt32TDR(), &lock}}));
    EXPECT_EQ(lock, 1u);
    constexpr uint32_t kMark = 0x4D10E81A;
    uint8_t on = 1;
    // This property can be written as well as read: the value has to be seen by the next request.
    EXPECT_EQ(0, Access(library, kMark, GetBooleanTDR(), &on, false));
    EXPECT_EQ(Bool(library, kMark), 1);
    // None of these takes a text, and each has an error of its own. The tests hold on to the exact
    // numbers, because programs get to see them.
    const std::pair<uint32_t, MgErr> kWrites[] = {{kDisplayName, 1043}, {kVersion, 53}, {kQualifiedName, 1029}};
    for (const auto& [property, err] : kWrites) {
        QXLocalValue text(GetStringTDR());
        EXPECT_EQ(err, Access(library, property, text.type, text.data, false)) << std::hex << property;
    }
}

// A library may be reached through a linked folder or a linked file and must have the same
// qualified name by each way. A second file that merely shares the contents is a different matter
// and is refused.
TEST_F(ProjectCallsTest, LibrariesOpenByEachWayToTheirFile) {
    constexpr uint32_t kOpenLibrary = 2085, kQualifiedName = 0x4D10E81D;
    std::filesystem::create_directory(folder / "disk");
    // The link's target is relative to where the link lies, so data/ is another name for disk/,
    // and data/Outer.qxlib is the same file as disk/Outer.qxlib.
    std::filesystem::create_directory_symlink("disk", folder / "data");
    const std::string head = "<?xml version='1.0' encoding='UTF-8'?>\n<Library QXVersion=\"22308000\">";
    folder.Write("disk/Outer.qxlib",
                 head + R"(<Item Name="Inner.qxlib" Type="Library" URL="../Inner.qxlib"/></Library>)");
    // Inner names the library around it and where that one lies. Opened on its own it can
    // therefore still answer "Outer.qxlib:Inner.qxlib".
    folder.Write("disk/Inner.qxlib", head + R"(<Property Name="ZD.Lib.ContainingLib" Type="Str">Outer.qxlib</Property>
        <Property Name="ZD.Lib.ContainingLibPath" Type="Str">../Outer.qxlib</Property></Library>)");
    folder.Write("Linked.qxlib", head + "</Library>");
    std::filesystem::create_symlink("../Linked.qxlib", folder / "disk/Linked.qxlib");
    // References from the first turn are held until teardown. The second turn, by data/, thus asks
    // for libraries that are already open under another path, and mustn't take them for others
    // that happen to have the same name.
    for (const std::string place : {"disk/", "data/"}) {
        EXPECT_EQ(Text(OpenByApplication(kOpenLibrary, place + "Linked.qxlib"), kQualifiedName), "Linked.qxlib");
        EXPECT_EQ(Text(OpenByApplication(kOpenLibrary, place + "Outer.qxlib"), kQualifiedName), "Outer.qxlib");
        EXPECT_EQ(Text(OpenByApplication(kOpenLibrary, place + "Inner.qxlib"), kQualifiedName),
                  "Outer.qxlib:Inner.qxlib");
    }
    std::filesystem::create_directory(folder / "backup");
    // A hard link has the same contents but lies in another folder. The URL "../Inner.qxlib"
    // counts from the library's file, so from here it would mean backup/Inner.qxlib and not
    // disk/Inner.qxlib. As Outer.qxlib is already open, the name is taken.
    std::filesystem::create_hard_link(folder / "disk/Outer.qxlib", folder / "backup/Outer.qxlib");
    EXPECT_EQ(OpenByApplication(kOpenLibrary, "backup/Outer.qxlib", kErrNameIsTaken), 0u) << "its members lie there";
}

// One library within another. Both have data by the name "limit".
class NestedLibrariesTest : public ProjectCallsTest {
protected:
    void SetUp() override {
        ProjectCallsTest::SetUp();
        const std::string head = "<?xml version='1.0' encoding='UTF-8'?>\n<Library QXVersion=\"22308000\">";
        // Beside its items the outer library has two properties of its own, a number and a
        // reference to its "limit", for the tests that ask for a library without an item.
        folder.Write("Outer.qxlib", head + R"(<Property Name="Count" Type="Int">7</Property>
            <Property Name="first" Type="Ref">/limit</Property><Item Name="limit" Type="LibraryData"/>
            <Item Name="Inner.qxlib" Type="Library" URL="../Inner.qxlib"/></Library>)");
        folder.Write("Inner.qxlib", head + R"(<Property Name="ZD.Lib.ContainingLib" Type="Str">Outer.qxlib</Property>
            <Property Name="ZD.Lib.ContainingLibPath" Type="Str">../Outer.qxlib</Property>
            <Item Name="deep" Type="LibraryData"/><Item Name="limit" Type="LibraryData"/></Library>)");
        CProject* const project = Open(R"(<Item Name="My Computer" Type="My Computer">
            <Item Name="Outer.qxlib" Type="Library" URL="../Outer.qxlib"/></Item>)");
        // "deep" stands in Inner.qxlib alone, so finding it shows that the project has loaded
        // Outer and, through it, Inner.
        ASSERT_TRUE(project && project->FindDescendantByName("deep"));
        // The three references are made before the project's normal lifetime begins, and teardown
        // releases them. Tests may use them without a check for 0.
        outer = Item(*project, "Outer.qxlib");
        inner = Item(*project, "Inner.qxlib");
        deep = Item(*project, "deep");
        project->StartNormalLifetimeManagement();
    }
    static constexpr uint32_t kOwner = 0x35B53C3A;
    uint32_t outer = 0, inner = 0, deep = 0;
};

// Asked again and again for what lies around it, a member has to come to the outermost library and
// then get 0, by either of the two properties.
TEST_F(NestedLibrariesTest, LeadOutwardsToAnEnd) {
    for (const uint32_t around : {0x35B53C20u, kOwner}) {
        std::string way;
        // The right way is "Inner.qxlib Outer.qxlib ", 24 characters. The limit of 50 ends the
        // loop should the references ever lead in a circle: with names of this length it stops
        // after five.
        for (uint32_t at = Ref(deep, around); at && way.size() < 50; at = Ref(at, around)) way += Text(at, kName) + " ";
        EXPECT_EQ(way, "Inner.qxlib Outer.qxlib ") << std::hex << around;
    }
    EXPECT_EQ(Bool(outer, 0x35B53C39), 0);
}

TEST_F(NestedLibrariesTest, HaveTheirOwnData) {
    // Looks for data by name in one library and returns the name of the library that owns what was
    // found. The owner tells the two items called "limit" apart, which their own names can't do.
    const auto find = [&](uint32_t library, const char* name, MgErr expected) {
        QXLocalValue text(GetStringTDR());
        EXPECT_EQ(0, text.SetString(name));
        uint32_t found = 0;
        EXPECT_EQ(expected, Do(library, 0x4D10E413, {{GetUInt32TDR(), &found}, {text.type, text.data}})) << name;
        return found ? Text(Ref(refnums.emplace_back(found), kOwner), kName) : "";
    };
    EXPECT_EQ(find(outer, "limit", 0), "Outer.qxlib");
    EXPECT_EQ(find(inner, "limit", 0), "Inner.qxlib");
    // A search stays within its own library: "deep" belongs to Inner, so Outer answers with the
    // error 90 and without a reference.
    EXPECT_EQ(find(outer, "deep", 90), "");
}

// Without an item programs ask for the library itself.
TEST_F(NestedLibrariesTest, TellTheirOwnProperties) {
    constexpr uint32_t kScope = 0x4D10E401, kGet = 0x4D10E404, kNames = 0x4D10E407;
    uint32_t none = 0;
    // The pointer serves as the item's parameter and also tells the cases apart. A 0 asks for the
    // library itself, `deep` is a member of inner, and for outer it is an error, since it belongs
    // to the library within.
    const std::tuple<uint32_t, uint32_t*, MgErr> kEntries[] = {
        {outer, &none, 0}, {inner, &deep, 0}, {outer, &deep, 1055}};
    for (const auto& [library, item, expected] : kEntries) {
        uint32_t scope = 0;
        EXPECT_EQ(expected, Do(library, kScope, {{GetUInt32TDR(), &scope}, {GetUInt32TDR(), item}}));
        // Scope is 1 for "deep", which has no scope of its own in the file. It stays 0 for the
        // library itself and also where the call fails.
        EXPECT_EQ(expected || item == &none ? 0u : 1u, scope) << "the library's top has none";
        QXLocalArray names(kTCString);
        EXPECT_EQ(expected, Do(library, kNames, {{names.type, names.data}, {GetUInt32TDR(), item}}));
        // Outer has at least its properties "Count" and "first". For "deep" there are fewer than
        // two names and after an error none, so the count alone shows whether the library itself
        // was asked.
        EXPECT_EQ(item == &none, names.ArrayElementCount() >= 2);
    }
    // Both properties exist, but just "Count" is a number. "first" was saved as a reference, so it
    // isn't read as a number and stands as 0 in this comparison.
    for (const auto& [property, expected] : {std::pair{"Count", 7}, {"first", 0}}) {
        QXLocalValue name(GetStringTDR()), answer(GetVariantTDR());
        EXPECT_EQ(0, name.SetString(property));
        uint8_t isThere = 0;
        EXPECT_EQ(0,
                  Do(outer, kGet, {{GetBooleanTDR(), &isThere}, {name.type, name.data}, {answer.type, answer.data}}));
        EXPECT_TRUE(isThere) << property;
        const QxVariant* const its = *static_cast<QxVariant**>(answer.data);
        EXPECT_EQ(expected, its && its->Type().IsNumeric() ? QXDataPtr(its->Type(), its->Data()).GetInt32() : 0);
    }
}

TEST_F(ProjectCallsTest, MembersOfLibrariesReferToEachOther) {
    constexpr uint32_t kGet = 0x4D10E404;
    // The references in A are paths from the library's top: "near" leads to B, which lies beside A
    // in Set, and "far" to C, outside of Set.
    folder.Write("Tools.qxlib", R"(<?xml version='1.0' encoding='UTF-8'?><Library QXVersion="22308000">
<Item Name="Set" Type="Folder"><Item Name="A" Type="Folder"><Property Name="near" Type="Ref">/Set/B</Property>
<Property Name="far" Type="Ref">/C</Property></Item><Item Name="B" Type="Folder"/></Item>
<Item Name="C" Type="Folder"/></Library>)");
    folder.Write("Others.qxlib", R"(<?xml version='1.0' encoding='UTF-8'?><Library QXVersion="22308000"/>)");
    CProject* const project = Open(R"(<Item Name="My Computer" Type="My Computer">
        <Item Name="Tools.qxlib" Type="Library" URL="../Tools.qxlib"/>
        <Item Name="Others.qxlib" Type="Library" URL="../Others.qxlib"/></Item>)");
    ASSERT_TRUE(project && project->FindDescendantByName("Set"));
    // Reads a property of A through its library and returns the name of the item that it refers
    // to, or an empty text if there is no reference. The library is looked up at each call, as A
    // changes to another one in the middle of the test.
    const auto find = [&](const char* property) -> std::string {
        QXLocalValue name(GetStringTDR()), answer(GetVariantTDR());
        EXPECT_EQ(0, name.SetString(property));
        uint8_t isThere = 0, isSaved = 0;
        uint32_t first = Item(*project, "A");
        CProjectItem* const library = project->FindDescendantByName("A")->GetLibraryItem(LibraryOf::kAny);
        EXPECT_EQ(0, Do(refnums.emplace_back(NewItemRefnum(*application, library, kLibraryRefClass)), kGet,
                        {{GetBooleanTDR(), &isThere},
                         {name.type, name.data},
                         {answer.type, answer.data},
                         {GetBooleanTDR(), &isSaved},
                         {GetUInt32TDR(), &first}}));
        const QxVariant* const its = *static_cast<QxVariant**>(answer.data);
        if (!its || !its->Type().IsRefnum()) return "";
        // The variant holds just the number. The reference behind it is for the caller to release,
        // so it is recorded before its name is asked for.
        return Text(refnums.emplace_back(*static_cast<const uint32_t*>(its->Data())), kName);
    };
    EXPECT_EQ(find("near") + find("far"), "BC");
    CProjectItem* const set = project->FindDescendantByName("Set");
    // The move gives back the same item and not a copy, so pointers to it and its members stay
    // good.
    EXPECT_EQ(set->MoveItem(InsertAt::kEnd, nullptr, project->FindDescendantByName("Others.qxlib")), set);
    // B has moved along with A and is still found. C has stayed behind in Tools.qxlib, and a
    // reference doesn't lead from one library into another, so "far" gives nothing.
    EXPECT_EQ(find("near") + find("far"), "B") << "both have moved";
    project->EndCreation();
}

// Writes the four bytes with the highest first, whatever the order of the machine: Word(1) is 00
// 00 00 01, and Word(32 << 16 | 32) is 00 20 00 20.
std::string Word(uint32_t value) {
    std::string bytes;
    for (int shift = 24; shift >= 0; shift -= 8) bytes += static_cast<char>(value >> shift);
    return bytes;
}

// Files have the bytes of the image data, packed or not, or the image data themselves.
TEST_F(ProjectCallsTest, LibrariesHaveIconsOfTheirOwn) {
    constexpr uint32_t kOpenLibrary = 2085, kIcon = 0x4D10E409, kItemIcon = 0x35B53C03;
    const TDImpPtr& type = LazyInitTDRTableEntry(371);
    std::string pixels(128, '\0');
    // One byte differs from 0, so these pixels can't be taken for an empty image or for the icon
    // that a library gets without one of its own.
    pixels[1] = '\x5A';
    // Image data as they lie in a file. The Word(128) is the count in front of the pixels and has
    // to agree with their length, or what follows would be read from the wrong place.
    const std::string record =
        Word(0) + Word(1) + Word(128) + pixels + Word(0) + Word(0) + Word(0) + Word(32 << 16 | 32);
    // Takes an icon through the whole way: flattened, written as a binary property into a new
    // library's file, opened, and asked for by the method. It returns the pixels of the plain
    // image. `missing` cuts bytes off the end to get a damaged file.
    const auto pixelsOf = [&](const char* file, const QxVariant& icon, size_t missing) {
        LStrHandle flat = nullptr;
        EXPECT_EQ(0, QxVariantFlattenExp(&icon, &flat, kRunningVersion));
        CProjectDataProperty property(nullptr);
        property.Set(kBinProp, std::string(reinterpret_cast<const char*>((*flat)->str), (*flat)->cnt - missing));
        // The property has its own copy of the bytes by now, made by the std::string above.
        DSDisposeHandle(reinterpret_cast<UHandle>(flat));
        std::string text;
        // The text of a binary property can contain characters that mean something in XML, so it
        // is escaped before it goes between the tags.
        AppendEscaped(&text, property.ToFileText(), kContentEscapes);
        folder.Write(file,
                     "<?xml version='1.0' encoding='UTF-8'?>\n<Library QXVersion=\"22308000\"><Property "
                     "Name=\"ZD.Lib.Icon\" Type=\"Bin\">" +
                         text + "</Property></Library>");
        const uint32_t library = OpenByApplication(kOpenLibrary, file);
        QXLocalValue colored(type), plain(type), ofItem(type);
        EXPECT_EQ(0, Access(library, kItemIcon, type, ofItem.data)) << "the first to draw anything";
        // The method has several places for images: the first is left out here, the second takes
        // the colored image and the third the plain one, whose pixels are compared.
        EXPECT_EQ(0, Do(library, kIcon, {{{}, nullptr}, {type, colored.data}, {type, plain.data}})) << file;
        EXPECT_EQ(colored.Element(1).GetInt32(), 8);
        std::string found;
        for (int32_t i = 0; i < plain.Element(2).ArrayElementCount(); i++)
            found += static_cast<char>(plain.Element(2).Element(i).GetInt32());
        return found;
    };
    QxVariant bytes, packed, data;
    QXLocalArray array(kTCUInt8);
    // First form: the record as an array of bytes, just as it is.
    EXPECT_EQ(0, array.SetNumericArray(kTCUInt8, record.data(), static_cast<int32_t>(record.size())));
    EXPECT_EQ(0, bytes.SetContents(array.data, array.type));
    EXPECT_EQ(pixelsOf("Bytes.qxlib", bytes, 0), pixels);
    // Second form: the same record packed, again as an array of bytes. The reader of the icon has
    // to find out by itself which of the two it has.
    const std::string block = Packed(record);
    QXLocalArray packedArray(kTCUInt8);
    EXPECT_EQ(0, packedArray.SetNumericArray(kTCUInt8, block.data(), static_cast<int32_t>(block.size())));
    EXPECT_EQ(0, packed.SetContents(packedArray.data, packedArray.type));
    EXPECT_EQ(pixelsOf("Packed.qxlib", packed, 0), pixels);
    // Third form: the image data themselves. The record is read into a value of that type, and
    // because Word writes the highest byte first, the reader gets the swapping endianizer.
    QXLocalValue value(type);
    MemInputBuf in(record.data(), record.size());
    QXDataReader reader(&in, kRunningVersion, 0, GetSwappingEndianizer());
    MgErr err = kErrNone;
    type.ReadData(reader, value.data, 1, &err);
    EXPECT_EQ(0, err);
    EXPECT_EQ(0, data.SetContents(value.data, type));
    EXPECT_EQ(pixelsOf("Data.qxlib", data, 0), pixels);
    // With its last 50 bytes gone the record can't be read to its end. The library then shows a
    // full icon that isn't the one in the file, and the check after it, with an empty variant,
    // shows that this is the same icon as without any.
    const std::string ofType = pixelsOf("Damaged.qxlib", bytes, 50);
    EXPECT_EQ(ofType.size(), pixels.size());
    EXPECT_NE(ofType, pixels);
    EXPECT_EQ(pixelsOf("None.qxlib", {}, 0), ofType);
}

// As an image holds one: texts, paths, names and identities, the number of the library's path, and the library.
TEST_F(ProjectCallsTest, LibrariesOpenFromDataWithoutAFile) {
    constexpr uint32_t kFromData = 2450, kQualifiedName = 0x4D10E81D, kFirstPath = 4;
    // A length, the characters and a zero byte that the length doesn't count: "Given.qxlib" takes
    // 4 + 11 + 1 = 16 bytes.
    const auto text = [](const std::string& its) { return Word(static_cast<uint32_t>(its.size())) + its + '\0'; };
    const std::string texts = text("Given.qxlib") + text("{ABC740D6-F254-4BBC-5675-8858F35B820E}"),
                      paths = Word(0) + Word(0), names = Word(1) + Word(0), identities = Word(kFirstPath) + Word(0);
    // Twelve words, 48 bytes, which come last in the data. Some of the lengths cut off below are
    // chosen by this size.
    const std::string library = Word(0x8F219B25) + Word(2) + Word(0x22308000) + Word(9) + Word(0) + Word(0) + Word(1) +
                                Word(0) + Word(0) + Word(0) + Word(0) + Word(0);
    const auto open = [&](uint32_t path, size_t missing) {
        std::string bytes;
        // The sizes of the four lists come first, and the lists follow in the same order. That
        // order has to be the same in both places, as nothing else in the data marks where a list
        // begins.
        for (const std::string* const list : {&texts, &paths, &names, &identities})
            bytes += Word(static_cast<uint32_t>(list->size()));
        bytes += texts + paths + names + identities + Word(path) + library;
        QXLocalArray data(kTCUInt8);
        const auto size = static_cast<int32_t>(bytes.size() - missing);
        EXPECT_EQ(0, data.SetNumericArray(kTCUInt8, bytes.data(), size));
        uint32_t refnum = 0;
        CalledMethod call(kFromData, {{GetUInt32TDR(), &refnum}, {data.type, data.data}});
        const MgErr err = application->AppDoMethod(application->selfRefnum, call);
        if (refnum) refnums.push_back(refnum);
        return std::pair(err, refnum);
    };
    EXPECT_EQ(open(77, 0).first, kErrBadArg) << "there is no such path";
    // The data have 16 + 59 + 24 + 4 + 48 = 151 bytes. Without 48 the library is gone, without 52
    // the path's number too, and without 60 the identities as well. Taking away 120 ends within
    // the texts, and 150 leaves a single byte. Each must give an error.
    for (const size_t missing : {1, 30, 48, 52, 60, 120, 150}) EXPECT_NE(open(kFirstPath, missing).first, 0) << missing;
    const auto [err, refnum] = open(kFirstPath, 0);
    ASSERT_EQ(err, 0);
    EXPECT_EQ(Text(refnum, kQualifiedName), "Given.qxlib");
}

TEST_F(ProjectCallsTest, NewLibrariesLieInNoFile) {
    constexpr uint32_t kNewXControl = 2097, kNewDAzav = 2098, kNewClass = 2191, kNewInterface = 2461,
                       kQualifiedName = 0x4D10E81D, kIsInterface = 0x97D7019;
    // Makes a library by name, by file or by neither. The second parameter is left out, and
    // without a file the path is a null pointer with its type still given.
    const auto make = [&](uint32_t method, const std::string& name, const std::string& file) {
        uint32_t refnum = 0;
        QXLocalValue text(GetStringTDR());
        text.SetString(name);
        PathRef path(file, PathRefFormatUnix());
        Path its = &path;
        CalledMethod call(method, {{GetUInt32TDR(), &refnum},
                                   {},
                                   {GetStringTDR(), text.data},
                                   {GetPathTDR(), file.empty() ? nullptr : &its}});
        EXPECT_EQ(0, application->AppDoMethod(application->selfRefnum, call)) << method;
        refnums.push_back(refnum);
        return refnum;
    };
    // The class's name comes from the text or, if that is empty, from the file. "Animal" gets the
    // suffix added, while "Eats.qxclass" has it already and keeps it as it is.
    const uint32_t animal = make(kNewClass, "Animal", ""), dog = make(kNewClass, "", folder / "Dog.qxclass"),
                   eats = make(kNewInterface, "Eats.qxclass", "");
    EXPECT_EQ(Text(animal, kQualifiedName), "Animal.qxclass");
    EXPECT_EQ(Text(dog, kQualifiedName), "Dog.qxclass");
    EXPECT_EQ(Text(eats, kQualifiedName), "Eats.qxclass");
    EXPECT_EQ(Bool(animal, kIsInterface), 0);
    EXPECT_EQ(Bool(eats, kIsInterface), 1);
    // The path is just where the class would be saved: making it writes nothing.
    EXPECT_FALSE(std::filesystem::exists(folder / "Dog.qxclass"));
    // Without a name and a file each new library gets a name that no other has. Both references
    // are held until teardown, so the two exist at the same time.
    for (const uint32_t method : {kNewXControl, kNewDAzav})
        EXPECT_NE(Text(make(method, "", ""), kQualifiedName), Text(make(method, "", ""), kQualifiedName));
}

// To load a VI runs events, which may close the project of the item that it belongs to.
TEST_F(ProjectCallsTest, ProjectsCloseOnceNobodyWorksOnThem) {
    CProject* const project = Open(R"(<Item Name="My Computer" Type="My Computer"/>)");
    ASSERT_TRUE(project);
    // Kept because `project` mustn't be used after it has closed; looking for the GUID shows
    // whether the project is still there.
    const QXGuidType id = project->GetGUID();
    {
        // Holds the project in the way that work on it does. Creation ends and events run while it
        // lives, and the project must still be found; after the block the next events close it.
        const DeferAddSpecialDependencies works(project, GetProjectImpl(), false);
        project->EndCreation();
        PumpThrice();
        EXPECT_TRUE(FindProjectItemByGUID(id));
    }
    PumpThrice();
    EXPECT_FALSE(FindProjectItemByGUID(id));
}

// Of interfaces that a class has in common with its parents each counts once.
TEST_F(ProjectCallsTest, ClassesTellTheirRelativesAndMembers) {
    constexpr uint32_t kOpenClass = 2190, kClassName = 0x97D7002, kParentClass = 0x97D7003, kChildren = 0x97D7004,
                       kIsInterface = 0x97D7019, kFind = 0x97D6C0F;
    // Box reaches Shape twice, by Solid and by Flat, so "Area.vi" has to count once. "Turn.vi"
    // stands in Flat and in Other, which aren't related, and so can't be decided.
    SaveClass(folder, "Shape", {.methods = {{"Area.vi"}, {"Make.vi", true}}, .isInterface = true});
    SaveClass(folder, "Solid", {.parents = {"Shape.qxclass"}, .isInterface = true});
    SaveClass(folder, "Flat", {.parents = {"Shape.qxclass"}, .methods = {{"Turn.vi"}}, .isInterface = true});
    SaveClass(folder, "Other", {.methods = {{"Turn.vi"}}, .isInterface = true});
    SaveClass(folder, "Thing", {.methods = {{"Name.vi"}}});
    SaveClass(
        folder, "Box",
        {.parents = {"Thing.qxclass", "Solid.qxclass", "Flat.qxclass", "Other.qxclass"}, .methods = {{"Open.vi"}}});
    const uint32_t box = OpenByApplication(kOpenClass, "Box.qxclass");
    ASSERT_TRUE(box);
    EXPECT_EQ(Text(box, kClassName), "Box.qxclass");
    // Of the four parents that Box has, three are interfaces. The parent class is Thing, the one
    // that isn't.
    const uint32_t thing = Ref(box, kParentClass);
    EXPECT_EQ(Text(thing, kClassName), "Thing.qxclass");
    const std::vector<uint32_t> children = Refs(thing, kChildren);
    ASSERT_EQ(children.size(), 1u);
    EXPECT_EQ(Text(children[0], kClassName), "Box.qxclass");
    // A class without a parent answers 0 and no error. For an interface the question itself is
    // wrong, hence the error 1709 below.
    EXPECT_EQ(Number(thing, kParentClass), 0u);
    const uint32_t shape = OpenByApplication(kOpenClass, "Shape.qxclass");
    EXPECT_EQ(Bool(shape, kIsInterface), 1);
    EXPECT_EQ(Number(shape, kParentClass, 1709), 0u);

    struct {
        const char* name;
        bool searchesAncestors;
        MgErr err;
        const char* found;
    } const kSearches[] = {{"Open.vi", false, 0, "Box.qxclass:Open.vi"},
                           {"Name.vi", false, 0, ""},
                           {"Name.vi", true, 0, "Thing.qxclass:Name.vi"},
                           {"Area.vi", true, 0, "Shape.qxclass:Area.vi"},
                           {"Turn.vi", true, 1718, ""},
                           {"None.vi", true, 0, ""}};
    for (const auto& search : kSearches) {
        // Starts with 2, which is neither true nor false, so that nothing but an answer of exactly
        // 1 counts as found.
        uint8_t isFound = 2, above = search.searchesAncestors;
        QXLocalValue name(GetStringTDR()), path(GetPathTDR()), text(GetStringTDR());
        EXPECT_EQ(0, name.SetString(search.name));
        EXPECT_EQ(search.err, Do(box, kFind,
                                 {{GetBooleanTDR(), &isFound},
                                  {name.type, name.data},
                                  {GetBooleanTDR(), &above},
                                  {path.type, path.data},
                                  {text.type, text.data}}))
            << search.name;
        std::string found;
        text.GetString(&found);
        EXPECT_EQ(found, search.found) << search.name;
        EXPECT_EQ(isFound == 1, *search.found != 0) << search.name;
    }

    // The same by the class's file.
    constexpr uint32_t kListMembers = 2421;
    // Puts the error and the names into one text, so that a single comparison shows both, and also
    // that no names come with an error. Scope is a number of the caller's, and no reference to the
    // class is needed.
    const auto list = [&](const char* file, int32_t scope) {
        QXLocalArray names(MakeArrayTD(1, GetStringTDR()));
        QXLocalValue path(GetPathTDR());
        EXPECT_EQ(0, P(folder / file).CopyToPath(static_cast<Path*>(path.data)));
        CalledMethod call(
            kListMembers,
            {{{}, nullptr}, {names.type, names.data}, {{}, nullptr}, {path.type, path.data}, {GetInt32TDR(), &scope}});
        std::string all = std::to_string(application->AppDoMethod(application->selfRefnum, call));
        for (int32_t i = 0; i < names.ArrayElementCount(); i++) {
            std::string name;
            names.Element(i).GetString(&name);
            all += " " + name;
        }
        return all;
    };
    // The class's own members come first and then those of its ancestor Shape. The other two calls
    // fail, one for the scope 5 and one for a file that doesn't exist.
    EXPECT_EQ(list("Flat.qxclass", 1), "0 Turn.vi Area.vi Make.vi");
    EXPECT_EQ(list("Flat.qxclass", 5), "1602");
    EXPECT_EQ(list("Lost.qxclass", 1), "1598");
}

// Other machines don't get through the class what they may not open.
TEST_F(ProjectCallsTest, ClassesGiveTheirMethodsToWhoMayHaveThem) {
    constexpr uint32_t kOpenClass = 2190, kMembers = 0x35B53C08, kMethods = 0x97D7006;
    SaveClass(folder, "Thing", {.methods = {{"Name.vi"}, {"Open.vi"}}});
    for (const char* const method : {"Name.vi", "Open.vi"}) SaveMethod(folder, "Thing", method, DynamicPane());
    const uint32_t thing = OpenByApplication(kOpenClass, "Thing.qxclass");
    // Opens the VI of each member. The references stay in `refnums`, so the VIs remain loaded for
    // the rest of the test.
    for (const uint32_t member : Refs(thing, kMembers)) Ref(member, kItsVI);
    const std::vector<uint32_t> all = Refs(thing, kMethods);
    ASSERT_EQ(all.size(), 2u);
    // The Held that this comes from ends with the line. The plain reference stays good because of
    // the references recorded above.
    const VirtualInstrument& first = *ResolveVIRef(all[0])->VI();
    ContextConfig config = *GetContextConfig(application->context);
    // Both kinds of properties are switched on, so that a refusal below can come just from the
    // rules for VIs.
    config.appPropertiesEnabled = config.viPropertiesEnabled = true;
    options = 0;
    // All VIs allowed, none allowed, and one of the two refused. In the last case the program gets
    // an error and an empty list, not the part that it might have.
    for (const auto& rules : std::vector<std::vector<std::string>>{{"+*"}, {"-*"}, {"+*", "-Thing.qxclass:Open.vi"}}) {
        config.viAccess = rules;
        SetContextConfig(application->context, config);
        const bool isAllowed = rules == std::vector<std::string>{"+*"};
        const int32_t holds = first.purgeHoldCount;
        QXLocalArray methods(kTCUInt32);
        EXPECT_EQ(isAllowed ? MgErr{kErrNone} : MgErr{kErrForbidden},
                  Access(thing, kMethods, methods.type, methods.data));
        EXPECT_EQ(methods.ArrayElementCount(), isAllowed ? 2 : 0);
        // A reference that is handed out holds its VI once more, so the count goes up by 1 when
        // access is allowed. When it is refused the count has to be as before, also if a reference
        // had been made before the forbidden VI was met.
        EXPECT_EQ(first.purgeHoldCount, holds + isAllowed) << "nobody could close it";
        for (int32_t i = 0; i < methods.ArrayElementCount(); i++)
            refnums.push_back(static_cast<uint32_t>(methods.Element(i).GetInt32()));
    }
    options = kLocalRequest;
}

TEST_F(ProjectCallsTest, VariablesTellTheirSettings) {
    constexpr uint32_t kItsVariable = 0x35B53C0C;
    // Builds one saved property. The values are all texts, also numbers and "true", and the
    // requests below show how each is turned into the type of its property.
    const auto setting = [](const char* name, const char* value) {
        return std::string("<Property Name=\"") + name + "\" Type=\"Str\">" + value + "</Property>";
    };
    CProject* const project =
        Open(R"(<Item Name="My Computer" Type="My Computer"><Item Name="Level" Type="Variable">)" +
             setting("featurePacks", "Network,Alarming,Scaling") + setting("Alarming:Hi:Deadband", "0.05") +
             setting("Alarming:Hi:Enabled", "true") + setting("Alarming:Hi:Limit", "many") +
             setting("Network:BuffSize", "50") + "</Item></Item>");
    ASSERT_TRUE(project);
    const uint32_t folderItem = Item(*project, "My Computer"), variable = Ref(Item(*project, "Level"), kItsVariable);
    project->StartNormalLifetimeManagement();
    // An item that isn't a variable answers 0 without an error, so programs can ask any item.
    EXPECT_EQ(Number(folderItem, kItsVariable), 0u);
    ASSERT_TRUE(variable);
    // Properties are counted from kFirst, and those of the "Hi" alarm from kHi: whether it is on
    // at 0, its limit at 2 and its deadband at 3.
    constexpr uint32_t kFirst = 0x4F483C00, kHi = kFirst + 0x2B;
    EXPECT_EQ(Text(variable, kFirst), "Level");
    EXPECT_EQ(Number(variable, kFirst + 5), 50u);
    EXPECT_EQ(Bool(variable, kFirst + 0x21), 1) << "it has alarms";
    EXPECT_EQ(Bool(variable, kFirst + 0x1B), 0) << "and no log";
    EXPECT_EQ(Bool(variable, kHi), 1);
    EXPECT_EQ(Bool(variable, kFirst + 0x7F), 1) << "on the scan, unless it says otherwise";
    double deadband = 0;
    EXPECT_EQ(0, Access(variable, kHi + 3, GetFloat64TDR(), &deadband));
    // Saved as the fraction 0.05 and answered in percent, so 0.05 becomes 5.
    EXPECT_DOUBLE_EQ(deadband, 5);
    EXPECT_EQ(kErrBadArg, Access(variable, kHi + 2, GetFloat64TDR(), &deadband)) << "no number";
    // `deadband` is just a place to write to in this request and the next; its eight bytes are
    // enough for either type.
    EXPECT_EQ(static_cast<MgErr>(0x8BBB0035), Access(variable, kFirst + 0x22, GetBooleanTDR(), &deadband));
    EXPECT_EQ(1043, Access(variable, kFirst, GetUInt32TDR(), &deadband, false));
    uint32_t number = 0;
    EXPECT_EQ(static_cast<MgErr>(0x8BBB0053), Access(variable, kFirst + 0x8B, GetUInt32TDR(), &number));
    // The project's text gave this variable no data type. It gets one here straight in the item's
    // property bag, after the references were made, and the next request already has to see it.
    // The earlier 5 in `deadband` keeps a read that did nothing from looking like the 0 that is
    // expected.
    zd::variable::Variable typed;
    typed.SetName("Level");
    ASSERT_EQ(0, typed.SetDataType(GetFloat64TDR()));
    VariableToPropertyBag(typed, project->FindDescendantByName("Level")->GetDataItem().get());
    EXPECT_EQ(0, Access(variable, kFirst + 0x85, GetFloat64TDR(), &deadband));
    EXPECT_EQ(deadband, 0);
}

// It may stand in a library and in folders of the project, which have no part in its name.
TEST_F(ProjectCallsTest, AliasesAnswerForThePointsThatTheyStandFor) {
    constexpr uint32_t kItsVariable = 0x35B53C0C, kHasTime = 0x4F483C88, kMode = 0x4F483C8A, kChannel = 0x4F483C8B,
                       kPath = 0x4F483C8D;
    // The two errors answer a question that doesn't fit the variable: one for what just an alias
    // has, the other for what just a point has.
    constexpr auto kOnlyAliases = static_cast<MgErr>(0x8BBB0052), kOnlyPoints = static_cast<MgErr>(0x8BBB0053);
    // Each variable gets the same keys, also the channel "7". An alias that refuses to tell its
    // channel thus does so for being an alias and not because the value is missing.
    const auto variable = [](const char* name, const char* mode, const char* hasTime, const char* path) {
        std::string text = std::string("<Item Name=\"") + name + "\" Type=\"Variable\">";
        for (const auto& [key, value] : {std::pair{"featurePacks", "Industrial,Network"},
                                         {"Industrial:Mode", mode},
                                         {"Industrial:EnableTimestamp", hasTime},
                                         {"Industrial:ChannelIndex", "7"},
                                         {"Network:ProjectBinding", "True"},
                                         {"Network:ProjectPath", path}})
            text += SavedProperty(key, "Str", value);
        return text + "</Item>";
    };
    // The point has mode "1" and a timestamp, while both aliases say "False" for theirs. An answer
    // of 1 from an alias can then come from nowhere but the point.
    folder.Write("Tank.qxlib", "<?xml version='1.0' encoding='UTF-8'?><Library QXVersion=\"22308000\">" +
                                   variable("Level", "1", "True", "") + "</Library>");
    CProject* const project = Open(
        "<Item Name=\"My Computer\" Type=\"My Computer\"><Item Name=\"Parts\" Type=\"Folder\">"
        "<Item Name=\"Tank.qxlib\" Type=\"Library\" URL=\"../Tank.qxlib\"/></Item>" +
        variable("Shown", "2", "False", "/My Computer/Tank.qxlib/Level") +
        variable("Lost", "2", "False", "/My Computer/Level") + "</Item>");
    ASSERT_TRUE(project);
    const uint32_t point = Ref(Item(*project, "Level"), kItsVariable),
                   alias = Ref(Item(*project, "Shown"), kItsVariable), lost = Ref(Item(*project, "Lost"), kItsVariable);
    project->StartNormalLifetimeManagement();
    EXPECT_EQ(1, Bool(point, kHasTime));
    // "Shown" is found although Level's library lies in the folder Parts, which its path leaves
    // out. "Lost" leaves out the library too, finds no point, and so answers with 0.
    EXPECT_EQ(1, Bool(alias, kHasTime));
    EXPECT_EQ(0, Bool(lost, kHasTime)) << "the library's name is missing";
    // The mode is answered as one less than it is saved: "1" for the point gives 0, and "2" for
    // the alias gives 1.
    EXPECT_EQ(0u, Number(point, kMode));
    EXPECT_EQ(1u, Number(alias, kMode));
    EXPECT_EQ(7u, Number(point, kChannel));
    EXPECT_EQ(0u, Number(alias, kChannel, kOnlyPoints));
    EXPECT_EQ("/My Computer/Tank.qxlib/Level", Text(alias, kPath));
    EXPECT_EQ(0u, Number(point, kPath, kOnlyAliases));
}

// Stands in front of the engine's own face of an item and adds a menu to it. It answers for the
// menu itself and passes questions for other interfaces on to `engines`.
struct FaceWithMenu : IqxProjectItemNewMenu {
    HResult QueryInterface(const InterfaceId& id, void** out) override {
        if (id != kIqxProjectItemNewMenuId) return engines ? engines->QueryInterface(id, out) : kHResultFail;
        *out = this;
        return kHResultOK;
    }
    // Counts nothing, as the object is a member of the test and lives as long as that. No release
    // can destroy it.
    uint32_t AddRef() override { return 1; }
    uint32_t Release() override { return 1; }
    // Offers a single category, the type that the test later finds on new items. The array comes
    // from malloc and isn't freed here, so it passes to the caller.
    HResult GetMenuCategories(QXGuidType** out, uint32_t* count) override {
        *count = 1;
        *out = static_cast<QXGuidType*>(std::malloc(sizeof(QXGuidType)));
        **out = MakeGuid(9, 9, 9, 9);
        return kHResultOK;
    }
    // Filled by ShowMenuOf. The tests release it themselves, after they have taken this face off
    // the item.
    IUnknown* engines = nullptr;
};

// A module beside the engine's own.
class ProjectModulesTest : public ProjectCallsTest {
protected:
    void SetUp() override {
        // The module and the engine's own providers lie beside the running test, so their folders
        // are found from the path of its program and not from the current folder.
        const auto built = std::filesystem::read_symlink("/proc/self/exe").parent_path();
        std::filesystem::copy_file(built / "tests/wizards.so", folder / "wizards.pzx");
        const std::string own = built / "standins/Framework/Providers";
        // Both places are on the search path, separated by a colon: the engine's own providers
        // first, then the test's folder with the module.
        folder.Write("engine.conf",
                     "[QXRT]\nprojectProviderSearchPaths=\"" + own + ":" + folder.Path().string() + "\"\n");
        // The settings have to be written and named before the base class sets up the engine,
        // which is why its SetUp is called last here.
        settingsFile = folder / "engine.conf";
        ProjectCallsTest::SetUp();
    }
    // Its menu has what the module offers.
    void ShowMenuOf(CProjectItem& item) {
        // Puts `face` in place of the item's present face. The provider makes a new one with
        // `face` as its outer object and leaves its inner side in face.engines, so questions that
        // the menu doesn't answer still reach the engine's part.
        ItemIdentifier identity;
        item.GetIdentity(&identity);
        ASSERT_TRUE(item.GetItemUI());
        CpzProvider* const provider = CpzProvider::FindProvider(&identity);
        ASSERT_TRUE(provider);
        item.SetItemUI(nullptr);
        ASSERT_EQ(NewItemUI({identity, nullptr, *provider}, &face, &face.engines), kHResultOK);
        item.SetItemUI(&face);
    }
    // Belongs to the test, not to the item. An item that still had it when the test ends would
    // point to an object that is gone, so each test sets the item's face to nullptr first.
    FaceWithMenu face;
};
TEST_F(ProjectModulesTest, ProgramsMakeItemsAsModulesOfferThem) {
    constexpr uint32_t kProviders = 0x27109411, kProviderId = 0x46E29C01, kItsProject = 0x46E29C00,
                       kCreatable = 0x35B53C17, kTypeName = 0x2707F400, kTypeParent = 0x2707F404,
                       kTypeChildren = 0x2707F405, kCreate = 0x2707F000, kScan = 0x27109045, kState = 0x27109047;
    CProject* const project = Open(R"(<Item Name="My Computer" Type="My Computer"><Item Name="Parts" Type="Folder"/>
        </Item>)");
    ASSERT_TRUE(project);
    const uint32_t refnum = refnums.emplace_back(NewItemRefnum(*application, project, kProjectRefClass));
    uint32_t wizards = 0;
    // The engine's own providers are in the list too. The module is told apart by the beginning of
    // its identity.
    for (const uint32_t provider : Refs(refnum, kProviders))
        if (Text(provider, kProviderId).starts_with("{00000005-")) wizards = provider;
    ASSERT_TRUE(wizards);
    EXPECT_EQ(CompareProjRefs(Ref(wizards, kItsProject), refnum), 1);

    CProjectItem* const parts = project->FindDescendantByName("Parts");
    ShowMenuOf(*parts);
    const uint32_t item = refnums.emplace_back(NewItemRefnum(*application, parts));
    const std::vector<uint32_t> types = Refs(item, kCreatable);
    ASSERT_EQ(types.size(), 1u) << "what belongs into something that nobody offers isn't offered either";
    EXPECT_EQ(Text(types[0], kTypeName), "Rack");
    const std::vector<uint32_t> cards = Refs(types[0], kTypeChildren);
    ASSERT_EQ(cards.size(), 1u);
    // Leads from the child back to its parent by a new reference. Rack is now held twice, by
    // types[0] and by this one, and both have to go before it can.
    const uint32_t rack = Ref(cards[0], kTypeParent);
    EXPECT_EQ(CompareProjRefs(rack, types[0]), 1);
    uint32_t made = 0, state = 0;
    EXPECT_EQ(0, Do(cards[0], kCreate, {{GetUInt32TDR(), &made}}));
    refnums.push_back(made);
    // Here the new reference stands for Parts itself, the item whose menu was used.
    EXPECT_EQ(GetItemOfRefnum(made), parts);
    for (const uint32_t one : {types[0], rack}) ProjRefRelease(one);  // the tree goes, but not what is held of it
    EXPECT_EQ(Text(cards[0], kTypeName), "Card");
    // A type holds neither its parent nor the tree. With both references to Rack gone the card
    // still has its name but answers 0 for the parent.
    EXPECT_EQ(Number(cards[0], kTypeParent), 0u);

    EXPECT_EQ(0, Do(refnum, kScan, {}));
    uint32_t which = item;
    EXPECT_EQ(0, Do(refnum, kState, {{GetUInt32TDR(), &state}, {GetUInt32TDR(), &which}}));
    EXPECT_EQ(state, 42u);
    // The face comes off before its engine side is released, and both happen before the project
    // may close.
    parts->SetItemUI(nullptr);
    face.engines->Release();
    project->EndCreation();
}

TEST_F(ProjectModulesTest, FilesComeAsModulesBindThem) {
    CProject* const project = Open(R"(<Item Name="My Computer" Type="My Computer"><Item Name="Parts" Type="Folder"/>
        </Item>)");
    ASSERT_TRUE(project);
    CProjectItem* const parts = project->FindDescendantByName("Parts");
    EXPECT_EQ(AddFilesBindingMap(*parts).GetFilter(), "") << "nothing is offered there";
    ShowMenuOf(*parts);
    {
        // The bindings are made while the menu is on the item, and the block ends them before the
        // face is taken off. The same item had none before.
        const AddFilesBindingMap bindings(*parts);
        EXPECT_EQ(bindings.GetFilter(), "*.box;*.rack") << "cards are not on the menu";
        // Starts as true, so the first name shows that the call really sets it. Case doesn't
        // matter, the last suffix decides for "a.b.rack", and "a", which has no suffix, is taken
        // as one with "box".
        bool takesAny = true;
        for (const char* const name : {"a.Rack", "a.b.rack", "a"})
            EXPECT_TRUE(bindings.FindBindingsForFile(name, "box", &takesAny) && !takesAny) << name;
        // "rack" has no dot and no suffix is given in its place, "a.rack.txt" ends in another one,
        // and cards aren't offered.
        for (const char* const name : {"a.card", "rack", "a.rack.txt"})
            EXPECT_FALSE(bindings.FindBindingsForFile(name)) << name;
        CProjectItem* item = nullptr;
        // No binding fits "a.txt", which isn't an error: it comes in as a plain document. "a.rack"
        // becomes an item of the type that the module binds to it.
        EXPECT_EQ(0, AddFile(*parts, PathRef(folder / "a.txt", PathRefFormatUnix()), bindings, &item));
        ASSERT_TRUE(item);
        EXPECT_TRUE(item->IsOfType(kItemTypeDocument));
        EXPECT_EQ(0, AddFile(*parts, PathRef(folder / "a.rack", PathRefFormatUnix()), bindings, &item));
        ASSERT_TRUE(item);
        EXPECT_TRUE(item->IsOfType(MakeGuid(9, 9, 9, 9)));
    }
    parts->SetItemUI(nullptr);
    face.engines->Release();
    project->StartNormalLifetimeManagement();
}

// What isn't XML would keep the project from being saved.
TEST_F(ProjectCallsTest, TagSetsTakeOnlyXMLThatIsWellFormed) {
    constexpr uint32_t kBag = 0x35B53C2F, kSetXML = 0x5D1E4402, kGetXML = 0x5D1E4403;
    CProject* const project = Open(R"(<Item Name="My Computer" Type="My Computer"/>)");
    ASSERT_TRUE(project);
    const uint32_t bag = Ref(Item(*project, "My Computer"), kBag);
    project->StartNormalLifetimeManagement();
    QXLocalValue name(GetStringTDR()), text(GetStringTDR());
    EXPECT_EQ(0, name.SetString("layout"));
    // The first is complete, the second isn't closed and the third closes what was never opened.
    // The latter two are refused with the error 1.
    const std::pair<const char*, MgErr> kTexts[] = {{"<b>1</b>", 0}, {"<b>", 1}, {"</a>", 1}};
    for (const auto& [xml, err] : kTexts) {
        EXPECT_EQ(0, text.SetString(xml));
        EXPECT_EQ(err, Do(bag, kSetXML, {{{}, nullptr}, {name.type, name.data}, {text.type, text.data}})) << xml;
    }
    uint8_t isThere = 0;
    // After two refused texts the name "layout" is still there from the first one: a failed write
    // doesn't remove what was set before.
    EXPECT_EQ(0, Do(bag, kGetXML, {{GetBooleanTDR(), &isThere}, {name.type, name.data}, {text.type, text.data}}));
    EXPECT_TRUE(isThere);
}

// A property may name another item: programs write and read it as a reference to that.
TEST_F(ProjectCallsTest, PropertiesReferToOtherItems) {
    constexpr uint32_t kBag = 0x35B53C2F, kSet = 0x5D1E4401, kGet = 0x5D1E4400, kGetOfItem = 0x35B5380C;
    CProject* const project = Open(R"(<Item Name="My Computer" Type="My Computer">
        <Property Name="top" Type="Ref">/</Property><Item Name="Parts" Type="Folder"/></Item>)");
    ASSERT_TRUE(project);
    const uint32_t machine = Item(*project, "My Computer"), parts = Item(*project, "Parts"), bag = Ref(machine, kBag);
    project->StartNormalLifetimeManagement();
    QXLocalValue name(GetStringTDR()), value(GetVariantTDR());
    EXPECT_EQ(0, name.SetString("main part"));
    QxVariant given;
    // The number alone would be saved as a number. The type of an item reference tells the
    // property bag that it names an item.
    EXPECT_EQ(0, given.SetContents(&parts, QXObjClassType(QXObjClassTableIndex(kItemRefClass))));
    // The parameter's data is a pointer to a variant. It gets a copy, so `given` and the local
    // value each clean up their own.
    EXPECT_EQ(0, QxVariant::CopyInto(&given, static_cast<QxVariant**>(value.data)));
    EXPECT_EQ(0, Do(bag, kSet, {{{}, nullptr}, {name.type, name.data}, {value.type, value.data}}));
    CProjectDataItem& element = *project->FindDescendantByName("My Computer")->GetDataItem();
    // Looks past the calls at what is stored: a reference property, which can be saved, and not
    // the refnum, which means nothing in another run.
    EXPECT_EQ(element.GetPropertyType("main part"), kRefProp);
    std::string top;
    EXPECT_EQ(element.GetRefVerified("top", &top), 0);
    // The saved "/" stands for the project itself, and its verified value is the project's GUID in
    // braces.
    EXPECT_EQ(top, GuidToBracedText(project->GetGUID()));

    // Works for the bag and for the item, whose methods have different numbers but the same
    // parameters. It returns 0 if the property holds no reference.
    const auto read = [&](uint32_t refnum, uint32_t method) {
        QXLocalValue answer(GetVariantTDR());
        uint8_t isThere = 0;
        EXPECT_EQ(
            0, Do(refnum, method, {{GetBooleanTDR(), &isThere}, {name.type, name.data}, {answer.type, answer.data}}));
        EXPECT_TRUE(isThere);
        const QxVariant* const its = *static_cast<QxVariant**>(answer.data);
        if (!its || !its->Type().IsRefnum()) return 0u;
        return refnums.emplace_back(*static_cast<const uint32_t*>(its->Data()));
    };
    for (const auto& [refnum, method] : {std::pair{bag, kGet}, {machine, kGetOfItem}})
        EXPECT_EQ(1, CompareProjRefs(parts, read(refnum, method))) << std::hex << method;
    project->FindDescendantByName("Parts")->DeleteItem();
    // Deleting the item leaves the property in place, as `isThere` must still be true; just the
    // reference in the answer is missing.
    EXPECT_EQ(0u, read(machine, kGetOfItem)) << "the item has gone";
}

// Otherwise the saved project couldn't be opened again.
TEST_F(ProjectCallsTest, ProgramsLeadItemsToFilesThatNoOtherItemHas) {
    constexpr uint32_t kSetFile = 0x35B53828;
    // Two items are called a.vi with different files, the second one inside of a folder. The items
    // under Dependencies also have files, but those may be given to an item outside.
    const std::string items = R"(<Item Name="My Computer" Type="My Computer">
        <Item Name="a.vi" Type="VI" URL="../a.vi"/><Item Name="lost.vi" Type="VI" URL="../lost.vi"/>
        <Item Name="Lost.qxlib" Type="Library" URL="../Lost.qxlib"/><Item Name="note" Type="Document" URL="../note"/>
        <Item Name="waits for its name" Type="Folder"><Item Name="a.vi" Type="VI" URL="../other/a.vi"/></Item>
        <Item Name="Dependencies" Type="Dependencies"><Item Name="used.vi" Type="VI" URL="../used.vi"/>
        <Item Name="Used.qxlib" Type="Library" URL="../Used.qxlib"/></Item>
        <Item Name="Build Specifications" Type="Build"/></Item>)";
    // Has one member, so an item that is led to this file shows by its size that the library was
    // really loaded.
    folder.Write("Used.qxlib",
                 R"(<Library QXVersion="22308000"><Item Name="in.vi" Type="VI" URL="../in.vi"/></Library>)");
    // The first three want a file that another VI of the machine already has. The rest are
    // allowed: a file of a dependency, one that nobody has, a library among the dependencies, and
    // a document, which may share its file with a VI.
    const struct {
        const char *item, *file;
        MgErr answer;
    } cases[] = {{"lost.vi", "a.vi", 56000},    {"lost.vi", "other/a.vi", 56000}, {"a.vi", "other/a.vi", 56000},
                 {"lost.vi", "used.vi", 0},     {"lost.vi", "new.vi", 0},         {"Lost.qxlib", "Used.qxlib", 0},
                 {"note", "other/a.vi", 0}};
    for (const auto& c : cases) {
        CProject* project = Open(items);
        ASSERT_TRUE(project);
        // Found by its GUID later, since leading an item to another file may change its name.
        const QXGuidType id = project->FindDescendantByName(c.item)->GetGUID();
        // Not made by Item, because this reference has to go within the turn: the project must
        // close before it is loaded again from its file.
        const uint32_t item = NewItemRefnum(*application, project->FindDescendantByName(c.item));
        QXLocalValue path(GetPathTDR());
        EXPECT_EQ(0, P(folder / c.file).CopyToPath(static_cast<Path*>(path.data)));
        EXPECT_EQ(c.answer, Do(item, kSetFile, {{{}, nullptr}, {path.type, path.data}})) << c.item << " " << c.file;
        Pump();
        const CProjectItem* const its = project->FindItemByGUID(id);
        ASSERT_TRUE(its);
        // A refused call leaves the item at its old file, which in these cases has the item's own
        // name. Otherwise it has the new one.
        EXPECT_EQ(its->GetResolvedPath().ToString(PathRefFormatUnix()), folder / (c.answer ? c.item : c.file));
        // The capital L picks out Lost.qxlib. Led to Used.qxlib it has itself and in.vi, which
        // makes 2; the other items stay alone.
        EXPECT_EQ(its->CountSubtree(), c.item[0] == 'L' ? 2u : 1u);
        EXPECT_EQ(project->GetDocument()->Save(), 0);
        ReleaseServerRef(item);
        project->EndCreation();
        PumpThrice();
        MgErr err = kErrNone;
        // The point of the test: whether the change was accepted or refused, what was saved must
        // load without an error.
        project = CProject::LoadProjectFromPath(P(folder / "Lab.qxproj"), 1, &err);
        EXPECT_EQ(err, 0) << c.item << " " << c.file;
        if (project) project->EndCreation();
        PumpThrice();
    }
}

// Where folders are linked, several items may have the file: a program gets the one that it asks for.
TEST_F(ProjectCallsTest, ProgramsFindItemsByEachWayToTheirFile) {
    constexpr uint32_t kFindByPath = 0x6851E403;
    std::filesystem::create_directory(folder / "real");
    folder.Write("real/note", "");
    // Both links lead to the same folder, so a/note, b/note and real/note are one file by three
    // names.
    for (const char* const link : {"a", "b"}) std::filesystem::create_directory_symlink("real", folder / link);
    CProject* const project = Open(R"(<Item Name="My Computer" Type="My Computer">
        <Item Name="first" Type="Folder"><Item Name="note" Type="Document" URL="../a/note"/></Item>
        <Item Name="note" Type="Document" URL="../b/note"/></Item>)");
    ASSERT_TRUE(project);
    const uint32_t target = Item(*project, "My Computer");
    // Asked by the path that an item has, the program gets that item. No item has real/note as its
    // path, so the first one with the file is given, which is a/note.
    constexpr const char* kFound[][2] = {{"a/note", "a/note"}, {"b/note", "b/note"}, {"real/note", "a/note"}};
    for (const auto& [asked, found] : kFound) {
        uint32_t item = 0;
        QXLocalValue path(GetPathTDR());
        EXPECT_EQ(0, P(folder / asked).CopyToPath(static_cast<Path*>(path.data)));
        EXPECT_EQ(0, Do(target, kFindByPath, {{GetUInt32TDR(), &item}, {path.type, path.data}})) << asked;
        const CProjectItem* const its = GetItemOfRefnum(item);
        EXPECT_EQ(its ? its->GetResolvedPath().ToString(PathRefFormatUnix()) : "", folder / found) << asked;
        if (item) refnums.push_back(item);
    }
    project->EndCreation();
    PumpThrice();
}

// With an error the program gets no references, which would keep the project open.
TEST_F(ProjectCallsTest, ProgramsLearnWhyItemsCannotBeMade) {
    constexpr uint32_t kAddItems = 0x35B53831;
    CProject* const project = Open(R"(<Item Name="My Computer" Type="My Computer"/>)");
    ASSERT_TRUE(project);
    const QXGuidType id = project->GetGUID();
    // Kept out of `refnums` and released by hand below, since the last check needs the project to
    // close within the test.
    const uint32_t machine = NewItemRefnum(*application, project->FindDescendantByName("My Computer"));
    project->EndCreation();
    // The second "One" meets a name that is taken, "x.vi" can't be made as a VI in this way, and
    // "Foldr" is no type.
    const struct {
        std::vector<std::string> names;
        const char* type;
        MgErr err;
    } kCases[] = {{{"One", "Two", "One"}, "Folder", 56001}, {{"x.vi"}, "VI", 56004}, {{"x"}, "Foldr", kErrBadArg}};
    for (const auto& [names, type, err] : kCases) {
        QXLocalArray made(kTCUInt32), given(kTCString);
        EXPECT_EQ(0, given.SetArraySize(static_cast<int32_t>(names.size())));
        for (size_t i = 0; i < names.size(); i++) given.Element(static_cast<int32_t>(i)).SetString(names[i]);
        QXLocalValue typeName(GetStringTDR());
        EXPECT_EQ(0, typeName.SetString(type));
        // The references in `made` are deliberately not looked at or released. If the call gave
        // any together with an error, they would keep the project open and the last check would
        // fail.
        EXPECT_EQ(err, Do(machine, kAddItems,
                          {{made.type, made.data}, {given.type, given.data}, {typeName.type, typeName.data}}));
    }
    // An error for one name doesn't undo the others: "Two" is made although the third name fails.
    // An unknown type makes nothing.
    EXPECT_TRUE(project->FindDescendantByName("Two"));
    EXPECT_FALSE(project->FindDescendantByName("x"));
    ReleaseServerRef(machine);
    PumpThrice();
    EXPECT_FALSE(FindProjectItemByGUID(id));
}

TEST_F(ProjectCallsTest, IconsShowWhatLiesOverThem) {
    ASSERT_TRUE(WStartUserInterface());
    // Returns the colors as texts of three bytes, row by row. A pixel that isn't shown is an empty
    // text, which no color can be equal to.
    const auto pixelsOf = [](int32_t icon, int32_t left) {  // 16 by 16 from there; empty where the ground shows
        constexpr uint32_t kGround = 0xFF00FF;
        constexpr int32_t kSize = 16;
        ImageData data = {};
        EXPECT_EQ(0, IImageToImageDataWithMask(icon, &data, kGround));
        // Rows of the mask are filled up to 16 bits: a width of 16 gives 31 / 16 * 2 = 2 bytes, a
        // width of 20 gives 35 / 16 * 2 = 4. Rows of pixels are taken without such filling.
        const int32_t width = data.right - data.left, bytes = data.depth / 8, row = (width + 15) / 16 * 2;
        std::vector<std::string> pixels;
        for (int32_t y = 0; y < kSize && data.image && data.mask; y++)
            for (int32_t x = left; x < left + kSize; x++) {
                // Both arrays begin with their count, which sizeof(int32_t) skips. In the mask the
                // leftmost pixel is the highest bit: x = 10 is byte 1 of its row and the bit 0x80
                // >> 2 = 0x20.
                const uint8_t* const pixel = *data.image + sizeof(int32_t) + (y * width + x) * bytes;
                const bool isShown = (*data.mask)[sizeof(int32_t) + y * row + x / 8] & 0x80 >> x % 8;
                std::string color(pixel, pixel + 3);
                // With four bytes to a pixel the first and third color lie the other way round
                // than with three, so they are swapped to make images of different depth
                // comparable.
                if (bytes == 4) std::swap(color[0], color[2]);
                pixels.push_back(isShown ? color : "");
            }
        IDisposeImageData(&data);
        return pixels;
    };
    const int32_t icon = GetProviderIcon("VI.png"), over = GetProviderIcon("WarningOverlay.png");
    const std::vector<std::string> below = pixelsOf(icon, 0), above = pixelsOf(over, 0);
    ASSERT_EQ(below.size(), 256u);
    std::vector<std::string> both = below;
    // What is expected is worked out here by hand: the overlay's pixel where it shows one, the
    // icon's own elsewhere.
    for (size_t i = 0; i < both.size(); i++)
        if (!above[i].empty()) both[i] = above[i];
    EXPECT_EQ(pixelsOf(ComposeOverlayIcon(icon, {"WarningOverlay.png"}, false), 0), both);
    // With the last argument set the icon begins 4 pixels further to the right, so reading from
    // there must give the icon unchanged.
    EXPECT_EQ(pixelsOf(ComposeOverlayIcon(icon, {}, true), 4), below) << "with room for a column";
}

// Any property and method with values of its types, also of items that have gone.
class ProjectRequestsFuzzTest : public ProjectCallsTest {
protected:
    void SetUp() override {
        ProjectCallsTest::SetUp();
        gDebugSwitches.unattended = 1;
    }
    void TearDown() override {
        // The switch is global and would otherwise stay on for the tests that run after this one.
        gDebugSwitches.unattended = 0;
        ProjectCallsTest::TearDown();
    }
    // Puts a value of the fitting kind into whatever type a parameter has, going into arrays and
    // clusters. `known` mustn't be empty, as an entry is chosen by the remainder of its size.
    void Fill(const QXDataPtr& value, FuzzRandom& random) {
        static constexpr const char* kTexts[] = {
            "Main.vi",     "L.qxlib",     "VI", "Folder", "Library", "Variable", "x",
            "ZD.Lib.Icon", "My Computer", "{",  ":",      "/",       "..",       ""};
        // A copy of type and pointer, not of the data: writes through it reach the caller's value.
        QXDataPtr its = value;
        if (its.type.IsArray()) {
            // Arrays get 0 to 2 elements, which keeps nested ones small and also tries empty ones.
            if (its.SetArraySize(int32_t(random() % 3))) return;
            for (int32_t i = 0; i < its.ArrayElementCount(); i++) Fill(its.Element(i), random);
        } else if (its.type.IsCluster()) {
            for (int32_t i = 0; i < its.ArrayElementCount(); i++) Fill(its.Element(i), random);
        } else if (its.type.IsString()) {
            const CProjectItem* const item = GetItemOfRefnum(known[random() % known.size()]);
            // Half the time, if the item still exists, its identity is given, so that methods
            // which look for items by GUID find one. Otherwise it is a text from the list, made by
            // AnyText.
            its.SetString(item && random() % 2 ? GuidToBracedText(item->GetGUID()) : AnyText(kTexts, 2, random));
        } else if (its.type.IsPath()) {
            const PathRef path = P(folder / kTexts[random() % std::size(kTexts)]);
            EXPECT_EQ(0, path.CopyToPath(static_cast<Path*>(its.data)));
        } else if (its.type.IsBoolean()) {
            *static_cast<uint8_t*>(its.data) = random() % 2;
        } else if (its.type.IsRefnum() || its.type.IsNumeric()) {
            // Three times of four a known refnum, which may have died by now, otherwise a small
            // number from 0 to 19, as enumerations and indexes have.
            its.SetInt32(int32_t(random() % 4 ? known[random() % known.size()] : random() % 20));
        }
    }
    // Collects the references in an answer, so that later requests go to them too and the end of
    // the round releases them. Without that they would keep the project open.
    void Take(const QXDataPtr& value) {
        if (value.type.IsArray())
            for (int32_t i = 0; i < value.ArrayElementCount(); i++) Take(value.Element(i));
        else if (value.type.IsRefnum() && value.GetInt32())
            known.push_back(uint32_t(value.GetInt32()));
    }
    void AskAnything(FuzzRandom& random) {
        // Each pair is a first number and a count, and a request picks one of the numbers from
        // there: {0x6851E800, 8} means 0x6851E800 to 0x6851E807. Not each number needs to exist.
        static constexpr std::pair<uint32_t, uint32_t> kProperties[] = {
            {0x27109401, 0x28}, {0x35B53C00, 0x3F}, {0x4D10E800, 0x28}, {0x97D7002, 0x19},
            {0x6851E800, 8},    {0x435C0002, 5},    {0x4F483C00, 0x92}, {0x6F2F000, 7}};
        static constexpr std::pair<uint32_t, uint32_t> kMethods[] = {
            {0x27109002, 0x55}, {0x35B53800, 0x38}, {0x4D10E400, 0x28}, {0x97D6C01, 0x16}, {0x6851E400, 4}};
        const uint32_t refnum = known[random() % known.size()];
        const Held<ProjRef> ref = ResolveProjRef(refnum);
        // A refnum that no longer resolves still has to be asked, so it goes out with the class of
        // items.
        const int32_t classId = ref ? ref->GetObjectClass() : int32_t{kItemRefClass};
        if (random() % 2) {
            const auto& [first, count] = kProperties[random() % std::size(kProperties)];
            PropEntry entry;
            entry.id = first + random() % count;
            entry.flags = random() % 4 ? uint32_t{PropEntry::kRead} : 0;
            const TDImpPtr type = QXObjClassPropertyTD(kItemRefClass, entry.id);
            // Numbers without a type are asked for nevertheless, with a string in its place.
            QXLocalValue value(type ? type : GetStringTDR());
            Fill(value, random);
            entry.type = value.type;
            entry.data = value.data;
            VectorRequest request;
            request.options = kLocalRequest;
            request.classId = classId;
            request.entries = &entry;
            request.count = 1;
            const MgErr err = application->ProjAttrVector(refnum, request);
            answered += !err && !request.error;
            Take(value);
            return;
        }
        const auto& [first, count] = kMethods[random() % std::size(kMethods)];
        const uint32_t method = first + random() % count;
        // `given` keeps pointers into these values while more are added. A deque leaves its
        // elements where they are when it grows at the end; a vector would move them.
        std::deque<QXLocalValue> values;
        std::vector<MethodParameter> given;
        for (uint32_t i = 0; i < 7; i++) {
            const TDImpPtr type = QXObjClassMethodParamTD(kItemRefClass, method, i);
            // An unknown parameter keeps its place as an empty entry, and one in eight that is
            // known is left out too, to try calls with gaps.
            if (!type || random() % 8 == 0) {
                given.push_back({});
                continue;
            }
            QXLocalValue& value = values.emplace_back(type);
            Fill(value, random);
            given.push_back({value.type, value.data});
        }
        CalledMethod call(method, given);
        call.options = kLocalRequest;
        call.classId = classId;
        answered += !application->ProjDoMethod(refnum, call);
        // A method's results come back in its parameters, so these are searched for references
        // after the call, also if it failed.
        for (const QXLocalValue& value : values) Take(value);
    }
    std::vector<uint32_t> known;
    uint32_t answered = 0;
};

TEST_F(ProjectRequestsFuzzTest, ProgramsMayAskAnything) {
    SaveVI<EndsAtOnce>(folder, "Main.vi", 0);
    SaveClass(folder, "Thing", {.methods = {{"Name.vi"}}});
    folder.Write("L.qxlib", R"(<?xml version='1.0' encoding='UTF-8'?><Library QXVersion="22308000">
<Item Name="F" Type="Folder"><Item Name="b.vi" Type="VI" URL="../b.vi"/></Item><Item Name="v" Type="Variable"/>
<Item Name="d" Type="LibraryData"/></Library>)");
    // Each round opens the project afresh, sends it up to 59 requests and expects that nothing is
    // left of it. The files written above are shared by the rounds.
    const uint32_t all = Fuzz(40, [this](FuzzRandom& random) {
        CProject* const project = Open(R"(<Item Name="My Computer" Type="My Computer">
            <Item Name="L.qxlib" Type="Library" URL="../L.qxlib"/><Item Name="Main.vi" Type="VI" URL="../Main.vi"/>
            <Item Name="Thing.qxclass" Type="QXClass" URL="../Thing.qxclass"/><Item Name="P" Type="Folder">
            <Item Name="Web" Type="Hyperlink"/><Item Name="Level" Type="Variable"/></Item></Item>)");
        if (!project) return;
        // Starts anew with the project's own reference, so the list is never empty and has no
        // numbers from the round before. The loop adds each item of the project.
        known = {NewItemRefnum(*application, project, kProjectRefClass)};
        for (const CProjectItem* const item : project->GetItemsByGUID())
            known.push_back(NewItemRefnum(*application, const_cast<CProjectItem*>(item)));
        // Comes after the references were made, which from now on keep the project open, unless a
        // request closes it.
        project->EndCreation();
        for (uint32_t left = random() % 60; left; left--) {
            AskAnything(random);
            // Runs events between some of the requests, so that work which was put off meets both
            // living items and ones that have gone.
            if (random() % 8 == 0) Pump();
        }
        for (const uint32_t refnum : known) ReleaseServerRef(refnum);
        PumpThrice();
        // A request that kept a hold on the project would show here, as the references known to
        // the round have been released.
        EXPECT_TRUE(CProject::All().empty());
    });
    // Guards against a test that passes because each request is refused: there must be more
    // answers without an error than the number that Fuzz returns.
    EXPECT_GT(answered, all);
}

}  // namespace
