/*
 * Loads, edits and checks the pairing of a method's terminals. Editing works on numbers alone and
 * doesn't look at a function type, so a signature can be unsuitable until Check or Fits has
 * compared it with one. Both walk the lone output and the pairs with a UsedTerminals, which finds
 * terminals that are missing, used twice or of the wrong direction.
 */
#include "vi/MethodSignature.h"

#include <new>

#include "mgcore/DebugStream.h"
#include "tdcore/QXData.h"
#include "tdcore/TDContainer.h"
#include "tdcore/TDFunction.h"
#include "tdcore/TDImp.h"

namespace {

constexpr int32_t kMostTerminals = 28;  // the most terminals of a connector pane

// Remembers the used terminals as one bit each, for which 28 terminals leave room in 32 bits.
// Inputs and outputs share the bits because they share one numbering. The function type is held by
// reference and must outlive this object.
class UsedTerminals {
public:
    explicit UsedTerminals(const TDImpPtr& function) : m_function(function) {}
    bool IsThere(int16_t terminal, bool isOutput) const {
        return terminal < kMostTerminals && uint32_t(terminal) < m_function.NumElts() &&
               FunctionEltHas(m_function, uint32_t(terminal), kPtabOutput) == isOutput;
    }
    bool Use(int16_t terminal, bool isOutput) {  // false: there is no such terminal, or it was used before
        // A negative number means no terminal, which is allowed any number of times.
        if (terminal < 0) return true;
        if (!IsThere(terminal, isOutput) || m_used >> terminal & 1) return false;
        m_used |= 1u << terminal;
        return true;
    }

private:
    const TDImpPtr& m_function;
    uint32_t m_used = 0;
};

}  // namespace

// Big-endian: i16 lone | i32 pairs | for each: i16 input, i16 output
MgErr MethodSignature::Load(QXDataReader& reader) try {
    constexpr size_t kPairSize = 4;
    *this = {};
    MethodSignature read;
    read.lone = reader.ReadInt16();
    const int32_t count = reader.ReadInt32();
    // The count is checked before memory is taken for it. Zero or a negative count gives no pairs.
    if (count > 0 && reader.CheckCount(size_t(count), kPairSize)) {
        read.pairs.resize(size_t(count));
        for (Pair& pair : read.pairs) {
            pair.input = reader.ReadInt16();
            pair.output = reader.ReadInt16();
        }
    }
    // Everything was read into a local signature, so after an error this one is still empty.
    if (const MgErr err = reader.Status()) return err;
    *this = std::move(read);
    return kErrNone;
} catch (const std::bad_alloc&) {
    return kErrNoMemory;
}

// With the lone output 3 and the pairs {0, 4} and {1, 5}, output 5 gives 2, and input 3 gives -1,
// because the lone terminal is only compared with outputs.
int32_t MethodSignature::FindTerminal(int16_t terminal, bool isOutput) const {
    if (isOutput && terminal == lone) return 0;
    for (size_t i = 0; i < pairs.size(); i++)
        if ((isOutput ? pairs[i].output : pairs[i].input) == terminal) return int32_t(i + 1);
    return -1;
}

void MethodSignature::FlipTerminal(int16_t terminal, bool wasOutput) {
    const int32_t position = FindTerminal(terminal, wasOutput);
    if (position < 0) return;
    if (!position) {
        // A lone output that becomes an input has no pair to move within, so it leaves the
        // signature.
        lone = -1;
        return;
    }
    Pair& pair = pairs[size_t(position - 1)];
    int16_t &from = wasOutput ? pair.output : pair.input, &to = wasOutput ? pair.input : pair.output;
    from = -1;
    // The pair {2, -1} becomes {-1, 2} when input 2 turns into an output. In {2, 5} the other side
    // is occupied, so {-1, 5} remains and terminal 2 belongs to no pair.
    if (to < 0) to = terminal;
}

MgErr MethodSignature::InsertPair(Pair pair, int32_t position) try {
    if (!position) {
        // Only the output counts here; the pair's input is ignored.
        lone = pair.output;
        return kErrNone;
    }
    // Position 1 is index 0. With two pairs, position 3 appends and 4 is refused. The subtraction
    // is done in 64 bits so that the lowest position can't overflow.
    const int64_t index = position == kLastPair ? int64_t(pairs.size()) : int64_t{position} - 1;
    if (index < 0 || index > int64_t(pairs.size())) {
        DbgMsg(kDWarn) << "A pair of terminals cannot go to " << index << " of " << pairs.size();
        return kErrBadArg;
    }
    pairs.insert(pairs.begin() + index, pair);
    return kErrNone;
} catch (const std::bad_alloc&) {
    return kErrNoMemory;
}

// The lone output is marked as used too, so here a pair that also names it is an error, unlike in
// Fits.
MgErr MethodSignature::Check(const TDImpPtr& function) const {
    UsedTerminals used(function);
    if (!used.Use(lone, true)) return kErrBadArg;
    for (const Pair& pair : pairs)
        if (!used.Use(pair.input, false) || !used.Use(pair.output, true)) return kErrBadArg;
    return kErrNone;
}

bool MethodSignature::Fits(const TDImpPtr& function) const {
    const auto isVoid = [&](int16_t terminal) { return GetEltTDR(function, uint32_t(terminal)).IsVoid(); };
    UsedTerminals used(function);
    if (lone >= 0 && (!used.IsThere(lone, true) || isVoid(lone))) return false;  // a pair may use this output, too
    for (const Pair& pair : pairs) {
        // This comes before the types are looked up, so GetEltTDR is asked only for terminals that
        // exist.
        if (!used.Use(pair.input, false) || !used.Use(pair.output, true)) return false;
        if ((pair.input >= 0 && isVoid(pair.input)) || (pair.output >= 0 && isVoid(pair.output))) return false;
        // A pair with one empty side has nothing to compare. CmpTD returns nonzero when the types
        // differ.
        if (pair.input >= 0 && pair.output >= 0 &&
            GetEltTDR(function, uint32_t(pair.input))
                .CmpTD(GetEltTDR(function, uint32_t(pair.output)), kCmpTypedefAloneIsFine))
            return false;
    }
    return true;
}
