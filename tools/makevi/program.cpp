// The compiled code of a VI around its diagram: how it enters and leaves a run, step by step. It can run at any
// address, and calls the engine through a table that is filled when the VI is loaded.
#include "program.h"

#include <cstring>

#include "data/ChartHistory.h"
#include "execsys/Clumps.h"
#include "execsys/CodeProcs.h"
#include "execsys/DataSpace.h"
#include "execsys/PanelTransfer.h"
#include "execsys/Parameters.h"
#include "execsys/VIRuns.h"
#include "heapobjs/Above.h"
#include "qxrt/Arrays.h"
#include "qxrt/Charts.h"
#include "qxrt/MemoryManager.h"
#include "qxrt/TypedData.h"

// The routines of the engine that it calls: module and index of each.
#define ROUTINES(X)                             \
    X(EnQRunQ, 1, 27)                           \
    X(WriteDCOTransferData, 1, 29)              \
    X(VINormalInitCProcsHelper, 1, 40)          \
    X(NormalVIInitProc, 1, 46)                  \
    X(NormalVIDisposeProc, 1, 47)               \
    X(WriteVectStripChartHistoryDataUID, 1, 54) \
    X(ReadDCOTransferData, 1, 55)               \
    X(LatchedBoolTxDataHasBeenRead, 1, 56)      \
    X(InitDisposeProtectedStripChartRec, 1, 57) \
    X(NormalVIRunProc, 1, 60)                   \
    X(FlatHandleResize, 1, 86)                  \
    X(DeflateDataDSTM, 1, 90)                   \
    X(InsertDefDataIntoArray, 1, 141)           \
    X(EnterDS, 1, 408)                          \
    X(ReleaseDS, 1, 409)                        \
    X(AllocOccur, 15, 1)                        \
    X(DeallocOccur, 15, 2)                      \
    X(AllocOccurHdlr, 15, 3)                    \
    X(DeallocOccurHdlr, 15, 4)                  \
    X(OnOccurrenceWithTimeoutForExec, 15, 10)   \
    X(DSNewHClr, 17, 2)                         \
    X(memmove, 17, 6)
#define PLACE(name, module, place) k##name,
#define NUMBER(name, module, place) module << 16 | place,
enum Routine { ROUTINES(PLACE) };

extern "C" {
// They are volatile because the values change after compilation: else the compiler could use the
// numbers written here instead of reading memory. The 0 ends the loop in makevi's MakeBlock().
volatile uint64_t gRoutines[] = {ROUTINES(NUMBER) 0};  // numbers in the file, addresses after loading
volatile int32_t gChart = 0;                           // the offset of the chart's history in the VI's memory,
volatile int32_t gCallee = 0;                          // and that of the called VI's memory
void InitCode(CProcs** code);

// The linker's description of the pointers within the block.
struct Pointer {
    uint64_t place, kind, target;
};
extern uint8_t gBlock[];
extern const Pointer gFirstPointer[], gPointersEnd[];
}
constexpr int32_t kMostTerminals = 28;
#define ENGINE(routine) reinterpret_cast<decltype(&(routine))>(gRoutines[k##routine])

