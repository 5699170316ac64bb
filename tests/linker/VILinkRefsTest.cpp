/*
 * Checks how references to VIs, data spaces, files, symbols and external functions are read, bound
 * to their refees, and turned into whether their holder can run. Tests write records with
 * SavedLinks and read them into a LinkedVI, or make a reference and call Load. When a refee comes
 * or goes, the references that name it are bound or unbound, and the holder's state moves between
 * kVIIsIdle and 0. The tests of CloneLinksThreadTest follow the data spaces in the code on into
 * the clones that callers get. The last test feeds damaged records to the reader.
 */
#include "linker/VILinkRefs.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <algorithm>
#include <cstring>
#include <deque>
#include <filesystem>
#include <vector>

#include "AppTexts.h"
#include "Fuzz.h"
#include "TempFolder.h"
#include "Texts.h"
#include "execsys/CallerPriority.h"
#include "execsys/CodeProcs.h"
#include "execsys/LoadedVI.h"
#include "execsys/Programs.h"
#include "execsys/Reentrancy.h"
#include "execsys/Reservations.h"
#include "extcode/LibraryNames.h"
#include "linker/DSLinkRefs.h"
#include "linker/ExplainVI.h"
#include "linker/ExtFuncLinks.h"
#include "linker/FileRefs.h"
#include "linker/LinkIds.h"
#include "linker/LinkInfo.h"
#include "linker/LoadState.h"
#include "linker/SavedLinks.h"
#include "linker/SymbolRefs.h"
#include "linker/VILinkObj.h"
#include "mgcore/DataBuffers.h"
#include "mgcore/MemoryManager.h"
#include "qxrt/Files.h"
#include "tdcore/QXData.h"
#include "tdcore/QxVariant.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/Values.h"
#include "vi/BadVI.h"
#include "vi/VIHierarchy.h"

namespace {

// A VI with its link objects, as after loading.
struct LinkedVI {
    // The VI is set idle by hand, since nothing has loaded it, so a state of 0 later on comes from
    // its references. Making the two link objects also binds references that already wait for this
    // name.
    explicit LinkedVI(const char* name, std::vector<Terminal> terminals = {}, VIFlags flags = {},
                      std::vector<LoadedVI*> callees = {})
        : program(nullptr, std::move(terminals), std::move(callees), flags, name) {
        program.vi.Execution().SetDataBlock(program.space.get());
        program.vi.SetExecState(kVIIsIdle);
        MgErr err;
        data = CreateDSLinkObj(&err, *program.space, program.vi.Identity(), nullptr);
        EXPECT_EQ(0, err);
        object = CreateVILinkObj(&err, program.vi, kVILink, program.vi.Identity(), nullptr);
        EXPECT_EQ(0, err);
    }
    // The link objects go while the program still exists, so references to it are unbound before
    // its memory is freed. Tests put a LinkedVI in an inner block to see a refee leave.
    ~LinkedVI() { RemoveLinkObjsOf(program.vi); }
    VirtualInstrument* operator->() { return &program.vi; }

