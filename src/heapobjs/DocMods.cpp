/*
 * Logs notices of changes to a panel heap or a VI, and marks a VI that needs compiling.
 * SetHeapDocMod splits its mask and sends each half through LogHeapDocMod; SetVIDocMod writes its
 * line directly. Only SetVICompileNeeded changes the state of a VI.
 */
#include "heapobjs/DocMods.h"

#include <string>

#include "debugger/ErrorTools.h"
#include "heapobjs/OHExtension.h"
#include "vi/VI.h"

static void LogHeapDocMod(const ObjectHeap* heap, const VirtualInstrument* vi, uint32_t part, uint32_t shown) {
    constexpr uint32_t kCategories = 0xF0000000;
    const uint32_t categories = part & kCategories;
    // Clearing the lowest set bit leaves something only when two or more of the top four bits are
    // set: 0x60000000 & 0x5FFFFFFF is 0x40000000, but 0x20000000 & 0x1FFFFFFF is 0.
    const bool isMixed = categories & (categories - 1);
    // Most changes aren't logged by default, since programs change their panels all the time.
    if (!part || (!isMixed && !DebugTracesAreRead())) return;
    const std::string name = DbgStringVI(vi);
    if (isMixed)
        DbgMsg(kDWarn) << "Multiple high HeapDocMod bits on in " << DbgFmtNum("0x%08x", part) << " docmodding "
                       << name.c_str();
    DbgMsg(kDPrintf) << "Doc Mod in RT!!!!! vi " << name.c_str() << "  h " << DbgFmtPtr(heap)
                     << "  modMask HeapDocMod:" << DbgFmtNum("0x%08x", part & shown);
}
void SetHeapDocMod(ObjectHeap* heap, uint32_t changes) {
    constexpr uint32_t kOfVI = 0x7FFF8000, kOfHeap = 0x80007FFF;
    const VirtualInstrument* vi = HeapGetVI(heap);
    // The halves don't overlap, and the top bit belongs to the heap's: kHeapChanged, 0x80000001,
    // gives 0 here, which logs nothing, and reaches the log through the next call.
    LogHeapDocMod(heap, vi, changes & kOfVI, 0x0FFF8000);
    LogHeapDocMod(heap, vi, changes & kOfHeap, 0x7FFF);
}

void SetVIDocMod(VirtualInstrument* vi, uint32_t changes) {
    if (vi->IsClone()) {
        DbgMsg(kDWarnInternal) << "Don't set docmods (mask: " << DbgFmtNum("0x%08x", changes) << ") on a clone VI ("
                               << DbgStringVI(vi).c_str() << ").";
        vi = vi->GetMasterVI();
    }
    if (DebugTracesAreRead())
        DbgMsg(kDPrintf) << "Doc Mod in RT!!!!! vi " << DbgStringVI(vi).c_str()
                         << "  modMask VIDocMod:" << DbgFmtNum("0x%08x", changes);
}

// Marks a VI as changed since it was compiled. Its code stays, since there is no compiler here.
void SetVICompileNeeded(VirtualInstrument* vi, uint32_t) {
    if (!vi->GetMasterVI()->GetExecState()) return;
    vi->GetMasterVI()->flags |= viNeedsCompile | viCodeReleased;
    vi->SetExecState(vi->GetExecState());
}
