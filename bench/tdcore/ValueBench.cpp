/*
 * Measures work on values whose type is known only through a descriptor: saving, converting,
 * comparing, printing, and keeping them in variants, sets, maps, arrays and handles. Fixed-point
 * sums, the collection of types and types found by index follow the same pattern. Most rivals do
 * the work with types fixed in the code. Inputs are prepared before the measurement, mostly in
 * statics, which lambdas without captures can use. Where descriptors are used, a static Types
 * comes first, because the type manager has to run before a type is made.
 */
#include <algorithm>
#include <any>
#include <cmath>
#include <cstring>
#include <map>
#include <random>
#include <set>
#include <shared_mutex>
#include <string>
#include <thread>
#include <unordered_map>
#include <vector>

#include "Bench.h"
#include "FixedPoint/FXP.h"
#include "Types.h"
#include "mgcore/MemoryManager.h"
#include "tdcore/FlexData.h"
#include "tdcore/GCollection.h"
#include "tdcore/QXData.h"
#include "tdcore/QxVariant.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDDataType.h"
#include "tdcore/TDFixedPoint.h"
#include "tdcore/TDUtilityCompare.h"
#include "tdutils/tdprint/TDPrint.h"
#include "typedesc/InstrTypes.h"

namespace {

constexpr size_t kMillion = 1000000;

template <class T>
std::vector<T> Random(size_t count, double most) {
    // The fixed seed gives the same numbers in every run.
    std::mt19937 random(1);
    std::vector<T> values(count);
    // The generator yields 32 bits, so the quotient is at least 0 and below 1, and a value stays
    // below most: 2147483648 with a most of 1000 gives 500. Integers are cut off, not rounded, and
    // most has to fit their type.
    for (T& value : values) value = static_cast<T>(random() / 4294967296.0 * most);
    return values;
}

// Converts values from one array to another, one by one.
void ConvertAll(Bench& bench, const TDImpPtr& from, const void* source, size_t step, const TDImpPtr& to,
                void* destination, size_t toStep) {
    // The steps are distances in bytes, 4 for an int32 and 8 for a double, and must match the
    // types; both arrays need a million elements. Capturing by value keeps the two type references
    // alive inside the lambda.
    bench.Ours([=] {
        for (size_t i = 0; i < kMillion; i++)
            ConvertNumericByTDR(from, static_cast<const char*>(source) + i * step, to,
                                static_cast<char*>(destination) + i * toStep);
    });
}

}  // namespace

BENCH(DoublesWrite, "a million doubles saved in big-endian order") {
    // Statics are destroyed in reverse order, so a Types that is declared first outlasts the type
    // references in the statics after it.
    static Types types;
    static const std::vector<double> values = Random<double>(kMillion, 1e6);
    static std::vector<uint64_t> saved(kMillion);
    bench.Ours([] {
        // Each run writes from the start of the same buffer, so no memory is allocated for the
        // saved bytes.
        StaticOutputBuf out(saved.data(), 8 * kMillion);
        QXDataWriter writer(&out, kRunningVersion, GetSwappingEndianizer());
        MgErr err = kErrNone;
        GetFloat64TDR().WriteData(writer, values.data(), kMillion, &err);
    });
    bench.Against("swap loop", [] {
        const auto* bits = reinterpret_cast<const uint64_t*>(values.data());
        for (size_t i = 0; i < kMillion; i++) saved[i] = __builtin_bswap64(bits[i]);
        Keep(saved[0]);
    });
    // Copying without a swap shows how much of the time is just moving 8 MB.
    bench.Against("memcpy", [] {
        std::memcpy(saved.data(), values.data(), 8 * kMillion);
        Keep(saved[0]);
    });
}

BENCH(DoublesRead, "and read again") {
    static Types types;
    static const std::vector<uint64_t> saved(kMillion, 0x3FF);
    // Integers stand in for the doubles here, as only the bits count: each 0x3FF is read as
    // 0xFF03000000000000.
    static std::vector<uint64_t> values(kMillion);
    bench.Ours([] {
        MemInputBuf in(saved.data(), 8 * kMillion);
        QXDataReader reader(&in, kRunningVersion, 0, GetSwappingEndianizer());
        MgErr err = kErrNone;
        GetFloat64TDR().ReadData(reader, values.data(), kMillion, &err);
    });
    bench.Against("swap loop", [] {
        for (size_t i = 0; i < kMillion; i++) values[i] = __builtin_bswap64(saved[i]);
        Keep(values[0]);
    });
}

