// The numbers of open resource files, chains and readers.
#pragma once
#include "mgcore/CookieManager.h"
#include "mgcore/QuietLock.h"

class ResChain;

struct ResClassStorage {
    enum Kind : int32_t { kChain = 0, kFile = 1 };  // a reader's file counts as a chain, unless the reader also writes
    Kind kind;
    ResChain* object;
};
extern CookieJar<ResClassStorage> gResFileMap;  // one file may have several numbers

// Held from finding a resource until its handle or bytes are taken, and while one is released, detached or removed, so
// that threads may use the same file. Comes before all mutexes of files.
extern ThMutex gResourceUseMutex;