    LoadedVI program;
    DSLinkObj* data;
    VILinkObj* object;
};

// Differs from the empty pane that a LinkedVI has by default, for tests where a call doesn't fit.
const std::vector<Terminal> kOneNumber = {{GetInt32TDR(), false}};

TEST(VILinkRefsTest, ACallerRunsOnlyWithWhatItWasCompiledFor) {
    const StartTypes types;
    LinkedVI caller("L:caller.vi");
    SavedLinks links(1);
    // The other VI lives just for this statement and lends its pane type, which the record keeps
    // as the one the caller was compiled for. The name is written as callee.vi with 2 levels, and
    // read for a holder in L it becomes L:callee.vi.
    links.Add("VIVI", "callee.vi", 2, LinkedVI("other.vi", kOneNumber)->Settings().conPaneType).writer.WriteUInt8(0);
    ASSERT_EQ(0, links.Read(*caller.object));
    ASSERT_EQ(1u, caller.object->GetHeldLinkRefs().size());
    LinkRef* call = caller.object->GetHeldLinkRefs()[0];
    EXPECT_EQ("L:callee.vi", call->GetIdentity().GetDisplayString());
    EXPECT_EQ(0u, caller->GetExecState());
    EXPECT_TRUE(IsVIBad(caller.program.vi, kOwnBadReasons));
    {
        LinkedVI callee("L:callee.vi", kOneNumber);
        EXPECT_EQ(callee.object, call->GetRefee());
        EXPECT_EQ(0, caller->Settings().callees.Find(&callee.program.vi));
        EXPECT_EQ(0, callee->Settings().callers.Find(&caller.program.vi));
        EXPECT_EQ(kVIIsIdle, caller->GetExecState());

        // TestBroken has to follow the change of the flag. It takes the news to the caller, which
        // gets viUsesBadVI and state 0, and is idle again once the error is gone.
        callee->flags |= viHasErrors;
        callee.object->TestBroken();
        EXPECT_TRUE(bool(caller->flags & viUsesBadVI));
        EXPECT_EQ(0u, caller->GetExecState());
        callee->flags &= ~viHasErrors;
        callee.object->TestBroken();
        EXPECT_EQ(kVIIsIdle, caller->GetExecState());
    }
    EXPECT_TRUE(caller->Settings().callees.All().empty());
    // The name fits, so the reference binds, but this VI has an empty pane where the caller was
    // compiled for one number. Being bound is therefore not enough to run.
    LinkedVI changed("L:callee.vi");
    EXPECT_EQ(changed.object, call->GetRefee());
    EXPECT_EQ(0u, caller->GetExecState());
}

// The reference is made with the empty pane of refer, while named has one number. That matters
// only with kIsCalled: without it refer stays idle. Neither kind makes named a callee in the VI's
// settings.
TEST(VILinkRefsTest, AVIThatIsOnlyNamedMayHaveAnyPane) {
    for (const uint32_t flags : {uint32_t{0}, uint32_t{VIToStaticVILinkRef::kIsCalled}}) {
        LinkedVI refer("refer.vi"), named("named.vi", kOneNumber);
        (new VIToStaticVILinkRef(named->Identity(), *refer.object, refer->Settings().conPaneType, flags))
            ->Load(nullptr);
        EXPECT_EQ(flags ? 0u : uint32_t{kVIIsIdle}, refer->GetExecState());
        EXPECT_TRUE(refer->Settings().callees.All().empty());
        LinkedVI other("other.vi");
        auto* const ref =
            new VIToStaticVILinkRef(LinkId("L:named.vi", 0), *other.object, named->Settings().conPaneType, 0);
        // Patch takes an object whose name, named.vi, differs from the L:named.vi that the
        // reference was made with.
        EXPECT_EQ(0, ref->Patch(named.object));  // it has left its library
        EXPECT_EQ(kVIIsIdle, other->GetExecState());
    }
}

// The called VI is first missing, then there with another pane, then has errors. A strong
// reference keeps refer at state 0 through the three, a weak one leaves it idle and gives no
// explanation.
TEST(VILinkRefsTest, AProgramRunsWithoutWhatItMayLack) {
    const AppTexts texts;
    for (const bool isWeak : {false, true}) {
        const uint32_t state = isWeak ? uint32_t{kVIIsIdle} : 0;
        LinkedVI refer("refer.vi", {}, viLoadedToRun);
        const uint32_t flags = VIToStaticVILinkRef::kIsCalled | (isWeak ? uint32_t{VIToStaticVILinkRef::kIsWeak} : 0);
        (new VIToStaticVILinkRef(LinkId("named.vi", 0), *refer.object, refer->Settings().conPaneType, flags))
            ->Load(nullptr);
        EXPECT_EQ(state, refer->GetExecState());
        EXPECT_EQ(isWeak ? "" : "The VI named.vi, which refer.vi calls, is missing.",
                  ExplainWhyVINotRunnable(refer.program.vi));
        LinkedVI named("named.vi", kOneNumber);
        EXPECT_EQ(state, refer->GetExecState());
        named->flags |= viHasErrors;
        named.object->TestBroken();
        EXPECT_EQ(state, refer->GetExecState());
    }
}

// The caller is a subroutine in both rounds. With an ordinary callee its state is 0, with a
// subroutine it is idle.
TEST(VILinkRefsTest, SubroutinesCallOnlySubroutines) {
    for (const VIFlags flags : {VIFlags(), viSubroutine}) {
        LinkedVI caller("caller.vi", {}, viSubroutine), callee("callee.vi", {}, flags);
        (new VIToVILinkRef(callee->Identity(), *caller.object, FourCC("VIVI"), callee->Settings().conPaneType))
            ->Load(nullptr);
        EXPECT_EQ(flags ? uint32_t{kVIIsIdle} : 0, caller->GetExecState());
    }
}

// Who calls a VI through a reference of its own can't run while that VI runs by itself.
TEST(VILinkRefsTest, AVIThatRunsBreaksThoseThatNameItForCalls) {
    for (const uint32_t flags : {uint32_t{0}, uint32_t{VIToStaticVILinkRef::kIsCalled}}) {
        LinkedVI refer("refer.vi"), named("named.vi");
        (new VIToStaticVILinkRef(named->Identity(), *refer.object, named->Settings().conPaneType, flags))
            ->Load(nullptr);
        ASSERT_EQ(kVIIsIdle, refer->GetExecState());
        named->Execution().SetVIRunning();
        // The callers hear of the change through this call, so it follows both SetVIRunning, with
        // true, and SetVIIdle, with false.
        UpdateCallersReservability(named.program.vi, true);
        EXPECT_EQ(flags ? 0u : uint32_t{kVIIsIdle}, refer->GetExecState());
        // Clearing the mark doesn't help while the named VI still runs: for a reference that
        // calls, it must be set again afterwards.
        ClearSubVINotReservable(refer.program.vi);
        EXPECT_EQ(flags != 0, refer->Execution().IsSubVINotReservable());
        named->Execution().SetVIIdle();
        UpdateCallersReservability(named.program.vi, false);
        EXPECT_EQ(kVIIsIdle, refer->GetExecState());
    }
}

// Here the named VI runs before the reference is loaded, and nobody calls
// UpdateCallersReservability until it is idle. Load itself must therefore find out that the callee
// runs, for static references and for plain calls.
TEST(VILinkRefsTest, ACallerOfAVIThatRunsIsBrokenFromItsLoadingOn) {
    for (const bool isStatic : {false, true}) {
        LinkedVI refer("refer.vi"), named("named.vi");
        named->Execution().SetVIRunning();
        const TDImpPtr& pane = named->Settings().conPaneType;
        LinkRef* const ref = isStatic ? static_cast<LinkRef*>(new VIToStaticVILinkRef(
                                            named->Identity(), *refer.object, pane, VIToStaticVILinkRef::kIsCalled))
                                      : new VIToVILinkRef(named->Identity(), *refer.object, FourCC("VIVI"), pane);
        ref->Load(nullptr);
        EXPECT_EQ(0u, refer->GetExecState()) << isStatic;
        named->Execution().SetVIIdle();
        UpdateCallersReservability(named.program.vi, false);
        EXPECT_EQ(kVIIsIdle, refer->GetExecState()) << isStatic;
    }
}

// Its calls have clones of their own.
TEST(VILinkRefsTest, AReentrantVIThatShowsItsRecordsHoldsNobodyBack) {
    for (const bool isStatic : {false, true}) {
        LinkedVI refer("refer.vi"), named("named.vi", {}, viReentrant);
        // The VI shows logged data before the reference is loaded, so Load already meets that
        // state and must leave refer idle because named is reentrant.
        named->SetInstrState(named->GetInstrState() | viShowsLoggedData);
        const TDImpPtr& pane = named->Settings().conPaneType;
        LinkRef* const ref = isStatic ? static_cast<LinkRef*>(new VIToStaticVILinkRef(
                                            named->Identity(), *refer.object, pane, VIToStaticVILinkRef::kIsCalled))
                                      : new VIToVILinkRef(named->Identity(), *refer.object, FourCC("VIVI"), pane);
        ref->Load(nullptr);
        EXPECT_EQ(kVIIsIdle, refer->GetExecState()) << isStatic;
    }
}

// Two VIs call each other. The state in the table is that of b once its call has closed the
// circle. It is idle only if both VIs take their clones from a pool; with one such VI, or with
// viHasClones alone, a call could still come back to an instance that waits for it.
TEST(VILinkRefsTest, ACallThatWaitsForItselfIsRefused) {
    constexpr VIFlags kShared = viCallsRunInClones | viUsesClonePool;
    const struct {
        VIFlags a, b;
        uint32_t state;
    } cases[] = {{{}, {}, 0}, {viHasClones, {}, 0}, {kShared, {}, 0}, {{}, kShared, 0}, {kShared, kShared, kVIIsIdle}};
    for (const auto& c : cases) {
        LinkedVI a("a.vi", {}, c.a), b("b.vi", {}, c.b);
        const auto call = [](LinkedVI& from, LinkedVI& to) {
            (new VIToVILinkRef(to->Identity(), *from.object, FourCC("VIVI"), to->Settings().conPaneType))
                ->Load(nullptr);
        };
        call(a, b);
        // One call alone makes no circle, so a is still idle here whatever its flags are.
        EXPECT_EQ(kVIIsIdle, a->GetExecState());
        call(b, a);
        EXPECT_EQ(c.state, b->GetExecState()) << c.a.GetBits() << " " << c.b.GetBits();
        // The circle is found in each case, also where it is allowed, so its being there doesn't
        // tell whether the VIs may run.
        EXPECT_EQ(2u, FindRecursiveCycle(a.program.vi).size());
    }
}

TEST(VILinkRefsTest, CodeFindsTheDataSpacesOfWhatItCalls) {
    LoadedVI unlinked(nullptr);
    LinkedVI caller("caller.vi", {}, {}, {&unlinked, &unlinked});
    const SubVICalls calls = SubVICallsOf(caller.program.Get());
    // References keep places as distances in bytes from the head of the data space.
    const auto offsetOf = [&](const void* place) {
        return static_cast<int32_t>(static_cast<const uint8_t*>(place) -
                                    reinterpret_cast<const uint8_t*>(caller.program.Get()));
    };
    // The two calls were set up with the unlinked program as their callee. They are emptied so
    // that what is found there later comes from the reference.
    calls.first[0].dataSpace = calls.first[1].dataSpace = nullptr;
    const std::vector<int32_t> both = {offsetOf(&calls.first[0]), offsetOf(&calls.first[1])};

    SavedLinks links(3);
    // Three records with one place each name the same callee. They are merged, so the holder ends
    // up with a single reference that has three places.
    for (const int32_t offset : {both[0], both[1], 400}) {  // the last one lies in the head of the data space
        links.Add("DSDS", "callee.vi", 0, TDImpPtr());
        for (const int32_t value : {1, offset, 0}) links.writer.WriteInt32(value);
    }
    ASSERT_EQ(0, links.Read(*caller.data));
    ASSERT_EQ(1u, caller.data->GetHeldLinkRefs().size());
    auto* ref = static_cast<DataSpaceLinkRef*>(caller.data->GetHeldLinkRefs()[0]);
    {
        LinkedVI callee("callee.vi");
        EXPECT_EQ(callee.program.space.get(), calls.first[0].dataSpace);
        EXPECT_EQ(callee.program.space.get(), calls.first[1].dataSpace);
        // RemoveOffset empties the place at once and returns false as long as others are left. It
        // returns true for the last one, 400, and then the holder has no reference any more, so
        // ref must not be used after that.
        EXPECT_FALSE(ref->RemoveOffset(both[0]));
        EXPECT_EQ(nullptr, calls.first[0].dataSpace);
    }
    // The callee has gone with its block, which has to empty the place that was still bound.
    EXPECT_EQ(nullptr, calls.first[1].dataSpace);
    EXPECT_FALSE(ref->RemoveOffset(both[1]));
    EXPECT_TRUE(ref->RemoveOffset(400));
    EXPECT_TRUE(caller.data->GetHeldLinkRefs().empty());
}

// Programs get their calls with none as a placeholder, and LinkCall then ties such a call to a
// callee by name. After Init and CreateClones the data space in the call shows whether the caller
// uses the callee's own or a clone.
class CloneLinksThreadTest : public ExecSystemThreadTest {
protected:
    CloneLinksThreadTest() { Start(); }
    // A call in the caller's code. cloneOffsets: as files have them.
    static void LinkCall(LinkedVI& caller, const char* callee, bool keepsClone = false, int number = 0) {
        // A call needs two references: the DSDS one puts the callee's data space into the code,
        // and the VIVI one links the two VIs. The place is emptied first, so it stays null while
        // the callee isn't there.
        SubVICall& call = SubVICallsOf(caller.program.Get()).first[number];
        call.dataSpace = nullptr;
        const auto offset =
            static_cast<int32_t>(reinterpret_cast<uint8_t*>(&call) - reinterpret_cast<uint8_t*>(caller.program.Get()));
        SavedLinks calls(1);
        calls.Add("DSDS", callee, 0, TDImpPtr());
        // The words are the number of places, the place, and how many of the places keep a clone.
        // If that is 1, the same place follows once more.
        for (const int32_t value : {1, offset, keepsClone ? 1 : 0}) calls.writer.WriteInt32(value);
        if (keepsClone) calls.writer.WriteInt32(offset);
        EXPECT_EQ(0, calls.Read(*caller.data));
        (new VIToVILinkRef(LinkId(callee, 0), *caller.object, FourCC("VIVI"), caller->Settings().conPaneType))
            ->Load(nullptr);
    }
    static DataSpace* CalleeOf(DSHeader* caller) { return SubVICallsOf(caller).first->dataSpace; }
    LoadedVI none{nullptr};
};

TEST_F(CloneLinksThreadTest, SomeCallsKeepACloneThoughOthersShareThem) {
    constexpr VIFlags kShared = viCallsRunInClones | viUsesClonePool;
    // A callee without clones gives none, and one with viCallsRunInClones alone gives the caller a
    // clone. With a pool the caller gets its own only if the call keeps one or the caller has
    // priority 4. The last case has both, but a callee that calls itself gives none.
    const struct {
        VIFlags callee;
        uint16_t priority;
        bool keepsClone, callsItself, hasClone;
    } cases[] = {{{}, 4, true, false, false},       {viCallsRunInClones, 1, false, false, true},
                 {kShared, 1, false, false, false}, {kShared, 1, true, false, true},
                 {kShared, 4, false, false, true},  {kShared, 4, true, true, false}};
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        LinkedVI callee("callee.vi", {}, c.callee, {&none}), caller("caller.vi", {}, {}, {&none});
        LinkCall(callee, c.callsItself ? "callee.vi" : "none.vi");
        LinkCall(caller, "callee.vi", c.keepsClone);
        // The priority is set before Init and CreateClones, since it helps to decide whether the
        // call gets a clone.
        caller->Settings().priority = c.priority;
        callee.program.Init();
        caller.program.Init();
        // Before CreateClones the call leads to the callee's own data space, so a clone found
        // afterwards was made by that step.
        ASSERT_EQ(callee.program.space.get(), CalleeOf(caller.program.Get()));
        ASSERT_EQ(0, caller->Program()->CreateClones());
        EXPECT_EQ(c.hasClone, CalleeOf(caller.program.Get())->IsClone());
        LinkedVI other("other.vi", {}, {}, {&none});
        LinkCall(other, "callee.vi", c.keepsClone);
        other.program.Init();
        ASSERT_EQ(0, other->Program()->CreateClones());
        callee->Execution().UpdatePriority();
        EXPECT_EQ(c.priority, CalleeOf(caller.program.Get())->Header()->priority);
        const DataSpace* const others = CalleeOf(other.program.Get());
        // The other caller has no urgent priority. If it has a clone, that stays at 1. If not, it
        // uses the callee's own data space, which has c.priority: in the first case that is 4.
        EXPECT_EQ(others->IsClone() ? 1 : c.priority, others->Header()->priority);
        other->Program()->DisposeClones();
        caller->Program()->DisposeClones();
    }
}