// Ours is slower, here and in the next two: each value is a call that examines both types (3 ns). ArrayConverted
// measures whole arrays.
BENCH(ConvertIntToDouble, "a million int32 to doubles, one by one") {
    static Types types;
    static const std::vector<int32_t> source = Random<int32_t>(kMillion, 1e9);
    static std::vector<double> made(kMillion);
    ConvertAll(bench, GetInt32TDR(), source.data(), 4, GetFloat64TDR(), made.data(), 8);
    bench.Against("cast loop", [] {
        for (size_t i = 0; i < kMillion; i++) made[i] = source[i];
        Keep(made[0]);
    });
}

BENCH(ConvertDoubleToInt, "a million doubles to int32, one by one") {
    static Types types;
    static const std::vector<double> source = Random<double>(kMillion, 1e9);
    static std::vector<int32_t> made(kMillion);
    ConvertAll(bench, GetFloat64TDR(), source.data(), 8, GetInt32TDR(), made.data(), 4);
    bench.Against("lrint loop", [] {
        // The clamp has to come before the cast: lrint gives a 64-bit long on Linux, and 3e9 would
        // wrap to -1294967296 instead of stopping at 2147483647. The values here stay below 1e9,
        // so it changes none of them.
        for (size_t i = 0; i < kMillion; i++)
            made[i] = static_cast<int32_t>(std::lrint(std::clamp(source[i], -2147483648.0, 2147483647.0)));
        Keep(made[0]);
    });
}

BENCH(ConvertToFixedPoint, "a million doubles to 16.8 fixed point") {
    static Types types;
    static const std::vector<double> source = Random<double>(kMillion, 100);
    static std::vector<int64_t> made(kMillion);
    const TDWFixedPoint format = MakeFixedPointTD();
    // The format is signed, with 16 bits of which 8 are before the point, so one step is 1/256. It
    // is set before Canonical, because the result is a shared type.
    format->SetEncoding(true, 16, 8);
    static const TDImpPtr type = format.Canonical();
    ConvertAll(bench, GetFloat64TDR(), source.data(), 8, type, made.data(), 8);
    bench.Against("llrint loop", [] {
        // A value is stored as its number of steps: 1.5 becomes 384. The sources are below 100,
        // thus at most 25600, and don't reach the limits of 16 bits.
        for (size_t i = 0; i < kMillion; i++)
            made[i] = std::clamp<int64_t>(std::llrint(source[i] * 256), -32768, 32767);
        Keep(made[0]);
    });
}

// Ours is slower: each comparison goes through the type of the clusters.
BENCH(CompareClusters, "a million clusters of a number and a text sorted by value") {
    static Types types;
    // The layout has to match the cluster type below, a number followed by a string handle,
    // because CompareDataTDR reads these structs through that type.
    struct Ours {
        int32_t number;
        LStrHandle text;
    };
    struct Theirs {
        int32_t number;
        std::string text;
        bool operator<(const Theirs& other) const {
            return number != other.number ? number < other.number : text < other.text;
        }
    };
    static const std::vector<int32_t> keys = Random<int32_t>(kMillion, 1000);
    static std::vector<Ours> ours;
    static std::vector<Theirs> theirs;
    for (int32_t key : keys) {
        // The text follows from the key, 13 giving "item 947". With a million keys below 1000,
        // many pairs have equal numbers, so their texts have to be compared as well.
        const std::string text = "item " + std::to_string(key * 7919 % 1000);
        // The 4 bytes are for the length before the characters; no terminating zero is stored.
        auto handle = reinterpret_cast<LStrHandle>(DSNewHandle(text.size() + 4));
        (*handle)->cnt = static_cast<int32_t>(text.size());
        std::memcpy((*handle)->str, text.data(), text.size());
        ours.push_back({key, handle});
        theirs.push_back({key, text});
    }
    static const TDImpPtr type = (MakeClusterTD() << GetInt32TDR() << GetStringTDR()).Canonical();
    bench.Ours([] {
        // Each run sorts a fresh copy, as a sorted input would make the next run easier. Only the
        // handles are copied, and both vectors share the texts.
        std::vector<Ours> sorted = ours;
        std::sort(sorted.begin(), sorted.end(),
                  [](const Ours& a, const Ours& b) { return CompareDataTDR(type, &a, &b, 1, 0) < 0; });
        Keep(sorted[0].number);
    });
    bench.Against("the same compared by hand", [] {
        std::vector<Ours> sorted = ours;
        std::sort(sorted.begin(), sorted.end(), [](const Ours& a, const Ours& b) {
            if (a.number != b.number) return a.number < b.number;
            const LStr &first = **a.text, &second = **b.text;
            // The common length decides first, and then the shorter text comes first: "item 5" is
            // before "item 57".
            const int order = std::memcmp(first.str, second.str, std::min(first.cnt, second.cnt));
            return order ? order < 0 : first.cnt < second.cnt;
        });
        Keep(sorted[0].number);
    });
    bench.Against("std::sort of structs", [] {
        // Pointers are sorted, so the strings are neither copied nor moved.
        std::vector<const Theirs*> sorted;
        for (const Theirs& one : theirs) sorted.push_back(&one);
        std::sort(sorted.begin(), sorted.end(), [](const Theirs* a, const Theirs* b) { return *a < *b; });
        Keep(sorted[0]);
    });
    // The texts are released once, after the last sort, since the sorted copies held the same
    // handles.
    for (const Ours& one : ours) DSDisposeHandle(reinterpret_cast<UHandle>(one.text));
}

