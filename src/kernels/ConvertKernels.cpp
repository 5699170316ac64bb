// Reals to other numbers and back, four elements at a time.
#include "kernels/KernelTables.h"

#include <limits>

#include "kernels/KernelsPriv.h"

namespace {

// Converts between the two real types and between reals and integers of up to 32 bits, four
// elements to a step because a vector holds four 32-bit values. ConvertKernel walks the arrays,
// and ConvertStep picks the path for its pair of types at compile time. Integers pass through a
// vector of four int32_t in both directions: LoadAsInt32 widens them, while Round clamps and
// rounds reals before StoreInt32 narrows them.
constexpr int32_t kStep = 4;

template <class From>
__m128i LoadAsInt32(const uint8_t* from) {
    // Each branch reads exactly four elements, 16, 8 or 4 bytes, and nothing behind them. Signed
    // types are sign-extended and unsigned ones zero-extended: the word 0xFFFF becomes -1 or
    // 65535.
    if constexpr (sizeof(From) == 4)
        return Load<__m128i>(from);
    else if constexpr (std::is_same_v<From, int16_t>)
        return _mm_cvtepi16_epi32(_mm_cvtsi64_si128(Load<int64_t>(from)));
    else if constexpr (std::is_same_v<From, uint16_t>)
        return _mm_cvtepu16_epi32(_mm_cvtsi64_si128(Load<int64_t>(from)));
    else if constexpr (std::is_same_v<From, int8_t>)
        return _mm_cvtepi8_epi32(_mm_cvtsi32_si128(Load<int32_t>(from)));
    else
        return _mm_cvtepu8_epi32(_mm_cvtsi32_si128(Load<int32_t>(from)));
}

// The bounds of the type To.
template <class To>
void StoreInt32(uint8_t* to, __m128i values) {
    if constexpr (sizeof(To) == 4) {
        Store(to, values);
    } else if constexpr (sizeof(To) == 2) {
        // Round has already brought the values into the range of To, so the saturation of the
        // packs changes nothing. The four results fill the low 8 bytes, and only those are stored.
        const __m128i words = std::is_signed_v<To> ? _mm_packs_epi32(values, values) : _mm_packus_epi32(values, values);
        Store(to, _mm_cvtsi128_si64(words));
    } else {
        const __m128i words = _mm_packs_epi32(values, values);
        // The signed words of the first pack hold -128 to 127 as well as 0 to 255, so one first
        // pack serves both byte types.
        const __m128i bytes = std::is_signed_v<To> ? _mm_packs_epi16(words, words) : _mm_packus_epi16(words, words);
        Store(to, _mm_cvtsi128_si32(bytes));
    }
}

// For a NaN the minimum gives its second operand, the upper bound.
template <class To>
__m128i Round(__m128 values) {
    constexpr float kLeast = std::numeric_limits<To>::min();
    // The upper bound is no SGL number: values above the last SGL below it are replaced.
    if constexpr (sizeof(To) == 4) {
        // Here too a NaN gives the second operand, which is the lower bound, so it ends as
        // INT32_MIN.
        const __m128 raised = _mm_max_ps(values, _mm_set1_ps(kLeast));
        // From 2147483648 on, _mm_cvtps_epi32 gives 0x80000000, the least integer. The mask marks
        // those lanes, and the blend puts INT32_MAX there: 3e9 becomes 2147483647.
        const __m128i above = _mm_castps_si128(_mm_cmpgt_ps(raised, _mm_set1_ps(2147483520.0f)));
        return _mm_blendv_epi8(_mm_cvtps_epi32(raised), _mm_set1_epi32(INT32_MAX), above);
    } else {
        constexpr float kGreatest = std::numeric_limits<To>::max();
        // The values must be the first operand of the minimum, or a NaN would pass through. For
        // uint8_t, 300 and NaN become 255, -3 becomes 0 and 2.5 rounds to 2.
        return _mm_cvtps_epi32(_mm_max_ps(_mm_min_ps(values, _mm_set1_ps(kGreatest)), _mm_set1_ps(kLeast)));
    }
}
template <class To>
__m128i Round(__m128d low, __m128d high) {
    const __m128d least = _mm_set1_pd(std::numeric_limits<To>::min()),
                  greatest = _mm_set1_pd(std::numeric_limits<To>::max());
    // A DBL holds both bounds of int32_t exactly, so clamping is enough here. Each conversion
    // leaves two integers in its low half, and the unpack joins the halves.
    return _mm_unpacklo_epi64(_mm_cvtpd_epi32(_mm_max_pd(_mm_min_pd(low, greatest), least)),
                              _mm_cvtpd_epi32(_mm_max_pd(_mm_min_pd(high, greatest), least)));
}

template <class From, class To>
void ConvertStep(const uint8_t* from, uint8_t* to) {
    if constexpr (std::is_same_v<From, double>) {
        const __m128d low = Load<__m128d>(from), high = Load<__m128d>(from + 16);
        if constexpr (std::is_same_v<To, float>)
            Store(to, _mm_movelh_ps(_mm_cvtpd_ps(low), _mm_cvtpd_ps(high)));
        else
            StoreInt32<To>(to, Round<To>(low, high));
    } else if constexpr (std::is_same_v<From, float>) {
        const __m128 values = Load<__m128>(from);
        if constexpr (std::is_same_v<To, double>) {
            Store(to, _mm_cvtps_pd(values));
            // _mm_cvtps_pd converts the two low lanes only, so the upper two are moved down first.
            Store(to + 16, _mm_cvtps_pd(_mm_movehl_ps(values, values)));
        } else {
            StoreInt32<To>(to, Round<To>(values));
        }
    } else {
        const __m128i values = LoadAsInt32<From>(from);
        if constexpr (std::is_same_v<To, float>) {
            Store(to, _mm_cvtepi32_ps(values));
        } else {
            Store(to, _mm_cvtepi32_pd(values));
            Store(to + 16, _mm_cvtepi32_pd(_mm_unpackhi_epi64(values, values)));
        }
    }
}

template <class From, class To>
MgErr ConvertKernel(const void* source, void* result, int32_t count) {
    auto from = static_cast<const uint8_t*>(source);
    auto to = static_cast<uint8_t*>(result);
    for (; count >= kStep; count -= kStep, from += kStep * sizeof(From), to += kStep * sizeof(To))
        ConvertStep<From, To>(from, to);
    if (count <= 0) return kErrNone;
    // One to three elements are left. They go through a full step in buffers, so nothing is read
    // or written past the arrays. With 7 DBL to I16, the second step takes 24 bytes plus a zero
    // element, and 6 bytes of its result are copied out.
    uint8_t rest[kStep * sizeof(From)] = {}, converted[kStep * sizeof(To)];
    std::memcpy(rest, from, count * sizeof(From));
    ConvertStep<From, To>(rest, converted);
    std::memcpy(to, converted, count * sizeof(To));
    return kErrNone;
}

using Table = KernelTable<22>;
template <class From, class... To>
constexpr void Add(Table& table) {
    ((table.Next(kTypeCode<From>, kTypeCode<To>).array = ConvertKernel<From, To>), ...);
}
// Groups start at 0 for double, 6 for float, then 12, 14, 16, 18 and 20 for the integers; within a
// group the order of the result types counts.
constexpr Table gConvertKernelTable = [] {
    Table table;
    Add<double, float, int32_t, int16_t, int8_t, uint16_t, uint8_t>(table);
    Add<float, double, int32_t, int16_t, int8_t, uint16_t, uint8_t>(table);
    Add<int32_t, double, float>(table);
    Add<int16_t, double, float>(table);
    Add<int8_t, double, float>(table);
    Add<uint16_t, double, float>(table);
    Add<uint8_t, double, float>(table);
    return table;
}();
static_assert(gConvertKernelTable.count == 22);

}  // namespace

const KernelTableEntry* GetConvertKernelTable() {
    return gConvertKernelTable.entries;
}
