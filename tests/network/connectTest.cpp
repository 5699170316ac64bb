/*
 * Tests a TCP, UDP and multicast layer against real sockets, with clients and servers in one
 * process. Synchronous calls give their result directly. Asynchronous ones return kErrInProgress
 * and report later through a callback, which finds its waiting object by the refcon in the event.
 * Many tests therefore start a request, provoke its end from the other side or by closing, and
 * only then look at the event. Buffers, sizes and waiting objects belong to the caller and have to
 * live until that event. Tests that change settings release the connection manager first and
 * acquire it again afterwards.
 */
#include "network/connect.h"

#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <chrono>
#include <cstdlib>
#include <string>
#include <thread>
#include <vector>

#include "DebugCapture.h"
#include "NetFixture.h"
#include "SilentNameServer.h"
#include "TempFolder.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/Settings.h"
#include "mgcore/StringUtils.h"
#include "protocols/PumpedSocket.h"
#include "qxrt/Time.h"

namespace {

using ConnectThreadTest = NetThreadTest;

TEST_F(ConnectThreadTest, ReadModesAndWhatTheyLeave) {
    // The expected strings carry an error number and a colon before the bytes that came with it.
    // With "abcd" sent and 10 bytes wanted, the standard mode gives "56:abcd" and nothing is left,
    // while the buffered mode gives "56:" and a later read still finds "abcd". The CRLF mode also
    // takes nothing when time runs out, but hands out a full buffer without an error when the line
    // is longer than what was wanted.
    const struct {
        const char* what;
        std::string sent;
        uint32_t wanted, mode;
        int32_t timeoutMs;
        std::string first, then;  // what is read first, and by a read for anything afterwards
    } cases[] = {
        {"all of it", "abcdef", 4, kNCReadStandard, 20000, "abcd", "ef"},
        {"a part when the time is over", "abcd", 10, kNCReadStandard, 20, "56:abcd", "56:"},
        {"a part, without waiting", "abcd", 10, kNCReadStandard, 0, "56:abcd", "56:"},
        {"all or nothing", "abcd", 10, kNCReadBuffered, 20, "56:", "abcd"},
        {"all or nothing, without waiting", "abcd", 10, kNCReadBuffered, 0, "56:", "abcd"},
        {"a line", "ab\r\ncd", 100, kNCReadCRLF, 20000, "ab\r\n", "cd"},
        {"the second return ends it", "a\rb\r\r\nc", 100, kNCReadCRLF, 20000, "a\rb\r\r\n", "c"},
        {"no end of line", "abc\r", 100, kNCReadCRLF, 20, "56:", "abc\r"},
        {"a line that is too long", "abcd\r\n", 3, kNCReadCRLF, 20000, "abc", "d\r\n"},
        {"anything", "abc", 100, kNCReadImmediate, 20000, "abc", "56:"},
        {"anything, without waiting", "abc", 100, kNCReadImmediate, 0, "abc", "56:"},
        {"nothing wanted", "abc", 0, kNCReadStandard, 0, "", "abc"},
    };
    for (const auto& c : cases) {
        uint32_t client, server;
        Connect(&client, &server);
        ASSERT_EQ(0, Write(client, c.sent));
        // The cases with a timeout of 0 look only once, so everything has to have arrived before
        // the read, or they would depend on how fast the system delivers.
        WaitForBytes(server, c.sent.size());
        EXPECT_EQ(c.first, Read(server, c.wanted, c.mode, c.timeoutMs)) << c.what;
        // This read also empties the connection. The check for 66 after the client has closed
        // would otherwise still find bytes.
        EXPECT_EQ(c.then, Read(server, 100, kNCReadImmediate, 20)) << c.what;
        EXPECT_EQ(0, NCClose(client));
        EXPECT_EQ("66:", Read(server, 5, kNCReadStandard)) << c.what;
        EXPECT_EQ(0, NCClose(server));
    }
}

// The line end is split over two writes, "b\r" and "\nc", so the pending read has to remember the
// return it has already taken. It ends with the 4 bytes of "ab\r\n" and leaves the "c" for the
// next read.
TEST_F(ConnectThreadTest, ALineThatComesInPieces) {
    uint32_t client, server;
    Connect(&client, &server);
    std::string text(100, '?');
    uint32_t size = 100;
    Ended read;
    ASSERT_EQ(kErrInProgress, NCRead2(server, text.data(), &size, 20000, Ended::Done, read.Refcon(), kNCReadCRLF));
    for (const char* piece : {"a", "b\r"}) {
        uint32_t done = 0, requested = 0, before = 0;
        // Taken before the write, so that progress can be told from what was there already: the
        // count goes from 0 to 1 for "a" and from 1 to 3 for "b\r". Without waiting for it, the
        // pieces could arrive as one.
        ASSERT_EQ(0, NCGetReadStatus(server, &before, &requested));
        ASSERT_EQ(0, Write(client, piece));
        for (int ms = 0; ms < 20000 && done <= before; ms++) {  // until it has been taken
            ASSERT_EQ(0, NCGetReadStatus(server, &done, &requested));
            ThSleep(1);
        }
        EXPECT_FALSE(read.IsDone());
    }
    ASSERT_EQ(0, Write(client, "\nc"));
    const NCEvt& event = read.Wait();
    EXPECT_EQ(0, event.err);
    EXPECT_EQ(uint32_t{kNCRead}, event.what);
    EXPECT_EQ(server, read.connection);
    EXPECT_EQ("ab\r\n", text.substr(0, event.done));
    EXPECT_EQ("c", Read(server, 1, kNCReadStandard));
}

TEST_F(ConnectThreadTest, ClosingEndsWhatWaits) {
    uint32_t client, server;
    Connect(&client, &server);
    char byte;
    uint32_t one = 1;
    // The peer reads nothing, and 64 MiB are more than the socket buffers hold, so the write stays
    // pending until the close.
    std::vector<char> much(64 << 20);
    auto size = static_cast<uint32_t>(much.size());
    Ended read, write;
    EXPECT_EQ(kErrInProgress, NCRead2(client, &byte, &one, -1, Ended::Done, read.Refcon(), kNCReadStandard));
    // A connection takes one pending read and one pending write at a time. A second request in the
    // same direction is refused at once, and so is setting an option meanwhile. No event is
    // expected from the refused ones, hence the refcon of 0.
    EXPECT_EQ(kErrNetBusy, NCRead2(client, &byte, &one, -1, Ended::Done, 0, kNCReadStandard));
    EXPECT_EQ(kErrInProgress, NCWrite2(client, much.data(), &size, -1, Ended::Done, write.Refcon()));
    EXPECT_EQ(kErrNetBusy, NCWrite2(client, much.data(), &size, -1, Ended::Done, 0));
    EXPECT_EQ(kErrNetBusy, NCSetOption(client, kNCOptionNoDelay, 1));
    // Static because a lambda has to be without captures to become a plain function pointer. It is
    // set to 0 separately, as a static keeps its value when the test is repeated in one process.
    static int32_t cleaned;
    cleaned = 0;
    EXPECT_EQ(0, NCSetConnCleanUpCallBack(
                     client, [](uint64_t by) { cleaned += static_cast<int32_t>(by); }, 7));
    // A second clean-up callback is refused and does not displace the first, which is why the
    // close below still adds 7.
    EXPECT_EQ(kErrGeneric, NCSetConnCleanUpCallBack(
                               client, [](uint64_t) {}, 0));
    EXPECT_EQ(0, NCClose(client));
    // Read right after the close, without any waiting: the clean-up has to have run, exactly once,
    // before NCClose returns.
    EXPECT_EQ(7, cleaned);
    EXPECT_EQ(kErrBadArg, NCClose(client));
    // Both ends have to be awaited before the function returns, since the pending requests point
    // to byte, one and much on this stack frame.
    const NCEvt ends[] = {read.Wait(), write.Wait()};
    EXPECT_EQ(kErrConnectionClosed, ends[0].err);
    EXPECT_EQ(uint32_t{kNCRead}, ends[0].what);
    EXPECT_EQ(kErrConnectionClosed, ends[1].err);
    EXPECT_EQ(uint32_t{kNCWritten}, ends[1].what);
}

TEST_F(ConnectThreadTest, ClosingWhileThreadsTransfer) {
    // One thread's work: it moves blocks in one direction until a call fails, and leaves that
    // error in err for the test to judge.
    struct Transfer {
        uint32_t connection;
        bool writes;
        MgErr err;
        static void* Run(void* argument) {
            auto* const me = static_cast<Transfer*>(argument);
            std::vector<char> block(100000);
            do {
                // Set anew for each block, as the call writes the number of bytes it moved back
                // into size.
                auto size = static_cast<uint32_t>(block.size());
                me->err = me->writes ? NCWriteSync(me->connection, block.data(), &size, 20000)
                                     : NCReadSync(me->connection, block.data(), &size, 20000, kNCReadStandard);
            } while (!me->err);
            return nullptr;
        }
    };
    // The delay of 0, 1 or 2 ms and the end that is closed vary independently, so 30 rounds meet
    // each of the six combinations five times. The close thus falls before, at and after the start
    // of the transfers.
    for (uint32_t round = 0; round < 30; round++) {
        uint32_t ends[2];
        Connect(&ends[0], &ends[1]);
        Transfer transfers[] = {{ends[0], true, 0}, {ends[0], false, 0}, {ends[1], true, 0}, {ends[1], false, 0}};
        ThThread threads[4];
        for (int i = 0; i < 4; i++) ASSERT_EQ(0, ThThreadCreate(&threads[i], Transfer::Run, &transfers[i], "transfer"));
        ThSleep(round % 3);
        EXPECT_EQ(0, NCClose(ends[round % 2]));
        for (int i = 0; i < 4; i++) {
            // err is read straight afterwards without a lock, so this call has to wait for the end
            // of the thread. The 20 s timeouts are no way out either: a transfer that ran into one
            // would end with an error that is not accepted here.
            ThThreadDestroy(threads[i]);
            // 1 where it began after the closing.
            EXPECT_TRUE(transfers[i].err == kErrConnectionClosed || transfers[i].err == kErrBadArg) << transfers[i].err;
        }
        // The end whose peer has gone is still an open connection of its own, and closing it
        // succeeds.
        EXPECT_EQ(0, NCClose(ends[!(round % 2)]));
    }
}

// Nobody waits for the peer: all that is written fits, and is there before it is read.
TEST_F(ConnectThreadTest, ThreadsTransferOneAfterTheOther) {
    constexpr int kThreads = 3, kBlocks = 200;
    const std::string block(50, 'x');
    for (int round = 0; round < 5; round++) {
        uint32_t client, server;
        Connect(&client, &server);
        // Runs the transfer 200 times on each of three threads at once and returns when all have
        // finished, so that the writing and the reading phase cannot overlap.
        const auto onAll = [](const auto& transfer) {
            std::vector<std::thread> threads;
            for (int i = 0; i < kThreads; i++)
                threads.emplace_back([&] {
                    for (int n = 0; n < kBlocks; n++) transfer();
                });
            for (std::thread& thread : threads) thread.join();
        };
        onAll([&] { EXPECT_EQ(0, Write(client, block)); });
        // 3 threads times 200 blocks of 50 bytes make 30000 bytes. Once they are all there, no
        // read has a reason to wait.
        WaitForBytes(server, kThreads * kBlocks * block.size());
        // All blocks are alike, so it does not matter which thread gets which. What counts is that
        // each read returns a whole block although others read the same connection.
        onAll([&] { EXPECT_EQ(block, Read(server, 50, kNCReadStandard)); });
        for (const uint32_t one : {client, server}) EXPECT_EQ(0, NCClose(one));
    }
}

TEST_F(ConnectThreadTest, CallbacksCannotWait) {
    uint32_t client, server;
    Connect(&client, &server);
    // The refcon of the request points to this, and the callback exchanges it for that of ended
    // when it passes the event on.
    struct Read {
        char byte;
        MgErr err;
        Ended ended;
    } read;
    uint32_t one = 1;
    // Tries a read without a time limit from within a callback. It has to fail at once with
    // kErrGeneric, since waiting here would hold up the thread that delivers events. The error is
    // stored before the event is passed on, so the test may read err as soon as its wait is over.
    const NCCallback callback = [](const NCEvt* event, uint32_t connection) -> int32_t {
        auto* const me = reinterpret_cast<Read*>(event->refcon);
        uint32_t size = 1;
        me->err = NCReadSync(connection, &me->byte, &size, -1, kNCReadStandard);
        NCEvt end = *event;
        end.refcon = me->ended.Refcon();
        return Ended::Done(&end, connection);
    };
    ASSERT_EQ(kErrInProgress, NCRead2(server, &read.byte, &one, -1, callback, reinterpret_cast<uint64_t>(&read), 0));
    // Not by a function of ours, which may call back itself.
    int32_t descriptor;
    ASSERT_EQ(0, NCGetRawNetObject(client, &descriptor));
    ASSERT_EQ(1, send(descriptor, "x", 1, 0));
    read.ended.Wait();
    EXPECT_EQ(kErrGeneric, read.err);
}

TEST_F(ConnectThreadTest, WritingToAPeerThatHasGone) {
    uint32_t client, server;
    Connect(&client, &server);
    EXPECT_EQ(0, NCClose(server));
    MgErr err = 0;
    // The first writes may still succeed: the system accepts the bytes and learns only from the
    // peer's answer that nobody is there. So the write is repeated until the error shows, at most
    // 20000 times.
    for (int i = 0; i < 20000 && !err; i++) err = Write(client, "x");
    EXPECT_EQ(kErrConnectionClosed, err);
}

TEST_F(ConnectThreadTest, WhatWasWrittenArrivesAlsoWhenARequestWasNeverRead) {
    uint32_t client, server;
    Connect(&client, &server);
    // A TCP socket that is closed with unread input may reset the connection, and a reset can
    // destroy output that is still on its way. This unread request creates that situation for the
    // close below.
    Write(client, "a request that nobody reads");
    const std::string block(300000, 'x');
    size_t written = 0, received = 0;
    for (MgErr err = 0; !err;) {  // as much as the system takes
        auto size = static_cast<uint32_t>(block.size());
        err = NCWriteSync(server, block.data(), &size, 0);
        // The last call, which ends the loop with its error, may have placed a part of the block
        // as well, so its size is added too.
        written += size;
    }
    std::thread peer([&] {
        // Goes on while the result starts with data. With an error it starts with a digit instead,
        // and since only the letter x is counted, the number and the colon do not falsify the sum.
        for (std::string got = "x"; got[0] == 'x';) {
            got = Read(client, 1 << 20, kNCReadImmediate);  // the last bytes come with the error
            received += static_cast<size_t>(std::ranges::count(got, 'x'));
        }
    });
    // The close runs while the peer is still reading, so neither depends on the other having
    // finished. The totals are compared only after the join.
    EXPECT_EQ(0, NCClose(server));
    peer.join();
    EXPECT_EQ(written, received);
    EXPECT_EQ(0, NCClose(client));
}

TEST_F(ConnectThreadTest, ClosingDoesNotWaitForAPeerThatSendsWithoutEnd) {
    // The time is taken over all ten rounds: a close that lingered for even 300 ms on average
    // would exceed the limit of 3 s.
    const uint32_t start = MilliSecs();
    for (int i = 0; i < 10; i++) {
        uint32_t client, server;
        Connect(&client, &server);
        std::atomic<bool> sends{false};
        // Writes until the close at the other end makes a write fail, which is also what lets the
        // join return. The flag is set after the first whole block, so the close finds unread data
        // and a peer in the middle of sending.
        std::thread peer([&] {
            const std::string block(100000, 'x');
            while (!Write(client, block)) sends = true;
        });
        while (!sends) std::this_thread::yield();
        EXPECT_EQ(0, NCClose(server));
        peer.join();
        EXPECT_EQ(0, NCClose(client));
    }
    EXPECT_GT(3000u, MilliSecs() - start);
}

// Programs try again and again while the name server says nothing. Others may be let in by their names meanwhile.
TEST_F(ConnectThreadTest, WaitingForANameTakesNoLongerThanWantedHoweverOften) {
    // Stays negative when the name server could not be set up. Loop and skip go by it, and the
    // skip is left to the test's own thread after the join.
    int server = -1;
    const TempFolder folder;
    std::thread other([&] {
        server = BeSilentNameServer(folder, "timeout:1 attempts:1");
        uint8_t name[256];
        StdStringToPStr("instrument.example", name);
        // The resolver is told to wait 1 s for an answer, but each call may take only 10 ms and
        // has to report 56. Twelve calls in a row leave their lookups behind faster than these can
        // end.
        for (int turn = 0; server >= 0 && turn < 12; turn++) {
            int32_t timeoutMs = 10;
            NCAddr found;
            EXPECT_EQ(56, StrToNCAddrInTime(name, 1, &timeoutMs, &found)) << turn;
        }
        // The abandoned lookups must not have used up what others need: a new one is still
        // accepted.
        EXPECT_TRUE(NCLookUpLater([](void*) {}, nullptr));
        close(server);
    });
    other.join();
    if (server < 0) GTEST_SKIP() << "only root can have a network of its own";
}

TEST_F(ConnectThreadTest, ClientsGetTheirNamesWhileOthersAreChecked) {
    // Static for two reasons: the lookups below are lambdas without captures, and they get the
    // lock only when the test gives it up at its end, so the mutex has to outlive this function.
    static std::mutex nameServer;
    const std::lock_guard silence(nameServer);
    // Eight lookups hang on the mutex as they would on a name server that does not answer.
    for (int i = 0; i < 8; i++)
        EXPECT_TRUE(NCLookUpLater([](void*) { const std::lock_guard answer(nameServer); }, nullptr));
    struct Named {
        std::string name;
        Ended ended;
    } client;
    // Turns the callback for a name into an event, so that the usual waiting object can be used.
    // The name is stored before the event is given.
    const auto take = [](ConstPStr name, uint64_t refcon) {
        auto& its = *reinterpret_cast<Named*>(refcon);
        its.name = PStrToStdString(name);
        const NCEvt event = {0, 0, its.ended.Refcon(), 0, 0, nullptr, 0, {}};
        Ended::Done(&event, 0);
    };
    // Has to be answered while the eight still hang. If it had to queue behind them, the wait
    // below would not end, as the lock is released only after it.
    NCIPToStrLater(kLoopback, false, take, reinterpret_cast<uint64_t>(&client));
    client.ended.Wait();
    EXPECT_EQ("localhost", client.name);
}

TEST_F(ConnectThreadTest, TheEngineEndsWithoutAnAnswerOfTheNameServer) {
    constexpr auto kPatience = std::chrono::seconds(30);  // of the resolver
    int server = -1;
    const TempFolder folder;
    std::thread other([&] {
        server = BeSilentNameServer(folder, "timeout:30 attempts:1");
        if (server < 0) return;
        // Stores the result of the lookup through its argument, which therefore has to stay valid
        // until the manager is done with it.
        const auto find = [](void* err) {
            uint8_t name[256];
            uint32_t ip;
            *static_cast<MgErr*>(err) = NCStrToIPs(StdStringToPStr("instrument.example", name), &ip);
        };
        MgErr ofEngine = 0, ofProgram = 0;
        // A lookup by the program itself, with a time limit of 60 s, so that it cannot be its own
        // timeout that ends it early.
        std::thread program([&] {
            uint8_t name[256];
            int32_t timeoutMs = 60000;
            NCAddr found;
            ofProgram = StrToNCAddrInTime(StdStringToPStr("motor.example", name), 1, &timeoutMs, &found);
        });
        EXPECT_TRUE(NCLookUpLater(find, &ofEngine));
        struct {
            char bytes[512];
            ssize_t size;
            sockaddr_in from;
        } questions[2];
        // Two questions received mean that lookups are really under way when the manager is
        // released. They are kept so that they can be answered at the end. The size check ensures
        // that the header bytes changed later exist.
        for (auto& one : questions) {
            socklen_t size = sizeof one.from;
            one.size = recvfrom(server, one.bytes, sizeof one.bytes, 0, reinterpret_cast<sockaddr*>(&one.from), &size);
            ASSERT_LT(3, one.size);
        }
        const auto start = std::chrono::steady_clock::now();
        // The name server is still silent here. Both lookups have to end with 54 well before the
        // resolver gives up: 15 s are allowed, half of its 30.
        GetConnectionManagerService()->Release();
        program.join();
        EXPECT_GT(kPatience / 2, std::chrono::steady_clock::now() - start);
        EXPECT_EQ(54, ofEngine);
        EXPECT_EQ(54, ofProgram);
        // Between Release and Acquire no lookup is accepted, and after Acquire they are again.
        EXPECT_FALSE(NCLookUpLater(find, &ofEngine)) << "nobody would wait for its thread";
        EXPECT_EQ(0, GetConnectionManagerService()->Acquire());
        EXPECT_TRUE(NCLookUpLater([](void*) {}, nullptr));
        for (auto& [bytes, size, from] : questions) {  // nobody knows: so that no thread is left behind
            // The question itself is sent back as the answer, so it keeps the identification by
            // which the resolver recognises it. The top bit of the third byte marks a response,
            // and the 3 in the fourth says that there is no such name.
            bytes[2] = static_cast<char>(bytes[2] | 0x80);
            bytes[3] = 3;
            sendto(server, bytes, static_cast<size_t>(size), 0, reinterpret_cast<const sockaddr*>(&from), sizeof from);
        }
        close(server);
    });
    other.join();
    if (server < 0) GTEST_SKIP() << "only root can have a network of its own";
}

TEST_F(ConnectThreadTest, AWriteEndsWhenThePeerReads) {
    uint32_t client, server;
    Connect(&client, &server);
    std::string sent(8 << 20, 'a');
    // Every 1000th byte gets a letter that moves on, 'a' at 0, 'b' at 1000 and 'a' again at 26000,
    // so that most lost or misplaced stretches would show.
    for (size_t i = 0; i < sent.size(); i += 1000) sent[i] = static_cast<char>('a' + i / 1000 % 26);
    auto size = static_cast<uint32_t>(sent.size());
    Ended write;
    ASSERT_EQ(kErrInProgress, NCWrite2(client, sent.data(), &size, 20000, Ended::Done, write.Refcon()));
    // Compared within EXPECT_TRUE, as EXPECT_EQ would print both strings of 8 MiB when they
    // differ.
    EXPECT_TRUE(sent == Read(server, 8 << 20, kNCReadStandard));
    const NCEvt& event = write.Wait();
    EXPECT_EQ(0, event.err);
    EXPECT_EQ(sent.size(), event.done);
}

TEST_F(ConnectThreadTest, WaitingForAConnection) {
    uint16_t port = 0;
    const uint32_t listener = Listen(&port);
    NCAddr peer;
    uint32_t accepted;
    Ended wait;
    // With a timeout of 0 the answer comes as the return value, and no wait stays behind: the next
    // call is accepted, while a further one beside it is refused.
    EXPECT_EQ(kErrNetTimeout, NCWaitOnListen(listener, 0, Ended::Done, wait.Refcon(), &accepted, &peer));
    EXPECT_EQ(kErrInProgress, NCWaitOnListen(listener, 20, Ended::Done, wait.Refcon(), &accepted, &peer));
    EXPECT_EQ(kErrAddressInUse, NCWaitOnListen(listener, 20, Ended::Done, wait.Refcon(), &accepted, &peer));
    const NCEvt& event = wait.Wait();
    EXPECT_EQ(kErrNetTimeout, event.err);
    EXPECT_EQ(uint32_t{kNCAccepted}, event.what);
    // The listener can be waited on again after a timeout. This wait has no limit, so that it is
    // the close that ends it.
    EXPECT_EQ(kErrInProgress, NCWaitOnListen(listener, -1, Ended::Done, wait.Refcon(), &accepted, &peer));
    EXPECT_EQ(0, NCClose(listener));
    EXPECT_EQ(kErrConnectionClosed, wait.Wait().err);
}

// As when the process, or its machine, was stopped for a while: the thread that watches finds both, who came and that
// the time is over.
TEST_F(ConnectThreadTest, WhoCameInTimeIsNotTooLate) {
    // Two gates between the test and the callback: begun tells that the watching thread is held,
    // mayEnd lets it go on.
    struct Stop {
        Ended begun, mayEnd;
    } stop;
    uint32_t client, server;
    Connect(&client, &server);
    char byte;
    uint32_t count = 1;
    const auto stand = [](const NCEvt* event, uint32_t connection) {
        auto& its = *reinterpret_cast<Stop*>(event->refcon);
        NCEvt told = *event;
        told.refcon = its.begun.Refcon();
        Ended::Done(&told, connection);
        its.mayEnd.Wait();
        return 0;
    };
    ASSERT_EQ(kErrInProgress, NCRead2(server, &byte, &count, -1, stand, reinterpret_cast<uint64_t>(&stop), 0));
    int32_t descriptor = -1;  // a write could wait for the thread that is held up
    EXPECT_EQ(0, NCGetRawNetObject(client, &descriptor));
    EXPECT_EQ(1, send(descriptor, "x", 1, 0));
    stop.begun.Wait();

    uint16_t port = 0;
    const uint32_t listener = Listen(&port);
    Ended wait;
    uint32_t accepted;
    NCAddr peer;
    EXPECT_EQ(kErrInProgress, NCWaitOnListen(listener, 20, Ended::Done, wait.Refcon(), &accepted, &peer));
    // A plain socket, because the watching thread is held up. The system completes the connection
    // in the listener's queue without anyone accepting it.
    const int caller = socket(AF_INET, SOCK_STREAM, 0);
    sockaddr_in there = {};
    there.sin_family = AF_INET;
    there.sin_port = htons(port);
    there.sin_addr.s_addr = htonl(kLoopback);
    EXPECT_EQ(0, connect(caller, reinterpret_cast<const sockaddr*>(&there), sizeof there));
    // Longer than the 20 ms of the wait, so when the thread resumes, the time is over and the
    // caller is in the queue. The caller has to win.
    ThSleep(30);
    NCEvt goOn = {};
    goOn.refcon = stop.mayEnd.Refcon();
    Ended::Done(&goOn, 0);
    EXPECT_EQ(0, wait.Wait().err);
    close(caller);
    // The accepted connection is known only from the event, and it has to be closed like the
    // others.
    for (const uint32_t one : {wait.Last().connection, listener, client, server}) EXPECT_EQ(0, NCClose(one));
}

// A listener of the system's whose queue is full answers no more.
TEST_F(ConnectThreadTest, APeerThatDoesNotAnswer) {
    const int full = socket(AF_INET, SOCK_STREAM, 0);
    sockaddr_in address = {};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(kLoopback);
    socklen_t size = sizeof address;
    // Bound to port 0, so the system chooses one, and getsockname tells which.
    ASSERT_EQ(0, bind(full, reinterpret_cast<sockaddr*>(&address), size));
    ASSERT_EQ(0, listen(full, 0));
    ASSERT_EQ(0, getsockname(full, reinterpret_cast<sockaddr*>(&address), &size));
    const NCAddr remote = At(ntohs(address.sin_port));
    MgErr err = 0;
    uint32_t connection;
    // The first attempts may succeed, and as nobody accepts them they fill the queue. From then on
    // an attempt gets no answer and ends after its 50 ms.
    for (int i = 0; i < 10 && !err; i++) err = NCConnectSync(nullptr, &remote, 50, &connection);
    EXPECT_EQ(kErrNetTimeout, err);
    close(full);
}

TEST_F(ConnectThreadTest, AddressesThatNobodyCanConnectTo) {
    uint16_t port = 0;
    // Opened and closed again only to learn a port number at which nobody listens.
    const uint32_t listener = Listen(&port);
    EXPECT_EQ(0, NCClose(listener));
    NCAddr infrared = At(1);
    infrared.kind = 1;
    const struct {
        const char* what;
        NCAddr remote;
        MgErr expected;
    } cases[] = {
        {"nobody listens", At(port), kErrConnectionRefused},
        {"no port", At(0), kErrBadAddress},
        {"another kind of network", infrared, kErrNoSuchProtocol},
    };
    for (const auto& c : cases) {
        // Starts with 7 so that the 0 expected below must have been written by the failing call.
        uint32_t connection = 7;
        EXPECT_EQ(c.expected, NCConnectSync(nullptr, &c.remote, 20000, &connection)) << c.what;
        EXPECT_EQ(0u, connection) << c.what;
    }
    const NCAddr reserved = At(0, 0x00010203), itself = At(port);
    uint32_t connection;
    // TCP lets a socket connect to itself when its own address and the remote one are the same.
    // Here this has to count as refused, and the port has to be free right afterwards.
    EXPECT_EQ(kErrConnectionRefused, NCConnectSync(&itself, &itself, 20000, &connection)) << "as the system may choose";
    EXPECT_EQ(0, NCCreateListener2(&itself, &connection, 1, nullptr)) << "the port is free for its server";
    EXPECT_EQ(kErrBadAddress, NCCreateListener2(&reserved, &connection, 1, nullptr));
    EXPECT_EQ(kErrBadArg, NCConnectSync(nullptr, nullptr, 0, &connection));
}

// What a server has closed occupies its port for a minute.
TEST_F(ConnectThreadTest, AServerIsBackAtOnceWhenASettingSaysSo) {
    for (const bool reuses : {false, true}) {
        // The setting is written while the manager is released, so that it is in place when the
        // manager starts again. The round without it comes first.
        GetConnectionManagerService()->Release();
        if (reuses) Put("[testRT]\nSocketSetReuseAddr=True\n");
        ASSERT_EQ(0, GetConnectionManagerService()->Acquire());
        uint16_t port = 0;
        const uint32_t first = Listen(&port);
        const NCAddr address = At(port);
        uint32_t client, second = 0;
        ASSERT_EQ(0, NCConnectSync(nullptr, &address, 20000, &client));
        const uint32_t server = Accept(first);
        // While the first listener is open its port is refused in both rounds, also with reuse
        // allowed.
        EXPECT_EQ(kErrAddressInUse, NCCreateListener2(&address, &second, 1, nullptr));
        // The order matters: the side that closes first is the one whose address stays occupied.
        // The client therefore waits for the 66 before it closes its own end.
        EXPECT_EQ(0, NCClose(server));
        EXPECT_EQ("66:", Read(client, 1, kNCReadStandard));
        EXPECT_EQ(0, NCClose(client));
        EXPECT_EQ(0, NCClose(first));
        EXPECT_EQ(reuses ? MgErr{kErrNone} : MgErr{kErrAddressInUse}, NCCreateListener2(&address, &second, 1, nullptr));
    }
}

TEST_F(ConnectThreadTest, CallbacksOnTheThreadOfTheUserInterface) {
    uint16_t port = 0;
    // With 0 as the last argument, callbacks are not run by a thread of the manager but wait until
    // this thread calls OccServiceCurrentThread.
    const uint32_t listener = Listen(&port, 0);
    Ended wait;
    uint32_t server, client;
    NCAddr peer;
    ASSERT_EQ(kErrInProgress, NCWaitOnListen(listener, 20000, Ended::Done, wait.Refcon(), &server, &peer));
    const NCAddr remote = At(port);
    ThThread thread;
    struct Client {
        NCAddr remote;
        uint32_t connection;
    } other = {remote, 0};
    ASSERT_EQ(0, ThThreadCreate(
                     &thread,
                     [](void* arg) -> void* {
                         auto* const me = static_cast<Client*>(arg);
                         EXPECT_EQ(0, NCConnectSync(nullptr, &me->remote, 20000, &me->connection));
                         return nullptr;
                     },
                     &other, "client"));
    ThThreadDestroy(thread);
    client = other.connection;
    // The client is connected by now, yet the event must not be delivered before this thread asks
    // for it. The loop below does so.
    EXPECT_FALSE(wait.IsDone(20));
    for (int i = 0; i < 20000 && !wait.IsDone(1); i++) OccServiceCurrentThread();
    NCAddr local = {};
    EXPECT_EQ(0, NCGetLocalIP(client, &local.ip));
    EXPECT_EQ(kLoopback, local.ip);

    // Also while another thread waits for the same connection. The peer's end is used without the manager, whose
    // operations deliver what they find.
    server = wait.Last().connection;
    ASSERT_EQ(0, ThThreadCreate(
                     &thread,
                     [](void* connection) -> void* {
                         EXPECT_EQ("x", Read(*static_cast<uint32_t*>(connection), 1, kNCReadStandard));
                         return nullptr;
                     },
                     &server, "reader"));
    // Goes on only when the reader's request is registered, so that the write really starts beside
    // a waiting read.
    uint32_t done, requested = 0;
    while (NCGetReadStatus(server, &done, &requested) || !requested) ThSleep(1);
    const std::string sent(8 << 20, 'a');
    auto size = static_cast<uint32_t>(sent.size());
    Ended write;
    ASSERT_EQ(kErrInProgress, NCWrite2(server, sent.data(), &size, -1, Ended::Done, write.Refcon()));
    int32_t peers = -1;
    ASSERT_EQ(0, NCGetRawNetObject(client, &peers));
    std::string part(1 << 16, 0);
    for (size_t left = sent.size(); left;) {
        const ssize_t got = recv(peers, part.data(), part.size(), 0);
        if (!got) break;  // it was closed
        // An error, such as nothing being there yet, takes nothing off the count, and the loop
        // tries again.
        left -= got > 0 ? static_cast<size_t>(got) : 0;
    }
    bool isDone = false;
    for (int i = 0; i < 20000 && !isDone; i++) {
        OccServiceCurrentThread();
        isDone = write.IsDone(1);
    }
    EXPECT_TRUE(isDone);
    // Ends the reader's wait. It has to come before the thread is joined, and the join before
    // server goes out of scope.
    EXPECT_EQ(1, send(peers, "x", 1, 0));
    ThThreadDestroy(thread);
}

TEST_F(ConnectThreadTest, NoMoreSocketsThanAllowed) {
    GetConnectionManagerService()->Release();
    SetSetting("Max_Sockets", 4);
    ASSERT_EQ(0, GetConnectionManagerService()->Acquire());
    uint16_t port;
    for (int i = 0; i < 3; i++) EXPECT_NE(0u, Listen(&port));
    // The setting is put back before the check, and the refusal is still expected: the running
    // manager keeps the limit of 4.
    SetSetting("Max_Sockets", -1);
    const NCAddr local = At(0);
    uint32_t listener;
    EXPECT_EQ(kErrTooManySockets, NCCreateListener2(&local, &listener, 1, nullptr));
}

// The program of a server works for one client, while others try it and give up.
TEST_F(ConnectThreadTest, ClientsThatNobodyTakesLeaveSocketsToOthers) {
    GetConnectionManagerService()->Release();
    SetSetting("Max_Sockets", 48);
    ASSERT_EQ(0, GetConnectionManagerService()->Acquire());
    uint16_t port;
    const uint32_t busy = Listen(&port);
    // If each abandoned client held one of the 48 sockets, the last rounds would fail: 46 of them,
    // the busy listener and the two ends of a connection make 49.
    constexpr int kTries = 46;
    for (int i = 0; i < kTries; i++) {
        close(PumpedSocket::ConnectTo(port));
        uint32_t client = 0, server = 0;
        Connect(&client, &server);
        EXPECT_EQ(0, NCClose(client));
        EXPECT_EQ(0, NCClose(server));
    }
    for (int i = 0; i < kTries; i++) EXPECT_EQ(0, NCClose(Accept(busy))) << "all come in the end";
    SetSetting("Max_Sockets", -1);
}

TEST_F(ConnectThreadTest, Statistics) {
    double values[15];
    uint32_t count = 0;
    // Room for 14 values is too little, but the call still tells that 15 are needed.
    EXPECT_EQ(kErrBadArg, NCGetStatistics(values, 14, &count, 0));
    EXPECT_EQ(15u, count);
    uint32_t client, server;
    Connect(&client, &server);
    ASSERT_EQ(0, Write(client, "abc"));
    EXPECT_EQ("abc", Read(server, 3, kNCReadStandard));
    EXPECT_EQ(0, NCGetStatistics(values, 15, &count, 0));
    EXPECT_EQ(0, values[3]);
    EXPECT_EQ(3, values[8]);
    EXPECT_EQ(1, values[9]);
    EXPECT_EQ(3, values[10]);
    EXPECT_EQ(1, values[12]);
    EXPECT_EQ(0, NCGetStatistics(values, 15, nullptr, 0));
    // Was 3 after the transfer and is 0 when asked again with no traffic in between, so asking
    // starts this value anew.
    EXPECT_EQ(0, values[10]);
}

TEST_F(ConnectThreadTest, Datagrams) {
    const NCAddr local = At(0);
    uint32_t a, b;
    uint16_t portA, portB;
    ASSERT_EQ(0, NCConnectLow(&local, nullptr, nullptr, 0, -1, &a, 0, &portA, 1));
    ASSERT_EQ(0, NCConnectLow(&local, nullptr, nullptr, 0, -1, &b, 0, &portB, 1));
    const NCAddr toB = At(portB), group = At(portB, 0xEF010101);
    char text[8] = "";
    uint32_t size = sizeof text;
    NCAddr source;
    Ended read;
    EXPECT_EQ(kErrNetTimeout, NCReadFrom(b, text, &size, 0, Ended::Done, read.Refcon(), &source));
    // Set again before each read, as the call uses size both for the room in the buffer and for
    // its result.
    size = sizeof text;
    EXPECT_EQ(kErrInProgress, NCReadFrom(b, text, &size, 20, Ended::Done, read.Refcon(), &source));
    EXPECT_EQ(kErrAddressInUse, NCReadFrom(b, text, &size, 20, Ended::Done, read.Refcon(), &source));
    EXPECT_EQ(kErrNetTimeout, read.Wait().err);
    size = sizeof text;
    EXPECT_EQ(kErrInProgress, NCReadFrom(b, text, &size, 20000, Ended::Done, read.Refcon(), &source));
    EXPECT_EQ(0, NCWriteTo(a, "hello", 5, 0, nullptr, 0, &toB));
    const NCEvt& event = read.Wait();
    EXPECT_EQ(uint32_t{kNCReceived}, event.what);
    EXPECT_EQ("hello", std::string(text, event.done));
    const NCAddr fromA = At(portA);
    EXPECT_TRUE(NCAddrEqual(&fromA, &event.peer));
    EXPECT_EQ(kErrMulticastAddress, NCWriteTo(a, "x", 1, 0, nullptr, 0, &group));
    // A datagram connection has no fixed peer, so a write that names no address is refused.
    EXPECT_EQ(kErrBadArg, Write(a, "x"));
    // More than a UDP datagram can hold, whose length field ends at 65535.
    EXPECT_EQ(kErrMessageTooLong, NCWriteTo(a, std::string(70000, 'x').data(), 70000, 0, nullptr, 0, &toB));
}

TEST_F(ConnectThreadTest, MulticastConnectionsAreForOneDirection) {
    const NCAddr local = At(0);
    const uint32_t group = 0xEF01A2B3, ordinary = kLoopback;
    // A time to live of 0 keeps the datagrams on this machine.
    const uint16_t ttl = 0;
    uint32_t reader, writer, none;
    uint16_t port = 0;
    EXPECT_EQ(kErrNoMulticastGroup, NCMulticastConnect(&local, &ordinary, nullptr, &none, 1, nullptr));
    // The arguments decide the direction: a group makes a reader, and a time to live without a
    // group makes a writer. Each refuses the other's work with an error of its own.
    ASSERT_EQ(0, NCMulticastConnect(&local, &group, nullptr, &reader, 1, &port));
    ASSERT_EQ(0, NCMulticastConnect(&local, nullptr, &ttl, &writer, 1, nullptr));
    char text[8];
    uint32_t size = sizeof text;
    NCAddr source;
    Ended read;
    const NCAddr toGroup = At(port, group), toOne = At(port);
    EXPECT_EQ(kErrCannotSend, NCWriteTo(reader, "x", 1, 0, nullptr, 0, &toGroup));
    EXPECT_EQ(kErrNoMulticastAddress, NCWriteTo(writer, "x", 1, 0, nullptr, 0, &toOne));
    EXPECT_EQ(kErrCannotReceive, NCReadFrom(writer, text, &size, 0, nullptr, 0, &source));
    ASSERT_EQ(kErrInProgress, NCReadFrom(reader, text, &size, 20000, Ended::Done, read.Refcon(), &source));
    EXPECT_EQ(0, NCWriteTo(writer, "all", 3, 0, nullptr, 0, &toGroup));
    EXPECT_EQ(3u, read.Wait().done);
}

TEST_F(ConnectThreadTest, MulticastConnectionsAtOnePortGetTheirOwnGroups) {
    constexpr uint32_t kGroups[] = {0xEF01A2B3, 0xEF01A2B4};
    const uint16_t ttl = 0;
    uint32_t readers[2], writer;
    uint16_t port = 0;
    for (int i = 0; i < 2; i++) {
        // Port 0 in the first round lets the system choose, and the second round joins its group
        // at that same port.
        const NCAddr local = At(port);
        ASSERT_EQ(0, NCMulticastConnect(&local, &kGroups[i], nullptr, &readers[i], 1, &port));
    }
    const NCAddr local = At(0);
    ASSERT_EQ(0, NCMulticastConnect(&local, nullptr, &ttl, &writer, 1, nullptr));
    for (const uint32_t& group : kGroups) {
        const NCAddr all = At(port, group);
        // The group's own number is what is sent to it, so a reader that gets the other group's
        // datagram shows it by its content.
        EXPECT_EQ(0, NCWriteTo(writer, &group, sizeof group, 0, nullptr, 0, &all));
    }
    for (int i = 0; i < 2; i++) {
        uint32_t got = 0, size = sizeof got;
        NCAddr source;
        Ended read;
        if (NCReadFrom(readers[i], &got, &size, 20000, Ended::Done, read.Refcon(), &source)) read.Wait();
        EXPECT_EQ(kGroups[i], got);
    }
}

TEST_F(ConnectThreadTest, NamesWithoutAResolver) {
    GetConnectionManagerService()->Release();
    Put("[testRT]\nDNSLookupEnabled=False\n");
    ASSERT_EQ(0, GetConnectionManagerService()->Acquire());
    const struct {
        const char* name;
        MgErr err;
        uint32_t ip;
    } cases[] = {
        {"10.0.0.1", 0, 0x0A000001},         {"LOCALHOST", 0, kLoopback},     {"localhost2", kErrBadAddress, 0},
        {"192.168.1.300", kErrBadAddress, 0}, {"1.2.3.4.5", kErrBadAddress, 0}, {"192.168.001.010", 0, 0xC0A8010A},
        {"1.2..4", kErrBadAddress, 0},
    };
    uint8_t text[256];
    for (const auto& c : cases) {
        uint32_t ip = 7;
        EXPECT_EQ(c.err, NCStrToIPs(StdStringToPStr(c.name, text), &ip)) << c.name;
        EXPECT_EQ(c.ip, ip) << c.name;
    }
    EXPECT_EQ(0, NCIPToStr2(kLoopback, text, 0));
    EXPECT_EQ("127.0.0.1", PStrToStdString(text));
    AutoDSHandle<NCAddressList**> own;
    uint32_t first = 0;
    // Without a name the machine's own addresses are listed. The first is also returned singly,
    // and the loopback address comes last.
    ASSERT_EQ(0, NCStrToIPArray(nullptr, &first, own.Var()));
    ASSERT_LE(1, (*own)->cnt);
    EXPECT_EQ((*own)->ip[0], first);
    EXPECT_EQ(kLoopback, (*own)->ip[(*own)->cnt - 1]);

    // On a machine without any address.
    std::thread([&] {
        if (unshare(CLONE_NEWNET)) return;  // only root can leave the network, and then for this thread alone
        // Reuses the handle and first from above, so the old addresses have to be replaced by an
        // empty list and 0.
        EXPECT_EQ(0, NCStrToIPArray(nullptr, &first, own.Var()));
        EXPECT_EQ(0, (*own)->cnt);
        EXPECT_EQ(0u, first);
    }).join();
}

TEST(SocketErrorsTest, BothWays) {
    const struct {
        int systemError;
        MgErr err;
    } cases[] = {{0, 0}, {EAGAIN, 55}, {EPIPE, 66}, {EMFILE, 11}, {EHOSTUNREACH, 59}, {ETIMEDOUT, 56}, {EBADF, 42}};
    // Has to exist before the conversions, to catch what they report: one message for all seven.
    const DebugCapture reports;
    for (const auto& c : cases) EXPECT_EQ(c.err, SockToMgErr(c.systemError));
    EXPECT_EQ(1u, reports.Messages().size());
    // The way back is not the exact reverse. EPIPE becomes 66, but 66 becomes ECONNRESET, and
    // EBADF becomes 42, which comes back as EOPNOTSUPP.
    EXPECT_EQ(ECONNRESET, MgToSockErr(66));
    EXPECT_EQ(EADDRNOTAVAIL, MgToSockErr(54));
    EXPECT_EQ(EOPNOTSUPP, MgToSockErr(42));
}

}  // namespace