BENCH(CompareArrays, "two equal arrays of a million doubles compared by value") {
    static Types types;
    static const TDImpPtr type = MakeArrayTD(1, GetFloat64TDR()).Canonical();
    static UHandle a, b;
    SetArraySize(GetFloat64TDR(), &a, kMillion);
    SetArraySize(GetFloat64TDR(), &b, kMillion);
    // Equal arrays are the longest case: no difference ends the comparison early.
    bench.Ours([] { Keep(CompareDataTDR(type, &a, &b, 1, 0)); });
    static const std::vector<double> first(kMillion), second(kMillion);
    bench.Against("std::vector ==", [] { Keep(first == second); });
}

// Ours is slower: each call examines the type, and the attributes that a new value removes.
BENCH(VariantScalar, "a million doubles set in a variant and read") {
    static Types types;
    static QxVariant variant;
    static std::any any;
    bench.Ours([] {
        double sum = 0, value;
        for (size_t i = 0; i < kMillion; i++) {
            // The variable is both source and target, so the sum is right only if the variant
            // really returns what was set.
            value = static_cast<double>(i);
            variant.SetContents(&value, GetFloat64TDR());
            variant.GetContents(&value, GetFloat64TDR());
            sum += value;
        }
        Keep(sum);
    });
    bench.Against("std::any", [] {
        double sum = 0;
        for (size_t i = 0; i < kMillion; i++) {
            any = static_cast<double>(i);
            Keep(any);
            sum += std::any_cast<double>(any);
        }
        Keep(sum);
    });
}

// Ours is slower: an attribute is a variant, with a separate block for its value.
BENCH(VariantAttributes, "1000 attributes set, read and copied") {
    static Types types;
    static std::vector<std::string> names;
    for (int i = 0; i < 1000; i++) names.push_back("attribute " + std::to_string(i));
    bench.Ours([] {
        // A new variant in each run means that all attributes are added, not replaced; destroying
        // it and its copy is measured, too.
        QxVariant variant;
        double value = 1;
        for (const std::string& name : names) variant.SetAttribute(name, &value, GetFloat64TDR());
        for (const std::string& name : names) variant.GetAttribute(name, &value, GetFloat64TDR());
        const QxVariant copy(variant);
        Keep(copy.GetAttributeCount());
    });
    bench.Against("std::map of std::any", [] {
        std::map<std::string, std::any> map;
        double value = 1;
        for (const std::string& name : names) map[name] = value;
        // Every name was entered just before, so the result of find can be used unchecked.
        for (const std::string& name : names) value += std::any_cast<double>(map.find(name)->second);
        const auto copy = map;
        Keep(copy.size() + value);
    });
}

