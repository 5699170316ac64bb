// The values that benchmarks write as text and read back.
#pragma once
#include <charconv>
#include <cstring>
#include <random>
#include <string>
#include <vector>

#include "mgcore/MemoryManager.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDContainer.h"

struct Record {
    int32_t id;
    double value;
    uint8_t flag;
};
constexpr int32_t kNumbers = 1000000, kRecords = 100000;

inline std::vector<double> RandomNumbers() {
    std::mt19937 random(1);
    std::vector<double> numbers(kNumbers);
    for (double& number : numbers) number = random() / 4294967296.0 * 20 - 10;
    return numbers;
}
inline std::vector<Record> RandomRecords() {
    std::mt19937 random(1);
    std::vector<Record> records(kRecords);
    for (Record& record : records)
        record = {static_cast<int32_t>(random() % 100000), random() / 4294967296.0 * 1000, uint8_t(random() & 1)};
    return records;
}
template <class T>
UHandle MakeArray(const std::vector<T>& elements) {
    const UHandle array = DSNewHandle(8 + elements.size() * sizeof(T));
    *reinterpret_cast<int32_t*>(*array) = static_cast<int32_t>(elements.size());
    std::memcpy(*array + 8, elements.data(), elements.size() * sizeof(T));
    return array;
}
inline TDImpPtr RecordTD() {
    return (MakeClusterTD("record") << MakeNumericTD(kTCInt32, "id") << MakeNumericTD(kTCFloat64, "value")
                                    << MakeBooleanTD("flag"))
        .Canonical();
}

inline LStrHandle MakeText(const std::string& text) {
    const auto handle = reinterpret_cast<LStrHandle>(DSNewHandle(4 + text.size()));
    (*handle)->cnt = static_cast<int32_t>(text.size());
    std::memcpy((*handle)->str, text.data(), text.size());
    return handle;
}
template <class T>
void PutInteger(std::string& text, T number) {
    char digits[16];
    text.append(digits, std::to_chars(digits, digits + 16, number).ptr - digits);
}
