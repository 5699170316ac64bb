// What typed data need of the classes that programs define, beside what the type core asks of them.
#pragma once
#include "tdcore/IUDClass.h"

class UDClassInterface {
public:
    virtual bool IsDefaultInst(const TDImpPtr& type, const UDClassInst* inst) = 0;  // of the class that the type names
    virtual MgErr AppendInstText(const TDImpPtr& type, const UDClassInst* inst, LStrHandle* text) = 0;
    virtual TDImpPtr ClassDataTD(const IUDClass& udClass) = 0;   // of what UDClassInst::data points to
    virtual TDImpPtr InstDataCluster(const TDImpPtr& type) = 0;  // the data of a class-instance type as a cluster

protected:
    ~UDClassInterface() = default;
};
UDClassInterface* GetUDClassInterface();  // null when there are no such classes

// As CompareProc of tdcore/TDUtilityCompare.h; also of classes of different contexts.
int32_t CompareClassInstValues(const TDImpPtr& type, uint8_t mode, const void* a, const void* b, int32_t ordering,
                               int32_t flat, int32_t rawNumerics);
