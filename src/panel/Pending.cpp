// Answers for what this component does not have yet. Whoever builds the real thing removes its lines here.
#include "heapobjs/PropCall.h"
#include "panel/Toolbar.h"
#include "panel/VIStringsImport.h"
#include "panel/WindowState.h"
#include "qxrt/Images.h"
#include "saveload/Above.h"

MgErr ImportStringsIntoVI(VirtualInstrument*, Path, uint32_t, Path) {
    return kErrNotSupported;
}

// Panels have no methods of their own yet.
uint32_t HandlePanelMethod(BasicObject*, MethodCall& call) {
    return call.Fail(kErrNotSupported);
}

// Nothing surrounds a panel.
uint16_t ComputeWindowOptions(const ObjectHeap*) {
    return 0;
}
bool ToolbarWorksWhileHeld(ObjectHeap*, Point) {
    return false;
}
void DrawToolbar(ObjectHeap*, const Rect&) {}
bool ToolbarMouseDown(ObjectHeap*, const WEvent&) {
    return false;
}
