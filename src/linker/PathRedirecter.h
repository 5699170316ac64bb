// Installed components keep files in folders of their own, and programs name them as if they lay in the application's.
// The files ComponentSpecifications/*.ini there say which folders these are, while the setting enableFileRedirection is
// on.
#pragma once
#include "mgcore/PathRef.h"

enum class Redirection {
    kToComponent = 0,    // for a path in the application's folder: the file that a component has, if there is one
    kToApplication = 1,  // for one in a component's folder
};
bool IsRedirectionActive();
PathRef RedirectPath(const PathRef& path, Redirection direction);  // the same path when no component has it
