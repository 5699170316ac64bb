// The refnums of user events, and the events of notifiers; programs use the functions of the public header.
#pragma once
#include <string>

#include "mgcore/MgTypes.h"

MgErr CreateUserEventJar();
void DestroyUserEvents();

// Tells traces what a program does with its events; null: it ends. kind: of KWT::TraceKind.
struct DSHeader;
void TraceUserEvent(DSHeader* program, uint32_t kind, uint32_t refnum, uint32_t nodeId);

class IServiceObject;
IServiceObject* GetEventService();

// 1 for an event that carries something else.
MgErr PostTextToUserEvent(uint32_t refnum, const std::string& text);

// For programs that have registered for what is sent through a notifier.
class TDImpPtr;
MgErr RaiseNotifierEvent(uint32_t refnum, const TDImpPtr& type, const void* notification);
