// A plug-in of the web server that lets viewers of panels in: it listens, answers their request, and hands the socket
// over.
#include <arpa/inet.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>
#include <string>
#include <thread>

#include "server/WebServerModule.h"

namespace {

// Owns one accepted socket. Listen makes it with new, and Release closes the socket and deletes
// the object, so whoever holds the pointer calls Release once and doesn't touch it afterwards.
class Connection final : public IWebConnection {
public:
    Connection(int socket, const sockaddr_in& peer) : m_socket(socket), m_port(ntohs(peer.sin_port)) {
        inet_ntop(AF_INET, &peer.sin_addr, m_address, sizeof m_address);
    }
    void Release() override {
        close(m_socket);
        delete this;
    }
    uint16_t GetPort() override { return m_port; }
    const char* GetPeerAddress() override { return m_address; }
    int32_t GetSocket() override { return m_socket; }
    // The socket itself blocks, so MSG_DONTWAIT makes each call return at once when there is
    // nothing to read.
    ssize_t Read(void* bytes, size_t size) override { return Result(recv(m_socket, bytes, size, MSG_DONTWAIT)); }
    ssize_t Write(const void* bytes, size_t size) override {
        // Without MSG_NOSIGNAL, writing to a peer that has gone would raise SIGPIPE and end the
        // process; so it comes back as -EPIPE.
        return Result(send(m_socket, bytes, size, MSG_DONTWAIT | MSG_NOSIGNAL));
    }

private:
    // Counts pass unchanged, with 0 from recv at the end of the stream. EAGAIN becomes -1, to try
    // again later, and other errors become their negative number, such as -104 for ECONNRESET on
    // Linux.
    static ssize_t Result(ssize_t result) { return result >= 0 ? result : errno == EAGAIN ? -1 : -errno; }
    const int m_socket;
    const uint16_t m_port;
    char m_address[INET_ADDRSTRLEN] = {};
};

const WebServerCallbacks* gEngine;
int gListener = -1;
std::thread gThread;

void Listen() {
    sockaddr_in peer = {};
    for (;;) {
        socklen_t size = sizeof peer;
        const int socket = accept4(gListener, reinterpret_cast<sockaddr*>(&peer), &size, SOCK_CLOEXEC);
        // This is how the thread ends: ClosePanelGate shuts the listener down and accept4 fails.
        if (socket < 0) return;
        std::string request;
        // Reads single bytes so that nothing behind the blank line is taken from the socket; that
        // belongs to whoever adopts the connection.
        for (char one; !request.ends_with("\r\n\r\n") && recv(socket, &one, 1, 0) == 1;) request += one;
        auto* const connection = new Connection(socket, peer);
        const bool isForPanels = request.starts_with("GET /Qarnix.FrontPanelProtocol ");
        const bool isAllowed = isForPanels && gEngine->HostAllowed(connection->GetPeerAddress());
        const char* const answer = isAllowed ? "HTTP/1.0 200 OK\r\n\r\n" : "HTTP/1.0 403 Forbidden\r\n\r\n";
        connection->Write(answer, std::strlen(answer));
        // Zero from AdoptRemotePanelConnection means that the engine owns the connection now.
        // After any other result, or a refusal, it is still ours to release.
        if (!isAllowed || gEngine->AdoptRemotePanelConnection(connection)) connection->Release();
    }
}

}  // namespace

extern "C" int32_t SetQXCallback_panelgate(const WebServerCallbacks* callbacks) {
    if (callbacks->version != 1) return 0;
    gEngine = callbacks;
    // A second call while listening only changes the callbacks; the socket and its thread stay.
    if (gListener >= 0) return 1;
    gListener = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    sockaddr_in address = {};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    // The port is still 0 here, so the system picks a free one, which GetPanelGatePort reads back.
    bind(gListener, reinterpret_cast<const sockaddr*>(&address), sizeof address);
    listen(gListener, 5);
    gThread = std::thread(Listen);
    return 1;
}
extern "C" uint16_t GetPanelGatePort() {
    sockaddr_in address = {};
    socklen_t size = sizeof address;
    getsockname(gListener, reinterpret_cast<sockaddr*>(&address), &size);
    return ntohs(address.sin_port);
}
extern "C" void ClosePanelGate() {
    // The order matters: shutdown wakes the thread in accept4, join waits for it, and only then
    // may the descriptor be closed, since its number could be used again. The -1 lets
    // SetQXCallback_panelgate start anew.
    shutdown(gListener, SHUT_RDWR);
    gThread.join();
    close(gListener);
    gListener = -1;
}
