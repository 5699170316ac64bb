// The names by which programs refer to external libraries and their functions.
#pragma once
#include <string>

// Marks in names: "*" stands for the number of bits, "**" for "_64", and ".*" at the end for the extension. The linker
// uses names of the form "library:function:" and a letter.
bool LibNameHasPlatformExtension(const std::string& name);
bool ExpandLibraryName(std::string* name);  // true when the name contained marks
std::string MakeExtFuncName(const std::string& library, const std::string& function, bool hasMarks, bool isD);
bool ParseExtFuncName(const std::string& linkerName, std::string* library, std::string* function, bool* isD);
