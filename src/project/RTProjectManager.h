// Built applications deploy libraries, though they have no project: one is made of the libraries' files, the modules
// deploy what is in it, and nothing of it is left.
#pragma once
#include <string>
#include <vector>

#include "mgcore/PathRef.h"

enum class RTDeployment {
    kItems,     // as from an open project
    kToDevice,  // by the provider for devices
};
// address: of the machine; empty: this one. 1125 and 1452: a library was saved by a release that is too new or too old.
// 1328: the framework for modules is missing. 1: the file is no library, lists itself, or the modules refused; also for
// a call while another one runs on the same thread. Others wait for each other.
MgErr DeployRTProjectFromPaths(const std::vector<PathRef>& libraries, const std::string& address, RTDeployment how);
