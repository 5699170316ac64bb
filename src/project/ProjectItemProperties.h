// Stores values of programs as properties of project items.
#pragma once
#include <string>

#include "mgcore/MgTypes.h"

class CProjectDataItem;
class CProjectItem;
class QxVariant;

// Sets a property. saved: the project's file gets it; isXml: the text is XML. A reference to an item of the same
// project is stored as such; values without a matching property type are flattened. kErrBadArg when the value can't be
// stored.
MgErr SetItemProperty(CProjectItem& item, const std::string& name, const QxVariant& value, bool saved,
                      bool isXml = false);
// Sets a property of an element that is in no project yet. item: references to other items of its project are stored as
// such.
MgErr WriteProperty(const CProjectItem& item, CProjectDataItem& element, const std::string& name,
                    const QxVariant& value, bool saved, bool isXml);
