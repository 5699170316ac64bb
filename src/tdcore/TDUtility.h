// Settings of the type core, reports of bad values, and the hashes of short texts.
#pragma once
#include "tdcore/TDImpPtr.h"

class DbgFmtToDebugStream;

struct TDSwitches {  // read at start-up, before other threads use types
    uint32_t defaultMaxAlignment = 8;  // of layouts for this process
    bool flatTypeCacheEnabled = false;
    bool arrayDimCheckEnabled = false;
    bool recursiveTypesEnabled = false;
    bool variantCompareEnabled = false;
};
extern TDSwitches gTDSwitches;

// Writes what is wrong with a value into the log, and which part of it. Answers the error; 0 says nothing.
uint32_t LogDataProblem(const TDImp& type, uint32_t error, const void* data,
                        const DbgFmtToDebugStream* offset = nullptr);
constexpr uint32_t kBadBlock = 0x400;  // a problem: what the value refers to is no such thing

uint32_t CStrHash(const char* text);  // 0 for null
uint32_t HashPStr(ConstPStr text);    // the same over a short string, up to a zero byte
