// A plain socket whose other end is the engine, in the same process: while it waits, the engine works.
#pragma once
#include <arpa/inet.h>
#include <fcntl.h>
#include <linux/filter.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cerrno>
#include <functional>

class PumpedSocket {
public:
    // pump: lets the engine work until the condition holds, and answers false when it has waited for too long.
    using Pump = std::function<bool(const std::function<bool()>& condition)>;
    PumpedSocket(int socket, Pump pump) : m_socket(socket), m_pump(std::move(pump)) {
        fcntl(m_socket, F_SETFL, fcntl(m_socket, F_GETFL) | O_NONBLOCK);
    }
    ~PumpedSocket() { Close(); }
    PumpedSocket(const PumpedSocket&) = delete;
    PumpedSocket& operator=(const PumpedSocket&) = delete;
    static int ConnectTo(uint16_t port) {  // of this machine; -1: nobody listens
        const int made = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0), on = 1;
        sockaddr_in address = {};
        address.sin_family = AF_INET;
        address.sin_port = htons(port);
        address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        setsockopt(made, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
        if (!connect(made, reinterpret_cast<const sockaddr*>(&address), sizeof address)) return made;
        close(made);
        return -1;
    }
    static uint16_t Listen(int socket, uint16_t port = 0) {  // on this machine; answers the port, of which 0 takes any
        sockaddr_in address = {};
        address.sin_family = AF_INET;
        address.sin_port = htons(port);
        address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        socklen_t size = sizeof address;
        EXPECT_EQ(0, bind(socket, reinterpret_cast<const sockaddr*>(&address), size));
        EXPECT_EQ(0, listen(socket, 4));
        EXPECT_EQ(0, getsockname(socket, reinterpret_cast<sockaddr*>(&address), &size));
        return ntohs(address.sin_port);
    }

    bool IsOpen() const { return m_socket >= 0; }
    void PullCable() {  // nothing reaches it any more, and it answers nothing
        sock_filter drop = {BPF_RET | BPF_K, 0, 0, 0};
        const sock_fprog all = {1, &drop};
        EXPECT_EQ(0, setsockopt(m_socket, SOL_SOCKET, SO_ATTACH_FILTER, &all, sizeof all));
    }
    void Close() {
        if (m_socket >= 0) close(std::exchange(m_socket, -1));
    }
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
    bool Read(uint8_t* to, size_t size) {  // false: closed, or too late
        while (size) {
            ssize_t got = 0;
            const auto read = [&] { return (got = recv(m_socket, to, size, 0)) >= 0 || errno != EAGAIN; };
            if (!m_pump(read) || got <= 0) return false;
            to += got;
            size -= static_cast<size_t>(got);
        }
        return true;
    }

private:
    int m_socket;
    const Pump m_pump;
};
