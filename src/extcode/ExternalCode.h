// Libraries that are loaded while the engine runs; most stands in the public header.
#pragma once
#include <string>

#include "qxrt/ExternalCode.h"

class IServiceObject;
IServiceObject* GetExternalCodeService();  // for "Qarnix"

// *opened gets the name under which it was found; it may be null.
MgErr LoadExternalLibReportName(Path path, ExtLib_t** library, PStr errorText, std::string* opened);
// Whether there is a library at the path, and this one, which may be null, came from elsewhere.
bool IsOfOtherFile(ExtLib_t* library, const std::string& path);
MgErr FindExternalLibFile(const char* fileName);                    // 0 or 7: whether the loader would find it
MgErr InitCode(void* code, size_t size);                            // makes it executable
