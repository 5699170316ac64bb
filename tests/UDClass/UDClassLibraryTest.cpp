/*
 * Checks how class files are loaded, judged, linked and changed in memory. The tests write small
 * classes and VIs into a temporary folder, load them through the fixture, and then ask the
 * library, its class object or a referring VI what came of it. A broken class still loads without
 * an error code; that it is broken shows in IsBad, in flags of the VIs concerned and in debug
 * messages. The fixture brings up the resource manager, the type manager and a context in that
 * order and takes them down in reverse. After each test no library may be left, so whatever refers
 * to a class has to let go of it before the clean-up.
 */
#include "UDClass/UDClassLibrary.h"

#include <set>

#include "AppTexts.h"
#include "DebugCapture.h"
#include "FuzzTexts.h"
#include "UDClass/ClassDataVisitor.h"
#include "UDClass/ClassReplacement.h"
#include "UDClass/ClassTypes.h"
#include "UDClass/InterfaceWalks.h"
#include "UDClass/SavedClasses.h"
#include "UDClass/UDClassAPILinkObj.h"
#include "UDClass/VIToClassRefs.h"
#include "context/Contexts.h"
#include "data/StartWaveforms.h"
#include "heapobjs/ObjTrees.h"
#include "help/OnlineHelp.h"
#include "libraries/LibraryLoading.h"
#include "linker/ExplainVI.h"
#include "linker/LinkInfo.h"
#include "linker/RenameVI.h"
#include "linker/VILinkObj.h"
#include "linker/VILinkRefs.h"
#include "linker/VILoad.h"
#include "mgcore/DataBuffers.h"
#include "mgcore/ResourceManager.h"
#include "panel/PanelLoading.h"
#include "panel/PanelOfVI.h"
#include "project/ItemTypes.h"
#include "qxrt/Application.h"
#include "tdcore/QxVariant.h"
#include "vi/Above.h"
#include "vi/BadVI.h"
#include "vi/TagDataTable.h"
#include "vi/VIDisposal.h"
#include "vi/VISet.h"
#include "vi/VISettings.h"

namespace {

// A VI that refers to classes and their methods, as long as it lives.
struct LinkedVI : LoadedVI {
    // The VI has no file; it exists through its link object, which stands under the given
    // identity. The qualified name in that identity decides to which class or library the VI
    // belongs, so "Dog.qxclass:x.vi" counts as a member of Dog although nothing lists it.
    explicit LinkedVI(const LinkIdentity& identity) : LoadedVI(nullptr, {}, {}, {}, "x.vi") {
        MgErr err;
        object = CreateVILinkObj(&err, vi, kVILink, identity, nullptr);
        EXPECT_EQ(0, err);
    }
    // Methods keep links back to their callers, so these are taken off while the VI is still
    // there; otherwise a method that outlives it would point to a caller that is gone. The callees
    // are copied into a vector first, so the loop doesn't depend on what the removal does to the
    // VI's own list. The link objects go last.
    ~LinkedVI() {
        const std::vector<VirtualInstrument*> methods = vi.Settings().callees.All();
        for (VirtualInstrument* const method : methods) RemoveCallerLink(vi, *method);
        RemoveLinkObjsOf(vi);
    }
    // Makes a reference as a VI's file would hold it and resolves it at once, which may load the
    // class from the folder. Callers may look at the result but don't delete it. GetRefee() tells
    // whether the target was found; whether the VI may use it is settled later, by TestBroken or
    // SetOrClearBadVILibrary.
    LinkRef* Use(const UDClassVIAPISaveInfo& saved, uint32_t kind = FourCC("VIPI")) const {
        LoadState load(object->GetIdentity(), kLoadSearchesNot);
        LinkRef* const ref = new VIToUDClassAPILinkRef(saved, *object, kind);
        ref->Load(&load);
        return ref;
    }
    VILinkObj* object;
};

class UDClassLibraryTest : public testing::Test {
protected:
    // The order matters: the type manager comes after the resource manager, and the context after
    // both. The destructor undoes the steps in reverse.
    UDClassLibraryTest() {
        EXPECT_EQ(0, GetResourceManagerService()->Acquire());
        EXPECT_EQ(0, NewTypeManager());
        context = std::make_unique<TestContext>();
    }
    ~UDClassLibraryTest() override {
        // Reset by hand because members are destroyed after this body has run, when the type
        // manager would already be gone.
        context.reset();
        DisposeTypeManager();
        EXPECT_EQ(0, GetResourceManagerService()->Release());
    }
    // Besides the call at the end of each test, some tests call this between the cases of a table,
    // so that the next case reads its files afresh. It therefore has to work several times in one
    // test. Objects such as a LinkedVI must be out of scope by then, or their references could
    // keep a library loaded.
    void TearDown() override {
        CleanUpTestSet(*context);
        CloseUnusedLibraries();
        EXPECT_TRUE(ListLinkObjs(kLibraryLink).empty());
    }
    // The name is the qualified one, the file a path within the temporary folder. Neither has to
    // exist: many identities here only place a VI in a class or name something that is missing.
    LinkIdentity Id(const std::string& name, const std::string& file) const {
        return LinkId(name.c_str(), *context, (folder / file).c_str());
    }
    // Loads name + ".qxclass" from the folder without searching elsewhere. The expected error is 0
    // for broken classes too, so a test that wants a sound class must ask IsBad() as well. The
    // result can be null, which is why callers assert it before use.
    UDClassLibrary* Load(const std::string& name, MgErr expected = 0) {
        const std::string file = name + ".qxclass";
        const LinkIdentity identity = Id(file, file);
        LoadState load(identity, kLoadSearchesNot);
        MgErr err;
        QXLibrary* const library = LoadQXLibraryFile(&err, identity, load);
        EXPECT_EQ(expected, err);
        return AsClassLibrary(library);
    }
    // A cluster of one 64-bit integer, thus 8 bytes per class. The offsets in the tests follow
    // from it: with Number() at each level, a child's own data start at 8 and a grandchild's at
    // 16.
    static TDImpPtr Number() { return (MakeClusterTD() << GetInt64TDR()).Canonical(); }

