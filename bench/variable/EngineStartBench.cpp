/*
 * Measures how long the engine takes to start, with and without shared variables already running.
 * A Starter forks a server process that has stopped its core services, and talks to it over a
 * socket pair, one byte each way per start. For each request the server forks once more and starts
 * the engine in that child, so the server itself stays without an engine and can be asked again.
 */
#include <signal.h>
#include <sys/socket.h>
#include <sys/time.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>

#include "Bench.h"
#include "appcore/EngineCore.h"
#include "mgcore/ConfigCoreTypes.h"
#include "mgcore/ConfigManager.h"
#include "mgcore/CoreServices.h"
#include "mgcore/MGAppInterface.h"
#include "mgcore/ServiceRegistry.h"
#include "variable/VariableManager.h"

namespace {

// A process in which the engine isn't running, but perhaps the shared variables are. It starts the engine each time in
// a new copy of itself, which finds the variables running or has to start them.
class Starter {
public:
    // If the socket pair can't be made, both members keep -1, so Start reports failure and the
    // destructor does nothing. After the fork each process closes the end that it doesn't use.
    explicit Starter(bool hasVariables) {
        int ends[2];
        if (socketpair(AF_UNIX, SOCK_STREAM, 0, ends)) return;
        m_process = fork();
        if (!m_process) {
            close(ends[0]);
            Serve(hasVariables, ends[1]);
        }
        close(ends[1]);
        m_socket = ends[0];
        // A server that hangs makes recv give up after 10 seconds, and Start then returns false.
        const timeval limit = {10, 0};
        setsockopt(m_socket, SOL_SOCKET, SO_RCVTIMEO, &limit, sizeof limit);
    }
    // The kill ends a server that is still busy, and waitpid keeps it from staying behind as a
    // zombie.
    ~Starter() {
        if (m_process <= 0) return;
        close(m_socket);
        kill(m_process, SIGKILL);
        waitpid(m_process, nullptr, 0);
    }
    Starter(const Starter&) = delete;
    Starter& operator=(const Starter&) = delete;

    // The byte sent is only a request. The byte that comes back is 0 if the engine started, and
    // anything else counts as failure, as does a broken socket.
    bool Start() const {
        char failed = 0;
        return send(m_socket, &failed, 1, MSG_NOSIGNAL) == 1 && recv(m_socket, &failed, 1, 0) == 1 && !failed;
    }

private:
    // Runs in the forked child and never returns into the benchmark. It undoes the services that
    // it inherited, then answers requests until the other end is closed.
    [[noreturn]] static void Serve(bool hasVariables, int socket) {
        GetConfigCoreTypesService()->Release();
        GetConfigManagerService()->Release();
        StopCoreServices();
        MGSetApp(nullptr);
        if (hasVariables) GetVariableService()->Acquire();
        char answer;
        while (recv(socket, &answer, 1, 0) == 1) {
            const pid_t started = fork();
            // _exit skips the exit handlers and static destructors copied from the parent. The
            // exit code is 0 for success and 1 for failure.
            if (!started) _exit(StartEngineCore(0, nullptr, nullptr) != 0);
            // Starts as a failure: if fork returns -1, waitpid finds no child, status stays 1 and
            // the answer says that it failed.
            int status = 1;
            waitpid(started, &status, 0);
            answer = status != 0;
            if (send(socket, &answer, 1, MSG_NOSIGNAL) != 1) break;
        }
        _exit(0);
    }

    pid_t m_process = -1;
    int m_socket = -1;
};

BENCH(EngineStart, "the engine's start with that of shared variables, against the same without it") {
    // The names tell what the start includes: the first server has no variables running, so its
    // engine has to start them too.
    const Starter with(false), without(true);
    if (!with.Start() || !without.Start()) return void(std::puts("EngineStart: the engine doesn't start"));
    bench.Ours([&] {
        if (!with.Start()) std::abort();
    });
    bench.Against("without", [&] {
        if (!without.Start()) std::abort();
    });
}

}  // namespace
