/*
 * Lets connections that the web server accepted serve as sockets of the network layer. A
 * connection may be handed over on any thread; posted work then wraps it, gets a socket number for
 * it from NCAcceptConn and starts an FPServerConnection that reads it. A shared count of living
 * wrappers lets the release function close the adopted connections and wait until their wrappers
 * are gone.
 */
#include "protocols/AdoptedSockets.h"

#include <fcntl.h>

#include <cerrno>
#include <chrono>
#include <condition_variable>
#include <mutex>

#include "execsys/UIThreadCall.h"
#include "mgcore/StringUtils.h"
#include "network/connect.h"
#include "protocols/PanelConnection.h"
#include "protocols/PanelService.h"
#include "server/WebServerModule.h"
#include "windows/PostWork.h"

namespace {

struct Adopted {
    std::mutex mutex;
    std::condition_variable changed;
    uint32_t sockets = 0;
};
Adopted& TheAdopted() {
    // Never deleted, so that a socket destroyed while the process exits still finds the mutex.
    static Adopted& adopted = *new Adopted;
    return adopted;
}

}  // namespace

// The file descriptor is a copy: either side closes its own.
FPPAdoptedSocket::FPPAdoptedSocket(IWebConnection* connection)
    : QXSocket(fcntl(connection->GetSocket(), F_DUPFD_CLOEXEC, 3)), m_connection(connection) {
    Adopted& all = TheAdopted();
    const std::lock_guard lock(all.mutex);
    all.sockets++;
}
FPPAdoptedSocket::~FPPAdoptedSocket() {
    // Released before the count goes down: whoever sees 0 knows that each of these connections has
    // been let go.
    m_connection->Release();
    Adopted& all = TheAdopted();
    const std::lock_guard lock(all.mutex);
    all.sockets--;
    all.changed.notify_all();
}
ssize_t FPPAdoptedSocket::Note(ssize_t result) {
    // A result of -1 becomes EAGAIN, and other negative results are negated error numbers: -104
    // gives the error 104 and the answer -1.
    m_lastError = result >= 0 ? 0 : result == -1 ? EAGAIN : static_cast<int>(-result);
    return result < 0 ? -1 : result;
}
ssize_t FPPAdoptedSocket::Recv(void* buffer, size_t length) {
    return Note(m_connection->Read(buffer, length));
}
ssize_t FPPAdoptedSocket::Send(const void* buffer, size_t length) {
    return Note(m_connection->Write(buffer, length));
}

static void FPPTakeOverConnection(IWebConnection* connection) {
    if (GetFPProtocolGlobals().isShuttingDown) return connection->Release();
    const char* const address = connection->GetPeerAddress();
    NCAddr peer = {};
    peer.port = connection->GetPort();
    uint8_t name[256] = {};
    StdStringToPStr(address ? address : "", name);
    if (NCStrToIPs(name, &peer.ip)) name[0] = 0;
    uint32_t socket = 0;
    if (NCAcceptConn(new FPPAdoptedSocket(connection), &socket)) return;
    const Held<FPServerConnection> made =
        FPServerConnection::Make(GetFPProtocolGlobals(), peer, PStrToStdString(name), socket);
    if (!made) return;
    // Set before reading starts, because FPReleaseAdoptedConns picks its connections by this mark.
    made->isAdopted = true;
    made->ReadOn();
}
int32_t FPPHandOverConnection(IWebConnection* connection) {
    if (!connection) return kErrBadArg;
    return PostWork([connection] { FPPTakeOverConnection(connection); });
}

void FPReleaseAdoptedConns() {
    CallOnUIThread([]() -> MgErr {
        for (const Held<FPServerConnection>& one : AllFPServerConnections())
            if (one->isAdopted) one->CloseNow(kErrConnectionClosed);
        return kErrNone;
    });
    // A socket that is just being read or written closes a moment later.
    Adopted& all = TheAdopted();
    std::unique_lock lock(all.mutex);
    // The count is tested before the first wait, so without sockets this returns at once; after
    // five seconds it returns in either case.
    all.changed.wait_for(lock, std::chrono::seconds(5), [&all] { return !all.sockets; });
}
