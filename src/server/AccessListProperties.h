// Access lists that programs read and write as properties of the application. A new list counts at once, and also when
// the engine starts again.
#pragma once
#include <string>
#include <vector>

#include "mgcore/MgTypes.h"

class ConfigManager;
struct PropertyAccess;

// Lists of the machines that may come in, or of the VIs that are served.
enum class AccessListKind { kMachines, kVIs };

// Reads the list that a program writes. kErrBadArg for an invalid entry, or when the value is no list.
MgErr TakeAccessList(const PropertyAccess& at, AccessListKind kind, std::vector<std::string>* texts);
// Saves a list in the settings, unless it is the usual one. settings may be null.
void SaveAccessList(ConfigManager* settings, const char* name, const std::vector<std::string>& texts,
                    const std::vector<std::string>& usual);