// Ours is slower: it uses a std::set, too, but Insert first checks whether the element exists, and then looks at its
// neighbours.
BENCH(SetOfInts, "a set of a million random integers, filled, asked and walked") {
    static Types types;
    // The limit of 2e9 still fits an int32. Repeated values can occur; both sets keep just one of
    // each.
    static std::vector<int32_t> values = Random<int32_t>(kMillion, 2e9);
    bench.Ours([] {
        const std::unique_ptr<GSet> set(NewGSet(0, GetInt32TDR(), 0));
        bool present;
        size_t found = 0;
        // The element is passed by address with kGCopy, and the same vector is used again for the
        // next loop and the next run.
        for (int32_t& value : values) set->Insert(&value, kGCopy, &present);
        // All values were inserted, so this adds one for each, a million in all.
        for (const int32_t& value : values) found += set->Contains(&value);
        // The set makes the iterator and also disposes of it, which must happen before unique_ptr
        // destroys the set at the end of the run.
        GIterator at = nullptr;
        set->NewIterator(&at);
        for (set->IterBegin(at); !set->IterAtEnd(at); set->IterNext(at))
            found += *static_cast<const int32_t*>(set->IterElement(at));
        set->DisposeIterator(&at);
        Keep(found);
    });
    bench.Against("std::set", [] {
        std::set<int32_t> set;
        size_t found = 0;
        for (int32_t value : values) set.insert(value);
        for (int32_t value : values) found += set.count(value);
        for (int32_t value : set) found += value;
        Keep(found);
    });
}

BENCH(MapOfDoubles, "a map of 200000 doubles, filled and asked") {
    static Types types;
    static std::vector<double> keys = Random<double>(200000, 1e9);
    bench.Ours([] {
        const std::unique_ptr<GMap> map(NewGMap(0, GetFloat64TDR(), GetFloat64TDR(), 0));
        bool present, same;
        double sum = 0;
        for (double& key : keys) map->Insert(&key, kGCopy, &key, kGCopy, &present, &same);
        // The result of Lookup is dereferenced unchecked, which is possible because each key was
        // inserted above.
        for (const double& key : keys) sum += *static_cast<double*>(map->Lookup(&key));
        Keep(sum);
    });
    bench.Against("std::map", [] {
        std::map<double, double> map;
        double sum = 0;
        for (double key : keys) map[key] = key;
        for (double key : keys) sum += map.find(key)->second;
        Keep(sum);
    });
}

BENCH(PrintLargeArray, "the first 1024 characters of ten million numbers against those of ten thousand") {
    static Types types;
    // The printer is shared by the whole process, so it is created only if no one has done so yet.
    if (!TDPrint::GetSingletonInstance()) TDPrint::CreateSingletonInstance();
    static const TDImpPtr type = MakeArrayTD(1, GetFloat64TDR()).Canonical();
    static UHandle large, small;
    SetArraySize(GetFloat64TDR(), &large, 10 * kMillion);
    SetArraySize(GetFloat64TDR(), &small, 10000);
    // Prints an array ten times with a limit of 1024 characters. The time should depend on this
    // limit and not on the array: if all elements were converted first, the large one would take
    // about a thousand times as long.
    static const auto print = [](const UHandle& array) {
        std::string text;
        for (int i = 0; i < 10; i++) TDPrint::GetSingletonInstance()->ConvertToString(type, &array, &text, 1024);
        Keep(text.size());
    };
    bench.Ours([] { print(large); });
    bench.Against("ten thousand", [] { print(small); });
}

// Ours is slower: each sum gets the smallest format that can hold it, and is converted back by the general rules for
// two formats.
BENCH(FixedPointAdd, "a million sums of 32.16 numbers, put back into their format") {
    // These are the raw bits of the numbers, with 16 of them after the point: 65536 stands for
    // 1.0, so all values are below about 15.3.
    static const std::vector<int32_t> values = Random<int32_t>(kMillion, 1e6);
    bench.Ours([] {
        uint64_t sum = 0;
        // Each number is added to the one before it, so the loop starts at 1 and makes 999,999
        // sums.
        for (size_t i = 1; i < kMillion; i++) {
            const FXP a(values[i], 32, 16, true), b(values[i - 1], 32, 16, true);
            sum += a.Add(b, QuantizationMode::RoundHalfUp)
                       .Convert(32, 16, true, kSaturate, QuantizationMode::RoundHalfUp)
                       .Bits();
        }
        Keep(sum);
    });
    bench.Against("the same on __int128", [] {
        uint64_t sum = 0;
        for (size_t i = 1; i < kMillion; i++) {
            // Both numbers have the same scale, so their raw bits can be added directly. Sums stay
            // below 2,000,000 here, and the clamp changes none of them.
            const __int128 exact = static_cast<__int128>(values[i]) + values[i - 1];
            sum += static_cast<uint64_t>(std::clamp<__int128>(exact, INT32_MIN, INT32_MAX));
        }
        Keep(sum);
    });
}

