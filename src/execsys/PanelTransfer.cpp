/*
 * Carries the values of controls between a running program and its panel through a transfer buffer
 * in the program's data space. InitPanelTransfer has to run first: it checks the table of
 * controls, works out the offsets and makes a mutex for each buffer. Reads and writes then copy
 * under that mutex, and two marks in the buffer tell whether the diagram and the panel still have
 * to fetch the value. A write that the panel must hear of asks for a display update after the
 * mutex is released.
 */
#include "execsys/PanelTransfer.h"

#include <algorithm>
#include <cstring>

#include "execsys/CodeProcs.h"
#include "execsys/DataSpace.h"
#include "execsys/TransferTypes.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/ThMutex.h"
#include "qxrt/DataCopy.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDDataType.h"
#include "typedesc/DSTM.h"

namespace {

std::atomic<IFrontPanelExec*> gPanels;

// How a value is copied (FPDCOInfo::copyProcIdx). All but these, and whatever is left, are copied by their type.
enum {
    kByType = 0,
    kBytes = 6,  // 1 to 5: 1 to 16 bytes
    kString = 7,
    kFlatArray = 9,
    kFixedArray = 10,
    kFixedString = 13,
    kCompiled = 15,
    kObject = 16,
    kLastCopy
};

uint8_t* At(DSHeader* program, uint32_t offset) {
    return reinterpret_cast<uint8_t*>(program) + offset;
}
bool HasType(const DSTM& types, uint32_t index) {
    const uint32_t position = index & ~DSTM::kSecondTable;
    return position < (index & DSTM::kSecondTable ? types.SecondCount() : types.Count());
}
const TDImpPtr& BufferedType(const DSHeader* program, const FPDCOInfo& control) {
    return GetEltTDR(program->typeMap->Get(control.bufItem).type, 1);
}

// A cell is a cluster of two: the value, then an address of pointer size.
bool IsCellOf(const TDImpPtr& type, const TDImpPtr& cell) {
    if (!cell.IsCluster() || cell.NumElts() != 2) return false;
    const TDImpPtr& address = GetEltTDR(cell, 1);
    return PassesFor(type, GetEltTDR(cell, 0)) && !address.ShapeCode() && address.DataSize() == sizeof(void*);
}

// Whether this way copies such a value whole, and leaves nothing to both copies.
bool CopiesType(const FPDCOInfo& control, const TDImpPtr& type) {
    const uint8_t copy = control.copyProcIdx;
    // Ways 1 to 5 copy 1, 2, 4, 8 and 16 bytes, so way 4 fits only a value of 8 bytes; kBytes
    // takes the size from valueSize.
    if (copy >= 1 && copy <= kBytes)
        return !type.ShapeCode() && (copy == kBytes || control.valueSize == uint32_t{1} << (copy - 1));
    if (copy == kString) return type.IsString();
    if (copy != kFlatArray) return true;
    const TDImpPtr& element = GetEltTDRFromContainer(type);
    // The array way goes by the entry's own rank and element size, so both must agree with the
    // type; rank 0 counts as 1.
    return type.IsArray() && !element.ShapeCode() && control.eltSize == element.DataSize() &&
           std::max(1, int32_t{control.rank}) == ArrayNumDims(type);
}

// Fills in the derived fields. False for a control whose buffer is not in the data space.
bool Derive(DSHeader* program, FPDCOInfo* control) {
    DSTM* const types = program->typeMap;
    if (!HasType(*types, control->bufItem) || control->bufItem & DSTM::kSecondTable) return false;
    for (const uint32_t item : {control->bufItem, control->dataItem, control->secondItem})
        if (IsCodeTable(program, item, true)) return false;
    // The data item and the second item are optional: an index outside the tables means none. One
    // that exists must lie in the first table and have a value.
    for (const uint32_t item : {control->dataItem, control->secondItem})
        if (HasType(*types, item) && (item & DSTM::kSecondTable || !program->dataSpace->Value(item))) return false;
    const TDImpPtr& cluster = types->Get(control->bufItem).type;
    if (!IsTransferBuffer(cluster) || !program->dataSpace->Value(control->bufItem)) return false;
    const TDImpPtr& value = BufferedType(program, *control);
    control->bufOffset = types->Offset(control->bufItem);
    control->valueOffset = value.AlignOffset(control->bufOffset + sizeof(TransferBuffer));
    control->valueSize = value.DataSize();
    // Added in 64 bits: 0xFFFFFFF0 and 0x20 would wrap to 0x10 in 32 bits and pass the test
    // against the end of the cluster.
    const uint64_t end = uint64_t{control->valueOffset} + control->valueSize;
    if (!value || end > uint64_t{control->bufOffset} + cluster.DataSize()) return false;
    // Offset 0 stands for a missing item from here on.
    control->dataOffset = HasType(*types, control->dataItem) ? types->Offset(control->dataItem) : 0;
    control->secondOffset = HasType(*types, control->secondItem) ? types->Offset(control->secondItem) : 0;
    const TDImpPtr& type = DCOValueType(program, *control);
    if (!PassesFor(type, value)) return false;
    if (control->secondOffset) {
        const TDImpPtr& second = types->Get(control->secondItem).type;
        if (!IsCellOf(type, second) && !PassesFor(type, second)) return false;
    }
    control->arrHdrSize = type.IsArray() ? static_cast<uint8_t>(static_cast<TDArrayImp*>(type.Get())->HeaderSize())
                          : type.IsStringBase() || type.IsTag() ? 4
                                                                : 0;
    // An entry whose way doesn't suit its type is not refused; it is copied by type instead.
    if (!CopiesType(*control, type)) control->copyProcIdx = kByType;
    return true;
}

// Whether the panel shows the values that the program writes, or has to be told of them.
bool FollowsWrites(const DSHeader* program, const FPDCOInfo& control, const TransferBuffer& buffer) {
    // A tracked or published control is followed in any case. Otherwise both marks of the program
    // must be set and the control must not be hidden.
    constexpr uint8_t kHidden = 1, kTracked = 4;
    return buffer.opFlags & kTracked || IsPublished(control) ||
           (__atomic_load_n(&program->tracksPanelTransfer, __ATOMIC_ACQUIRE) &&
            __atomic_load_n(&program->panelFollowsCalls, __ATOMIC_ACQUIRE) && !(buffer.opFlags & kHidden));
}

void CopyFlat(const FPDCOInfo& control, const uint8_t* source, uint8_t* destination) {
    // One load and one store keep an 8-byte value whole for code that reads it atomically without
    // the mutex.
    if (control.atomicValue && control.valueSize == 8) {
        uint64_t value;
        __atomic_load(reinterpret_cast<const uint64_t*>(source), &value, __ATOMIC_ACQUIRE);
        __atomic_store(reinterpret_cast<uint64_t*>(destination), &value, __ATOMIC_RELEASE);
    } else {
        std::memmove(destination, source, control.valueSize);
    }
}

bool HasAnySize(int32_t size) {
    // Both values mean that the block may grow or shrink with its content.
    return size == 0 || size == -1;
}

// Copies between blocks whose size is fixed; buffered is the block in the transfer buffer.
MgErr CopyFixedHandle(const FPDCOInfo& control, UHandle from, UHandle to, UHandle buffered, int32_t size,
                      const char* caller) {
    // Both null tests come before the size is asked, since buffered is one of the two blocks. A
    // null source leaves the destination as it was.
    if (!from) return kErrNone;
    if (!to) return kErrBadArg;
    const int64_t room = DSGetHandleSize(buffered);
    // A negative size gives the byte count in its lower 31 bits, and the dimensions aren't looked
    // at: 0x80000010 copies 16 bytes.
    int64_t bytes = size & INT32_MAX;
    // A positive size is the limit for header and elements, and only the part in use is copied.
    // With a header of 4, elements of 8 bytes and a size of 64, 3 elements make 28 bytes; 8
    // elements need 64 where 60 are left, so the count becomes INT64_MAX and the test against the
    // room refuses it.
    if (size > 0 && room >= control.arrHdrSize) {
        int32_t overflow = 0;
        const int64_t count =
            NArrayElts(control.rank ? control.rank : 1, reinterpret_cast<const int32_t*>(*from), &overflow);
        if (overflow || __builtin_mul_overflow(count, int64_t{control.eltSize}, &bytes) || bytes < 0 ||
            bytes > size - control.arrHdrSize)
            bytes = INT64_MAX;
        else
            bytes += control.arrHdrSize;
    }
    if (bytes > room) {
        DbgMsg(kDWarn) << "bad handle size in " << caller << "()";
        return kErrBadArg;
    }
    std::memmove(*to, *from, static_cast<size_t>(bytes));
    return kErrNone;
}

}  // namespace

