// Answers for what this component does not have yet. Whoever builds the real thing removes its lines here.
#include "saveload/LoadInstrument.h"

MgErr LocateVISource(LinkIdentity*, uint32_t, LoadState&, LoadInstrumentSource**) {
    return kErrNotSupported;
}
VirtualInstrument* LoadInstrument(MgErr* err, const LinkIdentity&, LoadInstrumentSource**, LoadState&) {
    *err = kErrNotSupported;
    return nullptr;
}
void ReleaseLoadSource(LoadInstrumentSource**) {}
