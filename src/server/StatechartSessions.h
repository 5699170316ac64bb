// Debug sessions of statecharts that run here while a host watches them: one for each chart, as long as its VI runs.
// Any thread may use them.
#pragma once
#include <string>
#include <vector>

#include "linker/LinkIdentity.h"
#include "mgcore/MgTypes.h"

class QxVariant;

struct StatechartScope {  // a state or a region that has been entered
    uint32_t id, code;
};

enum StatechartOp : uint32_t { kStatechartFire = 99, kStatechartConnect = 100, kStatechartDisconnect = 101 };
// An operation that the host asks for.
void HandleStatechartRTOp(const LinkIdentity& vi, const std::string& instance, uint32_t op);
void ReconnectStatechartSessions(uint64_t context);
void DisconnectAllStatechartSessions();  // charts that wait go on
// Copies the state of a session; open and data may be null. kErrBadArg: there is no such session.
MgErr GetStatechartDebugState(const LinkIdentity& vi, const std::string& instance, std::vector<StatechartScope>* open,
                              QxVariant** data);

// Tells a host of news; kErrNotServed while no host is connected. With all but kData the host reads the state itself.
enum class StatechartNews { kAttached, kSynchronise, kReconnected, kScope, kData };
using StatechartSend = MgErr (*)(const LinkIdentity& vi, const std::string& instance, StatechartNews news, uint32_t id,
                                 uint32_t code, uint32_t* wait);
void SetStatechartSend(StatechartSend send);  // null: there is no connection
