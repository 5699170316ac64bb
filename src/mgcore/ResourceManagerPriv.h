// The numbers of open resource files, chains and readers.
#pragma once
#include "mgcore/CookieManager.h"
#include "mgcore/QuietLock.h"

class ResChain;

struct ResClassStorage {
    // The file of a reader counts as a chain, unless the reader also writes.
    enum Kind : int32_t { kChain = 0, kFile = 1 };
    Kind kind;
    ResChain* object;
};
extern CookieJar<ResClassStorage> gResFileMap;  // a file may have several numbers

// Held while a resource is found and its handle or bytes are taken, and while it is released, detached or removed, so
// that several threads can use the same file. Lock it before the mutexes of files.
extern ThMutex gResourceUseMutex;
