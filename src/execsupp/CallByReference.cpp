#include "execsupp/CallByReference.h"

#include <algorithm>
#include <cstring>

#include "execsupp/CallChain.h"
#include "execsys/DataSpace.h"
#include "execsys/PanelTransfer.h"
#include "mgcore/DataBuffers.h"
#include "mgcore/DebugStream.h"
#include "mgcore/Settings.h"
#include "qxrt/Errors.h"
#include "qxrt/References.h"
#include "tdcore/QXData.h"
#include "tdcore/Slices.h"
#include "tdcore/TDFunction.h"
#include "typedesc/InstrTypes.h"
#include "vi/VI.h"
#include "vi/VISettings.h"

namespace {

constexpr uint32_t kMostTerminals = 32;
// Of entries. In a pristine table the first one says that the node gives no value.
constexpr uint32_t kIsPassedOn = 0x80000000, kIsCallees = 0x40000000, kIsKept = 0x20000000, kHasOwnRoom = 0x10000000;
constexpr uint32_t kNeedsNoValue = kPtabOverwritten;

struct Callee {
    explicit Callee(DataSpace* const* dataSpace) : program((*dataSpace)->Header()) {
        const TDImpPtr& pane = program->vi->Settings().conPaneType;
        count = std::min(FunctionPtabEntries(pane, flags, kMostTerminals), kMostTerminals);
        slices = GetSetting("InplacerFindArraySlices");
    }
    bool Is(uint32_t terminal, uint32_t flag) const { return flags[terminal] & flag; }
    uint32_t Partner(uint32_t terminal) const { return (flags[terminal] & 0x1F) | (flags[terminal] >> 13 & 0x1E0); }
    bool IsSliced(uint32_t terminal) const { return slices && Is(terminal, kPtabSlice); }
    const TDImpPtr& Type(uint32_t terminal) const { return GetEltTDR(program->vi->Settings().conPaneType, terminal); }

    DSHeader* const program;
    uint32_t flags[kMostTerminals] = {};
    uint32_t count;
    bool slices;
};

constexpr uint32_t Bit(uint32_t terminal) {
    return 1u << terminal;
}

// The callee's own data space, or its VI further up than the caller.
bool IsRecursive(const DSHeader* callee, const DSHeader* caller) {
    if (callee == caller) return true;
    const DSHeader* top = caller;
    for (const DSHeader* one = caller; one; one = CallerDataSpace(one)) {
        if (one->vi == callee->vi) return one != caller;
        top = one;
    }
    return callee == top;
}

class Preparation {
public:
    Preparation(const Callee& callee, ParamTable* working, const ParamTable* pristine, UHandle map, uint32_t* copied,
                uint32_t* unsliced, void** scratch)
        : m_callee(callee),
          m_working(working->Entries()),
          m_pristine(pristine->Entries()),
          m_map(map),
          m_copied(copied),
          m_unsliced(unsliced),
          m_scratch(scratch) {}

    MgErr Run() {
        for (uint32_t i = 0; i < m_callee.count; i++) {
            if (!m_callee.Is(i, kPtabOutput))
                Input(i);
            else if (m_callee.Is(i, kPtabInPlace))
                if (const MgErr err = SharedOutput(i)) return err;
        }
        return kErrNone;
    }

private:
    bool NodeSharesOther(uint32_t output, uint32_t partner) const {
        return m_map && reinterpret_cast<const uint8_t*>(*m_map)[4 + output] != partner;
    }

    // An output in the memory of another terminal.
    MgErr SharedOutput(uint32_t i) {
        const uint32_t k = m_callee.Partner(i);
        if (k == i || k >= m_callee.count) {
            DbgMsg(kDWarn) << "Indicator constants not supported in dynamic function call";
            return kErrBadArg;
        }
        if (!m_callee.Is(k, kPtabSlice)) *m_unsliced |= Bit(i);
        if (NodeSharesOther(i, k))
            *m_copied |= Bit(i);
        else if (!(m_given & Bit(k)))
            *m_copied &= ~Bit(i);
        ParamTable::Entry &own = m_working[i], &other = m_working[k];
        const bool isKept = m_pristine[i].flags & kIsKept;
        if (m_callee.Is(k, kPtabOutput)) {
            if (other.data && m_pristine[k].flags & kIsKept && !isKept && !(m_redirected & Bit(k))) {
                if (own.data)
                    *m_copied &= ~Bit(i);
                else
                    own.data = m_scratch[i];
                other.data = own.data;
                other.flags &= ~kHasOwnRoom;
                m_redirected |= Bit(k);
            } else {
                own.data = other.data ? other.data : m_scratch[k];
            }
        } else if (!isKept && m_pristine[k].flags & kIsPassedOn) {
            GiveInput(i, k);
        } else {
            own.data = other.data;
        }
        return kErrNone;
    }

