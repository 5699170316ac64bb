// How running programs describe the controls on their panels, and the buffers through which programs and panels
// exchange values.
#pragma once
#include "execsys/DSHeader.h"
#include "qxrt/PanelData.h"

class TDImpPtr;

// The description of a control. The compiler writes a table of them into the values that all instances of a program
// share; InitPanelTransfer fills in the fields that are marked as derived.
struct FPDCOInfo {
    int16_t index;  // the control's own index in the table
    uint16_t link;
    uint8_t linkedFlag;
    uint8_t copySecond;
    uint8_t compareFirst;  // whether an unchanged value is not written again
    int8_t conNum;         // the control's terminal; -1 for none
    uint32_t bufOffset;    // derived: the offset of the buffer
    uint32_t bufItem;      // the type index of the buffer, a cluster whose element 1 is the value
    uint32_t dataItem;     // the type index of the value in the diagram
    uint32_t secondItem;   // a type index, or all ones
    uint32_t valueSize;    // 24: derived
    uint8_t reserved28;
    uint8_t alwaysService;
    uint8_t subtype;
    uint8_t atomicValue;  // 8 bytes that code also reads without the lock
    uint32_t dataOffset;  // 32: derived, as are valueOffset and secondOffset
    uint32_t valueOffset;
    uint32_t secondOffset;
    uint32_t paramSlot;
    uint32_t eltSize;  // 48: the size of an array's elements
    uint8_t byPointer;
    uint8_t copyBack;
    uint8_t arrHdrSize;  // derived: the size of the header in front of the elements
    uint8_t rank;        // 0 counts as 1
    uint8_t copyProcIdx;
    uint8_t reserved57;
    uint8_t bindKind;  // see IsPublished
    uint8_t reserved59;
    uint32_t storageOffset;  // 60
    uint32_t compiledCopy;   // the copy function in the program's code
    uint32_t preWriteHook;
    uint32_t postReadHook;
};
static_assert(sizeof(FPDCOInfo) == 76 && offsetof(FPDCOInfo, valueSize) == 24 && offsetof(FPDCOInfo, eltSize) == 48 &&
              offsetof(FPDCOInfo, copyProcIdx) == 56 && offsetof(FPDCOInfo, storageOffset) == 60);

// Whether each value of the control goes to an item on the network, also while the panel is closed. The UI thread
// changes that while the program runs.
inline bool IsPublished(const FPDCOInfo& control) {
    constexpr uint8_t kToItem = 0x81, kToVariable = 0x42;
    const uint8_t kind = __atomic_load_n(&control.bindKind, __ATOMIC_RELAXED);
    return (kind & kToItem) == kToItem || (kind & kToVariable) == kToVariable;
}
inline void SetBindKind(FPDCOInfo& control, uint8_t kind) {
    __atomic_store_n(&control.bindKind, kind, __ATOMIC_RELAXED);
}

struct TransferBuffer {
    uint8_t pendingForDiagram;  // the panel has written a value, which the program hasn't read yet
    uint8_t pendingForPanel;
    uint8_t updateRequested;  // whether the panel is to show the value
    uint8_t opFlags;          // set by the panel
    uint32_t reserved4;
    ThMutex mutex;  // 8: guards the whole buffer
    uint8_t taken;
    uint8_t force;  // writes the value in spite of compareFirst
    uint8_t reserved18;
    uint8_t linked;
    uint32_t reserved20;
};
static_assert(sizeof(TransferBuffer) == 24 && offsetof(TransferBuffer, taken) == 16);

// The steps after a run, in DSHeader::viOptions[0].
enum CompletionOptions : uint8_t { kLogsAtCompletion = 1, kPrintsAtCompletion = 2 };

// Is told of new values and calls by running programs, once there are panels. Without panels values wait in their
// buffers.
class IFrontPanelExec {
public:
    virtual MgErr ScheduleDisplayUpdate(DSHeader* program, int32_t control) = 0;  // on any thread
    // These serve calls. An element that waits for the panel goes on by EnQRunQ; options are those of the header.
    // Gives the values to the panel and shows them first.
    virtual MgErr UpdateForCall(DSHeader* program, QE* waiting) = 0;
    virtual void ShowForCall(DSHeader* program, uint8_t options) = 0;  // on the UI thread, as CallEnded
    virtual void CallEnded(DSHeader* program, uint8_t options) = 0;
    // Also in a call, whose caller waits; the program's viOptions tell the steps.
    virtual void RunCompleted(DSHeader*) {}

protected:
    ~IFrontPanelExec() = default;
};
void SetFrontPanelExec(IFrontPanelExec* panels);  // call it while no program runs
IFrontPanelExec* GetFrontPanelExec();             // null without a user interface

bool IsTransferBuffer(const TDImpPtr& type);  // whether it is a cluster of a transfer buffer and its value
TransferBuffer* GetTransferBuffer(DSHeader* program, const FPDCOInfo& control);
FPDCOInfo* GetFPDCOInfo(const DSHeader* program, int32_t control);  // null for an unknown control
// Call it before the program runs, for the master first. kErrBadArg for a damaged table; the program has no controls
// then.
MgErr InitPanelTransfer(DSHeader* program);
void DisposePanelTransfer(DSHeader* program);

// Copies a value as the compiler chose for the control. kErrGeneric for a value that can't be copied, kErrBadArg for an
// unknown copy function.
MgErr CopyDCOValue(DSHeader* program, const FPDCOInfo& control, const void* source, void* destination);
// Gives a value of the program to the panel, with the steps before and after it that the compiler wants.
MgErr CopyToOperate(DSHeader* program, int32_t control, const void* value, int32_t mode, bool convert);
// Gives the panel's value to the program.
MgErr CopyFromOperate(DSHeader* program, int32_t control, void* destination, int32_t mode);
// Clears the marks for input of parts of controls.
void ForgetPanelInput(DSHeader* program);
// Asks for a message when the program writes the next value, since the panel could not take this one, which still
// waits.
void AskForNextValue(DSHeader* program, const FPDCOInfo& control);
// Copies the value in the control's buffer, whether or not it has been read before.
MgErr TakeDCOValue(DSHeader* program, const FPDCOInfo& control, void* destination);
// The type of the value in the diagram.
const TDImpPtr& DCOValueType(const DSHeader* program, const FPDCOInfo& control);
// The value with which the control was saved, in a program that has not run yet; it has the type above.
void* DCODefaultData(DSHeader* program, const FPDCOInfo& control);
// The address in the cell of a control, which the engine writes. The second item of a terminal is mostly such a cell,
// of the value and an address; null without a cell.
void** AddressInCell(DSHeader* program, const FPDCOInfo& control);
