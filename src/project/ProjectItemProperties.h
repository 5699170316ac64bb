// Properties of items as values of programs.
#pragma once
#include <string>

#include "mgcore/MgTypes.h"

class CProjectItem;
class QxVariant;

// *found: whether there is one; null and an empty variant when not. 1: it has a type that programs can't have.
MgErr GetItemPropertyAsVariant(const CProjectItem& item, const std::string& name, QxVariant** out, bool* found);
// isXml: text is kept as XML. Values without a type of their own in projects are kept flat. 1: it can't be kept.
MgErr SetItemProperty(CProjectItem& item, const std::string& name, const QxVariant& value, bool saved,
                      bool isXml = false);
