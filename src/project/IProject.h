// The part of projects that other components use.
#pragma once
#include "mgcore/MgTypes.h"

class IProject {
public:
    // Postpones the work on special dependencies of a project's data, or ends a postponement. The last end does the
    // work, unless skip is set. Answers the number of open postponements; 1, without doing anything, while postponing
    // is switched off.
    virtual uint32_t DeferSpecialDependencies(void* project, bool begin, bool skip) = 0;

protected:
    ~IProject() = default;
};

IProject* GetProjectImpl();  // project: a CProject
