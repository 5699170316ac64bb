#include "mgcore/Numerics.h"

#include <array>
#include <cstring>

#include "mgcore/DebugStream.h"
#include "mgcore/FloatingPointSupport.h"
#include "mgcore/PinnedInteger.h"

namespace {

constexpr int32_t kLastNumericCode = 30;

constexpr struct {
    uint8_t size;
    uint8_t numberClass;
} kNumTypes[16] = {
    {0, kNumClassNone},     {1, kNumClassSigned},    {2, kNumClassSigned},    {4, kNumClassSigned},
    {8, kNumClassSigned},   {1, kNumClassUnsigned},  {2, kNumClassUnsigned},  {4, kNumClassUnsigned},
    {8, kNumClassUnsigned}, {4, kNumClassReal},      {8, kNumClassReal},      {10, kNumClassReal},
    {8, kNumClassComplex},  {16, kNumClassComplex},  {20, kNumClassComplex},  {0, kNumClassNone},
};

// Converts between types that the processor can convert itself. The results are equal to those of a conversion by way
// of extended numbers, which hold every such value exactly: both ways round once.
template <class From, class To>
void ConvertRun(const uint8_t* from, uint8_t* to, size_t count) {
    for (; count; count--, from += sizeof(From), to += sizeof(To)) {
        From value;
        std::memcpy(&value, from, sizeof value);
        To converted;
        if constexpr (std::is_floating_point_v<From> && std::is_integral_v<To>)
            converted = PinnedInteger<To>(value);
        else
            converted = static_cast<To>(value);
        std::memcpy(to, &converted, sizeof converted);
    }
}

using RunConverter = void (*)(const uint8_t* from, uint8_t* to, size_t count);
template <class From, class... To>
constexpr std::array<RunConverter, sizeof...(To)> kRunsFrom = {ConvertRun<From, To>...};
template <class... Number>
constexpr std::array<std::array<RunConverter, sizeof...(Number)>, sizeof...(Number)> kRunsAmong = {
    kRunsFrom<Number, Number...>...};
// Indexed by type codes less 1, that of the source first.
constexpr const auto& kRuns =
    kRunsAmong<int8_t, int16_t, int32_t, int64_t, uint8_t, uint16_t, uint32_t, uint64_t, float, double>;

}  // namespace

int32_t NumTypeSize(int32_t code) { return kNumTypes[code & 15].size; }
int32_t NumTypeClass(int32_t code) { return kNumTypes[code & 15].numberClass; }

template <class T>
static uint64_t Load(const void* value) {
    T result;
    std::memcpy(&result, value, sizeof result);
    return static_cast<uint64_t>(result);
}
uint64_t LoadInteger(int32_t code, const void* value) {
    switch (code & 15) {
        case kNumI8: return Load<int8_t>(value);
        case kNumI16: return Load<int16_t>(value);
        case kNumI32: return Load<int32_t>(value);
        case kNumU8: return Load<uint8_t>(value);
        case kNumU16: return Load<uint16_t>(value);
        case kNumU32: return Load<uint32_t>(value);
    }
    return Load<uint64_t>(value);
}

[[gnu::noinline]] static void ConvertOtherRun(int32_t srcCode, const void* src, int32_t dstCode, void* dst,
                                              size_t count) {
    const auto isNumeric = [](int32_t code) { return code > 0 && code <= kLastNumericCode; };
    if (!isNumeric(srcCode) || !isNumeric(dstCode)) DbgMsg(kDAbort) << "ConvertNum called with non-numeric";
    if (!src || !dst) {
        DbgMsg(kDAbort) << "ConvertNum called with Empty Data";
        return;
    }
    const auto* from = static_cast<const uint8_t*>(src);
    auto* to = static_cast<uint8_t*>(dst);
    for (; count; count--, from += NumTypeSize(srcCode), to += NumTypeSize(dstCode))
        X87StoreNumeric(dstCode, X87LoadNumeric(srcCode, from), to);
}

void ConvertNumRun(int32_t srcCode, const void* src, int32_t dstCode, void* dst, size_t count) {
    const uint32_t row = (srcCode & 15) - 1u, column = (dstCode & 15) - 1u;
    if (row >= kRuns.size() || column >= kRuns.size() || ((srcCode | dstCode) & ~31) || !src || !dst) [[unlikely]]
        return ConvertOtherRun(srcCode, src, dstCode, dst, count);
    kRuns[row][column](static_cast<const uint8_t*>(src), static_cast<uint8_t*>(dst), count);
}
void ConvertNum(int32_t srcCode, const void* src, int32_t dstCode, void* dst) {
    ConvertNumRun(srcCode, src, dstCode, dst, 1);
}

int32_t Min(int32_t a, int32_t b) { return a < b ? a : b; }
int32_t Max(int32_t a, int32_t b) { return a > b ? a : b; }
int32_t Abs(int32_t a) { return a < 0 ? static_cast<int32_t>(0u - static_cast<uint32_t>(a)) : a; }

int32_t NonNegativeMod(int32_t a, int32_t b) {
    const int64_t rest = int64_t{a} % b;  // in 32 bits the most negative number and -1 would trap
    return static_cast<int32_t>(rest < 0 ? rest + (b < 0 ? -int64_t{b} : b) : rest);
}

int32_t Pin(int32_t value, int32_t low, int32_t high) {
    if (high <= low || value < low) return low;
    return value < high ? value : high;
}

void SwapWL(uint32_t* word) { *word = *word << 16 | *word >> 16; }
void SwapBW(uint16_t* word) { *word = __builtin_bswap16(*word); }
uint32_t RevBL(uint32_t* word) { return *word = __builtin_bswap32(*word); }
void RevBQ(uint64_t* word) { *word = __builtin_bswap64(*word); }
