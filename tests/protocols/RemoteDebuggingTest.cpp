// The engine is debugged by another machine, of which a mirror of the VI's debugger does the work here.
#include "protocols/RemoteDebugging.h"

#include "context/ContextConfig.h"
#include "debugger/VIDebugger.h"
#include "execsys/NodesOfPrograms.h"
#include "mgcore/BinData.h"
#include "protocols/DebugRequests.h"
#include "protocols/PanelViewer.h"
#include "protocols/ServedVIs.h"
#include "server/Above.h"
#include "vi/VISet.h"

namespace {

// The mirror and ReceiveFlat are both given this number. Engine and mirror share one process here,
// so it tells their objects apart.
constexpr uint64_t kOtherMachine = 77;

// The other machine's end: what its debugger does goes over the line.
class HostChannel final : public RChannel {
public:
    explicit HostChannel(PanelViewer& line) : m_line(line) {}
    // The buffer is made exactly as long as FlatSize says, so FlatSize and Flatten must be given
    // the same second argument. A line that has broken isn't noticed here but by whoever reads
    // from it next.
    MgErr SendTransaction(const RTransaction& transaction) override {
        auto data = std::make_shared<FPData>();
        data->bytes.resize(transaction.FlatSize({}));
        StaticOutputBuf buffer(data->bytes.data(), data->bytes.size());
        BinDataWriter out(&buffer, GetSwappingEndianizer());
        transaction.Flatten(out, {});
        m_line.Send(kFPRTransaction, 0, data);
        return kErrNone;
    }
    // The mirror has to get by with transactions: a method that it tried to send would come back
    // as an error.
    MgErr SendMethod(uint32_t, const RMethod&) override { return kErrNotSupported; }
    // Hands one transaction from the line to the mirror's side. ASSERT_TRUE leaves just this
    // method, so a caller that loops has to look at HasFatalFailure, or it would go on for ever
    // after the line has ended.
    void TakeNext() {
        const FPMsgInfo message = m_line.ReadUntil(kFPRTransaction);
        ASSERT_TRUE(message.content);
        const FPBytes& bytes = message.As<FPData>().bytes;
        EXPECT_EQ(0, ReceiveFlat(kOtherMachine, bytes.data(), bytes.size(), GetSelfRef()));
    }

private:
    PanelViewer& m_line;
};

class RemoteDebuggingThreadTest : public PanelsThreadTest {
protected:
    // Changes only the access list in a copy of the configuration of context 0. The assertions end
    // this method but not the test, which is why callers wrap it in ASSERT_NO_FATAL_FAILURE.
    void Listen(std::vector<std::string> access) {
        ContextConfig config = *GetContextConfig(0);
        config.debugAccess = std::move(access);
        SetContextConfig(*context, std::move(config));
        // The refused start comes first, so the one below also shows that a refusal leaves nothing
        // behind that would stand in its way.
        EXPECT_EQ(58, StartRemoteDebugServer(*context, false)) << "the application doesn't want it";
        ASSERT_EQ(0, StartRemoteDebugServer(*context, true));
        ASSERT_NE(0, GetRemoteDebugPort(*context));
        const std::string name = GetRemoteDebugServiceName(*QXContext::Find(*context));
        EXPECT_TRUE(name.starts_with("Zuldan/Qarnix/Built Application/22.0/RemoteDebug/qxrt_tests")) << name;
    }
    // Runs after a test that has stopped the server itself, too, so stopping has to bear being
    // repeated.
    ~RemoteDebuggingThreadTest() override { StopRemoteDebugServer(*context); }
};

// Goes through a whole session: greeting, sending the VI, a breakpoint, two steps and the end of
// the line. gDone shows how far the program has come: 1 at the breakpoint, 2 after the step, 3 at
// its end.
TEST_F(RemoteDebuggingThreadTest, AProgramIsSteppedFromAnotherMachine) {
    LoadedVI program(CountNodes, {}, {}, {}, "Test.vi", *context);
    MakeDebuggable(program, 4);
    program.Init();
    VirtualInstrument& vi = program.vi;
    ASSERT_NO_FATAL_FAILURE(Listen({"+127.0.0.1"}));
    PanelViewer line(GetRemoteDebugPort(*context), PumpFor);
    ASSERT_TRUE(line.connection);
    line.Greet();
    EXPECT_EQ(0, line.ReadUntil(kFPServerSaysHello).error);
    EXPECT_TRUE(GetDebugConnectionOfContext(*context));
    PanelViewer second(GetRemoteDebugPort(*context), PumpFor);
    second.Greet();
    // The second viewer does get a connection and an answer to his greeting, but the answer is an
    // error, and the first one stays in charge.
    EXPECT_EQ(1443, second.ReadUntil(kFPServerSaysHello).error) << "one at a time";

    ServedVI served;
    ASSERT_EQ(0, FPServerOpenRef(*line.connection, vi, 0, &served));
    const uint32_t key = served.record->viRef;
    line.Send(kFPClientDownloadVIAck, key);
    // Once the VI is acknowledged, the engine asks for the flags of its nodes, and from then on
    // the VI belongs to this connection.
    EXPECT_EQ(key, line.ReadUntil(kFPReqNodeHiliteFlags).viKey);
    EXPECT_EQ(line.connection.get(), GetDebugConnectionOfVI(vi));
    const std::shared_ptr<VIDebugger> debugger = GetVIDebugger(&vi);
    const auto mirror = std::make_shared<VIDebugger>(nullptr, kOtherMachine, false);
    // What the mirror sends has to name the real debugger, so it needs that one's Id before it
    // sends anything.
    mirror->SetServerRef(debugger->Id());
    HostChannel host(line);
    // The mirror keeps a plain pointer and is destroyed after host, as it was made before it. So
    // host has to be removed again before the test ends.
    mirror->AddObserver(&host);

    // Breakpoints come as flags of all nodes, or one by one.
    auto flags = std::make_shared<FPData>();
    flags->bytes = GetNodeFlags(program.Get());
    ASSERT_LE(4 * 8u, flags->bytes.size());
    // There are eight bytes for a node, so this is byte 5 of node 2, at offset 21. IsStopNode(2)
    // below shows that it is the breakpoint.
    flags->bytes[2 * 8 + 5] = 1;
    line.Send(kFPRetHiliteFlags, key, flags);
    EXPECT_EQ(0, line.ReadUntil(kFPRetHiliteFlagsAck).error);
    EXPECT_TRUE(debugger->state.IsStopNode(2));
    auto damaged = std::make_shared<FPData>(*flags);
    // One byte too few: the message is answered with an error instead of being taken as far as it
    // goes.
    damaged->bytes.pop_back();
    line.Send(kFPRetHiliteFlags, key, damaged);
    EXPECT_EQ(42, line.ReadUntil(kFPRetHiliteFlagsAck).error);

    gDone = 0;
    ASSERT_EQ(0, vi.Execution().Go());
    while (mirror->state.IsPendingQueueEmpty() && !HasFatalFailure()) host.TakeNext();
    EXPECT_EQ(1, gDone);
    EXPECT_EQ(2u, mirror->state.FirstPending()->words.firstIdx);
    const FPBytes waiting = GetNodeFlags(program.Get());
    const size_t behindNodes = 8 * size_t(program->nHiliteTableEntries);
    // Behind the eight bytes of each node come words of four bytes, counted from 1. For qeIndex 1
    // the offset is behindNodes + 3, the last byte of the first word.
    EXPECT_EQ(3, waiting.at(behindNodes + 4 * mirror->state.FirstPending()->words.qeIndex - 1)) << "it goes on there";
    // The step goes from the mirror through host and the line to the engine, which carries it out
    // while the test pumps. So the count is waited for, not read at once.
    mirror->FireNode(*mirror->state.FirstPending());
    EXPECT_TRUE(PumpFor([] { return gDone == 2; }));
    while (mirror->state.IsPendingQueueEmpty() && !HasFatalFailure()) host.TakeNext();
    EXPECT_TRUE(debugger->StandsStill());

    // Who debugs has gone, and the program goes on when its user says so.
    mirror->RemoveObserver(&host);
    line.HangUp();
    EXPECT_TRUE(PumpFor([&] { return line.IsClosed(); }));
    EXPECT_FALSE(GetDebugConnectionOfVI(vi));
    // The connection's observer has gone with it, and one other remains.
    EXPECT_EQ(1u, debugger->state.CountObservers());
    ASSERT_EQ(0, TestSetInsert(vi));
    ContinuePausedVIs(*context);
    TestSetRemove(vi);
    EXPECT_TRUE(PumpFor([&] { return vi.GetExecState() == kVIIsIdle; }));
    EXPECT_EQ(3, gDone);
}

TEST_F(RemoteDebuggingThreadTest, ProgramsDontWaitForWhatNeverComes) {
    CalledVI program(Twice, *context, {}, "Test.vi");
    Open(program, 0);
    ASSERT_NO_FATAL_FAILURE(Listen({"+127.0.0.1"}));
    PanelViewer line(GetRemoteDebugPort(*context), PumpFor);
    ASSERT_TRUE(line.connection);
    line.Greet();
    EXPECT_EQ(0, line.ReadUntil(kFPServerSaysHello).error);

    // The debugger is to have the VI first, but without a file it can't be sent.
    AsyncRef* pending = nullptr;
    // 55 says that the answer is still to come: pending then holds the request on which the
    // program has to wait.
    ASSERT_EQ(55, TellDebuggerOfOpenedVI(program.vi, 0, &pending));
    const auto request = Held<AsyncRef>::Adopt(pending);
    bool goesOn = false;
    // The callback writes through this pointer, so goesOn has to live until the request is done.
    request->userData = &goesOn;
    request->callback = [](AsyncRef*, void* data) { *static_cast<bool*>(data) = true; };
    // The debugger hears of the failure, and the program goes on all the same. The connection
    // doesn't count a VI that was never delivered.
    EXPECT_EQ(1348, line.ReadUntil(kFPDownloadVIFailed).error);
    EXPECT_TRUE(PumpFor([&] { return goesOn; }));
    EXPECT_EQ(0u, line.connection->NumInstruments());

    // A program that is aborted while it waits never gets its reference.
    const uint32_t opened = Open(program, 0);
    ASSERT_EQ(55, TellDebuggerOfOpenedVI(program.vi, opened, &pending));
    // From here on the callback must not run, as the request is ended by a kill and not by an
    // answer.
    pending->callback = [](AsyncRef*, void*) { ADD_FAILURE() << "nobody waits"; };
    EXPECT_TRUE(ResolveVIRef(opened));
    // Killed before the line is read again, while the request is still open. The kill also takes
    // back the reference that was meant for the program, as the next check shows.
    EXPECT_EQ(0, KillQXObjAsyncRef(pending));
    EXPECT_FALSE(ResolveVIRef(opened));
    EXPECT_EQ(1348, line.ReadUntil(kFPDownloadVIFailed).error);

    line.HangUp();
    EXPECT_TRUE(PumpFor([&] { return line.IsClosed(); }));
}

TEST_F(RemoteDebuggingThreadTest, OnlyThoseWhoMayComeIn) {
    ASSERT_NO_FATAL_FAILURE(Listen({"+10.0.0.*"}));
    // The connection comes from this machine, which the list doesn't name. It is accepted and then
    // closed without a byte, so Read fails.
    PumpedSocket stranger(PumpedSocket::ConnectTo(GetRemoteDebugPort(*context)), PumpFor);
    uint8_t byte;
    EXPECT_FALSE(stranger.Read(&byte, 1));
    EXPECT_TRUE(AllFPServerConnections().empty());
    // Asked for before the server stops, as the port is needed afterwards to show that nobody
    // listens there any more.
    const uint16_t port = GetRemoteDebugPort(*context);
    StopRemoteDebugServer(*context);
    EXPECT_EQ(-1, PumpedSocket::ConnectTo(port));
}

}  // namespace
