// The hooks and switches through which the type core reaches the layers above it, and the hashes of short texts.
//
// The hooks are written once at start-up, before other threads use types; an empty one is null, 0 or off.
#pragma once
#include "tdcore/TDImpPtr.h"

class DbgFmtToDebugStream;

struct TDHooks {
    void (*typeGCNotify)(uint32_t running) = nullptr;  // 1 before a collection, 0 after it
    uint32_t defaultMaxAlignment = 8;                  // of layouts for this process
    // Finds the refnum object of that name and stores it in the value, which is of the given refnum type.
    MgErr (*findRefObj)(const LStr* name, void* value, const TDImpPtr& type, LStrHandle source) = nullptr;
    uint32_t (*eventTypeEnum)(uint32_t event) = nullptr;
    MgErr (*oldVariantReader)(QXDataReader& reader, uint32_t reserved) = nullptr;  // consumes one value of the old form
    // The blocks and bytes that a value holds beside its own.
    void (*dataSizeAccounting)(const void* data, uint32_t size, const TDImpPtr& type, uint64_t* blocks,
                               uint64_t* bytes) = nullptr;
    // Told of inconsistent values; what it leaves in *error becomes the answer of VerifyData.
    void (*dataProblem)(void*, void*, uint32_t* error, uint32_t problem) = nullptr;
    uint8_t (*needsInflate)(const TDImpPtr& type) = nullptr;
    bool flatTypeCacheEnabled = false;
    bool arrayDimCheckEnabled = false;
    bool recursiveTypesEnabled = false;
    bool variantCompareEnabled = false;
};
extern TDHooks gTDHooks;

// Reads inconsistent data as the reporter says: hands it the problem and answers what it leaves.
uint32_t ReportDataProblem(uint32_t error, uint32_t problem);
// Writes what is wrong with a value into the log, and which part of it. Answers the error; 0 says nothing.
uint32_t LogDataProblem(const TDImp& type, uint32_t error, const void* data, const DbgFmtToDebugStream* offset = nullptr);
constexpr uint32_t kBadBlock = 0x400;  // a problem: what the value refers to is no such thing

uint32_t CStrHash(const char* text);  // 0 for null
uint32_t HashPStr(ConstPStr text);    // the same over a short string, up to a zero byte
