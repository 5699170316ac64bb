// Programs that use classes, from their files to their calls.
#include "UDClass/SavedClasses.h"
#include "UDClass/UDClassLibrary.h"
#include "archives/OpenArchives.h"
#include "archives/ProgramZip.h"
#include "context/Contexts.h"
#include "execsys/LoadingPrograms.h"
#include "execsys/ProxyCaller.h"
#include "linker/CloseOperation.h"
#include "linker/LoadState.h"
#include "linker/VILinkObj.h"
#include "linker/VILoad.h"
#include "mgcore/ResourceManager.h"
#include "qxrt/ClassValues.h"
#include "qxrt/Time.h"
#include "server/References.h"
#include "tdcore/TDUDClassInst.h"
#include "vi/VIDisposal.h"
#include "vi/VISet.h"
#include "windows/MainLoop.h"

namespace {

constexpr uint8_t kSpeak[] = "\x08Speak.vi";
std::atomic<int32_t> gHeard;
UDClassInst** gAnimal;

class ClassProgramsThreadTest : public LoadingProgramsThreadTest {
protected:
    ClassProgramsThreadTest() {
        classes = std::make_unique<StartClasses>();
        gHeard = 0;
    }
    ~ClassProgramsThreadTest() override {
        CleanUpTestSet(*context);
        CloseUnusedLibraries();
        CloseContext();
        classes.reset();
    }
    std::unique_ptr<StartClasses> classes;
};

// Calls Speak.vi of the value that it has.
int64_t Asks(DSHeader* program, QE* element, int64_t state) {
    if (state != kDiagram) {
        gHeard = Wire<int32_t>(program, 0, 0);
        return kEndOfDiagram;
    }
    int32_t index;
    DataSpace* method = nullptr;
    UDClassInstGetDispatchIndex(gAnimal, kSpeak, &index, nullptr);
    EXPECT_EQ(0, UDClassInstGetDispatchReservedDSH(gAnimal, index, &method, 1, program));
    if (!method) return kEndOfDiagram;
    EXPECT_TRUE(method->Header()->IsReserved());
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
    EXPECT_EQ(1394, UDClassInstGetDispatchReservedDSH(&value, 0, &method, 1, nullptr));
    EXPECT_EQ(1394, UDClassInstGetDispatchReservedDSH(&value, 99, &method, 1, nullptr));
    EXPECT_EQ(0, UDClassInstGetDispatchReservedDSH(&value, 1, &method, 1, nullptr));
    EXPECT_EQ(bark.space.get(), method);
}

// Shape {Draw, Move} as an interface; Circle has both, Ring below it draws by itself.
TEST_F(ClassProgramsThreadTest, InterfacesHaveTheirOwnPlaces) {
    LoadedVI draw(Says<1>), move(Says<2>), drawRing(Says<3>), size(Says<4>);
    MadeClass shape("Shape.qxclass", {.methods = {{"Draw.vi"}, {"Move.vi"}}, .isInterface = true});
    MadeClass other("Other.qxclass", {.methods = {{"Other.vi"}}, .isInterface = true});
    MadeClass circle("Circle.qxclass",
                     {.parents = {&other, &shape},
                      .methods = {{"Size.vi", &size.vi}, {"Move.vi", &move.vi}, {"Draw.vi", &draw.vi}}});
    MadeClass ring("Ring.qxclass", {.parents = {&circle}, .methods = {{"Draw.vi", &drawRing.vi}}});
    EXPECT_NE(shape->DispatchId(), other->DispatchId());
    Inst ofShape(*shape), value(*ring);
    uint32_t id;
    int32_t index;
    DataSpace* method;
    const uint8_t name[] =
        "\x07"
        "Draw.vi";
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
TEST_F(ClassProgramsThreadTest, CallsFromOutsideReachTheMethodOfTheValue) {
    MadeClass animal("Animal.qxclass", {});
    const std::vector<Terminal> terminals{{animal->InstanceTD(), false}, {GetInt32TDR(), true}};
    LoadedVI growl(Answers<1>, terminals, {}, {}, "Speak.vi"), bark(Answers<2>, terminals, {}, {}, "Speak.vi");
    growl.vi.Settings().interfaceType = DynamicPane();
    growl.Init();
    bark.Init();
    MadeClass cat("Cat.qxclass", {.parents = {&animal}, .methods = {{"Speak.vi", &growl.vi}}}),
        dog("Dog.qxclass", {.parents = {&cat}, .methods = {{"Speak.vi", &bark.vi}}});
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
        SetToClassDefault(static_cast<UDClassInst**>(caller->Value(0)), *animal);
        EXPECT_EQ(dispatches ? 42 : 0, caller->Call()) << "it has no such method";
    }
}

// A saved program whose value is a Dog; it listens to the one whose method runs.
int64_t Listens(DSHeader* program, QE* element, int64_t state) {
    if (state != kDiagram) return LoadedVI::Run(program, element, state);
    auto** const value = reinterpret_cast<UDClassInst**>(program->dataSpace->Value(kMoreValue));
    int32_t index;
    DataSpace* method = nullptr;
    UDClassInstGetDispatchIndex(value, kSpeak, &index, nullptr);
    EXPECT_LE(0, index);
    EXPECT_EQ(0, UDClassInstGetDispatchReservedDSH(value, index, &method, 1, program));
    if (method) gHeard = *reinterpret_cast<const int32_t*>(method->Value(kSavedNumber));
    return kEndOfDiagram;
}
TEST_F(ClassProgramsThreadTest, ValuesOfClassesComeFromTheirFilesWhereverTheseLie) {
    SaveClass(folder, "Animal", {.data = (MakeClusterTD() << GetInt64TDR()).Canonical()});
    MakeZip(folder, {{"Zoo/Animal.qxclass", folder.Read("Animal.qxclass")}, {"Zoo/Lab.qxlib", "<Library/>"}});
    const Held<AppRefCore> application = ApplicationOf(*context);
    ASSERT_TRUE(application);
    UDClassInst* value = nullptr;
    const auto get = [&](const char* file) {
        const AutoPath path(P(folder / "made.zip/Zoo/" + file));
        return QXClassDefaultInstanceFromPath(path, application->selfRefnum, kLoadSearchesNot, &value);
    };
    EXPECT_EQ(1059, get("None.qxclass"));
    EXPECT_EQ(1059, get("Lab.qxlib"));
    EXPECT_FALSE(value);
    EXPECT_EQ(0, get("Animal.qxclass"));
    ASSERT_TRUE(value);
    ReleaseUDClassInst(&value);
}

TEST_F(ClassProgramsThreadTest, AProgramBringsItsClassesFromTheirFiles) {
    const TempFolder folder;
    SaveMethod(folder, "Animal", "Animal-Speak/Speak.vi", DynamicPane(), 11);
    SaveMethod(folder, "Dog", "Dog-Speak/Speak.vi", DynamicPane(), 12);
    SaveClass(folder, "Animal", {.methods = {{.name = "Speak.vi", .folder = "Animal-Speak/"}}});
    SaveClass(folder, "Dog",
              {.parents = {"Animal.qxclass"}, .methods = {{.name = "Speak.vi", .folder = "Dog-Speak/"}}});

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
    EXPECT_EQ(
        0, AssignUDClassInst(*reinterpret_cast<UDClassInst**>(vi->Execution().DataBlock()->Value(kMoreValue)), &value));
    EXPECT_TRUE(TryClose(*vi));
    EXPECT_TRUE(ListLinkObjs(kAnyVILink).empty());
    EXPECT_EQ(2u, ListLinkObjs(kClassLink).size());
    int32_t index;
    DataSpace* method;
    UDClassInstGetDispatchIndex(&value, kSpeak, &index, nullptr);
    EXPECT_EQ(1394, UDClassInstGetDispatchReservedDSH(&value, index, &method, 1, nullptr));
    VirtualInstrument* const again = LoadVIByIdentity(main, kLoadQuietly | kLoadSearchesNot, &err);
    ASSERT_TRUE(again);
    EXPECT_EQ(0, UDClassInstGetDispatchReservedDSH(&value, index, &method, 1, nullptr));
    ReleaseUDClassInst(&value);
    EXPECT_TRUE(TryClose(*again));
    EXPECT_TRUE(ListLinkObjs(kClassLink).empty());
}

}  // namespace
