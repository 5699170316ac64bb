// Programs that use classes, from their files to their calls.
#include <algorithm>
#include <array>
#include <functional>
#include <thread>

#include "AppTexts.h"
#include "BIMG/BIMGLoaderManager.h"
#include "BIMG/SavedImage.h"
#include "Fuzz.h"
#include "UDClass/ClassReplacement.h"
#include "UDClass/SavedClasses.h"
#include "UDClass/UDClassLibrary.h"
#include "archives/OpenArchives.h"
#include "archives/ProgramZip.h"
#include "context/Contexts.h"
#include "debugger/AlertLog.h"
#include "execsys/LoadingPrograms.h"
#include "execsys/MarkedPanes.h"
#include "execsys/ProxyCaller.h"
#include "execsys/Reservations.h"
#include "execsys/SubVICalls.h"
#include "execsys/VIProgram.h"
#include "libraries/LibraryLoading.h"
#include "linker/BrokenVILog.h"
#include "linker/CloseOperation.h"
#include "linker/ExplainVI.h"
#include "linker/LoadState.h"
#include "linker/VILinkObj.h"
#include "linker/VILoad.h"
#include "mgcore/DataBuffers.h"
#include "mgcore/PathExtensions.h"
#include "mgcore/ResourceManager.h"
#include "mgcore/Settings.h"
#include "mgcore/StringUtils.h"
#include "qxrt/ClassValues.h"
#include "qxrt/References.h"
#include "qxrt/Time.h"
#include "server/References.h"
#include "tdcore/TDUDClassInst.h"
#include "vi/FPDCODataInterface.h"
#include "vi/NewVI.h"
#include "vi/TagDataTable.h"
#include "vi/VIDisposal.h"
#include "vi/VISet.h"
#include "windows/MainLoop.h"

