#include "execsys/DataSpace.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <new>
#include <utility>

#include "execsys/CodeProcs.h"
#include "execsys/EContext.h"
#include "execsys/ElementRunner.h"
#include "execsys/ExecContext.h"
#include "execsys/PanelTransfer.h"
#include "execsys/Parameters.h"
#include "execsys/PostedProcedures.h"
#include "execsys/SelectiveDeallocation.h"
#include "execsys/SubVICalls.h"
#include "execsys/VIRuns.h"
#include "mgcore/ClearMemory.h"
#include "tdcore/DefaultMemory.h"
#include "tdcore/QXData.h"
#include "tdcore/TDContainer.h"
#include "tracing/VIProfiler.h"
#include "typedesc/DSTM.h"
#include "vi/VI.h"

namespace {

constexpr size_t kAlignment = 64;
constexpr uint32_t kGrowth = 2048;  // room for later values
constexpr int32_t kNotHandled = 1;  // answered by an operation of the program's code that leaves the work to the engine

// Prepares an element as compiled code expects it.
void InitElement(DSHeader* header, QE* element, uint32_t index) {
    element->owner = element->codeOwner = header;
    element->index = index;
    element->shortCount = 1;
}
void PointToHeader(DSHeader* header, bool isNew) {
    uint32_t index = 0;
    for (QE* element : {&header->topQE, &header->auxQE, &header->entryQE}) {
        index++;
        if (isNew) InitElement(header, element, index);
        element->owner = element->codeOwner = header;
    }
    for (uint32_t i = 0; i < header->nClumps; i++) {
        QE* const clump = reinterpret_cast<QE*>(header->clumpQEs + i * kClumpSize);
        clump->owner = clump->codeOwner = header;
    }
}

}  // namespace

void DataSpace::Free::operator()(uint8_t* bytes) const {
    std::free(bytes);
}

MgErr DataSpace::Block::Grow(uint32_t needed) {
    if (needed <= size) return kErrNone;
    const size_t room = (size_t{needed} + (size ? kGrowth : 0) + kAlignment - 1) / kAlignment * kAlignment;
    std::unique_ptr<uint8_t, Free> grown(
        room > UINT32_MAX ? nullptr : static_cast<uint8_t*>(std::aligned_alloc(kAlignment, room)));
    if (!grown) return kErrNoMemory;
    if (size) std::memcpy(grown.get(), bytes.get(), size);
    ClearMemory(grown.get() + size, room - size);
    bytes = std::move(grown);
    size = static_cast<uint32_t>(room);
    return kErrNone;
}

template <class Visit>
void DataSpace::ForEach(uint32_t first, uint32_t without, Visit visit) const {
    DSTM* const types = Header()->typeMap;
    if (!types) return;
    const auto walk = [&](uint32_t table, uint32_t count, uint32_t summary) {
        if (summary & without) return;
        for (uint32_t i = first; i < count; i++) {
            const uint32_t index = i | table;
            const DSTMEntry& entry = types->Get(index);
            if (entry.flags & (without | DSTMEntry::kTakesNoSpace) || !entry.type) continue;
            uint8_t* const value = Value(index);
            if (value && !visit(entry, value)) return;
        }
    };
    walk(0, types->Count(), types->SummaryFlags());
    // The summary flags of each table are its own: those of the first say nothing about the second.
    if (m_invariant.size && first <= 1) walk(DSTM::kSecondTable, types->SecondCount(), types->SecondSummaryFlags());
}

bool DataSpace::HasPlainPlace(uint32_t offset, uint32_t size) const {
    const DSTM* const types = Header()->typeMap;
    const uint32_t index = types && Holds(offset, size) ? types->IndexAt(offset) : DSTM::kNoValue;
    if (index == DSTM::kNoValue || IsCodeTable(Header(), index, false)) return false;
    const DSTMEntry& entry = types->Get(index);
    return size <= entry.type.DataSize() - (offset - entry.offset) && !entry.type.ShapeCode() &&
           !IsTransferBuffer(entry.type);
}

