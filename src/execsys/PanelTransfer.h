// How running programs describe the controls on their panels, and the buffers through which both exchange values.
#pragma once
#include "execsys/DSHeader.h"
#include "qxrt/PanelData.h"

class TDImpPtr;

// A control. The compiler writes a table of them into the values that the instances of a program share; what is marked
// as derived InitPanelTransfer fills in.
struct FPDCOInfo {
    int16_t index;  // its own
    uint16_t link;
    uint8_t linkedFlag;
    uint8_t copySecond;
    uint8_t compareFirst;  // an unchanged value is not written again
    int8_t conNum;         // its terminal; -1 for none
    uint32_t bufOffset;    // derived, of the buffer
    uint32_t bufItem;      // type indices: of the buffer, a cluster whose element 1 is the value
    uint32_t dataItem;     // of the value in the diagram
    uint32_t secondItem;   // or all ones
    uint32_t valueSize;    // 24: derived
    uint8_t reserved28;
    uint8_t alwaysService;
    uint8_t subtype;
    uint8_t atomicValue;  // 8 bytes that code also reads without the lock
    uint32_t dataOffset;  // 32: derived, as are the next two
    uint32_t valueOffset;
    uint32_t secondOffset;
    uint32_t paramSlot;
    uint32_t eltSize;  // 48: of arrays
    uint8_t byPointer;
    uint8_t copyBack;
    uint8_t arrHdrSize;  // derived: what lies in front of the elements
    uint8_t rank;        // 0 counts as 1
    uint8_t copyProcIdx;
    uint8_t reserved57;
    uint8_t bindKind;
    uint8_t reserved59;
    uint32_t storageOffset;  // 60
    uint32_t compiledCopy;   // in the program's code
    uint32_t preWriteHook;
    uint32_t postReadHook;
};
static_assert(sizeof(FPDCOInfo) == 76 && offsetof(FPDCOInfo, valueSize) == 24 && offsetof(FPDCOInfo, eltSize) == 48 &&
              offsetof(FPDCOInfo, copyProcIdx) == 56 && offsetof(FPDCOInfo, storageOffset) == 60);

struct TransferBuffer {
    uint8_t pendingForDiagram;  // written by the panel and not read yet
    uint8_t pendingForPanel;
    uint8_t updateRequested;  // the panel is to show it
    uint8_t opFlags;          // of the panel
    uint32_t reserved4;
    ThMutex mutex;  // 8: guards all of it
    uint8_t taken;
    uint8_t force;  // compareFirst doesn't count
    uint8_t reserved18;
    uint8_t linked;
    uint32_t reserved20;
};
static_assert(sizeof(TransferBuffer) == 24 && offsetof(TransferBuffer, taken) == 16);

// What follows a run: DSHeader::viOptions[0].
enum CompletionOptions : uint8_t { kLogsAtCompletion = 1, kPrintsAtCompletion = 2 };

// What panels are told, once there are some. Without them values wait in their buffers.
class IFrontPanelExec {
public:
    virtual MgErr ScheduleDisplayUpdate(DSHeader* program, int32_t control) = 0;  // on any thread
    virtual void NewPanelInput(DSHeader* program) = 0;
    // Calls. What waits for the panel goes on by EnQRunQ; options are those of the header.
    virtual MgErr UpdateForCall(DSHeader* program, QE* waiting) = 0;   // its values are given and shown first
    virtual void ShowForCall(DSHeader* program, uint8_t options) = 0;  // on the UI thread, as the next
    virtual void CallEnded(DSHeader* program, uint8_t options) = 0;
    virtual void RunCompleted(DSHeader*) {}  // also in a call, whose caller waits; its viOptions tell what follows

protected:
    ~IFrontPanelExec() = default;
};
void SetFrontPanelExec(IFrontPanelExec* panels);  // while no program runs
IFrontPanelExec* GetFrontPanelExec();             // null without a user interface

bool IsTransferBuffer(const TDImpPtr& type);  // a cluster of one, and the value behind it
TransferBuffer* GetTransferBuffer(DSHeader* program, const FPDCOInfo& control);
FPDCOInfo* GetFPDCOInfo(const DSHeader* program, int32_t control);  // null for none
// Before the program runs, its master first. 1 for a damaged table; then it has no controls.
MgErr InitPanelTransfer(DSHeader* program);
void DisposePanelTransfer(DSHeader* program);

// The copy that the compiler chose for a control's values. 42 for a value that it cannot copy, 1 for no such copy.
MgErr CopyDCOValue(DSHeader* program, const FPDCOInfo& control, const void* source, void* destination);
// Gives the panel a value of the program, with what the compiler wants to be done around it.
MgErr CopyToOperate(DSHeader* program, int32_t control, const void* value, int32_t mode, bool convert);
MgErr CopyFromOperate(DSHeader* program, int32_t control, void* destination, int32_t mode);  // the other way round
void ForgetPanelInput(DSHeader* program);                                                    // of parts of controls
// The panel could not take a value: it is told when the program writes the next one, though this one still waits.
void AskForNextValue(DSHeader* program, const FPDCOInfo& control);
// What the buffer of a control holds, whether or not it has been read before.
MgErr TakeDCOValue(DSHeader* program, const FPDCOInfo& control, void* destination);
const TDImpPtr& DCOValueType(const DSHeader* program, const FPDCOInfo& control);  // in the diagram
// Where a program that has not run yet has the value that the control was saved with, of that type.
void* DCODefaultData(DSHeader* program, const FPDCOInfo& control);
// The second item of a terminal is mostly a cell: the value, and an address that the engine writes. Null without a
// cell.
void** AddressInCell(DSHeader* program, const FPDCOInfo& control);
