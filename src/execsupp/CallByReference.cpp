/*
 * Works out where a called VI finds the values of its terminals when the calling node has only a
 * reference to it. CBRPrepareCall copies the node's pristine table to a working one, and a
 * Preparation then goes over the terminals in order: inputs without a value fall back on the
 * callee's own, and outputs that work in place share an address with their partner. Bit masks tell
 * the node which outputs it has to copy back, and the status goes into the record of the pristine
 * table. CBRMoveDataCrossContext later rewrites the values at these addresses when the two VIs
 * belong to different application contexts.
 */
#include "execsupp/CallByReference.h"

#include <algorithm>
#include <bitset>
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
using Terminals = std::bitset<kMostTerminals>;  // one bit for each terminal, as in compiled code
// Flags of table entries. In a pristine table kIsPassedOn says that the node gives no value.
constexpr uint32_t kIsPassedOn = 0x80000000, kIsCallees = 0x40000000, kIsKept = 0x20000000, kHasOwnRoom = 0x10000000;
constexpr uint32_t kNeedsNoValue = kPtabOverwritten;

// What the type of the callee's pane says about its terminals, read once for each call. No more
// than 32 terminals count, so that each has its bit in a Terminals mask.
struct Callee {
    explicit Callee(DataSpace* const* dataSpace) : program((*dataSpace)->Header()) {
        const TDImpPtr& pane = program->vi->Settings().conPaneType;
        count = std::min(FunctionPtabEntries(pane, flags, kMostTerminals), kMostTerminals);
        slices = GetSetting("InplacerFindArraySlices");
    }
    bool Is(uint32_t terminal, uint32_t flag) const { return flags[terminal] & flag; }
    // The partner's number is split: its low five bits are bits 0 to 4 of the flags, the next four
    // are bits 18 to 21. Flags with 0x40003 in these places give 3 | 0x20 = 35, which
    // PlaceWithPartner refuses because count is at most 32.
    uint32_t Partner(uint32_t terminal) const { return (flags[terminal] & 0x1F) | (flags[terminal] >> 13 & 0x1E0); }
    bool IsSliced(uint32_t terminal) const { return slices && Is(terminal, kPtabSlice); }
    const TDImpPtr& Type(uint32_t terminal) const { return GetEltTDR(program->vi->Settings().conPaneType, terminal); }

    DSHeader* const program;
    uint32_t flags[kMostTerminals] = {};
    uint32_t count;
    bool slices;
};

// True when the callee is the caller's own data space, or its VI is running further up among the callers.
bool IsRecursive(const DSHeader* callee, const DSHeader* caller) {
    if (callee == caller) return true;
    const DSHeader* top = caller;
    for (const DSHeader* one = caller; one; one = CallerDataSpace(one)) {
        // The caller itself is the first one in this walk. Another data space of the caller's own
        // VI therefore ends the search with false, while the same VI further up means recursion.
        if (one->vi == callee->vi) return one != caller;
        top = one;
    }
    return callee == top;
}

// Gives every terminal an address in the working table.
class Preparation {
public:
    Preparation(const Callee& callee, ParamTable* working, const ParamTable* pristine, UHandle map, void** scratch,
                Terminals copiedBefore)
        : copied(copiedBefore),
          m_callee(callee),
          m_working(working->Entries()),
          m_pristine(pristine->Entries()),
          m_map(map),
          m_scratch(scratch) {}

