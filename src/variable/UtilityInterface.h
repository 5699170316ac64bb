// On controllers with an I/O scan a library of the maker's, the end of the deployment, applies what was deployed. The
// I/O variables there are only while it runs.
#pragma once
#include <cstdint>

namespace zd::variable {

class UtilityInterface {  // other libraries go by the order of its functions; the first seven are of other editions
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
    // The file lies below the application's folder; null for none.
    virtual StartResult StartDeploymentTargetEnd(const char* configuration);
    virtual void StopDeploymentTargetEnd(uintptr_t a, uintptr_t b, uintptr_t c, uintptr_t d, uintptr_t e, uintptr_t f);
    virtual bool IsDeploymentTargetEndRunning();

private:
    static constexpr int32_t kNotHere = 53;
};

}  // namespace zd::variable
