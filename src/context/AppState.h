// The state of the application when it ends, and its status log.
#pragma once
#include <cstdint>

// 0: the application isn't ending. The state is set before the user is asked, and reset when he cancels.
uint32_t GetAppQuitState();
void SetAppQuitState(uint32_t state);  // a new state forgets the answer of QXQuitTimeUserResponseForRunningVIs

// Stores or reads the user's answer about programs that still run, so that he is asked only once. set: stores it, which
// works only while the application is ending. False: there is no answer.
bool QXQuitTimeUserResponseForRunningVIs(int32_t* response, bool set);

// The start flags from the application's file, as its builder set them: see appcore/AppTrailer.h. They are set before
// the start.
constexpr uint32_t kStartsDebugServer = 0x8;
uint32_t GetAppStartFlags();
void SetAppStartFlags(uint32_t flags);

bool IsRTTarget();  // the setting RTMode: this machine runs the programs that its host sends

// Writes a line to the status log. Each process begins a new log, and keeps the previous one beside it. The format is
// that of SPrintf; lines have at most 1000 bytes. For any thread.
void WriteStatusMessage(const char* format, ...);
