// The interface for typed values as XML text.
#pragma once
#include "tdcore/TDImpPtr.h"

class IXMLData {
public:
    virtual MgErr Flatten(LStrHandle* text, const TDImpPtr& type, const void* data, uint32_t options) = 0;

protected:
    ~IXMLData() = default;
};
