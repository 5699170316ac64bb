/*
 * Drives a socket from NewAsyncSocket against a listener on this machine and checks which news its
 * client gets, and in which order. The callbacks append short entries to a log under a mutex; the
 * test thread blocks until the log ends with an expected text and then takes all of it, so a
 * doubled or misplaced entry makes a comparison fail. Each test finishes with End(), which has to
 * come before the fixture destroys the client that other threads may still call.
 */
#include "kelvast/AsyncSocketInterfaces.h"

#include <linux/filter.h>
#include <netinet/in.h>
#include <netinet/tcp.h>

#include <atomic>
#include <condition_variable>
#include <mutex>
#include <string>
#include <thread>

#include "kelvast/AsyncSocket.h"
#include "kelvast/KelvastBaseClass.h"
#include "network/NetFixture.h"
#include "tdcore/FlexData.h"

namespace {

const std::string kLong(20'000'000, 'x');

// Logs its news, and reads all data.
class Client final : public IZDAsyncSocketClient {
public:
    explicit Client(IZDAsyncSocket* socket) : m_socket(socket) {}
    uint32_t AddRef() override { return ++references; }
    uint32_t Release() override { return --references; }
    void OnConnected(HResult error) override { Log("connected", error); }
    void OnDataAvailable(HResult error) override {
        while (isHeldUp) ThSleep(1);
        // With the usual size of 3, "hello" is read as "hel" and "lo". Reading goes on until Read
        // fails or gives no bytes, so that what has arrived makes one entry in the log.
        std::string bytes(readSize, '?'), all;
        uint32_t got;
        while (!m_socket->Read(bytes.data(), readSize, &got) && got) all.append(bytes, 0, got);
        if (all == "reply") {  // more than the system takes at once, and what has to wait for it
            m_socket->Write(kLong.data(), uint32_t(kLong.size()), 20000);
            // Queued behind the long one, so the peer has to get it last and the client hears of
            // two finished writes.
            m_socket->Write("yes", 3, 20000);
        }
        Log(all, error);
    }
    void OnWriteDone(HResult error) override { Log("written", error); }
    void OnClosed(HResult error) override { Log("closed", error); }
    // Empties the log as it returns it, so the next call sees only later news. After 20 seconds
    // the expectation fails and the log so far is returned.
    std::string WaitFor(const std::string& end) {  // all news since the last time
        std::unique_lock lock(m_mutex);
        EXPECT_TRUE(m_changed.wait_for(lock, std::chrono::seconds(20), [&] { return m_log.ends_with(end); })) << m_log;
        return std::exchange(m_log, "");
    }
    // One for the fixture, which owns the client as a member. Release therefore deletes nothing,
    // and End() waits for the count to fall back to 1.
    std::atomic<uint32_t> references{1};
    std::atomic<bool> isHeldUp{false};  // before it reads
    uint32_t readSize = 3;

private:
    void Log(const std::string& what, HResult error) {
        const std::lock_guard lock(m_mutex);
        m_log += what + (error ? " " + std::to_string(KelvastHResultToMgErr(error)) : "") + ";";
        m_changed.notify_all();
    }
    IZDAsyncSocket* const m_socket;
    std::mutex m_mutex;
    std::condition_variable m_changed;
    std::string m_log;
};

class AsyncSocketThreadTest : public NetThreadTest {
protected:
    HResult ConnectTo(std::string address) {
        CZDLBlobNoDispose text(address.data(), static_cast<int32_t>(address.size()));
        return socket->Connect(&client, 0, &text, 20000);
    }
    void End() {
        socket->Release();
        while (client.references > 1) ThSleep(1);  // the thread that has told it of news may hold both a little longer
    }
    IZDAsyncSocket* const socket = static_cast<IZDAsyncSocket*>(NewAsyncSocket());
    Client client{socket};
};

TEST_F(AsyncSocketThreadTest, TellsItsClientOfNews) {
    uint16_t port = 0;
    const uint32_t listener = Listen(&port);
    EXPECT_EQ(0, ConnectTo("127.0.0.1:" + std::to_string(port)));
    EXPECT_EQ("connected;", client.WaitFor("connected;"));
    const uint32_t server = Accept(listener);
    for (const char* text : {"hello", "again"}) {
        EXPECT_EQ(0, Write(server, text));
        EXPECT_EQ(std::string(text) + ";", client.WaitFor(std::string(text) + ";"));
    }
    EXPECT_EQ(0, Write(server, "reply"));
    EXPECT_EQ("reply;", client.WaitFor("reply;"));
    EXPECT_EQ(kLong + "yes", Read(server, uint32_t(kLong.size()) + 3, kNCReadStandard));
    EXPECT_EQ("written;written;", client.WaitFor("written;written;"));
    EXPECT_EQ(0, socket->Write("abc", 3, 20000));
    EXPECT_EQ("written;", client.WaitFor("written;"));
    EXPECT_EQ("abc", Read(server, 3, kNCReadStandard));
    EXPECT_EQ(0, NCClose(server));
    EXPECT_EQ("closed 66;", client.WaitFor("closed 66;"));
    EXPECT_EQ(0, NCClose(listener));
    End();
}

TEST_F(AsyncSocketThreadTest, WhatCameBeforeThePeerClosedIsRead) {
    uint16_t port = 0;
    const uint32_t listener = Listen(&port);
    client.readSize = 20000;
    // Set before Connect, so that the first callback with data can't read before the peer has had
    // time to close.
    client.isHeldUp = true;
    EXPECT_EQ(0, ConnectTo("127.0.0.1:" + std::to_string(port)));
    const uint32_t server = Accept(listener);
    const std::string sent(10000, 'a');
    std::atomic<bool> hasClosed{false};
    std::thread peer([&] {  // which may have to run the client's handler
        EXPECT_EQ(0, Write(server, sent));
        EXPECT_EQ(0, NCClose(server));
        hasClosed = true;
    });
    // Gives up after a thousand sleeps: if the peer's thread is the one that runs the held-up
    // handler, hasClosed can't become true until isHeldUp is cleared.
    for (int32_t i = 0; i < 1000 && !hasClosed; i++) ThSleep(1);
    client.isHeldUp = false;
    peer.join();
    EXPECT_EQ("connected;" + sent + ";closed 66;", client.WaitFor("closed 66;"));
    EXPECT_EQ(0, NCClose(listener));
    End();
}

TEST_F(AsyncSocketThreadTest, AMachineThatHasGoneIsNoticed) {
    uint16_t port = 0;
    const uint32_t listener = Listen(&port);
    EXPECT_EQ(0, ConnectTo("127.0.0.1:" + std::to_string(port)));
    const uint32_t server = Accept(listener);
    EXPECT_EQ("connected;", client.WaitFor("connected;"));
    int32_t there = -1;
    ASSERT_EQ(0, NCGetRawNetObject(server, &there));
    // A filter that returns 0 keeps no byte of a packet, so the server's socket drops what arrives
    // and acknowledges nothing, like a machine without a cable.
    sock_filter drop = {BPF_RET | BPF_K, 0, 0, 0};
    const sock_fprog all = {1, &drop};
    EXPECT_EQ(0, setsockopt(there, SOL_SOCKET, SO_ATTACH_FILTER, &all, sizeof all));
    sockaddr_in peer = {}, own;
    socklen_t size = sizeof peer;
    EXPECT_EQ(0, getpeername(there, reinterpret_cast<sockaddr*>(&peer), &size));
    // The socket's descriptor is found by trying: each number from 0 up, until one is a socket
    // whose own port is the port the server sees as its peer's.
    int here = 0;
    const auto isIt = [&] {
        own = {};
        return !getsockname(here, reinterpret_cast<sockaddr*>(&own), &(size = sizeof own)) &&
               own.sin_port == peer.sin_port;
    };
    while (here < 1024 && !isIt()) here++;
    const int soonMs = 500, soon = 1;  // else it takes three minutes
    EXPECT_EQ(0, setsockopt(here, IPPROTO_TCP, TCP_USER_TIMEOUT, &soonMs, sizeof soonMs));
    // These two only set the pace of the probes. Nothing is sent here, so the end is noticed only
    // if the socket has turned SO_KEEPALIVE on itself.
    EXPECT_EQ(0, setsockopt(here, IPPROTO_TCP, TCP_KEEPINTVL, &soon, sizeof soon));
    EXPECT_EQ(0, setsockopt(here, IPPROTO_TCP, TCP_KEEPIDLE, &soon, sizeof soon));
    EXPECT_EQ("closed 66;", client.WaitFor("closed 66;"));
    for (const uint32_t one : {server, listener}) EXPECT_EQ(0, NCClose(one));
    End();
}

TEST_F(AsyncSocketThreadTest, AddressesHaveAPort) {
    for (const char* bad :
         {"localhost", "localhost:", "localhost:x", "localhost:70000", "localhost:0", "localhost:80x"}) {
        // Connect returns the error and the client hears of it too; after Close the same socket
        // takes the next address.
        EXPECT_EQ(MakeKelvastHResult(1), ConnectTo(bad)) << bad;
        EXPECT_EQ("connected 1;", client.WaitFor("connected 1;")) << bad;
        EXPECT_EQ(0, socket->Close());
        EXPECT_EQ("closed;", client.WaitFor("closed;")) << bad;
    }
    End();
}

TEST_F(AsyncSocketThreadTest, AConnectionThatWasRefusedClosesWithoutAnError) {
    for (int round = 0; round < 100; round++) {
        uint16_t port = 0;
        // Closed at once, which leaves a port where nobody listens.
        EXPECT_EQ(0, NCClose(Listen(&port)));
        const HResult result = ConnectTo("127.0.0.1:" + std::to_string(port));  // it may be told so before this returns
        EXPECT_TRUE(!result || result == MakeKelvastHResult(63)) << result;
        EXPECT_EQ("connected 63;", client.WaitFor("connected 63;"));
        EXPECT_EQ(0, socket->Close());
        // Waits for any entry, so that a wrong one shows at once and not after 20 seconds.
        EXPECT_EQ("closed;", client.WaitFor(";"));
    }
    End();
}

}  // namespace
