// I/O variables of controllers by URL, such as zd.var.io://rio1/Mod1/AI0, and the engine that scans them. Values can be
// read only on the controller itself; for other controllers their web service is asked.
#pragma once
#include "variable/FeaturePack.h"
#include "variable/dynamic/ObjectBase.h"

class QxVariant;

namespace zd::variable::dynamic {

class IIOVariable {  // the scan uses a forced value in place of the point's
public:
    virtual void Force(const QxVariant* value, Status* status) = 0;
    virtual void Unforce(Status* status) = 0;

protected:
    ~IIOVariable() = default;
};

// The engine of a controller. It may be on another machine, unless a comment says otherwise.
class IIOVariableEngine {
public:
    virtual uint32_t GetIOScanPeriod(Status* status) const = 0;
    virtual void SetIOScanPeriod(uint32_t period, Status* status) = 0;
    virtual uint32_t GetEngineState(Status* status) const = 0;
    virtual void SetIOScanMode(uint32_t mode, Status* status) = 0;  // 1 or 2
    virtual bool IsForcingEnabled(Status* status) const = 0;        // asks the network, which takes 5 seconds at most
    virtual void EnableForcing(bool enable, Status* status) = 0;
    virtual void ClearForcing(Status* status) = 0;
    virtual void RefreshAutoPublished(Status* status) = 0;
    // Makes an array of faults; *count may be null if the array is resized. This function, the next one and the last
    // work on this machine only.
    virtual void GetFaultList(bool resize, UHandle* faults, uint32_t* count, Status* status) const = 0;
    virtual void SetFault(int32_t code, bool flag, Status* status) = 0;
    virtual void ClearFault(int32_t code, Status* status) = 0;
    virtual void ClearAllFaults(Status* status) = 0;
    virtual void GetFaultConfigurations(UHandle* configurations, Status* status) const = 0;
    virtual void AddFaultConfig(const void* configuration, Status* status) = 0;
    virtual void ClearFaultConfig(int32_t code, Status* status) = 0;
    virtual void SyncToIOScan(uint64_t wait, Status* status) const = 0;

protected:
    ~IIOVariableEngine() = default;
};

IEngine::Ptr OpenIOEngine(const URL& url, Status* status);
IObject::Ptr OpenIOObject(const URL& url, const std::string& className, Status* status);
// Finds the class of the object that the URL names, and the usual form of the URL.
void ResolveIOBrowseAttributes(const URL& url, const std::string& requested, const BrowseCall& call, std::string* path,
                               std::string* className, bool* isRemote, Status* status);

}  // namespace zd::variable::dynamic
