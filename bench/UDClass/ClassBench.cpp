// Values of classes, calls of their methods, and loading class files.
#include <functional>
#include <memory>
#include <shared_mutex>
#include <thread>
#include <unordered_map>
#include <vector>

#include "../execsys/ExecServices.h"
#include "Bench.h"
#include "TempFolder.h"
#include "UDClass/MadeClasses.h"
#include "UDClass/SavedHistory.h"
#include "UDClass/UDClassLibrary.h"
#include "execsys/LoadedVI.h"
#include "execsys/ProxyCaller.h"
#include "libraries/LibraryLoading.h"
#include "mgcore/DataBuffers.h"
#include "mgcore/Strings.h"
#include "qxrt/ClassValues.h"
#include "tdcore/TDUDClassInst.h"
#include "windows/MainLoop.h"

namespace {

// Times work with values of classes: finding and calling a method, making default values, copying,
// writing and reading them, finding the class of a type, and loading class files. Each benchmark
// creates a StartClasses before its classes, so it outlives them, and compares with plain C++,
// with simpler data or with a smaller load. The Compare functions serve both one thread and eight.
// CallsMany and Next are plain functions without captures, so the benchmark of calls hands them
// its value and index in globals.
constexpr uint8_t kNext[] = "\x07Next.vi";

template <class Work>
void OnThreads(int32_t threads, Work work) {
    // Each thread gets its own copy of the work, but what that captured by reference is shared.
    // This is sound because the joins below keep the caller's variables alive until the last
    // thread ends. Even a single thread is started and joined here, so both sides of a comparison
    // pay for it.
    std::vector<std::thread> all;
    for (int32_t i = 0; i < threads; i++) all.emplace_back(work);
    for (std::thread& thread : all) thread.join();
}

struct Shape {
    virtual ~Shape() = default;
    virtual void* Next() = 0;
};
struct Circle final : Shape {
    void* Next() override { return this; }
};
struct Square final : Shape {  // with only one shape, the compiler wouldn't make a virtual call
    void* Next() override { return nullptr; }
};

void CompareLookUps(Bench& bench, int32_t threads) {
    constexpr int32_t kLookUps = 1000000;
    const StartClasses classes;
    // This program is only looked up here, never run, so its body just ends at once.
    LoadedVI method([](DSHeader*, QE*, int64_t) -> int64_t { return kEndOfDiagram; });
    // The method belongs to the parent and the value is a Circle, so the look-up has to find an
    // inherited method. Other.vi stands in front of it and has no program.
    MadeClass shape("Shape.qxclass", {.methods = {{"Other.vi"}, {"Next.vi", &method.vi}}});
    MadeClass circle("Circle.qxclass", {.parents = {&shape}});
    bench.Ours([&] {
        OnThreads(threads, [&] {
            Inst value(*circle);
            int32_t index;
            // The search by name happens once per thread, outside the loop, which then uses only
            // the index. The name starts with its length, 7.
            UDClassInstGetDispatchIndex(&value, kNext, &index, nullptr);
            for (int32_t i = 0; i < kLookUps; i++) {
                DataSpace* program;
                // Zero means success, so MustBe gets the negated result. Keep then uses the
                // program, so that the compiler can't drop the look-up.
                MustBe(!UDClassInstGetDispatchReservedDSH(&value, index, &program, 1, nullptr));
                Keep(program);
            }
        });
    });
    // Ours also checks that the class has such a method, and that its program is ready: 1 to 3 ns.
    bench.Against("C++ virtual call", [&] {
        OnThreads(threads, [&] {
            std::unique_ptr<Shape> value = std::make_unique<Circle>();
            // Never taken with the 1 and 8 threads used here, but it makes the type depend on a
            // value of the run.
            if (threads > 100) value = std::make_unique<Square>();
            for (int32_t i = 0; i < kLookUps; i++) {
                Shape* one = value.get();
                // Keep on the pointer before the call hides from the compiler what it points to,
                // so the call isn't worked out once for the whole loop.
                Keep(one);
                Keep(one->Next());
            }
        });
    });
}

void CompareDefaults(Bench& bench, int32_t threads) {
    constexpr int32_t kTimes = 300000;
    const StartClasses classes;
    MadeClass circle("Circle.qxclass", {.data = (MakeClusterTD() << GetStringTDR()).Canonical()});
    bench.Ours([&] {
        OnThreads(threads, [&] {
            for (int32_t i = 0; i < kTimes; i++) {
                // The value lives for one round, so its end is timed as well as its making.
                Inst value(*circle);
                Keep(value.value);
            }
        });
    });
    // This owner stays for the whole benchmark, so the count never falls to zero and the copies
    // only raise and lower it.
    const auto shared = std::make_shared<int64_t>(1);
    // All threads compete for one word, the count. Ours also checks whether the last value is released.
    bench.Against("copy of a std::shared_ptr", [&] {
        OnThreads(threads, [&] {
            for (int32_t i = 0; i < kTimes; i++) {
                const std::shared_ptr<int64_t> copy = shared;
                Keep(copy);
            }
        });
    });
}

}  // namespace

