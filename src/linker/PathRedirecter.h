// Installed components keep files in folders of their own, and programs name them as if they lay in the application's.
// The files ComponentSpecifications/*.ini there say which folders these are, while the setting enableFileRedirection is
// on.
#pragma once
#include <vector>

#include "mgcore/PathRef.h"

enum class Redirection {
    kToComponent = 0,    // for a path in the application's folder: the file that a component has, if there is one
    kToApplication = 1,  // for one in a component's folder
};
class ComponentFolders {
public:
    explicit ComponentFolders(const PathRef& application);  // reads its files
    PathRef Redirect(const PathRef& path, Redirection direction) const;
    bool IsEmpty() const { return m_components.empty(); }

private:
    const PathRef m_application;
    std::vector<PathRef> m_components;  // in the order of the files' names
};

// Of the application itself; read once.
bool IsRedirectionActive();
PathRef RedirectPath(const PathRef& path, Redirection direction);  // the same path when no component has it