// Their code calls libraries, and names VIs.
TEST_F(CloneLinksThreadTest, ClonesFindWhatTheirMasterRefersTo) {
    // It is static because inflate becomes a plain function pointer and so can't capture anything.
    static int32_t node;  // its place in the memory of each instance, with that of its state behind it
    // The state of the external function lies right behind the node, and the pointer to the named
    // VI's data space right behind that state.
    constexpr int32_t kState = sizeof(ExtFuncNode), kNamed = kState + int32_t{sizeof(ExtFuncState)};
    const auto at = [](DSHeader* program, int32_t offset) {
        return *reinterpret_cast<void**>(reinterpret_cast<uint8_t*>(program) + node + offset);
    };
    // Writes into the first bytes of the node where its state lies, as a distance from the head.
    // It has to be done for each instance, since each has a node in its own memory.
    MgErr (*const inflate)(DataSpace*) = [](DataSpace* space) {  // as compiled code does
        const int32_t state = node + kState;
        std::memcpy(reinterpret_cast<uint8_t*>(space->Header()) + node, &state, sizeof state);
        return MgErr{kErrNone};
    };
    LinkedVI named("named.vi"), callee("callee.vi", {}, viCallsRunInClones, {&none, &none, &none}),
        caller("caller.vi", {}, {}, {&none});
    DSHeader* const master = callee.program.Get();
    node = static_cast<int32_t>(reinterpret_cast<uint8_t*>(&LoadedVI::NodeOf(master, 0)) -
                                reinterpret_cast<uint8_t*>(master));
    callee.program.code->operations[kInflate] = reinterpret_cast<void*>(inflate);
    // The operation was put in after the program was made, so the master's node is filled by hand.
    inflate(callee.program.space.get());
    QualifiedName function;
    EXPECT_EQ(0, function.Insert(MakeExtFuncName("libc.so.6", "getpid", false, false), 0));
    LoadState load(callee->Identity(), kLoadQuietly | kLoadSearchesNot);
    (new DSToExtFuncLinkRef(LinkId("x", 0, "/old/libc.so.6").WithQualifiedName(function), *callee.data, {node}))
        ->Load(&load);
    (new DSToStaticVILinkRef(named->Identity(), *callee.data, {node + kNamed}))->Load(nullptr);
    LinkCall(caller, "callee.vi");
    callee.program.Init();
    caller.program.Init();
    ASSERT_EQ(0, caller->Program()->CreateClones());
    ASSERT_TRUE(CalleeOf(caller.program.Get())->IsClone());
    // The references were made for the master alone. The clone must have the same address of
    // getpid and the same data space of named, which isn't cloned.
    for (DSHeader* const program : {master, CalleeOf(caller.program.Get())->Header()}) {
        EXPECT_EQ(reinterpret_cast<void*>(getpid), at(program, kState));
        EXPECT_EQ(named.program.space.get(), at(program, kNamed));
    }
    caller->Program()->DisposeClones();
    // The function's link objects belong to no VI of this test, so they are removed here and don't
    // meet later tests.
    RemoveLinkObjs(ListLinkObjs(FourCC("XFun")));
}

