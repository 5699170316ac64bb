/*
 * Calls the engine through the tables of C functions that a host gets, and checks its results,
 * error codes and texts. The VIs are made here from C++ functions and found by name; a test opens
 * a reference, reserves the VI to get the table of its values, writes and reads them around
 * CallVI() and closes the reference. Many calls come from a second thread while the test's own
 * thread serves the user interface. The fixture holds the service that answers them, and two tests
 * let go of it early to see how running and waiting calls end. The last test walks clusters and
 * arrays by their types without a VI.
 */
#include "qxrt/Hosts.h"

#include <cfenv>
#include <limits>
#include <thread>

#include "DebugCapture.h"
#include "InUTF8.h"
#include "Texts.h"
#include "execsys/UIThreadCall.h"
#include "hosts/HostBridge.h"
#include "hosts/HostTypes.h"
#include "libraries/ProjectXMLFormat.h"
#include "mgcore/MemoryManager.h"
#include "panel/AbortButton.h"
#include "server/CalledVIs.h"
#include "server/SerialRequests.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDCluster.h"
#include "tdcore/Values.h"
#include "typedesc/Table.h"

namespace {

class HostFunctionsThreadTest : public CallsThreadTest {
protected:
    HostFunctionsThreadTest() { EXPECT_EQ(0, GetHostService()->Acquire()); }
    ~HostFunctionsThreadTest() override { EndService(); }
    // Can be called twice: a test that ends the engine itself clears m_isServed, and the
    // destructor then releases nothing, so that one Acquire() has one Release().
    void EndService() {
        if (m_isServed) GetHostService()->Release();
        m_isServed = false;
    }
    // On a thread of a host, while this one serves the user interface.
    template <class Function>
    void OnHostThread(Function function) {
        // Set by the host's thread and read by this one, hence atomic. This thread pumps until
        // then, as a bare join() would leave work for the UI thread undone and both could wait
        // forever.
        std::atomic<bool> hasEnded{false};
        std::thread host([&] {
            // An ASSERT that fails in here only leaves the function, so hasEnded is still set and
            // the pumping stops.
            function();
            hasEnded = true;
        });
        EXPECT_TRUE(PumpUntil([&] { return hasEnded.load(); }));
        host.join();
    }
    uint32_t ItsApplication() const { return QXContextGetThisAppRefnum(*context); }

