// The thread that watches the sockets of all connections. A condition is reported once and must then be asked for
// again. Times are watched, too: each socket has one, which also comes once.
#pragma once
#include "mgcore/MgTypes.h"

enum NotifyEvent : uint32_t { kNotifyReadable = 1, kNotifyWritable = 2, kNotifyTime = 8 };

// On the monitor's thread, without a lock.
using NotifyProc = void (*)(uint32_t cookie, uint32_t events);

MgErr InitNotify(NotifyProc proc);
void UninitNotify();  // waits 5 s at most for the thread

// Whether the caller is the monitor's thread: waiting for a socket there would be for ever.
bool IsNotifyThread();

// Cookies name the sockets. The other functions do nothing for one that is not known (any more).
MgErr StartNotify(int descriptor, uint32_t cookie);  // 128 when there are too many
void StopNotify(uint32_t cookie);                    // while the socket is still open

enum NotifyOp { kWatchReadable, kWatchWritable, kIgnoreReadable, kIgnoreWritable };
MgErr ModifyNotify(uint32_t cookie, NotifyOp operation);
// At this time of MonotonicMs() or earlier: who asks looks at the clock. Earlier times replace later ones.
void NotifyAt(uint32_t cookie, int64_t dueMs);
