// A name server that says nothing.
#pragma once
#include <netinet/in.h>
#include <sched.h>
#include <sys/mount.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cstdlib>
#include <string>

#include "TempFolder.h"

// For the calling thread, and those that it starts. Only root can do that: -1.
inline int BeSilentNameServer(const TempFolder& folder, const char* options) {
    const std::string settings = folder / "resolv.conf";
    folder.Write("resolv.conf", std::string("nameserver 127.0.0.1\noptions ") + options + "\n");
    const int server = unshare(CLONE_NEWNET | CLONE_NEWNS) ? -1 : socket(AF_INET, SOCK_DGRAM, 0);
    const sockaddr_in address = {AF_INET, htons(53), {htonl(INADDR_LOOPBACK)}, {}};
    const bool isSilent = server >= 0 && !system("ip link set lo up") && !mount("", "/", "", MS_REC | MS_PRIVATE, "") &&
                          !bind(server, reinterpret_cast<const sockaddr*>(&address), sizeof address) &&
                          !mount(settings.c_str(), "/etc/resolv.conf", "", MS_BIND, "");
    if (isSilent) return server;
    close(server);
    return -1;
}
