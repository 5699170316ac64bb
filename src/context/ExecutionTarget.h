// The abilities of a machine that affect typed data.
#pragma once
#include <cstdint>

class ExecutionTarget {
public:
    enum FloatLevel : int32_t { kFloatSingle = 0, kFloatDouble = 1, kFloatExtended = 2 };
    virtual FloatLevel MostPreciseFloat() const = 0;
    virtual bool PreallocatesData() const = 0;

protected:
    ~ExecutionTarget() = default;
};

const ExecutionTarget* QXContextGetTarget(uint64_t context);  // null for this machine
