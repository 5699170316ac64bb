#include <charconv>
#include <cstring>
#include <string>
#include <vector>

#include "Bench.h"
#include "Records.h"
#include "data/JSONText.h"
#include "tdcore/TDArray.h"
#include "typedesc/DSTM.h"

namespace {

void PutDouble(std::string& text, double number) {  // in the form that the format requires
    char digits[40];
    text.append(digits, std::to_chars(digits, digits + 40, number, std::chars_format::general, 20).ptr - digits);
}
std::string NumbersByHand(const std::vector<double>& numbers) {
    std::string text = "[";
    for (const double number : numbers) {
        PutDouble(text, number);
        text += ',';
    }
    text.back() = ']';
    return text;
}
std::string RecordsByHand(const std::vector<Record>& records) {
    std::string text = "[";
    for (const Record& record : records) {
        text += "{\"id\":";
        PutInteger(text, record.id);
        text += ",\"value\":";
        PutDouble(text, record.value);
        text += record.flag ? ",\"flag\":true}," : ",\"flag\":false},";
    }
    text.back() = ']';
    return text;
}
template <class T>
T NumberBehind(const std::string& text, char mark, size_t* at) {
    *at = text.find(mark, *at) + 1;
    T number{};
    *at = static_cast<size_t>(std::from_chars(text.data() + *at, text.data() + text.size(), number).ptr - text.data());
    return number;
}

struct Types {
    explicit Types(const TDImpPtr& element) { map.AddTD(MakeArrayTD(1, element), 0, &index); }
    DSTM map;
    uint32_t index = 0;
};

void Write(Bench& bench, const TDImpPtr& element, UHandle array, const std::function<std::string()>& byHand) {
    const Types types(element);
    bench.Ours([&] {
        AutoDSHandle<LStrHandle> text;
        Keep(FlattenJSONDSTM(&types.map, text.Var(), static_cast<int32_t>(types.index), &array, nullptr));
    });
    bench.Against("std::to_chars by hand", [&] { Keep(byHand()); });
    DSDisposeHandle(array);
}
void Read(Bench& bench, const TDImpPtr& element, const std::string& text, const std::function<void()>& byHand) {
    const Types types(element);
    const AutoDSHandle<LStrHandle> source(MakeText(text));
    const LStrHandle handle = source.Get();
    bench.Ours([&] {
        AutoDSHandle<> array;
        Keep(UnFlattenJSONDSTM(&types.map, static_cast<int32_t>(types.index), array.Var(), &handle, nullptr, nullptr,
                               nullptr, nullptr));
    });
    bench.Against("std::from_chars by hand", byHand);
}

BENCH(JSONWriteDoubles, "a million doubles as JSON text") {
    const std::vector<double> numbers = RandomNumbers();
    Write(bench, GetFloat64TDR(), MakeArray(numbers), [&] { return NumbersByHand(numbers); });
}
// Ours is slower: the writer checks for each name and value whether it is allowed there.
BENCH(JSONWriteClusters, "100,000 clusters of three elements as JSON text") {
    const std::vector<Record> records = RandomRecords();
    Write(bench, RecordTD(), MakeArray(records), [&] { return RecordsByHand(records); });
}
// Ours is slower: it checks the whole text before it stores the first value, so that each number is read two more
// times.
BENCH(JSONReadDoubles, "a million doubles from JSON text") {
    const std::string text = NumbersByHand(RandomNumbers());
    Read(bench, GetFloat64TDR(), text, [&] {
        std::vector<double> numbers(kNumbers);
        size_t at = 0;
        for (double& number : numbers) {
            const auto end = std::from_chars(text.data() + at + 1, text.data() + text.size(), number).ptr;
            at = static_cast<size_t>(end - text.data());
        }
        Keep(numbers.back());
    });
}
// Ours is slower for the same reason, and because it finds members by their names.
BENCH(JSONReadClusters, "100,000 clusters of three elements from JSON text") {
    const std::string text = RecordsByHand(RandomRecords());
    Read(bench, RecordTD(), text, [&] {
        std::vector<Record> records(kRecords);
        size_t at = 0;
        for (Record& record : records) {
            record.id = NumberBehind<int32_t>(text, ':', &at);
            record.value = NumberBehind<double>(text, ':', &at);
            at = text.find(':', at) + 1;
            record.flag = text[at] == 't';
        }
        Keep(records.back());
    });
}

}  // namespace
