/*
 * Checks the network nodes of programs: TCP and UDP reading and writing, listening, lookup of
 * services by name, and cleaning up. A node that is given a clump may return kErrInProgress, and
 * the program is then resumed when the socket thread has finished; the outcome is left in the
 * node. Without a clump the node can't wait in this way, so the tests call it again until it
 * succeeds. Resumed programs raise gDone, and WaitFor waits for a total, so the numbers passed to
 * it grow within a test.
 */
#include <gtest/gtest.h>

#include <memory>
#include <string>
#include <thread>

#include "Texts.h"
#include "execsys/CleanupProcs.h"
#include "execsys/DataSpace.h"
#include "execsys/EContext.h"
#include "execsys/GencodeCallbacksRegistry.h"
#include "execsys/Programs.h"
#include "gencode/CallbackModules.h"
#include "network/LocatorForTests.h"
#include "network/NetFixture.h"
#include "network/SilentNameServer.h"
#include "network/svcloc_interface.h"
#include "objmgr/RefnumPredicates.h"
#include "tdcore/TDOMIdImp.h"

namespace {

// Two programs: one connects and sends a line, the other waits for it and sends it back.
struct Peer {
    Program program;
    TCPOpenNode open = {};
    TCPWaitNode wait = {};
    TCPReadNode read = {};
    TCPWriteNode write = {};
    LongText data, address, host{"127.0.0.1"};
    uint32_t connection = 0, written = 0;
    uint16_t port = 0;

