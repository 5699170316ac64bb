// News of VIs that are debugged: the kinds from kVIPaused to kSingleNodeExecComplete of vi/Notifications.h.
#pragma once
#include "vi/Notifications.h"

struct DebuggerEvent : NotificationEvent {
    // kShowBreakObj: the object, and 1 for a node. kStartHiliting: the node before, and the node. kSubVICall: 1 for its
    // begin, the node that calls, and the callee's VIDebugger::Id. kSingleNodeExecComplete: the node.
    const uint32_t numbers[3];
    DebuggerEvent(NotificationKind news, VirtualInstrument* of, uint32_t first = 0, uint32_t second = 0,
                  uint32_t third = 0)
        : NotificationEvent{news, of}, numbers{first, second, third} {}
};