    // Declared first, so it is made before the folder and the context and destroyed after them.
    const StartClasses start;
    TempFolder folder;
    std::unique_ptr<TestContext> context;
};

TEST_F(UDClassLibraryTest, AClassComesWithItsParents) {
    SaveClass(folder, "Animal", {.data = Number()});
    SaveClass(folder, "Dog", {.parents = {"Animal.qxclass"}, .data = Number()});
    const UDClassLibrary* const dog = Load("Dog");
    ASSERT_TRUE(dog && dog->GetClassObject());
    EXPECT_FALSE(dog->IsBad());
    ASSERT_EQ(1u, dog->GetParents().size());
    const OMUDClass& animal = *dog->GetParents()[0]->GetClassObject();
    EXPECT_TRUE(dog->GetClassObject()->IsDescendantOf(animal));
    // The data of a class follow those of its parent in one block: Animal fills bytes 0 to 7, so
    // those of Dog begin at 8.
    EXPECT_EQ(8, dog->GetClassObject()->LevelOffset());
    EXPECT_EQ(0, dog->CheckInstantiable());
}

// By the numbers of runtime_ueh, from a variant with an object.
TEST_F(UDClassLibraryTest, ProgramsAskForTheFileOfAnObjectsClass) {
    SaveClass(folder, "Dog", {.data = Number()});
    const UDClassLibrary* const dog = Load("Dog");
    ASSERT_TRUE(dog && dog->GetClassObject());
    // The call takes the address of the pointer to the variant, not the pointer itself, so even
    // for a null variant the first argument is a valid address. Selector 3 writes a path to the
    // output, selector 5 a byte.
    const auto ask = [](int32_t selector, QxVariant* variant, void* out) {
        return runtime_ueh(selector, 0, reinterpret_cast<uint64_t>(&variant), reinterpret_cast<uint64_t>(out));
    };
    AutoPath path;
    uint8_t isFree = 0;
    QxVariant object;
    // No variant, or one that holds nothing yet, gives 1109. With a null output the answer is 1
    // although this variant is still empty, so the output is judged before the contents.
    EXPECT_EQ(1109, ask(3, nullptr, path.Var()));
    EXPECT_EQ(1109, ask(5, &object, &isFree));
    EXPECT_EQ(1, ask(3, &object, nullptr));
    ASSERT_EQ(0, object.SetContents(nullptr, dog->GetClassObject()->InstanceTD()));
    EXPECT_EQ(0, ask(3, &object, path.Var()));
    EXPECT_EQ(folder / "Dog.qxclass", TextOf(PathRef(path.Get())));
    EXPECT_EQ(0, ask(5, &object, &isFree));
    EXPECT_EQ(1, isFree);
    // The root class is accepted as well. Its answer is the path "/", which replaces the one of
    // Dog that the variable still held.
    ASSERT_EQ(0, object.SetContents(nullptr, GetRootUDClassInstTD()));
    EXPECT_EQ(0, ask(3, &object, path.Var()));
    EXPECT_EQ("/", TextOf(PathRef(path.Get())));
    // A number is contents, but not an object, so the error is 1373 and not the 1109 of an empty
    // variant.
    ASSERT_EQ(0, object.SetContents(nullptr, GetInt32TDR()));
    EXPECT_EQ(1373, ask(3, &object, path.Var()));
}

// As a class without interfaces has it: the way from its own file.
TEST_F(UDClassLibraryTest, AParentMayLieInAnotherFolder) {
    SaveClass(folder, "Animal", {.data = Number()});
    std::filesystem::create_directory(folder / "farm");
    std::filesystem::rename(folder / "Animal.qxclass", folder / "farm/Animal.qxclass");
    HandleOutputBuf out(64);
    QXDataWriter writer(&out, kRunningVersion, GetSwappingEndianizer());
    // The second identity is the one that the path is made relative to. Animal in "farm" is thus
    // written as seen from Dog.qxclass, which lies directly in the folder.
    EXPECT_EQ(0, Id("Animal.qxclass", "farm/Animal.qxclass").Flatten(writer, Id("Dog.qxclass", "Dog.qxclass")));
    const AutoDSHandle<> bytes(out.ReleaseHandle(true));
    const std::string parent = BytesOf(bytes.Get());
    // Appending "" gives the folder's path a trailing slash; parent_path() takes it off again and
    // filename() leaves the folder's own name. If that name were in the bytes, the path would have
    // been saved absolute.
    EXPECT_EQ(std::string::npos, parent.find(std::filesystem::path(folder / "").parent_path().filename().string()));
    // The parent is given by this property alone, not by the usual list of parents, so the class
    // has to be resolved from the flattened bytes. The offset of 8 below proves that it was:
    // without the data of Animal it would be 0.
    SaveClass(folder, "Dog", {.data = Number(), .more = SavedBytes("ZD.QXClass.ParentClassLinkInfo", parent)});
    const UDClassLibrary* const dog = Load("Dog");
    ASSERT_TRUE(dog && dog->GetClassObject());
    EXPECT_FALSE(dog->IsBad());
    EXPECT_EQ(8, dog->GetClassObject()->LevelOffset());
}

// Programs come from systems that ignore the case of names.
TEST_F(UDClassLibraryTest, AMethodIsCalledAsItsClassListsIt) {
    SaveClass(folder, "Animal", {.methods = {{.name = "Eat.vi"}}});
    // Where file names are case-sensitive there is now no "Eat.vi", and the method must be found
    // as "eat.VI".
    std::filesystem::rename(folder / "Animal methods/Eat.vi", folder / "Animal methods/eat.VI");
    const UDClassLibrary* const animal = Load("Animal");
    ASSERT_TRUE(animal);
    const LinkObj* const eat = animal->FindMemberVILinkRef("Eat.vi")->GetRefee();
    ASSERT_TRUE(eat);
    // The identity keeps the spelling of the item and not that of the file on disk, so references
    // saved with the listed name still match.
    EXPECT_EQ("Animal.qxclass:Eat.vi", eat->GetIdentity().GetDisplayString());
    EXPECT_FALSE(animal->IsBad());
}

// Its data refer to the file that it was then.
TEST_F(UDClassLibraryTest, AClassFileMayBeRenamed) {
    SaveClass(folder, "Dog", {.data = Number(), .savedAs = "Puppy.qxclass"});
    const UDClassLibrary* const dog = Load("Dog");
    ASSERT_TRUE(dog && dog->GetClassObject());
    EXPECT_FALSE(dog->IsBad());
    // The class data come with a control that was saved for Puppy.qxclass. There must be one such
    // control, not a second for the other name, and its VI must belong to the class under the
    // file's present name.
    const auto controls = ListLinkObjs(kControlLink);
    ASSERT_EQ(1u, controls.size());
    EXPECT_FALSE(controls[0]->IsBad());
    EXPECT_EQ(dog, GetOwningLibrary(*controls[0]->GetVI()));
}

// The versions of its data are those of the other class.
TEST_F(UDClassLibraryTest, ACopyOfAClassFileStartsItsHistoryAnew) {
    SaveClass(folder, "Dog",
              {.data = Number(),
               .more = SavedProperty("ZD.Lib.Version", "Str", "1.0.0.7") +
                       SavedProperty("ZD.QXClass.LowestCompatibleVersion", "Str", "1.0.0.5") +
                       SavedProperty("ZD.QXClass.Geneology", "Str", "history")});
    // A byte-for-byte copy, so Fox.qxclass still carries the versions and the control data written
    // for Dog.
    std::filesystem::copy(folder / "Dog.qxclass", folder / "Fox.qxclass");
    for (const bool isCopy : {false, true}) {
        const UDClassLibrary* const one = Load(isCopy ? "Fox" : "Dog");
        ASSERT_TRUE(one && one->GetClassObject());
        EXPECT_EQ(isCopy ? 0 : 7, one->GetClassVersion().build);
        EXPECT_EQ(isCopy ? 0 : 5, one->lowestCompatibleVersion.build);
        EXPECT_EQ(isCopy ? "" : "history", one->GetGenealogy());
    }
}

TEST_F(UDClassLibraryTest, PropertiesAreRenamedWithTheirFolders) {
    const auto property = [](const std::string& name, const char* shortName, const char* longName) {
        return "<Item Name=\"" + name + "\" Type=\"Property Definition\">" +
               SavedProperty("ZD.ClassItem.Property.ShortName", "Str", shortName) +
               SavedProperty("ZD.ClassItem.Property.LongName", "Str", longName) + "</Item>";
    };
    // Age has the same text for its folder, short name and long name. The long name of Size
    // differs from its folder, and the renaming below depends on that difference.
    SaveClass(folder, "Dog",
              {.data = Number(), .more = property("Age", "Age", "Age") + property("Size", "Size", "Whole size")});
    const UDClassLibrary* const dog = Load("Dog");
    ASSERT_TRUE(dog);
    LibraryItem* const age = dog->root.FindChild(LibraryItemKind::kFolder, "Age");
    LibraryItem* const size = dog->root.FindChild(LibraryItemKind::kFolder, "Size");
    ASSERT_TRUE(age && size);
    const auto names = [](const LibraryItem& item) {
        return item.GetProperties().at("ZD.ClassItem.Property.ShortName").GetText() + ", " +
               item.GetProperties().at("ZD.ClassItem.Property.LongName").GetText();
    };
    // A name follows the folder if it was equal to the folder's former name. The short name "Size"
    // becomes "Height"; "Whole size" was chosen separately and stays.
    size->SetName("Height");
    EXPECT_EQ("Height, Whole size", names(*size));
    // Here both names were "Age", so both become "Years".
    age->SetName("Years");
    EXPECT_EQ("Years, Years", names(*age));
    // Both names equal the folder's "Years" again, yet just the short one changes: the other
    // property already has "Whole size" as its long name, and long names must not be given twice.
    age->SetName("Whole size");
    EXPECT_EQ("Whole size, Years", names(*age)) << "another one has that name";
}

TEST_F(UDClassLibraryTest, ABuiltApplicationHasOnlyTheTypes) {
    SaveClass(folder, "Animal", {.data = Number(), .hasControl = false});
    // Without a control the type and the default data come from properties of the class. The eight
    // bytes have the most significant first and so mean 7; their length is passed because a zero
    // byte would otherwise end the string at once.
    SaveClass(folder, "Dog",
              {.parents = {"Animal.qxclass"},
               .data = Number(),
               .more = SavedBytes("ZD.QXClass.PDCDefaultData", std::string("\0\0\0\0\0\0\0\7", 8)),
               .hasControl = false});
    const UDClassLibrary* const dog = Load("Dog");
    ASSERT_TRUE(dog && dog->GetClassObject());
    EXPECT_FALSE(dog->IsBad());
    // Index 0 is the number inherited from Animal, index 1 the one at byte 8 that belongs to Dog.
    EXPECT_EQ(7, static_cast<int64_t*>(dog->GetClassObject()->DefaultInst()->data)[1]);
}

// They have files of their own, while the control lies in that of the class.
TEST_F(UDClassLibraryTest, ItsDataMayUseTypesOfLibraries) {
    std::filesystem::create_directory(folder / "types");
    // The URL starts from the library's file as if that were a folder: Farm.qxlib/../types/Fur.ctl
    // is types/Fur.ctl beside the library. The same holds for the item URLs in the other tests.
    folder.Write(
        "Farm.qxlib",
        "<Library QXVersion=\"22308000\"><Item Name=\"Fur.ctl\" Type=\"VI\" URL=\"../types/Fur.ctl\"/></Library>");
    SaveControl(folder, "types/Fur.ctl", Number(), {}, "Farm.qxlib");
    TagDataTable tags;  // its code, if it had some, would lie elsewhere
    const uint8_t isApart = 1;
    QxVariant value;
    EXPECT_EQ(0, value.SetContents(&isApart, GetBooleanTDR()));
    EXPECT_EQ(0, tags.Set("ZD.QX.All.SourceOnly", value));
    HandleOutputBuf out(64);
    QXDataWriter writer(&out, kRunningVersion, GetSwappingEndianizer());
    EXPECT_EQ(0, tags.Write(writer));
    // The tags are added to the finished control as a further resource, so the file must have been
    // written before and is closed again before anything loads it.
    PathRef path = P(folder / "types/Fur.ctl");
    uint32_t file = 0;
    ASSERT_EQ(0, ROpenFile(&path, 0, &file, nullptr, nullptr));
    EXPECT_EQ(0, RAdd(out.ReleaseHandle(true), file, FourCC("VITS"), 0, nullptr));
    EXPECT_EQ(0, RCloseFile(file));
    const LinkIdentity fur = Id("Farm.qxlib:Fur.ctl", "types/Fur.ctl");
    // Three files hang together: the class uses data.ctl, whose type refers to Fur.ctl, which says
    // that it belongs to Farm.qxlib. The control of the class is given by name here instead of
    // being made from a type.
    SaveControl(folder, "data.ctl", Number(), {}, {}, fur);
    SaveClass(folder, "Dog", {.control = "data.ctl"});
    const UDClassLibrary* const dog = Load("Dog");
    ASSERT_TRUE(dog && dog->GetClassObject());
    EXPECT_FALSE(dog->IsBad());
    const VirtualInstrument* const type = FindVIByIdentity(fur);
    ASSERT_TRUE(type);
    EXPECT_FALSE(type->linkObj->IsBad());
    // The test never loads Farm.qxlib itself; that it is found shows that loading the class
    // brought in the owner of the type too.
    const QXLibrary* const farm = GetOwningLibrary(*type);
    ASSERT_TRUE(farm);
    EXPECT_EQ(folder / "Farm.qxlib", PathRef(farm->GetIdentity().GetPath()).ToString(PathRefFormatUnix()));
}

// The VIs of a built application come after all of its classes, which are broken until then.
TEST_F(UDClassLibraryTest, AClassMayHoldAnObjectOfOneWhoseMethodsAreStillToCome) {
    // The file of Bark.vi doesn't exist, so Dog is broken. Its data are complete nevertheless, and
    // those are what Kennel needs.
    SaveClass(folder, "Dog",
              {.data = Number(),
               .more = "<Item Name=\"Bark.vi\" Type=\"VI\" URL=\"../none/Bark.vi\"/>",
               .hasControl = false});
    // Six bytes, the 11 characters of the name and 11 zeros make 28; the length is given because
    // the zeros would cut the string short. The literal is split before "Dog" because a hex escape
    // takes as many hex digits as follow it, and the D would be read as part of \x0B.
    const std::string dog(
        "\0\0\0\1\x0D\x0B"
        "Dog.qxclass\0\0\0\0\0\0\0\0\0\0\0",
        28);
    SaveClass(folder, "Kennel",
              {.data = (MakeClusterTD() << InstanceOf("Dog.qxclass", *context)).Canonical(),
               .more = SavedBytes("ZD.QXClass.PDCDefaultData", dog),
               .hasControl = false});
    const UDClassLibrary *const held = Load("Dog"), *const kennel = Load("Kennel");
    ASSERT_TRUE(held && kennel);
    // The broken state of Dog must not keep Kennel from getting its class object. Nothing is asked
    // here about whether Kennel itself is broken.
    EXPECT_TRUE(held->IsBad());
    EXPECT_TRUE(kennel->GetClassObject());
}

TEST_F(UDClassLibraryTest, InAPackedLibraryItsTypesStandInThatOnesList) {
    // Made directly instead of being loaded, so that the property can be handed to it by itself.
    // For the same reason the test has to remove it at the end.
    auto* const dog = new UDClassLibrary(Id("Dog.qxclass", "Dog.qxclass"), kRunningVersion, false);
    dog->sharedTypes = std::make_shared<TMTypeList>();
    TMTypeList types;
    for (int i = 0; i < 2; i++) types.Append(Number());
    // The types are flattened against the class's shared list, so the saved bytes have a meaning
    // only together with that list. It must therefore be in place before TakeProperty gets them.
    PersistTDData persist(dog->sharedTypes.get(), 0, kRunningVersion);
    AutoDSHandle<> flat;
    EXPECT_EQ(0, FlattenListOfTypes(persist, types, nullptr, flat.Var(), false));
    std::string bytes;
    // Turns the raw bytes into the text form in which a library file keeps binary properties;
    // TakeProperty expects them in that form.
    EXPECT_EQ(0, PropertyFromBytes(BytesOf(flat.Get()), &bytes));
    CProjectDataProperty saved(nullptr);
    saved.Set(kBinProp, bytes);
    bool isKnown = false;
    EXPECT_EQ(0, dog->TakeProperty("ZD.QXClass.PDCType", saved, &isKnown));
    TDImpPtr type;
    EXPECT_EQ(0, dog->GetPrivateDataType(&type));
    EXPECT_EQ(0, type.CmpTD(Number()));
    dog->Remove();
}

TEST_F(UDClassLibraryTest, ABrokenClassSaysWhichRuleItBreaks) {
    SaveClass(folder, "A", {});
    SaveClass(folder, "B", {});
    SaveClass(folder, "I", {.methods = {{.name = "Draw.vi", .mustOverride = true}}, .isInterface = true});
    SaveClass(folder, "J", {.methods = {{.name = "Draw.vi"}}, .isInterface = true});
    SaveClass(folder, "BelowJ", {.parents = {"J.qxclass"}, .isInterface = true});
    SaveClass(folder, "K", {.methods = {{.name = "Draw.vi"}}, .isInterface = true});
    SaveClass(folder, "BelowK", {.parents = {"K.qxclass"}, .isInterface = true});
    // Each case names a part of the debug message that must appear. hasObject tells whether the
    // class still gets an object: it doesn't when a parent is missing or not allowed, since the
    // layout of its data depends on the parents, but it does when just methods are in dispute or
    // missing.
    const struct {
        const char* rule;
        SavedClass udClass;
        bool hasObject = false;
    } cases[] = {
        {"missing parent on ", {.parents = {"none.qxclass"}}},
        {"child inherits from multiple parent classes", {.parents = {"A.qxclass", "B.qxclass"}}},
        {"interface inherits from a class", {.parents = {"A.qxclass"}, .isInterface = true}},
        {"parent has must overrides that aren't overriden on ", {.parents = {"I.qxclass"}}, true},
        {"class has ambiguous implementation for a method ", {.parents = {"BelowJ.qxclass", "BelowK.qxclass"}}, true},
        {"missing parent on ", {.parents = {"Case.qxclass"}}},
        {"missing ref on", {.more = "<Item Name=\"Gone.vi\" Type=\"VI\" URL=\"../Gone.vi\"/>"}, true},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.rule);
        // Overwrites the former Case.qxclass. The one made from it has been unloaded by TearDown()
        // at the end of the previous round, so the new text is really read.
        SaveClass(folder, "Case", c.udClass);
        DebugCapture capture;
        const UDClassLibrary* const library = Load("Case");
        ASSERT_TRUE(library);
        EXPECT_TRUE(library->IsBad());
        EXPECT_EQ(c.hasObject, library->GetClassObject() != nullptr) << "its values would have data that are not there";
        // Searched after loading, because the rule is reported while the class is loaded. Other
        // messages may stand around it, so one that contains the text is enough.
        const auto messages = DebugCapture::Messages();
        EXPECT_TRUE(std::any_of(messages.begin(), messages.end(),
                                [&](const auto& message) { return message.text.find(c.rule) != std::string::npos; }));
        TearDown();
    }
    SaveClass(folder, "Case", {.parents = {"I.qxclass", "J.qxclass"}, .methods = {{.name = "Draw.vi"}}});
    const UDClassLibrary* const sound = Load("Case");
    ASSERT_TRUE(sound);
    EXPECT_FALSE(sound->IsBad());
}

