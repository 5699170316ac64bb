/*
 * Times the connection manager against plain TCP sockets on the loopback interface, with many
 * short messages and with large blocks. For the messages, two Side objects on each connection
 * answer each other, driven by read callbacks, until the shared counter gLeft is zero. For the
 * blocks, Transfer runs a sending and a receiving thread for each connection, over either kind of
 * connection. A Services object has to exist before Open is called, and as long as its connections
 * are in use.
 */
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <atomic>
#include <memory>
#include <thread>
#include <vector>

#include "Bench.h"
#include "TestApp.h"
#include "mgcore/OccurrenceManager.h"
#include "mgcore/ServiceRegistry.h"
#include "mgcore/ThThread.h"
#include "network/connect.h"

namespace {

constexpr int kConnections = 64, kTurns = 200;
constexpr size_t kMessage = 64, kBlock = 256 << 10;

struct Services {
    Services() {
        GetThThreadService()->Acquire();
        ThRegisterStartUpThread();
        GetOccurrenceManagerService()->Acquire();
        GetConnectionManagerService()->Acquire();
    }
    // Releases in the reverse order of the constructor, so that each service goes before those
    // acquired ahead of it.
    ~Services() {
        GetConnectionManagerService()->Release();
        GetOccurrenceManagerService()->Release();
        GetThThreadService()->Release();
    }
    // As a member it is constructed before the constructor's body acquires the services, and
    // destroyed after they have been released.
    TestApp app;
};

struct SocketPair {  // two sockets connected over TCP
    // One thread can make both ends: the kernel completes the connection while it waits in the
    // listener's queue, so connect returns before accept is called.
    SocketPair() {
        const int listener = socket(AF_INET, SOCK_STREAM, 0), on = 1;
        sockaddr_in address = {};
        address.sin_family = AF_INET;
        address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        socklen_t size = sizeof address;
        auto* const any = reinterpret_cast<sockaddr*>(&address);
        ends[0] = socket(AF_INET, SOCK_STREAM, 0);
        // The order matters: bind with port 0 lets the kernel choose a port, and getsockname then
        // writes it into the address that connect uses. Each call returns 0 on success, so the
        // first failure ends the chain and aborts.
        if (bind(listener, any, size) || listen(listener, 1) || getsockname(listener, any, &size) ||
            connect(ends[0], any, size))
            abort();
        ends[1] = accept(listener, nullptr, nullptr);
        close(listener);
        // Without this TCP may hold back a short message until earlier data is acknowledged, and
        // the delay would hide what is measured.
        for (const int end : ends) setsockopt(end, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
    }
    int ends[2];
};

// The number of sides that still have turns to take. It is atomic because callbacks lower it while
// the benchmark's own thread waits for zero.
std::atomic<int> gLeft;

// Alternately reads and sends a message, for so many turns, without a thread of its own.
struct Side {
    uint32_t connection = 0;
    // Turns still to take; a turn is one message read, and the answer to it if there is one.
    int left = 0;
    bool isFirst = false;  // this side has begun, and doesn't answer the last message
    char message[kMessage] = {};

