// The functions on classes that typed data need, beside those that the type core uses.
#pragma once
#include "tdcore/IUDClass.h"

class UDClassInterface {
public:
    // Whether it is the default of the class that the type names.
    virtual bool IsDefaultInst(const TDImpPtr& type, const UDClassInst* inst) = 0;
    virtual MgErr AppendInstText(const TDImpPtr& type, const UDClassInst* inst, LStrHandle* text) = 0;
    virtual TDImpPtr ClassDataTD(const IUDClass& udClass) = 0;   // the type of the data at UDClassInst::data
    virtual TDImpPtr InstDataCluster(const TDImpPtr& type) = 0;  // the data of a class-instance type as a cluster

protected:
    ~UDClassInterface() = default;
};
UDClassInterface* GetUDClassInterface();  // null when there are no such classes

// Compares as CompareProc of tdcore/TDUtilityCompare.h does, also values from different contexts.
int32_t CompareClassInstValues(const TDImpPtr& type, uint8_t mode, const void* a, const void* b, int32_t ordering,
                               int32_t flat, int32_t rawNumerics);