uint8_t* DataSpace::Value(uint32_t index) const {
    DSHeader* const header = Header();
    const uint32_t offset = header->typeMap->Offset(index);
    const DSTMEntry& entry = header->typeMap->Get(index);
    if (offset == DSTM::kNoValue || entry.flags & DSTMEntry::kTakesNoSpace) return nullptr;
    // The type map may have grown for another instance since this one was made.
    const DataSpace* const owner = index & DSTM::kSecondTable && header->sharesInvariant ? header->parallelOwner : this;
    const Block& block = index & DSTM::kSecondTable ? owner->m_invariant : m_main;
    if (offset > block.size || entry.type.DataSize() > block.size - offset) return nullptr;
    return block.bytes.get() + offset;
}

std::unique_ptr<DataSpace> DataSpace::Make(MgErr* err, VirtualInstrument* vi, DSTM* types, CProcs* code,
                                           DataSpace* shared) {
    std::unique_ptr<DataSpace> space(new (std::nothrow) DataSpace);
    *err = !space                                                                      ? MgErr{kErrNoMemory}
           : types && types->Count() && types->Get(0).flags & DSTMEntry::kTakesNoSpace ? MgErr{kErrBadArg}
                                                                                       // the header
                                                                                       : kErrNone;
    if (*err) return nullptr;
    uint32_t size = 0;
    if (code && code->operations[kMainBlockSize])
        size =
            reinterpret_cast<uint32_t (*)(DSTM*, uint32_t)>(code->operations[kMainBlockSize])(types, sizeof(DSHeader));
    if (!size && types) size = types->DataSize();
    const uint32_t invariantSize = types && !shared ? types->SecondDataSize() : 0;
    // Programs keep large values behind handles: only damaged types need more.
    *err = std::max(size, invariantSize) > kMostMemoryForNothing
               ? MgErr{kErrNoMemory}
               : space->m_main.Grow(std::max<uint32_t>(size, sizeof(DSHeader)));
    if (!*err) *err = space->m_invariant.Grow(invariantSize);
    if (*err) return nullptr;

    DSHeader* const header = space->Header();
    header->tag = DSHeader::kTag;
    header->traceId = 1;
    header->dataSpace = space.get();
    header->vi = vi;
    header->cprocs = code;
    header->typeMap = types;
    header->creationFlag = size < sizeof(DSHeader);
    header->viInvariantDataSpacePtr = shared          ? shared->Header()->viInvariantDataSpacePtr
                                      : invariantSize ? space->m_invariant.bytes.get()
                                                      : space->m_main.bytes.get();
    PointToHeader(header, true);
    MgErr (*const inflate)(DataSpace*) = CodeOperationOf<MgErr(DataSpace*)>(header, kInflate);
    *err = inflate ? inflate(space.get()) : kNotHandled;
    if (*err == kNotHandled) *err = space->InflateDefaults(1);
    if (*err) return nullptr;
    return space;
}

std::unique_ptr<DataSpace> DataSpace::Create(MgErr* err, VirtualInstrument* vi, DSTM* types, CProcs* code) {
    return Make(err, vi, types, code, nullptr);
}

std::unique_ptr<DataSpace> DataSpace::Clone(MgErr* err, DataSpace* master, bool shareInvariant, VirtualInstrument* vi) {
    DSHeader* const first = master->Header();
    // Without a second table each instance has the shared values in its own block.
    const bool shares = shareInvariant && master->m_invariant.size;
    std::unique_ptr<DataSpace> clone =
        Make(err, vi ? vi : first->vi, first->typeMap, first->cprocs, shares ? master : nullptr);
    if (!clone) return nullptr;
    DSHeader* const header = clone->Header();
    header->sharesInvariant = shares;
    header->viKind = first->viKind;
    MgErr (*const copy)(DSHeader*, DSHeader*) = CodeOperationOf<MgErr(DSHeader*, DSHeader*)>(header, kCopyInvariants);
    *err = copy ? copy(header, first) : kNotHandled;
    if (*err == kNotHandled) *err = clone->CopyInvariants(*master);
    if (*err) return nullptr;

    header->parallelOwner = master;
    CopySubVICalls(header, first);
    header->prevParallel = first->prevParallel;
    (first->prevParallel ? first->prevParallel->nextParallel : first->nextParallel) = header;
    first->prevParallel = header;
    return clone;
}

DSHeader* ProgramOf(const VirtualInstrument* vi) {
    DataSpace* const space = vi ? vi->Execution().DataBlock() : nullptr;
    return space ? space->Header() : nullptr;
}

