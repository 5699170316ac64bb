// What a VI depends on: the VIs that it uses, those whose code is inlined in its own, and the malleable VI that it is
// an instance of. UI thread only.
#pragma once
#include <set>
#include <vector>

#include "linker/LinkIdentity.h"

class LinkObj;
class LinkRef;
class VirtualInstrument;

struct DependencyOptions {
    bool deep = true;  // includes indirect dependencies
    bool root = false, missing = false;
    // Include VIs that are named but not called.
    bool unsupported = false, globals = false, controls = false, standard = false;
    bool hidden = false;  // includes private members of packed libraries
    bool others = false;  // includes items that only a library or a class leads to, but not those libraries and classes
};
// Missing items are only in the list of identities. Either list may be null; kErrGeneric when both are.
MgErr GetVIDependencies(LinkObj& root, const DependencyOptions& options, std::set<LinkIdentity>* identities,
                        std::vector<LinkObj*>* objects);

// Lists all VIs whose code is inlined in this VI, also indirectly.
std::vector<VirtualInstrument*> GetInlineCallees(const VirtualInstrument& vi);
enum InlineObstacle : int32_t {
    kInlineDebugged = 38,
    kInlineRefused = 39,
    kInlineNotReentrant = 44,
};
// True when the VI's code can be inlined in its callers. reasons, which may be null, gets all obstacles.
bool CanInline(const VirtualInstrument& vi, std::vector<InlineObstacle>* reasons = nullptr);

LinkRef* GetMalleableVILinkRef(const VirtualInstrument& vi);  // null when the VI is no instance
// The malleable VI that an instance was made from; null, and a report, when it isn't in memory. For other VIs: the VI
// itself.
const VirtualInstrument* GetMalleableVI(const VirtualInstrument& vi);
