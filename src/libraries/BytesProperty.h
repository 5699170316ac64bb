// Bytes as properties of project documents: values without a type of their own stand there as flat variants, and bytes
// are an array in one.
#pragma once
#include <string>

#include "mgcore/MgTypes.h"

// 1, or another error, for what holds no bytes.
MgErr BytesFromProperty(const std::string& property, std::string* bytes);
MgErr PropertyFromBytes(const std::string& bytes, std::string* property);
