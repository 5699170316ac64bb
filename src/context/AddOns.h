// Add-ons: folders with libraries that are installed beside the engine.
//
//     <root>/<add-on>/<version>/qxaddoninfo.json
//
// Of each add-on the version counts that needs the newest engine which is not newer than this one.
#pragma once
#include <string>
#include <vector>

#include "mgcore/PathRef.h"

bool UsesAddOns();  // the setting "QXAddons.Enabled"
// Where they lie: the setting "QXAddons.CustomLocation", or a place that products share. The new place holds until the
// engine ends.
PathRef GetAddOnsRoot();
PathRef SetAddOnsRoot(const PathRef& root);  // the one before
std::vector<PathRef> DiscoverAddOns();       // the folders of their versions

struct AddOnInfo {
    std::string name, apiVersion, bitness;
    uint32_t oldestVersion = UINT32_MAX;  // of the engine
};
MgErr ReadAddOnInfo(const PathRef& file, AddOnInfo* info);  // 1: it is damaged, or lacks something