BENCH(ClassMethod, "a million look-ups of a value's method") {
    CompareLookUps(bench, 1);
}
BENCH(ClassMethodOnThreads, "a million look-ups of a value's method on each of 8 threads") {
    CompareLookUps(bench, 8);
}
BENCH(ClassDefault, "300000 times the default value of a class") {
    CompareDefaults(bench, 1);
}
BENCH(ClassDefaultOnThreads, "300000 times the default value of a class on each of 8 threads") {
    CompareDefaults(bench, 8);
}

BENCH(ClassCopies, "copies of a million values with two levels and a text in each") {
    constexpr size_t kValues = 1000000;
    const StartClasses classes;
    const TDImpPtr level = (MakeClusterTD() << GetInt64TDR() << GetStringTDR()).Canonical();
    MadeClass shape("Shape.qxclass", {.data = level}), circle("Circle.qxclass", {.parents = {&shape}, .data = level});
    Inst value(*circle);
    // Each level is a number of 8 bytes and a handle of 8, and the parent's level comes first: its
    // text is at 8, and that of Circle at 16 + 8 = 24.
    for (const size_t offset : {8, 24}) CToLHStr("some text", &value.At<LStrHandle>(offset));
    std::vector<UDClassInst*> copies(kValues);
    const auto* const source = static_cast<const uint8_t*>(value.value->data);
    // This type covers the data of both levels, so one CopyData copies as much as is in a whole
    // value, into memory that is already there.
    const TDImpPtr& plain = circle->DataTD();
    // The bytes start as zeros, so the text handles in the clusters are null before the first
    // copy.
    std::vector<uint8_t> clusters(kValues * plain.DataSize());
    bench.Ours([&] {
        for (UDClassInst*& copy : copies) MustBe(!AssignUDClassInst(value.value, &copy));
    });
    bench.Against("equal clusters", [&] {
        for (size_t i = 0; i < kValues; i++) MustBe(!plain.CopyData(source, &clusters[i * plain.DataSize()]));
    });
    for (UDClassInst*& copy : copies) ReleaseUDClassInst(&copy);
    // The vector knows only bytes, so the texts that the clusters own have to be released one by
    // one.
    for (size_t i = 0; i < kValues; i++) plain.DeflateDataEx(&clusters[i * plain.DataSize()], true);
}

namespace {

// A class {number, text}, and its next version {number, text, number}.
constexpr size_t kSavedValues = 1000000;
// The text and the first number keep their places in both versions, so FlatValues can fill values
// of either.
constexpr ClassVersion kFirst{1, 0, 0, 0}, kSecond{2, 0, 0, 0};
TDImpPtr FirstData() {
    return (MakeClusterTD() << GetInt64TDR() << GetStringTDR()).Canonical();
}
std::string Flat(const TDImpPtr& type, const void* data, size_t count) {
    HandleOutputBuf out(1 << 20);
    QXDataWriter writer(&out, kRunningVersion, GetSwappingEndianizer());
    MgErr err = 0;
    type.WriteData(writer, data, count, &err);
    MustBe(!err);
    // Takes over the handle and frees it after the return value has been built from it. The string
    // gets an explicit length because the data contains zero bytes.
    const AutoDSHandle<> bytes(out.ReleaseHandle(true));
    return {reinterpret_cast<const char*>(*bytes), size_t(DSGetHandleSize(bytes.Get()))};
}
// The counterpart of Flat: version, byte order and count have to match what was written. The type
// may be a later version of the class, as OldClassData shows.
void ReadFlat(const TDImpPtr& type, const std::string& bytes, void* data, size_t count) {
    MemInputBuf in(bytes.data(), bytes.size());
    QXDataReader reader(&in, kRunningVersion, 1, GetSwappingEndianizer());
    MgErr err = 0;
    type.ReadData(reader, data, count, &err);
    MustBe(!err);
}
std::string FlatValues(OMUDClass& udClass) {
    Inst value(udClass);
    value.At<int64_t>(0) = 7;
    CToLHStr("some text", &value.At<LStrHandle>(8));
    // A million pointers to one value: it is written a million times, but needs to be made only
    // once.
    const std::vector<UDClassInst*> same(kSavedValues, value.value);
    return Flat(udClass.InstanceTD(), same.data(), same.size());
}

}  // namespace