// Whatever calls come and go in any order. Each program calls only later ones.
TEST_F(CloneLinksThreadTest, ProgramsHaveThePriorityOfTheirMostUrgentCaller) {
    const auto doNothing = [](DSHeader*, QE*, int64_t) { return int64_t{kEndOfDiagram}; };
    constexpr uint32_t kCount = 12;
    std::deque<LoadedVI> programs;
    for (uint32_t i = 0; i < kCount; i++) programs.emplace_back(doNothing);
    FuzzRandom random(1);
    for (LoadedVI& program : programs) {
        // About three in four programs have priority 1, the others something from 0 to 5.
        program.vi.Settings().priority = random() % 4 ? 1 : static_cast<int16_t>(random() % 6);
        program.Init();
    }
    for (int step = 0; step < 3000; step++) {
        // The callee comes after the caller in the list, so no circle can arise. From the first
        // program it may be any of the eleven others; for from = 10 only 11 is left.
        const uint32_t from = random() % (kCount - 1), to = from + 1 + random() % (kCount - 1 - from);
        VirtualInstrument &caller = programs[from].vi, &callee = programs[to].vi;
        const bool isGone = caller.Settings().callees.Find(&callee) >= 0;
        // A pair that is linked is parted and one that isn't is linked, so calls keep coming and
        // going. FollowCallerPriority comes after the change and is told which of the two it was.
        if (isGone)
            RemoveCallerLink(caller, callee);
        else
            ASSERT_EQ(0, LinkVIs(caller, callee));
        FollowCallerPriority(callee, caller, isGone);
        for (const LoadedVI& program : programs) {
            // The wanted priority is the highest among the program's base and the present ones of
            // its callers. 5 stands apart: it neither lifts others nor is lifted. Comparing with
            // direct callers is enough, since they stand earlier in the list and have been checked
            // already in this step.
            int wanted = program.Get()->basePriority;
            for (const VirtualInstrument* const above : program.vi.Settings().callers.All())
                if (const int its = above->Execution().DataBlock()->Header()->priority; its < 5 && wanted < 5)
                    wanted = std::max(wanted, its);
            ASSERT_EQ(wanted, program.Get()->priority) << "step " << step;
        }
    }
    // The links go before the programs do. The list of callees is copied, because RemoveCallerLink
    // changes the one that would be walked.
    for (LoadedVI& program : programs)
        for (VirtualInstrument* const callee : std::vector(program.vi.Settings().callees.All()))
            RemoveCallerLink(program.vi, *callee);
}