    MgErr Run() {
        // The order matters: m_placed and m_moved tell a later terminal what earlier outputs have
        // done. An output that doesn't work in place keeps the entry that the table already has.
        for (uint32_t i = 0; i < m_callee.count; i++) {
            if (!m_callee.Is(i, kPtabOutput))
                PlaceInput(i);
            else if (m_callee.Is(i, kPtabInPlace))
                if (const MgErr err = PlaceWithPartner(i)) return err;
        }
        return kErrNone;
    }
    Terminals copied;    // the node copies these outputs back
    Terminals unsliced;  // outputs whose partner can't be a slice

private:
    enum class Partner {
        kInputWithValue,
        kInputWithout,
        kInputOfAnother,  // an input without a value that has got its place from an earlier output
        kOutput,
        kOutputThatMoves,  // an output that moves to the first one that the node doesn't keep where it is
    };
    // Asks the pristine flags, which stay the same during the run, together with what earlier
    // outputs did. An output that is kept where it is can't lend its place to an input, so it
    // counts as following the input even when that has no value.
    Partner KindOfPartner(uint32_t output, uint32_t partner) const {
        const uint32_t its = m_pristine[partner].flags;
        const bool isKept = m_pristine[output].flags & kIsKept;
        if (m_callee.Is(partner, kPtabOutput)) {
            // A partner moves only once, and only if it has an address to give up. After that,
            // further outputs with the same partner are of kind kOutput and take the address it
            // moved to.
            const bool moves = m_working[partner].data && its & kIsKept && !isKept && !m_moved[partner];
            return moves ? Partner::kOutputThatMoves : Partner::kOutput;
        }
        if (isKept || !(its & kIsPassedOn)) return Partner::kInputWithValue;
        return m_placed[partner] ? Partner::kInputOfAnother : Partner::kInputWithout;
    }

    // Gives an output the place that it shares with another terminal.
    MgErr PlaceWithPartner(uint32_t i) {
        const uint32_t k = m_callee.Partner(i);
        // An output that names itself or a terminal beyond the pane has nobody to share with, and
        // m_working must not be indexed with such a number.
        if (k == i || k >= m_callee.count) {
            DbgMsg(kDWarn) << "Indicator constants not supported in dynamic function call";
            return kErrBadArg;
        }
        unsliced[i] = !m_callee.Is(k, kPtabSlice);
        // The bit that the node or PlaceInput set before survives only if an earlier output placed
        // the partner and the node shares the same one. The cases below may still change it.
        if (NodeSharesOther(i, k) || !m_placed[k]) copied[i] = NodeSharesOther(i, k);
        ParamTable::Entry &own = m_working[i], &partner = m_working[k];
        // Must be read before the switch, because the cases fill in own.data and then still need
        // to know whether the node had given an address.
        const bool hasPlace = own.data;
        switch (KindOfPartner(i, k)) {
            case Partner::kInputWithValue:
                own.data = partner.data;
                break;
            case Partner::kInputOfAnother:
                own.data = partner.data;
                // Two outputs now end up in one place, so the node has to fetch this one from
                // there.
                copied[i] = true;
                break;
            case Partner::kInputWithout:
                if (!hasPlace) own.data = m_scratch[i];
                PlaceInputAt(k, own.data);
                // A value in the node's scratch isn't yet where the node wants it; one at the
                // node's own address is.
                copied[i] = !hasPlace;
                break;
            case Partner::kOutput:
                own.data = partner.data ? partner.data : m_scratch[k];
                break;
            case Partner::kOutputThatMoves:
                if (!hasPlace) own.data = m_scratch[i];
                if (hasPlace) copied[i] = false;
                partner.data = own.data;
                // The partner now lives at this output's address, so the mark for room of its own
                // no longer holds.
                partner.flags &= ~kHasOwnRoom;
                m_moved[k] = true;
                break;
        }
        return kErrNone;
    }
    bool NodeSharesOther(uint32_t output, uint32_t partner) const {
        // Example: the callee's output 2 shares with input 1. If byte 6 of the map holds 0, the
        // node has passed input 0 in that place, and the answer is true. Without a map nothing
        // differs.
        return m_map && reinterpret_cast<const uint8_t*>(*m_map)[4 + output] != partner;
    }
    // Puts an input without a value into the place of an output.
    void PlaceInputAt(uint32_t input, void* place) {
        m_placed[input] = true;
        if (!m_callee.IsSliced(input)) {
            m_working[input] = {place, kIsPassedOn, 0};
            return;
        }
        // A slice describes an array that is already there, so the control's value has to be in
        // the shared place before LaySlice reads the handle from it.
        if (void* const usual = CalleesValue(m_callee.program, input)) m_callee.Type(input).CopyData(usual, place);
        LaySlice(input, place);
        m_working[input].flags = 0;
    }

