#include "execsys/Parameters.h"

#include <algorithm>

#include "execsys/CodeProcs.h"
#include "execsys/DataSpace.h"
#include "execsys/PanelTransfer.h"
#include "execsys/SuspendedCalls.h"
#include "mgcore/DebugStream.h"
#include "mgcore/ThMutex.h"
#include "tdcore/Slices.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDContainer.h"
#include "typedesc/DSTM.h"
#include "vi/VI.h"
#include "vi/VISettings.h"

namespace {

constexpr uint32_t kListItem = 20;  // words of the compiler's description of the code
constexpr struct {
    uint32_t count, start;
} kLists[kControlLists] = {{18, 19}, {21, 22}, {23, 24}, {25, 27}, {28, 29}, {32, 33}};
constexpr uint32_t kParamCount = 12, kParamOffset = 13, kParamItem = 14;

constexpr uint16_t kIsLinked = 0x400, kLinkedTerminal = 0x1F;  // bits of FPDCOInfo::link

uint8_t* At(DSHeader* program, uint32_t offset) {
    return reinterpret_cast<uint8_t*>(program) + offset;
}
void** Slot(DSHeader* program, const FPDCOInfo& control) {
    return control.paramSlot ? reinterpret_cast<void**>(At(program, control.paramSlot)) : nullptr;
}
bool IsLinkedToOther(const FPDCOInfo& control) {
    return control.link & kIsLinked && (control.link & kLinkedTerminal) != control.conNum;
}

void FillEntry(DSHeader* program, const VirtualInstrument& vi, int32_t terminal, ParamTable::Entry* entry) {
    const FPDCOInfo* const control = ControlOfTerminal(program, terminal);
    if (!control) {
        DbgMsg(kDWarn) << "WHY no dco with conNum #" << terminal << "??";
        return;
    }
    if (!control->secondOffset) return;
    uint8_t* const cell = At(program, control->secondOffset);
    entry->data = cell;
    void** const address = AddressInCell(program, *control);
    if (!address) {
        DbgMsg(kDWarn) << "Invalid Parameter Info with conPane index = " << terminal
                       << " and dcoIndex = " << control->index << " in VI " << GetVIDisplayName(&vi).c_str();
        return;
    }
    const TDImpPtr& type = program->typeMap->Get(control->secondItem).type;
    entry->flags = std::min(GetEltTDR(type, 0).DataSize(), kMostParamBytes);
    *address = DCODefaultData(program, *control);
}

// Whether there is room for a slice of such values, in a slot of its own or in plain bytes.
bool IsSliceAt(const DSHeader* program, uint32_t offset, const TDImpPtr& type) {
    if (offset % sizeof(void*) || !IsSliceableTDR(type)) return false;
    const uint32_t dims = type.IsArray() ? ArrayNumDims(type) : 1;
    const uint32_t size = sizeof(void*) + dims * sizeof(SubArrayDim);
    const DSTM& types = *program->typeMap;
    const DSTMEntry& entry = types.Get(types.IndexAt(offset));
    return program->dataSpace->HasPlainPlace(offset, size) ||
           (IsSliceTDR(entry.type) && entry.offset == offset && entry.type.DataSize() >= size);
}

// Checks that compiled code only reads and writes the program's own values through a control's description.
bool HasSlots(const DSHeader* program, const FPDCOInfo& control) {
    const DataSpace& space = *program->dataSpace;
    if (control.paramSlot &&
        (control.paramSlot % sizeof(void*) || !space.HasPlainPlace(control.paramSlot, sizeof(void*))))
        return false;
    return !control.storageOffset || IsSliceAt(program, control.storageOffset, DCOValueType(program, control));
}

}  // namespace

const FPDCOInfo* ControlOfTerminal(const DSHeader* program, int32_t terminal) {
    const FPDCOInfo* found = nullptr;
    for (int32_t i = 0; const FPDCOInfo* const control = GetFPDCOInfo(program, i); i++)
        if (control->conNum == terminal) found = control;
    if (!found || !IsLinkedToOther(*found)) return found;
    const int32_t other = found->link & kLinkedTerminal;
    for (int32_t i = 0; const FPDCOInfo* const control = GetFPDCOInfo(program, i); i++)
        if (control->conNum == other) return control;
    return nullptr;
}

