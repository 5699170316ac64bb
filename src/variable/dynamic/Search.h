// Finds the objects below a container that pass a filter.
#pragma once
#include <string>
#include <vector>

#include "variable/dynamic/ObjectBase.h"

namespace zd::variable::dynamic {

struct SearchFilter {
    std::string className = "Variable";  // "VariableObject" finds all classes
    // A regular expression for the part of the URL behind the container's; empty: any.
    std::string pattern;
    uint8_t read = 0, write = 0;  // 0: any, 1: must be allowed, 2: must not be allowed
    TDImpPtr type;                // type of variables; null: any
};

// Answers URLs in the order of the tree: containers before their contents. A folder that links to one above it is
// entered only once. Fails with kErrBadArg for an object that isn't a container.
std::vector<std::string> SearchDescendants(const IObject& container, const SearchFilter& filter, Status* status);

}  // namespace zd::variable::dynamic
