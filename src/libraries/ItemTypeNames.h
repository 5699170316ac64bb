// The types of project items, and the names that files and programs have for them.
#pragma once
#include <string>
#include <string_view>

#include "mgcore/QXGuid.h"

// All zero for an unknown name. A name in braces is the type itself.
QXGuidType GetItemTypeFromName(std::string_view name);
std::string GetItemTypeName(const QXGuidType& type);  // the type in braces when it has no name
bool IsLibraryItemType(const QXGuidType& type);       // true for libraries, classes, and other files of that kind

// Adds a type of a module. An existing name or type keeps its meaning: 1, after a report, for another one.
MgErr AddItemType(const std::string& name, const QXGuidType& type);
