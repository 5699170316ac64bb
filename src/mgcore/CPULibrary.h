// The interface between the engine and libzdCPULib.so, the library that knows the processors.
#pragma once
#include "mgcore/MgTypes.h"

// One level of data caches.
class CPUCacheDescription {
public:
    virtual uint32_t SizeBytes() const = 0;
    virtual uint32_t LineBytes() const = 0;

protected:
    ~CPUCacheDescription() = default;
};

// Facts of one kind; the order of the virtual functions is fixed.
class CPUFeatureLeaf {
public:
    virtual uint32_t Selector() const = 0;
    virtual const uint64_t* FeatureWord() const = 0;  // the bits of kernels/CPUExtFlags.h
    virtual uint32_t ThreadsPerCore() const = 0;      // in the low 8 bits
    virtual const CPUCacheDescription* GetCache(uint32_t level) const = 0;  // levels count from 1; null for none
    virtual uint32_t Reserved5() const = 0;
    virtual uint32_t Reserved6() const = 0;
    virtual uint32_t CoresPerPackage() const = 0;  // in the low 8 bits

protected:
    ~CPUFeatureLeaf() = default;
};

constexpr uint32_t kCPUTopologyLeaf = 0x80000001;

// The machine; the order of the virtual functions is fixed.
class CPUMachineDescription {
public:
    virtual void Release() = 0;
    virtual uint32_t NumLogicalProcessors() const = 0;
    virtual uint64_t Query(uint32_t selector, void* argument) = 0;  // 0 for an unknown selector
    virtual uint32_t NumPackages() const = 0;
    virtual uint64_t MemoryBytes() const = 0;
    virtual uint32_t IsSymmetric() const = 0;  // whether all processors are alike
    virtual uint32_t Reserved7() const = 0;
    virtual const CPUFeatureLeaf* GetLeaf(uint32_t selector) const = 0;  // null for an unknown selector

protected:
    ~CPUMachineDescription() = default;
};

using CPUErrorReportProc = void (*)(int32_t level, const char* text);
using CPUDetailedErrorReportProc = void (*)(int32_t level, const char* file, int32_t line, void* reserved,
                                            const char* text);

// The entry points, by their names in the library.
struct CPULibraryEntries {
    uint32_t (*CurrProcessorID)(uint8_t kind);
    CPUMachineDescription* (*GetMachineDescription)();  // the caller owns it
    uint32_t (*NumLogicalProcessors)();
    void (*SetCPUInfoErrorReportCallback)(CPUErrorReportProc proc);
    void (*SetCPUInfoDetailedErrorReportCallback)(CPUDetailedErrorReportProc proc);
};
