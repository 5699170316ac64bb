// Documents that come from outside while the engine starts or runs: the command line's, and those of a second start
// with "-launch", which hands them to the engine that shows its windows on this display already. For the UI thread.
#pragma once
#include <string>
#include <vector>

#include "mgcore/MgTypes.h"

class PathRef;

MgErr PostOpenDocument(const PathRef& path, uint16_t mode);  // the event weOpenDoc; from any thread

// False when no engine runs there, or it doesn't take them all (in 3 seconds each); those that it has taken are gone
// from the list.
bool HandOverDocuments(std::vector<std::string>* paths);
