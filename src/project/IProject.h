// What the projects offer to the other components.
#pragma once
#include "mgcore/MgTypes.h"

class IProject {
public:
    // Begins or ends a postponement of the work on special dependencies of a project's data. The last end does the
    // work, unless it says skip. Answers how many are open; 1, and does nothing, while nothing may be postponed.
    virtual uint32_t DeferSpecialDependencies(void* project, bool begin, bool skip) = 0;

protected:
    ~IProject() = default;
};

IProject* GetProjectImpl();  // project: a CProject
