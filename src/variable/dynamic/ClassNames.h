// The classes of objects that programs reach by URL, and the schemes of their URLs.
//
//     VariableObject      VariableContainer (VBX..., IO...), Variable (FileVariable, IOVariable, ...)
//     VariableEngine      FileVariableEngine, IOVariableEngine, ...
#pragma once
#include <string>

#include "tdcore/TDOMIdPtr.h"

class TDImpPtr;

namespace zd::variable::dynamic {

constexpr const char kVariableFamily[] = "Variable", kStreamFamily[] = "DataExchange";

// Whether a class is the ancestor itself or descends from it. If the names here don't tell, the object manager is
// asked, which knows the classes of loaded programs.
bool IsKindOfClass(const std::string& className, const std::string& ancestor);

// Answers "zd.var.file" and the like; null when the class has no scheme.
const char* FindSchemeForClassName(const std::string& className);
// Null unless the refnum is of exactly a class with a scheme.
const char* FindSchemeForRefnumType(const TDImpPtr& refnum);

}  // namespace zd::variable::dynamic
