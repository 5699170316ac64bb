// The values for a call of a VI whose terminals are known by name.
#pragma once
#include <string>
#include <vector>

#include "tdcore/TDImpPtr.h"

struct VICallParam {
    std::string name;
    int32_t index = -1;  // the terminal's index, in place of the name
    bool isOutput = false;
    TDImpPtr type;         // the type of data; values are converted to and from the terminal's type
    void* data = nullptr;  // belongs to the caller; null: the input has no value, or nobody wants the output
};

struct VICallParams {
    std::vector<VICallParam> all;
    VICallParams& Input(const std::string& name, const TDImpPtr& type, const void* value) {
        all.push_back({name, -1, false, type, const_cast<void*>(value)});
        return *this;
    }
    VICallParams& Output(const std::string& name, const TDImpPtr& type, void* value) {
        all.push_back({name, -1, true, type, value});
        return *this;
    }
};