// top has a clone of middle, so the callee is called from two instances of middle. Each change
// must reach both of them, the clone as well as the VI's own data space, also on the way back.
TEST_F(CloneLinksThreadTest, CallsRunInClonesOnceTheirVIAllowsIt) {
    LinkedVI callee("callee.vi"), middle("middle.vi", {}, viCallsRunInClones, {&none}), top("top.vi", {}, {}, {&none});
    LinkCall(middle, "callee.vi");
    LinkCall(top, "middle.vi");
    for (LinkedVI* const one : {&callee, &middle, &top}) {
        one->program.Init();
        ASSERT_EQ(0, one->program.vi.Program()->CreateClones());
    }
    const uint8_t alone = callee.program->runCategory;
    for (const bool on : {true, false, true}) {
        EXPECT_EQ(0, ChangeVIReentrancy(callee.program.vi, on));
        ASSERT_TRUE(CalleeOf(top.program.Get())->IsClone());
        EXPECT_EQ(on, CalleeOf(CalleeOf(top.program.Get())->Header())->IsClone());
        EXPECT_EQ(on, CalleeOf(middle.program.Get())->IsClone());
        EXPECT_EQ(on, callee->HasClones());
    }
    EXPECT_EQ(alone, callee.program->runCategory);
    // While top runs, its clone of middle may be calling the callee, two levels down. The change
    // must be refused and leave the callee reentrant.
    top->Execution().SetVIRunning();
    EXPECT_EQ(kErrBadArg, ChangeVIReentrancy(callee.program.vi, false));
    EXPECT_TRUE(callee->IsReentrant());
    top->Execution().SetVIIdle();
    for (LinkedVI* const one : {&top, &middle}) one->program.vi.Program()->DisposeClones();
}

// Turning the clones off succeeds, but the VI can't run afterwards, because its call would wait
// for itself.
TEST_F(CloneLinksThreadTest, AVIThatCallsItselfNeedsClones) {
    LinkedVI vi("vi.vi", {}, viCallsRunInClones | viUsesClonePool, {&none});
    LinkCall(vi, "vi.vi");
    vi.program.Init();
    ASSERT_EQ(kVIIsIdle, vi->GetExecState());
    EXPECT_EQ(0, ChangeVIReentrancy(vi.program.vi, false));
    EXPECT_EQ(0u, vi->GetExecState());
}

// The clone of middle is made before its callee is there. When late comes, its link object puts
// its own data space into the clone too, and Init gives it the priority 3 of middle.
// CreateClonesForCallers then replaces that data space by clones, a different one for each
// instance.
TEST_F(CloneLinksThreadTest, ACalleeThatComesLaterGetsItsClones) {
    LinkedVI top("top.vi", {}, {}, {&none}), middle("middle.vi", {}, viCallsRunInClones, {&none});
    LinkCall(middle, "late.vi");
    LinkCall(top, "middle.vi");
    middle->Settings().priority = 3;
    middle.program.Init();
    top.program.Init();
    ASSERT_EQ(0, top->Program()->CreateClones());
    DSHeader* const clone = CalleeOf(top.program.Get())->Header();
    {
        LinkedVI late("late.vi", {}, viCallsRunInClones);
        late.program.Init();
        EXPECT_EQ(3, late.program->priority);
        EXPECT_EQ(late.program.space.get(), CalleeOf(clone));
        VIProgram::CreateClonesForCallers(late.program.vi);
        EXPECT_TRUE(CalleeOf(middle.program.Get())->IsClone());
        EXPECT_TRUE(CalleeOf(clone)->IsClone());
        EXPECT_NE(CalleeOf(middle.program.Get()), CalleeOf(clone));
        // The clones of late are given back inside the block, while late still exists.
        top->Program()->DisposeClones();
        middle->Program()->DisposeClones();
    }
}

// The clone in the pool belongs to no caller yet, so it can't be reached through a call. It must
// still get a clone of the late callee, and not the same one as its master.
TEST_F(CloneLinksThreadTest, ClonesThatWaitForTheirCallersGetThoseOfALaterCalleeToo) {
    LinkedVI shared("shared.vi", {}, viCallsRunInClones | viUsesClonePool, {&none});
    LinkCall(shared, "late.vi");
    shared.program.Init();
    ASSERT_EQ(0, AllocateClonePool(shared.program.space.get()));
    LinkedVI late("late.vi", {}, viCallsRunInClones);
    late.program.Init();
    VIProgram::CreateClonesForCallers(late.program.vi);
    const std::vector<DataSpace*>& clones = shared.program->clonePool->Clones();
    ASSERT_EQ(1u, clones.size());
    EXPECT_TRUE(CalleeOf(clones[0]->Header())->IsClone());
    EXPECT_NE(CalleeOf(shared.program.Get()), CalleeOf(clones[0]->Header()));
    shared->Program()->DisposeClones();
}

// If each clone of ping brought one of pong and the other way round, the making would not end. It
// must stop, and the late callee, called by pong alone, must still get its clone in the master's
// second call.
TEST_F(CloneLinksThreadTest, ClonesOfThoseWhoCallEachOtherComeToAnEnd) {
    LinkedVI ping("ping.vi", {}, viCallsRunInClones, {&none}), pong("pong.vi", {}, viCallsRunInClones, {&none, &none});
    LinkCall(ping, "pong.vi");
    LinkCall(pong, "ping.vi");
    LinkCall(pong, "late.vi", false, 1);
    for (LinkedVI* const vi : {&pong, &ping}) {
        vi->program.Init();
        ASSERT_EQ(0, (*vi)->Program()->CreateClones());
    }
    LinkedVI late("late.vi", {}, viCallsRunInClones);
    late.program.Init();
    VIProgram::CreateClonesForCallers(late.program.vi);
    EXPECT_TRUE(SubVICallsOf(pong.program.Get()).first[1].dataSpace->IsClone());
    ping->Program()->DisposeClones();
    pong->Program()->DisposeClones();
}

// Each floor calls the one below twice, with a priority at which calls get clones of their own.
// Without a limit the top one of 30 floors would need the lowest 2^29 times, over 500 million. The
// clones of all floors together must stay between 100 and 3000.
TEST_F(CloneLinksThreadTest, FloorsOfUrgentCallsDontDoubleTheirClonesForEver) {
    std::vector<std::unique_ptr<LinkedVI>> floors;
    for (int i = 0; i < 30; i++) {
        const std::string below = std::to_string(i - 1) + ".vi", name = std::to_string(i) + ".vi";
        floors.push_back(std::make_unique<LinkedVI>(name.c_str(), std::vector<Terminal>(),
                                                    viCallsRunInClones | viUsesClonePool,
                                                    std::vector<LoadedVI*>{&none, &none}));
        LinkedVI& vi = *floors.back();
        // Floor 0 calls -1.vi, which isn't there, and so ends the tower.
        for (const int call : {0, 1}) LinkCall(vi, below.c_str(), false, call);
        vi->Settings().priority = 4;
        vi.program.Init();
        ASSERT_EQ(0, vi->Program()->CreateClones());
    }
    int clones = 0;
    for (const auto& vi : floors)
        for (const VirtualInstrument* clone = (*vi)->NextClone(); clone; clone = clone->NextClone()) clones++;
    EXPECT_GT(clones, 100);
    EXPECT_LT(clones, 3000);
    // Taken down from the top, so that callers give back their clones before the VIs they call are
    // gone.
    for (; !floors.empty(); floors.pop_back()) (*floors.back())->Program()->DisposeClones();
}