void* CalleesValue(DSHeader* program, uint32_t terminal) {
    const FPDCOInfo* const control = ControlOfTerminal(program, static_cast<int32_t>(terminal));
    return control && control->dataOffset ? At(program, control->dataOffset) : nullptr;
}

ControlIndices ControlsOf(const DSHeader* program, ControlList list) {
    const uint32_t* const info = program->controlLists;
    if (!info || !info[kLists[list].count]) return {nullptr, nullptr};
    const auto* const first =
        reinterpret_cast<const uint32_t*>(program->viInvariantDataSpacePtr + info[kLists[list].start]);
    return {first, first + info[kLists[list].count]};
}

MgErr InitControlLists(DSHeader* program, uint32_t* info) {
    uint64_t total = 0;
    for (const auto& list : kLists) total += info[list.count];
    program->controlLists = total ? info : nullptr;
    if (!total || program->sharesInvariant) return kErrNone;  // the master has filled in the offsets
    const uint32_t item = info[kListItem];
    uint32_t offset = DSItemOffset(program, item, total * sizeof(uint32_t), alignof(uint32_t));
    const bool isShared = program->viInvariantDataSpacePtr != reinterpret_cast<uint8_t*>(program);
    MgErr err = offset && isShared == bool(item & DSTM::kSecondTable) ? kErrNone : MgErr{kErrBadArg};
    for (const auto& list : kLists) {
        info[list.start] = info[list.count] ? offset : 0;
        offset += info[list.count] * sizeof(uint32_t);
    }
    for (uint32_t list = 0; !err && list < kControlLists; list++) {
        const uint32_t mark = list == kReturnedControls ? 0x80000000u : 0;  // only returned controls may have this mark
        for (const uint32_t index : ControlsOf(program, static_cast<ControlList>(list)))
            if ((index & ~mark) >= static_cast<uint32_t>(program->nDCOs)) err = kErrBadArg;
    }
    if (err) program->controlLists = nullptr;
    return err;
}

MgErr InitParameters(DSHeader* program, uint32_t* info) {
    for (int32_t i = 0; const FPDCOInfo* const control = GetFPDCOInfo(program, i); i++) {
        if (!HasSlots(program, *control)) return kErrBadArg;
        if (void** const slot = Slot(program, *control);
            slot && !(control->link & kIsLinked) && !(control->subtype && *slot))
            *slot = OwnValue(program, *control);
    }
    program->paramTable = nullptr;
    if (static_cast<int32_t>(info[kParamOffset]) < 1) return kErrNone;
    const VirtualInstrument& vi = *program->vi;
    const bool isCalled = IsStandardLikeVI(vi.GetKind()) || vi.GetKind() == kPxCallerVI;
    const uint32_t count = isCalled ? info[kParamCount] : 0;
    if (count != (isCalled ? vi.Settings().conPaneType.NumElts() : 0)) {
        info[kParamOffset] = UINT32_MAX;
        return kErrNone;
    }
    const uint32_t item = info[kParamItem];
    const uint32_t offset = DSItemOffset(
        program, item, sizeof(ParamTable) + count * uint64_t{sizeof(ParamTable::Entry)}, alignof(ParamTable));
    if (!offset || item & DSTM::kSecondTable) return kErrBadArg;
    if (!program->sharesInvariant) info[kParamOffset] = offset;
    auto* const table = reinterpret_cast<ParamTable*>(At(program, offset));
    table->site.vi = program->vi;
    table->site.cloneLink = nullptr;
    table->tag = ParamTable::kTag;
    table->count = static_cast<int32_t>(count);
    for (int32_t terminal = 0; terminal < table->count; terminal++) {
        table->Entries()[terminal] = {};
        FillEntry(program, vi, terminal, &table->Entries()[terminal]);
    }
    program->paramTable = table;
    return kErrNone;
}