// Ours is slower: each value has memory of its own, and the name and version of its class are stored in front.
BENCH(SavedClassData, "a million values of a class, written and read") {
    const StartClasses start;
    const TDImpPtr data = FirstData();
    MadeClass udClass("Class.qxclass", {.data = data});
    // The pointers start as null, and reading fills them with values that are released at the end.
    std::vector<UDClassInst*> values(kSavedValues);
    std::vector<uint8_t> clusters(kSavedValues * data.DataSize());
    bench.Ours([&] { ReadFlat(udClass->InstanceTD(), FlatValues(*udClass), values.data(), values.size()); });
    bench.Against("equal clusters", [&] {
        std::vector<uint8_t> same(clusters.size());
        // Uses a value that the first measurement has read, so that one has to run before this.
        const auto* const value = static_cast<const uint8_t*>(values[0]->data);
        // Copies only the bytes, so a million clusters share the text handle of the first value.
        // They are just written out and mustn't be deflated, unlike those in clusters, which own
        // their texts.
        for (size_t i = 0; i < same.size(); i += data.DataSize()) std::copy_n(value, data.DataSize(), &same[i]);
        ReadFlat(data, Flat(data, same.data(), kSavedValues), clusters.data(), kSavedValues);
    });
    for (UDClassInst*& value : values) ReleaseUDClassInst(&value);
    for (size_t i = 0; i < kSavedValues; i++) data.DeflateDataEx(&clusters[i * data.DataSize()], true);
}

// Ours is slower: each value is read as it was, and then copied to a value of the present version, which needs memory
// for a second text.
BENCH(OldClassData, "a million values of a class's last version, read") {
    const StartClasses start;
    const TDImpPtr now = (MakeClusterTD() << GetInt64TDR() << GetStringTDR() << GetInt64TDR()).Canonical();
    const LinkIdentity name = LinkId("Class.qxclass");
    std::string old;
    {
        // The block ends this class before another of the same name is made below. Only the flat
        // bytes of its values remain.
        MadeClass before("Class.qxclass", {.data = FirstData(), .version = kFirst});
        old = FlatValues(*before);
    }
    // The list of the second version has an entry for each of its three elements: 0 and 1 name the
    // elements of the first version that they continue, and 0xFFFFFFFF marks the added number,
    // which has none.
    const std::string history = SavedHistory(name, {{kFirst, FirstData(), {}}, {kSecond, now, {0, 1, 0xFFFFFFFF}}});
    MadeClass udClass("Class.qxclass", {.data = now, .version = kSecond, .genealogy = history});
    // FlatValues sets only the first two elements, so the added number keeps its default.
    const std::string current = FlatValues(*udClass);
    std::vector<UDClassInst*> values(kSavedValues);
    bench.Ours([&] { ReadFlat(udClass->InstanceTD(), old, values.data(), values.size()); });
    bench.Against("of the present one",
                  [&] { ReadFlat(udClass->InstanceTD(), current, values.data(), values.size()); });
    for (UDClassInst*& value : values) ReleaseUDClassInst(&value);
}

BENCH(ClassOfType, "100000 times the class of a type, of 100, on each of 8 threads") {
    constexpr int32_t kClasses = 100, kLookUps = 100000;
    const StartClasses start;
    std::vector<std::unique_ptr<MadeClass>> classes;
    std::unordered_map<std::string, std::shared_ptr<int64_t>> plain;
    std::shared_mutex mutex;
    for (int32_t i = 0; i < kClasses; i++) {
        const std::string name = "Class " + std::to_string(i) + ".qxclass";
        classes.push_back(std::make_unique<MadeClass>(name.c_str(), MadeClass::Parts{}));
        plain[name] = std::make_shared<int64_t>(i);
    }
    bench.Ours([&] {
        OnThreads(8, [&] {
            for (int32_t i = 0; i < kLookUps; i++) {
                // Starts from the type, not from the class, and walks through the 100 classes in
                // turn, so that consecutive look-ups never ask for the same one.
                const TDUDClassInstOMIdRef id(GetOMIdPtr((*classes[size_t(i % kClasses)])->InstanceTD()));
                UDClassPtr found;
                MustBe(!id->Find(IUDClassMgr::kLoaded, &found));
            }
        });
    });
    bench.Against("map under a shared_mutex", [&] {
        OnThreads(8, [&] {
            for (int32_t i = 0; i < kLookUps; i++) {
                const std::string& name = (*classes[size_t(i % kClasses)])->Name().Last();
                // Readers don't exclude each other, but each still changes the state of the lock,
                // and the copy below changes a count. Nothing is added to the map while the
                // threads run, and each name asked for is in it.
                const std::shared_lock hold(mutex);
                const std::shared_ptr<int64_t> found = plain.find(name)->second;
                Keep(found);
            }
        });
    });
}

