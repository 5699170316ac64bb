// How a loaded program becomes ready to run: its data space gets what compiled code expects to find there.
#pragma once
#include "execsys/DSHeader.h"
#include "qxrt/Execution.h"

enum CodeOperation : uint32_t {  // places in CProcs; what is null happens in the usual way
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
F* CodeOperationOf(const DSHeader* program, CodeOperation operation) {  // null: in the usual way
    return program->cprocs ? reinterpret_cast<F*>(program->cprocs->operations[operation]) : nullptr;
}

constexpr uint32_t kDSCodeInfoWords = 51;
// What the compiler says of the data space, in numbers of 32 bits; null when it says nothing.
uint32_t* GetDSCodeInfo(const DSHeader* program);
// Whether the value tells about the program itself; what it calls is written there while it is linked.
bool IsCodeTable(const DSHeader* program, uint32_t index, bool withCalls);
// Where an item of the type map lies; 0 for one that is missing, has less room, or lies where what is looked for can't.
uint32_t DSItemOffset(const DSHeader* program, uint32_t index, uint64_t size, size_t alignment);

// Gives a program the priority and the execution system that its VI asks for, and then has its code initialised. 2:
// there is no code to do that. Nothing happens for VIs that never run.
MgErr DSSetUpRunQueue(DSHeader* program);
// What the VI's settings say of its panel when it is called: that it opens, and closes again. On the UI thread.
void ApplyVIOptions(DSHeader* program);
void UpdatePanelService(DSHeader* program);  // whether calls have to ask for such things, and for their debugger
// Which of the ways to enter a program its callers take. 0 and 2: as a clone, 4: in a shared clone; the even ones and
// the odd one before them differ in being a subroutine.
uint8_t RunCategory(const DSHeader* program);
// The program's values are to give back memory after its run. Whether it is a subroutine; then its caller sees to it.
bool FlagAnxiousDeallocVarProc(DSHeader* program);