    // The node has no value for the input, but room for the output.
    void GiveInput(uint32_t output, uint32_t input) {
        ParamTable::Entry &own = m_working[output], &other = m_working[input];
        if (m_given & Bit(input)) {
            *m_copied |= Bit(output);
            own.data = other.data;
            return;
        }
        const bool hasRoom = own.data;
        if (!hasRoom) own.data = m_scratch[output];
        if (m_callee.IsSliced(input)) {
            if (void* const usual = CalleesValue(m_callee.program, input))
                m_callee.Type(input).CopyData(usual, own.data);
            LaySlice(input, own.data);
            other.flags = 0;
        } else {
            other = {own.data, kIsPassedOn, 0};
        }
        *m_copied = hasRoom ? *m_copied & ~Bit(output) : *m_copied | Bit(output);
        m_given |= Bit(input);
    }

    void Input(uint32_t i) {
        if (!(m_pristine[i].flags & kIsPassedOn) || m_callee.Is(i, kNeedsNoValue)) return;
        bool isShared = false;
        for (uint32_t j = 0; j < m_callee.count; j++) {
            if (j == i || !m_callee.Is(j, kPtabOutput) || !m_callee.Is(j, kPtabInPlace) || m_callee.Partner(j) != i)
                continue;
            if (m_working[j].data) return;
            if (NodeSharesOther(j, i)) *m_copied |= Bit(j);
            isShared = true;
        }
        if (isShared || m_given & Bit(i)) return;
        m_working[i] = {CalleesValue(m_callee.program, i), kIsCallees, 0};
        if (m_callee.IsSliced(i) && m_working[i].data) LaySlice(i, m_working[i].data);
    }

    // Where the callee has room for a slice, its terminal is one.
    void LaySlice(uint32_t terminal, void* array) {
        const FPDCOInfo* const control = ControlOfTerminal(m_callee.program, static_cast<int32_t>(terminal));
        if (!control || !control->storageOffset) {
            m_working[terminal].data = array;
            return;
        }
        auto* const slice =
            reinterpret_cast<SliceRec*>(reinterpret_cast<uint8_t*>(m_callee.program) + control->storageOffset);
        MakeSliceFromHandle(m_callee.Type(terminal), slice, *static_cast<UHandle*>(array));
        m_working[terminal].data = slice;
    }

    const Callee& m_callee;
    ParamTable::Entry* const m_working;
    const ParamTable::Entry* const m_pristine;
    const UHandle m_map;
    uint32_t *const m_copied, *const m_unsliced;
    void** const m_scratch;
    uint32_t m_given = 0, m_redirected = 0;  // inputs that have got a value, outputs that use another's memory
};

void CopyTable(ParamTable* to, const ParamTable* from, uint32_t terminals) {
    std::memcpy(to, from, sizeof(ParamTable) + terminals * sizeof(ParamTable::Entry));
}
CallRecord& RecordOf(ParamTable* table) {
    return *static_cast<CallRecord*>(table->callRecord);
}

// A value as the other context has it: its references and classes are looked up there by what they are called.
MgErr MoveDataCrossContext(void* data, const TDImpPtr& type, uint64_t from, uint64_t to) {
    constexpr size_t kUsualSize = 4096;
    const TDImpPtr before = TypeInContext(type, from), after = TypeInContext(type, to);
    HandleOutputBuf out(kUsualSize);
    MgErr err = kErrNone;
    {
        QXDataWriter writer(&out, kRunningVersion, GetSwappingEndianizer());
        before.WriteData(writer, data, 1, &err);
        if (!err) err = writer.Status();
    }
    if (err) return err;
    const UHandle bytes = out.ReleaseHandle(false);
    before.DeflateDataEx(data, true);
    after.InflateDefData(data, false, true);
    const auto size = static_cast<size_t>(bytes ? DSGetHandleSize(bytes) : 0);
    MemInputBuf in(bytes ? *bytes : nullptr, size);
    QXDataReader reader(&in, kRunningVersion, to, GetSwappingEndianizer());
    after.ReadData(reader, data, 1, &err);
    if (!err) err = reader.Status();
    return err ? err : in.Position() == size ? kErrNone : kErrPastEnd;
}

class MoveElement final : public SliceIterationFunctor {
public:
    MoveElement(const TDImpPtr& element, uint64_t from, uint64_t to) : m_element(element), m_from(from), m_to(to) {}
    int32_t operator()(void* element) override { return MoveDataCrossContext(element, m_element, m_from, m_to); }

private:
    const TDImpPtr& m_element;
    const uint64_t m_from, m_to;
};
MgErr MoveTerminal(const Callee& callee, uint32_t terminal, void* data, uint64_t from, uint64_t to) {
    const TDImpPtr& type = callee.Type(terminal);
    if (!callee.IsSliced(terminal) || !IsSliceableTDR(type)) return MoveDataCrossContext(data, type, from, to);
    MoveElement move(GetEltTDRFromContainer(type), from, to);
    return ForEachSliceElement(GetSliceTDR(type), *static_cast<SliceRec*>(data), move);
}

}  // namespace