void SetFrontPanelExec(IFrontPanelExec* panels) {
    gPanels = panels;
}
IFrontPanelExec* GetFrontPanelExec() {
    return gPanels;
}

bool PassesFor(const TDImpPtr& type, const TDImpPtr& buffered) {
    // Of two types without a shape code only the size counts, so any 8 bytes pass for any other 8.
    if (!type.ShapeCode() && !buffered.ShapeCode()) return type.DataSize() == buffered.DataSize();
    return type.CmpTD(buffered, kCmpLengthsMayDiffer) <= kTDServes && HasSameLayout(type, buffered);
}
bool IsTransferBuffer(const TDImpPtr& type) {
    return type.IsCluster() && type.NumElts() >= 2 && GetEltTDR(type, 0).DataSize() == sizeof(TransferBuffer);
}

TransferBuffer* GetTransferBuffer(DSHeader* program, const FPDCOInfo& control) {
    return reinterpret_cast<TransferBuffer*>(At(program, control.bufOffset));
}

FPDCOInfo* GetFPDCOInfo(const DSHeader* program, int32_t control) {
    // Null past the last control ends the loops over the table. nDCOs is the bound, so lowering it
    // hides the entries behind it.
    if (!program->dcoTableOffset || control < 0 || control >= program->nDCOs) return nullptr;
    return reinterpret_cast<FPDCOInfo*>(program->viInvariantDataSpacePtr + program->dcoTableOffset) + control;
}

