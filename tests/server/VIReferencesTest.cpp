#include "server/CalledVIs.h"

#include <thread>

#include "DebugCapture.h"
#include "context/ContextConfig.h"
#include "execsys/SubVICalls.h"
#include "heapobjs/PropCall.h"
#include "objmgr/RefnumPredicates.h"
#include "qxrt/ObjectReferences.h"
#include "server/ReferencesPriv.h"
#include "tdcore/TDContainerRefnum.h"
#include "tdcore/TDOMIdImp.h"
#include "tdcore/Values.h"
#include "vi/Above.h"
#include "vi/VIDisposal.h"

namespace {

class VIReferencesThreadTest : public CallsThreadTest {};

TEST_F(VIReferencesThreadTest, AreOpenedOnlyAsTheVIAllows) {
    const StartTypes types;
    CalledVI plain(Twice, *context);
    CalledVI clones(Twice, *context, viHasClones, "Clones.vi");
    const TDImpPtr own = plain.vi.Settings().conPaneType;
    const TDImpPtr other = MakeEmptyFunctionTD();
    EXPECT_EQ(0, other.AppendEltTD(GetStringTDR()));
    EXPECT_EQ(0, AppendFunctionPtabEntry(other, 0));
    const struct {
        LoadedVI* vi;
        uint32_t options;
        TDImpPtr type;
        MgErr expected;
    } kCases[] = {
        {&plain, 0, {}, 0},
        {&plain, 0, own, 0},
        {&plain, 0, other.Canonical(), 1031},
        {&plain, 0, MakeQXObjRefnumTDWithType(2, own, "").Canonical(), 0},
        {&plain, 0, MakeQXObjRefnumTDWithType(2, other.Canonical(), "").Canonical(), 1031},
        {&plain, kOpenForCalls, {}, 1096},
        {&clones, kOpenForCalls, {}, 0},
        {&plain, kOpenCallAndForget | kOpenCallAndCollect, own, 1593},
        {&plain, kOpenCallAndForget | kOpenForCalls, own, 1603},
        {&plain, kOpenCallAndForget, {}, 1592},
        {&plain, kOpenSharedClones, own, 1591},
    };
    for (const auto& test : kCases) {
        const uint32_t refnum = Open(*test.vi, test.options, test.type, test.expected);
        EXPECT_EQ(test.expected == 0, refnum != 0) << test.expected;
        EXPECT_EQ(test.expected ? 1026 : 0, VIRefRelease(refnum));
        EXPECT_FALSE(VIHasReferences(test.vi->vi)) << test.expected;
    }
    EXPECT_EQ(1, plain.vi.purgeHoldCount) << "that of the test";
    EXPECT_EQ(kVIIsIdle, plain.vi.GetExecState());
    // It can be called while it is suspended in another call, but not while it runs by itself, or shows old records.
    const struct {
        uint32_t execState;
        uint64_t instrState;
        MgErr expected;
    } kStates[] = {{kVIRuns, 0, 1000}, {kVIRunsTopLevel, 0, 0}, {kVIIsIdle, 0x800, 1000}};
    for (const auto& [execState, instrState, expected] : kStates) {
        plain.vi.SetInstrState(instrState);
        plain.vi.Execution().SetExecState(execState);
        VIRefRelease(Open(plain, 0, own, expected));
        plain.vi.SetInstrState(0);
        plain.vi.Execution().SetExecState(kVIIsIdle);
    }
    LoadedVI nowhere(Twice, {}, {}, {}, "Nowhere.vi", *context);
    EXPECT_EQ(0u, Open(nowhere, 0, {}, 1004));
}

// The reference goes once, whoever releases it, and after the last call that has begun.
TEST_F(VIReferencesThreadTest, ReleasesWaitForCallsOnAllThreads) {
    CalledVI program(Twice, *context);
    for (int32_t round = 0; round < 20; round++) {
        const uint32_t refnum = Open(program, kOpenDirect | kOpenReserve);
        ASSERT_NE(0u, refnum);
        std::atomic<int32_t> releases{0};
        std::vector<std::thread> threads;
        for (int32_t i = 0; i < 6; i++)
            threads.emplace_back([&, i] {
                DataSpace* target;
                for (int32_t call = 0; call < 200 && !VIRefPrepNativeCall(refnum, &target); call++) {
                    EXPECT_EQ(program.space.get(), target);
                    EXPECT_EQ(0, VIRefFinishNativeCall(refnum));
                }
                if (i % 2 && !VIRefRelease(refnum)) releases++;
            });
        for (std::thread& thread : threads) thread.join();
        EXPECT_EQ(1, releases);
        EXPECT_TRUE(PumpUntil([&] { return !VIHasReferences(program.vi); }));
        EXPECT_EQ(kVIIsIdle, program.vi.GetExecState());
        DebugCapture capture;
        EXPECT_EQ(42, VIRefFinishNativeCall(refnum));
    }
}

TEST_F(VIReferencesThreadTest, OfTwoThreadsOneReleasesTheReferenceToAnObject) {
    CalledVI program(Twice, *context);
    for (int32_t round = 0; round < 500; round++) {
        const uint32_t refnum = ObjRefs::FindOrMake(&program.vi, {1, 0, -1, 0, 0}, 3)->refnum;
        std::atomic<int32_t> releases{0};
        const auto release = [&] { releases += !QXObjRefRelease(refnum); };
        std::thread other(release);
        release();
        other.join();
        EXPECT_EQ(1, releases);
    }
}

TEST_F(VIReferencesThreadTest, AReservationStaysWhileACallIsUnderWay) {
    CalledVI program(Twice, *context);
    const uint32_t refnum = Open(program, kOpenDirect | kOpenReserve);
    const Held<VIRef> ref = ResolveVIRef(refnum);
    DataSpace* target;
    ASSERT_EQ(0, VIRefPrepNativeCall(refnum, &target));
    EXPECT_EQ(1027, ref->SetReservation(VIRef::kNotReserved));
    EXPECT_EQ(0, VIRefRelease(refnum));
    EXPECT_EQ(1026, VIRefRelease(refnum)) << "closed already";
    EXPECT_EQ(1026, VIRefPrepNativeCall(refnum, &target));
    Pump();
    EXPECT_TRUE(VIHasReferences(program.vi)) << "the call needs it";
    EXPECT_EQ(0, VIRefFinishNativeCall(refnum));
    EXPECT_TRUE(PumpUntil([&] { return !VIHasReferences(program.vi); }));
}

// Calls that the code itself doesn't name: through a reference, or of a method that is chosen by the value.
std::atomic<bool> gMayEnd;
std::atomic<int32_t> gAnswer;
uint32_t gCalled;    // the reference
DataSpace* gMethod;  // null: the reference is called
int64_t TwiceWhenItMay(DSHeader* program, QE*, int64_t state) {
    if (!gMayEnd) return -state;
    Param<int32_t>(program, 1) = 2 * Param<int32_t>(program, 0);
    return kEndOfDiagram;
}
int64_t CallsUnnamed(DSHeader* program, QE* element, int64_t state) {
    if (state > kDiagram) {
        gAnswer = Wire<int32_t>(program, 0, 1);
        EXPECT_EQ(0, gMethod ? 0 : VIRefFinishNativeCall(gCalled));
        return kEndOfDiagram;
    }
    DataSpace* target = gMethod;
    EXPECT_EQ(0, gMethod ? 0 : VIRefPrepNativeCall(gCalled, &target));
    Wire<int32_t>(program, 0, 0) = 7;
    const int64_t calls = Call(program, element, 0, state + 1);
    element->codeOwner = target->Header();
    return calls;
}
TEST_F(VIReferencesThreadTest, AnAbortEndsTheCallsThatTheCodeDoesNotName) {
    CalledVI called(TwiceWhenItMay, *context), other(Twice, *context, {}, "Other.vi");
    LoadedVI aborted(CallsUnnamed, {}, {&other}), program(CallsUnnamed, {}, {&other});
    const TDImpPtr pane = MakeEmptyFunctionTD();
    EXPECT_EQ(0, pane.AppendEltTD(GetInt32TDR()));
    EXPECT_EQ(0, AppendFunctionPtabEntry(pane, kPtabDynamic));
    called.vi.Settings().interfaceType = pane.Canonical();
    for (LoadedVI* const one : {&aborted, &program}) one->Init({&called});
    gCalled = Open(called, kOpenDirect | kOpenReserve);
    for (DataSpace* const method : {called.space.get(), static_cast<DataSpace*>(nullptr)}) {
        gMethod = method;
        if (!method)
            for (LoadedVI* const one : {&aborted, &program}) one->vi.Settings().callees.Remove(&called.vi);
        gMayEnd = false;
        ASSERT_EQ(0, aborted.vi.Execution().Go());
        while (!called->caller) ThSleep(1);
        ASSERT_EQ(0, program.vi.Execution().Go());
        while (!called->waitingCount) ThSleep(1);
        EXPECT_EQ(0, aborted.vi.Execution().Abort());
        EXPECT_TRUE(PumpUntil([&] { return aborted.vi.GetExecState() == kVIIsIdle; }));
        EXPECT_EQ(&program->entryQE, called->caller.load()) << "another program's call goes on";
        gMayEnd = true;
        EXPECT_TRUE(PumpUntil([&] { return program.vi.GetExecState() == kVIIsIdle; }));
        EXPECT_EQ(14, gAnswer);
    }
    EXPECT_EQ(0, VIRefFinishNativeCall(gCalled)) << "as the code of an aborted program does it";
    EXPECT_EQ(0, VIRefRelease(gCalled));
}

TEST_F(VIReferencesThreadTest, ReferencesFollowAVIThatReplacesAnother) {
    const StartTypes types;
    CalledVI old(Twice, *context, {}, "Old.vi"), fresh(Twice, *context, {}, "Fresh.vi");
    const uint32_t plain = Open(old, 0), called = Open(old, kOpenDirect | kOpenReserve),
                   strict = Open(old, 0, old.vi.Settings().conPaneType), busy = Open(old, kOpenDirect | kOpenReserve);
    const Held<VIRef> own = VIRefs::OwnRef(&old.vi);
    DataSpace* target;
    ASSERT_EQ(0, VIRefPrepNativeCall(busy, &target));
    DebugCapture capture;
    MergeVIRefs(fresh.vi, old.vi);
    EXPECT_EQ(&fresh.vi, ResolveVIRef(plain)->VI());
    EXPECT_EQ(&old.vi, ResolveVIRef(strict)->VI());
    EXPECT_EQ(&old.vi, ResolveVIRef(busy)->VI()) << "the call goes on";
    EXPECT_EQ(own.get(), VIRefs::OwnRef(&fresh.vi).get());
    EXPECT_EQ(0, VIRefFinishNativeCall(busy));
    EXPECT_EQ(0, VIRefPrepNativeCall(called, &target));
    EXPECT_EQ(fresh.space.get(), target);
    EXPECT_EQ(0, VIRefFinishNativeCall(called));
    for (const uint32_t refnum : {plain, called, strict, busy}) EXPECT_EQ(0, VIRefRelease(refnum));
    EXPECT_TRUE(PumpUntil([&] { return !VIHasReferences(old.vi) && !VIHasReferences(fresh.vi); }));
    EXPECT_EQ(1, old.vi.purgeHoldCount) << "that of the test";
    EXPECT_EQ(1, fresh.vi.purgeHoldCount);
    EXPECT_EQ(kVIIsIdle, old.vi.GetExecState());
    EXPECT_EQ(kVIIsIdle, fresh.vi.GetExecState());
}

TEST_F(VIReferencesThreadTest, CallsLeaveMemoryThatGoes) {
    CalledVI program(Twice, *context, viHasClones);
    const uint32_t refnum = Open(program, kOpenDirect | kOpenReserve);
    EXPECT_TRUE(AnyVIRefsOrRequests());
    DataSpace *clone, *target;
    ASSERT_EQ(0, VIRefPrepNativeCall(refnum, &clone));
    EXPECT_EQ(0, VIRefFinishNativeCall(refnum));
    EXPECT_NE(program.space.get(), clone);
    EXPECT_EQ(1, VIRefRetargetDataSpace(program.vi, clone));
    EXPECT_EQ(0, VIRefRetargetDataSpace(program.vi, clone));
    ASSERT_EQ(0, VIRefPrepNativeCall(refnum, &target));
    EXPECT_EQ(program.space.get(), target);
    EXPECT_EQ(0, VIRefFinishNativeCall(refnum));
    EXPECT_EQ(1388, VIRefCheckLoadOptions(*ResolveVIRef(refnum)));
    EXPECT_EQ(0, VIRefRelease(refnum));
    EXPECT_TRUE(PumpUntil([&] { return !VIHasReferences(program.vi); }));
    EXPECT_EQ(kVIIsIdle, program.vi.GetExecState());
}

// By programs that open references in a loop and forget to close them.
TEST_F(VIReferencesThreadTest, AVIMayBeReservedManyTimes) {
    CalledVI program(Twice, *context);
    const uint32_t refnums[] = {Open(program, kOpenReserve), Open(program, kOpenReserve)};
    VIExecutionInterface& execution = program.vi.Execution();
    for (int i = 0; i < 3; i++) execution.IncDecReservedCount(INT16_MAX);
    EXPECT_EQ(0, VIRefRelease(refnums[0]));
    Pump();
    EXPECT_NE(kVIIsIdle, program.vi.GetExecState());
    for (int i = 0; i < 3; i++) execution.IncDecReservedCount(-INT16_MAX);
    EXPECT_EQ(1u, execution.ReservedCount());
    EXPECT_EQ(0, VIRefRelease(refnums[1]));
    EXPECT_TRUE(PumpUntil([&] { return !VIHasReferences(program.vi); }));
    EXPECT_EQ(kVIIsIdle, program.vi.GetExecState());
}

struct LeftOpen {
    static int64_t Register(DSHeader*, QE*, int64_t) {
        RTSetCleanupProcForVIRefs(types, 0, &refnum);
        if (closes) VIRefRelease(refnum);
        procedures = CountCleanupProcs();
        return kEndOfDiagram;
    }
    inline static const DSTM* types;
    inline static uint32_t refnum;
    inline static bool closes;
    inline static size_t procedures;
};
TEST_F(VIReferencesThreadTest, ProgramsCloseWhatTheyHaveLeftOpen) {
    const StartTypes start;
    DSTM types;
    ASSERT_EQ(0, types.AddTD(MakeQXObjRefnumTDWithType(2, {}, "").Canonical(), 0, nullptr));
    LeftOpen::types = &types;
    CalledVI opener(LeftOpen::Register, *context, {}, "Opener.vi", {}), other(Twice, *context, {}, "Other.vi");
    for (const bool closes : {false, true}) {
        LeftOpen::closes = closes;
        LeftOpen::refnum = Open(other, 0);
        ASSERT_EQ(0, opener.vi.Execution().Go());
        EXPECT_TRUE(PumpUntil([&] { return opener.vi.GetExecState() == kVIIsIdle; }));
        EXPECT_EQ(closes ? 0u : 1u, LeftOpen::procedures) << "what is closed is not left open";
        EXPECT_FALSE(ResolveVIRef(LeftOpen::refnum));
    }
}

// A VI that stands in the diagram as a constant: the program has its memory in a table, and makes a reference of it.
TEST_F(VIReferencesThreadTest, ProgramsReferToVIsInTheirDiagrams) {
    constexpr uint32_t kMayBeMissing = 0x40000000;
    CalledVI constant(Twice, *context);
    LoadedVI program(Twice, {}, {&constant}, {}, "Program.vi", *context);
    program.Init({&constant});
    DataSpace*& place = SubVICallsOf(program.Get()).first[0].dataSpace;
    const auto offset =
        static_cast<uint32_t>(reinterpret_cast<uint8_t*>(&place) - reinterpret_cast<uint8_t*>(program.Get()));
    uint32_t refnum = 0;
    EXPECT_EQ(0, GetVIRefForStatVIRef(program.Get(), offset, &refnum, 0));
    const uint32_t made = refnum;
    ASSERT_TRUE(ResolveVIRef(made));
    EXPECT_EQ(&constant.vi, ResolveVIRef(made)->VI());
    for (const int32_t reserve : {1, 0}) EXPECT_EQ(0, StatVIRefReserve(program.Get(), &refnum, 0, reserve));
    EXPECT_EQ(made, refnum);
    EXPECT_EQ(0, StatVIRefRelease(refnum));
    EXPECT_FALSE(VIHasReferences(constant.vi));
    EXPECT_EQ(1026, StatVIRefReserve(program.Get(), &refnum, 0, 1));
    EXPECT_EQ(0, StatVIRefReserve(program.Get(), &refnum, kMayBeMissing, 1));
    EXPECT_EQ(0u, refnum);
    DataSpace* const its = std::exchange(place, nullptr);
    EXPECT_EQ(1004, GetVIRefForStatVIRef(program.Get(), offset, &refnum, 0));
    EXPECT_EQ(0, GetVIRefForStatVIRef(program.Get(), offset, &refnum, kMayBeMissing));
    EXPECT_EQ(0u, refnum);
    place = its;
}

TEST_F(VIReferencesThreadTest, AVIKnowsItselfByOneReference) {
    CalledVI program(Twice, *context);
    uint32_t a = 0, b = 0;
    EXPECT_EQ(0, QXObjGetThisVIRef(&program.vi, &a));
    EXPECT_EQ(0, QXObjGetThisVIRef(&program.vi, &b));
    EXPECT_EQ(a, b);
    EXPECT_EQ(0, VIRefRelease(a));
    EXPECT_TRUE(ResolveVIRef(a)) << "the VI keeps it";
    const uint32_t other = Open(program, kOpenAnyVI);
    EXPECT_TRUE(CompareVIRefs(a, other));
    EXPECT_EQ(1, CallIsARefnumFunction(kRefnumQXObj, 0, other, 0));
    EXPECT_EQ(0, VIRefRelease(other));
    EXPECT_FALSE(CompareVIRefs(a, other));
    EXPECT_EQ(0, CallIsARefnumFunction(kRefnumQXObj, 0, other, 0));
}

// As a clone knows itself from its call chain.
TEST_F(VIReferencesThreadTest, AClonesNameLeadsToThatClone) {
    CalledVI program(Twice, *context, viHasClones);
    ContextConfig config = *GetContextConfig(*context);
    config.viPropertiesEnabled = true;
    config.viAccess = {"+*", "-Called.vi"};
    SetContextConfig(*context, std::move(config));
    ASSERT_EQ(0, MakeEmptyPanel(program.vi, 0));
    const uint32_t refs[] = {Open(program, kOpenForCalls), Open(program, kOpenForCalls)};
    std::string last;
    for (const uint32_t ref : refs) {
        const VirtualInstrument* const clone = ResolveVIRef(ref)->TargetVI();
        OpenRequest request;
        QualifiedName name;
        EXPECT_EQ(0, name.SetFromString(last = GetVIDisplayName(clone)));
        ASSERT_EQ(0, ApplicationOf(*context)->OpenVIRefByName(name, request)) << last;
        EXPECT_EQ(clone, request.ref->VI());
        uint8_t transparency = 50;
        for (const Held<VIRef>& one : {ResolveVIRef(ref), request.ref}) {
            PropEntry entry{.flags = 0, .id = 627, .type = GetUInt8TDR(), .data = &transparency};
            VectorRequest write;
            write.entries = &entry;
            write.count = 1;
            EXPECT_EQ(0, one->owner->VIAttrVector(*one, write));
            EXPECT_EQ(0, write.error);
        }
        EXPECT_EQ(0, VIRefRelease(request.ref->refnum));
        EXPECT_TRUE(bool(clone->flags6 & vi6PanelIsReferred)) << "the panel stays as the other reference has set it";
        EXPECT_EQ(clone, ResolveVIRef(ref)->TargetVI());
        OpenRequest ofOther;
        ofOther.options = 0;
        EXPECT_EQ(1032, ApplicationOf(*context)->OpenVIRefByName(name, ofOther)) << "its VI is for this machine alone";
    }
    for (const uint32_t ref : refs) EXPECT_EQ(0, VIRefRelease(ref));
    OpenRequest request;
    QualifiedName name;
    EXPECT_EQ(0, name.SetFromString(last));
    EXPECT_EQ(1004, ApplicationOf(*context)->OpenVIRefByName(name, request)) << "it has gone with its reference";
}

}  // namespace
