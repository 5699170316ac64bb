// The thread that watches the sockets of all connections. A condition is reported once, and must then be asked for
// again. Each socket can also have a time at which it is reported, once.
#pragma once
#include "mgcore/MgTypes.h"

enum NotifyEvent : uint32_t { kNotifyReadable = 1, kNotifyWritable = 2, kNotifyTime = 8 };

// Called on the monitor's thread, without a lock.
using NotifyProc = void (*)(uint32_t cookie, uint32_t events);

MgErr InitNotify(NotifyProc proc);
void UninitNotify();  // waits up to 5 s for the thread

// Whether the caller is the monitor's thread, which must never wait for a socket.
bool IsNotifyThread();

// Cookies name the sockets. Functions with an unknown cookie do nothing.
MgErr StartNotify(int descriptor, uint32_t cookie);  // kErrTooManySockets when there are too many
uint32_t MostSockets();                              // that can be watched
void StopNotify(uint32_t cookie);                    // call it before the socket is closed

enum NotifyOp { kWatchReadable, kWatchWritable, kIgnoreReadable, kIgnoreWritable };
MgErr ModifyNotify(uint32_t cookie, NotifyOp operation);
// Has the socket reported at this time of MonotonicMs(), or earlier: the receiver checks the clock. Earlier times
// replace later ones.
void NotifyAt(uint32_t cookie, int64_t dueMs);
