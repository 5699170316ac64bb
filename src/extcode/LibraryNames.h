// The names by which programs mention external libraries and their functions.
#pragma once
#include <string>

// "*" is the number of bits, "**" is "_64", a final ".*" the extension. Linker names
// are "library:function:" and a letter.
bool LibNameHasPlatformExtension(const std::string& name);
bool ExpandLibraryName(std::string* name);  // true when it had such marks
std::string MakeExtFuncName(const std::string& library, const std::string& function, bool hasMarks, bool isD);
bool ParseExtFuncName(const std::string& linkerName, std::string* library, std::string* function, bool* isD);
