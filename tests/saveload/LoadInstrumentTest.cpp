/*
 * Saves small VIs into a folder, loads them by their identity and checks what is in memory, which
 * error came and what the loaded program does when it runs. The saved code is a function of the
 * test itself, which reports through gFound, so a right number there means that code, data and
 * links have come together. Many tests change resources of a saved file first, or step in at the
 * progress calls that a load makes. A VI in memory is found again without its file, so tests
 * dispose of it or clean up before they load a changed one.
 */
#include "saveload/LoadInstrument.h"

#include <clocale>
#include <fstream>

#include "DebugCapture.h"
#include "Fuzz.h"
#include "QXManager/Images.h"
#include "TestApp.h"
#include "Texts.h"
#include "archives/ArchiveEditing.h"
#include "archives/OpenArchives.h"
#include "context/QXContext.h"
#include "editor/ProgressProc.h"
#include "execsys/LoadedVI.h"
#include "execsys/LoadingPrograms.h"
#include "execsys/VIProgram.h"
#include "heapobjs/OHExtension.h"
#include "linker/CloseOperation.h"
#include "linker/DeferredAction.h"
#include "linker/LinkObj.h"
#include "linker/RenameVI.h"
#include "linker/VILinkObj.h"
#include "linker/VILoad.h"
#include "mgcore/QXExcept.h"
#include "mgcore/Settings.h"
#include "mgcore/StackLeft.h"
#include "mgcore/ZUncompress.h"
#include "panel/PanelLoading.h"
#include "panel/PanelUnloading.h"
#include "panel/VIDescription.h"
#include "qxrt/Loading.h"
#include "saveload/ConPaneFromFile.h"
#include "saveload/KeptCode.h"
#include "saveload/LoadInstrumentSourceImpl.h"
#include "saveload/LoadScope.h"
#include "saveload/SavedVI.h"
#include "saveload/VIFileInfo.h"
#include "saveload/VIFromMemory.h"
#include "vi/Clones.h"
#include "vi/TagDataTable.h"
#include "vi/VISet.h"

using namespace std::string_literals;

namespace {

// The diagrams write it and the tests read it after the run. The fixture sets it to 0, so a
// program that never ran can't pass with the number of an earlier test.
std::atomic<int32_t> gFound;

// The diagram tells the number that it was saved with.
int64_t TellsItsNumber(DSHeader* program, QE* element, int64_t state) {
    // All other states are left to LoadedVI::Run; this function takes the place of the diagram
    // alone.
    if (state != kDiagram) return LoadedVI::Run(program, element, state);
    const uint8_t* const number = program->dataSpace->Value(kSavedNumber);  // a damaged VI may have no room for it
    gFound = number ? *reinterpret_cast<const int32_t*>(number) : 0;
    return kEndOfDiagram;
}

class LoadInstrumentThreadTest : public LoadingProgramsThreadTest {
protected:
    LoadInstrumentThreadTest() { gFound = 0; }

    // The callee is the name of the one VI that it calls, or null. The last argument is the type
    // of a resource to leave out of the file, with 0 for a complete one.
    void Save(const char* name, uint8_t number, const char* callee = nullptr, uint32_t without = 0) {
        SaveVI<TellsItsNumber>(folder, name, number, callee, without);
    }

