// Installed components keep files in folders of their own, but programs name these files as if they were in the
// application's folder. The files ComponentSpecifications/*.ini there tell the components' folders. This works while
// the setting enableFileRedirection is on.
#pragma once
#include <vector>

#include "mgcore/PathRef.h"

enum class Redirection {
    kToComponent = 0,    // from the application's folder to a component that has the file
    kToApplication = 1,  // from a component's folder to the application's
};
class ComponentFolders {
public:
    explicit ComponentFolders(const PathRef& application);  // reads the files that name the components' folders
    PathRef Redirect(const PathRef& path, Redirection direction) const;
    bool IsEmpty() const { return m_components.empty(); }

private:
    const PathRef m_application;
    std::vector<PathRef> m_components;  // folders, in the order of the files' names
};

// Redirection in the application's own folder. The setting and the files are read once.
bool IsRedirectionActive();
PathRef RedirectPath(const PathRef& path, Redirection direction);  // the same path when no component has the file