    // Gives an input without a value that of its control, unless an output gives it a place.
    void PlaceInput(uint32_t i) {
        // Inputs that the node passes keep their entry. One that the callee overwrites anyway
        // needs no value at all.
        if (!(m_pristine[i].flags & kIsPassedOn) || m_callee.Is(i, kNeedsNoValue)) return;
        bool isShared = false;
        for (uint32_t j = 0; j < m_callee.count; j++) {
            if (j == i || !m_callee.Is(j, kPtabOutput) || !m_callee.Is(j, kPtabInPlace) || m_callee.Partner(j) != i)
                continue;
            // The output has an address of its own, and PlaceWithPartner puts this input there, or
            // has already done so.
            if (m_working[j].data) return;
            if (NodeSharesOther(j, i)) copied[j] = true;
            isShared = true;
        }
        // An input that some output shares is left to PlaceWithPartner. Giving it the callee's
        // value here would separate the two.
        if (isShared || m_placed[i]) return;
        m_working[i] = {CalleesValue(m_callee.program, i), kIsCallees, 0};
        if (m_callee.IsSliced(i) && m_working[i].data) LaySlice(i, m_working[i].data);
    }

    // Makes the terminal a slice of the array where the callee has room for a slice; else the array itself.
    void LaySlice(uint32_t terminal, void* array) {
        const FPDCOInfo* const control = ControlOfTerminal(m_callee.program, static_cast<int32_t>(terminal));
        // An offset of 0 stands for no room, since the record would otherwise lie at the very
        // start of the callee's data space.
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
    // Read only, and kept beside the working entries because those lose their original flags while
    // places are given out.
    const ParamTable::Entry* const m_pristine;
    const UHandle m_map;
    void** const m_scratch;
    Terminals m_placed, m_moved;  // inputs that share the place of an output; outputs that have moved to another one
};

void CopyTable(ParamTable* to, const ParamTable* from, uint32_t terminals) {
    // The header is copied with the entries, and with it the pointer to the call record. Both
    // tables therefore report to the same CallRecord.
    std::memcpy(to, from, sizeof(ParamTable) + terminals * sizeof(ParamTable::Entry));
}
CallRecord& RecordOf(ParamTable* table) {
    return *static_cast<CallRecord*>(table->callRecord);
}

// Converts a value for another application context: its references and classes are looked up there by name.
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
    // Up to here the value is untouched, so a failed save leaves it as it was.
    if (err) return err;
    const UHandle bytes = out.ReleaseHandle(false);
    // The old content is released under the type it was made with. The default value then put in
    // its place gives the reader something whole to fill, also if reading fails halfway.
    before.DeflateDataEx(data, true);
    after.InflateDefData(data, false, true);
    const auto size = static_cast<size_t>(bytes ? DSGetHandleSize(bytes) : 0);
    MemInputBuf in(bytes ? *bytes : nullptr, size);
    QXDataReader reader(&in, kRunningVersion, to, GetSwappingEndianizer());
    after.ReadData(reader, data, 1, &err);
    if (!err) err = reader.Status();
    // Bytes left over mean that the two types don't describe the same data, which counts as an
    // error even though each read succeeded.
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
    // Behind a sliced terminal lies a SliceRec and not an array, so its elements are converted one
    // by one where they are, and the slice goes on describing the same places.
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
        // The reference is finished here because the record hasn't received it yet: viRef is
        // stored only for calls that pass this check.
        if (viRef) VIRefFinishNativeCall(viRef);
        return RecordOf(pristine).status = kErrRecursiveReference;
    }
    if (!isCopied) CopyTable(working, pristine, callee.count);
    RecordOf(pristine).viRef = viRef;
    pristine->site.flags &= ~kCallSiteWaits;
    // The node's mask goes in as a starting point and comes back changed, also when the run stops
    // with an error.
    Preparation preparation(callee, working, pristine, terminalMap, scratch, copied ? *copied : 0);
    const MgErr err = preparation.Run();
    if (copied) *copied = static_cast<uint32_t>(preparation.copied.to_ulong());
    *unsliced = static_cast<uint32_t>(preparation.unsliced.to_ulong());
    return RecordOf(pristine).status = err;
}

