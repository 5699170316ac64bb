// Connections of viewers that come in through the web server, which hands them over. They are objects of the server's
// library, so all of them are closed before that library is unloaded.
#pragma once
#include "network/socket.h"

class IWebConnection;

class FPPAdoptedSocket final : public QXSocket {
public:
    explicit FPPAdoptedSocket(IWebConnection* connection);  // takes over the connection
    ~FPPAdoptedSocket() override;
    ssize_t Recv(void* buffer, size_t length) override;
    ssize_t Send(const void* buffer, size_t length) override;
    int LastError() const override { return m_lastError; }

private:
    ssize_t Note(ssize_t result);

    IWebConnection* const m_connection;
    int m_lastError = 0;
};

// Takes over a viewer's connection; 0 on success. Any thread.
int32_t FPPHandOverConnection(IWebConnection* connection);
void FPReleaseAdoptedConns();  // closes all adopted connections; not on the UI thread
