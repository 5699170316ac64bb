// Answers for what this component does not have yet. Whoever builds the real thing removes its lines here.
#include "protocols/RemoteChannel.h"

// VIs have no mirrors.
RemoteObj* FindMirroredVI(const VirtualInstrument&) {
    return nullptr;
}
std::shared_ptr<const RMethod> MakeValueMethod(const VINotificationEvent&) {
    return nullptr;
}
