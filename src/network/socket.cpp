/*
 * Owns one socket descriptor and wraps the system calls on it. Ownership leaves through
 * TakeDescriptor, which puts -1 in its place, so the destructor closes only what this object still
 * holds. Failed calls leave their reason in errno for LastError, while the option setters answer
 * it directly.
 */
#include "network/socket.h"

#include <fcntl.h>
#include <netinet/in.h>
#include <unistd.h>

#include <cerrno>
#include <new>
#include <utility>

// Close-on-exec: programs that the engine starts must not keep its connections open.
QXSocket::QXSocket(int domain, int type, int protocol) : m_descriptor(socket(domain, type | SOCK_CLOEXEC, protocol)) {}

QXSocket::~QXSocket() {
    if (m_descriptor >= 0) close(m_descriptor);
}
void QXSocket::Write(DebugStream& stream) const {
    stream << "0x" << DbgFmtHex("%08x", m_descriptor);
}
int QXSocket::Close() {
    // The member becomes -1 before close runs, so the destructor can't close the same number again
    // after the system has given it to another socket.
    return close(std::exchange(m_descriptor, -1));
}
int QXSocket::Connect(const sockaddr* address, socklen_t length) {
    return connect(m_descriptor, address, length);
}
ssize_t QXSocket::Recv(void* buffer, size_t length) {
    return recv(m_descriptor, buffer, length, 0);
}
ssize_t QXSocket::Send(const void* buffer, size_t length) {
    // A write to a peer that has gone must not end the process.
    return send(m_descriptor, buffer, length, MSG_NOSIGNAL);
}
int QXSocket::SetNonBlocking(bool on) {
    const int flags = fcntl(m_descriptor, F_GETFL);
    if (flags < 0) return errno;
    return fcntl(m_descriptor, F_SETFL, on ? flags | O_NONBLOCK : flags & ~O_NONBLOCK) < 0 ? errno : 0;
}
int QXSocket::LastError() const {
    return errno;
}
int QXSocket::TakeDescriptor() {
    return std::exchange(m_descriptor, -1);
}

QXSocket* QXSocket::Accept(sockaddr* address, socklen_t* length) {
    const int accepted = accept4(m_descriptor, address, length, SOCK_CLOEXEC);
    // Kept because the allocation and the close below may change errno, from which the caller
    // learns why accepting failed.
    const int systemError = errno;
    QXSocket* const made = new (std::nothrow) QXSocket(accepted);
    if (!made && accepted >= 0) close(accepted);
    errno = systemError;
    return made;
}

int QXSocket::JoinMulticast(uint32_t group, uint32_t interface, uint32_t mode) {
    const in_addr via = {htonl(interface)};
    // Mode 3 does both steps in this order; a failed join returns before the sending interface is
    // set.
    if (mode & 1 && SetOption(IPPROTO_IP, IP_ADD_MEMBERSHIP, ip_mreq{{htonl(group)}, via})) return errno;
    return mode & 2 && SetOption(IPPROTO_IP, IP_MULTICAST_IF, via) ? errno : 0;
}
int QXSocket::SetMulticastTTL(uint8_t ttl) {
    return SetOption(IPPROTO_IP, IP_MULTICAST_TTL, ttl) ? errno : 0;
}