    void Write() const {
        uint32_t size = kMessage;
        NCWrite2(connection, message, &size, 0, nullptr, 0);  // there is always room for one message
    }
    // A read that returns 0 has its message already, so the loop answers it and tries the next
    // one. With any other result Go returns, and Done goes on from there. Thus messages that are
    // already there don't nest calls.
    void Go() {
        while (left) {
            uint32_t size = kMessage;
            if (NCRead2(connection, message, &size, 20000, Done, reinterpret_cast<uint64_t>(this), 0)) return;
            Answer();
        }
    }
    // With 200 turns the first side sends its opening message and 199 answers, and the other side
    // 200 answers, so each reads 200 and none is left over. The counter is lowered after the
    // write: at zero no side has anything left to send.
    void Answer() {
        left--;
        if (left || !isFirst) Write();
        if (!left) gLeft--;
    }
    // The reference value is the address of the Side, as given to NCRead2 in Go, so a Side must
    // not move while it has turns left.
    static int32_t Done(const NCEvt* event, uint32_t) {
        auto* const self = reinterpret_cast<Side*>(event->refcon);
        self->Answer();
        self->Go();
        return 0;
    }
};

// Opens a connection in the same way as the network nodes of programs.
void Open(uint32_t* client, uint32_t* server) {
    NCAddr address;
    // Port 0 leaves the choice open; the listener gets a pointer to the port field, so that
    // NCConnectSync below finds the real port in the same address.
    NCMakeAnyAddr(&address, 0);
    address.ip = INADDR_LOOPBACK;
    uint32_t listener;
    NCCreateListener2(&address, &listener, 1, &address.port);
    NCConnectSync(nullptr, &address, 20000, client);
    // The loop below calls NCWaitOnListen until it returns 0, and lets other threads run in
    // between. The callback has nothing to do, since the loop takes the connection from server.
    const NCCallback never = [](const NCEvt*, uint32_t) -> int32_t { return 0; };
    while (NCWaitOnListen(listener, 0, never, 0, server, &address)) std::this_thread::yield();
    NCClose(listener);
    // Both ends get the same option as the sockets of SocketPair, to keep the comparison even.
    NCSetOption(*client, kNCOptionNoDelay, 1);
    NCSetOption(*server, kNCOptionNoDelay, 1);
}

BENCH(NetworkMessages, "64 connections exchange 200 short messages each") {
    const Services services;
    // Given its full size at once: callbacks hold the addresses of the elements, which growing
    // would change. Sides 2n and 2n + 1 are the two ends of connection n.
    std::vector<Side> sides(2 * kConnections);
    for (size_t i = 0; i < sides.size(); i += 2) {
        Open(&sides[i].connection, &sides[i + 1].connection);
        sides[i].isFirst = true;
    }
    std::vector<std::unique_ptr<SocketPair>> others;
    for (int i = 0; i < kConnections; i++) others.push_back(std::make_unique<SocketPair>());
    bench.Ours([&] {
        // The counter, here 128, and all turns are set before the first message, because callbacks
        // may already run while later sides are still being started.
        gLeft = 2 * kConnections;
        for (Side& side : sides) side.left = kTurns;
        for (size_t i = 0; i < sides.size(); i += 2) sides[i].Write();
        for (Side& side : sides) side.Go();
        while (gLeft) ThSleep(0);
    });
    // Ours is slower: a read first checks whether the message is there already, and then has the socket watched again.
    // That takes two more system calls.
    bench.Against("one thread with poll()", [&] {
        std::vector<pollfd> ends;
        for (const auto& pair : others)
            for (const int end : pair->ends) ends.push_back({end, POLLIN, 0});
        char message[kMessage] = {};
        for (size_t i = 0; i < ends.size(); i += 2) Keep(send(ends[i].fd, message, kMessage, 0));
        std::vector<int> left(ends.size(), kTurns);
        // Counts the messages still to be received at all ends together: 2 * 64 * 200 = 25600.
        for (int all = 2 * kConnections * kTurns; all;) {
            poll(ends.data(), ends.size(), -1);
            for (size_t i = 0; i < ends.size(); i++) {
                if (!(ends[i].revents & POLLIN)) continue;
                Keep(recv(ends[i].fd, message, kMessage, MSG_WAITALL));
                all--;
                // The same rule as in Side::Answer: ends with an even index began, and don't
                // answer their last message. The decrement stands first because || would skip it
                // for the odd ends.
                if (--left[i] || i % 2) Keep(send(ends[i].fd, message, kMessage, 0));
            }
        }
    });
    bench.Against("a thread for each end", [&] {
        std::vector<std::thread> threads;
        for (const auto& pair : others)
            for (int end = 0; end < 2; end++)
                threads.emplace_back([descriptor = pair->ends[end], end] {
                    char message[kMessage] = {};
                    for (int i = 0; i < kTurns; i++) {
                        // End 0 sends before it receives and end 1 does the reverse; if both
                        // received first, they would wait for each other forever.
                        if (!end) Keep(send(descriptor, message, kMessage, 0));
                        Keep(recv(descriptor, message, kMessage, MSG_WAITALL));
                        if (end) Keep(send(descriptor, message, kMessage, 0));
                    }
                });
        for (std::thread& thread : threads) thread.join();
    });
}

// Sends and receives so many bytes through each connection, with two threads for each.
template <class Send, class Receive>
void Transfer(int connections, size_t size, Send send, Receive receive) {
    // The threads use copies of send and receive, but these refer to variables of the caller, so
    // all threads are joined before the function returns.
    std::vector<std::thread> threads;
    for (int i = 0; i < connections; i++) {
        threads.emplace_back([=] {
            const std::vector<char> block(kBlock);
            // Counts whole blocks: 128 MB takes 512 of them. A size that isn't a multiple of 256
            // KB is rounded up, by sender and receiver alike.
            for (size_t sent = 0; sent < size; sent += kBlock) send(i, block.data());
        });
        threads.emplace_back([=] {
            std::vector<char> block(kBlock);
            for (size_t received = 0; received < size; received += kBlock) receive(i, block.data());
        });
    }
    for (std::thread& thread : threads) thread.join();
}

void CompareTransfers(Bench& bench, int connections, size_t size) {
    const Services services;
    std::vector<SocketPair> others(static_cast<size_t>(connections));
    std::vector<std::pair<uint32_t, uint32_t>> ends(others.size());
    for (auto& pair : ends) Open(&pair.first, &pair.second);
    bench.Ours([&] {
        Transfer(
            connections, size,
            [&](int i, const char* block) {
                uint32_t count = kBlock;
                NCWriteSync(ends[static_cast<size_t>(i)].first, block, &count, 20000);
            },
            [&](int i, char* block) {
                uint32_t count = kBlock;
                NCReadSync(ends[static_cast<size_t>(i)].second, block, &count, 20000, kNCReadStandard);
            });
    });
    // With many connections ours is slower: a waiting thread is woken by the thread that watches all sockets, not by
    // the kernel itself.
    bench.Against("send and recv", [&] {
        Transfer(
            connections, size,
            [&](int i, const char* block) { Keep(send(others[static_cast<size_t>(i)].ends[0], block, kBlock, 0)); },
            [&](int i, char* block) {
                // Without MSG_WAITALL recv may return with part of a block, while Transfer counts
                // a whole one; the receiver would then stop too early.
                Keep(recv(others[static_cast<size_t>(i)].ends[1], block, kBlock, MSG_WAITALL));
            });
    });
}

BENCH(NetworkBulk, "128 MB in blocks of 256 KB through one connection") {
    CompareTransfers(bench, 1, 128 << 20);
}
BENCH(NetworkBulkParallel, "32 MB through each of 8 connections") {
    CompareTransfers(bench, 8, 32 << 20);
}

}  // namespace