TEST_F(UDClassLibraryTest, ClassesMayHoldValuesOfOthersButNotOfThemselves) {
    // Builds a cluster whose one element is an object of the class in the given file. The classes
    // are also listed by file under .classes, so that loading the holder can find them.
    const auto holding = [&](const char* file) { return (MakeClusterTD() << InstanceOf(file, *context)).Canonical(); };
    SaveClass(folder, "Inner", {.data = Number()});
    SaveClass(folder, "Outer", {.data = holding("Inner.qxclass"), .classes = {"Inner.qxclass"}});
    const UDClassLibrary* const outer = Load("Outer");
    ASSERT_TRUE(outer && outer->GetClassObject());
    EXPECT_FALSE(outer->IsBad());
    // If Inner had not been loaded, the default value of Outer would hold a placeholder object
    // instead of a real one.
    EXPECT_FALSE(
        ContainsPlaceholderData(outer->GetClassObject()->DataTD(), outer->GetClassObject()->DefaultInst()->data));
    const DebugCapture capture;
    // A holds a B, which holds an A, so a default value would never come to an end. The class must
    // be refused without a class object instead of being built endlessly.
    SaveClass(folder, "A", {.data = holding("B.qxclass"), .classes = {"B.qxclass"}});
    SaveClass(folder, "B", {.data = holding("A.qxclass"), .classes = {"A.qxclass"}});
    const UDClassLibrary* const a = Load("A");
    ASSERT_TRUE(a);
    EXPECT_TRUE(a->IsBad());
    EXPECT_FALSE(a->GetClassObject());
}

// The terminals of a method that reads a property of a number, or writes it.
TDImpPtr AccessorPane(const TDImpPtr& object, bool writes) {
    // There are 12 terminals, of which 0 to 3 are outputs. The object comes in at 11 and leaves at
    // 3, the error comes in at 8 and leaves at 0, and the value is at 2 when reading or at 10 when
    // writing; the others are void. Both object terminals are dynamic, and the one at 11 is
    // required too.
    const TDImpPtr pane = MakeEmptyFunctionTD();
    for (uint32_t i = 0; i < 12; i++) {
        const bool isObject = i == 3 || i == 11, isError = i == 0 || i == 8, isValue = i == (writes ? 10u : 2u);
        EXPECT_EQ(0, pane.AppendEltTD(isObject  ? object
                                      : isError ? GetErrorIOTDR()
                                      : isValue ? GetInt32TDR()
                                                : GetVoidTDR()));
        const uint32_t flags = (i < 4 ? uint32_t{kPtabOutput} : 0) | (isObject ? uint32_t{kPtabDynamic} : 0) |
                               (i == 11 ? uint32_t{kPtabRequired} : 0);
        // The flags of a terminal are appended straight after its type, so that the n-th entry
        // describes the n-th element.
        EXPECT_EQ(0, AppendFunctionPtabEntry(pane, flags));
    }
    return pane.Canonical();
}

