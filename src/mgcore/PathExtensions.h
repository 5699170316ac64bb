// File-name extensions, and the file types for which they stand. Names are given without folders.
#pragma once
#include <string>

#include "mgcore/MgTypes.h"

// Each list is a handle: an int32 count, and entries of 12 bytes with a four-character type and the terminated
// extension. The first list is searched first. Both handles are taken over.
void SetExtensionLists(UHandle first, UHandle second);
void DisposeExtensionLists();

uint32_t PathStringTypeFromExtension(const std::string& name);  // 0 for an unknown extension
bool PathStringHasTypeExtension(const std::string& name, uint32_t type);
std::string PathStringGetExtension(const std::string& name);  // the part behind the last dot
void PathStringStripExtension(std::string* name);             // removes the dot, too
void PathStringAppendExtension(std::string* name, const std::string& extension);
void PathStringAppendTypeExtension(std::string* name, uint32_t type);  // does nothing for a type without an extension
