// Files and folders of this machine as variables and containers, such as zd.var.file:/home%3A/data/log.txt. A
// variable's value is text: what was appended to the file since it was last read; what is written goes behind what was
// written before.
#pragma once
#include "variable/dynamic/ObjectBase.h"

class PathRef;

namespace zd::variable::dynamic {

constexpr const char kFileScheme[] = "zd.var.file";

IEngine::Ptr OpenFileEngine(const URL& url);  // null for one of another machine
// The class decides what it is, whatever lies there: "VariableContainer", "FileVariable" or "FileVariableSpecial".
IObject::Ptr OpenFileObject(const URL& url, const std::string& className, Status* status);
// What is there; empty when there is nothing. False for URLs of other machines.
bool GetFileClass(const URL& url, std::string* className);

// Attribute 6 of a file: its last change, in seconds. 1 for others.
void GetFileAttribute(const IObject& object, int32_t attribute, void* data, Status* status);

}  // namespace zd::variable::dynamic
