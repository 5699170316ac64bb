/*
 * Times the formatting and scanning of numbers against the C and C++ libraries. The input is one
 * fixed pseudo-random sequence of a million doubles, used as it is, cut to integers, or printed to
 * texts for the scanners before the timing. Small templates run one function over all values, so
 * that most benchmarks only choose a format, a type and the data; the last two convert a whole
 * table in one call.
 */
#include <charconv>
#include <cstdio>
#include <cstdlib>
#include <string>
#include <vector>

#include "Bench.h"
#include "execsupp/FormatLanguage.h"
#include "mgcore/MemoryManager.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDArray.h"
#include "typedesc/DSTM.h"

namespace {

constexpr size_t kMillion = 1000000;

// Filled at the first call and then shared, so that all benchmarks see the same numbers. The seed
// is fixed, and the product wraps modulo 2^64, as unsigned arithmetic does.
const std::vector<double>& Numbers() {
    static const std::vector<double> numbers = [] {
        std::vector<double> all(kMillion);
        uint64_t random = 1;
        for (double& number : all) {
            random = random * 6364136223846793005 + 1442695040888963407;
            // Read as signed, the state lies within about 9.22e18 of zero, so the numbers lie
            // within 92233.73 of it. The first state is 7806831264735756412, which gives about
            // 78068.3126.
            number = static_cast<double>(static_cast<int64_t>(random)) / 1e14;
        }
        return all;
    }();
    return numbers;
}
std::vector<int32_t> Integers() {
    std::vector<int32_t> all;
    // The factor has to keep the product within an int32: 92233.72 * 1e4 is about 922337204, below
    // 2147483647. The cast drops the fraction.
    for (const double number : Numbers()) all.push_back(static_cast<int32_t>(number * 1e4));
    return all;
}

template <class T>
void Format(const char* format, const TDImpPtr& type, const std::vector<T>& values) {
    std::string text;
    for (const T& value : values) {
        // Empties the string but keeps its buffer, so that later values needn't allocate one.
        text.clear();
        FormatValues(format, {nullptr, 0, nullptr, &type, const_cast<T*>(&value)}, false, &text);
        Keep(text);
    }
}
template <class T>
void Print(const char* format, const std::vector<T>& values) {
    // Enough for any double in the formats used here: the longest with %.6f has a sign, 309
    // digits, a point and six decimals, 317 characters in all.
    char text[400];
    for (const T& value : values) {
        snprintf(text, sizeof text, format, value);
        Keep(text);
    }
}
// The further arguments go to std::to_chars as they are: a notation and a precision for doubles,
// none for integers, which then come out in base 10.
template <class T, class... Form>
void ToChars(const std::vector<T>& values, Form... form) {
    char text[400];
    for (const T& value : values) Keep(*std::to_chars(text, text + sizeof text, value, form...).ptr);
}

// Makes a string of its own for each value, like the lines of a file.
template <class T>
std::vector<std::string> Texts(const std::vector<T>& values, const char* format) {
    std::vector<std::string> texts;
    char text[400];
    for (const T& value : values) {
        snprintf(text, sizeof text, format, value);
        texts.emplace_back(text);
    }
    return texts;
}
template <class T>
void Scan(const char* format, const TDImpPtr& type, const std::vector<std::string>& texts) {
    T value{};
    for (const std::string& one : texts) {
        // ScanValues gets the address of this view, so each text needs a new one. The string below
        // it stays unchanged for the next run.
        std::string_view text = one;
        ScanValues(format, {nullptr, 0, nullptr, &type, &value}, nullptr, false, &text);
        Keep(value);
    }
}
template <class T>
void FromChars(const std::vector<std::string>& texts) {
    T value{};
    for (const std::string& one : texts) {
        // from_chars skips no leading spaces and takes no plus sign; the texts that Texts makes
        // with the formats used here have neither.
        std::from_chars(one.data(), one.data() + one.size(), value);
        Keep(value);
    }
}

}  // namespace

