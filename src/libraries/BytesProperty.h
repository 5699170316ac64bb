// Stores bytes as properties of project documents. Documents keep values without a property type of their own as flat
// variants; bytes are stored as an array in a variant.
#pragma once
#include <string>

#include "mgcore/MgTypes.h"

// 1 or another error when the property holds no bytes.
MgErr BytesFromProperty(const std::string& property, std::string* bytes);
MgErr PropertyFromBytes(const std::string& bytes, std::string* property);
MgErr TextFromProperty(const std::string& property, std::string* text);  // an error when its variant is no string
