// Properties of items as values of programs.
#pragma once
#include <string>

#include "mgcore/MgTypes.h"

class CProjectDataItem;
class CProjectItem;
class QxVariant;

// isXml: text is kept as XML. A reference to an item of the same project names that item. Values without a type of
// their own in projects are kept flat. 1: it can't be kept.
MgErr SetItemProperty(CProjectItem& item, const std::string& name, const QxVariant& value, bool saved,
                      bool isXml = false);
// The same for an element that nobody sees yet. item: in whose project others are referred to.
MgErr WriteProperty(const CProjectItem& item, CProjectDataItem& element, const std::string& name,
                    const QxVariant& value, bool saved, bool isXml);