TEST_F(UDClassLibraryTest, PropertiesAreTheSameInAllClassesOfALine) {
    const auto accessor = [&](const char* name, const char* property, const char* udClass, bool writes = false) {
        return SavedMethod{
            .name = name, .property = property, .pane = AccessorPane(InstanceOf(udClass, *context), writes)};
    };
    // Base has a reader of Size and an ordinary method. The cases below set methods of a child
    // against these two: Get.vi and Plain.vi match by name, Size matches by property.
    SaveClass(folder, "Base", {.methods = {accessor("Get.vi", "Size", "Base.qxclass"), {.name = "Plain.vi"}}});
    // The first case is sound: Get.vi overrides the reader of the same property, and Other is new
    // in the child. The others each disturb one thing: another VI reads Size, Get.vi serves
    // another property, Plain.vi becomes an accessor, Size gets a writer that Base lacks, or the
    // name contains a colon, which separates the parts of qualified names.
    const struct {
        const char* rule;  // null: it breaks none
        std::vector<SavedMethod> methods;
    } cases[] = {
        {nullptr, {accessor("Get.vi", "Size", "Case.qxclass"), accessor("Set.vi", "Other", "Case.qxclass", true)}},
        {"overriding read prop has different name than an ancestor on ", {accessor("Read.vi", "Size", "Case.qxclass")}},
        {"overriding member is property with different name on ", {accessor("Get.vi", "Other", "Case.qxclass")}},
        {"overriding member has mismatching propertyness on ", {accessor("Plain.vi", "Other", "Case.qxclass")}},
        {"ancestor has no write prop on ", {accessor("Get.vi", "Size", "Case.qxclass", true)}},
        {"ancestor folder long name is qualified? on", {accessor("Set.vi", "A:B", "Case.qxclass")}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.rule);
        SaveClass(folder, "Case", {.parents = {"Base.qxclass"}, .methods = c.methods});
        DebugCapture capture;
        const UDClassLibrary* const library = Load("Case");
        ASSERT_TRUE(library);
        EXPECT_EQ(c.rule != nullptr, library->IsBad());
        EXPECT_EQ(c.rule != nullptr, library->GetParents()[0]->IsBad()) << "a call may run the method of a class below";
        const auto messages = DebugCapture::Messages();
        // The rule is tested for null before the search, because find() must not be given a null
        // pointer.
        EXPECT_TRUE(!c.rule || std::any_of(messages.begin(), messages.end(), [&](const auto& message) {
            return message.text.find(c.rule) != std::string::npos;
        }));
        // The class has to be unloaded before the files of its methods are removed. They are
        // removed so that a VI such as Set.vi from the first case isn't still lying there for a
        // later one.
        TearDown();
        std::filesystem::remove_all(folder / "Case methods");
    }
}

// Calls go by what the class above says of a method.
TEST_F(UDClassLibraryTest, AMethodIsLikeTheOneThatItTakesThePlaceOf) {
    // A pane with two string terminals, one dynamic and one required, which differs from the pane
    // that the methods get when none is given.
    const TDImpPtr other = MakeEmptyFunctionTD();
    for (const uint32_t flags : {uint32_t{kPtabDynamic}, uint32_t{kPtabRequired}}) {
        EXPECT_EQ(0, other.AppendEltTD(GetStringTDR()));
        EXPECT_EQ(0, AppendFunctionPtabEntry(other, flags));
    }
    SaveClass(folder, "Animal", {.methods = {{.name = "Eat.vi"}, {.name = "Speak.vi"}}});
    SaveClass(folder, "Dog",
              {.parents = {"Animal.qxclass"},
               .methods = {{.name = "Eat.vi"}, {.name = "Speak.vi", .pane = other.Canonical()}}});
    const UDClassLibrary* const dog = Load("Dog");
    ASSERT_TRUE(dog);
    for (const auto& [name, fits] : {std::pair{"Eat.vi", true}, {"Speak.vi", false}}) {
        const LinkObj* const method = dog->FindMemberVILinkRef(name)->GetRefee();
        ASSERT_TRUE(method);
        // The fault is noted at the overriding method: Speak.vi in Dog gets library error 16 and
        // the flag that keeps it from running. Eat.vi, saved alike in both classes, must stay free
        // of both.
        EXPECT_EQ(fits ? 0 : 16, FindLibraryError(*method->GetVI())) << name;
        EXPECT_EQ(!fits, bool(method->GetVI()->flags & viBadVILibrary)) << name;
    }
}

TEST_F(UDClassLibraryTest, AMethodWithoutHelpHasThatOfTheClassesAbove) {
    SaveClass(folder, "Thing", {.methods = {{.name = "Eat.vi"}}});
    SaveClass(folder, "Animal", {.parents = {"Thing.qxclass"}, .methods = {{.name = "Eat.vi"}}});
    SaveClass(folder, "Dog", {.parents = {"Animal.qxclass"}, .methods = {{.name = "Eat.vi"}}});
    folder.Write("page.html", "");
    const AutoPath saved(P(folder / "Thing methods/Eat.vi"));
    uint32_t file = 0;
    // The help is put into the file of the topmost method before anything is loaded. The 13 in the
    // second block is the length of the text behind it.
    ASSERT_EQ(0, ROpenFile(saved, 0, &file, nullptr, nullptr));
    EXPECT_EQ(0, RAdd(HandleOf(HeapStream::Number(1)), file, FourCC("HLPU"), 0, nullptr));
    EXPECT_EQ(0, RAdd(HandleOf(HeapStream::Number(13) + "http://things"), file, FourCC("HLPW"), 0, nullptr));
    EXPECT_EQ(0, RCloseFile(file));
    const UDClassLibrary* const dog = Load("Dog");
    ASSERT_TRUE(dog);
    const UDClassLibrary* const animal = dog->GetParents()[0];
    const auto eat = [](const UDClassLibrary* its) { return its->FindMemberVILinkRef("Eat.vi")->GetRefee()->GetVI(); };
    OnlineHelp help;
    // Neither Dog nor Animal has help of its own, so the search has to go up two classes to Thing.
    ASSERT_TRUE(FindOnlineHelp(*eat(dog), &help));
    EXPECT_EQ("http://things", help.url) << "also while nothing has loaded its panel";
    PathRef page = P(folder / "page.html");
    // Animal lies between Dog and Thing, so its page now hides the address found before. It is set
    // in memory alone, which shows that the search looks at the loaded VIs again and not at a
    // remembered answer.
    EXPECT_EQ(0, SetHelpPath(*eat(animal), &page));
    ASSERT_TRUE(FindOnlineHelp(*eat(dog), &help));
    EXPECT_EQ(page.ToString(), help.document.ToString()) << "the nearest counts";
}

// What a program was compiled for must be what the class has now.
TEST_F(UDClassLibraryTest, ProgramsHearThatAClassIsAnotherOneNow) {
    SaveClass(folder, "Animal",
              {.methods = {{.name = "Eat.vi"}, {.name = "Digest.vi", .scope = 2}},
               .more = SavedProperty("ZD.QXClass.LowestCompatibleVersion", "Str", "1.0.0.2") +
                       SavedProperty("ZD.QXClass.DataValRefToChildrenLimitedLibFlag", "Bool", "true")});
    SaveClass(folder, "Dog", {.parents = {"Animal.qxclass"}});
    constexpr ClassVersion kNone = UDClassVIAPISaveInfo::kNotRecorded, kNow{1, 0, 0, 2}, kBefore{1, 0, 0, 1};
    const TDImpPtr otherPane = MakeEmptyFunctionTD().Canonical();
    // In an item, \x07 alone after the colon stands for the class itself, while a method has \x01,
    // the length of its name and the name: 6 for "Eat.vi", 9 for "Digest.vi". The literals are
    // split after the length because E and D would be read as hex digits. The pairs at the end
    // differ in the accessor: what x.vi may not use, a VI inside Animal may.
    const struct {
        const char *accessor, *item;
        ClassVersion version = kNone;
        TDImpPtr type = {};
        uint32_t kind = FourCC("VIPI");
        bool hears = false;
    } cases[] = {
        {"x.vi", "Animal.qxclass:\x07"},
        {"x.vi", "Animal.qxclass:\x07", kNow},
        {"x.vi", "Animal.qxclass:\x07", kBefore, {}, FourCC("VIPI"), true},
        {"x.vi",
         "Animal.qxclass:\x01\x06"
         "Eat.vi",
         kNow, DynamicPane()},
        {"x.vi",
         "Animal.qxclass:\x01\x06"
         "Eat.vi",
         kNow, otherPane, FourCC("VIPI"), true},
        {"x.vi",
         "Animal.qxclass:\x01\x09"
         "Digest.vi",
         kNone,
         {},
         FourCC("VIPI"),
         true},
        {"Animal.qxclass:x.vi",
         "Animal.qxclass:\x01\x09"
         "Digest.vi"},
        {"x.vi", "Dog.qxclass:\x07", kNone, {}, FourCC("RVPI"), true},
        {"Animal.qxclass:x.vi", "Dog.qxclass:\x07", kNone, {}, FourCC("RVPI")},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(std::string(c.accessor) + " > " + c.item);
        UDClassVIAPISaveInfo saved;
        // The file is the part before the colon: "Animal.qxclass:" with whatever follows gives
        // "Animal.qxclass".
        saved.refee = Id(c.item, std::string(c.item).substr(0, std::string(c.item).find(':')));
        saved.version = c.version;
        saved.type = c.type;
        {
            // The block ends the life of the VI, and so of its references, before TearDown()
            // checks that no library is left.
            const LinkedVI vi(Id(c.accessor, "x.vi"));
            // The target is found in each case, also where the VI must not use it; what is wrong
            // shows in the flags after TestBroken().
            EXPECT_TRUE(vi.Use(saved, c.kind)->GetRefee());
            vi.object->TestBroken();
            EXPECT_EQ(c.hears, bool(vi.vi.flags & (viCodeReleased | viBadVILibrary)));
        }
        TearDown();
    }
}