BENCH(FlexArray, "4 million int32 as flex data") {
    static Types types;
    static const TDImpPtr type = MakeArrayTD(1, GetInt32TDR()).Canonical();
    static UHandle array;
    SetArraySize(GetInt32TDR(), &array, 4 * kMillion);
    static std::vector<uint8_t> copy(16 * kMillion + 100);
    bench.Ours([] {
        // The blob is new in each run, so getting its memory is measured, as malloc is in the
        // alternative.
        CZDLBlob blob;
        FlattenToVIFlexData(&blob, type, &array, true, true, false);
        Keep(blob.GetLength());
    });
    bench.Against("malloc and memcpy", [] {
        void* bytes = malloc(16 * kMillion + 100);
        std::memcpy(bytes, *array, 16 * kMillion);
        Keep(bytes);
        free(bytes);
    });
}

// Ours is slower, here and in the next one: each step is a call that gets the size of the elements from the type, and
// checks the handle.
BENCH(ArrayGrowsByOne, "an array grown to a million int32, one at a time") {
    static Types types;
    bench.Ours([] {
        // Starting from null, the first call has to create the handle. It is passed by address for
        // this reason, and disposed of within the run, or each run would leave 4 MB behind.
        UHandle array = nullptr;
        for (size_t i = 1; i <= kMillion; i++)
            SetArraySize(GetInt32TDR(), &array, static_cast<int32_t>(i));
        DSDisposeHandle(array);
    });
    bench.Against("std::vector::resize", [] {
        std::vector<int32_t> array;
        for (size_t i = 1; i <= kMillion; i++) array.resize(i);
        Keep(array[0]);
    });
}

BENCH(ArraysGrowInTurn, "ten arrays grown to 100000 doubles each, one at a time in turn") {
    static Types types;
    constexpr int32_t kArrays = 10, kCount = 100000;
    bench.Ours([] {
        UHandle arrays[kArrays] = {};
        // Each round adds one element to every array before any gets its next one. An array
        // therefore can't count on free memory directly behind its block, unlike the single array
        // above.
        for (int32_t i = 1; i <= kCount; i++)
            for (UHandle& array : arrays) SetArraySize(GetFloat64TDR(), &array, i);
        for (UHandle array : arrays) DSDisposeHandle(array);
    });
    bench.Against("std::vector::resize", [] {
        std::vector<double> arrays[kArrays];
        for (size_t i = 1; i <= kCount; i++)
            for (auto& array : arrays) array.resize(i);
        Keep(arrays[0][0]);
    });
}

// Ours is slower: a handle consists of two pieces, the word that programs keep, and the block with its header.
BENCH(CopyTexts, "a million texts of 100 bytes copied into new handles and released") {
    // The 104 bytes are laid out like an LStr: 4 for the length, which is written over the first x
    // characters, and 100 for the text.
    static std::string bytes(104, 'x');
    const int32_t count = 100;
    std::memcpy(bytes.data(), &count, sizeof count);
    bench.Ours([] {
        // A handle is a pointer to a pointer, so the address of this local variable serves as the
        // source handle. It belongs to no allocation and must not be disposed of.
        auto* text = reinterpret_cast<LStr*>(bytes.data());
        for (size_t i = 0; i < kMillion; i++) {
            // Reset to null in each turn, so CopyLStr has to make a new handle every time.
            LStrHandle copy = nullptr;
            CopyLStr(&text, &copy);
            DSDisposeHandle(reinterpret_cast<UHandle>(copy));
        }
    });
    bench.Against("malloc, memcpy", [] {
        for (size_t i = 0; i < kMillion; i++) {
            void* copy = malloc(bytes.size());
            std::memcpy(copy, bytes.data(), bytes.size());
            Keep(copy);
            free(copy);
        }
    });
}