static const FPDCOInfo& Info(DSHeader* program, int32_t terminal) {
    return reinterpret_cast<const FPDCOInfo*>(DSOffsetToPtr(program, program->dcoTableOffset))[terminal];
}
// The cell in the program's memory that points to the terminal's value. TakeParameters() fills it
// at the start of each run, so Value() and what is built on it must wait until then.
static void*& Slot(DSHeader* program, int32_t terminal) {
    return *reinterpret_cast<void**>(reinterpret_cast<uint8_t*>(program) + Info(program, terminal).paramSlot);
}
void* Value(DSHeader* program, int32_t terminal) {
    return Slot(program, terminal);
}
void ShowValue(DSHeader* program, int32_t terminal) {
    // Also in a call: the panel may be open beside that of the caller.
    const int32_t mode = program->showsWrites ? kWriteFromDiagram : kWriteFromDiagramAlways;
    ENGINE(WriteDCOTransferData)(program, terminal, Value(program, terminal), mode, nullptr, nullptr, 0);
}
// Whether a terminal has a value of the program's own. A call may use values of the caller instead of those of the
// controls; without a caller the program keeps its values in cells of its own.
static bool IsOwn(DSHeader* program, int32_t terminal) {
    const auto* const value = static_cast<uint8_t*>(Value(program, terminal));
    const FPDCOInfo& control = Info(program, terminal);
    const auto* const start = reinterpret_cast<uint8_t*>(program);
    return value == start + control.dataOffset || value == start + control.secondOffset;
}
void TakeValue(DSHeader* program, int32_t terminal) {
    // A caller's value mustn't be overwritten with that of the control.
    if (!IsOwn(program, terminal)) return;
    ENGINE(ReadDCOTransferData)(program, terminal, Value(program, terminal), kReadForDiagram, nullptr, nullptr);
}
void TakeButton(DSHeader* program, int32_t terminal) {
    TakeValue(program, terminal);
    auto* const buffer =
        reinterpret_cast<TransferBuffer*>(reinterpret_cast<uint8_t*>(program) + Info(program, terminal).bufOffset);
    const uint8_t value = *static_cast<uint8_t*>(Value(program, terminal));
    // Reported only for a pressed button of the program's own, and after the value was taken: once
    // it counts as read, the engine may release the button.
    if (value && IsOwn(program, terminal))
        ENGINE(LatchedBoolTxDataHasBeenRead)(program, terminal, buffer, nullptr, 0, 1, 1);
}
void AddToChart(DSHeader* program, double value) {
    ENGINE(WriteVectStripChartHistoryDataUID)(program, &value, 1, gChart, 0, nullptr, 0, 0);
}

// Compilers insert calls of these functions.
void* memcpy(void* to, const void* from, size_t size) {
    return ENGINE(memmove)(to, from, size);
}
void* memset(void* to, int value, size_t size) {
    // Without volatile the compiler could recognise the loop as memset and replace it by a call of
    // this very function.
    for (auto* at = static_cast<volatile uint8_t*>(to); size; size--) *at++ = static_cast<uint8_t>(value);
    return to;
}

// The resize comes first and may move the text, so the handle is followed only afterwards. With
// count = 0 it ends there, and nothing is written through the handle.
MgErr SetText(LStrHandle* text, const char* bytes, int32_t count) {
    auto* const handle = reinterpret_cast<UHandle*>(text);
    const MgErr err = ENGINE(FlatHandleResize)(1, sizeof(int32_t), handle, count, 0);
    if (err || !count) return err;
    (**text)->cnt = count;
    ENGINE(memmove)((**text)->str, bytes, static_cast<size_t>(count));
    return kErrNone;
}
// With columns = 0 the array has one dimension: 5 and 0 give five items, 5 and 3 give five rows of
// three. After the old contents are deflated, each pass inserts default items along one dimension.
// The result points behind the header, to the first item, and is null after an error.
void* MakeArray(DSHeader* program, int32_t terminal, int32_t rows, int32_t columns) {
    const FPDCOInfo& control = Info(program, terminal);
    auto* const array = static_cast<UHandle*>(Value(program, terminal));
    const auto item = static_cast<int32_t>(control.dataItem);
    const int32_t sizes[] = {rows, columns}, dimensions = columns ? 2 : 1;
    ENGINE(DeflateDataDSTM)(program->typeMap, control.dataItem, array, array + 1);
    for (int32_t i = 0; i < dimensions; i++)
        if (ENGINE(InsertDefDataIntoArray)(array, program->typeMap, item, dimensions,
                                           static_cast<int32_t>(control.eltSize), control.arrHdrSize, i, 0, sizes[i]))
            return nullptr;
    return **array + control.arrHdrSize;
}
// A null handle gives the sizes 0 and a null pointer. Pass columns only for an array of two
// dimensions, since in one of one dimension the second number isn't a size.
const void* GetArray(DSHeader* program, int32_t terminal, int32_t* rows, int32_t* columns) {
    const UHandle array = *static_cast<UHandle*>(Value(program, terminal));
    const auto* const sizes = array ? reinterpret_cast<const int32_t*>(*array) : nullptr;
    *rows = sizes ? sizes[0] : 0;
    if (columns) *columns = sizes ? sizes[1] : 0;
    return sizes ? *array + Info(program, terminal).arrHdrSize : nullptr;
}