TEST_F(UDClassLibraryTest, UsersReadWhichClassAVILacks) {
    const AppTexts texts;
    SaveClass(folder, "Dog", {.parents = {"Animal.qxclass"}});  // which nobody has
    SaveClass(folder, "Fox", {.more = SavedProperty("ZD.QXClass.LowestCompatibleVersion", "Str", "1.0.0.2")});
    constexpr char former[] =
        "Fox.qxclass is not the version that x.vi was made with, or programs here still use a former one.";
    // Cat has no file at all, Dog has one but lacks its parent, and Fox is newer than the VI.
    // Play.vi doesn't exist in Fox either, yet the text must name the version, which is the reason
    // behind it.
    const struct {
        const char *udClass, *item, *text;
    } cases[] = {{"Cat.qxclass", ":\x07", "The class Cat.qxclass, which x.vi uses, is missing."},
                 {"Fox.qxclass", ":\x07", former},
                 {"Fox.qxclass", ":\x01\x07Play.vi", former},
                 {"Dog.qxclass", ":\x07",
                  "The class Dog.qxclass, which x.vi uses, is broken.\n"
                  "The class Animal.qxclass, which Dog.qxclass uses, is missing."}};
    for (const auto& [udClass, item, text] : cases) {
        UDClassVIAPISaveInfo saved;
        saved.refee = Id(std::string(udClass) + item, udClass);
        saved.version = {1, 0, 0, 1};
        {
            const LinkedVI vi(Id("x.vi", "x.vi"));
            vi.Use(saved);
            vi.object->TestBroken();
            // The explanation is asked for after TestBroken(), and while the VI still holds its
            // reference to the class.
            EXPECT_EQ(text, ExplainWhyVINotRunnable(vi.vi));
        }
        TearDown();
    }
}

TEST_F(UDClassLibraryTest, ProtectedMethodsAreForTheClassesBelow) {
    SaveClass(folder, "Animal", {.methods = {{.name = "Grow.vi", .isStatic = true, .scope = 3}}});
    SaveClass(folder, "Dog", {.parents = {"Animal.qxclass"}});
    SaveClass(folder, "Stone", {});
    const UDClassLibrary *const dog = Load("Dog"), *const stone = Load("Stone");
    ASSERT_TRUE(dog && stone);
    const UDClassLibrary& animal = *dog->GetParents()[0];
    const auto mayUse = [&](const char* accessor) {
        // The temporary VI lives until the whole expression has been evaluated, so its link object
        // is valid during MayUse().
        return animal.MayUse(ItemScope::kProtected, LinkedVI(Id(accessor, "x.vi")).object);
    };
    // Animal itself and its descendant Dog may use a protected member. Stone is loaded and a class
    // as well, but has no Animal above it, and the last VI belongs to no class.
    EXPECT_TRUE(mayUse("Animal.qxclass:x.vi"));
    EXPECT_TRUE(mayUse("Dog.qxclass:x.vi"));
    EXPECT_FALSE(mayUse("Stone.qxclass:x.vi"));
    EXPECT_FALSE(mayUse("x.vi"));
}

// A library may keep a class to itself, and yet offer one that inherits from it.
TEST_F(UDClassLibraryTest, InheritedMethodsAreForAllWhoMayUseTheClass) {
    const auto member = [](const char* file, const char* scope) {
        return std::string("<Item Name=\"") + file + "\" Type=\"QXClass\" URL=\"../" + file + "\">" +
               SavedProperty("ZD.LibItem.Scope", "Int", scope) + "</Item>";
    };
    // Inside the library Animal has scope 2 and Dog scope 1; the cases below show that a VI
    // outside can use Dog but not Animal. Both classes name the library as their container, so
    // loading one of them leads to it.
    folder.Write("L.qxlib", "<?xml version='1.0' encoding='UTF-8'?>\n<Library QXVersion=\"22308000\">" +
                                member("Animal.qxclass", "2") + member("Dog.qxclass", "1") + "</Library>");
    const std::string within = SavedProperty("ZD.Lib.ContainingLib", "Str", "L.qxlib") +
                               SavedProperty("ZD.Lib.ContainingLibPath", "Str", "../L.qxlib");
    std::filesystem::create_directory(folder / "Animal methods");
    // The methods are saved by hand because they must know their full owner,
    // L.qxlib:Animal.qxclass, both in a link and in the LIBN block. There the two names stand with
    // their lengths: 7 for "L.qxlib" and \x0E, that is 14, for "Animal.qxclass".
    for (const char* const method : {"Animal methods/Eat.vi", "Animal methods/Own.vi"}) {
        SavedMore more{.links = 1, .methodPane = DynamicPane()};
        more.addLinks = [this](SavedLinks& links) {
            links.AddBasic("VILB", "L.qxlib:Animal.qxclass", 0, (folder / "Animal.qxclass").c_str());
        };
        more.blocks = {{FourCC("LIBN"), HeapStream::Number(2) + "\x07L.qxlib\x0E" + "Animal.qxclass"}};
        SaveVI<EndsAtOnce>(folder, method, 0, nullptr, FourCC("VCDD"), false, false, more);
    }
    SaveClass(folder, "Animal", {.methods = {{.name = "Eat.vi"}, {.name = "Own.vi", .scope = 2}}, .more = within});
    SaveClass(folder, "Dog",
              {.more = within + "<Item Name=\"Parent Libraries\" Type=\"Parent Libraries\"><Item Name=\"L.qxlib:"
                                "Animal.qxclass\" Type=\"Parent\" URL=\"../Animal.qxclass\"/></Item>"});
    // Eat.vi is the same method in the first and the last case. Named through Dog it may be
    // called; named through Animal it may not, because the class is hidden. Own.vi has scope 2 in
    // its class, so going through Dog doesn't open it.
    const struct {
        const char *file, *method;
        bool isDenied;
    } cases[] = {{"Dog.qxclass", "Eat.vi", false}, {"Dog.qxclass", "Own.vi", true}, {"Animal.qxclass", "Eat.vi", true}};
    for (const auto& [file, method, isDenied] : cases) {
        const LinkedVI caller(Id("x.vi", "x.vi"));
        UDClassVIAPISaveInfo saved;
        saved.refee = Id(std::string("L.qxlib:") + file + ":\x01\x06" + method, file);
        // The reference finds its method even where the use is denied; the denial becomes visible
        // when the flag is worked out in the next step.
        ASSERT_TRUE(caller.Use(saved)->GetRefee()) << file << method;
        SetOrClearBadVILibrary(caller.vi);
        EXPECT_EQ(isDenied, bool(caller.vi.flags & viBadVILibrary)) << file << method;
    }
}

// Each of two interfaces has both of those above: there are 2^24 ways up.
TEST_F(UDClassLibraryTest, WhatCanBeReachedInManyWaysIsLookedAtOnce) {
    std::vector<std::string> above;
    for (int i = 0; i < 24; i++) {
        std::vector<std::string> names;
        for (const char* const side : {"L", "R"}) {
            const std::string name = side + std::to_string(i);
            // In the first round there are no parents yet. Just these two, L0 and R0, have a
            // method that must be overridden, so there are two demands however many ways lead to
            // them.
            SavedClass its{.parents = above, .isInterface = true};
            if (!i) its.methods = {{.name = name + ".vi", .mustOverride = true}};
            SaveClass(folder, name, its);
            names.push_back(name + ".qxclass");
        }
        // Replaced after both sides have been saved; done earlier, R of a level would inherit from
        // L of the same level and not from the pair above.
        above = names;
    }
    SaveClass(folder, "Last", {.parents = above});
    const UDClassLibrary* const last = Load("Last");
    ASSERT_TRUE(last);
    EXPECT_TRUE(last->IsBad());
    // Two and not 2^24: a demand that is met again on another way is not counted again. A walk
    // that followed each way separately would also take far too long to finish.
    EXPECT_EQ(2u, last->GetMissingOverrides().size());
    EXPECT_TRUE(last->FindInheritedMemberVILinkRef("L0.vi"));
}

// A reference as files have it: of a VI, or with objects of a panel.
std::string SavedReference(const LinkIdentity& refee, uint32_t typeSize, const std::vector<int32_t>& objects) {
    // Writes the fields in the order in which the reader takes them, with the same alignment
    // steps; leaving out one Align() would shift whatever follows. No type is written after
    // typeSize, so 0 is the size that matches the data, and 0x10000 announces 65536 bytes that
    // aren't there.
    HandleOutputBuf out(64);
    QXDataWriter writer(&out, kRunningVersion, GetSwappingEndianizer());
    EXPECT_EQ(0, refee.GetQualifiedName().Flatten(writer));
    writer.Align(2);
    writer.WritePath(refee.GetPath());
    writer.WriteUInt32(0);
    writer.Align(4);
    for (int i = 0; i < 4; i++) writer.WriteUInt16(0xFFFF);
    for (const uint8_t byte : {0, 1, 0}) writer.WriteUInt8(byte);
    writer.WriteUInt32(typeSize);
    writer.WriteUInt32(0);  // relations
    writer.WriteUInt8(0);
    writer.WriteUInt32(0);  // classes above
    writer.Align(4);
    writer.WriteInt32(int32_t(objects.size()));
    for (const int32_t uid : objects) writer.WriteInt32(uid);
    const AutoDSHandle<> bytes(out.ReleaseHandle(true));
    // The string is copied with its size, since the bytes contain zeros, and before the handle is
    // disposed of at the end of the function.
    return {reinterpret_cast<const char*>(*bytes), size_t(DSGetHandleSize(bytes.Get()))};
}

