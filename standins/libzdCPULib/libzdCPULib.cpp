// Takes the place of the closed library that describes the processors; asks the system instead.
#include <sched.h>
#include <unistd.h>

#include "mgcore/CPULibrary.h"

namespace {

uint32_t Processors() {
    const long count = sysconf(_SC_NPROCESSORS_ONLN);
    return count > 0 ? static_cast<uint32_t>(count) : 1;
}

// The system call knows no packages: all processors count as the cores of one.
class Topology final : public CPUFeatureLeaf {
public:
    uint32_t Selector() const override { return kCPUTopologyLeaf; }
    uint32_t Reserved2() const override { return 0; }
    uint32_t Reserved3() const override { return 0; }
    uint32_t Reserved4() const override { return 0; }
    uint32_t Reserved5() const override { return 0; }
    uint32_t Reserved6() const override { return 0; }
    uint32_t CoresPerPackage() const override { return Processors() < 255 ? Processors() : 255; }
};

class Machine final : public CPUMachineDescription {
public:
    void Release() override {}  // static: without the heap no C++ run time comes along, which would leak its pool
    uint32_t NumLogicalProcessors() const override { return Processors(); }
    uint64_t Query(uint32_t, void*) override { return 0; }
    uint32_t NumPackages() const override { return 1; }
    uint64_t MemoryBytes() const override {
        return static_cast<uint64_t>(sysconf(_SC_PHYS_PAGES)) * static_cast<uint64_t>(sysconf(_SC_PAGESIZE));
    }
    uint32_t Reserved6() const override { return 0; }
    uint32_t Reserved7() const override { return 0; }
    const CPUFeatureLeaf* GetLeaf(uint32_t selector) const override {
        return selector == kCPUTopologyLeaf ? &m_topology : nullptr;
    }

private:
    Topology m_topology;
};

}  // namespace

QX_EXPORT uint32_t CurrProcessorID(uint8_t) {
    const int id = sched_getcpu();
    return id < 0 ? 0 : static_cast<uint32_t>(id);
}

QX_EXPORT CPUMachineDescription* GetMachineDescription() {
    static Machine machine;
    return &machine;
}

QX_EXPORT uint32_t NumLogicalProcessors() {
    return Processors();
}

// Nothing here can fail, so nothing is ever reported.
QX_EXPORT void SetCPUInfoErrorReportCallback(CPUErrorReportProc) {}
QX_EXPORT void SetCPUInfoDetailedErrorReportCallback(CPUDetailedErrorReportProc) {}
