// Answers for what this component does not have yet. Whoever builds the real thing removes its lines here.
#include "data/Above.h"
#include "heapobjs/PropCall.h"
#include "server/ObjectRefs.h"
#include "typedesc/ObjectClassIds.h"

const char* ObjectClassIdText(uint16_t) {
    return nullptr;
}

// There are no real-time targets.
RTProtocolInterface* GetRTProtocolInterface() {
    return nullptr;
}
