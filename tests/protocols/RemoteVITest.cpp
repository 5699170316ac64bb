/*
 * Gives messages to two remote objects, one of a program that runs here and one of its mirror
 * under another domain, and checks what they make of them. Both live in one process, and the
 * mirror is told the server's reference. Receive writes a transaction by hand and puts it straight
 * into an object's own channel, so most tests need no connection. The effects are read from the
 * values, flags and execution state of the VIs. The last test joins the two with a link, so that a
 * change at one end reaches the other.
 */
#include "protocols/RemoteVI.h"

#include "DebugCapture.h"
#include "execsys/RunningVIs.h"
#include "execsys/SuspendedCalls.h"
#include "mgcore/BinData.h"
#include "remote/Counters.h"
#include "vi/FPDCODataInterface.h"

namespace {

using Bytes = std::vector<uint8_t>;

class RemoteVIThreadTest : public VIRunsThreadTest {
protected:
    // Ends at once, so gDone is the number of runs.
    static int64_t Counts(DSHeader*, QE*, int64_t) {
        gDone++;
        return kEndOfDiagram;
    }
    RemoteVIThreadTest() {
        for (LoadedVI* const one : {&program, &mirrored}) {
            one->Init();
            EXPECT_EQ(0, one->vi.FPData().Init(one->vi));
        }
        mirror.SetServerRef(server.GetSelfRef());
    }
    // The body of a destructor runs before the members go, so the remote objects are forgotten
    // while their VIs still exist.
    ~RemoteVIThreadTest() override {
        for (const LoadedVI* const one : {&program, &mirrored}) ForgetRemoteVIObj(one->vi);
    }
    // What the other machine says to one of them.
    static MgErr Receive(RemoteVIObj& object, uint32_t id, std::initializer_list<uint32_t> numbers, Bytes data = {}) {
        Bytes bytes;
        const auto write = [&bytes](uint32_t number) {
            // Highest byte first: 0x102 becomes 0, 0, 1, 2.
            for (int32_t shift = 24; shift >= 0; shift -= 8) bytes.push_back(static_cast<uint8_t>(number >> shift));
        };
        // Six numbers make up the head, 24 bytes, of which the object's ServerRef and the method's
        // id vary. Arguments and raw data follow without a gap.
        for (const uint32_t number : {0u, 0u, object.ServerRef(), 1u, id, 0u}) write(number);
        for (const uint32_t number : numbers) write(number);
        bytes.insert(bytes.end(), data.begin(), data.end());
        return object.OwnChannel().ReceiveFlat(object.Domain(), bytes.data(), bytes.size(), 0);
    }
    static int32_t ValueOf(LoadedVI& one) {
        int32_t value = 0;
        ReadDCOTransferData(one.Get(), 0, &value, kReadAlways, nullptr, nullptr);
        return value;
    }
    static constexpr uint64_t kElsewhere = 77;
    const std::vector<Terminal> number = {{GetInt32TDR(), false}};
    LoadedVI program{Counts, number}, mirrored{Counts, number, {}, {}, "Test.vi", kElsewhere};
    // Members are made in the order in which they are declared, so number has to stand before the
    // two VIs, and these before the references to their remote objects.
    RemoteVIObj &server = EnsureRemoteVIObj(program.vi, true), &mirror = EnsureRemoteVIObj(mirrored.vi, false);
};

TEST_F(RemoteVIThreadTest, OnlyTheMachineThatRunsItStartsAProgram) {
    // The mirror accepts the message without an error, but nothing runs there.
    EXPECT_EQ(0, Receive(mirror, kGoPrivate, {}));
    EXPECT_EQ(kVIIsIdle, mirrored.vi.GetExecState());
    EXPECT_EQ(0, Receive(server, kGoPrivate, {}));
    WaitUntilIdle(program);
    EXPECT_EQ(1, gDone);
    for (LoadedVI* const one : {&program, &mirrored}) {
        RemoteVIObj& object = *FindRemoteVIObj(one->vi);
        EXPECT_EQ(0, Receive(object, kSetDSRunningFlagPrivate, {1}));
        // The news that a program runs matters to the mirror alone: its isBusy becomes 1, while
        // that of the program stays 0.
        EXPECT_EQ(one == &mirrored, (*one)->isBusy);
        (*one)->isBusy = 0;
    }
}

TEST_F(RemoteVIThreadTest, ValuesComeWholeOrNotAtAll) {
    DebugCapture messages;
    // A length of four bytes comes before the value: here 4, and then 0x102.
    EXPECT_EQ(0, Receive(server, kUpdateDCOFromOpData, {0}, {0, 0, 0, 4, 0, 0, 1, 2}));
    EXPECT_EQ(0x102, ValueOf(program));
    // Length and bytes agree, but three bytes are no int32: no error, and the old value stays. The
    // next two claim more bytes than there are, and this is an error.
    EXPECT_EQ(0, Receive(server, kUpdateDCOFromOpData, {0}, {0, 0, 0, 3, 0, 0, 7}));
    EXPECT_NE(0, Receive(server, kUpdateDCOFromOpData, {0}, {0, 0, 0, 5, 0, 0, 0, 7}));
    EXPECT_NE(0, Receive(server, kUpdateDCOFromOpData, {0}, {0xFF, 0xFF, 0xFF, 0xFF, 0, 0, 0, 7}));
    // There is no control 9, which is passed over without an error.
    EXPECT_EQ(0, Receive(server, kUpdateDCOFromOpData, {9}, {0, 0, 0, 4, 0, 0, 0, 7}));
    EXPECT_EQ(0x102, ValueOf(program));
    // With UINT32_MAX in place of a control's number, control 0 goes back to its default, which is
    // 0.
    EXPECT_EQ(0, Receive(server, kSetDefaultValPrivate, {UINT32_MAX, 0}));
    EXPECT_EQ(0, ValueOf(program));

    // What a panel is to show: a value, behind as many histories of charts as it says.
    const auto shown = [this] { return mirrored.vi.FPData().GetDCORecord(0)->operate.GetInt32(); };
    EXPECT_EQ(0, Receive(mirror, kUpdateDCOFromExecData, {0, 0, 4, 1}, {0, 0, 0, 4, 0, 0, 0, 8}));
    EXPECT_EQ(8, shown());
    // The third number is 5 where the message above has 4, and the next one claims 0x55555555
    // histories, far more than its bytes can hold. Both are dropped without an error, and the 8
    // stays.
    EXPECT_EQ(0, Receive(mirror, kUpdateDCOFromExecData, {0, 0, 5, 1}, {0, 0, 0, 4, 0, 0, 0, 9}));
    EXPECT_EQ(0, Receive(mirror, kUpdateDCOFromExecData, {0, 0x55555555, 4, 1}, {0, 0, 0, 4, 0, 0, 0, 9}));
    EXPECT_EQ(8, shown());
}

TEST_F(RemoteVIThreadTest, EveryMethodIsUnderstoodOnBothEnds) {
    DebugCapture messages;
    const struct {
        // The number of arguments, of four bytes each. Method 28 takes two: eight zeros are
        // understood, and seven are refused.
        uint32_t id, arguments;
    } cases[] = {{28, 2}, {29, 0}, {30, 0}, {31, 0}, {34, 1}, {35, 0}, {39, 3}, {40, 4}, {41, 1}, {42, 2}, {43, 2}};
    for (RemoteVIObj* const object : {&server, &mirror}) {
        for (const auto& [id, arguments] : cases) {
            const Bytes zeros(4 * arguments);
            EXPECT_EQ(0, Receive(*object, id, {}, zeros)) << id;
            // Without arguments there is nothing to cut off, and size() - 1 would wrap around to a
            // huge number.
            if (!arguments) continue;
            EXPECT_NE(0, Receive(*object, id, {}, Bytes(zeros.size() - 1))) << id;
        }
        EXPECT_EQ(kVIIsIdle, object->vi->GetExecState());
    }
    const uint8_t& flags = GetTransferBuffer(program.Get(), *GetFPDCOInfo(program.Get(), 0))->opFlags;
    // The second number sets bits and the third one clears them: 5 and 2 make 7, and without 4
    // that leaves 3.
    EXPECT_EQ(0, Receive(server, kFPDCOOpFlagsSetPrivate, {0, 5, 0, 0}));
    EXPECT_EQ(0, Receive(server, kFPDCOOpFlagsSetPrivate, {0, 2, 4, 0}));
    EXPECT_EQ(3, flags);
}

TEST_F(RemoteVIThreadTest, BothEndsStopAtTheirCalls) {
    const MirrorLink link(server, mirror);
    // Switched on at one end and off at the other, so that each direction has a change to carry.
    SetSuspendOnCall(program.vi, true);
    EXPECT_TRUE(IsSuspendOnCall(mirrored.vi));
    mirror.builder.SetServerRef(mirror.ServerRef());
    SetSuspendOnCall(mirrored.vi, false);
    EXPECT_FALSE(IsSuspendOnCall(program.vi));
}

}  // namespace
