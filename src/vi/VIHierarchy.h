// Finds out what a VI calls, directly and indirectly, and what calls it. The VI's settings list its direct callers and
// callees. UI thread only.
#pragma once
#include <vector>

class DataSpace;
class LinkObj;
class VirtualInstrument;

// Flags the VI and all its callees. The callees of a VI that already has the flag are skipped.
void FlagCalleeHierarchy(VirtualInstrument& vi);

// True when calls lead from one VI to the other. Both may be the same VI.
bool CallsLeadTo(VirtualInstrument& from, VirtualInstrument& to);
// Finds the VIs in a recursion: those that the VI calls, directly or indirectly, and that call it in turn, including
// itself. Empty when the VI isn't recursive. With a method of a class: the VIs that lead to any VI which a call of the
// method may run.
enum CycleOptions : uint32_t { kFollowSubVIs = 1, kFollowStaticRefs = 2 };
std::vector<VirtualInstrument*> FindRecursiveCycle(VirtualInstrument& vi, uint32_t options = kFollowSubVIs,
                                                   const LinkObj* method = nullptr);

enum MarkTreeOptions : uint32_t { kMarkWithinContext = 0x20 };
// Gives flags to the link objects of a VI and of all that it uses, or with upward of all that use it. Instances of
// other VIs and clones are followed, but don't get the flags. Answers how many objects got them. Throws when memory
// runs out; then none has got them.
uint32_t MarkTreeMembers(VirtualInstrument& root, uint64_t setFlags, uint32_t options, bool skipUnsupported,
                         bool upward);

bool IsParallelDSOfVI(const VirtualInstrument& vi, const DataSpace* dataSpace);  // its own data space, or a clone's