TEST_F(UDClassLibraryTest, APanelHasOneReferenceToAClassForAllItsObjects) {
    const LinkedVI vi(Id("x.vi", "x.vi"));
    const LinkIdentity animal = Id("Animal.qxclass:\x07", "Animal.qxclass");
    // Looks up the function that reads references of the FPPI kind and lets it work on the bytes,
    // with the VI's link object as the holder of what it reads.
    const auto read = [&](const std::string& bytes) {
        MemInputBuf in(bytes.data(), bytes.size());
        QXDataReader reader(&in, kRunningVersion, *context, GetSwappingEndianizer());
        return LookupLinkRefCreator(FourCC("FPPI"))(reader, 0, *vi.object, nullptr);
    };
    const DebugCapture capture;
    EXPECT_EQ(0, read(SavedReference(animal, 0, {3, 5})));
    // The reader finds the reference that the first call made and adds to it: {3, 5} and {5, 9}
    // give {3, 5, 9}, with 5 kept once.
    EXPECT_EQ(0, read(SavedReference(animal, 0, {5, 9})));
    EXPECT_NE(0, read(SavedReference(animal, 0x10000, {1}))) << "its type claims to be longer than the data";
    // The last four bytes are the second object number, so the count says 2 while there is one.
    // The count of references afterwards shows that neither damaged input left one behind.
    const std::string whole = SavedReference(animal, 0, {3, 5});
    EXPECT_NE(0, read(whole.substr(0, whole.size() - 4)));
    ASSERT_EQ(1u, vi.object->GetHeldLinkRefs().size());
    EXPECT_EQ((std::vector<int32_t>{3, 5, 9}),
              static_cast<HeapToUDClassAPILinkRef*>(vi.object->GetHeldLinkRefs()[0])->GetObjects());
}

// Controls come and go while the panel is loaded.
TEST_F(UDClassLibraryTest, ControlsJoinThePanelsReferenceToTheirClass) {
    SaveClass(folder, "Animal", {});
    const UDClassLibrary* const animal = Load("Animal");
    ASSERT_TRUE(animal && animal->GetClassObject());
    const OMUDClass& udClass = *animal->GetClassObject();
    const LinkedVI vi(Id("x.vi", "x.vi"));
    VILinkObj* const object = vi.object;
    MgErr err;
    HeapToUDClassAPILinkRef* const ref = CreateClassTypeRefFromHeap(&err, FourCC("FPPI"), *object, 3, udClass);
    ASSERT_TRUE(ref) << err;
    EXPECT_TRUE(ref->GetRefee());
    // The first round adds object 9 to the existing reference; the second finds it there and must
    // not enter it twice.
    for (int i = 0; i < 2; i++) EXPECT_EQ(ref, CreateClassTypeRefFromHeap(&err, FourCC("FPPI"), *object, 9, udClass));
    EXPECT_EQ((std::vector<int32_t>{3, 9}), ref->GetObjects());
    // References are shared within one kind. The same object and class under DDPI get one of their
    // own, so the VI holds two from here on.
    EXPECT_NE(ref, CreateClassTypeRefFromHeap(&err, FourCC("DDPI"), *object, 3, udClass)) << "its values";
    // Two ways to get no reference: an unsuitable kind is an error, 42, whereas the root class has
    // none and that is fine, so the error is 0. Callers have to look at the error to tell these
    // apart.
    EXPECT_FALSE(CreateClassTypeRefFromHeap(&err, FourCC("VRPI"), *object, 3, udClass));
    EXPECT_EQ(42, err);
    EXPECT_FALSE(CreateClassTypeRefFromHeap(&err, FourCC("FPPI"), *object, 3, OMUDClassMgr::Get()->Root()));
    EXPECT_EQ(0, err);
    // Returns true when the last object has gone, and then the VI no longer holds the reference;
    // so of the two, the DDPI one is left. After that the pointer must not be used any more.
    EXPECT_FALSE(ref->RemoveObject(3));
    EXPECT_TRUE(ref->RemoveObject(9));
    EXPECT_EQ(1u, object->GetHeldLinkRefs().size());
}

TEST_F(UDClassLibraryTest, ACopyOfAControlNeedsItsClass) {
    SaveClass(folder, "Animal", {});
    const UDClassLibrary* const animal = Load("Animal");
    ASSERT_TRUE(animal && animal->GetClassObject());
    VirtualInstrument from(kStandardVI, Id("x.vi", "x.vi")), to(kStandardVI, Id("y.vi", "y.vi"));
    // Both VIs know the type of Animal as their one panel type, which typeDesc 1 in the heap below
    // refers to.
    for (VirtualInstrument* const vi : {&from, &to}) {
        SetPanelTypes(*vi, {animal->GetClassObject()->InstanceTD()});
        EXPECT_EQ(0, vi->SetFPHeap(NewObjHeap(kPanelHeap, kExtensionClass, 0)));
    }
    HeapStream out;
    // The smallest panel with a control: the front panel holds a list of one data object, number
    // 10, whose control has number 11. That number is used below to pick the control for copying.
    out.Object(kRootObjectTag, kExtensionClass, 1).Object(SaveTag("root"), kFrontPanelClass, 2);
    out.Array(SaveTag("ddoList"), 1).Object(kArrayElementTag, kFPDCOClass, 10).Int(SaveTag("typeDesc"), 1);
    out.Object(SaveTag("ddo"), kObjectRefClass, 11).Int(SaveTag("typeDesc"), 1).Close(SaveTag("ddo"));
    out.Close(kArrayElementTag).Close(SaveTag("ddoList")).Close(SaveTag("root")).Close(kRootObjectTag);
    const std::string bytes = out.Bytes();
    ASSERT_EQ(0, LoadHeap(from.GetFPHeap(), kBinary2, bytes.data(), bytes.size(), kRunningVersion, nullptr));
    MgErr err;
    const LoadStateScope load(to.Identity(), kLoadQuietly | kLoadSearchesNot);
    // The target must have its panel's link object before the copying, because that is where the
    // new reference gets entered.
    const LinkObj* const links = CreateHeapLinkObj(&err, to, kPanelLink, to.Identity(), &load.Get());
    ASSERT_TRUE(links) << err;
    const BasicObject* const copy = CopyObjectTree(to.GetFPHeap(), VIUIDToObj(&from, 11));
    ASSERT_TRUE(copy);
    // The reference is sought under the number that the copy got in its new heap, not under the 11
    // of the original.
    const HeapLinkRef* const ref = FindObjLinkRef(*links, FourCC("FPPI"), int32_t(copy->uid));
    ASSERT_TRUE(ref);
    EXPECT_EQ(animal, static_cast<const UDClassAPILinkObj*>(ref->GetRefee())->GetOwnerClass());
    // The VIs go at the end of this scope, so their panels are given up first, while the types
    // that these use are still there.
    for (VirtualInstrument* const vi : {&from, &to}) vi->SetFPHeap(nullptr);
}

// A call runs the method of the value's class, unless it says that it means that of the one above.
TEST_F(UDClassLibraryTest, SomeCallsRunNoMethodOfTheClassesBelow) {
    SaveClass(folder, "Animal", {.methods = {{.name = "Eat.vi"}}});
    SaveClass(folder, "Dog", {.parents = {"Animal.qxclass"}, .methods = {{.name = "Eat.vi"}}});
    const UDClassLibrary* const dog = Load("Dog");
    ASSERT_TRUE(dog);
    VirtualInstrument* const own = dog->GetParentClassLibrary()->FindMemberVILinkRef("Eat.vi")->GetRefee()->GetVI();
    for (const auto mode : {UDClassVIAPISaveInfo::kAnyUse, UDClassVIAPISaveInfo::kNoOverrides}) {
        // Made anew for each mode, so that the callees counted below come from this one reference.
        const LinkedVI vi(Id("x.vi", "x.vi"));
        UDClassVIAPISaveInfo saved;
        saved.refee =
            Id("Animal.qxclass:\x01\x06"
               "Eat.vi",
               "Animal.qxclass");
        saved.mode = mode;
        vi.Use(saved);
        const std::vector<VirtualInstrument*> methods = vi.vi.Settings().callees.All();
        // With kAnyUse, which is zero, the VI may run Eat.vi of Animal or that of Dog, so both are
        // callees. With kNoOverrides the one of Animal is left. Animal's own method must be there
        // in either case.
        EXPECT_EQ(mode ? 1u : 2u, methods.size());
        EXPECT_NE(methods.end(), std::find(methods.begin(), methods.end(), own));
    }
}

