// Documents that come from outside while the engine starts or runs: the command line's, and those of a second start
// with "-launch", which hands them to the engine that shows its windows on this display already. For the UI thread.
#pragma once
#include <string>
#include <vector>

#include "mgcore/MgTypes.h"

class PathRef;
struct WEvent;

// The event weOpenDoc; from any thread. Without a context the application's.
MgErr PostOpenDocument(const PathRef& path, uint16_t mode, uint64_t context = 0);
// After such an event was delivered, or when it can't be any more: its path, unless who got it has taken that.
void DropDocument(WEvent* event);

// False when no engine runs there, or it doesn't take them all (in 3 seconds each); those that it has taken are gone
// from the list.
bool HandOverDocuments(std::vector<std::string>* paths);
