// Settings of the type core, reports of bad values, and the hashes of short texts.
#pragma once
#include "tdcore/TDImpPtr.h"

class DbgFmtToDebugStream;

struct TDSwitches {  // set at start-up, before other threads use types
    uint32_t defaultMaxAlignment = 8;  // for layouts of this process
    bool flatTypeCacheEnabled = false;
    bool arrayDimCheckEnabled = false;
    bool recursiveTypesEnabled = false;
    bool variantCompareEnabled = false;
};
extern TDSwitches gTDSwitches;

// Logs a problem with a value, and the part of the value that has it. Answers the error; does nothing for 0.
uint32_t LogDataProblem(const TDImp& type, uint32_t error, const void* data,
                        const DbgFmtToDebugStream* offset = nullptr);
constexpr uint32_t kBadBlock = 0x400;  // a problem: the value refers to something else than a block

uint32_t CStrHash(const char* text);  // 0 for null
uint32_t HashPStr(ConstPStr text);    // the same for a short string, up to a zero byte
