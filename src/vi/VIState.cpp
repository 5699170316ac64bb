/*
 * Answers questions about a VI from its state words, its flags and, for panel data, the settings
 * record that it shares with its clones. Nothing here changes the VI.
 */
#include "vi/VIState.h"

#include "vi/VI.h"
#include "vi/VISettings.h"

bool IsReservable(const VirtualInstrument& vi) {
    if (vi.GetInstrState() & viShowsOtherValues) return false;
    // A suspended call is no run of its own: callers aren't told when it ends.
    const bool runsByItself = (vi.GetExecState() & (kVIRuns | kVIIsIdle)) == kVIRuns;
    // A reentrant master can be reserved even while it runs by itself; a clone in that state
    // can't.
    return !runsByItself || (vi.IsReentrant() && !vi.IsClone());
}

bool IsDebugCapable(const VirtualInstrument& vi) {
    return vi.GetInstrState() & viDebugCapable && !vi.IsStatechartVI();
}

bool NeedsPanelData(const VirtualInstrument& vi) {
    const VISettingsRecord& settings = vi.Settings();
    // Bindings count as soon as they are known to be present, even if they haven't been loaded.
    return vi.flags & viNeedsPanelData || vi.flags3 & vi3NeedsPanelData || settings.bindings1.Exist() ||
           settings.bindings2.Exist();
}

bool IsMalleableInstance(const VirtualInstrument* vi) {
    return vi && vi->flags7 & vi7MalleableInstance;
}

uint32_t GetVIStateBits(const VirtualInstrument& vi) {
    uint32_t bits = 0;
    // A mask of several bits gives a single bit: either bit of 0x180 in flags6 is enough for 0x20.
    const auto add = [&bits](uint32_t bit, auto flags) { bits |= flags ? bit : 0; };
    add(0x2, vi.flags4 & MakeVIFlags4(0x21));
    add(0x4, vi.flags5 & MakeVIFlags5(0x100000));
    add(0x8, vi.flags & viIsLocked);
    add(0x10, vi.flags6 & MakeVIFlags6(0x8));
    add(0x20, vi.flags6 & MakeVIFlags6(0x180));
    add(0x40, vi.flags4 & MakeVIFlags4(0x80000000));
    add(0x80, vi.flags6 & MakeVIFlags6(0x200));
    add(0x100, vi.flags5 & MakeVIFlags5(0x20000));
    return bits;
}
