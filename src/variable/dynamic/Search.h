// What lies below a container, and which of it passes a filter.
#pragma once
#include <string>
#include <vector>

#include "variable/dynamic/ObjectBase.h"

namespace zd::variable::dynamic {

struct SearchFilter {
    std::string className = "Variable";  // "VariableObject": any
    std::string pattern;                 // a regular expression for the URL behind that of the container; empty: any
    uint8_t read = 0, write = 0;         // 0: any, 1: it must be allowed, 2: it must not
    TDImpPtr type;                       // of variables; null: any
};

// The URLs in the order of the tree: containers before what they hold. Folders that link to one above themselves are
// entered once. 1 for an object that isn't a container.
std::vector<std::string> SearchDescendants(const IObject& container, const SearchFilter& filter, Status* status);

}  // namespace zd::variable::dynamic
