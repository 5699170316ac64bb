// The types that settings can have: for each a procedure that makes a value of its text and one that makes the text.
#pragma once
#include <iosfwd>

#include "mgcore/MgTypes.h"

// Both are called with the registry's mutex held and must not call back into it. A text that gives no value is 21, and
// the value stays as it was.
using ConfigParseProc = MgErr (*)(const std::string& text, void* value);
using ConfigFormatProc = MgErr (*)(const void* value, std::string* text);

// 42 before the configuration has started, here and below, and when there is such a type, which stays as it is.
MgErr CfgRegisterType(uint32_t type, ConfigParseProc parse, ConfigFormatProc format);
MgErr CfgUnregisterType(uint32_t type);
MgErr CfgParseValue(uint32_t type, const std::string& text, void* value);  // 19 for an unknown type, here and below
MgErr CfgFormatValue(uint32_t type, const void* value, std::string* text);

// By the configuration's service.
MgErr CfgTypeRegistryInit();
MgErr CfgTypeRegistryDispose();
