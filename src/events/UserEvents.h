// The refnums of user events, and the events of notifiers; programs use the functions of the public header.
#pragma once
#include <string>

#include "mgcore/MgTypes.h"

MgErr CreateUserEventJar();
void DestroyUserEvents();

// Tells traces what a program does with its user events; a null program ends, and isn't traced. kind: a KWT::TraceKind.
struct DSHeader;
void TraceUserEvent(DSHeader* program, uint32_t kind, uint32_t refnum, uint32_t nodeId);

class IServiceObject;
IServiceObject* GetEventService();

// Posts a text. kErrBadArg when the event has data of another type.
MgErr PostTextToUserEvent(uint32_t refnum, const std::string& text);

// Raises an event for programs that have registered for a notifier.
class TDImpPtr;
MgErr RaiseNotifierEvent(uint32_t refnum, const TDImpPtr& type, const void* notification);