// Static, because the callee still reads the table after Turn() has returned. The values have to
// lie directly behind the table, where TakeParameters() looks for them with table + 1.
static struct {
    ParamTable table;
    ParamTable::Entry values[kMostTerminals];
    bool isWanted;
} gCall;
// Only notes the call; Run() starts it when Turn() returns true. A second call in the same turn
// replaces the first, and values beyond kMostTerminals are dropped. What the pointers point to
// must last until the callee is done.
void Call(void* const* values, int32_t count) {
    gCall.table.tag = ParamTable::kTag;
    gCall.table.site.number = 1;
    gCall.table.count = count < kMostTerminals ? count : kMostTerminals;
    for (int32_t i = 0; i < gCall.table.count; i++) gCall.values[i].data = values[i];
    gCall.isWanted = true;
}
// Hands the element to the callee's code. The state to go on with waits in savedState; in a callee
// with the same Run(), kIsCalled copies it to resumeState, and the end of the run returns it,
// which brings the caller back.
static int64_t CallOther(DSHeader* program, QE* element, int64_t then) {
    constexpr int64_t kRunsCode = 1;
    gCall.isWanted = false;
    element->callSite = &gCall.table.site;
    element->savedState = then;
    element->codeOwner = (*reinterpret_cast<DataSpace**>(DSOffsetToPtr(program, gCallee)))->Header();
    return kRunsCode;
}

// Uses the values of the caller, or the program's own.
static void TakeParameters(DSHeader* program) {
    const auto* const table = reinterpret_cast<const ParamTable*>(program->caller.load()->callSite);
    for (int32_t i = 0; i < program->nDCOs; i++) {
        void* const given =
            table && i < table->count ? reinterpret_cast<const ParamTable::Entry*>(table + 1)[i].data : nullptr;
        Slot(program, i) = given ? given : reinterpret_cast<uint8_t*>(program) + Info(program, i).dataOffset;
    }
}

// Tells the engine that the caller wants to see the panel, or has seen it.
static bool AsksForPanel(QE* element, bool asks, RunStage stage) {
    if (!asks || element != &element->owner->entryQE) return false;
    element->stage = stage;
    element->resumeState = 2;
    return true;
}

static MagicCookie gClock, gAlarm;
static int64_t WaitForNextTurn(QE* element, int64_t state) {
    // Set before the wait begins, because the element may be queued again at once.
    element->resumeState = state;
    return ENGINE(OnOccurrenceWithTimeoutForExec)(gAlarm, 1, kTurnMs, element) ? -state : 0;
}

