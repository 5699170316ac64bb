#include "server/CallVI.h"

#include <thread>

#include "DebugCapture.h"
#include "actions/RunningPanel.h"
#include "execsys/ProxyCaller.h"
#include "server/CallRequest.h"
#include "server/CalledVIs.h"

namespace {

using CallVIThreadTest = CallsThreadTest;

TEST_F(CallVIThreadTest, ValuesGoByTheNamesOfTerminals) {
    CalledVI twice(Twice, *context, {}, "Twice.vi", Named());
    const uint32_t refnum = Open(twice, 0);
    double number = 21;
    int32_t result = 0;
    VICallParams params;
    params.Input("number", GetFloat64TDR(), &number).Output("result", GetInt32TDR(), &result);
    EXPECT_EQ(0, CallVIRef(refnum, 0, params));
    EXPECT_EQ(42, result);
    EXPECT_EQ(VIRef::kNotReserved, ResolveVIRef(refnum)->GetReservation());
    DebugCapture capture;
    VICallParams wrong;
    wrong.Input("result", GetInt32TDR(), &result);
    EXPECT_EQ(1, CallVIRef(refnum, 0, wrong)) << "it is an output";
    EXPECT_EQ(0, VIRefRelease(refnum));
}

struct Ending {
    static void Note(AsyncRef* request, void* self) {
        auto& its = *static_cast<Ending*>(self);
        its.stage = static_cast<ProxyCallerAsyncRef*>(request)->GetStage();
        its.result = *static_cast<int32_t*>(ResolveVIRef(its.refnum)->Caller()->Value(1));
        if (its.releases) its.released = VIRefRelease(its.refnum);
        its.count++;
    }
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
        const Held<VIRef> ref = ResolveVIRef(ending.refnum);
        ending.releases = call == 3;
        ASSERT_EQ(0, StartVIRefCallWithCallback(*ref, params, Ending::Note, &ending));
        EXPECT_TRUE(PumpUntil([&] {
            const ProxyCallerAsyncRef* const its = ref->CallOfCaller();
            return ending.count == call && (!its || its->GetStage() == ProxyCallerAsyncRef::kIdle);
        }));
        EXPECT_EQ(ProxyCallerAsyncRef::kFinished, ending.stage);
        EXPECT_EQ(8, ending.result);
    }
    EXPECT_TRUE(PumpUntil([&] { return !VIHasReferences(twice.vi); }));
    EXPECT_EQ(3, ending.count);
    EXPECT_EQ(0, ending.released);
}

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
    std::atomic<MgErr> result{-1};
    std::thread host([&] { result = CallVIRefWithParams(*ref, {}); });
    EXPECT_TRUE(PumpUntil([] { return gDone > 0; }));
    EXPECT_EQ(1000, StartVIRefCallWithCallback(*ref, {}, nullptr, nullptr));
    EXPECT_EQ(1000, CallVIRefWithParams(*ref, {}));
    MethodRequest abort;
    abort.id = 1004;
    EXPECT_EQ(0, ref->owner->VIDoMethod(*ref, abort));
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
    EXPECT_TRUE(DisposeInstrument(*endless.own.release()));
    EXPECT_EQ(1, ending.count);
    EXPECT_EQ(ProxyCallerAsyncRef::kAborted, ending.stage);
    EXPECT_EQ(1026, VIRefRelease(ending.refnum));
}

WindHandle gWindow;
uint32_t gStyle;
int64_t NoteStyle(DSHeader*, QE*, int64_t) {
    gStyle = WGetStyle(gWindow);
    return kEndOfDiagram;
}
TEST_F(PanelProgramsTest, ADialogIsInFrontWhileItIsCalled) {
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
        EXPECT_EQ(style | kModalStyle | kFrontModalStyle, gStyle);
        EXPECT_EQ(style, WGetStyle(gWindow));
        EXPECT_EQ(0, VIRefRelease(open.ref->refnum));
        open.ref = {};
        WindowsFixture::Pump();
    }
    DisposeCleanupProcManager();
}

}  // namespace
