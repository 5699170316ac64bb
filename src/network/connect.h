// The connections of the engine. The functions for programs are declared in the public header.
#pragma once
#include <string>

#include "mgcore/MgTypes.h"
#include "qxrt/Network.h"

class QXSocket;

// Makes a connection of a connected socket, and owns the socket from then on, even when it fails.
bool NCIsConnection(uint32_t connection);  // true for open connections and listeners
MgErr NCAcceptConn(QXSocket* socket, uint32_t* connection);
MgErr StrToNCAddrWithPort(ConstPStr text, uint16_t port, NCAddr* address);
std::string NCOwnName();  // the name of this machine

// Does the same as NCIPToStr2 without waiting for the resolver, which a thread does. The callback may be called at
// once. An address that can't be looked up now, or within mostMs (-1: no limit), is given as a dotted quad.
using NCTextCallback = void (*)(ConstPStr text, uint64_t refcon);
void NCIPToStrLater(uint32_t ip, bool numericOnly, NCTextCallback callback, uint64_t refcon, int32_t mostMs = -1);
// Runs something that waits for the resolver on another thread. False: there are too many. The end of the connection
// manager waits for them. peer: the address of the machine that needs it, which never gets all threads: what it needs
// beyond its share waits.
bool NCLookUpLater(void (*run)(void* argument), void* argument, uint32_t peer = 0);
bool NCLookUpForProgram(void (*run)(void* argument), void* argument);  // the same, where a program names the machine
// As StrToNCAddrWithPort, but 56 when the resolver takes too long. timeoutMs becomes the time that is left; -1: no
// limit.
MgErr StrToNCAddrInTime(ConstPStr text, uint16_t port, int32_t* timeoutMs, NCAddr* address);

// Makes a listener also where one has just ended: the system keeps its port for a minute.
MgErr NCCreateListenerAgain(const NCAddr* local, uint32_t* listener, int32_t onMonitorThread, uint16_t* portOut);

// Watches for peers that have lost their power or their cable. Such a peer says nothing, and the system would wait for
// a quarter of an hour, or for ever. From now on the system asks a silent peer whether it is still there; a running
// machine answers within two minutes, whatever its programs do.
void NCWatchPeer(uint32_t connection);
uint32_t NCPeerSilenceMs(uint32_t connection);  // since the peer's last sign of life; 0 when this is no TCP connection

MgErr SockToMgErr(int systemError);  // translates errno to the codes of connections
int MgToSockErr(MgErr err);

class IServiceObject;
// Start it on the thread on which callbacks of the second kind are to run.
IServiceObject* GetConnectionManagerService();
