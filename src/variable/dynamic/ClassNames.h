// The classes of what programs reach by URL, and which URLs are theirs.
//
//     VariableObject      VariableContainer (VBX..., IO...), Variable (FileVariable, IOVariable, ...)
//     VariableEngine      FileVariableEngine, IOVariableEngine, ...
#pragma once
#include <string>

#include "tdcore/TDOMIdPtr.h"

class TDImpPtr;

namespace zd::variable::dynamic {

constexpr const char kVariableFamily[] = "Variable", kStreamFamily[] = "DataExchange";

// Whether the class is that one or descends from it. The object manager, which knows the classes of loaded programs, is
// asked when these don't say yes.
bool IsKindOfClass(const std::string& className, const std::string& ancestor);

// "zd.var.file" and the like; null when the class has none.
const char* FindSchemeForClassName(const std::string& className);
const char* FindSchemeForRefnumType(const TDImpPtr& refnum);  // of just its class

}  // namespace zd::variable::dynamic
