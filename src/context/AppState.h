// Whether the application is ending, and the log in which it tells what it does.
#pragma once
#include <cstdint>

// 0: it isn't. The state is set while the user is still asked, and set back when he cancels.
uint32_t GetAppQuitState();
void SetAppQuitState(uint32_t state);  // a new one forgets the answer below

// The user is asked once about the programs that still run. set: keep this answer, which only works while the
// application is ending; else: get it. False when there is none.
bool QXQuitTimeUserResponseForRunningVIs(int32_t* response, bool set);

// What the file of the application says of it, and whoever built it: see appcore/AppTrailer.h. Set before it starts.
constexpr uint32_t kStartsDebugServer = 0x8;
uint32_t GetAppStartFlags();
void SetAppStartFlags(uint32_t flags);

bool IsRTTarget();  // by the setting RTMode: this machine runs what its host sends

// A line of the status log, which begins anew with each process; the previous one stays beside it. Formatted as by
// SPrintf and at most 1000 bytes long. Any thread may write.
void WriteStatusMessage(const char* format, ...);
