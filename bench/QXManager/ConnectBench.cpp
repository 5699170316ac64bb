/*
 * Times the network connections of QXManager against plain sockets over loopback, with many short
 * messages and with one large stream. Open makes a connected pair through the NC functions, and
 * SocketPair does so with system calls; both turn off the delay of small packets. In the message
 * test a Side continues from its read callback, so no thread is tied to a connection, and gLeft
 * tells the waiting benchmark when all sides are done.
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

#include "../../tests/TestApp.h"
#include "Bench.h"
#include "QXManager/connect.h"
#include "mgcore/OccurrenceManager.h"
#include "mgcore/ServiceRegistry.h"
#include "mgcore/ThThread.h"

namespace {

constexpr int kConnections = 64, kTurns = 200;
// The bulk is a whole number of blocks, 512, so the loops that count in blocks end exactly at it.
constexpr size_t kMessage = 64, kBulk = 128 << 20, kBlock = 256 << 10;

// Keeps the services running for as long as it lives. The app is a member, so it is made before
// the first Acquire and destroyed after the last Release. The services are released in the
// opposite order.
struct Services {
    Services() {
        GetThThreadService()->Acquire();
        // Needs the thread service, which is acquired just before.
        ThRegisterStartUpThread();
        GetOccurrenceManagerService()->Acquire();
        GetConnectionManagerService()->Acquire();
    }
    ~Services() {
        GetConnectionManagerService()->Release();
        GetOccurrenceManagerService()->Release();
        GetThThreadService()->Release();
    }
    TestApp app;
};

// One end connects and the other is accepted, all on one thread: the connection completes in the
// listener's backlog, so connect doesn't wait for accept.
struct SocketPair {  // over TCP
    SocketPair() {
        const int listener = socket(AF_INET, SOCK_STREAM, 0), on = 1;
        // The port stays 0, which lets the system choose a free one; getsockname then writes it
        // here for connect.
        sockaddr_in address = {};
        address.sin_family = AF_INET;
        address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        socklen_t size = sizeof address;
        auto* const any = reinterpret_cast<sockaddr*>(&address);
        ends[0] = socket(AF_INET, SOCK_STREAM, 0);
        if (bind(listener, any, size) || listen(listener, 1) || getsockname(listener, any, &size) ||
            connect(ends[0], any, size))
            abort();
        ends[1] = accept(listener, nullptr, nullptr);
        close(listener);
        // Otherwise the system may hold back a short message until earlier data is acknowledged,
        // and that wait would be measured.
        for (const int end : ends) setsockopt(end, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
    }
    int ends[2];
};

// The number of sides that still have messages to read. Each side lowers it once, after its last
// turn.
std::atomic<int> gLeft;

// Reads a message and sends one, for so many turns, without a thread.
struct Side {
    uint32_t connection = 0;
    int left = 0;
    bool isFirst = false;  // it began, and does not answer the last message
    char message[kMessage] = {};

    void Write() const {
        uint32_t size = kMessage;
        NCWrite2(connection, message, &size, 0, nullptr, 0);  // there is always room for one
    }
    // Answers messages in a loop as long as reads complete at once, which is when NCRead2 returns
    // 0. On any other result it leaves, and Done continues when the read ends. The loop keeps
    // messages that are already there from nesting calls.
    void Go() {
        while (left) {
            uint32_t size = kMessage;
            if (NCRead2(connection, message, &size, 20000, Done, reinterpret_cast<uint64_t>(this), 0)) return;
            Answer();
        }
    }
    // Both sides read 200 messages and write 200. The first side writes one to begin and 199
    // answers, as it doesn't answer its last message; the other answers all 200.
    void Answer() {
        left--;
        if (left || !isFirst) Write();
        if (!left) gLeft--;
    }
    static int32_t Done(const NCEvt* event, uint32_t) {
        // Gets back the Side that Go passed as a number, so a Side must not move while a read is
        // pending.
        auto* const self = reinterpret_cast<Side*>(event->refcon);
        self->Answer();
        self->Go();
        return 0;
    }
};

// As the nodes of programs open them.
void Open(uint32_t* client, uint32_t* server) {
    NCAddr address;
    NCMakeAnyAddr(&address, 0);
    address.ip = INADDR_LOOPBACK;
    uint32_t listener;
    // The chosen port is written into the address, which the next call connects to.
    NCCreateListener2(&address, &listener, 1, &address.port);
    NCConnectSync(nullptr, &address, 20000, client);
    // A callback that does nothing: the loop below asks again, with no time to wait, until the
    // connection is there.
    const NCCallback never = [](const NCEvt*, uint32_t) -> int32_t { return 0; };
    while (NCWaitOnListen(listener, 0, never, 0, server, &address)) std::this_thread::yield();
    NCClose(listener);
    NCSetOption(*client, kNCOptionNoDelay, 1);
    NCSetOption(*server, kNCOptionNoDelay, 1);
}

BENCH(NetworkMessages, "64 connections exchange 200 short messages each") {
    const Services services;
    // Created at full size, since callbacks hold pointers to the elements and growth would move
    // them.
    std::vector<Side> sides(2 * kConnections);
    for (size_t i = 0; i < sides.size(); i += 2) {
        Open(&sides[i].connection, &sides[i + 1].connection);
        sides[i].isFirst = true;
    }
    std::vector<std::unique_ptr<SocketPair>> others;
    for (int i = 0; i < kConnections; i++) others.push_back(std::make_unique<SocketPair>());
    bench.Ours([&] {
        // Both counters are set before the first message goes out, as the sides count down from
        // them.
        gLeft = 2 * kConnections;
        for (Side& side : sides) side.left = kTurns;
        for (size_t i = 0; i < sides.size(); i += 2) sides[i].Write();
        for (Side& side : sides) side.Go();
        while (gLeft) ThSleep(0);
    });
    bench.Against("one thread with poll()", [&] {
        std::vector<pollfd> ends;
        for (const auto& pair : others)
            for (const int end : pair->ends) ends.push_back({end, POLLIN, 0});
        char message[kMessage] = {};
        for (size_t i = 0; i < ends.size(); i += 2) Keep(send(ends[i].fd, message, kMessage, 0));
        std::vector<int> left(ends.size(), kTurns);
        // Counts received messages: 128 ends with 200 each make 25,600.
        for (int all = 2 * kConnections * kTurns; all;) {
            poll(ends.data(), ends.size(), -1);
            for (size_t i = 0; i < ends.size(); i++) {
                if (!(ends[i].revents & POLLIN)) continue;
                // Waits for all 64 bytes, so a message that arrives in pieces still counts as one.
                Keep(recv(ends[i].fd, message, kMessage, MSG_WAITALL));
                all--;
                // The count is lowered first, for every message. Ends with an even index began, so
                // they skip the answer to their last message, as a first Side does.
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
                        // End 0 sends before it reads, and end 1 reads before it sends. With the
                        // same order on both, each would wait for the other to begin.
                        if (!end) Keep(send(descriptor, message, kMessage, 0));
                        Keep(recv(descriptor, message, kMessage, MSG_WAITALL));
                        if (end) Keep(send(descriptor, message, kMessage, 0));
                    }
                });
        for (std::thread& thread : threads) thread.join();
    });
}

BENCH(NetworkBulk, "128 MB in blocks of 256 KB through one connection") {
    const Services services;
    const SocketPair other;
    uint32_t ends[2];
    Open(&ends[0], &ends[1]);
    std::vector<char> from(kBlock), to(kBlock);
    bench.Ours([&] {
        // Writes on a second thread, because the buffers between the ends don't hold 128 MB: a
        // single thread would block in a write that nobody reads.
        std::thread writer([&] {
            for (size_t sent = 0; sent < kBulk; sent += kBlock) {
                uint32_t size = kBlock;
                NCWriteSync(ends[0], from.data(), &size, 20000);
            }
        });
        for (size_t read = 0; read < kBulk; read += kBlock) {
            uint32_t size = kBlock;
            NCReadSync(ends[1], to.data(), &size, 20000, kNCReadStandard);
        }
        writer.join();
    });
    bench.Against("send and recv", [&] {
        std::thread writer([&] {
            for (size_t sent = 0; sent < kBulk; sent += kBlock) Keep(send(other.ends[0], from.data(), kBlock, 0));
        });
        // Every pass has to take a full block, since the loop counts blocks and not the bytes that
        // arrived.
        for (size_t read = 0; read < kBulk; read += kBlock) Keep(recv(other.ends[1], to.data(), kBlock, MSG_WAITALL));
        writer.join();
    });
}

}  // namespace
