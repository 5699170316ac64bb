// What this component offers to the others, which get the object when the engine starts.
#pragma once
#include "InterfaceToData/IQXData.h"

class IQXInterfaceToDataImplInterface {
public:
    // The handle variable behind an array interface; borrowed. kErrGeneric for one that is no array in a handle.
    virtual MgErr GetUHandleFromQXArrayHack(IQXArray* array, UHandle** handle) = 0;

protected:
    ~IQXInterfaceToDataImplInterface() = default;
};

IQXInterfaceToDataImplInterface* GetInterfaceToDataImplInterface();
