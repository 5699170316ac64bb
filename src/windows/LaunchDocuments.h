// Documents to open that come from the command line, or from another process: a second start with "-launch" hands its
// documents to the engine that already shows its windows on this display. For the UI thread.
#pragma once
#include <string>
#include <vector>

#include "mgcore/MgTypes.h"

class PathRef;
struct WEvent;

// Posts the event weOpenDoc; for any thread. context 0: the application's.
MgErr PostOpenDocument(const PathRef& path, uint16_t mode, uint64_t context = 0);
// Frees the path in such an event, unless its receiver has taken it. Call it after the event, or when it can't be
// delivered.
void DropDocument(WEvent* event);

// Hands documents to the running engine, and removes them from the list. False when no engine is running, or when it
// doesn't take one of them within 3 seconds.
bool HandOverDocuments(std::vector<std::string>* paths);

// The engine will end: those that are started from now on open their documents themselves.
void WithdrawEngine();
