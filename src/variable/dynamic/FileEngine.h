// Files and folders of this machine as variables and containers, such as zd.var.file:/home%3A/data/log.txt. A
// variable's value is text. Reading answers what was appended to the file since the last read. Text is written behind
// the text that was written before.
#pragma once
#include "variable/dynamic/ObjectBase.h"

class PathRef;

namespace zd::variable::dynamic {

constexpr const char kFileScheme[] = "zd.var.file";

IEngine::Ptr OpenFileEngine(const URL& url);  // null for a URL of another machine
// Opens an object of this class, whatever exists at the URL: "VariableContainer", "FileVariable" or
// "FileVariableSpecial".
IObject::Ptr OpenFileObject(const URL& url, const std::string& className, Status* status);
// Answers the class of the file or folder at the URL; empty when there is nothing. The top is both a folder and the
// engine: the requested class chooses. False for URLs of other machines.
bool GetFileClass(const URL& url, const std::string& requested, std::string* className);

// Answers attribute 6 of a file: the time of its last change, in seconds. Fails with kErrBadArg for other attributes.
void GetFileAttribute(const IObject& object, int32_t attribute, void* data, Status* status);

}  // namespace zd::variable::dynamic