DataSpace::~DataSpace() {
    if (!m_main.size) return;
    WaitUntilLeft(Header());  // a thread that has asked the panel to let an element go on may still be in the code
    delete panel.exchange(nullptr);
    ForgetPostedProcs(Header());
    ForgetLargeValues(Header());
    DisposeVIDataSpace(Header());
    FreeDSProfile(Header());
    int64_t (*const deflate)(DSHeader*) = CodeOperationOf<int64_t(DSHeader*)>(Header(), kDeflate);
    if (!deflate || deflate(Header()) == kNotHandled) Deflate();
    LeaveParallels();
}

void DataSpace::LeaveParallels() {
    DSHeader* const header = Header();
    if (!header->parallelOwner) return;
    DSHeader* const first = header->parallelOwner->Header();
    (header->prevParallel ? header->prevParallel->nextParallel : first->nextParallel) = header->nextParallel;
    (header->nextParallel ? header->nextParallel->prevParallel : first->prevParallel) = header->prevParallel;
}

MgErr DataSpace::InflateDefaults(uint32_t first) {
    const DefaultMemory together;
    MgErr err = kErrNone;
    ForEach(first, kDSNoInflate, [&err](const DSTMEntry& entry, uint8_t* value) {
        err = entry.type.InflateDefData(value, false, true);
        return !err;
    });
    return err;
}

int64_t DataSpace::Deflate() {
    int64_t released = 0;
    ForEach(1, kDSNoDeflate, [&released](const DSTMEntry& entry, uint8_t* value) {
        released += entry.type.DeflateDataEx(value, true);
        return true;
    });
    return released;
}

int64_t DataSpace::Shrink(bool panelValuesOnly) try {
    int64_t released = 0;
    for (const uint32_t index : ListValuesOfRuns(Header())) {
        const DSTMEntry& entry = Header()->typeMap->Get(index);
        uint8_t* const value = !panelValuesOnly || entry.flags & kDSPanelValue ? Value(index) : nullptr;
        if (value) released += entry.type.ShrinkData(value, value + entry.type.DataSize(), false);
    }
    return released;
} catch (const std::bad_alloc&) {
    return 0;
}

// Visits those values of a control's entry that are the same in all instances: the value in the buffer, in the diagram,
// or in the cell. Calls visit(element) for each.
template <class Visit>
static MgErr ForEachDefault(const DSTMEntry& entry, uint32_t version, bool skipsFirst, Visit visit) {
    constexpr uint32_t kOldest = 0x4, kAll = 0x10, kCell = 0x20, kDiagram = 0x40;
    constexpr uint32_t kLastOldVersion = 0x10002133;
    const uint32_t flags = entry.flags;
    for (uint32_t i = 1; i < entry.type.NumElts(); i++) {
        const bool isTaken = flags & kOldest ? i == (version <= kLastOldVersion ? 2u : 1u)
                             : flags & kAll  ? i <= 3
                             : flags & kCell ? i == 3
                                             : i == 2 && flags & kDiagram;
        if (!isTaken || std::exchange(skipsFirst, false)) continue;
        if (const MgErr err = visit(i)) return err;
    }
    return kErrNone;
}

MgErr DataSpace::UnflattenDefaults(QXDataReader& reader, uint32_t version) {
    constexpr uint32_t kIsNotSaved = 0x0C08, kWithoutFirst = 0x200;
    DSTM* const types = Header()->typeMap;
    if (!types) return kErrNone;
    const uint32_t table = types->SecondCount() ? DSTM::kSecondTable : 0;
    for (uint32_t i = 1; i < (table ? types->SecondCount() : types->Count()); i++) {
        const DSTMEntry& entry = types->Get(i | table);
        uint8_t* const value = entry.flags & kIsNotSaved ? nullptr : Value(i | table);
        if (!value) continue;
        MgErr err = kErrNone;
        if (entry.flags & kDSCopiedWhole)
            entry.type.ReadData(reader, value, 1, &err);
        else if (entry.flags & kDSAlternatives && entry.type.IsCluster())
            err = ForEachDefault(entry, version, entry.flags & kWithoutFirst, [&](uint32_t element) {
                MgErr status = kErrNone;
                GetEltTDR(entry.type, element).ReadData(reader, value + entry.type.EltOffset(element), 1, &status);
                return status;
            });
        if (!err) err = reader.Status();
        if (err) return err;
    }
    return kErrNone;
}

