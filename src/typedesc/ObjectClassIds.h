// The identifiers that the classes of a program's objects have in texts.
#pragma once
#include <cstdint>

const char* ObjectClassIdText(uint16_t classId);  // null for a class without
