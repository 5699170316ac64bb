// Converts properties of project documents to values of programs and back.
#pragma once
#include <string>

#include "mgcore/MgTypes.h"

class CProjectDataItem;
class QxVariant;

// an attribute of paths that are stored relative to the document
constexpr const char* kPathIsRelative = "ZD_LIBPROP_PERSISTRELATIVE";

// *found: whether the property exists; otherwise the variant is null or empty. kErrBadArg: programs have no such type.
MgErr GetPropertyAsVariant(CProjectDataItem& bag, const std::string& name, QxVariant** out, bool* found);