namespace {

constexpr int32_t kCalls = 1000000;
UDClassInst** gValue;
int32_t gIndex;
DataSpace** gCallee;  // the call's own place for the callee, which compiled code knows

// Returns its input plus one, which lets the caller count its calls by the results.
int64_t Next(DSHeader* program, QE*, int64_t) {
    Param<int32_t>(program, 1) = Param<int32_t>(program, 0) + 1;
    return kEndOfDiagram;
}
// Runs once for the start and once after each return of the callee, which resumes it at kDiagram +
// 1. The start sets the input to 0, and later rounds feed the last output back: 0 gives 1, 1 gives
// 2, and at 1,000,000 it ends, after exactly that many calls.
template <bool dispatches>
int64_t CallsMany(DSHeader* program, QE* element, int64_t state) {
    int32_t& number = Wire<int32_t>(program, 0, 0);
    number = state == kDiagram ? 0 : Wire<int32_t>(program, 0, 1);
    if (number >= kCalls) return kEndOfDiagram;
    // The place stays the same during a run, so it is found only at the start.
    if (dispatches && state == kDiagram) gCallee = &SubVICallsOf(program).first[0].dataSpace;
    // Each round puts the program of the value's method into the place that the Call below uses,
    // so the look-up has to come first.
    if (dispatches) MustBe(!UDClassInstGetDispatchReservedDSH(gValue, gIndex, gCallee, 1, program));
    return Call(program, element, 0, kDiagram + 1);
}

}  // namespace

BENCH(ClassMethodCalls, "a million calls of the method of a value") {
    const ExecServices services;
    // The block below destroys the programs, classes and callers before the service is released.
    GetMainLoopService()->Acquire();
    {
        const StartClasses classes;
        const std::vector<Terminal> terminals{{GetInt32TDR(), false}, {GetInt32TDR(), true}};
        LoadedVI callee(Next, terminals), fixed(CallsMany<false>, {}, {&callee}),
            dispatching(CallsMany<true>, {}, {&callee});
        // The callee is ready before the two callers are given it.
        callee.Init();
        fixed.Init({&callee});
        dispatching.Init({&callee});
        MadeClass shape("Shape.qxclass", {.methods = {{"Next.vi", &callee.vi}}});
        Inst value(*shape);
        // Points to a local value, so the global is valid only within this block.
        gValue = &value;
        UDClassInstGetDispatchIndex(gValue, kNext, &gIndex, nullptr);
        MgErr err = 0;
        const auto ours = ProxyCaller::Make(&err, &dispatching.vi), other = ProxyCaller::Make(&err, &fixed.vi);
        // One Call here makes the million inner ones, so the cost of entering from outside hardly
        // counts.
        bench.Ours([&] { MustBe(!ours->Call()); });
        bench.Against("calls of a fixed program", [&] { MustBe(!other->Call()); });
    }
    GetMainLoopService()->Release();
}

// Each class is derived from the one before, in rows of ten that share the first class. Four times as many classes take
// four times as long if each is examined only once.
BENCH(ClassFiles, "1000 classes in one hierarchy against 250") {
    const TestApp app;
    const StartClasses start;
    const TempFolder folder;
    const auto name = [](int32_t i) { return "C" + std::to_string(i) + ".qxclass"; };
    for (int32_t i = 0; i < 1000; i++) {
        // C14 is derived from C13, and C10 and C20 directly from C0, so no chain is longer than
        // eleven classes, from C19 down to C10 and then C0. C0 itself gets no parent.
        const std::string parent = name(i % 10 ? i - 1 : 0);
        folder.Write(name(i),
                     "<?xml version='1.0' encoding='UTF-8'?>\n<QXClass QXVersion=\"22308000\">"
                     "<Property Name=\"ZD.QXClass.IsInterface\" Type=\"Bool\">true</Property>" +
                         (i ? "<Item Name=\"Parent Libraries\" Type=\"Parent Libraries\"><Item Name=\"" + parent +
                                  "\" Type=\"Parent\" URL=\"../" + parent + "\"/></Item>"
                            : std::string()) +
                         "</QXClass>");
    }
    const auto load = [&](int32_t count) {
        const LoadState state(LinkId("load", 1), kLoadSearchesNot);
        // A parent's number is always lower than the child's, so going upwards asks for each
        // parent before its children.
        for (int32_t i = 0; i < count; i++) {
            MgErr err;
            MustBe(LoadQXLibraryFile(&err, LinkId(name(i).c_str(), 1, (folder / name(i)).c_str()),
                                     const_cast<LoadState&>(state)));
        }
        // Gives up the classes of this run, so that the next one doesn't find them loaded.
        CloseUnusedLibraries();
    };
    bench.Ours([&] { load(1000); });
    bench.Against("250 classes", [&] { load(250); });
}
