// Process-wide services: created on first use, reference-counted, started after what they need.
#pragma once
#include "mgcore/MgTypes.h"

class IServiceDependencyList;

// The order of the virtual functions is fixed.
class IServiceObject {
public:
    virtual MgErr Acquire() = 0;  // the first caller initialises; everybody gets the result
    virtual MgErr Release() = 0;  // the last caller uninitialises and destroys
    virtual const char* GetName() const = 0;
    virtual void GetDependencies(IServiceDependencyList& list) = 0;
    virtual ~IServiceObject() = default;

protected:
    virtual MgErr Initialize() = 0;
    virtual MgErr Uninitialize() = 0;
};
