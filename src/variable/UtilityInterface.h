// Starts and stops the deployment's target end, a library of the maker's that applies what was deployed on controllers
// with an I/O scan. Their I/O variables exist only while it runs.
#pragma once
#include <cstdint>

namespace zd::variable {

// Other libraries rely on the order of these functions; the first seven belong to other editions.
class UtilityInterface {
public:
    static UtilityInterface& Instance();

    virtual int32_t Reserved1() { return kNotHere; }
    virtual int32_t Reserved2() { return 0; }
    virtual int32_t Reserved3() { return kNotHere; }
    virtual int32_t Reserved4() { return 0; }
    virtual void Reserved5() {}
    virtual int32_t Reserved6() { return 0; }
    virtual int32_t Reserved7() { return kNotHere; }
    enum StartResult : uint32_t { kFailed = 0, kStarted = 1, kRunsOrRefused = 2 };
    // configuration: a file below the application's folder, or null.
    virtual StartResult StartDeploymentTargetEnd(const char* configuration);
    virtual void StopDeploymentTargetEnd(uintptr_t a, uintptr_t b, uintptr_t c, uintptr_t d, uintptr_t e, uintptr_t f);
    virtual bool IsDeploymentTargetEndRunning();

private:
    static constexpr int32_t kNotHere = 53;
};

}  // namespace zd::variable
