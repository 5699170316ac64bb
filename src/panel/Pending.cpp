// Answers for what this component does not have yet. Whoever builds the real thing removes its lines here.
#include "heapobjs/PropCall.h"
#include "qxrt/Images.h"
#include "saveload/Above.h"

// Panels have no methods of their own yet.
uint32_t HandlePanelMethod(BasicObject*, MethodCall& call) {
    return call.Fail(kErrNotSupported);
}
