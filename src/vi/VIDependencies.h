// What a VI is made of besides its own code: what it uses, whose code it has taken in, and the malleable VI of which it
// is an instance. UI thread only.
#pragma once
#include <set>
#include <vector>

#include "linker/LinkIdentity.h"

class LinkObj;
class LinkRef;
class VirtualInstrument;

struct DependencyOptions {
    bool deep = true;  // also what those use that the VI uses
    bool root = false, missing = false;
    // Of the VIs that it names without calling them.
    bool unsupported = false, globals = false, controls = false, standard = false;
    bool hidden = false;  // members that packed libraries keep for themselves
    bool others = false;  // also those to which only a library or a class leads; these themselves aren't told
};
// Missing items are only told by their identities. Either list may be null; 42 when both are.
MgErr GetVIDependencies(LinkObj& root, const DependencyOptions& options, std::set<LinkIdentity>* identities,
                        std::vector<LinkObj*>* objects);

// Whose code the VI has taken into its own, also through others.
std::vector<VirtualInstrument*> GetInlineCallees(const VirtualInstrument& vi);
enum InlineObstacle : int32_t {
    kInlineDebugged = 38,
    kInlineRefused = 39,
    kInlineNotReentrant = 44,
};
// Whether callers may take in its code. reasons, which may be null, gets all that speak against it.
bool CanInline(const VirtualInstrument& vi, std::vector<InlineObstacle>* reasons = nullptr);

LinkRef* GetMalleableVILinkRef(const VirtualInstrument& vi);  // null for what is no instance
// The VI itself when it is no instance; null, and a report, when what it was made from is not in memory.
const VirtualInstrument* GetMalleableVI(const VirtualInstrument& vi);
