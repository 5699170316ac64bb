// Brings VIs into memory by their identity: the door for everybody who wants one.
#pragma once
#include "linker/LinkIdentity.h"

class LoadInstrumentSource;
class LinkRef;
class LoadState;
class VILinkObj;
class VirtualInstrument;

constexpr uint32_t kAnyVIFile = FourCC("VI* ");  // files: of any VI, else the kinds of VI link objects

// The VI in memory, or loaded from its file with everything that it uses; null and an error when it fails. 1000: it is
// just being loaded. flags are those of LoadState. source: where the VI is read from, if the caller knows; the loader
// takes it and clears the pointer. whyNot: gets what is wrong with it, in words, where more is known than the error.
VirtualInstrument* LoadVIByIdentity(const LinkIdentity& identity, uint64_t flags, MgErr* err,
                                    bool* wasInMemory = nullptr, LoadInstrumentSource** source = nullptr,
                                    std::string* whyNot = nullptr);

// The same within a load. 7: no such file; 43: the user gave up; 74: it failed before in this load.
MgErr CoreInstLoadMethod(const LinkIdentity& identity, uint32_t fileType, LoadState& load, VirtualInstrument** vi,
                         LoadInstrumentSource** source = nullptr);
// The link object of a VI that a reference needs: fileType as its link object's kind. Null without an error for others.
VILinkObj* LoadVILinkObj(MgErr* err, const LinkIdentity& identity, uint32_t fileType, LoadState& load);
// What is used is read while its user is, so that a long chain fills the stack. Then the rest of it comes when the
// first one has been read. False when no load is under way, or memory runs out.
bool LoadLater(LinkRef& ref);
