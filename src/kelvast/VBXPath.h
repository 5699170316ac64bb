// Shared variables by their paths on the network. Texts are UTF-8.
#pragma once
#include <string>

#include "mgcore/MgTypes.h"

// "temp" is \\localhost\Qarnix\temp, and "\\.\lib\temp" \\localhost\lib\temp. Other hosts may be aliases of the
// application context, which the path has by their addresses. 1 for what is no path; empty for a text that names
// nothing.
MgErr NameToVBXPath(const std::string& name, uint64_t context, std::string* path);
