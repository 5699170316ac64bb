// Lets built applications deploy libraries, although they have no project. A temporary project is made of the
// libraries' files; the modules deploy its items.
#pragma once
#include <string>
#include <vector>

#include "mgcore/PathRef.h"

enum class RTDeployment {
    kItems,     // in the same way as from an open project
    kToDevice,  // through the provider for devices
};
// Deploys libraries to a machine. address: empty for this machine. kErrNewerFile and kErrLibraryTooOld: a library was
// saved by a release that is too new or too old. kErrNoProjectFramework: the framework module is missing. kErrBadArg: a
// file is no library or contains itself, the modules refused, or the same thread is deploying already. Calls on other
// threads wait for each other.
MgErr DeployRTProjectFromPaths(const std::vector<PathRef>& libraries, const std::string& address, RTDeployment how);
