/*
 * Tries out the ways to call a VI through a reference with values that go by terminal names.
 * CallVIRef and CallVIRefWithParams wait for the end, StartVIRefCallWithCallback returns at once
 * and reports the end through a function, and CallVIAsynchronously lets the VI run by itself with
 * values set on its panel. The tests cover the reservation of the reference, aborting, and
 * references or VIs that go during a call. The called programs are plain functions, so they report
 * through globals, and callbacks report into an Ending.
 */
#include "server/CallVI.h"

#include <thread>

#include "DebugCapture.h"
#include "UDClass/Above.h"
#include "actions/RunningPanel.h"
#include "execsys/ProxyCaller.h"
#include "server/CallRequest.h"
#include "server/CalledVIs.h"
#include "vi/Above.h"

namespace {

using CallVIThreadTest = CallsThreadTest;

TEST_F(CallVIThreadTest, ValuesGoByTheNamesOfTerminals) {
    CalledVI twice(Twice, *context, {}, "Twice.vi", Named());
    const uint32_t refnum = Open(twice, 0);
    // A floating-point value for an integer terminal: it is converted on the way in, and 21 comes
    // back as 42.
    double number = 21;
    int32_t result = 0;
    VICallParams params;
    params.Input("number", GetFloat64TDR(), &number).Output("result", GetInt32TDR(), &result);
    EXPECT_EQ(0, CallVIRef(refnum, 0, params));
    EXPECT_EQ(42, result);
    // The reference was opened without a reservation, so the one that the call needs must have
    // been given back at its end.
    EXPECT_EQ(VIRef::kNotReserved, ResolveVIRef(refnum)->GetReservation());
    DebugCapture capture;
    VICallParams wrong;
    wrong.Input("result", GetInt32TDR(), &result);
    EXPECT_EQ(1, CallVIRef(refnum, 0, wrong)) << "it is an output";
    EXPECT_EQ(0, VIRefRelease(refnum));
}

// What a callback leaves behind for the test. The number of the reference comes first, so that
// Ending{Open(...)} sets it and leaves the rest at its defaults.
struct Ending {
    static void Note(AsyncRef* request, void* self) {
        auto& its = *static_cast<Ending*>(self);
        its.stage = static_cast<ProxyCallerAsyncRef*>(request)->GetStage();
        // Read before the release below, after which the number may no longer lead to the
        // reference.
        its.result = *static_cast<int32_t*>(ResolveVIRef(its.refnum)->Caller()->Value(1));
        if (its.releases) its.released = VIRefRelease(its.refnum);
        // Comes last, because the tests wait for this count and then read the other fields.
        its.count++;
    }
    // Leaves the reference alone, for the case where the VI is going away and its number may no
    // longer be resolved.
    static void NoteStage(AsyncRef* request, void* self) {
        auto& its = *static_cast<Ending*>(self);
        its.stage = static_cast<ProxyCallerAsyncRef*>(request)->GetStage();
        its.count++;
    }
    uint32_t refnum;
    bool releases = false;
    MgErr released = -1;
    std::atomic<int32_t> count{0};
    uint32_t stage = 99;
    int32_t result = 0;
};

TEST_F(CallVIThreadTest, ACallbackMayReleaseItsReference) {
    CalledVI twice(Twice, *context, {}, "Twice.vi", Named());
    Ending ending{Open(twice, kOpenReserve)};
    int32_t number = 4;
    VICallParams params;
    params.Input("number", GetInt32TDR(), &number);
    for (int32_t call = 1; call <= 3; call++) {
        // Keeps the reference alive through the third round, in which the callback releases its
        // number, so that CallOfCaller can still be asked.
        const Held<VIRef> ref = ResolveVIRef(ending.refnum);
        ending.releases = call == 3;
        ASSERT_EQ(0, StartVIRefCallWithCallback(*ref, params, Ending::Note, &ending));
        EXPECT_TRUE(PumpUntil([&] {
            const ProxyCallerAsyncRef* const its = ref->CallOfCaller();
            // The callback is made in the finished stage, before the call is idle again. Starting
            // the next round on the count alone could be refused because a call is still under
            // way.
            return ending.count == call && (!its || its->GetStage() == ProxyCallerAsyncRef::kIdle);
        }));
        EXPECT_EQ(ProxyCallerAsyncRef::kFinished, ending.stage);
        EXPECT_EQ(8, ending.result);
    }
    EXPECT_TRUE(PumpUntil([&] { return !VIHasReferences(twice.vi); }));
    EXPECT_EQ(3, ending.count);
    EXPECT_EQ(0, ending.released);
}

// Counts its turns in gDone, so that a test can tell that the call is really running before it
// aborts it.
int64_t Endless(DSHeader*, QE*, int64_t state) {
    gDone++;
    ThSleep(1);
    return -state;  // gives control back
}
TEST_F(CallVIThreadTest, ACancelledCallTellsSo) {
    CalledVI endless(Endless, *context, {}, "Endless.vi", Named());
    Ending ending{Open(endless, kOpenReserve)};
    const Held<VIRef> ref = ResolveVIRef(ending.refnum);
    ASSERT_EQ(0, StartVIRefCallWithCallback(*ref, {}, Ending::Note, &ending));
    EXPECT_EQ(1000, StartVIRefCallWithCallback(*ref, {}, Ending::Note, &ending)) << "it is under way";
    EXPECT_TRUE(PumpUntil([] { return gDone > 0; }));
    EXPECT_EQ(0, KillQXObjAsyncRef(ref->CallOfCaller()));
    // Exactly one report: the start that was refused with 1000 must not call back as well.
    EXPECT_TRUE(PumpUntil([&] { return ending.count == 1; }));
    EXPECT_EQ(ProxyCallerAsyncRef::kAborted, ending.stage);
    EXPECT_EQ(0, VIRefRelease(ending.refnum));
    EXPECT_TRUE(PumpUntil([&] { return !VIHasReferences(endless.vi); }));
}

// One calls and waits on its own thread; others neither disturb that call, nor wait for it.
TEST_F(CallVIThreadTest, ACallThatSomebodyWaitsForCanBeAborted) {
    CalledVI endless(Endless, *context, {}, "Endless.vi", Named());
    const uint32_t refnum = Open(endless, kOpenReserve);
    const Held<VIRef> ref = ResolveVIRef(refnum);
    // -1 stands for a call that hasn't returned yet.
    std::atomic<MgErr> result{-1};
    std::thread host([&] { result = CallVIRefWithParams(*ref, {}); });
    EXPECT_TRUE(PumpUntil([] { return gDone > 0; }));
    EXPECT_EQ(1000, StartVIRefCallWithCallback(*ref, {}, nullptr, nullptr));
    // Refused at once although this form normally waits; waiting here would hold up the main
    // thread, which the running call needs.
    EXPECT_EQ(1000, CallVIRefWithParams(*ref, {}));
    MethodRequest abort;
    abort.id = 1004;
    EXPECT_EQ(0, ref->owner->VIDoMethod(*ref, abort));
    // The main thread goes on pumping until the other one has its result, and joins it just then.
    // The caller learns of the abort as 1039.
    EXPECT_TRUE(PumpUntil([&] { return result != -1; }));
    host.join();
    EXPECT_EQ(1039, result);
    EXPECT_EQ(0, VIRefRelease(refnum));
}

TEST_F(CallVIThreadTest, AVIThatGoesEndsItsCalls) {
    CalledVI endless(Endless, *context, {}, "Endless.vi", Named());
    Ending ending{Open(endless, kOpenReserve)};
    {
        const Held<VIRef> ref = ResolveVIRef(ending.refnum);
        ASSERT_EQ(0, StartVIRefCallWithCallback(*ref, {}, Ending::NoteStage, &ending));
    }
    EXPECT_TRUE(PumpUntil([] { return gDone > 0; }));
    // The release hands the VI over, so that endless doesn't dispose of it a second time. The
    // callback has come by the time this returns, since nothing is pumped before the count is
    // checked.
    EXPECT_TRUE(DisposeInstrument(*endless.own.release()));
    EXPECT_EQ(1, ending.count);
    EXPECT_EQ(ProxyCallerAsyncRef::kAborted, ending.stage);
    EXPECT_EQ(1026, VIRefRelease(ending.refnum));
}

std::atomic<int32_t> gNumber;
int64_t NoteNumber(DSHeader* program, QE*, int64_t) {
    gNumber = Param<int32_t>(program, 0);
    return kEndOfDiagram;
}
TEST_F(CallVIThreadTest, AVIRunsByItselfWithValuesOnItsPanel) {
    CalledVI noting(NoteNumber, *context, {}, "Noting.vi", Named());
    ASSERT_EQ(0, MakeEmptyPanel(noting.vi, 0));
    const uint32_t refnum = Open(noting, 0);
    const Held<VIRef> ref = ResolveVIRef(refnum);
    DebugCapture capture;
    gNumber = 0;
    int16_t number = 21;
    VICallParams byIndex;
    // Has an index but no name. Values for a panel are found by name, so this is refused, and
    // gNumber shows that the VI didn't run.
    byIndex.all.push_back({"", 0, false, GetInt16TDR(), &number});
    EXPECT_EQ(1, CallVIAsynchronously(*ref, byIndex, false, false, nullptr));
    Pump();
    EXPECT_EQ(0, gNumber);
    VICallParams params;
    params.Output("number", GetInt16TDR(), &number);
    EXPECT_EQ(0, CallVIAsynchronously(*ref, params, false, false, nullptr)) << "an output is as good as an input";
    // Waits for the idle state too, so that the VI isn't running any more when the next call is
    // tried.
    EXPECT_TRUE(PumpUntil([&] { return gNumber && noting.vi.GetExecState() == kVIIsIdle; }));
    EXPECT_EQ(21, gNumber);
    params.all[0].name = "nothing";
    EXPECT_EQ(1, CallVIAsynchronously(*ref, params, false, false, nullptr));
    EXPECT_EQ(0, VIRefRelease(refnum));
}

TEST(RegisteredVICallParamsTest, ValuesThatAreKeptAreFoundWhenTypesChange) {
    int32_t values[] = {1, 2, 3};
    const auto with = [&](int32_t index) {
        // Made with new and never deleted here: the object it is assigned to takes it over.
        auto* const params = new VICallParams;
        params->Input("object", GetInt32TDR(), &values[index]).Input("other", GetInt32TDR(), &values[2]);
        return params;
    };
    const auto visit = [](TDImpPtr&, void* data, void* seen) {
        *static_cast<int32_t*>(seen) += *static_cast<int32_t*>(data);
        // The value 2 gives an error, so that the test can see whether an error from one set
        // reaches the caller.
        return *static_cast<int32_t*>(data) == 2 ? MgErr{74} : MgErr{0};
    };
    RegisteredVICallParams one;
    one.Assign(with(0));
    int32_t seen = 0;
    {
        RegisteredVICallParams other;
        other.Assign(with(0));
        // Takes the place of the set assigned before. If that one were still visited, its 1 would
        // be added to the sum as well.
        other.Assign(with(1));
        EXPECT_EQ(74, ForEachRegisteredParams(visit, &seen));
        // 1 from the one and 2 from the other; the 3 that both carry second isn't visited.
        EXPECT_EQ(3, seen) << "the first value of each";
    }
    EXPECT_EQ(0, ForEachRegisteredParams(visit, &seen));
    // The sum wasn't reset: 3 + 1 = 4. The other set left the register at the end of its block,
    // and the error went with it.
    EXPECT_EQ(4, seen);
}

WindHandle gWindow;
uint32_t gStyle;
int64_t NoteStyle(DSHeader*, QE*, int64_t) {
    // Runs inside the call, and so catches the style that the window has for just that long.
    gStyle = WGetStyle(gWindow);
    return kEndOfDiagram;
}
TEST_F(PanelProgramsTest, ADialogIsInFrontWhileItIsCalled) {
    // Started before the block and disposed of after it, so that the VI and its context are gone
    // by then.
    ASSERT_EQ(0, InitCleanupProcManager());
    {
        const TestContext context;
        CalledVI dialog(NoteStyle, context, {}, "Dialog.vi", {});
        MakeFullPanel(dialog.vi);
        ASSERT_TRUE(OpenFrontPanel(&dialog.vi, true));
        gWindow = HeapGetWindow(dialog.vi.GetFPHeap());
        const uint32_t style = WGetStyle(gWindow);
        OpenRequest open;
        ASSERT_EQ(0, OpenVIRefCore(dialog.vi, open));
        EXPECT_EQ(0, CallVIRef(open.ref->refnum, kCallIsModal, {}));
        // Compared with the style from before the call: both modal styles are added while it runs,
        // and the next line checks that they are taken away again.
        EXPECT_EQ(style | kModalStyle | kFrontModalStyle, gStyle);
        EXPECT_EQ(style, WGetStyle(gWindow));
        EXPECT_EQ(0, VIRefRelease(open.ref->refnum));
        // The request holds the reference too, so it is let go of before the pumping and before
        // the VI goes at the end of the block.
        open.ref = {};
        WindowsFixture::Pump();
    }
    DisposeCleanupProcManager();
}

}  // namespace
