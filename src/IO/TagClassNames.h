// The names of classes and devices that I/O names belong to, as small numbers. Letter case does not count. Any thread
// may ask; a number stands for its name until CloseTagClassNames.
#pragma once
#include <cstdint>

int32_t TagClassStringIndex(const char* text);              // -1 for none, and when memory runs out
const char* TagClassStringAt(int32_t index);                // null for a number that stands for none
void TagClassStringCopy(int32_t index, char (&text)[256]);  // empty for such a number
void CloseTagClassNames();
