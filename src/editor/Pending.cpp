// Answers for what this component does not have yet. Whoever builds the real thing removes its lines here.
#include "data/Above.h"
#include "editor/ColorMenu.h"
#include "editor/RunTimeMenus.h"
#include "execsupp/Above.h"
#include "execsys/PanelTransfer.h"
#include "mgcore/DebugStream.h"

// Nobody knows what charts show.
QXEditor* GetQXEditor() {
    return nullptr;
}

// There is no dialog yet that could tell of errors: the log does, and the program goes on.
bool UserSeesErrors() {
    return GetFrontPanelExec() != nullptr;
}
void ShowAutomaticErrorReport(const UnhandledError& error) {
    DbgMsg(kDWarn) << "Error " << error.code << " in " << error.callers.c_str() << ": " << error.source.c_str();
}

// No colors can be picked yet.
ColorPickContext::ColorPickContext(ObjectHeap* objectHeap, DoitStep objectPath, ActionRecord& request)
    : heap(objectHeap), path(objectPath), record(request) {
    InitHeapWatcher(&watcher, heap, 0);
}
ColorPickContext::~ColorPickContext() {
    ReleaseHeapWatcher(&watcher);
}
void ColorMenuSetup(uint32_t, uint32_t, uint32_t, ColorMenuCallback, void*) {}
int32_t ColorMenuFinish(int32_t, int32_t, ObjectHeap*) {
    return 0;
}
void ColorMenuSetupForObject(ColorPickContext*) {}
int32_t ColorMenuPopUpForObject(ObjectHeap*, DoitStep, ActionRecord&, bool* cancelled) {
    if (cancelled) *cancelled = true;
    return 0;
}
MgErr ColorMenuCreate(int32_t, const uint32_t (&)[4], uint32_t) {
    return kErrNotSupported;
}
void ColorMenuShutdown() {}

// Programs have no menus yet.
MgErr NewPopUpMenuRef(BaseMenu*, uint32_t, ObjectHeap*, BasicObject*, uint32_t* ref) {
    *ref = 0;
    return kErrNotSupported;
}
void MenuRefRelease(uint32_t) {}
