// The types of project items, by the names that files and programs have for them.
#pragma once
#include <string>
#include <string_view>

#include "mgcore/QXGuid.h"

// All zero for a name without a type. Braces hold the type itself.
QXGuidType GetItemTypeFromName(std::string_view name);
std::string GetItemTypeName(const QXGuidType& type);  // in braces when it has none
bool IsLibraryItemType(const QXGuidType& type);       // a library, a class, or another file of that kind

// Of modules that bring types of their own. What has a meaning keeps it; 1, and a report, for another one.
MgErr AddItemType(const std::string& name, const QXGuidType& type);
