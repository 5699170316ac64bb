// Open such a scope around work that adds or changes many items of a project: their special dependencies are then added
// only once, when the outermost scope ends. The scopes on one project belong to one thread at a time.
#pragma once
#include "mgcore/MgTypes.h"

class IProject;

class DeferAddSpecialDependencies {
public:
    // target: the project's data; null does nothing. skip: the end of this scope doesn't start the postponed work.
    DeferAddSpecialDependencies(void* target, IProject* project, bool skip);
    ~DeferAddSpecialDependencies() { End(); }
    DeferAddSpecialDependencies(const DeferAddSpecialDependencies&) = delete;
    DeferAddSpecialDependencies& operator=(const DeferAddSpecialDependencies&) = delete;
    void End();

private:
    void* m_target;  // null once the scope has ended
    IProject* m_project;
    bool m_skip;
};

bool IsDeferralSwitchedOff();  // true: projects postpone nothing