const TDImpPtr& DCOValueType(const DSHeader* program, const FPDCOInfo& control) {
    const DSTM& types = *program->typeMap;
    return HasType(types, control.dataItem) ? types.Get(control.dataItem).type : BufferedType(program, control);
}

void** AddressInCell(DSHeader* program, const FPDCOInfo& control) {
    if (!control.secondOffset) return nullptr;
    const TDImpPtr& cell = program->typeMap->Get(control.secondItem).type;
    return IsCellOf(DCOValueType(program, control), cell)
               ? reinterpret_cast<void**>(At(program, control.secondOffset + cell.EltOffset(1)))
               : nullptr;
}

void* DCODefaultData(DSHeader* program, const FPDCOInfo& control) {
    uint8_t* const value =
        HasType(*program->typeMap, control.dataItem) ? program->dataSpace->Value(control.dataItem) : nullptr;
    return value ? value : At(program, control.valueOffset);
}

MgErr InitPanelTransfer(DSHeader* program) {
    MgErr err = kErrNone;
    int32_t ready = 0;
    for (; FPDCOInfo* const control = GetFPDCOInfo(program, ready); ready++) {
        // Clones that share the table find it filled in, and may run already.
        if (control->index != ready || (!program->sharesInvariant && !Derive(program, control))) {
            DbgMsg(kDWarn) << "Corrupted FPDCOInfoTable";
            err = kErrBadArg;
            break;
        }
        TransferBuffer* const buffer = GetTransferBuffer(program, *control);
        err = ThMutexCreate(&buffer->mutex, "DCOTransfer");
        if (err) break;
        buffer->linked = control->linkedFlag != 0;
    }
    if (!err) return kErrNone;
    // Only the controls before the failed one have a mutex. After a failure at control 3, nDCOs is
    // 3 and controls 0 to 2 are cleaned up; then 0 makes GetFPDCOInfo find none.
    program->nDCOs = ready;
    DisposePanelTransfer(program);
    program->nDCOs = 0;
    return err;
}

void DisposePanelTransfer(DSHeader* program) {
    for (int32_t i = 0; const FPDCOInfo* const control = GetFPDCOInfo(program, i); i++) {
        ThMutex& mutex = GetTransferBuffer(program, *control)->mutex;
        if (mutex) ThMutexDestroy(mutex);
        mutex = nullptr;
    }
}

