// Answers for what this component does not have yet. Whoever builds the real thing removes its lines here.
#include "data/Above.h"
#include "heapobjs/PropCall.h"
#include "server/ObjectRefs.h"
#include "typedesc/ObjectClassIds.h"

const char* ObjectClassIdText(uint16_t) {
    return nullptr;
}

// Panels are neither shown to other machines nor on those of real-time targets.
RemotePanelInterface* GetRemotePanelInterface() {
    return nullptr;
}
RTProtocolInterface* GetRTProtocolInterface() {
    return nullptr;
}
