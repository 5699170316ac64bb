// What a VI calls, itself and through others, and what calls it. For its own callers and callees see its settings. UI
// thread only.
#pragma once
#include <vector>

class DataSpace;
class LinkObj;
class VirtualInstrument;

// Flags the VI and all below it. What has the flag already is not entered.
void FlagCalleeHierarchy(VirtualInstrument& vi);

// Whether calls lead from the one to the other, which may be the same.
bool CallsLeadTo(VirtualInstrument& from, VirtualInstrument& to);
// Those that the VI calls, itself or through others, and that call it in the same way: itself among them. None when it
// doesn't call itself. With a method of a class: those that lead to any VI that a call of that may run.
enum CycleOptions : uint32_t { kFollowSubVIs = 1, kFollowStaticRefs = 2 };
std::vector<VirtualInstrument*> FindRecursiveCycle(VirtualInstrument& vi, uint32_t options = kFollowSubVIs,
                                                   const LinkObj* method = nullptr);

enum MarkTreeOptions : uint32_t { kMarkWithinContext = 0x20 };
// Gives flags to the link objects of a VI and of all that it uses, or with upward of all that use it; instances of
// other VIs and clones are passed, but don't get them. Returns how many did. When memory runs out it throws, and none
// has.
uint32_t MarkTreeMembers(VirtualInstrument& root, uint64_t setFlags, uint32_t options, bool skipUnsupported,
                         bool upward);

bool IsParallelDSOfVI(const VirtualInstrument& vi, const DataSpace* dataSpace);  // the VI's own one, or a clone of it
