// Objects stay where they are: only whoever edits a panel moves them.
#include "actions/Grabbing.h"

uint32_t GrabObjects(ObjectHeap*, DoitStep, ActionRecord&) {
    return 0;
}
