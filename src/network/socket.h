// A socket that never blocks its caller. The virtual functions answer -1 for a failure; then LastError gives a number
// of errno, also for the errors of secured connections. Use it under the connection mutex.
#pragma once
#include <sys/socket.h>
#include <sys/types.h>

#include "mgcore/DebugStream.h"

class QXSocket : public DbgFmtToDebugStream {
public:
    explicit QXSocket(int descriptor) : m_descriptor(descriptor) {}
    QXSocket(int domain, int type, int protocol);
    explicit QXSocket(QXSocket& other) : m_descriptor(other.TakeDescriptor()) {}
    void Write(DebugStream& stream) const override;  // writes the descriptor
    virtual ~QXSocket();
    QXSocket& operator=(const QXSocket&) = delete;

    virtual int Close();
    virtual int Connect(const sockaddr* address, socklen_t length);
    virtual MgErr Handshake(MgErr result) { return result; }  // the next step after connecting; result: of that
    virtual ssize_t Recv(void* buffer, size_t length);
    virtual ssize_t Send(const void* buffer, size_t length);
    virtual int SetNonBlocking(bool on);  // 0 or errno
    virtual int LastError() const;
    virtual bool WaitsForReadable() const { return false; }  // the handshake waits for data from the peer
    virtual bool WaitsForWritable() const { return true; }
    virtual bool IsSecure() const { return false; }

    bool IsValid() const { return m_descriptor >= 0; }
    int Descriptor() const { return m_descriptor; }
    int TakeDescriptor();
    // Answers the next connection of a listener: null when memory runs out, and an invalid socket when none is pending.
    QXSocket* Accept(sockaddr* address, socklen_t* length);
    template <class T>
    int SetOption(int level, int option, const T& value) {
        return setsockopt(m_descriptor, level, option, &value, sizeof value);
    }
    // Answers 0 or errno. Addresses are in host order. mode: 1 receives from the group, 2 sends through the interface.
    int JoinMulticast(uint32_t group, uint32_t interface, uint32_t mode);
    int SetMulticastTTL(uint8_t ttl);

protected:
    int m_descriptor;
};
