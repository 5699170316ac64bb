// Makes network paths of shared variables. Texts are UTF-8.
#pragma once
#include <string>

#include "mgcore/MgTypes.h"

// "temp" becomes \\localhost\Qarnix\temp, and "\\.\lib\temp" becomes \\localhost\lib\temp. Aliases of the application
// context are replaced by the addresses of their hosts. kErrBadArg for a text that is no path; an empty path for an
// empty name.
MgErr NameToVBXPath(const std::string& name, uint64_t context, std::string* path);
