// Libraries that are loaded while the engine runs. Most functions are in the public header, qxrt/ExternalCode.h.
#pragma once
#include <string>

#include "qxrt/ExternalCode.h"

class IServiceObject;
IServiceObject* GetExternalCodeService();  // the engine's own library under the name "Qarnix"

// *opened gets the name under which the library was found; opened may be null.
MgErr LoadExternalLibReportName(Path path, ExtLib_t** library, PStr errorText, std::string* opened);
// A library that lacks something itself is refused under each of its names; otherwise only under the given one, so that
// others are looked for.
MgErr LoadExternalLibByAnyName(const std::string& name, ExtLib_t** library, PStr errorText);
// True when there is a library at the path, and the given one was loaded from another file. library may be null.
bool IsOfOtherFile(ExtLib_t* library, const std::string& path);
// 0 when the loader would find the file, otherwise 7.
MgErr FindExternalLibFile(const char* fileName);
MgErr InitCode(void* code, size_t size);  // makes the code executable