    const QXHostFunctions& qx = *GetCInterfaceFunctionTable();
    const QXHostFunctions& old = *GetCIntVIServerFuncs();
    // For the text of an error. Calls that run beside the test's own thread pass nullptr instead,
    // so that two threads don't write here at once.
    char text[256] = {};

private:
    bool m_isServed = true;
};

TEST_F(HostFunctionsThreadTest, AHostCallsAVIFromAnyThread) {
    CalledVI twice(Twice, *context, {}, "Twice.vi");
    OnHostThread([&] {
        uint32_t vi = 0;
        QXHostParameter* values = nullptr;
        QXHostType pane = nullptr;
        EXPECT_EQ(1004, qx.OpenVIRefByName(ItsApplication(), "None.vi", 0, 0, &vi, nullptr, nullptr, text));
        EXPECT_NE(nullptr, std::strstr(text, "None.vi")) << text;
        // Without places for the values and the pane, opening doesn't reserve the VI, and CallVI()
        // refuses with 1027. Other tests pass both places and can call at once.
        ASSERT_EQ(0, qx.OpenVIRefByName(ItsApplication(), "Twice.vi", 0, 0, &vi, nullptr, nullptr, text));
        EXPECT_EQ(1027, qx.CallVI(vi, 0, nullptr, text)) << "it isn't reserved";
        EXPECT_NE('\0', text[0]);
        ASSERT_EQ(0, qx.ReserveVI(vi, &values, &pane, text));
        EXPECT_EQ(4u, qx.GetNumberCode(qx.GetTerminalType(pane, 0))) << "a signed number of 32 bits";
        EXPECT_EQ(0x40000004u, values[0].kind);
        EXPECT_EQ(0x20000000u, values[1].kind);
        // Reserving again succeeds and hands out the same table. It isn't counted: the single
        // UnreserveVI() below is enough to bring 1027 back.
        QXHostParameter* same = nullptr;
        EXPECT_EQ(0, qx.ReserveVI(vi, &same, &pane, text));
        EXPECT_EQ(values, same) << "who has the first table goes on with it";
        // The table stays good from call to call: 1, 2 and 3 go in through values[0], and 2, 4 and
        // 6 come out in values[1].
        for (int32_t i = 1; i < 4; i++) {
            *static_cast<int32_t*>(values[0].value) = i;
            values[0].kind = 0;
            EXPECT_EQ(0, qx.CallVI(vi, 0, qx.GetThread(), text));
            EXPECT_EQ(2 * i, *static_cast<int32_t*>(values[1].value));
        }
        EXPECT_EQ(0, qx.UnreserveVI(vi, text));
        EXPECT_EQ(1027, qx.CallVI(vi, 0, nullptr, nullptr));
        // CloseVIRef() sets the variable to 0, so the old number is kept to show that it now gives
        // 1026, a closed reference, and no longer 1027.
        const uint32_t gone = vi;
        EXPECT_EQ(0, qx.CloseVIRef(&vi));
        EXPECT_EQ(0u, vi);
        EXPECT_EQ(1026, qx.CallVI(gone, 0, nullptr, nullptr));
    });
}

volatile double gQuotients[2];
int64_t Divide(DSHeader*, QE*, int64_t) {
    // Volatile operands keep the compiler from working out the quotients beforehand; they have to
    // be divided under the settings of the thread that runs the VI.
    volatile double one = 1, zero = 0, three = 3;
    gQuotients[0] = one / zero;
    gQuotients[1] = one / three;
    return kEndOfDiagram;
}
// Calls run on the calling thread, which keeps its own way to calculate.
TEST_F(HostFunctionsThreadTest, AHostThatRoundsUpAndTrapsGetsTheUsualResults) {
    CalledVI divides(Divide, *context, {}, "Divides.vi");
    const auto call = [&] {
        uint32_t vi = 0;
        QXHostParameter* values = nullptr;
        QXHostType pane = nullptr;
        ASSERT_EQ(0, qx.OpenVIRefByName(ItsApplication(), "Divides.vi", 0, 0, &vi, &values, &pane, text));
        std::feclearexcept(FE_ALL_EXCEPT);  // what others left would be told now
        // With this trap on, 1 / 0 would end the process with a signal, unless the call puts the
        // usual settings in place for the VI.
        feenableexcept(FE_DIVBYZERO);
        // Rounded up, 1 / 3 would be one step above the nearest double, and the comparison with
        // 1.0 / 3 below would fail.
        std::fesetround(FE_UPWARD);
        const MgErr err = qx.CallVI(vi, 0, nullptr, nullptr);
        // Returns the traps that were on until now, so it checks that the call gave them back and
        // turns them off in one step.
        EXPECT_EQ(FE_DIVBYZERO, fedisableexcept(FE_ALL_EXCEPT));
        EXPECT_EQ(FE_UPWARD, std::fegetround());
        std::fesetround(FE_TONEAREST);
        EXPECT_EQ(0, err);
        EXPECT_EQ(std::numeric_limits<double>::infinity(), gQuotients[0]);
        EXPECT_EQ(1.0 / 3, gQuotients[1]);
        EXPECT_EQ(0, qx.CloseVIRef(&vi));
    };
    OnHostThread(call);
    call();  // as a function of the host does on the UI thread
}

TEST_F(HostFunctionsThreadTest, NobodyWaitsForHisOwnThread) {
    constexpr uint32_t kOpenProject = 2067;
    const Held<AppRefCore> application = ApplicationOf(*context);
    ASSERT_TRUE(IsUIThreadContext());
    MethodRequest outer;
    // This thread has the application's turn while the function runs. A method that waited for the
    // turn in here would wait for itself, so it has to come back with an error.
    EXPECT_EQ(0, RunInTurn(*application, true, outer, [&](MethodRequest&) {
                  EXPECT_NE(0, qx.InvokeAppMethod(ItsApplication(), kOpenProject, 0, nullptr, text));
                  return MgErr{kErrNone};
              }));
}

// What waits for its turn has the values of its caller, who goes when the engine ends.
TEST_F(HostFunctionsThreadTest, RequestsThatWaitGoWithTheEngine) {
    constexpr uint32_t kOpenProject = 2067;
    const Held<AppRefCore> application = ApplicationOf(*context);
    MethodRequest outer;
    // Starts at -1, which is neither success nor the 42 expected, so a call that gave no answer is
    // noticed.
    std::atomic<MgErr> result{-1};
    std::thread host;
    EXPECT_EQ(0, RunInTurn(*application, true, outer, [&](MethodRequest&) {
                  host = std::thread([&] {
                      uint32_t project = 0;
                      AutoPath path;
                      void* const values[] = {&project, path.Var()};
                      result = qx.InvokeAppMethod(ItsApplication(), kOpenProject, 2, values, nullptr);
                  });
                  // The engine may end only once the request is in the queue; earlier, the call
                  // could come too late to be one that waits.
                  EXPECT_TRUE(PumpUntil([] { return CountWaitingRequests() > 0; }));
                  // Done while this thread still has the turn, so the request can't simply run.
                  // Ending the engine answers it with 42, and without that answer join() would not
                  // return.
                  EndService();
                  host.join();
                  return MgErr{kErrNone};
              }));
    EXPECT_EQ(42, result);
    EXPECT_EQ(0u, CountWaitingRequests());
    EXPECT_NE(0, qx.CallVI(1, 0, nullptr, text));
    EXPECT_STREQ("The engine has ended, or InitQXClient hasn't started it.", text);
}

using HostTextsThreadTest = InUTF8<HostFunctionsThreadTest>;
TEST_F(HostTextsThreadTest, LongTextsEndWithAWholeLetter) {
    std::string why = "/";
    for (int32_t i = 0; i < 100; i++) why += "\u20AC";
    EXPECT_EQ(7, AnswerHost(7, why, text));
    // The text has 1 + 100 * 3 bytes and the buffer room for 255 and the closing zero. 1 + 84 * 3
    // = 253 fit; an 85th letter would need 256, so it is left out whole.
    EXPECT_EQ(why.substr(0, 253), text);
}

std::atomic<bool> gIsInside, gMayEnd;
int64_t WaitInside(DSHeader*, QE*, int64_t state) {
    gIsInside = true;
    ThSleep(1);
    // While gMayEnd is false it returns the state it came with and not the end, so the VI is still
    // running when the engine goes.
    return gMayEnd ? kEndOfDiagram : state;
}
// A program that waits gives its thread back each time, so that it can be aborted.
TEST_F(HostFunctionsThreadTest, ACallThatIsUnderWayEndsWithTheEngine) {
    CalledVI waits(WaitInside, *context, {}, "Waits.vi");
    gIsInside = gMayEnd = false;
    uint32_t vi = 0;
    QXHostParameter* values;
    QXHostType pane;
    ASSERT_EQ(0, qx.OpenVIRefByName(ItsApplication(), "Waits.vi", 0, 0, &vi, &values, &pane, text));
    std::atomic<MgErr> result{-1}, second{-1};
    std::thread host([&] { result = qx.CallVI(vi, 0, nullptr, nullptr); });
    // The second call has to find the first one inside the VI, or it might be the one that runs.
    EXPECT_TRUE(PumpUntil([] { return gIsInside.load(); }));
    std::thread other([&] { second = qx.CallVI(vi, 0, nullptr, nullptr); });
    // Joined without pumping, as the call is refused at once and needs nothing from this thread.
    other.join();
    EXPECT_EQ(1000, second) << "two threads would share the values";
    // Ends the VI between two of its steps; the first call then returns 1039, which is read only
    // after its thread has been joined.
    EndService();
    host.join();
    EXPECT_EQ(1039, result);
    EXPECT_EQ(42, qx.CloseVIRef(&vi)) << "nobody answers any more";
}

std::atomic<bool> gIsStep;
int64_t AskWhetherItIsAStep(DSHeader* program, QE*, int64_t) {
    // The question is put on the UI thread, where panels would ask it; OnHostThread() keeps that
    // thread pumping meanwhile.
    CallOnUIThread([program] {
        gIsStep = RunsForHostStep(*program->vi);
        return MgErr{kErrNone};
    });
    return kEndOfDiagram;
}
TEST_F(HostFunctionsThreadTest, PanelsKnowTheStepsOfAHost) {
    CalledVI asks(AskWhetherItIsAStep, *context, {}, "Asks.vi");
    OnHostThread([&] {
        uint32_t vi = 0;
        QXHostParameter* values = nullptr;
        QXHostType pane = nullptr;
        ASSERT_EQ(0, qx.OpenVIRefByName(ItsApplication(), "Asks.vi", 0, 0, &vi, &values, &pane, text)) << text;
        // True comes first, so that the second call also shows that the flag belongs to one call
        // and doesn't stay with the VI.
        for (const bool isStep : {true, false}) {
            EXPECT_EQ(0, qx.CallVI(vi, isStep ? kQXCallIsStep : 0, qx.GetThread(), text)) << text;
            EXPECT_EQ(isStep, gIsStep);
        }
        EXPECT_EQ(0, qx.CloseVIRef(&vi));
    });
}

TEST_F(HostFunctionsThreadTest, PropertiesAndMethodsHaveTypes) {
    const OpenTable table;
    CalledVI twice(Twice, *context, {}, "Twice.vi");
    OnHostThread([&] {
        uint32_t vi = 0;
        ASSERT_EQ(0, qx.OpenVIRefByName(ItsApplication(), "Twice.vi", 0, 0, &vi, nullptr, nullptr, text));
        constexpr uint32_t kName = 500, kReservation = 504, kMakeGuid = 2207, kExecState = 562;
        AutoDSHandle<LStrHandle> name, guid;
        EXPECT_EQ(0, qx.GetVIProperty(vi, kName, name.Var(), text)) << text;
        EXPECT_EQ("Twice.vi", StrOf(name.Get()));
        // Starts with a value that isn't expected, so that the 0 must have been written by the
        // call.
        uint32_t reserved = 99;
        EXPECT_EQ(0, qx.GetVIProperty(vi, kReservation, &reserved, text));
        EXPECT_EQ(0u, reserved);
        EXPECT_EQ(1029, qx.SetVIProperty(vi, kExecState, &reserved, text));
        // One pointer for each value of the method, the result first.
        void* const values[] = {guid.Var()};
        EXPECT_EQ(0, qx.InvokeAppMethod(ItsApplication(), kMakeGuid, 1, values, text)) << text;
        QXGuidType made;
        EXPECT_TRUE(BracedTextToGuid(StrOf(guid.Get()), &made)) << "as projects take it";
        EXPECT_EQ(5u, qx.GetNumberCode(qx.GetVIPropertyType(kReservation)));
        constexpr uint32_t kPanel = 573, kConnectorPane = 574, kXWindow = 671;
        for (const uint32_t id : {kPanel, kConnectorPane}) EXPECT_NE(nullptr, qx.GetVIPropertyType(id)) << id;
        // All bits are set beforehand: an answer of only 32 bits would leave the upper half as it
        // is and fail the check for 0.
        uint64_t window = ~uint64_t{};
        EXPECT_EQ(0, qx.GetVIProperty(vi, kXWindow, &window, text));
        EXPECT_EQ(0u, window) << "all of it";
        EXPECT_EQ(nullptr, qx.GetVIPropertyType(1));
        EXPECT_NE(nullptr, qx.GetProjectPropertyType(0x27109401));
        EXPECT_NE(nullptr, qx.GetItemPropertyType(0x35B53C01));
        EXPECT_NE(nullptr, qx.GetLibraryPropertyType(0x4D10E800));
        EXPECT_NE(nullptr, qx.GetLibraryPropertyType(0x35B53C01)) << "as of any item";
        EXPECT_NE(nullptr, qx.GetProjectMethodType(0x27109006, 1));
        EXPECT_EQ(0, qx.CloseVIRef(&vi));
    });
}

// The same cluster and array, through both tables.
TEST_F(HostFunctionsThreadTest, ValuesAreWalkedByTheirTypes) {
    const StartTypes types;
    const TDImpPtr cluster = (MakeClusterTD() << GetInt16TDR() << GetFloat64TDR() << GetInt32TDR()).Canonical();
    const TDImpPtr array = GetInt32ArrayTDR();
    const QXHostType handle = qx.GetTypeHandle(&cluster);
    uint32_t size = 0;
    void* const value = qx.NewData(handle, &size);
    // The 16-bit number is at 0, the double at 8 because it is aligned to 8, and the last number
    // at 16. Its end at 20 is rounded up to 24, so that clusters can follow each other in an
    // array.
    EXPECT_EQ(24u, size);
    QXHostType element = nullptr;
    EXPECT_EQ(static_cast<uint8_t*>(value) + 8, qx.GetClusterElement(handle, value, 1, &element));
    EXPECT_EQ(9u, qx.GetNumberCode(element));
    // The elements are 0 to 2, and an index behind them gives no address.
    EXPECT_EQ(nullptr, qx.GetClusterElement(handle, value, 3, &element));
    EXPECT_EQ(0, qx.DisposeData(value));

    const auto record = [](const TDImpPtr& type) { return TypeForHost(HostTypeForm::kRecord, type); };
    QXHostType at = old.GetFirstClusterType(record(cluster));
    // Moves "at" to the next element and returns its offset, reckoned from the offset of the one
    // before: 0 gives 8, and 8 gives 16.
    uint32_t offset = old.GetNextClusterType(&at, 0);
    EXPECT_EQ(8u, offset);
    EXPECT_EQ(16u, old.GetNextClusterType(&at, offset));
    old.GetNextClusterType(&at, 16);  // as loops do behind the last one

    const QXHostType arrayHandle = qx.GetTypeHandle(&array);
    UHandle numbers = qx.NewArray(arrayHandle, 3);
    ASSERT_NE(nullptr, numbers);
    // The count takes the first 4 bytes, so element 2 is at 4 + 2 * 4 = 12, and element 1 in the
    // walk below at 8.
    EXPECT_EQ(*numbers + 12, qx.GetArrayElement(arrayHandle, numbers, 2, &element));
    QXHostType type = record(array);
    int32_t step = 0;
    void* const first = old.GetFirstArrayElement(&type, numbers, &step);
    EXPECT_EQ(*numbers + 8, old.GetNextArrayElement(first, step));
    const TDImpPtr table = MakeArrayTD(2, GetInt32TDR()).Canonical();
    EXPECT_EQ(nullptr, qx.NewArray(qx.GetTypeHandle(&table), 3)) << "of two dimensions";
    // Frees the array and sets the variable to nullptr, so there is nothing left to dispose of.
    EXPECT_EQ(0, qx.DeflateData(arrayHandle, &numbers));
    EXPECT_EQ(nullptr, numbers);
    // Made just before the call, so that the one message counted is that of the missing array.
    DebugCapture capture;
    EXPECT_EQ(nullptr, qx.GetFirstArrayElement(&type, nullptr, &step));
    EXPECT_EQ(1u, DebugCapture::Messages().size());
}

}  // namespace
