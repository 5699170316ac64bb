#include <charconv>
#include <cstring>
#include <random>
#include <string>
#include <vector>

#include "Bench.h"
#include "data/XMLDataReader.h"
#include "data/XMLDataWriter.h"
#include "mgcore/MemoryManager.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDContainer.h"

namespace {

struct Record {
    int32_t id;
    double value;
    uint8_t flag;
};
constexpr int32_t kNumbers = 1000000, kRecords = 100000;

std::vector<double> Numbers() {
    std::mt19937 random(1);
    std::vector<double> numbers(kNumbers);
    for (double& number : numbers) number = random() / 4294967296.0 * 20 - 10;
    return numbers;
}
std::vector<Record> Records() {
    std::mt19937 random(1);
    std::vector<Record> records(kRecords);
    for (Record& record : records) record = {static_cast<int32_t>(random() % 100000), random() / 4294967296.0 * 1000, uint8_t(random() & 1)};
    return records;
}
template <class T>
UHandle MakeArray(const std::vector<T>& elements) {
    const UHandle array = DSNewHandle(8 + elements.size() * sizeof(T));
    *reinterpret_cast<int32_t*>(*array) = static_cast<int32_t>(elements.size());
    std::memcpy(*array + 8, elements.data(), elements.size() * sizeof(T));
    return array;
}
TDImpPtr RecordTD() {
    return (MakeClusterTD("record") << MakeNumericTD(kTCInt32, "id") << MakeNumericTD(kTCFloat64, "value") << MakeBooleanTD("flag")).Canonical();
}

// The same text by hand.
void Put(std::string& text, double number) {
    char digits[64];
    const bool small = number != 0 && number < 0.1 && number > -0.1;
    text.append(digits, std::to_chars(digits, digits + 64, number, small ? std::chars_format::scientific : std::chars_format::fixed, 14).ptr - digits);
}
template <class T>
void PutInteger(std::string& text, T number) {
    char digits[16];
    text.append(digits, std::to_chars(digits, digits + 16, number).ptr - digits);
}
std::string NumbersByHand(const std::vector<double>& numbers) {
    std::string text = "<Array>\n<Name></Name>\n<Dimsize>1000000</Dimsize>\n";
    for (const double number : numbers) {
        text += "<DBL>\n<Name></Name>\n<Val>";
        Put(text, number);
        text += "</Val>\n</DBL>\n";
    }
    return text + "</Array>\n";
}
std::string RecordsByHand(const std::vector<Record>& records) {
    std::string text = "<Array>\n<Name></Name>\n<Dimsize>100000</Dimsize>\n";
    for (const Record& record : records) {
        text += "<Cluster>\n<Name>record</Name>\n<NumElts>3</NumElts>\n<I32>\n<Name>id</Name>\n<Val>";
        PutInteger(text, record.id);
        text += "</Val>\n</I32>\n<DBL>\n<Name>value</Name>\n<Val>";
        Put(text, record.value);
        text += "</Val>\n</DBL>\n<Boolean>\n<Name>flag</Name>\n<Val>";
        PutInteger(text, record.flag);
        text += "</Val>\n</Boolean>\n</Cluster>\n";
    }
    return text + "</Array>\n";
}
template <class T>
T NextNumber(const std::string& text, size_t* at) {
    *at = text.find("<Val>", *at) + 5;
    T number{};
    *at = static_cast<size_t>(std::from_chars(text.data() + *at, text.data() + text.size(), number).ptr - text.data());
    return number;
}

void Write(Bench& bench, const TDImpPtr& element, UHandle array, const std::function<std::string()>& byHand) {
    const TDImpPtr type = MakeArrayTD(1, element);
    bench.Ours([=] {
        AutoDSHandle<LStrHandle> text;
        Keep(FlattenToXML(text.Var(), type, &array, 0, false));
    });
    bench.Against("std::to_chars by hand", [=] { Keep(byHand()); });
    DSDisposeHandle(array);
}
void Read(Bench& bench, const TDImpPtr& element, const std::string& text, const std::function<void()>& byHand) {
    const TDImpPtr type = MakeArrayTD(1, element);
    AutoDSHandle<LStrHandle> handle(reinterpret_cast<LStrHandle>(DSNewHandle(4 + text.size())));
    (*handle)->cnt = static_cast<int32_t>(text.size());
    std::memcpy((*handle)->str, text.data(), text.size());
    bench.Ours([=, source = handle.Get()] {
        AutoDSHandle<> array;
        Keep(UnFlattenFromXML(source, type, array.Var(), nullptr, 0));
    });
    bench.Against("std::from_chars by hand", byHand);
}

BENCH(XMLWriteDoubles, "a million doubles as XML text") {
    const std::vector<double> numbers = Numbers();
    Write(bench, GetFloat64TDR(), MakeArray(numbers), [&] { return NumbersByHand(numbers); });
}
BENCH(XMLWriteClusters, "100,000 clusters of three elements as XML text") {
    const std::vector<Record> records = Records();
    Write(bench, RecordTD(), MakeArray(records), [&] { return RecordsByHand(records); });
}
BENCH(XMLReadDoubles, "a million doubles from XML text") {
    const std::string text = NumbersByHand(Numbers());
    Read(bench, GetFloat64TDR(), text, [&] {
        std::vector<double> numbers(kNumbers);
        size_t at = 0;
        for (double& number : numbers) number = NextNumber<double>(text, &at);
        Keep(numbers.back());
    });
}
BENCH(XMLReadClusters, "100,000 clusters of three elements from XML text") {
    const std::string text = RecordsByHand(Records());
    Read(bench, RecordTD(), text, [&] {
        std::vector<Record> records(kRecords);
        size_t at = 0;
        for (Record& record : records) {
            record.id = NextNumber<int32_t>(text, &at);
            record.value = NextNumber<double>(text, &at);
            record.flag = NextNumber<uint8_t>(text, &at);
        }
        Keep(records.back());
    });
}

}  // namespace