MgErr CBRPrepareFromPristine(DataSpace* const* calleeSpace, ParamTable* working, ParamTable* pristine, uint32_t* copied,
                             uint32_t* inPlace) {
    constexpr uint32_t kIsSlice = kIsPassedOn | kHasOwnRoom;
    const Callee callee(calleeSpace);
    CopyTable(working, pristine, callee.count);
    Terminals copiedNow = copied ? *copied : 0, inPlaceNow = inPlace ? *inPlace : 0;
    for (uint32_t i = 0; i < callee.count; i++) {
        if (callee.Is(i, kPtabOutput)) continue;
        const bool maySlice = callee.slices && !callee.Is(i, kPtabSlice) && IsSliceableTDR(callee.Type(i));
        // Only bits of inputs change in this loop; those of outputs and of terminals beyond the
        // pane go back as they came.
        if (maySlice || callee.Is(i, kNeedsNoValue)) copiedNow[i] = false;
        if (!maySlice || pristine->Entries()[i].flags != kIsSlice) {
            inPlaceNow[i] = maySlice;
            continue;
        }
        working->Entries()[i].flags = kIsPassedOn;
        // The callee's own table knows the address of its slice. Without such a table the input
        // stays without a value.
        if (const ParamTable* const own = callee.program->paramTable)
            working->Entries()[i] = {own->Entries()[i].data, kIsSlice, 0};
    }
    if (copied) *copied = static_cast<uint32_t>(copiedNow.to_ulong());
    if (inPlace) *inPlace = static_cast<uint32_t>(inPlaceNow.to_ulong());
    return RecordOf(pristine).status = kErrNone;
}

MgErr CBRMoveDataCrossContext(ParamTable* table, DataSpace* const* calleeSpace, DSHeader* caller, int32_t toCaller) {
    const Callee callee(calleeSpace);
    const uint64_t ofCallee = ContextOfVI(callee.program->vi), ofCaller = ContextOfVI(caller->vi);
    MgErr result = kErrNone;
    for (uint32_t i = 0; i < callee.count && i < static_cast<uint32_t>(table->count); i++) {
        const ParamTable::Entry& entry = table->Entries()[i];
        // A terminal that works in place has the address of its partner, whose turn comes by
        // itself. Converting the same value twice would read it in a context that it has already
        // left.
        if (!entry.data || entry.flags & (kIsCallees | kHasOwnRoom) || callee.Is(i, kPtabInPlace)) continue;
        if (!callee.Type(i).ContainsContext()) continue;
        const MgErr err =
            MoveTerminal(callee, i, entry.data, toCaller ? ofCallee : ofCaller, toCaller ? ofCaller : ofCallee);
        // The first error is the one reported, but the loop goes on so that the other terminals
        // are still converted.
        if (!result) result = err;
    }
    return result;
}

int32_t CBRCheckConPaneFlags(DataSpace* const* calleeSpace, UHandle expected) {
    if (!expected) return 0;
    const Callee callee(calleeSpace);
    const auto* const words = reinterpret_cast<const uint32_t*>(*expected);
    // The array holds its count first and then one number for each terminal. Unequal counts answer
    // 1 at once, so that no more flags are compared than the array announces.
    return words[0] != callee.count || !std::equal(callee.flags, callee.flags + callee.count, words + 1);
}