// Takes no mutex itself; the readers and writers here hold the control's mutex around the call.
// Ways without a branch of their own, and compiled ones that can't be used, end in the copy by
// type.
MgErr CopyDCOValue(DSHeader* program, const FPDCOInfo& control, const void* source, void* destination) {
    using CompiledCopy = MgErr(DSHeader*, const FPDCOInfo*, const void*, void*);
    const uint8_t copy = control.copyProcIdx;
    if (copy > kLastCopy) {
        DbgMsg(kDWarn) << "copyProcIdx is out of range fpe->copyProcIdx:" << copy;
        return kErrBadArg;
    }
    if (copy >= 1 && copy <= kBytes) {
        std::memmove(destination, source, copy < kBytes ? size_t{1} << (copy - 1) : control.valueSize);
        return kErrNone;
    }
    if (copy == kString)
        return CopyLStr(*static_cast<const LStrHandle*>(source), static_cast<LStrHandle*>(destination));
    if (copy == kCompiled && program->codeBlock) {
        // The four bytes at offset 4 name the platform of the code. Unless they are ux64 the
        // compiled copy isn't called.
        uint32_t platform;
        std::memcpy(&platform, program->codeBlock + 4, sizeof platform);
        if (platform == FourCC("ux64"))
            return reinterpret_cast<CompiledCopy*>(program->codeBlock + control.compiledCopy)(program, &control, source,
                                                                                              destination);
    }
    const TDImpPtr& type = DCOValueType(program, control);
    if (type.IsArrayInterface() || type.IsInterfaceToData()) {
        DbgMsg(kDWarn) << "CopyDCOValue : Unhandled array interface";
        return kErrGeneric;
    }
    if (copy == kFlatArray)
        return CopyFlatArray(control.arrHdrSize, *static_cast<const UHandle*>(source),
                             static_cast<UHandle*>(destination), control.rank ? control.rank : 1,
                             static_cast<int32_t>(control.eltSize));
    // For the fixed ways a null source counts as done and leaves the destination untouched.
    if ((copy == kFixedArray || copy == kFixedString) && !*static_cast<const UHandle*>(source)) return kErrNone;
    if (copy == kObject && !type.IsUDClassInst()) return kErrGeneric;
    return type.CopyData(source, destination, 0, DataSpaceContext(program));
}

MgErr ReadDCOTransferData(DSHeader* program, int32_t index, void* destination, int32_t mode, const void*, const void*) {
    const FPDCOInfo* const control = GetFPDCOInfo(program, index);
    if (!control) return kErrNone;
    TransferBuffer* const buffer = GetTransferBuffer(program, *control);
    ThMutexScope lock(buffer->mutex);
    // Each reader has a mark of its own, so the diagram taking a value doesn't hide it from the
    // panel. kReadAlways copies without regard to the marks and changes neither.
    uint8_t* const pending = mode == kReadForDiagram ? &buffer->pendingForDiagram
                             : mode == kReadForPanel ? &buffer->pendingForPanel
                                                     : nullptr;
    if (pending ? !*pending : mode != kReadAlways) return kErrNone;
    const MgErr err = CopyDCOValue(program, *control, At(program, control->valueOffset), destination);
    if (err || !pending) return err;  // a value that could not be read still waits
    *pending = 0;
    return kErrNone;
}

// Copies whether or not the mark is set, then clears the diagram's mark alone, so the panel still
// gets the value.
MgErr TakeDCOValue(DSHeader* program, const FPDCOInfo& control, void* destination) {
    TransferBuffer* const buffer = GetTransferBuffer(program, control);
    const ThMutexScope lock(buffer->mutex);
    const MgErr err = CopyDCOValue(program, control, At(program, control.valueOffset), destination);
    if (!err) buffer->pendingForDiagram = 0;
    return err;
}

