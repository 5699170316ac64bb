// The connections of the engine; what programs may call stands in the public header.
#pragma once
#include <string>

#include "mgcore/MgTypes.h"
#include "qxrt/Network.h"

class QXSocket;

// A connected socket becomes a connection, which owns it from then on, also when this fails.
bool NCIsConnection(uint32_t connection);  // or a listener, that is open
MgErr NCAcceptConn(QXSocket* socket, uint32_t* connection);
MgErr StrToNCAddrWithPort(ConstPStr text, uint16_t port, NCAddr* address);
std::string NCOwnName();  // of this machine

// As NCIPToStr2, without waiting for the resolver: a thread does. The callback may be called at once. What cannot be
// looked up now is a dotted quad.
using NCTextCallback = void (*)(ConstPStr text, uint64_t refcon);
void NCIPToStrLater(uint32_t ip, bool numericOnly, NCTextCallback callback, uint64_t refcon);
// For everything else that waits for the resolver, on a thread of its own. False: there are too many already. The
// connection manager's end waits for it.
bool NCLookUpLater(void (*run)(void* argument), void* argument);
// As StrToNCAddrWithPort, but 56 when the resolver takes longer. timeoutMs becomes what is left of it; -1: for ever.
MgErr StrToNCAddrInTime(ConstPStr text, uint16_t port, int32_t* timeoutMs, NCAddr* address);

// A machine that has lost its power, or its cable, says nothing, and the system goes on waiting for a quarter of an
// hour, or for ever. From NCWatchPeer on it asks those that are silent. One that is there answers within two minutes,
// whatever its programs do.
void NCWatchPeer(uint32_t connection);
uint32_t NCPeerSilenceMs(uint32_t connection);  // since it was heard last; 0 for what is no TCP connection

MgErr SockToMgErr(int systemError);  // errno to the codes of connections
int MgToSockErr(MgErr err);

class IServiceObject;
IServiceObject* GetConnectionManagerService();  // started by the thread on which callbacks of the second kind run
