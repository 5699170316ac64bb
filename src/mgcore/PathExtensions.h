// File-name extensions and the file types that they stand for. Names are texts without folders.
#pragma once
#include <string>

#include "mgcore/MgTypes.h"

// Each list is a handle with an int32 count and entries of 12 bytes: a four-character type, then the extension in 8
// bytes, terminated. The first list is searched first. Takes both.
void SetExtensionLists(UHandle first, UHandle second);
void DisposeExtensionLists();

uint32_t PathStringTypeFromExtension(const std::string& name);  // 0 when none is registered
bool PathStringHasTypeExtension(const std::string& name, uint32_t type);
std::string PathStringGetExtension(const std::string& name);  // what follows the last dot
void PathStringStripExtension(std::string* name);             // with its dot
void PathStringAppendExtension(std::string* name, const std::string& extension);
void PathStringAppendTypeExtension(std::string* name, uint32_t type);  // nothing when none is registered
