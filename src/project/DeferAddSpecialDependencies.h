// Work that adds or changes many items of a project goes into such a scope: their special dependencies are then added
// once, when the outermost scope ends. The scopes on one project belong to one thread at a time.
#pragma once
#include "mgcore/MgTypes.h"

class IProject;

class DeferAddSpecialDependencies {
public:
    // target: the project's data, null for none. skip: this scope's end never starts the postponed work.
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

bool IsDeferralSwitchedOff();  // projects then postpone nothing
