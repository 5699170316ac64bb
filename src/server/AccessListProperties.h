// Access lists that programs read and write as properties of the application. What they write holds from then on, also
// when the engine starts again.
#pragma once
#include <string>
#include <vector>

#include "mgcore/MgTypes.h"

class ConfigManager;
struct PropertyAccess;

// Who may come in, or which VIs are served.
enum class AccessListKind { kMachines, kVIs };

// 1 when an entry says nothing, or there is something else than a list; otherwise the texts are what has been written.
MgErr TakeAccessList(const PropertyAccess& at, AccessListKind kind, std::vector<std::string>* texts);
// Nothing is written for the usual one. settings may be null.
void SaveAccessList(ConfigManager* settings, const char* name, const std::vector<std::string>& texts,
                    const std::vector<std::string>& usual);
