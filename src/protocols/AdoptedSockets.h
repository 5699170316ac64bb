// Viewers of panels come in through the web server, which hands their connections over. They are objects of its
// library: each goes before the library does.
#pragma once
#include "network/socket.h"

class IWebConnection;

class FPPAdoptedSocket final : public QXSocket {
public:
    explicit FPPAdoptedSocket(IWebConnection* connection);  // which belongs to it
    ~FPPAdoptedSocket() override;
    ssize_t Recv(void* buffer, size_t length) override;
    ssize_t Send(const void* buffer, size_t length) override;
    int LastError() const override { return m_lastError; }

private:
    ssize_t Note(ssize_t result);

    IWebConnection* const m_connection;
    int m_lastError = 0;
};

int32_t FPPHandOverConnection(IWebConnection* connection);  // of a viewer; 0: it is taken. Any thread
void FPReleaseAdoptedConns();                               // closes them all; not on the UI thread
