// A service locator of a test's own: it takes one request after the other and gives each the next answer.
#pragma once
#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include <mutex>
#include <string>
#include <thread>
#include <vector>

#include "network/ServiceLocatorRequest.h"

class LocatorForTests {
public:
    explicit LocatorForTests(std::vector<std::string> answers)
        : m_listener(socket(AF_INET, SOCK_STREAM, 0)), m_answers(std::move(answers)) {
        sockaddr_in address = {};
        address.sin_family = AF_INET;
        address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        socklen_t size = sizeof address;
        bind(m_listener, reinterpret_cast<sockaddr*>(&address), size);
        listen(m_listener, 10);
        getsockname(m_listener, reinterpret_cast<sockaddr*>(&address), &size);
        SetServiceLocatorPort(ntohs(address.sin_port));
        m_thread = std::thread([this] { Serve(); });
    }
    ~LocatorForTests() {
        shutdown(m_listener, SHUT_RDWR);
        m_thread.join();
        close(m_listener);
        SetServiceLocatorPort(1);  // nobody listens there
    }
    std::vector<std::string> Requests() {
        const std::lock_guard lock(m_mutex);
        return m_requests;
    }

private:
    void Serve() {
        for (const std::string& answer : m_answers) {
            const int connection = accept(m_listener, nullptr, nullptr);
            if (connection < 0) return;
            std::string request;
            char byte;
            while (!request.ends_with("\r\n\r\n") && recv(connection, &byte, 1, 0) == 1) request += byte;
            {
                const std::lock_guard lock(m_mutex);
                m_requests.push_back(request.substr(0, request.find(" HTTP/1.0\r\n")));
            }
            send(connection, answer.data(), answer.size(), MSG_NOSIGNAL);
            close(connection);
        }
    }

    const int m_listener;
    const std::vector<std::string> m_answers;
    std::mutex m_mutex;
    std::vector<std::string> m_requests;
    std::thread m_thread;
};
