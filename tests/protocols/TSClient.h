// A client of the application that is served: a plain socket, and the messages as a client writes them.
#pragma once
#include "../tdcore/Values.h"
#include "context/ContextConfig.h"
#include "network/connect.h"
#include "protocols/PumpedSocket.h"
#include "protocols/TSListener.h"
#include "protocols/TSPacket.h"
#include "server/CalledVIs.h"

struct TSReply {
    bool hasCome = false;  // false: the server has closed the connection
    TSHeader header{kErrConnectionClosed};
    std::vector<uint8_t> body;
    TCPPacketInflateHelper Reader(uint64_t context = 0) const {
        return {body.data(), body.size(), kTSOwnVersion, context};
    }
};

class TSClient {
public:
    TSClient(uint16_t port, const PumpedSocket::Pump& pump)
        : m_pump(pump), m_socket(PumpedSocket::ConnectTo(port), pump) {}
    ~TSClient() {  // what the server had for it goes before the test's VIs
        m_socket.Close();
        m_pump([] { return !CountTSConnections(); });
    }

    bool IsConnected() const { return m_socket.IsOpen(); }
    void Write(const void* bytes, size_t size) { m_socket.Write(bytes, size); }
    void Write(TCPServerPacket& packet) {
        const AutoDSHandle<> bytes = packet.ReleasePacket();
        ASSERT_TRUE(bool(bytes));
        Write(*bytes, static_cast<size_t>(DSGetHandleSize(bytes.Get())));
    }
    TSReply Read() {
        TSReply reply;
        uint8_t header[TSHeader::kSize];
        if (!m_socket.Read(header, sizeof header)) return reply;
        reply.header = TSHeader::Read(header);
        reply.body.resize(reply.header.size);
        reply.hasCome = m_socket.Read(reply.body.data(), reply.body.size());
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
    const PumpedSocket::Pump m_pump;
    PumpedSocket m_socket;
};

// A context that is served at a port of its own.
class ServedThreadTest : public CallsThreadTest {
protected:
    ServedThreadTest() {
        EXPECT_EQ(0, GetConnectionManagerService()->Acquire());
        EXPECT_EQ(0, GetTCPServerService()->Acquire());
        EXPECT_TRUE(PumpFor(TakesTSClients));  // from the first turn of the main loop on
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