TEST(VILinkRefsTest, AProxyGetsItsCalleeWhileItRuns) {
    LinkedVI proxy("proxy.vi"), callee("callee.vi");
    constexpr int32_t kPlace = offsetof(DSHeader, calleeOfProxy);
    MgErr err;
    // Create binds at once, without Load. Asked again for the same callee and place, it returns
    // the same reference and doesn't list the place twice.
    DSToDSLinkRef* ref = DSToDSLinkRef::Create(&err, callee->Identity(), *proxy.data, kPlace);
    ASSERT_EQ(0, err);
    EXPECT_EQ(callee.program.space.get(), proxy.program->calleeOfProxy);
    EXPECT_EQ(ref, DSToDSLinkRef::Create(&err, callee->Identity(), *proxy.data, kPlace));
    EXPECT_EQ(1u, ref->GetOffsets().size());
    EXPECT_TRUE(ref->RemoveOffset(kPlace));
    EXPECT_EQ(nullptr, proxy.program->calleeOfProxy);
}

TEST(VILinkRefsTest, ExternalFunctionsGetTheirRecords) {
    const AppTexts texts;
    LoadedVI none(nullptr);
    LinkedVI caller("caller.vi", {}, {}, {&none, &none});
    // In the memory of two nodes: what the compiler says of the call, and the record.
    uint8_t* const room = reinterpret_cast<uint8_t*>(&LoadedVI::NodeOf(caller.program.Get(), 0));
    const auto offset = static_cast<int32_t>(room - reinterpret_cast<uint8_t*>(caller.program.Get()));
    // The node begins with the distance of its record from the head of the data space, and the
    // record starts 40 bytes into the room. At byte 24 the node has the handle of the function's
    // name, so the text must live as long as the calls below.
    const int32_t record = offset + 40;
    const LongText name("getpid");
    std::memset(room, 0, 128);
    std::memcpy(room, &record, sizeof record);
    const LStrHandle text = name.Get();
    std::memcpy(room + 24, &text, sizeof text);
    const auto word = [&](int at) { return reinterpret_cast<void**>(room + 40)[at]; };

    const auto call = [&](const char* function) {
        const LinkIdentity identity = LinkId("x", 0, nullptr);
        QualifiedName linkerName;
        EXPECT_EQ(0, linkerName.Insert(MakeExtFuncName("libc.so.6", function, false, false), 0));
        LinkRef* ref = new DSToExtFuncLinkRef(identity.WithQualifiedName(linkerName), *caller.data, {offset});
        LoadState load(caller->Identity());
        ref->Load(&load);
        return ref;
    };
    LinkRef* found = call("getpid");
    EXPECT_EQ(reinterpret_cast<void*>(getpid), word(0));  // that the program calls
    EXPECT_EQ(reinterpret_cast<void*>(getpid), word(2));
    EXPECT_EQ(nullptr, word(1));
    EXPECT_EQ(kVIIsIdle, caller->GetExecState());
    // When the function's object goes, both addresses are taken out of the record, so the code
    // can't call through them. The reference is disposed of next, because the second one uses the
    // same node.
    found->GetRefee()->Remove();
    EXPECT_EQ(nullptr, word(0));
    EXPECT_EQ(nullptr, word(2));
    found->Dispose();

    LinkObj* missing = call("noSuchFunction")->GetRefee();
    EXPECT_EQ(0u, caller->GetExecState());
    EXPECT_EQ("The external function libc.so.6:noSuchFunction, which caller.vi calls, is missing.",
              ExplainWhyVINotRunnable(caller.program.vi));
    // Nobody else removes the object that stands for the missing function.
    missing->Remove();
}

// Of the two records only the one with a path comes back as a target. The information is read
// without making a link object for c.vi.
TEST(VILinkRefsTest, FilesAreToldWithoutLoadingThem) {
    SavedLinks links(2);
    links.Add("VIVI", "callee.vi", 0, TDImpPtr()).writer.WriteUInt8(0);
    links.Add("VICC", "type.ctl", 0, TDImpPtr(), "/a/type.ctl");
    std::vector<LinkTarget> targets;
    EXPECT_EQ(0,
              links.ReadWith([&](QXDataReader& reader) { return ReadVILinkInfo(reader, LinkId("c.vi"), &targets); }));
    ASSERT_EQ(1u, targets.size());
    EXPECT_EQ("/a/type.ctl", targets[0].path.ToString(PathRefFormatUnix()));
    EXPECT_EQ(3u, targets[0].targetKind);
    EXPECT_EQ(nullptr, LookupLinkObj(LinkId("c.vi"), kAnyLinkKind));
}

TEST(VILinkRefsTest, NobodyMissesAssemblies) {
    const StartTypes types;
    LinkedVI caller("caller.vi", kOneNumber);
    SavedLinks links(3);
    const auto path = [&links](const char* text) {
        links.writer.WritePath(AutoPath(PathRef(text, PathRefFormatUnix())));
    };
    links.AddBasic("DNVA", "Lib:1.0.0.0:neutral:null", 0);
    path("/a/Lib.dll");
    links.AddBasic("DNVA", "Core:1.0.0.0:neutral:null", 0);
    path("/<GAC>/Core.dll");
    links.Add("DNDA", "Own:1.0.0.0:neutral:null", 0, TDImpPtr());
    links.writer.WriteInt32(1);
    links.writer.WriteInt32(7);  // an object of the panel
    links.writer.WritePath(nullptr);
    ASSERT_EQ(0, links.Read(*caller.object));
    std::string all;
    for (const LinkRef* ref : caller.object->GetHeldLinkRefs()) {
        EXPECT_FALSE(ref->IsMissed());
        all += PathRef(ref->GetIdentity().GetPath()).ToString(PathRefFormatUnix()) + ";";
    }
    // Lib keeps the path of its record. Core, whose path begins with /<GAC>/, has none. Own was
    // written without a path and gets the part of its name before the first colon.
    EXPECT_EQ("/a/Lib.dll;;Own;", all);
}

