// Makes VIs from their files.
#pragma once
#include "linker/LoadState.h"

class VirtualInstrument;

// Finds the file of a VI, and makes a source of it for the caller. The identity gets the path, and the name in the
// file. kErrNotFound: there is no such file; kErrCancelled: the search was given up.
MgErr LocateVISource(LinkIdentity* identity, uint32_t fileType, LoadState& load, LoadInstrumentSource** source);
// Shows no dialog, and only looks at the VI's path.
bool HoldsVI(LinkIdentity identity);
// For a VI that is opened by its path. When another one in memory is called like its file, the identity gets the name
// in the file, which has that of its library in front.
LinkIdentity IdentityOfVIFile(Path path, uint64_t context);
MgErr OpenCopyAsResFile(const uint8_t* bytes, size_t size, uint32_t* file);  // the file can only be read
// Loads a VI with all its callees. Takes the source and clears the variable, unless kLoadKeepsSource is set. Null, and
// an error, when it fails.
VirtualInstrument* LoadInstrument(MgErr* err, const LinkIdentity& identity, LoadInstrumentSource** source,
                                  LoadState& load);
// Loads all VIs of a source, which stays the caller's, step by step, so that they find each other. Answers the first
// VI; null when that fails. *err: the last error of any VI.
VirtualInstrument* BatchedLoadInstrument(MgErr* err, const LinkIdentity& identity, LoadInstrumentSource& source,
                                         LoadState& load);
void ReleaseLoadSource(LoadInstrumentSource** source);  // closes a source that no load has taken; may be null
struct OwnLoadSource {
    OwnLoadSource() = default;
    ~OwnLoadSource() { ReleaseLoadSource(&its); }
    OwnLoadSource(const OwnLoadSource&) = delete;
    OwnLoadSource& operator=(const OwnLoadSource&) = delete;
    LoadInstrumentSource* its = nullptr;
};
