// A viewer of panels: a plain socket, and the messages as a viewer writes them.
#pragma once
#include "network/connect.h"
#include "network/socket.h"
#include "protocols/PanelConnection.h"
#include "protocols/PanelService.h"
#include "protocols/PumpedSocket.h"
#include "server/CalledVIs.h"
#include "server/WebServer.h"
#include "tdcore/QXData.h"

// Both ends live in one test: m_socket is the viewer's, connection the engine's. While the viewer
// waits for bytes, the pump lets the engine work, so a test can send and read in turn without a
// second thread.
class PanelViewer {
public:
    explicit PanelViewer(PumpedSocket::Pump pump, bool isDebugging = false)
        : PanelViewer(NewPair(), pump, isDebugging) {
        // The private constructor has run by now, so m_engineEnd is set and can be handed to the
        // engine as an accepted connection. The peer's address is made up.
        uint32_t socket = 0;
        EXPECT_EQ(0, NCAcceptConn(new QXSocket(m_engineEnd), &socket));
        NCAddr peer = {};
        peer.ip = INADDR_LOOPBACK;
        peer.port = 4711;
        connection = FPServerConnection::Make(GetFPProtocolGlobals(), peer, "viewer", socket, isDebugging);
        connection->ReadOn();
    }
    // A debugger, at the port where the engine waits for one.
    PanelViewer(uint16_t port, PumpedSocket::Pump pump) : PanelViewer({PumpedSocket::ConnectTo(port), -1}, pump, true) {
        // The engine accepts this connection by itself, so the test pumps until one appears and
        // takes the last of the list. An older connection that is still open would end the wait
        // too early.
        EXPECT_TRUE(m_pump([this] {
            const std::vector<Held<FPServerConnection>> all = AllFPServerConnections();
            if (!all.empty()) connection = all.back();
            return !all.empty();
        }));
    }
    // Waits until the engine has dropped its end as well, so that no connection is carried into
    // the next test.
    ~PanelViewer() {
        HangUp();
        EXPECT_TRUE(m_pump([this] { return IsClosed(); }));
    }

    // connection is held here and so stays valid after closing; whether it is closed shows in its
    // cookie no longer being found.
    bool IsClosed() const { return !connection || !Connection::Find(connection->Cookie()); }
    void HangUp() { m_socket.Close(); }

    // Numbers the messages from 0 in the order they are sent. The other Send ends here too, while
    // SendBytes leaves the count alone.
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
    void SendBytes(const FPBytes& bytes) { m_socket.Write(bytes.data(), bytes.size()); }
    void Greet(uint32_t protocol = 20, uint32_t version = kRunningVersion) {
        const auto greeting = std::make_shared<FPGreeting>();
        greeting->engineVersion = greeting->engineVersionAgain = version;
        greeting->protocolVersion = protocol;
        greeting->user = "ada";
        Send(kFPClientSaysHello, 0, greeting);
    }

    // Its op code is kFPOpCodes when the connection has been closed.
    FPMsgInfo Read() {
        // Set beforehand, so that both early returns report a closed connection, even one that
        // ends between header and data.
        FPMsgInfo message;
        message.opCode = kFPOpCodes;
        uint8_t header[kFPHeaderSize];
        if (!m_socket.Read(header, sizeof header)) return message;
        AutoDSHandle<> data(DSNewHandle(FPDataSize(header)));
        if (!m_socket.Read(*data, FPDataSize(header))) return message;
        FPMsgInfo read;
        EXPECT_TRUE(FPReadMessage(header, std::move(data), m_isDebugging, &read)) << FPOpCodeName(FPOpCodeOf(header));
        return read;
    }
    // Acknowledges what comes before it, as viewers do.
    FPMsgInfo ReadUntil(uint32_t opCode) {
        for (;;) {
            FPMsgInfo message = Read();
            if (message.opCode == kFPOpCodes) return message;
            // Each message whose number divides by five is acknowledged, before the return, so the
            // one looked for is not left out. Messages of other kinds are dropped.
            if (message.number % 5 == 0) Send(kFPReceivedMsgSeqNoAck, 0, nullptr, message.number);
            if (message.opCode == opCode) return message;
        }
    }

    Held<FPServerConnection> connection;  // the engine's end

private:
    struct Ends {
        int ours, engines;
    };
    static Ends NewPair() {
        const int listener = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
        // The system completes the connection while it waits in the listener's queue, so one
        // thread can connect first and accept afterwards. The accepted end stays open when the
        // listener closes.
        const int ours = PumpedSocket::ConnectTo(PumpedSocket::Listen(listener));
        const int engines = accept4(listener, nullptr, nullptr, SOCK_NONBLOCK | SOCK_CLOEXEC);
        close(listener);
        return {ours, engines};
    }
    PanelViewer(Ends ends, const PumpedSocket::Pump& pump, bool isDebugging)
        : m_pump(pump), m_isDebugging(isDebugging), m_engineEnd(ends.engines), m_socket(ends.ours, pump) {}

    const PumpedSocket::Pump m_pump;
    const bool m_isDebugging;
    // -1 for a debugger, whose other end the engine accepts itself.
    const int m_engineEnd;
    PumpedSocket m_socket;
    uint32_t m_next = 0;
};

// The engine serves panels, to all.
class PanelsThreadTest : public CallsThreadTest {
protected:
    PanelsThreadTest() {
        // The protocol service is taken after the connection manager and given back before it.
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
        // Starts from a copy of the current settings, so that just the access list changes.
        WebServerSettings settings = *GetWebServerSettings();
        settings.tcpTexts = access;
        SetWebServerSettings(std::move(settings));
    }
    static bool PumpFor(const std::function<bool()>& condition) { return PumpUntil(condition); }
};