    // It checks the error and that a VI comes exactly when there is none. The error starts as -1,
    // so a load that forgets to set it fails the check even where 0 is expected. Nothing is
    // searched for: the path in the identity has to be right.
    VirtualInstrument* Load(const char* name, MgErr expected = 0) {
        MgErr err = -1;
        VirtualInstrument* const vi = LoadVIByIdentity(Id(name), kLoadQuietly | kLoadSearchesNot, &err);
        EXPECT_EQ(expected, err);
        EXPECT_EQ(!expected, vi != nullptr);
        return vi;
    }
    LinkIdentity Id(const char* name) { return LinkId(name, *context, (folder / name).c_str()); }
    StartTypes types;
};

TEST_F(LoadInstrumentThreadTest, AFileBecomesAProgramThatRuns) {
    Save("a.vi", 42);
    VirtualInstrument* const vi = Load("a.vi");
    ASSERT_TRUE(vi);
    EXPECT_EQ(vi, Load("a.vi")) << "it is in memory";
    RunUntilIdle(*vi);
    EXPECT_EQ(42, gFound);
    EXPECT_TRUE(DisposeInstrument(*vi));
    EXPECT_FALSE(FindVIByIdentity(Id("a.vi")));
}

// A project that closes, and a target whose host has gone, close all that they find.
TEST_F(LoadInstrumentThreadTest, ClonesGoWithTheirMaster) {
    Save("a.vi", 42);
    VirtualInstrument* const vi = Load("a.vi");
    ASSERT_TRUE(vi);
    MgErr err = -1;
    // The clone is in the set besides its master, hence the two VIs that are counted below.
    ASSERT_TRUE(vi->Program()->NewClone(&err, {vi->Identity(), 0, 1}));
    std::vector<VirtualInstrument*> all;
    // The VIs are collected before any is closed, so that the set doesn't change under the
    // iterator.
    for (TestSetIterator each(*context); VirtualInstrument* const one = each.Next();) all.push_back(one);
    ASSERT_EQ(2u, all.size());
    EXPECT_TRUE(CloseAnyway(all));
    EXPECT_FALSE(FindVIByIdentity(Id("a.vi")));
}

TEST_F(LoadInstrumentThreadTest, WhatItUsesComesWithIt) {
    Save("caller.vi", 1, "callee.vi");
    VirtualInstrument* vi = Load("caller.vi");
    ASSERT_TRUE(vi);
    // A missing callee doesn't stop the load. The caller comes into memory but refuses to start.
    EXPECT_EQ(kErrNotInThisState, vi->Execution().Go()) << "the callee is missing";
    // The caller has to go before the next attempt, because a load would otherwise return the one
    // in memory, with its missing link.
    EXPECT_TRUE(DisposeInstrument(*vi));

    Save("callee.vi", 2);
    vi = Load("caller.vi");
    ASSERT_TRUE(vi);
    VirtualInstrument* const callee = FindVIByIdentity(Id("callee.vi"));
    ASSERT_TRUE(callee);
    EXPECT_EQ(0, vi->Settings().callees.Find(callee));
    // The caller keeps a pointer to the data space of its callee in one of its own values. This is
    // what its code uses for the call, so the link among the callees isn't enough.
    EXPECT_EQ(callee->Execution().DataBlock(),
              *reinterpret_cast<DataSpace**>(vi->Execution().DataBlock()->Value(kCallee)));
    RunUntilIdle(*vi);
    EXPECT_EQ(1, gFound);
}

// For whoever wants to know where an application hangs.
TEST_F(LoadInstrumentThreadTest, TheStatusLogTellsWhatIsLoaded) {
    Save("caller.vi", 1, "callee.vi");
    Save("callee.vi", 2);
    // The capture must exist before the load, as it is asked afterwards for what was printed
    // meanwhile.
    const DebugCapture messages;
    SetSetting("numStatusItemsToLog", 1);
    SetSetting("writeToStatusLogFile", 0);  // its name is the same for all tests
    Load("caller.vi");
    // Settings last longer than this test, so they are put back before the checks.
    SetSetting("numStatusItemsToLog", 0);
    SetSetting("writeToStatusLogFile", 1);
    const std::string where = " (" + QXContext::Find(*context)->GetName() + ") ";
    for (const std::string name : {"caller.vi", "callee.vi"})
        EXPECT_TRUE(messages.Has(kDPrintf, "Loading: " + name + where + (folder / name)));
}

// The diagram has two states. The first prepares the call and leaves; the element comes back with
// kDiagram + 1 when the callee is done, and then the diagram ends.
int64_t CallsTheOther(DSHeader* program, QE* element, int64_t state) {
    if (state != kDiagram) return state == kDiagram + 1 ? kEndOfDiagram : LoadedVI::Run(program, element, state);
    // It is static because this function returns before the callee runs, and the element keeps a
    // pointer to it.
    static ParamTable call;
    call.tag = ParamTable::kTag;
    call.site.number = 1;
    element->callSite = &call.site;
    element->savedState = kDiagram + 1;
    element->codeOwner = (*reinterpret_cast<DataSpace**>(program->dataSpace->Value(kCallee)))->Header();
    return 1;
}
// It ends only when rAction is set, and gives back its state negated until then. So it would not
// end by itself: the abort of its caller has to reach it.
int64_t HasItsCallerAborted(DSHeader* program, QE* element, int64_t state) {
    if (state < kDiagram) return LoadedVI::Run(program, element, state);
    const auto abort = [](uint64_t caller, uint64_t, uint64_t, uint64_t) {
        EXPECT_EQ(0, reinterpret_cast<VirtualInstrument*>(caller)->Execution().Abort());
    };
    // The function may come here many times while it waits. The exchange lets the first one alone
    // post the abort, and leaves the 1 that the test looks for. The abort goes through the event
    // queue and isn't called from within the program that it concerns.
    if (!gFound.exchange(1))
        PostUserProcEvent(abort, reinterpret_cast<uint64_t>(program->caller.load()->owner->vi), 0, 0, 0);
    return element->rAction ? kEndOfDiagram : -state;
}
TEST_F(LoadInstrumentThreadTest, WhoIsAbortedEndsWhatHeCalls) {
    SaveVI<CallsTheOther>(folder, "caller.vi", 1, "callee.vi");
    SaveVI<HasItsCallerAborted>(folder, "callee.vi", 1);
    VirtualInstrument* const vi = Load("caller.vi");
    ASSERT_TRUE(vi);
    RunUntilIdle(*vi);
    EXPECT_EQ(1, gFound);
}

// Where those who see its panel on another machine look for them.
TEST_F(LoadInstrumentThreadTest, ChartsOfAProgramHaveTheirHistories) {
    SavedMore more;
    more.value = MakeAlignedBlockTD(sizeof(StripChartRec), 8);
    more.chart = 1;
    SaveVI<TellsItsNumber>(folder, "chart.vi", 1, nullptr, 0, true, false, more);
    VirtualInstrument* const vi = Load("chart.vi");
    ASSERT_TRUE(vi);
    const DataSpace* const space = vi->Execution().DataBlock();
    EXPECT_TRUE(ChartHistoriesOf(space->Header(), 0).empty());
    const auto histories = ChartHistoriesOf(space->Header(), 1);
    ASSERT_EQ(1u, histories.size());
    EXPECT_EQ(space->Value(kMoreValue), reinterpret_cast<uint8_t*>(space->Header()) + histories[0].offset);
}

// They come from systems that don't mind the case of names.
TEST_F(LoadInstrumentThreadTest, ProgramsRunWithFilesWhoseNamesDifferInCase) {
    // It is copied into a string because later calls of setlocale may change what the returned
    // pointer shows.
    const std::string before = setlocale(LC_CTYPE, nullptr);
    // The case of ö and Ö can be matched only in a locale that knows these letters.
    ASSERT_TRUE(setlocale(LC_CTYPE, "C.UTF-8"));
    Save("callee.vi", 7);
    Save("öl.vi", 8);
    Save("third.vi", 5, "Öl.vi");
    Save("first.vi", 1, "Callee.VI");
    Save("second.vi", 2, "Callee.VI");
    Save("a.vi", 3, "B.VI");
    Save("b.vi", 4, "A.VI");
    // The first pair loads callee.vi from its file. For second.vi it is already in memory, so the
    // name has to match there as well, again in another case. The VIs a.vi and b.vi name each
    // other, and loading one brings the other.
    const struct {
        const char *caller, *callee;
        int32_t number;  // 0: they call each other, and can't run
    } cases[] = {{"first.vi", "callee.vi", 1},
                 {"second.vi", "callee.vi", 2},
                 {"third.vi", "öl.vi", 5},
                 {"a.vi", "b.vi", 0},
                 {"b.vi", "a.vi", 0}};
    for (const auto& [caller, called, number] : cases) {
        SCOPED_TRACE(caller);
        VirtualInstrument* const vi = Load(caller);
        ASSERT_TRUE(vi);
        VirtualInstrument* const callee = FindVIByIdentity(Id(called));
        ASSERT_TRUE(callee);
        // Links must be complete for the pairs that can't run, too.
        EXPECT_EQ(callee->Execution().DataBlock(),
                  *reinterpret_cast<DataSpace**>(vi->Execution().DataBlock()->Value(kCallee)));
        if (!number) continue;
        RunUntilIdle(*vi);
        EXPECT_EQ(number, gFound);
    }
    setlocale(LC_CTYPE, before.c_str());
}

// Until there is as little of it left.
template <class Act>
void WithStack(size_t left, const Act& act) {
    volatile char filled[65536];
    filled[0] = 1;
    StackBytesLeft() > left + 2 * sizeof filled ? WithStack(left, act) : act();
    filled[1] = filled[0];  // no call that takes the place of this one
}
// Each VI calls the next, so loading the first brings 100 of them while little stack is left. At
// every step whatever nobody needs is purged; none of those still being loaded may count as such.
TEST_F(LoadInstrumentThreadTest, AChainOfProgramsMayBeLongerThanTheStack) {
    constexpr int32_t kVIs = 100;
    const auto name = [](int32_t i) { return "vi" + std::to_string(i) + ".vi"; };
    for (int32_t i = 0; i < kVIs; i++)
        Save(name(i).c_str(), uint8_t(i + 1), i + 1 < kVIs ? name(i + 1).c_str() : nullptr);
    VirtualInstrument* first = nullptr;
    const auto purge = [](void*, LoadStep, const LinkIdentity&, const PathRef&) {  // as events may do at each step
        PurgeTestSet();
        return int32_t{kNothingStops};
    };
    ASSERT_TRUE(InstallProgressProc(purge, nullptr));
    WithStack(600000, [&] { first = Load(name(0).c_str()); });
    RemoveProgressProc();
    ASSERT_TRUE(first);
    // Every one must be there with a good link, not just the first, which alone would already give
    // 1 when it runs.
    for (int32_t i = 0; i < kVIs; i++) {
        VirtualInstrument* const vi = FindVIByIdentity(Id(name(i).c_str()));
        ASSERT_TRUE(vi) << i;
        ASSERT_FALSE(vi->linkObj->IsBad()) << i;
    }
    RunUntilIdle(*first);
    EXPECT_EQ(1, gFound);
}

// At each step events are handled: here they close whatever nobody needs.
TEST_F(LoadInstrumentThreadTest, TheUserMayStopALoad) {
    // It is static since the progress procedure is a plain function pointer, and a lambda that
    // captures can't become one.
    static int32_t steps;
    Save("a.vi", 1, "b.vi");
    Save("b.vi", 2, "c.vi");
    Save("c.vi", 3);
    const auto step = [](void*, LoadStep, const LinkIdentity&, const PathRef&) {
        PurgeTestSet();
        // With steps at 1 the first call goes on and makes it 0, and the second stops the load.
        // Below zero it no longer stops anything, so the load is stopped once.
        return steps-- ? int32_t{kNothingStops} : int32_t{kStopLoad};
    };
    ASSERT_TRUE(InstallProgressProc(step, nullptr));
    for (const int32_t before : {0, 1, 2}) {
        steps = before;
        EXPECT_FALSE(Load("a.vi", kErrCancelled)) << before;
        // Wherever it was stopped, the VIs that had already come must be gone, including those
        // that a.vi brought along.
        EXPECT_FALSE((*context)->firstVI) << before;
    }
    // That is more than the load of three VIs needs, so it runs to its end with the purge at each
    // step.
    steps = 100;
    VirtualInstrument* const vi = Load("a.vi");
    RemoveProgressProc();
    ASSERT_TRUE(vi);
    RunUntilIdle(*vi);
    EXPECT_TRUE(FindVIByIdentity(Id("c.vi")));
    EXPECT_TRUE(CloseVI(*vi));
    EXPECT_FALSE((*context)->firstVI) << "nobody else needs what it has brought";
}

// The two call each other, so while b.vi is loaded a.vi exists but isn't complete. Whoever asks
// for it at this time gets error 1000 and no VI, and can't dispose of it either.
TEST_F(LoadInstrumentThreadTest, NobodyGetsHalfAProgram) {
    Save("a.vi", 1, "b.vi");
    Save("b.vi", 2, "a.vi");
    struct Asking {
        LinkIdentity a;
        std::vector<MgErr> answers;
    } asking = {Id("a.vi"), {}};
    const auto ask = [](void* data, LoadStep, const LinkIdentity& item, const PathRef&) {
        auto& its = *static_cast<Asking*>(data);
        // The first steps concern a.vi before anything of it is in memory; a request then would
        // start a load of its own. Once one answer has been noted, every further step asks again.
        if (item.Matches(its.a) && its.answers.empty()) return int32_t{kNothingStops};  // it has not begun
        MgErr err = 0;
        EXPECT_FALSE(LoadVIByIdentity(its.a, kLoadQuietly | kLoadSearchesNot, &err));
        its.answers.push_back(err);
        VirtualInstrument* const half = FindVIByIdentity(its.a);
        EXPECT_FALSE(half && DisposeInstrument(*half));
        return int32_t{kNothingStops};
    };
    ASSERT_TRUE(InstallProgressProc(ask, &asking));
    VirtualInstrument* const vi = Load("a.vi");
    RemoveProgressProc();
    ASSERT_TRUE(vi);
    // Without this the loop after it could pass with nothing to check.
    ASSERT_FALSE(asking.answers.empty());
    for (const MgErr err : asking.answers) EXPECT_EQ(1000, err);
    EXPECT_EQ(vi, Load("a.vi"));
}

TEST_F(LoadInstrumentThreadTest, APanelComesWhenItIsNeeded) {
    Save("a.vi", 3);
    VirtualInstrument* vi = Load("a.vi");
    ASSERT_TRUE(vi);
    EXPECT_FALSE(vi->GetFPHeap());
    ASSERT_EQ(0, LoadPanelHeap(*vi));
    // The number given to Save is also in the root object of the saved panel, which shows that
    // this panel came from this file.
    EXPECT_EQ(3u, HeapExtension(vi->GetFPHeap())->root->objFlags);
    const std::unique_ptr<VirtualInstrument> clone(vi->Clone(1));
    ASSERT_EQ(0, LoadPanelHeap(*clone));
    // A clone reads a panel of its own, as its controls show other values than those of its
    // master.
    EXPECT_NE(vi->GetFPHeap(), clone->GetFPHeap());
    EXPECT_EQ(3u, HeapExtension(clone->GetFPHeap())->root->objFlags);

    Save("b.vi", 4, nullptr, FourCC("FPHX"));
    vi = Load("b.vi");
    ASSERT_TRUE(vi);
    // The VI loads without its panel, and the lack is reported only when somebody asks for it.
    EXPECT_EQ(15, LoadPanelHeap(*vi)) << "the file has none";
    MgErr err;
    Save("c.vi", 5);
    vi = LoadVIByIdentity(Id("c.vi"), kLoadQuietly | kLoadSearchesNot | kLoadOpensPanel, &err);
    ASSERT_TRUE(vi);
    EXPECT_TRUE(vi->GetFPHeap());
}

// The messages of a load handle events.
TEST_F(LoadInstrumentThreadTest, AVIMayGoWhileTheUserReadsOfItsLoad) {
    // It keeps the identity and looks the VI up when it runs. When it is queued, the VI isn't in
    // memory yet, so there is no pointer to keep.
    struct Closing final : DeferredAction {
        explicit Closing(const LinkIdentity& its) : vi(its) {}
        void Run() override { EXPECT_TRUE(DisposeInstrument(*FindVIByIdentity(vi))); }
        const LinkIdentity vi;
    };
    Save("a.vi", 1);
    EXPECT_EQ(0, QueueDeferredAction(new Closing(Id("a.vi"))));
    // The action runs within the load and disposes of the VI, so the caller gets error 43 and no
    // pointer to something that has gone. The load after it works as usual.
    Load("a.vi", 43);
    EXPECT_TRUE(Load("a.vi"));
}

// Adds one resource to a file that exists and closes it again, so that a load or another call can
// open it right afterwards.
void Add(const std::string& path, uint32_t type, int32_t id, const std::string& bytes) {
    uint32_t file = 0;
    PathRef ref = P(path);
    EXPECT_EQ(0, ROpenFile(&ref, 0, &file, nullptr, nullptr));
    EXPECT_EQ(0, RAdd(HandleOf(bytes), file, type, id, nullptr));
    EXPECT_EQ(0, RCloseFile(file));
}

TEST_F(LoadInstrumentThreadTest, NothingStaysOfAFileThatIsIncomplete) {
    // Each resource is left out in turn. The file keeps its name, so a VI that stayed in memory
    // after a failure would also spoil the next case.
    constexpr struct {
        char without[5];
        MgErr err;
    } kCases[] = {{"QXSR", 1124}, {"CONP", 15}, {"TM8D", 15}, {"DFDD", 15}, {"LIvi", 15}, {"VCTP", 15}};
    for (const auto& c : kCases) {
        SCOPED_TRACE(c.without);
        Save("a.vi", 1, nullptr, FourCC(c.without));
        Load("a.vi", c.err);
        EXPECT_FALSE(FindVIByIdentity(Id("a.vi")));
        // The link object is made apart from the VI and has to go as well, or a later caller would
        // find a link to nothing.
        EXPECT_FALSE(LookupLinkObj(Id("a.vi"), kAnyLinkKind));
    }
    // Missing code is no error as such: the VI loads, but in state 0, in which it can't run.
    Save("a.vi", 1, nullptr, FourCC("VCDD"));
    const VirtualInstrument* const vi = Load("a.vi");
    ASSERT_TRUE(vi);
    EXPECT_EQ(0u, vi->GetExecState()) << "it has to be compiled";
    // The next load has to read the file with its new tag and must not find the VI in memory.
    CleanUpTestSet(*context);
    TagDataTable tags;
    QxVariant isApart;
    const uint8_t yes = 1;
    ASSERT_EQ(0, isApart.SetContents(&yes, GetBooleanTDR()));
    ASSERT_EQ(0, tags.Set("ZD.QX.All.SourceOnly", isApart));
    HandleOutputBuf out(64);
    QXDataWriter writer(&out, kRunningVersion, GetSwappingEndianizer());
    ASSERT_EQ(0, tags.Write(writer));
    AutoDSHandle<> saved(out.ReleaseHandle(true));
    Add(folder / "a.vi", FourCC("VITS"), 0, BytesOf(saved.Get()));
    // The file still has no code, which was accepted above. With the tag that its code is kept
    // elsewhere the same lack is an error.
    Load("a.vi", 1574);
    Load("none.vi", 7);
}

// Writes bytes over part of the settings record, beginning at the offset. There is no check of the
// length, so offset and bytes together must stay within the record. The record is taken out of the
// file before the change and added again afterwards.
void ChangeSettings(const std::string& path, size_t at, const std::vector<uint8_t>& bytes) {
    uint32_t file = 0;
    PathRef ref = P(path);
    UHandle record = nullptr;
    ASSERT_EQ(0, ROpenFile(&ref, 0, &file, nullptr, nullptr));
    ASSERT_EQ(0, RGet(file, FourCC("QXSR"), 0, &record));
    EXPECT_EQ(0, RRemove(record, file));
    std::copy(bytes.begin(), bytes.end(), *record + at);
    EXPECT_EQ(0, RAdd(record, file, FourCC("QXSR"), 0, nullptr));
    EXPECT_EQ(0, RCloseFile(file));
}
// The user has changed it, and nobody has made its code anew.
TEST_F(LoadInstrumentThreadTest, NoVIRunsWithItsOldCode) {
    // The same change stops a standard VI with 1124 but not a control, which has no diagram to
    // run. As the first load fails, nothing stays in memory, and the second reads the new file.
    for (const char kind : {kStandardVI, kControlVI}) {
        SaveVI<TellsItsNumber>(folder, "a.vi", 1, nullptr, 0, true, false, {.kind = kind});
        ChangeSettings(folder / "a.vi", 10, {0x80});
        Load("a.vi", kind == kControlVI ? 0 : 1124);
    }
}

// An application may ask for it.
TEST_F(LoadInstrumentThreadTest, ProgramsOfEarlierVersionsRunWhenTheyMay) {
    // The version stands at the start of the record: the major number in the first byte, and 0 in
    // the second.
    const auto age = [](const std::string& path, uint8_t major) { ChangeSettings(path, 0, {major, 0}); };
    for (const uint8_t major : {0x17, 0x18, 0x19, 0x20, 0x21}) {
        // The name is made from the decimal value, so 0x17 gives 23.vi and of23.vi. The same
        // number is saved in the VI and expected in gFound.
        const std::string name = std::to_string(major) + ".vi", callee = "of" + name;
        SaveVI<TellsItsNumber>(folder, name.c_str(), major, callee.c_str(), 0, true);
        SaveVI<TellsItsNumber>(folder, callee.c_str(), 2, nullptr, 0, true);
        age(folder / name, major);
        age(folder / callee, major);
        // Both files are old, and without permission the load is refused. It leaves nothing in
        // memory, so the next load starts from the files again.
        Load(name.c_str(), 1126);
        EnableBackwardCompatibleLoad(1);
        VirtualInstrument* const vi = Load(name.c_str());
        // Permission is needed for the load alone. The run and the panel, which is read later,
        // must do without it.
        EnableBackwardCompatibleLoad(0);
        ASSERT_TRUE(vi) << name;
        EXPECT_TRUE(FindVIByIdentity(Id(callee.c_str())));
        RunUntilIdle(*vi);
        EXPECT_EQ(major, gFound);
        EXPECT_EQ(0, LoadPanelHeap(*vi));
        EXPECT_TRUE(vi->GetFPHeap());
    }
}

TEST_F(LoadInstrumentThreadTest, TagsThatCannotBeReadKeepNoVIFromLoading) {
    Save("a.vi", 42);
    // The bytes say: one tag, a name of 3 characters, "odd", and 2 bytes of data, which make no
    // value. The tag stays in the table with its error, and those who ask for it can see that.
    Add(folder / "a.vi", FourCC("VITS"), 0, "\0\0\0\1\0\0\0\3odd\0\0\0\2\xFF\xFF"s);
    const VirtualInstrument* const vi = Load("a.vi");
    ASSERT_TRUE(vi);
    const TagDataTable::Tag* const tag = GetVITagTable(*vi)->Find("odd");
    ASSERT_TRUE(tag);
    EXPECT_NE(0, tag->readErr);
}

TEST_F(LoadInstrumentThreadTest, CodeMayBeCompressedWithAllThatBelongsToIt) {
    Save("a.vi", 42);
    const std::string path = folder / "a.vi";
    // A text has its length before it, as a number of four bytes.
    Add(path, FourCC("STRG"), 0, HeapStream::Number(4) + "Text");
    // The parts are taken out before the group is added, since arguments are evaluated first. From
    // then on the file has them in the compressed group alone.
    Add(path, FourCC("CGRS"), 0, Packed(TakeOut(path, {"VCDD", "TM8D", "DFDD", "STRG"})));
    PathRef file = P(path);
    LongText text("");
    // The description can be read without loading the VI, so this way of reading has to look into
    // the group too.
    EXPECT_EQ(0, ReadVIDocumentation(&file, {.description = text.Var()}));
    EXPECT_EQ("Text", text.Str());
    VirtualInstrument* const vi = Load("a.vi");
    ASSERT_TRUE(vi);
    RunUntilIdle(*vi);
    EXPECT_EQ(42, gFound);

    Save("b.vi", 1);
    // The number before the data promises 4 bytes, but what follows can't be unpacked. The load
    // fails with 74 and doesn't go on as if there were no code.
    Add(folder / "b.vi", FourCC("CGRS"), 0, "\0\0\0\4nonsense");
    Load("b.vi", 74);
}

// A VI that was saved without its code runs with a file of code; one of another time is not used.
TEST_F(LoadInstrumentThreadTest, CodeMayStandInAFileOfItsOwn) {
    Save("a.vi", 42);
    const std::string path = folder / "a.vi", code = TakeOut(path, {"VCDD", "TM8D", "DFDD"});
    // Makes the file of code anew for each call, with a copy of the VI's settings, by which the
    // two are known to belong together, and with a version. Then it loads the VI from both files.
    const auto load = [&](const char* version, MgErr expected, bool isOld = false) {
        const std::string objPath = folder / "a.obj";
        // The stream is a temporary and closes at the end of this line, before Add opens the file.
        std::ofstream(objPath, std::ios::binary) << code;
        uint32_t file = 0, obj = 0;
        PathRef vi = P(path), ref = P(objPath);
        EXPECT_EQ(0, ROpenFile(&vi, 1, &file, nullptr, nullptr));
        UHandle record;
        EXPECT_EQ(0, RGet(file, FourCC("QXSR"), 0, &record));
        std::string saved = BytesOf(record);
        if (isOld) {
            // The length 4 is given because the bytes contain zeros. The flag says always while
            // the newer field at 136 says automatic; for a version as old as this the flag has to
            // win, as the last check of the test shows.
            saved.replace(0, 4, "\x13\0\x80\0", 4)[9] |= 0x2;  // always inline, as a flag alone said then
            saved[136] = kInlineAutomatic;
        }
        Add(objPath, FourCC("LSRO"), 0, saved);
        // The length is given for the same reason: a version contains a zero byte.
        Add(objPath, FourCC("vers"), 7, std::string(version, 4));
        EXPECT_EQ(0, ROpenFile(&ref, 1, &obj, nullptr, nullptr));
        LoadInstrumentSource* source = nullptr;
        EXPECT_EQ(0, DualFileSourceImpl::Create(&source, Id("a.vi"), file, obj));
        UHandle none;
        // A resource that neither file has gives the usual error.
        EXPECT_EQ(15, source->GetResource(FourCC("VITS"), 0, &none));
        MgErr err = -1;
        VirtualInstrument* const loaded =
            LoadVIByIdentity(Id("a.vi"), kLoadQuietly | kLoadSearchesNot, &err, nullptr, &source);
        EXPECT_EQ(expected, err);
        // The load takes the source over and clears the pointer, whether it succeeds or not, so
        // the test must not delete it.
        EXPECT_FALSE(source);
        return loaded;
    };
    // The code is the same in both cases; the version alone decides that the first is refused.
    EXPECT_FALSE(load("\x23\x00\x80\0", 1125));
    VirtualInstrument* const vi = load("\x22\x30\x80\0", 0);
    ASSERT_TRUE(vi);
    RunUntilIdle(*vi);
    EXPECT_EQ(42, gFound);
    // Otherwise the load after this would find the VI in memory and never look at the older
    // record.
    EXPECT_TRUE(DisposeInstrument(*vi));

    VirtualInstrument* const old = load("\x22\x30\x80\0", 0, true);
    ASSERT_TRUE(old);
    EXPECT_EQ(kInlineAlways, old->Settings().inlineSetting);
}

// The compiler's list of types counts for what it made, that of the VI for its panel.
TEST_F(LoadInstrumentThreadTest, CodeMayBringItsOwnTypes) {
    Save("a.vi", 42);
    const std::string path = folder / "a.vi";
    uint32_t file = 0;
    PathRef ref = P(path);
    ASSERT_EQ(0, ROpenFile(&ref, 0, &file, nullptr, nullptr));
    UHandle list = nullptr;
    ASSERT_EQ(0, RGet(file, FourCC("VCTP"), 0, &list));
    // The list that was made with the code moves to the type VCTO, and its old place gets one of
    // 20 string types. If the code were loaded with those, its data would have the wrong types and
    // the program would not give 42.
    ASSERT_EQ(0, RRemove(list, file));
    ASSERT_EQ(0, RAdd(list, file, FourCC("VCTO"), 0, nullptr));
    ASSERT_EQ(0, RCloseFile(file));
    TMTypeList ofPanel;
    for (int i = 0; i < 20; i++) ofPanel.Append(GetStringTDR());
    PersistTDData alone(kRunningVersion);
    AutoDSHandle<> flat;
    ASSERT_EQ(0, FlattenListOfTypes(alone, ofPanel, nullptr, flat.Var(), false));
    Add(path, FourCC("VCTP"), 0, Packed(BytesOf(flat.Get())));
    VirtualInstrument* const vi = Load("a.vi");
    ASSERT_TRUE(vi);
    RunUntilIdle(*vi);
    EXPECT_EQ(42, gFound);
    EXPECT_EQ(0, LoadPanelHeap(*vi));
    // The settings have the list of the panel, so the count is that of the new one.
    EXPECT_EQ(20, vi->Settings().types.Count());
}

// Its Save hides that of the base class and writes the same a.vi with a byte of its own in the
// settings. Files with different bytes count as different VIs, even with the same name and
// content.
class ReplacedFileThreadTest : public LoadInstrumentThreadTest {
protected:
    void Save(char signature) {
        // The old file is removed and not written over, so that a new one appears in its place, as
        // when another version is installed.
        std::filesystem::remove(folder / "a.vi");
        SaveVI<TellsItsNumber>(folder, "a.vi", 1, nullptr, 0, true);
        uint32_t file = 0;
        UHandle record = nullptr;
        PathRef path = P(folder / "a.vi");
        ASSERT_EQ(0, ROpenFile(&path, 0, &file, nullptr, nullptr));
        ASSERT_EQ(0, RGet(file, FourCC("QXSR"), 0, &record));
        (*record)[52] = static_cast<uint8_t>(signature);
        // The record is changed where it lies in memory; this mark is needed for the change to be
        // written when the file closes.
        RChanged(record);
        ASSERT_EQ(0, RCloseFile(file));
    }
};

// The controls of another VI would show the values of others.
TEST_F(ReplacedFileThreadTest, NoPanelComesFromIt) {
    Save('a');
    VirtualInstrument* const vi = Load("a.vi");
    ASSERT_TRUE(vi);
    Save('b');
    // The VI was loaded from the file with 'a', and its panel would now come from that with 'b'.
    // It gets error 1017 and no panel, while the VI itself stays.
    EXPECT_EQ(1017, LoadPanelHeap(*vi));
    EXPECT_FALSE(vi->GetFPHeap());
    EXPECT_EQ(kErrFileHasChanged, CheckFileOf(*vi));
    Save('a');  // it is back
    // The file is compared at each request. An earlier refusal isn't remembered, so the panel
    // comes once the right file is there again.
    EXPECT_EQ(0, LoadPanelHeap(*vi));
    EXPECT_TRUE(vi->GetFPHeap());
}

// A program has changed the panel of a dialog, and the next version is installed before the program runs again.
TEST_F(ReplacedFileThreadTest, DialogsOpenInTheNextRun) {
    Save('a');
    VirtualInstrument* const vi = Load("a.vi");
    ASSERT_TRUE(vi);
    vi->flags |= viShowsWhenCalled;
    ASSERT_EQ(0, LoadPanelHeap(*vi));
    // The flag says that the panel has been changed by the program and must not be kept for the
    // next run. It is set again below, as a renewed panel doesn't have it.
    vi->GetFPHeap()->flags |= kGoesAfterRun;
    HeapExtension(vi->GetFPHeap())->origin = {300, 400};
    // The file is still the right one, so the panel is read again at once and not when the next
    // run needs it.
    RenewPanelAfterRun(*vi);
    ASSERT_TRUE(vi->GetFPHeap()) << "later it can't be read any more";
    EXPECT_FALSE(vi->GetFPHeap()->flags & kGoesAfterRun) << "it is as saved";
    EXPECT_EQ(300, HeapExtension(vi->GetFPHeap())->origin.v) << "but where its user has moved it";
    vi->GetFPHeap()->flags |= kGoesAfterRun;
    std::filesystem::remove(folder / "a.vi");
    // With no file, or with one of another VI, the changed panel is kept: an old panel is better
    // than a dialog that can't open.
    RenewPanelAfterRun(*vi);
    ASSERT_TRUE(vi->GetFPHeap()) << "there is no other yet";
    Save('b');
    RenewPanelAfterRun(*vi);
    EXPECT_TRUE(vi->GetFPHeap()) << "the other has other controls";
}

// Its next version may be installed while it runs. Hosts may have no display.
TEST_F(LoadInstrumentThreadTest, DialogsOfAnApplicationComeWithTheirPanels) {
    auto& app = static_cast<TestApp&>(*MGApp());
    // The panel comes with the load when all three hold: the VI shows itself when called, it
    // belongs to an application, and the file has a panel. The other cases each lack one of them,
    // and none of them makes the load fail.
    const struct {
        bool isDialog, isApplication, hasPanel, comes;
    } cases[] = {
        {true, true, true, true}, {false, true, true, false}, {true, false, true, false}, {true, true, false, false}};
    for (const auto& c : cases) {
        std::filesystem::remove(folder / "a.vi");
        SaveVI<TellsItsNumber>(folder, "a.vi", 1, nullptr, c.hasPanel ? 0 : FourCC("FPHX"));
        uint32_t file = 0;
        UHandle record = nullptr;
        PathRef path = P(folder / "a.vi");
        ASSERT_EQ(0, ROpenFile(&path, 0, &file, nullptr, nullptr));
        ASSERT_EQ(0, RGet(file, FourCC("QXSR"), 0, &record));
        (*record)[6] = c.isDialog ? 0x80 : 0;  // it shows when it is called
        RChanged(record);
        ASSERT_EQ(0, RCloseFile(file));
        app.topLevel = c.isApplication;
        VirtualInstrument* const vi = Load("a.vi");
        // It is reset before the check that may end the test, so that no later test runs as an
        // application.
        app.topLevel = false;
        ASSERT_TRUE(vi);
        EXPECT_EQ(c.comes, vi->GetFPHeap() != nullptr) << &c - cases;
        EXPECT_TRUE(DisposeInstrument(*vi));
    }
}

// At each step events are handled, as above.
TEST_F(LoadInstrumentThreadTest, AVIStaysWhileItsPanelComes) {
    // No other VI needs this one, so the purge at each step would take it away if the reading of
    // its panel or icon did not hold it.
    SaveVI<TellsItsNumber>(folder, "a.vi", 1, nullptr, 0, true);
    VirtualInstrument* const vi = Load("a.vi");
    ASSERT_TRUE(vi);
    const auto purge = [](void*, LoadStep, const LinkIdentity&, const PathRef&) {
        PurgeTestSet();
        return int32_t{kNothingStops};
    };
    ASSERT_TRUE(InstallProgressProc(purge, nullptr));
    const int32_t icon = GetVIIcon(*vi);  // with what describes the VI
    EXPECT_EQ(0, LoadPanelHeap(*vi));
    EXPECT_EQ(0, IRelease(icon));  // there is no display with which it would go
    // The procedure goes before the VI is looked for, so that no purge comes between.
    RemoveProgressProc();
    ASSERT_EQ(vi, FindVIByIdentity(Id("a.vi")));
    EXPECT_TRUE(vi->GetFPHeap());
}

// What needs the whole tree waits for it; who goes meanwhile is left out.
TEST_F(LoadInstrumentThreadTest, WorkWaitsForTheOutermostLoad) {
    // It is static because the functions of a local struct can't use the automatic variables
    // around it.
    static std::string log;
    log.clear();
    struct Note final : DeferredAction {
        explicit Note(char c) : letter(c) {}
        void Run() override {
            log += letter;
            if (letter == 'a') QueueDeferredAction(new Note('z'));
            if (letter == 'b') ThrowMgErr(5, "a test");
        }
        const char letter;
    };
    {
        const DeferralScope outer;
        // This one stays queued when the inner scope below ends; only the end of the outermost
        // scope runs the queue.
        EXPECT_EQ(0, QueueDeferredAction(new Note('a')));
        { const DeferralScope inner; }
        EXPECT_EQ(0, QueueDeferredAction(new Note('c')));
        // The flag puts it at the front, so it runs before 'a' and 'c'. It throws, and the others
        // have to run nonetheless.
        EXPECT_EQ(0, QueueDeferredAction(new Note('b'), true));
        EXPECT_EQ("", log);
    }
    // The 'z' that was queued by 'a' is not in it: what is queued while the queue runs waits for
    // the end of the next scope.
    EXPECT_EQ("bac", log);
    { const DeferralScope next; }
    EXPECT_EQ("bacz", log);

    Save("a.vi", 1);
    Save("b.vi", 1);
    EXPECT_FALSE(IsAnyLoadInProgress());
    // These are static so that the lambda below can use b without capturing it.
    static VirtualInstrument *a, *b;
    a = Load("a.vi"), b = Load("b.vi");
    log.clear();
    {
        RegisterLoadInProgress outer(nullptr);
        { const RegisterLoadInProgress inner(nullptr); }
        // The VI a is given twice and b in between, to show that the same VI is handled once.
        for (VirtualInstrument* vi : {a, b, a}) {
            outer.RegisterLoadedVI(vi);
            DeferInterfaceLoad(*vi->linkObj, [](LinkObj& interface, LoadState*) -> MgErr {
                // The work runs when the load counts as finished, so it may begin loads of its
                // own.
                EXPECT_FALSE(IsAnyLoadInProgress());
                log += interface.GetIdentity().GetName();
                CancelDeferredInterfaceLoad(*b->linkObj);  // as when it goes
                UnregisterLoadedVI(*b);
                ThrowMgErr(5, "a test");
            });
        }
        EXPECT_EQ("", log);
    }
    // One name: a ran once in spite of its two requests, b was cancelled by the work for a before
    // its turn, and the exception didn't get out of the destructor.
    EXPECT_EQ("a.vi", log);
}

// All VIs of a built image, one after the other.
class FilesInARow final : public LoadInstrumentSourceImpl {
public:
    FilesInARow(const TempFolder& folder, std::vector<LinkIdentity> vis) : m_vis(std::move(vis)) {
        for (const LinkIdentity& vi : m_vis) {
            PathRef path = P(folder / vi.GetName().c_str());
            // The files are opened here and stay open, so the test can rename one afterwards and
            // the source still reads it.
            EXPECT_EQ(0, ROpenFile(&path, 1, &m_files.emplace_back(), nullptr, nullptr));
        }
    }
    ~FilesInARow() override {
        // The current file has to be detached before it is closed, as m_res would otherwise still
        // refer to it.
        m_res.Detach();
        for (const uint32_t file : m_files) EXPECT_EQ(0, RCloseFile(file));
    }
    uint32_t GetVICount() override { return static_cast<uint32_t>(m_vis.size()); }
    void SetCurrentVI(uint32_t index) override {
        m_current = index;
        // One file at a time is attached, so the one before has to be detached first.
        m_res.Detach();
        EXPECT_EQ(0, m_res.Attach(m_files[index]));
    }
    const LinkIdentity* GetCurrentVIEntry(const LinkIdentity*) override { return &m_vis[m_current]; }

private:
    const std::vector<LinkIdentity> m_vis;
    std::vector<uint32_t> m_files;
    uint32_t m_current = 0;
};

TEST_F(LoadInstrumentThreadTest, ManyVIsOfASourceFindEachOther) {
    Save("a.vi", 1, "b.vi");
    Save("b.vi", 2, "c.vi");
    Save("c.vi", 3);
    Save("bad.vi", 4, nullptr, FourCC("LIvi"));
    Save("late.vi", 5, "a.vi");  // it fails when it has found the one that it calls
    uint32_t file = 0;
    UHandle links = nullptr;
    PathRef late = P(folder / "late.vi");
    ASSERT_EQ(0, ROpenFile(&late, 0, &file, nullptr, nullptr));
    // The record with the links is changed so that its count is one too high. Reading then fails
    // after the link to a.vi has been made, and this link has to be undone.
    ASSERT_EQ(0, RGet(file, FourCC("LIvi"), 0, &links));
    (*links)[9]++;  // one more reference than there is
    RChanged(links);
    ASSERT_EQ(0, RCloseFile(file));
    // One bad VI stands in the middle, so those after it must still be loaded, and the other at
    // the end, so that its error is the last.
    FilesInARow source(folder, {Id("a.vi"), Id("b.vi"), Id("bad.vi"), Id("c.vi"), Id("late.vi")});
    // The source has the file open already, but a search by path would not find it. So a.vi can
    // get b.vi only through the source.
    std::filesystem::rename(folder / "b.vi", folder / "elsewhere.vi");
    VirtualInstrument* a;
    MgErr err = -1;
    {
        // The state lives in a block of its own, because work may wait until the outermost load
        // ends. The checks come after that.
        LoadState load(Id("a.vi"), kLoadQuietly | kLoadSearchesNot | kLoadFromImage);
        a = BatchedLoadInstrument(&err, Id("a.vi"), source, load);
    }
    ASSERT_TRUE(a);
    // There is an error and a VI as well: the first is about others in the source. A missing LIvi
    // gives 15, so the 74 is that of late.vi.
    EXPECT_EQ(74, err) << "that of the last bad one";
    for (const char* bad : {"bad.vi", "late.vi"}) EXPECT_FALSE(FindVIByIdentity(Id(bad)));
    ASSERT_EQ(a, FindVIByIdentity(Id("a.vi")));
    VirtualInstrument* const b = FindVIByIdentity(Id("b.vi"));
    ASSERT_TRUE(b);
    EXPECT_EQ(0, a->Settings().callees.Find(b));
    EXPECT_EQ(0, b->Settings().callees.Find(FindVIByIdentity(Id("c.vi"))));
    RunUntilIdle(*a);
    EXPECT_EQ(1, gFound);
}

TEST_F(LoadInstrumentThreadTest, ClonesKeepTheirNumbers) {
    SavedMore runsInClones;
    runsInClones.isReentrant = true;
    SaveVI<TellsItsNumber>(folder, "top.vi", 1, "b.vi");
    SaveVI<TellsItsNumber>(folder, "b.vi", 1, "a.vi", 0, false, false, runsInClones);
    // Of the call in b.vi itself, and of that in its first clone.
    runsInClones.blocks = {{FourCC("CLNM"),
                            "CLNM\0\0\0\2\0\0\0\7\0\0\0\1\0\0\0\0\0\0\0\1\4b.vi"
                            "\0\0\0\5\0\0\0\1\0\0\0\1\0\0\0\1\4b.vi"s}};
    SaveVI<TellsItsNumber>(folder, "a.vi", 1, nullptr, 0, false, false, runsInClones);
    SaveVI<TellsItsNumber>(folder, "new.vi", 1, "a.vi");
    const auto calleeOf = [](DataSpace* caller) { return *reinterpret_cast<DataSpace**>(caller->Value(kCallee)); };
    const auto numberOf = [&](DataSpace* caller) { return calleeOf(caller)->Header()->vi->GetCloneNumber(); };
    const VirtualInstrument *const other = Load("new.vi"), *const top = Load("top.vi");
    ASSERT_TRUE(other && top);
    // Since b.vi runs in clones, top.vi has the data space of a clone. The master has a call of
    // its own to a.vi, which explains the two numbers below.
    DataSpace* const b = calleeOf(top->Execution().DataBlock());
    // The list says nothing of new.vi, so its clone gets the first number. It is loaded first, and
    // must not disturb those that are reserved.
    EXPECT_EQ(1u, numberOf(other->Execution().DataBlock()));
    EXPECT_EQ(7u, numberOf(b->Master()));
    EXPECT_EQ(5u, numberOf(b));
    Save("c.vi", 1);
    // The list promises one entry and ends there.
    Add(folder / "c.vi", FourCC("CLNM"), 0, "CLNM\0\0\0\1"s);
    Load("c.vi", 74);
}

TEST_F(LoadInstrumentThreadTest, AFileSaysHowItsVIIsCalled) {
    SaveVI<TellsItsNumber>(folder, "a.vi", 1, nullptr, 0, true);
    PathRef path = P(folder / "a.vi");
    const TDImpPtr pane = GetVIConPaneTDRFromFile(*context, &path);
    ASSERT_TRUE(pane);
    EXPECT_EQ(2u, pane.NumElts());
    EXPECT_FALSE(FindVIByIdentity(Id("a.vi"))) << "nothing is loaded";
    VirtualInstrument* const vi = Load("a.vi");
    ASSERT_TRUE(vi);
    // With the VI in memory the very same type comes back, not just an equal one.
    EXPECT_EQ(pane.Get(), GetVIConPaneTDRFromFile(*context, &path).Get());
    PathRef none = P(folder / "none.vi");
    EXPECT_FALSE(GetVIConPaneTDRFromFile(*context, &none));

    // As callers see it, where that differs.
    Add(folder / "a.vi", FourCC("CPC2"), 0, "\0\1"s);
    // The VI has to go, or its type in memory would answer in place of the changed file.
    EXPECT_TRUE(DisposeInstrument(*vi));
    // The last argument asks for the type as callers see it. The new resource names type 1, which
    // is no function, while the usual pane is still the function type.
    const TDImpPtr usual = GetVIConPaneTDRFromFile(*context, &path),
                   seen = GetVIConPaneTDRFromFile(*context, &path, true);
    EXPECT_TRUE(usual.IsFunction());
    EXPECT_TRUE(seen && !seen.IsFunction());
}

TEST_F(LoadInstrumentThreadTest, VIsLieInArchives) {
    Save("a.vi", 42, "b.vi");
    Save("b.vi", 2);
    const std::string archived = folder / "pack.vpk";
    PathRef path = P(archived);
    ASSERT_EQ(0, CreateArchive(&path, false));
    uint32_t archive = 0;
    ASSERT_EQ(0, OpenArchive(&path, &archive, kOpenArchiveToWrite));
    for (const char* name : {"a.vi", "b.vi"}) {
        std::ifstream in(folder / name, std::ios::binary);
        const std::string bytes((std::istreambuf_iterator<char>(in)), {});
        int32_t id = 0;
        EXPECT_EQ(0, ArchiveAddMemoryFile(archive, HandleOf(bytes), 5, 4, ShortText(name), FourCC("QXIN"), 0x22308000,
                                          &id, 0, 0));
        // The files outside are removed, so what is loaded below can come from the archive alone.
        std::filesystem::remove(folder / name);
    }
    EXPECT_EQ(0, CloseArchive(archive, 0));
    MgErr err = -1;
    const auto id = [&](const char* name) { return LinkId(name, *context, (archived + "/" + name).c_str()); };
    // The callee is loaded first and on its own. Then a.vi must link to this one and not bring
    // another.
    VirtualInstrument* const b = LoadVIByIdentity(id("b.vi"), kLoadQuietly | kLoadSearchesNot, &err);
    EXPECT_EQ(0, err);
    VirtualInstrument* const a = LoadVIByIdentity(id("a.vi"), kLoadQuietly | kLoadSearchesNot, &err);
    EXPECT_EQ(0, err);
    ASSERT_TRUE(a && b);
    EXPECT_EQ(0, a->Settings().callees.Find(b));
    EXPECT_EQ(0, LoadPanelHeap(*a));
    RunUntilIdle(*a);
    EXPECT_EQ(42, gFound);
}

TEST_F(LoadInstrumentThreadTest, InstancesLieInTheFilesOfTheirOwners) {
    Save("owner.vi", 1);
    Save("saved.vi", 7);
    std::ifstream in(folder / "saved.vi", std::ios::binary);
    const std::string bytes((std::istreambuf_iterator<char>(in)), {});
    uint32_t file = 0;
    PathRef path = P(folder / "owner.vi");
    ASSERT_EQ(0, ROpenFile(&path, 0, &file, nullptr, nullptr));
    // The list has the count 2 and then a field of 256 bytes for each name, with a length byte
    // before it. So "None" begins at 4 and "One" at 260, and resize fills the rest with zeros.
    std::string list("\0\0\0\2\4None", 9);
    list.resize(4 + 256);
    list += "\3One";
    list.resize(4 + 2 * 256);
    EXPECT_EQ(0, RAdd(HandleOf(list), file, FourCC("VINS"), 0, nullptr));
    // The number of the resource is the place in the list, beginning with 1: "One" is the second
    // name, so it has 2. "None" is in the list, but no VI is there for it, and "Other" isn't even
    // in the list; both give the same error.
    EXPECT_EQ(0, RAdd(HandleOf(bytes), file, FourCC("VINS"), 2, nullptr));
    EXPECT_EQ(0, RCloseFile(file));
    // The list goes with the code, which may be compressed.
    const std::string owned = folder / "owner.vi";
    Add(owned, FourCC("CGRS"), 0, Packed(TakeOut(owned, {"VCDD", "TM8D", "DFDD", "VINS"})));
    const auto id = [&](const char* name) {
        return LinkId((std::string("owner.vi:Instance:") + name).c_str(), *context,
                      (folder / "owner.vi/" + name).c_str());
    };
    MgErr err = -1;
    for (const char* missing : {"None", "Other"}) {
        EXPECT_FALSE(LoadVIByIdentity(id(missing), kLoadQuietly | kLoadSearchesNot, &err));
        EXPECT_EQ(kErrNotFound, err) << missing;
    }
    VirtualInstrument* const one = LoadVIByIdentity(id("One"), kLoadQuietly | kLoadSearchesNot, &err);
    ASSERT_TRUE(one) << err;
    RunUntilIdle(*one);
    // 7 is the number of saved.vi, whose bytes were put into the owner, and not the 1 of the
    // owner.
    EXPECT_EQ(7, gFound);
    EXPECT_EQ(0, LoadPanelHeap(*one));

    SavedLinks links(1);
    links.AddBasic("IVOV", "any.vi", 0);
    EXPECT_EQ(0, links.Read(*one->linkObj));
    VirtualInstrument* const owner = Load("owner.vi");
    ASSERT_TRUE(owner);
    EXPECT_EQ(0, ChangeVINameFromString(*owner, "renamed.vi", nullptr));
    // The name of an instance contains that of its owner, so it has to follow when the owner gets
    // another.
    EXPECT_EQ("renamed.vi:Instance:One", GetVIDisplayName(one));
}

TEST_F(LoadInstrumentThreadTest, VIsComeFromMemory) {
    Save("a.vi", 42);
    std::ifstream in(folder / "a.vi", std::ios::binary);
    const std::string bytes((std::istreambuf_iterator<char>(in)), {});
    MgErr err = -1;
    // An image begins with the length of what follows. A length of 0, or one byte more than there
    // is, is refused before anything is read as a VI.
    for (const uint32_t count : {0u, static_cast<uint32_t>(bytes.size() + 1)}) {
        const AutoDSHandle<> image(HandleOf(Raw(count) + bytes));
        EXPECT_FALSE(ExtractAndLoadVIFromHandle(&err, Id("b.vi"), image.Get(), kLoadQuietly));
        EXPECT_EQ(1, err);
    }
    VirtualInstrument* vi;
    {
        const AutoDSHandle<> image(HandleOf(Raw(static_cast<uint32_t>(bytes.size())) + bytes));
        vi = ExtractAndLoadVIFromHandle(&err, Id("b.vi"), image.Get(), kLoadQuietly);
        EXPECT_EQ(0, err);
        ASSERT_TRUE(vi);
        // The VI is in memory by now, so it is returned without a look at the image, which is null
        // here.
        EXPECT_EQ(vi, ExtractAndLoadVIFromHandle(&err, Id("b.vi"), nullptr, kLoadQuietly));
    }
    // The image was disposed of at the end of the block. So the panel must have come with the
    // load, and neither it nor the run may still need the image.
    EXPECT_TRUE(vi->GetFPHeap());
    RunUntilIdle(*vi);
    EXPECT_EQ(42, gFound);
}

TEST_F(LoadInstrumentThreadTest, ArchivesSayWhatCallersSee) {
    SaveVI<TellsItsNumber>(folder, "a.vi", 1, nullptr, 0, true);
    PathRef archive = P(folder / "a.vpk"), vi = P(folder / "a.vi"), inside = P(folder / "a.vpk/a.vi"),
            renamed = P(folder / "a.vpk/b.vi");
    EXPECT_EQ(0, SaveFileIntoArchive(&inside, &vi, 0, nullptr));
    // What the archive keeps about a VI, such as its references, has to be found under the new
    // name afterwards.
    EXPECT_EQ(0, MoveOrCopyArchiveEntry(&inside, &renamed, true, nullptr));
    uint32_t file = 0;
    ASSERT_EQ(0, OpenArchive(&archive, &file, kOpenArchiveToRead));
    PersistTDData alone(kRunningVersion);
    TDImpPtr pane;
    EXPECT_EQ(0, UnFlattenOneTypeFromResource(alone, 1, file, FourCC("CONP"), &pane));
    EXPECT_EQ(2u, pane.NumElts());
    UHandle contents = nullptr;
    EXPECT_EQ(0, RGetNamed(file, FourCC("UCRF"), ShortText("b.vi"), &contents));
    EXPECT_EQ(0, CloseArchive(file, 0));
}

// A fixture of its own gives this test a name by which it can be run, or left out, apart from the
// others.
struct DamagedVIFuzzThreadTest : LoadInstrumentThreadTest {};

// A VI whose file somebody has changed is refused, or loads, shows its panel, runs and goes.
TEST_F(DamagedVIFuzzThreadTest, ItDoesNoHarm) {
    SaveVI<TellsItsNumber>(folder, "callee.vi", 2, nullptr, 0, true);
    SaveVI<TellsItsNumber>(folder, "a.vi", 1, "callee.vi", 0, true);
    struct Part {
        uint32_t type;
        std::string bytes;
        bool isPacked;
    };
    std::vector<Part> parts;
    {
        OpenResFile file(folder.Read("a.vi"), OpenResFile::kReadOnly);
        // The code has to stay the last of these, since the choice of the damaged part below
        // leaves out the last one.
        constexpr char kTypes[][5] = {"QXSR", "TM8D", "CONP", "DFDD", "LIvi", "LIds", "VCTP", "DTHP", "FPHb", "VCDD"};
        for (const auto& type : kTypes) {
            const bool isPacked = FourCC(type) == FourCC("VCTP") || FourCC(type) == FourCC("FPHb");
            std::string bytes = file.Get(type, 0);
            // Packed parts are unpacked here and packed again after the damage. Otherwise most
            // changes would be refused when they are unpacked and never reach the code that reads
            // the content.
            if (isPacked) {
                AutoDSHandle<> packed(HandleOf(bytes)), unpacked;
                ASSERT_EQ(0, ZUncompressHandle(packed.Get(), unpacked.Var()));
                bytes = BytesOf(unpacked.Get());
            }
            parts.push_back({FourCC(type), bytes, isPacked});
        }
    }
    // The unchanged VI has to load, or the refusals below would say nothing.
    ASSERT_TRUE(Load("a.vi"));
    CleanUpTestSet(*context);
    int32_t loaded = 0, ran = 0;
    const uint32_t runs = Fuzz(400, [&](FuzzRandom& random) {
        const size_t damaged = random() % (parts.size() - 1);  // machine code may do anything
        PathRef path = P(folder / "b.vi");
        uint32_t file = 0;
        std::filesystem::remove(folder / "b.vi");
        ASSERT_EQ(0, RCreateFile(&path, 1, FourCC("QRNX"), FourCC("QXIN"), 0600));
        ASSERT_EQ(0, ROpenFile(&path, 0, &file, nullptr, nullptr));
        for (size_t i = 0; i < parts.size(); i++) {
            const std::string bytes = i == damaged ? Damaged(parts[i].bytes, random) : parts[i].bytes;
            EXPECT_EQ(0, RAdd(HandleOf(parts[i].isPacked ? Packed(bytes) : bytes), file, parts[i].type, 0, nullptr));
        }
        if (random() % 4 == 0) {  // what only some VIs have
            constexpr char kMore[][5] = {"VITS", "CLNM", "GCPR", "FPSE", "GTMI", "PRT ", "FTAB", "HLPX",
                                         "LIBN", "vers", "RTSG", "FPTD", "CPC2", "CLIv", "CLId", "FPHT"};
            std::string bytes(random() % 64, '\0');
            // About a third of the bytes get a value, most of them below 8, so that they often
            // look like small counts, numbers and lengths and get further than pure noise would.
            for (char& byte : bytes)
                if (random() % 3 == 0) byte = static_cast<char>(random() % 8 ? random() % 8 : random());
            EXPECT_EQ(0, RAdd(HandleOf(bytes), file, FourCC(kMore[random() % std::size(kMore)]), 0, nullptr));
        }
        ASSERT_EQ(0, RCloseFile(file));
        // Sometimes the parts for data go into a compressed group, as some files have them. The
        // file has to be closed by now, since both helpers open it again by its path.
        if (random() % 4 == 0) {
            const std::string group = TakeOut(folder / "b.vi", {"TM8D", "DFDD"});
            Add(folder / "b.vi", FourCC("CGRS"), 0, Packed(random() % 2 ? Damaged(group, random) : group));
        }
        MgErr err;
        VirtualInstrument* const vi =
            LoadVIByIdentity(Id("b.vi"), kLoadQuietly | kLoadSearchesNot | kLoadOpensPanel, &err);
        // A load gives an error or a VI, and never both or neither.
        EXPECT_EQ(!err, vi != nullptr);
        if (vi) {
            loaded++;
            if (!vi->Execution().Go()) {
                ran++;
                // Each round posts an event that ends the main loop and then runs the loop, which
                // handles what has come before it. So the time is checked again and again, and a
                // program that hangs fails here after 20 seconds.
                for (const uint32_t start = MilliSecs(); vi->GetExecState() != kVIIsIdle;) {
                    ASSERT_GT(20000u, MilliSecs() - start) << "it does not end";
                    PostUserProcEvent([](uint64_t, uint64_t, uint64_t, uint64_t) { QuitMainLoop(1); }, 0, 0, 0, 0);
                    RunMainLoop();
                }
            }
        }
        // The next round uses the same name and would otherwise get this VI from memory.
        CleanUpTestSet(*context);
    });
    // If nearly all files were refused at once, the test would pass without having tried much. For
    // 400 runs, more than 50 VIs must load and more than 25 run.
    EXPECT_GT(loaded, int32_t(runs / 8)) << "most changes are harmless";
    EXPECT_GT(ran, int32_t(runs / 16));
}

}  // namespace