MgErr CBRPrepareCall(uint32_t viRef, DataSpace* const* calleeSpace, DSHeader* caller, ParamTable* working,
                     ParamTable* pristine, UHandle terminalMap, uint32_t* copied, uint32_t* unsliced, int32_t isCopied,
                     void** scratch, uint8_t* crossesContexts) {
    const Callee callee(calleeSpace);
    *crossesContexts = ContextOfVI(callee.program->vi) != ContextOfVI(caller->vi);
    if (pristine->tag != ParamTable::kTag) DbgMsg(kDAbort) << "CBRPrepareCall: unrecognizable pristine Table";
    if (IsRecursive(callee.program, caller)) {
        if (viRef) VIRefFinishNativeCall(viRef);
        return RecordOf(pristine).status = kErrRecursiveReference;
    }
    if (!isCopied) CopyTable(working, pristine, callee.count);
    RecordOf(pristine).viRef = viRef;
    pristine->site.flags &= ~kCallSiteWaits;
    *unsliced = 0;
    uint32_t none = 0;
    Preparation preparation(callee, working, pristine, terminalMap, copied ? copied : &none, unsliced, scratch);
    return RecordOf(pristine).status = preparation.Run();
}

MgErr CBRPrepareFromPristine(DataSpace* const* calleeSpace, ParamTable* working, ParamTable* pristine, uint32_t* copied,
                             uint32_t* inPlace) {
    constexpr uint32_t kIsSlice = kIsPassedOn | kHasOwnRoom;
    const Callee callee(calleeSpace);
    CopyTable(working, pristine, callee.count);
    for (uint32_t i = 0; i < callee.count; i++) {
        if (callee.Is(i, kPtabOutput)) continue;
        if (callee.Is(i, kNeedsNoValue)) *copied &= ~Bit(i);
        if (!callee.slices || callee.Is(i, kPtabSlice) || !IsSliceableTDR(callee.Type(i))) {
            *inPlace &= ~Bit(i);
            continue;
        }
        *copied &= ~Bit(i);
        if (pristine->Entries()[i].flags != kIsSlice) {
            *inPlace |= Bit(i);
            continue;
        }
        working->Entries()[i].flags = kIsPassedOn;
        if (const ParamTable* const own = callee.program->paramTable)
            working->Entries()[i] = {own->Entries()[i].data, kIsSlice, 0};
    }
    return RecordOf(pristine).status = kErrNone;
}

MgErr CBRMoveDataCrossContext(ParamTable* table, DataSpace* const* calleeSpace, DSHeader* caller, int32_t toCaller) {
    const Callee callee(calleeSpace);
    const uint64_t ofCallee = ContextOfVI(callee.program->vi), ofCaller = ContextOfVI(caller->vi);
    MgErr result = kErrNone;
    for (uint32_t i = 0; i < callee.count && i < static_cast<uint32_t>(table->count); i++) {
        const ParamTable::Entry& entry = table->Entries()[i];
        if (!entry.data || entry.flags & (kIsCallees | kHasOwnRoom) || callee.Is(i, kPtabInPlace)) continue;
        if (!callee.Type(i).ContainsContext()) continue;
        const MgErr err =
            MoveTerminal(callee, i, entry.data, toCaller ? ofCallee : ofCaller, toCaller ? ofCaller : ofCallee);
        if (!result) result = err;
    }
    return result;
}

int32_t CBRCheckConPaneFlags(DataSpace* const* calleeSpace, UHandle expected) {
    if (!expected) return 0;
    const Callee callee(calleeSpace);
    const auto* const words = reinterpret_cast<const uint32_t*>(*expected);
    return words[0] != callee.count || !std::equal(callee.flags, callee.flags + callee.count, words + 1);
}