MgErr DataSpace::CopyInvariants(const DataSpace& master) {
    DSHeader* const header = Header();
    if (header->viInvariantDataSpacePtr == master.Header()->viInvariantDataSpacePtr || !header->typeMap)
        return kErrNone;
    const DSTM& types = *header->typeMap;
    const uint32_t table = types.SecondCount() ? DSTM::kSecondTable : 0;
    for (uint32_t i = 1; i < (table ? types.SecondCount() : types.Count()); i++) {
        const DSTMEntry& entry = types.Get(i | table);
        if (entry.flags & DSTMEntry::kTakesNoSpace) continue;
        const uint8_t* const from = master.Value(i | table);
        uint8_t* const to = Value(i | table);
        if (!from || !to) continue;
        MgErr err = kErrNone;
        if (entry.flags & kDSCopiedWhole)
            err = entry.type.CopyData(from, to);
        else if (entry.flags & kDSAlternatives && entry.type.IsCluster())
            err = ForEachDefault(entry, kRunningVersion, false, [&](uint32_t element) {
                const uint32_t offset = entry.type.EltOffset(element);
                return GetEltTDR(entry.type, element).CopyData(from + offset, to + offset);
            });
        if (err) return err;
    }
    return kErrNone;
}

MgErr DataSpace::AddValue(const TDImpPtr& type, uint32_t flags, uint32_t* index) {
    if (!type) return kErrBadArg;
    DSTM* const types = Header()->typeMap;
    const bool isInvariant = m_invariant.size && flags & kDSInvariant;
    if (const MgErr err = isInvariant ? types->AddSecondTD(type, flags, index) : types->AddTD(type, flags, index))
        return err;
    if (flags & DSTMEntry::kTakesNoSpace) return kErrNone;
    DSHeader* const old = Header();
    // Compiled clumps lie in the block itself, which has moved.
    const uintptr_t clumps = reinterpret_cast<uintptr_t>(old->clumpQEs) - reinterpret_cast<uintptr_t>(old);
    const bool ownsClumps = old->nClumps && clumps < m_main.size;
    const uint8_t* const oldBytes = m_main.bytes.get();
    const uint32_t oldSize = m_main.size;
    if (const MgErr err = isInvariant ? m_invariant.Grow(types->SecondDataSize()) : m_main.Grow(types->DataSize()))
        return err;
    DSHeader* const header = Header();
    if (isInvariant) {
        header->viInvariantDataSpacePtr = m_invariant.bytes.get();
        for (DSHeader* clone = IsClone() ? nullptr : header->nextParallel; clone; clone = clone->nextParallel)
            if (clone->sharesInvariant) clone->viInvariantDataSpacePtr = m_invariant.bytes.get();
    }
    if (header != old) {
        if (!m_invariant.size && !header->sharesInvariant) header->viInvariantDataSpacePtr = m_main.bytes.get();
        if (ownsClumps) header->clumpQEs = m_main.bytes.get() + clumps;
        PointToHeader(header, false);
        if (header->isInitialised) MoveParameters(header, oldBytes, oldSize);
        // The neighbours in the list of instances know this one by its address.
        DSHeader* const first = IsClone() ? header->parallelOwner->Header() : nullptr;
        if (first) {
            (header->prevParallel ? header->prevParallel->nextParallel : first->nextParallel) = header;
            (header->nextParallel ? header->nextParallel->prevParallel : first->prevParallel) = header;
        }
    }
    return type.InflateDefData(Value(*index), false, true);
}

int32_t InflateDataSpaceEntries(void* dataSpace, const DSTM&, uint32_t start) {
    return static_cast<DataSpace*>(dataSpace)->InflateDefaults(start);
}

DSHeader* CallerDataSpace(const DSHeader* program) {
    const QE* const caller = program->caller;
    return !caller || caller == &program->topQE || caller == &program->auxQE ? nullptr : caller->owner;
}
uint64_t DataSpaceContext(const void* header) {
    return header ? ContextOfVI(static_cast<const DSHeader*>(header)->vi) : 0;
}
uint64_t CurrentAppContext() {
    const QE* const element = GetCurrentQE();
    return element ? DataSpaceContext(element->owner) : 0;
}
