// A host uses an application on another machine: another context of this process, behind a real connection.
#include <thread>

#include "Texts.h"
#include "hosts/HostBridge.h"
#include "panel/PanelOfVI.h"
#include "protocols/TSClient.h"
#include "qxrt/Hosts.h"
#include "qxrt/Strings.h"
#include "tdcore/QXDataPtr.h"
#include "typedesc/CompatibilityTypes.h"
#include "typedesc/Table.h"
#include "vi/Above.h"
#include "vi/FPDCODataInterface.h"

namespace {

// Serves a context over a connection and holds the host's service beside it. The base class is
// built first and destroyed last, so the service is released while the served context is still
// there.
class HostsElsewhereThreadTest : public ServedThreadTest {
protected:
    HostsElsewhereThreadTest() { EXPECT_EQ(0, GetHostService()->Acquire()); }
    ~HostsElsewhereThreadTest() override { GetHostService()->Release(); }
    template <class Function>
    void OnHostThread(Function function) {
        std::atomic<bool> hasEnded{false};
        std::thread host([&] {
            function();
            hasEnded = true;
        });
        // The other side of the connection is in this process too, so this thread has to keep
        // pumping while the host waits for answers.
        EXPECT_TRUE(PumpUntil([&] { return hasEnded.load(); }));
        host.join();
    }
    const QXHostFunctions& qx = *GetCInterfaceFunctionTable();
    char text[256] = {};
};

TEST_F(HostsElsewhereThreadTest, AVIThereIsCalledLikeOneHere) {
    CalledVI twice(Twice, *context, {}, "Twice.vi", Named());
    // Runs twice, so it opens and closes references of its own each time and leaves nothing open
    // for the second run.
    const auto use = [&] {
        uint32_t application = 0, vi = 0;
        // A connection that fails leaves 0 in the variable and a reason in the text.
        EXPECT_NE(0, qx.OpenAppRef("127.0.0.1", 1, 5000, &application, text));
        EXPECT_EQ(0u, application);
        EXPECT_NE('\0', text[0]);
        ASSERT_EQ(0, qx.OpenAppRef("127.0.0.1", Port(), 20000, &application, text)) << text;
        EXPECT_EQ(1004, qx.OpenVIRefByName(application, "None.vi", 0, 0, &vi, nullptr, nullptr, text));
        QXHostParameter* values = nullptr;
        QXHostType pane = nullptr;
        // Given places for the values and the pane, opening also reserves the VI, so the calls
        // below need no ReserveVI(). The table is read and written here, though the VI runs there.
        ASSERT_EQ(0, qx.OpenVIRefByName(application, "Twice.vi", 0, 0, &vi, &values, &pane, text)) << text;
        for (int32_t i = 1; i < 4; i++) {
            *static_cast<int32_t*>(values[0].value) = i;
            values[0].kind = 0;
            EXPECT_EQ(0, qx.CallVI(vi, 0, qx.GetThread(), text)) << text;
            EXPECT_EQ(2 * i, *static_cast<int32_t*>(values[1].value));
        }
        // The calls above have returned, so nothing is running; aborting is no error then.
        EXPECT_EQ(0, qx.InvokeVIMethod(vi, kQXAbortVI, 0, nullptr, text)) << text;
        AutoDSHandle<LStrHandle> name;
        EXPECT_EQ(0, qx.GetVIProperty(vi, 500, name.Var(), text)) << text;
        EXPECT_EQ("Twice.vi", StrOf(name.Get()));
        // The number 7 in 32 bits, highest byte first. The length is given because the text begins
        // with zero bytes, where a C string would end.
        const std::string seven("\0\0\0\7", 4);
        AutoDSHandle<LStrHandle> value, read;
        AutoDSHandle<> type;
        // The handle that held the name of the VI is filled again, now with the name of the
        // control.
        EXPECT_EQ(0, LStrFromPtr(name.Var(), 6, reinterpret_cast<const uint8_t*>("number")));
        void* get[] = {value.Var(), name.Var(), type.Var()};
        EXPECT_EQ(0, qx.InvokeVIMethod(vi, kQXGetControl, 3, get, text)) << text;
        EXPECT_EQ(4u, StrOf(value.Get()).size());
        EXPECT_EQ(0, LStrFromPtr(value.Var(), 4, reinterpret_cast<const uint8_t*>(seven.data())));
        // The method has no result, hence the nullptr in the first place. The type is the one that
        // reading gave, and goes back with the new value.
        void* set[] = {nullptr, name.Var(), type.Var(), value.Var()};
        EXPECT_EQ(0, qx.InvokeVIMethod(vi, kQXSetControl, 4, set, text)) << text;
        // Read into a fresh handle: value already holds the seven and would pass the check even if
        // nothing came back.
        get[0] = read.Var();
        EXPECT_EQ(0, qx.InvokeVIMethod(vi, kQXGetControl, 3, get, text)) << text;
        EXPECT_EQ(seven, StrOf(read.Get()));
        EXPECT_EQ(0, qx.CloseVIRef(&vi));
        EXPECT_EQ(0, qx.CloseAppRef(&application));
    };
    OnHostThread(use);
    use();  // on the thread of the user interface, too
    // Closing is finished only when the other side has dealt with it, which needs this thread. The
    // VI goes at the end of the test, so its references have to be gone before.
    EXPECT_TRUE(PumpUntil([&] { return !VIHasReferences(twice.vi) && !CountTSConnections(); }));
}

// The host doesn't tell the types of these values.
TEST_F(HostsElsewhereThreadTest, ItPlacesAPanelThereAndReadsAllItsValues) {
    constexpr uint32_t kAllFlatValues = 1020, kAllValues = 1053, kGetRunPlace = 1093, kPlaceRuns = 1098;
    constexpr uint32_t kPaneData = 565, kLibraryVersion = 694, kNoProperty = 499;
    const OpenTable table;
    struct Types {
        // Declared before the VI, so that the types are disposed of after it.
        Types() { EXPECT_EQ(0, NewTypeManager()); }
        ~Types() { DisposeTypeManager(); }
    } const itsTypes;
    CalledVI twice(Twice, *context, {}, "Twice.vi", Named());
    // Two numbers, which are the two elements that the checks below find in each array of values.
    SetPanelTypes(twice.vi, {GetInt32TDR(), GetInt32TDR()});
    ASSERT_EQ(0, twice.vi.FPData().Init(twice.vi));
    LoadPanelOf(twice.vi, 2);
    OnHostThread([&] {
        uint32_t application = 0, vi = 0;
        ASSERT_EQ(0, qx.OpenAppRef("127.0.0.1", Port(), 20000, &application, text)) << text;
        ASSERT_EQ(0, qx.OpenVIRefByName(application, "Twice.vi", 0, 0, &vi, nullptr, nullptr, text)) << text;
        // The second mode shows how much is written: it stays -1 only if the answer takes no more
        // than its 16 bits.
        int16_t corner[] = {130, 140}, size[] = {300, 200}, mode[] = {0, -1}, readCorner[2] = {}, readSize[2] = {};
        void* place[] = {nullptr, corner, size};
        EXPECT_EQ(0, qx.InvokeVIMethod(vi, kPlaceRuns, 3, place, text)) << text;
        void* read[] = {nullptr, mode, readCorner, readSize};
        EXPECT_EQ(0, qx.InvokeVIMethod(vi, kGetRunPlace, 4, read, text)) << text;
        EXPECT_EQ(4, mode[0]);
        EXPECT_EQ(-1, mode[1]) << "it has 16 bits";
        EXPECT_TRUE(std::ranges::equal(corner, readCorner));
        EXPECT_TRUE(std::ranges::equal(size, readSize));
        for (const uint32_t method : {kAllFlatValues, kAllValues}) {
            // The caller brings data of the type that belongs to the method: entry 186 for all
            // values and 185 for the flat ones.
            QXLocalValue all(GetCompatibilityTableTDR(method == kAllValues ? 186 : 185));
            uint8_t areControls = 1;
            void* values[] = {all.data, &areControls};
            EXPECT_EQ(0, qx.InvokeVIMethod(vi, method, 2, values, text)) << text;
            EXPECT_EQ(2, all.ArrayElementCount());
        }
        QXLocalValue pane(GetCompatibilityTableTDR(196));
        EXPECT_EQ(0, qx.GetVIProperty(vi, kPaneData, pane.data, text)) << text;
        // The values are in an array within the cluster, at index 3.
        EXPECT_EQ(2, pane.Element(3).ArrayElementCount());
        uint16_t version[4];
        EXPECT_EQ(1631, qx.GetVIProperty(vi, kLibraryVersion, version, text)) << "it has no library";
        // An unknown property gives 1028, which tells it apart from a known one that has no answer
        // here, 1631 above.
        EXPECT_EQ(1028, qx.GetVIProperty(vi, kNoProperty, version, text));
        uint8_t activates = 1;
        int32_t state = 2;
        void* open[] = {nullptr, &activates, &state};
        // The error is about the state, the last of the three values, so getting it proves that
        // the values went over the connection.
        EXPECT_EQ(kErrNoWindowState, qx.InvokeVIMethod(vi, kQXOpenPanel, 3, open, text)) << "the state gets there";
        EXPECT_EQ(0, qx.CloseVIRef(&vi));
        EXPECT_EQ(0, qx.CloseAppRef(&application));
    });
}

TEST_F(HostsElsewhereThreadTest, AVIThereRunsByItselfUnlessItIsReserved) {
    CalledVI twice(Twice, *context, {}, "Twice.vi", Named());
    ASSERT_EQ(0, MakeEmptyPanel(twice.vi, 0));
    OnHostThread([&] {
        uint32_t application = 0, vi = 0;
        ASSERT_EQ(0, qx.OpenAppRef("127.0.0.1", Port(), 20000, &application, text)) << text;
        // Opened without places for values, so it isn't reserved and can run by itself.
        ASSERT_EQ(0, qx.OpenVIRefByName(application, "Twice.vi", 0, 0, &vi, nullptr, nullptr, text)) << text;
        // The method returns only when the VI has ended, so gDone can be compared directly after
        // it.
        uint8_t waits = 1;
        void* run[] = {nullptr, &waits};
        const int before = gDone;
        EXPECT_EQ(0, qx.InvokeVIMethod(vi, kQXRunVI, 2, run, text)) << text;
        EXPECT_EQ(before + 1, gDone);
        EXPECT_EQ(1027, qx.CallVI(vi, 0, qx.GetThread(), text));
        // Two rounds show that a reservation can be given back and taken again; the table is
        // fetched anew in each.
        for (int32_t i = 1; i < 3; i++) {
            QXHostParameter* values = nullptr;
            QXHostType pane = nullptr;
            ASSERT_EQ(0, qx.ReserveVI(vi, &values, &pane, text)) << text;
            // While it is reserved, running it by itself is refused with 1000, and CallVI() works.
            // After UnreserveVI() it is the other way round.
            EXPECT_EQ(1000, qx.InvokeVIMethod(vi, kQXRunVI, 2, run, text));
            *static_cast<int32_t*>(values[0].value) = i;
            values[0].kind = 0;
            EXPECT_EQ(0, qx.CallVI(vi, 0, qx.GetThread(), text)) << text;
            EXPECT_EQ(2 * i, *static_cast<int32_t*>(values[1].value));
            EXPECT_EQ(0, qx.UnreserveVI(vi, text)) << text;
            EXPECT_EQ(0, qx.InvokeVIMethod(vi, kQXRunVI, 2, run, text)) << text;
        }
        EXPECT_EQ(0, qx.CloseVIRef(&vi));
        EXPECT_EQ(0, qx.CloseAppRef(&application));
    });
}

}  // namespace
