// Elements against two limits: which lie within, and what they become when the limits hold them.
#include "kernels/KernelTables.h"
#include "kernels/KernelsPriv.h"

namespace {

// For single numbers and vectors. A NaN becomes the lower limit.
template <class E>
E Coerce(E x, E lower, E upper) {
    // Both comparisons are false for a NaN, so the second choice is taken. A NaN as lower limit
    // therefore turns every element into the upper limit, and a NaN as upper limit turns every
    // element into NaN.
    const E raised = x > lower ? x : lower;
    return raised < upper ? raised : upper;
}

template <class T>
MgErr CoerceKernel(const void* source, const void* lower, const void* upper, void* coerced, uint8_t*, int32_t count,
                   bool, bool) {
    if (count <= 0) return kErrNone;
    const bool reversed = Load<T>(lower) > Load<T>(upper);
    const Operand<T, true> x(source);
    // Both operands copy their limit when they are made, so later stores to the result can't
    // change it.
    const Operand<T, false> low(reversed ? upper : lower), high(reversed ? lower : upper);
    const auto to = static_cast<uint8_t*>(coerced);
    Walk<T>(PlanSpan<T>(2 * kLanes<T>, count, source, coerced), [&](size_t i, auto kind) {
        using E = decltype(kind);
        Store(to + i * sizeof(T), Coerce(x.template At<E>(i), low.template At<E>(i), high.template At<E>(i)));
    });
    return kErrNone;
}

// Makes bytes of the masks of 16 elements: a mask is all ones or zero in as many bytes as an element has.
template <size_t size>
__m128i PackMasks(const __m128i* masks) {
    // As many vectors come in as an element has bytes. Packing with signed saturation keeps -1 as
    // -1 and 0 as 0 and leaves the elements in order, so each round halves the masks without
    // changing their meaning.
    if constexpr (size == 1) {
        return masks[0];
    } else if constexpr (size == 2) {
        return _mm_packs_epi16(masks[0], masks[1]);
    } else if constexpr (size == 4) {
        return _mm_packs_epi16(_mm_packs_epi32(masks[0], masks[1]), _mm_packs_epi32(masks[2], masks[3]));
    } else {
        __m128i halves[4];
        // There is no pack for 8-byte lanes, but such a mask is also two equal 4-byte masks. Three
        // rounds take it from 8 bytes to 4, 2 and 1.
        for (int32_t i = 0; i < 4; i++) halves[i] = _mm_packs_epi32(masks[2 * i], masks[2 * i + 1]);
        return _mm_packs_epi16(_mm_packs_epi16(halves[0], halves[1]), _mm_packs_epi16(halves[2], halves[3]));
    }
}

constexpr int32_t kBlock = 16;  // elements that give a vector of flags

// Tests blocks of 16 elements against limits that are prepared once. The caller must have ruled
// out lower > upper.
template <class T>
class RangeTest {
public:
    using V = VectorOf<T>;
    using Mask = decltype(V() < V());
    RangeTest(T lower, T upper, bool includeUpper, bool includeLower)
        : m_lower(Broadcast(lower)), m_upper(Broadcast(upper)), m_flag(_mm_set1_epi8(1)) {
        if constexpr (std::is_integral_v<T>) {
            // Excluded limits are moved inward by one, so that both ends count as in range.
            // int64_t has room for the step: an excluded lower limit of 255 for uint8_t gives 256.
            // The cast then wraps it to 0, but least exceeds greatest in that case, and the zero
            // flag clears every result.
            const int64_t least = int64_t{lower} + !includeLower, greatest = int64_t{upper} - !includeUpper;
            m_least = Broadcast(static_cast<T>(least));
            m_greatest = Broadcast(static_cast<T>(greatest));
            if (least > greatest) m_flag = _mm_setzero_si128();
        } else {
            // Zero minus true is -1, a mask of all ones; minus false it stays zero.
            m_withLower = Mask{} - includeLower;
            m_withUpper = Mask{} - includeUpper;
        }
    }
    // Computes the flags of a block, and its coerced elements if they are wanted.
    template <bool coerce>
    __m128i Do(const uint8_t* from, uint8_t* coerced) const {
        constexpr int32_t kVectors = kBlock / kLanes<T>;
        __m128i masks[kVectors];
        for (int32_t i = 0; i < kVectors; i++) {
            const V x = Load<V>(from + i * sizeof(V));
            masks[i] = reinterpret_cast<__m128i>(Test(x));
            // x was loaded before this store, so source and result may be the same memory.
            if constexpr (coerce) Store(coerced + i * sizeof(V), Coerce(x, m_lower, m_upper));
        }
        // The packed masks are 0xFF or 0; the AND leaves the 1 or 0 that callers get.
        return _mm_and_si128(PackMasks<sizeof(T)>(masks), m_flag);
    }

private:
    Mask Test(V x) const {
        // An integer is in range exactly when clamping leaves it unchanged. Reals need the
        // comparisons, as their limits can't be moved by one; a NaN fails them all.
        if constexpr (std::is_integral_v<T>)
            return Coerce(x, m_least, m_greatest) == x;
        else
            return ((x > m_lower) | ((x == m_lower) & m_withLower)) & ((x < m_upper) | ((x == m_upper) & m_withUpper));
    }