// Each is read to its last byte, or the call behind them would be lost.
TEST(VILinkRefsTest, WhatRunningProgramsDoWithoutIsReadOver) {
    const StartTypes types;
    LinkedVI caller("caller.vi");
    SavedLinks links(7);
    BinDataWriter& out = links.writer;
    // Writes texts as a length of four bytes and the characters, with no zero behind them.
    const auto texts = [&out](std::initializer_list<const char*> all) {
        for (const char* text : all) {
            out.WriteInt32(int32_t(strlen(text)));
            out.WriteBytes(text, strlen(text));
        }
    };
    const AutoPath path(PathRef("/a/b.txt", PathRefFormatUnix()));
    links.AddBasic("EiVr", "item", 0);
    texts({"name", "", "{DAABD3DA-0000-0000-0000-000000000000}", "more"});
    out.WriteUInt8(1);
    links.AddBasic("HpEr", "item", 0);
    texts({"", "", ""});
    for (const int32_t word : {2, 7, 8}) out.WriteInt32(word);
    texts({"more"});
    out.WriteUInt8(0);
    links.AddBasic("VIFl", "b.txt", 0);
    texts({"odd"});
    out.Align(4);
    out.WriteInt32(-1);
    links.AddBasic("V2CC", "SYMBOL", 0);
    texts({"SYMBOL", "value"});
    out.WriteUInt8(1);
    for (const char* type : {"HOXF", "XNFP"}) {
        // These records begin with tag 2 and the type, as AddBasic writes them, but then have a 0
        // and a path in place of a flattened identity, and no levels.
        out.WriteUInt16(2);
        out.WriteBytes(type, 4);
        out.WriteInt32(0);
        out.WritePath(path);
        out.Align(4);
        for (const int32_t word : {1, 7}) out.WriteInt32(word);
    }
    links.Add("VIVI", "callee.vi", 0, TDImpPtr()).writer.WriteUInt8(0);
    // The flag has to be set before the records are read. With it the first six leave no
    // reference, and the call is the one that remains.
    caller->flags |= viLoadedToRun;
    ASSERT_EQ(0, links.Read(*caller.object));
    ASSERT_EQ(1u, caller.object->GetHeldLinkRefs().size());
    EXPECT_EQ("callee.vi", caller.object->GetHeldLinkRefs()[0]->GetIdentity().GetName());
}

TEST(VILinkRefsTest, EditorsFindTheirReferencesByName) {
    LinkedVI vi("a.vi"), named("b.vi");
    const std::string ids[] = {"01234567-89ab-cdef-0123-456789abcdef", "11234567-89ab-cdef-0123-456789abcdef"};
    for (const bool isLoadedToRun : {true, false}) {
        SavedLinks links(3);
        // Two names with one id, and one name with two ids. The name decides: the third record
        // doesn't add a reference but replaces the id of the first, so two are held and one has
        // ids[1].
        for (const auto& [name, id] : {std::pair("one", 0), std::pair("two", 0), std::pair("one", 1)}) {
            links.Add("VTVN", "b.vi", 0, TDImpPtr());
            links.writer.WriteLStrString(name);
            links.writer.WriteBytes(ids[id].c_str(), 36);
        }
        // The round that is loaded to run comes first and must leave nothing, so the two
        // references counted in the second round are its own.
        vi->flags = isLoadedToRun ? viLoadedToRun : VIFlags();
        ASSERT_EQ(0, links.Read(*vi.object));
        EXPECT_EQ(isLoadedToRun ? 0u : 2u, vi.object->GetHeldLinkRefs().size());
    }
    const VIToVINamedLinkRef* const one = FindNamedLinkRef(*vi.object, named->Identity(), "one");
    ASSERT_TRUE(one && FindNamedLinkRef(*vi.object, named->Identity(), "two"));
    EXPECT_EQ(named.object, one->GetRefee());
    char text[kGuidTextSize];
    EXPECT_EQ(0, QXGuidToString(one->GetGUID(), text));
    EXPECT_EQ(ids[1], text);
    EXPECT_TRUE(vi->Settings().callees.All().empty()) << "it calls nobody";
}

TEST(VILinkRefsTest, AFileOfAProgramMayBeAnotherOneNow) {
    const TempFolder folder;
    folder.Write("data.txt", "");
    folder.Write("copy.txt", "");
    std::filesystem::create_symlink(folder / "data.txt", folder / "link.txt");
    uint32_t date = 0;
    ASSERT_EQ(0, FGetFileModDate(AutoPath(PathRef(folder / "data.txt", PathRefFormatUnix())), nullptr, &date, nullptr));
    // The first file has the date of the record, the second is newer by one, and the third is
    // gone. A missing file counts as changed and has kNoDate.
    const struct {
        const char *type, *file;
        uint32_t date;
        bool isThere, hasChanged;
    } cases[] = {{"VIFl", "data.txt", date, true, false},
                 {"VIFl", "data.txt", date - 1, true, true},
                 {"VIFN", "gone.txt", date, false, true}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.file);
        LinkedVI vi("a.vi");
        SavedLinks links(1);
        links.AddBasic(c.type, c.file, 0, (folder / c.file).c_str());
        links.writer.WriteLStrString("as it is named");
        links.writer.Align(4);
        links.writer.WriteUInt32(c.date);
        LoadState load(vi->Identity(), kLoadSearchesNot);
        ASSERT_EQ(
            0, links.ReadWith([&](QXDataReader& reader) { return UnflattenLinkRefs(*vi.object, reader, {}, &load); }));
        ASSERT_EQ(1u, vi.object->GetHeldLinkRefs().size());
        auto* const ref = static_cast<VIToFileLinkRef*>(vi.object->GetHeldLinkRefs()[0]);
        EXPECT_EQ("as it is named", ref->GetFileText());
        EXPECT_EQ(c.isThere, ref->GetRefee() != nullptr);
        EXPECT_EQ(c.hasChanged, ref->HasChanged());
        EXPECT_EQ(c.isThere ? date : uint32_t{VIToFileLinkRef::kNoDate}, ref->GetModDate());
        if (!c.isThere || c.hasChanged) continue;
        // Both objects are called data.txt and differ in the file that their path leads to.
        // link.txt is a symbolic link to the file known so far, so nothing has changed, while
        // copy.txt is another file.
        for (const auto& [other, isOther] : {std::pair("link.txt", false), std::pair("copy.txt", true)}) {
            auto* const file = new FilePathLinkObj(LinkId("data.txt", 1, (folder / other).c_str()));
            file->Complete();
            EXPECT_EQ(0, ref->Patch(file));
            EXPECT_EQ(isOther, ref->HasChanged()) << other;
        }
    }
    // The file objects would stay for later tests otherwise.
    for (LinkObj* const file : ListLinkObjs(kFileLink)) file->Remove();
}

