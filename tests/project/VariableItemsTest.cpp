// Shared variables of a project and of its libraries, with all that an installed engine has.
#include "project/VariableItems.h"

#include <clocale>
#include <filesystem>

#include "libraries/QXLibrary.h"
#include "linker/VILinkObj.h"
#include "mgcore/PathTexts.h"
#include "mgcore/StringUtils.h"
#include "project/InstalledProject.h"
#include "project/ItemSelectors.h"
#include "project/LibraryDefaults.h"
#include "project/LibraryProjectItem.h"
#include "project/ProjectItemPropertyBag.h"
#include "project/ProjectItemUtils.h"
#include "project/ProjectItemWrapper.h"
#include "project/ProjectTexts.h"
#include "qxrt/Variables.h"
#include "tdcore/QualifiedName.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDAttributes.h"
#include "tdcore/TDContainer.h"
#include "variable/VariableManager.h"
#include "vi/VIFactory.h"
#include "vi/VISettings.h"
#include "windows/EventQueue.h"

namespace {

// Adds to the installed project a pointer to the one under test, which TearDown lets go. A test
// that loads projects without setting this pointer has to call EndCreation on them itself, or
// their variables are still listed when TearDown looks.
class VariableItemsTest : public InstalledProjectTest {
protected:
    void TearDown() override {
        if (project) project->EndCreation();
        PumpThrice();
        // Checked only after the project has been let go and the events have been pumped, since an
        // open project rightly has link objects for its variables. It comes before the base class
        // is torn down, so each test answers for what it leaves.
        EXPECT_TRUE(ListLinkObjs(kVariableLink).empty());
        InstalledProjectTest::TearDown();
    }
    // Hides the method of the base class, which it calls with the items put into a "My Computer"
    // item. Null means that the project wasn't opened. A test that needs something directly under
    // the project calls the base method by its full name.
    CProjectItem* Open(const std::string& items) {  // on this machine
        project = InstalledProjectTest::Open("<Item Name=\"My Computer\" Type=\"My Computer\">" + items + "</Item>");
        return project ? project->FindTargetItem() : nullptr;
    }
    CProject* project = nullptr;
};
// The static pointer keeps the variable alive for the reference that is returned, but only until
// the next call replaces it. Use the result at once and don't hold two of them. The item needs a
// handle that the manager knows, as the pointer is dereferenced unchecked; the tests assert the
// handle first where a file gave them the item.
const zd::variable::Variable& VariableOf(const CProjectItem& item) {
    static std::shared_ptr<const zd::variable::CacheVariable> found;
    return *(found = zd::variable::VariableManager::Instance().GetVariable(item.GetVariableHandle()));
}

TEST_F(VariableItemsTest, HaveTheSettingsOfTheirLibrary) {
    folder.Write("Tools.qxlib", R"(<Library QXVersion="22308000">
        <Property Name="Data Lifespan" Type="UInt">7</Property><Item Name="speed" Type="Variable">
        <Property Name="type" Type="Str">Network</Property><Property Name="featurePacks" Type="Str">Network</Property>
        <Property Name="Network:UseBuffering" Type="Str">True</Property></Item></Library>)");
    CProjectItem* const machine = Open(R"(<Item Name="Tools.qxlib" Type="Library" URL="../Tools.qxlib"/>)");
    ASSERT_TRUE(machine);
    CProjectItem* const item = project->FindDescendantByName("speed");
    ASSERT_TRUE(item && item->GetVariableHandle());
    EXPECT_EQ(VariableOf(*item).GetName(), "speed");
    EXPECT_TRUE(VariableOf(*item).IsAttributeTrue("Network:UseBuffering"));
    // Neither the project's text nor the library's has an identifier for this variable, so it got
    // one while opening. The check of the document below shows that this doesn't count as a change
    // by the user.
    EXPECT_FALSE(QXGuidEqual(project->GetPersistentID(*item), *QXGuidNull()));
    EXPECT_EQ(item->GetLinkIdentity().GetDisplayString(), "Tools.qxlib:speed");
    EXPECT_EQ(FindVariableNamespaceContainer(item), item->GetParent());
    const LinkObj* const object = LookupLinkObj(item->GetLinkIdentity(), kVariableLink);
    ASSERT_TRUE(object);
    EXPECT_FALSE(object->MissesRefees());
    EXPECT_FALSE(project->GetDocument()->IsModified());

    // Modules do it by the bag that they have of the item.
    InterfaceRef<IqxProjectItem> wrapper;
    InterfaceRef<ILibraryPropertyBag> settings;
    ASSERT_EQ(CProjectItem::GetWrapper(item, wrapper.Var()), kHResultOK);
    ASSERT_EQ(InterfaceRef(QueryFor<ILibraryExtension>(wrapper.Get(), kILibraryExtensionId))
                  ->GetLibraryPropertyBag(settings.Var()),
              kHResultOK);
    uint32_t own = 0;
    // Makes a variable of its own from the bag, with a handle that has to be released. Changes to
    // it reach the bag only when it is written back: "True" becomes "False" in the variable first,
    // then in the bag. After the release the same handle gives an error.
    EXPECT_EQ(zd_variable_PropertyBagToVariable(settings.Get(), &own), 0);
    zd::variable::VariableManager::Instance().ChangeVariable(
        own, [](auto& its) { its.SetAttribute("Network:UseBuffering", "False"); });
    EXPECT_EQ(zd_variable_VariableToPropertyBag(own, settings.Get(), nullptr, 0), 0);
    EXPECT_EQ(zd_variable_VarHandleRelease(own, nullptr), 0);
    EXPECT_EQ(zd_variable_VariableToPropertyBag(own, settings.Get(), nullptr, 0), MgErr(0x8ABC701C));
    EXPECT_EQ(zd_variable_MutatePropertyBag(settings.Get(), 0x22308000), 0);
    EXPECT_EQ(zd_variable_MutatePropertyBag(nullptr, 0x22308000), 1);
    wchar_t* buffering = nullptr;
    EXPECT_EQ(settings->GetStringProperty(L"Network:UseBuffering", &buffering), kHResultOK);
    EXPECT_EQ(TakeWideStr(buffering), "False");

    // One new name has to reach the variable, its link object and the library's member. The link
    // object was looked up under the old name and is used on: it is renamed in place, not replaced
    // by another.
    item->SetName("velocity");
    EXPECT_EQ(VariableOf(*item).GetName(), "velocity");
    EXPECT_EQ(object->GetIdentity().GetDisplayString(), "Tools.qxlib:velocity");
    EXPECT_EQ(item->GetLibraryMembership()->GetName(), "velocity");

    InterfaceRef<IqxProjectItem> face, found;
    InterfaceRef<ILibraryPropertyBag> bag;
    ASSERT_EQ(CProjectItem::GetWrapper(item->GetParent(), face.Var()), kHResultOK);
    const InterfaceRef library(QueryFor<ILibraryExtension>(face.Get(), kILibraryExtensionId));
    ASSERT_EQ(library->GetLibraryPropertyBag(bag.Var()), kHResultOK);
    const InterfaceRef properties(QueryFor<IqxProjectPropertyBag>(bag.Get(), kIqxProjectPropertyBagId));
    uint32_t number = 0;
    // The 7 is from the library's file. The next two properties aren't in that file and still have
    // values, 1 and "localhost", so the bag supplies defaults. The password has none, and asking
    // for it fails.
    EXPECT_EQ(properties->GetUnsignedProperty(L"Data Lifespan", &number), kHResultOK);
    EXPECT_EQ(number, 7u);
    EXPECT_EQ(properties->GetBooleanProperty(L"Autodeploy Variables", &number), kHResultOK);
    EXPECT_EQ(number, 1u);
    wchar_t* text = nullptr;
    EXPECT_EQ(properties->GetStringProperty(L"Database Computer", &text), kHResultOK);
    EXPECT_EQ(TakeWideStr(text), "localhost");
    EXPECT_NE(properties->GetStringProperty(L"OdbcPassword", &text), kHResultOK);

    // The last argument decides whether the search also goes into libraries: with false, the
    // variable in Tools.qxlib isn't found, and FindItem returns 1, which is no failure code. Upper
    // and lower case don't matter, for names as well as for the device.
    const InterfaceRef anywhere(NewItemNameSelector("VELOCITY", {kItemTypeVariable}, true)),
        outside(NewItemNameSelector("VELOCITY", {kItemTypeVariable}, false)),
        device(NewComputingDeviceSelector("my computer"));
    InterfaceRef<IqxProjectItem> all;
    ASSERT_EQ(CProjectItem::GetWrapper(project, all.Var()), kHResultOK);
    EXPECT_EQ(all->FindItem(outside.Get(), found.Var()), 1);
    EXPECT_EQ(all->FindItem(anywhere.Get(), found.Var()), kHResultOK);
    EXPECT_EQ(GetItemOfWrapper(found.Get()), item);
    found.Reset();
    EXPECT_EQ(all->FindItem(device.Get(), found.Var()), kHResultOK);
    EXPECT_EQ(GetItemOfWrapper(found.Get()), machine);
    found.Reset();
    item->SetName("höhe");
    // Copied into a string because the next setlocale may overwrite what the pointer shows. If the
    // new locale isn't available, setlocale changes nothing, so leaving the test at the assertion
    // needs no restoring.
    const std::string before = std::setlocale(LC_CTYPE, nullptr);
    ASSERT_TRUE(std::setlocale(LC_CTYPE, "C.UTF-8"));
    // Matching "ö" with "Ö" needs a locale that knows the letters beyond ASCII, so the selector is
    // made and used before the old locale is put back.
    const InterfaceRef height(NewItemNameSelector("HÖHE", {kItemTypeVariable}, true));
    EXPECT_EQ(all->FindItem(height.Get(), found.Var()), kHResultOK);
    std::setlocale(LC_CTYPE, before.c_str());
}

TEST_F(VariableItemsTest, TheirTypesFollowTypeDefinitions) {
    ASSERT_TRUE(Open(R"(<Item Name="limit" Type="Variable"/>)"));
    CProjectItem* const item = project->FindDescendantByName("limit");
    ASSERT_TRUE(item && item->GetVariableHandle());
    const CProjectDataItem::Ref bag = GetVariablePropertyBag(*item);
    // A setting that has nothing to do with the type. It is read again after the renaming and
    // after the changes of type, to show that neither of them drops the other properties.
    bag->SetString("Network:UseBuffering", "True", true);
    QualifiedName name;
    ASSERT_EQ(0, name.SetFromString("Limit.ctl"));
    // The type definition and the name go onto a copy, because GetInt32TDR hands out a shared
    // descriptor, with which the checks below compare.
    const TDImpPtr defined = GetInt32TDR().StrippedCopy();
    ASSERT_EQ(0, defined.SetTypedefAttr(MakeTypedefAttr(name, 0)));
    ASSERT_EQ(0, defined.SetName("most"));
    // The variable's type is a cluster: element 0 is the defined integer named "most", element 1 a
    // string. The definition thus sits inside the type, and has to be found and replaced there.
    zd::variable::VariableManager::Instance().ChangeVariable(item->GetVariableHandle(), [&](auto& its) {
        EXPECT_EQ(0, its.SetDataType((MakeClusterTD() << defined.Canonical() << GetStringTDR()).Canonical()));
    });
    item->SetName("limits");
    std::string setting;
    EXPECT_EQ(kHResultOK, bag->GetString("Network:UseBuffering", &setting)) << "another name changes nothing else";
    // Fetches element 0 from the variable anew at each call, so every check sees the type as it is
    // at that moment.
    const auto type = [&] { return GetEltTDR(VariableOf(*item).GetDataType(), 0); };
    EXPECT_EQ(GetInt32TDR().PlainCode(), type().PlainCode()) << "the definition is missing";

    // The context is that of the variable, so that the control is the one its type definition
    // refers to. The same file name in another context would be another identity.
    const LinkIdentity identity = LinkIdentity::Intern(name, item->GetLinkIdentity().GetContext(), nullptr);
    const std::unique_ptr<VirtualInstrument> control(CreateVI(kControlVI, identity, nullptr));
    // The type has to be in the control before its link object is created. Once that object
    // exists, the variable's element changes from the integer to the float with no further call
    // here.
    control->Settings().conPaneType = GetFloat64TDR();
    control->flags |= viTypeDef;
    control->SetExecState(kVIIsIdle);
    MgErr err = -1;
    ASSERT_TRUE(CreateVILinkObj(&err, *control, kControlLink, identity, nullptr));
    EXPECT_EQ(GetFloat64TDR().PlainCode(), type().PlainCode());
    EXPECT_TRUE(type().HasTypedef());
    EXPECT_EQ("most", PStrToStdString(type().GetName())) << "that is the variable's own";
    control->Settings().conPaneType = GetInt32TDR();
    // Setting the type in the control comes first, then this tells those that refer to it. The
    // variable then has the integer again, and so does the type stored in its property bag.
    EXPECT_EQ(0, control->linkObj->NotifyRefersOfChange());
    EXPECT_EQ(GetInt32TDR().PlainCode(), type().PlainCode());
    EXPECT_EQ(kHResultOK, bag->GetString("Network:UseBuffering", &setting)) << "nor does another type";
    const TDImpPtr stored = zd::variable::PropertyBagToVariable(*bag).GetDataType();
    EXPECT_EQ(GetInt32TDR().PlainCode(), GetEltTDR(stored, 0).PlainCode());

    ASSERT_EQ(0, name.SetFromString("Most.ctl"));
    // Renaming the control changes the name of the definition inside the variable's type, from
    // "Limit.ctl" to "Most.ctl". The element's own name, "most", is something else and stays.
    EXPECT_EQ(0, control->linkObj->UpdateName(identity.WithQualifiedName(name), true));
    EXPECT_EQ(name, type().GetTypedef()->Name()) << "it is found by that the next time";
    EXPECT_EQ("most", PStrToStdString(type().GetName()));
    item->SetName("limit");
    // Looked up anew, as the variable's name is part of its identity. The one reference it holds
    // must still lead to the same control after both have been renamed.
    const LinkObj* const variable = LookupLinkObj(item->GetLinkIdentity(), kVariableLink);
    ASSERT_TRUE(variable && variable->GetHeldLinkRefs().size() == 1);
    EXPECT_EQ(control->linkObj, variable->GetHeldLinkRefs()[0]->GetRefee());
    // Takes the control's link objects away while the control still exists; the unique pointer
    // deletes it when the test ends.
    RemoveLinkObjsOf(*control);
}

// Into another library, out of all, and into one again: settings and names come along.
TEST_F(VariableItemsTest, KeepTheirSettingsWhereverTheyMove) {
    folder.Write("A.qxlib", R"(<Library QXVersion="22308000"><Item Name="f" Type="Folder"><Item Name="v"
        Type="Variable"><Property Name="type" Type="Str">Network</Property><Property Name="featurePacks"
        Type="Str">Network</Property><Property Name="Network:UseBuffering" Type="Str">True</Property>
        <Property Name="ZD.LibItem.Scope" Type="Int">2</Property></Item></Item></Library>)");
    folder.Write("B.qxlib", R"(<Library QXVersion="22308000"/>)");
    CProjectItem* const machine = Open(R"(<Item Name="A.qxlib" Type="Library" URL="../A.qxlib"/>
        <Item Name="B.qxlib" Type="Library" URL="../B.qxlib"/>)");
    ASSERT_TRUE(machine);
    // The folder is moved and the variable goes along inside it. MoveItem returns the folder to
    // use from then on, so that pointer is replaced in each round, while the pointer to the
    // variable stays good through all three.
    CProjectItem *moved = project->FindDescendantByName("f"), *item = project->FindDescendantByName("v");
    ASSERT_TRUE(moved && item && item->GetVariableHandle());
    // The order matters: from library A to B, then out to the machine, then into A again. The name
    // has the library in front only while there is one: "B.qxlib:v", "v", "A.qxlib:v".
    const std::pair<CProjectItem*, const char*> kPlaces[] = {{project->FindDescendantByName("B.qxlib"), "B.qxlib:v"},
                                                             {machine, "v"},
                                                             {project->FindDescendantByName("A.qxlib"), "A.qxlib:v"}};
    for (const auto& [place, name] : kPlaces) {
        moved = moved->MoveItem(InsertAt::kTop, nullptr, place);
        ASSERT_TRUE(moved);
        std::string text;
        EXPECT_EQ(GetVariablePropertyBag(*item)->GetString("Network:UseBuffering", &text), kHResultOK) << name;
        // The scope 2 from A's file has to arrive in B as private. Directly under the machine
        // there is no library to have a scope in, and after the way back from there none is
        // checked.
        if (place->GetName() == "B.qxlib") {  // it came from a library
            EXPECT_EQ(item->GetLibraryMembership()->GetScope(), ItemScope::kPrivate);
        }
        const LinkObj* const object = LookupLinkObj(item->GetLinkIdentity(), kVariableLink);
        ASSERT_TRUE(object) << name;
        EXPECT_EQ(object->GetIdentity().GetDisplayString(), name);
        // Within a library, the variable's link object holds one reference, which names that
        // library. Outside it must hold none, or the variable would still depend on the library it
        // has left.
        EXPECT_EQ(object->GetHeldLinkRefs().size(), place == machine ? 0u : 1u);
        for (const LinkRef* const ref : object->GetHeldLinkRefs())
            EXPECT_EQ(ref->GetIdentity().GetDisplayString(), place->GetName());
    }
}

// A variable that went with another project's library has left its identifier without a name.
TEST_F(VariableItemsTest, LeaveNoIdentifiersBehind) {
    // The base method is called because these properties belong to the project itself. F0 has no
    // path, F1 names the variable v, and F2 names a w that doesn't exist; only F1 may be left
    // after opening.
    project = InstalledProjectTest::Open(R"(
        <Property Name="varPersistentID:{53B9AC7A-785D-52CB-6495-D3B76BA744F0}" Type="Ref"></Property>
        <Property Name="varPersistentID:{53B9AC7A-785D-52CB-6495-D3B76BA744F1}" Type="Ref">/My Computer/v</Property>
        <Property Name="varPersistentID:{53B9AC7A-785D-52CB-6495-D3B76BA744F2}" Type="Ref">/My Computer/w</Property>
        <Item Name="My Computer" Type="My Computer"><Item Name="v" Type="Variable"/></Item>)");
    ASSERT_TRUE(project);
    std::string left;
    // Collects the last three characters of each identifier, so the one that remains gives "F1}".
    // Were all of them kept, the text would be nine characters long.
    for (const std::string& name : project->GetDataItem()->EnumPropertyNames())
        if (name.starts_with("varPersistentID")) left += name.substr(name.size() - 3);
    EXPECT_EQ(left, "F1}");
    EXPECT_FALSE(project->GetDocument()->IsModified());
}

// Projects that show the same library have one variable for it, also when others of that name are about.
TEST_F(VariableItemsTest, AreSharedByProjectsOfOneLibrary) {
    // Each pair has the folder of the library and the index of the first project that shows it.
    // Projects 0 and 3 share the library in folder 1, projects 1 and 2 the one in folder 2. For 0
    // and 1 the index is their own, so they only set what the later ones are compared with.
    const std::pair<const char*, size_t> kProjects[] = {{"1", 0}, {"2", 1}, {"2", 1}, {"1", 0}};
    std::vector<CProject*> projects;
    std::vector<uint32_t> handles;
    for (const auto& [place, same] : kProjects) {
        // A folder that exists already is no error here, which the third and fourth rounds need.
        // They also write the library again, with the same text, while an earlier project has it
        // open.
        std::filesystem::create_directory(folder / place);
        folder.Write(std::string(place) + "/A.qxlib", R"(<Library QXVersion="22308000"><Item Name="v" Type="Variable">
            <Property Name="type" Type="Str">Network</Property></Item></Library>)");
        const std::string name = "P" + std::to_string(projects.size()) + ".qxproj";
        // The first ".." takes away the name of the project file, not a folder: from P0.qxproj,
        // "../1/A.qxlib" is the file A.qxlib in folder 1 beside it.
        folder.Write(name, R"(<Project Type="Project" QXVersion="22308000"><Item Name="My Computer" Type="My Computer">
            <Item Name="A.qxlib" Type="Library" URL="../)" +
                               std::string(place) + R"(/A.qxlib"/></Item></Project>)");
        MgErr err = kErrNone;
        projects.push_back(CProject::LoadProjectFromPath(P(folder / name), 1, &err));
        ASSERT_TRUE(projects.back() && projects.back()->FindDescendantByName("v"));
        handles.push_back(projects.back()->FindDescendantByName("v")->GetVariableHandle());
        EXPECT_EQ(handles.back(), handles[same]);
    }
    // Both variables are v in a library called A.qxlib, so the qualified name alone can't tell
    // them apart. The libraries are different files, and each needs its own variable.
    EXPECT_NE(handles[0], handles[1]);
    // TearDown knows only the fixture's pointer, which this test leaves null. All four projects
    // stay open until here, so that the later ones have something to share with.
    for (CProject* const one : projects) one->EndCreation();
}

// One that is new gets a variable, and the settings that such a one has.
TEST_F(VariableItemsTest, NewOnesGetNamesAndVariables) {
    CProjectItem* const machine = Open("");
    ASSERT_TRUE(machine);
    CProjectItem *first = nullptr, *second = nullptr;
    ASSERT_EQ(machine->AddItem(kItemTypeVariable, "v", PathRef(), &first), kErrNone);
    EXPECT_EQ(VariableOf(*first).GetName(), "v");
    EXPECT_TRUE(first->GetDataItem()->HasProperty("type"));
    EXPECT_EQ(FindVariableNamespaceContainer(first), machine);
    ASSERT_EQ(machine->AddItem(kItemTypeVariable, "w", PathRef(), &second), kErrNone);
    EXPECT_NE(first->GetVariableHandle(), second->GetVariableHandle());
    second->DeleteItem();
    // There were two variables before. Deleting the second has to take its link object along and
    // leave that of the first.
    EXPECT_EQ(ListLinkObjs(kVariableLink).size(), 1u);

    std::string name;
    // The number is added although nothing here is called "Server". For a target folder no name is
    // made at all, and the call fails.
    EXPECT_EQ(MakeUniqueChildName(*machine, "Server", kItemTypeIOServer, &name), kHResultOK);
    EXPECT_EQ(name, "Server1");
    EXPECT_EQ(MakeUniqueChildName(*machine, "T", kItemTypeTargetFolder, &name), kHResultFail);
}

TEST_F(VariableItemsTest, LibrariesHaveTheirDatabaseAndWhatIsWrittenToThem) {
    // Separators become underscores: the two backslashes at the start of a network path give only
    // one, and the one at the end gives none. Names that would begin with a separator, or are
    // empty, get "DB_" in front. The single letter needs no prefix, but is filled up to three
    // characters.
    const std::pair<const char*, const char*> kNames[] = {{"/usr/local/qx/data", "DB__usr_local_qx_data"},
                                                          {"\\\\srv\\qx\\data\\", "DB__srv_qx_data"},
                                                          {"a", "a__"},
                                                          {"", "DB_"}};
    for (const auto& [path, name] : kNames) EXPECT_EQ(DatabaseNameFromPath(path), name);
    EXPECT_EQ(DatabaseNameFromPath(std::string(500, 'a')).size(), 128u);

    InterfaceRef<ILibraryPropertyBag> bag;
    ASSERT_EQ(CreateDatabasePropertyBag(bag.Var()), kHResultOK);
    const InterfaceRef properties(QueryFor<IqxProjectPropertyBag>(bag.Get(), kIqxProjectPropertyBagId));
    wchar_t* text = nullptr;
    EXPECT_EQ(properties->GetStringProperty(L"Alarm Database Computer", &text), kHResultOK);
    EXPECT_EQ(TakeWideStr(text), "localhost");

    // A zero in front and a byte above 127 would not survive being treated as text that ends at a
    // zero. The bytes come back in memory that the caller frees with std::free.
    const uint8_t written[] = {0, 7, 255};
    EXPECT_EQ(properties->SetBinaryProperty(L"Bytes", sizeof written, written, 1), kHResultOK);
    uint32_t size = 0;
    uint8_t* bytes = nullptr;
    EXPECT_EQ(properties->GetBinaryProperty(L"Bytes", &size, &bytes), kHResultOK);
    EXPECT_EQ(std::vector<uint8_t>(bytes, bytes + size), std::vector<uint8_t>(written, std::end(written)));
    std::free(bytes);

    CProjectItem* const machine = Open("");  // whose bytes lie otherwise
    ASSERT_TRUE(machine);
    machine->GetDataItem()->SetBin("Bytes", "new", true);
    InterfaceRef<IqxProjectPropertyBag> ofItem;
    ASSERT_EQ(NewItemPropertyBag(*machine, ofItem.Var()), kHResultOK);
    const InterfaceRef copies(QueryFor<IqxPropertyBagMutable>(bag.Get(), kIqxPropertyBagMutableId));
    ASSERT_TRUE(copies);
    // A bag may be its own source without losing anything that matters below. After both copies,
    // "Bytes" is "new" where it was 0, 7, 255, so the 0 in the second call doesn't protect what is
    // there, as false does for CopyPropertyBag. Properties that the item lacks stay.
    EXPECT_EQ(copies->CopyFrom(properties.Get(), 1), kHResultOK);
    EXPECT_EQ(copies->CopyFrom(ofItem.Get(), 0), kHResultOK);
    ASSERT_EQ(properties->GetBinaryProperty(L"Bytes", &size, &bytes), kHResultOK);
    EXPECT_EQ(std::string(bytes, bytes + size), "new");
    std::free(bytes);
    EXPECT_EQ(properties->HasProperty(L"Alarm Database Computer"), kHResultOK);
}

// Whole, also with a property of each type; what the destination has stays, unless told otherwise.
TEST_F(VariableItemsTest, PropertiesAreCopied) {
    CProjectItem* const machine = Open(R"(<Item Name="F" Type="Folder"/>)");
    ASSERT_TRUE(machine);
    CProjectItem& from = *machine;
    CProjectItem& to = *project->FindDescendantByName("F");
    CProjectDataItem& source = *from.GetDataItem();
    source.SetPathRel("a", PathRef(PathRef::kRelative).Append("x"), true);
    source.SetXml("b", "<a/>", true);
    // The length is given because the literal would otherwise end at its first byte, which is
    // zero. The size of 2 is checked again in the copy.
    source.SetBin("c", std::string("\0\1", 2), true);
    source.SetDouble("d", true, 0.5);
    // The false marks "e" as not to be saved, while the destination's own "e" is set with true.
    // Replacing the value has to bring this mark along too, which the last check of the test looks
    // at.
    source.SetString("e", "new", false);
    to.GetDataItem()->SetString("e", "old", true);
    InterfaceRef<IqxProjectPropertyBag> a, b;
    ASSERT_EQ(NewItemPropertyBag(from, a.Var()), kHResultOK);
    ASSERT_EQ(NewItemPropertyBag(to, b.Var()), kHResultOK);
    EXPECT_EQ(CopyPropertyBag(a.Get(), b.Get(), false), kHResultOK);
    std::string text;
    PathRef path;
    EXPECT_EQ(to.GetDataItem()->GetPathRel("a", &path), kHResultOK);
    EXPECT_EQ(path.ElementName(), "x");
    EXPECT_EQ(to.GetDataItem()->GetBin("c", &text), kHResultOK);
    EXPECT_EQ(text.size(), 2u);
    to.GetDataItem()->GetString("e", &text);
    EXPECT_EQ(text, "old");
    EXPECT_EQ(CopyPropertyBag(a.Get(), b.Get(), true), kHResultOK);
    to.GetDataItem()->GetString("e", &text);
    EXPECT_EQ(text, "new");
    EXPECT_FALSE(to.GetDataItem()->IsPropertySaved("e"));
}

// The bytes aren't what the library's file has them as. The properties before them could be copied.
TEST_F(VariableItemsTest, PropertiesStayWhenOthersCannotBeCopied) {
    CProjectItem* const machine = Open("");
    ASSERT_TRUE(machine);
    machine->GetDataItem()->SetString("kept", "old", true);
    // The element has one property that the machine lacks, "a", and one that it has, "kept". If
    // copying fails at "z", the first must not have been added and the second must not have been
    // replaced.
    const CProjectDataItem::Ref element = project->GetDocument()->CreateItem("", "");
    element->SetString("a", "new", true);
    element->SetString("kept", "new", true);
    element->SetBin("z", "raw", true);
    InterfaceRef<ILibraryPropertyBag> source;
    ASSERT_EQ(NewLibraryPropertyBag(project->GetDocument(), element, source.Var()), kHResultOK);
    const InterfaceRef from(QueryFor<IqxProjectPropertyBag>(source.Get(), kIqxProjectPropertyBagId));
    InterfaceRef<IqxProjectPropertyBag> bag;
    ASSERT_EQ(NewItemPropertyBag(*machine, bag.Var()), kHResultOK);
    const InterfaceRef to(QueryFor<IqxPropertyBagMutable>(bag.Get(), kIqxPropertyBagMutableId));
    const std::vector<std::string> before = machine->GetDataItem()->EnumPropertyNames();
    // Both rounds use the same destination, so the second also relies on the first having left
    // nothing. The names are compared as well as the value, since an "a" left behind wouldn't show
    // in "kept".
    for (const uint32_t replaces : {0, 1}) {
        std::string text;
        EXPECT_LT(to->CopyFrom(from.Get(), replaces), 0);
        EXPECT_EQ(machine->GetDataItem()->GetString("kept", &text), kHResultOK);
        EXPECT_EQ(text, "old");
        EXPECT_EQ(machine->GetDataItem()->EnumPropertyNames(), before);
    }
}

}  // namespace
