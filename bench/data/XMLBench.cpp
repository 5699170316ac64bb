#include <charconv>
#include <string>
#include <vector>

#include "Bench.h"
#include "Records.h"
#include "data/XMLDataReader.h"
#include "data/XMLDataWriter.h"
#include "tdcore/TDArray.h"

namespace {

// These write the same text with hand-written code.
void Put(std::string& text, double number) {
    char digits[64];
    const bool small = number != 0 && number < 0.1 && number > -0.1;
    text.append(digits, std::to_chars(digits, digits + 64, number,
                                      small ? std::chars_format::scientific : std::chars_format::fixed, 14)
                                .ptr -
                            digits);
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
    const AutoDSHandle<LStrHandle> handle(MakeText(text));
    bench.Ours([=, source = handle.Get()] {
        AutoDSHandle<> array;
        Keep(UnFlattenFromXML(source, type, array.Var(), nullptr, 0));
    });
    bench.Against("std::from_chars by hand", byHand);
}

BENCH(XMLWriteDoubles, "a million doubles as XML text") {
    const std::vector<double> numbers = RandomNumbers();
    Write(bench, GetFloat64TDR(), MakeArray(numbers), [&] { return NumbersByHand(numbers); });
}
BENCH(XMLWriteClusters, "100,000 clusters of three elements as XML text") {
    const std::vector<Record> records = RandomRecords();
    Write(bench, RecordTD(), MakeArray(records), [&] { return RecordsByHand(records); });
}
BENCH(XMLReadDoubles, "a million doubles from XML text") {
    const std::string text = NumbersByHand(RandomNumbers());
    Read(bench, GetFloat64TDR(), text, [&] {
        std::vector<double> numbers(kNumbers);
        size_t at = 0;
        for (double& number : numbers) number = NextNumber<double>(text, &at);
        Keep(numbers.back());
    });
}
BENCH(XMLReadClusters, "100,000 clusters of three elements from XML text") {
    const std::string text = RecordsByHand(RandomRecords());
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
