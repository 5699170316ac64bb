// Nothing can be dragged yet, and no shortcut menu opens.
#include "actions/Grabbing.h"
#include "actions/ShortcutMenus.h"

uint32_t GrabObjects(ObjectHeap*, DoitStep, ActionRecord&) {
    return 0;
}
uint32_t ShowShortcutMenu(ObjectHeap*, DoitStep, ActionRecord&) {
    return 0;
}
