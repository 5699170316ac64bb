// The operations behind the numbers of posted procedures. The parts of the engine that do them register them at the
// start.
#pragma once
#include <memory>

#include "qxrt/PostedProcedures.h"

constexpr int32_t kPostedProcs = 18;

// Answers 0 when the operation is done. Otherwise it goes on, and ends with PostedProcRecFire.
using ExecPostedProc = uint32_t (*)(PostedProcBlock* block);
// kErrBadArg for null and for an unknown number.
MgErr RegisterExecPostedProc(int32_t number, ExecPostedProc procedure);

// Whether the program still waits for the procedure: false when it was aborted, or when its memory, and so the block,
// has gone.
bool PostedProcRecIsValid(const PostedProcRecord* record);
// Tells the program that the procedure is done, if it still waits, and frees the record.
void PostedProcRecFire(PostedProcRecord* record);

// Whether a procedure on the UI thread works for the VI, or for a program that the VI has called: its memory stays
// meanwhile. The question counts as a wish to close the VI, which is tried again afterwards.
bool IsKeptByPostedProc(const VirtualInstrument& vi);
// Keeps the memory of such a VI that goes all the same, as clones do with their callers. It is freed after the
// procedure.
void KeepForPostedProc(const VirtualInstrument& vi, std::shared_ptr<void> memory);

void ForgetPostedProcs(const DSHeader* program);  // call it before the program's memory goes
