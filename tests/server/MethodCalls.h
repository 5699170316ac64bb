// Requests of methods, as nodes of programs make them.
#pragma once
#include <vector>

#include "heapobjs/PropCall.h"
#include "server/References.h"

struct MethodParameter {
    TDImpPtr type;
    void* data;
};

struct CalledMethod : MethodRequest {  // it lasts as long as the call
    CalledMethod(uint32_t method, const std::vector<MethodParameter>& given) : entries(given.size()) {
        for (size_t i = 0; i < given.size(); i++) {
            entries[i].flags = i ? 0 : uint32_t{PropEntry::kRead};  // the first is the answer
            entries[i].type = given[i].type;
            entries[i].data = given[i].data;
        }
        id = method;
        parameters = entries.data();
        count = static_cast<int32_t>(entries.size());
    }
    std::vector<PropEntry> entries;
};