    V m_lower, m_upper;
    V m_least, m_greatest;          // for integers: the least and the greatest value in range
    Mask m_withLower, m_withUpper;  // for reals: whether the limits themselves are in range
    __m128i m_flag;                 // 0 when nothing is in range
};

template <class T, bool coerce>
MgErr InRangeKernel(const void* source, const void* lower, const void* upper, void* coerced, uint8_t* inRange,
                    int32_t count, bool includeUpper, bool includeLower) {
    if (count <= 0) return kErrNone;
    const T low = Load<T>(lower), high = Load<T>(upper);
    // False when a limit is a NaN. The test below then fails for every element, so the flags are 0
    // as well.
    if (low > high) {
        std::memset(inRange, 0, count);
        if constexpr (coerce) CoerceKernel<T>(source, lower, upper, coerced, nullptr, count, false, false);
        return kErrNone;
    }
    const RangeTest<T> test(low, high, includeUpper, includeLower);
    auto from = static_cast<const uint8_t*>(source);
    auto to = static_cast<uint8_t*>(coerced);
    for (; count >= kBlock; count -= kBlock, from += kBlock * sizeof(T), inRange += kBlock) {
        Store(inRange, test.template Do<coerce>(from, to));
        if constexpr (coerce) to += kBlock * sizeof(T);
    }
    if (count == 0) return kErrNone;
    // Up to 15 elements go through a whole block in buffers. Of 20 elements the last 4 are padded
    // with zeros, 16 flags are computed and 4 are copied out.
    uint8_t rest[kBlock * sizeof(T)] = {}, flags[kBlock];
    std::memcpy(rest, from, count * sizeof(T));
    Store(flags, test.template Do<coerce>(rest, rest));
    std::memcpy(inRange, flags, count);
    if constexpr (coerce) std::memcpy(to, rest, count * sizeof(T));
    return kErrNone;
}

using Table = KernelTable<24>;
template <class... Types>
constexpr Table MakeTable() {
    // The three folds run one after the other, which puts the groups at 0, 8 and 16. The types go
    // in unwrapped, since comparisons depend on the sign.
    Table table;
    ((table.Next(kTypeCode<Types>).range = CoerceKernel<Types>), ...);
    ((table.Next(kTypeCode<Types>).range = InRangeKernel<Types, false>), ...);
    ((table.Next(kTypeCode<Types>).range = InRangeKernel<Types, true>), ...);
    return table;
}
constexpr Table gRangeKernelTable = MakeTable<int16_t, uint8_t, int8_t, int32_t, uint16_t, uint32_t, float, double>();
static_assert(gRangeKernelTable.count == 24);

}  // namespace

const KernelTableEntry* GetRangeKernelTable() {
    return gRangeKernelTable.entries;
}
