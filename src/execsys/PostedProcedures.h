// The operations behind the numbers of posted procedures; their owners register them when they start.
#pragma once
#include <memory>

#include "qxrt/PostedProcedures.h"

constexpr int32_t kPostedProcs = 18;

// 0 when it is done; otherwise it goes on, and ends with PostedProcRecFire.
using ExecPostedProc = uint32_t (*)(PostedProcBlock* block);
MgErr RegisterExecPostedProc(int32_t number, ExecPostedProc procedure);  // 1 for null and for other numbers

// Whether the program still waits for it: not when it was aborted, or its memory has gone. Then the block has, too.
bool PostedProcRecIsValid(const PostedProcRecord* record);
void PostedProcRecFire(PostedProcRecord* record);  // raises "done" when somebody waits, and frees the record

// Whether one is at work on the UI thread for the VI, or for what that has called: its memory stays meanwhile. Who asks
// wants to close it, which is tried again afterwards.
bool IsKeptByPostedProc(const VirtualInstrument& vi);
// Of such a VI that goes nevertheless, as clones do with their callers: it is freed afterwards.
void KeepForPostedProc(const VirtualInstrument& vi, std::shared_ptr<void> memory);

void ForgetPostedProcs(const DSHeader* program);  // before its memory goes
