// How a loaded program becomes ready to run: its data space gets what compiled code expects to find there.
#pragma once
#include "execsys/DSHeader.h"
#include "qxrt/Execution.h"

enum CodeOperation : uint32_t {  // indices of CProcs::operations; the engine does the usual thing for a null operation
    kDisposeCode = 4,
    kInitCode = 5,
    kLoadCode = 6,
    kReportError = 8,
    kForgetPanelInput = 16,
    kPrepareStart = 17,
    kMainBlockSize = 19,
    kInflate = 20,
    kDeflate = 21,
    kShrink = 22,
    kCopyInvariants = 24,
    kInitCProcs = 28,
    kRunProcCount = 29,
};
template <class F>
F* CodeOperationOf(const DSHeader* program, CodeOperation operation) {  // null: the engine does the usual thing
    return program->cprocs ? reinterpret_cast<F*>(program->cprocs->operations[operation]) : nullptr;
}

constexpr uint32_t kDSCodeInfoWords = 51;
// The compiler's description of the data space, in numbers of 32 bits; null without one.
uint32_t* GetDSCodeInfo(const DSHeader* program);
// Whether the value is one of the tables that describe the program. withCalls: also the table of its calls, which is
// written while the program is linked.
bool IsCodeTable(const DSHeader* program, uint32_t index, bool withCalls);
// The offset of an item of the type map; 0 for an item that is missing, too small, or badly aligned.
uint32_t DSItemOffset(const DSHeader* program, uint32_t index, uint64_t size, size_t alignment);

// Gives a program the priority and the execution system that its VI asks for, and then has its code initialised.
// kErrNoMemory: the program has no code for that. Does nothing for VIs that never run.
MgErr DSSetUpRunQueue(DSHeader* program);
// Copies the VI's settings for calls into the header: whether the panel opens, and closes again. On the UI thread.
void ApplyVIOptions(DSHeader* program);
void UpdatePanelService(DSHeader* program);  // updates whether calls have to ask for the panel or the debugger
// The way in which callers enter the program. 0 and 2: as a clone, 4: in a shared clone; the odd numbers are those of
// subroutines, each above the same way for other programs.
uint8_t RunCategory(const DSHeader* program);
// Has the program's values give back memory after its run. True for a subroutine, whose caller has to do that.
bool FlagAnxiousDeallocVarProc(DSHeader* program);
