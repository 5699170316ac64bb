// Properties of project documents as values of programs.
#pragma once
#include <string>

#include "mgcore/MgTypes.h"

class CProjectDataItem;
class QxVariant;

// The attribute of a path that is stored relative to the document.
constexpr const char* kPathIsRelative = "ZD_LIBPROP_PERSISTRELATIVE";

// *found: whether there is one; null and an empty variant when not. 1: it has a type that programs can't have.
MgErr GetPropertyAsVariant(CProjectDataItem& bag, const std::string& name, QxVariant** out, bool* found);
