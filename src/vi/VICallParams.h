// The values of a call of a VI, for terminals that are known by their names.
#pragma once
#include <string>
#include <vector>

#include "tdcore/TDImpPtr.h"

struct VICallParam {
    std::string name;
    int32_t index = -1;  // of its terminal, in place of the name
    bool isOutput = false;
    TDImpPtr type;         // of the value; what the terminal has is converted
    void* data = nullptr;  // the caller's; null: an input without a value, or an output that nobody wants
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