// kIsCalled and kComesBack also stand as plain numbers above, in kRunsCode and resumeState, so
// they can't be changed here alone.
enum State : int64_t { kIsCalled = 1, kComesBack = 2, kEntry = 3, kEnd = 4, kRelease = 5, kDiagram = 10, kNextTurn };
// Does one step and returns the state to go on with, or 0 if there is nothing to go on with for
// now. A plain run goes through kIsCalled, kEntry and kDiagram, repeats kNextTurn as long as
// Turn() returns true, and leaves through kEnd.
static int64_t Run(DSHeader* program, QE* element, int64_t state) {
    switch (state) {
        case kIsCalled:
            element->resumeState = element->savedState;
            element->codeOwner = element->owner;
            return ENGINE(EnterDS)(program, element) ? int64_t{kEntry} : 0;
        case kComesBack: {
            // Read before NormalVIRunProc(), which may change the stage.
            const bool isInCall = element->stage >= kCallOptions;
            const int64_t next = ENGINE(NormalVIRunProc)(program, element);
            return !isInCall || !next ? next : next == kGoesOn ? int64_t{kDiagram} : int64_t{kRelease};
        }
        case kEntry:
            TakeParameters(program);
            return AsksForPanel(element, program->needsPanelService, kCallOptions) ? kComesBack : kDiagram;
        case kDiagram:
            // Apart from kNextTurn, so that both are made once in a run and not at each turn.
            gClock = ENGINE(AllocOccur)();
            gAlarm = ENGINE(AllocOccurHdlr)(gClock, reinterpret_cast<OccurProc>(gRoutines[kEnQRunQ]), element);
            return kNextTurn;
        case kNextTurn:
            if (!element->rAction && Turn(program))
                return gCall.isWanted ? CallOther(program, element, kNextTurn) : WaitForNextTurn(element, kNextTurn);
            // The handler goes first, as it was made for the occurrence.
            ENGINE(DeallocOccurHdlr)(gAlarm);
            ENGINE(DeallocOccur)(gClock);
            return kEnd;
        case kEnd:
            if (AsksForPanel(element, program->panelWasShown, kPanelFollowsCall)) return kComesBack;
            [[fallthrough]];
        default: {
            // kRelease has no case of its own and comes here. If another call is next, it goes on
            // at kEntry and takes its own parameters. Otherwise the result is the element to go on
            // with, unless the caller is already queued.
            const int64_t next = ENGINE(ReleaseDS)(program);
            if (next == kNextCallRuns) return kEntry;
            return next == kCallerIsQueued ? 0 : reinterpret_cast<const QE*>(next)->resumeState;
        }
    }
}

static MgErr InitProgram(DSHeader* program) {
    constexpr int32_t kPoints = 1024, kHeader = 8;
    auto* const chart = reinterpret_cast<StripChartRec*>(DSOffsetToPtr(program, gChart));
    // A buffer that is already there is kept. A new one has 8 + 1024 * 8 = 8200 bytes; the first
    // four hold the number of points, and the header of 8 keeps the numbers behind it aligned.
    if (!chart->added.buffer) {
        chart->added.buffer = ENGINE(DSNewHClr)(kHeader + kPoints * sizeof(double));
        if (!chart->added.buffer) return kErrNoMemory;
        *reinterpret_cast<int32_t*>(*chart->added.buffer) = kPoints;
    }
    chart->elementSize = sizeof(double);
    chart->dimensions = 1;
    chart->dataOffset = kHeader;
    const MgErr err = ENGINE(InitDisposeProtectedStripChartRec)(program, gChart, 1);
    return err ? err : ENGINE(NormalVIInitProc)(program);
}
static void DisposeProgram(DSHeader* program) {
    ENGINE(NormalVIDisposeProc)(program);
    ENGINE(InitDisposeProtectedStripChartRec)(program, gChart, 0);
}

void InitCode(CProcs** code) {
    // Comes first, since the block can lie at any address: until then its inner pointers aren't
    // valid. Another call writes the same values again.
    for (const Pointer* one = gFirstPointer; one < gPointersEnd; one++)
        *reinterpret_cast<uint8_t**>(gBlock + one->place) = gBlock + one->target;
    ENGINE(VINormalInitCProcsHelper)(code, 1);
    if (!*code) return;
    (*code)->operations[kInitCode] = reinterpret_cast<void*>(InitProgram);
    (*code)->operations[kDisposeCode] = reinterpret_cast<void*>(DisposeProgram);
    (*code)->runProcs[0] = Run;
}