BENCH(ArrayConverted, "a million int32 copied into an array of doubles") {
    static Types types;
    static const TDImpPtr integers = MakeArrayTD(1, GetInt32TDR()).Canonical();
    static const TDImpPtr doubles = MakeArrayTD(1, GetFloat64TDR()).Canonical();
    // The destination is null only before the first run; later runs find an array of the right
    // size. The static vector of the alternative likewise keeps its memory.
    static UHandle source, made;
    static std::vector<int32_t> theirs(kMillion);
    SetArraySize(GetInt32TDR(), &source, kMillion);
    bench.Ours([] { integers.CopyDataConvert(doubles, &source, &made); });
    bench.Against("std::vector of doubles", [] {
        static std::vector<double> converted;
        converted.assign(theirs.begin(), theirs.end());
        Keep(converted[0]);
    });
}

BENCH(TypesCollected, "a collection among 100000 live types") {
    static Types types;
    static std::vector<TDImpPtr> live;
    static std::unordered_map<std::string, TDImpPtr> map;
    for (int i = 0; i < 100000; i++) {
        const std::string name = "type " + std::to_string(i);
        // Each type has a name of its own, so none is shared with another, and 100,000 separate
        // ones stay alive.
        live.push_back(MakeStringTD(name.c_str()).Canonical());
        map[name] = live.back();
    }
    bench.Ours(GarbageCollectTypes);
    bench.Against("walk over a hash map", [] {
        size_t unused = 0;
        // Both live and map refer to each type, so its count is at least 2 and unused stays 0. The
        // walk still has to visit all of them.
        for (const auto& [name, type] : map) unused += type->RefCount() == 1;
        Keep(unused);
    });
}

namespace {

// The least that the type manager can be given as a VI: it is its own master, and has neither
// types of its own nor of a library.
class BenchVI final : public IVITypes {
public:
    IVITypes* Master() override { return this; }
    uint32_t SavedVersion() const override { return kRunningVersion; }
    uint64_t Context() const override { return 0; }
    TMTypeList* OwnTypes() override { return nullptr; }
    TMTypeList* LibraryTypes() override { return nullptr; }
    std::string PathText() const override { return ""; }
};

// Unlike a division of the work, every thread does all of it: 8 threads make 8 million look-ups,
// so equal times for 1 and 8 threads would mean perfect scaling.
template <class Work>
void OnThreads(int threads, Work work) {
    std::vector<std::thread> all;
    for (int i = 0; i < threads; i++) all.emplace_back(work);
    for (std::thread& thread : all) thread.join();
}

void TypeByIndex(Bench& bench, int threads) {
    static Types types;
    static BenchVI vi;
    static std::shared_mutex mutex;
    static std::unordered_map<uint32_t, TDImpPtr> map;
    // Both benchmarks share these statics, and the one that runs first fills them. The map is
    // filled only together with the type manager, so nothing else may create gTypeManager earlier
    // in the process; the look-ups in the map aren't checked.
    if (!gTypeManager) {
        NewTypeManager();
        gTypeManager->NewInstrTypeRec(vi);
        for (int i = 0; i < 64; i++) {
            uint32_t index = 0;
            gTypeManager->AddType(vi, GetInt32TDR(), &index);
            map[index] = GetInt32TDR();
        }
    }
    bench.Ours([threads] {
        OnThreads(threads, [] {
            // The indexes run from 1 to 64, as 0 isn't asked for: 63 gives 64, and 64 gives 1
            // again.
            for (uint32_t i = 0; i < kMillion; i++) Keep(GetTDRFromTypeIndex({&vi, FourCC("FPHP")}, i % 64 + 1).Get());
        });
    });
    bench.Against("locked hash map", [threads] {
        OnThreads(threads, [] {
            for (uint32_t i = 0; i < kMillion; i++) {
                // Readers may hold this lock together, but each still has to change its shared
                // state, which costs time between threads.
                std::shared_lock lock(mutex);
                Keep(map.find(i % 64 + 1)->second.Get());
            }
        });
    });
}

}  // namespace

BENCH(TypeByIndex1, "a million types of panel objects by their index") {
    TypeByIndex(bench, 1);
}
BENCH(TypeByIndex8, "the same on each of 8 threads") {
    TypeByIndex(bench, 8);
}
