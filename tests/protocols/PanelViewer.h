// A viewer of panels: a plain socket, and the messages as a viewer writes them.
#pragma once
#include <fcntl.h>
#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include <functional>

#include "network/connect.h"
#include "network/socket.h"
#include "protocols/PanelConnection.h"
#include "protocols/PanelService.h"
#include "server/CalledVIs.h"
#include "server/WebServer.h"
#include "tdcore/QXData.h"

class PanelViewer {
public:
    // pump: lets the engine work, and answers false when it has waited for too long.
    using Pump = std::function<bool(const std::function<bool()>& condition)>;
    explicit PanelViewer(Pump pump, bool isDebugging = false) : m_pump(std::move(pump)), m_isDebugging(isDebugging) {
        int ends[2];
        EXPECT_EQ(0, socketpair(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0, ends));
        m_socket = ends[0];
        uint32_t socket = 0;
        EXPECT_EQ(0, NCAcceptConn(new QXSocket(ends[1]), &socket));
        NCAddr peer = {};
        peer.ip = INADDR_LOOPBACK;
        peer.port = 4711;
        connection = FPServerConnection::Make(GetFPProtocolGlobals(), peer, "viewer", socket, isDebugging);
        connection->ReadOn();
    }
    ~PanelViewer() {
        if (m_socket >= 0) close(m_socket);
        EXPECT_TRUE(m_pump([this] { return IsClosed(); }));
    }
    PanelViewer(const PanelViewer&) = delete;
    PanelViewer& operator=(const PanelViewer&) = delete;

    bool IsClosed() const { return !Connection::Find(connection->Cookie()); }
    void HangUp() { close(std::exchange(m_socket, -1)); }

    void Send(FPMsgInfo message) {
        FPBytes bytes;
        FPAppendMessage(message, m_next++, m_isDebugging, &bytes);
        SendBytes(bytes);
    }
    void Send(uint32_t opCode, uint32_t viKey = 0, std::shared_ptr<const FPMsgContent> content = nullptr,
              uint32_t requestNumber = 0, MgErr error = kErrNone) {
        FPMsgInfo message;
        message.opCode = opCode;
        message.viKey = viKey;
        message.content = std::move(content);
        message.requestNumber = requestNumber;
        message.error = error;
        Send(std::move(message));
    }
    void SendBytes(const FPBytes& bytes) {
        for (size_t done = 0; done < bytes.size();) {
            ssize_t written = 0;
            const auto write = [&] {
                written = send(m_socket, bytes.data() + done, bytes.size() - done, MSG_NOSIGNAL);
                return written >= 0 || errno != EAGAIN;
            };
            if (!m_pump(write) || written <= 0) return;
            done += size_t(written);
        }
    }
    void Greet(uint32_t protocol = 20, uint32_t version = kRunningVersion) {
        const auto greeting = std::make_shared<FPGreeting>();
        greeting->engineVersion = greeting->engineVersionAgain = version;
        greeting->protocolVersion = protocol;
        greeting->user = "ada";
        Send(kFPClientSaysHello, 0, greeting);
    }

    // Its op code is kFPOpCodes when the connection has been closed.
    FPMsgInfo Read() {
        FPMsgInfo message;
        message.opCode = kFPOpCodes;
        uint8_t header[kFPHeaderSize];
        if (!Read(header, sizeof header)) return message;
        AutoDSHandle<> data(DSNewHandle(FPDataSize(header)));
        if (!Read(*data, FPDataSize(header))) return message;
        FPMsgInfo read;
        EXPECT_TRUE(FPReadMessage(header, std::move(data), m_isDebugging, &read)) << FPOpCodeName(FPOpCodeOf(header));
        return read;
    }
    // Acknowledges what comes before it, as viewers do.
    FPMsgInfo ReadUntil(uint32_t opCode) {
        for (;;) {
            FPMsgInfo message = Read();
            if (message.opCode == kFPOpCodes) return message;
            if (message.number % 5 == 0) Send(kFPReceivedMsgSeqNoAck, 0, nullptr, message.number);
            if (message.opCode == opCode) return message;
        }
    }

    Held<FPServerConnection> connection;  // the engine's end

private:
    bool Read(uint8_t* to, size_t size) {
        while (size) {
            ssize_t got = 0;
            const auto read = [&] { return (got = recv(m_socket, to, size, 0)) >= 0 || errno != EAGAIN; };
            if (!m_pump(read) || got <= 0) return false;
            to += got;
            size -= size_t(got);
        }
        return true;
    }

    const Pump m_pump;
    const bool m_isDebugging;
    int m_socket;
    uint32_t m_next = 0;
};

// The engine serves panels, to all.
class PanelsThreadTest : public CallsThreadTest {
protected:
    PanelsThreadTest() {
        EXPECT_EQ(0, GetConnectionManagerService()->Acquire());
        EXPECT_EQ(0, GetFPProtocolService()->Acquire());
        Allow({"c+*"});
    }
    ~PanelsThreadTest() override {
        GetFPProtocolService()->Release();
        GetConnectionManagerService()->Release();
        Pump();
    }
    static void Allow(const std::vector<std::string>& access) {
        WebServerSettings settings = *GetWebServerSettings();
        settings.tcpTexts = access;
        SetWebServerSettings(std::move(settings));
    }
    static bool PumpFor(const std::function<bool()>& condition) { return PumpUntil(condition); }
};
