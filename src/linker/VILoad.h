// Loads VIs by their identities. All other code gets its VIs here.
#pragma once
#include "linker/LinkIdentity.h"

class LoadInstrumentSource;
class LinkRef;
class LoadState;
class VILinkObj;
class VirtualInstrument;

// The type of files with any VI; other types are the kinds of VIs' link objects.
constexpr uint32_t kAnyVIFile = FourCC("VI* ");

// The VI in memory, or loaded from its file with everything that it uses. Null and an error when that fails; error
// kErrNotInThisState: it is being loaded at present. flags are those of LoadState. source: where to read the VI from,
// if the caller knows; the loader takes it and clears the pointer. whyNot: gets the reason in words when more is known
// than the error.
VirtualInstrument* LoadVIByIdentity(const LinkIdentity& identity, uint64_t flags, MgErr* err,
                                    bool* wasInMemory = nullptr, LoadInstrumentSource** source = nullptr,
                                    std::string* whyNot = nullptr);

// The same within a load. Error kErrNotFound: no such file; kErrCancelled: the user gave up; kErrPastEnd: it has failed
// before in this load.
MgErr CoreInstLoadMethod(const LinkIdentity& identity, uint32_t fileType, LoadState& load, VirtualInstrument** vi,
                         LoadInstrumentSource** source = nullptr);
// Loads the VI that a reference needs, and answers its link object. fileType: the kind of that object. For kinds that
// no VI has the answer is null, without an error.
VILinkObj* LoadVILinkObj(MgErr* err, const LinkIdentity& identity, uint32_t fileType, LoadState& load);
// Puts off loading a refee. Refees are loaded while their users are read, so a long chain of them would fill the stack:
// the rest is loaded after the first one has been read. False when no load is under way, or memory runs out.
bool LoadLater(LinkRef& ref);
