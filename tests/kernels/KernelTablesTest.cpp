/*
 * Compares the kernels of five tables with plain calculations on single elements or, for
 * conversions, with written results. A type code picks the reference functions for a type, random
 * samples with fixed seeds give most of the input, and the kernels run on guarded memory at chosen
 * misalignments. The result is then compared byte by byte, and the marks around it must be
 * unharmed. The place of an entry is checked as well: the tests work out its index and compare its
 * type code, so reordering a table breaks them.
 */
#include "kernels/KernelTables.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <limits>
#include <random>
#include <vector>

namespace {

constexpr double kInf = std::numeric_limits<double>::infinity();
constexpr float kNaN = std::numeric_limits<float>::quiet_NaN();
// Empty input, and lengths at and around 16 and 32, so that loops over blocks are tried with and
// without a remainder.
constexpr int32_t kCounts[] = {0, 1, 3, 15, 16, 17, 31, 32, 33, 100};

using Bytes = std::vector<uint8_t>;  // of elements, one after the other

// What the tests need of a type, element by element, so that everything else is compiled once.
struct NumberType {
    size_t size;
    bool isReal;
    void (*store)(int32_t value, void* to);
    void (*sample)(std::mt19937_64& random, void* to);  // any size, the ends of the type, and what is special
    void (*arithmetic)(int32_t operation, const void* x, const void* y, void* to);
    void (*unary)(int32_t operation, const void* x, void* to);
    void (*range)(const void* x, const void* lower, const void* upper, bool includeUpper, bool includeLower, void* to,
                  uint8_t* flag);
};

// The reference functions don't know kBoth; it marks kernels that give the maximum as first and
// the minimum as second result.
enum { kAdd, kSubtract, kMultiply, kDivide, kMinimum, kMaximum, kBoth };
enum { kIncrement, kDecrement, kSquare, kRoot, kReciprocal };

template <class T>
struct Number {
    // The pointer must be aligned for T. Elements of Bytes are, but those inside a Guarded may not
    // be, so they are copied out before they are read.
    static T Get(const void* from) { return *static_cast<const T*>(from); }
    static void Put(T value, void* to) { *static_cast<T*>(to) = value; }
    static void StoreValue(int32_t value, void* to) { Put(static_cast<T>(value), to); }
    static void Sample(std::mt19937_64& random, void* to) {
        // The shift by 0 to 63 makes small numbers as frequent as large ones; a full 64-bit number
        // would hardly ever be small.
        const uint64_t bits = random() >> random() % 64;
        if constexpr (std::is_integral_v<T>) {
            Put(static_cast<T>(random() % 2 ? bits : 0 - bits), to);
        } else {
            // A third of the samples are special values; the others are divided by 1024 to give
            // fractions.
            const T special[] = {0, -T{0}, T(kNaN), T(kInf), -T(kInf), 1, 2, -1};
            Put(random() % 3 == 0 ? special[random() % 8] : T(static_cast<int64_t>(bits)) / 1024, to);
        }
    }
    static T Calculate(int32_t operation, T x, T y) {
        if constexpr (std::is_integral_v<T>) {
            // Unsigned 64-bit arithmetic wraps where signed overflow is undefined: for int8_t, 127
            // + 1 is 128 and is cut to -128.
            if (operation == kAdd) return static_cast<T>(uint64_t(x) + uint64_t(y));
            if (operation == kSubtract) return static_cast<T>(uint64_t(x) - uint64_t(y));
            if (operation == kMultiply) return static_cast<T>(uint64_t(x) * uint64_t(y));
        } else {
            if (operation == kAdd) return x + y;
            if (operation == kSubtract) return x - y;
            if (operation == kMultiply) return x * y;
            if (operation == kDivide) return x / y;
            // A NaN in y yields x. A NaN in x makes the comparison below false, which yields y. So
            // a number wins over a NaN, and of two NaNs the first is kept.
            if (std::isnan(y)) return x;
        }
        // Equal values yield y, which matters for 0 and -0.
        return operation == kMinimum ? (x < y ? x : y) : x > y ? x : y;
    }
    static void Arithmetic(int32_t operation, const void* x, const void* y, void* to) {
        Put(Calculate(operation, Get(x), Get(y)), to);
    }
    static void Unary(int32_t operation, const void* from, void* to) {
        const T x = Get(from);
        Put(operation == kIncrement   ? Calculate(kAdd, x, 1)
            : operation == kDecrement ? Calculate(kSubtract, x, 1)
            : operation == kSquare    ? Calculate(kMultiply, x, x)
            : operation == kRoot      ? static_cast<T>(std::sqrt(x))
                                      : Calculate(kDivide, 1, x),
            to);
    }
    static void Range(const void* from, const void* lower, const void* upper, bool includeUpper, bool includeLower,
                      void* to, uint8_t* flag) {
        // The flag goes by the limits as given, the coerced value by the sorted ones. With limits
        // 105 and 95, 100 is not in range but stays 100, while 120 becomes 105.
        const T x = Get(from), low = Get(lower), high = Get(upper), least = std::min(low, high),
                most = std::max(low, high);
        *flag = low <= high && (includeLower ? x >= low : x > low) && (includeUpper ? x <= high : x < high);
        // Written with ! so that a NaN, which compares false, becomes the lower limit. Whether a
        // limit is included plays no part here.
        Put(!(x > least) ? least : x < most ? x : most, to);
    }
    static constexpr NumberType kType = {sizeof(T), std::is_floating_point_v<T>, StoreValue, Sample, Arithmetic, Unary,
                                         Range};
};
// Type codes index this table and start at 1, so place 0 is empty.
const NumberType kTypes[] = {{},
                             Number<int8_t>::kType,
                             Number<int16_t>::kType,
                             Number<int32_t>::kType,
                             Number<int64_t>::kType,
                             Number<uint8_t>::kType,
                             Number<uint16_t>::kType,
                             Number<uint32_t>::kType,
                             Number<uint64_t>::kType,
                             Number<float>::kType,
                             Number<double>::kType};

Bytes Samples(const NumberType& type, size_t count, uint32_t seed) {
    std::mt19937_64 random(seed);
    Bytes bytes(count * type.size);
    for (size_t i = 0; i < count; i++) type.sample(random, &bytes[i * type.size]);
    return bytes;
}
template <class T>
Bytes Elements(const std::vector<T>& values) {
    const auto first = reinterpret_cast<const uint8_t*>(values.data());
    return {first, first + values.size() * sizeof(T)};
}

// Elements at any address, with a mark in front and behind that must stay.
class Guarded {
public:
    Guarded(const Bytes& elements, size_t misalignment) : m_size(elements.size()), m_bytes(64 + m_size, kMark) {
        const size_t base = reinterpret_cast<uintptr_t>(m_bytes.data()) % 16;
        // Rounds up to an address that is a multiple of 16, leaves 16 more marks in front and adds
        // the misalignment. If the bytes start at 8 modulo 16, a misalignment of 3 gives 8 + 16 +
        // 3 = 27, and 8 + 27 = 35 is 3 modulo 16. For misalignments up to 15, at most 15 + 16 + 15
        // = 46 of the 64 spare bytes lie in front, so at least 18 lie behind.
        m_start = (16 - base) % 16 + 16 + misalignment;
        std::copy(elements.begin(), elements.end(), m_bytes.begin() + m_start);
    }
    void* Data() { return m_bytes.data() + m_start; }
    // Checks the marks each time the elements are fetched, and returns a copy.
    Bytes Elements() {
        const auto isMark = [](uint8_t byte) { return byte == kMark; };
        const auto first = m_bytes.begin() + m_start, end = first + m_size;
        EXPECT_TRUE(std::all_of(m_bytes.begin(), first, isMark) && std::all_of(end, m_bytes.end(), isMark))
            << "written outside";
        return {first, end};
    }

private:
    static constexpr uint8_t kMark = 0xA5;
    size_t m_size, m_start;
    Bytes m_bytes;
};

bool IsNaN(const uint8_t* element, size_t size) {
    return size == 4 ? std::isnan(Number<float>::Get(element)) : std::isnan(Number<double>::Get(element));
}
// Values are compared as bytes, so 0 and -0 count as different, but two NaNs count as equal
// whatever their bits.
void ExpectSame(const NumberType& type, const Bytes& expected, const Bytes& actual, const std::string& what) {
    ASSERT_EQ(expected.size(), actual.size());
    for (size_t i = 0; i < expected.size(); i += type.size) {
        if (std::equal(&expected[i], &expected[i] + type.size, &actual[i])) continue;
        if (type.isReal && IsNaN(&expected[i], type.size) && IsNaN(&actual[i], type.size)) continue;
        FAIL() << what << ", element " << i / type.size;
    }
}

struct TablePart {
    int32_t first, operation;
    std::vector<uint32_t> typeCodes;
};
// kCompared leaves out the 64-bit integers, codes 4 and 8, and its order is that of the tables for
// minimum, maximum and ranges.
const std::vector<uint32_t> kAll = {1, 2, 3, 4, 5, 6, 7, 8, 9, 10}, kCompared = {2, 5, 1, 3, 6, 7, 9, 10};

void CheckArithmetic(const KernelTableEntry& entry, int32_t operation, int32_t count, size_t offsets,
                     const std::string& what) {
    const NumberType& type = kTypes[entry.typeCode];
    // A scalar side has one element, which is used for the whole count.
    const bool xIsArray = entry.secondCode != kScalarWithArray, yIsArray = entry.secondCode != kArrayWithScalar;
    const Bytes xs = Samples(type, xIsArray ? count : 1, 1), ys = Samples(type, yIsArray ? count : 1, 2);
    Bytes first(count * type.size), second(first);
    for (size_t i = 0; i < first.size(); i += type.size) {
        const void *x = &xs[xIsArray ? i : 0], *y = &ys[yIsArray ? i : 0];
        type.arithmetic(operation == kBoth ? kMaximum : operation, x, y, &first[i]);
        type.arithmetic(kMinimum, x, y, &second[i]);
    }
    const Bytes nothing(first.size());
    // Each hexadecimal digit of offsets is one misalignment: the lowest for x and less, the middle
    // for y, the highest for to. 0x084 puts x at 4, y at 8 and to at 0.
    Guarded x(xs, offsets & 15), y(ys, offsets >> 4 & 15), to(nothing, offsets >> 8), less(nothing, offsets & 15);
    ASSERT_EQ(0, entry.arithmetic(x.Data(), y.Data(), to.Data(), less.Data(), count, &entry));
    ExpectSame(type, first, to.Elements(), what);
    if (operation == kBoth) ExpectSame(type, second, less.Elements(), what + ", minimum");
    if (!xIsArray || !yIsArray) return;
    // Now the first result goes over y and the second over x. A kernel that stores before it has
    // loaded what it still needs of both inputs fails here. A scalar has no room for count
    // results, so only arrays with arrays get this far.
    ASSERT_EQ(0, entry.arithmetic(x.Data(), y.Data(), y.Data(), x.Data(), count, &entry));
    ExpectSame(type, first, y.Elements(), what + ", in place");
    if (operation == kBoth) ExpectSame(type, second, x.Elements(), what + ", minimum in place");
}

// Every entry against single elements, at addresses that meet and that do not, in place and apart.
TEST(KernelTablesTest, ArithmeticOfEveryEntry) {
    const TablePart parts[] = {{0, kAdd, kAll},        {30, kSubtract, kAll},     {60, kMultiply, {2, 3, 9, 10}},
                               {72, kDivide, {9, 10}}, {78, kMinimum, kCompared}, {102, kMaximum, kCompared},
                               {126, kBoth, kCompared}};
    for (const TablePart& part : parts)
        for (uint32_t shape = 3; shape > 0; shape--)
            for (size_t type = 0; type < part.typeCodes.size(); type++) {
                // The shapes follow each other from 3 down to 1, each with its types. Subtraction
                // starts at 30 with ten types, so shape 2 and type position 4 give 30 + 1 * 10 + 4
                // = 44.
                const size_t index = part.first + (3 - shape) * part.typeCodes.size() + type;
                const KernelTableEntry& entry = GetArithmeticKernelTable()[index];
                ASSERT_EQ(part.typeCodes[type], entry.typeCode) << index;
                ASSERT_EQ(shape, entry.secondCode) << index;
                for (const int32_t count : kCounts)
                    for (const size_t offsets : {0x000, 0x888, 0x444, 0x111, 0x084, 0x800, 0x333, 0x005})
                        CheckArithmetic(entry, part.operation, count, offsets,
                                        "entry " + std::to_string(index) + ", " + std::to_string(count) + " at " +
                                            std::to_string(offsets));
            }
}

// These do not depend on where the elements stand, nor on what the compiler makes of a sum.
TEST(KernelTablesTest, OfTwoNaNsTheFirstIsTheResultAndOfTwoZerosTheSecond) {
    // The two NaNs differ only in their last bits, so the result is compared as bytes; ExpectSame
    // would take them for equal.
    constexpr uint64_t kFirstNaN = 0x7FF8000000000001, kSecondNaN = 0x7FF8000000000002, kMinusZero = uint64_t{1} << 63;
    const auto check = [](int32_t index, uint64_t x, uint64_t y, uint64_t expected) {
        const KernelTableEntry& entry = GetArithmeticKernelTable()[index];
        // At 8 past a multiple of 16, 15 doubles are one before the boundary and seven aligned
        // pairs behind it, and both parts must agree.
        Guarded xs(Elements(std::vector<uint64_t>(15, x)), 8), ys(Elements(std::vector<uint64_t>(15, y)), 8);
        ASSERT_EQ(0, entry.arithmetic(xs.Data(), ys.Data(), xs.Data(), nullptr, 15, &entry));
        EXPECT_EQ(Elements(std::vector<uint64_t>(15, expected)), xs.Elements()) << "entry " << index;
    };
    // Entries for double: 9, 19 and 29 add, 39 subtracts, 63, 67 and 71 multiply, 73 divides, 85,
    // 93 and 101 take the minimum, and 109, 117 and 125 the maximum. For the scalar shapes one
    // element suffices, as the 15 are equal.
    for (const int32_t index : {9, 19, 29, 39, 63, 67, 71, 73, 85, 93, 101, 109, 117, 125})
        check(index, kFirstNaN, kSecondNaN, kFirstNaN);
    for (const int32_t index : {85, 93, 101, 109, 117, 125}) {
        // Tried both ways round, so a kernel that always prefers one sign fails.
        check(index, 0, kMinusZero, kMinusZero);
        check(index, kMinusZero, 0, 0);
    }
}

TEST(KernelTablesTest, UnaryOfEveryEntry) {
    const TablePart parts[] = {{0, kIncrement, kAll},
                               {10, kDecrement, kAll},
                               {20, kSquare, {2, 3, 9, 10}},
                               {24, kRoot, {9, 10}},
                               {26, kReciprocal, {9, 10}}};
    for (const TablePart& part : parts)
        for (size_t i = 0; i < part.typeCodes.size(); i++) {
            const KernelTableEntry& entry = GetUnaryKernelTable()[part.first + i];
            ASSERT_EQ(part.typeCodes[i], entry.typeCode);
            ASSERT_EQ(0u, entry.secondCode);
            const NumberType& type = kTypes[entry.typeCode];
            const std::string what = "entry " + std::to_string(part.first + i);
            for (const int32_t count : kCounts)
                for (size_t offset = 0; offset < 16; offset++) {
                    const Bytes elements = Samples(type, count, 3);
                    Bytes expected(elements.size());
                    for (size_t at = 0; at < elements.size(); at += type.size)
                        type.unary(part.operation, &elements[at], &expected[at]);
                    // Source and target share their misalignment only at offsets 0 and 8; offset
                    // 5, for example, gives 15.
                    Guarded from(elements, offset), to(Bytes(elements.size()), offset * 3 % 16);
                    ASSERT_EQ(0, entry.array(from.Data(), to.Data(), count));
                    ExpectSame(type, expected, to.Elements(), what);
                    ASSERT_EQ(0, entry.array(from.Data(), from.Data(), count));
                    ExpectSame(type, expected, from.Elements(), what + " in place");
                }
        }
}

template <class T>
T Reduce(int32_t index, const std::vector<T>& values, size_t offset) {
    // Not 0, so that a kernel that adds to what is there or writes nothing is noticed.
    T result = 7;
    Guarded run(Elements(values), offset);
    EXPECT_EQ(0, GetReduceKernelTable()[index].array(run.Data(), &result, static_cast<int32_t>(values.size())));
    return result;
}

TEST(KernelTablesTest, SumsAndProducts) {
    const uint32_t typeCodes[] = {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 2, 3, 9, 10};
    for (int32_t i = 0; i < 14; i++) {
        const KernelTableEntry& entry = GetReduceKernelTable()[i];
        ASSERT_EQ(typeCodes[i], entry.typeCode);
        const NumberType& type = kTypes[entry.typeCode];
        for (const int32_t count : {0, 1, 2, 15, 64, 65, 300})
            for (size_t offset = 0; offset < 16; offset++) {
                Bytes elements = Samples(type, count, 4), expected(type.size), result(type.size, 7);
                // Entries 0 to 9 add and start from 0, 10 to 13 multiply and start from 1. That is
                // also the result that an empty run must give.
                type.store(i >= 10, expected.data());
                for (size_t at = 0; at < elements.size(); at += type.size) {
                    if (type.isReal) type.store(1, &elements[at]);  // exact in any order
                    type.arithmetic(i < 10 ? kAdd : kMultiply, expected.data(), &elements[at], expected.data());
                }
                Guarded from(elements, offset);
                ASSERT_EQ(0, entry.array(from.Data(), result.data(), count));
                ExpectSame(type, expected, result, "entry " + std::to_string(i) + ", " + std::to_string(count));
            }
    }
    // The order of the additions shows in the rounding: a plain loop loses both ones, and so does another boundary.
    std::vector<float> values(16);
    // From 2^24 = 16777216 on floats are 2 apart, so adding 1 to it rounds back. Only when the two
    // ones meet first, as 1 + 1 = 2, is the sum 16777218. At a misalignment of 4 they are expected
    // to be lost.
    values[0] = 16777216;
    values[8] = values[12] = 1;
    EXPECT_EQ(16777218, Reduce(8, values, 0));
    EXPECT_EQ(16777216, Reduce(8, values, 4));
    // The start value has to count: 0 + -0 is 0, though a sum of nothing but -0 would be -0.
    EXPECT_FALSE(std::signbit(Reduce(9, std::vector<double>(20, -0.0), 8)));
    EXPECT_TRUE(std::isnan(Reduce(13, std::vector<double>{0, kInf}, 0)));
}

struct Limits {
    // Kernels get the address, and store() writes an element at its start, whatever its size.
    uint64_t lower = 0, upper = 0;  // room for any type
    bool includeUpper, includeLower;
};

void CheckRange(int32_t position, const Bytes& elements, const Limits& limits, size_t offset) {
    const NumberType& type = kTypes[kCompared[position]];
    const size_t count = elements.size() / type.size;
    Bytes coerced(elements.size()), flags(count);
    for (size_t i = 0; i < count; i++)
        type.range(&elements[i * type.size], &limits.lower, &limits.upper, limits.includeUpper, limits.includeLower,
                   &coerced[i * type.size], &flags[i]);
    for (int32_t group = 0; group < 3; group++) {
        const KernelTableEntry& entry = GetRangeKernelTable()[8 * group + position];
        ASSERT_EQ(kCompared[position], entry.typeCode);
        // Group 0 only coerces, group 1 only tests, and group 2 does both. The result that isn't
        // wanted is passed as null.
        const bool tests = group != 0, coerces = group != 1;
        const std::string what = "entry " + std::to_string(8 * group + position);
        for (const bool inPlace : {false, true}) {
            // Made anew for each run, since coercing in place overwrites the elements. The flags
            // start as 7, neither true nor false, so one that isn't written shows.
            Guarded from(elements, offset), apart(Bytes(elements.size()), offset * 5 % 16), inRange(Bytes(count, 7), 0);
            Guarded& to = inPlace ? from : apart;
            ASSERT_EQ(0, entry.range(from.Data(), &limits.lower, &limits.upper, coerces ? to.Data() : nullptr,
                                     tests ? static_cast<uint8_t*>(inRange.Data()) : nullptr,
                                     static_cast<int32_t>(count), limits.includeUpper, limits.includeLower));
            if (coerces) ExpectSame(type, coerced, to.Elements(), what);
            if (tests) ExpectSame(kTypes[5], flags, inRange.Elements(), what + ", flags");
        }
    }
}

TEST(KernelTablesTest, RangesOfEveryEntry) {
    for (int32_t position = 0; position < 8; position++) {
        const NumberType& type = kTypes[kCompared[position]];
        for (const auto& [lower, upper] :
             {std::pair(95, 105), std::pair(105, 95), std::pair(100, 100), std::pair(0, -1)})
            for (const int32_t count : kCounts)
                for (size_t offset = 0; offset < 16; offset++) {
                    // The two low bits of the offset choose which limits are included, so 16
                    // offsets go through the four combinations four times.
                    Limits limits = {0, 0, (offset & 1) != 0, (offset & 2) != 0};
                    type.store(lower, &limits.lower);
                    type.store(upper, &limits.upper);  // -1 is the greatest of the unsigned ones
                    Bytes elements = Samples(type, count, 5);
                    // Every second element lies between 94 and 106, on the limits and just beside
                    // them, and fits in int8_t too. The others stay random.
                    for (int32_t i = 0; i < count; i += 2) type.store(94 + i % 13, &elements[i * type.size]);
                    CheckRange(position, elements, limits, offset);
                }
    }
    const double elements[] = {kNaN, kInf, 3}, limits[] = {0, kNaN, kInf};
    uint8_t flags[3] = {7, 7, 7};
    GetRangeKernelTable()[15].range(elements, &limits[0], &limits[1], nullptr, flags, 3, true, true);
    EXPECT_EQ(0, flags[0] | flags[1] | flags[2]) << "a limit that is no number";
    GetRangeKernelTable()[15].range(elements, &limits[0], &limits[2], nullptr, flags, 3, true, true);
    // A NaN is in no range, even one that reaches to infinity; infinity itself is, as the limit is
    // included.
    EXPECT_EQ(0, flags[0]);
    EXPECT_EQ(1, flags[1] & flags[2]);
}

// Each case at every place of a vector and behind it.
void CheckConversion(int32_t index, const Bytes& source, const Bytes& expected, const std::string& what) {
    const KernelTableEntry& entry = GetConvertKernelTable()[index];
    for (const size_t count : {1, 3, 4, 7, 9})
        for (const size_t offset : {0, 4, 8, 13}) {
            Bytes many, results;
            for (size_t i = 0; i < count; i++) {
                many.insert(many.end(), source.begin(), source.end());
                results.insert(results.end(), expected.begin(), expected.end());
            }
            // The source also starts at 13, where no element wider than a byte is aligned, while
            // the target stays at 8.
            Guarded from(many, offset), to(Bytes(results.size()), 8);
            ASSERT_EQ(0, entry.array(from.Data(), to.Data(), static_cast<int32_t>(count)));
            ExpectSame(kTypes[entry.secondCode], results, to.Elements(), what);
        }
}
template <class From, class To>
void ExpectConversions(int32_t index, std::initializer_list<std::pair<From, To>> cases) {
    for (const auto& [from, to] : cases)
        CheckConversion(index, Elements(std::vector<From>{from}), Elements(std::vector<To>{to}),
                        "entry " + std::to_string(index) + " of " + std::to_string(from));
}

TEST(KernelTablesTest, Conversions) {
    ExpectConversions<double, float>(0, {{1e300, float(kInf)}, {1e-300, 0}, {0.1, 0.1f}, {kNaN, kNaN}});
    // Halves go to the even neighbour, 0.5 to 0 and 1.5 to 2, and what is out of range stops at
    // the end of the type. A NaN gives the greatest value.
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
    // Here a NaN gives the least value, unlike in the other conversions to integers. 2147483520 is
    // the greatest float below 2^31; 2147483648 is already too large.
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
    // 16777217 has no float of its own and goes to the even neighbour; INT32_MAX rounds up to
    // 2^31.
    ExpectConversions<int32_t, float>(13, {{16777217, 16777216}, {INT32_MAX, 2147483648.0f}});
    ExpectConversions<int16_t, double>(14, {{-32768, -32768}});
    ExpectConversions<int16_t, float>(15, {{-32768, -32768}, {5, 5}});
    ExpectConversions<int8_t, double>(16, {{-128, -128}, {127, 127}});
    ExpectConversions<int8_t, float>(17, {{-1, -1}});
    ExpectConversions<uint16_t, double>(18, {{65535, 65535}});
    ExpectConversions<uint16_t, float>(19, {{65535, 65535}});
    ExpectConversions<uint8_t, double>(20, {{255, 255}});
    ExpectConversions<uint8_t, float>(21, {{255, 255}});
    // Source and target code of each entry in the order of the table, which the indexes above rely
    // on.
    const uint32_t types[][2] = {{10, 9}, {10, 3}, {10, 2}, {10, 1}, {10, 6}, {10, 5}, {9, 10}, {9, 3},
                                 {9, 2},  {9, 1},  {9, 6},  {9, 5},  {3, 10}, {3, 9},  {2, 10}, {2, 9},
                                 {1, 10}, {1, 9},  {6, 10}, {6, 9},  {5, 10}, {5, 9}};
    for (size_t i = 0; i < std::size(types); i++) {
        EXPECT_EQ(types[i][0], GetConvertKernelTable()[i].typeCode) << i;
        EXPECT_EQ(types[i][1], GetConvertKernelTable()[i].secondCode) << i;
    }
}

}  // namespace
