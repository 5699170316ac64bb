// Where in the text of a number or a time its fields are: the conversions of its format, and of a time each of its
// parts. The caret in one of them says what the arrows change.
#pragma once
#include <string_view>
#include <vector>

#include "QXManager/DisplayFormat.h"
#include "tdcore/TDImpPtr.h"

class BasicObject;

struct DisplayField {
    int32_t start, end;  // in the text
    FormatSegment format;
    char timeCode = 0;  // see QXManager/TimeFormat.h; 0 for a number
    int32_t timeDigits = 0;
};
std::vector<DisplayField> GetDisplayFields(std::string_view format, const TDImpPtr& type, const void* value,
                                           const BasicObject* control);
// The field at the caret; null when it is beside the fields.
const DisplayField* FieldAt(const std::vector<DisplayField>& fields, int32_t caret);

bool CountsDays(char timeCode);  // or weeks; where summer time begins or ends, their length differs
// How far a step up or down at this field moves the value.
long double TimeFieldStep(const DisplayField& field, const TDImpPtr& type, const void* value, bool up);