// Ours is slower than to_chars and from_chars, here and below: each call reads its format and the type of the value.
BENCH(FormatFixed, "a million doubles with %.6f") {
    const auto& numbers = Numbers();
    bench.Ours([&] { Format("%.6f", GetFloat64TDR(), numbers); });
    bench.Against("snprintf", [&] { Print("%.6f", numbers); });
    bench.Against("std::to_chars", [&] { ToChars(numbers, std::chars_format::fixed, 6); });
}
BENCH(FormatGeneral, "a million doubles with %g") {
    const auto& numbers = Numbers();
    bench.Ours([&] { Format("%g", GetFloat64TDR(), numbers); });
    bench.Against("snprintf", [&] { Print("%g", numbers); });
}
BENCH(FormatExponent, "a million doubles with %.15e") {
    const auto& numbers = Numbers();
    bench.Ours([&] { Format("%.15e", GetFloat64TDR(), numbers); });
    bench.Against("snprintf", [&] { Print("%.15e", numbers); });
    bench.Against("std::to_chars", [&] { ToChars(numbers, std::chars_format::scientific, 15); });
}
BENCH(FormatInteger, "a million integers with %d") {
    const std::vector<int32_t> integers = Integers();
    bench.Ours([&] { Format("%d", GetInt32TDR(), integers); });
    bench.Against("snprintf", [&] { Print("%d", integers); });
    bench.Against("std::to_chars", [&] { ToChars(integers); });
}
BENCH(ScanReal, "a million doubles of 17 digits with %f") {
    // Seventeen significant digits are enough to tell any double from its neighbours, so these
    // texts are the long case for a scanner.
    const std::vector<std::string> texts = Texts(Numbers(), "%.17g");
    bench.Ours([&] { Scan<double>("%f", GetFloat64TDR(), texts); });
    bench.Against("strtod", [&] {
        for (const std::string& one : texts) Keep(strtod(one.c_str(), nullptr));
    });
    bench.Against("std::from_chars", [&] { FromChars<double>(texts); });
}
BENCH(ScanShortReal, "a million doubles of three decimals with %f") {
    // These have at most eight digits. For 78068.313, both 78068313 and 1000 fit a double exactly,
    // so that a single division can give the rounded result.
    const std::vector<std::string> texts = Texts(Numbers(), "%.3f");
    bench.Ours([&] { Scan<double>("%f", GetFloat64TDR(), texts); });
    bench.Against("strtod", [&] {
        for (const std::string& one : texts) Keep(strtod(one.c_str(), nullptr));
    });
    bench.Against("std::from_chars", [&] { FromChars<double>(texts); });
}
BENCH(ScanInteger, "a million integers with %d") {
    const std::vector<std::string> texts = Texts(Integers(), "%d");
    bench.Ours([&] { Scan<int32_t>("%d", GetInt32TDR(), texts); });
    bench.Against("strtol", [&] {
        for (const std::string& one : texts) Keep(strtol(one.c_str(), nullptr, 10));
    });
    bench.Against("std::from_chars", [&] { FromChars<int32_t>(texts); });
}

// A million numbers in rows of ten.
BENCH(TableOut, "a million doubles to a table with %.3f") {
    const auto& numbers = Numbers();
    DSTM types;
    uint32_t type = 0;
    if (types.AddTD(MakeArrayTD(2, GetFloat64TDR()), 0, &type)) abort();
    // Room for a slice of two dimensions: the pointer to the data and two SubArrayDim behind it.
    // Plain bytes have no alignment of their own, so that of SliceRec is asked for.
    alignas(SliceRec) uint8_t storage[sizeof(uint8_t*) + 2 * sizeof(SubArrayDim)];
    auto* const view = reinterpret_cast<SliceRec*>(storage);
    view->data = reinterpret_cast<uint8_t*>(const_cast<double*>(numbers.data()));
    // Each dimension has a count and a step in bytes: 100000 rows of 80 bytes, with ten doubles of
    // 8 bytes in each. Row 3, column 2 is at 3 * 80 + 2 * 8 = 256, which is numbers[32]. The view
    // points into the shared numbers, so nothing is copied.
    view->dims[0] = {kMillion / 10, 80};
    view->dims[1] = {10, 8};
    bench.Ours([&] {
        // The 4 passed below is the length of "%.3f", like the 2 for "%f" in TableIn; it has to
        // change with the format.
        AutoDSHandle<LStrHandle> text;
        ArrayToTable(view, &types, type, 4, reinterpret_cast<const uint8_t*>("%.3f"), text.Var(), 0, nullptr);
    });
    bench.Against("std::to_chars", [&] {
        std::string text;
        char one[400];
        for (const double number : numbers) {
            text.append(one, std::to_chars(one, one + sizeof one, number, std::chars_format::fixed, 3).ptr);
            text += '\t';
        }
        Keep(text);
    });
}
// Ours is slower: it first divides the text into rows and fields to find the size of the array, and fields may have any
// format.
BENCH(TableIn, "a million doubles from a table") {
    std::string text;
    size_t count = 0;
    // The count is raised before the test, so the 10th, 20th and every further tenth number ends
    // its row with a newline, and the others get a tab.
    for (const std::string& one : Texts(Numbers(), "%.3f")) text += one + (++count % 10 ? '\t' : '\n');
    DSTM types;
    uint32_t type = 0;
    if (types.AddTD(MakeArrayTD(2, GetFloat64TDR()), 0, &type)) abort();
    bench.Ours([&] {
        AutoDSHandle<> array;
        TableToArray(static_cast<int32_t>(text.size()), reinterpret_cast<const uint8_t*>(text.data()), 2,
                     reinterpret_cast<const uint8_t*>("%f"), &types, type, array.Var(), 0, nullptr, 0);
    });
    bench.Against("std::from_chars", [&] {
        std::vector<double> all;
        // from_chars stops at the tab or newline, and at++ steps over it. The text ends with a
        // newline, so the last step reaches end exactly.
        for (const char *at = text.data(), *end = at + text.size(); at < end; at++) {
            all.emplace_back();
            at = std::from_chars(at, end, all.back()).ptr;
        }
        Keep(all.data());
    });
}
