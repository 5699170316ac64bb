// Deploys items of projects to the machines that they belong to, and takes them from there again. Conflicts that
// require it are refreshed first; conflicts that remain end the run, unless they allow it to go on. For the UI thread.
#pragma once
#include <vector>

#include "project/ItemIdentifiers.h"

class CPCDeployDialog;
class IpzOrvel4;

struct DeployRequest {
    IUnknown* project;  // the project's wrapper, or the project of a built application
    IpzOrvel4* orvel;
    std::vector<ItemIdentifier> items;
    bool isSilent = true;
    uint32_t mode = 0;                  // 1: deploys only items that go as assemblies
    CPCDeployDialog* dialog = nullptr;  // gets the progress; may be null
    bool isEmbedded = false;            // the run is a part of a longer one that the dialog shows
};

// 0x80004004: cancelled by the user; 0x80004005: an item could not be deployed.
HResult DeployProjectItems(const DeployRequest& request);
// Results as above. 0x80004005, before anything is undeployed, also when an item belongs to no machine.
HResult UndeployProjectItems(const DeployRequest& request);
