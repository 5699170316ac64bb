// What typed data need of the application server: who stands behind a reference number.
#pragma once
#include "tdcore/TDImpPtr.h"

class AppServerExec {
public:
    virtual bool FindContext(uint32_t applicationRef, uint64_t* context) = 0;  // false when the reference is none
    // The type of a front-panel object's data. 1055 when the reference is none, 1 for an object without data.
    virtual MgErr FindControlType(uint32_t controlRef, TDImpPtr* type) = 0;

    virtual void FinishNativeCall(uint32_t viRef) = 0;  // a reference that was reserved for a call is free again

protected:
    ~AppServerExec() = default;
};
AppServerExec* GetAppServerExec();