    Peer(RunProc code, const std::string& text, uint16_t port) : program({code}), data(text), port(port) {
        // Run gets just the queue element and finds its Peer through this pointer. Together with
        // the node pointers set below it ties a Peer to its address, so Peers are kept by
        // unique_ptr and not moved.
        program->infoPtr4 = this;
        read.data = data.Var();
        write.written = &written;
        wait.connectionOut = &connection;
        wait.remoteAddress = address.Var();
        wait.resolveNames = 1;
    }
    MgErr Read(QE* clump) {
        read.node.clump = clump;
        using ReadRoutine = MgErr (*)(uint32_t, int32_t, int32_t, TCPReadNode*, uint32_t);
        // Goes through the table of routines, unlike the write, which calls its function directly.
        // The cast has to match the routine's real signature, as the compiler can't check it.
        const auto routine = reinterpret_cast<ReadRoutine>(gencode::GetTCPUDPCallbacks()->GetRoutine(7));
        // Reads up to 100 bytes but stops at the end of a line, so "hello\r\n" is complete after 7
        // bytes.
        return routine(connection, 100, 20000, &read, kNCReadCRLF);
    }
    MgErr Write(QE* clump) {
        write.node.clump = clump;
        return TCPWriteCover(connection, data.Var(), 20000, &write, 0);
    }
    // The server waits for a connection, reads and writes back; the client connects, writes and
    // reads the echo. The clump goes into the node before each call so that the node knows whom to
    // resume.
    MgErr Step(QE* clump, int64_t state, bool isServer) {
        switch (state) {
            case 1:
                if (isServer) {
                    wait.node.clump = clump;
                    return TCPWaitListenCover(&wait);
                }
                open.node.clump = clump;
                return TCPOpenConCover(&open, 20000, nullptr, port, &connection, host.Var());
            case 2:
                // Completes the operation of state 1, whether it finished at once or the program
                // had to wait for it.
                EXPECT_EQ(0, TCPFinishWait(isServer ? &wait.node : &open.node));
                return isServer ? Read(clump) : Write(clump);
            case 3: return isServer ? Write(clump) : Read(clump);
            // Counts the program as done, and returns kErrInProgress because that makes Run leave
            // its loop.
            default: gDone++; return kErrInProgress;
        }
    }
    template <bool isServer>
    static int64_t Run(DSHeader*, QE* element, int64_t state) {
        // An operation that finishes at once leads straight to the next state; one that has to
        // wait returns to the scheduler, and the loop starts again at resumeState.
        for (;; state++) {
            // Set before the step, since the socket thread may resume the program before Step has
            // even returned. For the same reason the element isn't touched after kErrInProgress.
            element->resumeState = state + 1;
            const MgErr err = (*reinterpret_cast<Peer**>(&element->owner->infoPtr4))->Step(element, state, isServer);
            if (err == kErrInProgress) return 0;
            EXPECT_EQ(0, err) << state;
        }
    }
};

class NetworkNodesThreadTest : public ExecSystemThreadTest {
protected:
    NetworkNodesThreadTest() { EXPECT_EQ(0, GetConnectionManagerService()->Acquire()); }
    ~NetworkNodesThreadTest() override {
        // Execution ends first, so that no program is still using a connection when the manager is
        // released.
        FinishExec();
        GetConnectionManagerService()->Release();
    }
    // Port 0 lets the system choose a free one, which comes back in ports. This way tests don't
    // collide with other programs.
    static void OpenUDP(uint32_t (&ends)[2], uint16_t (&ports)[2]) {
        for (int i = 0; i < 2; i++) {
            UDPOpenNode open = {};
            open.local.ip = kLoopback;
            ASSERT_EQ(0, UDPOpenCover(&open, 0, nullptr, 0, &ends[i], &ports[i]));
        }
    }
    static void Connect(uint32_t* client, uint32_t* server) {
        uint16_t port = 0;
        uint32_t listener;
        NetworkNode listen = {};
        ASSERT_EQ(0, TCPCreateListenCover(&listen, 0, 0, nullptr, &kLoopback, &listener, &port));
        const NCAddr remote = At(port);
        // Succeeds before anyone accepts, because the system completes the handshake for a
        // listening socket. That is why client and server can be joined in one thread.
        ASSERT_EQ(0, NCConnectSync(nullptr, &remote, 20000, client));
        TCPWaitNode wait = {};
        const int32_t now = 0;
        wait.listener = listener;
        wait.connectionOut = server;
        // With a timeout of 0 each call returns at once, and the loop around it does the waiting,
        // for about 20 s at most.
        wait.timeoutMs = &now;
        MgErr err;
        for (int ms = 0; (err = TCPWaitListenCover(&wait)) == kErrNetTimeout && ms < 20000; ms++) ThSleep(1);
        ASSERT_EQ(0, err);
    }
};

TEST_F(NetworkNodesThreadTest, ProgramsThatWaitForEachOther) {
    Start();
    ASSERT_EQ(0, StartThreadsFor(1, 1));
    NetworkNode listen = {};
    uint32_t listener = 0;
    uint16_t port = 0;
    ASSERT_EQ(0, TCPCreateListenCover(&listen, 0, 0, nullptr, &kLoopback, &listener, &port));
    EXPECT_EQ(1, CallIsARefnumFunction(kRefnumTCPNetConn, 0, listener, 0));
    EXPECT_EQ(0, CallIsARefnumFunction(kRefnumTCPNetConn, 0, 0, 0));
    constexpr int32_t kPairs = 20;
    std::vector<std::unique_ptr<Peer>> peers;
    for (int32_t i = 0; i < kPairs; i++) {
        peers.push_back(std::make_unique<Peer>(Peer::Run<true>, "", 0));
        peers.push_back(std::make_unique<Peer>(Peer::Run<false>, "hello\r\n", port));
        // All servers share one listener. The pairs run one after the other, so a connection can't
        // reach the server of another pair.
        peers[peers.size() - 2]->wait.listener = listener;
        for (size_t one = peers.size() - 2; one < peers.size(); one++) EnQRunQ(&peers[one]->program->topQE);
        // Each pair adds two to gDone: after the third pair it is 6.
        WaitFor(2 * (i + 1));
    }
    for (const auto& peer : peers) {
        EXPECT_EQ(0, peer->read.node.result);
        // Holds for both sides: the server has received the line, and the client has got it back
        // in place of its own.
        EXPECT_EQ("hello\r\n", peer->data.Str());
        EXPECT_EQ(7u, peer->written);
        EXPECT_EQ(0, TCPCloseConCover(peer->connection));
    }
    // The first Peer is a server, so its wait must have filled in the address of the client.
    EXPECT_NE("(null)", peers[0]->address.Str());
}

TEST_F(NetworkNodesThreadTest, WhatIsReadAndWritten) {
    uint32_t ends[2];
    uint16_t ports[2];
    OpenUDP(ends, ports);
    LongText sent("abc"), received;
    uint32_t address = 0;
    uint16_t port = 0;
    UDPWriteNode write = {};
    EXPECT_EQ(0, UDPWriteCover(&write, 0, sent.Var(), ends[0], kLoopback, ports[1]));
    UDPReadNode read = {received.Var(), &address, &port, 0, nullptr};
    MgErr err;
    // A datagram may take a moment even on the same machine, so a timeout isn't a failure yet.
    for (int ms = 0; (err = UDPReadCover(&read, ends[1], 100, 0)) == kErrNetTimeout && ms < 20000; ms++) ThSleep(1);
    EXPECT_EQ(0, err);
    EXPECT_EQ("abc", received.Str());
    EXPECT_EQ(kLoopback, address);
    EXPECT_EQ(ports[0], port);
    EXPECT_EQ(kErrBadArg, UDPReadCover(&read, ends[1], -1, 0));
    // The refused read has emptied the text of the one before, so old data can't be taken for new.
    EXPECT_EQ("", received.Str());

    TCPReadNode node = {};
    node.data = sent.Var();
    EXPECT_EQ(0, TCPReadCover(0, 0, 0, &node, 0));
    EXPECT_EQ("(null)", sent.Str());
    EXPECT_EQ(kErrBadArg, TCPReadCover(0, -1, 0, &node, 0));
    // The connection is a UDP one, which the TCP read refuses.
    EXPECT_EQ(kErrBadArg, TCPReadCover(ends[0], 5, 0, &node, 0));
    EXPECT_EQ("", sent.Str());
}

// A program that has to wait goes on with what the socket thread has done for it.
TEST_F(NetworkNodesThreadTest, WhoWaitsGetsTheSameAsWhoDoesNot) {
    Start();
    ASSERT_EQ(0, StartThreadsFor(1, 1));
    const RunProc counts = [](DSHeader*, QE*, int64_t) -> int64_t { return gDone++, 0; };
    Program reader({counts}), closed({counts}), sender({counts}), writer({counts});
    uint32_t ends[2];
    uint16_t ports[2];
    OpenUDP(ends, ports);
    LongText sent("abc"), received, name("srv");
    uint32_t address = 0;
    uint16_t port = 0;
    UDPReadNode read = {received.Var(), &address, &port, 0, &reader->topQE};
    // Nothing has been sent yet, so the reader has to wait; the write below is what resumes it.
    ASSERT_EQ(kErrInProgress, UDPReadCover(&read, ends[1], 100, 20000));
    {
        // The locator answers with the reader's port, so the sender needs to know just the name
        // "srv".
        LocatorForTests locator({"", "HTTP/1.0 200 OK\r\n\r\nport=" + std::to_string(ports[1])});
        ASSERT_EQ(0, GetServLocInterfaceService()->Acquire());
        UDPWriteNode write = {};
        write.node.clump = &sender->topQE;
        ASSERT_EQ(kErrInProgress, UDPWriteCoverWithLookup(&write, 20000, sent.Var(), ends[0], kLoopback, name.Var()));
        // Two programs are resumed: the sender when its datagram is out and the reader when it
        // arrives.
        WaitFor(2);
        EXPECT_EQ(0, write.node.result);
        GetServLocInterfaceService()->Release();
    }
    EXPECT_EQ(0, read.result);
    EXPECT_EQ("abc", received.Str());
    EXPECT_EQ(kLoopback, address);
    EXPECT_EQ(ports[0], port);

    read.clump = &closed->topQE;
    // With -1 the read has no time limit, so only the abort can end it.
    ASSERT_EQ(kErrInProgress, UDPReadCover(&read, ends[1], 100, -1));
    NetworkNode aborted = {};
    aborted.connection = ends[1];
    EXPECT_EQ(0, TCPUDPAbortCover(&aborted));
    WaitFor(3);
    EXPECT_EQ(kErrConnectionClosed, read.result);
    EXPECT_EQ("", received.Str());
    // Address and port still held the last sender and are cleared when the read fails.
    EXPECT_EQ(0u, address + port);
    EXPECT_EQ(0, NCClose(ends[0]));

    uint32_t client, server, written = 0;
    Connect(&client, &server);
    // 20 MiB is more than the socket buffers take at once, so the write has to wait until the
    // other side reads. The "end" shows that the last bytes arrive too.
    std::string much(20 << 20, 'x');
    much += "end";
    LongText data(much);
    TCPWriteNode write = {};
    write.node.clump = &writer->topQE;
    write.written = &written;
    ASSERT_EQ(kErrInProgress, TCPWriteCover(client, data.Var(), 20000, &write, 0));
    std::string arrived(much.size(), 0);
    auto count = static_cast<uint32_t>(arrived.size());
    EXPECT_EQ(0, NCReadSync(server, arrived.data(), &count, 20000, kNCReadStandard));
    WaitFor(4);
    EXPECT_EQ(0, write.node.result);
    EXPECT_EQ(much.size(), written);
    // Compared inside EXPECT_TRUE so that a failure doesn't print both texts of 20 MiB.
    EXPECT_TRUE(much == arrived);
}

// Also where the name server says nothing.
TEST_F(NetworkNodesThreadTest, AMachineIsLookedForAsLongAsWanted) {
    int server = -1;
    const TempFolder folder;
    std::thread other([&] {
        server = BeSilentNameServer(folder, "timeout:1 attempts:1");
        if (server < 0) return;
        const LongText machine("instrument.example");
        const LStrHandle address = machine.Get();
        LongText name("srv");
        TCPOpenNode open = {};
        uint32_t connection;
        // The resolver is set to give up after a second, far beyond the 10 ms allowed here, so the
        // timeout has to come from the node itself.
        EXPECT_EQ(kErrNetTimeout, TCPOpenConCover(&open, 10, nullptr, 80, &connection, &address));
        EXPECT_EQ(kErrNetTimeout, TCPOpenConCoverWithLookup(&open, 10, nullptr, name.Var(), &connection, &address));
        close(server);
    });
    other.join();
    // Skipping returns from the function it stands in, so it has to be here and not in the thread.
    if (server < 0) GTEST_SKIP() << "only root can have a network of its own";
}

TEST_F(NetworkNodesThreadTest, TheLengthInFront) {
    uint32_t client, server, written = 0;
    Connect(&client, &server);
    TCPWriteNode write = {};
    write.written = &written;
    LongText text("abc");
    EXPECT_EQ(0, TCPWriteCover(client, text.Var(), 0, &write, 1));
    // The last argument puts a length of 4 bytes in front, and written counts it: 4 + 3 = 7. A
    // null handle is sent as a length of 0, which makes 4.
    EXPECT_EQ(7u, written);
    EXPECT_EQ(0, TCPWriteCover(client, nullptr, 0, &write, 1));
    EXPECT_EQ(4u, written);
    char bytes[11];
    uint32_t count = sizeof bytes;
    EXPECT_EQ(0, NCReadSync(server, bytes, &count, 20000, kNCReadStandard));
    // The length is sent low byte first. Both writes together are 11 bytes, and the zeros among
    // them are why the string's length is given.
    EXPECT_EQ(std::string("\3\0\0\0abc\0\0\0\0", 11), std::string(bytes, 11));
}

TEST_F(NetworkNodesThreadTest, ConnectionsGoWithTheirProgram) {
    MgErr err;
    ASSERT_EQ(0, InitCleanupProcManager());
    const std::unique_ptr<DataSpace> space =
        DataSpace::Create(&err, reinterpret_cast<VirtualInstrument*>(8), nullptr, nullptr);
    ASSERT_EQ(0, InitVIEntry(space->Header()));
    space->Header()->caller = &space->Header()->topQE;
    EContext context;
    context.currentElement = &space->Header()->entryQE;
    // A connection belongs to the program that is current when it is opened, so the context is set
    // before the listeners are created.
    SetCurrentEContext(&context);
    NetworkNode listen = {};
    uint32_t closed, left;
    ASSERT_EQ(0, TCPCreateListenCover(&listen, 0, 0, nullptr, &kLoopback, &closed, nullptr));
    ASSERT_EQ(0, TCPCreateListenCover(&listen, 0, 0, nullptr, &kLoopback, &left, nullptr));
    EXPECT_EQ(0, TCPCloseConCover(closed));
    // Closing the first listener has also removed its cleanup procedure, so one is left.
    EXPECT_EQ(1u, CountCleanupProcs());
    CallCleanupProcs(space.get());
    // The cleanup has closed this one already, so its number is no longer valid.
    EXPECT_EQ(kErrBadArg, NCClose(left));
    // The context is a local variable and must not stay current after the test.
    SetCurrentEContext(nullptr);
    DisposeVIEntry(space->Header());
    DisposeCleanupProcManager();
}

TEST_F(NetworkNodesThreadTest, ServicesByTheirNames) {
    Start();
    ASSERT_EQ(0, StartThreadsFor(1, 1));
    const RunProc counts = [](DSHeader*, QE*, int64_t) -> int64_t { return gDone++, 0; };
    Program publisher({counts}), client({counts});
    LongText name("srv"), none;
    uint16_t port = 0;
    uint32_t listener = 0, connection = 0;
    UDPWriteNode write = {};
    EXPECT_EQ(kErrBadArg, UDPWriteCoverWithLookup(&write, 0, none.Var(), 0, kLoopback, none.Var()));
    {
        const std::string ok = "HTTP/1.0 200 OK\r\n\r\ndone";
        LocatorForTests locator({ok, ok});  // the first clears up after an earlier run
        ASSERT_EQ(0, GetServLocInterfaceService()->Acquire());
        NetworkNode listen = {};
        listen.clump = &publisher->topQE;
        // The port goes in as 0 and comes back as the one the system chose, which the locator is
        // told along with the name.
        ASSERT_EQ(kErrInProgress, TCPCreateListenCover(&listen, 20000, 0, name.Var(), &kLoopback, &listener, &port));
        WaitFor(1);
        EXPECT_EQ(0, listen.result);
        EXPECT_NE(0u, port);
    }
    {
        // Now the locator hands out the listener's port, and the client connects by the name
        // alone.
        LocatorForTests locator({"HTTP/1.0 200 OK\r\n\r\nport=" + std::to_string(port)});
        TCPOpenNode open = {};
        open.node.clump = &client->topQE;
        ASSERT_EQ(kErrInProgress, TCPOpenConCoverWithLookup(&open, 20000, nullptr, name.Var(), &connection, nullptr));
        WaitFor(2);
        EXPECT_EQ(0, open.node.result);
        EXPECT_EQ(0, NCClose(connection));
    }
    LocatorForTests locator({"", ""});
    EXPECT_EQ(0, NCClose(listener));
    // Closing the listener doesn't wait until the name is withdrawn, so the request is waited for
    // here.
    for (int ms = 0; ms < 20000 && locator.Requests().empty(); ms++) ThSleep(1);
    EXPECT_EQ("GET delete?srv", locator.Requests().at(0));
    GetServLocInterfaceService()->Release();
}

}  // namespace
