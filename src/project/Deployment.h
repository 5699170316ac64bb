// Items of projects are deployed to the machines that they belong to, and taken from them again. Conflicts that ask for
// it are refreshed first; those that remain end the run, unless it may go on with them. For the UI thread.
#pragma once
#include <vector>

#include "project/ItemIdentifiers.h"

class CPCDeployDialog;
class IpzOrvel4;

struct DeployRequest {
    IUnknown* project;  // its wrapper, or a project of a built application
    IpzOrvel4* orvel;
    std::vector<ItemIdentifier> items;
    bool isSilent = true;
    uint32_t mode = 0;                  // 1: only what goes as assemblies
    CPCDeployDialog* dialog = nullptr;  // hears of it; null: nobody does
    bool isEmbedded = false;            // it is a part of what the dialog shows
};

// 0x80004004: cancelled; 0x80004005: something could not be deployed.
HResult DeployProjectItems(const DeployRequest& request);
// 0x80004005 also for an item that belongs to no machine; nothing happens then.
HResult UndeployProjectItems(const DeployRequest& request);
