// Add-ons: folders with libraries that are installed beside the engine.
//
//     <root>/<add-on>/<version>/qxaddoninfo.json
//
// Only one version of each add-on is used. Among those that run with this engine, it is the one that needs the newest
// engine.
#pragma once
#include <string>
#include <vector>

#include "mgcore/PathRef.h"

bool UsesAddOns();  // the setting "QXAddons.Enabled"
// The folder with the add-ons: the setting "QXAddons.CustomLocation", or a place that products share. SetAddOnsRoot
// changes it until the engine ends.
PathRef GetAddOnsRoot();
PathRef SetAddOnsRoot(const PathRef& root);  // answers the previous folder
std::vector<PathRef> DiscoverAddOns();       // the folders of the versions in use

struct AddOnInfo {
    std::string name, apiVersion, bitness;
    uint32_t oldestVersion = UINT32_MAX;  // the oldest engine that can use the add-on
};
MgErr ReadAddOnInfo(const PathRef& file, AddOnInfo* info);  // kErrBadArg: the file is damaged, or lacks an entry
