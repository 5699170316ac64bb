// Between the engine and a peer that it connects to, who answers something else than he means.
#pragma once
#include <poll.h>

#include <thread>

#include "protocols/PumpedSocket.h"

class Relay {
public:
    // What the peer sends on one of the lines, which are numbered as they come. True: no more of it will make sense, so
    // all lines end once nothing has come for a moment.
    using Change = std::function<bool(size_t line, std::string* bytes)>;
    Relay(uint16_t peer, Change change, uint16_t itsPort = 0) : m_peer(peer), m_change(std::move(change)) {
        const int on = 1;
        setsockopt(m_listener, SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
        port = PumpedSocket::Listen(m_listener, itsPort);
        m_thread = std::thread([this] {
            while (RelayOnce()) {}
            HangUp();
        });
    }
    ~Relay() {
        shutdown(m_listener, SHUT_RDWR);
        m_thread.join();
        close(m_listener);
    }
    uint16_t port;

private:
    bool RelayOnce() {
        std::vector<pollfd> all = {{m_listener, POLLIN, 0}};
        for (const int end : m_ends) all.push_back({end, POLLIN, 0});  // a negative one is left out
        if (!poll(all.data(), all.size(), m_endsSoon ? 20 : -1)) HangUp();
        if (all[0].revents) {
            const int client = accept(m_listener, nullptr, nullptr);
            if (client < 0) return false;
            m_ends.insert(m_ends.end(), {client, PumpedSocket::ConnectTo(m_peer)});
            return true;
        }
        for (size_t i = 0; i < m_ends.size(); i++) {
            if (!all[i + 1].revents) continue;
            char buffer[4096];
            const ssize_t size = recv(m_ends[i], buffer, sizeof buffer, 0);
            std::string bytes(buffer, size > 0 ? size_t(size) : 0);
            if (i % 2 && size > 0) m_endsSoon |= m_change(i / 2, &bytes);
            if (size > 0 && send(m_ends[i ^ 1], bytes.data(), bytes.size(), MSG_NOSIGNAL) >= 0) continue;
            for (const size_t end : {i, i ^ 1}) close(std::exchange(m_ends[end], -1));
        }
        return true;
    }
    void HangUp() {
        for (int& end : m_ends)
            if (end >= 0) close(std::exchange(end, -1));
        m_endsSoon = false;
    }

    const uint16_t m_peer;
    const Change m_change;
    const int m_listener = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    std::vector<int> m_ends;  // the client's and the peer's of each line
    bool m_endsSoon = false;
    std::thread m_thread;
};
