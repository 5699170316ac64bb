// Modules hear of changed items later, all at once: of each library and each file only once for a kind of change.
//
//     const ProjectChangeBatch batch;  // nothing is told before its end
//     DeferChanges(*item, kItemChangeFile);
//
// For the UI thread.
#pragma once
#include "mgcore/MgTypes.h"

class CProjectItem;

enum ItemChangeKind : int32_t { kItemWasAdded = 4, kItemHasChanged = 6 };

// forced: tells the change even while the project is being made, and for every item of a library.
void DeferChanges(CProjectItem& item, int32_t kind, bool recursive = false, bool forced = false);
void TellDeferredChanges();  // tells them at once

class ProjectChangeBatch {
public:
    ProjectChangeBatch();
    ~ProjectChangeBatch();
    ProjectChangeBatch(const ProjectChangeBatch&) = delete;
    ProjectChangeBatch& operator=(const ProjectChangeBatch&) = delete;
};

// Open one while a program works on projects: its changes aren't told to modules. A pause lets changes be told within
// such a call.
class ProjectCallScope {
public:
    ProjectCallScope();
    ~ProjectCallScope();
    ProjectCallScope(const ProjectCallScope&) = delete;
    ProjectCallScope& operator=(const ProjectCallScope&) = delete;
};
class ProjectCallPause {
public:
    ProjectCallPause();
    ~ProjectCallPause();
    ProjectCallPause(const ProjectCallPause&) = delete;
    ProjectCallPause& operator=(const ProjectCallPause&) = delete;

private:
    const uint32_t m_calls;
};
uint32_t CountProjectCalls();