MgErr WriteDCOTransferData(DSHeader* program, int32_t index, const void* source, int32_t mode, const void*, const void*,
                           int32_t convert) {
    const FPDCOInfo* const control = GetFPDCOInfo(program, index);
    if (!control || mode < 0) return kErrNone;
    const bool isPanel = mode == kWriteFromPanel;  // panels write at any time, also while a call changes the program
    if (!isPanel && program->showsWrites) {
        if (mode > kWriteForBoth) mode = kWriteForBoth;
    } else if (!isPanel) {
        // While writes aren't shown, a plain diagram write is dropped before the mutex is taken.
        // kWriteFromDiagramAlways gets through and is then handled like a plain one.
        if (mode == kWriteFromDiagram || mode > kWriteFromDiagramAlways) return kErrNone;
        if (mode == kWriteFromDiagramAlways) mode = kWriteFromDiagram;
    }

    TransferBuffer* const buffer = GetTransferBuffer(program, *control);
    uint8_t* const value = At(program, control->valueOffset);
    // Read once, so that the test and the call below use the same object.
    IFrontPanelExec* const panels = gPanels;
    bool tell;
    {
        ThMutexScope lock(buffer->mutex);
        // The panel is told only if it has fetched the last value or a request for the next one is
        // set. Further writes before its next read thus cause no second notice by themselves.
        tell = mode != kWriteFromPanel && (buffer->updateRequested || !buffer->pendingForPanel);
        if (mode == kWriteFromPanel) buffer->updateRequested = 0;
        // An unchanged value needs neither copy nor notice. The test is left out for a conversion,
        // since the bytes are compared as they stand. With kWriteForBoth the diagram still gets
        // its mark.
        if (!convert && control->compareFirst && tell && !buffer->force &&
            !std::memcmp(value, source, control->valueSize)) {
            if (mode == kWriteForBoth) buffer->pendingForDiagram = 1;
            return kErrNone;
        }
        const MgErr err =
            convert ? DCOValueType(program, *control).CopyDataConvert(BufferedType(program, *control), source, value)
                    : CopyDCOValue(program, *control, source, value);
        if (err) return err;
        // The writer's own side gets no mark; kWriteForBoth marks both.
        buffer->pendingForPanel = mode != kWriteFromPanel;
        buffer->pendingForDiagram = mode != kWriteFromDiagram;
        tell = tell && FollowsWrites(program, *control, *buffer);
        if (tell && panels) buffer->updateRequested = 0;
    }
    // The mutex is free from here on: the panels may fetch the value at once, and AskForNextValue
    // takes the same mutex.
    if (!panels) return kErrNone;
    const MgErr err = tell ? panels->ScheduleDisplayUpdate(program, index) : kErrNone;
    // Without this request a failed notice would be the last until the panel read the value,
    // because its mark is already set.
    if (err) AskForNextValue(program, *control);
    return err;
}

void AskForNextValue(DSHeader* program, const FPDCOInfo& control) {
    TransferBuffer* const buffer = GetTransferBuffer(program, control);
    const ThMutexScope lock(buffer->mutex);
    buffer->updateRequested = 1;
}

MgErr ReadFlatTransferData(DSHeader* program, int32_t index, void* destination, const void*, const void*) {
    const FPDCOInfo* const control = GetFPDCOInfo(program, index);
    if (!control) return kErrNone;
    // The marks stay as they are, so this read takes nothing away from the others.
    ThMutexScope lock(GetTransferBuffer(program, *control)->mutex);
    CopyFlat(*control, At(program, control->valueOffset), static_cast<uint8_t*>(destination));
    return kErrNone;
}

MgErr WriteFlatTransferData(DSHeader* program, int32_t index, const void* source, const void* observer1,
                            const void* observer2) {
    const FPDCOInfo* const control = GetFPDCOInfo(program, index);
    if (!control) return kErrNone;
    TransferBuffer* const buffer = GetTransferBuffer(program, *control);
    {
        ThMutexScope lock(buffer->mutex);
        // The short way sets both marks and a request, so that the first write after the panel
        // begins to follow gives notice. Otherwise the mutex has to be released first, because
        // WriteDCOTransferData takes it again.
        if (!FollowsWrites(program, *control, *buffer)) {
            CopyFlat(*control, static_cast<const uint8_t*>(source), At(program, control->valueOffset));
            buffer->pendingForDiagram = buffer->pendingForPanel = buffer->updateRequested = 1;
            return kErrNone;
        }
    }
    return WriteDCOTransferData(program, index, source, kWriteForBoth, observer1, observer2, false);
}

