// The settings of the engine and its programs.
#pragma once
#include "mgcore/MgTypes.h"

// Reads a setting into value, which holds the default and keeps it when the setting is missing. What value points to
// depends on the type: FourCC("Bool") and "I32 " an int32_t, "F32 " a float, "NStr" a std::string.
extern "C" MgErr CfgGetDefault(uint32_t typeCode, ConstPStr name, void* value);

inline MgErr CfgGetDefault(uint32_t typeCode, const char* name, void* value) {
    uint8_t text[256];
    const size_t length = __builtin_strlen(name);
    if (length > 255) return kErrBadArg;
    text[0] = static_cast<uint8_t>(length);
    __builtin_memcpy(text + 1, name, length);
    return CfgGetDefault(typeCode, static_cast<ConstPStr>(text), value);
}

class IServiceObject;
IServiceObject* GetConfigManagerService();
