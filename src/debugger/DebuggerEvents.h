// Events about VIs that are being debugged, of the kinds kVIPaused to kSingleNodeExecComplete: see vi/Notifications.h.
#pragma once
#include "vi/Notifications.h"

struct DebuggerEvent : NotificationEvent {
    // kShowBreakObj: the object, and 1 for a node. kStartHiliting: the previous node, and the node. kSubVICall: 1 for
    // the beginning of the call, the calling node, and the callee's VIDebugger::Id. kSingleNodeExecComplete: the node.
    const uint32_t numbers[3];
    DebuggerEvent(NotificationKind news, VirtualInstrument* of, uint32_t first = 0, uint32_t second = 0,
                  uint32_t third = 0)
        : NotificationEvent{news, of}, numbers{first, second, third} {}
};
