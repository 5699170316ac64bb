#include "kernels/KernelTables.h"

#include <gtest/gtest.h>

#include <cmath>
#include <cstring>
#include <limits>
#include <random>
#include <vector>

namespace {

constexpr double kInf = std::numeric_limits<double>::infinity();
constexpr float kNaN = std::numeric_limits<float>::quiet_NaN();
constexpr int32_t kCounts[] = {0, 1, 3, 15, 16, 17, 31, 32, 33, 100};

// Calls run with a value of the type that a code names.
template <class Run>
void WithType(uint32_t typeCode, Run run) {
    switch (typeCode) {
        case 1:
            return run(int8_t());
        case 2:
            return run(int16_t());
        case 3:
            return run(int32_t());
        case 4:
            return run(int64_t());
        case 5:
            return run(uint8_t());
        case 6:
            return run(uint16_t());
        case 7:
            return run(uint32_t());
        case 8:
            return run(uint64_t());
        case 9:
            return run(float());
        case 10:
            return run(double());
    }
    FAIL() << typeCode;
}

// Elements at any address, with a mark in front and behind that must stay.
template <class T>
class Guarded {
public:
    Guarded(const std::vector<T>& values, size_t misalignment)
        : m_count(values.size()), m_bytes(64 + values.size() * sizeof(T)) {
        const size_t base = reinterpret_cast<uintptr_t>(m_bytes.data()) % 16;
        m_start = (16 - base) % 16 + 16 + misalignment;
        std::fill(m_bytes.begin(), m_bytes.end(), kMark);
        if (m_count) std::memcpy(Data(), values.data(), m_count * sizeof(T));
    }
    void* Data() { return m_bytes.data() + m_start; }
    std::vector<T> Values() {
        size_t outside = 0;
        for (size_t i = 0; i < m_bytes.size(); i++)
            outside += (i < m_start || i >= m_start + m_count * sizeof(T)) && m_bytes[i] != kMark;
        EXPECT_EQ(0u, outside) << "bytes written outside";
        std::vector<T> values(m_count);
        if (m_count) std::memcpy(values.data(), Data(), m_count * sizeof(T));
        return values;
    }

private:
    static constexpr uint8_t kMark = 0xA5;
    size_t m_count, m_start;
    std::vector<uint8_t> m_bytes;
};

// Numbers of every size, the ends of the type, and for reals what is special.
template <class T>
std::vector<T> Samples(size_t count, uint32_t seed) {
    std::mt19937_64 random(seed);
    std::vector<T> values(count);
    for (T& value : values) {
        const uint64_t bits = random() >> random() % 64;
        if constexpr (std::is_integral_v<T>) {
            value = static_cast<T>(random() % 2 ? bits : 0 - bits);
        } else {
            const T special[] = {0, -T{0}, T(kNaN), T(kInf), -T(kInf), 1, 2, -1};
            value = random() % 3 == 0 ? special[random() % 8] : T(static_cast<int64_t>(bits)) / 1024;
        }
    }
    return values;
}

template <class T>
void ExpectSame(const std::vector<T>& expected, const std::vector<T>& actual, const std::string& what) {
    for (size_t i = 0; i < expected.size(); i++) {
        bool same = std::memcmp(&expected[i], &actual[i], sizeof(T)) == 0;
        if constexpr (std::is_floating_point_v<T>) same |= std::isnan(expected[i]) && std::isnan(actual[i]);
        if (!same) FAIL() << what << ", element " << i << ": " << +actual[i] << " for " << +expected[i];
    }
}

template <class T>
T Wrap(uint64_t value) {
    return static_cast<T>(value);
}
template <class T>
T Arithmetic(int32_t operation, T x, T y) {
    if constexpr (std::is_integral_v<T>) {
        if (operation == 0) return Wrap<T>(uint64_t(x) + uint64_t(y));
        if (operation == 1) return Wrap<T>(uint64_t(x) - uint64_t(y));
        if (operation == 2) return Wrap<T>(uint64_t(x) * uint64_t(y));
        if (operation == 4) return x < y ? x : y;
        return x > y ? x : y;
    } else {
        if (operation < 4) return operation == 0 ? x + y : operation == 1 ? x - y : operation == 2 ? x * y : x / y;
        if (std::isnan(y)) return x;
        return operation == 4 ? (x < y ? x : y) : x > y ? x : y;
    }
}

struct TablePart {
    int32_t first, operation;
    std::vector<uint32_t> typeCodes;
};
const std::vector<uint32_t> kAll = {1, 2, 3, 4, 5, 6, 7, 8, 9, 10}, kCompared = {2, 5, 1, 3, 6, 7, 9, 10};

// Every entry against a plain loop, at addresses that meet and that do not, in place and apart.
TEST(KernelTablesTest, ArithmeticOfEveryEntry) {
    const TablePart parts[] = {{0, 0, kAll},       {30, 1, kAll},       {60, 2, {2, 3, 9, 10}}, {72, 3, {9, 10}},
                               {78, 4, kCompared}, {102, 5, kCompared}, {126, 6, kCompared}};
    for (const TablePart& part : parts)
        for (uint32_t shape = 3; shape > 0; shape--)
            for (size_t type = 0; type < part.typeCodes.size(); type++) {
                const size_t index = part.first + (3 - shape) * part.typeCodes.size() + type;
                const KernelTableEntry& entry = GetArithmeticKernelTable()[index];
                ASSERT_EQ(part.typeCodes[type], entry.typeCode) << index;
                ASSERT_EQ(shape, entry.secondCode) << index;
                WithType(entry.typeCode, [&](auto kind) {
                    using T = decltype(kind);
                    for (const int32_t count : kCounts)
                        for (const size_t offsets : {0x000, 0x888, 0x444, 0x111, 0x084, 0x800, 0x333, 0x005}) {
                            const std::string what = "entry " + std::to_string(index) + ", " + std::to_string(count) +
                                                     " at " + std::to_string(offsets);
                            const auto xs = Samples<T>(shape == 1 ? 1 : count, 1),
                                       ys = Samples<T>(shape == 2 ? 1 : count, 2);
                            std::vector<T> first(count), second(count);
                            for (int32_t i = 0; i < count; i++) {
                                const T x = xs[shape == 1 ? 0 : i], y = ys[shape == 2 ? 0 : i];
                                first[i] = Arithmetic(part.operation == 6 ? 5 : part.operation, x, y);
                                second[i] = Arithmetic(4, x, y);
                            }
                            Guarded<T> x(xs, offsets & 15), y(ys, offsets >> 4 & 15), to(first, offsets >> 8),
                                less(second, offsets & 15);
                            std::memset(to.Data(), 0, count * sizeof(T));
                            ASSERT_EQ(0, entry.arithmetic(x.Data(), y.Data(), to.Data(), less.Data(), count, &entry));
                            ExpectSame(first, to.Values(), what);
                            if (part.operation == 6) ExpectSame(second, less.Values(), what + ", minimum");
                            if (shape != 3) continue;
                            ASSERT_EQ(0, entry.arithmetic(x.Data(), y.Data(), y.Data(), x.Data(), count, &entry));
                            ExpectSame(first, y.Values(), what + ", in place");
                            if (part.operation == 6) ExpectSame(second, x.Values(), what + ", minimum in place");
                        }
                });
            }
}

// The result of two NaNs does not depend on where they stand, nor on what the compiler makes of a sum.
TEST(KernelTablesTest, OfTwoNaNsTheFirstIsTheResult) {
    const uint64_t x = 0x7FF8000000000001, y = 0x7FF8000000000002;
    for (const int32_t index : {9, 19, 29, 39, 63, 67, 71, 73, 85, 93, 101, 109, 117, 125}) {
        const KernelTableEntry& entry = GetArithmeticKernelTable()[index];
        Guarded<uint64_t> xs(std::vector<uint64_t>(15, x), 8), ys(std::vector<uint64_t>(15, y), 8);
        ASSERT_EQ(0, entry.arithmetic(xs.Data(), ys.Data(), xs.Data(), nullptr, 15, &entry));
        ExpectSame(std::vector<uint64_t>(15, x), xs.Values(), "entry " + std::to_string(index));
    }
}

template <class T>
T Unary(int32_t operation, T x) {
    switch (operation) {
        case 0:
            return Arithmetic<T>(0, x, 1);
        case 1:
            return Arithmetic<T>(1, x, 1);
        case 2:
            return Arithmetic<T>(2, x, x);
        case 3:
            return static_cast<T>(std::sqrt(x));
    }
    if constexpr (std::is_integral_v<T>)
        return x;
    else
        return 1 / x;
}

TEST(KernelTablesTest, UnaryOfEveryEntry) {
    const TablePart parts[] = {{0, 0, kAll}, {10, 1, kAll}, {20, 2, {2, 3, 9, 10}}, {24, 3, {9, 10}}, {26, 4, {9, 10}}};
    for (const TablePart& part : parts)
        for (size_t type = 0; type < part.typeCodes.size(); type++) {
            const KernelTableEntry& entry = GetUnaryKernelTable()[part.first + type];
            ASSERT_EQ(part.typeCodes[type], entry.typeCode);
            ASSERT_EQ(0u, entry.secondCode);
            WithType(entry.typeCode, [&](auto kind) {
                using T = decltype(kind);
                for (const int32_t count : kCounts)
                    for (size_t offset = 0; offset < 16; offset++) {
                        const auto values = Samples<T>(count, 3);
                        std::vector<T> expected(count);
                        for (int32_t i = 0; i < count; i++) expected[i] = Unary(part.operation, values[i]);
                        const std::string what = "entry " + std::to_string(part.first + type);
                        Guarded<T> from(values, offset), to(std::vector<T>(count), offset * 3 % 16);
                        ASSERT_EQ(0, entry.array(from.Data(), to.Data(), count));
                        ExpectSame(expected, to.Values(), what);
                        ASSERT_EQ(0, entry.array(from.Data(), from.Data(), count));
                        ExpectSame(expected, from.Values(), what + " in place");
                    }
            });
        }
}

template <class T>
T Reduce(int32_t index, const std::vector<T>& values, size_t offset) {
    T result = -T{7};
    Guarded<T> run(values, offset);
    EXPECT_EQ(0, GetReduceKernelTable()[index].array(run.Data(), &result, static_cast<int32_t>(values.size())));
    return result;
}

TEST(KernelTablesTest, SumsAndProducts) {
    for (int32_t i = 0; i < 14; i++) {
        const uint32_t typeCode = i < 10 ? i + 1 : std::vector<uint32_t>{2, 3, 9, 10}[i - 10];
        ASSERT_EQ(typeCode, GetReduceKernelTable()[i].typeCode);
        WithType(typeCode, [&](auto kind) {
            using T = decltype(kind);
            for (const int32_t count : {0, 1, 2, 15, 64, 65, 300})
                for (size_t offset = 0; offset < 16; offset++) {
                    const std::vector<T> values = Samples<T>(count, 4);
                    T expected = i >= 10;
                    if constexpr (std::is_integral_v<T>) {
                        for (const T value : values) expected = Arithmetic<T>(i < 10 ? 0 : 2, expected, value);
                        EXPECT_EQ(expected, Reduce<T>(i, values, offset)) << "entry " << i;
                    } else {  // these are exact in any order
                        EXPECT_EQ(T(i < 10 ? count : 1), Reduce<T>(i, std::vector<T>(count, 1), offset))
                            << "entry " << i;
                    }
                }
        });
    }
    // The order of the additions shows in the rounding: a plain loop loses both ones, and so does another boundary.
    std::vector<float> values(16);
    values[0] = 16777216;
    values[8] = values[12] = 1;
    EXPECT_EQ(16777218, Reduce(8, values, 0));
    EXPECT_EQ(16777216, Reduce(8, values, 4));
    EXPECT_FALSE(std::signbit(Reduce(9, std::vector<double>(20, -0.0), 8)));
    EXPECT_TRUE(std::isnan(Reduce(13, std::vector<double>{0, kInf}, 0)));
}

TEST(KernelTablesTest, RangesOfEveryEntry) {
    for (int32_t type = 0; type < 8; type++)
        WithType(kCompared[type], [&](auto kind) {
            using T = decltype(kind);
            const T middle = std::is_signed_v<T> ? 0 : 100;
            const T limits[][2] = {{T(middle - 5), T(middle + 5)},
                                   {T(middle + 5), T(middle - 5)},
                                   {middle, middle},
                                   {std::numeric_limits<T>::lowest(), std::numeric_limits<T>::max()},
                                   {T(0), T(-1)}};
            for (const auto& [lower, upper] : limits)
                for (const int32_t count : kCounts)
                    for (size_t offset = 0; offset < 16; offset++) {
                        const bool includeUpper = offset & 1, includeLower = offset & 2;
                        std::vector<T> values = Samples<T>(count, 5);
                        for (int32_t i = 0; i < count; i += 2) values[i] = T(middle - 6 + i % 13);
                        const T least = std::min(lower, upper), greatest = std::max(lower, upper);
                        std::vector<T> coerced(count);
                        std::vector<uint8_t> flags(count);
                        for (int32_t i = 0; i < count; i++) {
                            const T x = values[i];
                            coerced[i] = !(x > least) ? least : x < greatest ? x : greatest;
                            flags[i] = lower <= upper && (includeLower ? x >= lower : x > lower) &&
                                       (includeUpper ? x <= upper : x < upper);
                        }
                        for (int32_t group = 0; group < 3; group++) {
                            const KernelTableEntry& entry = GetRangeKernelTable()[8 * group + type];
                            ASSERT_EQ(kCompared[type], entry.typeCode);
                            const std::string what = "entry " + std::to_string(8 * group + type);
                            const auto call = [&](Guarded<T>& from, void* to, void* inRange) {
                                ASSERT_EQ(0, entry.range(from.Data(), &lower, &upper, group == 1 ? nullptr : to,
                                                         group == 0 ? nullptr : static_cast<uint8_t*>(inRange), count,
                                                         includeUpper, includeLower));
                            };
                            Guarded<T> from(values, offset), to(std::vector<T>(count), offset * 5 % 16);
                            Guarded<uint8_t> inRange(std::vector<uint8_t>(count, 7), 0);
                            call(from, to.Data(), inRange.Data());
                            if (group != 1) ExpectSame(coerced, to.Values(), what);
                            if (group != 0) ExpectSame(flags, inRange.Values(), what + ", flags");
                            if (group == 1) continue;
                            call(from, from.Data(), inRange.Data());
                            ExpectSame(coerced, from.Values(), what + " in place");
                            if (group != 0) ExpectSame(flags, inRange.Values(), what + " in place, flags");
                        }
                    }
        });
    const double elements[] = {kNaN, kInf, 3}, limits[] = {0, kNaN, kInf};
    uint8_t flags[3] = {7, 7, 7};
    GetRangeKernelTable()[15].range(elements, &limits[0], &limits[1], nullptr, flags, 3, true, true);
    EXPECT_EQ(0, flags[0] | flags[1] | flags[2]) << "a limit that is no number";
    GetRangeKernelTable()[15].range(elements, &limits[0], &limits[2], nullptr, flags, 3, true, true);
    EXPECT_EQ(0, flags[0]);
    EXPECT_EQ(1, flags[1] & flags[2]);
}

// Each case at every place of a vector and behind it.
template <class From, class To>
void ExpectConversions(int32_t index, std::initializer_list<std::pair<From, To>> cases) {
    for (const auto& [from, expected] : cases)
        for (const int32_t count : {1, 3, 4, 7, 9})
            for (const size_t offset : {0, 4, 8, 13}) {
                Guarded<From> source(std::vector<From>(count, from), offset);
                Guarded<To> to(std::vector<To>(count), 8);
                ASSERT_EQ(0, GetConvertKernelTable()[index].array(source.Data(), to.Data(), count));
                ExpectSame(std::vector<To>(count, expected), to.Values(),
                           "entry " + std::to_string(index) + " of " + std::to_string(from));
            }
}

TEST(KernelTablesTest, Conversions) {
    ExpectConversions<double, float>(0, {{1e300, float(kInf)}, {1e-300, 0}, {0.1, 0.1f}, {kNaN, kNaN}});
    ExpectConversions<double, int32_t>(1, {{kNaN, INT32_MAX},
                                           {kInf, INT32_MAX},
                                           {-kInf, INT32_MIN},
                                           {0.5, 0},
                                           {1.5, 2},
                                           {-1.5, -2},
                                           {2147483647.6, INT32_MAX},
                                           {-2147483648.0, INT32_MIN}});
    ExpectConversions<double, int16_t>(2, {{kNaN, 32767}, {-40000, -32768}, {2.5, 2}, {3.5, 4}, {-2.5, -2}});
    ExpectConversions<double, int8_t>(3, {{kNaN, 127}, {-129, -128}, {1e10, 127}, {-7, -7}});
    ExpectConversions<double, uint16_t>(4, {{kNaN, 65535}, {-1, 0}, {40000, 40000}, {65535.5, 65535}});
    ExpectConversions<double, uint8_t>(5, {{kNaN, 255}, {-1, 0}, {-0.4, 0}, {300, 255}, {200, 200}});
    ExpectConversions<float, double>(6, {{0.5f, 0.5}, {float(-kInf), -kInf}, {kNaN, kNaN}});
    ExpectConversions<float, int32_t>(7, {{kNaN, INT32_MIN},
                                          {3e9f, INT32_MAX},
                                          {float(kInf), INT32_MAX},
                                          {-3e9f, INT32_MIN},
                                          {2147483520.0f, 2147483520},
                                          {2147483648.0f, INT32_MAX},
                                          {2.5f, 2}});
    ExpectConversions<float, int16_t>(8, {{kNaN, 32767}, {-1e9f, -32768}, {-2.5f, -2}});
    ExpectConversions<float, int8_t>(9, {{kNaN, 127}, {-200, -128}});
    ExpectConversions<float, uint16_t>(10, {{kNaN, 65535}, {-5, 0}, {50000, 50000}});
    ExpectConversions<float, uint8_t>(11, {{kNaN, 255}, {-5, 0}, {199.5f, 200}});
    ExpectConversions<int32_t, double>(12, {{INT32_MIN, -2147483648.0}, {INT32_MAX, 2147483647.0}});
    ExpectConversions<int32_t, float>(13, {{16777217, 16777216}, {INT32_MAX, 2147483648.0f}});
    ExpectConversions<int16_t, double>(14, {{-32768, -32768}});
    ExpectConversions<int16_t, float>(15, {{-32768, -32768}, {5, 5}});
    ExpectConversions<int8_t, double>(16, {{-128, -128}, {127, 127}});
    ExpectConversions<int8_t, float>(17, {{-1, -1}});
    ExpectConversions<uint16_t, double>(18, {{65535, 65535}});
    ExpectConversions<uint16_t, float>(19, {{65535, 65535}});
    ExpectConversions<uint8_t, double>(20, {{255, 255}});
    ExpectConversions<uint8_t, float>(21, {{255, 255}});
    const uint32_t types[][2] = {{10, 9}, {10, 3}, {10, 2}, {10, 1}, {10, 6}, {10, 5}, {9, 10}, {9, 3},
                                 {9, 2},  {9, 1},  {9, 6},  {9, 5},  {3, 10}, {3, 9},  {2, 10}, {2, 9},
                                 {1, 10}, {1, 9},  {6, 10}, {6, 9},  {5, 10}, {5, 9}};
    for (size_t i = 0; i < std::size(types); i++) {
        EXPECT_EQ(types[i][0], GetConvertKernelTable()[i].typeCode) << i;
        EXPECT_EQ(types[i][1], GetConvertKernelTable()[i].secondCode) << i;
    }
}

}  // namespace