TEST_F(UDClassLibraryTest, ARenamedMethodTakesItsPlaceAmongTheOthers) {
    SaveClass(folder, "Animal", {.methods = {{.name = "Eat.vi"}}});
    SaveClass(folder, "Dog", {.parents = {"Animal.qxclass"}, .methods = {{.name = "Chew.vi"}}});
    const UDClassLibrary* const dog = Load("Dog");
    ASSERT_TRUE(dog);
    VirtualInstrument* const chew = dog->FindMemberVILinkRef("Chew.vi")->GetRefee()->GetVI();
    const LinkedVI caller(Id("x.vi", "x.vi"));
    UDClassVIAPISaveInfo call;
    call.refee =
        Id("Animal.qxclass:\x01\x06"
           "Eat.vi",
           "Animal.qxclass");
    caller.Use(call);
    // Find() is negative for what isn't in the list. Chew.vi has no counterpart in Animal, so a
    // call of Eat.vi can't reach it yet.
    EXPECT_LT(caller.vi.Settings().callees.Find(chew), 0);
    // With the new name the method overrides Animal's Eat.vi. Callers that are already linked must
    // get it as a further callee at once, without being loaded again.
    EXPECT_EQ(0, ChangeVINameFromString(*chew, "Eat.vi", AutoPath(P(folder / "Dog/Eat.vi"))));
    EXPECT_GE(caller.vi.Settings().callees.Find(chew), 0) << "calls of the method may run it now";
}

TEST_F(UDClassLibraryTest, CallersOfAMethodAreKnownWhicheverClassTheyName) {
    // One bit of the 64-bit flags. The 1 has to be widened before the shift, since shifting an int
    // by 40 is undefined.
    constexpr uint64_t kMark = uint64_t{1} << 40;
    SaveClass(folder, "Animal", {.methods = {{.name = "Eat.vi"}}});
    SaveClass(folder, "Dog", {.parents = {"Animal.qxclass"}, .methods = {{.name = "Eat.vi"}}});
    SaveClass(folder, "Puppy", {.parents = {"Dog.qxclass"}});
    UDClassLibrary* const puppy = Load("Puppy");
    ASSERT_TRUE(puppy);
    UDClassLibrary& animal = *puppy->GetParentClassLibrary()->GetParentClassLibrary();
    const auto methodOf = [](const UDClassLibrary* udClass) {
        return udClass->FindMemberVILinkRef("Eat.vi")->GetRefee()->GetVI();
    };
    // Three callers: "any" names Animal's method and accepts overrides, "own" names it and refuses
    // them, "dogs" names Dog's. The same record is reused, so "dogs" refuses overrides too.
    const LinkedVI any(Id("any.vi", "any.vi")), own(Id("own.vi", "own.vi")), dogs(Id("dogs.vi", "dogs.vi"));
    UDClassVIAPISaveInfo saved;
    const std::string eat =
        ":\x01\x06"
        "Eat.vi";
    saved.refee = Id("Animal.qxclass" + eat, "Animal.qxclass");
    any.Use(saved);
    saved.mode = UDClassVIAPISaveInfo::kNoOverrides;
    own.Use(saved);
    saved.refee = Id("Dog.qxclass" + eat, "Dog.qxclass");
    dogs.Use(saved);
    EXPECT_EQ(2u, MarkClassInterfacesOfVI(*methodOf(&animal), kMark));
    EXPECT_TRUE(any.object->GetFlags() & kMark && own.object->GetFlags() & kMark);
    // Cleared so that the next marks come from the second search alone.
    for (const LinkedVI* const vi : {&any, &own}) vi->object->ClearFlags(kMark);
    // Dog's method is run by "dogs", which names it, and by "any", whose call may end up there.
    // "own" is not counted, because it insists on Animal's.
    EXPECT_EQ(2u, MarkClassInterfacesOfVI(*methodOf(puppy->GetParentClassLibrary()), kMark));
    EXPECT_TRUE(any.object->GetFlags() & kMark && dogs.object->GetFlags() & kMark);
    EXPECT_EQ(0u, MarkClassInterfacesOfVI(any.vi, kMark)) << "it belongs to no class";

    InterfaceSet below;
    // Collects the classes below the named one that a call may reach. A VI that refuses overrides
    // adds none; this is checked first, as the same set is filled by the next call.
    EXPECT_EQ(0, RecurseMarkAPILinkObjsOfLinkObj(*own.object, &below));
    EXPECT_TRUE(below.empty());
    EXPECT_EQ(0, RecurseMarkAPILinkObjsOfLinkObj(*any.object, &below));
    std::set<std::string> classes;
    for (const UDClassAPILinkObj* const one : below) classes.insert(one->GetOwnerClass()->GetIdentity().GetName());
    // Puppy is included although it has no Eat.vi of its own: a Puppy can still be the value that
    // the call gets.
    EXPECT_EQ((std::set<std::string>{"Dog.qxclass", "Puppy.qxclass"}), classes);

    // The first declaration says who may call it.
    LibraryItem* const item = animal.root.FindChild(LibraryItemKind::kVI, "Eat.vi");
    ASSERT_TRUE(item);
    for (const ItemScope scope : {ItemScope::kPrivate, ItemScope::kPublic}) {
        // The scope is changed at Animal's item, yet "dogs" names Dog's method and is affected
        // too. Going back to public must take the flag away again, without any reload.
        ASSERT_EQ(kErrNone, item->SetScope(scope));
        EXPECT_EQ(scope == ItemScope::kPrivate, bool(dogs.vi.flags & viBadVILibrary));
    }

    // Items of new methods say what is known of the VI.
    LibraryItem* added = nullptr;
    // Set before the VI is added, because the new item takes over the state that the VI has at
    // that moment.
    own.vi.SetInstrState(viDebugCapable);
    ASSERT_EQ(0, animal.AddItem(animal.root, kItemTypeVI, "own.vi", own.object->GetIdentity(), &added));
    EXPECT_EQ(int32_t{viDebugCapable}, added->GetNumber("ZD.ClassItem.State", 0));
}

TEST_F(UDClassLibraryTest, CodeMayRelyOnTheClassesAboveAClass) {
    SaveClass(folder, "I", {.isInterface = true});
    SaveClass(folder, "J", {.isInterface = true});
    SaveClass(folder, "Animal", {});
    SaveClass(folder, "Dog", {.parents = {"Animal.qxclass", "I.qxclass", "J.qxclass"}});
    ASSERT_TRUE(Load("Dog"));
    const auto id = [&](const char* name) { return Id(name, name); };
    const LinkIdentity dog = id("Dog.qxclass"), animal = id("Animal.qxclass"), i = id("I.qxclass"), j = id("J.qxclass");
    AncestryAssumptions relations(dog);
    relations.AddRelation({animal, true});
    EXPECT_FALSE(relations.HaveChanged());
    relations.AddRelation({i, false});
    EXPECT_TRUE(relations.HaveChanged());
    EXPECT_FALSE(relations.HaveChanged()) << "since the last time";

    AncestryAssumptions chain(dog);
    chain.isChain = true;
    chain.AddRelation({animal, true});
    EXPECT_TRUE(chain.HaveChanged());
    chain.AddHierarchyEntry({dog, {j, animal, i}});
    EXPECT_FALSE(chain.HaveChanged()) << "the order of the parents is no matter";
    chain.AddRelation({i, true});
    EXPECT_TRUE(chain.HaveChanged());
}

// It comes into a library, for example. What knows it by its former name still finds it.
TEST_F(UDClassLibraryTest, AClassInMemoryGetsAnotherName) {
    SaveClass(folder, "Dog", {.data = Number(), .methods = {{.name = "Bark.vi"}}});
    UDClassLibrary* const dog = Load("Dog");
    ASSERT_TRUE(dog && dog->GetClassObject());
    const LinkIdentity old = dog->GetIdentity(),
                       bark =
                           Id("Dog.qxclass:\x01\x07"
                              "Bark.vi",
                              "Dog.qxclass"),
                       now = Id("Farm.qxlib:Dog.qxclass", "Dog.qxclass");
    const TDImpPtr type = dog->GetClassObject()->InstanceTD();
    Inst value(*dog->GetClassObject());
    value.At<int64_t>(0) = 7;
    // Flattened under the former name; these bytes are read again after the renaming.
    const std::string saved = Saved(type, &value);
    const LinkedVI vi(Id("x.vi", "x.vi"));
    UDClassVIAPISaveInfo use;
    use.refee = bark;
    const LinkRef* const ref = vi.Use(use);
    ASSERT_TRUE(ref->GetRefee());
    EXPECT_FALSE(vi.vi.flags & viCodeReleased);
    // Creates a placeholder under the new name before the class gets it. The renaming has to put
    // the real class in its place, or a search by the new name would go on finding the
    // placeholder.
    OMUDClassRef early;  // somebody has data of a class of the new name
    EXPECT_EQ(0, OMUDClassMgr::Get()->FindUDClassByName(now.GetQualifiedName(), *context, IUDClassMgr::kLoad, &early));
    EXPECT_TRUE(early->IsPlaceholder());

    ASSERT_EQ(0, dog->RenameTo(now));
    // Returns a bare pointer after its own reference has gone. That is enough here, since the
    // results are compared and not used further.
    const auto find = [&](const LinkIdentity& identity) {
        OMUDClassRef found;
        OMUDClassMgr::Get()->FindUDClassByName(identity.GetQualifiedName(), *context, IUDClassMgr::kLoad, &found);
        return found.Get();
    };
    // Both names lead to one class object, and references that were already resolved take the new
    // name as well.
    EXPECT_EQ(dog->GetClassObject(), find(now));
    EXPECT_EQ(dog->GetClassObject(), find(old));
    EXPECT_EQ("Farm.qxlib:Dog.qxclass", dog->GetClassObject()->Identity().GetDisplayString());
    EXPECT_EQ(
        "Farm.qxlib:Dog.qxclass:\x01\x07"
        "Bark.vi",
        ref->GetIdentity().GetDisplayString());
    MgErr err;
    LoadState load(old, kLoadSearchesNot);
    EXPECT_EQ(ref->GetRefee(), LoadUDClassAPILinkObj(&err, ref->GetIdentity(), load)) << "there is only one";
    EXPECT_EQ(std::vector{dog->FindMemberVILinkRef("Bark.vi")->GetRefee()->GetVI()},
              static_cast<UDClassAPILinkObj*>(ref->GetRefee())->GetImplementations());
    EXPECT_EQ(0u, GetOMIdPtr(type)->OMIdCmp(*GetOMIdPtr(dog->GetClassObject()->InstanceTD()), 3)) << "one class";
    EXPECT_TRUE(vi.vi.flags & viCodeReleased) << "it was compiled for the former name";
    Inst read(*dog->GetClassObject());
    // The qualified call is needed because the plain name would find the fixture's own Load(). The
    // type was taken before the renaming and the bytes carry the former name, yet they still give
    // back the 7.
    EXPECT_EQ(0, ::Load(type, saved, &read));
    EXPECT_EQ(7, read.At<int64_t>(0));
    EXPECT_NE(saved, Saved(type, &value)) << "it is saved with the new name";

    SaveClass(folder, "Dog", {});
    std::filesystem::create_directory(folder / "wild");
    // The renamed class still has Dog.qxclass in the folder as its path, so the new file with that
    // name is moved to a path of its own.
    std::filesystem::rename(folder / "Dog.qxclass", folder / "wild/Dog.qxclass");
    const UDClassLibrary* const other =
        AsClassLibrary(LoadQXLibraryFile(&err, Id("Dog.qxclass", "wild/Dog.qxclass"), load));
    ASSERT_TRUE(other && other != dog && other->GetClassObject());
    // The former name led to the renamed class as long as nobody else had it. A class that really
    // bears it takes precedence.
    EXPECT_EQ(other->GetClassObject(), find(old)) << "that is its name now";
    EXPECT_EQ(dog->GetClassObject(), find(now));
}

