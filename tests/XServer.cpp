#include "XServer.h"

#include <signal.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdlib>
#include <string>

XServer::XServer(const char* onlyScreen) {
    for (int attempt = 0; attempt < 5 && number.empty(); attempt++) Start(onlyScreen);  // two may want the same number
}
void XServer::Start(const char* onlyScreen) {
    Stop();
    int ends[2];
    if (pipe(ends)) return;
    const std::string writeEnd = std::to_string(ends[1]);
    const char* const wanted = getenv("XSERVER_SCREEN");  // the benchmarks have larger panels than the tests
    const std::string size = wanted ? wanted : "320x240", of24 = size + "x24", of16 = size + "x16", of8 = size + "x8";
    m_owner = getpid();
    m_process = fork();
    if (!m_process) {
        prctl(PR_SET_PDEATHSIG, SIGTERM);  // should the tests crash
        close(ends[0]);
        const char* const atEnd = getenv("XSERVER_RESETS") ? "-reset" : "-noreset";  // when its last client has gone
        execlp("Xvfb", "Xvfb", "-displayfd", writeEnd.c_str(), "-nolisten", "tcp", atEnd, "-screen", "0",
               onlyScreen ? onlyScreen : of24.c_str(), onlyScreen ? nullptr : "-screen", "1", of16.c_str(), "-screen",
               "2", of8.c_str(), static_cast<char*>(nullptr));
        _exit(127);
    }
    close(ends[1]);
    // It writes the number when it is ready.
    for (char c; TEMP_FAILURE_RETRY(read(ends[0], &c, 1)) == 1 && c != '\n';) number += c;
    close(ends[0]);
}
void XServer::Stop() {
    if (m_process <= 0 || getpid() != m_owner) return;  // a test's child ends too
    kill(m_process, SIGTERM);
    waitpid(m_process, nullptr, 0);
    m_process = -1;
}

bool StartXServer(int screen) {
    static XServer server;
    if (server.number.empty()) return false;
    setenv("DISPLAY", (":" + server.number + "." + std::to_string(screen)).c_str(), 1);
    return true;
}
