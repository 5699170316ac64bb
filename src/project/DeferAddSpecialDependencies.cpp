#include "project/DeferAddSpecialDependencies.h"

#include "mgcore/DebugStream.h"
#include "project/IProject.h"

namespace {
uint32_t gDeferralSwitch;  // can be set in a debugger; the engine itself never changes it
}

DeferAddSpecialDependencies::DeferAddSpecialDependencies(void* target, IProject* project, bool skip)
    : m_target(project ? target : nullptr), m_project(project), m_skip(skip) {
    if (!project) DbgMsg(kDWarn) << "DeferSpecialDependencies needs IProject";
    if (m_target) project->DeferSpecialDependencies(m_target, true, false);
}

void DeferAddSpecialDependencies::End() {
    if (m_target) m_project->DeferSpecialDependencies(m_target, false, m_skip);
    m_target = nullptr;
}

bool IsDeferralSwitchedOff() {
    return gDeferralSwitch != 0;
}