TEST_F(UDClassLibraryTest, AClassGetsAnotherParent) {
    SaveClass(folder, "Animal", {.data = Number()});
    SaveClass(folder, "Plant", {.data = (MakeClusterTD() << GetStringTDR()).Canonical()});
    SaveClass(folder, "Fast", {.isInterface = true});
    SaveClass(folder, "Dog", {.parents = {"Animal.qxclass", "Fast.qxclass"}, .data = Number()});
    SaveClass(folder, "Puppy", {.parents = {"Dog.qxclass"}, .data = Number()});
    UDClassLibrary *const puppy = Load("Puppy"), *const plant = Load("Plant");
    ASSERT_TRUE(puppy && puppy->GetClassObject() && plant);
    UDClassLibrary* const dog = puppy->GetParentClassLibrary();
    OMUDClass& animal = *dog->GetParentClassLibrary()->GetClassObject();
    Inst value(*puppy->GetClassObject());
    // A Puppy has three numbers: 1 from Animal at byte 0, 2 from Dog at 8 and 3 of its own at 16.
    for (int64_t i = 0; i < 3; i++) value.At<int64_t>(size_t(i * 8)) = i + 1;
    const TDImpPtr type = dog->GetClassObject()->InstanceTD();
    // Renamed first, so that the type taken above carries a former name and must still be matched
    // to the class after each change of parent.
    ASSERT_EQ(0, dog->RenameTo(Id("Farm.qxlib:Dog.qxclass", "Dog.qxclass")));

    EXPECT_EQ(1, dog->SetParentClassObject(*puppy->GetClassObject())) << "it is below the class";
    EXPECT_EQ(1, dog->SetParentClassObject(*dog->GetParents()[1]->GetClassObject())) << "an interface";
    const struct {
        OMUDClass& parent;
        int64_t first;  // of the data of Dog, or the last that is still there
        size_t offset;
    } cases[] = {{*plant->GetClassObject(), 2, 8}, {OMUDClassMgr::Get()->Root(), 2, 0}, {animal, 0, 0}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.parent.Identity().GetDisplayString());
        // Holds the class that the value was laid out for, since the change of parent gives Puppy
        // another layout. The value still has the old one until FindAndReplaceDataForUDClass, told
        // which class to look for, converts it.
        const OMUDClassRef former(&ClassOf(*value.value));
        ASSERT_EQ(0, dog->SetParentClassObject(c.parent));
        EXPECT_EQ(&c.parent, dog->GetClassObject()->GetParentClass());
        EXPECT_TRUE(puppy->GetClassObject()->IsDescendantOf(c.parent));
        // The interface Fast stays through each change. A class as parent adds a second reference;
        // the root adds none.
        EXPECT_EQ(c.parent.IsRoot() ? 1u : 2u, dog->GetInheritanceRefs().size());
        EXPECT_FALSE(dog->IsBad());
        EXPECT_TRUE(FindClassOfType(type).Get() == dog->GetClassObject()) << "it has a former name of the class";
        EXPECT_EQ(0, FindAndReplaceDataForUDClass(GetRootUDClassInstTD(), &value, *former));
        ASSERT_EQ(puppy->GetClassObject(), &ClassOf(*value.value));
        EXPECT_EQ(c.first, value.At<int64_t>(c.offset));
        // Puppy's own number comes along wherever it lies: its offset is 16 under Plant, 8 under
        // the root and 16 under Animal again.
        EXPECT_EQ(3, value.At<int64_t>(size_t(puppy->GetClassObject()->LevelOffset())));
    }
    ReleaseUDClassInst(&value);
}

// A method that has come while the class was in memory: its item says what it was when the VI has gone.
TEST_F(UDClassLibraryTest, ANewMethodLeavesItsMarks) {
    SaveClass(folder, "Dog", {});
    SaveMethod(folder, "Dog", "Bark.vi", DynamicPane(), 0, false);
    UDClassLibrary* const dog = Load("Dog");
    ASSERT_TRUE(dog);
    const LinkIdentity bark = Id("Dog.qxclass:Bark.vi", "Bark.vi");
    MgErr err;
    // The class is loaded before its method, and knows nothing of it until AddItem enters it
    // below.
    VirtualInstrument* const vi = LoadVIByIdentity(bark, kLoadQuietly | kLoadSearchesNot, &err);
    ASSERT_TRUE(vi) << err;
    LibraryItem* item = nullptr;
    ASSERT_EQ(0, dog->AddItem(dog->root, kItemTypeVI, "Bark.vi", bark, &item));
    ASSERT_EQ(vi, item->member->GetRefee() ? item->member->GetRefee()->GetVI() : nullptr);
    const TDImpPtr pane = UDClassLibrary::GetMethodPane(*item);
    EXPECT_TRUE(pane);
    EXPECT_FALSE(UDClassLibrary::IsStatic(*item));
    // Takes the VI away from the item. What IsStatic() and GetMethodPane() answer from here on
    // must come from what the item recorded when it was added; a pane equal to the former one
    // gives 0 in the comparison.
    item->member->Patch(nullptr);
    EXPECT_FALSE(UDClassLibrary::IsStatic(*item));
    EXPECT_FALSE(UDClassLibrary::GetMethodPane(*item).CmpTD(pane));
}

TEST_F(UDClassLibraryTest, FuzzedFilesDoNoHarm) {
    const StartWaveforms waveforms;
    SaveClass(folder, "Animal", {.data = Number()});
    SaveClass(folder, "Dog",
              {.parents = {"Animal.qxclass"},
               .data = Number(),
               .methods = {{"Bark.vi"}, {"New.vi", true}},
               .more = SavedProperty("ZD.Lib.Version", "Str", "1.2.3.4")});
    SaveClass(folder, "Built", {.data = Number(), .hasControl = false});
    // Kept from the intact files, so that each round changes the originals and not the result of
    // the round before.
    const std::string dog = folder.Read("Dog.qxclass"), built = folder.Read("Built.qxclass");
    uint32_t loaded = 0;
    const uint32_t all = Fuzz(200, [&](FuzzRandom& random) {
        folder.Write("Dog.qxclass", Rearranged(dog, "\n", random));
        folder.Write("Built.qxclass", Rearranged(built, "\n", random));
        for (const char* name : {"Dog.qxclass", "Built.qxclass"}) {
            const LinkIdentity identity = Id(name, name);
            LoadState load(identity, kLoadSearchesNot);
            MgErr err;
            // Loaded directly and not through the fixture's Load(), which would expect success; a
            // damaged file may well give an error here.
            const UDClassLibrary* const udClass = AsClassLibrary(LoadQXLibraryFile(&err, identity, load));
            // Broken classes are a proper outcome and are passed over. The others must be usable:
            // a value is made, flattened and read back.
            if (!udClass || udClass->IsBad() || !udClass->GetClassObject()) continue;
            loaded++;
            Inst value(*udClass->GetClassObject());
            const TDImpPtr type = udClass->GetClassObject()->InstanceTD();
            ::Load(type, Saved(type, &value), &value);
        }
        // Each round has to leave nothing loaded, whether its classes were accepted or not, or the
        // next would find the old ones instead of reading the new files.
        CleanUpTestSet(*context);
        CloseUnusedLibraries();
        EXPECT_TRUE(ListLinkObjs(kLibraryLink).empty());
    });
    // Guards against a test that passes because nearly everything was rejected early: with 200
    // rounds, more than 10 classes must have got through to the use of their values.
    EXPECT_LT(all / 20, loaded);
}

}  // namespace
