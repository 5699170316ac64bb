// Converts values to the texts that controls show, and typed texts to values. A format is text with conversions:
// "$%.2f", "%<%H:%M>T". It is applied to one number or time stamp, which all of its conversions show.
//
// The control is needed where the type has units: its label tells the unit in which the number is shown.
#pragma once
#include <string>
#include <string_view>

#include "tdcore/TDImpPtr.h"

class BasicObject;
struct FormatSegment;

MgErr FormatDataForDisplay(std::string_view format, const TDImpPtr& type, const void* value, const BasicObject* control,
                           std::string* out);
// Finds the field in which the text differs from the old value's text, and reads the new value from it. An unchanged
// text gives the old value. 1, and no value, when the field contains none.
MgErr ScanDataFromDisplay(std::string_view format, std::string_view text, const TDImpPtr& type, const void* old,
                          void* value, const BasicObject* control);

// Format and read a value with one part of a format. The first appends its text; the other reads at *at, and moves that
// behind the number.
MgErr FormatValueBySpec(const FormatSegment& part, const TDImpPtr& type, const void* value, const BasicObject* control,
                        std::string* out);
MgErr TextToNumFormatCode(const FormatSegment& part, std::string_view text, size_t* at, const TDImpPtr& type,
                          const void* old, void* value, const BasicObject* control);
