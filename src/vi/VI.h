// A program. So far only what others ask of it.
#pragma once
#include <string>

class VI;
std::string GetVIDisplayName(const VI* vi);  // with the library that it belongs to; empty when it is not known
