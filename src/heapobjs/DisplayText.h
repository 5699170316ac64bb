// Values as the displays of controls show them, and what was typed there as values. A format is text with conversions:
// "$%.2f", "%<%H:%M>T". It is applied to one number or time stamp, each of its conversions to the same one.
//
// A control is needed where the type has units: its label says in which one the number is shown.
#pragma once
#include <string>
#include <string_view>

#include "tdcore/TDImpPtr.h"

class BasicObject;
struct FormatSegment;

MgErr FormatDataForDisplay(std::string_view format, const TDImpPtr& type, const void* value, const BasicObject* control,
                           std::string* out);
// Reads the field that isn't as it was shown; a text that has not changed gives the old value. 1, and no new value,
// when there is none in it.
MgErr ScanDataFromDisplay(std::string_view format, std::string_view text, const TDImpPtr& type, const void* old,
                          void* value, const BasicObject* control);

// The same for one part of a format. The text is appended, or read from the place on, which moves behind it.
MgErr FormatValueBySpec(const FormatSegment& part, const TDImpPtr& type, const void* value, const BasicObject* control,
                        std::string* out);
MgErr TextToNumFormatCode(const FormatSegment& part, std::string_view text, size_t* at, const TDImpPtr& type,
                          const void* old, void* value, const BasicObject* control);
