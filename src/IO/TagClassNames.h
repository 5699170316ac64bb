// Numbers the names of classes and devices that I/O names belong to. Letter case does not count. Any thread may ask; a
// number stands for its name until CloseTagClassNames.
#pragma once
#include <cstdint>

int32_t TagClassStringIndex(const char* text);              // -1 for an empty name, and when memory runs out
const char* TagClassStringAt(int32_t index);                // null for an unknown number
void TagClassStringCopy(int32_t index, char (&text)[256]);  // empty for an unknown number
void CloseTagClassNames();
