// Answers for what this component does not have yet. Whoever builds the real thing removes its lines here.
#include "linker/LinkInfo.h"
#include "linker/LinkOwner.h"
#include "linker/PackedLibrary.h"
#include "linker/VILoad.h"

uint64_t LinkOwnerContext(const void*) {
    return 0;
}

MgErr LoadPackedLibraryTypes(ResChain&, uint64_t, uint32_t, TMTypeList*) {
    return 15;
}

VirtualInstrument* LoadVIByIdentity(const LinkIdentity&, uint64_t, MgErr* err, bool* wasInMemory,
                                    LoadInstrumentSource**) {
    *err = kErrNotSupported;
    if (wasInMemory) *wasInMemory = false;
    return nullptr;
}
MgErr CoreInstLoadMethod(const LinkIdentity&, uint32_t, LoadState&, VirtualInstrument** vi, LoadInstrumentSource**) {
    *vi = nullptr;
    return kErrNotSupported;
}
VILinkObj* LoadVILinkObj(MgErr* err, const LinkIdentity&, uint32_t, LoadState&) {
    *err = kErrNotSupported;
    return nullptr;
}

MgErr ReadVILinkInfo(QXDataReader&, const LinkIdentity&, std::vector<LinkTarget>*) {
    return kErrNotSupported;
}