namespace {

// A string with its length in front: 8, then the eight letters of Speak.vi. The dispatch functions
// take a method's name in this form.
constexpr uint8_t kSpeak[] = "\x08Speak.vi";
// What the method that was reached has said. The tests set it to 0 before a run, a number that no
// method here says, so that a call that never came can't pass for one that did.
std::atomic<int32_t> gHeard;
// The value of which Asks and AsksForever want the method. It points to an object of the running
// test, which must live until the run is over.
UDClassInst** gAnimal;

// Gives each test the classes that StartClasses brings, and takes programs, libraries and context
// down again afterwards. The three helpers declared here hold runs that several tests or several
// settings share.
class ClassProgramsThreadTest : public LoadingProgramsThreadTest {
protected:
    ClassProgramsThreadTest() {
        classes = std::make_unique<StartClasses>();
        gHeard = 0;
    }
    ~ClassProgramsThreadTest() override {
        // Taken down from the users to the used: first the programs, then the libraries that
        // nobody needs any more, then the context in which both lived. The classes from the
        // constructor go last, after everything that may have values of them.
        CleanUpTestSet(*context);
        CloseUnusedLibraries();
        CloseContext();
        classes.reset();
    }
    void RunThroughClones(VirtualInstrument& vi, bool hasMiddle);
    void RunsFromApplication(const std::vector<std::string>& needed);
    void RunsWithPackedLibrary(const std::vector<std::string>& needed);
    std::unique_ptr<StartClasses> classes;
};

// VIs of an image that also needs another kind of file are loaded one by one.
const std::vector<std::string> kNeeded[] = {{}, {"data.txt"}};

// Calls Speak.vi of the value that it has.
int64_t Asks(DSHeader* program, QE* element, int64_t state) {
    // The element is entered twice. At kDiagram it looks up the method and calls it; kDiagram + 1
    // is the state handed to Call, so when it comes back with that, the method has run and its
    // result lies on the first wire.
    if (state != kDiagram) {
        gHeard = Wire<int32_t>(program, 0, 0);
        return kEndOfDiagram;
    }
    int32_t index;
    DataSpace* method = nullptr;
    UDClassInstGetDispatchIndex(gAnimal, kSpeak, &index, nullptr);
    EXPECT_EQ(0, UDClassInstGetDispatchReservedDSH(gAnimal, index, &method, 1, program));
    // Without a method there is nothing to call. The diagram ends here, and gHeard keeps the 0
    // that the test put there.
    if (!method) return kEndOfDiagram;
    EXPECT_TRUE(method->Header()->IsReserved());
    // The call was laid out for the VI that the test named first. Putting the found data space in
    // its place sends this run to the method of the value's own class.
    SubVICallsOf(program).first[0].dataSpace = method;
    return Call(program, element, 0, kDiagram + 1);
}
template <int32_t number>
int64_t Says(DSHeader* program, QE*, int64_t) {
    Param<int32_t>(program, 0) = number;
    return kEndOfDiagram;
}

TEST_F(ClassProgramsThreadTest, TheMethodOfTheValuesOwnClassRuns) {
    const std::vector<Terminal> out{{GetInt32TDR(), true}};
    LoadedVI growl(Says<1>, out), bark(Says<2>, out);
    for (LoadedVI* const method : {&growl, &bark}) method->vi.Settings().interfaceType = DynamicPane();
    // Animal has Eat at place 0 and Speak at place 1. Dog names its own Speak first, yet the
    // checks at the end find it at 1: an override takes the place of the method above it. Cat has
    // no methods and so answers with Animal's.
    MadeClass animal("Animal.qxclass", {.methods = {{"Eat.vi"}, {"Speak.vi", &growl.vi}}});
    MadeClass dog("Dog.qxclass", {.parents = {&animal}, .methods = {{"Speak.vi", &bark.vi}, {"Sit.vi"}}});
    MadeClass cat("Cat.qxclass", {.parents = {&animal}});
    LoadedVI caller(Asks, {}, {&growl});
    growl.Init();
    bark.Init();
    caller.Init({&growl, &bark});
    const struct {
        MadeClass& udClass;
        int32_t says;
    } cases[] = {{animal, 1}, {dog, 2}, {cat, 1}};
    for (const auto& c : cases) {
        Inst value(*c.udClass);
        gAnimal = &value;
        gHeard = 0;
        RunUntilIdle(caller.vi);
        EXPECT_EQ(c.says, gHeard) << c.udClass->Identity().GetName();
    }
    // A method keeps its place; one without a VI and one that does not exist are told apart from those that run.
    Inst value(*dog);
    DataSpace* method;
    // Place 0 is Eat, which has a name but no VI, and 99 lies beyond the table. Both give 1394,
    // while place 1 gives the data space of Dog's own Speak.
    EXPECT_EQ(1394, UDClassInstGetDispatchReservedDSH(&value, 0, &method, 1, nullptr));
    EXPECT_EQ(1394, UDClassInstGetDispatchReservedDSH(&value, 99, &method, 1, nullptr));
    EXPECT_EQ(0, UDClassInstGetDispatchReservedDSH(&value, 1, &method, 1, nullptr));
    EXPECT_EQ(bark.space.get(), method);
}

// It never ends by itself.
int64_t AsksForever(DSHeader* program, QE*, int64_t state) {
    // After its first pass it hands back the negated state and never kEndOfDiagram, so the diagram
    // doesn't finish. If RunUntilIdle returns, then it is because the failed dispatch has ended
    // the run.
    if (state != kDiagram) return -state;
    int32_t index;
    DataSpace* method = nullptr;
    UDClassInstGetDispatchIndex(gAnimal, kSpeak, &index, nullptr);
    // Asked twice in a row, as a program with two calls would. The second question must fail with
    // the same 1393 and not find something that the first has left behind.
    for (int i = 0; i < 2; i++) EXPECT_EQ(1393, UDClassInstGetDispatchReservedDSH(gAnimal, index, &method, 1, program));
    gHeard++;
    return kDiagram + 1;
}
TEST_F(ClassProgramsThreadTest, TheRunEndsAndTheUserHearsWhichClassIsMissing) {
    OMUDClassRef missing;
    // No file of this name exists, and still the lookup answers 0 and gives a class. A value can
    // be made of it; the failure comes later, when a program wants one of its methods.
    ASSERT_EQ(0, OMUDClassMgr::Get()->FindUDClassByName(LinkId("Lost.qxclass").GetQualifiedName(), 1,
                                                        IUDClassMgr::kLoad, &missing));
    Inst value(*missing);
    gAnimal = &value;
    LoadedVI caller(AsksForever);
    caller.Init();
    const AlertLog alerts;
    RunUntilIdle(caller.vi);
    // gHeard counts the passes through the diagram, so 1 means that the run wasn't begun again
    // after it had failed.
    EXPECT_EQ(1, gHeard);
    EXPECT_TRUE(alerts.Has("Lost.qxclass"));
}

// Shape {Draw, Move} as an interface; Circle has both, Ring below it draws by itself.
TEST_F(ClassProgramsThreadTest, InterfacesHaveTheirOwnPlaces) {
    LoadedVI draw(Says<1>), move(Says<2>), drawRing(Says<3>), size(Says<4>);
    MadeClass shape("Shape.qxclass", {.methods = {{"Draw.vi"}, {"Move.vi"}}, .isInterface = true});
    MadeClass other("Other.qxclass", {.methods = {{"Other.vi"}}, .isInterface = true});
    // Circle lists its methods in another order than Shape and has Size at the front. Shape's
    // place 0 for Draw would mean Size in a table that simply followed Circle's list, so the test
    // fails if the places of the interface are mixed up with those of the class. Other stands
    // first among the parents for the same reason: Shape's methods don't begin where the parents
    // do.
    MadeClass circle("Circle.qxclass",
                     {.parents = {&other, &shape},
                      .methods = {{"Size.vi", &size.vi}, {"Move.vi", &move.vi}, {"Draw.vi", &draw.vi}}});
    MadeClass ring("Ring.qxclass", {.parents = {&circle}, .methods = {{"Draw.vi", &drawRing.vi}}});
    EXPECT_NE(shape->DispatchId(), other->DispatchId());
    Inst ofShape(*shape), value(*ring);
    uint32_t id;
    int32_t index;
    DataSpace* method;
    // The literal is in two pieces because D is a hexadecimal digit: written as one, "\x07D" would
    // be read as a single character. In kSpeak the S ends the number by itself.
    const uint8_t name[] =
        "\x07"
        "Draw.vi";
    // The id and the index belong together. They are asked of a value of Shape and then used on
    // one of Ring, which must lead to Ring's own Draw and not to the one that it inherits from
    // Circle.
    UDClassInstGetDispatchIndexInterfaceOrClass(&ofShape, name, &id, &index, nullptr);
    EXPECT_EQ(shape->DispatchId(), id);
    EXPECT_EQ(0, UDClassInstGetDispatchReservedDSHWithDispatchId(&value, id, index, &method, 1, nullptr));
    EXPECT_EQ(drawRing.space.get(), method);
}

template <int32_t number>
int64_t Answers(DSHeader* program, QE*, int64_t) {
    Param<int32_t>(program, 1) = number;
    return kEndOfDiagram;
}
int64_t Barks(DSHeader* program, QE*, int64_t) {
    // Writes to the input at 2, although the result is terminal 1. MarkTerminals gives bark a
    // result that lies in the memory of that input, so this is where its callers find it.
    Param<int32_t>(program, 2) = 2;
    return kEndOfDiagram;
}
// Each method has its own memory for its results: one of them uses that of an input.
TEST_F(ClassProgramsThreadTest, CallsFromOutsideReachTheMethodOfTheValue) {
    MadeClass animal("Animal.qxclass", {});
    const std::vector<Terminal> terminals{{animal->InstanceTD(), false}, {GetInt32TDR(), true}, {GetInt32TDR(), false}};
    LoadedVI growl(Answers<1>, terminals, {}, {}, "Speak.vi"), bark(Barks, terminals, {}, {}, "Speak.vi");
    // Terminal 1 is an output in place of terminal 2. Growl has no such mark and writes to
    // terminal 1 itself, so a caller that kept to growl's layout would read the wrong memory after
    // Dog's method.
    MarkTerminals(bark, {0, kPtabOutput | kPtabInPlace | 2, 0});
    growl.vi.Settings().interfaceType = DynamicPane();
    growl.Init();
    bark.Init();
    MadeClass cat("Cat.qxclass", {.parents = {&animal}, .methods = {{"Speak.vi", &growl.vi}}}),
        dog("Dog.qxclass", {.parents = {&cat}, .methods = {{"Speak.vi", &bark.vi}}});
    // The caller is made for growl both times. With dispatch, a Cat gives 1 and a Dog gives 2;
    // without it, growl itself runs and both give 1.
    for (const bool dispatches : {true, false}) {
        MgErr err;
        const std::unique_ptr<ProxyCaller> caller = ProxyCaller::Make(&err, &growl.vi, dispatches);
        ASSERT_EQ(0, err);
        caller->SetGiven(0, true);
        for (const MadeClass* const udClass : {&cat, &dog}) {
            SetToClassDefault(static_cast<UDClassInst**>(caller->Value(0)), **udClass);
            EXPECT_EQ(0, caller->Call());
            EXPECT_EQ(dispatches && udClass == &dog ? 2 : 1, *static_cast<int32_t*>(caller->Value(1)));
        }
        // Animal has no Speak.vi, as only Cat brings it in. A call that dispatches finds no method
        // for the value and fails, whereas a direct call of growl doesn't ask the class and
        // succeeds.
        SetToClassDefault(static_cast<UDClassInst**>(caller->Value(0)), *animal);
        EXPECT_EQ(dispatches ? 42 : 0, caller->Call()) << "it has no such method";
    }
}

// A saved program whose value is a Dog; it listens to the one whose method runs.
int64_t Listens(DSHeader* program, QE* element, int64_t state) {
    // Has work of its own at kDiagram alone and leaves the other states to LoadedVI::Run, as a
    // saved program also goes through those.
    if (state != kDiagram) return LoadedVI::Run(program, element, state);
    auto** const value = reinterpret_cast<UDClassInst**>(program->dataSpace->Value(kMoreValue));
    int32_t index;
    DataSpace* method = nullptr;
    UDClassInstGetDispatchIndex(value, kSpeak, &index, nullptr);
    EXPECT_LE(0, index);
    EXPECT_EQ(0, UDClassInstGetDispatchReservedDSH(value, index, &method, 1, program));
    // The method isn't called. Its data space is enough, because SaveMethod has put a number into
    // each saved method, and that number tells whose method was found: 11 is Animal's and 12 is
    // Dog's in the tests that save both.
    if (method) gHeard = *reinterpret_cast<const int32_t*>(method->Value(kSavedNumber));
    return kEndOfDiagram;
}
TEST_F(ClassProgramsThreadTest, ValuesOfClassesComeFromTheirFilesWhereverTheseLie) {
    SaveClass(folder, "Animal", {.data = (MakeClusterTD() << GetInt64TDR()).Canonical()});
    SaveClass(folder, "Orphan", {.parents = {"Lost.qxclass"}});
    // The archive gets the bytes of the files just saved, under Zoo/. The paths below lead through
    // made.zip as if it were a folder. Orphan names a parent that lies neither in the archive nor
    // beside it.
    MakeZip(folder, {{"Zoo/Animal.qxclass", folder.Read("Animal.qxclass")},
                     {"Zoo/Orphan.qxclass", folder.Read("Orphan.qxclass")},
                     {"Zoo/Lab.qxlib", "<Library/>"}});
    const Held<AppRefCore> application = ApplicationOf(*context);
    ASSERT_TRUE(application);
    UDClassInst* value = nullptr;
    const auto get = [&](const char* file) {
        const AutoPath path(P(folder / "made.zip/Zoo/" + file));
        return QXClassDefaultInstanceFromPath(path, application->selfRefnum, kLoadSearchesNot, &value);
    };
    // A file that isn't there and a library that is no class give the same 1059; a class that is
    // there but lacks its parent gives 1498. None of the three may leave a value behind, which is
    // checked before the one that succeeds.
    EXPECT_EQ(1059, get("None.qxclass"));
    EXPECT_EQ(1498, get("Orphan.qxclass")) << "its parent is missing";
    EXPECT_EQ(1059, get("Lab.qxlib"));
    EXPECT_FALSE(value);
    EXPECT_EQ(0, get("Animal.qxclass"));
    ASSERT_TRUE(value);
    ReleaseUDClassInst(&value);
}

// As its panel has them. Some controls cannot: then they are tags.
TEST_F(ClassProgramsThreadTest, TheControlOfAClassHasTheDefaults) {
    const TDImpPtr number = (MakeClusterTD() << GetInt64TDR()).Canonical();
    // The number 7 in eight bytes, highest first. The length has to be given, since the text
    // begins with zero bytes and would otherwise end before its first character.
    const std::string seven("\0\0\0\0\0\0\0\7", 8);
    SavedMore more;
    more.kind = kControlVI;
    more.panel = "<SL__rootObject class=\"part\" uid=\"1\"><objFlags>0</objFlags></SL__rootObject>";
    more.terminals = {{number, false}};
    more.firstValue = seven;
    SaveVI<LoadedVI::Run>(folder, "coded.ctl", 0, nullptr, 0, true, false, more);
    SaveVI<LoadedVI::Run>(folder, "plain.ctl", 0, nullptr, FourCC("VCDD"), true, false, more);

    // This control has an empty cluster as its type, so nothing of the class's data can be learned
    // from that. The type, the size and the value of the data go into three tags instead.
    SaveControl(folder, "tags.ctl", GetEmptyClusterTDR(), {});
    TagDataTable tags;
    const auto add = [&tags](const char* name, const void* value, const TDImpPtr& type) {
        QxVariant variant;
        EXPECT_EQ(0, variant.SetContents(value, type));
        EXPECT_EQ(0, tags.Set(name, variant));
    };
    const auto written = [](auto write) {
        HandleOutputBuf out(64);
        QXDataWriter writer(&out, kRunningVersion, GetSwappingEndianizer());
        write(writer);
        const AutoDSHandle<> bytes(out.ReleaseHandle(true));
        return BytesOf(bytes.Get());
    };
    // The type is stored as a string of its written bytes. The value beside it goes in as it lies
    // in memory, together with its type, and the size is that of one int64_t, 8.
    AutoDSHandle<LStrHandle> type(StdStringToLStrHandle(written([&number](auto& writer) { writer.WriteTD(number); })));
    const int64_t value = 7;
    const int32_t size = sizeof value;
    add("QXClassPrivateDataTypeDesc", type.Var(), GetStringTDR());
    add("QXClassPrivateDataDfltDataSize", &size, GetInt32TDR());
    add("QXClassPrivateDataDfltData", &value, number);
    PathRef path = P(folder / "tags.ctl");
    uint32_t file = 0;
    // The tags become a resource of the control that has just been saved. The file is opened for
    // this and closed again before the loop below reads it.
    ASSERT_EQ(0, ROpenFile(&path, 0, &file, nullptr, nullptr));
    EXPECT_EQ(0, RAdd(HandleOf(written([&](QXDataWriter& writer) { EXPECT_EQ(0, tags.Write(writer)); })), file,
                      FourCC("VITS"), 0, nullptr));
    EXPECT_EQ(0, RCloseFile(file));

    for (const char* const control : {"coded.ctl", "plain.ctl", "tags.ctl"}) {
        // The first five characters of the control's name tell the classes apart: "coded", "plain"
        // and "tags.", so that the last file is called "Dog of tags..qxclass". With one name for
        // all, a later round could find the class of an earlier one.
        const std::string name = "Dog of " + std::string(control, 5);
        SaveClass(folder, name, {.control = control});
        const std::string file = name + ".qxclass";
        const LinkIdentity identity = LinkId(file.c_str(), *context, (folder / file).c_str());
        LoadState load(identity, kLoadSearchesNot);
        MgErr err;
        const UDClassLibrary* const dog = AsClassLibrary(LoadQXLibraryFile(&err, identity, load));
        ASSERT_TRUE(dog && dog->GetClassObject()) << control;
        EXPECT_EQ(1u, dog->GetClassObject()->LevelTD().NumElts()) << control;
        EXPECT_EQ(7, *static_cast<int64_t*>(dog->GetClassObject()->DefaultInst()->data)) << control;
    }
}

TEST_F(ClassProgramsThreadTest, AProgramBringsItsClassesFromTheirFiles) {
    const TempFolder folder;
    SaveMethod(folder, "Animal", "Animal-Speak/Speak.vi", DynamicPane(), 11);
    SaveMethod(folder, "Dog", "Dog-Speak/Speak.vi", DynamicPane(), 12);
    SaveClass(folder, "Animal", {.methods = {{.name = "Speak.vi", .folder = "Animal-Speak/"}}});
    SaveClass(folder, "Dog",
              {.parents = {"Animal.qxclass"}, .methods = {{.name = "Speak.vi", .folder = "Dog-Speak/"}}});

    // The 2 is the number of links that the function adds; in the other tests too the count goes
    // with the function and has to change with it. The method is linked as Animal's, but the saved
    // value is a Dog, so the 12 heard below shows that the value decides.
    const SavedMore uses{InstanceOf("Dog.qxclass", *context), 2, [&](SavedLinks& links) {
                             AddClassLink(links, folder, "Animal.qxclass", ":\x01\x08Speak.vi");
                             AddClassLink(links, folder, "Dog.qxclass", ":\x07");
                         }};
    SaveVI<Listens>(folder, "main.vi", 1, nullptr, 0, false, false, uses);
    MgErr err;
    const LinkIdentity main = LinkId("main.vi", *context, (folder / "main.vi").c_str());
    VirtualInstrument* const vi = LoadVIByIdentity(main, kLoadQuietly | kLoadSearchesNot, &err);
    ASSERT_EQ(0, err);
    ASSERT_TRUE(vi);
    EXPECT_EQ(2u, ListLinkObjs(kClassLink).size());
    RunUntilIdle(*vi);
    EXPECT_EQ(12, gHeard);

    // A value keeps its class, but not the methods; those come again with the next program.
    Inst value;
    // A second value of the class, held by the test and not by the program. It is what keeps both
    // classes when the program closes and its own value goes.
    EXPECT_EQ(
        0, AssignUDClassInst(*reinterpret_cast<UDClassInst**>(vi->Execution().DataBlock()->Value(kMoreValue)), &value));
    EXPECT_TRUE(TryClose(*vi));
    EXPECT_TRUE(ListLinkObjs(kAnyVILink).empty());
    EXPECT_EQ(2u, ListLinkObjs(kClassLink).size());
    int32_t index;
    DataSpace* method;
    UDClassInstGetDispatchIndex(&value, kSpeak, &index, nullptr);
    // The index is still good, but the VI behind it went with the program. After main.vi has been
    // loaded once more, the same value and the same index lead to a method again, with nothing
    // done to the value.
    EXPECT_EQ(1394, UDClassInstGetDispatchReservedDSH(&value, index, &method, 1, nullptr));
    VirtualInstrument* const again = LoadVIByIdentity(main, kLoadQuietly | kLoadSearchesNot, &err);
    ASSERT_TRUE(again);
    EXPECT_EQ(0, UDClassInstGetDispatchReservedDSH(&value, index, &method, 1, nullptr));
    // The value goes first. While it lives it keeps the classes, and the check that no class is
    // left would fail although the program had closed.
    ReleaseUDClassInst(&value);
    EXPECT_TRUE(TryClose(*again));
    EXPECT_TRUE(ListLinkObjs(kClassLink).empty());
}

// An object of it may wait in a queue, or be with another program. The program may also be another copy of it.
TEST_F(ClassProgramsThreadTest, AProgramOpensAgainWhileAnObjectIsLeft) {
    const TempFolder folders[2];
    for (const TempFolder& folder : folders) {
        // Library and class name each other: the library lists Dog.qxclass as an item, and the
        // class says which library contains it and where. Loading either of them therefore has to
        // find the other, here and in the second folder.
        folder.Write("L.qxlib", R"(<?xml version='1.0' encoding='UTF-8'?><Library QXVersion="22308000">
            <Item Name="Dog.qxclass" Type="QXClass" URL="../Dog.qxclass"/></Library>)");
        SaveClass(folder, "Dog",
                  {.more = SavedProperty("ZD.Lib.ContainingLib", "Str", "L.qxlib") +
                           SavedProperty("ZD.Lib.ContainingLibPath", "Str", "../L.qxlib")});
        const SavedMore uses{InstanceOf("L.qxlib:Dog.qxclass", *context), 1, [&](SavedLinks& links) {
                                 AddClassLink(links, folder, "L.qxlib:Dog.qxclass", ":\x07", "Dog.qxclass");
                             }};
        SaveVI<LoadedVI::Run>(folder, "main.vi", 1, nullptr, 0, false, false, uses);
    }
    Inst left;
    // The first round opens the program with nothing there. The second opens the same file again
    // while "left" still holds a Dog of the first, and the third opens the equal program from the
    // other folder, whose class has the same name but lies elsewhere.
    for (const int copy : {0, 0, 1}) {
        const LinkIdentity main = LinkId("main.vi", *context, (folders[copy] / "main.vi").c_str());
        MgErr err;
        VirtualInstrument* const vi = LoadVIByIdentity(main, kLoadQuietly | kLoadSearchesNot, &err);
        ASSERT_TRUE(vi) << err;
        EXPECT_EQ(kVIIsIdle, vi->GetExecState()) << copy;
        // The two are L.qxlib and Dog.qxclass, as a class counts as a library too. After the
        // program has closed, one is left, because "left" still has an object.
        EXPECT_EQ(2u, ListLinkObjs(kLibraryLink).size());
        AssignUDClassInst(*reinterpret_cast<UDClassInst**>(vi->Execution().DataBlock()->Value(kMoreValue)), &left);
        EXPECT_TRUE(TryClose(*vi));
        EXPECT_EQ(1u, ListLinkObjs(kLibraryLink).size());
    }
}

TEST_F(ClassProgramsThreadTest, ProgramsShareAClassOfWhichEachBringsACopy) {
    const TempFolder folders[2];
    VirtualInstrument* programs[2];
    for (const int i : {0, 1}) {
        const TempFolder& folder = folders[i];
        const std::string name = "main" + std::to_string(i) + ".vi";
        SaveMethod(folder, "Dog", "Speak.vi", DynamicPane(), 12);
        SaveClass(folder, "Dog", {.methods = {{.name = "Speak.vi", .folder = "./"}}});
        const SavedMore uses{InstanceOf("Dog.qxclass", *context), 2, [&](SavedLinks& links) {
                                 AddClassLink(links, folder, "Dog.qxclass", ":\x01\x08Speak.vi");
                                 AddClassLink(links, folder, "Dog.qxclass", ":\x07");
                             }};
        SaveVI<Listens>(folder, name.c_str(), 1, nullptr, 0, false, false, uses);
        MgErr err;
        programs[i] = LoadVIByIdentity(LinkId(name.c_str(), *context, (folder / name).c_str()),
                                       kLoadQuietly | kLoadSearchesNot, &err);
        ASSERT_TRUE(programs[i]) << err;
        gHeard = 0;
        RunUntilIdle(*programs[i]);
        EXPECT_EQ(12, gHeard);
    }
    // Each program came with its own file of Dog, but the second found a class of that name
    // already loaded and uses it. Both ran with 12, so sharing did them no harm.
    EXPECT_EQ(1u, ListLinkObjs(kClassLink).size());
    // Who names the file wants the class in that one.
    const Held<AppRefCore> application = ApplicationOf(*context);
    Inst value;
    for (const int i : {0, 1}) {
        const AutoPath path(P(folders[i] / "Dog.qxclass"));
        // The loaded class came from folder 0, so its path gives a value. The copy in folder 1 has
        // the same name and another path, and gives 1445 instead of the class that is already
        // there.
        EXPECT_EQ(i ? 1445 : 0, QXClassDefaultInstanceFromPath(path, application->selfRefnum, 0, &value));
    }
}

TEST_F(ClassProgramsThreadTest, UsersReadWhichMethodIsKeptFromAProgram) {
    const AppTexts texts;
    const TempFolder folder;
    constexpr int kPrivate = 2, kProtected = 3;
    for (const char* const method : {"Speak.vi", "Growl.vi"}) SaveMethod(folder, "Dog", method, DynamicPane());
    SaveClass(folder, "Dog",
              {.methods = {{.name = "Speak.vi", .scope = kPrivate, .folder = "./"},
                           {.name = "Growl.vi", .scope = kProtected, .folder = "./"},
                           {.name = "Run.vi", .isStatic = true, .folder = "./"}}});
    SaveClass(folder, "Pup",
              {.parents = {"Dog.qxclass"}, .methods = {{.name = "Play.vi", .isStatic = true, .folder = "./"}}});
    // An empty text means that the program must be runnable. A class may use its own private
    // method, and a child the protected one of its parent; the child may not use the private one,
    // and a VI without an owner may use neither.
    const struct {
        const char *owner, *file, *method, *text;
    } cases[] = {
        {"Dog.qxclass", "Run.vi", ":\x01\x08Speak.vi", ""},
        {"Pup.qxclass", "Play.vi", ":\x01\x08Growl.vi", ""},
        {"Pup.qxclass", "Play.vi", ":\x01\x08Speak.vi",
         "Dog.qxclass:Speak.vi is private to its library, and Pup.qxclass:Play.vi uses it."},
        {"", "main.vi", ":\x01\x08Speak.vi", "Dog.qxclass:Speak.vi is private to its library, and main.vi uses it."},
        {"", "main.vi", ":\x01\x08Growl.vi", "Dog.qxclass:Growl.vi is private to its library, and main.vi uses it."}};
    for (const auto& [owner, file, method, text] : cases) {
        SCOPED_TRACE(method);
        // A VI with an owner needs a second link, to the library that owns it, and the owner's
        // name as well. That is why the count depends on the owner: for main.vi the method is the
        // only link.
        const SavedMore uses{{},
                             *owner ? 2u : 1u,
                             [&, method = method, owner = owner](SavedLinks& links) {
                                 AddClassLink(links, folder, "Dog.qxclass", method);
                                 if (*owner) links.AddBasic("VILB", owner, 0, (folder / owner).c_str());
                             },
                             owner};
        // Play.vi and main.vi serve two cases each with different links, so the file of the case
        // before is taken away first.
        std::filesystem::remove(folder / file);
        SaveVI<LoadedVI::Run>(folder, file, 1, nullptr, 0, false, false, uses);
        MgErr err;
        const std::string name = *owner ? owner + std::string(":") + file : file;
        VirtualInstrument* const vi = LoadVIByIdentity(LinkId(name.c_str(), *context, (folder / file).c_str()),
                                                       kLoadQuietly | kLoadSearchesNot, &err);
        ASSERT_TRUE(vi) << err;
        EXPECT_EQ(*text ? 0 : uint32_t{kVIIsIdle}, vi->GetExecState()) << file;
        EXPECT_EQ(text, ExplainWhyVINotRunnable(*vi));
        EXPECT_TRUE(TryClose(*vi));
    }
}

// The control with its data lies in the class's file.
TEST_F(ClassProgramsThreadTest, TheDataOfAClassAreSoughtInItsFileAlone) {
    // The length is given because the text holds zero bytes: four bytes, four letters and
    // "qxclass" with its closing zero make 16. The lists are global, and the last line of the test
    // disposes of them.
    SetExtensionLists(HandleOf(std::string("\1\0\0\0CLIBqxclass\0", 16)), nullptr);
    const TDImpPtr data = (MakeClusterTD() << GetInt64TDR()).Canonical();
    const std::string file = folder / "Dog.qxclass";
    const SavedMore uses{{},
                         2,
                         [&](SavedLinks& links) {
                             // The control's path goes on below the class's file, as if that were
                             // a folder. No Dog.ctl is written anywhere, so it can come from
                             // Dog.qxclass alone.
                             links.Add("VICC", "Dog.qxclass:Dog.ctl", 0, data, (file + "/Dog.ctl").c_str());
                             links.AddBasic("VILB", "Dog.qxclass", 0, file.c_str());
                         },
                         "Dog.qxclass"};
    std::filesystem::create_directory(folder / "all");
    SaveVI<LoadedVI::Run>(folder, "all/Run.vi", 1, nullptr, 0, false, false, uses);
    SaveClass(
        folder, "Dog",
        {.data = data, .methods = {{.name = "Run.vi", .isStatic = true, .folder = "all/"}}, .savedAs = "Dog.qxclass"});
    // The list of missing files outlasts a load. Emptied here, it can name below only what these
    // two loads have missed.
    ClearMissingDependencies();
    MgErr err;
    const LinkIdentity run = LinkId("Dog.qxclass:Run.vi", *context, (folder / "all/Run.vi").c_str());
    Inst kept;  // with which the class stays, and not its control
    // The first round finds neither class nor control in memory. In the second the class is still
    // there, held by "kept", while its control has gone with the program and must be found in the
    // class's file again.
    for (int time = 0; time < 2; time++) {
        VirtualInstrument* const vi = LoadVIByIdentity(run, kLoadQuietly | kLoadSearchesNot, &err);
        ASSERT_EQ(0, err);
        EXPECT_EQ("", GetFirstMissingDependency()) << "then the user would be asked for it, too";
        EXPECT_TRUE(FindVIByIdentity(LinkId("Dog.qxclass:Dog.ctl", *context, nullptr)));
        EXPECT_EQ(kVIIsIdle, vi->GetExecState());
        ReleaseUDClassInst(&kept);
        // Made in the first round alone, and given a 7 so that it differs from the class's
        // default. The second round releases it before the program closes, which is why no class
        // may be left after the loop.
        if (!time) SetToClassDefault(&kept, *AsClassLibrary(ListLinkObjs(kClassLink)[0])->GetClassObject());
        if (!time) kept.At<int64_t>(0) = 7;
        EXPECT_TRUE(TryClose(*vi));
    }
    EXPECT_TRUE(ListLinkObjs(kClassLink).empty());
    DisposeExtensionLists();
}

// It knows the class above alone, and loads another one's file while it runs.
const TempFolder* gPlugIns;
// What LoadsAPlugIn has to know and can't be handed, as it is called with a program, an element
// and a state: the application in which to load, and how many reservations of the method it should
// find. Set them before the program runs.
uint32_t gApplication, gReservations;
// What the lookup of the method should answer. A test that expects a failure sets it back to
// kErrNone, since it outlives the test.
MgErr gCallError;
int64_t LoadsAPlugIn(DSHeader* program, QE* element, int64_t state) {
    if (state != kDiagram) return LoadedVI::Run(program, element, state);
    // The value ends with this function, but the method stays reserved for the program. So it is
    // the program that has to give it back when its run ends, and the tests count the reservations
    // afterwards.
    Inst value;
    const AutoPath path(P(*gPlugIns / "Dog.qxclass"));
    EXPECT_EQ(0, QXClassDefaultInstanceFromPath(path, gApplication, kLoadSearchesNot, &value.value));
    int32_t index;
    DataSpace* method = nullptr;
    UDClassInstGetDispatchIndex(&value.value, kSpeak, &index, nullptr);
    EXPECT_EQ(gCallError, UDClassInstGetDispatchReservedDSH(&value.value, index, &method, 1, program));
    if (!method) return kEndOfDiagram;
    EXPECT_TRUE(method->Header()->IsReserved());
    EXPECT_EQ(gReservations, method->Header()->vi->Execution().ReservedCount()) << "others may call it, too";
    // The method takes over the priority of the program that reserved it. One test gives the
    // program a base priority of its own, so that this isn't just a comparison of two defaults.
    EXPECT_EQ(program->priority, method->Header()->priority);
    gHeard = *reinterpret_cast<const int32_t*>(method->Value(kSavedNumber));
    return kEndOfDiagram;
}
VirtualInstrument* LoadHostOfPlugIns(const TempFolder& folder, uint64_t context, bool isReentrant) {
    SaveMethod(folder, "Animal", "Animal-Speak/Speak.vi", DynamicPane(), 11);
    SaveMethod(folder, "Dog", "Dog-Speak/Speak.vi", DynamicPane(), 12);
    SaveClass(folder, "Animal", {.methods = {{.name = "Speak.vi", .folder = "Animal-Speak/"}}});
    SaveClass(folder, "Dog",
              {.parents = {"Animal.qxclass"}, .methods = {{.name = "Speak.vi", .folder = "Dog-Speak/"}}});
    // Dog's files lie in the folder, but the program's value and its one link name Animal alone.
    // After loading there is one class, and Dog comes when the program asks for it.
    SavedMore uses{InstanceOf("Animal.qxclass", context), 1,
                   [&](SavedLinks& links) { AddClassLink(links, folder, "Animal.qxclass", ":\x01\x08Speak.vi"); }};
    uses.isReentrant = isReentrant;
    SaveVI<LoadsAPlugIn>(folder, "main.vi", 1, nullptr, 0, false, false, uses);
    // The address is kept, not the path, so the caller's folder must live as long as the program
    // may run. The expected count goes back to 1 here, because RunThroughClones raises it.
    gPlugIns = &folder;
    gReservations = 1;
    MgErr err;
    const LinkIdentity main = LinkId("main.vi", context, (folder / "main.vi").c_str());
    VirtualInstrument* const vi = LoadVIByIdentity(main, kLoadQuietly | kLoadSearchesNot, &err);
    EXPECT_EQ(0, err);
    return vi;
}
TEST_F(ClassProgramsThreadTest, ARunningProgramCallsMethodsOfAClassThatItLoads) {
    const TempFolder folder;
    const Held<AppRefCore> application = ApplicationOf(*context);
    gApplication = application->selfRefnum;
    VirtualInstrument* const vi = LoadHostOfPlugIns(folder, *context, false);
    ASSERT_TRUE(vi);
    MgErr err;
    EXPECT_EQ(1u, ListLinkObjs(kClassLink).size());
    ProgramOf(vi)->basePriority = 3;
    vi->Execution().UpdatePriority();
    ASSERT_EQ(1u, vi->Settings().callees.All().size());
    // The one callee is Animal's Speak, the method that main.vi is linked with. Dog's joins the
    // list later, when a run reaches it.
    VirtualInstrument& speak = *vi->Settings().callees.All()[0];
    // The pane gets a single terminal for a value of Animal. ProxyCaller can then pass an object
    // to the method, and that object decides whose method runs.
    speak.Settings().conPaneType = MakeEmptyFunctionTD();
    EXPECT_EQ(0, speak.Settings().conPaneType.AppendEltTD(InstanceOf("Animal.qxclass", *context)));
    // Made before Dog is loaded. The caller therefore can't have reserved Dog's method in advance,
    // and has to do so during its call.
    std::unique_ptr<ProxyCaller> outside = ProxyCaller::Make(&err, &speak, true);
    ASSERT_TRUE(outside) << err;
    // The first run loads Dog and reserves its method, while the second finds the class there
    // already. Both must end with the same answer and the same number of reservations.
    for (int run = 0; run < 2; run++) {
        gHeard = 0;
        RunUntilIdle(*vi);
        EXPECT_EQ(12, gHeard);
    }
    {
        Inst value;
        const AutoPath path(P(folder / "Dog.qxclass"));
        EXPECT_EQ(0, QXClassDefaultInstanceFromPath(path, gApplication, kLoadSearchesNot, &value.value));
        EXPECT_EQ(0, AssignUDClassInst(value.value, static_cast<UDClassInst**>(outside->Value(0))));
    }
    outside->SetGiven(0, true);
    std::atomic<int> answer{-1};
    // The call is made by another thread while this one serves the main loop. Each turn posts an
    // event that quits the loop, so that it returns at once to look at the answer and at the
    // clock; -1 stands for no answer yet, and after 10 seconds the test fails.
    std::thread host([&] { answer = outside->Call(); });
    for (const uint32_t start = MilliSecs(); answer < 0;) {
        ASSERT_GT(10000u, MilliSecs() - start) << "it does not end";
        PostUserProcEvent([](uint64_t, uint64_t, uint64_t, uint64_t) { QuitMainLoop(1); }, 0, 0, 0, 0);
        RunMainLoop();
    }
    host.join();
    EXPECT_EQ(0, answer);
    EXPECT_EQ(1u, outside->Callee()->vi->Execution().ReservedCount()) << "its class came after the caller";
    // The outside caller keeps its callee reserved after the call has ended, and gives it back
    // when it goes. It has to go before the counts are expected to be 0.
    outside.reset();
    for (const VirtualInstrument* const method : vi->Settings().callees.All())
        EXPECT_EQ(0u, method->Execution().ReservedCount()) << method->Identity().GetDisplayString();
    EXPECT_TRUE(TryClose(*vi));
}

TEST_F(ClassProgramsThreadTest, APlugInHasItsMethodsAgainWhenTheProgramDoes) {
    const TempFolder folder;
    const Held<AppRefCore> application = ApplicationOf(*context);
    gApplication = application->selfRefnum;
    // Holds a Dog from the first round on, and with it the class. In the second round the class is
    // thus in memory without its methods, whose VIs were closed with the program, and the run has
    // to bring them back.
    Inst left;
    for (int time = 0; time < 2; time++) {
        VirtualInstrument* const vi = LoadHostOfPlugIns(folder, *context, false);
        ASSERT_TRUE(vi);
        gHeard = 0;
        RunUntilIdle(*vi);
        EXPECT_EQ(12, gHeard);
        const AutoPath path(P(folder / "Dog.qxclass"));
        EXPECT_EQ(0, QXClassDefaultInstanceFromPath(path, gApplication, kLoadSearchesNot, &left.value));
        EXPECT_TRUE(TryClose(*vi));
        EXPECT_TRUE(ListLinkObjs(kAnyVILink).empty());
    }
    VirtualInstrument* const vi = LoadHostOfPlugIns(folder, *context, false);
    ASSERT_TRUE(vi);
    // Now the class is in memory but the file of its method has gone, so the lookup must fail. It
    // does so in two runs, and the second shows that the first has left the program able to run.
    std::filesystem::remove_all(folder / "Dog-Speak");
    gCallError = kErrNoClassMethod;
    for (int run = 0; run < 2; run++) RunUntilIdle(*vi);  // the program isn't broken by the plug-in that has gone
    gCallError = kErrNone;
    EXPECT_TRUE(TryClose(*vi));
}

// While it is in use, its values stay as they are, also when their class comes.
TEST_F(ClassProgramsThreadTest, AProgramThatHasEndedTakesUpItsPlaceholders) {
    const TempFolder folder;
    const TDImpPtr root = GetRootUDClassInstTD(), number = (MakeClusterTD() << GetInt64TDR()).Canonical();
    SaveVI<EndsAtOnce>(folder, "main.vi", 1, nullptr, 0, false, false, {root});
    MgErr err;
    const auto id = [&](const char* name) { return LinkId(name, *context, (folder / name).c_str()); };
    VirtualInstrument* const vi = LoadVIByIdentity(id("main.vi"), kLoadQuietly | kLoadSearchesNot, &err);
    ASSERT_TRUE(vi) << err;
    // Asks for the data block anew each time it is used, so that no pointer from before the load
    // or the run is relied on.
    const auto held = [&] { return reinterpret_cast<UDClassInst**>(vi->Execution().DataBlock()->Value(kMoreValue)); };
    {
        // This class exists only to have a value of it written as bytes. The value is released and
        // the class removed before the bytes are read back, so the reader finds no class of that
        // name and has to put a placeholder into the program.
        MadeClass late("Late.qxclass", {.data = number, .context = *context});
        Inst value(*late);
        value.At<int64_t>(0) = 7;
        const std::string saved = Saved(late->InstanceTD(), &value);
        ReleaseUDClassInst(&value);
        OMUDClassMgr::Get()->RemoveUDClass(std::move(late.object));
        MemInputBuf in(saved.data(), saved.size());
        QXDataReader reader(&in, kRunningVersion, *context, GetSwappingEndianizer());
        root.ReadData(reader, held(), 1, &err);
        EXPECT_EQ(0, err);
    }
    ASSERT_TRUE((*held())->udClass->IsPlaceholder());
    // The clipboard gets a copy of the placeholder, as when a user copies it from a panel. After
    // AddDCO the record belongs to the clipboard's VI, so the test gives up its own hold and uses
    // "copied" until DisposeClipboardVI.
    VirtualInstrument& clipboard = *MakeClipboardVI(*context);
    FPDCOData* const record = FPDCOData::New(root);
    ASSERT_EQ(0, record->Init({root, held()}));
    ASSERT_EQ(0, clipboard.FPData().AddDCO(0, record));
    record->Release();
    auto* const copied = static_cast<UDClassInst**>(record->operate.data);
    SaveClass(folder, "Late", {.data = number});
    // Reserving the program makes it count as in use, without a run. The class is loaded
    // meanwhile, and the placeholder has to stay; it may change after the program has been
    // released.
    ReserveUnreserveVI(vi, true);
    LoadState load(id("Late.qxclass"), kLoadSearchesNot);
    ASSERT_TRUE(LoadQXLibraryFile(&err, id("Late.qxclass"), load));
    EXPECT_TRUE((*held())->udClass->IsPlaceholder());
    ReserveUnreserveVI(vi, false);
    RunUntilIdle(*vi);
    // The exchange isn't done when RunUntilIdle returns; what is posted has to be delivered first.
    // Afterwards the value has its real class, and its data still hold the 7 from the saved bytes.
    DeliverWhatIsPosted();
    ASSERT_FALSE((*held())->udClass->IsPlaceholder());
    EXPECT_EQ(7, *static_cast<int64_t*>((*held())->data));
    EXPECT_FALSE((*copied)->udClass->IsPlaceholder()) << "what the user has copied";
    DisposeClipboardVI();

    // With the placeholder gone, the program's one value counts as one of the loaded class.
    // Resetting takes it away, and the count falls to 0.
    EXPECT_EQ(1u, CountUDClassDataInVI(*vi, &ClassOf(**held())));
    EXPECT_EQ(0, ResetUDClassDataInVI(*vi));
    EXPECT_EQ(0u, CountUDClassDataInVI(*vi, AsClassLibrary(ListLinkObjs(kClassLink)[0])->GetClassObject()));
    EXPECT_TRUE(TryClose(*vi));
}

int64_t CallsTwice(DSHeader* program, QE* element, int64_t state) {
    // One step for each call: kDiagram makes call 0 and goes on at kDiagram + 1, which makes call
    // 1 and goes on at kDiagram + 2, where the diagram ends.
    return state < kDiagram + 2 ? Call(program, element, uint32_t(state - kDiagram), state + 1) : kEndOfDiagram;
}
// Each call has a clone; with a middle, the clones of that have their own.
void ClassProgramsThreadTest::RunThroughClones(VirtualInstrument& vi, bool hasMiddle) {
    gReservations = 2;  // with the programs, and with their memory
    LoadedVI top(CallsTwice, {}, {nullptr, nullptr}, {}, "Top.vi", *context),
        middle(CallsTwice, {}, {nullptr, nullptr}, viCallsRunInClones, "Middle.vi", *context);
    const auto link = [](LoadedVI& caller, VirtualInstrument& callee) {
        // Both calls first point to the callee's own data block, and the two VIs enter each other
        // in their lists. CreateClones comes after that, since it is what turns the calls to
        // clones; the second call is then checked to have one.
        for (SubVICall& call : SubVICallsOf(caller.Get())) call.dataSpace = callee.Execution().DataBlock();
        EXPECT_EQ(0, caller.vi.Settings().callees.Add(&callee));
        EXPECT_EQ(0, callee.Settings().callers.Add(&caller.vi));
        EXPECT_EQ(0, caller.vi.Program()->CreateClones());
        EXPECT_TRUE(SubVICallsOf(caller.Get()).first[1].dataSpace->IsClone());
    };
    middle.Init();
    top.Init();
    // The middle gets its clones before the top is linked to it. The other way round, the top
    // would make its clones of a middle that has none of its own yet.
    if (hasMiddle) link(middle, vi);
    link(top, hasMiddle ? middle.vi : vi);
    RunUntilIdle(top.vi);
    const auto all = [](const VirtualInstrument*) { return true; };
    // The two callers are local and end with this function, while vi lives on. They have to be
    // taken out of its list, and the clones disposed of, or the list would keep pointers to VIs
    // that are gone.
    for (VirtualInstrument* const one : {&vi, static_cast<VirtualInstrument*>(&middle.vi)})
        one->Settings().callers.RemoveIf(all);
    for (LoadedVI* const one : {&top, &middle}) {
        one->vi.Settings().callees.RemoveIf(all);
        one->vi.Program()->DisposeClones();
    }
}
TEST_F(ClassProgramsThreadTest, LateMethodsAreReservedWithReentrantPrograms) {
    const TempFolder folder;
    const Held<AppRefCore> application = ApplicationOf(*context);
    gApplication = application->selfRefnum;
    // Four ways to the same reentrant program: run by itself, called from outside, called through
    // a clone for each call, and called through clones of a middle that have their own. The late
    // method has to be reserved in each of them.
    const std::function<void(VirtualInstrument&)> runs[] = {
        [](VirtualInstrument& vi) { RunUntilIdle(vi); },
        [](VirtualInstrument& vi) {
            MgErr err;
            const std::unique_ptr<ProxyCaller> call = ProxyCaller::Make(&err, &vi);
            ASSERT_TRUE(call) << err;
            EXPECT_EQ(0, call->Call());
        },
        [this](VirtualInstrument& vi) { RunThroughClones(vi, false); },
        [this](VirtualInstrument& vi) { RunThroughClones(vi, true); }};
    for (const auto& run : runs) {
        SCOPED_TRACE(&run - runs);
        VirtualInstrument* const vi = LoadHostOfPlugIns(folder, *context, true);
        ASSERT_TRUE(vi);
        EXPECT_EQ(1u, vi->Settings().callees.All().size());
        gHeard = 0;
        run(*vi);
        EXPECT_EQ(12, gHeard);
        // The program starts with Animal's Speak as its one callee, and the run has added Dog's.
        // Both must be free again afterwards, by the count of the VI and by that of its data
        // block.
        EXPECT_EQ(2u, vi->Settings().callees.All().size());
        for (const VirtualInstrument* const method : vi->Settings().callees.All()) {
            EXPECT_EQ(0u, method->Execution().ReservedCount()) << method->Identity().GetDisplayString();
            EXPECT_EQ(0, method->Execution().DataBlock()->Header()->reservationCount);
        }
        EXPECT_TRUE(TryClose(*vi));
        // Takes Dog out of memory, so that it comes late in the next round again and not with the
        // program.
        CloseUnusedLibraries();
    }
}

// Callers go by what the class says. Which clones a reentrant method has is its own matter.
TEST_F(ClassProgramsThreadTest, AMethodIsAsItsClassSays) {
    const TempFolder folder;
    // The methods are all saved in the same way, and what the class's file says of them varies.
    // The first two rows must be taken as agreeing with the method; other flags or another
    // priority must mark the VI as different from what its class says.
    const struct {
        const char* name;
        std::string says;
        bool isOther;
    } cases[] = {{"Same", SavedProperty("ZD.ClassItem.Flags", "Int", "32"), false},
                 {"Clones", SavedProperty("ZD.ClassItem.Flags", "Int", "16777216"), false},
                 {"Flags", SavedProperty("ZD.ClassItem.Flags", "Int", "0"), true},
                 {"Priority", SavedProperty("ZD.ClassItem.Priority", "Int", "3"), true}};
    for (const auto& one : cases) {
        const std::string method = one.name + std::string(".vi"), file = one.name + std::string(".qxclass");
        SaveMethod(folder, one.name, method, DynamicPane(), 0, true, true);
        SaveClass(folder, one.name, {.methods = {{.name = method, .folder = "./", .more = one.says}}});
        const LinkIdentity identity = LinkId(file.c_str(), *context, (folder / file).c_str());
        LoadState load(identity, kLoadSearchesNot);
        MgErr err;
        const UDClassLibrary* const library = AsClassLibrary(LoadQXLibraryFile(&err, identity, load));
        ASSERT_TRUE(library);
        // The mark is on the member's VI, so the reference must have found that VI when the class
        // was loaded. A false flag would otherwise mean nothing.
        const LibraryToItemRef* const ref = library->FindMemberVILinkRef(method);
        ASSERT_TRUE(ref && ref->GetRefee());
        EXPECT_EQ(one.isOther, bool(ref->GetRefee()->GetVI()->flags5 & vi5OtherThanClassSays)) << one.name;
    }
}

void ClassProgramsThreadTest::RunsFromApplication(const std::vector<std::string>& needed) {
    const TempFolder folder;
    // The two kinds of application have different names, so the second can't be taken for the
    // first, which the same test has run before it.
    const std::string name = needed.empty() ? "bench" : "lab";
    SavedImage image;
    image.refees = needed;
    image.controls = "Dog.qxclass";
    image.hasLibrary = true;
    const TDImpPtr data = (MakeClusterTD() << GetInt64TDR()).Canonical();
    // The property holds two types, and here both are the same. The class must give this type back
    // as that of its private data once it has come from the image.
    EXPECT_EQ(0, PropertyFromBytes(BytesOfTypes({data, data}), &image.properties["ZD.QXClass.PDCType"]));
    image.SaveWith("Dog.qxclass:Speak.vi", [&] { SaveMethod(image.Folder(), "Dog", "Speak.vi", DynamicPane(), 12); });
    const SavedMore uses{InstanceOf("Dog.qxclass", *context), 2, [&](SavedLinks& links) {
                             AddClassLink(links, folder, "Dog.qxclass", ":\x01\x08Speak.vi");
                             AddClassLink(links, folder, "Dog.qxclass", ":\x07");
                         }};
    image.SaveWith("main.vi", [&] { SaveVI<Listens>(image.Folder(), "main.vi", 1, nullptr, 0, false, false, uses); });
    WriteProgramFile(folder / name, image.Bytes());
    const BIMGLoaderManagerUser user;
    // Starts as true, so that an image which needs no other files has to set it to false. With
    // "data.txt" among its needs it must come out true, and the VIs are then loaded from it one by
    // one.
    bool fallback = true;
    const LinkIdentity program = LinkId(name.c_str(), *context, (folder / name).c_str());
    LoadState load(program, kLoadQuietly | kLoadSearchesNot);
    ASSERT_EQ(0, LoadFromImage(program, program, load, &fallback));
    EXPECT_EQ(!needed.empty(), fallback);
    MgErr err;
    // The path goes on below the program's file, as if it were a folder. This one request must
    // work in both cases, whether LoadFromImage has brought the VI already or not.
    const LinkIdentity main = LinkId("main.vi", *context, (folder / (name + "/main.vi")).c_str());
    VirtualInstrument* const vi = LoadVIByIdentity(main, kLoadQuietly | kLoadSearchesNot, &err);
    ASSERT_TRUE(vi) << err;
    ASSERT_EQ(1u, ListLinkObjs(kClassLink).size());
    UDClassLibrary* const dog = AsClassLibrary(ListLinkObjs(kClassLink)[0]);
    EXPECT_TRUE(dog->GetClassObject() && !dog->IsBad());
    TDImpPtr type;
    EXPECT_EQ(0, dog->GetPrivateDataType(&type));
    EXPECT_EQ(0, type.CmpTD(data));
    RunUntilIdle(*vi);
    EXPECT_EQ(12, gHeard);
}
TEST_F(ClassProgramsThreadTest, BuiltApplicationsHaveClasses) {
    for (const auto& needed : kNeeded) {
        SCOPED_TRACE(needed.size());
        gHeard = 0;
        RunsFromApplication(needed);
        // Both rounds have a main.vi and a Dog.qxclass in the same context. Without this, the
        // second could be served with what the first has loaded and prove nothing about its own
        // image.
        CleanUpTestSet(*context);
        CloseUnusedLibraries();
    }
}

// The class has a library of its own in there. Programs outside use it, and classes outside inherit from it.
void ClassProgramsThreadTest::RunsWithPackedLibrary(const std::vector<std::string>& needed) {
    const TempFolder folder;
    SavedImage image("Tools.qxlibp");
    image.refees = needed;
    image.controls = "Dog.qxclass";
    image.hasLibrary = true;
    const TDImpPtr data = (MakeClusterTD() << GetInt64TDR()).Canonical();
    image.SaveWith("Dog.qxclass:Speak.vi", [&] {
        EXPECT_EQ(0, PropertyFromBytes(BytesOfTypes({data, data}), &image.properties["ZD.QXClass.PDCType"]));
        SaveMethod(image.Folder(), "Dog", "Speak.vi", DynamicPane(), 12);
    });
    image.exports = {"Dog.qxclass:Speak.vi"};
    folder.Write("Tools.qxlibp", image.Bytes());
    // A class outside the packed library, with its parent inside. It has no methods, so the 12
    // heard from a Puppy is said by the Speak.vi that Dog brings in the library.
    SaveClass(folder, "Puppy", {.parents = {"Tools.qxlibp:Dog.qxclass"}, .data = data});
    Inst kept;  // with which the class and its library stay as they are
    // Writes a program for a value of the given class, loads and runs it, and closes it again. It
    // expects as many classes in memory as the second argument says: one for Dog, and two for
    // Puppy with its parent.
    const auto runs = [&](const std::string& udClass, size_t classes, bool keeps = false) {
        SCOPED_TRACE(udClass);
        const SavedMore uses{InstanceOf(udClass, *context), 2, [&](SavedLinks& links) {
                                 AddClassLink(links, folder, udClass, ":\x01\x08Speak.vi");
                                 AddClassLink(links, folder, udClass, ":\x07");
                             }};
        SaveVI<Listens>(folder, "main.vi", 1, nullptr, 0, false, false, uses);
        MgErr err;
        const LinkIdentity main = LinkId("main.vi", *context, (folder / "main.vi").c_str());
        VirtualInstrument* const vi = LoadVIByIdentity(main, kLoadQuietly | kLoadSearchesNot, &err);
        EXPECT_EQ(0, err);
        ASSERT_TRUE(vi);
        EXPECT_FALSE(vi->linkObj->IsBad());
        EXPECT_EQ(classes, ListLinkObjs(kClassLink).size());
        for (LinkObj* const one : ListLinkObjs(kClassLink)) {
            TDImpPtr type;
            EXPECT_EQ(0, AsClassLibrary(one)->GetPrivateDataType(&type));
            EXPECT_EQ(0, type.CmpTD(data));
        }
        gHeard = 0;
        RunUntilIdle(*vi);
        EXPECT_EQ(12, gHeard);
        if (keeps) SetToClassDefault(&kept, *AsClassLibrary(ListLinkObjs(kClassLink)[0])->GetClassObject());
        if (keeps) kept.At<int64_t>(0) = 7;
        EXPECT_TRUE(TryClose(*vi));
    };
    runs("Tools.qxlibp:Dog.qxclass", 1);
    runs("Puppy.qxclass", 2);
    runs("Tools.qxlibp:Dog.qxclass", 1, true);
    // The file no longer holds a library at all. If the last run still hears 12, then the class
    // and its method came from memory, where the object made in the run before has kept them.
    folder.Write("Tools.qxlibp", "another version, with other data");
    runs("Tools.qxlibp:Dog.qxclass", 1);
}
TEST_F(ClassProgramsThreadTest, PackedLibrariesHaveClasses) {
    for (const bool usesImages : {true, false}) {
        // With the setting off, the same library has to work without its image, for both lists of
        // needed files. The setting outlives the test and is put back to true at the end.
        SetSetting("LoadFromBIMGIfPresent", usesImages);
        for (const auto& needed : kNeeded) {
            SCOPED_TRACE(std::to_string(usesImages) + " " + std::to_string(needed.size()));
            RunsWithPackedLibrary(needed);
            CleanUpTestSet(*context);
            CloseUnusedLibraries();
        }
    }
    SetSetting("LoadFromBIMGIfPresent", true);
}

// A program of a library that goes on until somebody ends it.
int64_t Turns(DSHeader* program, QE* element, int64_t state) {
    if (state != kDiagram) return LoadedVI::Run(program, element, state);
    GetCurrentEContext()->breakCounter = 0;  // others get their turns
    // The negated state brings it back here at the same place, so it keeps running until somebody
    // sets rAction. A step that closes or ends it therefore meets a program in the middle of its
    // run.
    return element->rAction ? kEndOfDiagram : -state;
}

// Closed one by one or together, by force or not, while they run or somebody holds one of them.
TEST_F(ClassProgramsThreadTest, AnyOrderOfClosingFuzzTest) {
    const TempFolder folder;
    constexpr char kTools[] = "Tools.qxlib";
    const std::string tools = folder / kTools;
    // One history of 25 steps, each drawn at random. The steps take VIs and libraries from what is
    // in memory at that moment, not from a plan. The text in "all" grows with each one, so that a
    // failure shows the steps that led to it.
    const auto fuzz = [&](FuzzRandom& random) {
        std::vector<VirtualInstrument*> heldVIs;
        std::vector<uint32_t> refnums;
        std::vector<UDClassInst*> values;
        std::string all;
        // Answers null for an empty list, and then draws no random number. Whoever uses it has to
        // be ready for null, as there is nothing in memory at the start or after a step that
        // closed the last one.
        const auto pick = [&](const auto& list) -> typename std::decay_t<decltype(list)>::value_type {
            return list.empty() ? nullptr : list[random() % list.size()];
        };
        const auto anyVI = [&]() -> VirtualInstrument* {
            LinkObj* const found = pick(ListLinkObjs(kAnyVILink, *context));
            return found ? found->GetVI() : nullptr;
        };
        const auto anyLibrary = [&] { return static_cast<QXLibrary*>(pick(ListLinkObjs(kLibraryLink, *context))); };
        const auto note = [&](const char* what, const LinkIdentity& identity) {
            all += what + (" " + identity.GetDisplayString()) + "; ";
        };
        const auto takeOne = [&](auto& list) {
            // The list must not be empty, as the remainder by its size would have no meaning. Both
            // steps that use it look first.
            const size_t at = random() % list.size();
            auto* const taken = list[at];
            list.erase(list.begin() + static_cast<ptrdiff_t>(at));
            return taken;
        };
        MgErr err = 0;
        for (int step = 0; step < 25; step++) {
            VirtualInstrument* const vi = anyVI();
            QXLibrary* const library = anyLibrary();
            // Of the 17 numbers, three load a VI and two run one, so that there is mostly
            // something to close; each of the other steps has one, and 16 is left for the events.
            switch (random() % 17) {
                case 0:
                case 1:
                case 2: {
                    const char* const name =
                        std::array{"main.vi", "Tools.qxlib:turns.vi", "Tools.qxlib:helper.vi"}[random() % 3];
                    // Takes the part after the colon: for "Tools.qxlib:turns.vi" the colon is at
                    // 11 and the file is "turns.vi". Without a colon, find answers npos, and npos
                    // + 1 is 0, so "main.vi" stays whole.
                    const std::string file = folder / std::string(name).substr(std::string(name).find(':') + 1);
                    all += std::string("load ") + name + "; ";
                    LoadVIByIdentity(LinkId(name, *context, file.c_str()), kLoadQuietly | kLoadSearchesNot, &err);
                    EXPECT_EQ(0, err) << all;
                    break;
                }
                case 3: {
                    const char* const name = std::array{"Dog.qxclass", "Animal.qxclass", kTools}[random() % 3];
                    all += std::string("load ") + name + "; ";
                    const LinkIdentity identity = LinkId(name, *context, (folder / name).c_str());
                    LoadState load(identity, kLoadSearchesNot);
                    LoadQXLibraryFile(&err, identity, load);
                    EXPECT_EQ(0, err) << all;
                    break;
                }
                case 4:
                    if (!vi) break;
                    note("hold", vi->Identity());
                    SetPurgeability(*vi, false);
                    heldVIs.push_back(vi);
                    break;
                case 5:
                    if (heldVIs.empty()) break;
                    // A held VI can be gone by now, because another step may have ended it in
                    // spite of the hold. It is checked before it is touched, and again in the
                    // clearing up after the last step.
                    if (VirtualInstrument* const held = takeOne(heldVIs); IsValidVI(held)) {
                        note("let go", held->Identity());
                        SetPurgeability(*held, true);
                    }
                    break;
                case 6:
                    if (!vi) break;
                    note("close", vi->Identity());
                    CloseVI(*vi);
                    break;
                case 7:
                    if (!library) break;
                    note("close", library->GetIdentity());
                    TryClose(*library);
                    break;
                case 8: {
                    // Lives to the end of this case, so the up to four closings within it belong
                    // to one operation. In the text they stand between brackets, to tell them from
                    // closings made one by one.
                    const AutoCloseOperation together;
                    all += "(";
                    for (uint32_t n = random() % 5; n; n--) {
                        VirtualInstrument* const one = anyVI();
                        QXLibrary* const other = anyLibrary();
                        if (random() % 2 && one) {
                            note("close", one->Identity());
                            TryClose(*one);
                        } else if (other) {
                            note("close", other->GetIdentity());
                            TryClose(*other);
                        }
                    }
                    all += "); ";
                    break;
                }
                case 9: {
                    std::vector<VirtualInstrument*> vis;
                    // Takes up to two VIs and leaves out one that was drawn twice, so that
                    // DisposeInstruments doesn't get the same VI two times.
                    for (uint32_t n = random() % 3; n; n--)
                        if (VirtualInstrument* const one = anyVI(); one && std::ranges::find(vis, one) == vis.end()) {
                            note("end", one->Identity());
                            vis.push_back(one);
                        }
                    DisposeInstruments(vis);
                    break;
                }
                case 10:
                case 11:
                    // A VI that is running or can't run isn't started, nor is a control. The
                    // program is started and not waited for, so the steps that follow may close
                    // things while it runs.
                    if (!vi || vi->GetExecState() != kVIIsIdle || vi->Identity().GetName().ends_with(".ctl")) break;
                    note("run", vi->Identity());
                    vi->Execution().Go();
                    break;
                case 12: {
                    UDClassInst* value = nullptr;
                    const AutoPath path(P(folder / "Dog.qxclass"));
                    all += "value; ";
                    if (!QXClassDefaultInstanceFromPath(path, ApplicationOf(*context)->selfRefnum, kLoadSearchesNot,
                                                        &value))
                        values.push_back(value);
                    break;
                }
                case 13:
                    if (values.empty()) break;
                    all += "free value; ";
                    if (UDClassInst* value = takeOne(values)) ReleaseUDClassInst(&value);
                    break;
                case 14: {
                    if (!vi) break;
                    OpenRequest request;
                    note("open", vi->Identity());
                    // A reference counts only if the call succeeded and gave one. Each number in
                    // the list is released once, by the step below or by the clearing up.
                    if (!ApplicationOf(*context)->OpenVIRefByName(vi->Identity().GetQualifiedName(), request) &&
                        request.ref)
                        refnums.push_back(request.ref->refnum);
                    break;
                }
                case 15:
                    if (refnums.empty()) break;
                    all += "release; ";
                    VIRefRelease(refnums.back());
                    refnums.pop_back();
                    break;
                default:
                    all += "events; ";
                    // The event that quits the loop is posted last, so what was waiting before
                    // gets its turn first, and then the loop returns.
                    PostUserProcEvent([](uint64_t, uint64_t, uint64_t, uint64_t) { QuitMainLoop(1); }, 0, 0, 0, 0);
                    RunMainLoop();
            }
        }
        // First everything that the steps still hold is let go, then programs are cleaned up,
        // posted work is delivered and unused libraries are closed. In that order nothing has a
        // reason to stay, so each VI or library still listed is a failure.
        for (UDClassInst*& value : values) ReleaseUDClassInst(&value);
        for (VirtualInstrument* const held : heldVIs)
            if (IsValidVI(held)) SetPurgeability(*held, true);
        for (const uint32_t refnum : refnums) VIRefRelease(refnum);
        CleanUpTestSet(*context);
        DeliverWhatIsPosted();
        CloseUnusedLibraries();
        for (const uint32_t kind : {kAnyVILink, kLibraryLink})
            for (const LinkObj* const left : ListLinkObjs(kind, *context))
                ADD_FAILURE() << left->GetIdentity().GetDisplayString() << " stays after " << all;
    };
    SaveMethod(folder, "Animal", "Animal-Speak/Speak.vi", DynamicPane(), 11);
    SaveMethod(folder, "Dog", "Dog-Speak/Speak.vi", DynamicPane(), 12);
    SaveClass(folder, "Animal", {.methods = {{.name = "Speak.vi", .folder = "Animal-Speak/"}}});
    SaveClass(folder, "Dog",
              {.parents = {"Animal.qxclass"}, .methods = {{.name = "Speak.vi", .folder = "Dog-Speak/"}}});
    folder.Write(kTools,
                 "<Library QXVersion=\"22308000\"><Item Name=\"turns.vi\" Type=\"VI\" URL=\"../turns.vi\"/>"
                 "<Item Name=\"helper.vi\" Type=\"VI\" URL=\"../helper.vi\"/></Library>");
    const auto uses = [&](SavedLinks& links) {
        AddClassLink(links, folder, "Animal.qxclass", ":\x01\x08Speak.vi");
        AddClassLink(links, folder, "Dog.qxclass", ":\x07");
    };
    // Three links: the two that "uses" adds, and one to the helper in the library. Closing the
    // library thus concerns main.vi, which doesn't belong to it.
    SavedMore more{InstanceOf("Dog.qxclass", *context), 3, [&](SavedLinks& links) {
                       uses(links);
                       links.Add("VIVI", "Tools.qxlib:helper.vi", 0, TDImpPtr(), (folder / "helper.vi").c_str())
                           .writer.WriteUInt8(0);
                   }};
    SaveVI<Listens>(folder, "main.vi", 1, nullptr, 0, false, false, more);
    // The same description now serves turns.vi. The count stays 3, since the link to its owner
    // takes the place of the one to the helper. It shares the classes with main.vi, so neither
    // program's end alone may take them away.
    more.owner = kTools;
    more.runsWhereCalled = true;
    more.addLinks = [&](SavedLinks& links) {
        uses(links);
        links.AddBasic("VILB", kTools, 0, tools.c_str());
    };
    SaveVI<Turns>(folder, "turns.vi", 1, nullptr, 0, false, false, more);
    // The helper has neither a value nor classes, and its owner is its one link. The count must be
    // lowered together with the function that adds the links.
    more.links = 1;
    more.value = {};
    more.addLinks = [&](SavedLinks& links) { links.AddBasic("VILB", kTools, 0, tools.c_str()); };
    SaveVI<EndsAtOnce>(folder, "helper.vi", 1, nullptr, 0, false, false, more);
    Fuzz(20, fuzz);
}

}  // namespace