MgErr ReadFlatHandleTransferData(DSHeader* program, int32_t index, UHandle* destination, const void*, const void*,
                                 int32_t size) {
    const FPDCOInfo* const control = GetFPDCOInfo(program, index);
    if (!control) return kErrNone;
    ThMutexScope lock(GetTransferBuffer(program, *control)->mutex);
    const UHandle value = *reinterpret_cast<UHandle*>(At(program, control->valueOffset));
    if (!HasAnySize(size))
        return CopyFixedHandle(*control, value, *destination, value, size, "ReadFlatHandleTransferData");
    // An empty value is handed over as null: the destination's old block is disposed of.
    if (value && DSGetHandleSize(value)) return DSCopyHandle(destination, value);
    return *destination ? DSDisposeHandleVar(destination) : kErrNone;
}

MgErr WriteFlatHandleTransferData(DSHeader* program, int32_t index, const UHandle* source, const void* observer1,
                                  const void* observer2, int32_t size) {
    const FPDCOInfo* const control = GetFPDCOInfo(program, index);
    if (!control) return kErrNone;
    TransferBuffer* const buffer = GetTransferBuffer(program, *control);
    {
        ThMutexScope lock(buffer->mutex);
        if (!FollowsWrites(program, *control, *buffer)) {
            UHandle* const value = reinterpret_cast<UHandle*>(At(program, control->valueOffset));
            MgErr err = kErrNone;
            // An empty source keeps the block in the buffer and clears only its header: with a
            // header of 8 in a block of 40 bytes, the first 8 become 0, and so do the dimensions.
            // At least 4 bytes are cleared, but never more than the block has.
            if (!HasAnySize(size))
                err = CopyFixedHandle(*control, *source, *value, *value, size, "WriteFlatHandleTransferData");
            else if (*source && DSGetHandleSize(*source))
                err = DSCopyHandle(value, *source);
            else if (*value)
                std::memset(**value, 0,
                            std::min<size_t>(DSGetHandleSize(*value), std::max<size_t>(control->arrHdrSize, 4)));
            if (err) return err;
            buffer->pendingForDiagram = buffer->pendingForPanel = buffer->updateRequested = 1;
            return kErrNone;
        }
    }
    return WriteDCOTransferData(program, index, source, kWriteForBoth, observer1, observer2, false);
}

MgErr CopyToOperate(DSHeader* program, int32_t index, const void* value, int32_t mode, bool convert) {
    const FPDCOInfo* const control = GetFPDCOInfo(program, index);
    if (!control) return kErrNone;
    using Hook = void(DSHeader*, const void*);
    // The hook is skipped when the value is the control's own data item in the program.
    if (control->preWriteHook && program->codeBlock && value != At(program, control->dataOffset))
        reinterpret_cast<Hook*>(program->codeBlock + control->preWriteHook)(program, value);
    // With showsWrites off a plain diagram write would be dropped; copyBack turns it into the mode
    // that gets through.
    if (mode == kWriteFromDiagram && control->copyBack) mode = kWriteFromDiagramAlways;
    return WriteDCOTransferData(program, index, value, mode, nullptr, nullptr, convert);
}

MgErr CopyFromOperate(DSHeader* program, int32_t index, void* destination, int32_t mode) {
    const FPDCOInfo* const control = GetFPDCOInfo(program, index);
    if (!control) return kErrNone;
    // The hook below runs after each read without an error, also when no new value was waiting.
    if (const MgErr err = ReadDCOTransferData(program, index, destination, mode, nullptr, nullptr)) return err;
    using Hook = void(DSHeader*, void*);
    if (control->postReadHook && program->codeBlock)
        reinterpret_cast<Hook*>(program->codeBlock + control->postReadHook)(program, destination);
    return kErrNone;
}

MgErr WriteQXGlobal(DSHeader* program, int32_t index, const void* value, const void*, const void*) {
    return CopyToOperate(program, index, value, kWriteForBoth, false);
}

void ForgetPanelInput(DSHeader* program) {
    for (int32_t i = 0; const FPDCOInfo* const control = GetFPDCOInfo(program, i); i++) {
        if (!control->subtype) continue;
        TransferBuffer* const buffer = GetTransferBuffer(program, *control);
        const ThMutexScope lock(buffer->mutex);
        // Only the diagram's mark goes; the value and the panel's mark stay. The next
        // kReadForDiagram finds nothing until a new write.
        buffer->pendingForDiagram = 0;
    }
}
