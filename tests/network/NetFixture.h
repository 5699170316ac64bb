// Connections over the loopback address, at ports that the system chooses.
#pragma once
#include <gtest/gtest.h>
#include <sys/ioctl.h>

#include <string>

#include "ConfigFixture.h"
#include "mgcore/OccurrenceManager.h"
#include "mgcore/ThEvent.h"
#include "mgcore/ThThread.h"
#include "network/connect.h"

constexpr uint32_t kLoopback = 0x7F000001;

inline NCAddr At(uint16_t port, uint32_t ip = kLoopback) {
    NCAddr address = {};
    address.ip = ip;
    address.port = port;
    return address;
}

// Takes the end of an operation: pass Done and Refcon().
class Ended {
public:
    Ended() { EXPECT_EQ(0, ThEventCreate(&m_event, "ended", 0)); }
    ~Ended() { ThEventDestroy(m_event); }
    uint64_t Refcon() { return reinterpret_cast<uint64_t>(this); }
    static int32_t Done(const NCEvt* event, uint32_t connection) {
        auto* const self = reinterpret_cast<Ended*>(event->refcon);
        self->m_result = *event;
        self->connection = connection;
        ThEventSignal(self->m_event);
        return 0;
    }
    bool IsDone(int32_t waitMs = 0) { return !ThEventWaitWithTimeout(m_event, waitMs); }
    const NCEvt& Wait() {  // for the next end
        EXPECT_TRUE(IsDone(20000));
        return m_result;
    }
    const NCEvt& Last() const { return m_result; }
    uint32_t connection = 0;

private:
    ThEvent m_event;
    NCEvt m_result = {};
};

// Tests start the manager themselves, after their settings.
class NetThreadTest : public ConfigTest {
protected:
    NetThreadTest() {
        EXPECT_EQ(0, GetThThreadService()->Acquire());
        ThRegisterStartUpThread();
        EXPECT_EQ(0, GetOccurrenceManagerService()->Acquire());
        EXPECT_EQ(0, GetConnectionManagerService()->Acquire());
    }
    ~NetThreadTest() override {
        GetConnectionManagerService()->Release();
        GetOccurrenceManagerService()->Release();
        GetThThreadService()->Release();
    }
    uint32_t Listen(uint16_t* port, int32_t onMonitorThread = 1) {
        uint32_t listener = 0;
        const NCAddr local = At(0);
        EXPECT_EQ(0, NCCreateListener2(&local, &listener, onMonitorThread, port));
        return listener;
    }
    static uint32_t Accept(uint32_t listener) {
        uint32_t server = 0;
        Ended accepted;
        NCAddr peer;
        MgErr err = NCWaitOnListen(listener, 20000, Ended::Done, accepted.Refcon(), &server, &peer);
        if (err == kErrInProgress) {
            const NCEvt& event = accepted.Wait();
            err = event.err;
            server = event.connection;
        }
        EXPECT_EQ(0, err);
        return server;
    }
    // Both ends of a new connection.
    void Connect(uint32_t* client, uint32_t* server) {
        uint16_t port = 0;
        const uint32_t listener = Listen(&port);
        const NCAddr remote = At(port);
        EXPECT_EQ(0, NCConnectSync(nullptr, &remote, 20000, client));
        *server = Accept(listener);
        EXPECT_EQ(0, NCClose(listener));
    }
    static MgErr Write(uint32_t connection, const std::string& text) {
        auto size = static_cast<uint32_t>(text.size());
        return NCWriteSync(connection, text.data(), &size, 20000);
    }
    // Until so many bytes lie there to be read.
    static void WaitForBytes(uint32_t connection, size_t size) {
        int32_t descriptor = -1;
        int there = 0;
        EXPECT_EQ(0, NCGetRawNetObject(connection, &descriptor));
        for (int ms = 0; ms < 20000 && static_cast<size_t>(there) < size; ms++) {
            if (ms) ThSleep(1);
            ASSERT_EQ(0, ioctl(descriptor, FIONREAD, &there));
        }
    }
    // What came, and the error in front of it when there is one.
    static std::string Read(uint32_t connection, uint32_t wanted, uint32_t mode, int32_t timeoutMs = 20000) {
        std::string text(wanted, '?');
        const MgErr err = NCReadSync(connection, text.data(), &wanted, timeoutMs, mode);
        return (err ? std::to_string(err) + ":" : "") + text.substr(0, wanted);
    }
};