void MoveParameters(DSHeader* program, const uint8_t* from, uint32_t size) {
    const auto move = [&](auto*& address) {
        const auto offset = reinterpret_cast<uintptr_t>(address) - reinterpret_cast<uintptr_t>(from);
        using Pointer = std::remove_reference_t<decltype(address)>;
        if (address && offset < size) address = reinterpret_cast<Pointer>(At(program, static_cast<uint32_t>(offset)));
    };
    move(program->controlLists);
    move(program->paramTable);
    move(program->infoPtr4);
    for (int32_t i = 0; program->paramTable && i < program->paramTable->count; i++)
        move(program->paramTable->Entries()[i].data);
    for (int32_t i = 0; const FPDCOInfo* const control = GetFPDCOInfo(program, i); i++) {
        if (void** const slot = Slot(program, *control)) move(*slot);
        if (void** const address = AddressInCell(program, *control)) move(*address);
    }
}

void* OwnValue(DSHeader* program, const FPDCOInfo& control) {
    if (!control.storageOffset) return control.secondOffset ? At(program, control.secondOffset) : nullptr;
    auto* const slice = reinterpret_cast<SliceRec*>(At(program, control.storageOffset));
    if (!control.subtype && control.secondOffset)
        MakeSliceFromHandle(DCOValueType(program, control), slice,
                            *reinterpret_cast<UHandle*>(At(program, control.secondOffset)));
    return slice;
}

static MgErr UsePanelValue(DSHeader* program, const FPDCOInfo& control) {
    if (!control.secondOffset) return kErrNone;
    if (const MgErr err = TakeDCOValue(program, control, At(program, control.secondOffset))) return err;
    if (void** const slot = Slot(program, control); slot && !(control.link & kIsLinked))
        *slot = OwnValue(program, control);
    return kErrNone;
}

MgErr UsePanelValues(DSHeader* program) {
    for (int32_t i = 0; const FPDCOInfo* const control = GetFPDCOInfo(program, i); i++) {
        if (control->conNum < 0 || control->subtype) continue;
        void** const slot = control->byPointer && !control->storageOffset ? Slot(program, *control) : nullptr;
        const MgErr err =
            slot && *slot ? CopyFromOperate(program, i, *slot, kReadAlways) : UsePanelValue(program, *control);
        if (err) return err;
    }
    return kErrNone;
}

MgErr TakeTypedResults(DSHeader* program) {
    for (int32_t i = 0; const FPDCOInfo* const control = GetFPDCOInfo(program, i); i++) {
        if (control->conNum < 0 || !control->subtype) continue;
        const FPDCOInfo* target = control;  // results may take the place of an input
        if (IsLinkedToOther(*control)) {
            target = ControlOfTerminal(program, control->link & kLinkedTerminal);
            if (!target || target->subtype || !target->byPointer) continue;
        }
        void** const slot = target->storageOffset ? nullptr : Slot(program, *target);
        if (!slot || !*slot) continue;
        if (const MgErr err = CopyFromOperate(program, i, *slot, kReadForDiagram)) return err;
    }
    return kErrNone;
}

MgErr UseOwnValues(DSHeader* program) {
    for (const uint32_t index : ControlsOf(program, kPaneControls))
        if (const MgErr err = UsePanelValue(program, *GetFPDCOInfo(program, static_cast<int32_t>(index)))) return err;
    for (const uint32_t index : ControlsOf(program, kReturnedControls)) {
        const FPDCOInfo& control = *GetFPDCOInfo(program, static_cast<int32_t>(index & INT32_MAX));
        void** const slot = Slot(program, control);
        if (slot && !IsLinkedToOther(control)) *slot = OwnValue(program, control);
    }
    return kErrNone;
}

MgErr CopyResults(DSHeader* program, const ParamTable& caller) {
    for (const uint32_t index : ControlsOf(program, kReturnedControls)) {
        const FPDCOInfo& control = *GetFPDCOInfo(program, static_cast<int32_t>(index & INT32_MAX));
        if (control.conNum < 0 || control.conNum >= caller.count) continue;
        const ParamTable::Entry* entry = &caller.Entries()[control.conNum];
        if (entry->flags) continue;
        if (IsLinkedToOther(control)) {
            const int32_t other = control.link & kLinkedTerminal;
            if (other >= caller.count) continue;
            entry = &caller.Entries()[other];
            if (!entry->flags) continue;
        }
        if (!entry->data) continue;
        if (const MgErr err = CopyDCOValue(program, control, DCODefaultData(program, control), entry->data)) return err;
    }
    return kErrNone;
}
