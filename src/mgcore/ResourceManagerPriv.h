// The numbers of open resource files, chains and readers.
#pragma once
#include "mgcore/CookieManager.h"

class ResChain;

struct ResClassStorage {
    enum Kind : int32_t { kChain = 0, kFile = 1 };  // a reader's file counts as a chain, unless the reader also writes
    Kind kind;
    ResChain* object;
};
extern CookieJar<ResClassStorage> gResFileMap;  // one file may have several numbers
