// The types of settings. Each has a procedure that reads a value from text, and one that writes the text.
#pragma once
#include <iosfwd>

#include "mgcore/MgTypes.h"

// Both are called with the registry's mutex held and must not call back into it. A text that gives no value is 21, and
// the value stays as it was.
using ConfigParseProc = MgErr (*)(const std::string& text, void* value);
using ConfigFormatProc = MgErr (*)(const void* value, std::string* text);

// kErrGeneric when the type exists already, and stays as it is. kErrGeneric also before the configuration has started,
// here and below.
MgErr CfgRegisterType(uint32_t type, ConfigParseProc parse, ConfigFormatProc format);
MgErr CfgUnregisterType(uint32_t type);
// kErrUnknownSettingType for an unknown type, here and below.
MgErr CfgParseValue(uint32_t type, const std::string& text, void* value);
MgErr CfgFormatValue(uint32_t type, const void* value, std::string* text);

// The configuration's service calls these.
MgErr CfgTypeRegistryInit();
MgErr CfgTypeRegistryDispose();
