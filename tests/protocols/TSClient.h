// A client of the application that is served: a plain socket, and the messages as a client writes them.
#pragma once
#include <arpa/inet.h>
#include <fcntl.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>
#include <unistd.h>

#include <functional>

#include "../tdcore/Values.h"
#include "context/ContextConfig.h"
#include "network/connect.h"
#include "protocols/TSListener.h"
#include "protocols/TSPacket.h"
#include "server/CalledVIs.h"

struct TSReply {
    bool hasCome = false;  // false: the server has closed the connection
    TSHeader header;
    std::vector<uint8_t> body;
    TCPPacketInflateHelper Reader(uint64_t context = 0) const {
        return {body.data(), body.size(), kTSOwnVersion, context};
    }
};

class TSClient {
public:
    // pump: lets the server's threads work, and answers false when it has waited for too long.
    using Pump = std::function<bool(const std::function<bool()>& condition)>;
    TSClient(uint16_t port, Pump pump) : m_pump(std::move(pump)) {
        sockaddr_in address = {};
        address.sin_family = AF_INET;
        address.sin_port = htons(port);
        address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        m_isConnected = !connect(m_socket, reinterpret_cast<const sockaddr*>(&address), sizeof address);
        const int on = 1;
        setsockopt(m_socket, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
        fcntl(m_socket, F_SETFL, fcntl(m_socket, F_GETFL) | O_NONBLOCK);
    }
    ~TSClient() {  // what the server had for it goes before the test's VIs
        close(m_socket);
        m_pump([] { return !CountTSConnections(); });
    }
    TSClient(const TSClient&) = delete;
    TSClient& operator=(const TSClient&) = delete;

    bool IsConnected() const { return m_isConnected; }
    void Write(const void* bytes, size_t size) {
        const auto* from = static_cast<const uint8_t*>(bytes);
        while (size) {
            ssize_t written = 0;
            const auto write = [&] {
                return (written = send(m_socket, from, size, MSG_NOSIGNAL)) >= 0 || errno != EAGAIN;
            };
            if (!m_pump(write) || written <= 0) return;
            from += written;
            size -= static_cast<size_t>(written);
        }
    }
    void Write(TCPServerPacket& packet) {
        const AutoDSHandle<> bytes = packet.ReleasePacket();
        ASSERT_TRUE(bool(bytes));
        Write(*bytes, static_cast<size_t>(DSGetHandleSize(bytes.Get())));
    }
    TSReply Read() {
        TSReply reply;
        uint8_t header[TSHeader::kSize];
        if (!Read(header, sizeof header)) return reply;
        reply.header = TSHeader::Read(header);
        reply.body.resize(reply.header.size);
        reply.hasCome = Read(reply.body.data(), reply.body.size());
        return reply;
    }
    TSReply Ask(TCPServerPacket& packet) {
        Write(packet);
        return Read();
    }
    TSReply Greet() {
        TCPServerPacket greeting(kTSClientSaysHeaveno, 6, kTSOwnVersion);
        greeting.PutLong(kTSOwnVersion);
        greeting.PutStdString({});
        return Ask(greeting);
    }

private:
    bool Read(uint8_t* to, size_t size) {
        while (size) {
            ssize_t got = 0;
            const auto read = [&] { return (got = recv(m_socket, to, size, 0)) >= 0 || errno != EAGAIN; };
            if (!m_pump(read) || got <= 0) return false;
            to += got;
            size -= static_cast<size_t>(got);
        }
        return true;
    }

    const int m_socket = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    const Pump m_pump;
    bool m_isConnected = false;
};

// A context that is served at a port of its own.
class ServedThreadTest : public CallsThreadTest {
protected:
    ServedThreadTest() {
        EXPECT_EQ(0, GetConnectionManagerService()->Acquire());
        EXPECT_EQ(0, GetTCPServerService()->Acquire());
        Serve({"+127.0.0.1"});
    }
    ~ServedThreadTest() override {
        GetTCPServerService()->Release();
        GetConnectionManagerService()->Release();
        Pump();
    }
    void Serve(std::vector<std::string> access, ContextConfig config = *GetContextConfig(0)) {
        config.tcpPort = 0;
        config.serviceName = "test";
        config.tcpAccess = std::move(access);
        SetContextConfig(*context, std::move(config));
        TSSetServerStatus(*context, false);
        EXPECT_EQ(0, TSSetServerStatus(*context, true));
    }
    const StartTypes types;
    uint16_t Port() const { return GetListenerPort(*context); }
    static bool PumpFor(const std::function<bool()>& condition) { return PumpUntil(condition); }
};
