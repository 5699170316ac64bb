// Makes VIs out of what their files hold.
#pragma once
#include "linker/LoadState.h"

class VirtualInstrument;

// Finds the file of a VI, and makes a source of it, which the caller passes on. The identity gets the path, and the
// name that the file says. 7: there is none; 43: the user gave up.
MgErr LocateVISource(LinkIdentity* identity, uint32_t fileType, LoadState& load, LoadInstrumentSource** source);
bool HoldsVI(LinkIdentity identity);                                         // it asks nobody, and looks nowhere else
MgErr OpenCopyAsResFile(const uint8_t* bytes, size_t size, uint32_t* file);  // to be read
// With everything that the VI uses. It takes the source, unless kLoadKeepsSource is set, and clears the variable. Null,
// and an error, when it fails.
VirtualInstrument* LoadInstrument(MgErr* err, const LinkIdentity& identity, LoadInstrumentSource** source,
                                  LoadState& load);
// All VIs of a source, which stays the caller's, step by step, so that they find each other. The first one; null when
// that fails. The last error of any.
VirtualInstrument* BatchedLoadInstrument(MgErr* err, const LinkIdentity& identity, LoadInstrumentSource& source,
                                         LoadState& load);
void ReleaseLoadSource(LoadInstrumentSource** source);  // closes one that nobody took; there may be none
struct OwnLoadSource {
    OwnLoadSource() = default;
    ~OwnLoadSource() { ReleaseLoadSource(&its); }
    OwnLoadSource(const OwnLoadSource&) = delete;
    OwnLoadSource& operator=(const OwnLoadSource&) = delete;
    LoadInstrumentSource* its = nullptr;
};