// The path in the record is dropped: a symbol's reference has none.
TEST(VILinkRefsTest, SymbolsTellWhetherTheyAreWhatAVIWasCompiledWith) {
    LinkedVI vi("a.vi");
    SavedLinks links(2);
    for (int i = 0; i < 2; i++) {  // the second one is the same
        links.AddBasic("V2CC", "TARGET", 0, "/a/b");
        links.writer.WriteLStrString("TARGET");
        links.writer.WriteLStrString("1");
        links.writer.WriteUInt8(1);
    }
    ASSERT_EQ(0, links.Read(*vi.object));
    ASSERT_EQ(1u, vi.object->GetHeldLinkRefs().size());
    const auto& ref = static_cast<const VIToCCSymbolLinkRef&>(*vi.object->GetHeldLinkRefs()[0]);
    EXPECT_FALSE(FIsAPath(ref.GetIdentity().GetPath()));
    // A symbol that isn't defined counts as changed, too.
    EXPECT_TRUE(ref.IsChangedBy(nullptr));
    // The VI was compiled with the value 1. A symbol with 1 changes nothing, one with 2 does. That
    // it is called other plays no part, since the values are compared.
    for (const char* value : {"1", "2"}) {
        auto* const symbol = new CCSymbolLinkObj(LinkId("other"), value);
        symbol->Complete();
        EXPECT_EQ(*value != '1', ref.IsChangedBy(symbol));
        symbol->Remove();
    }
}

TEST(VILinkRefsTest, AVIMadeFromAMalleableOneIsCalledLikeOthers) {
    const StartTypes types;
    const AppTexts texts;
    LinkedVI caller("caller.vi");
    SavedLinks links(3);
    links.Add("VIIV", "made.vi", 0, TDImpPtr());
    links.writer.WriteInt32(1);
    links.writer.WriteBytes("\x0Bgeneric.vim", 12);
    links.writer.WritePath(nullptr);
    // The 1 says that an id of 36 characters follows. Where a 0 is written, the record ends there.
    links.writer.WriteUInt8(1);
    links.writer.WriteBytes(std::string(36, '?').c_str(), 36);
    for (int i = 0; i < 2; i++)  // the second one is redundant
        links.Add("VIGV", "generic.vim", 0, TDImpPtr()).writer.WriteBytes("01234567-89ab-cdef-0123-456789abcdef", 36);
    ASSERT_EQ(0, links.Read(*caller.object));
    // Three records leave two references, the call and one to generic.vim. Only the call makes the
    // caller wait, for made.vi and not for the malleable VI.
    ASSERT_EQ(2u, caller.object->GetHeldLinkRefs().size());
    EXPECT_EQ("The VI made.vi, which caller.vi calls, is missing.", ExplainWhyVINotRunnable(caller.program.vi));
    LinkedVI made("made.vi");
    EXPECT_EQ(0, caller->Settings().callees.Find(&made.program.vi));
}

TEST(VILinkRefsTest, FuzzLinkInformation) {
    const StartTypes types;
    // The count has to match the 15 records written below.
    SavedLinks links(15);
    const auto put = [&](std::initializer_list<int32_t> values) {
        for (const int32_t value : values) links.writer.WriteInt32(value);
    };
    links.Add("VIVI", "L:a.vi", 1, GetInt32TDR(), "/a/a.vi").writer.WriteUInt8(1);
    links.writer.WriteBytes("01234567-89ab-cdef-0123-456789abcdef", 36);
    links.Add("VICC", "b.ctl", 0, TDImpPtr());
    links.Add("BSVR", "c.vi", 2, TDImpPtr());
    put({1});
    links.Add("DSDS", "a.vi", 0, TDImpPtr());
    // Two places, 800 and 816, then one that keeps a clone, 800.
    put({2, 800, 816, 1, 800});
    for (const char* type : {"DSSV", "DSCB"}) {
        links.Add(type, "a.vi", 0, TDImpPtr());
        put({1, 832});
    }
    links.Add("TDCC", "b.ctl", 0, TDImpPtr());
    put({1, 7});
    links.writer.WritePath(nullptr);
    links.Add("VIIV", "d.vi", 0, TDImpPtr());
    put({1});
    links.writer.WriteBytes("\5e.vim", 6);
    links.writer.WritePath(nullptr);
    links.writer.WriteUInt8(0);
    links.Add("VIGV", "e.vim", 0, TDImpPtr()).writer.WriteBytes("01234567-89ab-cdef-0123-456789abcdef", 36);
    links.AddBasic("VIQL", "f.txt", 0);
    put({1, 1});
    links.writer.WriteBytes("\4f.vi", 5);
    links.writer.WritePath(nullptr);
    put({1});
    links.writer.WritePath(AutoPath(PathRef("/a", PathRefFormatUnix())));
    links.writer.Align(4);
    put({0});
    links.AddBasic("V2CC", "S", 0);
    links.writer.WriteLStrString("S");
    links.writer.WriteLStrString("1");
    links.writer.WriteUInt8(1);
    for (const char* type : {"VILB", "VIXC", "IVOV", "DSEF"}) {
        links.AddBasic(type, "L", 0);
        // VIXC is the one with three words more. DSEF has one place and a name: a length byte of
        // 3, three letters and three zeros, 7 bytes in all.
        if (type[2] == 'X') put({1, 2, 3});
        if (type[0] == 'D') {
            put({1, 848});
            links.writer.WriteBytes("\3fun\0\0\0", 7);
        }
    }
    links.writer.WriteUInt16(3);
    const AutoDSHandle<> handle(links.out.ReleaseHandle(true));
    const std::string bytes(reinterpret_cast<const char*>(*handle), DSGetHandleSize(handle.Get()));
    // Both VIs are made anew for each reading, so damage from one round doesn't reach the next.
    // a.vi is there so that references to it are bound as well.
    const auto read = [](const std::string& from) {
        LinkedVI vi("L:caller.vi", kOneNumber), callee("a.vi");
        MemInputBuf in(from.data(), from.size());
        QXDataReader reader(&in, kRunningVersion, 0, GetSwappingEndianizer());
        return UnflattenLinkRefs(*vi.data, reader, {}, nullptr);
    };
    // The undamaged bytes must be read without error first. Otherwise the damaged ones would stop
    // at the same early place and leave the later records untried.
    ASSERT_EQ(0, read(bytes));
    // An error is a fitting answer to damaged bytes, so the result isn't looked at. What counts is
    // that the reading and the cleaning up after it come to an end.
    Fuzz(1000, [&](FuzzRandom& random) { read(Damaged(bytes, random)); });
}

}  // namespace
