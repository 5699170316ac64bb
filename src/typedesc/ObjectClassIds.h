// The identifiers of object classes in the texts of values.
#pragma once
#include <cstdint>

const char* ObjectClassIdText(uint16_t classId);  // null for a class without an identifier
